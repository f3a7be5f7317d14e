#include "engine/structure/page_tags.h"

#include <algorithm>
#include <map>
#include <unordered_set>
#include <utility>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/tag_surroundings.h"

namespace {

constexpr size_t kMostTags = 20'000'000;  // hostile files may share their lists of children
constexpr size_t kMostNear = 50'000;      // around a page

// Damaged files list anything.
bool IsElement(QorObj object) {
  QorObj const type = GetEntry(object, Names::Type);
  return HasEntry(object, Names::S) && (IsNull(type) || GetName(type) == Names::StructElem);
}

QorObj RootOf(Document& document) { return GetEntry(document.Store().Catalog(), Names::StructTreeRoot); }

class TagReader {
 public:
  explicit TagReader(Document& document, TagSurroundings* near = nullptr) : document_(document), near_(near) {
    Take(RootOf(document), -1, {});
    while (!open_.empty() && nodes_.size() < (near_ ? kMostNear : kMostTags)) {
      Level& level = open_.back();
      if (level.next == level.count) {
        open_.pop_back();
        continue;
      }
      int32_t const index = level.next++;
      TagSurroundings::Child const place =
          level.plan ? (*level.plan)[size_t(index)] : TagSurroundings::Child{index, false};
      QorObj const child = IsArray(level.children) ? GetItem(level.children, place.index) : level.children;
      if (place.isClosed && HasEntry(child, Names::S)) {
        nodes_.push_back({TagNode::Kind::Element,
                          level.node,
                          child,
                          child,
                          {},
                          0,
                          near_->FindEnd(child, TagSurroundings::End::First),
                          near_->FindEnd(child, TagSurroundings::End::Last)});
        nodes_.back().isClosed = true;
      } else {
        Take(child, level.node, level.page);
      }
    }
    if (std::any_of(nodes_.begin(), nodes_.end(), IsWithoutPage)) FindUnnamedPages();
    FindPages();
  }

  std::vector<TagNode> TakeNodes() { return std::move(nodes_); }

 private:
  struct Level {
    QorObj children;
    int32_t node, next, count;
    QorObj page;                                      // what does not name its own lies there
    std::vector<TagSurroundings::Child> const* plan;  // null: all children
  };

  void Open(QorObj element, int32_t node, QorObj page) {
    QorObj const children = GetEntry(element, Names::K);
    if (QorObj const own = GetEntry(element, Names::Pg); IsDictionary(own)) page = own;
    std::vector<TagSurroundings::Child> const* const plan = near_ ? near_->ChildrenOf(element) : nullptr;
    int32_t const count = IsArray(children) ? CountItems(children) : !IsNull(children);
    open_.push_back({children, node, 0, plan ? int32_t(plan->size()) : count, page, plan});
  }

  void Take(QorObj child, int32_t parent, QorObj page) {
    if (TypeOf(child) == ObjectType::Integer) {
      nodes_.push_back({TagNode::Kind::Mark, parent, {}, {}, {}, GetInteger(child), page, page});
      return;
    }
    if (!IsDictionary(child)) return;
    QorObj const object = GetEntry(child, Names::Obj), mark = GetEntry(child, Names::MCID);
    if (!IsNull(object) || !IsNull(mark)) {
      if (HasEntry(child, Names::Pg)) page = GetEntry(child, Names::Pg);
      if (!IsDictionary(page)) page = {};
      TagNode::Kind const kind = IsNull(object) ? TagNode::Kind::Mark : TagNode::Kind::Object;
      nodes_.push_back({kind, parent, object, child, GetEntry(child, Names::Stm), GetInteger(mark), page, page});
    } else if ((parent < 0 || IsElement(child)) && seen_.insert(child.value).second) {
      nodes_.push_back({TagNode::Kind::Element, parent, child, child, {}, 0, {}, {}});
      Open(child, static_cast<int32_t>(nodes_.size()) - 1, page);
    }
  }

  static bool IsWithoutPage(TagNode const& node) {
    return node.kind == TagNode::Kind::Mark && !node.first && !node.stream;
  }

