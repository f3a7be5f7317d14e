// The part of a document's tags that tells of a few pages, found by the way back from their content ("ParentTree") and
// what lies beside it in the tree. Long documents have too many tags to read them all for one page.
#pragma once

#include <cstdint>
#include <set>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"
#include "engine/structure/page_tags.h"

class TagSurroundings {
 public:
  TagSurroundings(Document& document, std::vector<QorObj> const& pages);

  // Whether nothing has contradicted the way back yet, and whether the tags that were read then have all that it knows.
  // Else only the whole tree tells the truth.
  bool IsSound() const { return isSound_; }
  bool Agrees(std::vector<TagNode> const& tags);

  // The pages, and what is on them.
  std::unordered_set<uint64_t> const& Owners() const { return owners_; }

  struct Child {
    int32_t index;
    bool isClosed;  // it has nothing on the pages, but tells where what is empty belongs
  };
  std::vector<Child> const* ChildrenOf(QorObj element) const;  // which matter; null: all

  // The first or last page with content in an element.
  enum class End : bool { First, Last };
  QorObj FindEnd(QorObj element, End end);

 private:
  using Places = std::set<int32_t>;

  void Add(QorObj owner);
  void AddForms(QorObj resources);
  void AddMark(QorObj owner, int32_t mark, QorObj element);
  void Plan(QorObj element, Places const& places);
  QorObj FindEnd(QorObj child, QorObj parent, End end, int& most) const;

  PageTags& tags_;
  QorObj const root_;
  bool isSound_ = true;
  std::unordered_set<uint64_t> pages_;
  std::unordered_set<uint64_t> owners_;                      // and their resources
  std::set<std::tuple<uint64_t, int32_t, uint64_t>> marks_;  // owner, number, element
  std::unordered_set<uint64_t> marked_;                      // elements that name them: all their children matter
  std::unordered_set<uint64_t> known_;                       // these, and the elements around them
  std::unordered_map<uint64_t, Places> places_;              // of those among the children of an element
  std::unordered_map<uint64_t, std::vector<Child>> children_;
};
