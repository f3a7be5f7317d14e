// Page content as callers take it apart, change it and write it back.
#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <random>

#include "engine/api/kx_extras.h"
#include "engine/api/page_pde_content.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/content/interpreter.h"
#include "engine/document/pages.h"
#include "engine/editing/element.h"
#include "engine/editing/lettering.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"
#include "tests/engine/save_support.h"
#include "tests/engine/structure_support.h"
#include "tests/engine/support.h"

namespace {

using namespace ZURIdidRead;
using namespace ZURIdidWrite;

// Builds a file with one page around the content. Objects are numbered in the order of the list,
// so the page is 3, its resources 4, the content 5 and the font F 6. References in the strings and
// calls of Object rely on these numbers, so new objects belong at the end. F has widths for A to D
// only, which several tests build on.
std::string WithContent(std::string const& content) {
  return MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
      "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources 4 0 R>>",
      "<</Font<</F 6 0 R/D 9 0 R>>/ColorSpace<</S[/Indexed/DeviceRGB 0<00FF00>]>>/Shading<</A 7 0 R/B 8 0 R>>"
      "/ExtGState<</G<</ca .5>>/H<</CA .5>>/L<</LW 5>>/N<</TR/Identity>>/M<</SMask<</S/Luminosity>>>>/T<</Font[6 0 R "
      "40]>>>>>>",
      "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream",
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 65/Widths[500 500 500 500]>>",
      "<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 9 9]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>",
      "<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 9 9]/Function<</FunctionType 2/Domain[0 1]/N 1>>/BBox[1 1 3 "
      "2]>>",
      "<</Type/Font/Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 0 0]/FirstChar 65/LastChar 65/Widths[400]"
      "/CharProcs<</A 10 0 R>>/Encoding<</Differences[65/A]>>/Resources<<>>>>",
      "<</Length 30>>stream\n400 0 d0 -200 0 900 1100 re f \nendstream",
  });
}

// The page's content after an edit, with blanks for line ends.
std::string Edited(std::string const& content, std::function<void(CoreContent)> const& edit) {
  // Takes the content through a whole round in a document of its own: acquire, edit, write,
  // release, read back. The page is written even if the edit does nothing, so an unchanged text
  // shows that writing itself keeps what it finds.
  TestDocument const document(WithContent(content));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const elements = PagePDEContent::AcquireContent(page, 0);
  edit(elements);
  PagePDEContent::WriteContent(page, 0);
  PagePDEContent::ReleaseContent(page, elements);
  std::string text = ContentSource::OfPage(Document::Of(document.doc), RARuziv::GetPageObject(page)).text;
  RARuziv::ReleasePage(page);
  while (!text.empty() && text.back() == '\n') text.pop_back();
  // Each line end becomes one blank, and blanks that were there stay, so a line end followed by a
  // blank gives two in the expected texts.
  std::replace(text.begin(), text.end(), '\n', ' ');
  return text;
}

QorObj PropertiesOf(CoreContent content) {  // of its first element
  QorObj properties;
  GetProperties(GetElement(content, 0), &properties, nullptr);
  return properties;
}

// The place is counted once the element has been taken out, and -1 means the front. In a list of
// a, b and c, moving 0 after 0 leaves b and c first, then gives b, a, c. The extra reference keeps
// the element alive while no list holds it.
void Move(CoreContent content, int32_t from, int32_t after) {
  CoreElement const element = GetElement(content, from);
  AddReference(element);
  RemoveElement(content, from);
  InsertElement(content, after, element);
  Release(element);
}

// The clone comes with a reference that belongs to this function, and it is given back once the
// list holds the copy.
void InsertCopy(CoreContent content, int32_t after) {  // of the first element
  CoreElement const copy = CloneElement(GetElement(content, 0), CloneFlags::None);
  InsertElement(content, after, copy);
  Release(copy);
}

// Has it written anew, where it is.
void Touch(CoreElement element) {
  DoubleMatrix matrix;
  GetMatrixDouble(element, &matrix);
  SetMatrixDouble(element, &matrix);
}

// The whole record is read from one element and set on the other. Both may be the same element,
// which then gets its own state set anew.
void GiveState(CoreElement from, CoreElement to) {
  CoreGraphicStateRecord state;
  GetGraphicState(from, &state, sizeof state);
  SetGraphicState(to, &state, sizeof state);
}

CoreExtGState StateOf(CoreElement element) {
  CoreGraphicStateRecord state;
  GetGraphicState(element, &state, sizeof state);
  return state.extended;
}

// Takes codes of the font, not characters, and replaces those of the first run only.
void SetText(CoreElement text, std::string_view codes) {
  SetRunBytes(GetRun(text, 0), reinterpret_cast<uint8_t const*>(codes.data()), static_cast<uint32_t>(codes.size()));
}

TEST(Elements, KeepTheOperatorsThatNobodyTouched) {
  // Expected texts are compared to the letter. Odd spellings such as 1.50, 01 and .50 would not
  // survive being written anew, so they show which operators were copied as they stood.
  struct {
    char const* before;
    std::function<void(CoreContent)> edit;
    char const* after;
  } const kCases[] = {
      {"1.50 0 0 1.0 0 0 cm 0 0 1 1 re f", [](CoreContent) {}, "1.50 0 0 1.0 0 0 cm 0 0 1 1 re f"},
      // What stands between untouched neighbours stays, also what nobody understands.
      {"01 g 0 0 1 1 re f %c\n bar .50 w 2 2 m 3 3.0 l S 4 4 1 1 re f", [](CoreContent c) { RemoveElement(c, 2); },
       "01 g 0 0 1 1 re f %c  bar .50 w 2 2 m 3 3.0 l S"},
      // An element that goes takes no state along.
      {"1 g 0 0 1 1 re f .50 g 2 2 1 1 re f q 3 w 4 4 1 1 re f Q", [](CoreContent c) { RemoveElement(c, 1); },
       "1 g 0 0 1 1 re f .50 g q 3 w 4 4 1 1 re f Q"},
      {"q 0 0 5 5 re W n 0 0 9 9 re f Q 1 1 1 1 re f", [](CoreContent c) { Move(c, 1, -1); },
       "1 1 1 1 re f q 0 0 5 5 re W n 0 0 9 9 re f Q"},
      // Back over a state that no "Q" undoes.
      {"0 0 1 1 re f 1 g 2 2 1 1 re f", [](CoreContent c) { Move(c, 1, -1); }, "q 1 g 2 2 1 1 re f Q q 0 0 1 1 re f Q"},
      {"W 0 0 5 5 re n 1 g 0 0 9 9 re f 1 1 1 1 re f", [](CoreContent c) { RemoveElement(c, 0); },
       "W 0 0 5 5 re n 1 g 1 1 1 1 re f"},
      {"0 0 1 1 re f BT /F 9 Tf 1 0 0 1 5 5 Tm (A) Tj ( B) ' ET Q Q 2 2 1 1 re f",
       [](CoreContent c) { RemoveElement(c, 0); }, "BT /F 9 Tf 1 0 0 1 5 5 Tm (A) Tj ( B) ' ET   2 2 1 1 re f"},
  };
  for (auto const& test : kCases) EXPECT_EQ(Edited(test.before, test.edit), test.after);
}

TEST(Elements, TakeTheResourcesAlongThatTheyAloneNamed) {
  // H is named for the second rectangle alone, so it goes with it. G and M still have something to
  // draw, and L stays although the content has never named it.
  TestDocument const document(WithContent("/G gs 0 0 1 1 re f q /H gs 2 2 1 1 re f Q q /M gs 3 3 1 1 re f Q"));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  // Any object will do as a thumbnail here. Writing changed content has to drop it, since the
  // small picture would no longer show what the page does.
  PutEntry(RARuziv::GetPageObject(page), Names::Thumb, document.Object(5));
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);
  RemoveElement(content, 1);
  PagePDEContent::WriteContent(page, 0);
  PagePDEContent::ReleaseContent(page, content);
  EXPECT_FALSE(HasEntry(RARuziv::GetPageObject(page), Names::Thumb));
  QorObj const states = GetEntry(GetEntry(RARuziv::GetPageObject(page), Names::Resources), Names::ExtGState);
  for (char const* const name : {"G", "L", "M"}) EXPECT_TRUE(HasEntry(states, Name(name))) << name;
  EXPECT_FALSE(HasEntry(states, Name("H")));
  RARuziv::ReleasePage(page);
}

// What is written still refers to it.
TEST(Elements, AreReadAndWrittenBesideAMalformedFont) {
  std::string file = WithContent("BT /F 9 Tf (A) Tj ET 0 0 1 1 re f");
  std::string const name = "/BaseFont/Helvetica", malformed = "/BaseFont \xC8\x35 0 R   ";
  // Both strings have 19 bytes, so nothing behind them moves and the offsets in the file stay
  // right.
  file.replace(file.find(name), name.size(), malformed);
  TestDocument const document(file);
  ThrowErrors const throws;
  // Makes sure that the font really cannot be read, without which the rest would prove nothing.
  EXPECT_FAILS(Damaged, Qor::TypeOf(document.Object(6)));
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const elements = PagePDEContent::AcquireContent(page, 0);
  ASSERT_EQ(2, GetElementCount(elements));
  // Only the rectangle is changed, so that the page gets written while the text before it stays as
  // it was.
  Touch(GetElement(elements, 1));
  PagePDEContent::WriteContent(page, 0);
  PagePDEContent::ReleaseContent(page, elements);
  ContentSource const written = ContentSource::OfPage(Document::Of(document.doc), RARuziv::GetPageObject(page));
  RARuziv::ReleasePage(page);
  EXPECT_NE(std::string::npos, written.text.find("/F 9 Tf (A) Tj")) << written.text;
  EXPECT_TRUE(HasEntry(GetEntry(written.resources, MakeAtom("Font")), MakeAtom("F")));
}

