// What the system refuses for a moment: files that cannot be read, as on a network, and memory. What is asked then
// fails, and leaves documents as they were.
#include <sys/resource.h>

#include "engine/api/quillery.h"
#include "engine/base/folder.h"
#include "engine/base/mapping.h"
#include "engine/base/text.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/flattening/flattening.h"
#include "engine/fonts/character_map.h"
#include "engine/optimizer/optimizer.h"
#include "engine/render/inks.h"
#include "engine/render/page_drawing.h"
#include "engine/standards/standards.h"
#include "engine/words/words.h"
#include "tests/engine/document_support.h"
#include "tests/failing_memory.h"

namespace {

// Counts down with each read. The read that finds 0 here fails and takes it to -1, so the reads
// after it succeed again and a run has one failure at most. With 2, two reads go through and the
// third fails.
int readsLeft = -1;  // until one fails; below 0: none does

// Copies the table of the in-memory file system and swaps only its read function. That must be a
// plain function pointer, so the lambda can capture nothing and the countdown has to be a global.
// The record is static, so the pointer stays valid for every file made with it.
CoreFileSystem const* FailingFiles() {
  static CoreFileSystem const record = [] {
    CoreFileSystem copy = *MemoryFileSystem();
    copy.read = [](void* buffer, uint64_t itemSize, uint64_t itemCount, void* file) -> uint64_t {
      // A failed read reports 0 items and leaves the buffer untouched.
      return readsLeft-- == 0 ? 0 : MemoryFileSystem()->read(buffer, itemSize, itemCount, file);
    };
    return copy;
  }();
  return &record;
}

// Length counts the data alone, not the line break added before endstream.
std::string Stream(std::string const& entries, std::string const& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

// A page with something of everything, and so many bytes between its objects.
std::string FileWithAll(size_t distance) {
  std::string const form = "/Subtype/Form/BBox[0 0 50 50]", font = BytesOnDisk(RESOURCES_DIR "/Font/PlainSymbols.ttf");
  // References go by position: the first string is object 1, the second object 2, up to the
  // Helvetica font at 23. A string put in or taken out in the middle means renumbering the
  // references to all that follow it. Object 16 serves twice, as ToUnicode map of two fonts and as
  // encoding of the composite one; by it the codes 41 and 42 read as X and Y.
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R/PageLabels<</Nums[0<</S/r>>]>>"
      "/StructTreeRoot<</K<</S/Figure/Pg 3 0 R/K<</Type/MCR/Stm 12 0 R/MCID 0>>>>>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 50 50]/Contents[4 0 R 5 0 R]/Resources 6 0 R/Annots[21 0 R]>>",
      Stream("",
             "/Spot cs 1 scn 0 0 10 10 re f /Pattern cs /Tiles scn 10 0 10 10 re f q 9 0 0 9 20 0 cm /Image "
             "Do Q /State gs /Form Do"),
      Stream("",
             "BT /Embedded 9 Tf 0 30 Td <4142> Tj /Drawn 9 Tf (a) Tj /Wide 9 Tf <00010002> Tj /Named 9 Tf (M) Tj ET "
             "/Shading sh"),
      "<</ColorSpace 7 0 R/Pattern<</Tiles 9 0 R>>/XObject<</Image 10 0 R/Form 12 0 R>>/ExtGState<</State 13 0 R>>"
      "/Font<</Embedded 14 0 R/Drawn 17 0 R/Wide 19 0 R/Named 23 0 R>>/Shading<</Shading 22 0 R>>>>",
      "<</Spot[/Separation/Gold/DeviceRGB 8 0 R]>>",
      "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 .5 0]>>",
      Stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 4 4]/XStep 4/YStep 4/Resources<<>>", "0 0 2 2 re f"),
      Stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/SMask 11 0 R", "abc"),
      Stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "a"),
      Stream(form, "1 0 0 rg 30 30 9 9 re f"),
      "<</ca .5/SMask<</S/Alpha/G 12 0 R>>>>",
      "<</Type/Font/Subtype/TrueType/BaseFont/A/FirstChar 65/Widths[500 500]/FontDescriptor 15 0 R/ToUnicode 16 0 R>>",
      "<</Type/FontDescriptor/Flags 4/FontFile2 20 0 R>>",
      Stream("", "1 begincodespacerange <00> <FF> endcodespacerange 2 beginbfchar <41> <0058> <42> <0059> endbfchar"),
      "<</Type/Font/Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 1 1]/FirstChar 97/Widths[500]"
      "/Encoding<</Differences[97/a]>>/CharProcs<</a 18 0 R>>/Resources<<>>>>",
      Stream("", "500 0 d0 0 0 400 400 re f"),
      "<</Type/Font/Subtype/Type0/BaseFont/B/Encoding 16 0 R/ToUnicode 16 0 R/DescendantFonts[<</Subtype/CIDFontType2"
      "/BaseFont/B/CIDSystemInfo<</Registry(A)/Ordering(B)/Supplement 0>>>>]>>",
      Stream("", font),
      "<</Type/Annot/Subtype/Stamp/Rect[0 0 9 9]/AP<</N 12 0 R>>>>",
      "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 1 1]/Function 8 0 R>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"};
  // The padding is a PDF comment, which parsers skip, so distance changes where objects lie in the
  // file but not what they say.
  for (std::string& object : objects) object += "\n%" + std::string(distance, ' ');
  return MakePdf(objects, "/Root 1 0 R/Info<</Title(All)>>");
}

