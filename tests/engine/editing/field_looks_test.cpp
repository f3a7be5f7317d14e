// Fields that have a value, but no appearance in the file.
#include <gtest/gtest.h>
#include <malloc.h>

#include <set>

#include "engine/api/kx_extras.h"
#include "engine/base/text.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/editing/embed_fonts.h"
#include "engine/editing/filled_fields.h"
#include "engine/editing/layer_flattening.h"
#include "engine/editing/lettering.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/held_object.h"
#include "engine/objects/import.h"
#include "engine/render/page_drawing.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/layer_parts.h"
#include "engine/words/words.h"
#include "tests/engine/save_support.h"

namespace {

// Gives the words of the first page alone, joined by single spaces in the order in which FindWords
// lists them, and an empty string for a page without words. The tests compare whole strings, so a
// word too many, a lost one or another order fails as well. The document needs at least one page,
// because page 0 is asked for unconditionally.
std::string WordsOf(Document& document) {
  PageWords const page = FindWords(document, document.Part<Pages>().At(0), {});
  std::string words;
  for (Word const& word : page.words) words += (words.empty() ? "" : " ") + Utf16ToUtf8(page.TextOf(word));
  return words;
}

// Saves the document, opens the result from disk and reads its words with WordsOf, so a test sees
// what got into the file and not what the open document merely computes. Tests often compare both,
// since a look may be made when reading and yet not be written. The folder is declared first and
// therefore outlives the opened copy, as locals are destroyed in reverse order.
std::string WordsInCopy(CoreDoc doc) {
  Folder const folder;
  std::string const path = folder / "copy.pdf";
  Save(doc, Target(SaveFlags::Full | SaveFlags::Copy, path));
  TestDocument const copy(OpenOnDisk(path));
  return WordsOf(Document::Of(copy));
}

// The word is unlike nearly all values in these tests, so "drawn" in a result tells that the old
// look was used, and the value tells that a new one was made. Length 34 counts the text from BT up
// to and including the two spaces after ET. Whoever edits the text must keep its length or adjust
// that number; one test below swaps the word for five spaces for this reason.
char const kDrawn[] =  // a look that shows "drawn"
    "<</Subtype/Form/BBox[0 0 100 50]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>"
    ">>>>/Length 34>>stream\nBT /F 10 Tf 9 9 Td (drawn) Tj ET  \nendstream";

// Reads fields of many kinds without saving: each case becomes a widget with the given entries,
// and the words that are found must be those a viewer would show. The document must come out
// unchanged, so looks that are made for reading must not end up in it.
TEST(FieldLooks, AreReadAsOthersShowThem) {
  ThrowErrors const throws;
  // With Ff 16777216 each letter gets a cell, up to MaxLen. For 123-45-6789 and 9 cells the dashes
  // go, since the nine digits then fit exactly. For 123.45 and 5 cells the point stays and the end
  // is cut, giving 123.4, because 12345 would read as another number; 1/2 in two cells gives 1/
  // and not 12 likewise. Lists scroll until the chosen line is seen: of six choices with the fifth
  // chosen, the second to the fifth are shown.
  struct {
    char const *entries, *words;
  } const cases[] = {
      {"/FT/Tx/V(a value)", "a value"},
      {"/FT/Tx/V<FEFF0634064306310627>", "شكرا"},
      {"/Parent 5 0 R", "inherited"},
      {"/FT/Tx/Ff 8192/V(secret)", "******"},
      {"/FT/Tx/Ff 4096/V(two\rlines)", "two lines"},
      {"/FT/Tx/V<FEFF006100202028002000622029>", "a b"},
      {"/FT/Tx/Ff 16777216/MaxLen 3/V(12345)/Rect[0 0 20 20]", "123"},  // a cell for each
      {"/FT/Tx/Ff 16777216/MaxLen 9/V(123-45-6789)/Rect[0 0 60 20]", "123456789"},
      {"/FT/Tx/Ff 16777216/MaxLen 8/V(31.12.2026)/Rect[0 0 60 20]", "31122026"},
      {"/FT/Tx/Ff 16777216/MaxLen 5/V(123.45)/Rect[0 0 30 20]", "123.4"},
      {"/FT/Tx/Ff 16777216/MaxLen 2/V(1/2)/Rect[0 0 30 20]", "1/"},
      {"/FT/Tx/Ff 16777216/MaxLen 3/V<FEFF200E00750308006200630064>/Rect[0 0 20 20]", "übc"},
      {"/FT/Tx/Ff 16777216/MaxLen 6/V<FEFF05E905DC05D505DD00200037>/Rect[0 0 60 20]", "שלום 7"},
      {"/FT/Ch/Ff 131072/Opt[[(a)(Alpha)][(b)(Beta)]]/V(b)", "Beta"},
      {"/FT/Ch/Opt[(one)(two)(three)]/TI 1/V(two)", "two three"},
      {"/FT/Ch/Opt[(one)(two)(three)]/TI 2/V(two)", "two three"},
      {"/FT/Ch/Opt[(one)(two)(three)(four)(five)(six)]/V(five)", "two three four five"},
      {"/FT/Btn/AS/On", "✔"},
      {"/FT/Btn/AS/Off/V/On", ""},
      {"/FT/Btn/V/On", "✔"},
      {"/FT/Btn", ""},  // nobody has chosen it
      {"/FT/Btn/Ff 32768/V/Off", ""},
      {"/FT/Btn/Ff 32768/AS/On", "●"},
      {"/FT/Btn/V/On/AP<</N<</On 6 0 R>>>>", "drawn"},
      {"/FT/Btn/AS/On/AP<</N<</On<<>>>>>>", "✔"},  // which gives none
      {"/FT/Btn/Ff 32768/V/Other/AP<</N<</On 6 0 R>>>>", ""},
      {"/FT/Btn/Ff 65536/MK<</CA(Send)>>", "Send"},
      {"/FT/Tx/V(stream)/AP<</N 6 0 R>>", "drawn"},
      {"/FT/Tx/V(no box)/AP<</N 7 0 R>>", "no box"},
      {"/FT/Tx/V(flat)/Rect[0 0 0 0]", ""},
      {"/FT/Sig/V<<>>", ""},
      {"/V(no field)", ""},
  };
  for (auto const& one : cases) {
    // A case that brings its own Rect must not get a second one, so the usual 100 by 50 is added
    // only where the entries name none. The list cases depend on this height for how many lines
    // are visible.
    std::string const entries = one.entries, rect = entries.find("/Rect") == entries.npos ? "/Rect[0 0 100 50]" : "";
    // Objects are numbered by their place in the list, from 1: the widget is 4, the parent with
    // the inherited value 5, the look that shows "drawn" 6, and a look without a BBox 7. The
    // entries of the cases refer to these numbers, so a string that is inserted in between shifts
    // them all. Object 7 cannot be placed without its box, which is why its case expects the value
    // instead.
    TestDocument const document(MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[4 0 R]>>>>",
                                         "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Annots[4 0 R]>>",
                                         "<</Subtype/Widget" + rect + entries + ">>", "<</FT/Tx/V(inherited)>>", kDrawn,
                                         "<</Subtype/Form/Length 0>>stream\n\nendstream"}));
    Document& opened = Document::Of(document);
    uint64_t const changes = opened.ChangeCount();
    EXPECT_EQ(one.words, WordsOf(opened)) << one.entries;
    EXPECT_EQ(changes, opened.ChangeCount());  // nothing is stored
  }
}

// In smaller letters than the form asks for, where it must be; what is too long for these, too, by its beginning.
TEST(FieldLooks, ShowLongAnswers) {
  // The field starts at 100, 100 and has the given width and height, with letters of size 10 asked
  // for. The shown text is compared without spaces, as it is gathered letter by letter. "Theyha"
  // is the case that is cut: the long word is not made smaller but shown by its first letters,
  // whereas the ten characters of 12/31/2026 shrink to fit into the same 40 points.
  struct {
    char const* entries;
    int width, height;
    char const* shown;
    bool isSmall = false;
  } const cases[] = {
      {"/Q 1/V(12/31/2026)", 40, 20, "12/31/2026", true},
      {"/Q 2/V(1,234,567.89)", 40, 20, "1,234,567.89", true},
      {"/Q 2/V(Theyhavebeenlivingtherefortenyears)", 40, 20, "Theyha"},
      {"/Q 1/V(X)", 8, 14, "X"},  // a cross
      {"/Ff 4096/V(three lines of text)", 40, 28, "threelinesoftext", true},
      {"/Ff 4096/V(two\rlines\r)", 40, 28, "twolines"},
      {"/Ff 4096/V(Ann\rLee\rRoad)", 40, 20, "AnnLeeRoad", true},       // which needs the margins, too
      {"/Ff 4096/V(Ann\013Lee\013Road)", 100, 20, "AnnLeeRoad", true},  // as word processors have it
      {"/V(Gry)", 40, 8, "Gry", true},                                  // down to the tail of the y
      {"/Ff 4096/V(Ann\rLee)/DA(/Helv 0 Tf)", 40, 12, "AnnLee", true},
      {"/Ff 4096/V(1 Mill Road, Springfield)", 40, 16, "1MillRoad,Springfield", true},
      {"/Ff 4096/V(a line)", 40, 12, "aline"},  // in a field that has no room for several
  };
  for (auto const& test : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Annots[4 0 R]>>",
                 "<</Subtype/Widget/Rect[100 100 " + std::to_string(100 + test.width) + ' ' +
                     std::to_string(100 + test.height) + "]/FT/Tx/DA(/Helv 10 Tf)" + test.entries + ">>"}));
    Document& opened = Document::Of(document);
    PageWords const page = FindWords(opened, opened.Part<Pages>().At(0), {});
    std::string shown;
    // Takes the height of the last letter of the page, whether that lies inside the field or not.
    // It starts at 0, which would count as small if no word were found, but then the comparison of
    // the text fails first, since each case expects some letters.
    double height = 0;
    for (Word const& word : page.words) {
      for (uint32_t i = 0; i < word.end - word.begin; i++) {
        Quad const letter = page.QuadOf(word, i);
        // A letter counts only if it lies wholly inside to the left, the right and the bottom.
        // Text that is laid out but runs over the edge is thus left out of the result, which is
        // how a line that does not fit, or a tail below the field, makes a case fail.
        bool const isInside =
            letter.bottomLeft.x > 100 && letter.topRight.x < 100 + test.width && letter.bottomLeft.y > 100;
        // The cast to one byte holds because the values of these cases consist of ASCII
        // characters; a case with others would need a conversion, as in WordsOf.
        if (isInside) shown += static_cast<char>(page.TextOf(word)[i]);
        height = letter.topRight.y - letter.bottomLeft.y;
      }
    }
    EXPECT_EQ(test.shown, shown);
    // The limit of 9 separates letters of the requested size 10 from reduced ones by the height of
    // their quads. It checks both directions: texts with enough room must not shrink either.
    EXPECT_EQ(test.isSmall, height < 9) << test.entries;
  }
}

// Draws a field of 60 by 40 at one pixel to a point and looks at the green of a single pixel. The
// border color is pure red, so its green is 0, while paper has 255; values in between come from
// the shaded edges and from the mark of a chosen line.
TEST(FieldLooks, HaveTheBordersAndChoicesThatTheyAskFor) {
  // A border of width 4 covers y from 0 to 4, so y 2 is in it and y 20 is not. Dashes of 10 put x
  // 7 into a dash and x 17 into a gap. Three cells of 60 points are divided at 20 and 40, hence
  // the line at x 20 and paper at x 30. A radio button has a round border that leaves the corner
  // at 2, 2 empty, unless its sign asks for a square.
  struct {
    char const* entries;
    int x, y;   // from the lower left of the field, which is 60 wide and 40 high
    int green;  // of the color there
    char const* sign = "";
  } const cases[] = {
      {"/FT/Tx/BS<</W 4>>", 30, 2, 0},
      {"/FT/Tx/BS<</W 4>>", 30, 20, 255},
      {"/FT/Tx/BS<</W 4/S/U>>", 30, 2, 0},
      {"/FT/Tx/BS<</W 4/S/U>>", 30, 38, 255},
      {"/FT/Tx/BS<</W 4/S/D/D[10]>>", 7, 2, 0},
      {"/FT/Tx/BS<</W 4/S/D/D[10]>>", 17, 2, 255},
      {"/FT/Tx/BS<</W 4/S/I>>", 30, 34, 128},  // sunken: dark above, light below
      {"/FT/Tx/BS<</W 4/S/I>>", 30, 6, 191},
      {"/FT/Tx/BS<</W 4/S/I>>", 30, 20, 255},
      {"/FT/Tx/BS<</W 4/S/B>>", 6, 20, 255},
      {"/FT/Tx/BS<</W 4/S/B>>", 54, 20, 191},
      {"/FT/Btn/Ff 32768/BS<</W 4>>", 2, 2, 255},
      {"/FT/Btn/Ff 32768/BS<</W 4>>", 30, 2, 0},
      {"/FT/Btn/Ff 32768/BS<</W 4>>", 2, 2, 0, "/CA(n)"},  // a square
      {"/FT/Tx/Ff 16777216/MaxLen 3/BS<</W 4>>", 20, 20, 0},
      {"/FT/Tx/Ff 16777216/MaxLen 3/BS<</W 4>>", 30, 20, 255},
      {"/FT/Ch/Opt[(a)(b)]/DA(/Helv 10 Tf)/V(b)", 50, 20, 193},
      {"/FT/Ch/Opt[(a)(b)]/DA(/Helv 10 Tf)/I[1]", 50, 20, 193},
      {"/FT/Ch/Opt[(a)()]/DA(/Helv 10 Tf)", 50, 20, 255},
  };
  for (auto const& test : cases) {
    TestDocument const document(MakePdf(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 60 40]/Annots[4 0 R]>>",
         "<</Subtype/Widget/Rect[0 0 60 40]/MK<</BC[1 0 0]" + std::string(test.sign) + ">>" + test.entries + ">>"}));
    // The buffer starts with zeros, which would look like the red border in the green channel. The
    // drawing therefore has to clear to paper first, or the cases that expect 255 fail.
    std::vector<uint8_t> pixels(60 * 40 * 3);
    PageDrawing drawing;
    drawing.flags = DrawFlags::ClearToPaper;
    drawing.bitmap = {PageBitmap::Rgb, 60, 40, 60 * 3, pixels.data(), {}};
    // Turns the picture over, since y grows upwards on the page and downwards in the bitmap: a
    // point at height y lands at 40 - y from the top.
    drawing.matrix = {1, 0, 0, -1, 0, 40};
    DrawPage(Document::Of(document), Document::Of(document).Part<Pages>().At(0), drawing);
    // Height y is found in row 39 - y, for the reason of the matrix above. For x 30 and y 2 this
    // is row 37, pixel 37 * 60 + 30 = 2250, and byte 2250 * 3 + 1 = 6751. The second of three
    // bytes is green whether red or blue comes first.
    EXPECT_EQ(test.green, pixels[((39 - test.y) * 60 + test.x) * 3 + 1]) << test.entries << test.x;
  }
}

