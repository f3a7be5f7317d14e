/*
 * Finds, counts, inserts, moves and deletes the pages of a PDF page tree. Lookups pass through
 * Refresh, which drops the cached nodes when the root or a watched object has changed; after that,
 * WayTo reads just the nodes that lead to a page. Where a node contradicts its count or its kids,
 * ReadAll walks the whole tree into pages_, indexes_ and parents_, which then give the answers.
 * Changes rewrite a contradictory tree through PutInOrder, alter Kids, and pass the difference to
 * AddToCounts, which keeps entries and caches in step.
 */
#include "engine/document/pages.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/page_labels.h"
#include "engine/objects/arrays.h"
#include "engine/objects/damage.h"

namespace {

// Bounds the walks of WayTo, Climb and Inherited, so that nodes which point back to each other
// cannot keep them going for ever.
constexpr size_t kMostLevels = 1000;
constexpr int32_t kFewPages = 64;      // are read at once, which costs little and shows all faults
constexpr int32_t kMostKidsRead = 32;  // to know how many pages they are, although the count can be right for one each

enum class Kind { Nothing, Page, Node };

Kind KindOf(QorObj object) {
  Tolerance const tolerance(object, Damage::Accept);  // a malformed one must not take pages with it
  // What cannot be read keeps its place as a page, and is refused when somebody looks at that page.
  Kind kind = Kind::Page;
  MeetsDamage([&] {
    if (IsLost(object)) return;
    if (!IsDictionary(object)) {
      kind = Kind::Nothing;
    } else if (Atom const type = GetName(GetEntry(object, Names::Type)); type != Names::Page) {
      // Kids decides before Type does: a dictionary with a Kids array is a node even when its Type
      // is missing. Without Kids, one of type Pages is nothing, and another passes as a page.
      kind = IsArray(GetEntry(object, Names::Kids)) ? Kind::Node : type == Names::Pages ? Kind::Nothing : Kind::Page;
    }
  });
  return kind;
}

// A kid that cannot be read gets the benefit of the doubt: the answer starts as true, and it takes
// a readable Parent that differs to make it false.
bool IsParent(QorObj parent, QorObj kid) {
  bool is = true;
  MeetsDamage([&] { is = IsLost(kid) || AreEqual(GetEntry(kid, Names::Parent), parent); });
  return is;
}

}  // namespace

// ---- Boxes ----------------------------------------------------------------------------------------------------------

std::optional<Box> ReadBox(QorObj array) {
  if (CountItems(array) != 4) return {};
  double sides[4];
  for (int32_t i = 0; i < 4; i++) {
    QorObj const side = GetItem(array, i);
    ObjectType const type = TypeOf(side);
    if (type != ObjectType::Integer && type != ObjectType::Real) return {};
    sides[i] = GetDouble(side);
  }
  // The corners may come in either order: [612 792 0 0] gives left 0, bottom 0, right 612 and top
  // 792.
  return Box{std::min(sides[0], sides[2]), std::min(sides[1], sides[3]), std::max(sides[0], sides[2]),
             std::max(sides[1], sides[3])};
}

QorObj NewBox(QorDoc store, Box const& box) { return NewNumbers(store, {box.left, box.bottom, box.right, box.top}); }

// ---- Pages as callers hold them -------------------------------------------------------------------------------------

Page* Page::Find(CorePage handle) {
  QorObj object;
  object.value = handle.value;
  if (!IsDictionary(object)) return nullptr;
  Document* const document = Document::Find(CoreDoc{{GetStore(object).value}});
  if (!document) return nullptr;
  auto& acquired = document->Part<Pages>().acquired_;
  // The key is the value that the handle was given out with, while the entry's object may since
  // have become a copy made by PutInOrder. That object is checked as well, since it can be
  // destroyed while the page is held.
  auto const found = acquired.find(handle.value);
  return found == acquired.end() || !IsDictionary(found->second.object) ? nullptr : &found->second;
}

Page& Page::Of(CorePage handle) {
  Page* const page = Find(handle);
  if (!page) Fail(EngineError::BadArgument);
  return *page;
}

