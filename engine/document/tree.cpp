/*
 * Reads and changes the sorted trees of a PDF, whose keys are strings or integers; Traits holds
 * what differs between the two. Search goes down by the limits of the nodes and is right only for
 * a sound tree, while Walk reads all nodes and copes with damaged ones. CheckedTrees remembers for
 * each root whether the tree is sound, and looks again when its watch reports a change. Put and
 * Remove follow one order: Check, Mend, Search, the change itself, then the limits from the leaf
 * upwards. Accept comes last, so that their own changes do not count as foreign ones.
 */
#include "engine/document/tree.h"

#include <algorithm>
#include <string>
#include <type_traits>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/objects/arrays.h"
#include "engine/objects/damage.h"
#include "engine/objects/held_object.h"
#include "engine/objects/watch.h"

namespace {

constexpr int32_t kMostInNode = 64;  // keys or kids
// Bounds the recursion of Visit and the path of Search. Search does not remember the nodes it has
// seen and would go round a loop for ever.
constexpr int kMostLevels = 100;

template <class Key>
struct Traits;

template <>
struct Traits<std::string_view> {
  static Atom Pairs() { return Names::Names; }
  static bool IsKey(QorObj object) { return TypeOf(object) == ObjectType::String; }
  static std::string_view Read(QorObj object) { return GetString(object); }
  static QorObj Copy(QorDoc store, QorObj key) {
    QorObj const copy = NewString(store, GetString(key));
    if (IsHex(key)) SetHex(copy, true);
    return copy;
  }
};

template <>
struct Traits<int32_t> {
  static Atom Pairs() { return Names::Nums; }
  static bool IsKey(QorObj object) { return TypeOf(object) == ObjectType::Integer; }
  static int32_t Read(QorObj object) { return GetInteger(object); }
  static QorObj Copy(QorDoc store, QorObj key) { return NewInteger(store, GetInteger(key)); }
};

// The first of `count` places for which `isReached` is true, or `count`.
template <class IsReached>
int32_t Bisect(int32_t count, IsReached isReached) {
  // `isReached` must stay true once it is true. With 5 places, reached from place 3 on, it asks 2,
  // 4 and 3 and answers 3. No places give 0.
  int32_t low = 0;
  while (low < count) {
    int32_t const middle = low + (count - low) / 2;
    if (isReached(middle)) {
      count = middle;
    } else {
      low = middle + 1;
    }
  }
  return low;
}

bool HasKids(QorObj node) { return CountItems(GetEntry(node, Names::Kids)) > 0; }

// Where a key or a value is missing, the pairs behind it are still there.
template <class Key>
bool IsPair(QorObj pairs, int32_t i) {
  using Kind = Traits<Key>;
  // In a number tree, [1 2 (a)] has a key 1 without a value: 2 could be that value, but then (a)
  // would stand where a key belongs. In [1 5 2 (a)] the 5 is a value, since a key follows it.
  bool const lacksValue =
      Kind::IsKey(GetItem(pairs, i + 1)) && i + 2 < CountItems(pairs) && !Kind::IsKey(GetItem(pairs, i + 2));
  return Kind::IsKey(GetItem(pairs, i)) && !lacksValue;
}

// An entry together with its place, which Mend needs to take the value out of the old node and to
// fill the gap again.
template <class Key>
struct PlacedEntry : KeyTree<Key>::Entry {
  QorObj pairs;  // in which the value lies
  int32_t index;
};

// Reads a whole tree.
template <class Key>
struct Walk {
  using Kind = Traits<Key>;
  using Entry = PlacedEntry<Key>;

  std::vector<Entry> entries = {};       // sorted, each key once
  std::vector<HeldObject> newKeys = {};  // of some of them
  bool isSound = true;                   // Search finds all there is
  bool isLooping = false;

