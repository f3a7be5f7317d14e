/*
 * Compares pages by the pairs of neighbouring words in them. PagePairs, a part of each document,
 * reads a page when it is first asked for and keeps the hashes of its pairs sorted. SamePages sets
 * such lists of source and target side by side, to see whether they are equal or how much they
 * share. Page numbers begin at 0, and -1 stands for none. A page without pairs, be it empty,
 * unreadable or of a single word, matches nothing. PageText::read has to be filled in before the
 * first question.
 */
#include "engine/structure/same_pages.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/structure/page_text.h"

namespace {

// Pairs of words that follow each other: pages of one book share most single ones.
using Pairs = std::vector<size_t>;  // their hashes, in order

class PagePairs : public DocumentPart {
 public:
  explicit PagePairs(Document& document) : document_(document) {}

  Pairs const& Of(QorObj page) { return Read(page).all; }
  Pairs const& OfNames(QorObj page) { return Read(page).names; }  // without numbers, which change with each month

 private:
  struct Known {
    uint64_t content = 0;
    Pairs all, names;
  };

  Known const& Read(QorObj page) {
    QorObj const content = GetEntry(page, Names::Contents);
    Known& known = known_[page.value];
    // Another content object on the same page makes the kept lists outdated.
    if (known.content == content.value) return known;
    // The content is noted before it is read, so a page that fails stays empty and is not tried
    // again.
    known = {content.value, {}, {}};
    IgnoreFailure([&] {
      CancelScope const scope(nullptr, &work_);
      size_t last = 0, lastName = 0;
      auto const add = [](Pairs& pairs, size_t& before, size_t word) {
        if (word == before) return;  // dots that lead to page numbers make all contents pages look alike
        // The factor makes the order of the two words count. Zero stands for no word yet, so three
        // different words give two pairs.
        if (before) pairs.push_back(before * 31 + word);
        before = word;
      };
      for (std::u16string const& word : PageText::read(document_, page)) {
        size_t const hash = std::hash<std::u16string>()(word);
        add(known.all, last, hash);
        // Names skip over numbers: "Rent 700 Heat 80" and "Rent 720 Heat 90" have no pair in
        // common in `all`, but both have "Rent Heat" here.
        if (std::none_of(word.begin(), word.end(), IsDigit)) add(known.names, lastName, hash);
      }
    });
    std::sort(known.all.begin(), known.all.end());
    std::sort(known.names.begin(), known.names.end());
    return known;
  }

  Document& document_;
  // References into this map stay valid while other pages are added. SamePages relies on that when
  // it holds one list and reads the next.
  std::unordered_map<uint64_t, Known> known_;
  WorkLimit work_{WorkScope::kMostForPage};  // for all pages: those of real files take a thousandth of it
};

// Walks both sorted lists at once and steps on in both where they are equal, so repeated pairs
// count as often as both have them: {2, 2, 5} and {2, 5, 7} have 2 in common.
double CountCommon(Pairs const& a, Pairs const& b) {
  double count = 0;
  for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end();) {
    bool const isBehind = *i > *j, isBefore = *i < *j;
    if (!isBehind) ++i;
    if (!isBefore) ++j;
    count += !isBehind && !isBefore;
  }
  return count;
}

// Measured by the longer list, so a short page that lies within a long one gets a small share. The
// lists above give 2 of 3.
double ShareOfCommon(Pairs const& a, Pairs const& b) {
  return a.empty() ? 0 : CountCommon(a, b) / double(std::max(a.size(), b.size()));
}

}  // namespace

