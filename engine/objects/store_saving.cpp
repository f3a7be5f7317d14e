// What a store does for its writer: objects as they are spelled, and going on with the new file.
#include <algorithm>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"
#include "engine/syntax/characters.h"

using objects::DictionaryNode;
using objects::Entry;
using objects::Node;
using objects::StreamNode;
using objects::Value;

// ---- Raw objects ----------------------------------------------------------------------------------------------------

constexpr size_t kLargestRaw = size_t{1} << 24;  // larger ones are parsed and printed

// Gives an object as the file spells it, so that a saver can copy the text without parsing it.
// False means that it has to be read and printed instead: a changed object, a locked file, or text
// that does not scan. Marks come from the scan with object numbers as targets, and leave here with
// entries.
bool StoreBody::ReadRaw(EntryId id, RawObject& raw) {
  raw.marks.clear();
  raw.isStream = false;
  raw.stringsAreEncrypted = false;
  entries.Ask(id);
  if (!entries[id].IsFromFile() || IsLocked()) return false;
  bool const isGood = entries[id].state == Entry::State::InFile ? ReadRawInFile(id, raw) : ReadRawInStream(id, raw);
  if (!isGood) return false;
  bool wasSearched = false;
  for (RawMark& mark : raw.marks) {
    if (mark.target == kNoEntry) continue;
    EntryId const target = entries.FindOrAdd(mark.target);
    if (entries[target].IsMissing() && !entries[target].isChecked) {
      wasSearched = true;
      // Looking for the target may end the views of the file, and `raw.text` is one. So all is
      // read a second time once the marks are through.
      IsThere(target);
    }
    Entry const& entry = entries[target];
    // A reference needs the right generation too: one to generation 1 leads nowhere while the
    // entry has generation 0, and its target becomes kNoEntry.
    bool const isThere = entry.IsInUse() && entry.generation == mark.generation;
    mark.target = isThere || IsLost(target) ? target : kNoEntry;  // savers ask again, and refuse to go on without it
  }
  return wasSearched ? ReadRaw(id, raw) : true;
}

bool StoreBody::ReadRawInStream(EntryId id, RawObject& raw) {
  std::string_view text = objectStreams.Text(entries[id].stream, entries[id].index, entries[id].number);
  while (!text.empty() && syntax::IsSpace(text.front())) text.remove_prefix(1);
  size_t const size = objects::ScanValue(text, raw.marks);
  // The whole text of the object is here already, so a value that is too short cannot be completed
  // by viewing more, as it can in ReadRawInFile.
  if (!size || size == objects::kTooShort) return false;
  raw.text = text.substr(0, size);
  return true;
}

bool StoreBody::ReadRawInFile(EntryId id, RawObject& raw) {
  uint64_t const position = entries[id].position;
  std::string_view text;
  size_t start, size;
  char const* next;
  // The view grows until the value fits: 2048 bytes, 16384, and so on up to 8388608. The next
  // would be 67108864, which is more than kLargestRaw, so a value that is still cut off then is
  // given up.
  for (size_t count = 2048;; count *= 8) {
    if (count > kLargestRaw) return false;
    text = file->View(position, count);
    Header const header = ReadHeader(text);
    if (header.number != entries[id].number) return false;  // reading it mends the file
    start = syntax::SkipSpace(text.data() + header.size, text.data() + text.size()) - text.data();
    // Each round scans from the start of the value again, and would otherwise add the same marks
    // twice.
    raw.marks.clear();
    size = objects::ScanValue(text.substr(start), raw.marks);
    bool const isWhole = position + text.size() >= file->Size();
    if (size == objects::kTooShort && !isWhole) continue;
    if (!size || size == objects::kTooShort) return false;
    next = syntax::SkipSpace(text.data() + start + size, text.data() + text.size());
    // Behind the value there must be room for "stream" with "\r\n", which is 8 bytes. With fewer
    // left, the word could be cut off and a stream be taken for a plain dictionary. At the end of
    // the file there is no more to view.
    if (isWhole || text.data() + text.size() - next > 8) break;
  }
  raw.stringsAreEncrypted = encryption && id != lockEntry;
  raw.text = text.substr(start, size);
  raw.isStream = raw.text[0] == '<' && syntax::SkipWord(next, text.data() + text.size(), "stream");
  if (!raw.isStream) return true;

  // Finding the end of the data may read other objects, after which the text is somewhere else.
  char const* const end = text.data() + text.size();
  while (next < end && *next == ' ') next++;
  if (next < end && *next == '\r') next++;
  if (next < end && *next == '\n') next++;
  // Kept as a place in the file, since `next` points into the view.
  raw.dataPosition = position + (next - text.data());
  if (!FindRawSize(id, raw)) return false;
  // The same bytes are viewed anew. The marks stay right, as their positions count from the start
  // of the value.
  raw.text = file->View(position, start + size).substr(start, size);
  return true;
}

