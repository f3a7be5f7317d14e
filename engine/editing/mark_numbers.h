// Tells which marked content keeps its number ("MCID") when content is written. The number stands for a part of the
// tags where it was read, and for one mark there: the original before its copies. All others lose theirs, or foreign
// text would be read with that part; but they may take the original's place one day (carried_marks.h). Only for this
// folder.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "engine/editing/element.h"
#include "engine/structure/carried_marks.h"

// The same for all content of a page at once: its text without numbers, and what they were, beside marks that have
// none.
std::string WithoutNumbers(std::string_view text, QorObj page, std::vector<CarriedMarks::Mark>& marks);

// A form has been copied, with those in it: the tags go on telling of the originals.
void NoteCopiedMarks(QorObj form, QorObj copy);

int32_t NumberOf(ContainerElement const& container);  // -1: none

class MarkNumbers {
 public:
  MarkNumbers(ElementList const& content, QorObj owner)
      : content_(content),
        owner_(owner),
        carried_(IsNull(owner) ? nullptr : &Document::Of(owner).Part<CarriedMarks>()) {}

  bool Keeps(ContainerElement const& container);  // asked once, when it is written
  // Of one that gets no number.
  std::optional<CarriedMarks::Original> OriginalOf(ContainerElement const& container, bool keepsNumber);

  // Elements that may be copied as they stand, with all that is in them.
  bool MayCopy(Element const& element) const;
  void NoteCopied(Element const& element);

 private:
  bool MayKeep(ContainerElement const& container) const;
  static std::optional<CarriedMarks::Original> FindOriginal(ContainerElement const& container, bool keepsNumber);
  static bool HasCarried(ContainerElement const& container);
  void AddOriginals(ElementList const& list) const;

  ElementList const& content_;
  QorObj const owner_;  // the page or form that is written; null: a new one
  CarriedMarks const* const carried_;
  mutable std::optional<std::set<int32_t>>
      originals_;             // numbers that copies cannot have; only looked for if there are any
  std::set<int32_t> copies_;  // numbers that copies have got
  std::set<CarriedMarks::Original> carriedCopies_;
  std::unordered_set<Element const*> written_;  // which may stand in the content twice
};
