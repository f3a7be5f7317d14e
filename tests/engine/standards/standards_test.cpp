// Documents that follow the standards for archives and print shops.
#include <gtest/gtest.h>

#include <set>

#include "engine/api/kx_extras.h"
#include "engine/codecs/filters.h"
#include "engine/color/profiles.h"
#include "engine/document/metadata.h"
#include "engine/document/pages.h"
#include "engine/flattening/flattening.h"
#include "engine/fonts/cff_writer.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/font.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"
#include "engine/render/page_drawing.h"
#include "engine/standards/font_faults.h"
#include "engine/standards/standards.h"
#include "engine/words/words.h"
#include "tests/engine/fonts/silent_font.h"
#include "tests/engine/save_support.h"

namespace {

// A page with a text, whose annotation and catalog have these entries besides.
std::string PdfWith(std::string const& annotation, std::string const& catalog = {},
                    std::string const& content = "BT /F 20 Tf 10 50 Td (Words) Tj ET", std::string const& more = {}) {
  return MakePdf(
      {"<</Type/Catalog/Pages 2 0 R" + catalog + ">>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Annots[5 0 R]"
       "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Unheard/Widths[900 400 700 600]/FirstChar 111"
       "/LastChar 114>>>>/ExtGState<</Half<</ca .5>>>>/ColorSpace<</Gold[/Separation/Gold/DeviceRGB"
       "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 .8 0]>>]>>>>>>",
       "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream",
       "<</Type/Annot/Rect[10 10 30 30]" + annotation + ">>",
       "<</Type/XObject/Subtype/Form/BBox[0 0 20 20]/Length 15>>stream\n0 0 20 20 re f \nendstream", more});
}

// What becomes of it, as text; "nothing" when it cannot comply.
std::string Converted(std::string const& pdf, Standard standard, ConversionOptions const& options = {}) {
  ThrowErrors const errors;
  KXExtras::SetAcceptXFA(1);
  TestDocument const document(pdf);
  KXExtras::SetAcceptXFA(0);
  uint64_t const changes = Document::Of(document).ChangeCount();
  std::optional<CoreDoc> const clone = ConvertToStandard(Document::Of(document), standard, options);
  EXPECT_EQ(changes, Document::Of(document).ChangeCount());
  if (!clone) return "nothing";
  TestDocument const closed(*clone);
  return GraphOf(Document::Of(*clone).Store()) + "\nContent: " + ContentOf(*clone, 0);
}

// The first page in RGB, a pixel for each point.
std::vector<uint8_t> PixelsOf(Document& document) {
  std::vector<uint8_t> pixels(100 * 100 * 3);
  PageDrawing drawing;
  drawing.flags = DrawFlags::ClearToPaper;
  drawing.bitmap.width = drawing.bitmap.height = 100;
  drawing.bitmap.rowBytes = 300;
  drawing.bitmap.pixels = pixels.data();
  drawing.matrix = {1, 0, 0, -1, 0, 100};
  DrawPage(document, document.Part<Pages>().At(0), drawing);
  return pixels;
}

TEST(Standards, KeepWhatTheyAllowAndDropTheRest) {
  constexpr Standard kArchive{Standard::A2};
  constexpr char kLayer[] = "/OCProperties<</OCGs[7 0 R]/D<</OFF[7 0 R]>>>>";
  struct {
    char const *annotation, *catalog;
    Standard standard;
    char const *has, *lacks;
  } const cases[] = {
      {"/Subtype/Link/A<</S/URI/URI(a:b)>>", "", kArchive, "(a:b)", "nothing"},
      {"/Subtype/Link/A<</S/Launch/F(x)>>", "/OpenAction<</S/JavaScript/JS(x)>>", kArchive, "/Link", "(x)"},
      {"/Subtype/Link/A<</S/GoTo/D[3 0 R/Fit]/Next<</S/JavaScript/JS(x)>>>>", "", kArchive, "/Fit", "(x)"},
      {"/Subtype/Square/AP<</N 6 0 R/D 6 0 R>>", "", kArchive, "/Square", "/D "},
      {"/Subtype/Square/BS<</W 3>>", "", kArchive, "/Rect[10 10 30 30]", "nothing"},                 // of the same size
      {"/Subtype/Square/F 2/AP<</N 6 0 R>>", "", kArchive, "/Page", "/Square"},                      // hidden
      {"/Subtype/Text/F 30/AP<</N 6 0 R>>/IRT<</Subtype/Text>>", "", kArchive, "/IRT", "20 20 re"},  // but listed
      {"/Subtype/Widget/F 2/FT/Tx/V(Case 7)/AP<</N 6 0 R>>", "/AcroForm<</Fields[5 0 R]>>", kArchive, "(Case 7)",
       "20 20 re"},
      {"/Subtype/Widget/F 2/FT/Tx/AP<</N 6 0 R>>", "/AcroForm<</Fields[5 0 R]>>", kArchive, "/Page", "/Widget"},
      {"/Subtype/Widget/FT/Btn/MK<</BC[1 0 0]>>/AP<</N<</Yes<<>>>>>>", "/AcroForm<</NeedAppearances true>>", kArchive,
       "/Off #", "/NeedAppearances"},  // the frame of an empty box
      // Drawn into the page, but a mark for a redaction would cover text that is still there.
      {"/Subtype/Movie/AP<</N 6 0 R>>", "", kArchive, "/Form", "/Movie"},
      {"/Subtype/Redact/AP<</N 6 0 R>>", "", {Standard::A1}, "/Page", "/Form"},
      // In a hidden layer, which may be shown.
      {"/Subtype/Square/AP<</N 6 0 R>>/OC 7 0 R", kLayer, kArchive, "0 0 20 20 re", "/BBox[0 0 1 1]"},
      {"/Subtype/Movie/AP<</N 6 0 R>>/OC 7 0 R", kLayer, kArchive, "/OC", "/Movie"},
      {"/Subtype/Square/AP<</N 6 0 R>>/OC 7 0 R", kLayer, {Standard::A1}, "/Page", "/Square"},
      {"/Subtype/Square/AP<</N 6 0 R>>", "", {Standard::X4}, "/Form", "/Square"},
      {"/Subtype/Square/F 36/AP<</N 6 0 R>>", "", {Standard::X4}, "/Form", "/Square"},  // only on paper
      {"/Subtype/Widget/FT/Btn/AP<</N 6 0 R>>", "", {Standard::X4}, "/Page", "/Form"},  // only on screens
      {"/Subtype/Widget/FT/Btn/F 4/AP<</N 6 0 R>>", "", {Standard::X4}, "/Form", "/Widget"},
      {"/Subtype/Link/AP<</N 6 0 R>>", "", {Standard::X4}, "/Page", "/Form"},
      {"/Subtype/Square/AP<</N 6 0 R>>", "", {Standard::X4}, "/GTS_PDFX", "/Annots["},
      {"/Subtype/Link", "/AcroForm<</Fields[]/XFA(x)>>", kArchive, "/AcroForm", "/XFA"},
      // On a page that only a destination leads to.
      {"/Subtype/Link",
       "/Dests<</x[<</Type/Page/Annots[<</Subtype/Link/Rect[0 0 9 9]/A<</S/URI/URI(a:b)>>>>]>>/Fit]>>",
       {Standard::X4},
       "/Fit",
       "(a:b)"},
      {"/Subtype/Link", "/Names<</AP<</Names[(x)6 0 R]>>>>", kArchive, "/Link", "(x)"},  // which no page shows
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.annotation + std::string(test.catalog));
    std::string const pdf = PdfWith(test.annotation, test.catalog, "", "<</Type/OCG/Name(Notes)>>");
    std::string const text = Converted(pdf, test.standard);
    EXPECT_NE(text.find(test.has), text.npos);
    EXPECT_EQ(text.find(test.lacks), text.npos);
  }
  // Also when it is optimized before anybody has saved it.
  ThrowErrors const errors;
  TestDocument const newer(PdfWith("", "/Version/2.0"));
  TestDocument const archive(*ConvertToStandard(Document::Of(newer), kArchive, {}));
  EXPECT_EQ(Document::Of(archive).Version().major, 1);
}

