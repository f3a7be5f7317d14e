// Pages as they look.
#include <gtest/gtest.h>

#include <cmath>

#include "engine/base/cancel.h"
#include "engine/color/profiles.h"
#include "engine/document/pages.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/render/inks.h"
#include "engine/render/page_drawing.h"
#include "tests/engine/document_support.h"
#include "tests/engine/image_support.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

std::string Stream(std::string const& entries, std::string const& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

std::string Group(std::string const& content, std::string const& attributes = "", std::string const& more = "") {
  return Stream("/Type/XObject/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency" + attributes + ">>" + more,
                content);
}

// A page of 100 by 100 points whose resources are object 5; more objects follow.
std::string Page(std::string const& content, std::vector<std::string> const& more, std::string const& page = "") {
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources 5 0 R" + page + ">>",
      Stream("", content)};
  objects.insert(objects.end(), more.begin(), more.end());
  return MakePdf(objects);
}

struct Drawn {
  std::vector<uint8_t> pixels;
  PageBitmap bitmap;

  // As "0,255,0", at a place in points from the lower left.
  std::string At(int x, int y) const {
    uint8_t const* const pixel = &pixels[(99 - y) * bitmap.rowBytes + size_t(x) * bitmap.Channels()];
    std::string text;
    for (int k = 0; k < bitmap.Channels(); k++) text += (k ? "," : "") + std::to_string(pixel[k]);
    return text;
  }
};

Drawn Draw(Document& document, PageDrawing drawing = {}) {
  Drawn drawn;
  drawn.bitmap = drawing.bitmap;
  drawn.bitmap.width = drawn.bitmap.height = 100;
  drawn.bitmap.rowBytes = 100 * drawn.bitmap.Channels();
  drawn.pixels.resize(drawn.bitmap.rowBytes * 100);
  drawn.bitmap.pixels = drawn.pixels.data();
  drawing.bitmap = drawn.bitmap;
  drawing.matrix = {1, 0, 0, -1, 0, 100};
  DrawPage(document, document.Part<Pages>().At(0), drawing);
  return drawn;
}

Drawn Draw(std::string const& pdf, PageDrawing const& drawing = {}) {
  TestDocument const opened(pdf);
  return Draw(Document::Of(opened.doc), drawing);
}

// Red with half its opacity, without a word about its channels.
std::string FaintJpeg2000() {
  MadeRows rows({8, 8, 4, 8}, [](uint32_t, uint32_t, int component) {
    return component == 0 ? 255 : component == 3 ? 128 : 0;
  });
  std::string const data = WriteJpeg2000(rows, 100);
  return data.substr(data.find("\xFF\x4F"));
}

// Red and green in turn, 25 points each, far beyond the page.
std::string LongStripes() {
  constexpr int kStripes = 4000;
  std::string functions, bounds, encode;
  for (int i = 0; i < kStripes; i++) {
    functions += i % 2 ? "8 0 R " : "7 0 R ";
    if (i) bounds += std::to_string(i) + " ";
    encode += "0 1 ";
  }
  return "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 100000 0]/Domain[0 4000]/Function<</FunctionType 3"
         "/Domain[0 4000]/Functions[" +
         functions + "]/Bounds[" + bounds + "]/Encode[" + encode + "]>>>>";
}

