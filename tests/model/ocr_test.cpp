// Text recognition. The scans are pages that the library draws itself.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "annotations/redaction.h"
#include "content/clip.h"
#include "content/path.h"
#include "content/text.h"
#include "content/words.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "ocr/engine.h"
#include "ocr/loader.h"
#include "page/draw_params.h"
#include "page/page.h"
#include "tests/corpus.h"
#include "tests/failing_memory.h"
#include "tests/model/caller.h"

namespace {

using Languages = Returned<CSharp_delete_LanguageSettingVector>;

// Spells the list as one string, so a comparison checks order, values and flags together: a
// prohibited 3 followed by an allowed 10 gives " not 3 10". Each setting fetched is held by its
// own wrapper, which deletes it at the end of the round.
std::string TextOf(Languages const& list) {
  std::string text;
  for (int32_t i = 0; i < int32_t(CSharp_LanguageSettingVector_size(list)); i++) {
    Returned<CSharp_delete_LanguageSetting> const setting(CSharp_LanguageSettingVector_getitem(list, i));
    text += (CSharp_LanguageSetting_Prohibit_get(setting) ? " not " : " ") +
            std::to_string(CSharp_LanguageSetting_Language_get(setting));
  }
  return text;
}

TEST(OcrParameters, KeepOnlyWhatTheyKnow) {
  CLibrary const library;
  Object const parameters = CSharp_new_OCRParams();
  // Fresh parameters hold a single allowed language, number 0.
  EXPECT_EQ(" 0", TextOf(Languages(CSharp_OCRParams_Languages_get(parameters))));

  Languages const list(CSharp_new_LanguageSettingVector());
  // The flag is a number on this side, and 5 stands for true as well as 1 would. The languages 11
  // and -1 are expected to be dropped without an error, while 10 is kept.
  for (auto const& [language, isProhibited] : {std::pair(3, 5u), {11, 0u}, {10, 0u}, {-1, 0u}}) {
    CSharp_LanguageSettingVector_Add(list, Object(CSharp_new_LanguageSetting(language, isProhibited)));
  }
  CSharp_OCRParams_Languages_set(parameters, list);
  EXPECT_EQ(" not 3 10", TextOf(Languages(CSharp_OCRParams_Languages_get(parameters))));

  // The 2 is accepted first. Then 7 and -1 must leave it alone rather than replace it or be cut
  // down to the nearest level.
  for (int32_t const level : {2, 7, -1}) CSharp_OCRParams_Performance_set(parameters, level);
  EXPECT_EQ(2, CSharp_OCRParams_Performance_get(parameters));
}

// The helpers here turn drawn text into pixels and read words back from a page. The words that a
// test finds come from recognition, since a scan made here carries no text of its own.
class Recognition : public testing::Test {
 protected:
  static constexpr double kWidth = 300, kHeight = 100;  // points

  // As a scanner sees a page that shows the element.
  static CImage Scan(CElement const& element) {
    // At 200 pixels per inch, the page of 300 by 100 points becomes a picture of about 833 by 278
    // pixels, so one pixel is 0.36 points. Several tests choose sizes of dots in multiples of
    // that.
    CDocument document;
    CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, kWidth, kHeight});
    page.GetContent().AddElement(element);
    page.UpdateContent();
    CPageImageParams params;
    params.SetHorizontalResolution(200);
    params.SetVerticalResolution(200);
    params.Smoothing = SmoothFlags::Text;
    CImage image = page.GetImage({0, 0, kWidth, kHeight}, params);
    // Stretches the picture over the same 300 by 100 points that it was drawn from. A position in
    // the drawing is therefore the same position on a page that receives the scan.
    image.SetMatrix({kWidth, 0, 0, kHeight, 0, 0});
    return image;
  }

  static CImage Scan(std::vector<WString> const& lines, WString const& face = u"Liberation Serif") {
    CText text;
    CTextState state;
    state.SetFontSize(14);
    CFont const font(face);
    for (size_t i = 0; i < lines.size(); i++) {
      // Baselines lie at 70, 50, 30 and so on, and each line starts 20 points from the left. Tests
      // that clip the scan or look for a certain word depend on these numbers.
      text.AddRun(CTextRun(lines[i], font, CGraphicState(), state, {1, 0, 0, 1, 20, 70 - 20. * double(i)}));
    }
    return Scan(text);
  }

  static std::string WordsOf(CDocument const& document) {
    std::string words;
    // Joins the words of the first page with single spaces in the order in which the finder gives
    // them, so comparing the result also checks the reading order.
    for (CWord const& word : CWordFinder(document, 0, nullptr).GetWordList(0)) {
      words += (words.empty() ? "" : " ") + WStringToString(word.GetText());
    }
    return words;
  }

  // Screens of squares, as print shops make shades of them.
  static CPath Dots(int columns, int rows, double step, double size) {
    CPath dots;
    // Fills row by row from the lower left corner: the remainder is the column and the quotient
    // the row. The shade is the square of size / step, so a size of 0.36 at a step of 1.44 covers
    // 1/16 of the area.
    for (int i = 0; i < columns * rows; i++) dots.AddRect({step * (i % columns), step * (i / columns)}, size, size);
    dots.SetPaintOp(PaintOp::Fill);
    return dots;
  }

  // What is read on a scan of two things, the second above the first.
  static std::string WordsReadOn(CElement const& first, CElement const& second) {
    // Scan takes one element, so both things are wrapped in one form. They are painted in the
    // order in which they were added.
    CContent content;
    content.AddElement(first);
    content.AddElement(second);
    CDocument document;
    CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, kWidth, kHeight});
    // The picture goes into a new document, not the one that was drawn, so the original text
    // cannot be found by mistake.
    page.GetContent().AddElement(COCREngine().PlaceTextUnder(Scan(CForm(content)), document));
    page.UpdateContent();
    return WordsOf(document);
  }

  // Members are built in this order and destroyed in reverse, so the error handler scope begins
  // and ends while the library is there.
  CLibrary const library_;
  CoreErrorHandlerScope const errors_;
};