  Walk(Document& document, QorObj root, ObjectWatch* watch = nullptr) : watch_(watch) {
    Tolerance const tolerance(document.Store(), Damage::Accept);
    Visit(root, 0);
    auto const isBefore = [](Entry const& a, Entry const& b) { return Kind::Read(a.key) < Kind::Read(b.key); };
    auto const isNotBefore = [&](Entry const& a, Entry const& b) { return !isBefore(a, b); };
    // Finds neighbours that are equal or in the wrong order. Without such a pair the entries are
    // sorted and each key is there once, so nothing is left to do.
    if (std::adjacent_find(entries.begin(), entries.end(), isNotBefore) == entries.end()) return;
    isSound = false;
    // Of equal keys the first one counts.
    std::stable_sort(entries.begin(), entries.end(), isBefore);
    if constexpr (std::is_same_v<Key, std::string_view>) {
      GiveOwnNames();
      // New names may belong elsewhere: "a (2)" made from a second "a" has to go behind an "a (1)"
      // that was there.
      std::stable_sort(entries.begin(), entries.end(), isBefore);
    }
    // In sorted entries, "not before" between neighbours means equal. For strings these are now
    // only repetitions of the same key with the same value.
    entries.erase(std::unique(entries.begin(), entries.end(), isNotBefore), entries.end());
  }

 private:
  // Others of the same name are not lost, since each may be a file: they get numbers.
  void GiveOwnNames() {
    std::unordered_set<std::string> taken;
    // All names are gathered first, so that a made name cannot meet one that comes later.
    for (Entry const& entry : entries) taken.emplace(Kind::Read(entry.key));
    std::unordered_set<uint64_t> values;
    std::string name;
    int number = 0;
    for (size_t i = 0; i < entries.size(); i++) {
      Entry& entry = entries[i];
      bool const isFirst = !i || Kind::Read(entry.key) != name;
      if (isFirst) {
        name = Kind::Read(entry.key);
        number = 1;
        values.clear();
      }
      // The value of the first entry is noted, too, because the insertion runs before isFirst is
      // asked. With "a" for X, X and Y, the second keeps its name and is dropped as a repetition,
      // and the third becomes "a (2)".
      if (!values.insert(entry.value.value).second || isFirst) continue;
      std::string ownName;
      do {
        // The name is decoded and encoded again as a whole, since a number simply put behind it
        // would be wrong for a name in UTF-16.
        ownName = EncodeTextString(DecodeTextString(name) + u" (" + Utf8ToUtf16(std::to_string(++number)) + u")");
      } while (!taken.insert(ownName).second);
      bool const isHex = IsHex(entry.key);
      // The new key lies in no tree yet, so newKeys holds it as long as the entries refer to it.
      entry.key = newKeys.emplace_back(NewString({}, ownName));
      if (isHex) SetHex(entry.key, true);
    }
  }

  void Visit(QorObj node, int level) {
    if (!IsDictionary(node)) {
      isSound = false;
      return;
    }
    // A node that is reached a second time counts as a loop, even when two parents merely share
    // it. Its entries are read once.
    if (level > kMostLevels || !visited_.insert(node.value).second) {
      isSound = false;
      isLooping = true;
      return;
    }
    size_t const first = entries.size();
    QorObj const kids = GetEntry(node, Names::Kids), pairs = GetEntry(node, Kind::Pairs());
    if (watch_) {
      // The arrays are watched along with the node, since a change of a pair or a kid may happen
      // in them alone.
      for (QorObj const object : {node, kids, pairs}) watch_->Add(object);
    }
    int32_t const kidCount = CountItems(kids), pairCount = CountItems(pairs);
    for (int32_t i = 0; i < kidCount; i++) Visit(GetItem(kids, i), level + 1);
    for (int32_t i = 0; i + 1 < pairCount;) {
      if (IsPair<Key>(pairs, i)) {
        entries.push_back({{GetItem(pairs, i), GetItem(pairs, i + 1)}, pairs, i + 1});
        i += 2;
      } else {
        isSound = false;
        // Goes on by one item instead of two, so that the pairs behind a missing key or value are
        // found again.
        i++;
      }
    }
    if (pairCount % 2 || (kidCount && pairCount)) isSound = false;
    // The root needs no limits. Once something is wrong, further checks would tell nothing new.
    if (!level || !isSound) return;
    QorObj const limits = GetEntry(node, Names::Limits);
    // Search relies on the limits, so they must name exactly the first and last key found below
    // this node. A node without entries has none to name and makes the tree unsound.
    isSound = entries.size() > first && Kind::Read(GetItem(limits, 0)) == Kind::Read(entries[first].key) &&
              Kind::Read(GetItem(limits, 1)) == Kind::Read(entries.back().key);
  }

