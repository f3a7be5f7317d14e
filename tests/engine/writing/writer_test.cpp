/*
 * Tests the writer of PDF files: whole files through WriteWhole, changes appended to existing
 * bytes through WriteChanges, and the spelling of strings. The usual path is to open a small PDF
 * spelled in the test as an ObjectStore, write it into a File in memory, reopen the bytes and
 * compare the texts that GraphOf gives for both stores. Where a store goes on with what was
 * written, the result of the writer must be passed back to it, through MoveTo together with the
 * new file, or through ContinueAfterAppend if the file stayed the same. Edits made after that
 * belong to the next save.
 */
#include "engine/writing/writer.h"

#include <algorithm>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/objects/held_object.h"
#include "engine/objects/store_body.h"
#include "engine/writing/file_parts.h"
#include "engine/writing/spelling.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

std::unique_ptr<File> NewFile() { return std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create); }

// Reopen tries the user password given here by default. Tests that spell a trailer by hand must
// repeat the same sixteen bytes of the identifier in its ID, as the keys of revision 4 are derived
// from it too.
std::shared_ptr<Encryption const> NewEncryption(int revision) {
  Encryption::Wish wish;
  wish.revision = revision;
  wish.permissions = -4;
  wish.userPassword = "user";
  wish.ownerPassword = "owner";
  wish.fileIdentifier = "0123456789abcdef";
  return std::make_shared<Encryption const>(Encryption::Create(wish));
}

// Works on the bytes as they are at the call, so a later append to the file does not reach the
// returned store. Unlock has to succeed for files without encryption as well, which lets the tests
// use this for both kinds.
std::unique_ptr<ObjectStore> Reopen(File const& file, char const* password = "user") {
  std::unique_ptr<ObjectStore> store = OpenPdf(BytesOf(file), Damage::Refuse);
  EXPECT_TRUE(store->Unlock(password));
  return store;
}

// Numbers and strings in unusual spellings, an indirect length, a reference to nothing, a loop, and removed content.
std::string const kFile = MakePdf({
    "<</Type/Catalog/Pages 3 0 R/Odd [+007 -.5 1.50 4. 0.0000000001 99999999999 (a\\(b\\051\\\n) <6 1 7> /A#20b 9 0 "
    "R]>>",
    "(a secret that was removed)",
    "<</Type/Pages/Count 1/Kids[4 0 R]/MediaBox[0 0 99 99]>>",
    "<</Type/Page/Parent 3 0 R/Contents 5 0 R/Next 1 0 R/Empty()/Length 6 0 R/Sig 7 0 R/Same 8 0 R>>",
    "<</Length 6 0 R/Marks(x)>>stream\nBT 1 0 0 1 7 7 Tm ET\nendstream",
    "20",
    "<</Contents<3082CAFE>/ByteRange[0 1 2 3]/Reason(x)>>",
    "5 0 R",
});

// Object 2 is reached by nothing, object 8 is only another number for stream 5, and object 9 does
// not exist. Each case writes both stores, and the second round shows that objects can be fetched
// while they are written.
TEST(Writer, WholeFilesHoldWhatCanBeReachedAndNothingElse) {
  std::unique_ptr<ObjectStore> const store = OpenPdf(kFile);
  ASSERT_FALSE(store->Facts().wasRepaired);
  std::string const graph = GraphOf(*store);
  // Of a string that was encrypted by itself, only its bytes and its kind are left.
  std::string const odd = "(a\\(b\\051\\\n)<6 1 7>", ordinary = "(a\\(b\\))<6170>";
  // Encryption by itself takes a string's value and forgets its spelling. Here \051 is a closing
  // parenthesis and the backslash before the line end stands for nothing, which leaves (a\(b\)).
  // The hexadecimal digits 6 1 7 lack a last one, which counts as 0, so the bytes are 61 and 70.
  std::string decrypted = graph;
  // Without this stop, the replace below would get npos as its position and throw.
  ASSERT_NE(std::string::npos, graph.find(odd));
  decrypted.replace(graph.find(odd), odd.size(), ordinary);
  // In one store all objects are parsed before, in the other none.
  std::unique_ptr<ObjectStore> const unread = OpenPdf(kFile);

  struct Case {
    char const* name;
    bool objectStreams, referenceStream;
    int revision;  // of the encryption; 0: none
  } const cases[] = {{"table", false, false, 0},
                     {"reference stream", false, true, 0},
                     {"object streams", true, true, 0},
                     {"AES-128", false, false, 4},
                     {"AES-128, packed", true, true, 4},
                     {"AES-256, revision 5", false, true, 5},
                     {"AES-256, revision 6", true, true, 6}};
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    WriteSettings settings;
    // Asks for version 1.4, the lowest one expected below, so that each feature has to raise it by
    // itself.
    settings.minor = 4;
    settings.objectStreams = c.objectStreams;
    settings.referenceStream = c.referenceStream;
    if (c.revision) settings.encryption = NewEncryption(c.revision);
    for (ObjectStore* const source : {store.get(), unread.get()}) {
      std::unique_ptr<File> const file = NewFile();
      SavedFile const saved = WriteWhole(*source, *file, settings);
      std::string const bytes = BytesOf(*file);
      // Only object 2 has this word.
      EXPECT_EQ(std::string::npos, bytes.find("secret"));
      // A signature is never encrypted, and stands where it can be filled in.
      EXPECT_NE(std::string::npos, bytes.find("<3082CAFE>"));
      // What two numbers lead to is there once.
      EXPECT_EQ(bytes.find("BT 1"), bytes.rfind("BT 1"));

      std::unique_ptr<ObjectStore> const copy = Reopen(*file);
      FileFacts const& facts = copy->Facts();
      // In an object stream the strings are not encrypted one by one, but with the stream as a
      // whole, so their odd spelling survives. It is lost only where there is encryption without
      // object streams.
      std::string const& expected = c.revision && !c.objectStreams ? decrypted : graph;
      EXPECT_EQ(expected, GraphOf(*copy));
      EXPECT_EQ(c.objectStreams, facts.hasObjectStreams);
      EXPECT_EQ(c.referenceStream, facts.hasReferenceStream);
      // The strongest need decides on the version: AES-256 takes 1.7, AES-128 takes 1.6 and a
      // reference stream 1.5. The case "AES-128" has no reference stream and still gives 6, while
      // "AES-256, revision 5" gives 7 although its reference stream alone would give 5.
      EXPECT_EQ(c.revision >= 5 ? 7 : c.revision ? 6 : c.referenceStream ? 5 : 4, facts.minor);
      // What the writer returns must agree with what a reader finds in the bytes, since a store
      // that moves to the file is given these facts.
      EXPECT_EQ(saved.facts.size, facts.size);
      EXPECT_EQ(saved.facts.startXref, facts.startXref);

      // What was protected can be written plain again, or go on as it is.
      if (!c.revision) continue;
      // The copy is now the source, so the text expected is the same again: spellings that were
      // lost in the first file are already plain here.
      for (bool const keeps : {false, true}) {
        settings.encryption = keeps ? copy->FileEncryption() : nullptr;
        std::unique_ptr<File> const next = NewFile();
        WriteWhole(*copy, *next, settings);
        std::unique_ptr<ObjectStore> const reopened = Reopen(*next);
        EXPECT_EQ(expected, GraphOf(*reopened));
        EXPECT_EQ(keeps, reopened->FileEncryption() != nullptr);
      }
      // The loop above left the encryption of the copy in the settings, and the unread store is
      // still to be written with a fresh one.
      settings.encryption = NewEncryption(c.revision);
    }
  }
}