  void FindUnnamedPages() {
    std::vector<QorObj> const pages = document_.Part<Pages>().All();
    QorObj const wayBack = GetEntry(nodes_[0].object, Names::ParentTree);
    std::map<std::pair<uint64_t, int32_t>, QorObj> found;
    bool isListed = false;
    for (QorObj const page : pages) {
      QorObj const number = GetEntry(page, Names::StructParents);
      if (IsNull(number) || !IsDictionary(wayBack)) continue;
      QorObj const elements = NumberTree(wayBack).Find(GetInteger(number));
      isListed |= !IsNull(elements);
      for (int32_t i = 0, count = CountItems(elements); i < count; i++) found[{GetItem(elements, i).value, i}] = page;
    }
    for (TagNode& node : nodes_) {
      if (!IsWithoutPage(node)) continue;
      auto const page = found.find({nodes_[size_t(node.parent)].object.value, node.mark});
      if (page != found.end()) node.first = page->second;
      if (pages.size() == 1 && !isListed) node.first = pages[0];  // else it lay on others, which were split off
      node.last = node.first;
      node.isUnnamed = bool(node.first);
    }
  }

  // Elements are where their content is. One without any is where it says, else where its neighbours are.
  void FindPages() {
    std::vector<QorObj> follows(nodes_.size());  // by the parent: where the next child with content begins
    std::vector<QorObj> next(nodes_.size());     // the same for those without
    for (size_t i = nodes_.size(); i-- > 0;) {
      TagNode& node = nodes_[i];
      if (!node.first && node.kind == TagNode::Kind::Element) {
        QorObj const own = GetEntry(node.object, Names::Pg);
        if (IsDictionary(own)) node.first = node.last = own;
      }
      if (node.parent < 0) continue;
      if (near_ && node.kind == TagNode::Kind::Element && near_->ChildrenOf(node.object)) {
        node.first = near_->FindEnd(node.object, TagSurroundings::End::First);
        node.last = near_->FindEnd(node.object, TagSurroundings::End::Last);
      }
      if (!node.first) {
        next[i] = follows[size_t(node.parent)];
        continue;
      }
      TagNode& parent = nodes_[size_t(node.parent)];
      parent.first = follows[size_t(node.parent)] = node.first;
      if (!parent.last) parent.last = node.last;
    }
    struct Reached {
      QorObj first, last;
    };
    std::vector<Reached> reached(nodes_.size());  // by the child before the one that is looked at
    for (size_t i = 0; i < nodes_.size(); i++) {
      TagNode& node = nodes_[i];
      if (node.parent < 0) continue;
      Reached& before = reached[size_t(node.parent)];
      if (!node.first && node.kind == TagNode::Kind::Element) {
        bool const isBesideRunning =
            before.first && before.first == next[i];  // as between headers and text of all pages
        node.first = node.last = isBesideRunning ? before.first
                                 : before.last   ? before.last
                                                 : nodes_[size_t(node.parent)].first;
      }
      if (node.last) before = {node.first, node.last};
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
  return IsDictionary(RootOf(document)) ? TagReader(document).TakeNodes() : std::vector<TagNode>();
}

QorObj NewMark(QorObj element, QorObj page, int32_t number, QorObj stream) {
  bool const isRoot = !HasEntry(element, Names::S);
  if (!HasEntry(element, Names::Pg) && !isRoot) PutEntry(element, Names::Pg, page);
  if (IsNull(stream) && GetEntry(element, Names::Pg) == page) return NewInteger({}, number);
  QorObj const mark = NewDictionary({});
  PutEntry(mark, Names::Type, NewName({}, "MCR"));
  PutEntry(mark, Names::Pg, page);
  PutEntry(mark, Names::MCID, NewInteger({}, number));
  PutEntry(mark, Names::Stm, stream);
  return mark;
}

std::vector<PageTags::Tag> const& PageTags::Of(QorObj owner) {
  static std::vector<Tag> const none;
  if (!IsDictionary(RootOf(document_))) return none;
  bool const isNear = near_.count(owner.value) && root_ == RootOf(document_) && !watch_.HasChanged();
  if (!isNear && !IsCurrent()) Read();
  auto const found = tags_.find(owner.value);
  return found == tags_.end() ? none : found->second;
}

QorObj PageTags::ParentOf(QorObj element) {
  auto const found = parents_.find(element.value);
  return found == parents_.end() ? GetEntry(element, Names::P) : found->second;
}

QorObj PageTags::PageOf(QorObj mark, QorObj element) {
  constexpr int kMostLevels = 1000;
  if (HasEntry(mark, Names::Pg)) return GetEntry(mark, Names::Pg);
  if (!pages_.empty()) {
    bool const isNumber = TypeOf(mark) == ObjectType::Integer;
    auto const found = pages_.find({element.value, GetInteger(isNumber ? mark : GetEntry(mark, Names::MCID))});
    if (found != pages_.end()) return found->second;
  }
  for (int level = 0; level < kMostLevels && IsDictionary(element); level++) {
    if (HasEntry(element, Names::Pg)) return GetEntry(element, Names::Pg);
    element = ParentOf(element);
  }
  return {};
}

bool PageTags::IsCurrent() { return root_ && near_.empty() && root_ == RootOf(document_) && !watch_.HasChanged(); }

void PageTags::Watch(QorObj element) {
  watch_.Add(element);
  if (QorObj const children = GetEntry(element, Names::K); IsIndirect(children) && IsArray(children)) {
    watch_.Add(children);
  }
}

void PageTags::Forget() {
  root_ = {};
  tags_.clear();
  parents_.clear();
  pages_.clear();
  near_.clear();
  watch_ = ObjectWatch(document_.Store());
}

void PageTags::Read() {
  Forget();
  Take(ReadTags(document_));
}

void PageTags::ReadNear(std::vector<QorObj> const& pages) {
  constexpr size_t kMostPages = 16;
  constexpr int32_t kLongDocument = 100;
  constexpr int kMostTimes = 100;
  bool const isWorthIt = pages.size() <= kMostPages && document_.Part<Pages>().Count() >= kLongDocument;
  if (!isWorthIt || nearCount_ >= kMostTimes || !IsDictionary(RootOf(document_)) || IsCurrent()) return;
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  nearCount_++;
  Forget();
  TagSurroundings near(document_, pages);
  std::vector<TagNode> nodes;
  if (near.IsSound()) nodes = TagReader(document_, &near).TakeNodes();
  if (near.Agrees(nodes) && nodes.size() < kMostNear) {
    Take(nodes);
    near_ = near.Owners();
  } else {
    nearCount_ = kMostTimes;
  }
}

void PageTags::Take(std::vector<TagNode> const& nodes) {
  for (size_t i = 0; i < nodes.size(); i++) {
    TagNode const& node = nodes[i];
    if (node.kind == TagNode::Kind::Element) Watch(node.object);
    if (node.parent < 0 || node.isClosed) continue;
    QorObj const parent = nodes[size_t(node.parent)].object;
    if (node.kind == TagNode::Kind::Element) {
      if (GetEntry(node.object, Names::P) != parent) parents_[node.object.value] = parent;
      bool const isEmpty = i + 1 == nodes.size() || nodes[i + 1].parent != int32_t(i);
      if (isEmpty && node.first) tags_[node.first.value].push_back({node.object, kEmpty});
      continue;
    }
    if (node.isUnnamed) pages_[{parent.value, node.mark}] = node.first;
    QorObj const owner = node.kind == TagNode::Kind::Object ? node.object : node.stream;
    if (owner) tags_[owner.value].push_back({parent, node.kind == TagNode::Kind::Object ? kWhole : node.mark});
    if (node.first) tags_[node.first.value].push_back({parent, owner ? kElsewhere : node.mark});
  }
  root_ = RootOf(document_);
  watch_.Accept();
}

void PageTags::Change(std::function<void()> const& change) {
  isKept_ = IsCurrent();
  change();
  if (std::exchange(isKept_, false)) watch_.Accept();
}

void PageTags::Add(QorObj element) {
  if (isKept_) Watch(element);
}

void PageTags::Add(QorObj owner, Tag tag) {
  if (isKept_) tags_[owner.value].push_back(tag);
}

void PageTags::RemoveContent(QorObj page) {
  auto const found = tags_.find(page.value);
  if (found == tags_.end()) return;
  std::vector<Tag>& tags = found->second;
  auto const isGone = [](Tag const& tag) { return tag.mark != kElsewhere || IsNull(tag.element); };
  tags.erase(std::remove_if(tags.begin(), tags.end(), isGone), tags.end());
}
