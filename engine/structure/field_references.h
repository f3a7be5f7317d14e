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

  QorObj functions;  // the action that has those of their document; null for none yet
  std::u16string nameOfFunctions;

 private:
  // A script that builds names, such as "Price" + i, looks up the new ones.
  struct Lookup {
    std::u16string original, script;  // as it came, and as it is now
  };

  void Update(QorObj action);
  std::u16string UpdateScript(QorObj action, std::u16string const& script,
                              std::function<std::u16string(std::u16string_view name)> const& rename);
  std::map<std::u16string, std::u16string> NewNamesFor(std::u16string_view script) const;

  std::map<std::u16string, RenamedField> names_;
  std::unordered_map<std::u16string, std::vector<QorObj>> actions_;  // by the names that they have kept so far
  std::unordered_map<uint64_t, Lookup> lookups_;                     // by the action
  std::unordered_map<std::u16string, std::vector<QorObj>> parts_;    // actions that build names, by their texts
};

// The script with these names in place of the old ones, where it asks for fields: what it compares or shows stays.
// `rename` answers the name that a field has now. Names that are built from texts are looked up among `newNames`.
std::u16string RenameFields(std::u16string_view script,
                            std::function<std::u16string(std::u16string_view name)> const& rename,
                            std::map<std::u16string, std::u16string> const& newNames = {});