TEST_F(Recognition, RefusesWhatCannotRun) {
  COCRParams good;
  // Each change is made to a copy of the good parameters, so a case differs from them in one
  // respect and leaves nothing behind for the next. Building the engine must be enough to raise
  // the error, as no picture is read here.
  auto const with = [&good](auto change) {
    COCRParams parameters = good;
    change(parameters);
    return ErrorOf([&] { COCREngine const engine(parameters); });
  };
  auto const named = [&](char const* name) {
    return with([name](COCRParams& parameters) { parameters.Engine = name; });
  };
  // Dots and slashes could lead out of the plugin folders if the name became part of a path.
  EXPECT_EQ("The name of an OCR engine consists of letters, digits, '-' and '_'", named("../Evil"));

  // This name uses each permitted kind of character, so it passes the check of names and fails in
  // the search. The plugin name is its lower-case form with "kx" in front.
  std::string const missing = named("Some-Thing_9");
  EXPECT_EQ(0u, missing.find("Could not find the kxsome-thing_9 plugin: ")) << missing;
  // The message has to list the places searched, beginning with an absolute path. The assertion
  // stops the test here because the next search starts from this position.
  size_t const places = missing.find("\n  looked in: \n    \"/");
  ASSERT_NE(std::string::npos, places) << missing;
  EXPECT_NE(std::string::npos, missing.find("/lib\"\n", places)) << missing;

  // A library that is no engine: that of the core.
  std::string const other = named("180VXKL");
  // Here a library is found, but it lacks the factory function. The file name is in lower case,
  // while the function name in the message keeps the capitals of the engine name.
  EXPECT_EQ(0u, other.find("Could not load the kx180vxkl plugin from \"/")) << other;
  EXPECT_NE(std::string::npos, other.find("180VXKLEngineFactory")) << other;

  // Comparisons with NaN are false, so a plain test for "at or below 0" would let it through.
  // Infinity is above 0 and must be refused all the same.
  for (double const resolution : {0., -1., std::numeric_limits<double>::quiet_NaN(), HUGE_VAL}) {
    EXPECT_EQ("The resolution for text recognition must be above 0",
              with([resolution](COCRParams& parameters) { parameters.Resolution = resolution; }));
  }

  using Settings = std::vector<CLanguageSetting>;
  // Both lists leave nothing to read: one is empty, and in the other the prohibition of German
  // outweighs its permission.
  for (Settings const& languages : {Settings{}, Settings{{OcrLanguage::German, false}, {OcrLanguage::German, true}}}) {
    EXPECT_EQ("There is no language to recognise text in",
              with([&](COCRParams& parameters) { parameters.SetLanguages(languages); }));
  }
  // Points to a folder that should not exist, so the case holds even on machines that have Thai
  // data installed. The last argument replaces a value that is already set.
  setenv("TESSDATA_PREFIX", "/nowhere", 1);
  std::string const noData = with([](COCRParams& parameters) {
    parameters.SetLanguages({{OcrLanguage::Thai, false}});
  });
  // The environment belongs to the whole process, so this must be undone before other tests build
  // engines.
  unsetenv("TESSDATA_PREFIX");
  EXPECT_EQ(0u, noData.find("The data to recognise text in Thai are missing. ")) << noData;
}

