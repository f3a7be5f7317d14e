// The outline of a document, and its items: the bookmarks.
#include "engine/structure/bookmarks.h"
#include "engine/api/codes_color.h"
#include "engine/api/codes_navigation.h"
#include "engine/objects/arrays.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/api/raruziv_navigation.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/date.h"
#include "engine/document/handles.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/held_object.h"
#include "engine/objects/watch.h"
#include "engine/structure/actions.h"
#include "engine/structure/copies.h"
#include "engine/structure/destinations.h"

namespace {

enum Link { kParent, kPrevious, kNext, kFirst, kLast };
Atom const kLinkNames[] = {Names::Parent, Names::Prev, Names::Next, Names::First, Names::Last};

// An item as it makes sense.
struct Item {
  QorObj object;
  size_t parent;  // its place
  std::array<QorObj, 5> links = {};
  int32_t count = 0;  // "Count"

  bool IsAsWritten() const {
    for (Link const link : {kParent, kPrevious, kNext, kFirst, kLast}) {
      if (GetEntry(object, kLinkNames[link]) != links[link]) return false;
    }
    return GetInteger(GetEntry(object, Names::Count)) == count;
  }
};

// Each once, and behind its parent.
struct Items {
  std::vector<Item> all = {};
  std::unordered_map<uint64_t, size_t> places = {};  // by their handles

  bool Add(QorObj object, size_t parent) {
    bool const isNew = places.try_emplace(object.value, all.size()).second;
    if (isNew) all.push_back({object, parent});
    return isNew;
  }
  Item const* Find(QorObj object) const {
    auto const found = places.find(object.value);
    return found == places.end() ? nullptr : &all[found->second];
  }
};

QorObj LinkIn(QorObj item, Link link) {
  QorObj const target = GetEntry(item, kLinkNames[link]);
  return IsIndirect(target) && IsDictionary(target) ? target : QorObj();
}

// Rests on "First", "Next" and the sign of "Count", as other readers do. What lies behind a broken link is found from
// the back.
Items ReadItems(QorObj top) {
  Items items;
  items.Add(top, 0);
  for (size_t parent = 0; parent < items.all.size(); parent++) {
    QorObj const object = items.all[parent].object;
    size_t const first = items.all.size();
    for (QorObj item = LinkIn(object, kFirst); item && items.Add(item, parent);) item = LinkIn(item, kNext);
    size_t const behind = items.all.size();
    for (QorObj item = LinkIn(object, kLast); item && GetEntry(item, Names::Parent) == object;) {
      if (!items.Add(item, parent)) break;
      item = LinkIn(item, kPrevious);
    }
    std::reverse(items.all.begin() + behind, items.all.end());
    size_t const end = items.all.size();
    for (size_t i = first; i < end; i++) {
      Item& item = items.all[i];
      items.places[item.object.value] = i;
      item.links[kParent] = object;
      if (i > first) item.links[kPrevious] = items.all[i - 1].object;
      if (i + 1 < end) item.links[kNext] = items.all[i + 1].object;
    }
    if (first == end) continue;
    items.all[parent].links[kFirst] = items.all[first].object;
    items.all[parent].links[kLast] = items.all[end - 1].object;
  }
  // From the last to the first, so that each item knows its descendants when its parent asks.
  for (size_t i = items.all.size(); i-- > 1;) {
    Item& item = items.all[i];
    bool const isOpen = GetInteger(GetEntry(item.object, Names::Count)) > 0;
    items.all[item.parent].count += 1 + (isOpen ? item.count : 0);
    if (!isOpen) item.count = -item.count;
  }
  return items;
}

void SetCount(QorObj item, int32_t count) { PutEntry(item, Names::Count, count ? NewInteger({}, count) : QorObj()); }

void Write(Items const& items) {
  for (Item const& item : items.all) {
    if (item.IsAsWritten()) continue;
    for (Link const link : {kParent, kPrevious, kNext, kFirst, kLast}) {
      PutEntry(item.object, kLinkNames[link], item.links[link]);
    }
    SetCount(item.object, item.count);
  }
}

QorObj NewItem(Document& document, std::u16string_view title) {
  QorObj const item = NewDictionary(document.Store().Handle(), Indirect::Yes);
  PutText(item, Names::Title, title);
  return item;
}

// The tree of a document's bookmarks. One in which items are linked wrongly is taken as it makes sense, and put in
// order by the first change.
class Outline : public DocumentPart {
 public:
  explicit Outline(Document& document)
      : document_(document), watch_(document.Store()), levelsWatch_(document.Store()), titlesWatch_(document.Store()) {
    levelsWatch_.AddAll();
    titlesWatch_.AddAll();
  }

