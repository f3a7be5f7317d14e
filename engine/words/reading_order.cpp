#include "engine/words/reading_order.h"

#include <utf8proc.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_map>
#include <unordered_set>

#include "engine/api/utf.h"
#include "engine/base/letters.h"
#include "engine/words/logical_order.h"

namespace {

constexpr int kMostDepth = 64;
constexpr size_t kFewestRows = 2;           // of a table
constexpr float kFarthestStep = 2.1F;       // ems, from line to line
constexpr size_t kLongestUnit = 3;          // letters, such as those of "EUR"
constexpr size_t kFewestInColumn = 5;       // of one that was drawn by itself
constexpr std::ptrdiff_t kMostInRow = 300;  // real ones have far less

// Lines that were drawn one below the other: a paragraph, the cell of a table, a heading.
struct Block {
  uint32_t begin, end;  // in ReadingOrder::inBlocks_
  float left, right, bottom, top, size;
  uint32_t owner;

  void Add(Line const& line) {
    end++;
    left = std::min(left, line.left);
    right = std::max(right, line.right);
    bottom = std::min(bottom, line.base);
  }
};

// How blank strips cut blocks apart, in one direction.
struct Parts {
  std::vector<int> of;         // for each block
  std::vector<int> crossings;  // for each strip: how often the order of drawing leads over it
  int Count() const { return static_cast<int>(crossings.size()) + 1; }
  int Least() const { return *std::min_element(crossings.begin(), crossings.end()); }
};

class ReadingOrder {
 public:
  ReadingOrder(PageGlyphs const& page, Lines const& lines, WordOptions const& options)
      : page_(page), lines_(lines), options_(options) {}

  std::vector<ReadLine> Find();

 private:
  using Blocks = std::vector<Block>;
  using Place = Blocks::iterator;

  Line const& At(uint32_t number) const { return lines_.lines[number]; }
  struct Cell {
    uint32_t line;
    uint32_t drawn;  // its place in inBlocks_
    Block const* block;
    bool isNumber;
  };
  using Cells = std::vector<Cell>;
  void TurnRows(std::vector<uint32_t>& lines) const;
  Blocks FindBlocks(std::vector<uint32_t> const& lines, float most = kFarthestStep);
  void PartAboveColumns(Blocks& blocks) const;
  uint32_t FirstInColumn(Block const& block, Cells const& byHeight) const;
  bool BeginsParagraph(uint32_t place, Block const& block) const;
  bool Follows(Block const& block, Line const& last, Line const& next, float most) const;
  bool PutColumnsIntoRows(std::vector<uint32_t>& lines, Blocks const& blocks) const;
  std::vector<Block const*> ColumnsBeside(Block const& amounts, Cells const& byHeight) const;
  bool AreAmounts(Block const& block) const;
  bool PutNumbersBehindNames(std::vector<uint32_t>& lines, Blocks const& blocks) const;
  std::vector<std::vector<uint32_t>> NumbersBehind(std::vector<uint32_t> const& names, Cells const& byHeight,
                                                   std::unordered_set<uint32_t> const& inTables) const;
  Cells CellsByHeight(Blocks const& blocks) const;
  Cells CellsBehind(Line const& name, Cells const& byHeight) const;
  Cells CellsLevelWith(Line const& line, float left, Cells const& byHeight) const;
  template <class MayBe>
  Cells::const_iterator EndOfNumbers(Cells const& level, MayBe mayBe) const;
  bool AreNumbers(Cells::const_iterator begin, Cells::const_iterator end) const;
  bool IsWord(Cell const& cell) const;
  void Dissolve(Blocks& blocks);
  void PartAmountsOfNames(Blocks& blocks) const;
  Block BlockOf(uint32_t place) const;

  void Arrange(Place begin, Place end, int depth);
  void Split(Place begin, Place end, std::vector<int> const& partOf, int parts, int depth);
  void Take(Place begin, Place end);
  std::vector<bool> FindColumnsOfText(Place begin, Place end, Parts const& rows) const;
  using Rows = std::vector<std::vector<Block const*>>;
  std::vector<bool> GoOnBelow(Rows const& rows, int first, int last, std::vector<int> const& crossings,
                              float middle) const;
  bool IsRunningText(std::vector<uint32_t>& lines) const;
  bool AreFewWords(std::vector<uint32_t> const& lines) const;
  bool HasFewWords(Line const& line) const;
  bool IsNumber(Line const& line) const;
  bool IsSign(Line const& line) const;
  template <class Is>
  size_t CountIn(Line const& line, Is is) const;  // of its units
  bool IsDrawnBelow(Line const& line, Line const& above) const;
  void FollowStructure();
  void NoteEnds();