TEST_F(Recognition, PutsWordsWhereTheirLettersAre) {
  CImage const scan = Scan({u"A scan looks as before", u"but its words can be found"});
  CImage turned = *scan.Clone();
  // Turns the picture over from top to bottom. Scanning it in this position puts the mirroring
  // into the pixels themselves, and the matrix of the "mirrored" case below then undoes it on the
  // page.
  turned.SetMatrix({kWidth, 0, 0, -kHeight, 0, kHeight});
  CImage const mirrored = Scan(turned);  // in its data
  constexpr char kAll[] = "A scan looks as before but its words can be found";
  // Each matrix maps the unit square of the picture to the page. The box clip keeps what lies
  // between 58 and 120 above height 60, which is "looks as". The slanted edge rises from 60 at the
  // left to 100 at the right; at 120 it is at 60 + 40 * 120 / 300 = 76, so it cuts through
  // "before", whose baseline is at 70.
  struct {
    char const* what;
    CImage const& image;
    CMatrix matrix;
    std::vector<CPoint> clip;
    char const* words;
  } const kCases[] = {
      {"upright", scan, {300, 0, 0, 100, 0, 0}, {}, kAll},
      {"turned by 90 degrees", scan, {0, 300, -100, 0, 100, 0}, {}, kAll},
      {"upside down", scan, {-300, 0, 0, -100, 300, 100}, {}, kAll},
      {"twice as wide", scan, {600, 0, 0, 100, 0, 0}, {}, kAll},
      {"mirrored", mirrored, {300, 0, 0, -100, 0, 100}, {}, kAll},
      {"cropped", scan, {300, 0, 0, 100, 0, 0}, {{58, 60}, {120, 60}, {120, 100}, {58, 100}}, "looks as"},
      {"cropped aslant", scan, {300, 0, 0, 100, 0, 0}, {{0, 60}, {300, 100}, {0, 100}}, "A scan looks as"},
  };
  // One engine reads all the pictures in turn, so nothing kept from one may affect the next.
  COCREngine const engine;
  for (auto const& test : kCases) {
    SCOPED_TRACE(test.what);
    // Several cases share the same scan, so the matrix and the clip are set on a copy.
    std::unique_ptr<CImage> const image = test.image.Clone();
    image->SetMatrix(test.matrix);
    if (!test.clip.empty()) {
      CClip clip;
      CPath path;
      path.MoveTo(test.clip[0]);
      for (CPoint const& corner : test.clip) path.AddLine(corner);
      clip.AddElement(path);
      image->SetClip(&clip);
    }
    CDocument document;
    // The page takes its size from the placed picture: turned by 90 degrees, it is 100 wide and
    // 300 high.
    CPage page = document.CreatePage(PagePosition::BeforeFirst, image->GetBoundingBox());
    page.GetContent().AddElement(engine.PlaceTextUnder(*image, document));
    page.UpdateContent();
    for (CWord const& word : CWordFinder(document, 0, nullptr).GetWordList(0)) {
      // This word is expected in each case, the cropped ones included, so one known position
      // serves for all of them.
      if (word.GetText() != u"looks") continue;
      CPoint const start = word.GetQuads()[0].BottomLeft;
      // The word starts at 63 on the baseline 70, or at 0.21 and 0.7 in the unit square. Upside
      // down, that becomes 300 - 63 = 237 and 100 - 70 = 30. In the mirrored pixels the baseline
      // is at 30, which the matrix of that case brings back to 70.
      CPoint const letters = CPoint(63 / kWidth, (&test.image == &mirrored ? 30 : 70) / kHeight).Transform(test.matrix);
      EXPECT_LT(std::hypot(start.H - letters.H, start.V - letters.V), 6) << start.H << ' ' << start.V;
    }
    EXPECT_EQ(test.words, WordsOf(document));
  }
}

TEST_F(Recognition, MissesNoWordsForWantOfMemory) {
  if (kIsSanitized) GTEST_SKIP() << "the sanitizer wants more memory than there is";
  // The scan is drawn outside the limited part, so the limit applies to recognition, the new
  // document and the finding of words.
  CImage const scan = Scan({u"A scan looks as before"});
  int refusals = 0;
  // Tries 17 limits, from 0 to 320 megabytes. At each, either the complete line is read or the
  // lack of memory is reported; a partial result throws and so counts as neither.
  for (size_t megabytes = 0; megabytes <= 320; megabytes += 20) {
    std::string const outcome = OutcomeWithin(megabytes << 20, [&] {
      CDocument document;
      CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, kWidth, kHeight});
      page.GetContent().AddElement(COCREngine().PlaceTextUnder(scan, document));
      page.UpdateContent();
      if (WordsOf(document) != "A scan looks as before") throw std::runtime_error("there are words missing");
    });
    EXPECT_TRUE(outcome == "done" || outcome == "no memory") << megabytes << " MB: " << outcome;
    refusals += outcome != "done";
  }
  // Both outcomes have to occur. Without a refusal the limits would have tested nothing, and with
  // 17 of them no text would have been read at all.
  EXPECT_GT(refusals, 0);
  EXPECT_LT(refusals, 17);
}

