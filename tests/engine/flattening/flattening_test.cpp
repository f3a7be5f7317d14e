// Pages without the transparency that they had.
#include "engine/flattening/flattening.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "engine/api/extensions.h"
#include "engine/api/quillery.h"
#include "engine/base/text.h"
#include "engine/color/values.h"
#include "engine/content/interpreter.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/standards/conforming.h"
#include "tests/engine/document_support.h"

namespace {

constexpr int kSide = 200;  // of the page, in points and in pixels

std::string Stream(std::string const& entries, std::string const& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

// Two pages with the same things; the second one is opaque.
std::string PagesWith(std::string const& content, std::string const& page = "") {
  std::string const form = "/Type/XObject/Subtype/Form/BBox[0 0 60 60]/Resources 5 0 R";
  std::string const tint = "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .2 .8 0]>>";
  return MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R 13 0 R]/Count 2/MediaBox[0 0 200 200]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R" + page + ">>",
      Stream("", content),
      "<</ExtGState<</Half<</ca .5/CA .5>>/Multiply<</BM/Multiply>>/Screen<</BM/Screen>>/Full<</ca "
      "1/BM/Normal>>/Unseen<</ca 0/CA 0>>/Fade<</SMask"
      "<</S/Luminosity/G 6 0 R>>>>/Letter<</SMask<</S/Alpha/G 42 0 R>>>>/Gradient<</SMask<</S/Luminosity/G 43 0 "
      "R>>>>/Over<</OP true/op true/OPM 1>>>>/Font<</F 7 0 R/T 8 0 R>>/XObject<</Plain 9 0 R"
      "/Group 10 0 R/Image 11 0 R/Knockout 17 0 R/Gray 18 0 R/Cut 19 0 R/Reversed 20 0 "
      "R/Dark 23 0 R/Lone 24 0 R/Lines 25 0 R/Artwork 26 0 R/Smooth 27 0 R/Lost 29 0 R/Line 30 0 "
      "R/Full 34 0 R/Half 35 0 R/Clear 36 0 R/Opaque 38 0 R/White 41 0 "
      "R>>/ColorSpace<</Gold[/Separation/Gold/DeviceCMYK" +
          tint + "]>>/Pattern<</Tiles 14 0 R/Inks 40 0 R>>>>",
      Stream("/Type/XObject/Subtype/Form/BBox[0 0 200 200]/Group<</S/Transparency/CS/DeviceGray>>",
             ".5 g 0 0 200 200 re f"),
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
      "<</Type/Font/Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 1000 1000]/FirstChar 65/Widths[1000]"
      "/Encoding<</Differences[65/a]>>/CharProcs<</a 15 0 R>>>>",
      Stream(form, "/Half gs 1 0 0 rg 0 0 40 40 re f /Full gs 0 g 10 10 10 10 re f"),
      Stream(form + "/Group<</S/Transparency>>", "0 0 1 rg 0 0 50 50 re f 1 g BT /F 20 Tf 5 10 Td (Text) Tj ET"),
      Stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/SMask 12 0 R",
             "\xFF\x20\x20\x20\xFF\x20"),
      Stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "\x40\xC0"),
      "<</Type/Page/Parent 2 0 R/Contents 16 0 R/Resources 5 0 R/Group<</S/Transparency/CS/DeviceRGB>>>>",
      Stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 10 10]/XStep 20/YStep 20/Resources 5 0 R",
             "/Half gs 0 0 1 rg 0 0 10 10 re f"),
      Stream("", "1000 0 d0 0 0 1000 1000 re f"),
      Stream("", "1 0 0 rg 10 10 50 50 re f"),
      Stream(form + "/Group<</S/Transparency/K true>>",
             "0 1 0 rg 0 0 30 30 re f /Half gs 1 0 0 rg 10 10 40 40 re f 0 0 1 rg 20 20 40 40 re f /Group Do"),
      Stream(form + "/Group<</S/Transparency/I true/CS/DeviceGray>>",
             "1 0 0 rg 0 0 30 50 re f 0 1 0 rg 30 0 30 50 re f"),
      Stream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 21 0 R", "A"),
      Stream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 22 0 R", "A"),
      Stream("/Type/XObject/Subtype/Image/Width 4/Height 2/BitsPerComponent 1/ColorSpace/DeviceGray", "\x50\xE0"),
      Stream("/Type/XObject/Subtype/Image/Width 4/Height 2/BitsPerComponent 1/ColorSpace/DeviceGray/Decode[1 0]",
             "\x50\xE0"),
      Stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray",
             std::string(2, 0)),
      Stream(form + "/Group<</S/Transparency/I true>>",
             "/Over gs 0 0 1 0 k 0 0 40 40 re f 0 1 0 0 k 0 0 20 20 re f 0 0 1 0 k 0 38 42 22 re f "
             "0 1 0 0 k 39 0 21 60 re f"),
      Stream(form + "/Group<</S/Transparency>>", "/Over gs 0 0 0 1 K .1 w 0 20 m 60 20 l S 20 0 m 20 60 l S"),
      Stream(form + "/Group<</S/Transparency/I true/CS/DeviceCMYK>>",
             "0 0 1 0 k 0 0 25 60 re f 0 1 0 rg 30 0 25 60 re f"),
      Stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Interpolate true"
             "/SMask 28 0 R",
             "\x40\xC0"),
      Stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "\x80\x80"),
      Stream(form + "/Group<</S/Transparency/K true>>", "0 0 50 50 re f /Unseen gs 20 20 9 9 re f"),
      Stream("/Type/XObject/Subtype/Image/Width 4/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 31 0 R",
             "\x40\x40\x40\x40"),
      Stream("/Type/XObject/Subtype/Image/Width 4/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray",
             std::string("\0\x80\0\0", 4)),
      "<</Type/Font/Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 1000 1000]/FirstChar 65/Widths[1000]"
      "/Encoding<</Differences[65/a]>>/CharProcs<</a 33 0 R>>>>",
      Stream("", "1000 0 d0 /State gs 0 0 1000 1000 re f"),
      Stream("/Type/XObject/Subtype/Form/BBox[0 0 60 60]/Resources<</Font<</F 32 0 R>>/ExtGState<</State<</ca 1>>>>>>",
             "BT /F 40 Tf (A) Tj ET"),
      Stream("/Type/XObject/Subtype/Form/BBox[0 0 60 60]/Resources<</Font<</F 32 0 R>>/ExtGState<</State<</ca .5>>>>>>",
             "BT /F 40 Tf (A) Tj ET"),
      Stream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 37 0 R", "A"),
      Stream("/Type/XObject/Subtype/Image/Width 3/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray",
             std::string("\xFF\0\xFF", 3)),
      Stream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 39 0 R", "A"),
      Stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "\xFF\xFF"),
      Stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources 5 0 R",
             "/Gold cs 1 scn 0 0 10 10 re f 1 0 0 0 k 10 10 10 10 re f"),
      Stream(form + "/Group<</S/Transparency/I true>>", "/Multiply gs 1 g 0 0 50 50 re f"),
      Stream("/Type/XObject/Subtype/Form/BBox[0 0 200 200]/Resources 5 0 R/Group<</S/Transparency>>",
             "BT /F 40 Tf 80 80 Td (O) Tj ET"),
      Stream("/Type/XObject/Subtype/Form/BBox[0 0 200 200]/Group<</S/Transparency/CS/DeviceGray>>/Resources<</Shading"
             "<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 0 200]/Function<</FunctionType 2/Domain[0 1]/N 1>>"
             ">>>>>>",
             "/S sh"),
  });
}

