// Font programs of Type 1 as they are written: without the glyphs that nobody needs, or in an odd way.
#pragma once

#include <set>
#include <string>
#include <string_view>

// The program with the glyphs of these names and those that they are made of. All else stays as it is, hints included.
// Empty for one that is not written as nearly all are.
std::string CutType1(std::string_view program, std::set<std::string> names);

// Whether it is written as all readers know it: its glyphs are encrypted, as they ought to be, and are bytes, not
// digits. They say how wide they are, or the first subroutine that they call does by itself.
bool IsPlainType1(std::string_view program);
