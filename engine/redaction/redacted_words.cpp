#include "engine/redaction/redacted_words.h"

#include <utf8proc.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "engine/base/text.h"
#include "engine/redaction/script_text.h"
#include "engine/syntax/characters.h"

bool IsSyllable(char16_t unit) { return (unit >= 0x3005 && unit <= 0xD7FF) || (unit >= 0xF900 && unit <= 0xFAFF); }

std::vector<std::u16string_view> WordsOf(std::u16string_view text) {
  auto const isPart = [](char16_t unit) {
    if (unit < 0xC0) {
      return (unit >= '0' && unit <= '9') || (unit >= 'A' && unit <= 'Z') || (unit >= 'a' && unit <= 'z');
    }
    utf8proc_category_t const category = utf8proc_category(unit);
    return category < UTF8PROC_CATEGORY_PC || category > UTF8PROC_CATEGORY_ZP;  // no sign or blank
  };
  std::vector<std::u16string_view> words;
  for (auto begin = text.begin(), end = begin; begin != text.end(); begin = end) {
    begin = std::find_if(begin, text.end(), isPart);
    end = std::find_if_not(begin, text.end(), isPart);
    if (end - begin > 1) words.push_back(text.substr(begin - text.begin(), end - begin));
  }
  return words;
}

namespace {

constexpr size_t kPart = 4;

// The same for large and small letters, and for all forms that a letter has: accents of their own, ligatures, those in
// which old fonts list Arabic.
std::u16string Fold(std::u16string_view text) {
  if (std::all_of(text.begin(), text.end(), [](char16_t unit) { return unit < 0x80; })) {
    std::u16string small(text);
    for (char16_t& unit : small) unit += unit >= 'A' && unit <= 'Z' ? 32 : 0;
    return small;
  }
  constexpr auto kForms = static_cast<utf8proc_option_t>(UTF8PROC_STABLE | UTF8PROC_COMPOSE | UTF8PROC_COMPAT |
                                                         UTF8PROC_CASEFOLD | UTF8PROC_IGNORE);
  std::string const bytes = Utf16ToUtf8(text);
  utf8proc_uint8_t* folded = nullptr;
  utf8proc_ssize_t const size = utf8proc_map(reinterpret_cast<utf8proc_uint8_t const*>(bytes.data()),
                                             static_cast<utf8proc_ssize_t>(bytes.size()), &folded, kForms);
  std::unique_ptr<utf8proc_uint8_t, decltype(&free)> const owner(folded, free);
  return size < 0 ? std::u16string(text) : Utf8ToUtf16({reinterpret_cast<char const*>(folded), size_t(size)});
}

uint64_t PartAt(std::u16string_view text, size_t begin, size_t size = kPart) {
  uint64_t part = 0;
  for (size_t i = begin; i < begin + size; i++) part = part << 16 | text[i];
  return part;
}

}  // namespace

void RedactedWords::Add(std::u16string_view text) {
  std::u16string small = Fold(text);
  for (std::u16string_view const word : WordsOf(small)) words_.emplace(word);
  small.erase(std::remove(small.begin(), small.end(), u' '), small.end());
  for (size_t i = 0; i < small.size(); i++) {
    for (size_t size = IsSyllable(small[i]) ? 2 : kPart; size <= kPart && i + size <= small.size(); size++) {
      parts_.insert(PartAt(small, i, size));
    }
  }
}

bool RedactedWords::Has(std::u16string_view word) const {
  constexpr size_t kLong = 5;  // such as a name with an ending
  std::u16string const small = Fold(word);
  if (words_.count(small)) return true;
  size_t const size = std::min(small.size(), kPart);
  size_t i = 0;
  while (i + size <= small.size() && parts_.count(PartAt(small, i, size))) i++;
  return (i && i + size > small.size()) || Contains(small, kLong) || HasPieceOf(word);
}

