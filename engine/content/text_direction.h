// Which parts of a text run from right to left. Only text_direction.cpp knows the library that tells.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// For each unit of a paragraph, how deeply its direction is nested: even levels run from left to right, odd ones from
// right to left. Empty where all of it runs from left to right.
std::vector<uint8_t> DirectionLevels(std::u16string_view paragraph);

// What stands for a bracket from right to left; the character itself for others.
char32_t MirrorOf(char32_t character);
