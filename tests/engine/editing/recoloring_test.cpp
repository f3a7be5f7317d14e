// Content that is converted to other colors.
#include <set>

#include "engine/api/brio_color.h"
#include "engine/api/page_pde_content.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/content/interpreter.h"
#include "engine/document/pages.h"
#include "engine/editing/filled_fields.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/images/image.h"
#include "engine/objects/object.h"
#include "engine/render/page_drawing.h"
#include "tests/engine/document_support.h"
#include "tests/engine/image_support.h"

namespace {

// All kinds of things that have colors, each in DeviceRGB.
std::string Colorful(std::string const& content) {
  std::string const gradient = "/ColorSpace/DeviceRGB/Function<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0]/C1[1 1 1]>>";
  return MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R>>",
      Stream(content),
      "<</Font<</F 6 0 R/T 7 0 R>>/XObject<</X 9 0 R/I 10 0 R/J 11 0 R>>/Pattern<</P 12 0 R/S<</PatternType 2"
      "/Shading 13 0 R>>>>/Shading<</S 13 0 R/M 14 0 R>>/ColorSpace<</U[/Pattern/DeviceRGB]/Spot[/Separation/Gold"
      "/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 1 0]>>]/Key[/Separation/Black/DeviceRGB"
      "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[.1 .1 .1]>>]/All[/Separation/All/DeviceRGB"
      "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[0 0 0]>>]>>>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 65/Widths[500 500]>>",
      "<</Type/Font/Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 1 1]/FirstChar 65/Widths[500]"
      "/Encoding<</Differences[65/a]>>/CharProcs<</a 8 0 R>>>>",
      Stream("500 0 d0 1 1 1 rg 0 0 400 400 re f"),
      Stream("1 1 1 rg 0 0 1 1 re f", "/Subtype/Form/BBox[0 0 9 9]"),
      Stream("\xFF\xFF\xFF", "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB"),
      Stream("\x40",
             "/Subtype/Image/Width 1/Height 1/BitsPerComponent 2/ColorSpace[/Indexed/DeviceRGB 1<000000FFFFFF>]"),
      Stream("1 1 1 rg 0 0 1 1 re f", "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9"),
      "<</ShadingType 2/Coords[0 0 1 1]" + gradient + ">>",
      Stream(std::string("\0\0\0\xFF\xFF\xFF", 6),
             "/ShadingType 4/ColorSpace/DeviceRGB/BitsPerFlag 8/BitsPerCoordinate 8/BitsPerComponent 8"
             "/Decode[0 1 0 1 0 1 0 1 0 1]"),
  });
}

struct Rules {
  CoreColorConvertRecord record;
  CoreColorRuleRecord rule;
  CoreProfile profile{};

  explicit Rules(char const (&code)[5]) {
    BrioColorHFT::ProfileFromCode(&profile, FourCharacters(code));
    rule.action = ConvertAction::Convert;
    rule.profile = profile;
  }
  ~Rules() { BrioColorHFT::ReleaseProfile(profile); }

  void Apply(CoreDoc doc, bool isForInks = false, int32_t page = 0) {
    (isForInks ? record.inkRuleCount : record.colorRuleCount) = 1;
    (isForInks ? record.inkRules : record.colorRules) = &rule;
    BrioColorHFT::ConvertPage(doc, &record, page, nullptr, nullptr, nullptr, nullptr, nullptr);
  }
};

std::string ContentOf(CoreDoc doc) {
  Document& document = Document::Of(doc);
  std::string text = ContentSource::OfPage(document, document.Part<Pages>().At(0)).text;
  std::replace(text.begin(), text.end(), '\n', ' ');
  while (!text.empty() && text.back() == ' ') text.pop_back();
  return text;
}

