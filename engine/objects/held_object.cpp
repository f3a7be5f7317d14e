/*
 * Counts who keeps an object and destroys what nobody can reach. HoldObject and LetGoOfObject only
 * change counts, in `owners` for entries and in the cells for direct objects. SweepObjects does
 * the destroying: it follows references from the trailer, from changed objects that need no owner
 * and from counted ones, and removes the rest. LastingObject adds no count; it enters itself in
 * the `lasting` set of its store, and Rescue and KeepAsTheyAre use that set to give it a copy in
 * the temporary store instead.
 */
#include "engine/objects/held_object.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/works.h"
#include "engine/objects/caches.h"
#include "engine/objects/import.h"
#include "engine/objects/import_map.h"
#include "engine/objects/spare_objects.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"
#include "engine/objects/temporary_store.h"

using objects::DirectObjects;
using objects::Entry;
using objects::kDirect;
using objects::Node;
using objects::StreamNode;
using objects::SweepClock;
using objects::Value;

namespace {

// Then tests show who has forgotten to hold an object.
#ifdef __SANITIZE_ADDRESS__
constexpr bool kSweepsAlways = true;
#else
constexpr bool kSweepsAlways = false;
#endif

bool IsStream(Value value) {
  Node const* const node = value.AsNode();
  return node && node->kind == Node::Kind::Stream;
}

constexpr uint64_t kMuchData = 1 << 23;

uint64_t DataOf(Value value) {
  if (!IsStream(value)) return 0;
  StreamData const* const data = static_cast<StreamNode const*>(value.AsNode())->data;
  return data ? data->Size() : 0;
}

// ---- Owners ---------------------------------------------------------------------------------------------------------

// Whether an indirect object goes when nobody can reach it.
bool NeedsOwner(StoreBody const& body, EntryId id) {
  // Sweeps leave alone what was ever in a file. In a store that is not temporary, a new dictionary
  // stays too unless it is spare, while a new stream needs an owner or a reference.
  Entry const& entry = body.entries[id];
  return entry.isNew && entry.state == Entry::State::Changed &&
         (body.isTemporary || entry.isSpare || IsStream(entry.value));
}

// Where the owners of an object are counted.
struct Place {
  StoreBody* body = nullptr;  // null when it has gone with its store, or is a mere value
  uint32_t payload = 0;       // of its handles

  // Follows a forwarded direct object from handle to handle until it ends at an entry or at a
  // direct object that is not forwarded. `body` is cleared before each hop, so that a dead end
  // leaves null. A direct object that has gone still gives its store; its count is then 0 and
  // cannot change.
  explicit Place(QorObj object) {
    for (;;) {
      if (objects::KindOf(object) != objects::HandleKind::Object || !objects::StoreOf(object)) return;
      body = StoreBody::Find(objects::StoreOf(object));
      payload = objects::PayloadOf(object);
      if (!body || !(payload & kDirect)) return;
      object = body->direct.Find(payload & ~kDirect).elsewhere;
      if (!object) return;
      body = nullptr;
    }
  }

  bool IsDirect() const { return payload & kDirect; }
  uint32_t Id() const { return payload & ~kDirect; }
  bool NeedsOwner() const {
    return body && (IsDirect() || (payload < body->entries.Count() && ::NeedsOwner(*body, payload)));
  }
};

// ---- The others -----------------------------------------------------------------------------------------------------

class Sweep {
 public:
  explicit Sweep(StoreBody& body) : body_(body), isReached_(body.entries.Count()) {}

  void Run() {
    Follow(body_.entries[0].value);  // the trailer
    for (EntryId id = 1; id < body_.entries.Count(); id++) {
      bool const isChanged = body_.entries[id].state == Entry::State::Changed;
      if (isChanged && !NeedsOwner(body_, id)) Follow(body_.entries[id].value);
    }
    for (auto const& [id, count] : body_.owners) Reach(id);
    body_.direct.ForEach([this](Node const* node) {
      // A held part of a container keeps the whole container, and all that it refers to.
      if (body_.direct.OwnersOf(node->id)) Reach(RootOf(node));
    });
    // The list stands in for recursion, so that a long chain of objects cannot exhaust the call
    // stack.
    while (!waiting_.empty()) {
      EntryId const id = waiting_.back();
      waiting_.pop_back();
      Follow(body_.entries[id].value);
    }
    DestroyOthers();
  }

