#include "engine/words/words.h"

#include <utf8proc.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>

#include "engine/api/utf.h"
#include "engine/base/cancel.h"
#include "engine/document/visible_box.h"
#include "engine/words/line_texts.h"
#include "engine/words/logical_order.h"
#include "engine/words/reading_order.h"
#include "engine/words/straight_scan.h"

namespace {

constexpr size_t kLongestWord = 16000;  // UTF-16 units; what is longer is cut
constexpr float kWordGap = 0.13F;       // ems
constexpr float kJointGap = 0.06F;      // the same between texts that were not drawn one after the other

utf8proc_category_t CategoryOf(char32_t character) {
  return utf8proc_category(static_cast<utf8proc_int32_t>(character));
}
bool IsLetter(char32_t character) {
  if (character < 0x80) return (character | 0x20) >= 'a' && (character | 0x20) <= 'z';
  utf8proc_category_t const category = CategoryOf(character);
  return category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_LO;
}
bool IsSmallLetter(char32_t character) { return CategoryOf(character) == UTF8PROC_CATEGORY_LL; }
bool IsDigit(char32_t character) { return CategoryOf(character) == UTF8PROC_CATEGORY_ND; }

constexpr char16_t kSoftHyphen = 0xAD;

class WordFinder {
 public:
  WordFinder(PageWords& found, Lines lines)
      : found_(found), page_(found.page), options_(found.options), lines_(std::move(lines)), texts_(page_) {}

  void Find();

 private:
  GlyphLook const& LookOf(Glyph const& glyph) const { return page_.looks[glyph.look]; }
  Glyph const& At(uint32_t number) const { return page_.glyphs[number]; }

  // Fills row_ with the glyphs of a line and the gaps between its words.
  void FindGaps(Line const& line);
  bool AreOfTwoTexts(uint32_t last, uint32_t next) const;
  bool AreOfTwoNumbers(Glyph const& last, Glyph const& next) const;
  void DropBlanksAtEnd();
  struct SpacedPart {
    uint32_t begin, end;  // in Lines::glyphs
    float leastGap;
  };
  std::vector<SpacedPart> SpacedParts(Line const& line, float letterGap);
  float LeastGap(Line const& line, uint32_t begin, uint32_t end, size_t fewest, float letterGap);
  float GapBetween(Line const& line, uint32_t place, uint32_t next);
  float SpacingBehind(Line const& line, uint32_t place);
  bool IsTakenBack(Line const& line, uint32_t blank) const;
  bool AreInTwoCells(uint32_t before, uint32_t next) const;
  void AddRow();
  bool IsBlank(char16_t unit) const;
  void AddBlank();
  void AddUnit(char16_t unit, PageWords::Share place);
  void NotePlacesInRow();
  bool AreApart(uint32_t last, uint32_t next) const;
  bool IsInitial(uint32_t last, uint32_t next) const;
  void EndWord();
  void PartAtLeaders();
  void NoteBlanksAtEnds();
  bool IsDrawnBelow(Line const& next, Line const& line) const;
  bool EndsWithBlank(Line const* line) const;
  bool IsBrokenForRoom(Line const& line, Line const& next) const;
  bool IsFull(std::vector<ReadLine> const& order, size_t place) const;
  bool EndsWithCell(std::vector<ReadLine> const& order, size_t place) const;
  bool IsValue(Line const& line) const;
  bool AreInColumnOfValues(std::vector<ReadLine> const& order, size_t place) const;
  bool EndsParagraph(std::vector<ReadLine> const& order, size_t place) const;
  bool MayHaveRest(std::vector<ReadLine> const& order, size_t place, bool isWithinWord) const;
  bool GoesOn(std::vector<ReadLine> const& order, size_t place);
  Word const& WordAt(size_t unit) const;
  bool HasWholeWord(std::u16string_view page, std::u16string_view word) const;
  bool LearnFromWholeWords();
  void AddLines(std::vector<ReadLine> const& order);
  uint32_t EndOfFirstWord(Line const& line) const;
  std::u16string FirstWordOf(Line const& line) const;
  bool EndsWithHyphen(Line const& line) const;
  bool MeetInOneSize(Line const& line, Line const& next) const;
  bool MayGoOnFrom(Line const& line, Line const& next) const;
  void PutBrokenWordsTogether(std::vector<ReadLine>& order) const;
  bool Bends(Line const& line, Line const& next) const;
  void PutCurvesTogether(std::vector<ReadLine>& order) const;

