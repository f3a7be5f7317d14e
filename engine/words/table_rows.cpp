#include "engine/words/table_rows.h"

#include <iterator>
#include <map>

#include "engine/base/letters.h"

namespace {

constexpr size_t kFewestRows = 2;      // of a table
constexpr size_t kLongestUnit = 3;     // letters, such as those of "EUR"
constexpr size_t kFewestInColumn = 5;  // of one that was drawn by itself
constexpr float kFarthestRow = 4.5F;   // ems, from one to the next

bool IsBelow(Line const& line, Line const& above) {
  return line.base < above.base - 0.3F * above.size && line.left < above.right && line.right > above.left;
}

bool IsLevel(Line const& line, Line const& other) { return std::abs(line.base - other.base) < 0.4F * line.size; }

// Whether it has a day and a year.
bool HasDate(std::u16string const& text) {
  bool hasDay = false, hasYear = false;
  for (size_t i = 0, begin = 0; i <= text.size(); i++) {
    if (i < text.size() && IsDigit(text[i])) continue;
    hasDay = hasDay || i - begin == 1 || i - begin == 2;
    hasYear = hasYear || (i - begin == 4 && (text[begin] == u'1' || text[begin] == u'2'));
    begin = i + 1;
  }
  return hasDay && hasYear;
}

// That of a currency stands before each amount, while "Tel." and "Fax" are the names of what is behind them.
std::u16string MarkBefore(std::u16string const& text) {
  constexpr std::u16string_view kBehind = u" .:\u00A0";
  size_t const length = std::find_if_not(text.begin(), text.end(), IsLetter) - text.begin();
  return length < text.size() && kBehind.find(text[length]) != kBehind.npos ? text.substr(0, length) : std::u16string();
}

}  // namespace

// Of those that stand behind a name. What was drawn side by side stays so.
template <class MayBe>
TableRows::Cells::const_iterator TableRows::EndOfNumbers(Cells const& level, MayBe mayBe) const {
  auto cell = level.begin();
  for (auto end = cell; cell != level.end(); cell = end) {
    do {
      ++end;
    } while (end != level.end() && end->drawn == std::prev(end)->drawn + 1);
    if (!AreNumbers(cell, end) || !std::all_of(cell, end, mayBe)) break;
  }
  return cell;
}

// Whether a part of a line begins with a number, and has words between numbers at most.
bool TableRows::AreNumbers(Cells::const_iterator begin, Cells::const_iterator end) const {
  return begin->isNumber && std::count_if(begin, end, [&](Cell const& cell) { return IsWord(cell); }) * 2 < end - begin;
}

bool TableRows::IsWord(Cell const& cell) const {
  return !cell.isNumber && CountIn(At(cell.line), IsLetter) > kLongestUnit;
}

// Some programs draw a table column by column: all dates, then what was bought, and the amounts. Puts its lines into
// the order of its rows; false when there is no such one.
bool TableRows::PutColumnsIntoRows(std::vector<uint32_t>& lines, Blocks const& blocks) {
  Cells const byHeight = CellsByHeight(blocks);
  LinesBeside tables;  // in the place of what was drawn first of each
  std::unordered_set<uint32_t> moved;
  for (Block const& amounts : blocks) {
    std::vector<Block const*> const columns = ColumnsBeside(amounts, byHeight);
    if (columns.empty()) continue;
    Cells table;
    for (Block const* const column : columns) {
      for (uint32_t i = column->begin; i < column->end; i++) table.push_back({inBlocks_[i], i, column, false});
    }
    // What was drawn in between, one by one.
    for (uint32_t i = amounts.begin; i < amounts.end; i++) {
      for (Cell const& cell : CellsLevelWith(At(inBlocks_[i]), columns[0]->left, byHeight)) {
        if (cell.block->end - cell.block->begin < kFewestInColumn && !cell.block->owner) table.push_back(cell);
      }
    }
    if (std::any_of(table.begin(), table.end(), [&](Cell const& cell) { return moved.count(cell.line); })) continue;
    std::sort(table.begin(), table.end(),
              [&](Cell const& a, Cell const& b) { return At(a.line).base > At(b.line).base; });
    for (auto row = table.begin(), end = row; row != table.end(); row = end) {
      float const lowest = At(row->line).base - 0.3F * At(row->line).size;
      end = std::find_if(row, table.end(), [&](Cell const& cell) { return At(cell.line).base < lowest; });
      std::sort(row, end, [&](Cell const& a, Cell const& b) { return At(a.line).left < At(b.line).left; });
    }
    auto const first =
        std::min_element(table.begin(), table.end(), [](Cell const& a, Cell const& b) { return a.drawn < b.drawn; });
    std::vector<uint32_t>& ordered = tables[first->line];
    for (Cell const& cell : table) {
      if (moved.insert(cell.line).second) ordered.push_back(cell.line);
    }
  }
  if (tables.empty()) return false;
  inRows_.insert(moved.begin(), moved.end());
  Move(lines, moved, tables, {});
  if (tables.size() > 1) ofColumns_ = std::move(moved);  // one may stand beside the other
  return true;
}

