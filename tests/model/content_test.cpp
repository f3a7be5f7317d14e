// Page content taken apart, changed and written back, as .NET does it.
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <functional>

#include "caller.h"
#include "engine/api/codes_color.h"
#include "engine/api/codes_content.h"
#include "engine/api/codes_documents.h"

namespace {

using Segments = Returned<CSharp_delete_SegmentPtrVector>;
using Numbers = std::vector<double>;

// One page whose content reads as seven elements, which the tests fetch by index: 0 stroked
// rectangle, 1 filled curve, 2 container in layer /L, 3 form, 4 PostScript, 5 shading under a
// clip, 6 text. The layer is listed under /OFF, so the container starts out hidden. Reordering the
// stream shifts the indices and the expected kinds throughout.
constexpr char kFile[] = R"(%PDF-1.7
1 0 obj <</Type /Catalog /Pages 2 0 R /OCProperties <</OCGs [7 0 R] /D <</OFF [7 0 R]>>>>>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 300 300] /Contents 4 0 R /Resources <</XObject <</F 5 0 R /P 6 0 R>>
  /Properties <</L 7 0 R>> /Font <</T <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>>>
  /Shading <</S <</ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 1 1]
    /Function <</FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 0] /C1 [1 1 1]>>>>>>>>>> endobj
4 0 obj <</Length 177>> stream
2 w 10.250 10 100 50 re S
0 0 m 10 0 20 10 30 30 c h f
/OC /L BDC 1 0 0 rg 5 5 5 5 re f EMC
q 1 0 0 1 50 50 cm /F Do Q
/P Do
q 0 0 9 9 re W n /S sh Q
BT /T 12 Tf 100 100 Td (Text) Tj ET

endstream endobj
5 0 obj <</Type /XObject /Subtype /Form /BBox [0 0 20 20] /Length 14>> stream
0 0 20 20 re f
endstream endobj
6 0 obj <</Type /XObject /Subtype /PS /Length 8>> stream
showpage
endstream endobj
7 0 obj <</Type /OCG /Name (Layer)>> endobj
trailer <</Root 1 0 R>>)";

// Gives each test its own library, temporary folder and document. The document is opened by the
// first call of Open, so a test that needs document_ has to call Open before it.
class Content : public testing::Test {
 protected:
  Content() {
    CSharp_new_Library__SWIG_0();
    // The new library is not a return value: it is fetched through TakeMade, and as library_ is a
    // bare pointer the destructor has to delete it by hand.
    library_ = TakeMade().object;
    char name[] = "/tmp/content_test.XXXXXX";
    folder_ = mkdtemp(name);
  }
  ~Content() override {
    // Members are destroyed after this body has run, so the document is deleted here by hand;
    // otherwise it would outlive the library. The check for a leftover failure comes after both
    // deletions and so covers them too.
    document_.Delete();
    CSharp_delete_Library(library_);
    EXPECT_EQ(TakeFailure(), "");
    std::filesystem::remove_all(folder_);
  }

  // Of the first page.
  Object Open() {
    // Opens kFile from memory when there is no document, and otherwise keeps the present one.
    // After SaveAndReopen this gives the saved page; after document_.Delete() it gives the
    // untouched file again, which some tests use to start afresh.
    if (!document_) document_ = CSharp_new_Document__SWIG_4(&file_);
    return CSharp_Page_Content_get(Object(CSharp_Document_GetPage(document_, 0)));
  }

  // Writes the first page, saves the document and opens what has been saved.
  void SaveAndReopen() {
    // Edits to a content object reach the page through this call, so it has to come before saving.
    // Just the first page is written here; a test that changes others must update them itself.
    CSharp_Page_UpdateContent(Object(CSharp_Document_GetPage(document_, 0)));
    EXPECT_EQ(TakeFailure(), "");
    GivenText const path(StringToWString(folder_ + "/saved.pdf"));
    CSharp_Document_Save__SWIG_0(document_, int(SaveFlags::Full), path);
    EXPECT_EQ(TakeFailure(), "");
    // The old document goes before the saved one is opened, so what is read afterwards comes from
    // the file. Content fetched earlier still belongs to the old document; call Open again to see
    // the new one.
    document_.Delete();
    document_ = CSharp_new_Document__SWIG_1(path);
  }

  // Names the elements in order, with one space between them; empty content gives an empty string.
  // The elements inside containers and forms are not listed, so those need a call of their own.
  static std::string Kinds(void* content) {
    std::string kinds;
    for (int i = 0; i < CSharp_Content_NumElements_get(content); i++) {
      kinds += (i ? " " : "") + Object(CSharp_Content_GetElement(content, i)).Kind();
    }
    return kinds;
  }

  // Joins the segments without a separator, since the text of each brings its own brackets. The
  // numbers in it are rounded, so compare doubles where the last digits matter.
  static std::string SegmentsOf(void* path) {
    Segments const segments(CSharp_Path_Segments_get(path));
    std::string text;
    for (unsigned i = 0; i < CSharp_SegmentPtrVector_size(segments); i++) {
      text += TakeText(CSharp_Segment_ToString(Object(CSharp_SegmentPtrVector_getitemcopy(segments, int(i)))));
    }
    return text;
  }

