// What some pages of a document get for their copies (Additions). It takes as long as they are large, whatever else has
// changed in the document.
#pragma once

#include <vector>

#include "engine/document/document.h"

class PageAdditions {
 public:
  PageAdditions(Document& document, std::vector<QorObj> pages);
  void Keep() { additions_.Keep(); }

  // For DocumentPart::Add: the pages whose additions are wanted. Null: those of the whole document.
  static std::vector<QorObj> const* WantedOf(Document& document);

 private:
  struct Wish {
    Wish(Document& document, std::vector<QorObj> pages);
  } const wish_;
  Additions additions_;
};
