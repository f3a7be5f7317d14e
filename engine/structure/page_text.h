// The words of a page. It takes reading its content to tell them, which is done above this folder: engine/words fills
// this in.
#pragma once

#include <string>
#include <vector>

#include "engine/document/document.h"

struct PageText {
  static inline std::vector<std::u16string> (*read)(Document& document, QorObj page) = nullptr;
};
