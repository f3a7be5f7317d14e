#include "engine/words/wrapped_cells.h"

#include <iterator>

#include "engine/base/letters.h"

namespace {

constexpr std::ptrdiff_t kMostInColumn = 300;  // lines, to others in it

}  // namespace

void WrappedCells::Move(std::vector<uint32_t>& lines, std::unordered_set<uint32_t> const& moved,
                        LinesBeside const& before, LinesBeside const& behind) {
  std::vector<uint32_t> ordered;
  auto const add = [&](LinesBeside const& beside, uint32_t line) {
    auto const found = beside.find(line);
    if (found != beside.end()) ordered.insert(ordered.end(), found->second.begin(), found->second.end());
  };
  for (uint32_t const line : lines) {
    add(before, line);
    if (!moved.count(line)) ordered.push_back(line);
    add(behind, line);
  }
  lines = std::move(ordered);
}

// Lines below each other that are as close as the first two.
WrappedCells::CellLines WrappedCells::CellAt(Place begin, Place end) const {
  CellLines cell{begin, begin + 1, At(*begin), At(*begin).base};
  float const near = 0.05F * cell.box.size;
  float least = kFarthestStep * cell.box.size;
  for (; cell.end != end; ++cell.end) {
    Line const &last = At(*std::prev(cell.end)), &line = At(*cell.end);
    float const step = last.base - line.base;
    bool const isLike = std::abs(line.size - last.size) < near && line.owner == last.owner && AreAligned(line, last);
    if (!isLike || step < 0.7F * line.size || step > least + near) break;
    if (cell.Count() > 1 && step < least - near) {
      --cell.end;
      break;
    }
    least = step;
  }
  for (Place line = begin; line != cell.end; ++line) {
    cell.box.left = std::min(cell.box.left, At(*line).left);
    cell.box.right = std::max(cell.box.right, At(*line).right);
  }
  cell.bottom = At(*std::prev(cell.end)).base;
  return cell;
}

// ---- Those of spreadsheets ------------------------------------------------------------------------------------------

std::vector<WrappedCells::Drawn>::const_iterator WrappedCells::FirstBelow(Sheet const& sheet, float base) const {
  return std::partition_point(sheet.byHeight.begin(), sheet.byHeight.end(),
                              [&](Drawn const& other) { return At(other.line).base > base; });
}

// Which is drawn first.
bool WrappedCells::IsFooter(Sheet const& sheet, uint32_t line) const {
  return At(line).base < At(sheet.byHeight.back().line).base + 0.03F * At(line).size;
}

// What was drawn before a cell, beside it; or else the next row, before which it stands.
WrappedCells::Row WrappedCells::RowOf(CellLines const& cell, Sheet const& sheet) const {
  auto const isEarlier = [&](Drawn const& other) {
    return other.place < cell.begin - sheet.lines.begin() && !sheet.wrapped.count(other.line);
  };
  auto const first = FirstBelow(sheet, cell.box.base + 0.4F * cell.box.size),
             last = FirstBelow(sheet, cell.bottom - 0.4F * cell.box.size);
  Row row;
  if (last - first > kMostInRow) return row;
  std::copy_if(first, last, std::back_inserter(row.drawn), isEarlier);
  row.isNext = row.drawn.empty();
  if (row.isNext) {
    auto const lowest = last + std::min(kMostInColumn, sheet.byHeight.end() - last),
               next = std::find_if(last, lowest, isEarlier);
    if (next == lowest || IsFooter(sheet, next->line)) return row;
    auto const end = FirstBelow(sheet, At(next->line).base - 0.03F * cell.box.size);
    std::copy_if(next, end, std::back_inserter(row.drawn), isEarlier);
  }
  std::sort(row.drawn.begin(), row.drawn.end(), [](Drawn const& a, Drawn const& b) { return a.place < b.place; });
  return row;
}

