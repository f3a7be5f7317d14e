#include "engine/words/later_text.h"

#include <iterator>
#include <set>

#include "engine/base/letters.h"

namespace {

constexpr std::ptrdiff_t kMostInRow = 300;     // real ones have far less
constexpr std::ptrdiff_t kMostInColumn = 300;  // lines, to others in it

void Append(std::vector<uint32_t>& lines, std::vector<uint32_t> const& others) {
  lines.insert(lines.end(), others.begin(), others.end());
}

}  // namespace

void LaterText::Move(std::vector<uint32_t>& lines, std::unordered_set<uint32_t> const& moved, LinesBeside const& before,
                     LinesBeside const& behind) {
  std::vector<uint32_t> ordered;
  auto const add = [&](LinesBeside const& beside, uint32_t line) {
    auto const found = beside.find(line);
    if (found != beside.end()) Append(ordered, found->second);
  };
  for (uint32_t const line : lines) {
    add(before, line);
    if (!moved.count(line)) ordered.push_back(line);
    add(behind, line);
  }
  lines = std::move(ordered);
}

// ---- Cells ----------------------------------------------------------------------------------------------------------

// Lines below each other that are as close as the first two.
LaterText::Place LaterText::EndOfCell(Place begin, Place end) const {
  float const near = 0.05F * At(*begin).size;
  float least = kFarthestStep * At(*begin).size;
  Place next = begin + 1;
  for (; next != end; ++next) {
    Line const &last = At(*std::prev(next)), &line = At(*next);
    float const step = last.base - line.base;
    bool const isLike = std::abs(line.size - last.size) < near && line.owner == last.owner && AreAligned(line, last);
    if (!isLike || step < 0.7F * line.size || step > least + near) break;
    if (next > begin + 1 && step < least - near) return std::prev(next);
    least = step;
  }
  return next;
}

// Cells of several lines that were drawn behind their row, where all others stand level with their first, middle or
// last line; and those of rows that have no others.
std::vector<LaterText::Wrapped> LaterText::FindWrappedCells(std::vector<uint32_t> const& lines) const {
  struct Drawn {
    uint32_t line;
    std::ptrdiff_t place;
  };
  std::vector<Drawn> byHeight;
  for (uint32_t const line : lines) byHeight.push_back({line, static_cast<std::ptrdiff_t>(byHeight.size())});
  std::stable_sort(byHeight.begin(), byHeight.end(),
                   [&](Drawn const& a, Drawn const& b) { return At(a.line).base > At(b.line).base; });
  auto const firstBelow = [&](float base) {
    return std::partition_point(byHeight.begin(), byHeight.end(),
                                [&](Drawn const& other) { return At(other.line).base > base; });
  };
  auto const isFooter = [&](uint32_t line) {  // which is drawn first
    return At(line).base < At(byHeight.back().line).base + 0.03F * At(line).size;
  };
  std::vector<Wrapped> found;
  std::unordered_set<uint32_t> wrapped;  // lines of these
  for (Place begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    end = EndOfCell(begin, lines.end());
    if (end - begin < 2 || At(*begin).owner) continue;
    Line cell = At(*begin);
    for (Place line = begin; line != end; ++line) {
      cell.left = std::min(cell.left, At(*line).left);
      cell.right = std::max(cell.right, At(*line).right);
    }
    float const near = 0.03F * cell.size, top = cell.base, bottom = At(*std::prev(end)).base;
    std::ptrdiff_t const drawn = begin - lines.begin();
    auto const isEarlier = [&](Drawn const& other) { return other.place < drawn && !wrapped.count(other.line); };
    auto const first = firstBelow(top + 0.4F * cell.size), last = firstBelow(bottom - 0.4F * cell.size),
               highest = first - std::min(kMostInColumn, first - byHeight.begin()),
               lowest = last + std::min(kMostInColumn, byHeight.end() - last);
    if (last - first > kMostInRow) continue;
    std::vector<Drawn> row;
    std::copy_if(first, last, std::back_inserter(row), isEarlier);
    bool const isAlone = row.empty();
    if (isAlone) {  // it stands before the next row
      auto const next = std::find_if(last, lowest, isEarlier);
      if (next == lowest) continue;
      std::copy_if(next, firstBelow(At(next->line).base - near), std::back_inserter(row), isEarlier);
    }
    std::sort(row.begin(), row.end(), [](Drawn const& a, Drawn const& b) { return a.place < b.place; });
    float const base = At(row[0].line).base;
    auto const isBeside = [&](Drawn const& other) {
      Line const& line = At(other.line);
      return (line.right <= cell.left || line.left >= cell.right) && std::abs(line.size - cell.size) < near &&
             std::abs(line.base - base) < near && !line.owner;
    };
    bool const isMiddle = std::abs(2 * base - top - bottom) / 2 < near,
               isLevel = isMiddle || std::min(std::abs(base - top), std::abs(base - bottom)) < near;
    float const step = top - At(begin[1]).base;
    auto const isOfCell = [&](uint32_t line) {  // the middle of which is level, too
      return isMiddle && AreAligned(At(line), At(row[0].line)) && std::abs(At(line).base - base) < 1.2F * step;
    };
    // The row was drawn at once, between others above and below.
    auto const from = lines.begin() + row[0].place, to = lines.begin() + row.back().place + 1;
    bool const isRow = to - from == static_cast<std::ptrdiff_t>(row.size()) &&
                       (from == lines.begin() || isFooter(*std::prev(from)) ||
                        (At(*std::prev(from)).base > base + near && !isOfCell(*std::prev(from)))) &&
                       (to == begin || wrapped.count(*to) || (At(*to).base < base - near && !isOfCell(*to)));
    if (!isAlone && (!isLevel || !isRow || !std::all_of(row.begin(), row.end(), isBeside))) continue;

    auto const behind = isAlone ? row.begin() : std::find_if(row.begin(), row.end(), [&](Drawn const& other) {
      return IsReadBehind(At(other.line), cell);
    });
    bool const isBefore = behind != row.end();
    // Rows may also be drawn one by one, with their names at the end.
    bool const endsRow = !isAlone && behind == row.begin() && end != lines.end() && At(*end).base < bottom - near;
    if (to == begin && (!isBefore || endsRow)) continue;
    auto const isAligned = [&](Drawn const& other) { return other.place < drawn && AreAligned(At(other.line), cell); };
    bool const isInColumn = std::any_of(highest, first, isAligned) || std::any_of(last, lowest, isAligned);
    found.push_back(
        {begin, end, cell, isBefore ? behind->line : row.back().line, isBefore, isInColumn, isAlone ? 0 : row.size()});
    wrapped.insert(begin, end);
  }
  return found;
}