struct Seen {
  std::vector<uint8_t> pixels;
  size_t letters = 0;
};

struct Letters : Sink {
  unsigned Wishes() const override { return kText; }
  void TakeText(ShownText const& text) override {
    text.ForEachCharacter([this](FontCode, Matrix const&, Point) { count++; });
  }
  size_t count = 0;
};

Seen Look(Document& document, int page, PageBitmap::Format format) {
  QorObj const object = document.Part<Pages>().At(page);
  PageDrawing drawing;
  drawing.bitmap.format = format;
  if (format == PageBitmap::Inks) drawing.bitmap.inks = {Name("Cyan"), Name("Magenta"), Name("Yellow"), Name("Gold")};
  drawing.bitmap.width = drawing.bitmap.height = kSide;
  drawing.bitmap.rowBytes = size_t{kSide} * drawing.bitmap.Channels();
  Seen seen;
  seen.pixels.resize(drawing.bitmap.rowBytes * kSide);
  drawing.bitmap.pixels = seen.pixels.data();
  drawing.matrix = {1, 0, 0, -1, 0, kSide};
  DrawPage(document, object, drawing);
  Letters letters;
  Interpreter(document, letters).RunPage(object);
  seen.letters = letters.count;
  return seen;
}

// Of all samples, those that are others at a glance, in percent.
double Difference(Seen const& a, Seen const& b) {
  size_t others = 0;
  for (size_t i = 0; i < a.pixels.size(); i++) others += std::abs(a.pixels[i] - b.pixels[i]) > 12;
  return 100.0 * static_cast<double>(others) / static_cast<double>(a.pixels.size());
}