TEST(RenderedPages, LookAsTheirContentSays) {
  struct {
    char const* what;
    std::string content;
    std::vector<std::string> objects;
    int x, y;
    char const* color;
  } const kCases[] = {
      {"a line goes on where the rectangle before it began",
       "0 1 0 rg 10 10 5 5 re 90 10 l 90 90 l f",
       {"<<>>"},
       80,
       50,
       "0,255,0"},
      {"JPEG 2000 data bring their own opacity",
       "100 0 0 100 0 0 cm /I Do",
       {"<</XObject<</I 6 0 R>>>>",
        Stream("/Subtype/Image/Filter/JPXDecode/ColorSpace/DeviceRGB/SMaskInData 1", FaintJpeg2000())},
       50,
       50,
       "255,127,127"},
      {"a gradient may repeat far beyond the page",
       "/S sh",
       {"<</Shading<</S 6 0 R>>>>", LongStripes(), "<</FunctionType 2/Domain[0 1]/N 1/C0[1 0 0]/C1[1 0 0]>>",
        "<</FunctionType 2/Domain[0 1]/N 1/C0[0 1 0]/C1[0 1 0]>>"},
       30,
       50,
       "0,255,0"},
      {"the finest lines are seen, but hide little",
       "0 .5 0 RG .02 w 50.5 0 m 50.5 100 l S",
       {"<<>>"},
       50,
       50,
       "189,222,189"},
      {"a small triangle has no hole where its thick line is wider than it",
       "0 1 0 RG 27 w 35 40 m 65 40 l 50 66 l h S",
       {"<<>>"},
       50,
       50,
       "0,255,0"},
      {"a transparent shape is whole below the gaps of its hatched line",
       "/G gs 1 0 0 rg /Pattern CS /P SCN 20 w 30 30 40 40 re B",
       {"<</ExtGState<</G<</ca .5/CA .5>>>>/Pattern<</P 6 0 R>>>>",
        Stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 4 4]/XStep 4/YStep 4/Resources<<>>", "0 0 1 4 re f")},
       34,
       50,
       "255,127,127"},
      {"a knockout group is whole below what the mask of an image cuts out",
       "/F Do",
       {"<</XObject<</F 6 0 R>>>>",
        Stream("/Type/XObject/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/I true/K true>>"
               "/Resources<</XObject<</I 7 0 R>>>>",
               "1 0 0 rg 0 0 100 100 re f 100 0 0 100 0 0 cm /I Do"),
        Stream("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask[255 255]",
               std::string("\xff\x00", 2))},
       25,
       50,
       "255,0,0"},
      {"a frame that is clipped to its own shape has a right side",
       "0 1 0 RG 0 w 20 20 60 60 re W n 20 20 60 60 re S",
       {"<<>>"},
       79,
       50,
       "0,255,0"},
      {"the same with a roof, below, where lines are adjusted",
       "/G gs 0 1 0 RG 20 20 m 80 20 l 80 70 l 50 90 l 20 70 l h W n 20 20 m 80 20 l 80 70 l 50 90 l 20 70 l h S",
       {"<</ExtGState<</G<</SA true>>>>>>"},
       50,
       20,
       "127,255,127"},
      {"the first blend mode that is known counts",
       "1 1 0 rg 0 0 100 100 re f /M gs 0 1 1 rg 0 0 100 100 re f",
       {"<</ExtGState<</M<</BM[/Unheard/Multiply/Screen]>>>>>>"},
       50,
       50,
       "0,255,0"},
      {"a glyph that does not say how wide it is has its own colors",
       "BT /T 100 Tf (A) Tj ET",
       {"<</Font<</T<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 1 1]/FirstChar 65/Widths[1]"
        "/Encoding<</Differences[65/a]>>/CharProcs<</a 6 0 R>>>>>>>>",
        Stream("", "0 1 0 rg 0 0 1 1 re f")},
       50,
       50,
       "0,255,0"},
      {"neighbours leave no seam", "1 0 0 rg 0 0 50.3 100 re f 50.3 0 49.7 100 re f", {"<<>>"}, 50, 50, "255,0,0"},
      {"nor does the edge of a page show its paper", "0 1 0 rg 0 .6 100 99.4 re f", {"<<>>"}, 50, 0, "0,255,0"},
      {"a mask within a group is drawn while the group waits",
       "/F Do",
       {"<</XObject<</F 6 0 R>>>>",
        Group("/M gs /P Do", "",
              "/Resources<</ExtGState<</M<</BM/Multiply/SMask<</S/Alpha/G 7 0 R>>>>>>"
              "/XObject<</P 8 0 R>>>>"),
        Group("0 0 100 100 re f"), Group("0 1 0 rg 0 0 100 100 re f", "/I true")},
       50,
       50,
       "0,255,0"},
      {"a group in a knockout group is one thing",
       "/F Do",
       {"<</XObject<</F 6 0 R>>>>", Group("/P Do", "/K true", "/Resources<</XObject<</P 7 0 R>>>>"),
        Group("1 0 0 rg 0 0 100 100 re f /M gs 1 1 0 rg 0 0 100 100 re f", "",
              "/Resources<</ExtGState<</M<</BM/Multiply>>>>>>")},
       50,
       50,
       "255,0,0"},
      {"difference with a page that has nothing there",
       "/D gs 0 1 0 rg 0 0 100 100 re f",
       {"<</ExtGState<</D<</BM/Difference>>>>>>"},
       50,
       50,
       "0,255,0"},
      {"what darkens half a color does not darken the paper behind it",
       "/H gs 0 g 0 0 100 100 re f /D gs .4 g 0 0 100 100 re f",
       {"<</ExtGState<</H<</ca .5>>/D<</ca 1/BM/Darken>>>>>>"},
       50,
       50,
       "51,51,51"},
      {"fill and stroke together do not show through each other",
       "/H gs 20 w 1 0 0 rg 0 0 1 RG 20 20 60 60 re B",
       {"<</ExtGState<</H<</ca .5/CA .5>>>>>>"},
       25,
       50,
       "127,127,255"},
      {"thousands of tiles",
       "/Pattern cs /P scn 0 0 100 100 re f",
       {"<</Pattern<</P 6 0 R>>>>",
        Stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 1 1]/XStep 1/YStep 1/Resources<<>>",
               "0 1 0 rg 0 0 1 1 re f")},
       50,
       50,
       "0,255,0"},
      {"a form in a pattern without colors of its own sets none either",
       "/U cs 0 1 0 /P scn 0 0 100 100 re f",
       {"<</ColorSpace<</U[/Pattern/DeviceRGB]>>/Pattern<</P 6 0 R>>>>",
        Stream(
            "/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<</XObject<</F 7 0 R>>>>",
            "/F Do"),
        Stream("/Type/XObject/Subtype/Form/BBox[0 0 9 9]", "1 0 0 rg 0 0 9 9 re f")},
       50,
       50,
       "0,255,0"},
      {"a mesh in a pattern, on its background",
       "/Pattern cs /P scn 10 10 80 80 re f",
       {"<</Pattern<</P<</PatternType 2/Shading 6 0 R>>>>>>",
        Stream("/ShadingType 5/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 8/VerticesPerRow 2"
               "/Decode[0 255 0 255 0 1 0 1 0 1]/Background[0 1 0]",
               std::string("\x14\x14\xFF\0\0\x28\x14\xFF\0\0\x14\x28\xFF\0\0\x28\x28\xFF\0\0", 20))},
       60,
       60,
       "0,255,0"},
      {"a pattern stays where it was chosen, also in a form that is painted with it",
       "/Pattern cs /P scn 1 0 0 1 50 0 cm /F Do",
       {"<</XObject<</F 6 0 R>>/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceRGB"
        "/Coords[49 0 51 0]/Extend[true true]/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>>>",
        Stream("/Type/XObject/Subtype/Form/BBox[0 0 50 100]", "0 0 50 100 re f")},
       60,
       50,
       "0,255,0"},
      {"a line that is a part of a gradient shorter than two pixels",
       "/Pattern cs /P scn 10 50.2 80 1 re f",
       {"<</Pattern<</P<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 51.2 0 50.2]"
        "/Function<</FunctionType 3/Domain[0 1]/Bounds[.4]/Encode[0 1 0 1]/Functions["
        "<</FunctionType 2/Domain[0 1]/C0[0]/C1[0]/N 1>><</FunctionType 2/Domain[0 1]/C0[1]/C1[1]/N 1>>]>>>>>>>>>>"},
       50,
       50,
       "153,153,153"},
      {"lines in a glyph are as faint as its text",
       "/H gs 0 1 0 rg BT /T 100 Tf (a) Tj ET",
       {"<</ExtGState<</H<</ca .5>>>>/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]"
        "/FirstChar 97/LastChar 97/Widths[1]/Encoding/WinAnsiEncoding/CharProcs<</a 6 0 R>>>>>>>>",
        Stream("", "1 0 0 0 1 1 d1 1 w 0 .5 m 1 .5 l S")},
       50,
       50,
       "127,255,127"},
      {"blank text clips nothing",
       "BT 7 Tr /F 10 Tf (  ) Tj ET 0 1 0 rg 0 0 100 100 re f",
       {"<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>"},
       50,
       50,
       "0,255,0"},
      {"letters of one text do not show through each other",
       "/H gs BT /F 40 Tf 10 10 Td (I) Tj 0 0 Td (I) Tj ET",
       {"<</ExtGState<</H<</ca .5>>>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>"},
       15,
       25,
       "127,127,127"},
      {"large ones in other colors neither, also through a mask",
       "/H gs BT /F 100 Tf 1 0 0 rg 10 10 Td (I) Tj /M gs 0 1 0 rg 0 0 Td (I) Tj ET",
       {"<</ExtGState<</H<</ca .5>>/M<</SMask<</S/Alpha/G 6 0 R>>>>>>"
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>",
        Group("0 0 100 100 re f")},
       24,
       50,
       "127,255,127"},
      {"letters that do not knock out show through each other, large ones, too",
       "/H gs BT /F 100 Tf 10 10 Td [(I) 278 (I)] TJ ET",
       {"<</ExtGState<</H<</ca .5/TK false>>>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>"},
       24,
       50,
       "63,63,63"},
      {"a picture's own mask takes the place of that of the state",
       "/M gs 100 0 0 100 0 0 cm /I Do",
       {"<</ExtGState<</M<</SMask<</S/Luminosity/G 6 0 R>>>>>>/XObject<</I 7 0 R>>>>", Group(".5 g 0 0 100 100 re f"),
        Stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask[9 9]",
               std::string(1, '\0'))},
       50,
       50,
       "0,0,0"},
      {"spacing within an array of text takes nothing away",
       "BT /F 40 Tf 10 10 Td [(I) 0 Tc (I)] TJ ET",
       {"<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>"},
       26,
       25,
       "0,0,0"},
      {"a transfer function changes colors",
       "/T gs 1 0 1 rg 0 0 100 100 re f",
       {"<</ExtGState<</T<</TR<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>>>>>>>"},
       50,
       50,
       "0,255,0"},
      {"the darkest print is black on a screen", "1 1 1 1 k 0 0 100 100 re f", {"<<>>"}, 50, 50, "0,0,0"},
      {"a line that begins nowhere is not seen", "0 0 l 100 0 l 100 100 l 0 100 l f", {"<<>>"}, 50, 50, "255,255,255"},
      {"a closed point is a dot where lines have round ends",
       "0 1 0 RG 1 J 20 w 50 50 m h S",
       {"<<>>"},
       55,
       50,
       "0,255,0"},
      {"a line that is filled is seen", "0 1 0 rg 10 50.5 m 90 50.5 l f", {"<<>>"}, 50, 50, "0,255,0"},
      {"a hidden color does not show at the edge of what it leaves",
       "100 0 0 100 0 0 cm /I Do",
       {"<</XObject<</I 6 0 R>>>>",
        Stream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask[0 0]/Interpolate true",
               std::string("\0\xFF", 2))},
       50,
       50,
       "255,255,255"},
      {"a picture in several sizes is always the same",
       "q 9 0 0 40 0 0 cm /I Do Q q 9 0 0 2 20 0 cm /I Do Q q 9 0 0 30 40 0 cm /I Do Q 9 0 0 20 60 0 cm /I Do",
       {"<</XObject<</I 6 0 R>>>>", Stream("/Subtype/Image/Width 1/Height 2/BitsPerComponent 8/ColorSpace/DeviceRGB",
                                           std::string("\xFF\0\0\0\xFF\0", 6))},
       65,
       1,
       "0,255,0"},
      {"turned parts of a picture leave no seam",
       "24 18 -18 24 50 0 cm /I Do 1 0 0 1 1 0 cm /I Do",
       {"<</XObject<</I 6 0 R>>>>",
        Stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", std::string(1, '\0'))},
       65,
       30,
       "0,0,0"},
      {"a group within a turned box, which its content fills",
       "/H gs /F Do",
       {"<</ExtGState<</H<</ca .5>>>>/XObject<</F 6 0 R>>>>",
        Stream("/Subtype/Form/BBox[0 0 50 50]/Matrix[.6 .8 -.8 .6 60 20]/Group<</S/Transparency>>",
               "0 1 0 rg 0 0 100 100 re f")},
       50,
       50,
       "127,255,127"},
      {"a shading from a point to itself paints nothing",
       "/S sh",
       {"<</Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[50 50 50 50]/Extend[true true]"
        "/Function<</FunctionType 2/Domain[0 1]/N 1>>>>>>>>"},
       50,
       50,
       "255,255,255"},
      {"circles that touch on one side, but for rounded numbers",
       "/S sh",
       {"<</Shading<</S<</ShadingType 3/ColorSpace/DeviceRGB/Coords[15 15 3 25.7 25.7 18.132085]/Extend[true true]"
        "/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>"},
       15,
       15,
       "255,0,0"},
  };
  for (auto const& test : kCases) {
    EXPECT_EQ(test.color, Draw(Page(test.content, test.objects)).At(test.x, test.y)) << test.what;
  }
}