// Finds the size of a stream's data. A stream that was parsed already answers for itself;
// otherwise the Length in the marks counts, but only if the data really end there.
bool StoreBody::FindRawSize(EntryId id, RawObject& raw) {
  if (entries[id].isRead) {
    Node* const node = entries[id].value.AsNode();
    if (!node || node->kind != Node::Kind::Stream) return false;
    raw.dataSize = SizeInFile(static_cast<StreamNode&>(*node));
    return true;
  }
  uint64_t size = objects::kUnknownSize;
  for (RawMark const& mark : raw.marks) {
    if (mark.kind != RawMark::Kind::Length) continue;
    if (mark.target == kNoEntry) {
      char const* digits = raw.text.data() + mark.position;
      syntax::ReadNumber(digits, digits + mark.size, size, file->Size());
    } else if (EntryId const length = entries.Find(mark.target); length != kNoEntry) {
      Value const value = Read(length);
      if (value.KindOf() == Value::Kind::Integer && value.AsInteger() >= 0) {
        size = static_cast<uint32_t>(value.AsInteger());
      }
    }
  }
  // Compared by subtraction, since a sum could overflow. In a file of 1000 bytes, data of 200 at
  // 900 fail, as 900 is more than 800.
  bool const isInFile = size <= file->Size() && raw.dataPosition <= file->Size() - size;
  if (!isInFile || !IsEndOfStream(raw.dataPosition + size)) return false;  // the parsed stream knows how to go on
  raw.dataSize = size;
  return true;
}

// ---- Going on with the new file -------------------------------------------------------------------------------------

namespace objects {

// All that it takes to go on with a new file.
struct NextFile {
  explicit NextFile(StoreBody& body) : body(body) {}
  // Discards an identifier that was parsed but never taken, as when the save fails. TakeIdentity
  // leaves an empty value here.
  ~NextFile() { body.parser.Discard(identifier); }
  NextFile(NextFile const&) = delete;

  // Entries made after the preparation lie beyond the vector, and do not count as saved.
  bool Has(EntryId id) const { return id < isSaved.size() && isSaved[id]; }
  bool Leaves(EntryId id) const { return id < isLeft.size() && isLeft[id]; }

  StoreBody& body;
  SavedFile saved;
  std::shared_ptr<Source> source;
  // By entry. Left in memory is what somebody may have a handle of, with all that it leads to.
  std::vector<bool> isSaved, isLeft;
  // Only for a move; after an append the entries keep their numbers.
  std::optional<EntryTable::Numbers> numbers;
  Value identifier;
  EntryId lock = kNoEntry;  // a new encryption dictionary
};

}  // namespace objects

void StoreBody::PlaceInFile(SavedObject const& saved) {
  Entry& entry = entries[saved.entry];
  // What has been destroyed stays so, even if the new file contains it.
  if (entry.state == Entry::State::Gone) return;
  if (saved.entry == emptyInfo) emptyInfo = kNoEntry;
  entry.isNew = false;
  entries.NoteInFile(saved.number);
  entry.generation = saved.generation;
  if (saved.isInObjectStream) {
    entry.state = Entry::State::InObjectStream;
    // For an object in an object stream, `position` tells which stream, and is no offset.
    entry.stream = static_cast<uint32_t>(saved.position);
    entry.index = saved.index;
  } else {
    entry.state = Entry::State::InFile;
    // Needs the new facts, which Continue sets first. With a start of 10, a saved position of 500
    // becomes 510.
    entry.position = facts.start + saved.position;
  }
  Node* const node = entry.isRead ? entry.value.AsNode() : nullptr;
  if (!node || node->kind != Node::Kind::Stream) return;
  auto& stream = static_cast<StreamNode&>(*node);
  // The file has the data now, so the copy in memory goes, and the node points to the file
  // instead.
  delete std::exchange(stream.data, nullptr);
  stream.position = saved.data.position;
  stream.size = saved.data.size;
  stream.crypt.reset();
}