// What callers are refused, since it would be a guess, is not lost.
TEST(Writer, MalformedObjectsAreWrittenAsOtherProgramsReadThem) {
  // A thousand arrays that open within each other and never close.
  std::string const tooDeep(1000, '[');
  std::unique_ptr<ObjectStore> const store = OpenPdf(
      MakePdf({"<</Type/Catalog/Odd[2 0 R 3 0 R 4 0 R 5 0 R]>>", "<</A/B 1>>", "[--1 3 0 R(open]", tooDeep, "2 0R"}));
  // Asked for by a caller, the object fails. The same object is written below without failing.
  EXPECT_FAILS(Damaged, TypeOf(store->FindByNumber(2)));
  std::unique_ptr<File> const file = NewFile();
  WriteWhole(*store, *file, {});
  EXPECT_EQ(3u, store->Errors().size());
  std::unique_ptr<ObjectStore> const copy = Reopen(*file);
  // The 1 that follows the only pair is no name and has no value, so it is dropped.
  EXPECT_EQ("<</A/B>>", TextOf(copy->FindByNumber(2)));
  // The doubled sign counts as one. The string has no closing parenthesis, so it takes in the
  // bracket and the line feed after it, and the writer closes both the string and the array.
  EXPECT_EQ("[-1 3 0 R(open]\n)]", TextOf(copy->FindByNumber(3)));
  // What is nested too deeply becomes null, and the file stays readable.
  EXPECT_TRUE(IsNull(copy->FindByNumber(4)));
  // Object 5 is "2 0R", taken for a reference in spite of the missing space, so it shows the
  // content of object 2.
  EXPECT_EQ("<</A/B>>", TextOf(copy->FindByNumber(5)));
  EXPECT_TRUE(copy->Errors().empty());
}

// Palettes and encrypted strings hold any bytes. All readers take a carriage return for a line feed, and one takes two
// line feeds for one.
TEST(Writer, StringsAreReadAsTheyWere) {
  std::string text;
  // The carriage return is always escaped, and of line feeds that follow each other every second
  // one: after the escaped return the first line feed stays as it is, the next becomes \n, and the
  // third stays again. So no two bare line feeds touch. Parentheses without a partner and
  // backslashes get a backslash.
  SpellString("a\r\n\n\n(b\\", false, text);
  EXPECT_EQ("(a\\r\n\\n\n\\(b\\\\)", text);
}

