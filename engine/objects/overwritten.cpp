/*
 * Finds streams whose bytes in the file were overwritten, and has the body miss their data. Long
 * runs of one byte are the cheap sign; unpacking Flate data is the proof. What was unpacked so far
 * and how the checksums turned out is shared by all calls for a body. MissLostIn goes through the
 * values under one key of a dictionary and follows what they refer to while losses are being
 * noted.
 */
#include "engine/objects/overwritten.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/filters.h"
#include "engine/objects/damage.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"

using objects::Node;
using objects::Nodes;
using objects::StreamNode;
using objects::Value;

namespace objects {
namespace {

// Unknown means no verdict, and nothing is missed for it. Only streams whose first filter is
// FlateDecode can be judged.
FlateState Check(StoreBody& body, StreamNode const& stream) {
  DictionaryNode const& dictionary = *stream.dictionary;
  // Pages look the same without metadata and color profiles, which alone have this entry.
  bool const isNeeded = !Nodes::Find(dictionary, Names::N) && !body.HasType(Value(stream.dictionary), Names::Metadata);
  std::vector<Filter> const filters = isNeeded ? FiltersOf(body, dictionary) : std::vector<Filter>();
  if (filters.empty() || filters[0].name != "FlateDecode") return FlateState::Unknown;
  constexpr size_t kMost = size_t{1} << 28;
  return CheckFlate(ReadAll(*OpenStored(body, stream)), kMost);
}

}  // namespace

// Looks at 65 bytes at every 512th place. Comparing 64 bytes with those one further on shows that
// all 65 are the same. A run of 576 or more always covers such a place; a shorter one can slip
// through.
bool HasHole(std::string_view data) {
  constexpr size_t kStep = 512, kSame = 64;
  for (size_t at = 0; at + kSame < data.size(); at += kStep) {
    char const* const place = data.data() + at;
    if (place[0] == place[1] && !std::memcmp(place, place + 1, kSame)) return true;
  }
  return false;
}

void MissOverwritten(StoreBody& body, EntryId stream, uint64_t size, bool hasHole) {
  constexpr uint64_t kAlways = 1 << 20;
  if (body.damage == Damage::Accept) return;
  bool const hasReason = hasHole || body.facts.wasRepaired || !body.errors.empty();
  auto& [unpacked, hasRightSum, wrongSum] = body.checked;
  // Without a suspicion only 1 MiB is checked in all. After 900,000 bytes a stream of 200,000 is
  // passed over, but one of 100,000 is still checked.
  if (!hasReason && unpacked + size > kAlways) return;
  unpacked += size;
  FlateState state = FlateState::Unknown;
  Attempt([&] {
    Node* const node = body.Read(stream).AsNode();
    bool const isInFile = node && node->kind == Node::Kind::Stream && !static_cast<StreamNode*>(node)->data;
    if (isInFile) state = Check(body, static_cast<StreamNode&>(*node));
  });
  if (state == FlateState::Broken) body.MissData(stream);
  // Wrong checksums say something where the file's writer knows how to make them.
  hasRightSum |= state == FlateState::Good;
  if (state == FlateState::WrongSum && hasReason) wrongSum = stream;
  // The order does not matter: a wrong sum that came first is remembered until some stream has a
  // right one.
  if (hasRightSum && wrongSum != kNoEntry) body.MissData(wrongSum);
}

void MissOverwritten(StoreBody& body, StreamNode const& stream) {
  if (stream.data || body.damage == Damage::Accept) return;
  constexpr uint64_t kPiece = 1 << 16;
  uint64_t const size = body.SizeInFile(stream), end = stream.position + size;
  bool hasHole = false;
  // Pieces are multiples of 512 long, and the last place looked at in a full one, 65,024, ends
  // within it, so no place is lost between two pieces.
  for (uint64_t at = stream.position; at < end && !hasHole; at += kPiece) {
    size_t const count = static_cast<size_t>(std::min(end - at, kPiece));
    hasHole = HasHole(body.file->View(at, count).substr(0, count));
  }
  MissOverwritten(body, stream.id, size, hasHole);
}

}  // namespace objects

void MissLostIn(QorObj dictionary, Atom key) {
  objects::Found const found = objects::Resolve(dictionary);
  if (!found.Dictionary()) return;
  StoreBody& body = *found.body;
  Tolerance const tolerance(body, Damage::Accept);
  // Puts the flag back however the function is left. `body` has to stay the first member, since
  // `before` is set through it.
  struct Missing {
    StoreBody& body;
    bool const before = std::exchange(body.missesLost, true);
    ~Missing() { body.missesLost = before; }
  } const missing{body};
  for (Value const value : objects::ListOf(body, Nodes::Find(*found.Dictionary(), key))) {
    Node* const node = value.AsNode();
    if (node && node->kind == Node::Kind::Stream) objects::MissOverwritten(body, static_cast<StreamNode&>(*node));
    if (!node || node->kind != Node::Kind::Dictionary) continue;
    auto const& list = static_cast<objects::DictionaryNode const&>(*node);
    // Called for what Follow notes on the way; its answer is not needed. This goes one level deep.
    for (uint32_t i = 0; i < list.size; i++) body.Follow(list.values[i]);
  }
}