// One field for itself, one with two widgets, and a check box, one below the other.
std::string Form(std::string const& entries, std::string const& box = "/AP<</N 9 0 R>>/V/On/AS/On") {
  // The common beginning of the text widgets, all of which use the one look in object 9. It is
  // left open so that each can add its place and either its own entries or its parent.
  std::string const widget = "<</Subtype/Widget/AP<</N 9 0 R>>";
  // The numbers that the tests use: 4 is the single field with the value "alone", 5 the field with
  // the value "both" and the widgets 6 and 7, 8 the check box, 9 the look, and 10 a dictionary of
  // states whose On is that look. The places descend from 300 to 0, so words come in the order 4,
  // 6, 7, 8. The first argument goes into the form, the second into the check box.
  return MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[4 0 R 5 0 R 8 0 R]" + entries + ">>>>",
                  "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                  "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Annots[4 0 R 6 0 R 7 0 R 8 0 R]>>",
                  widget + "/Rect[0 300 100 350]/FT/Tx/T(a)/V(alone)>>", "<</FT/Tx/T(b)/V(both)/Kids[6 0 R 7 0 R]>>",
                  widget + "/Rect[0 200 100 250]/Parent 5 0 R>>", widget + "/Rect[0 100 100 150]/Parent 5 0 R>>",
                  "<</Subtype/Widget/Rect[0 0 100 50]/FT/Btn/T(c)" + box + ">>", kDrawn, "<</On 9 0 R>>"});
}

// As other programs leave them that tell viewers to make the looks.
// A service draws pages for weeks.
TEST(PlainLooks, GoWithTheirDrawings) {
  ThrowErrors const throws;
  std::string annotations;
  // Three hundred annotations without any look, of three kinds, so that each drawing has to make
  // many looks. They are written straight into the page's array and have no object numbers of
  // their own.
  for (int i = 0; i < 100; i++) {
    annotations +=
        "<</Subtype/Stamp/Rect[0 0 90 20]>><</Subtype/FreeText/Rect[0 30 90 90]/DA(/Helv 9 Tf)/Contents(a)>>"
        "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/T(a)/V(a)/DA(/Helv 9 Tf)>>";
  }
  std::string const file = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 90 90]/Annots[" + annotations + "]>>"});
  std::vector<uint8_t> pixels(30 * 30 * 3);
  PageDrawing drawing;
  drawing.bitmap = {PageBitmap::Rgb, 30, 30, 90, pixels.data()};
  // Shrinks the page of 90 points to 30 pixels and turns it over. The row length given above, 90
  // bytes, is 30 pixels of three bytes each.
  drawing.matrix = {1 / 3., 0, 0, -1 / 3., 0, 30};
  size_t used = 0;
  for (int i = 0; i < 80; i++) {
    // Measured after 40 of the 80 rounds, when what is allocated once, such as caches and fonts,
    // should exist already. The comparison at the end then covers the later 40 rounds. Both
    // measurements fall between rounds, when no document of this loop is open.
    if (i == 40) used = mallinfo2().uordblks;
    TestDocument const document(file);
    DrawPage(Document::Of(document), Document::Of(document).Part<Pages>().At(0), drawing);
    // Runs while this round's document is still open, since that is destroyed at the end of the
    // round. What one round leaves can therefore be collected in a later one at the earliest, and
    // the limit below allows for a remainder.
    SweepObjects();
  }
  EXPECT_LT(mallinfo2().uordblks, used + 20000000);  // it is looked for now and then; those of these rounds take 40 MB
}

// With NeedAppearances the texts show their values instead of the look in the file, and the check
// box, which has a look, keeps it. The whole object graph is compared before and after, since
// neither reading nor saving a copy may write into a document in which nothing was filled in.
TEST(FilledFields, ShowTheirValueWhereTheFormAsksForLooks) {
  ThrowErrors const throws;
  TestDocument const document(Form("/NeedAppearances true"));
  Document& opened = Document::Of(document);
  std::string const before = GraphOf(opened.Store());
  EXPECT_EQ("alone both both drawn", WordsOf(opened));
  EXPECT_EQ("alone both both drawn", WordsInCopy(document));
  EXPECT_EQ(before, GraphOf(opened.Store())) << "nobody has touched them";
}

// Viewers would draw all fields anew, without the letters that their own fonts lack.
TEST(FilledFields, LeaveNoLooksToViewers) {
  ThrowErrors const throws;
  Folder const folder;
  // The words begin with a space because the first field's text, "alone" or "filled", is put
  // before them further down. The last column is true where the form must go on asking viewers for
  // looks: with V On and AS Off beside an existing On look, and with a button that names an icon
  // in I.
  struct {
    char const *box, *words;  // a check box beside the texts, and what is seen
    bool isLeft;              // to viewers
  } const kCases[] = {
      {"/V/On/AS/On/AP<</N<</On 9 0 R>>>>", " both both drawn", false},
      {"/V/On/AS/On/AP<</N 10 0 R>>", " both both drawn", false},
      {"/V/Off/AS/Off/AP<</N<</On 9 0 R/Off 9 0 R>>>>", " both both drawn", false},
      {"/AP<</N<</On 9 0 R>>>>", " both both", false},
      {"/V/On/AS/On/MK<<>>", " both both ✔", false},
      {"/V/On/AS/Off/AP<</N<</On 9 0 R>>>>", " both both", true},
      {"/Ff 65536/MK<</CA(Send)>>", " both both Send", false},
      {"/V/On/MK<<>>", " both both ✔", false},
      {"/MK<</BC[0]>>", " both both", false},
      {"/V/Off/AS/Off/AP<</N<</On<<>>>>>>/MK<</BC[0]>>", " both both", false},
      {"/V/On/AS/On/AP<</N<</On<<>>>>>>/MK<<>>", " both both ✔", false},
      {"/Ff 65536/MK<</CA(Send)/I 9 0 R>>", " both both Send", true},
  };
  for (auto const& [box, words, isLeft] : kCases) {
    // Each box is tried with an untouched form and with one whose first field was filled in. The
    // visible words of the others must be the same in both, so filling in one field does not
    // change what its neighbours show.
    for (bool const isFilledIn : {false, true}) {
      SCOPED_TRACE(box);
      TestDocument const document(Form("/NeedAppearances true", box));
      if (isFilledIn) PutEntry(document.Object(4), Names::V, NewString({}, "filled"));
      std::string const path = folder / "copy.pdf";
      Save(document, Target(SaveFlags::Full | SaveFlags::Copy, path));
      TestDocument const copy(OpenOnDisk(path));
      EXPECT_EQ((isFilledIn ? "filled" : "alone") + std::string(words), WordsOf(Document::Of(copy)));
      QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
      // An untouched form keeps its request for looks. After filling in, the request has to go, or
      // viewers would replace the looks that were just written; it stays where isLeft says so. For
      // example, the plain Send button without an icon expects it gone, the one with an icon
      // expects it kept.
      EXPECT_EQ(!isFilledIn || isLeft, HasEntry(form, Names::NeedAppearances));
      // The check box is the third of the form's fields, hence index 2. Its N is either one look,
      // a stream, or a dictionary with a look for each state.
      QorObj const looks = GetEntry(GetEntry(GetItem(GetEntry(form, Names::Fields), 2), Names::AP), Names::N);
      bool const areStates = TypeOf(looks) == ObjectType::Dictionary;
      // Applies to states only, and after filling in. The case with N 10 0 R is the one that
      // starts with the dictionary as an object of its own, so there the save has to write it into
      // the box itself.
      EXPECT_FALSE(isFilledIn && areStates && IsIndirect(looks)) << "some viewers show none of those";
    }
  }
}

// Some viewers show none that are in an object of their own.
TEST(FilledFields, HoldTheirLooksAlsoWhereCallersTickThemAgain) {
  ThrowErrors const throws;
  TestDocument const document(Form("", "/V/On/AS/On/AP<</N 10 0 R>>"));
  // Sets the values that the box has already. This counts as a touch all the same, so the save
  // must treat the box as filled in, though nothing it shows has changed.
  for (Atom const key : {Names::AS, Names::V}) Qor::PutByAtom(document.Object(8), key, NewName({}, MakeAtom("On")));
  Folder const folder;
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
  QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
  // In the source the states are object 10. In the copy they must stand inside the box's AP,
  // unlike the case with thousands of shared states in the next test.
  EXPECT_FALSE(IsIndirect(GetEntry(GetEntry(GetItem(GetEntry(form, Names::Fields), 2), Names::AP), Names::N)));
}

// Each would have thousands of its own, so that a small file grew by megabytes.
TEST(FilledFields, LeaveThousandsOfSharedLooksWhereTheyAre) {
  ThrowErrors const throws;
  std::string states;
  // A thousand states that all lead to one look, in a dictionary that is object 5. Writing it into
  // each widget that uses it would repeat a thousand entries each time.
  for (int i = 0; i < 1000; i++) states += "/" + std::to_string(i) + " 6 0 R";
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
               "<</Subtype/Widget/Rect[0 0 99 50]/FT/Btn/T(a)/AP<</N 5 0 R>>>>", "<<" + states + ">>", kDrawn}));
  PutEntry(document.Object(4), Names::V, NewName({}, MakeAtom("999")));
  Folder const folder;
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
  EXPECT_EQ("drawn", WordsOf(Document::Of(copy)));
  QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
  // The opposite of what small dictionaries get: the states remain an object of their own. The
  // words are compared as well, since the state 999 still has to be found through that reference.
  EXPECT_TRUE(IsIndirect(GetEntry(GetEntry(GetItem(GetEntry(form, Names::Fields), 0), Names::AP), Names::N)));
}

// Each level would double the work.
TEST(FilledFields, MayLieInThemselvesMoreThanOnce) {
  ThrowErrors const throws;
  // The field is its own parent and lists itself twice among its children. A walk that did not
  // remember where it has been would not end, or would double its steps with each level. The test
  // passes if the save comes back and the new value is seen once.
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[4 0 R]>>>>",
       "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
       "<</Subtype/Widget/Rect[0 0 99 50]/FT/Tx/T(a)/V(old)/Parent 4 0 R/Kids[4 0 R 4 0 R]/AP<</N 5 0 R>>>>", kDrawn}));
  PutEntry(document.Object(4), Names::V, NewString({}, "new"));
  Folder const folder;
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  EXPECT_EQ("new", WordsOf(Document::Of(TestDocument(OpenOnDisk(folder / "copy.pdf")))));
}

// A signature may allow no other change than that value.
TEST(FilledFields, LeaveOtherButtonsOfSignedFormsAsTheyAre) {
  ThrowErrors const throws;
  std::string const widget = "<</Subtype/Widget/Rect[0 0 99 50]";
  // The button's states are in object 7, and the form asks for looks, which in an unsigned form
  // would be reason enough to move them into the button. The third field has a signature with a
  // byte range and is not on the page. Only the text field is filled in.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/Fields[4 0 R 5 0 R 6 0 R]>>>>",
               "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R]>>",
               widget + "/FT/Tx/T(a)>>", widget + "/FT/Btn/T(b)/V/On/AS/On/AP<</N 7 0 R>>>>",
               "<</FT/Sig/T(c)/V<</Type/Sig/ByteRange[0 1 2 3]>>>>", "<</On 8 0 R>>", kDrawn}));
  PutEntry(document.Object(4), Names::V, NewString({}, "new"));
  Folder const folder;
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
  QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
  // The button is the second field, hence index 1. Its states must still be a reference, so the
  // save has left this button alone although another field of the form was filled in.
  EXPECT_TRUE(IsIndirect(GetEntry(GetEntry(GetItem(GetEntry(form, Names::Fields), 1), Names::AP), Names::N)));
}

// It says which field is on which page, for viewers that know it.
TEST(FilledFields, KeepTheirLooksWhereACallerAsksForNewOnes) {
  ThrowErrors const throws;
  std::string const file = Form("", "/Ff 65536/MK<</CA(Send)>>");
  std::string blank = file;  // as programs leave them that write values alone
  // Replaces the five letters of the look by five spaces, so neither the stream's Length nor the
  // place of the objects after it changes. The first "drawn" in the file is the one in the look,
  // as the field values are other words.
  blank.replace(blank.find("drawn"), 5, "     ");
  // All cases set the same entry, and what differs is what the file had said. Looks that show
  // something are kept, so the untouched texts stay "drawn"; looks that show nothing give way to
  // the value "both". Where the file itself had asked for looks before, the values are shown as
  // well, and false counts like no request.
  std::pair<std::string, char const*> const cases[] = {
      {file, "filled drawn drawn Send"},
      {blank, "filled both both Send"},
      {Form("/NeedAppearances true"), "filled both both drawn"},
      {Form("/NeedAppearances false"), "filled drawn drawn drawn"},
      {Form("", "/V/On/AS/On/MK<<>>"), "filled drawn drawn ✔"},
  };
  for (auto const& [source, words] : cases) {
    TestDocument const document(source);
    QorObj const form = GetEntry(Document::Of(document).Store().Catalog(), Names::AcroForm);
    // Set by the caller after opening, and thus to be told apart from a request that came with the
    // file. The new value for the first field comes after it, so both have to be taken into
    // account in one save.
    PutEntry(form, Names::NeedAppearances, NewBoolean({}, true));
    RemoveEntry(form, Names::DR);
    PutEntry(document.Object(4), Names::V, NewString({}, "filled"));
    EXPECT_EQ(words, WordsOf(Document::Of(document)));
    Folder const folder;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    EXPECT_EQ(words, WordsOf(Document::Of(copy)));
    QorObj const saved = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
    // The request is met by the save itself, so it must not remain in the copy, not even in the
    // case where the file had brought it along.
    EXPECT_FALSE(HasEntry(saved, Names::NeedAppearances));
    QorObj const box = GetItem(GetEntry(saved, Names::Fields), 2);
    // A check box with a value must have a look in the copy, also where it came without one, as in
    // the last case. The Send button has neither a value nor a look and must not get one, because
    // nobody has filled it in.
    EXPECT_EQ(HasEntry(box, Names::AP), HasEntry(box, Names::V));
  }
}

