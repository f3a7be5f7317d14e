// Content that filters rewrite, and the flattening of layers, which is one of them.
#include <functional>

#include "engine/api/page_pde_content.h"
#include "engine/api/raruziv_layers.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/editing/operator_filter.h"
#include "engine/objects/object.h"
#include "tests/engine/save_support.h"

namespace {

// Two pages: the first has the content, the second draws X. The layer of /On is object 5 and shown, that of /Off is 6.
std::string WithLayers(std::string const& content) {
  // The object number of the layer is left open: "5 0 R" makes a shown picture, "6 0 R" a hidden
  // one. Eight gray samples of 8 bits need exactly 8 bytes, which is why "KEPT I  " is padded with
  // two spaces.
  std::string const picture = "/Subtype/Image/Width 8/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/OC ";
  // The place of a string in this list is its object number, starting at 1, so adding one in the
  // middle shifts all references behind it. SECRET marks what flattening the whole document must
  // remove, KEPT what it must leave. The private data in PieceInfo and the alternate texts in the
  // structure tree bear such marks too, because they can repeat hidden content outside the content
  // streams.
  return MakePdf({
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]>>>>/StructTreeRoot 19 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources 9 0 R>>",
      "<</Type/Page/Parent 2 0 R/Contents 7 0 R/Annots[14 0 R 15 0 R]/PieceInfo<</A<</Private(SECRET I)>>>>>>",
      "<</Type/Page/Parent 2 0 R/Contents 8 0 R>>",
      "<</Type/OCG/Name(on)>>",
      "<</Type/OCG/Name(off)>>",
      Stream(content),
      Stream("/X Do"),
      "<</Font<</F 10 0 R>>/Properties<</On 5 0 R/Off 6 0 R>>/XObject<</X 11 0 R/Y 12 0 R/Z 13 0 R/I 17 0 R/J 18 0 R>>"
      "/Pattern<</P 16 0 R>>/ColorSpace<</C/Pattern>>>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 65/Widths[500 500 500 500]>>",
      Stream("1 1 1 1 re f /OC /Off BDC (SECRET X) Tj EMC", "/Subtype/Form/BBox[0 0 9 9]/Resources 9 0 R"),
      Stream("(SECRET Y) Tj", "/Subtype/Form/BBox[0 0 9 9]/OC 6 0 R"),
      Stream("2 2 2 2 re f", "/Subtype/Form/BBox[0 0 9 9]/OC 5 0 R"),
      "<</Type/Annot/Subtype/Square/Rect[0 0 9 9]/OC 6 0 R/Contents(SECRET A)>>",
      "<</Type/Annot/Subtype/Square/Rect[0 0 9 9]/AP<</N 11 0 R>>>>",
      Stream("/OC /Off BDC 0 0 1 1 re f (SECRET P) Tj EMC 3 3 1 1 re f",
             "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources 9 0 R"),
      Stream("KEPT I  ", picture + "5 0 R"),
      Stream("SECRET J", picture + "6 0 R"),
      "<</K[20 0 R 21 0 R 22 0 R 23 0 R 24 0 R]>>",
      "<</S/P/P 19 0 R/Pg 3 0 R/K 0/Alt(SECRET 0)>>",
      "<</S/Figure/P 19 0 R/Pg 3 0 R/K 1/Alt(SECRET 1)>>",
      "<</S/Figure/P 19 0 R/Pg 3 0 R/K 2/Alt(KEPT 2)>>",
      "<</S/P/P 19 0 R/Pg 3 0 R/K<</Type/MCR/Stm 11 0 R/MCID 0>>/Alt(KEPT X)>>",
      "<</S/P/P 19 0 R/Pg 3 0 R/K<</Type/MCR/Stm 12 0 R/MCID 0>>/Alt(SECRET Y)>>",
  });
}

// Pairs each acquired page with its release. Declare it after the document, as the tests do, so
// that it is destroyed first and the page is given back while the document still exists.
struct OpenPage {
  OpenPage(CoreDoc doc, int32_t index) : page(RARuziv::AcquirePage(doc, index)) {}
  ~OpenPage() { RARuziv::ReleasePage(page); }
  operator CorePage() const { return page; }
  CorePage page;
};