int32_t Flatten(CoreDoc doc, CoreFlattenPagesRecord const& record = {}, int32_t last = 1) {
  int32_t changed = -1;
  VEZudozizur::FlattenPages(doc, 0, last, &changed, &record);
  return changed;
}

size_t LongestWordOfFunctions(Document& document) {
  size_t longest = 0;
  ForEachSaved(document, [&](QorObj object) {
    if (GetInteger(GetEntry(object, Names::FunctionType)) != 4) return;
    std::istringstream program(BytesOf(object, 1 << 16));
    for (std::string word; program >> word;) longest = std::max(longest, word.size());
  });
  return longest;
}

// Of those that a font draws itself, letters that show nothing included.
bool SayAllGlyphsTheirWidth(Document& document) {
  bool all = true;
  ForEachSaved(document, [&](QorObj object) {
    EnumerateEntries(GetEntry(object, Names::CharProcs), [&](QorObj, QorObj glyph) {
      all = all && BytesOf(glyph, 1 << 16).substr(0, 9) == "1000 0 d0";
      return true;
    });
  });
  return all;
}

TEST(FlatTransparency, KeepsTheLookOfPagesAndTheirText) {
  std::string notes;  // so many that a picture of the page serves them
  for (int i = 0; i < 12; i++) {
    std::string const left = std::to_string(i * 9), right = std::to_string(i * 9 + 50);
    notes += "<</Subtype/Highlight/Rect[0 0 1 1]/C[1 1 " + std::to_string(i % 2) + "]/CA .5/QuadPoints[" + left +
             " 50 " + right + " 50 " + left + " 20 " + right + " 20]>>";
  }
  struct {
    char const* what;
    std::string content, page = "";
    PageBitmap::Format format = PageBitmap::Rgb;
  } const kCases[] = {
      {"shapes", ".8 g 0 0 200 200 re f q /Half gs 1 0 0 rg 20 20 100 100 re f Q 0 0 1 rg 60 60 30 30 re f"},
      {"text over and under them",
       "BT /F 20 Tf 20 30 Td (Below) Tj ET /Multiply gs 1 1 0 rg 10 20 100 40 re f BT 20 45 Td (Above) Tj ET"},
      {"forms in several places",
       "q 1 0 0 1 10 10 cm /Plain Do Q q 2 0 0 2 60 60 cm /Plain Do Q q .7 .7 -.7 .7 50 5 cm /Plain Do Q"},
      {"a group with text", "0 1 0 rg 0 0 40 200 re f /Half gs 1 0 0 1 20 20 cm /Group Do"},
      {"clips, and states that stay open",
       "q 20 20 100 50 re W n /Half gs 0 0 1 rg 0 0 200 200 re f q 100 40 m 190 40 l 150 150 l h W n 1 0 0 rg "
       "0 0 200 200 re f"},
      {"a path that begins before a text and a state",
       "BT /F 20 Tf ET 0 0 1 rg 20 20 m 120 20 l BT 20 30 Td (Within) Tj ET 120 120 l /Half gs 1 0 0 rg f"},
      {"a path that clips, too", "/Half gs 1 0 0 rg 20 20 100 100 re W f 0 0 1 rg 60 60 140 140 re f"},
      {"a picture and a mask", "q 100 0 0 100 20 20 cm /Image Do Q /Fade gs 0 g 50 100 100 80 re f"},
      {"pictures as large as the page upon each other, with other things between",
       "0 0 60 60 re f q 200 0 0 200 0 0 cm /Image Do Q 20 130 m 60 130 l 60 160 l f q 190 0 0 190 5 5 cm /Image Do Q "
       "40 60 60 60 re f 180 0 0 180 10 10 cm /Image Do"},
      {"pictures that hide each other, painted by turns",
       "/Multiply gs q 100 0 0 100 20 20 cm /Dark Do Q q 100 0 0 100 80 80 cm /Dark Do Q 100 0 0 100 20 20 cm /Dark "
       "Do"},
      {"a mask that the picture's own one replaces", "/Fade gs 100 0 0 100 20 20 cm /Image Do"},
      {"a mask that one replaces which hides nothing", "/Fade gs 100 0 0 100 20 20 cm /Opaque Do"},
      {"tiles and drawn letters",
       "q /Pattern cs /Tiles scn 0 140 100 60 re f Q /Half gs BT /T 30 Tf 20 20 Td (AA) Tj ET"},
      {"drawn letters that are opaque only with the resources of the first form",
       "/Full Do 0 1 0 rg 1 0 0 1 20 20 cm /Half Do"},
      {"inks", "/Gold cs 1 scn 20 20 100 100 re f /Half gs 1 0 0 0 k 60 60 100 100 re f",
       "/Group<</S/Transparency/CS/DeviceCMYK>>", PageBitmap::Inks},
      {"things on a photograph, the later ones with a clip",
       "q 200 0 0 200 0 0 cm BI /W 2 /H 1 /BPC 8 /CS /RGB ID \x10\x60\xC0\x20\x80\xE0 EI Q /Half gs 1 0 0 rg "
       "20 100 80 60 re f q 20 30 80 65 re W n 20 30 80 30 re f 20 55 80 40 re f Q"},
      {"an annotation", "BT /F 20 Tf 20 30 Td (Marked) Tj ET",
       "/Annots[<</Subtype/Highlight/Rect[10 20 70 80]/AP<</N 9 0 R>>>>]"},
      {"annotations that have no look in the file", "BT /F 20 Tf 20 30 Td (Marked) Tj ET",
       "/Annots[<</Subtype/Highlight/Rect[0 0 1 1]/QuadPoints[10 50 70 50 10 20 70 20]>>"
       "<</Subtype/Highlight/Rect[50 30 90 90]/C[0 0 1]/CA .5>><</Subtype/Highlight/F 36/Rect[0 0 90 90]>>]"},
      {"many notes", ".5 g 0 40 200 60 re f 0 g BT /F 20 Tf 20 30 Td (Marked) Tj ET", "/Annots[" + notes + "]"},
      {"something that is not seen", "/Multiply gs 1 g 0 0 200 200 re f 1 0 0 rg /Full gs 20 20 10 10 re f"},
      {"white that multiplies a page, a group and nothing",
       "0 0 1 rg 0 0 99 99 re f /White Do /Multiply gs 1 g 0 0 200 200 re f"},
      {"large letters over small ones on a plain color",
       ".9 1 1 rg 0 0 200 200 re f 0 g BT /F 12 Tf 10 80 Td 3 Tc 90 Tz (Many small letters) Tj ET q 0 1 0 rg 5 w 1 0 0 "
       "RG .5 0 0 .5 0 0 cm 50 50 300 200 re B Q /Half gs 1 0 0 rg BT /F 70 Tf .7 .7 -.7 .7 60 20 Tm (Old) Tj ET"},
      {"lines around what they fill, several times",
       "/Half gs 20 w 1 0 0 rg 0 0 1 RG 20 20 80 80 re B 60 60 80 80 re B 1 0 0 1 20 20 cm 1 1 0 rg 60 60 80 80 re B"},
      {"groups that knock out, and groups in them",
       ".8 g 20 0 30 200 re f /Knockout Do /Half gs 1 0 0 1 90 90 cm /Knockout Do"},
      {"what cannot be seen, but knocks out", "1 0 0 rg 0 0 99 99 re f 0 g /Lost Do"},
      {"a group that shows its colors as gray", ".6 1 .9 rg 0 0 99 99 re f /Gray Do /Half gs 50 50 99 99 re f"},
      {"a group that shows its colors in inks", "0 .8 .2 rg 0 0 99 99 re f /Artwork Do /Half gs 50 50 99 99 re f"},
      {"other ways of blending, on paper and on colors",
       "0 .5 0 rg 0 0 100 200 re f 1 0 0 rg /Screen gs 20 20 120 50 re f /Multiply gs 60 40 60 100 re f"},
      {"clipped things beneath",
       "q 100 100 m 180 20 l 180 180 l h W n 0 0 1 rg 0 0 200 200 re f Q /Half gs 1 1 0 rg 20 40 140 90 re f"},
      {"an isolated group that overprints itself alone",
       "1 0 0 0 k 0 0 200 200 re f /Lone Do /Half gs 0 1 0 0 k 120 20 50 50 re f",
       "/Group<</S/Transparency/CS/DeviceCMYK>>", PageBitmap::Inks},
      {"black ink on an RGB picture",
       "q 200 0 0 200 0 0 cm BI /W 2 /H 1 /BPC 8 /CS /RGB ID \x10\x60\xC0\x20\x80\xE0 EI Q /Half gs 0 0 0 1 k "
       "20 20 99 99 re f"},
      {"an ink on a dark picture",
       "q 200 0 0 200 0 0 cm BI /W 2 /H 1 /BPC 8 /CS /RGB ID \x28\x28\x28\x38\x38\x38 EI Q /Multiply gs 0 1 0 0 k "
       "20 20 99 99 re f",
       "/Group<</S/Transparency/CS/DeviceCMYK>>"},
      {"a group of lines that overprint, on paper and on inks",
       "0 0 0 .5 k 0 0 200 100 re f /Half gs 1 0 0 1 20 20 cm /Lines Do 3 0 0 1 20 100 cm /Lines Do",
       "/Group<</S/Transparency/CS/DeviceCMYK>>", PageBitmap::Inks},
      {"black that overprints other inks", "1 0 0 0 k 0 0 200 100 re f /Half gs /Over gs 0 0 0 1 k 50 50 99 99 re f",
       "/Group<</S/Transparency/CS/DeviceCMYK>>", PageBitmap::Inks},
      {"black ink that fades on a tint of it", "0 0 0 .4 k 0 0 200 200 re f /Fade gs 0 0 0 1 k 20 20 160 160 re f"},
      {"tiles in inks", "/Half gs /Pattern cs /Inks scn 20 20 100 100 re f", "", PageBitmap::Inks},
      {"a picture that is seen through letters",
       "BT /F 99 Tf 7 Tr 10 60 Td (Old) Tj ET /Half gs 180 0 0 180 10 10 cm /Smooth Do"},
      {"a coarse picture behind a mask with a letter",
       "/Letter gs 180 0 0 180 10 10 cm BI /W 2 /H 1 /BPC 8 /CS /RGB ID \x10\x60\xC0\x20\x80\xE0 EI"},
      {"a coarse picture that fades",
       "/Gradient gs 180 0 0 180 10 10 cm BI /W 2 /H 1 /BPC 8 /CS /RGB ID \x10\x60\xC0\x20\x80\xE0 EI"},
      {"inks on paper and on inks", "/Half gs /Gold cs 1 scn 20 20 100 100 re f 1 0 0 0 k 90 60 100 100 re f",
       "/Group<</S/Transparency/CS/DeviceCMYK>>", PageBitmap::Inks},
  };
  for (auto const& test : kCases) {
    SCOPED_TRACE(test.what);
    TestDocument const opened(PagesWith(test.content, test.page));
    ThrowErrors const throws;
    Document& document = Document::Of(opened.doc);
    Seen const before = Look(document, 0, test.format);
    ASSERT_TRUE(ShowsTransparency(document, document.Part<Pages>().At(0)));
    EXPECT_EQ(Flatten(opened), 1);
    EXPECT_FALSE(ShowsTransparency(document, document.Part<Pages>().At(0)));
    Seen const after = Look(document, 0, test.format);
    EXPECT_LT(Difference(before, after), 0.5);
    EXPECT_EQ(before.letters, after.letters);
    EXPECT_LE(LongestWordOfFunctions(document), 16u);  // some readers know no longer ones
    EXPECT_TRUE(SayAllGlyphsTheirWidth(document));
  }
}

