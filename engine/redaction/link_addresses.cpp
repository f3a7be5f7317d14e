/*
 * Tells whether the address of a link also stands in some text. Add breaks the text into plain
 * addresses and runs of seven digits and keeps both in one set; Has brings a link's address into
 * the same form and looks it up. Both sides must go through PlainAddress and DigitsOf alike, or
 * equal addresses would no longer meet.
 */
#include "engine/redaction/link_addresses.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/objects/object.h"
#include "engine/redaction/redacted_words.h"

namespace {

constexpr size_t kDigits = 7;  // of a telephone, which is written with the code of its country or without

bool IsDigit(char16_t unit) { return unit >= '0' && unit <= '9'; }
// The upper ranges leave out 0x2000 to 0x3040, where typographic quotes and dashes are, so
// PlainAddress trims these from both ends.
bool IsLetterOrDigit(char16_t unit) {
  return IsDigit(unit) || ((unit | 32) >= 'a' && (unit | 32) <= 'z') || (unit >= 0xC0 && unit < 0x2000) ||
         unit > 0x3040;
}
bool IsOfMail(char16_t unit) {
  constexpr std::u16string_view kSigns = u".-_+@";
  return (unit < 0x80 && IsLetterOrDigit(unit)) || kSigns.find(unit) != kSigns.npos;
}

std::u16string DigitsOf(std::u16string_view text) {
  std::u16string digits;
  std::copy_if(text.begin(), text.end(), std::back_inserter(digits), IsDigit);
  return digits;
}

void RemoveStart(std::u16string_view& text, std::u16string_view start) {
  if (text.substr(0, start.size()) == start) text.remove_prefix(start.size());
}

// "smith@example.com" of "(E-Mail:Smith@example.com)", "example.com/smith" of "https://www.example.com/smith/".
// Nothing for what is no address.
std::u16string PlainAddress(std::u16string_view word) {
  std::u16string small(word);
  for (char16_t& unit : small) unit += unit >= 'A' && unit <= 'Z' ? 32 : 0;
  std::u16string_view plain = small;
  if (size_t const at = plain.find(u'@'); at != plain.npos) {
    size_t begin = at, end = at;
    while (begin > 0 && IsOfMail(plain[begin - 1])) begin--;
    while (end < plain.size() && IsOfMail(plain[end])) end++;
    plain = plain.substr(begin, end - begin);
  } else if (size_t const scheme = plain.find(u"://"); scheme != plain.npos) {
    plain.remove_prefix(scheme + 3);
  }
  while (!plain.empty() && !IsLetterOrDigit(plain.front())) plain.remove_prefix(1);
  while (!plain.empty() && !IsLetterOrDigit(plain.back())) plain.remove_suffix(1);
  RemoveStart(plain, u"www.");
  size_t const dot = plain.find(u'.');
  // An address needs a dot and something besides digits: "example" has no dot, and "3.50" has 3
  // digits in 4 characters, so both give nothing.
  return dot == plain.npos || DigitsOf(plain).size() + 1 >= plain.size() ? std::u16string() : std::u16string(plain);
}

}  // namespace

std::string_view AddressOf(QorObj link) {
  if (GetName(GetEntry(link, Names::Subtype)) != Names::Link) return {};
  return GetString(GetEntry(GetEntry(link, Names::A), MakeAtom("URI")));
}

void Addresses::Add(std::u16string_view text) {
  for (size_t begin = 0; begin < text.size();) {
    size_t const end = std::min(text.find(u' ', begin), text.size());
    std::u16string plain = PlainAddress(text.substr(begin, end - begin));
    if (!plain.empty()) all_.insert(std::move(plain));
    begin = end + 1;
  }
  // Digits are joined across words, since numbers may be written with spaces. "030 123 4567" adds
  // 0301234, 3012345, 0123456 and 1234567, and Has looks up the last seven digits of a link, here
  // 1234567.
  std::u16string const digits = DigitsOf(text);
  for (size_t i = 0; i + kDigits <= digits.size(); i++) all_.insert(digits.substr(i, kDigits));
}

bool Addresses::Has(std::string_view address) const {
  if (all_.empty() || address.empty()) return false;
  std::u16string const text = DecodeWhatever(address);
  if (text.substr(0, 4) != u"tel:") {
    std::u16string const plain = PlainAddress(text);
    return !plain.empty() && all_.count(plain) > 0;
  }
  std::u16string const digits = DigitsOf(text);
  return digits.size() >= kDigits && all_.count(digits.substr(digits.size() - kDigits)) > 0;
}