// Results are compared as spelled, spaces included. Operators that stay keep their own spelling,
// such as 1.0 and .50, and the state that hidden operators set stays as long as something visible
// may depend on it. A hidden path is not painted, but if it clips or was begun by visible
// operators it must still be ended, hence the n in place of f or S.
TEST(Flattening, LeavesWhatIsShownAndTheStateForIt) {
  struct {
    char const *before, *after;
  } const kCases[] = {
      {"0 0 1.0 1 re f", "0 0 1.0 1 re f"},
      {"/OC /On BDC 01 g 0 0 1 1 re f EMC 2 2 1 1 re f", " 01 g 0 0 1 1 re f  2 2 1 1 re f"},
      {"/OC /Off BDC .50 g 0 0 1 1 re f EMC 2 2 1 1 re f", ".50 g 2 2 1 1 re f"},
      // What is undone leaves nothing; what goes on beyond the end does.
      {"/OC /Off BDC q 2 w 0 0 m 1 1 l S Q BT /F 9 Tf 5 5 Td (A) Tj ET /Span BMC EMC q EMC 2 2 1 1 re f Q",
       "/F 9 Tf q 2 2 1 1 re f Q"},
      {"/OC /Off BDC 0 0 5 5 re W f 1 1 m 2 2 l S EMC 2 2 1 1 re f", "0 0 5 5 re W n 2 2 1 1 re f"},
      {"3 3 1 1 re /OC /Off BDC 0 0 1 1 re f EMC 2 2 1 1 re f", "3 3 1 1 re 0 0 1 1 re n 2 2 1 1 re f"},
      // Hidden text still moves what follows it.
      {"BT /F 10 Tf (A) Tj /OC /Off BDC (AB) Tj EMC (C) Tj ET", "BT /F 10 Tf (A) Tj  [-1000] TJ (C) Tj ET"},
      {"BT /F 10 Tf /OC /Off BDC 3 4 TD 1 2 (A) \" EMC (C) Tj ET",
       "BT /F 10 Tf -4 TL 1 Tw 2 Tc 3 8 Td [-700] TJ (C) Tj ET"},
      // One number remains of each gap, whatever it had.
      {"BT /F 10 Tf (A) Tj /OC /Off BDC (A) Tj 9 0 Td [(B) 30 (A)] TJ EMC /OC /Off BDC (B) Tj 5 Ts EMC [(C)] TJ ET",
       "BT /F 10 Tf (A) Tj  5 Ts 9 0 Td [-1470] TJ [ (C) ] TJ ET"},
      {"/OC /Off BDC 0 0 1 1 re f", ""},
      {"/OC /Off BDC /OC /On BDC 0 0 1 1 re f EMC 1 1 1 1 re f EMC 2 2 1 1 re f", " 2 2 1 1 re f"},
  };
  // Letters are 500 thousandths wide, so a hidden (AB) becomes [-1000] TJ; negative numbers move
  // to the right. In the case with the quote operator, 3 4 TD sets the leading to -4, the quote
  // moves a line further, which makes 3 8 Td, and A takes 5 points plus 2 of character spacing: 7
  // points at size 10 are -700. In the case after it, B, 30, A and the later B add up to -500 + 30
  // - 500 - 500 = -1470, while the A before the Td needs no gap, as Td starts from the line's
  // beginning.
  for (auto const& test : kCases) {
    TestDocument const document(WithLayers(test.before));
    ThrowErrors const throws;
    OpenPage const page(document, 0);
    // The result is 1 even for the first case, where there is nothing to flatten.
    EXPECT_EQ(RARuziv::FlattenPageContent(page, {}), 1);
    EXPECT_EQ(ContentOf(document, 0), test.after) << test.before;
  }
}