TEST(Elements, AreWrittenAsTheyWereChanged) {
  // The widths in F are 500, so a letter at size 9 advances by 500 / 1000 * 9 = 4.5, which
  // explains many numbers below. Adjustments count the other way: at size 10, -1000 before A and
  // -500 after it make 10 + 5 + 5 = 20, where B begins. What is written anew keeps its state
  // between q and Q, so that neighbours don't notice.
  struct {
    char const* before;
    std::function<void(CoreContent)> edit;
    char const* after;
  } const kCases[] = {
      {"2 0 0 2 0 0 cm 1 1 2 2 re f 5 5 1 1 re f",
       [](CoreContent c) {
         // The element's matrix includes what is set around it. Its shift of 6 stands under a
         // scale of 2 that stays in force, so the operator written for it says 6 / 2 = 3.
         FixedMatrix const moved{Fixed::Whole(2), {}, {}, Fixed::Whole(2), Fixed::Whole(6), {}};
         SetMatrix(GetElement(c, 0), &moved);
       },
       "2 0 0 2 0 0 cm q 1 0 0 1 3 0 cm 1 1 2 2 re f Q 5 5 1 1 re f"},
      {"3 w 0 0 m 9 9 l S",
       [](CoreContent c) {
         CoreGraphicStateRecord state;
         GetGraphicState(GetElement(c, 0), &state, sizeof state);
         // The width comes out as "5 w". The cap and join set next lie outside the values that PDF
         // knows, and no operator is written for them.
         state.lineWidth = Fixed::Whole(5);
         state.lineCap = LineCap(5), state.lineJoin = LineJoin(-1);  // which mean nothing
         SetGraphicState(GetElement(c, 0), &state, sizeof state);
       },
       "3 w q 5 w 0 0 m 9 9 l S Q"},
      // A line that begins nowhere would not be drawn.
      {"0 0 m 9 9 l S",
       [](CoreContent c) {
         // Each 1 stands for a line and is followed by its end point. As no move comes before the
         // first line, one to its end, 5 5, is written in front.
         double const lines[] = {1, 5, 5, 1, 9, 5};
         SetPathNumbers(GetElement(c, 0), lines, std::size(lines));
       },
       "q 5 5 m 5 5 l 9 5 l S Q"},
      // A new element knows nothing of the state that it comes into.
      {"1 g 0 0 1 1 re f 2 2 1 1 re f",
       [](CoreContent c) {
         // The path has the default state, which is black. So the "1 g" of the first rectangle has
         // to end before it, and is said again for the one after it.
         CoreElement const path = CreatePath();
         AddSegment(path, PathOperator::Rect, Fixed::Whole(4), Fixed::Whole(4), Fixed::Whole(1), Fixed::Whole(1), {},
                    {});
         SetPaintOp(path, PaintOp::Fill);
         InsertElement(c, 0, path);
         Release(path);
       },
       "q 1 g 0 0 1 1 re f Q q q 4 4 1 1 re f Q 1 g 2 2 1 1 re f Q"},
      {"BT /F 9 Tf 1 0 0 1 5 5 Tm (AB) Tj ET", [](CoreContent c) { SplitRun(GetElement(c, 0), 1); },
       "/F 9 Tf q BT 1 0 0 1 5 5 Tm [(A)] TJ 4.5 0 Td [(B)] TJ ET Q"},
      {"BT /F 1 Tf 11 0 0 11 5 5 Tm (A) Tj 11 0 0 11 9 8 Tm (B) Tj ET", [](CoreContent c) { Touch(GetElement(c, 0)); },
       "/F 1 Tf q BT 11 0 0 11 5 5 Tm [(A)] TJ 11 0 0 11 9 8 Tm [(B)] TJ ET Q"},
      // Where spacing comes first, nothing moves either.
      {"BT /F 10 Tf [-1000(A)-500(B)] TJ ET", [](CoreContent c) { SplitRun(GetElement(c, 0), 1); },
       "/F 10 Tf q BT 1 0 0 1 0 0 Tm [()-1000(A)-500] TJ 20 0 Td [(B)] TJ ET Q"},
      // A text object stays one, and says only what changes in it, but for what clips.
      {"/G gs BT /F 9 Tf 1 g (A) Tj 3 w 2 Ts (B) Tj 0 g /G gs 1 0 0 1 5 5 Tm (C) Tj 7 Tr (D) Tj ET",
       [](CoreContent c) { Touch(GetElement(c, 0)); },
       "/G gs /F 9 Tf 1 g q BT 1 0 0 1 0 0 Tm [(A)] TJ 3 w 2 Ts 4.5 0 Td [(B)] TJ 0 g 0.5 5 Td [(C)] TJ ET Q "
       "3 w 2 Ts 0 g /G gs 7 Tr q BT 1 0 0 1 9.5 5 Tm [(D)] TJ ET Q"},
      // New text keeps the blanks around what stays, but those that it brings itself.
      {"BT /F 9 Tf [(AB)-278(CD)-278(DD)] TJ ET", [](CoreContent c) { SetText(GetElement(c, 0), "ABADD"); },
       "/F 9 Tf q BT 1 0 0 1 0 0 Tm [(AB)-278(A)-278(DD)] TJ ET Q"},
      {"BT /F 9 Tf [(AB)-278(CD)-278(DD)] TJ ET", [](CoreContent c) { SetText(GetElement(c, 0), "AB A DD"); },
       "/F 9 Tf q BT /NF1 9 Tf 1 0 0 1 0 0 Tm [(AB)( A )(DD)] TJ ET Q"},
      // So do longer stretches between changes.
      {"BT /F 9 Tf [(CAB)-278(BAC)-278(ABBAC)] TJ ET", [](CoreContent c) { SetText(GetElement(c, 0), "DABBACABBAD"); },
       "/F 9 Tf q BT 1 0 0 1 0 0 Tm [(DAB)-278(BAC)-278(ABBAD)] TJ ET Q"},
      // This operator sets the spacing as well.
      {"BT /F 9 Tf 3 2 (A) \" ET 0 0 1 1 re f", [](CoreContent c) { Touch(GetElement(c, 0)); },
       "/F 9 Tf 3 Tw 2 Tc q BT 1 0 0 1 0 0 Tm [(A)] TJ ET Q 0 0 1 1 re f"},
      // Text outside a text object lies where some operator before it has moved it.
      {"/F 1 Tf 9 0 0 9 5 5 Tm 0 0 1 1 re f /A BMC (A) Tj EMC 2 2 1 1 re f", [](CoreContent c) { RemoveElement(c, 0); },
       "/F 1 Tf q /A BMC BT 9 0 0 9 5 5 Tm [(A)] TJ ET EMC Q 2 2 1 1 re f"},
      // A mark ends before the state of its text: readers give what it says the size that they find there.
      {"/S <</ActualText(B)>> BDC BT /F 9 Tf (A) Tj ET EMC",
       [](CoreContent c) { Touch(GetElement(GetContainerContent(GetElement(c, 0)), 0)); },
       "/F 9 Tf q /S<</ActualText(B)>> BDC BT 1 0 0 1 0 0 Tm [(A)] TJ ET EMC Q"},
      // What stands within a path goes without it, and the path stays whole, also one that clips.
      {"1 g 0 0 m BT /F 9 Tf (A) Tj ET 5 5 l f 2 2 1 1 re f", [](CoreContent c) { RemoveElement(c, 0); },
       "1 g /F 9 Tf q 0 0 m 5 5 l f Q 2 2 1 1 re f"},
      {"0 0 m BT /F 9 Tf (A) Tj ET 5 5 l W n 2 2 1 1 re f 3 3 1 1 re f", [](CoreContent c) { RemoveElement(c, 1); },
       "/F 9 Tf q BT 1 0 0 1 0 0 Tm [(A)] TJ ET Q 0 0 m 5 5 l W n 3 3 1 1 re f"},
      // A font that is missing.
      {"BT /X 9 Tf (A) Tj ET", [](CoreContent c) { Touch(GetElement(c, 0)); },
       "/X 9 Tf q BT 1 0 0 1 0 0 Tm [(A)] TJ ET Q"},
      // What lacks numbers, or names nothing, leaves what was set before it.
      {"3 w w 1 0 0 RG /None CS /F 9 Tf /F Tf 5 Tf 0 0 m 9 9 l S BT (A) Tj ET",
       [](CoreContent c) { Touch(GetElement(c, 0)), Touch(GetElement(c, 1)); },
       "3 w 1 0 0 RG /F 9 Tf q 0 0 m 9 9 l S Q q BT 1 0 0 1 0 0 Tm [(A)] TJ ET Q"},
      // Callers change the state that two dictionaries make together.
      {"/G gs /H gs 0 0 1 1 re f", [](CoreContent c) { SetFillOpacity(StateOf(GetElement(c, 0)), Fixed::Whole(0)); },
       "q /NG1 gs 0 0 1 1 re f Q"},
      // Elements that were given the states of others share a name where these say the same.
      {"/G gs /H gs 0 0 1 1 re f /G gs /H gs 2 2 1 1 re f",
       [](CoreContent c) {
         // Both elements get states of their own, which are then changed alike. Two objects that
         // say the same must come out under the one name NG1.
         for (int32_t const i : {0, 1}) {
           GiveState(GetElement(c, i), GetElement(c, i));
           SetFillOpacity(StateOf(GetElement(c, i)), Fixed::Whole(0));
         }
       },
       "q /NG1 gs 0 0 1 1 re f Q q /NG1 gs 2 2 1 1 re f Q"},
      // New names are none that damaged content has.
      {"/GS1 gs 0 0 1 1 re f /G gs 2 2 1 1 re f", [](CoreContent c) { SetClip(GetElement(c, 1), CoreClip()); },
       "q /GS1 gs 0 0 1 1 re f Q q q /NG1 gs 2 2 1 1 re f Q Q"},
      // The clip of a text is for all runs, also for those that come later.
      {"0 0 5 5 re W n BT /F 9 Tf (A) Tj (B) Tj ET",
       [](CoreContent c) {
         // The new rectangle joins the clip that the text already has, so both cut it. Then all
         // runs go, and B alone comes back: it must fall under both clips, and keep its place 4.5
         // behind the start, where A used to end.
         CoreElement const text = GetElement(c, 0), path = CreatePath();
         AddSegment(path, PathOperator::Rect, {}, {}, Fixed::Whole(3), Fixed::Whole(3), {}, {});
         InsertClipElement(GetClip(text), ContentPosition::Last, path);
         Release(path);
         CoreElement const run = GetRun(text, 1);
         // Without a reference of its own, the run could vanish with its removal, before it is
         // inserted again.
         AddReference(run);
         RemoveRuns(text, 0, 2);
         InsertRun(text, 0, run);
         Release(run);
       },
       "q 0 0 5 5 re W n 0 0 3 3 re W n BT /F 9 Tf 1 0 0 1 4.5 0 Tm [(B)] TJ ET Q"},
      // Else one of another text stays where it can be seen.
      {"q 0 0 5 5 re W n BT /F 9 Tf (A) Tj ET Q q 9 0 5 5 re W n BT /F 9 Tf 9 0 Td (B) Tj ET Q",
       [](CoreContent c) {
         // The run lies at 9 0, which the clip of the text that receives it would cut away. So it
         // is written under the clip that it came with, 9 0 5 5, in a text object of its own.
         CoreElement const run = GetRun(GetElement(c, 1), 0);
         AddReference(run);
         RemoveRuns(GetElement(c, 1), 0, 1);
         InsertRun(GetElement(c, 0), 0, run);
         Release(run);
       },
       "q 0 0 5 5 re W n /F 9 Tf BT 1 0 0 1 0 0 Tm [(A)] TJ ET Q q 9 0 5 5 re W n /F 9 Tf q BT 1 0 0 1 9 0 Tm [(B)] TJ "
       "ET Q Q"},
      // A new clip takes the text out of the state that named its font.
      {"/F 9 Tf BT (A) Tj ET", [](CoreContent c) { SetClip(GetElement(c, 0), CoreClip()); },
       "q BT /F 9 Tf 1 0 0 1 0 0 Tm [(A)] TJ ET Q"},
      // Copies without their state are black and whole, also deep inside.
      {"/A BMC 0 0 5 5 re W n 1 g 3 w 2 0 0 2 0 0 cm 0 0 1 1 re f BT /F 9 Tf (A) Tj ET EMC",
       [](CoreContent c) {
         // The copy leaves behind the clip, the white and the line width, but not its matrix or
         // font, without which it would lie elsewhere or show nothing. The container's two
         // elements each say their matrix again.
         CoreElement const copy = CloneElement(GetElement(c, 0), CloneFlags::NoGraphicState);
         RemoveElement(c, 0);
         InsertElement(c, 0, copy);
         Release(copy);
       },
       "/A BMC q 2 0 0 2 0 0 cm 0 0 1 1 re f Q q 2 0 0 2 0 0 cm BT /F 9 Tf 1 0 0 1 0 0 Tm [(A)] TJ ET Q EMC"},
      // A soft mask stays where it was set, and what follows "gs" still overrides it.
      {"2 0 0 2 0 0 cm /M gs 1 0 0 1 3 0 cm 0 0 1 1 re f", [](CoreContent c) { SetClip(GetElement(c, 0), CoreClip()); },
       "q 2 0 0 2 0 0 cm /NG1 gs 1 0 0 1 3 0 cm 0 0 1 1 re f Q"},
      // So it does for an element that takes the state from another one.
      {"/M gs 0 0 1 1 re f q 2 0 0 2 0 0 cm /G gs 0 0 1 1 re f Q",
       [](CoreContent c) {
         // The receiver keeps its own matrix. The mask was set before any scaling, so its "gs" has
         // to come before the "cm" of the element that takes it over.
         GiveState(GetElement(c, 0), GetElement(c, 1));
         RemoveElement(c, 0);
       },
       "q /NG1 gs 2 0 0 2 0 0 cm 0 0 1 1 re f Q"},
      // That may also have a font, wide lines and many dashes.
      {"q /T gs BT (A) Tj ET Q BT /F 9 Tf (B) Tj ET",
       [](CoreContent c) {
         // The first run has its font from the state T, at size 40. The other run keeps F at 9, so
         // its "Tf" must follow the "gs", which would override it otherwise.
         GiveState(GetRun(GetElement(c, 0), 0), GetRun(GetElement(c, 1), 0));
         RemoveElement(c, 0);
       },
       "/F 9 Tf q /NG1 gs BT /F 9 Tf 1 0 0 1 0 0 Tm [(B)] TJ ET Q"},
      {"40000 w [1 2 3 4 5 6 7 8 9 1 2 3 4] 0 d 0 0 m 9 9 l S 1 w [] 0 d 0 0 m 5 5 l S",
       [](CoreContent c) {
         // The width of 40000 exceeds what the record's fixed-point number can hold, which ends
         // below 32768, and there are 13 dashes. Both must arrive whole although they travel by
         // way of the record.
         GiveState(GetElement(c, 0), GetElement(c, 1));
         RemoveElement(c, 0);
       },
       "1 w [] 0 d q 40000 w [1 2 3 4 5 6 7 8 9 1 2 3 4 ] 0 d 0 0 m 5 5 l S Q"},
      {"/L gs 1 w 0 0 m 9 9 l S", [](CoreContent c) { SetClip(GetElement(c, 0), CoreClip()); },
       "q /NG1 gs 1 w 0 0 m 9 9 l S Q"},
      // A container's clip cuts all that is in it, and keeps doing so where the outermost state begins anew.
      {"/A BMC 0 0 1 1 re f 1 g 2 2 1 1 re f EMC 3 3 1 1 re f",
       [](CoreContent c) {
         // The two rectangles change places, so white comes first and must not last for the one
         // after it. That breaks the content into two states, and the container's clip has to be
         // set in each.
         CoreContent const inside = GetContainerContent(GetElement(c, 0));
         Move(inside, 1, -1);
         CoreElement const path = CreatePath();
         AddSegment(path, PathOperator::Rect, {}, {}, Fixed::Whole(5), Fixed::Whole(5), {}, {});
         CoreClip const clip = CreateClip();
         InsertClipElement(clip, 0, path);
         SetClip(GetElement(c, 0), clip);
         Release(path);
         Release(clip);
       },
       "/A BMC q 0 0 5 5 re W n 1 g 2 2 1 1 re f Q q 0 0 5 5 re W n 0 0 1 1 re f Q EMC 1 g 3 3 1 1 re f"},
      {"/P <</MCID 0>> BDC 0 0 1 1 re f EMC", [](CoreContent c) { SetTag(GetElement(c, 0), Name("Span")); },
       "/Span<</MCID 0>> BDC 0 0 1 1 re f EMC"},
      // Properties that stand in the content: looking changes nothing.
      {"/P <</MCID 0 >> BDC 0 0 1 1 re f EMC", [](CoreContent c) { PropertiesOf(c); },
       "/P <</MCID 0 >> BDC 0 0 1 1 re f EMC"},
      {"/P <</MCID 0 >> BDC 0 0 1 1 re f EMC",
       [](CoreContent c) { PutEntry(PropertiesOf(c), Names::ActualText, NewString({}, "en")); },
       "/P<</MCID 0/ActualText(en)>> BDC 0 0 1 1 re f EMC"},
      {"/P <</MCID 0 >> BDC 0 0 1 1 re f EMC",
       [](CoreContent c) {
         // The properties are looked at before the copy is made, so both elements could end up
         // with the same object. The number given to the copy must not reach the original, which
         // even keeps its blank behind the 0.
         PropertiesOf(c);
         CoreElement const copy = CloneElement(GetElement(c, 0), CloneFlags::None);
         QorObj properties;
         GetProperties(copy, &properties, nullptr);
         PutEntry(properties, Names::MCID, NewInteger({}, 1));
         InsertElement(c, 0, copy);
         Release(copy);
       },
       "/P <</MCID 0 >> BDC 0 0 1 1 re f EMC /P<</MCID 1>> BDC 0 0 1 1 re f EMC"},
      // What a mark says in place of its text goes with that text.
      {"/S <</ActualText(AB)>> BDC BT /F 9 Tf (A) Tj (B) ' ET 0 0 1 1 re f EMC",
       [](CoreContent c) { RemoveElement(GetContainerContent(GetElement(c, 0)), 0); },
       "/S<<>> BDC /F 9 Tf 0 0 1 1 re f EMC"},
      {"/S <</ActualText(AB)>> BDC BT /F 9 Tf (A) Tj (B) ' ET 0 0 1 1 re f EMC",
       [](CoreContent c) { RemoveElement(GetContainerContent(GetElement(c, 0)), 1); },
       "/S<</ActualText(AB)>> BDC BT /F 9 Tf (A) Tj (B) ' ET EMC"},
      // Each number is for one mark: the original's, or the first copy's.
      {"/S BMC /P <</MCID 0/Lang(en)>> BDC 0 0 1 1 re f EMC EMC", [](CoreContent c) { InsertCopy(c, -1); },
       "/S BMC /P<</Lang(en)>> BDC 0 0 1 1 re f EMC EMC /S BMC /P <</MCID 0/Lang(en)>> BDC 0 0 1 1 re f EMC EMC"},
      {"/P <</MCID 0>> BDC 0 0 1 1 re f EMC",
       [](CoreContent c) {
         // Makes three equal marks and then removes the original. The first copy may now have the
         // number 0, and the second gets none, as a number stands for one mark on a page.
         for (int i : {0, 1}) InsertCopy(c, i);
         RemoveElement(c, 0);
       },
       "/P<</MCID 0>> BDC 0 0 1 1 re f EMC /P<<>> BDC 0 0 1 1 re f EMC"},
      // The outline that makes letters bold is as thick in another text.
      {"q .5 0 0 .5 0 0 cm 4 w 2 Tr BT /F 9 Tf (A) Tj ET Q BT /F 9 Tf (B) Tj ET",
       [](CoreContent c) { GiveState(GetRun(GetElement(c, 0), 0), GetRun(GetElement(c, 1), 0)); },
       "q .5 0 0 .5 0 0 cm 4 w 2 Tr BT /F 9 Tf (A) Tj ET Q /F 9 Tf q 2 w BT 1 0 0 1 0 0 Tm [(B)] TJ ET Q"},
      // One operator sets the spacing and shows text.
      {"BT /F 9 Tf (A) Tj 3 2 (B) \" ET",
       [](CoreContent c) {
         // The first operand is the spacing of words and the second that of characters. Looking at
         // them must not split the operator, so the text has to come back as it was.
         CoreTextStateRecord state;
         GetRunTextState(GetRun(GetElement(c, 0), 1), &state, sizeof state);
         EXPECT_EQ(state.wordSpacing, Fixed::Whole(3));
         EXPECT_EQ(state.characterSpacing, Fixed::Whole(2));
       },
       "BT /F 9 Tf (A) Tj 3 2 (B) \" ET"},
  };
  // Each case has a document of its own, so names such as NG1 begin at 1 again and no case depends
  // on the one before it.
  for (auto const& test : kCases) EXPECT_EQ(Edited(test.before, test.edit), test.after);
}

