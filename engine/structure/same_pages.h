// Finds the pages of another edition again. Their numbers, and some of their words, may differ.
//
//   SamePages const same(source, target);
//   int32_t const page = same.Find(numberInSource, numberExpectedInTarget);
#pragma once

#include <cstdint>

#include "engine/document/document.h"

class SamePages {
 public:
  SamePages(Document& source, Document& target) : source_(source), target_(target) {}

  // The number in the target; -1: none has at least half of the text in common, or nobody can read it. Certificates and
  // reports made of one template have that, too, so that a page which is more like another one of the source is none.
  int32_t Find(int32_t page, int32_t expected) const;
  int32_t FindUnchanged(int32_t page) const;  // that has the very same text: the one whose number is nearest; or -1
  // Whether the page of the target has the very text of another one in the source, and not of this one.
  bool IsAnother(int32_t page, int32_t inTarget) const;
  bool HasMostText(int32_t page, int32_t inTarget) const;  // that the page of the target has, and perhaps more
  bool AreUnlike(int32_t page, int32_t inTarget) const;    // have texts, which are no versions of one

 private:
  double Compare(int32_t page, int32_t inTarget) const;  // the part of the text that both have in common
  bool HasTwin(int32_t inTarget, double share, int32_t expected) const;  // a page with more than this in common

  Document &source_, &target_;
};
