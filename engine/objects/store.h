// The objects of one document. They are read from its file when first asked for, and change in memory only.
//
//   auto store = ObjectStore::Open(File::OpenOnDisk(path, FileOpenMode::Read), Damage::Repair);
//   if (store->IsLocked() && !store->Unlock(password)) return nullptr;
//   QorObj pages = GetEntry(store->Catalog(), MakeAtom("Pages"));
//
// Objects are read and changed through their handles (object.h). A store belongs to the thread that made it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/api/codes_errors.h"
#include "engine/api/types.h"
#include "engine/objects/entry_id.h"
#include "engine/objects/object.h"

class Encryption;
class File;
enum class Damage : uint8_t;  // engine/base/switches.h
struct EncryptionEntries;
struct RawObject;

namespace objects {
class Value;
struct FormerState;
struct NextFile;
struct StreamNode;
}  // namespace objects

// What is known of the file that a store reads.
struct FileFacts {
  int major = 1, minor = 7;         // version in the header
  bool hasObjectStreams = false;    // some objects lie in object streams
  bool hasReferenceStream = false;  // the newest cross-reference data are a stream
  bool isLinearized = false;
  bool isAppendedTo = false;  // the file was changed by appending
  bool isCutOff = false;      // its end is missing, and with it what nobody can name
  bool hasGap = false;        // a piece amid it is missing
  bool isGarbled = false;     // a program has taken it for text, and changed its data
  bool wasRepaired = false;   // its cross-reference data were missing or wrong
  bool hasOldRest = false;    // behind it, of a longer file that it was written over
  bool lacksChanges = false;  // its last save was cut off, and the state before it is read
  uint64_t size = 0;
  uint64_t start = 0;      // bytes before the header; all positions in the file's own data count from here
  uint64_t startXref = 0;  // position of the newest cross-reference data, counted so
  uint32_t firstFree = 0;  // number that the free list begins with; 0: it is empty
};

// The place of a stream's data in a file, encrypted as the file is. All 0 for other objects.
struct DataPlace {
  uint64_t position = 0;  // from the file's first byte
  uint64_t size = 0;
};

// The place of a saved object now.
struct SavedObject {
  EntryId entry;  // kNoEntry: the writer's own, such as an object stream
  uint32_t number;
  uint16_t generation;
  // Position in the new file, counted from FileFacts::start. In an object stream: that stream's number and the index.
  uint64_t position;
  bool isInObjectStream;
  uint32_t index;
  DataPlace data;
};

struct SavedFile {
  FileFacts facts;
  std::vector<SavedObject> objects;
  std::shared_ptr<Encryption const> encryption;
  std::string identifier = {};    // "ID" as the new trailer has it, such as "[<01><02>]"
  uint32_t encryptionNumber = 0;  // of an encryption dictionary that the writer has made
};

class ObjectStore {
 public:
  // ---- Opening ------------------------------------------------------------------------------------------------------

  // Reads the cross-reference data only. Raises NotPdf, Damaged or UnknownSecurity. Damage that shows itself later is
  // mended then, or refused.
  static std::unique_ptr<ObjectStore> Open(std::unique_ptr<File> file, Damage damage);
  // The file stays the caller's, who may close it as soon as the store is gone.
  static std::unique_ptr<ObjectStore> Open(File& file, Damage damage);

  // No file, no catalog, no objects.
  static std::unique_ptr<ObjectStore> Create();

  ~ObjectStore();  // all handles go stale; open streams stay readable
  ObjectStore(ObjectStore const&) = delete;
  ObjectStore& operator=(ObjectStore const&) = delete;

  // An encrypted file needs a password (UTF-8) before its objects can be read; until then reading raises
  // PasswordNeeded. Takes the user's password or the owner's, later too. False: it is neither, and nothing changes.
  bool IsLocked() const;
  bool Unlock(std::string_view password);
  // How the file is encrypted, as long as nobody knows the key; else null. Where only attached files are, the rest can
  // be read, but not saved.
  EncryptionEntries const* Lock() const;
  std::shared_ptr<Encryption const> const& FileEncryption() const;  // null: not encrypted, or locked

  // ---- Everyday -----------------------------------------------------------------------------------------------------

  QorDoc Handle() const;
  static ObjectStore* Find(QorDoc handle);  // null when it is gone, or another thread's

  QorObj Trailer();         // a live dictionary
  QorObj Catalog();         // null when there is none
  bool HasLostPages();      // the catalog names a tree that is not in the file, or one whose pages may not be
  QorObj InfoDictionary();  // a missing one is made; it is saved only when it has entries

  QorObj FindByNumber(int32_t number);    // null for a number not in use, and for the encryption dictionary
  QorObj FindFormer(int32_t number);      // the same, or one that somebody has destroyed
  QorObj FindFirst(int32_t number);       // the same, by the number that it had when the file was opened
  std::vector<QorObj> IndirectObjects();  // by number, without the encryption dictionary
  std::vector<QorObj> ChangedObjects();   // made or changed since it was opened or saved
  FileFacts const& Facts() const;
  bool IsChanged() const;        // since it was opened or saved
  uint64_t ChangeCount() const;  // grows with every change
  uint64_t SweepCount() const;   // grows when objects may have gone that nobody held (held_object.h)