  QorObj Root() {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    QorObj const root = GetEntry(document_.Store().Catalog(), Names::Outlines);
    if (IsDictionary(root)) return root;
    if (!IsDictionary(standIn_)) {
      // Direct, since looking at a document must not change it.
      QorObj const made = NewDictionary(document_.Store().Handle());
      PutEntry(made, Names::Type, NewName({}, Names::Outlines));
      standIn_ = made;
    }
    return standIn_;
  }

  // The item that a caller means.
  QorObj Find(CoreBookmark handle) { return handle == standIn_ ? Root() : static_cast<QorObj>(handle); }

  QorObj Follow(QorObj item, Link link) {
    Check();
    return FollowChecked(item, link);
  }

  // Calls the procedure for the item and everything that it lies in, from below, until it answers false. It must leave
  // the tree as it is.
  template <class Procedure>
  void Climb(QorObj item, Procedure procedure) {
    Check();
    EntryId left = document_.Store().EntryCount();  // links that a caller has made may lead back
    for (; item && procedure(item); item = FollowChecked(item, kParent)) {
      if (!left--) Fail(EngineError::Damaged);
    }
  }

  // Whether an item lies in the tree.
  bool Holds(QorObj item) {
    QorObj const root = Root();
    QorObj top;
    Climb(item, [&top](QorObj above) {
      top = above;
      return true;
    });
    return top == root;
  }

  // In how many others an item lies.
  int32_t LevelOf(QorObj item) {
    if (levelsWatch_.HasChanged()) levels_.clear();
    levelsWatch_.Accept();
    std::vector<QorObj> unknown;
    int32_t level = 0;
    Climb(item, [&](QorObj above) {
      auto const known = levels_.find(above.value);
      if (known == levels_.end()) return unknown.push_back(above), true;
      level = known->second + 1;
      return false;
    });
    for (size_t i = unknown.size(); i-- > 0;) levels_[unknown[i].value] = level++;
    return levels_[item.value];
  }

  // The first item below with that title, down to so many levels.
  QorObj FindTitle(QorObj top, std::u16string_view title, int32_t depth) {
    bool const isAnother = !titlesWatch_.HasChanged() && Holds(top);  // search of the same tree
    titlesWatch_.Accept();
    QorObj found;
    if (!isAnother) {
      titles_.clear();
      Walk(top, depth, [&](QorObj item) {
        if (GetText(item, Names::Title) == title) found = item;
        return !found;
      });
      return found;
    }
    if (titles_.empty()) {
      Walk(Root(), BookmarkDepth::AllLevels, [this](QorObj item) {
        titles_[GetText(item, Names::Title)].push_back(item);
        return true;
      });
    }
    auto const named = titles_.find(std::u16string(title));
    if (named == titles_.end()) return {};
    for (QorObj const item : named->second) {
      int32_t level = 0;
      bool isBelow = false;
      Climb(item, [&](QorObj above) {
        isBelow = above == top && level > 0;
        return above != top && ++level;
      });
      if (isBelow && (depth < 0 || level <= depth)) return item;
    }
    return {};
  }

  // "Count": visible descendants, negative for a closed item.
  int32_t CountOf(QorObj item) {
    int32_t const count = GetInteger(GetEntry(item, Names::Count));
    if (!count || !hasOldCounts_) return count;
    Settle(Purpose::Reading, SaveFlags::None);
    return GetInteger(GetEntry(item, Names::Count));
  }

  bool HasPendingChanges() override { return hasOldCounts_; }
  void Settle(Purpose, SaveFlags) override {
    if (!std::exchange(hasOldCounts_, false)) return;
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    Write(ReadItems(Root()));
  }

  // ---- Changing -----------------------------------------------------------------------------------------------------

