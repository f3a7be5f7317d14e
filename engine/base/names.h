// The names that PDF files are made of, as far as the engine asks for them. Their atoms are constants, so that no time
// is spent on them when the library is loaded. A new one is a line in names.inc:
//
//   QorObj const box = GetEntry(page, Names::MediaBox);
#pragma once

#include "engine/base/atom.h"

namespace Names {

enum class Number : uint32_t {
  empty,  // atom 0
#define NAME(name) name,
#include "engine/base/names.inc"
#undef NAME
};

#define NAME(name) inline constexpr Atom name{static_cast<uint32_t>(Number::name)};
#include "engine/base/names.inc"
#undef NAME

}  // namespace Names