// Dots look like those of a photograph, and only small letters tell early which side is up.
TEST_F(Recognition, ReadsShadedCapitalsUpsideDown) {
  constexpr char const* kLines[] = {"THE DECISION ON YOUR APPLICATION IS ENCLOSED",
                                    "AND YOU CAN APPEAL AGAINST IT WITHIN",
                                    "ONE MONTH AFTER IT WAS DELIVERED",
                                    "TO YOU IN WRITING OR FOR THE RECORD",
                                    "AT THE TOWN HALL WHERE IT WAS MADE",
                                    "PLEASE BRING YOUR IDENTITY CARD AND THIS",
                                    "LETTER WHEN YOU COME TO US",
                                    "ON ANY WORKING DAY BETWEEN NINE AND TWELVE"};
  CTextState state;
  state.SetFontSize(8);
  CFont const font(u"Liberation Serif");
  CText text;
  std::string words;
  for (char const* const line : kLines) {
    double const height = 12 + 11. * double(text.GetNumberOfRuns());
    // The matrix turns each line by 180 degrees about its start, near the right edge. The first
    // line is lowest, at 12, and the eighth is at 12 + 77 = 89, so turning the page round puts the
    // lines in reading order.
    text.AddRun(CTextRun(StringToWString(line), font, CGraphicState(), state, {-1, 0, 0, -1, 292, height}));
    words += (words.empty() ? "" : " ") + std::string(line);
  }
  // These are squares of one pixel at every fourth pixel. They cover about 69 of the 300 points at
  // the left, where the turned lines end, and lie above the letters.
  CPath dots = Dots(48, 69, 1.44, 0.36);
  EXPECT_EQ(words, WordsReadOn(text, dots));
}

// Frames that colored cells seem to be would take the numbers beside them.
TEST_F(Recognition, ReadsColoredCellsOfTables) {
  constexpr char const* kRows[] = {"Lisbon 3521 1503", "Oporto 7574 3102", "Madrid 3223 1421", "Geneva 2384 8237",
                                   "London 3277 1396"};
  CGraphicState white, gray;
  white.SetFillColor(CColor(1));
  gray.SetFillColor(CColor(0.45));
  CTextState state;
  state.SetFontSize(9);
  CPath cells;
  CText text;
  std::string words;
  for (char const* const row : kRows) {
    // Each row adds three runs, so the number of runs divided by 3 is the index of the row: the
    // heights are 80, 65, 50, 35 and 20.
    double const height = 80 - 15. * (text.GetNumberOfRuns() / 3);
    // Cells are 14 high at a distance of 15, which leaves white stripes of one point between them.
    // They end at 80, and the first numbers start at 85.
    cells.AddRect({20, height - 4}, 60, 14);
    for (int column = 0; column < 3; column++) {
      // The name takes the first 6 characters of the row, and the numbers take 4 each from
      // positions 7 and 12. The names are white on the cells, the numbers black on paper.
      std::string const word = std::string(row).substr(column ? 2 + 5 * size_t(column) : 0, column ? 4 : 6);
      text.AddRun(CTextRun(StringToWString(word), CFont(u"Liberation Sans"), column ? CGraphicState() : white, state,
                           {1, 0, 0, 1, 25. + 60 * column, height}));
    }
    words += (words.empty() ? "" : " ") + std::string(row);
  }
  cells.SetPaintOp(PaintOp::Fill);
  cells.SetGraphicState(&gray);
  EXPECT_EQ(words, WordsReadOn(cells, text));
}

// As statements have them, whose numbers stand close to the lines between their columns.
TEST_F(Recognition, ReadsNumbersBesideLines) {
  constexpr char const* kRows[] = {"4989 3521 1503", "1409 7574 3102", "5049 3223 1421", "3733 2384 8237",
                                   "5337 3277 1396"};
  CTextState state;
  state.SetFontSize(9);
  CFont const font(u"Liberation Sans");
  CText text;
  std::string words;
  for (char const* const row : kRows) {
    double const height = 80 - 15. * (text.GetNumberOfRuns() / 3);
    for (int column = 0; column < 3; column++) {
      std::string const number = std::string(row).substr(5 * size_t(column), 4);
      text.AddRun(
          CTextRun(StringToWString(number), font, CGraphicState(), state, {1, 0, 0, 1, 40. + 60 * column, height}));
    }
    words += (words.empty() ? "" : " ") + std::string(row);
  }
  CPath lines;
  // Four digits of this font at size 9 are about 20 points wide, so a number that starts at 40
  // ends near 60. The line begins at 60.6, which leaves less than two pixels between them.
  for (int column = 0; column < 3; column++) lines.AddRect({60.6 + 60 * column, 5}, 1, 90);
  lines.SetPaintOp(PaintOp::Fill);
  EXPECT_EQ(words, WordsReadOn(lines, text));
}

