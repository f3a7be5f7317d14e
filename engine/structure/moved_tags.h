// Tags of pages that move within their document. They follow once, before it is saved or copied from: by then, pages
// may be where they have been.
#pragma once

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
  // Pages whose tags have been put in front of those of another one, or behind all (null).
  void AfterPlacing(std::vector<QorObj> const& pages, QorObj before);

  void PrepareCopies() override { Follow(); }
  void PrepareSave(SaveFlags) override { Follow(); }

 private:
  void Follow();

  Document& document_;
  std::vector<QorObj> order_;  // of the pages, as their tags are read; empty: that of the document
  Known known_;
};
