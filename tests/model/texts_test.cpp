// Text elements, their runs and text states, as .NET uses them.
#include <gtest/gtest.h>

#include <cmath>

#include "caller.h"
#include "framework/geometry.h"

namespace {

// Element 0 of the page has two runs of "ab" with letters 5 and 10 wide at size 10: the first with
// 2 of spacing after each letter, the second with a gap of 5 between them. Element 1 has two runs
// of one letter, 12 apart. The file has no cross-reference table, so the library must find the
// objects itself.
constexpr char kFile[] = R"(%PDF-1.7
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 300 800] /Contents 4 0 R
  /Resources <</Font <</T 5 0 R /C 6 0 R>>>>>> endobj
4 0 obj <</Length 122>> stream
BT /T 10 Tf 2 Tc 100 700 Td (ab) Tj 0 -20 Td 0 Tc [(a) -500 (b)] TJ ET
BT /C 10 Tf 100 600 Td (a) Tj 0 -12 Td (b) Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Any /FirstChar 97 /Widths [500 1000] /Encoding /WinAnsiEncoding
  /FontDescriptor <</Flags 32 /Ascent 192 /Descent -53>>>> endobj
6 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Any /FirstChar 97 /Widths [500 500] /Encoding /WinAnsiEncoding
  /FontDescriptor <</Flags 32 /Ascent 1808 /Descent -1048>>>> endobj
trailer <</Root 1 0 R>>)";

class Texts : public testing::Test {
 protected:
  // The library must exist before the document is opened. The document reads from file_, which is
  // declared first and so is destroyed after the other members.
  Texts() {
    CSharp_new_Library__SWIG_0();
    library_ = TakeMade().object;
    document_ = CSharp_new_Document__SWIG_4(&file_);
  }
  // Takes things down in reverse order. The last check makes a test fail if it leaves behind a
  // failure that it did not take.
  ~Texts() override {
    document_.Delete();
    CSharp_delete_Library(library_);
    EXPECT_EQ(TakeFailure(), "");
  }

  Object Open(int element = 0) {
    Object const page = CSharp_Document_GetPage(document_, 0), content = CSharp_Page_Content_get(page);
    return CSharp_Content_GetElement(content, element);
  }

  using Numbers = std::vector<double>;
  // Gives A, B, C, D, H and V of each run's matrix, in the order of the runs. Rounding to six
  // decimals lets the tests compare exactly although a rotation leaves tiny remainders where a
  // zero belongs.
  static std::vector<Numbers> MatricesOf(void* text) {
    std::vector<Numbers> matrices;
    for (int i = 0; i < CSharp_Text_NumberOfRuns_get(text); i++) {
      Object const object = CSharp_Text_GetTextMatrixForTextRun(text, i);
      auto const& m = *static_cast<CMatrix*>(static_cast<void*>(object));
      matrices.push_back({m.A, m.B, m.C, m.D, m.H, m.V});
      for (double& number : matrices.back()) number = std::round(number * 1e6) / 1e6;
    }
    return matrices;
  }

  Bytes file_{kFile};
  Object document_;
  void* library_;
};

