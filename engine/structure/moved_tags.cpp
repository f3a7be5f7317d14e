#include "engine/structure/moved_tags.h"

#include <algorithm>
#include <deque>
#include <map>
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
class TagRearrangement final : public TagTree {
 public:
  // `known` is what earlier ones have found out.
  TagRearrangement(Document& document, std::unordered_map<uint64_t, int32_t> const& numbers, MovedTags::Known& known)
      : document_(document), store_(document.Store().Handle()), known_(known) {
    std::vector<TagNode> const tags = ReadTags(document);
    nodes_.reserve(tags.size());
    for (TagNode const& tag : tags) {
      nodes_.push_back({tag});
      if (tag.parent >= 0) Insert(tag.parent, kNone, Last());
    }
    std::unordered_map<uint64_t, std::vector<int32_t>> leaves;  // by the page
    for (int32_t i = 0; i <= Last(); i++) {
      Node& node = nodes_[i];
      bool const liesInOther = node.parent > 0 && !nodes_[node.parent].isContainer;
      node.isContainer = node.IsElement() && !liesInOther && IsTagContainer(document, node.object);
      node.isChanged = false;
      if (node.first != kNone) continue;
      ForEachAbove(i, [](Node& above) { above.leaves++; });
      leaves[node.firstPage.value].push_back(i);
    }
    for (QorObj const page : document.Part<Pages>().All()) {
      auto const number = numbers.find(page.value);
      if (auto on = leaves.extract(page.value); on && number != numbers.end()) {
        places_[page.value] = int32_t(pages_.size());
        pages_.push_back({number->second, std::move(on.mapped())});
      }
    }
    FindAsides(numbers);
    MakeIndirect();
  }

  void Apply() {
    if (nodes_.empty()) return;
    FindStaying(pages_);
    static std::vector<int32_t> const none;
    for (size_t i = 0; i < pages_.size(); i++) {
      if (pages_[i].stays) continue;
      size_t end = i + 1, next = end;
      while (end < pages_.size() && !pages_[end].stays && GoesOn(pages_[end - 1], pages_[end])) end++;
      for (next = end; next < pages_.size() && !pages_[next].stays;) next++;
      std::vector<int32_t> moved;
      for (size_t k = i; k < end; k++) moved.insert(moved.end(), pages_[k].leaves.begin(), pages_[k].leaves.end());
      std::sort(moved.begin(), moved.end());
      std::vector<int32_t> const &before = i ? pages_[i - 1].leaves : none,
                                 &after = next < pages_.size() ? pages_[next].leaves : none;
      Move(moved, before, after, int32_t(i));
      i = end - 1;
    }
    for (int32_t i = 0; i <= Last(); i++) {
      if (nodes_[i].isRest && nodes_[i].first != kNone) PutRestInOrder(TagOf(i));
    }
    std::vector<std::pair<QorObj, QorObj>> written;  // first all, as what moves may lie in the old lists
    for (int32_t i = 0; i <= Last(); i++) {
      if (nodes_[i].isChanged) written.emplace_back(nodes_[i].object, ListChildren(i));
    }
    for (auto const& [element, children] : written) PutEntry(element, Names::K, children);
    for (QorObj const element : emptied_) Destroy(element);
    QorObj const catalog = document_.Store().Catalog(), root = nodes_[0].object;
    if (GetEntry(catalog, Names::StructTreeRoot) != root) PutEntry(catalog, Names::StructTreeRoot, root);
  }

 private:
  static constexpr int32_t kNone = -1;

  struct Node : TagNode {
    int32_t first = kNone, last = kNone;    // children
    int32_t before = kNone, after = kNone;  // siblings
    int32_t leaves = 0, movedLeaves = 0;    // in it
    int32_t part = kNone;                   // the element that takes those of its children that move now
    bool isContainer = false;               // and so are those around it
    bool isAbove = false;                   // where things move now
    bool isAside = false;                   // it has things of pages between which others are read, as running headers
    bool isRest = false;                    // what it began with has gone
    bool isChanged = false;                 // children have come or gone
  };