// The common end of an append and a move. The objects are placed before the changes are dropped,
// because the filter goes by their state: what was written is no longer Changed, and leaves the
// list.
void StoreBody::Continue(SavedFile const& saved) {
  facts = saved.facts;
  if (!facts.isCutOff) found.cutOff = kNoEntry;
  hasNoLists = false;
  end = facts.size;
  for (SavedObject const& object : saved.objects) PlaceInFile(object);
  changes.Drop([this](EntryId id) {
    // What no reference leads to was not written, and waits for the next time.
    entries[id].isListed = id && entries[id].state == Entry::State::Changed;
    return !entries[id].isListed;
  });
  changes.NoteSaved();
  // Both remember places or lengths from before the save.
  knownLength = {};
  lastSearch_ = {};
}

// With the data of a stream.
void StoreBody::ReadWhole(EntryId id) {
  Node* const node = Read(id).AsNode();
  if (!node || node->kind != Node::Kind::Stream || static_cast<StreamNode*>(node)->data) return;
  auto& stream = static_cast<StreamNode&>(*node);
  objects::SetData(*this, stream, objects::HoldStored(*this, stream));
}

// Reads what must outlive the old file: unsaved objects with a handle, and whatever can be reached
// from them or from direct objects that lie in no container. The walk stops at saved objects,
// which the new file has. The result tells which entries were reached, even if reading them
// failed.
std::vector<bool> StoreBody::ReadUnsaved(std::vector<bool> const& isSaved) {
  std::vector<EntryId> waiting;
  auto const follow = [&waiting](Value value) {
    objects::ForEachReference(value, [&waiting](EntryId target) { waiting.push_back(target); });
  };
  for (EntryId id = 1; id < entries.Count(); id++) {
    if (entries[id].hasHandle && entries[id].IsInUse() && !isSaved[id]) waiting.push_back(id);
  }
  direct.ForEach([&](Node* node) {
    if (!node->parent && !node->isRoot) follow(Value(node));
  });
  std::vector<bool> isRead(entries.Count());
  while (!waiting.empty()) {
    EntryId const id = waiting.back();
    waiting.pop_back();
    // Entries that the reading itself adds are beyond `isSaved` and wait for the next call.
    // Marking each one as it is visited ends circles of references.
    if (id >= isSaved.size() || isSaved[id] || isRead[id]) continue;
    isRead[id] = true;
    Attempt([&] { ReadWhole(id); });  // what is damaged goes with the old file
    if (entries[id].isRead) follow(entries[id].value);
  }
  return isRead;
}

std::shared_ptr<objects::NextFile> StoreBody::PrepareToContinue(SavedFile saved) {
  auto next = std::make_shared<objects::NextFile>(*this);
  for (SavedObject& object : saved.objects) {
    // An append keeps the numbers, so the number finds the entry. A move gives new ones, and
    // PrepareToMove therefore adds a new entry.
    if (object.entry == kNoEntry) object.entry = entries.FindOrAdd(object.number);
  }
  next->saved = std::move(saved);
  PrepareIdentity(*next);
  return next;
}

void StoreBody::ContinueAfterAppend(objects::NextFile& next) {
  // The file is the same but longer, so its size must be right before anything is looked up at the
  // new places.
  file->SetSize(next.saved.facts.size);
  Continue(next.saved);
  TakeIdentity(next);
}

