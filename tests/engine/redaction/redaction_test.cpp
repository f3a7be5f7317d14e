// What is left of files whose marks for redaction have been applied.
#include <algorithm>
#include <fstream>
#include <functional>
#include <map>

#include "engine/api/kx_extras.h"
#include "engine/api/page_pde_content.h"
#include "engine/api/raruziv_annotations.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/atom.h"
#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/function.h"
#include "engine/content/content_source.h"
#include "engine/content/interpreter.h"
#include "engine/content/mesh_data.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/editing/filled_fields.h"
#include "engine/editing/lettering.h"
#include "engine/editing/live_content.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/font_program.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"
#include "engine/redaction/redaction.h"
#include "engine/render/page_drawing.h"
#include "engine/words/words.h"
#include "tests/corpus.h"
#include "tests/engine/fonts/changed_font.h"
#include "tests/engine/fonts/silent_font.h"
#include "tests/engine/save_support.h"
#include "tests/failing_memory.h"

namespace {

constexpr char kMark[] = "<</Type/Annot/Subtype/Redact/Rect[20 20 50 40]>>";  // covers 20 to 50, 20 to 40

// Two pages that share their resources. The first has the content and the mark, which is object 5.
std::string Marked(std::string const& content, std::vector<std::string> const& more = {},
                   std::string const& mark = kMark, std::string const& catalog = "", std::string const& page = "") {
  // The numbers are fixed by this order, and the tests refer to them: 5 is the mark, 6 the first
  // page's content, 8 the shared resources, 9 the font F, 10 the Type 3 font T, 12 the form
  // Shared, 13 the form Own, 14 the pattern P and 15 the mesh. The second page draws Shared, whose
  // text must outlive the redaction of the first. Capital letters in F are half the font size
  // wide, so "SECRET" at 10 points from 20 on ends at 50, just as the mark does.
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R" + catalog + ">>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources 8 0 R/EditorsCopy(SECRET C)>>",
      "<</Type/Page/Parent 2 0 R/Contents 6 0 R/StructParents 0" + page +
          (page.find("/Annots") == std::string::npos ? "/Annots[5 0 R]>>" : ">>"),
      "<</Type/Page/Parent 2 0 R/Contents 7 0 R>>",
      mark,
      Stream(content),
      Stream("/Shared Do"),
      "<</Font<</F 9 0 R/T 10 0 R/G 18 0 R>>/Properties<</M 11 0 R>>/XObject<</Shared 12 0 R/Own 13 0 R>>/Pattern<</P "
      "14 0 R>>"
      "/EditorsCopy(SECRET H)/ExtGState<</E<</CA 1/EditorsCopy(SECRET "
      "J)>>>>/ColorSpace<</C/Pattern>>/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 100 0]"
      "/Function<</FunctionType 2/Domain[0 1]/N 1>>>>/Mesh 15 0 R>>>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Evenwidth/FirstChar 65/Widths[500 500 500 500 500 500 500 500 500 500 500"
      " 500 500 500 500 500 500 500 500 500 500 500 500 500 500 500]>>",
      "<</Type/Font/Subtype/Type3/FontBBox[0 0 5 7]/FontMatrix[.1 0 0 .1 0 0]/FirstChar 65/Widths[5 5]"
      "/Encoding<</Differences[65/x/y]>>/CharProcs<</x 16 0 R/y 17 0 R>>/Resources<<>>>>",
      "<</ActualText(SECRET M)/MCID 0>>",
      Stream("BT /F 10 Tf 20 26 Td (SECRET) Tj ET 0 0 9 9 re f", "/Subtype/Form/BBox[0 0 99 99]/Resources 8 0 R"),
      Stream("BT /F 10 Tf 20 26 Td (SECRETO) Tj ET",
             "/Subtype/Form/BBox[0 0 99 99]/Resources 8 0 R/StructParents 1/EditorsCopy(SECRET F)/Ref<</F(SECRET R)>>"),
      Stream("BT /F 10 Tf 20 26 Td (SECRETP) Tj ET BT /F 10 Tf 20 70 Td (KEPTP) Tj ET",
             "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 100 100]/XStep 100/YStep 100/Resources 8 0 R"),
      "<</ShadingType 5>>",
      Stream("500 0 d0 0 0 5 7 re f %SECRETX"),
      Stream("500 0 d0 0 0 5 5 re f %KEPTY"),
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 65/Widths[500 500]/ToUnicode 19 0 R>>",
      Stream("SECRET G"),
  };
  // What a test adds begins at object 20, since 19 come before it. An object put in between would
  // shift the references in nearly each test below.
  objects.insert(objects.end(), more.begin(), more.end());
  return MakePdf(objects);
}

// All that a new file of the document holds, decoded.
std::string Saved(CoreDoc doc) {
  // The folder must outlive the reopened document, which reads from the file in it.
  Folder const folder;
  std::string const path = folder / "saved.pdf";
  // Saving as an uncompressed copy and reading that back shows what a new file really holds, and
  // not what the open document still remembers. Objects that are no longer reached by anything are
  // left to the writer, so a test that searches the result also finds those that it failed to
  // drop.
  Save(doc, Target(SaveFlags::Full | SaveFlags::Copy | SaveFlags::Uncompressed, path));
  TestDocument const saved(OpenOnDisk(path));
  std::string all;
  for (QorObj const object : Document::Of(saved).Store().IndirectObjects()) {
    // A stream gives two parts: its decoded data, then its spelled object. A search thus finds
    // text in the data as well as in the dictionary. Binary data is in there too, so results are
    // compared or searched as bytes and not as lines.
    if (TypeOf(object) == ObjectType::Stream) all += ReadAll(*OpenStream(object, StreamMode::Decoded));
    all += SpellObject(object).text + '\n';
  }
  return all;
}

// What another reader finds on the first page of a new file.
std::string TextForOthers(CoreDoc doc) {
  Folder const folder;
  std::string const path = folder / "saved.pdf";
  Save(doc, Target(SaveFlags::Full | SaveFlags::Copy, path));
  // The option "-l 1" stops after the first page, and the dash sends the text to the output. The
  // path stands in single quotes and must not contain one itself.
  return OutputOfTool("pdftotext -l 1 '" + path + "' -");
}

// A page on white paper, with some pixels for each point.
constexpr int kPixels = 4, kRow = 100 * kPixels;

std::vector<uint8_t> Picture(CoreDoc doc, int32_t page = 0) {
  // One byte for each pixel, 400 by 400, with the top row first. Tests depend on this layout when
  // they turn an index into a place: the column is the index modulo kRow, the row the index
  // divided by it.
  std::vector<uint8_t> pixels(kRow * kRow);
  PageDrawing drawing;
  drawing.flags = DrawFlags::ClearToPaper;
  drawing.bitmap.format = PageBitmap::Gray;
  drawing.bitmap.width = drawing.bitmap.height = drawing.bitmap.rowBytes = kRow;
  drawing.bitmap.pixels = pixels.data();
  // The height is negated because page coordinates grow upwards and rows downwards. The point 20,
  // 40 lands in column 80 and row 400 - 160 = 240. The paper is cleared first, so a pixel of 255
  // is one on which nothing dark was drawn.
  drawing.matrix = {kPixels, 0, 0, -kPixels, 0, kRow};
  DrawPage(Document::Of(doc), Document::Of(doc).Part<Pages>().At(page), drawing);
  return pixels;
}

TEST(Redaction, LeavesWhatLiesBesideTheArea) {
  // Each content is drawn, redacted and drawn again. Inside the mark nothing but paper may remain,
  // and beside it the picture must stay the same. The cases use names that are put into the shared
  // resources below: Hatch, Logo, Photo, Narrow, Half and Shadow.
  constexpr char const* kCases[] = {
      "BT /F 10 Tf 10 26 Td (AB) Tj (SEC) Tj [(RE) 20 (T)] TJ (CD) Tj ET",  // letters go as a whole
      "BT /F 10 Tf 20 41 Td (ABOVE) Tj ET BT /F 10 Tf 20 12 Td (BELOW) Tj ET",
      "q BT 7 Tr /F 10 Tf 20 26 Td (SECRET) Tj ET 0 0 99 99 re f Q 0 0 9 9 re f",
      "10 30 30 30 re f 0 0 5 5 re f",
      // Settings that lack something leave those before them.
      ".5 g /None cs 9 w [5] 0 d w [] d /F 10 Tf 5 Tf 0 70 m 99 70 l S BT 60 50 Td (A) Tj ET 10 30 30 30 re f",
      "30 25 5 5 re f",
      "0 0 100 100 re W n 30 25 5 5 re W n 1 1 1 1 re f",
      "2 w 10 30 m 60 30 l S 10 80 m 60 80 l S",
      "10 10 50 50 re W n /S sh",
      "[3] 1 d 0 w 5 30 m 95 30 l S",
      "0 0 5 5 re 25 25 5 5 re 25 25 m f",  // programs write a move to where the last shape began
      "/C cs /P scn BT /F 10 Tf 20 70 Td (KEPT) Tj ET 0 0 100 100 re f",
      "/C CS /P SCN 9 w 0 30 m 100 30 l S 0 70 m 100 70 l S",
      "/C cs /Hatch scn 7 5 10 70 re f 55 25 9 10 re f",  // beside the mark, with tiles that reach into it
      "/C cs /Hatch scn 40 5 20 70 re f",
      "45 60 50 5 re W n /C cs /Logo scn 0 0 100 100 re f",  // programs draw pictures as tiles that lie far apart
      "/C cs /Photo scn 20 15 30 60 re f",  // or fill shapes with them, which show the tile below the first one
      "/C cs /Photo scn 20 15 45 60 re f",  // and again beside it, where the mark does not reach
      // A gradient whose ends are hardly seen.
      "q 10 59.7 80 4.5 re W n 0 4.7 4.7 0 10 59.6 cm /Narrow sh Q 25 25 9 9 re f",
      // What lies above its fill hides this, although it is translucent.
      "/Half gs 4 w 1 0 0 RG 10 10 70 70 re B",
      "/Half gs 4 w 1 0 0 RG 10 15 m 10 70 l 40 80 80 70 80 15 c b*",
      "/Half gs 4 w 1 0 0 RG 30 30 60 60 re b",
      "25 39.3 60 1.44 re f*",  // a line, half of which is beside the mark
      "q 20 20 5 9 re W n 1 0 0 1 20 26 cm BT /F 10 Tf (S) Tj ET Q 0 0 9 9 re f",
      "1 0 0 1 9 9 cm 0 0 9 9 re f q 1 0 0 1 11 17 cm BT /F 10 Tf (S) Tj ET 1 0 0 1 5 0 cm BT (E) Tj ET "
      "1 0 0 1 5 30 cm BT (KEPT) Tj ET Q 20 0 9 9 re f",
      // The shadow of a box around the word.
      "q /Shadow gs 0 0 100 100 re f Q BT /F 10 Tf 20 26 Td (SECRET) Tj ET",
  };
  // This tile is object 20. It is 16 points wide and high and repeats without gaps, so tiles that
  // lie across the edge of the mark have to be hidden on one side and kept on the other.
  std::string const hatching = Stream("0 0 16 16 re f 1 g 0 0 m 9 0 l 16 7 l 16 16 l f",
                                      "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 16 16]/XStep 16/YStep 16");
  // One sample for each point, in 60 rows of 30. The pattern is moved to 20, 75 and repeats each
  // 60 points downwards, so the tile below the first covers 15 to 75. Its rows 34 and 35 then lie
  // from 41 to 39, across the top edge of the mark at 40, and rows 54 and 55 across the bottom
  // edge at 20.
  std::string photo(30 * 60, 'x');
  // What changes at the edges of the mark, and of the part that is seen only there, is white.
  for (int const row : {34, 54}) photo.replace(30 * row, 60, 60, '\xFF');
  // Two white columns in each row. In the tile that begins at 50 they lie from 64 to 66, and the
  // wider of the two shapes ends at 65, between them.
  for (int row = 0; row < 60; row++) photo.replace(30 * row + 14, 2, 2, '\xFF');
  for (char const* const content : kCases) {
    SCOPED_TRACE(content);
    TestDocument const document(
        Marked(content,
               {hatching, "<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 1 0]/Extend[true true]/Function 22 0 R>>",
                Stream(std::string(64, 'x'), "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[64]/BitsPerSample 8"),
                "<</SMask<</S/Luminosity/G 24 0 R>>>>",
                Stream("34 0 0 24 18 18 cm BI/W 17/H 12/BPC 1/CS/G ID " + std::string(36, '\xFF') + " EI",
                       "/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>"),
                Stream("0 0 9 9 re f",
                       "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 100/YStep 9/Matrix[1 "
                       "0 0 1 45 60]"),
                Stream("30 0 0 60 0 0 cm BI/W 30/H 60/BPC 8/CS/G ID " + photo + " EI",
                       "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 30 60]/XStep 30/YStep 60/Matrix[1 "
                       "0 0 1 20 75]")}));
    ThrowErrors const throws;
    // The resources in object 8 are the same for both pages and for the forms, so the names are
    // added there after the file has been opened. Hatch is object 20, Narrow 21, Shadow 23, Logo
    // 25 and Photo 26. The functions and the mask form between them, 22 and 24, are reached
    // through these.
    PutEntry(GetEntry(document.Object(8), Names::Pattern), Name("Hatch"), document.Object(20));
    PutEntry(GetEntry(document.Object(8), Names::Pattern), Name("Logo"), document.Object(25));
    PutEntry(GetEntry(document.Object(8), Names::Pattern), Name("Photo"), document.Object(26));
    PutEntry(GetEntry(document.Object(8), Names::Shading), Name("Narrow"), document.Object(21));
    PutEntry(GetEntry(document.Object(8), Names::ExtGState), Name("Half"), NewFromText("<</CA .5/ca .5>>"));
    PutEntry(GetEntry(document.Object(8), Names::ExtGState), Name("Shadow"), document.Object(23));
    // The first picture has to be taken before the marks are applied, since the document is
    // changed in place.
    std::vector<uint8_t> const before = Picture(document);
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const after = Picture(document);
    int left = 0, changed = 0;
    for (int i = 0; i < kRow * kRow; i++) {
      // Pixels are judged by their centers, (column + 0.5) / 4, which never fall on a whole number
      // and so never on an edge of the mark. Column 79 has its center at 19.875 and counts as
      // beside, column 80 at 20.125 and counts as inside.
      double const x = (i % kRow + .5) / kPixels, y = 100 - (i / kRow + .5) / kPixels;
      // Inside, any gray at all counts as something left. Beside it a difference of up to 2 of 255
      // is let through, as the rewritten content may round its shades otherwise.
      if (x > 20 && x < 50 && y > 20 && y < 40)
        left += after[i] != 255;
      else
        changed += std::abs(after[i] - before[i]) > 2;
    }
    EXPECT_EQ(0, left);
    EXPECT_EQ(0, changed);
  }
}

// Lines 10 points apart, with letters 12 points high.
constexpr char kTight[] =
    "BT /H 12 Tf 10 TL 20 55 Td (bold \"Tj\" gyq) Tj T* (lady \"Qj\" jpg) Tj T* (hunt \"Fj\" (I)) Tj ET";

// Puts the mark where a word of the first page is.
void MarkWord(TestDocument const& document, size_t word) {
  // The word is counted in the order in which the search for words gives them, and a number beyond
  // the last throws. Only the first of the word's quads is taken, as the box between two of its
  // corners, so this suits upright words in one piece. Object 5 must be the mark, as it is in
  // files made by Marked.
  Document& opened = Document::Of(document);
  PageWords const page = FindWords(opened, opened.Part<Pages>().At(0), {});
  Quad const quad = page.QuadsOf(page.words.at(word))[0];
  PutEntry(document.Object(5), Names::Rect, NewBox({}, Box::Between(quad.topLeft, quad.bottomRight)));
}

// Redacts one page of text and returns the words that are left, in UTF-8. With an area the mark is
// put there and the number of the word does not matter; without one it goes exactly around that
// word.
std::vector<std::string> RedactTight(Box const* area, size_t word, char const* lines = kTight) {
  // The page has resources of its own here, so /H is object 20 and /V object 21, while the shared
  // fonts are out of reach. /V is a Type 3 font whose code 0x76 stands for the vowel U+093F and
  // whose glyph, drawn by object 22, is 1500 units wide although it advances by 250.
  TestDocument const document(Marked(
      lines,
      {"<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
       "<</Type/Font/Subtype/Type3/FontBBox[0 -200 1500 900]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 117/LastChar "
       "118/Widths[999 250]/Encoding<</Differences[118/v]>>/CharProcs<</v 22 0 R>>/Resources<<>>/ToUnicode 23 0 R>>",
       Stream("250 0 d0 0 0 90 900 re 0 810 1500 90 re f"),
       Stream("1 begincodespacerange<00><FF>endcodespacerange 1 beginbfchar<76><093F>endbfchar")},
      kMark, "", "/Resources<</Font<</H 20 0 R/V 21 0 R>>>>"));
  ThrowErrors const throws;
  Document& opened = Document::Of(document);
  if (area) {
    PutEntry(document.Object(5), Names::Rect, NewBox({}, *area));
  } else {
    MarkWord(document, word);
  }
  RARuziv::ApplyRedactions(document, nullptr);
  // The words are searched for again after the redaction, since the earlier result describes
  // content that has been rewritten.
  PageWords const after = FindWords(opened, opened.Part<Pages>().At(0), {});
  std::vector<std::string> words;
  for (Word const& one : after.words) words.push_back(Utf16ToUtf8(after.TextOf(one)));
  return words;
}

TEST(Redaction, TakesWordsOutOfTightLines) {
  std::vector<std::string> const all = {"bold", "\"Tj\"", "gyq", "lady", "\"Qj\"", "jpg", "hunt", "\"Fj\"", "(I)"};
  // The baselines lie at 55, 45 and 35 while the letters are 12 points high, so the box around a
  // word reaches into the lines next to it. Marking each of the nine words in turn must remove
  // that one and leave the other eight whole, in their order.
  for (size_t i = 0; i < all.size(); i++) {
    std::vector<std::string> rest = all;
    rest.erase(rest.begin() + i);
    EXPECT_EQ(RedactTight(nullptr, i), rest) << all[i];
  }
  constexpr char kHeadline[] = "BT /H 24 Tf 10 60 Td (Mgq) Tj /H 12 Tf 0 -11 Td (held) Tj ET";
  // A line of 24 points stands 11 points above one of 12, so the descenders of the first come into
  // the second. Each is marked once, and the other must stay.
  EXPECT_EQ(RedactTight(nullptr, 0, kHeadline), std::vector<std::string>{"held"});
  EXPECT_EQ(RedactTight(nullptr, 1, kHeadline), std::vector<std::string>{"Mgq"});
  // A vowel that reaches over the letters behind it.
  EXPECT_EQ(RedactTight(nullptr, 0, "BT /H 10 Tf 10 60 Td (Mgq) Tj 0 -10 Td (ac) Tj /V 10 Tf (v) Tj ET"),
            std::vector<std::string>{"ac\u093F"});
  // Drawn by hand: a part of the middle line's height.
  constexpr Box kAreas[] = {{20, 48, 100, 49}, {20, 49, 100, 53}, {20, 44, 100, 48}};
  // The middle line stands on 45. The areas cover 48 to 49, 49 to 53 and 44 to 48, each a part of
  // its height, and each must take the whole line with its three words and none from the lines
  // above and below.
  for (Box const& area : kAreas) {
    EXPECT_EQ(RedactTight(&area, 0), (std::vector<std::string>{"bold", "\"Tj\"", "gyq", "hunt", "\"Fj\"", "(I)"}))
        << area.bottom;
  }
}

// Maps have light rims around names.
TEST(Redaction, TakesOutlinesOfLettersThatStickOut) {
  constexpr char const* kOutlines[] = {"6 w 21 27 m 21 35 24 35 24 27 c S", "21 22 m 21 35 24 35 24 22 c f",
                                       "6 w 0 0 1 1 re 21 27 m 21 35 24 35 24 27 c s",
                                       "21 27 m 21 35.5 l 26 35.5 l 26 27 l h 22 34 m 25 34 l 25 35 l h f*"};
  // The outline comes first and the letter S on top of it. The mark goes around the letter alone,
  // so the strokes and fills that reach beyond it must go because they belong to the letter.
  for (char const* const outline : kOutlines) {
    SCOPED_TRACE(outline);
    TestDocument const document(Marked(outline + std::string(" BT /F 10 Tf 20 26 Td (S) Tj ET")));
    MarkWord(document, 0);
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const left = Picture(document);
    // The last rows are left out, 10 points of them, because they are the bottom of the page where
    // the third outline has a small square that is not part of the letter. With a line of 6 points
    // it covers up to 4 above the edge. Above that the page must be blank.
    auto const rest =
        std::count_if(left.begin(), left.end() - 10 * kPixels * kRow, [](uint8_t grey) { return grey < 255; });
    EXPECT_EQ(rest, 0);
  }
}

// Drawing programs write the words that their lines show once more, for the search alone, in a narrower font.
TEST(Redaction, TakesLinesThatDrawAWord) {
  // The text is written in mode 3, which paints nothing, and reaches from 20 to 50. The strokes
  // that a reader sees run from 21 to 57, farther than the text. They must go with the word, while
  // the line from 70 to 80 stays.
  TestDocument const document(Marked(
      "BT 3 Tr /F 10 Tf 20 26 Td (SECRET) Tj ET 2 w 21 25 m 21 35 l S 51 25 m 54 30 l 57 25 l S 70 25 m 80 30 l S"));
  MarkWord(document, 0);
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  std::vector<uint8_t> const left = Picture(document);
  int ofWord = 0, beside = 0;
  // The two counters are told apart at 65 points, between the last stroke of the word and the line
  // beside it. Dark pixels to the left count for the word.
  for (int i = 0; i < kRow * kRow; i++) (i % kRow < 65 * kPixels ? ofWord : beside) += left[i] < 255;
  EXPECT_EQ(ofWord, 0);
  EXPECT_GT(beside, 100);
}

TEST(Redaction, LeavesTheNeighboursOfMarkedLetters) {
  // The letter is counted within the first word, from 0. What is left is given as words with a
  // blank behind each, so "Certificate" without its "e" becomes two words, "C" and "rtificate".
  // The letters overlap by negative spacing, by kerning or by slant, so the box of one reaches
  // over its neighbours.
  struct {
    char const* text;
    uint32_t letter;
    std::string rest;
  } const kCases[] = {{"-.6 Tc (Certificate) Tj", 1, "C rtificate "},
                      {"[(T) 110 (aylor)] TJ", 1, "T ylor "},
                      {"1 0 .3 1 10 60 Tm (Adler) Tj", 2, "Ad er "},
                      {"3 Tr /H 20 Tf (12) Tj 15 0 Td (34) Tj", 1, "34 "}};  // a word, as recognised
  for (auto const& [text, letter, rest] : kCases) {
    TestDocument const document(Marked("BT /H 10 Tf 10 60 Td " + std::string(text) + " ET",
                                       {"<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"}, kMark, "",
                                       "/Resources<</Font<</H 20 0 R>>>>"));
    Document& opened = Document::Of(document);
    QorObj const page = opened.Part<Pages>().At(0);
    PageWords const before = FindWords(opened, page, {});
    // The quad is taken before the redaction and turned into an upright box. For the slanted word
    // this box is wider than the letter, and its neighbours must stay all the same.
    Quad const quad = before.QuadOf(before.words.at(0), letter);
    PutEntry(document.Object(5), Names::Rect, NewBox({}, Box::Between(quad.topLeft, quad.bottomRight)));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    PageWords const after = FindWords(opened, page, {});
    std::string left;
    for (Word const& word : after.words) left += Utf16ToUtf8(after.TextOf(word)) + ' ';
    EXPECT_EQ(left, rest);
  }
}

// Browsers paint the glow of letters through a mask, office programs their shadow as a picture.
TEST(Redaction, TakesTheGlowOfLetters) {
  std::string glow;  // 2 points a sample, around the letter
  // The glow has 50 by 50 samples for a page of 100 points. The first row is the top one, with its
  // lower edge at 98. Samples from 20 to 24 across and 22 to 32 up get the value 0x30, so together
  // they cover 20 to 26 and 22 to 34, a little more than the letter.
  for (int i = 0; i < 50 * 50; i++) {
    int const x = i % 50 * 2, y = 98 - i / 50 * 2;
    glow += x >= 20 && x < 26 && y >= 22 && y < 34 ? '\x30' : '\0';
  }
  constexpr char kGray[] = "/Subtype/Image/ColorSpace/DeviceGray/BitsPerComponent 8";
  for (std::string const paint :
       {"/Glow gs 1 0 0 rg 0 0 100 100 re f /Plain gs", "q 100 0 0 100 0 0 cm /Shadow Do Q"}) {
    SCOPED_TRACE(paint);
    // The glow is object 22 and serves both ways: drawn by the form in object 21 as the luminosity
    // of a mask through which a red area is painted, or as the soft mask of a single black sample
    // in object 24. The state in object 23 ends the first way, so that the letter itself is not
    // masked.
    TestDocument const document(Marked(
        paint + " BT /F 10 Tf 20 26 Td (S) Tj ET",
        {"<</SMask<</S/Luminosity/G 21 0 R>>>>",
         Stream("100 0 0 100 0 0 cm /I Do",
                "/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>"
                "/Resources<</XObject<</I 22 0 R>>>>"),
         Stream(glow, kGray + std::string("/Width 50/Height 50")), "<</SMask/None>>",
         Stream(std::string(1, '\0'), kGray + std::string("/Width 1/Height 1/SMask 22 0 R"))},
        kMark, "", "/Resources<</Font<</F 9 0 R>>/ExtGState<</Glow 20 0 R/Plain 23 0 R>>/XObject<</Shadow 24 0 R>>>>"));
    MarkWord(document, 0);
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const left = Picture(document);
    // The page shows the letter and its glow and nothing else, so after the redaction it must be
    // blank to the last pixel. A faint rest of the glow would still tell the shape.
    EXPECT_EQ(std::count_if(left.begin(), left.end(), [](uint8_t grey) { return grey < 255; }), 0);
  }
}