// A document on a file whose reads can be made to fail. Opening happens in the constructor, so a
// countdown started afterwards hits only what is asked of the document later. The document is
// given the address of file_, so the two have to stay together.
class Opened {
 public:
  explicit Opened(std::string const& bytes)
      : file_{std::make_unique<File>(FailingFiles(), nullptr, FileOpenMode::Create)} {
    file_.file->Write(0, bytes.data(), bytes.size());
    DocumentFile source;
    source.callers = &file_;
    document_ = &Document::Open(source, Damage::Repair);
  }
  // The document goes first, in the destructor's body; file_ is destroyed only after that, so it
  // is still there while the document is released.
  ~Opened() { document_->Release(); }
  Document& operator*() const { return *document_; }

 private:
  CoreFileBody file_;
  Document* document_;
};

// A space follows each word, the last one too. A page without words gives an empty string.
std::string WordsOf(Document& document, QorObj page) {
  std::string text;
  PageWords const found = FindWords(document, page, {});
  for (Word const& word : found.words) text += Utf16ToUtf8(found.TextOf(word)) + ' ';
  return text;
}

// Draws at one pixel per unit, so that the page's 50 by 50 MediaBox just fills the bitmap, in rows
// of 150 bytes.
std::string PixelsOf(Document& document, QorObj page) {
  constexpr int kSide = 50;
  PageDrawing drawing;
  drawing.flags = DrawFlags::ClearToPaper;
  // Turns the page upside down, as its y grows upwards: y = 50 goes to 0 and y = 0 to 50.
  drawing.matrix = {1, 0, 0, -1, 0, kSide};
  drawing.bitmap = {PageBitmap::Rgb, kSide, kSide, kSide * 3, nullptr, {}};
  // The drawing writes straight into this string of 7500 bytes, so it must not be resized or go
  // away before the page is drawn.
  std::string pixels(kSide * kSide * 3, '\0');
  drawing.bitmap.pixels = reinterpret_cast<uint8_t*>(pixels.data());
  DrawPage(document, page, drawing);
  return pixels;
}

// Tells only the type of each element, in order, not what it holds.
std::string ElementsOf(Document& document, QorObj page) {
  Ref<ElementList> const content = document.Part<LiveContent>().OfPage(page);
  std::string kinds;
  for (Ref<Element> const& element : content->elements) kinds += std::to_string(int(element->Type())) + ' ';
  return kinds;
}

std::string InksOfPage(Document& document, QorObj page) {
  std::string names;
  for (Ink const& ink : InksOf(document, page)) names += std::string(AtomText(ink.name)) + ' ';
  return names;
}

