#include "engine/objects/repair.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "engine/base/error.h"
#include "engine/objects/cross_reference.h"
#include "engine/objects/names.h"
#include "engine/objects/syntax.h"

namespace objects {
namespace {

constexpr size_t kLongestWord = 32;  // "trailer", or the header of an object

// What is damaged is passed over, but not what could not be read just now.
void PassOnFailure(CoreError const& error) {
  if (error.Code() == EngineError::FileNotReadable) throw error;
}

class Search {
 public:
  explicit Search(StoreCore& core) : core_(core) {}

  // The objects count in the order of the file: the last one with a number is the newest.
  void Run() {
    uint64_t const size = core_.file->Size();
    uint64_t place = 0;
    while (place < size) {
      std::string_view const text = core_.file->View(place, 4096);
      if (text.empty()) break;
      size_t const word = text.find("obj");
      NoteTrailers(place, text.substr(0, word));
      if (word != std::string_view::npos) {
        place = TakeObject(place + word);
      } else if (place + text.size() >= size) {
        break;
      } else {
        place += text.size() - kLongestWord;
      }
    }
    for (auto trailer = trailers_.rbegin(); trailer != trailers_.rend() && core_.MaySearch(0); ++trailer) {
      TakeTrailer(*trailer);
    }
  }

 private:
  void NoteTrailers(uint64_t place, std::string_view text) {
    for (size_t at = text.find("trailer"); at != std::string_view::npos; at = text.find("trailer", at + 1)) {
      if (trailers_.empty() || trailers_.back() < place + at + 7) trailers_.push_back(place + at + 7);
    }
  }

  // Answers where to go on.
  uint64_t TakeObject(uint64_t word) {
    uint64_t const next = word + 3;
    uint64_t const from = word - std::min<uint64_t>(word, kLongestWord);
    std::string_view text = core_.file->View(from, 4096);
    size_t const first = FindHeader(text, static_cast<size_t>(word - from));
    if (first == std::string_view::npos) return next;
    text.remove_prefix(first);
    StoreCore::Header const header = StoreCore::ReadHeader(text);
    if (!header.size) return next;

    uint64_t const position = from + first;
    Entry& entry = core_.entries[core_.entries.FindOrAdd(header.number)];
    if (!entry.isRead) {
      entry.state = Entry::State::InFile;
      entry.position = position;
      entry.generation = header.generation;
    }
    if (!core_.MaySearch(0)) return next;
    text = text.substr(0, 4096);
    char const* const end = text.data() + text.size();
    char const* const place = SkipSpace(text.data() + header.size, end);
    marks_.clear();
    size_t const size = ScanValue({place, static_cast<size_t>(end - place)}, marks_);
    if (!size || size == kTooShort) {
      core_.MaySearch(text.size());
      std::string_view const body = text.substr(0, text.find("endobj"));
      NoteKind(header.number, position, body, body.find("stream") != std::string_view::npos);
      return TakeLargeObject(position, next);
    }
    std::string_view const value(place, size);
    char const* data = SkipSpace(place + size, end);
    bool const isStream = SkipWord(data, end, "stream");
    NoteKind(header.number, position, value, isStream);
    if (!isStream) return position + (place + size - text.data());

    uint64_t length = kUnknownSize;
    for (RawMark const& mark : marks_) {
      char const* digits = value.data() + mark.position;
      if (mark.kind == RawMark::Kind::Length && mark.target == kNoEntry) {
        ReadNumber(digits, digits + mark.size, length, core_.file->Size());
      }
    }
    while (data < end && (*data == ' ' || *data == '\r')) data++;
    if (data < end && *data == '\n') data++;
    return EndOfData(position + (data - text.data()), length);
  }