  void NeedItem(QorObj item) {
    if (item == Root()) Fail(EngineError::BadArgument, "The root of the bookmarks stays where it is.");
  }

  // Raises BadArgument when the item holds `below`, or is it.
  void CheckMove(QorObj item, QorObj below) {
    NeedItem(item);
    if (&Document::Of(item) != &document_) {
      Fail(EngineError::BadArgument, "The bookmark belongs to another document: AddSubtree copies it.");
    }
    Climb(below, [&](QorObj above) {
      if (above == item) Fail(EngineError::BadArgument, "A bookmark cannot lie within itself.");
      return true;
    });
  }

  void Unlink(QorObj item) {
    PutInOrder();
    QorObj const parent = Follow(item, kParent);
    if (!parent) return;
    QorObj const previous = Follow(item, kPrevious), next = Follow(item, kNext);
    PutEntry(previous ? previous : parent, previous ? Names::Next : Names::First, next);
    PutEntry(next ? next : parent, next ? Names::Prev : Names::Last, previous);
    for (Atom const key : {Names::Parent, Names::Prev, Names::Next}) RemoveEntry(item, key);
    AddToCounts(parent, -VisibleIn(item));
  }

  // As the first child when `previous` is null. The item must be in no tree.
  void Insert(QorObj parent, QorObj previous, QorObj item) {
    PutInOrder();
    if (parent == Root() || parent == standIn_) parent = MakeRoot();
    QorObj const next = previous ? Follow(previous, kNext) : Follow(parent, kFirst);
    PutEntry(item, Names::Parent, parent);
    PutEntry(item, Names::Prev, previous);
    PutEntry(item, Names::Next, next);
    PutEntry(previous ? previous : parent, previous ? Names::Next : Names::First, item);
    PutEntry(next ? next : parent, next ? Names::Prev : Names::Last, item);
    AddToCounts(parent, VisibleIn(item));
  }

  void SetOpen(QorObj item, bool isOpen) {
    PutInOrder();
    int32_t const count = CountOf(item);
    if (!count) isOpen ? closed_.erase(item.value) : closed_.insert(item.value).second;
    if (!count || item == Root() || isOpen == (count > 0)) return;
    SetCount(item, -count);
    AddToCounts(Follow(item, kParent), -count);
  }

  void Destroy(QorObj item) {
    NeedItem(item);
    Unlink(item);
    for (Item const& below : ReadItems(item).all) ::Destroy(below.object);
  }

 private:
  // Calls the procedure for all items below, down to so many levels, until it answers false.
  template <class Procedure>
  void Walk(QorObj top, int32_t depth, Procedure procedure) {
    Check();
    QorObj item = depth ? FollowChecked(top, kFirst) : QorObj();
    int32_t level = 1;
    for (EntryId left = document_.Store().EntryCount(); item && procedure(item); left--) {
      if (!left) Fail(EngineError::Damaged);
      QorObj next = level == depth ? QorObj() : FollowChecked(item, kFirst);
      if (next) level++;
      while (!next && item && item != top) {
        next = FollowChecked(item, kNext);
        if (next) break;
        item = FollowChecked(item, kParent);
        level--;
      }
      item = next;
    }
  }

  QorObj FollowChecked(QorObj item, Link link) const {
    Item const* const found = wrong_.Find(item);
    return found ? found->links[link] : LinkIn(item, link);
  }

  // Looks for wrong links, once.
  void Check() {
    QorObj const root = Root();
    if (root == checkedRoot_ && !watch_.HasChanged()) return;
    watch_ = ObjectWatch(document_.Store());
    wrong_ = ReadItems(root);
    auto const isGood = [](Item const& item) { return item.IsAsWritten(); };
    if (std::all_of(wrong_.all.begin(), wrong_.all.end(), isGood)) wrong_ = {};
    for (Item const& item : wrong_.all) watch_.Add(item.object);
    checkedRoot_ = root;
    watch_.Accept();
  }

  void PutInOrder() {
    Check();
    if (wrong_.all.empty()) return;
    MakeRoot();
    Check();
    Write(std::exchange(wrong_, {}));
    checkedRoot_ = {};  // one item may still stand for another: an object that is only a reference
  }