CorePage Pages::Acquire(int32_t index) {
  QorObj const object = At(index);
  if (!IsDictionary(object)) Fail(EngineError::BadPage);  // raises Damaged for one that cannot be read
  // An entry that exists is kept, so acquiring a page twice gives the same handle with 2
  // acquisitions, and it takes two calls of Release to drop it.
  Page& page = acquired_.try_emplace(object.value, Page{document_, object}).first->second;
  if (!page.acquisitions++) acquiredWatch_.Add(object);
  page.index = index;
  return CorePage{{object.value}};
}

void Pages::Release(CorePage handle) {
  auto const found = acquired_.find(handle.value);
  if (found != acquired_.end() && --found->second.acquisitions <= 0) acquired_.erase(found);
}

// ---- Finding --------------------------------------------------------------------------------------------------------

Pages::Pages(Document& document)
    : document_(document), store_(document.Store()), watch_(store_), acquiredWatch_(store_) {
  acquiredWatch_.Accept();
}

// Keeps the caches while nothing has changed. Otherwise a root that contradicts itself or counts
// at most 64 pages is read whole, and one with 65 is left to be read on demand. A held page that
// has lost its dictionary forces the whole reading too, since a node whose count is trusted does
// not look at its kids.
void Pages::Refresh() {
  QorObj const root = GetEntry(store_.Catalog(), Names::Pages);
  bool const hasLostPage = HasLostPage();
  if (root == root_ && !watch_.HasChanged() && !hasLostPage) return;
  Forget();
  root_ = root;
  Node const* const node = hasLostPage ? nullptr : Look(root);
  if (!node || node->count <= kFewPages) ReadAll();
}

bool Pages::HasLostPage() {
  std::vector<QorObj> const changed = acquiredWatch_.TakeChanges();
  return std::any_of(changed.begin(), changed.end(), [](QorObj page) { return !IsDictionary(page); });
}

// Leaves root_ and acquired_ alone: the callers deal with root_, and handles outlive the caches.
void Pages::Forget() {
  watch_.Clear();
  nodes_.clear();
  isInOrder_ = false;
  ForgetAll();
}

void Pages::ForgetAll() {
  isRead_ = false;
  if (pages_.empty() && parents_.empty()) return;  // clearing tables that were large takes long
  pages_.clear();
  indexes_.clear();
  parents_.clear();
}

// Until the whole tree is read, this is what the root claims. It can change later, when a way to
// some page fails and ReadAll counts what is there.
int32_t Pages::Count() {
  Refresh();
  if (!isRead_) {
    if (Node const* const root = Look(root_)) return root->count;
    ReadAll();
  }
  return static_cast<int32_t>(pages_.size());
}

bool Pages::Has(int32_t index) {
  if (index < 0 || index >= Count()) return false;
  // If the root claims 100 pages and ReadAll finds 90, Has(95) passes the first test and fails the
  // last.
  if (!isRead_ && !WayTo(index)) ReadAll();
  return index < Count();
}

std::vector<QorObj> Pages::All() {
  std::vector<QorObj> all;
  // Count is asked anew in each round, because At may read the whole tree and so change it.
  for (int32_t i = 0; i < Count(); i++) all.push_back(At(i));
  return all;
}

QorObj Pages::At(int32_t index) {
  if (index < 0 || index >= Count()) Fail(EngineError::BadPage);
  if (!isRead_) {
    if (QorObj const page = OnWayTo(index)) return page;
    ReadAll();
    if (index >= Count()) Fail(EngineError::BadPage);
  }
  return pages_[index];
}

QorObj Pages::OnWayTo(int32_t index) {
  std::optional<Way> const way = WayTo(index);
  // WayTo has just looked at this node, so Look finds it in nodes_.
  return way ? GetItem(Look(way->back().node)->kids, way->back().kid) : QorObj();
}

