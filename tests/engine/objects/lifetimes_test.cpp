// How long objects live that no document has, and the data of streams.
#include <malloc.h>
#include <sys/stat.h>

#include <filesystem>
#include <functional>

#include "engine/api/kx_extras.h"
#include "engine/api/qor.h"
#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/codecs/filters.h"
#include "engine/objects/held_object.h"
#include "engine/objects/object.h"
#include "engine/objects/plain_data.h"
#include "engine/objects/temporary_store.h"
#include "tests/engine/document_support.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

Atom const kA = MakeAtom("A"), kB = MakeAtom("B");

// Makes a stream of that many x, stored without a filter. Where a test expects a length of 1000,
// it means the default here.
QorObj NewStreamIn(ObjectStore& store, size_t size = 1000) {
  return NewStream(store.Handle(), *ReadCopy(std::string(size, 'x')), Encoding::AsGiven);
}

// Makes so much that the engine looks for what nobody can reach.
void MakeAndLeave(ObjectStore& store) {
  // Leaves 100 streams of 60000 bytes, six million bytes a call, with nobody holding them.
  for (int i = 0; i < 100; i++) NewStreamIn(store, 60000);
  // Taken after the streams are made, so that the comparison covers the sweep alone.
  uint64_t const changes = store.ChangeCount();
  SweepObjects();
  EXPECT_EQ(changes, store.ChangeCount()) << "nobody can tell what has gone";
}

TEST(Lifetimes, InTheTemporaryStoreEndWithTheLastHolder) {
  ObjectStore& store = TemporaryStore();
  QorDoc const doc = store.Handle();
  // The handles in these variables keep nothing alive, so at first nobody holds any of the six.
  // The entries then build a chain: list leads to outer and inner, and outer leads to stream.
  QorObj const stream = NewStreamIn(store), outer = NewDictionary(doc, Indirect::Yes), list = NewArray(doc),
               inner = NewArray(doc), loose = NewString(doc, "loose"), free = NewStreamIn(store);
  PutEntry(outer, kA, stream);
  // A circle: outer leads to itself. This must not keep it alive once the last holder has gone.
  PutEntry(outer, kB, outer);
  PutItem(list, 0, outer);
  PutItem(list, 1, inner);
  {
    // Holding inner is enough for list, which contains it, and so for outer and stream, to which
    // list leads.
    HeldObject const held = inner, same = held;  // keeps what it lies in, with all that leads to
    HeldObject other;
    // The holder on the right ends with this line, so other must go on holding the string by
    // itself.
    other = HeldObject(loose);
    MakeAndLeave(store);
    for (QorObj const object : {stream, outer, list, inner, loose}) EXPECT_FALSE(IsNull(object));
    // A handle to an object that has gone reads as null, which is how these tests see that
    // something ended.
    EXPECT_TRUE(IsNull(free));
  }
  // Behind the block no holder is left, and the same sweep now ends all five.
  MakeAndLeave(store);
  for (QorObj const object : {stream, outer, list, inner, loose}) EXPECT_TRUE(IsNull(object));
}

TEST(Lifetimes, OfLooseObjectsGoOnWhereTheyArePut) {
  QorObj const container = NewDictionary(TemporaryStore().Handle());
  // Made with an empty handle, so it belongs to no store until the next line puts it into the
  // container.
  HeldObject const loose = NewArray({});
  PutEntry(container, kA, loose);
  MakeAndLeave(TemporaryStore());
  EXPECT_TRUE(IsArray(loose));
  // Nobody holds the container itself. It stays because the held array now lies in it.
  EXPECT_TRUE(IsDictionary(container));
}

TEST(Lifetimes, InDocumentsEndForStreamsThatNothingLeadsTo) {
  auto const store = OpenPdf(MakePdf({"<</Pages 2 0 R>>", "<<>>"}));
  QorDoc const doc = store->Handle();
  // Nothing leads to the dictionary or to the loose array. The array goes, but the dictionary
  // stays, as the stream in it shows further down: what ends here without a way to it are streams
  // and direct objects.
  QorObj const catalog = store->Catalog(), dictionary = NewDictionary(doc, Indirect::Yes), loose = NewArray(doc);
  HeldObject const direct = NewArray(doc);
  QorObj const used = NewStreamIn(*store), fromUsed = NewStreamIn(*store), fromDictionary = NewStreamIn(*store),
               fromDirect = NewStreamIn(*store), replaced = NewStreamIn(*store);
  HeldObject const held = NewStreamIn(*store);
  PutEntry(catalog, kA, replaced);
  // Takes the place of the entry before, after which nothing leads to the replaced stream.
  PutEntry(catalog, kA, used);
  PutEntry(used, kA, fromUsed);
  PutEntry(dictionary, kA, fromDictionary);
  PutItem(direct, 0, fromDirect);
  // Counted before the sweeps. They make 300 more streams, yet the count ends one lower, by the
  // replaced stream: what has gone must not stay listed as changed.
  size_t const changed = store->ChangedEntries().size();
  for (int i = 0; i < 3; i++) MakeAndLeave(*store);
  for (QorObj const object : {used, fromUsed, fromDictionary, fromDirect, QorObj(held)}) {
    EXPECT_EQ(1000u, GetStreamLength(object));
  }
  EXPECT_TRUE(IsNull(replaced));
  EXPECT_TRUE(IsNull(loose));
  EXPECT_EQ(changed - 1, store->ChangedEntries().size());
}

