/*
 * Reads, decodes, measures, creates and replaces the data of streams. A stream's bytes lie in the
 * file at a position or hang on the node as new data, which are packed, still plain, or left in a
 * file. Reading resolves the handle, opens the stored bytes decrypted and wraps one decoder after
 * another around them, in the order that FiltersOf takes from the dictionary. Writing goes the
 * other way: entries are gathered first, the data are encoded by them, and then both are put on
 * the node. The dictionary steers both ways, so it has to agree with the data whenever somebody
 * looks at it.
 */
#include "engine/objects/stream.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/objects/damage.h"
#include "engine/objects/image_data.h"
#include "engine/syntax/characters.h"

using objects::DictionaryNode;
using objects::Node;
using objects::StreamNode;
using objects::Value;

namespace objects {
namespace {

// Each filter of a stream reads from the one before it.
constexpr size_t kMostFilters = 64;

// Null for a missing value and for every other kind of node, so callers need one test.
DictionaryNode const* AsDictionary(Value value) {
  Node* const node = value.AsNode();
  return node && node->kind == Node::Kind::Dictionary ? static_cast<DictionaryNode const*>(node) : nullptr;
}

// A missing entry and one of another kind both give `otherwise`; a wrong kind raises nothing here.
int IntegerIn(StoreBody& body, DictionaryNode const& dictionary, Atom key, int otherwise) {
  Value const value = body.Look(dictionary, key);
  return value.KindOf() == Value::Kind::Integer ? value.AsInteger() : otherwise;
}

// The defaults are those that FilterParameters starts with. Each one is passed as its own
// fallback, so a dictionary that names just Columns changes that and leaves the others alone.
FilterParameters ParametersOf(StoreBody& body, DictionaryNode const* dictionary) {
  FilterParameters parameters;
  if (!dictionary) return parameters;
  parameters.predictor = IntegerIn(body, *dictionary, Names::Predictor, parameters.predictor);
  parameters.colors = IntegerIn(body, *dictionary, Names::Colors, parameters.colors);
  parameters.bitsPerComponent = IntegerIn(body, *dictionary, Names::BitsPerComponent, parameters.bitsPerComponent);
  parameters.columns = IntegerIn(body, *dictionary, Names::Columns, parameters.columns);
  parameters.earlyChange = IntegerIn(body, *dictionary, Names::EarlyChange, parameters.earlyChange);
  return parameters;
}

// Some writers use the short key of inline images. With a file there, the data lie in that file.
Value const* FilterEntry(StoreBody& body, DictionaryNode const& dictionary) {
  if (Value const* const filter = Nodes::Find(dictionary, Names::Filter)) return filter;
  Value const* const other = Nodes::Find(dictionary, Names::F);
  if (!other) return nullptr;
  // An empty list passes the test below too, so a null entry counts as no filters and not as a
  // file.
  std::vector<Value> const list = ListOf(body, other);
  bool const isFilter = std::all_of(list.begin(), list.end(), [](Value v) { return v.KindOf() == Value::Kind::Name; });
  if (!isFilter) Refuse("A stream whose data are in another file");
  return other;
}

// True for a lone Flate filter without a predictor, whose output needs no further step.
// DecodeStructure can then inflate in one go, with the expected size as a hint.
bool IsPlainFlate(std::vector<Filter> const& filters) {
  return filters.size() == 1 && filters[0].name == "FlateDecode" && filters[0].parameters.predictor < 2;
}

// Passes on to a writer that somebody else owns.
class PassingWriter : public Writer {
 public:
  // Encode owns its writers as a chain in which each holds the next by unique_ptr. This one ends
  // the chain at a target on the caller's stack, which must outlive it.
  explicit PassingWriter(Writer& target) : target_(target) {}
  void Write(std::string_view bytes) override { target_.Write(bytes); }

