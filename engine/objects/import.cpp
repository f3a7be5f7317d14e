/*
 * Copies values between two stores: CopyValue rebuilds arrays, dictionaries and streams at once,
 * but a reference to a new object only gets an empty entry in the target, and CopyPending fills it
 * later, so cycles end. State holds what one Import needs, while the ImportMap in the target's
 * list, found by the source's number, remembers pairs of original and copy for later imports.
 * Prepare first reads the change logs of both stores and drops outdated pairs with all that lead
 * to them. Do puts these steps in order and takes new entries back when one fails.
 */
#include "engine/objects/import.h"

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/damage.h"
#include "engine/objects/import_map.h"
#include "engine/objects/overwritten.h"
#include "engine/objects/shared_streams.h"
#include "engine/objects/stand_in.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"

using objects::ArrayNode;
using objects::DictionaryNode;
using objects::Entry;
using objects::ImportMap;
using objects::Node;
using objects::StreamNode;
using objects::Value;

namespace {

// Null means that nobody is asked. CopyReference asks it for objects of a temporary source only.
StandIn standIn = nullptr;

}  // namespace

// Answers the one before, so that a caller can put it back.
StandIn SetStandIn(StandIn find) { return std::exchange(standIn, find); }

// Owns neither the stores nor the map. The map belongs to the target's list of imports and must
// stay there as long as this is in use.
struct Import::State {
  StoreBody& source;
  StoreBody& target;
  ImportMap& map;
  // Asked before everything else in CopyReference, so an entry here wins over the left out objects
  // and over earlier copies.
  std::unordered_map<EntryId, EntryId> mapped = {};  // kNoEntry: becomes null
  std::unordered_set<uint64_t> const* leftOut = nullptr;
  bool leavesAnnotations = false;
  // The key is the node itself, so an entry holds only while the source keeps that very node for
  // the dictionary.
  std::unordered_map<Node const*, std::unordered_set<Atom>> taken = {};  // of dictionaries that come in part
  std::unordered_map<EntryId, EntryId> parted = {};  // objects that have such, with their copies; kNoEntry: none yet
  // The comparison of mapped pages with those of the import before is made once, at the first
  // Prepare.
  bool isPrepared = false;

  struct Pending {
    EntryId from, to;
  };
  std::vector<Pending> pending = {};  // have their entry, but no value yet
  std::vector<Pending> made = {};     // by this call of Copy
  bool refersToPages = false;         // the object that is being copied
  // Goes to SharedStreams::MayHave as a hint at what a stream is used for. CopyPending resets it
  // for each object, since a root value stands under no key.
  Atom key = Atom::None;              // of the entry there
  // Of fonts and profiles among the pending.
  std::unordered_map<Node const*, objects::SharedStreams::Candidate> read = {};

  // ---- What can be used again ---------------------------------------------------------------------------------------

  void Prepare() {
    // Gathers source entries, whichever side has changed. With 5 copied to 12, a change to 12 in
    // the target is looked up in sources and puts 5 here; target objects that are no copies are
    // passed over.
    std::vector<EntryId> outdated;
    bool isKnown = source.changes.log.Read(map.sourceChanges, [&](EntryId id) { outdated.push_back(id); });
    isKnown &= target.changes.log.Read(map.targetChanges, [&](EntryId id) {
      auto const found = map.sources.find(id);
      if (found == map.sources.end()) return;
      outdated.push_back(found->second);
      map.sources.erase(found);
    });
    // When a log cannot tell all changes since the last position, any pair may be outdated, so all
    // of them go, and the index of users with them.
    if (!isKnown) {
      map.copies.clear();
      map.sources.clear();
      map.users.clear();
      map.knowsUsers = false;
    }
    // Copies listed in withPages carry the page references of the import that made them. They can
    // be shared only if neither that import nor this one maps anything, for then such references
    // are null in both.
    bool const pagesDiffer = !isPrepared && (map.hadMappedPages || !mapped.empty());
    map.hadMappedPages = !mapped.empty();
    isPrepared = true;
    if (pagesDiffer) {
      outdated.insert(outdated.end(), map.withPages.begin(), map.withPages.end());
      map.withPages.clear();
    }
    Forget(std::move(outdated));
  }

