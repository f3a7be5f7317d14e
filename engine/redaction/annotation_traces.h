// What a document keeps of annotations elsewhere than on their pages.
//
//   AnnotationTraces traces(document);
//   traces.Remove(annotation);  // before it goes
//   …
//   traces.RemoveNames();       // when all have gone
#pragma once

#include <unordered_set>

#include "engine/document/document.h"

class AnnotationTraces {
 public:
  explicit AnnotationTraces(Document& document) : document_(document) {}

  // The state that a group of buttons has from it.
  void Remove(QorObj annotation);

  // Those by which the catalog leads to their looks, files and films, unless others show these, too.
  void RemoveNames();

 private:
  void AddParts(QorObj annotation);
  bool IsLeft(QorObj part) const;  // without any use

  Document& document_;
  std::unordered_set<uint64_t> parts_;  // all that they consist of
};