 private:
  Writer& target_;
};

}  // namespace

// Gives an empty list for no entry or a null one, one item for a single value, and otherwise one
// item for each of the array. Items that are null keep their place, since filters and their
// parameters are matched by index.
std::vector<Value> ListOf(StoreBody& body, Value const* place) {
  Value const value = place ? body.Follow(*place) : Value();
  Node* const node = value.AsNode();
  if (!node || node->kind != Node::Kind::Array)
    return value.IsNull() ? std::vector<Value>() : std::vector<Value>{value};
  std::vector<Value> list;
  auto const& array = static_cast<ArrayNode const&>(*node);
  // By index, since reading an item may move the entries, but nothing changes the array.
  for (uint32_t i = 0; i < array.size; i++) list.push_back(body.Follow(array.items[i]));
  return list;
}

// Pairs the n-th name with the n-th parameters. A lone parameter dictionary beside several names
// therefore belongs to the first of them. Filters past the end of the parameter list, or beside
// something that is no dictionary, get the defaults.
std::vector<Filter> FiltersOf(StoreBody& body, DictionaryNode const& dictionary) {
  std::vector<Value> const names = ListOf(body, FilterEntry(body, dictionary));
  if (names.empty()) return {};
  if (names.size() > kMostFilters) Fail(EngineError::Damaged);
  Value const* parameters = Nodes::Find(dictionary, Names::DecodeParms);
  if (!parameters) parameters = Nodes::Find(dictionary, Names::DP);
  std::vector<Value> const list = ListOf(body, parameters);
  std::vector<Filter> filters;
  for (size_t i = 0; i < names.size(); i++) {
    if (names[i].KindOf() != Value::Kind::Name) Fail(EngineError::Damaged);
    std::string_view const name = AtomText(names[i].AsName());
    // Skips the name but not its index: with [Crypt FlateDecode] and parameters [a b], FlateDecode
    // still gets b.
    if (IsCryptFilter(name)) continue;
    DictionaryNode const* const entries = i < list.size() ? AsDictionary(list[i]) : nullptr;
    filters.push_back({name, ParametersOf(body, entries), entries});
  }
  return filters;
}

// Data held in memory are not encrypted, whatever the file is. With a lock but no encryption the
// method can still be told from the entries, though nothing can be decrypted yet.
static CryptMethod MethodInFile(StoreBody& body, StreamNode const& stream) {
  if (stream.data || (!body.encryption && !body.lock)) return CryptMethod::None;
  // What was remembered goes before the dictionary, which may have changed since and would now
  // give another answer for the same bytes.
  if (stream.crypt) return *stream.crypt;
  return CryptFor(body, *stream.dictionary, body.encryption ? &body.encryption->Entries() : &*body.lock).method;
}

CryptMethod CryptMethodOf(StoreBody& body, StreamNode const& stream) {
  CryptMethod const method = MethodInFile(body, stream);
  // Raised just for streams that are encrypted, so those that the entries leave plain can be read
  // while the file is still locked.
  if (method != CryptMethod::None && !body.encryption) Fail(EngineError::PasswordNeeded);
  return method;
}

void KeepPlace(StoreBody& body, Value value) {
  Node* const node = value.AsNode();
  if (!node || node->kind != Node::Kind::Stream) return;
  auto& stream = static_cast<StreamNode&>(*node);
  // Without new data and with a position, the bytes still lie in the file, and the dictionary is
  // needed to find their size and method.
  if (stream.data || !stream.position) return;  // a new one has none
  Tolerance const tolerance(body, Damage::Accept);
  body.SizeInFile(stream);  // which remembers it
  // From here on MethodInFile returns this value. A second call gets it back too, so it can't be
  // overwritten by what a changed dictionary says.
  stream.crypt = MethodInFile(body, stream);
}

// Decides in this order: a Crypt filter, then the types that stay plain, then embedded files, then
// all other streams. Without entries the result has no method but still tells of a Crypt filter by
// `outdated`. With HasFilters other than Yes, the filters are not looked at.
StreamCrypt CryptFor(StoreBody& body, DictionaryNode const& dictionary, EncryptionEntries const* entries,
                     HasFilters hasFilters) {
  StreamCrypt crypt;
  std::vector<Value> const names =
      hasFilters == HasFilters::Yes ? ListOf(body, Nodes::Find(dictionary, Names::Filter)) : std::vector<Value>();
  // Equals names.size() when there is no Crypt filter. Otherwise it is also the index of that
  // filter's parameters.
  size_t const index = std::find(names.begin(), names.end(), Value::Name(Names::Crypt)) - names.begin();
  if (index < names.size()) {
    std::vector<Value> const parameters = ListOf(body, Nodes::Find(dictionary, Names::DecodeParms));
    DictionaryNode const* const entry = index < parameters.size() ? AsDictionary(parameters[index]) : nullptr;
    Value const name = entry ? body.Look(*entry, Names::Name) : Value();
    // A Crypt filter without a name means Identity, which leaves the data as they are.
    bool const isPlain = name.IsNull() || name == Value::Name(Names::Identity);
    if (isPlain && entries) return crypt;
    NamedCrypt const* const named =
        entries && name.KindOf() == Value::Kind::Name ? entries->Find(AtomText(name.AsName())) : nullptr;
    if (named) {
      crypt.method = named->method;
      return crypt;
    }
    // The filter names nothing that the entries know, or there are no entries. Its index is kept,
    // and the rules for streams without such a filter decide below.
    crypt.outdated = index;
  }
  Value const type = body.Look(dictionary, Names::Type);
  // A cross-reference stream must be readable before the encryption is known, so it stays plain.
  // Metadata stay plain where the entries say so.
  bool const isAlwaysPlain = !entries || type == Value::Name(Names::XRef) ||
                             (type == Value::Name(Names::Metadata) && !entries->encryptMetadata);
  if (isAlwaysPlain) return crypt;
  // Embedded files need not say their type, but have parameters that no other stream has.
  bool const isFile = type.IsNull() ? AsDictionary(body.Look(dictionary, Names::Params)) != nullptr
                                    : type == Value::Name(Names::EmbeddedFile);
  crypt.method = isFile ? entries->embeddedFiles : entries->streams;
  // Many programs look at nothing else.
  if (crypt.method != entries->streams) crypt.name = entries->NameOf(crypt.method);
  return crypt;
}

// Finishes the writer itself, after the last read. When reading or writing raises, Finish is not
// reached.
void CopyAll(Reader& from, Writer& to) {
  std::unique_ptr<char[]> const buffer(new char[1 << 16]);
  while (size_t const read = from.Read(buffer.get(), 1 << 16)) to.Write({buffer.get(), read});
  to.Finish();
}

// Reads to the end or until `most` is reached, and throws the bytes away, so the reader is used
// up. The last read can go too far: with `most` 100000, two full reads make 131072, and the result
// is cut to 100000.
uint64_t SizeOf(Reader& reader, uint64_t most) {
  std::unique_ptr<char[]> const buffer(new char[1 << 16]);
  uint64_t size = 0;
  while (size_t const read = size < most ? reader.Read(buffer.get(), 1 << 16) : 0) size += read;
  return std::min(size, most);
}

// The dictionary is copied in full, so that the two streams can change apart from each other,
// while the bytes are shared where that is possible.
StreamNode* CopyStream(StoreBody& body, StreamNode const& stream) {
  Node* const dictionary = body.CopyTo(body, Value(stream.dictionary)).AsNode();
  StreamNode* const copy = body.nodes.NewStream(static_cast<DictionaryNode*>(dictionary));
  CryptMethod const method = CryptMethodOf(body, stream);
  // Others are encrypted with the number of the object.
  if (!stream.data && (method == CryptMethod::None || method == CryptMethod::Aes256)) {
    // The copy points at the same bytes of the file. It has to carry the method as well, because
    // its own dictionary may later say something else.
    copy->position = stream.position;
    copy->size = stream.size;
    copy->crypt = method;
  } else {
    // The copy gets another object number, with which these bytes could not be decrypted. So they
    // are decrypted now, or, if new, shared.
    SetData(body, *copy, HoldStored(body, stream));
  }
  return copy;
}

// One of the three members of `data` must be set, as Size() falls back on `held`. Everything that
// asks for the size has to come before the data are moved into the node.
void SetData(StoreBody& body, StreamNode& stream, StreamData data) {
  if (!stream.data) stream.data = new StreamData;
  // What takes much memory shall not stay longer than somebody needs it.
  constexpr uint64_t kMuchPlain = 1 << 20;
  // Plain data count as much above 1 MiB and just in a temporary store. Held data count when they
  // are spooled and such memory files are large.
  bool const takesMuch = data.plain ? body.isTemporary && data.Size() > kMuchPlain
                                    : data.held && data.held->spool && AreMemoryFilesLarge();
  if (takesMuch) body.sweeps.Hurry();
  body.sweeps.NoteMade(data.Size());
  *stream.data = std::move(data);
  body.hasHeldData = true;
}

namespace {

// Integers have 32 bits here. A length of 3000000000 is above INT32_MAX and becomes a number node
// with the text "3000000000".
void PutLength(StoreBody& body, StreamNode& stream, uint64_t length) {
  Value const value = length <= INT32_MAX ? Value::Integer(static_cast<int32_t>(length))
                                          : Value(body.nodes.NewNumber(std::to_string(length), false));
  body.Put(*stream.dictionary, Names::Length, value);
}

}  // namespace

// Replaces plain data by their packed form and then writes Length, which is not known before.
// Afterwards PlainDataOf finds nothing for this stream, and readers go through the filter. Does
// nothing for data that are packed, left or in the file.
void SettleData(Found const& found) {
  StreamNode* const stream = found.Stream();
  if (!stream || !stream->data || !stream->data->plain) return;
  *stream->data = {stream->data->Stored()};
  PutLength(*found.body, *stream, stream->data->held->size);
}

namespace {

DataInFile PlaceOf(StoreBody& body, StreamNode const& stream) {
  DataInFile place{body.file, stream.position, body.SizeInFile(stream), CryptMethodOf(body, stream)};
  // Plain bytes need no key, so the number, the generation and the encryption stay unset.
  if (place.method == CryptMethod::None) return place;
  // The key can depend on the number and generation of the object, which are in the table of the
  // store and not on the node.
  Entry const& entry = body.entries[stream.id];
  place.encryption = body.encryption;
  place.number = entry.number;
  place.generation = entry.generation;
  return place;
}

}  // namespace

uint64_t MostStored(StoreBody& body, StreamNode const& stream) {
  // Encrypted data can be longer in the file than decrypted, hence an upper bound. For plain data,
  // this asks for the packed form.
  return stream.data ? stream.data->Stored()->size : body.SizeInFile(stream);
}

std::unique_ptr<Reader> OpenStored(StoreBody& body, StreamNode const& stream) {
  return stream.data ? Open(stream.data->Stored()) : PlaceOf(body, stream).Open();
}

StreamData HoldStored(StoreBody& body, StreamNode const& stream) {
  // Plain and held data are shared as they are. Left data are first turned into held ones, so the
  // result does not rest on that file.
  if (stream.data) return stream.data->left ? StreamData{stream.data->Stored()} : *stream.data;
  constexpr uint64_t kMuch = uint64_t{1} << 16;
  // Above 64 KiB, data stay where they are if the store has a `leftFile`, and just their place is
  // noted. Exactly 65536 bytes are still read into memory.
  if (body.leftFile && body.SizeInFile(stream) > kMuch) {
    return {nullptr, nullptr, std::make_shared<LeftData>(body.leftFile, PlaceOf(body, stream))};
  }
  HoldingWriter writer;
  CopyAll(*OpenStored(body, stream), writer);
  return {writer.Take()};
}

// Works on whole strings instead of a chain of readers. `text` is what the next filter reads: a
// view of the file at first, or of `bytes` once something was decrypted or decoded.
std::optional<std::string> DecodeStructure(StoreBody& body, StreamNode const& stream, bool& isDamaged,
                                           size_t expectedSize, size_t limit) {
  // These read other objects, after which a view of the file is gone.
  std::vector<Filter> const filters = FiltersOf(body, *stream.dictionary);
  uint64_t const size = body.SizeInFile(stream);
  std::string bytes;
  std::string_view text;
  if (CryptMethodOf(body, stream) == CryptMethod::None) {
    // The view may be longer than was asked for, so it is cut to the size of the stream.
    text = body.file->View(stream.position, static_cast<size_t>(size)).substr(0, static_cast<size_t>(size));
  } else {
    text = bytes = ReadAll(*OpenStored(body, stream));
  }
  if (filters.empty()) return std::string(text);
  try {
    if (IsPlainFlate(filters)) return Inflate(text, std::min(expectedSize, limit), limit, &isDamaged);
    for (Filter const& filter : filters) {
      // Decoded into a string of its own, because `text` may still point into `bytes`. After the
      // move `text` must be set anew, or it would look at memory that is gone.
      std::string decoded = Decode(filter.name, filter.parameters, text, limit, &isDamaged);
      bytes = std::move(decoded);
      text = bytes;
    }
  } catch (CoreError const& error) {
    // Too much output becomes an empty result. All other errors go on to the caller.
    if (error.Code() != EngineError::MemoryLimit) throw;
    return std::nullopt;
  }
  return bytes;
}

}  // namespace objects