// Viewers draw them darker than they are, on screens that are coarser than the pictures.
TEST(FlatTransparency, KeepsFineLinesVisible) {
  std::string mesh = "/Half gs 1 g .05 w";
  for (int i = 0; i < 150; i++) mesh += ' ' + std::to_string(i) + " 10 m 50 0 l 0 180 l b";
  TestDocument const opened(PagesWith(mesh));
  ThrowErrors const throws;
  auto const darkness = [&] {
    double sum = 0;
    for (uint8_t const sample : Look(Document::Of(opened.doc), 0, PageBitmap::Rgb).pixels) sum += 255 - sample;
    return sum;
  };
  double const before = darkness();
  EXPECT_EQ(Flatten(opened), 1);
  EXPECT_GT(darkness(), before / 2);
}

struct Painted : Sink {
  Painted(Document& document, int page) { Interpreter(document, *this).RunPage(document.Part<Pages>().At(page)); }
  unsigned Wishes() const override { return kImages | kPaths; }
  void TakeImage(ShownImage const& image) override {
    pictures++;
    hasMask = HasEntry(image.stream, Names::Mask);
    width = GetInteger(GetEntry(image.stream, Names::Width));
    isSmooth = GetBoolean(GetEntry(image.stream, Names::Interpolate));
    box.Add(Box{0, 0, 1, 1}.Transformed(image.state.matrix));
  }
  void TakePath(PaintedPath const&) override { paths++; }
  Box box = Box::Empty();  // around the pictures
  int pictures = 0, paths = 0;
  bool hasMask = false;  // the last one
  int width = 0;         // the same
  bool isSmooth = false;
};