  // One that does not fit into the text, or that only the parser understands.
  uint64_t TakeLargeObject(uint64_t position, uint64_t next) {
    StoreCore::Header header;
    Value value;
    try {
      if (core_.ParseObjectAt(position, header, value) != StoreCore::Outcome::Good) return next;
    } catch (CoreError const& error) {
      PassOnFailure(error);
      return next;
    }
    Node* const node = value.AsNode();
    if (node && node->kind == Node::Kind::Stream) {
      auto const& stream = static_cast<StreamNode const&>(*node);
      Value const* const length = Nodes::Find(*stream.dictionary, Names::Length);
      bool const isKnown = length && length->KindOf() == Value::Kind::Integer && length->AsInteger() >= 0;
      next = EndOfData(stream.position, isKnown ? static_cast<uint64_t>(length->AsInteger()) : kUnknownSize);
    }
    core_.parser.Discard(value);
    return next;
  }

  // What lies in a stream is not an object of this file, whatever it looks like.
  uint64_t EndOfData(uint64_t position, uint64_t length) {
    if (length <= core_.file->Size() - position && core_.IsEndOfStream(position + length)) return position + length;
    uint64_t const end = position + core_.FindEndOfStream(position);
    std::string_view const text = core_.file->View(end, 32);
    char const* const last = text.data() + text.size();
    char const* word = SkipSpace(text.data(), last);
    // Without its own end, the data may have run into the next object.
    return SkipWord(word, last, "endstream") ? end : position;
  }

  // Where "12 0 obj" begins, looking backwards from "obj".
  static size_t FindHeader(std::string_view text, size_t word) {
    size_t at = word;
    for (int i = 0; i < 2; i++) {
      size_t const before = at;
      while (at && IsSpace(text[at - 1])) at--;
      if (i && at == before) return std::string_view::npos;
      size_t const digits = at;
      while (at && IsDigit(text[at - 1])) at--;
      if (at == digits) return std::string_view::npos;
    }
    return at;
  }

  void NoteKind(uint32_t number, uint64_t position, std::string_view dictionary, bool isStream) {
    auto const says = [&](char const* name) { return dictionary.find(name) != std::string_view::npos; };
    if (!isStream && says("/Catalog")) core_.foundCatalogs.push_back(number);
    if (isStream && says("/ObjStm")) core_.foundObjectStreams.push_back(number);
    if (isStream && says("/XRef")) trailers_.push_back(position);
  }

  void TakeTrailer(uint64_t position) {
    std::string_view const text = core_.file->View(position, 4096);
    size_t at = 0;
    Value value;
    if (size_t const header = StoreCore::ReadHeader(text).size) at = header;
    Parser::Rules rules;
    rules.isRelaxed = true;
    if (core_.parser.Parse(text, at, rules, value) != Parser::Outcome::Good) return;
    core_.MaySearch(at);
    Node* const node = value.AsNode();
    if (!node || node->kind != Node::Kind::Dictionary) return core_.parser.Discard(value);
    AddToTrailer(core_, static_cast<DictionaryNode*>(node));
  }