  // Forgets the copies of these objects, and of all that lead to them.
  void Forget(std::vector<EntryId> outdated) {
    // Sorts out what needs no walk: entries without a copy, and copies that no other copy refers
    // to, which are dropped right here. Entries in parted always take the long way, as others may
    // refer to their copies.
    auto const isDone = [this](EntryId id) {
      if (map.parted.count(id)) return false;
      return !map.copies.count(id) || (map.alone.erase(id) && map.copies.erase(id));
    };
    outdated.erase(std::remove_if(outdated.begin(), outdated.end(), isDone), outdated.end());
    if (outdated.empty()) return;
    Tolerance const tolerance(source, Damage::Accept);
    // The index of users costs a read of every copied object, so it is built when first needed.
    // From then on NoteCopy, Join and Know keep it up.
    if (!map.knowsUsers) {
      for (auto const& entry : map.copies) NoteUser(entry.first);
      map.knowsUsers = true;
    }
    // Goes from each object up to its users. If 7 refers to 9 and 9 has changed, 9 goes first and
    // then 7. An entry whose pair is gone already is skipped, which ends cycles and takes care of
    // duplicates.
    while (!outdated.empty()) {
      EntryId const id = outdated.back();
      outdated.pop_back();
      // The sum makes both erasures happen; a logical or would stop after the first that succeeds.
      if (!(map.copies.erase(id) + map.parted.erase(id))) continue;
      auto const users = map.users.find(id);
      if (users == map.users.end()) continue;
      // The index is not cleaned when an object drops a reference, so each user is read again
      // before its copy is given up.
      std::copy_if(users->second.begin(), users->second.end(), std::back_inserter(outdated),
                   [&](EntryId user) { return DoesRefer(user, id); });
      map.users.erase(users);
    }
  }

  // Comparing with the last user is enough to avoid repeats within one object, as its references
  // are noted in one go. Repeats from later calls may stay, since Forget skips them.
  void NoteUser(EntryId user) {
    objects::ForEachReference(source.Read(user), [&](EntryId id) {
      std::vector<EntryId>& users = map.users[id];
      if (users.empty() || users.back() != user) users.push_back(user);
    });
  }

  bool DoesRefer(EntryId user, EntryId to) {
    bool does = false;
    objects::ForEachReference(source.Read(user), [&](EntryId id) { does |= id == to; });
    return does;
  }

  // Adds what another list knows of the same source.
  void Join(ImportMap const& other) {
    // Pairs that this map has already win over those of the other. Only for the pairs really added
    // are withPages and alone taken over, since otherwise they would describe copies that this map
    // does not use.
    std::unordered_set<EntryId> added;
    for (auto const& [from, to] : other.copies) {
      if (!map.copies.emplace(from, to).second) continue;
      map.sources[to] = from;
      added.insert(from);
      if (map.knowsUsers) NoteUser(from);
    }
    auto const isAdded = [&added](EntryId id) { return added.count(id) != 0; };
    std::copy_if(other.withPages.begin(), other.withPages.end(), std::back_inserter(map.withPages), isAdded);
    std::copy_if(other.alone.begin(), other.alone.end(), std::inserter(map.alone, map.alone.end()), isAdded);
    map.parted.insert(other.parted.begin(), other.parted.end());
    map.hadMappedPages |= other.hadMappedPages;
  }

  // As another store finds it that reads the same file.
  static bool IsInFile(StoreBody& source, EntryId id) {
    // GoOn carries entry ids over to another store unchanged, so an entry counts only if its
    // number is the same as its id. The bound is checked before the entry is touched.
    source.entries.Ask(id);
    return id < source.entries.Count() && source.entries[id].IsFromFile() && source.entries[id].number == id;
  }

  // ---- Copying ------------------------------------------------------------------------------------------------------

  static bool IsAnnotation(StoreBody& body, Value value) {
    // Streams are no dictionaries here and so are out at once. A font has a Subtype too, but no
    // Rect, so both entries are asked for.
    Node* const node = value.AsNode();
    if (!node || node->kind != Node::Kind::Dictionary) return false;
    auto const& dictionary = static_cast<DictionaryNode&>(*node);
    Value const kind = body.Look(dictionary, Names::Subtype);  // unless it is a font or picture that is called so
    return kind.KindOf() == Value::Kind::Name && !body.Look(dictionary, Names::Rect).IsNull();
  }