// ---- Decoding -------------------------------------------------------------------------------------------------------

namespace {

// Null until SetImageDecoder is called. Until then, FullyDecoded refuses streams with image
// filters. One decoder serves all stores.
ImageDecoder imageDecoder = nullptr;

// Undoes the filters up to the first one of images, and takes them all from the list.
ImageData Decode(StoreBody& body, std::vector<objects::Filter>& filters, std::unique_ptr<Reader> reader,
                 size_t expectedSize = 0, FlateEnd* end = nullptr) {
  // With [ASCII85Decode DCTDecode], the reader undoes the first, `data.filter` tells of the
  // second, and the list ends up empty. Filters behind that of the image stay in the list for the
  // caller, who must go on with them or refuse.
  auto filter = filters.begin();
  for (; filter != filters.end() && ImageFilterOf(filter->name) == ImageFilter::None; filter++) {
    filter->parameters.expectedSize = expectedSize;
    filter->parameters.end = end;
    // Each decoder takes over the reader before it, so the last one owns the whole chain.
    reader = Decode(filter->name, filter->parameters, std::move(reader));
  }
  ImageData data{std::move(reader)};
  // The image filter is not undone. Its name and parameters go out with the reader, for whoever
  // decodes the image.
  if (filter != filters.end()) {
    data.filter = ImageFilterOf(filter->name);
    Value entries(const_cast<DictionaryNode*>(filter->entries));
    data.parameters = body.HandOut(entries);
    filter++;
  }
  filters.erase(filters.begin(), filter);
  return data;
}

// What nobody has packed yet; null for all others.
PlainData const* PlainDataOf(StoreBody& body, StreamNode const& stream) {
  if (!stream.data || !stream.data->plain) return nullptr;
  // The dictionary may have been changed since the data were made. The samples can stand in for
  // the decoded stream just while it still names a lone FlateDecode with the same rows; otherwise
  // the data must be packed and read through what it says now. The pointer belongs to the node's
  // data and ends with them.
  std::vector<objects::Filter> const filters = objects::FiltersOf(body, *stream.dictionary);
  bool const isAsMade =
      filters.size() == 1 && filters[0].name == "FlateDecode" && stream.data->plain->HasRows(filters[0].parameters);
  return isAsMade ? stream.data->plain.get() : nullptr;
}

std::unique_ptr<Reader> OpenPlain(StoreBody& body, StreamNode const& stream) {
  PlainData const* const plain = PlainDataOf(body, stream);
  return plain ? plain->Open() : nullptr;
}

ImageData OpenImageData(StoreBody& body, DictionaryNode const& dictionary, std::unique_ptr<Reader> reader,
                        size_t expectedSize = 0) {
  std::vector<objects::Filter> filters = objects::FiltersOf(body, dictionary);
  ImageData data = Decode(body, filters, std::move(reader), expectedSize);
  // A filter behind the image filter would work on decoded samples, which ImageData can't express.
  if (!filters.empty()) Refuse("An image packed before it was encoded as one");
  return data;
}

}  // namespace

