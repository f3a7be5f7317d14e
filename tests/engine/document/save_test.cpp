// Saving documents to every kind of target, as callers do.
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <set>

#include "engine/api/brio_support.h"
#include "engine/api/raruziv.h"
#include "engine/base/names.h"
#include "engine/document/document.h"
#include "engine/document/document_copy.h"
#include "engine/document/pages.h"
#include "engine/document/stream_target.h"
#include "engine/objects/object.h"
#include "engine/objects/plain_data.h"
#include "engine/words/words.h"
#include "tests/engine/save_support.h"

namespace {

namespace fs = std::filesystem;

// ---- On disk --------------------------------------------------------------------------------------------------------

TEST(Save, ReplacesFilesWithTheirRightsAndBehindLinks) {
  Folder const folder;
  std::string const old = folder / "old.pdf", link = folder / "link.pdf", dangling = folder / "dangling.pdf";
  WriteFile(old, SomePdf());
  chmod(old.c_str(), 0640);
  // Under root the file goes to another user, so that a replacement made under root's own name
  // would be noticed. Others can only name themselves, and then the check of the owner proves
  // little.
  uid_t const owner = geteuid() ? geteuid() : 1234;  // only root may give files away
  ASSERT_EQ(0, chown(old.c_str(), owner, -1));
  fs::create_symlink("old.pdf", link);
  fs::create_symlink(folder.path + "/new.pdf", dangling);

  TestDocument const document(OpenOnDisk(link));
  SetTitle(document, "First");
  Save(document, {SaveFlags::Full, link});
  EXPECT_FALSE(NeedsSave(document));
  // The save has to replace what the link leads to. Putting the new file in place of the link
  // would leave old.pdf with its old title.
  EXPECT_TRUE(fs::is_symlink(link));
  struct stat status;
  ASSERT_EQ(0, stat(old.c_str(), &status));
  EXPECT_EQ(0640u, status.st_mode & 07777);
  EXPECT_EQ(owner, status.st_uid);
  EXPECT_EQ("First", TitleOf(old));

  // The document goes on with the new file.
  SetTitle(document, "Second");
  Save(document, {SaveFlags::None});
  EXPECT_EQ("Second", TitleOf(old));

  // A copy changes neither the document nor its file.
  SetTitle(document, "Third");
  // The link leads to a file that does not exist yet, so the save has to create new.pdf where it
  // points and keep the link itself.
  Save(document, {SaveFlags::Full | SaveFlags::Copy, dangling});
  EXPECT_TRUE(NeedsSave(document));
  EXPECT_EQ("Third", TitleOf(folder / "new.pdf"));
  EXPECT_EQ("Second", TitleOf(old));
  // The exact set of names also shows that no file made along the way was left behind.
  EXPECT_EQ((std::set<std::string>{"old.pdf", "link.pdf", "dangling.pdf", "new.pdf"}), folder.Names());
}

TEST(Save, AppendsToTheDocumentsOwnFile) {
  Folder const folder;
  std::string const path = folder / "file.pdf", original = SomePdf();
  WriteFile(path, original);
  TestDocument const document(OpenOnDisk(path));
  // The flag alone asks for a save although no object has changed. Such a save clears the flag and
  // adds not a single byte.
  RARuziv::SetDocumentFlags(document, DocumentFlags::NeedsSave);
  Save(document, {SaveFlags::None});
  EXPECT_FALSE(NeedsSave(document));
  EXPECT_EQ(original, ReadFile(path)) << "nothing had changed";
  for (char const* title : {"One", "Two"}) {
    std::string const before = ReadFile(path);
    SetTitle(document, title);
    Qor::NewDictionary(RARuziv::GetObjectStore(document), 1, 0);  // that nobody uses
    Save(document, {SaveFlags::None});
    std::string const after = ReadFile(path);
    // Appending may only add behind the old bytes. Two rounds show that the second save builds on
    // what the first one wrote.
    EXPECT_EQ(before, after.substr(0, before.size()));
    EXPECT_LT(before.size(), after.size());
    EXPECT_EQ(title, TitleOf(path));
    EXPECT_FALSE(NeedsSave(document));
  }

  // Somebody else has changed the file, or put another one in its place. Saving nothing does not make up for that.
  std::string const mine = ReadFile(path);
  WriteFile(path, mine + "\n");
  Save(document, {SaveFlags::None});
  // The first makes the file longer by a byte, the second puts a different file with the same
  // bytes at the path, and the third keeps the length but changes the header. Size, identity and
  // content thus each give one of them away.
  std::function<void()> const intrusions[] = {
      [&] { WriteFile(path, mine + "\n"); },
      [&] { fs::rename(path, folder / "elsewhere.pdf"), WriteFile(path, mine); },
      [&] { WriteFile(path, "%PDF-2" + mine.substr(6)); },
  };
  SetTitle(document, "Three");
  // Through this link the same file has another path, so comparing paths as text would not be
  // enough to recognise the document's own file.
  fs::create_symlink(folder.path, folder / "same");
  for (auto const& intrude : intrusions) {
    intrude();
    std::string const there = ReadFile(path);
    EXPECT_FAILS(FileChanged, Save(document, {SaveFlags::None}));
    EXPECT_FAILS(FileChanged, Save(document, {SaveFlags::Full, path}));
    // Even a copy, which leaves the document alone, must not wipe out what somebody else put
    // there.
    EXPECT_FAILS(FileChanged, Save(document, {SaveFlags::Full | SaveFlags::Copy, folder / "same/file.pdf"}));
    EXPECT_EQ(there, ReadFile(path));
  }
  fs::remove(path);
  EXPECT_FAILS(FileNotFound, Save(document, {SaveFlags::None}));
  // Once the file is gone there is nothing left to protect, so a whole copy may go to its path.
  // The document can still supply its content, and the append further down works on this new file.
  Save(document, {SaveFlags::Full | SaveFlags::Copy, path});
  EXPECT_EQ("Three", TitleOf(path));

  // Somebody else is about to append.
  SetTitle(document, "Four");
  {
    // The lock is held until the end of the block. Appending and replacing both have to respect
    // it, and the same append succeeds as soon as it is released.
    std::unique_ptr<File> const other = File::OpenOnDisk(path, FileOpenMode::Write);
    EXPECT_TRUE(other->Lock());
    EXPECT_FAILS(WriteFailed, Save(document, {SaveFlags::None}));
    EXPECT_FAILS(WriteFailed, Save(document, {SaveFlags::Full, path}));
  }
  Save(document, {SaveFlags::None});
  EXPECT_EQ("Four", TitleOf(path));
}

TEST(Save, LosesNothingThatOthersAppendMeanwhile) {
  Folder const folder;
  std::string const path = folder / "file.pdf";
  WriteFile(path, SomePdf());
  std::vector<std::string> saved[2];
  auto const append = [&](size_t who) {
    // Made inside the function, so that each of the two threads has its own.
    ThrowErrors const errors;
    for (int i = 0; i < 300 || saved[who].empty(); i++) {  // a busy machine may let one alone work for long
      std::string const key = (who ? "B" : "A") + std::to_string(i);
      // Each round opens the file afresh and adds one key. A save may well fail because the other
      // thread was faster, and such a key is not recorded. Only a save that reports success
      // promises that its key stays.
      EngineError const status = StatusOf([&] {
        TestDocument const document(OpenOnDisk(path));
        Qor::PutByKey(Qor::GetInfoDictionary(RARuziv::GetObjectStore(document)), key.c_str(),
                      Qor::NewInteger({}, 0, i));
        Save(document, {SaveFlags::None});
      });
      if (status == EngineError::None) saved[who].push_back(key);
    }
  };
  {
    // The threads have to be finished at the end of this block, as saved is read below without a
    // lock.
    SmallThread const one([&] { append(0); }), other([&] { append(1); });
  }
  TestDocument const document(OpenOnDisk(path));
  QorObj const info = Qor::GetInfoDictionary(RARuziv::GetObjectStore(document));
  for (std::vector<std::string> const& keys : saved) {
    for (std::string const& key : keys) EXPECT_TRUE(Qor::HasKey(info, key.c_str())) << key;
  }
}

// What was not read yet has gone with the old content.
TEST(Save, PacksPicturesThatWerePlainUntilThen) {
  Folder const folder;
  // A run of 100000 equal bytes packs very well, so a file smaller than the pixels proves that
  // they were not written plainly.
  std::string const path = folder / "file.pdf", pixels(100000, 'x');
  WriteFile(path, SomePdf());
  TestDocument const document(OpenOnDisk(path));
  // The first round appends and the second writes the whole file. Each puts a fresh plain picture
  // into the catalog, as the one before has been saved already.
  for (SaveFlags const flags : {SaveFlags::None, SaveFlags::Full}) {
    ObjectStore& store = Document::Of(document.doc).Store();
    PutEntry(store.Catalog(), Names::Image,
             NewPlainStream(store.Handle(), PictureBytes(pixels.begin(), pixels.end()), {}));
    Save(document, {flags, path});
    EXPECT_LT(ReadFile(path).size(), pixels.size());
    TestDocument const saved(OpenOnDisk(path));
    QorObj const picture = GetEntry(Document::Of(saved.doc).Store().Catalog(), Names::Image);
    EXPECT_EQ(pixels, ReadAll(*OpenStream(picture, StreamMode::Decoded)));
  }
}

TEST(Save, MakesNothingOfAFileThatWasWrittenOver) {
  Folder const folder;
  std::string const path = folder / "file.pdf", copy = folder / "copy.pdf", original = SomePdf(300'000);
  std::string alike = original;
  // Three letters take the place of three, so the length stays as it was. Only the time of the
  // file and a few bytes in it differ.
  alike.replace(alike.find("Old"), 3, "New");
  // In order: nothing at all, a file cut off in the middle, a much shorter one, a longer one, and
  // one of the same length.
  std::string const contents[] = {"", original.substr(0, 2000), SomePdf(), SomePdf(400'000), alike};
  for (std::string const& content : contents) {
    for (SaveFlags const flags : {SaveFlags::Full, SaveFlags::None}) {
      SCOPED_TRACE(std::to_string(content.size()) + (flags == SaveFlags::Full ? " whole" : " appended"));
      WriteFile(path, original);
      // The time is set back before the document is opened. Otherwise both writes could fall into
      // the same tick of the clock, and the content of equal length would look unchanged.
      fs::last_write_time(path, fs::last_write_time(path) - std::chrono::seconds(1));
      TestDocument const document(OpenOnDisk(path));
      SetTitle(document, "New");
      WriteFile(path, content);
      // The copy would go to another path, but it would be put together from objects that no
      // longer lie where the document expects them.
      EXPECT_FAILS(FileChanged, Save(document, {flags | SaveFlags::Copy, copy}));
      EXPECT_FAILS(FileChanged, DocumentCopy(Document::Of(document.doc)));
      Document& written = Document::Of(document.doc);
      // Reading is less strict than saving. Where the length is the same, finding the words goes
      // through, while the saves and copies above are refused.
      EXPECT_EQ(content == alike ? EngineError::None : EngineError::FileChanged,  // it may only have a new time
                StatusOf([&] { FindWords(written, written.Part<Pages>().At(0), {}); }));
      TestDocument const other(RARuziv::CreateDocument());
      ThrowErrors const errors;
      EXPECT_FAILS(FileChanged, RARuziv::InsertPages(other, -1, document, 0, 1, InsertFlags::None, nullptr, nullptr,
                                                     nullptr, nullptr));
      EXPECT_TRUE(content == ReadFile(path));
      // A refused save must not leave copy.pdf behind, not even an unfinished one.
      EXPECT_EQ(std::set<std::string>{"file.pdf"}, folder.Names());
    }
  }

  // The old content is still there when others have only appended to it.
  WriteFile(path, original);
  TestDocument const document(OpenOnDisk(path));
  SetTitle(document, "New");
  // The file has grown, but its first bytes are the ones that were opened, so each object still
  // lies where it did and a whole save elsewhere may go ahead.
  WriteFile(path, original + "more");
  Save(document, {SaveFlags::Full, copy});
  EXPECT_EQ("New", TitleOf(copy));
}

TEST(Save, DeletesNoFileButTheOneItWasAskedTo) {
  Folder const folder;
  std::string const path = folder / "file.pdf", result = folder / "result.pdf";
  WriteFile(path, SomePdf());
  {
    TestDocument const document(OpenOnDisk(path));
    // The wish belongs to the file that the document had at this moment. The save moves the
    // document on to result.pdf, yet closing it deletes file.pdf and leaves the result.
    RARuziv::SetDocumentFlags(document, DocumentFlags::DeleteOnClose);
    Save(document, {SaveFlags::Full, result});
  }
  EXPECT_EQ(std::set<std::string>{"result.pdf"}, folder.Names());
  {
    TestDocument const document(OpenOnDisk(result));
    RARuziv::SetDocumentFlags(document, DocumentFlags::DeleteOnClose);
    WriteFile(path, SomePdf());
    // Another file now has the name of the one to delete. Closing must notice that and leave it,
    // so the path alone does not decide.
    fs::rename(path, result);
  }
  EXPECT_EQ(std::set<std::string>{"result.pdf"}, folder.Names());
}

// ---- Failures -------------------------------------------------------------------------------------------------------

// A file of limited size stands for a full disk.
class FullDisk {
 public:
  // The limit holds for the whole process and each file it writes, so it must be in force only
  // around the save under test. The hard limit stays as it was, since without rights a lowered one
  // could not be raised again.
  explicit FullDisk(size_t bytes) {
    getrlimit(RLIMIT_FSIZE, &old_);
    rlimit const limit{bytes, old_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &old_); }

 private:
  rlimit old_;
  // Writing past the limit raises this signal, which would end the process. Ignored, it turns into
  // an ordinary error of the write. Members are set up before the body of the constructor, so this
  // comes before the limit.
  sighandler_t const handler_ = std::signal(SIGXFSZ, SIG_IGN);
};

TEST(Save, FailuresAndCancellingLeaveEverythingAsItWas) {
  Folder const folder;
  std::string const path = folder / "file.pdf", original = SomePdf(4'000'000);
  WriteFile(path, original);
  TestDocument const document(OpenOnDisk(path));
  SetTitle(document, "New");
  // Something to append that takes a while.
  {
    ThrowErrors const errors;
    std::string const data(3'000'000, 'y');
    CoreStream const source = BrioSupport::OpenMemoryStream(data.data(), static_cast<uint32_t>(data.size()));
    QorDoc const store = RARuziv::GetObjectStore(document);
    QorObj const stream = Qor::NewStream(store, 1, source, -1, 0, {}, {}, -1);
    BrioSupport::CloseStream(source);
    Qor::PutByKey(Qor::GetCatalog(store), "More", stream);
  }

  // Records what a save reports. With the default of stopAt the cancel procedure does not stop a
  // save whose values end at 1000.
  struct Monitor {
    int32_t duration = 0, stopAt = INT32_MAX;
    std::vector<int32_t> values;
    int begun = 0, ended = 0;
  };
  CoreProgressRecord progress;
  progress.begin = [](void* data) { static_cast<Monitor*>(data)->begun++; };
  progress.end = [](void* data) { static_cast<Monitor*>(data)->ended++; };
  progress.setDuration = [](int32_t duration, void* data) { static_cast<Monitor*>(data)->duration = duration; };
  progress.setValue = [](int32_t value, void* data) { static_cast<Monitor*>(data)->values.push_back(value); };
  // Looks at the last value reported, so a save has to report one before it asks for the first
  // time. With an empty list back() would be undefined.
  CoreCancelProc const cancel = [](void* data) {
    Monitor const& monitor = *static_cast<Monitor*>(data);
    return Bool16(monitor.values.back() >= monitor.stopAt);
  };

  for (SaveFlags const flags : {SaveFlags::Full, SaveFlags::None}) {
    SCOPED_TRACE(flags == SaveFlags::Full ? "whole" : "appended");
    // Makes a new target for each attempt, since the monitor of one must not stay in the next.
    // Appending names no path, which means the document's own file.
    auto const target = [&] { return flags == SaveFlags::Full ? Target(flags, path) : Target(flags); };
    auto const expectNothingHappened = [&] {
      EXPECT_TRUE(original == ReadFile(path));
      EXPECT_EQ(std::set<std::string>{"file.pdf"}, folder.Names());
      EXPECT_TRUE(NeedsSave(document));
      EXPECT_EQ("New", Title(document));
    };
    for (int32_t tenth = 0; tenth <= 10; tenth++) {
      SCOPED_TRACE(tenth);
      Monitor monitor;
      // 0 stops at the first question, 3 gives 300 and stops as soon as a value of at least 300
      // was reported. 10 gives 1000, so the question must come once more after the last value and
      // still before the target changes.
      monitor.stopAt = 1000 * tenth / 10;
      Target const stopped = target();
      const_cast<CoreSaveRecord&>(stopped.record).monitor = &progress;
      const_cast<CoreSaveRecord&>(stopped.record).monitorData = &monitor;
      const_cast<CoreSaveRecord&>(stopped.record).cancel = cancel;
      const_cast<CoreSaveRecord&>(stopped.record).cancelData = &monitor;
      EXPECT_FAILS(Cancelled, Save(document, stopped));
      // Progress may stand still but must not go back, and begin and end have to come once each
      // even when the save is cancelled.
      EXPECT_TRUE(std::is_sorted(monitor.values.begin(), monitor.values.end()));
      EXPECT_EQ(1000, monitor.duration);
      EXPECT_EQ(1, monitor.begun);
      EXPECT_EQ(1, monitor.ended);
      expectNothingHappened();
    }
    // For an append the first two are below the size the file already has, so the first byte
    // fails, and the third leaves 1,000,000 bytes for a stream of 3,000,000. A whole save breaks
    // off at its start, in the middle or near its end.
    for (size_t const room : {size_t{100}, size_t{2'000'000}, original.size() + 1'000'000}) {
      SCOPED_TRACE(room);
      FullDisk const disk(room);
      EXPECT_FAILS(WriteFailed, Save(document, target()));
      expectNothingHappened();
    }
  }
  // The document went through each of the failures above, and an ordinary save has to succeed with
  // it all the same.
  Save(document, {SaveFlags::None});
  EXPECT_EQ("New", TitleOf(path));
}

// Procedures of the caller run while the document is written, and may do anything with it.
TEST(Save, RefusesChangesMeanwhile) {
  Folder const folder;
  std::string const path = folder / "file.pdf", original = SomePdf();
  WriteFile(path, original);
  // The procedures are plain function pointers and cannot capture anything, so they reach the
  // document through this variable.
  static CoreDoc document;
  TestDocument const opened(OpenOnDisk(path));
  document = opened;
  SetTitle(document, "New");
  Target target(SaveFlags::None);
  // The change itself is made and stays. It is the running save that has to give up, because what
  // it has written so far may no longer fit the document. Hence the last line of the test finds
  // "Other".
  target.record.cancel = [](void*) {
    SetTitle(document, "Other");
    return Bool16(0);
  };
  EXPECT_FAILS(Unsupported, Save(document, target));
  EXPECT_EQ(original, ReadFile(path));
  // Here the inner save is refused and the outer one goes on. The inner one must not disturb the
  // state that the outer one relies on.
  target.record.cancel = [](void*) {
    EXPECT_FAILS(Unsupported, Save(document, {SaveFlags::None}));
    return Bool16(0);
  };
  Save(document, target);
  EXPECT_EQ("Other", TitleOf(path));
}

TEST(Save, GoesOnWithItsKeysWhenSomebodyGivesAnotherPasswordMeanwhile) {
  Folder const folder;
  std::string const path = folder / "file.pdf";
  static CoreDoc document;
  TestDocument const opened(OpenOnDisk(CORPUS "/encrypted-r4-aes-libreoffice.pdf", "baz"));
  document = opened;
  std::string const content = ContentOf(document, 0);
  Target target(SaveFlags::Full, path);
  target.record.cancel = [](void*) {
    static int calls = 0;
    // Counts from 0, so this is the second question, when the save is already under way. The other
    // password could bring other keys, but the strings and streams of one file must be encrypted
    // with the same ones.
    if (calls++ == 1) RARuziv::RequestPermission(document, 1, PermOperation::Open, "foo");  // the owner's
    return Bool16(0);
  };
  Save(document, target);
  // The document now reads from the file just written, so this save fails or yields garbage if the
  // document and that file disagree about the keys.
  Save(document, {SaveFlags::Full, path});
  EXPECT_EQ(content, ContentOf(TestDocument(OpenOnDisk(path, "baz")), 0));
}

// ---- Streams --------------------------------------------------------------------------------------------------------

// A caller's stream, which cannot be cut.
struct Stream {
  // Stands for both the path and the open file: openFile hands back the pointer that it got as a
  // path. The procedures below find their stream again through Of.
  std::string bytes;
  uint64_t position = 0;
  // With 1 left, the first write works and the second fails. After that one failure writing works
  // again, so the old content can be put back.
  int writesLeft = INT32_MAX;

  static Stream& Of(void* file) { return *static_cast<Stream*>(file); }
};

CoreFileSystem const kStreams = [] {
  CoreFileSystem record;
  record.openFile = [](void* path, FileOpenMode, void** file) {
    *file = path;
    return EngineError::None;
  };
  record.closeFile = record.flush = [](void*) { return EngineError::None; };
  // Setting the size only moves the position. The bytes never get fewer, so whoever writes
  // something shorter has to deal with the rest.
  record.setPosition = record.setSize = [](void* file, uint64_t position) {
    Stream::Of(file).position = position;
    return EngineError::None;
  };
  record.getSize = [](void* file, uint64_t* size) {
    *size = Stream::Of(file).bytes.size();
    return EngineError::None;
  };
  record.read = [](void* buffer, uint64_t, uint64_t count, void* file) -> uint64_t {
    Stream& self = Stream::Of(file);
    // copy stops at the end by itself: asked for 4 bytes at position 8 of 10, it gives 2. Beyond
    // the end it would throw, hence the test before it.
    count = self.position < self.bytes.size() ? self.bytes.copy(static_cast<char*>(buffer), count, self.position) : 0;
    self.position += count;
    return count;
  };
  record.write = [](void const* bytes, uint64_t, uint64_t count, void* file) -> uint64_t {
    Stream& self = Stream::Of(file);
    if (!self.writesLeft) {
      self.writesLeft = INT32_MAX;  // works again
      return 0;
    }
    self.writesLeft--;
    // Grows only when the write reaches past the end: 4 bytes at position 8 of 10 make it 12, and
    // 2 bytes at position 3 leave it at 10.
    if (self.bytes.size() < self.position + count) self.bytes.resize(self.position + count);
    self.bytes.replace(self.position, count, static_cast<char const*>(bytes), count);
    self.position += count;
    return count;
  };
  return record;
}();

CoreFile OpenFile(Stream& stream) {
  CoreFile file;
  BrioSupport::OpenFile(&kStreams, reinterpret_cast<CorePath>(&stream), FileOpenMode::None, &file);
  return file;
}

struct StreamDocument : TestDocument {
  explicit StreamDocument(Stream& stream) : StreamDocument(OpenFile(stream)) {}
  // The public constructor passes the opened file on to this one because it is needed twice, once
  // to open the document and once to be kept by it.
  explicit StreamDocument(CoreFile opened) : TestDocument(RARuziv::OpenDocumentFile(opened, {}, 0)) {
    file.reset(opened);
  }
};

Target ToStream(SaveFlags flags, Stream& stream) {
  Target target(flags);
  target.record.target = reinterpret_cast<CorePath>(&stream);
  target.record.fileSystem = &kStreams;
  return target;
}

TEST(Save, WritesOverTheStreamThatTheDocumentComesFrom) {
  // The small file is meant to fail at its first write, before anything was overwritten. The large
  // one fails at its second, when part of the old content is already gone and has to be restored.
  for (size_t const oldPadding : {10, 500'000}) {
    SCOPED_TRACE(oldPadding);
    Stream stream, other;
    stream.bytes = SomePdf(oldPadding);
    std::string const original = stream.bytes;
    StreamDocument const document(stream);
    SetTitle(document, "New");

    // It fails in the middle, then takes back what it held.
    stream.writesLeft = oldPadding > 1000 ? 1 : 0;
    EXPECT_FAILS(WriteFailed, Save(document, ToStream(SaveFlags::Full | SaveFlags::Copy, stream)));
    EXPECT_TRUE(original == stream.bytes);
    EXPECT_TRUE(NeedsSave(document));

    // The new file is shorter: blanks fill the rest, and its end stands at the very end.
    QorObj const catalog = Qor::GetCatalog(RARuziv::GetObjectStore(document));
    QorObj const filler = Qor::GetByKey(catalog, "Filler");
    // Without the filler the new file is far shorter than the stream. The handle is kept to ask
    // for its length after the stream was written over.
    Qor::RemoveByKey(catalog, "Filler");
    Save(document, ToStream(SaveFlags::Full | SaveFlags::Copy, stream));
    EXPECT_LE(original.size(), stream.bytes.size());
    // Readers look for this marker at the end of a file. Behind it the left-over bytes of a longer
    // old file would hide it, so the blanks must come before it.
    EXPECT_EQ("%%EOF\n", stream.bytes.substr(stream.bytes.size() - 6));
    EXPECT_EQ("New", Title(StreamDocument(stream)));

    EXPECT_FAILS(Unsupported, Save(document, {SaveFlags::None}));

    // The document still reads what it came from.
    EXPECT_EQ(static_cast<int32_t>(oldPadding), Qor::GetStreamLength(filler));
    // An appended save to an empty stream first brings the old file, byte for byte, and then the
    // changes, although the original is no longer in its own stream.
    Save(document, ToStream(SaveFlags::None, other));
    EXPECT_TRUE(original == other.bytes.substr(0, original.size()));
    EXPECT_EQ("New", Title(StreamDocument(other)));

    // A stream of somebody else gets back what it held, too.
    other.bytes = std::string(oldPadding, 'z');
    other.writesLeft = 0;
    EXPECT_FAILS(WriteFailed, Save(document, ToStream(SaveFlags::Full | SaveFlags::Copy, other)));
    // Only the beginning is compared, as the stream cannot be cut and may keep bytes behind it.
    EXPECT_EQ(std::string(oldPadding, 'z'), other.bytes.substr(0, oldPadding));
  }
}

TEST(Save, LeavesStreamsAloneThatWouldGetMoreThanTheyTake) {
  Folder const folder;
  std::unique_ptr<File> const large = File::OpenOnDisk(folder / "large", FileOpenMode::Write | FileOpenMode::Create);
  // One more than the largest number of 32 bits. The shift needs the wider type, as an int cannot
  // be shifted that far. Only the size is set, nothing is written.
  large->SetSize(uint64_t{1} << 32);
  Stream stream;
  stream.bytes = "old";
  TestDocument const document(SomePdf());
  // The refusal has to come before the first write, since the three old bytes must still be there.
  EXPECT_FAILS(WriteFailed, FillStream(&kStreams, reinterpret_cast<CorePath>(&stream), *large, Document::Of(document)));
  EXPECT_EQ("old", stream.bytes);
}

TEST(Save, WritesOverStreamsThatOtherDocumentsRead) {
  Folder const folder;
  std::string const path = folder / "file.pdf";
  Stream stream;
  stream.bytes = SomePdf(500'000);
  WriteFile(path, stream.bytes);
  // Reads from the stream that the writer, a document with no other link to it, is about to fill
  // with something shorter. The document on disk has the same bytes but must not be affected.
  StreamDocument const reader(stream);
  TestDocument const onDisk(OpenOnDisk(path)), writer(SomePdf());
  Save(writer, ToStream(SaveFlags::Full | SaveFlags::Copy, stream));
  for (CoreDoc const document : {reader.doc, onDisk.doc}) {
    Save(document, {SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"});
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    QorObj const filler = Qor::GetByKey(Qor::GetCatalog(RARuziv::GetObjectStore(copy)), "Filler");
    // The length is right only if the copy got the filler from what the stream held before.
    EXPECT_EQ(500'000, Qor::GetStreamLength(filler));
  }
  // Its own file is as it was.
  SetTitle(onDisk, "New");
  Save(onDisk, {SaveFlags::None});
  SetTitle(onDisk, "Newer");
  Save(onDisk, {SaveFlags::None});
  EXPECT_EQ("Newer", TitleOf(path));
}

// ---- Changes that parts of a document keep --------------------------------------------------------------------------

// Keeps what a stream of the catalog is to hold, as page content does, and does something last, as fonts do.
struct Draft : DocumentPart {
  explicit Draft(Document& document) : document(document) {}

  bool HasPendingChanges() override { return !text.empty(); }
  // Pending text is written for whichever purpose it is asked, but the last step belongs to a save
  // alone.
  void Settle(Purpose purpose, SaveFlags) override {
    if (!text.empty()) Write();
    if (purpose == Purpose::Saving) WriteLast();
  }
  void Write() {
    QorDoc const store = document.Store().Handle();
    QorObj const stream = NewStream(store, *ReadCopy(text), Encoding::AsGiven);
    // Opening a stream brings in pending changes, and the text is still there at this point.
    // Whoever calls Settle must not call it again from inside, or this would not end.
    OpenStream(stream, StreamMode::Decoded);  // asks for changes again
    // Fails after a stream was made but before the catalog refers to it. The text is cleared only
    // at the end of Write, so it is still pending after a failure.
    if (fails) Fail(EngineError::CannotEmbed, "a font");
    PutEntry(document.Store().Catalog(), Name("Draft"), stream);
    text.clear();
  }
  void WriteLast() {
    if (failsLast) Fail(EngineError::CannotEmbed);
    // Without a draft in the catalog nothing is changed, so this part alone gives a document
    // nothing to save.
    if (!HasEntry(document.Store().Catalog(), Name("Draft"))) return;
    PutEntry(document.Store().Catalog(), Name("IsLast"), NewBoolean({}, true));
  }

  Document& document;
  std::string text;
  bool fails = false, failsLast = false;
};

std::string DraftOf(CoreDoc doc) {
  QorObj const draft = GetEntry(Document::Of(doc).Store().Catalog(), Name("Draft"));
  return draft ? ReadBySteps(*OpenStream(draft, StreamMode::Decoded), 100) : "";
}

TEST(Save, BringsInWhatPartsHaveChanged) {
  Folder const folder;
  std::string const path = folder / "file.pdf", original = SomePdf();
  WriteFile(path, original);
  TestDocument const opened(OpenOnDisk(path)), other(SomePdf());
  Document& document = Document::Of(opened);
  auto& draft = document.Part<Draft>();
  EXPECT_FALSE(NeedsSave(opened));

  // A failure leaves the objects as they were, and the changes where they are.
  draft.text = "one";
  for (bool Draft::*const fails : {&Draft::fails, &Draft::failsLast}) {
    draft.*fails = true;
    EntryId const count = document.Store().ChangedEntries().size();
    EXPECT_TRUE(NeedsSave(opened));
    EXPECT_FAILS(CannotEmbed, Save(opened, {SaveFlags::None}));
    // If the text cannot be written, the new stream is taken back and the count is as before. If
    // only the last step fails, the text has already become part of the document: the new stream
    // and the catalog make 2.
    EXPECT_EQ(fails == &Draft::fails ? count : 2, document.Store().ChangedEntries().size());
    EXPECT_TRUE(NeedsSave(opened));
    EXPECT_EQ(original, ReadFile(path));
    draft.*fails = false;
  }
  Save(opened, {SaveFlags::None});
  EXPECT_FALSE(NeedsSave(opened));
  TestDocument const saved(OpenOnDisk(path));
  EXPECT_EQ("one", DraftOf(saved));
  EXPECT_TRUE(GetBoolean(GetEntry(Document::Of(saved).Store().Catalog(), Name("IsLast"))));

  // Others see them, too.
  QorObj const stream = GetEntry(document.Store().Catalog(), Name("Draft"));
  // Each of these looks at the objects from outside and would miss the text if it were not written
  // first. The handle is that of the first draft, which need not be the one the text goes into.
  std::function<void()> const readers[] = {
      [&] { OpenStream(stream, StreamMode::Stored); },
      [&] { GetStreamLength(stream); },
      [&] { GetStreamDictionary(stream); },
      [&] { Copy(stream, Document::Of(other).Store().Handle(), Indirect::Yes); },
      [&] { RARuziv::InsertPages(other, PagePosition::Last, opened, 0, 1, {}, nullptr, nullptr, {}, nullptr); },
      [&] { RARuziv::ClearDocumentFlags(opened, DocumentFlags::NeedsSave); },
  };
  for (auto const& read : readers) {
    SCOPED_TRACE(&read - readers);
    draft.text = "two";
    read();
    EXPECT_EQ("", draft.text);
  }
  // The last of the readers clears the flag. It has to bring in the text before that, or the
  // document would ask for a save again at once.
  EXPECT_FALSE(NeedsSave(opened));
  draft.text = "three";
  EXPECT_TRUE(NeedsSave(opened));
}

// Numbers the copies of a document that has changed.
struct CopyNumber : DocumentPart {
  explicit CopyNumber(Document& document) : document(document) {}

  void Add(Additions& additions) override {
    // The number goes up even if the part fails right after it, so the numbers show how often Add
    // was called.
    additions.Put(document.Store().Catalog(), Name("Copy"), NewInteger({}, ++last));
    if (fails) Fail(EngineError::CannotEmbed);
  }

  Document& document;
  int32_t last = 0;
  bool fails = false;
};

TEST(Save, AddsToCopiesWhatTheDocumentHasNot) {
  TestDocument const opened(SomePdf());
  Document& document = Document::Of(opened);
  auto& copies = document.Part<CopyNumber>();
  auto const number = [](Document& of) { return GetInteger(GetEntry(of.Store().Catalog(), Name("Copy"))); };
  auto const copy = [&] { return number(*DocumentCopy(document)); };
  EXPECT_EQ(1, copy());
  EXPECT_EQ(0, number(document));
  // As long as the document does not change, Add is not called again and the same addition serves
  // the next copy.
  EXPECT_EQ(1, copy()) << "nothing has changed";
  SetTitle(opened, "New");
  copies.fails = true;
  EXPECT_FAILS(CannotEmbed, copy());
  EXPECT_EQ(0, number(document));
  copies.fails = false;
  // The failed attempt used up 2. Had its addition been remembered, the copy would carry that
  // number.
  EXPECT_EQ(3, copy()) << "nothing is remembered of a failure";
  {
    // While this object lives, the document itself shows what was added. A copy made meanwhile
    // uses the same additions, and the end of the block takes them back out.
    Additions const additions(document);
    EXPECT_EQ(3, copy()) << "while another one is made";
    EXPECT_EQ(3, number(document));
  }
  EXPECT_EQ(0, number(document));
  // Keep makes the additions part of the document, so they are still there after this temporary
  // object is gone.
  Additions(document).Keep();
  EXPECT_EQ(3, number(document));
}

// ---- What a save changes by itself ----------------------------------------------------------------------------------

TEST(Save, WritesDatesAndVersion) {
  Folder const folder;
  std::string const path = folder / "file.pdf", copy = folder / "copy.pdf";
  WriteFile(path, SomePdf());
  TestDocument const document(OpenOnDisk(path));
  auto const date = [](CoreDoc doc) {
    QorObj const info = Qor::GetInfoDictionary(RARuziv::GetObjectStore(doc));
    return std::string(Qor::GetStringBytes(Qor::GetByKey(info, "ModDate"), nullptr));
  };
  // A minor version of -1 leaves the choice to the save, which gives 1.7 here. With dates kept,
  // the copy has to show the old D:2001.
  struct Case {
    SaveFlags flags;
    bool keepsDates;
    int16_t minor;
    char const* version;
  } const cases[] = {
      {SaveFlags::Full, true, 3, "1.3"},
      {SaveFlags::Full, false, -1, "1.7"},
      {SaveFlags::Full | SaveFlags::Compressed, true, 5, "1.5"},
      {SaveFlags::None, false, 7, "1.7"},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(&c - cases);
    Target target(c.flags | SaveFlags::Copy, copy);
    target.record.keepDates = c.keepsDates;
    target.record.minorVersion = c.minor;
    SetTitle(document, "New");
    Save(document, target);
    TestDocument const saved(OpenOnDisk(copy));
    int16_t major, minor;
    RARuziv::GetVersion(saved, &major, &minor);
    EXPECT_EQ(c.version, std::to_string(major) + "." + std::to_string(minor));
    EXPECT_EQ(c.keepsDates, date(saved) == "D:2001");
    // Both places say the same, and when the document was made stays.
    std::string const bytes = ReadFile(copy), year = date(saved).substr(2, 4);
    // An appended file still contains the old packet further up, so the search starts from the
    // last one.
    size_t const packet = bytes.rfind("<r:RDF");
    EXPECT_NE(std::string::npos, bytes.find("ModifyDate='" + year + "-", packet));
    EXPECT_NE(std::string::npos, bytes.find("<xmp:MetadataDate>" + year + "-", packet));
    EXPECT_NE(std::string::npos, bytes.find("<xmp:CreateDate>2001</xmp:CreateDate>"));
    // The new date belongs to the copy. The document it was made from must still have its own.
    EXPECT_EQ("D:2001", date(document));
  }

  // What cannot be written is not reported as done.
  Target older(SaveFlags::None);
  // Appending leaves the header at the beginning of the file alone, so it cannot bring the version
  // down to 1.6.
  older.record.minorVersion = 6;
  EXPECT_FAILS(FullSaveNeeded, Save(document, older));
  Target compressed(SaveFlags::Full | SaveFlags::Compressed, copy);
  // Compressed objects came with version 1.5, so both wishes cannot be met in one file. With -1
  // the save may choose a version that allows them.
  compressed.record.minorVersion = 4;
  EXPECT_FAILS(Unsupported, Save(document, compressed));
  // What nobody asked for does not stand in the way.
  compressed.record.minorVersion = -1;
  Save(document, compressed);
  Target plain(SaveFlags::Full, path);
  plain.record.minorVersion = 4;
  Save(document, plain);
  EXPECT_EQ("%PDF-1.4", ReadFile(path).substr(0, 8));
  EXPECT_EQ(std::string::npos, ReadFile(path).find("ObjStm"));

  // Only a document later than its header needs the catalog to say so.
  Target target(SaveFlags::None);
  // Each part of a version is a single digit, so 10 is refused.
  target.record.minorVersion = 10;
  EXPECT_FAILS(BadArgument, Save(document, target));
  target.record.minorVersion = 0;
  // The first round raises the version to 2.0 by an append, behind a header that says 1.4. In the
  // second, -1 asks for no major version, and the 2 from before has to stay.
  for (int16_t const givenMajor : {2, -1}) {
    target.record.majorVersion = givenMajor;
    SetTitle(document, "Newer");
    Save(document, target);
    int16_t major, minor;
    RARuziv::GetVersion(TestDocument(OpenOnDisk(path)), &major, &minor);
    EXPECT_EQ("2.0", std::to_string(major) + "." + std::to_string(minor));
  }
  EXPECT_NE("D:2001", date(document));

  std::string pdf = SomePdf();  // whose information lies in the trailer itself
  size_t const info = pdf.rfind("/Info 6 0 R");
  // The 11 characters of the reference give way to a dictionary of 25, which is why the next
  // replacement at the same place takes out 25.
  WriteFile(path, pdf.replace(info, 11, "/Info<</ModDate(D:2001)>>"));
  Save(TestDocument(OpenOnDisk(path)), Target(SaveFlags::Full | SaveFlags::Copy, copy));
  EXPECT_NE("D:2001", date(TestDocument(OpenOnDisk(copy))));
  WriteFile(path, pdf.replace(info, 25, "/Info[(odd)]"));
  // Here the information is an array instead of a dictionary. There is no date to look for, the
  // save just has to get through.
  Save(TestDocument(OpenOnDisk(path)), Target(SaveFlags::Full | SaveFlags::Copy, copy));
}

// Other programs show nothing of a file whose tree of pages leads back or has holes.
TEST(Save, PutsPagesInOrder) {
  ThrowErrors const errors;
  std::string many;
  // Refers to objects 5 to 103, the 99 pages that are added to the list further down.
  for (int i = 0; i < 99; i++) many += std::to_string(5 + i) + " 0 R ";
  struct {
    char const* fault;
    std::string kids;  // of object 3, which lies in the root with page 4
    // First the count that object 3 claims, then the number of pages expected in the copy, with
    // page 4 included. A page listed twice counts twice, hence 101, while the missing one and the
    // loop add none.
    int32_t count, pages;
  } const cases[] = {
      {"none", many, 99, 100},
      {"a missing page", many + "999 0 R", 100, 100},
      {"a loop", many + "2 0 R", 100, 100},
      {"a page twice", many + "5 0 R", 100, 101},
      {"a wrong count", many, 98, 100},
  };
  for (auto const& [fault, kids, count, pages] : cases) {
    SCOPED_TRACE(fault);
    std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R]/Count " + std::to_string(count + 1) + ">>",
        "<</Type/Pages/Parent 2 0 R/Kids[" + kids + "]/Count " + std::to_string(count) + ">>",
        "<</Type/Page/Parent 2 0 R>>"};
    // The list already holds objects 1 to 4, so these get the numbers from 5 on, as the kids
    // expect.
    for (int i = 0; i < 99; i++) objects.push_back("<</Type/Page/Parent 3 0 R>>");
    Folder const folder;
    std::string const path = folder / "copy.pdf";
    Save(TestDocument(MakePdf(objects)), Target(SaveFlags::Full | SaveFlags::Copy, path));
    TestDocument const copy(OpenOnDisk(path));
    QorObj const root = Qor::GetByKey(Qor::GetCatalog(RARuziv::GetObjectStore(copy)), "Pages");
    bool const wasFine = fault == std::string("none");
    // A sound tree keeps its shape, with object 3 and page 4 below the root. A damaged one is laid
    // out flat, so the root has each page as a direct kid: 100 of them, or 101 with the repeated
    // page.
    EXPECT_EQ(wasFine ? 2 : pages, Qor::CountItems(Qor::GetByKey(root, "Kids")));
    EXPECT_EQ(pages, Qor::GetInteger(Qor::GetByKey(root, "Count")));
  }
}

}  // namespace