// From left to right, where they are a table: something stands before the names, and the amounts behind them.
std::vector<Block const*> TableRows::ColumnsBeside(Block const& amounts, Cells const& byHeight) const {
  size_t const count = amounts.end - amounts.begin;
  bool const isShort = count < kFewestInColumn;  // an address or bank account may stand beside the totals of a bill
  if (count <= kFewestRows || amounts.owner || !(isShort ? AreInOneColumn(amounts) : AreAmounts(amounts))) return {};
  std::unordered_map<Block const*, size_t> level;  // how many lines of a column stand beside an amount
  for (uint32_t i = amounts.begin; i < amounts.end; i++) {
    for (Cell const& cell : CellsLevelWith(At(inBlocks_[i]), -HUGE_VALF, byHeight)) level[cell.block]++;
  }
  std::vector<Block const*> columns;
  for (auto const& [block, lines] : level) {
    size_t const all = block->end - block->begin;
    bool const isBeside = isShort ? lines == count && lines == all : lines * 4 >= count * 3 && lines * 3 >= all;
    if ((!isShort && all < kFewestInColumn) || block->owner || !isBeside) continue;
    std::vector<uint32_t> text(inBlocks_.begin() + block->begin, inBlocks_.begin() + block->end);
    // Those of a letter belong to what is behind them, and not to the address before them.
    if (std::all_of(text.begin(), text.end(), [&](uint32_t line) { return IsLabel(At(line)); })) return {};
    if (AreAmounts(*block) || !IsRunningText(text)) columns.push_back(block);
  }
  std::sort(columns.begin(), columns.end(), [](Block const* a, Block const* b) { return a->left < b->left; });
  auto const isName = [&](Block const* block) { return !AreAmounts(*block); };
  // A long table may have been put into two halves beside each other.
  auto const middle = columns.begin() + static_cast<std::ptrdiff_t>(columns.size() / 2);
  auto const isSameKind = [&](Block const* one, Block const* other) { return isName(one) == isName(other); };
  if (std::any_of(columns.begin(), middle, isName) &&
      std::equal(columns.begin(), middle, middle, columns.end(), isSameKind)) {
    bool const isInFirst = std::find(columns.begin(), middle, &amounts) != middle;
    isInFirst ? columns.erase(middle, columns.end()) : columns.erase(columns.begin(), middle);
  }
  auto const firstName = std::find_if(columns.begin(), columns.end(), isName);
  auto const endOfNames = std::find_if_not(firstName, columns.end(), isName);
  bool const isNumbered = firstName != columns.begin();
  bool const areTable = (isNumbered || !isShort) && endOfNames - columns.begin() > 1 && endOfNames != columns.end() &&
                        std::none_of(endOfNames, columns.end(), isName);  // not two side by side
  return areTable ? columns : std::vector<Block const*>();
}

// Whether all are amounts that end below each other.
bool TableRows::AreInOneColumn(Block const& block) const {
  return std::all_of(inBlocks_.begin() + block.begin, inBlocks_.begin() + block.end, [&](uint32_t line) {
    return IsAmount(At(line)) && CountIn(At(line), IsDigit) > 0 &&
           std::abs(At(line).right - block.right) < 0.1F * block.size;
  });
}

bool TableRows::AreAmounts(Block const& block) const {
  auto const isAmount = [&](uint32_t line) {  // also one with its unit, such as "412.16 CR"
    return CountIn(At(line), IsDigit) > 0 && CountIn(At(line), IsLetter) <= kLongestUnit;
  };
  auto const amounts = std::count_if(inBlocks_.begin() + block.begin, inBlocks_.begin() + block.end, isAmount);
  return static_cast<size_t>(amounts) * 2 > block.end - block.begin;
}

