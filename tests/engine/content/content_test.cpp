// The interpreter of page content.
#include "engine/content/interpreter.h"

#include <gtest/gtest.h>

#include <sstream>

#include "engine/base/cancel.h"
#include "engine/codecs/filters.h"
#include "engine/document/pages.h"
#include "tests/engine/document_support.h"
#include "tests/engine/support.h"

namespace {

// A line for each thing that is painted: what and where.
struct Log : Sink {
  // Collects the whole report, which Painted hands back as one string, so the order of the lines
  // is the order of painting.
  std::ostringstream lines;

  // Clips are asked for as well, since Put also writes the box of the clip.
  unsigned Wishes() const override { return kPainted | kClips; }
  void TakePath(PaintedPath const& path) override {
    // The kind of painting goes in as its bare number: the cases below expect 2 for f and 5 for
    // b*.
    lines << "path " << static_cast<uint32_t>(path.paint);
    // The box is taken after the matrix. Under "2 0 0 2 10 0 cm" the points 1 1, 2 2 and 3 1 give
    // x from 2*1+10 to 2*3+10 and y from 2 to 4, so [12 2 16 4].
    Put(Bounds(path.path, path.state.matrix), path.state);
  }
  void TakeText(ShownText const& text) override {
    lines << "text";
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      // A code is written as one char, which suits the one-byte codes of the test font. The
      // position is the origin of the glyph, after all matrices.
      lines << ' ' << static_cast<char>(code.value) << '@' << glyph.e << ',' << glyph.f;
    });
    lines << '\n';
  }
  void TakeImage(ShownImage const& image) override {
    // An inline image logs its data as they stand in the content, still encoded, so a test can see
    // exactly where they were thought to end.
    lines << "image " << (image.inlineImage ? image.inlineImage->data : "object");
    // An image fills the unit square of its matrix, so without a cm it reports [0 0 1 1].
    Put(Box{0, 0, 1, 1}.Transformed(image.state.matrix), image.state);
  }
  bool BeginForm(PlacedForm const&) override {
    lines << "form\n";
    // With true the content of the form is run as well, and its paths come between the lines
    // "form" and "end".
    return true;
  }
  void EndForm(PlacedForm const&) override { lines << "end\n"; }

  void Put(Box const& box, GraphicState const& state) {
    lines << " [" << box.left << ' ' << box.bottom << ' ' << box.right << ' ' << box.top << ']';
    if (state.clip) {
      Box const& clip = state.clip->box;
      lines << " in [" << clip.left << ' ' << clip.bottom << ' ' << clip.right << ' ' << clip.top << ']';
    }
    // Only a first component other than 0 is written, so the black that a page starts with leaves
    // no trace in the expected texts.
    if (state.fill.Components()[0] != 0) lines << " gray " << state.fill.Components()[0];
    lines << '\n';
  }
};

// What a page with these content streams paints.
std::string Painted(std::vector<std::string> const& streams) {
  // Objects are numbered by their place, from 1: the page is 3, its resources 4, the font 5, the
  // form X 6, the layer that is off 7, the form Y 8 and the color profile 9. A new entry in
  // between shifts all references behind it.
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[7 0 R]/D<</OFF[7 0 R]>>>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents[",
      "<</Font<</F 5 0 R>>/XObject<</X 6 0 R/Y 8 0 R>>/Properties<</L 7 0 R>>/ExtGState<</G<</LW 3>>>>"
      "/ColorSpace<</C[/ICCBased 9 0 R]>>>>",
      "<</Type/Font/Subtype/Type1/FirstChar 32/Widths[250]/FontDescriptor<</MissingWidth 500>>>>",
      // Draws itself, and more than its box shows.
      Stream("0 0 20 20 re f /X Do /Missing Do 1 g", "/Subtype/Form/BBox[0 0 10 10]/Matrix[2 0 0 2 5 5]"),
      "<</Type/OCG/Name(off)>>",
      Stream("1 1 1 1 re f", "/Subtype/Form/BBox[0 0 10 10]/OC 7 0 R"),
      Stream("", "/N 9"),
  };
  for (std::string const& stream : streams) {
    objects.push_back(Stream(stream));
    // The stream is added first, so the size is already its own number: the first one is object
    // 10.
    objects[2] += std::to_string(objects.size()) + " 0 R ";
  }
  objects[2] += "]/Resources 4 0 R>>";
  TestDocument const opened(MakePdf(objects));
  Document& document = Document::Of(opened.doc);
  Log log;
  Interpreter(document, log).RunPage(document.Part<Pages>().At(0));
  return log.lines.str();
}

