#include "engine/objects/repair.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/filters.h"
#include "engine/objects/cross_reference.h"
#include "engine/objects/damage.h"
#include "engine/syntax/characters.h"

namespace objects {
namespace {

constexpr size_t kLongestWord = 32;  // "trailer", or the header of an object

// All that looks like a part of the file, in its order.
struct Findings {
  struct Object {
    uint64_t position;
    uint32_t number;
    uint16_t generation;
  };
  std::vector<Object> objects;  // the last one with a number is the newest
  std::vector<uint32_t> objectStreams, catalogs;
  uint32_t lock = 0;               // the last encryption dictionary
  int packed = 0, unreadable = 0;  // streams that can be unpacked, and those that cannot
  int lines = 0, endedTwice = 0;   // ends of lines in packed data, and those of them with both characters
  std::vector<uint64_t> trailers;  // places of their dictionaries, or of cross-reference streams
  std::vector<uint64_t> lists;     // of cross-reference tables, or of these streams
};

class Search {
 public:
  explicit Search(StoreBody& body) : body_(body) {}

  Findings Run() {
    uint64_t const size = body_.end;
    uint64_t place = body_.facts.start;  // what lies before it is no part of the file
    while (place < size) {
      std::string_view const text = body_.file->View(place, 4096).substr(0, size - place);
      if (text.empty()) break;
      size_t const word = text.find("obj");
      NoteWords(place, text.substr(0, word));
      if (word != std::string_view::npos) {
        place = TakeObject(place + word);
      } else if (place + text.size() >= size) {
        break;
      } else {
        place += text.size() - kLongestWord;
      }
    }
    return std::move(found_);
  }

 private:
  void NoteWords(uint64_t place, std::string_view text) {
    auto const note = [&](std::string_view word, size_t behind, std::vector<uint64_t>& places) {
      for (size_t at = text.find(word); at != std::string_view::npos; at = text.find(word, at + 1)) {
        if (places.empty() || places.back() < place + at + behind) places.push_back(place + at + behind);
      }
    };
    note("trailer", 7, found_.trailers);
    note("xref", 0, found_.lists);  // that of "startxref" is none
  }

  // Answers where to go on.
  uint64_t TakeObject(uint64_t word) {
    uint64_t const next = word + 3;
    uint64_t const from = word - std::min<uint64_t>(word, kLongestWord);
    std::string_view text = body_.file->View(from, 4096);
    size_t const first = FindHeader(text, static_cast<size_t>(word - from));
    if (first == std::string_view::npos) return next;
    text.remove_prefix(first);
    StoreBody::Header const header = StoreBody::ReadHeader(text);
    if (!header.size) return next;

    uint64_t const position = from + first;
    found_.objects.push_back({position, header.number, header.generation});
    if (!body_.MaySearch(0)) return next;
    text = text.substr(0, 4096);
    char const* const end = text.data() + text.size();
    char const* const place = syntax::SkipSpace(text.data() + header.size, end);
    marks_.clear();
    size_t const size = ScanValue({place, static_cast<size_t>(end - place)}, marks_);
    if (!size || size == kTooShort) {
      body_.MaySearch(text.size());
      std::string_view const body = text.substr(0, text.find("endobj"));
      NoteKind(header.number, position, body, body.find("stream") != std::string_view::npos);
      return TakeLargeObject(position, next);
    }
    std::string_view const value(place, size);
    char const* data = syntax::SkipSpace(place + size, end);
    bool const isStream = syntax::SkipWord(data, end, "stream");
    NoteKind(header.number, position, value, isStream);
    if (!isStream) return position + (place + size - text.data());

    uint64_t length = kUnknownSize;
    for (RawMark const& mark : marks_) {
      char const* digits = value.data() + mark.position;
      if (mark.kind == RawMark::Kind::Length && mark.target == kNoEntry) {
        syntax::ReadNumber(digits, digits + mark.size, length, body_.file->Size());
      }
    }
    while (data < end && (*data == ' ' || *data == '\r')) data++;
    if (data < end && *data == '\n') data++;
    NoteData(value, {data, static_cast<size_t>(end - data)});
    return EndOfData(position + (data - text.data()), length);
  }