// Colored ground could be a shadow, and the gaps between letters on black could be lines.
TEST_F(Recognition, ReadsBrightLettersOnDarkGround) {
  constexpr char const* kLines[] = {"Measures that have no instances should", "be submitted as zero and no documents",
                                    "are required when you have attested that", "all data are true and complete"};
  CGraphicState white;
  white.SetFillColor(CColor(1));
  CTextState state;
  state.SetFontSize(9);
  CText text;
  std::string words;
  for (char const* const line : kLines) {
    double const height = 69 - 14. * double(text.GetNumberOfRuns());
    text.AddRun(CTextRun(StringToWString(line), CFont(u"Liberation Sans"), white, state, {1, 0, 0, 1, 18, height}));
    words += (words.empty() ? "" : " ") + std::string(line);
  }
  // Gray and black grounds with paper around them, then a dark one that fills the page, so that no
  // white margin shows what the ground is.
  struct {
    double shade;
    CRect place;
  } const kGrounds[] = {{0.47, {10, 18, 200, 82}}, {0, {10, 18, 200, 82}}, {0.25, {0, 0, kWidth, kHeight}}};
  for (auto const& [shade, place] : kGrounds) {
    CPath ground;
    ground.AddRect({place.GetLeft(), place.GetBottom()}, place.GetWidth(), place.GetHeight());
    ground.SetPaintOp(PaintOp::Fill);
    CGraphicState dark;
    dark.SetFillColor(CColor(shade));
    ground.SetGraphicState(&dark);
    EXPECT_EQ(words, WordsReadOn(ground, text)) << shade;
  }
}

// Beside the white frame, all else seems to be ground at a glance, the letters, too.
TEST_F(Recognition, ReadsNegativesInFrames) {
  CPath film;
  // Leaves a white frame of 15 points at the sides and 8 above and below. The letters are slightly
  // darker than this frame, so the brightest pixels are not the text.
  film.AddRect({15, 8}, kWidth - 30, kHeight - 16);
  film.SetPaintOp(PaintOp::Fill);
  CGraphicState dark, pale;
  dark.SetFillColor(CColor(0.12));
  film.SetGraphicState(&dark);
  pale.SetFillColor(CColor(0.9));
  CTextState state;
  state.SetFontSize(6);
  CText text;
  std::string words;
  for (char const* const line : {"Measures that have no instances should", "be submitted as zero and no documents"}) {
    double const height = 60 - 14. * double(text.GetNumberOfRuns());
    text.AddRun(CTextRun(StringToWString(line), CFont(u"Liberation Sans"), pale, state, {1, 0, 0, 1, 30, height}));
    words += (words.empty() ? "" : " ") + std::string(line);
  }
  EXPECT_EQ(words, WordsReadOn(film, text));
}

// The grain of the table looks like many more bright letters than the receipt has dark ones.
TEST_F(Recognition, ReadsReceiptsOnSpeckledTables) {
  constexpr double kStep = 4.4, kSpeck = 2;
  CPath table;
  table.AddRect({0, 0}, kWidth, kHeight);
  // With the even-odd rule, a place covered twice stays unpainted. This second rectangle therefore
  // cuts the white receipt out of the dark table, and each speck below cuts a small white hole in
  // the same way.
  table.AddRect({78, 6}, 150, 88);
  uint32_t random = 1;
  for (double v = 1; v < kHeight - 5; v += kStep) {
    for (double h = 1; h < kWidth - 5; h += kStep) {
      // Unsigned arithmetic wraps around by definition, so the same specks appear in each run.
      random = random * 1103515245 + 12345;
      // Drops about half of the places, and those near the receipt. A speck on the receipt would
      // be a third layer and come out dark among the letters.
      if ((random >> 16) % 2 || (h >= 72 && h <= 230)) continue;
      // Widths run from 1.2 to 2.6 points, below the step of 4.4. Specks thus do not overlap,
      // which would cancel them out.
      table.AddRect({h, v}, kSpeck * (0.6 + (random >> 20) % 8 / 10.), kSpeck);
    }
  }
  table.SetPaintOp(PaintOp::EvenOddFill);
  CTextState state;
  state.SetFontSize(9);
  CText text;
  std::string words;
  for (char const* const line :
       {"Bread and butter 4.20", "Orange juice 3.10", "Coffee with milk 2.90", "Total amount 10.20"}) {
    double const height = 75 - 18. * double(text.GetNumberOfRuns());
    text.AddRun(
        CTextRun(StringToWString(line), CFont(u"Liberation Sans"), CGraphicState(), state, {1, 0, 0, 1, 90, height}));
    words += (words.empty() ? "" : " ") + std::string(line);
  }
  EXPECT_EQ(words, WordsReadOn(table, text));
}

