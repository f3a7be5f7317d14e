/*
 * Gives the text of single objects that a file packs together in object streams. Text asks Find
 * for the stream, and Find takes it from a list ordered by last use or has Read decode it. What
 * lies too far back in that list is dropped and decoded again on demand. Read also keeps account
 * of the memory that the packed objects may take, and raises when it is more than the file's size
 * allows. A stream that cannot be used is an empty one, so its objects are simply not found.
 */
#include "engine/objects/object_streams.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"
#include "engine/objects/whole_objects.h"
#include "engine/syntax/characters.h"

namespace objects {
namespace {

[[noreturn]] void FailForMemory() {
  Fail(EngineError::MemoryLimit, "the objects that are packed in this file take more than its size justifies");
}

// Read cuts positions to the size of the text, so substr cannot raise, and SetEnds sees to it that
// no end lies before its position.
std::string_view TextOf(ObjectStreams::Stream const& stream, ObjectStreams::Object const& object) {
  return std::string_view(stream.text).substr(object.position, object.end - object.position);
}

// Even an empty stream counts as 16,384 bytes, so the first budget of 32 MiB holds 2048 streams at
// most.
size_t SizeOf(ObjectStreams::Stream const& stream) {
  constexpr size_t kLeast = size_t{1} << 14;  // so that there are not too many to be searched
  return kLeast + stream.text.size() + stream.objects.size() * sizeof(ObjectStreams::Object);
}

// Each object ends where another one begins.
void SetEnds(std::vector<ObjectStreams::Object>& objects, uint32_t textSize) {
  std::vector<ObjectStreams::Object*> byPosition;
  for (ObjectStreams::Object& object : objects) byPosition.push_back(&object);
  auto const isBefore = [](auto const* a, auto const* b) { return a->position < b->position; };
  if (!std::is_sorted(byPosition.begin(), byPosition.end(), isBefore)) {
    // Stable, so of objects with the same position the last one listed gets the text and the
    // others are empty. Positions 40, 10, 40 in a text of 60 end at 40, 40 and 60.
    std::stable_sort(byPosition.begin(), byPosition.end(), isBefore);
  }
  for (size_t i = 0; i < byPosition.size(); i++) {
    byPosition[i]->end = i + 1 < byPosition.size() ? byPosition[i + 1]->position : textSize;
  }
}

}  // namespace

ObjectStreams::Stream const* ObjectStreams::Find(uint32_t number) {
  auto found = std::find_if(streams_.begin(), streams_.end(), [&](Stream const& s) { return s.number == number; });
  if (found == streams_.end()) {
    // What describes a stream can lie in another one, but not in itself.
    constexpr size_t kMostLevels = 16;
    // Reading a stream can lead back here for what describes it. Null ends such a circle, and a
    // chain of more than 16 as well.
    if (IsReading(number) || reading_.size() == kMostLevels) return nullptr;
    reading_.push_back(number);
    Stream stream;
    try {
      stream = Read(number);
    } catch (...) {
      // Left on the list, the number would count as being read for ever, and the stream could not
      // be found again.
      reading_.pop_back();
      throw;
    }
    reading_.pop_back();
    streams_.push_front(std::move(stream));
    size_t kept = 0;
    for (auto i = streams_.begin(); i != streams_.end();) {
      kept += SizeOf(*i);
      // Goes from the latest to the oldest. Dropped streams stay in the sum, so once it is too
      // large all that follow go too. The first always stays, as it is the answer.
      i = kept > mostKept_ && i != streams_.begin() ? streams_.erase(i) : std::next(i);
    }
  } else {
    streams_.splice(streams_.begin(), streams_, found);
  }
  return &streams_.front();
}

std::string_view ObjectStreams::Text(uint32_t stream, uint32_t index, uint32_t object) {
  if (!Find(stream)) return {};
  Stream& found = streams_.front();
  std::vector<Object> const& objects = found.objects;
  // The index is taken only if the object there has the right number.
  if (index >= objects.size() || objects[index].number != object) {
    for (uint32_t i = 0; found.indexes.empty() && i < objects.size(); i++) found.indexes.emplace(objects[i].number, i);
    auto const right = found.indexes.find(object);
    if (right == found.indexes.end()) return {};
    index = right->second;
  }
  return TextOf(found, objects[index]);
}

ObjectStreams::Stream ObjectStreams::Read(uint32_t number) {
  Stream stream{number, {}, {}};
  EntryId const id = body_.entries.Find(number);
  // An object stream must not lie in another one. The empty stream is kept like others, so the
  // next call does not try again.
  if (id == kNoEntry || body_.entries[id].state == Entry::State::InObjectStream) return stream;
  Node* const node = body_.Read(id).AsNode();
  if (!node || node->kind != Node::Kind::Stream) return stream;
  DictionaryNode const& dictionary = *static_cast<StreamNode*>(node)->dictionary;
  Value const first = body_.Look(dictionary, Names::First), count = body_.Look(dictionary, Names::N);
  if (first.KindOf() != Value::Kind::Integer || count.KindOf() != Value::Kind::Integer || first.AsInteger() < 0) {
    return stream;
  }
  bool const isKnown = known_.count(number);
  // A stream read before was paid for then, so it gets the whole allowance as its limit and not
  // just the rest.
  uint64_t const most = MostPackedMemory(body_.file->Size()), left = isKnown ? most : most - std::min(most, memory_);
  std::optional<std::string> text;
  bool isDamaged = false;
  bool const isReadable = Attempt([&] {
    size_t const limit = std::min<uint64_t>(left, UINT32_MAX);
    text = DecodeStructure(body_, static_cast<StreamNode const&>(*node), isDamaged, 0, limit);
  });
  if (!isReadable) {
    body_.MeetDamage(Damage::Repair, "Object stream " + std::to_string(number) + " cannot be read.");
    return stream;
  }
  // No text without a failure means that it would be longer than the limit.
  if (!text) FailForMemory();
  stream.text = std::move(*text);
  size_t const start = static_cast<size_t>(first.AsInteger());
  if (start > stream.text.size()) return stream;

  char const* place = stream.text.data();
  char const* const end = place + start;
  uint32_t const size = static_cast<uint32_t>(stream.text.size());
  for (int32_t i = 0; i < count.AsInteger(); i++) {
    uint64_t object, position;
    place = syntax::SkipSpace(place, end);
    if (!syntax::ReadNumber(place, end, object)) break;
    place = syntax::SkipSpace(place, end);
    if (!syntax::ReadNumber(place, end, position)) break;
    // Positions count from First. With First 11 and the pairs "11 0 12 25", object 11 starts at 11
    // and object 12 at 36; in a text of 60 they end at 36 and 60.
    uint32_t const at = static_cast<uint32_t>(std::min<uint64_t>(start + position, size));
    stream.objects.push_back({static_cast<uint32_t>(object), at, size});
  }
  SetEnds(stream.objects, size);
  if (isDamaged) body_.MeetDamage(Damage::Repair, "Object stream " + std::to_string(number) + " is damaged.");
  // Whoever comes back to a stream will do so again.
  if (isKnown) {
    // The budget grows by the size of the stream, so that streams used in turn stop pushing each
    // other out.
    mostKept_ += SizeOf(stream);
    return stream;
  }
  constexpr uint64_t kHarmless = 1 << 22;
  uint64_t memory = stream.text.size();
  // Up to 4 MiB in all, the size of the text is a good enough measure. Beyond that each object is
  // estimated by itself, which takes longer.
  if (memory_ + memory > kHarmless) {
    memory = 0;
    for (Object const& object : stream.objects) memory += PackedMemoryFor(TextOf(stream, object));
  }
  if (memory > left) FailForMemory();
  memory_ += memory;
  known_.insert(number);
  return stream;
}

}  // namespace objects
