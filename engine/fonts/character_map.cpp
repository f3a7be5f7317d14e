#include "engine/fonts/character_map.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "engine/base/error.h"
#include "engine/base/letters.h"
#include "engine/base/mapping.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"
#include "engine/fonts/encodings.h"
#include "engine/syntax/lexer.h"

using syntax::Token;
using syntax::TokenKind;

namespace {

constexpr size_t kMostBases = 8;  // below each other

struct Code {
  uint32_t value = 0;
  int size = 0;
};

// At most four bytes of a string.
Code ReadCode(Token const& token) {
  Code code;
  if (token.kind == TokenKind::HexString && token.text.size() <= 10) {  // large maps have tens of thousands
    std::string_view const digits = token.Inside();
    int signs = 0;  // negative with anything but digits
    for (char const c : digits) {
      int const digit = syntax::HexDigit(c);
      signs |= digit;
      code.value = code.value << 4 | (digit & 15);
    }
    code.size = static_cast<int>(digits.size() / 2);
    if (signs >= 0 && digits.size() % 2 == 0) return code;
    code = {};
  }
  if (token.kind == TokenKind::HexString || token.kind == TokenKind::LiteralString) {
    for (char const byte : token.Bytes().substr(0, 4)) {
      code.value = code.value << 8 | static_cast<uint8_t>(byte);
      code.size++;
    }
  } else {
    code.value = static_cast<uint32_t>(std::max(token.Integer(), 0));
  }
  return code;
}

// Ghostscript 10.0 mixes up the bytes of two or three letters that one glyph shows: "fi" is 6600 6900, "ffi" 6600 CF00
// with a sum at its end, and 0644 0627 has become 0644 4427. Of D83D DCF1, a sign beyond FFFF, D83D 3DF1 tells nothing.
void SortOutBytes(std::u16string& letters) {
  if (letters.size() != 2) return;
  char16_t const first = letters[0] >> 8, second = letters[1] >> 8, before = letters[0] & 0xFF;
  if (!before && !(letters[1] & 0xFF) && first < 0x7F && IsLetter(first)) {
    char16_t const third = second - first;
    letters = third >= 'a' && third <= 'z' ? std::u16string{first, first, third} : std::u16string{first, second};
  } else if (first && first < 0x20 && second == before && !IsInvisible(letters[1])) {
    letters[1] = static_cast<char16_t>(first << 8 | (letters[1] & 0xFF));
  } else if (IsHighSurrogate(letters[0]) && !IsLowSurrogate(letters[1])) {
    letters.resize(1);
    letters[0] = 0xFFFD;
  }
}

std::u16string ReadText(Token const& token) {
  if (token.kind == TokenKind::Name) return TextOfGlyphName(token.Bytes());
  if (token.text.size() == 6) {  // "<05D0>", as nearly all are
    if (Code const code = ReadCode(token); code.size == 2) return {static_cast<char16_t>(code.value)};
  }
  std::string const bytes = token.Bytes();
  std::u16string text;
  if (bytes.size() == 1) text += static_cast<uint8_t>(bytes[0]);
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
    text += static_cast<char16_t>(static_cast<uint8_t>(bytes[i]) << 8 | static_cast<uint8_t>(bytes[i + 1]));
  }
  SortOutBytes(text);
  return text;
}

std::string BytesOf(uint32_t code, int size) {
  std::string bytes;
  for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += static_cast<char>(code >> shift);
  return bytes;
}

}  // namespace

// ---- Reading --------------------------------------------------------------------------------------------------------

class CharacterMap::Reader {
 public:
  Reader(std::string_view text, CharacterMap& map) : lexer_(text), map_(map) {}

