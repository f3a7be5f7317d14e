#include "engine/words/line_ends.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "engine/api/utf.h"
#include "engine/base/letters.h"
#include "engine/words/word_gaps.h"

bool IsAddress(std::u16string_view text) {
  if (text.find(u'@') != text.npos || text.find(u"://") != text.npos) return true;
  size_t const dot = text.find(u'.');
  return dot != text.npos && dot > 0 && dot + 1 < text.size() && IsLetter(text[dot - 1]) && IsLetter(text[dot + 1]);
}

uint32_t LineEnds::EndOfFirstWord(Line const& line) const {
  float end = HUGE_VALF;
  for (uint32_t i = line.begin; i < line.end; i++) {
    Glyph const& glyph = page_.At(lines_.glyphs[i]);
    if (glyph.kind == CharacterKind::Blank || glyph.start - end > kWordGap * line.size) return i;
    end = glyph.end;
  }
  return line.end;
}

std::u16string LineEnds::FirstWordOf(Line const& line) const {
  std::u16string word;
  for (uint32_t i = line.begin, end = EndOfFirstWord(line); i < end; i++) word += page_.At(lines_.glyphs[i]).Text();
  return word;
}

// Office programs end all lines with a blank, but for those within words that are too long for a cell of a table.
// Lines of several words tell whether a page is of that kind.
void LineEnds::NoteBlanksAtEnds() {
  auto const isBlank = [this](uint32_t glyph) { return page_.At(glyph).kind == CharacterKind::Blank; };
  size_t lines = 0, blanks = 0;
  for (Line const& line : lines_.lines) {
    if (line.begin == line.end || page_.LookOf(page_.At(lines_.glyphs[line.begin])).isInvisible) continue;
    auto const begin = lines_.glyphs.begin() + line.begin, last = lines_.glyphs.begin() + line.end - 1;
    if (std::none_of(begin, last, isBlank)) continue;
    lines++;
    blanks += isBlank(*last);
  }
  constexpr size_t kFewest = 5;
  bool const isKnown = lines >= kFewest && !page_.Has(CharacterKind::RightToLeft);  // those end at the other side
  if (!isKnown) return;
  size_t const others = lines - blanks;
  linesWithoutBlank_ = others > 1 ? static_cast<float>(others) / static_cast<float>(lines) : 0;  // one may be a stamp
}

// As the next line of the same cell or paragraph is.
bool LineEnds::IsDrawnBelow(Line const& next, Line const& line) const {
  float const step = line.base - next.base;
  return lines_.glyphs[next.begin] == lines_.glyphs[line.end - 1] + 1 && step >= 0.6F * line.size &&
         step <= 2.2F * line.size && next.left < line.right && next.right > line.left;
}

// Whether the first word of a line does, there or some lines below: numbers in the rows of a table have none.
bool LineEnds::EndsWithBlank(Line const* line) const {
  constexpr int kMostLines = 50;
  for (int i = 0; i < kMostLines; i++, line++) {
    for (uint32_t place = line->begin; place < line->end; place++) {
      if (page_.At(lines_.glyphs[place]).kind == CharacterKind::Blank) return true;
    }
    if (line == &lines_.lines.back() || !IsDrawnBelow(line[1], line[0])) return false;
  }
  return false;
}

// Such a word begins its line, and there is no room for the next letter. Korean words are broken anywhere. Chinese and
// Japanese ones have no blanks: all of a text would be one.
bool LineEnds::IsBrokenForRoom(Line const& line, Line const& next, std::u16string_view lastWord) const {
  uint32_t const last = lines_.glyphs[line.end - 1], first = lines_.glyphs[next.begin];
  constexpr float kMost = 0.1F, kMostKorean = 0.2F;
  if (linesWithoutBlank_ > kMostKorean || !IsDrawnBelow(next, line) || !EndsWithBlank(&next)) return false;
  if (page_.LookOf(page_.At(last)).isInvisible || page_.At(last).Text().empty() || page_.At(first).Text().empty())
    return false;
  char16_t const end = page_.At(last).Text().back(), start = page_.At(first).Text()[0];
  auto const isKorean = [](char16_t unit) { return unit >= 0xAC00 && unit <= 0xD7A3; };
  if (isKorean(end) && isKorean(start)) return true;
  if (linesWithoutBlank_ > kMost) return false;
  if (CategoryOf(end) == UTF8PROC_CATEGORY_LO || CategoryOf(start) == UTF8PROC_CATEGORY_LO) return false;
  if (line.right - line.left + page_.At(first).end - page_.At(first).start < next.right - next.left) return false;
  std::u16string const word = FirstWordOf(line), rest = FirstWordOf(next);
  if (word != lastWord) return false;  // others stand before it
  auto const isOfMail = [](std::u16string const& text) { return std::count(text.begin(), text.end(), u'@') == 1; };
  if (isOfMail(word) && isOfMail(rest)) return false;  // two addresses
  // Another word, unless it is a number such as that of an account.
  if (!IsCapitalLetter(start)) return true;
  return std::any_of(word.begin(), word.end(), IsCapitalLetter) && (IsCapitalLetter(end) || IsDigit(end)) &&
         !(rest.size() > 1 && IsSmallLetter(rest[1]));
}

