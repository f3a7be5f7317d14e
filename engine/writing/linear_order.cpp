/*
 * Sorts the objects of a document by who needs them and lays them out as units in the order of the
 * new file. The page tree is walked first, because it puts inherited entries into edits that the
 * later reading of links takes into account. Objects reached from the trailer are then gathered
 * with their links, and visits from pages, thumbnails, trailer and catalog leave marks in one
 * table by entry. The marks choose a part for each object, the parts are put one after the other,
 * and the unit numbers given there finally tell which units a page shares.
 */
#include "engine/writing/linear_order.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/damage.h"
#include "engine/objects/nodes.h"
#include "engine/objects/raw.h"
#include "engine/objects/whole_objects.h"
#include "engine/writing/copier.h"

namespace objects {
namespace {

// An index into this list is also the index into PageTree's array of inherited values.
Atom const kInheritable[] = {Names::Resources, Names::MediaBox, Names::CropBox, Names::Rotate};
// Entries of the catalog that are needed at once.
Atom const kOpening[] = {Names::ViewerPreferences, Names::PageMode, Names::Threads, Names::OpenAction, Names::AcroForm};

DictionaryNode const* AsDictionary(Value value) {
  Node const* const node = value.AsNode();
  if (node && node->kind == Node::Kind::Stream) return static_cast<StreamNode const*>(node)->dictionary;
  return node && node->kind == Node::Kind::Dictionary ? static_cast<DictionaryNode const*>(node) : nullptr;
}

// ---- Pages ----------------------------------------------------------------------------------------------------------

// Finds the pages, and moves what they inherit into them.
class PageTree {
 public:
  PageTree(ObjectStore& store, Edits& edits) : store_(store), edits_(edits) {}

  std::vector<EntryId> Read(EntryId root) {
    Walk(root, {}, 0);
    return std::move(pages_);
  }

 private:
  using Inherited = std::array<Value, std::size(kInheritable)>;

  // The inherited values come by copy, so what one branch sets for its children does not reach its
  // siblings.
  void Walk(EntryId id, Inherited inherited, int level) {
    Tolerance const tolerance(store_, Damage::Accept);  // as all else that is written
    constexpr int kMostLevels = 1000;                   // documents put deeper trees in order
    // A node met twice means a loop or a page with two parents. Refusing both ends the recursion
    // and gives each page a single index in the list.
    if (level > kMostLevels || !seen_.insert(id).second) Refuse("Linearizing a document with a damaged page tree");
    DictionaryNode const* const node = AsDictionary(store_.ValueOf(id));
    if (!node) return;
    Node const* const kids = Look(store_, *node, Names::Kids).AsNode();
    bool const isPage = !kids || kids->kind != Node::Kind::Array;
    // Own entries win: with Rotate at the root and a MediaBox in the page, the page gets the
    // Rotate and keeps its MediaBox. Inner nodes hand their entries down and have them set to null
    // in the edits, so that resources are no longer reached through the tree.
    for (size_t i = 0; i < inherited.size(); i++) {
      Value const* const own = Nodes::Find(*node, kInheritable[i]);
      if (isPage) {
        if (!own && !inherited[i].IsNull()) edits_.Put(id, kInheritable[i], inherited[i]);
      } else if (own) {
        inherited[i] = *own;
        edits_.Put(id, kInheritable[i], Value());
      }
    }
    if (isPage) return pages_.push_back(id);
    auto const& list = static_cast<ArrayNode const&>(*kids);
    for (uint32_t i = 0; i < list.size; i++) {
      Value const kid = list.items[i];
      // Pages are named by their entries from here on, so a kid written in place, without one,
      // cannot be listed.
      if (kid.KindOf() != Value::Kind::Reference) Refuse("Linearizing a document with a damaged page tree");
      Walk(kid.AsReference(), inherited, level + 1);
    }
  }

  ObjectStore& store_;
  Edits& edits_;
  std::vector<EntryId> pages_;
  std::unordered_set<EntryId> seen_;
};

// ---- Who needs what -------------------------------------------------------------------------------------------------

class Sorter {
 public:
  Sorter(ObjectStore& store, WriteSettings const& settings, Edits& edits)
      : store_(store), settings_(settings), edits_(edits) {}

  LinearOrder Run();