TEST(FlatTransparency, CoversOnlyWhatChanges) {
  std::string const content = "0 g 10 10 20 20 re f /Fade gs 1 0 0 rg 50 50 20 20 re f";
  TestDocument const opened(PagesWith(content));
  ThrowErrors const throws;
  Document& document = Document::Of(opened.doc);
  Flatten(opened);
  Painted const painted(document, 0);
  EXPECT_EQ(painted.paths, 1);
  EXPECT_EQ(painted.box.Grown(-0.3).Intersection({50, 50, 70, 70}), painted.box.Grown(-0.3));
}

// Else four plates have to meet for a gray letter.
TEST(FlatTransparency, KeepsBlackInkAlone) {
  for (char const* const content :
       {"0 0 1 rg 0 0 60 200 re f /Half gs 0 0 0 1 k 20 60 150 60 re f",
        "q /Fade gs 1 0 0 rg 20 20 60 80 re f Q /Half gs 0 0 0 1 k BT /F 99 Tf 50 60 Td (EEE) Tj ET",
        "100 0 0 100 0 20 cm /Image Do /Half gs 0 0 0 1 k .5 .5 1.2 .4 re f"}) {
    SCOPED_TRACE(content);
    TestDocument const opened(PagesWith(content));
    ThrowErrors const throws;
    Flatten(opened);
    Seen const seen = Look(Document::Of(opened.doc), 0, PageBitmap::Inks);
    int colored = 0;  // to the right of all other things
    for (size_t i = 0; i < seen.pixels.size(); i++) colored += i / 4 % kSide > 110 && seen.pixels[i];
    EXPECT_EQ(colored, 0);
  }
}