TEST(Recoloring, ChangesOperatorsAsTheRulesSay) {
  struct {
    char const *before, *profile, *after;
    void (*set)(CoreColorRuleRecord& rule);
  } const kCases[] = {
      {"1 1 1 rg 01 w 0 0 1 1 re f", "GG22", "1 g 01 w 0 0 1 1 re f", [](CoreColorRuleRecord&) {}},
      {"0.50 g 0 0 1 1 re f", "GG22", "0.50 g 0 0 1 1 re f", [](CoreColorRuleRecord&) {}},
      {"0 0 0 rg 0 0 1 1 re f", "zqv9", "0 0 0 1 k 0 0 1 1 re f", [](CoreColorRuleRecord& r) { r.preserveBlack = 1; }},
      {"0 0 0 1 k 0 0 1 1 re f 0 0 0 .5 K 0 0 1 1 re S", "GG22", "0 g 0 0 1 1 re f 0.5 G 0 0 1 1 re S",
       [](CoreColorRuleRecord& r) { r.preserveBlack = 1; }},
      {"0 0 0 1 k 0 0 1 1 re f", "AS98", "0 0 0 rg 0 0 1 1 re f", [](CoreColorRuleRecord& r) { r.preserveBlack = 1; }},
      {"/Key cs 1 scn 0 0 1 1 re f .25 scn 0 0 1 1 re f", "GG22", "0 g 0 g 0 0 1 1 re f 0.75 g 0 0 1 1 re f",
       [](CoreColorRuleRecord& r) { r.preserveBlack = 1; }},
      {"/Key cs .5 scn 0 0 1 1 re f", "zqv9", "0 0 0 1 k 0 0 0 0.5 k 0 0 1 1 re f",
       [](CoreColorRuleRecord& r) { r.preserveBlack = 1; }},
      {".5 g 0 0 1 1 re f", "zqv9", "0 0 0 0.5 k 0 0 1 1 re f", [](CoreColorRuleRecord& r) { r.grayToCmyk = 1; }},
      {"1 1 0 0 k 0 0 1 1 re f 1 0 0 0 k 0 0 1 1 re f", "zqv9", "1 1 0 0 k 0 0 1 1 re f 1 0 0 0 k 0 0 1 1 re f",
       [](CoreColorRuleRecord& r) { r.keepCmykPrimaries = 1; }},
      {"1 1 1 rg BT /F 9 Tf (A) Tj /F 20 Tf (A) Tj /F 40 Tf (A) Tj ET", "GG22",
       "1 g BT /F 9 Tf 1 1 1 rg(A) Tj /F 20 Tf 1 g(A) Tj /F 40 Tf 1 1 1 rg(A) Tj ET",
       [](CoreColorRuleRecord& r) { r.minFontSize = 10, r.maxFontSize = 30; }},
      // Numbers for another device, in the same space.
      {"1 0 0 rg 0 0 1 1 re f", "AS98", "0.859 0.006 0 rg 0 0 1 1 re f", [](CoreColorRuleRecord&) {}},
      {"/U cs 1 0 0 /P scn 0 0 1 1 re f", "AS98", "/U cs /NC1 cs 0.859 0.006 0 /P scn 0 0 1 1 re f",
       [](CoreColorRuleRecord&) {}},
      // What has no color of its own is black, which has to be said where black is another one.
      {"0 0 1 1 re f", "zqv9", "0 0 0 1 k 0 0 1 1 re f", [](CoreColorRuleRecord&) {}},
      // Text alone, or all but text.
      {"1 1 1 rg BT /F 9 Tf (A) Tj ET 0 0 1 1 re f", "GG22", "1 1 1 rg BT /F 9 Tf 1 g(A) Tj ET 1 1 1 rg 0 0 1 1 re f",
       [](CoreColorRuleRecord& r) { r.allAttributes = ObjectAttrs::Text; }},
      {"q 1 1 1 rg Q 1 1 1 RG BT /F 9 Tf (A) Tj ET 0 0 1 1 re S", "GG22",
       "q 1 g Q 1 G BT /F 9 Tf (A) Tj ET 0 0 1 1 re S",
       [](CoreColorRuleRecord& r) { r.anyAttributes = ObjectAttrs::LineArt | ObjectAttrs::Shading; }},
      {"1 1 1 rg 0 0 1 1 re f", "GG22", "1 1 1 rg 0 0 1 1 re f",
       [](CoreColorRuleRecord& r) { r.allSpaceAttributes = ColorSpaceAttrs::Cmyk; }},
      // Inks stay, but look as if they were gray.
      {"/All cs 1 scn 0 0 1 1 re f", "GG22", "/NC1 cs 1 scn 0 0 1 1 re f", [](CoreColorRuleRecord&) {}},
      // Numbers alone mean the space that was chosen last.
      {"/All cs 1 scn 1 1 1 rg BT /F 9 Tf (A) Tj ET 1 1 0 sc 0 0 1 1 re f", "GG22",
       "/All cs 1 scn 1 1 1 rg BT /F 9 Tf 1 g(A) Tj ET 1 1 0 rg 0 0 1 1 re f",
       [](CoreColorRuleRecord& r) { r.allAttributes = ObjectAttrs::Text; }},
      // A space for patterns in which none is chosen.
      {"/U cs", "GG22", "/NC1 cs", [](CoreColorRuleRecord&) {}},
  };
  for (auto const& test : kCases) {
    TestDocument const document(Colorful(test.before));
    ThrowErrors const throws;
    char code[5] = {};
    std::copy_n(test.profile, 4, code);
    Rules rules(code);
    test.set(rules.rule);
    rules.Apply(document);
    EXPECT_EQ(ContentOf(document), test.after) << test.before;
  }
}