int32_t Pages::IndexOf(QorObj page, int32_t guess) {
  int32_t const count = Count();
  if (guess >= 0 && guess < count && At(guess) == page) return guess;
  if (!isRead_) {
    // Climb goes by Parent entries and counts, so its answer is taken only when At finds the same
    // page there. That At may itself have called ReadAll, hence the second look at isRead_.
    if (std::optional<int32_t> const index = Climb(page); index && *index < count && At(*index) == page) return *index;
    if (!isRead_) ReadAll();
  }
  auto const found = indexes_.find(page.value);
  return found == indexes_.end() ? -1 : found->second;
}

QorObj Pages::Attribute(QorObj page, Atom key) {
  Refresh();
  return Inherited(page, key);
}

// The nearest value on the way up wins, beginning with the page's own, and a null entry counts as
// missing. Unlike Attribute this does not refresh, so it goes by the parents_ of the last reading.
QorObj Pages::Inherited(QorObj page, Atom key) const {
  for (size_t level = 0; level < kMostLevels && IsDictionary(page); level++) {
    QorObj const value = GetEntry(page, key);
    if (!IsNull(value)) return value;
    if (page == root_) break;
    page = ParentOf(page);
  }
  return {};
}

int Pages::Rotation(QorObj page) {
  int32_t const degrees = GetInteger(Attribute(page, Names::Rotate));
  // Brings negative and large angles into range: -90 gives 270 and 450 gives 90. What is no
  // multiple of 90, such as 45, gives 0.
  return degrees % 90 ? 0 : (degrees % 360 + 360) % 360;
}

QorObj Pages::ParentOf(QorObj object) const {
  // After ReadAll, the node in whose Kids an object was found wins over its Parent entry, which
  // may name another.
  auto const found = parents_.find(object.value);
  return found == parents_.end() ? GetEntry(object, Names::Parent) : found->second;
}

// Null for a node that contradicts itself.
Pages::Node* Pages::Look(QorObj object) {
  // The pointer stays good while other nodes are added, as an unordered_map does not move its
  // elements, but not after the node is erased or Forget is called. A failed reading is not
  // remembered.
  auto const known = nodes_.find(object.value);
  if (known != nodes_.end()) return &known->second;
  std::optional<Node> node = Read(object, true);
  return node ? &nodes_.emplace(object.value, std::move(*node)).first->second : nullptr;
}

std::optional<Pages::Node> Pages::Read(QorObj object, bool trustsCount) {
  if (KindOf(object) != Kind::Node) return {};
  Node node;
  node.kids = GetEntry(object, Names::Kids);
  node.count = GetInteger(GetEntry(object, Names::Count));
  watch_.Add(object);
  watch_.Add(node.kids);
  int32_t const kidCount = CountItems(node.kids);
  // With 40 kids and a Count of 40, each kid is taken for one page unseen, and ends stays empty.
  // With 20 kids and a Count of 20, they are looked at one by one.
  if (trustsCount && node.count == kidCount && kidCount > kMostKidsRead) return node;
  int64_t end = 0;
  for (int32_t i = 0; i < kidCount; i++) {
    QorObj const kid = GetItem(node.kids, i);
    Kind const kind = KindOf(kid);
    if (kind == Kind::Nothing) return {};
    int32_t const pages = kind == Kind::Page ? 1 : GetInteger(GetEntry(kid, Names::Count));
    // This kid's Count goes into ends, so a change of it has to be noticed.
    if (kind == Kind::Node) watch_.Add(kid);
    end += pages;
    if (pages < 0 || end > node.count) return {};
    // Running totals: a page, a node of 5 and another page give 1, 6, 7. The sum has 64 bits, so
    // that large counts cannot overflow it before the test above.
    node.ends.push_back(static_cast<int32_t>(end));
  }
  if (end != node.count) return {};
  return node;
}

