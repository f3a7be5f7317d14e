// Puts the lines of tables into the order of their rows where a program has drawn them otherwise.
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/words/later_text.h"

// Moves the lines of tables into row order by rewriting a list of line numbers in place. The steps
// that do this are protected, so a derived class chooses when they run, and they take the blocks
// as read-only input. The private helpers are const: they can read the set of lines kept between
// calls, but only the steps can add to it.
class TableRows : public LaterText {
 public:
  using LaterText::LaterText;

 protected:
  bool PutColumnsIntoRows(std::vector<uint32_t>& lines, Blocks const& blocks);
  bool PutValuesBehindLabels(std::vector<uint32_t>& lines, Blocks const& blocks, Blocks const& wide);
  bool PutNumbersBehindNames(std::vector<uint32_t>& lines, Blocks const& blocks);
  bool PutNumbersIntoRows(std::vector<uint32_t>& lines, Blocks const& blocks);
  // Changes only the blocks passed in, not this object, so later steps see the parting only if
  // they are given these same blocks.
  void PartAmountsOfNames(Blocks& blocks) const;

 private:
  // The pointers own nothing and hold only while the blocks they point to stay in place.
  std::vector<Block const*> ColumnsBeside(Block const& amounts, Cells const& byHeight) const;
  bool AreAmounts(Block const& block) const;
  bool AreInOneColumn(Block const& block) const;
  std::vector<uint32_t> WithValues(std::vector<uint32_t> const& labels, Cells const& byHeight) const;
  // Takes the names by mutable reference although it answers a question, so pass a copy if the
  // list must stay as it was.
  bool AreNamesOfNumbers(std::vector<uint32_t>& names, Cells const& byHeight) const;
  std::u16string GlyphsOf(Line const& line) const;
  bool EndsWithDots(Line const& line) const;
  bool IsLabel(Line const& line) const;
  bool IsCellOfRow(Block const& block, std::vector<std::vector<uint32_t>> const& numbers) const;
  std::vector<std::vector<uint32_t>> NumbersBehind(std::vector<uint32_t> const& names, Cells const& byHeight,
                                                   std::unordered_set<uint32_t> const& inTables) const;
  std::vector<Cells> ColumnsOfNumbers(Cells const& byHeight) const;
  bool HasParagraph(std::vector<uint32_t> const& lines) const;
  bool IsDrawnBeside(Cell const& number, Cell const& before) const;
  Cell const* NeighbourOf(Cell const& number, Cells const& byHeight) const;
  // Holds cells by value, where NeighbourOf hands out a pointer.
  std::unordered_map<uint32_t, Cell> NeighboursOf(Cells const& column, Cells const& byHeight) const;
  // The iterator points into the level passed in, so changing that container can invalidate it.
  template <class MayBe>
  Cells::const_iterator EndOfNumbers(Cells const& level, MayBe mayBe) const;
  bool AreNumbers(Cells::const_iterator begin, Cells::const_iterator end) const;
  bool IsWord(Cell const& cell) const;

  // Lives as long as the object, so what one step enters is still there for the next.
  std::unordered_set<uint32_t> ofColumns_;  // of several tables, which have been put into rows
};