// The families of all colors that are used, also deep inside.
struct Families : Sink {
  explicit Families(Document& document) : document(document) {}

  void Take(Color const& color) {
    if (!color.Space()->IsPattern()) return Take(*color.Space());
    QorObj const pattern = color.Pattern() ? color.Pattern()->Object() : QorObj();
    if (color.Space()->Base()) return Take(*color.Space()->Base());
    if (color.Pattern()->IsShading())
      return Take(*ColorSpace::From(GetEntry(GetEntry(pattern, Names::Shading), Names::ColorSpace)));
    Interpreter(document, *this).Run(ContentSource::OfStream(pattern), Interpreter::InitialState());
  }
  void Take(ColorSpace const& space) {
    names.insert(std::string(AtomText(space.IsIndexed() ? space.Base()->Family() : space.Family())));
  }

  void TakePath(PaintedPath const& path) override { Take(path.state.fill); }
  void TakeText(ShownText const& text) override {
    QorObj const glyphs = GetEntry(text.state.text.font->Dictionary(), Names::CharProcs);
    if (IsNull(glyphs)) return Take(text.state.fill);
    EnumerateEntries(glyphs, [&](QorObj, QorObj glyph) {
      Interpreter(document, *this).Run(ContentSource::OfStream(glyph), Interpreter::InitialState());
      return true;
    });
  }
  void TakeImage(ShownImage const& image) override { Take(*Image::Of(image.stream, image.resources).space); }
  void TakeShading(PaintedShading const& shading) override {
    Take(*ColorSpace::From(GetEntry(shading.shading, Names::ColorSpace)));
  }

  Document& document;
  std::set<std::string> names;
};

constexpr char kAll[] =
    "1 1 1 rg 0 0 1 1 re f BT /F 9 Tf (A) Tj /T 9 Tf (A) Tj ET /X Do /I Do /J Do /S sh /M sh "
    "/Pattern cs /P scn 0 0 1 1 re f /S scn 0 0 1 1 re f /U cs 1 1 1 /P scn 0 0 1 1 re f "
    "BI /W 1 /H 1 /BPC 8 /CS /RGB ID abc EI";

TEST(Recoloring, ReachesAllThatAPageUses) {
  TestDocument const opened(Colorful(kAll));
  ThrowErrors const throws;
  Rules("GG22").Apply(opened);
  Document& document = Document::Of(opened.doc);
  Families families(document);
  Interpreter(document, families).RunPage(document.Part<Pages>().At(0));
  EXPECT_EQ(families.names, std::set<std::string>{"DeviceGray"}) << ContentOf(opened);
}

TEST(Recoloring, KeepsSharedPicturesSharedAndNoneOfTheOldOnes) {
  std::string const page =
      "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</XObject<</I 6 0 R/X 7 0 R>>/Font<</T 9 0 R>>>>"
      "/Group<</S/Transparency/CS/DeviceRGB>>>>";
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 8 0 R]/Count 3/MediaBox[0 0 100 100]>>",
      page,
      page,
      Stream("/I Do /X Do BT /T 9 Tf (A) Tj ET"),
      Stream("\xFF\xFF\xFF", "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB"),
      Stream("", "/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency/I true/CS/DeviceRGB>>"),
      page,
      "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 1 1]/FirstChar 65/Widths[1]/CharProcs<</A 10 0 "
      "R>>"
      "/Encoding<</Differences[65/A]>>/Resources<</XObject<</I 6 0 R>>>>>>",
      Stream("1 0 d0 /I Do"),
  }));
  ThrowErrors const throws;
  Rules rules("GG22");
  auto const convert = [&](int32_t number) {
    rules.Apply(document, false, number);
    QorObj const converted = Document::Of(document.doc).Part<Pages>().At(number);
    EXPECT_EQ(GetName(GetEntry(GetEntry(converted, Names::Group), Names::CS)), Names::DeviceGray);
    std::vector<QorObj> pictures;
    EnumerateEntries(GetEntry(GetEntry(converted, Names::Resources), Names::XObject), [&](QorObj, QorObj object) {
      QorObj const group = GetEntry(object, Names::Group);
      if (IsNull(group)) return pictures.push_back(object), true;
      EXPECT_EQ(GetName(GetEntry(group, Names::CS)), Names::DeviceGray);
      return true;
    });
    EXPECT_EQ(pictures.size(), 1u);
    EnumerateEntries(GetEntry(GetEntry(converted, Names::Resources), Names::Font), [&](QorObj, QorObj font) {
      std::string const names = TextOf(GetEntry(GetEntry(font, Names::Resources), Names::XObject));
      EXPECT_EQ(std::count(names.begin(), names.end(), 'R'), 1) << names;
      return true;
    });
    return pictures.at(0);
  };
  QorObj const first = convert(0);
  EXPECT_EQ(convert(1), first);
  // What somebody has changed meanwhile is another picture.
  PutEntry(document.Object(6), Names::Interpolate, NewBoolean({}, true));
  EXPECT_TRUE(GetBoolean(GetEntry(convert(2), Names::Interpolate)));
}