// Spreadsheets draw the cells of a single line row by row, and then those of several lines. Puts each of these into its
// row. Nothing but a footer is drawn behind them.
void LaterText::PutWrappedCellsIntoRows(std::vector<uint32_t>& lines) {
  constexpr float kFooter = 1.8F;  // ems, down to it
  std::vector<Wrapped> const found = FindWrappedCells(lines);
  Moves moves;
  for (auto first = found.begin(), last = first; first != found.end(); first = last) {
    float lowest = first->box.base;
    size_t others = 0;
    do {
      others += last->others;
      lowest = std::min(lowest, At(*std::prev(last->end)).base);
      ++last;
    } while (last != found.end() && last->begin == std::prev(last)->end);
    Place const end = std::prev(last)->end;
    bool const goesOn = end != lines.end() && !At(*end).owner && At(*end).base > lowest - kFooter * first->box.size;
    if (goesOn || others < 2) continue;
    for (auto cell = first; cell != last; ++cell) {
      auto const from = cell - std::min(cell - first, kMostInColumn), to = cell + std::min(last - cell, kMostInColumn);
      bool const isInColumn = cell->isInColumn || std::any_of(from, to, [&](Wrapped const& other) {
                                return &other != &*cell && AreAligned(other.box, cell->box);
                              });
      if (!isInColumn) continue;
      std::vector<uint32_t>& room = (cell->isBefore ? moves.before : moves.behind)[cell->neighbour];
      room.insert(room.end(), cell->begin, cell->end);
      moves.moved.insert(cell->begin, cell->end);
      inOwn_.insert(*cell->begin);
      withLast_.insert(cell->begin + 1, cell->end);
    }
  }
  if (moves.moved.empty()) return;
  wrapped_.insert(moves.moved.begin(), moves.moved.end());
  inRows_.insert(moves.moved.begin(), moves.moved.end());
  Move(lines, moves.moved, moves.before, moves.behind);
}

