// What the tags of a document tell of. The way back, from content to its tags ("ParentTree"), is missing or wrong in
// many files, and knows nothing of tags without content.
//
//   for (PageTags::Tag const& tag : document.Part<PageTags>().Of(page)) Look(tag.element);
#pragma once

#include <functional>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/document.h"
#include "engine/objects/object.h"
#include "engine/objects/watch.h"
#include "engine/structure/tag_reader.h"

// A mark as that element lists it; `stream` is null for one of the page itself.
QorObj NewMark(QorObj element, QorObj page, int32_t number, QorObj stream = {});

// Gives something a key in the way back, which leads to its element, or to those of its marks by their numbers.
void PutOnWayBack(Document& document, QorObj owner, Atom key, QorObj elements);

enum class TagEnd : bool { First, Last };

class PageTags : public DocumentPart {
 public:
  explicit PageTags(Document& document) : document_(document) {}

  struct Tag {
    QorObj element;
    int32_t mark;
  };
  // Other marks than the numbers of marked content.
  static constexpr int32_t kWhole = -1;      // the element names the object itself
  static constexpr int32_t kElsewhere = -2;  // it names objects on the page, or marks in forms there
  static constexpr int32_t kEmpty = -3;      // it names nothing, as empty cells do, but lies among what is on the page

  // Lists the tags of a page, or of a form, picture or annotation.
  std::vector<Tag> const& Of(QorObj owner);
  // Prepares that for a few pages and what is on them, without the whole tree of a long document.
  void ReadNear(std::vector<QorObj> const& pages);
  QorObj ParentOf(QorObj element);
  QorObj PageOf(QorObj mark, QorObj element);  // or of an object that the element names; null when nobody says it
  // The first or last in an element or mark that `accepts` it. Elements without content are passed over.
  QorObj FindPage(QorObj tag, QorObj parent, TagEnd end, int& most,
                  std::function<bool(QorObj)> const& accepts = IsDictionary);

  // Whoever removes tags, or adds them here, spares the document that its whole tree is read again.
  void Change(std::function<void()> const& change);
  void Add(QorObj element);  // during a change
  void Add(QorObj owner, Tag tag);
  void RemoveContent(QorObj page);  // all but the annotations that still have tags
  void RemoveContent(QorObj owner, int32_t mark);

 private:
  bool IsCurrent();
  void Read();
  void Forget();
  void Take(std::vector<TagNode> const& nodes);
  void Watch(QorObj element);

  Document& document_;
  QorObj root_;
  ObjectWatch watch_;
  std::unordered_set<uint64_t> near_;  // empty: the whole tree is known, else what lies on these pages
  int nearCount_ = 0;                  // how often that was enough
  bool isKept_ = false;                // during a change: what is known here is right
  std::unordered_map<uint64_t, std::vector<Tag>> tags_;
  std::unordered_map<uint64_t, QorObj> parents_;          // where an element does not name its own
  std::map<std::pair<uint64_t, int32_t>, QorObj> pages_;  // of elements and marks that name none
};
