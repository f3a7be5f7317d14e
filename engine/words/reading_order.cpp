#include "engine/words/reading_order.h"

#include <algorithm>
#include <numeric>

#include "engine/base/letters.h"
#include "engine/words/logical_order.h"
#include "engine/words/table_rows.h"

namespace {

constexpr int kMostDepth = 64;

// How blank strips cut blocks apart, in one direction.
struct Parts {
  std::vector<int> of;         // for each block
  std::vector<int> crossings;  // for each strip: how often the order of drawing leads over it
  int Count() const { return static_cast<int>(crossings.size()) + 1; }
  int Least() const { return *std::min_element(crossings.begin(), crossings.end()); }
};

class ReadingOrder : private TableRows {
 public:
  using TableRows::TableRows;

  std::vector<ReadLine> Find();

 private:
  using Place = Blocks::iterator;

  void Dissolve(Blocks& blocks);
  void Arrange(Place begin, Place end, int depth);
  void Split(Place begin, Place end, std::vector<int> const& partOf, int parts, int depth);
  void Take(Place begin, Place end);
  std::vector<bool> FindColumnsOfText(Place begin, Place end, Parts const& rows) const;
  using Rows = std::vector<std::vector<Block const*>>;
  std::vector<bool> GoOnBelow(Rows const& rows, int first, int last, std::vector<int> const& crossings,
                              float middle) const;
  bool IsDrawnBelow(Line const& line, Line const& above) const;
  bool IsInRow(uint32_t line, uint32_t before) const;
  void FollowStructure();
  void NoteEnds();

  std::vector<ReadLine> result_;
};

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
    float gap = 0;  // above the last row
    int last = first;
    for (; last < rows.Count(); last++) {
      Block const& lone = *blocksOf[last][0];
      bool const isFooter = last + 1 == rows.Count() && blocksOf[last].size() == 1 && lone.end - lone.begin == 1 &&
                            bottom - lone.top > 2 * lone.size;
      if (isFooter) break;  // it belongs to none of the columns
      float top = -HUGE_VALF;
      for (Block const* const block : blocksOf[last]) top = std::max(top, block->top);
      gap = bottom - top;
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
      // The parts of a footer are drawn one after the other, wherever the columns are.
      std::vector<Block const*> const& lowest = blocksOf[last - 1];
      constexpr size_t kFewest = 8;  // lines of a column: signatures of two people are none
      bool const areColumns = last > first + 1 && std::min(left.size(), right.size()) > kFewest;
      bool isFooter = last == rows.Count() && areColumns;
      for (size_t i = 0; i < lowest.size(); i++) {
        bool const isNext = i == 0 || lowest[i] == lowest[i - 1] + 1;
        isFooter = isFooter && isNext && lowest[i]->end - lowest[i]->begin == 1 && gap > 2 * lowest[i]->size;
      }
      if (isFooter) joined[last - 2] = false;
    }
    first = last - 1;
  }
  return joined;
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

// Browsers and spreadsheets tag columns one after the other, also those of names and their amounts. Whether a line
// stays behind another one: it was put there, or drawn there and begins with a number, such as "163 elected".
bool ReadingOrder::IsInRow(uint32_t line, uint32_t before) const {
  std::u16string_view const start = page_.glyphs[lines_.glyphs[At(line).begin]].Text();
  bool const isAmount = IsNumber(At(line)) || (!start.empty() && IsDigit(start[0]));
  return IsLevelBehind(At(line), At(before)) && (inRows_.count(line) || (isAmount && line == before + 1));
}

