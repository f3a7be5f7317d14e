/*
 * Converts between UTF-16 and the byte forms of PDF text strings. Decoding looks for a byte order
 * mark first: marked bytes are read as UTF-16 or UTF-8 and lose their language names, and others
 * go through the PDFDocEncoding tables. Encoding tries PDFDocEncoding and falls back to marked
 * UTF-16 with the high byte first.
 */
#include "engine/base/text.h"

#include <algorithm>

namespace {

// What PDFDocEncoding puts in place of Latin-1, from 0x18 and from 0x80 on. 0x7F, 0x9F and 0xAD stand for nothing.
constexpr char16_t kAccents[] = u"\u02D8\u02C7\u02C6\u02D9\u02DD\u02DB\u02DA\u02DC";
// The index is the byte less 0x80, for decoding and encoding alike, so the order matters. U+FFFD
// holds the place of 0x9F, which keeps U+20AC at index 32, byte 0xA0.
constexpr char16_t kSigns[] =
    u"\u2022\u2020\u2021\u2026\u2014\u2013\u0192\u2044\u2039\u203A\u2212\u2030\u201E\u201C\u201D\u2018"
    u"\u2019\u201A\u2122\uFB01\uFB02\u0141\u0152\u0160\u0178\u017D\u0131\u0142\u0153\u0161\u017E\uFFFD\u20AC";

char16_t FromPdfDoc(uint8_t byte) {
  if (byte >= 0x18 && byte < 0x20) return kAccents[byte - 0x18];
  if (byte >= 0x80 && byte <= 0xA0) return kSigns[byte - 0x80];
  return byte == 0x7F || byte == 0xAD ? kReplacement : byte;
}

constexpr std::string_view kBigEndian = "\xFE\xFF", kLittleEndian = "\xFF\xFE", kUtf8 = "\xEF\xBB\xBF";

bool StartsWith(std::string_view text, std::string_view start) { return text.substr(0, start.size()) == start; }
bool IsMarked(std::string_view bytes) {
  return StartsWith(bytes, kBigEndian) || StartsWith(bytes, kLittleEndian) || StartsWith(bytes, kUtf8);
}

std::u16string FromUtf16Bytes(std::string_view bytes, bool highFirst) {
  std::u16string text;
  text.reserve(bytes.size() / 2);
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
    // Unsigned, since a plain char of 0x80 or more may be negative and would spoil the other half
    // of the unit.
    uint8_t const first = bytes[i], second = bytes[i + 1];
    text += static_cast<char16_t>(highFirst ? first << 8 | second : second << 8 | first);
  }
  for (size_t i = 0; i < text.size(); i++) {
    if (IsHighSurrogate(text[i]) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
      // Steps over the second half of a pair, which would otherwise be taken for a lone surrogate
      // and replaced.
      i++;
    } else if (IsHighSurrogate(text[i]) || IsLowSurrogate(text[i])) {
      text[i] = kReplacement;
    }
  }
  if (bytes.size() % 2) text += kReplacement;
  return text;
}

constexpr char16_t kEscape = 0x1B;

// Marked text may name its language between two escape characters: "en" or "enUS", also with two letters to a unit.
std::u16string WithoutLanguages(std::u16string_view text) {
  std::u16string result;
  for (;;) {
    size_t const start = std::min(text.find(kEscape), text.size());
    result += text.substr(0, start);
    text.remove_prefix(start);
    if (text.empty()) return result;
    // The closing escape must stand at index 2 to 6, with one to five units before it. In ESC e n
    // ESC H i it is at 3, so four units go and "Hi" stays. Without one, the escape is kept as text
    // and the search goes on behind it.
    size_t const end = text.substr(0, 7).find(kEscape, 2);
    if (end == text.npos) result += kEscape;
    text.remove_prefix(end == text.npos ? 1 : end + 1);
  }
}

}  // namespace

// Steps back while the first byte left out continues a character. Cutting 61 C3 A9 to 2 bytes
// finds A9 there, goes back to 1 and keeps only 61.
std::string_view CutUtf8(std::string_view text, size_t size) {
  if (size >= text.size()) return text;
  while (size && (text[size] & 0xC0) == 0x80) size--;
  return text.substr(0, size);
}

std::u16string DecodeTextString(std::string_view bytes) {
  std::u16string text;
  if (!IsMarked(bytes)) {
    text.reserve(bytes.size());
    for (char byte : bytes) text += FromPdfDoc(static_cast<uint8_t>(byte));
    return text;
  }
  if (StartsWith(bytes, kUtf8)) {
    text = Utf8ToUtf16(bytes.substr(3));
  } else {
    text = FromUtf16Bytes(bytes.substr(2), StartsWith(bytes, kBigEndian));
  }
  return text.find(kEscape) == text.npos ? text : WithoutLanguages(text);
}

std::optional<std::string> EncodePdfDoc(std::u16string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  for (char16_t unit : text) {
    // These units equal their bytes. U+00A0 is left out because byte 0xA0 stands for U+20AC; it
    // ends in nullopt.
    if (unit < 0x18 || (unit >= 0x20 && unit < 0x7F) || (unit > 0xA0 && unit <= 0xFF && unit != 0xAD)) {
      bytes += static_cast<char>(unit);
    } else if (size_t const accent = std::u16string_view(kAccents).find(unit); accent != std::u16string_view::npos) {
      bytes += static_cast<char>(0x18 + accent);
    } else if (size_t const sign = std::u16string_view(kSigns).find(unit);
               sign != std::u16string_view::npos && unit != kReplacement) {
      bytes += static_cast<char>(0x80 + sign);
    } else {
      return std::nullopt;
    }
  }
  return bytes;
}

void AppendUtf16(std::u16string& text, char32_t character) {
  if (character > 0x10FFFF || (character >= 0xD800 && character <= 0xDFFF)) character = kReplacement;
  if (character >= 0x10000) {
    // 0xD7C0 is 0xD800 less 0x10000 >> 10. U+1F600 gives 0xD7C0 + 0x7D = 0xD83D, then 0xDC00 +
    // 0x200 = 0xDE00.
    text += static_cast<char16_t>(0xD7C0 + (character >> 10));
    character = 0xDC00 + (character & 0x3FF);
  }
  text += static_cast<char16_t>(character);
}

std::string Utf16ToBytes(std::u16string_view text) {
  std::string bytes;
  bytes.reserve(text.size() * 2);
  for (char16_t unit : text) {
    bytes += static_cast<char>(unit >> 8);
    bytes += static_cast<char>(unit);
  }
  return bytes;
}

std::string EncodeTextString(std::u16string_view text) {
  // Text that begins with U+00FE U+00FF would encode to the bytes of a mark and be read back as
  // UTF-16, so it is written as marked UTF-16 instead.
  if (std::optional<std::string> bytes = EncodePdfDoc(text); bytes && !IsMarked(*bytes)) return *std::move(bytes);
  return std::string(kBigEndian) + Utf16ToBytes(text);
}
