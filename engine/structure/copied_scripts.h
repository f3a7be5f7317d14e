// Scripts of copied fields may call functions that their document has for them, and so find these in the other one.
//
//   CopiedScripts(source, target, references).Complete(action);
#pragma once

#include "engine/document/document.h"
#include "engine/structure/field_references.h"

class CopiedScripts {
 public:
  // `references` know where the functions are, and give them the new names of fields.
  CopiedScripts(Document& source, Document& target, FieldReferences& references);

  void Complete(QorObj action);  // a copy

 private:
  struct Declarations;
  struct OwnDeclarations;

  void BringFunctions();
  std::u16string CopyFunctions(std::u16string const& name, QorObj action);

  Document& target_;
  FieldReferences& references_;
  Declarations const& declared_;
  bool const isNeeded_;
};
