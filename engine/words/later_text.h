// Puts what programs draw behind all other text of a page where it belongs: cells of spreadsheets, and marks of lists.
#pragma once

#include <unordered_map>

#include "engine/words/line_blocks.h"

class LaterText : public LineBlocks {
 public:
  using LineBlocks::LineBlocks;

 protected:
  using LinesBeside = std::unordered_map<uint32_t, std::vector<uint32_t>>;

  // Takes the moved lines from their places, and puts them before and behind others, or where one of them was.
  static void Move(std::vector<uint32_t>& lines, std::unordered_set<uint32_t> const& moved, LinesBeside const& before,
                   LinesBeside const& behind);

  void PutWrappedCellsIntoRows(std::vector<uint32_t>& lines);
  void PutLaterCellsIntoRows(std::vector<uint32_t>& lines);
  void PutMarksBeforeItems(std::vector<uint32_t>& lines);

  // Whether such a cell does, although it has letters from right to left.
  bool RunsFromLeft(uint32_t line) const;

  static bool AreAligned(Line const& a, Line const& b) {
    float const left = std::abs(a.left - b.left), right = std::abs(a.right - b.right),
                middle = std::abs(a.left + a.right - b.left - b.right) / 2;
    return std::min({left, right, middle}) < 0.03F * a.size;
  }

  std::unordered_set<uint32_t> inRows_;  // what was put there

 private:
  using Place = std::vector<uint32_t>::const_iterator;
  struct Moves {
    std::unordered_set<uint32_t> moved;
    LinesBeside before, behind;
  };
  struct Wrapped {  // a cell of several lines
    Place begin, end;
    Line box;            // around them all
    uint32_t neighbour;  // that it stands before or behind
    bool isBefore;
    bool isInColumn;  // of other cells
    size_t others;    // in its row
  };
  std::vector<Wrapped> FindWrappedCells(std::vector<uint32_t> const& lines) const;
  Place EndOfCell(Place begin, Place end) const;
  bool FindRoomForCells(Place first, Place later, Place end, Moves& moves) const;
  bool IsMarkOfList(Line const& line) const;
  bool AreLevel(Line const& line, uint32_t other) const {
    return std::abs(At(other).base - line.base) <= 0.1F * line.size;
  }
  bool IsReadBehind(Line const& next, Line const& line) const {
    return isRightToLeft_ ? next.right <= line.left : next.left >= line.right;
  }

  std::unordered_set<uint32_t> laterCells_;
};