// The engine takes these dots for print, like all that is darker than paper.
TEST_F(Recognition, ReadsPrintOnPaleDots) {
  // Gray squares of 3 pixels at every sixth pixel cover the whole page beneath the text and a
  // quarter of its area.
  CPath dots = Dots(138, 46, 2.16, 1.08);
  CGraphicState gray;
  gray.SetFillColor(CColor(0.6));
  dots.SetGraphicState(&gray);
  CGraphicState stamped;  // paler than most print
  // At 0.45 this line lies between the black one and the dots at 0.6, so whatever separates print
  // from dots has a narrow range in which to do it.
  stamped.SetFillColor(CColor(0.45));
  CTextState state;
  state.SetFontSize(14);
  CText text;
  text.AddRun(
      CTextRun(u"Paid into the account of", CFont(u"Liberation Serif"), CGraphicState(), state, {1, 0, 0, 1, 20, 60}));
  text.AddRun(CTextRun(u"the savings bank in town", CFont(u"Liberation Serif"), stamped, state, {1, 0, 0, 1, 20, 30}));
  EXPECT_EQ("Paid into the account of the savings bank in town", WordsReadOn(dots, text));
}

// Small letters with dots in them cannot all be read, but without care, none is.
TEST_F(Recognition, ReadsPrintOnBlackDots) {
  constexpr char const* kLines[] = {"please send this form to the tax office of the town",
                                    "in which you live or to the one that wrote to you last",
                                    "before the end of the month in which you got it and keep",
                                    "a copy of both pages together with all your papers until",
                                    "we have answered since we may want to see some of them",
                                    "where you have paid too much you will get the money back",
                                    "within six weeks on the account that you have given here",
                                    "or with the next letter if we do not know any account"};
  CTextState state;
  state.SetFontSize(9);
  CFont const font(u"Liberation Serif");
  CText text;
  for (char const* const line : kLines) {
    double const height = 88 - 11.5 * double(text.GetNumberOfRuns());
    text.AddRun(CTextRun(StringToWString(line), font, CGraphicState(), state, {1, 0, 0, 1, 15, height}));
  }
  // Black squares of 2 pixels at every sixth pixel, painted over the letters. They have the same
  // color as the print, so shade cannot tell them apart.
  CPath dots = Dots(138, 46, 2.16, 0.72);
  // The spaces at both ends let the first and the last word match too. Each word is looked up with
  // spaces around it, so that a part of a longer word does not count.
  std::string const words = " " + WordsReadOn(text, dots) + " ";
  int right = 0;
  for (char const* const word : {"please", "form", "office", "live", "wrote", "month", "copy", "papers", "answered",
                                 "see", "them", "money", "weeks", "account", "given", "know"}) {
    right += words.find(" " + std::string(word) + " ") != std::string::npos;
  }
  // At least 9 of the 16 words must be right.
  EXPECT_GT(right, 8) << words;
}

// The lines of Korean pages get lost where the engine looks for columns.
TEST_F(Recognition, ReadsAllLinesOfKorean) {
  // The usual font of these scans has no Korean letters, so another one is named.
  CImage const scan =
      Scan({u"모든 국민은 법 앞에 평등하다.", u"대한민국은 민주공화국이다.", u"모든 권력은 국민으로부터 나온다."},
           u"WenQuanYi Micro Hei");
  COCRParams parameters;
  parameters.SetLanguages({{OcrLanguage::Korean, false}});
  CDocument document;
  CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, kWidth, kHeight});
  page.GetContent().AddElement(COCREngine(parameters).PlaceTextUnder(scan, document));
  page.UpdateContent();
  EXPECT_EQ("모든 국민은 법 앞에 평등하다. 대한민국은 민주공화국이다. 모든 권력은 국민으로부터 나온다.",
            WordsOf(document));
}