// A store goes on with the new file, whatever numbers its objects have there, and with all handles.
TEST(Writer, HandlesLiveOnInTheNewFile) {
  std::unique_ptr<ObjectStore> const store = OpenPdf(kFile);
  QorDoc const doc = store->Handle();
  // Both handles are taken before any save. Nothing in the document leads to object 2, so it is in
  // none of the new files, and yet its handle must still give the string.
  QorObj const contents = store->FindByNumber(5), unused = store->FindByNumber(2);
  QorObj const added = NewDictionary(doc, Indirect::Yes);
  PutEntry(store->Catalog(), MakeAtom("New"), added);
  // Going to packed objects and back moves the same objects between places of both kinds, in an
  // object stream and outside.
  for (bool const packs : {false, true, false}) {
    SCOPED_TRACE(packs);
    WriteSettings settings;
    settings.objectStreams = packs;
    std::unique_ptr<File> file = NewFile();
    SavedFile saved = WriteWhole(*store, *file, settings);
    store->MoveTo(std::move(file), std::move(saved));
    EXPECT_FALSE(store->IsChanged());
    EXPECT_EQ("BT 1 0 0 1 7 7 Tm ET", ReadAll(*OpenStream(contents, StreamMode::Decoded)));
    EXPECT_EQ("a secret that was removed", GetString(unused));
    EXPECT_EQ(added, GetEntry(store->Catalog(), MakeAtom("New")));
    // The number is asked for again after each move, since the new file may have given the object
    // another one. Handle and number must still lead to each other.
    EXPECT_EQ(added, store->FindByNumber(GetNumber(added)));
    // Gives the next round a change to save, in an object that by now comes from a file.
    PutEntry(added, MakeAtom("Packs"), NewBoolean({}, packs));
  }
}

// Things are taken out, saved without, and put back: by themselves, within an array that only callers hold, and as
// copies from another document. New ones come in meanwhile.
TEST(Writer, WhatIsTakenOutOverASaveCanBePutBack) {
  Atom const kMark = MakeAtom("Mark"), kList = MakeAtom("List"), kCopy = MakeAtom("Copy"), kNew = MakeAtom("New");
  std::unique_ptr<ObjectStore> const source = OpenPdf(
      MakePdf({"<</Type/Catalog/A[3 0 R 2 0 R]/B[2 0 R]>>", "<</Font(f)>>", "<</Length 4>>stream\ndata\nendstream"}));
  for (int const revision : {0, 4, 6}) {
    for (bool const appends : {false, true}) {
      SCOPED_TRACE(std::to_string(revision) + (appends ? " appended" : " whole"));
      std::unique_ptr<File> const first = NewFile();
      // Follows the file in use, because MoveTo takes over each later one. The first file is not
      // handed over and has to outlive the store that reads from it.
      File* file = first.get();  // that the store reads
      WriteSettings settings;
      if (revision) settings.encryption = NewEncryption(revision);
      WriteWhole(*OpenPdf(MakePdf({"<</Type/Catalog/Pages 2 0 R/Mark 3 0 R/List[4 0 R 5 0 R]>>", "<</Kids[]>>",
                                   "<</Next 6 0 R>>", "<</Length 5>>stream\nfirst\nendstream", "(second)",
                                   "<</Length 4>>stream\nnext\nendstream"})),
                 *file, settings);
      std::unique_ptr<ObjectStore> const store = ObjectStore::Open(*file, Damage::Refuse);
      ASSERT_TRUE(store->Unlock("user"));
      // Later saves keep the encryption that the file was opened with. Appended objects need this,
      // as one file has one encryption.
      settings.encryption = store->FileEncryption();
      QorObj const catalog = store->Catalog();
      // The graph is taken before the save and must be the same afterwards in two places: in the
      // store that goes on, and in a reader that knows nothing but the bytes. The pointer to the
      // file is changed before writing, so that the last check reads the new one.
      auto const save = [&](bool isWhole) {
        std::string const expected = GraphOf(*store);
        if (isWhole) {
          std::unique_ptr<File> next = NewFile();
          file = next.get();
          SavedFile saved = WriteWhole(*store, *file, settings);
          store->MoveTo(std::move(next), std::move(saved));
        } else {
          store->ContinueAfterAppend(WriteChanges(*store, *file, settings));
        }
        EXPECT_EQ(expected, GraphOf(*store));
        EXPECT_EQ(expected, GraphOf(*Reopen(*file)));
      };

      PutEntry(store->InfoDictionary(), kNew, NewString({}, "title"));
      // Once removed from the catalog, these two are reachable only from here. They are held so
      // that they outlast the sweep below.
      HeldObject const mark = GetEntry(catalog, kMark), list = GetEntry(catalog, kList);
      RemoveEntry(catalog, kMark);
      RemoveEntry(catalog, kList);
      // The copy is put in and taken out again before the save, so the stream and the font that
      // came with it are not in the new file.
      PutEntry(catalog, kCopy, Copy(GetEntry(source->Catalog(), MakeAtom("A")), store->Handle(), Indirect::No));
      RemoveEntry(catalog, kCopy);
      save(true);
      // Has a sweep take place between the two saves, when nobody holds the copy any more but mark
      // and list are still held.
      store->Inside().sweeps.Ring();
      SweepObjects();
      // New objects ask for numbers while the others are out of the document. If they got a number
      // that a held object still counts on, mark or list would lead to the wrong content after the
      // next save.
      for (int i = 0; i < 3; i++) PutEntry(catalog, kNew, NewArray(store->Handle(), Indirect::Yes));
      PutEntry(catalog, kMark, mark);
      PutEntry(catalog, kList, list);
      // B leads to the same font that came in with the first copy through A. Whatever the store
      // remembers of that copy, the font must be complete in the next file.
      PutEntry(catalog, kCopy, Copy(GetEntry(source->Catalog(), MakeAtom("B")), store->Handle(), Indirect::No));
      save(!appends);
      // Reading the data, not only the graph, shows that streams and strings are still found and
      // decrypted with the right keys, also those reached only through another object.
      EXPECT_EQ("next", ReadAll(*OpenStream(GetEntry(mark, MakeAtom("Next")), StreamMode::Decoded)));
      EXPECT_EQ("first", ReadAll(*OpenStream(GetItem(list, 0), StreamMode::Decoded)));
      EXPECT_EQ("second", GetString(GetItem(list, 1)));
      EXPECT_EQ("f", GetString(GetEntry(GetItem(GetEntry(catalog, kCopy), 0), MakeAtom("Font"))));
    }
  }
}

