// The tables of a TrueType or OpenType program.
#pragma once

#include <string_view>

// As far as it is there; empty when the program has none of that name.
std::string_view TableIn(std::string_view program, std::string_view name);