  ObjectWatch* const watch_;
  std::unordered_set<uint64_t> visited_;
};

// A place in a node: of a kid, or of a pair.
struct Step {
  QorObj node;
  // Counts pairs, not items: pair 3 has its key at item 6 and its value at item 7.
  int32_t index;
};

// The way through a sound tree to the first pair whose key is not smaller.
template <class Key>
std::vector<Step> Search(QorObj root, Key key) {
  using Kind = Traits<Key>;
  // Gets at least the step for the root, so callers may read its back. The last index may be one
  // behind the last pair, which is where a greater key is to be inserted.
  std::vector<Step> path;
  QorObj node = root;
  while (path.size() <= kMostLevels) {
    QorObj const kids = GetEntry(node, Names::Kids);
    int32_t const kidCount = CountItems(kids);
    if (!kidCount) {
      QorObj const pairs = GetEntry(node, Kind::Pairs());
      int32_t const place =
          Bisect(CountItems(pairs) / 2, [&](int32_t i) { return !(Kind::Read(GetItem(pairs, 2 * i)) < key); });
      path.push_back({node, place});
      break;
    }
    auto const limitOf = [&](int32_t kid, int32_t end) {
      return Kind::Read(GetItem(GetEntry(GetItem(kids, kid), Names::Limits), end));
    };
    // With kids for 1 to 5 and 10 to 20, key 7 first finds the second kid, whose upper limit is
    // not smaller, and then steps back to the first. Key 30 finds no kid and goes to the last.
    int32_t next = Bisect(kidCount, [&](int32_t i) { return !(limitOf(i, 1) < key); });
    // A new key between two kids belongs to the first one.
    if (next == kidCount || (next && key < limitOf(next, 0))) next--;
    path.push_back({node, next});
    node = GetItem(kids, path.back().index);
  }
  return path;
}

// Whether the way ends at that very key.
template <class Key>
bool Leads(std::vector<Step> const& path, Key key) {
  using Kind = Traits<Key>;
  QorObj const found = GetItem(GetEntry(path.back().node, Kind::Pairs()), 2 * path.back().index);
  return Kind::IsKey(found) && Kind::Read(found) == key;
}

// The first and the last key in a node.
template <class Key>
std::pair<QorObj, QorObj> EndsOf(QorObj node) {
  if (QorObj const kids = GetEntry(node, Names::Kids); int32_t const count = CountItems(kids)) {
    // For a node with kids the ends come from the limits of those kids. Limits must therefore be
    // corrected from the leaves upwards.
    return {GetItem(GetEntry(GetItem(kids, 0), Names::Limits), 0),
            GetItem(GetEntry(GetItem(kids, count - 1), Names::Limits), 1)};
  }
  QorObj const pairs = GetEntry(node, Traits<Key>::Pairs());
  // The node must have at least one pair. In [k0 v0 k1 v1] the last key is item 2.
  return {GetItem(pairs, 0), GetItem(pairs, CountItems(pairs) - 2)};
}

template <class Key>
bool HasLimits(QorObj node, std::pair<QorObj, QorObj> const& ends) {
  using Kind = Traits<Key>;
  QorObj const limits = GetEntry(node, Names::Limits);
  return CountItems(limits) == 2 && Kind::Read(GetItem(limits, 0)) == Kind::Read(ends.first) &&
         Kind::Read(GetItem(limits, 1)) == Kind::Read(ends.second);
}

// Whether a sound tree still is after a change in this object. Callers change values that lie in the tree itself, one
// after the other.
template <class Key>
bool IsSoundAround(QorObj root, QorObj leaf) {
  using Kind = Traits<Key>;
  QorObj const pairs = GetEntry(leaf, Kind::Pairs());
  int32_t const count = CountItems(pairs);
  // A changed object that is no plain leaf, such as a node with kids or an array, ends here, and
  // Check walks the whole tree.
  if (!count || count % 2 || HasEntry(leaf, Names::Kids)) return false;
  for (int32_t i = 0; i < count; i += 2) {
    if (!IsPair<Key>(pairs, i)) return false;
    if (i && !(Kind::Read(GetItem(pairs, i - 2)) < Kind::Read(GetItem(pairs, i)))) return false;
  }
  std::vector<Step> const path = Search(root, Kind::Read(GetItem(pairs, 0)));
  // The search for the leaf's first key has to end at that key in this very leaf. Otherwise the
  // leaf hangs elsewhere, or its keys no longer fit its place.
  if (path.back().node != leaf || path.back().index) return false;
  for (size_t level = path.size(); level-- > 1;) {
    auto const ends = EndsOf<Key>(path[level].node);
    if (!HasLimits<Key>(path[level].node, ends)) return false;
    // The search came past the kids to the left, so only the neighbour on the right is compared:
    // it must begin after this node ends.
    QorObj const next = GetItem(GetEntry(path[level - 1].node, Names::Kids), path[level - 1].index + 1);
    if (next && !(Kind::Read(ends.second) < Kind::Read(GetItem(GetEntry(next, Names::Limits), 0)))) return false;
  }
  return true;
}

// What is known of a document's trees.
template <class Key>
struct CheckedTrees : DocumentPart {
  using Entry = PlacedEntry<Key>;
  struct Tree {
    ObjectWatch watch;
    bool isChecked = false;
    bool isSound = false;
    std::vector<Entry> entries = {};  // of a tree that is not sound
    std::vector<HeldObject> newKeys = {};
    // Rises with each new look at a changed tree and with each accepted change, so that callers
    // can tell whether what they remember is out of date.
    uint64_t version = 0;