// Decoded stops before the first image filter; FullyDecoded has the image decoder undo it and goes
// on with the rest. For [FlateDecode DCTDecode], the first mode gives the inflated bytes, still
// encoded as an image, and the second gives what the image decoder makes of them.
std::unique_ptr<Reader> OpenStream(QorObj stream, StreamMode mode, FlateEnd* end) {
  objects::Found const found = objects::ResolveToRead(stream);
  StoreBody* const body = found.body;
  StreamNode const* const node = found.Stream();
  if (!node) Fail(EngineError::BadObject);
  if (mode == StreamMode::Stored) return objects::OpenStored(*body, *node);
  if (mode != StreamMode::Decoded && mode != StreamMode::FullyDecoded) Fail(EngineError::BadArgument);
  // Asked before OpenStored, which would pack the data just to have them unpacked again.
  if (std::unique_ptr<Reader> plain = OpenPlain(*body, *node)) return plain;
  std::unique_ptr<Reader> reader = objects::OpenStored(*body, *node);
  std::vector<objects::Filter> filters = objects::FiltersOf(*body, *node->dictionary);
  while (!filters.empty()) {
    ImageData data = Decode(*body, filters, std::move(reader), 0, end);
    // No image filter was met, so the list is used up, or the caller wants the image as it is
    // encoded.
    if (data.filter == ImageFilter::None || mode == StreamMode::Decoded) return std::move(data.reader);
    if (!imageDecoder) Refuse("Decoding " + std::string(NameOf(data.filter)));
    reader = imageDecoder(std::move(data), stream);
  }
  return reader;
}