  // A root that items can refer to.
  QorObj MakeRoot() {
    QorObj const root = Root();
    if (IsIndirect(root)) return root;
    standIn_ = root;
    NeedInformation();
    PutEntry(document_.Store().Catalog(), Names::Outlines, Copy(root, document_.Store().Handle(), Indirect::Yes));
    return Root();
  }

  // Some programs drop the bookmarks of files that say nothing of themselves, as new ones.
  void NeedInformation() {
    QorObj const info = document_.Store().InfoDictionary();
    bool const isEmpty = EnumerateEntries(info, [](QorObj, QorObj) { return false; });
    if (!isEmpty || HasEntry(document_.Store().Catalog(), Names::Metadata)) return;
    PutEntry(info, Names::ModDate, NewString({}, FormatDate(std::time(nullptr))));
  }

  int32_t VisibleIn(QorObj item) { return 1 + std::max(CountOf(item), 0); }

  // Up to the first closed item. One without children so far is open, unless somebody has closed it.
  void AddToCounts(QorObj item, int32_t visible) {
    constexpr int kMostLevels = 100;  // those above wait, else chains of thousands would take long to make
    int level = 0;
    Climb(item, [&](QorObj above) {
      hasOldCounts_ = hasOldCounts_ || level == kMostLevels;
      if (level++ == kMostLevels) return false;
      int32_t const count = GetInteger(GetEntry(above, Names::Count));
      bool const isClosed = count < 0 || (!count && closed_.erase(above.value));
      SetCount(above, isClosed ? count - visible : count + visible);
      return !isClosed;
    });
  }

  Document& document_;
  ObjectWatch watch_;  // of the wrong items
  QorObj checkedRoot_;
  Items wrong_;         // the whole tree, when something in it is wrong
  HeldObject standIn_;  // handed out as root before there was one that items can refer to
  bool hasOldCounts_ = false;
  std::unordered_set<uint64_t> closed_;  // without children so far

  std::unordered_map<uint64_t, int32_t> levels_;  // so that whoever walks down need not climb up each time
  ObjectWatch levelsWatch_;                       // of all objects
  std::unordered_map<std::u16string, std::vector<QorObj>> titles_;  // as long as nothing changes between searches
  ObjectWatch titlesWatch_;                                         // the same
};

// A bookmark as a caller means it.
struct Bookmark {
  Document& document;
  Tolerance const tolerance;  // one malformed item must not take others with it
  Outline& outline;
  QorObj const item;

  explicit Bookmark(CoreBookmark handle)
      : document(Document::Of(DictionaryOf(handle))),
        tolerance(document.Store(), Damage::Accept),
        outline(document.Part<Outline>()),
        item(outline.Find(handle)) {}

  QorObj Follow(Link link) { return outline.Follow(item, link); }