// The element's matrix is that of its first run, and the other runs must follow each change. The
// steps build on each other, so a changed step shifts the numbers expected after it.
TEST_F(Texts, MoveWithAllTheirRuns) {
  Object const text = Open();
  EXPECT_EQ(text.Kind(), "Text");
  // The second run stood 20 below the first and still does, at 30 under 50: setting a matrix does
  // not scale the distance between runs.
  CSharp_Element_Matrix_set(text, Object(CSharp_new_Matrix__SWIG_1(2, 0, 0, 2, 50, 50)));
  EXPECT_EQ(MatricesOf(text), (std::vector<Numbers>{{2, 0, 0, 2, 50, 50}, {2, 0, 0, 2, 50, 30}}));
  // Turns about the first run's origin, which stays at 50, 50. The second run's offset of (0, -20)
  // becomes (20, 0), which puts it at 70, 50.
  CSharp_Element_Rotate(text, 90);
  EXPECT_EQ(MatricesOf(text), (std::vector<Numbers>{{0, 2, -2, 0, 50, 50}, {0, 2, -2, 0, 70, 50}}));
  // Scaling works along the page's axes, so C goes from -2 to -1 while B stays 2, and the offset
  // of 20 between the runs shrinks to 10.
  CSharp_Element_Scale(text, 0.5, 1);
  // With C at -1, moving by (0, 10) shifts both runs by -10 across the page: 50 becomes 40, and 60
  // becomes 50.
  CSharp_Element_Translate(text, 0, 10);  // in the first run's space
  EXPECT_EQ(MatricesOf(text), (std::vector<Numbers>{{0, 2, -1, 0, 40, 50}, {0, 2, -1, 0, 50, 50}}));

  // Runs of other sizes keep them, and their places beside the first.
  CSharp_Text_ChangeMatrixForTextRun(text, Object(CSharp_new_Matrix__SWIG_1(0, 8, -4, 0, 50, 50)), 1);
  // The first run's B of 2 turns (5, 0) into 10 upwards for both runs. The second run's own B of 8
  // would have made it 40.
  CSharp_Element_Translate(text, 5, 0);
  EXPECT_EQ(MatricesOf(text), (std::vector<Numbers>{{0, 2, -1, 0, 40, 60}, {0, 8, -4, 0, 50, 60}}));
  // The second run was four times as large as the first, so it becomes four times the new matrix.
  // It stays 10 to the right.
  CSharp_Element_Matrix_set(text, Object(CSharp_new_Matrix__SWIG_1(2, 0, 0, 1, 0, 0)));
  EXPECT_EQ(MatricesOf(text), (std::vector<Numbers>{{2, 0, 0, 1, 0, 0}, {8, 0, 0, 4, 10, 0}}));

  // Large drawings have small scales and far places.
  CSharp_Element_Matrix_set(text, Object(CSharp_new_Matrix__SWIG_1(0.00024, 0, 0, 0.00024, 100000, 0)));
  // Two half turns must lead back to the start without losing the small scale to rounding or
  // drifting from the far place.
  CSharp_Element_Rotate(text, 180);
  CSharp_Element_Rotate(text, 180);
  EXPECT_EQ(TakeText(CSharp_Matrix_ToString(Object(CSharp_Element_Matrix_get(text)))).substr(0, 13), "[ a=0.00024, ");
  EXPECT_NEAR(static_cast<CMatrix*>(static_cast<void*>(Object(CSharp_Element_Matrix_get(text))))->H, 100000, 1e-6);
  // The element and its first run must still agree, not just look right each on its own.
  Object const ofRun = CSharp_Text_GetTextMatrixForTextRun(text, 0);
  EXPECT_EQ(TakeText(CSharp_Matrix_ToString(ofRun)),
            TakeText(CSharp_Matrix_ToString(Object(CSharp_Element_Matrix_get(text)))));

  // A text without runs has no first run to turn about, so its matrix stays the identity.
  Object const empty = CSharp_new_Text();
  CSharp_Element_Rotate(empty, 90);
  EXPECT_EQ(TakeText(CSharp_Matrix_ToString(Object(CSharp_Element_Matrix_get(empty)))),
            "[ a=1, b=0, c=0, d=1, h=0, v=0 ]");
}

