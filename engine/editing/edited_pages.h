// Pages whose content callers have edited. What they took out may still be described by tags, which can keep whole
// forms and pictures in the file, too. That goes when the document is saved as a whole: until then callers may put it
// back.
#pragma once

#include <unordered_set>

#include "engine/document/document.h"

class EditedPages : public DocumentPart {
 public:
  explicit EditedPages(Document& document) : document_(document) {}

  void Add(QorObj page) { pages_.insert(page.value); }
  void Settle(Purpose purpose, SaveFlags flags) override;

 private:
  Document& document_;
  std::unordered_set<uint64_t> pages_;
};