// Else a press would print the text with four inks that never meet exactly.
TEST(Standards, KeepBlackInkAloneFromArchivesToPresses) {
  ThrowErrors const errors;
  TestDocument const brochure(PdfWith("", "", "1 0 0 rg 0 0 9 9 re f 0 0 0 1 k 9 9 9 9 re f"));
  TestDocument const archive(*ConvertToStandard(Document::Of(brochure), {Standard::A2}, {}));
  EXPECT_NE(GraphOf(Document::Of(archive).Store()).find("/DefaultCMYK"), std::string::npos);
  EXPECT_EQ(PixelsOf(Document::Of(archive)), PixelsOf(Document::Of(brochure))) << "its black is paler";
  TestDocument const press(*ConvertToStandard(Document::Of(archive), {Standard::X4}, {}));
  EXPECT_EQ(GraphOf(Document::Of(press).Store()).find("/DefaultCMYK"), std::string::npos);
  // Gray that has a profile, as cameras and macOS write it.
  for (auto const& [gamma, wanted] : {std::pair("2.2", ".5 sc"), std::pair("1", "0.73 g")}) {
    std::string gray = PdfWith("", "", "/Gray cs .5 sc 0 0 9 9 re f BI /W 1 /H 1 /BPC 8 /CS /Gray ID a EI");
    gray.insert(gray.find("/Gold["), "/Gray[/CalGray<</WhitePoint[.95 1 1.09]/Gamma " + std::string(gamma) + ">>]");
    std::string const text = Converted(gray, {Standard::X1a});
    EXPECT_NE(text.find(wanted, text.find("\nContent: ")), text.npos) << text;
    EXPECT_NE(text.find("/ColorSpace/DeviceGray"), text.npos) << text;
  }
}

// Archives want to know what each spot color looks like alone.
TEST(Standards, TakeSpotColorsThatFlatteningMixes) {
  ThrowErrors const errors;
  TestDocument const label(PdfWith("", "", "/Gold cs 1 scn 0 0 90 90 re f /Half gs 0 1 0 0 k 0 0 50 50 re f"));
  TestDocument const archive(*ConvertToStandard(Document::Of(label), {Standard::A2}, {}));
  Document& document = Document::Of(archive);
  EXPECT_EQ(FlattenTransparency(document, document.Part<Pages>().All(), {}), 1);
  Folder const folder;
  Save(archive, Target(SaveFlags::Full, folder / "flat.pdf"));
  std::string const text = GraphOf(document.Store());
  EXPECT_NE(text.find("/DeviceN["), text.npos);
  EXPECT_NE(text.find("/Colorants<</Gold"), text.npos) << text;
}

// Profiles as telephones write them into photographs, transparency that nothing is painted with, and tags that are
// newer than the archive.
TEST(Standards, TakeWhatMeansTheSameInFinishedCopies) {
  ThrowErrors const errors;
  TestDocument const letter(PdfWith(""));
  TestDocument const archive(*ConvertToStandard(Document::Of(letter), {Standard::A1}, {}));
  Document& document = Document::Of(archive);
  QorDoc const store = document.Store().Handle();
  std::string newer(WorkingProfile(WorkingSpace::Rgb)->Bytes());
  newer[8] = 4;
  QorObj const profile = NewFlateStream(store, newer, NewFromText("<</N 3>>"));
  QorObj const space = NewArray(store, Indirect::Yes, {NewName({}, Names::ICCBased), profile});
  PutEntry(document.Store().Catalog(), Names::PieceInfo, space);
  QorObj const resources = document.Part<Pages>().Attribute(document.Part<Pages>().At(0), Names::Resources);
  PutEntry(resources, Names::ExtGState, NewFromText("<</Idle<</CA .5/BM/Multiply>>>>"));
  QorObj const tag = NewDictionary(store, Indirect::Yes), tags = NewDictionary(store, Indirect::Yes);
  PutEntry(tag, Names::S, NewName({}, Names::Annot));
  PutEntry(tag, Names::P, tags);
  PutEntry(tags, Names::K, tag);
  PutEntry(document.Store().Catalog(), Names::StructTreeRoot, tags);
  Folder const folder;
  Save(archive, Target(SaveFlags::Full, folder / "photograph.pdf"));
  EXPECT_EQ(ReadWhole(profile, 1 << 20)->at(8), 2);
  EXPECT_EQ(GraphOf(document.Store()).find("/Multiply"), std::string::npos);
  EXPECT_EQ(GetName(GetEntry(tag, Names::S)), Names::Form);
}

// As when callers insert a page of another document.
TEST(Standards, CompleteWhatIsNewInFinishedCopies) {
  std::string const gold = "/ColorSpace<</New[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C1[",
                    paint = "/New cs 1 scn 0 0 9 9 re f",
                    bullet =
                        "/Font<</New<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[.1 0 0 .1 0 0]/FirstChar 65"
                        "/LastChar 65/Widths[9]/Encoding<</Differences[65/A]>>/CharProcs<</A 6 0 R>>";
  struct {
    std::string resources, content;
    char const *has, *lacks;
  } const cases[] = {
      {"", "0 1 0 0 k 0 0 9 9 re f", "/DefaultCMYK", "nothing"},
      // The archive has this ink already, which looks nearly the same; another one would make it none.
      {gold + "0 .2 1 0]>>]>>", paint, "pdfaid", "/C1[0 .2 1 0]"},
      {gold + "1 0 0 0]>>]>>", paint, "/C1[1 0 0 0]", "pdfaid"},
      {"/ColorSpace<</New[/Separation/Red/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C1[0 1 1 0]>>]>>", paint,
       "pdfaid", "/DeviceCMYK<<"},
      {"/Properties<</New<</Metadata 5 0 R>>>>", "/Span/New BDC EMC", "pdfaid", "/Metadata 5"},
      {bullet + "/ToUnicode 7 0 R>>>>", "BT /New 9 Tf (A) Tj ET", "pdfaid", "<41><0000>"},
      {"/XObject<</New 8 0 R>>", "/New Do", "pdfaid", "/Interpolate"},
      {bullet + "/ToUnicode 10 0 R>>>>", "BT /New 9 Tf (A) Tj ET", "pdfaid", "<FFFF> <0000>"},
      {bullet + "/BaseFont/#CB#CE>>>>", "BT /New 9 Tf (A) Tj ET", "/BaseFont/__", "/BaseFont/#CB"},
      {"/ColorSpace<</New[/Separation/Gr#FCn/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>", paint, "/Gr#C3#BCn",
       "/Gr#FCn"},
      {"/ExtGState<</New<</OPM 1>>>>", "/New gs 0 1 0 0 k 0 0 9 9 re f", "pdfaid", "/OPM"},
      // Colors in ink give the form resources, among which its picture must still be.
      {"/XObject<</New 9 0 R/Picture 8 0 R>>", "/New Do 0 1 0 0 k 0 0 9 9 re f", "pdfaid", "nothing"},
      {bullet + ">>>>", "BT /New 9 Tf (A) Tj ET", "/LastChar 255", "/LastChar 65"},  // too narrow: drawn anew
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.resources + test.content);
    ThrowErrors const errors;
    TestDocument const letter(PdfWith("", "", "/Gold cs 1 scn 0 0 9 9 re f"));
    TestDocument const other(MakePdf(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<<" + test.resources + ">>>>",
         Stream(test.content), Stream("<x/>", "/Type/Metadata/Subtype/XML"), Stream("9 0 d0 0 0 9 9 re f"),
         Stream("1 begincodespacerange <00> <ff> endcodespacerange 1 beginbfchar <41> <0000> endbfchar"),
         Stream("a", "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Interpolate true"),
         Stream("/Picture Do", "/Subtype/Form/BBox[0 0 9 9]"),
         Stream("1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfrange <0000> <FFFF> <0000> "
                "endbfrange")}));
    TestDocument const archive(*ConvertToStandard(Document::Of(letter), {Standard::A2, true}, {}));
    RARuziv::InsertPages(archive, 0, other, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    Folder const folder;
    Save(archive, Target(SaveFlags::Full | SaveFlags::Uncompressed, folder / "longer.pdf"));
    std::string const text =
        GraphOf(Document::Of(archive).Store()) + ReadPacket(Document::Of(archive).Store().Catalog());
    EXPECT_NE(text.find(test.has), text.npos);
    EXPECT_EQ(text.find(test.lacks), text.npos);
  }
}