// Some programs draw what stands behind labels, such as "Total:", before or after all of these. Puts it into the rows
// of the labels, which become a block; false when there is no such one. Without colons, it must have numbers; its lines
// may be farther from each other than those of a text, as in `wide`.
bool TableRows::PutValuesBehindLabels(std::vector<uint32_t>& lines, Blocks const& blocks, Blocks const& wide) {
  if (isRightToLeft_) return false;
  LinesBeside found;  // in the place of the first label
  std::unordered_set<uint32_t> moved;
  auto const take = [&](std::vector<uint32_t> const& labels, Cells const& byHeight) {
    std::vector<uint32_t> rows = WithValues(labels, byHeight);
    bool const isFree = std::none_of(rows.begin(), rows.end(), [&](uint32_t line) { return moved.count(line); });
    if (rows.empty() || !isFree) return;
    moved.insert(rows.begin(), rows.end());
    withLast_.insert(rows.begin() + 1, rows.end());
    found[labels[0]] = std::move(rows);
  };
  Cells byHeight;
  std::vector<uint32_t> labels;
  for (size_t i = 0; i <= lines.size(); i++) {
    bool const isLabel = i < lines.size() && IsLabel(At(lines[i]));
    if (!isLabel || (!labels.empty() && !IsBelow(At(lines[i]), At(labels.back())))) {
      if (labels.size() >= kFewestRows) {
        if (byHeight.empty()) byHeight = CellsByHeight(blocks);
        take(labels, byHeight);
      }
      labels.clear();
    }
    if (isLabel) labels.push_back(lines[i]);
  }
  Cells const wideByHeight = CellsByHeight(wide);
  for (Block const& block : wide) {
    if (block.end - block.begin <= kFewestRows || block.owner) continue;
    labels.assign(inBlocks_.begin() + block.begin, inBlocks_.begin() + block.end);
    if (AreNamesOfNumbers(labels, wideByHeight)) take(labels, wideByHeight);
  }
  if (found.empty()) return false;
  Move(lines, moved, found, {});
  return true;
}

// Labels and all that stands beside and between them, row by row; nothing when that is no single column of values.
std::vector<uint32_t> TableRows::WithValues(std::vector<uint32_t> const& labels, Cells const& byHeight) const {
  std::vector<uint32_t> values;
  std::unordered_map<std::u16string, std::vector<uint32_t>> others;  // behind the values, by their text
  std::unordered_set<Block const*> columns;
  size_t inColumns = 0;
  float left = HUGE_VALF, valuesLeft = HUGE_VALF, right = -HUGE_VALF;
  for (uint32_t const label : labels) {
    left = std::min(left, At(label).left);
    Cells const level = CellsBehind(At(label), byHeight);
    if (level.empty()) continue;
    Line const& value = At(level[0].line);
    if ((level.size() > 1 && level[1].isNumber) || IsLabel(value) ||
        (!values.empty() && !IsBelow(value, At(values.back()))))
      return {};
    values.push_back(level[0].line);
    for (size_t i = 1; i < level.size(); i++) others[GlyphsOf(At(level[i].line))].push_back(level[i].line);
    Block const& block = *level[0].block;
    if (columns.insert(&block).second) {
      if (level[0].drawn > block.begin) return {};  // the middle of a text
      inColumns += block.end - block.begin;
    }
    valuesLeft = std::min(valuesLeft, value.left);
    right = std::max(right, value.right);
  }
  bool const areMost = values.size() * 3 >= labels.size() * 2 && values.size() * 2 >= inColumns;
  if (values.size() < kFewestRows || !areMost) return {};
  if (!AreFewWords(values) && GoOn(values)) return {};  // a text beside a form
  for (auto const& [text, lines] : others) {
    if (lines.size() < kFewestRows) continue;  // "No" stands behind each "Yes"
    for (uint32_t const line : lines) right = std::max(right, At(line).right);
  }
  auto const top = [&](size_t label) { return At(labels[label]).base + 0.4F * At(labels[label]).size; };
  auto cell = std::partition_point(byHeight.begin(), byHeight.end(),
                                   [&](Cell const& other) { return At(other.line).base > top(0); });
  constexpr std::ptrdiff_t kMost = 1000;  // real pages have far less there
  auto const last = byHeight.end() - cell < kMost ? byHeight.end() : cell + kMost;
  std::vector<uint32_t> rows;
  for (size_t i = 0; i < labels.size(); i++) {
    rows.push_back(labels[i]);
    float const bottom = i + 1 < labels.size() ? top(i + 1) : 2 * At(labels[i]).base - top(i);
    for (; cell != last && At(cell->line).base > bottom; ++cell) {
      Line const& line = At(cell->line);
      if (line.right <= left || line.left >= right || cell->line == labels[i]) continue;
      if (line.left < valuesLeft || cell->block->owner) return {};
      rows.push_back(cell->line);
    }
  }
  return rows;
}

