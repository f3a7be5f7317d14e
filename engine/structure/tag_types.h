// What elements of the structure tree are. Documents may have types of their own, and say for which others they stand.
#pragma once

#include "engine/api/types.h"

bool IsStandardType(Atom type);

// What a type stands for in the end. `types` is the "RoleMap" of the tree's root, and may be null.
Atom MeaningOf(Atom type, QorObj types);