  // What it lies in; the root and what was taken out of the tree have no place for siblings.
  QorObj ParentOfSiblings() {
    QorObj const parent = Follow(kParent);
    if (!parent) Fail(EngineError::BadArgument, "The bookmark has no place, and so no neighbours.");
    return parent;
  }
};

CoreBookmark Follow(CoreBookmark handle, Link link) { return {Bookmark(handle).Follow(link)}; }

// Without a place in any tree.
QorObj CopyItem(QorObj item, Document& target, LinkCopies& links) {
  QorDoc const store = target.Store().Handle();
  QorObj const copy = NewDictionary(store, Indirect::Yes);
  for (Atom const key : {Names::Title, Names::C, Names::F}) {
    PutEntry(copy, key, Copy(GetEntry(item, key), store, Indirect::No));
  }
  links.Give(item, copy);
  return copy;
}

// With everything below it, and another title.
QorObj CopySubtree(Document& target, Bookmark const& source, std::u16string_view title) {
  LinkCopies links(source.document, target);
  QorObj const top = CopyItem(source.item, target, links);
  PutText(top, Names::Title, title);
  EntryId left = source.document.Store().EntryCount();  // links that a caller has made may lead back
  std::vector<std::pair<QorObj, QorObj>> copies = {{source.item, top}};
  for (size_t i = 0; i < copies.size(); i++) {
    auto const [parent, newParent] = copies[i];
    QorObj previous;
    for (QorObj item = source.outline.Follow(parent, kFirst); item; item = source.outline.Follow(item, kNext)) {
      if (!left--) Fail(EngineError::Damaged);
      QorObj const copy = CopyItem(item, target, links);
      SetCount(copy, GetInteger(GetEntry(item, Names::Count)));  // whose sign says whether it is open
      PutEntry(previous ? previous : newParent, previous ? Names::Next : Names::First, copy);
      previous = copy;
      copies.push_back({item, copy});
    }
  }
  Write(ReadItems(top));
  bool const isOpen = source.item == source.outline.Root() || source.outline.CountOf(source.item) > 0;
  if (!isOpen) SetCount(top, -GetInteger(GetEntry(top, Names::Count)));
  return top;
}

// The page that a bookmark leads to, or null.
QorObj PageOf(Document& document, QorObj item) { return PageOf(document.Part<Pages>(), DestinationOf(document, item)); }

// Whether it led to a page that has gone since.
bool HasLostPage(QorObj item) {
  QorObj const action = GetEntry(item, Names::A);
  QorObj const destination = IsDictionary(action) ? GetEntry(action, Names::D) : GetEntry(item, Names::Dest);
  return IsArray(destination) && IsNull(GetItem(destination, 0));
}

// What leads to which page. Found once for all pages that are copied one by one, also if they leave the document then.
class ItemsOfPages : public DocumentPart {
 public:
  explicit ItemsOfPages(Document& document) : document_(document), watch_(document.Store()) {}

  // The items, and the places there of those that lead to some pages and of all that these lie in.
  struct Found {
    Items const& items;
    uint32_t reading;         // another number when they have been read anew
    std::set<size_t> places;  // parents come first
  };
  Found All() {
    Refresh();
    Found found{items_, reading_, {}};
    for (size_t place = 1; place < items_.all.size(); place++) found.places.insert(found.places.end(), place);
    return found;
  }
  Found Find(SourcePages const& pages) {
    Refresh();
    Found found{items_, reading_, {}};
    for (int32_t i = 0; i < pages.count; i++) {
      auto const [first, end] = places_.equal_range(document_.Part<Pages>().At(pages.first + i).value);
      for (auto item = first; item != end; ++item) {
        for (size_t place = item->second; place && found.places.insert(place).second;) place = items_.all[place].parent;
      }
    }
    return found;
  }

 private:
  void Refresh() {
    QorObj const names = GetEntry(GetEntry(document_.Store().Catalog(), Names::Names), Names::Dests);
    uint64_t const version = IsDictionary(names) ? NameTree(names).Version() : 0;
    QorObj const root = document_.Part<Outline>().Root();
    bool const isKnown = !items_.all.empty() && items_.all[0].object == root && version == version_;
    if (isKnown && !watch_.HasChanged()) return;
    version_ = version;
    watch_ = ObjectWatch(document_.Store());
    items_ = ReadItems(root);
    reading_++;
    places_.clear();
    for (size_t i = 0; i < items_.all.size(); i++) {
      QorObj const item = items_.all[i].object;
      for (QorObj const object : {item, GetEntry(item, Names::A), GetEntry(item, Names::Dest)}) watch_.Add(object);
      if (QorObj const page = PageOf(document_, item)) places_.emplace(page.value, i);
    }
    watch_.Accept();
  }

  Document& document_;
  Items items_;
  uint32_t reading_ = 0;
  std::unordered_multimap<uint64_t, size_t> places_;  // of items, by the page
  uint64_t version_ = 0;                              // of the names that stand for destinations
  ObjectWatch watch_;
};

// ---- Color ---------------------------------------------------------------------------------------------------------

Bool16 GetColor(QorObj item, CoreColorValueRecord* color) {
  QorObj const components = GetEntry(item, Names::C);
  if (!color) Fail(EngineError::BadArgument);
  if (CountItems(components) != 3) return 0;
  *color = {};
  color->family = ColorFamily::DeviceRGB;
  for (int i = 0; i < 3; i++) color->components[i] = ToFixed(GetDouble(GetItem(components, i)));
  return 1;
}

void SetColor(QorObj item, CoreColorValueRecord const* color) {
  if (!color) Fail(EngineError::BadArgument);
  Fixed const* const given = color->components;
  Fixed rgb[3];
  for (int i = 0; i < 3; i++) {
    double value = FromFixed(given[color->family == ColorFamily::DeviceGray ? 0 : i]);
    if (color->family == ColorFamily::DeviceCMYK) value = 1 - value - FromFixed(given[3]);  // as PDF converts them
    rgb[i] = ToFixed(std::clamp(value, 0.0, 1.0));
  }
  PutEntry(item, Names::C, NewNumbers({}, rgb));
}

}  // namespace