// In CMYK, a pixel for each point.
std::vector<uint8_t> PrintedPage(CoreDoc doc, int side) {
  PageDrawing drawing;
  std::vector<uint8_t> pixels(size_t(side) * side * 4);
  drawing.bitmap = {PageBitmap::Cmyk, side, side, size_t(side) * 4, pixels.data()};
  drawing.matrix = {1, 0, 0, -1, 0, double(side)};
  DrawPage(Document::Of(doc), Document::Of(doc).Part<Pages>().At(0), drawing);
  return pixels;
}

TEST(Recoloring, ChangesNumbersThatStayInTheirSpace) {
  std::string const red = "/FunctionType 2/Domain[0 1]/N 1/C1[1 0 0]";
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 4 4]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>/Shading<</S<</ShadingType 2/Coords[0 0 "
      "1 "
      "0]/Extend[true true]/ColorSpace/DeviceRGB/Function<</C0[1 0 0]" +
          red + ">>>>>>/ColorSpace<</Spot[/Separation/Red/DeviceRGB<</C0[1 1 1]" + red + ">>]>>>>>>",
      Stream("1 0 0 rg 0 0 1 4 re f /Spot cs 1 scn 1 0 1 4 re f q 2 0 1 4 re W n /S sh Q 1 0 0 4 3 0 cm /I Do"),
      Stream(std::string("\xFF\0\0", 3), "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB"),
  }));
  ThrowErrors const throws;
  Rules rules("AS98");
  rules.rule.anySpaceAttributes = ColorSpaceAttrs::Rgb;  // the ink stays, and looks like another one
  rules.Apply(document);
  uint8_t pixels[4 * 4 * 3];
  PageDrawing drawing;
  drawing.bitmap = {PageBitmap::Rgb, 4, 4, 12, pixels};
  drawing.matrix = {1, 0, 0, -1, 0, 4};
  DrawPage(Document::Of(document), Document::Of(document).Part<Pages>().At(0), drawing);
  for (int x = 0; x < 4; x++) EXPECT_NEAR(pixels[3 * x], 219, 1) << x;
}

// Whose colors have fewer samples than their brightness.
TEST(Recoloring, KeepsEdgesBetweenColorsClean) {
  constexpr int kSide = 48;
  MadeRows rows{{kSide, kSide, 3, 8}, [](uint32_t, uint32_t y, int component) {
                  constexpr int kStripes[] = {4, 2, 1, 5, 6, 0};  // red, green, blue and so on
                  return kStripes[y / 8] >> (2 - component) & 1 ? 255 : 0;
                }};
  TextWriter jpeg;
  WriteJpeg(rows, 75, jpeg);
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 48 48]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>",
      Stream("48 0 0 48 0 0 cm /I Do"),
      Stream(jpeg.text, "/Subtype/Image/Width 48/Height 48/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/DCTDecode"),
  }));
  ThrowErrors const throws;
  std::vector<uint8_t> const before = PrintedPage(document, kSide);
  Rules rules("zqv9");
  rules.rule.intent = RenderIntent::RelativeColorimetric;
  rules.Apply(document);
  std::vector<uint8_t> const after = PrintedPage(document, kSide);
  int worst = 0;
  for (size_t i = 0; i < before.size(); i++) worst = std::max(worst, std::abs(before[i] - after[i]));
  EXPECT_LT(worst, 40);
}

TEST(Recoloring, LetsPhotographsGrowByHalfAtMost) {
  MadeRows rows{{64, 64, 3, 8}, [](uint32_t x, uint32_t y, int component) {
                  return (x * (y + 7) * 31 + y * y * 17 + x * x * (component + 3) * 11) % 229;
                }};
  TextWriter jpeg;
  WriteJpeg(rows, 90, jpeg);
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>",
      Stream("/I Do"),
      Stream(jpeg.text, "/Subtype/Image/Width 64/Height 64/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/DCTDecode"),
  }));
  ThrowErrors const throws;
  Rules("zqv9").Apply(document);
  QorObj const page = Document::Of(document.doc).Part<Pages>().At(0);
  EnumerateEntries(GetEntry(GetEntry(page, Names::Resources), Names::XObject), [&](QorObj, QorObj image) {
    EXPECT_EQ(GetName(GetEntry(image, Names::ColorSpace)), Names::DeviceCMYK);
    EXPECT_LE(GetStreamLength(image), jpeg.text.size() * 1.5);
    return true;
  });
}

