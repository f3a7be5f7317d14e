#include "engine/structure/moved_tags.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_order.h"

namespace {

struct TaggedPage {
  int32_t number;               // in the order in which tags are read now
  std::vector<int32_t> leaves;  // what lies on it, in that order
  bool stays = false;
};

// The most that can stay while the others move.
void FindStaying(std::vector<TaggedPage>& pages) {
  std::vector<size_t> ends, previous(pages.size());  // of the best rows of each length
  for (size_t i = 0; i < pages.size(); i++) {
    auto const end = std::lower_bound(ends.begin(), ends.end(), pages[i].number,
                                      [&](size_t page, int32_t number) { return pages[page].number < number; });
    previous[i] = end == ends.begin() ? i : end[-1];
    end == ends.end() ? ends.push_back(i) : void(*end = i);
  }
  for (size_t page = ends.empty() ? 0 : ends.back(), i = 0; i < ends.size(); i++, page = previous[page]) {
    pages[page].stays = true;
  }
}

// The tree as lists that are quick to change. What is changed is written at the end.
class TagRearrangement {
 public:
  TagRearrangement(Document& document, std::unordered_map<uint64_t, int32_t> const& numbers)
      : document_(document), store_(document.Store().Handle()) {
    std::unordered_map<uint64_t, size_t> places;
    for (QorObj const page : document.Part<Pages>().All()) {
      auto const number = numbers.find(page.value);
      if (number == numbers.end()) continue;
      places[page.value] = pages_.size();
      pages_.push_back({number->second, {}});
    }
    std::vector<TagNode> const tags = ReadTags(document);
    nodes_.reserve(tags.size());
    for (TagNode const& tag : tags) {
      nodes_.push_back({tag});
      if (tag.parent >= 0) Insert(tag.parent, kNone, Last());
    }
    for (int32_t i = 0; i <= Last(); i++) {
      if (nodes_[i].first != kNone) continue;
      for (int32_t up = i; up != kNone; up = nodes_[up].tag.parent) nodes_[up].leaves++;
      auto const place = places.find(nodes_[i].tag.first.value);
      if (place != places.end()) pages_[place->second].leaves.push_back(i);
    }
    for (Node& node : nodes_) node.isChanged = false;
    MakeIndirect();
    pages_.erase(
        std::remove_if(pages_.begin(), pages_.end(), [](TaggedPage const& page) { return page.leaves.empty(); }),
        pages_.end());
  }

  void Apply() {
    if (nodes_.empty()) return;
    FindStaying(pages_);
    for (size_t i = 0; i < pages_.size(); i++) {
      if (pages_[i].stays) continue;
      size_t end = i + 1, next = end;
      while (end < pages_.size() && !pages_[end].stays && pages_[end].number > pages_[end - 1].number) end++;
      for (next = end; next < pages_.size() && !pages_[next].stays;) next++;
      std::vector<int32_t> moved;
      for (size_t k = i; k < end; k++) moved.insert(moved.end(), pages_[k].leaves.begin(), pages_[k].leaves.end());
      std::sort(moved.begin(), moved.end());
      Move(moved, i ? &pages_[i - 1].leaves : nullptr, next < pages_.size() ? &pages_[next].leaves : nullptr);
      i = end - 1;
    }
    std::vector<std::pair<QorObj, QorObj>> written;  // first all, as what moves may lie in the old lists
    for (int32_t i = 0; i <= Last(); i++) {
      if (nodes_[i].isChanged) written.emplace_back(nodes_[i].tag.object, ListChildren(i));
    }
    for (auto const& [element, children] : written) PutEntry(element, Names::K, children);
    QorObj const catalog = document_.Store().Catalog(), root = nodes_[0].tag.object;
    if (GetEntry(catalog, Names::StructTreeRoot) != root) PutEntry(catalog, Names::StructTreeRoot, root);
  }

 private:
  static constexpr int32_t kNone = -1;

  struct Node {
    TagNode tag;
    int32_t first = kNone, last = kNone;    // children
    int32_t before = kNone, after = kNone;  // siblings
    int32_t leaves = 0, movedLeaves = 0;    // in it
    int32_t part = kNone;                   // the element that takes those of its children that move now
    bool isAbove = false;                   // where things move now
    bool isChanged = false;                 // children have come or gone
  };

  struct Place {
    int32_t parent, sibling;  // in front of this one; kNone: behind all
  };

  // Only elements that are objects of their own can move, and be the parents that others name.
  void MakeIndirect() {
    std::vector<bool> isMade(nodes_.size());
    for (int32_t i = 0; i <= Last(); i++) {
      TagNode& tag = nodes_[i].tag;
      if (tag.kind == TagNode::Kind::Element && !IsIndirect(tag.object)) {
        tag.object = NewLike(tag.object, {Names::K, Names::P});
        nodes_[i].isChanged = isMade[i] = true;
        if (i) nodes_[tag.parent].isChanged = true;
      }
      if (i && (isMade[i] || isMade[tag.parent])) Attach(i);
    }
  }