// Else a price that was struck out would be valid again.
TEST(Standards, ShowMarksThatTheFileGivesNoLook) {
  constexpr char kQuads[] = "/QuadPoints[10 30 30 30 10 10 30 10]";
  struct {
    std::string annotation;
    Standard standard;
    bool isDrawn;
  } const cases[] = {
      {std::string("/Subtype/StrikeOut/C[1 0 0]") + kQuads, {Standard::A2}, true},
      {std::string("/Subtype/StrikeOut/C[1 0 0]") + kQuads, {Standard::X4}, true},
      {std::string("/Subtype/StrikeOut/C[1 0 0]") + kQuads, {Standard::A1}, true},  // drawn without one
      {std::string("/Subtype/Squiggly/C[1 0 0]/CA .9") + kQuads, {Standard::A3}, true},
      {"/Subtype/StrikeOut/C[1 0 0]/QuadPoints[60 90 90 90 60 70 90 70]", {Standard::A2}, true},  // not in Rect
      {"/Subtype/Text/C[1 0 0]", {Standard::A2}, true},
      {"/Subtype/Stamp/Name/NotApproved/C[1 0 0]", {Standard::A2}, true},
      {"/Subtype/Stamp/Name/#2342/C[1 0 0]", {Standard::X4}, false},
      {"/Subtype/Caret/C[1 0 0]", {Standard::A1}, true},  // which does not know it
      {"/Subtype/StrikeOut/C[1 0 0]/QuadPoints[(x)]", {Standard::A2}, false},
      {"/Subtype/StrikeOut/C[]" + std::string(kQuads), {Standard::A2}, false},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.annotation);
    TestDocument const document(PdfWith(test.annotation, "", ""));
    std::optional<CoreDoc> const clone = ConvertToStandard(Document::Of(document), test.standard, {});
    ASSERT_TRUE(clone);
    TestDocument const closed(*clone);
    std::vector<uint8_t> const pixels = PixelsOf(Document::Of(*clone));
    int red = 0;
    for (size_t i = 0; i < pixels.size(); i += 3) red += pixels[i] > pixels[i + 1] + 100;
    EXPECT_EQ(test.isDrawn, red > 10) << red;
  }
  // Viewers draw this one, but beneath a picture of what was transparent.
  std::string const faint = "<</Subtype/Form/BBox[0 0 9 9]/Length 22>>stream\n/Half gs 0 0 9 9 re f \nendstream";
  std::string covered = PdfWith("/Subtype/Text", "", "", faint);
  covered.insert(covered.find("/Annots[5 0 R") + 13, "<</Subtype/Square/Rect[0 0 50 50]/AP<</N 7 0 R>>>>");
  std::string const text = Converted(covered, {Standard::A1});
  EXPECT_NE(text.find("/AP"), text.rfind("/AP"));  // both have one
}

TEST(Standards, EmbedTheFontOfNotesOnce) {
  std::string notes = PdfWith("/Subtype/FreeText/DA(/Helv 9 Tf)/Contents(abc)", "", "");
  for (char const* const text : {"def", "ghi"}) {
    notes.insert(notes.find("/Annots[5 0 R") + 13,
                 "<</Subtype/FreeText/Rect[0 0 50 50]/DA(/Helv 9 Tf)/Contents(" + std::string(text) + ")>>");
  }
  std::string const text = Converted(notes, {Standard::A2});
  int programs = 0;
  for (size_t place = 0; (place = text.find("/FontFile", place)) != text.npos; place++) programs++;
  EXPECT_EQ(programs, 2) << "that of the page, and theirs";
}

TEST(Standards, PaintAnewWhatOldOnesDoNotKnow) {
  std::string const half = "/Half gs 0 0 9 9 re f", red = "1 0 0 rg 0 0 9 9 re f", gold = "/Gold cs 1 scn 0 0 9 9 re f",
                    stamped = "1 0 0 rg 50 50 9 9 re f 0 1 0 0 k 0 0 9 9 re f 0 g " + half,
                    shadow = "1 0 0 rg 50 50 9 9 re f " + gold + " /Half gs 0 1 0 0 k 0 0 9 9 re f";
  struct {
    std::string const& content;
    Standard standard;
    char const *has, *lacks;
  } const cases[] = {
      {half, {Standard::A1}, "0.501961 g", "/ca"},
      {half, {Standard::A2}, "/ca", "/Image"},
      {half, {Standard::X3}, "0.501961 g", "/ca"},
      {red, {Standard::X1a}, "/GTS_PDFX", "/DefaultRGB"},
      {red, {Standard::X3}, "/GTS_PDFX", "/Image"},
      {gold, {Standard::X1a}, "/Gold", "/DeviceRGB"},
      {stamped, {Standard::A1}, " rg 0 0 9 9 re f", "/ca"},
      {shadow, {Standard::X3}, "/DeviceN[", "/ca"},
      {shadow, {Standard::A1}, " rg 0 0 9 9 re f", "/DeviceN["},  // as screens show it
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.content + std::to_string(test.standard.kind));
    std::string const text = Converted(PdfWith("", "", test.content), test.standard);
    EXPECT_NE(text.find(test.has), text.npos);
    EXPECT_EQ(text.find(test.lacks), text.npos);
  }
}