    void Accept() {
      watch.Accept();
      version++;
    }
  };
  std::unordered_map<uint64_t, Tree> byRoot;

  explicit CheckedTrees(Document&) {}

  static Tree& Check(Document& document, QorObj root) {
    Tolerance const tolerance(document.Store(), Damage::Accept);
    auto& trees = document.Part<CheckedTrees>().byRoot;
    // Callers keep the reference while other trees may be added. An unordered_map does not move
    // its elements then.
    Tree& tree = trees.try_emplace(root.value, Tree{ObjectWatch(document.Store())}).first->second;
    if (tree.isChecked && !tree.watch.HasChanged()) return tree;
    // isChecked is cleared before anything else is done: when a later step raises, the tree is
    // looked at again next time.
    bool const wasSound = std::exchange(tree.isChecked, false) && tree.isSound && IsIndirect(root);
    std::vector<QorObj> const changed = tree.watch.TakeChanges();
    // The short way: if each changed object is a leaf that still fits its surroundings, the tree
    // stays sound without a walk. When nothing is listed, that proves nothing, and the walk is
    // made.
    if (wasSound && !changed.empty() &&
        std::all_of(changed.begin(), changed.end(), [root](QorObj node) { return IsSoundAround<Key>(root, node); })) {
      tree.isChecked = true;
      tree.version++;
      return tree;
    }
    tree.watch.Clear();
    Walk<Key> walk(document, root, &tree.watch);
    tree.isChecked = true;
    tree.version++;
    tree.isSound = walk.isSound;
    // A sound tree keeps no entries, because Search answers for it. FindEntry relies on that list
    // being empty.
    tree.entries = tree.isSound ? std::vector<Entry>() : std::move(walk.entries);
    tree.newKeys = std::move(walk.newKeys);
    return tree;
  }
};

// ---- Changing -------------------------------------------------------------------------------------------------------

template <class Key>
void SetLimits(QorDoc store, QorObj node) {
  using Kind = Traits<Key>;
  auto const [first, last] = EndsOf<Key>(node);
  // Limits that are right already are left alone, so the node is not changed without need.
  if (HasLimits<Key>(node, {first, last})) return;
  PutEntry(node, Names::Limits, NewArray(store, Indirect::No, {Kind::Copy(store, first), Kind::Copy(store, last)}));
}

// Gives parts of the nodes on the way to new ones beside them, until none is too large, and corrects the limits.
template <class Key>
void Balance(QorDoc store, ObjectWatch& watch, std::vector<Step> path) {
  // Goes from the leaf to the root, since a split adds kids to the level above, which may then be
  // too large itself, and the limits there are read from the kids.
  for (size_t level = path.size(); level-- > 0;) {
    QorObj node = path[level].node;
    bool const hasKids = HasKids(node);
    Atom const key = hasKids ? Names::Kids : Traits<Key>::Pairs();
    int32_t const unit = hasKids ? 1 : 2;
    QorObj const items = GetEntry(node, key);
    int32_t count = CountItems(items) / unit;
    if (count > kMostInNode && !level) {
      // The root hands everything down.
      node = NewDictionary(store, Indirect::Yes);
      watch.Add(node);
      RemoveEntry(path[0].node, key);
      PutEntry(node, key, items);
      PutEntry(path[0].node, Names::Kids, NewArray(store, Indirect::No, {node}));
      // The place that the way led to now lies in the new node, and the root has just this one
      // kid.
      path.insert(path.begin() + 1, {node, path[0].index});
      path[0].index = 0;
      // The new node is split as level 1 now, and the loop then comes to the root once more, with
      // its kids.
      level = 1;
    } else if (count > kMostInNode) {
      // Another tree may have this node, too, such as a copy of the root. It keeps it whole.
      node = NewDictionary(store, Indirect::Yes);
      watch.Add(node);
      RemoveEntry(path[level].node, key);
      PutEntry(node, key, items);
      PutEntry(path[level].node, key, items);
      PutItem(GetEntry(path[level - 1].node, Names::Kids), path[level - 1].index, node);
      // The way has to follow, since the limits are set below on the node it names.
      path[level].node = node;
    }
    // What comes in order leaves full nodes behind.
    int32_t part = path[level].index >= count - 1 ? count - kMostInNode : kMostInNode / 2;
    for (; count > kMostInNode; part = kMostInNode / 2) {
      // A node made by others may hold far more: of 200 pairs with the new one last, 136 would
      // have to move, but a new node takes 64 at most.
      part = std::clamp(part, 1, kMostInNode);
      QorObj const moved = NewArray(store);
      // Items are taken from the end and put in at the front, which keeps their order. For pairs,
      // key and value move as two items.
      for (int32_t i = part * unit; i-- > 0;) {
        int32_t const last = CountItems(items) - 1;
        QorObj const item = GetItem(items, last);
        RemoveItem(items, last);
        InsertItem(moved, 0, item);
      }
      QorObj const next = NewDictionary(store, Indirect::Yes);
      watch.Add(next);
      PutEntry(next, key, moved);
      SetLimits<Key>(store, next);
      // Each part comes from the end of what is left and goes right behind the node, so parts
      // taken later stand before those taken earlier, as their keys demand.
      InsertItem(GetEntry(path[level - 1].node, Names::Kids), path[level - 1].index + 1, next);
      count -= part;
    }
    if (level) SetLimits<Key>(store, path[level].node);
  }
}

// Writes a tree that is not sound anew.
template <class Key>
void Mend(QorDoc store, QorObj root, typename CheckedTrees<Key>::Tree& tree) {
  using Kind = Traits<Key>;
  if (tree.isSound) return;
  QorObj const pairs = NewArray(store);
  for (auto const& entry : tree.entries) {
    // Callers may hold the value: it goes on here, and a copy takes its old place, since trees may share nodes.
    PutItem(entry.pairs, entry.index, {});
    InsertItem(pairs, CountItems(pairs), entry.value);
    PutItem(entry.pairs, entry.index, entry.value);
    // The value stands at the end already, so its key goes in just before it.
    InsertItem(pairs, CountItems(pairs) - 1, Kind::Copy(store, entry.key));
  }
  RemoveEntry(root, Names::Kids);
  PutEntry(root, Kind::Pairs(), pairs);
  // The root is one large leaf at this point, and Balance divides it into nodes.
  Balance<Key>(store, tree.watch, {{root, 0}});
  tree.isSound = true;
  tree.entries.clear();
  // The made keys may go only now that the tree has copies of them and the entries are cleared.
  tree.newKeys.clear();
}

template <class Key>
QorObj NewTree(Document& document) {
  QorDoc const store = document.Store().Handle();
  QorObj const root = NewDictionary(store, Indirect::Yes);
  PutEntry(root, Traits<Key>::Pairs(), NewArray(store));
  return root;
}

template <class Key>
void TidyRoot(QorDoc store, QorObj root) {
  RemoveEntry(root, Names::Limits);  // some programs give it any, which would go on naming what has gone
  // When the last kid has gone, the root becomes an empty leaf again, so that a later Put finds an
  // array for its pairs.
  if (HasKids(root) || !HasEntry(root, Names::Kids)) return;
  RemoveEntry(root, Names::Kids);
  PutEntry(root, Traits<Key>::Pairs(), NewArray(store));
}

// From the last to the first: `keys` are those up to the end of the node.
void MoveKeysOf(QorDoc store, QorObj node, std::vector<MovedKey>& keys) {
  QorObj const kids = GetEntry(node, Names::Kids), pairs = GetEntry(node, Names::Nums);
  size_t const count = CountItems(pairs) / 2;
  // The short way for a leaf whose pairs all stay and move equally far. Keys 10, 12 and 15 that
  // become 11, 13 and 16 match in number and at both ends and share the way 1, so every second
  // item of the pairs and both limits are shifted by 1.
  if (count && keys.size() >= count) {
    MovedKey const *const first = &keys.back() + 1 - count, *const last = &keys.back();
    int32_t const way = last->now - last->then;
    if (first->then == GetInteger(GetItem(pairs, 0)) &&
        last->then == GetInteger(GetItem(pairs, static_cast<int32_t>(2 * count - 2))) &&
        std::all_of(first, last, [way](MovedKey const& key) { return key.now - key.then == way; })) {
      keys.resize(keys.size() - count);
      if (!way) return;
      ShiftIntegers(pairs, 2, way);
      return ShiftIntegers(GetEntry(node, Names::Limits), 1, way);
    }
  }
  // Goes backwards because the keys are used up from the end, and because removing a kid then
  // leaves the places of those still to come.
  for (int32_t i = CountItems(kids); i-- > 0;) {
    QorObj const kid = GetItem(kids, i);
    MoveKeysOf(store, kid, keys);
    if (HasKids(kid) || CountItems(GetEntry(kid, Names::Nums))) {
      // Only after the kid's own keys have moved are its new limits known. A kid that lost all its
      // keys is taken out instead.
      SetLimits<int32_t>(store, kid);
    } else {
      RemoveItem(kids, i);
    }
  }
  for (int32_t i = CountItems(pairs) - 2; i >= 0; i -= 2) {
    int32_t const then = GetInteger(GetItem(pairs, i));
    while (!keys.empty() && keys.back().then > then) keys.pop_back();
    // A pair whose key is not in the list is dropped. The value goes first, so that index i still
    // points to its key.
    if (keys.empty() || keys.back().then != then) {
      RemoveItem(pairs, i + 1);
      RemoveItem(pairs, i);
      continue;
    }
    if (keys.back().now != then) PutItem(pairs, i, NewInteger({}, keys.back().now));
    keys.pop_back();
  }
}

Document& DocumentOfTree(QorObj root) {
  if (!IsDictionary(root)) Fail(EngineError::BadArgument);
  return Document::Of(root);
}

}  // namespace

