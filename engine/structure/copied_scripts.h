// Scripts of copied fields may call functions that their document has for them, and so find these in the other one.
//
//   CopiedScripts(source, target, references).Complete(action);
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"
#include "engine/structure/field_references.h"

class CopiedScripts {
 public:
  // `references` know where the functions are, and give them the new names of fields.
  CopiedScripts(Document& source, Document& target, FieldReferences& references);

  void Complete(QorObj action);  // a copy

 private:
  void Read(std::u16string const& script);
  void BringFunctions();

  Document& target_;
  FieldReferences& references_;
  bool const isSame_;
  std::u16string declarations_;               // of functions and variables
  std::vector<std::u16string> names_;         // of these
  std::unordered_set<std::u16string> known_;  // the same
};