TEST(Recoloring, KeepsHowMeshesLookBetweenTheirCorners) {
  std::string const red = "\xFF" + std::string(2, '\0'), green = std::string(1, '\0') + "\xFF" + std::string(1, '\0'),
                    blue = std::string(2, '\0') + "\xFF", nil(1, '\0');
  auto const points = [](std::initializer_list<int> numbers) { return std::string(numbers.begin(), numbers.end()); };
  std::string const around =
      points({0, 0, 0, 30, 0, 60, 0, 90, 30, 99, 60, 80, 90, 90, 99, 60, 80, 30, 90, 0, 60, 9, 30, 0});
  struct {
    char const *what, *entries;
    std::string data;
  } const kCases[] = {
      {"triangles", "/ShadingType 4/BitsPerFlag 8",
       nil + points({0, 0}) + red + nil + points({90, 0}) + green + nil + points({0, 90}) + blue + "\1" +
           points({90, 90}) + red},
      {"a lattice", "/ShadingType 5/VerticesPerRow 2",
       points({0, 0}) + red + points({90, 0}) + green + points({0, 90}) + blue + points({90, 90}) + red},
      {"Coons patches", "/ShadingType 6/BitsPerFlag 8",
       nil + around + red + green + blue + green + "\2" +
           points({100, 5, 115, 0, 127, 0, 120, 30, 127, 60, 127, 90, 115, 95, 100, 85}) + red + blue},
      {"tensor patches", "/ShadingType 7/BitsPerFlag 8",
       nil + around + points({30, 30, 30, 60, 60, 60, 60, 30}) + red + green + blue + green},
  };
  for (auto const& test : kCases) {
    SCOPED_TRACE(test.what);
    TestDocument const opened(MakePdf({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 127 127]>>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Shading<</S 5 0 R>>>>>>",
        Stream("/S sh"),
        Stream(test.data, std::string("/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 8"
                                      "/Decode[0 255 0 255 0 1 0 1 0 1]") +
                              test.entries),
    }));
    ThrowErrors const throws;
    std::vector<uint8_t> const before = PrintedPage(opened, 127);
    Rules rules("zqv9");
    rules.rule.intent = RenderIntent::RelativeColorimetric;
    rules.Apply(opened);
    std::vector<uint8_t> const after = PrintedPage(opened, 127);
    size_t painted = 0, others = 0;
    for (size_t i = 0; i < before.size(); i++) {
      painted += before[i] > 0;
      others += std::abs(before[i] - after[i]) > 32;
    }
    EXPECT_GT(painted, 5000u);
    EXPECT_LT(others * 50, painted);
  }
}

TEST(Recoloring, MakesCopiesOfElements) {
  TestDocument const opened(Colorful(kAll)), target(Colorful(""));
  ThrowErrors const throws;
  Rules const rules("GG22");
  CorePage const from = RARuziv::AcquirePage(opened, 0), to = RARuziv::AcquirePage(target, 0);
  CoreContent const content = PagePDEContent::AcquireContent(from, 0), copies = PagePDEContent::AcquireContent(to, 0);
  for (int32_t i = 0; i < ZURIdidRead::GetElementCount(content); i++) {
    CoreElement const element = ZURIdidRead::GetElement(content, i);
    CoreElement const converted =
        BrioColorHFT::ConvertElement(target, element, rules.profile, RenderIntent::Perceptual, 0);
    EXPECT_EQ(ZURIdidRead::GetElementType(converted), ZURIdidRead::GetElementType(element));
    ZURIdidWrite::InsertElement(copies, ContentPosition::Last, converted);
    ZURIdidRead::Release(converted);
  }
  PagePDEContent::WriteContent(to, 0);
  Document& document = Document::Of(target.doc);
  Families families(document);
  Interpreter(document, families).RunPage(document.Part<Pages>().At(0));
  EXPECT_EQ(families.names, std::set<std::string>{"DeviceGray"}) << ContentOf(target);
  EXPECT_EQ(ContentOf(opened), kAll);
  for (CorePage const page : {from, to}) {
    PagePDEContent::ReleaseContent(page, {});
    RARuziv::ReleasePage(page);
  }
}