// As the points of a chart: each picture takes painting the whole page twice.
TEST(FlatTransparency, MakesOnePictureOfWhatIsCrowded) {
  std::string content = "/Fade gs 1 0 0 rg ";
  for (int i = 0; i < 200; i++) {
    content += std::to_string(i * 37 % 170) + ' ' + std::to_string(i * 59 % 170) + " 30 30 re f ";
  }
  TestDocument const opened(PagesWith(content));
  ThrowErrors const throws;
  Document& document = Document::Of(opened.doc);
  Seen const before = Look(document, 0, PageBitmap::Rgb);
  Flatten(opened);
  EXPECT_LT(Difference(before, Look(document, 0, PageBitmap::Rgb)), 0.5);
  EXPECT_EQ(Painted(document, 0).pictures, 1);
}

// Letters stay black there, but through a mask with their shape they would look ragged.
TEST(FlatTransparency, CoversLettersWithWhatLiesUponThem) {
  TestDocument const opened(
      PagesWith("BT /F 20 Tf 15 30 Td (Marked) Tj ET /Multiply gs q 100 0 0 40 10 20 cm /Image Do Q"));
  ThrowErrors const throws;
  Flatten(opened);
  Painted const painted(Document::Of(opened.doc), 0);
  EXPECT_EQ(painted.pictures, 1);
  EXPECT_FALSE(painted.hasMask);
}

// Some readers lose it when a tile that shows text paints letters.
TEST(FlatTransparency, SaysThePlaceOfLettersBehindTiledOnes) {
  TestDocument const opened(
      PagesWith("BT /F 12 Tf 10 90 Td 30 TL (Many small letters) Tj T* (and others below) Tj ET /Half gs 1 0 0 rg "
                "BT /F 60 Tf 5 80 Td (A) Tj 50 0 Td (B) Tj [(C)] TJ (D) ' 50 0 Td (E) Tj ET"));
  ThrowErrors const throws;
  Document& document = Document::Of(opened.doc);
  Seen const before = Look(document, 0, PageBitmap::Rgb);
  Flatten(opened);
  EXPECT_LT(Difference(before, Look(document, 0, PageBitmap::Rgb)), 0.5);
  std::string const content = ContentOf(opened, 0);
  size_t places = 0;
  for (size_t at = content.find(" Tm"); at != content.npos; at = content.find(" Tm", at + 1)) places++;
  EXPECT_EQ(places, 4u) << content;
}

// Viewers draw whole pixels of theirs: cut out of its picture, a line would get thicker.
TEST(FlatTransparency, KeepsTheFramesOfPictures) {
  TestDocument const opened(PagesWith("q 80 0 0 80 60 60 cm /Line Do Q"));
  ThrowErrors const throws;
  Document& document = Document::Of(opened.doc);
  Seen const before = Look(document, 0, PageBitmap::Rgb);
  Flatten(opened);
  EXPECT_EQ(Difference(before, Look(document, 0, PageBitmap::Rgb)), 0);
  EXPECT_EQ(Painted(document, 0).box, (Box{60, 60, 140, 140}));
}