  void Read() {
    Token last;  // what an operator or a value refers to
    for (Token token; lexer_.Next(token);) {
      if (token.kind == TokenKind::Keyword) {
        if (token.text == "usecmap") {
          if (!map_.base_) map_.base_ = Named(last.Bytes());
        } else if (token.text == "begincodespacerange") {
          ReadSpaces();
        } else if (token.text == "begincidrange") {
          ReadRanges(map_.cids_);
        } else if (token.text == "begincidchar") {
          ReadCharacters(map_.cids_);
        } else if (token.text == "beginnotdefrange") {
          ReadRanges(map_.undefined_);
        } else if (token.text == "beginnotdefchar") {
          ReadCharacters(map_.undefined_);
        } else if (token.text == "beginbfrange") {
          ReadTextRanges();
        } else if (token.text == "beginbfchar") {
          ReadTexts();
        }
      } else if (last.text == "/WMode") {
        map_.isVertical_ = token.Integer() == 1;
      } else if (last.text == "/CMapName" && token.kind == TokenKind::Name) {
        map_.name_ = token.Bytes();
      } else if (last.text == "/Ordering") {
        map_.ordering_ = token.Bytes();
      } else if (last.text == kGlyphTexts && token.kind == TokenKind::ArrayStart) {
        for (Token code, text; NextItem(code) && NextItem(text);) {
          map_.glyphTexts_[ReadCode(code).value] = ReadText(text);
        }
      }
      last = token;
    }
  }

 private:
  // False at the end of a section.
  bool Next(Token& token) { return lexer_.Next(token) && token.kind != TokenKind::Keyword; }

  bool NextItem(Token& token) { return Next(token) && token.kind != TokenKind::ArrayEnd; }

  void ReadSpaces() {
    for (Token first, last; Next(first) && Next(last);) {
      Code const from = ReadCode(first), to = ReadCode(last);
      if (to.size) map_.spaces_.push_back({to.size, from.value, to.value});
    }
  }

  void ReadRanges(std::vector<Range>& ranges) {
    for (Token first, last, cid; Next(first) && Next(last) && Next(cid);) {
      Add(ranges, ReadCode(first).value, ReadCode(last).value, ReadCode(cid).value);
    }
  }

  void ReadCharacters(std::vector<Range>& ranges) {
    for (Token code, cid; Next(code) && Next(cid);) {
      uint32_t const value = ReadCode(code).value;
      Add(ranges, value, value, ReadCode(cid).value);
    }
  }

  void ReadTexts() {
    for (Token code, text; Next(code) && Next(text);) {
      uint32_t const value = ReadCode(code).value;
      AddText(value, value, ReadText(text));
    }
  }

  void ReadTextRanges() {
    for (Token first, last, text; Next(first) && Next(last) && Next(text);) {
      uint32_t from = ReadCode(first).value;
      uint32_t const to = ReadCode(last).value;
      if (text.kind != TokenKind::ArrayStart) {
        AddText(from, to, ReadText(text));
      } else {
        for (; Next(text) && text.kind != TokenKind::ArrayEnd; from++) {
          if (from <= to) AddText(from, from, ReadText(text));
        }
      }
    }
  }

  static void Add(std::vector<Range>& ranges, uint32_t first, uint32_t last, uint32_t value) {
    if (first <= last) ranges.push_back({first, last, value});
  }

  void AddText(uint32_t first, uint32_t last, std::u16string text) {
    if (text.size() == 1 || (text.size() == 2 && IsHighSurrogate(text[0]) && IsLowSurrogate(text[1]))) {
      char32_t const character = text.size() == 1 ? text[0] : 0x10000 + ((text[0] & 0x3FF) << 10) + (text[1] & 0x3FF);
      Add(map_.texts_, first, last, character);
    } else if (!text.empty()) {
      constexpr uint32_t kMostCodes = 0x10000;  // that a range may give texts of their own
      last = std::min(last, first + std::min(kMostCodes - 1, UINT32_MAX - first));
      for (uint64_t code = first; code <= last && map_.strings_.size() < kMostCodes; code++, text.back()++) {
        Add(map_.texts_, static_cast<uint32_t>(code), static_cast<uint32_t>(code),
            kString + static_cast<uint32_t>(map_.strings_.size()));
        map_.strings_.push_back(text);
      }
    } else {
      Add(map_.silent_, first, last, 0);
    }
  }

  syntax::Lexer lexer_;
  CharacterMap& map_;
};

CharacterMap::Shared CharacterMap::Read(std::string_view text, Shared base) {
  std::shared_ptr<CharacterMap> const map(new CharacterMap);
  map->base_ = std::move(base);
  Reader(text, *map).Read();
  size_t depth = 0;
  for (CharacterMap const* below = map->base_.get(); below; below = below->base_.get()) depth++;
  if (depth > kMostBases) map->base_ = nullptr;
  map->Finish();
  return map;
}

