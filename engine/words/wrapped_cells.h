// Cells of tables that have several lines. Most programs draw a table cell by cell, as it is read; spreadsheets draw
// such cells behind all others.
#pragma once

#include <unordered_map>

#include "engine/words/line_blocks.h"

class WrappedCells : public LineBlocks {
 public:
  using LineBlocks::LineBlocks;

 protected:
  using Place = std::vector<uint32_t>::const_iterator;
  using LinesBeside = std::unordered_map<uint32_t, std::vector<uint32_t>>;
  struct Moves {
    std::unordered_set<uint32_t> moved;
    LinesBeside before, behind;
  };

  // Takes the moved lines from their places, and puts them before and behind others, or where one of them was.
  static void Move(std::vector<uint32_t>& lines, std::unordered_set<uint32_t> const& moved, LinesBeside const& before,
                   LinesBeside const& behind);

  void PutWrappedCellsIntoRows(std::vector<uint32_t>& lines);
  void NoteWrappedCells(std::vector<uint32_t> const& lines);
  bool IsAmount(Line const& line) const;
  std::u16string TextOf(Line const& line) const;  // with a blank between words

  static bool AreAligned(Line const& a, Line const& b) {
    float const left = std::abs(a.left - b.left), right = std::abs(a.right - b.right),
                middle = std::abs(a.left + a.right - b.left - b.right) / 2;
    return std::min({left, right, middle}) < 0.03F * a.size;
  }
  bool IsReadBehind(Line const& next, Line const& line) const {
    return isRightToLeft_ ? next.right <= line.left : next.left >= line.right;
  }

  static constexpr std::ptrdiff_t kMostInRow = 300;  // lines; real ones have far less

  std::unordered_set<uint32_t> inRows_;  // what was put there

 private:
  struct CellLines {
    Place begin, end;
    Line box;  // around them all, at the height of the first one
    float bottom;
    std::ptrdiff_t Count() const { return end - begin; }
  };
  struct Drawn {
    uint32_t line;
    std::ptrdiff_t place;
  };
  struct Sheet {
    std::vector<uint32_t> const& lines;
    std::vector<Drawn> byHeight;
    std::unordered_set<uint32_t> wrapped;  // those of the cells that were found
  };
  struct Row {
    std::vector<Drawn> drawn;  // one after the other
    bool isNext = false;       // it is below the cell, which has nothing beside it
  };
  struct Wrapped : CellLines {
    uint32_t neighbour;  // that it stands before or behind
    bool isBefore;
    bool isInColumn;  // of other cells
    size_t others;    // in its row
  };

  CellLines CellAt(Place begin, Place end) const;
  std::vector<Wrapped> FindWrappedCells(std::vector<uint32_t> const& lines) const;
  std::vector<Drawn>::const_iterator FirstBelow(Sheet const& sheet, float base) const;
  bool IsFooter(Sheet const& sheet, uint32_t line) const;
  Row RowOf(CellLines const& cell, Sheet const& sheet) const;
  bool IsLevelWith(CellLines const& cell, Row const& row, Sheet const& sheet) const;
  bool IsInColumn(CellLines const& cell, Sheet const& sheet) const;
  bool AreInSheet(std::vector<Wrapped>::const_iterator first, std::vector<Wrapped>::const_iterator last, Place end,
                  std::vector<uint32_t> const& lines) const;
  std::vector<CellLines> RowAt(Place begin, Place end) const;
};