TEST(Flattening, TakesWhatIsHiddenOutOfTheFile) {
  // Each way to be hidden occurs: an image and a form with their own /OC, marked content within a
  // form, on the page and in a pattern's tile. Figure 1 holds nothing but the hidden image, so its
  // tag must go with its alternate text; figure 2 also has a visible rectangle and keeps both.
  std::string const content =
      "/I Do /J Do /Y Do /Z Do /X Do /OC /Off BDC /P <</MCID 0>> BDC (SECRET) Tj EMC EMC /C cs /P scn 0 0 9 9 re f "
      "/Figure <</MCID 1>> BDC /J Do EMC /Figure <</MCID 2>> BDC /J Do 0 0 1 1 re f EMC";
  TestDocument const document(WithLayers(content));
  ThrowErrors const throws;
  OpenPage const page(document, 0);
  // Acquired before flattening and held across it, so that both counts come from the same handle.
  CoreContent const held = PagePDEContent::AcquireContent(page, 0);
  EXPECT_EQ(ZURIdidRead::GetElementCount(held), 9);
  EXPECT_EQ(RARuziv::FlattenDocumentContent(document, RARuziv::GetDocumentContext(document)), 1);
  EXPECT_EQ(ZURIdidRead::GetElementCount(held), 6);  // who holds the content sees it as it is now
  PagePDEContent::ReleaseContent(page, held);

  Folder const folder;
  std::string const path = folder / "flat.pdf";
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy | SaveFlags::Uncompressed, path));
  std::string const text = ReadFile(path);
  EXPECT_EQ(text.find("SECRET"), std::string::npos);
  EXPECT_EQ(text.find("/OC"), std::string::npos);
  for (char const* const kept : {"KEPT I", "KEPT 2", "KEPT X"}) EXPECT_NE(text.find(kept), std::string::npos) << kept;
  EXPECT_NE(ContentOf(document, 1), "/X Do");  // it has a copy without what was hidden
}

// What callers take out of a page is not described any more.
TEST(Tags, GoWithTheirContent) {
  // The elements are, by index, the rectangle tagged 0, the rectangle tagged 2, the form X and the
  // form Y.
  TestDocument const document(
      WithLayers("/P <</MCID 0>> BDC 0 0 1 1 re f EMC /P <</MCID 2>> BDC 1 1 1 1 re f EMC /X Do /Y Do"));
  ThrowErrors const throws;
  OpenPage const page(document, 0);
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);
  // The higher index goes first, since removing element 0 would move Y from 3 to 2.
  for (int32_t const index : {3, 0}) ZURIdidWrite::RemoveElement(content, index);
  PagePDEContent::WriteContent(page, 0);
  PagePDEContent::ReleaseContent(page, content);
  Folder const folder;
  std::string const path = folder / "less.pdf";
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy | SaveFlags::Uncompressed, path));
  std::string const text = ReadFile(path);
  // The second text includes Alt( because "(SECRET Y)" is also what form 12 itself draws, and this
  // test demands nothing of that stream. Only the tag that described the form on the page has to
  // go.
  for (char const* const gone : {"SECRET 0", "Alt(SECRET Y"}) EXPECT_EQ(text.find(gone), std::string::npos) << gone;
  for (char const* const kept : {"KEPT 2", "KEPT X"}) EXPECT_NE(text.find(kept), std::string::npos) << kept;
}

// Both pages draw form 11, which has a hidden part. Flattening the first page alone must therefore
// not edit the form in place, or the second page would change with it.
TEST(Flattening, ChangesNothingElse) {
  TestDocument const document(WithLayers("/X Do"));
  ThrowErrors const throws;
  OpenPage const page(document, 0);
  std::string const form = TextOf(document.Object(11));
  RARuziv::FlattenPageContent(page, {});
  EXPECT_EQ(ContentOf(document, 1), "/X Do");
  EXPECT_EQ(TextOf(document.Object(11)), form);

  // What cannot be done leaves the page alone.
  std::string const clip = "BT /F 9 Tf 7 Tr /OC /Off BDC (A) Tj EMC ET";
  // Text render mode 7 adds letters to the clipping path, which takes effect at ET. Taking out the
  // hidden letter would change the clip for what follows, and a plain gap cannot stand in for
  // that, so the call is refused and the content must be as before.
  TestDocument const refused(WithLayers(clip));
  OpenPage const other(refused, 0);
  EXPECT_FAILS(Unsupported, RARuziv::FlattenPageContent(other, {}));
  EXPECT_EQ(ContentOf(refused, 0), clip);
}