  // For a stroked path the box includes the line width.
  static std::string BoxOf(void* element) {
    return TakeText(CSharp_Rect_ToString(Object(CSharp_Element_BoundingBox_get(element))));
  }

  // Takes paths only, because the state is fetched with the getter of Path.
  static std::string FillOf(void* element) {
    Object const state = CSharp_Path_GraphicState_get(element);
    return TakeText(CSharp_Color_ToString(Object(CSharp_GraphicState_FillColor_get(state))));
  }

  // The document is opened from a pointer to these bytes, so they are a member and live as long as
  // the fixture does.
  Bytes file_{kFile};
  Object document_;
  std::string folder_;
  void* library_;
};

// Replaces the segments of one path and appends a new one, then checks after a round trip that
// both arrived and that the neighbours kept their place. The inner block lets go of all handles
// before SaveAndReopen deletes their document.
TEST_F(Content, OneChangedPathAndANewOneAreSaved) {
  {
    Object const content = Open();
    EXPECT_EQ(Kinds(content), "Path Path Container Form PostScript Shading Text");
    EXPECT_EQ(TakeText(CSharp_Content_ToString(content)), "[ 7 elements ]");

    Object const curve = CSharp_Content_GetElement(content, 1);
    EXPECT_EQ(SegmentsOf(curve), "[ MoveTo ( 0,0 ) ][ CurveTo ( 10,0 ), ( 20,10 ), ( 30,30 ) ][ ClosePath ]");
    // The vector replaces the whole list: the three segments of the curve give way to a single
    // rectangle. No call puts the path back into the content, as the handle stands for the element
    // on the page.
    Segments const segments(CSharp_new_SegmentPtrVector__SWIG_0());
    CSharp_SegmentPtrVector_Add(segments, Object(CSharp_new_RectSegment__SWIG_1(1, 2, 3, 4)));
    CSharp_Path_Segments_set(curve, segments);

    Object const state = CSharp_new_GraphicState();
    CSharp_GraphicState_FillColor_set(state, Object(CSharp_new_Color__SWIG_1(0, 0.5, 1)));
    Object const triangle = CSharp_new_Path__SWIG_1(state);
    CSharp_Path_MoveTo(triangle, Object(CSharp_new_Point__SWIG_1(200, 200)));
    CSharp_Path_AddLine(triangle, Object(CSharp_new_Point__SWIG_1(250, 200)));
    // Takes two points, as the PDF operator v does: the current point (250,200) serves as the
    // first control point, (250,250) is the second and (200,250) the end.
    CSharp_Path_AddCurveV(triangle, Object(CSharp_new_Point__SWIG_1(250, 250)),
                          Object(CSharp_new_Point__SWIG_1(200, 250)));
    CSharp_Path_ClosePath(triangle);
    CSharp_Path_PaintOp_set(triangle, int(PaintOp::Fill));
    CSharp_Content_AddElement__SWIG_0(content, triangle);
    CSharp_Element_Translate(triangle, 10, 0);  // the very element, not a copy
  }
  SaveAndReopen();

  Object const content = Open();
  EXPECT_EQ(Kinds(content), "Path Path Container Form PostScript Shading Text Path");
  Object const untouched = CSharp_Content_GetElement(content, 0), changed = CSharp_Content_GetElement(content, 1),
               added = CSharp_Content_GetElement(content, 7);
  // The rectangle spans 10.25 to 110.25 and 10 to 60. Its line is 2 wide, which adds 1 on every
  // side: 9.25 to 111.25 and 9 to 61.
  EXPECT_EQ(BoxOf(untouched), "[ LLx=9.25, LLy=9, URx=111.25, URy=61 ]");
  EXPECT_EQ(SegmentsOf(changed), "[ RectSegment lowerLeft=( 1,2 ), width=3, height=4 ]");
  EXPECT_EQ(TakeText(CSharp_Rect_ToString(Object(CSharp_Page_BBox_get(Object(CSharp_Document_GetPage(document_, 0)))))),
            TakeText(CSharp_Rect_ToString(Object(CSharp_Content_BoundingBox_get(content)))));
  // The shape spans 200 to 250 both ways. The move by 10, made after it was added, gives 210 to
  // 260 across and leaves the height alone. It is filled, so no line width is added.
  EXPECT_EQ(BoxOf(added), "[ LLx=210, LLy=200, URx=260, URy=250 ]");
  EXPECT_EQ(CSharp_Path_PaintOp_get(added), int(PaintOp::Fill));
  EXPECT_EQ(FillOf(added), "[ space = DeviceRGB, Red=0, Green=0.5, Blue=1 ]");
}

