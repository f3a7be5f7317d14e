// Copied actions that name fields: in scripts, and in lists of what they reset, send or hide. They follow when fields
// that came with them get other names, also with later pages.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/objects/object.h"
#include "engine/structure/document_scripts.h"

// Outermost fields with their names, by those that they had. Inner ones follow them. No new name is another's old one.
struct RenamedField {
  std::u16string name;
  QorObj field;
};
using NewFieldNames = std::unordered_map<std::u16string, RenamedField>;

class FieldReferences {
 public:
  void Add(QorObj action) { Update(action); }
  void Follow(NewFieldNames const& names);
  RenamedField const* Find(std::u16string const& old) const;  // null when no such field has come, or it has gone

  DocumentScript functions;  // those of their document; without an action, they have not come yet
  std::unordered_map<std::u16string, DocumentScript> functionsOfCopies;  // the same of earlier copies, by their names

 private:
  void Update(QorObj action);
  std::u16string UpdateScript(QorObj action, std::u16string const& script,
                              std::function<std::u16string(std::u16string_view name)> const& rename);
  bool HaveNewNames() const;
  void WriteLookup();

  NewFieldNames names_;
  std::map<std::u16string, std::u16string> changed_;                 // those that differ
  std::unordered_map<std::u16string, std::vector<QorObj>> actions_;  // by the names that they have kept so far
  // Scripts that build names, such as "Price" + i, ask a function of the document for the new ones, and for the old
  // ones of those that fields tell them.
  DocumentScript lookup_;
  std::vector<QorObj> builders_;  // that do not yet
};

// The script with these names in place of the old ones, where it asks for fields: what it compares or shows stays.
// `rename` answers the name that a field has now. `lookup` is the function to ask for names that are built or
// read; empty: none.
std::u16string RenameFields(std::u16string_view script,
                            std::function<std::u16string(std::u16string_view name)> const& rename,
                            std::u16string const& lookup = {});
