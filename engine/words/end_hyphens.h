// Learns from the words of a page whether a hyphen at the end of a line is the word's own.
//
// Nobody can tell by itself whether "wait-" and "free" are "wait-free", or "Open-" and "Office" are "OpenOffice". So
// words are found once, all hyphens noted; where the page shows that some were taken wrongly, they are found again.
#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/words/words.h"

struct EndHyphen {
  uint32_t line, word, unit;  // the word's first unit, and the one behind the hyphen, which may be left out
  bool isLeftOut;
  bool isInAddress;  // of a kind that may be broken like other words
  bool isUnclear;    // kept, though the line's end may have made it
  bool isInHeading;  // in capitals, on a stretched line that is longer than the names in tables
};

class EndHyphens {
 public:
  explicit EndHyphens(PageWords const& found) : found_(found) {}

  void Note(EndHyphen const& hyphen) { hyphens_.push_back(hyphen); }

  // Whether some were taken wrongly.
  bool LearnFromWholeWords();

  // Whether the text leaves out the hyphen of a line, as far as the page shows it.
  bool IsLeftOut(uint32_t line, bool otherwise) const {
    auto const known = leftOut_.find(line);
    return known == leftOut_.end() ? otherwise : known->second;
  }

 private:
  Word const& WordAt(size_t unit) const;
  bool HasWholeWord(std::u16string_view page, std::u16string_view word) const;
  bool IsMistaken(EndHyphen const& hyphen, std::u16string_view page, size_t begin, size_t end, bool breaksWords) const;

  PageWords const& found_;
  std::vector<EndHyphen> hyphens_;
  std::unordered_map<uint32_t, bool> leftOut_;     // by their lines
  bool isEnglish_ = false, isPortuguese_ = false;  // the page, at least partly
};