// Takes the answer of an undisturbed document first. Then it lets read 0 fail, read 1, and so on,
// with a newly opened document each time, until a run ends before its failing read is reached. An
// answer must either be the whole one or end in FileNotReadable.
TEST(Failures, OfReadingAreNoDamageAndChangeNothing) {
  std::string const bytes = FileWithAll(size_t{1} << 17);  // so that each object is read by itself
  struct {
    char const* what;
    std::string (*ask)(Document& document, QorObj page);
  } const kCases[] = {{"words", &WordsOf}, {"pixels", &PixelsOf}, {"elements", &ElementsOf}, {"inks", &InksOfPage}};
  for (auto const& row : kCases) {
    // Looking up the page is part of the question, so its reads can fail as well.
    auto const ask = [&](Document& document) { return row.ask(document, document.Part<Pages>().At(0)); };
    std::string const expected = ask(*Opened(bytes));
    // An empty answer would equal another empty one and prove nothing.
    ASSERT_FALSE(expected.empty());
    int failures = 0;
    // If a question takes 12 reads, runs 0 to 11 each have a failure. Run 12 ends with readsLeft
    // at 0, which ends the loop with failures at 13.
    for (bool hasFailed = true; hasFailed; failures++) {
      SCOPED_TRACE(std::string(row.what) + ", read " + std::to_string(failures));
      Opened const document(bytes);
      // Set only once the document is open, so that the reads of opening it are not counted.
      readsLeft = failures;
      std::string answer;
      EngineError const status = StatusOf([&] { answer = ask(*document); });
      // Must be looked at before the reset in the next line, which makes the count negative in any
      // case.
      hasFailed = readsLeft < 0;
      readsLeft = -1;
      if (status == EngineError::None) {
        EXPECT_TRUE(answer == expected);
      } else {
        EXPECT_EQ(status, EngineError::FileNotReadable);
      }
      // The same document is asked again, now with all reads working.
      EXPECT_TRUE(ask(*document) == expected);  // and nothing wrong is remembered
      // Stops the loop should the failures never run out.
      ASSERT_LT(failures, 1000);
    }
    // The last run has no failure, so 6 here means that at least five reads were made to fail.
    EXPECT_GT(failures, 5);
  }
}