// The object that told how long they are is not in the new file any more.
TEST(Writer, StreamsKeepTheirSizeWithoutTheirLength) {
  std::unique_ptr<ObjectStore> const store = OpenPdf(
      MakePdf({"<</Type/Catalog/Data 2 0 R>>", "<</Length 3 0 R>>stream\nends like a line\r\nendstream", "17"}));
  QorObj const data = store->FindByNumber(2);
  for (char const* file : {"old", "new"}) {
    // The length of 17 counts the sixteen characters of the text and the carriage return.
    // Searching for the end of the stream instead would take the return for a part of the line end
    // and give 16. The first round reads the old file, the second one the new.
    EXPECT_EQ("ends like a line\r", ReadAll(*OpenStream(data, StreamMode::Stored))) << file;
    std::unique_ptr<File> target = NewFile();
    SavedFile saved = WriteWhole(*store, *target, {});
    store->MoveTo(std::move(target), std::move(saved));
  }
}

// None of these values can be a length, so the reader has to find the five bytes by the end of the
// stream. The writer then puts the right length in place of the old entry, not beside it.
TEST(Writer, StreamsHaveOneLength) {
  for (std::string const length : {"5.5", "-5", "null", "(5)", "[5]"}) {
    SCOPED_TRACE(length);
    std::unique_ptr<ObjectStore> const store =
        OpenPdf(MakePdf({"<</Type/Catalog/Data 2 0 R>>", "<</Length " + length + "/A 1>>stream\n12345\nendstream"}));
    EXPECT_EQ("12345", ReadAll(*OpenStream(store->FindByNumber(2), StreamMode::Stored)));
    std::unique_ptr<File> const file = NewFile();
    WriteWhole(*store, *file, {});
    std::string const bytes = BytesOf(*file);
    // The first and the last place are the same only if the key does not occur twice. The next
    // check reads the stream by what is left.
    EXPECT_EQ(bytes.find("/Length"), bytes.rfind("/Length"));
    EXPECT_EQ("12345", ReadAll(*OpenStream(Reopen(*file)->FindByNumber(2), StreamMode::Stored)));
  }
}

// Texts that repeat themselves take a thousandth when they are packed, and small arrays very much when they are read.
TEST(Writer, WhatIsPackedCanBeReadAgain) {
  // As a single run of one letter, the string packs far better than ordinary text.
  std::string const text = "(" + std::string(17'000'000, 'x') + ")";
  std::string arrays = "[";
  // Each array takes two bytes in the file but becomes an object of its own when it is read.
  for (int i = 0; i < 1'700'000; i++) arrays += "[]";
  arrays += "]";
  for (bool const isLinearized : {false, true}) {
    WriteSettings settings;
    settings.objectStreams = true;
    settings.isLinearized = isLinearized;
    std::unique_ptr<File> const file = NewFile();
    WriteWhole(*OpenPdf(MakePdf({"<</Type/Catalog/Pages 2 0 R/Text 4 0 R/Arrays[5 0 R 6 0 R 7 0 R]>>",
                                 "<</Type/Pages/Count 1/Kids[3 0 R]>>", "<</Type/Page/Parent 2 0 R>>", text, arrays,
                                 arrays, arrays})),
               *file, settings);
    std::unique_ptr<ObjectStore> const store = Reopen(*file);
    // The two parentheses are part of the spelling and not of the string.
    EXPECT_EQ(text.size() - 2, GetString(GetEntry(store->Catalog(), MakeAtom("Text"))).size());
    std::unique_ptr<File> const again = NewFile();
    WriteWhole(*store, *again, {});
    // The second file is not packed, so it must be larger than its four big objects: 17,000,002
    // bytes of text and three times 3,400,002 of arrays, 27,200,008 in all. A smaller one would
    // show that something was cut off or became null on reading.
    EXPECT_LT(text.size() + 3 * arrays.size(), again->Size());
  }
}

