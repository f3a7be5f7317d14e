// What content leaves open when it is damaged: states, texts, marked content, even a string.
//
//   Enclosure const around = EnclosureOf(content);
//   content = around.before + content + around.after + "/Stamp Do";
#pragma once

#include <string>
#include <string_view>

// What has to stand around content so that the state in which it began returns: before it, the "q" that it closes
// without having opened them.
struct Enclosure {
  std::string before, after;
};
Enclosure EnclosureOf(std::string_view content);
