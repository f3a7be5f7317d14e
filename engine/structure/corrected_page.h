// A corrected page that takes the place of its old version in a document, such as a contents page: what the links of
// both tell about the other pages.
//
//   CorrectedPage const page(number, pageCount, distances, linksOfOld, linksOfNew);
//   for (auto const& [there, here] : page.FindNeighbours(pagesWithTheSameText)) …
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

class CorrectedPage {
 public:
  using Pages = std::map<int32_t, int32_t>;  // numbers in the target, by those in the source

  struct Distances {  // from the source to the target
    int32_t ofPage, ofEnds;
  };
  // The numbers of the pages that the links lead to; -1: nowhere.
  CorrectedPage(int32_t number, int32_t pageCount, Distances distances, std::vector<int32_t> old,
                std::vector<int32_t> now);

  // These pages are known to be the same.
  Pages FindNeighbours(Pages const& same) const;

 private:
  Pages FindByLinks() const;

  struct Link {
    int32_t old, now;
    int32_t Distance() const { return old - now; }
  };
  Link FromStart(size_t i) const { return {old_[i], now_[i]}; }
  Link FromEnd(size_t i, size_t kept) const { return {old_[i + old_.size() - kept], now_[i + now_.size() - kept]}; }

  struct Range {
    size_t first, end;
  };
  // Where leaving out a link makes the least difference to the others. Links in this range may mean other pages.
  Range FindChange(size_t kept) const;
  // Empty if the links do not lead to the same pages. Others may have come between these, or have gone from there.
  Pages Match(Range change, size_t kept) const;
  // Whether no page has come or gone between this one and the beginning or the end.
  bool HasKeptDistance(int32_t page) const;
  // Pages between two that are as far from those in the target.
  void AddBetween(Pages& pages) const;

  int32_t const number_, pageCount_;  // in the source
  Distances const distances_;
  std::vector<int32_t> old_, now_;
};