// There each page has what it inherited before, and a store that goes on with the file has it so too.
TEST(Writer, LinearizedPagesInheritNothing) {
  std::unique_ptr<ObjectStore> const store = OpenPdf(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/Outlines 8 0 R>>",
      "<</Type/Pages/Count 3/Kids[3 0 R 6 0 R]/MediaBox[0 0 99 99]/Resources<</Font<</F 7 0 R>>>>/Rotate 90>>",
      "<</Type/Pages/Parent 2 0 R/Count 2/Kids[4 0 R 5 0 R]/MediaBox[0 0 11 11]>>",
      "<</Type/Page/Parent 3 0 R/Rotate 0>>",
      "<</Type/Page/Parent 3 0 R/Resources<<>>>>",
      "<</Type/Page/Parent 2 0 R/CropBox[1 1 9 9]>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
      "<</First 9 0 R/Last 9 0 R/Count 1>>",
      "<</Title(x)/Parent 8 0 R/Dest[5 0 R/Fit]>>",
  }));
  std::string const before = GraphOf(*store);
  // Collects what linearizing changes in the pages. The store itself stays as it was until Apply,
  // so a caller can still drop the new file.
  Edits edits(*store);
  WriteSettings settings;
  settings.isLinearized = true;
  settings.edits = &edits;
  std::unique_ptr<File> file = NewFile();
  // Stays valid after MoveTo, which passes on the ownership but leaves the file where it is.
  File& target = *file;
  SavedFile saved = WriteWhole(*store, target, settings);
  EXPECT_EQ(before, GraphOf(*store)) << "not yet";
  EXPECT_TRUE(saved.facts.isLinearized);
  // The edits are applied within the comparison. The other side reads nothing but the new file, so
  // it does not matter which of the two is evaluated first.
  EXPECT_EQ(GraphOf(*Reopen(target)), [&] {
    edits.Apply();
    return GraphOf(*store);
  }());
  // The page keeps its own Rotate of 0 and does not get the 90 of the root. The nearest node wins:
  // MediaBox comes from object 3, with 11, and not from object 2, with 99. Resources are found
  // only at the root.
  EXPECT_EQ("<</Type/Page/Parent 3 0 R/Rotate 0/Resources<</Font<</F 7 0 R>>>>/MediaBox[0 0 11 11]>>",
            TextOf(store->FindByNumber(4)));
  // Comes after Apply, because the saved file describes the pages as they are with the edits.
  store->MoveTo(std::move(file), std::move(saved));

  QorObj const pages = GetEntry(store->Catalog(), MakeAtom("Pages"));
  // A change to the root of the pages, appended to a linearized file, shows that the store and the
  // file still agree on the objects there.
  PutEntry(pages, MakeAtom("Touched"), NewBoolean({}, true));
  store->ContinueAfterAppend(WriteChanges(*store, target, {}));
  EXPECT_EQ(GraphOf(*store), GraphOf(*Reopen(target)));
}

// Deeper trees are put in order before.
TEST(Writer, LinearizedPagesMayLieDeep) {
  constexpr int kLevels = 1000;
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>"};
  while (objects.size() <= kLevels) {
    // With n objects in the list, the next one gets the number n + 1 and its only kid n + 2. The
    // loop ends with 1001 objects, which are the catalog and a thousand nodes, and the last node
    // points to 1002, the page added after it.
    std::string const next = std::to_string(objects.size() + 2);
    objects.push_back("<</Type/Pages/Count 1/Kids[" + next + " 0 R]>>");
  }
  objects.push_back("<</Type/Page/MediaBox[0 0 9 9]>>");
  WriteSettings settings;
  settings.isLinearized = true;
  std::unique_ptr<File> const file = NewFile();
  EXPECT_TRUE(WriteWhole(*OpenPdf(MakePdf(objects)), *file, settings).facts.isLinearized);
}

TEST(Writer, LinearizedFilesTellOfBookmarksThatAreThere) {
  // No bookmarks, a dictionary without any, and one that has a bookmark. Only the last should lead
  // to hints about them.
  for (std::string const outlines : {"null", "<<>>", "<</First 5 0 R/Last 5 0 R>>"}) {
    WriteSettings settings;
    settings.isLinearized = true;
    // On disk, since another program reads it, by the same relative name. The file is still open
    // at that moment, so WriteWhole has to have passed all its bytes to the system before it
    // returns.
    std::unique_ptr<File> const file = File::OpenOnDisk("linearized.pdf", FileOpenMode::Create);
    WriteWhole(*OpenPdf(MakePdf({"<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
                                 "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>", outlines, "<</Title(x)>>"})),
               *file, settings);
    EXPECT_EQ("linearized.pdf: no linearization errors\n", OutputOfTool("qpdf --check-linearization linearized.pdf"))
        << outlines;
  }
}

// Other programs that take the last references of a file for all would lose its title, or copy unreadable text.
TEST(Writer, LinearizedFilesSayAtBothEndsHowTheyOpen) {
  for (std::shared_ptr<Encryption const> const& encryption : {std::shared_ptr<Encryption const>(), NewEncryption(6)}) {
    WriteSettings settings;
    // Packed files have reference streams, whose dictionaries are never encrypted. So the keys can
    // be looked for in the bytes, also in the encrypted round.
    settings.objectStreams = settings.isLinearized = true;
    settings.encryption = encryption;
    std::unique_ptr<File> const file = NewFile();
    WriteWhole(*OpenPdf(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
                                 "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>", "<</Title(x)>>"},
                                "/Root 1 0 R/Info 4 0 R")),
               *file, settings);
    // A linearized file has its references in two parts, one near the start and one at the end.
    // The last /Type/XRef belongs to the one at the end, and the keys are expected behind it.
    std::string const bytes = BytesOf(*file), end = bytes.substr(bytes.rfind("/Type/XRef"));
    for (char const* const key : {"/Root ", "/Info "}) EXPECT_NE(end.find(key), end.npos) << key;
    EXPECT_EQ(end.find("/Encrypt ") != end.npos, encryption != nullptr);
  }
}

// ---- Changes --------------------------------------------------------------------------------------------------------

