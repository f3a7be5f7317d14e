/*
 * Converts text between UTF-8 and UTF-16 and formats numbers. Decoding checks each sequence
 * strictly and carries a byte that fails alone, as a unit from U+DC80 to U+DCFF; encoding turns
 * such a unit back into its byte. Other surrogates without a partner become U+FFFD.
 */
#include "framework/strings.h"

#include <charconv>
#include <iterator>

namespace {

constexpr char16_t kEscape = 0xDC00;
constexpr char16_t kReplacement = 0xFFFD;

// The character at the start of the text and its length in bytes; 0 when the bytes there are not UTF-8.
size_t ReadUtf8(std::string_view text, char32_t& character) {
  unsigned char const lead = text[0];
  size_t const length = lead < 0x80 ? 1 : lead < 0xC0 ? 0 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : 0;
  if (length == 0 || length > text.size()) return 0;
  // Strips the length marker: a lead of 0xE2 has length 3, the mask is 0x7F >> 3 = 0x0F, and 2
  // remains.
  character = length == 1 ? lead : lead & (0x7F >> length);
  for (size_t i = 1; i < length; ++i) {
    if ((text[i] & 0xC0) != 0x80) return 0;
    character = character << 6 | (text[i] & 0x3F);
  }
  // The smallest character that needs each length. The bytes C0 AF give 0x2F, which is below 0x80,
  // so this overlong form is refused.
  constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
  bool const surrogate = character >= 0xD800 && character < 0xE000;
  return character >= kSmallest[length] && character <= 0x10FFFF && !surrogate ? length : 0;
}

void AppendUtf8(std::string& text, char32_t character) {
  if (character < 0x80) {
    text += char(character);
    return;
  }
  int const trailing = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  // The low byte of the shifted 0xF80 is the lead's marker: 0xC0, 0xE0 or 0xF0 for one, two or
  // three trailing bytes.
  text += char(0xF80 >> trailing | character >> 6 * trailing);
  for (int i = trailing - 1; i >= 0; --i) text += char(0x80 | (character >> 6 * i & 0x3F));
}

}  // namespace

WString StringToWString(std::string_view text) {
  WString result;
  result.reserve(text.size());
  while (!text.empty()) {
    char32_t character = 0;
    size_t const length = ReadUtf8(text, character);
    if (length == 0) {
      result += char16_t(kEscape + static_cast<unsigned char>(text[0]));
    } else if (character < 0x10000) {
      result += char16_t(character);
    } else {
      // 0xD7C0 is 0xD800 - (0x10000 >> 10). U+1F600 gives 0xD7C0 + 0x7D = 0xD83D, then 0xDE00.
      result += char16_t(0xD7C0 + (character >> 10));
      result += char16_t(0xDC00 | (character & 0x3FF));
    }
    // After a failure only one byte is passed, so a valid character right behind it is still
    // found.
    text.remove_prefix(length ? length : 1);
  }
  return result;
}

std::string WStringToString(std::u16string_view text) {
  std::string result;
  result.reserve(text.size());
  AppendUtf8(result, text);
  return result;
}

void AppendUtf8(std::string& result, std::u16string_view text) {
  for (size_t i = 0; i < text.size(); ++i) {
    char16_t const unit = text[i];
    bool const isHigh = unit >= 0xD800 && unit < 0xDC00;
    bool const isLow = unit >= 0xDC00 && unit < 0xE000;
    if (isHigh && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000) {
      AppendUtf8(result, (char32_t(unit - 0xD7C0) << 10) + (text[++i] - 0xDC00));
    } else if (unit >= kEscape + 0x80 && unit <= kEscape + 0xFF) {
      result += char(unit - kEscape);
    } else {
      AppendUtf8(result, isHigh || isLow ? kReplacement : unit);
    }
  }
}

WString NumberToWString(double value) {
  char digits[32];
  return WString(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::general, 6).ptr);
}