  struct Place {
    int32_t parent, sibling;  // in front of this one; kNone: behind all
    uint64_t whole;           // parts of this element join what is there
  };

  // Only elements that are objects of their own can move, and be the parents that others name.
  void MakeIndirect() {
    std::vector<bool> isMade(nodes_.size());
    for (int32_t i = 0; i <= Last(); i++) {
      Node& node = nodes_[i];
      if (node.IsElement() && !IsIndirect(node.object)) {
        node.object = NewLike(node.object, {Names::K, Names::P});
        node.isChanged = isMade[i] = true;
        if (i) nodes_[node.parent].isChanged = true;
      }
      if (i && (isMade[i] || isMade[node.parent])) Attach(i);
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
  int32_t ParentOf(int32_t node) const { return nodes_[node].parent; }

  template <class Procedure>
  void ForEachAbove(int32_t node, Procedure procedure) {
    for (; node != kNone; node = ParentOf(node)) procedure(nodes_[node]);
  }

  void Insert(int32_t parent, int32_t sibling, int32_t node) {
    Node& one = nodes_[node];
    one.parent = parent;
    one.after = sibling;
    one.before = sibling == kNone ? nodes_[parent].last : nodes_[sibling].before;
    (one.before == kNone ? nodes_[parent].first : nodes_[one.before].after) = node;
    (sibling == kNone ? nodes_[parent].last : nodes_[sibling].before) = node;
    nodes_[parent].isChanged = true;
  }

  void Remove(int32_t node) {
    Node& one = nodes_[node];
    Node& parent = nodes_[one.parent];
    (one.before == kNone ? parent.first : nodes_[one.before].after) = one.after;
    (one.after == kNone ? parent.last : nodes_[one.after].before) = one.before;
    parent.isChanged = true;
  }

  // ---- The tree as the rule for places sees it ----------------------------------------------------------------------

  static Tag TagOf(int32_t node) { return Tag(node + 1); }
  static int32_t NodeOf(Tag tag) { return int32_t(tag) - 1; }

  Tag TagAround(Tag tag) override { return TagOf(ParentOf(NodeOf(tag))); }
  Tag TagBehind(Tag tag) override { return TagOf(nodes_[NodeOf(tag)].after); }
  bool IsContainer(Tag tag) override { return nodes_[NodeOf(tag)].isContainer; }

  int32_t FindPage(Tag tag, TagEnd end) override {
    auto const inner = end == TagEnd::First ? &Node::first : &Node::last;
    int32_t node = NodeOf(tag);
    while (nodes_[node].*inner != kNone) node = nodes_[node].*inner;
    auto const place = places_.find(nodes_[node].firstPage.value);
    return place == places_.end() ? -1 : place->second;
  }

  void PutBefore(Tag tag, Tag sibling) override {
    int32_t const node = NodeOf(tag);
    Remove(node);
    Insert(ParentOf(node), sibling ? NodeOf(sibling) : kNone, node);
  }

  void PutInOrder(Tag, std::vector<Tag>& children) override {
    if (children.empty()) return;
    std::unordered_set<Tag> wanted(children.begin(), children.end());
    std::deque<Tag> found;
    int32_t left = NodeOf(children.front()), right = left;
    while (!wanted.empty()) {  // there may be many children, but they are near each other
      if (right != kNone && wanted.erase(TagOf(right))) found.push_back(TagOf(right));
      if (left != kNone && wanted.erase(TagOf(left))) found.push_front(TagOf(left));
      if (right != kNone) right = nodes_[right].after;
      if (left != kNone) left = nodes_[left].before;
    }
    children.assign(found.begin(), found.end());
  }

  // ---- Moving -------------------------------------------------------------------------------------------------------

  // The element that it was a part of when a page moved away, or itself.
  uint64_t WholeOf(int32_t node) const {
    uint64_t const element = nodes_[node].object.value;
    auto const whole = known_.wholes.find(element);
    return whole == known_.wholes.end() ? element : whole->second;
  }

  // Running headers, footnotes and the like: more that is around them is read in the order of the pages without them.
  void FindAsides(std::unordered_map<uint64_t, int32_t> const& numbers) {
    auto const numberOf = [&numbers](QorObj page) {
      auto const number = numbers.find(page.value);
      return number == numbers.end() ? kNone : number->second;
    };
    auto const isEmpty = [](Node const& node) { return node.first == kNone && node.IsElement(); };
    std::unordered_map<int32_t, std::unordered_set<uint64_t>> pages;  // of elements that run over several
    auto const isOn = [&](QorObj page, int32_t element) {
      auto const [known, isNew] = pages.try_emplace(element);
      for (int32_t i = element; isNew && i <= Last() && (i == element || ParentOf(i) >= element); i++) {
        if (nodes_[i].first == kNone) known->second.insert(nodes_[i].firstPage.value);
      }
      return known->second.count(page.value) != 0;
    };
    // As paragraphs run past pages that were inserted amid them.
    auto const runsPast = [&](Node const& one, Node const& other) {
      return numberOf(one.firstPage) < numberOf(other.firstPage) && numberOf(other.lastPage) < numberOf(one.lastPage) &&
             !isOn(other.firstPage, int32_t(&one - nodes_.data()));
    };
    auto const isAside = [&](Node const& node, int32_t Node::*next) {
      int32_t others = 0, skipped = 0;
      for (int32_t i = node.*next; i != kNone && others <= node.leaves && skipped < 20; i = nodes_[i].*next) {
        Node const& other = nodes_[i];
        if (other.isAside || isEmpty(other) || runsPast(node, other) || runsPast(other, node)) {
          skipped++;
          continue;
        }
        bool const isInOrder = next == &Node::after ? numberOf(other.firstPage) >= numberOf(node.lastPage)
                                                    : numberOf(other.lastPage) <= numberOf(node.firstPage);
        if (isInOrder) break;
        others += other.leaves;
      }
      return others > node.leaves;
    };
    for (bool const goesOn : {true, false}) {  // over several pages
      for (Node& node : nodes_) {
        // Cells beside each other may run over a page, too.
        if (node.parent < 0 || !nodes_[node.parent].isContainer || isEmpty(node)) continue;
        if ((node.firstPage != node.lastPage) != goesOn) continue;
        uint64_t const tag = node.object.value;
        node.isAside = known_.asides.count(tag) || isAside(node, &Node::after) || isAside(node, &Node::before);
        if (node.isAside && tag) known_.asides.insert(tag);
      }
    }
    for (int32_t i = 1; i <= Last(); i++) nodes_[i].isAside |= nodes_[ParentOf(i)].isAside;
  }

  // Whether two pages that move can do so as one. Others may have come amid what runs from one to the other.
  bool GoesOn(TaggedPage const& page, TaggedPage const& next) const {
    int32_t const last = FindText(page.leaves.rbegin(), page.leaves.rend()),
                  first = FindText(next.leaves.begin(), next.leaves.end());
    return next.number > page.number && (first == kNone || first > last);
  }

  // The first thing in a row that is read in the order of the pages.
  template <class Iterator>
  int32_t FindText(Iterator begin, Iterator end) const {
    auto const found =
        std::find_if(begin, end, [this](int32_t leaf) { return !nodes_[leaf].isAside && !nodes_[leaf].IsElement(); });
    return found == end ? kNone : *found;
  }

  // Elements around both.
  void AddShared(int32_t before, int32_t after, std::unordered_set<uint64_t>& shared) const {
    if (before == kNone || after == kNone) return;
    std::unordered_set<uint64_t> around;
    for (int32_t up = ParentOf(before); up != kNone; up = ParentOf(up)) around.insert(WholeOf(up));
    for (int32_t up = ParentOf(after); up != kNone; up = ParentOf(up)) {
      if (around.count(WholeOf(up))) shared.insert(WholeOf(up));
    }
  }

  // In which element each thing finds its new place. What goes on from or to a new neighbour stays in the same table or
  // paragraph, and so do running headers.
  using Homes = std::map<int32_t, std::vector<int32_t>>;
  Homes FindHomes(std::vector<int32_t> const& moved, std::vector<int32_t> const& before,
                  std::vector<int32_t> const& after) const {
    std::unordered_map<uint64_t, int32_t> around;  // the neighbours; the nearest parts of each
    auto const add = [&](int32_t leaf) {
      for (int32_t up = ParentOf(leaf); up != kNone; up = ParentOf(up)) around[WholeOf(up)] = up;
    };
    std::for_each(after.rbegin(), after.rend(), add);
    std::for_each(before.begin(), before.end(), add);
    int32_t const lastBefore = FindText(before.rbegin(), before.rend()),
                  firstAfter = FindText(after.begin(), after.end());
    std::unordered_set<uint64_t> shared;
    AddShared(lastBefore, FindText(moved.begin(), moved.end()), shared);
    AddShared(FindText(moved.rbegin(), moved.rend()), firstAfter, shared);
    Sides sides;
    for (int32_t up = lastBefore; up != kNone; up = ParentOf(up)) sides.before.insert(up);
    for (int32_t up = firstAfter; up != kNone; up = ParentOf(up)) sides.after.insert(up);
    std::vector<int32_t> found;
    std::vector<size_t> inOrder;  // those that go among other text
    for (int32_t const leaf : moved) {
      int32_t home = 0;
      bool staysWhole = false;
      for (int32_t up = ParentOf(leaf); up && !home; up = ParentOf(up)) {
        auto const neighbour = around.find(WholeOf(up));
        if (neighbour == around.end()) continue;
        bool const isAside = nodes_[up].isAside || nodes_[neighbour->second].isAside;
        staysWhole = isAside || (shared.count(neighbour->first) && !nodes_[up].isContainer);
        if (staysWhole || (nodes_[up].isContainer && sides.Have(neighbour->second))) home = neighbour->second;
      }
      if (!staysWhole) inOrder.push_back(found.size());
      found.push_back(home);
    }
    KeepInOrder(found, inOrder, sides);
    Homes homes;
    for (size_t i = 0; i < moved.size(); i++) homes[found[i]].push_back(moved[i]);
    return homes;
  }

  // The elements around the text right before the place, and right behind it.
  struct Sides {
    std::unordered_set<int32_t> before, after;
    bool Have(int32_t element) const { return before.count(element) || after.count(element); }
  };

  // Sections that end before the place take what comes first, inner ones sooner than those around them, and sections
  // that begin behind it what comes last. What would be read too late or too early there goes to one further out.
  void KeepInOrder(std::vector<int32_t>& homes, std::vector<size_t> const& inOrder, Sides const& sides) const {
    auto const rankOf = [&](int32_t home) {
      bool const isBefore = sides.before.count(home), isAfter = sides.after.count(home);
      return isBefore == isAfter ? 0 : isAfter ? LevelOf(home) : -LevelOf(home);
    };
    for (size_t i = 1; i < inOrder.size(); i++) {
      int32_t &home = homes[inOrder[i]], previous = homes[inOrder[i - 1]];
      int const rank = rankOf(home);
      if (rank < 0 && rank < rankOf(previous)) home = AroundBoth(home, previous);
    }
    for (size_t i = inOrder.size(); i-- > 1;) {
      int32_t &home = homes[inOrder[i - 1]], next = homes[inOrder[i]];
      int const rank = rankOf(home);
      if (rank > 0 && rank > rankOf(next)) home = AroundBoth(home, next);
    }
    int32_t middle = kNone;  // the outermost of those that go on behind the place
    for (size_t const i : inOrder) {
      if (!rankOf(homes[i])) middle = middle == kNone ? homes[i] : AroundBoth(middle, homes[i]);
    }
    for (size_t const i : inOrder) {
      if (!rankOf(homes[i])) homes[i] = middle;
    }
  }

  int LevelOf(int32_t node) const {
    int level = 0;
    for (int32_t up = ParentOf(node); up != kNone; up = ParentOf(up)) level++;
    return level;
  }

  int32_t AroundBoth(int32_t a, int32_t b) const {
    for (int32_t level = LevelOf(a) - LevelOf(b); level > 0; level--) a = ParentOf(a);
    for (int32_t level = LevelOf(b) - LevelOf(a); level > 0; level--) b = ParentOf(b);
    while (a != b) {
      a = ParentOf(a);
      b = ParentOf(b);
    }
    return a;
  }

  void Move(std::vector<int32_t> const& moved, std::vector<int32_t> const& before, std::vector<int32_t> const& after,
            int32_t number) {
    std::vector<Tag> left, right;
    for (int32_t const leaf : before) left.push_back(TagOf(leaf));
    for (int32_t const leaf : after) right.push_back(TagOf(leaf));
    int32_t const lastText = FindText(moved.rbegin(), moved.rend());
    Homes const homes = FindHomes(moved, before, after);
    for (auto home = homes.rbegin(); home != homes.rend(); ++home) {  // the inner ones first
      auto const& [element, leaves] = *home;
      TagTree::Place const found = FindPlace(TagOf(element), left, right, number);
      Place place{NodeOf(found.parent), NodeOf(found.next), WholeOf(element)};
      auto rest = leaves.end();
      if (nodes_[element].isAside && !found.next) {
        // What follows on the same page may be there already.
        auto const follows = std::upper_bound(moved.begin(), moved.end(), leaves.back());
        if (follows != moved.end()) place.sibling = ChildTo(place.parent, *follows);
      } else if (!std::binary_search(leaves.begin(), leaves.end(), lastText)) {
        // So may be what footnotes come behind.
        rest = std::upper_bound(leaves.begin(), leaves.end(), lastText);
      }
      if (rest != leaves.begin()) MoveTo(place, {leaves.begin(), rest});
      if (rest == leaves.end()) continue;
      if (int32_t const text = ChildTo(place.parent, lastText); text != kNone) place.sibling = nodes_[text].after;
      MoveTo(place, {rest, leaves.end()});
    }
  }

  // The child of an element on the way to what lies in it.
  int32_t ChildTo(int32_t element, int32_t node) const {
    while (node != kNone && ParentOf(node) != element) node = ParentOf(node);
    return node;
  }

  void MoveTo(Place here, std::vector<int32_t> const& moved) {
    for (int32_t const leaf : moved) ForEachAbove(leaf, [](Node& node) { node.movedLeaves++; });
    ForEachAbove(here.parent, [](Node& node) { node.isAbove = true; });
    // Whole elements, as far as all that is in them moves.
    std::vector<int32_t> whole;
    for (int32_t node : moved) {
      for (int32_t up = ParentOf(node); nodes_[up].movedLeaves == nodes_[up].leaves && !Joins(up, here);) {
        node = up;
        up = ParentOf(up);
      }
      if (whole.empty() || whole.back() != node) whole.push_back(node);
    }
    for (int32_t const leaf : moved) ForEachAbove(leaf, [](Node& node) { node.movedLeaves = 0; });
    std::unordered_set<int32_t> const going(whole.begin(), whole.end());
    while (going.count(here.sibling)) here.sibling = nodes_[here.sibling].after;  // it is there already
    std::vector<int32_t> parted;
    for (int32_t const node : whole) {
      int32_t const from = ParentOf(node), to = PartOf(from, here, parted), leaves = nodes_[node].leaves;
      ForEachAbove(from, [leaves](Node& above) { above.leaves -= leaves; });
      nodes_[from].isRest |= nodes_[from].first == node;
      Remove(node);
      Insert(to, to == here.parent ? here.sibling : kNone, node);
      ForEachAbove(to, [leaves](Node& above) { above.leaves += leaves; });
      Attach(node, from);
      RemoveEmpty(from, here);
    }
    for (int32_t const element : parted) nodes_[element].part = kNone;
    ForEachAbove(here.parent, [](Node& node) { node.isAbove = false; });
  }

  bool Joins(int32_t element, Place const& place) const {
    return nodes_[element].isAbove || WholeOf(element) == place.whole;
  }

  // The rest of a paragraph or list becomes another one.
  int32_t PartOf(int32_t element, Place const& place, std::vector<int32_t>& parted) {
    if (Joins(element, place)) return place.parent;
    if (nodes_[element].part != kNone) return nodes_[element].part;
    int32_t const to = PartOf(ParentOf(element), place, parted);
    QorObj const whole = nodes_[element].object;
    RemoveEntry(whole, Names::ActualText);  // it stands for both
    QorObj const part = NewLike(whole, {Names::K, Names::P, Names::Pg, Names::ID});
    known_.wholes[part.value] = WholeOf(element);
    nodes_.push_back({{TagNode::Kind::Element, kNone, part, {}, {}, 0, {}, {}}});
    int32_t const node = Last();
    if ((nodes_[node].isAside = nodes_[element].isAside)) known_.asides.insert(part.value);
    nodes_[node].isContainer = nodes_[element].isContainer;
    nodes_[element].part = node;
    parted.push_back(element);
    Insert(to, to == place.parent ? place.sibling : kNone, node);
    Attach(node);
    return node;
  }

  void RemoveEmpty(int32_t element, Place& place) {
    while (element && nodes_[element].first == kNone) {
      int32_t const parent = ParentOf(element);
      if (element == place.sibling) place.sibling = nodes_[element].after;
      Remove(element);
      nodes_[element].isChanged = false;
      emptied_.push_back(nodes_[element].object);
      element = parent;
    }
  }

  // What names its parent, or has one that others look up. In joined documents, pages may share the number by which
  // they do: what it leads to may be the parent of another one's content.
  void Attach(int32_t node, int32_t from = kNone) {
    TagNode const& tag = nodes_[node];
    QorObj const parent = nodes_[tag.parent].object;
    if (tag.IsElement()) return PutEntry(tag.object, Names::P, parent);
    bool const isWhole = tag.kind == TagNode::Kind::Object;
    QorObj const number = GetEntry(tag.Owner(), isWhole ? Names::StructParent : Names::StructParents);
    QorObj const wayBack = GetEntry(nodes_[0].object, Names::ParentTree);
    if (IsNull(number) || !IsDictionary(wayBack)) return;
    NumberTree tree(wayBack);
    QorObj const found = tree.Find(GetInteger(number));
    auto const isOthers = [&](QorObj old) { return from != kNone && !IsNull(old) && old != nodes_[from].object; };
    if (isWhole) {
      if (!isOthers(found)) tree.Put(NewInteger({}, GetInteger(number)), parent);
    } else if (tag.mark >= 0 && tag.mark < CountItems(found) && !isOthers(GetItem(found, tag.mark))) {
      PutItem(found, tag.mark, parent);
    }
  }

  QorObj ListChildren(int32_t element) const {
    QorObj const object = nodes_[element].object, children = NewArray(store_);
    for (int32_t child = nodes_[element].first; child != kNone; child = nodes_[child].after) {
      TagNode const& tag = nodes_[child];
      if (tag.IsElement()) {
        Append(children, tag.object);
        continue;
      }
      if (!IsDictionary(tag.item)) {
        Append(children, NewMark(object, tag.firstPage, tag.mark));
        continue;
      }
      Append(children, tag.item);
      QorObj const written = GetItem(children, CountItems(children) - 1);
      if (!HasEntry(written, Names::Pg) && GetEntry(object, Names::Pg) != tag.firstPage) {
        PutEntry(written, Names::Pg, tag.firstPage);
      }
    }
    return children;
  }

  Document& document_;
  QorDoc const store_;
  std::vector<TaggedPage> pages_;                 // in their new order
  std::unordered_map<uint64_t, int32_t> places_;  // of the pages in it
  std::vector<Node> nodes_;
  MovedTags::Known& known_;
  std::vector<QorObj> emptied_;
};

}  // namespace

void MovedTags::BeforeMove() {
  if (TagRoot(document_) && order_.empty()) order_ = document_.Part<Pages>().All();
}

MovedTags::Gap MovedTags::FindGap(int32_t index, int32_t end) {
  Gap gap{{}, {}, end};
  if (!TagRoot(document_)) return gap;
  Pages& pages = document_.Part<Pages>();
  PageTags& tags = document_.Part<PageTags>();
  auto const isTagged = [&tags](QorObj page) { return !tags.Of(page).empty(); };
  while (index-- > 0 && !gap.before) {
    if (isTagged(pages.At(index))) gap.before = pages.At(index);
  }
  if (!order_.empty()) gap.number = NumberOf(gap.before) + 1;
  int32_t const count = order_.empty() ? pages.Count() : int32_t(order_.size());
  for (int32_t i = gap.number; i < count && !gap.after; i++) {
    QorObj const page = order_.empty() ? pages.At(i) : order_[size_t(i)];
    if (isTagged(page)) gap.after = page;
  }
  return gap;
}

int32_t MovedTags::NumberOf(QorObj page) {
  if (order_.empty()) {
    int32_t const number = document_.Part<Pages>().IndexOf(page);
    if (!coming_) return number;
    if (number >= 0) return number < coming_->index ? number : number + int32_t(coming_->numbers.size());
    auto const found = coming_->numbers.find(page.value);
    return found == coming_->numbers.end() ? -1 : found->second;
  }
  auto const place = std::find(order_.begin(), order_.end(), page);
  return place == order_.end() ? -1 : int32_t(place - order_.begin());
}

void MovedTags::WithComing(std::vector<QorObj> const& pages, int32_t index, std::function<void()> const& action) {
  struct Scope {
    std::optional<Coming>& coming;
    ~Scope() { coming.reset(); }
  } const scope{coming_};
  coming_ = Coming{index, {}};
  for (QorObj const page : pages) coming_->numbers.emplace(page.value, index++);
  action();
}

void MovedTags::AfterPlacing(std::vector<QorObj> const& pages, Gap const& gap) {
  if (order_.empty()) return;
  std::unordered_set<uint64_t> placed;
  for (QorObj const page : pages) placed.insert(page.value);
  order_.erase(std::remove_if(order_.begin(), order_.end(), [&](QorObj page) { return placed.count(page.value); }),
               order_.end());
  order_.insert(gap.after ? std::find(order_.begin(), order_.end(), gap.after) : order_.end(), pages.begin(),
                pages.end());
}

void MovedTags::Settle(Purpose purpose, SaveFlags) {
  if (purpose == Purpose::Reading || order_.empty()) return;
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  std::unordered_map<uint64_t, int32_t> numbers;
  for (QorObj const page : std::exchange(order_, {})) numbers.emplace(page.value, int32_t(numbers.size()));
  std::vector<int32_t> row;
  for (QorObj const page : document_.Part<Pages>().All()) {
    if (auto const number = numbers.find(page.value); number != numbers.end()) row.push_back(number->second);
  }
  if (!std::is_sorted(row.begin(), row.end())) TagRearrangement(document_, numbers, known_).Apply();
}