  StoreCore& core_;
  std::vector<RawMark> marks_;
  std::vector<uint64_t> trailers_;  // places of their dictionaries, or of cross-reference streams
};

void SetRoot(StoreCore& core, EntryId catalog) {
  Entry& entry = core.entries[0];
  if (!entry.isRead) AddToTrailer(core, core.nodes.NewDictionary(2));
  auto& trailer = static_cast<DictionaryNode&>(*core.entries[0].value.AsNode());
  core.LetGo(Nodes::Remove(trailer, Names::Root));
  core.nodes.Add(trailer, Names::Root, Value::Reference(catalog));
}

ObjectStreams::Stream const* FindStream(StoreCore& core, uint32_t number) {
  try {
    return core.objectStreams.Find(number);
  } catch (CoreError const& error) {
    PassOnFailure(error);
    return nullptr;  // what lies in it is lost
  }
}

bool IsCatalog(StoreCore& core, EntryId id) {
  try {
    core.catalogEntry = id;
    Node* const node = core.Read(id).AsNode();
    if (!node || node->kind != Node::Kind::Dictionary) return false;
    auto const& dictionary = static_cast<DictionaryNode const&>(*node);
    Value const* const pages = Nodes::Find(dictionary, Names::Pages);
    if (pages && pages->KindOf() == Value::Kind::Reference) core.pagesEntry = pages->AsReference();
    return pages || core.Look(dictionary, Names::Type) == Value::Name(Names::Catalog);
  } catch (CoreError const& error) {
    PassOnFailure(error);
    return false;
  }
}

}  // namespace

bool Repair(StoreCore& core) {
  if (core.damage == Damage::Refuse || core.facts.wasRepaired || !core.file) return false;
  core.facts.wasRepaired = true;
  core.Record(EngineError::Damaged, "The cross-reference data are damaged.");
  core.facts.hasObjectStreams = false;
  core.foundCatalogs.clear();
  core.foundObjectStreams.clear();
  core.objectStreams.Forget();
  core.entries.DropSource();
  for (EntryId id = 1; id < core.entries.Count(); id++) {
    Entry& entry = core.entries[id];
    if (entry.state == Entry::State::Changed || entry.state == Entry::State::Gone) continue;
    entry.wasSaved = entry.wasSaved || entry.IsFromFile();
    // Nobody knows any more where a value that was read came from.
    entry.state = entry.isRead ? Entry::State::Changed : Entry::State::Unknown;
  }
  Search(core).Run();
  return true;
}

void FinishRepair(StoreCore& core) {
  std::vector<uint32_t> const streams = std::move(core.foundObjectStreams);
  core.foundObjectStreams.clear();
  std::unordered_set<uint32_t> done;
  for (uint32_t const number : streams) {
    EntryId const id = core.entries.Find(number);
    if (!done.insert(number).second || core.entries[id].state != Entry::State::InFile) continue;
    uint64_t const position = core.entries[id].position;
    ObjectStreams::Stream const* const stream = FindStream(core, number);
    if (!stream) continue;
    core.facts.hasObjectStreams = true;
    for (uint32_t index = 0; index < stream->objects.size(); index++) {
      uint32_t const object = stream->objects[index].number;
      if (!object || object > INT32_MAX) continue;
      Entry& entry = core.entries[core.entries.FindOrAdd(object)];
      bool const isNewer = entry.state == Entry::State::InFile && entry.position > position;
      if (entry.isRead || isNewer) continue;
      entry.state = Entry::State::InObjectStream;
      entry.stream = number;
      entry.index = index;
      entry.generation = 0;
      std::string_view const text(stream->text.data() + stream->objects[index].position,
                                  stream->objects[index].end - stream->objects[index].position);
      if (text.find("/Catalog") != std::string_view::npos) core.foundCatalogs.push_back(object);
    }
  }
  if (HasCatalog(core)) return;
  for (auto number = core.foundCatalogs.rbegin(); number != core.foundCatalogs.rend(); ++number) {
    EntryId const id = core.entries.Find(*number);
    if (id == kNoEntry || !IsCatalog(core, id)) continue;
    SetRoot(core, id);
    return;
  }
}

bool RepairAll(StoreCore& core) {
  bool const wasRepaired = core.facts.wasRepaired;
  try {
    if (!Repair(core)) return false;
    FinishRepair(core);
    return true;
  } catch (...) {
    core.facts.wasRepaired = wasRepaired;
    core.entries.NoteDamage();
    throw;
  }
}

void ForgetObjects(StoreCore& core) {
  for (EntryId id = 1; id < core.entries.Count(); id++) {
    Entry& entry = core.entries[id];
    if (!entry.isRead || !entry.IsFromFile() || entry.hasHandle) continue;
    core.parser.Discard(std::exchange(entry.value, {}));
    entry.isRead = false;
  }
}

bool HasCatalog(StoreCore& core) {
  Node* const trailer = core.entries[0].value.AsNode();
  if (!trailer) return false;
  Value const* const root = Nodes::Find(static_cast<DictionaryNode const&>(*trailer), Names::Root);
  return root && root->KindOf() == Value::Kind::Reference && IsCatalog(core, root->AsReference());
}

}  // namespace objects