// Whatever way leads from one state to the next.
// Readers for the blind would go on telling it.
TEST(Elements, LeaveNoTextInTheirTagsThatWasReplaced) {
  ThrowErrors const throws;
  std::string content;
  // Makes four marks with the numbers 0 to 3. The structure elements 8 to 11 refer to them in this
  // order, and 7 holds those four.
  for (int i = 0; i < 4; i++) content += "/P <</MCID " + std::to_string(i) + ">> BDC BT /F 9 Tf (AB) Tj ET EMC ";
  std::string const tag = "<</P 7 0 R/Pg 3 0 R/K ";
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 99 99]>>",
       "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<</Font<</F 5 0 R>>>>>>",
       "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream",
       "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>", "<</Type/StructTreeRoot/K 7 0 R>>",
       "<</P 6 0 R/S/Document/ActualText(all)/Alt(all)/K[8 0 R 9 0 R 10 0 R 11 0 R]>>",
       tag + "0/S/P/ActualText(AB)/E(Alpha Beta)>>", tag + "1/S/Span/Alt(AB)>>", tag + "2/S/Figure/Alt(a house)>>",
       tag + "3/S/P/ActualText(AB)>>"}));
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const elements = PagePDEContent::AcquireContent(page, 0);
  // The last mark keeps its text, so that object 11 shows what must not be touched.
  for (int i = 0; i < 3; i++) SetText(GetElement(GetContainerContent(GetElement(elements, i)), 0), "BA");
  PagePDEContent::WriteContent(page, 0);
  PagePDEContent::ReleaseContent(page, elements);
  RARuziv::ReleasePage(page);
  Folder const folder;
  // The tags are looked at after saving, but in the document that is still open and not in the
  // copy.
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "copy.pdf"));
  std::string texts;
  for (int32_t number = 7; number < 12; number++) {
    for (char const* key : {"ActualText", "E", "Alt"}) {
      if (HasEntry(document.Object(number), MakeAtom(key))) texts += std::to_string(number) + key + ' ';
    }
  }
  // Object 7 loses its ActualText, as texts below it have changed, and 8 loses both ActualText and
  // E. The Alt of the Span 9 goes too. That of the Figure 10 describes a picture and stays, as
  // does that of 7, and 11 keeps everything.
  EXPECT_EQ("7Alt 10Alt 11ActualText ", texts);
}