// Some cases worth tracing: with size 10 and widths of 500, a at x 5 is followed by b at 10; b
// ends at 15, and the -100 adds 1, so c stands at 16. With Tc 2, Tw 3 and Tz 50 the space takes
// (2.5+2+3)/2 = 3.75 and a takes (5+2)/2 = 3.5. The form X doubles and moves by 5, so its box of
// 10 clips to [5 5 25 25], and its "1 g" ends with it. In a hidden layer nothing is painted, yet
// "2 g" still counts afterwards.
TEST(Content, IsTakenAsReadersTakeIt) {
  struct {
    std::vector<std::string> streams;
    std::string painted;
  } const kCases[] = {
      {{"1 2 3 4 re f"}, "path 2 [1 2 4 6]\n"},
      {{"2 0 0 2 10 0 cm 1 1 m 2 2 l 3 1 l b*"}, "path 5 [12 2 16 4]\n"},
      // Several streams are one text, in which an operator may begin in one and end in the next.
      {{"q 1 g 1 2 3", "4 re f Q 0 0 1 1 re f"}, "path 2 [1 2 4 6] gray 1\npath 2 [0 0 1 1]\n"},
      {{"Q Q q q 1 2 3 4 re f"}, "path 2 [1 2 4 6]\n"},
      // Too many operands: the last ones count. Too few: nothing happens. Unknown words are passed over, and so are
      // lines that begin nowhere.
      {{"9 1 2 3 4 re f 3 4 re BX foo EX bar f 5 5 l 6 6 l S"}, "path 2 [1 2 4 6]\n"},
      {{"0 0 5 5 re W n 1 1 9 9 re f"}, "path 2 [1 1 10 10] in [0 0 5 5]\n"},
      {{"BT /F 10 Tf 1 0 0 1 5 7 Tm (a) Tj [(b) -100 (\\143)] TJ T* ( ) Tj ET"},
       "text a@5,7\ntext b@10,7 c@16,7\ntext  @5,7\n"},
      {{"BT /F 10 Tf 2 Tc 3 Tw 50 Tz 4 Ts ( ab) Tj ET"}, "text  @0,4 a@3.75,4 b@7.25,4\n"},
      {{"BT (no font) Tj ET"}, ""},
      {{"/C cs .5 scn 1 2 3 4 re f"}, "path 2 [1 2 4 6] gray 0.5\n"},  // 9 components
      {{"/X Do 0 0 1 1 re f"}, "form\npath 2 [5 5 45 45] in [5 5 25 25]\nend\npath 2 [0 0 1 1]\n"},
      {{"/OC /L BDC 0 0 1 1 re f /X Do /OC /None BDC EMC 2 g EMC /Y Do 1 1 1 1 re f"}, "path 2 [1 1 2 2] gray 2\n"},
  };
  for (auto const& test : kCases) EXPECT_EQ(Painted(test.streams), test.painted) << test.streams[0];
}

// Their data may hold what ends them, and much may follow.
TEST(Content, GoesOnBehindInlineImages) {
  // These 27 bytes hold an EI between spaces with operators behind it, so a plain search for EI
  // would cut the image after "gray".
  std::string const kPixels = "gray EI Q q 1 0 0 rg pixels";
  // One byte for each pixel in a single row, so the entries promise just the 27 bytes of kPixels.
  std::string const size = "/W " + std::to_string(kPixels.size()) + " /H 1 /BPC 8 /CS /G ";
  struct {
    // Without a filter the length follows from the entries: 72 pixels of one bit are 9 bytes a
    // row, and 3 rows make 27. Data with a zero byte are given with their length, as a bare
    // literal would stop there.
    std::string entries, data;
    bool isMarked = true;  // the data tell where they end
  } const kCases[] = {
      {size, kPixels},
      {"/W 9 /H 1 /BPC 8 /CS /Some", kPixels},
      {"/W 9 /H 1 /BPC 8 /CS [/Indexed /RGB 1 <000000FFFFFF>]", "1 EI Q q "},
      {"/W 72 /H 3 /IM true", kPixels},
      {size + "/F /Fl", Deflate(kPixels, 0)},
      {size + "/F [/Fl]", Deflate(kPixels, 0)},
      {size + "/F /LZW", Encode("LZW", {}, kPixels)},
      {size + "/F /RL", Encode("RL", {}, kPixels)},
      {size + "/F [/AHx /Fl]", Encode("AHx", {}, Deflate(kPixels))},
      {size + "/F /A85", Encode("A85", {}, kPixels)},
      {"/W 8 /H 1 /F /DCT", std::string("\xFF\xD8\xFF\xFE\0\x09 EI Q q\xFF\xDA\0\3\1 EI \xFF\0 EI Q q\xFF\xD9", 33)},
      {"/W 8 /H 1 /F /CCF /DP <</K -1 /Columns 8>>", std::string("\x80\x08\0\x80", 4)},
      {"/W 8 /H 2 /F /CCF /DP [<</Columns 8 /EndOfBlock false>>]", "\x98\x98"},
      {size + "/F /Fl", Deflate("cut").substr(0, 5), false},
      {size + "/F /RL", "\x05 cut", false},
      {size, "cut", false},
  };
  for (auto const& [entries, data, isMarked] : kCases) {
    // What separates ID from the data, one space or a CR and LF, must not show up in the logged
    // data.
    for (std::string const start : {"ID ", "ID\r\n"}) {
      for (std::string const end : {" EI Q", "\r\nEI Q", "EI Q", "\nEI unknown"}) {
        // Cut or short data give no end of their own, so they are tried only with the plainest
        // ending.
        if (!isMarked && end != " EI Q") continue;
        // The path behind the image must be painted too, which shows that reading goes on at the
        // right place.
        EXPECT_EQ(Painted({"BI " + entries + " " + start + data + end + " 0 0 1 1 re f"}),
                  "image " + data + " [0 0 1 1]\npath 2 [0 0 1 1]\n")
            << entries << ", " << start << end;
      }
    }
  }
}

