// Tags of pages that move within their document. They follow once, before it is saved or copied from: by then, pages
// may be where they have been.
#pragma once

#include <unordered_map>
#include <vector>

#include "engine/document/document.h"

class MovedTags : public DocumentPart {
 public:
  explicit MovedTags(Document& document) : document_(document) {}

  void BeforeMove();
  // Pages whose tags have been put in front of those of another one, or behind all (null).
  void AfterPlacing(std::vector<QorObj> const& pages, QorObj before);

  void PrepareCopies() override { Follow(); }
  void PrepareSave(SaveFlags) override { Follow(); }

 private:
  void Follow();

  Document& document_;
  std::vector<QorObj> order_;                      // of the pages, as their tags are read; empty: that of the document
  std::unordered_map<uint64_t, uint64_t> wholes_;  // which parts of elements that moved away may join again
};
