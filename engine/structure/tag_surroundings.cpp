/*
 * Starts from the ParentTree numbers of the pages, their annotations and forms, and climbs from
 * the elements these lead to up to the root, noting the place of each among its siblings. From
 * these places it plans which children of the elements around them need reading. The constructor
 * does all this; Agrees later compares the tags that were read with what the way back had
 * promised. Whatever contradicts it clears isSound_, which nothing sets again.
 */
#include "engine/structure/tag_surroundings.h"

#include <map>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"

namespace {

constexpr int32_t kWhole = -1;    // the element names the owner itself
constexpr int kMostSteps = 2000;  // from there on it is quicker to read the whole tree
constexpr int kMostLevels = 1000;

}  // namespace

TagSurroundings::TagSurroundings(Document& document, std::vector<QorObj> const& pages)
    : tags_(document.Part<PageTags>()), root_(GetEntry(document.Store().Catalog(), Names::StructTreeRoot)) {
  for (QorObj const page : pages) pages_.insert(page.value);
  for (QorObj const page : pages) {
    Add(page);
    QorObj const annotations = GetEntry(page, Names::Annots);
    for (int32_t i = 0, count = CountItems(annotations); i < count; i++) {
      Add(GetItem(annotations, i));
      Add(GetEntry(GetItem(annotations, i), Names::Popup));
    }
    AddForms(document.Part<Pages>().Attribute(page, Names::Resources));
  }
  // Without a single mark there is nowhere to start, so nothing can be said of the surroundings.
  if (marks_.empty()) isSound_ = false;
  // Elements that name marks themselves get no plan, so ChildrenOf answers null for them and all
  // their children are read.
  for (auto const& [element, places] : places_) {
    if (!marked_.count(element)) Plan(QorObj{element}, places);
  }
}

// With those that lie in others.
void TagSurroundings::AddForms(QorObj resources) {
  // Resources go into owners_ as well, so those that several pages share are gone through once,
  // and forms that contain each other come to an end.
  if (!resources || !owners_.insert(resources.value).second) return;
  std::vector<QorObj> open = {resources};
  while (!open.empty()) {
    QorObj const objects = GetEntry(open.back(), Names::XObject);
    open.pop_back();
    EnumerateEntries(objects, [&](QorObj, QorObj object) {
      if (owners_.count(object.value)) return true;
      Add(object);
      QorObj const inner = GetEntry(object, Names::Resources);
      if (inner && owners_.insert(inner.value).second) open.push_back(inner);
      return true;
    });
  }
}

// A key that leads nowhere makes the whole result unsound; having no key does not. A dictionary is
// the element of a whole object. In a list the index is the number of the mark: the third item is
// the element of mark 2.
void TagSurroundings::Add(QorObj owner) {
  owners_.insert(owner.value);
  QorObj const wayBack = GetEntry(root_, Names::ParentTree);
  for (Atom const key : {Names::StructParent, Names::StructParents}) {
    if (!HasEntry(owner, key)) continue;
    QorObj const found = IsDictionary(wayBack) ? NumberTree(wayBack).Find(GetInteger(GetEntry(owner, key))) : QorObj();
    if (IsNull(found)) isSound_ = false;
    if (IsDictionary(found)) AddMark(owner, kWhole, found);
    for (int32_t i = 0, count = CountItems(found); i < count; i++) {
      if (QorObj const element = GetItem(found, i); !IsNull(element)) AddMark(owner, i, element);
    }
  }
}

void TagSurroundings::AddMark(QorObj owner, int32_t mark, QorObj element) {
  marks_.insert({owner.value, mark, element.value});
  marked_.insert(element.value);
  // Stops at the first element that is known, since the way from there to the root has been noted
  // already. Two marked cells of one row thus climb beyond the row only once.
  for (int level = 0; element != root_ && isSound_ && known_.insert(element.value).second; level++) {
    QorObj const parent = GetEntry(element, Names::P), siblings = GetEntry(parent, Names::K);
    Places& places = places_[parent.value];
    // Marks mostly come in the order of the tree. After places 0, 1 and 2, the child at 3 is tried
    // first, which saves a search through a long list.
    int32_t const next = places.empty() ? 0 : *places.rbegin() + 1;  // most often
    int32_t place = siblings == element ? 0 : -1;
    if (IsArray(siblings)) place = GetItem(siblings, next) == element ? next : FindItem(siblings, element);
    places.insert(place);
    // A parent that doesn't list the element among its children contradicts the way back, and so
    // does a climb without end.
    isSound_ = level < kMostLevels && place >= 0;
    element = parent;
  }
}