// A mark may be longer than its word, so that nobody can tell how long that was, nor which letters it had.
TEST(Redaction, LeavesNoExtentsOfWords) {
  constexpr char kGray[] = "/Subtype/Image/ColorSpace/DeviceGray/BitsPerComponent 8/Height 10/Width ";
  // The glyphs and their measures come from a real font, so that the widths, boxes and outlines in
  // the file really depend on which letters the word has.
  FontProgram const& whole = *FontCalled("Liberation Serif")->Program();
  std::vector<std::string> left;
  for (std::u32string const secret : {U"ill", U"jW\u00C9", U"Q"}) {
    // The box grows with the word: "ill" and the word with the capital W have three letters and
    // give 16 points, "Q" gives 12. The mark covers 10 to 60 and is wider than any of them. After
    // the redaction the three files must not differ, so neither the box, the picture nor the font
    // may keep a trace of the size.
    std::string const width = std::to_string(10 + secret.size() * 2), box = "20 18 " + width + " 20";
    // Its last rows go on below the mark, where the glow has faded away.
    std::string const glow = std::string(std::stoi(width) * 8, '\x90') + std::string(std::stoi(width) * 2, '\3');
    std::vector<uint32_t> glyphs;
    std::string codes, widths, extents;
    Box letters = Box::Empty();
    // LANE comes first and takes the codes 1 to 4; the letters of the word follow from 5 on, and
    // only these go into the codes under the mark. Widths and the box around the outlines are
    // collected over both, as a font made for this page would have them.
    for (char32_t const letter : U"LANE" + secret) {
      glyphs.push_back(whole.GlyphOfCharacter(letter));
      letters.Add(Bounds(whole.OutlineOf(glyphs.back())));
      widths += std::to_string(std::lround(whole.AdvanceOf(glyphs.back()) * 1000)) + ' ';
      if (glyphs.size() > 4) codes += "000" + std::to_string(glyphs.size());
    }
    for (double const side : {letters.left, letters.bottom, letters.right, letters.top}) {
      extents += std::to_string(std::lround(side * 1000)) + ' ';
    }
    // Object 20 is the state with the mask, 21 its form, 22 the glow, 23 the black picture with
    // the glow as soft mask, 24 and 25 the font and 26 its program. LANE is drawn 40 points above
    // the word, at 66, and is the only thing that stays.
    TestDocument const document(Marked(
        "q /Glow gs " + box + " re f Q q " + width + " 0 0 20 20 18 cm /Shadow Do Q BT /K 10 Tf 20 26 Td <" + codes +
            "> Tj 0 40 Td <0001000200030004> Tj ET",
        {"<</SMask<</S/Luminosity/G 21 0 R>>>>",
         Stream("q " + width + " 0 0 20 20 18 cm /I Do Q",
                "/Subtype/Form/Group<</S/Transparency/CS/DeviceGray>>/Resources<</XObject<</I 22 0 R>>>>/BBox["
                "20 18 " +
                    std::to_string(20 + std::stoi(width)) + " 38]"),
         Stream(glow, kGray + width), Stream(std::string(glow.size(), '\0'), kGray + width + "/SMask 22 0 R"),
         "<</Type/Font/Subtype/Type0/BaseFont/ABCDEF+Known/Encoding/Identity-H/DescendantFonts[25 0 R]>>",
         "<</Type/Font/Subtype/CIDFontType2/BaseFont/ABCDEF+Known/CIDToGIDMap/Identity/W[1[" + widths + "]]/DW " +
             widths.substr(widths.size() - 4) +
             "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor<<"
             "/Type/FontDescriptor/FontName/ABCDEF+Known/Flags 4/Ascent 950/Descent -216/FontBBox[" +
             extents + "]/CapHeight " + std::to_string(std::lround(letters.top * 1000)) + "/FontFile2 26 0 R>>>>",
         Stream(OrderTrueType(whole, glyphs, {}))},
        "<</Type/Annot/Subtype/Redact/Rect[10 20 60 40]>>", "",
        "/Resources<</Font<</K 24 0 R>>/ExtGState<</Glow 20 0 R>>/XObject<</Shadow 23 0 R>>>>"));
    ThrowErrors const throws;
    std::vector<uint8_t> const before = Picture(document);
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const after = Picture(document);
    // The upper half of the page holds LANE, which must look the same to the pixel although its
    // font has been cut down and its descriptor rewritten.
    EXPECT_TRUE(std::equal(before.begin(), before.begin() + 50 * kPixels * kRow, after.begin()));
    left.push_back(Saved(document));
  }
  // Whole files are compared and not pictures: widths, font boxes, picture sizes and glyph data
  // that came from different words must have been replaced by the same values.
  EXPECT_EQ(left[1], left[0]);
  EXPECT_EQ(left[2], left[0]);
  EXPECT_NE(left[0].find("/Ascent 950"),
            std::string::npos);  // which no letter reaches: other readers order lines by it
}

// Office programs draw the shadow of text as a picture, a little beside it.
TEST(Redaction, TakesTheShadowsOfWholeWords) {
  std::string const text = "BT /H 10 Tf 10 60 Td (Sure) Tj 45 0 Td (Mild) Tj ET",
                    fonts = "/Resources<</Font<</H 20 0 R>>/XObject<</Shadow 21 0 R>>>>";
  std::string const font = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>";
  // The page is drawn once without a shadow, and this picture of 400 by 400 pixels becomes the
  // shadow. It is as fine as the page is drawn later, so it has the exact shapes of both words.
  std::vector<uint8_t> const letters = Picture(TestDocument(Marked(text, {font}, kMark, "", fonts)));
  std::string const shadow = Stream(std::string(letters.begin(), letters.end()),
                                    "/Subtype/Image/Width 400/Height 400/BitsPerComponent 8/ColorSpace/DeviceGray");
  // The ways are how far the shadow is moved, right and up. The second and third put it well
  // beside the letters, so much of it lies outside the mark and has to be found by its likeness to
  // the word.
  for (std::string const way : {"2 -2", "8 -9", "-3 6"}) {
    SCOPED_TRACE(way);
    TestDocument const document(
        Marked("q 100 0 0 100 " + way + " cm /Shadow Do Q " + text, {font, shadow}, kMark, "", fonts));
    std::vector<uint8_t> const before = Picture(document);
    MarkWord(document, 0);
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const after = Picture(document);
    int left = 0, changed = 0;
    // The words begin at 10 and 55, so the middle of the page parts them. The left half must
    // become white, shadow and letters alike; the right half must be what it was, including the
    // shadow of the other word in the same picture.
    for (int i = 0; i < kRow * kRow; i++)
      (i % kRow < kRow / 2 ? left : changed) += after[i] != (i % kRow < kRow / 2 ? 255 : before[i]);
    EXPECT_EQ(left, 0);
    EXPECT_EQ(changed, 0);
  }
}

// Something in most photographs looks a little like an "i", the shades of a slide's background like a line of letters,
// and the color of a banner like the end of one where its text comes close to its edge.
TEST(Redaction, LeavesPicturesBesideLetters) {
  // White text stands on a picture that fills the page. The pictures have patterns that resemble
  // letters without being any, so what lies beside the word must not be taken for a part of it.
  struct {
    std::string text;
    int end;              // of the text, on the page
    int samples;          // of the picture in each direction
    double across, down;  // how it changes there
  } const kCases[] = {
      {"i", 52, 200, 0.3, 0.2}, {"sane", 92, 25, 0, 0.1}, {"sane", 92, 100, 0, 0.3113}, {"labels", 98, 100, 0, 0}};
  for (auto const& [text, end, samples, across, down] : kCases) {
    SCOPED_TRACE(text);
    std::string picture;
    for (int i = 0; i < samples * samples; i++) {
      // The shades swing between 100 and 200, around 150. With 0 for both changes the picture is
      // of one color: the second cosine stays at that of 3, about -0.99, which gives 100. The
      // offset of 3 makes the others begin near their darkest row.
      picture += static_cast<char>(150 + 50 * std::cos(i % samples * across) * std::cos(i / samples * down + 3));
    }
    std::string const size = std::to_string(samples);
    TestDocument const document(Marked(
        "q 100 0 0 100 0 0 cm /Picture Do Q 1 g BT /H 20 Tf 45 40 Td (" + text + ") Tj ET",
        {"<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
         Stream(picture, "/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray/Width " + size + "/Height " + size)},
        kMark, "", "/Resources<</Font<</H 20 0 R>>/XObject<</Picture 21 0 R>>>>"));
    std::vector<uint8_t> const before = Picture(document);
    MarkWord(document, 0);
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const after = Picture(document);
    int changed = 0;
    for (int i = 0; i < kRow * kRow; i++) {
      int const x = i % kRow / kPixels, y = 100 - i / kRow / kPixels;
      // The text begins at 45 and stands on 40, so a frame around it is left out of the
      // comparison: 44 to the given end across, 34 to 62 up. Beyond it a change of up to 15 is
      // allowed, as the picture may have been sampled anew.
      bool const isBeside = x < 44 || x > end || y < 34 || y > 62;
      changed += isBeside && std::abs(after[i] - before[i]) > 15;
    }
    EXPECT_EQ(changed, 0);
  }
}

// Their places would tell how wide each letter was.
TEST(Redaction, LeavesNoPlacesOfSingleLetters) {
  // The content must come out as written here, to the character. The moves of removed letters are
  // added up instead of being kept one by one. In the third case 20 + 5 + 5 + 9 gives 39, and 26 +
  // 30 gives 56, so a single move leads to what stays. In the line of half a point, the 500 units
  // of "S" and the gap of 80000.5 become one gap of 80501, rounded to a whole number.
  struct {
    char const *before, *after;
  } const kCases[] = {
      {"q 20 20 5 9 re W n 1 0 0 1 20 26 cm BT /F 10 Tf (S) Tj ET Q q 1 0 0 1 25 26 cm BT /F 10 Tf (E) Tj ET Q 0 0 9 9 "
       "re f",
       "0 0 9 9 re f"},
      {"q 1 0 0 1 20 26 cm BT /F 10 Tf (S) Tj ET 1 0 0 1 5 0 cm BT (E) Tj ET 1 0 0 1 5 30 cm BT (KEPT) Tj ET Q",
       "q /F 10 Tf 1 0 0 1 30 56 cm BT (KEPT) Tj ET Q"},
      {"BT /F 10 Tf 20 26 Td (S) Tj 5 0 Td (E) Tj 5 0 Td (CR) Tj 9 30 Td (KEPT) Tj ET",
       "BT /F 10 Tf 39 56 Td (KEPT) Tj ET"},
      // A word at the right edge of a column, between others.
      {"BT /F 10 Tf 20 70 Td (KEPT) Tj 11.5 -44 Td (SEC) Tj -11.5 -20 Td (KEPT) Tj 14.5 20 TD (RET) Tj ET",
       "BT /F 10 Tf 20 70 Td (KEPT) Tj 0 -64 Td (KEPT) Tj ET"},
      {"BT /F .5 Tf 20 26 Td [(S) -80000.5 (KEPT)] TJ ET", "BT /F .5 Tf 20 26 Td [-80501(KEPT)] TJ ET"},
      {"BT /F 10 Tf 20 26 Td 80 Tz (S) Tj 1 Tc 93 Tz (E) Tj 100 Tz 0 Tc 9 30 Td (KEPT) Tj 70 Tz ET",
       "BT /F 10 Tf 100 Tz 0 Tc 29 56 Td (KEPT) Tj ET"},
      {"q .9 g 2 w BT /F 10 Tf 20 26 Td 0 0 1 rg (S) Tj 3 w /C cs .1 scn [(x) 3] 0 d (E) Tj 1 g 9 30 Td (KEPT) Tj ET Q",
       "q BT /F 10 Tf 3 w [ 3] 0 d 1 g 29 56 Td (KEPT) Tj ET Q"},
  };
  for (auto const& test : kCases) {
    TestDocument const document(Marked(test.before));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    // An exact match also shows that settings survive where later content needs them, as the color
    // 1 g and the line width do in the last case, and that those for removed letters alone are
    // gone.
    EXPECT_EQ(ContentOf(document, 0), test.after);
  }
}

TEST(Redaction, ReadsContentThatIsPackedAsAPicture) {
  std::string const picture =  // "BT /F 10 Tf 20 26 Td (SECRET) Tj ET 0 0 9 9 re f" in black and white
      "23a368ba23a23a368fa23b23a319847f308be791e4474474632f9847f2e8c6791fcba3191f308f223a23a319746d1f44746d11d17c8e8c22"
      "3a23a3791d11d1745d1844744744744746d11d1745d1e44744746323a23a308f23088e88e88e88e8da3f9e47f3c8fc5d1747e2e8ba3d1745"
      "f2e88e8ba3d825001001>";
  // The content has 48 characters, which as bits give the 384 columns of a single row. It is first
  // coded as a fax picture and then in hex, so the array names the hex filter first and has null
  // for its parameters.
  TestDocument const document(
      Marked("", {Stream(picture,
                         "/Filter[/ASCIIHexDecode/CCITTFaxDecode]/DecodeParms[null<</K -1/Columns 384/Rows 1"
                         "/BlackIs1 true>>]")}));
  // The content that Marked gave the page is empty. The packed one takes its place before the
  // redaction.
  PutEntry(Document::Of(document).Part<Pages>().At(0), Names::Contents, document.Object(20));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  // The removed text has taken its BT and ET along. The font setting stays, since it is part of
  // the state that what follows inherits.
  EXPECT_EQ(ContentOf(document, 0), "/F 10 Tf 0 0 9 9 re f");
}