// Nothing when the tree contradicts itself on the way.
std::optional<Pages::Way> Pages::WayTo(int32_t index) {
  Way way;
  QorObj object = root_;
  while (way.size() < kMostLevels) {
    Node* const node = Look(object);
    if (!node || index >= node->count) return {};
    int32_t kid = index;
    if (!node->ends.empty()) {
      // The first kid whose end lies beyond the index holds the page. With ends 1, 6, 7 and index
      // 3 that is kid 1, and the index within it becomes 3 - 1 = 2. A kid without pages repeats
      // the end before it and is passed over.
      kid = static_cast<int32_t>(std::upper_bound(node->ends.begin(), node->ends.end(), index) - node->ends.begin());
      if (kid) index -= node->ends[kid - 1];
    }
    QorObj const next = GetItem(node->kids, kid);
    Kind const kind = KindOf(next);
    if (kind == Kind::Node && node->ends.empty()) {
      // A kid taken for one page is a node, so kid numbers may not be page numbers here. The node
      // is read again with every kid looked at, and the loop repeats this level with the index,
      // which has not been reduced yet.
      std::optional<Node> whole = Read(object, false);
      if (!whole) return {};
      *node = std::move(*whole);
      continue;
    }
    // Climb and Inherited follow Parent, so a kid that names another parent counts as a
    // contradiction here.
    if (kind == Kind::Nothing || !IsIndirect(next) || !IsParent(object, next)) return {};
    way.push_back({object, kid});
    if (kind == Kind::Page) return way;
    object = next;
  }
  return {};
}

std::optional<int32_t> Pages::Node::Find(QorObj kid) {
  bool const isNew = !positions;
  if (isNew) {
    auto all = std::make_unique<Positions>();
    // Goes backwards, so that for a kid listed twice the lower place is written last and stays.
    for (int32_t i = CountItems(kids); i-- > 0;) all->old[GetItem(kids, i).value] = i;
    positions = std::move(all);
  }
  auto const found = positions->old.find(kid.value);
  // The table holds places as they were when it was built, and `moved` turns them into present
  // ones. The result is checked against the array. If an older table misses, it is built once
  // more; isNew is true in that second round, which ends the recursion.
  int32_t const index = found == positions->old.end() ? -1 : positions->moved.Now(found->second);
  if (GetItem(kids, index) == kid) return index;
  if (isNew) return {};
  positions.reset();  // it may have come since
  return Find(kid);
}

// The index of a page by the way from it to the root, if the tree is as it should be.
std::optional<int32_t> Pages::Climb(QorObj page) {
  int32_t index = 0;
  QorObj object = page;
  for (size_t level = 0; level < kMostLevels && object != root_; level++) {
    QorObj const parent = GetEntry(object, Names::Parent);
    Node* const node = Look(parent);
    if (!node) return {};
    std::optional<int32_t> const kid = node->Find(object);
    if (!kid) return {};
    // Adds the pages before this kid: with ends 1, 6, 7, kid 2 adds 6 and kid 0 adds nothing.
    index += node->ends.empty() ? *kid : *kid ? node->ends[*kid - 1] : 0;
    object = parent;
  }
  return index;
}