namespace {

// Undoes all filters but the last one before those of images. That one, null when there is none, is left to `finish`.
template <class Finish>
auto UnpackTo(QorObj stream, size_t limit, Finish finish) -> decltype(finish(nullptr, std::string())) {
  objects::Found const found = objects::ResolveToRead(stream);
  StreamNode const* const node = found.Stream();
  if (!node) Fail(EngineError::BadObject);
  std::vector<objects::Filter> const filters = objects::FiltersOf(*found.body, *node->dictionary);
  size_t const size = objects::MostStored(*found.body, *node);
  constexpr size_t kEncryption = 32;  // bytes that it may add
  // Without filters the stored size nearly gives the answer, so nothing needs to be read. With a
  // limit of 1000, a size of 1033 ends here, while 1032 may be 1000 bytes with encryption and is
  // read; `finish` then compares the true size.
  if (filters.empty() && size > limit && size - limit > kEncryption) return {};
  std::optional<std::string> data(std::in_place, size, '\0');
  // The size was an upper bound, so the string is cut to what came.
  data->resize(ReadFully(*objects::OpenStored(*found.body, *node), data->data(), size));
  for (size_t i = 0; i < filters.size() && ImageFilterOf(filters[i].name) == ImageFilter::None; i++) {
    // The last is the one at the end of the list or right before an image filter.
    bool const isLast = i + 1 == filters.size() || ImageFilterOf(filters[i + 1].name) != ImageFilter::None;
    if (isLast) return finish(&filters[i], std::move(*data));
    // The limit holds for each step between too, so data that swell and would shrink again still
    // end here.
    data = DecodeWhole(filters[i].name, filters[i].parameters, *data, limit);
    if (!data) return {};
  }
  // Reached when there are no filters or the first is already one of images.
  return finish(nullptr, std::move(*data));
}

}  // namespace