TEST_F(Texts, CharactersAreFoundWhereTheyStand) {
  Object const text = Open();
  EXPECT_EQ(CSharp_Text_NumberOfCharacters_get(text), 4);
  // Characters are counted through all runs: 0 and 1 are in the first, so 2 is the first letter of
  // run 1.
  EXPECT_EQ(CSharp_Text_FindTextRunIndexForCharacter(text, 2), 1);
  // The argument is there so that the call runs first; an Object made without a value then takes
  // up what that call made.
  auto const advance = [](void*) { return TakeText(CSharp_Point_ToString(Object())); };
  // The letter's width of 5 and the spacing of 2. The whole run has 5 + 2 + 10 + 2 = 19, and the
  // next one 5 + 5 + 10 = 20 with its gap.
  EXPECT_EQ(advance(CSharp_Text_GetAdvanceForCharacter(text, 0)), "( 7,0 )");
  EXPECT_EQ(advance(CSharp_Text_GetAdvanceForTextRun(text, 0)), "( 19,0 )");
  EXPECT_EQ(advance(CSharp_Text_GetAdvanceForTextRun(text, 1)), "( 20,0 )");
  EXPECT_EQ(TakeText(CSharp_Matrix_ToString(Object(CSharp_Text_GetTextMatrixForCharacter(text, 3)))),
            "[ a=1, b=0, c=0, d=1, h=110, v=680 ]");
  // The last letter covers 110 to 120. At 107 the point is in the gap from 105 to 110, which
  // belongs to the run but to neither of its letters.
  Object const inLastLetter = CSharp_new_Point__SWIG_1(112, 681), inGap = CSharp_new_Point__SWIG_1(107, 681);
  EXPECT_EQ(CSharp_Text_PointIntersectsCharacter(text, inLastLetter, 3), 1u);
  EXPECT_EQ(CSharp_Text_PointIntersectsCharacter(text, inGap, 3), 0u);
  EXPECT_EQ(CSharp_Text_PointIntersectsTextRun(text, inGap, 1), 1u);
  // The font's heights are in another unit, and the spacing belongs to no letter: others may stand there.
  Object const inLetter = CSharp_new_Point__SWIG_1(104, 704), behindLetter = CSharp_new_Point__SWIG_1(106, 704);
  EXPECT_EQ(CSharp_Text_PointIntersectsCharacter(text, inLetter, 0), 1u);
  EXPECT_EQ(CSharp_Text_PointIntersectsCharacter(text, behindLetter, 0), 0u);
  // A font whose tallest sign reaches over the lines around it.
  Object const lines = Open(1);
  // At size 10 the ascent of 1808 would reach 18 up and the descent of -1048 more than 10 down.
  // Both points would then hit both lines: 603 is below 588 + 18, and 591 is above 600 - 10.5.
  // Each must hit its own line alone.
  for (int i = 0; i < 2; i++) {
    Object const middle = CSharp_new_Point__SWIG_1(102, 603 - 12 * i);
    for (int line = 0; line < 2; line++) {
      // Each run here has one letter, so the same index serves for the character and for the run.
      EXPECT_EQ(CSharp_Text_PointIntersectsCharacter(lines, middle, line), i == line);
      EXPECT_EQ(CSharp_Text_PointIntersectsTextRun(lines, middle, line), i == line);
    }
  }

  // The index counts through the whole text, so 3 is the "b" of the second run. It becomes a run
  // of its own at 110, where it already stood.
  CSharp_Text_SplitTextRunAtCharacter(text, 3);
  EXPECT_EQ(MatricesOf(text),
            (std::vector<Numbers>{{1, 0, 0, 1, 100, 700}, {1, 0, 0, 1, 100, 680}, {1, 0, 0, 1, 110, 680}}));
  // Takes two runs away from index 0 on, which leaves the split-off "b" as the only one.
  CSharp_Text_RemoveRuns(text, 0, 2);
  CSharp_Text_AddRun__SWIG_1(text, Object(CSharp_Text_GetRun(text, 0)), 0);  // a copy of it
  EXPECT_EQ(MatricesOf(text), (std::vector<Numbers>{{1, 0, 0, 1, 110, 680}, {1, 0, 0, 1, 110, 680}}));
  EXPECT_EQ(TakeFailure(), "");
  // With both arguments negative, the index is the one complained about; the count gets its own
  // message below.
  CSharp_Text_RemoveRuns(text, -1, -1);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Index must be positive number");
  CSharp_Text_RemoveRuns(text, 0, -1);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Count must be positive number");
}

TEST_F(Texts, TakeGlyphsByTheirNumbers) {
  Object const text = CSharp_new_Text(), font = CSharp_new_Font__SWIG_0(GivenText(u"Liberation Sans")),
               state = CSharp_new_GraphicState(), textState = CSharp_new_TextState(),
               matrix = CSharp_new_Matrix__SWIG_0();
  // Both lists have two bytes for each entry, the high byte first, and the lengths count bytes: 6
  // are three glyphs, but 4 are only two characters, so the first call is refused.
  uint8_t glyphs[] = {0, 36, 0, 37, 0, 38}, characters[] = {0, 'A', 0, 'B', 0, 'C'};
  CSharp_Text_AddGlyphs__SWIG_0(text, glyphs, 6, characters, 4, font, state, textState, matrix, 0);
  EXPECT_EQ(TakeFailure(), "ApplicationException: glyphIDs and uniText lists must be the same size");
  CSharp_Text_AddGlyphs__SWIG_0(text, glyphs, 6, characters, 6, font, state, textState, matrix, 0);
  EXPECT_EQ(TakeFailure(), "");
  EXPECT_EQ(TakeText(CSharp_TextRun_Text_get(Object(CSharp_Text_GetRun(text, 0)))), "ABC");
}