// What the structure leaves out stays behind the line that it follows on the page. So does all from a line on that was
// also drawn below the one before: an office puts the items of a list together, wherever paragraphs stand between them,
// and footnotes into the text.
void ReadingOrder::FollowStructure() {
  if (page_.tagged.empty() || options_.noXYSort) return;
  struct Numbered {
    uint32_t number;
    size_t begin, end;  // a line, and those behind it that the structure leaves out
  };
  std::vector<Numbered> numbered;
  size_t tagged = 0;
  uint32_t least = 0;
  for (size_t i = 0; i < result_.size(); i++) {
    Line const& line = At(result_[i].line);
    auto const tag = std::upper_bound(page_.tagged.begin(), page_.tagged.end(), lines_.glyphs[line.begin],
                                      [](uint32_t place, PageGlyphs::Tagged const& one) { return place < one.glyph; });
    uint32_t const number = tag == page_.tagged.begin() ? 0 : std::prev(tag)->number;
    tagged += number > 0;
    bool const isInRow = i && (withLast_.count(result_[i].line) || IsInRow(result_[i].line, result_[i - 1].line));
    if ((!number || isInRow) && i) {
      numbered.back().end++;
      continue;
    }
    uint32_t const before = i ? numbered.back().number : 0;
    if (number < before && IsDrawnBelow(line, At(result_[i - 1].line))) least = before;
    numbered.push_back({number < least ? before : number, i, i + 1});
  }
  if (tagged * 3 < result_.size() * 2) return;  // spreadsheets may tag some cells only
  std::stable_sort(numbered.begin(), numbered.end(),
                   [](Numbered const& a, Numbered const& b) { return a.number < b.number; });
  // The tags of spreadsheets may lead to the cells of a row that stand a little lower before all others.
  auto const lineOf = [&](Numbered const& one) -> Line const& { return At(result_[one.begin].line); };
  for (auto begin = numbered.begin(), end = begin; begin != numbered.end() && !isRightToLeft_; begin = end) {
    Line const& first = lineOf(*begin);
    end = std::find_if(begin, numbered.end(), [&](Numbered const& one) {
      Line const& line = lineOf(one);
      return line.direction != first.direction || std::abs(line.base - first.base) > 0.2F * first.size;
    });
    std::sort(begin, end, [](Numbered const& a, Numbered const& b) { return a.begin < b.begin; });
  }
  std::vector<ReadLine> const found = std::move(result_);
  result_.clear();
  for (Numbered const& one : numbered) {
    result_.insert(result_.end(), found.begin() + static_cast<ptrdiff_t>(one.begin),
                   found.begin() + static_cast<ptrdiff_t>(one.end));
  }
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
    if (!options_.noXYSort) {
      PutWrappedCellsIntoRows(group.lines);
      PutLaterCellsIntoRows(group.lines);
      PutColumnsBetweenCells(group.lines);
      PutMarksBeforeItems(group.lines);
      PutAnswersBehindQuestions(group.lines);
      PutAddressesTogether(group.lines);
      NoteWrappedCells(group.lines);
    }
    if (isRightToLeft_) TurnRows(group.lines);
    Blocks blocks = FindBlocks(group.lines);
    if (!options_.noXYSort) {
      constexpr float kThreeLines = 4.5F;  // of what was bought, beside a single amount
      Blocks wide = FindBlocks(group.lines, kThreeLines);
      if (PutColumnsIntoRows(group.lines, wide)) {
        wide = FindBlocks(group.lines, kThreeLines);
        blocks = FindBlocks(group.lines);
      }
      if (PutValuesBehindLabels(group.lines, blocks, wide)) blocks = FindBlocks(group.lines);
      constexpr int kMostRounds = 2;  // names may come together when the numbers between them go
      PartAmountsOfNames(blocks);
      for (int i = 0; i < kMostRounds && PutNumbersBehindNames(group.lines, blocks); i++) {
        blocks = FindBlocks(group.lines);
        PartAmountsOfNames(blocks);
      }
      if (PutNumbersIntoRows(group.lines, blocks)) {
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
  for (ReadLine& line : result_) line.runsFromLeft = RunsFromLeft(line.line);
  return std::move(result_);
}

}  // namespace

std::vector<ReadLine> FindReadingOrder(PageGlyphs const& page, Lines const& lines, WordOptions const& options) {
  return ReadingOrder(page, lines, options).Find();
}