// Whether numbers, dates or amounts stand behind nearly all of them, one below the other with their ends, as no text
// does, nor "12 High Street" in a letterhead beside another address. Few names have a number themselves.
bool TableRows::AreNamesOfNumbers(std::vector<uint32_t>& names, Cells const& byHeight) const {
  auto const hasNumber = [&](uint32_t line) { return CountIn(At(line), IsDigit) > 0; };
  auto const numbers = std::count_if(names.begin(), names.end(), hasNumber);
  if (static_cast<size_t>(numbers) * 2 > names.size()) return false;
  size_t named = 0;
  std::unordered_set<std::u16string> marks;               // of what has numbers
  float right = 0, least = HUGE_VALF, most = -HUGE_VALF;  // where they end, and begin
  for (uint32_t const name : names) {
    Cells const level = CellsBehind(At(name), byHeight);
    if (level.size() != 1 || !hasNumber(level[0].line)) continue;
    Line const& value = At(level[0].line);
    if (most < least) right = value.right;
    if (std::abs(value.right - right) > 0.1F * value.size) return false;
    least = std::min(least, value.left);
    most = std::max(most, value.left);
    std::u16string const text = GlyphsOf(value);
    bool const isDate = HasDate(text);
    if (!isDate && CountIn(value, IsLetter) > std::max(kLongestUnit, CountIn(value, IsDigit) / 2)) continue;
    named++;
    std::u16string const mark = MarkBefore(text);
    if (!isDate && !mark.empty()) marks.insert(mark);
  }
  return marks.size() < 2 && named * 4 >= names.size() * 3 && most - least > At(names[0]).size && !IsRunningText(names);
}

std::u16string TableRows::GlyphsOf(Line const& line) const {
  std::u16string text;
  for (uint32_t i = line.begin; i < line.end; i++) text += page_.glyphs[lines_.glyphs[i]].Text();
  return text;
}

// Whether it ends with dots that lead to the number of a page.
bool TableRows::EndsWithDots(Line const& line) const {
  std::u16string const text = GlyphsOf(line);
  size_t const last = text.find_last_not_of(u" \u00A0");
  return last != text.npos && last > 1 && (text[last] == u'…' || text.compare(last - 1, 2, u"..") == 0);
}

// Whether it ends with a colon, and has none within a word, as addresses have that are broken there.
bool TableRows::IsLabel(Line const& line) const {
  auto const at = [&](uint32_t i) -> Glyph const& { return page_.glyphs[lines_.glyphs[i]]; };
  uint32_t end = line.end;
  while (end > line.begin && at(end - 1).kind == CharacterKind::Blank) end--;
  if (end == line.begin || at(end - 1).Text() != u":") return false;
  for (uint32_t i = line.begin; i + 1 < end; i++) {
    bool const goesOn = at(i + 1).kind != CharacterKind::Blank && at(i + 1).start < at(i).end + 0.1F * line.size;
    if (at(i).Text() == u":" && goesOn) return false;
  }
  return true;
}

// Some programs draw all names of a table first, and then its numbers, which mean nothing without them. Puts the lines
// into the order of other tables; false when there is no such one.
bool TableRows::PutNumbersBehindNames(std::vector<uint32_t>& lines, Blocks const& blocks) {
  Cells const byHeight = CellsByHeight(blocks);
  auto const numbers = std::count_if(byHeight.begin(), byHeight.end(), [](Cell const& cell) { return cell.isNumber; });
  if (static_cast<size_t>(numbers) < kFewestRows) return false;

  LinesBeside rows;  // the numbers behind each name
  std::unordered_set<uint32_t> inTables, moved;
  std::vector<Block> longestFirst = blocks;  // two names may stand beside a part of a longer table
  std::stable_partition(longestFirst.begin(), longestFirst.end(),
                        [](Block const& block) { return block.end - block.begin > kFewestRows; });
  for (Block const& block : longestFirst) {
    if (block.end - block.begin < kFewestRows || block.owner) continue;
    std::vector<uint32_t> names(inBlocks_.begin() + block.begin, inBlocks_.begin() + block.end);
    if (std::any_of(names.begin(), names.end(), [&](uint32_t name) { return inTables.count(name); })) continue;
    std::vector<std::vector<uint32_t>> const found = NumbersBehind(names, byHeight, inTables);
    if (found.empty() || IsRunningText(names) || IsCellOfRow(block, found)) continue;
    for (size_t i = 0; i < found.size(); i++) {
      moved.insert(found[i].begin(), found[i].end());
      inTables.insert(found[i].begin(), found[i].end());
      rows[inBlocks_[block.begin + i]] = found[i];
    }
    inTables.insert(names.begin(), names.end());
    inOwn_.insert(inBlocks_[block.begin]);
  }
  if (rows.empty()) return false;
  inRows_.insert(moved.begin(), moved.end());
  Move(lines, moved, {}, rows);
  return true;
}