// Walks depth first with a stack of its own, so that deep trees do not use up the call stack. A
// departure from order does not stop the walk, but is noted for PutInOrder.
void Pages::ReadAll() {
  Forget();
  bool isInOrder = true;
  struct Open {
    QorObj node, kids;
    int32_t next;
    size_t start;
  };
  std::vector<Open> open;
  auto const enter = [&](QorObj node) {
    QorObj const kids = GetEntry(node, Names::Kids);
    watch_.Add(node);
    watch_.Add(kids);
    open.push_back({node, kids, 0, pages_.size()});
  };
  auto const addPage = [&](QorObj page) {
    indexes_.emplace(page.value, static_cast<int32_t>(pages_.size()));
    pages_.push_back(page);
  };

  if (KindOf(root_) == Kind::Node) {
    // With the root registered, a kid that points back to it is not entered again, and its null
    // parent ends a climb there.
    parents_[root_.value] = {};
    enter(root_);
  } else {
    isInOrder = false;
  }
  while (!open.empty()) {
    Open& last = open.back();
    // Copied because entering a kid can reallocate `open` and leave `last` dangling.
    QorObj const node = last.node;
    if (last.next == CountItems(last.kids)) {
      // A node entered with 10 pages read and left with 14 has to claim a Count of 4.
      size_t const pages = pages_.size() - last.start;
      if (GetInteger(GetEntry(node, Names::Count)) != static_cast<int64_t>(pages)) isInOrder = false;
      open.pop_back();
      continue;
    }
    QorObj const kid = GetItem(last.kids, last.next++);
    Kind const kind = KindOf(kid);
    // An object met before is not new. Such a node is not entered again, which breaks cycles. Such
    // a page is still added, so it stands in pages_ twice while indexes_ keeps its first place.
    bool const isNew = kind != Kind::Nothing && parents_.emplace(kid.value, node).second;
    isInOrder = isInOrder && isNew && IsReadable(kid) && IsIndirect(kid) && IsParent(node, kid);
    if (kind == Kind::Page) addPage(kid);
    if (kind == Kind::Node && isNew) {
      if (open.size() >= kMostLevels || !CountItems(GetEntry(kid, Names::Kids))) isInOrder = false;
      enter(kid);
    }
  }

  // An empty tree that is in order stays empty.
  if (!isInOrder && pages_.empty()) {
    // Without a tree, the pages that lie about are better than none.
    std::vector<QorObj> found;
    for (QorObj const object : store_.IndirectObjects()) {
      MeetsDamage([&] {
        if (IsGoodDictionary(object) && GetName(GetEntry(object, Names::Type)) == Names::Page) found.push_back(object);
      });
    }
    // Linearized files number their first page last.
    if (store_.Facts().isLinearized && !found.empty()) std::rotate(found.begin(), found.end() - 1, found.end());
    std::for_each(found.begin(), found.end(), addPage);
  }
  isRead_ = true;  // only now: a caller's stream may have failed on the way
  isInOrder_ = isInOrder;
}

// Looks at the nodes only, since reading all pages would take longer than saving them.
bool Pages::LooksInOrder() const {
  // An object met a second time fails the check, the root included, so a cycle cannot keep the
  // loop going.
  std::unordered_set<uint64_t> seen = {root_.value};
  std::vector<QorObj> nodes = {root_};
  while (!nodes.empty()) {
    QorObj const node = nodes.back(), kids = GetEntry(node, Names::Kids);
    nodes.pop_back();
    int32_t const kidCount = CountItems(kids), count = GetInteger(GetEntry(node, Names::Count));
    int64_t pages = 0;
    for (int32_t i = 0; i < kidCount; i++) {
      QorObj const kid = GetItem(kids, i);
      if (!IsIndirect(kid) || !seen.insert(kid.value).second) return false;
      if (kidCount == count) continue;  // each is a page
      Kind const kind = KindOf(kid);
      if (kind == Kind::Nothing) return false;
      if (kind == Kind::Node) nodes.push_back(kid);
      pages += kind == Kind::Page ? 1 : GetInteger(GetEntry(kid, Names::Count));
    }
    if (kidCount != count && pages != count) return false;
  }
  return true;
}

// ---- Changing -------------------------------------------------------------------------------------------------------

void Pages::Settle(Purpose, SaveFlags flags) {
  if (!::Has(flags, SaveFlags::Full)) return;
  Refresh();
  // After a whole reading the answer is known. Otherwise a failed check merely leads to
  // PutInOrder, which reads the tree and writes nothing if it proves to be in order.
  if (isRead_ ? !isInOrder_ : store_.Facts().wasRepaired || !LooksInOrder()) PutInOrder();
}

// Writes what a page inherits into the page itself. Shared objects stay shared.
void Pages::Complete(QorObj page, std::unordered_map<uint64_t, QorObj>& shared) {
  for (Atom const key : kInheritable) {
    if (HasEntry(page, key)) continue;
    QorObj value = Inherited(page, key);
    // A direct dictionary would be repeated in each page. Instead it is copied once into an
    // indirect object, and 100 pages that inherit it refer to that one copy.
    if (IsDictionary(value) && !IsIndirect(value)) {
      QorObj& copy = shared[value.value];
      if (!copy) copy = Copy(value, store_.Handle(), Indirect::Yes);
      value = copy;
    }
    PutEntry(page, key, value);
  }
}