// Stripes on cyan, which overprint. Only what was DeviceCMYK before leaves the cyan below it.
TEST(Recoloring, KeepsWhatReplacesTheInksBelow) {
  constexpr char kGray[] = "1 g 0 0 9 9 re f", kRgb[] = "1 1 1 rg 0 0 9 9 re f", kInk[] = "0 0 0 1 k 0 0 9 9 re f";
  struct {
    char const* content;  // in a space of its own
    bool keepsCyan;
  } const kStripes[] = {
      {kInk, true},
      {kGray, false},
      {kRgb, false},
      {kInk, true},
      {"/Gray Do", false},
      {"/Rgb Do", false},
      {"/Ink Do", true},
      // Filled and stroked at once: the stripe shows the line, then what it surrounds.
      {"0 0 9 9 re W n 9 w 1 1 1 rg 0 0 0 1 K 6 0 3 9 re B", true},
      {"0 0 9 9 re W n 9 w 0 0 0 1 k 1 1 1 RG 6 0 3 9 re B", false},
      {"1 1 1 rg 0 0 0 1 K 0 0 9 9 re B", false},
      {"0 0 0 1 k 1 1 1 RG 0 0 9 9 re B", true},
      // Glyphs with colors of their own.
      {"BT /T 9 Tf (g) Tj ET", false},
      {"BT /T 9 Tf (r) Tj ET", false},
      {"BT /T 9 Tf (k) Tj ET", true},
  };
  constexpr int kWidth = 10 * std::size(kStripes);
  std::string const box = "[0 0 " + std::to_string(kWidth) + " 10]";
  auto const pdf = [&](std::string const& content) {
    auto const form = [](char const* text) { return Stream(text, "/Subtype/Form/BBox[0 0 9 9]"); };
    auto const glyph = [](std::string const& text) { return Stream("9 0 d0 " + text); };
    return MakePdf({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox" + box + ">>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ExtGState<</O<</OP true/OPM 1>>>>/XObject<</Gray 5 0 "
        "R/Rgb 6 0 R/Ink 7 0 R>>/Font<</T 8 0 R>>>>>>",
        Stream(content),
        form(kGray),
        form(kRgb),
        form(kInk),
        "<</Type/Font/Subtype/Type3/FontMatrix[.1111 0 0 .1111 0 0]/FontBBox[0 0 9 9]/FirstChar 103/Widths[9 9 9 9 9 9 "
        "9 9 9 9 9 9]/Encoding<</Differences[103/g 107/k 114/r]>>/CharProcs<</g 9 0 R/r 10 0 R/k 11 0 R>>"
        "/Resources<<>>>>",
        glyph(kGray),
        glyph(kRgb),
        glyph(kInk),
    });
  };
  std::string content = "1 0 0 0 k 0 0 " + std::to_string(kWidth) + " 10 re f /O gs";
  for (size_t i = 0; i < std::size(kStripes); i++) {
    content += " q 1 0 0 1 " + std::to_string(10 * i) + " 0 cm " + kStripes[i].content + " Q";
  }
  TestDocument const source(pdf(content)), target(pdf(""));
  ThrowErrors const throws;
  auto const check = [&](CoreDoc doc) {
    PageDrawing drawing;
    std::vector<uint8_t> pixels(kWidth * 10);
    drawing.bitmap = {PageBitmap::Inks, kWidth, 10, kWidth, pixels.data()};
    drawing.bitmap.inks = {MakeAtom("Cyan")};
    drawing.matrix = {1, 0, 0, -1, 0, 10};
    DrawPage(Document::Of(doc), Document::Of(doc).Part<Pages>().At(0), drawing);
    for (size_t i = 0; i < std::size(kStripes); i++) {
      EXPECT_EQ(pixels[5 * kWidth + 10 * i + 4], kStripes[i].keepsCyan ? 255 : 0) << i << ' ' << kStripes[i].content;
    }
  };
  check(source);

  Rules rules("zqv9");
  CorePage const from = RARuziv::AcquirePage(source, 0), to = RARuziv::AcquirePage(target, 0);
  CoreContent const old = PagePDEContent::AcquireContent(from, 0), copies = PagePDEContent::AcquireContent(to, 0);
  for (int32_t i = 0; i < ZURIdidRead::GetElementCount(old); i++) {
    CoreElement const converted = BrioColorHFT::ConvertElement(target, ZURIdidRead::GetElement(old, i), rules.profile,
                                                               RenderIntent::Perceptual, 0);
    ZURIdidWrite::InsertElement(copies, ContentPosition::Last, converted);
    ZURIdidRead::Release(converted);
  }
  PagePDEContent::WriteContent(to, 0);
  {
    SCOPED_TRACE("elements: " + ContentOf(target));
    check(target);
    EXPECT_EQ(ContentOf(target).find("/F3 "), std::string::npos);  // all texts share the converted font
  }
  for (CorePage const page : {from, to}) {
    PagePDEContent::ReleaseContent(page, {});
    RARuziv::ReleasePage(page);
  }

  rules.Apply(source);
  SCOPED_TRACE("page: " + ContentOf(source));
  check(source);
  EXPECT_EQ(ContentOf(source).find(" rg"), std::string::npos);
}