// The getters of containers and forms hand out the same content every time, not a copy: what is
// added through one handle shows through the next.
TEST_F(Content, HoldersShareTheirContent) {
  struct {
    int index;
    void* (*getContent)(void*);
    char const* before;
  } const holders[] = {{2, CSharp_Container_Content_get, "Path"}, {3, CSharp_Form_Content_get, "Path"}};
  // Both rounds work on the same open document. The paths go into the holders and not onto the
  // page, so index 3 still finds the form in the second round.
  for (auto const& holder : holders) {
    Object const content = Open(), element = CSharp_Content_GetElement(content, holder.index),
                 inner = holder.getContent(element);
    SCOPED_TRACE(element.Kind());
    EXPECT_EQ(Kinds(inner), holder.before);
    // Index -1 puts the element in front of the others.
    CSharp_Content_AddElement__SWIG_1(inner, Object(CSharp_new_Path__SWIG_0()), -1);
    EXPECT_EQ(Kinds(Object(holder.getContent(element))), "Path Path");
  }

  Object const content = Open(), container = CSharp_Content_GetElement(content, 2);
  // A fresh context takes the states the document sets, where the layer is off, hence the 0 below.
  // MakeVisible changes the context, and the next query sees that.
  Object const context = CSharp_new_OptionalContentContext(document_);
  EXPECT_EQ(TakeText(CSharp_Container_MarkedContentTag_get(container)), "OC");
  EXPECT_EQ(CSharp_Container_IsCurrentlyVisible__SWIG_0(container, context), 0u);
  EXPECT_EQ(CSharp_Container_MakeVisible(container, context, content), 1u);
  EXPECT_EQ(CSharp_Container_IsCurrentlyVisible__SWIG_1(container, context, content), 1u);
  // Null takes the container out of its layer. The getter then has nothing to hand out, and an
  // Object without a target has an empty Kind.
  CSharp_Container_OptionalContentMembershipDict_set(container, nullptr);
  EXPECT_EQ(Object(CSharp_Container_OptionalContentMembershipDict_get(container)).Kind(), "");

  Object const group = CSharp_new_Group__SWIG_1(content);
  EXPECT_EQ(Kinds(Object(CSharp_Group_Content_get(group))), Kinds(content));
}

// Callers may hold no more than an element, and forms that belong to no document change, too.
TEST_F(Content, LaterEditsReachThePage) {
  auto const update = [this] { CSharp_Page_UpdateContent(Object(CSharp_Document_GetPage(document_, 0))); };
  // The content handle is a temporary and gone after this line. The path alone must be enough for
  // later moves to reach the page.
  Object const path = CSharp_Content_GetElement(Object(Open()), 0);
  EXPECT_EQ(CSharp_Content_NumElements_get(Object(Open())), 7);
  CSharp_Element_Translate(path, 1, 0);
  // The form holds the very path that lies on the page, so a move of it shows in both places. The
  // copies added further down stand on their own.
  Object const form = CSharp_new_Form__SWIG_0(Object(CSharp_new_Content__SWIG_1(path)));
  CSharp_Content_AddElement__SWIG_0(Object(Open()), form);
  update();
  EXPECT_EQ(CSharp_Content_NumElements_get(Object(Open())), 8);
  // The page has been written once by now, so this move and the copy below must be noticed as new
  // changes, or the next update would leave them out.
  CSharp_Element_Translate(path, 1, 0);
  Object const inner = CSharp_Form_Content_get(form);
  CSharp_Content_AddElement__SWIG_0(inner, Object(CSharp_Element_Clone__SWIG_0(path)));
  update();
  // Takes the hidden container out, and the rest anew.
  CSharp_Page_FlattenOptionalContent__SWIG_0(Object(CSharp_Document_GetPage(document_, 0)));
  // Even after flattening has rebuilt the page, the handles taken before it must still lead to
  // what is saved.
  CSharp_Element_Translate(path, 1, 0);
  CSharp_Content_AddElement__SWIG_0(inner, Object(CSharp_Element_Clone__SWIG_0(path)));
  SaveAndReopen();
  Object const content = Open();
  // Three moves by 1, one before the first update, one after it and one after flattening: 9.25 + 3
  // = 12.25 and 111.25 + 3 = 114.25.
  EXPECT_EQ(BoxOf(Object(CSharp_Content_GetElement(content, 0))), "[ LLx=12.25, LLy=9, URx=114.25, URy=61 ]");
  // The form was appended at index 7 and moved down to 6 when flattening took out the hidden
  // container at 2. It holds the path itself and the two copies.
  EXPECT_EQ(Kinds(Object(CSharp_Form_Content_get(Object(CSharp_Content_GetElement(content, 6))))), "Path Path Path");
}