// Pages that are inserted into a document are unknown to its XFA form, so that is dropped with
// them; without an insertion it must be kept. Comparing with !isInserted checks both, so that the
// form is not simply removed in each save.
TEST(FilledFields, KeepNoXfaFormThatDoesNotKnowAllPages) {
  ThrowErrors const throws;
  // The setting is not tied to a document, so it is turned off again at the end for the tests that
  // follow.
  KXExtras::SetAcceptXFA(1);
  Folder const folder;
  TestDocument const other(Form(""));
  for (bool const isInserted : {false, true}) {
    TestDocument const document(Form("/XFA(old)"));
    if (isInserted)
      RARuziv::InsertPages(document, -1, other, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    std::string const path = folder / "copy.pdf";
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, path));
    TestDocument const copy(OpenOnDisk(path));
    QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
    EXPECT_EQ(!isInserted, HasEntry(form, Names::XFA));
  }
  KXExtras::SetAcceptXFA(0);
}

// Changes the style entry MK of a button and checks whether its look is made anew or kept. It is
// kept where a new one would lose something that stands in the look alone, such as an icon, a
// caption that MK does not name, or an image.
TEST(FilledFields, ShowTheNewColorsAndCaptionOfAButton) {
  ThrowErrors const throws;
  // The caption decides for push buttons: a new CA gives a new look, but a new background without
  // any CA keeps the old one, since its text could not be repeated. The last case gives the same
  // style in another spelling, .50 for 0.5 and the caption in UTF-16, and this must not count as a
  // change.
  struct {
    std::string button;
    char const *style, *words;
  } const cases[] = {
      {"/V/On/AS/On/AP<</N<</On 5 0 R>>>>", "<</BG[1 0 0]>>", "✔"},
      {"/Ff 65536/AP<</N 5 0 R>>", "<</CA(Send)>>", "Send"},
      {"/Ff 65536/MK<</CA(drawn)>>/AP<</N 5 0 R>>", "<</CA(Send)>>", "Send"},
      {"/Ff 65536/AP<</N 5 0 R>>", "<</CA(Send)/I<<>>>>", "drawn"},  // an icon
      {"/Ff 65536/AP<</N 5 0 R>>", "<</BG[1 0 0]>>", "drawn"},       // which has the only caption
      {"/Ff 65536/MK<</BG[1.0 .50 0]/CA(OK)>>/AP<</N 5 0 R>>", "<</BG[1 0.5 0]/CA<FEFF004F004B>>>", "drawn"},
  };
  for (auto const& test : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 90 90]/FT/Btn/T(a)" + test.button + ">>", kDrawn}));
    // Here Q and DA are set on the button with states, and the copy must still show the old look:
    // alignment and font of a text say nothing about a sign, so they are no reason to make it
    // anew.
    if (HasStates(document.Object(4))) {  // which callers align with all fields, in one font
      PutEntry(document.Object(4), Names::Q, NewInteger({}, 1));
      PutEntry(document.Object(4), Names::DA, NewString({}, "/Helv 7 Tf 0 g"));
    }
    EXPECT_EQ("drawn", WordsInCopy(document));
    // The same page is also brought into a second document, so that the change below is checked
    // for a button that was read from the file and for its copy. Both get a style object of their
    // own from the text.
    TestDocument const merged(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"}));
    RARuziv::InsertPages(merged, -1, document, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    QorObj const copy = GetItem(GetEntry(Document::Of(merged).Part<Pages>().At(0), Names::Annots), 0);
    for (QorObj const button : {document.Object(4), copy}) PutEntry(button, Names::MK, NewFromText(test.style));
    EXPECT_EQ(test.words, WordsOf(Document::Of(document)));
    EXPECT_EQ(test.words, WordsInCopy(document));
    EXPECT_EQ(test.words, WordsOf(Document::Of(merged)));
  }
  // The button has no MK, so nothing but its looks knows of any frame. A new color in DA must
  // therefore leave them as they are.
  TestDocument const framed(  // in the looks alone
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
               "<</Subtype/Widget/Rect[0 0 90 90]/FT/Btn/T(a)/AS/Off/AP<</N<</On 5 0 R/Off 5 0 R>>>>>>", kDrawn}));
  PutEntry(framed.Object(4), Names::DA, NewString({}, "/Helv 7 Tf 0 0 1 rg"));
  EXPECT_EQ("drawn", WordsInCopy(framed));
  for (std::string const field : {"/FT/Btn/Ff 65536/MK<</CA(none)>>", "/FT/Tx"}) {
    // The look contains an inline image that no entry of the field mentions, so a new DA must not
    // lead to a new look. Length 71 counts the content up to the four spaces after ET and has to
    // be adjusted with it.
    TestDocument const photo(  // some programs put it into a button that names no icon, or into an empty field
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 90 90]/T(a)" + field + "/AP<</N 5 0 R>>>>",
                 "<</Subtype/Form/BBox[0 0 90 90]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>>>"
                 "/Length 71>>stream\n"
                 "BI /W 1 /H 1 /CS /G /BPC 8 ID x EI BT /F 10 Tf 9 9 Td (drawn) Tj ET    \nendstream"}));
    PutEntry(photo.Object(4), Names::DA, NewString({}, "/Helv 7 Tf 0 0 1 rg"));
    EXPECT_EQ("drawn", WordsInCopy(photo)) << field;
    // The button ends here. For the text field a new value outweighs the image: the look is then
    // made anew, since it would otherwise show something else than the field contains.
    if (field != "/FT/Tx") continue;
    PutEntry(photo.Object(4), Names::V, NewString({}, "new"));
    EXPECT_EQ("new", WordsInCopy(photo));
  }
  TestDocument const document(  // the caption is in an object of its own
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
               "<</Subtype/Widget/Rect[0 0 90 90]/FT/Btn/T(a)/Ff 65536/MK 6 0 R/AP<</N 5 0 R>>>>", kDrawn,
               "<</CA(drawn)>>"}));
  // The change happens in object 6 and not in the widget, which merely refers to it. It must still
  // be noticed for the widget, both when its page is read and when a copy is saved.
  PutEntry(document.Object(6), Names::CA, NewString({}, "Send"));
  EXPECT_EQ("Send", WordsOf(Document::Of(document)));
  EXPECT_EQ("Send", WordsInCopy(document));
}