// What documents hold from left to right, and leaving out what cannot be set.
TEST_F(Recognition, KeepsTheOrderOfLetters) {
  // The result is written by hand and goes straight to the text layer, so no engine takes part and
  // no misreading can blur what is tested.
  OCRResult words;
  auto const add = [&words](char const* text, double height) {
    double const top = 30. * double(words.size()) + 10;
    // The corners are top left, top right, bottom left and bottom right, with heights that grow
    // downwards as in pictures. Words start 30 apart: the first at 10, the second at 40.
    words.push_back({text, {10, top}, {90, top}, {10, top + height}, {90, top + height}, {}});
  };
  for (char const* text : {"שלום", "(12.5%)ב", "السلام", "日本語", "ภาษาไทย", "𓀀", "Ångström"}) add(text, 15);
  // A box without height gives letters no size. This word has to be left out without harm to the
  // others.
  add("flat", 0);

  CDocument document;
  CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, 100, 300});
  TextLayerFonts fonts;
  // The matrix turns heights that grow downwards into those of the page: a top of 10 becomes 300 -
  // 10 = 290.
  page.GetContent().AddElement(MakeTextLayer(words, {1, 0, 0, -1, 0, 300}, {}, fonts));
  page.UpdateContent();
  // The hieroglyph and the flat word are missing here, and the other words keep the order in which
  // their letters are stored.
  EXPECT_EQ("שלום (12.5%)ב السلام 日本語 ภาษาไทย Ångström", WordsOf(document));
}

// Also on pixels that the picture covers in part, and where its clip cuts through them.
// Whoever redacts each word of a scan leaves white paper, without accents or edges of letters.
TEST_F(Recognition, CoversWholeLettersWithWords) {
  CDocument document;
  CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, kWidth, kHeight});
  // The text has dots above a capital and letters that reach below the baseline, which a box
  // fitted to the middle of a line would miss.
  CImage const scan = Scan({u"\u00C4ngste und Fjorde", u"Liability of Wylfing"}, u"DejaVu Serif");
  page.GetContent().AddElement(COCREngine().PlaceTextUnder(scan, document));
  page.UpdateContent();
  std::vector<CWord> const words = CWordFinder(document, 0, nullptr).GetWordList(0);
  EXPECT_EQ(6u, words.size());
  // No fill is painted over the redacted places, so remains of letters stay visible to the check
  // below.
  for (CWord const& word : words) CRedaction(page, word.GetQuads()).SetFillRedacted(false);
  document.ApplyRedactions();
  CPageImageParams params;
  params.SetHorizontalResolution(200);
  params.SetVerticalResolution(200);
  std::vector<uint8_t> const pixels = page.GetImage({0, 0, kWidth, kHeight}, params).GetData();
  // Looks at the darkest sample of the whole page, so even one gray edge that is left over makes
  // the test fail.
  EXPECT_LT(128, *std::min_element(pixels.begin(), pixels.end()));
}

// Many programs see words only where there is room between them.
TEST_F(Recognition, KeepsUnderlinedWordsApart) {
  CTextState state;
  state.SetFontSize(14);
  CText text;
  CFont const bold(u"Liberation Sans Bold");
  text.AddRun(CTextRun(u"Property Supply (Copy for 1)", bold, CGraphicState(), state, {1, 0, 0, 1, 20, 60}));
  CPath line;
  // The underline runs without a break from 20 to 260, so in the pixels it bridges the spaces
  // between the words.
  line.AddRect({20, 57}, 240, 2);
  line.SetPaintOp(PaintOp::Fill);
  CContent content;
  content.AddElement(text);
  content.AddElement(line);
  CDocument document;
  CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, kWidth, kHeight});
  page.GetContent().AddElement(COCREngine().PlaceTextUnder(Scan(CForm(content)), document));
  page.UpdateContent();
  std::vector<CWord> const words = CWordFinder(document, 0, nullptr).GetWordList(0);
  ASSERT_EQ(5u, words.size());
  for (size_t i = 1; i < words.size(); i++) {
    // Measures from the right end of one word to the left end of the next. The gap has to exceed
    // 0.15 of the font size, which is 2.1 points.
    EXPECT_LT(0.15 * 14, words[i].GetQuads()[0].BottomLeft.H - words[i - 1].GetQuads()[0].BottomRight.H) << i;
  }
}

// Viewers that mark text would take in all of the rule.
TEST_F(Recognition, FindsNoBlanksInRules) {
  CTextState state;
  state.SetFontSize(14);
  CText text;
  text.AddRun(CTextRun(u"Total", CFont(u"Liberation Serif"), CGraphicState(), state, {1, 0, 0, 1, 20, 70}));
  CPath line;
  line.AddRect({20, 30}, 260, 2);
  line.SetPaintOp(PaintOp::Fill);
  CContent content;
  content.AddElement(text);
  content.AddElement(line);
  CForm const found = COCREngine().PlaceTextUnder(Scan(CForm(content)));
  // The text lies under the picture, so it is the first element of the form. The cast gives a null
  // pointer if it is something else, hence the assertion before its use.
  auto const words = As<CText>(found.GetContent()->GetElement(0));
  ASSERT_TRUE(words);
  // The one run is for "Total"; another would mean that the rule had been taken for text or
  // blanks.
  EXPECT_EQ(1, words->GetNumberOfRuns());
}

