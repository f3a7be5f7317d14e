/*
 * Saves a document either as a whole new file or as changes appended to the old one. In both cases
 * spelling drives the search: the copier spells an object and asks the writer's Find for the place
 * of what it refers to, and Find puts into a queue what is still to be written. The trailer is
 * spelled first and so starts the queue; cross-references, trailer entries and the file's end
 * follow once it is empty. Each attempt runs under WriteFrom, which starts over with a new writer
 * when damage shows itself on the way.
 */
#include "engine/writing/writer.h"

#include <sys/random.h>

#include <algorithm>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/crypto/crypto.h"
#include "engine/objects/damage.h"
#include "engine/objects/whole_objects.h"
#include "engine/writing/copier.h"
#include "engine/writing/file_parts.h"
#include "engine/writing/linearize.h"
#include "engine/writing/pack.h"
#include "engine/writing/references.h"

using objects::NewPlace;
using objects::Output;
using objects::ReferenceRow;
using objects::ReferenceRows;
using EntryState = ObjectStore::EntryState;

namespace objects {

// An estimate for the progress shown, not an exact size: 256 bytes for each changed object, plus
// the stored data of streams. Entry 0 is the trailer and does not count.
uint64_t SizeOfChanges(ObjectStore& store) {
  uint64_t size = 0;
  for (EntryId const entry : store.ChangedEntries()) {
    if (!entry || store.StateOf(entry) != EntryState::Changed) continue;
    size += 256;
    Node* const node = store.ValueOf(entry).AsNode();
    if (node && node->kind == Node::Kind::Stream) size += store.StoredSize(static_cast<StreamNode&>(*node));
  }
  return size;
}

FileFacts FactsFor(WriteSettings const& settings) {
  FileFacts facts;
  facts.hasObjectStreams = settings.objectStreams;
  facts.hasReferenceStream = settings.objectStreams || settings.referenceStream;
  facts.isLinearized = settings.isLinearized;
  int lowest = facts.hasReferenceStream ? 5 : 0;
  if (settings.encryption) {
    int const version = settings.encryption->Entries().version;
    // The minor version is raised to what the features need: object streams ask for 5 and
    // encryption of version 4 for 6, so a wish for 1.3 with both gives 1.6. Major versions other
    // than 1 keep their minor number.
    lowest = std::max(lowest, version >= 5 ? 7 : version == 4 ? 6 : 4);
  }
  facts.major = settings.major;
  facts.minor = settings.major == 1 ? std::max(settings.minor, lowest) : settings.minor;
  return facts;
}

std::string SpellHeader(FileFacts const& facts) {
  // Four bytes beyond ASCII tell other programs that this is no text.
  return "%PDF-" + std::to_string(facts.major) + '.' + std::to_string(facts.minor) + "\n%\xE2\xE3\xCF\xD3\n";
}

// Can be used once all objects are written, since it empties the output and takes in everything up
// to there.
std::string DigestOf(Output& written, std::string_view trailer) {
  return std::string(Hasher().Hash(Digest::Md5, {std::to_string(written.HashOfAll()), trailer}));
}

// Sets file.identifier on the way and returns the trailer's "ID" and "Encrypt". The first part
// comes from the encryption or, without one, from the old trailer, so that it stays the same from
// save to save.
std::string SpellIdentity(ObjectStore& store, ObjectCopier& copier, SavedFile& file, std::string_view second) {
  Encryption const* const encryption = file.encryption.get();
  std::string first;
  if (encryption) {
    first = encryption->Entries().fileIdentifier;
  } else if (Node const* const trailer = store.ValueOf(0).AsNode()) {
    Node const* const list = Look(store, static_cast<DictionaryNode const&>(*trailer), Names::ID).AsNode();
    if (list && list->kind == Node::Kind::Array && static_cast<ArrayNode const&>(*list).size) {
      Node const* const string = Follow(store, *static_cast<ArrayNode const&>(*list).items).AsNode();
      if (string && string->kind == Node::Kind::String) first = static_cast<StringNode const&>(*string).Bytes();
    }
  }
  // Declared outside the block, because `second` goes on pointing to it until the end.
  char random[16];
  if (second.empty()) {
    if (getrandom(random, sizeof random, 0) != sizeof random) Fail(EngineError::WriteFailed);
    second = {random, sizeof random};
  }
  // The keys of older encryptions depend on the first part, also on an empty one.
  bool const isFixed = encryption && encryption->Entries().version < 5;
  file.identifier = "[";
  SpellString(first.empty() && !isFixed ? second : first, true, file.identifier);
  SpellString(second, true, file.identifier);
  std::string const text = "/ID" + (file.identifier += ']');
  // A new encryption needs its number set before this call; without a number, the copier spells
  // the entry of the old file.
  if (file.encryptionNumber) return text + "/Encrypt " + std::to_string(file.encryptionNumber) + " 0 R";
  return encryption ? text + copier.SpellOldEncrypt() : text;
}

// "CF" and what names its filters.
std::string SpellMethods(EncryptionEntries const& entries) {
  // In the order of CryptMethod, whose values serve as the index.
  constexpr char const* kKinds[] = {"/None", "/V2", "/AESV2", "/AESV3"};
  std::string text = "/CF<<";
  for (NamedCrypt const& one : entries.named) {
    SpellName(one.name, text);
    text += entries.HidesFilesOnly() ? "<</AuthEvent/EFOpen/CFM" : "<</AuthEvent/DocOpen/CFM";
    text += kKinds[static_cast<size_t>(one.method)];
    // In bytes here, but in bits in SpellEncryption: a keyLength of 16 gives 16 here and 128
    // there.
    if (one.method != CryptMethod::None) text += "/Length " + std::to_string(entries.keyLength);
    text += ">>";
  }
  // The argument `text +=` is evaluated before the call, so the key stands in front of the name.
  SpellName(entries.NameOf(entries.streams), text += ">>/StmF");
  SpellName(entries.NameOf(entries.strings), text += "/StrF");
  // Readers use "StmF" for embedded files when there is no "EFF".
  if (entries.embeddedFiles != entries.streams) SpellName(entries.NameOf(entries.embeddedFiles), text += "/EFF");
  return text;
}

std::string SpellEncryption(uint32_t number, EncryptionEntries const& entries) {
  int const bits = entries.keyLength * 8;
  std::string text = std::to_string(number) + " 0 obj\n<</Filter/Standard/V " + std::to_string(entries.version) +
                     "/R " + std::to_string(entries.revision) + (bits ? "/Length " + std::to_string(bits) : "") +
                     "/P " + std::to_string(entries.permissions);
  struct {
    char const* key;
    std::string const& bytes;
  } const strings[] = {{"/O", entries.owner},
                       {"/U", entries.user},
                       {"/OE", entries.ownerKey},
                       {"/UE", entries.userKey},
                       {"/Perms", entries.permissionsCheck}};
  // These strings are written without encryption, because readers need them to find the key. Empty
  // ones are left out.
  for (auto const& string : strings) {
    if (!string.bytes.empty()) SpellString(string.bytes, true, text += string.key);
  }
  if (entries.version >= 4) text += SpellMethods(entries);
  if (!entries.encryptMetadata) text += "/EncryptMetadata false";
  return text += ">>\nendobj\n";
}

ReferenceRows RowsOf(std::vector<SavedObject> const& saved, size_t first, size_t last) {
  // New rows are zeroed and thus of the kind Free, so a slot of `saved` with number 0 needs no
  // more than a generation. Number 0 itself heads the list of free numbers with 65535.
  ReferenceRows rows(last - first);
  for (size_t number = first; number < last; number++) {
    SavedObject const& object = saved[number];
    ReferenceRow& row = rows[number - first];
    row.number = static_cast<uint32_t>(number);
    if (!object.number) {
      row.generation = number ? 0 : UINT16_MAX;
      continue;
    }
    row.kind = object.isInObjectStream ? ReferenceRow::Kind::InObjectStream : ReferenceRow::Kind::InFile;
    row.generation = object.generation;
    row.index = object.index;
    // For an object in an object stream, position holds the number of that stream.
    row.place = object.position;
  }
  LinkFreeNumbers(rows, 0);
  return rows;
}

}  // namespace objects

