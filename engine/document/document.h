// One open document: its objects, the file they come from, its state, and what the engine's modules keep for it.
//
//   Document& document = Document::Of(doc);  // raises BadArgument for a handle that is null or stale
//   QorObj catalog = document.Store().Catalog();
//
// A document belongs to the thread that opened it. It closes when its last reference is given back, or when the engine
// ends on the thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/api/codes_documents.h"
#include "engine/api/types.h"
#include "engine/base/file.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"

struct PdfVersion {
  int major = 1, minor = 7;

  friend bool operator<(PdfVersion a, PdfVersion b) {
    return a.major != b.major ? a.major < b.major : a.minor < b.minor;
  }
};

// Finds a file again, to write to it or to remove it. Keeps no file open.
class FilePlace {
 public:
  FilePlace() = default;                                       // nowhere
  FilePlace(CoreFileSystem const* fileSystem, CorePath path);  // null: the disk

  explicit operator bool() const { return fileSystem_; }
  std::unique_ptr<File> Open(FileOpenMode mode) const;
  std::string const* DiskPath() const;          // absolute; null when it is not on the disk
  bool IsSameAs(FilePlace const& other) const;  // on the disk, behind all links

 private:
  CoreFileSystem const* fileSystem_ = nullptr;
  CorePath callersPath_ = nullptr;  // what a caller's file system understands
  std::string path_;                // of the engine's own ones
};

// The file that a document reads for as long as it is open.
struct DocumentFile {
  File* file = nullptr;        // null for a new document
  FilePlace place;             // nowhere when the document was opened from an open file
  CoreFile callers = nullptr;  // the file as its caller holds it, who then closes it
  FileStamp stamp = {};        // when it was opened or saved last
  bool isCopied = false;       // `file` is a copy of it in the temporary store
};

class Additions;
class Document;

// What somebody is about to do with a document's objects.
enum class Purpose : uint8_t { Reading, Copying, Saving };

// State of a module for one document, made when first asked for and destroyed when the document closes, the newest
// first, while its objects still live. Declare `struct FontCache : DocumentPart { explicit FontCache(Document&); … };`
// and reach it as document.Part<FontCache>().
class DocumentPart {
 public:
  virtual ~DocumentPart() = default;

  // Some parts keep changes in a form of their own at first, such as edited page content or fonts that wait to be
  // embedded. They write them into the document's objects when these are needed:
  //
  //   a stream is read, or an object copied      Settle(Reading) of each part
  //   objects are copied into other documents    then Settle(Copying) of each
  //   the document is saved                      then Settle(Saving) of each, with the flags of the save
  //
  // So changes are written whatever the purpose, and what is done once and last waits for more than Reading. That comes
  // often and must be quick when there is nothing to do. First make what is new, then change what is there: whoever
  // raises has changed nothing, and the new objects are taken back. What callers also see in arrays and dictionaries
  // that they look at by themselves is for late_objects.h.
  virtual void Settle(Purpose, SaveFlags) {}
  // Whether there are changes that the objects do not have yet, so that the document needs a save. Asked often, too.
  virtual bool HasPendingChanges() { return false; }

  // Puts into the objects what files and copies of pages have, and the document has not.
  virtual void Add(Additions&) {}

  // Somebody has given the page or stream other content, after which edits of the old one count no more.
  virtual void TakeNewContent(QorObj) {}

  // Pages are about to come, go or move, after which some have other numbers.
  virtual void BeforePagesMove() {}

  // The temporary document lives on and on: what only a cache there holds goes, since it can be made again. Must not
  // fail.
  virtual void LetGo() {}

  // The document closes, but callers keep some of its objects. What the part does once the heir, Document::Temporary(),
  // has copies of these; it has gone itself then.
  using Bequest = std::function<void(Document& heir)>;
  virtual Bequest Bequeath() { return {}; }
};

class Document {
 public:
  // ---- Finding and opening ------------------------------------------------------------------------------------------

  static Document& Of(CoreDoc handle);
  static Document* Find(CoreDoc handle);  // null when it has closed, or is another thread's
  static Document& Of(QorDoc store);      // raises NoDocument
  static Document& Of(QorObj object);     // raises NoObjectStore or NoDocument
  static Document* Find(QorObj object);   // null when it belongs to none yet

  // Both give one reference. `source.callers` says who owns the file; otherwise the document opens it at its place.
  static Document& Create();
  static Document& Open(DocumentFile source, Damage damage);         // may be locked: store.h
  static Document& Open(std::unique_ptr<File> file, Damage damage);  // that has no place
  void Retain();
  void Release();  // the last one closes the document; then this object is gone

  // The thread's own, over TemporaryStore(), for what callers make without a document. It gives no reference. Another
  // one may take its place between the calls of callers, but not while somebody holds it or an object there.
  static Document& Temporary();

  ~Document();
  Document(Document const&) = delete;
  Document& operator=(Document const&) = delete;

  // ---- Everyday -----------------------------------------------------------------------------------------------------

