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

  // The number in the target; -1: none has at least half of the text in common, or nobody can read it.
  int32_t Find(int32_t page, int32_t expected) const;

 private:
  Document &source_, &target_;
};
