// What content leaves open when it is damaged: states, texts, marked content, even a string.
//
//   Enclosure const around = EnclosureOf(content);
//   content = around.before + around.mended.value_or(content) + around.after + "/Stamp Do";
#pragma once

#include <optional>
#include <string>
#include <string_view>

// What has to stand around content so that the state in which it began returns. That is next to nothing for content
// that has been enclosed: viewers need not follow more than 28 states within each other.
struct Enclosure {
  std::string before, after;
  // The content without a "Q" that closes nothing, if it has one: alone that has no effect, but it would end `before`.
  std::optional<std::string> mended;
};
Enclosure EnclosureOf(std::string_view content);
