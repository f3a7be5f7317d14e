// Interned names. Equal bytes give the same atom, on every thread, for the life of the process. The empty name is
// atom 0.
#pragma once

#include <string_view>

#include "engine/api/types.h"

Atom MakeAtom(std::string_view name);

// The name's bytes with a NUL behind them, valid for ever; empty for an unknown atom.
std::string_view AtomText(Atom atom);