// As letters do that are written to one person after the other. Their heading changes on all pages.
TEST_F(Content, FormsMayChangeFromPageToPage) {
  auto const newForm = [] { return Object(CSharp_new_Form__SWIG_0(Object(CSharp_new_Content__SWIG_0()))); };
  Object const first = Open(), letter = newForm(), heading = newForm(), path = CSharp_Content_GetElement(first, 0),
               box = CSharp_new_Rect__SWIG_1(0, 0, 9, 9);
  // Adds a copy, so that each call contributes an element of its own rather than the same path
  // again.
  auto const addPath = [&path](void* content) {
    CSharp_Content_AddElement__SWIG_0(content, Object(CSharp_Element_Clone__SWIG_0(path)));
  };
  Object const pages[] = {CSharp_Document_GetPage(document_, 0),
                          CSharp_Document_CreatePage(document_, PagePosition::Last, box)};
  for (Object const& page : pages) {
    // The letter gains a path before each page is written: the first page is written with one path
    // in it, the second with two. The form object is the same both times.
    addPath(Object(CSharp_Form_Content_get(letter)));
    // Each form is put in front, so the one added last comes first: on both pages the heading ends
    // up at index 0 and the letter at 1.
    for (void* const form : {static_cast<void*>(letter), static_cast<void*>(heading)}) {
      CSharp_Content_AddElement__SWIG_1(Object(CSharp_Page_Content_get(page)), form, -1);
    }
    CSharp_Page_UpdateContent(page);
  }
  // Now the heading changes after both pages have been written. Updating them again must bring it
  // to both, and must not bring the letter's second path to the first page.
  addPath(Object(CSharp_Form_Content_get(heading)));
  for (Object const& page : pages) CSharp_Page_UpdateContent(page);
  // One more change makes the first page be written again while the letter already holds two
  // paths. The copy goes to the end, so the indices of the forms stay.
  addPath(first);
  SaveAndReopen();
  auto const formOf = [this](int page, int index) {
    Object const content = CSharp_Page_Content_get(Object(CSharp_Document_GetPage(document_, page)));
    return Kinds(Object(CSharp_Form_Content_get(Object(CSharp_Content_GetElement(content, index)))));
  };
  EXPECT_EQ(formOf(0, 0), "Path");
  EXPECT_EQ(formOf(1, 0), "Path");
  EXPECT_EQ(formOf(0, 1), "Path");
  EXPECT_EQ(formOf(1, 1), "Path Path");
}

// The box of a form follows what is in it, however deep: outer holds middle, middle holds inner,
// and just inner is changed.
TEST_F(Content, FormsGrowWithTheFormsInThem) {
  auto const contentWith = [](void* element) { return Object(CSharp_new_Content__SWIG_1(element)); };
  auto const square = [](double size) {
    Object path = CSharp_new_Path__SWIG_0();
    CSharp_Path_AddRect(path, Object(CSharp_new_Point__SWIG_1(0, 0)), size, size);
    // Filled, so that no line width widens the box and its right edge equals the size given.
    CSharp_Path_PaintOp_set(path, int(PaintOp::Fill));
    return path;
  };
  auto const sizeOf = [](void* element) {
    return CSharp_Rect_Right_get(Object(CSharp_Element_BoundingBox_get(element)));
  };
  // The first form is made with nothing in it, and early is made around it in that state. Both
  // must grow once something is added.
  Object const inner = CSharp_new_Form__SWIG_0(Object(CSharp_new_Content__SWIG_0())),
               early = CSharp_new_Form__SWIG_0(contentWith(inner));
  auto const add = [&inner](void* element) {
    CSharp_Content_AddElement__SWIG_0(Object(CSharp_Form_Content_get(inner)), element);
  };
  add(square(20));
  Object const middle = CSharp_new_Form__SWIG_0(contentWith(inner)),
               outer = CSharp_new_Form__SWIG_0(contentWith(middle));
  EXPECT_EQ(sizeOf(outer), 20);
  EXPECT_GE(sizeOf(early), 20);
  add(square(30));
  EXPECT_EQ(sizeOf(outer), 30);
  // Replaces the content instead of adding to it: the squares of 20 and 30 are gone, and the new
  // box still has to reach outer.
  CSharp_Form_Content_set(inner, contentWith(square(40)));
  EXPECT_EQ(sizeOf(outer), 40);

  // None of them may come into the innermost one, by whatever way.
  Object const container = CSharp_new_Container__SWIG_0();
  // An empty container may go into inner; the loop is closed by the next step alone, which would
  // give inner, container, outer, middle and inner again. So the check has to look through
  // containers as well as forms, and also when content is set.
  add(container);
  EXPECT_EQ(TakeFailure(), "");
  CSharp_Container_Content_set(container, contentWith(outer));
  EXPECT_NE(TakeFailure().find("A form cannot hold itself."), std::string::npos);
}

// The path is in the group twice, and the group is in the container twice, so there are 2 x 2 = 4
// ways to it. Moving the container by 5 must move it by 5, not by 20.
TEST_F(Content, ContainersMoveTheirElementsOnce) {
  Object const content = Open(), path = CSharp_Content_GetElement(content, 0), group = CSharp_new_Group__SWIG_0(),
               container = CSharp_new_Container__SWIG_0();
  for (int i = 0; i < 2; i++) {
    CSharp_Content_AddElement__SWIG_0(Object(CSharp_Group_Content_get(group)), path);
    CSharp_Content_AddElement__SWIG_0(Object(CSharp_Container_Content_get(container)), group);
  }
  double const before = CSharp_Rect_Left_get(Object(CSharp_Element_BoundingBox_get(path)));
  CSharp_Element_Translate(container, 5, 0);
  EXPECT_EQ(CSharp_Rect_Left_get(Object(CSharp_Element_BoundingBox_get(path))), before + 5);
}

