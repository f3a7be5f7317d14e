// Annotations that several pages list, although each is for one. What goes from one of these pages stays on the others.
#pragma once

#include <unordered_set>
#include <vector>

#include "engine/document/document.h"

// The page's list. No other page has it from now on.
QorObj OwnAnnotations(QorObj page);

class SharedAnnotations : public DocumentPart {
 public:
  explicit SharedAnnotations(Document& document) : document_(document) {}

  bool IsShared(QorObj list);

  // A page that lists the annotation besides these; null when there is none.
  QorObj OtherPage(QorObj annotation, std::vector<QorObj> const& pages);

 private:
  void Read();

  Document& document_;
  int32_t pageCount_ = -1;               // when they were read
  std::unordered_set<uint64_t> shared_;  // annotations and lists
};
