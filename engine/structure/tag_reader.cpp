/*
 * Reads the structure tree into a flat list of nodes, parents ahead of their children, and finds
 * the pages where each begins and ends. ReadTags walks the whole tree. ReadTagsNear saves work:
 * TagSurroundings climbs from the content of a few pages towards the root and notes which children
 * matter, TagReader reads these, and the result counts only if the tree names all the marks that
 * the way back led to. Pages are settled in a fixed order: marks that name none, then a backward
 * pass that carries pages up to parents, then a forward pass for elements without content.
 */
#include "engine/structure/tag_reader.h"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_children.h"

namespace {

constexpr size_t kMostTags = 20'000'000;  // hostile files may share their lists of children
constexpr size_t kMostNear = 50'000;      // around a page

// Damaged files list anything.
bool IsElement(QorObj object) {
  QorObj const type = GetEntry(object, Names::Type);
  return HasEntry(object, Names::S) && (IsNull(type) || GetName(type) == Names::StructElem);
}

// What the way back leads to from the content of a few pages, and what lies beside it in the tree.
class TagSurroundings {
 public:
  TagSurroundings(Document& document, std::vector<QorObj> const& pages)
      : document_(document), tags_(document.Part<PageTags>()), root_(TagRoot(document)) {
    for (QorObj const page : pages) pages_.insert(page.value);
    for (QorObj const page : pages) {
      Add(page);
      QorObj const annotations = GetEntry(page, Names::Annots);
      for (int32_t i = 0, count = CountItems(annotations); i < count; i++) {
        Add(GetItem(annotations, i));
        Add(GetEntry(GetItem(annotations, i), Names::Popup));
      }
      QorObj const resources = document.Part<Pages>().Attribute(page, Names::Resources);
      if (!owners_.insert(resources.value).second) continue;  // many pages may share them
      ForEachForm(resources, resources, [this](QorObj form, QorObj) {
        if (!owners_.count(form.value)) Add(form);
      });
    }
    // Without a single mark there was nothing to climb from, and Agrees would have nothing to
    // check.
    isSound_ = isSound_ && !marks_.empty();
    for (auto& [element, places] : places_) {
      // Runs after all climbs, when the places are complete. Elements that name marks are read in
      // full and need no neighbours.
      if (!marked_.count(element)) AddNeighbours(QorObj{element}, places);
    }
  }

  // Whether nothing has contradicted the way back yet, and whether the tags that were read then have all that it knows.
  bool IsSound() const { return isSound_; }
  // Crosses off each mark that the tree names. Mark 3 of a page goes only if a node with that
  // number, that owner and the same element as parent was read; what is left over contradicts the
  // tree. Marks that only the tree has are passed over. This uses up `marks_`, so it serves one
  // reading.
  bool Agrees(std::vector<TagNode> const& tags) {
    for (TagNode const& tag : tags) {
      if (tag.IsElement()) continue;
      int32_t const mark = tag.kind == TagNode::Kind::Object ? kWhole : tag.mark;
      marks_.erase({tag.Owner().value, mark, tags[size_t(tag.parent)].object.value});
    }
    return isSound_ && marks_.empty();
  }

  std::unordered_set<uint64_t> const& Owners() const { return owners_; }

  // Among the children of an element, in their order; null: all matter.
  std::vector<int32_t> const* PlacesIn(QorObj element) const {
    auto const found = places_.find(element.value);
    return found == places_.end() || marked_.count(element.value) ? nullptr : &found->second;
  }
  bool IsBeside(QorObj element) const { return !known_.count(element.value); }

  QorObj FindPage(QorObj element, TagEnd end) {
    int most = kMostSteps;
    QorObj const page = tags_.FindPage(element, {}, end, most);
    // Once the steps are used up the page cannot be relied on. That can also happen while the tags
    // are read, so Agrees looks at this again.
    isSound_ = isSound_ && most > 0;
    return page;
  }

 private:
  static constexpr int32_t kWhole = -1;    // the element names the owner itself
  static constexpr int kMostSteps = 2000;  // from there on it is quicker to read the whole tree
  static constexpr int kMostLevels = 1000;

