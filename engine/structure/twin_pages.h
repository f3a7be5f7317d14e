// Pages of a document that are copies of the same page. Programs move a page by inserting a copy and deleting the old
// one, and take a deletion back by inserting the page once more: what led to a page that has gone leads to its heir.
//
// That is its newest twin that is still as it came, or the only one. Letters that are made of one template are no twins
// any more once they are filled in.
#pragma once

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"

class TwinPages : public DocumentPart {
 public:
  explicit TwinPages(Document& document) : document_(document) {}

  void AddCopy(QorObj page, QorObj original);
  void Add(QorObj page, QorObj twin);  // a copy of the same page, which may have gone; null: there was none before
  // Links lead to a page that has come in place of another one, to which they go back with it.
  void TakeLinks(QorObj page, QorObj before);
  void BeforeDeletion(std::vector<QorObj> const& pages);
  QorObj FindFor(QorObj gone) const;  // null for none

  // Links, bookmarks and names that lead to pages that have gone get these twins.
  void LeadToThem();
  void BeforePagesMove() override { haveChanged_ = true; }

 private:
  struct Twin {
    QorObj page;
    size_t look;  // when it came, or was copied
    size_t set;
  };
  struct Set {
    std::vector<size_t> asTheyCame;  // numbers of twins, the newest last; some may have changed or gone since
    std::vector<QorObj> changed;
  };

  size_t Begin(QorObj page);  // a set of its own, whose number is the answer
  void Put(QorObj page, size_t set);
  QorObj FindHeir(QorObj page, std::unordered_set<uint64_t> const& leaving);
  void Lead(QorObj destination);

  Document& document_;
  std::vector<Twin> twins_;                      // the newest last
  std::unordered_map<uint64_t, size_t> newest_;  // the number of a page's twin
  std::vector<Set> sets_;
  std::unordered_map<uint64_t, QorObj> heirs_;
  std::unordered_map<uint64_t, QorObj> before_;  // pages that these have taken links from
  bool haveChanged_ = false;                     // since the links were looked at
};