// Flattening writes each run of the text as a text of its own, once for each container.
TEST_F(Content, ContainersMayShareTheirContent) {
  Object const content = Open(), text = CSharp_Content_GetElement(content, 6), state = CSharp_new_GraphicState(),
               shared = CSharp_new_Content__SWIG_1(text);
  // Splits "Text" into "Te" and "xt". The second run gets a graphic state of its own below, so the
  // two really differ.
  CSharp_Text_SplitTextRunAtCharacter(text, 2);
  CSharp_GraphicState_ExtendedGraphicState_set(state, Object(CSharp_new_ExtendedGraphicState()));
  CSharp_TextRun_GraphicState_set(Object(CSharp_Text_GetRun(text, 1)), state);
  // Takes the text off the page, so that it is reached through the two containers alone. The
  // handle and the shared content keep it alive.
  CSharp_Content_RemoveElement(content, 6);
  for (int i = 0; i < 2; i++) {
    Object const container = CSharp_new_Container__SWIG_0();
    CSharp_Container_Content_set(container, shared);
    CSharp_Content_AddElement__SWIG_0(content, container);
  }
  CSharp_Page_FlattenOptionalContent__SWIG_0(Object(CSharp_Document_GetPage(document_, 0)));
  // Although two containers lead to the same text, the caller's object still has its two runs
  // after flattening.
  EXPECT_EQ(CSharp_Text_NumberOfRuns_get(text), 2);
}

// One layer is used by a container and by a form around it. After saving, both must still refer to
// the same layer and not to copies of it.
TEST_F(Content, LayersStayWhatTheyAre) {
  {
    Object const content = Open(), container = CSharp_Content_GetElement(content, 2);
    Object const layer = CSharp_Container_OptionalContentMembershipDict_get(container);
    Object const form = CSharp_new_Form__SWIG_0(Object(CSharp_new_Content__SWIG_1(container)));
    CSharp_Form_OptionalContentMembershipDict_set(form, layer);
    EXPECT_EQ(CSharp_Form_IsCurrentlyVisible__SWIG_0(form, Object(CSharp_new_OptionalContentContext(document_))), 0u);
    CSharp_Content_AddElement__SWIG_0(content, form);
    // The tag no longer says OC, yet the container has to stay under its layer after the round
    // trip.
    CSharp_Container_MarkedContentTag_set(container, GivenText(u"Span"));
  }
  SaveAndReopen();
  Object const content = Open(), container = CSharp_Content_GetElement(content, 2),
               form = CSharp_Content_GetElement(content, 7), context = CSharp_new_OptionalContentContext(document_);
  EXPECT_EQ(CSharp_Container_IsCurrentlyVisible__SWIG_0(container, context), 0u);
  // Switches the layer on by way of the form. The container, still hidden a line above, becomes
  // visible in the same context, which it could not do with a layer of its own.
  EXPECT_EQ(CSharp_Form_MakeVisible(form, context, content), 1u);
  EXPECT_EQ(CSharp_Container_IsCurrentlyVisible__SWIG_0(container, context), 1u) << "it is the same layer";
  Returned<CSharp_delete_OptionalContentGroupVector> const groups(CSharp_Document_OptionalContentGroups_get(document_));
  EXPECT_EQ(CSharp_OptionalContentGroupVector_size(groups), 1u);
}

// Elements held by a caller stay usable after their content and document are deleted, and can be
// put into another document.
TEST_F(Content, ElementsOutliveTheirDocument) {
  Object content = Open();
  // All four are fetched before anything is removed, while the indices still match the file.
  Object const path = CSharp_Content_GetElement(content, 0), layer = CSharp_Content_GetElement(content, 2),
               form = CSharp_Content_GetElement(content, 3),
               clip = CSharp_Element_Clip_get(Object(CSharp_Content_GetElement(content, 5)));
  CSharp_Content_RemoveElement(content, 0);
  EXPECT_EQ(CSharp_Container_IsCurrentlyVisible__SWIG_0(layer, Object(CSharp_new_OptionalContentContext(document_))),
            0u);
  content.Delete();
  document_.Delete();
  EXPECT_EQ(SegmentsOf(path), "[ RectSegment lowerLeft=( 10.25,10 ), width=100, height=50 ]");
  EXPECT_EQ(CSharp_Clip_NumElements(clip), 1);

  // With document_ deleted, this opens the file anew. The elements below therefore come from a
  // document that is gone and enter a different one.
  content = Open();
  while (CSharp_Content_NumElements_get(content)) CSharp_Content_RemoveElement(content, 0);
  for (Object const* const element : {&path, &layer, &form}) CSharp_Content_AddElement__SWIG_0(content, *element);
  content.Delete();
  SaveAndReopen();
  EXPECT_EQ(Kinds(Object(Open())), "Path Container Form");
  // The container is dropped and not unpacked, so its layer came along into the new document,
  // still switched off.
  CSharp_Page_FlattenOptionalContent__SWIG_0(Object(CSharp_Document_GetPage(document_, 0)));
  EXPECT_EQ(Kinds(Object(Open())), "Path Form") << "the layer was hidden";

  Object const untagged = CSharp_new_Container__SWIG_0();
  EXPECT_EQ(TakeText(CSharp_Container_MarkedContentTag_get(untagged)), "");
}