QorObj NewNameTree(Document& document) { return NewTree<std::string_view>(document); }
QorObj NewNumberTree(Document& document) { return NewTree<int32_t>(document); }

// The keys must rise in `then` as well as in `now`: the list is used from its end, and the result
// is accepted as sound without another check.
void MoveKeys(QorObj root, std::vector<MovedKey> keys) {
  Document& document = DocumentOfTree(root);
  Tolerance const tolerance(document.Store(), Damage::Accept);
  QorDoc const store = document.Store().Handle();
  auto& tree = CheckedTrees<int32_t>::Check(document, root);
  Mend<int32_t>(store, root, tree);
  MoveKeysOf(store, root, keys);
  TidyRoot<int32_t>(store, root);
  tree.Accept();
}

template <class Key>
KeyTree<Key>::KeyTree(QorObj root) : root_(root), document_(DocumentOfTree(root)) {}

template <class Key>
typename KeyTree<Key>::Entry KeyTree<Key>::FindEntry(Key key) {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  using Kind = Traits<Key>;
  // Tried before any check, since a hit that Leads confirms needs none. A miss proves nothing in a
  // tree that is not sound, so Check and the collected entries decide then.
  std::vector<Step> const path = Search(root_, key);
  if (Leads(path, key)) {
    QorObj const pairs = GetEntry(path.back().node, Kind::Pairs());
    int32_t const index = 2 * path.back().index;
    return {GetItem(pairs, index), GetItem(pairs, index + 1)};
  }
  auto const& entries = CheckedTrees<Key>::Check(document_, root_).entries;
  int32_t const count = static_cast<int32_t>(entries.size());
  int32_t const place = Bisect(count, [&](int32_t i) { return !(Kind::Read(entries[i].key) < key); });
  if (place < count && Kind::Read(entries[place].key) == key) return entries[place];
  return {};
}