// Judges of files count each of these as a fault.
TEST(Standards, MendWhatMeansTheSame) {
  constexpr Standard kArchive{Standard::A2};
  std::string const tint = "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 1 1 0]/N 1>>]",
                    inks = "/PieceInfo[[/Separation/#DC/DeviceCMYK" + tint + "[/Separation/#DC/DeviceCMYK" + tint + "]",
                    layer = "/OCProperties<</OCGs[]/D<<";
  std::string manyTexts, manyNames, saves, restores, steps, tree, treeEnd, long_(200, 'x'), diagram(33000, 'x');
  for (int i = 0; i < 40; i++) {
    saves += "q ", restores += " Q", steps += "0 0 5 5 re f Q ";
    tree += "q 1 0 0 1 0 1 cm 0 0 5 5 re f ", treeEnd += "Q n 1 0 0 1 0 -1 cm ";
  }
  for (int i = 0; i < 5000; i++) manyTexts += "() 0 ", manyNames += "(" + std::to_string(10000 + i) + ")[]";
  struct {
    std::string content, catalog;
    Standard standard;
    char const *has, *lacks;
    std::string annotation = "";
  } const cases[] = {
      {"BX 1 unheard EX 5 w", "", kArchive, "5 w", "unheard"},
      {"99999999999 w", "", kArchive, "99999999999.0 w", "99999999999 w"},
      {"5 w } 0 0 5 5 re f", "", kArchive, "0 0 5 5 re", "w }"},
      {"5 w 3)-60.( l 0 0 m", "", kArchive, "5 w", "-60."},  // a text that never ends
      {"BT /F 9 Tf (a\rb) Tj ET", "", kArchive, "(a\nb)", "(a\rb)"},
      {"BI /W 6 /H 1 /BPC 8 /CS /G ID a EI b EI", "", kArchive, "/Image", "BI /W"},
      // Only whole numbers may be so large in old files.
      {"40000.5 0 m 9 9 l S", "", {Standard::A1}, "40001 0 m", "40000.5"},
      {".75 0 0 -.75 0 25000 cm 24 33275.7 m 9 9 l S", "", {Standard::A1}, "24 33276 m", "33275"},
      {".01 0 0 .01 0 0 cm 1 0 0 1 40000.5 0 cm", "", {Standard::A1}, "40001 0 cm", "40000.5"},
      {"", "/PieceInfo[40000.5 -99999999999999999999]", {Standard::A1}, "[40001 -2147483647]", "40000.5"},
      {"--5 0 m 1.2.3 4 l S", "", kArchive, "-5 0 m", "1.2.3"},
      {"0 0 m 1 w 1.2.3 4 l S", "", kArchive, "0 0 m", "1.2.3"},
      {"BT Tf 5 w ET", "", kArchive, "5 w", "Tf"},
      {"/Span <</Self 3 0 R/ActualText(a)>> BDC 5 w EMC", "", kArchive, "<< /Self null /ActualText (a) >> BDC", " R"},
      {"q%x\nQ", "", kArchive, "q %x", "q%x"},
      {saves + "0 0 5 5 re f", "", kArchive, "0 0 5 5 re", "q q"},
      {saves + "0 0 5 5 re f" + restores, "", kArchive, "0 0 5 5 re", "q q"},
      {saves + steps, "", kArchive, "Q q 0 0 5 5 re", "q q"},
      {tree + treeEnd, "", kArchive, "0 0 5 5 re", "re f q"},  // as TeX draws them
      {"BT /F 9 Tf <776> Tj ET", "", kArchive, "<7760>", "<776>"},
      {"q 5 0 0 5 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /G /I true ID a EI Q", "", kArchive, "/Image", "BI /W"},
      {"BI /W 1 /H 1 /BPC 8 /CS /G /Foo 99999999999 ID a EI", "", kArchive, "/Image", "99999999999"},
      {"", "/PieceInfo<</A<123>>>", kArchive,
       "/A(\x12"
       "0)",
       "<123>"},
      {"", "/PieceInfo<</A 0." + std::string(50, '0') + "1>>", kArchive, "/A 0", "000000001"},
      {"", "/PieceInfo<</PTEX.InfoDict<</Subject(" + diagram + ")/Title(a)>>>>", kArchive, "/Title(a)", "xxx"},
      {"", inks, kArchive, "/#C3#9C", "/#DC"},
      {"", "/PieceInfo[/DeviceN[/Spot]/DeviceCMYK" + tint.substr(0, tint.size() - 1) + "/Odd]", kArchive, "/Colorants",
       "/Odd"},
      {"", "/PieceInfo[/ICCBased 7 0 R]", kArchive, "/N 3", "odd"},
      {"", "/PieceInfo[/CalCMYK<</WhitePoint[1 1 1]>>]", kArchive, "[/DeviceCMYK]", "/CalCMYK"},
      {"", "/PieceInfo[[/Separation/All/DeviceCMYK" + tint + "[/Separation/All/DeviceGray 7 0 R]]", kArchive, "/All",
       "/DeviceGray"},
      {"",
       "/PieceInfo[/DeviceN[/Spot]/DeviceCMYK" + tint.substr(0, tint.size() - 1) +
           "<</Process<</ColorSpace[/CalGray<<>>]>>>>]",
       {Standard::X1a},
       "/Colorants",
       "/CalGray"},
      {"1 0 0 0 k 0 0 9 9 re f",
       "/PieceInfo[/DeviceN[/Cyan]/DeviceCMYK" + tint.substr(0, tint.size() - 1) +
           "<</Process<</ColorSpace/DeviceCMYK/Components[/Cyan]>>>>]",
       kArchive, "/Components[/Cyan]", "/ColorSpace/DeviceCMYK"},
      {"", "/DefaultRGB[/CalRGB<<>>]", {Standard::X1a}, "/GTS_PDFX", "/CalRGB"},
      {"", "/PieceInfo<</Own[[/ICCBased 7 0 R]/DeviceRGB]>>", {Standard::X1a}, "/GTS_PDFX", "/DefaultRGB"},
      {"1 0 0 rg", "/PieceInfo[/Separation/Spot/DeviceCMYK" + tint, kArchive, "/ICCBased", "/Spot/DeviceCMYK"},
      {"1 0 0 0 k 0 0 9 9 re f", "/PieceInfo<</S/Luminosity/G<</Group<</CS/DeviceCMYK>>>>>>", kArchive, "/BC[0 0 0 1]",
       "/CS/DeviceCMYK"},
      {"BT /F 9 Tf [" + manyTexts + "] TJ ET", "", {Standard::A1}, "] TJ [", "nothing"},
      {"",
       "/StructTreeRoot<</IDTree<</Kids[<</Limits[(10000)(14999)]/Names[" + manyNames + "]>>]>>>>",
       {Standard::A1},
       "/Limits",
       "nothing"},
      {"", layer + "/Name(A)>>/Configs[<</Name<FEFF0041>>>]>>", kArchive, "(Layers 1)", "nothing"},
      {"", "/ViewerPreferences<</ViewArea/TrimBox>>", {Standard::X4}, "/GTS_PDFX", "/ViewArea"},
      // Its color is one of screens for old readers, whatever the page is printed in.
      {"1 0 0 0 k 0 0 9 9 re f", "", {Standard::A1}, "/N 4", "/C[", "/Subtype/Square/C[1 0 0 0]/AP<</N 6 0 R>>"},
      {"", "", kArchive, "/Off", "/N<<>>", "/Subtype/Widget/FT/Btn/AP<</N<<>>>>"},
      {"", "/AcroForm<</Fields[5 0 R]>>", kArchive, "/Opt[(xxx", "/xxx",
       "/Subtype/Widget/T(a)/FT/Btn/V/" + long_ + "/AS/" + long_ + "/AP<</N<</Off 6 0 R/" + long_ + " 6 0 R>>>>"},
      // Browsers make names of whole headings.
      {"", "/Dests<</" + long_ + "[3 0 R/Fit]>>", kArchive, "/Names[(xxx", "/xxx", "/Subtype/Link/Dest/" + long_},
      // The catalog lists the very file that the annotation or the tree has.
      {"", "/Names<</EmbeddedFiles<</Names[(a)<</F(a)/EF<</F 7 0 R>>>>]>>>>", {Standard::A3}, "/AF[", "(a)<<"},
      {"", "", {Standard::A3}, "/AF[", "/FS<<", "/Subtype/FileAttachment/FS<</EF<</F 7 0 R>>>>/AP<</N 6 0 R>>"},
      {"", "", {Standard::A3}, "/F(a)", "/Filespec", "/Subtype/Link/A<</S/GoToR/D[0/Fit]/F<</Type/Filespec/F(a)>>>>"},
      {"", "", {Standard::A3}, "/Form", "/FileAttachment", "/Subtype/FileAttachment/FS(a)/AP<</N 6 0 R>>"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.content + test.catalog);
    std::string const text = Converted(
        PdfWith(test.annotation, test.catalog, test.content, "<</N 3/Length 3>>stream\nodd\nendstream"), test.standard);
    EXPECT_NE(text.find(test.has), text.npos) << text.substr(0, 3000);
    EXPECT_EQ(text.find(test.lacks), text.npos);
  }
  std::string named = PdfWith("");
  named.replace(named.find("Unheard"), 7, "Un#E4rd");
  EXPECT_NE(Converted(named, kArchive).find("+Un_"), std::string::npos);
  std::string drawn = PdfWith("", "", "", "<</Subject(" + diagram + ")>>");  // as programs for diagrams write them
  drawn.insert(drawn.find("/Root"), "/Info 7 0 R");
  EXPECT_NE(Converted(drawn, kArchive), "nothing");
  std::string lost = PdfWith("");  // a font whose program is something else
  lost.insert(lost.find("/BaseFont/Unheard"), "/FontDescriptor<</Type/FontDescriptor/FontName/Unheard/FontFile[1]>>");
  EXPECT_NE(Converted(lost, kArchive), "nothing");
  std::string called = PdfWith("", "", "BT /EF 20 Tf 10 50 Td (Words) Tj ET");  // as files of attachments are
  called.replace(called.find("/F<<"), 2, "/EF");
  EXPECT_NE(Converted(called, kArchive).find("/Font<</EF"), std::string::npos);
  std::string byString = PdfWith("");
  byString.replace(byString.find("/Unheard"), 8, "(Unhear)");
  EXPECT_EQ(Converted(byString, kArchive).find("/BaseFont("), std::string::npos);
  // Which is read as a composite one, and whose map not all readers have.
  std::string eastern = PdfWith("", "", "BT /F 20 Tf 10 50 Td (\xCB\xCE) Tj ET");
  eastern.replace(eastern.find("/Subtype/Type1/"), 31, "/Subtype/TrueType/BaseFont/\xCB\xCE\xCC\xE5");
  std::string const readable = Converted(eastern, {Standard::A1});
  EXPECT_NE(readable.find("/DescendantFonts"), std::string::npos);
  EXPECT_EQ(readable.find("/GBK-EUC-H"), std::string::npos);
  std::string const layers = "/OCProperties<</OCGs[7 0 R]/D<</AS[<</Event/View/Category[/View]/OCGs[7 0 R]>>]>>>>",
                    paper = "<</Type/OCG/Name(only on paper)/Usage<</View<</ViewState/OFF>>>>>>";
  EXPECT_NE(Converted(PdfWith("", layers, "", paper), kArchive).find("/OFF["), std::string::npos);
  std::string paragraphs;
  for (int i = 0; i < 9000; i++) paragraphs += "<</S/P/P 7 0 R>>";
  std::string const report = Converted(
      PdfWith("", "/StructTreeRoot 7 0 R", "", "<</Type/StructTreeRoot/K[" + paragraphs + "]>>"), {Standard::A1});
  EXPECT_NE(report.find("/NonStruct"), std::string::npos) << "longer lists than it allows";
  std::string private_ = PdfWith("", "", "", "<</Filter/Oink/Length 3>>stream\nodd\nendstream");
  private_.replace(private_.find("/Root"), 0, "/Mine 7 0 R");
  EXPECT_EQ(Converted(private_, kArchive).find("Oink"), std::string::npos);
  std::string mixed = PdfWith("", "", "/Mix cs .5 .5 scn 0 0 9 9 re f",
                              "<</FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]/Length 15>>stream\n"
                              "{0 exch 0 exch}\nendstream");
  mixed.insert(
      mixed.find("/Gold["),
      "/Mix[/DeviceN[/Black/Leaf]/DeviceCMYK 7 0 R<</Colorants<</Leaf[/Separation/Leaf[/Lab<</WhitePoint[.96 1 "
      ".82]>>]<</FunctionType 2/Domain[0 1]/N 1/C0[100 0 0]/C1[50 -50 50]>>]>>>>]");
  EXPECT_NE(Converted(mixed, {Standard::X4}).find("/Lab"), std::string::npos);
  EXPECT_NE(Converted(mixed, {Standard::X1a}).find("/Leaf"), std::string::npos);
  EXPECT_EQ(Converted(mixed, {Standard::X1a}).find("/Lab"), std::string::npos);
  std::string bare = PdfWith("/Subtype/Square/AP<</N 6 0 R>>");
  bare.replace(bare.find("/Subtype/Form"), 13, 13, ' ');
  for (Standard const standard : {kArchive, Standard{Standard::X4}}) {
    EXPECT_NE(Converted(bare, standard).find("/Subtype/Form"), std::string::npos);
  }
  std::string odd = PdfWith("");
  odd.replace(odd.find("/Contents"), 29, "/Contents[4 0 R 5 0 R]       ");
  std::string const mended = Converted(odd, kArchive);
  EXPECT_LT(mended.find(']', mended.find("/Contents[")), mended.find(' ', mended.find("/Contents[")));
  std::string apart = PdfWith("", "", "", "100");
  apart.replace(apart.find("100 100"), 7, "7 0 R 9");
  EXPECT_NE(Converted(apart, kArchive).find("/MediaBox[0 0 100 9]"), std::string::npos);
  std::string listed = PdfWith("", "", "", "[<</Subtype/Link/Rect[0 0 9 9]>><</Subtype/Link/Rect[0 0 9 9]>>]");
  listed.replace(listed.find("[5 0 R]"), 7, " 7 0 R ");
  EXPECT_EQ(Converted(listed, {Standard::X1a}).find("/Link"), std::string::npos);
  std::string const objects = "<</Type/ObjStm/Length 3>>stream\nodd\nendstream";
  EXPECT_EQ(Converted(PdfWith("", "/PieceInfo 7 0 R", "", objects), {Standard::X1a}).find("/ObjStm"),
            std::string::npos);
  std::string const
      form = "<</Subtype/Form/BBox[0 0 9 9]/Resources<</ProcSet[/PDF]>>/Length 8>>stream\n/Half gs\nendstream",
      page = PdfWith("/Subtype/Square/AP<</N 7 0 R>>", "", "", form);
  EXPECT_NE(Converted(page, kArchive).find("/ProcSet[/PDF]/ExtGState<</Half"),
            std::string::npos);  // which only the page has
  // Readers that know no profiles would take its colors for RGB.
  std::string const lab(BuiltInProfile(ProfileCode(ColorProfile::LD50))->Bytes());
  std::string const profile = "<</N 3/Alternate[/Lab<</WhitePoint[.96 1 .82]>>]/Length " + std::to_string(lab.size()) +
                              ">>stream\n" + lab + "\nendstream";
  EXPECT_NE(Converted(PdfWith("", "/PieceInfo[/ICCBased 7 0 R]", "", profile), kArchive).find("/Alternate[/Lab"),
            std::string::npos);
  // A picture whose data are packed once more in a forbidden way.
  std::string const twice =
      "<</Filter[/AHx/LZW/DCT]/DecodeParms[null null<</ColorTransform 0>>]/Length 9>>stream\n"
      "80106020>\nendstream";
  EXPECT_NE(Converted(PdfWith("", "/PieceInfo 7 0 R", "", twice), kArchive).find("/DCTDecode"), std::string::npos);
  std::string const packed = "<</Filter[/Crypt/AHx]/Length 3>>stream\n41>\nendstream";
  EXPECT_NE(Converted(PdfWith("", "/PieceInfo 7 0 R", "", packed), kArchive).find("/Filter[/ASCIIHexDecode]"),
            std::string::npos);
}