std::vector<QorObj> AllBookmarks(Document& document) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  std::vector<QorObj> bookmarks;
  for (Item const& item : ReadItems(document.Part<Outline>().Root()).all) bookmarks.push_back(item.object);
  bookmarks.erase(bookmarks.begin());  // the root
  return bookmarks;
}

void CopyBookmarks(SourcePages const& source, Document& target) {
  Tolerance const theirs(source.document.Store(), Damage::Accept), ours(target.Store(), Damage::Accept);
  Copies& copies = Copies::Between(source.document, target);
  // Those that lead to the web, or nowhere, belong to no page.
  bool const areAll = copies.CountPages() == source.document.Part<Pages>().Count();
  ItemsOfPages& ofPages = source.document.Part<ItemsOfPages>();
  auto const [items, reading, ofThese] = ofPages.Find(source);
  std::set<size_t> const wanted = areAll ? ofPages.All().places : ofThese;

  Outline& outline = target.Part<Outline>();
  auto const copyOf = [&](QorObj item) {
    QorObj const copy = copies.FindInSet(item);
    return copy && outline.Holds(copy) ? copy : QorObj();
  };
  std::set<size_t>& copied = copies.PlacesIn(reading, [&, &all = items.all] {
    std::set<size_t> places;
    for (size_t place = 1; place < all.size(); place++) {
      if (copyOf(all[place].object)) places.insert(places.end(), place);
    }
    return places;
  });
  // The first one from a place on that has a copy, or 0. Those in one parent follow each other.
  auto const findCopied = [&, &all = items.all](size_t from, size_t parent) -> size_t {
    for (auto i = copied.lower_bound(from); i != copied.end() && all[*i].parent == parent; i = copied.erase(i)) {
      if (copyOf(all[*i].object)) return *i;
    }
    return 0;
  };
  // The page that a bookmark stands for: headings that lead nowhere themselves stand where those below them lead.
  auto const pageOf = [&, &all = items](size_t place) {
    QorObj page;
    while (place && !page) {
      page = PageOf(source.document, all.all[place].object);
      Item const* const first = all.Find(all.all[place].links[kFirst]);
      place = first ? findCopied(first - all.all.data(), place) : 0;
    }
    return page;
  };
  auto const numberHere = [&](QorObj page) { return target.Part<Pages>().IndexOf(copies.FindPage(page)); };
  // Whether pages have changed places on their way. Those that are still to come have not.
  auto const areSwapped = [&](QorObj one, QorObj other) {
    Pages& there = source.document.Part<Pages>();
    int32_t const first = numberHere(one), second = numberHere(other);
    return first >= 0 && second >= 0 && (first < second) != (there.IndexOf(one) < there.IndexOf(other));
  };
  LinkCopies links(source.document, target);
  std::vector<QorObj> closed;
  for (size_t const place : wanted) {
    Item const& item = items.all[place];
    if (QorObj const copy = copyOf(item.object)) {
      if (ofThese.count(place) && HasLostPage(copy)) links.Give(item.object, copy);  // which has come again
      continue;
    }
    Item const& above = items.all[item.parent];
    QorObj const parent = item.parent ? copies.FindInSet(above.object) : outline.Root();
    if (!outline.Follow(parent, kFirst) && above.count < 0) closed.push_back(parent);
    QorObj const copy = CopyItem(item.object, target, links);
    // The next ones may have come before, with pages that now follow.
    size_t next = findCopied(place + 1, item.parent);
    if (next && ofThese.count(place)) {
      QorObj page = PageOf(source.document, item.object);
      if (numberHere(page) < 0) page = source.document.Part<Pages>().At(source.first);
      if (areSwapped(page, pageOf(next))) next = 0;
    }
    outline.Insert(
        parent, next ? outline.Follow(copyOf(items.all[next].object), kPrevious) : outline.Follow(parent, kLast), copy);
    copied.insert(place);
    copies.AddBookmark(item.object, copy);
  }
  for (QorObj const parent : closed) outline.SetOpen(parent, false);
}

