// The one way to read the structure tree of a document: all of it, or what tells of a few pages.
#pragma once

#include <optional>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"

// In the order of reading: the root, then parents before children.
struct TagNode {
  enum class Kind : uint8_t { Element, Mark, Object };  // marked content; an annotation, form or picture as a whole

  Kind kind;
  int32_t parent;              // -1 for the root
  QorObj object;               // an element, or the whole object
  QorObj item;                 // among the children of the parent; null for a number
  QorObj stream;               // that has the mark, if this is not the page
  int32_t mark;                // its number
  QorObj firstPage, lastPage;  // on which it begins and ends; null for what is on none
  bool isUnnamed = false;      // no tag names the page of the mark, but the way back does
  bool isClosed = false;       // what is in the element was not read

  bool IsElement() const { return kind == Kind::Element; }
  QorObj Owner() const {
    return kind == Kind::Object ? object : stream ? stream : firstPage;
  }  // of a mark or whole object
};
std::vector<TagNode> ReadTags(Document& document);

// Long documents have too many tags to read them all for one page. Nothing where only the whole tree tells the truth.
struct NearTags {
  std::vector<TagNode> nodes;
  std::unordered_set<uint64_t> owners;  // the pages, and what is on them
};
std::optional<NearTags> ReadTagsNear(Document& document, std::vector<QorObj> const& pages);

// The way back ("ParentTree") from what has such a key: the element of a whole object, or those of marks by their
// numbers.
QorObj FindOnWayBack(QorObj root, QorObj owner, Atom key);
