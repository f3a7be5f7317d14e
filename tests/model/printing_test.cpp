// What callers say for printing, and what printers have. Printers run with the server of tests/print-server.
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "color/ink.h"
#include "document/document.h"
#include "framework/library.h"
#include "image/image.h"
#include "optionalcontent/context.h"
#include "page/callbacks.h"
#include "page/draw_params.h"
#include "page/page.h"
#include "page/separation_params.h"
#include "services/print_user_params.h"
#include "tests/model/caller.h"

namespace {

// A file that is not there gives an empty string. Printed relies on that while it waits, and other
// tests see it as a failed comparison.
std::string Read(std::string const& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Cancels a job the first time that it is asked. PrintAsTheyAreAsked derives from it to look
// around at that moment.
struct Stop : CPrintCancelProc {
  bool Call() override { return true; }
};

// Three pages of A4, and the library declared before the document so that it outlives it. Printers
// is another name for the same fixture, which puts the tests that need the print server into a
// suite of their own.
class Printing : public testing::Test {
 protected:
  Printing() {
    for (int i = 0; i < 3; i++) document_.CreatePage(PagePosition::BeforeFirst, {0, 0, 595, 842});
  }

  CLibrary const library_;
  CDocument document_;
  CPrintUserParams params_;
};
using Printers = Printing;

// What another program draws of NAME.ps, whose pages have 20 points on each side. Tests that run side by side need
// names of their own.
class Drawn {
 public:
  // Page 1 runs the interpreter, which writes every page to NAME1.ppm, NAME2.ppm and so on; other
  // pages just read what is there. So page 1 has to be asked for first after each export, or the
  // pictures of an earlier one are read.
  explicit Drawn(std::string const& name, int page = 1) {
    if (page == 1) {
      std::string const command = "gs -q -dBATCH -dNOPAUSE -sDEVICE=ppmraw -r72 -sOutputFile=" + name + "%d.ppm ";
      EXPECT_EQ(0, system((command + name + ".ps").c_str()));
    }
    picture_ = Read(name + std::to_string(page) + ".ppm");
    EXPECT_GT(picture_.size(), kSize);
    // The expectation above does not end the test, so a missing or short picture is filled up to
    // let At read within its bounds. Its colors then fail as well.
    picture_.resize(std::max(picture_.size(), kSize));
  }

  struct Color {
    int red, green, blue;
  };
  Color At(int x, int y) const {  // from the upper left corner
    // Counts from the end of the file, so the length of the header does not matter. On higher
    // paper this means the lowest 20 rows. The point 5, 15 is 915 bytes into the last 1200.
    auto const* const pixel =
        reinterpret_cast<uint8_t const*>(&picture_[picture_.size() - kSize + (size_t(y) * 20 + x) * 3]);
    return {pixel[0], pixel[1], pixel[2]};
  }
  // Rounding of colors may differ by 2 in each component between what the test computes and what
  // the other program draws.
  void Expect(Color const& color, int x, int y) const {
    Color const found = At(x, y);
    EXPECT_NEAR(color.red, found.red, 2);
    EXPECT_NEAR(color.green, found.green, 2);
    EXPECT_NEAR(color.blue, found.blue, 2);
  }

 private:
  // One pixel for each point, as the interpreter draws at 72 dpi, and three bytes for each pixel.
  static constexpr size_t kSize = 20 * 20 * 3;
  std::string picture_;
};

// Pages of 20 points, each with a point and its color, and the same after another program has drawn what was written.
TEST_F(Printing, PostScriptShowsWhatPagesShow) {
  // PDF counts y from below and the case from above: a square from 0 to 10 in the content covers
  // the rows 10 to 19 here, so 5, 15 lies in it.
  struct Case {
    char const* content;
    int x, y;  // from the upper left corner
    int red, green, blue;
  };
  // Many contents come in pairs with two points, one where there must be paint and one where there
  // must be none. Either alone would also pass if everything or nothing were painted. White at
  // half opacity over red gives 255, 128, 128.
  constexpr Case kCases[] = {
      {"1 0 0 rg 0 0 10 10 re f", 5, 15, 255, 0, 0},
      {"1 0 0 rg 0 0 10 10 re f", 15, 15, 255, 255, 255},
      {"0 0 20 20 re 5 5 10 10 re W* n 0 0 1 rg 0 0 20 20 re f", 10, 10, 255, 255, 255},
      {"q 0 0 5 5 re W n Q 0 1 0 rg 0 0 20 20 re f", 10, 10, 0, 255, 0},     // the clip is gone
      {"1 0 0 RG 2 0 0 .5 0 0 cm 8 w 0 20 m 10 20 l S", 10, 10, 255, 0, 0},  // a pen that is no circle
      {"1 0 0 RG 2 0 0 .5 0 0 cm 8 w 0 20 m 10 20 l S", 10, 13, 255, 255, 255},
      {"/Ink cs 1 scn 0 0 20 20 re f", 10, 10, 0, 0, 255},   // whose name holds a program
      {"/Long cs 1 scn 0 0 20 20 re f", 10, 10, 0, 0, 255},  // whose name is longer than printers allow
      {"/Pattern cs /Tile scn 0 0 20 20 re f", 17, 17, 255, 0, 0},
      {"/Pattern cs /Tile scn 0 0 20 20 re f", 12, 17, 255, 255, 255},
      {"1 0 0 rg 0 0 20 20 re f /Half gs 1 g 0 0 20 20 re f", 10, 10, 255, 128, 128},
      {"0 0 1 rg BT /F 40 Tf -6 -5 Td (\\333) Tj ET", 10, 10, 0, 0, 255},  // a block
      {"0 0 1 rg BT /Arial 60 Tf 0 -10 Td (I) Tj ET", 8, 10, 0, 0, 255},   // whose stem is that wide
      {"0 0 1 rg BT /Arial 60 Tf 0 -10 Td (I) Tj ET", 14, 10, 255, 255, 255},
      {"7 Tr BT /Arial 9 Tf ( ) Tj ET 0 0 1 rg 0 0 20 20 re f", 10, 10, 0, 0, 255},  // blanks clip nothing
      {"/Pattern cs /Tile scn BT /Arial 9 Tf ( ) Tj ET", 17, 17, 255, 255, 255},
      {"BT /Arial 1 Tf .0001 0 0 .0001 5 5 Tm (I) Tj ET 0 0 1 rg 0 0 20 20 re f", 10, 10, 0, 0, 255},  // too small
      {"20 0 0 20 0 0 cm BI /W 2 /H 1 /BPC 8 /CS /RGB ID abcABC EI", 15, 10, 65, 66, 67},
      {"1 0 0 rg 20 0 0 20 0 0 cm BI /W 2 /H 1 /IM true ID \x40 EI", 5, 10, 255, 0, 0},
      {"0 0 1 rg 0 0 20 20 re f 20 0 0 20 0 0 cm /Keyed Do", 5, 10, 65, 66, 67},  // a picture with a hole
      {"0 0 1 rg 0 0 20 20 re f 20 0 0 20 0 0 cm /Keyed Do", 15, 10, 0, 0, 255},
      {"0 0 1 rg 0 0 20 20 re f 20 0 0 20 0 0 cm /Masked Do", 5, 10, 65, 66, 67},  // by what should be a stencil
      {"0 0 1 rg 0 0 20 20 re f 20 0 0 20 0 0 cm /Masked Do", 15, 10, 0, 0, 255},
      // It ends within a pixel, before its middle; and what is lower than a pixel is there.
      {"0 0 1 rg 0 0 20 20 re f 12.6 0 0 20 0 0 cm /Masked Do", 5, 10, 65, 66, 67},
      {"0 0 1 rg 0 0 20 20 re f 12.6 0 0 20 0 0 cm /Masked Do", 6, 10, 0, 0, 255},
      {"0 0 1 rg 0 0 20 20 re f 20 0 0 .2 0 10.4 cm /Masked Do", 5, 9, 65, 66, 67},
      {"0 0 10 20 re W n /Shade sh", 5, 10, 0, 255, 0},
      {"0 0 10 20 re W n /Shade sh", 15, 10, 255, 255, 255},
      {"/Pattern cs /Shaded scn 0 0 20 20 re f", 15, 10, 255, 0, 0},  // beyond the shading, the background
      {"/Pattern cs /Shaded scn 20 0 0 20 0 0 cm BI /W 2 /H 1 /IM true ID \x40 EI", 5, 10, 0, 255, 0},
      {"/Pattern cs /Shaded scn 20 0 0 20 0 0 cm BI /W 2 /H 1 /IM true ID \x40 EI", 15, 10, 255, 255, 255},
  };
  std::string pages, kids;
  // Objects 1 to 9 are the fixed ones below. Each case takes two numbers from 10 on: the first
  // page is 10 and its content 11, the next 12 and 13.
  int number = 10;
  for (Case const& test : kCases) {
    std::string const page = std::to_string(number++), content = std::to_string(number++);
    kids += page + " 0 R ";
    pages += page + " 0 obj <</Type/Page/Parent 2 0 R/Contents " + content + " 0 R>> endobj\n" + content +
             " 0 obj <</Length " + std::to_string(strlen(test.content)) + ">> stream\n" + test.content +
             "\nendstream endobj\n";
  }
  // The file has no table of offsets, so its parts can change their length freely and the reader
  // finds the objects by looking through the file. In Keyed the masked range is 0x6100 to 0x61FF
  // for red, and likewise for b and c, so the pixel aabbcc is left out and AABBCC stays as 65, 66,
  // 67.
  Bytes file(
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/MediaBox[0 0 20 20]/Count " +
      std::to_string(std::size(kCases)) + "/Kids[" + kids +
      "]/Resources<</ExtGState<</Half<</ca .5>>>>/Font<</F 4 0 "
      "R/Arial<</Subtype/TrueType/BaseFont/Arial>>>>/XObject<</Keyed 7 0 R/Masked 8 0 R>>/Shading<</Shade 6 0 R>>"
      "/Pattern<</Tile 3 0 R/Shaded<</PatternType 2/Shading 6 0 R>>>>"
      "/ColorSpace<</Ink[/Separation/x#29#20quit#20#28/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]"
      "/C1[0 0 1]>>]/Long[/Separation/" +
      std::string(5000, 'x') +
      "/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[0 0 1]>>]>>>>>> endobj\n3 0 obj <</PatternType "
      "1/PaintType 1/TilingType 1/BBox[0 0 5 5]/XStep 10"
      "/YStep 10/Resources<<>>/Matrix[1 0 0 1 5 0]/Length 23>> stream\n1 0 0 rg 0 0 5 5 re f   \nendstream endobj\n"
      "4 0 obj <</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 219/LastChar 219"
      "/Widths[1]/Encoding<</Differences[219/block]>>/CharProcs<</block 5 0 R>>>> endobj\n"
      "5 0 obj <</Length 32>> stream\n1 0 0 0 1 1 d1 0 0 1 1 re f     \nendstream endobj\n"
      "6 0 obj <</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 10 0]/Background[1 0 0]/Extend[true false]"
      "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[0 1 0]/C1[0 1 0]>>>> endobj\n"
      "7 0 obj <</Subtype/Image/Width 2/Height 1/BitsPerComponent 16/ColorSpace/DeviceRGB/Mask[24832 25087 25088 25343 "
      "25344 25599]"
      "/Length 12>> stream\nAABBCCaabbcc\nendstream endobj\n"
      "8 0 obj <</Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Mask 9 0 R/Length 3>> stream\n"
      "ABC\nendstream endobj\n9 0 obj <</Subtype/Image/Width 2/Height 1/BitsPerComponent 1/ColorSpace/DeviceGray"
      "/Length 1>> stream\n\x80\nendstream endobj\n" +
      pages + "trailer <</Root 1 0 R>>");
  CDocument document(&file);
  // A name that would close a string, end the document and quit if it reached the program as it
  // is. All pages after the first would then be missing from what is drawn.
  params_.InFileName = u") quit\n%%EOF\nquit";
  params_.PrintParams.record.setPageSize = 1;
  for (int const level : {2, 3}) {
    params_.record.psLevel = level;
    // Level 3 is tried together with TrueType fonts as they are and with binary data, level 2
    // without both, so that each way of writing is drawn once.
    params_.PrintParams.record.ttAsT42 = params_.PrintParams.record.binaryOk = level == 3;
    document.ExportAsPostScript(params_, u"pages.ps");
    std::string const text = Read("pages.ps");
    // Line ends and printable ASCII count as text. Level 2 must have nothing else; level 3 must
    // have something else, or the option for binary data would have had no effect.
    bool const isText = std::all_of(text.begin(), text.end(), [](char c) { return c == '\n' || (c >= 32 && c < 127); });
    EXPECT_EQ(level == 2, isText);
    std::istringstream lines(text);
    // Lines of more than 255 characters break the conventions for PostScript documents. Binary
    // output has no lines to speak of, so the loop does not run for it.
    for (std::string line; isText && std::getline(lines, line);) EXPECT_GE(255u, line.size()) << line;
    for (size_t i = 0; i < std::size(kCases); i++) {
      Case const& test = kCases[i];
      SCOPED_TRACE(test.content);
      // The loop begins with page 1, which makes the pictures of all pages for this level; the
      // rest are read from the same run.
      Drawn("pages", int(i) + 1).Expect({test.red, test.green, test.blue}, test.x, test.y);
    }
  }
}

// Whose clips are no pixels of a printer, which takes in all that they touch.
TEST_F(Printing, PicturesWithHolesLookTheSameInConvertedFiles) {
  for (bool const isHidden : {false, true}) {
    std::string rows;  // each ends elsewhere than the one before
    // A set bit of a stencil hides its pixel. C0 hides both pixels of a row, 40 the right one, and
    // 00 none, so in the visible case each second row ends at half the width.
    for (int i = 0; i < 100; i++) rows += isHidden ? "C0" : i % 2 ? "40" : "00";
    Bytes file(
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>>>>> "
        "endobj\n"
        "4 0 obj <</Length 23>> stream\n20 0 0 20 0 0 cm /X Do \nendstream endobj\n"
        "5 0 obj <</Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 6 0 R/Length 1>> "
        "stream\n"
        "\x01\nendstream endobj\n6 0 obj <</Subtype/Image/ImageMask true/Width 2/Height 100/BitsPerComponent 1"
        "/Filter/ASCIIHexDecode/Length 201>> stream\n" +
        rows + ">\nendstream endobj\ntrailer <</Root 1 0 R>>");
    params_.PrintParams.record.setPageSize = 1;
    CDocument(&file).ExportAsPostScript(params_, u"holes.ps");
    // pdfwrite keeps shapes as shapes, so the clip arrives in the PDF as it was written, without
    // having been turned into pixels first.
    ASSERT_EQ(0, system("gs -q -dBATCH -dNOPAUSE -sDEVICE=pdfwrite -sOutputFile=holes.pdf holes.ps"));
    CPageImageParams params;
    params.SetHorizontalResolution(72);
    params.SetVerticalResolution(72);
    params.Smoothing = SmoothFlags::LineArt;
    CDocument converted(u"holes.pdf");
    CImage const image = CPage(converted, 0).GetImage({0, 0, 10, 20}, params);
    // The byte is the red of column 5 in row 10, on the left half. The sample of the picture is 1,
    // nearly black, so about 0 is expected where it shows and 255, the paper, where the mask hides
    // it.
    EXPECT_NEAR(image.GetData()[3 * (10 * image.GetWidth() + 5)], isHidden ? 255 : 0, 20);
  }
}

// A page with a line in a font of each kind. Fonts that go as they are look the same to the last pixel, which their
// hints move; others may differ by as much as a substitute does.
TEST_F(Printing, FontsOfAllKindsLookAsOnThePageAndCanBeSearched) {
  // Used for the page itself and for each export, because the pictures can be compared byte by
  // byte only if resolution and smoothing are the same.
  constexpr char kDraw[] = "gs -q -dBATCH -dNOPAUSE -dSAFER -sDEVICE=pgmraw -r100 -dTextAlphaBits=4 -sOutputFile=";
  std::string const file = CORPUS "/font-formats-handwritten.pdf";
  ASSERT_EQ(0, system((kDraw + ("fonts.pgm " + file)).c_str()));
  std::string const wanted = Read("fonts.pgm");
  // The header has a line with the format, a line of comment and then the size. The search begins
  // at 3, behind the first line, finds the end of the comment, and stoul stops at the blank behind
  // the width.
  size_t const width = std::stoul(wanted.substr(wanted.find('\n', 3) + 1));
  struct Case {
    int level;
    bool ttAsT42, ttAsCidT2;
  };
  // A band of 40 rows begins at top. The length of the header is not taken off, which moves the
  // band by a few bytes, but by the same in both pictures.
  struct Line {
    char const* text;  // empty where the font does not tell it
    size_t top;
    bool isCff, isTrueType;
  };
  constexpr Line kLines[] = {{"", 40, true, false},
                             {"Type0 CIDFontType2 (TrueType)", 85, false, false},
                             {"Type1C (FontFile3)", 130, true, false},
                             {"Type1 (FontFile)", 175, false, false},
                             {"TrueType (FontFile2)", 220, false, true},
                             {"Type3 (bitmap glyphs)", 265, false, false},
                             {"Built-in Helvetica", 315, false, false}};
  CDocument document(StringToWString(file));
  params_.PrintParams.record.setPageSize = 1;
  // The cases mix the level with both ways to pass on TrueType outlines, since what a font may
  // become depends on both.
  for (Case const& test : {Case{2, true, true}, {3, false, false}, {3, true, true}}) {
    SCOPED_TRACE(std::to_string(test.level) + (test.ttAsT42 ? " as they are" : " drawn"));
    params_.PrintParams.record.ttAsT42 = test.ttAsT42;
    params_.PrintParams.record.ttAsCidT2 = test.ttAsCidT2;
    params_.record.psLevel = test.level;
    document.ExportAsPostScript(params_, u"fonts.ps");
    ASSERT_EQ(0, system((kDraw + std::string("fonts.pgm fonts.ps")).c_str()));
    // The way back through PDF into text shows whether the letters still know their characters.
    // Letters that had been turned into shapes would look right and yield no words.
    ASSERT_EQ(0,
              system("gs -q -dBATCH -dNOPAUSE -sDEVICE=pdfwrite -sOutputFile=fonts.pdf fonts.ps; pdftotext fonts.pdf"));
    std::string const drawn = Read("fonts.pgm"), text = Read("fonts.txt");
    // Equal sizes mean equal headers and pages here; without them the loop below would compare
    // different places or read beyond the end.
    ASSERT_EQ(wanted.size(), drawn.size());
    for (Line const& line : kLines) {
      SCOPED_TRACE(line.top);
      // An empty text is found in everything, so the line whose font tells no characters passes.
      EXPECT_NE(std::string::npos, text.find(line.text));
      // Ink is the darkness of the band on the page, and difference the sum of the deviations from
      // it. The ratio of the two judges thin and bold lines alike.
      int ink = 0, difference = 0;
      for (size_t i = line.top * width; i < (line.top + 40) * width; i++) {
        ink += 255 - static_cast<uint8_t>(wanted[i]);
        difference += std::abs(static_cast<uint8_t>(wanted[i]) - static_cast<uint8_t>(drawn[i]));
      }
      // CFF outlines can go as they are at level 3, and TrueType ones where the option allows Type
      // 42. Those must match exactly; the others may differ by a third of their ink.
      bool const isSame = (line.isCff && test.level == 3) || (line.isTrueType && test.ttAsT42);
      EXPECT_LE(difference, isSame ? 0 : ink / 3);
    }
  }
}

// A mask of 600 dpi with lines of three pixels, of which each printer's pixel has two.
TEST_F(Printing, FineMasksStayAsBoldAsTheyAre) {
  std::string mask;
  // 25 bytes are 200 pixels. 0x1F paints the first three of eight and 0xE3 the three in the
  // middle, as zeros paint in a stencil. The pattern moves every two rows, so steps occur in both
  // directions.
  for (int y = 0; y < 200; y++) mask.append(25, y / 2 % 2 ? '\xE3' : '\x1F');
  // The single sample of the picture is a zero byte, black, and is added as a string with a length
  // because a literal would end at it.
  Bytes file(
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
      "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 24 24]/Contents 4 0 R/Resources<</XObject<</Ink 5 0 R>>>>>> "
      "endobj\n4 0 obj <</Length 23>> stream\n24 0 0 24 0 0 cm /Ink Do\nendstream endobj\n"
      "5 0 obj <</Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 6 0 R/Length 1>> "
      "stream\n" +
      std::string(1, '\0') +
      "\nendstream endobj\n6 0 obj <</Subtype/Image/Width 200/Height 200/ImageMask true/Length 5000>> stream\n" + mask +
      "\nendstream endobj\ntrailer <</Root 1 0 R>>");
  CDocument document(&file);
  params_.PrintParams.record.setPageSize = 1;
  for (int const level : {2, 3}) {
    params_.record.psLevel = level;
    document.ExportAsPostScript(params_, u"mask.ps");
    // 24 points at 600 dpi are 200 pixels, so one pixel of the mask meets one of the drawing.
    ASSERT_EQ(0, system("gs -q -dBATCH -dNOPAUSE -sDEVICE=pgmraw -r600 -sOutputFile=mask.pgm mask.ps"));
    std::string const drawn = Read("mask.pgm");
    // The last 40000 bytes are the pixels. Three of eight are black, which makes 15000; lines
    // bolder by one pixel would make at least 20000, far beyond the tolerance.
    EXPECT_NEAR(15000, std::count(drawn.end() - 40000, drawn.end(), '\0'), 1500) << level;
  }
}

// A page of 20 points with a field on its left half, and on its right half an annotation that is for screens only. All
// lie over red, whose transfer function makes it cyan.
TEST_F(Printing, OptionsSayWhatOfAPageIsPrintedAndHow) {
  // The first graphics state has a halftone of frequency 0 and is replaced by the second before
  // the red is painted, so the export has to get over both of them.
  constexpr char kContent[] = "/Odd gs 0 0 20 20 re f /Device gs 1 0 0 rg 0 0 20 20 re f";
  // Maps 0 to 1 and 1 to 0. As a transfer function it turns red, 255, 0, 0, into 0, 255, 255.
  constexpr char kInverts[] = "<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>";
  std::string const inverts = kInverts;
  // Makes an object for an appearance of 8 by 8 points. The 16 in its length are the characters
  // from " rg" to the final f, behind the color.
  auto const form = [](std::string const& number, std::string const& color) {
    return number + " 0 obj <</Subtype/Form/BBox[0 0 8 8]/Length " + std::to_string(color.size() + 16) + ">> stream\n" +
           color + " rg 0 0 8 8 re f\nendstream endobj\n";
  };
  // The field has the flag 4, which lets it be printed, while the stamp has no flags and so is for
  // the screen. That difference separates the first two cases. The spot function is a program of
  // its own in object 7, not one of the names.
  Bytes file(
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
      "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Annots["
      "<</Subtype/Widget/FT/Btn/F 4/Rect[1 6 9 14]/AP<</N 5 0 R>>>>"
      "<</Subtype/Stamp/Rect[11 6 19 14]/AP<</N 6 0 R>>>>]/Resources<</ExtGState<<"
      "/Odd<</HT<</HalftoneType 1/Frequency 0/Angle 45/SpotFunction/Round>>>>/Device<</FL 2/TR " +
      inverts + "/BG2 " + inverts + "/UCR2 " + inverts +
      "/HT<</HalftoneType 1/Frequency 60/Angle 45/SpotFunction 7 0 R>>>>>>>>>> endobj\n4 0 obj <</Length " +
      std::to_string(sizeof kContent - 1) + ">> stream\n" + kContent + "\nendstream endobj\n" + form("5", "0 0 1") +
      form("6", "0 1 0") +
      "7 0 obj <</FunctionType 4/Domain[-1 1 -1 1]/Range[-1 1]/Length 15>> stream\n{ dup mul add }\nendstream endobj\n"
      "trailer <</Root 1 0 R>>");
  CDocument document(&file);
  using Color = Drawn::Color;
  constexpr Color kCyan{0, 255, 255}, kBlue{0, 0, 255}, kGreen{0, 255, 0}, kWhite{255, 255, 255};
  // The choices are plain function pointers, to which the lambdas convert because they capture
  // nothing.
  struct Case {
    char const* what;
    void (*choose)(CorePrintRecord& options);
    Color page, field, stamp;
  };
  Case const cases[] = {
      {"usual", [](CorePrintRecord&) {}, kCyan, kBlue, kCyan},
      {"all annotations", [](CorePrintRecord& o) { o.printWhatAnnot = PrintAnnots::All; }, kCyan, kBlue, kGreen},
      {"no annotations", [](CorePrintRecord& o) { o.printWhatAnnot = PrintAnnots::None; }, kCyan, kCyan, kCyan},
      {"fields", [](CorePrintRecord& o) { o.printWhat = PrintWhat::FormFieldsOnly; }, kWhite, kBlue, kWhite},
      {"device settings",
       [](CorePrintRecord& o) { o.emitHalftones = o.emitTransfer = o.emitBg = o.emitUcr = o.emitFlatness = 1; }, kCyan,
       kBlue, kCyan},
  };
  for (Case const& test : cases) {
    SCOPED_TRACE(test.what);
    // New for each case, so that no option of the case before stays set.
    CPrintUserParams params;
    params.PrintParams.record.setPageSize = 1;
    test.choose(params.PrintParams.record);
    document.ExportAsPostScript(params, u"options.ps");
    Drawn const drawn("options");
    // The field spans the rows 6 to 13 from above, so 5, 17 is page below it, 5, 10 lies in the
    // field, and 15, 10 in the stamp on the other half.
    drawn.Expect(test.page, 5, 17);
    drawn.Expect(test.field, 5, 10);
    drawn.Expect(test.stamp, 15, 10);
  }
}

// On paper of 20 points, a page of 8 by 4 whose left half is red, and whose right half is blue.
TEST_F(Printing, PagesLieOnPaperAsAsked) {
  // The two points tell place, size and direction at once. A page of 8 by 4 centered on 20 by 20
  // covers the columns 6 to 13, red up to 9, so 7 is red and 12 is blue. Twice as large it covers
  // 2 to 17, so 3 and 16 must be painted.
  struct Case {
    char const *what, *page;
    void (*choose)(CorePrintRecord& options);
    int red[2], blue[2];  // from the upper left corner
    int height = 20;      // of the paper, of which the lowest 20 points are looked at
  };
  constexpr auto kUpright = [](CorePrintRecord& o) { o.rotateAndCenter = 0; };
  // In the first case the paper is 30 high and the page stands upright, 8 points from row 11 on.
  // Drawn skips the upper 10 rows, which leaves red in the rows 1 to 4 and blue in 5 to 8. A scale
  // of 999 must end like the page fitted to the paper: 20 by 10 points.
  Case const cases[] = {
      {"turned like the paper, and centered", "", [](CorePrintRecord&) {}, {10, 3}, {10, 7}, 30},
      {"upright on paper that is square", "", [](CorePrintRecord&) {}, {7, 10}, {12, 10}},
      {"nearly square, upright", "/CropBox[2 0 6.05 4]", [](CorePrintRecord&) {}, {8, 10}, {11, 10}},
      {"centered", "", kUpright, {7, 10}, {12, 10}},
      {"at the corner", "", [](CorePrintRecord& o) { o.rotateAndCenter = o.centerCropBox = 0; }, {1, 18}, {6, 18}},
      {"twice as large", "", [](CorePrintRecord& o) { o.rotateAndCenter = 0, o.scale = 200; }, {3, 7}, {16, 12}},
      {"as large as the paper",
       "",
       [](CorePrintRecord& o) { o.rotateAndCenter = 0, o.expandToFit = 1; },
       {1, 6},
       {18, 13}},
      {"as small as the paper",
       "/UserUnit 10",
       [](CorePrintRecord& o) { o.rotateAndCenter = 0, o.shrinkToFit = 1; },
       {1, 6},
       {18, 13}},
      {"larger than the paper",
       "/UserUnit 10",
       [](CorePrintRecord& o) { o.rotateAndCenter = o.shrinkToFit = 0; },
       {1, 1},
       {18, 18}},
      {"no larger", "", [](CorePrintRecord& o) { o.rotateAndCenter = 0, o.scale = 999; }, {1, 6}, {18, 13}},
      {"mirrored",
       "",
       [](CorePrintRecord& o) { o.rotateAndCenter = 0, o.mirrorPrint = MirrorPrint::Horizontal; },
       {12, 10},
       {7, 10}},
      {"turned", "", [](CorePrintRecord& o) { o.rotateAndCenter = 0, o.rotate = 1; }, {10, 7}, {10, 12}},
      {"turned by itself", "/Rotate 270", kUpright, {10, 12}, {10, 7}},
      {"in large units", "/UserUnit 2", kUpright, {3, 7}, {16, 12}},
  };
  for (Case const& test : cases) {
    SCOPED_TRACE(test.what);
    Bytes file(
        std::string("%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 "
                    "R]>> endobj\n3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 8 4]/Contents 4 0 R") +
        test.page +
        ">> endobj\n4 0 obj <</Length 43>> stream\n1 0 0 rg 0 0 4 4 re f 0 0 1 rg 4 0 4 4 re f\nendstream endobj\n"
        "trailer <</Root 1 0 R>>");
    CDocument document(&file);
    CPrintUserParams params;
    // The paper is set before the options of the case, and with new parameters each time, because
    // several cases switch off what is on by default.
    params.record.paperWidth = 20;
    params.record.paperHeight = test.height;
    test.choose(params.PrintParams.record);
    document.ExportAsPostScript(params, u"placed.ps");
    Drawn const drawn("placed");
    drawn.Expect({255, 0, 0}, test.red[0], test.red[1]);
    drawn.Expect({0, 0, 255}, test.blue[0], test.blue[1]);
  }
}

// On paper of 20 points, whose middle has a page of 20 points at half its size. All of it, and more, is yellow, and an
// annotation that reaches beyond it is green. Watermarks lie in a corner of the paper and within the page.
TEST_F(Printing, FixedWatermarksKeepTheirPlaceAndSizeOnPaper) {
  using Color = Drawn::Color;
  constexpr Color kWhite{255, 255, 255}, kYellow{255, 255, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255};
  struct Case {
    int rotation;
    char const *opacity, *line;  // a line of a pattern makes a picture of the page
    Color corner, middle;
  };
  // At half opacity, blue over white paper gives 128, 128, 255 and over the yellow page 128, 128,
  // 128, so the two colors also tell what lies below each mark.
  constexpr Case kCases[] = {
      {0, "1", "", kBlue, kBlue},
      {90, "1", "", kBlue, kBlue},
      {0, ".5", "", {128, 128, 255}, {128, 128, 128}},
      {90, ".5", "", {128, 128, 255}, {128, 128, 128}},
      {0, "1", "/Pattern CS 0 0 m 1 1 l S", kBlue, kBlue},
  };
  for (Case const& test : kCases) {
    SCOPED_TRACE(test.opacity);
    SCOPED_TRACE(test.rotation);
    SCOPED_TRACE(test.line);
    // The yellow goes far beyond the box of the page on all sides. What is seen of it outside the
    // page's place on the paper would be a lost clip.
    std::string const content = std::string("1 1 0 rg -50 -50 99 99 re f ") + test.line;
    // The flags 20 let the first watermark be printed and keep it from turning with the page. The
    // stamp begins at 16 and goes to 40, beyond the page's edge at 20.
    Bytes file(
        std::string("%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 "
                    "R]>> endobj\n") +
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 6 0 R/Rotate " + std::to_string(test.rotation) +
        "/Annots[<</Subtype/Watermark/F 20/Rect[0 0 4 4]/AP<</N 4 0 R>>/FixedPrint<<>>>>"
        "<</Subtype/Watermark/F 4/Rect[0 0 4 4]/AP<</N 4 0 R>>/FixedPrint<</H .3/V .3>>>>"
        "<</Subtype/Stamp/F 36/Rect[16 16 40 40]/AP<</N 5 0 R>>>>]>> endobj\n"
        "4 0 obj <</Subtype/Form/BBox[0 0 4 4]/Resources<</ExtGState<</G<</ca " +
        test.opacity +
        ">>>>>>/Length 27>> stream\n/G gs 0 0 1 rg 0 0 4 4 re f\nendstream endobj\n"
        "5 0 obj <</Subtype/Form/BBox[0 0 4 4]/Length 21>> stream\n0 1 0 rg 0 0 4 4 re f\nendstream endobj\n"
        "6 0 obj <</Length " +
        std::to_string(content.size()) + ">> stream\n" + content + "\nendstream endobj\ntrailer <</Root 1 0 R>>");
    CDocument document(&file);
    params_.record.paperWidth = params_.record.paperHeight = 20;
    // At half size the page covers the columns and rows 5 to 14 of the paper. The watermarks must
    // keep their 4 points all the same.
    params_.PrintParams.record.scale = 50;
    document.ExportAsPostScript(params_, u"fixed.ps");
    Drawn const drawn("fixed");
    drawn.Expect(test.corner, 1, 18);
    // Just beyond the 4 points of the mark in the corner, where a larger one would show.
    drawn.Expect(kWhite, 4, 16);
    drawn.Expect(test.middle, 7, 12);
    // Near the far corner of the second mark. Had it shrunk with the page, its 2 points would not
    // reach from 7, 12 to here.
    drawn.Expect(test.middle, 9, 10);
    drawn.Expect(kYellow, 11, 8);
    // The stamp lies at the page's upper right, from 13 to the clip at 15. On a page turned by 90
    // degrees this corner comes to the lower right. The next point is outside the page, where the
    // stamp must not show.
    drawn.Expect(kGreen, 14, test.rotation ? 14 : 5);
    drawn.Expect(kWhite, 16, test.rotation ? 16 : 3);
  }
}

// Yellow over cyan, and a letter over nothing: where the inks mix it is as green as the stripe on the right.
TEST_F(Printing, OverprintIsShownWhereItChangesColorsAndTextStaysText) {
  // Cyan on the left up to 10, green from 16 on, and yellow over the upper half up to 14. Between
  // 10 and 14 the yellow lies on bare paper, which gives a sample of yellow alone. The letter is
  // below it.
  constexpr char kContent[] =
      "1 0 0 0 k 0 0 10 20 re f 1 0 1 0 k 16 0 4 20 re f /Over gs 0 0 1 0 k 0 10 14 10 re f BT /F 8 Tf 11 2 Td (I) Tj "
      "ET";
  Bytes file(
      std::string("%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> "
                  "endobj\n3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources<<"
                  "/Font<</F<</Subtype/TrueType/BaseFont/Arial>>>>/ExtGState<</Over<</op true/OPM 1>>>>>>>> endobj\n"
                  "4 0 obj <</Length ") +
      std::to_string(sizeof kContent - 1) + ">> stream\n" + kContent + "\nendstream endobj\ntrailer <</Root 1 0 R>>");
  CDocument document(&file);
  for (int const level : {2, 3}) {
    for (bool const isShown : {false, true}) {
      params_.record.psLevel = level;
      params_.PrintParams.record.doOpp = isShown;
      document.ExportAsPostScript(params_, u"over.ps");
      // The export ends a run of letters with this operator. Its presence shows that the letter
      // was not turned into part of a picture for the sake of the overprint.
      EXPECT_NE(std::string::npos, Read("over.ps").find("]t\n"));
      Drawn const drawn("over");
      // Compared with other places of the same drawing, because how inks become RGB is up to the
      // program that draws. With overprint shown the point equals the green stripe at 18, without
      // it the yellow at 12.
      drawn.Expect(drawn.At(isShown ? 18 : 12, 5), 5, 5);
      // Below the yellow, cyan must look the same near the yellow and far from it, so the part
      // treated for overprint has no visible border.
      drawn.Expect(drawn.At(2, 18), 8, 12);
    }
  }
}

// A page of 20 points, whose left half has thousands of tiles, before text.
TEST_F(Printing, PagesWithManyTilesKeepTheirTextAsText) {
  struct Case {
    char const* tile;
    Drawn::Color color;
  };
  // One tile of each kind of content: a path, a picture, a letter that is a stencil, and a
  // shading. The letters abc are the samples 97, 98 and 99.
  constexpr Case kCases[] = {{"1 0 0 rg 0 0 9 9 re f", {255, 0, 0}},
                             {"9 0 0 9 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /RGB ID abc EI", {97, 98, 99}},
                             {"0 0 1 rg BT /F 9 Tf (a) Tj ET", {0, 0, 255}},  // a stencil
                             {"/Shade sh", {0, 255, 0}}};
  for (Case const& test : kCases) {
    SCOPED_TRACE(test.tile);
    std::string const content = "/Pattern cs /Tile scn 0 0 10 20 re f 0 g BT /Arial 5 Tf 12 2 Td (I) Tj ET";
    // The pattern's matrix shrinks 9 units to .27 points and turns them upside down, so 10 by 20
    // points take about 37 by 74 tiles, some 2700. Tile and page share the resources in object 5.
    Bytes file(
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources 5 0 R>> endobj\n4 0 obj "
        "<</Length " +
        std::to_string(content.size()) + ">> stream\n" + content +
        "\nendstream endobj\n5 0 obj <</Font<</Arial<</Subtype/TrueType/BaseFont/Arial>>/F 7 0 R>>/Pattern<</Tile 6 0 R"
        ">>/Shading<</Shade<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 9 0]/Extend[true true]/Function"
        "<</FunctionType 2/Domain[0 1]/N 1/C0[0 1 0]/C1[0 1 0]>>>>>>>> endobj\n"
        "6 0 obj <</PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Matrix[.03 0 0 -.03 0 0]"
        "/Resources 5 0 R/Length " +
        std::to_string(strlen(test.tile)) + ">> stream\n" + test.tile +
        "\nendstream endobj\n7 0 obj <</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97"
        "/LastChar 97/Widths[1]/Encoding<</Differences[97/a]>>/CharProcs<</a 8 0 R>>>> endobj\n"
        "8 0 obj <</Length 46>> stream\n1 0 0 0 1 1 d1 BI /W 1 /H 1 /IM true ID \x7F EI  \nendstream endobj\n"
        "trailer <</Root 1 0 R>>");
    CDocument document(&file);
    params_.PrintParams.record.setPageSize = 1;
    for (int const level : {2, 3}) {
      params_.record.psLevel = level;
      params_.PrintParams.record.binaryOk = level == 3;
      document.ExportAsPostScript(params_, u"tiles.ps");
      // Text behind the tiles must still be written with the operator for letters, whatever was
      // done to keep the tiles small.
      EXPECT_NE(std::string::npos, Read("tiles.ps").find("]t\n"));
      Drawn const drawn("tiles");
      drawn.Expect(test.color, 5, 10);
      // The right half, above the letter, has no paint. Tiles that went beyond their rectangle
      // would color it.
      drawn.Expect({255, 255, 255}, 15, 5);
    }
  }
}

// Paint of a CMYK device below other paint, which lacks inks of it.
TEST_F(Printing, PrintersOfInksPrintThemOverOthers) {
  // The inks are bytes in the order cyan, magenta, yellow and black, without the zeros at their
  // end, which the comparison adds.
  struct Case {
    char const *below, *over;
    std::string inks;  // that are left
  };
  // With overprint mode 1 an ink of zero leaves what is below. So 0 1 1 0 over cyan keeps all
  // three inks, and 0 0 0 0 changes nothing. The artwork is an isolated transparency group, which
  // is put down as a whole and takes the cyan away.
  for (Case const& test : {Case{"1 0 0 0", "0 1 1 0 k 0 0 20 20 re f", "\xFF\xFF\xFF"},
                           {"1 0 0 0", "0 0 0 0 k 0 0 20 20 re f", "\xFF"},
                           {"1 0 0 0", "/Artwork Do", ""}}) {  // which is white
    std::string const content = std::string("/Over gs ") + test.below + " k 0 0 20 20 re f " + test.over;
    Bytes file(
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources<<"
        "/XObject<</Artwork 5 0 R>>/ExtGState<</Over<</op true/OPM 1>>>>>>>> endobj\n"
        "5 0 obj <</Subtype/Form/BBox[0 0 20 20]/Group<</S/Transparency/I true>>/Length 25>> stream\n"
        "0 0 0 0 k 0 0 20 20 re f \nendstream endobj\n4 0 obj <</Length " +
        std::to_string(content.size()) + ">> stream\n" + content + "\nendstream endobj\ntrailer <</Root 1 0 R>>");
    CDocument document(&file);
    for (int const level : {2, 3}) {
      params_.record.psLevel = level;
      params_.PrintParams.record.setPageSize = 1;
      document.ExportAsPostScript(params_, u"inks.ps");
      // This device writes four bytes for each pixel, one for each ink, instead of converting them
      // to RGB. Overprint can be checked there as numbers.
      ASSERT_EQ(0, system("gs -q -dBATCH -dNOPAUSE -sDEVICE=pamcmyk32 -r72 -sOutputFile=inks.pam inks.ps"));
      // The last four bytes of the file are the pixel at the lower right. As each paint covers the
      // whole page, one pixel is enough.
      EXPECT_EQ(test.inks + std::string(4 - test.inks.size(), '\0'),
                Read("inks.pam").substr(Read("inks.pam").size() - 4))
          << test.over << " at level " << level;
    }
  }
}

// The first one stands on its page, the second one before all pages. Below it are letters that have names, too.
TEST_F(Printing, PicturesThatOccurOftenAreWrittenTwiceAtMost) {
  std::string noise;
  // 4096 bytes of noise, which hardly get smaller by compression, so the size of the file tells
  // how often the picture is in it.
  for (uint32_t i = 0, value = 1; i < 64 * 64; i++) noise += char((value = value * 1103515245 + 12345) >> 16);
  Bytes file(
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
      "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>"
      "/Font<</F 6 0 R>>>>>> endobj\n"
      "4 0 obj <</Length 45>> stream\nBT /F 2 Tf (ab) Tj ET 20 0 0 20 0 0 cm /I Do \nendstream endobj\n"
      "6 0 obj <</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[.1 0 0 .1 0 0]/FirstChar 97/LastChar 98"
      "/Widths[9 9]/Encoding<</Differences[97/a/b]>>/CharProcs<</a 7 0 R/b 8 0 R>>>> endobj\n"
      "7 0 obj <</Length 27>> stream\n9 0 0 0 9 9 d1 0 0 9 9 re f\nendstream endobj\n"
      "8 0 obj <</Length 27>> stream\n9 0 0 0 9 9 d1 0 0 5 5 re f\nendstream endobj\n5 0 obj <</Subtype/Image/Width 64"
      "/Height 64/BitsPerComponent 8/ColorSpace/DeviceGray/Length 4096>> stream\n" +
      noise + "\nendstream endobj\ntrailer <</Root 1 0 R>>");
  CDocument document(&file);
  // Five ranges that each mean all pages of a document with one page, which prints this page five
  // times.
  params_.PrintParams.SetPageRanges(std::vector<PDPageRange>(5, {0, 0, PageSpec::AllPages}));
  params_.PrintParams.record.setPageSize = params_.PrintParams.record.useExecForm = 1;
  params_.record.psLevel = 3;
  document.ExportAsPostScript(params_, u"often.ps");
  // Five copies would need at least 5 times 4096 bytes, 20480. Two of them, even written as text,
  // and the rest of the program stay below that.
  EXPECT_GT(5 * noise.size(), Read("often.ps").size());
  Drawn const first("often");
  // The first picture must have been made before the loop, since these read pages 2 to 5 of the
  // same run. They must find the same color as on page 1, although the data is not with them.
  for (int page = 2; page <= 5; page++) Drawn("often", page).Expect(first.At(3, 7), 3, 7);
  // Five empty pages would be equal as well, so the point must not be white.
  EXPECT_NE(255, first.At(3, 7).red);
}

// The font has procedures, as browsers write many. Its letter has 500 rectangles.
TEST_F(Printing, DrawnLettersThatRepeatAreWrittenOnceForEachSize) {
  std::string letter = "1000 0 0 0 1000 1000 d1 ";
  // Each rectangle is 2 units high and lies on the one before, so 500 of them fill the whole
  // square of 1000. That makes the letter long to write and easy to find in the drawing.
  for (int i = 0; i < 500; i++) letter += "0 " + std::to_string(i * 2) + " 1000 2 re ";
  letter += "f";
  // 25 letters in two sizes: two lines of ten with 2 points and a line of five with 4, each 20
  // points wide. The larger ones are also of another color, which their description must not fix.
  constexpr char kContent[] =
      "0 0 1 rg BT /F 2 Tf 0 18 Td (aaaaaaaaaa) Tj 0 -9 Td (aaaaaaaaaa) Tj 1 0 0 rg /F 4 Tf 0 -9 Td (aaaaa) Tj ET";
  Bytes file(
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
      "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>> endobj\n"
      "4 0 obj <</Length " +
      std::to_string(sizeof kContent - 1) + ">> stream\n" + kContent +
      "\nendstream endobj\n5 0 obj <</Type/Font/Subtype/Type3/FontBBox[0 0 1000 1000]/FontMatrix[.001 0 0 .001 0 0]"
      "/FirstChar 97/LastChar 97/Widths[1000]/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>>> endobj\n"
      "6 0 obj <</Length " +
      std::to_string(letter.size()) + ">> stream\n" + letter + "\nendstream endobj\ntrailer <</Root 1 0 R>>");
  CDocument document(&file);
  params_.PrintParams.record.setPageSize = 1;
  document.ExportAsPostScript(params_, u"letters.ps");
  // Written out each time, the letters would need more than 25 times this length. The bound of 8
  // leaves room for one description for each size and for the rest of the program.
  EXPECT_GT(8 * letter.size(), Read("letters.ps").size());
  Drawn const drawn("letters");
  // The end of the first line, which shows that all ten letters moved on by their width. The next
  // points lie in the second and third line, and the last one between the first two lines, where
  // it must be white.
  drawn.Expect({0, 0, 255}, 19, 1);
  drawn.Expect({0, 0, 255}, 10, 10);
  drawn.Expect({255, 0, 0}, 18, 17);
  drawn.Expect({255, 255, 255}, 10, 5);
}

// Takes what a plate writes, piece by piece, and keeps it in memory in the order in which it
// comes.
struct Written : BaseOutputNozzle {
  void write(std::vector<uint8_t>& piece) override { bytes.append(piece.begin(), piece.end()); }
  std::string bytes;
};

// A page of 20 points: what each plate prints in the middle of its left and of its right half, as paper that stays
// white.
TEST_F(Printing, PlatesHaveOneInkEach) {
  // The left half has full cyan and half black, the right half the spot ink at .5. The upper half
  // then gets the spot ink again with overprint, so the inks below must stay on their own plates.
  std::string const plain = "1 0 0 .5 k 0 0 10 20 re f /Ink cs .5 scn 10 0 10 20 re f /Over gs 0 10 20 10 re f",
                    asPicture = plain + " /Pattern CS /Shade SCN 0 0 m 1 0 l S";  // lines of many colors take one
  auto const fileWith = [](std::string const& content) {
    return std::string(
               "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> "
               "endobj\n3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources<<"
               "/ExtGState<</Over<</op true>>>>/Pattern<</Shade<</PatternType 2/Shading<</ShadingType 2"
               "/ColorSpace/DeviceGray/Coords[0 0 1 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>>>>>"
               "/ColorSpace<</Gray[/CalGray<</WhitePoint[.95 1 1.09]/Gamma 2.2>>]/Ink[/Separation/x#29#20quit#20#28"
               "/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 0 0]>>]>>>>>> endobj\n"
               "4 0 obj <</Length ") +
           std::to_string(content.size()) + ">> stream\n" + content + "\nendstream endobj\ntrailer <</Root 1 0 R>>";
  };
  // The nozzles of the documents read from these three, which therefore are declared before the
  // documents and outlive them.
  Bytes file(fileWith(plain)), otherFile(fileWith(asPicture)), grayFile(fileWith("/Gray cs .5 sc 0 0 20 20 re f"));
  CDocument document(&file), other(&otherFile), gray(&grayFile);
  struct Case {
    char16_t const* ink;
    int lower[2], upper[2];
  };
  // 0 is full ink and 255 is none. The spot ink is at 128 on the right, and above on both sides
  // because it is overprinted there. In the second list it is converted: its alternate color is
  // magenta, so its halves move to that plate and its own stays empty.
  std::vector<Case> const inks = {{u"Cyan", {0, 255}, {0, 255}},
                                  {u"Magenta", {255, 255}, {255, 255}},
                                  {u"Black", {128, 255}, {128, 255}},
                                  {u"x) quit (", {255, 128}, {128, 128}}},
                          process = {{u"Cyan", {0, 255}, {0, 255}},
                                     {u"Magenta", {255, 128}, {128, 128}},
                                     {u"x) quit (", {255, 255}, {255, 255}}},
                          blackAlone = {{u"Cyan", {255, 255}, {255, 255}}, {u"Black", {128, 128}, {128, 128}}};
  std::vector<double> angles;  // at which their patterns do not meet
  // Five angles: one for each of the four process inks, and one for the spot ink of the page.
  for (CInk const& ink : document.GetPage(0).ListInks()) angles.push_back(ink.Angle);
  EXPECT_EQ((std::vector<double>{15, 75, 0, 45, 30}), angles);
  for (auto const& [page, cases] : {std::pair(document.GetPage(0), inks), std::pair(document.GetPage(0), process),
                                    std::pair(other.GetPage(0), inks), std::pair(gray.GetPage(0), blackAlone)}) {
    // Each plate keeps a pointer to its element of this vector, so the vector gets its full size
    // at once and must not grow afterwards.
    std::vector<Written> written(cases.size());
    std::vector<CSeparationPlate> plates(cases.size());
    for (size_t i = 0; i < plates.size(); i++) {
      plates[i].ColorantName = cases[i].ink;
      plates[i].AssignNozzleInternal(&written[i]);
    }
    CSeparationParams params(plates);
    params.EmitHalftones = false;
    // Of the lists only process has three entries, so the length tells which run converts spot
    // inks. A list with another number of plates would change that.
    params.ConvertToProcessUsingOPP = cases.size() == process.size();
    page.MakeSeparations(params);
    for (size_t i = 0; i < plates.size(); i++) {
      Case const& test = cases[i];
      SCOPED_TRACE(WStringToString(test.ink));
      // The stream is a temporary that closes at the end of the statement, so the file is complete
      // when the interpreter reads it.
      std::ofstream("plate.ps") << written[i].bytes;
      Drawn const drawn("plate");
      for (int side : {0, 1}) {
        // The points are 5 and 15 across, the middle of each half; row 15 lies below the
        // overprinted part and row 5 within it. Equal components mean that a plate is grey,
        // whatever its ink.
        drawn.Expect({test.lower[side], test.lower[side], test.lower[side]}, 5 + side * 10, 15);
        drawn.Expect({test.upper[side], test.upper[side], test.upper[side]}, 5 + side * 10, 5);
      }
    }
  }
}

// Each failure comes at another time: while pages are written, when the options are checked, and
// when the name is. The old content is read after all of them.
TEST_F(Printing, AFailedExportLeavesTheOldFile) {
  std::ofstream("kept.ps") << "old";
  Stop stop;
  EXPECT_NE("none", ErrorOf([&] { document_.ExportAsPostScript(params_, &stop, u"kept.ps"); }));
  // The document has three pages, which EPS does not allow. The type is set back afterwards, so
  // that the next failures are due to the name alone.
  params_.PrintParams.record.outputType = OutputType::Eps;
  EXPECT_NE(std::string::npos, ErrorOf([&] {
                                 document_.ExportAsPostScript(params_, u"kept.ps");
                               }).find("More than one page in an EPS file is not supported"));
  params_.PrintParams.record.outputType = OutputType::PostScript;
  // Nine characters: seven of the name, a null and an x. Taken as a C string it would be kept.ps,
  // and the export would replace a file that was not named.
  WString const cut(u"kept.ps\0x", 9);
  EXPECT_EQ("A file name cannot have a null character", ErrorOf([&] { document_.ExportAsPostScript(params_, cut); }));
  EXPECT_EQ("A file name cannot have a null character", ErrorOf([&] { document_.PrintToFile(params_, cut); }));
  EXPECT_EQ("old", Read("kept.ps"));
  // A file in a folder that takes no others: whatever fails after its first byte would cost it.
  std::string const name = Read("/proc/self/comm");
  EXPECT_NE("none", ErrorOf([&] { document_.ExportAsPostScript(params_, u"/proc/self/comm"); }));
  EXPECT_EQ(name, Read("/proc/self/comm"));
}

// Goes through the functions that callers from C# use, and then looks at the record that the
// engine gets.
TEST_F(Printing, OptionsReachTheRecordOfTheEngine) {
  Object const params = CSharp_new_PrintUserParams();
  Object options = CSharp_PrintUserParams_PrintParams_get(params);
  // Any number but zero means yes here and arrives as 1, while the -1 of the next option has a
  // meaning of its own and must arrive unchanged.
  CSharp_PrintParams_Negative_set(options, 5);
  CSharp_PrintParams_IncCIDFonts_set(options, -1);
  CSharp_PrintParams_Duplex_set(options, 2);
  // The corners are given in the wrong order on purpose. The record must have the lower left one
  // first: 0, 0.5, 100, 200.
  Object const box = CSharp_new_Rect__SWIG_1(100, 200, 0, 0.5);
  CSharp_PrintParams_BoundingBox_set(options, box);
  Returned<CSharp_delete_PageRangeVector> ranges(CSharp_new_PageRangeVector());
  Object const range = CSharp_new_PageRange__SWIG_2(1, 2, int(PageSpec::OddPages), 3);
  for (int i = 0; i < 2; i++) CSharp_PageRangeVector_Add(ranges, range);
  CSharp_PrintParams_PageRanges_set(options, ranges);
  // The ranges are emptied after they were set, and both must still be in the record, which shows
  // that the options hold a copy.
  CSharp_PageRangeVector_Clear(ranges);
  // The options belong to the parameters and this handle merely refers to them, so deleting it
  // must leave the record below intact.
  options.Delete();  // not the caller's

  // The handle is a bare pointer to the parameters. The job's record points to the record of the
  // options, so both are reached from here.
  CorePrintJobRecord const& job = static_cast<CPrintUserParams*>(static_cast<void*>(params))->record;
  CorePrintRecord const& record = *job.options;
  EXPECT_EQ(1, record.negative);
  EXPECT_EQ(-1, record.incCidFonts);
  EXPECT_EQ(Duplex::LongEdge, record.duplex);
  EXPECT_EQ(CRect(record.boundingBox).ToString(), CRect(0, 0.5, 100, 200).ToString());
  ASSERT_EQ(2u, record.pageRangeCount);
  EXPECT_EQ(2, record.pageRanges[1].last);
  EXPECT_EQ(PageSpec::OddPages, record.pageRanges[1].pages);
  EXPECT_EQ(3, record.pageRanges[1].paperSource);
  // The functions for C# report errors by leaving them to be taken, so a failure of any call above
  // would show up here.
  EXPECT_EQ("", TakeFailure());
}

TEST_F(Printing, WithoutAServerSaysSoAtOnce) {
  // Copied into a string, since the pointer from getenv need not stay valid once setenv has
  // changed the variable.
  std::string const server = getenv("CUPS_SERVER") ? getenv("CUPS_SERVER") : "";
  // A path means a local socket, and one that cannot exist is refused at once, with no time spent
  // on waiting for a network.
  setenv("CUPS_SERVER", "/nowhere/cups.sock", 1);
  std::thread([&] {  // the server's name is known by thread
    params_.DeviceName = u"tray";
    EXPECT_EQ(0u, ErrorOf([&] { params_.EnumeratePaperSources(); }).find("There is no print server at /nowhere"));
  })
      .join();
  // The environment belongs to the whole process, so later tests would lose the server without
  // this. The thread has been joined by then and no longer reads it.
  server.empty() ? unsetenv("CUPS_SERVER") : setenv("CUPS_SERVER", server.c_str(), 1);
  params_.DeviceName.clear();
  EXPECT_EQ("Printer name has not been specified.", ErrorOf([&] { params_.EnumeratePaperSources(); }));
}

// The parameters start empty, and the dialog's answer fills in the default printer, its paper and
// the range. Pages count from zero, so 2 is the last of three.
TEST_F(Printers, TheDefaultOneIsAskedForAllPagesOnItsPaper) {
  ASSERT_TRUE(params_.PosePrintDialog(document_));
  EXPECT_EQ(u"tray", params_.DeviceName);
  EXPECT_EQ(u"Test Printer", params_.DriverName);
  EXPECT_EQ(595, params_.record.paperWidth);
  EXPECT_EQ(842, params_.record.paperHeight);
  EXPECT_EQ(2, params_.record.endPage);
  ASSERT_EQ(1u, params_.PrintParams.GetPageRanges().size());
  EXPECT_EQ(2, params_.PrintParams.GetPageRanges()[0].EndPage);
  EXPECT_EQ(Duplex::OneSided, params_.PrintParams.record.duplex);
}

TEST_F(Printers, HavePaperAndTraysThatCallersChoose) {
  params_.DeviceName = u"tray";
  EXPECT_EQ((std::vector<WString>{u"top", u"bottom", u"manual", u"auto"}), params_.EnumeratePaperSources());
  // The number of a tray is its place in the list, counted from one. The name shown to people, the
  // one in the printer's description and the one from the list all lead to it, but case matters,
  // as the failure for Bottom shows.
  for (char16_t const* const name : {u"bottom", u"Lower Tray", u"Lower"}) {
    EXPECT_EQ(2, params_.PaperSourceIdByName(name));
  }
  EXPECT_EQ("Unknown tray name has been specified", ErrorOf([&] { params_.PaperSourceIdByName(u"Bottom"); }));

  // Puts the parameters into the printer's settings and reads them back, so the result is the
  // paper that the printer would take and not the size that was asked for.
  auto const paper = [&] {
    params_.UpdateDevModeFromPrintUserParamsInternal();
    params_.UpdatePrintUserParamsFromDevModeInternal();
    return std::pair(params_.record.paperWidth, params_.record.paperHeight);
  };
  auto const size = [](uint16_t width, uint16_t height) { return std::pair(width, height); };
  EXPECT_EQ(size(595, 842), paper());
  // Paper has no direction of its own here: 792 by 612 finds the sheet of 612 by 792.
  params_.ChoosePaperSourceBySize(792, 612);  // a wide page
  EXPECT_EQ(size(612, 792), paper());
  params_.ChoosePaperSourceBySize(595, 842);
  EXPECT_EQ(size(595, 842), paper());
  // With 600 by 842 the page is a little too wide for 595, so the next paper that holds it is
  // taken, 842 by 1191.
  params_.record.paperWidth = 600;  // what is set later counts
  EXPECT_EQ(size(842, 1191), paper());
  // Nothing is as high as 1300. The failed search must leave the choice made before, as the line
  // after it checks.
  EXPECT_EQ("an appropriate paper size could not be found",
            ErrorOf([&] { params_.ChoosePaperSourceBySize(842, 1300); }));
  EXPECT_EQ(size(842, 1191), paper());

  // There are four trays, so 5 makes the update fail. The copies were set in the same step and
  // must not get through on their own, so reading back gives 1 and not 7.
  params_.SetPaperSource(5);
  params_.record.copies = 7;
  EXPECT_EQ("The printer has no paper source of this number",
            ErrorOf([&] { params_.UpdateDevModeFromPrintUserParamsInternal(); }));
  params_.UpdatePrintUserParamsFromDevModeInternal();
  EXPECT_EQ(1, params_.record.copies);  // nothing of a failed update remains
}

// What the printer gets, once it has all of it. It forgets that then.
std::string Printed() {
  std::string text;
  for (int i = 0; i < 200 && text.find("%%EOF") == std::string::npos; i++) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    text = Read(getenv("PRINTED"));
  }
  std::ofstream(getenv("PRINTED"), std::ios::trunc);
  return text;
}

// The order is reversed and starts at page index 1, so the third page comes out first and the
// second one next, which the marks for pages say as "3 1" and "2 2". The first page must not be
// there.
TEST_F(Printers, PrintAsTheyAreAsked) {
  params_.UseDefaultPrinter(document_);
  params_.ChoosePaperSourceBySize(842, 1190);
  params_.SetPaperSource(2);
  params_.PrintParams.record.duplex = Duplex::ShortEdge;
  params_.record.reverse = 1;
  params_.record.startPage = 1;
  params_.record.copies = 2;
  // Asked while the job is being written. The temporary folder must look empty although the data
  // is in it: the file has lost its name already and vanishes with the process. If it is empty,
  // the job is cancelled.
  struct : Stop {
    bool Call() override { return isSecret = std::filesystem::is_empty("temporary"); }
    bool isSecret = false;  // what is being printed, although the process may end now
  } stop;
  std::filesystem::create_directory("temporary");
  // Leads temporary files into a folder that has nothing else in it, so that its being empty means
  // something. It is taken back before the real job.
  setenv("TMPDIR", "temporary", 1);
  EXPECT_NE("none", ErrorOf([&] { document_.Print(params_, &stop); }));
  unsetenv("TMPDIR");
  EXPECT_TRUE(stop.isSecret);
  // A cancelled job must not reach the printer, not even in part. The next job is printed with the
  // same parameters and shows that they have survived.
  EXPECT_EQ("", Read(getenv("PRINTED")));
  document_.Print(params_);
  std::string const text = Printed();
  for (char const* const wanted :
       {"*PageSize A3", "*InputSlot Lower", "*Duplex DuplexTumble", "*NumCopies 2", "%%Page: 3 1", "%%Page: 2 2"}) {
    EXPECT_NE(std::string::npos, text.find(wanted)) << wanted;
  }
  EXPECT_EQ(std::string::npos, text.find("%%Page: 1 "));
}

TEST_F(Printers, KeepNothingOfEarlierJobs) {
  params_.UseDefaultPrinter(document_);
  // Copies, threefold sides and paper are changed and then set back from these copies. The sides
  // are in the record of the options, to which this one just points, so they are kept separately.
  CorePrintJobRecord const usual = params_.record;
  Duplex const usualSides = params_.PrintParams.record.duplex;
  params_.record.copies = 3;
  params_.record.paperWidth = 842;
  params_.record.paperHeight = 1190;
  params_.PrintParams.record.duplex = Duplex::LongEdge;
  params_.SetPaperSource(2);
  document_.Print(params_);
  EXPECT_NE(std::string::npos, Printed().find("*NumCopies 3"));
  params_.record = usual;
  params_.PrintParams.record.duplex = usualSides;
  // The tray was chosen through a method, and so it is taken back through the same method with the
  // value for no choice.
  params_.SetPaperSource(PrintNotSet::PaperSource);
  document_.Print(params_);
  std::string const text = Printed();
  for (char const* const wanted : {"*PageSize A4", "*InputSlot Upper", "*Duplex None"}) {
    EXPECT_NE(std::string::npos, text.find(wanted)) << wanted;
  }
  // A single copy is not mentioned at all, so any mention would be left from the first job.
  EXPECT_EQ(std::string::npos, text.find("*NumCopies"));

  // A second printer that throws everything away. Asking for its trays makes the parameters load
  // its settings; with the name cleared, the job must still go to the default printer, whose
  // output can be seen.
  ASSERT_EQ(0, system("lpadmin -p second -E -v file:/dev/null -P " TEST_DATA "/printer.ppd 2>/dev/null"));
  params_.DeviceName = u"second";
  params_.EnumeratePaperSources();
  params_.DeviceName.clear();  // the default one
  document_.Print(params_);
  EXPECT_NE("", Printed());
}

// A file has no server to pass options to, so the choices have to be in the program itself. The
// request for 842 by 1190 finds the paper of 842 by 1191, and tray 2 is position 0.
TEST_F(Printers, AreAskedTheSameByFiles) {
  params_.DeviceName = u"tray";
  params_.ChoosePaperSourceBySize(842, 1190);
  params_.SetPaperSource(2);
  params_.record.copies = 3;
  for (bool const collates : {false, true}) {
    params_.SetCollate(collates);
    document_.PrintToFile(params_, u"file.ps");
    std::string const text = Read("file.ps");
    for (std::string const& wanted : {std::string("842 1191 Paper"), std::string("<</MediaPosition 0>>"),
                                      std::string("<</NumCopies 3 /Collate ") + (collates ? "true" : "false")}) {
      EXPECT_NE(std::string::npos, text.find(wanted)) << wanted;
    }
  }
}

// The paper and the tray of each page, as a printer sees them.
std::string SheetsOf(std::string const& program) {
  std::ofstream("sheets.ps") << "/Tell{dup type/realtype eq{cvi}if dup null eq{pop(any)}if =string cvs "
                                "print( )print}def/showpage{currentpagedevice/PageSize get{Tell}forall "
                                "currentpagedevice/MediaPosition get Tell showpage}bind def\n"
                             << program;
  // The device draws nothing, so the text on the standard output is the whole result.
  EXPECT_EQ(0, system("gs -q -dBATCH -dNOPAUSE -sDEVICE=nullpage sheets.ps >sheets.txt"));
  return Read("sheets.txt");
}

TEST_F(Printers, TakeThePaperOfEachPageFromItsTray) {
  CDocument document;
  // Each page goes before the first, so the document has them the other way round: 595 by 842
  // comes first and 300 by 200 last.
  for (auto const& [width, height] : {std::pair(300, 200), {612, 792}, {842, 1191}, {842, 595}, {595, 842}}) {
    document.CreatePage(PagePosition::BeforeFirst, {0, 0, double(width), double(height)});
  }
  params_.UseDefaultPrinter(document_);  // which has fewer pages
  params_.PrintParams.record.setPageSize = 1;
  // Three numbers for each sheet: width, height and the position of the tray, where tray 1 is 3.
  // The wide page of 842 by 595 lies on upright paper.
  constexpr char kUpper[] =
      "595 842 3 595 842 3 842 1191 3 612 792 3 595 842 3 ";  // the last page has no paper of its own
  params_.SetPaperSource(1);
  document.PrintToFile(params_, u"sheets.ps");
  EXPECT_EQ(kUpper, SheetsOf(Read("sheets.ps")));
  // A range may name a tray of its own as its fourth value, and it goes before the tray of the
  // whole job. The last range names none, so its page comes from tray 1, position 3.
  params_.PrintParams.SetPageRanges(
      {{0, 0, PageSpec::AllPages, 2}, {1, 3, PageSpec::AllPages, 3}, {4, 4, PageSpec::AllPages}});
  document.PrintToFile(params_, u"sheets.ps");
  EXPECT_EQ("595 842 0 595 842 0 842 1191 0 612 792 0 595 842 3 ", SheetsOf(Read("sheets.ps")));
  // A printer must treat the same job just as the file does, although the data goes through the
  // server.
  document.Print(params_);
  EXPECT_EQ("595 842 0 595 842 0 842 1191 0 612 792 0 595 842 3 ", SheetsOf(Printed()));
  params_.PrintParams.SetPageRanges({{0, 0, PageSpec::AllPages, 1}, {1, 1, PageSpec::AllPages}});
  // Tray 4 is auto, for which no position is set. The second page shows it as any, while the first
  // keeps the tray of its range.
  params_.SetPaperSource(4);  // the printer chooses
  document.Print(params_);
  EXPECT_EQ("595 842 3 595 842 any ", SheetsOf(Printed()));
  params_.PrintParams.SetPageRanges({{0, 0, PageSpec::AllPages, 5}});
  EXPECT_EQ("The printer has no paper source of this number", ErrorOf([&] { document.Print(params_); }));
}

// Options that a user has stored for the printer count where the program asks for nothing else:
// the first case changes the tray to position 0, the second the paper to A3.
TEST_F(Printers, KeepWhatTheirUsersHaveSaved) {
  struct Case {
    std::string saved;
    char const* sheets;
  };
  for (Case const& test : {Case{"media=A4,Lower", "595 842 0 "}, {"PageSize=A3", "842 1191 3 "}}) {
    ASSERT_EQ(0, system(("lpoptions -p tray -o " + test.saved).c_str()));
    // New parameters in each round, since used ones could still have the settings that were loaded
    // before the options were saved.
    CPrintUserParams params;
    params.PrintParams.SetPageRanges({{0, 0, PageSpec::AllPages}});
    document_.Print(params);
    EXPECT_EQ(test.sheets, SheetsOf(Printed())) << test.saved;
    // The saved options are in this folder below the home directory. They must go before the next
    // case and before other tests print.
    std::filesystem::remove_all(std::string(getenv("HOME")) + "/.cups");
  }
}

TEST_F(Printers, SayWhyTheyDoNotPrint) {
  // Gives the code of the failure, or None if the job went through, so that the kind of refusal is
  // compared and not its wording.
  auto const codeOf = [&] {
    try {
      document_.Print(params_);
      return EngineError::None;
    } catch (HasCode const& failure) {
      return failure.Code;
    }
  };
  ASSERT_EQ(0, system("/usr/sbin/cupsreject tray"));
  EXPECT_EQ(EngineError::PrinterRefuses, codeOf());
  // The server is shared with the other tests, so the printer has to take jobs again before
  // anything else is tried.
  ASSERT_EQ(0, system("/usr/sbin/cupsaccept tray"));
  params_.DeviceName = u"other";
  EXPECT_EQ(EngineError::NoPrinter, codeOf());
}

// A part of a name, a longer name and a name followed by options are all refused. The message must
// begin with the name as it was given, which shows that nothing was cut from it.
TEST_F(Printers, AreFoundByTheirWholeName) {
  for (WString const name : {u"tra", u"tray2", u"tray -o raw"}) {
    params_.DeviceName = name;
    EXPECT_EQ(0u, ErrorOf([&] {
                    params_.EnumeratePaperSources();
                  }).find("There is no printer named " + WStringToString(name)));
  }
}

}  // namespace