// Numbers of objects are never used again, so that a thread needs new stores from time to time.
TEST(Lifetimes, OfThreadsHaveNoEnd) {
  auto const document = OpenPdf(MakePdf({"<</Pages 2 0 R>>", "<<>>"}));
  QorDoc const first = TemporaryStore().Handle();
  // Keeps the thread's first store usable after the thread has moved on to another, as the last
  // line checks.
  HeldObject const held = NewArray(first, Indirect::Yes);
  size_t before = 0;
  for (int i = 0; i < 3000000; i++) {
    QorObj const outer = NewDictionary(TemporaryStore().Handle(), Indirect::Yes), inner = NewArray({});
    PutItem(inner, 0, NewString({}, "text"));
    PutEntry(outer, kA, inner);
    // Each round pushes the array of the round before out of the catalog, so garbage arises in the
    // document, too.
    PutEntry(document->Catalog(), kA, NewArray({}));
    if (i % 100 == 0) SweepObjects();
    // Measured after a million rounds, when memory has settled. The two million rounds after it
    // may add less than 20 million bytes, about ten a round, far less than one round's objects
    // take.
    if (i == 1000000) before = mallinfo2().uordblks;
  }
  EXPECT_LT(mallinfo2().uordblks, before + 20000000);
  EXPECT_NE(first, TemporaryStore().Handle());
  EXPECT_TRUE(IsArray(held));
}

TEST(Lifetimes, OfLargeObjectsEndAsSoonAsTheyTakeMuchMemory) {
  std::string widths = "[";
  for (int i = 0; i < 1000; i++) widths += "500 ";
  // An array of 1000 numbers. The 5000 copies below have five million, so the limit of ten million
  // bytes leaves two bytes a number and holds only if copies end along the way.
  HeldObject const list = NewFromText(widths + "]");
  size_t const before = mallinfo2().uordblks;
  for (int i = 0; i < 5000; i++) {
    Copy(list, TemporaryStore().Handle(), Indirect::Yes);
    SweepObjects();
  }
  EXPECT_LT(mallinfo2().uordblks, before + 10000000);
}

// ---- Data -----------------------------------------------------------------------------------------------------------

// Bytes on disk that the process's temporary files take.
uint64_t SpaceOfTemporaryFiles() {
  uint64_t space = 0;
  // Linux lists the open files of a process here as links, and stat follows them to the file
  // itself.
  for (auto const& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    struct stat status;
    bool const isOpen = !stat(entry.path().c_str(), &status);  // the iterator's own is not, any more
    // A temporary file is taken to be a regular one without a name left, so its link count is 0.
    // Blocks count 512 bytes each, whatever the file system uses.
    if (isOpen && S_ISREG(status.st_mode) && !status.st_nlink) space += status.st_blocks * 512;
  }
  return space;
}