// Gives the data up to the first image filter, or nothing when they are longer than `limit`.
std::optional<std::string> ReadWhole(QorObj stream, size_t limit) {
  return UnpackTo(stream, limit, [limit](objects::Filter const* filter, std::string data) {
    std::optional<std::string> whole = std::move(data);
    if (filter) whole = DecodeWhole(filter->name, filter->parameters, *whole, limit);
    // Needed for data without a filter, which nothing has measured exactly so far.
    return whole && whole->size() <= limit ? std::move(whole) : std::nullopt;
  });
}

// Tells whether the data fit the limit without keeping them. Up to 256 KiB of packed data are
// decoded and thrown away; beyond that the last filter's output is just measured.
bool CanUnpack(QorObj stream, size_t limit) {
  return UnpackTo(stream, limit, [=](objects::Filter const* filter, std::string data) {
    if (!filter) return data.size() <= limit;
    // Small ones are done faster at once. With a predictor that makes no sense, nothing can be opened.
    constexpr size_t kSmall = 1 << 18;
    if (data.size() <= kSmall) return DecodeWhole(filter->name, filter->parameters, data, limit).has_value();
    // Opening a decoder on no data tests the parameters alone, which measuring the packed data
    // does not do.
    return SizeOfPacked(filter->name, filter->parameters, data, limit) > 0 &&
           Attempt([&] { Decode(filter->name, filter->parameters, std::make_unique<ViewReader>("")); });
  });
}

ImageData OpenImageData(QorObj stream, size_t expectedSize) {
  objects::Found const found = objects::ResolveToRead(stream);
  StreamNode const* const node = found.Stream();
  if (!node) Fail(EngineError::BadObject);
  if (std::unique_ptr<Reader> plain = OpenPlain(*found.body, *node)) return {std::move(plain)};
  return OpenImageData(*found.body, *node->dictionary, objects::OpenStored(*found.body, *node), expectedSize);
}

// Gives the samples without a copy, and an empty view for all other streams. Replacing or settling
// the data of the stream can end the view.
std::string_view PlainSamplesOf(QorObj stream) {
  objects::Found const found = objects::ResolveToRead(stream);
  PlainData const* const plain = found.Stream() ? PlainDataOf(*found.body, *found.Stream()) : nullptr;
  return plain ? plain->View() : std::string_view();
}

// For data that are not in a stream object: the dictionary describes them, and the caller brings
// the bytes.
ImageData OpenImageData(QorObj dictionary, std::string_view data) {
  objects::Found const found = objects::Resolve(dictionary);
  if (!found.Dictionary()) Fail(EngineError::BadObject);
  return OpenImageData(*found.body, *found.Dictionary(), std::make_unique<ViewReader>(data));
}

// Returns the decoder set before, so that a caller can put it back.
ImageDecoder SetImageDecoder(ImageDecoder decoder) { return std::exchange(imageDecoder, decoder); }

// ---- Facts ----------------------------------------------------------------------------------------------------------

