#include "engine/objects/stream.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/objects/names.h"
#include "engine/objects/syntax.h"

using objects::DictionaryNode;
using objects::Node;
using objects::StreamNode;
using objects::Value;

namespace objects {
namespace {

constexpr size_t kLargestInMemory = size_t{1} << 16;

// Small structures may be packed a thousandfold.
constexpr size_t kStructureRatio = 256;
constexpr size_t kSmallStructure = size_t{1} << 24;
constexpr size_t kLargestStructure = size_t{1} << 30;

// Each filter of a stream reads from the one before it.
constexpr size_t kMostFilters = 64;

// The values of an entry that is one value or an array of them.
std::vector<Value> ListOf(StoreCore& core, Value const* place) {
  Value const value = place ? core.Follow(*place) : Value();
  Node* const node = value.AsNode();
  if (!node || node->kind != Node::Kind::Array)
    return value.IsNull() ? std::vector<Value>() : std::vector<Value>{value};
  std::vector<Value> list;
  auto const& array = static_cast<ArrayNode const&>(*node);
  // By index, since reading an item may move the entries, but nothing changes the array.
  for (uint32_t i = 0; i < array.size; i++) list.push_back(core.Follow(array.items[i]));
  return list;
}

DictionaryNode const* AsDictionary(Value value) {
  Node* const node = value.AsNode();
  return node && node->kind == Node::Kind::Dictionary ? static_cast<DictionaryNode const*>(node) : nullptr;
}

int IntegerIn(StoreCore& core, DictionaryNode const& dictionary, Atom key, int otherwise) {
  Value const value = core.Look(dictionary, key);
  return value.KindOf() == Value::Kind::Integer ? value.AsInteger() : otherwise;
}

FilterParameters ParametersOf(StoreCore& core, DictionaryNode const* dictionary) {
  FilterParameters parameters;
  if (!dictionary) return parameters;
  parameters.predictor = IntegerIn(core, *dictionary, Names::Predictor, parameters.predictor);
  parameters.colors = IntegerIn(core, *dictionary, Names::Colors, parameters.colors);
  parameters.bitsPerComponent = IntegerIn(core, *dictionary, Names::BitsPerComponent, parameters.bitsPerComponent);
  parameters.columns = IntegerIn(core, *dictionary, Names::Columns, parameters.columns);
  parameters.earlyChange = IntegerIn(core, *dictionary, Names::EarlyChange, parameters.earlyChange);
  return parameters;
}

// Some writers use the short key of inline images. With a file there, the data lie in that file.
Value const* FilterEntry(StoreCore& core, DictionaryNode const& dictionary) {
  if (Value const* const filter = Nodes::Find(dictionary, Names::Filter)) return filter;
  Value const* const other = Nodes::Find(dictionary, Names::F);
  if (!other) return nullptr;
  std::vector<Value> const list = ListOf(core, other);
  bool const isFilter = std::all_of(list.begin(), list.end(), [](Value v) { return v.KindOf() == Value::Kind::Name; });
  if (!isFilter) Refuse("A stream whose data are in another file");
  return other;
}

class HeldReader : public Reader {
 public:
  explicit HeldReader(std::shared_ptr<HeldData const> data) : data_(std::move(data)) {}

  size_t Read(char* buffer, size_t count) override {
    count = static_cast<size_t>(std::min<uint64_t>(count, data_->size - position_));
    if (data_->file) {
      count = data_->file->Read(data_->position + position_, buffer, count);
    } else if (count) {
      std::memcpy(buffer, data_->bytes.data() + position_, count);
    }
    position_ += count;
    return count;
  }

 private:
  std::shared_ptr<HeldData const> const data_;
  uint64_t position_ = 0;
};

// Passes on to a writer that somebody else owns.
class PassingWriter : public Writer {
 public:
  explicit PassingWriter(Writer& target) : target_(target) {}
  void Write(std::string_view bytes) override { target_.Write(bytes); }