TEST(Elements, CanComeInAnyOrder) {
  constexpr int32_t kCount = 300;
  std::string content;
  for (int i = 0; i < kCount; i++) {
    // Each path begins at its own number, from which its whole state can be worked out however far
    // it is moved. Number 14 has a flatness of 14, a shift of -3 * 15 = -45 and, being a multiple
    // of 7, a miter limit of 14 instead of the default 10.
    std::string const path = std::to_string(i) + " 0 1 1 re f ", number = std::to_string(i);
    // The state L sets a line width of 5, which the operator behind it overrides, so a "gs"
    // written too late shows up as a 5. The second time changes nothing and must do no harm.
    if (i == 50 || i == 150) content += "/L gs 7 w ";
    // This stands outside "q" and "Q", so the shifts add up from one path to the next.
    content += "1 0 0 1 0 -3 cm " + number + " i ";
    content += i % 7 ? path : "q " + number + " M " + path + "Q ";
  }
  std::string const shuffled = Edited(content, [](CoreContent elements) {
    std::minstd_rand random;
    // Numbers go from 0 to 298. The place is counted in a list that has just lost one element,
    // where 298 is the last one. The generator has its default seed, so each run of the test does
    // the same.
    auto const any = [&random] { return static_cast<int32_t>(random() % (kCount - 1)); };
    for (int32_t i = 0; i < kCount; i++) Move(elements, any(), any());
  });
  // Elements out of order need their state said again. This keeps the cost bounded: the text may
  // grow, but not to three times its length.
  EXPECT_LT(shuffled.size(), 3 * content.size());
  struct Seen : Sink {
    void TakePath(PaintedPath const& path) override {
      // The path's first number is the left edge of its rectangle, and so tells which path this
      // is.
      double const number = path.path.numbers[0];
      EXPECT_EQ(path.state.flatness, number);
      EXPECT_EQ(path.state.line.width, number < 50 ? 1 : 7) << number;
      EXPECT_EQ(path.state.line.miterLimit, static_cast<int>(number) % 7 ? 10 : number);
      EXPECT_EQ(path.state.matrix.f, -3 * (number + 1));
      count++;
    }
    int32_t count = 0;
  } seen;
  TestDocument const document(WithContent(shuffled));
  // The shuffled content is run like that of any page, in a new document with the same resources.
  // Object 3 is its page.
  Interpreter(Document::Of(document.doc), seen).RunPage(document.Object(3));
  EXPECT_EQ(seen.count, kCount);
}

TEST(Elements, DoNotGrowWithEachChange) {
  std::string const first =
      "q 0.0002441406 0 0 0.0002441406 0 0 cm 0 0 9000 9000 re f Q "
      "/G gs 5 w 0 0 9 9 re S q 0 0 5 5 re W n 1 1 9 9 re S 2 2 9 9 re S Q BT /F 9 Tf (A) Tj (B) Tj ET";
  std::string text = first;
  std::vector<size_t> lengths;
  for (int i = 0; i < 6; i++) {
    // Each round starts from what the last one has written. Even rounds subtract 1 and set a width
    // of 2, odd ones add 1 and set 3, so rounds 3 and 5 leave the same state. Were changes wrapped
    // around older ones, the later text would be longer.
    text = Edited(text, [i](CoreContent content) {
      for (int32_t j = 0; j < GetElementCount(content); j++) {
        CoreElement const element = GetElement(content, j);
        FixedMatrix matrix;
        GetMatrix(element, &matrix);
        // The raw number counts in 65536ths, so 0x10000 is 1.
        matrix.h.raw += i % 2 ? 0x10000 : -0x10000;
        SetMatrix(element, &matrix);
        CoreGraphicStateRecord state;
        // Where no state can be read, only the matrix changes.
        if (!GetGraphicState(element, &state, sizeof state)) continue;
        state.lineWidth = Fixed::Whole(static_cast<int16_t>(2 + i % 2));
        SetGraphicState(element, &state, sizeof state);
      }
    });
    lengths.push_back(text.size());
  }
  EXPECT_EQ(lengths[5], lengths[3]) << text;
  // A scale this small has to be written with more than the usual six decimals, which would leave
  // only 0.000244 of it.
  EXPECT_NE(text.find("0.000244141 0 0 0.000244141 0 0 cm"), std::string::npos) << text;
}

TEST(Elements, HaveTheDefaultColorSpacesOfTheirPage) {
  TestDocument const document(WithContent("/A BMC EMC"));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  Atom const key = Name("DefaultGray"), family = Name("DeviceGray");
  CoreColorSpace const gray = CreateNamedColorSpace(family);
  {
    CoreContent const content = PagePDEContent::AcquireContent(page, 0);
    // The page names no default color space at first, and the answer is then null rather than an
    // error.
    EXPECT_FALSE(GetDefaultColorSpace(content, key));
    SetDefaultColorSpace(content, key, gray);
    PagePDEContent::WriteContent(page, 0);
    PagePDEContent::ReleaseContent(page, content);
  }
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);
  // The content was written, released and acquired anew, and still answers with the same object.
  EXPECT_EQ(GetDefaultColorSpace(content, key), gray);
  SetDefaultColorSpace(GetContainerContent(GetElement(content, 0)), key, gray);
  // Marked content has no resources in a file, so a default that is set on a container cannot be
  // written. The write has to fail rather than lose it silently, and the content must still be
  // released afterwards.
  EXPECT_FAILS(Unsupported, PagePDEContent::WriteContent(page, 0));
  PagePDEContent::ReleaseContent(page, content);
  RARuziv::ReleasePage(page);
}

// A color space that was made for one document comes along into others, also once that is closed.
TEST(Elements, BringTheirSpotColors) {
  ThrowErrors const throws;
  std::optional<TestDocument> origin(WithContent(""));
  QorObj const object =
      NewFromText("[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .2 .8 .1]>>]");
  QorObj const own = Copy(object, RARuziv::GetObjectStore(*origin), Indirect::Yes);
  // The color space is made from an object in the first document's store, and then used in three
  // others.
  CoreColorSpace const space = CreateColorSpaceFromObject(&own);
  Folder const folder;
  for (char const* const name : {"a.pdf", "b.pdf", "c.pdf"}) {
    // The origin is closed before the last round, so the color space can no longer rely on its
    // store there.
    if (name[0] == 'c') origin.reset();
    TestDocument const document(WithContent("1 1 2 2 re f"));
    CorePage const page = RARuziv::AcquirePage(document, 0);
    CoreContent const content = PagePDEContent::AcquireContent(page, 0);
    CoreElement const path = GetElement(content, 0);
    CoreGraphicStateRecord state;
    GetGraphicState(path, &state, sizeof state);
    state.fill.space = space;
    state.fill.components[0] = Fixed::Whole(1);
    SetGraphicState(path, &state, sizeof state);
    PagePDEContent::WriteContent(page, 0);
    PagePDEContent::ReleaseContent(page, content);
    RARuziv::ReleasePage(page);
    std::string const file = folder / name;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy | SaveFlags::Uncompressed, file));
    EXPECT_NE(ReadFile(file).find("/Separation/Gold"), std::string::npos);
    // The output of qpdf is dropped and its exit code printed in its place, so a lone 0 means that
    // it found neither errors nor warnings.
    EXPECT_EQ(OutputOfTool("qpdf --check '" + file + "' >/dev/null 2>&1; echo $?"), "0\n");
    EXPECT_NE(OutputOfTool("mutool draw -F trace '" + file + "'").find("Gold"), std::string::npos);
  }
  // The document has got a copy, so the object made from text still has to be destroyed here.
  Destroy(object);
}