  // The list holds handle values, not entry ids, so the handle is built from the store's number
  // and the entry.
  bool IsLeftOut(EntryId from) const {
    return leftOut && leftOut->count(objects::MakeHandle(objects::HandleKind::Object, source.number, from).value);
  }

  // The entry is null until CopyPending gets to it, but it is known from here on. If 3 and 4 refer
  // to each other, 3 becomes 20 and 4 becomes 21, and the reference back from 4 finds 20 instead
  // of starting again.
  EntryId AddCopy(EntryId from) {
    source.MissLost(from);
    EntryId const to = target.AddObject({});
    made.push_back({from, to});  // before others know of it, so that Undo makes them forget it
    pending.push_back({from, to});
    // A copy with parts only is kept in this import's own list, so later imports do not take it
    // for the whole object. The map just notes that there was one, for Forget to reach its users.
    if (auto const part = parted.find(from); part != parted.end()) {
      part->second = to;
      map.parted.insert(from);
    } else {
      map.copies[from] = to;
    }
    map.sources[to] = from;
    return to;
  }

  // An equal font or profile that came from elsewhere. One that stands for another object of the source stays that.
  EntryId FindEqual(EntryId from, Value value) {
    // Only streams that go from one lasting store to another are compared, and none that this
    // import must copy anew.
    Node* const node = value.AsNode();
    bool const areLasting = !source.isTemporary && !target.isTemporary;
    if (!areLasting || !node || node->kind != Node::Kind::Stream || parted.count(from)) return kNoEntry;
    auto const& stream = static_cast<StreamNode const&>(*node);
    if (!objects::SharedStreams::MayHave(source, stream, key)) return kNoEntry;
    if (source.missesLost) objects::MissOverwritten(source, stream);
    // Stays in the list if no equal one is found: then CopyValue takes the data from it and
    // CopyPending offers the new copy to others.
    auto& candidate = read[node] = objects::SharedStreams::Read(source, stream);
    // A target object is taken if it is the current copy of some source object. With 30 noted for
    // 7, it is free only if 7 has no copy now or another one, such as 41.
    auto const isFree = [this](EntryId copy) {
      auto const original = map.sources.find(copy);
      auto const known = original == map.sources.end() ? map.copies.end() : map.copies.find(original->second);
      return known == map.copies.end() || known->second != copy;
    };
    EntryId const same = target.shared->Find(target, source, stream, candidate, isFree);
    if (same == kNoEntry) return same;
    // The object found was in the target before, so it is not among those made, and Undo leaves it
    // there.
    read.erase(node);
    map.copies[from] = same;
    map.sources[same] = from;
    NoteCopy(from, same);
    return same;
  }

  // What the temporary store has from the target; null: nothing.
  ImportMap const* WhatCame() const {
    // Looks at the opposite direction: the list that the temporary store keeps of what it has
    // copied from this target.
    auto const came = source.isTemporary ? source.imports.find(target.number) : source.imports.end();
    return came == source.imports.end() ? nullptr : came->second.get();
  }

  // The target's own layer, of which the temporary store has a copy: another one would show what this one hides.
  EntryId OwnLayer(ImportMap const& came, EntryId from) {
    // The type is read again, because the object in the target may have become something else
    // since the copy was made.
    auto const layer = came.layers.find(from);
    bool const isThere = layer != came.layers.end() && target.HasType(target.Read(layer->second), Names::OCG);
    return isThere ? layer->second : kNoEntry;
  }

  // The target's own font, of which the temporary store has a copy that is still equal: each new text would bring a
  // whole font again.
  EntryId OwnFont(EntryId from) {
    // Sets up the import that once brought the font here, with the roles of the stores swapped.
    // Its Prepare drops the pair if either side has changed, so a pair that is left means that
    // both are still equal. WhatCame must have found that list before.
    State back{target, source, *source.imports[target.number]};
    auto const own = back.map.sources.find(from);
    if (own == back.map.sources.end() || !target.HasType(target.Read(own->second), Names::Font)) return kNoEntry;
    // Copied out first, since Prepare may erase the entry that the iterator points to.
    EntryId const font = own->second;
    back.Prepare();
    auto const copy = back.map.copies.find(font);
    return copy != back.map.copies.end() && copy->second == from ? font : kNoEntry;
  }