// Viewers would stretch its letters.
TEST(FilledFields, GetANewLookWhenTheyGetAnotherShape) {
  ThrowErrors const throws;
  Folder const folder;
  // The old look is 100 by 50. At 300 by 50 the width grows threefold and the height not at all,
  // so a new look of width 300 is due. Moving it, or doubling both sides to 200 by 100, distorts
  // nothing and keeps the old one. It is also kept where its text is not the value, as for a
  // formatted price, or where it draws more than text.
  struct {
    char const* value;
    Box place;
    double width;  // of the look
    std::string more = "";
  } const kCases[] = {{"drawn", {0, 0, 300, 50}, 300},
                      {"drawn", {20, 10, 120, 60}, 100},
                      {"drawn", {0, 0, 200, 100}, 100},
                      {"as a price", {0, 0, 300, 50}, 100},
                      {"drawn", {0, 0, 300, 50}, 100, "80 0 20 20 re f"}};  // a sign that a new one would not have
  for (auto const& [value, place, width, more] : kCases) {
    SCOPED_TRACE(width);
    TestDocument const document(MakePdf(
        {"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
         "<</Subtype/Widget/Rect[0 0 100 50]/FT/Tx/T(a)/V(" + std::string(value) + ")/AP<</N 5 0 R>>>>",
         Stream(
             more + " BT /F 10 Tf 9 9 Td (drawn) Tj ET",
             "/Subtype/Form/BBox[0 0 100 50]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>>>")}));
    // Inserts the page into its own document, so the field exists twice: once as it was read and
    // once as a copy made in memory. Both get the new place below and have to come out alike.
    RARuziv::InsertPages(document, 0, document, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    auto const fieldOn = [](CoreDoc doc, int32_t page) {
      return GetItem(GetEntry(Document::Of(doc).Part<Pages>().At(page), Names::Annots), 0);
    };
    for (int32_t const page : {0, 1}) PutEntry(fieldOn(document, page), Names::Rect, NewBox({}, place));
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    for (int32_t const page : {0, 1}) {
      QorObj const look = GetEntry(GetEntry(fieldOn(copy, page), Names::AP), Names::N);
      // Tells by the width of its box whether the look is new. If there is none or it cannot be
      // read, the default box stands in, whose width does not match that of any case.
      EXPECT_EQ(width, ReadBox(GetEntry(look, Names::BBox)).value_or(Box()).Width()) << page;
    }
    EXPECT_EQ("drawn", WordsOf(Document::Of(copy)));
  }
}

// As programs make forms: viewers show no button without a look, and cannot switch it on.
TEST(FilledFields, ThatCallersMakeHaveLooks) {
  ThrowErrors const throws;
  // A check box without a state gets Off and Yes. Buttons in the group are named by their place in
  // it, so the first gets 0 and the third 2, while the second keeps the name b that the caller
  // gave it. Beside a state that is switched on, Off is expected where a border is to be drawn, as
  // for On, and not for b, which has none.
  struct {
    std::string entries, states;  // of its looks; the first is its own
  } const cases[] = {
      {"/FT/Tx/MK<</BC[0]>>", "form"},
      {"/FT/Btn/Ff 65536/MK<</CA(Send)>>", "form"},
      {"/FT/Btn", "Off Yes"},
      {"/FT/Btn/AS/On/MK<</BC[0]>>", "On Off"},
      {"/FT/Sig/MK<</BC[0]>>", ""},
      {"", "Off 0"},
      {"/AS/b", "b"},
      {"", "Off 2"},
  };
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R>>", "<</FT/Btn/Ff 32768/T(group)/Kids[]>>"}));
  CorePage const page = RARuziv::AcquirePage(document, 0);
  // Coordinates of 16.16 fixed point: 20 << 16 is a field of 20 points on each side.
  FixedRect const place = {0, 0, 20 << 16, 20 << 16};
  for (auto const& test : cases) {
    QorObj const field = RARuziv::AddNewAnnotation(page, AnnotationPosition::Last, Names::Widget, &place);
    // Parses the entries of the case and sets them one by one on the new field, as a caller would
    // after creating an annotation, and not in one finished dictionary.
    EnumerateEntries(NewFromText("<<" + test.entries + ">>"), [&](QorObj key, QorObj value) {
      PutEntry(field, GetName(key), value);
      return true;
    });
    // Fields with a type of their own stay as they are, and are not entered in the form's list of
    // fields. The others take their type from the group and are added at the end of its children,
    // so their order here decides the names 0, b and 2.
    if (HasEntry(field, Names::FT)) continue;
    PutEntry(field, Names::Parent, document.Object(4));
    QorObj const group = GetEntry(document.Object(4), Names::Kids);
    InsertItem(group, CountItems(group), field);
  }
  RARuziv::ReleasePage(page);
  Folder const folder;
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
  QorObj const fields = GetEntry(Document::Of(copy).Part<Pages>().At(0), Names::Annots);
  // Collects the object numbers of the fonts that the signs use. Being a set, it ends with one
  // entry if all of them refer to the same font object. The states On and b are not among those
  // that are searched, so their looks do not count here.
  std::set<int32_t> fonts;
  for (int32_t i = 0; i < CountItems(fields); i++) {
    QorObj const field = GetItem(fields, i), looks = GetEntry(GetEntry(field, Names::AP), Names::N);
    Atom const own = GetName(GetEntry(field, Names::AS));
    // A single look is reported as "form". Otherwise the field's own state comes first and then
    // those of the four listed names that it also has. A signature has neither a look nor a state,
    // which gives the empty text its case expects.
    std::string states = TypeOf(looks) == ObjectType::Stream ? "form" : std::string(AtomText(own));
    for (Atom const state : {Names::Off, MakeAtom("Yes"), MakeAtom("0"), MakeAtom("2")}) {
      if (state != own && HasEntry(looks, state)) states += " " + std::string(AtomText(state));
      EnumerateEntries(GetEntry(GetEntry(GetEntry(looks, state), Names::Resources), Names::Font),
                       [&fonts](QorObj, QorObj font) { return fonts.insert(GetNumber(font)), true; });
    }
    // The annotations were added at the end one after the other, so number i belongs to case i.
    EXPECT_EQ(cases[i].states, states) << i;
  }
  EXPECT_EQ(1, fonts.size()) << "for all signs";
}

TEST(FilledFields, AreSavedWithTheLookOfTheirNewValue) {
  // Goes through a series of changes to one document, each step building on the one before. After
  // each step the open document and a saved copy must show the same words, and the document must
  // keep the looks it had.
  ThrowErrors const throws;
  TestDocument const document(Form(""));
  Document& opened = Document::Of(document);
  ObjectStore& store = opened.Store();
  QorObj const alone = store.FindByNumber(4), both = store.FindByNumber(5), look = GetEntry(alone, Names::AP);
  EXPECT_EQ("drawn drawn drawn drawn", WordsOf(opened));
  // What a save might leave behind in the document: the form's request for looks and the AP
  // entries of the three text widgets. Absent entries are included as empty handles, so one that
  // appears is noticed, too.
  auto const looks = [&store] {
    std::vector<QorObj> all = {GetEntry(GetEntry(store.Catalog(), Names::AcroForm), Names::NeedAppearances)};
    for (int32_t const number : {4, 6, 7}) all.push_back(GetEntry(store.FindByNumber(number), Names::AP));
    return all;
  };
  // Reads the words before and after the save, because the copy's looks are made from the same
  // document and must be gone from it afterwards. The entries are fetched before the first
  // reading, so that this has to leave them alone as well.
  auto const expect = [&](std::string const& words) {
    std::vector<QorObj> const before = looks();
    EXPECT_EQ(words, WordsOf(opened));
    EXPECT_EQ(words, WordsInCopy(document));
    EXPECT_EQ(before, looks()) << "a copy leaves no trace";
    EXPECT_EQ(words, WordsOf(opened));
  };
  // A description does not change what is seen, so the look must remain the very same object. The
  // flag below belongs to this group, too.
  PutEntry(alone, MakeAtom("TU"), NewString({}, "what it is for"));
  expect("drawn drawn drawn drawn");
  EXPECT_EQ(look, GetEntry(alone, Names::AP));
  PutEntry(store.FindByNumber(7), Names::Ff, NewInteger({}, 1));  // which nobody can change any more
  expect("drawn drawn drawn drawn");
  // Each of these entries changes how the text is set, so the old look no longer fits and the
  // value "both" is drawn. They are set on widget 7 alone, so its twin 6, which has the same field
  // and value, must keep "drawn".
  std::pair<Atom, char const*> const styles[] = {
      {Names::Q, "1"}, {Names::BS, "<</W 3>>"}, {Names::Border, "[0 0 3]"}, {Names::Opt, "[(a)]"}, {Names::Ff, "4096"}};
  for (auto const& [key, value] : styles) {  // it shall stand in the middle, for example
    PutEntry(store.FindByNumber(7), key, NewFromText(value));
    expect("drawn drawn both drawn");
    // Taking the entry away again brings back the old look, which the next round relies on: each
    // style is tried on its own.
    RemoveEntry(store.FindByNumber(7), key);
  }
  PutEntry(both, Names::V, NewString({}, "new"));
  expect("drawn new new drawn");
  // A number is no proper value for a text field, but is shown by its digits instead of being
  // ignored.
  PutEntry(both, Names::V, NewInteger({}, 42));
  expect("drawn 42 42 drawn");
  PutEntry(both, Names::V, NewString({}, "newer"));
  PutEntry(alone, Names::V, NewString({}, "filled"));
  expect("filled newer newer drawn");
  // An empty handle as value empties the field, so both of its widgets show nothing and their
  // words go.
  PutEntry(both, Names::V, {});
  expect("filled drawn");
  // A caller's own look counts.
  QorObj const own = Copy(store.FindByNumber(9), store.Handle(), Indirect::Yes);
  PutEntry(GetEntry(alone, Names::AP), Names::N, own);
  expect("drawn drawn");
  // The form may come back later.
  PutEntry(both, Names::V, NewString({}, "late"));
  // Without the form nothing lists these fields any more, but the widgets are still on the page
  // and refer to their parent, so the new value must be shown all the same.
  RemoveEntry(store.Catalog(), Names::AcroForm);
  expect("drawn late late drawn");
  // Some files have none.
  std::string file = Form("");
  // Renames the key to another one of eight letters, so the file has no form while the offsets of
  // its objects still hold.
  file.replace(file.find("AcroForm"), 8, "Formless");
  TestDocument const formless(file);
  PutEntry(formless.Object(4), Names::V, NewString({}, "filled"));
  EXPECT_EQ("filled drawn drawn drawn", WordsInCopy(formless));
}

// Of two radio buttons and a check box, of which callers set the value, the state by which viewers go, or both.
TEST(FilledFields, HaveTheStateOfTheirNewValue) {
  ThrowErrors const throws;
  // The first three are also the places of the buttons on the page and are used as indexes below.
  // Group is the radio buttons' parent, which is not on the page and is reached through the first
  // button.
  enum Which { First, Second, Box, Group };
  // Each case is a list of changes in order, then the states of the three buttons and the values
  // of the group and the box. A name without decoration is set as a PDF name, one in parentheses
  // as a string, and an empty one removes the entry. The box knows Yes and Off, so On is taken as
  // Yes: V On and AS On give the state Yes and the value Yes.
  struct {
    std::vector<std::tuple<Which, Atom, char const*>> set;
    char const* states;
    char const* values;
  } const cases[] = {
      {{}, "a Off Off", "a "},
      {{{Group, Names::V, "b"}}, "Off b Off", "b "},
      {{{Group, Names::V, "b"}, {Second, Names::AS, "b"}}, "Off b Off", "b "},
      {{{Group, Names::V, ""}, {Box, Names::V, "Yes"}}, "Off Off Yes", " Yes"},
      {{{First, Names::AS, "Off"}}, "Off Off Off", "Off "},
      {{{Group, Names::V, "(b)"}, {Box, Names::V, "(Yes)"}}, "Off b Yes", "b Yes"},
      {{{Group, Names::V, "b"}, {Group, Names::V, "a"}}, "a Off Off", "a "},
      {{{Second, Names::AS, "b"}, {Box, Names::AS, "Yes"}}, "Off b Yes", "b Yes"},
      {{{Box, Names::V, "On"}, {Box, Names::AS, "On"}}, "a Off Yes", "a Yes"},
      // What came last counts.
      {{{Box, Names::AS, "Yes"}, {Box, Names::V, "Yes"}, {Box, Names::V, "Off"}}, "a Off Off", "a Off"},
      {{{Box, Names::V, "Yes"}, {Box, Names::AS, "Yes"}, {Box, Names::V, ""}}, "a Off Off", "a "},
      {{{Box, Names::V, "Off"}, {Box, Names::AS, "Yes"}}, "a Off Yes", "a Yes"},
      {{{Box, Names::V, "Yes"}, {Box, Names::AS, "Off"}}, "a Off Off", "a Off"},
      {{{Second, Names::AS, "b"}, {Group, Names::V, "b"}, {Group, Names::V, "a"}}, "a Off Off", "a "},
  };
  // At first the group has the value a with its first button on, and the box is off. The buttons'
  // looks name the states a, b and Yes, and they leave Off without a look.
  std::string const file = MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 7 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R 7 0 R]>>", "<</FT/Btn/Ff 32768/T(group)/V/a/Kids[5 0 R 6 0 R]>>",
       "<</Subtype/Widget/Rect[0 0 9 9]/Parent 4 0 R/AS/a/AP<</N<</a 8 0 R>>>>>>",
       "<</Subtype/Widget/Rect[0 20 9 29]/Parent 4 0 R/AS/Off/AP<</N<</b 8 0 R>>>>>>",
       "<</Subtype/Widget/Rect[0 40 9 49]/FT/Btn/T(box)/AS/Off/AP<</N<</Yes 8 0 R>>>>>>", kDrawn});
  for (auto const& test : cases) {
    // Each case runs in six ways: the lowest bit of the counter chooses the document itself or a
    // copy of its page, and the rest when the states are read in between. For example, 3 is the
    // copy with readings between the changes, but none after the last. Reading may adjust states,
    // and that must not alter the outcome.
    enum Seen { Never, Between, Always };  // by callers, their changes
    for (int how = 0; how < 6; how++) {
      bool const isCopied = how & 1;
      auto const seen = static_cast<Seen>(how / 2);
      TestDocument const source(file),
          other(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"}));
      CoreDoc const document = isCopied ? other : source;
      if (isCopied) {
        RARuziv::InsertPages(other, -1, source, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
      }
      auto const buttons = [](CoreDoc doc) { return GetEntry(Document::Of(doc).Part<Pages>().At(0), Names::Annots); };
      for (auto const& [which, key, name] : test.set) {
        // Goes by the place on the page and by Parent instead of object numbers, because those
        // differ in the copied page.
        QorObj const button = GetItem(buttons(document), which == Group ? First : which);
        QorObj const holder = which == Group ? GetEntry(button, Names::Parent) : button;
        QorObj const value = *name == '(' ? NewFromText(name) : NewName({}, MakeAtom(name));
        *name ? Qor::PutByAtom(holder, key, value) : Qor::RemoveByName(holder, NewName({}, key));
        // The binding refers to the element of the list itself, so comparing addresses finds the
        // last change. For Between, nothing is read after that one, and the save has to bring the
        // states up to date without help.
        if (seen == Never || (seen == Between && &name == &std::get<2>(test.set.back()))) continue;
        CorePage const page = RARuziv::AcquirePage(document, 0);
        for (int i = 0; i < 3; i++) {
          QorObj const button = RARuziv::GetAnnotation(page, i);
          // Once a page was acquired, the entry in each button must agree with the state that is
          // worked out for it, since callers may read the entry directly.
          EXPECT_EQ(StateOf(button), GetName(GetEntry(button, Names::AS)));
        }
        RARuziv::ReleasePage(page);
      }
      Folder const folder;
      Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
      TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
      std::string shown, saved;
      for (int32_t i = 0; i < 3; i++) {
        // The state is worked out from the open document here and read from the entry in the saved
        // file below. Both must match the same expectation, so the save writes just what the open
        // document reports.
        shown += std::string(i ? " " : "") + std::string(AtomText(StateOf(GetItem(buttons(document), i))));
        saved +=
            std::string(i ? " " : "") + std::string(AtomText(GetName(GetEntry(GetItem(buttons(copy), i), Names::AS))));
      }
      EXPECT_EQ(test.states, shown) << how;
      EXPECT_EQ(test.states, saved) << how;
      // Looks the value up through the parents, since that of the radio buttons stands in their
      // group. Button 0 speaks for the group and 2 for the box, and an absent value gives an empty
      // text.
      auto const valueOf = [&](int32_t i) {
        return std::string(AtomText(GetName(InheritedEntry(GetItem(buttons(copy), i), Names::V))));
      };
      EXPECT_EQ(test.values, valueOf(0) + ' ' + valueOf(2)) << how;
    }
  }
}

TEST(FilledFields, HaveTheStateOfAValueThatNoButtonShowed) {
  ThrowErrors const throws;
  std::string const button = "<</Subtype/Widget/Rect[0 0 99 50]/Parent 4 0 R/AS/Off/AP<</N<</";
  // The file contradicts itself: the group has the value b and the box On, but all buttons are
  // off. As long as nobody sets a value, the states of the file hold and nothing is shown. Setting
  // the flags to what they were is not such a choice either.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 8 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R 8 0 R]>>",
               "<</FT/Btn/Ff 32768/T(a)/V/b/Kids[5 0 R 6 0 R]>>", button + "a 7 0 R>>>>>>", button + "b 7 0 R>>>>>>",
               kDrawn, "<</Subtype/Widget/Rect[0 90 99 140]/F 4/FT/Btn/T(c)/V/On/AS/Off/AP<</N<</On 7 0 R>>>>>>"}));
  EXPECT_EQ("", WordsInCopy(document));
  PutEntry(document.Object(8), Names::F, NewInteger({}, 4));  // as it was, and no choice
  EXPECT_EQ("", WordsInCopy(document));
  // Sets the value that the file already had. That alone makes it count, so the second button goes
  // on, while the box stays off until its own value is set in the same way.
  Qor::PutByAtom(document.Object(4), Names::V, NewName({}, MakeAtom("b")));
  EXPECT_EQ("drawn", WordsInCopy(document));
  Qor::PutByAtom(document.Object(8), Names::V, NewName({}, MakeAtom("On")));
  EXPECT_EQ("drawn drawn", WordsInCopy(document));
}

TEST(FilledFields, HaveTheValueOfTheChoiceThatCallersNameAsItIsShown) {
  ThrowErrors const throws;
  // Each choice is a pair of a stored value and a shown text. "Bavaria" is stored as BY. HE is a
  // stored value and also the shown text of X, and the stored value wins, so it stays HE and shows
  // Hesse. A text that is no choice is kept as given, and spaces at its end do not matter.
  struct {
    char const *given, *value, *shown;
  } const cases[] = {{"Bavaria", "BY", "Bavaria"},
                     {"BY", "BY", "Bavaria"},
                     {"HE", "HE", "Hesse"},
                     {"other", "other", "other"},
                     {"BY  ", "BY", "Bavaria"}};
  // Also closes the widget's dictionary, so it has to come last in the strings below.
  std::string const options = "/Opt[[(BY)(Bavaria)][(HE)(Hesse)][(X)(HE)]]>>";
  for (auto const& test : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R]>>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 90 20]/FT/Ch/Ff 131072/T(a)" + options,
                 "<</Subtype/Widget/Rect[0 0 0 0]/FT/Ch/Ff 2097152/T(b)" + options}));
    PutEntry(document.Object(4), Names::V, NewString({}, test.given));
    // The second field takes several choices at once, so it gets an array, and each item is to be
    // translated like a single value. X comes first so that the given value is looked for beyond
    // the first item. The field has no size and adds no words to those that are compared.
    QorObj const several = NewArray({});
    PutItem(several, 0, NewString({}, "X"));
    PutItem(several, 1, NewString({}, test.given));
    PutEntry(document.Object(5), Names::V, several);
    EXPECT_EQ(test.shown, WordsInCopy(document));
    Folder const folder;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    QorObj const fields = GetEntry(Document::Of(copy).Part<Pages>().At(0), Names::Annots);
    EXPECT_EQ(test.value, GetString(GetEntry(GetItem(fields, 0), Names::V)));
    EXPECT_EQ(test.value, GetString(GetItem(GetEntry(GetItem(fields, 1), Names::V), 1)));
  }
}

