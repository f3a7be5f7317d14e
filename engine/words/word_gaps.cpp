#include "engine/words/word_gaps.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "engine/base/letters.h"

// All of them in ems.
constexpr float kJointGap = 0.06F;       // between texts that were not drawn one after the other
constexpr float kNarrowestGap = 0.07F;   // between words of a full line
constexpr float kCapitalGap = 0.1F;      // between headings of narrow columns
constexpr float kWidestKerning = 0.21F;  // between letters of a word
constexpr float kWidestInUrdu = 0.25F;   // where they run down to the line
constexpr float kInitialGap = 0.8F;      // behind an initial of several lines

// What the text adds behind every letter, as far as it spaces letters. Some programs make the blanks between words of
// it: for a single one, or everywhere, and take it back between the letters of a word.
float WordGaps::SpacingBehind(Line const& line, uint32_t place) {
  if (place >= spacing_.begin && place < spacing_.end) return spacing_.added;
  auto const at = [&](uint32_t i) -> Glyph const& { return page_.At(lines_.glyphs[i]); };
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
    // Letters that stand apart are not spaced closely, while kana are kerned more than they are spaced.
    float const ofAdded = (at(i + 1).start - at(i).end) / added;
    spaced += (added > 0 && IsUpright(at(i)) ? std::abs(ofAdded) : ofAdded) > 0.5F;
  }
  bool const isOfLetters = end - begin > 2 && added < line.size && spaced * 3 > pairs * 2;
  spacing_ = {begin, end, isOfLetters ? added : 0};
  return spacing_.added;
}

// Whether the next letter of a word stands where a blank began, or nearly so.
bool WordGaps::IsClosed(Glyph const& before, Glyph const& blank, Glyph const& next) const {
  float const size = page_.LookOf(before).size;
  return blank.kind == CharacterKind::Blank && AreAlike(before, next) && blank.end - blank.start > 0.1F * size &&
         std::abs(next.start - before.end) < 0.03F * size;
}

// Old typesetting programs kern with blanks within words, all over a page. Elsewhere such a one is between two words.
bool WordGaps::ClosesBlanks() {
  constexpr int kFewest = 3;
  if (closesBlanks_) return *closesBlanks_;
  int closed = 0;
  for (size_t i = 2; i < page_.glyphs.size(); i++) {
    Glyph const &before = page_.glyphs[i - 2], &next = page_.glyphs[i];
    bool const isTight = next.start - before.next > 0.06F * page_.LookOf(before).size;  // all letters, unlike words
    closed += !isTight && IsClosed(before, page_.glyphs[i - 1], next);
  }
  closesBlanks_ = closed >= kFewest;
  return *closesBlanks_;
}

// Some typesetting programs draw a blank behind each letter of a word, and take its width back with the spacing of
// letters. Where that is meant for the letters, those that have no blank between them stand as close.
bool WordGaps::IsSpacedBack(Line const& line, uint32_t blank) const {
  auto const at = [&](uint32_t i) -> Glyph const& { return page_.At(lines_.glyphs[i]); };
  Glyph const &glyph = at(blank), &before = at(blank - 1), &next = at(blank + 1);
  float const added = before.next - before.end;
  if (added > -0.05F * line.size || std::abs(glyph.start - before.next) > 0.01F * line.size) return false;
  auto const areClose = [&](uint32_t i) {
    bool const isPair = IsOfWord(at(i)) && IsOfWord(at(i + 1));  // signs may be kerned so
    return isPair && at(i).next - at(i).end < added / 2 && at(i + 1).start - at(i).end < added / 2;
  };
  return next.look == before.look && next.start - before.end < kCapitalGap * line.size &&
         !(blank > line.begin + 1 && areClose(blank - 2)) && !(blank + 2 < line.end && areClose(blank + 1));
}

