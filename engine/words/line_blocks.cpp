#include "engine/words/line_blocks.h"

#include <utf8proc.h>

#include "engine/api/utf.h"
#include "engine/base/letters.h"

// ---- Blocks ---------------------------------------------------------------------------------------------------------

bool LineBlocks::Follows(Block const& block, Line const& last, Line const& next, float most) const {
  float const size = std::max(last.size, next.size), step = last.base - next.base;
  if (size > 1.3F * std::min(last.size, next.size) || last.owner != next.owner) return false;
  if (step > 0.6F * size && step < most * size) return next.left < block.right && next.right > block.left;
  // The rest of a line, behind a large gap that the lines above cover.
  float const gap = std::max(next.left - last.right, isRightToLeft_ ? last.left - next.right : -1);
  return std::abs(step) < 0.3F * size && gap >= 0 && gap < 3 * size && block.top - last.base > size &&
         next.left >= block.left - size && next.right <= block.right + size;
}

// Parts of a line that wide gaps leave were drawn from the left where it is read from the right. Those in other
// letters, such as a name with its number, are read so, too. What stands farther away may be the next cell of a table,
// unless a line above or below covers the gap.
void LineBlocks::TurnRows(std::vector<uint32_t>& lines) const {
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

LineBlocks::Blocks LineBlocks::FindBlocks(std::vector<uint32_t> const& lines, float most) {
  Blocks blocks;
  inBlocks_ = lines;
  Line const* last = nullptr;
  for (uint32_t end = 1; end <= lines.size(); end++) {
    Line const& line = At(lines[end - 1]);
    // What stands below a heading may begin a row of numbers that is drawn at one go.
    bool const beginsRow =
        end < lines.size() && IsNumber(line) && IsNumber(At(lines[end])) && IsLevelBehind(At(lines[end]), line);
    bool const begins = !last || beginsRow || inOwn_.count(lines[end - 1]);
    if (withLast_.count(lines[end - 1]) || (!begins && Follows(blocks.back(), *last, line, most))) {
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
void LineBlocks::PartAboveColumns(Blocks& blocks) const {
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
uint32_t LineBlocks::FirstInColumn(Block const& block, Cells const& byHeight) const {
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
bool LineBlocks::BeginsParagraph(uint32_t place, Block const& block) const {
  Line const &last = At(inBlocks_[place - 1]), &line = At(inBlocks_[place]);
  auto const fontAt = [&](uint32_t glyph) -> Ref<Font> const& {
    return page_.LookOf(page_.At(lines_.glyphs[glyph])).font;
  };
  if (std::abs(last.size - line.size) > 0.05F * line.size || fontAt(last.end - 1) != fontAt(line.end - 1)) return true;
  if (place + 1 < block.end && last.base - line.base > 1.1F * (line.base - At(inBlocks_[place + 1]).base)) return true;
  return place > block.begin + 1 && last.right < At(inBlocks_[place - 2]).right - 1.5F * last.size;
}

Block LineBlocks::BlockOf(uint32_t place) const {
  Line const& line = At(inBlocks_[place]);
  // Only what small letters cover counts: the others may reach into lines above and below.
  return {place, place + 1, line.left, line.right, line.base, line.base + 0.5F * line.size, line.size, line.owner};
}

// ---- What stands beside each other ----------------------------------------------------------------------------------

LineBlocks::Cells LineBlocks::CellsByHeight(Blocks const& blocks) const {
  Cells cells;
  for (Block const& block : blocks) {
    size_t const count = block.end - block.begin;
    size_t numbers = 0;
    for (uint32_t i = block.begin; i < block.end; i++) {
      bool const isNumber = !wrapped_.count(inBlocks_[i]) && IsNumber(At(inBlocks_[i]));
      cells.push_back({inBlocks_[i], i, &block, isNumber});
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

LineBlocks::Cells LineBlocks::CellsBehind(Line const& name, Cells const& byHeight) const {
  return CellsLevelWith(name, name.right, byHeight);
}

LineBlocks::Cells LineBlocks::CellsLevelWith(Line const& name, float left, Cells const& byHeight) const {
  float const near = 0.4F * name.size;  // browsers center the numbers of a table
  Cells level;
  auto const first = std::partition_point(byHeight.begin(), byHeight.end(),
                                          [&](Cell const& cell) { return At(cell.line).base > name.base + near; });
  constexpr std::ptrdiff_t kMostInRow = 300;  // real ones have far less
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

// ---- What lines say -------------------------------------------------------------------------------------------------

// One or two, as names and versions are. Chinese, Japanese and Korean lines have more.
bool LineBlocks::HasFewWords(Line const& line) const {
  int gaps = 0;
  Glyph const* last = nullptr;
  for (uint32_t i = line.begin; i < line.end; i++) {
    Glyph const& glyph = page_.glyphs[lines_.glyphs[i]];
    if (!glyph.length || glyph.kind == CharacterKind::Blank) continue;
    gaps += last && glyph.start - last->end > kWordGap * line.size;
    if (IsUpright(glyph) || gaps > 1) return false;
    last = &glyph;
  }
  return true;
}

bool LineBlocks::IsNumber(Line const& line) const { return CountIn(line, IsDigit) > 0 && !CountIn(line, IsLetter); }

// Such as a dash, or that of a currency or of percent.
bool LineBlocks::IsSign(Line const& line) const {
  auto const isSign = [](char32_t unit) {
    utf8proc_category_t const category = CategoryOf(unit);
    return unit == '%' || category == UTF8PROC_CATEGORY_PD || category == UTF8PROC_CATEGORY_SC ||
           category == UTF8PROC_CATEGORY_SM;
  };
  return CountIn(line, isSign) > 0 && !CountIn(line, IsLetter);
}

// Whether more than half of them are.
bool LineBlocks::AreFewWords(std::vector<uint32_t> const& lines) const {
  auto const words = std::count_if(lines.begin(), lines.end(), [&](uint32_t line) { return HasFewWords(At(line)); });
  return static_cast<size_t>(words) * 2 > lines.size();
}

// Whether half of the lines begin in the middle of a sentence.
bool LineBlocks::GoOn(std::vector<uint32_t> const& lines) const {
  auto const isSmall = [&](uint32_t line) {
    std::u16string_view const start = page_.glyphs[lines_.glyphs[At(line).begin]].Text();
    return !start.empty() && IsSmallLetter(CharacterAt(start, 0));
  };
  auto const small = std::count_if(lines.begin() + 1, lines.end(), isSmall);
  return static_cast<size_t>(small) * 2 >= lines.size() - 1;
}

// Whether lines go on from one to the next: the next one begins in the middle of a sentence, or all are full.
bool LineBlocks::IsRunningText(std::vector<uint32_t>& lines) const {
  if (lines.size() < 2) return false;
  std::stable_sort(lines.begin(), lines.end(), [&](uint32_t a, uint32_t b) { return At(a).base > At(b).base; });
  float left = At(lines[0]).left, right = At(lines[0]).right;
  for (uint32_t const line : lines) {
    left = std::min(left, At(line).left);
    right = std::max(right, At(line).right);
  }
  bool const isWide = right - left > 10 * At(lines[0]).size;
  return GoOn(lines) || (isWide && lines.size() > 2 && AreFull(lines));
}

// Whether most of them end near the longest one.
bool LineBlocks::AreFull(std::vector<uint32_t> const& lines) const {
  float right = -HUGE_VALF;
  for (uint32_t const line : lines) right = std::max(right, At(line).right);
  auto const full = std::count_if(lines.begin(), lines.end(),
                                  [&](uint32_t line) { return At(line).right > right - 1.5F * At(line).size; });
  return static_cast<size_t>(full) * 10 >= lines.size() * 6;
}