  QorObj NewLike(QorObj element, std::initializer_list<Atom> without) const {
    QorObj const made = NewDictionary(store_, Indirect::Yes);
    EnumerateEntries(element, [&](QorObj name, QorObj value) {
      Atom const key = GetName(name);
      if (std::find(without.begin(), without.end(), key) == without.end()) PutEntry(made, key, value);
      return true;
    });
    return made;
  }

  int32_t Last() const { return static_cast<int32_t>(nodes_.size()) - 1; }
  int32_t ParentOf(int32_t node) const { return nodes_[node].tag.parent; }

  template <class Procedure>
  void ForEachAbove(int32_t node, Procedure procedure) {
    for (; node != kNone; node = ParentOf(node)) procedure(nodes_[node]);
  }

  void Insert(int32_t parent, int32_t sibling, int32_t node) {
    Node& one = nodes_[node];
    one.tag.parent = parent;
    one.after = sibling;
    one.before = sibling == kNone ? nodes_[parent].last : nodes_[sibling].before;
    (one.before == kNone ? nodes_[parent].first : nodes_[one.before].after) = node;
    (sibling == kNone ? nodes_[parent].last : nodes_[sibling].before) = node;
    nodes_[parent].isChanged = true;
  }

  void Remove(int32_t node) {
    Node& one = nodes_[node];
    Node& parent = nodes_[one.tag.parent];
    (one.before == kNone ? parent.first : nodes_[one.before].after) = one.after;
    (one.after == kNone ? parent.last : nodes_[one.after].before) = one.before;
    parent.isChanged = true;
  }

  // The child of an element on the way to what lies in it.
  int32_t ChildTo(int32_t element, int32_t node) const {
    while (node != kNone && ParentOf(node) != element) node = ParentOf(node);
    return node;
  }

  // The nearest element around both in which the moved ones may lie.
  int32_t ElementAround(int32_t a, int32_t b, size_t movedCount) {
    std::unordered_set<int32_t> above;
    for (int32_t up = ParentOf(a); up != kNone; up = ParentOf(up)) above.insert(up);
    int32_t element = ParentOf(b);
    while (element != kNone && !above.count(element)) element = ParentOf(element);
    while (element > 0 && size_t(nodes_[element].movedLeaves) != movedCount &&
           !IsTagContainer(document_, nodes_[element].tag.object)) {
      element = ParentOf(element);
    }
    return std::max(element, 0);
  }

  Place FindPlace(std::vector<int32_t> const& moved, std::vector<int32_t> const* before,
                  std::vector<int32_t> const* after) {
    if (!before) {
      int32_t const parent = ElementAround(moved.front(), after->front(), moved.size());
      return {parent, ChildTo(parent, after->front())};
    }
    int32_t const parent = ElementAround(before->back(), after ? after->front() : moved.front(), moved.size());
    if (!after) return {parent, nodes_[ChildTo(parent, before->back())].after};
    std::unordered_set<int32_t> ofBefore;
    for (int32_t const leaf : *before) ofBefore.insert(ChildTo(parent, leaf));
    int32_t shared = kNone;
    for (int32_t const leaf : *after) {
      int32_t const child = ChildTo(parent, leaf);
      if (child == kNone) continue;
      if (!ofBefore.count(child)) return {parent, child};
      shared = child;
    }
    return {parent, shared == kNone ? kNone : nodes_[shared].after};
  }

  void Move(std::vector<int32_t> const& moved, std::vector<int32_t> const* before, std::vector<int32_t> const* after) {
    for (int32_t const leaf : moved) ForEachAbove(leaf, [](Node& node) { node.movedLeaves++; });
    Place const place = FindPlace(moved, before, after);
    ForEachAbove(place.parent, [](Node& node) { node.isAbove = true; });
    // Whole elements, as far as all that is in them moves.
    std::vector<int32_t> whole;
    for (int32_t node : moved) {
      for (int32_t up = ParentOf(node); up > 0 && nodes_[up].movedLeaves == nodes_[up].leaves; up = ParentOf(up))
        node = up;
      if (whole.empty() || whole.back() != node) whole.push_back(node);
    }
    for (int32_t const leaf : moved) ForEachAbove(leaf, [](Node& node) { node.movedLeaves = 0; });
    Place here = place;
    std::unordered_set<int32_t> const going(whole.begin(), whole.end());
    while (going.count(here.sibling)) here.sibling = nodes_[here.sibling].after;  // it is there already
    std::vector<int32_t> parted;
    for (int32_t const node : whole) {
      int32_t const to = PartOf(ParentOf(node), here, parted);
      int32_t const leaves = nodes_[node].leaves;
      ForEachAbove(ParentOf(node), [leaves](Node& above) { above.leaves -= leaves; });
      Remove(node);
      Insert(to, to == here.parent ? here.sibling : kNone, node);
      ForEachAbove(to, [leaves](Node& above) { above.leaves += leaves; });
      Attach(node);
    }
    for (int32_t const element : parted) nodes_[element].part = kNone;
    ForEachAbove(place.parent, [](Node& node) { node.isAbove = false; });
  }