 private:
  static Node const* RootOf(Node const* node) {
    while (node->parent) node = node->parent;
    return node;
  }

  void Reach(EntryId id) {
    if (id >= isReached_.size() || isReached_[id]) return;
    isReached_[id] = true;
    // All others were followed already, or are as their file has them, which knows nothing new.
    if (NeedsOwner(body_, id)) waiting_.push_back(id);
  }

  void Reach(Node const* root) {
    if (root->isRoot) return Reach(root->id);
    // Several held parts may share one root, which is followed just once.
    if (reachedNodes_.insert(root).second) Follow(Value(const_cast<Node*>(root)));
  }

  void Follow(Value value) {
    objects::ForEachReference(value, [this](EntryId id) { Reach(id); });
  }

  void DestroyOthers() {
    uint64_t left = 0;
    for (EntryId id = 1; id < body_.entries.Count(); id++) {
      if (!NeedsOwner(body_, id)) continue;
      if (isReached_[id]) {
        left += SweepClock::CostOf(body_.entries[id].value) + DataOf(body_.entries[id].value);
      } else {
        body_.Forget(id);
      }
    }
    body_.direct.ForEach([&](Node* node) {
      left += SweepClock::kObjectCost;
      if (!node->parent && !node->isRoot && !reachedNodes_.count(node)) body_.Destroy(Value(node));
    });
    body_.changes.Drop([this](EntryId id) { return IsForgotten(id); });
    body_.knownLength = {};
    body_.sweeps.Restart(left + body_.entries.Count() * sizeof(Entry));
  }

  // Nobody can tell that they have gone, so that this is no change of the document.
  bool IsForgotten(EntryId id) const {
    Entry const& entry = body_.entries[id];
    return entry.isNew && entry.state == Entry::State::Gone && !entry.isListed;
  }

  StoreBody& body_;
  std::vector<bool> isReached_;
  std::unordered_set<Node const*> reachedNodes_;  // that lie in no container
  std::vector<EntryId> waiting_;                  // were reached, but not followed yet
};

}  // namespace

// Each one puts back the setting that it found, so they can be nested: when an inner one ends, the
// outer one still has spares made. They have to end in reverse order.
SpareObjects::SpareObjects(ObjectStore& store)
    : body_(store.Inside()), before_(std::exchange(body_.makesSpares, true)) {}
SpareObjects::~SpareObjects() { body_.makesSpares = before_; }

// Remembers whether the hold was counted. LetGoOfObject does not ask again whether the object
// needs an owner, so an uncounted one that let go could take away the count of another holder.
HeldObject::HeldObject(QorObj object) : object_(object), isCounted_(HoldObject(object)) {}

HeldObject::~HeldObject() {
  if (isCounted_) LetGoOfObject(object_);
}

LastingObject::LastingObject(QorObj object) : object_(object) { Join(); }
LastingObject::~LastingObject() { Leave(); }

LastingObject& LastingObject::operator=(LastingObject const& other) {
  Leave();
  object_ = other.object_;
  Join();
  return *this;
}

void LastingObject::Join() {
  bool const isInHandle = objects::KindOf(object_) != objects::HandleKind::Object;  // as names are, which go as well
  StoreBody* const body = isInHandle ? StoreBody::Find(objects::StoreOf(object_)) : Place(object_).body;
  // Leave uses this number and not the handle, which may have been forwarded to another store by
  // then.
  store_ = body ? body->number : 0;
  if (body) body->lasting.insert(this);
}

void LastingObject::Leave() {
  if (StoreBody* const body = store_ ? StoreBody::Find(store_) : nullptr) body->lasting.erase(this);
}

namespace {

std::vector<void (*)()>& Caches() {
  // Made at the first call, so that AddCache also works while static variables of other files are
  // still being initialized, in whatever order that happens.
  static std::vector<void (*)()> caches;
  return caches;
}

}  // namespace

bool AddCache(void (*letGo)()) {
  Caches().push_back(letGo);
  return true;
}