TEST(FilledFields, HaveTheStateOfTheButtonThatCallersNameInTheirWay) {
  ThrowErrors const throws;
  // How a given value finds its button. As a string, (1) is looked up among the choices (1)(2), is
  // the first of them and gives state 0; as a name, /1 is a state itself and gives the second
  // button. Upper and lower case and spaces around a text do not matter, and yes, true or an X
  // switch a single box on. What fits no button, or several different ones, is stored as given and
  // leaves them off.
  struct {
    char const *group, *buttons[2], *given, *value, *states;
  } const cases[] = {
      {"/Ff 32768/Opt[(Male)(Female)]", {"0", "1"}, "(Female)", "1", "Off 1"},
      {"/Ff 32768/Opt[(Male)(Female)]", {"0", "1"}, "/Female", "1", "Off 1"},
      {"/Ff 32768/Opt[(1)(2)]", {"0", "1"}, "(1)", "0", "0 Off"},
      {"/Ff 32768/Opt[(1)(2)]", {"0", "1"}, "/1", "1", "Off 1"},
      {"/Ff 32768/Opt[(Male)(Female)]", {nullptr, nullptr}, "(Female)", "1", "Off 1"},
      {"/Ff 32768", {"M#E4nnlich", "b"}, "<FEFF004D00E4006E006E006C006900630068>", "M\xE4nnlich", "M\xE4nnlich Off"},
      {"/Ff 32768/Opt[(Male)(Female)]", {"0", "1"}, "/other", "other", "Off Off"},
      {"/Ff 32768/Opt[(yes)(no)]", {"0", "1"}, "(No)", "1", "Off 1"},
      {"/Ff 32768", {"Yes", "No"}, "(no)", "No", "Off No"},
      {"/Ff 32768", {"Yes", "No"}, "/Yes", "Yes", "Yes Off"},
      {"/Ff 32768", {"a", "A"}, "/b", "b", "Off Off"},
      {"", {"Yes", "No"}, "false", "No", "Off No"},
      {"/Ff 32768/Opt[(No)(Yes)]", {"0", "1"}, "(Y)", "1", "Off 1"},
      {"/Ff 32768", {"0", "1"}, "true", "true", "Off Off"},
      {"/Ff 32768/Opt[(Yes)(No)(No)]", {"1", "2"}, "(Yes)", "Yes", "Off Off"},  // the page of the first one has gone
      {"/Ff 32768/Opt[(a)(b)(c)]", {"1", "2"}, "(b)", "1", "1 Off"},
      {"/Ff 32768", {nullptr, nullptr}, "1", "1", "Off 1"},
      {"/Ff 32768", {nullptr, nullptr}, "0", "0", "0 Off"},
      {"/Ff 32768", {"1", nullptr}, "1", "1", "1 Off"},
      {"/Ff 32768", {"a"}, "true", "a", "a"},
      {"", {"1"}, "true", "1", "1"},
      {"", {"1"}, "false", "Off", "Off"},
      {"", {"1"}, "(Yes)", "1", "1"},
      {"", {"Yes"}, "1", "Yes", "Yes"},
      {"", {"Yes"}, "(TRUE)", "Yes", "Yes"},
      {"", {"Yes"}, "(X)", "Yes", "Yes"},
      {"", {"Ja"}, "(ja)", "Ja", "Ja"},
      {"", {"Ja"}, "(/Ja)", "Ja", "Ja"},
      {"", {"Ja"}, "(/Off)", "Off", "Off"},
      {"", {"Ja"}, "/#2FYes", "Ja", "Ja"},
      {"/Ff 32768/Opt[(1)(2)]", {"0", "1"}, "(/1)", "1", "Off 1"},
      {"", {"1"}, "(Yes  )", "1", "1"},
      {"", {"Yes"}, "(  )", "", "Off"},
      {"/Ff 32768/Opt[(Male)(Female)]", {"0", "1"}, "(  )", "", "Off Off"},
      {"/Ff 32768/Opt[(Male)(Female)]", {"0", "1"}, "( Female)", "1", "Off 1"},
      {"", {nullptr}, "0", "Off", "Off"},
      {"", {"No"}, "/No", "No", "No"},
      {"", {"1", "1"}, "/On", "1", "1 1"},
      {"", {"1", "2"}, "/On", "On", "Off Off"},
      {"", {nullptr}, "true", "Yes", "Yes"},
      {"/Ff 32768", {nullptr}, "/b", "b", "b"},
  };
  for (auto const& test : cases) {
    // A space in the expected states means two buttons below a group; without one the field is a
    // single box.
    bool const isGroup = std::string_view(test.states).find(' ') != std::string_view::npos;
    std::string const field = "/FT/Btn/T(a)" + std::string(test.group);
    // Builds a button that is off, with a look for its state or, for a null pointer, with none. In
    // a group it refers to object 4; otherwise it is the field itself and carries the type and
    // options.
    auto const button = [&](int i) {
      std::string const looks = test.buttons[i] ? "/AP<</N<</" + std::string(test.buttons[i]) + " 7 0 R>>>>" : "";
      return "<</Subtype/Widget/Rect[0 0 9 9]/AS/Off" + looks + (isGroup ? "/Parent 4 0 R>>" : field + ">>");
    };
    // Object 4 is the group or the single box, so the value below can be set there in either case.
    // Objects 5 and 6 are on the page only if there is a group.
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 std::string("<</Type/Page/Parent 2 0 R/Annots") + (isGroup ? "[5 0 R 6 0 R]>>" : "[4 0 R]>>"),
                 isGroup ? "<<" + field + "/Kids[5 0 R 6 0 R]>>" : button(0), button(0), button(1), kDrawn}));
    PutEntry(document.Object(4), Names::V, NewFromText(test.given));
    Folder const folder;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    QorObj const buttons = GetEntry(Document::Of(copy).Part<Pages>().At(0), Names::Annots);
    std::string states(AtomText(GetName(GetEntry(GetItem(buttons, 0), Names::AS))));
    if (isGroup) states += " " + std::string(AtomText(GetName(GetEntry(GetItem(buttons, 1), Names::AS))));
    EXPECT_EQ(test.states, states) << test.given;
    // The stored value has to be the state's name and not what the caller gave: "(Female)" becomes
    // 1, so that other readers find the button by its look. Where nothing fits, it stays as given,
    // like "other".
    EXPECT_EQ(test.value, AtomText(GetName(InheritedEntry(GetItem(buttons, 0), Names::V)))) << test.given;
    if (!isGroup) continue;
    // What goes first when a form is flattened leaves the others as they are.
    CorePage const page = RARuziv::AcquirePage(document, 0);
    // Removes the first button from the page while the second remains. Its state is the part after
    // the space, and neither that nor the value of the group may change, whether the button that
    // went was on or off.
    RARuziv::RemoveAnnotation(page, 0);
    EXPECT_EQ(states.substr(states.find(' ') + 1), AtomText(StateOf(document.Object(6)))) << test.given;
    RARuziv::ReleasePage(page);
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "rest.pdf"));
    TestDocument const rest(OpenOnDisk(folder / "rest.pdf"));
    QorObj const left = GetItem(GetEntry(Document::Of(rest).Part<Pages>().At(0), Names::Annots), 0);
    EXPECT_EQ(test.value, AtomText(GetName(InheritedEntry(left, Names::V)))) << test.given;
  }
}

TEST(FilledFields, StayOffBesideTheBoxOfTheirNameThatIsSwitchedOn) {
  ThrowErrors const throws;
  std::string const box = "<</Subtype/Widget/Parent 3 0 R/AS/Off/AP<</N<</Yes 6 0 R>>>>>>";
  // Two boxes of one field with the same state Yes, and no page. By the value alone both would be
  // on; the state that was set on the first one tells which of them is meant.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[3 0 R]>>>>", "<</Type/Pages/Kids[]/Count 0>>",
               "<</FT/Btn/T(a)/Kids[4 0 R 5 0 R]>>", box, box, kDrawn}));
  // The second round sets the state again after the value has been set, so the outcome is checked
  // for both orders.
  for (int i = 0; i < 2; i++) {  // whatever callers set first
    Qor::PutByAtom(document.Object(4), Names::AS, NewName({}, MakeAtom("Yes")));
    Qor::PutByAtom(document.Object(3), Names::V, NewName({}, MakeAtom("Yes")));
    EXPECT_EQ("Yes", AtomText(StateOf(document.Object(4))));
    EXPECT_EQ("Off", AtomText(StateOf(document.Object(5))));
  }
  // Those with names of their own are fields of their own.
  for (int const number : {4, 5}) PutEntry(document.Object(number), Names::T, NewString({}, std::to_string(number)));
  EXPECT_EQ("Yes", AtomText(StateOf(document.Object(5))));
}

// "0" means "Off" where no button has it.
TEST(FilledFields, HaveTheStateThatCallersGiveAsValueTooWhereNoFieldListsThem) {
  ThrowErrors const throws;
  // The widget names its parent, but the parent has no list of children. That "0" is the name of a
  // look can therefore be learned from the widget alone, on which the state is set first; the
  // value must not turn it off again afterwards.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[3 0 R]>>>>", "<</Type/Pages/Kids[]/Count 0>>",
               "<</FT/Btn/Ff 32768/T(a)>>", "<</Subtype/Widget/Parent 3 0 R/AS/Off/AP<</N<</0 5 0 R>>>>>>", kDrawn}));
  Qor::PutByAtom(document.Object(4), Names::AS, NewName({}, MakeAtom("0")));
  Qor::PutByAtom(document.Object(3), Names::V, NewName({}, MakeAtom("0")));
  EXPECT_EQ("0", AtomText(StateOf(document.Object(4))));
}

// Some programs write the answer into the box alone, and call the field above it a widget, too.
TEST(FilledFields, AreEmptyAgainWhereOtherProgramsFilledInTheirWidgets) {
  ThrowErrors const throws;
  // Either the value of the upper field is set to Off, which it already is, or the state of the
  // box. In both cases the box's own value Yes, which hides the one above it, must not keep it on.
  std::pair<int, Atom> const cases[] = {{3, Names::V}, {4, Names::AS}};
  for (auto const& [which, key] : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[3 0 R]>>>>", "<</Type/Pages/Kids[]/Count 0>>",
                 "<</Subtype/Widget/FT/Btn/T(a)/V/Off/Kids[4 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 9 9]/Parent 3 0 R/V/Yes/AS/Yes/AP<</N<</Yes 5 0 R>>>>>>", kDrawn}));
    Qor::PutByAtom(document.Object(which), key, NewName({}, Names::Off));
    Folder const folder;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
    QorObj const field = GetItem(GetEntry(form, Names::Fields), 0), box = GetItem(GetEntry(field, Names::Kids), 0);
    EXPECT_EQ("Off", AtomText(GetName(GetEntry(box, Names::AS)))) << which;
    EXPECT_EQ("Off", AtomText(GetName(ValueOf(box)))) << which;
    // The upper field calls itself a widget but has a child that is the real box. It must not be
    // given a state, since that belongs to the box.
    EXPECT_FALSE(HasEntry(field, Names::AS)) << which;
  }
}

// Many forms have each box below a field of its own, which gets the value then.
TEST(FilledFields, AreTickedWhereCallersGiveTheirWidgetTheValue) {
  ThrowErrors const throws;
  // The old value of the field and the state of the box that goes with it. In the last case the
  // box is on already, so setting Yes must not switch it off or leave the field without its value.
  std::pair<std::string, std::string> const cases[] = {{"", "Off"}, {"/V/Off", "Off"}, {"/V/Yes", "Yes"}};
  for (auto const& [old, state] : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[3 0 R]>>>>", "<</Type/Pages/Kids[]/Count 0>>",
                 "<</FT/Btn/T(a)/Kids[4 0 R]" + old + ">>",
                 "<</Subtype/Widget/Rect[0 0 9 9]/Parent 3 0 R/AS/" + state + "/AP<</N<</Yes 5 0 R>>>>>>", kDrawn}));
    // Given to the widget and not to its field. In the copy both the box's state and the field's
    // value must say Yes, so that the two do not contradict each other.
    Qor::PutByAtom(document.Object(4), Names::V, NewName({}, MakeAtom("Yes")));
    Folder const folder;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
    QorObj const field = GetItem(GetEntry(form, Names::Fields), 0), box = GetItem(GetEntry(field, Names::Kids), 0);
    EXPECT_EQ("Yes", AtomText(GetName(GetEntry(box, Names::AS)))) << old;
    EXPECT_EQ("Yes", AtomText(GetName(GetEntry(field, Names::V)))) << old;
  }
}

TEST(FilledFields, GoOnInAllPlacesWhenTheyWereOffForAWhile) {
  ThrowErrors const throws;
  std::string const box = "<</Subtype/Widget/Parent 3 0 R/AS/Yes/AP<</N<</Yes 6 0 R>>>>>>";
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[3 0 R]>>>>", "<</Type/Pages/Kids[]/Count 0>>",
               "<</FT/Btn/T(a)/V/Yes/Kids[4 0 R 5 0 R]>>", box, box, kDrawn}));
  // First off, then on again. Both boxes were on in the file, and both must come back, although
  // one state without the value would mean just that one box, as in the test with two boxes of the
  // same name above.
  for (char const* const value : {"Off", "Yes"}) {
    PutEntry(document.Object(3), Names::V, NewName({}, MakeAtom(value)));
    // Only box 4 is brought up to date here. The state of box 5 has to follow as well, without
    // having been asked for in between.
    FollowValue(document.Object(4));  // the only one that callers look at
    for (int const number : {4, 5}) EXPECT_EQ(value, AtomText(StateOf(document.Object(number)))) << number;
  }
}