TEST(Writer, ChangesFollowTheOldBytes) {
  struct Case {
    char const* name;
    bool referenceStream;
    int revision;
    // If false, the last byte of the file is cut off, so the appended part must begin a line by
    // itself.
    bool endsLine = true;
  } const cases[] = {{"table", false, 0},
                     {"stream", true, 0},
                     {"encrypted", false, 4},
                     {"encrypted, stream", true, 6},
                     {"last line without end", false, 0, false}};
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    std::unique_ptr<File> file = NewFile();
    WriteSettings settings;
    settings.objectStreams = settings.referenceStream = c.referenceStream;
    if (c.revision) settings.encryption = NewEncryption(c.revision);
    WriteWhole(*OpenPdf(kFile), *file, settings);
    if (!c.endsLine) file->SetSize(file->Size() - 1);
    File& target = *file;
    std::unique_ptr<ObjectStore> const store = ObjectStore::Open(target, Damage::Refuse);
    ASSERT_TRUE(store->Unlock("user"));
    QorDoc const doc = store->Handle();

    QorObj const page = GetItem(GetEntry(GetEntry(store->Catalog(), MakeAtom("Pages")), MakeAtom("Kids")), 0);
    std::vector<int32_t> freed;
    for (int round = 0; round < 3; round++) {
      SCOPED_TRACE(round);
      std::string const before = BytesOf(target);
      QorObj const used = NewString(doc, "used " + std::to_string(round), Indirect::Yes);
      // Has a number, but must not be written, as nothing refers to it.
      NewString(doc, "a draft that nothing leads to", Indirect::Yes);
      // The first round finds no note. The second and the third each destroy the one from the
      // round before, which makes two freed numbers in the end.
      if (QorObj const old = GetEntry(page, MakeAtom("Note")); !IsNull(old)) {
        freed.push_back(GetNumber(old));
        Destroy(old);
      }
      PutEntry(page, MakeAtom("Note"), used);
      // Taken after all edits of the round and before the save, which must not change the graph.
      std::string const expected = GraphOf(*store);
      store->ContinueAfterAppend(WriteChanges(*store, target, {}));

      std::string const after = BytesOf(target);
      // What was there before must stay byte for byte, and the bound below shows that only a small
      // part is added, not the document again.
      EXPECT_EQ(before, after.substr(0, before.size()));
      EXPECT_GT(before.size() + 1500, after.size());
      EXPECT_EQ(std::string::npos, after.find("draft"));
      EXPECT_EQ(expected, GraphOf(*store));
      std::unique_ptr<ObjectStore> const copy = Reopen(target);
      EXPECT_EQ(expected, GraphOf(*copy));
      // The store has to take over the identifier as the appended trailer has it, not keep the one
      // it read.
      EXPECT_EQ(TextOf(GetEntry(copy->Trailer(), MakeAtom("ID"))), TextOf(GetEntry(store->Trailer(), MakeAtom("ID"))));
      EXPECT_EQ(c.referenceStream, copy->Facts().hasReferenceStream);
      EXPECT_TRUE(copy->Facts().isAppendedTo);
      // The newest one leads the list of the freed.
      EXPECT_EQ(freed.empty() ? 0 : freed.back(), static_cast<int32_t>(copy->Facts().firstFree));
      for (int32_t const number : freed) EXPECT_TRUE(IsNull(copy->FindByNumber(number)));
      // The numbers of drafts do not count.
      int32_t highest = freed.empty() ? 0 : *std::max_element(freed.begin(), freed.end());
      // The size is one more than the highest number in use or freed. Freed numbers count, as they
      // still have an entry in the references.
      for (QorObj const object : copy->IndirectObjects()) highest = std::max(highest, GetNumber(object));
      // Searches from the end of the old bytes, so that a size told there cannot satisfy the
      // check.
      EXPECT_NE(std::string::npos, after.find("/Size " + std::to_string(highest + 1), before.size()));
    }
    EXPECT_EQ(2u, freed.size());
  }
}

// Where the last numbers are free, as they become in a file whose objects keep theirs.
TEST(Writer, ChangesMakeNoFileSmaller) {
  WriteSettings settings;
  // With revision 4 the key of each object depends on its number, so objects keep their numbers
  // when the file is written again with the same encryption.
  settings.encryption = NewEncryption(4);
  std::unique_ptr<File> const old = NewFile();
  WriteWhole(*OpenPdf(MakePdf({"<</Type/Catalog/Old[2 0 R 3 0 R 4 0 R]>>", "(2)", "(3)", "(4)"})), *old, settings);
  std::unique_ptr<ObjectStore> const store = Reopen(*old);
  // Leaves objects 2 to 4 without any reference to them, so the next file has free numbers at its
  // end.
  RemoveEntry(store->Catalog(), MakeAtom("Old"));
  std::unique_ptr<File> file = NewFile();
  File& target = *file;
  settings.encryption = store->FileEncryption();
  SavedFile saved = WriteWhole(*store, target, settings);
  store->MoveTo(std::move(file), std::move(saved));
  // Reads the number behind the last "/Size ", which is six characters long. After an append that
  // is the one of the new part.
  auto const size = [&target] {
    std::string const bytes = BytesOf(target);
    return std::atoi(bytes.c_str() + bytes.rfind("/Size ") + 6);
  };
  int const before = size();
  PutEntry(store->Catalog(), MakeAtom("New"), NewInteger({}, 1));
  store->ContinueAfterAppend(WriteChanges(*store, target, {}));
  EXPECT_LE(before, size());
}

