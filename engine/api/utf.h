// Text between UTF-8 and UTF-16. Neither way fails. What is malformed becomes U+FFFD, once per error, or it is kept,
// for the names of files, which may hold any bytes: a byte b that is not UTF-8 stands as U+DC00 + b, and turns back
// into b.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum class BadText { Replace, Keep };

constexpr bool IsHighSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
constexpr bool IsLowSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }
constexpr char16_t kReplacement = 0xFFFD;

// What stands at a place of the text: a whole character where a pair begins, else the unit.
constexpr char32_t CharacterAt(std::u16string_view text, size_t place) {
  bool const isPair = place + 1 < text.size() && IsHighSurrogate(text[place]) && IsLowSurrogate(text[place + 1]);
  return isPair ? 0x10000 + ((text[place] & 0x3FF) << 10) + (text[place + 1] & 0x3FF) : text[place];
}

// The length of the well-formed sequence at the start of `text`, which it decodes. 0 when there is none; then `bad` is
// the number of bytes that stand for one error.
inline int DecodeUtf8(std::string_view text, char32_t& character, int& bad) {
  auto const byte = [&](size_t i) { return i < text.size() ? static_cast<uint8_t>(text[i]) : 0; };
  uint8_t const lead = byte(0);
  int const length = lead < 0x80 ? 1 : lead < 0xC2 ? 0 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF5 ? 4 : 0;
  bad = 1;
  if (length < 2) {
    character = lead;
    return length;
  }
  // Neither longer than needed, nor a surrogate, nor beyond U+10FFFF.
  uint8_t const lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  uint8_t const highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  if (byte(1) < lowest || byte(1) > highest) return 0;
  character = (lead & (0x7F >> length)) << 6 | (byte(1) & 0x3F);
  for (bad = 2; bad < length; bad++) {
    if ((byte(bad) & 0xC0) != 0x80) return 0;
    character = character << 6 | (byte(bad) & 0x3F);
  }
  return length;
}

inline std::u16string Utf8ToUtf16(std::string_view text, BadText badText = BadText::Replace) {
  std::u16string result;
  result.reserve(text.size());
  while (!text.empty()) {
    char32_t character;
    int bad;
    int length = DecodeUtf8(text, character, bad);
    if (!length) {
      bool const keeps = badText == BadText::Keep;
      character = keeps ? 0xDC00 + static_cast<uint8_t>(text[0]) : kReplacement;
      length = keeps ? 1 : bad;
    }
    if (character >= 0x10000) {
      result += static_cast<char16_t>(0xD7C0 + (character >> 10));
      character = 0xDC00 + (character & 0x3FF);
    }
    result += static_cast<char16_t>(character);
    text.remove_prefix(length);
  }
  return result;
}

inline void AppendUtf8(std::string& result, std::u16string_view text, BadText badText = BadText::Replace) {
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] < 0x80) {
      result += static_cast<char>(text[i]);
      continue;
    }
    char32_t character = CharacterAt(text, i);
    if (character >= 0x10000) {
      i++;
    } else if (badText == BadText::Keep && text[i] >= 0xDC80 && text[i] <= 0xDCFF) {
      result += static_cast<char>(text[i] & 0xFF);
      continue;
    } else if (IsHighSurrogate(text[i]) || IsLowSurrogate(text[i])) {
      character = kReplacement;
    }
    int const more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    result += static_cast<char>((0xFF00 >> (more + 1) & 0xFF) | character >> 6 * more);
    for (int shift = 6 * (more - 1); shift >= 0; shift -= 6) {
      result += static_cast<char>(0x80 | (character >> shift & 0x3F));
    }
  }
}

inline std::string Utf16ToUtf8(std::u16string_view text, BadText badText = BadText::Replace) {
  std::string result;
  result.reserve(text.size());
  AppendUtf8(result, text, badText);
  return result;
}
