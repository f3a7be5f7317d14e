#include "engine/redaction/address_reader.h"

#include <utf8proc.h>

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/base/web_address.h"
#include "engine/objects/object.h"
#include "engine/redaction/redacted_words.h"

namespace {

constexpr size_t kDigits = 7;       // of a telephone, which is written with the code of its country or without
constexpr size_t kDigitsOfWeb = 9;  // in other addresses, which have dates and numbers of pages, too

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

std::u16string WithoutSigns(std::u16string_view text) {
  std::u16string letters;
  std::copy_if(text.begin(), text.end(), std::back_inserter(letters), IsLetterOrDigit);
  return letters;
}

// "smith@example.com" of "(e-mail:smith@example.com)", "example.com/smith" of "https://www.example.com/smith/".
// Nothing for what is no address.
std::u16string PlainAddress(std::u16string_view plain) {
  if (size_t const at = plain.find(u'@'); at != plain.npos) {
    size_t begin = at, end = at;
    while (begin > 0 && IsOfMail(plain[begin - 1])) begin--;
    while (end < plain.size() && IsOfMail(plain[end])) end++;
    plain = plain.substr(begin, end - begin);
  } else {
    plain = WithoutScheme(plain);
  }
  while (!plain.empty() && !IsLetterOrDigit(plain.front())) plain.remove_prefix(1);
  while (!plain.empty() && !IsLetterOrDigit(plain.back())) plain.remove_suffix(1);
  plain = WithoutWww(plain);
  size_t const dot = plain.find(u'.');
  return dot == plain.npos || DigitsOf(plain).size() + 1 >= plain.size() ? std::u16string() : std::u16string(plain);
}

// Of "example.com/smith/cv?page=2" also "example.com/smith/cv" and "example.com/smith", which it tells. Not a whole
// site.
std::vector<std::u16string> AddressesIn(std::u16string_view address) {
  std::vector<std::u16string> all;
  std::u16string plain = PlainAddress(address);
  for (size_t end = 0; !plain.empty() && end != plain.npos;) {
    all.push_back(plain);
    end = plain.find_last_of(u"/?#");
    bool const isSite = end != plain.npos && plain[end] == u'/' && plain.find(u'/') == end;
    plain = isSite ? std::u16string() : PlainAddress(std::u16string_view(plain).substr(0, end));
  }
  return all;
}

// The end of a telephone number, also of one that a web page is asked to call.
std::u16string PhoneIn(std::u16string_view address) {
  bool const isCall = address.substr(0, 4) == u"tel:" || address.substr(0, 4) == u"sms:";
  auto const first = std::find_if(address.begin(), address.end(), IsDigit);
  std::u16string const digits =
      isCall ? DigitsOf(address) : std::u16string(first, std::find_if_not(first, address.end(), IsDigit));
  size_t const size = isCall ? kDigits : kDigitsOfWeb;
  return digits.size() >= size ? digits.substr(digits.size() - size) : std::u16string();
}

// As addresses have names: "Jose Muller" of "José Müller", "Weiss" of "Weiß".
std::u16string WithoutAccents(std::u16string_view text) {
  constexpr std::u16string_view kWhole = u"ØøŁłĐđıß", kPlain = u"OoLlDdis";  // which do not come apart
  std::u16string plain;
  for (char16_t const unit : text) {
    utf8proc_int32_t parts[4] = {unit};
    if (size_t const whole = kWhole.find(unit); whole != kWhole.npos) {
      parts[0] = kPlain[whole];
    } else if (unit >= 0xC0 && !IsSyllable(unit)) {
      utf8proc_decompose_char(unit, parts, 4, UTF8PROC_DECOMPOSE, nullptr);
    }
    if (utf8proc_category(parts[0]) != UTF8PROC_CATEGORY_MN) plain += static_cast<char16_t>(parts[0]);
    if (unit == u'ß') plain += u's';
  }
  return plain;
}

// "Mueller" of "Müller".
std::u16string WithLettersForDots(std::u16string_view text) {
  constexpr std::u16string_view kDotted = u"ÄäÖöÜü", kPlain = u"AaOoUu";
  std::u16string plain;
  for (char16_t const unit : text) {
    size_t const dotted = kDotted.find(unit);
    dotted == kDotted.npos ? plain += unit : (plain += kPlain[dotted]) += u'e';
  }
  return plain;
}

// Those that people have there, without signs: "johnsmith" of "john.smith@example.com", "https://johnsmith.com" and
// "https://example.com/in/john-smith-2". Longer ways lead to pages about something.
std::vector<std::u16string> NamesIn(std::u16string_view address, AddressReader::Ways ways) {
  constexpr size_t kShortest = 6;  // of two words
  std::vector<std::u16string> names;
  auto const add = [&names](std::u16string_view part) {
    std::u16string name;
    for (size_t i = 0; i < part.size(); i += part[i] == u'%' ? 3 : 1) {  // "john%20smith"
      if (IsLetterOrDigit(part[i])) name += part[i];
    }
    while (!name.empty() && IsDigit(name.back())) name.pop_back();  // "johnsmith85"
    if (name.size() >= kShortest && std::none_of(name.begin(), name.end(), IsDigit)) names.push_back(std::move(name));
  };
  std::u16string_view const page = address.substr(0, address.find_first_of(u"?#"));
  if (size_t const at = page.find(u'@'); at != page.npos) {
    address = page.substr(0, at);
    add(address.substr(address.find(u':') + 1));
    return names;
  }
  if (ways == AddressReader::Ways::Short) address = page;
  address = WithoutScheme(address);
  while (!address.empty() && address.back() == u'/') address.remove_suffix(1);
  std::u16string_view host = address.substr(0, address.find_first_of(u"/?#")), way = address.substr(host.size());
  bool const isLong = std::count(way.begin(), way.end(), u'/') > 2 || way.find_first_of(u"._") != way.npos;
  if (isLong && ways == AddressReader::Ways::Short) return names;
  host = WithoutWww(host);
  add(host.substr(0, host.rfind(u'.')));
  while (!way.empty()) {
    size_t const begin = way.find_last_of(u"/?#&=");
    std::u16string_view const part = way.substr(begin);
    size_t const number = part.rfind(u'-');
    bool const isNumbered = number != part.npos && !DigitsOf(part.substr(number)).empty();
    add(isNumbered ? part.substr(0, number) : part);
    if (ways == AddressReader::Ways::Short) break;
    way = way.substr(0, begin);
  }
  return names;
}

}  // namespace