// Spreadsheets draw the plain cells of a page row by row, and then those in two scripts, such as "打印机 LaserJet".
void LaterText::PutLaterCellsIntoRows(std::vector<uint32_t>& lines) {
  auto const isAbove = [&](uint32_t line, uint32_t next) {
    return At(next).base > At(line).base + 0.3F * At(line).size || At(next).owner;
  };
  auto const endOfRows = [&](Place begin) {  // which go down the page
    Place const last = std::adjacent_find(begin, lines.cend(), isAbove);
    return last == lines.end() ? last : last + 1;
  };
  Moves moves;
  Place first = lines.begin();
  for (Place later = endOfRows(first), end; later != lines.end(); later = end) {
    end = endOfRows(later);
    if (!FindRoomForCells(first, later, end, moves)) first = later;
  }
  if (moves.moved.empty()) return;
  inRows_.insert(moves.moved.begin(), moves.moved.end());
  laterCells_ = moves.moved;
  Move(lines, moves.moved, moves.before, moves.behind);
}

// Spreadsheets draw each cell as it is read: from left to right, the first letter stands at its beginning, or the last
// one at its end.
bool LaterText::RunsFromLeft(uint32_t line) const {
  if (!laterCells_.count(line)) return false;
  auto const begin = lines_.glyphs.begin() + At(line).begin, end = lines_.glyphs.begin() + At(line).end;
  return *begin == At(line).drawn || std::max_element(begin, end) == end - 1;
}

// Whether the later lines stand beside those of the rows before, and in most of these between others. On pages that are
// read from the left, PutNumbersBehindNames finds names that stand before their amounts.
bool LaterText::FindRoomForCells(Place first, Place later, Place end, Moves& moves) const {
  struct Row {
    Place begin, end;
  };
  std::vector<Row> rows;  // for each later line the one that it is level with
  for (Place line = later, row = first; line != end; ++line) {
    float const base = At(*line).base, near = 0.4F * At(*line).size;
    row = std::find_if(row, later, [&](uint32_t other) { return At(other).base < base + near; });
    rows.push_back({row, std::find_if(row, later, [&](uint32_t other) { return At(other).base < base - near; })});
    if (rows.back().end - row > kMostInRow) return false;
  }
  auto const isLone = [&](size_t i) { return rows[i].begin == rows[i].end; };
  auto const isAlone = [&](size_t i) {  // on its line
    bool const isBehind = i > 0 && AreLevel(At(later[i]), later[i - 1]);
    return isLone(i) && !isBehind && (i + 1 == rows.size() || !AreLevel(At(later[i]), later[i + 1]));
  };
  auto const step = [&](size_t i) {  // from the line above, in one column
    if (i == 0 || i == rows.size()) return HUGE_VALF;
    Line const &above = At(later[i - 1]), &line = At(later[i]);
    bool const isBelow = line.left < above.right && line.right > above.left;
    return isBelow && above.base - line.base < kFarthestStep * line.size ? above.base - line.base : HUGE_VALF;
  };
  auto const isOfSameCell = [&](size_t i) {
    return (isAlone(i - 1) && step(i) <= step(i - 1)) || (isAlone(i) && step(i) < step(i + 1));
  };

  Moves found;
  std::set<Place> level, between;
  for (size_t i = 0, next; i < rows.size(); i = next) {
    for (next = i + 1; next < rows.size() && step(next) < HUGE_VALF && isOfSameCell(next);) next++;
    size_t place = i;
    while (place < next && isLone(place)) place++;
    if (place == next) continue;  // a heading, or a note
    Line const& cell = At(later[place]);
    Row const& row = rows[place];
    bool const isBeside = std::all_of(row.begin, row.end, [&](uint32_t other) {
      bool const isLike = std::max(At(other).size, cell.size) < 1.3F * std::min(At(other).size, cell.size);
      return isLike && (At(other).right <= cell.left || At(other).left >= cell.right);
    });
    level.insert(row.begin);
    if (!isBeside) continue;
    Place const behind =
        std::find_if(row.begin, row.end, [&](uint32_t other) { return IsReadBehind(At(other), cell); });
    std::vector<uint32_t>& room = behind == row.end ? found.behind[*std::prev(behind)] : found.before[*behind];
    room.insert(room.end(), later + i, later + next);
    found.moved.insert(later + i, later + next);
    bool const isNameOfNumber = isRightToLeft_ && behind != row.end && IsNumber(At(*behind));
    if ((behind != row.begin || isNameOfNumber) && behind != row.end) between.insert(row.begin);
  }
  constexpr size_t kFewest = 2;
  std::vector<uint32_t> cells(found.moved.begin(), found.moved.end());
  bool const areMost = between.size() * 2 >= level.size() && cells.size() * 2 > rows.size();
  if (between.size() < kFewest || !areMost || (!isRightToLeft_ && IsRunningText(cells))) return false;
  moves.moved.merge(found.moved);
  for (auto const& [line, cells] : found.before) Append(moves.before[line], cells);
  for (auto const& [line, cells] : found.behind) Append(moves.behind[line], cells);
  return true;
}

