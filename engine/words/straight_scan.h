// Recognised text of a scan that lies askew. Programs write each of its words level, at a height of its own, so that
// long lines reach the height of the next ones; or each line at an angle of its own, and short ones level.
//
//   StraightScan const scan(page);  // words stand as if it lay straight
//   Lines const lines = FindLines(page, options);
#pragma once

#include <vector>

#include "engine/words/glyphs.h"

class StraightScan {
 public:
  explicit StraightScan(PageGlyphs& page);
  ~StraightScan();  // puts the words back to where the scan shows them
  StraightScan(StraightScan const&) = delete;
  StraightScan& operator=(StraightScan const&) = delete;

 private:
  struct Place {
    float start, end, next, base;
    uint16_t direction;
  };
  struct Word {
    uint32_t begin, end;  // with the blanks behind it
    uint16_t direction;
    Point middle;  // along the text and up from it
  };
  std::vector<Word> FindWords() const;
  double SlopeOf(std::vector<Word> const& words) const;
  void JoinDirections(std::vector<Word>& words);
  void KeepPlaces();
  void Move(Word& word, Point step);

  PageGlyphs& page_;
  std::vector<Place> places_;  // of all glyphs before; empty where nothing is moved
};
