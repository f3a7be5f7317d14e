// Annotations as callers list, read, make, copy and remove them.
#include <gtest/gtest.h>

#include <cmath>

#include "annotations/free_text.h"
#include "annotations/link.h"
#include "annotations/shapes.h"
#include "annotations/text_markup.h"
#include "content/container.h"
#include "content/form.h"
#include "content/path.h"
#include "content/text.h"
#include "content/words.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "navigation/action.h"
#include "tests/model/support.h"

namespace {

// Builds small PDF files as text in memory, opens them and checks what annotations read, store,
// draw and lose. Open numbers its strings from 5 and lists all of them in Annots, even forms and
// plain arrays that others refer to, so GetAnnotation(i) is object 5 + i and "6 0 R" means the
// second string. The fixture holds the bytes and the document that the page and its annotations
// work on; another call of Open replaces both. Failures are compared as text through ErrorOf,
// where "none" stands for no failure.
class Annotations : public testing::Test {
 protected:
  // One page, with these annotations as the objects from 5 on, and what else the catalog has.
  CPage Open(std::vector<std::string> const& annotations, std::string const& catalog = {}) {
    std::string list, objects;
    for (size_t i = 0; i < annotations.size(); i++) {
      std::string const number = std::to_string(5 + i);
      list += number + " 0 R ";
      objects += number + " 0 obj " + annotations[i] + " endobj\n";
    }
    // There is no cross-reference table, only a trailer that names the catalog, so the engine has
    // to find the objects by itself. That is what lets tests write objects without counting
    // offsets.
    file_ =
        std::make_unique<Bytes>("%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R" + catalog +
                                ">> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n3 0 obj <</Type/Page"
                                "/Parent 2 0 R/MediaBox[0 0 500 600]/Annots[" +
                                list + "]/Resources<<>>>> endobj\n" + objects + "trailer <</Root 1 0 R>>");
    document_.emplace(file_.get());
    return CPage(*document_, 0);
  }