// Inline images name theirs as the content around them does.
TEST(Elements, BringTheColorSpacesOfInlineImages) {
  ThrowErrors const throws;
  TestDocument const origin(WithContent("BI /W 1 /H 1 /BPC 8 /CS /S ID \1 EI"));
  CorePage const page = RARuziv::AcquirePage(origin, 0);
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);
  CoreContent const others = CreateContent();
  // The image is now in two lists, that of its page and this one. The form made from the second
  // must not depend on the page's resources.
  InsertElement(others, ContentPosition::Last, GetElement(content, 0));
  CoreContentRecord const info;
  QorObj form, resources;
  // The image names its color space S, which only the page knows. In the form, the same space gets
  // the new name NC1, and the image's dictionary has to say that instead.
  CreateFormObject(others, info.kind, &info, sizeof info, RARuziv::GetObjectStore(origin), nullptr, &form, &resources);
  EXPECT_EQ(ContentSource::OfStream(form).text, "q\nBI /W 1 /H 1 /BPC 8 /CS /NC1 ID \1\nEI\nQ\n");
  // The four items are those of the page's Indexed array, so the color space itself came along and
  // not just its name.
  EXPECT_EQ(CountItems(GetEntry(GetEntry(resources, Names::ColorSpace), Name("NC1"))), 4);
  Release(others);
  PagePDEContent::ReleaseContent(page, content);
  RARuziv::ReleasePage(page);
}

// Where their page says what these mean, and their new place does not.
TEST(Elements, KeepTheMeaningOfDeviceColors) {
  std::string const content =
      "/A sh 1 g /I Do BI /W 1 /H 1 /BPC 8 /CS /G ID \1 EI /F Do /Pattern cs /P scn 0 0 1 1 re f";
  // Through DefaultGray, the page makes DeviceGray mean a CalGray space. The form built below has
  // no such default, so each gray that goes there must name CalGray itself.
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ColorSpace<</DefaultGray[/CalGray<</WhitePoint[1 1 1]>>]"
      "/N[/Indexed/DeviceGray 0<80>]>>/Shading<</A 5 0 R>>/XObject<</I 6 0 R/F 7 0 R>>/Pattern<</P<</PatternType "
      "2/Shading 5 0 "
      "R>>>>>>>>",
      "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream",
      "<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 9 9]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>",
      "<</Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/N/Length 1>>stream\n"
      "0\nendstream",
      "<</Subtype/Form/BBox[0 0 9 9]/Resources<<>>/Length 2>>stream\n\nendstream",
  }));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const elements = PagePDEContent::AcquireContent(page, 0), others = CreateContent();
  // In the page's order these are a gradient, an image, an inline image, a form and a path filled
  // with a pattern. The image goes in twice and must get one name for both, NX1. The inline one
  // becomes an object of its own, NX2.
  for (int32_t const i : {0, 1, 2, 4, 1, 3}) InsertElement(others, ContentPosition::Last, GetElement(elements, i));
  CoreContentRecord const info;
  QorObj form, resources;
  CreateFormObject(others, info.kind, &info, sizeof info, RARuziv::GetObjectStore(document), nullptr, &form,
                   &resources);
  EXPECT_EQ(ContentSource::OfStream(form).text,
            "q\n/NS1 sh\nQ\nq\n/NC1 cs 1 scn\n/NX1 Do\nQ\nq\n/NC1 cs 1 scn\n/NX2 Do\nQ\n"
            "q\n/Pattern cs /NP1 scn\n0 0 1 1 re\nf\nQ\nq\n/NC1 cs 1 scn\n/NX1 Do\nQ\nq\n/NC1 cs 1 scn\n/NX3 Do\nQ\n");
  // Works for color spaces that are arrays, whose first item is the family.
  auto const familyIn = [](QorObj object) { return GetName(GetItem(GetEntry(object, Names::ColorSpace), 0)); };
  QorObj const pictures = GetEntry(resources, Names::XObject);
  EXPECT_EQ(familyIn(GetEntry(GetEntry(resources, Names::Shading), Name("NS1"))), Names::CalGray);
  // This image has an Indexed space, so the gray that had to be replaced is its base, one level
  // further down.
  EXPECT_EQ(GetName(GetItem(GetItem(GetEntry(GetEntry(pictures, Name("NX1")), Names::ColorSpace), 1), 0)),
            Names::CalGray);
  EXPECT_EQ(familyIn(GetEntry(pictures, Name("NX2"))), Names::CalGray);
  EXPECT_EQ(familyIn(GetEntry(GetEntry(GetEntry(resources, Names::Pattern), Name("NP1")), Names::Shading)),
            Names::CalGray);
  // The form's own operators may use gray at any place, so its resources get the default, and its
  // content need not change.
  EXPECT_TRUE(
      HasEntry(GetEntry(GetEntry(document.Object(7), Names::Resources), Names::ColorSpace), Names::DefaultGray));
  Release(others);
  PagePDEContent::ReleaseContent(page, elements);
  RARuziv::ReleasePage(page);
}

TEST(Elements, HaveBoxesThatHoldTheirStrokes) {
  // Sides come in the order left, top, right, bottom. A width of 2 reaches 1 to either side, so a
  // line from 1 1 to 5 1 spans 0 to 2 in height; butt ends leave it from 1 to 5, and square ones
  // make that 0 to 6. The gradient B has a box of 1 1 3 2, which the scale doubles to 2 2 6 4. A
  // gradient without any bound gets the largest whole numbers that fit.
  struct {
    char const* content;
    FixedRect box;
  } const kCases[] = {
      {"2 w 1 1 m 5 1 l S", {Fixed::Whole(1), Fixed::Whole(2), Fixed::Whole(5), Fixed::Whole(0)}},
      {"2 w 2 J 1 1 m 5 1 l S", {Fixed::Whole(0), Fixed::Whole(2), Fixed::Whole(6), Fixed::Whole(0)}},
      {"2 w 1 1 4 4 re S", {Fixed::Whole(0), Fixed::Whole(6), Fixed::Whole(6), Fixed::Whole(0)}},
      {"2 w 1 J 3 3 m 3 3 l S", {Fixed::Whole(2), Fixed::Whole(4), Fixed::Whole(4), Fixed::Whole(2)}},
      {"1 1 4 4 re f", {Fixed::Whole(1), Fixed::Whole(5), Fixed::Whole(5), Fixed::Whole(1)}},
      // Gradients fill what their clip leaves.
      {"1 1 4 4 re W n /A sh", {Fixed::Whole(1), Fixed::Whole(5), Fixed::Whole(5), Fixed::Whole(1)}},
      {"2 0 0 2 0 0 cm /B sh", {Fixed::Whole(2), Fixed::Whole(4), Fixed::Whole(6), Fixed::Whole(2)}},
      {"/A sh", {Fixed::Whole(-32767), Fixed::Whole(32767), Fixed::Whole(32767), Fixed::Whole(-32767)}},
  };
  for (auto const& test : kCases) {
    // The box has to be read while the content is held, so this happens within the edit. The text
    // that is written afterwards doesn't matter.
    Edited(test.content, [&](CoreContent content) {
      FixedRect box;
      GetBox(GetElement(content, 0), &box);
      EXPECT_EQ(box.left, test.box.left) << test.content;
      EXPECT_EQ(box.top, test.box.top) << test.content;
      EXPECT_EQ(box.right, test.box.right) << test.content;
      EXPECT_EQ(box.bottom, test.box.bottom) << test.content;
    });
  }
}

TEST(Elements, OfPagesLieInABoxWithWholeLetters) {
  TestDocument const document(WithContent("/X BMC BT /D 10 Tf 50 50 Td (A) Tj ET EMC"));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  FixedRect bounds;
  RARuziv::GetPageBounds(page, &bounds);
  // The glyph draws from -200 to 700 and from 0 to 1100. At size 10 and with a thousandth as its
  // unit, that is -2 to 7 and 0 to 11, which put at 50 50 gives this box. Its advance of 400 would
  // only reach from 50 to 54.
  Box const box = FromFixed(bounds), letter{48, 50, 57, 61};  // which is wider than its place on the line
  // The letter survives the intersection whole only if the box holds it. The little growth makes
  // up for rounding to fixed-point numbers.
  EXPECT_EQ(box.Grown(.01).Intersection(letter), letter);
  RARuziv::ReleasePage(page);
}

TEST(Elements, HaveOneBoxHoweverTheirPlaceIsSpelled) {
  // All three show A at size 20 in the place 30 40. In the second, 2 * 10 + 10 = 30 and 2 * 10 +
  // 20 = 40; in the third, the size is 2 * 5 * 2 = 20.
  char const* const kSame[] = {"BT /F 20 Tf 30 40 Td (A) Tj ET", "2 0 0 2 10 20 cm BT /F 10 Tf 10 10 Td (A) Tj ET",
                               "2 0 0 2 10 20 cm BT 5 0 0 5 10 10 Tm /F 2 Tf (A) Tj ET"};
  FixedRect first;
  for (char const* const content : kSame) {
    FixedRect box, character;
    Edited(content, [&](CoreContent list) {
      GetBox(GetElement(list, 0), &box);
      GetTextBox(GetElement(list, 0), TextSelector::Character, 0, &character);
    });
    // Compares addresses, which is enough to tell the first round.
    if (content == kSame[0]) first = box;
    EXPECT_EQ(FromFixed(box), FromFixed(first)) << content;
    EXPECT_EQ(character.left, Fixed::Whole(30)) << content;
  }
  EXPECT_EQ(first.left, Fixed::Whole(30));
  // The letter is 500 wide, so 500 / 1000 * 20 = 10 further right than 30.
  EXPECT_EQ(first.right, Fixed::Whole(40));
}