// Whether all of its row stands level with the first, middle or last line of a cell, and was drawn at once, between
// others above and below.
bool WrappedCells::IsLevelWith(CellLines const& cell, Row const& row, Sheet const& sheet) const {
  Line const& line = At(row.drawn[0].line);
  float const near = 0.03F * cell.box.size, base = line.base, top = cell.box.base, bottom = cell.bottom,
              step = top - At(cell.begin[1]).base;
  bool const isMiddle = std::abs(2 * base - top - bottom) / 2 < near,
             isLevel = isMiddle || std::min(std::abs(base - top), std::abs(base - bottom)) < near;
  auto const isOfCell = [&](uint32_t other) {  // the middle of which is level, too
    return isMiddle && AreAligned(At(other), line) && std::abs(At(other).base - base) < 1.2F * step;
  };
  auto const isBeside = [&](Drawn const& drawn) {
    Line const& other = At(drawn.line);
    return (other.right <= cell.box.left || other.left >= cell.box.right) &&
           std::abs(other.size - cell.box.size) < near && std::abs(other.base - base) < near && !other.owner;
  };
  Place const from = sheet.lines.begin() + row.drawn[0].place, to = sheet.lines.begin() + row.drawn.back().place + 1;
  auto const isAbove = [&](uint32_t other) {
    return IsFooter(sheet, other) || (At(other).base > base + near && !isOfCell(other));
  };
  auto const isBelow = [&](uint32_t other) {
    return sheet.wrapped.count(other) || (At(other).base < base - near && !isOfCell(other));
  };
  return isLevel && to - from == static_cast<std::ptrdiff_t>(row.drawn.size()) &&
         (from == sheet.lines.begin() || isAbove(*std::prev(from))) && (to == cell.begin || isBelow(*to)) &&
         std::all_of(row.drawn.begin(), row.drawn.end(), isBeside);
}

// Whether others that were drawn before it stand above or below it.
bool WrappedCells::IsInColumn(CellLines const& cell, Sheet const& sheet) const {
  auto const first = FirstBelow(sheet, cell.box.base + 0.4F * cell.box.size),
             last = FirstBelow(sheet, cell.bottom - 0.4F * cell.box.size);
  auto const isAligned = [&](Drawn const& other) {
    return other.place < cell.begin - sheet.lines.begin() && AreAligned(At(other.line), cell.box);
  };
  return std::any_of(first - std::min(kMostInColumn, first - sheet.byHeight.begin()), first, isAligned) ||
         std::any_of(last, last + std::min(kMostInColumn, sheet.byHeight.end() - last), isAligned);
}

// Cells of several lines that were drawn behind their row, and those of rows that have no others.
std::vector<WrappedCells::Wrapped> WrappedCells::FindWrappedCells(std::vector<uint32_t> const& lines) const {
  Sheet sheet{lines, {}, {}};
  for (uint32_t const line : lines)
    sheet.byHeight.push_back({line, static_cast<std::ptrdiff_t>(sheet.byHeight.size())});
  std::stable_sort(sheet.byHeight.begin(), sheet.byHeight.end(),
                   [&](Drawn const& a, Drawn const& b) { return At(a.line).base > At(b.line).base; });
  std::vector<Wrapped> found;
  for (Place begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    CellLines const cell = CellAt(begin, lines.end());
    end = cell.end;
    if (cell.Count() < 2 || cell.box.owner) continue;
    Row const row = RowOf(cell, sheet);
    if (row.drawn.empty() || (!row.isNext && !IsLevelWith(cell, row, sheet))) continue;
    auto const behind = std::find_if(row.drawn.begin(), row.drawn.end(), [&](Drawn const& other) {
      return row.isNext || IsReadBehind(At(other.line), cell.box);
    });
    bool const isBefore = behind != row.drawn.end();
    // Rows may also be drawn one by one, with their names at the end.
    bool const endsRow = !row.isNext && behind == row.drawn.begin() && end != lines.end() &&
                         At(*end).base < cell.bottom - 0.03F * cell.box.size;
    if (lines.begin() + row.drawn.back().place + 1 == begin && (!isBefore || endsRow)) continue;
    found.push_back({cell, isBefore ? behind->line : row.drawn.back().line, isBefore, IsInColumn(cell, sheet),
                     row.isNext ? 0 : row.drawn.size()});
    sheet.wrapped.insert(begin, end);
  }
  return found;
}