TEST(Redaction, FillsAreasWhateverTheOrderOfTheirCorners) {
  // The four corners come in the order of rows, in a circle, crossed, or not at all. In the last
  // case the area is the Rect of the mark. Each must give the same filled box.
  for (char const* const corners :
       {"20 40 50 40 20 20 50 20", "20 20 50 20 50 40 20 40", "20 40 50 20 50 40 20 20", ""}) {
    TestDocument const document(Marked(
        "", {}, "<</Type/Annot/Subtype/Redact/Rect[20 20 50 40]/IC[0 0 0]/QuadPoints[" + std::string(corners) + "]>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const after = Picture(document);
    // The mark is black, 30 points wide and 20 high, so 600 square points with 16 pixels each make
    // 9600. Corners joined in the wrong order would give a bow tie with fewer.
    EXPECT_EQ(std::count(after.begin(), after.end(), 0), 30 * 20 * kPixels * kPixels) << corners;
  }
}

// Shapes of the same size look paler.
TEST(Redaction, ShortensLines) {
  // Lines are cut where the mark begins and ends. A line from 10 to 60 leaves 10 to 20 and 50 to
  // 60. With square caps and a width of 2 each end reaches one point farther, so the cuts move to
  // 19 and 51. In the scaled case 66667 times .0003 is 20 and 166667 times .0003 is 50: the
  // numbers are whole and err by less than a thousandth of a point.
  struct {
    char const *before, *after, *page = "";
  } const kCases[] = {
      {"10 30 m 60 30 l S", "10 30 m 20 30 l 50 30 m 60 30 l S"},
      {"2 J 2 w 10 30 m 60 30 l S", "2 J 2 w 10 30 m 19 30 l 51 30 m 60 30 l S"},
      {"30 30 50 50 re S", "50 30 m 80 30 l 80 80 l 30 80 l 30 40 l S"},
      {"10 30 m 30 30 l 30 50 l S", "10 30 m 20 30 l 30 40 m 30 50 l S"},
      // A frame with round corners.
      {"0 w 10 30 m 60 30 l 70 30 70 40 70 40 c 70 60 l 70 70 60 70 60 70 c 10 70 l h S",
       "0 w 50 30 m 60 30 l 70 30 70 40 70 40 c 70 60 l 70 70 60 70 60 70 c 10 70 l 10 30 l 20 30 l S"},
      // Old archives know no fractions of numbers as large as slides have them.
      {".0003 0 0 .0003 0 0 cm 40000 100000 m 200000 100000 l S",
       ".0003 0 0 .0003 0 0 cm 40000 100000 m 66667 100000 l 166667 100000 m 200000 100000 l S"},
      // Some programs close a path that they have painted.
      {"60 60 9 9 re f h 1 g 60 70 m 70 70 l S 10 30 m 60 30 l S",
       "60 60 9 9 re f h 1 g 60 70 m 70 70 l S 10 30 m 20 30 l 50 30 m 60 30 l S"},
      // Stamps across the page.
      {"BT /F 200 Tf (D) Tj ET", "BT /F 200 Tf (D) Tj ET"},
      {"BT /F 60 Tf .8 .6 -.6 .8 30 0 Tm (D) Tj ET", "BT /F 60 Tf .8 .6 -.6 .8 30 0 Tm (D) Tj ET"},
      // Only their edges are in the area.
      {"2 w 30 20 m 45 20 l S", "2 w q 0 g 30 20 m 30 19 l 45 19 l 45 20 l h f Q"},
      {"2 w 10 20 m 60 20 l S", "2 w 10 20 m 20 20 l 50 20 m 60 20 l S q 0 g 20 20 m 20 19 l 50 19 l 50 20 l h f Q"},
      {"0 w 30 20 m 45 20 l S", "", "/UserUnit 10"},
      // A thin line of a table that ends where the area begins.
      {"2 J .5 w 20 10 m 20 20 l S",
       "2 J .5 w 20 10 m 20 19.75 l S q 0 g 19.75 19.5 m 20.25 19.5 l 20.25 20 l 20 20 l 20 20.25 l 19.75 20.25 l h f "
       "Q"},
      // A frame: where an edge ran to and fro, other readers would show a fine line.
      {"4 w 21 21 50 50 re S",
       "4 w q 0 g 19 19 m 73 19 l 73 73 l 19 73 l h 50 20 m 20 20 l 20 40 l 23 40 l 23 69 l 69 69 l 69 23 l 50 23 l h "
       "f Q"},
      {"10 30 60 1 re f", "50 30 m 70 30 l 70 31 l 50 31 l h f 10 30 m 20 30 l 20 31 l 10 31 l h f"},
      // A part of a background, whose edges stay on the pixels that they were on.
      {"10 10 70 70 re f", "q 0 0 m 90 0 l 90 90 l 0 90 l h 20 20 m 50 20 l 50 40 l 20 40 l h W* n 10 10 70 70 re f Q"},
      // Half a bar code, and dashes that another line shows.
      {"[3 9 1] 0 d 20 w 10 30 m 40 30 l S", "[] 0 d 20 w q [] 0 d 10 30 m 13 30 l S Q"},
      {"/B gs 20 w 10 30 m 40 30 l S", "/NG1 gs [] 0 d 20 w q [] 0 d 10 30 m 13 30 l S Q",
       "/Resources<</ExtGState<</B<</D[[3 9 1]0]/CA 1>>>>>>"},
      {"[3 9] 0 d 22 30 m 40 30 l S 22 70 m 40 70 l S", "[3 9] 0 d 22 70 m 40 70 l S"},
  };
  // For the dashes 3 9 1 the list repeats with gaps and dashes exchanged: from 10 on there are
  // dashes at 10 to 13, 22 to 23 and 26 to 35. The last two lie in the mark, so a plain line from
  // 10 to 13 is what remains, drawn with the dashes turned off and the old setting restored behind
  // it.
  for (auto const& test : kCases) {
    TestDocument const document(Marked(test.before, {}, kMark, "", test.page));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    EXPECT_EQ(ContentOf(document, 0), test.after) << test.before;
  }
}

// In an area 30 points wide and 20 high; the left side of the first letter, and how large it is.
TEST(Redaction, WritesWhatTheMarkSays) {
  // The mark is 30 points wide and 20 high. In Helvetica "no" takes 1.112 times the size, at 8
  // points about 8.9. Set to the left it begins near 20, centered near 20 + 21.1 / 2 = 30.5, and
  // to the right near 41, which is where the ranges come from. A size of 0 lets the text fill the
  // area, and lines that do not fit make it smaller than asked for.
  struct {
    char const *mark, *words;
    double least, most, size;
  } const kCases[] = {
      {"/OverlayText(no)/DA(/Helv 8 Tf)", "no", 20, 23, 8},
      {"/OverlayText(no)/DA(/Helv 8 Tf)/Q 1", "no", 29, 33, 8},
      {"/OverlayText(no)/DA(/Helv 8 Tf)/Q 2", "no", 39, 43, 8},
      {"/OverlayText(no)/DA(/Helv 7 Tf)/Repeat true", "no no no no no no", 20, 23, 7},
      {"/OverlayText(no)/DA(/Helv 8 Tf)/Repeat true", "no no no no", 20, 23, 8},
      {"/OverlayText(no\\ngo)/DA(/Helv 4 Tf)/Repeat true", "no go no go", 20, 23, 4},
      {"/OverlayText(no gogogo)/DA(/Helv 8 Tf)/Repeat true", "no gogogo", 20, 23, 8},
      {"/OverlayText(no\\nno\\nno\\nno\\nno\\nno\\ngo)/DA(/Helv 8 Tf)", "no no no no no", 20, 23, 3},
      {"/OverlayText(no\\ngo)/DA(/Helv 8 Tf)/QuadPoints[20 22 50 22 20 20 50 20]", "no", 20, 23, 1.7},
      {"/OverlayText(no)/DA(/Helv 0 Tf)", "no", 20, 23, 17},
      {"/OverlayText<FEFF4E2D6587>/DA(/Helv 8 Tf)", "中文", 20, 23, 8},
  };
  for (auto const& test : kCases) {
    SCOPED_TRACE(test.mark);
    std::string mark = kMark;
    // The entries go in before the last two characters, the closing brackets of the mark.
    TestDocument const document(Marked("", {}, mark.insert(mark.size() - 2, test.mark)));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    Document& opened = Document::Of(document);
    PageWords const page = FindWords(opened, opened.Part<Pages>().At(0), {});
    std::string words;
    for (Word const& word : page.words) words += (words.empty() ? "" : " ") + Utf16ToUtf8(page.TextOf(word));
    // This ends the test case when the words are wrong, since the lines below take the first word
    // without asking whether there is one.
    ASSERT_EQ(test.words, words);
    double const left = page.QuadOf(page.words[0], 0).topLeft.x;
    EXPECT_TRUE(left >= test.least && left <= test.most) << left;
    // Sizes may differ by up to one point, as those that are fitted to the area depend on the
    // measures of the font.
    EXPECT_NEAR(test.size, page.StylesOf(page.words[0])[0].look->size, 1);
  }
}

// Which know no device.
TEST(Redaction, MeasuresTheColorsOfMarksInArchives) {
  // The color has four numbers and so is one of inks: no cyan, full magenta and yellow, which is
  // red. An ordinary file keeps it as "0 1 1 0 k".
  std::string const mark = "<</Type/Annot/Subtype/Redact/Rect[20 20 50 40]/IC[0 1 1 0]>>";
  std::string const packet = "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"/>";
  // What makes a file an archive here is the text "pdfaid" in its metadata, although it stands in
  // a comment there. Then the same color must be written as "1 0 0 rg", with a default color space
  // that says how red is measured.
  for (bool const isArchive : {false, true}) {
    TestDocument const document(
        Marked("", {Stream(packet + (isArchive ? "<!--pdfaid-->" : ""))}, mark, "/Metadata 20 0 R"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::string const all = Saved(document);
    EXPECT_EQ(all.find("/DefaultRGB") != all.npos, isArchive);
    EXPECT_NE(all.find(isArchive ? "1 0 0 rg" : "0 1 1 0 k"), all.npos) << all;
  }
}

class Traces : public testing::TestWithParam<bool> {};

// One large document has a trace of the marked content in as many places as possible. Each text
// that must go contains SECRET and a letter of its own, and each that must stay contains KEPT, so
// that a failure shows which place was missed.
TEST_P(Traces, AreGoneFromTheFile) {
  bool const hasParentTree = GetParam();
  // The content has marked content with replacement texts, the form Own, letters of two fonts
  // inside and outside the mark, a pattern, a comment, and an operator that readers skip between
  // BX and EX. MCID 1 covers text under the mark, MCID 2 a shape beside it.
  std::string const content =
      "/Span /M BDC /Own Do EMC /Span <</ActualText(SECRET I)/MCID 1>> BDC BT /G 10 Tf 20 26 Td (AB) Tj /T 10 Tf (A) "
      "Tj 60 0 Td (B) Tj "
      "ET EMC "
      "/Span <</ActualText(SECRET S)>> BDC EMC /Span <</ActualText(KEPT K)>> BDC EMC "
      "/Span <</ActualText(KEPT I)/MCID 2>> BDC 0 0 9 9 re f EMC /C cs /P scn 0 0 100 100 re f "
      "BT /F 10 Tf 20 70 Td (KEPT) Tj ET /Shared Do /E gs % SECRET %\nBX (SECRET B) unknown EX";
  // From object 20 on: 20 to 23 are the tags, 24 to 28 annotations and fields, 29 the XFA form, 30
  // the metadata, 31 an answer to the mark itself, 32 and 33 a signature, 34 a template, 35 and 36
  // a field with an outdated look, 37 and 38 a film, 39 to 42 the buttons, and 43 and 44 fields
  // without a place on a page.
  std::vector<std::string> more = {
      // From object 20 on: the structure tree, the annotations, and what tells of the page elsewhere.
      "<</Type/StructTreeRoot/K 21 0 R/IDTree<</Names[(SECRET K)22 0 R]>>/ParentTree<</Nums[0[22 0 R 22 0 R 23 0 "
      "R]1[22 0 R]2 22 0 R]>>>>",
      "<</Type/StructElem/S/Sect/P 20 0 R/K[22 0 R 23 0 R<</S/Figure/Pg 3 0 R/Alt(SECRET G)/A<</BBox[30 20 40 30]>>>>"
      "<</S/Figure/Pg 3 0 R/Alt(KEPT G)/A[<</BBox[80 80 90 90]>>0]>>]/Alt(SECRET S)>>",
      "<</Type/StructElem/S/P/P 21 0 R/Pg 3 0 R/K[0 1<</Type/MCR/Stm 13 0 R/MCID 0>><</Type/OBJR/Obj 24 0 "
      "R>>]/ActualText(SECRET P)/Phoneme(SECRET N)"
      "/ID(SECRET K)/A[<</O/Layout/BBox[20 26 27 33]>><</O/Table/Summary(SECRET A)/RowSpan "
      "7>>0<</O/UserProperties/P[<</N(SECRET N)>>]>>0]>>",
      "<</Type/StructElem/S/P/P 21 0 R/Pg 3 0 R/K 2/ActualText(KEPT P)>>",
      "<</Type/Annot/Subtype/FreeText/Rect[30 30 70 60]/Contents(SECRET F)/Popup 25 0 R/StructParent 2>>",
      "<</Type/Annot/Subtype/Popup/Rect[80 80 90 90]/Parent 24 0 R/Contents(SECRET U)>>",
      "<</Type/Annot/Subtype/Text/Rect[80 80 90 90]/IRT 24 0 R/Contents(SECRET R)>>",
      "<</Type/Annot/Subtype/Widget/FT/Tx/T(SECRET T)/V(SECRET V)/Rect[20 20 50 40]>>",
      "<</Type/Annot/Subtype/Widget/FT/Tx/T(KEPT T)/V(KEPT V)/Rect[20 60 50 70]>>",
      Stream("SECRET XFA"),
      Stream(
          "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\"><rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">"
          "<rdf:Description xmlns:xmp=\"http://ns.adobe.com/xap/1.0/\" xmlns:dc=\"http://purl.org/dc/elements/1.1/\">"
          "<xmp:Thumbnails><rdf:Alt><rdf:li>SECRET X</rdf:li></rdf:Alt></xmp:Thumbnails><dc:format>KEPT X</dc:format>"
          "</rdf:Description></rdf:RDF></x:xmpmeta>",
          "/Type/Metadata/Subtype/XML"),
      "<</Type/Annot/Subtype/Text/Rect[80 80 90 90]/IRT 5 0 R/Contents(SECRET O)>>",
      "<</Type/Annot/Subtype/Widget/FT/Sig/T(SECRET G)/V 33 0 R/Rect[20 20 50 40]>>",
      "<</Type/Sig/Name(SECRET D)>>",
      "<</Type/Template/Contents 6 0 R/Resources 8 0 R/MediaBox[0 0 100 100]>>",
      // A field that shows something else by now.
      "<</Type/Annot/Subtype/Widget/FT/Tx/T(KEPT S)/V(KEPT W)/DV(SECRET W)/DA(/Helv 9 Tf)/Rect[20 80 50 90]/AP<</N 36 "
      "0 R>>>>",
      Stream("(SECRET Y) Tj", "/Subtype/Form/BBox[0 0 30 10]"),
      // A film that the catalog names, too.
      "<</Type/Annot/Subtype/Screen/Rect[20 20 50 40]/A<</S/Rendition/R 38 0 R/AN 37 0 R>>>>",
      "<</S/MR/N(SECRET Z)>>",
      // Two buttons, of which the one that goes was chosen.
      "<</FT/Btn/Ff 32768/T(KEPT Q)/V/SECRETQ/DV/KEPTQ/Opt[(SECRET Q)(KEPT U)]/Kids[40 0 R 41 0 R]>>",
      "<</Type/Annot/Subtype/Widget/Parent 39 0 R/Rect[20 20 30 30]/AP<</N<</SECRETQ 42 0 R>>>>>>",
      "<</Type/Annot/Subtype/Widget/Parent 39 0 R/Rect[80 20 90 30]/AP<</N<</KEPTQ 42 0 R>>>>>>",
      Stream("", "/Subtype/Form/BBox[0 0 10 10]"),
      // Fields that no page shows.
      "<</FT/Tx/T(KEPT F)/V(SECRET V)>>",
      "<</FT/Tx/T(KEPT L)/V(KEPT L)>>",
  };
  // This setting holds for the whole process, so it is made before the document is opened and
  // taken back after it was saved. Left on, it would change what later tests can open.
  KXExtras::SetAcceptXFA(1);
  // Not all programs write the way from content to its tags.
  if (!hasParentTree) more[0] = "<</Type/StructTreeRoot/K 21 0 R>>";
  // The annotation 24 is listed twice on purpose of the test: both entries have to go. The mark is
  // listed in the middle, among annotations that stay and others that go, so removing entries must
  // not skip the one that follows.
  TestDocument const document(Marked(content, more, kMark,
                                     "/StructTreeRoot 20 0 R/Metadata 30 0 R/AcroForm<</NeedAppearances true/Fields[27 "
                                     "0 R 28 0 R 32 0 R 35 0 R 39 0 R 43 0 R 44 0 R]/XFA 29 0 R>>/Perms<</DocMDP 33 0 "
                                     "R>>/Names<</Templates<</Names[(T)34 0 R]>>/Renditions<</Names[(SECRET Z)38 0 "
                                     "R]>>>>",
                                     "/Annots[24 0 R 24 0 R 25 0 R 26 0 R 27 0 R 28 0 R 5 0 R 31 0 R 32 0 R 35 0 "
                                     "R 37 0 R 40 0 R 41 0 R]/PieceInfo<</A(SECRET A)>>/Thumb 29 0 R"
                                     "/EditorsCopy(SECRET E)"));
  ThrowErrors const throws;
  // The handle is taken before the redaction. Afterwards it must lead to null, so that a caller
  // who has kept it cannot read the old content through it.
  QorObj const oldContent = document.Object(6);
  RARuziv::ApplyRedactions(document, nullptr);
  EXPECT_TRUE(IsNull(oldContent));  // for those who still have it
  std::string const all = Saved(document);
  KXExtras::SetAcceptXFA(0);
  // The other page goes on drawing its form.
  size_t const shared = all.find("(SECRET)");
  EXPECT_NE(shared, std::string::npos);
  // The one text that may remain is "(SECRET)" of the form that the second page draws. Its word
  // begins one character behind the bracket, so any other place is a trace, and the message shows
  // the 20 characters from there.
  for (size_t place = 0; (place = all.find("SECRET", place)) != std::string::npos; place++) {
    EXPECT_EQ(place, shared + 1) << all.substr(place, 20);
  }
  // These stand beside what has gone: the text of the pattern beyond the mark, a glyph that is
  // still drawn, tags and fields elsewhere, and an entry that tells of the table and not of its
  // content.
  for (char const* kept : {"KEPTP", "KEPTY", "KEPT I", "KEPT G", "KEPT P", "KEPT T", "KEPT V", "KEPT W", "KEPT X",
                           "RowSpan", "/DV/KEPTQ", "KEPT U", "/V(KEPT L)", "KEPT K"}) {
    EXPECT_NE(all.find(kept), std::string::npos) << kept;
  }
  // Besides the texts, no mark, no reference from a tag to a removed annotation and no box with
  // the place of the removed text may be left.
  for (char const* gone : {"/Redact", "/OBJR", "[20 26 27 33]"}) EXPECT_EQ(all.find(gone), std::string::npos) << gone;
}

// The parameter says whether the tree of tags has a way from content back to its tags. Without it
// the tags have to be found by going through the tree.
INSTANTIATE_TEST_SUITE_P(Redaction, Traces, testing::Bool());

// What only redacted content used, what is said about its place, and what nobody sees. The word is ZEBRA.
TEST(Redaction, LeavesNoNamesOfWhatIsGone) {
  // A font whose tables have been changed for Hindi. The case about a glyph with the text of its
  // whole line embeds its bytes as the font program.
  ChangedFont hindi("LiberationSerif-Regular.ttf");
  hindi.SetHindi();
  // "ZEBRA" has five letters of 5 points each, so it covers 20 to 45 and lies in the mark. "SEEN"
  // stands at 70, above it.
  std::string const text = "BT /F 10 Tf 20 26 Td (ZEBRA) Tj ET ", rest = "BT /F 10 Tf 20 70 Td (SEEN) Tj ET ";
  std::string const ink = "/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>";
  // The bytes of the scan are read whole and serve for two pictures, one under the mark and one
  // beside it, which share a stream of common shapes.
  std::ifstream file(TEST_DATA "/jbig2/pixels-0.jb2", std::ios::binary);
  std::string const scan{std::istreambuf_iterator<char>(file), {}};
  // The script has the word once in capital letters, as a text, and once in small ones as the name
  // of a variable. The expected form replaces the text and leaves the name, since a script has to
  // go on working.
  std::string const script = "<</S/JavaScript/JS(var zebra = 'ZEBRA', total = 'SEEN';)>>";
  std::string const shorn = "(var zebra = 'redacted1', total = 'SEEN';)";
  // A word that is gone is replaced by "redacted" and a number where something must stay in its
  // place, such as a name to which links lead. The numbers skip those the document has: where
  // "an-redacted1" exists, "the-ZEBRA" becomes "the-redacted2" in the list of places and in each
  // link. "the-zebra", another place, gets 3. Names of tags and classes become Style1 and so on,
  // and IDs become id1.
  struct {
    std::string content;
    std::vector<std::string> objects;  // from number 20 on
    std::string catalog, page;
    std::vector<std::string> kept;
  } const kCases[] = {
      // Tags, with their types, classes and IDs.
      {"/ZEBRA1 BMC " + text + "EMC /ZEBRA2 <</MCID 0>> BDC " + text + "EMC /Own <</MCID 1>> BDC " + rest + "EMC",
       {"<</Type/StructTreeRoot/K[21 0 R 22 0 R 23 0 R]/RoleMap<</ZEBRA2/myZebra/myZebra/TH/Own/P>>"
        "/ClassMap<</ZEBRA3<</O/Layout/TextAlign/Center>>/Common<</O/Layout>>>>"
        "/IDTree<</Names[(ZEBRA4)21 0 R(ZEBRA4)24 0 R]>>>>",
        "<</Type/StructElem/S/ZEBRA2/C[/ZEBRA3 0/Common]/ID(ZEBRA4)/P 20 0 R/Pg 3 0 R/K 0>>",
        "<</Type/StructElem/S/Own/C/Common/P 20 0 R/Pg 3 0 R/K 1>>",
        "<</Type/StructElem/S/TD/P 20 0 R/A<</O/Table/Headers[(ZEBRA4)]>>>>",
        "<</Type/StructElem/S/TH/ID(ZEBRA4)/P 20 0 R/Pg 3 0 R/K 0>>"},  // nowhere in the tree
       "/StructTreeRoot 20 0 R",
       "",
       {"/Span BMC", "/TH <</MCID 0>> BDC", "/Own <</MCID 1>> BDC", "/Own/P/Style1/Style2/Style2/TH", "/S/Style1",
        "/Style1<</O/Layout/TextAlign/Center>>", "/C[/Style1 0/Common]", "/ID(id1)", "/Headers[(id1)]"}},
      // Inks, also in resources that others share.
      {"/A cs 1 scn " + text + "/B cs 1 scn " + text + "/C cs 1 scn " + rest,
       {"<</Font<</F 9 0 R>>/ColorSpace<</A[/Separation/ZEBRA" + ink + "]/B[/DeviceN[/ZEBRA]" + ink +
            "<</Colorants<</ZEBRA[/Separation/ZEBRA" + ink + "]>>>>]/C[/Separation/SEENINK" + ink + "]>>>>",
        "<</Type/Annot/Subtype/Square/Rect[60 60 90 90]/AP<</N 22 0 R>>>>",
        Stream("/C cs 1 scn 0 0 9 9 re f", "/Subtype/Form/BBox[0 0 9 9]/Resources 20 0 R")},
       "",
       "/Resources 20 0 R/Annots[5 0 R 21 0 R]",
       {"/Separation/SEENINK"}},
      // Colors of a picture's left half.
      {"30 0 0 20 35 20 cm /Pic Do",
       {Stream("\1\2",
               "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace[/Indexed/DeviceRGB 2(ZEBRA!SEE)]")},
       "",
       "/Resources<</XObject<</Pic 20 0 R>>>>",
       {"\xFF\xFF\xFFSEE)"}},
      // Shapes that scans share, with a remark among them.
      {"30 0 0 20 20 20 cm /Gone Do Q 10 0 0 10 60 60 cm /Pic Do",
       {Stream(scan,
               "/Subtype/Image/Width 63/Height 56/BitsPerComponent 1/ColorSpace/DeviceGray/Filter/JBIG2Decode"
               "/DecodeParms<</JBIG2Globals 22 0 R>>"),
        Stream(scan,
               "/Subtype/Image/Width 63/Height 56/BitsPerComponent 1/ColorSpace/DeviceGray/Filter/JBIG2Decode"
               "/DecodeParms 23 0 R"),
        Stream(std::string("\0\0\0\x9\x3E\0\0\0\0\0\x9\x20\0\0\0ZEBRA", 20)), "<</JBIG2Globals 22 0 R>>"},
       "",
       "/Resources<</XObject<</Gone 20 0 R/Pic 21 0 R>>>>",
       {"/Width 63"}},
      // Parts of the page, and its metadata.
      {text,
       {"<</Type/Thread/F 21 0 R/I<</Title(About ZEBRA)>>>>",
        "<</Type/Bead/T 20 0 R/N 21 0 R/V 21 0 R/P 3 0 R/R[0 0 60 60]>>",
        Stream("ZEBRA", "/Type/Metadata/Subtype/XML")},
       "/Threads[20 0 R]",
       "/B[21 0 R]/Metadata 22 0 R/VP[<</BBox[0 0 60 60]/Name(ZEBRA)/PtData<</Names[/ZEBRA]>>/Measure<</R(1 ft)>>>>"
       "<</BBox[60 60 90 90]/Name(SEEN)>>]",
       {"/Title(About redacted1)", "/R(1 ft)", "/Name(SEEN)"}},
      // What no viewer lists of layers.
      {text,
       {"<</Type/OCG/Name(Listed ZEBRA)/Usage<</CreatorInfo<</Creator(ZEBRA)/Subtype/Artwork>>>>>>",
        "<</Type/OCG/Name(ZEBRA)>>"},
       "/OCProperties<</OCGs[20 0 R 21 0 R]/D<</Order[[20 0 R]]>>>>",
       "",
       {"(Listed ZEBRA)", "/Creator(redacted1)", "/Name(redacted1)"}},
      // Scripts, but for words that are still seen.
      {"BT /F 5 Tf 20 26 Td (ZEBRA SEEN) Tj ET " + rest,
       {"<</Type/Annot/Subtype/Widget/FT/Tx/T(total)/Rect[60 60 90 90]/AA<</K" + script + "/C 21 0 R>>>>",
        "<</S/Hide/T(total)/Next[<</S/JavaScript/JS 22 0 R>>]>>", Stream("beep('ZEBRA', 'í')")},
       "/AcroForm<</Fields[20 0 R]>>/Names<</JavaScript<</Names[(a)" + script + "]>>>>",
       "/Annots[5 0 R 20 0 R]/AA<</O" + script + ">>",
       {"/AA<</O<</S/JavaScript/JS" + shorn, "/K<</S/JavaScript/JS" + shorn, "(a)<</S/JavaScript/JS" + shorn,
        "beep('redacted1', 'í')"}},
      // Links go on leading there, also to places whose names differ in capital letters alone.
      {text,
       {"<</Type/Annot/Subtype/Link/Rect[60 60 90 90]/Dest(the-ZEBRA)/Contents(Go to ZEBRA)>>",
        "<</Type/Annot/Subtype/Link/Rect[60 60 90 90]/A<</S/GoTo/D/ZEBRA>>>>",
        "<</Title(SEEN)/A<</S/GoTo/D(the-ZEBRA)>>>>",
        "<</Type/Annot/Subtype/Link/Rect[60 60 90 90]/Dest(lost-ZEBRA)>>"},
       "/Outlines<</First 22 0 R/Last 22 0 R>>/Dests<</ZEBRA[3 0 R/Fit]>>"
       "/Names<</Dests<</Limits[(an-ZEBRA)(the-ZEBRA)]/Names[(an-redacted1)[4 0 R/Fit](an-ZEBRA)[3 0 R/Fit](other)[4 0 "
       "R/Fit](the-ZEBRA)[3 0 "
       "R/Fit](the-zebra)[4 0 R/Fit]]>>>>",
       "/Annots[5 0 R 20 0 R 21 0 R 23 0 R]",
       {"/Dest(lost-redacted2)", "/Dests<</redacted2[", "(the-redacted2)[", "(the-redacted3)[", "/Dest(the-redacted2)",
        "/D/redacted2", "/D(the-redacted2)", "(other)", "(an-redacted1)[", "(an-redacted2)["}},
      // What buttons and lists send in place of what they show, but for what tells nothing.
      {"BT /F 5 Tf 20 26 Td (ZEBRA Yes) Tj ET",
       {"<</FT/Btn/T(a)/V/ZEBRA/Kids[21 0 R 22 0 R]>>",
        "<</Type/Annot/Subtype/Widget/Parent 20 0 R/Rect[60 60 70 70]/AS/ZEBRA/AP<</N<</ZEBRA 26 0 R/Off 26 0 R>>>>>>",
        "<</Type/Annot/Subtype/Widget/Parent 20 0 R/Rect[70 60 80 70]/AS/Off/AP<</N<</redacted1 26 0 R/Yes 26 0 "
        "R>>>>>>",
        "<</FT/Btn/T(b)/V/0/Opt[(ZEBRA)(SEEN)]>>",
        "<</Type/Annot/Subtype/Widget/Rect[60 70 70 80]/FT/Ch/T(c)/V(ZEBRA)/Opt[[(ZEBRA)(SEEN)][(SEEN)(ZEBRO)]]>>",
        "<</S/JavaScript/JS(if \\(v == 'ZEBRA' || v == 'Yes'\\) w\\(\\);)>>",
        Stream("", "/Subtype/Form/BBox[0 0 9 9]")},
       "/AcroForm<</Fields[20 0 R 23 0 R 24 0 R]>>/OpenAction 25 0 R",
       "/Annots[5 0 R 21 0 R 22 0 R 24 0 R]",
       {"/V/redacted2", "/AS/redacted2", " R/redacted2 ", "<</redacted1 ", "/Opt[(redacted2)(SEEN)]", "/V(redacted2)",
        "[(redacted2)(SEEN)]", "v == 'redacted2' || v == 'Yes'"}},
      // Tags that nothing is marked as, or that only lists of tags lead to, with what classes and vocabularies say.
      {"/ZEBRA <</MCID 0>> BDC " + text + "EMC",
       {"<</Type/StructTreeRoot/K[21 0 R 22 0 R 26 0 R]/IDTree<</Names[(a)23 0 R]>>/Namespaces[24 0 R]"
        "/PronunciationLexicon[<</F(ZEBRA)/EF<</F 25 0 R>>>>]/EditorsCopy(ZEBRA)"
        "/ClassMap<</x<</O/Table/Summary(on ZEBRA)>>/y<</O/Table/Summary(SEEN, not ZEBRA)>>>>>>",
        "<</Type/StructElem/S/ZEBRA/NS 24 0 R/C/x/P 20 0 R/Pg 3 0 R/K 0>>",
        "<</Type/StructElem/S/P/P 20 0 R/ActualText(ZEBRA)>>", "<</Type/StructElem/S/P/P 20 0 R/Alt(ZEBRA)>>",
        "<</NS(own)/RoleMapNS<</ZEBRA/Span>>>>", Stream("<grapheme>ZEBRA</grapheme><grapheme>SEEN</grapheme>"),
        "<</S/P/Pg 4 0 R/K 0/T(Before ZEBRA)/A[<</O/Table/Headers"
        "[(SEEN)]>><</O/UserProperties/P[<</N(SEEN)/V(ZEBRA)>>]>><</O/XML-1.00/label(Like ZEBRA)>>]>>"},
       "/StructTreeRoot 20 0 R",
       "",
       {"/Style1/Span", "/S/Style1", "(SEEN, not redacted", "<grapheme>SEEN<", "(Before redacted1)", "Headers[(SEEN)]",
        "(Like redacted1)"}},
      // Some programs let the tag mark nothing, and write the text beside that.
      {"/P <</MCID 0>> BDC EMC /P <</MCID 1>> BDC EMC " + text,
       {"<</Type/StructTreeRoot/K[21 0 R 22 0 R]>>",
        "<</Type/StructElem/S/Span/P 20 0 R/Pg 3 0 R/K 0/ActualText(ZEBRA)>>",
        "<</Type/StructElem/S/Span/P 20 0 R/Pg 3 0 R/K 1/ActualText(SEEN)>>"},
       "/StructTreeRoot 20 0 R",
       "",
       {"(SEEN)"}},
      // Fields and notes that nobody sees.
      {text,
       {"<</Type/Annot/Subtype/Widget/F 2/FT/Tx/T(SEEN)/V(ZEBRA)/Rect[60 60 90 90]/AP<</N 22 0 R>>>>",
        "<</Type/Annot/Subtype/FreeText/F 32/Contents(ZEBRA)/RC(<p>ZEBRA</p>)/Rect[60 60 90 90]/AP<</N 22 0 R>>>>",
        Stream("(ZEBRA) Tj", "/Subtype/Form/BBox[0 0 9 9]"),
        "<</Type/Annot/Subtype/Text/F 36/Contents(SEEN ON PAPER)/Rect[60 60 90 90]>>",
        "<</FT/Sig/T(a)/SV<</Reasons[(For ZEBRA)]>>>>",
        "<</Type/Annot/Subtype/Stamp/F 2/Rect[60 60 90 90]/AP<</N 26 0 R>>>>",
        Stream(text, "/Subtype/Form/BBox[0 0 99 99]/Resources 8 0 R"),
        "<</Type/Annot/Subtype/Widget/FT/Tx/T(b)/V(ZEBRA)/DV(ZEBRA)/Rect[60 60 90 90]/AP<</N 28 0 R>>>>",
        Stream("/Tx BMC EMC", "/Subtype/Form/BBox[0 0 9 9]")},
       "/AcroForm<</Fields[20 0 R 24 0 R 27 0 R]/EditorsCopy(ZEBRA)>>",
       "/Annots[5 0 R 20 0 R 21 0 R 23 0 R 25 0 R 27 0 R]",
       {"/T(SEEN)", "(SEEN ON PAPER)", "(For redacted1)", "/T(b)"}},
      // Looks that went from under the mark, and were listed elsewhere.
      {"",
       {"<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/Rect[20 20 50 40]/AP<</N 21 0 R>>>>",
        Stream("/A Do", "/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</A 22 0 R>>>>"),
        Stream("(ZEBRA) Tj", "/Subtype/Form/BBox[0 0 9 9]"),
        "<</Type/Annot/Subtype/Widget/FT/Btn/T(b)/Rect[60 60 90 90]/MK<</I 22 0 R/RI 24 0 R>>/AP<</N 24 0 R>>>>",
        Stream("(SEEN) Tj", "/Subtype/Form/BBox[0 0 9 9]")},
       "/AcroForm<</Fields[20 0 R 23 0 R]/DR<</XObject<</A 22 0 R/B 24 0 R>>>>>>",
       "/Annots[5 0 R 20 0 R 23 0 R]",
       {"/MK<</RI", "(SEEN)"}},
      {"",
       {"<</Type/Annot/Subtype/Stamp/Rect[20 20 50 40]/AP<</N 21 0 R>>>>",
        Stream("BT /F 9 Tf 2 6 Td (ZEBRA) Tj ET", "/Subtype/Form/BBox[0 0 30 20]/Resources<</Font<</F 9 0 R>>>>")},
       "/OpenAction<</S/JavaScript/JS(x = 'ZEBRA')>>",
       "/Annots[5 0 R 20 0 R]",
       {"x = 'redacted1'"}},
      // Words in two lines, or drawn from their ends, and what pictures say that stay.
      {"BT /F 5 Tf 24 33 Td (ZE-) Tj 0 -8 Td (bra) Tj ET " + rest,
       {"<</Type/StructTreeRoot/K[<</S/Figure/Pg 4 0 R/K 0/Alt(SEEN with ZEBRAS)>>]>>",
        "<</Type/Annot/Subtype/Link/Rect[60 60 90 90]/Dest(cite.ZEBRA2020)>>",
        "<</Type/Annot/Subtype/Link/Rect[60 60 90 90]/Dest(%C3%9C-ZEBRA%20%EF%BC%BAebra)>>"},
       "/StructTreeRoot 20 0 R",
       "/Annots[5 0 R 21 0 R 22 0 R]",
       {"/Alt(SEEN with redacted1)", "(cite.redacted2)", "(%C3%9C-redacted3%redacted4)"}},
      {"BT /F 5 Tf 35 26 Td (A) Tj -3 0 Td (R) Tj -3 0 Td (B) Tj -3 0 Td (E) Tj -3 0 Td (Z) Tj ET "
       "/Span /P BDC 0 0 9 9 re f EMC",
       {"<</S/JavaScript/JS(x = 'ZEBRA')>>", "<</Alt(Map of ZEBRA)>>"},
       "/OpenAction 20 0 R",
       "/Resources<</Font<</F 9 0 R>>/Properties<</P 21 0 R>>>>",
       {"x = 'redacted1'", "(Map of redacted1)"}},
      // A letter that has the text of its whole line, and stays elsewhere, as do an icon and a letter of a formula.
      {"BT /L 10 Tf 20 26 Td (AB) Tj 0 44 Td (BCKL) Tj ET",
       {"<</Type/Font/Subtype/Type1/BaseFont/Own/FirstChar 65/Widths[500 500 0 0 0 0 0 0 0 0 500 500]/ToUnicode 21 0 "
        "R>>",
        Stream("1 begincodespacerange <00> <FF> endcodespacerange 5 beginbfchar <41> <> <42> <05D0002005D105D205D3> "
               "<43> <D83DDCDE005A0045004200520041> <4B> <004B> <4C> <D835DC61D835DC61> endbfchar")},
       "",
       "/Resources<</Font<</L 20 0 R>>>>",
       {"><0042>", "><D83DDCDE>", "><004B>", "><D835DC61D835DC61>"}},
      // A sign that has the text behind it, too, though the letters there have their own.
      {"BT /L 10 Tf 20 26 Td (AB) Tj 0 44 Td (BK) Tj ET",
       {"<</Type/Font/Subtype/Type1/BaseFont/Own/FirstChar 65/Widths[500 500 0 0 0 0 0 0 0 0 500]/ToUnicode 21 0 R>>",
        Stream("1 begincodespacerange <00> <FF> endcodespacerange 3 beginbfchar <41> <005A> "
               "<42> <003A005A0045004200520041> <4B> <004B> endbfchar")},
       "",
       "/Resources<</Font<</L 20 0 R>>>>",
       {"><003A>", "><004B>"}},
      // A glyph of Hindi to which the map gives the text of its whole line, as other readers take it.
      {"BT /L 10 Tf 20 26 Td <0030> Tj 0 44 Td <0046003400330032003100300047> Tj ET",
       {"<</Type/Font/Subtype/Type0/BaseFont/Own/Encoding/Identity-H/DescendantFonts[22 0 R]/ToUnicode 21 0 R>>",
        Stream("1 begincodespacerange <0000> <FFFF> endcodespacerange 7 beginbfchar <0030> <005A> <0031> <0045> "
               "<0032> <0042> <0033> <0052> <0034> <0041> <0047> <0935094D> <0046> <005A0045004200520041> endbfchar"),
        "<</Type/Font/Subtype/CIDFontType2/BaseFont/Own/DW 600/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)"
        "/Supplement 0>>/FontDescriptor<</Type/FontDescriptor/FontName/Own/Flags 4/FontFile2 23 0 R>>>>",
        Stream(hindi.bytes)},
       "",
       "/Resources<</Font<</L 20 0 R>>>>",
       {"><0930094D>", "><0935094D>"}},
      // Letters with line ends behind them, and others that say nothing, beside one with the text of its line.
      {"BT /L 10 Tf 20 26 Td (AD) Tj 0 44 Td (BCD) Tj ET",
       {"<</Type/Font/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 65/Widths[500 500 500 "
        "500]"
        "/Encoding<</Differences[65/a/b/c/d]>>/CharProcs<</a 22 0 R/b 22 0 R/c 23 0 R/d 24 0 R>>/ToUnicode 21 0 R>>",
        Stream("1 begincodespacerange <00> <FF> endcodespacerange 4 beginbfchar <41> <0041> <42> <0073000A000A000A> "
               "<43> <> <44> <005A0045004200520041> endbfchar"),
        Stream("500 0 d0 0 0 300 500 re f"), Stream("500 0 d0 0 0 300 400 re f"), Stream("500 0 d0 0 0 300 300 re f")},
       "",
       "/Resources<</Font<</L 20 0 R>>>>",
       {"><0073000A000A000A>", "<21><>\n<22><>"}},
      // Files that tell of the page, or of a tag; but not those of other tags, even where a link leads to these.
      {"/P <</MCID 0>> BDC " + text + "EMC",
       {"<</Type/StructTreeRoot/K[21 0 R 22 0 R]>>",
        "<</Type/StructElem/S/Formula/P 20 0 R/Pg 3 0 R/K 0/AF[23 0 R 24 0 R]>>",
        "<</Type/StructElem/S/P/P 20 0 R/Pg 4 0 R/K 0/AF 24 0 R>>", "<</F(ZEBRA)>>", "<</F(SEEN 1)>>",
        "<</F(ZEBRA)/EF<</F 28 0 R>>>>", "<</F(SEEN 2)>>",
        "<</Type/Annot/Subtype/Link/Rect[20 20 30 30]/A<</S/GoTo/D[4 0 R/Fit]/SD[22 0 R/Fit]>>>>", Stream("ZEBRA")},
       "/StructTreeRoot 20 0 R/AF[26 0 R]/Names<</EmbeddedFiles<</Names[(1)23 0 R(2)24 0 R(3)<</F(ZEBRA)/EF<</F 28 0 "
       "R>>>>(4)26 0 R]>>>>",
       "/AF 25 0 R/Annots[5 0 R 27 0 R]",
       {"/F(SEEN 1)", "/F(SEEN 2)", "/Names[(2)"}},
      // Older pages, to which something still leads.
      {text,
       {"<</Type/Page/MediaBox[0 0 9 9]/Contents 21 0 R/Annots[22 0 R]>>", Stream("(ZEBRA) Tj"),
        "<</Type/Annot/Subtype/Text/Rect[0 0 9 9]/Contents(ZEBRA)>>", "<</Title(SEEN)/Dest[20 0 R/Fit]>>",
        "<</Type/StructTreeRoot/K<</Type/StructElem/S/P/Pg 20 0 R/ActualText(ZEBRA)/K[0<</Type/OBJR/Obj 22 0 R>>]>>>>"},
       "/Outlines<</First 23 0 R/Last 23 0 R>>/Dests<</a[20 0 R/Fit]>>/StructTreeRoot 24 0 R",
       "",
       {"/Title(SEEN)"}},
      // The same by longer ways: another tree, articles, comments, actions, and fields that the document's form does
      // not
      // have.
      {text,
       {"<</Type/Page/Parent 28 0 R/MediaBox[0 0 9 9]/Contents 21 0 R/Annots[23 0 R 27 0 R]>>", Stream("(ZEBRA) Tj"),
        "<</Type/Annot/Subtype/Widget/Rect[60 60 90 90]/Parent 25 0 R/T(SEEN)>>",
        "<</Type/Annot/Subtype/Widget/Rect[0 0 9 9]/Parent 25 0 R/P 20 0 R/T(b)/V(ZEBRA)>>",
        "<</Type/Annot/Subtype/Text/Rect[60 60 90 90]/Contents(SEEN 2)/IRT 27 0 R/Popup<</Subtype/Popup/P 20 0 R>>>>",
        "<</T(SEEN 3)/Kids[22 0 R 23 0 R 26 0 R]>>", "<</T(c)/FT/Tx/V(ZEBRA)/Parent 25 0 R>>",
        "<</Type/Annot/Subtype/Text/Rect[0 0 9 9]/P 20 0 R/Contents(ZEBRA)>>",
        "<</Type/Pages/Kids[20 0 R]/Count 1/Resources<</XObject<</X 21 0 R>>>>>>",
        "<</Subtype/Link/Rect[60 60 90 90]/Dest[28 0 R/Fit]/A<</S/Hide/T[23 0 R]/Next<</S/Rendition/AN 27 0 R>>>>>>",
        "<</F 31 0 R>>", "<</T 30 0 R/P 3 0 R/N 32 0 R/V 32 0 R/R[60 60 90 90]>>",
        "<</T 30 0 R/P 20 0 R/N 31 0 R/V 31 0 R/R[0 0 9 9]>>"},
       "/Threads[30 0 R]",
       "/Annots[5 0 R 22 0 R 24 0 R 29 0 R]",
       {"/T(SEEN)", "(SEEN 2)", "(SEEN 3)", "/S/Hide"}},
      // Places of a field that no page has.
      {text,
       {"<</FT/Tx/T(SEEN)/V(SEEN 2)/Kids[21 0 R 22 0 R]>>",
        "<</Type/Annot/Subtype/Widget/Rect[60 60 90 90]/Parent 20 0 R/AP<</N 23 0 R>>>>",
        "<</Type/Annot/Subtype/Widget/Rect[60 60 90 90]/Parent 20 0 R/AP<</N 24 0 R>>>>",
        Stream("(SEEN 3) Tj", "/Subtype/Form/BBox[0 0 9 9]"), Stream("(ZEBRA) Tj", "/Subtype/Form/BBox[0 0 9 9]")},
       "/AcroForm<</Fields[20 0 R]>>",
       "/Annots[5 0 R 21 0 R]",
       {"/T(SEEN)", "(SEEN 2)", "(SEEN 3)"}},
      // Forms that nothing draws, in resources that pages share.
      {text,
       {"<</Font<</F 9 0 R>>/XObject<</Old 21 0 R/New 22 0 R>>/ColorSpace<</DefaultRGB[/CalRGB<</WhitePoint[1 1 "
        "1]>>]>>>>",
        Stream("(ZEBRA) Tj", "/Subtype/Form/BBox[0 0 9 9]"), Stream("(SEEN) Tj", "/Subtype/Form/BBox[0 0 9 9]"),
        "<</Type/Annot/Subtype/Square/Rect[60 60 90 90]/AP<</N 24 0 R>>>>",
        Stream("/New Do", "/Subtype/Form/BBox[0 0 9 9]/Resources 20 0 R")},
       "",
       "/Resources 20 0 R/Annots[5 0 R 23 0 R]",
       {"(SEEN)", "/DefaultRGB"}},
      // Other objects that resources name by mistake.
      {"/A gs /B gs /C gs " + text,
       {"<</Subtype/Link/Rect[60 60 90 90]/A<</S/URI/URI(SEEN 1)>>>>", "<</K 22 0 R>>",
        "<</S/P/Alt(SEEN 2)/Pg 4 0 R/K 0>>", "<</Title(SEEN 3)>>"},
       "/StructTreeRoot 21 0 R/Outlines<</First 23 0 R/Last 23 0 R>>/ViewerPreferences<</EditorsCopy(ZEBRA)>>",
       "/Resources<</Font<</F 9 0 R>>/ExtGState<</A 4 0 R/B 20 0 R/C 21 0 R/D 23 0 R>>>>/Annots[5 0 R 20 0 R]",
       {"(SEEN 1)", "(SEEN 2)", "(SEEN 3)", "(SECRET)"}},
      // Files in whose place a form stands, links that go on elsewhere, and what drawing programs keep for themselves.
      {"/X Do",
       {"<</Font<</F 9 0 R>>/XObject<</X 21 0 R>>>>",
        Stream(text, "/Subtype/Form/BBox[0 0 99 99]/Resources 20 0 R/Ref<</F 22 0 R/Page 0>>"),
        "<</Type/Filespec/F(ZEBRA)>>", "<</Type/Annot/Subtype/Link/Rect[20 20 50 40]/A<</S/URI/URI(mailto:ZEBRA@a)>>>>",
        "<</Type/Annot/Subtype/Link/Rect[60 60 90 90]/A<</S/URI/URI(mailto:ZEBRA@a)>>>>",
        "<</Type/Annot/Subtype/Link/Rect[60 60 90 90]/A<</S/URI/URI(SEEN 1)>>/AP<</N 26 0 R>>>>",
        Stream("0 0 9 9 re f", "/Subtype/Form/BBox[0 0 9 9]/PieceInfo<</Own<</Private(ZEBRA)>>>>")},
       "/Names<</EmbeddedFiles<</Names[(1)22 0 R]>>>>",
       "/Resources 20 0 R/Annots[5 0 R 23 0 R 24 0 R 25 0 R]",
       {"(SEEN 1)"}},
      // Some programs write heads and feet of all pages as watermarks as large as these.
      {"",
       {"<</Type/Annot/Subtype/Watermark/Rect[0 0 100 100]/Contents(ZEBRA)/AP<</N 21 0 R>>>>",
        Stream("BT /F 10 Tf 20 26 Td (ZEBRA) Tj 0 44 Td (SEEN) Tj ET",
               "/Subtype/Form/BBox[0 0 100 100]/Resources<</Font<</F 9 0 R>>>>")},
       "",
       "/Annots[5 0 R 20 0 R]",
       {"(SEEN)"}},
      // Files and recordings that annotations under the mark had.
      {"",
       {"<</Type/Annot/Subtype/FileAttachment/Rect[20 20 30 30]/FS 22 0 R>>",
        "<</Type/Annot/Subtype/Screen/Rect[20 20 30 30]/A<</S/Rendition/R 23 0 R>>>>", "<</Type/Filespec/F(ZEBRA)>>",
        "<</S/MR/N(ZEBRA)>>", "<</Type/Filespec/F(SEEN)>>"},
       "/AF[22 0 R 24 0 R]/Names<</EmbeddedFiles<</Names[(SEEN)24 0 R(ZEBRA)22 0 R]>>"
       "/Renditions<</Names[(ZEBRA)23 0 R]>>>>",
       "/Annots[5 0 R 20 0 R 21 0 R]",
       {"/F(SEEN)"}},
  };
  for (auto const& test : kCases) {
    SCOPED_TRACE(test.content + test.objects[0]);
    // The entries for the catalog and the page come with the case. A page that brings its own list
    // of annotations has to name the mark, 5 0 R, in it, since Marked then adds none.
    TestDocument const document(Marked(test.content, test.objects, kMark, test.catalog, test.page));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::string const all = Saved(document);
    // The word may remain in one place alone, behind "Listed ", in the name of a layer that
    // viewers show in their list. The seven characters before each find are compared with that,
    // and a wider piece is shown when they differ.
    for (size_t place = 0; (place = all.find("ZEBRA", place)) != std::string::npos; place++) {
      EXPECT_EQ(all.substr(place - 7, 7), "Listed ") << all.substr(place - 30, 60);
    }
    // The number is "ZEBRA" in UTF-16, four digits for each letter. A search for the plain word
    // would not find it in the maps from codes to text.
    EXPECT_EQ(all.find("005A0045004200520041"), std::string::npos) << "in a map to text";
    EXPECT_EQ(all.find("/Type/OBJR>>"), std::string::npos) << "a tag of nothing";
    // Each case also lists what has to be there. Without this a redaction that emptied the whole
    // document would pass.
    for (std::string const& kept : test.kept) EXPECT_NE(all.find(kept), std::string::npos) << kept;
  }
}

// Such as the halves of a scanned spread, and tiles that show different parts of themselves.
TEST(Redaction, TakesWhatPagesShareButDoNotShow) {
  // The first page shows the part from 0 to 55 and has the mark. The second shows the same things,
  // but of the text under the mark nothing, or nothing to speak of. So the shared original need
  // not be kept for the second page, and must not be.
  std::string const page = "<</Type/Page/Parent 2 0 R/Contents ";
  std::string const text = "BT /F 10 Tf 20 26 Td (SECRET) Tj 40 0 Td (SEEN) Tj ET",
                    tiles = "/Pattern cs /P scn 0 0 100 73 re f", picture = "50 0 0 20 20 20 cm /Picture Do";
  // The second page's crop box is either the right part of the sheet or all of it. With the whole
  // sheet, the content itself hides the left part, by moving the form 55 points to the left or by
  // a clip from 55 on.
  constexpr char kHalf[] = "55 0 100 100", kAll[] = "0 0 100 100";
  struct {
    std::string first, second;
    char const* seen;  // of the second page
  } const kCases[] = {
      {text, text, kHalf},
      {tiles, tiles, kHalf},
      {"/Form Do", "1 0 0 1 -55 0 cm /Form Do 0 0 9 9 re f", kAll},
      {"/Form Do", "q 55 0 45 100 re W n /Form Do Q 0 0 9 9 re f", kAll},
      {picture, "BT /F 10 Tf 60 70 Td (SEEN) Tj ET 55 0 45 100 re W n " + picture, kHalf},
  };
  for (auto const& test : kCases) {
    SCOPED_TRACE(test.second);
    // The picture is 10 samples wide and covers 20 to 70, so each sample takes 5 points: the six
    // of SECRET lie from 20 to 50, just under the mark, and the four of SEEN beside it. Object 8
    // is the pattern, 10 the form, 11 the picture, and 12 a template that repeats the first page's
    // content with one shape more.
    TestDocument const document(MakePdf(
        {"<</Type/Catalog/Pages 2 0 R/Names<</Templates<</Names[(T)12 0 R]>>>>>>",
         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources<</Font<</F 6 0 R>>/Pattern<</P 8 0 "
         "R>>/XObject<</Form 10 0 R/Picture 11 0 R>>>>>>",
         page + "5 0 R/CropBox[0 0 55 100]/Annots[7 0 R]>>", page + "9 0 R/CropBox[" + test.seen + "]>>",
         Stream(test.first), "<</Type/Font/Subtype/Type1/BaseFont/Courier>>", kMark,
         Stream(text, "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 100 50]/XStep 100/YStep 50"),
         Stream(test.second), Stream(text, "/Subtype/Form/BBox[0 0 100 100]"),
         Stream("SECRETSEEN", "/Subtype/Image/Width 10/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"),
         "<</Type/Template/Parent 2 0 R/Contents 13 0 R>>",  // of the first page, which may have less by now
         Stream(test.first + (test.first == tiles ? "" : " 0 0 9 9 re f"))}));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::string const all = Saved(document);
    // Neither the form, the pattern, the picture nor the template may have kept the text for the
    // sake of the second page. What is seen there must still be found.
    EXPECT_EQ(all.find("SECRET"), all.npos) << all;
    EXPECT_NE(all.find("SEEN"), all.npos) << all;
  }
}

// Programs draw each of them as the same form.
TEST(Redaction, EndsInTimeWhereChartsHaveManyDots) {
  std::string dots = "15 15 30 30 re W n";
  for (int i = 0; i < 10000; i++) {
    // The dots are spread by remainders, so their places look random but are the same in each run.
    // They lie between 15 and 44, which puts many under the mark, many beside it and many across
    // its edge.
    double const x = 15 + i * 3701 % 28997 / 1000.0, y = 15 + i * 6131 % 28979 / 1000.0;
    dots += " q 1 0 0 1 " + std::to_string(x) + ' ' + std::to_string(y) + " cm /Dot Do Q";
  }
  // The form is object 20 and is named Dot in the shared resources below, before the redaction
  // reads them.
  TestDocument const opened(Marked(dots, {Stream("0 0 2 2 re f", "/Subtype/Form/BBox[0 0 2 2]")}));
  PutEntry(GetEntry(opened.Object(8), Names::XObject), Name("Dot"), opened.Object(20));
  // The limit counts steps of work and not time, so the result does not depend on the machine.
  // Nothing is compared afterwards: the test passes when the redaction ends within 30 million
  // steps. Work that grew with the square of the number of dots, 100 million pairs, would not.
  WorkLimit limit(30'000'000);
  CancelScope const scope(nullptr, &limit);
  ApplyRedactions(Document::Of(opened.doc), nullptr);
}

// Letterheads and backgrounds lose the same on each page. Callers who hold their content edit what the pages show.
TEST(Redaction, LeavesOneOfWhatPagesShare) {
  std::string const page = "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Annots[";
  // Both pages have the same content, object 5, and a mark of their own at the same place. The
  // form in object 8 has a picture and two texts, and loses the same on each page.
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>",
       "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources<</XObject<</Form 8 0 R>>>>>>",
       page + "6 0 R]>>", page + "7 0 R]>>", Stream("/Form Do"), kMark, kMark,
       Stream(
           "q 100 0 0 100 0 0 cm /Picture Do Q BT /F 10 Tf 20 26 Td (SECRET) Tj ET BT /F 10 Tf 60 70 Td (SEEN) Tj ET",
           "/Subtype/Form/BBox[0 0 100 100]/Resources<</Font<</F 9 0 R>>/XObject<</Picture 10 0 R>>>>"),
       "<</Type/Font/Subtype/Type1/BaseFont/Courier>>",
       Stream("SECRETSEEN", "/Subtype/Image/Width 10/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray")}));
  ThrowErrors const throws;
  // The content is opened and the form with its inner content kept before the redaction. The added
  // references keep both valid while the page is rewritten.
  CoreContent const elements = PagePDEContent::AcquireContent(RARuziv::AcquirePage(document, 0), 0);
  CoreElement const form = ZURIdidRead::GetElement(elements, 0);
  CoreContent const held = ZURIdidWrite::GetFormContent(form);
  ZURIdidRead::AddReference(form);
  ZURIdidRead::AddReference(held);
  RARuziv::ApplyRedactions(document, nullptr);
  // The last element of the form is the text SEEN. Removing it from the content that was kept from
  // before, and setting that content again, must act on the form that the pages now draw.
  // Otherwise the old form would come back, with its text.
  ZURIdidWrite::RemoveElement(held, ZURIdidRead::GetElementCount(held) - 1);
  ZURIdidWrite::SetFormContent(form, held);
  std::string const all = Saved(document);
  for (char const* const gone : {"SECRET", "SEEN"}) EXPECT_EQ(all.find(gone), all.npos) << all;
  // The second search begins behind the first find. There must be one picture and no second, so
  // both pages have to share the result instead of getting a copy each.
  size_t const picture = all.find("/Image");
  EXPECT_NE(picture, all.npos);
  EXPECT_EQ(all.find("/Image", picture + 1), all.npos) << all;
}

// They compute the same, and say what they said unless it was on the page.
TEST(Redaction, LeavesMasksThatOtherPagesShareForGroups) {
  // Both pages have the same content and resources. The form Group is drawn through the mask in
  // object 9, and only the first page has a mark.
  std::string const page = "<</Type/Page/Parent 2 0 R/Contents 5 0 R/MediaBox[0 0 100 100]/Resources 6 0 R";
  // The mark covers 1 to 9, where neither the group, which begins at 50, nor the shape in the
  // mask, at 60, paints anything. Object 7 is null and only fills its number.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>", page + "/Annots[10 0 R]>>",
               page + ">>", Stream("/State gs /Group Do"),
               "<</ExtGState<</State<</SMask<</S/Luminosity/G 9 0 R>>>>>>/XObject<</Group 8 0 R>>>>", "null",
               Stream("0 50 100 50 re f", "/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency>>"),
               Stream("1 g 0 60 30 30 re f", "/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>"),
               "<</Type/Annot/Subtype/Redact/Rect[1 1 9 9]>>"}));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  // The content of the mask must still be there as it was written. The search goes without the
  // last character, so that what is written behind the operator does not matter.
  EXPECT_NE(Saved(document).find("1 g 0 60 30 30 re"), std::string::npos);
}