  void Add(QorObj owner) {
    owners_.insert(owner.value);
    for (Atom const key : {Names::StructParent, Names::StructParents}) {
      if (!HasEntry(owner, key)) continue;
      // What is tagged as a whole leads to one element, marked content to an array with the
      // element of mark i at place i. A number that leads to nothing makes the way back useless.
      QorObj const found = FindOnWayBack(document_, owner, key);
      if (IsNull(found)) isSound_ = false;
      if (IsDictionary(found)) AddMark(owner, kWhole, found);
      for (int32_t i = 0, count = CountItems(found); i < count; i++) {
        if (QorObj const element = GetItem(found, i); !IsNull(element)) AddMark(owner, i, element);
      }
    }
  }

  void AddMark(QorObj owner, int32_t mark, QorObj element) {
    marks_.insert({owner.value, mark, element.value});
    marked_.insert(element.value);
    // Climbs to the root and notes the child's place in each parent. It stops at a known element,
    // as the way up from there is noted already; parents in a circle end there too. A parent that
    // does not list the child, or more than 1000 levels, spoils the whole result.
    for (int level = 0; element != root_ && isSound_ && known_.insert(element.value).second; level++) {
      QorObj const parent = GetEntry(element, Names::P);
      std::vector<int32_t>& places = places_[parent.value];
      places.push_back(TagChildren(parent).Find(element, places.empty() ? 0 : places.back() + 1));
      isSound_ = level < kMostLevels && places.back() >= 0;
      element = parent;
    }
  }

  // On both sides all that is empty, up to the next that is not.
  void AddNeighbours(QorObj element, std::vector<int32_t>& places) {
    TagChildren const children(element);
    // FindPages places empty elements by their neighbours, so these have to be read too. From
    // place 5, with nothing on 4 and 6 but pages for 3 and 7, the list becomes 3 to 7, sorted as
    // the reader needs it.
    std::set<int32_t> all(places.begin(), places.end());
    for (int32_t const place : places) {
      for (int const step : {-1, 1}) {
        int most = kMostSteps;
        for (int32_t i = place + step; isSound_ && i >= 0 && i < children.Count() && all.insert(i).second; i += step) {
          QorObj const page = tags_.FindPage(children.At(i), element, step < 0 ? TagEnd::Last : TagEnd::First, most);
          // Had the way back been complete, a climb would have reached a neighbour that lies on
          // one of the pages themselves.
          isSound_ = most > 0 && !pages_.count(page.value);
          if (page) break;
        }
      }
    }
    places.assign(all.begin(), all.end());
  }

  Document& document_;
  PageTags& tags_;
  QorObj const root_;
  bool isSound_ = true;
  std::unordered_set<uint64_t> pages_;
  std::unordered_set<uint64_t> owners_;                        // and their resources
  std::set<std::tuple<uint64_t, int32_t, uint64_t>> marks_;    // owner, number, element
  std::unordered_set<uint64_t> marked_;                        // elements that name them: all their children matter
  std::unordered_set<uint64_t> known_;                         // these, and the elements around them
  std::unordered_map<uint64_t, std::vector<int32_t>> places_;  // by the parent
};

class TagReader {
 public:
  explicit TagReader(Document& document, TagSurroundings* near = nullptr) : document_(document), near_(near) {
    Take(TagRoot(document), -1, {});
    while (!open_.empty() && nodes_.size() < (near_ ? kMostNear : kMostTags)) {
      Level& level = open_.back();
      if (level.next == level.count) {
        open_.pop_back();
        continue;
      }
      // Take can add to `open_` and so move the levels in memory: the step to the next child comes
      // first, and `level` is not touched after that call.
      int32_t const place = level.places ? (*level.places)[size_t(level.next++)] : level.next++;
      QorObj const child = level.children.At(place);
      // What lies beside the climbs becomes one node with its first and last page, and its
      // children are not read. If no page is found, Take reads it in full.
      bool const isBeside = level.places && HasEntry(child, Names::S) && near_->IsBeside(child);
      if (QorObj const first = isBeside ? near_->FindPage(child, TagEnd::First) : QorObj()) {
        QorObj const last = near_->FindPage(child, TagEnd::Last);
        nodes_.push_back({TagNode::Kind::Element, level.node, child, child, {}, 0, first, last, false, true});
      } else {
        Take(child, level.node, level.page);
      }
    }
    // This goes through all pages, hence only if a mark needs it, and ahead of FindPages, which
    // hands the pages on to the elements.
    if (std::any_of(nodes_.begin(), nodes_.end(), IsWithoutPage)) FindUnnamedPages();
    FindPages();
  }