void CharacterMap::Finish() {
  if (base_) {
    if (spaces_.empty()) spaces_ = base_->spaces_;
    if (ordering_.empty()) ordering_ = base_->ordering_;
  }
  for (Space const& space : spaces_) {
    int const shift = 8 * (space.size - 1);
    for (uint32_t byte = space.first >> shift; byte <= (space.last >> shift & 0xFF); byte++) {
      sizes_[byte & 0xFF] |= static_cast<uint8_t>(1 << space.size);
    }
  }
  shortest_ = 4;
  for (Space const& space : spaces_) shortest_ = std::min(shortest_, space.size);
  if (spaces_.empty()) shortest_ = 2;
  constexpr size_t kMostSpaces = 100;  // every code is looked for in each; usual maps have up to five
  if (spaces_.size() > kMostSpaces) WidenSpaces();
  for (std::vector<Range>* ranges : {&cids_, &undefined_, &texts_, &silent_}) Settle(*ranges);
  Join(cids_);
  Join(texts_);
  bool const hasPairs = spaces_.size() == 1 && spaces_[0].size == 2 && !spaces_[0].first && spaces_[0].last == 0xFFFF;
  isIdentity_ = hasPairs && (cids_.empty() ? base_ && base_->isIdentity_
                                           : !cids_[0].first && !cids_[0].value && cids_[0].last >= 0xFFFF);
}

// To one for each length, around all that have it.
void CharacterMap::WidenSpaces() {
  std::vector<Space> widened;
  for (Space const& space : spaces_) {
    auto const same =
        std::find_if(widened.begin(), widened.end(), [&](Space const& s) { return s.size == space.size; });
    if (same == widened.end()) {
      widened.push_back(space);
      continue;
    }
    for (uint32_t byte = 0xFF; byte; byte <<= 8) {
      same->first = (same->first & ~byte) | std::min(same->first & byte, space.first & byte);
      same->last = (same->last & ~byte) | std::max(same->last & byte, space.last & byte);
    }
  }
  spaces_ = std::move(widened);
}

// Sorted, without overlaps: what was said last holds.
void CharacterMap::Settle(std::vector<Range>& ranges) {
  auto const isBefore = [](Range const& a, Range const& b) { return a.last < b.first; };
  auto const isSettled = [&] {
    return std::adjacent_find(ranges.begin(), ranges.end(), [&](auto& a, auto& b) { return !isBefore(a, b); }) ==
           ranges.end();
  };
  if (isSettled()) return;
  std::vector<Range> const said = ranges;
  auto const isLess = [](Range const& a, Range const& b) { return a.first < b.first; };
  auto const unsorted = std::is_sorted_until(ranges.begin(), ranges.end(), isLess);  // often few, at the end
  std::sort(unsorted, ranges.end(), isLess);
  std::inplace_merge(ranges.begin(), unsorted, ranges.end(), isLess);
  if (isSettled()) return;
  std::map<uint32_t, Range> settled;
  for (auto range = said.rbegin(); range != said.rend(); ++range) {
    uint64_t at = range->first;
    auto next = settled.upper_bound(range->first);
    if (next != settled.begin()) at = std::max<uint64_t>(at, std::prev(next)->second.last + uint64_t{1});
    while (at <= range->last) {  // from here to what holds next
      uint64_t const end = next == settled.end() ? range->last : std::min<uint64_t>(range->last, next->first - 1ull);
      auto const first = static_cast<uint32_t>(at);
      if (at <= end) {
        uint32_t const value = range->value + (first - range->first);
        settled.emplace_hint(next, first, Range{first, static_cast<uint32_t>(end), value});
      }
      if (next == settled.end()) break;
      at = next->second.last + uint64_t{1};
      ++next;
    }
  }
  ranges.clear();
  for (auto const& [first, range] : settled) ranges.push_back(range);
}

// Files cut their ranges at every 256th code.
void CharacterMap::Join(std::vector<Range>& ranges) {
  size_t count = 0;
  for (Range const& range : ranges) {
    Range* const last = count ? &ranges[count - 1] : nullptr;
    bool const goesOn = last && range.first == last->last + 1 && range.value < kString &&
                        range.value - last->value == range.first - last->first;
    if (goesOn) {
      last->last = range.last;
    } else {
      ranges[count++] = range;
    }
  }
  ranges.resize(count);
}

