/*
 * Links pages and what they show with the elements of the tag tree, in both directions. NewMark
 * and PutOnWayBack write such links; PageTags keeps lists of tags by owner, taken from a reading
 * of the tree. Of reads the tree again when the root or a watched object has changed, unless
 * changes were made within Change and reported through Add and RemoveContent. After ReadNear the
 * lists hold only for the owners in near_, and a question about another owner leads to a full
 * reading.
 */
#include "engine/structure/page_tags.h"

#include <algorithm>
#include <set>
#include <unordered_set>
#include <utility>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/tag_children.h"

// A plain number is enough if the element's own page is the right one and the content is not in a
// stream of its own. An element without a page first gets this one: number 3 on page A gives Pg A
// and the mark 3, while number 0 on page B then needs a dictionary that names B. The root, known
// by its lack of S, gets no page.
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

namespace {

// The keys of pages and what they show. Programs that split documents leave them without the way back, and nothing else
// may get the same ones: it would share its tags.
void AddKeysOnPages(Document& document, std::set<int32_t>& keys) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  auto const add = [&keys](QorObj owner) {
    for (Atom const key : {Names::StructParent, Names::StructParents}) {
      if (HasEntry(owner, key)) keys.insert(GetInteger(GetEntry(owner, key)));
    }
  };
  std::unordered_set<uint64_t> seen;  // pages may share what they show
  for (QorObj const page : document.Part<Pages>().All()) {
    add(page);
    QorObj const resources = GetEntry(page, Names::Resources);
    // Annotations come in an array and XObjects in a dictionary; EnumerateEntries takes both, and
    // the objects are the second argument either way.
    for (QorObj const objects : {GetEntry(page, Names::Annots), GetEntry(resources, Names::XObject)}) {
      if (!seen.insert(objects.value).second) continue;
      EnumerateEntries(objects, [&add](QorObj, QorObj object) {
        add(object);
        return true;
      });
    }
  }
}

}  // namespace

void PutOnWayBack(Document& document, QorObj owner, Atom key, QorObj elements) {
  static Atom const nextNumber = MakeAtom("ParentTreeNextKey");
  QorObj const root = TagRoot(document);
  // A tree within the root would be looked through each time, since the root changes with it.
  if (QorObj const old = GetEntry(root, Names::ParentTree); !IsDictionary(old) || !IsIndirect(old)) {
    PutEntry(root, Names::ParentTree,
             IsDictionary(old) ? Copy(old, document.Store().Handle(), Indirect::Yes) : NewNumberTree(document));
  }
  NumberTree tags(GetEntry(root, Names::ParentTree));
  int32_t number = GetInteger(GetEntry(root, nextNumber));
  // The stored number is used only if it is there, is not negative, leaves room for its successor
  // and is free in the tree. Otherwise all known keys are gathered, which takes far longer.
  if (number < 0 || number == INT32_MAX || !HasEntry(root, nextNumber) || !IsNull(tags.Find(number))) {
    // With -1 in it the set is not empty, so a document without keys starts at 0. Keys 0, 1 and 7
    // give 8.
    std::set<int32_t> taken{-1};
    for (auto const& entry : tags.Entries()) taken.insert(GetInteger(entry.key));
    AddKeysOnPages(document, taken);
    // INT32_MAX itself is not given out, as the number after it is stored below and would
    // overflow. If the greatest key is too close to it, the search starts at 0 and takes the first
    // gap.
    number = *taken.rbegin() < INT32_MAX - 1 ? *taken.rbegin() + 1 : 0;
    while (taken.count(number)) number++;  // behind the last one there is no room
  }
  PutEntry(root, nextNumber, NewInteger({}, number + 1));
  tags.Put(NewInteger({}, number), elements);
  PutEntry(owner, key, NewInteger({}, number));
}

// The result refers to the kept lists, so it must not be used after the next reading or change of
// them. A near reading answers only for its own owners; for others IsCurrent is false while near_
// has entries, and the whole tree is read.
std::vector<PageTags::Tag> const& PageTags::Of(QorObj owner) {
  static std::vector<Tag> const none;
  if (!TagRoot(document_)) return none;
  bool const isNear = near_.count(owner.value) && root_ == TagRoot(document_) && !watch_.HasChanged();
  if (!isNear && !IsCurrent()) Read();
  auto const found = tags_.find(owner.value);
  return found == tags_.end() ? none : found->second;
}

// Only parents that differ from the element's own P are kept, so P is right for all other elements
// that were read.
QorObj PageTags::ParentOf(QorObj element) {
  auto const found = parents_.find(element.value);
  return found == parents_.end() ? GetEntry(element, Names::P) : found->second;
}

// The mark's own page comes first, then the one found while reading, then the nearest Pg among the
// element and its parents. The limit on levels ends the climb if parents lead in a circle.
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