// Meshes of gray corners, whose coordinates are in half points.
TEST(RenderedPages, PaintMeshes) {
  std::string const halves =
      "<</FunctionType 3/Domain[0 1]/Bounds[.5]/Encode[0 1 0 1]/Functions["
      "<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[1 0 0]/N 1>>"
      "<</FunctionType 2/Domain[0 1]/C0[0 1 0]/C1[0 1 0]/N 1>>]>>";
  std::string const lattice = "/ShadingType 5/VerticesPerRow 2", patches = "/ShadingType 6/BitsPerFlag 8";
  auto const bytes = [](std::vector<int> const& numbers) { return std::string(numbers.begin(), numbers.end()); };
  // Between x = 10 and 50.5.
  std::string const square = bytes({20, 20, 0, 101, 20, 255, 20, 200, 0, 101, 200, 255});
  std::string const black = bytes({20, 20, 0, 101, 20, 0, 20, 200, 0, 101, 200, 0});
  // Goes right, and then back until x = 40.
  std::string const folded = bytes({0,  20,  20, 20, 80, 20, 140, 20, 200, 200, 200, 200, 200, 80, 200,
                                    80, 140, 80, 80, 80, 20, 200, 20, 200, 20,  0,   0,   255, 255});
  std::string const invert = "<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>";
  struct {
    char const* what;
    std::string entries, data, state;
    int x;
    char const* color;
  } const kCases[] = {
      {"its edge covers a part of a pixel", lattice + "/ColorSpace/DeviceGray", black, "", 50, "127,127,127"},
      {"what has more of the second parameter lies on top, and then of the first",
       patches + "/ColorSpace/DeviceRGB/Function" + halves, folded, "", 50, "0,255,0"},
      {"transfer functions reach it", lattice + "/ColorSpace/DeviceGray", black, "/TR" + invert, 40, "255,255,255"},
      {"colors are mixed in its own space",
       lattice + "/ColorSpace[/Separation/S/DeviceGray<</FunctionType 2/Domain[0 1]/C0[0]/C1[1]/N 4>>]", square, "", 30,
       "17,17,17"},
  };
  for (auto const& test : kCases) {
    std::string const mesh = test.entries + "/BitsPerCoordinate 8/BitsPerComponent 8/Decode[0 127.5 0 127.5 0 1]";
    std::string const resources = "<</Shading<</S 6 0 R>>/ExtGState<</G<<" + test.state + ">>>>>>";
    EXPECT_EQ(test.color, Draw(Page("/G gs /S sh", {resources, Stream(mesh, test.data)})).At(test.x, 50)) << test.what;
  }
}