// Whether a word goes on where a blank begins, as browsers draw joiners and other signs without a width, or the blank
// lies on a single letter before it, as some programs set ligatures. Words that were recognised in a scan may also
// begin there.
bool WordGaps::IsTakenBack(Line const& line, uint32_t blank) {
  if (blank == line.begin || blank + 1 == line.end || page_.LookOf(page_.At(lines_.glyphs[blank])).isInvisible)
    return false;
  Glyph const &glyph = page_.At(lines_.glyphs[blank]), &before = page_.At(lines_.glyphs[blank - 1]),
              &next = page_.At(lines_.glyphs[blank + 1]);
  float const same = 0.01F * line.size, little = 0.1F * line.size;
  bool const isOnLetter = glyph.start < before.end - little && glyph.end < before.end + little,
             isSingle = blank - 1 == line.begin || page_.At(lines_.glyphs[blank - 2]).kind == CharacterKind::Blank ||
                        page_.At(lines_.glyphs[blank - 2]).look != before.look;
  if (isOnLetter && isSingle && std::abs(next.start - before.end) < same) return true;
  bool const isInLigature = before.length > 1 && glyph.start < before.end - 2 * little;  // in place of its last letter
  if (isInLigature && std::abs(next.start - before.end) < little) return true;
  if (glyph.end - glyph.start <= same || next.kind == CharacterKind::Blank) return false;
  bool const isAtLetter = std::abs(before.end - glyph.start) < little;  // letters may be spaced
  if (isAtLetter && std::abs(next.start - glyph.start) < same) return true;
  if (isAtLetter && IsClosed(before, glyph, next) && ClosesBlanks()) return true;
  if (IsSpacedBack(line, blank)) return true;
  // Printed files that became PDF have kerned letters as narrow blanks, such as "VA T".
  bool const isWithinLetter = glyph.start > before.end - kWidestKerning * line.size && glyph.start < before.end;
  return isWithinLetter && next.start < before.end && std::abs(next.start - glyph.start) < little;
}

// Some offices underline words with blanks that they draw over the letters, or twice in one place.
bool WordGaps::IsUnderline(Line const& line, uint32_t blank) const {
  constexpr uint32_t kMost = 8;  // in one place
  auto const at = [&](uint32_t i) -> Glyph const& { return page_.At(lines_.glyphs[i]); };
  auto const isBlank = [&](uint32_t i) { return at(i).kind == CharacterKind::Blank; };
  uint32_t before = blank, next = blank;
  while (before > line.begin && blank - before < kMost && isBlank(before)) before--;
  while (next + 1 < line.end && next - blank < kMost && isBlank(next)) next++;
  if (isBlank(before) || isBlank(next) || page_.LookOf(at(blank)).isInvisible) return false;
  Glyph const &glyph = at(blank), &last = at(before);
  float const little = 0.05F * line.size, width = glyph.end - glyph.start;
  if (std::abs(at(next).start - last.end) > little) return false;
  auto const isSame = [&](uint32_t i) { return isBlank(i) && std::abs(at(i).start - glyph.start) < little; };
  bool const isOverLast = lines_.glyphs[before] < lines_.glyphs[blank] && last.end > glyph.start + width / 2 &&
                          glyph.end < last.end + 0.02F * line.size;
  return isOverLast || isSame(blank - 1) || isSame(blank + 1);
}

// From one glyph of a line to another, beyond what the text adds behind every letter. The capital before small ones may
// be drawn for itself, as far from them as they are from each other.
float WordGaps::GapBetween(Line const& line, uint32_t place, uint32_t next) {
  Glyph const &last = page_.At(lines_.glyphs[place]), &glyph = page_.At(lines_.glyphs[next]);
  float const step = glyph.start - last.end, spacing = SpacingBehind(line, place);
  GlyphLook const &look = page_.LookOf(last), &lookOfNext = page_.LookOf(glyph);
  if (spacing == 0 && look.size > lookOfNext.size && look.font == lookOfNext.font) {
    float const ofNext = SpacingBehind(line, next);
    if (ofNext > 0 && std::abs(step - ofNext) < 0.02F * line.size) return 0;
  }
  return step - spacing;
}