 private:
  Writer& target_;
};

}  // namespace

std::vector<Filter> FiltersOf(StoreCore& core, DictionaryNode const& dictionary) {
  std::vector<Value> const names = ListOf(core, FilterEntry(core, dictionary));
  if (names.empty()) return {};
  if (names.size() > kMostFilters) Fail(EngineError::Damaged);
  Value const* parameters = Nodes::Find(dictionary, Names::DecodeParms);
  if (!parameters) parameters = Nodes::Find(dictionary, Names::DP);
  std::vector<Value> const list = ListOf(core, parameters);
  std::vector<Filter> filters;
  for (size_t i = 0; i < names.size(); i++) {
    if (names[i].KindOf() != Value::Kind::Name) Fail(EngineError::Damaged);
    std::string_view const name = AtomText(names[i].AsName());
    if (KindOfFilter(name) == FilterKind::Crypt) continue;
    filters.push_back({name, ParametersOf(core, i < list.size() ? AsDictionary(list[i]) : nullptr)});
  }
  return filters;
}

std::optional<CryptFilter> FindCryptFilter(StoreCore& core, DictionaryNode const& dictionary) {
  Value const* const filter = Nodes::Find(dictionary, Names::Filter);
  if (!filter) return std::nullopt;
  std::vector<Value> const names = ListOf(core, filter);
  std::vector<Value> const parameters = ListOf(core, Nodes::Find(dictionary, Names::DecodeParms));
  for (size_t i = 0; i < names.size(); i++) {
    if (names[i] != Value::Name(Names::Crypt)) continue;
    DictionaryNode const* const entry = i < parameters.size() ? AsDictionary(parameters[i]) : nullptr;
    Value const name = entry ? core.Look(*entry, Names::Name) : Value();
    return CryptFilter{i, name.IsNull() || name == Value::Name(Names::Identity)};
  }
  return std::nullopt;
}

CryptMethod CryptMethodOf(StoreCore& core, StreamNode const& stream) {
  if (!core.encryption || stream.data) return CryptMethod::None;
  return CryptMethodFor(core, stream, core.encryption->Entries());
}

CryptMethod CryptMethodFor(StoreCore& core, StreamNode const& stream, EncryptionEntries const& entries) {
  Value const type = core.Look(*stream.dictionary, Names::Type);
  if (type == Value::Name(Names::XRef)) return CryptMethod::None;
  if (type == Value::Name(Names::Metadata) && !entries.encryptMetadata) return CryptMethod::None;
  if (std::optional<CryptFilter> const filter = FindCryptFilter(core, *stream.dictionary)) {
    // Nearly all files name only one, and may use it for some streams alone.
    if (filter->isPlain) return CryptMethod::None;
    return entries.streams != CryptMethod::None ? entries.streams : entries.embeddedFiles;
  }
  // Embedded files need not say their type, but have parameters that no other stream has.
  bool const isFile = type.IsNull() ? AsDictionary(core.Look(*stream.dictionary, Names::Params)) != nullptr
                                    : type == Value::Name(Names::EmbeddedFile);
  return isFile ? entries.embeddedFiles : entries.streams;
}

void CopyAll(Reader& from, Writer& to) {
  std::unique_ptr<char[]> const buffer(new char[1 << 16]);
  while (size_t const read = from.Read(buffer.get(), 1 << 16)) to.Write({buffer.get(), read});
  to.Finish();
}

uint64_t SizeOf(Reader& reader, uint64_t most) {
  std::unique_ptr<char[]> const buffer(new char[1 << 16]);
  uint64_t size = 0;
  while (size_t const read = size < most ? reader.Read(buffer.get(), 1 << 16) : 0) size += read;
  return std::min(size, most);
}

HoldingWriter::~HoldingWriter() {
  if (spool_) spool_->isInUse = false;
}

void HoldingWriter::Write(std::string_view bytes) {
  if (!data_->file && data_->bytes.size() + bytes.size() > kLargestInMemory) {
    // Whoever delivers the data may make another stream meanwhile; that one gets a spool of its own.
    if (!core_.spool || core_.spool->isInUse) {
      core_.spool = std::make_shared<Spool>();
      core_.spool->file = MakeTemporaryFile();
    }
    spool_ = core_.spool;
    spool_->isInUse = true;
    data_->file = spool_->file;
    data_->position = spool_->size;
    data_->file->Write(data_->position, data_->bytes.data(), data_->bytes.size());
    data_->bytes = {};
  }
  if (data_->file) {
    data_->file->Write(data_->position + data_->size, bytes.data(), bytes.size());
  } else {
    data_->bytes += bytes;
  }
  data_->size += bytes.size();
}

std::shared_ptr<HeldData const> HoldingWriter::Take() {
  if (spool_) spool_->size = data_->position + data_->size;
  return std::move(data_);
}

StreamNode* CopyStream(StoreCore& core, StreamNode const& stream) {
  Node* const dictionary = core.CopyTo(core, Value(stream.dictionary)).AsNode();
  StreamNode* const copy = core.nodes.NewStream(static_cast<DictionaryNode*>(dictionary));
  CryptMethod const method = CryptMethodOf(core, stream);
  if (stream.data) {
    SetData(core, *copy, stream.data->held);
  } else if (method == CryptMethod::None || method == CryptMethod::Aes256) {
    copy->position = stream.position;
    copy->size = stream.size;
  } else {  // they are encrypted with the number of the other object
    HoldingWriter data(core);
    CopyAll(*OpenStored(core, stream), data);
    SetData(core, *copy, data.Take());
  }
  return copy;
}

void SetData(StoreCore& core, StreamNode& stream, std::shared_ptr<HeldData const> data) {
  if (!stream.data) stream.data = new StreamData;
  stream.data->held = std::move(data);
  core.hasHeldData = true;
}

std::unique_ptr<Reader> OpenStored(StoreCore& core, StreamNode const& stream) {
  if (stream.data) return std::make_unique<HeldReader>(stream.data->held);
  uint64_t const size = core.SizeInFile(stream);
  std::unique_ptr<Reader> reader = core.file->Open(stream.position, size);
  CryptMethod const method = CryptMethodOf(core, stream);
  if (method == CryptMethod::None) return reader;
  Entry const& entry = core.entries[stream.id];
  return core.encryption->DecryptStream(method, entry.number, entry.generation, std::move(reader));
}

std::string DecodeStructure(StoreCore& core, StreamNode const& stream, size_t expectedSize, size_t limit) {
  std::string bytes;
  std::string_view text;
  uint64_t const size = core.SizeInFile(stream);
  if (CryptMethodOf(core, stream) == CryptMethod::None) {
    text = core.file->View(stream.position, static_cast<size_t>(size)).substr(0, static_cast<size_t>(size));
  } else {
    text = bytes = ReadAll(*OpenStored(core, stream));
  }
  limit = std::min({limit, kLargestStructure, std::max(kSmallStructure, text.size() * kStructureRatio)});
  std::vector<Filter> const filters = FiltersOf(core, *stream.dictionary);  // of a structure, no entry is a reference
  if (filters.empty()) return std::string(text);
  bool const isPlainFlate =
      filters.size() == 1 && filters[0].name == "FlateDecode" && filters[0].parameters.predictor < 2;
  if (isPlainFlate) return Inflate(text, std::min(expectedSize, limit), limit);
  for (Filter const& filter : filters) {
    std::string decoded = Decode(filter.name, filter.parameters, text, limit);
    bytes = std::move(decoded);
    text = bytes;
  }
  return bytes;
}

}  // namespace objects

