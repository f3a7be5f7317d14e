#include "engine/redaction/action_walk.h"

#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"
#include "engine/structure/form_fields.h"

std::vector<QorObj> FindActions(Document& document, std::vector<QorObj> const& pages) {
  std::vector<QorObj> found, open;
  auto const add = [&open](QorObj container) {
    EnumerateEntries(container, [&open](QorObj, QorObj value) {
      open.push_back(value);
      return true;
    });
  };
  QorObj const catalog = document.Store().Catalog();
  add(GetEntry(catalog, Names::AA));
  open.push_back(GetEntry(catalog, Names::OpenAction));
  open.push_back(GetEntry(GetEntry(catalog, Names::Outlines), Names::First));
  if (QorObj const scripts = GetEntry(GetEntry(catalog, Names::Names), MakeAtom("JavaScript")); IsDictionary(scripts)) {
    for (NameTree::Entry const& entry : NameTree(scripts).Entries()) open.push_back(entry.value);
  }
  ForEachField(document, [&](QorObj field) { add(GetEntry(field, Names::AA)); });
  for (QorObj const page : pages) {
    add(GetEntry(page, Names::AA));
    add(GetEntry(page, Names::Annots));
    open.push_back(GetEntry(page, MakeAtom("PresSteps")));
  }

  Atom const onward[] = {Names::Next, Names::First, Names::A, MakeAtom("NA"), MakeAtom("PA")};
  std::unordered_set<uint64_t> known;
  while (!open.empty()) {
    QorObj const object = open.back();
    open.pop_back();
    if (!(IsDictionary(object) || IsArray(object)) || !known.insert(object.value).second) continue;
    if (IsArray(object)) {  // of actions that follow
      add(object);
      continue;
    }
    found.push_back(object);
    for (Atom const key : onward) open.push_back(GetEntry(object, key));
    if (HasEntry(object, Names::Subtype)) add(GetEntry(object, Names::AA));
  }
  return found;
}