TEST_F(Texts, RunDownInVerticalFonts) {
  CSharp_new_Font__SWIG_2(GivenText(u"DejaVu Sans"), 0, 1);
  // The font made by the line above is taken up by the Object without a value. It must therefore
  // come first here, before another call makes something.
  Object const font, graphicState = CSharp_new_GraphicState(), textState = CSharp_new_TextState();
  CSharp_TextState_FontSize_set(textState, 20);
  CSharp_new_TextRun(GivenText(u"MM"), font, graphicState, textState,
                     Object(CSharp_new_Matrix__SWIG_1(1, 0, 0, 1, 100, 700)));
  // Here too the order counts: the run is taken up before CSharp_new_Text makes the next object.
  Object const run, text = CSharp_new_Text();
  CSharp_Text_AddRun__SWIG_0(text, run);
  // The letters run down from 700, so 690 is in the first one and not yet in the second. 112 is at
  // the same height but outside the column.
  Object const inFirst = CSharp_new_Point__SWIG_1(105, 690), beside = CSharp_new_Point__SWIG_1(112, 690);
  EXPECT_TRUE(CSharp_Text_PointIntersectsCharacter(text, inFirst, 0));
  EXPECT_FALSE(CSharp_Text_PointIntersectsCharacter(text, inFirst, 1));
  EXPECT_FALSE(CSharp_Text_PointIntersectsTextRun(text, beside, 0));
}

TEST_F(Texts, WordSpacingWidensTheBlanksOfAllScripts) {
  Object const font = CSharp_new_Font__SWIG_0(GivenText(u"DejaVu Sans")), graphicState = CSharp_new_GraphicState(),
               textState = CSharp_new_TextState(), matrix = CSharp_new_Matrix__SWIG_0();
  CSharp_TextState_FontSize_set(textState, 10);
  // The second text has the same two blanks between Cyrillic letters, so the spacing must not
  // depend on the script around them.
  for (char16_t const* const words : {u"a b c", u"\u0436 \u0438 \u044F"}) {
    double widths[2];
    for (int spacing : {0, 1}) {
      CSharp_TextState_WordSpacing_set(textState, spacing * 7);
      // Text and run are made anew after each change of the spacing, so the test does not rely on
      // an existing run following its state.
      Object const text = CSharp_new_Text(),
                   run = CSharp_new_TextRun(GivenText(words), font, graphicState, textState, matrix);
      CSharp_Text_AddRun__SWIG_0(text, run);
      Object const advance = CSharp_Text_GetAdvanceForTextRun(text, 0);
      widths[spacing] = CSharp_Point_H_get(advance);
    }
    // Two blanks, each 7 wider, make 14. The tolerance allows for rounding in the widths.
    EXPECT_NEAR(widths[1] - widths[0], 2 * 7, 0.01);
  }
}

TEST_F(Texts, StatesReadAsTheyWereSet) {
  Object const state = CSharp_new_TextState();
  // A new state starts with a horizontal scale of 0, whereas one read from a page whose content
  // sets none gives 100, as checked below.
  EXPECT_EQ(CSharp_TextState_HScale_get(state), 0);
  CSharp_TextState_TextRise_set(state, -2.5);
  EXPECT_EQ(CSharp_TextState_TextRise_get(state), -2.5);
  Object const run = CSharp_Text_GetRun(Open(), 0), read = CSharp_TextRun_TextState_get(run);
  EXPECT_EQ(CSharp_TextState_FontSize_get(read), 10);
  EXPECT_EQ(CSharp_TextState_CharacterSpacing_get(read), 2);
  EXPECT_EQ(CSharp_TextState_HScale_get(read), 100);
  // The widths alone, 5 + 10; the text's own advance for this run is 19.
  EXPECT_EQ(CSharp_TextRun_Advance_get(run), 15);  // without spacing
}

}  // namespace