  // Something that rests on the store and goes first, such as a document that does not own it.
  void SetUser(std::shared_ptr<void> user) { user_ = std::move(user); }

  // Destroys the objects made since there were that many entries, as if they had never been. Nothing else may have
  // changed since. See Undo.
  void TakeBack(EntryId entryCount);
  // For what others know of the objects: `step` runs when changes are undone from now on. It must not fail.
  void WhenUndone(std::function<void()> step);

  // `step` runs before anybody opens a stream or copies an object, so that changes can be kept in another form until
  // then.
  void BeforeReading(std::function<void()> step);
  // The same before objects are copied into other stores.
  void BeforeCopying(std::function<void()> step);
  // Before it is looked for what nobody can reach any more, in the temporary store alone. It must not fail.
  void BeforeSweeping(std::function<void()> step);

  // Damage met while reading (damage.h), each once.
  struct RecordedError {
    EngineError code;
    std::string text;
  };
  std::vector<RecordedError> const& Errors() const;
  void SuppressErrors(bool suppress);  // whether it is read with Damage::Accept, in place of what Open was told

  // ---- Saving -------------------------------------------------------------------------------------------------------
  //
  // A writer goes through the entries that it finds from the trailer. One that was not changed since it was read is
  // copied with ReadRaw, all others are printed from their values (spelling.h).

  enum class EntryState : uint8_t {
    Unused,
    InFile,   // as the file has it
    Changed,  // or made since
    Gone,     // destroyed, or freed in the file
  };
  EntryId EntryCount() const;  // all are smaller
  EntryState StateOf(EntryId entry) const;
  bool IsThere(EntryId entry);  // whether a reference to it leads to an object; else it means null
  uint32_t NumberOf(EntryId entry) const;
  uint16_t GenerationOf(EntryId entry) const;
  // Called before a whole save, so that damaged cross-reference data show themselves, and are mended, before anything
  // is written.
  void ReadAllReferences();
  // The same for a file whose last changes were cut off, or that lacks a piece, or all data: a whole save would make
  // others take the rest for all. Fails unless errors are suppressed.
  void MissPieces();
  std::vector<EntryId> ChangedEntries() const;  // Changed, and Gone since; by number. 0 is the trailer
  bool WasSaved(EntryId entry) const;           // the file has an object of that number, maybe an older one
  uint32_t NewNumber();                         // that nobody uses, for the writer's own objects

  // False when the object must be printed: it was changed, or only a parser can make sense of it. The text is valid
  // until the store is asked for another object. `raw` may be used again and again.
  bool ReadRaw(EntryId entry, RawObject& raw);
  // For whoever has copied the data of a stream: fails when the file does not have them as they were (overwritten.h).
  void MissOverwritten(EntryId stream, uint64_t size, bool hasHole);
  // Its value, parsed if need be; null for Unused and Gone.
  objects::Value ValueOf(EntryId entry);

  // A stream's data as they are to be stored, without encryption, and how many bytes they are.
  std::unique_ptr<Reader> OpenStoredData(objects::StreamNode const& stream);
  uint64_t StoredSize(objects::StreamNode const& stream);

  // Bytes of the file the store reads, such as a stream's data; fewer at its end. Valid until the next read.
  std::string_view FileBytes(uint64_t position, size_t count);

  // The store goes on with what was saved in two steps: all that can fail happens in the first one, before the file is
  // in its place.

  // Called after changes were appended to the file: `saved` lists the entries that were written. Those that are Gone
  // have joined the free list.
  std::shared_ptr<objects::NextFile> PrepareToContinue(SavedFile saved);
  void ContinueAfterAppend(objects::NextFile& next);
  void ContinueAfterAppend(SavedFile saved);  // both steps, where nobody waits for the file
  // Called after a full save, which the document is to read from now on: `saved` lists all entries that are in the new
  // file. Others stay alive in memory as long as somebody may have a handle of them. All handles stay live.
  std::shared_ptr<objects::NextFile> PrepareToMove(File& file, SavedFile saved);
  void MoveTo(std::unique_ptr<File> file, objects::NextFile& next);
  void MoveTo(std::unique_ptr<File> file, SavedFile saved);  // both steps, where nobody waits for the file

  void ReadFrom(std::unique_ptr<File> copy);  // of its file, byte for byte

  // ---- For the files of this folder ---------------------------------------------------------------------------------

  class Body;
  Body& Inside() { return *body_; }

 private:
  explicit ObjectStore(std::unique_ptr<Body> body);
  std::unique_ptr<Body> body_;
  std::shared_ptr<void> user_;
};

// Nothing remains of the objects made since, unless the work gets done.
class Undo {
 public:
  explicit Undo(ObjectStore& store);
  ~Undo();
  Undo(Undo const&) = delete;
  Undo& operator=(Undo const&) = delete;

  // Nor of what changes in older objects from now on. Until the work is done, nobody else is to write into the
  // document.
  void IncludeChanges();
  void IsDone();

 private:
  ObjectStore& store_;
  EntryId const count_;
  std::unique_ptr<objects::FormerState> former_;
  bool isDone_ = false;
};
