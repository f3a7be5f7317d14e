#include "engine/words/words.h"

#include <algorithm>

#include "engine/api/utf.h"
#include "engine/base/cancel.h"
#include "engine/base/letters.h"
#include "engine/document/visible_box.h"
#include "engine/words/broken_addresses.h"
#include "engine/words/end_hyphens.h"
#include "engine/words/line_ends.h"
#include "engine/words/line_texts.h"
#include "engine/words/logical_order.h"
#include "engine/words/straight_scan.h"
#include "engine/words/upright_columns.h"
#include "engine/words/word_gaps.h"

namespace {

constexpr size_t kLongestWord = 16000;  // UTF-16 units; what is longer is cut

class WordFinder {
 public:
  WordFinder(PageWords& found, Lines const& lines, BrokenAddresses& addresses)
      : found_(found),
        page_(found.page),
        options_(found.options),
        lines_(lines),
        texts_(page_),
        gaps_(page_, lines_, options_),
        ends_(page_, lines_),
        hyphens_(found),
        addresses_(addresses) {}

  void Find();

 private:
  void AddLines(std::vector<ReadLine> const& order);
  void DropBlanksAtEnd();
  void AddRow();
  bool IsBlank(char16_t unit) const;
  void AddBlank();
  char16_t JoinRing(char16_t unit);
  void AddUnit(char16_t unit, PageWords::Share place);
  std::vector<LineSurroundings> FindSurroundings(std::vector<ReadLine> const& order) const;
  void NotePlacesInRow();
  bool AreApart(uint32_t last, uint32_t next) const;
  bool IsInitial(uint32_t last, uint32_t next) const;
  void EndWord();
  void WriteGreek();
  void PartFromBullet();
  void PartAtLeaders();
  uint32_t FirstOf(Line const& line, bool isFromRight) const;
  bool GoesOn(std::vector<ReadLine> const& order, size_t place);