bool LastingObject::AnyIn(ObjectStore& store) { return !store.Inside().lasting.empty(); }

void LastingObject::Rescue(ObjectStore& store, FileStamp const* stamp, std::function<void()> const& lastStep) {
  StoreBody& body = store.Inside();
  for (auto const letGo : Caches()) letGo();
  if (stamp) body.leftFile = objects::LeftFile::Keep(body.file, *stamp);
  std::unordered_map<uint64_t, QorObj> copies;
  // The key is the handle, so that holders of one object share one copy and stay equal.
  for (LastingObject const* const lasting : body.lasting) copies[lasting->Get().value];
  for (auto& [object, copy] : copies) {
    Works([&, object = object, &copy = copy] { copy = Import(store, TemporaryStore()).Bring({{object}}); });
  }
  if (copies.empty() || !Works(lastStep)) return;
  // Join inserts into a `lasting` set again, which may be this very one for holders without a
  // copy. So the loop runs over what was taken out of it.
  for (LastingObject* const lasting : std::exchange(body.lasting, {})) {
    // A handle of what is gone is not that of nothing.
    if (QorObj const copy = copies[lasting->Get().value]) lasting->object_ = copy;
    lasting->Join();
  }
}

bool LastingObject::KeepAsTheyAre(std::vector<QorObj> const& objects) {
  if (objects.empty()) return false;
  // The first object names the store for all of them. That store has to be alive, and holders in
  // other stores are not looked at.
  StoreBody &body = *Place(objects[0]).body, &heir = TemporaryStore().Inside();
  std::unordered_map<uint64_t, QorObj> copies;
  for (QorObj const object : objects) copies[object.value];
  std::vector<std::pair<LastingObject*, QorObj>> holders;
  for (LastingObject* const lasting : body.lasting) {
    auto const found = copies.find(lasting->Get().value);
    if (found == copies.end()) continue;
    auto& [object, copy] = *found;
    if (!copy && !Works([&, &copy = copy] { copy = Import(body, heir).Bring(lasting->Get()); })) continue;
    if (copy) holders.emplace_back(lasting, copy);
  }
  // Handles are replaced only now, since assigning erases the holder from the set that the loop
  // above walks.
  for (auto const& [lasting, copy] : holders) {
    // This has to come before the assignment, after which Get no longer names the original.
    heir.imports[body.number]->originals[objects::Locate(copy).entry] = objects::Locate(lasting->Get()).entry;
    *lasting = copy;
  }
  return !holders.empty();
}

bool HoldObject(QorObj object) {
  Place const place(object);
  if (!place.NeedsOwner()) return false;
  if (place.IsDirect()) {
    place.body->direct.AddOwners(place.Id(), 1);
  } else {
    place.body->owners[place.Id()]++;
  }
  return true;
}

uint32_t HoldersOf(QorObj object) {
  Place const place(object);
  return place.body && place.IsDirect() ? place.body->direct.OwnersOf(place.Id()) : 0;
}

void LetGoOfObject(QorObj object) {
  Place const place(object);
  if (!place.body) return;
  if (place.IsDirect()) return place.body->direct.RemoveOwner(place.Id());
  auto const found = place.body->owners.find(place.Id());
  if (found == place.body->owners.end() || --found->second) return;
  // An id must not stay with a count of 0: Sweep takes each key of `owners` as held without
  // looking at the count.
  place.body->owners.erase(found);
  // The next large picture needs its place.
  if (place.body->isTemporary && DataOf(place.body->entries[place.Id()].value) > kMuchData) place.body->sweeps.Ring();
}

// What is neither held nor reachable may be gone after this call, so a caller has to hold what it
// still needs.
void SweepObjects() {
  if (!SweepClock::isAnyDue && !kSweepsAlways) return;
  SweepClock::isAnyDue = false;
  for (StoreBody* const body : StoreBody::AllOfThread()) {
    if (!body->sweeps.IsDue() && !kSweepsAlways) continue;
    if (body->isTemporary && body->beforeSweeping) body->beforeSweeping();
    Sweep(*body).Run();
  }
  RenewTemporaryStore();
}