  std::vector<TagNode> TakeNodes() { return std::move(nodes_); }

 private:
  struct Level {
    TagChildren children;
    int32_t node, next, count;
    QorObj page;                         // what does not name its own lies there
    std::vector<int32_t> const* places;  // null: all children
  };

  void Open(QorObj element, int32_t node, QorObj page) {
    TagChildren const children(element);
    if (QorObj const own = GetEntry(element, Names::Pg); IsDictionary(own)) page = own;
    std::vector<int32_t> const* const places = near_ ? near_->PlacesIn(element) : nullptr;
    open_.push_back({children, node, 0, places ? int32_t(places->size()) : children.Count(), page, places});
  }

  void Take(QorObj child, int32_t parent, QorObj page) {
    if (TypeOf(child) == ObjectType::Integer) {
      nodes_.push_back({TagNode::Kind::Mark, parent, {}, {}, {}, GetInteger(child), page, page});
      return;
    }
    if (!IsDictionary(child)) return;
    QorObj const object = GetEntry(child, Names::Obj), mark = GetEntry(child, Names::MCID);
    // With both entries it counts as an object. A Pg entry that is no dictionary clears the
    // inherited page instead of falling back on it.
    if (!IsNull(object) || !IsNull(mark)) {
      if (HasEntry(child, Names::Pg)) page = GetEntry(child, Names::Pg);
      if (!IsDictionary(page)) page = {};
      TagNode::Kind const kind = IsNull(object) ? TagNode::Kind::Mark : TagNode::Kind::Object;
      nodes_.push_back({kind, parent, object, child, GetEntry(child, Names::Stm), GetInteger(mark), page, page});
    } else if ((parent < 0 || IsElement(child)) && seen_.insert(child.value).second) {
      // `seen_` lets an element in once, which also ends lists that contain themselves. The node
      // must be added before Open, which gets the last index as that of the parent.
      nodes_.push_back({TagNode::Kind::Element, parent, child, child, {}, 0, {}, {}});
      Open(child, static_cast<int32_t>(nodes_.size()) - 1, page);
    }
  }

  static bool IsWithoutPage(TagNode const& node) {
    // Marks in a stream are numbered by that stream, so the array of a page cannot tell where they
    // are.
    return node.kind == TagNode::Kind::Mark && !node.firstPage && !node.stream;
  }

  void FindUnnamedPages() {
    std::vector<QorObj> const pages = document_.Part<Pages>().All();
    // A page whose array holds elements E and F gives (E, 0) and (F, 1), so mark 1 of F lies on
    // that page. If two pages give the same pair, the later one stands.
    std::map<std::pair<uint64_t, int32_t>, QorObj> found;
    bool isListed = false;
    for (QorObj const page : pages) {
      QorObj const elements = FindOnWayBack(document_, page, Names::StructParents);
      isListed |= !IsNull(elements);
      for (int32_t i = 0, count = CountItems(elements); i < count; i++) found[{GetItem(elements, i).value, i}] = page;
    }
    for (TagNode& node : nodes_) {
      if (!IsWithoutPage(node)) continue;
      auto const page = found.find({nodes_[size_t(node.parent)].object.value, node.mark});
      if (page != found.end()) node.firstPage = page->second;
      if (pages.size() == 1 && !isListed) node.firstPage = pages[0];  // else it lay on others, which were split off
      node.lastPage = node.firstPage;
      node.isUnnamed = bool(node.firstPage);
    }
  }