// What has content on the pages, and on both sides of it all that is empty, up to the next that is not.
void TagSurroundings::Plan(QorObj element, Places const& places) {
  QorObj const children = GetEntry(element, Names::K);
  if (!IsArray(children)) return;
  // Sorted by index, so children are read in their order. With content at place 4, nothing in 3,
  // and pages elsewhere for 2 and 5, the plan is 2 closed, 3 and 4 open, 5 closed.
  std::map<int32_t, bool> plan;
  for (int32_t const place : places) {
    plan[place] = false;
    for (int const step : {-1, 1}) {
      // One allowance for all the siblings on this side, not for each of them.
      int most = kMostSteps;
      for (int32_t i = place + step; isSound_ && i >= 0 && i < CountItems(children) && !places.count(i); i += step) {
        QorObj const page = FindEnd(GetItem(children, i), element, step < 0 ? End::Last : End::First, most);
        plan[i] = bool(page);
        // Content of the pages themselves beside the known places means that the way back has left
        // out something.
        isSound_ = most > 0 && !pages_.count(page.value);
        if (page) break;
      }
    }
  }
  std::vector<Child>& list = children_[element.value];
  for (auto const& [index, isClosed] : plan) list.push_back({index, isClosed});
}

std::vector<TagSurroundings::Child> const* TagSurroundings::ChildrenOf(QorObj element) const {
  auto const found = children_.find(element.value);
  return found == children_.end() ? nullptr : &found->second;
}

// Each mark that was read is struck off marks_; what remains is known to the way back but was not
// read. This uses marks_ up, so it is meant for one list of tags. The parent of every mark must be
// in the list.
bool TagSurroundings::Agrees(std::vector<TagNode> const& tags) {
  for (TagNode const& tag : tags) {
    if (tag.kind == TagNode::Kind::Element) continue;
    bool const isWhole = tag.kind == TagNode::Kind::Object;
    QorObj const owner = isWhole ? tag.object : tag.stream ? tag.stream : tag.first;
    marks_.erase({owner.value, isWhole ? kWhole : tag.mark, tags[size_t(tag.parent)].object.value});
  }
  return isSound_ && marks_.empty();
}

// Null may mean that there is no page or that the steps ran out. Only isSound_ tells these apart.
QorObj TagSurroundings::FindEnd(QorObj element, End end) {
  int most = kMostSteps;
  QorObj const page = FindEnd(element, {}, end, most);
  isSound_ = isSound_ && most > 0;
  return page;
}

// `most` is shared by the whole descent, so it also ends one through elements that contain
// themselves.
QorObj TagSurroundings::FindEnd(QorObj child, QorObj parent, End end, int& most) const {
  if (--most <= 0) return {};
  if (!HasEntry(child, Names::S)) {
    bool const isNumber = TypeOf(child) == ObjectType::Integer;
    bool const isMark = isNumber || HasEntry(child, Names::MCID) || HasEntry(child, Names::Obj);
    QorObj const page = isMark ? tags_.PageOf(child, parent) : QorObj();
    return IsDictionary(page) ? page : QorObj();
  }
  QorObj const children = GetEntry(child, Names::K);
  // A single child may stand in K without a list.
  if (!IsArray(children)) return FindEnd(children, child, end, most);
  for (int32_t i = 0, count = CountItems(children); i < count && most > 0; i++) {
    QorObj const page = FindEnd(GetItem(children, end == End::Last ? count - 1 - i : i), child, end, most);
    if (page) return page;
  }
  return {};
}