 private:
  // What is known of one entry. Its links are the half-open range from firstLink to lastLink in
  // links_.
  struct Object {
    uint32_t firstLink = 0, lastLink = 0;
    uint32_t visit = 0;  // the last one that came by
    uint32_t unit = 0;
    uint32_t page = 0;  // the last one that needs it; the first page does not count
    uint8_t pages = 0;  // that need it: 0, 1, or 2 and more; the same for thumbnails
    uint8_t thumbnails = 0;
    bool isMet = false, isPage = false;
    bool mustStandAlone = false;  // never in an object stream
    bool opensDocument = false, isOutline = false, isOnFirstPage = false, isForOthers = false;
  };
  // Count only gives the number of lists in Run. The list for OnePage stays empty there, as its
  // objects go to one list for each page.
  enum class Part { Opening, FirstPage, SharedWithFirstPage, OnePage, Shared, Outlines, Rest, RestOfPages, Count };

  // ---- Reading
  bool IsOfEncryption(EntryId id) const;
  void Meet(EntryId id);
  void MeetAll();
  void ReadLinks(EntryId id);
  void LinkEntries(EntryId id, DictionaryNode const& dictionary);

  // ---- Sorting
  template <class Procedure>
  void Visit(EntryId start, EntryId page, Procedure procedure);
  void FindUsers();
  static Part PartOf(Object const& object);
  void Put(std::vector<EntryId> const& entries, bool mayPack = true);
  void PutOutlines(std::vector<EntryId>& entries);
  void FindSharedUnits();

  ObjectStore& store_;
  WriteSettings const& settings_;
  Edits& edits_;

  std::vector<Object> objects_;  // by entry
  std::vector<EntryId> links_;
  std::vector<EntryId> met_;
  std::unordered_map<EntryId, EntryId> thumbnails_;  // by page
  std::vector<EntryId> pages_;
  EntryId root_ = 0, outlines_ = 0;
  std::vector<EntryId> const encryption_ = EncryptionObjects(store_);

