#include "engine/base/text.h"

#include <algorithm>

namespace {

constexpr char16_t kReplacement = 0xFFFD;

bool IsHighSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
bool IsLowSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

// The length of the well-formed sequence at the start of `text`, which it decodes. 0 when there is none; then `bad` is
// the number of bytes that stand for one error.
int DecodeUtf8(std::string_view text, char32_t& character, int& bad) {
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

void Append(std::u16string& text, char32_t character) {
  if (character >= 0x10000) {
    text += static_cast<char16_t>(0xD7C0 + (character >> 10));
    text += static_cast<char16_t>(0xDC00 + (character & 0x3FF));
  } else {
    text += static_cast<char16_t>(character);
  }
}

enum class Bad { Replace, Keep };

std::u16string FromUtf8(std::string_view text, Bad badBytes) {
  std::u16string result;
  result.reserve(text.size());
  while (!text.empty()) {
    char32_t character;
    int bad;
    if (int const length = DecodeUtf8(text, character, bad)) {
      Append(result, character);
      text.remove_prefix(length);
    } else if (badBytes == Bad::Keep) {
      result += static_cast<char16_t>(0xDC00 + static_cast<uint8_t>(text[0]));
      text.remove_prefix(1);
    } else {
      result += kReplacement;
      text.remove_prefix(bad);
    }
  }
  return result;
}

std::string ToUtf8(std::u16string_view text, Bad badBytes) {
  std::string result;
  result.reserve(text.size() + text.size() / 2);
  for (size_t i = 0; i < text.size(); i++) {
    char32_t character = text[i];
    if (IsHighSurrogate(text[i]) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
      character = 0x10000 + ((text[i] & 0x3FF) << 10) + (text[i + 1] & 0x3FF);
      i++;
    } else if (badBytes == Bad::Keep && text[i] >= 0xDC80 && text[i] <= 0xDCFF) {
      result += static_cast<char>(text[i] & 0xFF);
      continue;
    } else if (IsHighSurrogate(text[i]) || IsLowSurrogate(text[i])) {
      character = kReplacement;
    }
    if (character < 0x80) {
      result += static_cast<char>(character);
      continue;
    }
    int const more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    result += static_cast<char>((0xFF00 >> (more + 1) & 0xFF) | character >> 6 * more);
    for (int shift = 6 * (more - 1); shift >= 0; shift -= 6)
      result += static_cast<char>(0x80 | (character >> shift & 0x3F));
  }
  return result;
}

// ---- PDF text strings -----------------------------------------------------------------------------------------------

// What PDFDocEncoding puts in place of Latin-1, from 0x18 and from 0x80 on. 0x7F, 0x9F and 0xAD stand for nothing.
constexpr char16_t kAccents[] = u"\u02D8\u02C7\u02C6\u02D9\u02DD\u02DB\u02DA\u02DC";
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
    uint8_t const first = bytes[i], second = bytes[i + 1];
    text += static_cast<char16_t>(highFirst ? first << 8 | second : second << 8 | first);
  }
  for (size_t i = 0; i < text.size(); i++) {
    if (IsHighSurrogate(text[i]) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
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
    size_t const end = text.substr(0, 7).find(kEscape, 2);
    if (end == text.npos) result += kEscape;
    text.remove_prefix(end == text.npos ? 1 : end + 1);
  }
}

}  // namespace

std::u16string Utf8ToUtf16(std::string_view text) { return FromUtf8(text, Bad::Replace); }
std::string Utf16ToUtf8(std::u16string_view text) { return ToUtf8(text, Bad::Replace); }
std::string_view CutUtf8(std::string_view text, size_t size) {
  if (size >= text.size()) return text;
  while (size && (text[size] & 0xC0) == 0x80) size--;
  return text.substr(0, size);
}

std::u16string PathToUtf16(std::string_view path) { return FromUtf8(path, Bad::Keep); }
std::string PathToUtf8(std::u16string_view path) { return ToUtf8(path, Bad::Keep); }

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
  if (std::optional<std::string> bytes = EncodePdfDoc(text); bytes && !IsMarked(*bytes)) return *std::move(bytes);
  return std::string(kBigEndian) + Utf16ToBytes(text);
}
