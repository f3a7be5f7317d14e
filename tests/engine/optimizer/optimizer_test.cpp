// Optimized copies: what is in them, and what becomes of their target.
#include "engine/optimizer/optimizer.h"

#include "engine/api/kx_extras.h"
#include "engine/base/names.h"
#include "engine/codecs/filters.h"
#include "engine/document/pages.h"
#include "engine/fonts/font.h"
#include "engine/fonts/system_font.h"
#include "engine/images/remade_image.h"
#include "engine/words/words.h"
#include "tests/engine/corpus.h"
#include "tests/engine/image_support.h"
#include "tests/engine/save_support.h"

namespace {

std::string Optimized(std::string const& pdf, OptimizerSettings const& settings = {}) {
  TestDocument const opened(pdf);
  double reached = 0;
  std::string bytes = BytesOf(*Optimize(Document::Of(opened.doc), settings, [&](double share) { reached = share; }));
  EXPECT_DOUBLE_EQ(reached, 1);
  return bytes;
}

// Objects 1 to 4.
std::vector<std::string> PageWith(std::string const& entries, std::string const& inCatalog,
                                  std::string const& content) {
  return {"<</Type/Catalog/Pages 2 0 R" + inCatalog + ">>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
          "<</Type/Page/Parent 2 0 R/Contents 4 0 R" + entries + ">>", Stream(content)};
}

TEST(Optimizer, KeepsWhatIsUsedOnceAndDropsTheRest) {
  std::string const padding(400, ' ');  // that packs well
  std::string const form = "/Subtype/Form/BBox[0 0 9 9]";
  struct {
    char const* what;
    std::string page, catalog, content;
    std::vector<std::string> objects;  // from 5 on
    std::string expected;              // the page's resources, in the order of their objects
  } const cases[] = {
      {"forms that are the same, and one that is not",
       "/Resources<</XObject<</A 5 0 R/B 6 0 R/C 7 0 R>>>>",
       "",
       "/A Do /B Do /C Do",
       {Stream("0 0 1 1 re f" + padding, form), Stream("0 0 1 1 re f" + padding, form), Stream("0 0 2 2 re f", form)},
       "A=B C"},
      {"forms with resources of their own that are the same, too",
       "/Resources<</XObject<</A 5 0 R/B 6 0 R>>>>",
       "",
       "/A Do /B Do",
       {Stream("/F Do" + padding, form + "/Resources 7 0 R"), Stream("/F Do" + padding, form + "/Resources 8 0 R"),
        "<</XObject 9 0 R>>", "<</XObject 10 0 R>>", "<</F 11 0 R>>", "<</F 11 0 R>>", Stream("0 0 1 1 re f", form)},
       "A=B"},
      {"layers, which only look the same",
       "/Resources<</Properties<</A 5 0 R/B 6 0 R>>>>",
       "/OCProperties<</OCGs[5 0 R 6 0 R]/D<<>>>>",
       "/OC /A BDC EMC /OC /B BDC EMC",
       {"<</Type/OCG/Name(Layer)>>", "<</Type/OCG/Name(Layer)>>"},
       "A B"},
      {"what nobody names, and what a form without resources names",
       "/Resources<</XObject<</A 5 0 R/B 6 0 R/C 7 0 R>>>>",
       "",
       "/A Do",
       {Stream("/B Do", form), Stream("1 0 0 1 re f", form), Stream("0 0 3 3 re f", form)},
       "A B"},
      {"all of it where the content makes no sense",
       "/Resources<</XObject<</A 5 0 R/B 6 0 R>>>>",
       "",
       "/A Do /B Dq",
       {Stream("1 w", form), Stream("2 w", form)},
       "A B"},
      {"the fonts of form fields",
       "/Resources<</Font 5 0 R>>",
       "/AcroForm<</DR<</Font 5 0 R>>/Fields[]>>",
       "0 0 1 1 re f",
       {"<</Helv 6 0 R>>", "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"},
       "Helv"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    std::vector<std::string> objects = PageWith(test.page, test.catalog, test.content + padding);
    objects.insert(objects.end(), test.objects.begin(), test.objects.end());
    objects.push_back(Stream(std::string(3000, 'x')));  // that nothing leads to
    std::string const pdf = MakePdf(objects), small = Optimized(pdf);
    EXPECT_LT(small.size(), pdf.size() - 3000);
    EXPECT_EQ(small, Optimized(pdf));  // the same copy each time
    TestDocument const result(small);
    QorObj const resources =
        GetEntry(GetItem(GetEntry(GetEntry(Document::Of(result.doc).Store().Catalog(), Names::Pages), Names::Kids), 0),
                 Names::Resources);
    std::string found;
    QorObj last;
    EnumerateEntries(resources, [&](QorObj, QorObj category) {
      return EnumerateEntries(category, [&](QorObj key, QorObj value) {
        if (!found.empty()) found += AreEqual(last, value) ? "=" : " ";
        found += AtomText(GetName(key));
        last = value;
        return true;
      });
    });
    EXPECT_EQ(test.expected, found);
  }
}

// The only picture of the page.
QorObj PictureIn(Document& document) {
  QorObj const page = document.Part<Pages>().At(0);
  return GetEntry(GetEntry(GetEntry(page, Names::Resources), Names::XObject), MakeAtom("P"));
}

TEST(Optimizer, BringsPicturesToTheSizeInWhichTheyAreSeen) {
  auto const photograph = [](uint32_t x, uint32_t y, int i) { return (x * (i + 2) + y + (x * y) % 7) / 4 % 256; };
  auto const drawing = [](uint32_t x, uint32_t y, int) { return x / 40 % 2 && y / 40 % 2 ? 255u : 0u; };
  auto const dots = [](uint32_t x, uint32_t y, int) { return x / 9 % 2 ^ y / 9 % 2; };
  auto const gray = [](uint32_t x, uint32_t y, int) { return x % 8 || y % 6 ? 1u : 0u; };
  auto const hairline = [](uint32_t x, uint32_t, int) { return x == 200 ? 0u : 1u; };
  constexpr uint32_t kSide = 400;
  struct {
    char const* what;
    uint8_t components, bits;
    MadeRows::Sample sample;
    int points, morePoints;  // sides of the two squares that it fills
    uint32_t side;           // afterwards
    char const* filter;
    bool isTiled = false;  // the second square
  } const cases[] = {
      {"a photograph", 3, 8, photograph, 72, 36, 150, "DCTDecode"},
      {"its largest use counts", 3, 8, photograph, 36, 144, kSide, "DCTDecode"},
      {"also in a tile", 3, 8, photograph, 36, 144, kSide, "DCTDecode", true},
      {"a drawing stays without loss", 3, 8, drawing, 72, 72, 150, "FlateDecode"},
      {"gray", 1, 8, photograph, 96, 72, 200, "DCTDecode"},
      {"black and white are worth more", 1, 1, dots, 72, 72, kSide, "CCITTFaxDecode"},
      {"but not all", 1, 1, dots, 36, 36, 150, "CCITTFaxDecode"},
      {"a gray of dots would vanish", 1, 1, gray, 36, 36, kSide, "CCITTFaxDecode"},
      {"and so would a hairline", 1, 1, hairline, 36, 36, kSide, "CCITTFaxDecode"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    PictureShape const shape{kSide, kSide, test.components, test.bits};
    auto const filled = [](int points) {
      return "q " + std::to_string(points) + " 0 0 " + std::to_string(points) + " 0 0 cm /P Do Q ";
    };
    std::vector<std::string> objects =
        PageWith("/Resources<</XObject<</P 5 0 R>>/Pattern<</T 6 0 R>>>>", "",
                 filled(test.points) + (test.isTiled ? "/Pattern cs /T scn 0 0 9 9 re f" : filled(test.morePoints)));
    objects.push_back(Stream(ReadSamples(std::make_unique<MadeRows>(shape, test.sample)),
                             "/Subtype/Image/Width 400/Height 400/BitsPerComponent " + std::to_string(test.bits) +
                                 "/ColorSpace/Device" + (test.components == 3 ? "RGB" : "Gray")));
    objects.push_back(Stream(filled(test.morePoints),
                             "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 200 200]/XStep 200/YStep 200"
                             "/Resources<</XObject<</P 5 0 R>>>>"));
    TestDocument const before(MakePdf(objects)), after(Optimized(MakePdf(objects)));
    QorObj const picture = PictureIn(Document::Of(after.doc));
    Image const image = Image::Of(picture);
    EXPECT_EQ(test.side, image.shape.width);
    EXPECT_EQ(test.side, image.shape.height);
    QorObj const filter = GetEntry(picture, Names::Filter);  // before which Flate may save some more
    EXPECT_EQ(test.filter, AtomText(GetName(IsArray(filter) ? GetItem(filter, CountItems(filter) - 1) : filter)));
    // The middle of the new one shows what the middle of the old one did.
    auto const middle = [](Image const& shown) {
      std::string const samples = ReadSamples(WidenRows(shown));
      return uint8_t(samples[(size_t{shown.shape.width} * (shown.shape.height / 2) + shown.shape.width / 2) *
                             shown.shape.components]);
    };
    EXPECT_NEAR(middle(Image::Of(PictureIn(Document::Of(before.doc)))), middle(image), test.bits == 8 ? 20 : 0);
  }
}

// Others may make out more of their data than is left of a new picture.
TEST(Optimizer, KeepsTheDataOfDamagedPictures) {
  for (int const rows : {400, 200}) {
    std::vector<std::string> objects = PageWith("/Resources<</XObject<</P 5 0 R>>>>", "", "9 0 0 9 0 0 cm /P Do");
    objects.push_back(Stream(std::string(50 * rows, '\x5A'),
                             "/Subtype/Image/Width 400/Height 400/BitsPerComponent 1/ColorSpace/DeviceGray"));
    TestDocument const after(Optimized(MakePdf(objects)));
    std::string const data = ReadAll(*OpenStream(PictureIn(Document::Of(after.doc)), StreamMode::Decoded));
    EXPECT_EQ(rows == 200, data == std::string(50 * rows, '\x5A'));
  }
}

// The same for content that is damaged in its middle.
TEST(Optimizer, KeepsResourcesThatDamagedContentMayUse) {
  std::vector<std::string> objects = PageWith("/Resources<</XObject<</A 5 0 R>>>>", "", "");
  std::string broken = Deflate("1 0 0 1 0 0 cm", 0);
  broken[2] = 0;  // more follows
  objects[3] = Stream(broken.replace(broken.size() - 4, 4, "\7\7\7\7"), "/Filter/FlateDecode");
  objects.push_back(Stream("0 0 1 1 re f", "/Subtype/Form/BBox[0 0 9 9]"));
  TestDocument const after(Optimized(MakePdf(objects)));
  QorObj const page = Document::Of(after.doc).Part<Pages>().At(0);
  EXPECT_TRUE(HasEntry(GetEntry(GetEntry(page, Names::Resources), Names::XObject), MakeAtom("A")));
}

TEST(Optimizer, CutsFontsToWhatIsShownUnlessMoreMayBeTyped) {
  std::string const program(SystemFont::Find("DejaVu Sans")->Program().Bytes());
  for (bool const isForForms : {false, true}) {
    std::vector<std::string> objects =
        PageWith("/Resources<</Font<</F 5 0 R>>>>", isForForms ? "/AcroForm<</Fields[]/DR<</Font<</F 5 0 R>>>>>>" : "",
                 "BT /F 9 Tf (AB) Tj ET");
    objects.push_back(
        "<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSans/Encoding/WinAnsiEncoding/FontDescriptor 6 0 R>>");
    objects.push_back("<</Type/FontDescriptor/FontName/DejaVuSans/Flags 32/FontFile2 7 0 R>>");
    objects.push_back(Stream(program));
    TestDocument const result(Optimized(MakePdf(objects)));
    QorObj const page = Document::Of(result.doc).Part<Pages>().At(0);
    QorObj const dictionary = GetEntry(GetEntry(GetEntry(page, Names::Resources), Names::Font), MakeAtom("F"));
    Ref<Font> const font = Font::Of(dictionary);
    std::string drawn;
    for (char const c : std::string_view("ABC")) {
      FontCode const code{uint8_t(c), uint8_t(c), 1};
      if (Path const* const outline = font->OutlineOf(font->GlyphOf(code)); outline && !outline->IsEmpty()) drawn += c;
    }
    EXPECT_EQ(isForForms ? "ABC" : "AB", drawn);
    EXPECT_EQ(isForForms, AtomText(GetName(GetEntry(dictionary, Names::BaseFont))) == "DejaVuSans");
  }
}

// Some fonts leave it to the names in their program what their codes mean.
TEST(Optimizer, KeepsTheTextOfFontsThatItCuts) {
  std::string program(SystemFont::Find("DejaVu Sans")->Program().Bytes());
  size_t map = 0;
  for (size_t i = program.find("cmap") + 8, end = i + 4; i < end; i++) map = map << 8 | uint8_t(program[i]);
  constexpr char kMac = 1, kUnknown = 9;
  for (int i = 0; i < program[map + 3]; i++) {  // only the map without characters stays
    char& platform = program[map + 5 + 8 * i];
    if (platform != kMac) platform = kUnknown;
  }
  std::vector<std::string> objects = PageWith("/Resources<</Font<</F 5 0 R>>>>", "", "BT /F 9 Tf (\271) Tj ET");
  objects.push_back("<</Type/Font/Subtype/TrueType/BaseFont/Own/FontDescriptor 6 0 R>>");
  objects.push_back("<</Type/FontDescriptor/FontName/Own/Flags 4/FontFile2 7 0 R>>");
  objects.push_back(Stream(program));
  for (std::string const& file : {MakePdf(objects), Optimized(MakePdf(objects))}) {
    TestDocument const opened(file);
    Document& document = Document::Of(opened.doc);
    PageWords const words = FindWords(document, document.Part<Pages>().At(0), {});
    ASSERT_EQ(words.words.size(), 1u);
    EXPECT_EQ(words.TextOf(words.words[0]), u"π");
  }
}

TEST(Optimizer, DropsWhatDoesNotShowOnlyWhenToldSo) {
  struct {
    OptimizerOption option;
    bool hasThumbnail, hasMetadata, isLinearized;
  } const cases[] = {{OptimizerOption::CompressStreams, true, true, false},
                     {OptimizerOption::DropThumbnails, false, true, false},
                     {OptimizerOption::DropMetadata, true, false, false},
                     {OptimizerOption::Linearize, true, true, true}};
  std::vector<std::string> objects =
      PageWith("/Thumb 5 0 R", "/Metadata 6 0 R", "0 0 1 1 re f" + std::string(3000, ' '));
  objects.push_back(Stream("7", "/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"));
  objects.push_back(Stream("<x/>", "/Type/Metadata/Subtype/XML"));
  objects.push_back("<</Title(A title)>>");
  for (auto const& test : cases) {
    SCOPED_TRACE(static_cast<int>(test.option));
    OptimizerSettings settings;
    settings.Set(test.option, true);
    std::string const pdf = MakePdf(objects, "/Root 1 0 R/Info 7 0 R"), small = Optimized(pdf, settings);
    EXPECT_EQ(small, Optimized(pdf, settings));  // the same copy each time
    EXPECT_EQ(test.isLinearized, small.find("/Linearized") != std::string::npos);
    TestDocument const result(small);
    Document& document = Document::Of(result.doc);
    EXPECT_EQ(test.hasThumbnail, HasEntry(document.Part<Pages>().At(0), Names::Thumb));
    EXPECT_EQ(test.hasMetadata, HasEntry(document.Store().Catalog(), Names::Metadata));
    EXPECT_EQ(test.hasMetadata, HasEntry(document.Store().Trailer(), Names::Info));
  }
}

// Whoever joins files, or places pictures and pages in others, leaves there who made them.
TEST(Optimizer, DropsWhoMadeThePartsWithTheMetadata) {
  std::string const image = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Filter/DCTDecode";
  std::string const profile = "\xFF\xE2" + std::string(
                                               "\0\x0E"
                                               "ICC_PROFILE\1",
                                               14),
                    data = "\xFF\xDA the very data";
  std::string const notes = "\xFF\xE1" +
                            std::string(
                                "\0\x0C"
                                "Exif Jane",
                                11) +
                            "x\xFF\xFE" + std::string("\0\6Jane", 6);
  std::vector<std::string> objects = PageWith(
      "/PieceInfo<</Own<</LastModified(D:2026 Jane)/Private(Jane)>>>>/Resources<</XObject<</F 5 0 R/I 6 0 R>>>>",
      "/StructTreeRoot<</K<</S/Document/Info<</Author(Jane)/CreationDate(D:2026)>>>>>>", "/F Do /I Do");
  objects.push_back(Stream("0 0 1 1 re f",
                           "/Subtype/Form/BBox[0 0 9 9]/PTEX.FileName(/home/Jane/a.pdf)"
                           "/PTEX.InfoDict 7 0 R"));
  objects.push_back(Stream("\xFF\xD8" + notes + profile + data, image));
  objects.push_back("<</Title(By Jane)/Producer(Press)>>");
  OptimizerSettings settings;
  for (OptimizerOption const option : {OptimizerOption::ObjectStreams, OptimizerOption::CompressStreams}) {
    settings.Set(option, false);
  }
  std::string const pdf = MakePdf(objects);
  EXPECT_NE(Optimized(pdf, settings).find("Jane"), std::string::npos);
  settings.Set(OptimizerOption::DropMetadata, true);
  std::string const small = Optimized(pdf, settings);
  for (char const* secret : {"Jane", "D:2026", "Press"}) EXPECT_EQ(small.find(secret), std::string::npos) << secret;
  EXPECT_NE(small.find("\xFF\xD8" + profile + data), std::string::npos);
}

TEST(Optimizer, KeepsPicturesPackedThatLoseTheirNotes) {
  std::string const jpeg = "\xFF\xD8\xFF\xFE" + std::string("\0\6Jane", 6) + "\xFF\xDA" + std::string(9000, 'x');
  std::vector<std::string> objects = PageWith("/Resources<</XObject<</P 5 0 R>>>>", "", "/P Do");
  objects.push_back(Stream(Deflate(jpeg),
                           "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"
                           "/Filter[/FlateDecode/DCTDecode]"));
  OptimizerSettings settings;
  settings.Set(OptimizerOption::DropMetadata, true);
  std::string const pdf = MakePdf(objects), small = Optimized(pdf, settings);
  EXPECT_LT(small.size(), pdf.size() + 500);
  TestDocument const document(small);
  QorObj const picture = PictureIn(Document::Of(document.doc));
  EXPECT_EQ(ReadAll(*OpenStream(picture, StreamMode::Stored)).find("Jane"), std::string::npos);
}

// They know no object streams, and want lists of the glyphs in fonts that are cut.
TEST(Optimizer, DropsMovesOfPagesThatComeToNothing) {
  struct {
    char const* what;
    std::string content, expected;
  } const cases[] = {
      {"a way back of which only colors know",
       "1 0 0 1 7 8.50 cm 0 g 1 0 0 RG 1 0 0 1 -7 -8.5 cm 0 0 1 1 re f 1 0 0 1 0 3 cm\n1 0 0 1 0 -3 cm 0 0 2 2 re f",
       " 0 g 1 0 0 RG 0 0 1 1 re f 0 0 2 2 re f"},
      {"something painted there", "1 0 0 1 7 8 cm 0 0 1 1 re f 1 0 0 1 -7 -8 cm", ""},
      {"a state saved there", "1 0 0 1 7 8 cm q 1 0 0 1 -7 -8 cm 0 0 1 1 re f Q 0 0 2 2 re f", ""},
      {"another place", "1 0 0 1 7 8 cm 0 g 1 0 0 1 -7 8 cm 0 0 1 1 re f", ""},
      {"another size", "2 0 0 1 7 8 cm 0 g 1 0 0 1 -7 -8 cm 0 0 1 1 re f", ""},
      {"text that reads like it", "BT (1 0 0 1 7 8 cm 0 g 1 0 0 1 -7 -8 cm) Tj ET", ""},
      {"a picture that may look like it", "BI /W 40 /H 1 /BPC 8 /CS /G ID 1 0 0 1 7 8 cm 0 g 1 0 0 1 -7 -8 cm 0 g EI",
       ""},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    std::string const padding(400, ' ');  // that packs well
    TestDocument const result(Optimized(MakePdf(PageWith("", "", test.content + padding))));
    QorObj const page = Document::Of(result.doc).Part<Pages>().At(0);
    std::string const content = ReadAll(*OpenStream(GetEntry(page, Names::Contents), StreamMode::Decoded));
    EXPECT_EQ((test.expected.empty() ? test.content : test.expected) + padding, content);
  }
}

TEST(Optimizer, KeepsToOldStandards) {
  struct {
    char const *metadata, *info;
    bool isOld;
  } const cases[] = {
      {"pdfaid:part='1'", "", true}, {"pdfaid:part='2'", "", false}, {"", "/GTS_PDFXVersion(PDF/X-3:2003)", true}};
  for (auto const& test : cases) {
    SCOPED_TRACE(test.metadata);
    std::vector<std::string> objects =
        PageWith("/Resources<</Font<</F 5 0 R>>>>", "/Metadata 9 0 R", "BT /F 9 Tf <00240025> Tj ET");
    objects.push_back("<</Type/Font/Subtype/Type0/BaseFont/D/Encoding/Identity-H/DescendantFonts[6 0 R]>>");
    objects.push_back("<</Type/Font/Subtype/CIDFontType2/BaseFont/D/CIDToGIDMap/Identity/FontDescriptor 7 0 R>>");
    objects.push_back("<</Type/FontDescriptor/FontName/D/Flags 4/FontFile2 8 0 R/CIDSet 9 0 R>>");
    objects.push_back(Stream(std::string(SystemFont::Find("DejaVu Sans")->Program().Bytes())));
    objects.push_back(
        Stream("<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description r:about='' "
               "xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' " +
                   std::string(test.metadata) + "/></r:RDF>",
               "/Type/Metadata/Subtype/XML"));
    objects.push_back("<<" + std::string(test.info) + ">>");
    std::string const small = Optimized(MakePdf(objects, "/Root 1 0 R/Info 10 0 R"));
    EXPECT_EQ(test.isOld, small.find("/ObjStm") == std::string::npos);
    TestDocument const result(small);
    QorObj const fonts =
        GetEntry(GetEntry(Document::Of(result.doc).Part<Pages>().At(0), Names::Resources), Names::Font);
    QorObj const descendant = GetItem(GetEntry(GetEntry(fonts, MakeAtom("F")), Names::DescendantFonts), 0);
    EXPECT_EQ(test.isOld, HasEntry(GetEntry(descendant, Names::FontDescriptor), MakeAtom("CIDSet")));
  }
}

TEST(Optimizer, UnpacksObjectsWhenToldSoAlthoughTheCopyGrows) {
  std::string const packed = Optimized(MakePdf(PageWith("", "", "0 0 1 1 re f" + std::string(400, ' '))));
  ASSERT_NE(std::string::npos, packed.find("/ObjStm"));
  OptimizerSettings settings;
  settings.Set(OptimizerOption::ObjectStreams, false);
  EXPECT_EQ(std::string::npos, Optimized(packed, settings).find("/ObjStm"));
}

// They are copied as they are.
TEST(Optimizer, MissesWhatSignedFilesHaveLost) {
  std::string const file = MakePdf(PageWith("", "/Perms<</DocMDP<</Type/Sig>>>>", "0 0 1 1 re f"));
  EXPECT_EQ(file, Optimized(file));
  EXPECT_FAILS(Damaged, Optimized(file.substr(0, file.find("4 0 obj"))));
}

// Some programs write a signed document anew, and leave the signature in it.
TEST(Optimizer, CopiesFilesAsTheyAreWhileTheirSignaturesFit) {
  std::string const rewritten =
      MakePdf(PageWith("", "/Perms<</DocMDP<</Type/Sig/ByteRange[0 1111 2222 9]/Contents<00>>>>>",
                       "0 0 1 1 re f" + std::string(9999, ' ')));
  EXPECT_GT(rewritten.size() / 2, Optimized(rewritten).size());
  std::string const file = WithSignedBytes(rewritten);
  EXPECT_EQ(file, Optimized(file));
}

TEST(Optimizer, LeavesTheTargetAsItWasUntilTheCopyIsComplete) {
  ThrowErrors const errors;
  Folder const folder;
  std::string const own = folder / "own.pdf", old = SomePdf(100'000);
  WriteFile(own, old);
  TestDocument const document(OpenOnDisk(own));
  CoreOptimizer const settings = KXExtras::CreateOptimizer();
  int asked = 0, last = 0;
  auto const optimize = [&](int cancelAt) {
    Target const target(SaveFlags::Full, own);
    struct Count {
      int &asked, last;
    } count{asked = 0, cancelAt};
    KXExtras::Optimize(
        document, target.record.target, nullptr, settings, nullptr, nullptr,
        [](void* data) { return Bool16(++static_cast<Count*>(data)->asked == static_cast<Count*>(data)->last); },
        &count);
  };
  for (int at = 1;; at++) {
    if (StatusOf([&] { optimize(at); }) == EngineError::None) break;
    EXPECT_EQ(old, ReadFile(own));
    last = at;
  }
  EXPECT_LT(2, last);
  EXPECT_GT(old.size() / 50, ReadFile(own).size());
  EXPECT_EQ("Old", TitleOf(own));
  EXPECT_EQ("Old", Title(document));  // which still reads the old file
  KXExtras::DestroyOptimizer(settings);
}

TEST(Corpus, OptimizedFilesAreSmaller) {
  std::vector<CorpusFile> const files = CorpusFiles();
  std::vector<std::pair<size_t, size_t>> sizes(files.size());
  ForEachFile(files, [&](size_t index, std::string const&) {
    std::string const bytes = BytesOnDisk(files[index].path);
    std::string const failure = FailureWith(files[index], [&] {
      ThrowErrors const errors;
      char const* const password = files[index].password.c_str();
      TestDocument const document(OpenOnDisk(files[index].path, *password ? password : nullptr));
      std::string const once = BytesOf(*Optimize(Document::Of(document.doc), {}, [](double) {}));
      bool const isDamaged = Document::Of(document.doc).Store().Facts().wasRepaired;  // what mends it takes room
      EXPECT_LE(once.size(), bytes.size() + (isDamaged ? 1000 : 0)) << files[index].Name();
      sizes[index] = {bytes.size(), once.size()};
      if (*password) return;
      EXPECT_GE(Optimized(once).size() + 100, once.size() * 0.99) << files[index].Name();
    });
    EXPECT_EQ(failure, "") << files[index].Name();
  });
  size_t before = 0, after = 0;
  for (auto const& [old, small] : sizes) {
    before += old;
    after += small;
  }
  EXPECT_LT(after, before * (files.size() > 100 ? .75 : .8));  // sanitized builds go through fewer files
}

}  // namespace