// Without its own, no program knows an invoice as one.
TEST(Standards, KeepPropertiesThatTheFileDescribes) {
  auto const described = [](std::string const& name, std::string const& type) {
    return "<rdf:li rdf:parseType='Resource'><pdfaProperty:name>" + name + "</pdfaProperty:name>" +
           "<pdfaProperty:valueType>" + type + "</pdfaProperty:valueType></rdf:li>";
  };
  std::string const packet =
      "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' xmlns:i='urn:invoices' xmlns:o='urn:others' "
      "xmlns:dc='http://purl.org/dc/elements/1.1/' "
      "xmlns:pdfaExtension='http://www.aiim.org/pdfa/ns/extension/' "
      "xmlns:pdfaSchema='http://www.aiim.org/pdfa/ns/schema#' "
      "xmlns:pdfaProperty='http://www.aiim.org/pdfa/ns/property#'><rdf:Description i:Kind='INVOICE' i:Pages='two' "
      "i:Count='2' o:Kind='own' xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='1' "
      "pdfaid:amd='2005'><dc:date><rdf:Seq><rdf:li>2024</rdf:li><rdf:li>soon</rdf:li></rdf:Seq></dc:date><dc:creator>"
      "<rdf:Seq><rdf:li>Ann</rdf:li><rdf:li>Bob</rdf:li></rdf:Seq></dc:creator><dc:title><rdf:Alt><rdf:li "
      "xml:lang='x-default'>Bill</rdf:li><rdf:li "
      "xml:lang='de'>Rechnung</rdf:li></rdf:Alt></dc:title><o:List><rdf:Seq><rdf:li>1</rdf:li><rdf:li>2</rdf:li></"
      "rdf:Seq></o:List><m:History xmlns:m='http://ns.adobe.com/xap/1.0/mm/' "
      "xmlns:e='http://ns.adobe.com/xap/1.0/sType/ResourceEvent#'><rdf:Seq><rdf:li e:action='converted' e:other='x'/>"
      "<rdf:li rdf:parseType='Resource'><e:action>signed off</e:action><e:when>2023-05-06</e:when></rdf:li></rdf:Seq>"
      "</m:History><pdfaExtension:schemas><rdf:Bag><rdf:li "
      "rdf:parseType='Resource'>"
      "<pdfaSchema:namespaceURI>urn:invoices</pdfaSchema:namespaceURI><pdfaSchema:prefix>i</pdfaSchema:prefix>"
      "<pdfaSchema:property><rdf:Seq>" +
      described("Kind", "Text") + described("Pages", "Integer") + described("Count", "Integer") +
      described("&lt;", "Text") +
      "</rdf:Seq></pdfaSchema:property></rdf:li><rdf:li rdf:parseType='Resource'>"
      "<pdfaSchema:namespaceURI>http://www.aiim.org/pdfa/ns/id/</pdfaSchema:namespaceURI>"
      "<pdfaSchema:prefix>pdfaid</pdfaSchema:prefix><pdfaSchema:property><rdf:Seq>" +
      described("part", "Integer") + described("amd", "Text") +
      "</rdf:Seq></pdfaSchema:property></rdf:li></rdf:Bag></pdfaExtension:schemas></rdf:Description></rdf:RDF>";
  std::string const stream = "<</Length " + std::to_string(packet.size()) + ">>stream\n" + packet + "\nendstream";
  std::string pdf = PdfWith("", "/Metadata 7 0 R", "", stream);
  pdf.insert(pdf.rfind("/Root"), "/Info<</Author(Ann)>>");
  std::string const odd = PdfWith("", "/Metadata 7 0 R", "", "<</Length 4>>stream\n<a/>\nendstream");
  EXPECT_NE(Converted(odd, {Standard::A3}), "nothing");
  std::string const text = Converted(pdf, {Standard::A3});
  // But for what it says to follow.
  EXPECT_EQ(text.find("2005"), text.npos);
  EXPECT_EQ(text.find("soon"), text.npos);
  EXPECT_EQ(Converted(pdf, {Standard::X4}).find("pdfaid"), std::string::npos);
  EXPECT_NE(Converted(pdf, {Standard::A1}).find(">Ann; Bob<"), std::string::npos);
  for (char const* const kept :
       {">INVOICE</i:Kind>", ">2</i:Count>", "<pdfaSchema:schema>i<", ":name>Kind<", ">two</i:Pages>", ">own<",
        "<rdf:li>2</rdf:li>", ":valueType>seq Text<", ">2024<", ">Ann<", ">Bob<", ">converted<", ">signed off<",
        ">2023-05-06<", "\"x-default\">Bill<", "\"de\">Rechnung<"}) {
    EXPECT_NE(text.find(kept), text.npos) << kept;
  }
}

