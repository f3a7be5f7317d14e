// Goes through what resources hold, and through all that lies in it, each thing once. No content is read, which may
// paint with little of it: for that, see painted_walk.h.
//
//   ResourceWalk fonts;
//   fonts.take = [&](ResourceKind kind, QorObj object) {
//     if (kind == ResourceKind::Font) found.push_back(object);
//     return true;
//   };
//   fonts.Run(document, firstPage, lastPage);
#pragma once

#include <functional>
#include <vector>

#include "engine/content/operators.h"
#include "engine/document/document.h"

struct ResourceWalk {
  std::function<bool(ResourceKind kind, QorObj object)> take = {};    // dictionaries and streams; false stops
  std::function<void(QorObj stream, QorObj resources)> content = {};  // each piece but those of the pages themselves
  std::function<void(int32_t page)> reach = {};                       // before each page

  // Visits pages with their annotations; for all pages with hidden ones, too. Answers whether it came to the end.
  bool Run(Document& document, int32_t first, int32_t last) const;
  bool Run(Document& document, std::vector<QorObj> const& pages) const;  // these alone
  bool Run(QorObj resources) const;
};

// Pages that nobody sees, of which programs make new ones.
std::vector<QorObj> TemplatesOf(Document& document);

// The content that a resource has: a form's or tile's, that of each glyph of a Type 3 font, that of a soft mask. The
// procedure takes it with resources of its own, which may be null: those around it serve then.
void ForEachContentIn(QorObj resource, std::function<void(QorObj stream, QorObj resources)> const& take);