// A page with forms that draw each other, and another page with the first of them.
struct FormsInCircles {
  // Object 6, the form A, draws B, object 7, which draws A again. The first rectangle in A belongs
  // to the layer 8, which is off. The members are made in the order in which they stand, and each
  // needs those before it. The destructor gives back content and page while the document is still
  // open, as members go after its body.
  TestDocument document{MakePdf({
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[8 0 R]/D<</OFF[8 0 R]>>>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources<</XObject<</A 6 0 R>>>>>>",
      "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>",
      "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>",
      "<</Length 5>>stream\n/A Do\nendstream",
      "<</Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</B 7 0 R>>/Properties<</L 8 0 R>>>>/Length 42>>stream\n"
      "/OC/L BDC 1 1 1 1 re f EMC 2 2 2 2 re f /B Do\nendstream",
      "<</Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</A 6 0 R>>>>/Length 21>>stream\n"
      "/A Do 3 3 3 3 re f   \nendstream",
      "<</Type/OCG/Name(L)>>",
  })};
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);

  ~FormsInCircles() {
    PagePDEContent::ReleaseContent(page, content);
    RARuziv::ReleasePage(page);
  }
  static std::string TextOf(CoreElement form) {
    QorObj stream;
    GetFormObject(form, &stream);
    return ContentSource::OfStream(stream).text;
  }
};

// A form that names the fonts of its page, and whose box cuts off a part of its first rectangle.
TEST(Elements, OfFormsAreSeenWhereverTheyGo) {
  ThrowErrors const throws;
  // Both rounds end with the same checks: the form names F, which only the resources of the page
  // hold, so its stream must bring the font itself, be it after going elsewhere or after changes
  // within it.
  for (bool const goesElsewhere : {false, true}) {
    TestDocument const document(MakePdf({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]/Resources<</XObject<</A 5 0 R>>/Font<</F 6 0 R>>>>>>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>",
        "<</Length 5>>stream\n/A Do\nendstream",
        "<</Subtype/Form/BBox[0 0 20 20]/Length 50>>stream\n"
        "0 0 50 9 re f 1 1 2 2 re f BT /F 9 Tf (A) Tj ET   \nendstream",
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
    }));
    CorePage const page = RARuziv::AcquirePage(document, 0);
    CoreContent const content = PagePDEContent::AcquireContent(page, 0);
    CoreElement const form = GetElement(content, 0);
    if (goesElsewhere) {
      // Being inserted somewhere else is enough, even if that content is released at once.
      CoreContent const other = CreateContent();
      InsertElement(other, ContentPosition::Last, form);
      Release(other);
    } else {
      CoreContent const inner = GetFormContent(form);
      auto const boxAfterMoving = [&](int32_t index) {
        DoubleMatrix const matrix{1, 0, 0, 1, 30, 0};
        SetMatrixDouble(GetElement(inner, index), &matrix);
        QorObj stream;
        GetFormObject(form, &stream);
        return *ReadBox(GetEntry(stream, Names::BBox));
      };
      CoreContent const holder = CreateContent();
      // The form now lies in a second list. It may enter its own content neither directly nor by
      // way of this list, as it would then contain itself.
      InsertElement(holder, ContentPosition::Last, form);
      EXPECT_FAILS(BadArgument, InsertElement(inner, ContentPosition::Last, form));
      EXPECT_FAILS(BadArgument, SetFormContent(form, holder));
      Release(holder);
      // The first rectangle is 50 wide, but the form's box shows 20 of it. Moving it by 30 must
      // not uncover the rest, so the box stays. The second one ends at 1 + 2 = 3 and moves to 33,
      // and the box grows to hold it.
      EXPECT_EQ(boxAfterMoving(0), (Box{0, 0, 20, 20}));
      EXPECT_EQ(boxAfterMoving(1), (Box{0, 0, 33, 20}));

      // Setting its content, or others with the same elements, brings nothing back either.
      CoreContent const same = CreateContent();
      for (int32_t i = 0; i < GetElementCount(inner); i++) {
        InsertElement(same, ContentPosition::Last, GetElement(inner, i));
      }
      // Sets the same elements three times, changing between the lists. If the hidden part of the
      // first rectangle came back, the box would reach to 30 + 50 = 80.
      for (CoreContent const set : {inner, same, inner}) {
        SetFormContent(form, set);
        KXExtras::UpdateForm(form);
        QorObj stream;
        GetFormObject(form, &stream);
        EXPECT_LE(ReadBox(GetEntry(stream, Names::BBox))->right, 33);
      }
      Release(same);

      // A state changes with its object, which callers need not set again.
      CoreGraphicStateRecord state;
      GetGraphicState(GetElement(inner, 0), &state, sizeof state);
      state.extended = CreateExtGState(TemporaryStore().Handle());
      SetGraphicState(GetElement(inner, 0), &state, sizeof state);
      QorObj changed;
      // Asks for the stream once before the opacity changes, so that an answer kept from this call
      // would be found out by the next.
      GetFormObject(form, &changed);
      SetFillOpacity(state.extended, Fixed::Whole(0));
      GetFormObject(form, &changed);
      QorObj const states = GetEntry(GetEntry(changed, Names::Resources), Names::ExtGState);
      EXPECT_TRUE(HasEntry(GetEntry(states, Name("NG1")), Names::ca));
      Release(state.extended);
      Release(inner);
    }
    QorObj stream;
    GetFormObject(form, &stream);
    EXPECT_NE(ContentSource::OfStream(stream).text.find("/F 9 Tf"), std::string::npos);
    EXPECT_TRUE(IsDictionary(GetEntry(GetEntry(GetEntry(stream, Names::Resources), Names::Font), Name("F"))));
    PagePDEContent::ReleaseContent(page, content);
    RARuziv::ReleasePage(page);
  }
}

// It is painted in white, and its box cuts off some things.
TEST(Elements, OfFormsKeepTheirLooks) {
  // Taking an element's clip away has it written anew, here without any change that can be seen,
  // as the form's box still cuts it.
  auto const clip = [](CoreContent content) { SetClip(GetElement(content, 0), CoreClip()); };
  struct {
    char const* before;
    std::function<void(CoreContent)> edit;
    char const* after;
  } const kCases[] = {
      {"0 g 0 0 5 5 re f", clip, "q 0 g 0 0 5 5 re f Q"},
      {"0 0 5 5 re f", clip, "q 0 0 5 5 re f Q"},
      {"0 0 5 5 re f",
       [](CoreContent content) {
         CoreGraphicStateRecord state;
         GetGraphicState(GetElement(content, 0), &state, sizeof state);
         EXPECT_EQ(state.fill.components[0], Fixed::Whole(1));
         // The white comes from the page, which sets it before it draws the form, and the form
         // itself has no operator for it. Marking the color as set makes it the element's own, so
         // "1 g" gets written.
         state.marks = GraphicStateMarks::FillColor;
         SetGraphicState(GetElement(content, 0), &state, sizeof state);
       },
       "q 1 g 0 0 5 5 re f Q"},
      // Text that has the color around it by chance only, and text that has always that.
      {"BT /F 9 Tf (A) Tj 1 g (B) Tj 0 g (C) Tj ET", [](CoreContent content) { Touch(GetElement(content, 0)); },
       "/F 9 Tf q BT 1 0 0 1 0 0 Tm [(A)] TJ 1 g 6.00299996 0 Td [(B)] TJ 0 g 6.00299996 0 Td [(C)] TJ ET Q"},
      {"BT /F 9 Tf (A) Tj (B) Tj ET",
       [](CoreContent content) {
         // Only the first run says its color; the second goes on taking the one around the form.
         // So they can't share a text object, and B gets one that begins behind A, at 667 / 1000 *
         // 9 = 6.003.
         CoreElement const run = GetRun(GetElement(content, 0), 0);
         CoreGraphicStateRecord state;
         GetGraphicState(run, &state, sizeof state);
         state.marks = GraphicStateMarks::FillColor;
         SetGraphicState(run, &state, sizeof state);
       },
       "/F 9 Tf q 1 g BT 1 0 0 1 0 0 Tm [(A)] TJ ET Q q BT 1 0 0 1 6.003 0 Tm [(B)] TJ ET Q"},
      // New things get more room, and bring no others back.
      {"0 0 5 5 re f 0 0 30 5 re f",
       [](CoreContent content) {
         // The path lies beyond the form's box of 20, which therefore has to grow. The rectangle
         // that is 30 wide would then show more than before and gets the old box as its clip,
         // while the one that lies within needs none. The new path says its black, since white
         // surrounds the form.
         CoreElement const path = CreatePath();
         AddSegment(path, PathOperator::Rect, Fixed::Whole(40), {}, Fixed::Whole(5), Fixed::Whole(5), {}, {});
         SetPaintOp(path, PaintOp::Fill);
         InsertElement(content, ContentPosition::Last, path);
         Release(path);
       },
       "0 0 5 5 re f q 0 0 20 20 re W n 0 0 30 5 re f Q q 0 g 40 0 5 5 re f Q"},
      // So does a frame along the edge that has got another color.
      {"0 0 20 20 re S 0 0 5 5 re f",
       [](CoreContent content) {
         // Half of the frame's line lies outside the box and was cut off. Once the second
         // rectangle moves to 40 and the box grows, a clip must go on cutting that half.
         Touch(GetElement(content, 0));
         DoubleMatrix const moved{1, 0, 0, 1, 40, 0};
         SetMatrixDouble(GetElement(content, 1), &moved);
       },
       "q 0 0 20 20 re W n 0 0 20 20 re S Q q 1 0 0 1 40 0 cm 0 0 5 5 re f Q"},
  };
  for (auto const& test : kCases) {
    std::string const content = test.before;
    TestDocument const document(MakePdf({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 99 99]/Resources<</XObject<</A 5 0 R>>>>>>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>",
        "<</Length 9>>stream\n1 g /A Do\nendstream",
        "<</Subtype/Form/BBox[0 0 20 20]/Length " + std::to_string(content.size()) + ">>stream\n" + content +
            "\nendstream",
    }));
    ThrowErrors const throws;
    CorePage const page = RARuziv::AcquirePage(document, 0);
    CoreContent const elements = PagePDEContent::AcquireContent(page, 0);
    CoreContent const inner = GetFormContent(GetElement(elements, 0));
    // The page is not written here: the change goes into the form's content, and the form's stream
    // is asked for directly.
    test.edit(inner);
    QorObj stream;
    GetFormObject(GetElement(elements, 0), &stream);
    std::string text = ContentSource::OfStream(stream).text;
    std::replace(text.begin(), text.end(), '\n', ' ');
    // The stream ends with a line end, which has become the blank that is added here.
    EXPECT_EQ(text, test.after + std::string(" "));
    Release(inner);
    PagePDEContent::ReleaseContent(page, elements);
    RARuziv::ReleasePage(page);
  }
}