TEST(Recoloring, ChangesColorsThatProgramsDrawAnnotationsWith) {
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
      "<</Subtype/Widget/Rect[0 0 9 9]/C[1 1 1]/IC[]/MK<</BC[0 0 0]/BG[.5]/CA(A)>>/DA(/F 9 Tf 1 1 1 rg 0 Tc)"
      "/FT/Tx/V(1234.5)/AP<</N 5 0 R>>>>",
      Stream("BT /F 9 Tf 1 1 1 rg ($1,234.50) Tj ET", "/Subtype/Form/BBox[0 0 9 9]"),
  }));
  ThrowErrors const throws;
  Rules rules("GG22");
  FilledFields const& fields = Document::Of(document).Part<FilledFields>();
  for (bool const isEmbedded : {true, false}) {  // there is no place for a profile
    rules.rule.embedProfile = isEmbedded;
    rules.Apply(document);
    QorObj const annotation = document.Object(4), look = GetEntry(annotation, Names::MK);
    EXPECT_EQ(NumbersOf(GetEntry(annotation, Names::C)), std::vector<double>(isEmbedded ? 3 : 1, 1));
    EXPECT_EQ(NumbersOf(GetEntry(look, Names::BC)), std::vector<double>(isEmbedded ? 3 : 1, 0));
    EXPECT_EQ(GetString(GetEntry(look, MakeAtom("CA"))), "A");
    EXPECT_EQ(GetString(GetEntry(annotation, Names::DA)), isEmbedded ? "/F 9 Tf 1 1 1 rg 0 Tc" : "/F 9 Tf 1 g 0 Tc");
    EXPECT_FALSE(fields.HasOldLook(annotation)) << "others would write the value in a size and a way of their own";
  }
  PutEntry(document.Object(4), Names::DA, NewString({}, "/F 9 Tf 0 g"));
  EXPECT_TRUE(fields.HasOldLook(document.Object(4)));
}

TEST(Recoloring, TakesProfilesAwayBehindPalettesToo) {
  std::string const space = "[/CalRGB<</WhitePoint[.95 1 1.09]>>]", image = "/Subtype/Image/Width 1/Height 1";
  TestDocument const opened(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ColorSpace<</C" + space +
          ">>/XObject<</I 5 0 R/J 6 0 R>>>>>>",
      Stream("/C cs 1 0 0 sc 0 0 1 1 re f /I Do /J Do"),
      Stream("abc", image + "/BitsPerComponent 8/ColorSpace" + space),
      Stream("\x40", image + "/BitsPerComponent 2/ColorSpace[/Indexed" + space + "1<000000FFFFFF>]"),
  }));
  ThrowErrors const throws;
  Rules rules("sRGB");
  rules.rule.action = ConvertAction::Decalibrate;
  rules.Apply(opened);
  Document& document = Document::Of(opened.doc);
  Families families(document);
  Interpreter(document, families).RunPage(document.Part<Pages>().At(0));
  EXPECT_EQ(families.names, std::set<std::string>{"DeviceRGB"});
}

// As sharp as text, whatever gray the scanner means.
TEST(Recoloring, KeepsBlackOfScannedTextInOneInk) {
  std::string const scan =
      "/Subtype/Image/Width 8/Height 1/BitsPerComponent 1/ColorSpace[/CalGray<</WhitePoint[1 1 1]>>]";
  TestDocument const opened(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R/J 6 0 R>>>>>>",
      Stream("/I Do /J Do"),
      Stream("a", scan),
      Stream("a", scan + "/Decode[1 0]"),
  }));
  ThrowErrors const throws;
  Rules rules("zqv9");
  rules.rule.preserveBlack = rules.rule.blackPointCompensation = true;
  rules.Apply(opened);
  std::set<std::vector<uint8_t>> palettes;
  QorObj const resources = GetEntry(Document::Of(opened.doc).Part<Pages>().At(0), Names::Resources);
  EnumerateEntries(GetEntry(resources, Names::XObject), [&](QorObj, QorObj object) {
    Image const image = Image::Of(object);
    EXPECT_EQ(image.shape.bits, 1);
    palettes.insert(image.space->Palette());
    return true;
  });
  EXPECT_EQ(palettes, (std::set<std::vector<uint8_t>>{{0, 0, 0, 255, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0, 0, 255}}));
}

