// Finds places for tags so that they are read in the order of the pages: the one rule for new and moved ones.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/document/document.h"
#include "engine/structure/moved_tags.h"
#include "engine/structure/page_tags.h"

// A tree of tags, as far as the rule looks at it.
class TagTree {
 public:
  using Tag = uint64_t;  // 0: none

  struct Place {
    Tag parent, next;  // in front of this child; 0: behind all
  };
  // Finds a place in `top` between what is on two neighbouring pages (`before` and `after`, as it is read). What has
  // begun before stays whole: only sections and the like take what comes among their children. `number` is that of the
  // first page behind the place.
  Place FindPlace(Tag top, std::vector<Tag> const& before, std::vector<Tag> const& after, int32_t number);

  // What the element began with has left it. The rest is read behind others that came amid it, and lie before it.
  void PutRestInOrder(Tag tag);

 protected:
  ~TagTree() = default;

 private:
  virtual Tag TagAround(Tag tag) = 0;
  virtual Tag TagBehind(Tag tag) = 0;                                   // its sibling
  virtual bool IsContainer(Tag tag) = 0;                                // see IsTagContainer
  virtual int32_t FindPage(Tag tag, TagEnd end) = 0;                    // its number; -1: unknown
  virtual void PutBefore(Tag tag, Tag sibling) = 0;                     // 0: behind all
  virtual void PutInOrder(Tag parent, std::vector<Tag>& children) = 0;  // as it lists them
};

// The place of new tags.
struct TagPlace {
  QorObj parent;  // an element, or the root of the tree
  int32_t index;  // among its children
};
TagPlace FindTagPlace(Document& document, MovedTags::Gap const& gap);

// The same for what has left a document's elements: see PutRestInOrder.
void PutRestsInOrder(Document& document, std::vector<QorObj> const& elements);

// Whether any content may stand among the children of an element.
bool IsTagContainer(Document& document, QorObj element);