TEST_F(Recognition, ChangesNoPixel) {
  CImage scan = Scan({u"as before"});
  // Slanted and with broken numbers, so the edges of the picture run through pixels instead of
  // between them.
  scan.SetMatrix({88.3, 7.1, -3.3, 61.7, 6.1, 5.3});
  CClip clip;
  CPath circle;
  circle.MoveTo({10.4, 30.2});
  // The curve ends at the height where it began, and clipping closes it with a straight line, so
  // the clip has both a round and a straight edge.
  circle.AddCurve({10.4, 90}, {90.7, 90}, {90.7, 30.2});
  clip.AddElement(circle);
  scan.SetClip(&clip);
  auto const draw = [](CElement const& element) {
    CDocument document;
    CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, 100, 100});
    page.GetContent().AddElement(element);
    page.UpdateContent();
    CPageImageParams params;
    // Smoothing blends pixels that are covered in part with what lies beneath, so text that shows
    // at the edges would change their values.
    params.Smoothing = SmoothFlags::LineArt | SmoothFlags::Images;
    return page.GetImage({0, 0, 100, 100}, params).GetData();
  };
  EXPECT_TRUE(draw(scan) == draw(COCREngine().PlaceTextUnder(scan)));
}

// Also by a save that prepares no other fonts, and once for all pictures.
TEST_F(Recognition, EmbedsItsFonts) {
  std::string const path = testing::TempDir() + "ocr-fonts.pdf";
  // One engine and one document serve both pictures, which is what allows them to share a font.
  COCREngine const engine;
  CDocument document;
  CPage page = document.CreatePage(PagePosition::BeforeFirst, {0, 0, kWidth, kHeight});
  for (char16_t const* text : {u"one", u"two"})
    page.GetContent().AddElement(engine.PlaceTextUnder(Scan({text}), document));
  page.UpdateContent();
  document.Save(SaveFlags::Full | SaveFlags::SkipFontPreparation, StringToWString(path));
  // Opens the saved file again, so the check sees what was written and not what the first document
  // holds in memory.
  std::vector<CFont> const fonts = CDocument(StringToWString(path)).GetFonts(0, 0);
  ASSERT_EQ(1u, fonts.size());
  EXPECT_TRUE(fonts[0].GetEmbedded());
}

TEST_F(Recognition, TakesAnyPicture) {
  // Loads the engine directly, so the pictures reach it without the preparation that the wrapper
  // might give them.
  std::unique_ptr<OCREngine> const engine = LoadOCREngine({});
  // Includes an empty picture, a single pixel, thin strips, and sides of 40000 and 70000, which do
  // not fit into signed 16-bit numbers.
  struct {
    int64_t width, height;
    int gray;  // -1: noise
  } const kCases[] = {{0, 0, 0},       {1, 1, 0},       {3, 3000, 255}, {3000, 9, 0},  {40000, 200, 255},
                      {20, 70000, -1}, {300, 300, 255}, {300, 300, 0},  {300, 300, -1}};
  for (auto const& test : kCases) {
    SCOPED_TRACE(std::to_string(test.width) + " x " + std::to_string(test.height) + ", " + std::to_string(test.gray));
    std::vector<uint8_t> pixels(size_t(test.width * test.height * 3), uint8_t(test.gray));
    uint32_t random = 1;
    for (uint8_t& pixel : pixels) {
      // Takes the top 8 bits, as the low bits of such a generator repeat after short periods. The
      // fixed start gives the same noise in each run.
      if (test.gray < 0) pixel = uint8_t((random = random * 1664525 + 1013904223) >> 24);
    }
    // The view refers to the bytes of the vector, which has to live until both recognitions are
    // done. Rows are width * 3 bytes apart.
    PixelView const view = {test.width, test.height, pixels.data(), test.width * 3};
    engine->SetImage(ColorView{view});
    engine->SetResolution(300);
    engine->Recognize();
    // An even picture has no words in it. Noise may look like some, so there it is enough that
    // recognition comes to an end.
    EXPECT_TRUE(test.gray < 0 || engine->GetResult().empty());
    // The same bytes serve as a gray picture: it takes the first third of each row, since the
    // distance between rows stays at three bytes per pixel.
    engine->SetImage(GrayView{view});
    engine->Recognize();
  }
}

}  // namespace