// Whoever writes another filter begins like this.
TEST(Filters, ReplaceDropAndAddOperators) {
  class Redder : public OperatorFilter {
   public:
    using OperatorFilter::OperatorFilter;
    void TakeOperator(Operator const& op) override {
      OperatorFilter::TakeOperator(op);
      // The range of an operator includes its operands: ".50 g" is replaced as a whole, not just
      // the g.
      if (op.name == "g") Replace(op.range, "1 0 0 rg");
      if (op.name == "w") Drop(op.range);
      // An empty range at the operator's begin inserts text ahead of it and keeps the operator.
      if (op.name == "S") Replace({op.range.begin, op.range.begin}, "5 w");
    }
  };
  TestDocument const opened(WithLayers(".50 g(x)Tj 1 w 0 0 m 9 9 l S%end\n/P1 foo"));
  Document& document = Document::Of(opened.doc);
  Redder filter(document);
  // Rewrite only gathers the changes; the document stays as it is until Apply. The comment after S
  // and the unknown operator foo must come through both steps.
  filter.Rewrite({document.Part<Pages>().At(0)});
  EXPECT_EQ(ContentOf(opened, 0), ".50 g(x)Tj 1 w 0 0 m 9 9 l S%end /P1 foo");  // not yet
  filter.Apply();
  EXPECT_EQ(ContentOf(opened, 0), "1 0 0 rg(x)Tj  0 0 m 9 9 l 5 w S%end /P1 foo");
}

// Others may show it.
TEST(Filters, LeaveContentAloneThatCannotBeUnpacked) {
  TestDocument const opened(WithLayers("1 g"));
  Document& document = Document::Of(opened.doc);
  QorObj const page = document.Part<Pages>().At(0);
  for (char const* const filter : {"OtherDecode", "DCTDecode"}) {
    ThrowErrors const throws;
    // Object 7 is the content of the first page. Only its Filter entry is changed, the second
    // round overwriting the first; DCTDecode is a known filter, but yields image samples and no
    // operators.
    PutEntry(opened.Object(7), Names::Filter, NewName({}, Name(filter)));
    EXPECT_EQ(StatusOf([&] { OperatorFilter(document).Rewrite({page}); }), EngineError::Unsupported) << filter;
    EXPECT_EQ(StatusOf([&] { document.Part<LiveContent>().OfPage(page); }), EngineError::Unsupported) << filter;
  }
}

// Drops all letters that begin within a stretch of the page, from 5 to 12 points.
class Eraser : public OperatorFilter {
 public:
  using OperatorFilter::OperatorFilter;
  // Uses of a form or pattern with the same text here share one rewritten copy; others are treated
  // apart. What is erased depends on the position on the page, so the matrix has to be part of it.
  std::string UseOf(GraphicState const& state) override { return SpellMatrix(state.matrix); }
  void TakeText(ShownText const& text) override {
    // The position is where a letter begins, with 5 included and 12 not. Of letters at 0, 5, 10
    // and 15 the second and third go, even though the third reaches to 15.
    DropLetters(text, [](FontCode, Matrix const& glyph, Point) { return glyph.e >= 5 && glyph.e < 12; });
  }
};

