// Pages that share one dictionary of resources, as many producers write them, must not take along what others show, nor
// leave behind what only they have shown. It takes reading their content to tell that apart, which is done above this
// folder: engine/content fills these in.
#pragma once

#include <vector>

#include "engine/document/document.h"
#include "engine/objects/import.h"

struct PageResources {
  // The import brings no more of them than these pages use.
  static inline void (*takeOnlyUsed)(Document& source, std::vector<QorObj> const& pages, Import& import) = nullptr;

  // Pages are about to leave their document. What nobody else uses goes when the document is saved as a whole.
  static inline void (*leave)(Document& document, std::vector<QorObj> const& pages) = nullptr;

  // The same for a copy of resources, which may have what only other pages show.
  static inline void (*addCopy)(Document& document, QorObj resources) = nullptr;
};