// Checks that tiny factors and large offsets are not rounded away in storage, though the text
// forms round them.
TEST_F(Content, ElementsKeepSmallScalesAndFarPlaces) {
  Object const path = CSharp_new_Path__SWIG_0();
  CSharp_Element_Matrix_set(path, Object(CSharp_new_Matrix__SWIG_1(0.00024, 0, 0, 0.00024, 100000, 0)));
  // The step is taken in the units of the matrix: 100 x 0.00024 = 0.024. That makes h about
  // 100000.024, which the text shows as 100000; a step in page units would have shown 100100.
  CSharp_Element_Translate(path, 100, 0);
  EXPECT_EQ(TakeText(CSharp_Matrix_ToString(Object(CSharp_Element_Matrix_get(path)))),
            "[ a=0.00024, b=0, c=0, d=0.00024, h=100000, v=0 ]");
  CSharp_Path_AddRect(path, Object(CSharp_new_Point__SWIG_1(400000, 0.1)), 50000.01, 1);
  std::string const drawn = "[ RectSegment lowerLeft=( 400000,0.1 ), width=50000, height=1 ]";
  EXPECT_EQ(drawn, SegmentsOf(path));
  // Writes back what was read, as a caller does who changes nothing. The path must come through
  // unaltered.
  CSharp_Path_Segments_set(path, Segments(CSharp_Path_Segments_get(path)));
  EXPECT_EQ(drawn, SegmentsOf(path));
  Segments const segments(CSharp_Path_Segments_get(path));
  // The text shows a width of 50000 even if the fraction is lost, so the number itself is
  // compared.
  EXPECT_EQ(CSharp_RectSegment_Width_get(Object(CSharp_SegmentPtrVector_getitemcopy(segments, 0))), 50000.01);
}

// A page may be added to its own content. It becomes a form, placed after the element whose index
// is given: after 0, hence at 1.
TEST_F(Content, PagesAreAddedAsForms) {
  {
    Object const content = Open(), page = CSharp_Document_GetPage(document_, 0);
    Object const matrix = CSharp_new_Matrix__SWIG_1(0.5, 0, 0, 0.5, 100, 0),
                 box = CSharp_new_Rect__SWIG_1(0, 0, 200, 100);
    CSharp_Content_AddPage(content, 0, document_, page, matrix, nullptr, 0, box);
    EXPECT_EQ(Kinds(content), "Path Form Path Container Form PostScript Shading Text");
  }
  SaveAndReopen();
  Object const content = Open(), form = CSharp_Content_GetElement(content, 1);
  // The box of 200 by 100 is halved and moved 100 to the right: 0 x 0.5 + 100 = 100 and 200 x 0.5
  // + 100 = 200 across, 0 to 50 upwards.
  EXPECT_EQ(BoxOf(form), "[ LLx=100, LLy=0, URx=200, URy=50 ]");
  // The form shows the page as it was before the call, with seven elements and without the form
  // itself.
  EXPECT_EQ(Kinds(Object(CSharp_Form_Content_get(form))), "Path Path Container Form PostScript Shading Text");
}

// Flattening by way of the content, the page or the document must give the same result.
TEST_F(Content, LayersAreFlattened) {
  auto const flatten = [this](auto what) {
    // Drops the document of the previous run, so that Open starts from the file with its layer
    // intact.
    document_.Delete();
    // Open has to come first, since it sets document_ for the calls that follow. The content is
    // fetched before flattening and read after it, so a handle already held must show the result.
    Object const content = Open(), page = CSharp_Document_GetPage(document_, 0);
    EXPECT_EQ(what(content, page, Object(CSharp_Document_OptionalContentContext_get(document_))), 1u);
    return Kinds(content);
  };
  std::string const flat = "Path Path Form PostScript Shading Text";
  EXPECT_EQ(flat, flatten([](void* content, void*, void* context) {
              return CSharp_Content_FlattenOptionalContent(content, context);
            }));
  EXPECT_EQ(flat, flatten([](void*, void* page, void*) { return CSharp_Page_FlattenOptionalContent__SWIG_0(page); }));
  EXPECT_EQ(flat, flatten([this](void*, void*, void* context) {
              return CSharp_Document_FlattenOptionalContent__SWIG_1(document_, context);
            }));
  // What another context shows stays, and is no layer any more.
  EXPECT_EQ(
      "Path Path Path Form PostScript Shading Text", flatten([this](void*, void* page, void* context) {
        Returned<CSharp_delete_OptionalContentGroupVector> const groups(
            CSharp_Document_OptionalContentGroups_get(document_));
        Returned<CSharp_delete_OptionalContentGroup> const group(CSharp_OptionalContentGroupVector_getitem(groups, 0));
        // Switches the layer on in this context before flattening. The container then vanishes,
        // but its path stays in its place: three paths instead of two.
        CSharp_OptionalContentContext_SetStateOfOCG(context, group, true);
        return CSharp_Page_FlattenOptionalContent__SWIG_1(page, context);
      }));
}