TEST(Content, IsReadToItsEndHoweverLongItIs) {
  std::string const line = "0 0 1 1 re f\n";
  std::string text;
  while (text.size() < (20 << 20)) text += line;
  // The second round drops the last eighth of the packed bytes, as in a damaged file. What can
  // still be unpacked has to be kept.
  for (bool const isCut : {false, true}) {
    std::string const packed = Deflate(text);
    TestDocument const opened(
        MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>",
                 Stream(packed.substr(0, packed.size() - (isCut ? packed.size() / 8 : 0)), "/Filter/FlateDecode")}));
    Document& document = Document::Of(opened.doc);
    std::string const read = ContentSource::OfPage(document, document.Part<Pages>().At(0)).text;
    // What was read must be a beginning of the text. With the size check below, the uncut stream
    // must therefore give the text exactly, and the cut one more than half of it.
    EXPECT_EQ(text.compare(0, read.size(), read), 0);
    EXPECT_GT(read.size(), isCut ? text.size() / 2 : text.size() - 1);
  }
}

// A file of one kilobyte can say more than there is time and memory for.
TEST(Content, IsRefusedWhereItNeverEnds) {
  // The two bytes 81 81 mean 128 times the byte 81, which is 64 such pairs again. Eight rounds
  // would make 2*64^8 = 2^49 bytes.
  std::string unpacks = "/Filter[/ASCIIHexDecode";
  for (int i = 0; i < 8; i++) unpacks += "/RunLengthDecode";
  std::string const all = "/0 Do /0 Do /0 Do /0 Do ";
  // The first page blows up while its stream is unpacked, the second while its forms are run.
  std::vector<std::string> const pages[] = {{Stream("8181>", unpacks + "]"), "<<>>"},
                                            {Stream(all), "<</XObject<</0 6 0 R>>>>"}};
  for (auto const& page : pages) {
    std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                        "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R>>"};
    objects.insert(objects.end(), page.begin(), page.end());
    // The first form made here is object 6 and places object 7, and so on through 33 levels. With
    // four placings each, the innermost would run 4^33 times. The depth stays below the 60 forms
    // that nesting_test.cpp allows, so it is not the depth that ends this.
    for (int i = 7; i < 40; i++) {  // each form places the next one several times
      objects.push_back(
          Stream(all, "/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</0 " + std::to_string(i) + " 0 R>>>>"));
    }
    TestDocument const opened(MakePdf(objects));
    Document& document = Document::Of(opened.doc);
    struct : Sink {
      unsigned Wishes() const override { return kPainted; }
    } sink;
    EXPECT_FAILS(MemoryLimit, Interpreter(document, sink).RunPage(document.Part<Pages>().At(0)));
  }
}

// Each of them looks for its end in all that follows.
TEST(Content, EndsInTimeWhereInlineImagesDoNot) {
  struct : Sink {
    unsigned Wishes() const override { return kPainted; }
  } sink;
  for (std::string const entries : {"/BPC 8 /CS /RGB /F /RL", "/BPC 1 /CS /G /F /CCF"}) {
    std::string text;
    // Each image claims 30000 by 30000 pixels but has one byte of data. The text is about a
    // million bytes long, so 20000 searches to its end would pass over some ten thousand million
    // bytes.
    for (int i = 0; i < 20000; i++) text += "BI /W 30000 /H 30000 " + entries + " ID x EI\n";
    TestDocument const opened(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                       "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>", Stream(text)}));
    Document& document = Document::Of(opened.doc);
    // Set up after the document is opened, so that only running the page counts against it. The
    // scope takes its address, so the limit has to be declared first and outlive it.
    WorkLimit limit(100'000'000);
    CancelScope const scope(nullptr, &limit);
    EXPECT_FAILS(MemoryLimit, Interpreter(document, sink).RunPage(document.Part<Pages>().At(0))) << entries;
  }
}

}  // namespace
