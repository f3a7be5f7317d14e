// Finds the parts of a text that run from right to left. Only text_direction.cpp knows the library that tells.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Tells for each unit of a paragraph how deeply its direction is nested: even levels run from left to right, odd ones
// from right to left. Empty where all of it runs from left to right.
std::vector<uint8_t> DirectionLevels(std::u16string_view paragraph);

// The parts of a line, each with its `level`, as they stand from left to right.
template <class Part>
void OrderFromLeft(std::vector<Part>& parts) {
  uint8_t highest = 0;
  for (Part const& part : parts) highest = std::max(highest, part.level);
  for (uint8_t level = highest; level > 0; level--) {
    for (auto begin = parts.begin(); begin != parts.end();) {
      auto const isBelow = [level](Part const& part) { return part.level < level; };
      begin = std::find_if_not(begin, parts.end(), isBelow);
      auto const end = std::find_if(begin, parts.end(), isBelow);
      std::reverse(begin, end);
      begin = end;
    }
  }
}

// The same for the characters of a text.
std::u16string OrderFromLeft(std::u16string_view line);

// What stands for a bracket from right to left; the character itself for others.
char32_t MirrorOf(char32_t character);