bool LineEnds::MeetInOneSize(Line const& line, Line const& next) const {
  auto const areAlike = [](float size, float other) { return std::abs(other - size) <= 0.1F * size; };
  if (areAlike(line.size, next.size)) return true;
  return line.begin < line.end && next.begin < next.end &&
         areAlike(page_.LookOf(page_.At(lines_.glyphs[line.end - 1])).size,
                  page_.LookOf(page_.At(lines_.glyphs[next.begin])).size);
}

static bool ShareWidth(Line const& line, Line const& other) {
  return line.left < other.right && line.right > other.left;
}

// Whether a line has no room for the beginning of the next one, up to a hyphen in it. The lines around them show how
// wide it might be.
bool LineEnds::IsFull(std::vector<ReadLine> const& order, size_t place) const {
  constexpr size_t kMostLines = 3;  // on each side
  Line const &line = lines_.lines[order[place].line], &next = lines_.lines[order[place + 1].line];
  uint32_t const end = EndOfFirstWord(next);
  uint32_t last = next.begin;
  while (last + 1 < end && page_.At(lines_.glyphs[last]).Text() != u"-") last++;
  float const right = line.right + page_.At(lines_.glyphs[last]).end - next.left;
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
bool LineEnds::EndsWithCell(std::vector<ReadLine> const& order, size_t place) const {
  Line const &line = lines_.lines[order[place].line], &next = lines_.lines[order[place + 1].line];
  float const least = 1.5F * line.size;  // lines that are stretched have narrower gaps
  if (place > 0 && !order[place - 1].endsRow) {
    Line const& before = lines_.lines[order[place - 1].line];
    if (line.left - before.right > least && before.right > next.left) return true;
  }
  Glyph const* last = nullptr;
  for (uint32_t i = line.end; i > line.begin; i--) {
    Glyph const& glyph = page_.At(lines_.glyphs[i - 1]);
    if (glyph.kind == CharacterKind::Blank) continue;
    float const gap = last ? last->start - glyph.end : 0;
    if (gap > kWordGap * line.size) return gap > least && glyph.end > next.left;
    last = &glyph;
  }
  return false;
}

// Whether it is all that its line has: a number, or a mark such as "B-".
bool LineEnds::IsValue(Line const& line) const {
  constexpr size_t kLongestMark = 3;
  uint32_t const end = EndOfFirstWord(line);
  for (uint32_t i = end; i < line.end; i++) {
    if (page_.At(lines_.glyphs[i]).kind != CharacterKind::Blank) return false;
  }
  std::u16string const word = FirstWordOf(line);
  return word.size() <= kLongestMark || std::none_of(word.begin(), word.end(), IsLetter);
}

// Whether two lines and one above or below them are values of a table, in equal distances.
bool LineEnds::AreInColumnOfValues(std::vector<ReadLine> const& order, size_t place) const {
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
bool LineEnds::EndsParagraph(std::vector<ReadLine> const& order, size_t place) const {
  if (!place) return false;
  Line const &above = lines_.lines[order[place - 1].line], &line = lines_.lines[order[place].line],
             &next = lines_.lines[order[place + 1].line];
  float const step = above.base - line.base;
  return above.direction == line.direction && ShareWidth(above, line) && step > 0.8F * line.size &&
         line.base - next.base > 1.25F * step;
}

bool LineEnds::MayHaveRest(std::vector<ReadLine> const& order, size_t place, bool isWithinWord) const {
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

bool LineEnds::IsStretched(std::vector<ReadLine> const& order, size_t place) const {
  constexpr size_t kMost = 10;  // lines on each side
  Line const& line = lines_.lines[order[place].line];
  size_t const first = place - std::min(place, kMost), end = std::min(order.size(), place + kMost + 1);
  return std::any_of(order.begin() + first, order.begin() + end, [&](ReadLine const& read) {
    Line const& other = lines_.lines[read.line];
    return &other != &line && other.direction == line.direction &&
           std::abs(other.right - line.right) < 0.01F * line.size;
  });
}

// Behind two letters at least.
bool LineEnds::EndsWithHyphen(Line const& line) const {
  uint32_t end = line.end;
  while (end > line.begin && page_.At(lines_.glyphs[end - 1]).kind == CharacterKind::Blank) end--;
  if (end < line.begin + 3) return false;
  auto const lastOf = [&](uint32_t i) {
    std::u16string_view const text = page_.At(lines_.glyphs[i]).Text();
    return text.empty() ? u' ' : text.back();
  };
  char16_t const hyphen = lastOf(end - 1);
  return (hyphen == '-' || hyphen == kSoftHyphen) && IsLetter(lastOf(end - 2)) && IsLetter(lastOf(end - 3));
}

// Of two lines of one text: whether the second one begins in the middle of a sentence, or of a word.
bool LineEnds::MayGoOnFrom(Line const& line, Line const& next) const {
  if (next.direction != line.direction || !MeetInOneSize(line, next)) return false;
  std::u16string_view const start = next.begin < next.end ? page_.At(lines_.glyphs[next.begin]).Text() : u"";
  return !start.empty() && IsSmallLetter(CharacterAt(start, 0));
}

void LineEnds::PutLineNumbersFirst(std::vector<ReadLine>& order) const {
  size_t first = 0;  // of the lines that broken words join
  for (size_t i = 0; i + 2 < order.size(); i++) {
    Line const &line = lines_.lines[order[i].line], &number = lines_.lines[order[i + 1].line],
               &next = lines_.lines[order[i + 2].line];
    bool const isBeside = !order[i + 1].endsRow && number.right < std::min(line.left, next.left);
    if (isBeside && EndsWithHyphen(line) && MayGoOnFrom(line, next) && IsValue(number) &&
        IsDigit(FirstWordOf(number)[0])) {
      std::rotate(order.begin() + first++, order.begin() + i + 1, order.begin() + i + 2);
      order[++i].endsRegion = false;
    } else {
      first = i + 1;
    }
  }
}

void LineEnds::PutBrokenWordsTogether(std::vector<ReadLine>& order) const {
  constexpr size_t kFarthest = 50;  // lines
  for (size_t i = 0; i + 2 < order.size(); i++) {
    Line const& line = lines_.lines[order[i].line];
    if (!(order[i].endsRegion || EndsParagraph(order, i)) || !EndsWithHyphen(line) ||
        MayGoOnFrom(line, lines_.lines[order[i + 1].line]))
      continue;
    size_t const last = std::min(i + kFarthest, order.size() - 1);
    for (size_t next = i + 2; next <= last; next++) {
      Line const& other = lines_.lines[order[next].line];
      bool const isColumn = other.left > line.left && other.base > line.base,
                 isBelow = std::abs(other.left - line.left) < 0.5F * line.size && other.base < line.base;  // a table
      if (!(order[next - 1].endsRegion && (isColumn || isBelow)) || !MayGoOnFrom(line, other) ||
          IsAddress(FirstWordOf(other)))
        continue;
      size_t end = next;
      while (end + 1 < order.size() && !order[end].endsRegion) end++;
      std::rotate(order.begin() + i + 1, order.begin() + next, order.begin() + end + 1);
      break;
    }
  }
}

bool LineEnds::Bends(Line const& line, Line const& next) const {
  constexpr double kMostTurn = 0.5;  // as a cosine: 60 degrees
  constexpr float kApart = 0.2F;     // ems
  uint32_t const last = lines_.glyphs[line.end - 1], first = lines_.glyphs[next.begin];
  if (first != last + 1 || line.owner != next.owner) return false;
  if (line.direction == next.direction) {
    return line.end == line.begin + 1 && next.end == next.begin + 1 && RunsDown(page_.At(last), page_.At(first));
  }
  if (std::abs(next.size - line.size) > 0.1F * line.size) return false;
  Direction const &from = page_.directions[line.direction], &to = page_.directions[next.direction];
  if (from.along.x * to.along.x + from.along.y * to.along.y < kMostTurn) return false;
  Point const gap =
      to.At(page_.At(first).start, page_.At(first).base) - from.At(page_.At(last).end, page_.At(last).base);
  return std::hypot(gap.x, gap.y) < kApart * line.size;
}

void LineEnds::PutCurvesTogether(std::vector<ReadLine>& order) const {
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
