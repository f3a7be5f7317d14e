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
#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/structure/page_text.h"

namespace {

// Pairs of words that follow each other: pages of one book share most single ones.
using Pairs = std::vector<size_t>;  // their hashes, in order

class PagePairs : public DocumentPart {
 public:
  explicit PagePairs(Document& document) : document_(document) {}

  Pairs const& Of(QorObj page) {
    QorObj const content = GetEntry(page, Names::Contents);
    Known& known = known_[page.value];
    if (known.content != content.value) known = {content.value, Read(page)};
    return known.pairs;
  }

 private:
  struct Known {
    uint64_t content = 0;
    Pairs pairs;
  };

  Pairs Read(QorObj page) {
    Pairs pairs;
    IgnoreFailure([&] {
      CancelScope const scope(nullptr, &work_);
      size_t last = 0;
      for (std::u16string const& word : PageText::read(document_, page)) {
        size_t const hash = std::hash<std::u16string>()(word);
        if (last) pairs.push_back(last * 31 + hash);
        last = hash;
      }
    });
    std::sort(pairs.begin(), pairs.end());
    return pairs;
  }

  Document& document_;
  std::unordered_map<uint64_t, Known> known_;
  WorkLimit work_{WorkScope::kMostForPage};  // for all pages: those of real files take a thousandth of it
};

size_t CountCommon(Pairs const& a, Pairs const& b) {
  size_t count = 0;
  for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end();) {
    bool const isBehind = *i > *j, isBefore = *i < *j;
    if (!isBehind) ++i;
    if (!isBefore) ++j;
    count += !isBehind && !isBefore;
  }
  return count;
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
  std::sort(candidates.begin(), candidates.end(), [](Candidate const& a, Candidate const& b) {
    return std::tuple(-a.share, a.distance, a.page) < std::tuple(-b.share, b.distance, b.page);
  });
  for (Candidate const& candidate : candidates) {
    if (!HasTwin(candidate.page, candidate.share, candidate.page - expected + page)) return candidate.page;
  }
  return -1;
}

int32_t SamePages::FindUnchanged(int32_t page) const {
  Pairs const& text = source_.Part<PagePairs>().Of(source_.Part<Pages>().At(page));
  int32_t found = -1;
  for (int32_t i = 0; !text.empty() && i < target_.Part<Pages>().Count(); i++) {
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

bool SamePages::AreUnlike(int32_t page, int32_t inTarget) const {
  constexpr size_t kFewest = 10;  // fewer pairs of words tell nothing
  auto const hasText = [](Document& document, int32_t number) {
    return document.Part<PagePairs>().Of(document.Part<Pages>().At(number)).size() >= kFewest;
  };
  return hasText(source_, page) && hasText(target_, inTarget) && Compare(page, inTarget) < 0.1;
}

double SamePages::Compare(int32_t page, int32_t inTarget) const {
  Pairs const& a = source_.Part<PagePairs>().Of(source_.Part<Pages>().At(page));
  if (a.empty()) return 0;
  Pairs const& b = target_.Part<PagePairs>().Of(target_.Part<Pages>().At(inTarget));
  return double(CountCommon(a, b)) / double(std::max(a.size(), b.size()));
}

bool SamePages::HasTwin(int32_t inTarget, double share, int32_t expected) const {
  int32_t const count = source_.Part<Pages>().Count();
  auto const isTwin = [&](int32_t page) { return page >= 0 && page < count && Compare(page, inTarget) > share; };
  for (int32_t i = 0; share < 1 && i < count + std::abs(expected); i++) {
    if (isTwin(expected - i) || isTwin(expected + i)) return true;
  }
  return false;
}