int32_t SamePages::Find(int32_t page, int32_t expected) const {
  struct Candidate {
    double share;
    int32_t distance, page;
  };
  std::vector<Candidate> candidates;
  for (int32_t i = 0; i < target_.Part<Pages>().Count(); i++) {
    double const share = Compare(page, i);
    if (share >= 0.5) candidates.push_back({share, std::abs(i - expected), i});
  }
  // The largest share comes first, then the page nearest to the expected one. The page number
  // settles what is still equal.
  std::sort(candidates.begin(), candidates.end(), [](Candidate const& a, Candidate const& b) {
    return std::tuple(-a.share, a.distance, a.page) < std::tuple(-b.share, b.distance, b.page);
  });
  for (Candidate const& candidate : candidates) {
    // The last argument is the source page that would belong to this candidate if the shift stayed
    // the same: for page 4, expected at 6, candidate 7 belongs to page 5. The search for a better
    // match begins there.
    if (!HasTwin(candidate.page, candidate.share, candidate.page - expected + page)) return candidate.page;
  }
  return -1;
}

int32_t SamePages::FindUnchanged(int32_t page) const {
  Pairs const& text = source_.Part<PagePairs>().Of(source_.Part<Pages>().At(page));
  int32_t found = -1;
  for (int32_t i = 0; !text.empty() && i < target_.Part<Pages>().Count(); i++) {
    // Asked first, as it spares reading pages that are too far away. Of two at the same distance
    // the lower number stays.
    bool const isNearer = found < 0 || std::abs(i - page) < std::abs(found - page);
    if (isNearer && target_.Part<PagePairs>().Of(target_.Part<Pages>().At(i)) == text) found = i;
  }
  return found;
}

bool SamePages::IsAnother(int32_t page, int32_t inTarget) const {
  Pairs const& text = target_.Part<PagePairs>().Of(target_.Part<Pages>().At(inTarget));
  auto const hasText = [&](int32_t number) {
    return source_.Part<PagePairs>().Of(source_.Part<Pages>().At(number)) == text;
  };
  if (text.empty() || hasText(page)) return false;
  for (int32_t i = 0; i < source_.Part<Pages>().Count(); i++) {
    if (hasText(i)) return true;
  }
  return false;
}

bool SamePages::HasMostText(int32_t page, int32_t inTarget) const {
  Pairs const& there = source_.Part<PagePairs>().Of(source_.Part<Pages>().At(page));
  Pairs const& here = target_.Part<PagePairs>().Of(target_.Part<Pages>().At(inTarget));
  // Measured by the target page alone: 5 of its 10 pairs are enough, even if the source page has
  // 200.
  return !here.empty() && CountCommon(there, here) >= double(here.size()) / 2;
}

bool SamePages::AreUnlike(int32_t page, int32_t inTarget) const {
  constexpr size_t kFewest = 10;  // fewer pairs of words tell nothing
  constexpr double kLeast = 0.1;
  PagePairs &theirs = source_.Part<PagePairs>(), &ours = target_.Part<PagePairs>();
  QorObj const there = source_.Part<Pages>().At(page), here = target_.Part<Pages>().At(inTarget);
  // The lists without numbers must differ as well, or a form filled in with new amounts would pass
  // for another page.
  return std::min(theirs.Of(there).size(), ours.Of(here).size()) >= kFewest && Compare(page, inTarget) < kLeast &&
         ShareOfCommon(theirs.OfNames(there), ours.OfNames(here)) < kLeast;
}

double SamePages::Compare(int32_t page, int32_t inTarget) const {
  return ShareOfCommon(source_.Part<PagePairs>().Of(source_.Part<Pages>().At(page)),
                       target_.Part<PagePairs>().Of(target_.Part<Pages>().At(inTarget)));
}

bool SamePages::HasTwin(int32_t inTarget, double share, int32_t expected) const {
  int32_t const count = source_.Part<Pages>().Count();
  auto const isTwin = [&](int32_t page) { return page >= 0 && page < count && Compare(page, inTarget) > share; };
  // Goes outwards from the expected page. The added distance lets it reach every page from outside
  // the range: with 3 pages and 5 expected, page 0 comes at step 5. A share of 1 cannot be
  // exceeded.
  for (int32_t i = 0; share < 1 && i < count + std::abs(expected); i++) {
    if (isTwin(expected - i) || isTwin(expected + i)) return true;
  }
  return false;
}