// Builds a clip and a scaled form, saves them and reads them back; then makes a PostScript object
// from a stream of the caller's.
TEST_F(Content, ClipsFormsAndPostScriptAreMade) {
  {
    Object const content = Open();
    Object const path = CSharp_Content_GetElement(content, 0);
    EXPECT_EQ(Object(CSharp_Element_Clip_get(path)).Kind(), "");
    // Despite its name, circle is a copy of the rectangle at index 0.
    Object const clip = CSharp_new_Clip(), circle = CSharp_Path_Clone__SWIG_0(path);
    CSharp_Clip_AddElement__SWIG_1(clip, circle);
    // The second copy is added at 1 and removed again from there, so the clip keeps one element,
    // which is checked after the round trip.
    CSharp_Clip_AddElement__SWIG_0(clip, Object(CSharp_Element_Clone__SWIG_0(path)), 1);
    CSharp_Clip_RemoveElements__SWIG_0(clip, 1);
    CSharp_Element_Clip_set(path, clip);

    Object const form = CSharp_new_Form__SWIG_0(Object(CSharp_new_Content__SWIG_1(circle)));
    CSharp_Element_Scale(form, 2, 2);
    CSharp_Content_AddElement__SWIG_1(content, form, -1);
  }
  SaveAndReopen();

  // The form was put in front, so everything from the file has moved up by one: the rectangle is
  // at 1 and the shading at 6.
  Object const content = Open(), form = CSharp_Content_GetElement(content, 0),
               path = CSharp_Content_GetElement(content, 1), clip = CSharp_Element_Clip_get(path);
  EXPECT_EQ(form.Kind(), "Form");
  // Twice the box of the rectangle with its line: 9.25, 9, 111.25 and 61 become 18.5, 18, 222.5
  // and 122.
  EXPECT_EQ(BoxOf(form), "[ LLx=18.5, LLy=18, URx=222.5, URy=122 ]");
  ASSERT_EQ(clip.Kind(), "Clip");
  EXPECT_EQ(CSharp_Clip_NumElements(clip), 1);
  EXPECT_EQ(SegmentsOf(Object(CSharp_Clip_GetElement(clip, 0))), SegmentsOf(path));
  Object const shading = CSharp_Content_GetElement(content, 6);
  EXPECT_EQ(TakeText(CSharp_ColorSpace_Name_get(Object(CSharp_Shading_ColorSpace_get(shading)))), "DeviceRGB");

  struct Source : BaseInputNozzle {
    // Ignores the size asked for and hands over all bytes at once. The exchange leaves the vector
    // empty, so the next call returns nothing, which marks the end.
    std::vector<uint8_t> read(int32_t) override { return std::exchange(left, {}); }
    std::vector<uint8_t> left = {'q', 'u', 'i', 't'};
  } source;
  Object const postScript = CSharp_new_PostScript(&source);
  EXPECT_EQ(CSharp_PDFStream_Length_get(Object(CSharp_PostScript_Stream_get(postScript))), 4);
}

TEST_F(Content, GraphicStatesKeepWhatTheyAreGiven) {
  Object const state = CSharp_new_GraphicState();
  auto const dashes = [&] {
    // The vector returned is freed at the end of this lambda, so the numbers are copied out
    // before.
    Returned<CSharp_delete_DoubleVector> const pattern(CSharp_GraphicState_DashPattern_get(state));
    return *static_cast<Numbers*>(static_cast<void*>(pattern));
  };
  // The first number is the phase and the rest are dash lengths, so a new state has phase 0 and no
  // dashes: a solid line.
  EXPECT_EQ(dashes(), Numbers{0});
  // From the longest pattern accepted, a phase and 11 lengths, down to a phase alone. Going from
  // long to short also shows that no old lengths stay behind.
  for (size_t const count : {12, 2, 1}) {
    Numbers pattern(count, 1.5);
    CSharp_GraphicState_DashPattern_set(state, &pattern);
    EXPECT_EQ(dashes(), pattern);
  }
  EXPECT_EQ(CSharp_GraphicState_Width_get(state), 1);
  EXPECT_EQ(CSharp_GraphicState_RenderIntent_get(state), int(RenderIntent::RelativeColorimetric));
  CSharp_GraphicState_RenderIntent_set(state, int(RenderIntent::Saturation));
  EXPECT_EQ(CSharp_GraphicState_RenderIntent_get(state), int(RenderIntent::Saturation));

  {  // a color that is disposed of takes nothing with it
    Object const color = CSharp_new_Color__SWIG_0(0.5);
    CSharp_GraphicState_StrokeColor_set(state, color);
    CSharp_Color_DisposeChildren(color);
    // Disposes of the colour handed out by the getter as well. The state must still have its own,
    // which the path made from it shows below.
    CSharp_Color_DisposeChildren(Object(CSharp_GraphicState_StrokeColor_get(state)));
  }
  Object const path = CSharp_new_Path__SWIG_1(state), copy = CSharp_Path_GraphicState_get(path);
  EXPECT_EQ(TakeText(CSharp_Color_ToString(Object(CSharp_GraphicState_StrokeColor_get(copy)))),
            "[ space = DeviceGray, Gray=0.5 ]");

  CSharp_GraphicState_ExtendedGraphicState_set(state, Object(CSharp_new_ExtendedGraphicState()));
  EXPECT_EQ(Object(CSharp_GraphicState_ExtendedGraphicState_get(state)).Kind(), "ExtendedGraphicState");
  // Null removes the extended state again, and the getter returns nothing.
  CSharp_GraphicState_ExtendedGraphicState_set(state, nullptr);
  EXPECT_EQ(Object(CSharp_GraphicState_ExtendedGraphicState_get(state)).Kind(), "");
}