void FillBookmarkSlots() {
  Fill(RARuziv::GetBookmarkRoot, [](CoreDoc doc) { return CoreBookmark{Document::Of(doc).Part<Outline>().Root()}; });
  Fill(RARuziv::IsBookmarkValid, [](CoreBookmark bookmark) { return Bool16(IsDictionary(bookmark)); });
  Fill(RARuziv::IsSameBookmark, [](CoreBookmark a, CoreBookmark b) {
    return Bool16(IsDictionary(a) && IsDictionary(b) && Bookmark(a).item == Bookmark(b).item);
  });
  Fill(RARuziv::GetBookmarkObject, [](CoreBookmark handle) {
    if (!IsDictionary(handle)) return QorObj();
    Bookmark const bookmark(handle);
    bookmark.outline.CountOf(bookmark.item);  // which the caller may look at
    return bookmark.item;
  });

  Fill(RARuziv::GetParentBookmark, [](CoreBookmark bookmark) { return Follow(bookmark, kParent); });
  Fill(RARuziv::GetFirstChildBookmark, [](CoreBookmark bookmark) { return Follow(bookmark, kFirst); });
  Fill(RARuziv::GetLastChildBookmark, [](CoreBookmark bookmark) { return Follow(bookmark, kLast); });
  Fill(RARuziv::GetNextBookmark, [](CoreBookmark bookmark) { return Follow(bookmark, kNext); });
  Fill(RARuziv::GetPreviousBookmark, [](CoreBookmark bookmark) { return Follow(bookmark, kPrevious); });
  Fill(RARuziv::HasChildBookmarks, [](CoreBookmark bookmark) { return Bool16(bool(Follow(bookmark, kFirst))); });
  Fill(RARuziv::GetBookmarkIndent, [](CoreBookmark handle) {
    Bookmark const bookmark(handle);
    return std::max(bookmark.outline.LevelOf(bookmark.item) - 1, 0);  // the root does not count
  });
  Fill(RARuziv::FindBookmark, [](CoreBookmark handle, CoreTextHandle title, int32_t depth) {
    if (depth < BookmarkDepth::AllLevels) Fail(EngineError::BadArgument);
    Bookmark const bookmark(handle);
    return CoreBookmark{bookmark.outline.FindTitle(bookmark.item, TextOf(title), depth)};
  });

  Fill(RARuziv::CreateChildBookmark, [](CoreBookmark handle, CoreTextHandle title) {
    Bookmark bookmark(handle);
    QorObj const item = NewItem(bookmark.document, TextOf(title));
    bookmark.outline.Insert(bookmark.item, bookmark.Follow(kLast), item);
    return CoreBookmark{item};
  });
  Fill(RARuziv::CreateNextBookmark, [](CoreBookmark handle, CoreTextHandle title) {
    Bookmark bookmark(handle);
    QorObj const parent = bookmark.ParentOfSiblings();
    QorObj const item = NewItem(bookmark.document, TextOf(title));
    bookmark.outline.Insert(parent, bookmark.item, item);
    return CoreBookmark{item};
  });
  Fill(RARuziv::AddPreviousBookmark, [](CoreBookmark handle, CoreBookmark other) {
    Bookmark bookmark(handle);
    QorObj const parent = bookmark.ParentOfSiblings(), moved = Bookmark(other).item;
    bookmark.outline.CheckMove(moved, bookmark.item);
    bookmark.outline.Unlink(moved);
    bookmark.outline.Insert(parent, bookmark.Follow(kPrevious), moved);
  });
  Fill(RARuziv::AddNextBookmark, [](CoreBookmark handle, CoreBookmark other) {
    Bookmark bookmark(handle);
    QorObj const parent = bookmark.ParentOfSiblings(), moved = Bookmark(other).item;
    bookmark.outline.CheckMove(moved, bookmark.item);
    bookmark.outline.Unlink(moved);
    bookmark.outline.Insert(parent, bookmark.item, moved);
  });
  Fill(RARuziv::AddChildBookmark, [](CoreBookmark handle, CoreBookmark other) {
    Bookmark bookmark(handle);
    QorObj const moved = Bookmark(other).item;
    bookmark.outline.CheckMove(moved, bookmark.item);
    bookmark.outline.Unlink(moved);
    bookmark.outline.Insert(bookmark.item, bookmark.Follow(kLast), moved);
  });
  Fill(RARuziv::AddBookmarkSubtree, [](CoreBookmark handle, CoreBookmark source, CoreTextHandle title) {
    Bookmark bookmark(handle);
    QorObj const copy = CopySubtree(bookmark.document, Bookmark(source), TextOf(title));
    bookmark.outline.Insert(bookmark.item, bookmark.Follow(kLast), copy);
  });
  Fill(RARuziv::UnlinkBookmark, [](CoreBookmark handle) {
    Bookmark bookmark(handle);
    bookmark.outline.NeedItem(bookmark.item);
    bookmark.outline.Unlink(bookmark.item);
  });
  Fill(RARuziv::DestroyBookmark, [](CoreBookmark handle) {
    Bookmark bookmark(handle);
    bookmark.outline.Destroy(bookmark.item);
  });

  Fill(RARuziv::GetBookmarkTitle, [](CoreBookmark bookmark, CoreTextHandle title) {
    TextOf(title) = GetText(Bookmark(bookmark).item, Names::Title);
  });
  Fill(RARuziv::SetBookmarkTitle, [](CoreBookmark bookmark, CoreTextHandle title) {
    PutText(Bookmark(bookmark).item, Names::Title, TextOf(title));
  });
  Fill(RARuziv::GetBookmarkAction, [](CoreBookmark handle) {
    Bookmark const bookmark(handle);
    QorObj const action = GetEntry(bookmark.item, Names::A), destination = GetEntry(bookmark.item, Names::Dest);
    if (!IsNull(action) || IsNull(destination)) return CoreAction{action};
    return CoreAction{ActionForDestination(bookmark.item, destination)};
  });
  Fill(RARuziv::SetBookmarkAction, [](CoreBookmark bookmark, CoreAction action) {
    PutAction(Bookmark(bookmark).item, action);
    RemoveEntry(Bookmark(bookmark).item, Names::Dest);
  });
  Fill(RARuziv::RemoveBookmarkAction, [](CoreBookmark bookmark) {
    for (Atom const key : {Names::A, Names::Dest}) RemoveEntry(Bookmark(bookmark).item, key);
  });
  Fill(RARuziv::GetBookmarkColor,
       [](CoreBookmark bookmark, CoreColorValueRecord* color) { return GetColor(Bookmark(bookmark).item, color); });
  Fill(RARuziv::SetBookmarkColor,
       [](CoreBookmark bookmark, CoreColorValueRecord const* color) { SetColor(Bookmark(bookmark).item, color); });
  Fill(RARuziv::GetBookmarkFlags, [](CoreBookmark bookmark) {
    return static_cast<BookmarkFlags>(GetInteger(GetEntry(Bookmark(bookmark).item, Names::F)));
  });
  Fill(RARuziv::SetBookmarkFlags, [](CoreBookmark bookmark, BookmarkFlags flags) {
    PutEntry(Bookmark(bookmark).item, Names::F, NewInteger({}, static_cast<int32_t>(flags)));
  });

  auto const count = [](CoreBookmark handle) {
    Bookmark bookmark(handle);
    return bookmark.Follow(kFirst) ? bookmark.outline.CountOf(bookmark.item) : 0;
  };
  Fill(RARuziv::GetBookmarkCount, count);
  Fill(RARuziv::IsBookmarkOpen, [count](CoreBookmark bookmark) { return Bool16(count(bookmark) > 0); });
  Fill(RARuziv::SetBookmarkOpen, [](CoreBookmark handle, Bool16 open) {
    Bookmark bookmark(handle);
    bookmark.outline.SetOpen(bookmark.item, open != 0);
  });
}
