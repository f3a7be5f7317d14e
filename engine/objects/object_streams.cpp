#include "engine/objects/object_streams.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"
#include "engine/syntax/characters.h"

namespace objects {
namespace {

// All object streams of a file together may hold so much text, since a small file could fill the memory with it: "[]"
// alone becomes 40 bytes.
size_t MostText(StoreBody const& body) { return (size_t{1} << 24) + 32 * body.file->Size(); }

// How many bytes its objects may take in memory beyond what is usual. A short text can hold very many strings and
// containers.
size_t ExcessOf(ObjectStreams::Stream const& stream) {
  constexpr size_t kPerToken = 16, kPerNode = 56, kUsual = 2048;
  size_t bytes = stream.text.size(), objects = 0;
  bool isSpace = true;
  for (char const c : stream.text) {
    bool const wasSpace = isSpace;
    isSpace = syntax::IsSpace(c);
    bytes += c == '(' || c == '[' || c == '<' ? kPerNode : wasSpace && !isSpace ? kPerToken : 0;
  }
  for (ObjectStreams::Object const& object : stream.objects) objects += object.end > object.position;
  return bytes - std::min(bytes, objects * kUsual);
}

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
    if (IsReading(number) || reading_.size() == kMostLevels) return nullptr;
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
      kept += SizeOf(*i);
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
  if (index >= objects.size() || objects[index].number != object) {
    for (uint32_t i = 0; found.indexes.empty() && i < objects.size(); i++) found.indexes.emplace(objects[i].number, i);
    auto const right = found.indexes.find(object);
    if (right == found.indexes.end()) return {};
    index = right->second;
  }
  return std::string_view(found.text).substr(objects[index].position, objects[index].end - objects[index].position);
}

ObjectStreams::Stream ObjectStreams::Refuse(uint32_t number) {
  body_.MeetDamage(Damage::Repair, "Object stream " + std::to_string(number) + " cannot be read.");
  return {number, {}, {}};
}

ObjectStreams::Stream ObjectStreams::Read(uint32_t number) {
  Stream stream{number, {}, {}};
  EntryId const id = body_.entries.Find(number);
  if (id == kNoEntry || body_.entries[id].state == Entry::State::InObjectStream) return stream;
  Node* const node = body_.Read(id).AsNode();
  if (!node || node->kind != Node::Kind::Stream) return stream;
  DictionaryNode const& dictionary = *static_cast<StreamNode*>(node)->dictionary;
  Value const first = body_.Look(dictionary, Names::First), count = body_.Look(dictionary, Names::N);
  if (first.KindOf() != Value::Kind::Integer || count.KindOf() != Value::Kind::Integer || first.AsInteger() < 0) {
    return stream;
  }
  bool const isKnown = known_.count(number);
  size_t const most = isKnown ? SIZE_MAX : MostText(body_) - std::min(MostText(body_), total_);
  bool isDamaged = false;
  bool const isReadable =
      Attempt([&] { stream.text = DecodeStructure(body_, static_cast<StreamNode const&>(*node), isDamaged, 0, most); });
  if (!isReadable) return Refuse(number);
  size_t const start = static_cast<size_t>(first.AsInteger());
  if (start > stream.text.size() || stream.text.size() > UINT32_MAX) return stream;

  char const* place = stream.text.data();
  char const* const end = place + start;
  uint32_t const size = static_cast<uint32_t>(stream.text.size());
  for (int32_t i = 0; i < count.AsInteger(); i++) {
    uint64_t object, position;
    place = syntax::SkipSpace(place, end);
    if (!syntax::ReadNumber(place, end, object)) break;
    place = syntax::SkipSpace(place, end);
    if (!syntax::ReadNumber(place, end, position)) break;
    uint32_t const at = static_cast<uint32_t>(std::min<uint64_t>(start + position, size));
    stream.objects.push_back({static_cast<uint32_t>(object), at, size});
  }
  SetEnds(stream.objects, size);
  if (isDamaged) body_.MeetDamage(Damage::Repair, "Object stream " + std::to_string(number) + " is damaged.");
  // Whoever comes back to a stream will do so again.
  if (isKnown) {
    mostKept_ += SizeOf(stream);
    return stream;
  }
  constexpr size_t kHarmless = size_t{1} << 22;
  total_ += stream.text.size();
  if (total_ > kHarmless) excess_ += ExcessOf(stream);
  if (excess_ > MostText(body_)) return Refuse(number);
  known_.insert(number);
  return stream;
}

}  // namespace objects