CharacterMap::Shared CharacterMap::Named(std::string_view name) {
  static std::mutex mutex;
  static std::map<std::string, Shared> known;
  if (name.empty() || name[0] == '.' || name.find('/') != name.npos || name.find('\0') != name.npos) return nullptr;
  std::string const& folder = ThreadOptions().cmapDirectory;
  std::string const path = folder + '/' + std::string(name);
  {
    std::lock_guard<std::mutex> const lock(mutex);
    if (auto const found = known.find(path); found != known.end()) return found->second;
  }
  KeptBytes const bytes = KeptBytes::OfFile(path);
  if (!bytes.owner) {
    if (!KeptBytes::OfFile(folder + "/Identity-H").owner) Fail(EngineError::ResourcesMissing);
    return nullptr;
  }
  Shared const map = Read(bytes.view);
  std::lock_guard<std::mutex> const lock(mutex);
  return known.emplace(path, map).first->second;
}

// ---- Codes ----------------------------------------------------------------------------------------------------------

bool CharacterMap::Space::Contains(uint32_t code) const {
  for (int shift = 0; shift < 8 * size; shift += 8) {
    uint32_t const byte = code >> shift & 0xFF;
    if (byte < (first >> shift & 0xFF) || byte > (last >> shift & 0xFF)) return false;
  }
  return true;
}

FontCode CharacterMap::Next(std::string_view& string) const {
  FontCode code;
  uint8_t const sizes = string.empty() ? 0 : sizes_[static_cast<uint8_t>(string[0])];
  size_t size = 0;
  for (size_t candidate = 1; candidate <= 4; candidate++) {
    if (!(sizes & 1 << candidate)) continue;
    if (!size) size = candidate;
    if (sizes == 1 << candidate) break;
    uint32_t value = 0;
    for (size_t i = 0; i < candidate && i < string.size(); i++) value = value << 8 | static_cast<uint8_t>(string[i]);
    bool const isCode = std::any_of(spaces_.begin(), spaces_.end(), [&](Space const& space) {
      return space.size == static_cast<int>(candidate) && space.Contains(value);
    });
    if (isCode && candidate <= string.size()) {
      size = candidate;
      break;
    }
  }
  if (!size) size = static_cast<size_t>(shortest_);
  code.size = static_cast<uint8_t>(std::min(size, string.size()));
  for (size_t i = 0; i < code.size; i++) code.value = code.value << 8 | static_cast<uint8_t>(string[i]);
  string.remove_prefix(code.size);
  code.cid = isIdentity_ ? code.value : CidOf(code.value);
  return code;
}

CharacterMap::Range const* CharacterMap::Find(std::vector<Range> const& ranges, uint32_t code) {
  auto const after = std::upper_bound(ranges.begin(), ranges.end(), code,
                                      [](uint32_t value, Range const& range) { return value < range.first; });
  return after != ranges.begin() && code <= std::prev(after)->last ? &*std::prev(after) : nullptr;
}

uint32_t CharacterMap::CidOf(uint32_t code) const {
  for (CharacterMap const* map = this; map; map = map->base_.get()) {
    if (Range const* const range = Find(map->cids_, code)) return range->value + (code - range->first);
  }
  for (CharacterMap const* map = this; map; map = map->base_.get()) {
    if (Range const* const range = Find(map->undefined_, code)) return range->value;
  }
  return 0;
}

int CharacterMap::SizeOf(uint32_t code) const {
  for (Space const& space : spaces_) {
    if (!(uint64_t{code} >> 8 * space.size) && space.Contains(code)) return space.size;
  }
  return 0;
}

std::optional<std::string> CharacterMap::CodeOfCid(uint32_t cid) const {
  for (CharacterMap const* map = this; map; map = map->base_.get()) {
    for (Range const& range : map->cids_) {
      if (cid < range.value || cid - range.value > range.last - range.first) continue;
      uint32_t const code = range.first + (cid - range.value);
      int const size = SizeOf(code);
      if (!size || CidOf(code) != cid) continue;  // the map says something else than its base
      return BytesOf(code, size);
    }
  }
  return std::nullopt;
}

