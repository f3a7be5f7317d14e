// What kind of character one is, of any script, and which word a text is.
#pragma once

#include <utf8proc.h>

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>

inline utf8proc_category_t CategoryOf(char32_t character) {
  return utf8proc_category(static_cast<utf8proc_int32_t>(character));
}

inline bool IsLetter(char32_t character) {
  if (character < 0x80) return (character | 0x20) >= 'a' && (character | 0x20) <= 'z';
  utf8proc_category_t const category = CategoryOf(character);
  return category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_LO;
}
inline bool IsSmallLetter(char32_t character) {
  if (character < 0x80) return character >= 'a' && character <= 'z';
  return CategoryOf(character) == UTF8PROC_CATEGORY_LL;
}
inline bool IsCapitalLetter(char32_t character) {
  if (character < 0x80) return character >= 'A' && character <= 'Z';
  return CategoryOf(character) == UTF8PROC_CATEGORY_LU;
}
inline bool IsDigit(char32_t character) { return CategoryOf(character) == UTF8PROC_CATEGORY_ND; }
// Whatever a font or a program means by it; often nothing.
constexpr bool IsPrivate(char16_t unit) { return unit >= 0xE000 && unit <= 0xF8FF; }
// That of a list, or the box of a choice.
inline bool IsBullet(char16_t unit) {
  constexpr std::u16string_view kBullets = u"•‣▪■◆●⚫➢➤►▶▸❖✓✔□☐☑☒❑❒";
  return kBullets.find(unit) != kBullets.npos;
}
// Accents, joiners and the like, which mean nothing without the letter before them.
inline bool IsMark(char32_t character) {
  utf8proc_category_t const category = CategoryOf(character);
  return (category >= UTF8PROC_CATEGORY_MN && category <= UTF8PROC_CATEGORY_ME) || category == UTF8PROC_CATEGORY_CF;
}

// The letter that a letter and a mark are together, such as "é"; 0 when there is none.
inline char32_t Composed(char32_t letter, char32_t mark) {
  utf8proc_int32_t characters[3] = {static_cast<utf8proc_int32_t>(letter), static_cast<utf8proc_int32_t>(mark)};
  utf8proc_ssize_t const count =
      utf8proc_normalize_utf32(characters, 2, static_cast<utf8proc_option_t>(UTF8PROC_STABLE | UTF8PROC_COMPOSE));
  return count == 1 ? static_cast<char32_t>(characters[0]) : 0;
}

inline std::u16string InSmallLetters(std::u16string_view text) {
  std::u16string small(text);
  for (char16_t& unit : small) unit = static_cast<char16_t>(utf8proc_tolower(unit));
  return small;
}

inline bool IsOneOf(std::u16string_view word, std::initializer_list<std::u16string_view> words) {
  return std::find(words.begin(), words.end(), word) != words.end();
}