namespace {

// ---- A whole file ---------------------------------------------------------------------------------------------------

// Objects are written as they are met, each before those that it leads to. So one pass is enough, and what lies
// together in the old file is read together.
class WholeWriter : private objects::NewPlaces {
 public:
  WholeWriter(ObjectStore& store, File& target, WriteSettings const& settings)
      : store_(store),
        settings_(settings),
        share_(settings.progress, store.Facts().size + objects::SizeOfChanges(store)),
        output_(target, 0, share_),
        copier_(store, *this, settings.encryption, settings.edits) {
    if (settings.keepsCryptFilters) copier_.KeepCryptFilters();
  }

  SavedFile Write();

 private:
  NewPlace Find(EntryId entry) override;
  bool ShouldKeepNumbers();
  void WriteEntry(EntryId entry);
  bool Pack(SavedObject& object);
  void WritePack();
  void Note(SavedObject const& object);
  void Wait();

  ObjectStore& store_;
  WriteSettings const& settings_;
  objects::ShareOfWork const share_;
  Output output_;
  objects::ObjectCopier copier_;

  // Members are made in the order of their declaration: this needs store_ and settings_ above it,
  // and nextNumber_ needs this.
  bool const keepsNumbers_ = ShouldKeepNumbers();
  // New objects have no numbers to keep.
  uint32_t nextNumber_ = keepsNumbers_ ? objects::EndInFile(store_) : 1;
  std::vector<uint32_t> numbers_;  // by entry; 0: not met yet, kNoEntry: gone
  std::vector<EntryId> met_;       // in the object that is being written
  std::vector<EntryId> waiting_;   // the next one is the last