// Does the reading and numbering for a move while the old file is still in use. The new file stays
// the caller's until MoveTo.
std::shared_ptr<objects::NextFile> StoreBody::PrepareToMove(File& newFile, SavedFile saved) {
  auto next = std::make_shared<objects::NextFile>(*this);
  next->source = std::make_shared<objects::Source>(newFile, saved.facts.size);
  entries.AskForAll();
  std::vector<bool>& isSaved = next->isSaved;
  isSaved.resize(entries.Count());
  for (SavedObject& object : saved.objects) {
    if (object.entry == kNoEntry) object.entry = entries.AddNew();
    if (object.number == saved.encryptionNumber) next->lock = object.entry;
    isSaved.resize(entries.Count());
    isSaved[object.entry] = true;
  }
  // With 40 entries at first and 2 more found by reading, the sizes differ and the walk starts
  // again. A store without a file has all in memory already.
  while (file && next->isLeft.size() != entries.Count()) {  // reading may find others
    isSaved.resize(entries.Count());
    next->isLeft = ReadUnsaved(isSaved);
  }

  std::vector<uint32_t> numbers(entries.Count());
  uint32_t last = 0;
  for (SavedObject const& object : saved.objects) {
    last = std::max(last, object.number);
    numbers[object.entry] = object.number;
  }
  for (EntryId id = 1; id < entries.Count(); id++) {
    bool const isLeft = file ? next->isLeft[id] && entries[id].state != Entry::State::Gone : entries[id].IsInUse();
    // What stays in memory gets numbers behind the saved ones: if 12 is the highest of these, the
    // next are 13 and 14.
    if (isLeft && !isSaved[id]) numbers[id] = ++last;
  }
  next->numbers.emplace(std::move(numbers));

  next->saved = std::move(saved);
  PrepareIdentity(*next);
  return next;
}

void StoreBody::KeepInMemory(objects::NextFile const& next) {
  for (EntryId id = 1; id < entries.Count(); id++) {
    Entry& entry = entries[id];
    if (next.Has(id) || entry.state == Entry::State::Gone) continue;
    if (next.Leaves(id)) {
      // Also when reading it has failed, so that nobody looks for it in the old file.
      entry.isRead = true;
      entry.state = Entry::State::Changed;
      continue;
    }
    bool const isKnown = entry.state != Entry::State::Unknown || entry.hasHandle;
    Forget(id);
    if (!isKnown) entry.state = Entry::State::Unknown;
  }
}

void StoreBody::MoveTo(std::unique_ptr<File> newFile, objects::NextFile& next) {
  // This goes by the entries as they were for the old file, so it comes before the renumbering and
  // the exchange.
  if (file) KeepInMemory(next);
  // IsLost goes by this, and it told of the old file's lists.
  for (EntryId id = 1; id < entries.Count(); id++) entries[id].wasSaved = false;
  entries.Renumber(std::move(*next.numbers));

  next.source->Own(std::move(newFile));
  std::shared_ptr<objects::Source> const oldFile = std::exchange(file, std::move(next.source));
  if (oldFile) oldFile->LetGo();
  // They were unpacked from the old file.
  objectStreams.Forget();
  damage = Damage::Repair;
  Continue(next.saved);
  TakeIdentity(next);
}

void StoreBody::PrepareIdentity(objects::NextFile& next) {
  size_t position = 0;
  parser.Parse(next.saved.identifier, position, {}, next.identifier);
  // Room for ID and Encrypt, the two entries that TakeIdentity may add to the trailer, which is
  // the value of entry 0.
  nodes.MakeRoom(static_cast<DictionaryNode&>(*entries[0].value.AsNode()), 2);
}

void StoreBody::TakeIdentity(objects::NextFile& next) {
  auto& trailer = static_cast<DictionaryNode&>(*entries[0].value.AsNode());
  LetGo(objects::Nodes::Remove(trailer, Names::ID));
  Value const identifier = std::exchange(next.identifier, {});
  nodes.Add(trailer, Names::ID, identifier);
  Adopt(trailer, identifier);
  // With the same encryption, the trailer's Encrypt entry still holds. Otherwise it is removed,
  // and a new one added only if there is a new dictionary.
  if (encryption == next.saved.encryption) return;
  encryption = next.saved.encryption;
  lockEntry = next.lock;
  LetGo(objects::Nodes::Remove(trailer, Names::Encrypt));
  if (lockEntry != kNoEntry) nodes.Add(trailer, Names::Encrypt, Value::Reference(lockEntry));
}