// With no file descriptors to be had, opening fails although the files exist. That must be
// reported as an error, not taken for a missing folder, font or character map.
TEST(Failures, OfOpeningFilesDoNotMeanThatThereAreNone) {
  struct {
    char const* what;
    std::function<bool()> isThere;
  } const kCases[] = {
      {"folder", [] { return !PathsIn(RESOURCES_DIR).empty(); }},
      {"font", [] { return bool(KeptBytes::OfFile(RESOURCES_DIR "/Font/PlainSymbols.ttf").owner); }},
      {"character map", [] { return CharacterMap::Named("ETenms-B5-V")->CidOf(0x20) != 0; }},
  };
  for (auto const& row : kCases) {
    SCOPED_TRACE(row.what);
    rlimit limit;
    ASSERT_FALSE(getrlimit(RLIMIT_NOFILE, &limit));
    // Only the soft limit goes to 0. The hard one stays, as a process without privileges could not
    // raise it again.
    rlimit const none{0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    // What isThere answers is dropped; only the error counts here.
    EngineError const status = StatusOf([&] { row.isThere(); });
    // Put back before anything is expected, since the second question needs to open files.
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_EQ(EngineError::FileNotReadable, status);
    // The failure must not have been kept as the answer.
    EXPECT_TRUE(row.isThere());
  }
}

// ---- Memory ---------------------------------------------------------------------------------------------------------

std::string GraphOf(CoreDoc doc) {
  Document& document = Document::Of(doc);
  document.Settle(Purpose::Reading);
  for (int32_t i = 0; i < document.Part<Pages>().Count(); i++) {  // their entries in the same order
    QorObj const page = document.Part<Pages>().At(i);
    // Sorted by key, so pages that got the same entries in a different order give the same text.
    // This rewrites the pages of the document it describes.
    std::map<Atom, QorObj> entries;
    // Collected first and changed afterwards, so that the dictionary is not altered while it is
    // being walked.
    EnumerateEntries(page, [&](QorObj key, QorObj value) { return entries.emplace(GetName(key), value).second; });
    for (auto const& [key, value] : entries) {
      RemoveEntry(page, key);
      PutEntry(page, key, value);
    }
  }
  return GraphOf(document.Store());
}

std::string LooksOf(CoreDoc doc) {
  Document& document = Document::Of(doc);
  QorObj const page = document.Part<Pages>().At(0);
  return WordsOf(document, page) + PixelsOf(document, page);
}

// Each does its work, and answers how to tell afterwards what it has made.
using Result = std::function<std::string()>;
// Only run is exposed to failing memory; its Result is called later, when memory is back. Several
// Results refer to the document, which must therefore outlive them.
struct {
  char const* name;
  Result (*run)(CoreDoc doc);
} const kServices[] = {
    {"draw and find words", [](CoreDoc doc) -> Result { return [looks = LooksOf(doc)] { return looks; }; }},
    {"insert pages",
     [](CoreDoc doc) -> Result {
       // The document is its own source here.
       RARuziv::InsertPages(doc, -1, doc, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
       return [doc] { return GraphOf(doc); };
     }},
    {"replace pages",
     [](CoreDoc doc) -> Result {
       // Static, so it is opened in the first run, which is the one without failures. Later runs
       // spend no failing memory on it.
       static TestDocument const source(FileWithAll(0));
       RARuziv::ReplacePages(doc, 0, source, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
       return [doc] { return GraphOf(doc); };
     }},
    {"delete pages",
     [](CoreDoc doc) -> Result {
       RARuziv::DeletePages(doc, 0, 0, nullptr, nullptr);
       return [doc] { return GraphOf(doc); };
     }},
    {"attach a file",
     [](CoreDoc doc) -> Result {
       std::unique_ptr<File> file = FileOf("attached");
       CoreFileBody opened{std::move(file), 0, "name.txt"};
       CoreAttachment const made =
           RARuziv::CreateAttachment(RARuziv::GetObjectStore(doc), &opened, nullptr, 0, {}, nullptr, nullptr, nullptr);
       // Reads the data back out of the document by way of EF and F, so the stored bytes are
       // compared and not the attachment's dictionary.
       return [made] {
         QorObj const data = Qor::GetByKey(Qor::GetByKey(RARuziv::GetAttachmentObject(made), "EF"), "F");
         return ReadAll(*OpenStream(data, StreamMode::Decoded));
       };
     }},
    {"print",
     [](CoreDoc doc) -> Result {
       // Shared, as the Result needs the text after run has returned, while the stream writes to
       // it through a bare pointer.
       auto const program = std::make_shared<std::string>();
       CorePrintRecord const options;
       CorePrintJobRecord job;
       job.options = &options;
       job.emitToFile = 1;
       job.stream = BrioSupport::OpenWriterStream(
           [](void const* bytes, uint32_t count, void* program) {
             static_cast<std::string*>(program)->append(static_cast<char const*>(bytes), count);
             return count;
           },
           nullptr, program.get());
       // The error is held back until the stream is closed, then passed on.
       EngineError const status = StatusOf([&] { Quillery::PrintDocument(doc, &job); });
       BrioSupport::CloseStream(job.stream);
       if (status != EngineError::None) Fail(status);
       // What comes before the end of the header comments is left out of the comparison. Without
       // that marker substr would throw.
       return [program] { return program->substr(program->find("%%EndComments")); };
     }},
    {"flatten",
     [](CoreDoc doc) -> Result {
       Document& document = Document::Of(doc);
       FlattenTransparency(document, {document.Part<Pages>().At(0)}, {});
       return [doc] { return GraphOf(doc); };
     }},
    {"optimize",
     [](CoreDoc doc) -> Result {
       // Compared by how the first page looks and reads when the written file is opened again, not
       // byte by byte.
       std::shared_ptr<File> const file = Optimize(Document::Of(doc), {}, [](double) {});
       return [file] { return LooksOf(TestDocument(BytesOf(*file))); };
     }},
    {"archive",
     [](CoreDoc doc) -> Result {
       std::optional<CoreDoc> const clone = ConvertToStandard(Document::Of(doc), {Standard::A2}, {});
       // A refusal is a result too, and has to be the same in each run.
       if (!clone) return [] { return "it cannot comply"; };
       auto const opened = std::make_shared<TestDocument>(*clone);
       return [opened] { return LooksOf(*opened); };
     }},
};

// Each service either finishes with its usual result or reports MemoryLimit. After an error the
// document must have its old graph, and the same service must then succeed on it.
TEST(Failures, OfMemoryLeaveDocumentsAsTheyWere) {
  std::string const bytes = FileWithAll(0);
  ThrowErrors const errors;
  for (auto const& service : kServices) {
    // The temporary document lives until the whole initializer is evaluated, so the Result can
    // still use it.
    std::string const made = service.run(TestDocument(bytes))(), before = GraphOf(TestDocument(bytes));
    for (FailingMemory memory; memory.Next();) {
      SCOPED_TRACE(std::string(service.name) + ", " + memory.Name());
      TestDocument const document(bytes);
      Result result;
      // The Result is only made while memory fails, and asked outside.
      EngineError const status = StatusOf([&] { result = memory.During([&] { return service.run(document); }); });
      if (status == EngineError::None) {
        EXPECT_TRUE(made == result());
        continue;
      }
      EXPECT_EQ(EngineError::MemoryLimit, status);
      // Compared before the service runs again, as that changes the document.
      EXPECT_EQ(before, GraphOf(document));
      EXPECT_TRUE(made == service.run(document)());
    }
  }
}

// Pages come from another document, with their share of its structure and its bookmark. A failure
// at any point must leave the target with its single page.
TEST(Failures, OfMemoryLetNoPageInHalfway) {
  // The first of the pages lies amid a paragraph, whose rest comes along. A bookmark leads there.
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R/Outlines 9 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/StructTreeRoot/K[7 0 R 8 0 R]>>",
      "<</S/P/P 6 0 R/K[<</Type/MCR/Pg 3 0 R/MCID 0>><</Type/MCR/Pg 5 0 R/MCID 0>>]>>",
      "<</S/Figure/P 6 0 R/Pg 4 0 R/K 0>>",
      "<</First 10 0 R/Last 10 0 R/Count 1>>",
      "<</Title(A)/Parent 9 0 R/A<</S/GoTo/D[4 0 R/Fit]>>>>",
  }));
  auto const insert = [&](CoreDoc doc) {
    RARuziv::InsertPages(doc, 0, source, 1, 2, InsertFlags::WithBookmarks, nullptr, nullptr, nullptr, nullptr);
  };
  std::string const bytes = FileWithAll(0);
  TestDocument const expected(bytes);
  insert(expected);
  ThrowErrors const errors;
  for (FailingMemory memory(FailingMemory::kEachCall); memory.Next();) {
    SCOPED_TRACE(memory.Name());
    TestDocument const document(bytes);
    EngineError const status = StatusOf([&] { memory.During([&] { insert(document); }); });
    if (status != EngineError::None) {
      EXPECT_EQ(EngineError::MemoryLimit, status);
      EXPECT_EQ(1, RARuziv::CountPages(document));
      // The second try works on the document that the failure left behind, so remains of the first
      // would show in the graph.
      insert(document);
    }
    EXPECT_TRUE(GraphOf(expected) == GraphOf(document));
  }
}

