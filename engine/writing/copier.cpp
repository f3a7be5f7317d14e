/*
 * Copies the objects of a store into a new file one at a time, giving their references new numbers
 * and their strings and data the encryption of that file. Take picks an object and keeps its raw
 * text where it can; edited ones, and those whose text cannot be kept, go through ReadValue and
 * are spelled from their nodes. Then Write puts it into the output as an object of its own, or
 * Spell gives its bare text. Both may still turn from the raw text to the nodes, so what Take
 * found is not final. Spelling relies on the members for encryption, number and generation, which
 * have to be set before it.
 */
#include "engine/writing/copier.h"

#include <algorithm>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/damage.h"
#include "engine/objects/nodes.h"
#include "engine/objects/overwritten.h"
#include "engine/objects/whole_objects.h"

namespace objects {
namespace {

// In bytes, 262144: how much is read, copied or encrypted at once, so that large streams need not
// fit into memory.
constexpr size_t kPiece = size_t{1} << 18;

// Hands encrypted data to the output.
class OutputWriter : public Writer {
 public:
  explicit OutputWriter(Output& output) : output_(output) {}
  void Write(std::string_view bytes) override { output_.Write(bytes); }

 private:
  Output& output_;
};

// Null for a stream too, since its dictionary is a node of its own below it.
DictionaryNode const* AsDictionary(Value value) {
  Node const* const node = value.AsNode();
  return node && node->kind == Node::Kind::Dictionary ? static_cast<DictionaryNode const*>(node) : nullptr;
}

// Keys have a number of their own in each object, except for 256-bit ones.
bool HasObjectKeys(Encryption const& encryption) { return encryption.Entries().version < 5; }

}  // namespace

// Looks at plain text only, so a longer name that begins like this is found as well. CanBePacked
// then merely leaves the object unpacked.
bool HoldsSignature(std::string_view rawText) { return rawText.find("/ByteRange") != std::string_view::npos; }

bool HoldsSignature(Value value) {
  Node const* const node = value.AsNode();
  if (!node) return false;
  bool holds = node->kind == Node::Kind::Dictionary && IsSignature(static_cast<DictionaryNode const&>(*node));
  ForEachChild(node, [&holds](Value child) { holds = holds || HoldsSignature(child); });
  return holds;
}

// The entries that are passed on the way from the trailer to the encryption dictionary, its crypt
// filters and its plain values. Readers need them before they can decrypt anything, so Write
// leaves their strings unencrypted and CanBePacked keeps them out of packs.
std::vector<EntryId> EncryptionObjects(ObjectStore& store) {
  std::vector<EntryId> found;
  // Notes the reference itself before following it, since the value behind it no longer tells
  // which entry led there.
  auto const enter = [&](Value value) {
    if (value.KindOf() == Value::Kind::Reference) found.push_back(value.AsReference());
    return AsDictionary(Follow(store, value));
  };
  DictionaryNode const* const trailer = AsDictionary(store.ValueOf(0));
  Value const* const own = trailer ? Nodes::Find(*trailer, Names::Encrypt) : nullptr;
  DictionaryNode const* const encryption = own ? enter(*own) : nullptr;
  for (uint32_t i = 0; encryption && i < encryption->size; i++) {
    Value const value = encryption->values[i];
    bool const isFilters = encryption->Keys()[i] == MakeAtom("CF");
    if (!isFilters && AsDictionary(Follow(store, value))) continue;  // something else that it leads to
    // Null for plain values such as a number or string, which are noted if they are references but
    // have nothing further to enter.
    DictionaryNode const* const filters = enter(value);
    for (uint32_t k = 0; filters && k < filters->size; k++) enter(filters->values[k]);
  }
  return found;
}

// Without an encryption the new file is a plain one, and without edits each object is taken as it
// is in the store.
ObjectCopier::ObjectCopier(ObjectStore& store, NewPlaces& places, std::shared_ptr<Encryption const> encryption,
                           Edits const* edits)
    : store_(store),
      places_(places),
      newEncryption_(std::move(encryption)),
      encryptionObjects_(EncryptionObjects(store)),
      edits_(edits) {}

bool ObjectCopier::IsEncryptionObject() const {
  return std::find(encryptionObjects_.begin(), encryptionObjects_.end(), entry_) != encryptionObjects_.end();
}

void ObjectCopier::Take(EntryId entry) {
  Tolerance const tolerance(store_, Damage::Accept);
  entry_ = entry;
  stream_ = nullptr;
  // ReadRaw is not called for edited objects, so what the last object left here has to be cleared
  // first.
  raw_.isStream = hasHole_ = false;
  edit_ = edits_ ? edits_->Find(entry) : nullptr;
  isRaw_ = !edit_ && store_.ReadRaw(entry, raw_);
  if (!isRaw_) ReadValue();
}

void ObjectCopier::ReadValue() {
  // Needed here besides the one in Take, because Write and Spell call this after that one has
  // ended.
  Tolerance const tolerance(store_, Damage::Accept);
  // Write asks for a raw stream even after the raw text was given up, and would otherwise copy the
  // old data behind the new text.
  isRaw_ = raw_.isStream = false;
  value_ = store_.ValueOf(entry_);
  Node* const node = value_.AsNode();
  // An object 5 that says only "7 0 R" gets the value of 7, which would then be saved twice.
  // Edited ones keep the value, because the edit has to be merged into its entries.
  if (node && node->isRoot && node->id != entry_ && !edit_) {  // the object is only a reference to another one
    value_ = Value::Reference(node->id);
    stream_ = nullptr;
    return;
  }
  stream_ = node && node->kind == Node::Kind::Stream ? static_cast<StreamNode*>(node) : nullptr;
}

// Whether it may stand in an object stream. Streams, the encryption's own objects, signatures and
// bare references have to stay objects of their own.
bool ObjectCopier::CanBePacked() const {
  if (raw_.isStream || stream_ || IsEncryptionObject()) return false;
  if (isRaw_) return !HoldsSignature(raw_.text);
  return value_.KindOf() != Value::Kind::Reference && !HoldsSignature(value_);
}

// Whether bytes encrypted in the old file can be read in the new one at this place. Keys made from
// number and generation fit only if both stay: 12 0 that becomes 15 0 has to be encrypted anew.
// Without encryption on both sides, any place will do.
bool ObjectCopier::KeepsKey(EntryId entry, NewPlace place) const {
  if (newEncryption_ != store_.FileEncryption()) return false;
  return !newEncryption_ || !HasObjectKeys(*newEncryption_) ||
         (place.number == store_.NumberOf(entry) && place.generation == store_.GenerationOf(entry));
}

// Whether the raw text, and the data of a stream, can be taken over as they are. Data are copied
// byte for byte, so they need the same key.
bool ObjectCopier::CanCopy(bool encrypts, bool keepsKey) const {
  if (raw_.isStream && !keepsKey) return false;
  // Such a filter may have to go where nothing is encrypted, which only SpellEntries can do.
  if (raw_.isStream && !newEncryption_ && !keepsCryptFilters_ && raw_.text.find("/Crypt") != std::string::npos) {
    return false;
  }
  if (raw_.stringsAreEncrypted == encrypts && (keepsKey || !encrypts)) return true;
  // Without strings there is nothing in the text that depends on a key, so "[1 2 3]" can be copied
  // in any case.
  return std::none_of(raw_.marks.begin(), raw_.marks.end(),
                      [](RawMark const& mark) { return mark.kind == RawMark::Kind::String; });
}

DataPlace ObjectCopier::Write(NewPlace place, Output& output) {
  text_.clear();
  AppendNumber(place.number, text_);
  text_ += ' ';
  AppendNumber(place.generation, text_);
  text_ += " obj\n";
  encryption = IsEncryptionObject() ? nullptr : newEncryption_.get();
  number = place.number;
  generation = place.generation;
  // Only now is the new place known, on which the key depends. ReadValue may find a stream, so the
  // test for one has to follow.
  if (isRaw_ && !CanCopy(encryption, KeepsKey(entry_, place))) ReadValue();
  if (stream_) return WriteConverted(place, output);

  isRaw_ ? SpellRaw(text_) : SpellValue(text_);
  if (!raw_.isStream) {
    output.Write(text_ += "\nendobj\n");
    return {};
  }
  output.Write(text_ += "\nstream\n");
  // Taken between the two writes, so that it is the place of the first byte of the data.
  DataPlace const written = {output.Position(), raw_.dataSize};
  CopyFileBytes(raw_.dataPosition, raw_.dataSize, output);
  output.Write("\nendstream\nendobj\n");
  return written;
}

void ObjectCopier::Spell(std::string& text) {
  encryption = nullptr;
  // Strings are wanted unencrypted here, so raw text will do only if its strings already are, or
  // if it has none.
  if (isRaw_ && !CanCopy(false, false)) ReadValue();
  isRaw_ ? SpellRaw(text) : SpellValue(text);
}

// Copies the text between the marks and replaces references and the length of a stream. The marks
// have to be in the order of their positions, since `done` only moves forward.
void ObjectCopier::SpellRaw(std::string& text) const {
  bool hasLength = !raw_.isStream;
  size_t done = 0;
  for (RawMark const& mark : raw_.marks) {
    bool const isDataLength = raw_.isStream && mark.kind == RawMark::Kind::Length;
    // A length in an object that is no stream is an ordinary entry: a number stays, but a
    // reference needs its new number.
    bool const isReference = raw_.text[mark.position + mark.size - 1] == 'R';
    if (mark.kind == RawMark::Kind::String || !(isDataLength || isReference)) continue;
    text.append(raw_.text.data() + done, mark.position - done);
    isDataLength ? AppendNumber(raw_.dataSize, text) : SpellReference(mark.target, text);
    done = mark.position + mark.size;
    hasLength |= isDataLength;
  }
  text.append(raw_.text.data() + done, raw_.text.size() - done);
  if (hasLength) return;
  // A stream that gave no length gets one: with 840 bytes of data, "<</Type/X>>" becomes
  // "<</Type/X/Length 840>>". The text has to end right with its brackets.
  text.resize(text.size() - 2);  // the closing brackets
  text += "/Length ";
  AppendNumber(raw_.dataSize, text);
  text += ">>";
}

void ObjectCopier::SpellValue(std::string& text) {
  DictionaryNode const* const dictionary = edit_ ? AsDictionary(value_) : nullptr;
  if (!dictionary) return ::Spell(value_, *this, text);
  text += "<<";
  SpellEntries(*dictionary, text);
  text += ">>";
}

void ObjectCopier::SpellReference(EntryId entry, std::string& text) const {
  NewPlace const place = entry == kNoEntry ? NewPlace() : places_.Find(entry);
  // Number 0 means that the object has no place in the new file. A null keeps arrays in step,
  // where leaving it out would move the values behind it.
  if (!place.number) {
    text += "null";
    return;
  }
  AppendNumber(place.number, text);
  text += ' ';
  AppendNumber(place.generation, text);
  text += " R";
}

void ObjectCopier::CopyFileBytes(uint64_t position, uint64_t size, Output& output) {
  // If the output passes over the bytes, they are not read, and hasHole_ stays as it was.
  if (output.Skip(size)) return;
  while (size) {
    std::string_view const bytes = store_.FileBytes(position, static_cast<size_t>(std::min<uint64_t>(size, kPiece)));
    // Fewer bytes than asked for are fine, as the loop goes on behind them, but none at all would
    // keep it going forever.
    if (bytes.empty()) Fail(EngineError::FileNotReadable);
    position += bytes.size();
    size -= bytes.size();
    hasHole_ = hasHole_ || HasHole(bytes);
    output.Write(bytes);
  }
}

// ---- Streams whose data were made, replaced, or encrypted in another way --------------------------------------------

DataPlace ObjectCopier::WriteConverted(NewPlace place, Output& output) {
  CryptMethod const method = CryptOfStream().method;
  std::string const* const newData = edit_ && edit_->data ? &*edit_->data : nullptr;
  text_ += "<<";
  SpellEntries(*stream_->dictionary, text_);
  text_ += "/Length ";
  output.Write(text_);

  // The length is known for certain only after the data, since damaged ones end early.
  uint64_t const lengthPosition = output.Position();
  std::string length;
  // Only the number of digits matters: for at most 990 bytes, "1022" holds four places, and a real
  // length of 998 is later written over it as "998" and a blank.
  AppendNumber((newData ? newData->size() : MostStored(store_, *stream_)) + 32, length);
  // Has to be measured before the next line appends the brackets to the same string.
  size_t const room = length.size();
  output.Write(length += ">>\nstream\n");
  uint64_t const dataPosition = output.Position();
  std::unique_ptr<Reader> const data = newData ? ReadCopy(*newData) : store_.OpenStoredData(*stream_);
  if (method == CryptMethod::None) {
    output.Write(*data);
  } else {
    auto const writer =
        encryption->EncryptStream(method, place.number, place.generation, std::make_unique<OutputWriter>(output));
    std::unique_ptr<char[]> const buffer(new char[kPiece]);
    while (size_t const read = data->Read(buffer.get(), kPiece)) writer->Write({buffer.get(), read});
    // The last bytes may come out only here, so the size is taken afterwards.
    writer->Finish();
  }
  DataPlace const written = {dataPosition, output.Position() - dataPosition};
  length.clear();
  AppendNumber(written.size, length);
  // More digits than there is room for would run over the closing brackets.
  if (length.size() > room) Fail(EngineError::Damaged);
  output.Overwrite(lengthPosition, length.append(room - length.size(), ' '));
  output.Write("\nendstream\nendobj\n");
  return written;
}

// Filters that an edit sets replace the old ones, which then must not count.
StreamCrypt ObjectCopier::CryptOfStream() {
  bool const hasNewFilters = edit_ && edit_->Has(Names::Filter);
  return CryptFor(store_, *stream_->dictionary, newEncryption_ ? &newEncryption_->Entries() : nullptr,
                  hasNewFilters ? HasFilters::No : HasFilters::Yes);
}

// Without "Length".
void ObjectCopier::SpellEntries(DictionaryNode const& dictionary, std::string& text) {
  StreamCrypt crypt;
  if (stream_ && !keepsCryptFilters_) crypt = CryptOfStream();
  bool const changesFilters = crypt.outdated || !crypt.name.empty();
  for (uint32_t i = 0; i < dictionary.size; i++) {
    Atom const key = dictionary.Keys()[i];
    // Removed entries leave an empty key behind. Those that the edit names are skipped whatever
    // their new value, and written at the end.
    if (key == Atom::None || (stream_ && key == Names::Length) || (edit_ && edit_->Has(key))) continue;
    // Both are rewritten together, since they belong to each other by their position in the list.
    if (changesFilters && (key == Names::Filter || key == Names::DecodeParms)) continue;
    SpellName(key, text);
    ::Spell(dictionary.values[i], *this, text);
  }
  if (changesFilters) SpellFilters(dictionary, crypt, text);
  if (!edit_) return;
  for (auto const& [key, value] : edit_->entries) {
    // A null in the edit removes the entry: the old one was skipped above, and no new one is
    // written.
    if (value.IsNull()) continue;
    SpellName(key, text);
    ::Spell(value, *this, text);
  }
}

// With the encryption of the new file in the place of the old one.
void ObjectCopier::SpellFilters(DictionaryNode const& dictionary, StreamCrypt const& crypt, std::string& text) {
  std::vector<Value> const names = ListOf(store_, dictionary, Names::Filter);
  std::vector<Value> const parameters = ListOf(store_, dictionary, Names::DecodeParms);
  std::string filters, settings;
  bool hasSettings = !crypt.name.empty();
  if (hasSettings) {
    // Stands first because filters are undone in the order of the list, and the data were
    // encrypted last. With the name Identity before a lone FlateDecode, this gives
    // "/Filter[/Crypt/FlateDecode]" and "/DecodeParms[<</Name/Identity>> null]".
    filters = "/Crypt";
    SpellName(crypt.name, settings = "<</Name");
    settings += ">>";
  }
  for (size_t i = 0; i < names.size(); i++) {
    // Leaves out the parameters at this index too, so that the others still fit their filters.
    if (i == crypt.outdated) continue;
    // The list of parameters may be shorter than that of the filters, or missing; nulls fill it
    // up.
    Value const own = i < parameters.size() ? parameters[i] : Value();
    hasSettings |= !own.IsNull();
    ::Spell(names[i], *this, filters);
    ::Spell(own, *this, settings += ' ');
  }
  if (!filters.empty()) text += "/Filter[" + filters + ']';
  if (hasSettings) text += "/DecodeParms[" + settings + ']';
}

// ---- The trailer ----------------------------------------------------------------------------------------------------

std::string ObjectCopier::SpellTrailer() {
  // What each file says for itself, and what would describe the data where the trailer is a stream's dictionary.
  static Atom const kLeftOut[] = {Names::Size, Names::Prev, Names::ID,      Names::Encrypt,
                                  Names::F,    Names::DL,   Names::FFilter, Names::FDecodeParms};
  // Strings in a trailer are not encrypted, and it has no object number to make a key from.
  encryption = nullptr;
  std::string text;
  DictionaryNode const* const trailer = AsDictionary(store_.ValueOf(0));
  for (uint32_t i = 0; trailer && i < trailer->size; i++) {
    Atom const key = trailer->Keys()[i];
    if (key == Atom::None || std::find(std::begin(kLeftOut), std::end(kLeftOut), key) != std::end(kLeftOut)) continue;
    if (key == Names::Info) {  // made for everybody who asks, but not saved without an entry
      Tolerance const tolerance(store_, Damage::Accept);
      DictionaryNode const* const info = AsDictionary(Follow(store_, trailer->values[i]));
      // The size still counts removed entries, so equal numbers mean that none is left.
      if (!info || info->size == info->removed) continue;
    }
    SpellName(key, text);
    ::Spell(trailer->values[i], *this, text);
  }
  // Has no brackets around it, so that entries of the new file can be added.
  return text;
}

// The old entry with new numbers in its references, or nothing if the file had none.
std::string ObjectCopier::SpellOldEncrypt() {
  encryption = nullptr;
  std::string text;
  if (DictionaryNode const* const trailer = AsDictionary(store_.ValueOf(0))) {
    if (Value const* const own = Nodes::Find(*trailer, Names::Encrypt)) {
      SpellName(Names::Encrypt, text);
      ::Spell(*own, *this, text);
    }
  }
  return text;
}

}  // namespace objects
