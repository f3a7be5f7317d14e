// Puts what programs draw behind all other text of a page where it belongs: cells of spreadsheets, and marks of lists.
#pragma once

#include "engine/words/postal_addresses.h"

class LaterText : public PostalAddresses {
 public:
  using PostalAddresses::PostalAddresses;

 protected:
  void PutLaterCellsIntoRows(std::vector<uint32_t>& lines);
  void PutColumnsBetweenCells(std::vector<uint32_t>& lines);
  void PutMarksBeforeItems(std::vector<uint32_t>& lines);
  void PutAnswersBehindQuestions(std::vector<uint32_t>& lines);

  // Whether such a cell does, although it has letters from right to left.
  bool RunsFromLeft(uint32_t line) const;

 private:
  struct Room {  // for an answer
    size_t question;
    float left, right, base;
  };
  struct Rooms {
    std::vector<Room> rooms;        // from top to bottom
    std::vector<size_t> questions;  // the places of their last lines in the order of drawing
  };

  bool FindRoomForCells(Place first, Place later, Place end, Moves& moves) const;
  void PutIntoRows(std::vector<uint32_t>& lines, Moves const& moves);
  uint32_t RowOpenedBy(uint32_t line, std::vector<uint32_t> const& byHeight) const;
  uint32_t NextInColumn(uint32_t line, std::vector<uint32_t> const& byHeight) const;
  Moves FindItems(std::vector<uint32_t> const& lines, bool (LaterText::*isMark)(Line const&) const,
                  bool (LaterText::*isItem)(Line const&, Line const&) const) const;
  Rooms FindRooms(std::vector<uint32_t> const& lines) const;
  bool IsMarkOfList(Line const& line) const;
  bool BeginsItem(Line line) const;
  bool IsShortNumber(Line const& line) const;
  bool IsItem(Line const& line, Line const& mark) const { return std::abs(line.base - mark.base) <= 0.1F * mark.size; }
  bool IsFootnote(Line const& line, Line const& number) const;
  bool AreLevel(Line const& line, uint32_t other) const {
    return std::abs(At(other).base - line.base) <= 0.1F * line.size;
  }

  std::unordered_set<uint32_t> laterCells_;
};