TEST(Standards, RefuseWhatWouldBeLost) {
  std::string const attached = "/Names<</EmbeddedFiles<</Names[(a)<</Type/Filespec/F(a)/EF<</F 7 0 R>>>>]>>>>",
                    file = "<</Length 1>>stream\na\nendstream";
  std::string const pdf = PdfWith("/Subtype/Link", attached, "", file);
  EXPECT_EQ("nothing", Converted(pdf, {Standard::A2}));
  std::string const archive = Converted(pdf, {Standard::A3});
  EXPECT_NE(archive.find("/AFRelationship"), std::string::npos);
  EXPECT_NE(archive.find("/application#2Foctet-stream"), std::string::npos);
  std::string made = attached;
  made.replace(made.find("/F(a)"), 5, "/F<FEFF0061002E006A006F0062006F007000740069006F006E0073>");
  for (Standard const standard : {Standard{Standard::A2}, Standard{Standard::X4}}) {
    std::string const form = Converted(PdfWith("", made, "", file), standard);
    EXPECT_NE(form, "nothing");
    EXPECT_EQ(form.find("/EmbeddedFiles"), form.npos);
  }
  std::string invoice = attached;
  invoice.replace(invoice.find("/F(a)"), 5, "/F(a.XML)");
  EXPECT_NE(Converted(PdfWith("", invoice, "", file), {Standard::A3}).find("/text#2Fxml"), std::string::npos);
  // One file, though the catalog and the tree describe it, each in a dictionary of its own, and one in more detail.
  std::string const single =
      Converted(PdfWith("", "/AF[<</F(a)/AFRelationship/Data/EF<</F 7 0 R>>>>]" + attached, "", file), {Standard::A3});
  EXPECT_NE(single.find("/AFRelationship/Data"), std::string::npos);
  EXPECT_EQ(single.find("/AFRelationship"), single.rfind("/AFRelationship"));
  // Whoever wants no annotations wants no files in them.
  ConversionOptions bare;
  bare.removesAnnotations = true;
  std::string const noted = PdfWith("/Subtype/FileAttachment/FS<</EF<</F 7 0 R>>>>", "", "", file);
  EXPECT_EQ("nothing", Converted(noted, {Standard::A2}));
  EXPECT_NE("nothing", Converted(noted, {Standard::A2}, bare));
  // Nobody sees the note here, and readers list no other files than those with a name.
  std::string const unseen = PdfWith("/Subtype/FileAttachment/F 32/FS<</F(a)/EF<</F 7 0 R>>>>", "", "", file);
  EXPECT_NE(Converted(unseen, {Standard::A3}).find("/EmbeddedFiles"), std::string::npos);
  // Content that unpacks to nothing.
  std::string const damaged = "<</Filter/FlateDecode/Length 4>>stream\nwhat\nendstream";
  EXPECT_EQ("nothing", Converted(PdfWith("", "/PieceInfo 7 0 R", "", damaged), {Standard::A2}));
  // Content that is damaged in its middle, behind which other readers find more.
  std::string broken = Deflate("0 0 9 9 re f", 0);
  broken[2] = 0;  // more follows
  std::string page = PdfWith("", "", broken.replace(broken.size() - 4, 4, "\7\7\7\7"));
  page.insert(page.find("<</Length") + 2, "/Filter/FlateDecode");
  EXPECT_EQ("nothing", Converted(page, {Standard::A2}));

  // Two inks of one name, and a number that could only be rounded.
  std::string const ink = "[/Separation/Spot/DeviceCMYK<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/N 1/C1";
  EXPECT_EQ("nothing",
            Converted(PdfWith("", "/PieceInfo[" + ink + "[0 1 1 0]>>]" + ink + "[1 0 1 0]>>]]"), {Standard::A2}));
  EXPECT_EQ("nothing", Converted(PdfWith("", "", "1 0 0 1 -40000 0 cm 40000.5 0 m 9 9 l S"), {Standard::A1}));

  // A transfer function, unless it changes nothing.
  for (auto const& [transfer, complies] : std::initializer_list<std::pair<char const*, bool>>{
           {"[/Identity/Identity/Identity/Identity]", true},
           {"<</FunctionType 2/Domain[0 1]/N 1>>", true},
           {"[/Identity/Identity/Identity<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>]", false}}) {
    std::string inverted = PdfWith("", "", "/Half gs 0 0 9 9 re f", transfer);
    inverted.replace(inverted.find("/ca .5"), 6, "/TR 7 0 R");
    EXPECT_EQ(complies, Converted(inverted, {Standard::A2}) != "nothing") << transfer;
  }

  ConversionOptions strict;
  strict.endsAtXfa = strict.needsOwnFonts = true;
  EXPECT_EQ("nothing", Converted(PdfWith("", "/AcroForm<</XFA(x)>>", ""), {Standard::A2}, strict));
  EXPECT_EQ("nothing", Converted(PdfWith(""), {Standard::A2}, strict));  // a font that nobody has
  ConversionOptions unheard;
  unheard.profile = u"Sepia";
  EXPECT_FAILS(BadArgument, Converted(PdfWith(""), {Standard::A2}, unheard));
}