template <class Key>
QorObj KeyTree<Key>::Find(Key key) {
  return FindEntry(key).value;
}

template <class Key>
void KeyTree<Key>::Put(QorObj key, QorObj value) {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  using Kind = Traits<Key>;
  if (!Kind::IsKey(key)) Fail(EngineError::BadArgument);
  if (IsNull(value)) return Remove(Kind::Read(key));
  QorDoc const store = document_.Store().Handle();
  auto& tree = CheckedTrees<Key>::Check(document_, root_);
  Mend<Key>(store, root_, tree);
  std::vector<Step> path = Search(root_, Kind::Read(key));
  // A copy of the last step, which is still needed when the way itself is moved into Balance.
  auto const [node, index] = path.back();
  QorObj pairs = GetEntry(node, Kind::Pairs());
  if (Leads(path, Kind::Read(key))) {
    // Another value changes neither keys nor limits, so nothing has to be balanced.
    PutItem(pairs, 2 * index + 1, value);
  } else {
    if (!IsArray(pairs)) PutEntry(node, Kind::Pairs(), pairs = NewArray(store));
    // Both go in at the same place: the key, put in second, pushes the value behind it. The last
    // step of the way then names the new pair, by which Balance decides how to divide.
    InsertItem(pairs, 2 * index, value);
    InsertItem(pairs, 2 * index, Kind::Copy(store, key));
    RemoveEntry(root_, Names::Limits);
    Balance<Key>(store, tree.watch, std::move(path));
  }
  tree.Accept();
}