// After something that changes the whole document has given them looks.
TEST(FilledFields, ShowTheOldValueWhenCallersSetItBack) {
  ThrowErrors const throws;
  // Two ways by which the made looks get into the document for good: keeping the additions, or
  // renewing the looks directly. After either the first value is set again, and the old look with
  // "drawn" must not come back for it; the field shows "alone".
  for (bool const isKept : {false, true}) {
    TestDocument const document(Form(""));
    Document& opened = Document::Of(document);
    PutEntry(document.Object(4), Names::V, NewString({}, "filled"));
    if (isKept) {
      Additions(opened).Keep();
    } else {
      opened.Part<FilledFields>().RenewLooks();
    }
    PutEntry(document.Object(4), Names::V, NewString({}, "alone"));
    EXPECT_EQ("alone drawn drawn drawn", WordsOf(opened));
    EXPECT_EQ("alone drawn drawn drawn", WordsInCopy(document));
  }
}

TEST(FilledFields, AreEmptyInEachCopyWhenCallersEmptyThemAgain) {
  ThrowErrors const throws;
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[4 0 R]>>",
               "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/T(a)>>"}));
  PutEntry(document.Object(4), Names::V, NewString({}, "filled"));
  // Puts the look for "filled" into the document, where it would stay if removing the value did
  // not lead to a new one. The file itself had neither value nor look.
  Additions(Document::Of(document)).Keep();
  RemoveEntry(document.Object(4), Names::V);
  for (int i = 0; i < 2; i++) {
    // Changes the page between two saves, first with 0 and then with 90 degrees, so the second
    // copy is made from a document that has changed again. Neither may bring back the text that
    // was removed.
    PutEntry(document.Object(3), Names::Rotate, NewInteger({}, 90 * i));
    EXPECT_EQ("", WordsInCopy(document)) << i;
  }
}

TEST(FilledFields, FollowTheirValueAfterTheirPageWasRewritten) {
  ThrowErrors const throws;
  // Builds a radio button below group 4 with one named look and the given state.
  auto const button = [](std::string const& name, char const* state) {
    return "<</Subtype/Widget/Rect[0 0 9 9]/Parent 4 0 R/AS/" + std::string(state) + "/AP<</N<</" + name +
           " 7 0 R>>>>>>";
  };
  // The value goes from Yes in the file to No, then the page is rewritten, then the last value is
  // set: back to that of the file, the same again, or none. Each must be followed, also the one
  // that the file had at first and that might pass for no change.
  for (char const* const last : {"Yes", "No", "Off"}) {  // the first is that of the file
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>/OCProperties<</OCGs[8 0 R]/D<<>>>>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R]>>",
                 "<</FT/Btn/Ff 32768/T(a)/V/Yes/Kids[5 0 R 6 0 R]>>", button("Yes", "Yes"), button("No", "Off"), kDrawn,
                 "<</Type/OCG/Name(a)>>"}));
    PutEntry(document.Object(4), Names::V, NewName({}, MakeAtom("No")));
    Document& opened = Document::Of(document);
    // Rewriting the page must not lose the state that follows from the value No; it is checked at
    // once, before the next change.
    FlattenLayers(opened, opened.Part<Pages>().All(), {});
    EXPECT_EQ("No", AtomText(StateOf(document.Object(6))));
    PutEntry(document.Object(4), Names::V, NewName({}, MakeAtom(last)));
    EXPECT_EQ(last == std::string("Yes") ? "Yes" : "Off", AtomText(StateOf(document.Object(5)))) << last;
    EXPECT_EQ(last == std::string("No") ? "No" : "Off", AtomText(StateOf(document.Object(6)))) << last;
  }
}

TEST(FilledFields, FollowTheirStateAfterTheirPageWasRewritten) {
  ThrowErrors const throws;
  for (char const* const last : {"Off", "On"}) {  // the first is that of the file
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>/OCProperties<</OCGs[6 0 R]/D<<>>>>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 9 9]/FT/Btn/T(a)/V/Off/AS/Off/AP<</N<</On 5 0 R>>>>>>", kDrawn,
                 "<</Type/OCG/Name(a)>>"}));
    PutEntry(document.Object(4), Names::AS, NewName({}, MakeAtom("On")));
    Document& opened = Document::Of(document);
    FlattenLayers(opened, opened.Part<Pages>().All(), {});
    // The state set before the rewriting was On. Going back to Off, the state of the file, has to
    // count as a change just as much as On does, and the value in the copy has to follow the
    // state.
    PutEntry(document.Object(4), Names::AS, NewName({}, MakeAtom(last)));
    Folder const folder;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
    QorObj const box = GetItem(GetEntry(form, Names::Fields), 0);
    EXPECT_EQ(last, AtomText(GetName(GetEntry(box, Names::AS))));
    EXPECT_EQ(last, AtomText(GetName(GetEntry(box, Names::V))));
  }
}

// The old look shows nothing. Whoever fills in the first page and rewrites it alone must not lose what the second says.
TEST(FilledFields, ShowWhatIsLeftToViewersOnPagesThatAreNotRewritten) {
  ThrowErrors const throws;
  auto const field = [](char const* name) {
    return "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/T(" + std::string(name) + ")/V(old)/AP<</N 7 0 R>>>>";
  };
  // Both fields share a look that draws a rectangle and no text, and the form leaves their texts
  // to viewers. The first page is filled in and rewritten, the second is not touched.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R]/NeedAppearances true>>"
               "/OCProperties<</OCGs[8 0 R]/D<<>>>>>>",
               "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 99 99]>>",
               "<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>", "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>", field("a"),
               field("b"), Stream("0 0 9 9 re f", "/Subtype/Form/BBox[0 0 90 20]"), "<</Type/OCG/Name(a)>>"}));
  Document& opened = Document::Of(document);
  PutEntry(document.Object(5), Names::V, NewString({}, "new"));
  FlattenLayers(opened, {opened.Part<Pages>().At(0)}, {});
  EXPECT_EQ("new", WordsOf(opened));
  // Takes the first page away so that WordsOf, which reads page 0, sees the second. Its field must
  // still show its value, so the request for looks must not have been dropped without giving it
  // one.
  RARuziv::DeletePages(document, 0, 0, nullptr, nullptr);
  EXPECT_EQ("old", WordsOf(opened));
  EXPECT_EQ("old", WordsInCopy(document));
}

// Changes of all content make new looks, too, which are no caller's own unless the old ones were.
TEST(FilledFields, ShowTheirNewValueAfterTheirLookWasRewritten) {
  ThrowErrors const throws;
  // The look in the file draws a rectangle, so nothing is read at first, unless the form asks for
  // looks, which gives "old". In the last case the caller replaces the content by "own". After the
  // rewriting a new value shows in the first two cases, while the caller's content remains in the
  // third.
  struct {
    bool isOwn;
    char const* inForm;
    char const* before;  // anything is filled in
  } const cases[] = {{false, "", ""}, {false, "/NeedAppearances true", "old"}, {true, "", "own"}};
  for (auto const& [isOwn, inForm, before] : cases) {
    TestDocument const document(
        MakePdf({std::string("<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]") + inForm +
                     ">>/OCProperties<</OCGs[6 0 R]/D<<>>>>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[4 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/T(a)/V(old)/AP<</N 5 0 R>>>>",
                 Stream("/OC/L BDC 0 0 9 9 re f EMC",
                        "/Subtype/Form/BBox[0 0 90 20]/Resources<</Properties<</L 6 0 R>>"
                        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>>>"),
                 "<</Type/OCG/Name(a)>>"}));
    Document& opened = Document::Of(document);
    auto const look = [&] { return GetEntry(GetEntry(document.Object(4), Names::AP), Names::N); };
    QorObj const old = look();
    // Changes the content of the existing look and not the entry that refers to it. It thus has to
    // be recognized as the caller's by what it contains.
    if (isOwn) ReplaceWithFlate(old, "/OC/L BDC BT /F 9 Tf 2 5 Td (own) Tj ET EMC");
    FlattenLayers(opened, opened.Part<Pages>().All(), {});
    // Makes sure that the rewriting really replaced the look; otherwise the expectations below
    // would hold without testing anything.
    EXPECT_NE(old, look());
    EXPECT_EQ(before, WordsOf(opened));
    PutEntry(document.Object(4), Names::V, NewString({}, "new"));
    EXPECT_EQ(isOwn ? "own" : "new", WordsOf(opened));
    EXPECT_EQ(isOwn ? "own" : "new", WordsInCopy(document));
  }
}

// As services do: of those that pages and looks share, as in files of office programs, the next save leaves out what
// only a deleted page showed.
TEST(FilledFields, ShowTheirNewValueAfterTheirResourcesHaveChanged) {
  ThrowErrors const throws;
  constexpr char kFonts[] = "<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>/G 8 0 R>>>>";
  // Three ways in which what a look refers to changes without the look being set: a page that
  // shared its resources is deleted, fonts get embedded, or one layer group is replaced by
  // another. None of these makes the look a caller's own, so a new value must still replace it.
  struct {
    std::string resources;
    std::function<void(TestDocument const&)> change;
  } const cases[] = {
      {"7 0 R", [](auto const& document) { RARuziv::DeletePages(document, 1, 1, nullptr, nullptr); }},
      {kFonts, [](auto const& document) { EmbedFonts(Document::Of(document), nullptr, EmbedFlags::None, nullptr); }},
      {"<</Properties<</L 9 0 R>>>>",
       [](auto const& document) { ReplaceGroup(document.Object(9), document.Object(10)); }}};
  for (auto const& [resources, change] : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>/OCProperties<</OCGs[9 0 R 10 0 R]/D<<>>>>>>",
                 "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 99 99]/Resources 7 0 R>>",
                 "<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>", "<</Type/Page/Parent 2 0 R>>",
                 "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/T(a)/V(old)/AP<</N 6 0 R>>>>",
                 Stream("BT /F 9 Tf (old) Tj ET", "/Subtype/Form/BBox[0 0 90 20]/Resources " + resources), kFonts,
                 "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>", "<</Type/OCG/Name(a)>>", "<</Type/OCG/Name(a)>>"}));
    // The change comes before the value. In the other order the look would already be made for the
    // new value, and the test would not show what the change does to the old one.
    change(document);
    PutEntry(document.Object(5), Names::V, NewString({}, "new"));
    EXPECT_EQ("new", WordsInCopy(document)) << resources;
  }
}

// Some programs fill in forms without looks, and others after them give the same values.
TEST(FilledFields, ShowTheValueThatIsSetAgain) {
  ThrowErrors const throws;
  constexpr char kFormat[] = "/AA<</F<</S/JavaScript/JS(format)>>>>";
  // What the field has, what its look draws, what is added to the field, and what is seen after
  // the same value is set again. $1,234.50 is the number 1234.5 and is kept, whereas 15 is not 5
  // and is replaced. 50% for 0.5 is kept because the field has a format action, but an empty look
  // is replaced in spite of one.
  struct {
    std::string value, drawn, more, shown;
  } const cases[] = {{"new", "", "", "new"}, {"new", "old", "", "new"},
                     {"", "old", "", ""},    {"1234.5", "$1,234.50", "", "$1,234.50"},
                     {"5", "15", "", "5"},   {"0.5", "50%", kFormat, "50%"},
                     {"5", "", kFormat, "5"}};
  for (auto const& [value, drawn, more, shown] : cases) {
    SCOPED_TRACE(value + ' ' + drawn + more);
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 99 99]>>", "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>",
                 "<</FT/Tx/T(a)/Kids[6 0 R]/V(" + value + ")" + more + ">>",
                 Stream("/Tx BMC BT /F 9 Tf 2 5 Td (" + drawn + ") Tj ET EMC",
                        "/Subtype/Form/BBox[0 0 90 20]/Resources<</Font<</F<</Type/Font/Subtype/Type1"
                        "/BaseFont/Courier>>>>>>"),
                 "<</Subtype/Widget/Parent 4 0 R/Rect[0 0 90 20]/AA<<>>/AP<</N 5 0 R>>>>"}));
    // Before anything is set, the look of the file counts, even where it contradicts the value or
    // is empty.
    EXPECT_EQ(drawn, WordsInCopy(document));
    // Gives the same text first in UTF-16 with its mark and then in plain bytes. Values must be
    // compared by their text and not by their bytes, or the first would count as another value.
    for (std::string const& again : {"\xFE\xFF" + Utf16ToBytes(Utf8ToUtf16(value)), value}) {
      PutEntry(document.Object(4), Names::V, NewString({}, again));
      EXPECT_EQ(shown, WordsInCopy(document));
    }
    PutEntry(document.Object(6), Names::MK, NewFromText("<</BG[1 1 0]>>"));
    // A new background makes the look anew. Without a format action it then shows the plain value,
    // so $1,234.50 becomes 1234.5; with one the old text is still shown, since the plain value
    // would lose its format.
    EXPECT_EQ(more.empty() ? value : shown, WordsInCopy(document));
  }
}

// As LaTeX leaves boxes to viewers, of which most show nothing then.
TEST(FilledFields, GetASignWhereTheyHaveNoLooks) {
  ThrowErrors const throws;
  Folder const folder;
  for (Atom const key : {Names::V, Names::AS}) {
    // The first box names a state Yes that is an empty dictionary and thus no look. It is switched
    // on once by its value and once by its state, and either must lead to real looks for Yes and
    // for Off and to the matching state.
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R]>>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 9 9]/FT/Btn/T(a)/MK<</BC[0]>>/AP<</N<</Yes<<>>>>>>>>",
                 "<</Subtype/Widget/Rect[0 20 9 29]/FT/Btn/T(b)>>"}));
    PutEntry(document.Object(4), key, NewName({}, MakeAtom("Yes")));
    std::string const path = folder / "copy.pdf";
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, path));
    TestDocument const copy(OpenOnDisk(path));
    QorObj const boxes = GetEntry(Document::Of(copy).Part<Pages>().At(0), Names::Annots);
    QorObj const looks = GetEntry(GetEntry(GetItem(boxes, 0), Names::AP), Names::N);
    EXPECT_TRUE(HasEntry(looks, MakeAtom("Yes")) && HasEntry(looks, Names::Off));
    EXPECT_EQ("Yes", AtomText(GetName(GetEntry(GetItem(boxes, 0), Names::AS))));
    EXPECT_FALSE(HasEntry(GetItem(boxes, 1), Names::AP)) << "nobody has touched it";
  }
}