// As layered scans have them: the letters are a mask of many more pixels than the picture behind it.
TEST(FlatTransparency, KeepsPicturesWhoseMasksMixNothing) {
  for (std::string const name : {"/Cut", "/Reversed", "/Clear", "/Opaque"}) {
    SCOPED_TRACE(name);
    TestDocument const opened(PagesWith("1 0 0 rg 0 0 150 99 re f q 80 0 0 80 60 60 cm " + name + " Do Q"));
    ThrowErrors const throws;
    Document& document = Document::Of(opened.doc);
    Seen const before = Look(document, 0, PageBitmap::Rgb);
    EXPECT_EQ(Flatten(opened), 1);
    EXPECT_EQ(Difference(before, Look(document, 0, PageBitmap::Rgb)), 0);
    Painted const painted(document, 0);
    EXPECT_EQ(painted.hasMask, name != "/Opaque");
    EXPECT_EQ(painted.width, 1);
  }
}

// More of them take room and time, and show nothing more.
TEST(FlatTransparency, KeepsThePixelsOfPicturesOnPlainColors) {
  for (std::string const ground : {
           ".8 g 0 0 m 200 0 l 200 200 l 0 200 l h 0 0 m f",                        // as slides have it
           "BT /F 20 Tf 80 80 Td (Hidden) Tj ET 1 0 0 rg 60 60 80 80 re f",         // a frame of the same size
           "BT /F 20 Tf 63 40 Td (Near) Tj ET",                                     //
           "q 50 0 0 50 5 60 cm /Image Do Q q 50 0 0 50 5 112 cm /Image Do Q",      // others beside it
           "q 0 0 1 rg 1 0 0 RG /Unseen gs 50 50 100 100 re f 60 60 99 99 re B Q",  //
       }) {
    SCOPED_TRACE(ground);
    TestDocument const opened(PagesWith(ground + " q 80 0 0 80 60 60 cm /Smooth Do Q"));
    ThrowErrors const throws;
    Document& document = Document::Of(opened.doc);
    Seen const before = Look(document, 0, PageBitmap::Rgb);
    Flatten(opened);
    EXPECT_LT(Difference(before, Look(document, 0, PageBitmap::Rgb)), 0.5);
    Painted const painted(document, 0);
    EXPECT_EQ(painted.width, 2);
    EXPECT_TRUE(painted.isSmooth);
  }
}

TEST(FlatTransparency, NeedsNoPicturesForPlainColors) {
  struct {
    char const* content;
    int pictures, paths;
  } const kCases[] = {
      {"/Half gs 1 0 0 rg 20 20 100 100 re f 0 0 1 rg 50 50 100 100 re f", 0, 2},
      {"BT /F 20 Tf 20 30 Td (Below) Tj ET /Multiply gs 1 1 0 rg 10 20 100 40 re f", 0, 1},
      {"q /Half gs 1 0 0 1 20 20 cm /Group Do Q q 50 0 0 50 140 140 cm /Image Do Q", 1, 1},
      {"q 100 0 0 100 20 20 cm /Image Do Q /Half gs 1 0 0 rg 50 50 20 20 re f 150 150 20 20 re f", 1, 1},
      {"0 0 0 .5 k 0 0 200 50 re f /Half gs 1 0 0 1 20 20 cm /Lines Do", 0, 3},
      {"/Artwork Do /Half gs 0 0 1 rg 99 99 20 20 re f", 1, 2},
      {"q 100 0 0 100 20 20 cm /Image Do Q BT /F 20 Tf 20 30 Td (Upon it) Tj ET /Multiply gs 1 g 0 0 200 200 re f", 1,
       0},
  };
  for (auto const& test : kCases) {
    SCOPED_TRACE(test.content);
    TestDocument const opened(PagesWith(test.content));
    ThrowErrors const throws;
    Flatten(opened);
    Painted const painted(Document::Of(opened.doc), 0);
    EXPECT_EQ(painted.pictures, test.pictures);
    EXPECT_EQ(painted.paths, test.paths);
  }
}

struct ShownForms : Sink {
  unsigned Wishes() const override { return kPaths; }
  bool BeginForm(PlacedForm const& form) override {
    streams.insert(form.stream.value);
    return true;
  }
  std::set<uint64_t> streams;
};

