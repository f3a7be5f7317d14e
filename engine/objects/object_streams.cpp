#include "engine/objects/object_streams.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/objects/core.h"
#include "engine/objects/names.h"
#include "engine/objects/stream.h"
#include "engine/objects/syntax.h"

namespace objects {
namespace {

constexpr size_t kKept = size_t{1} << 25;  // bytes of text; the last stream is kept in any case

}  // namespace

ObjectStreams::Stream const* ObjectStreams::Find(uint32_t number) {
  auto found = std::find_if(streams_.begin(), streams_.end(), [&](Stream const& s) { return s.number == number; });
  if (found == streams_.end()) {
    // A stream that lies in itself.
    if (std::find(reading_.begin(), reading_.end(), number) != reading_.end()) return nullptr;
    reading_.push_back(number);
    Stream stream;
    try {
      stream = Read(number);
    } catch (...) {
      reading_.pop_back();
      throw;
    }
    reading_.pop_back();
    streams_.push_front(std::move(stream));
    size_t kept = 0;
    for (auto i = streams_.begin(); i != streams_.end();) {
      kept += i->text.size();
      i = kept > kKept && i != streams_.begin() ? streams_.erase(i) : std::next(i);
    }
  } else {
    streams_.splice(streams_.begin(), streams_, found);
  }
  return &streams_.front();
}

std::string_view ObjectStreams::Text(uint32_t stream, uint32_t index, uint32_t object) {
  Stream const* const found = Find(stream);
  if (!found) return {};
  auto const& objects = found->objects;
  if (index >= objects.size() || objects[index].number != object) {
    index = static_cast<uint32_t>(
        std::find_if(objects.begin(), objects.end(), [&](Object const& o) { return o.number == object; }) -
        objects.begin());
    if (index == objects.size()) return {};
  }
  return std::string_view(found->text).substr(objects[index].position, objects[index].end - objects[index].position);
}

ObjectStreams::Stream ObjectStreams::Read(uint32_t number) {
  Stream stream{number, {}, {}};
  EntryId const id = core_.entries.Find(number);
  if (id == kNoEntry || core_.entries[id].state == Entry::State::InObjectStream) return stream;
  Node* const node = core_.Read(id).AsNode();
  if (!node || node->kind != Node::Kind::Stream) return stream;
  DictionaryNode const& dictionary = *static_cast<StreamNode*>(node)->dictionary;
  Value const first = core_.Look(dictionary, Names::First), count = core_.Look(dictionary, Names::N);
  if (first.KindOf() != Value::Kind::Integer || count.KindOf() != Value::Kind::Integer || first.AsInteger() < 0) {
    return stream;
  }
  stream.text = DecodeStructure(core_, static_cast<StreamNode const&>(*node));
  size_t const start = static_cast<size_t>(first.AsInteger());
  if (start > stream.text.size() || stream.text.size() > UINT32_MAX) return stream;

  char const* place = stream.text.data();
  char const* const end = place + start;
  uint32_t const size = static_cast<uint32_t>(stream.text.size());
  bool isOrdered = true;
  for (int32_t i = 0; i < count.AsInteger(); i++) {
    uint64_t object, position;
    place = SkipSpace(place, end);
    if (!ReadNumber(place, end, object)) break;
    place = SkipSpace(place, end);
    if (!ReadNumber(place, end, position)) break;
    uint32_t const at = static_cast<uint32_t>(std::min<uint64_t>(start + position, size));
    if (!stream.objects.empty()) {
      isOrdered &= stream.objects.back().position <= at;
      stream.objects.back().end = at;
    }
    stream.objects.push_back({static_cast<uint32_t>(object), at, size});
  }
  if (!isOrdered) {
    for (Object& object : stream.objects) object.end = size;
  }
  return stream;
}

}  // namespace objects