  PageGlyphs const& page_;
  Lines const& lines_;
  WordOptions const& options_;
  std::vector<uint32_t> inBlocks_;  // the numbers of lines, block by block
  bool isRightToLeft_ = false;
  std::vector<ReadLine> result_;
};

// ---- Blocks ---------------------------------------------------------------------------------------------------------

bool ReadingOrder::Follows(Block const& block, Line const& last, Line const& next, float most) const {
  float const size = std::max(last.size, next.size), step = last.base - next.base;
  if (size > 1.3F * std::min(last.size, next.size) || last.owner != next.owner) return false;
  if (step > 0.6F * size && step < most * size) return next.left < block.right && next.right > block.left;
  // The rest of a line, behind a large gap that the lines above cover.
  float const gap = std::max(next.left - last.right, isRightToLeft_ ? last.left - next.right : -1);
  return std::abs(step) < 0.3F * size && gap >= 0 && gap < 3 * size && block.top - last.base > size &&
         next.left >= block.left - size && next.right <= block.right + size;
}

bool IsLevelBehind(Line const& next, Line const& line) {
  return next.left > line.right && std::abs(next.base - line.base) < 0.3F * line.size;
}

// Parts of a line that wide gaps leave were drawn from the left where it is read from the right. Those in other
// letters, such as a name with its number, are read so, too. What stands farther away may be the next cell of a table,
// unless a line above or below covers the gap.
void ReadingOrder::TurnRows(std::vector<uint32_t>& lines) const {
  constexpr std::ptrdiff_t kNear = 8;  // lines
  constexpr float kWidestGap = 3;      // ems
  using Place = std::vector<uint32_t>::const_iterator;
  auto const runsFromRight = [&](uint32_t number) {
    auto const glyphs = lines_.glyphs.begin();
    return std::any_of(glyphs + At(number).begin, glyphs + At(number).end,
                       [&](uint32_t glyph) { return page_.glyphs[glyph].kind == CharacterKind::RightToLeft; });
  };
  auto const goesOn = [&](Place next) {
    Line const &left = At(*std::prev(next)), &right = At(*next);
    if (!IsLevelBehind(right, left)) return false;
    if (right.left - left.right < kWidestGap * left.size) return true;
    if (!runsFromRight(*std::prev(next)) || !runsFromRight(*next)) return false;
    return std::any_of(next - std::min(kNear, next - lines.cbegin()), next + std::min(kNear, lines.cend() - next),
                       [&](uint32_t number) {
                         Line const& line = At(number);
                         return line.left < left.right && line.right > right.left &&
                                std::abs(line.base - left.base) < kFarthestStep * left.size;
                       });
  };
  for (auto begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    do ++end;
    while (end != lines.end() && goesOn(end));
    if (std::any_of(begin, end, runsFromRight)) std::reverse(begin, end);
  }
}

ReadingOrder::Blocks ReadingOrder::FindBlocks(std::vector<uint32_t> const& lines, float most) {
  Blocks blocks;
  inBlocks_ = lines;
  Line const* last = nullptr;
  for (uint32_t end = 1; end <= lines.size(); end++) {
    Line const& line = At(lines[end - 1]);
    // What stands below a heading may begin a row of numbers that is drawn at one go.
    bool const beginsRow =
        end < lines.size() && IsNumber(line) && IsNumber(At(lines[end])) && IsLevelBehind(At(lines[end]), line);
    if (last && !beginsRow && Follows(blocks.back(), *last, line, most)) {
      blocks.back().Add(line);
    } else {
      blocks.push_back(BlockOf(end - 1));
    }
    last = &line;
  }
  if (!options_.noXYSort) PartAboveColumns(blocks);
  return blocks;
}

// A lead right above columns is as wide as all of them, and no part of the first one.
void ReadingOrder::PartAboveColumns(Blocks& blocks) const {
  Cells const byHeight = CellsByHeight(blocks);
  Blocks parted;
  for (Block const& block : blocks) {
    uint32_t const column = FirstInColumn(block, byHeight);
    for (uint32_t i = block.begin; i < block.end; i++) {
      if (i == block.begin || i == column) {
        parted.push_back(BlockOf(i));
      } else {
        parted.back().Add(At(inBlocks_[i]));
      }
    }
  }
  blocks = std::move(parted);
}

// The first line of a paragraph from which on a block is so narrow that others stand beside it, below what is above;
// its end when there is none.
uint32_t ReadingOrder::FirstInColumn(Block const& block, Cells const& byHeight) const {
  constexpr uint32_t kFewest = 4;  // lines of a column
  if (block.end - block.begin <= kFewest || block.owner) return block.end;
  std::vector<float> reach(block.end - block.begin + 1, -HUGE_VALF);  // of each line and those below
  for (uint32_t i = block.end; i-- > block.begin;) {
    Line const& last = At(inBlocks_[i]);
    float const below = reach[i + 1 - block.begin];
    reach[i - block.begin] = std::max(below, last.right);
    uint32_t first = i + 1;
    if (first + kFewest > block.end || last.right < below + 2 * last.size) continue;
    if (!BeginsParagraph(first, block)) first++;  // the last line of a paragraph is shorter
    if (first + kFewest > block.end || !BeginsParagraph(first, block)) continue;
    float const right = reach[first - block.begin];
    Cells const level = CellsBehind(At(inBlocks_[first]), byHeight);
    if (std::any_of(level.begin(), level.end(), [&](Cell const& cell) {
          return !cell.isNumber && At(cell.line).left > right && At(cell.line).left < last.right;
        })) {
      return first;
    }
  }
  return block.end;
}

// Whether a line looks other than the one before, is farther from it than from the next one, or that one is not full.
bool ReadingOrder::BeginsParagraph(uint32_t place, Block const& block) const {
  Line const &last = At(inBlocks_[place - 1]), &line = At(inBlocks_[place]);
  auto const fontAt = [&](uint32_t glyph) -> Ref<Font> const& {
    return page_.LookOf(page_.At(lines_.glyphs[glyph])).font;
  };
  if (std::abs(last.size - line.size) > 0.05F * line.size || fontAt(last.end - 1) != fontAt(line.end - 1)) return true;
  if (place + 1 < block.end && last.base - line.base > 1.1F * (line.base - At(inBlocks_[place + 1]).base)) return true;
  return place > block.begin + 1 && last.right < At(inBlocks_[place - 2]).right - 1.5F * last.size;
}

// Some programs draw a table column by column: all dates, then what was bought, and the amounts. Puts its lines into
// the order of its rows; false when there is no such one.
bool ReadingOrder::PutColumnsIntoRows(std::vector<uint32_t>& lines, Blocks const& blocks) const {
  Cells const byHeight = CellsByHeight(blocks);
  std::unordered_map<uint32_t, std::vector<uint32_t>> tables;  // by what was drawn first of each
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
  std::vector<uint32_t> result;
  for (uint32_t const line : lines) {
    auto const table = tables.find(line);
    if (table != tables.end()) result.insert(result.end(), table->second.begin(), table->second.end());
    if (!moved.count(line)) result.push_back(line);
  }
  lines = std::move(result);
  return true;
}

// From left to right, where they are a table: something stands before the names, and the amounts behind them.
std::vector<Block const*> ReadingOrder::ColumnsBeside(Block const& amounts, Cells const& byHeight) const {
  size_t const count = amounts.end - amounts.begin;
  if (count < kFewestInColumn || amounts.owner || !AreAmounts(amounts)) return {};
  std::unordered_map<Block const*, size_t> level;  // how many lines of a column stand beside an amount
  for (uint32_t i = amounts.begin; i < amounts.end; i++) {
    for (Cell const& cell : CellsLevelWith(At(inBlocks_[i]), -HUGE_VALF, byHeight)) level[cell.block]++;
  }
  std::vector<Block const*> columns;
  for (auto const& [block, lines] : level) {
    size_t const all = block->end - block->begin;
    if (all < kFewestInColumn || block->owner || lines * 4 < count * 3 || lines * 3 < all) continue;
    std::vector<uint32_t> text(inBlocks_.begin() + block->begin, inBlocks_.begin() + block->end);
    if (AreAmounts(*block) || !IsRunningText(text)) columns.push_back(block);
  }
  std::sort(columns.begin(), columns.end(), [](Block const* a, Block const* b) { return a->left < b->left; });
  auto const isName = [&](Block const* block) { return !AreAmounts(*block); };
  auto const firstName = std::find_if(columns.begin(), columns.end(), isName);
  auto const endOfNames = std::find_if_not(firstName, columns.end(), isName);
  bool const areTable = endOfNames - columns.begin() > 1 && endOfNames != columns.end() &&
                        std::none_of(endOfNames, columns.end(), isName);  // not two side by side
  return areTable ? columns : std::vector<Block const*>();
}

bool ReadingOrder::AreAmounts(Block const& block) const {
  auto const isAmount = [&](uint32_t line) {  // also one with its unit, such as "412.16 CR"
    return CountIn(At(line), IsDigit) > 0 && CountIn(At(line), IsLetter) <= kLongestUnit;
  };
  auto const amounts = std::count_if(inBlocks_.begin() + block.begin, inBlocks_.begin() + block.end, isAmount);
  return static_cast<size_t>(amounts) * 2 > block.end - block.begin;
}

// Some programs draw all names of a table first, and then its numbers, which mean nothing without them. Puts the lines
// into the order of other tables; false when there is no such one.
bool ReadingOrder::PutNumbersBehindNames(std::vector<uint32_t>& lines, Blocks const& blocks) const {
  Cells const byHeight = CellsByHeight(blocks);
  auto const numbers = std::count_if(byHeight.begin(), byHeight.end(), [](Cell const& cell) { return cell.isNumber; });
  if (static_cast<size_t>(numbers) < kFewestRows) return false;

  std::unordered_map<uint32_t, std::vector<uint32_t>> rows;  // the numbers behind each name
  std::unordered_set<uint32_t> inTables, moved;
  std::vector<Block> longestFirst = blocks;  // two names may stand beside a part of a longer table
  std::stable_partition(longestFirst.begin(), longestFirst.end(),
                        [](Block const& block) { return block.end - block.begin > kFewestRows; });
  for (Block const& block : longestFirst) {
    if (block.end - block.begin < kFewestRows || block.owner) continue;
    std::vector<uint32_t> names(inBlocks_.begin() + block.begin, inBlocks_.begin() + block.end);
    if (std::any_of(names.begin(), names.end(), [&](uint32_t name) { return inTables.count(name); })) continue;
    std::vector<std::vector<uint32_t>> const found = NumbersBehind(names, byHeight, inTables);
    if (found.empty() || IsRunningText(names)) continue;
    for (size_t i = 0; i < found.size(); i++) {
      moved.insert(found[i].begin(), found[i].end());
      inTables.insert(found[i].begin(), found[i].end());
      rows[inBlocks_[block.begin + i]] = found[i];
    }
    inTables.insert(names.begin(), names.end());
  }
  if (rows.empty()) return false;
  std::vector<uint32_t> ordered;
  for (uint32_t const line : lines) {
    if (moved.count(line)) continue;
    ordered.push_back(line);
    auto const row = rows.find(line);
    if (row != rows.end()) ordered.insert(ordered.end(), row->second.begin(), row->second.end());
  }
  lines = std::move(ordered);
  return true;
}

// For each name of a column the numbers level with it; nothing when they are no table.
std::vector<std::vector<uint32_t>> ReadingOrder::NumbersBehind(std::vector<uint32_t> const& names,
                                                               Cells const& byHeight,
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

ReadingOrder::Cells ReadingOrder::CellsByHeight(Blocks const& blocks) const {
  Cells cells;
  for (Block const& block : blocks) {
    size_t const count = block.end - block.begin;
    size_t numbers = 0;
    for (uint32_t i = block.begin; i < block.end; i++) {
      cells.push_back({inBlocks_[i], i, &block, IsNumber(At(inBlocks_[i]))});
      numbers += cells.back().isNumber;
    }
    // Dashes and "n/a" stand for numbers.
    bool const areNumbers = count == 1 ? IsSign(At(inBlocks_[block.begin])) : numbers * 2 > count;
    for (auto cell = cells.end() - static_cast<std::ptrdiff_t>(count); areNumbers && cell != cells.end(); ++cell) {
      cell->isNumber = true;
    }
  }
  std::stable_sort(cells.begin(), cells.end(),
                   [&](Cell const& a, Cell const& b) { return At(a.line).base > At(b.line).base; });
  return cells;
}

// On its line, from left to right.
ReadingOrder::Cells ReadingOrder::CellsBehind(Line const& name, Cells const& byHeight) const {
  return CellsLevelWith(name, name.right, byHeight);
}

ReadingOrder::Cells ReadingOrder::CellsLevelWith(Line const& name, float left, Cells const& byHeight) const {
  float const near = 0.4F * name.size;  // browsers center the numbers of a table
  Cells level;
  auto const first = std::partition_point(byHeight.begin(), byHeight.end(),
                                          [&](Cell const& cell) { return At(cell.line).base > name.base + near; });
  auto const last = byHeight.end() - first < kMostInRow ? byHeight.end() : first + kMostInRow;
  for (auto cell = first; cell != last && At(cell->line).base > name.base - near; ++cell) {
    Line const& other = At(cell->line);
    bool const isRaised = other.size < 0.8F * name.size && std::abs(other.base - name.base) > 0.3F * name.size;
    if (other.left > left && !isRaised) level.push_back(*cell);
  }
  std::sort(level.begin(), level.end(),
            [&](Cell const& a, Cell const& b) { return At(a.line).left < At(b.line).left; });
  return level;
}

// Of those that stand behind a name. What was drawn side by side stays so.
template <class MayBe>
ReadingOrder::Cells::const_iterator ReadingOrder::EndOfNumbers(Cells const& level, MayBe mayBe) const {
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
bool ReadingOrder::AreNumbers(Cells::const_iterator begin, Cells::const_iterator end) const {
  return begin->isNumber && std::count_if(begin, end, [&](Cell const& cell) { return IsWord(cell); }) * 2 < end - begin;
}

bool ReadingOrder::IsWord(Cell const& cell) const {
  return !cell.isNumber && CountIn(At(cell.line), IsLetter) > kLongestUnit;
}

// Lines beside which annotations stand are read with those: labels with the values of their fields.
void ReadingOrder::Dissolve(Blocks& blocks) {
  std::vector<Block> annotations;
  for (Block const& block : blocks) {
    if (block.owner) annotations.push_back(block);
  }
  if (annotations.empty()) return;
  std::sort(annotations.begin(), annotations.end(), [](Block const& a, Block const& b) { return a.bottom < b.bottom; });
  Blocks dissolved;
  for (Block const& block : blocks) {
    auto const beside = std::find_if(
        std::lower_bound(annotations.begin(), annotations.end(), block.bottom - block.size,
                         [](Block const& annotation, float bottom) { return annotation.bottom < bottom; }),
        annotations.end(), [&](Block const& annotation) {
          return annotation.bottom > block.top || annotation.left >= block.right || annotation.right <= block.left;
        });
    bool const isBeside = beside != annotations.end() && beside->bottom <= block.top;
    if (block.end - block.begin == 1 || block.owner || !isBeside) {
      dissolved.push_back(block);
      continue;
    }
    for (uint32_t i = block.begin; i < block.end; i++) dissolved.push_back(BlockOf(i));
  }
  blocks = std::move(dissolved);
}

// Amounts that were drawn one below the other are no column of their own where each stands behind a name, and these are
// no column, either.
void ReadingOrder::PartAmountsOfNames(Blocks& blocks) const {
  Cells const byHeight = CellsByHeight(blocks);
  std::unordered_map<Block const*, std::unordered_set<uint32_t>> named;
  for (Block const& block : blocks) {
    if (block.end - block.begin > 2 || block.owner) continue;
    for (uint32_t i = block.begin; i < block.end; i++) {
      Line const& name = At(inBlocks_[i]);
      if (!CountIn(name, IsLetter)) continue;
      Cells const level = CellsBehind(name, byHeight);
      if (!level.empty() && level[0].isNumber) named[level[0].block].insert(level[0].line);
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

// Of a single line.
Block ReadingOrder::BlockOf(uint32_t place) const {
  Line const& line = At(inBlocks_[place]);
  // Only what small letters cover counts: the others may reach into lines above and below.
  return {place, place + 1, line.left, line.right, line.base, line.base + 0.5F * line.size, line.size, line.owner};
}

// ---- Cutting --------------------------------------------------------------------------------------------------------

// `begins` and `ends` answer where a block does, in the direction that is cut; a strip is wider than `gap`.
template <class Begins, class Ends>
Parts Cut(std::vector<Block>::const_iterator first, size_t count, float gap, Begins begins, Ends ends) {
  std::vector<uint32_t> order(count);
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) { return begins(first[a]) < begins(first[b]); });
  Parts parts;
  parts.of.resize(count);
  float reached = ends(first[order[0]]);
  for (uint32_t const i : order) {
    if (begins(first[i]) > reached + gap) parts.crossings.push_back(0);
    reached = std::max(reached, ends(first[i]));
    parts.of[i] = static_cast<int>(parts.crossings.size());
  }
  // Annotations are drawn at the end, wherever they belong.
  std::vector<int> changes(parts.crossings.size() + 1);
  for (size_t i = 1; i < count; i++) {
    if (first[i].owner != first[i - 1].owner) continue;
    auto const [from, to] = std::minmax(parts.of[i - 1], parts.of[i]);
    changes[from]++;
    changes[to]--;
  }
  int crossings = 0;
  for (size_t i = 0; i < parts.crossings.size(); i++) parts.crossings[i] = crossings += changes[i];
  return parts;
}

// Blocks keep the order of drawing within their part.
void ReadingOrder::Split(Place begin, Place end, std::vector<int> const& partOf, int parts, int depth) {
  std::vector<size_t> ends(parts + 1);
  for (int const part : partOf) ends[part + 1]++;
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  std::vector<size_t> places(ends.begin(), ends.end() - 1);
  Blocks sorted(end - begin);
  for (size_t i = 0; i < partOf.size(); i++) sorted[places[partOf[i]]++] = begin[i];
  std::copy(sorted.begin(), sorted.end(), begin);
  for (int i = 0; i < parts; i++) Arrange(begin + ends[i], begin + ends[i + 1], depth + 1);
}

// Whether each part has as many as a column of text.
bool HaveLines(std::vector<Block>::const_iterator first, Parts const& parts) {
  constexpr uint32_t kFewest = 5;
  std::vector<uint32_t> lines(parts.Count());
  for (size_t i = 0; i < parts.of.size(); i++) lines[parts.of[i]] += first[i].end - first[i].begin;
  return *std::min_element(lines.begin(), lines.end()) >= kFewest;
}

void ReadingOrder::Arrange(Place begin, Place end, int depth) {
  size_t const count = end - begin;
  if (count < 2 || options_.noXYSort) return Take(begin, end);
  Parts rows = Cut(
      begin, count, 0, [](Block const& b) { return -b.top; }, [](Block const& b) { return -b.bottom; });
  if (depth > kMostDepth) {
    std::stable_sort(begin, end, [](Block const& a, Block const& b) { return a.top > b.top; });
    return Take(begin, end);
  }
  auto const cutColumns = [&](float gap) {
    return Cut(
        begin, count, gap * begin->size, [](Block const& b) { return b.left; }, [](Block const& b) { return b.right; });
  };
  Parts columns = cutColumns(0.2F);
  if (columns.Count() == 1 && rows.Count() > 1 && rows.Least() > 1) {
    // A line of one column may reach into the next one, which was drawn behind it.
    Parts near = cutColumns(-0.5F);
    if (near.Count() == 2 && near.Least() == 1 && HaveLines(begin, near)) columns = std::move(near);
  }
  if (isRightToLeft_) {
    for (int& part : columns.of) part = columns.Count() - 1 - part;
    std::reverse(columns.crossings.begin(), columns.crossings.end());
  }
  if (rows.Count() == 1 && columns.Count() == 1) return Take(begin, end);

  // Strips that the drawing has passed once, or least, are those that the author had in mind.
  auto const splitAt = [&](Parts& parts, std::vector<bool> const* joined) {
    int const least = parts.Least();
    std::vector<int> merged(parts.Count());
    int count = 1;
    for (int i = 0; i < parts.Count() - 1; i++) {
      if (parts.crossings[i] <= least && !(joined && (*joined)[i])) count++;
      merged[i + 1] = count - 1;
    }
    if (count == 1) return false;
    for (int& part : parts.of) part = merged[part];
    Split(begin, end, parts.of, count, depth);
    return true;
  };
  if (rows.Count() == 1) {
    splitAt(columns, nullptr);
    return;
  }
  if (columns.Count() > 1) {
    int const least = columns.Least();
    if (least > 0 && least < rows.Least()) {
      splitAt(columns, nullptr);
      return;
    }
  }
  std::vector<bool> const joined = FindColumnsOfText(begin, end, rows);
  if (splitAt(rows, &joined)) return;
  if (columns.Count() > 1) {
    splitAt(columns, nullptr);
  } else {
    Take(begin, end);
  }
}

// ---- Columns that were drawn line by line ---------------------------------------------------------------------------

// For each strip between rows: whether columns on both sides of a place go on below it. Rows of long cells, another
// article and what stands at the foot of a page begin where the drawing leaves the last column for the first one.
std::vector<bool> ReadingOrder::GoOnBelow(Rows const& rows, int first, int last, std::vector<int> const& crossings,
                                          float middle) const {
  struct Drawn {
    Block const* block;
    int row, side;
  };
  int const count = last - first;
  std::vector<Drawn> drawn;
  std::vector<bool> hasBlocks[2] = {std::vector<bool>(count), std::vector<bool>(count)};
  for (int row = 0; row < count; row++) {
    for (Block const* const block : rows[first + row]) {
      int const side = (block->left + block->right < 2 * middle) == isRightToLeft_;
      drawn.push_back({block, row, side});
      hasBlocks[side][row] = true;
    }
  }
  std::vector<int> above[2], below[2];  // the next row that has blocks on that side
  for (int side = 0; side < 2; side++) {
    above[side].assign(count, -1);
    below[side].assign(count, count);
    for (int i = 1; i < count; i++) above[side][i] = hasBlocks[side][i - 1] ? i - 1 : above[side][i - 1];
    for (int i = count - 1; i > 0; i--) below[side][i - 1] = hasBlocks[side][i] ? i : below[side][i];
  }
  std::sort(drawn.begin(), drawn.end(), [](Drawn const& a, Drawn const& b) { return a.block < b.block; });
  std::vector<int> goesOn(count), begins(count);
  for (size_t i = 1; i < drawn.size(); i++) {
    Drawn const &before = drawn[i - 1], &next = drawn[i];
    int const from = std::max(before.row, above[next.side][next.row]),
              to = std::min(next.row, below[before.side][before.row]);
    if (next.block != before.block + 1 || before.side < next.side || from >= to) continue;
    std::vector<int>& steps = before.side == next.side ? goesOn : begins;
    steps[from]++;
    steps[to]--;
  }
  std::partial_sum(goesOn.begin(), goesOn.end(), goesOn.begin());
  std::partial_sum(begins.begin(), begins.end(), begins.begin());
  std::vector<bool> result(count);
  for (int i = 0; i < count - 1; i++) result[i] = goesOn[i] || (crossings[first + i] > 1 && !begins[i]);
  return result;
}

// For each strip between rows: whether it crosses columns of running text, and must not separate them.
std::vector<bool> ReadingOrder::FindColumnsOfText(Place begin, Place end, Parts const& rows) const {
  std::vector<bool> joined(rows.Count());
  Rows blocksOf(rows.Count());
  for (Place block = begin; block != end; ++block) {
    blocksOf[rows.of[block - begin]].push_back(&*block);
  }

  for (int first = 0; first < rows.Count(); first++) {
    if (blocksOf[first].size() < 2) continue;
    // The widest gap of the first row, as far down as it goes.
    std::vector<Block const*>& blocks = blocksOf[first];
    std::sort(blocks.begin(), blocks.end(), [](Block const* a, Block const* b) { return a->left < b->left; });
    float from = 0, to = 0, reached = blocks[0]->right;
    for (Block const* const block : blocks) {
      if (block->left - reached > to - from) from = reached, to = block->left;
      reached = std::max(reached, block->right);
    }
    float const least = 0.5F * blocks[0]->size;
    if (to - from < least) continue;
    std::vector<uint32_t> left, right;
    size_t blockCount = 0;
    float bottom = blocks[0]->bottom;
    int last = first;
    for (; last < rows.Count(); last++) {
      Block const& lone = *blocksOf[last][0];
      bool const isFooter = last + 1 == rows.Count() && blocksOf[last].size() == 1 && lone.end - lone.begin == 1 &&
                            bottom - lone.top > 2 * lone.size;
      if (isFooter) break;  // it belongs to none of the columns
      float const middle = (from + to) / 2;
      float newFrom = from, newTo = to;
      for (Block const* const block : blocksOf[last]) {
        if (block->left + block->right < 2 * middle) {
          newFrom = std::max(newFrom, block->right);
        } else {
          newTo = std::min(newTo, block->left);
        }
      }
      if (newTo - newFrom < least) break;
      from = newFrom;
      to = newTo;
      for (Block const* const block : blocksOf[last]) {
        std::vector<uint32_t>& side = block->left < from ? left : right;
        side.insert(side.end(), inBlocks_.begin() + block->begin, inBlocks_.begin() + block->end);
        blockCount++;
        bottom = std::min(bottom, block->bottom);
      }
    }
    // Files and their checksums in a table look like running text, too, but for their few words. So do sentences
    // with names in other letters between wide blanks.
    bool const areNames = AreFewWords(left) || AreFewWords(right);
    if (!areNames && IsRunningText(left) && IsRunningText(right)) {
      bool const areLong = blockCount * 3 < left.size() + right.size();
      std::vector<bool> const goOn = GoOnBelow(blocksOf, first, last, rows.crossings, (from + to) / 2);
      for (int i = first; i < last - 1; i++) joined[i] = !areLong || goOn[i - first];
    }
    first = last - 1;
  }
  return joined;
}

// One or two, as names and versions are. Chinese, Japanese and Korean lines have more.
bool ReadingOrder::HasFewWords(Line const& line) const {
  constexpr float kGap = 0.13F;  // ems, between words
  int gaps = 0;
  Glyph const* last = nullptr;
  for (uint32_t i = line.begin; i < line.end; i++) {
    Glyph const& glyph = page_.glyphs[lines_.glyphs[i]];
    if (!glyph.length || glyph.kind == CharacterKind::Blank) continue;
    gaps += last && glyph.start - last->end > kGap * line.size;
    if (IsUpright(glyph) || gaps > 1) return false;
    last = &glyph;
  }
  return true;
}

bool ReadingOrder::IsNumber(Line const& line) const { return CountIn(line, IsDigit) > 0 && !CountIn(line, IsLetter); }

// Such as a dash, or that of a currency.
bool ReadingOrder::IsSign(Line const& line) const {
  auto const isSign = [](char32_t unit) {
    utf8proc_category_t const category = CategoryOf(unit);
    return category == UTF8PROC_CATEGORY_PD || category == UTF8PROC_CATEGORY_SC || category == UTF8PROC_CATEGORY_SM;
  };
  return CountIn(line, isSign) > 0 && !CountIn(line, IsLetter);
}

template <class Is>
size_t ReadingOrder::CountIn(Line const& line, Is is) const {
  size_t count = 0;
  for (uint32_t i = line.begin; i < line.end; i++) {
    std::u16string_view const text = page_.glyphs[lines_.glyphs[i]].Text();
    count += std::count_if(text.begin(), text.end(), is);
  }
  return count;
}

// Whether more than half of them are.
bool ReadingOrder::AreFewWords(std::vector<uint32_t> const& lines) const {
  auto const words = std::count_if(lines.begin(), lines.end(), [&](uint32_t line) { return HasFewWords(At(line)); });
  return static_cast<size_t>(words) * 2 > lines.size();
}

// Whether lines go on from one to the next: the next one begins in the middle of a sentence, or all are full.
bool ReadingOrder::IsRunningText(std::vector<uint32_t>& lines) const {
  if (lines.size() < 2) return false;
  std::stable_sort(lines.begin(), lines.end(), [&](uint32_t a, uint32_t b) { return At(a).base > At(b).base; });
  size_t goesOn = 0, full = 0;
  float left = At(lines[0]).left, right = At(lines[0]).right;
  for (uint32_t const line : lines) {
    left = std::min(left, At(line).left);
    right = std::max(right, At(line).right);
  }
  for (size_t i = 0; i < lines.size(); i++) {
    Line const& line = At(lines[i]);
    if (line.right > right - 1.5F * line.size) full++;
    std::u16string_view const start = page_.glyphs[lines_.glyphs[line.begin]].Text();
    bool const isSmall = !start.empty() && utf8proc_category(static_cast<utf8proc_int32_t>(CharacterAt(start, 0))) ==
                                               UTF8PROC_CATEGORY_LL;
    if (i && isSmall) goesOn++;
  }
  bool const isWide = right - left > 10 * At(lines[0]).size;
  return goesOn * 2 >= lines.size() - 1 || (isWide && lines.size() > 2 && full * 10 >= lines.size() * 6);
}

// ---- The result -----------------------------------------------------------------------------------------------------

// What cannot be cut is read as it was drawn, and annotations behind what they stand beside or below.
void ReadingOrder::Take(Place begin, Place end) {
  size_t const first = result_.size();
  for (Place block = begin; block != end; ++block) {
    size_t place = result_.size();
    constexpr size_t kFar = 1000;  // lines
    if (block->owner && !options_.noXYSort && place - first < kFar) {
      Line const& line = At(inBlocks_[block->begin]);
      while (place > first) {
        Line const& before = At(result_[place - 1].line);
        bool const isLevel = std::abs(before.base - line.base) < 0.5F * line.size;
        if (before.owner == line.owner || (isLevel ? before.left <= line.left : before.base > line.base)) break;
        place--;
      }
    }
    for (uint32_t i = block->begin; i < block->end; i++, place++) {
      result_.insert(result_.begin() + static_cast<ptrdiff_t>(place), ReadLine{inBlocks_[i]});
    }
  }
}

// Only in the direction of most text: turned headings of columns go on from left to right.
bool ReadingOrder::IsDrawnBelow(Line const& line, Line const& above) const {
  uint32_t const main = At(result_[0].line).direction;
  return line.drawn > above.drawn && line.direction == main && above.direction == main &&
         line.base < above.base - 0.3F * above.size && line.left < above.right && line.right > above.left;
}

// What the structure leaves out stays behind the line that it follows on the page. So does all from a line on that was
// also drawn below the one before: an office puts the items of a list together, wherever paragraphs stand between them,
// and footnotes into the text.
void ReadingOrder::FollowStructure() {
  if (page_.tagged.empty() || options_.noXYSort) return;
  struct Numbered {
    uint32_t number;
    size_t place;  // without the structure
  };
  std::vector<Numbered> numbered;
  size_t tagged = 0;
  uint32_t least = 0;
  for (ReadLine const& read : result_) {
    uint32_t const glyph = lines_.glyphs[At(read.line).begin];
    auto const tag = std::upper_bound(page_.tagged.begin(), page_.tagged.end(), glyph,
                                      [](uint32_t place, PageGlyphs::Tagged const& one) { return place < one.glyph; });
    uint32_t number = tag == page_.tagged.begin() ? 0 : std::prev(tag)->number;
    tagged += number > 0;
    if (!numbered.empty()) {
      uint32_t const before = numbered.back().number;
      Line const& last = At(result_[numbered.back().place].line);
      if (number && number < before && IsDrawnBelow(At(read.line), last)) least = before;
      if (!number || number < least) number = before;
    }
    numbered.push_back({number, numbered.size()});
  }
  if (tagged * 2 < result_.size()) return;
  std::stable_sort(numbered.begin(), numbered.end(),
                   [](Numbered const& a, Numbered const& b) { return a.number < b.number; });
  // The tags of spreadsheets may lead to the cells of a row that stand a little lower before all others.
  auto const lineOf = [&](Numbered const& one) -> Line const& { return At(result_[one.place].line); };
  for (auto begin = numbered.begin(), end = begin; begin != numbered.end() && !isRightToLeft_; begin = end) {
    Line const& first = lineOf(*begin);
    end = std::find_if(begin, numbered.end(), [&](Numbered const& one) {
      Line const& line = lineOf(one);
      return line.direction != first.direction || std::abs(line.base - first.base) > 0.1F * first.size;
    });
    std::sort(begin, end, [](Numbered const& a, Numbered const& b) { return a.place < b.place; });
  }
  std::vector<ReadLine> const found = result_;
  for (size_t i = 0; i < numbered.size(); i++) result_[i] = found[numbered[i].place];
}

void ReadingOrder::NoteEnds() {
  for (size_t i = 0; i + 1 < result_.size(); i++) {
    Line const &line = At(result_[i].line), &next = At(result_[i + 1].line);
    if (line.direction != next.direction) {
      result_[i].endsRegion = true;
      continue;
    }
    float const size = std::max(line.size, next.size), step = line.base - next.base;
    bool const isLevel = std::abs(step) < 0.3F * size;
    result_[i].endsRow = !isLevel;
    bool const isBelow = step > 0 && (step < 2.2F * size || options_.ignoreLineGaps) && next.left < line.right + size &&
                         next.right > line.left - size;
    result_[i].endsRegion = !isLevel && !isBelow;
  }
  if (!result_.empty()) result_.back().endsRegion = true;
}

std::vector<ReadLine> ReadingOrder::Find() {
  bool const isRightToLeft = RunsFromRight(page_);

  // Text that runs in other directions than most comes last.
  struct Group {
    std::vector<uint32_t> lines;
    size_t glyphs = 0;
  };
  std::vector<Group> groups;
  std::vector<size_t> groupOf(page_.directions.size(), SIZE_MAX);
  for (uint32_t i = 0; i < lines_.lines.size(); i++) {
    size_t& group = groupOf[At(i).direction];
    if (group == SIZE_MAX) {
      group = groups.size();
      groups.emplace_back();
    }
    groups[group].lines.push_back(i);
    groups[group].glyphs += At(i).end - At(i).begin;
  }
  auto const main = std::max_element(groups.begin(), groups.end(),
                                     [](Group const& a, Group const& b) { return a.glyphs < b.glyphs; });
  if (main != groups.end()) std::rotate(groups.begin(), main, main + 1);
  for (Group& group : groups) {
    isRightToLeft_ = isRightToLeft && !page_.directions[At(group.lines[0]).direction].IsMirrored();
    if (isRightToLeft_) TurnRows(group.lines);
    Blocks blocks = FindBlocks(group.lines);
    if (!options_.noXYSort) {
      constexpr float kThreeLines = 4.5F;  // of what was bought, beside a single amount
      if (PutColumnsIntoRows(group.lines, FindBlocks(group.lines, kThreeLines))) blocks = FindBlocks(group.lines);
      constexpr int kMostRounds = 2;  // names may come together when the numbers between them go
      PartAmountsOfNames(blocks);
      for (int i = 0; i < kMostRounds && PutNumbersBehindNames(group.lines, blocks); i++) {
        blocks = FindBlocks(group.lines);
        PartAmountsOfNames(blocks);
      }
    }
    Dissolve(blocks);
    Arrange(blocks.begin(), blocks.end(), 0);
  }
  isRightToLeft_ = isRightToLeft;
  FollowStructure();
  NoteEnds();
  return std::move(result_);
}

}  // namespace

std::vector<ReadLine> FindReadingOrder(PageGlyphs const& page, Lines const& lines, WordOptions const& options) {
  return ReadingOrder(page, lines, options).Find();
}
