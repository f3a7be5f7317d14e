// The printing condition that a document names itself.
#pragma once

#include <functional>

#include "engine/api/types.h"
#include "engine/color/icc.h"

// The first of its profiles that will do; null when there is none.
Profile FindOutputProfile(QorObj catalog, std::function<bool(IccProfile const&)> const& isGood);

// While it lives, CMYK without a profile means the document's own press, unless the thread has chosen another one:
// black text with the press's profile is black ink then, and not a mixture of all inks.
class PressScope {
 public:
  explicit PressScope(QorObj catalog);
  ~PressScope();
  PressScope(PressScope const&) = delete;
  PressScope& operator=(PressScope const&) = delete;

 private:
  bool isChanged_ = false;
};
