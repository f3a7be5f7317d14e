// The lines of a page as parts of its layout: which were drawn one below the other, and which stand beside each other.
#pragma once

#include <algorithm>
#include <cmath>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "engine/words/lines.h"

// Lines that were drawn one below the other: a paragraph, the cell of a table, a heading.
struct Block {
  uint32_t begin, end;  // in LineBlocks::inBlocks_
  float left, right, bottom, top, size;
  uint32_t owner;

  void Add(Line const& line) {
    end++;
    left = std::min(left, line.left);
    right = std::max(right, line.right);
    bottom = std::min(bottom, line.base);
  }
};

inline bool IsLevelBehind(Line const& next, Line const& line) {
  return next.left > line.right && std::abs(next.base - line.base) < 0.3F * line.size;
}

class LineBlocks {
 public:
  LineBlocks(PageGlyphs const& page, Lines const& lines, WordOptions const& options)
      : page_(page), lines_(lines), options_(options) {}

 protected:
  static constexpr float kFarthestStep = 2.1F;  // ems, from line to line

  using Blocks = std::vector<Block>;
  Blocks FindBlocks(std::vector<uint32_t> const& lines, float most = kFarthestStep);
  Block BlockOf(uint32_t place) const;  // of a single line
  void TurnRows(std::vector<uint32_t>& lines) const;

  struct Cell {
    uint32_t line;
    uint32_t drawn;  // its place in inBlocks_
    Block const* block;
    bool isNumber;
  };
  using Cells = std::vector<Cell>;
  Cells CellsByHeight(Blocks const& blocks) const;
  Cells CellsBehind(Line const& name, Cells const& byHeight) const;  // on its line, from left to right
  Cells CellsLevelWith(Line const& line, float left, Cells const& byHeight) const;

  Line const& At(uint32_t number) const { return lines_.lines[number]; }
  bool IsNumber(Line const& line) const;
  bool IsSign(Line const& line) const;
  bool GoOn(std::vector<uint32_t> const& lines) const;
  bool IsRunningText(std::vector<uint32_t>& lines) const;
  bool AreFull(std::vector<uint32_t> const& lines) const;
  bool AreFewWords(std::vector<uint32_t> const& lines) const;
  template <class Is>
  size_t CountIn(Line const& line, Is is) const {  // of its units
    size_t count = 0;
    for (uint32_t i = line.begin; i < line.end; i++) {
      std::u16string_view const text = page_.glyphs[lines_.glyphs[i]].Text();
      count += std::count_if(text.begin(), text.end(), is);
    }
    return count;
  }

  PageGlyphs const& page_;
  Lines const& lines_;
  WordOptions const& options_;
  std::vector<uint32_t> inBlocks_;         // the numbers of lines, block by block
  std::unordered_set<uint32_t> withLast_;  // those that belong to the block of the one before
  std::unordered_set<uint32_t> inOwn_;     // those that begin a block
  std::unordered_set<uint32_t> wrapped_;   // those of cells that have several, where a number has them all
  bool isRightToLeft_ = false;

 private:
  void PartAboveColumns(Blocks& blocks) const;
  uint32_t FirstInColumn(Block const& block, Cells const& byHeight) const;
  bool BeginsParagraph(uint32_t place, Block const& block) const;
  bool Follows(Block const& block, Line const& last, Line const& next, float most) const;
  bool HasFewWords(Line const& line) const;
};
