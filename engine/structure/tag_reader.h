// The one way to read the structure tree of a document: all of it, or what tells of a few pages.
#pragma once

#include <functional>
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
  // Of a mark: the page or form; a whole object itself.
  QorObj Owner() const { return kind == Kind::Object ? object : stream ? stream : firstPage; }
};
std::vector<TagNode> ReadTags(Document& document);

QorObj TagRoot(Document& document);  // null: it has no tags

// Long documents have too many tags to read them all for one page. Nothing where only the whole tree tells the truth.
struct NearTags {
  std::vector<TagNode> nodes;
  std::unordered_set<uint64_t> owners;  // the pages, and what is on them
};
std::optional<NearTags> ReadTagsNear(Document& document, std::vector<QorObj> const& pages);

// Follows the way back ("ParentTree") from what has such a key: to the element of a whole object, or to those of marks
// by their numbers.
QorObj FindOnWayBack(Document& document, QorObj owner, Atom key);

// Goes through the forms and pictures that resources name, also those that lie in others, with what has the same names
// in a copy of these.
void ForEachForm(QorObj resources, QorObj copies, std::function<void(QorObj form, QorObj copy)> const& procedure);