// Whether a block has the few lines of a single cell, in a table that was drawn row by row: those numbers come right
// behind it, and so do those of another row above or below, which is farther away than the lines are from each other.
bool TableRows::IsCellOfRow(Block const& block, std::vector<std::vector<uint32_t>> const& numbers) const {
  constexpr uint32_t kMostLines = 3, kMostInRow = 30;
  if (block.end - block.begin > kMostLines) return false;
  Line const &first = At(inBlocks_[block.begin]), &last = At(inBlocks_[block.end - 1]);
  if (IsLabel(first) && IsLabel(last)) return false;
  if (page_.LookOf(page_.glyphs[lines_.glyphs[first.begin]]).isInvisible) return false;  // recognised in any order
  float const farther = 1.2F * (first.base - At(inBlocks_[block.begin + 1]).base), near = 0.5F * first.size;
  auto const isInRow = [&](uint32_t line) {
    return At(line).base < first.base + near && At(line).base > last.base - near;
  };
  auto const end = std::find_if_not(inBlocks_.begin() + block.end, inBlocks_.end(), isInRow);
  for (std::vector<uint32_t> const& row : numbers) {
    for (uint32_t const number : row) {
      if (std::find(inBlocks_.begin() + block.end, end, number) == end) return false;
    }
  }
  auto const isOtherRow = [&](auto place, auto behind) {  // and numbers up to there
    Line const& line = At(*place);
    float const step = std::max(line.base - first.base, last.base - line.base);
    return step > farther && std::abs(line.size - first.size) < 0.01F * first.size && AreAligned(line, first) &&
           std::any_of(place + 1, behind,
                       [&](uint32_t other) { return IsNumber(At(other)) && IsLevelBehind(At(other), line); });
  };
  auto const begin = inBlocks_.begin() + block.begin, from = begin - std::min(block.begin, kMostInRow),
             to = end + std::min<std::ptrdiff_t>(inBlocks_.end() - end, kMostInRow);
  for (auto place = from; place != begin; ++place) {
    if (At(*place).base > first.base && isOtherRow(place, begin)) return true;
  }
  for (auto place = end; place != to; ++place) {
    if (At(*place).base < last.base && isOtherRow(place, to)) return true;
  }
  return false;
}

// For each name of a column the numbers level with it; nothing when they are no table.
std::vector<std::vector<uint32_t>> TableRows::NumbersBehind(std::vector<uint32_t> const& names, Cells const& byHeight,
                                                            std::unordered_set<uint32_t> const& inTables) const {
  auto const ownNumbers = std::count_if(names.begin(), names.end(), [&](uint32_t name) { return IsNumber(At(name)); });
  bool const areNumbers = static_cast<size_t>(ownNumbers) * 2 > names.size();
  std::vector<std::vector<uint32_t>> rows;
  std::unordered_set<Block const*> columns;
  std::unordered_set<uint32_t> seen(names.begin(), names.end());
  size_t named = 0, count = 0, inColumns = 0;
  bool hasWords = false;
  float nearest = HUGE_VALF;  // the narrowest gap between a name and its numbers
  std::vector<float> behind;  // gaps between numbers and words behind them
  for (uint32_t const name : names) {
    Cells const level = CellsBehind(At(name), byHeight);
    auto const end = EndOfNumbers(level, [&](Cell const& cell) {
      // Columns of nothing but numbers are read as they were drawn.
      bool const isColumn = cell.block->end - cell.block->begin > 1;
      return !cell.block->owner && !(isColumn && areNumbers) && !inTables.count(cell.line) && !seen.count(cell.line);
    });
    std::vector<uint32_t>& row = rows.emplace_back();
    for (auto cell = level.begin(); cell != end; ++cell) {
      row.push_back(cell->line);
      hasWords = hasWords || IsWord(*cell);
      seen.insert(cell->line);
      if (columns.insert(cell->block).second) inColumns += cell->block->end - cell->block->begin;
    }
    if (!row.empty()) {
      nearest = std::min(nearest, At(row.front()).left - At(name).right);
      if (end != level.end() && IsWord(*end)) behind.push_back(At(end->line).left - At(row.back()).right);
    }
    count += row.size();
    named += row.size() > areNumbers;  // the ticks of two charts stand side by side, too
  }
  auto const nearer = std::count_if(behind.begin(), behind.end(), [&](float gap) { return gap < nearest; });
  // A few words beside the ticks of a chart are no table either, nor are those beside a numbered list. Two lines before
  // numbers and words may also be a name that has two rows.
  bool const areTable = named >= kFewestRows && named * 3 >= names.size() * 2 && count * 4 >= inColumns * 3 &&
                        static_cast<size_t>(nearer) * 2 <= named && (named > 2 || areNumbers || !hasWords);
  return areTable ? rows : std::vector<std::vector<uint32_t>>();
}

