// Pages of a document that are copies of the same page. Programs move a page by inserting a copy and deleting the old
// one, and take a deletion back by inserting the page once more: what led to a page that has gone leads to its newest
// twin.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "engine/document/document.h"

class TwinPages : public DocumentPart {
 public:
  explicit TwinPages(Document& document) : document_(document) {}

  void Add(QorObj page, QorObj twin);  // which may have gone
  QorObj FindFor(QorObj gone);         // null for none

  // Links, bookmarks and names that lead to pages that have gone get these twins.
  void LeadToThem();
  void BeforePagesMove() override { haveChanged_ = true; }

 private:
  void Lead(QorObj destination);

  Document& document_;
  std::unordered_map<uint64_t, size_t> sets_;  // by the page
  std::vector<std::vector<QorObj>> twins_;     // the newest last
  bool haveChanged_ = false;                   // since the links were looked at
};