TEST(Redaction, LeavesScriptsWorking) {
  // An empty expectation means that the script must come out unchanged. In the first two, words
  // from the page serve as names of variables, as a function, as the value of a box or as a
  // format; in the third they stand in a pattern and in a longer text. In the fourth they are in
  // comments and plain texts, so they are replaced, past escapes such as \n and \'.
  struct {
    std::string script, expected;  // the same when empty
  } const kCases[] = {
      {"var RATE = 2, rate = 3; event.value = RATE * rate + this.author.map(rate);", ""},
      {"if (event.value == 'Yes') AFNumber_Format(2, 0, 0, 0, 'EUR ', true);", ""},
      {"if (!/^'[/\\]]/.test(event.value)) app.alert('Give a valid rate / more');", ""},
      {"// by Author\nx = \"Author\" + '\\nRATE' /* RATE */ + 'it\\'s EUR';",
       "// by redacted1\nx = \"redacted1\" + '\\nredacted2' /* redacted2 */ + 'it\\'s redacted3';"},
      {"gotoNamedDest('the-rate'); say('Shown')", "gotoNamedDest('the-redacted1'); say('Shown')"},
  };
  for (auto const& [script, expected] : kCases) {
    SCOPED_TRACE(script);
    // The box has a state called Yes. The word is also on the page under the mark, but a script
    // that compares with the state would stop working without it.
    std::string const state = "/AP<</N<</Yes 13 0 R>>>>";
    // The text is one point high so that the nine words fit under the mark. Object 20 is the
    // field, 21 the script and 22 a content for the second page.
    TestDocument const document(
        Marked("BT /F 1 Tf 20 26 Td (RATE rate author map Yes EUR test valid Shown) Tj ET",
               {"<</FT/Btn/T(box)" + state + ">>", Stream(script), Stream("BT /F 1 Tf 9 80 Td (Shown) Tj ET")}, kMark,
               "/AcroForm<</Fields[20 0 R]>>/OpenAction<</S/JavaScript/JS 21 0 R>>"));
    // The second page shows "Shown" from now on. A word that can still be read elsewhere need not
    // leave the scripts, as the last case expects.
    PutEntry(Document::Of(document).Part<Pages>().At(1), Names::Contents, document.Object(22));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    EXPECT_NE(Saved(document).find(expected.empty() ? script : expected), std::string::npos) << Saved(document);
  }
}

// The mark covers 20 to 50, 20 to 40 of a page that is turned to the right.
TEST(Redaction, TakesAnnotationsThatShowAnythingInTheArea) {
  // The look draws into a box of 30 by 20 points, which is laid over the annotation's Rect. Text
  // at 2, 6 in it thus begins at 22, 26 on the page when the Rect begins at 20, 20.
  std::string const text = "BT /F 10 Tf 2 6 Td (SECRET) Tj ET", frame = "0 0 30 20 re f";
  std::string const form = "/AcroForm<</NeedAppearances true/DA(/Helv 10 Tf)/Fields[20 0 R]>>";
  // What counts is what the annotation shows, and not only its Rect. A tick drawn at 15 in a Rect
  // from 45 lies at 60 and stays, one drawn at 2 lies at 47 and goes. Text at -38 in a Rect from
  // 60 would stand at 22 but is cut off by the box; it goes when it is the word that was removed,
  // and stays otherwise. The line's caption is moved by -40, from 70 to 30, and so comes into the
  // area.
  struct {
    char const *entries, *look;
    bool isGone;
    std::string catalog = "";
  } const kCases[] = {
      {"/Subtype/FreeText/Rect[20 20 50 40]/QuadPoints[0 0 0 0 0 0 0 0]", text.c_str(), true},
      {"/Subtype/FreeText/Rect[60 20 90 40]", text.c_str(), false},
      // What lies beside its box is hidden.
      {"/Subtype/FreeText/Rect[60 20 90 40]", "BT /F 10 Tf -38 6 Td (SECRET) Tj ET", true},
      {"/Subtype/FreeText/Rect[60 20 90 40]", "BT /F 10 Tf -38 6 Td (OTHER) Tj ET", false},
      {"/Subtype/FreeText/Rect[60 20 90 40]", "BT /F 10 Tf -40 6 Td (HIDDEN) Tj ET", true},  // marked by itself
      {"/Subtype/Stamp/Rect[60 20 90 40]", "-60 -20 99 99 re f", false},
      {"/Subtype/Stamp/Rect[45 20 75 40]", "15 5 10 10 re f", false},  // a tick beside it
      {"/Subtype/Stamp/Rect[45 20 75 40]", "2 5 10 10 re f", true},
      {"/Subtype/FreeText/Rect[30 0 60 20]/F 16", text.c_str(), true},  // it stays upright
      {"/Subtype/Watermark/Rect[0 0 100 100]", "0 0 1 1 re f", false},
      {"/Subtype/Widget/FT/Tx/Rect[20 20 50 40]", frame.c_str(), true},
      {"/Subtype/Widget/FT/Tx/Rect[45 30 75 50]", frame.c_str(), false},
      {"/Subtype/Widget/FT/Tx/Rect[45 30 75 50]", nullptr, false},  // nobody has filled it in
      {"/Subtype/Widget/FT/Tx/T(a)/V()/Rect[45 30 75 50]", "q Q", false, form},
      {"/Subtype/Widget/FT/Ch/Opt[(SECRET)]/Rect[45 30 75 50]", nullptr, true},  // a list shows it all the same
      {"/Subtype/Widget/FT/Ch/Opt[(SECRET)]/Ff 131072/Rect[45 30 75 50]", nullptr, false},
      {"/Subtype/Widget/FT/Tx/Rect[20 20 50 40]", nullptr, true},
      {"/Subtype/Widget/FT/Btn/Rect[45 30 75 50]", frame.c_str(), true},
      // Viewers show the value here, which reaches into the area, and not the look.
      {"/Subtype/Widget/FT/Tx/T(a)/V(SECRET)/Rect[45 20 95 40]", frame.c_str(), true, form},
      {"/Subtype/Widget/FT/Tx/T(a)/V(SECRET)/Rect[45 20 95 40]", frame.c_str(), false},
      {"/Subtype/Widget/FT/Tx/T(a)/V(SECRET)/Rect[45 20 95 40]/AP(SECRET)", nullptr, true},  // some programs write so
      {"/Subtype/PolyLine/Rect[60 60 90 90]/Vertices[60 60 10 35 60 30]", nullptr, true},
      {"/Subtype/Ink/Rect[60 60 90 90]/InkList[[60 60 60 30 90 90][10 15 90 15]]", nullptr, false},
      {"/Subtype/Highlight/Rect[60 60 90 90]/QuadPoints[20 35 50 35 20 25 50 25]", nullptr, true},
      {"/Subtype/Underline/Rect[60 60 90 90]/QuadPoints[20 45 50 45 20 35 50 35]", nullptr, true},
      {"/Subtype/Highlight/Rect[60 60 90 90]/QuadPoints[20 15 50 15 20 5 50 5]", nullptr, false},
      {"/Subtype/Link/Rect[60 60 90 90]/QuadPoints[20 35 50 35 20 25 50 25]", nullptr, false},
      {"/Subtype/Text/Rect[30 45 30 45]", nullptr, true},  // its sign hangs from there
      {"/Subtype/Line/Rect[20 60 50 80]/L[20 70 50 70]/Cap true/CO[0 -40]/Contents(SECRET)", nullptr, true},
      {"/Subtype/Line/Rect[20 60 50 80]/L[20 70 50 70]/Cap true/CO[0 10]/Contents(SECRET)", nullptr, false},
  };
  for (auto const& test : kCases) {
    // The annotation is object 20 and its look 21. A case without a look still gets an empty
    // object 21, so that the numbers stay the same, but the annotation has no AP that leads there.
    TestDocument const document(
        Marked("BT /F 10 Tf 20 26 Td (SECRET) Tj ET",
               {"<</Type/Annot" + std::string(test.look ? "/AP<</N 21 0 R>>" : "") + test.entries + ">>",
                Stream(test.look ? test.look : "", "/Subtype/Form/BBox[0 0 30 20]/Resources 8 0 R")},
               kMark, test.catalog, "/Rotate 90/Annots[20 0 R 5 0 R]"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    QorObj const page = Document::Of(document).Part<Pages>().At(0);
    // The page has two annotations at first, the tested one and the mark. The mark goes in any
    // case, so the count must be 0 when the other goes too, and 1 when it stays.
    EXPECT_EQ(CountItems(GetEntry(page, Names::Annots)), !test.isGone) << test.entries;
  }
}

// Beside the mark, and on another page.
TEST(Redaction, TakesLinksToAddressesThatAreGone) {
  // A link goes when its address tells what was removed: the same address in other words, a name
  // in it, or a telephone number with the prefix of its country. It stays when the text was too
  // little to tell, when the address leads elsewhere, or when the other page still shows the same.
  // So 0170 123 45 67 matches 491701234567 and not the number that ends in 8.
  struct {
    char const *text, *address;
    bool isGone;
    char const* otherPage = "";
  } const kCases[] = {
      {"JO@EXAMPLE.COM", "mailto:Jo@example.com", true},
      {"MAIL:JO@EXAMPLE.COM,", "mailto:jo@example.com?subject=Hello", true},
      {"JO@EXAMPLE.COM", "mailto:jo@example.com", false, "JO@EXAMPLE.COM"},
      {"JO@EXAMPLE.COM", "mailto:joanna@example.com", false},
      {"JO@EXAMPLE.COM", "http://example.com", false},
      {"EXAMPLE.COM/JO", "https://www.example.com/jo/", true},
      {"EXAMPLE.COM/JO", "https://example.com", false},
      {"EXAMPLE.COM", "https://example.com/jo", false},
      {"EXAMPLE.COM", "https://example.com/?from=cv", true},
      {"EXAMPLE.COM/JO", "https://example.com/jo/repository?from=cv", true},
      {"EXAMPLE.COM/JO", "https://example.com/joan", false},
      {"EXAMPLE.COM/JO/CV", "https://example.com/jo/cv", true, "EXAMPLE.COM/JO"},
      {"\\(0170\\) 123 45 67", "tel:+491701234567", true},
      {"\\(0170\\) 123 45 67", "tel:+491701234568", false},
      {"\\(0170\\) 123 45 67", "https://example.com/491701234567", true},
      {"2020-01-01", "https://example.com/20200101", false},
      {"EXAMPLE", "example", false},
      {"JOHN SMITH", "https://example.com/in/john-smith-2/?a", true},
      {"SMITH, JOHN F.", "mailto:John.Smith@example.com", true},
      {"JOHN SMITH", "https://johnsmith.com", true, "JOHN"},
      {"JOHN SMITH", "https://johnsmith.com", false, "JOHN SMITH"},
      {"JOHN SMITH", "https://johnsmith.com", false, "JOHNSMITH.COM"},
      {"JOHNSMITH.COM", "https://johnsmith.com", true, "JOHN SMITH"},
      {"JOHN SMITH", "https://example.com/ash-elm/john-smith", true, "ASH ELM"},
      {"JOHN SMITH", "www.example.com/john%20smith", true},
      {"JOHN SMITH", "https://example.com?user=John+Smith&page=2", true},
      {"JOHN SMITH", "mailto:jsmith@example.com", true},
      {"SMITH, JOHN", "https://example.com/jsmith2", true},
      {"JOHN SMITH", "https://example.com/jsmith", false, "JANE SMITH"},
      {"JOHN", "https://example.com/john-smith", false},
      {"were signed up in the appendix", "https://signedup.com", false},
      {"Smith: Signed up in May", "https://signedup.com", false},
      {"Ludwig van Smith", "https://example.com/LudwigVanSmith85", true},
      {"John Michael Smith", "https://example.com/john-smith", true},
      {"Anne-Marie O'Smith2", "https://example.com/anne-marie-osmith", true},
      {"Jos\\351 Garc\\355a", "https://example.com/jose-garcia", true},
      {"Jos\\351 Garc\\355a", "https://example.com/jos%C3%A9-garc%C3%ADa", true},
      {"J\\374rgen M\\374ller", "https://example.com/juergen-mueller", true},
      {"J\\374rgen M\\374ller", "https://example.com/jurgen-muller", true},
      {"\\311ric Garc\\355a", "https://example.com/%C3%89ric-Garc%C3%ADa", true},
      {"J\\374rgen Wei\\337", "https://example.com/juergen-weiss", true},
      {"JOHN SMITH", "https://example.com/john-smith/repository/readme.html", true},
      {"JOHN SMITH x.org/a1-b1-c1-d1-e1-f1-g1-h1-i1-j1-k1-l1-m1-n1-o1-p1-q1-r1-s1-t1-u1",  // a name and its address
       "https://example.com/john-smith/repository/readme.html", true},
      {"JOHN SMITH A1 B1 C1 D1 E1 F1 G1 H1 I1 J1 K1 L1 M1 N1 O1 P1 Q1 R1 S1 T1 U1",  // no names, but a paragraph
       "https://example.com/john-smith/repository/readme.html", false},
  };
  for (auto const& test : kCases) {
    // Each page has its own font with WinAnsi encoding, so that octal codes in the texts give
    // accented letters: \351 is "é" and \374 is "ü".
    auto const page = [](std::string const& entries) {
      return "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont"
             "/Courier/Encoding/WinAnsiEncoding>>>>>>" +
             entries + ">>";
    };
    std::string const link =
        "<</Type/Annot/Subtype/Link/Rect[70 70 80 80]/A<</S/URI/URI(" + std::string(test.address) + ")>>>>";
    // Object 8 is on both pages and object 9 on the second alone, with the same address. The text
    // is 1.6 points high in Courier, 0.96 points for each letter, so about eighty letters fit into
    // the mark from 22 to 99. The links lie at 70 to 80, beside it.
    TestDocument const document(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>",
                                         page("/Contents 5 0 R/Annots[7 0 R 8 0 R]"),
                                         page("/Contents 6 0 R/Annots[8 0 R 9 0 R]"),  // the first on both
                                         Stream("BT /F 1.6 Tf 22 26 Td (" + std::string(test.text) + ") Tj ET"),
                                         Stream("BT /F 4 Tf 9 9 Td (" + std::string(test.otherPage) + ") Tj ET"),
                                         "<</Type/Annot/Subtype/Redact/Rect[20 20 99 40]>>", link, link}));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    for (int32_t i = 0; i < 2; i++) {
      QorObj const links = GetEntry(Document::Of(document).Part<Pages>().At(i), Names::Annots);
      // When the address is gone, neither page may have a link left. Otherwise the first page has
      // one, as its mark is gone, and the second has two, which is the page's number plus one.
      EXPECT_EQ(CountItems(links), test.isGone ? 0 : i + 1) << test.text << " " << test.address << " " << i;
    }
  }
}