bool RedactedWords::HasPieceOf(std::u16string_view word) const {
  constexpr size_t kShort = 3;
  auto const isDigit = [](char16_t unit) { return unit >= '0' && unit <= '9'; };
  for (size_t begin = 0, end = 1; end <= word.size(); end++) {
    bool const goesOn = end < word.size() && isDigit(word[end]) == isDigit(word[end - 1]) &&
                        (utf8proc_islower(word[end - 1]) == 0 || utf8proc_isupper(word[end]) == 0);
    if (goesOn) continue;
    bool const isName = end - begin >= kShort && end - begin < word.size() && !isDigit(word[begin]);
    if (isName && words_.count(Fold(word.substr(begin, end - begin)))) return true;
    begin = end;
  }
  return false;
}

bool RedactedWords::Contains(std::u16string_view small, size_t least) const {
  constexpr size_t kMost = 32;  // else a long row of the same letter takes for ever
  for (size_t begin = 0; begin < small.size(); begin++) {
    bool const isSyllable = IsSyllable(small[begin]);
    for (size_t size = isSyllable ? 2 : kPart; size <= std::min(kMost, small.size() - begin); size++) {
      size_t const part = std::min(size, kPart);
      if (!parts_.count(PartAt(small, begin + size - part, part))) break;
      if ((isSyllable || size >= least) && words_.count(std::u16string(small.substr(begin, size)))) return true;
    }
  }
  return false;
}

bool RedactedWords::AreWithin(std::u16string_view name) const { return Contains(Fold(name), kPart) || AreIn(name); }

bool RedactedWords::AreIn(std::u16string_view value, std::u16string_view seen) const {
  std::vector<std::u16string_view> const words = WordsOf(value);
  return std::any_of(words.begin(), words.end(),
                     [&](std::u16string_view word) { return Has(word) && seen.find(word) == seen.npos; });
}

namespace {

// Many programs write UTF-8 without a mark, although PDF knows none, and browsers as web addresses have it.
enum class Encoding : uint8_t { Marked, Utf8, Web, Bytes };

// "m%C3%BCller" as "müller". What is in ASCII stays.
std::string FromWeb(std::string_view bytes) {
  auto const digitAt = [bytes](size_t i) { return i < bytes.size() ? syntax::HexDigit(bytes[i]) : -1; };
  std::string all;
  for (size_t i = 0; i < bytes.size(); i++) {
    bool const isCoded = bytes[i] == '%' && digitAt(i + 1) >= 8 && digitAt(i + 2) >= 0;
    all += isCoded ? static_cast<char>(digitAt(i + 1) << 4 | digitAt(i + 2)) : bytes[i];
    i += isCoded ? 2 : 0;
  }
  return all;
}

std::string ToWeb(std::string_view bytes) {
  std::string all;
  for (char const byte : bytes) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    auto const value = static_cast<uint8_t>(byte);
    value < 0x80 ? all += byte : (all += '%').append({kDigits[value >> 4], kDigits[value & 15]});
  }
  return all;
}

Encoding EncodingOf(std::string_view bytes) {
  for (std::string_view const mark : {"\xFE\xFF", "\xFF\xFE", "\xEF\xBB\xBF"}) {
    if (bytes.substr(0, mark.size()) == mark) return Encoding::Marked;
  }
  auto const isUtf8 = [](std::string_view text) { return Utf8ToUtf16(text).find(u'\uFFFD') == std::u16string::npos; };
  if (!isUtf8(bytes)) return Encoding::Bytes;
  bool const isAscii = std::all_of(bytes.begin(), bytes.end(), [](char byte) { return byte >= 0; });
  if (!isAscii || bytes.find('%') == bytes.npos) return Encoding::Utf8;
  std::string const decoded = FromWeb(bytes);
  return decoded != bytes && isUtf8(decoded) ? Encoding::Web : Encoding::Utf8;
}

}  // namespace

