// Interned names. Equal bytes give the same atom on every thread. The empty name is atom 0. One that is kept too long
// names nothing any more, and never something else.
//
// What the program itself names lives for ever. Files are full of names that no other file has: those live as long as
// an AtomHolder wants them, such as that of an open document.
#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "engine/api/types.h"

Atom MakeAtom(std::string_view name);  // lives for ever

// Lets an atom live for ever from now on, and answers it. For atoms that callers get in a record or a list, and for
// whatever outlives the document they come from. Slots whose result is an atom do it by themselves.
Atom KeepAtom(Atom atom);

// The name's bytes with a NUL behind them, valid as long as the atom lives; empty for an unknown atom.
std::string_view AtomText(Atom atom);

// Atoms that live at least as long as this object. One thread at a time.
class AtomHolder {
 public:
  AtomHolder();
  ~AtomHolder();
  AtomHolder(AtomHolder const&) = delete;
  AtomHolder& operator=(AtomHolder const&) = delete;

  Atom Make(std::string_view name);
  Atom Hold(Atom atom);  // one that lives now; answers it

 private:
  uint32_t const number_;
  std::vector<Atom> held_;              // some more than once
  std::array<uint64_t, 256> recent_{};  // for names that come again and again, without a look at what all threads share
};
