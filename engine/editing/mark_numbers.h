// Tells which marked content keeps its number ("MCID") when content is written. The number stands for a part of the
// tags where it was read, and for one mark there: the original before its copies. All others lose theirs, or foreign
// text would be read with that part. Only for this folder.
#pragma once

#include <optional>
#include <set>
#include <unordered_set>

#include "engine/editing/element.h"

class MarkNumbers {
 public:
  MarkNumbers(ElementList const& content, QorObj owner) : content_(content), owner_(owner) {}

  bool Keeps(ContainerElement const& container);  // asked once, when it is written

  // Elements that may be copied as they stand, with all that is in them.
  bool MayCopy(Element const& element) const;
  void NoteCopied(Element const& element);

 private:
  bool MayKeep(ContainerElement const& container) const;
  void AddOriginals(ElementList const& list) const;

  ElementList const& content_;
  QorObj const owner_;  // the page or form that is written; null: a new one
  mutable std::optional<std::set<int32_t>>
      originals_;                               // numbers that copies cannot have; only looked for if there are any
  std::set<int32_t> copies_;                    // numbers that copies have got
  std::unordered_set<Element const*> written_;  // which may stand in the content twice
};