  // How a stream begins. Until one can be unpacked, all may be encrypted.
  void NoteData(std::string_view dictionary, std::string_view data) {
    constexpr size_t kFewest = 256;  // shorter ones may look like anything
    data = data.substr(0, data.find("endstream"));
    size_t const filter = dictionary.find('/', dictionary.find("/Filter") + 1);
    bool const isFlate = filter != dictionary.npos && dictionary.substr(filter, 12) == "/FlateDecode";
    if (!isFlate || data.size() < kFewest) return;
    for (size_t end = data.find('\n', 1); end != data.npos; end = data.find('\n', end + 1)) {
      found_.lines++;
      found_.endedTwice += data[end - 1] == '\r';
    }
    if (found_.packed) return;
    (Inflate(data).size() < data.size() / 2 ? found_.unreadable : found_.packed)++;
  }

  // One that does not fit into the text, or that only the parser understands.
  uint64_t TakeLargeObject(uint64_t position, uint64_t next) {
    StoreBody::Header header;
    Value value;
    bool isGood = false;
    Attempt([&] { isGood = body_.ParseObjectAt(position, header, value) == StoreBody::Outcome::Good; });
    if (!isGood) return next;
    next = header.end;
    Node* const node = value.AsNode();
    if (node && node->kind == Node::Kind::Stream) {
      auto const& stream = static_cast<StreamNode const&>(*node);
      Value const* const length = Nodes::Find(*stream.dictionary, Names::Length);
      bool const isKnown = length && length->KindOf() == Value::Kind::Integer && length->AsInteger() >= 0;
      next = EndOfData(stream.position, isKnown ? static_cast<uint64_t>(length->AsInteger()) : kUnknownSize);
    }
    body_.parser.Discard(value);
    return next;
  }

  // What lies in a stream is not an object of this file, whatever it looks like.
  uint64_t EndOfData(uint64_t position, uint64_t length) {
    if (length <= body_.file->Size() - position && body_.IsEndOfStream(position + length)) return position + length;
    uint64_t const end = position + body_.FindEndOfStream(position);
    std::string_view const text = body_.file->View(end, 32);
    char const* const last = text.data() + text.size();
    char const* word = syntax::SkipSpace(text.data(), last);
    // Without its own end, the data may have run into the next object.
    return syntax::SkipWord(word, last, "endstream") ? end : position;
  }

  // Where "12 0 obj" begins, looking backwards from "obj".
  static size_t FindHeader(std::string_view text, size_t word) {
    size_t at = word;
    for (int i = 0; i < 2; i++) {
      size_t const before = at;
      while (at && syntax::IsSpace(text[at - 1])) at--;
      if (i && at == before) return std::string_view::npos;
      size_t const digits = at;
      while (at && syntax::IsDigit(text[at - 1])) at--;
      if (at == digits) return std::string_view::npos;
    }
    return at;
  }

  void NoteKind(uint32_t number, uint64_t position, std::string_view dictionary, bool isStream) {
    auto const says = [&](char const* name) { return dictionary.find(name) != std::string_view::npos; };
    if (!isStream && says("/Catalog")) found_.catalogs.push_back(number);
    bool const isLock = (says("/Standard") && says("/O") && says("/U")) || says("/Recipients");
    if (!isStream && isLock && says("/Filter") && says("/V")) found_.lock = number;
    if (isStream && says("/ObjStm")) found_.objectStreams.push_back(number);
    if (isStream && says("/XRef")) {
      found_.trailers.push_back(position);
      found_.lists.push_back(position);
    }
  }