// Some files refer to objects that they lack.
TEST(Writer, NewObjectsTakeNoPlaceOfMissingOnes) {
  // Stands in the file until the references to missing objects replace it. It has 23 characters,
  // three times seven digits and two spaces, like four references of five characters with three
  // spaces. So all offsets in the file stay right.
  std::string const list = "1111111 2222222 3333333";
  struct Case {
    char const* name;
    int revision;
    bool isWhole, isReadFirst;
    char const* missing;
  } const cases[] = {{"whole", 0, true, false, "7 0 R 5 0 R 4 0 R 6 0 R"},
                     {"whole, with keys for each number", 4, true, false, "7 0 R 5 0 R 8 0 R 6 0 R"},
                     {"appended", 0, false, true, "7 0 R 5 0 R 4 0 R 6 0 R"},
                     {"appended, and nobody has read it", 0, false, false, "4 0 R 4 0 R 4 0 R 4 0 R"}};
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    std::unique_ptr<File> file = NewFile();
    WriteSettings settings;
    if (c.revision) settings.encryption = NewEncryption(c.revision);
    WriteWhole(*OpenPdf(MakePdf({"<</Pages 2 0 R/Old 3 0 R>>", "<</Kids[]>>", "[" + list + "]"})), *file, settings);
    std::string bytes = BytesOf(*file);
    file = FileOf(bytes.replace(bytes.find(list), list.size(), c.missing));
    File& target = *file;
    std::unique_ptr<ObjectStore> const store = ObjectStore::Open(target, Damage::Refuse);
    ASSERT_TRUE(store->Unlock("user"));

    QorObj const added = NewArray(store->Handle(), Indirect::Yes);
    // Together with the array these are ten new objects. Counted on from the three of a plain file
    // they would take the numbers 4 to 13, and the references that should lead to nothing would
    // lead to them.
    for (int i = 0; i < 9; i++) PutItem(added, i, NewString(store->Handle(), std::to_string(i), Indirect::Yes));
    PutEntry(store->Catalog(), MakeAtom("New"), added);
    auto const expect = [](ObjectStore& found) {
      EXPECT_EQ(4, CountItems(GetEntry(found.Catalog(), MakeAtom("Old"))));
      for (int i = 0; i < 4; i++) EXPECT_TRUE(IsNull(GetItem(GetEntry(found.Catalog(), MakeAtom("Old")), i))) << i;
      for (int i = 0; i < 9; i++) {
        EXPECT_EQ(std::to_string(i), GetString(GetItem(GetEntry(found.Catalog(), MakeAtom("New")), i)));
      }
    };
    // Reading first makes the store meet the missing numbers before it writes. In the other cases
    // the writer has to find them on its own.
    if (c.isReadFirst) expect(*store);
    if (c.isWhole) {
      std::unique_ptr<File> const copy = NewFile();
      settings.encryption = store->FileEncryption();
      WriteWhole(*store, *copy, settings);
      expect(*Reopen(*copy));
    } else {
      store->ContinueAfterAppend(WriteChanges(*store, target, {}));
      expect(*Reopen(target));
    }
    expect(*store);
  }
}

// Keys depend on the generation, too.
TEST(Writer, NewObjectsHaveNoNumbersThatOthersRefuse) {
  std::string bytes = MakePdf({"<</Type/Catalog/Last 8388605 0 R>>"});
  size_t const object = bytes.size(), before = bytes.find("xref");
  bytes += "8388605 0 obj(last)endobj\n";
  // Both offsets are taken before the text they belong to is added: the object's place for its
  // entry, and the start of the references for startxref.
  std::string const place = std::to_string(object), start = std::to_string(bytes.size());
  // Appends references with a single entry by hand, whose Prev leads to the first table. An offset
  // in a table has ten digits, so 250 would become 0000000250.
  bytes += "xref\n8388605 1\n" + std::string(10 - place.size(), '0') + place +
           " 00000 n \ntrailer<</Size 8388606/Root 1 0 R/Prev " + std::to_string(before) + ">>\nstartxref\n" + start +
           "\n%%EOF\n";
  std::unique_ptr<File> const file = FileOf(bytes);
  std::unique_ptr<ObjectStore> const store = ObjectStore::Open(*file, Damage::Refuse);
  auto const add = [&](char const* key) {
    PutEntry(store->Catalog(), MakeAtom(key), NewString(store->Handle(), key, Indirect::Yes));
  };
  add("A");
  store->ContinueAfterAppend(WriteChanges(*store, *file, {}));
  add("B");
  // The first string could still be appended after the last number of the file, but there is no
  // room for a second. The caller is told to save the whole file, which numbers the objects anew,
  // as the check below 10 shows.
  EXPECT_FAILS(FullSaveNeeded, WriteChanges(*store, *file, {}));
  std::unique_ptr<File> const whole = NewFile();
  EXPECT_GT(10u, WriteWhole(*store, *whole, {}).objects.back().number);
  EXPECT_EQ(GraphOf(*store), GraphOf(*Reopen(*whole)));
}

