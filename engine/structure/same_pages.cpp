#include "engine/structure/same_pages.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <string>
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
  Pairs const& text = source_.Part<PagePairs>().Of(source_.Part<Pages>().At(page));
  Pages& pages = target_.Part<Pages>();
  int32_t best = -1;
  double most = 0.5;
  for (int32_t i = 0; i < pages.Count() && !text.empty(); i++) {
    Pairs const& other = target_.Part<PagePairs>().Of(pages.At(i));
    double const share = double(CountCommon(text, other)) / double(std::max(text.size(), other.size()));
    bool const isNearer = best < 0 || std::abs(i - expected) < std::abs(best - expected);
    if (share > most || (share == most && isNearer)) most = share, best = i;
  }
  return best;
}
