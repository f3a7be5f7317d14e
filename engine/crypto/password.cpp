/*
 * Turns a password into bytes by one of two ways: revisions below 5 take PDFDocEncoding cut at 32
 * bytes, later ones normalised UTF-8 cut at 127. Both encoders answer nothing for a text they
 * cannot express. The two public functions differ in what follows: one refuses, the other still
 * offers the bytes as they were typed. Every buffer on the way gets a Wiper, and those that grow
 * are reserved first, since a reallocation would leave behind a copy that no Wiper reaches.
 */
#include "engine/crypto/password.h"

#include <utf8proc.h>

#include <algorithm>
#include <optional>
#include <string>

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace {

// Both count bytes, so that the cut at 127 may fall inside a character of several bytes.
constexpr size_t kLongestPdfDoc = 32, kLongestUtf8 = 127;  // what follows does not count

// Wipes a text's memory when it goes.
template <class Text>
class Wiper {
 public:
  explicit Wiper(Text& text) : text_(text) {}
  ~Wiper() {
    // Growing to the capacity allocates nothing and brings the bytes behind the present end within
    // reach, such as those left by an earlier, longer content.
    text_.resize(text_.capacity());
    if (!text_.empty()) explicit_bzero(text_.data(), text_.size() * sizeof text_[0]);
  }
  Wiper(Wiper const&) = delete;
  Wiper& operator=(Wiper const&) = delete;

 private:
  Text& text_;
};

std::optional<Secret> PdfDocPassword(std::string_view password) {
  std::u16string wide = Utf8ToUtf16(password);
  Wiper const wideWiper(wide);
  std::optional<std::string> encoded = EncodePdfDoc(wide);
  if (!encoded) return std::nullopt;
  Wiper const encodedWiper(*encoded);
  return Secret(std::string_view(*encoded).substr(0, kLongestPdfDoc));
}

bool IsIn(int32_t character, std::initializer_list<std::pair<int32_t, int32_t>> ranges) {
  return std::any_of(ranges.begin(), ranges.end(),
                     [=](auto range) { return character >= range.first && character <= range.second; });
}

bool IsFromTheRight(int32_t character) {
  auto const direction = utf8proc_get_property(character)->bidi_class;
  return direction == UTF8PROC_BIDI_CLASS_R || direction == UTF8PROC_BIDI_CLASS_AL;
}

uint8_t const* Unsigned(char const* bytes) { return reinterpret_cast<uint8_t const*>(bytes); }

// The SASLprep profile (RFC 4013) for stored strings, but with today's characters instead of those of Unicode 3.2.
// Nothing for what it prohibits, and for bad UTF-8.
std::optional<Secret> PreparedPassword(std::string_view password) {
  std::string mapped;
  // Mapping never lengthens the text: a character is copied, dropped or replaced by a single byte.
  // U+200B, for one, shrinks from three bytes to one space.
  mapped.reserve(password.size());
  Wiper const mappedWiper(mapped);
  while (!password.empty()) {
    int32_t character = 0;
    auto const size = utf8proc_iterate(Unsigned(password.data()), ptrdiff_t(password.size()), &character);
    if (size <= 0) return std::nullopt;
    if (utf8proc_category(character) == UTF8PROC_CATEGORY_ZS || character == 0x200B) {
      mapped += ' ';
    } else if (!IsIn(character, {{0xAD, 0xAD},
                                 {0x34F, 0x34F},
                                 {0x1806, 0x1806},
                                 {0x180B, 0x180D},
                                 {0x200C, 0x200D},
                                 {0x2060, 0x2060},
                                 {0xFE00, 0xFE0F},
                                 {0xFEFF, 0xFEFF}})) {
      mapped += password.substr(0, size_t(size));
    }
    password.remove_prefix(size_t(size));
  }

  std::vector<int32_t> text(mapped.size() * 18);  // no character has more parts
  Wiper const textWiper(text);
  auto const normalisation = utf8proc_option_t(UTF8PROC_STABLE | UTF8PROC_COMPOSE | UTF8PROC_COMPAT);
  auto length = utf8proc_decompose(Unsigned(mapped.data()), ptrdiff_t(mapped.size()), text.data(),
                                   ptrdiff_t(text.size()), normalisation);
  // The step before has only taken the characters apart and ordered them; this one puts them
  // together again, in place.
  if (length > 0) length = utf8proc_normalize_utf32(text.data(), length, normalisation);
  if (length < 0) return std::nullopt;
  text.resize(size_t(length));

  bool hasLeft = false, hasRight = false;
  std::string encoded;
  // UTF-8 takes at most four bytes for a character, so the appends below never reallocate.
  encoded.reserve(text.size() * 4);
  Wiper const encodedWiper(encoded);
  for (int32_t const character : text) {
    utf8proc_property_t const& property = *utf8proc_get_property(character);
    // Checked after normalisation, so that what a compatibility form turns into is judged, not the
    // form itself.
    switch (property.category) {
      case UTF8PROC_CATEGORY_CC:
      case UTF8PROC_CATEGORY_CF:
      case UTF8PROC_CATEGORY_CN:
      case UTF8PROC_CATEGORY_CO:
      case UTF8PROC_CATEGORY_CS:
      case UTF8PROC_CATEGORY_ZL:
      case UTF8PROC_CATEGORY_ZP:
        return std::nullopt;
    }
    if (IsIn(character, {{0x2FF0, 0x2FFB}, {0xFFFC, 0xFFFD}})) return std::nullopt;
    hasLeft |= property.bidi_class == UTF8PROC_BIDI_CLASS_L;
    hasRight |= IsFromTheRight(character);
    uint8_t bytes[4];
    encoded.append(reinterpret_cast<char*>(bytes), size_t(utf8proc_encode_char(character, bytes)));
  }
  // A text with right-to-left letters may hold no left-to-right ones and has to begin and end with
  // its own kind. A Hebrew letter followed by "1" fails, while a digit between two such letters
  // passes. hasRight also ensures that there is a front and a back.
  if (hasRight && (hasLeft || !IsFromTheRight(text.front()) || !IsFromTheRight(text.back()))) return std::nullopt;
  return Secret(std::string_view(encoded).substr(0, kLongestUtf8));
}

}  // namespace

Secret EncodePassword(std::string_view password, int revision) {
  std::optional<Secret> const encoded = revision < 5 ? PdfDocPassword(password) : PreparedPassword(password);
  // One of characters that do not count would let everybody in.
  bool const isLost = encoded && !password.empty() && std::string_view(*encoded).empty();
  // A password of nothing but U+00AD is mapped to an empty one and refused here; one that was
  // empty from the start passes.
  if (!encoded || isLost) Refuse("A password with such characters");
  return *encoded;
}

std::vector<Secret> PossiblePasswords(std::string_view password, int revision) {
  std::vector<Secret> possible;
  if (auto const encoded = revision < 5 ? PdfDocPassword(password) : PreparedPassword(password)) {
    possible.push_back(*encoded);
  }
  // Some writers skip the encoding, so the plain bytes are the second guess, or the sole one if
  // encoding failed. For plain ASCII both are alike and the list has one entry.
  Secret const asGiven(password.substr(0, revision < 5 ? kLongestPdfDoc : kLongestUtf8));
  if (possible.empty() || !AreSame(possible[0], asGiven)) possible.push_back(asGiven);
  return possible;
}