  // Elements are where their content is. One without any is where it says, else where its neighbours are.
  void FindPages() {
    std::vector<QorObj> follows(nodes_.size());  // by the parent: where the next child with content begins
    std::vector<QorObj> next(nodes_.size());     // the same for those without
    // Backwards, children come before their parents. Each earlier child overwrites the parent's
    // first page, while the last page is set once: children on 2, 3 and 5 give 2 to 5.
    for (size_t i = nodes_.size(); i-- > 0;) {
      TagNode& node = nodes_[i];
      if (!node.firstPage && node.IsElement()) {
        QorObj const own = GetEntry(node.object, Names::Pg);
        if (IsDictionary(own)) node.firstPage = node.lastPage = own;
      }
      if (node.parent < 0) continue;
      // Only some of the children were read here, so they cannot tell where the element begins and
      // ends.
      if (near_ && node.IsElement() && near_->PlacesIn(node.object)) {
        node.firstPage = near_->FindPage(node.object, TagEnd::First);
        node.lastPage = near_->FindPage(node.object, TagEnd::Last);
      }
      if (!node.firstPage) {
        next[i] = follows[size_t(node.parent)];
        continue;
      }
      TagNode& parent = nodes_[size_t(node.parent)];
      parent.firstPage = follows[size_t(node.parent)] = node.firstPage;
      if (!parent.lastPage) parent.lastPage = node.lastPage;
    }
    struct Reached {
      QorObj first, last;
    };
    std::vector<Reached> reached(nodes_.size());  // by the child before the one that is looked at
    // Forwards, a parent has its page before its children ask for it. If the sibling before runs
    // from 2 to 9 and the next begins on 2, an empty element gets 2; if the next begins on 10, it
    // gets 9. With no sibling before, it gets the parent's first page.
    for (size_t i = 0; i < nodes_.size(); i++) {
      TagNode& node = nodes_[i];
      if (node.parent < 0) continue;
      Reached& before = reached[size_t(node.parent)];
      if (!node.firstPage && node.IsElement()) {
        bool const isBesideRunning =
            before.first && before.first == next[i];  // as between headers and text of all pages
        node.firstPage = node.lastPage = isBesideRunning ? before.first
                                         : before.last   ? before.last
                                                         : nodes_[size_t(node.parent)].firstPage;
      }
      // Elements that were just placed count too, so several empty ones in a row stay together.
      if (node.lastPage) before = {node.firstPage, node.lastPage};
    }
  }

  Document& document_;
  TagSurroundings* const near_;  // null: the whole tree is read
  std::vector<TagNode> nodes_;
  std::vector<Level> open_;
  std::unordered_set<uint64_t> seen_;
};

}  // namespace

std::vector<TagNode> ReadTags(Document& document) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  return TagRoot(document) ? TagReader(document).TakeNodes() : std::vector<TagNode>();
}

std::optional<NearTags> ReadTagsNear(Document& document, std::vector<QorObj> const& pages) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  TagSurroundings near(document, pages);
  // No value means that the shortcut does not hold, not that there are no tags.
  if (!near.IsSound()) return {};
  std::vector<TagNode> nodes = TagReader(document, &near).TakeNodes();
  // A list of this length may have been cut off.
  if (nodes.size() >= kMostNear || !near.Agrees(nodes)) return {};
  return NearTags{std::move(nodes), near.Owners()};
}

QorObj TagRoot(Document& document) {
  QorObj const root = GetEntry(document.Store().Catalog(), Names::StructTreeRoot);
  return IsDictionary(root) ? root : QorObj();
}

QorObj FindOnWayBack(Document& document, QorObj owner, Atom key) {
  QorObj const number = GetEntry(owner, key), wayBack = GetEntry(TagRoot(document), Names::ParentTree);
  return IsNull(number) || !IsDictionary(wayBack) ? QorObj() : NumberTree(wayBack).Find(GetInteger(number));
}

void ForEachForm(QorObj resources, QorObj copies, std::function<void(QorObj form, QorObj copy)> const& procedure) {
  // Goes by the names in the copies and looks up the original under the same name, so the names
  // must match. A resource dictionary is opened once, which ends forms that contain themselves,
  // but a form under two names is reported twice. Entries are not told apart, so images reach the
  // procedure too.
  std::vector<std::pair<QorObj, QorObj>> open = {{resources, copies}};
  std::unordered_set<uint64_t> seen;
  while (!open.empty()) {
    auto const [from, to] = open.back();
    open.pop_back();
    if (!seen.insert(from.value).second) continue;
    QorObj const forms = GetEntry(from, Names::XObject);
    EnumerateEntries(GetEntry(to, Names::XObject), [&](QorObj name, QorObj copy) {
      QorObj const form = GetEntry(forms, GetName(name));
      procedure(form, copy);
      open.push_back({GetEntry(form, Names::Resources), GetEntry(copy, Names::Resources)});
      return true;
    });
  }
}