// Filling in a text gives all of them looks, whose names nobody has chosen.
TEST(FilledFields, TakeTheNameThatCallersSwitchThemOnWithLater) {
  ThrowErrors const throws;
  Folder const folder;
  std::string const widget = "<</Subtype/Widget/Rect[0 0 9 9]/MK<</BC[0]>>", button = widget + "/Parent 6 0 R>>";
  // Two text and check box fields and a group of two radio buttons, none with a look or a state.
  // On the page the check box has index 1 and the radio buttons 2 and 3, which the cases below
  // use.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/Fields[4 0 R 5 0 R 6 0 R]>>>>",
               "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R 7 0 R 8 0 R]>>",
               widget + "/FT/Tx/T(a)>>", widget + "/FT/Btn/T(b)>>", "<</FT/Btn/Ff 32768/T(c)/Kids[7 0 R 8 0 R]>>",
               button, button}));
  PutEntry(document.Object(4), Names::V, NewString({}, "new"));
  // Makes the file that each case starts from: after the text was filled in, the buttons have
  // looks with names that were made up in the save.
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "filled.pdf"));
  // The new name replaces the made up one, so Member becomes a state of the check box. No is not
  // taken as a new name but means Off. For the second radio button, 1 is its place in the group
  // and fits as it is, while C is a new name.
  struct {
    int widget;
    Atom key;
    char const *name, *state;
  } const kCases[] = {{1, Names::V, "Member", "Member"}, {1, Names::AS, "Member", "Member"},
                      {1, Names::V, "Yes", "Yes"},       {1, Names::AS, "No", "Off"},
                      {3, Names::AS, "C", "C"},          {3, Names::V, "1", "1"}};
  for (auto const& [which, key, name, state] : kCases) {
    SCOPED_TRACE(name);
    // The capture gives the binding a name of its own, since a structured binding cannot be
    // captured directly before C++20.
    auto const widgetIn = [which = which](Document& form) {
      return GetItem(GetEntry(form.Part<Pages>().At(0), Names::Annots), which);
    };
    TestDocument const filled(OpenOnDisk(folder / "filled.pdf"));
    QorObj const box = widgetIn(Document::Of(filled));
    QorObj const first = GetItem(GetEntry(Document::Of(filled).Part<Pages>().At(0), Names::Annots), 2);
    auto const whenOff = [](QorObj one) { return GetEntry(GetEntry(GetEntry(one, Names::AP), Names::N), Names::Off); };
    // For the radio buttons, the look for Off must be one and the same object in both. The check
    // box is left out of this comparison.
    EXPECT_TRUE(which == 1 || whenOff(first) == whenOff(box)) << "thousands share one";
    // A value belongs to the field, which for a radio button is the group above it; a state
    // belongs to the button itself.
    PutEntry(key == Names::V ? FieldOf(box) : box, key, NewName({}, MakeAtom(name)));
    Save(filled, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    QorObj const now = widgetIn(Document::Of(copy));
    EXPECT_EQ(state, AtomText(GetName(GetEntry(now, Names::AS))));
    EXPECT_TRUE(HasEntry(GetEntry(GetEntry(now, Names::AP), Names::N), MakeAtom(state)));
  }
}

// As merged documents say it: at the field, at its widgets, and by its place among the choices.
TEST(FilledFields, HaveOneValueAlsoWhereTheFileSaysItTwice) {
  ThrowErrors const throws;
  Folder const folder;
  // The old value in three forms: the text, the index of the choice, and the rich text. The field
  // and its first widget have all of them, the second widget none.
  std::string const value = "/V(old)/I[0]/RV(old)", widget = "<</Subtype/Widget/AP<</N 7 0 R>>/Parent 4 0 R/Rect";
  for (int const holder : {4, 5, 6}) {  // that callers change
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[5 0 R 6 0 R]>>",
                 "<</FT/Ch/Ff 131072/Opt[(old)(new)]/T(a)/Kids[5 0 R 6 0 R]" + value + ">>",
                 widget + "[0 40 90 60]" + value + ">>", widget + "[0 0 90 20]>>", kDrawn}));
    EXPECT_EQ("drawn drawn", WordsOf(Document::Of(document)));
    PutEntry(document.Object(holder), Names::V, NewString({}, "new"));
    // The open document is compared only if the value was set on the field. For a value that was
    // set on a widget, the saved copy is what counts.
    if (holder == 4) {
      EXPECT_EQ("new new", WordsOf(Document::Of(document)));
    }
    std::string const path = folder / "copy.pdf";
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, path));
    TestDocument const copy(OpenOnDisk(path));
    EXPECT_EQ("new new", WordsOf(Document::Of(copy))) << holder;
    QorObj const field =
        GetItem(GetEntry(GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm), Names::Fields), 0);
    EXPECT_EQ("new", GetString(GetEntry(field, Names::V))) << holder;
    QorObj const kids = GetEntry(field, Names::Kids);
    for (QorObj const one : {field, GetItem(kids, 0), GetItem(kids, 1)}) {
      // After the save the value stands at the field alone. The index and the rich text would
      // still name the old choice, so they must be gone everywhere, whichever of the three the
      // caller has changed.
      EXPECT_EQ(one == field, HasEntry(one, Names::V));
      EXPECT_FALSE(HasEntry(one, Names::I) || HasEntry(one, MakeAtom("RV")));
    }
  }
}

// Some programs give all groups of fields an empty one when they fill in a form.
TEST(FilledFields, KeepTheirValueInCopiesWhereTheirGroupHasOne) {
  ThrowErrors const throws;
  // The group above the field has an empty value, once without a type and once with that of a
  // text. In neither form may it take the place of the field's own "answer" when the page is
  // copied and saved.
  for (std::string const group : {"<<", "<</FT/Tx"}) {
    TestDocument const source(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/Fields[4 0 R]>>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[5 0 R]>>",
                 group + "/T(group)/V()/Kids[5 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 99 50]/FT/Tx/T(a)/V(answer)/Parent 4 0 R>>"}));
    TestDocument const target(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"}));
    RARuziv::InsertPages(target, -1, source, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ("answer", WordsInCopy(target)) << group;
  }
}

TEST(FilledFields, WithoutALookGetOneForTheValueThatTheyHad) {
  ThrowErrors const throws;
  Folder const folder;
  for (bool const isSet : {false, true}) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>", "<</FT/Tx/T(a)/V(value)/Kids[5 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 90 20]/Parent 4 0 R>>"}));
    // Sets the value that is already there. This is what decides: untouched, the field stays
    // without a look in the copy, and after it was set again, even to the same text, it gets one.
    if (isSet) PutEntry(document.Object(4), Names::V, NewString({}, "value"));
    std::string const path = folder / "copy.pdf";
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, path));
    TestDocument const copy(OpenOnDisk(path));
    QorObj const page = Document::Of(copy).Part<Pages>().At(0);
    EXPECT_EQ(isSet, HasEntry(GetItem(GetEntry(page, Names::Annots), 0), Names::AP));
  }
}

// Fonts tell nothing of what other documents of the thread show.
TEST(FilledFields, HaveTheirOwnLettersAlone) {
  ThrowErrors const throws;
  KXExtras::SetAcceptXFA(1);
  Folder const folder;
  // Held over all rounds, so the font object is not made anew for each document, and what it
  // remembered of the letters of one round could turn up in the next.
  Ref<Font> const kept = FontCalled("Helv");  // as a caller may
  // Two ways to use the font for one letter: filling in a field, or setting it up without a
  // document and bringing it into one. Each letter comes once in either way, so a leftover from an
  // earlier round would be another letter and be seen.
  struct {
    char const* letter;
    bool isFilledIn;  // else shown by what a caller has made without a document
  } const kCases[] = {{"X", true}, {"Y", true}, {"Z", true}, {"X", false}, {"Y", false}, {"Z", false}};
  for (auto const& [letter, isFilledIn] : kCases) {
    TestDocument const document(Form("/XFA(old)"));
    if (isFilledIn) {
      PutEntry(document.Object(4), Names::V, NewString({}, letter));
    } else {
      ShowTemporarilyFor({});
      QorObj const font = UseFont(Document::Temporary().Store().Handle(), *kept, letter);
      // Refers to the font from the catalog, since an object that nothing refers to need not be in
      // the saved file.
      PutEntry(document.Object(1), Names::Font, BringInto(GetStore(document.Object(1)), font));
    }
    std::string const path = folder / letter;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, path));
    TestDocument const copy(OpenOnDisk(path));
    QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
    // Filling in makes the XFA form outdated, so it has to go. Where just a font was brought in,
    // the values are as before and it must stay, which also shows that the setting above accepts
    // it.
    EXPECT_EQ(!isFilledIn, HasEntry(form, Names::XFA)) << "which still has the old value";
    // Gathers what all character maps in the file say for the three codes. The result must be
    // exactly the one letter: another would be a trace of an earlier document, and the same one
    // twice a second font.
    std::string found;
    for (QorObj const object : ObjectStore::Find(RARuziv::GetObjectStore(copy))->IndirectObjects()) {
      if (!HasEntry(object, Names::ToUnicode)) continue;
      for (char const code : {'X', 'Y', 'Z'}) {
        found += Utf16ToUtf8(ReadCharacterMap(GetEntry(object, Names::ToUnicode))->TextOf(code));
      }
    }
    EXPECT_EQ(letter, found);
  }
  KXExtras::SetAcceptXFA(0);
}

// In pages that came from another document, or from the same one.
TEST(FilledFields, OfCopiesShowWhatIsFilledInThere) {
  ThrowErrors const throws;
  // The first field's words depend on the change and are passed to expect; the other three widgets
  // must keep what is given here, whatever happens to the first. The last column says whether the
  // page goes to another document or into its own.
  struct {
    char const *source, *words;  // of three fields that come along
    bool isOther;
  } const cases[] = {
      {"", "drawn drawn drawn", true},
      {"", "drawn drawn drawn", false},
      {"/NeedAppearances true", "both both drawn", true},
  };
  for (auto const& test : cases) {
    TestDocument const source(Form(test.source)), other(Form(""));
    CoreDoc const target = test.isOther ? other : source;
    // Inserted before all other pages, so the copy is page 0, the one that WordsOf reads.
    RARuziv::InsertPages(target, -1, source, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    Document& opened = Document::Of(target);
    QorObj const alone = GetItem(GetEntry(opened.Part<Pages>().At(0), Names::Annots), 0);
    // The space is left out with an empty first field, since the words then start with those of
    // the second.
    auto const expect = [&](std::string const& own) {
      std::string const words = own + (own.empty() ? "" : " ") + test.words;
      EXPECT_EQ(words, WordsOf(opened));
      EXPECT_EQ(words, WordsInCopy(target));
    };
    // What the copied field shows before any change: its value if the source asked for looks, else
    // its look. Going back to the first value and style has to bring this back, so "alone" leads
    // to "drawn" again where the look was in the file.
    std::string const first = *test.source ? "alone" : "drawn";
    expect(first);
    for (std::string const value : {"filled", "again", "alone"}) {
      PutEntry(alone, Names::V, NewString({}, value));
      expect(value == "alone" ? first : value);
    }
    PutEntry(alone, Names::Q, NewInteger({}, 1));  // and other styles
    expect("alone");
    RemoveEntry(alone, Names::Q);
    expect(first);
    PutEntry(alone, Names::V, {});
    expect("");
  }
  // The stored value CA is shown as "drawn", which is also what the look says. Then the shown text
  // changes inside the options while the value stays the same, and a new look must follow from it.
  TestDocument const choice(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
       "<</Subtype/Widget/Rect[0 0 90 20]/FT/Ch/Ff 131072/T(a)/V(CA)/Opt[[(CA)(drawn)]]/AP<</N 5 0 R>>>>", kDrawn}));
  RARuziv::InsertPages(choice, -1, choice, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
  Document& opened = Document::Of(choice);
  QorObj const copy = GetItem(GetEntry(opened.Part<Pages>().At(0), Names::Annots), 0);
  EXPECT_EQ("drawn", WordsOf(opened));
  PutItem(GetItem(GetEntry(copy, Names::Opt), 0), 1, NewString({}, "California"));
  EXPECT_EQ("California", WordsOf(opened));
}

// A form with a single field that has a value but no look, and with the request that viewers make
// it. The tests below combine it with documents whose looks must not be given up because of this
// request.
std::string LeftToViewers() {
  return MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/Fields[4 0 R]>>>>",
                  "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
                  "<</Subtype/Widget/Rect[0 0 100 50]/FT/Tx/T(b)/V(b)/DA(/Helv 10 Tf)>>"});
}