  Value CopyReference(EntryId from) {
    // From now on something refers to the copy, so Forget must follow its users too.
    map.alone.erase(from);
    if (auto const found = mapped.find(from); found != mapped.end()) {
      refersToPages = true;
      return found->second == kNoEntry ? Value() : Value::Reference(found->second);
    }
    if (IsLeftOut(from)) {
      refersToPages = true;
      return {};
    }
    // Marked but without a copy yet, the object passes by the remembered copies, as these may hold
    // the whole of it.
    auto const part = parted.find(from);
    if (part != parted.end()) {
      if (part->second != kNoEntry) return Value::Reference(part->second);
    } else if (auto const found = map.copies.find(from); found != map.copies.end()) {
      return Value::Reference(found->second);
    }
    if (source.isTemporary && standIn) {
      QorObj const there = standIn(source.HandOut(from), target.Handle());
      if (there) return Value::Reference(objects::Locate(there).entry);
    }
    // What came from the target goes back to its original instead of being doubled. If that
    // original is null by now, the reference becomes null as well.
    if (ImportMap const* const came = WhatCame()) {
      if (auto const own = came->originals.find(from); own != came->originals.end()) {
        return target.Read(own->second).IsNull() ? Value() : Value::Reference(own->second);
      }
      if (EntryId const own = OwnLayer(*came, from); own != kNoEntry) return Value::Reference(own);
      if (EntryId const own = OwnFont(from); own != kNoEntry) return Value::Reference(own);
    }
    Value const value = source.Read(from);
    if (value.IsNull()) return {};
    // A page leads to its parent and so to the whole page tree. Noting the reference lets a later
    // import that maps pages make this copy anew.
    if (source.IsPage(value) || (leavesAnnotations && IsAnnotation(source, value))) {
      refersToPages = true;
      return {};
    }
    EntryId const same = FindEqual(from, value);
    return Value::Reference(same != kNoEntry ? same : AddCopy(from));
  }

  // Recursion goes only through direct values, because references come back at once. So its depth
  // is that of one object, however long the chain of objects is.
  Value CopyValue(Value value) {
    if (value.KindOf() == Value::Kind::Reference) return CopyReference(value.AsReference());
    Node* const node = value.AsNode();
    if (!node || !node->height) {  // no container
      return source.CopyTo(target, value);
    }
    if (node->kind == Node::Kind::Array) {
      auto const& array = static_cast<ArrayNode const&>(*node);
      ArrayNode* const copy = target.nodes.NewArray(array.size);
      // Items that become null are kept, so that the others stay at their index.
      for (uint32_t i = 0; i < array.size; i++) {
        Value const item = CopyValue(array.items[i]);
        target.nodes.Insert(*copy, i, item);
        StoreBody::Adopt(*copy, item);
      }
      return Value(copy);
    }
    if (node->kind == Node::Kind::Dictionary) {
      auto const& dictionary = static_cast<DictionaryNode const&>(*node);
      auto const only = taken.find(node);
      bool const isOfStream = node->parent && node->parent->kind == Node::Kind::Stream;
      // Removed entries still have their slot, with None as key, and do not count. Entries dropped
      // below can leave the copy with fewer than this.
      size_t const size = only == taken.end() ? dictionary.size - dictionary.removed : only->second.size();
      DictionaryNode* const copy = target.nodes.NewDictionary(uint32_t(size));
      for (uint32_t i = 0; i < dictionary.size; i++) {
        Atom const key = dictionary.Keys()[i];
        if (key == Atom::None || (only != taken.end() && !only->second.count(key))) continue;
        // Numbers among the tags of the source, which may be those of other content here.
        if (isOfStream && (key == Names::StructParent || key == Names::StructParents)) continue;
        this->key = key;
        Value const item = CopyValue(dictionary.values[i]);
        // A null entry means the same as none, so a key whose reference was left out disappears
        // altogether.
        if (item.IsNull()) continue;
        target.nodes.Add(*copy, target.TakeIn(key), item);
        StoreBody::Adopt(*copy, item);
      }
      return Value(copy);
    }
    auto const& stream = static_cast<StreamNode const&>(*node);
    // FindEqual may have read this stream already. Then its data are used again and the check for
    // overwritten data is not repeated.
    auto const known = read.find(node);
    if (known == read.end() && source.missesLost) objects::MissOverwritten(source, stream);
    StreamNode* const copy =
        target.nodes.NewStream(static_cast<DictionaryNode*>(CopyValue(Value(stream.dictionary)).AsNode()));
    objects::SetData(target, *copy, known == read.end() ? objects::HoldStored(source, stream) : known->second.data);
    return Value(copy);
  }