TEST(Filters, DropLettersWithoutATraceOfTheirWidths) {
  struct {
    char const *before, *after;  // what "BT /F 10 Tf" goes on with; letters are 5 points wide
  } const kCases[] = {
      {"(ABCD) Tj", "[(A)-1000(D)] TJ"},
      {"[(AB) 10 (CD) 20 (A)] TJ", "[(A)-990(D)20(A)] TJ"},
      {"(AB) Tj [(C) -500] TJ (D) Tj", "[(A)] TJ  [-1500] TJ (D) Tj"},
      {"(AB) Tj 2 Ts 10 0 Td (C) Tj 6 0 Td (D) Tj", "[(A)] TJ 2 Ts    16 0 Td (D) Tj"},
      {"(AB) Tj 1 0 0 1 9 9 Tm (C) Tj 7 0 Td [(D)] TJ", "[(A)] TJ    1 0 0 1 16 9 Tm [ (D) ] TJ"},
      {"9 TL (AB) Tj T* (AB) ' (AD) Tj", "9 TL [(A)] TJ  0 -18 Td [(A)] TJ [-1000(D)] TJ"},
      {"(A) Tj 1 2 (AB) \"", "(A) Tj 1 Tw 2 Tc T* [(A)] TJ"},
      {"(AB) Tj ET BT (A) Tj", "[(A)] TJ ET BT (A) Tj"},
      {"20 0 Td (ABCD) Tj", "20 0 Td (ABCD) Tj"},
  };
  // Dropped letters leave one number for their joint width. In the second case C begins at 9.9, so
  // B, 10 and C make -500 + 10 - 500 = -990. A gap is dropped where Td, Tm, T* or ET sets the
  // position anew, and moves with nothing left between them are merged: 10 0 Td and 6 0 Td become
  // 16 0 Td. In the case with 9 TL, T* and the apostrophe give 0 -18 Td, and the dropped B and the
  // next A, which begins at 10, make up -1000.
  for (auto const& test : kCases) {
    std::string const begin = "BT /F 10 Tf ";
    TestDocument const opened(WithLayers(begin + test.before + " ET"));
    Eraser filter(Document::Of(opened.doc));
    filter.Rewrite({Document::Of(opened.doc).Part<Pages>().At(0)});
    filter.Apply();
    EXPECT_EQ(ContentOf(opened, 0), begin + test.after + " ET") << test.before;
  }
}

// What lies in forms, patterns and annotations changes where it is under the stretch, and only there.
TEST(Filters, GetEachUseForItself) {
  // The letters begin at 0, 5 and 10, so an unmoved use loses B and C. Moved by 50, as in the
  // second use of the form, they begin at 50 and nothing is lost.
  std::string const forms = "/A Do q 1 0 0 1 50 0 cm /A Do Q /A Do", tiles = "/C cs /P scn 0 0 9 9 re f",
                    text = "BT /F 10 Tf (ABC) Tj ET", changed = "BT /F 10 Tf [(A)] TJ ET";
  // With forms, the page and both annotations use object 7. With tiles, the pattern Q differs from
  // P only by a matrix that moves it by 20, out of the stretch.
  for (bool const areForms : {true, false}) {
    TestDocument const opened(MakePdf({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]/Resources 5 0 R>>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[<</Subtype/Stamp/Rect[0 0 99 99]/AP<</N 7 0 R>>>>"
        "<</Subtype/Stamp/Rect[50 0 149 99]/AP<</N 7 0 R>>>>]>>",
        Stream(areForms ? forms : tiles + " /Q scn 0 0 9 9 re f"),
        "<</Font<</F 6 0 R>>/XObject<</A 7 0 R>>/Pattern<</P 8 0 R/Q 9 0 R>>/ColorSpace<</C/Pattern>>>>",
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 65/Widths[500 500 500 500]>>",
        Stream(text, "/Subtype/Form/BBox[0 0 99 99]"),
        Stream(text, "/PatternType 1/PaintType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources 5 0 R"),
        Stream(text, "/PatternType 1/PaintType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources 5 0 R/Matrix[1 0 0 1 20 0]"),
    }));
    Document& document = Document::Of(opened.doc);
    QorObj const page = document.Part<Pages>().At(0);
    Eraser filter(document);
    filter.Rewrite({page});
    filter.Apply();
    // The two unmoved uses share one new name, and the moved one keeps the old name and with it
    // the untouched original.
    EXPECT_EQ(ContentOf(opened, 0), areForms ? "/NX1 Do q 1 0 0 1 50 0 cm /A Do Q /NX1 Do"
                                             : "/C cs /NP1 scn 0 0 9 9 re f /Q scn 0 0 9 9 re f");
    QorObj const category = GetEntry(GetEntry(page, Names::Resources), areForms ? Names::XObject : Names::Pattern);
    EXPECT_EQ(ContentSource::OfStream(GetEntry(category, MakeAtom(areForms ? "NX1" : "NP1"))).text, changed);
    // The first annotation's Rect equals the BBox of its form, so the letters stay where they are;
    // the second is 50 further right. Both began with the same form, so the first must get a copy
    // of its own.
    for (int i : {0, 1}) {
      QorObj const look = GetEntry(GetEntry(GetItem(GetEntry(page, Names::Annots), i), Names::AP), Names::N);
      EXPECT_EQ(ContentSource::OfStream(look).text, i ? text : changed);
    }
  }
}

