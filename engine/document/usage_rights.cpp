/*
 * Splits the catalog's "Perms": entries named "UR3" or "UR" are left out, and the others go into a
 * new dictionary that replaces the old one through the edits.
 */
#include "engine/document/usage_rights.h"

#include "engine/base/atom.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

bool AreUsageRights(Atom permission) {
  std::string_view const name = AtomText(permission);
  return name == "UR3" || name == "UR";
}

void DropUsageRights(ObjectStore& store, Edits& edits) {
  Tolerance const tolerance(store, Damage::Accept);
  QorObj const catalog = store.Catalog();
  Atom const key = MakeAtom("Perms");
  QorObj others;
  bool hasRights = false;
  EnumerateEntries(GetEntry(catalog, key), [&](QorObj entry, QorObj value) {
    if (AreUsageRights(GetName(entry))) {
      hasRights = true;
    } else {
      if (IsNull(others)) others = NewDictionary(store.Handle());
      PutEntry(others, GetName(entry), value);
    }
    return true;
  });
  // Still null here when usage rights were all there was. Without any rights the catalog gets no
  // edit.
  if (hasRights) edits.Put(catalog, key, others);
  Destroy(others);
}
