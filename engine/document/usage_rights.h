// Usage rights of forms: signatures in the catalog by which some viewers let people save what they fill in, for
// example. They sign the file as it is.
#pragma once

#include "engine/objects/edits.h"

bool AreUsageRights(Atom permission);  // an entry of the catalog's "Perms", which also names who certified the document

// Takes them out of a whole new file.
void DropUsageRights(ObjectStore& store, Edits& edits);