std::string_view AddressOf(QorObj link) {
  if (GetName(GetEntry(link, Names::Subtype)) != Names::Link) return {};
  return GetString(GetEntry(GetEntry(link, Names::A), MakeAtom("URI")));
}

void AddressReader::Want(std::string_view address) {
  std::u16string const text = InSmallLetters(DecodeWhatever(address));
  if (std::u16string phone = PhoneIn(text); !phone.empty()) phones_.emplace(std::move(phone), false);
  for (std::u16string& plain : AddressesIn(text)) addresses_.emplace(std::move(plain), false);
  for (std::u16string& name : NamesIn(WithoutAccents(text), ways_)) names_.emplace(std::move(name), false);
}

void AddressReader::Read(std::u16string_view text) {
  auto const note = [](Wanted& wanted, std::u16string const& what) {
    if (auto const found = wanted.find(what); found != wanted.end()) found->second = true;
  };
  std::u16string const small = InSmallLetters(text);
  for (size_t begin = 0; begin < small.size() && !addresses_.empty();) {
    size_t const end = std::min(small.find(u' ', begin), small.size());
    std::u16string_view const word = std::u16string_view(small).substr(begin, end - begin);
    if (word.find(u'.') != word.npos) note(addresses_, PlainAddress(word));
    begin = end + 1;
  }
  if (!phones_.empty()) {
    std::u16string const digits = DigitsOf(small);
    for (size_t i = 0; i + kDigits <= digits.size(); i++) {
      note(phones_, digits.substr(i, kDigits));
      note(phones_, digits.substr(i, kDigitsOfWeb));
    }
  }
  if (names_.empty()) return;
  ReadNames(WithoutAccents(text));
  if (std::u16string const other = WithLettersForDots(text); other != text) ReadNames(WithoutAccents(other));
}

// These begin with capitals, unlike "linked in". Their hyphens, apostrophes and numbers of notes do not count.
void AddressReader::ReadNames(std::u16string_view text) {
  constexpr std::u16string_view kWithin = u"-'\x2019\x2010.";
  struct Part {
    std::u16string small;
    bool isCapital;
  };
  Part before[2] = {};
  auto const note = [this](std::u16string const& name) {
    if (auto const found = names_.find(name); found != names_.end()) found->second = true;
  };
  for (auto begin = text.begin(), end = begin; begin != text.end(); begin = end) {
    auto const isPart = [&](char16_t unit) { return IsLetterOrDigit(unit) || kWithin.find(unit) != kWithin.npos; };
    begin = std::find_if(begin, text.end(), IsLetterOrDigit);
    end = std::find_if_not(begin, text.end(), isPart);
    std::u16string letters;
    std::copy_if(begin, end, std::back_inserter(letters),
                 [](char16_t unit) { return IsLetterOrDigit(unit) && !IsDigit(unit); });
    if (letters.size() < 2) continue;  // an initial
    Part part{InSmallLetters(letters), utf8proc_category(letters[0]) != UTF8PROC_CATEGORY_LL};
    if (part.isCapital && before[1].isCapital) {
      note(before[1].small + part.small);
      note(part.small + before[1].small);
      if (ways_ == Ways::All) {  // "jsmith"
        note(before[1].small.substr(0, 1) + part.small);
        note(part.small.substr(0, 1) + before[1].small);
      }
      if (before[0].isCapital) note(before[0].small + part.small);  // without the middle name
    }
    if (part.isCapital && before[0].isCapital) note(before[0].small + before[1].small + part.small);
    before[0] = std::exchange(before[1], std::move(part));
  }
}

std::vector<std::u16string> AddressReader::Found(std::string_view address) const {
  std::vector<std::u16string> all;
  auto const add = [&all](Wanted const& wanted, std::vector<std::u16string> const& parts) {
    for (std::u16string const& part : parts) {
      if (auto const found = wanted.find(part); found != wanted.end() && found->second)
        all.push_back(WithoutSigns(part));
    }
  };
  std::u16string const text = InSmallLetters(DecodeWhatever(address));
  add(addresses_, AddressesIn(text));
  add(phones_, {PhoneIn(text)});
  add(names_, NamesIn(WithoutAccents(text), ways_));
  return all;
}