uint64_t GetStreamLength(QorObj stream) {
  objects::Found const found = objects::ResolveToRead(stream);
  StoreBody* const body = found.body;
  StreamNode const* const node = found.Stream();
  if (!node) return 0;
  // Callers ask before they read, often more than once.
  StoreBody::KnownLength& known = body->knownLength;
  // One length is remembered per store. It holds for the same node as long as the store counts no
  // change, since a new dictionary or new data can alter it.
  if (known.stream == node && known.changeCount == body->changes.Count()) return known.length;
  uint64_t length = 0;
  Attempt([&] {  // whoever opens the stream learns what is wrong with it
    std::vector<objects::Filter> const filters = objects::FiltersOf(*body, *node->dictionary);
    // Such data are counted as stored: those of an image by their encoded size, as its filter is
    // not undone.
    bool const isPlain = filters.empty() || ImageFilterOf(filters.front().name) != ImageFilter::None;
    if (isPlain && node->data) {
      length = node->data->Stored()->size;
    } else if (isPlain && objects::CryptMethodOf(*body, *node) == CryptMethod::None) {
      length = body->SizeInFile(*node);
    } else {
      // A small file can hold data that nobody will ever have decoded.
      length = objects::SizeOf(*OpenStream(stream, StreamMode::Decoded), INT32_MAX);
    }
  });
  // After an error the length 0 is remembered as well, so the attempt is not repeated before
  // something changes.
  known = {node, body->changes.Count(), length};
  return length;
}

// -1 for what is no stream and for new data, which have no place in the file.
int64_t GetStreamPosition(QorObj stream) {
  StreamNode const* const node = objects::Resolve(stream).Stream();
  return node && !node->data ? static_cast<int64_t>(node->position) : -1;
}

QorObj GetStreamDictionary(QorObj stream) {
  objects::Found const found = objects::ResolveToRead(stream);
  // Must come before the dictionary is handed out: for plain data, Length is first written here.
  objects::SettleData(found);
  StoreBody* const body = found.body;
  StreamNode const* const node = found.Stream();
  if (!node) return {};
  Value dictionary(node->dictionary);
  return body->HandOut(dictionary);
}

namespace {

// The entries that a new stream gets, or that are put over those of an old one.
QorObj MakeEntries(StoreBody& body, QorObj dictionary, QorObj parameters) {
  // Made in the store of the stream, because PutData later moves the values over instead of
  // copying them. Length is left out, as it follows from the encoded data. `parameters` go before
  // a DecodeParms of the dictionary.
  QorObj const entries = NewDictionary(body.Handle());
  EnumerateEntries(dictionary, [&](QorObj key, QorObj value) {
    if (GetName(key) != Names::Length) PutEntry(entries, GetName(key), value);
    return true;
  });
  if (!IsNull(parameters)) PutEntry(entries, Names::DecodeParms, parameters);
  return entries;
}

// A list of filters has a list of parameters. Those given alone are for the last filter, which packs the data; those
// before it make text of them.
void ListParameters(QorObj entries) {
  int32_t const filterCount = CountItems(GetEntry(entries, Names::Filter));
  QorObj const parameters = GetEntry(entries, Names::DecodeParms);
  // A single filter name has no items to count, and a list of parameters already fits, so both
  // stay as they are.
  if (!filterCount || !IsDictionary(parameters)) return;
  QorObj const list = NewArray({});
  RemoveEntry(entries, Names::DecodeParms);
  // With [ASCII85Decode FlateDecode] the dictionary goes to index 1. Left alone, FiltersOf would
  // give it to ASCII85Decode.
  PutItem(list, filterCount - 1, parameters);
  PutEntry(entries, Names::DecodeParms, list);
}

// The data are packed in the reverse order of decoding. For [ASCII85Decode FlateDecode], the
// writer of the first wraps the target and that of the second wraps it in turn, so the data are
// deflated and then made text. With an encoding other than ByFilter, they are stored as they come.
std::shared_ptr<HeldData const> Encode(StoreBody& body, QorObj entries, Reader& data, Encoding encoding) {
  HoldingWriter target;
  std::unique_ptr<Writer> writer = std::make_unique<objects::PassingWriter>(target);
  if (encoding == Encoding::ByFilter) {
    ListParameters(entries);
    for (objects::Filter const& filter : objects::FiltersOf(body, *objects::Resolve(entries).Dictionary())) {
      writer = Encode(filter.name, filter.parameters, std::move(writer));
    }
  }
  // Finishes the outermost writer, so it must come before the target is emptied.
  objects::CopyAll(data, *writer);
  return target.Take();
}

// Takes the entries over.
void PutData(StoreBody& body, StreamNode& stream, DictionaryNode& entries, StreamData data) {
  for (uint32_t i = 0; i < entries.size; i++) {
    Atom const key = entries.Keys()[i];
    // Slots without a key are empty. The value left behind is null, so that destroying the entries
    // later does not take along what the stream now has.
    if (key != Atom::None) body.Put(*stream.dictionary, key, std::exchange(entries.values[i], {}));
  }
  // Written after the entries, so it wins over them. Plain data get their Length in SettleData.
  if (data.held) objects::PutLength(body, stream, data.held->size);
  objects::SetData(body, stream, std::move(data));
}

StoreBody& BodyOf(QorDoc store) {
  StoreBody* const body = StoreBody::Find(static_cast<uint32_t>(store.value));
  if (!body) Fail(EngineError::NoObjectStore);
  return *body;
}

// The stream starts with an empty dictionary, which PutData fills. `entries` must be of this store
// and are used up.
QorObj NewStream(StoreBody& body, QorObj entries, StreamData data) {
  StreamNode* const stream = body.nodes.NewStream(body.nodes.NewDictionary(0));
  EntryId const id = body.AddObject(Value(stream));
  PutData(body, *stream, *objects::Resolve(entries).Dictionary(), std::move(data));
  Destroy(entries);
  return body.HandOut(id);
}

}  // namespace