// Numbers that no page needs, which could keep the drawing busy for ever, or fill the memory.
TEST(RenderedPages, EndWhateverTheirNumbersAre) {
  std::string const far = "100000000000000000", tile = "0 1 0 rg 0 0 1 2 re f";
  struct {
    char const* what;
    std::string content;
    std::string tiling;  // its steps and matrix
    char const* color;
  } const kCases[] = {
      {"dashes of a line from far away", "0 1 0 RG 20 w [30 1] 0 d -" + far + " 50 m " + far + " 50 l S", "",
       "0,255,0"},
      {"a line with round joins that is much wider than the page", "0 1 0 RG 1 j 1 J " + far + " w 0 0 m 9 9 l 9 0 l S",
       "", "0,255,0"},
      {"a pattern that begins far away", "", "/XStep 1/YStep 1/Matrix[1 0 0 1 " + far + " -" + far + "]", "0,255,0"},
      {"tiles too small to be seen alone", "", "/XStep 2/YStep 2/Matrix[.00001 0 0 .00001 0 0]", "127,255,127"},
      {"tiles that lie upon each other without end", "", "/XStep .0000001/YStep .0000001", nullptr},
      {"tiles that are endless in one direction", "", "/XStep " + far + "/YStep 1/Matrix[99999 0 0 1 0 0]", "0,255,0"},
      {"tiles that are all but flat", "", "/XStep 1/YStep 1/Matrix[1 1000000 1 1000001 0 0]", nullptr},
  };
  for (auto const& test : kCases) {
    std::string const content = test.content.empty() ? "/Pattern cs /P scn 0 0 100 100 re f" : test.content;
    std::string const pattern = "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 2 2]/Resources<<>>" + test.tiling;
    Drawn const drawn = Draw(Page(content, {"<</Pattern<</P 6 0 R>>>>", Stream(pattern, tile)}));
    EXPECT_EQ(test.color ? test.color : drawn.At(50, 50), drawn.At(50, 50)) << test.what;
  }
}