// Their labels and the links that name them by their numbers, too.
TEST(Failures, OfMemoryLeavePagesInTheirPlaces) {
  // The pages are labelled i, cover and 1, and the first links to the numbers 1 and 2. Deleting
  // page 1, for example, moves the last page from 2 to 1, which concerns both its label and its
  // link.
  std::string const bytes = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/PageLabels<</Nums[0<</S/r>>1<</P(cover)>>2<</S/D>>]>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/Dest[1/Fit]>> <</Subtype/Link/Dest[2/Fit]>>]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
  });
  struct {
    char const* name;
    std::function<void(CoreDoc)> change;
  } const cases[] = {
      {"move", [](CoreDoc doc) { RARuziv::MovePage(doc, PagePosition::BeforeFirst, 1); }},
      {"delete", [](CoreDoc doc) { RARuziv::DeletePages(doc, 1, 1, nullptr, nullptr); }},
      {"copy",
       [](CoreDoc doc) {
         RARuziv::InsertPages(doc, 0, doc, 0, 2, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
       }},
  };
  ThrowErrors const errors;
  for (auto const& test : cases) {
    // One document takes the change undisturbed and one stays as it is; they give the only two
    // graphs allowed after a failure and after success.
    TestDocument const expected(bytes), untouched(bytes);
    test.change(expected);
    std::string const before = GraphOf(untouched), after = GraphOf(expected);
    for (FailingMemory memory(FailingMemory::kEachCall); memory.Next();) {
      SCOPED_TRACE(std::string(test.name) + ", " + memory.Name());
      TestDocument const document(bytes);
      // Any error counts here, whatever its kind. The change is then made again, so both ways must
      // end in the same graph.
      if (StatusOf([&] { memory.During([&] { test.change(document); }); }) != EngineError::None) {
        EXPECT_EQ(before, GraphOf(document));
        test.change(document);
      }
      EXPECT_EQ(after, GraphOf(document));
    }
  }
}

}  // namespace