TEST(Lifetimes, OfDataEndWithTheirStreams) {
  constexpr size_t kMegabyte = 1 << 20;
  std::string const data(kMegabyte, 'x');
  auto const store = OpenPdf(MakePdf({"<</Pages 2 0 R>>", "<<>>"}));
  HeldObject const replaced = NewStreamIn(*store);
  uint64_t const before = SpaceOfTemporaryFiles();
  // Ways for a megabyte of data to lose its stream. Each runs 300 times, so without release a row
  // would take 300 megabytes, and the limit is 12 for all rows together, as the starting value is
  // taken once.
  struct {
    char const* how;
    std::function<void()> makeAndDrop;
  } const cases[] = {
      {"replaced", [&] { ReplaceStreamData(replaced, *ReadCopy(data), Encoding::AsGiven); }},
      {"destroyed", [&] { Destroy(NewStreamIn(*store, kMegabyte)); }},
      {"left in the document", [&] { NewStreamIn(*store, kMegabyte); }},
      {"left in the temporary store", [&] { NewStreamIn(TemporaryStore(), kMegabyte); }},
      {"copied, and closed",
       [&] {
         // The store ends with this function, and the copy's data with it.
         auto const other = ObjectStore::Create();
         EXPECT_EQ(kMegabyte,
                   GetStreamLength(Copy(NewStreamIn(TemporaryStore(), kMegabyte), other->Handle(), Indirect::Yes)));
       }},
      {"never finished",
       [&] {
         // Throws where the other reader would report the end with 0, so a whole megabyte has been
         // taken in before the stream fails.
         struct Broken : SlowReader {
           using SlowReader::SlowReader;
           size_t Read(char* buffer, size_t count) override {
             size_t const read = SlowReader::Read(buffer, count);
             return read ? read : throw CoreError(EngineError::FileNotReadable);
           }
         } reader(data, 10000);
         EXPECT_FAILS(FileNotReadable, NewStream(store->Handle(), reader, Encoding::AsGiven));
       }},
  };
  for (auto const& row : cases) {
    for (int i = 0; i < 300; i++) {
      row.makeAndDrop();
      SweepObjects();
    }
    EXPECT_LT(SpaceOfTemporaryFiles(), before + 12 * kMegabyte) << row.how;
    // The first row gave this stream its data. The later rows must release theirs without touching
    // it.
    EXPECT_EQ(data, ReadAll(*OpenStream(replaced, StreamMode::Decoded))) << row.how;
  }
}

TEST(Lifetimes, OfDataLeaveRoomForOthersInMemory) {
  SetTemporaryFileSystem(MemoryFileSystem());
  // Of these 4194304 bytes the stream keeps 1048576, which leaves 3145728. The 2900000 written
  // below fit only if the data of all 600 rounds have made room.
  SetMemoryFilesLimit(4 << 20);
  {
    auto const store = OpenPdf(MakePdf({"<</Pages 2 0 R>>", "<<>>"}));
    HeldObject const stream = NewStreamIn(*store);
    for (int i = 0; i < 300; i++) ReplaceStreamData(stream, *ReadCopy(std::string(1 << 20, 'x')), Encoding::AsGiven);
    for (int i = 0; i < 300; i++) {
      NewStreamIn(*store, 1 << 20);
      SweepObjects();
    }
    // All but one megabyte is free.
    std::string const bytes(2900000, 'y');
    MakeTemporaryFile()->Write(0, bytes.data(), bytes.size());
    EXPECT_EQ(size_t{1} << 20, ReadAll(*OpenStream(stream, StreamMode::Decoded)).size());
  }
  // Set after the block, when the store and its files are gone.
  SetMemoryFilesLimit(0);
  SetTemporaryFileSystem(nullptr);
}

// Pictures, which many callers only look at.
TEST(Lifetimes, OfPlainDataEndWhenSomebodyWantsThemPacked) {
  std::string const text(100000, 'x');
  std::unique_ptr<ObjectStore> const other = ObjectStore::Create();
  QorObj const stream = NewPlainStream(TemporaryStore().Handle(), PictureBytes(text.begin(), text.end()), {});
  QorObj const copy = Copy(stream, other->Handle(), Indirect::Yes);
  // Goes through the copy first, then its source, so packing one must leave the other readable.
  for (QorObj const object : {copy, stream}) {
    EXPECT_EQ(ReadAll(*OpenStream(object, StreamMode::Decoded)), text);
    // Asking for the stored form packs the data. From then on Length must give the packed size,
    // and the text must still come out.
    std::string const packed = ReadAll(*OpenStream(object, StreamMode::Stored));
    EXPECT_EQ(size_t(GetInteger(GetEntry(object, Names::Length))), packed.size());
    EXPECT_EQ(Inflate(packed), text);
    EXPECT_EQ(ReadAll(*OpenStream(object, StreamMode::Decoded)), text);
  }

  // Two halves fit within kMost. One more byte makes the oldest give up its bytes, although it was
  // opened just before: age counts, not use.
  PlainData oldest(PictureBytes(PlainData::kMost / 2)), middle(PictureBytes(PlainData::kMost / 2));
  EXPECT_TRUE(oldest.Open());
  PlainData const newest(PictureBytes(1));
  EXPECT_FALSE(oldest.Open());
  EXPECT_TRUE(middle.Open());
  // Larger than kMost by itself, and still there after another has been made, so that a picture
  // and its mask can be used together.
  PlainData const large(PictureBytes(PlainData::kMost + 1)), mask(PictureBytes(1));
  EXPECT_TRUE(large.Open());
}

}  // namespace