  // Works from the end of the list, while CopyValue may add to it, until nothing is left. Both
  // fields that describe the current object are reset for each one.
  void CopyPending() {
    while (!pending.empty()) {
      Pending const next = pending.back();
      pending.pop_back();
      refersToPages = false;
      key = Atom::None;
      Value const original = source.Read(next.from);
      // Remembers where a layer in the temporary store came from, for OwnLayer and OriginalLayer.
      if (target.isTemporary && source.HasType(original, Names::OCG)) map.layers[next.to] = next.from;
      Value const copy = CopyValue(original);
      target.SetValue(next.to, copy);
      if (refersToPages) map.withPages.push_back(next.from);
      // Offered to later imports only now that the entry has its value.
      if (auto const stream = read.find(original.AsNode()); stream != read.end()) {
        target.shared->Add(stream->second, next.to);
        read.erase(stream);
      }
    }
    // Comes after all values are set. The list is cleared last, so that a failure in between still
    // lets Undo find every new entry.
    for (Pending const& entry : made) NoteCopy(entry.from, entry.to);
    made.clear();
  }

  // Objects that another reading of the file would not find the same are listed for GoOn. Both
  // ends are marked as watched, since Prepare depends on the logs to hear of changes.
  void NoteCopy(EntryId from, EntryId to) {
    if (!IsInFile(source, from)) map.changed.push_back(from);
    source.entries[from].isWatched = true;
    target.entries[to].isWatched = true;
    if (map.knowsUsers && map.copies.count(from)) NoteUser(from);
  }

  // Makes copies with all that they refer to, or none.
  template <class Action>
  QorObj Do(Action action) {
    // Damage in the source is accepted for the whole copy. Prepare stands outside the try, as
    // there is nothing to take back yet.
    Tolerance const tolerance(source, Damage::Accept);
    Prepare();
    try {
      QorObj const copy = action();
      CopyPending();
      return copy;
    } catch (...) {
      Undo();
      throw;
    }
  }

  // Entries are destroyed only after the pairs are gone. An object to be copied anew goes back to
  // the state without a copy, so that the next try makes one.
  void Undo() {
    pending.clear();
    read.clear();
    for (Pending const& entry : made) {
      parted.count(entry.from) ? void(parted[entry.from] = kNoEntry) : void(map.copies.erase(entry.from));
      Destroy(target.HandOut(entry.to));
    }
    made.clear();
  }
};

namespace {

// Stores that are gone cannot be copied from again, but the last files may be opened once more.
void ForgetClosed(StoreBody& target) {
  std::vector<uint32_t> closed;
  for (auto const& [number, map] : target.imports) {
    if (!StoreBody::Find(number)) closed.push_back(number);
  }
  // The highest numbers are kept. With 1 to 10 closed, a lasting target drops 1 and 2; the
  // temporary store drops all ten.
  size_t const kept = target.isTemporary ? 0 : 8;
  if (closed.size() <= kept) return;
  std::sort(closed.begin(), closed.end());
  closed.resize(closed.size() - kept);
  for (uint32_t const number : closed) target.imports.erase(number);
}

}  // namespace

// The hook of the source runs before anything is looked up. The map is made at the first import
// from this source and found again by later ones.
Import::Import(StoreBody& source, StoreBody& target) {
  if (source.beforeCopying) source.beforeCopying();
  ForgetClosed(target);
  std::unique_ptr<ImportMap>& map = target.imports[source.number];
  if (!map) map = std::make_unique<ImportMap>();
  if (!target.shared) target.shared = std::make_unique<objects::SharedStreams>();
  state_.reset(new State{source, target, *map});
}

