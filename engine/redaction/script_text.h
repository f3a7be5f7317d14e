// What scripts say to people, beside what they tell programs.
#pragma once

#include <string_view>
#include <vector>

// Words of a script's remarks and texts. Not among them is what it needs to go on working: all code, texts that have
// the same words as code, and formats of values. Small words amid others are not, either: "Enter a valid date" says
// nothing of what was on a page, but a gap in it would.
std::vector<std::u16string_view> TextWordsOfScript(std::u16string_view script);