// The smallest gap between words in a part of a line, in ems. In text with spaced letters it is larger. Digits may also
// be numbers in narrow columns, or stand between blanks that are not drawn.
float WordGaps::LeastGap(Line const& line, uint32_t begin, uint32_t end, size_t fewest, float letterGap) {
  constexpr float kLargestOfDigits = 0.8F;
  bool const mayBeDigits = page_.Has(CharacterKind::Blank);
  std::vector<float> gaps, steps;
  size_t letters = 0;
  Glyph const* last = nullptr;
  bool isLastLetter = false, isLastEither = false;
  for (uint32_t i = begin; i < end; i++) {
    Glyph const& glyph = page_.At(lines_.glyphs[i]);
    bool const isLetter = glyph.length && IsLetter(glyph.text[0]),
               isEither = isLetter || (mayBeDigits && glyph.length && IsDigit(glyph.text[0]));
    if (last && (isLetter || isLastLetter || (isEither && isLastEither))) {
      float const gap = GapBetween(line, i - 1, i) / page_.LookOf(glyph).size;
      // As if a blank was left out in a font whose letters are all as wide.
      bool const isCell = std::abs(gap * page_.LookOf(glyph).size - (glyph.end - glyph.start)) < 0.02F * line.size;
      bool const areDigits = isEither && isLastEither && gap <= kLargestOfDigits && !isCell;
      bool const areLetters = (isLetter && isLastLetter) || areDigits;
      if (areLetters || gap <= kWordGap) letters++;  // what stands close to a sign is not spaced, either
      if (areLetters && gap > letterGap) {
        gaps.push_back(gap);
        steps.push_back((glyph.start - last->start) / page_.LookOf(glyph).size);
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

// Goes through the words whose letters stand apart alike, close ones too. Programs that set code in columns with a font
// whose letters are not as wide give each letter a cell, and a word as much room at both of its ends as between them.
template <class Take>
void WordGaps::ForEachEvenWord(Line const& line, Take take) const {
  constexpr float kSame = 0.02F, kWidest = 0.4F;
  auto const isOfWord = [&](Glyph const& glyph) {
    return !IsUpright(glyph) && (IsOfWord(glyph) || glyph.Text() == u"_");
  };
  for (uint32_t i = line.begin, next; i < line.end; i = next) {
    Glyph const &first = page_.At(lines_.glyphs[i]), *last = &first;
    float const size = page_.LookOf(first).size;
    float gap = 0;
    next = i + 1;
    if (!isOfWord(first)) continue;
    for (; next < line.end; next++) {
      Glyph const& glyph = page_.At(lines_.glyphs[next]);
      float const step = (glyph.start - last->end) / size;
      if (!isOfWord(glyph) || glyph.look != first.look || step > kWidest) break;
      if (next == i + 1) gap = step;
      if (std::abs(step - gap) > kSame) break;
      last = &glyph;
    }
    uint32_t const letters = next - i;
    if (letters < 2) continue;
    float const steps = (last->start + last->end - first.start - first.end) / 2 / size;
    take(EvenWord{i, letters, gap, ((last->end - first.start) / size + 2 * gap) / static_cast<float>(letters),
                  steps / static_cast<float>(letters - 1)});
  }
}

constexpr float kSameCell = 0.02F;
constexpr float kLeast = 0.015F;        // between letters that stand apart
constexpr float kOtherGap = 0.005F;     // as words of other lengths have, while a program spaces all letters alike
constexpr uint32_t kFewestLetters = 3;  // two have one gap, as kerned ones do

void WordGaps::FindCells() {
  constexpr ptrdiff_t kFewestWords = 4;
  constexpr size_t kFewestTexts = 3;
  constexpr float kNarrowest = 0.5F;  // elsewhere, letters take less room, and any
  constexpr float kSameOnPage = 0.006F;
  hasCells_ = true;
  std::vector<EvenWord> words;
  for (Line const& line : lines_.lines) {
    ForEachEvenWord(line, [&](EvenWord const& word) {
      if (word.letters >= kFewestLetters && std::abs(word.gap) > kLeast) words.push_back(word);
    });
  }
  std::sort(words.begin(), words.end(), [](EvenWord const& a, EvenWord const& b) { return a.cell < b.cell; });
  auto const isNarrower = [](float cell, EvenWord const& word) { return cell < word.cell; };
  auto const hasLess = [](EvenWord const& a, EvenWord const& b) { return a.gap < b.gap; };
  for (auto begin = words.begin(); begin != words.end();) {
    auto const end = std::upper_bound(begin, words.end(), begin->cell + kSameOnPage, isNarrower);
    bool const areMany = end - begin >= kFewestWords && (end - begin) * 3 >= words.end() - words.begin();
    if (areMany) {
      auto const [least, most] = std::minmax_element(begin, end, hasLess);
      std::set<std::u16string> texts;  // a kerned "VAT" may stand in each row of a table
      for (auto word = begin; word != end && texts.size() < kFewestTexts; ++word) {
        std::u16string text;
        for (uint32_t i = 0; i < word->letters; i++) text += page_.At(lines_.glyphs[word->begin + i]).Text();
        texts.insert(std::move(text));
      }
      bool const areOther = most->gap - least->gap > kOtherGap && texts.size() == kFewestTexts;
      if (begin->cell > kNarrowest && areOther) cells_.push_back(begin[(end - begin) / 2].cell);
    }
    begin = areMany ? end : begin + 1;
  }
}

// Whether a program spaces the letters of a line alike, though some are wider than others, as it does in headings.
bool WordGaps::AreSpacedAlike(Line const& line) const {
  constexpr int kFewestWords = 5;
  int words = 0;
  float leastGap = HUGE_VALF, mostGap = -HUGE_VALF, leastStep = HUGE_VALF, mostStep = -HUGE_VALF;
  ForEachEvenWord(line, [&](EvenWord const& word) {
    if (word.letters < kFewestLetters) return;
    words++;
    leastGap = std::min(leastGap, word.gap), mostGap = std::max(mostGap, word.gap);
    leastStep = std::min(leastStep, word.step), mostStep = std::max(mostStep, word.step);
  });
  return words >= kFewestWords && mostGap - leastGap < kOtherGap && mostStep - leastStep > kSameCell;
}

// The width of a letter's cell, in ems, where a line is code that stands in columns. Otherwise 0.
float WordGaps::CellOf(Line const& line) {
  if (!hasCells_) FindCells();
  if (cells_.empty() || AreSpacedAlike(line)) return 0;
  for (float const cell : cells_) {
    uint32_t all = 0, inCells = 0, longest = 0;
    ForEachEvenWord(line, [&](EvenWord const& word) {
      all += word.letters;
      // Digits may have each a cell for itself.
      if (std::abs(word.gap) > kLeast && std::min(std::abs(word.cell - cell), std::abs(word.step - cell)) < kSameCell) {
        inCells += word.letters;
        longest = std::max(longest, word.letters);
      }
    });
    // Two letters may be kerned so in a text.
    if (inCells > 0 && (longest > 2 ? inCells * 2 >= all : inCells * 3 >= all * 2)) return cell;
  }
  return 0;
}

// A whole line, or single words that are stressed so. There are blanks around these, or wider gaps than between words
// of one letter.
std::vector<WordGaps::SpacedPart> WordGaps::SpacedParts(Line const& line, float letterGap) {
  constexpr size_t kFewest = 4;  // gaps, with those around the part
  float const ofLine = LeastGap(line, line.begin, line.end, kFewest, letterGap);
  if (ofLine > kWordGap) return {{line.begin, line.end, ofLine}};
  std::vector<uint32_t> places;  // of all but blanks
  for (uint32_t i = line.begin; i < line.end; i++) {
    if (page_.At(lines_.glyphs[i]).kind != CharacterKind::Blank) places.push_back(i);
  }
  auto const gapBefore = [&](size_t i) {
    return GapBetween(line, places[i - 1], places[i]) / page_.LookOf(page_.At(lines_.glyphs[places[i]])).size;
  };
  auto const isSign = [&](size_t i) {
    std::u16string_view const text = page_.At(lines_.glyphs[places[i]]).Text();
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

// Whether the edge of a table's cell lies between them, which cuts off the end of one text or the beginning of the
// next. Some programs draw only the letters behind a clip that reach over the edge.
bool WordGaps::AreInTwoCells(uint32_t before, uint32_t next) const {
  Glyph const &last = page_.At(before), &glyph = page_.At(next);
  if (!(last.isCutBefore || last.isCutBehind || glyph.isCutBefore || glyph.isCutBehind)) return false;
  Box const &first = page_.WindowOf(before).box, &second = page_.WindowOf(next).box;
  auto const shows = [](Box const& window, Glyph const& letter) {
    float const middle = (letter.start + letter.end) / 2;
    return window == Box() || (middle > window.left && middle < window.right);
  };
  return first != second && !(shows(first, glyph) && shows(second, last));
}

// Whether something else was drawn between two letters that look the same, as in the columns of a table.
bool WordGaps::AreOfTwoTexts(uint32_t last, uint32_t next) const {
  if (last + 1 == next || page_.At(last).look != page_.At(next).look || page_.LookOf(page_.At(last)).isInvisible)
    return false;
  if (!IsOfWord(page_.At(last)) || !IsOfWord(page_.At(next)) ||
      std::abs(page_.At(last).base - page_.At(next).base) > 0.01F)
    return false;
  for (uint32_t i = last + 1; i < next; i++) {
    if (page_.At(i).length && page_.At(i).kind != CharacterKind::Combining) return true;
  }
  return next < last;
}

bool WordGaps::IsOfWord(Glyph const& glyph) const {
  std::u16string_view const text = glyph.Text();
  return !text.empty() && (IsLetter(text[0]) || IsDigit(text[0]));
}

// Whether it is no sign within a word or at its end. Formulas have narrow gaps before other signs, and those between
// Chinese letters mean nothing.
bool WordGaps::MayBeginWord(Glyph const& glyph) const {
  constexpr std::u16string_view kOpening = u"([{\"'\u00AB\u2018\u201C\u201E";
  bool const isOpening = glyph.length && kOpening.find(*glyph.text) != kOpening.npos;
  return !IsUpright(glyph) && (isOpening || IsOfWord(glyph));
}

// Whether the page also has both texts around a gap as words of their own, as it has "new" and "cases" but no "gr" or
// "oup".
bool WordGaps::AreWords(Line const& line, uint32_t next) {
  auto const isOfWord = [&](uint32_t i) { return IsOfWord(page_.At(lines_.glyphs[i])); };
  auto const textOf = [&](uint32_t begin, uint32_t end) {
    std::u16string text;
    for (uint32_t i = begin; i < end; i++) text += page_.At(lines_.glyphs[i]).Text();
    return text;
  };
  if (words_.empty()) {
    std::u16string word;
    for (Glyph const& glyph : page_.glyphs) {
      if (IsOfWord(glyph)) {
        word += glyph.Text();
      } else {
        words_.insert(std::exchange(word, {}));
      }
    }
    words_.insert(word);
  }
  constexpr uint32_t kLongest = 50;
  uint32_t begin = next, end = next;
  while (begin > line.begin && next - begin < kLongest && isOfWord(begin - 1)) begin--;
  while (end < line.end && end - next < kLongest && isOfWord(end)) end++;
  return words_.count(textOf(begin, next)) && words_.count(textOf(next, end));
}

// Whether two letters look as if one word had both.
bool WordGaps::AreAlike(Glyph const& last, Glyph const& next) const {
  std::u16string_view const before = last.Text(), behind = next.Text();
  return last.look == next.look && !before.empty() && !behind.empty() && IsLetter(before.back()) &&
         IsLetter(behind[0]) && (IsSmallLetter(behind[0]) || !IsSmallLetter(before.back()));
}

// TeX adds to some letters of formulas what they lean to the right, which is less than its narrowest blank.
bool WordGaps::LeansToNext(Glyph const& last, Glyph const& next, float gap) const {
  constexpr std::u16string_view kLeaning = u"FPTW";
  return std::abs(gap - 0.139F) < 0.006F && AreAlike(last, next) &&
         kLeaning.find(last.Text().back()) != std::u16string_view::npos;
}

// Which one word has only where they stand close, as in "McCain".
static bool IsCapitalBehindSmallLetter(Glyph const& last, Glyph const& next) {
  std::u16string_view const before = last.Text(), behind = next.Text();
  return last.look == next.look && !before.empty() && !behind.empty() && IsSmallLetter(before.back()) &&
         IsCapitalLetter(behind[0]);
}

// Whether the first word of an article goes on behind an initial of several lines. A vowel may also be a word of its
// own.
bool WordGaps::IsRestOfInitial(Line const& line, Glyph const& last, uint32_t next) {
  constexpr std::u16string_view kVowels = u"AEIOUY";
  Glyph const& glyph = page_.At(lines_.glyphs[next]);
  GlyphLook const &look = page_.LookOf(last), &small = page_.LookOf(glyph);
  if (next != line.begin + 1 || look.size < 1.8F * small.size || glyph.base - last.base < small.size / 2) return false;
  std::u16string_view const letter = last.Text(), rest = glyph.Text();
  return letter.size() == 1 && !rest.empty() && IsLetter(letter[0]) && IsLetter(rest[0]) &&
         kVowels.find(letter[0]) == kVowels.npos && letter[0] < 0xC0 && !AreWords(line, next);
}

static bool IsDigitAlone(Glyph const& glyph) { return glyph.length == 1 && IsDigit(*glyph.text); }

// Whether one digit is small and raised beside the other, as the number of a footnote behind an amount.
bool WordGaps::AreOfTwoNumbers(Glyph const& last, Glyph const& next) const {
  GlyphLook const &first = page_.LookOf(last), &second = page_.LookOf(next);
  bool const isSmallFirst = first.size < second.size;
  float const size = std::max(first.size, second.size),
              raised = isSmallFirst ? last.base - next.base : next.base - last.base;
  if (std::min(first.size, second.size) > 0.85F * size || raised < 0.15F * size || first.isInvisible) return false;
  std::u16string_view const before = last.Text(), behind = next.Text();
  return !before.empty() && !behind.empty() && IsDigit(before.back()) && IsDigit(behind[0]);
}

// Whether one number ends before the glyph and another begins there at another height, as along the line of a chart.
// Each is level in itself: the digits of a sloping line are all at other heights.
bool WordGaps::IsStepBetweenNumbers(Line const& line, uint32_t next) const {
  if (!IsDigitAlone(page_.At(lines_.glyphs[next])) || next < line.begin + 2 || next + 1 >= line.end) return false;
  Glyph const* digits[4];
  for (uint32_t i = 0; i < 4; i++) {
    digits[i] = &page_.At(lines_.glyphs[next - 2 + i]);
    if (!IsDigitAlone(*digits[i]) || digits[i]->look != digits[0]->look) return false;
  }
  GlyphLook const& look = page_.LookOf(*digits[0]);
  auto const areLevel = [&](int a, int b) { return std::abs(digits[a]->base - digits[b]->base) <= 0.01F * look.size; };
  return !look.isInvisible && digits[2]->start - digits[1]->next > 0.03F * look.size && areLevel(0, 1) &&
         !areLevel(1, 2) && areLevel(2, 3);
}

// Whether a word, or a row of dots, begins where a line goes on in a font whose letters stand higher or lower: programs
// that put such texts beside each other leave no gap.
bool WordGaps::IsStepBetweenFonts(Line const& line, uint32_t next) const {
  if (next == line.begin) return false;
  Glyph const &last = page_.At(lines_.glyphs[next - 1]), &glyph = page_.At(lines_.glyphs[next]);
  if (last.look == glyph.look || !glyph.length ||
      !AreLevelInTwoFonts(page_.LookOf(last), last.base, page_.LookOf(glyph), glyph.base))
    return false;
  bool const isRow = next + 1 < line.end && page_.At(lines_.glyphs[next + 1]).Text() == glyph.Text();
  return isRow || IsLetter(glyph.text[0]) || IsDigit(glyph.text[0]);
}

// Whether nothing tells what a glyph between the letters of Latin texts and numbers is, such as the sign of degrees:
// what stands on its sides is not one word. Elsewhere, one glyph may say the text of others.
bool WordGaps::IsUnknown(Glyph const& glyph, Glyph const& last) const {
  constexpr char16_t kHebrew = 0x590;  // and whatever else joins letters
  return !glyph.length && !glyph.isReplaced && glyph.kind == CharacterKind::Other && last.length == 1 &&
         *last.text < kHebrew && glyph.start >= last.end - 0.1F * page_.LookOf(last).size;
}

// The smallest gap between words of a line whose letters are not spaced, in ems. Where blanks are drawn, much narrower
// gaps only move a letter. Elsewhere, the line may be so full that all of its words stand close to each other.
float WordGaps::LeastGapOf(Line const& line) {
  constexpr std::u16string_view kOfAddresses = u"-/_=&";  // which may be stretched behind them
  std::vector<float> gaps, blanks;
  size_t letters = 0, unclear = 0, wide = 0;
  bool runsDown = false;
  uint32_t last = line.begin;
  for (uint32_t i = line.begin; i < line.end; i++) {
    Glyph const& glyph = page_.At(lines_.glyphs[i]);
    if (glyph.kind == CharacterKind::Blank) continue;
    runsDown =
        runsDown || (glyph.kind == CharacterKind::RightToLeft && std::abs(glyph.base - line.base) > 0.1F * line.size);
    bool const isFirst = MayBeginWord(glyph);
    letters += isFirst;
    float const gap = GapBetween(line, last, i) / page_.LookOf(glyph).size;
    if (i > last + 1) {
      blanks.push_back(gap);
    } else if (i > last && gap > kNarrowestGap / 2) {
      std::u16string_view const before = page_.At(lines_.glyphs[last]).Text();
      gaps.push_back(gap);
      unclear += gap < kNarrowestGap || !isFirst || (!before.empty() && kOfAddresses.find(before[0]) != before.npos);
      wide += gap > kWordGap;
    }
    last = i;
  }
  if (!blanks.empty()) {
    auto const middle = blanks.begin() + static_cast<ptrdiff_t>(blanks.size() / 2);
    std::nth_element(blanks.begin(), middle, blanks.end());
    // In a font that is wider than the one shown, nearly all letters stand apart.
    bool const areLoose = (gaps.size() + blanks.size()) * 5 > letters * 4,
               areKerned = areLoose || blanks.size() > (*middle > 2 * kWidestKerning ? wide : 2 * wide);
    if (runsDown && areKerned) return kWidestInUrdu;
    return areKerned ? std::clamp(0.7F * *middle, kWordGap, kWidestKerning) : kWordGap;
  }
  constexpr size_t kFewest = 3, kLettersOfWord = 3;
  constexpr float kSame = 0.03F;
  if (gaps.size() < kFewest || unclear * 5 > gaps.size() || letters < gaps.size() * kLettersOfWord) return kWordGap;
  float const least = *std::min_element(gaps.begin(), gaps.end());
  size_t const alike = std::count_if(gaps.begin(), gaps.end(), [&](float gap) { return gap < least + kSame; });
  return alike * 5 >= gaps.size() * 4 ? kNarrowestGap : kWordGap;
}

// Where people have typed a blank behind each letter, and more between words, as in "N A M E   O F   F I R M". A single
// word cannot be told from a list of letters.
std::vector<WordGaps::SpacedPart> WordGaps::SpelledParts(Line const& line) const {
  constexpr size_t kFewest = 6, kLongest = 4;                   // letters: of all words, and of one at least
  constexpr float kWider = 1.8F, kSame = 1.5F, kWidest = 0.7F;  // ems: ticks in columns are farther from each other
  std::vector<SpacedPart> parts;
  std::vector<uint32_t> places;  // of letters that stand alone
  std::vector<float> gaps;
  auto const at = [&](uint32_t i) -> Glyph const& { return page_.At(lines_.glyphs[i]); };
  auto const isBlank = [&](uint32_t i) { return at(i).kind == CharacterKind::Blank; };
  auto const endPart = [&] {
    if (places.size() >= kFewest) {
      std::vector<float> sorted = gaps;
      std::nth_element(sorted.begin(), sorted.begin() + sorted.size() / 2, sorted.end());
      float const usual = sorted[sorted.size() / 2], size = page_.LookOf(at(places[0])).size;
      size_t words = 1, length = 1, longest = 1;
      bool areEven = usual > 0 && usual < kWidest * size, isList = true;  // such as "A B C D"
      for (size_t i = 0; i < gaps.size(); i++) {
        bool const isWide = gaps[i] > kWider * usual;
        areEven = areEven && (isWide || std::abs(gaps[i] - usual) < (kSame - 1) * usual);
        isList = isList && (isWide || *at(places[i + 1]).text == *at(places[i]).text + 1);
        words += isWide;
        length = isWide ? 1 : length + 1;
        longest = std::max(longest, length);
      }
      if (areEven && !isList && words > 1 && longest >= kLongest) {
        parts.push_back({places.front(), places.back() + 1, kSame * usual / size});
      }
    }
    places.clear();
    gaps.clear();
  };
  for (uint32_t i = line.begin; i < line.end; i++) {
    if (isBlank(i)) continue;
    bool const isAlone = (i == line.begin || !IsOfWord(at(i - 1))) && (i + 1 == line.end || !IsOfWord(at(i + 1)));
    if (!isAlone || !at(i).length || !IsLetter(*at(i).text) || IsUpright(at(i))) {  // digits are numbers in a table
      endPart();
      continue;
    }
    if (!places.empty() && at(places.back()).look != at(i).look) endPart();
    if (!places.empty()) gaps.push_back(at(i).start - at(places.back()).end);
    places.push_back(i);
  }
  endPart();
  return parts;
}

void WordGaps::Find(Line const& line, std::vector<uint32_t>& row) {
  row.clear();
  std::vector<SpacedPart> spaced = SpelledParts(line);
  bool const isSpelled = !spaced.empty();
  float leastOfLine = kWordGap;
  for (int pass = 0; pass < 2; pass++) {
    auto part = spaced.begin();
    bool isUnsure = false;           // whether some gaps are between words
    int inARow = 0, mostInARow = 0;  // gaps with one glyph between them, or narrow ones
    uint32_t gapPlace = 0;
    row.clear();
    Glyph const* last = nullptr;  // of those before, the one that reaches farthest
    uint32_t lastPlace = 0;
    float sizeBefore = line.size;  // of the letter before, as others may be large signs
    for (uint32_t i = line.begin; i < line.end; i++) {
      Glyph const& glyph = page_.At(lines_.glyphs[i]);
      bool const isBlank = glyph.kind == CharacterKind::Blank, isMark = glyph.kind == CharacterKind::Combining;
      // One too small to be seen parts nothing by itself, but for Persian, where it stands for half a blank.
      bool const isTiny = isBlank && page_.LookOf(glyph).size < 0.1F * sizeBefore &&
                          !(last && last->kind == CharacterKind::RightToLeft);
      if (!isBlank) sizeBefore = page_.LookOf(glyph).size;
      if (isTiny || (isBlank && (IsTakenBack(line, i) || IsUnderline(line, i)))) continue;
      while (part != spaced.end() && part->end <= i) ++part;
      bool const isInPart = part != spaced.end() && part->begin < i;
      if (isSpelled && isBlank && isInPart) continue;
      bool const isNextCell = last && last->goesOn && lastPlace + 1 == i;
      bool const isCutApart = last && !isBlank && !isMark && AreInTwoCells(lines_.glyphs[i - 1], lines_.glyphs[i]);
      if (isCutApart || (last && AreOfTwoNumbers(*last, glyph)) || IsStepBetweenNumbers(line, i) ||
          IsStepBetweenFonts(line, i)) {
        row.push_back(kGap);
      } else if (last && !isBlank && !options_.ignoreCharGaps && !isMark && !isNextCell) {
        float const size = std::min(page_.LookOf(glyph).size, page_.LookOf(*last).size), step = glyph.start - last->end;
        bool const mayBeKerned = leastOfLine > kWordGap && step > kNarrowestGap * size,
                   isApart = mayBeKerned && (!AreAlike(*last, glyph) || AreWords(line, i));
        bool const isJoint = AreOfTwoTexts(lines_.glyphs[lastPlace], lines_.glyphs[i]);
        bool const isCapital = IsCapitalBehindSmallLetter(*last, glyph);
        float const ofWords = isJoint ? kJointGap : isCapital ? kCapitalGap : isApart ? kWordGap : leastOfLine;
        bool const isOfPart = isInPart && (part->cell == 0 || (!IsUpright(glyph) && !IsUpright(*last)));
        float const ofLetters = IsRestOfInitial(line, *last, i) ? kInitialGap : ofWords,
                    most = (isOfPart ? part->leastGap : ofLetters) * size;
        isUnsure = isUnsure || (step > kNarrowestGap * size && step < kWidestKerning * size);
        bool const mayBeGap = step > most || last->next < last->end;  // as few are
        float const cell = isOfPart ? part->cell * size : 0,
                    fromMiddle = (glyph.start + glyph.end - last->start - last->end) / 2,
                    gap = cell > 0   ? std::min(fromMiddle - cell, 2 * step)  // "mm" is wide without a blank
                          : mayBeGap ? GapBetween(line, lastPlace, i)
                                     : 0;
        if (gap > most && !LeansToNext(*last, glyph, gap / size)) {
          isUnsure = isUnsure || step < kWidestKerning * size;
          bool const isNarrow = gap < 1.5F * most;
          row.push_back(kGap);
          inARow = isNarrow ? 2 : gapPlace + 1 == i ? inARow + 1 : 1;
          mostInARow = std::max(mostInARow, inARow);
          gapPlace = i;
        }
      }
      if (glyph.length) {
        row.push_back(lines_.glyphs[i]);
      } else if (isBlank) {
        row.push_back(kGap);  // one that has no text
      }
      bool const isNothing = isMark && !glyph.length && glyph.end <= glyph.start;  // as between words of web offices
      if (last && IsUnknown(glyph, *last)) continue;
      if (last && !isBlank && (isNothing || glyph.end <= last->end)) continue;
      last = isBlank ? nullptr : &glyph;
      lastPlace = i;
    }
    if (pass || isSpelled) return;
    if (float const cell = mostInARow > 0 ? CellOf(line) : 0) {
      spaced = {{line.begin, line.end, cell / 2, cell}};
    } else if (mostInARow >= 2) {          // letters may be spaced
      constexpr float kNarrowGap = 0.09F;  // ems: kerning may take some letters closer than words are
      spaced = SpacedParts(line, kWordGap);
      if (spaced.empty()) spaced = SpacedParts(line, kNarrowGap);
    }
    if (spaced.empty() && isUnsure) leastOfLine = LeastGapOf(line);
    if (spaced.empty() && leastOfLine == kWordGap) return;
  }
}