// Browsers write icons as fonts without resources, which show what the page around has.
TEST(Filters, GivePagesOneFontOfGlyphs) {
  struct Tidier : OperatorFilter {
    using OperatorFilter::OperatorFilter;
    // Without this the unused graphics states A and B would stay in the resources, and the pages
    // would still differ in them.
    bool DropsUnused() const override { return true; }
  };
  // Ends within a dictionary, right after the slash of a name, so that each page can add its own
  // graphics state.
  std::string const page = "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</Font<</F 6 0 R>>/ExtGState<</";
  TestDocument const opened(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]>>",
      page + "A<</LW 1>>>>>>>>",
      page + "B<</LW 2>>>>>>>>",
      Stream("BT /F 10 Tf (A) Tj ET"),
      "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 1 1]/FirstChar 65/Widths[1]"
      "/Encoding<</Differences[65/a]>>/CharProcs<</a 7 0 R>>>>",
      Stream("1 0 d0 0 0 1 1 re f"),
  }));
  Document& document = Document::Of(opened.doc);
  std::vector<QorObj> const pages = document.Part<Pages>().All();
  Tidier filter(document);
  filter.Rewrite(pages);
  filter.Apply();
  auto const fontsOf = [](QorObj one) { return GetEntry(GetEntry(one, Names::Resources), Names::Font); };
  // The glyph paints a plain rectangle and needs nothing from either page, so one font serves both
  // although their resources began differently.
  EXPECT_EQ(GetEntry(fontsOf(pages[0]), MakeAtom("F")), GetEntry(fontsOf(pages[1]), MakeAtom("F")));
}

TEST(Pages, TellWhetherTheyAreTransparent) {
  struct {
    char const* content;
    bool isTransparent, isWithAnnotations;
  } const kCases[] = {
      {"/G gs 0 0 m 9 9 l S", false, true},  // half transparent when it fills
      {"/G gs 0 0 1 1 re f", true, true},
      {"/C cs /P scn 0 0 1 1 re f", true, true},
      {"/X Do", false, true},
  };
  // The state G has /ca, which applies to filling only, so the stroke in the first case stays
  // opaque. A tile that fills with G counts, but a transparency group with only opaque content
  // does not. The annotation's look fills with G too, which makes the second answer true in each
  // case.
  for (auto const& test : kCases) {
    TestDocument const document(MakePdf({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R/Annots[8 0 R]>>",
        Stream(test.content),
        "<</ExtGState<</G<</ca .5>>>>/ColorSpace<</C/Pattern>>/Pattern<</P 6 0 R>>/XObject<</X 7 0 R>>>>",
        Stream("/G gs 0 0 1 1 re f", "/PatternType 1/PaintType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources 5 0 R"),
        Stream("0 0 1 1 re f", "/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency>>"),
        "<</Type/Annot/Subtype/Square/Rect[0 0 9 9]/AP<</N 9 0 R>>>>",
        Stream("/G gs 0 0 1 1 re f", "/Subtype/Form/BBox[0 0 9 9]/Resources 5 0 R"),
    }));
    ThrowErrors const throws;
    OpenPage const page(document, 0);
    EXPECT_EQ(RARuziv::HasTransparency(page, TransparencyScope::ContentOnly), test.isTransparent) << test.content;
    EXPECT_EQ(RARuziv::HasTransparency(page, TransparencyScope::WithAnnotations), test.isWithAnnotations);
  }
}

}  // namespace