  PageWords& found_;
  PageGlyphs& page_;
  WordOptions const& options_;
  Lines const& lines_;
  LineTexts texts_;
  WordGaps gaps_;
  LineEnds ends_;
  EndHyphens hyphens_;
  BrokenAddresses& addresses_;
  std::vector<uint32_t> row_;           // glyphs of a line with the gaps between its words
  std::vector<uint32_t> placesInRows_;  // of glyphs: how many words and blanks stand on their left in rows to be turned
  bool isInWord_ = false;
  bool endsSoftly_ = false;  // with a hyphen that only the end of a line shows
};

// Programs that recognise text write a blank behind each word, also at the end of a line, where it may go on.
void WordFinder::DropBlanksAtEnd() {
  while (!row_.empty() && !options_.preserveSpaces) {
    bool const isBlank = row_.back() == kGap || page_.At(row_.back()).kind == CharacterKind::Blank;
    if (!isBlank || (row_.back() != kGap && !page_.LookOf(page_.At(row_.back())).isInvisible)) return;
    row_.pop_back();
  }
}

void WordFinder::AddBlank() {
  if (!isInWord_) return;
  found_.words.back().hasSpaceAfter = true;
  EndWord();
}

// Fonts draw the Thai and Lao vowel "am" as a ring and the letter behind it. People write one letter, and a sign of
// tone before it.
char16_t WordFinder::JoinRing(char16_t unit) {
  constexpr char16_t kThaiRing = 0xE4D, kLaoRing = 0xECD, kThaiLetter = 0xE32, kLaoLetter = 0xEB2;
  if (unit != kThaiLetter && unit != kLaoLetter) return unit;
  size_t const size = found_.text.size(), begin = found_.words.back().begin;
  char16_t const ring = unit == kThaiLetter ? kThaiRing : kLaoRing, firstTone = ring - 5, lastTone = ring - 2;
  size_t const tones = size > begin && found_.text[size - 1] >= firstTone && found_.text[size - 1] <= lastTone;
  if (size < begin + tones + 1 || found_.text[size - 1 - tones] != ring) return unit;
  if (!found_.jumps.empty() && found_.jumps.back() + tones + 1 >= size) return unit;
  found_.text.erase(size - 1 - tones, 1);
  found_.places.erase(found_.places.end() - 1 - static_cast<ptrdiff_t>(tones));
  return unit + 1;
}

void WordFinder::AddUnit(char16_t unit, PageWords::Share place) {
  found_.text += JoinRing(unit);
  found_.places.push_back(place);
}

void WordFinder::EndWord() {
  if (!isInWord_) return;
  found_.words.back().end = static_cast<uint32_t>(found_.text.size());
  isInWord_ = false;
  WriteGreek();
  PartFromBullet();
  PartAtLeaders();
}

// Fonts have one glyph for two Greek letters and the signs that look like them, and many name the signs. Beside other
// Greek letters they are none, but "µΩ" is a unit.
void WordFinder::WriteGreek() {
  constexpr char16_t kIncrement = 0x2206, kMicro = 0xB5;
  Word const& word = found_.words.back();
  auto const isGreek = [&](uint32_t i) {
    return i >= word.begin && i < word.end && found_.text[i] >= 0x370 && found_.text[i] < 0x400;
  };
  for (uint32_t i = word.begin; i < word.end; i++) {
    char16_t& unit = found_.text[i];
    if ((unit != kIncrement && unit != kMicro) || !(isGreek(i - 1) || isGreek(i + 1))) continue;
    if (unit == kMicro && isGreek(i + 1) && found_.text[i + 1] == u'Ω') continue;
    unit = unit == kMicro ? u'μ' : u'Δ';
  }
}

// That of a list, or the box of a choice, may stand right before its entry.
void WordFinder::PartFromBullet() {
  Word word = found_.words.back();
  if (word.end - word.begin < 2 || !IsBullet(found_.text[word.begin])) return;
  char16_t const next = found_.text[word.begin + 1];
  if (!IsLetter(next) && !IsDigit(next)) return;
  found_.words.back() = {word.begin, word.begin + 1};
  word.begin++;
  found_.words.push_back(word);
}

// Dots that lead from a name to its page, and lines to write on, are words of their own.
void WordFinder::PartAtLeaders() {
  constexpr uint32_t kFewest = 4;
  auto const isLeader = [](char16_t unit) { return unit == '.' || unit == '_' || unit == u'·' || unit == u'…'; };
  Word word = found_.words.back();
  uint32_t same = 0;  // leaders before i
  for (uint32_t i = word.begin; i < word.end; i++) {
    char16_t const unit = found_.text[i];
    bool const isSame = i > word.begin && unit == found_.text[i - 1];
    uint32_t const before = same;
    same = !isLeader(unit) ? 0 : isSame ? same + 1 : 1;
    bool const begins = same == kFewest && i + 1 - kFewest > word.begin, ends = before >= kFewest && !isSame;
    if (!begins && !ends) continue;
    uint32_t const place = begins ? i + 1 - kFewest : i;
    found_.words.back() = {word.begin, place};
    word.begin = place;
    found_.words.push_back(word);
  }
}

// Figures and signs of French texts have a narrow one before them that does not let the line break.
bool WordFinder::IsBlank(char16_t unit) const {
  constexpr char16_t kNoBreak = 0xA0, kNarrowNoBreak = 0x202F, kMathematical = 0x205F, kIdeographic = 0x3000;
  if (unit == kNoBreak || unit == kNarrowNoBreak) return !options_.trustNBSpace;
  return (unit >= 0x2000 && unit <= 0x200A) || unit == kMathematical || unit == kIdeographic;
}

// Only lines that leave no room go on.
std::vector<LineSurroundings> WordFinder::FindSurroundings(std::vector<ReadLine> const& order) const {
  constexpr float kRoom = 4;  // ems, for a word that did not fit
  std::vector<LineSurroundings> found(order.size());
  auto const at = [&](size_t i) -> Line const& { return lines_.lines[order[i].line]; };
  for (size_t begin = 0, end; begin < order.size(); begin = end) {
    float left = at(begin).left, right = at(begin).right;
    for (end = begin + 1; end < order.size() && !order[end - 1].endsRegion; end++) {
      left = std::min(left, at(end).left);
      right = std::max(right, at(end).right);
    }
    int weight = 0;  // of the lines from the first one on
    for (size_t first = begin, i = begin; i < end; i++) {
      Line const& line = at(i);
      uint32_t const* const glyphs = lines_.glyphs.data();
      weight += WeighDirections(page_, glyphs + line.begin, glyphs + line.end);
      float const room = std::max(line.left - left, right - line.right);
      if (order[i].endsRow && room < kRoom * line.size && i + 1 < end) continue;
      for (size_t k = first; k <= i; k++) found[k] = {weight, k > first};
      weight = 0;
      first = i + 1;
    }
  }
  bool const isFromRight = RunsFromRight(page_);
  for (size_t i = 0; i < found.size(); i++) {
    found[i].isFromRight = isFromRight;
    found[i].runsFromLeft = order[i].runsFromLeft;
  }
  return found;
}

void WordFinder::NotePlacesInRow() {
  placesInRows_.resize(page_.glyphs.size());
  uint32_t place = 0;  // odd ones are blanks
  for (uint32_t const number : row_) {
    bool const isBlank = number == kGap || page_.At(number).kind == CharacterKind::Blank;
    if (isBlank != (place % 2 > 0)) place++;
    if (number != kGap) placesInRows_[number] = place;
  }
}

// Whether other words stand between two glyphs of a row.
bool WordFinder::AreApart(uint32_t last, uint32_t next) const {
  if (placesInRows_.empty()) return false;
  uint32_t const one = placesInRows_[last], other = placesInRows_[next];
  return std::max(one, other) - std::min(one, other) > 1;
}

// Whether the first one is as high as several lines, which go on beside it.
bool WordFinder::IsInitial(uint32_t last, uint32_t next) const {
  std::u16string_view const letter = page_.At(last).Text(), rest = page_.At(next).Text();
  return !letter.empty() && !rest.empty() && IsLetter(letter[0]) && IsLetter(rest[0]) &&
         page_.LookOf(page_.At(last)).size > 1.8F * page_.LookOf(page_.At(next)).size;
}

void WordFinder::AddRow() {
  uint32_t last = kGap;
  for (uint32_t const number : row_) {
    bool const isApart = last != kGap && number != kGap && (AreApart(last, number) || IsInitial(last, number));
    last = number;
    if (number == kGap) {
      AddBlank();
      continue;
    }
    if (isApart) found_.jumps.push_back(static_cast<uint32_t>(found_.text.size()));
    LineTexts::Room const room = page_.At(number).length > 1 ? texts_.RoomOf(number) : LineTexts::Room{number};
    Glyph const& glyph = page_.At(number);
    auto const own = static_cast<uint16_t>(glyph.length - room.length);
    for (uint16_t i = 0; i < glyph.length; i++) {
      PageWords::Share const place = i < room.length
                                         ? PageWords::Share{room.glyph, 0, 1}
                                         : PageWords::Share{number, static_cast<uint16_t>(i - room.length), own};
      char16_t const unit = glyph.text[i];
      bool const isBlank = unit <= ' ' || (unit >= 0xA0 && IsBlank(unit));
      if (isBlank) {
        bool const isKept = options_.preserveSpaces && !found_.words.empty() &&
                            found_.text.size() - found_.words.back().begin < kLongestWord &&
                            (isInWord_ || found_.words.back().end == found_.text.size());
        AddBlank();
        if (isKept && !found_.words.back().isLastOnLine) {
          AddUnit(unit, place);
          found_.words.back().end++;
        }
        continue;
      }
      if (isInWord_ && found_.text.size() - found_.words.back().begin >= kLongestWord) EndWord();
      if (!isInWord_) {
        found_.words.emplace_back().begin = static_cast<uint32_t>(found_.text.size());
        isInWord_ = true;
      }
      endsSoftly_ = unit == kSoftHyphen;
      AddUnit(endsSoftly_ ? u'-' : unit, place);
    }
  }
}

// Of a word at the end of a line, without its last hyphen: it has no other, or a part such as those of double names.
bool EndsWithinPart(std::u16string_view text) {
  size_t const hyphen = text.rfind(u'-');
  if (hyphen == text.npos) return true;
  std::u16string_view const part = text.substr(hyphen + 1);
  return part.size() > 1 && IsCapitalLetter(part[0]) && IsSmallLetter(part[1]);
}

// Whether it is the end of a number with its minus sign, such as "2,550.00-", or of years before a name.
bool EndsAsNumber(std::u16string_view text, std::u16string_view next) {
  if (std::any_of(text.begin(), text.end(), IsLetter)) return false;
  if (next.size() > 1 && IsCapitalLetter(next[0]) && IsSmallLetter(next[1])) return true;
  constexpr size_t kCents = 4;  // with the signs around them
  char16_t const mark = text.size() > kCents ? text[text.size() - kCents] : u' ';
  return (mark == '.' || mark == ',') && IsDigit(text[text.size() - 2]) && IsDigit(text[text.size() - 3]);
}

// Such as McDonald, in which a capital stands behind the place where lines break it.
bool BeginsScottishName(std::u16string_view text) {
  size_t begin = text.size();
  while (begin > 0 && IsLetter(text[begin - 1])) begin--;
  return text.substr(begin) == u"Mc" || text.substr(begin) == u"Mac";
}

// Whether a word before it shares the end of one behind it: "Vor- und Nachteile", "low- and middle-income". None of
// these ends a broken word.
bool HasNoRest(std::u16string_view next) {
  return next == u"and" || next == u"und" || next == u"oder" || next == u"och";
}

// Whether all letters are capitals. Codes with digits are no words.
bool IsInCapitals(std::u16string_view text) {
  return std::none_of(text.begin(), text.end(),
                      [](char16_t unit) { return IsDigit(unit) || (IsLetter(unit) && !IsCapitalLetter(unit)); });
}

// The glyph with which a line begins.
uint32_t WordFinder::FirstOf(Line const& line, bool isFromRight) const {
  if (!isFromRight) return lines_.glyphs[line.begin];
  uint32_t end = line.end;
  while (end > line.begin + 1 && page_.At(lines_.glyphs[end - 1]).kind == CharacterKind::Blank) end--;
  return lines_.glyphs[end - 1];
}

// Whether the word at the end of a line goes on in the next one. A hyphen that only the end of the line has made goes.
bool WordFinder::GoesOn(std::vector<ReadLine> const& order, size_t place) {
  ReadLine const& read = order[place];
  if (found_.words.empty() || place + 1 == order.size() || !read.endsRow || options_.noHyphenDetection) return false;
  Word& word = found_.words.back();
  if (!isInWord_ && word.isLastOnLine) return false;  // of a line before
  std::u16string_view const text = std::u16string_view(found_.text).substr(word.begin);
  Line const &line = lines_.lines[read.line], *const next = &lines_.lines[order[place + 1].line];
  if (text.size() < 2 || next->begin == next->end) return false;
  if (next->direction != line.direction || next->owner != line.owner) return false;
  if (!ends_.MeetInOneSize(line, *next)) return false;
  if (addresses_.GoOn(text, ends_.FirstWordOf(*next))) {  // even behind a blank, where a program has broken the line
    isInWord_ = true;
    word.hasSpaceAfter = false;
    found_.lineStarts.push_back(static_cast<uint32_t>(found_.text.size()));
    return true;
  }
  if (!isInWord_) return false;
  if (text.back() != '-') {
    uint32_t begin = found_.words.back().begin;  // of its part on this line
    if (!found_.lineStarts.empty()) begin = std::max(begin, found_.lineStarts.back());
    if (!ends_.IsBrokenForRoom(line, *next, std::u16string_view(found_.text).substr(begin))) return false;
    found_.lineStarts.push_back(static_cast<uint32_t>(found_.text.size()));
    return true;
  }
  char16_t const before = text[text.size() - 2];
  bool const isFromRight = KindOf(char32_t{before}) == CharacterKind::RightToLeft;
  std::u16string_view const start = page_.At(FirstOf(*next, isFromRight)).Text();
  if (start.empty() || !(IsLetter(before) || IsDigit(before))) return false;
  char32_t const after = CharacterAt(start, 0);
  if (!IsLetter(after) && !IsDigit(after)) return false;
  std::u16string_view const part = text.substr(0, text.size() - 1);
  bool const hasNoCase = CategoryOf(after) == UTF8PROC_CATEGORY_LO,
             isInWord = IsLetter(before) && !isFromRight && (IsSmallLetter(after) || BeginsScottishName(part));
  bool const isWithinWord = isInWord || endsSoftly_ || isFromRight || (IsLetter(before) && hasNoCase);
  std::u16string const rest = ends_.FirstWordOf(*next);
  if (!endsSoftly_ && HasNoRest(rest)) return false;
  if ((!isWithinWord && EndsAsNumber(text, rest)) || !ends_.MayHaveRest(order, place, isWithinWord)) return false;
  bool const mayBeBroken = isInWord && EndsWithinPart(part);
  bool const isInAddress = mayBeBroken && (IsAddress(text) || IsAddress(rest));
  bool const isLeftOut = hyphens_.IsLeftOut(read.line, endsSoftly_ || (mayBeBroken && !isInAddress));
  auto const unit = static_cast<uint32_t>(found_.text.size() - isLeftOut);
  if (!endsSoftly_) {
    bool const isPath = text.find(u'/') != text.npos || rest.find(u'/') != rest.npos;
    bool const isLong = rest.size() > 1 && IsLetter(rest[1]);  // unlike "e.g."
    bool const mayBeMade = isInWord || (IsInCapitals(text) && IsInCapitals(rest)),
               isUnclear = !isLeftOut && mayBeMade && !isPath && !IsAddress(text) && !IsAddress(rest);
    constexpr uint32_t kLongestName = 30;  // glyphs, with what stands before it
    bool const isInHeading =
        isUnclear && !isInWord && line.end - line.begin > kLongestName && ends_.IsStretched(order, place);
    hyphens_.Note({read.line, found_.words.back().begin, unit, isLeftOut, isInAddress && !isPath && isLong, isUnclear,
                   isInHeading});
  }
  if (isLeftOut) {
    found_.text.pop_back();
    bool const isBeyond = !found_.jumps.empty() && found_.jumps.back() == unit;
    if (!isBeyond) found_.hyphens.push_back({unit, found_.places.back()});
    found_.places.pop_back();
  }
  found_.lineStarts.push_back(static_cast<uint32_t>(found_.text.size()));
  return true;
}

void WordFinder::Find() {
  std::vector<ReadLine> order = FindReadingOrder(page_, lines_, options_);
  ends_.PutCurvesTogether(order);
  if (!options_.noHyphenDetection) {
    ends_.PutLineNumbersFirst(order);
    ends_.PutBrokenWordsTogether(order);
  }
  AddLines(order);
  if (!hyphens_.LearnFromWholeWords()) return;
  found_.text.clear();
  found_.places.clear();
  found_.words.clear();
  found_.lineStarts.clear();
  found_.jumps.clear();
  found_.hyphens.clear();
  isInWord_ = false;
  AddLines(order);
}

void WordFinder::AddLines(std::vector<ReadLine> const& order) {
  size_t const units = page_.glyphs.size() * 17 / 16;  // some glyphs are ligatures
  found_.text.reserve(units);
  found_.places.reserve(units);
  found_.words.reserve(page_.glyphs.size() / 5);
  bool const mayBeTurned = page_.Has(CharacterKind::RightToLeft) && !options_.disableCharReordering;
  std::vector<LineSurroundings> const around = mayBeTurned ? FindSurroundings(order) : std::vector<LineSurroundings>();
  for (size_t i = 0; i < order.size(); i++) {
    Line const& line = lines_.lines[order[i].line];
    size_t const before = found_.words.size() - isInWord_;
    gaps_.Find(line, row_);
    DropBlanksAtEnd();
    if (mayBeTurned && !page_.directions[line.direction].IsMirrored()) {
      NotePlacesInRow();
      PutInLogicalOrder(row_, page_, around[i]);
    }
    AddRow();
    Line const* const next = i + 1 < order.size() ? &lines_.lines[order[i + 1].line] : nullptr;
    if (isInWord_ && next && next->begin < next->end && ends_.Bends(line, *next)) {
      found_.lineStarts.push_back(static_cast<uint32_t>(found_.text.size()));
      continue;
    }
    if (GoesOn(order, i)) continue;
    EndWord();
    if (found_.words.size() == before) continue;
    Word& last = found_.words.back();
    (order[i].endsRow ? last.isLastOnLine : last.hasSpaceAfter) = true;
    if (order[i].endsRow) last.hasSpaceAfter = false;
    last.isLastInRegion = order[i].endsRegion;
  }
}

// From Hindi to Khmer, letters have several glyphs, and programs give only the first one their text.
void NoteParts(PageGlyphs& page) {
  auto const hasParts = [](Glyph const& letter) { return letter.text[0] >= 0x900 && letter.text[0] < 0x1A00; };
  uint32_t letter = 0;
  for (uint32_t i = 0; i < page.glyphs.size(); i++) {
    Glyph const &part = page.glyphs[i], &said = page.glyphs[letter];
    if (part.length) {
      letter = i;
    } else if (part.kind == CharacterKind::Other && said.length && said.look == part.look && hasParts(said)) {
      bool const isBeside = std::abs(part.start - page.glyphs[i - 1].end) < 0.1F * page.LookOf(part).size;
      if (isBeside && part.base == said.base) page.doubles.push_back({i, letter});
    }
  }
}

// Quads are around all that shows a letter: else redaction would leave what lies a little beside it.
void CoverDoubles(PageGlyphs& page) {
  for (PageGlyphs::Double const& both : page.doubles) {
    Glyph const& glyph = page.glyphs[both.glyph];
    Glyph& same = page.glyphs[both.same];
    same.start = std::min(same.start, glyph.start);
    same.end = std::max(same.end, glyph.end);
    same.isCutOff = same.isCutOff && glyph.isCutOff;
    same.isCutBefore = same.isCutBefore && glyph.isCutBefore;
    same.isCutBehind = same.isCutBehind && glyph.isCutBehind;
    if (!page.inks.empty()) page.inks[both.same].Add(page.inks[both.glyph]);
  }
}

}  // namespace

PageWords FindWords(Document& document, QorObj page, WordOptions const& options) {
  return FindWords(document, page, options, VisibleBox(document, page));
}

PageWords FindWords(Document& document, QorObj page, WordOptions const& options, Box const& within) {
  WorkScope const scope;
  PageWords found;
  found.options = options;
  found.page = CollectGlyphs(document, page, options, within);
  {
    TurnColumns(found.page);
    StraightScan const scan(found.page);
    Lines lines = FindLines(found.page, options);
    FitBetweenLines(found.page, lines);
    BrokenAddresses addresses(page);
    WordFinder(found, lines, addresses).Find();
  }
  NoteParts(found.page);
  CoverDoubles(found.page);
  return found;
}