template <class Key>
void KeyTree<Key>::Remove(Key key) {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  using Kind = Traits<Key>;
  if (IsNull(FindEntry(key).key)) return;  // its value may have gone before it
  QorDoc const store = document_.Store().Handle();
  auto& tree = CheckedTrees<Key>::Check(document_, root_);
  Mend<Key>(store, root_, tree);
  // After Mend the tree is sound and still has the key, so the way ends at that very pair.
  std::vector<Step> const path = Search(root_, key);
  QorObj const pairs = GetEntry(path.back().node, Kind::Pairs());
  RemoveItem(pairs, 2 * path.back().index + 1);
  RemoveItem(pairs, 2 * path.back().index);
  // An emptied node is taken out of its parent, which may be left empty by that and go in the next
  // round. The others get new limits.
  for (size_t level = path.size() - 1; level > 0; level--) {
    QorObj const node = path[level].node;
    if (HasKids(node) || CountItems(GetEntry(node, Kind::Pairs()))) {
      SetLimits<Key>(store, node);
    } else {
      RemoveItem(GetEntry(path[level - 1].node, Names::Kids), path[level - 1].index);
    }
  }
  TidyRoot<Key>(store, root_);
  tree.Accept();
}

template <class Key>
void KeyTree<Key>::Spread() {
  auto& tree = CheckedTrees<Key>::Check(document_, root_);
  // Mend needs the entries, which a sound tree does not keep. Calling the tree unsound makes Mend
  // write it anew: 100 pairs become leaves of 36, 32 and 32.
  if (tree.isSound) tree.entries = Walk<Key>(document_, root_).entries;
  tree.isSound = false;
  Mend<Key>(document_.Store().Handle(), root_, tree);
  tree.Accept();
}

template <class Key>
std::vector<typename KeyTree<Key>::Entry> KeyTree<Key>::Entries() const {
  // Reads the tree anew without noting anything, so damaged trees, too, give their entries sorted
  // and each key once.
  Walk<Key> const walk(document_, root_);
  return {walk.entries.begin(), walk.entries.end()};
}

template <class Key>
bool KeyTree<Key>::Enumerate(std::function<bool(QorObj key, QorObj value)> const& procedure) {
  // All entries are collected before the first call, so a procedure that changes the tree does not
  // disturb the round. It ends with the first false, which is also the answer.
  Walk<Key> const walk(document_, root_);
  if (walk.isLooping) Fail(EngineError::Damaged);
  return std::all_of(walk.entries.begin(), walk.entries.end(),
                     [&](Entry const& entry) { return procedure(entry.key, entry.value); });
}

template <class Key>
uint64_t KeyTree<Key>::Version() const {
  // Checks first, so a change made past this class also shows in the number.
  return CheckedTrees<Key>::Check(document_, root_).version;
}

// The bodies stand in this file alone, so other files can link only these two kinds of tree.
template class KeyTree<std::string_view>;
template class KeyTree<int32_t>;