TEST(Redaction, LeavesFieldsToCallersWhoDrawThem) {
  ThrowErrors const throws;
  TestDocument const document(
      Marked("",
             {"<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(old)/Rect[60 60 90 90]/AP<</N 21 0 R>>>>",
              Stream("", "/Subtype/Form/BBox[0 0 30 30]")},
             kMark, "/AcroForm<</Fields[20 0 R]>>", "/Annots[5 0 R 20 0 R]"));
  // The redaction comes first and the edit after it, so this is about what the document remembers
  // from then on. The field lies beside the mark and keeps its value.
  RARuziv::ApplyRedactions(document, nullptr);
  QorObj const field = document.Object(20);
  PutEntry(field, Names::V, NewString({}, "new"));
  FilledFields const& fields = Document::Of(document).Part<FilledFields>();
  // The value has been changed and the look still shows the former one, so the look counts as old.
  // As soon as the caller has drawn it anew, into the same stream, it no longer does. Otherwise
  // the next save would replace the caller's drawing.
  EXPECT_TRUE(fields.HasOldLook(field));
  ReplaceWithFlate(document.Object(21), "0 0 9 9 re f");
  EXPECT_FALSE(fields.HasOldLook(field));
}

// Whose letters the fonts at hand may lack.
TEST(Redaction, LeavesLooksThatShowTheValue) {
  // The first value is "A" and U+A015 in UTF-16 with its byte order mark. The look writes the
  // codes for "A" and "B", and the font's map gives U+A015 for the second. The look thus shows the
  // value although it has a blank between. For the value "A" it shows more than that.
  for (auto const& [value, isKept] : {std::pair{"<FEFF0041A015>", true}, {"(A)", false}}) {
    TestDocument const document(Marked(
        "",
        {"<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V" + std::string(value) +
             "/DA(/Helv 9 Tf)/Rect[60 60 90 90]/AP<</N 21 0 R>>>>",
         Stream("BT /U 9 Tf 9 9 Td (A B) Tj ET",
                "/Subtype/Form/BBox[0 0 30 30]/Resources<</Font<</U<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
                "/ToUnicode 22 0 R>>>>>>"),
         Stream("1 begincodespacerange <00> <FF> endcodespacerange 2 beginbfchar <41> <0041> <42> <A015> endbfchar")},
        kMark, "/AcroForm<</NeedAppearances true/Fields[20 0 R]>>", "/Annots[5 0 R 20 0 R]"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    QorObj const look = GetEntry(GetEntry(document.Object(20), Names::AP), Names::N);
    // The comparison asks for the very same object. A look that was drawn anew, even one that is
    // equal, is another object, and so counts as replaced.
    EXPECT_EQ(look == document.Object(21), isKept) << value;
  }
}

// Everywhere the gray is the distance from the left, also in the smaller parts around the area.
TEST(Redaction, CutsMeshes) {
  struct Vertex {
    int x, y;
  };
  // Corners in the order that both triangle meshes need: as a lattice they are two columns of two,
  // and as free triangles the first three make one, to which the fourth adds another along an
  // edge.
  constexpr Vertex kCorners[] = {{0, 0}, {0, 255}, {255, 0}, {255, 255}};
  // The four kinds are free triangles, a lattice of triangles, and patches with 12 or 16 points.
  for (int const type : {4, 5, 6, 7}) {
    MeshBits bits;
    auto const put = [&](std::initializer_list<int> numbers) {
      for (int const number : numbers) bits.Put(number, 8);
    };
    if (type < 6) {
      for (Vertex const& corner : kCorners) {
        // Only free triangles have a flag before each corner: 0 for the first three, which begin a
        // triangle, and 1 for the fourth, which shares the edge of the last two.
        if (type == 4) put({&corner == &kCorners[3] ? 1 : 0});
        put({corner.x, corner.y, corner.x});
      }
    } else {
      // The flag is 0 for a new patch, then come twelve points around the edge, from 0, 0 up, to
      // the right, down and back, each a third of the side from the last. Type 7 has four more
      // inside. The colors belong to the corners in this order, so 0, 0, 255, 255 makes the gray
      // grow from left to right like the coordinate.
      put({0, 0, 0, 0, 85, 0, 170, 0, 255, 85, 255, 170, 255, 255, 255, 255, 170, 255, 85, 255, 0, 170, 0, 85, 0});
      if (type == 7) put({85, 85, 85, 170, 170, 170, 170, 85});
      put({0, 0, 255, 255});
    }
    // Numbers of 8 bits from 0 to 255 are mapped to 0 to 100 on the page and 0 to 1 for the gray,
    // so the mesh covers the whole page. VerticesPerRow matters to the lattice and is not used by
    // the others.
    TestDocument const document(
        Marked("/Mesh2 sh",
               {Stream(bits.Data(), "/ShadingType " + std::to_string(type) +
                                        "/ColorSpace/DeviceGray/BitsPerCoordinate 8/BitsPerComponent 8"
                                        "/BitsPerFlag 8/VerticesPerRow 2/Decode[0 100 0 100 0 1]")},
               kMark, "", "/Resources<</Shading<</Mesh2 20 0 R>>>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    QorObj const shadings =
        GetEntry(GetEntry(Document::Of(document).Part<Pages>().At(0), Names::Resources), Names::Shading);
    QorObj mesh;
    // The page may have the cut mesh under a new name, so it is found by going through the list
    // instead of asking for Mesh2.
    EnumerateEntries(shadings, [&](QorObj, QorObj value) {
      mesh = value;
      return true;
    });
    MeshBits cut(*ReadWhole(mesh, 1 << 20));
    // The cut mesh is read in the form that is expected of it: free triangles for the first two
    // kinds and patches of 16 points for the others, even where the source had 12. The corners of
    // a patch are its points 0, 3, 6 and 9.
    int const points = type < 6 ? 1 : 16, colors = type < 6 ? 1 : 4, corners[] = {0, 3, 6, 9};
    int count = 0;
    for (; cut.Has(8); count++) {
      // Each record has a flag of 8 bits, coordinates of 32 and colors of 16, finer than in the
      // source, so that cuts along the mark do not shift what stays.
      cut.Take(8);
      Point places[16];
      auto const next = [&] { return cut.Take(32) / 4294967295.0 * 100; };
      for (int i = 0; i < points; i++) {
        places[i].x = next();
        places[i].y = next();
      }
      for (int i = 0; i < colors; i++) {
        Point const corner = places[corners[i]];
        // The gray times 100 must be the distance from the left. This shows that colors were
        // worked out anew at the cuts and not taken over from old corners.
        EXPECT_NEAR(cut.Take(16) / 65535.0 * 100, corner.x, 0.01) << type;
        // No corner may lie inside the mark. The hundredth of a point allows for rounding of
        // corners that lie on its edge.
        EXPECT_FALSE(corner.x > 20.01 && corner.x < 49.99 && corner.y > 20.01 && corner.y < 39.99) << type;
      }
    }
    // A hole in the middle cannot be made from a few parts. The count also makes sure that the
    // loop above has looked at something.
    EXPECT_GT(count, 8) << type;
  }
}

// Four samples, each 50 points wide.
// From 20 to 80, of which the mark covers the left half.
TEST(Redaction, LeavesNoBarsOfGradients) {
  // A function of one shade from end to end, so that gradients made of these have hard steps.
  auto const step = [](char const* gray) {
    return "<</FunctionType 2/Domain[0 1]/N 1/C0[" + std::string(gray) + "]/C1[" + gray + "]>>";
  };
  // The gradient runs from 20 to 80, so the bounds .2, .4, .5 and .8 lie at 32, 44, 50 and 68. The
  // mark ends at 50, exactly where the shade .18 meets .21. The first three shades are hidden and
  // have to leave the file, the last two stay.
  std::string const steps = "<</FunctionType 3/Domain[0 1]/Bounds[.2 .4 .5 .8]/Encode[0 1 0 1 0 1 0 1 0 1]/Functions[" +
                            step(".16") + step(".17") + step(".18") + step(".21") + step(".22") + "]>>";
  std::string row;  // of one color: black in the hidden part would reach beyond it in coarse readers
  // This is the shade .21 in samples of 16 bits: .21 times 65535 is 13762, or 0x35C2. The row has
  // 400 of them. The shade .17 would be 0x2B85, which the same case looks for as gone.
  for (int i = 0; i < 400; i++) row += "\x35\xC2";
  // In the sampled cases 13 samples are spread over 60 points, one each 5: "Z" at 20, "S" at 45,
  // the first dot at 50, on the edge, and "K" at 55. So the letters of ZEBRAS lie under the mark
  // and KEPT beside it. Where the gradient runs the other way, the samples are written backwards.
  struct {
    std::string function;
    char const* gone;
    std::string kept;
    char const* way = "2/Coords[20 0 80 0]";
  } const kCases[] = {
      {steps, ".17", ".21"},
      {Stream("ZEBRAS.KEPT..", "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[13]/BitsPerSample 8"), "Z", "KEPT"},
      // In circles so wide that they look like bars, and from the right.
      {Stream("ZEBRAS.KEPT..", "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[13]/BitsPerSample 8"), "Z", "KEPT",
       "3/Coords[-9000 30 9020 -9000 30 9080]"},
      {Stream("..TPEK.SARBEZ", "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[13]/BitsPerSample 8"), "Z", "TPEK",
       "3/Coords[-9000 30 9080 -9000 30 9020]"},
      // In circles beside each other, and by place.
      {Stream("ZEBRAS.KEPT..", "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[13]/BitsPerSample 8"), "ZE", "KEPT",
       "3/Coords[20 30 10 80 30 10]"},
      {Stream("{pop 35 lt {.17} {.21} ifelse}", "/FunctionType 4/Domain[0 100 0 100]/Range[0 1]"), "\x2B\x85", row,
       "1/Domain[0 100 0 100]"},
      // In functions within others, and in programs.
      {"<</FunctionType 3/Domain[0 1]/Bounds[]/Encode[1 0]/Functions[22 0 R]>>", "Z", "TPEK"},
      // Coarse readers show what is gone beside the mark, too, where black would be seen.
      {Stream("ZEBRAS.KEPT..", "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[13]/BitsPerSample 8"), "Z", "...KEPT.."},
      {"<</FunctionType 3/Domain[0 1]/Bounds[.2]/Encode[0 1 0 1]/Functions[" + step(".16") +
           "<</FunctionType 2/Domain[0 1]/N 1/C0[.17]/C1[.21]>>]>>",
       ".16", "/C1[0.17]"},
      // Which are over before the page shows anything of them but the color that they end with.
      {steps, ".17", ".22", "2/Extend[true true]/Coords[0 0 10 0]"},
      {steps, ".17", ".16", "2/Extend[true true]/Coords[90 0 99 0]"},
      {Stream("{.3 lt {.17} {.21} ifelse}", "/FunctionType 4/Domain[0 1]/Range[0 1]"), ".17", "\x35\xC2\x35\xC2"},
  };
  for (auto const& [function, gone, kept, way] : kCases) {
    // The clip from 20 to 80 hides the rest of the page, so the gradient is seen only along its
    // own length. Object 20 is the shading, 21 its function and 22 a sampled function for the case
    // that nests one in another.
    TestDocument const document(
        Marked("20 20 60 20 re W n /Bars sh",
               {"<</ColorSpace/DeviceGray/Function 21 0 R/ShadingType " + std::string(way) + ">>", function,
                Stream("..TPEK.SARBEZ", "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[13]/BitsPerSample 8")},
               kMark, "", "/Resources<</Shading<</Bars 20 0 R>>>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::string const all = Saved(document);
    // The decoded functions are searched, so a shade or sample counts as left wherever it is
    // written: as a number in a dictionary, in a program or as bytes of samples.
    EXPECT_EQ(all.find(gone), all.npos) << all;
    EXPECT_NE(all.find(kept), all.npos) << all;
  }
}

TEST(Redaction, LeavesGradientsOfOtherPages) {
  struct {
    char const *first, *second;
  } const kCases[] = {
      {"/Pattern cs /P scn 20 20 60 20 re f", "/Pattern cs /P scn 0 0 100 100 re f"},
      {"20 20 60 20 re W n /Bars sh", "0 0 100 100 re W n /Bars sh"},
      {"/Form Do", "q 60 0 40 100 re W n /Form Do Q /Bars sh"},  // of which it has nothing but what the mark covers
  };
  // The bounds are written without a leading zero. Finding them in the same spelling after the
  // redaction shows that the original function is still there and was not written anew.
  std::string const page = "<</Type/Page/Parent 2 0 R/Contents ", steps = "/Bounds[.2 .4 .5 .8]";
  std::string const gradient = "<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 100 0]/Function 9 0 R>>";
  for (auto const& [first, second] : kCases) {
    // The gradient is reached in three ways, directly as Bars, through the pattern P and by the
    // form, and lies over the whole page from 0 to 100. Object 7 is the mark of the first page,
    // and the second has none. Object 9 is the function with the steps.
    TestDocument const document(MakePdf(
        {"<</Type/Catalog/Pages 2 0 R>>",
         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources<</XObject<</Form 8 0 R>>/Pattern<</P "
         "11 0 R>>/Shading<</Bars" +
             gradient + ">>>>>>",
         page + "5 0 R/Annots[7 0 R]>>", page + "6 0 R>>", Stream(first), Stream(second), kMark,
         Stream("0 0 100 100 re f", "/Subtype/Form/BBox[0 0 100 100]"),
         "<</FunctionType 3/Domain[0 1]/Encode[0 1 0 1 0 1 0 1 0 1]/Functions[10 0 R 10 0 R 10 0 R 10 0 R 10 0 R]" +
             steps + ">>",
         "<</FunctionType 2/Domain[0 1]/N 1/C0[.3]/C1[.7]>>", "<</PatternType 2/Shading" + gradient + ">>"}));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::string const all = Saved(document);
    // The second page shows the gradient in full, or at least names it, so it must keep the
    // function with its four bounds.
    EXPECT_NE(all.find(steps), all.npos) << all;
    // Nor may a function be left that was cut to nothing, with an empty list of bounds.
    EXPECT_EQ(all.find("/Bounds[]"), all.npos) << all;
  }
}

TEST(Redaction, LeavesGradientsThatReadersKnowWhereContentOnlyChoosesThem) {
  TestDocument const document(Marked(
      "/Pattern cs /P scn 20 20 60 20 re f",
      {"<</PatternType 2/Shading 21 0 R>>", "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 100 0]/Function 22 0 R>>",
       Stream("ZEBRAS.ZEBRAS.ZEBRAS.ZEBRAS.ZEBRAS.ZEB",
              "/FunctionType 0/Domain[0 1]/Range[0 1 0 1 0 1]/Size[13]/BitsPerSample 8")},
      kMark, "", "/Resources<</Pattern<</P 20 0 R>>>>"));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  // The shading has to stay the object that it was, still in RGB and with three values for each
  // place, as the content only chooses it by name and is not rewritten. What changes is the
  // function: the shading must lead to another object than 22, which holds the old samples.
  QorObj const shading = document.Object(21), function = GetEntry(shading, Names::Function);
  EXPECT_EQ("DeviceRGB", AtomText(GetName(GetEntry(shading, Names::ColorSpace))));
  EXPECT_EQ(3, Function::From(function)->Outputs());
  EXPECT_NE(function, document.Object(22));
}

TEST(Redaction, LeavesPaperInPictures) {
  // The area has to become paper in whatever way the picture counts colors: by adding a color to a
  // palette with room, by reusing an entry that nothing needs, with inks, where paper is 0, or in
  // Lab, where white has a lightness of 100. Zero or full bytes would be wrong in several of
  // these.
  struct {
    char const *space, *samples;
  } const tests[] = {
      {"/Indexed/DeviceRGB 1<202020 2040FF>", "\0\1\1\0"},                // which has room for one more color
      {"/Indexed/DeviceRGB 3<202020 2040FF 202020 2040FF>", "\0\1\3\0"},  // nothing else has one of them
      {"/Indexed/DeviceCMYK 1<000000FF 00FFFF00>", "\0\1\1\0"},
      {"/Indexed[/Lab<</WhitePoint[.95 1 1.09]/Range[-128 127 -128 127]>>]1<208080 408080>", "\0\1\1\0"},
      {"/Lab<</WhitePoint[.95 1 1.09]/Range[-128 127 -128 127]>>", "\x20\x80\x80\x20\x80\x80\x20\x80\x80\x20\x80\x80"},
  };
  for (auto const& test : tests) {
    // A picture directly in Lab has three bytes for each of its four samples, the others one. The
    // test asks whether the space begins with Lab, as a palette over Lab contains the name too.
    // The size has to be given because the samples contain zeros, at which a plain C string would
    // end.
    size_t const size = std::string_view(test.space).find("/Lab") == 0 ? 12 : 4;
    TestDocument const document(Marked(
        "100 0 0 100 0 0 cm /Pic Do",
        {Stream(std::string(test.samples, size),
                "/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace[" + std::string(test.space) + "]")},
        "<</Type/Annot/Subtype/Redact/Rect[20 20 40 40]>>", "", "/Resources<</XObject<</Pic 20 0 R>>>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const pixels = Picture(document);
    // Row 70 from the top is the height 30. At 30 across this lies in the mark, which ends at 40
    // here, and must be white. At 70 across it lies beside and must have kept its dark color.
    EXPECT_GT(pixels[70 * kPixels * kRow + 30 * kPixels], 250) << test.space;
    EXPECT_LT(pixels[70 * kPixels * kRow + 70 * kPixels], 150) << test.space;
  }
}

TEST(Redaction, BlanksNoMoreOfCoarsePicturesThanIsMarked) {
  // The picture has 2 by 2 samples for 100 points, so the mark covers a part of one sample only.
  // The private entry in its dictionary must not be carried over to the new picture.
  TestDocument const document(Marked(
      "100 0 0 100 0 0 cm /Pic Do",
      {Stream("abcd", "/Subtype/Image/EditorsCopy(SECRET)/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray")},
      kMark, "", "/Resources<</XObject<</Pic 20 0 R>>>>"));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  QorObj picture;
  // The picture may have got another name, so it is found by its kind.
  EnumerateEntries(GetEntry(GetEntry(Document::Of(document).Part<Pages>().At(0), Names::Resources), Names::XObject),
                   [&](QorObj, QorObj value) {
                     if (GetName(GetEntry(value, Names::Subtype)) == Names::Image) picture = value;
                     return true;
                   });
  EXPECT_FALSE(HasEntry(picture, Name("EditorsCopy")));
  std::string const samples = *ReadWhole(picture, 1 << 20);
  // The picture has been refined to one sample for each point, so the edges of the mark fall
  // between samples. The assertion comes before the comparison to keep its message short when the
  // size is wrong.
  ASSERT_EQ(samples.size(), 100u * 100);
  std::string expected;
  for (int y = 99; y >= 0; y--) {
    for (int x = 0; x < 100; x++) {
      bool const isMarked = x >= 20 && x < 50 && y >= 20 && y < 40;
      // Rows are written from the top, hence the loop from 99 down. In "abcd" the upper row is
      // "ab" and the lower "cd", so the lookup has "cd" first, for heights below 50. At 10, 10 the
      // index is 0 and gives "c"; at 70, 80 it is 3 and gives "b".
      expected += isMarked ? '\xFF' : "cdab"[(y >= 50) * 2 + (x >= 50)];
    }
  }
  EXPECT_EQ(samples, expected);
}

// Else each letter of thousands would get a letterhead of its own.
TEST(Redaction, LeavesPicturesThatHaveOnlyPaperInTheArea) {
  // The third sample is the lower left quarter of the page, in which the mark from 20 to 40 lies.
  // If that is paper, the picture need not be touched. The shade 0xFE is not quite paper, and
  // white with a soft mask may hide something below. The samples are written as two strings
  // because "d" behind \xFF would be read as a further digit.
  struct {
    char const *samples, *entries;
    bool stays;
  } const tests[] = {
      {"ab\xFF"
       "d",
       "/ColorSpace/DeviceGray", true},
      {"ab\xFE"
       "d",
       "/ColorSpace/DeviceGray", false},
      {"\1\1\0\1", "/ColorSpace[/Indexed/DeviceRGB 1<FFFFFF2040FF>]", true},
      {"ab\xFF"
       "d",
       "/ColorSpace/DeviceGray/SMask 21 0 R", false},  // white that hides what is below
  };
  std::string const shape = "/Subtype/Image/Width 2/Height 2/BitsPerComponent 8";
  for (auto const& test : tests) {
    TestDocument const document(Marked("100 0 0 100 0 0 cm /Pic Do",
                                       {Stream(std::string(test.samples, 4), shape + test.entries),
                                        Stream("\xFF\xFF\xFF\xFF", shape + "/ColorSpace/DeviceGray")},
                                       "<</Type/Annot/Subtype/Redact/Rect[20 20 40 40]>>", "",
                                       "/Resources<</XObject<</Pic 20 0 R>>>>"));
    // The list is asked for anew each time, since the redaction may give the page other resources.
    auto const pictures = [&] {
      return GetEntry(GetEntry(Document::Of(document).Part<Pages>().At(0), Names::Resources), Names::XObject);
    };
    QorObj const before = GetEntry(pictures(), Name("Pic"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    // The same object has to stand there afterwards, not a copy with equal samples. That lets
    // thousands of letters go on sharing one letterhead.
    EXPECT_EQ(GetEntry(pictures(), Name("Pic")) == before, test.stays) << test.samples << test.entries;
  }
}

// Photos are cropped by a clip, or by the page's edge.
TEST(Redaction, TakesWhatHasBeenCroppedFromMarkedPictures) {
  // When the mark takes all or most of what the clip or the page's edge shows of a picture, the
  // hidden rest must go too. In the first case the clip shows 25 to 45, all of it marked. In the
  // last it shows 5 to 95, of which the mark covers 30 points out of 90.
  struct {
    char const *content, *area;
    bool isAllGone;
  } const tests[] = {{"25 20 20 20 re W n 100 0 0 100 0 0 cm", "20 20 50 40", true},
                     {"200 0 0 200 -50 -50 cm", "0 0 100 100", true},
                     {"5 20 90 20 re W n 100 0 0 100 0 0 cm", "20 20 50 40", false}};  // most of it stays
  for (auto const& [content, area, isAllGone] : tests) {
    TestDocument const document(Marked(
        std::string(content) + " /Pic Do",
        {Stream(std::string(100 * 100, '\0'),
                "/Subtype/Image/Width 100/Height 100/BitsPerComponent 8/ColorSpace/DeviceGray")},
        "<</Type/Annot/Subtype/Redact/Rect[" + std::string(area) + "]>>", "", "/Resources<</XObject<</Pic 20 0 R>>>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    size_t dark = 0;
    EnumerateEntries(GetEntry(GetEntry(Document::Of(document).Part<Pages>().At(0), Names::Resources), Names::XObject),
                     [&](QorObj, QorObj picture) {
                       if (GetName(GetEntry(picture, Names::Subtype)) != MakeAtom("Image")) return true;
                       std::string const samples = ReadAll(*OpenStream(picture, StreamMode::Decoded));
                       // The source is black throughout, 10,000 samples of 0. Counting the zeros
                       // tells how much is left: fewer than 200 count as gone, which allows for a
                       // narrow rim.
                       dark += std::count(samples.begin(), samples.end(), '\0');
                       return true;
                     });
    EXPECT_EQ(dark < 200, isAllGone) << content << ' ' << dark;
  }
}

TEST(Redaction, TakesWhatHasBeenCroppedFromMarkedDrawings) {
  // A line from 10 to 90, a square at 60 and a text at 75 high, all drawn through the window that
  // the case puts before them.
  std::string const drawing = " re W n 2 w 10 10 m 90 90 l S 60 60 9 9 re f BT /F 10 Tf 60 75 Td (SECRET) Tj ET Q";
  // The first window, 25 to 45, lies in the mark. The second ends at 65, so the mark covers 25 of
  // its 40 points, more than half. The third shows 90 points, of which 30 are marked.
  struct {
    char const* window;
    bool isAllGone;
  } const tests[] = {{"q 25 22 20 15", true}, {"q 25 22 40 15", true}, {"q 5 20 90 20", false}};  // most of it stays
  for (auto const& [window, isAllGone] : tests) {
    TestDocument const document(Marked(window + drawing));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::string const rest = ContentOf(document, 0);
    // Each of these belongs to something that lies beyond the window. They must go together or
    // stay together.
    for (char const* const beyond : {"90 90", "60 60", "SECRET"}) {
      EXPECT_EQ(rest.find(beyond) == rest.npos, isAllGone) << rest;
    }
  }
}

// Recognised text lies a little beside what a scan shows.
TEST(Redaction, TakesTheRestsOfLettersInScans) {
  struct {
    char const* space;
    bool isRecognised, hasRests;
  } const tests[] = {{"/DeviceGray", true, true},
                     {"/DeviceGray", false, true},
                     {"[/Indexed/DeviceRGB 1<000000FFFFFF>]", true, true},
                     {"/DeviceGray", true, false}};  // a box around a small word, which a mark over a large one leaves
  constexpr char kMarks[] =
      "<</Type/Annot/Subtype/Redact/Rect[20 20 95 95]/QuadPoints[20 40 50 40 20 20 50 20 60 95 95 "
      "95 60 50 95 50]>>";
  for (auto const& [space, isRecognised, hasRests] : tests) {
    // One sample for each point, white at first. Rows are counted from the top, so the height y is
    // found in row 99 - y.
    std::string scan(100 * 100, '\xFF');
    auto const draw = [&scan](int left, int bottom, int right, int top) {
      for (int y = bottom; y < top; y++) std::fill_n(&scan[(99 - y) * 100 + left], right - left, '\0');
    };
    // The letter reaches 3 points below the mark, which begins at 20. In the last case it begins
    // at 8 and so runs into the next line, drawn from 5 to 13, which makes one shape of both.
    draw(22, hasRests ? 17 : 8, 48, 38);  // reaches out of the area below
    draw(52, 22, 60, 38);                 // the next letter
    draw(22, 5, 48, 13);                  // the next line
    // The recognised text is written in mode 3 and so is not seen. It gives the size of the
    // letters, 10 points for "SE" and 50 for the "X" in the second quad of the mark, and so how
    // far around it rests are looked for.
    std::string const text = isRecognised ? "BT 3 Tr /F 10 Tf 22 22 Td (SE) Tj /F 50 Tf 40 32 Td (X) Tj ET" : "";
    TestDocument const document(
        Marked(text + " 100 0 0 100 0 0 cm /Pic Do",
               {Stream(scan, "/Subtype/Image/Width 100/Height 100/BitsPerComponent 8/ColorSpace" + std::string(space))},
               kMarks, "", "/Resources<</Font<</F 9 0 R>>/XObject<</Pic 20 0 R>>>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const pixels = Picture(document);
    auto const isDark = [&pixels](int x, int y) { return pixels[(100 - y) * kPixels * kRow + x * kPixels] < 100; };
    // At 35, 19 lies the part of the letter that sticks out below the mark. It goes where text was
    // recognised and the shape is a rest of a letter. It stays without recognised text, or where
    // the shape goes on too far below.
    EXPECT_EQ(isDark(35, 19), !isRecognised || !hasRests);
    EXPECT_FALSE(isDark(35, 30));
    // The neighbours stay in each case: the next letter, 2 points beside the mark, and the next
    // line, 7 points below it.
    EXPECT_TRUE(isDark(55, 30));
    EXPECT_TRUE(isDark(35, 9));
  }
}

// A printed word may be wider than the recognised one, and goes up to the blanks around it.
TEST(Redaction, TakesWordsOfScansToTheirEnds) {
  struct Rule {
    double left, bottom, right, top;
  };
  constexpr Rule kNone = {}, kUnder = {5, 48, 95, 49}, kBeside = {24, 30, 25, 70};
  // The mark covers 30 to 60 in each case, as does the recognised word. The printed word is
  // narrower or wider than that, up to 82, and must go from its first letter to its last. A rule
  // under or beside it is as dark as the letters and must not be mistaken for one.
  struct {
    Rule rule;
    double wordLeft, wordRight;
    char const* mode = "3 Tr";  // else it lies below the picture
    int next = 70;              // where the next word is printed
    int bottom = 50;            // of all of them
  } const tests[] = {{kNone, 30, 60},
                     {kNone, 27, 65},
                     {kNone, 27, 56},
                     {kUnder, 27, 65},
                     {kBeside, 27, 65},
                     {kNone, 27, 65, ""},
                     {kNone, 30, 82, "3 Tr", 86},
                     {kNone, 27, 65, "3 Tr", 70, 44}};  // scaled otherwise than the scan
  for (auto const& [rule, wordLeft, wordRight, mode, next, bottom] : tests) {
    constexpr int kFine = 4, kSize = 100 * kFine;
    std::string scan(size_t{kSize} * kSize, '\xFF');
    auto const draw = [&scan](Rule const& box) {
      // Four samples make a point here. The box is cut to whole samples, and the row is counted
      // from the top as above.
      for (int y = int(box.bottom * kFine); y < int(box.top * kFine); y++) {
        std::fill_n(&scan[(kSize - 1 - y) * kSize + int(box.left * kFine)], int((box.right - box.left) * kFine), '\0');
      }
    };
    auto const print = [&](double left, double right, int letters) {
      // A word becomes a row of equal blocks, 6 points high, with half a point of blank behind
      // each. From 30 to 60 with six letters each takes 5 points, of which 4.5 are black. The
      // blanks between words are wider, which is what tells where a word ends.
      double const width = (right - left) / letters;
      for (int i = 0; i < letters; i++) {
        draw({left + i * width, double(bottom), left + (i + 1) * width - 0.5, bottom + 6.0});
      }
    };
    print(10, 22, 2);
    print(wordLeft, wordRight, 6);
    print(next, next + 12, 2);
    draw(rule);
    constexpr char kWord[] = "<</Type/Annot/Subtype/Redact/Rect[30 48 60 58]/QuadPoints[30 58 60 58 30 48 60 48]>>";
    // The moves add up: TO stands at 12, SECRET at 30, and ON at two points before the place where
    // the next word is printed. With 70 for that the last move is 38, to 68.
    TestDocument const document(
        Marked("BT " + std::string(mode) + " /F 10 Tf 12 50 Td (TO) Tj 18 0 Td (SECRET) Tj " +
                   std::to_string(next - 32) + " 0 Td (ON) Tj ET 100 0 0 100 0 0 cm /Pic Do",
               {Stream(scan, "/Subtype/Image/Width 400/Height 400/BitsPerComponent 8/ColorSpace/DeviceGray")}, kWord,
               "", "/Resources<</Font<</F 9 0 R>>/XObject<</Pic 20 0 R>>>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const pixels = Picture(document);
    auto const isDark = [&pixels](int x, int y) { return pixels[(99 - y) * kPixels * kRow + x * kPixels] < 100; };
    // Looks halfway up the letters at each point from 26 to just before the next word. The blocks
    // begin at 27 at the earliest and end at 82 at the latest, so a single letter left at either
    // end is found.
    for (int x = 26; x < next - 3; x++)
      EXPECT_FALSE(isDark(x, bottom + 3)) << x << " of " << wordLeft << " to " << wordRight;
    // The first word has blocks from 10 and 16 on, the next one at its start and 6 points later.
    // One place in each of the four must still be black.
    for (int const x : {12, 20, next + 2, next + 9})
      EXPECT_TRUE(isDark(x, bottom + 3)) << x << " beside " << wordLeft << " to " << wordRight;
    // Without a rule its box is empty, so right is 0, and the corner of the page that is looked at
    // instead must be white. With one, its lower left corner must have stayed black.
    EXPECT_EQ(isDark(int(rule.left), int(rule.bottom)), rule.right > 0);
  }
}

// Recognised letters lie beside what is printed, or too close around it. Many scans are cut into strips.
TEST(Redaction, TakesLettersOfScansAsAWhole) {
  // Four samples for a point, the same as the page is drawn with, so places on the page match
  // samples of the scan.
  constexpr int kFine = 4, kSize = 100 * kFine;
  // Each case has boxes for what is printed, a recognised text whose letters lie a little beside
  // them, and points to look at afterwards. In the first the letters are 10 points wide from 14
  // on, so the third is recognised from 34 to 44 while it is printed from 30.5 to 39.5, in two
  // halves. The mark from 34 to 54 means the third and fourth, and both halves of the third have
  // to go.
  struct {
    std::string firstLetter, text, marks;
    std::vector<Box> prints;
    std::vector<Point> gone, left;
  } const tests[] = {
      // Chinese ones may have a blank in the middle that is wider than those around them.
      {"4E00",
       "14 50 Td (ABCDEFG) Tj",
       "[34 60 54 60 34 48 54 48]",
       {{10.5, 50, 19.5, 58},
        {20.5, 50, 29.5, 58},
        {30.5, 50, 34, 58},
        {35.5, 50, 39.5, 58},
        {40.5, 50, 49.5, 58},
        {50.5, 50, 59.5, 58},
        {60.5, 50, 69.5, 58}},
       {{32, 54}, {38, 54}, {42, 54}, {48, 54}},
       {{12, 54}, {22, 54}, {28, 54}, {58, 54}, {62, 54}}},
      // The middle of several lines: what stands beside it is no part of a letter as high as all of them.
      {"4E00",
       "30 60 Td (ABCD) Tj 0 -14 Td (ABCD) Tj 0 -14 Td (ABCD) Tj 0 -14 Td (ABCD) Tj",
       "[30 70 80 70 30 16 80 16]",
       {{12, 60, 44, 68},
        {48, 60, 56, 68},
        {62, 60, 90, 68},
        {12, 46, 44, 54},
        {48, 46, 56, 54},
        {62, 46, 90, 54},
        {12, 32, 44, 40},
        {48, 32, 56, 40},
        {62, 32, 90, 40},
        {12, 18, 44, 26},
        {48, 18, 56, 26},
        {62, 18, 90, 26}},
       {{40, 62}, {52, 50}, {64, 20}},
       {{14, 64}, {22, 20}, {88, 64}, {88, 20}}},
      // Thai ones may be joined, and have signs above them. Even higher is the line above.
      {"0E01",
       "20 50 Td (A) Tj 13 0 Td (B) Tj",
       "[20 59 29 59 20 49 29 49 33 59 42 59 33 49 42 49]",
       {{20, 50, 42, 58}, {34, 60, 38, 61}, {20, 64, 42, 70}},
       {{25, 54}, {31, 54}, {36, 60}},
       {{25, 66}, {36, 66}}},
      {"00D6",
       "20 50 Td (A) Tj",
       "[20 59 29 59 20 49 29 49]",
       {{20, 50, 29, 58}, {22, 60, 27, 61}, {20, 64, 42, 70}},
       {{24, 54}, {24, 60}},
       {{24, 66}}},
      // Two lines below the rule of a table.
      {"00D6",
       "20 50 Td (AAA) Tj 0 -14 Td (AAA) Tj",
       "[20 59 42 59 20 35 42 35]",
       {{10, 60.5, 90, 61.5}, {20, 50, 42, 58}, {20, 36, 42, 44}},
       {{24, 54}, {24, 40}},
       {{15, 60.75}, {30, 60.75}}},
      // Half a line above its own, which goes, and not the one that lies farther away.
      {"0041",
       "20 50 Td (ABC) Tj",
       "[20 59 50 59 20 49 50 49]",
       {{20, 45, 29, 52}, {31, 45, 39, 52}, {41, 45, 50, 52}, {20, 57, 29, 64}, {31, 57, 39, 64}, {41, 57, 50, 64}},
       {{25, 46}, {35, 46}, {48, 46}},
       {{25, 62}, {35, 62}, {48, 62}}},
      // Three cells of a table that were recognised as one word, and the next one.
      {"0031",
       "10 50 Td (ABCD) Tj 74 0 Td (E) Tj",
       "[10 59 50 59 10 49 50 49]",
       {{10, 50, 16, 57}, {54, 50, 60, 57}, {70, 50, 76, 57}, {84, 50, 90, 57}},
       {{13, 54}, {57, 54}, {73, 54}},
       {{87, 54}}},
      // A label whose letters were recognised wider than they are printed, and the answer written beside it.
      {"0041",
       "10 50 Td (ABCDEF) Tj",
       "[10 59 70 59 10 49 70 49]",
       {{10, 50, 34, 57}, {80, 50, 86, 57}},
       {{13, 54}, {32, 54}},
       {{83, 54}}},
      // Between two lines: the words around it tell which one is meant.
      {"0041",
       "10 68 Td (A) Tj 20 0 Td (BCD) Tj 38 0 Td (EF) Tj -58 -12 Td (ABC) Tj 40 0 Td (DEF) Tj -40 -12 Td (AB) Tj 26 0 "
       "Td (C) Tj 16 0 Td (DE) Tj",
       "[10 65 40 65 10 55 40 55]",
       {{10, 62, 20, 69},
        {30, 62, 60, 69},
        {68, 62, 88, 69},
        {10, 50, 40, 57},
        {50, 50, 80, 57},
        {10, 38, 30, 45},
        {36, 38, 46, 45},
        {52, 38, 72, 45}},
       {{25, 52}, {12, 52}, {38, 52}},
       {{15, 67}, {35, 67}, {55, 52}, {25, 43}}},
  };
  for (auto const& [firstLetter, text, marks, prints, gone, left] : tests) {
    SCOPED_TRACE(firstLetter);
    // The same scan is cut into one picture, into 20 strips of 5 points, and into 400 strips of a
    // single row. Letters then lie across many pictures, and the result must be the same.
    for (int const rows : {kSize, 20, 1}) {
      std::string scan(size_t{kSize} * kSize, '\xFF');
      for (Box const& box : prints) {
        for (int y = int(box.bottom * kFine); y < int(box.top * kFine); y++) {
          std::fill_n(&scan[(kSize - 1 - y) * kSize + int(box.left * kFine)], int(box.Width() * kFine), '\0');
        }
      }
      // The text goes before the pictures and paints nothing. The names of the strips are
      // collected in the loop below, together with the objects, so that the resources can list
      // them.
      std::string content = "BT 3 Tr /Own 10 Tf " + text + " ET", names;
      // The font is object 20 and its map 21. The codes from "A" to "G" stand for seven characters
      // in a row, beginning with the first letter of the case, which makes the text Chinese, Thai
      // or Latin without other fonts.
      std::vector<std::string> objects = {
          "<</Type/Font/Subtype/Type1/BaseFont/Own/FirstChar 65/Widths[1000 1000 1000 1000 1000 1000 1000]"
          "/ToUnicode 21 0 R>>",
          Stream("1 begincodespacerange<00><FF>endcodespacerange 1 beginbfrange<41><47><" + firstLetter +
                 ">endbfrange")};
      // Strip by strip from the top. With 20 rows the first strip is 5 points high and stands at
      // (400 - 0 - 20) / 4 = 95.
      for (int row = 0; row < kSize; row += rows) {
        std::string const name = "/Pic" + std::to_string(row), height = std::to_string(rows);
        content += " q 100 0 0 " + std::to_string(double(rows) / kFine) + " 0 " +
                   std::to_string(double(kSize - row - rows) / kFine) + " cm " + name + " Do Q";
        // The number is taken before the strip joins the list. Two objects are there at first, so
        // the first strip is 22, in step with the numbers that Marked gives from 20 on.
        names += name + ' ' + std::to_string(20 + objects.size()) + " 0 R";
        objects.push_back(
            Stream(scan.substr(size_t(row) * kSize, size_t(rows) * kSize),
                   "/Subtype/Image/Width 400/Height " + height + "/BitsPerComponent 8/ColorSpace/DeviceGray"));
      }
      // The mark has a color of its own, a middle gray, so that an area that was filled can be
      // told from paper that was laid bare and from letters that were left.
      TestDocument const document(
          Marked(content, objects, "<</Type/Annot/Subtype/Redact/IC[.5]/Rect[20 48 54 60]/QuadPoints" + marks + ">>",
                 "", "/Resources<</Font<</Own 20 0 R>>/XObject<<" + names + ">>>>"));
      ThrowErrors const throws;
      RARuziv::ApplyRedactions(document, nullptr);
      std::vector<uint8_t> const pixels = Picture(document);
      auto const grayAt = [&pixels](Point at) {
        return pixels[(99 - int(at.y)) * kPixels * kRow + int(at.x) * kPixels];
      };
      // A gray of one half is drawn as 128. The first point has to show it. The others that must
      // go may show this gray or white, so anything above 120 will do, while printed letters stay
      // below 50.
      EXPECT_NEAR(grayAt(gone[0]), 128, 2) << "The color of the mark stands where the letters were: " << rows;
      for (Point const at : gone) EXPECT_GT(grayAt(at), 120) << at.x << ", " << at.y << " in " << rows;
      for (Point const at : left) EXPECT_LT(grayAt(at), 50) << at.x << ", " << at.y << " in " << rows;
    }
  }
}

// What goes beside a mark depends on the recognised text, which only the second page has, or which is "Ö" there.
TEST(Redaction, TakesTheRestsOfLettersWherePagesShareAScan) {
  constexpr int kFine = 4, kSize = 100 * kFine;
  // Both pages draw the same scan and have the same mark, but their recognised texts differ. The
  // point to look at is the part of a letter outside the mark that goes with the text of the
  // second page and not with that of the first.
  struct {
    std::string mark;
    std::vector<Box> prints;
    std::string first, second;
    Point rest;
  } const tests[] = {
      {kMark, {{22, 17, 48, 38}}, "", "22 22 Td (SE) Tj", {35, 19}},
      {"<</Type/Annot/Subtype/Redact/Rect[20 48 54 60]/QuadPoints[20 59 26 59 20 49 26 49]>>",
       {{20, 50, 26, 58}, {21, 60, 25, 61}, {20, 64, 42, 70}},
       "20 50 Td (O) Tj",
       "20 50 Td (\326) Tj",
       {23, 60}},
  };
  for (auto const& [mark, prints, first, second, rest] : tests) {
    SCOPED_TRACE(second);
    // The scan is drawn as in the tests above: black boxes in a white square, rows from the top.
    std::string scan(size_t{kSize} * kSize, '\xFF');
    for (Box const& box : prints) {
      for (int y = int(box.bottom * kFine); y < int(box.top * kFine); y++) {
        std::fill_n(&scan[(kSize - 1 - y) * kSize + int(box.left * kFine)], int(box.Width() * kFine), '\0');
      }
    }
    auto const content = [](std::string const& text) {
      return Stream("BT 3 Tr /F 10 Tf " + text + " ET 100 0 0 100 0 0 cm /Pic Do");
    };
    std::string const page = "<</Type/Page/Parent 2 0 R/Contents ";
    // Objects 5 and 6 are the contents with their texts, 7 and 8 the two marks and 10 the scan. In
    // the font's encoding the octal code 326 is "Ö", whose dots are the second box, above the
    // letter.
    TestDocument const document(MakePdf(
        {"<</Type/Catalog/Pages 2 0 R>>",
         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources<</Font<</F 9 0 R>>/XObject<</Pic "
         "10 0 R>>>>>>",
         page + "5 0 R/Annots[7 0 R]>>", page + "6 0 R/Annots[8 0 R]>>", content(first), content(second), mark, mark,
         "<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding/WinAnsiEncoding>>",
         Stream(scan, "/Subtype/Image/Width 400/Height 400/BitsPerComponent 8/ColorSpace/DeviceGray")}));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    for (int32_t const number : {0, 1}) {
      std::vector<uint8_t> const pixels = Picture(document, number);
      bool const isDark = pixels[(99 - int(rest.y)) * kPixels * kRow + int(rest.x) * kPixels] < 100;
      // The first page must still show the rest and the second must not, so the two can no longer
      // share one picture. A result that depended on which page came first would fail for one of
      // them.
      EXPECT_EQ(isDark, number == 0) << number;
    }
  }
}

// Which letters a font has would tell of those that are gone.
TEST(Redaction, LeavesNoLettersInFonts) {
  Folder const folder;
  std::string const path = folder / "letters.pdf";
  ThrowErrors const throws;
  {
    // The file is made in a block of its own so that the document is closed before it is read
    // again. The same words are redacted twice: here in the document that wrote them, and below
    // after a fresh start from the saved file.
    TestDocument const made(Marked(""));
    Document& document = Document::Of(made);
    LiveContent& live = document.Part<LiveContent>();
    QorObj const page = document.Part<Pages>().At(0);
    Ref<ElementList> const content = live.OfPage(page);
    Ref<Font> const font = FontCalled("Liberation Serif");
    TextSetting setting;
    setting.size = 6;
    // At 34 from the bottom SECRET comes into the mark, which covers 20 to 40. CLEAR is set near
    // the top. Both share one font, which then has seven letters: S, E, C, R, T, L and A.
    for (auto const& [text, top] : {std::pair{u"SECRET", 34}, std::pair{u"CLEAR", 80}}) {
      content->elements.push_back(Lettering(text, font).Set({20, 0, 90, double(top)}, setting));
    }
    // The elements were added directly to the list, so the edit has to be noted by hand before the
    // page can be written. Without writing, the redaction would refuse to run.
    content->lastEdit = NewEdit();
    live.WritePage(page);
    Save(made, Target(SaveFlags::Full | SaveFlags::Copy, path));
    RARuziv::ApplyRedactions(made, nullptr);
    Save(made, Target(SaveFlags::Full | SaveFlags::Copy, folder / "at once.pdf"));
  }
  TestDocument const document(OpenOnDisk(path)), atOnce(OpenOnDisk(folder / "at once.pdf"));
  // The attribute is asked for in place of the page's own entry, since resources may be inherited.
  // The last font with this name is returned, and nothing if there is none.
  auto const fontOf = [](CoreDoc document) {
    QorObj const resources =
        Document::Of(document).Part<Pages>().Attribute(Document::Of(document).Part<Pages>().At(0), Names::Resources);
    Ref<Font> found;
    EnumerateEntries(GetEntry(resources, Names::Font), [&](QorObj, QorObj dictionary) {
      if (Ref<Font> const one = Font::Of(dictionary); one->Name() == "LiberationSerif") found = one;
      return true;
    });
    return found;
  };
  auto const countLetters = [&](CoreDoc document) {
    Ref<Font> const shown = fontOf(document);
    FontProgram const& program = *shown->Program();
    int count = 0;
    // Glyph 0 is skipped because it stands for missing letters. Glyphs without an outline, such as
    // blanks or those that were emptied, do not count.
    for (uint32_t glyph = 1; glyph < program.GlyphCount(); glyph++) count += !program.OutlineOf(glyph).IsEmpty();
    return count;
  };
  // The count falls from 7 to 5, as CLEAR needs C, L, E, A and R. S and T were in the word that is
  // gone and nowhere else.
  EXPECT_EQ(countLetters(document), 7);
  EXPECT_TRUE(fontOf(document)->Encode(u"ST"));
  // From here on the font must still be able to write what is shown and must refuse the letters it
  // lost. Before, it could write "ST", so the refusal below comes from the redaction.
  RARuziv::ApplyRedactions(document, nullptr);
  EXPECT_EQ(countLetters(document), 5);
  EXPECT_EQ(countLetters(atOnce), 5);
  EXPECT_TRUE(fontOf(document)->Encode(u"CLEAR"));
  EXPECT_FALSE(fontOf(document)->Encode(u"S"));
}

// ---- Letters that are numbered as they come -------------------------------------------------------------------------

enum class Numbering : uint8_t { Simple, Composite, Short, Type3, NamesAlone, GlyphsAlone, Alphabet };

// The place decides who else may use the font's codes: an object that resources refer to, a
// dictionary written into the resources themselves and so twice in the file, or a font that the
// fields of a form use as well.
enum class FontPlace : uint8_t { OfItsOwn, InResources, InFields };

constexpr char kMoreLetters[] = "bdfhijklmpqrtuvwxyz0123";  // of long codes, so many that they go beyond a blank's

// "SECRET" under the mark, and its letters elsewhere on the page and in a form.
std::string Numbered(Numbering numbering, FontPlace place) {
  // Makes a file whose font numbers its letters in the order of first use, so that the numbers
  // tell the word that came first. Long codes have two bytes, the others one. Composite fonts find
  // glyphs through CIDs, Type 3 fonts through names.
  bool const isLong = numbering == Numbering::Composite, isComposite = isLong || numbering == Numbering::Short,
             isType3 = numbering == Numbering::Type3 || numbering == Numbering::NamesAlone;
  std::string const others = isLong ? kMoreLetters : "";
  std::string letters = isLong ? "SECRT LANO" + others : "SECRTLANO ";  // a blank of one byte stays where it belongs
  // The blank at the end is left out of the sorting and keeps its place, so the letters become
  // ACELNORST and the blank. This is the one kind whose numbers tell nothing from the start.
  if (numbering == Numbering::Alphabet) std::sort(letters.begin(), letters.end() - 1);
  FontProgram const& whole = *FontCalled("Liberation Serif")->Program();
  // A letter's code is its place in the list plus one: S is 1, E 2, C 3, R 4 and T 5. In the two
  // kinds where only names or glyphs are numbered, the code is the character itself. The blank is
  // its own code too, unless codes are long.
  auto const codeOf = [&](char letter) {
    bool const isItself =
        (letter == ' ' && !isLong) || numbering == Numbering::GlyphsAlone || numbering == Numbering::NamesAlone;
    return isItself ? uint32_t(letter) : uint32_t(letters.find(letter) + 1);
  };
  // Writes text as hex codes, so SECRET becomes <010203040205> with codes of one byte, and 24
  // digits with long ones.
  auto const spell = [&](std::string_view text) {
    std::string codes = "<";
    for (char const letter : text) {
      char code[8];
      std::snprintf(code, sizeof code, isLong ? "%04X" : "%02X", codeOf(letter));
      codes += code;
    }
    return codes + '>';
  };
  std::vector<uint32_t> glyphs, codes;
  // Simple fonts list a width for each of the 256 codes, mostly 0. Composite ones get a list by
  // code in place of this.
  std::vector<std::string> widths(isComposite ? 0 : 256, "0");
  std::string toUnicode = "1 begincodespacerange<", cids, names, procedures;
  toUnicode += isLong ? "0000><FFFF>" : "00><FF>";
  toUnicode += "endcodespacerange " + std::to_string(letters.size()) + " beginbfchar";
  // The first three places are kept for the font, its program and its map to text, objects 20 to
  // 22. Glyph procedures and the CMap come behind them, so their numbers begin at 23.
  std::vector<std::string> more(3);
  for (char const letter : letters) {
    uint32_t const code = codeOf(letter);
    glyphs.push_back(whole.GlyphOfCharacter(char32_t(letter)));
    codes.push_back(code);
    std::string const width = std::to_string(std::lround(whole.AdvanceOf(glyphs.back()) * 1000));
    if (isComposite) cids += std::to_string(code) + '[' + width + ']';
    if (!isComposite) widths[code] = width;
    char text[8];
    std::snprintf(text, sizeof text, "<%04X>", letter);
    toUnicode += spell({&letter, 1}) + text;
    if (!isType3) continue;
    // Names follow the order of first use even where the codes do not: g1 is the S. The glyph for
    // each letter is a bar whose width is five times its character code, 415 for S and 345 for E,
    // so that pictures show when two have been exchanged. The blank has no width at all.
    std::string const name = "/g" + std::to_string(letters.find(letter) + 1);
    names += ' ' + std::to_string(code) + name;
    procedures += name + ' ' + std::to_string(20 + more.size()) + " 0 R";
    more.push_back(Stream(width + " 0 d0 0 0 " + std::to_string(letter == ' ' ? 0 : letter * 5) + " 500 re f"));
  }
  // The program has its glyphs in the same order. Simple fonts also need a table from codes to
  // glyphs in it, for which the codes are handed over. Composite ones need none.
  std::string const program = OrderTrueType(whole, glyphs, isComposite ? std::vector<uint32_t>() : codes);
  std::string simple = "/FirstChar 0/LastChar 255/Widths[";
  for (std::string const& width : widths) simple += width + ' ';
  simple += ']';
  std::string const descriptor =
      "/FontDescriptor<</Type/FontDescriptor/FontName/ABCDEF+Known/Flags 4/FontFile2 21 0 R>>";
  more[0] = "<</Type/Font/ToUnicode 22 0 R";
  if (isComposite) {
    // For short codes this CMap turns a single byte into the CID of the same number. It takes the
    // number 23 with long codes as well, although these use Identity-H.
    more.push_back(Stream("1 begincodespacerange<00><FF>endcodespacerange 1 begincidrange<00><FF>0 endcidrange",
                          "/Type/CMap/CMapName/A"));
    more[0] += std::string("/Encoding") + (isLong ? "/Identity-H" : " 23 0 R") +
               "/Subtype/Type0/BaseFont/ABCDEF+Known/DescendantFonts[<</Type/Font/Subtype/CIDFontType2"
               "/BaseFont/ABCDEF+Known/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/W[" +
               cids + ']' + descriptor + ">>]>>";
  } else if (isType3) {
    more[0] += "/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[.001 0 0 .001 0 0]/Resources<<>>" + simple +
               "/Encoding<</Differences[" + names + "]>>/CharProcs<<" + procedures + ">>>>";
  } else {
    more[0] += "/Subtype/TrueType/BaseFont/ABCDEF+Known" + simple + descriptor + ">>";
  }
  more[1] = Stream(program);
  more[2] = Stream(toUnicode + "endbfchar");
  // In the resources, the font is written out in full, here and once more in the form, so that the
  // same program has two dictionaries. Otherwise both places refer to object 20.
  std::string const fonts = "/Resources<</Font<</K " + (place == FontPlace::InResources ? more[0] : "20 0 R") + ">>";
  // A form with the word ROAST, which uses the letter O that the page itself does not, and the
  // further letters for long codes. It lies above the mark, at 55 and 46.
  more.push_back(Stream("BT /K 6 Tf 20 55 Td [" + spell("ROAST") + "] TJ 0 -9 Td " + spell(others) + " Tj ET",
                        "/Subtype/Form/BBox[0 0 99 99]" + fonts + ">>"));
  // The first word stands under the mark, the next two at 70. They take the font from the first
  // text, as they set none. The form was added last, so its number is 19 plus the length of the
  // list.
  return Marked("BT /K 6 Tf 3 Tw 20 26 Td " + spell("SECRET") + " Tj ET BT 20 70 Td " + spell("TREE LANCES") +
                    " Tj ET BT <> Tj ET /Own Do",
                more, kMark,
                place == FontPlace::InFields ? "/AcroForm<</Fields[]/DA(/K 9 Tf)/DR<</Font<</K 20 0 R>>>>>>" : "",
                fonts + "/XObject<</Own " + std::to_string(19 + more.size()) + " 0 R>>>>");
}

// Of a Type 3 glyph: such as "g12", or "signBC" once it has a new one.
uint32_t NumberInName(std::string_view name) {
  constexpr std::string_view kNew = "sign";
  bool const isNew = name.substr(0, kNew.size()) == kNew;
  uint32_t number = 0;
  // Digits count from "0" in the old names and from "A" in new ones. In "signBC" the B is 1 and
  // the C is 2, which gives 12, as does "g12".
  for (char const digit : name.substr(isNew ? kNew.size() : 1)) number = number * 10 + (digit - (isNew ? 'A' : '0'));
  return number;
}

// The letters that the first page shows, by font and text, with their codes and glyphs, or the numbers in the names of
// these.
using Numbers = std::map<std::pair<uint64_t, std::u16string>, std::pair<uint32_t, uint32_t>>;
Numbers NumbersOf(CoreDoc doc) {
  // Collects from the text that the interpreter shows, so letters in forms are found too. A letter
  // that appears more than once replaces its own entry, which is the same as long as the font has
  // one code for it.
  struct Reader : Sink {
    void TakeText(ShownText const& text) override {
      Font const& font = *text.state.text.font;
      for (ShownText::Piece const& piece : text.pieces) {
        // Each call takes one code from the front of the rest, of as many bytes as the font wants,
        // until nothing is left. Blanks are passed over, as their code does not follow the
        // alphabet.
        for (std::string_view rest = piece.string; !rest.empty();) {
          FontCode const code = font.Next(rest);
          bool const isType3 = font.Type() == FontKind::Type3;
          uint32_t const glyph = isType3 ? NumberInName(font.GlyphNameOf(uint8_t(code.value))) : font.GlyphOf(code);
          if (!Font::IsBlank(code))
            all[{font.Dictionary().value, std::u16string(font.TextOf(code))}] = {code.value, glyph};
        }
      }
    }
    Numbers all;
  } numbers;
  Interpreter(Document::Of(doc), numbers).RunPage(Document::Of(doc).Part<Pages>().At(0));
  return numbers.all;
}

// Whether the numbers follow the alphabet, as those of whole fonts do.
bool IsAlphabetical(CoreDoc doc) {
  // The map is sorted by font and then by text, so going through it goes through the alphabet.
  // Codes and glyphs must both grow at each step; 1, 1 and then 3, 2 will do, while 3, 2 and then
  // 4, 2 will not.
  std::pair<uint32_t, uint32_t> last{0, 0};
  uint64_t font = 0;
  for (auto const& [letter, numbers] : NumbersOf(doc)) {
    // A new font begins its count anew. The exchange stores the font for the next round and
    // answers what the former one was.
    if (std::exchange(font, letter.first) != letter.first) last = {0, 0};
    if (numbers.first <= last.first || numbers.second <= last.second) return false;
    last = numbers;
  }
  return true;
}

// What callers hold who have gone through all that content draws.
std::vector<CoreElement> HeldElements(CoreContent content) {
  // Goes into forms and containers and returns what is drawn at the bottom, in its order. An
  // element that has content of its own is not returned itself, only what is in it.
  std::vector<CoreElement> elements;
  for (int32_t i = 0; i < ZURIdidRead::GetElementCount(content); i++) {
    CoreElement const element = ZURIdidRead::GetElement(content, i);
    // The reference is added before anything else is asked for, so that the element stays valid
    // for its holder while the page is rewritten. Forms and containers on the way are held as
    // well.
    ZURIdidRead::AddReference(element);
    CoreContent inner;
    if (ZURIdidRead::GetElementType(element) == ElementType::Form) inner = ZURIdidWrite::GetFormContent(element);
    if (ZURIdidRead::GetElementType(element) == ElementType::Container) {
      inner = ZURIdidRead::GetContainerContent(element);
    }
    std::vector<CoreElement> const parts = inner ? HeldElements(inner) : std::vector<CoreElement>{element};
    elements.insert(elements.end(), parts.begin(), parts.end());
  }
  return elements;
}

// Answers how many refuse it.
ptrdiff_t MoveUp(std::vector<CoreElement> const& elements) {
  ThrowErrors const throwing;
  return std::count_if(elements.begin(), elements.end(), [](CoreElement element) {
    // Moves each element by one point up and counts those that throw. An element that refuses
    // keeps its matrix, since the change was made to a copy and is set in one call.
    DoubleMatrix matrix;
    ZURIdidRead::GetMatrixDouble(element, &matrix);
    matrix.v += 1;
    return StatusOf([&] { ZURIdidWrite::SetMatrixDouble(element, &matrix); }) != EngineError::None;
  });
}

// Callers who have kept elements go on editing them, also those that have lost something. What has gone refuses it.
TEST(Redaction, LeavesElementsToTheirHolders) {
  // The number says how many of the held elements must refuse an edit afterwards. A text that has
  // lost a part of its letters still accepts one. Only in the fourth case has a whole text object
  // gone.
  constexpr struct {
    char const* content;
    int gone;
  } kCases[] = {
      {"BT /F 10 Tf 10 26 Td (ABSECRET) Tj ET BT 10 70 Td (KEPT) Tj ET", 0},
      {"BT /F 10 Tf 20 26 Td (SECRETAB) Tj ET 0 5 9 9 re f", 0},
      {"BT /F 10 Tf 20 26 Td (SECRET) Tj 5 44 Td (KEPT) Tj ET", 0},
      {"BT /F 10 Tf 20 26 Td (SECRET) Tj ET BT 10 70 Td (KEPT) Tj ET", 1},
      {"/Span BMC BT /F 10 Tf 10 26 Td (ABSEC) Tj ET EMC /Span BMC BT 35 26 Td (RETAB) Tj ET 0 5 9 9 re f EMC", 0},
      {"BT /F 10 Tf 1 .2 -.2 1 10 26 Tm (ABSECRETAB) Tj ET", 0},
      {"BT /F 10 Tf 5 60 Td (SHOWN) Tj 10 -34 Td (ABSECRET) Tj 5 44 Td (KEPT) Tj ET 0 5 9 9 re f", 0},
  };
  for (auto const& [content, gone] : kCases) {
    SCOPED_TRACE(content);
    TestDocument const document(Marked(content));
    CorePage const page = RARuziv::AcquirePage(document, 0);
    std::vector<CoreElement> const held = HeldElements(PagePDEContent::AcquireContent(page, 0));
    EXPECT_EQ(MoveUp(held), 0);  // each run of a text is written as one of its own
    // The first move is written before the redaction, which refuses to run while edits wait. The
    // texts then stand one point higher, at 27 in place of 26, still under the mark.
    PagePDEContent::WriteContent(page, 0);
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const after = Picture(document);
    EXPECT_EQ(MoveUp(held), gone);
    PagePDEContent::WriteContent(page, 0);
    std::vector<uint8_t> const moved = Picture(document);
    // One point is 4 rows. The picture from its fifth row on must equal the moved one from its
    // first, which shows that each part that is left has moved once, including those on which the
    // redaction split a text.
    EXPECT_TRUE(std::equal(after.begin() + kPixels * kRow, after.end(), moved.begin()));
  }
  // What would come into content that has gone would be lost.
  TestDocument const document(Marked("/M /M BDC BT /F 10 Tf 20 26 Td (SECRET) Tj ET EMC 0 5 9 9 re f"));
  // The container holds only the word under the mark and so goes from the page. Its inner content
  // is held with a reference from before.
  CoreContent const page = PagePDEContent::AcquireContent(RARuziv::AcquirePage(document, 0), 0);
  CoreContent const held = ZURIdidRead::GetContainerContent(ZURIdidRead::GetElement(page, 0));
  ZURIdidRead::AddReference(held);
  RARuziv::ApplyRedactions(document, nullptr);
  ThrowErrors const throwing;
  // After that the first element of the page is the path. Putting it into the content that has
  // gone must fail openly, as nothing would ever draw or save it from there.
  CoreElement const path = ZURIdidRead::GetElement(page, 0);
  EXPECT_FAILS(Unsupported, ZURIdidWrite::InsertElement(held, ContentPosition::Last, path));
}

// With the first word gone, "E" is still 2, "C" 3, "R" 4 and "T" 5, although all of them are shown elsewhere.
TEST(Redaction, LeavesNoOrderOfFirstUse) {
  constexpr FontPlace kPlaces[] = {FontPlace::OfItsOwn, FontPlace::InResources, FontPlace::InFields};
  // Seven kinds of numbering times three places for the font make 21 rounds: the quotient by 3 is
  // the kind, the remainder the place. Round 7 is a font with short codes that is written into the
  // resources.
  for (int test = 0; test < 7 * 3; test++) {
    auto const numbering = static_cast<Numbering>(test / 3);
    FontPlace const place = kPlaces[test % 3];
    SCOPED_TRACE(std::to_string(test / 3) + ' ' + std::to_string(test % 3));
    TestDocument const document(Numbered(numbering, place));
    ThrowErrors const throws;
    // Checks the file before the redaction too. Only the sorted kind may be in order by then, else
    // the test would prove nothing for the others.
    EXPECT_EQ(IsAlphabetical(document), numbering == Numbering::Alphabet);
    std::vector<uint8_t> const before = Picture(document);
    QorObj const page = Document::Of(document).Part<Pages>().At(0);
    // The font, the page's content and its elements are taken before the redaction, as a caller
    // would have them who goes on working with the document.
    Ref<Font> const held = Font::Of(GetEntry(GetEntry(GetEntry(page, Names::Resources), Names::Font), MakeAtom("K")));
    CorePage const corePage = RARuziv::AcquirePage(document, 0);
    std::vector<CoreElement> const texts = HeldElements(PagePDEContent::AcquireContent(corePage, 0));
    RARuziv::ApplyRedactions(document, nullptr);
    EXPECT_TRUE(IsAlphabetical(document));
    if (numbering == Numbering::GlyphsAlone && place == FontPlace::OfItsOwn) {
      // The map to text must be sorted as well. "T" is the first letter of what remains, so if its
      // entry came before that of "A", the map would still follow the order of use.
      std::string const all = Saved(document);  // "T" is shown first
      EXPECT_LT(all.find("<41><0041>"), all.find("<54><0054>"));
    }
    // Callers who have kept the font would write its old codes.
    bool const hasNewCodes = numbering != Numbering::GlyphsAlone && place != FontPlace::InResources;
    // The held font would write the byte 1 for what was S. When codes have been given anew this
    // must be refused. It is accepted where codes were not changed, or where the font stood in the
    // resources themselves.
    EXPECT_EQ(StatusOf([&] { UseFont(Document::Of(document).Store().Handle(), *held, "\1"); }),
              hasNewCodes ? EngineError::Unsupported : EngineError::None);
    std::vector<uint8_t> const after = Picture(document);
    int painted = 0, changed = 0;
    // The first 60 points from the top are the part of the page above the mark. There the letters
    // must look the same although their codes and glyphs are new ones, and enough of them must be
    // there for this to mean something.
    for (int i = 0; i < 60 * kPixels * kRow; i++) {
      painted += after[i] < 128;
      changed += std::abs(after[i] - before[i]) > 2;
    }
    EXPECT_GT(painted, 500);
    EXPECT_EQ(changed, 0);
    std::u16string text;
    PageWords const words = FindWords(Document::Of(document), page, {});
    for (auto const& word : words.words) text += std::u16string(words.TextOf(word)) + u' ';
    bool const isLong = numbering == Numbering::Composite;
    // The words must also read as before, through the new map. Long codes add the word with the
    // many further letters.
    EXPECT_EQ(text, u"TREE LANCES ROAST " + (isLong ? DecodeTextString(kMoreLetters) + u' ' : u""));
    // Other readers take a letter with the code 32 for a blank, also in fonts with longer codes.
    for (auto const& [letter, numbers] : NumbersOf(document)) EXPECT_TRUE(!isLong || numbers.first != 32);
    // Of the held texts only the first word refuses to move. The others accept the edit and are
    // written with the new codes, so the picture moves up by 4 rows without a change.
    EXPECT_EQ(MoveUp(texts), 1);  // the first word
    PagePDEContent::WriteContent(corePage, 0);
    std::vector<uint8_t> const moved = Picture(document);
    EXPECT_TRUE(std::equal(after.begin() + kPixels * kRow, after.end(), moved.begin()));
  }
}

// Although their looks have got new codes, which no caller has drawn.
TEST(Redaction, LeavesFieldsToBeFilledIn) {
  ThrowErrors const throws;
  Folder const folder;
  std::string const path = folder / "form.pdf";
  {
    TestDocument const made(Numbered(Numbering::Simple, FontPlace::OfItsOwn));
    // Makes a text field by hand whose look is the form Own, which uses the numbered font. It is
    // added behind the mark, as the second annotation.
    QorObj const page = made.Object(3), forms = GetEntry(GetEntry(page, Names::Resources), Names::XObject),
                 field = NewDictionary(GetStore(page), Indirect::Yes), looks = NewDictionary({});
    PutEntry(looks, Names::N, GetEntry(forms, MakeAtom("Own")));
    PutEntry(field, Names::AP, looks);
    PutEntry(field, Names::Subtype, NewName({}, Names::Widget));
    PutEntry(field, Names::FT, NewName({}, Names::Tx));
    PutEntry(field, Names::Rect, NewBox({}, {55, 55, 99, 99}));
    InsertItem(GetEntry(page, Names::Annots), 1, field);
    // The document is saved and opened again, so nothing remembers that a caller has drawn the
    // look.
    Save(made, Target(SaveFlags::Full | SaveFlags::Copy, path));
  }
  TestDocument const document(OpenOnDisk(path));
  RARuziv::ApplyRedactions(document, nullptr);
  QorObj const page = Document::Of(document).Part<Pages>().At(0);
  // The mark has gone, so the field is the first annotation now. It gets a value that its look
  // does not show. Though the redaction has rewritten that look, it must not count as one that a
  // caller drew, and so has to be drawn anew when the file is saved.
  PutEntry(GetItem(GetEntry(page, Names::Annots), 0), Names::V, NewString({}, "new"));
  EXPECT_NE(TextForOthers(document).find("new"), std::string::npos);
}

// They hold what they have got from this one, and write it again with their next edit. It does not come back here.
TEST(Redaction, LeavesOtherDocumentsWhatTheyHave) {
  constexpr FontPlace kPlaces[] = {FontPlace::OfItsOwn, FontPlace::InResources, FontPlace::InFields};
  std::vector<std::string> files;
  // The files cover the 21 fonts of the tests above, a picture under the mark, and a form.
  for (int test = 0; test < 7 * 3; test++)
    files.push_back(Numbered(static_cast<Numbering>(test / 3), kPlaces[test % 3]));
  files.push_back(Marked("30 0 0 20 20 20 cm /Pic Do",
                         {Stream("\1\2", "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray")},
                         kMark, "", "/Resources<</XObject<</Pic 20 0 R>>>>"));
  files.push_back(Marked("/Own Do"));
  for (std::string const& file : files) {
    SCOPED_TRACE(&file - files.data());
    // The second document is an empty page of the same size, without a mark.
    TestDocument const document(file),
        other(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
                       "<</Type/Page/Parent 2 0 R>>"}));
    ThrowErrors const throws;
    CorePage const page = RARuziv::AcquirePage(document, 0), otherPage = RARuziv::AcquirePage(other, 0);
    CoreContent const content = PagePDEContent::AcquireContent(page, 0),
                      copies = PagePDEContent::AcquireContent(otherPage, 0);
    // Each element is cloned into the other document and written there before the first one is
    // redacted. The copies may still share fonts, pictures or forms with their source.
    for (int32_t i = 0; i < ZURIdidRead::GetElementCount(content); i++) {
      CoreElement const copy = ZURIdidWrite::CloneElement(ZURIdidRead::GetElement(content, i), CloneFlags::None);
      ZURIdidWrite::InsertElement(copies, ContentPosition::Last, copy);
    }
    PagePDEContent::WriteContent(otherPage, 0);
    std::vector<uint8_t> const before = Picture(other);
    RARuziv::ApplyRedactions(document, nullptr);
    CoreElement const first = ZURIdidRead::GetElement(copies, 0);
    // Moving the element makes the page be written again, now that the source has lost its letters
    // or samples. The picture has to differ, else the edit did not arrive.
    MoveUp({first});
    PagePDEContent::WriteContent(otherPage, 0);
    std::vector<uint8_t> const moved = Picture(other);
    EXPECT_NE(moved, before);
    DoubleMatrix matrix;
    ZURIdidRead::GetMatrixDouble(first, &matrix);
    // Takes the move back, after which the page must look to the pixel as before the redaction. A
    // copy that had followed its source would show gaps or wrong letters here.
    matrix.v -= 1;
    ZURIdidWrite::SetMatrixDouble(first, &matrix);
    PagePDEContent::WriteContent(otherPage, 0);
    EXPECT_EQ(Picture(other), before);
  }
}

// Such as letterheads that go onto other pages later. Each takes the place of its original.
TEST(Redaction, LeavesCopiesOfFormsTheirText) {
  constexpr FontPlace kPlaces[] = {FontPlace::OfItsOwn, FontPlace::InResources, FontPlace::InFields};
  for (int test = 0; test < 7 * 3; test++) {
    SCOPED_TRACE(test);
    TestDocument const document(Numbered(static_cast<Numbering>(test / 3), kPlaces[test % 3]));
    ThrowErrors const throws;
    CorePage const page = RARuziv::AcquirePage(document, 0);
    // Answers the page's content and the place of its last element, which is the form in these
    // files. It is asked for again after the redaction, as the number of elements has changed.
    auto const last = [&] {
      CoreContent const content = PagePDEContent::AcquireContent(page, 0);
      return std::make_pair(content, ZURIdidRead::GetElementCount(content) - 1);
    };
    auto const [before, number] = last();
    // The form is cloned before the redaction and so knows the old codes of its font.
    CoreElement const copy = ZURIdidWrite::CloneElement(ZURIdidRead::GetElement(before, number), CloneFlags::None);
    RARuziv::ApplyRedactions(document, nullptr);
    std::vector<uint8_t> const shown = Picture(document);
    auto const [after, place] = last();
    ZURIdidWrite::RemoveElement(after, place);
    PagePDEContent::WriteContent(page, 0);
    // Without the form the picture must differ, which proves that the comparison below sees it.
    // With the copy in its place the page must look as it did, so the copy has to write the new
    // codes.
    EXPECT_NE(Picture(document), shown);
    ZURIdidWrite::InsertElement(after, ContentPosition::Last, copy);
    PagePDEContent::WriteContent(page, 0);
    EXPECT_EQ(Picture(document), shown);
  }
  // Letters that went from the font, since nothing showed them any more, do not come back.
  TestDocument const document(Numbered(Numbering::Simple, FontPlace::OfItsOwn));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);
  int32_t const last = ZURIdidRead::GetElementCount(content) - 1;
  CoreElement const copy = ZURIdidWrite::CloneElement(ZURIdidRead::GetElement(content, last), CloneFlags::None);
  // In this part the form is taken off the page first. It was the only place with the letter O, in
  // ROAST, so the redaction drops O from the font.
  ZURIdidWrite::RemoveElement(content, last);
  PagePDEContent::WriteContent(page, 0);
  RARuziv::ApplyRedactions(document, nullptr);
  ZURIdidWrite::InsertElement(PagePDEContent::AcquireContent(page, 0), ContentPosition::Last, copy);
  // The copy wants that letter back. Writing has to fail then, rather than show a blank or a wrong
  // letter.
  EXPECT_FAILS(Unsupported, PagePDEContent::WriteContent(page, 0));
}

// Where content is damaged, they may show what is no text here.
TEST(Redaction, LeavesTextReadableToOtherReaders) {
  TestDocument const document(Numbered(Numbering::Simple, FontPlace::OfItsOwn));
  ThrowErrors const throws;
  Document& opened = Document::Of(document);
  QorDoc const store = opened.Store().Handle();
  QorObj const first = opened.Part<Pages>().At(0), second = opened.Part<Pages>().At(1);
  // The second page gets the same resources and a content that is damaged: the word "lects" stands
  // in the array without brackets. Some readers skip it, others may stop there or show something.
  PutEntry(second, Names::Resources, Copy(GetEntry(first, Names::Resources), store, Indirect::Yes));
  PutEntry(second, Names::Contents, NewFlateStream(store, "BT /K 6 Tf [<0203> lects <04>] TJ ET"));
  RARuziv::ApplyRedactions(document, nullptr);
  // Where content cannot be read with certainty, giving new codes could spoil text that others
  // still read. The font therefore has to keep its old numbers, in the order of first use.
  EXPECT_FALSE(IsAlphabetical(document));  // the codes are the old ones
}

// Such as "FT", which would tell the kind of a form field.
TEST(Redaction, LeavesFontsWhateverPagesCallThem) {
  // The font has the name FT, which is also a key that says what kind a field is, and MediaBox, a
  // key of pages. One text in it goes and one stays, so the name is still needed.
  TestDocument const document(Marked("BT /FT 9 Tf 20 26 Td (gone) Tj 0 44 Td (stays) Tj ET",
                                     {"<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"}, kMark, "",
                                     "/Resources<</Font<</FT 20 0 R/MediaBox 20 0 R>>>>"));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  QorObj const page = Document::Of(document).Part<Pages>().At(0);
  // The entry must still be there under its name. It is a name that a page has given to a font,
  // and not a statement about a field.
  EXPECT_TRUE(HasEntry(GetEntry(GetEntry(page, Names::Resources), Names::Font), Names::FT));
}

// Browsers write a large font as several of Type 3. Other readers take the size of each from its first letter.
TEST(Redaction, LeavesWordsWholeWhoseFontsHaveNoSize) {
  // A Type 3 font with four glyphs that look the same, whose widths and texts come from the
  // caller. Code 0 has no entry in the maps of the first two.
  auto const part = [](char const* texts, char const* widths) {
    return std::string("<</Type/Font/Subtype/Type3/FontBBox[0 0 900 700]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 0") +
           "/LastChar 3/Widths[" + widths + "]/Encoding<</Differences[0/g0/g1/g2/g3]>>/CharProcs<</g0 16 0 R" +
           "/g1 16 0 R/g2 16 0 R/g3 16 0 R>>/Resources<<>>/ToUnicode " + texts + ">>";
  };
  auto const texts = [](std::string const& letters) {
    return Stream("1 begincodespacerange<00><FF>endcodespacerange 1 beginbfrange" + letters + "endbfrange");
  };
  TestDocument const document(
      Marked("BT /A 9 Tf 20 26 Td <03> Tj /B 9 Tf <03> Tj ET BT /A 9 Tf 20 66 Td <01> Tj /B 9 Tf <01> Tj /A 9 Tf <02> "
             "Tj /B 9 Tf <02> Tj ET BT /C 9 Tf 20 26 Td <00> Tj .5 Tc 0 24 Td <01020201030102> Tj ET",
             {part("23 0 R", "280 940 720 560"), part("24 0 R", "280 250 280 610"), part("25 0 R", "600 600 500 100"),
              texts("<01><03>[<0057><0044><0053>]"), texts("<01><03>[<0049><0045><0054>]"),
              texts("<00><03>[<0053><0044><0045><0020>]")},
             kMark, "", "/Resources<</Font<</A 20 0 R/B 21 0 R/C 22 0 R>>>>"));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  std::string const text = TextForOthers(document);
  // Another program has to read the first line as one word and the second as two. If the first
  // glyph of each font had been replaced by an empty one, that program would guess another size
  // and part the words wrongly.
  EXPECT_EQ(text.substr(0, text.find('\n')), "WIDE");
  EXPECT_NE(text.find("DEED DE"), text.npos) << text;
}

// Charts of Matplotlib, whose other readers measure fonts by the letter that is called "m".
TEST(Redaction, LeavesWordsWholeAlongSlantedLines) {
  std::string widths, names, glyphs;
  // The font covers the codes 78 to 120, from "N" to "x". Letters that are not used have a width
  // of 0 and no glyph, as in a chart's own font.
  for (char letter = 'N'; letter <= 'x'; letter++) {
    static std::map<char, int> const kWidths = {{'N', 748}, {'i', 278}, {'l', 278}, {'m', 974},
                                                {'o', 612}, {'v', 592}, {'x', 592}};
    auto const known = kWidths.find(letter);
    widths += std::to_string(known == kWidths.end() ? 0 : known->second) + " ";
    if (known == kWidths.end()) continue;
    names += std::to_string(letter) + "/" + letter + " ";
    glyphs += std::string("/") + letter + " 16 0 R";
  }
  // The word "ox" goes, "mil" and the slanted "Nov" stay. The matrix turns the latter by 30
  // degrees, as .866 and .5 are the cosine and sine.
  TestDocument const document(Marked(
      "BT /D 12 Tf 20 26 Td (ox) Tj 0 60 Td (mil) Tj .866 .5 -.5 .866 50 50 Tm (Nov) Tj ET",
      {"<</Type/Font/Subtype/Type3/FontBBox[0 0 900 700]/FontMatrix[.001 0 0 .001 0 0]/Encoding<</Differences[" +
       names + "]>>/CharProcs<<" + glyphs + ">>/Resources<<>>/FirstChar 78/LastChar 120/Widths[" + widths + "]>>"},
      kMark, "", "/Resources<</Font<</D 20 0 R>>>>"));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  std::string const text = TextForOthers(document);
  // The word must still come out in one piece. Since other programs measure by "m", its width of
  // 974 has to stay known under that name.
  EXPECT_NE(text.find("Nov"), text.npos) << text;
}

TEST(Redaction, LeavesWordsPartedWhoseFontSaysNoWidths) {
  // Runs once with a font that says no widths at all and once with one that lacks some of them.
  // The mark, which is given with the page, lies over the first word.
  for (LeftOut const widths : {LeftOut::AllWidths, LeftOut::SomeWidths}) {
    TestDocument const document(
        PdfWithoutWidths("Smith ill at ease", widths, "/Annots[<</Type/Annot/Subtype/Redact/Rect[20 195 48 210]>>]"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    PageWords const left = FindWords(Document::Of(document), Document::Of(document).Part<Pages>().At(0), {});
    std::vector<std::u16string_view> words;
    for (Word const& word : left.words) words.push_back(left.TextOf(word));
    // The letters must still be grouped into the same three words. A gap that was written for the
    // removed word must not depend on widths that the font does not say, or the blanks would
    // shift.
    EXPECT_EQ(words, (std::vector<std::u16string_view>{u"ill", u"at", u"ease"}));
  }
}

// Fonts that say nothing of their letters mostly have them where everybody has.
TEST(Redaction, LeavesTextReadableWhoseFontDoesNotExplainIt) {
  TestDocument const document(Numbered(Numbering::GlyphsAlone, FontPlace::OfItsOwn));
  ThrowErrors const throws;
  Document& opened = Document::Of(document);
  QorObj const first = opened.Part<Pages>().At(0), second = opened.Part<Pages>().At(1);
  QorObj const resources = GetEntry(first, Names::Resources);
  // The map to text is removed before the page's resources are copied, so neither page explains
  // its codes. They are plain characters here, which many readers assume.
  RemoveEntry(GetEntry(GetEntry(resources, Names::Font), MakeAtom("K")), Names::ToUnicode);
  PutEntry(second, Names::Resources, Copy(resources, opened.Store().Handle(), Indirect::Yes));
  PutEntry(second, Names::Contents,
           NewFlateStream(opened.Store().Handle(), "BT /K 6 Tf 9 50 Td (LANCES\037ROAST) Tj ET"));
  RARuziv::ApplyRedactions(document, nullptr);
  std::string const all = Saved(document);
  // The codes must still be the characters themselves. Renumbered by the alphabet and without a
  // map, the second page's text could not be read any more.
  EXPECT_NE(all.find("(LANCES"), all.npos) << all;
}

// Many printer drivers write no more than the numbers of glyphs, which are the same in most fonts.
TEST(Redaction, LeavesTextReadableThatOnlyTheOrderOfGlyphsTells) {
  // Writes glyph numbers as common TrueType fonts have them, 29 less than the character: A is 65 -
  // 29 = 36, or 0024. The font has no map to text.
  auto const spell = [](std::string_view text) {
    std::string codes = "<";
    for (char const letter : text) {
      char code[8];
      std::snprintf(code, sizeof code, "%04X", letter - 29);
      codes += code;
    }
    return codes + "> Tj";
  };
  TestDocument const document(
      Marked("BT /K 10 Tf 20 26 Td " + spell("SECRET") + " 0 44 Td " + spell("BALANCES") + " ET",
             {"<</Type/Font/Subtype/Type0/BaseFont/Known/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype"
              "/CIDFontType2/BaseFont/Known/DW 500/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>"
              "/FontDescriptor<</Type/FontDescriptor/FontName/Known/Flags 4/FontFile2 21 0 R>>>>]>>",
              Stream(std::string(FontCalled("Liberation Serif")->Program()->Bytes()))},
             kMark, "", "/Resources<</Font<</K 20 0 R>>>>"));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  std::u16string letters;
  for (auto const& [letter, numbers] : NumbersOf(document)) letters += letter.second;
  // The letters of BALANCES in order, each once. Whatever numbers they have now, their text must
  // be found, though it could be told only from the order of glyphs before. R and T, which are
  // gone, must not appear.
  EXPECT_EQ(letters, u"ABCELNS");
}

TEST(Redaction, LeavesLigaturesTheirLetters) {
  // The codes 1, 2 and 3 are the ligature "fi", "n" and "E". The first text, under the mark, is E,
  // fi, n, and what stays is n and fi.
  TestDocument const document(
      Marked("BT /L 10 Tf 20 26 Td (\\003\\001\\002) Tj 0 44 Td (\\002\\001) Tj ET",
             {"<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding<</Differences[1/fi/n/E]>>>>"}, kMark, "",
             "/Resources<</Font<</L 20 0 R>>>>"));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  std::string const all = Saved(document);
  // When codes are new, the name that told the letters may go, so a map has to say them: 0066 is
  // "f" and 0069 is "i", both for the one code.
  EXPECT_NE(all.find("<00660069>"), all.npos) << all;
}

// Converted papers have such ligatures, and those of TeX the parts of large brackets.
TEST(Redaction, GivesNoTextToLettersThatHadNone) {
  // A plain bar serves as the outline for each glyph, since this test is about text and not about
  // looks.
  Path bar;
  bar.Rectangle(0.1, 0, 0.3, 0.7);
  std::string const program =
      EmbedDrawn({{1, "d", 0.5, bar}, {2, "bracetip", 0.6, bar}, {3, "e", 0.55, bar}}, IsComposite::No).bytes;
  std::string const widths = "/FirstChar 1/LastChar 3/Widths[500 600 550]";
  // In the first font the map knows the codes 1 and 2 as "d" and "e" and says nothing of 3. In the
  // second the names of the glyphs tell the text, and "bracetip" stands for none. Either way one
  // of three letters is without text.
  std::vector<std::string> const kCases[] = {
      {"<</Type/Font/Subtype/Type3/FontBBox[0 0 900 700]/FontMatrix[.001 0 0 .001 0 0]" + widths +
           "/Encoding<</Differences[1/B1/B2/B3]>>/CharProcs<</B1 16 0 R/B2 16 0 R/B3 16 0 R>>/ToUnicode 21 0 R>>",
       Stream("1 begincodespacerange<00><FF>endcodespacerange 1 beginbfrange<01><02><0064>endbfrange")},
      {"<</Type/Font/Subtype/Type1/BaseFont/Signs" + widths + "/Encoding<</Differences[1/d/bracetip/e]>>" +
           "/FontDescriptor<</Type/FontDescriptor/FontName/Signs/Flags 4/FontFile3 21 0 R>>>>",
       Stream(program)}};
  for (std::vector<std::string> const& font : kCases) {
    TestDocument const document(Marked("BT /P 10 Tf 20 26 Td <030102> Tj 0 44 Td <010302> Tj ET", font, kMark, "",
                                       "/Resources<</Font<</P 20 0 R>>>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::u16string letters;
    for (auto const& [letter, numbers] : NumbersOf(document)) letters += letter.second + u'|';
    // Each text is followed by a bar, so the letter without text shows as the bar at the front. It
    // sorts first because it is empty. Giving it a made-up character would let other readers find
    // letters that the page does not have.
    EXPECT_EQ(letters, u"|d|e|") << font[0];
  }
}

// Widths and names tell, too, and no other font takes the place of one that cannot be read.
TEST(Redaction, LeavesFontsNoMoreThanIsShown) {
  // The list begins with C, code 67. Of its 18 entries those for C, E, R, S and T are not 0, so it
  // shows which letters the font was made for.
  constexpr char kWidths[] = "[722 0 667 0 0 0 0 0 0 0 0 0 0 0 0 722 667 611]";
  // What is expected follows from the letters that stay. For SEC the list ends with S, code 83,
  // and R in the middle turns to 0. For T alone it has the one entry 611. A font that the fields
  // of a form use keeps its full list, as the fields may need any letter; one that the form merely
  // lists does not.
  struct {
    std::string entries;
    char const* content;
    std::vector<char const*> left;
    char const* catalog = "";
  } const kCases[] = {
      {"",
       "(SECRET) Tj 0 44 Td (SEC) Tj",
       {"/FirstChar 67", "/LastChar 83", "/Widths[722 0 667 0 0 0 0 0 0 0 0 0 0 0 0 0 667]"}},
      {"", "(SECRET) Tj 0 44 Td () Tj", {"/FirstChar 0", "/LastChar 0", "/Widths[0]"}},
      {"", "(SECRET) Tj ET /Heir Do BT", {"/Widths[611]"}},  // in the font that is set around it
      {"/Encoding<</Differences[82/R/S/T]>>", "(SECRET) Tj 0 44 Td (T) Tj", {"/Widths[611]", "/Differences[84/T]"}},
      {"/FontDescriptor<</FontFile2 21 0 R>>/Encoding/WinAnsiEncoding",
       "(SECRET) Tj 0 44 Td (SEC) Tj",
       {"/FontDescriptor<</FontName/Known>>"}},
      {"/FontDescriptor<</FontName/ABCDEF+Known/CharSet(/S/E/C/R/T)/AvgWidth 682>>/Encoding/WinAnsiEncoding",
       "(SECRET) Tj 0 44 Td (SEC) Tj",
       {"/FontDescriptor<</FontName/Known>>"}},
      // Forms list the fonts of pages. Their fields may show any letter of those that they use.
      {"",
       "(SECRET) Tj 0 44 Td (T) Tj",
       {"/Widths[611]"},
       "/AcroForm<</Fields[]/DA(/Other 9 Tf)/DR<</Font<</K 20 0 R/Other 9 0 R>>>>>>"},
      {"", "(SECRET) Tj 0 44 Td (T) Tj", {kWidths}, "/AcroForm<</Fields[]/DA(/K 9 Tf)/DR<</Font<</K 20 0 R>>>>>>"},
      {"/FontDescriptor<</FontFile2 21 0 R>>", "0 44 Td (SECRET) Tj", {"/FontFile2", "no font", kWidths}},
  };
  for (auto const& test : kCases) {
    SCOPED_TRACE(test.entries + test.content);
    // Object 20 is the font, 21 a program that cannot be read, and 22 a form that shows T without
    // naming a font, so it uses the one set around it.
    TestDocument const document(
        Marked("BT /K 7 Tf 20 26 Td " + std::string(test.content) + " ET",
               {"<</Type/Font/Subtype/TrueType/BaseFont/Known/FirstChar 67/LastChar 84/Widths" + std::string(kWidths) +
                    test.entries + ">>",
                Stream("no font"), Stream("BT 20 70 Td (T) Tj ET", "/Subtype/Form/BBox[0 0 99 99]/Resources<<>>")},
               kMark, test.catalog, "/Resources<</Font<</K 20 0 R>>/XObject<</Heir 22 0 R>>>>"));
    ThrowErrors const throws;
    RARuziv::ApplyRedactions(document, nullptr);
    std::string const all = Saved(document);
    // Each expected text must be found, in the spelling in which dictionaries are written here.
    // The letters are asked for by what is left and not by what is gone, since the list shows
    // both.
    for (char const* const left : test.left) EXPECT_NE(all.find(left), std::string::npos) << left << " in " << all;
  }
}

// Slides that show one line after the other have those to come off the page.
TEST(Redaction, TakesWordsThatWaitBesideSlides) {
  for (int const between : {0, 1}) {  // pages that show what glides in or out
    TestDocument const document(Marked("BT /F 10 Tf 20 26 Td (SECRET) Tj ET"));
    ThrowErrors const throws;
    Document& opened = Document::Of(document);
    Pages& pages = opened.Part<Pages>();
    QorObj const first = pages.At(0), second = pages.At(1);
    // With one page in between, the word waits on the next page but one. The inserted page is a
    // copy of the second from before it got its new content.
    for (int i = 0; i < between; i++) pages.Insert(1, {Copy(second, opened.Store().Handle(), Indirect::Yes)});
    PutEntry(second, Names::Resources, GetEntry(first, Names::Resources));
    // The page shows SECRET at 70, where everybody sees it, and once more at 2020, 2070, far off
    // the sheet, as slides keep what is to come. KEPT lies 20 points above that, off the sheet
    // too.
    PutEntry(second, Names::Contents,
             NewFlateStream(opened.Store().Handle(),
                            "BT /F 10 Tf 20 70 Td (SECRET) Tj 2000 2000 Td (SECRET) Tj 0 20 Td (KEPT) Tj ET"));
    RARuziv::ApplyRedactions(document, nullptr);
    // The visible word was not marked on this page and stays. The waiting one goes, and its move
    // is joined with the next: 2000 and 2000, then 0 and 20, become 2000 and 2020.
    EXPECT_EQ(ContentOf(document, between + 1), "BT /F 10 Tf 20 70 Td (SECRET) Tj 2000 2020 Td (KEPT) Tj ET");
  }
}

TEST(Redaction, TakesAllLettersOfWhatIsMarked) {
  // Its address serves as a sign: cases that use this very array want the mark to be put around
  // the first word, and the box in it is only a start.
  constexpr char kFirstWord[] = "[0 0 1 1]";
  // In most cases the mark touches a part of a word, and the rest of it, beyond an edge, a clip or
  // the page, must go as well. Gaps in the results are sums: for SECRET six letters of 500 units
  // and the gap of 500 make -3500, and where a word was parted over two arrays, 1500 + 1500 + 1500
  // + 500 make -5000.
  struct {
    char const *mark, *before, *after;
  } const kCases[] = {
      {"[20 20 50 40]/QuadPoints[30 36 30 36 30 24 30 24]", "BT /N 10 Tf 30 26 Td (S) Tj 9 0 Td (K) Tj ET",
       "BT /N 10 Tf 39 26 Td (K) Tj ET"},
      {"[20 20 50 40]", "BT /F 0 Tf 30 26 Td (S) Tj /F 9 Tf 0 44 Td (K) Tj ET", "BT /F 9 Tf 30 70 Td (K) Tj ET"},
      // A sixth of its height covers more than half of the area's.
      {"[20 20 50 40]", "BT /F 100 Tf 25 -40 Td (I) Tj /F 9 Tf 0 99 Td (K) Tj ET", "BT /F 9 Tf 25 59 Td (K) Tj ET"},
      // A single letter beneath a stamp across the page.
      {"[30 20 33 30]", "BT /F 200 Tf (D) Tj /F 10 Tf 30 22 Td (l) Tj 20 0 Td (K) Tj ET",
       "BT /F 200 Tf (D) Tj /F 10 Tf 50 22 Td (K) Tj ET"},
      // The last letter has the text of all four, and the others none.
      {kFirstWord, "BT /L 10 Tf 20 26 Td (ABCD) Tj /F 9 Tf 0 -20 Td (K) Tj ET", "BT /F 9 Tf 20 6 Td (K) Tj ET"},
      {kFirstWord, "BT /L 10 Tf 20 26 Td (ABCE) Tj /F 9 Tf 0 -20 Td (K) Tj ET", "BT /F 9 Tf 20 6 Td (K) Tj ET"},
      // Words that go on beyond the page's edge, where nobody sees the rest.
      {"[85 20 100 40]", "BT /F 10 Tf 50 26 Td [(KEPT) -1500 (SEC)] TJ [(RET) -500 (K)] TJ ET",
       "BT /F 10 Tf 50 26 Td [(KEPT)] TJ [-5000(K)] TJ ET"},
      {"[0 0 10 15]", "BT /F 10 Tf 0 1 -1 0 8 -15 Tm (SECRET) Tj ET", ""},
      {"[0 20 10 40]", "BT /F 10 Tf -30 26 Td [(K) -500 (SECRET) -500 (KEPT)] TJ ET",
       "BT /F 10 Tf -30 26 Td [(K)-4000(KEPT)] TJ ET"},
      // A line that does, and the next one.
      {"[0 20 100 40]",
       "BT /F 10 Tf 72 26 Td [(ON) -300 (SECRET) -300 (LANE) -300 ( ) -300 (A)] TJ -60 -20 Td [(KEPTKEPT) -5000 "
       "(KEPT)] TJ ET",
       "BT /F 10 Tf 12 6 Td [ (KEPTKEPT) -5000 (KEPT) ] TJ ET"},
      // A word that its cell cuts off, and what the next cell shows over the rest of it.
      {kFirstWord, "q 10 20 22 20 re W n BT /F 10 Tf 12 26 Td (SECRETED) Tj ET Q BT /F 10 Tf 34 26 Td (KEPT) Tj ET",
       "BT /F 10 Tf 34 26 Td (KEPT) Tj ET"},
      // The next word, where the cell before hides a part of its last letter.
      {"[32.5 20 60 40]", "q 10 20 22 20 re W n BT /F 10 Tf 14 26 Td (KEPT) Tj ET Q BT /F 10 Tf 34 26 Td (SEC) Tj ET",
       "q 10 20 22 20 re W n BT /F 10 Tf 14 26 Td (KEPT) Tj ET Q"},
      // Whole words that a cell hides, beside and above those that it shows.
      {"[20 20 42 40]",
       "q 20 20 30 20 re W n BT /F 10 Tf 22 45 Td (SEC) Tj 0 -19 Td [(RETED) -300 (SECRET)] TJ ET Q "
       "BT /F 10 Tf 51 26 Td (KEPT) Tj ET",
       "q 20 20 30 20 re W n BT /F 10 Tf 22 26 Td [-2000(D)] TJ ET Q BT /F 10 Tf 51 26 Td (KEPT) Tj ET"},
      // A word that a cell has no room for at all, above what the next cell shows.
      {kFirstWord,
       "q 10 40 9 9 re W n BT /F 10 Tf 22 42 Td (SECRET) Tj ET Q BT /F 10 Tf 22 42 Td (KEPT) Tj ET 20 40 30 9 re f",
       "BT /F 10 Tf 22 42 Td (KEPT) Tj ET 20 40 30 9 re f"},
      // A word of which an edge shows no more than the highest letters.
      {kFirstWord, "q 0 30 99 70 re W n BT /F 10 Tf 20 26.7 Td (SECRET) Tj ET Q BT /F 10 Tf 20 6 Td (KEPT) Tj ET",
       "BT /F 10 Tf 20 6 Td (KEPT) Tj ET"},
      // A label whose color changes where a bar ends.
      {kFirstWord,
       "q 10 20 18 20 re W n BT /F 10 Tf 12 26 Td (SECRET) Tj ET Q q 28 20 60 20 re W n BT /F 10 Tf 12 26 Td (SECRET) "
       "Tj ET Q BT /F 10 Tf 50 26 Td (K) Tj ET",
       "BT /F 10 Tf 50 26 Td (K) Tj ET"},
      // Text that was recognised in a scan, and is wider than its picture.
      {"[20 20 40 40]", "BT /F 10 Tf 3 Tr 10 26 Td [(SECRET) -500 (K)] TJ ET",
       "BT /F 10 Tf 3 Tr 10 26 Td [-3500(K)] TJ ET"},
      {"[20 20 40 40]", "BT /F 10 Tf /Z gs 10 26 Td [(SECRET) -500 (K)] TJ ET",
       "BT /F 10 Tf /Z gs 10 26 Td [-3500(K)] TJ ET"},
      {"[20 20 40 40]", "BT /F 10 Tf 10 26 Td [(SECRET) -500 (K)] TJ ET 100 0 0 100 0 0 cm /Scan Do",
       "BT /F 10 Tf 10 26 Td [-3500(K)] TJ ET 100 0 0 100 0 0 cm /NX1 Do"},
      // The same in lines that lie closer than its font is high.
      {kFirstWord, "BT /F 10 Tf 3 Tr 10 34 Td (SECRET) Tj 0 -8 Td (KEPT) Tj ET",
       "BT /F 10 Tf 3 Tr 10 26 Td (KEPT) Tj ET"},
      {kFirstWord, "BT /F 10 Tf 3 Tr 10 34 Td (SECRET) Tj /F 15 Tf 0 -9 Td (KEPT) Tj ET",
       "BT 3 Tr /F 15 Tf 10 25 Td (KEPT) Tj ET"},
      // Recognised words that reach a little over each other.
      {"[10 20 40 40]", "BT /F 10 Tf 3 Tr 10 26 Td (SECRET) Tj 29 0 Td (KEPT) Tj ET",
       "BT /F 10 Tf 3 Tr 39 26 Td (KEPT) Tj ET"},
      // Text beside a picture of which a clip shows only a part.
      {"[20 20 40 40]", "BT /F 10 Tf 10 26 Td [(SECRET) -500 (K)] TJ ET 60 60 20 20 re W n 100 0 0 100 0 0 cm /Scan Do",
       "BT /F 10 Tf 10 26 Td [(SE)-2500(K)] TJ ET 60 60 20 20 re W n 100 0 0 100 0 0 cm /NX1 Do"},
  };
  for (auto const& test : kCases) {
    // Object 20 is the font N, whose widths are all 0, and 21 the font L, in which one letter
    // holds the text of its neighbours. Object 22 is the map for L, and 23 a picture of one sample
    // that makes the page a scan.
    TestDocument const document(Marked(
        test.before,
        {"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 65/Widths[0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0]>>",
         "<</Type/Font/Subtype/Type1/BaseFont/Evenwidth/FirstChar 65/Widths[500 500 500 500 500]/ToUnicode 22 0 R>>",
         Stream("1 begincodespacerange <00> <FF> endcodespacerange 5 beginbfchar <41> <> <42> <> <43> <> "
                "<44> <05D005D105D205D3> <45> <05D0002005D105D2> endbfchar"),
         Stream("a", "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray")},
        "<</Type/Annot/Subtype/Redact/Rect" + std::string(test.mark) + ">>", "",
        "/Resources<</XObject<</Scan 23 0 R>>/ExtGState<</Z<</ca 0>>>>/Font<</N 20 0 R/F 9 0 R/L 21 0 R>>>>"));
    ThrowErrors const throws;
    // This compares addresses and not texts, which is enough, because the cases hold the pointer
    // to the array above.
    if (test.mark == kFirstWord) MarkWord(document, 0);
    RARuziv::ApplyRedactions(document, nullptr);
    // The whole content is compared, so the words beside the marked one must be at their old
    // place, with the clips around them, and without settings that served the removed text alone.
    EXPECT_EQ(ContentOf(document, 0), test.after);
  }
}

TEST(Redaction, LeavesNoSignature) {
  // Three fields share this beginning and the same look, object 21. The texts compared at the end
  // are made from it as well, so the order of its entries matters.
  std::string const widget = "<</Type/Annot/Subtype/Widget/FT/Sig/Rect[60 60 90 90]/AP<</N 21 0 R>>";
  // Object 20 is signed and in the list of fields, 22 is signed and hangs under 26, which the list
  // has forgotten. Object 24 is not signed yet, and 25 is signed but not seen, for lack of a look.
  // Object 23 is the signature of both 20 and 25.
  TestDocument const document(Marked(
      "BT /F 10 Tf 20 26 Td (SECRET) Tj ET",
      {widget + "/T(listed)/TU(Seller)/V 23 0 R>>", Stream("0 0 9 9 re f %LOOK", "/Subtype/Form/BBox[0 0 30 30]"),
       widget + "/Parent 26 0 R/V<</Type/Sig/Reason(SECRET B)>>>>", "<</Type/Sig/ByteRange[0 1 2 3]/Name(SECRET A)>>",
       widget + "/T(open)>>", "<</Type/Annot/Subtype/Widget/FT/Sig/Rect[60 60 90 90]/T(unseen)/V 23 0 R>>",
       "<</T(forgotten)/TU(Buyer)/Kids[22 0 R]>>"},
      kMark,
      "/AcroForm<</Fields[20 0 R 24 0 R 25 0 R]/SigFlags 3>>/Perms<</DocMDP 23 0 R/UR3<</Name(SECRET U)>>>>"
      "/Legal<</Attestation(SECRET L)>>/DSS<</Certs[(SECRET D)]>>",
      "/Annots[5 0 R 20 0 R 22 0 R 24 0 R 25 0 R]"));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  std::string const all = Saved(document);
  for (char const* const gone : {"SECRET A", "SECRET B", "SECRET U", "SECRET L", "SECRET D", "SigFlags 3"}) {
    EXPECT_EQ(all.find(gone), std::string::npos) << gone;
  }
  // What they show stays, but not as empty fields, in whose place some readers draw "SIGN".
  std::string const stamp = "<</Type/Annot/Subtype/Stamp/Rect[60 60 90 90]/AP<</N 21 0 R>>";
  // A signature cannot hold for a changed file. Signed fields turn into stamps that keep their
  // look and say whose it was: 20 by its own TU, Seller, and 22 by that of its parent, Buyer. The
  // field that was open for signing stays as it is.
  EXPECT_EQ(TextOf(document.Object(20)), stamp + "/Contents(Seller)>>");
  EXPECT_EQ(TextOf(document.Object(22)), stamp + "/Contents(Buyer)>>");
  EXPECT_EQ(TextOf(document.Object(24)), widget + "/T(open)>>");
  EXPECT_EQ(TextOf(GetEntry(GetEntry(Document::Of(document).Store().Catalog(), Names::AcroForm), Names::Fields)),
            "[24 0 R 25 0 R]");
  // The field without a look has nothing to turn into a stamp. It stays a field, without its
  // value, and its box becomes empty so that readers draw nothing in its place.
  EXPECT_EQ(TextOf(document.Object(25)), "<</Type/Annot/Subtype/Widget/FT/Sig/Rect[0 0 0 0]/T(unseen)>>");
}

TEST(Redaction, NeedsANewFile) {
  Folder const folder;
  std::string const path = folder / "marked.pdf";
  // The test needs a real file, since adding to an existing file is what must not happen: the old
  // bytes would stay in it.
  WriteFile(path, Marked("BT /F 10 Tf 20 26 Td (SECRET) Tj ET"));
  TestDocument const document(OpenOnDisk(path));
  ThrowErrors const throws;
  RARuziv::ApplyRedactions(document, nullptr);
  // The flag can be cleared by callers. The refusal below must not depend on it. Nor does saving a
  // copy elsewhere help, since the document still belongs to the old file.
  Document::Of(document).ClearFlags(DocumentFlags::RequiresFullSave);
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  EXPECT_EQ(StatusOf([&] { Save(document, Target(SaveFlags::None)); }), EngineError::FullSaveNeeded);
  // After a full save the file has no old bytes any more. From then on changes may be added to it
  // again, as the new title is.
  Save(document, Target(SaveFlags::Full));
  SetTitle(document, "New");
  Save(document, Target(SaveFlags::None));
}

TEST(Redaction, ChangesNothingWhenItFails) {
  std::string const text = "BT /F 10 Tf 20 26 Td (SECRET) Tj ET ";
  // Each case has something that cannot be redacted with certainty: a mark with three numbers for
  // its corners, a mesh without data, a picture in an unknown color space, a form whose data
  // cannot be decoded, and a scan that shares its shapes with a broken one. Most of them have the
  // word as well, so there is something that could have been removed before the failure.
  struct {
    std::string content, mark;
  } const kCases[] = {
      {text, "<</Type/Annot/Subtype/Redact/Rect[20 20 50 40]/QuadPoints[20 20 50]>>"},
      {text + "/Mesh sh", kMark},
      {text + "q 30 0 0 30 10 10 cm BI /W 2 /H 2 /BPC 8 /CS /Nothing ID abcd EI Q", kMark},
      {text + "/Odd Do", kMark},
      {"30 0 0 20 20 20 cm /Scan Do", kMark},  // which shares shapes with one that cannot be read
  };
  std::string const odd = Stream("SECRET", "/Subtype/Form/BBox[0 0 9 9]/Filter/DCTDecode");
  std::string const scan = Stream("no scan",
                                  "/Subtype/Image/Width 8/Height 8/BitsPerComponent 1/ColorSpace/DeviceGray"
                                  "/Filter/JBIG2Decode/DecodeParms<</JBIG2Globals 23 0 R>>");
  for (auto const& test : kCases) {
    TestDocument const document(Marked(test.content, {odd, scan, scan, Stream("")}, test.mark));
    // The two scans are the same text as separate objects, 21 and 22, and both refer to the shapes
    // in 23. Only the first is drawn.
    ThrowErrors const throws;
    QorObj const named = GetEntry(document.Object(8), Names::XObject);
    PutEntry(named, Name("Odd"), document.Object(20));
    PutEntry(named, Name("Scan"), document.Object(21));
    PutEntry(named, Name("Other"), document.Object(22));
    // Taken after the names were added, so that the comparison shows changes by the redaction
    // alone.
    std::string const before = Saved(document);
    EXPECT_NE(StatusOf([&] { RARuziv::ApplyRedactions(document, nullptr); }), EngineError::None) << test.content;
    // The whole file must be the same as before the attempt, and the document must not ask for a
    // full save, since nothing was done. This requires that whatever can fail is done before the
    // first change.
    EXPECT_EQ(Saved(document), before);
    EXPECT_FALSE(Has(Document::Of(document).Flags(), DocumentFlags::RequiresFullSave));
  }
}

// What waits to be written may have moved the word from below its mark.
TEST(Redaction, WantsEditsWrittenFirst) {
  TestDocument const document(Marked("BT /F 10 Tf 20 26 Td (SECRET) Tj ET"));
  ThrowErrors const throws;
  LiveContent& live = Document::Of(document).Part<LiveContent>();
  QorObj const page = Document::Of(document).Part<Pages>().At(0);
  Ref<ElementList> const content = live.OfPage(page);
  // Marks the content as edited without writing it. The redaction works on what is written, so it
  // has to refuse while the two may differ.
  content->lastEdit = NewEdit();
  EXPECT_EQ(StatusOf([&] { RARuziv::ApplyRedactions(document, nullptr); }), EngineError::Unsupported);
  // Writing is all that is needed. The second attempt runs on the same document and must succeed,
  // so the refusal has left nothing behind.
  live.WritePage(page);
  EXPECT_EQ(StatusOf([&] { RARuziv::ApplyRedactions(document, nullptr); }), EngineError::None);
}

// Either nothing has changed, or nobody gets the document any more.
TEST(Redaction, SavesNothingHalfDone) {
  std::string const field = "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(SECRET)/Rect[20 20 50 40]>>";
  // The document has the word in text, in a form, a pattern, a tag, a field and a script, so that
  // the redaction goes through many steps in which memory can run out.
  std::string const bytes = Marked(
      "/P <</MCID 0>> BDC BT /F 10 Tf 20 26 Td (SECRET) Tj /G 10 Tf (A) Tj ET EMC /Own Do /C cs /P scn 0 0 100 "
      "100 re f BT /F 9 Tf 20 20 Td (SEEN) Tj 0 60 Td (SEEN) Tj ET",
      {field, "<</Type/StructTreeRoot/K<</S/P/Pg 3 0 R/K 0/Alt(SECRET)>>>>"}, kMark,
      "/StructTreeRoot 21 0 R/AcroForm<</Fields[20 0 R]>>/OpenAction<</S/JavaScript/JS(x = 'SECRET', y = 'SEEN')>>",
      "/Annots[5 0 R 20 0 R]");
  ThrowErrors const throws;
  // What a save gives without a redaction, made from a document of its own. Unchanged documents
  // are compared with it below.
  std::string const before = Saved(TestDocument(bytes));
  int halfDone = 0, unchanged = 0;
  // Each round makes memory fail at another point, and only while the redaction runs. Opening and
  // saving have what they need.
  for (FailingMemory memory(30); memory.Next();) {
    SCOPED_TRACE(memory.Name());
    TestDocument const document(bytes);
    IgnoreFailure([&] { memory.During([&] { RARuziv::ApplyRedactions(document, nullptr); }); });
    std::string after;
    EngineError const status = StatusOf([&] { after = Saved(document); });
    // Three ends are possible. The save is refused because the redaction stopped halfway; the mark
    // is still there, and then the file must equal the untouched one; or the mark is gone, and
    // then the word must be gone from the text, the tag and the field, while SEEN is still in the
    // script.
    if (status != EngineError::None) {
      halfDone++;
    } else if (after.find("/Redact") != std::string::npos) {
      unchanged++;
      EXPECT_EQ(after, before);
    } else {
      for (char const* const gone : {"(SECRET) Tj /G", "/Alt(SECRET", "/V(SECRET"}) {
        EXPECT_EQ(after.find(gone), std::string::npos) << gone;
      }
      EXPECT_NE(after.find("'SEEN'"), std::string::npos) << "what the page still shows";
    }
  }
  if (kIsSanitized) return;  // most memory comes from the sanitizer then, which has enough
  // Both kinds of failure must have come up in the rounds, or the branches above have not been
  // tried.
  EXPECT_GT(halfDone, 0);
  EXPECT_GT(unchanged, 0);
}

}  // namespace