// Whether what a file says of its fonts fits their programs.
TEST(Standards, LookIntoFonts) {
  std::string const program = BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf"),
                    composite =
                        "<</Subtype/Type0/BaseFont/ABCDEF+L/Encoding/Identity-H/DescendantFonts[<<"
                        "/Subtype/CIDFontType2/CIDSystemInfo<</Ordering(Identity)>>/CIDToGIDMap/Identity"
                        "/W[58[944]]/FontDescriptor 3 0 R>>]>>",
                    subset =
                        "<</Subtype/Type0/BaseFont/L/Encoding/Identity-H/DescendantFonts[<<"
                        "/Subtype/CIDFontType2/BaseFont/ABCDEF+L/CIDSystemInfo<</Ordering(Identity)>>/CIDToGIDMap"
                        "/Identity/W[58[944]]/FontDescriptor 3 0 R>>]>>",
                    simple =
                        "<</Subtype/TrueType/BaseFont/L/FirstChar 87/LastChar 87/Widths[944]"
                        "/FontDescriptor 3 0 R/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[88/Y]>>>>",
                    spelled =
                        "<</Subtype/TrueType/BaseFont/L/FirstChar 87/LastChar 87/Widths[944]"
                        "/FontDescriptor 3 0 R/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[88/uni0059]>>>>";
  struct {
    std::string const& font;
    FontCode code;
    std::string set;  // of the glyphs that the font is said to have
    size_t size;
    Standard::Kind standard;
    char const* fault;
  } const cases[] = {
      {composite, {58, 58, 2}, std::string(8, '\xFF'), program.size(), Standard::A1, ""},
      {composite,
       {58, 58, 2},
       std::string(7, '\xFF'),
       program.size(),
       Standard::A1,
       "does not say which glyphs it has"},
      {subset, {58, 58, 2}, "", program.size(), Standard::A1, "does not say which glyphs it has"},
      {composite, {58, 58, 2}, "", program.size(), Standard::A2, ""},
      {subset, {58, 58, 2}, "", program.size(), Standard::X1a, ""},
      {composite, {58, 58, 2}, "", program.size() - 1000, Standard::A2, "has a damaged program"},
      {simple, {87, 87, 1}, "", program.size(), Standard::A2, ""},
      {simple, {87, 87, 1}, "", program.size(), Standard::A1, "has no usual encoding"},
      {spelled, {87, 87, 1}, "", program.size(), Standard::A2, "has no usual encoding"},
  };
  for (auto const& test : cases) {
    TestDocument const document(MakePdf({"<</Type/Catalog>>", test.font, "<</Flags 32/FontFile2 4 0 R/CIDSet 5 0 R>>",
                                         Stream(program.substr(0, test.size)), Stream(test.set)}));
    EXPECT_EQ(test.fault, FaultOf(document.Object(2), {test.code}, {test.standard}));
  }
  // As the only font of a collection, which no document may have.
  std::string fonts("ttcf\0\1\0\0\0\0\0\1\0\0\0\x10", 16);
  fonts += program;
  for (size_t table = 16 + 12; table < 16 + 12 + 16u * static_cast<uint8_t>(program[5]); table += 16) {
    uint32_t place = 16;
    for (size_t i = 8; i < 12; i++) place += static_cast<uint8_t>(fonts[table + i]) << 8 * (11 - i);
    for (size_t i = 8; i < 12; i++) fonts[table + i] = static_cast<char>(place >> 8 * (11 - i));
  }
  TestDocument const document(
      MakePdf({"<</Type/Catalog>>", composite, "<</Flags 32/FontFile2 4 0 R>>", Stream(fonts)}));
  EXPECT_EQ("has a program of another kind", FaultOf(document.Object(2), {{58, 58, 2}}, {Standard::A2}));
  std::string const whole = BytesOnDisk(RESOURCES_DIR "/Font/texgyreheros-bold.otf");
  TestDocument const openType(MakePdf({"<</Type/Catalog>>", "<</Subtype/Type1/BaseFont/L/FontDescriptor 3 0 R>>",
                                       "<</FontFile3 4 0 R>>", Stream(whole, "/Subtype/Type1C")}));
  EXPECT_EQ("has a program of another kind", FaultOf(openType.Object(2), {}, {Standard::A2}));
  // Its CFF table alone, where the scale of its blue zones has no digits.
  size_t const entry = whole.find("CFF ") + 8;
  auto const numberAt = [&](size_t at) {
    size_t number = 0;
    for (size_t i = at; i < at + 4; i++) number = number << 8 | static_cast<uint8_t>(whole[i]);
    return number;
  };
  std::string bare = whole.substr(numberAt(entry), numberAt(entry + 4));
  auto const faultOfBare = [&] {
    TestDocument const document(MakePdf({"<</Type/Catalog>>",
                                         "<</Subtype/Type1/BaseFont/L/FirstChar 65/LastChar 65/Widths[722]"
                                         "/FontDescriptor 3 0 R>>",
                                         "<</FontFile3 4 0 R>>", Stream(bare, "/Subtype/Type1C")}));
    return FaultOf(document.Object(2), {}, {Standard::A2});
  };
  EXPECT_EQ("", faultOfBare());
  std::string const scale = "\x1E\xA0\x39\x63\xFF\x0C\x09";
  bare.replace(bare.find(scale), 5, "\x1E\xFF\x8B\x8B\x8B");
  EXPECT_EQ("has a damaged program", faultOfBare());
}

// Judges look for codes in the dictionary, and in the program only for the first one of each glyph.
TEST(Standards, NameGlyphsThatSeveralCodesShow) {
  CffFont font;
  font.name = "Twice";
  font.parts.emplace_back();
  font.glyphs = {{CffShape(0).Draw({})}};
  for (uint32_t code = 'A'; code <= 'E'; code++) {
    font.glyphs.push_back({CffShape(0.5).Draw({}), std::string(1, static_cast<char>(code)) + ".own", code});
  }
  std::string program = WriteCff(font);
  std::string const codes("\0\5ABCDE", 7), withExtra("\x80\1A\1a\1\x87", 7);  // "a" for the first name of its own
  program.replace(program.find(codes), codes.size(), withExtra);
  std::string const text = Converted(
      MakePdf({
          "<</Type/Catalog/Pages 2 0 R>>",
          "<</Type/Pages/Kids[3 0 R]/Count 1>>",
          "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>",
          Stream("BT /F 9 Tf (a) Tj ET"),
          "<</Type/Font/Subtype/Type1/BaseFont/Twice/FirstChar 97/LastChar 97/Widths[500]/FontDescriptor 6 0 R>>",
          "<</Type/FontDescriptor/FontName/Twice/Flags 4/FontFile3 7 0 R>>",
          Stream(program, "/Subtype/Type1C"),
      }),
      {Standard::A2});
  EXPECT_NE(text.find("/Differences[97/A.own]"), text.npos) << text;
}

// As each page of a recognised scan has its own: archives grew by a program for each.
TEST(Standards, EmbedFontsThatSayTheSameOnce) {
  ThrowErrors const errors;
  std::string const font = "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>>>>>",
                    page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents ";
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>", page + "5 0 R" + font,
               page + "6 0 R" + font, Stream("BT /F 9 Tf (a) Tj ET"), Stream("BT /F 9 Tf (b\t) Tj ET")}));
  std::optional<CoreDoc> const clone = ConvertToStandard(Document::Of(document), {Standard::A2, true}, {});
  ASSERT_TRUE(clone);
  TestDocument const closed(*clone);
  std::set<uint64_t> programs;
  for (int32_t i = 0; i < 2; i++) {
    QorObj one = Document::Of(*clone).Part<Pages>().At(i);
    for (char const* const key : {"Resources", "Font", "F"}) one = GetEntry(one, MakeAtom(key));
    programs.insert(GetEntry(one, MakeAtom("FontDescriptor")).value);
    for (uint32_t const code : {'a', 'b'}) EXPECT_TRUE(Font::Of(one)->GlyphOf({code, code}));
  }
  EXPECT_EQ(programs.size(), 1u);
}

// Wherever they are written.
TEST(Standards, EmbedTheFontsThatGlyphsAreMadeOf) {
  std::string const resources = "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>>>",
                    font =
                        "<</Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97"
                        "/Widths[66.199997]/Encoding<</Differences[97/a]>>/CharProcs<</a 5 0 R>>";
  for (bool const isOfFont : {true, false}) {
    std::string const page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</Q" +
                             font + (isOfFont ? resources : "") + ">>>>>>>>";
    // Whose colors mean nothing, and whose box stands on its head.
    std::string const glyph = Stream("0 0 0 9 9 0 d1 1 0 0 rg BT /F 9 Tf (a) Tj ET", isOfFont ? "" : resources),
                      pdf = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>", page,
                                     Stream("BT /Q 9 Tf (a) Tj ET"), glyph});
    for (Standard const standard : {Standard{Standard::A2}, Standard{Standard::A1}, Standard{Standard::X1a}}) {
      std::string const text = Converted(pdf, standard);
      EXPECT_NE(text.find("+Times-Roman"), text.npos) << isOfFont;
      EXPECT_EQ(text.find("/BaseFont/Times-Roman"), text.npos) << isOfFont;
    }
  }
}