// Into content with other resources: what their tiles and masks name, and what device colors mean. The numbers of their
// tags stand for other things there.
TEST(Elements, AreTheSameInOtherDocuments) {
  // The tile 5 and the mask's form 7 both name H without having resources, so its meaning comes
  // from the page. The page also turns DeviceGray into CalGray. None of this holds in the document
  // that the elements go to.
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Pattern<</P 5 0 R>>/ExtGState<</G 6 0 R/H 8 0 "
      "R>>/ColorSpace<</DefaultGray[/CalGray<</WhitePoint[1 1 1]>>]>>/Properties<</M<</MCID 1>>>>>>>>",
      "<</Length 100>>stream\n"
      "/P <</MCID 0/Lang(en)>> BDC /Pattern cs /P scn /G gs 0 0 5 5 re f EMC /P /M BDC .5 g 1 1 2 2 re f "
      "EMC\nendstream",
      "<</PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Length 14>>stream\n"
      "/H gs 0 0 9 9 re f\nendstream",
      "<</SMask<</S/Luminosity/G 7 0 R>>>>",
      "<</Subtype/Form/BBox[0 0 9 9]/Length 18>>stream\n/H gs 0 0 9 9 re f\nendstream",
      "<</ca .5>>",
  }));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);
  // Both marks lose their MCID, which counts within their old page. The first keeps its language
  // in place, and the second gets its properties under the new name NM1. Its gray comes out in the
  // named space NC1, and it is still under G, now NG1.
  EXPECT_EQ(Edited("",
                   [&](CoreContent other) {
                     for (int32_t i : {0, 1}) InsertElement(other, ContentPosition::Last, GetElement(content, i));
                   }),
            "/P<</Lang(en)>> BDC q /NG1 gs /Pattern cs /NP1 scn 0 0 5 5 re f Q EMC "
            "/P /NM1 BDC q /NG1 gs /NC1 cs 0.5 scn 1 1 2 2 re f Q EMC");
  // Each gets resources with H, else the name would stand for nothing, or for something else,
  // where they go.
  for (int32_t const owner : {5, 7}) {
    QorObj const states = GetEntry(GetEntry(document.Object(owner), Names::Resources), Names::ExtGState);
    EXPECT_TRUE(HasEntry(states, Name("H"))) << owner;
  }
  PagePDEContent::ReleaseContent(page, content);
  RARuziv::ReleasePage(page);
}

TEST(Elements, AreFlattenedOnTheirPageAlone) {
  FormsInCircles const forms;
  CoreElement const form = GetElement(forms.content, 0);
  std::string const before = forms.TextOf(form);
  {
    // Another document's context knows nothing of what is hidden here.
    FormsInCircles const others;
    // A failed call must leave the content as it was, which the next line makes sure of.
    EXPECT_FAILS(BadArgument, FlattenOptionalContent(forms.content, RARuziv::GetDocumentContext(others.document)));
    EXPECT_EQ(forms.TextOf(form), before);
  }
  FlattenOptionalContent(forms.content, RARuziv::GetDocumentContext(forms.document));
  // What belongs to the hidden layer is gone for good, and the rectangle outside it stays.
  EXPECT_EQ(forms.TextOf(form).find("1 1 1 1 re"), std::string::npos);
  EXPECT_NE(forms.TextOf(form).find("2 2 2 2 re"), std::string::npos);

  // The second page draws the same form object. It must still read as before, so flattening has to
  // give the first page a form of its own instead of changing the shared one.
  CorePage const other = RARuziv::AcquirePage(forms.document, 1);
  CoreContent const content = PagePDEContent::AcquireContent(other, 0);
  EXPECT_EQ(forms.TextOf(GetElement(content, 0)), before);
  PagePDEContent::ReleaseContent(other, content);
  RARuziv::ReleasePage(other);
}

// Also when their own has closed.
TEST(Elements, StayHiddenInOtherDocuments) {
  ThrowErrors const throws;
  for (bool const closes : {false, true}) {
    // Built in place, since the document in it can be neither copied nor moved.
    std::optional<FormsInCircles> forms(std::in_place);
    CoreElement const form = GetElement(forms->content, 0);
    CoreContent const inner = GetFormContent(form);
    CoreElement const layer = GetElement(inner, 0);
    // These references let both elements outlive the content that held them, which goes with the
    // document when that closes. Each is given back at the end of its round below.
    for (CoreElement const element : {form, layer}) AddReference(element);
    Release(inner);
    if (closes) forms.reset();
    for (CoreElement const element : {form, layer}) {
      TestDocument const other(WithContent(""));
      CorePage const page = RARuziv::AcquirePage(other, 0);
      CoreContent const content = PagePDEContent::AcquireContent(page, 0);
      InsertElement(content, ContentPosition::Last, element);
      PagePDEContent::WriteContent(page, 0);
      // The other document had no layers. It must now list the group once and have it off by
      // default, else what was hidden would appear there.
      QorObj const layers = GetEntry(Document::Of(other.doc).Store().Catalog(), Names::OCProperties);
      EXPECT_EQ(CountItems(GetEntry(layers, Names::OCGs)), 1);
      EXPECT_EQ(CountItems(GetEntry(GetEntry(layers, Names::D), Names::OFF)), 1);
      PagePDEContent::ReleaseContent(page, content);
      RARuziv::ReleasePage(page);
      Release(element);
    }
  }
}

// With a tag that no other document has, and effects that two operators have set together.
TEST(Elements, SayTheSameWhenTheirDocumentHasClosed) {
  ThrowErrors const throws;
  std::optional<TestDocument> origin(WithContent("/Odd BMC /G gs /N gs 1 1 2 2 re f 3 3 2 2 re f EMC"));
  CorePage const page = RARuziv::AcquirePage(*origin, 0);
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);
  CoreElement const marked = GetElement(content, 0);
  // Keeps the container alive once its content and its document are gone.
  AddReference(marked);
  PagePDEContent::ReleaseContent(page, content);
  RARuziv::ReleasePage(page);
  origin.reset();
  EXPECT_EQ(Edited("", [marked](CoreContent other) { InsertElement(other, ContentPosition::Last, marked); }),
            "/Odd BMC q /NG1 gs 1 1 2 2 re f Q q /NG1 gs 3 3 2 2 re f Q EMC");
  // TR stands in the second of the two states that were in force together, so the object that
  // joins them is still whole after the document has closed.
  QorObj effects;
  GetExtGStateObject(StateOf(GetElement(GetContainerContent(marked), 0)), &effects);
  EXPECT_EQ(GetName(GetEntry(effects, Names::TR)), Names::Identity);
  Release(marked);
}

// One of the codes means nothing: it may be a blank.
TEST(Elements, KeepTheCodesOfTextThatStays) {
  struct {
    // The expected text is what stands between the first "[(" and the last ")]", so a ")(" within
    // it parts two strings: new letters may come as a string of their own.
    char const *text, *after;
  } const kCases[] = {{"AB", "A\1B"}, {"ABC", "A\1B)(C"}, {"CAB", "CA\1B"}, {"AC", "AC"}, {"", ""}};
  for (auto const& test : kCases) {
    std::string const after = Edited("BT /F 9 Tf (A\\001B) Tj ET", [&test](CoreContent content) {
      // The text is given as characters, among which the code 1 has none. It stays only where A
      // and B are still next to each other: "AC" loses it together with B.
      KXExtras::SetRunText(GetRun(GetElement(content, 0), 0), CallersText(test.text));
    });
    EXPECT_NE(after.find("[(" + std::string(test.after) + ")]"), std::string::npos) << after;
  }
}

TEST(Elements, KeepTheGapsBetweenWordsWhoseLettersChange) {
  // Each word has three letters before and after, so the new text falls into ABC, CAB and CAB with
  // the two gaps where they were.
  std::string const after = Edited("BT /F 9 Tf [(ABB) -333 (BAB) -333 (CAB)] TJ ET", [](CoreContent content) {
    KXExtras::SetRunText(GetRun(GetElement(content, 0), 0), CallersText("ABCCABCAB"));
  });
  EXPECT_NE(after.find("[(ABC)-333(CAB)-333(CAB)]"), std::string::npos) << after;
}

// Files say none for letters that they don't show.
TEST(Elements, GiveNewLettersTheirWidths) {
  auto const widthOf = [](CoreElement text) {
    // The font size is 1, so this gives the width in thousandths of it, as fonts state it.
    FixedPoint advance;
    GetTextAdvance(text, TextSelector::Run, 0, &advance);
    return std::lround(FromFixed(advance).x * 1000);
  };
  std::string const after = Edited("BT /F 1 Tf (AB) Tj ET BT /F 1 Tf (AE) Tj ET", [&](CoreContent content) {
    CoreElement const text = GetElement(content, 0);
    KXExtras::SetRunText(GetRun(text, 0), CallersText("AE"));
    // A has its width from the file, and E, for which the file says none, has that of Helvetica.
    EXPECT_EQ(widthOf(text), 500 + 667);
    // The other text has shown an E without width all along, so it stays at 500 + 0 although the
    // first text now has a wide one.
    EXPECT_EQ(widthOf(GetElement(content, 1)), 500);  // nothing moves
    KXExtras::SetRunText(GetRun(text, 0), CallersText("EE"));
    EXPECT_EQ(widthOf(text), 2 * 667);
  });
  EXPECT_EQ(after.find("/F 1 Tf [(EE)"), std::string::npos) << after;
}