  PageWords& found_;
  PageGlyphs& page_;
  WordOptions const& options_;
  Lines const lines_;
  LineTexts texts_;
  struct Spacing {
    uint32_t begin, end;  // in Lines::glyphs
    float added;          // behind each of their letters
  };
  Spacing spacing_{};  // around the last gap
  struct Hyphen {
    uint32_t line, word, unit;  // the word's first unit, and the one behind the hyphen, which may be left out
    bool isLeftOut;
    bool isInAddress;  // of a kind that may be broken like other words
    bool isUnclear;    // kept, though the line's end may have made it
  };
  bool IsMistaken(Hyphen const& hyphen, std::u16string_view page, size_t begin, size_t end, bool breaksWords) const;
  std::vector<Hyphen> hyphens_;                 // at ends of lines, as they were taken
  std::unordered_map<uint32_t, bool> leftOut_;  // by their lines, as the same words stand elsewhere on the page
  std::vector<uint32_t> row_;
  std::vector<uint32_t> placesInRows_;  // of glyphs: how many words and blanks stand on their left in rows to be turned
  bool isInWord_ = false;
  bool endsSoftly_ = false;  // with a hyphen that only the end of a line shows
  bool endsLinesWithBlanks_ = false;
};

// ---- Gaps -----------------------------------------------------------------------------------------------------------

// What the text adds behind every letter, as far as it spaces letters. Some programs make the blanks between words of
// it: for a single one, or everywhere, and take it back between the letters of a word.
float WordFinder::SpacingBehind(Line const& line, uint32_t place) {
  if (place >= spacing_.begin && place < spacing_.end) return spacing_.added;
  auto const at = [&](uint32_t i) -> Glyph const& { return At(lines_.glyphs[i]); };
  float const added = at(place).next - at(place).end, same = 0.01F * line.size;
  if (std::abs(added) < same) return 0;
  auto const isSame = [&](uint32_t i) { return std::abs(at(i).next - at(i).end - added) < same; };
  uint32_t begin = place, end = place + 1;
  while (begin > line.begin && isSame(begin - 1)) begin--;
  while (end < line.end && isSame(end)) end++;
  uint32_t pairs = 0, spaced = 0;
  auto const isLetter = [&](uint32_t i) { return at(i).length && (IsLetter(*at(i).text) || IsDigit(*at(i).text)); };
  for (uint32_t i = begin; i < end && i + 1 < line.end; i++) {
    if (!isLetter(i) || !isLetter(i + 1)) continue;  // dots that lead to a number may be spaced while words are not
    pairs++;
    spaced += std::abs(at(i + 1).start - at(i).end) > std::abs(added) / 2;
  }
  bool const isOfLetters = end - begin > 2 && added < line.size && spaced * 3 > pairs * 2;
  spacing_ = {begin, end, isOfLetters ? added : 0};
  return spacing_.added;
}

// Whether a word goes on where a blank begins, as browsers draw joiners and other signs without a width, or the blank
// lies on a single letter before it, as some programs set ligatures. Words that were recognised in a scan may also
// begin there.
bool WordFinder::IsTakenBack(Line const& line, uint32_t blank) const {
  if (blank == line.begin || blank + 1 == line.end || LookOf(At(lines_.glyphs[blank])).isInvisible) return false;
  Glyph const &glyph = At(lines_.glyphs[blank]), &before = At(lines_.glyphs[blank - 1]),
              &next = At(lines_.glyphs[blank + 1]);
  float const same = 0.01F * line.size, little = 0.1F * line.size;
  bool const isOnLetter = glyph.start < before.end - little && glyph.end < before.end + little,
             isSingle = blank - 1 == line.begin || At(lines_.glyphs[blank - 2]).kind == CharacterKind::Blank ||
                        At(lines_.glyphs[blank - 2]).look != before.look;
  if (isOnLetter && isSingle && std::abs(next.start - before.end) < same) return true;
  bool const isAtLetter = std::abs(before.end - glyph.start) < little;  // letters may be spaced
  return isAtLetter && std::abs(next.start - glyph.start) < same && glyph.end - glyph.start > same &&
         next.kind != CharacterKind::Blank;
}

// From one glyph of a line to another, beyond what the text adds behind every letter.
float WordFinder::GapBetween(Line const& line, uint32_t place, uint32_t next) {
  return At(lines_.glyphs[next]).start - At(lines_.glyphs[place]).end - SpacingBehind(line, place);
}

// The smallest gap between words in a part of a line, in ems. In text with spaced letters it is larger. Digits may also
// be numbers in narrow columns, or stand between blanks that are not drawn.
float WordFinder::LeastGap(Line const& line, uint32_t begin, uint32_t end, size_t fewest, float letterGap) {
  constexpr float kLargestOfDigits = 0.8F;
  bool const mayBeDigits = page_.Has(CharacterKind::Blank);
  std::vector<float> gaps, steps;
  size_t letters = 0;
  Glyph const* last = nullptr;
  bool isLastLetter = false, isLastEither = false;
  for (uint32_t i = begin; i < end; i++) {
    Glyph const& glyph = At(lines_.glyphs[i]);
    bool const isLetter = glyph.length && IsLetter(glyph.text[0]),
               isEither = isLetter || (mayBeDigits && glyph.length && IsDigit(glyph.text[0]));
    if (last && (isLetter || isLastLetter || (isEither && isLastEither))) {
      float const gap = GapBetween(line, i - 1, i) / LookOf(glyph).size;
      bool const areLetters = isEither && isLastEither && ((isLetter && isLastLetter) || gap <= kLargestOfDigits);
      if (areLetters || gap <= kWordGap) letters++;  // what stands close to a sign is not spaced, either
      if (areLetters && gap > letterGap) {
        gaps.push_back(gap);
        steps.push_back((glyph.start - last->start) / LookOf(glyph).size);
      }
    }
    last = glyph.kind == CharacterKind::Blank ? nullptr : &glyph;
    isLastLetter = isLetter;
    isLastEither = isEither;
  }
  if (gaps.size() < fewest || gaps.size() * 10 < letters * 7) return kWordGap;
  // Letters in columns begin at equal distances, however wide they are.
  auto const spread = [](std::vector<float> const& lengths) {
    auto const [least, most] = std::minmax_element(lengths.begin(), lengths.end());
    return *most - *least;
  };
  if (spread(steps) < 0.02F && spread(gaps) > 0.05F) return kWordGap;
  std::nth_element(gaps.begin(), gaps.begin() + gaps.size() / 2, gaps.end());
  float const middle = gaps[gaps.size() / 2];
  size_t const alike = std::count_if(gaps.begin(), gaps.end(),
                                     [&](float gap) { return std::abs(gap - middle) < 0.04F + middle * 0.1F; });
  return alike * 4 > gaps.size() * 3 ? middle * 1.2F + 0.1F : kWordGap;
}

// A whole line, or single words that are stressed so. There are blanks around these, or wider gaps than between words
// of one letter.
std::vector<WordFinder::SpacedPart> WordFinder::SpacedParts(Line const& line, float letterGap) {
  constexpr size_t kFewest = 4;  // gaps, with those around the part
  float const ofLine = LeastGap(line, line.begin, line.end, kFewest, letterGap);
  if (ofLine > kWordGap) return {{line.begin, line.end, ofLine}};
  std::vector<uint32_t> places;  // of all but blanks
  for (uint32_t i = line.begin; i < line.end; i++) {
    if (At(lines_.glyphs[i]).kind != CharacterKind::Blank) places.push_back(i);
  }
  auto const gapBefore = [&](size_t i) {
    return GapBetween(line, places[i - 1], places[i]) / LookOf(At(lines_.glyphs[places[i]])).size;
  };
  auto const isSign = [&](size_t i) {
    std::u16string_view const text = At(lines_.glyphs[places[i]]).Text();
    return !text.empty() && !IsLetter(text[0]) && !IsDigit(text[0]);
  };
  std::vector<SpacedPart> parts;
  for (size_t begin = 0, end; begin < places.size(); begin = end) {
    end = begin + 1;
    while (end < places.size() && gapBefore(end) > letterGap) end++;
    // Where the words around it meet it, behind signs that stand close to its letters. Without signs, the first and the
    // last letter are theirs.
    size_t before = begin, next = end;
    while (before > 0 && gapBefore(before) <= letterGap && isSign(before - 1)) before--;
    while (next < places.size() && gapBefore(next) <= letterGap && isSign(next)) next++;
    size_t first = begin, behind = end;
    if (before > 0 && before == begin) before = ++first;
    if (next < places.size() && next == end) next = --behind;
    bool const hasBefore = before > 0, hasNext = next < places.size();
    if (end - begin == places.size() || behind < first + 3) continue;
    float const least = LeastGap(line, places[first], places[behind - 1] + 1, kFewest - hasBefore - hasNext, letterGap);
    auto const isBetweenWords = [&](size_t i) { return places[i] - places[i - 1] > 1 || gapBefore(i) > least; };
    if (least == kWordGap || (hasBefore && !isBetweenWords(before)) || (hasNext && !isBetweenWords(next))) continue;
    parts.push_back({places[first], places[behind - 1] + 1, least});
  }
  return parts;
}

// Programs that recognise text write a blank behind each word, also at the end of a line, where it may go on.
void WordFinder::DropBlanksAtEnd() {
  while (!row_.empty() && !options_.preserveSpaces) {
    bool const isBlank = row_.back() == kGap || At(row_.back()).kind == CharacterKind::Blank;
    if (!isBlank || (row_.back() != kGap && !LookOf(At(row_.back())).isInvisible)) return;
    row_.pop_back();
  }
}

// Whether the edge of a table's cell lies between them, which cuts off the end of one text or the beginning of the
// next. Some programs draw only the letters behind a clip that reach over the edge.
bool WordFinder::AreInTwoCells(uint32_t before, uint32_t next) const {
  Glyph const &last = At(before), &glyph = At(next);
  if (!(last.isCutBefore || last.isCutBehind || glyph.isCutBefore || glyph.isCutBehind)) return false;
  Box const &first = page_.WindowOf(before).box, &second = page_.WindowOf(next).box;
  auto const shows = [](Box const& window, Glyph const& letter) {
    float const middle = (letter.start + letter.end) / 2;
    return window == Box() || (middle > window.left && middle < window.right);
  };
  return first != second && !(shows(first, glyph) && shows(second, last));
}

// Whether something else was drawn between two letters that look the same, as in the columns of a table.
bool WordFinder::AreOfTwoTexts(uint32_t last, uint32_t next) const {
  if (last + 1 == next || At(last).look != At(next).look || LookOf(At(last)).isInvisible) return false;
  auto const isOfWord = [&](uint32_t glyph) {
    std::u16string_view const text = At(glyph).Text();
    return !text.empty() && (IsLetter(text[0]) || IsDigit(text[0]));
  };
  if (!isOfWord(last) || !isOfWord(next) || std::abs(At(last).base - At(next).base) > 0.01F) return false;
  for (uint32_t i = last + 1; i < next; i++) {
    if (At(i).length) return true;
  }
  return next < last;
}

// Whether one digit is small and raised beside the other, as the number of a footnote behind an amount.
bool WordFinder::AreOfTwoNumbers(Glyph const& last, Glyph const& next) const {
  GlyphLook const &first = LookOf(last), &second = LookOf(next);
  bool const isSmallFirst = first.size < second.size;
  float const size = std::max(first.size, second.size),
              raised = isSmallFirst ? last.base - next.base : next.base - last.base;
  if (std::min(first.size, second.size) > 0.85F * size || raised < 0.15F * size || first.isInvisible) return false;
  std::u16string_view const before = last.Text(), behind = next.Text();
  return !before.empty() && !behind.empty() && IsDigit(before.back()) && IsDigit(behind[0]);
}

void WordFinder::FindGaps(Line const& line) {
  row_.clear();
  std::vector<SpacedPart> spaced;
  for (int pass = 0; pass < 2; pass++) {
    auto part = spaced.begin();
    int inARow = 0, mostInARow = 0;  // gaps with one glyph between them, or narrow ones
    uint32_t gapPlace = 0;
    row_.clear();
    Glyph const* last = nullptr;  // of those before, the one that reaches farthest
    uint32_t lastPlace = 0;
    for (uint32_t i = line.begin; i < line.end; i++) {
      Glyph const& glyph = At(lines_.glyphs[i]);
      bool const isBlank = glyph.kind == CharacterKind::Blank, isMark = glyph.kind == CharacterKind::Combining;
      if (isBlank && IsTakenBack(line, i)) continue;
      bool const isNextCell = last && last->goesOn && lastPlace + 1 == i;
      bool const isCutApart = last && !isBlank && !isMark && AreInTwoCells(lines_.glyphs[i - 1], lines_.glyphs[i]);
      if (isCutApart || (last && AreOfTwoNumbers(*last, glyph))) {
        row_.push_back(kGap);
      } else if (last && !isBlank && !options_.ignoreCharGaps && !isMark && !isNextCell) {
        while (part != spaced.end() && part->end <= i) ++part;
        float const ofWords = AreOfTwoTexts(lines_.glyphs[lastPlace], lines_.glyphs[i]) ? kJointGap : kWordGap;
        float const least = part != spaced.end() && part->begin < i ? part->leastGap : ofWords;
        float const most = least * std::min(LookOf(glyph).size, LookOf(*last).size);
        bool const mayBeGap = glyph.start - last->end > most || last->next < last->end;  // as few are
        float const gap = mayBeGap ? GapBetween(line, lastPlace, i) : 0;
        if (gap > most) {
          bool const isNarrow = gap < 1.5F * most;
          row_.push_back(kGap);
          inARow = isNarrow ? 2 : gapPlace + 1 == i ? inARow + 1 : 1;
          mostInARow = std::max(mostInARow, inARow);
          gapPlace = i;
        }
      }
      if (glyph.length) {
        row_.push_back(lines_.glyphs[i]);
      } else if (isBlank) {
        row_.push_back(kGap);  // one that has no text
      }
      bool const isNothing = isMark && !glyph.length && glyph.end <= glyph.start;  // as between words of web offices
      if (last && !isBlank && (isNothing || glyph.end <= last->end)) continue;
      last = isBlank ? nullptr : &glyph;
      lastPlace = i;
    }
    if (pass || mostInARow < 2) return;  // else letters may be spaced
    constexpr float kNarrowGap = 0.09F;  // ems: kerning may take some letters closer than words are
    spaced = SpacedParts(line, kWordGap);
    if (spaced.empty()) spaced = SpacedParts(line, kNarrowGap);
    if (spaced.empty()) return;
  }
}

// ---- Words ----------------------------------------------------------------------------------------------------------

void WordFinder::AddBlank() {
  if (!isInWord_) return;
  found_.words.back().hasSpaceAfter = true;
  EndWord();
}

void WordFinder::AddUnit(char16_t unit, PageWords::Share place) {
  found_.text += unit;
  found_.places.push_back(place);
}

void WordFinder::EndWord() {
  if (!isInWord_) return;
  found_.words.back().end = static_cast<uint32_t>(found_.text.size());
  isInWord_ = false;
  PartAtLeaders();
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

void WordFinder::NotePlacesInRow() {
  placesInRows_.resize(page_.glyphs.size());
  uint32_t place = 0;  // odd ones are blanks
  for (uint32_t const number : row_) {
    bool const isBlank = number == kGap || At(number).kind == CharacterKind::Blank;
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
  std::u16string_view const letter = At(last).Text(), rest = At(next).Text();
  return !letter.empty() && !rest.empty() && IsLetter(letter[0]) && IsLetter(rest[0]) &&
         LookOf(At(last)).size > 1.8F * LookOf(At(next)).size;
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
    LineTexts::Room const room = At(number).length > 1 ? texts_.RoomOf(number) : LineTexts::Room{number};
    Glyph const& glyph = At(number);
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
  return part.size() > 1 && CategoryOf(part[0]) == UTF8PROC_CATEGORY_LU && IsSmallLetter(part[1]);
}

// Addresses have hyphens of their own, and get none at the ends of lines.
bool IsAddress(std::u16string_view text) {
  if (text.find(u'@') != text.npos || text.find(u"://") != text.npos) return true;
  size_t const dot = text.find(u'.');
  return dot != text.npos && dot > 0 && dot + 1 < text.size() && IsLetter(text[dot - 1]) && IsLetter(text[dot + 1]);
}

// Whether it is the end of a number with its minus sign, such as "2,550.00-", or of years before a name.
bool EndsAsNumber(std::u16string_view text, std::u16string_view next) {
  if (std::any_of(text.begin(), text.end(), IsLetter)) return false;
  if (next.size() > 1 && CategoryOf(next[0]) == UTF8PROC_CATEGORY_LU && IsSmallLetter(next[1])) return true;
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
  return std::none_of(text.begin(), text.end(), [](char16_t unit) {
    return IsDigit(unit) || (IsLetter(unit) && CategoryOf(unit) != UTF8PROC_CATEGORY_LU);
  });
}

uint32_t WordFinder::EndOfFirstWord(Line const& line) const {
  float end = HUGE_VALF;
  for (uint32_t i = line.begin; i < line.end; i++) {
    Glyph const& glyph = At(lines_.glyphs[i]);
    if (glyph.kind == CharacterKind::Blank || glyph.start - end > kWordGap * line.size) return i;
    end = glyph.end;
  }
  return line.end;
}

std::u16string WordFinder::FirstWordOf(Line const& line) const {
  std::u16string word;
  for (uint32_t i = line.begin, end = EndOfFirstWord(line); i < end; i++) word += At(lines_.glyphs[i]).Text();
  return word;
}

// Office programs end all lines with a blank, but for those within words that are too long for a cell of a table.
// Lines of several words tell whether a page is of that kind.
void WordFinder::NoteBlanksAtEnds() {
  auto const isBlank = [this](uint32_t glyph) { return At(glyph).kind == CharacterKind::Blank; };
  size_t lines = 0, blanks = 0;
  for (Line const& line : lines_.lines) {
    if (line.begin == line.end || LookOf(At(lines_.glyphs[line.begin])).isInvisible) continue;
    auto const begin = lines_.glyphs.begin() + line.begin, last = lines_.glyphs.begin() + line.end - 1;
    if (std::none_of(begin, last, isBlank)) continue;
    lines++;
    blanks += isBlank(*last);
  }
  constexpr size_t kFewest = 5;
  bool const isKnown = lines >= kFewest && !page_.Has(CharacterKind::RightToLeft);  // those end at the other side
  endsLinesWithBlanks_ = isKnown && (lines - blanks) * 50 <= lines;
}

// As the next line of the same cell or paragraph is.
bool WordFinder::IsDrawnBelow(Line const& next, Line const& line) const {
  float const step = line.base - next.base;
  return lines_.glyphs[next.begin] == lines_.glyphs[line.end - 1] + 1 && step >= 0.6F * line.size &&
         step <= 2.2F * line.size && next.left < line.right && next.right > line.left;
}

// Whether the first word of a line does, there or some lines below: numbers in the rows of a table have none.
bool WordFinder::EndsWithBlank(Line const* line) const {
  constexpr int kMostLines = 50;
  for (int i = 0; i < kMostLines; i++, line++) {
    for (uint32_t place = line->begin; place < line->end; place++) {
      if (At(lines_.glyphs[place]).kind == CharacterKind::Blank) return true;
    }
    if (line == &lines_.lines.back() || !IsDrawnBelow(line[1], line[0])) return false;
  }
  return false;
}

// Such a word begins its line, and there is no room for the next letter. Korean words are broken anywhere. Chinese and
// Japanese ones have no blanks: all of a text would be one.
bool WordFinder::IsBrokenForRoom(Line const& line, Line const& next) const {
  uint32_t const last = lines_.glyphs[line.end - 1], first = lines_.glyphs[next.begin];
  if (!endsLinesWithBlanks_ || !IsDrawnBelow(next, line) || !EndsWithBlank(&next)) return false;
  if (LookOf(At(last)).isInvisible || At(last).Text().empty() || At(first).Text().empty()) return false;
  char16_t const end = At(last).Text().back(), start = At(first).Text()[0];
  auto const isKorean = [](char16_t unit) { return unit >= 0xAC00 && unit <= 0xD7A3; };
  if (isKorean(end) && isKorean(start)) return true;
  if (CategoryOf(end) == UTF8PROC_CATEGORY_LO || CategoryOf(start) == UTF8PROC_CATEGORY_LO) return false;
  if (line.right - line.left + At(first).end - At(first).start < next.right - next.left) return false;
  uint32_t begin = found_.words.back().begin;
  if (!found_.lineStarts.empty()) begin = std::max(begin, found_.lineStarts.back());
  std::u16string const word = FirstWordOf(line), rest = FirstWordOf(next);
  if (word != std::u16string_view(found_.text).substr(begin)) return false;  // others stand before it
  // Another word, unless it is a number such as that of an account.
  auto const isCapital = [](char16_t unit) { return CategoryOf(unit) == UTF8PROC_CATEGORY_LU; };
  if (!isCapital(start)) return true;
  return std::any_of(word.begin(), word.end(), isCapital) && (isCapital(end) || IsDigit(end)) &&
         !(rest.size() > 1 && IsSmallLetter(rest[1]));
}

// Lines with a larger word among the others are of its size.
bool WordFinder::MeetInOneSize(Line const& line, Line const& next) const {
  auto const areAlike = [](float size, float other) { return std::abs(other - size) <= 0.1F * size; };
  if (areAlike(line.size, next.size)) return true;
  return line.begin < line.end && next.begin < next.end &&
         areAlike(LookOf(At(lines_.glyphs[line.end - 1])).size, LookOf(At(lines_.glyphs[next.begin])).size);
}

bool ShareWidth(Line const& line, Line const& other) { return line.left < other.right && line.right > other.left; }

// Whether a line has no room for the beginning of the next one, up to a hyphen in it. The lines around them show how
// wide it might be.
bool WordFinder::IsFull(std::vector<ReadLine> const& order, size_t place) const {
  constexpr size_t kMostLines = 3;  // on each side
  Line const &line = lines_.lines[order[place].line], &next = lines_.lines[order[place + 1].line];
  uint32_t const end = EndOfFirstWord(next);
  uint32_t last = next.begin;
  while (last + 1 < end && At(lines_.glyphs[last]).Text() != u"-") last++;
  float const right = line.right + At(lines_.glyphs[last]).end - next.left;
  size_t first = place, behind = place + 2;
  float const most = 1.25F * (line.base - next.base);  // from one line of a paragraph to the next one
  auto const isBelow = [&](size_t i) {
    return std::abs(lines_.lines[order[i - 1].line].base - lines_.lines[order[i].line].base) <= most;
  };
  while (first > 0 && place - first < kMostLines && isBelow(first)) first--;
  while (behind < order.size() && behind < place + 2 + kMostLines && isBelow(behind)) behind++;
  return std::none_of(order.begin() + first, order.begin() + behind, [&](ReadLine const& read) {
    Line const& other = lines_.lines[read.line];
    bool const isHeading = other.size > 1.1F * line.size;
    return !isHeading && ShareWidth(line, other) && other.right >= right;
  });
}

// Whether a wide gap parts the last word of a line from others of its row, below which the next line begins.
bool WordFinder::EndsWithCell(std::vector<ReadLine> const& order, size_t place) const {
  Line const &line = lines_.lines[order[place].line], &next = lines_.lines[order[place + 1].line];
  float const least = 1.5F * line.size;  // lines that are stretched have narrower gaps
  if (place > 0 && !order[place - 1].endsRow) {
    Line const& before = lines_.lines[order[place - 1].line];
    if (line.left - before.right > least && before.right > next.left) return true;
  }
  Glyph const* last = nullptr;
  for (uint32_t i = line.end; i > line.begin; i--) {
    Glyph const& glyph = At(lines_.glyphs[i - 1]);
    if (glyph.kind == CharacterKind::Blank) continue;
    float const gap = last ? last->start - glyph.end : 0;
    if (gap > kWordGap * line.size) return gap > least && glyph.end > next.left;
    last = &glyph;
  }
  return false;
}

// Whether it is all that its line has: a number, or a mark such as "B-".
bool WordFinder::IsValue(Line const& line) const {
  constexpr size_t kLongestMark = 3;
  uint32_t const end = EndOfFirstWord(line);
  for (uint32_t i = end; i < line.end; i++) {
    if (At(lines_.glyphs[i]).kind != CharacterKind::Blank) return false;
  }
  std::u16string const word = FirstWordOf(line);
  return word.size() <= kLongestMark || std::none_of(word.begin(), word.end(), IsLetter);
}

// Whether two lines and one above or below them are values of a table, in equal distances.
bool WordFinder::AreInColumnOfValues(std::vector<ReadLine> const& order, size_t place) const {
  auto const at = [&](size_t i) -> Line const& { return lines_.lines[order[i].line]; };
  Line const &line = at(place), &next = at(place + 1);
  if (!IsValue(line) || !IsValue(next)) return false;
  auto const isSame = [&](Line const& above, Line const& below) {
    float const more = above.base - below.base - (line.base - next.base);
    return above.direction == below.direction && std::abs(more) < 0.1F * line.size && ShareWidth(above, below);
  };
  return (place > 0 && isSame(at(place - 1), line) && IsValue(at(place - 1))) ||
         (place + 2 < order.size() && isSame(next, at(place + 2)) && IsValue(at(place + 2)));
}

// Whether the next line stands farther below a line than that does below the one before.
bool WordFinder::EndsParagraph(std::vector<ReadLine> const& order, size_t place) const {
  if (!place) return false;
  Line const &above = lines_.lines[order[place - 1].line], &line = lines_.lines[order[place].line],
             &next = lines_.lines[order[place + 1].line];
  float const step = above.base - line.base;
  return above.direction == line.direction && ShareWidth(above, line) && step > 0.8F * line.size &&
         line.base - next.base > 1.25F * step;
}

// Whether the next line may have the rest of a word that ends with a hyphen. Unless small letters stand behind it, it
// may also be the minus sign of an amount, a mark such as "B-", or that of years until now.
bool WordFinder::MayHaveRest(std::vector<ReadLine> const& order, size_t place, bool isWithinWord) const {
  constexpr float kFarthest = 2.5F;  // ems between lines with room for notes
  Line const &line = lines_.lines[order[place].line], &next = lines_.lines[order[place + 1].line];
  float const step = line.base - next.base;
  bool const isBelow = step > 0 && step < kFarthest * line.size;
  if (!isWithinWord) {
    size_t last = place + 1;  // of its row
    while (last + 1 < order.size() && !order[last].endsRow) last++;
    bool const isAbove = next.left < line.right && lines_.lines[order[last].line].right > line.left;
    return isBelow && isAbove && !EndsParagraph(order, place) && IsFull(order, place) && !EndsWithCell(order, place) &&
           !AreInColumnOfValues(order, place);
  }
  constexpr float kFormula = 3.5F;  // ems: one may be in the next line
  bool const isAligned = std::abs(next.left - line.left) < 1.5F * line.size;
  if (isBelow || (step > 0 && step < kFormula * line.size && isAligned)) return true;
  if (IsAddress(FirstWordOf(next))) return false;
  if (step < 0) return !ShareWidth(line, next);      // in the next column
  return isAligned && !order[place + 1].endsRegion;  // below a picture
}

// Whether the word at the end of a line goes on in the next one. A hyphen that only the end of the line has made goes.
bool WordFinder::GoesOn(std::vector<ReadLine> const& order, size_t place) {
  ReadLine const& read = order[place];
  if (!isInWord_ || place + 1 == order.size() || !read.endsRow || options_.noHyphenDetection) return false;
  std::u16string_view const text = std::u16string_view(found_.text).substr(found_.words.back().begin);
  Line const &line = lines_.lines[read.line], *const next = &lines_.lines[order[place + 1].line];
  if (text.size() < 2 || next->begin == next->end) return false;
  if (next->direction != line.direction || next->owner != line.owner) return false;
  if (!MeetInOneSize(line, *next)) return false;
  if (text.back() != '-') {
    if (!IsBrokenForRoom(line, *next)) return false;
    found_.lineStarts.push_back(static_cast<uint32_t>(found_.text.size()));
    return true;
  }
  char16_t const before = text[text.size() - 2];
  std::u16string_view const start = At(lines_.glyphs[next->begin]).Text();
  if (start.empty() || !(IsLetter(before) || IsDigit(before))) return false;
  char32_t const after = CharacterAt(start, 0);
  if (!IsLetter(after) && !IsDigit(after)) return false;
  std::u16string_view const part = text.substr(0, text.size() - 1);
  bool const hasNoCase = CategoryOf(after) == UTF8PROC_CATEGORY_LO,
             isInWord = IsLetter(before) && (IsSmallLetter(after) || BeginsScottishName(part));
  bool const isWithinWord = isInWord || endsSoftly_ || (IsLetter(before) && hasNoCase);
  std::u16string const rest = FirstWordOf(*next);
  if (!endsSoftly_ && HasNoRest(rest)) return false;
  if ((!isWithinWord && EndsAsNumber(text, rest)) || !MayHaveRest(order, place, isWithinWord)) return false;
  bool const mayBeBroken = isInWord && EndsWithinPart(part);
  bool const isInAddress = mayBeBroken && (IsAddress(text) || IsAddress(rest));
  bool isLeftOut = endsSoftly_ || (mayBeBroken && !isInAddress);
  if (auto const known = leftOut_.find(read.line); known != leftOut_.end()) isLeftOut = known->second;
  auto const unit = static_cast<uint32_t>(found_.text.size() - isLeftOut);
  if (!endsSoftly_) {
    bool const isPath = text.find(u'/') != text.npos || rest.find(u'/') != rest.npos;
    bool const isLong = rest.size() > 1 && IsLetter(rest[1]);  // unlike "e.g."
    bool const mayBeMade = isInWord || (IsInCapitals(text) && IsInCapitals(rest)),
               isUnclear = !isLeftOut && mayBeMade && !isPath && !IsAddress(text) && !IsAddress(rest);
    hyphens_.push_back(
        {read.line, found_.words.back().begin, unit, isLeftOut, isInAddress && !isPath && isLong, isUnclear});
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

// Behind two letters at least.
bool WordFinder::EndsWithHyphen(Line const& line) const {
  uint32_t end = line.end;
  while (end > line.begin && At(lines_.glyphs[end - 1]).kind == CharacterKind::Blank) end--;
  if (end < line.begin + 3) return false;
  auto const lastOf = [&](uint32_t i) {
    std::u16string_view const text = At(lines_.glyphs[i]).Text();
    return text.empty() ? u' ' : text.back();
  };
  char16_t const hyphen = lastOf(end - 1);
  return (hyphen == '-' || hyphen == kSoftHyphen) && IsLetter(lastOf(end - 2)) && IsLetter(lastOf(end - 3));
}

// Of two lines of one text: whether the second one begins in the middle of a sentence, or of a word.
bool WordFinder::MayGoOnFrom(Line const& line, Line const& next) const {
  if (next.direction != line.direction || !MeetInOneSize(line, next)) return false;
  std::u16string_view const start = next.begin < next.end ? At(lines_.glyphs[next.begin]).Text() : u"";
  return !start.empty() && IsSmallLetter(CharacterAt(start, 0));
}

// A word that is broken at the end of a column goes on in the next one, before headers, footnotes and captions that
// stand between them.
void WordFinder::PutBrokenWordsTogether(std::vector<ReadLine>& order) const {
  constexpr size_t kFarthest = 50;  // lines
  if (options_.noHyphenDetection) return;
  for (size_t i = 0; i + 2 < order.size(); i++) {
    Line const& line = lines_.lines[order[i].line];
    if (!(order[i].endsRegion || EndsParagraph(order, i)) || !EndsWithHyphen(line) ||
        MayGoOnFrom(line, lines_.lines[order[i + 1].line]))
      continue;
    size_t const last = std::min(i + kFarthest, order.size() - 1);
    for (size_t next = i + 2; next <= last; next++) {
      Line const& other = lines_.lines[order[next].line];
      bool const isColumn = order[next - 1].endsRegion && other.left > line.left && other.base > line.base;
      if (!isColumn || !MayGoOnFrom(line, other) || IsAddress(FirstWordOf(other))) continue;
      size_t end = next;
      while (end + 1 < order.size() && !order[end].endsRegion) end++;
      std::rotate(order.begin() + i + 1, order.begin() + next, order.begin() + end + 1);
      break;
    }
  }
}

// Along a curve, as on seals and maps, each letter is a line of its own. Whether the next one begins where this one
// ends.
bool WordFinder::Bends(Line const& line, Line const& next) const {
  constexpr double kMostTurn = 0.5;  // as a cosine: 60 degrees
  constexpr float kApart = 0.2F;     // ems
  uint32_t const last = lines_.glyphs[line.end - 1], first = lines_.glyphs[next.begin];
  if (first != last + 1 || line.owner != next.owner) return false;
  if (line.direction == next.direction) {
    return line.end == line.begin + 1 && next.end == next.begin + 1 && RunsDown(At(last), At(first));
  }
  if (std::abs(next.size - line.size) > 0.1F * line.size) return false;
  Direction const &from = page_.directions[line.direction], &to = page_.directions[next.direction];
  if (from.along.x * to.along.x + from.along.y * to.along.y < kMostTurn) return false;
  Point const gap = to.At(At(first).start, At(first).base) - from.At(At(last).end, At(last).base);
  return std::hypot(gap.x, gap.y) < kApart * line.size;
}

void WordFinder::PutCurvesTogether(std::vector<ReadLine>& order) const {
  if (page_.directions.size() < 3 && std::none_of(page_.glyphs.begin(), page_.glyphs.end(), IsUpright)) return;
  constexpr size_t kNone = SIZE_MAX;
  std::unordered_map<uint32_t, size_t> byFirst;  // places in the order
  for (size_t i = 0; i < order.size(); i++) {
    Line const& line = lines_.lines[order[i].line];
    if (line.begin < line.end) byFirst[lines_.glyphs[line.begin]] = i;
  }
  std::vector<size_t> next(order.size(), kNone);
  std::vector<bool> goesOn(order.size());
  for (size_t i = 0; i < order.size(); i++) {
    Line const& line = lines_.lines[order[i].line];
    if (line.begin == line.end) continue;
    auto const found = byFirst.find(lines_.glyphs[line.end - 1] + 1);
    if (found == byFirst.end() || !Bends(line, lines_.lines[order[found->second].line])) continue;
    next[i] = found->second;
    goesOn[found->second] = true;
  }
  std::vector<ReadLine> result;
  for (size_t i = 0; i < order.size(); i++) {
    for (size_t k = goesOn[i] ? kNone : i; k != kNone; k = next[k]) {
      result.push_back(order[k]);
      if (next[k] != kNone) result.back().endsRow = result.back().endsRegion = false;
    }
  }
  order = std::move(result);
}

Word const& WordFinder::WordAt(size_t unit) const {
  auto const isBefore = [](size_t place, Word const& word) { return place < word.begin; };
  return *--std::upper_bound(found_.words.begin(), found_.words.end(), unit, isBefore);
}

// Whether the page, or a text like it, has a word in one line, by itself or between signs. Parts that meet where a line
// breaks a word do not count.
bool WordFinder::HasWholeWord(std::u16string_view page, std::u16string_view word) const {
  auto const isOfWord = [&](size_t unit) { return IsLetter(page[unit]) || IsDigit(page[unit]); };
  for (size_t place = 0; (place = page.find(word, place)) != page.npos; place++) {
    size_t const end = place + word.size();
    Word const& around = WordAt(place);
    if (end > around.end) continue;
    bool const goesOnBefore = place > around.begin && isOfWord(place - 1) && isOfWord(place);
    if (goesOnBefore || (end < around.end && isOfWord(end - 1) && isOfWord(end))) continue;
    auto const start = std::lower_bound(found_.lineStarts.begin(), found_.lineStarts.end(), place);
    if (start == found_.lineStarts.end() || *start >= around.end || *start > end + 1) return true;
  }
  return false;
}

// Whether the page shows by the parts of a word on both sides of a line's end that the hyphen there is taken wrongly.
// "preci" and "sion" of "high-preci-sion" stand nowhere else, unlike "to" and "date" of "up-to-date". "Risk" and
// "based" are no "riskbased" where "risk-free" or "rule-based" stand, too, or where lines break hardly any words and
// "risk" stands by itself.
bool WordFinder::IsMistaken(Hyphen const& hyphen, std::u16string_view page, size_t begin, size_t end,
                            bool breaksWords) const {
  size_t const lastOfWord = hyphen.unit - !hyphen.isLeftOut;
  size_t start = lastOfWord, behind = hyphen.unit;
  while (start > begin && page[start - 1] != '-') start--;
  while (behind < end && page[behind] != '-') behind++;
  std::u16string_view const before = page.substr(start, lastOfWord - start),
                            after = page.substr(hyphen.unit, behind - hyphen.unit);
  if (hyphen.isLeftOut) {
    auto const has = [&](std::u16string const& text) { return HasWholeWord(page, text); };
    std::u16string const first(before), second(after);
    bool const isFirstLong = first.size() > 3, isSecondLong = second.size() > 4;  // unlike "more" and "over"
    bool const hasEnd = isFirstLong && isSecondLong && has(u'-' + second);
    if (second.size() == 2 && behind < end) return true;  // state-of-the-art: no word is broken before two letters
    bool const mayBeName = isFirstLong && !IsSmallLetter(first[0]) && IsSmallLetter(first[1]);  // William, Williamson
    if (mayBeName) return hasEnd && has(first);
    if (hasEnd || (isFirstLong && has(first + u'-'))) return true;
    return !breaksWords && (behind < end || (isFirstLong && has(first)) || (isSecondLong && has(second)));
  }
  constexpr size_t kShortest = 6;  // both: "CD-ROM" is shorter
  return hyphen.isUnclear && before.size() > 1 && after.size() > 1 && before.size() + after.size() >= kShortest &&
         !HasWholeWord(page, before) && !HasWholeWord(page, after);
}

// Nobody can tell by itself whether "wait-" and "free" are "wait-free", or "Open-" and "Office" are "OpenOffice". Names
// in mail addresses may stand elsewhere with capitals.
bool WordFinder::LearnFromWholeWords() {
  constexpr size_t kShortest = 5, kMostWork = 50'000'000;  // real pages take a hundredth of it
  if (hyphens_.empty() || hyphens_.size() * found_.text.size() > kMostWork) return false;
  std::u16string_view const all = found_.text;
  std::u16string small(all);
  for (char16_t& unit : small) unit = static_cast<char16_t>(utf8proc_tolower(unit));
  constexpr std::ptrdiff_t kFewest = 3;
  bool const breaksWords =
      std::count_if(hyphens_.begin(), hyphens_.end(), [](Hyphen const& hyphen) { return hyphen.isLeftOut; }) >= kFewest;
  for (Hyphen const& hyphen : hyphens_) {
    auto const isOfWord = [&](size_t unit) { return IsLetter(all[unit]) || IsDigit(all[unit]) || all[unit] == '-'; };
    size_t begin = hyphen.unit, end = hyphen.unit;
    while (begin > hyphen.word && isOfWord(begin - 1)) begin--;
    while (end < all.size() && isOfWord(end)) end++;
    end = std::min<size_t>(end, std::max(WordAt(hyphen.word).end, hyphen.unit));
    bool isKnown = false;
    for (std::u16string_view const page : {all, std::u16string_view(small)}) {
      std::u16string const now(page.substr(begin, end - begin));
      std::u16string other = now;
      size_t const place = hyphen.unit - begin;
      hyphen.isLeftOut ? other.insert(place, 1, u'-') : other.erase(place - 1, 1);
      bool const hasNow = HasWholeWord(page, now), hasOther = other.size() >= kShortest && HasWholeWord(page, other);
      if (hasOther && !hasNow) leftOut_[hyphen.line] = !hyphen.isLeftOut;
      isKnown = hasNow || hasOther;
      if (isKnown) break;
    }
    if (isKnown || !(breaksWords || hyphen.isLeftOut)) continue;
    // German words go on in small letters, and begin with a capital behind a hyphen of their own.
    std::u16string_view const page = hyphen.isLeftOut ? all : small;
    if (hyphen.isInAddress || IsMistaken(hyphen, page, begin, end, breaksWords))
      leftOut_[hyphen.line] = !hyphen.isLeftOut;
  }
  return !leftOut_.empty();
}

void WordFinder::Find() {
  std::vector<ReadLine> order = FindReadingOrder(page_, lines_, options_);
  PutCurvesTogether(order);
  PutBrokenWordsTogether(order);
  NoteBlanksAtEnds();
  AddLines(order);
  if (!LearnFromWholeWords()) return;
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
  for (size_t i = 0; i < order.size(); i++) {
    Line const& line = lines_.lines[order[i].line];
    size_t const before = found_.words.size() - isInWord_;
    FindGaps(line);
    DropBlanksAtEnd();
    bool const mayBeTurned = page_.Has(CharacterKind::RightToLeft) && !options_.disableCharReordering;
    if (mayBeTurned && !page_.directions[line.direction].IsMirrored()) {
      NotePlacesInRow();
      PutInLogicalOrder(row_, page_);
    }
    AddRow();
    Line const* const next = i + 1 < order.size() ? &lines_.lines[order[i + 1].line] : nullptr;
    if (isInWord_ && next && next->begin < next->end && Bends(line, *next)) {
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
    StraightScan const scan(found.page);
    Lines lines = FindLines(found.page, options);
    FitBetweenLines(found.page, lines);
    WordFinder(found, std::move(lines)).Find();
  }
  CoverDoubles(found.page);
  return found;
}

namespace {

constexpr std::array<WordAttributes, 128> kAscii = [] {
  std::array<WordAttributes, 128> kinds{};
  for (int c = '!'; c < 0x7F; c++) {
    bool const isCapital = c >= 'A' && c <= 'Z', isDigit = c >= '0' && c <= '9', isSmall = c >= 'a' && c <= 'z';
    constexpr std::string_view kSigns = "$+<=>^`|~";  // that are no punctuation
    kinds[c] = isCapital                                          ? WordAttributes::Letters | WordAttributes::Capitals
               : isSmall                                          ? WordAttributes::Letters
               : isDigit                                          ? WordAttributes::Digits
               : kSigns.find(static_cast<char>(c)) == kSigns.npos ? WordAttributes::Punctuation
                                                                  : WordAttributes::None;
  }
  return kinds;
}();

}  // namespace

// ---- What is asked of words -----------------------------------------------------------------------------------------

WordAttributes PageWords::AttributesOf(Word const& word) const {
  WordAttributes attributes = WordAttributes::None;
  std::u16string_view const units = TextOf(word);
  for (size_t i = 0; i < units.size(); i++) {
    char32_t const character = CharacterAt(units, i);
    if (character >= 0x10000) i++;
    if (character < 0x80) {
      attributes |= kAscii[character];
      continue;
    }
    utf8proc_category_t const category = CategoryOf(character);
    if (IsLetter(character)) attributes |= WordAttributes::Letters;
    if (category == UTF8PROC_CATEGORY_LU || category == UTF8PROC_CATEGORY_LT) attributes |= WordAttributes::Capitals;
    if (category == UTF8PROC_CATEGORY_ND) attributes |= WordAttributes::Digits;
    if (category >= UTF8PROC_CATEGORY_PC && category <= UTF8PROC_CATEGORY_PO) attributes |= WordAttributes::Punctuation;
    if (KindOf(character) == CharacterKind::RightToLeft) attributes |= WordAttributes::RightToLeft;
  }
  auto const lineStart = std::upper_bound(lineStarts.begin(), lineStarts.end(), word.begin);
  bool const isBroken = lineStart != lineStarts.end() && *lineStart < word.end;
  bool const isScanned = LookAt(word.begin).isInvisible;  // whose lines may lie a little askew to each other
  if (isBroken && (isScanned || LookAt(*lineStart).direction == LookAt(word.begin).direction)) {
    attributes |= WordAttributes::Hyphenated;
  }
  if (word.begin < word.end) {
    GlyphLook const& look = LookAt(word.begin);
    Direction const& direction = page.directions[look.direction];
    if (std::abs(direction.along.y) > 0.01 || direction.along.x < 0) attributes |= WordAttributes::Rotated;
    if (look.isInvisible) attributes |= WordAttributes::Invisible;
  }
  if (word.hasSpaceAfter) attributes |= WordAttributes::SpaceAfter;
  if (word.isLastOnLine) attributes |= WordAttributes::LastOnLine;
  return attributes;
}

bool PageWords::IsSeen(uint32_t begin, uint32_t end) const {
  auto const isCutOff = [this](Share const& share) { return page.glyphs[share.glyph].isCutOff; };
  return !std::all_of(places.begin() + begin, places.begin() + end, isCutOff);
}

// Around units of one line, as far as they are seen, and the hyphen behind them. Nothing beyond the limits along it.
Quad PageWords::Around(uint32_t begin, uint32_t end, Share const* hyphen, Limits const& limits) const {
  float left = HUGE_VALF, right = -HUGE_VALF, top = -HUGE_VALF, bottom = HUGE_VALF;
  bool const isSeen = IsSeen(begin, end);
  for (uint32_t i = begin; i < end + (hyphen != nullptr); i++) {
    Share const& share = i < end ? places[i] : *hyphen;
    Glyph const& glyph = page.glyphs[share.glyph];
    if (isSeen && glyph.isCutOff) continue;
    GlyphLook const& look = page.looks[glyph.look];
    auto start = glyph.start, end = glyph.end, highest = glyph.base + look.ascent, lowest = glyph.base + look.descent;
    if (options.preciseQuad) {
      Box const& ink = page.inks[share.glyph];
      start = static_cast<float>(ink.left), end = static_cast<float>(ink.right);
      highest = static_cast<float>(ink.top), lowest = static_cast<float>(ink.bottom);
    }
    if (isSeen && (glyph.isCutBefore || glyph.isCutBehind)) {
      Box const& window = page.WindowOf(share.glyph).box;
      start = std::max(start, static_cast<float>(window.left));
      end = std::min(end, static_cast<float>(window.right));
    }
    float const width = (end - start) / static_cast<float>(share.parts);
    float part = share.part;
    if (glyph.kind == CharacterKind::RightToLeft) part = static_cast<float>(share.parts - 1) - part;
    left = std::min(left, start + width * part);
    right = std::max(right, start + width * (part + 1));
    top = std::max(top, highest);
    bottom = std::min(bottom, lowest);
  }
  left = std::max(left, static_cast<float>(limits.low));
  right = std::min(right, static_cast<float>(limits.high));
  Direction const& direction = page.directions[LookAt(begin).direction];
  Quad quad{direction.At(left, top), direction.At(right, top), direction.At(left, bottom), direction.At(right, bottom)};
  if (!options.noSkewedQuads) return quad;
  Box box = Box::Between(quad.topLeft, quad.bottomRight);
  box.Add(quad.topRight);
  box.Add(quad.bottomLeft);
  return {{box.left, box.top}, {box.right, box.top}, {box.left, box.bottom}, {box.right, box.bottom}};
}

// Letters that are set closely reach into each other's places, which meet halfway: nobody marks a part of the next one.
Quad PageWords::QuadOf(Word const& word, uint32_t unit) const {
  uint32_t const place = word.begin + unit;
  Glyph const& glyph = page.glyphs[places[place].glyph];
  Limits limits = kNoLimits;
  for (uint32_t const next : {place - 1, place + 1}) {
    if (next < word.begin || next >= word.end || options.preciseQuad) continue;
    Glyph const& other = page.glyphs[places[next].glyph];
    bool const isOnOtherLine = std::binary_search(lineStarts.begin(), lineStarts.end(), std::max(place, next));
    float const both = std::min(glyph.end, other.end) - std::max(glyph.start, other.start),
                narrower = std::min(glyph.end - glyph.start, other.end - other.start);
    if (isOnOtherLine || !(both > 0 && both < narrower / 2)) continue;  // an accent lies on its letter
    if (other.start < glyph.start) {
      limits.low = glyph.start + both / 2;
    } else {
      limits.high = glyph.end - both / 2;
    }
  }
  return Around(place, place + 1, nullptr, limits);
}

// One for each part of a line's units, where other words stand between them. The widest comes first, since some callers
// take no other: a bracket may be a part.
void PageWords::AddQuads(uint32_t begin, uint32_t end, Share const* hyphen, std::vector<Quad>& quads) const {
  bool const isSeen = IsSeen(begin, end);
  size_t const first = quads.size();
  for (auto jump = std::upper_bound(jumps.begin(), jumps.end(), begin); begin < end;) {
    uint32_t const next = jump == jumps.end() || *jump >= end ? end : *jump++;
    if (IsSeen(begin, next) == isSeen) quads.push_back(Around(begin, next, next == end ? hyphen : nullptr));
    begin = next;
  }
  auto const widthOf = [](Quad const& quad) {
    return std::hypot(quad.topRight.x - quad.topLeft.x, quad.topRight.y - quad.topLeft.y);
  };
  std::stable_sort(quads.begin() + first, quads.end(),
                   [&](Quad const& one, Quad const& other) { return widthOf(one) > widthOf(other); });
}

std::vector<Quad> PageWords::QuadsOf(Word const& word) const {
  std::vector<Quad> quads;
  uint32_t begin = word.begin;
  auto start = std::upper_bound(lineStarts.begin(), lineStarts.end(), begin);
  for (; start != lineStarts.end() && *start < word.end; ++start) {
    auto const isBefore = [](Hyphen const& hyphen, uint32_t unit) { return hyphen.unit < unit; };
    auto const hyphen = std::lower_bound(hyphens.begin(), hyphens.end(), *start, isBefore);
    bool const hasHyphen = hyphen != hyphens.end() && hyphen->unit == *start;
    AddQuads(begin, *start, hasHyphen ? &hyphen->place : nullptr, quads);
    begin = *start;
  }
  AddQuads(begin, word.end, nullptr, quads);
  return quads;
}

std::vector<PageWords::Style> PageWords::StylesOf(Word const& word) const {
  std::vector<Style> styles;
  if (options.noStyleInfo) return styles;
  for (uint32_t i = word.begin; i < word.end; i++) {
    GlyphLook const& look = LookAt(i);
    bool const isSame = !styles.empty() && (styles.back().look == &look ||
                                            (styles.back().look->font == look.font &&
                                             std::abs(styles.back().look->size - look.size) < 0.01F * look.size &&
                                             styles.back().look->fill == look.fill));
    if (!isSame) styles.push_back({i - word.begin, &look});
  }
  return styles;
}