std::u16string DecodeWhatever(std::string_view bytes) {
  Encoding const encoding = EncodingOf(bytes);
  if (encoding == Encoding::Marked) return DecodeTextString(bytes);
  if (encoding == Encoding::Utf8) return Utf8ToUtf16(bytes);
  if (encoding == Encoding::Web) return Utf8ToUtf16(FromWeb(bytes));
  std::u16string text;
  for (char const byte : bytes) text += static_cast<uint8_t>(byte);
  return text;
}

namespace {

std::string Encode(std::u16string_view text, Encoding encoding) {
  if (encoding == Encoding::Marked) return EncodeTextString(text);
  if (encoding == Encoding::Web) return ToWeb(Utf16ToUtf8(text));
  return encoding == Encoding::Utf8 ? Utf16ToUtf8(text) : std::string(text.begin(), text.end());
}

constexpr std::u16string_view kOther = u"redacted";  // with a number

}  // namespace

WordRemover::WordRemover(RedactedWords const& redacted, std::u16string_view ofCode) : redacted_(redacted) {
  for (std::u16string_view const word : WordsOf(ofCode)) ofCode_.insert(Fold(word));
}

bool WordRemover::IsWanted(std::u16string_view word, Kind kind) const {
  constexpr size_t kLong = 5;
  if (!redacted_.Has(word)) return false;
  if (kind == Kind::Text) return true;
  bool const isNumber = std::all_of(word.begin(), word.end(), [](char16_t unit) { return unit <= '9'; });
  return (!isNumber || word.size() >= kLong) && !ofCode_.count(Fold(word));
}

std::vector<std::u16string_view> WordRemover::WantedWords(std::u16string_view text, Kind kind) const {
  std::vector<std::u16string_view> words = kind == Kind::Script ? TextWordsOfScript(text) : WordsOf(text);
  words.erase(std::remove_if(words.begin(), words.end(), [&](auto word) { return !IsWanted(word, kind); }),
              words.end());
  return words;
}

bool WordRemover::IsRedacted(std::string_view bytes, Kind kind) const {
  return !WantedWords(DecodeWhatever(bytes), kind).empty();
}

void WordRemover::Note(std::string_view bytes, Kind kind) {
  std::u16string const text = DecodeWhatever(bytes);
  for (std::u16string_view const word : WantedWords(text, kind)) {
    int& number = found_[Fold(word)][std::u16string(word)];
    if (!number) number = ++count_;
  }
  std::vector<std::u16string_view> const all = WordsOf(text);
  for (std::u16string_view const word : all) {
    if (word.substr(0, kOther.size()) != kOther) continue;
    std::string const number = Utf16ToUtf8(word.substr(kOther.size()));
    earlier_ = std::max(earlier_, std::atoi(number.substr(0, 6).c_str()));
  }
  if (kind != Kind::Script) return;
  std::vector<std::u16string_view> const ofText = TextWordsOfScript(text);
  std::unordered_set<std::u16string_view> const texts(ofText.begin(), ofText.end());
  for (std::u16string_view const word : all) {
    if (!texts.count(word)) inScripts_.emplace(word);
  }
}

void WordRemover::Spare(std::u16string_view text) {
  for (std::u16string_view const word : WordsOf(text)) found_.erase(Fold(word));
}

std::optional<std::string> WordRemover::Without(std::string_view bytes, Kind kind) const {
  std::u16string const text = DecodeWhatever(bytes);
  std::u16string rest;
  size_t copied = 0;
  for (std::u16string_view const word : WantedWords(text, kind)) {
    auto const found = found_.find(Fold(word));
    if (found == found_.end()) continue;
    auto const spelling = found->second.find(std::u16string(word));
    if (spelling == found->second.end() || (kind != Kind::Text && inScripts_.count(spelling->first))) continue;
    size_t const begin = word.data() - text.data();
    rest.append(text, copied, begin - copied).append(kOther);
    rest += Utf8ToUtf16(std::to_string(earlier_ + spelling->second));
    copied = begin + word.size();
  }
  if (!copied) return {};
  return Encode(rest.append(text, copied), EncodingOf(bytes));
}