void Pages::MissLostTree() { IsNull(GetEntry(store_.Catalog(), Names::Pages)); }

// Writes a tree that is not in order anew: one node with all pages.
void Pages::PutInOrder(std::initializer_list<int32_t*> indexes) {
  std::vector<QorObj> meant;
  // Notes which pages the callers' numbers lead to before ReadAll may number them differently. If
  // number 50 led to a page that is then found at 47, the caller's number becomes 47. After a
  // whole reading the numbers hold already.
  for (int32_t const* const index : indexes) meant.push_back(isRead_ ? QorObj() : OnWayTo(*index));
  if (!isRead_ && !isInOrder_) ReadAll();
  for (size_t i = 0; i < meant.size(); i++) {
    int32_t& index = *indexes.begin()[i];
    if (meant[i]) index = IndexOf(meant[i], index);
  }
  if (isInOrder_) return;
  // This and the IsNull below may raise, so they come before the first write.
  MissLostTree();
  QorDoc const store = store_.Handle();
  std::unordered_set<uint64_t> lost;  // they stay as they are: others may be able to read them
  for (QorObj const page : pages_) {
    if (!IsLost(page)) continue;
    if (!IsIndirect(page)) IsNull(page);  // it is nowhere in the file: fails unless errors are suppressed
    lost.insert(page.value);
  }
  Tolerance const tolerance(store_, Damage::Accept);
  std::unordered_map<uint64_t, QorObj> shared;
  // Pages take over what they inherit before the loop below replaces their Parent entries, and the
  // copies made there contain these values too.
  for (QorObj const page : pages_) {
    if (!lost.count(page.value)) Complete(page, shared);
  }

  QorObj const root = NewDictionary(store, Indirect::Yes), kids = NewArray(store);
  PutEntry(root, Names::Type, NewName(store, Names::Pages));
  PutEntry(root, Names::Kids, kids);
  PutEntry(root, Names::Count, NewInteger(store, static_cast<int32_t>(pages_.size())));
  for (int32_t i = 0; i < static_cast<int32_t>(pages_.size()); i++) {
    QorObj page = pages_[i];
    bool const isLost = lost.count(page.value);
    if (isLost && IsIndirect(page)) {
      Append(kids, page);
      continue;
    }
    if (isLost) {  // an empty one keeps the numbers of the others
      page = NewDictionary(store, Indirect::Yes);
      PutEntry(page, Names::MediaBox, NewBox(store, {0, 0, 612, 792}));
    } else if (!IsIndirect(page) || indexes_[page.value] != i) {  // each page needs an object of its own
      // If pages_ holds A, B, A, then indexes_ has 0 for A, so the A at place 2 becomes a copy.
      // The handle of a direct page moves on to its copy; that of a repeated page stays with the
      // first place.
      page = Copy(page, store, Indirect::Yes);
      if (auto const found = acquired_.find(pages_[i].value); found != acquired_.end() && !IsIndirect(pages_[i])) {
        found->second.object = page;
      }
    }
    PutEntry(page, Names::Type, NewName(store, Names::Page));
    PutEntry(page, Names::Parent, root);
    InsertItem(kids, i, page);
  }
  PutEntry(store_.Catalog(), Names::Pages, root);
  // Forget clears isInOrder_, and Refresh would take an unknown root for a change from outside, so
  // the members are set after it. isRead_ stays false: lookups now go through the new node.
  Forget();
  root_ = root;
  watch_.Add(root);
  isInOrder_ = true;
}

// Gives the page plain values wherever it would otherwise inherit one, so its Parent must be set
// before. MediaBox stands before CropBox in kInheritable, because the crop box is taken from the
// page's MediaBox.
void Pages::StopInheriting(QorObj page) {
  QorDoc const store = store_.Handle();
  for (Atom const key : kInheritable) {
    if (HasEntry(page, key) || IsNull(Inherited(page, key))) continue;
    PutEntry(page, key,
             key == Names::Resources  ? NewDictionary(store)
             : key == Names::MediaBox ? NewBox(store, {0, 0, 612, 792})
             : key == Names::CropBox  ? GetEntry(page, Names::MediaBox)
                                      : NewInteger(store, 0));
  }
}