// Goes down depth first, from the front or the back, and returns the first page that `accepts`
// takes. `most` is shared by all levels and so limits the tags visited in total, not the depth:
// with 3, two tags are looked at and the third ends the search. `accepts` must cope with null,
// which it gets for tags without a page.
QorObj PageTags::FindPage(QorObj tag, QorObj parent, TagEnd end, int& most,
                          std::function<bool(QorObj)> const& accepts) {
  if (--most <= 0) return {};
  if (!HasEntry(tag, Names::S)) {
    bool const isMark = TypeOf(tag) == ObjectType::Integer || HasEntry(tag, Names::MCID) || HasEntry(tag, Names::Obj);
    QorObj const page = isMark ? PageOf(tag, parent) : QorObj();
    return accepts(page) ? page : QorObj();
  }
  TagChildren const children(tag);
  QorObj page;
  for (int32_t i = 0, count = children.Count(); i < count && !page && most > 0; i++) {
    page = FindPage(children.At(end == TagEnd::Last ? count - 1 - i : i), tag, end, most, accepts);
  }
  return page;
}

bool PageTags::IsCurrent() { return root_ && near_.empty() && root_ == TagRoot(document_) && !watch_.HasChanged(); }

// An array of children that is an object of its own can change while the element does not, so it
// is watched too.
void PageTags::Watch(QorObj element) {
  watch_.Add(element);
  if (QorObj const children = GetEntry(element, Names::K); IsIndirect(children) && IsArray(children)) {
    watch_.Add(children);
  }
}

// nearCount_ is left alone, so the limit on near readings holds across all of them.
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

// Reads only around a few pages of a long document: 16 pages of 100 qualify, but 17 pages, or a
// document of 99, do not. If it fails, the count jumps to its limit and it is not tried again. The
// lists are empty then, so the next call of Of reads everything.
void PageTags::ReadNear(std::vector<QorObj> const& pages) {
  constexpr size_t kMostPages = 16;
  constexpr int32_t kLongDocument = 100;
  constexpr int kMostTimes = 100;
  bool const isWorthIt = pages.size() <= kMostPages && document_.Part<Pages>().Count() >= kLongDocument;
  if (!isWorthIt || nearCount_ >= kMostTimes || !TagRoot(document_) || IsCurrent()) return;
  nearCount_++;
  Forget();
  if (auto const near = ReadTagsNear(document_, pages)) {
    Take(near->nodes);
    near_ = near->owners;
  } else {
    nearCount_ = kMostTimes;
  }
}

// Relies on the children of a node following it directly: an element is empty if the next node
// does not have it as parent. Content is listed with its owner, and if that is not the page, the
// page gets an entry with kElsewhere as well. Mark 4 in a form on page A gives the form {parent,
// 4} and A {parent, kElsewhere}.
void PageTags::Take(std::vector<TagNode> const& nodes) {
  for (size_t i = 0; i < nodes.size(); i++) {
    TagNode const& node = nodes[i];
    if (node.IsElement()) Watch(node.object);
    if (node.parent < 0 || node.isClosed) continue;
    QorObj const parent = nodes[size_t(node.parent)].object;
    if (node.IsElement()) {
      if (GetEntry(node.object, Names::P) != parent) parents_[node.object.value] = parent;
      bool const isEmpty = i + 1 == nodes.size() || nodes[i + 1].parent != int32_t(i);
      if (isEmpty && node.firstPage) tags_[node.firstPage.value].push_back({node.object, kEmpty});
      continue;
    }
    if (node.isUnnamed) pages_[{parent.value, node.mark}] = node.firstPage;
    QorObj const owner = node.Owner();
    if (owner) tags_[owner.value].push_back({parent, node.kind == TagNode::Kind::Object ? kWhole : node.mark});
    if (node.firstPage && node.firstPage != owner) tags_[node.firstPage.value].push_back({parent, kElsewhere});
  }
  // Comes last, so that only changes made after this reading make it outdated.
  root_ = TagRoot(document_);
  watch_.Accept();
}

// Keeps the lists through a change that would otherwise outdate them, if they were current before
// it. The change has to report new elements and tags through Add, or the lists are accepted
// without them. A nested call resets isKept_, so the outer one then accepts nothing.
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

// Works without isKept_: lists that are outdated are read anew before Of returns them. All tags of
// the owner with this mark go, whatever their element.
void PageTags::RemoveContent(QorObj owner, int32_t mark) {
  auto const found = tags_.find(owner.value);
  if (found == tags_.end()) return;
  std::vector<Tag>& tags = found->second;
  tags.erase(std::remove_if(tags.begin(), tags.end(), [mark](Tag const& tag) { return tag.mark == mark; }), tags.end());
}

// Tags of content that is elsewhere, such as in a form, stay with the page as long as they have an
// element.
void PageTags::RemoveContent(QorObj page) {
  auto const found = tags_.find(page.value);
  if (found == tags_.end()) return;
  std::vector<Tag>& tags = found->second;
  auto const isGone = [](Tag const& tag) { return tag.mark != kElsewhere || IsNull(tag.element); };
  tags.erase(std::remove_if(tags.begin(), tags.end(), isGone), tags.end());
}