TEST(FilledFields, KeepTheirLooksWhereOthersComeWithoutAny) {
  ThrowErrors const throws;
  for (bool const isCopied : {false, true}) {
    TestDocument const filled(Form("")), other(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 0>>"})),
        left(LeftToViewers());
    CoreDoc const target = isCopied ? other : filled;
    // Without a copy, the page that is left to viewers goes into the filled document itself. With
    // one, both pages go into an empty document, first the filled one. Place -2 adds them at the
    // end, so page 0 is the one with looks in either case.
    for (CoreDoc const source : isCopied ? std::vector<CoreDoc>{filled, left} : std::vector<CoreDoc>{left}) {
      RARuziv::InsertPages(target, -2, source, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    }
    // The looks of the first page must be shown, though its values differ from them. If the other
    // form's request were taken over for the whole document, the values would appear instead.
    EXPECT_EQ("drawn drawn drawn drawn", WordsInCopy(target)) << isCopied;
    // Put at the front this time, so that the field without a look is read and has to show its
    // value there.
    RARuziv::InsertPages(target, -1, left, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ("b", WordsInCopy(target)) << isCopied;
  }
}

// Also in the file of both, which is opened and filled in again.
TEST(FilledFields, KeepTheirLooksInOneFileWithOthersWithoutAny) {
  ThrowErrors const throws;
  Folder const folder;
  std::string const path = folder / "both.pdf";
  for (bool const isFirst : {false, true}) {
    TestDocument const filled(Form("")), left(LeftToViewers());
    // The two documents change roles: one is the target and the other comes in, at the end or at
    // the front, so that the page with looks is the first in both cases.
    CoreDoc const target = isFirst ? filled : left, source = isFirst ? left : filled;
    RARuziv::InsertPages(target, isFirst ? -2 : -1, source, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr,
                         nullptr);
    Save(target, Target(SaveFlags::Full | SaveFlags::Copy, path));
    TestDocument const both(OpenOnDisk(path));
    QorObj const other = GetItem(GetEntry(Document::Of(both).Part<Pages>().At(1), Names::Annots), 0);
    // Fills in the field of the second page after opening the file again. This must not change the
    // first page, whose looks are compared below.
    PutEntry(other, Names::V, NewString({}, "new"));
    EXPECT_EQ("drawn drawn drawn drawn", WordsInCopy(both)) << isFirst;
  }
}

// PDF/UA wants fonts to be embedded, and the machine may lack the one that the form only names.
TEST(FilledFields, ShareAnotherBoldFont) {
  ThrowErrors const throws;
  Folder const folder;
  // The metadata contains the mark that tells a PDF/UA file. Both fields ask for font F of the
  // form, which names a bold font without embedding it.
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/Metadata 6 0 R/AcroForm<</Fields[4 0 R 7 0 R]/DR<</Font<</F 5 0 R>>>>>>>>",
       "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[4 0 R 7 0 R]>>",
       "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/T(a)/DA(/F 10 Tf)>>",
       "<</Type/Font/Subtype/Type1/BaseFont/NobodyHasThis-Bold>>", "<</Length 7>>stream\npdfuaid\nendstream",
       "<</Subtype/Widget/Rect[0 50 90 70]/FT/Tx/T(b)/DA(/F 10 Tf)>>"}));
  PutEntry(document.Object(4), Names::V, NewString({}, "bold"));
  PutEntry(document.Object(7), Names::V, NewString({}, "type"));
  // The field with "type" stands higher on the page, so its word comes first, although its object
  // has the higher number.
  EXPECT_EQ("type bold", WordsInCopy(document));
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
  std::vector<QorObj> fonts;
  EnumerateEntries(GetEntry(Document::Of(copy).Part<Pages>().At(0), Names::Annots), [&fonts](QorObj, QorObj field) {
    QorObj const look = GetEntry(GetEntry(field, Names::AP), Names::N);
    EnumerateEntries(GetEntry(GetEntry(look, Names::Resources), Names::Font), [&fonts](QorObj, QorObj font) {
      fonts.push_back(font);
      return true;
    });
    return true;
  });
  // Stops here if the number differs, since the next lines use both entries.
  ASSERT_EQ(2, fonts.size());
  // Both looks must refer to the same font object, so that a form with many fields does not embed
  // a font for each. It has to be embedded and still be bold, although it is not the font that was
  // named.
  EXPECT_EQ(fonts[0], fonts[1]);
  EXPECT_TRUE(Font::Of(fonts[0])->IsEmbedded());
  EXPECT_EQ("Helvetica-Bold", Font::Of(fonts[0])->Name());
}

// The oldest archives lose their name otherwise.
TEST(FilledFields, TellWhichGlyphsTheirFontHasWhereAnArchiveAsksForIt) {
  ThrowErrors const throws;
  // Runs once for part 1 and once for part 2 of the archive standard, which the metadata names.
  for (char const* const part : {"1", "2"}) {
    std::string const packet =
        "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
        "xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='" +
        std::string(part) + "'/></rdf:RDF>";
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/Metadata 5 0 R/AcroForm<</Fields[4 0 R]>>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[4 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/T(a)/DA(/Helv 10 Tf)>>", Stream(packet)}));
    PutEntry(document.Object(4), Names::V, NewString({}, EncodeTextString(u"\u0391\u03B8\u03AE\u03BD\u03B1")));
    QorObj const form = GetEntry(document.Object(1), Names::AcroForm);
    PutEntry(form, Names::NeedAppearances, NewBoolean({}, true));  // which the saved file does not
    Folder const folder;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
    TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
    int fonts = 0, lists = 0;
    // Counts the embedded font files and the glyph lists over all objects of the file, as the
    // fonts need not be reached through the field's look for this.
    for (QorObj const object : ObjectStore::Find(RARuziv::GetObjectStore(copy))->IndirectObjects()) {
      fonts += HasEntry(object, Names::FontFile2);
      lists += HasEntry(object, Names::CIDSet);
    }
    EXPECT_NE(BytesOnDisk(folder / "copy.pdf").find("pdfaid:part"), std::string::npos);
    EXPECT_EQ(1, fonts);
    // Compares truth with a count: for part 1 exactly one list is expected, for part 2 none. One
    // embedded font is expected in both.
    EXPECT_EQ(*part == '1', lists);
  }
}

TEST(FilledFields, ShareTheFontOfTheirForm) {
  ThrowErrors const throws;
  Folder const folder;
  std::string const path = folder / "filled.pdf";
  // The name F means two fonts: the embedded one in the form's resources, and Helvetica in
  // resources of the field itself. The form's must be used. Its widths begin at 65 and contain one
  // number, so they cover A but not B, which the value AB also needs.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]/DR<</Font<</F 5 0 R>>>>>>>>",
               "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[4 0 R]>>",
               "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/T(a)/DA(/F 10 Tf)/DR<</Font<</F 8 0 R>>>>>>",
               "<</Type/Font/Subtype/TrueType/BaseFont/A/Encoding/WinAnsiEncoding/FirstChar "
               "65/Widths[722]/FontDescriptor 6 0 R>>",
               "<</FontFile2 7 0 R>>", Stream(BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf")),
               "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"}));
  PutEntry(document.Object(4), Names::V, NewString({}, "AB"));
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, path));
  TestDocument const copy(OpenOnDisk(path));
  auto const fontIn = [](QorObj resources) { return GetEntry(GetEntry(resources, Names::Font), MakeAtom("F")); };
  QorObj const form = GetEntry(Document::Of(copy).Store().Catalog(), Names::AcroForm);
  QorObj const look = GetEntry(GetEntry(GetItem(GetEntry(form, Names::Fields), 0), Names::AP), Names::N);
  EnumerateEntries(GetEntry(GetEntry(look, Names::Resources), Names::Font), [&](QorObj, QorObj font) {
    // Compares the descriptors and not the font objects: the look may have a font dictionary of
    // its own, but it must share the descriptor and with it the embedded file.
    EXPECT_EQ(GetEntry(font, Names::FontDescriptor),
              GetEntry(fontIn(GetEntry(form, Names::DR)), Names::FontDescriptor));
    // The form's font gives no width for B, so the look's font needs one of its own, about 0.667
    // of the letter size. The same expectation fails if B were to get the width that is given for
    // A, 0.722.
    EXPECT_NEAR(Font::Of(font)->WidthOf({'B', 'B', 1}), 0.667, 0.001) << "other readers find A and B apart";
    return true;
  });
  EXPECT_EQ("AB", WordsInCopy(document));
}

TEST(FilledFields, OfCopiesShowTheSameOnPagesThatComeLater) {
  ThrowErrors const throws;
  std::string const widget = "<</Subtype/Widget/Rect[0 0 100 50]/Parent 5 0 R/AP<</N 8 0 R>>>>";
  TestDocument const source(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[5 0 R]>>>>",
               "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>", "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>",
               "<</Type/Page/Parent 2 0 R/Annots[7 0 R]>>", "<</FT/Tx/T(a)/V(drawn)/Kids[6 0 R 7 0 R]>>", widget,
               widget, kDrawn}));
  TestDocument const target(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"}));
  // The second page comes after the field was changed in the target, and brings a widget of the
  // same field with the old value from the source. Being inserted at the front, it is the page
  // that is read, and it must show "new", too.
  for (int32_t page : {0, 1}) {
    RARuziv::InsertPages(target, -1, source, page, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    QorObj const shown = GetItem(GetEntry(Document::Of(target).Part<Pages>().At(0), Names::Annots), 0);
    // Set once, after the first page. In the second round the value has to come from what the
    // target already knows.
    if (!page) PutEntry(GetEntry(shown, Names::Parent), Names::V, NewString({}, "new"));
    EXPECT_EQ("new", WordsOf(Document::Of(target)));
    EXPECT_EQ("new", WordsInCopy(target));
  }
}

// Pages are copied with what their own fields need, wherever callers have set it.
TEST(FilledFields, OfCopiesHaveWhatWasSetOnAnotherPage) {
  ThrowErrors const throws;
  std::string const widget = "<</Subtype/Widget/Rect[0 0 100 50]/Parent 5 0 R/AP<</N 8 0 R>>>>";
  // The value is set on the field or on either of its widgets. Each page is then copied on its own
  // into an empty document and must show it, also the page whose widget was not the one that was
  // changed.
  for (int const holder : {5, 6, 7}) {
    TestDocument const source(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[5 0 R]>>>>",
                 "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>", "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>",
                 "<</Type/Page/Parent 2 0 R/Annots[7 0 R]>>", "<</FT/Tx/T(a)/V(drawn)/Kids[6 0 R 7 0 R]>>", widget,
                 widget, kDrawn}));
    // A second value follows on the same holder, so what was worked out for the copies with the
    // first one must not be used again.
    for (std::string const value : {"new", "newer"}) {
      PutEntry(source.Object(holder), Names::V, NewString({}, value));
      for (int32_t const page : {0, 1}) {
        TestDocument const target(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"}));
        RARuziv::InsertPages(target, -1, source, page, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
        EXPECT_EQ(value, WordsInCopy(target)) << holder << ' ' << page;
      }
    }
  }
}

// As programs leave them that copy pages.
TEST(FilledFields, ShowTheirValueInWidgetsThatNoFieldLists) {
  ThrowErrors const throws;
  // Widget 5 is on the page and names field 4 as its parent, but the field lists widget 6 instead,
  // which is on no page. Field 8 is in no list of the form at all. A walk down from the form's
  // fields alone would reach neither of the two that are seen.
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[4 0 R]/NeedAppearances true>>>>",
       "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Annots[5 0 R 8 0 R]>>",
       "<</FT/Tx/T(a)/V(drawn)/Kids[6 0 R]>>", "<</Subtype/Widget/Rect[0 99 100 149]/Parent 4 0 R/AP<</N 7 0 R>>>>",
       "<</Subtype/Widget/Rect[0 99 100 149]/Parent 4 0 R>>", kDrawn,
       "<</Subtype/Widget/Rect[0 0 100 50]/FT/Tx/T(b)/V(old)>>"}));
  PutEntry(document.Object(4), Names::V, NewString({}, "new"));
  TestDocument const target(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"}));
  RARuziv::InsertPages(target, -1, document, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
  Folder const folder;
  // Checks the document itself and one that its page was copied to, since copying has to cope with
  // the same unlisted widgets.
  for (CoreDoc const one : {CoreDoc(document), CoreDoc(target)}) {
    std::string const path = folder / "copy.pdf";
    Save(one, Target(SaveFlags::Full | SaveFlags::Copy, path));
    TestDocument const copy(OpenOnDisk(path));
    EXPECT_EQ("new old", WordsOf(Document::Of(copy)));
    QorObj const annotations = GetEntry(Document::Of(copy).Part<Pages>().At(0), Names::Annots);
    EXPECT_TRUE(HasEntry(GetItem(annotations, 1), Names::AP));  // most viewers show nothing else
  }
}

// As programs write them that add fields to a page and to no form.
TEST(FilledFields, ShowTheirValueWhereThePageHoldsThemItself) {
  ThrowErrors const throws;
  // The widgets are written into the page's array and have no object numbers, and the form lists
  // no fields. They can be reached only through the page. The third and the fourth have a format
  // action and the value 1.
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Annots[<</Subtype/Widget/Rect[0 99 100 149]/FT/Tx/T(a)/V(drawn)"
       "/AP<</N 4 0 R>>>><</Subtype/Widget/Rect[0 0 9 9]/FT/Btn/T(b)/AS/Off/AP<</N<</Yes 4 0 R>>>>>>"
       "<</Subtype/Widget/Rect[0 60 100 90]/FT/Tx/T(c)/V(1)/AA<</F<<>>>>/AP<</N 4 0 R>>>>"
       "<</Subtype/Widget/Rect[0 30 100 50]/FT/Tx/T(d)/V(1)/AA<</F<<>>>>/AP<</N 4 0 R>>>>]>>",
       kDrawn}));
  QorObj const widgets = GetEntry(document.Object(3), Names::Annots);
  Qor::PutByAtom(GetItem(widgets, 0), Names::V, NewString({}, "new"));
  Qor::PutByAtom(GetItem(widgets, 1), Names::V, NewName({}, MakeAtom("Yes")));
  // A different value needs a new look even where a format action exists, so 2 is shown. The next
  // line sets the value that the field had, and its look stays.
  Qor::PutByAtom(GetItem(widgets, 2), Names::V, NewString({}, "2"));
  Qor::PutByAtom(GetItem(widgets, 3), Names::V, NewString({}, "1"));  // which the form has formatted
  // Built in memory and given the old look before it is put on the page. The value is set after
  // that, so it counts as filled in later and replaces "drawn".
  QorObj const added = NewFromText("<</Subtype/Widget/Rect[0 199 100 249]/FT/Tx/T(e)/AP<<>>>>");
  PutEntry(GetEntry(added, Names::AP), Names::N, document.Object(4));
  Qor::InsertItem(widgets, 4, added);
  Qor::PutByAtom(added, Names::V, NewString({}, "own"));
  Folder const folder;
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  TestDocument const copy(OpenOnDisk(folder / "copy.pdf"));
  // The words go from top to bottom: the added field at 199, then those at 99, 60 and 30, and last
  // the box at 0, which is switched on and shows its look.
  EXPECT_EQ("own new 2 drawn drawn", WordsOf(Document::Of(copy)));
}

}  // namespace