QorObj NewStream(QorDoc store, Reader& data, Encoding encoding, QorObj dictionary, QorObj parameters) {
  StoreBody& body = BodyOf(store);
  QorObj const entries = MakeEntries(body, dictionary, parameters);
  // Encoding comes before the object is added, so a source that fails leaves no half-made stream
  // in the store.
  return NewStream(body, entries, {Encode(body, entries, data, encoding), nullptr});
}

QorObj NewPlainStream(QorDoc store, PictureBytes data, QorObj dictionary, FilterParameters const& rows) {
  StoreBody& body = BodyOf(store);
  QorObj const entries = MakeEntries(body, dictionary, {});
  // Put last, over a Filter that the dictionary may have. `rows` should match its DecodeParms, or
  // PlainDataOf will not use the samples directly.
  PutEntry(entries, Names::Filter, NewName({}, Names::FlateDecode));
  return NewStream(body, entries, {nullptr, std::make_shared<PlainData>(std::move(data), rows)});
}

void ReplaceStreamData(QorObj stream, Reader& data, Encoding encoding, QorObj dictionary, QorObj parameters) {
  objects::Found const found = objects::Resolve(stream);
  if (!found.Stream()) Fail(EngineError::BadObject);
  QorObj const entries = MakeEntries(*found.body, dictionary, parameters);
  // The old data stay untouched until the new ones are complete, so they can even be read from
  // this same stream.
  std::shared_ptr<HeldData const> held = Encode(*found.body, entries, data, encoding);
  StreamNode* const node = objects::Resolve(stream).Stream();  // the source of the data may have destroyed it
  if (!node) Fail(EngineError::BadObject);
  // What described the old data has to go before the new entries come, as those need not have all
  // these keys. An old Filter left here would be applied to the new data.
  for (Atom const key : {Names::Filter, Names::DecodeParms, Names::F, Names::FFilter, Names::FDecodeParms, Names::DL}) {
    found.body->Remove(*node->dictionary, key);
  }
  PutData(*found.body, *node, *objects::Resolve(entries).Dictionary(), {std::move(held), nullptr});
  Destroy(entries);
}

bool HasNewData(QorObj stream) {
  StreamNode const* const node = objects::Resolve(stream).Stream();
  return node && node->data;
}

QorObj NewFlateStream(QorDoc store, std::string_view data, QorObj dictionary) {
  std::string const packed = Deflate(data);
  ViewReader reader(packed);
  // The data are packed already, so they are stored as given, and Filter is put afterwards, over
  // one in the dictionary.
  QorObj const stream = NewStream(store, reader, Encoding::AsGiven, dictionary);
  PutEntry(stream, Names::Filter, NewName({}, Names::FlateDecode));
  return stream;
}

void ReplaceWithFlate(QorObj stream, std::string_view data) {
  std::string const packed = Deflate(data);
  ViewReader reader(packed);
  ReplaceStreamData(stream, reader, Encoding::AsGiven);
  // Must follow the replacement, which removes Filter along with the old parameters.
  PutEntry(stream, Names::Filter, NewName({}, Names::FlateDecode));
}
