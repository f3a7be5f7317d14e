#include "engine/editing/text_direction.h"

#include <fribidi.h>

#include <algorithm>

#include "engine/api/late_library.h"
#include "engine/api/utf.h"
#include "engine/base/error.h"

namespace {

#pragma GCC diagnostic ignored "-Wignored-attributes"  // the library wants its results looked at, which they are
namespace lib {

constexpr LateLibrary kFriBidi{"libfribidi.so.0", "libfribidi0", "Text from right to left", Refuse};
LATE_FUNCTION(kFriBidi, fribidi_get_bidi_types)
LATE_FUNCTION(kFriBidi, fribidi_get_bracket_types)
LATE_FUNCTION(kFriBidi, fribidi_get_mirror_char)
LATE_FUNCTION(kFriBidi, fribidi_get_par_embedding_levels_ex)

}  // namespace lib

// Scripts from right to left, and the marks that turn the direction.
bool MayTurn(char16_t unit) {
  return (unit >= 0x590 && unit < 0x900) || (unit >= 0x200E && unit <= 0x200F) || (unit >= 0x202A && unit <= 0x202E) ||
         (unit >= 0x2066 && unit <= 0x2069) || (unit >= 0xFB1D && unit < 0xFE00) || (unit >= 0xFE70 && unit < 0xFF00) ||
         (unit >= 0xD802 && unit <= 0xD803) || unit == 0xD83A || unit == 0xD83B;
}

}  // namespace

std::vector<uint8_t> DirectionLevels(std::u16string_view paragraph) {
  if (std::none_of(paragraph.begin(), paragraph.end(), MayTurn)) return {};
  std::vector<FriBidiChar> characters;
  for (size_t i = 0; i < paragraph.size(); i += characters.back() < 0x10000 ? 1 : 2) {
    characters.push_back(CharacterAt(paragraph, i));
  }
  auto const count = static_cast<FriBidiStrIndex>(characters.size());
  std::vector<FriBidiCharType> types(characters.size());
  std::vector<FriBidiBracketType> brackets(characters.size());
  std::vector<FriBidiLevel> levels(characters.size());
  lib::fribidi_get_bidi_types(characters.data(), count, types.data());
  lib::fribidi_get_bracket_types(characters.data(), count, types.data(), brackets.data());
  FriBidiParType direction = FRIBIDI_PAR_ON;  // as the first letter has it
  if (!lib::fribidi_get_par_embedding_levels_ex(types.data(), brackets.data(), count, &direction, levels.data())) {
    throw std::bad_alloc();
  }
  std::vector<uint8_t> result;
  for (size_t i = 0; i < characters.size(); i++) {
    result.insert(result.end(), characters[i] < 0x10000 ? 1 : 2, static_cast<uint8_t>(levels[i]));
  }
  return result;
}

std::u16string OrderFromLeft(std::u16string_view line) {
  std::vector<uint8_t> const levels = DirectionLevels(line);
  if (levels.empty()) return std::u16string(line);
  struct Character {
    std::u16string_view units;
    uint8_t level;
  };
  std::vector<Character> characters;
  for (size_t i = 0; i < line.size(); i += characters.back().units.size()) {
    characters.push_back({line.substr(i, CharacterAt(line, i) < 0x10000 ? 1 : 2), levels[i]});
  }
  OrderFromLeft(characters);
  std::u16string ordered;
  for (Character const& character : characters) ordered += character.units;
  return ordered;
}

char32_t MirrorOf(char32_t character) {
  FriBidiChar mirrored = character;
  lib::fribidi_get_mirror_char(character, &mirrored);
  return mirrored;
}