  // Must be raised before the first visit: objects start with 0, which would otherwise count as
  // visited.
  uint32_t visits_ = 0;
  uint64_t steps_ = 0;
  std::vector<EntryId> stack_;
  RawObject raw_;
  LinearOrder order_;
};

// Entries that the store lacks are never marked, so links to them lead nowhere. The table may grow
// and move here, so callers index it anew and keep no reference to an object across the call.
void Sorter::Meet(EntryId id) {
  if (id >= objects_.size()) objects_.resize(id + 1);
  if (!store_.IsThere(id) || objects_[id].isMet) return;
  objects_[id].isMet = true;
  met_.push_back(id);
}

bool Sorter::IsOfEncryption(EntryId id) const {
  return std::find(encryption_.begin(), encryption_.end(), id) != encryption_.end();
}

void Sorter::MeetAll() {
  ForEachReference(store_.ValueOf(0), [this](EntryId target) {
    // A file with another encryption, or none, drops the old dictionary and its parts, unless
    // something else refers to them.
    bool const isOldEncryption = IsOfEncryption(target) && settings_.encryption != store_.FileEncryption();
    if (!isOldEncryption) Meet(target);
  });
  for (EntryId const page : pages_) objects_[page].isPage = true;
  // The list grows while it is gone through, hence the index. Meet adds an entry once, so each
  // object has its links read once, even in circles.
  for (size_t i = 0; i < met_.size(); i++) {
    EntryId const id = met_[i];
    size_t const first = links_.size();
    ReadLinks(id);
    objects_[id].firstLink = static_cast<uint32_t>(first);
    objects_[id].lastLink = static_cast<uint32_t>(links_.size());
    for (size_t link = first; link < links_.size(); link++) Meet(links_[link]);
  }
}

void Sorter::ReadLinks(EntryId id) {
  Tolerance const tolerance(store_, Damage::Accept);
  // Pages are looked at more closely.
  bool const isPlain = !objects_[id].isPage && !edits_.Find(id) && store_.ReadRaw(id, raw_) &&
                       raw_.text.find("/Page") == std::string::npos;
  if (isPlain) {
    objects_[id].mustStandAlone = raw_.isStream || HoldsSignature(raw_.text);
    for (RawMark const& mark : raw_.marks) {
      // A length in an object of its own is not followed, so that object goes along only if
      // something else needs it.
      bool const isLength = raw_.isStream && mark.kind == RawMark::Kind::Length;
      if (mark.target != kNoEntry && !isLength) links_.push_back(mark.target);
    }
    return;
  }
  Value const value = store_.ValueOf(id);
  Node const* const node = value.AsNode();
  if (node && node->isRoot && node->id != id) {  // the object is only a reference to another one
    objects_[id].mustStandAlone = true;
    return links_.push_back(node->id);
  }
  objects_[id].mustStandAlone = (node && node->kind == Node::Kind::Stream) || HoldsSignature(value);
  if (DictionaryNode const* const dictionary = AsDictionary(value)) return LinkEntries(id, *dictionary);
  ForEachReference(value, [this](EntryId target) { links_.push_back(target); });
}

void Sorter::LinkEntries(EntryId id, DictionaryNode const& dictionary) {
  // A page outside the page tree gets the mark as well. No visit enters it, so it ends in the
  // rest.
  bool const isPage = objects_[id].isPage |= Look(store_, dictionary, Names::Type) == Value::Name(Names::Page);
  Edits::Edit const* const edit = edits_.Find(id);
  auto const link = [&](Atom key, Value value) {
    // Parent would lead from one page to the whole tree, and thumbnails have a count of their own.
    // Both must still be met, or they would be missing from the file.
    if (isPage && (key == Names::Parent || key == Names::Thumb)) {
      ForEachReference(value, [this](EntryId target) { Meet(target); });
      if (key == Names::Thumb && value.KindOf() == Value::Kind::Reference) thumbnails_[id] = value.AsReference();
    } else if (!objects_[id].mustStandAlone || key != Names::Length) {
      ForEachReference(value, [this](EntryId target) { links_.push_back(target); });
    }
  };
  for (uint32_t i = 0; i < dictionary.size; i++) {
    Atom const key = dictionary.Keys()[i];
    // An edited key is taken from the edit below instead, so objects that only the old value named
    // are not linked.
    if (key != Atom::None && !(edit && edit->Has(key))) link(key, dictionary.values[i]);
  }
  if (!edit) return;
  for (auto const& [key, value] : edit->entries) link(key, value);
}

// Calls the procedure with each object that the first one leads to, itself included, but does not enter any page but
// the one given. Objects that were met in this visit before are left out.
template <class Procedure>
void Sorter::Visit(EntryId start, EntryId page, Procedure procedure) {
  // A stack of its own replaces recursion, as chains of references can be long. A caller that does
  // not raise visits_ first goes on with the visit before.
  stack_.push_back(start);
  while (!stack_.empty()) {
    EntryId const id = stack_.back();
    stack_.pop_back();
    if (id >= objects_.size()) continue;
    Object& object = objects_[id];
    // An object may lie on the stack several times, but its mark lets it through once. With
    // kNoEntry as the page, no page is entered.
    if (!object.isMet || object.visit == visits_ || (object.isPage && id != page)) continue;
    object.visit = visits_;
    procedure(object);
    // Pages that share much make many steps.
    if (!(++steps_ % (1 << 20)) && settings_.progress) settings_.progress(0);
    stack_.insert(stack_.end(), links_.begin() + object.firstLink, links_.begin() + object.lastLink);
  }
}

void Sorter::FindUsers() {
  for (uint32_t page = 0; page < pages_.size(); page++) {
    // The thumbnail below goes on under the same number, so what the page itself has reached is
    // not counted for it again.
    visits_++;
    Visit(pages_[page], pages_[page], [page](Object& object) {
      if (!page) {
        object.isOnFirstPage = true;
      } else {
        object.page = page;
        // An object used by pages 3, 5 and 9 counts 1, 2, 2 and names page 9. The page is thus of
        // use only while the count is 1.
        object.pages = std::min(object.pages + 1, 2);
      }
    });
    if (auto const found = thumbnails_.find(pages_[page]); found != thumbnails_.end()) {
      Visit(found->second, kNoEntry, [](Object& object) { object.thumbnails = std::min(object.thumbnails + 1, 2); });
    }
  }
  // From the trailer and the catalog, each for its own purpose.
  auto const visit = [this](DictionaryNode const& dictionary, bool Object::*purpose, auto hasPurpose) {
    // One number serves all keys of a purpose, and the next purpose gets a new one. An object can
    // so bear several marks, among which PartOf chooses.
    visits_++;
    for (uint32_t i = 0; i < dictionary.size; i++) {
      if (dictionary.Keys()[i] == Atom::None || !hasPurpose(dictionary.Keys()[i])) continue;
      ForEachReference(dictionary.values[i], [&](EntryId target) {
        Visit(target, kNoEntry, [purpose](Object& object) { object.*purpose = true; });
      });
    }
  };
  auto const opens = [](Atom key) {
    return std::find(std::begin(kOpening), std::end(kOpening), key) != std::end(kOpening);
  };
  DictionaryNode const& trailer = *AsDictionary(store_.ValueOf(0));
  DictionaryNode const& catalog = *AsDictionary(store_.ValueOf(root_));
  visit(trailer, &Object::opensDocument, [](Atom key) { return key == Names::Encrypt; });
  // Root is left out because the catalog's entries are visited below by purpose. Followed from
  // here, they would be marked as for others.
  visit(trailer, &Object::isForOthers, [](Atom key) { return key != Names::Encrypt && key != Names::Root; });
  visit(catalog, &Object::opensDocument, opens);
  Tolerance const tolerance(store_, Damage::Accept);
  // Without outlines the key becomes None, which the visit skips, so nothing gets their mark.
  Atom const outlines = Look(store_, catalog, Names::Outlines).IsNull() ? Atom::None : Names::Outlines;
  visit(catalog, &Object::isOutline, [&](Atom key) { return key == outlines; });
  visit(catalog, &Object::isForOthers, [&](Atom key) { return key != outlines && !opens(key); });
}

// Other readers sort in the same way, and take an object stream for the object that all in it would be together. So
// what lies in one stream must belong to one part, and must go on doing so.
Sorter::Part Sorter::PartOf(Object const& object) {
  // The tests go by rank. What the outlines need stays with them even if the first page uses it.
  // An object of the first page and page 4 lies with the first page. One of page 4 that a
  // thumbnail uses too goes to RestOfPages.
  bool const isAlone = !object.isForOthers && !object.thumbnails;
  if (object.isOutline) return Part::Outlines;
  if (object.opensDocument) return Part::Opening;
  if (object.isOnFirstPage) return isAlone && !object.pages ? Part::FirstPage : Part::SharedWithFirstPage;
  if (object.pages == 1 && isAlone) return Part::OnePage;
  if (object.pages > 1) return Part::Shared;
  return object.pages || object.thumbnails ? Part::RestOfPages : Part::Rest;
}

void Sorter::Put(std::vector<EntryId> const& entries, bool mayPack) {
  // 250 objects that can be packed make three streams: 0 to 100, 100 to 200 and 200 to 250. Fewer
  // than four in one call are written each by itself.
  constexpr size_t kPack = 100, kWorthPacking = 4;
  auto const isPlain = [this](EntryId id) {
    return !objects_[id].mustStandAlone && !objects_[id].isPage && id != root_ && !IsOfEncryption(id);
  };
  bool const packs = settings_.objectStreams && mayPack &&
                     std::count_if(entries.begin(), entries.end(), isPlain) >= static_cast<int>(kWorthPacking);
  auto const canBePacked = [&](EntryId id) { return packs && isPlain(id); };
  size_t const firstPacked = order_.packed.size();
  std::copy_if(entries.begin(), entries.end(), std::back_inserter(order_.packed), canBePacked);
  for (size_t first = firstPacked; first < order_.packed.size(); first += kPack) {
    size_t const last = std::min(first + kPack, order_.packed.size());
    // The stream's place is the present number of units, so this must come before the stream is
    // added.
    for (size_t i = first; i < last; i++) objects_[order_.packed[i]].unit = static_cast<uint32_t>(order_.units.size());
    order_.units.push_back({kNoEntry, static_cast<uint32_t>(first), static_cast<uint32_t>(last)});
  }
  for (EntryId const id : entries) {
    if (canBePacked(id)) continue;
    objects_[id].unit = static_cast<uint32_t>(order_.units.size());
    order_.units.push_back({id, 0, 0});
  }
}

void Sorter::PutOutlines(std::vector<EntryId>& entries) {
  auto const root = std::find(entries.begin(), entries.end(), outlines_);
  // The root moves to the front and the others keep their order: 7, 8, 5 with the root 5 becomes
  // 5, 7, 8.
  if (root != entries.end()) std::rotate(entries.begin(), root, root + 1);
  order_.outlines = static_cast<uint32_t>(order_.units.size());
  Put(entries);
  order_.outlineCount = static_cast<uint32_t>(order_.units.size()) - order_.outlines;
}

// Needs the final units, so it runs last. The first page's list stays empty; starting with page 1
// also lets 0 in `seen` mean that no page has had the unit. Several objects in one stream add its
// unit once.
void Sorter::FindSharedUnits() {
  std::vector<uint32_t> seen(order_.units.size());
  order_.sharedUnits.resize(pages_.size());
  uint32_t const firstPageEnd = order_.pages.size() > 1 ? order_.pages[1] : order_.shared;
  for (uint32_t page = 1; page < pages_.size(); page++) {
    visits_++;
    Visit(pages_[page], pages_[page], [&](Object const& object) {
      uint32_t const unit = object.unit;
      bool const isShared =
          (unit >= order_.pages[0] && unit < firstPageEnd) || (unit >= order_.shared && unit < order_.rest);
      if (!isShared || seen[unit] == page) return;
      seen[unit] = page;
      order_.sharedUnits[page].push_back(unit);
    });
  }
}

LinearOrder Sorter::Run() {
  auto const reference = [](DictionaryNode const& dictionary, Atom key) {
    Value const* const value = Nodes::Find(dictionary, key);
    return value && value->KindOf() == Value::Kind::Reference ? value->AsReference() : 0;
  };
  root_ = reference(*AsDictionary(store_.ValueOf(0)), Names::Root);
  DictionaryNode const* const catalog = AsDictionary(store_.ValueOf(root_));
  if (!root_ || !catalog) Fail(EngineError::Damaged);
  outlines_ = reference(*catalog, Names::Outlines);
  if (EntryId const pages = reference(*catalog, Names::Pages)) pages_ = PageTree(store_, edits_).Read(pages);
  if (pages_.empty()) return {};
  objects_.resize(store_.EntryCount());
  MeetAll();
  FindUsers();

  std::vector<EntryId> parts[static_cast<size_t>(Part::Count)];
  auto const part = [&parts](Part which) -> std::vector<EntryId>& { return parts[static_cast<size_t>(which)]; };
  std::vector<std::vector<EntryId>> own(pages_.size());
  for (EntryId const id : met_) {
    Object const& object = objects_[id];
    Part const which = PartOf(object);
    // The catalog and the pages of the tree are put by hand below. Only its own visit enters such
    // a page, so its `page` is its own index, 0 for the first.
    if (id == root_ || (object.isPage && id == pages_[object.page])) continue;
    (which == Part::OnePage ? own[object.page] : part(which)).push_back(id);
  }

  Put({root_});
  // A call for each part keeps objects of different parts out of the same stream.
  Put(part(Part::Opening));
  order_.pages.push_back(static_cast<uint32_t>(order_.units.size()));
  Put({pages_[0]});
  Put(part(Part::FirstPage));
  Put(part(Part::SharedWithFirstPage));
  bool const showsOutlines = Look(store_, *catalog, Names::PageMode) == Value::Name(Names::UseOutlines);
  // Outlines shown on opening are needed early. They lie before the second page and so count among
  // the first page's units.
  if (showsOutlines) PutOutlines(part(Part::Outlines));
  for (size_t page = 1; page < pages_.size(); page++) {
    order_.pages.push_back(static_cast<uint32_t>(order_.units.size()));
    Put({pages_[page]});
    Put(own[page]);
  }
  order_.shared = static_cast<uint32_t>(order_.units.size());
  Put(part(Part::Shared));
  order_.rest = static_cast<uint32_t>(order_.units.size());
  Put(part(Part::Rest));
  // Never packed, as objects with different users meet here: thumbnails, and what a page and some
  // other purpose both need.
  Put(part(Part::RestOfPages), false);
  if (!showsOutlines) PutOutlines(part(Part::Outlines));
  FindSharedUnits();
  return std::move(order_);
}

}  // namespace

LinearOrder OrderLinearly(ObjectStore& store, WriteSettings const& settings, Edits& edits) {
  return Sorter(store, settings, edits).Run();
}

}  // namespace objects