Import::Import(ObjectStore& source, ObjectStore& target) : Import(source.Inside(), target.Inside()) {}

// Stands here because State must be complete where it is deleted.
Import::~Import() = default;

// The number of the old store is taken from its handle. Without a list under that number there is
// nothing to carry over.
void Import::GoOn(QorDoc old, ObjectStore& again, ObjectStore& into) {
  StoreBody &source = again.Inside(), &target = into.Inside();
  auto const known = target.imports.find(static_cast<uint32_t>(old.value));
  if (known == target.imports.end()) return;
  // Works on a copy of the list, since the old store may still be open and go on using its own.
  auto map = std::make_unique<ImportMap>(*known->second);
  map->users.clear();
  map->knowsUsers = false;
  // The new store has its own log, in which the old position means nothing, so reading starts at
  // its present end. The index of users is dropped above for a like reason: it describes the other
  // store's objects.
  map->sourceChanges = source.changes.log.End();
  std::vector<EntryId> changed = std::exchange(map->changed, {});
  // An entry that is the same in the file keeps its copy, one that exists but differs is forgotten
  // below with its users, and one beyond the end is erased at once.
  for (auto copy = map->copies.begin(); copy != map->copies.end();) {
    EntryId const from = copy->first;
    if (State::IsInFile(source, from)) {
      source.entries[from].isWatched = true;
    } else if (from < source.entries.Count()) {
      changed.push_back(from);
    } else {  // somebody had added it to the other store: there is nothing to read here
      copy = map->copies.erase(copy);
      continue;
    }
    ++copy;
  }
  State state{source, target, *map};
  state.Forget(std::move(changed));
  // The other store may be copied from again: what does not hold here is known there.
  bool const areSame = map->copies.size() == known->second->copies.size();
  if (areSame || !StoreBody::Find(known->first)) target.imports.erase(known);
  // The new store may have been copied from already. Changes in the target are worked into the
  // carried list first, so that only pairs that still hold are joined to the existing one.
  if (auto const own = target.imports.find(source.number); own != target.imports.end()) {
    state.Prepare();
    State{source, target, *own->second}.Join(*map);
  } else {
    target.imports[source.number] = std::move(map);
  }
}

// A null target is stored as kNoEntry, which turns the references into null. A direct source is
// refused, because no reference can lead to it.
void Import::Map(QorObj source, QorObj target) {
  objects::Place const from = objects::Locate(source), to = objects::Locate(target);
  bool const isGood = from.body == &state_->source && from.entry != kNoEntry && (!target || to.body == &state_->target);
  if (!isGood) Fail(EngineError::BadArgument);
  state_->source.MissLost(from.entry);
  state_->mapped[from.entry] = to.entry;
}

void Import::LeaveOut(std::unordered_set<uint64_t> const& objects) { state_->leftOut = &objects; }

void Import::LeaveOutAnnotations() { state_->leavesAnnotations = true; }

bool Import::TakeOnly(QorObj dictionary, std::unordered_set<Atom> keys) {
  objects::Found const found = objects::Resolve(dictionary);
  DictionaryNode const* const whole = found.Dictionary();
  if (!whole || found.body != &state_->source) Fail(EngineError::BadArgument);
  // Only the numbers are compared, so the keys must all be in the dictionary. For five entries and
  // five keys nothing stays behind, and the ordinary shared copy will do.
  if (keys.size() == whole->size - whole->removed) return false;
  state_->taken[whole] = std::move(keys);
  TakeAnew(dictionary);
  return true;
}

// Climbs from the container to the root of the indirect object it lies in. A direct object that
// belongs to none is passed over, and a copy already made for this import is kept.
void Import::TakeAnew(QorObj container) {
  Node const* node = objects::Resolve(container).value.AsNode();
  while (node && node->parent) node = node->parent;
  if (node && node->isRoot) state_->parted.emplace(node->id, kNoEntry);
}