// Whether the cells up to `end` are a sheet, drawn row by row from one upper edge, and from there again since the first
// one of these: two of its rows have a cell in the column of one of these, and one in another column.
bool WrappedCells::AreInSheet(std::vector<Wrapped>::const_iterator first, std::vector<Wrapped>::const_iterator last,
                              Place end, std::vector<uint32_t> const& lines) const {
  std::vector<Line> cells;
  for (Place place = first->begin - std::min(kMostInColumn, first->begin - lines.begin()); place != end;) {
    CellLines const cell = CellAt(place, place < first->begin ? first->begin : end);
    bool const isAbove = !cells.empty() && cell.bottom > cells.back().base + 0.5F * cell.box.size;
    if (isAbove && place > first->begin) return false;
    if (isAbove && place < first->begin) cells.clear();
    if (CountIn(cell.box, IsLetter) + CountIn(cell.box, IsDigit) > 0) cells.push_back(cell.box);  // no bullet
    place = cell.end;
  }
  return std::any_of(first, first + std::min(last - first, kMostInRow), [&](Wrapped const& wrapped) {
    std::vector<Line> beside;
    for (size_t i = 1; i < cells.size(); i++) {
      Line const &left = cells[i - 1], &right = cells[i];
      if (!IsLevelBehind(right, left)) continue;
      if (AreAligned(left, wrapped.box)) beside.push_back(right);
      if (AreAligned(right, wrapped.box)) beside.push_back(left);
    }
    return std::adjacent_find(beside.begin(), beside.end(), AreAligned) != beside.end();
  });
}