// ---- Marks of lists -------------------------------------------------------------------------------------------------

// Some programs draw the text of a page first, and then the numbers and bullets of all lists in it.
void LaterText::PutMarksBeforeItems(std::vector<uint32_t>& lines) {
  constexpr float kFarthest = 4;  // ems, from a mark to its item
  constexpr size_t kFewest = 2;
  std::vector<uint32_t> marks;
  for (size_t i = 0; i < lines.size(); i++) {
    Line const& line = At(lines[i]);
    // A fraction may stand beside it, and dashes are parts of formulas.
    auto const isBeside = [&](Line const& next, Line const& last) {
      float const gap = isRightToLeft_ ? last.left - next.right : next.left - last.right;
      return gap >= 0 && gap < kFarthest * line.size && std::abs(next.base - last.base) < line.size;
    };
    bool const isBefore = i + 1 < lines.size() && isBeside(At(lines[i + 1]), line),
               isBehind = i > 0 && isBeside(line, At(lines[i - 1]));
    if (!isBefore && !isBehind && !line.owner && IsMarkOfList(line)) marks.push_back(lines[i]);
  }
  if (marks.size() < kFewest) return;
  std::vector<uint32_t> byHeight = lines;
  std::stable_sort(byHeight.begin(), byHeight.end(), [&](uint32_t a, uint32_t b) { return At(a).base > At(b).base; });
  Moves moves;
  for (uint32_t const mark : marks) {
    Line const& line = At(mark);
    auto other = std::partition_point(byHeight.begin(), byHeight.end(), [&](uint32_t number) {
      return At(number).base > line.base && !AreLevel(line, number);
    });
    float nearest = kFarthest * line.size;
    uint32_t item = mark;
    auto const last = byHeight.end() - other < kMostInRow ? byHeight.end() : other + kMostInRow;
    for (; other != last && AreLevel(line, *other); ++other) {
      if (!IsReadBehind(At(*other), line) || At(*other).owner) continue;
      float const gap = isRightToLeft_ ? line.left - At(*other).right : At(*other).left - line.right;
      if (gap < nearest) nearest = gap, item = *other;
    }
    if (item == mark) continue;
    moves.before[item].push_back(mark);
    moves.moved.insert(mark);
  }
  if (moves.moved.empty()) return;
  inRows_.insert(moves.moved.begin(), moves.moved.end());
  Move(lines, moves.moved, moves.before, moves.behind);
}

// Whether it is nothing but a bullet, or a number or letter such as "1.", "2.1." "b)" or "iv.". "(1)" is mostly the
// number of a formula.
bool LaterText::IsMarkOfList(Line const& line) const {
  constexpr size_t kLongest = 6;
  std::u16string text;
  for (uint32_t i = line.begin; i < line.end && text.size() <= kLongest; i++) {
    Glyph const& glyph = page_.glyphs[lines_.glyphs[i]];
    if (glyph.kind != CharacterKind::Blank) text += glyph.Text();
  }
  if (text.size() == 1) return IsBullet(text[0]) && text[0] != u'\u2713' && text[0] != u'\u2714';  // answers
  if (text.size() < 2 || text.size() > kLongest || (text.back() != u'.' && text.back() != u')')) return false;
  std::u16string const name = text.substr(0, text.size() - 1);
  constexpr std::u16string_view kRoman = u"ivxlcIVXLC";
  auto const isOfNumber = [](char16_t unit) { return IsDigit(unit) || unit == u'.'; };
  return (name.size() == 1 && IsLetter(name[0])) || name.find_first_not_of(kRoman) == name.npos ||
         (IsDigit(name[0]) && std::all_of(name.begin(), name.end(), isOfNumber));
}