QorObj Import::Copy(QorObj object, Indirect indirect) {
  objects::Found const found = objects::Resolve(object);
  if (found.value.IsNull()) return {};
  if (found.body != &state_->source) Fail(EngineError::BadArgument);
  State& state = *state_;
  return state.Do([&] {
    // A stream is always indirect, even if the caller asks for a direct object.
    bool const isIndirect = indirect == Indirect::Yes || found.Stream();
    if (found.entry != kNoEntry && isIndirect) {
      // What leads back to the object shall lead to this copy, not to an earlier one.
      state.Forget({found.entry});
      // Nothing refers to the new copy yet, so Forget can drop it without looking for users. The
      // first reference through CopyReference ends that.
      state.map.alone.insert(found.entry);
      return state.target.HandOut(state.AddCopy(found.entry));
    }
    // Also serves an indirect object that is wanted as a direct one, such as an array of
    // annotations: its value is copied without an entry being noted for it.
    Value copy = state.CopyValue(found.value);
    return isIndirect ? state.target.HandOut(state.target.AddObject(copy)) : state.target.HandOut(copy);
  });
}

// An indirect object goes through CopyReference and so follows the rules for references: a page
// that was not mapped gives null, for instance.
QorObj Import::Bring(QorObj object) {
  objects::Found const found = objects::Resolve(object);
  if (found.value.IsNull()) return {};
  if (found.body != &state_->source) Fail(EngineError::BadArgument);
  State& state = *state_;
  return state.Do([&] {
    Value copy = found.entry != kNoEntry ? state.CopyReference(found.entry) : state.CopyValue(found.value);
    if (copy.KindOf() == Value::Kind::Reference) return state.target.HandOut(copy.AsReference());
    return copy.IsNull() ? QorObj() : state.target.HandOut(copy);
  });
}

void Import::Know(QorObj source, QorObj target) {
  objects::Place const from = objects::Locate(source), to = objects::Locate(target);
  State& state = *state_;
  if (from.body != &state.source || to.body != &state.target || from.entry == kNoEntry || to.entry == kNoEntry) {
    Fail(EngineError::BadArgument);
  }
  // Reads the logs up to now before the pair is noted; otherwise older changes to either object
  // would make the next Prepare drop it again.
  state.Prepare();
  state.map.copies[from.entry] = to.entry;
  state.map.sources[to.entry] = from.entry;
  if (state.map.knowsUsers) state.NoteUser(from.entry);
  state.source.entries[from.entry].isWatched = state.target.entries[to.entry].isWatched = true;
}

// Copies nothing. A direct object or one of another store gives null here, where Bring would fail
// or copy.
QorObj Import::Find(QorObj object) {
  objects::Place const from = objects::Locate(object);
  if (from.body != &state_->source || from.entry == kNoEntry) return {};
  State& state = *state_;
  state.Prepare();
  if (auto const found = state.mapped.find(from.entry); found != state.mapped.end()) {
    return found->second == kNoEntry ? QorObj() : state.target.HandOut(found->second);
  }
  if (auto const found = state.map.copies.find(from.entry); found != state.map.copies.end()) {
    return state.target.HandOut(found->second);
  }
  ImportMap const* const came = state.WhatCame();
  if (!came || !came->originals.count(from.entry)) return {};
  return state.target.HandOut(came->originals.at(from.entry));
}

QorObj OriginalLayer(QorObj layer) {
  objects::Place const place = objects::Locate(layer);
  if (!place.body || !place.body->isTemporary) return layer;
  // The layer may have come from any of several documents, so all lists are searched. Those of
  // closed stores are passed over, as are originals that are no layers any more.
  for (auto const& [number, map] : place.body->imports) {
    auto const found = map->layers.find(place.entry);
    StoreBody* const source = found == map->layers.end() ? nullptr : StoreBody::Find(number);
    if (source && source->HasType(source->Read(found->second), Names::OCG)) return source->HandOut(found->second);
  }
  return layer;
}

QorObj BringInto(QorDoc store, QorObj object) {
  if (!IsIndirect(object) || GetStore(object) == store) return object;
  ObjectStore* const target = ObjectStore::Find(store);
  if (!target) Fail(EngineError::NoObjectStore);
  // The import itself is gone after this line, but its list stays with the target, so the next
  // call for the same unchanged object finds the same copy.
  return Import(*ObjectStore::Find(GetStore(object)), *target).Bring(object);
}
