// Pages whose content callers have edited. What they took out may still be described by tags, which can keep whole
// forms and pictures in the file, too. That goes when the document, or one with copies of these pages, is saved as a
// whole: until then callers may put it back. What they put elsewhere has its tags there after each save, and in copies.
#pragma once

#include <set>

#include "engine/document/document.h"
#include "engine/structure/tag_removal.h"

class EditedPages : public DocumentPart {
 public:
  explicit EditedPages(Document& document) : document_(document) {}

  void Add(QorObj page) { document_.Part<PagesWithLosses>().Add(page); }
  // Marks of a page or form that have got another text.
  void AddRetold(QorObj owner, std::set<int32_t> const& marks) {
    if (!marks.empty()) retold_[owner.value].insert(marks.begin(), marks.end());
  }
  void Settle(Purpose purpose, SaveFlags flags) override;

 private:
  Document& document_;
  RetoldMarks retold_;
};