void Pages::Insert(int32_t index, std::vector<QorObj> const& pages, QorObj name) {
  int32_t const count = Count();
  if (index < 0 || index > count) Fail(EngineError::BadPage);
  if (index < count) document_.TellPagesMove();
  // A tree that was read whole and found in order passes through unchanged. Where the root is no
  // node, this makes one, so root_ is used only afterwards.
  if (isRead_ || KindOf(root_) != Kind::Node) PutInOrder();
  Way way = {{root_, 0}};
  if (count) {
    // New pages go into the node of the page before them, or of page 0 when they come first. For
    // index 5 this is the way to page 4, and its last kid number is raised by one.
    std::optional<Way> neighbour = WayTo(std::max(index - 1, 0));
    if (!neighbour) {
      // Writing the tree anew can renumber pages, so the place is kept by the page before it.
      int32_t before = std::max(index - 1, 0);
      PutInOrder({&before});
      index = index ? before + 1 : 0;
      neighbour = WayTo(std::max(index - 1, 0));
    }
    way = neighbour.value();
    if (index) way.back().kid++;
  }

  QorDoc const store = store_.Handle();
  QorObj const parent = way.back().node, kids = GetEntry(parent, Names::Kids);
  for (QorObj const page : pages) {
    PutEntry(page, Names::Type, NewName(store, Names::Page));
    PutEntry(page, Names::Parent, parent);
    StopInheriting(page);
  }
  AddToCounts(way, 0);  // once it has worked, it cannot fail any more
  int32_t const countBefore = Count();
  // Takes the pages out again, last one first, if something fails before the counts are written.
  // If the third insertion fails, count is 2, and places first + 1 and first are emptied. Setting
  // count to 0 at the end calls this off.
  struct Placed {
    QorObj const kids;
    int32_t const first;
    int32_t count = 0;
    ~Placed() {
      while (count) IgnoreFailure([&] { RemoveItem(kids, first + --count); });
    }
  } placed{kids, way.back().kid};
  for (QorObj const page : pages) {
    InsertItem(kids, placed.first + placed.count, page);
    placed.count++;
  }
  LabelsFollowInsertion(document_, index, placed.count, countBefore, name);
  AddToCounts(way, std::exchange(placed.count, 0));
}

// The tree has changed at the end of the way.
void Pages::AddToCounts(Way const& way, int32_t pages) {
  for (Step const& step : way) {
    int32_t const count = GetInteger(GetEntry(step.node, Names::Count)) + pages;
    PutEntry(step.node, Names::Count, NewInteger(store_.Handle(), count));
    auto const found = nodes_.find(step.node.value);
    if (found == nodes_.end()) continue;
    Node& node = found->second;
    node.count = count;
    if (step.node == way.back().node) {
      // The kids of this node have shifted. Without ends each kid is still one page, so the cached
      // node stays valid; with ends it is erased, since they need one number per kid. `node`
      // dangles after that.
      if (node.positions && pages > 0) node.positions->moved.Insert(step.kid, pages);
      if (node.positions && pages < 0) node.positions->moved.Remove(step.kid, -pages);
      if (node.positions && node.positions->moved.IsFull()) node.positions.reset();
      if (!node.ends.empty()) nodes_.erase(found);
    } else {
      // Moves the ends from this kid on: ends 1, 6, 7 with 2 pages added in kid 1 become 1, 8, 9.
      for (size_t kid = step.kid; kid < node.ends.size(); kid++) node.ends[kid] += pages;
    }
  }
  // Drops just the whole reading: cached nodes and isInOrder_ stay valid. Accepting the watch
  // keeps Refresh from taking these writes for changes from outside.
  ForgetAll();
  watch_.Accept();
}