// Spreadsheets draw the cells of a single line row by row, and then those of several lines. Puts each of these into its
// row. Nothing but a footer is drawn behind them, and the last row before them, while a column of text goes on.
void WrappedCells::PutWrappedCellsIntoRows(std::vector<uint32_t>& lines) {
  constexpr float kFooter = 1.8F;  // ems, down to it
  std::vector<Wrapped> const found = FindWrappedCells(lines);
  Moves moves;
  for (auto first = found.begin(), last = first; first != found.end(); first = last) {
    float lowest = first->box.base;
    size_t others = 0;
    do {
      others += last->others;
      lowest = std::min(lowest, last->bottom);
      ++last;
    } while (last != found.end() && last->begin == std::prev(last)->end);
    Place const end = std::prev(last)->end;
    // Rows that have no others are drawn in their places, behind the last one that has.
    Place rest = end;
    while (rest != lines.end() && rest - end < kMostInColumn) {
      CellLines const cell = CellAt(rest, lines.end());
      if (cell.Count() < 2) break;
      rest = cell.end;
    }
    auto const goesOn = [&](Place next) {
      return next != lines.end() && !At(*next).owner && At(*next).base > lowest - kFooter * first->box.size;
    };
    Line const& before = At(first->begin == lines.begin() ? *first->begin : *std::prev(first->begin));
    bool const isText = before.base > first->box.base + first->box.size && AreAligned(before, first->box);
    bool const isSheet =
        (others > 1 && !goesOn(end)) || (others > 0 && !goesOn(rest) && AreInSheet(first, last, rest, lines));
    if (isText || !isSheet) continue;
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

// ---- Those of other programs ----------------------------------------------------------------------------------------

std::u16string WrappedCells::TextOf(Line const& line) const {
  std::u16string text;
  float end = HUGE_VALF;  // of the letter before
  for (uint32_t i = line.begin; i < line.end; i++) {
    Glyph const& glyph = page_.glyphs[lines_.glyphs[i]];
    if (glyph.kind == CharacterKind::Blank) continue;
    if (glyph.start - end > kWordGap * line.size) text += u' ';
    text += glyph.Text();
    end = glyph.end;
  }
  return text;
}

// Whether it is a single number, such as "-1 234.56 €", unlike a date or a telephone number.
bool WrappedCells::IsAmount(Line const& line) const {
  constexpr std::u16string_view kBetweenThousands = u" .,'\u2019";
  std::u16string const text = TextOf(line);
  size_t const first = std::find_if(text.begin(), text.end(), IsDigit) - text.begin();
  size_t const last = text.rend() - std::find_if(text.rbegin(), text.rend(), IsDigit);
  bool const isPlus = first > 0 && text[first - 1] == u'+';  // before the code of a country, which a blank follows
  for (size_t i = first, begin = first; i < last; i++) {
    if (IsDigit(text[i])) continue;
    size_t const next = std::find_if_not(text.begin() + i + 1, text.begin() + last, IsDigit) - text.begin();
    bool const areThousands =
        next - i == 4 && i - begin <= 3 && kBetweenThousands.find(text[i]) != text.npos && !(isPlus && text[i] == u' ');
    bool const isFraction = next == last && (text[i] == u'.' || text[i] == u',');
    if (!areThousands && !isFraction) return false;
    begin = i + 1;
  }
  return first < last || !CountIn(line, IsLetter);
}

// Cells that were drawn one after the other, each behind the last one.
std::vector<WrappedCells::CellLines> WrappedCells::RowAt(Place begin, Place end) const {
  std::vector<CellLines> row{CellAt(begin, end)};
  float const near = 0.5F * row[0].box.size;
  float top = row[0].box.base, bottom = row[0].bottom;
  while (row.back().end != end) {
    CellLines const cell = CellAt(row.back().end, end);
    bool const isLevel = cell.box.base > bottom - near && cell.bottom < top + near;
    if (!isLevel || cell.box.left < row.back().box.right || cell.box.owner) break;
    row.push_back(cell);
    top = std::max(top, cell.box.base);
    bottom = std::min(bottom, cell.bottom);
  }
  return row;
}

// Tables are mostly drawn cell by cell, as they are read. Notes cells of several lines where two rows or more have
// some: a date or telephone number in these has no name on its line. Amounts may have one: some programs draw two
// names, and then their amounts.
void WrappedCells::NoteWrappedCells(std::vector<uint32_t> const& lines) {
  constexpr size_t kFewestRows = 2;
  constexpr std::ptrdiff_t kMostLines = 4;  // of a cell; others are lists
  auto const isAmount = [&](uint32_t line) { return IsAmount(At(line)); };
  std::vector<uint32_t> wrapped;
  size_t rows = 0;
  auto const endTable = [&] {
    if (rows >= kFewestRows) wrapped_.insert(wrapped.begin(), wrapped.end());
    wrapped.clear();
    rows = 0;
  };
  float lowest = HUGE_VALF;  // of the row before
  for (Place begin = lines.begin(); begin != lines.end();) {
    std::vector<CellLines> const row = RowAt(begin, lines.end());
    begin = row.back().end;
    float top = -HUGE_VALF, bottom = HUGE_VALF;
    std::ptrdiff_t most = 0;
    for (CellLines const& cell : row) {
      top = std::max(top, cell.box.base);
      bottom = std::min(bottom, cell.bottom);
      most = std::max(most, cell.Count());
    }
    if (top > lowest - 0.5F * row[0].box.size) endTable();
    lowest = bottom;
    if (row.size() < 2 || most < 2) continue;
    rows++;
    for (CellLines const& cell : row) {
      bool const isText =
          cell.Count() > 1 && cell.Count() <= kMostLines && !std::all_of(cell.begin, cell.end, isAmount);
      if (isText) wrapped.insert(wrapped.end(), cell.begin, cell.end);
    }
  }
  endTable();
}