// Nobody could open the file any more.
TEST(Writer, NoPartOfTheEncryptionDictionaryIsEncrypted) {
  std::shared_ptr<Encryption const> const encryption = NewEncryption(6);
  std::string lock = objects::SpellEncryption(3, encryption->Entries());
  // Cuts the dictionary out of the spelled object, without its number and endobj.
  lock = lock.substr(lock.find("<<"), lock.rfind("endobj") - lock.find("<<"));
  // The first offset is behind "/CF". Eight characters further, behind "<</StdCF", the inner
  // dictionary begins. It ends two characters before "/StmF", as those two close the outer one.
  // Objects 4 and 5 then take the place of both, so the encryption is spread over three objects.
  size_t const filters = lock.find("/CF") + 3, filter = filters + 8, end = lock.find("/StmF");
  std::string const own = lock.substr(filter, end - 2 - filter);
  lock.replace(filters, end - filters, " 4 0 R");
  std::string const bytes = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[6 0 R]>>", lock,
                                     "<</StdCF 5 0 R>>", own, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"},
                                    "/Root 1 0 R/Encrypt 3 0 R/ID[<30313233343536373839616263646566><>]");
  std::unique_ptr<ObjectStore> const store = OpenPdf(bytes, Damage::Refuse);
  ASSERT_TRUE(store->Unlock("user"));
  for (bool const isLinearized : {false, true}) {
    std::unique_ptr<File> const file = NewFile();
    WriteSettings settings;
    settings.encryption = store->FileEncryption();
    // An object stream is encrypted as a whole, so nothing that is needed to find the key may end
    // up in one.
    settings.objectStreams = true;
    settings.isLinearized = isLinearized;
    WriteWhole(*store, *file, settings);
    EXPECT_EQ(1, GetInteger(GetEntry(GetEntry(Reopen(*file)->Catalog(), Names::Pages), Names::Count)));
  }
}

TEST(Writer, EncryptedObjectsKeepTheirGeneration) {
  std::shared_ptr<Encryption const> const encryption = NewEncryption(4);
  std::string secret, lock = objects::SpellEncryption(4, encryption->Entries());
  // The key is made for number 3 and generation 1. With any other pair, neither the string nor the
  // stream data could be decrypted.
  SpellString(encryption->EncryptString("secret", 3, 1), true, secret);
  std::string const data = encryption->Encrypt(CryptMethod::Aes128, "data", 3, 1);
  lock = lock.substr(lock.find("<<"), lock.rfind("endobj") - lock.find("<<"));
  std::string bytes = MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/Old 3 1 R>>", "<</Kids[]>>",
       "<</Secret" + secret + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream", lock},
      "/Root 1 0 R/Encrypt 4 0 R/ID[<30313233343536373839616263646566><>]");
  // Both replacements keep the length, so the offsets stay right. Entries of the table have twenty
  // bytes, so 70 bytes behind its start the search is past the generation of object 2, and the
  // next match is that of object 3.
  bytes.replace(bytes.find("3 0 obj"), 7, "3 1 obj");
  bytes.replace(bytes.find("00000 n", bytes.find("xref") + 70), 7, "00001 n");

  std::unique_ptr<File> const file = FileOf(bytes);
  std::unique_ptr<ObjectStore> const store = ObjectStore::Open(*file, Damage::Refuse);
  ASSERT_TRUE(store->Unlock("user"));
  auto const expect = [](ObjectStore& found) {
    QorObj const old = GetEntry(found.Catalog(), MakeAtom("Old"));
    EXPECT_EQ("secret", GetString(GetEntry(old, MakeAtom("Secret"))));
    EXPECT_EQ("data", ReadAll(*OpenStream(old, StreamMode::Decoded)));
  };
  expect(*store);
  // Goes on with the same encryption, changes to another revision and drops it. Each time the old
  // content must first be decrypted with the generation it was written with.
  for (auto const& next : {store->FileEncryption(), NewEncryption(6), std::shared_ptr<Encryption const>()}) {
    std::unique_ptr<File> const copy = NewFile();
    WriteSettings settings;
    settings.encryption = next;
    WriteWhole(*store, *copy, settings);
    expect(*Reopen(*copy));
  }
  // Has object 3 itself written again, so the appended object must be encrypted for the number and
  // generation that its reference tells.
  PutEntry(GetEntry(store->Catalog(), MakeAtom("Old")), MakeAtom("New"), NewString({}, "new"));
  store->ContinueAfterAppend(WriteChanges(*store, *file, {}));
  expect(*store);
  expect(*Reopen(*file));
}

// ---- Progress -------------------------------------------------------------------------------------------------------

TEST(Writer, TellsItsProgressAndCanBeStopped) {
  // The second object is filled in below, once the numbers of all kids are known.
  std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", ""};
  std::string kids;
  // The objects 3 to 59 are 57 streams, 5.7 million bytes together, each with a character of its
  // own.
  for (int i = 3; i < 60; i++) {
    objects.push_back("<</Length 100000>>stream\n" + std::string(100000, static_cast<char>('0' + i)) + "\nendstream");
    kids += std::to_string(i) + " 0 R ";
  }
  objects[1] = "[" + kids + "]";
  std::unique_ptr<ObjectStore> const store = OpenPdf(MakePdf(objects));
  std::vector<double> shares;
  WriteSettings settings;
  settings.progress = [&](double share) { shares.push_back(share); };
  WriteWhole(*store, *NewFile(), settings);
  // The caller hears of the progress many times, from exactly 0 to exactly 1, and the share never
  // goes back.
  EXPECT_LT(20u, shares.size());
  EXPECT_TRUE(std::is_sorted(shares.begin(), shares.end()));
  EXPECT_EQ(0, shares.front());
  EXPECT_EQ(1, shares.back());
  settings.progress = [](double share) {
    // A failure in the callback ends the writing and reaches the caller of WriteWhole. The store
    // must come out of it unchanged.
    if (share > 0.5) Fail(EngineError::Cancelled);
  };
  EXPECT_FAILS(Cancelled, WriteWhole(*store, *NewFile(), settings));
  EXPECT_FALSE(store->IsChanged());
}

}  // namespace