void CharacterMap::ForEachCode(std::function<void(FontCode)> const& procedure) const {
  uint32_t left = 0x20000;
  for (CharacterMap const* map = this; map; map = map->base_.get()) {
    for (Range const& range : map->cids_) {
      for (uint64_t value = range.first; value <= range.last && left; value++, left--) {
        auto const code = static_cast<uint32_t>(value);
        std::string const bytes = BytesOf(code, SizeOf(code));
        std::string_view rest = bytes;
        // Where codes of several lengths overlap, strings are read as the shortest.
        if (FontCode const read = Next(rest); !bytes.empty() && read.size == bytes.size()) procedure(read);
      }
    }
  }
}

// ---- Text -----------------------------------------------------------------------------------------------------------

bool CharacterMap::HasText() const {
  auto const isBlank = [](Range const& range) { return range.value == ' ' && range.first == range.last; };
  bool const hidesText = texts_.size() > 2 && std::all_of(texts_.begin(), texts_.end(), isBlank);
  return (!texts_.empty() && !hidesText) || !cids_.empty() || (base_ && base_->HasText());
}

std::vector<uint32_t> CharacterMap::CodesOfText(char16_t character) const {
  std::vector<uint32_t> codes;
  for (Range const& range : texts_) {
    uint32_t const count = range.last - range.first;
    if (range.value < kString) {
      if (character >= range.value && character - range.value <= count) {
        codes.push_back(range.first + (character - range.value));
      }
      continue;
    }
    for (uint32_t i = 0; i <= count; i++) {
      std::u16string const& text = strings_[range.value - kString + i];
      if (text.size() == 1 && text[0] == character) codes.push_back(range.first + i);
    }
  }
  return codes;
}

bool CharacterMap::HasTextWithin(char16_t first, char16_t last) const {
  return std::any_of(texts_.begin(), texts_.end(), [&](Range const& range) {
    bool const isString = range.value >= kString;
    uint32_t const from = isString ? strings_[range.value - kString][0] : range.value;
    return from <= last && from + (isString ? 0 : range.last - range.first) >= first;
  });
}

std::vector<CharacterMap::Run> CharacterMap::RunsOfText(char16_t first, char16_t last) const {
  std::vector<Run> runs;
  for (Range const& range : texts_) {
    if (range.value < first || range.value > last) continue;
    runs.push_back({range.first, range.last - range.first + 1, static_cast<char16_t>(range.value)});
  }
  return runs;
}

CharacterMap::SharedTexts CharacterMap::FindSharedTexts(size_t least) const {
  constexpr size_t kMost = 10000, kMostSteps = 1 << 20;  // real ones have far less
  size_t steps = 0;
  SharedTexts found;
  for (Range const& range : texts_) {  // each text has a range of its own
    bool const isLong = range.value >= kString && strings_[range.value - kString].size() >= least;
    if (isLong && found.telling.size() < kMost) found.telling.push_back(range.first);
  }
  if (found.telling.empty()) return found;
  for (Range const& range : texts_) {
    uint64_t const last = std::min(uint64_t{range.value} + (range.last - range.first), uint64_t{0xFFFF});
    for (uint64_t unit = range.value; unit <= last && steps < kMostSteps; unit++, steps++) found.letters.set(unit);
  }
  for (Range const& range : silent_) {
    for (uint32_t i = 0; i <= range.last - range.first && found.silent.size() < kMost; i++) {
      found.silent.push_back(range.first + i);
    }
  }
  return found;
}

std::u16string CharacterMap::GlyphTextOf(uint32_t code) const {
  auto const found = glyphTexts_.find(code);
  return found == glyphTexts_.end() ? std::u16string() : found->second;
}

std::u16string CharacterMap::TextOf(uint32_t code) const {
  for (CharacterMap const* map = this; map; map = map->base_.get()) {
    Range const* const range = Find(map->texts_, code);
    if (!range) continue;
    if (range->value >= kString) return map->strings_[range->value - kString + (code - range->first)];
    std::u16string text;
    AppendUtf16(text, range->value + (code - range->first));
    return text;
  }
  std::u16string text;
  if (texts_.empty()) {
    if (uint32_t const character = CidOf(code)) AppendUtf16(text, character);
  }
  return text;
}