void Pages::TakeOut(int32_t index) {
  // Needs a tree in order, as the way must exist.
  Way const way = WayTo(index).value();
  RemoveItem(GetEntry(way.back().node, Names::Kids), way.back().kid);
  AddToCounts(way, -1);
  // Nodes that have become empty go too.
  for (size_t level = way.size() - 1; level > 0 && !CountItems(GetEntry(way[level].node, Names::Kids)); level--) {
    // The emptied node leaves its parent, whose cached ends then have one too many. The root stays
    // even when it is empty.
    RemoveItem(GetEntry(way[level - 1].node, Names::Kids), way[level - 1].kid);
    nodes_.erase(way[level - 1].node.value);
  }
  watch_.Accept();
}

void Pages::Delete(int32_t first, int32_t count) {
  // Subtracting, rather than adding first and count, keeps the test from overflowing.
  if (first < 0 || count < 0 || count > Count() - first) Fail(EngineError::BadPage);
  document_.TellPagesMove();
  PutInOrder();  // so that no page is deleted that has a second place
  int32_t const countBefore = Count();
  // Goes from the last page down, so that the numbers still to come stay right: first 2 and count
  // 3 delete 4, 3, 2.
  for (int32_t index = first + count; index-- > first;) {
    QorObj const page = At(index);
    TakeOut(index);
    acquired_.erase(page.value);
    Attempt([page] { RemoveEntry(page, Names::Resources); });  // which elements of the page may still need
    Destroy(page);
    // Takes the report of the page just destroyed, which would otherwise make the next Refresh
    // read the whole tree.
    HasLostPage();  // that one is known
  }
  LabelsFollowDeletion(document_, first, count, countBefore);
}

void Pages::Move(int32_t page, int32_t index) {
  if (page < 0 || index < 0 || std::max(page, index) >= Count()) Fail(EngineError::BadPage);
  if (page == index) return;
  document_.TellPagesMove();
  PutInOrder();
  QorObj const object = At(page);
  std::unordered_map<uint64_t, QorObj> shared;
  // Insert calls StopInheriting, which would give plain values for what the page inherits now, so
  // these are written into the page first.
  Complete(object, shared);
  // The name has to be fetched before the labels close the gap.
  QorObj const name = NameOfPage(document_, page);
  LabelsFollowDeletion(document_, page, 1, Count());
  TakeOut(page);
  // The index counts without the page taken out: moving 0 to 2 in A B C D leaves B C D, then gives
  // B C A D.
  Insert(index, {object}, name);
}

// ---- Numbers of callers ---------------------------------------------------------------------------------------------

int32_t EndOfRange(Pages& pages, int32_t last) {
  if (last != PagePosition::Last && last != PagePosition::ToEnd && last != PagePosition::All) return last;
  pages.Has(pages.Count() - 1);  // after which the count is right
  return pages.Count() - 1;
}

int32_t IndexOfNumber(Pages& pages, int32_t number) {
  // Last is the one special number resolved here.
  if (number == PagePosition::Last) number = EndOfRange(pages, number);
  int32_t const count = pages.Count();
  if (!count) Fail(EngineError::BadPage, "the document has no pages: PagePosition.BeforeFirst makes the first one");
  if (number < 0 || number >= count) {
    Fail(EngineError::BadPage, "pages are counted from 0, and the last one is " + std::to_string(count - 1));
  }
  return number;
}

int32_t IndexAfter(Pages& pages, int32_t after) {
  // Last in a document without pages means the beginning, where IndexOfNumber would raise BadPage.
  bool const isFirst = after == PagePosition::BeforeFirst || (after == PagePosition::Last && !pages.Count());
  return isFirst ? 0 : IndexOfNumber(pages, after) + 1;
}

int32_t IndexAfter(Pages& pages, int32_t after, int32_t& page) {
  int32_t const index = IndexAfter(pages, after);
  // The page before the new place is followed through the reordering along with `page`. At the
  // beginning there is none, so `page` stands in and the result stays 0.
  int32_t before = index ? index - 1 : page;
  pages.PutInOrder({&page, &before});
  return index ? before + 1 : 0;
}