// Each pattern paints with the next one, more often than there is room on the stack.
TEST(RenderedPages, HaveInksHoweverDeepTheirPatternsAre) {
  constexpr int kPatterns = 20000, kFirst = 6;
  std::vector<std::string> objects = {"<</Pattern<</P 6 0 R>>>>"};
  for (int i = 1; i <= kPatterns; i++) {
    objects.push_back(Stream("/PatternType 1/PaintType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<</Pattern<</P " +
                                 std::to_string(kFirst + i) + " 0 R>>>>",
                             "1 0 0 rg 0 0 9 9 re f /Pattern cs /P scn 0 0 9 9 re f"));
  }
  TestDocument const opened(Page("/Pattern cs /P scn 0 0 100 100 re f", objects));
  Document& document = Document::Of(opened.doc);
  EXPECT_EQ(4u, InksOf(document, document.Part<Pages>().At(0)).size());
}

TEST(RenderedPages, HaveEachInkThatTheyArePrintedWith) {
  std::string const tint = "/DeviceGray<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>]";
  std::string const spaces = "<</ColorSpace<</A[/Separation/All" + tint + "/G[/Separation/Gold" + tint + ">>>>";
  std::string const gold = "/G cs 1 scn 0 0 9 9 re f ";
  struct {
    std::string content, annotations;
    size_t inks;
  } const kCases[] = {
      {gold, "", 1},
      {gold + "/A cs 1 scn 0 0 9 9 re f", "", 1},  // marks for whatever inks there are
      {"/A cs 1 scn 0 0 9 9 re f", "", 4},
      {gold, "/Annots[<</Subtype/Stamp/F 36/Rect[0 0 9 9]/AP<</N 6 0 R>>>>]", 5},  // on paper only
  };
  for (auto const& test : kCases) {
    std::string const form = Stream("/Subtype/Form/BBox[0 0 9 9]", "0 0 9 9 re f");
    TestDocument const opened(Page(test.content, {spaces, form}, test.annotations));
    Document& document = Document::Of(opened.doc);
    EXPECT_EQ(test.inks, InksOf(document, document.Part<Pages>().At(0)).size()) << test.content << test.annotations;
  }
}

// It has a backdrop of its own, which is empty.
TEST(RenderedPages, KeepWhatLiesBelowFromOverprintInIsolatedGroups) {
  std::string const state = "<</ExtGState<</O<</op true/OPM 1>>>>/XObject<</X 6 0 R>>>>";
  for (bool const isIsolated : {false, true}) {
    std::string const group = std::string("/Group<</S/Transparency/I ") + (isIsolated ? "true>>" : "false>>");
    PageDrawing drawing;
    drawing.bitmap.format = PageBitmap::Cmyk;
    Drawn const drawn = Draw(Page("1 0 0 0 k 0 0 100 100 re f /X Do",
                                  {state, Stream("/Subtype/Form/BBox[0 0 100 100]/Resources 5 0 R" + group,
                                                 "/O gs 0 0 1 0 k 20 20 60 60 re f")}),
                             drawing);
    EXPECT_EQ(isIsolated ? "0,0,255,0" : "255,0,255,0", drawn.At(50, 50));
  }
}

TEST(RenderedPages, HaveThePixelsAskedFor) {
  std::string const spot = "[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 .2 .8 0]/N 1>>]";
  // Gold overprints the cyan below it.
  std::string const pdf = Page("1 0 0 0 k 0 0 100 100 re f /O gs /G cs 1 scn 20 20 60 60 re f",
                               {"<</ColorSpace<</G" + spot + ">>/ExtGState<</O<</op true>>>>>>"});
  Atom const cyan = MakeAtom("Cyan"), gold = MakeAtom("Gold");
  struct {
    PageBitmap::Format format;
    std::vector<Atom> inks;
    char const* outside;
    char const* inside;
  } const kCases[] = {
      {PageBitmap::Cmyk, {}, "255,0,0,0", "0,51,204,0"},  // without a plane, gold is made of the others
      {PageBitmap::Inks, {gold, cyan}, "0,255", "255,255"},
      {PageBitmap::Inks, {cyan}, "255", "0"},
  };
  for (auto const& test : kCases) {
    PageDrawing drawing;
    drawing.bitmap.format = test.format;
    drawing.bitmap.inks = test.inks;
    Drawn const drawn = Draw(pdf, drawing);
    EXPECT_EQ(test.outside, drawn.At(10, 50));
    EXPECT_EQ(test.inside, drawn.At(50, 50));
  }

  PageDrawing drawing;
  drawing.bitmap.format = PageBitmap::Cmyk;
  std::string const throughLight = Page("/M gs 0 0 0 1 k 0 0 100 100 re f",
                                        {"<</ExtGState<</M<</SMask<</S/Luminosity/G 6 0 R>>>>>>>>",
                                         Stream("/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceRGB>>",
                                                ".6 .6 .6 rg 0 0 100 100 re f")});
  EXPECT_EQ("0,0,0,153", Draw(throughLight, drawing).At(50, 50));

  drawing = {};
  std::string const throughInks =
      Page("/X Do", {"<</XObject<</X 6 0 R>>>>",
                     Stream("/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/I true/CS/DeviceCMYK>>",
                            ".2 .2 .2 rg 0 0 100 100 re f")});
  EXPECT_EQ("51,51,51", Draw(throughInks, drawing).At(50, 50));

  drawing.bitmap.format = PageBitmap::Rgba;
  drawing.flags = DrawFlags::None;
  drawing.colors.profile = WorkingProfile(WorkingSpace::Cmyk);
  EXPECT_FAILS(BadArgument, Draw(pdf, drawing));  // whose pixels have another size
  drawing.colors.profile = nullptr;
  std::string const half = Page("/H gs 1 0 0 rg 20 20 60 60 re f", {"<</ExtGState<</H<</ca .5>>>>>>"});
  EXPECT_EQ("255,0,0,128", Draw(half, drawing).At(50, 50));  // straight alpha
  EXPECT_EQ("0,0,0,0", Draw(half, drawing).At(10, 50));

  std::string const twoPixels = Page("6 0 0 3 10 10 cm BI /W 2 /H 1 /BPC 1 /CS /G ID \x40 EI", {"<<>>"});
  drawing = {};
  EXPECT_EQ("85,85,85", Draw(twoPixels, drawing).At(12, 12));
  drawing.smoothing = SmoothFlags::None;
  EXPECT_EQ("0,0,0", Draw(twoPixels, drawing).At(12, 12));
  for (char const* const place : {"10", "10.25", "10.5", "10.75"}) {  // a stem that is half a pixel wide
    Drawn const letter = Draw(Page("BT /F 6 Tf " + std::string(place) + " 10 Td (l) Tj ET",
                                   {"<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>"}),
                              drawing);
    int black = 0;
    for (int x = 8; x < 16; x++) black += letter.At(x, 12) == "0,0,0";
    EXPECT_EQ(1, black) << place;
  }
}