  // Members are destroyed in reverse order, so the library, being first, outlasts the document and
  // the bytes.
  CLibrary const library_;
  CoreErrorHandlerScope const call_;  // as around exported calls: what the engine refuses throws
  // The document gets only a plain pointer to these bytes, so they are declared before it and go
  // after it.
  std::unique_ptr<Bytes> file_;
  std::optional<CDocument> document_;
};

CPDFDict DictionaryOf(CAnnotation const& annotation) { return annotation.GetPDFDict(); }

// Four entries: a circle whose color has two components, a subtype in the wrong case, a link with
// an opacity, and an array where a dictionary belongs.
TEST_F(Annotations, AreOfTheirKind) {
  CPage page = Open({"<</Subtype/Circle/Rect[10 10 50 50]/IC[1 0]>>", "<</Subtype/circle/CA 0.5/Contents<410042>>>",
                     "<</Subtype/Link/CA 0.5/Dest[3 0 R/Fit]>>", "[]"});
  EXPECT_NE(dynamic_cast<CCircleAnnotation*>(page.GetAnnotation(0).get()), nullptr);
  // A color array has 0, 1, 3 or 4 numbers, for none, gray, RGB and CMYK. Two fit none of these,
  // yet the annotation can still be drawn.
  EXPECT_EQ(ErrorOf([&] { page.GetAnnotation(0)->GetInteriorColor(); }), "Invalid color");
  EXPECT_NE(page.GetAnnotation(0)->GenerateAppearance(), nullptr);  // without a fill

  // Names in PDF are case-sensitive, so "circle" is an unknown kind: nothing can be drawn for it,
  // but the common entries work.
  EXPECT_EQ(page.GetAnnotation(1)->GenerateAppearance(), nullptr);
  EXPECT_EQ(page.GetAnnotation(1)->GetOpacity(), 0.5);
  EXPECT_EQ(page.GetAnnotation(1)->GetContents(), u"AB");  // a zero does not end them
  // The length is given because a plain literal would end at the zero.
  page.GetAnnotation(1)->SetContents({u"a\0b", 3});
  EXPECT_EQ(page.GetAnnotation(1)->GetContents(), u"ab");
  // A link has no opacity: the CA in its dictionary is passed over when reading, and setting one
  // is refused.
  EXPECT_EQ(page.GetAnnotation(2)->GetOpacity(), 1);
  EXPECT_EQ(ErrorOf([&] { page.GetAnnotation(2)->SetOpacity(0.5); }), "Invalid annotation type.");
  // Both sides are fetched anew, so what counts is that they are the same annotation, not the same
  // C++ object.
  EXPECT_TRUE(page.GetAnnotation(2)->SameTypeEquals(*page.GetAnnotation(2)));
  // The broken entry keeps its index and reads as null. The page names that index in its warnings.
  EXPECT_EQ(page.GetAnnotation(3), nullptr);
  EXPECT_EQ(ErrorOf([&] { page.GetRenderWarnings(); }), "Annotation at Index 3 could not be retrieved\n");
}

TEST_F(Annotations, LinesAreDrawnAsTheySay) {
  CPage page = Open({"<</Subtype/PolyLine/Vertices[0 0 9 9]/LE[/Circle]/BS<</S/D>>>>"});
  auto const found = page.GetAnnotation(0);
  auto& line = dynamic_cast<CPolyLineAnnotation&>(*found);
  // LE has one entry only, so setting the end has to make a second one without losing the circle
  // at the start.
  line.SetEndPointEndingStyle(LineEndingStyle::Butt);
  EXPECT_EQ(line.GetStartPointEndingStyle(), LineEndingStyle::Circle);
  auto const path = As<CPath>(line.GenerateAppearance()->GetContent()->GetElement(0));
  // The style asks for dashes but gives no D, so the standard's default applies: 3 on, 3 off.
  EXPECT_EQ(path->GetGraphicState()->GetDashPattern(), (std::vector<double>{0, 3, 3}));

  CInkAnnotation ink(page, {10, 10, 20, 20});
  // A scribble of one point, or of the same point twice, has no length but must still show as a
  // dot. With a width of 1 the rectangle reaches half a unit each way: 50 - 0.5 = 49.5 and 50 +
  // 0.5 = 50.5.
  for (std::vector<CPoint> const& dot : std::vector<std::vector<CPoint>>{{{50, 50}}, {{50, 50}, {50, 50}}}) {
    ink.AddScribble(dot);
    ink.GenerateAppearance();
    EXPECT_TRUE(ink.GetRect().SameTypeEquals({49.5, 49.5, 50.5, 50.5})) << dot.size();
    // Leaves the list empty, so that the next round measures its own dot alone.
    ink.RemoveScribble(0);
  }
}

TEST_F(Annotations, HavePlacesInShortNumbers) {
  CPage page = Open({"<</Subtype/Square/Rect[1 1 2 2]>>"});
  page.GetAnnotation(0)->SetRect({10.1, 20.25, 30, 40.7});
  Bytes file("");
  // Uncompressed, so that the rectangle can be found as text. Values widened from single precision
  // would show here as 10.1000004 or the like.
  document_->Save(SaveFlags::Full | SaveFlags::Copy | SaveFlags::Uncompressed, &file, nullptr, nullptr);
  EXPECT_NE(file.bytes.find("[10.1 20.25 30 40.7]"), std::string::npos);
}

TEST_F(Annotations, LeaveThePageWithAllThatIsTheirs) {
  CPage page = Open({"<</Subtype/Text/Popup 6 0 R>>", "<</Subtype/Popup/Parent 5 0 R>>", "<</Subtype/Square>>",
                     "<</Subtype/Widget/FT/Tx/T(a)>>"},
                    "/AcroForm<</Fields[8 0 R]>>");
  auto const note = page.GetAnnotation(0), square = page.GetAnnotation(2);
  // There are four annotations, so index 7 names none, and the count below shows that nothing went
  // for it.
  page.RemoveAnnotation(7);
  // The note takes its popup with it, which leaves the square and the widget. The object held for
  // the note then refuses use, while the one for the square still works although its index fell
  // from 2 to 0.
  page.RemoveAnnotation(0);
  EXPECT_EQ(page.GetNumAnnotations(), 2);
  EXPECT_NE(ErrorOf([&] { note->GetRect(); }), "none");
  EXPECT_EQ(square->GetSubtype(), u"Square");
  // Index 1 is now the widget. It is a form field too, so it must also leave the Fields of the
  // form, or the form would list a field that no page shows.
  page.RemoveAnnotation(1);
  QorObj const form = Qor::GetByKey(Qor::GetCatalog(Qor::GetStore(page.GetPDFDict().GetQorObj())), "AcroForm");
  EXPECT_EQ(Qor::CountItems(Qor::GetByKey(form, "Fields")), 0);
  page.RemoveAnnotation(0);
  EXPECT_EQ(page.GetNumAnnotations(), 0);

  // A popup may be the only one that says whose it is.
  page = Open({"<</Subtype/Text>>", "<</Subtype/Popup/Parent 7 0 R>>", "<</Subtype/Text>>",
               "<</Subtype/Popup/Parent 5 0 R>>", "<</Subtype/Text/Parent 5 0 R>>"});
  // Object 5 goes, and with it object 8, the popup that names it as parent. Object 6 is a popup of
  // another note, and object 9 names 5 as parent but is no popup, so 6, 7 and 9 stay.
  page.RemoveAnnotation(0);
  EXPECT_EQ(page.GetNumAnnotations(), 3);
  EXPECT_EQ(page.GetAnnotation(0)->GetSubtype(), u"Popup");

  // Nothing else goes, whatever a damaged file says.
  page = Open({"<</Subtype/Text/Popup 3 0 R>>", "<</Subtype/Text/Popup 7 0 R>>", "<</Subtype/Square>>"});
  // The first note names the page as its popup and the second names the square. Neither is a
  // popup, so each call removes just the note itself.
  for (int i = 0; i < 2; i++) page.RemoveAnnotation(0);
  EXPECT_EQ(page.GetNumAnnotations(), 1);
}

// Although none should be.
TEST_F(Annotations, StayOnOtherPagesThatListThem) {
  // Pages 1 and 2 list the same link and popup in opposite order, each in an array of its own.
  // Pages 3 and 4 share one array, object 10, with a square that is hidden by its layer and the
  // popup of that square.
  std::string const page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots ";
  Bytes file(
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[9 0 R]/D<</OFF[9 0 R]>>>>>> endobj\n"
      "2 0 obj <</Type/Pages/Count 4/Kids[3 0 R 4 0 R 5 0 R 6 0 R]>> endobj\n3 0 obj " +
      page + "[7 0 R 8 0 R]>> endobj\n4 0 obj " + page + "[8 0 R 7 0 R]>> endobj\n5 0 obj " + page +
      "10 0 R>> endobj\n6 0 obj " + page +
      "10 0 R>> endobj\n7 0 obj <</Subtype/Link/Popup 8 0 R/P 3 0 R>> endobj\n"
      "8 0 obj <</Subtype/Popup>> endobj\n9 0 obj <</Type/OCG/Name(a)>> endobj\n10 0 obj [11 0 R 12 0 R] endobj\n"
      "11 0 obj <</Subtype/Square/OC 9 0 R>> endobj\n12 0 obj <</Subtype/Popup/Parent 11 0 R>> endobj\ntrailer <</Root "
      "1 0 R>>");
  CDocument const document(&file);
  // One letter for each annotation, "-" for one that cannot be read, and a bar after each page:
  // "LP|PL|" is a link and a popup, then the two the other way round.
  auto const kinds = [&] {
    std::string text;
    for (int32_t i = 0; i < document.GetNumPages(); i++) {
      CPage const listing = document.GetPage(i);
      for (int32_t k = 0; k < listing.GetNumAnnotations(); k++) {
        auto const annotation = listing.GetAnnotation(k);
        text += annotation ? WStringToString(annotation->GetSubtype()).substr(0, 1) : "-";
      }
      text += '|';
    }
    return text;
  };
  // An annotation that other pages list cannot be added to one more, and the refusal must leave
  // all four lists as they were.
  EXPECT_NE(ErrorOf([&] { document.GetPage(0).AddAnnotation(0, *document.GetPage(3).GetAnnotation(0)); }), "none");
  EXPECT_EQ(kinds(), "LP|PL|SP|SP|");
  // Takes the link and its popup off the first page only.
  document.GetPage(0).RemoveAnnotation(0);
  // The hidden square and its popup leave the third page. The fourth still shows both, so the
  // change must not be made in the array that they share.
  document.GetPage(2).FlattenOptionalContent();
  EXPECT_EQ(kinds(), "|PL||SP|");
  // The popup stands before its link here, so removing index 1 also takes away an entry with a
  // lower index.
  document.GetPage(1).RemoveAnnotation(1);
  document.GetPage(3).FlattenOptionalContent();
  EXPECT_EQ(kinds(), "||||");
}

// Where a file has them in a list of its own, and not as objects of their own.
TEST_F(Annotations, StayThemselvesWhenOthersComeAndGo) {
  Bytes file(
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>>> endobj\n"
      "2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
      "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots 4 0 R>> endobj\n"
      "4 0 obj [<</Subtype/Text>><</Subtype/Square>><</Subtype/Circle/OC 5 0 R>>] endobj\n"
      "5 0 obj <</Type/OCG/Name(a)>> endobj trailer <</Root 1 0 R>>");
  CDocument const document(&file);
  CPage page = document.GetPage(0);
  // This entry has no object number, only a place in the array, and that place moves from 1 to 0
  // when the text annotation goes.
  auto const square = page.GetAnnotation(1);
  page.RemoveAnnotation(0);
  CInkAnnotation const ink(page, {1, 1, 2, 2});
  // Written through the object fetched before the changes and read through a new one: both must
  // reach the same dictionary.
  square->SetTitle(u"Changed");
  EXPECT_EQ(page.GetAnnotation(0)->GetTitle(), u"Changed");
  // The circle is on the layer that is off, so the square and the new ink annotation remain.
  page.FlattenOptionalContent();
  EXPECT_EQ(page.GetNumAnnotations(), 2);
}

TEST_F(Annotations, KeepWhatAVersionOfPdfKnows) {
  CPage page = Open({"<</Subtype/Line/L[0 0 9 9]/Measure<<>>/IT/x/LE[/Circle/ROpenArrow]/NM(a)/F 4>>"});
  auto const line = page.GetAnnotation(0);
  // The rows run from high to low on one annotation, each on what the row before has left. Line
  // endings came with PDF 1.4, so LE survives until 1.3 is set. What is read back need not be what
  // was set: 1.5 reads as 1.4.
  struct {
    double set, is;
    bool hasEndings;
  } const kCases[] = {{1.7, 1.7, true}, {1.6, 1.6, true}, {1.5, 1.4, true}, {1.3, 1.3, false}};
  for (auto const& row : kCases) {
    line->SetAnnotationFeatureLevel(row.set);
    EXPECT_EQ(line->GetAnnotationFeatureLevel(), row.is);
    EXPECT_EQ(DictionaryOf(*line).Contains(u"LE"), row.hasEndings);
  }
  EXPECT_NE(ErrorOf([&] { line->SetAnnotationFeatureLevel(1.2); }), "none");
  // Not a number compares false with everything, and must not be taken for a level so low that the
  // flags go too.
  line->SetAnnotationFeatureLevel(std::nan(""));
  EXPECT_TRUE(DictionaryOf(*line).Contains(u"F"));
}

// The order around the edge, as the standard asks for, and the one that most programs write.
TEST_F(Annotations, QuadsAreReadInEitherOrder) {
  CPage page = Open({"<</Subtype/Highlight/QuadPoints[10 20 30 20 10 5 30 5]>>",
                     "<</Subtype/Highlight/QuadPoints[10 5 30 5 30 20 10 20]>>",
                     "<</Subtype/Underline/QuadPoints[10 20 30 20 30 5 10 5]>>"});
  for (int i = 0; i < page.GetNumAnnotations(); i++) {
    auto const mark = page.GetAnnotation(i);
    std::vector<CQuad> const quads = dynamic_cast<CTextMarkupAnnotation&>(*mark).GetQuads();
    ASSERT_EQ(quads.size(), 1u);
    // The three files give the corners as top left, top right, bottom left, bottom right, then
    // around from the bottom left, then around from the top left. All come out in the first of
    // these orders.
    EXPECT_TRUE(quads[0].SameTypeEquals({{10, 20}, {30, 20}, {10, 5}, {30, 5}})) << i;
  }
  EXPECT_EQ(ErrorOf([&] { CHighlightAnnotation(page, std::vector<CQuad>()); }),
            "Cannot set the quad list to an empty list!");
  // The empty list is refused before the page gets the annotation, so a failed construction leaves
  // nothing behind.
  EXPECT_EQ(page.GetNumAnnotations(), 3);
  auto const drawn = As<CPath>(page.GetAnnotation(0)->GenerateAppearance()->GetContent()->GetElement(0));
  // With no C entry a highlight is filled with yellow.
  EXPECT_EQ(drawn->GetGraphicState()->GetFillColor().GetValue(), (std::vector<double>{1, 1, 0})) << "without a color";
}

TEST_F(Annotations, LinksAreCopied) {
  CPage page = Open({"<</Subtype/Link/Rect[10 10 20 20]/QuadPoints[10 10 20 10 20 20 10 20]/Dest[3 0 R/Fit]>>",
                     "<</Subtype/Link/Rect[10 10 20 20]/A<</S/URI/URI(x)>>>>",
                     "<</Subtype/Link/Rect[10 10 20 20]/QuadPoints 8 0 R>>", "[8 0 R]"});
  CDocument other;
  CPage const target(other, PagePosition::BeforeFirst, CRect(0, 0, 100, 100));
  auto const inside = page.GetAnnotation(0), outside = page.GetAnnotation(1);
  auto const& toPage = dynamic_cast<CLinkAnnotation&>(*inside);

  // The point is the new lower left corner. The rectangle moves by 30 and 40, from 10..20 to
  // 40..50 across and to 50..60 upwards, and the quads have to move along.
  auto const near = toPage.CopyTo(page, {40, 50});
  EXPECT_TRUE(near->GetRect().SameTypeEquals({40, 50, 50, 60}));
  // Item 4 is the x of the third corner: 20 + 30 = 50.
  EXPECT_EQ(Qor::GetDouble(Qor::GetItem(Qor::GetByKey(near->Dictionary(), "QuadPoints"), 4)), 50);
  EXPECT_EQ(near->GetDestination()->GetPageNumber(), 0);
  // The QuadPoints of this link are an array whose only item is that same array, so copying must
  // not follow it forever.
  EXPECT_EQ(dynamic_cast<CLinkAnnotation&>(*page.GetAnnotation(2)).CopyTo(page, {0, 0})->GetRect().LLx, 0);
  // The destination is a page of the first document, which the other one does not have, so the
  // copy goes nowhere. An address, as below, means the same in any document and is kept.
  EXPECT_EQ(toPage.CopyTo(target)->GetDestination(), nullptr);
  EXPECT_EQ(toPage.GetAction(), nullptr);
  auto const far = dynamic_cast<CLinkAnnotation&>(*outside).CopyTo(target);
  EXPECT_EQ(dynamic_cast<CURIAction&>(*far->GetAction()).GetURI(), "x");

  // A link has either a destination or an action, so setting the one removes the other. Page 0 is
  // now that of the document the copy is in.
  far->SetDestination(toPage.GetDestination().get());
  EXPECT_EQ(far->GetAction(), nullptr);
  EXPECT_EQ(far->GetDestination()->GetPageNumber(), 0);
  // Null takes the destination away and does not bring the action back.
  far->SetDestination(nullptr);
  EXPECT_EQ(far->GetDestination(), nullptr);
}

TEST_F(Annotations, LookAsTheyDid) {
  CPage page = Open({"<</Subtype/FreeText/Rect[0 0 9 9]/DA(0 g /Helv 9 Tf)/AP<</N 6 0 R>>>>",
                     "<</Subtype/Form/BBox[0 0 9 9]/Matrix[.00024 0 0 .00024 0 0]/Resources<</Font<</F<</Type/Font"
                     "/Subtype/Type1/BaseFont/Courier>>>>>>/Length 44>> stream\n"
                     "/Tx BMC BT 1 0 0 rg /F 8 Tf (a) Tj ET EMC   \nendstream",
                     "<</Subtype/Link/Rect[0 0 9 9]/C[]>>", "<</Subtype/Link/Rect[0 0 9 9]>>",
                     "<</Subtype/Square/Rect[0 0 9 9]/C[]/IC[1 0 0]>>",
                     "<</Subtype/Square/Rect[0 0 9 9]/IC[1 0 0]/AP<</N 12 0 R>>>>",
                     "<</Subtype/Ink/Rect[0 0 9 9]/InkList[[0 0 9 9]]/IT/InkHighlight>>",
                     "<</Subtype/Form/BBox[0 0 9 9]/Resources<</ExtGState<</A<</BM/Multiply>>>>>>/Length 18>> stream\n"
                     "/A gs 0 0 9 9 re f\nendstream"});
  auto const text = page.GetAnnotation(0), invisible = page.GetAnnotation(2), link = page.GetAnnotation(3);
  // DA says black, but the appearance draws in red, and what is seen counts.
  EXPECT_EQ(dynamic_cast<CFreeTextAnnotation&>(*text).GetTextColor().ToString(), CColor(1, 0, 0).ToString());
  // Such a small scale must come through unrounded, or the form would shrink to nothing.
  EXPECT_EQ(text->GetNormalAppearance()->GetMatrix().A, .00024);
  // An empty C means transparent, so no border is drawn. The next link has no C at all and gets
  // its border.
  EXPECT_EQ(invisible->GenerateAppearance()->GetContent()->GetNumElements(), 0);
  EXPECT_EQ(link->GenerateAppearance()->GetContent()->GetNumElements(), 1);
  // The empty C takes away the outline but not the red inside, so the path is filled and not
  // stroked.
  EXPECT_EQ(As<CPath>(page.GetAnnotation(4)->GenerateAppearance()->GetContent()->GetElement(0))->GetPaintOp(),
            PaintOp::Fill);
  // Index 5 has Multiply in its present appearance, index 6 is an ink highlighter by its intent.
  // Drawn anew without that mode, both would cover what they mark.
  for (int const highlighter : {5, 6}) {
    auto const shape = As<CPath>(page.GetAnnotation(highlighter)->GenerateAppearance()->GetContent()->GetElement(0));
    EXPECT_EQ(shape->GetGraphicState()->GetExtendedGraphicState()->GetBlendMode(), BlendMode::Multiply);
  }
}

// Fields show their value, whatever the document has for that. Nothing is stored.
TEST_F(Annotations, FieldsLookAsTheyAreSeen) {
  CPage page = Open({"<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/V(only a value)>>",
                     "<</Subtype/Widget/Rect[0 0 90 20]/FT/Tx/V(old)/AP<</N 8 0 R>>>>",
                     "<</Subtype/Widget/Rect[0 0 90 20]/FT/Btn/AS/On/AP<</N<</On 8 0 R>>>>>>",
                     "<</Subtype/Form/BBox[0 0 9 9]/Resources<<>>/Length 0>> stream\n\nendstream"});
  // Takes the text from where a field's appearance has it: the first run of the first element
  // inside the first container. Having no form gives "none", an empty form gives an empty string.
  auto const textOf = [&page](int32_t index) {
    std::unique_ptr<CForm> const form = page.GetAnnotation(index)->GetNormalAppearance();
    if (!form) return WString(u"none");
    std::unique_ptr<CContent> const content = form->GetContent();
    if (!content->GetNumElements()) return WString();
    std::unique_ptr<CContent> const value = As<CContainer>(content->GetElement(0))->GetContent();
    return As<CText>(value->GetElement(0))->GetRun(0).GetText();
  };
  EXPECT_EQ(textOf(0), u"only a value");
  // There is an appearance, though an empty one, and it is taken as it is even if the value says
  // "old".
  EXPECT_EQ(textOf(1), u"");
  EXPECT_EQ(textOf(2), u"none");  // but one for each state
  // Changed in the dictionary and not through a setter. The form in AP is now behind the value, so
  // the field is drawn from the value.
  QorObj const field = page.GetAnnotation(1)->Dictionary();
  Qor::PutByKey(field, "V", Qor::NewString(Qor::GetStore(field), false, "new", 3));
  EXPECT_EQ(textOf(1), u"new");
  // Reading the appearance has made one from the value but has not put it into the annotation.
  EXPECT_FALSE(Qor::HasKey(page.GetAnnotation(0)->Dictionary(), "AP"));
  // Storing is a step of its own. The box then spans the width of the field, 90.
  page.GetAnnotation(0)->SetNormalAppearance(page.GetAnnotation(0)->GetNormalAppearance().get());
  EXPECT_EQ(page.GetAnnotation(0)->GetNormalAppearance()->GetBoundingBox().GetRight(), 90);
}

// Those of other programs have boxes of their own, which must not become the annotation's rectangle.
TEST_F(Annotations, AppearancesStayWhatTheyAre) {
  CPage page = Open({"<</Subtype/Stamp/Rect[100 100 200 150]/AP<</N 6 0 R>>>>",
                     "<</Type/XObject/Subtype/Form/BBox[0 0 10 5]/Length 14>> stream\n0 0 10 5 re f \nendstream",
                     "<</Subtype/Square/Rect[300 300 400 400]/BS<</W 8>>>>"});
  auto const stamp = page.GetAnnotation(0), square = page.GetAnnotation(2);
  // The right edge of the stored form's box tells whose box it is: 10 is the stamp's form, 200
  // would be the stamp's own rectangle, 400 is that of the square.
  auto const boxOf = [](CAnnotation const& annotation) {
    QorObj const box = Qor::GetByKey(Qor::GetByKey(Qor::GetByKey(annotation.Dictionary(), "AP"), "N"), "BBox");
    return Qor::GetDouble(Qor::GetItem(box, 2));
  };
  stamp->SetNormalAppearance(stamp->GetNormalAppearance().get());
  EXPECT_EQ(boxOf(*stamp), 10);
  square->SetNormalAppearance(stamp->GetNormalAppearance().get());
  EXPECT_EQ(boxOf(*square), 10);
  // The generated form belongs to the square's rectangle. The other two are the form that the
  // stamp shows now and a copy of it, kept for the end of the test.
  std::unique_ptr<CForm> const drawn = square->GenerateAppearance(), old = stamp->GetNormalAppearance(),
                               copy = old->Clone();
  // The square showed the stamp's form until now, so fitting a new one must not write into the
  // form that the stamp still uses.
  square->SetNormalAppearance(drawn.get());
  EXPECT_EQ(boxOf(*square), 400);
  EXPECT_EQ(boxOf(*stamp), 10);

  // Nor when nobody shows them any more, or they are copies; and the place of a new one is that of its first
  // annotation.
  stamp->SetNormalAppearance(drawn.get());
  // The form was placed for the square, so it keeps 400 on the stamp, whose rectangle ends at 200.
  EXPECT_EQ(boxOf(*stamp), 400);
  for (CForm const* const look : {old.get(), copy.get()}) {
    // Null first, so that no annotation shows the form when it is set again. That must not make it
    // count as new and take on the rectangle.
    stamp->SetNormalAppearance(nullptr);
    stamp->SetNormalAppearance(look);
    EXPECT_EQ(boxOf(*stamp), 10);
  }
}

TEST_F(Annotations, ChangeNothingThatOthersShare) {
  // Both lines and both ink annotations refer to the same objects for border, endings, scribbles
  // and appearance. Each setter therefore has to give its annotation a copy of its own before it
  // writes.
  std::string const shared = "/Rect[1 1 9 9]/BS 9 0 R/LE 10 0 R/InkList 11 0 R/AP 12 0 R>>";
  CPage const page = Open({"<</Subtype/Line" + shared, "<</Subtype/Line" + shared, "<</Subtype/Ink" + shared,
                           "<</Subtype/Ink" + shared, "<</W 5>>", "[/Circle/Circle]", "[[1 1 2 2]]", "<</N 13 0 R>>",
                           "<</Subtype/Form/BBox[0 0 1 1]/Resources<<>>/Length 0>> stream\n\nendstream"});
  auto const line = page.GetAnnotation(0), otherLine = page.GetAnnotation(1), ink = page.GetAnnotation(2),
             otherInk = page.GetAnnotation(3);
  dynamic_cast<CLineAnnotation&>(*line).SetWidth(1);
  EXPECT_EQ(dynamic_cast<CLineAnnotation&>(*otherLine).GetWidth(), 5);
  dynamic_cast<CLineAnnotation&>(*line).SetStartPointEndingStyle(LineEndingStyle::Butt);
  // The copy has to take both endings, so that the one that is not set stays a circle.
  EXPECT_EQ(dynamic_cast<CLineAnnotation&>(*line).GetEndPointEndingStyle(), LineEndingStyle::Circle);
  EXPECT_EQ(dynamic_cast<CLineAnnotation&>(*otherLine).GetStartPointEndingStyle(), LineEndingStyle::Circle);
  dynamic_cast<CInkAnnotation&>(*ink).RemoveScribble(0);
  EXPECT_EQ(dynamic_cast<CInkAnnotation&>(*otherInk).GetNumScribbles(), 1);
  // Compared as an object and not by content: the other annotation must still refer to the very
  // same form, since even the AP dictionary around it is shared.
  QorObj const look = Qor::GetByKey(Qor::GetByKey(otherInk->Dictionary(), "AP"), "N");
  ink->SetNormalAppearance(ink->GenerateAppearance().get());
  EXPECT_EQ(Qor::GetByKey(Qor::GetByKey(otherInk->Dictionary(), "AP"), "N"), look);
}

TEST_F(Annotations, FreeTextIsSetAsItSays) {
  // Q says 9, while alignment knows 0 to 2 only. The text must be drawn all the same.
  CPage page = Open({"<</Subtype/FreeText/Rect[0 0 100 50]/DA(1 0 0 rg /TiRo 10.5 Tf)/Q 9/Contents(a\r\n\r\nb)>>"});
  auto const found = page.GetAnnotation(0);
  auto& text = dynamic_cast<CFreeTextAnnotation&>(*found);
  EXPECT_EQ(text.GetFontFace(), u"TiRo");
  EXPECT_EQ(text.GetFontSize(), 10.5);
  EXPECT_TRUE(text.GetTextColor().SameTypeEquals(CColor(1, 0, 0)));
  EXPECT_FALSE(text.GetPDFDict().Contains(u"C"));  // looking writes nothing

  // A font of the file may be replaced, one that the caller asks for may not.
  text.GenerateAppearance();
  text.SetFontFace(u"Unheard Of");
  EXPECT_EQ(ErrorOf([&] { text.GenerateAppearance(); }), "The specified font could not be found.");
  // The unknown font is still set, so the message shows that the size is looked at first.
  text.SetFontSize(0);
  EXPECT_EQ(ErrorOf([&] { text.GenerateAppearance(); }), "Invalid font size.");
  text.SetFontSize(10.5);

  // Each line is a run: blank ones count, long words are broken, and every line has a letter.
  struct {
    char16_t const* contents;
    double width;
    std::vector<WString> lines;
  } const kCases[] = {{u"a\r\n\r\nb", 100, {u"a", u"b"}},
                      {u"one two  three", 40, {u"one two", u"three"}},
                      {u"mmmm", 24, {u"mm", u"mm"}},
                      {u"m\U0001F600m", 1, {u"m", u"\U0001F600", u"m"}}};
  for (auto const& row : kCases) {
    SCOPED_TRACE(WStringToString(row.contents));
    text.SetContents(row.contents);
    text.SetRect({0, 0, row.width, 50});
    // Also replaces the unknown font from above, without which each row would fail.
    text.SetFontFace(u"Helvetica");
    std::unique_ptr<CContent> const content = text.GenerateAppearance()->GetContent();
    std::vector<WString> lines;
    for (int32_t i = 0; i < content->GetNumElements(); i++) {
      auto const drawn = As<CText>(content->GetElement(i));
      // Background and border are no text elements, so they are skipped here.
      for (int32_t j = 0; drawn && j < drawn->GetNumberOfRuns(); j++) lines.push_back(drawn->GetRun(j).GetText());
    }
    EXPECT_EQ(lines, row.lines);
  }

  // Accents stay in the box.
  text.SetRect({0, 0, 100, 50});
  auto const baseline = [&text](char16_t const* contents) {
    text.SetContents(contents);
    std::unique_ptr<CContent> const content = text.GenerateAppearance()->GetContent();
    return As<CText>(content->GetElement(content->GetNumElements() - 1))->GetRun(0).GetMatrix().V;
  };
  // The ring makes the letter higher, so its line has to start lower to stay beneath the top edge.
  EXPECT_LT(baseline(u"Å"), baseline(u"A"));

  // A font of the file may be replaced.
  page = Open({"<</Subtype/FreeText/Rect[0 0 100 50]/DA(/Unheard 10 Tf)/Contents(a)>>"});
  EXPECT_TRUE(page.GetAnnotation(0)->GenerateAppearance());
}

TEST_F(Annotations, FreeTextHasTheSizeAndDirectionThatAreSeen) {
  // Each look shows letters of 12, though DA says 9: directly, by a text matrix of 12, by a nested
  // form of 6 drawn at twice the size, by a box of 20 by 10 stretched to the 80 by 40 of the
  // rectangle (3 * 4), turned by the form's matrix, and turned by the text matrix.
  struct {
    char const *form, *text;
    double upwards;  // how far it runs so
  } const kLooks[] = {
      {"/BBox[0 0 80 40]", "BT /F 12 Tf (a) Tj ET", 0},
      {"/BBox[0 0 80 40]", "BT /F 1 Tf 12 0 0 12 5 5 Tm (a) Tj ET", 0},
      {"/BBox[0 0 80 40]", "q 2 0 0 2 0 0 cm /X Do Q", 0},
      {"/BBox[0 0 20 10]", "BT /F 3 Tf (a) Tj ET", 0},
      {"/BBox[0 0 40 80]/Matrix[0 1 -1 0 40 0]", "BT /F 12 Tf (a) Tj ET", 1},
      {"/BBox[0 0 80 40]", "BT /F 12 Tf 0 -1 1 0 5 30 Tm (a) Tj ET", -1},
  };
  for (auto const& [form, text, upwards] : kLooks) {
    std::string const font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";
    // The streams have no Length, so they are read up to endstream, and the rows can differ in
    // size.
    CPage const page =
        Open({"<</Subtype/FreeText/Rect[10 10 90 50]/DA(0 g /Helv 9 Tf)/Contents(a)/AP<</N 6 0 R>>>>",
              "<</Subtype/Form" + std::string(form) + "/Resources<<" + font + "/XObject<</X 7 0 R>>>>>> stream\n" +
                  text + "\nendstream",
              "<</Subtype/Form/BBox[0 0 40 20]/Resources<<" + font + ">>>> stream\nBT /F 6 Tf (a) Tj ET\nendstream"});
    auto const found = page.GetAnnotation(0);
    EXPECT_DOUBLE_EQ(dynamic_cast<CFreeTextAnnotation&>(*found).GetFontSize(), 12) << form << text;
    found->SetContents(u"a\nb");
    std::unique_ptr<CContent> const content = found->GenerateAppearance()->GetContent();
    auto const lines = As<CText>(content->GetElement(content->GetNumElements() - 1));
    CMatrix const place = lines->GetRun(0).GetMatrix(), next = lines->GetRun(1).GetMatrix();
    // B is the sine of the angle at which the line runs: 0 is level, 1 straight up, -1 straight
    // down.
    EXPECT_NEAR(place.B, upwards, 1e-6) << form << text;
    // The second line is beneath the first, as its readers see it.
    double const h = next.H - place.H, v = next.V - place.V;
    // A and B point along the line, C and D to the top of its letters. The step to the next line
    // must have no part along the first and more than 10 against the second. For text that runs
    // upwards, with C = -1, this means a step to the right.
    EXPECT_NEAR(h * place.A + v * place.B, 0, 1e-3) << form << text;
    EXPECT_LT(h * place.C + v * place.D, -10) << form << text;
  }
}

TEST_F(Annotations, FreeTextKeepsOffItsBorderAndHasItsCallout) {
  // Drawn counts the elements: background, border and text make 3, and a callout with its arrow
  // adds 2. A border of width W keeps the text off by W + 0.5, so 1 gives 101.5 and 3 gives 103.5,
  // and without a border it starts at 100. RD moves the box in first: 100 + 50 + 1.5 = 151.5, and
  // the baseline falls by 10 to 678.3.
  struct {
    char const* entries;
    double left, baseline;
    int32_t drawn;
  } const kCases[] = {
      {"", 101.5, 688.3, 3},
      {"/BS<</W 0>>", 100, 689.8, 2},
      {"/BS<</W 3>>", 103.5, 686.3, 3},
      {"/BS<</W 1>>/RD[50 10 0 0]/CL[100 500 120 600 150 600]/LE/OpenArrow", 151.5, 678.3, 5},
      {"/RD[150 0 150 0]", 101.5, 688.3, 3},  // which leaves no room
      {"/IT/FreeTextTypewriter", 100, 689.8, 2},
      {"/IT/FreeTextTypewriter/BS<</W 1>>", 101.5, 688.3, 3},
      {"/BS<</W 0>>/DA(1 1 0 rg /Helvetica 12 Tf)", 100, 689.8, 1},  // it would hide the text
      {"/BS<</W 0>>/DA(0 g /Helvetica 0 Tf)", 100, 689.8, 2},        // viewers choose the size
      {"/BS<</W 9>>/RD[0 0 0 186]", 101.9, 687.9, 3},                // so would the border
      {"/DA(0 g /Helvetica 0 Tf)", 101.5, 688.3, 3},                 // of whatever size fits
  };
  for (auto const& row : kCases) {
    // A row with its own DA puts that key into the dictionary twice, and the later one must count.
    CPage const page = Open({"<</Subtype/FreeText/Rect[100 500 300 700]/C[1 1 0]/Contents(a)/DA(0 g /Helvetica 12 Tf)" +
                             std::string(row.entries) + ">>"});
    std::unique_ptr<CContent> const content = page.GetAnnotation(0)->GenerateAppearance()->GetContent();
    EXPECT_EQ(content->GetNumElements(), row.drawn) << row.entries;
    // The text is drawn last, over the background and the border.
    CMatrix const place = As<CText>(content->GetElement(row.drawn - 1))->GetRun(0).GetMatrix();
    EXPECT_NEAR(place.H, row.left, 1e-3) << row.entries;
    EXPECT_NEAR(place.V, row.baseline, 1e-3) << row.entries;
  }
}

// Other fonts may be wider than the one that it had.
TEST_F(Annotations, FreeTextKeepsAllLinesOfItsOldLook) {
  CPage const page = Open({"<</Subtype/FreeText/Rect[0 0 50 15]/BS<</W 0>>/Contents(some words)/AP<</N 6 0 R>>>>",
                           "<</Subtype/Form/BBox[0 0 50 15]/Resources<</Font<</F<</Type/Font/Subtype/Type1"
                           "/BaseFont/Helvetica>>>>>>>> stream\nBT /F 12 Tf (some words) Tj ET\nendstream"});
  std::unique_ptr<CAnnotation> found = page.GetAnnotation(0);
  auto const lastBaseline = [&found] {
    std::unique_ptr<CContent> const content = found->GenerateAppearance()->GetContent();
    auto const text = As<CText>(content->GetElement(content->GetNumElements() - 1));
    return text->GetRun(text->GetNumberOfRuns() - 1).GetMatrix().V;
  };
  // At 12 the words are about 65 wide in Helvetica. In 50 they break into two lines, and a height
  // of 15 has room for one, so the size must shrink to keep the last baseline above the bottom
  // edge.
  EXPECT_GT(lastBaseline(), 0);
  dynamic_cast<CFreeTextAnnotation&>(*found).SetFontSize(12);
  // A size that the caller sets is kept, even if the second line then falls out of the box.
  EXPECT_LT(lastBaseline(), 0) << "as its caller wants it";
  found =
      Open({"<</Subtype/FreeText/Rect[0 0 50 15]/BS<</W 0>>/Contents(some words)/DA(/Helv 0 Tf)>>"}).GetAnnotation(0);
  EXPECT_GT(lastBaseline(), 0) << "of whatever size fits";
}

// By nine tenths of a letter: programs draw their marks in boxes of different heights, and at the angle of the text.
TEST_F(Annotations, MarksKnowTheirText) {
  CPage page = Open({"<</Subtype/Underline/QuadPoints[0 0 9 0 0 9 9 9]>>"});
  CContent content = page.GetContent();
  CTextState state;
  state.SetFontSize(10);
  CText text;
  // The matrix turns the text to run up the page, so the next line lies to the right. The line at
  // 120 is thus the second, though it is added first: the order of drawing is not that of reading.
  text.AddRun(CTextRun(u"and there", CFont(u"Helvetica"), CGraphicState(), state, {0, 1, -1, 0, 120, 100}));
  text.AddRun(CTextRun(u"Some words here", CFont(u"Helvetica"), CGraphicState(), state, {0, 1, -1, 0, 100, 100}));
  content.AddElement(text);
  // The word finder reads the page, so the new text has to be stored there first.
  page.UpdateContent();

  CWordFinder const finder(*document_, 0, nullptr);
  // In reading order the words are Some, words, here, and, there: 1 is "words" and 3 is "and".
  std::vector<CQuad> const words = finder.GetWordList(0)[1].GetQuads(), more = finder.GetWordList(0)[3].GetQuads();
  CHighlightAnnotation mark(page, {words[0], more[0]});
  EXPECT_EQ(mark.GetAnnotatedText(false), u"words and");
  EXPECT_EQ(mark.GetAnnotatedText(true), u"words\r\nand");
  mark.SetQuads({words[0], words[0]});
  EXPECT_EQ(mark.GetAnnotatedText(true), u"words");  // once
  // One quad for each letter of "words". Quads that touch must give one word and not five.
  std::vector<CQuad> letters = finder.GetWordList(0)[1].GetCharQuads();
  letters.resize(5);
  mark.SetQuads(letters);
  EXPECT_EQ(mark.GetAnnotatedText(true), u"words");
  mark.SetQuads({letters.rbegin(), letters.rend()});
  EXPECT_EQ(mark.GetAnnotatedText(true), u"words")
      << "a line from right to left shows some parts of words behind others";
  // The third letter is left out, and the gap it leaves reads as a space.
  mark.SetQuads({letters[0], letters[1], letters[3], more[0]});
  EXPECT_EQ(mark.GetAnnotatedText(false), u"wo d and");
  CQuad const first = finder.GetWordList(0)[0].GetQuads()[0], last = finder.GetWordList(0)[2].GetQuads()[0];
  CPoint const below = more[0].BottomLeft;
  // A single quad over both lines, from the start of "Some" to the end of "here" and down to the
  // foot of "and".
  mark.SetQuads({{first.TopLeft, last.TopRight, below, {below.H, last.TopRight.V}}});
  EXPECT_EQ(mark.GetAnnotatedText(false), u"Some words here and there") << "as it is read, not as it is drawn";
  CRect const whole = *page.GetBox("MediaBox");
  // The page now ends after the third letter, because the text runs upwards, so the rest of the
  // word lies outside.
  CRect const cut(0, 0, whole.URx, letters[2].BottomRight.V);
  page.SetBox("MediaBox", &cut);
  // A new finder, because the first one was made before the page was cut.
  mark.SetQuads(CWordFinder(*document_, 0, nullptr).GetWordList(0)[1].GetQuads());
  EXPECT_EQ(mark.GetAnnotatedText(false), u"words") << "at the edge of the page";
  page.SetBox("MediaBox", &whole);

  CUnderlineAnnotation const line(page, words);
  auto const drawn = line.GenerateAppearance()->GetContent()->GetElement(0);
  CRect const box = drawn->GetBoundingBox();
  EXPECT_NEAR(box.GetWidth(), 1, 0.1);  // a tenth of the size, upright as the text stands
  // The foot of this text is its right side. The line must stay inside the quad and not run into
  // the next line of text.
  EXPECT_LT(box.GetRight(), words[0].BottomLeft.H + 0.1);
  // The underline from the file lies in the corner of the page, where there is no text, so it
  // gives an empty string and no failure.
  EXPECT_EQ(dynamic_cast<CTextMarkupAnnotation&>(*page.GetAnnotation(0)).GetAnnotatedText(false), u"");
}

}  // namespace