TEST(Recoloring, RenamesInksAndMakesThemProcessColors) {
  ThrowErrors const throws;
  TestDocument const document(Colorful("/Spot cs .25 scn 0 0 1 1 re f"));
  Rules rules("zqv9");
  rules.rule.colorant = Name("Gold");
  rules.rule.alias = Name("Silver");
  rules.rule.action = ConvertAction::Decalibrate;
  rules.Apply(document, true);
  std::string const renamed = ContentOf(document);
  EXPECT_EQ(renamed, "/NC1 cs .25 scn 0 0 1 1 re f");
  rules.rule.colorant = Name("Silver");
  rules.rule.action = ConvertAction::Convert;
  rules.Apply(document, true);
  EXPECT_EQ(ContentOf(document).find("scn"), std::string::npos);
}

TEST(Recoloring, RenamesAllInksThatAreMixed) {
  constexpr char kAlone[] = "/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]";
  std::string const mixture = "[/DeviceN[/Gold/Silver]/DeviceGray 5 0 R<</Colorants<</Gold[/Separation/Gold" +
                              std::string(kAlone) + "/Silver[/Separation/Silver" + kAlone + ">>>>]";
  struct {
    std::vector<std::array<char const*, 2>> names;  // old and new ones; without a new one the ink is converted
    char const* inks;                               // by the mixture and by its "Colorants"; empty when it is refused
  } const cases[] = {
      {{{"Gold", "Copper"}}, "[/Copper/Silver] /Copper /Silver"},
      {{{"Gold", "Copper"}, {"Silver", "Lead"}, {"Gold", "Tin"}}, "[/Copper/Lead] /Copper /Lead"},
      {{{"Gold", "Silver"}, {"Silver", "Gold"}}, "[/Silver/Gold] /Gold /Silver"},
      {{{"Gold", "Copper"}, {"Silver", nullptr}}, "none"},
      {{{"Gold", "Silver"}}, ""},
      {{{"Gold", "None"}}, ""},
  };
  for (auto const& [names, expected] : cases) {
    ThrowErrors const throws;
    SCOPED_TRACE(expected);
    TestDocument const opened(MakePdf(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
         "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ColorSpace<</N " + mixture + ">>>>>>",
         Stream("/N cs 1 .5 scn 0 0 1 1 re f"), Stream("{add 2 div}", "/FunctionType 4/Domain[0 1 0 1]/Range[0 1]")}));
    std::vector<CoreColorRuleRecord> rules(names.size());
    for (size_t i = 0; i < names.size(); i++) {
      rules[i].colorant = Name(names[i][0]);
      if (names[i][1]) rules[i].alias = Name(names[i][1]);
      rules[i].action = names[i][1] ? ConvertAction::Decalibrate : ConvertAction::Convert;
    }
    CoreColorConvertRecord record;
    record.inkRuleCount = static_cast<uint32_t>(rules.size());
    record.inkRules = rules.data();
    EngineError const error =
        StatusOf([&] { BrioColorHFT::ConvertPage(opened, &record, 0, nullptr, nullptr, nullptr, nullptr, nullptr); });
    EXPECT_EQ(error != EngineError::None, !*expected);
    if (!*expected) continue;
    Document& document = Document::Of(opened);
    QorObj const resources = document.Part<Pages>().Attribute(document.Part<Pages>().At(0), Names::Resources);
    std::string found = "none";
    EnumerateEntries(GetEntry(resources, Names::ColorSpace), [&](QorObj, QorObj space) {
      found = TextOf(GetItem(space, 1));
      EnumerateEntries(GetEntry(GetItem(space, 4), Names::Colorants), [&](QorObj ink, QorObj alone) {
        found += " " + TextOf(GetItem(alone, 1));
        EXPECT_EQ(GetName(ink), GetName(GetItem(alone, 1)));
        return true;
      });
      return true;
    });
    EXPECT_EQ(expected, found);
  }
}

TEST(Recoloring, RefusesDefaultProfilesOfOtherColors) {
  ThrowErrors const throws;
  TestDocument const document(Colorful("1 g 0 0 1 1 re f"));
  Rules rules("zqv9"), other("LD50");
  rules.record.rgbProfile = other.profile;
  EXPECT_FAILS(BadArgument, rules.Apply(document));
}

}  // namespace