  objects::ObjectPack pack_{settings_.packing};
  uint32_t packNumber_ = 0;
  std::string text_;
  std::vector<SavedObject> saved_;  // by number
};

// Where keys depend on the objects' numbers, strings and streams can be copied as they are only if these stay.
bool WholeWriter::ShouldKeepNumbers() {
  Encryption const* const encryption = settings_.encryption.get();
  bool const isOwn = encryption && settings_.encryption == store_.FileEncryption();
  // From version 5 on, one key serves all objects, so their numbers may change. Below that, the
  // limit grows with the file: at 6,400,000 bytes it is 4096 + 100,000, so EndInFile may be
  // 104,095 at most.
  if (!isOwn || encryption->Entries().version >= 5) return false;
  // A few objects with huge numbers are not worth a huge table.
  return objects::EndInFile(store_) < 4096 + store_.Facts().size / 64;
}

NewPlace WholeWriter::Find(EntryId entry) {
  if (settings_.standIns && entry < settings_.standIns->size() && (*settings_.standIns)[entry] != kNoEntry) {
    entry = (*settings_.standIns)[entry];
  }
  if (entry >= numbers_.size()) numbers_.resize(std::max(entry + 1, store_.EntryCount()));
  uint32_t& number = numbers_[entry];
  if (!number) {
    if (store_.IsThere(entry)) {
      // Kept numbers lie below EndInFile, where nextNumber_ started, so new objects cannot collide
      // with them. Putting the entry into met_ along with its first number means that it is queued
      // once.
      number = keepsNumbers_ && store_.WasSaved(entry) ? store_.NumberOf(entry) : nextNumber_++;
      met_.push_back(entry);
    } else {
      number = kNoEntry;
    }
  }
  if (number == kNoEntry) return {};
  return {number, keepsNumbers_ ? store_.GenerationOf(entry) : uint16_t{0}};
}

void WholeWriter::Wait() {
  // Reversed, since Write takes from the back: if A, B and C were met, A comes next, and what A
  // leads to comes before B.
  waiting_.insert(waiting_.end(), met_.rbegin(), met_.rend());
  met_.clear();
}

void WholeWriter::Note(SavedObject const& object) {
  // The slot's index is the object's number. Growing to nextNumber_ at once saves many small
  // steps, and a slot that is taken already means two objects with one number.
  if (object.number >= saved_.size()) saved_.resize(std::max(object.number + 1, nextNumber_));
  SavedObject& place = saved_[object.number];
  if (place.number) objects::FailForSecond(object.number);
  place = object;
}

void WholeWriter::WriteEntry(EntryId entry) {
  copier_.Take(entry);
  NewPlace const place = Find(entry);
  SavedObject saved{entry, place.number, place.generation, 0, false, 0, {}};
  // Pack has noted the stream's number and index when it succeeds; otherwise the object starts at
  // the present position, which must be read before it is written.
  if (!Pack(saved)) {
    saved.position = output_.Position();
    saved.data = copier_.Write(place, output_);
    copier_.MissOverwritten(saved.data);
  }
  Note(saved);
  Wait();
}

// False for one that has to stand by itself.
bool WholeWriter::Pack(SavedObject& object) {
  // Objects in an object stream have generation 0 by definition, so others stand by themselves.
  if (!settings_.objectStreams || object.generation || !copier_.CanBePacked()) return false;
  text_.clear();
  copier_.Spell(text_);
  if (!pack_.Add(object.number, text_, output_.Position())) {
    // The copier has spelled this object once, so it takes it again for Write. References spelled
    // a second time have their numbers already and are not queued twice.
    copier_.Take(object.entry);
    return false;
  }
  if (!packNumber_) packNumber_ = nextNumber_++;
  object.position = packNumber_;
  object.isInObjectStream = true;
  // Must be read before WritePack, which sets the count back to 0.
  object.index = pack_.Count() - 1;
  if (pack_.IsFull()) WritePack();
  return true;
}

void WholeWriter::WritePack() {
  // Without a number there is no open pack, so the call at the end does no harm when the last one
  // was just written.
  if (!packNumber_) return;
  Note({kNoEntry, packNumber_, 0, output_.Position(), false, 0, {}});
  pack_.Write(packNumber_, settings_.encryption.get(), output_);
  packNumber_ = 0;
}

SavedFile WholeWriter::Write() {
  share_(0);
  saved_.reserve(std::min(store_.EntryCount(), EntryId{1} << 20));  // most will be met; a file may claim any number
  SavedFile result{objects::FactsFor(settings_), {}, settings_.encryption};
  FileFacts& facts = result.facts;
  output_.Write(objects::SpellHeader(facts));

  // Spelling the trailer fills met_ with the first objects, which the Wait() of the loop below
  // moves to the queue.
  std::string const trailer = copier_.SpellTrailer();
  bool const isNewEncryption = settings_.encryption && settings_.encryption != store_.FileEncryption();
  // The number has to be there before SpellIdentity, which spells the "Encrypt" reference with it.
  if (isNewEncryption) result.encryptionNumber = nextNumber_++;
  std::string identity = settings_.encryption ? objects::SpellIdentity(store_, copier_, result) : "";
  if (isNewEncryption) {
    Note({kNoEntry, result.encryptionNumber, 0, output_.Position(), false, 0, {}});
    output_.Write(objects::SpellEncryption(result.encryptionNumber, settings_.encryption->Entries()));
  }
  for (Wait(); !waiting_.empty();) {
    EntryId const entry = waiting_.back();
    waiting_.pop_back();
    WriteEntry(entry);
  }
  // The last pack must go out before the digest is made and before startXref is taken.
  WritePack();
  if (!settings_.encryption) {
    identity = objects::SpellIdentity(store_, copier_, result, objects::DigestOf(output_, trailer));
  }

  facts.startXref = output_.Position();
  // A table has ten digits for a position, so beyond 9,999,999,999 a stream is used even if the
  // settings did not ask for one.
  facts.hasReferenceStream |= facts.startXref > objects::kLargestInTable;
  // The stream gets the last number given, which is why nextNumber_ - 1 names it below, and has a
  // row of its own.
  if (facts.hasReferenceStream) Note({kNoEntry, nextNumber_++, 0, facts.startXref, false, 0, {}});
  while (!saved_.back().number) saved_.pop_back();  // appended changes go on behind the last object
  ReferenceRows const rows = objects::RowsOf(saved_, 0, saved_.size());
  // RowsOf has linked the free numbers, so the row of number 0 leads to the first of them.
  // Appended changes continue the list from here.
  facts.firstFree = static_cast<uint32_t>(rows[0].place);
  std::string const entries = "/Size " + std::to_string(rows.size()) + trailer + identity;
  if (facts.hasReferenceStream) {
    objects::WriteReferenceStream(rows, nextNumber_ - 1, entries, objects::ReferencePacking::Small, output_);
  } else {
    objects::WriteReferenceTable(rows, entries, output_);
  }
  objects::WriteFileEnd(facts.startXref, output_);
  facts.size = output_.Position();

  // Drops the slots of unused numbers; the rest stays sorted by number.
  saved_.erase(std::remove_if(saved_.begin(), saved_.end(), [](SavedObject const& object) { return !object.number; }),
               saved_.end());
  result.objects = std::move(saved_);
  if (settings_.progress) settings_.progress(1);
  return result;
}

// ---- Changes behind a file ------------------------------------------------------------------------------------------

class ChangesWriter : private objects::NewPlaces {
 public:
  ChangesWriter(ObjectStore& store, File& target, WriteSettings const& settings)
      : store_(store),
        settings_(settings),
        share_(settings.progress, objects::SizeOfChanges(store)),
        start_(target.Size()),
        output_(target, start_, [this](uint64_t position) { share_(position - start_); }),
        copier_(store, *this, store.FileEncryption(), settings.edits) {}

