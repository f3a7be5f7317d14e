/*
 * Works out which pages of the source and the target are the same by comparing the links of a
 * page's old and new versions. `FindByLinks` first pairs all links, then leaves out a stretch
 * where one may have changed, and at last assumes that everything moved as far as the page itself.
 * `FindNeighbours` checks the result against pages that are known to be the same, which prevail,
 * and `AddBetween` fills in linked pages between matches.
 */
#include "engine/structure/corrected_page.h"

#include <algorithm>
#include <iterator>
#include <utility>

CorrectedPage::CorrectedPage(int32_t number, int32_t pageCount, Distances distances, std::vector<int32_t> old,
                             std::vector<int32_t> now)
    : number_(number), pageCount_(pageCount), distances_(distances), old_(std::move(old)), now_(std::move(now)) {
  if (now_.empty() || now_.front() <= now_.back()) return;
  std::reverse(old_.begin(), old_.end());  // some programs list them from the bottom
  std::reverse(now_.begin(), now_.end());
}

CorrectedPage::Pages CorrectedPage::FindNeighbours(Pages const& same) const {
  Pages pages = FindByLinks();
  if (same.empty()) return pages;
  bool const isRight = std::all_of(same.begin(), same.end(), [&pages](auto const& known) {
    auto const found = pages.find(known.first);
    return found == pages.end() || found->second == known.second;
  });
  // One contradiction discredits all that the links told, so only the page itself is kept.
  if (!isRight) pages = {{number_, number_ + distances_.ofPage}};
  pages.insert(same.begin(), same.end());
  AddBetween(pages);
  return pages;
}

CorrectedPage::Pages CorrectedPage::FindByLinks() const {
  size_t const common = std::min(old_.size(), now_.size());
  bool const areAsMany = old_.size() == now_.size();
  Pages pages = areAsMany ? Match({common, common}, common) : Pages();
  if (!pages.empty()) return pages;
  size_t const kept = areAsMany && common ? common - 1 : common;  // one has come, has gone or was corrected
  if (kept) pages = Match(FindChange(kept), kept);
  if (!pages.empty()) {
    // Gaps are filled only if more than half of the new links were paired: 3 of 5 will do, 3 of 6
    // will not.
    if (2 * kept > now_.size()) AddBetween(pages);
    return pages;
  }
  for (int32_t const page : old_) {
    if (page >= 0) pages[page - distances_.ofPage] = page;
  }
  return pages;
}

// Pairs before the cut are counted from the start, the others from the end, and the cut with the
// fewest jumps in distance wins. With old links 3, 5, 7, new ones 3, 4, 6, 8 and distances 0 and
// -1, cuts at 0 and 1 both give one jump. So the range is 0 to 1: old 3 may belong to new 3 or 4,
// and `Match` skips it.
CorrectedPage::Range CorrectedPage::FindChange(size_t kept) const {
  std::vector<size_t> jumps(kept + 1);  // from there to the end
  int32_t next = distances_.ofEnds;
  for (size_t i = kept; i-- > 0;) {
    int32_t const distance = FromEnd(i, kept).Distance();
    jumps[i] = jumps[i + 1] + (distance != next);
    next = distance;
  }
  Range best{};
  size_t fewest = SIZE_MAX, before = 0;
  int32_t last = distances_.ofPage;
  for (size_t i = 0; i <= kept; i++) {
    next = i < kept ? FromEnd(i, kept).Distance() : distances_.ofEnds;
    size_t const all = before + (last != next) + jumps[i];
    if (all < fewest) fewest = all, best.first = i;
    if (all == fewest) best.end = i;
    if (i == kept) break;
    int32_t const distance = FromStart(i).Distance();
    before += distance != last;
    last = distance;
  }
  return best;
}

CorrectedPage::Pages CorrectedPage::Match(Range change, size_t kept) const {
  Pages pages = {{number_, number_ + distances_.ofPage}};
  for (size_t i = 0; i < kept; i++) {
    if (i >= change.first && i < change.end) continue;
    Link const link = i < change.first ? FromStart(i) : FromEnd(i, kept);
    if (link.old < 0 || link.now < 0) continue;
    if (link.Distance() != distances_.ofPage && HasKeptDistance(link.now)) return {};
    // One page of the source cannot be two in the target.
    if (pages.try_emplace(link.now, link.old).first->second != link.old) return {};
  }
  if (pages.size() == 1) return {};
  auto const isWrong = [](auto const& page, auto const& next) { return page.second >= next.second; };
  // Pages must keep their order: 4 to 6 and 5 to 6 would not do.
  return std::adjacent_find(pages.begin(), pages.end(), isWrong) == pages.end() ? pages : Pages();
}

bool CorrectedPage::HasKeptDistance(int32_t page) const {
  return page < number_ ? !distances_.ofPage : distances_.ofPage == distances_.ofEnds;
}

void CorrectedPage::AddBetween(Pages& pages) const {
  Pages known = pages;
  // These ends give each page from 0 to `pageCount_` - 1 a neighbour on both sides. If 2 is 3 and
  // 6 is 7 in the target, 4 becomes 5.
  known.insert({{-1, -1}, {pageCount_, pageCount_ + distances_.ofEnds}});
  for (int32_t const page : now_) {
    if (page < 0) continue;
    auto const next = known.lower_bound(page), last = std::prev(next);
    if (next->second - next->first == last->second - last->first) pages[page] = page + last->second - last->first;
  }
}
