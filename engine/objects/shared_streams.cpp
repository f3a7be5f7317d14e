/*
 * Finds a stream in the target store that equals one about to be copied from a source store.
 * MayHave picks which streams are worth it, Read holds the data and hashes them, and Add notes the
 * copy's entry under that hash. Find then compares the entries with the same hash in full, and
 * after them the one in the target at the source's own number. The hash only narrows the search:
 * dictionaries and bytes decide.
 */
#include "engine/objects/shared_streams.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/damage.h"

namespace objects {

namespace {

constexpr size_t kPiece = size_t{1} << 16;

// Hashes piece by piece, so that large data need no buffer of their size. Equal data give equal
// hashes only because ReadFully cuts both at the same places.
size_t HashOf(Reader& data) {
  std::string piece(kPiece, '\0');
  size_t hash = 0;
  while (size_t const size = ReadFully(data, piece.data(), kPiece)) {
    hash = hash * 0x9E3779B97F4A7C15 + std::hash<std::string_view>()({piece.data(), size});
  }
  return hash;
}

// A shorter stream shows as a smaller piece, or as an empty one against a full one. Two empty
// pieces mean that both ended together.
bool HaveSameBytes(Reader& a, Reader& b) {
  std::string ofA(kPiece, '\0'), ofB(kPiece, '\0');
  for (;;) {
    size_t const size = ReadFully(a, ofA.data(), kPiece);
    if (size != ReadFully(b, ofB.data(), kPiece) || ofA.compare(0, size, ofB, 0, size) != 0) return false;
    if (!size) return true;
  }
}

class Comparison {
 public:
  Comparison(StoreBody& a, StoreBody& b) : a_(a), b_(b) {}

  bool AreEqual(StreamNode const& a, StreamNode const& b, int level) {
    constexpr int kMostStreams = 8;
    // The dictionaries come first, since they are usually cheaper than the data. The outer stream
    // counts as well, so the ninth in one comparison makes the answer no.
    if (++streams_ > kMostStreams || !AreEqual(*a.dictionary, *b.dictionary, level)) return false;
    bool const isOne = a.data && b.data && a.data->Stored() == b.data->Stored();
    return isOne || HaveSameBytes(*OpenStored(a_, a), *OpenStored(b_, b));
  }

 private:
  // Looks up each key that counts, so the order of keys does not matter. The final count catches
  // extra keys in b: 3 found here against 4 there is unequal.
  bool AreEqual(DictionaryNode const& a, DictionaryNode const& b, int level) {
    uint32_t count = 0;
    for (uint32_t i = 0; i < a.size; i++) {
      Atom const key = a.Keys()[i];
      if (!Counts(key)) continue;
      count++;
      Value const* const other = Nodes::Find(b, key);
      if (!other || !AreEqual(a.values[i], *other, level)) return false;
    }
    return count == std::count_if(b.Keys(), b.Keys() + b.size, Counts);
  }

  // Data that are packed anew have another length.
  static bool Counts(Atom key) { return key != Atom::None && key != Names::Length; }

  bool AreEqual(Value a, Value b, int level) {
    constexpr int kMostLevels = 6;  // a profile, an alternate color space, a function there
    constexpr int kMostValues = 10000;
    // Reaching a limit means unequal, which costs no more than another copy.
    if (level > kMostLevels || ++values_ > kMostValues) return false;
    bool const isIndirect = a.KindOf() == Value::Kind::Reference;
    Found const first{&a_, a_.Follow(a)}, second{&b_, b_.Follow(b)};
    Node const *const one = first.value.AsNode(), *const other = second.value.AsNode();
    // Values without nodes are compared as they are; a node never equals a value without one.
    if (!one || !other || one->kind != other->kind) return !one == !other && Compare(first, second) == 0;
    if (StreamNode const* const stream = first.Stream()) return AreEqual(*stream, *second.Stream(), level + 1);
    if (ArrayNode const* const array = first.Array()) {
      ArrayNode const& items = *second.Array();
      for (uint32_t i = 0; i < array->size && i < items.size; i++) {
        if (!AreEqual(array->items[i], items.items[i], level + 1)) return false;
      }
      return array->size == items.size;
    }
    if (one->kind != Node::Kind::Dictionary) return Compare(first, second) == 0;
    // What others may refer to, such as a layer, may say the same, and is another one.
    return !isIndirect && AreEqual(*first.Dictionary(), *second.Dictionary(), level + 1);
  }

  StoreBody &a_, &b_;
  int streams_ = 0, values_ = 0;  // hostile files have many ways to the same ones
};

}  // namespace

// Not pictures: programs put another one into the place of one, which all other letters would show, too.
bool SharedStreams::MayHave(StoreBody& source, StreamNode const& stream, Atom key) {
  constexpr uint64_t kLeast = 512;
  static Atom const glyphs = MakeAtom("CIDToGIDMap"), componentsOfProfile = MakeAtom("N");
  bool isOne = Nodes::Find(*stream.dictionary, componentsOfProfile) != nullptr;
  for (Atom const ofFont : {Names::FontFile, Names::FontFile2, Names::FontFile3, Names::ToUnicode, glyphs}) {
    isOne |= key == ofFont;
  }
  // Held data give their own size; else it is the size in the file.
  return isOne && (stream.data ? stream.data->Size() : source.SizeInFile(stream)) >= kLeast;
}

SharedStreams::Candidate SharedStreams::Read(StoreBody& source, StreamNode const& stream) {
  StreamData data = HoldStored(source, stream);
  // Hashed from the held data, so the source is not read a second time, and before they move into
  // the result.
  size_t const hash = HashOf(*Open(data.Stored()));
  return {std::move(data), hash};
}

void SharedStreams::Add(Candidate const& candidate, EntryId copy) {
  constexpr size_t kMostEqual = 8;  // some documents have the same font anew for each page
  // From the ninth on, equal hashes are not recorded, which bounds the comparisons that Find
  // makes.
  if (copies_.count(candidate.hash) < kMostEqual) copies_.emplace(candidate.hash, copy);
}

EntryId SharedStreams::Find(StoreBody& target, StoreBody& source, StreamNode const& stream, Candidate const& candidate,
                            std::function<bool(EntryId)> const& may) const {
  Tolerance const tolerance(target, Damage::Accept);
  // Asks `may` before the costly comparison. Each copy gets a new Comparison, so the limits on
  // streams and values start afresh for it.
  auto const isEqual = [&](EntryId copy) {
    Found const found{&target, target.Read(copy)};
    return found.Stream() && may(copy) && Comparison(source, target).AreEqual(stream, *found.Stream(), 0);
  };
  auto const [first, end] = copies_.equal_range(candidate.hash);
  auto const copy = std::find_if(first, end, [&](auto const& known) { return isEqual(known.second); });
  if (copy != end) return copy->second;
  // Both may be editions of one file.
  EntryId const twin = source.entries[stream.id].number;
  // The source's number serves as an entry of the target here, so it must lie within the table,
  // and the entry must come from the target's file rather than be a new one.
  bool const isThere = twin < target.entries.Count() && target.entries[twin].IsFromFile();
  return isThere && isEqual(twin) ? twin : kNoEntry;
}

}  // namespace objects