  SavedFile Write();

 private:
  NewPlace Find(EntryId entry) override;

  ObjectStore& store_;
  WriteSettings const& settings_;
  objects::ShareOfWork const share_;
  uint64_t const start_;
  Output output_;
  objects::ObjectCopier copier_;

  std::unordered_set<EntryId> met_;
  std::vector<EntryId> waiting_;
};

// So a new object is written when something that is in the file leads to it.
NewPlace ChangesWriter::Find(EntryId entry) {
  Tolerance const tolerance(store_, Damage::Accept);
  // What a damaged file has lost stays so, and whoever reads it will hear of that.
  bool const isLost = !store_.IsThere(entry);
  // An entry that is gone, or was never saved and is not there, has no place. One that the file
  // lists but has lost keeps its number, so references to it stay as they were.
  if (isLost && (store_.StateOf(entry) == EntryState::Gone || !store_.WasSaved(entry))) return {};
  bool const isWritten = objects::IsUnsaved(store_, entry) || (settings_.edits && settings_.edits->Find(entry));
  // The set lets each entry into the queue once, also when objects refer to each other in a
  // circle.
  if (isWritten && met_.insert(entry).second) waiting_.push_back(entry);
  return {store_.NumberOf(entry), store_.GenerationOf(entry)};
}

SavedFile ChangesWriter::Write() {
  SavedFile result{store_.Facts(), {}, store_.FileEncryption()};
  FileFacts& facts = result.facts;
  if (!facts.size || objects::HasNoLists(store_)) Fail(EngineError::FullSaveNeeded);
  share_(0);
  // The first new object should begin on a line of its own, so a line feed is added when the old
  // file does not end with a line break.
  std::string_view const last = store_.FileBytes(facts.size - 1, 1);
  if (last != "\n" && last != "\r") output_.Write("\n");

  ReferenceRows rows;
  for (EntryId const entry : store_.ChangedEntries()) {
    // New objects are passed over here, as Find adds them once something leads to them. Of the
    // saved ones, those changed are queued and the others become free rows.
    if (!entry || !store_.WasSaved(entry)) continue;
    if (store_.StateOf(entry) == EntryState::Changed) {
      Find(entry);
      continue;
    }
    uint16_t const generation = store_.GenerationOf(entry);
    // The next object with this number gets a higher generation, which stops at 65535.
    rows.push_back({store_.NumberOf(entry), ReferenceRow::Kind::Free,
                    static_cast<uint16_t>(std::min(generation + 1, UINT16_MAX)), 0, 0});
  }
  if (settings_.edits) {
    for (auto const& [entry, edit] : settings_.edits->All()) Find(entry);
  }
  if (!rows.empty()) {
    // Number 0 must lead to the newly freed ones, and the last of these to the old list: with 5
    // and 12 freed and 8 the first free before, the chain is 0, 5, 12, 8.
    rows.insert(rows.begin(), {0, ReferenceRow::Kind::Free, UINT16_MAX, 0, 0});
    objects::LinkFreeNumbers(rows, facts.firstFree);
    facts.firstFree = static_cast<uint32_t>(rows[0].place);
  }

  // "Prev" needs the old startXref, so this has to come before the new one replaces it. Spelling
  // the trailer also queues what it leads to, ahead of the loop.
  std::string trailer = copier_.SpellTrailer() + objects::SpellIdentity(store_, copier_, result) + "/Prev " +
                        std::to_string(facts.startXref);
  // Goes by index and copies the entry, because writing an object can append to waiting_ and move
  // its contents.
  for (size_t i = 0; i < waiting_.size(); i++) {
    EntryId const entry = waiting_[i];
    NewPlace const place{store_.NumberOf(entry), store_.GenerationOf(entry)};
    // Positions in the cross-references count from facts.start, not from the beginning of the
    // target.
    uint64_t const position = output_.Position() - facts.start;
    copier_.Take(entry);
    DataPlace const data = copier_.Write(place, output_);
    result.objects.push_back({entry, place.number, place.generation, position, false, 0, data});
    rows.push_back({place.number, ReferenceRow::Kind::InFile, place.generation, 0, position});
  }

  facts.startXref = output_.Position() - facts.start;
  facts.hasReferenceStream |= facts.startXref > objects::kLargestInTable;
  uint32_t const streamNumber = facts.hasReferenceStream ? store_.NewNumber() : 0;
  if (streamNumber) {
    rows.push_back({streamNumber, ReferenceRow::Kind::InFile, 0, 0, facts.startXref});
    result.objects.push_back({kNoEntry, streamNumber, 0, facts.startXref, false, 0, {}});
  }
  // Rows were added in the order of writing, while the runs of the cross-references need rising
  // numbers.
  std::sort(rows.begin(), rows.end(), [](ReferenceRow const& a, ReferenceRow const& b) { return a.number < b.number; });
  // Objects that were made and not written, since nothing leads to them, have numbers too.
  uint32_t const end = rows.empty() ? 1 : rows.back().number + 1;
  // "Size" is one more than the highest number in use, and does not shrink below that of the old
  // file: if EndInFile is 50 and the last row has 20, it stays 50.
  trailer += "/Size " + std::to_string(std::max(objects::EndInFile(store_), end));
  if (facts.hasReferenceStream) {
    objects::WriteReferenceStream(rows, streamNumber, trailer, objects::ReferencePacking::Small, output_);
  } else {
    objects::WriteReferenceTable(rows, trailer, output_);
  }
  objects::WriteFileEnd(facts.startXref, output_);
  facts.size = output_.Position();
  facts.isAppendedTo = true;
  facts.lacksChanges = false;  // they go on from the state before
  if (settings_.progress) settings_.progress(1);
  return result;
}

// A file that has had more already is written as it is.
void CheckNumbers(ObjectStore& store, SavedFile const& saved) {
  auto const isTooHigh = [](SavedObject const& object) { return object.number > objects::kHighestNumber; };
  if (objects::EndInFile(store) > objects::kHighestNumber + 1) return;
  if (std::none_of(saved.objects.begin(), saved.objects.end(), isTooHigh)) return;
  // After appending, a full save may still help, as it can count from 1 again. A whole file has no
  // such way out and is refused.
  if (saved.facts.isAppendedTo) Fail(EngineError::FullSaveNeeded, "there are no numbers left for new objects");
  Refuse("A file with more than 8,388,607 objects, which other programs do not open,");
}

// From that place of the target on.
template <class Write>
SavedFile WriteFrom(uint64_t start, ObjectStore& store, File& target, Write const& write) {
  if (IsNull(store.Catalog())) Fail(EngineError::Damaged);
  for (;;) {
    // Reading happens while writing, so damage may be found halfway. The flag from before the
    // attempt is compared with that after it; if they differ, the target is cut back to `start`
    // and a new writer begins with empty lists.
    bool const wasRepaired = store.Facts().wasRepaired;
    SavedFile saved = write();
    CheckNumbers(store, saved);
    objects::MendReferences(store);
    if (store.Facts().wasRepaired == wasRepaired) return saved;
    // Damage has shown itself meanwhile: what was written before lacks objects, or has old ones.
    target.SetSize(start);
  }
}

}  // namespace

SavedFile WriteWhole(ObjectStore& store, File& target, WriteSettings const& settings) {
  store.ReadAllReferences();
  return WriteFrom(0, store, target, [&] {
    // Stands inside the procedure, so that it runs before each attempt, also a repeated one.
    store.MissPieces();
    return settings.isLinearized ? objects::WriteLinearized(store, target, settings)
                                 : WholeWriter(store, target, settings).Write();
  });
}

SavedFile WriteChanges(ObjectStore& store, File& target, WriteSettings const& settings) {
  // The size is taken before anything is written, so a repeated attempt cuts off the appended part
  // and keeps the old file's bytes.
  return WriteFrom(target.Size(), store, target, [&] { return ChangesWriter(store, target, settings).Write(); });
}