// Numbers of one size that stand one below the other with their ends, beginnings or middles, and nothing between them.
std::vector<TableRows::Cells> TableRows::ColumnsOfNumbers(Cells const& byHeight) const {
  constexpr float kBracket = 0.4F;  // ems: that of a negative number may stand behind the ends of others
  auto const isInColumn = [&](Line const& line, Line const& above) {
    float const step = above.base - line.base, left = std::abs(line.left - above.left),
                right = std::abs(line.right - above.right),
                middle = std::abs(line.left + line.right - above.left - above.right) / 2;
    return step > 0.5F * line.size && step < kFarthestRow * line.size &&
           std::abs(line.size - above.size) < 0.1F * line.size &&
           (right < kBracket * line.size || std::min(left, middle) < kBracket / 2 * line.size);
  };
  std::vector<Cells> columns;
  std::map<float, size_t> lowest;  // which columns can go on, by the right end of their last number
  for (Cell const& cell : byHeight) {
    Line const& line = At(cell.line);
    size_t column = columns.size();
    auto above = lowest.upper_bound(line.left);
    while (above != lowest.end() && At(columns[above->second].back().line).left < line.right) {
      if (isInColumn(line, At(columns[above->second].back().line))) column = above->second;
      above = lowest.erase(above);
    }
    if (!cell.isNumber || cell.block->owner) continue;
    if (column == columns.size()) columns.emplace_back();
    columns[column].push_back(cell);
    lowest[line.right] = column;
  }
  return columns;
}

// Whether a number was drawn beside what stands before it, or behind all lines of that.
bool TableRows::IsDrawnBeside(Cell const& number, Cell const& before) const {
  constexpr uint32_t kMost = 50;  // real rows have less
  auto const [first, last] = std::minmax(number.drawn, before.drawn);
  if (last > first + kMost) return false;
  return std::all_of(inBlocks_.begin() + first + 1, inBlocks_.begin() + last, [&](uint32_t line) {
    return IsLevel(At(number.line), At(line)) || (number.drawn > before.drawn && IsBelow(At(line), At(before.line)));
  });
}

// What stands before a number on its line, unless lines of another cell end between them, a little higher or lower.
TableRows::Cell const* TableRows::NeighbourOf(Cell const& cell, Cells const& byHeight) const {
  constexpr std::ptrdiff_t kMost = 1000;  // real pages have far less there
  Line const& number = At(cell.line);
  float const near = 0.4F * number.size, far = 0.9F * number.size;
  Cell const* found = nullptr;
  auto other = std::partition_point(byHeight.begin(), byHeight.end(),
                                    [&](Cell const& one) { return At(one.line).base > number.base + far; });
  auto const last = byHeight.end() - other < kMost ? byHeight.end() : other + kMost;
  for (; other != last && At(other->line).base > number.base - far; ++other) {
    Line const& line = At(other->line);
    bool const isLeft = line.right <= number.left && line.left < number.left;
    if (isLeft && (!found || line.right > At(found->line).right)) found = &*other;
  }
  return found && std::abs(At(found->line).base - number.base) < near && !found->block->owner ? found : nullptr;
}

// Whether some of the lines, which follow each other in the order of drawing, are a text as wide as in newspapers.
bool TableRows::HasParagraph(std::vector<uint32_t> const& lines) const {
  constexpr std::ptrdiff_t kFewest = 4;  // lines
  constexpr float kNarrowest = 15;       // ems
  for (auto begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    end = std::adjacent_find(begin, lines.end(), [&](uint32_t line, uint32_t next) {
      return !IsBelow(At(next), At(line)) || At(line).base - At(next).base > kFarthestStep * At(line).size;
    });
    if (end != lines.end()) ++end;
    std::vector<uint32_t> const text(begin, end);
    auto const isWide = [&](uint32_t line) { return At(line).right - At(line).left > kNarrowest * At(line).size; };
    if (end - begin >= kFewest && std::count_if(begin, end, isWide) * 2 > end - begin && GoOn(text)) return true;
  }
  return false;
}