// Viewers draw pages in tiles. Their edges are not those of the page, to which things close to it reach. What mixes its
// colors in one of them changes the colors of all.
TEST(RenderedPages, FitTogetherWhenTheyAreDrawnInTiles) {
  std::string const pages[] = {
      Page(".5 g 50.7 50.7 20 20 re f 20 30 29.3 19.3 re f .6 w 49.8 10 m 49.8 90 l S", {"<<>>"}),
      Page("0 1 0 rg 10 10 80 20 re f /H gs 60 60 20 20 re f", {"<</ExtGState<</H<</ca .5>>>>>>"},
           "/Group<</S/Transparency/CS/DeviceCMYK>>"),
  };
  for (std::string const& page : pages) {
    TestDocument const opened(page);
    Document& document = Document::Of(opened.doc);
    Drawn const whole = Draw(document);
    constexpr int kSide = 50;
    for (int const left : {0, kSide}) {
      for (int const top : {0, kSide}) {
        std::vector<uint8_t> pixels(3 * kSide * kSide);
        PageDrawing drawing;
        drawing.bitmap.width = drawing.bitmap.height = kSide;
        drawing.bitmap.rowBytes = 3 * kSide;
        drawing.bitmap.pixels = pixels.data();
        drawing.matrix = {1, 0, 0, -1, double(-left), double(100 - top)};
        DrawPage(document, document.Part<Pages>().At(0), drawing);
        for (int row = 0; row < kSide; row++) {
          auto const there = whole.pixels.begin() + (top + row) * whole.bitmap.rowBytes + 3 * left;
          EXPECT_TRUE(std::equal(there, there + 3 * kSide, pixels.begin() + 3 * kSide * row))
              << page << left << ' ' << top + row;
        }
      }
    }
  }
}

// Half of what it has is red, half of it the blue that was mixed in.
TEST(RenderedPages, PrintPicturesWithoutTheMatteInThem) {
  std::string const one = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace";
  auto const draw = [&](std::string const& matte, std::string const& color) {
    PageDrawing drawing;
    drawing.bitmap.format = PageBitmap::Cmyk;
    return Draw(Page("100 0 0 100 0 0 cm /I Do",
                     {"<</XObject<</I 6 0 R>>>>", Stream(one + "/DeviceRGB/SMask 7 0 R", color),
                      Stream(one + "/DeviceGray" + matte, "\x80")}),
                drawing)
        .At(50, 50);
  };
  EXPECT_EQ(draw("/Matte[0 0 1]", {'\x80', '\0', '\x7F'}), draw("", {'\xFF', '\0', '\0'}));
}

TEST(RenderedPages, ShowPicturesHoweverTheyLie) {
  // Four samples, red, green, blue and black from the upper left on, as many pixels large.
  std::string const image = " cm /I Do";
  struct {
    char const* matrix;
    char const* corners;  // from the upper left on
  } const cases[] = {{"2 0 0 2 10 10", "rgbk"},   {"-2 0 0 2 12 10", "grkb"}, {"2 0 0 -2 10 12", "bkrg"},
                     {"-2 0 0 -2 12 12", "kbgr"}, {"0 2 -2 0 12 10", "gkrb"}, {"0 -2 2 0 10 12", "brkg"},
                     {"0 2 2 0 10 10", "kgbr"},   {"0 -2 -2 0 12 12", "rbgk"}};
  for (auto const& [matrix, corners] : cases) {
    Drawn const drawn = Draw(
        Page(matrix + image, {"<</XObject<</I 6 0 R>>>>", Stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 8"
                                                                 "/ColorSpace/DeviceRGB",
                                                                 std::string("\xFF\0\0\0\xFF\0\0\0\xFF\0\0\0", 12))}));
    std::string seen;
    for (int const y : {11, 10}) {
      for (int const x : {10, 11}) {
        std::string const color = drawn.At(x, y);
        seen += color == "255,0,0" ? 'r' : color == "0,255,0" ? 'g' : color == "0,0,255" ? 'b' : 'k';
      }
    }
    EXPECT_EQ(corners, seen) << matrix;
  }
}