// Else they would name a form that no page shows, with colors that nothing converts.
TEST(FlatTransparency, KeepsFormsThatTagsName) {
  TestDocument const opened(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 7 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</Figure 5 0 R/Image 6 0 R>>"
      "/ExtGState<</Half<</ca .5>>>>>>>>",
      Stream("", "q 100 0 0 100 0 0 cm /Image Do Q /Half gs /Figure Do"),
      Stream("/Type/XObject/Subtype/Form/BBox[0 0 60 60]/StructParents 0/Group<</S/Transparency>>",
             "/Figure<</MCID 0>>BDC 1 0 0 rg 9 9 50 50 re f EMC"),
      Stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB", "blue12"),
      "<</Type/StructTreeRoot/K 8 0 R/ParentTree<</Nums[0[8 0 R]]>>>>",
      "<</S/Figure/P 7 0 R/Pg 3 0 R/K<</Type/MCR/Pg 3 0 R/Stm 5 0 R/MCID 0>>>>",
  }));
  ThrowErrors const throws;
  Document& document = Document::Of(opened.doc);
  EXPECT_EQ(Flatten(opened, {}, 0), 1);
  ShownForms shown;
  Interpreter(document, shown).RunPage(document.Part<Pages>().At(0));
  QorObj const figure = GetEntry(GetEntry(document.Store().Catalog(), Names::StructTreeRoot), Names::K);
  EXPECT_TRUE(shown.streams.count(GetEntry(GetEntry(figure, Names::K), Names::Stm).value));
}

// Inks cannot show all RGB colors: what came from them would stand out from the rest of a photograph.
TEST(FlatTransparency, MixesRgbAloneInRgb) {
  std::string const blue = ".2 .2 1 rg 0 0 200 200 re f ";
  for (std::string const& content :
       {blue + "/Half gs 1 0 0 rg 50 50 99 99 re f", blue + "/Half gs 0 0 0 1 k 50 50 99 99 re f",
        blue + "/Fade gs 0 0 0 1 k 50 50 99 99 re f", blue + "/Multiply gs 100 0 0 100 20 20 cm /Image Do",
        std::string("0 0 0 0 k 0 0 200 200 re f 100 0 0 100 20 20 cm /Image Do")}) {
    SCOPED_TRACE(content);
    TestDocument const plain(PagesWith(content)), inks(PagesWith(content, "/Group<</S/Transparency/CS/DeviceCMYK>>"));
    ThrowErrors const throws;
    Seen const before = Look(Document::Of(plain.doc), 0, PageBitmap::Rgb);
    EXPECT_EQ(Flatten(inks), 1);
    EXPECT_LT(Difference(before, Look(Document::Of(inks.doc), 0, PageBitmap::Rgb)), 0.5);
  }
}

TEST(FlatTransparency, MakesOnePictureOfPagesThatTakeTooLong) {
  TestDocument const opened(PagesWith("0 g 10 10 20 20 re f /Fade gs 1 0 0 rg 50 50 20 20 re f"));
  ThrowErrors const throws;
  Document& document = Document::Of(opened.doc);
  FlatteningSettings settings;
  settings.mostTime = std::chrono::nanoseconds(1);
  Seen const before = Look(document, 0, PageBitmap::Rgb);
  EXPECT_EQ(FlattenTransparency(document, {document.Part<Pages>().At(0)}, settings), 1);
  EXPECT_LT(Difference(before, Look(document, 0, PageBitmap::Rgb)), 0.5);
  Painted const painted(document, 0);
  EXPECT_EQ(painted.paths, 0);
  EXPECT_EQ(painted.pictures, 1);
  EXPECT_EQ(painted.box.Intersection({0, 0, 200, 200}), (Box{0, 0, 200, 200}));
}

TEST(FlatTransparency, LeavesOtherPagesAndRefusesWhatItCannotDo) {
  TestDocument const opened(PagesWith("/Half gs 1 0 0 rg 20 20 100 100 re f"));
  ThrowErrors const throws;
  Document& document = Document::Of(opened.doc);
  uint64_t const changes = document.ChangeCount();
  CoreFlattenPagesRecord record;
  EXPECT_EQ(Flatten(opened, record, -1), 0);
  EXPECT_FAILS(BadPage, Flatten(opened, record, 2));
  CoreTextHandle const profile = HandOut(u"no such colors");
  record.profileDescription = profile;
  EXPECT_FAILS(BadArgument, Flatten(opened, record));
  Destroy(profile);
  record = {};
  record.colorCompression = static_cast<ColorCompressionScheme>(9);
  EXPECT_FAILS(BadArgument, Flatten(opened, record));
  EXPECT_EQ(document.ChangeCount(), changes);

  record = {};
  record.quality = 0;  // whole pages
  QorObj const second = document.Part<Pages>().At(1);
  Seen const before = Look(document, 0, PageBitmap::Rgb);
  EXPECT_EQ(Flatten(opened, record), 1);
  EXPECT_LT(Difference(before, Look(document, 0, PageBitmap::Rgb)), 0.5);
  EXPECT_EQ(GetNumber(GetEntry(second, Name("Contents"))), 16);
  EXPECT_TRUE(HasEntry(second, Name("Group")));
}

}  // namespace