std::unique_ptr<Reader> OpenStream(QorObj stream, StreamMode mode) {
  objects::Found const found = objects::Find(stream);
  StoreCore* const core = found.core;
  StreamNode const* const node = found.Stream();
  if (!node) Fail(EngineError::BadObject);
  std::unique_ptr<Reader> reader = objects::OpenStored(*core, *node);
  if (mode == StreamMode::Stored) return reader;
  if (mode != StreamMode::Decoded && mode != StreamMode::FullyDecoded) Fail(EngineError::BadArgument);
  for (objects::Filter const& filter : objects::FiltersOf(*core, *node->dictionary)) {
    if (KindOfFilter(filter.name) == FilterKind::Image) {
      if (mode == StreamMode::Decoded) break;
      Refuse("Decoding " + std::string(filter.name));
    }
    reader = Decode(filter.name, filter.parameters, std::move(reader));
  }
  return reader;
}

uint64_t GetStreamLength(QorObj stream) {
  objects::Found const found = objects::Find(stream);
  StoreCore* const core = found.core;
  StreamNode const* const node = found.Stream();
  if (!node) return 0;
  // Callers ask before they read, often more than once.
  StoreCore::KnownLength& known = core->knownLength;
  if (known.stream == node && known.changeCount == core->changeCount) return known.length;
  uint64_t length = 0;
  EngineError const error = StatusOf([&] {
    std::vector<objects::Filter> const filters = objects::FiltersOf(*core, *node->dictionary);
    bool const isPlain = filters.empty() || KindOfFilter(filters.front().name) == FilterKind::Image;
    if (isPlain && node->data) {
      length = node->data->held->size;
    } else if (isPlain && objects::CryptMethodOf(*core, *node) == CryptMethod::None) {
      length = core->SizeInFile(*node);
    } else {
      // A small file can hold data that nobody will ever have decoded.
      length = objects::SizeOf(*OpenStream(stream, StreamMode::Decoded), INT32_MAX);
    }
  });
  // Whoever opens the stream learns what is wrong with it.
  bool const isRefused = error == EngineError::Damaged || error == EngineError::Unsupported;
  if (error != EngineError::None && !isRefused) Fail(error);
  known = {node, core->changeCount, length};
  return length;
}