// Glyphs that are nothing but a picture are brought to each size once.
TEST(RenderedPages, ShowGlyphsAsThePicturesThatTheyAre) {
  std::string const picture = "80 0 0 90 5.3 2.7 cm BI/W 16/H 8/IM true ID \x7E\x01\x42\x70\xFF\x11\x10" +
                              std::string("\x3C\x81\x99\0\x0F\xA5\x5A\x18\x24", 9) + " EI";
  std::string const glyphs[] = {"1 0 0 0 99 99 d1 q " + picture + " Q", "1 0 d0 " + picture,
                                "1 0 0 0 99 99 d1 0 0 m 40 0 l 0 5 l f " + picture, "1 0 d0 1 0 0 rg " + picture};
  // Some make it smaller, again and again; others larger, slanted, or cut at the edge.
  char const* const places[] = {"12 0 0 8 10.3 20.6", "12 0 0 8 40.8 20.1", "12 0 0 8 10.3 60.6", "-9 0 0 -9 90 50",
                                "0 9 -9 0 80 5",      "9 9 -9 9 50 50",     "2 0 0 2 60 80.5",    "14 0 0 8 -3 -3",
                                "30 0 0 -30 70 99.9", "90 0 0 90 -20 15"};
  for (std::string const& glyph : glyphs) {
    std::string const font =
        "<</Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[.01 0 0 .01 0 0]"
        "/FirstChar 97/LastChar 97/Widths[1]/Encoding/WinAnsiEncoding/CharProcs<</a 6 0 R>>>>>>>>";
    std::string text = "0 1 0 rg BT /T 1 Tf ", pictures = "0 1 0 rg ";
    for (std::string const place : places) {
      text += place + " Tm (a) Tj ";
      pictures += "q " + place + " cm .01 0 0 .01 0 0 cm " + glyph.substr(glyph.find('d') + 2) + " Q ";
    }
    TestDocument const opened(Page(text + "ET", {font, Stream("", "1 0 d0 BI/W 1/H 1/IM true ID \x01 EI")}));
    Draw(Document::Of(opened.doc));
    ReplaceWithFlate(opened.Object(6), glyph);
    Drawn const drawn = Draw(Document::Of(opened.doc));
    EXPECT_EQ(Draw(Page(pictures, {"<<>>"})).pixels, drawn.pixels) << glyph.substr(0, 40);
    EXPECT_NE(Draw(Page("", {"<<>>"})).pixels, drawn.pixels);
  }
}

// As in Chinese text, where thousands of letters share the places of the last ones drawn.
TEST(RenderedPages, TellLettersApartWhoseCodesEndAlike) {
  auto const draw = [](std::string const& text) {
    return Draw(Page("BT /T 40 Tf 5 30 Td " + text + " Tj ET",
                     {"<</Font<</T<</Type/Font/Subtype/Type0/BaseFont/Arial/Encoding/Identity-H/ToUnicode 6 0 R"
                      "/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/Arial/DW 1000/CIDSystemInfo"
                      "<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>]>>>>>>",
                      Stream("",
                             "1 begincodespacerange <0000> <FFFF> endcodespacerange 2 beginbfchar <0103> <004D> <0203> "
                             "<0069> endbfchar")}))
        .pixels;
  };
  EXPECT_TRUE(draw("<01030103>") != draw("<01030203>"));
  EXPECT_TRUE(draw("<02030203>") != draw("<01030203>"));
}

TEST(RenderedPages, MakeLettersHardlyBolderWithFineLines) {
  auto const ink = [](std::string const& lines) {
    Drawn const drawn = Draw(Page("BT /F 12 Tf " + lines + " 5 50 Td (fill them in) Tj ET",
                                  {"<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>"}));
    double sum = 0;
    for (uint8_t const value : drawn.pixels) sum += 255 - value;
    return sum;
  };
  EXPECT_GT(ink("2 Tr 0.1 w"), 1.01 * ink("0 Tr"));
  EXPECT_LT(ink("2 Tr 0.1 w"), 1.2 * ink("0 Tr"));
  EXPECT_LT(ink("2 Tr 0 w"), 1.4 * ink("0 Tr"));
  for (std::string const fine : {"1 Tr 0 w", "1 Tr 0.01 w"}) {  // which alone shows them
    EXPECT_GT(ink(fine), 0.3 * ink("0 Tr")) << fine;
    EXPECT_LT(ink(fine), 1.2 * ink("0 Tr")) << fine;
  }
}

// Dots, and letters such as "l" and "-". As whole pixels, they would be much bolder than the letters around them.
TEST(RenderedPages, ShowRectanglesInLettersAsLargeAsTheyAre) {
  std::string const font =
      "<</Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97"
      "/Widths[1]/Encoding/WinAnsiEncoding/CharProcs<</a 6 0 R>>>>>>>>";
  Drawn const drawn =
      Draw(Page("BT /T 1 Tf 20.25 50.25 Td (a) Tj ET", {font, Stream("", "1 0 0 0 1 1 d1 0 0 .5 .5 re f")}));
  double ink = 0;
  for (uint8_t const value : drawn.pixels) ink += (255 - value) / 255.0;
  EXPECT_NEAR(3 * 0.25, ink, 0.05);
}

TEST(RenderedPages, ShowWhatIsToBePrinted) {
  // A layer that is only printed, and an annotation that is not.
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[6 0 R]/D<</OFF[6 0 R]/AS[<</Event/Print/Category[/Print]"
      "/OCGs[6 0 R]>>]>>>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources<</Properties<</L 6 0 R>>>>"
      "/Annots[<</Subtype/Stamp/Rect[50 0 100 100]/AP<</N 5 0 R>>>>]>>",
      Stream("", "/OC /L BDC 1 0 0 rg 0 0 50 100 re f EMC"),
      Stream("/Subtype/Form/BBox[0 0 1 1]", "0 1 0 rg 0 0 1 1 re f"),
      "<</Type/OCG/Name(l)/Usage<</Print<</PrintState/ON>>>>>>"};
  PageDrawing drawing;
  Drawn const shown = Draw(MakePdf(objects), drawing);
  drawing.flags |= DrawFlags::ForPrinting;
  Drawn const printed = Draw(MakePdf(objects), drawing);
  EXPECT_EQ("255,255,255 0,255,0", shown.At(10, 50) + " " + shown.At(90, 50));
  EXPECT_EQ("255,0,0 255,255,255", printed.At(10, 50) + " " + printed.At(90, 50));
}

