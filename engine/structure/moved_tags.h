// Tags of pages that move within their document. They follow once, before it is saved or copied from: by then, pages
// may be where they have been.
#pragma once

#include <functional>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"

class MovedTags : public DocumentPart {
 public:
  explicit MovedTags(Document& document) : document_(document) {}

  struct Known {                                    // of elements, for when pages come back
    std::unordered_map<uint64_t, uint64_t> wholes;  // by their parts, which may join again
    std::unordered_set<uint64_t> asides;            // running headers, footnotes and the like
  };

  void BeforeMove();

  // The place of the tags of pages that come between those with the numbers `index` - 1 and `end`.
  struct Gap {
    QorObj before, after;  // the nearest pages with tags, as these are read now; null: none
    int32_t number;        // of the first page behind the gap, see NumberOf
  };
  Gap FindGap(int32_t index, int32_t end);
  void AfterPlacing(std::vector<QorObj> const& pages, Gap const& gap);
  int32_t NumberOf(QorObj page);  // in the order in which the tags are read now; -1: unknown
  // Pages with tags have their numbers already during the action, though they come to `index` only after it.
  void WithComing(std::vector<QorObj> const& pages, int32_t index, std::function<void()> const& action);

  void Settle(Purpose purpose, SaveFlags) override;

 private:
  Document& document_;
  std::vector<QorObj> order_;  // of the pages, as their tags are read; empty: that of the document
  Known known_;
  struct Coming {
    int32_t index;
    std::unordered_map<uint64_t, int32_t> numbers;
  };
  std::optional<Coming> coming_;
};