// What stands before each number of a column on its line; nothing when they are no part of a table: beside a text, or
// beside another table that was drawn by itself.
std::unordered_map<uint32_t, TableRows::Cell> TableRows::NeighboursOf(Cells const& column,
                                                                      Cells const& byHeight) const {
  constexpr float kWidestGap = 12;       // ems, between numbers
  constexpr size_t kMostInHeading = 2;   // lines
  constexpr uint32_t kMostBefore = 3;    // lines of a row before its numbers
  constexpr uint32_t kMostDrawn = 2000;  // lines between what belongs together
  std::unordered_map<uint32_t, Cell> neighbours;
  std::vector<uint32_t> names, moved;
  size_t named = 0, below = 0, ofRows = 0, opening = 0, together = 0;
  uint32_t first = UINT32_MAX, end = 0;  // of what was drawn from the neighbours to their numbers
  Line const* last = nullptr;
  bool isLastLabel = false;
  uint32_t lastName = 0;  // where the last one was drawn that was drawn apart
  for (Cell const& cell : column) {
    Line const& number = At(cell.line);
    Cell const* const before = NeighbourOf(cell, byHeight);
    if (!before) continue;
    float const gap = number.left - At(before->line).right;
    Cells const behind = CellsBehind(number, byHeight);
    bool const hasWords = std::any_of(behind.begin(), behind.end(), [&](Cell const& other) { return IsWord(other); });
    bool const beginsText = hasWords && !behind[0].isNumber && At(behind[0].line).left - number.right < gap;
    if (beginsText || (before->isNumber && gap > kWidestGap * number.size)) continue;
    if (IsDrawnBeside(cell, *before)) {
      // Years above a table that was drawn row by row belong to its heading.
      if (moved.size() <= kMostInHeading && moved.size() == neighbours.size()) neighbours.clear();
    } else {
      moved.push_back(cell.line);
      ofRows += !behind.empty() && behind[0].isNumber && behind[0].drawn == cell.drawn + 1;
      bool const isNext = moved.size() == 1 || (before->drawn > lastName && before->drawn - lastName <= kMostBefore);
      together += isNext && before->drawn < cell.drawn;
      lastName = before->drawn;
      auto const [from, to] = std::minmax(cell.drawn, before->drawn);
      first = std::min(first, from);
      end = std::max(end, to);
    }
    opening += !hasWords && (cell.drawn == 0 || !IsLevel(At(inBlocks_[cell.drawn - 1]), number));
    neighbours.emplace(cell.line, *before);
    Line const& name = At(before->line);
    bool const isLabel = IsLabel(name);  // such as that of a total, which may stand farther to the right
    below += before->isNumber || !last || isLabel || isLastLabel || IsBelow(name, *last);
    last = &name;
    isLastLabel = isLabel;
    named += !before->isNumber;
    if (!before->isNumber && !isLabel && !EndsWithDots(name)) names.push_back(before->line);
  }
  bool const areInTable = neighbours.size() * 4 >= column.size() * 3 && below * 4 >= neighbours.size() * 3;
  bool const areNamed = named * 2 > neighbours.size();
  // Rows of numbers are a table of their own, unless all stand beside names that were drawn apart, as those of forms
  // are, or beside names that were drawn one after the other below rows that have theirs.
  bool const areForm = opening * 4 >= column.size() * 3 || (moved.size() > kFewestRows && together == moved.size());
  bool const areOwnRows = ofRows * 2 > moved.size() && !(areNamed && areForm);
  if (!areInTable || areOwnRows || (areNamed && IsRunningText(names))) return {};
  if (areNamed) {  // another number may stand beside one of them by chance
    for (uint32_t const number : moved) {
      auto const neighbour = neighbours.find(number);
      if (neighbour != neighbours.end() && neighbour->second.isNumber) neighbours.erase(neighbour);
    }
  }
  // A text that was drawn in between, above or below the column, parts them.
  if (first > end) return neighbours;
  if (end - first > kMostDrawn) return {};
  std::vector<uint32_t> text;
  float const top = At(column.front().line).base, bottom = At(column.back().line).base;
  std::copy_if(inBlocks_.begin() + first, inBlocks_.begin() + end, std::back_inserter(text), [&](uint32_t line) {
    bool const isBeside = At(line).base <= top && At(line).base >= bottom;
    return !isBeside && !IsNumber(At(line)) && !EndsWithDots(At(line));
  });
  return IsRunningText(text) || HasParagraph(text) ? std::unordered_map<uint32_t, Cell>() : neighbours;
}