TEST(RenderedPages, ShowNotesThatTheFileGivesNoLook) {
  std::string const kRed = "/C[1 0 0]", kQuads = "/QuadPoints[10 72 90 72 10 40 90 40]";
  struct {
    std::string note;
    int x, y;
    char const* color;
  } const kCases[] = {
      {"/Subtype/Highlight/Rect[0 0 1 1]" + kQuads, 80, 50, "255,255,0"},  // wherever the rectangle is
      {"/Subtype/Highlight/Rect[10 40 90 60]" + kQuads, 20, 50, "0,0,0"},  // text stays readable
      {"/Subtype/Highlight/Rect[10 40 90 60]/C[]" + kQuads, 80, 50, "255,255,255"},
      {"/Subtype/Highlight/F 2/Rect[10 40 90 60]" + kQuads, 80, 50, "255,255,255"},
      {"/Subtype/StrikeOut/Rect[10 40 90 60]" + kRed + kQuads, 80, 54, "255,0,0"},
      {"/Subtype/Line/Rect[40 40 90 60]/BS<</W 4>>/L[40 50 90 50]" + kRed, 60, 50, "255,0,0"},
      {"/Subtype/Line/Rect[40 40 90 60]/BS<</W 4>>/LE[/None/Square]/L[40 50 90 50]" + kRed, 50, 80, "255,255,255"},
      {"/Subtype/Ink/Rect[40 40 90 60]/BS<</W 4>>/InkList[[40 50 90 50]]" + kRed, 60, 50, "255,0,0"},
      {"/Subtype/Ink/IT/InkHighlight/Rect[0 40 90 60]/BS<</W 9>>/InkList[[0 50 90 50]]" + kRed, 20, 50, "0,0,0"},
      {"/Subtype/Circle/Rect[40 40 90 60]/IC[0 0 1]" + kRed, 60, 50, "0,0,255"},
      {"/Subtype/Square/Rect[40 40 60 60]/BS<</W 90>>" + kRed, 80, 50, "255,255,255"},  // covers nothing around it
      {"/Subtype/FreeText/Rect[40 40 90 60]/DA(/Helv 9 Tf)/Contents(x)" + kRed, 80, 50, "255,0,0"},
      {"/Subtype/Text/Rect[50 50 70 70]" + kRed, 54, 62, "255,0,0"},
      {"/Subtype/Text/Rect[50 50 50.05 70]" + kRed, 54, 62, "255,0,0"},           // only tells a place
      {"/Subtype/Text/Rect[50 50 70 70]/IRT<<>>" + kRed, 54, 62, "255,255,255"},  // read with what it answers
      {"/Subtype/Text/F 16/Rect[50 50 70 70]" + kRed, 54, 62, "255,0,0"},
      {"/Subtype/Link/Rect[40 40 90 60]/BS<</W 4>>" + kRed, 42, 50, "255,0,0"},
      {"/Subtype/Link/Rect[40 40 90 60]/BS<</W 4/S/U>>" + kRed, 42, 50, "255,255,255"},
      {"/Subtype/Link/Rect[40 40 90 60]/BS<</W 4/S/U>>" + kRed, 60, 42, "255,0,0"},
  };
  for (auto const& test : kCases) {
    std::string const pdf = Page("0 0 30 100 re f", {"<<>>"}, "/Annots[<<" + test.note + ">>]");
    EXPECT_EQ(test.color, Draw(pdf).At(test.x, test.y)) << test.note;
  }
}

TEST(RenderedPages, ShowAnnotationsUprightThatDoNotTurn) {
  std::string const note = "<</Subtype/Text/F 16/Rect[40 40 60 60]/AP<</N 6 0 R>>>>";
  Drawn const drawn = Draw(Page("", {"<<>>", Stream("/Subtype/Form/BBox[0 0 1 1]", "0 1 0 rg 0 0 1 1 re f")},
                                "/Rotate 90/Annots[" + note + "]"));
  EXPECT_EQ("0,255,0",
            drawn.At(50, 70));  // to the right of its upper left corner, and below it, when the page is turned
  EXPECT_EQ("255,255,255", drawn.At(50, 50));
}

TEST(RenderedPages, LeaveOutAnnotationsOfUnknownKindsThatSaySo) {
  Drawn const drawn = Draw(Page("", {"<<>>", Stream("/Subtype/Form/BBox[0 0 1 1]", "0 1 0 rg 0 0 1 1 re f")},
                                "/Annots[<</Subtype/Stamp/F 1/Rect[0 0 50 100]/AP<</N 6 0 R>>>>"
                                "<</Subtype/Stomp/F 1/Rect[50 0 100 100]/AP<</N 6 0 R>>>>]"));
  EXPECT_EQ("0,255,0 255,255,255", drawn.At(25, 50) + ' ' + drawn.At(75, 50));
}

TEST(RenderedPages, StopWhenAskedTo) {
  CancelScope const scope([] { return true; });
  EXPECT_FAILS(Cancelled, Draw(Page("0 0 100 100 re f", {"<<>>"})));
}

}  // namespace