int64_t GetStreamPosition(QorObj stream) {
  StreamNode const* const node = objects::Find(stream).Stream();
  return node && !node->data ? static_cast<int64_t>(node->position) : -1;
}

QorObj GetStreamDictionary(QorObj stream) {
  objects::Found const found = objects::Find(stream);
  StoreCore* const core = found.core;
  StreamNode const* const node = found.Stream();
  if (!node) return {};
  Value dictionary(node->dictionary);
  return core->HandOut(dictionary);
}

namespace {

// The entries that a new stream gets, or that are put over those of an old one.
QorObj MakeEntries(StoreCore& core, QorObj dictionary, QorObj parameters) {
  QorObj const entries = NewDictionary(core.Handle());
  EnumerateEntries(dictionary, [&](QorObj key, QorObj value) {
    if (GetName(key) != Names::Length) PutEntry(entries, GetName(key), value);
    return true;
  });
  if (!IsNull(parameters)) PutEntry(entries, Names::DecodeParms, parameters);
  return entries;
}

std::shared_ptr<HeldData const> Encode(StoreCore& core, QorObj entries, Reader& data, Encoding encoding) {
  objects::HoldingWriter target(core);
  std::unique_ptr<Writer> writer = std::make_unique<objects::PassingWriter>(target);
  if (encoding == Encoding::ByFilter) {
    for (objects::Filter const& filter : objects::FiltersOf(core, *objects::Find(entries).Dictionary())) {
      writer = Encode(filter.name, filter.parameters, std::move(writer));
    }
  }
  objects::CopyAll(data, *writer);
  return target.Take();
}

// Takes the entries over.
void PutData(StoreCore& core, StreamNode& stream, DictionaryNode& entries, std::shared_ptr<HeldData const> data) {
  for (uint32_t i = 0; i < entries.size; i++) {
    Atom const key = entries.Keys()[i];
    if (key != Atom::None) core.Put(*stream.dictionary, key, std::exchange(entries.values[i], {}));
  }
  Value const length = data->size <= INT32_MAX ? Value::Integer(static_cast<int32_t>(data->size))
                                               : Value(core.nodes.NewNumber(std::to_string(data->size), false));
  core.Put(*stream.dictionary, Names::Length, length);
  objects::SetData(core, stream, std::move(data));
}

}  // namespace

QorObj NewStream(QorDoc store, Reader& data, Encoding encoding, QorObj dictionary, QorObj parameters) {
  StoreCore* const core = StoreCore::Find(static_cast<uint32_t>(store.value));
  if (!core) Fail(EngineError::NoObjectStore);
  QorObj const entries = MakeEntries(*core, dictionary, parameters);
  std::shared_ptr<HeldData const> held = Encode(*core, entries, data, encoding);
  StreamNode* const stream = core->nodes.NewStream(core->nodes.NewDictionary(0));
  EntryId const id = core->AddObject(Value(stream));
  PutData(*core, *stream, *objects::Find(entries).Dictionary(), std::move(held));
  Destroy(entries);
  return core->HandOut(id);
}

void ReplaceStreamData(QorObj stream, Reader& data, Encoding encoding, QorObj dictionary, QorObj parameters) {
  objects::Found const found = objects::Find(stream);
  if (!found.Stream()) Fail(EngineError::BadObject);
  QorObj const entries = MakeEntries(*found.core, dictionary, parameters);
  std::shared_ptr<HeldData const> held = Encode(*found.core, entries, data, encoding);
  StreamNode* const node = objects::Find(stream).Stream();  // the source of the data may have destroyed it
  if (!node) Fail(EngineError::BadObject);
  for (Atom const key : {Names::Filter, Names::DecodeParms, Names::F, Names::FFilter, Names::FDecodeParms, Names::DL}) {
    found.core->Remove(*node->dictionary, key);
  }
  PutData(*found.core, *node, *objects::Find(entries).Dictionary(), std::move(held));
  Destroy(entries);
}
