// Pages whose content callers have edited. What they took out may still be described by tags, which can keep whole
// forms and pictures in the file, too. That goes when the document, or one with copies of these pages, is saved as a
// whole. Callers may still put it back: then its tags are there again. What they put elsewhere has its tags there after
// each save, and in copies.
#pragma once

#include <cstdint>
#include <set>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "engine/document/document.h"
#include "engine/structure/carried_marks.h"
#include "engine/structure/tag_removal.h"

class EditedPages : public DocumentPart {
 public:
  explicit EditedPages(Document& document) : document_(document) {}

  void Add(QorObj page, std::string_view oldText) {
    document_.Part<PagesWithLosses>().Add(page, MarksIn(oldText));
    if (lost_.count(page.value)) written_.insert(page.value);
  }
  // Marks of a page or form that have got another text.
  void AddRetold(QorObj owner, std::set<int32_t> const& marks) {
    if (!marks.empty()) retold_[owner.value].insert(marks.begin(), marks.end());
  }
  void Settle(Purpose purpose, SaveFlags flags) override;
  void TakeNewContent(QorObj owner) override;

 private:
  void RemoveLost(QorObj page);
  bool IsAnyBack(QorObj page);
  void PutTagsBack();

  Document& document_;
  std::unordered_map<uint64_t, LostContent> lost_;  // by page, since a save has left out its tags
  std::unordered_set<uint64_t> written_;            // of these pages, since then
  TakenTags taken_;                                 // of all of them: they may share some
  RetoldMarks retold_;
};