  // The rest of a paragraph or list becomes another one.
  int32_t PartOf(int32_t element, Place const& place, std::vector<int32_t>& parted) {
    if (nodes_[element].isAbove) return place.parent;
    if (nodes_[element].part != kNone) return nodes_[element].part;
    int32_t const to = PartOf(ParentOf(element), place, parted);
    QorObj const part = NewLike(nodes_[element].tag.object, {Names::K, Names::P, Names::Pg, Names::ID});
    nodes_.push_back({{TagNode::Kind::Element, kNone, part, {}, {}, 0, {}, {}}});
    int32_t const node = Last();
    nodes_[element].part = node;
    parted.push_back(element);
    Insert(to, to == place.parent ? place.sibling : kNone, node);
    Attach(node);
    return node;
  }

  // What names its parent, or has one that others look up.
  void Attach(int32_t node) {
    TagNode const& tag = nodes_[node].tag;
    QorObj const parent = nodes_[tag.parent].tag.object;
    if (tag.kind == TagNode::Kind::Element) return PutEntry(tag.object, Names::P, parent);
    bool const isWhole = tag.kind == TagNode::Kind::Object;
    QorObj const owner = isWhole ? tag.object : tag.stream ? tag.stream : tag.first;
    QorObj const number = GetEntry(owner, isWhole ? Names::StructParent : Names::StructParents);
    QorObj const wayBack = GetEntry(nodes_[0].tag.object, Names::ParentTree);
    if (IsNull(number) || !IsDictionary(wayBack)) return;
    NumberTree tree(wayBack);
    if (isWhole) return tree.Put(NewInteger({}, GetInteger(number)), parent);
    QorObj const elements = tree.Find(GetInteger(number));
    if (tag.mark >= 0 && tag.mark < CountItems(elements)) PutItem(elements, tag.mark, parent);
  }

  QorObj ListChildren(int32_t element) const {
    QorObj const object = nodes_[element].tag.object, children = NewArray(store_);
    for (int32_t child = nodes_[element].first; child != kNone; child = nodes_[child].after) {
      TagNode const& tag = nodes_[child].tag;
      if (tag.kind == TagNode::Kind::Element) {
        Append(children, tag.object);
        continue;
      }
      if (!HasEntry(object, Names::Pg) && element) PutEntry(object, Names::Pg, tag.first);
      bool const isOnSamePage = GetEntry(object, Names::Pg) == tag.first;
      if (IsDictionary(tag.item)) {
        Append(children, tag.item);
      } else if (isOnSamePage) {
        Append(children, NewInteger({}, tag.mark));
      } else {
        QorObj const mark = NewDictionary({});
        PutEntry(mark, Names::Type, NewName({}, "MCR"));
        PutEntry(mark, Names::MCID, NewInteger({}, tag.mark));
        Append(children, mark);
      }
      QorObj const written = GetItem(children, CountItems(children) - 1);
      if (!isOnSamePage && !HasEntry(written, Names::Pg)) PutEntry(written, Names::Pg, tag.first);
    }
    return children;
  }

  Document& document_;
  QorDoc const store_;
  std::vector<TaggedPage> pages_;  // in their new order
  std::vector<Node> nodes_;
};

}  // namespace

void MovedTags::BeforeMove() {
  bool const isTagged = IsDictionary(GetEntry(document_.Store().Catalog(), Names::StructTreeRoot));
  if (isTagged && order_.empty()) order_ = document_.Part<Pages>().All();
}

void MovedTags::AfterPlacing(std::vector<QorObj> const& pages, QorObj before) {
  if (order_.empty()) return;
  std::unordered_set<uint64_t> placed;
  for (QorObj const page : pages) placed.insert(page.value);
  order_.erase(std::remove_if(order_.begin(), order_.end(), [&](QorObj page) { return placed.count(page.value); }),
               order_.end());
  order_.insert(before ? std::find(order_.begin(), order_.end(), before) : order_.end(), pages.begin(), pages.end());
}

void MovedTags::Follow() {
  if (order_.empty()) return;
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  std::unordered_map<uint64_t, int32_t> numbers;
  for (QorObj const page : std::exchange(order_, {})) numbers.emplace(page.value, int32_t(numbers.size()));
  int32_t last = -1;
  bool isInOrder = true;
  for (QorObj const page : document_.Part<Pages>().All()) {
    auto const number = numbers.find(page.value);
    if (number == numbers.end()) continue;
    isInOrder = isInOrder && number->second > last;
    last = number->second;
  }
  if (!isInOrder) TagRearrangement(document_, numbers).Apply();
}
