// The addresses to which the links of a page lead. Where a line ends within one, they tell how it goes on.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/api/types.h"

class BrokenAddresses {
 public:
  explicit BrokenAddresses(QorObj page) : page_(page) {}

  // Whether an address begins in a word at the end of a line, and has its rest, or more of it, in the first word of the
  // next one.
  bool GoOn(std::u16string_view word, std::u16string_view next);

 private:
  void Read();
  bool IsWhole(std::u16string_view start) const;

  QorObj const page_;
  std::optional<std::vector<std::u16string>> addresses_;  // in order, once somebody has asked
};