  CoreDoc Handle() const { return CoreDoc{{store_->Handle().value}}; }
  ObjectStore& Store() { return *store_; }
  DocumentFile const& Source() const { return source_; }
  // The file that it was opened from, once a full save has taken its place; else none.
  FileStamp const& FirstFile() const { return firstFile_; }
  PdfVersion Version();  // in effect: the later of header and catalog

  // Brings into the objects what parts of the document have changed. That happens by itself before anybody opens a
  // stream or copies an object; it is for whoever reads other objects that parts change, and for savers.
  void Settle(Purpose purpose, SaveFlags flags = SaveFlags::None);
  void TellNewContent(QorObj page);  // or a stream: parts of the document that keep its content
  void TellPagesMove();              // before they do: parts that know pages by their numbers

  DocumentFlags Flags();
  uint64_t ChangeCount();               // grows with every change of its objects or its protection
  void SetFlags(DocumentFlags mask);    // those that callers may set, and no others
  void ClearFlags(DocumentFlags mask);  // the same

  template <class Kind>
  Kind& Part() {
    static int const number = NewPartNumber();
    DocumentPart* part = FindPart(number);
    if (!part) part = AddPart(number, std::make_unique<Kind>(*this));
    return static_cast<Kind&>(*part);
  }
  // Gives every document such a part from the start, from now on: for what callers change without asking for it.
  template <class Kind>
  static void GiveEach() {
    FirstParts().push_back([](Document& document) { document.Part<Kind>(); });
  }

  // ---- Saving -------------------------------------------------------------------------------------------------------

  // Whether the file has to be written anew, since changes cannot be appended: it was repaired, its protection changes,
  // there is none yet, or the caller asked for it.
  bool NeedsFullSave();
  // Wants a full save, since the old file holds what was removed for good. Callers cannot take that back.
  void RequireFullSave() { isFileOutlawed_ = true; }

  // How the next full save protects the document; null: not at all. The first string of the new file's "ID" must be
  // its Entries().fileIdentifier. It is the file's own encryption, keys included, unless callers changed the security.
  std::shared_ptr<Encryption const> const& EncryptionToSave();

  // One of these follows each save that the document goes on with, and brings its state up to date: the first when
  // there was nothing to write. After a full save the document reads the new file, and the old one is closed, also when
  // a caller had opened it.
  void ForgetChanges();
  void ContinueAfterAppend(objects::NextFile& next, FileStamp stamp);
  void MoveTo(std::unique_ptr<File> file, FileStamp stamp, FilePlace place, objects::NextFile& next);

  // The file has changed, but its bytes are what they were. Works without memory, too.
  void RenewStamp();

  // All of these raise FileChanged. The first two when somebody has written over the file: nobody knows then what the
  // objects are that were not read yet. The second, for reading, takes a new time alone for no change, and does not ask
  // streams of callers, which may have closed. The third when another file is in its place, or anything has changed.
  void CheckFile() const;
  void CheckFileOnDisk() const;
  void CheckPlace(File const& file) const;
  std::unique_ptr<File> LockFile() const;  // to write to; other savers fail until it is closed

  // Prepares for a caller's stream to be written to: this document, if it comes from a stream, and others of the thread
  // that may read the same file, be it from the disk, go on with copies in the temporary store.
  void MakeWayFor(File const& stream);
  void ReturnToFile();  // which can be appended to

 private:
  Document(std::shared_ptr<ObjectStore> store, DocumentFile source);
  static int NewPartNumber();
  static std::vector<void (*)(Document&)>& FirstParts();
  DocumentPart* FindPart(int number) const;
  DocumentPart* AddPart(int number, std::unique_ptr<DocumentPart> part);
  bool HasPendingChanges() const;
  template <class Step>
  void AskParts(Step step);
  static Document& Add(std::shared_ptr<ObjectStore> store, DocumentFile source);
  bool IsFileInItsPlace() const;
  void LeaveFile();
  void DeleteFileIfAsked();

  std::shared_ptr<ObjectStore> store_;
  DocumentFile source_;
  FileStamp firstFile_ = {};
  bool hasMoved_ = false;  // from there
  friend class Additions;
  int references_ = 1;
  bool hasHeir_ = false;  // now that it closes
  DocumentFlags callersFlags_ = DocumentFlags::None;
  bool isFileOutlawed_ = false;
  std::optional<uint64_t> neededNoSave_;              // changes when the caller said that no save is needed
  bool isNotOptimized_ = false;                       // the caller said so
  std::vector<std::unique_ptr<DocumentPart>> parts_;  // the oldest first
  std::vector<DocumentPart*> partsByNumber_;
  bool isAskingParts_ = false;  // to write their changes
};

// Makes the document's objects, while it lives, what files and copies of its pages get: fields that callers have filled
// in have looks there, for example. Then they are as they were before, unless the document goes on with that.
class Additions {
 public:
  explicit Additions(Document& document);
  ~Additions();
  Additions(Additions const&) = delete;
  Additions& operator=(Additions const&) = delete;

  void Put(QorObj owner, Atom key, QorObj value);  // for DocumentPart::Add; null removes the entry
  void Keep();

 private:
  struct None {};
  Additions(Document& document, None);

  Document& document_;
  uint64_t const changes_;
  bool isComplete_ = false;
};