// Other readers take the size of such a font from its first glyph, although nothing shows that one. Whether letters
// stand on their heads tells where the words are that they make. Some know letters that are called by their numbers
// only where these names stand in a row.
TEST(Standards, KeepTheSizeAndLettersOfFontsMadeOfGlyphs) {
  for (std::string const sign : {"", "-"}) {
    std::string const font = "<</Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[.002 0 0 " + sign +
                             ".002 0 0]/FirstChar 0/LastChar 2/Widths[500 200 200]"
                             "/Encoding<</Differences[0/none/97/98]>>/CharProcs<</none 5 0 R/97 6 0 R/98 6 0 R>>"
                             "/Resources<<>>>>";
    std::string const text =
        Converted(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                           "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R"
                           "/Resources<</Font<</Q" +
                               font + ">>>>>>",
                           Stream("BT /Q 9 Tf <0102> Tj ET"), Stream("500 0 d0"), Stream("200 0 d0 0 0 9 9 re f")}),
                  {Standard::A2});
    EXPECT_NE(text.find("[1/97/98 0/none]"), text.npos) << text;
    EXPECT_NE(text.find("/FontMatrix[.001 0 0 " + sign + ".001 0 0]"), text.npos) << text;
  }
}

// Readers tell ligatures without text by their shapes, which only a procedure that begins with them shows at once.
TEST(Standards, KeepTheShapesOfGlyphsThatNeedNoOtherSize) {
  std::string const font =
      "<</Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[.00100000005 0 0 -.00100000005 0 0]/FirstChar 32/LastChar 33"
      "/Widths[500 200]/Encoding<</Differences[32/g1/g2]>>/CharProcs<</g1 5 0 R/g2 6 0 R>>/Resources<<>>>>";
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</Q" + font + ">>>>>>",
               Stream("BT /Q 9 Tf (! !) Tj ET"), Stream(""), Stream("200 0 0 0 9 9 d1\n0 0 9 9 re f")}));
  std::optional<CoreDoc> const clone = ConvertToStandard(Document::Of(document), {Standard::A2}, {});
  ASSERT_TRUE(clone);
  TestDocument const closed(*clone);
  QorObj one = Document::Of(*clone).Part<Pages>().At(0);
  for (char const* const key : {"Resources", "Font", "Q"}) one = GetEntry(one, MakeAtom(key));
  QorObj const glyph = Font::Of(one)->ProcedureOf({'!', '!', 1});
  EXPECT_EQ(ReadAll(*OpenStream(glyph, StreamMode::Decoded)), "200 0 0 0 9 9 d1\n\n0 0 9 9 re f");
}

// A form that names what its page has, as several pages mean different things by the name.
TEST(Standards, GiveContentTheResourcesOfItsPage) {
  ThrowErrors const errors;
  std::string const page =
                        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 6 0 R/Resources<</XObject<</X 7 0 R>>",
                    ink = "/ColorSpace<</C[/Separation/", tint = "/DeviceCMYK 8 0 R]>>>>>>";
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3>>", page + ink + "One" + tint,
       page + ink + "Two" + tint, page + "/Font<<>>" + ink + "Two" + tint, "<</Length 5>>stream\n/X Do\nendstream",
       "<</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Length 25>>stream\n/C cs 1 scn 0 0 9 9 re f \nendstream",
       "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 1 1 0]/N 1>>"}));
  std::optional<CoreDoc> const clone = ConvertToStandard(Document::Of(document), {Standard::A2}, {});
  ASSERT_TRUE(clone);
  TestDocument const closed(*clone);
  auto const formOf = [&](int32_t index) {
    QorObj const resources = GetEntry(Document::Of(*clone).Part<Pages>().At(index), Names::Resources);
    QorObj form;
    EnumerateEntries(GetEntry(resources, Names::XObject), [&](QorObj, QorObj one) { return !(form = one); });
    return form;
  };
  auto const inkOf = [](QorObj form) {
    QorObj const spaces = GetEntry(GetEntry(form, Names::Resources), Names::ColorSpace);
    return std::string(AtomText(GetName(GetItem(GetEntry(spaces, MakeAtom("C")), 1))));
  };
  EXPECT_EQ("One", inkOf(formOf(0)));
  EXPECT_EQ("Two", inkOf(formOf(1)));
  EXPECT_EQ(formOf(1), formOf(2));
}

// Also where no program tells what the codes mean.
TEST(Standards, TellWhatTextMeans) {
  std::string const composite = "/Subtype/Type0/BaseFont/Unheard/DescendantFonts[<</Subtype/CIDFontType2/BaseFont/",
                    identity = "/CIDSystemInfo<</Ordering(Identity)>>>>]/Encoding/Identity-H";
  struct {
    std::string font;
    std::string text;
    char16_t const* meaning;  // null: the text would vanish
  } const cases[] = {
      {"/Subtype/Type1/BaseFont/Times-Roman/Encoding<</Differences[2/fi]>>", "\2", u"fi"},
      {"/Subtype/Type1/BaseFont/Unheard/Encoding<</Differences[2/fi]>>", "\2", u"fi"},
      {"/Subtype/Type1/BaseFont/Unheard/Encoding<</Differences[2/.notdef]>>/FirstChar 2/Widths[500]", "\2", u" "},
      {"/Subtype/Type1/BaseFont/Unheard/Encoding<</Differences[2/g2]>>", "\2", nullptr},
      {composite + "Unheard" + identity, {"\0,", 2}, u"I"},  // as most fonts count their glyphs
      {composite + "Arial" + identity, {"\0,", 2}, u"I"},
      {composite + "Arial" + identity, "\2N", nullptr},
      {composite + "Unheard/CIDSystemInfo<</Ordering(CNS1)>>>>]/Encoding/UniGB-UCS2-H", "\x65\x87", u"\u6587"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.font + test.text);
    std::string const pdf =
        MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</F<</Type/Font" +
                     test.font + ">>>>>>>>",
                 Stream("BT /F 9 Tf (" + test.text + ") Tj ET")});
    TestDocument const document(pdf);
    std::optional<CoreDoc> const clone = ConvertToStandard(Document::Of(document), {Standard::A2, true}, {});
    ASSERT_EQ(test.meaning != nullptr, clone.has_value());
    if (!clone) continue;
    TestDocument const closed(*clone);
    QorObj font = Document::Of(*clone).Part<Pages>().At(0);
    for (char const* const key : {"Resources", "Font", "F"}) font = GetEntry(font, MakeAtom(key));
    std::string_view text = test.text;
    EXPECT_EQ(test.meaning, Font::Of(font)->TextOf(Font::Of(font)->Next(text)));
  }
  // People go on writing with the fonts of fields.
  TestDocument const form(PdfWith("/Subtype/Widget/FT/Tx/T(a)/V(b)/DA(/F 9 Tf)/AP<</N 6 0 R>>",
                                  "/AcroForm<</Fields[5 0 R]/DR<</Font<</F<</Type/Font/Subtype/TrueType/BaseFont/Arial"
                                  "/Encoding/WinAnsiEncoding>>>>>>>>"));
  TestDocument const archive(*ConvertToStandard(Document::Of(form), {Standard::A2, true}, {}));
  QorObj font = Document::Of(archive).Store().Catalog();
  for (char const* const key : {"AcroForm", "DR", "Font", "F", "ToUnicode"}) font = GetEntry(font, MakeAtom(key));
  CharacterMap::Shared const map = ReadCharacterMap(font);
  EXPECT_EQ(map ? map->TextOf('z') : u"", u"z");
}

// Its font is on no machine, and has widths of its own.
// Also where the font says no widths, by which readers part them.
TEST(Standards, KeepTextInPlace) {
  ThrowErrors const errors;
  for (std::string const& pdf : {PdfWith(""), PdfWithoutWidths("ill at ease", LeftOut::AllWidths),
                                 PdfWithoutWidths("ill at ease", LeftOut::SomeWidths)}) {
    TestDocument const document(pdf);
    std::optional<CoreDoc> const clone = ConvertToStandard(Document::Of(document), {Standard::A2, true}, {});
    ASSERT_TRUE(clone);
    TestDocument const closed(*clone);
    auto const wordsOf = [](CoreDoc doc, int32_t page = 0) {
      PageWords const found = FindWords(Document::Of(doc), Document::Of(doc).Part<Pages>().At(page), {});
      std::vector<std::u16string> words;
      for (Word const& word : found.words) words.emplace_back(found.TextOf(word));
      return words;
    };
    EXPECT_EQ(wordsOf(document), wordsOf(*clone));
    RARuziv::InsertPages(*clone, 0, document, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    Folder const folder;
    Save(*clone, Target(SaveFlags::Full, folder / "longer.pdf"));
    EXPECT_EQ(wordsOf(document), wordsOf(*clone, 1));
  }
}

}  // namespace