// Puts numbers that stand in rows behind what is left of them, in whatever order they were drawn; false when all were.
bool TableRows::PutNumbersIntoRows(std::vector<uint32_t>& lines, Blocks const& blocks) {
  constexpr size_t kFewest = 3;  // of a column
  if (isRightToLeft_) return false;
  Cells const byHeight = CellsByHeight(blocks);
  std::unordered_map<uint32_t, Cell> before, alone;
  for (Cells const& column : ColumnsOfNumbers(byHeight)) {
    bool const hasNumbers =
        std::any_of(column.begin(), column.end(), [&](Cell const& cell) { return IsNumber(At(cell.line)); });
    (column.size() < kFewest || !hasNumbers ? alone : before).merge(NeighboursOf(column, byHeight));
  }
  if (before.empty()) return false;
  std::vector<uint32_t> numbers;
  for (Cell const& cell : byHeight) {
    bool const isWord = CountIn(At(cell.line), IsLetter) > kLongestUnit;  // "Choir at 8" in a calendar
    if (!isWord && !ofColumns_.count(cell.line) && (before.count(cell.line) || alone.count(cell.line)))
      numbers.push_back(cell.line);
  }
  std::stable_sort(numbers.begin(), numbers.end(), [&](uint32_t a, uint32_t b) { return At(a).left < At(b).left; });

  LinesBeside rows, unnamed;  // the numbers behind the first thing of each row
  std::unordered_map<uint32_t, Cell> firsts;
  for (uint32_t const number : numbers) {
    auto neighbour = before.find(number);
    if (neighbour == before.end()) {  // such as "%"
      neighbour = alone.find(number);
      if (!firsts.count(neighbour->second.line)) continue;
    }
    auto first = firsts.find(neighbour->second.line);
    if (first == firsts.end() && neighbour->second.isNumber && neighbour->second.drawn > 0) {
      // One that stands in no column goes with that before which it was drawn.
      uint32_t const next = neighbour->second.line, last = inBlocks_[neighbour->second.drawn - 1];
      auto const before = firsts.find(last);
      if (before != firsts.end() && IsLevelBehind(At(next), At(last))) {
        Cell const ofRow = before->second;
        (ofRow.isNumber ? unnamed : rows)[ofRow.line].push_back(next);
        first = firsts.emplace(next, ofRow).first;
      }
    }
    Cell const cell = first == firsts.end() ? neighbour->second : first->second;
    firsts.emplace(number, cell);
    (cell.isNumber ? unnamed : rows)[cell.line].push_back(number);
  }
  auto const pairs =
      std::count_if(unnamed.begin(), unnamed.end(), [](auto const& row) { return row.second.size() == 1; });
  bool const isList = static_cast<size_t>(pairs) * 2 > unnamed.size();  // two columns of nothing but numbers
  bool const hasNames = !rows.empty();
  if (!isList) rows.merge(unnamed);

  std::unordered_set<uint32_t> inTable, moved;
  for (auto const& [first, numbers] : rows) {
    inOwn_.insert(first);
    inTable.insert(numbers.begin(), numbers.end());
  }
  auto const isOfRow = [&](size_t place) { return inTable.count(inBlocks_[place]) || inOwn_.count(inBlocks_[place]); };
  LinesBeside ahead, behind;
  for (size_t i = 0; i < inBlocks_.size(); i++) {
    auto const row = rows.find(inBlocks_[i]);
    if (row == rows.end()) continue;
    // Calendars have names below some numbers, which stay there.
    std::vector<uint32_t> beside;
    size_t last = i;
    bool const isInOrder = std::all_of(row->second.begin(), row->second.end(), [&](uint32_t number) {
      size_t const before = last++;
      // Blank ends of cells may overlap, which makes two rows of one.
      auto const isBetween = [&](size_t place) {
        return inBlocks_[place] != number && (!isOfRow(place) || IsLevel(At(inBlocks_[place]), At(number)));
      };
      while (last < inBlocks_.size() && isBetween(last)) last++;
      if (last == before + 1 && hasNames) beside.push_back(number);
      return last < inBlocks_.size() && inBlocks_[last] == number;
    });
    std::vector<uint32_t> const& numbers = isInOrder ? beside : row->second;
    inRows_.insert(numbers.begin(), numbers.end());
    if (isInOrder) continue;
    moved.insert(numbers.begin(), numbers.end());
    // Behind all lines of a name, if that is where it was drawn, or before the first one.
    size_t next = i + 1;
    while (next < inBlocks_.size() && !isOfRow(next) && IsBelow(At(inBlocks_[next]), At(inBlocks_[next - 1]))) next++;
    auto const isInRow = [&](size_t place) {
      return place < inBlocks_.size() &&
             std::find(row->second.begin(), row->second.end(), inBlocks_[place]) != row->second.end();
    };
    bool const isBefore = next > i + 1 && i > 0 && isInRow(i - 1);
    (isBefore ? ahead : behind)[inBlocks_[!isBefore && isInRow(next) ? next - 1 : i]] = std::move(row->second);
  }
  std::vector<uint32_t> const drawn = lines;
  Move(lines, moved, ahead, behind);
  for (size_t i = 1; i < lines.size(); i++) {
    if (inTable.count(lines[i - 1])) inOwn_.insert(lines[i]);  // the next row
  }
  return lines != drawn;
}

// Amounts that were drawn one below the other are no column of their own where each stands behind a name, and these are
// no column, either.
void TableRows::PartAmountsOfNames(Blocks& blocks) const {
  Cells const byHeight = CellsByHeight(blocks);
  std::unordered_map<Block const*, std::unordered_set<uint32_t>> named;
  for (Block const& block : blocks) {
    if (block.end - block.begin > 2 || block.owner) continue;
    for (uint32_t i = block.begin; i < block.end; i++) {
      Line const& name = At(inBlocks_[i]);
      if (!CountIn(name, IsLetter)) continue;
      for (Cell const& cell : CellsBehind(name, byHeight)) {
        if (!cell.isNumber) break;
        named[cell.block].insert(cell.line);
      }
    }
  }
  Blocks parted;
  for (Block const& block : blocks) {
    size_t const count = block.end - block.begin;
    auto const names = named.find(&block);
    if (count == 1 || block.owner || names == named.end() || names->second.size() < count) {
      parted.push_back(block);
      continue;
    }
    for (uint32_t i = block.begin; i < block.end; i++) parted.push_back(BlockOf(i));
  }
  blocks = std::move(parted);
}