// Some blanks have no width but the word spacing.
TEST(Elements, KeepTheWidthsOfLettersThatTheyHaveShown) {
  // The widths begin at code 65 and a blank is 32, so it moves on by the word spacing of .3 alone.
  // Neither new text nor setting the same font again may give it another width.
  std::string const after = Edited("BT /F 1 Tf .3 Tw (A B) Tj ET", [](CoreContent content) {
    CoreElement const run = GetRun(GetElement(content, 0), 0);
    KXExtras::SetRunText(run, CallersText("B A"));
    SetRunFont(run, GetRunFont(run));
  });
  EXPECT_NE(after.find("BT 1 0 0 1 0 0 Tm [(B A)"), std::string::npos) << after;
}

// The box around text holds its lines, not all that its letters draw, and the thinnest lines have no width.
TEST(Elements, AreWholeInNewForms) {
  // Each of these draws further left than its box says: an outline of 8 around a letter, a glyph
  // that begins before its place, a line without width and a very narrow rectangle. The form's box
  // must leave room for that, or it would cut them.
  for (char const* const wide :
       {"8 w BT 1 Tr /F 40 Tf 20 20 Td (A) Tj ET", "BT /D 9 Tf (A) Tj ET", "0 w 5.1 1 m 5.1 9 l S", "5 1 .1 9 re f"})
    Edited(wide, [](CoreContent content) {
      FixedRect line;
      GetBox(GetElement(content, 0), &line);
      CoreContentRecord record;
      record.box = line;
      QorObj form, resources;
      CreateFormObject(content, record.kind, &record, sizeof record, Document::Temporary().Store().Handle(), nullptr,
                       &form, &resources);
      Box const box = *ReadBox(GetEntry(form, Names::BBox));
      EXPECT_LT(box.left, FromFixed(line).left);
    });
}

TEST(Elements, HaveCopiesWithContentOfTheirOwn) {
  FormsInCircles const forms;
  CoreElement const form = GetElement(forms.content, 0), container = CreateContainer(Atom::None, nullptr, 0);
  InsertElement(GetContainerContent(container), ContentPosition::Last, form);
  std::string const before = forms.TextOf(form);
  // One copy is of the form itself and the other of a container around it, since copying has to
  // reach the form at any depth.
  CoreElement const copies[] = {CloneElement(form, CloneFlags::None), CloneElement(container, CloneFlags::None)};
  for (CoreElement const copy : copies) {
    bool const isForm = GetElementType(copy) == ElementType::Form;
    CoreElement const copiedForm = isForm ? copy : GetElement(GetContainerContent(copy), 0);
    CoreContent const content = GetFormContent(copiedForm);
    // Changing the copy must show in its own stream and leave that of the original alone.
    RemoveElement(content, 0);
    EXPECT_NE(forms.TextOf(copiedForm), before);
    EXPECT_EQ(forms.TextOf(form), before);
    Release(content);
    Release(copy);
  }
  Release(container);
}

// Their numbers, as somebody meets them who goes into each form.
std::string FormsIn(CoreContent content) {
  // For example "7(8())" is a form 7 that draws 8, in which there is nothing. Nothing here limits
  // the depth, so this only ends if a form is empty where it comes up within itself.
  std::string numbers;
  for (int32_t i = 0; i < GetElementCount(content); i++) {
    CoreElement const form = GetElement(content, i);
    QorObj stream;
    GetFormObject(form, &stream);
    CoreContent const inner = GetFormContent(form);
    numbers += std::to_string(GetNumber(stream)) + '(' + FormsIn(inner) + ')';
    Release(inner);
  }
  return numbers;
}

TEST(Elements, FormsWithinThemselvesAreEmptyThere) {
  auto const form = [](std::string const& content) {
    return "<</Subtype/Form/BBox[0 0 9 9]/Resources 4 0 R/Length " + std::to_string(content.size()) + ">>stream\n" +
           content + "\nendstream";
  };
  // Object 6 draws itself, 7 draws 8, and 8 draws 7 and 6. Going from 7 into 8, the 7 met there is
  // empty, but 6 is new and so holds itself once more: "7(8(7()6(6())))".
  TestDocument const document(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                       "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources 4 0 R>>",
                                       "<</XObject<</Same 6 0 R/A 7 0 R/B 8 0 R>>>>", form("/Same Do /A Do /B Do"),
                                       form("/Same Do"), form("/B Do"), form("/A Do /Same Do")}));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const content = PagePDEContent::AcquireContent(page, 0);
  // The second round shows that going through the forms has left nothing behind that changes the
  // answer.
  for (int round = 0; round < 2; round++) EXPECT_EQ(FormsIn(content), "6(6())7(8(7()6(6())))8(7(8())6(6()))");
  PagePDEContent::ReleaseContent(page, content);
  RARuziv::ReleasePage(page);
}

TEST(Elements, LieInEachOtherAsFarAsCanBe) {
  ThrowErrors const throws;
  CoreElement outer = CreateContainer(Atom::None, nullptr, 0);
  SetContainerContent(outer, GetContainerContent(outer));  // as callers set back what they have changed
  EXPECT_FAILS(BadArgument, InsertElement(GetContainerContent(outer), ContentPosition::Last, outer));
  int levels = 1;
  // Puts the containers made so far into a new one, until that is refused as too deep. Each round
  // gives back its reference to the inner one, which the new container holds by then, unless it
  // was refused.
  for (bool isTooDeep = false; !isTooDeep && levels < 10000; levels++) {
    CoreElement const next = CreateContainer(Atom::None, nullptr, 0);
    auto const insert = [&] { InsertElement(GetContainerContent(next), ContentPosition::Last, outer); };
    isTooDeep = StatusOf(insert) == EngineError::Unsupported;
    Release(outer);
    outer = next;
  }
  // There has to be a limit at all: without one, the loop would stop at 10000 by itself.
  EXPECT_LT(levels, 10000);
  Release(outer);

  std::string deep;
  // A file can ask for any depth, so reading this many marks must end in an error as well.
  for (int i = 0; i < 100000; i++) deep += "/Span BMC ";
  EXPECT_FAILS(Unsupported, Edited(deep + "0 0 9 9 re f", [](CoreContent) {}));

  // Clips count for what they clip, not for what other clips are made of.
  CoreElement const paths[] = {CreatePath(), CreatePath()};
  CoreClip const clips[] = {CreateClip(), CreateClip()};
  for (int i : {0, 1}) InsertClipElement(clips[i], ContentPosition::Last, paths[i]);
  // A path cannot be clipped by a clip that it is part of.
  EXPECT_FAILS(BadArgument, SetClip(paths[0], clips[0]));
  // Crosswise it is allowed: the first path is clipped by the second and the other way round.
  // Writing takes the clip's path but not the clip of that path, so it comes to an end with "W n"
  // and one more "n", as both paths are empty.
  for (int i : {0, 1}) SetClip(paths[i], clips[1 - i]);
  EXPECT_EQ(Edited("", [&](CoreContent list) { InsertElement(list, ContentPosition::Last, paths[0]); }), "q W n n Q");
  // Undoes one side of the circle, as the elements would keep each other alive otherwise.
  SetClip(paths[0], {});
  for (int i : {0, 1}) Release(paths[i]), Release(clips[i]);
  // Makes the same circle directly with the classes, so that no call could have looked at it. The
  // question whether the path is in use must still come to an end, and the answer be no.
  Ref<PathElement> const unknown[] = {MakeRef<PathElement>(), MakeRef<PathElement>()};
  for (int i : {0, 1}) unknown[i]->SetClip(MakeRef<ClipList>());
  for (int i : {0, 1}) unknown[i]->clip->elements.push_back(unknown[1 - i]);
  EXPECT_FALSE(unknown[0]->IsInUse());
  unknown[0]->SetClip({});
}

// Whatever happens to its runs, in any order, and whoever asks meanwhile.
TEST(Texts, FindTheirCharacters) {
  ThrowErrors const throws;
  Ref<Font> const font = FontCalled("Courier");
  // Makes a run with the given number of characters, which may be none. Empty runs matter, as a
  // search by character has to step over them.
  auto const newRun = [&](size_t length) {
    auto run = MakeRef<TextRun>();
    run->ChangeState().text.font = font;
    run->pieces = {{std::string(length, 'x'), 0}};
    return run;
  };
  Ref<TextElement> text = MakeRef<TextElement>();
  // A fixed seed, so that the step named by a failure can be reached again.
  std::mt19937 random(1);
  for (int step = 0; step < 3000; step++) {
    // The place can be one behind the last run, where inserting appends and removing takes
    // nothing.
    size_t const count = text->runs.size(), place = random() % (count + 1), length = random() % 4;
    bool const isThere = place < count;
    switch (random() % 8) {
      case 0:
        text->Insert(0, newRun(length));
        break;
      case 1:
      case 2:
        text->Insert(place, newRun(length));
        break;
      case 3:
        text->Remove(0, std::min<size_t>(count, random() % 3));
        break;
      case 4:
        text->Remove(place, std::min<size_t>(count - place, random() % 3));
        break;
      case 5:
        if (!isThere) break;
        // The run changes by itself and the text is not told, but it has to answer rightly
        // afterwards, also if it had counted the characters before.
        text->runs[place]->ChangeState();
        text->runs[place]->pieces = {{std::string(length, 'x'), 0}};
        break;
      case 6:
        // Without characters there is none to look for, so empty texts skip this.
        if (size_t const characters = text->CountCharacters()) {
          text->SplitBefore(text->FindCharacter(random() % characters));
        }
        break;
      case 7:
        // Goes on with the copy, which must find its characters without the original.
        text = static_cast<TextElement*>(text->Clone().Get());
        break;
    }
    // Half of the steps go unchecked, so that several changes come together before the text is
    // asked again.
    if (random() % 2) continue;
    // The expected places come from plain counting, run by run, and so rely on nothing that the
    // text may remember. Runs of 2, 0 and 1 characters give 0/0, 0/1 and 2/0.
    std::vector<std::pair<size_t, size_t>> expected, found;
    for (size_t run = 0; run < text->runs.size(); run++) {
      for (size_t i = 0; i < text->runs[run]->CountCharacters(); i++) expected.push_back({run, i});
    }
    ASSERT_EQ(text->CountCharacters(), expected.size()) << step;
    for (size_t i = 0; i < expected.size(); i++) {
      auto const [run, index] = text->FindCharacter(i);
      found.push_back({run, index});
    }
    ASSERT_EQ(found, expected) << step;
  }
}

}  // namespace