// Each refused call must report its exact failure, make no object and leave the page as it was.
TEST_F(Content, WrongArgumentsChangeNothing) {
  Object const content = Open(), path = CSharp_Content_GetElement(content, 0),
               container = CSharp_Content_GetElement(content, 2), state = CSharp_new_GraphicState();
  // DeviceRGB has three components and DefaultCMYK needs four, so this space is refused for it
  // below.
  Object const rgb = CSharp_new_NamedColorSpace__SWIG_0(GivenText(u"DeviceRGB"));
  // Thirteen zeros, one number more than the longest pattern accepted.
  Numbers tooLong(13);
  Segments const none(CSharp_new_SegmentPtrVector__SWIG_0());
  struct {
    std::function<void()> call;
    char const* failure;
  } const refused[] = {
      {[&] { CSharp_Content_AddElement__SWIG_1(content, path, -2); },
       "ApplicationException: The index supplied for the element to be inserted is outside the range of the Content "
       "object."},
      {[&] { CSharp_Content_AddElement__SWIG_1(content, path, 8); },
       "ApplicationException: The index supplied for the element to be inserted is outside the range of the Content "
       "object."},
      {[&] { CSharp_Content_AddElement__SWIG_0(content, nullptr); },
       "ArgumentNullException: Attempt to dereference null CElement"},
      {[&] { CSharp_Content_GetDefaultColorSpace(content, GivenText(u"defaultrgb")); },
       "ApplicationException: Default color space name must be DefaultRGB or DefaultCMYK or DefaultGray"},
      {[&] { CSharp_Content_SetDefaultColorSpace(content, GivenText(u"DefaultCMYK"), rgb); },
       "ApplicationException: Color space must have as many components as the colors it is for"},
      {[&] { CSharp_Container_Content_set(container, nullptr); }, "ApplicationException: Attempt to set null Content"},
      {[&] { CSharp_Path_GraphicState_set(path, nullptr); }, "ApplicationException: Attempt to set null GraphicState"},
      {[&] { CSharp_Path_Segments_set(path, none); },
       "ApplicationException: A path must contain at least one segment."},
      {[&] { CSharp_Element_Matrix_set(path, Object(CSharp_new_Matrix__SWIG_1(1, 0, 0, 1, std::nan(""), 0))); },
       "LibraryException 2: Quillery Error: a value is not accepted here, Error number: 2, Additional information: A "
       "matrix needs finite numbers. (Quillery Error, A matrix needs finite numbers.)"},
      {[&] { CSharp_Path_MoveTo(path, nullptr); }, "ArgumentNullException: Attempt to dereference null CPoint"},
      {[&] { CSharp_Path_Clone__SWIG_1(path, 3); },
       "ApplicationException: NoGraphicState and CopyClipping may not be specified together"},
      {[&] { CSharp_GraphicState_RenderIntent_set(state, 4); },
       "ApplicationException: UseProfileIntent not permitted for graphic state."},
      {[&] { CSharp_GraphicState_RenderIntent_set(state, -1); }, "ApplicationException: Unknown rendering intent."},
      {[&] { CSharp_GraphicState_DashPattern_set(state, &tooLong); },
       "ApplicationException: A dash pattern may have a phase and 11 lengths at most."},
      {[&] { CSharp_new_PostScript(nullptr); }, "ArgumentNullException: BaseInputNozzle & type is null"},
  };
  for (auto const& [call, failure] : refused) {
    call();
    // Taking the failure also clears it, so it does not show up in the next case or in the
    // destructor's check.
    EXPECT_EQ(TakeFailure(), failure);
    // New objects are reported through TakeMade, so an empty name shows that the refused call made
    // none.
    EXPECT_EQ(TakeMade().name, "");
  }
  // The calls above were aimed at this content and its first path, and neither may show a trace of
  // them.
  EXPECT_EQ(Kinds(content), "Path Path Container Form PostScript Shading Text");
  EXPECT_EQ(SegmentsOf(path), "[ RectSegment lowerLeft=( 10.25,10 ), width=100, height=50 ]");
}

}  // namespace