  StoreBody& body_;
  std::vector<RawMark> marks_;
  Findings found_;
};

enum class Trailers : bool { Whole, Damaged };
// Whether there is one.
bool TakeTrailer(StoreBody& body, uint64_t position, Trailers wanted) {
  std::string_view const text = body.file->View(position, 4096);
  size_t at = 0;
  Value value;
  if (size_t const header = StoreBody::ReadHeader(text).size) at = header;
  Parser::Rules rules;
  rules.isRelaxed = wanted == Trailers::Damaged;
  bool const isGood = body.parser.Parse(text, at, rules, value) == Parser::Outcome::Good;
  body.MaySearch(isGood ? at : text.size());
  if (!isGood) return false;
  Node* const node = value.AsNode();
  bool const isTrailer = node && node->kind == Node::Kind::Dictionary;
  isTrailer ? AddToTrailer(body, static_cast<DictionaryNode*>(node)) : body.parser.Discard(value);
  return isTrailer;
}

void PutInTrailer(StoreBody& body, Atom key, EntryId object) {
  Entry& entry = body.entries[0];
  if (!entry.isRead) AddToTrailer(body, body.nodes.NewDictionary(2));
  auto& trailer = static_cast<DictionaryNode&>(*body.entries[0].value.AsNode());
  body.LetGo(Nodes::Remove(trailer, key));
  body.nodes.Add(trailer, key, Value::Reference(object));
}

// Where an object stream lies. The search for lost objects may have read it.
std::optional<uint64_t> FindPosition(Entry const& entry) {
  if (entry.state == Entry::State::InFile) return entry.position;
  Node* const node = entry.isRead ? entry.value.AsNode() : nullptr;
  if (!node || node->kind != Node::Kind::Stream || static_cast<StreamNode*>(node)->data) return std::nullopt;
  return static_cast<StreamNode*>(node)->position;
}

ObjectStreams::Stream const* FindStream(StoreBody& body, uint32_t number) {
  ObjectStreams::Stream const* stream = nullptr;  // what lies in a damaged one is lost
  Attempt([&] { stream = body.objectStreams.Find(number); });
  return stream;
}

// Whether the end of an object stream has been lost in the middle of its last object, or before it.
bool IsCutOff(StoreBody& body, std::string_view text) {
  size_t position = 0;
  Value value;
  bool const isWhole = body.parser.Parse(text, position, {}, value) == Parser::Outcome::Good;
  if (isWhole) body.parser.Discard(value);
  return !isWhole;
}

// Whether the file was cut off, as uploads are: then its last object may lack its end. What is left of that can be
// read.
void NoteEnd(StoreBody& body, Findings const& found) {
  if (found.objects.empty()) return;
  uint64_t const last = found.objects.back().position, size = body.file->Size();
  if (!found.trailers.empty() && found.trailers.back() >= last) return;
  constexpr uint64_t kEnd = 1024;
  uint64_t const end = std::max(last, size - std::min(size, kEnd));
  if (body.file->View(end, kEnd).find("%%EOF") != std::string_view::npos) return;  // others forget the trailer
  body.facts.isCutOff = true;

  constexpr size_t kLargest = 1 << 20;
  bool isWhole = body.FindEndWord(last) < size;
  std::string_view const text = body.file->View(last, kLargest);
  isWhole = isWhole || text.find("endobj") != std::string_view::npos;  // also right behind a value
  size_t position = StoreBody::ReadHeader(text).size;
  Value value;
  if (!isWhole && body.parser.Parse(text, position, {}, value) == Parser::Outcome::Good) {
    body.parser.Discard(value);
    char const* place = syntax::SkipSpace(text.data() + position, text.data() + text.size());
    isWhole = !syntax::SkipWord(place, text.data() + text.size(), "stream");
  }
  if (!isWhole) body.found.cutOff = body.entries.Find(found.objects.back().number);
}

void NoteLock(StoreBody& body, Findings const& found) {
  constexpr int kEnough = 3;
  body.found.lock = found.lock;
  body.found.isEncrypted = !found.packed && found.unreadable >= kEnough;
  constexpr int kManyLines = 16;  // chance gives one of 256 both characters
  body.found.isTakenForText = found.lines >= kManyLines && found.endedTwice == found.lines;
}

// Whether something is missing between the objects that are there. `lists` says where they lay.
bool LacksPieces(StoreBody& body, std::vector<ListedPlace> const& lists) {
  struct Place {
    uint64_t listed, found;
  };
  std::vector<Place> places;
  for (ListedPlace const& place : lists) {
    Entry const& entry = body.entries[place.id];
    if (entry.state == Entry::State::InFile) places.push_back({place.position, entry.position});
  }
  auto const isInPlace = [](Place const& place) { return place.listed == place.found; };
  auto const isBefore = [](Place const& a, Place const& b) { return a.found < b.found; };
  std::sort(places.begin(), places.end(), isBefore);
  auto const right = std::find_if(places.rbegin(), places.rend(), isInPlace);
  if (right == places.rend()) return false;
  constexpr uint64_t kLeast = 512;  // less may come from somebody who has edited the file by hand

  // Behind a gap, all lie as many bytes too early. Those of which only an older state is left lie earlier still.
  Place const last = places.back();
  auto const isEarly = [&](Place const& place) { return place.listed >= place.found + (last.listed - last.found); };
  if (last.listed >= last.found + kLeast &&
      std::all_of(places.begin(), places.end(), [&](Place const& p) { return isInPlace(p) || isEarly(p); })) {
    return true;
  }

  // Where somebody else has written to the file, too, objects of his are found in place of others.
  constexpr int kFew = 1;  // may be listed wrong
  auto const isReplaced = [&](Place const& place) {
    bool const isAmid = !isInPlace(place) && place.listed < right->listed;
    return isAmid && !StoreBody::ReadHeader(body.file->View(place.listed, 64)).size;
  };
  return std::count_if(places.begin(), places.end(), isReplaced) > kFew;
}

bool IsCatalog(StoreBody& body, EntryId id) {
  bool isCatalog = false;
  Attempt([&] {
    body.catalogEntry = id;
    Node* const node = body.Read(id).AsNode();
    if (!node || node->kind != Node::Kind::Dictionary) return;
    auto const& dictionary = static_cast<DictionaryNode const&>(*node);
    Value const* const pages = Nodes::Find(dictionary, Names::Pages);
    if (pages && pages->KindOf() == Value::Kind::Reference) body.pagesEntry = pages->AsReference();
    isCatalog = pages || body.Look(dictionary, Names::Type) == Value::Name(Names::Catalog);
  });
  return isCatalog;
}

}  // namespace

bool Repair(StoreBody& body) {
  if (body.damage == Damage::Refuse || body.facts.wasRepaired || !body.file) return false;
  Tolerance const tolerance(body, Damage::Guess);
  if (!body.hasNoLists) {
    body.entries.AskForAll();  // what they name and the search does not find is lost
    body.entries.TakeDamage();
    body.found.lists.Read(body);
  }
  Findings found = Search(body).Run();
  body.facts.wasRepaired = true;
  body.MeetDamage(Damage::Repair, "The cross-reference data are damaged.");
  body.facts.hasObjectStreams = false;
  body.found.catalogs = std::move(found.catalogs);
  body.found.objectStreams = std::move(found.objectStreams);
  body.objectStreams.Forget();
  body.entries.DropSource();
  std::vector<ListedPlace> listed;
  for (EntryId id = 1; id < body.entries.Count(); id++) {
    Entry& entry = body.entries[id];
    if (entry.state == Entry::State::InFile) listed.push_back({id, entry.position});
    if (entry.state == Entry::State::Changed || entry.state == Entry::State::Gone) continue;
    if (body.found.lists.Keep(id)) continue;
    entry.wasSaved = entry.wasSaved || entry.IsFromFile();
    // Nobody knows any more where a value that was read came from.
    entry.state = entry.isRead ? Entry::State::Changed : Entry::State::Unknown;
  }
  for (Findings::Object const& object : found.objects) {
    body.entries.NoteInFile(object.number);
    EntryId const id = body.entries.FindOrAdd(object.number);
    Entry& entry = body.entries[id];
    if (entry.isRead || !body.found.lists.Allow(id, object.position)) continue;
    entry.state = Entry::State::InFile;
    entry.position = object.position;
    entry.generation = object.generation;
  }
  if (body.hasNoLists) listed = LearnWhatIsLost(body, found.lists);
  body.facts.hasGap = LacksPieces(body, listed);
  // What a damaged one says may be cut off. So it counts only where the others say nothing.
  bool hasTrailer = false;
  for (Trailers const wanted : {Trailers::Whole, Trailers::Damaged}) {
    for (auto trailer = found.trailers.rbegin(); trailer != found.trailers.rend() && body.MaySearch(0); ++trailer) {
      if (!body.found.lists.Allow(kNoEntry, *trailer)) continue;
      bool const isThere = TakeTrailer(body, *trailer, wanted);
      hasTrailer |= isThere && wanted == Trailers::Whole;
    }
  }
  body.found.lacksTrailer = !hasTrailer;
  NoteEnd(body, found);
  NoteLock(body, found);
  return true;
}

void FailForLostKey() { Fail(EngineError::Damaged, "It is encrypted, and a part that reading it takes is missing."); }

void TakeLostLock(StoreBody& body) {
  Node* const node = body.entries[0].value.AsNode();
  Value const* const place = node ? Nodes::Find(static_cast<DictionaryNode const&>(*node), Names::Encrypt) : nullptr;
  Node* const named = place ? body.Follow(*place).AsNode() : nullptr;
  bool const isNamed = named && named->kind == Node::Kind::Dictionary;
  // Of a reference that was cut off, its number may be left.
  bool const isLed = place && (place->KindOf() == Value::Kind::Reference || place->KindOf() == Value::Kind::Integer);
  bool const mayBeEncrypted = place ? isLed : body.found.lacksTrailer;
  uint32_t lock = 0;
  if (mayBeEncrypted && !isNamed) {
    if (!body.facts.wasRepaired && body.damage == Damage::Repair) NoteLock(body, Search(body).Run());
    lock = body.found.lock;
    if (!lock && body.found.isEncrypted) FailForLostKey();
  }
  body.found.lock = lock;
  bool const isUnreadable = body.facts.wasRepaired && !place && !lock && body.found.isEncrypted;
  body.facts.isGarbled = isUnreadable || body.found.isTakenForText;
  if (lock) PutInTrailer(body, Names::Encrypt, body.entries.FindOrAdd(lock));
}

void FinishRepair(StoreBody& body) {
  std::vector<uint32_t> const streams = std::move(body.found.objectStreams);
  body.found.objectStreams.clear();
  std::unordered_set<uint32_t> done;
  for (uint32_t const number : streams) {
    EntryId const id = body.entries.Find(number);
    std::optional<uint64_t> const position = FindPosition(body.entries[id]);
    if (!done.insert(number).second || !position) continue;
    ObjectStreams::Stream const* const stream = FindStream(body, number);
    if (!stream) continue;
    body.facts.hasObjectStreams = true;
    for (uint32_t index = 0; index < stream->objects.size(); index++) {
      uint32_t const object = stream->objects[index].number;
      if (!object || object > INT32_MAX) continue;
      body.entries.NoteInFile(object);
      EntryId const packed = body.entries.FindOrAdd(object);
      Entry& entry = body.entries[packed];
      bool const isNewer = entry.state == Entry::State::InFile && entry.position > *position;
      if (entry.isRead || isNewer || !body.found.lists.Allow(packed, *position)) continue;
      std::string_view const text(stream->text.data() + stream->objects[index].position,
                                  stream->objects[index].end - stream->objects[index].position);
      if (stream->objects[index].end == stream->text.size() && IsCutOff(body, text)) {
        entry.wasSaved = true;  // and lost
        continue;
      }
      entry.state = Entry::State::InObjectStream;
      entry.stream = number;
      entry.index = index;
      entry.generation = 0;
      if (text.find("/Catalog") != std::string_view::npos) body.found.catalogs.push_back(object);
    }
  }
  if (HasCatalog(body)) return;
  for (auto number = body.found.catalogs.rbegin(); number != body.found.catalogs.rend(); ++number) {
    EntryId const id = body.entries.Find(*number);
    if (id == kNoEntry || !IsCatalog(body, id)) continue;
    PutInTrailer(body, Names::Root, id);
    return;
  }
}

bool RepairAll(StoreBody& body) {
  bool const wasRepaired = body.facts.wasRepaired;
  // Where this comes amid the reading of an object stream, the repair needs to read it, too.
  std::vector<uint32_t> const reading = body.objectStreams.SetReading({});
  bool isRepaired = false;
  try {
    isRepaired = Repair(body);
    if (isRepaired) FinishRepair(body);
    body.objectStreams.SetReading(reading);
  } catch (...) {
    body.objectStreams.SetReading(reading);
    body.facts.wasRepaired = wasRepaired;
    body.entries.NoteDamage();
    throw;
  }
  if (isRepaired && body.missesLost) body.MissPieces();
  return isRepaired;
}

namespace {

// What cross-reference data leave out.
std::vector<uint32_t> FindLost(StoreBody& body) {
  std::vector<uint32_t> lost;
  auto const take = [&](uint32_t number) {
    EntryId const id = body.entries.Find(number);
    if (id == kNoEntry || (body.entries[id].IsMissing() && !body.entries[id].wasFreed)) lost.push_back(number);
  };
  Findings const found = Search(body).Run();
  for (Findings::Object const& object : found.objects) take(object.number);

  std::sort(lost.begin(), lost.end());
  size_t const outside = lost.size();

  // Only the streams of which something is missing are unpacked.
  std::unordered_map<uint32_t, uint32_t> known;  // objects by the number of their stream
  if (!found.objectStreams.empty()) body.entries.AskForAll();
  for (EntryId id = 1; id < body.entries.Count() && !found.objectStreams.empty(); id++) {
    if (body.entries[id].state == Entry::State::InObjectStream) known[body.entries[id].stream]++;
  }
  for (uint32_t const number : found.objectStreams) {
    EntryId const id = body.entries.Find(number);
    // Where a stream is left out itself, all may be lost that is in it.
    if (std::binary_search(lost.begin(), lost.begin() + outside, number)) lost.push_back(0);
    if (id == kNoEntry || body.entries[id].state != Entry::State::InFile) continue;
    Node* const node = body.Read(id).AsNode();
    if (!node || node->kind != Node::Kind::Stream) continue;
    Value const count = body.Look(*static_cast<StreamNode*>(node)->dictionary, Names::N);
    if (count.KindOf() != Value::Kind::Integer || known[number] >= static_cast<uint32_t>(count.AsInteger())) continue;
    ObjectStreams::Stream const* const stream = FindStream(body, number);
    for (size_t i = 0; stream && i < stream->objects.size(); i++) take(stream->objects[i].number);
  }
  std::sort(lost.begin(), lost.end());
  return lost;
}

}  // namespace

bool IsLost(StoreBody& body, EntryId id) {
  Entry const entry = body.entries[id];
  if (entry.state == Entry::State::Free && entry.position != Entry::kNowhere) {
    // A line that is called free and still leads to the object. A 0 leads to the comment before the first one.
    std::string_view const text = body.file->View(body.facts.start + entry.position, 32);
    bool const isNumber = !text.empty() && text[0] >= '0' && text[0] <= '9';
    if (entry.number && isNumber && StoreBody::ReadHeader(text).number == entry.number) return true;
  }
  if (!entry.number || entry.wasFreed) return false;
  if (!body.found.lost) {
    Tolerance const tolerance(body, Damage::Accept);
    body.found.lost.emplace();  // the search reads objects, too
    try {
      body.found.lost = FindLost(body);
    } catch (...) {
      body.found.lost.reset();
      throw;
    }
  }
  bool const mayBeAny = !body.found.lost->empty() && !body.found.lost->front();
  return mayBeAny || std::binary_search(body.found.lost->begin(), body.found.lost->end(), entry.number);
}

void ForgetObjects(StoreBody& body) {
  for (EntryId id = 1; id < body.entries.Count(); id++) {
    Entry& entry = body.entries[id];
    if (!entry.isRead || !entry.IsFromFile() || entry.hasHandle) continue;
    body.parser.Discard(std::exchange(entry.value, {}));
    entry.isRead = false;
  }
}

bool HasCatalog(StoreBody& body) {
  Node* const trailer = body.entries[0].value.AsNode();
  if (!trailer) return false;
  Value const* const root = Nodes::Find(static_cast<DictionaryNode const&>(*trailer), Names::Root);
  return root && root->KindOf() == Value::Kind::Reference && IsCatalog(body, root->AsReference());
}

}  // namespace objects
