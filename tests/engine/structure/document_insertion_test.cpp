/*
 * Puts pages through copying, replacing, moving and deleting, and checks that what belongs to them
 * follows: links, form fields, scripts, tags, bookmarks, layers and resources. A test writes its
 * files as lists of object bodies, where the first body is object 1, so that "3 0 R" is the third
 * string of the list. It opens them as documents, changes them through Insert or the calls of the
 * engine, and then follows paths through the objects to compare their text or their identity.
 * PageCopies has the helpers for this, and TagCopies adds a printer for the structure tree. Where
 * the outcome is settled only on writing, a test saves or copies the document first and looks
 * afterwards.
 */
#include <unistd.h>

#include <filesystem>
#include <list>

#include "engine/api/raruziv_annotations.h"
#include "engine/base/atom.h"
#include "engine/document/containers.h"
#include "engine/document/document.h"
#include "engine/structure/field_references.h"
#include "engine/structure/layers.h"
#include "engine/writing/writer.h"
#include "tests/engine/document_support.h"
#include "tests/engine/save_support.h"
#include "tests/engine/structure_support.h"

namespace {

struct PageCopies : testing::Test {
  ThrowErrors const errors;

  // The page handle is released before the object is returned. Callers keep such objects across
  // later insertions and deletions, so they can tell whether a page is still the same object or
  // has become null.
  static QorObj Page(CoreDoc doc, int32_t index) {
    CorePage const page = RARuziv::AcquirePage(doc, index);
    QorObj const object = RARuziv::GetPageObject(page);
    RARuziv::ReleasePage(page);
    return object;
  }
  static QorObj Annotation(QorObj page, int32_t index) { return Qor::GetItem(Qor::GetByKey(page, "Annots"), index); }
  static QorObj Catalog(CoreDoc doc) { return Qor::GetCatalog(RARuziv::GetObjectStore(doc)); }
  static QorObj Form(CoreDoc doc) { return Qor::GetByKey(Catalog(doc), "AcroForm"); }

  // The value at a path such as "Kids/0/T".
  static QorObj At(QorObj object, std::string const& path) {
    // For "Kids/0/T" the steps are "Kids" from 0 to 4, "0" from 5 to 6, and "T" from 7, where find
    // gives npos and min cuts it to the length 8. Then start is 9 and the loop ends. An empty path
    // gives the object itself.
    for (size_t start = 0; start < path.size();) {
      size_t const end = std::min(path.find('/', start), path.size());
      std::string const step = path.substr(start, end - start);
      // The first character decides: a digit makes the step an index into an array, anything else
      // a key. A key that begins with a digit can therefore not be reached. A step that finds
      // nothing does not stop the loop, and tests rely on this when they expect "null" at the end
      // of a path.
      object = isdigit(step[0]) ? Qor::GetItem(object, std::stoi(step)) : Qor::GetByKey(object, step.c_str());
      start = end + 1;
    }
    return object;
  }
  static std::string TextAt(QorObj object, std::string const& path) { return TextOf(At(object, path)); }
  static std::string TitlesIn(CoreDoc document) {  // of bookmarks that have none above them
    std::string titles;
    // Follows the chain of Next links until one is missing, so it relies on a chain without a
    // ring. Each title keeps the brackets of its string, which is why three bookmarks print as
    // "(a)(b)(c)".
    for (QorObj item = At(Catalog(document), "Outlines/First"); Qor::TypeOf(item) != ObjectType::Null;
         item = At(item, "Next")) {
      titles += TextAt(item, "Title");
    }
    return titles;
  }

  // The new pages go behind the page with the index after. With -1 they go to the front, and with
  // -2 behind the last page: inserting the pages 1 and 0 one after the other at -1 leaves them in
  // the order 0, 1. The count may be zero. No monitor is passed, so a test of progress has to call
  // InsertPages itself.
  static void Insert(CoreDoc doc, int32_t after, CoreDoc source, int32_t first, int32_t count,
                     InsertFlags flags = InsertFlags::None, CoreCancelProc cancel = nullptr, void* data = nullptr) {
    RARuziv::InsertPages(doc, after, source, first, count, flags, nullptr, nullptr, cancel, data);
  }

  // Three pages; fields and links on the first two.
  std::string const form = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/Dests<</second[4 0 R/Fit]/third[5 0 R/Fit]>>/AcroForm<</Fields[6 0 R 7 0 R 18 0 R]"
      "/DA(/F1 9 Tf)/DR<</Font<</F1 16 0 R/F2 17 0 R>>>>/CO[8 0 R 9 0 R 18 0 R]/NeedAppearances true>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 300 400]/Rotate 90"
      "/Resources<</Font<</F1 16 0 R>>>>>>",
      "<</Type/Page/Parent 2 0 R/Contents 15 0 R/Annots[6 0 R 8 0 R 10 0 R 11 0 R 12 0 R 13 0 R]/StructParents 0>>",
      "<</Type/Page/Parent 2 0 R/Annots[9 0 R 14 0 R]/Rotate 0>>",
      "<</Type/Page/Parent 2 0 R/Annots[18 0 R]>>",
      "<</Type/Annot/Subtype/Widget/FT/Tx/T(name)/V(Ada)/P 3 0 R/AP<</N 15 0 R>>>>",
      "<</FT/Tx/T(address)/Kids[8 0 R 9 0 R]/DA(0 g/F2 12 Tf)>>",
      "<</Type/Annot/Subtype/Widget/T(street)/Parent 7 0 R/P 3 0 R/AP<</N 15 0 R>>>>",
      "<</Type/Annot/Subtype/Widget/T(city)/Parent 7 0 R/P 4 0 R/AP<</N 15 0 R>>>>",
      "<</Type/Annot/Subtype/Link/Dest[4 0 R/XYZ 1 2 null]>>",
      "<</Type/Annot/Subtype/Link/A<</S/GoTo/D/second/Next<</S/GoTo/D(third)/Next<</S/JavaScript/JS(x)>>>>>>>>",
      "<</Type/Annot/Subtype/Link/A<</S/GoTo/D[5 0 R/Fit]>>>>",
      "<</Type/Annot/Subtype/Text/Popup 14 0 R/Contents(note)>>",
      "<</Type/Annot/Subtype/Popup/Parent 13 0 R>>",
      Stream("BT /F1 9 Tf ET"),
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Courier>>",
      "<</Type/Annot/Subtype/Widget/FT/Tx/T(last)/P 5 0 R>>",
  });
  // A target without pages, form, tags or layers. Whatever a test counts in it afterwards has come
  // with the copies, and names are free, so nothing is renamed at the first insertion.
  std::string const empty = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"});
};

// Goes through one insertion in full. The third page stays behind on purpose: the field "last",
// one entry of the calculation order and the destinations "third" belong to it, and must not come.
TEST_F(PageCopies, BringAllThatBelongsToThem) {
  TestDocument const target(empty);
  {
    // The source is closed at the end of this block, so all that is read below has to live in the
    // target alone.
    TestDocument const source(form);
    Insert(target, -1, source, 0, 2);
    EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(source), DocumentFlags::IsModified));
  }
  ASSERT_EQ(2, RARuziv::CountPages(target));
  QorObj const first = Page(target, 0), second = Page(target, 1);
  // These paths look at the page itself and not at the page list above it. In the source, the box,
  // the angle of 90 and the resources stand in the page list, so the copy must have them written
  // into it. The second page has its own angle of 0, which wins over the inherited one.
  EXPECT_EQ("[0 0 300 400]", TextAt(first, "MediaBox"));
  EXPECT_EQ("90", TextAt(first, "Rotate"));
  EXPECT_EQ("0", TextAt(second, "Rotate"));
  EXPECT_EQ("/Helvetica", TextAt(first, "Resources/Font/F1/BaseFont"));
  // Both pages inherited the same resources. The copies have to share one object, too, or each
  // page of a long document would carry its own set.
  EXPECT_TRUE(Qor::AreEqual(At(first, "Resources"), At(second, "Resources")));
  // The source has no structure tree. A number left on the page would lead to a foreign tag as
  // soon as the target gets one.
  EXPECT_FALSE(Qor::HasKey(first, "StructParents"));

  // Links among the pages lead to the copies, others nowhere.
  EXPECT_TRUE(Qor::AreEqual(second, At(first, "Annots/2/Dest/0")));
  EXPECT_EQ("2", TextAt(first, "Annots/2/Dest/3"));
  EXPECT_TRUE(Qor::AreEqual(second, At(first, "Annots/3/A/D/0")));
  // The link went to "second", then to "third", then ran a script. The third page was not copied,
  // so its step drops out of the chain and the script follows the first step directly.
  EXPECT_EQ("(x)", TextAt(first, "Annots/3/A/Next/JS"));
  // This link had only the third page to go to. It stays on the page as an annotation, but without
  // an action.
  EXPECT_FALSE(Qor::HasKey(Annotation(first, 4), "A"));
  // The note is on the first page and its popup on the second. Both ends of the pair must name the
  // copies.
  EXPECT_TRUE(Qor::AreEqual(At(first, "Annots/5"), At(second, "Annots/1/Parent")));

  // The form has the fields of these pages, as they belong together.
  QorObj const fields = At(Form(target), "Fields");
  ASSERT_EQ(2, Qor::CountItems(fields));
  // The test takes the two fields in either order, and tells them apart by the kids that only
  // "address" has.
  QorObj const address = At(fields, "0/Kids") ? At(fields, "0") : At(fields, "1");
  EXPECT_EQ("(address)", TextAt(address, "T"));
  EXPECT_EQ(2, Qor::CountItems(At(address, "Kids")));
  EXPECT_TRUE(Qor::AreEqual(At(first, "Annots/1"), At(address, "Kids/0")));
  EXPECT_TRUE(Qor::AreEqual(At(second, "Annots/0"), At(address, "Kids/1")));
  EXPECT_EQ("(Ada)", TextAt(first, "Annots/0/V"));
  // The field had no appearance string of its own and took that of the form. The target has
  // another form, so the copy carries the string itself. The font F2 below comes because the field
  // "address" names it.
  EXPECT_EQ("(/F1 9 Tf)", TextAt(first, "Annots/0/DA"));
  EXPECT_EQ("/Courier", TextAt(Form(target), "DR/Font/F2/BaseFont"));
  EXPECT_EQ(2, Qor::CountItems(At(Form(target), "CO")));
  EXPECT_EQ("true", TextAt(Form(target), "NeedAppearances"));
}

// What tells readers who cannot see the pages what is on them, and in which order to read it.
class TagCopies : public PageCopies {
 protected:
  // Spelled out, with the number of the page for each mark: "Document(H1(0:0)P(0:1 1:0))".
  static std::string Tags(CoreDoc doc) {
    // Prints the tree below the root and not the root itself. A document without a tree gives an
    // empty text, since no children are found on the missing root.
    QorObj const root = At(Catalog(doc), "StructTreeRoot");
    std::string text;
    AddTags(doc, root, text);
    return text;
  }

  // Walks the tree in reading order and appends to text. An entry of K is a further element if it
  // has S, an annotation if it has Obj, and otherwise a mark, either a bare number or a dictionary
  // with MCID. Marks and annotations are each followed by a space, so K[1 <</Pg 4 0 R/MCID 0>>] on
  // the first page prints "0:1 1:0 ". The walk has no guard against rings, so the trees it gets
  // must not have them.
  static void AddTags(CoreDoc doc, QorObj element, std::string& text) {
    QorObj const children = At(element, "K");
    bool const areMany = Qor::TypeOf(children) == ObjectType::Array;
    // K may hold one child without a list around it. Then the count is 1 if there is a child and 0
    // if there is none, and the loop takes the child itself.
    for (int32_t i = 0, count = areMany ? Qor::CountItems(children) : bool(children); i < count; i++) {
      QorObj const child = areMany ? Qor::GetItem(children, i) : children;
      bool const isNumber = Qor::TypeOf(child) == ObjectType::Integer;
      if (Qor::HasKey(child, "S")) {
        text += TextAt(child, "S").substr(1) + "(";
        AddTags(doc, child, text);
        text += ")";
        // Each test that prints a tree also checks here that every element names the one above it.
        // An expected text alone would not show a copy that still points to its former parent.
        EXPECT_TRUE(Qor::AreEqual(At(child, "P"), element));
      } else if (Qor::HasKey(child, "Obj")) {
        text += TextAt(child, "Obj/Subtype") + " ";
      } else {
        // A bare number belongs to the page that its element names, while a dictionary must name
        // the page itself. The engine's copies have to write it there, as this does not fall back
        // to the element. A page that is not in the document prints as the number of pages, such
        // as "2:0" in one with two pages, so it cannot be taken for a real one.
        QorObj const page = isNumber ? At(element, "Pg") : At(child, "Pg");
        int32_t number = 0;
        while (number < RARuziv::CountPages(doc) && !Qor::AreEqual(Page(doc, number), page)) number++;
        text += std::to_string(number) + ":" + (isNumber ? TextOf(child) : TextAt(child, "MCID")) + " ";
      }
    }
  }

  // Two pages and four tags: a title on the first, a paragraph that runs over both, a link on the
  // first, and a figure on the second. The types Title and Text have a meaning only through the
  // role map. In the list that leads back from content, 7 and 8 are the pages and 9 is the link
  // annotation. Object 12 is a spare annotation that no page lists; one test makes the tag name it
  // in place of 11.
  std::string const tagged = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R/MarkInfo<</Marked true>>/Lang(de)>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 7/Annots[11 0 R]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 8>>",
      "<</Type/StructTreeRoot/K 6 0 R/RoleMap<</Title/H1/Text/P>>/ParentTree<</Nums[7[7 0 R 8 0 R]8[8 0 R 10 0 R]9 9 0 "
      "R"
      "]>>>>",
      "<</S/Document/P 5 0 R/K[7 0 R 8 0 R 9 0 R 10 0 R]>>",
      "<</S/Title/P 6 0 R/Pg 3 0 R/K 0/Alt(a)>>",
      "<</S/Text/P 6 0 R/Pg 3 0 R/K[1<</Type/MCR/Pg 4 0 R/MCID 0>>]>>",
      "<</S/Link/P 6 0 R/K<</Type/OBJR/Obj 11 0 R/Pg 3 0 R>>>>",
      "<</S/Figure/P 6 0 R/Pg 4 0 R/K[1]>>",
      "<</Type/Annot/Subtype/Link/StructParent 9>>",
      "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]>>",
  });
};

TEST_F(TagCopies, ComeWithTheirPages) {
  std::string const all = "Document(Title(0:0 )Text(0:1 1:0 )Link(/Link )Figure(1:1 ))";
  TestDocument const source(tagged), whole(empty), oneByOne(empty), second(empty);
  Insert(whole, -1, source, 0, 2);
  EXPECT_EQ(all, Tags(whole));
  EXPECT_EQ("true", TextAt(Catalog(whole), "MarkInfo/Marked"));
  EXPECT_EQ("(de)", TextAt(Catalog(whole), "Lang"));
  EXPECT_EQ("(a)", TextAt(Catalog(whole), "StructTreeRoot/K/0/K/0/Alt"));
  // Inserting no pages is no error, and must not leave an element without content behind.
  Insert(oneByOne, -1, source, 0, 0);
  EXPECT_EQ("", Tags(oneByOne));
  // The second page comes first and the first page then goes in front of it. The tags must join
  // what is there: one Document, and one Text that gets back its first half, just as when both
  // pages come at once.
  for (int32_t const page : {1, 0}) Insert(oneByOne, -1, source, page, 1);
  EXPECT_EQ(all, Tags(oneByOne));
  // Without the first page, Title and Link have nothing left. Text keeps only its mark on the
  // second page, which is page 0 here, hence "Text(0:0 )".
  Insert(second, -1, source, 1, 1);
  EXPECT_EQ("Document(Text(0:0 )Figure(0:1 ))", Tags(second));

  // They go with their pages, too.
  RARuziv::ReplacePages(oneByOne, 1, source, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
  // The first page of the source is in this document already, so it comes as a second copy with a
  // Document of its own. The tags of the page that it replaced are gone, and Text on page 0 loses
  // the mark it had there.
  EXPECT_EQ("Document(Title(0:0 )Text(0:1 )Link(/Link ))Document(Title(1:0 )Text(1:1 )Link(/Link ))", Tags(oneByOne));
  RARuziv::DeletePages(whole, 0, 0, nullptr, nullptr);
  EXPECT_EQ("Document(Text(0:0 )Figure(0:1 ))", Tags(whole));
  RARuziv::DeletePages(whole, 0, 0, nullptr, nullptr);
  EXPECT_EQ("", Tags(whole));
  // Counts the objects that consist of an empty list and nothing else. One is expected when all
  // pages and their tags have gone.
  int emptyLists = 0;
  for (QorObj const object : Document::Of(whole).Store().IndirectObjects()) emptyLists += TextOf(object) == "[]";
  EXPECT_EQ(1, emptyLists) << "that of the tree; those of elements that have gone would slow down each save";

  // Nothing else goes, whatever a damaged file takes for tags and fields.
  for (std::string const annotations : {"[<</Subtype/Widget/Parent 4 0 R>>]", "<</Subtype/Link/P 4 0 R>>"}) {
    TestDocument const damaged(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R/StructParents 0/Annots" + annotations + ">>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</Type/StructTreeRoot/ParentTree<</Nums[0[3 0 R 4 0 R]]>>>>",
    }));
    RARuziv::DeletePages(damaged, 0, 0, nullptr, nullptr);
    EXPECT_EQ("/Page", TextAt(Page(damaged, 0), "Type"));
  }

  // Another document has another meaning for one of the types.
  TestDocument const other(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 4 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0>>",
      "<</Type/StructTreeRoot/K 5 0 R/RoleMap<</Title/Caption>>/ParentTree<</Nums[0[5 0 R]]>>>>",
      "<</S/P/P 4 0 R/Pg 3 0 R/K[0]>>",
  }));
  // Title means H1 in the source but Caption here. The copy is therefore written as H1 directly,
  // and the role map that the document has stays as it is. Text has no meaning here yet, so this
  // name can come unchanged.
  Insert(other, 0, source, 0, 1);
  EXPECT_EQ("P(0:0 )Document(H1(1:0 )Text(1:1 )Link(/Link ))", Tags(other));
  Insert(other, -1, source, 1, 1);
  EXPECT_EQ("Document(Text(0:0 )Figure(0:1 ))P(1:0 )Document(H1(2:0 )Text(2:1 )Link(/Link ))", Tags(other));
  // Within one document, page 1 is copied behind page 2. The copy gets a P of its own at 3:0, and
  // the original P stays at 1:0.
  Insert(other, 2, other, 1, 1);
  EXPECT_EQ("Document(Text(0:0 )Figure(0:1 ))P(1:0 )Document(H1(2:0 )Text(2:1 )Link(/Link ))P(3:0 )", Tags(other));
}

// Each form has a mark 0, as the page has, and the number that another page has in the target.
TEST_F(TagCopies, ComeWithFormsWithinForms) {
  // The page draws a form, and this draws another form, which has the tagged mark. The numbers for
  // the way back are 0 for the page and 8 for the inner form. The outer form has a 9 that the tree
  // does not list, while 9 belongs to a link in the target.
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0/Resources<</XObject<</F 4 0 R>>>>>>",
      Stream("/F Do", "/Subtype/Form/StructParents 9/Resources<</XObject<</F 5 0 R>>>>"),
      Stream("/P<</MCID 0>>BDC EMC", "/Subtype/Form/StructParents 8"),
      "<</Type/StructTreeRoot/K[7 0 R 8 0 R]/ParentTree<</Nums[0[7 0 R]8[8 0 R]]>>>>",
      "<</S/H1/P 6 0 R/Pg 3 0 R/K 0>>",
      "<</S/P/P 6 0 R/Pg 3 0 R/K<</Type/MCR/MCID 0/Stm 5 0 R>>>>",
  })),
      target(tagged);
  Insert(target, PagePosition::Last, source, 0, 1);
  // Both elements print "2:0" though the marks are different ones: one lies in the page, the other
  // in the inner form. In the source, the entry for the form names no page and takes that of its
  // element. The copy has to name it, or the printer would show 3 here.
  EXPECT_EQ("Document(Title(0:0 )Text(0:1 1:0 )Link(/Link )Figure(1:1 ))H1(2:0 )P(2:0 )", Tags(target));
  QorObj const outer = At(Page(target, 2), "Resources/XObject/F"), inner = At(outer, "Resources/XObject/F");
  // The tag must name the form that the copied page draws through the outer one, not a second copy
  // of it.
  EXPECT_TRUE(Qor::AreEqual(inner, At(Catalog(target), "StructTreeRoot/K/2/K/0/Stm")));
  // A number that leads to no tag is dropped. If the outer form kept its 9, readers would take its
  // content for the link of the target.
  EXPECT_FALSE(Qor::HasKey(outer, "StructParents"));
  // The target uses 7, 8 and 9 already, so the inner form cannot keep its 8. It gets 11.
  EXPECT_EQ("11", TextAt(inner, "StructParents"));

  // A copy in the same document has forms of its own, since the marks in one lead to one tag each.
  Insert(target, 2, target, 2, 1);
  EXPECT_EQ("Document(Title(0:0 )Text(0:1 1:0 )Link(/Link )Figure(1:1 ))H1(2:0 )P(2:0 )H1(3:0 )P(3:0 )", Tags(target));
  QorObj const copy = At(Page(target, 3), "Resources/XObject/F/Resources/XObject/F");
  EXPECT_TRUE(Qor::AreEqual(copy, At(Catalog(target), "StructTreeRoot/K/4/K/0/Stm")));
  // The first copy keeps its number when the page is copied again. The new form gets 13 and a tag
  // of its own, so that neither leads to the tag of the other.
  EXPECT_EQ("11", TextAt(inner, "StructParents"));
  EXPECT_EQ("13", TextAt(copy, "StructParents"));
}

TEST_F(TagCopies, NameNoAnnotationsThatAreGone) {
  TestDocument const document(tagged);
  CorePage const page = RARuziv::AcquirePage(document, 0);
  RARuziv::RemoveAnnotation(page, 0);
  RARuziv::ReleasePage(page);
  EXPECT_EQ("Document(Title(0:0 )Text(0:1 1:0 )Figure(1:1 ))", Tags(document));
  // The entry 9, which led from the annotation to its tag, goes with both of them. The entries of
  // the pages stay exactly as they were.
  EXPECT_EQ("[7[7 0 R 8 0 R]8[8 0 R 10 0 R]]", TextAt(Catalog(document), "StructTreeRoot/ParentTree/Nums"));

  // Also where the tag names what the annotation was before a program wrote it anew.
  std::string anew = tagged;
  // The replacement is as long as the original, so all later objects stay where the file says they
  // are. The tag now names the spare object 12, while the page still shows annotation 11. Only its
  // number 9 in the list leads from it to the tag.
  anew.replace(anew.find("/Obj 11 0 R"), 11, "/Obj 12 0 R");
  TestDocument const changed(anew);
  CorePage const first = RARuziv::AcquirePage(changed, 0);
  RARuziv::RemoveAnnotation(first, 0);
  RARuziv::ReleasePage(first);
  EXPECT_EQ("Document(Title(0:0 )Text(0:1 1:0 )Figure(1:1 ))", Tags(changed));

  // Nor tags, where programs list one twice.
  TestDocument const twice(tagged);
  // The tag of the link is listed under 9 already and gets a second entry under 10 at the end of
  // the list. After the page has gone, neither may remain, nor the 7 of the page. A leftover entry
  // would name an element that no longer exists.
  QorObj const ways = At(Catalog(twice), "StructTreeRoot/ParentTree/Nums"), link = twice.Object(9);
  Qor::InsertItem(ways, Qor::CountItems(ways), Qor::NewInteger({}, 0, 10));
  Qor::InsertItem(ways, Qor::CountItems(ways), link);
  RARuziv::DeletePages(twice, 0, 0, nullptr, nullptr);
  Folder const folder;
  Save(twice, Target(SaveFlags::Full | SaveFlags::Copy, folder / "saved.pdf"));
  EXPECT_EQ("[8[8 0 R 10 0 R]]", TextAt(Catalog(twice), "StructTreeRoot/ParentTree/Nums"));
}

// Many files lack the way from content to its tags, or tell it wrong.
TEST_F(TagCopies, NeedNoWayBack) {
  std::string without = tagged;
  // The new key has the same length as the old one, so the file stays readable. The list is still
  // in it, but under a key that nobody looks up. The tags of each page then have to be found by a
  // walk through the tree.
  without.replace(without.find("/ParentTree<<"), 11, "/Unused    ");
  TestDocument const source(without), target(empty);
  for (int32_t const page : {0, 1}) Insert(target, PagePosition::Last, source, page, 1);
  EXPECT_EQ("Document(Title(0:0 )Text(0:1 1:0 )Link(/Link )Figure(1:1 ))", Tags(target));
  EXPECT_EQ("null", TextAt(Catalog(target), "StructTreeRoot/ParentTree")) << "words would come in another order";
  // The element is fetched before the deletion, since no path leads to it afterwards. It must
  // become null as an object, not only drop out of the list of its parent.
  QorObj const title = At(Catalog(source), "StructTreeRoot/K/K/0");
  RARuziv::DeletePages(source, 0, 0, nullptr, nullptr);
  EXPECT_EQ("null", TextOf(title));
  EXPECT_EQ("Document(Text(0:0 )Figure(0:1 ))", Tags(source));
}

// What damaged files list beside the marks of a page keeps no text of it.
TEST_F(TagCopies, GoWithTheirPagesFromDamagedLists) {
  // Each variant lists something odd beside the marks of the first page: a null, a missing object,
  // a number out of range, or a reference to a lost annotation. In the last one, the tag names no
  // page at all, and only the way back tells that its marks are on the first page. The tag has to
  // go in each case, as it holds the text of the page.
  for (std::string const tag :
       {"/Pg 3 0 R/K[0 null 1]", "/Pg 3 0 R/K[0 1 99 0 R]", "/Pg 3 0 R/K[0 1 99999999999]",
        "/Pg 3 0 R/K[0 1<</Type/OBJR/Obj 99 0 R>>]", "/Pg 3 0 R/K[0<</Type/OBJR/Pg 3 0 R/Obj 99 0 R>>]", "/K[0 1]"}) {
    SCOPED_TRACE(tag);
    TestDocument const document(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R/StructParents 0>>",
        "<</Type/Page/Parent 2 0 R/StructParents 1>>",
        "<</Type/StructTreeRoot/K[6 0 R 7 0 R]/ParentTree<</Nums[0[6 0 R 6 0 R]1[7 0 R null 7 0 R]]>>>>",
        "<</S/P/P 5 0 R/ActualText(secret)" + tag + ">>",
        "<</S/P/P 5 0 R/K[0 2]>>",
    }));
    QorObj const element = document.Object(6);
    RARuziv::DeletePages(document, 0, 0, nullptr, nullptr);
    EXPECT_EQ("null", TextOf(element));
    EXPECT_EQ(2, Qor::CountItems(At(Catalog(document), "StructTreeRoot/K/0/K")));
  }
}

// Programs that join documents may give several pages the same number on the way back.
TEST_F(TagCopies, LeaveTheWayBackOfOtherPages) {
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0>>",
      "<</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[0[6 0 R]]>>>>",
      "<</S/P/P 5 0 R/Pg 3 0 R/K 0>>",
  }));
  // Both pages have the number 0, and the tag under it belongs to the first. Deleting the second
  // page must leave the entry alone, as the first still uses it. Only when that page goes as well
  // does the list become empty.
  RARuziv::DeletePages(document, 1, 1, nullptr, nullptr);
  EXPECT_EQ("P(0:0 )", Tags(document));
  EXPECT_EQ("[0[6 0 R]]", TextAt(Catalog(document), "StructTreeRoot/ParentTree/Nums"));
  RARuziv::DeletePages(document, 0, 0, nullptr, nullptr);
  EXPECT_EQ("[]", TextAt(Catalog(document), "StructTreeRoot/ParentTree/Nums"));

  TestDocument const parted(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0>>",
      "<</Type/Page/Parent 2 0 R/StructParents 1>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0>>",
      "<</Type/StructTreeRoot/K[7 0 R 8 0 R]/ParentTree<</Nums[0[8 0 R]1[7 0 R]]>>>>",
      "<</S/P/P 6 0 R/Pg 3 0 R/K[0<</Type/MCR/Pg 4 0 R/MCID 0>>]>>",
      "<</S/P/P 6 0 R/Pg 5 0 R/K 0>>",
  }));
  // The first page goes to the end. The first and third page share the number 0, under which only
  // the tag of the third is listed.
  RARuziv::MovePage(parted, PagePosition::Last, 0);
  // Moving alone does not yet put the tags in order. Copying a page, here into a document that is
  // thrown away at once, makes the engine do so.
  Insert(TestDocument(empty), -1, parted, 0, 1);
  // The first paragraph began on the page that is now last and went on to the one that is now
  // first. It is cut into two elements, at 0:0 and at 2:0, with the other paragraph between them.
  // The entry 0 stays as it was, since it belongs to the page that has kept its place.
  EXPECT_EQ("P(0:0 )P(1:0 )P(2:0 )", Tags(parted));
  EXPECT_EQ("[0[8 0 R]1[7 0 R]]", TextAt(Catalog(parted), "StructTreeRoot/ParentTree/Nums"));

  // Those that split documents may leave numbers that lead nowhere. They lead to no tags that come later.
  TestDocument const untagged(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0/Annots[4 0 R]/Resources<</XObject<</F 5 0 R>>>>>>",
      "<</Type/Annot/Subtype/Link/StructParent 1>>",
      Stream("", "/Subtype/Form/StructParents 2"),
  }));
  Insert(untagged, 0, TestDocument(tagged), 1, 1);
  // The page, its link and its form have the numbers 0, 1 and 2, though there is no tree. The
  // first free number is therefore 3. With a lower one, the old numbers would lead to the new
  // tags.
  EXPECT_EQ("3", TextAt(Page(untagged, 1), "StructParents"));
}

// Some programs count the marks of a document on from page to page.
TEST_F(TagCopies, KeepTheWayBackFromHighNumbers) {
  std::string elements;
  // The element stands behind 5000 empty places, because the place in the list is the number of
  // the mark. The copy must keep it at 5000, or the mark 5000 on the page would find no tag.
  for (int i = 0; i < 5000; i++) elements += "null ";
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 4 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0>>",
      "<</Type/StructTreeRoot/K 5 0 R/ParentTree<</Nums[0[" + elements + "5 0 R]]>>>>",
      "<</S/P/P 4 0 R/Pg 3 0 R/K 5000>>",
  })),
      target(empty);
  Insert(target, -1, source, 0, 1);
  QorObj const root = At(Catalog(target), "StructTreeRoot");
  EXPECT_TRUE(Qor::AreEqual(At(root, "K/0"), At(root, "ParentTree/Nums/1/5000")));
}

// Two pages with a table that begins on the first: empty cells belong to what is beside them, or to the page they name.
TEST_F(TagCopies, EmptyOnesStayAmongTheirNeighbours) {
  // Three rows. In the first, an empty header stands beside a cell on page 0. The second has only
  // a figure that names page 1 but has no mark. In the third, empty cells stand on both sides of a
  // cell on page 1. An empty cell can only be placed by its neighbours or by the page that it
  // names.
  std::string const table = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/StructTreeRoot/K 6 0 R/IDTree<</Names[(h)8 0 R(i)13 0 R]>>/ClassMap<</c<</O/Table/RowSpan 1>>>>>>",
      "<</S/Table/P 5 0 R/K[7 0 R 10 0 R 12 0 R]>>",
      "<</S/TR/P 6 0 R/K[8 0 R 9 0 R]>>",
      "<</S/TH/P 7 0 R/ID(h)>>",
      "<</S/TH/P 7 0 R/Pg 3 0 R/K 0>>",
      "<</S/TR/P 6 0 R/K 11 0 R>>",
      "<</S/Figure/P 10 0 R/Pg 4 0 R/Alt(secret)>>",
      "<</S/TR/P 6 0 R/K[13 0 R 14 0 R 15 0 R]>>",
      "<</S/TD/P 12 0 R/ID(i)/C/c>>",
      "<</S/TD/P 12 0 R/Pg 4 0 R/K 0/A[<</O/Table/Headers[(h)(i)]>>]>>",
      "<</S/TD/P 12 0 R>>",
  });
  std::string const both = "Table(TR(TH()TH(0:0 ))TR(Figure())TR(TD()TD(1:0 )TD()))";
  TestDocument const source(table), target(empty);
  for (int32_t const page : {0, 1}) Insert(target, PagePosition::Last, source, page, 1);
  EXPECT_EQ(both, Tags(target));

  // Another document has other headers of these names, and another class.
  std::string changed = table;
  // The class now has another content under the same name c. The replaced text is as long as the
  // new one, so the file stays readable.
  changed.replace(changed.find("RowSpan 1"), 9, "RowSpan 2");
  TestDocument const other(changed);
  Insert(target, PagePosition::Last, other, 0, 2);
  QorObj const tree = At(Catalog(target), "StructTreeRoot");
  EXPECT_EQ("(h)", TextAt(tree, "K/0/K/0/K/0/ID"));
  EXPECT_EQ("[(h)(i)]", TextAt(tree, "K/0/K/2/K/1/A/0/Headers"));
  // The names h and i are taken by the first table. The second gets h_2 and i_2, and the headers
  // of its cells have to follow. If they stayed, the cells of the second table would point to the
  // headers of the first.
  EXPECT_EQ("(h_2)", TextAt(tree, "K/1/K/0/K/0/ID"));
  EXPECT_EQ("[(h_2)(i_2)]", TextAt(tree, "K/1/K/2/K/1/A/0/Headers"));

  EXPECT_EQ("/c", TextAt(tree, "K/0/K/2/K/0/C"));
  // The two classes differ, so the second gets a free name and its own entry in the class map,
  // with the span of 2.
  EXPECT_EQ("/c_2", TextAt(tree, "K/1/K/2/K/0/C"));
  EXPECT_EQ("2", TextAt(tree, "ClassMap/c_2/RowSpan"));

  QorObj const figure = other.Object(11);
  RARuziv::DeletePages(other, 1, 1, nullptr, nullptr);
  // The figure and the whole third row go with page 1, including the empty cells there. The empty
  // header in the first row stays because its neighbour is on page 0. The list of IDs loses i,
  // whose cell has gone, and keeps h.
  EXPECT_EQ("Table(TR(TH()TH(0:0 )))", Tags(other));
  EXPECT_EQ("null", TextOf(figure));
  EXPECT_EQ("[(h)8 0 R]", TextAt(Catalog(other), "StructTreeRoot/IDTree/Names"));
}

TEST_F(TagCopies, AreReadWhereTheirPagesAre) {
  // A paragraph goes on from the second page to the third.
  std::string const pages = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R/Annots[12 0 R]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/StructTreeRoot/K 7 0 R>>",
      "<</S/Document/P 6 0 R/K[8 0 R 9 0 R 10 0 R 11 0 R]>>",
      "<</S/H1/P 7 0 R/Pg 3 0 R/K 0>>",
      "<</S/P/P 7 0 R/Pg 4 0 R/K[0<</Type/MCR/Pg 5 0 R/MCID 0>>]>>",
      "<</S/P/P 7 0 R/Pg 5 0 R/K 1>>",
      "<</S/Link/P 7 0 R/K[<</Type/OBJR/Obj 12 0 R/Pg 4 0 R>>]>>",
      "<</Type/Annot/Subtype/Link>>",
  });
  // A row tells behind which page the figure goes, and how the tags are read afterwards. Behind
  // page 1, the paragraph "P(1:0 3:0 )" stays whole and the new Document follows it, as it began
  // on the earlier page. Before the first and behind the last page, the new Document stands beside
  // the old one and not in it.
  struct Case {
    int32_t after;
    char const* tags;
  };
  for (Case const& row : {
           Case{-1, "Document(Figure(0:1 ))Document(H1(1:0 )P(2:0 3:0 )P(3:1 )Link(/Link ))"},
           Case{0, "Document(H1(0:0 )Document(Figure(1:1 ))P(2:0 3:0 )P(3:1 )Link(/Link ))"},
           Case{1, "Document(H1(0:0 )P(1:0 3:0 )Document(Figure(2:1 ))P(3:1 )Link(/Link ))"},
           Case{2, "Document(H1(0:0 )P(1:0 2:0 )P(2:1 )Link(/Link ))Document(Figure(3:1 ))"},
       }) {
    TestDocument const document(pages), source(tagged);
    // Without its Text, the second page of the source has only the figure left. The object is
    // destroyed in memory before the copy, while the lists of the source still name it.
    Qor::Destroy(source.Object(8));
    Insert(document, row.after, source, 1, 1);
    EXPECT_EQ(row.tags, Tags(document));
  }

  // Two of them behind the same page break.
  TestDocument const twice(pages);
  // The second copy goes behind the first one. Both lie between the halves of the same paragraph,
  // and have to come out in the order of their pages, not in the reverse one.
  for (int32_t const after : {1, 2}) Insert(twice, after, TestDocument(tagged), 1, 1);
  EXPECT_EQ(
      "Document(H1(0:0 )P(1:0 4:0 )Document(Text(2:0 )Figure(2:1 ))Document(Text(3:0 )Figure(3:1 ))P(4:1 )Link("
      "/Link ))",
      Tags(twice));

  // Moved ones follow when the document is written or copied.
  std::string const original = "Document(H1(0:0 )P(1:0 2:0 )P(2:1 )Link(/Link ))";
  // The pages named in moves go to the front one after the other. Moving the last page once gives
  // the order 2, 0, 1: the paragraph over pages 1 and 2 is cut, and its second half is read first,
  // as "P(0:0 )". Three such moves bring back the old order, and then the paragraph must be whole.
  for (auto const& [moves, tags] : std::vector<std::pair<std::vector<int32_t>, std::string>>{
           {{2}, "Document(P(0:0 )P(0:1 )H1(1:0 )P(2:0 )Link(/Link ))"},
           {{1}, "Document(P(0:0 )Link(/Link )H1(1:0 )P(2:0 )P(2:1 ))"},
           {{2, 2, 2}, original},
       }) {
    TestDocument const document(pages), copy(empty);
    for (int32_t const page : moves) RARuziv::MovePage(document, PagePosition::BeforeFirst, page);
    // Copying puts the tags of the source in order, so both documents are compared: the copy, and
    // the source that was changed on the way.
    Insert(copy, -1, document, 0, 3);
    EXPECT_EQ(tags, Tags(copy));
    EXPECT_EQ(tags, Tags(document));
  }

  TestDocument const both(pages), copyOfBoth(empty);
  RARuziv::MovePage(both, PagePosition::BeforeFirst, 2);
  // The page with the Document goes between the two halves of a paragraph that has already been
  // torn apart by a move. Its tags must stand before "P(3:0 )", which is on the page behind it.
  Insert(both, 1, TestDocument(tagged), 1, 1);
  Insert(copyOfBoth, -1, both, 0, 1);
  EXPECT_EQ("Document(P(0:0 )P(0:1 )H1(1:0 )Document(Text(2:0 )Figure(2:1 ))P(3:0 )Link(/Link ))", Tags(both));

  // When its first page goes or stays behind, the rest of a paragraph is read on its own page.
  TestDocument const amid(pages), rest(empty);
  Insert(amid, 1, TestDocument(tagged), 1, 1);
  // Takes the inserted page and the one behind it, but not the page where the paragraph begins.
  // Its rest may then no longer stand where the paragraph began, ahead of the inserted tags, but
  // follows them as "P(1:0 )". Deleting the first half has the same effect below.
  Insert(rest, -1, amid, 2, 2);
  EXPECT_EQ("Document(Document(Text(0:0 )Figure(0:1 ))P(1:0 )P(1:1 ))", Tags(rest));
  RARuziv::DeletePages(amid, 1, 1, nullptr, nullptr);
  EXPECT_EQ("Document(H1(0:0 )Document(Text(1:0 )Figure(1:1 ))P(2:0 )P(2:1 ))", Tags(amid));

  // A paragraph that runs past inserted pages is no running header.
  TestDocument const swapped(pages);
  // The order is now 0, 2, 1, so the end of the paragraph comes before its beginning. Then two
  // pages follow at the end. The halves have to be split and stand with their pages, at 1:0 and
  // 2:0.
  RARuziv::MovePage(swapped, 2, 1);
  Insert(swapped, 2, TestDocument(tagged), 0, 2);
  Insert(copyOfBoth, -1, swapped, 0, 1);
  EXPECT_EQ(
      "Document(H1(0:0 )P(1:0 )P(1:1 )P(2:0 )Document(Title(3:0 )Text(3:1 4:0 )Link(/Link )Figure(4:1 ))Link(/Link ))",
      Tags(swapped));

  // Pages came amid a paragraph, and one of them moves with what this goes on to.
  TestDocument const parted(pages);
  RARuziv::MovePage(parted, 2, 1);
  Insert(parted, 2, TestDocument(tagged), 0, 2);
  // The last inserted page goes behind the first one. This cuts the inserted Document in two: Text
  // and Figure are read on page 1, while Title, the other part of Text and Link stay on page 4.
  RARuziv::MovePage(parted, 0, 4);
  Insert(copyOfBoth, -1, parted, 0, 1);
  EXPECT_EQ(
      "Document(H1(0:0 )Document(Text(1:0 )Figure(1:1 ))P(2:0 )P(2:1 )P(3:0 )Document(Title(4:0 )Text(4:1 )Link(/Link "
      "))Link(/Link ))",
      Tags(parted));

  // The third page has the end of a table, a heading, and the first half of a paragraph.
  TestDocument const mixed(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 7 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R 6 0 R]/Count 4/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/StructTreeRoot/K 8 0 R>>",
      "<</S/Document/P 7 0 R/K[9 0 R 13 0 R 14 0 R]>>",
      "<</S/Table/P 8 0 R/K[10 0 R 11 0 R 12 0 R]>>",
      "<</S/TR/P 9 0 R/Pg 3 0 R/K 0>>",
      "<</S/TR/P 9 0 R/Pg 4 0 R/K 0>>",
      "<</S/TR/P 9 0 R/Pg 5 0 R/K 0>>",
      "<</S/H2/P 8 0 R/Pg 5 0 R/K 1>>",
      "<</S/P/P 8 0 R/Pg 5 0 R/K[2<</Type/MCR/Pg 6 0 R/MCID 0>>]>>",
  }));
  TestDocument const target(empty);
  // The third page goes behind the first. The rows then stand in the order of the pages, 0, 1, 2,
  // and the table remains one table though the heading at 1:1 is on the page of its middle row.
  // The paragraph is cut, since page 2 has come between its halves.
  RARuziv::MovePage(mixed, 0, 2);
  Insert(target, -1, mixed, 0, 1);
  EXPECT_EQ("Document(Table(TR(0:0 )TR(1:0 )TR(2:0 ))H2(1:1 )P(1:2 )P(3:0 ))", Tags(mixed));

  // Tags that lie in their parents become objects of their own.
  TestDocument const direct(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K<</S/Document/K[<</S/P/Pg 3 0 R/K 0>><</S/Link/K[<</Type/OBJR"
      "/Obj 5 0 R/Pg 4 0 R>>]>>]>>>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>",
      "<</Type/Annot/Subtype/Link>>",
  }));
  // The tags here are dictionaries within each other and name no parents. After the move, the
  // printer finds the parent in each of them, so the engine has to write them while it puts the
  // tags in order.
  RARuziv::MovePage(direct, PagePosition::BeforeFirst, 1);
  Insert(target, -1, direct, 0, 1);
  EXPECT_EQ("Document(Link(/Link )P(1:0 ))", Tags(direct));

  // So are those that come next to replaced ones.
  TestDocument const replaced(pages);
  for (int32_t const page : {2, 1}) {
    // The temporary source is closed after each call. The paragraph over both pages loses one half
    // each time and is gone at the end, and so is the link.
    RARuziv::ReplacePages(replaced, page, TestDocument(tagged), 1, 1, 1, nullptr, nullptr, nullptr, nullptr);
  }
  EXPECT_EQ("Document(H1(0:0 ))Document(Text(1:0 )Figure(1:1 ))Document(Text(2:0 )Figure(2:1 ))", Tags(replaced));

  // Also when a page is copied that gets another one's content.
  TestDocument const shifted(pages);
  // Pages 1 and 2 get the content of pages 0 and 1 of the same document. Page 1 is overwritten and
  // read in the same call, so its old content must have been copied before it is lost. The
  // paragraph shows this: it belonged to page 1 and now stands at 2:0.
  RARuziv::ReplacePages(shifted, 1, shifted, 0, 2, 1, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(3, RARuziv::CountPages(shifted));
  EXPECT_EQ("Document(H1(0:0 ))Document(H1(1:0 )P(2:0 )Link(/Link ))", Tags(shifted));

  // Links that stay on a page keep their tags.
  TestDocument const document(pages), source(tagged);
  // The 0 leaves the annotations of the old page in place. The tag of its link therefore stays,
  // while the mark of the paragraph on this page goes and only the rest on page 2 remains.
  RARuziv::ReplacePages(document, 1, source, 1, 1, 0, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ("Document(H1(0:0 )Document(Text(1:0 )Figure(1:1 ))P(2:0 )P(2:1 )Link(/Link ))", Tags(document));
}

// Sections end and begin amid pages. What is on a page that moves stays in its order.
TEST_F(TagCopies, MoveInTheirOrder) {
  struct {
    // Each string is the list of children of one element. The array parents names the element
    // above each paragraph, and has to agree with these lists.
    std::string elements[3];  // objects 6 to 8, which have the paragraphs 9 to 13
    int parents[5];
    int32_t after;
    char const* tags;
  } const cases[] = {
      {{"/K[7 0 R 8 0 R 13 0 R]", "/K[9 0 R 10 0 R]", "/K[11 0 R 12 0 R]"},
       {7, 7, 8, 8, 6},
       -1,
       "Document(Sect(P(0:0 ))Sect(P(0:1 ))Sect(P(1:0 ))Sect(P(2:0 ))P(2:1 ))"},
      {{"/K[7 0 R 8 0 R 13 0 R]", "/K[9 0 R 10 0 R]", "/K[11 0 R 12 0 R]"},
       {7, 7, 8, 8, 6},
       2,
       "Document(Sect(P(0:0 )Sect(P(1:0 ))P(1:1 )P(2:0 ))Sect(P(2:1 )))"},
      {{"/K[9 0 R 10 0 R 7 0 R]", "/K[11 0 R 12 0 R 13 0 R]", ""},
       {6, 6, 7, 7, 7},
       -1,
       "Document(P(0:0 )Sect(P(0:1 ))P(1:0 )Sect(P(2:0 )P(2:1 )))"},
  };
  // The middle page is moved each time; it has the second and third paragraph. In the first case
  // it goes to the front, so each section is cut between its two paragraphs. In the second it goes
  // to the end, and what is on the last page now lies between the two paragraphs of the first
  // section, so it is read within that section.
  for (auto const& [elements, parents, after, tags] : cases) {
    std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 14 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</S/Document/P 14 0 R" + elements[0] + ">>",
        "<</S/Sect/P 6 0 R" + elements[1] + ">>",
        "<</S/Sect/P 6 0 R" + elements[2] + ">>",
    };
    for (int i = 0; i < 5; i++) {
      // The five paragraphs are on the pages 3, 4, 4, 5, 5 and have the marks 0, 0, 1, 0, 1. For i
      // = 2, (i + 1) / 2 is 1, which gives page 4, and the mark is 1 because i is even and not
      // zero. The first page has one paragraph and the others have two.
      objects.push_back("<</S/P/P " + std::to_string(parents[i]) + " 0 R/Pg " + std::to_string(3 + (i + 1) / 2) +
                        " 0 R/K " + std::to_string(i && i % 2 == 0) + ">>");
    }
    objects.push_back("<</Type/StructTreeRoot/K 6 0 R>>");
    TestDocument const document(MakePdf(objects)), copy(empty);
    RARuziv::MovePage(document, after, 1);
    Insert(copy, -1, document, 0, 1);
    EXPECT_EQ(tags, Tags(document));
  }
}

// Two pages with a running header in a section of its own, and a table that goes on.
TEST_F(TagCopies, StayWithTheirRunningHeaders) {
  // The header is one paragraph with a mark on each page. This looks like a paragraph that runs
  // over three pages, but it may not be cut or pull new tags to its place.
  std::string const report = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/StructTreeRoot/K 7 0 R>>",
      "<</S/Part/P 6 0 R/K[8 0 R 10 0 R]>>",
      "<</S/Sect/P 7 0 R/K 9 0 R>>",
      "<</S/P/P 8 0 R/Pg 3 0 R/K[0<</Type/MCR/Pg 4 0 R/MCID 0>><</Type/MCR/Pg 5 0 R/MCID 0>>]>>",
      "<</S/Sect/P 7 0 R/K[11 0 R 12 0 R 15 0 R]>>",
      "<</S/H1/P 10 0 R/Pg 3 0 R/K 1>>",
      "<</S/Table/P 10 0 R/K[13 0 R 14 0 R]>>",
      "<</S/TR/P 12 0 R/Pg 3 0 R/K 2>>",
      "<</S/TR/P 12 0 R/Pg 4 0 R/K 1>>",
      "<</S/P/P 10 0 R/Pg 5 0 R/K 1>>",
  });
  TestDocument const inserted(report);
  Insert(inserted, 1, TestDocument(tagged), 1, 1);
  // The new page stands between the second and the last page of the report. Its tags go behind the
  // table and before "P(3:1 )", in the section with the text and not in that with the header. The
  // header only gets a new number, 3:0, for its last page.
  EXPECT_EQ("Part(Sect(P(0:0 1:0 3:0 ))Sect(H1(0:1 )Table(TR(0:2 )TR(1:1 ))Document(Text(2:0 )Figure(2:1 ))P(3:1 )))",
            Tags(inserted));

  // A page that comes back joins what it has left.
  TestDocument const moved(report);
  TestDocument const copy(empty);
  // Both moves are made on the same document, one after the other. The first brings page 1 to the
  // front and cuts the table, as its second row is now read before the heading. The second brings
  // the page back, and the two tables must become one again. The header stays whole all the time.
  for (auto const& [after, page, tags] : std::vector<std::tuple<int32_t, int32_t, char const*>>{
           {-1, 1, "Part(Sect(P(0:0 1:0 2:0 ))Sect(Table(TR(0:1 ))H1(1:1 )Table(TR(1:2 ))P(2:1 )))"},
           {1, 0, "Part(Sect(P(0:0 1:0 2:0 ))Sect(H1(0:1 )Table(TR(0:2 )TR(1:1 ))P(2:1 )))"},
       }) {
    RARuziv::MovePage(moved, after, page);
    Insert(copy, -1, moved, 0, 1);
    EXPECT_EQ(tags, Tags(moved));
  }
}

// Browsers make lists of sections that run over whole reports. Lists of items stay whole.
TEST_F(TagCopies, GoAmongSectionsThatAreListed) {
  // Both lists have one item on each page, and a page comes between them. Among sections the new
  // tags go into the list. Among list items they would make a wrong item, so they stand behind the
  // whole list, though their page comes before its last item.
  for (std::string const item : {"Div", "LI"}) {
    TestDocument const report(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</Type/StructTreeRoot/K 6 0 R>>",
        "<</S/L/P 5 0 R/K[7 0 R 8 0 R]>>",
        "<</S/" + item + "/P 6 0 R/Pg 3 0 R/K 0>>",
        "<</S/" + item + "/P 6 0 R/Pg 4 0 R/K 0>>",
    }));
    Insert(report, 0, TestDocument(tagged), 1, 1);
    EXPECT_EQ(item == "Div" ? "L(Div(0:0 )Document(Text(1:0 )Figure(1:1 ))Div(2:0 ))"
                            : "L(LI(0:0 )LI(2:0 ))Document(Text(1:0 )Figure(1:1 ))",
              Tags(report));
  }
}

// What is wrong in a tree, or said in another way, takes nothing else along.
TEST_F(TagCopies, BringWhatIsSound) {
  std::vector<std::string> const objects = {
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0>>",
      "<</Type/Page/Parent 2 0 R/StructParents 1>>",
      "<</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[0[7 0 R 8 0 R]1[8 0 R 9 0 R]]>>>>",
      "<</S/Document/P 5 0 R/K[7 0 R 8 0 R 9 0 R]>>",
      "<</S/H1/P 6 0 R/Pg 3 0 R/K 0>>",
      "<</S/P/P 6 0 R/Pg 3 0 R/K[1<</Type/MCR/Pg 4 0 R/MCID 0>>]>>",
      "<</S/P/P 6 0 R/Pg 4 0 R/K[1]>>",
  };
  std::string const all = "Document(H1(0:0 )P(0:1 1:0 )P(1:1 ))";
  struct Case {
    int32_t number;
    char const* object;
    std::string tags;
  };
  // The trees have rings, where an element lists one that stands above it or has its own child as
  // parent. They also have things that are no tags, an element listed twice, and a missing object.
  // Each element may come once, at its first place, and the walk has to end. In the last case the
  // role map has P and H1 stand for each other, and the types have to stay as they are.
  for (Case const& row : {
           Case{9, "<</S/P/P 6 0 R/Pg 4 0 R/K[1 6 0 R]>>", all},  // in its own child
           Case{6, "<</S/Document/P 5 0 R/K[<</S/Sect/K[7 0 R 6 0 R]>>8 0 R 9 0 R]>>",
                "Document(Sect(H1(0:0 ))P(0:1 1:0 )P(1:1 ))"},
           Case{6, "<</S/Document/P 7 0 R/K[null 7 0 R(x)8 0 R 9 0 R 8 0 R 99 0 R]>>", all},
           Case{7, "<</S/H1/P 6 0 R/K 0>>", all},  // only the way back tells the page
           Case{5, "<</Type/StructTreeRoot/K 6 0 R/RoleMap<</P/H1/H1/P>>>>", all},
       }) {
    SCOPED_TRACE(row.object);
    std::vector<std::string> changed = objects;
    changed[size_t(row.number) - 1] = row.object;
    TestDocument const source(MakePdf(changed)), target(empty);
    for (int32_t const page : {0, 1}) Insert(target, PagePosition::Last, source, page, 1);
    EXPECT_EQ(row.tags, Tags(target));
    // The source is copied into itself, and then gets a page back from the target. This goes
    // through the same rings with the tags in place, and must add just the pages asked for: 2 + 2
    // + 1 = 5.
    Insert(source, PagePosition::Last, source, 0, 2);
    EXPECT_EQ("/Document", TextAt(Catalog(source), "StructTreeRoot/K/1/S"));
    Insert(source, 0, target, 0, 1);
    EXPECT_EQ(5, RARuziv::CountPages(source));
  }

  // Programs that split off a page leave the tags of the others, which name no page any more.
  TestDocument const part(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 4 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/StructParents 0>>",
      "<</Type/StructTreeRoot/K[5 0 R 6 0 R]/ParentTree<</Nums[0[5 0 R]]>>>>",
      "<</S/H1/P 4 0 R/K 0>>",
      "<</S/P/P 4 0 R/K 0>>",
  })),
      ofPart(empty);
  Insert(ofPart, -1, part, 0, 1);
  // Both tags have a mark 0 and name no page. Only the first is listed on the way back from the
  // page, so only this one can be told to belong to it. The other would claim the same text a
  // second time.
  EXPECT_EQ("H1(0:0 )", Tags(ofPart));

  // Each document goes on to mean what it has meant by a type.
  std::vector<std::string> changed = objects;
  // Here P means H2, and Text means P and through it H2 as well. In the document plain, P is the
  // ordinary paragraph.
  changed[4] = "<</Type/StructTreeRoot/K 6 0 R/RoleMap<</P/H2/Text/P>>>>";
  changed[8] = "<</S/Text/P 6 0 R/Pg 4 0 R/K[1]>>";
  TestDocument const plain(MakePdf(objects)), other(MakePdf(changed)), target(empty);
  Insert(target, -1, plain, 0, 2);
  Insert(target, 1, other, 0, 2);
  // The target uses P as a paragraph, so the P of the other file is written as H2. Text can keep
  // its name, but its entry must lead to H2 directly: through P, it would end at the wrong type.
  EXPECT_EQ(all + "Document(H1(2:0 )H2(2:1 3:0 )Text(3:1 ))", Tags(target));
  EXPECT_EQ("<</Text/H2>>", TextAt(Catalog(target), "StructTreeRoot/RoleMap"));
  Insert(other, 1, plain, 0, 2);
  // The other way round, the document that is already there has the odd meaning. Its own P are
  // rewritten to H2 and the entry for P leaves the role map, so that the P that come in can be
  // plain paragraphs.
  EXPECT_EQ("Document(H1(0:0 )H2(0:1 1:0 )Text(1:1 ))Document(H1(2:0 )P(2:1 3:0 )P(3:1 ))", Tags(other));
  EXPECT_EQ("<</Text/H2>>", TextAt(Catalog(other), "StructTreeRoot/RoleMap"));
}

// Where a few pages of a long document are copied, the rest of its tree is not read, if the way back is right.
TEST_F(TagCopies, ComeFromLongDocuments) {
  constexpr int kPages = 120;  // each has the end of a paragraph, the beginning of the next, and pictures between them
  for (bool const isWayBackRight : {true, false}) {
    // The first object is complete. The next three list all pages, tags and numbers, so they are
    // filled in when the loop has made these. They have to be there from the beginning, as the
    // numbers of later objects count on them.
    std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 3 0 R>>", "", "", ""};
    std::string pages, tags, wayBack;
    auto const reference = [](int number) { return std::to_string(number) + " 0 R "; };
    for (int i = 0; i < kPages; i++) {
      // Each round adds three objects: the page, its paragraph as page + 1, and its figure as page
      // + 2. The first page is object 5, the second is object 8. The paragraph has mark 1 on its
      // own page and mark 0 on the next one; that of the last page refers to itself.
      int const page = static_cast<int>(objects.size()) + 1;
      int const next = i + 1 < kPages ? page + 3 : page;
      objects.push_back("<</Type/Page/Parent 2 0 R/StructParents " + std::to_string(i) + ">>");
      objects.push_back("<</S/P/P 4 0 R/Pg " + reference(page) + "/K[1<</Type/MCR/Pg " + reference(next) +
                        "/MCID 0>>]>>");
      objects.push_back("<</S/Figure/P 4 0 R/Alt(" + std::to_string(i) + ")>>");
      pages += reference(page);
      tags += reference(page + 1) + reference(page + 2);
      // The list of a page has the paragraph before it at place 0, which is object page - 2, and
      // its own at place 1. For the first page, place 0 is null. In the wrong variant, place 1
      // names the Document, so the engine cannot trust the list and has to find the paragraph
      // elsewhere.
      wayBack += std::to_string(i) + "[" + (i ? reference(page - 2) : "null ") +
                 reference(isWayBackRight ? page + 1 : 4) + "]";
    }
    objects[1] = "<</Type/Pages/Kids[" + pages + "]/Count " + std::to_string(kPages) + "/MediaBox[0 0 9 9]>>";
    objects[2] = "<</Type/StructTreeRoot/K 4 0 R/ParentTree<</Nums[" + wayBack + "]>>>>";
    objects[3] = "<</S/Document/P 3 0 R/K[" + tags + "]>>";
    TestDocument const source(MakePdf(objects)), target(empty);
    Insert(target, -1, source, 50, 1);
    EXPECT_EQ("Document(P(0:0 )Figure()P(0:1 ))", Tags(target));
    // Page 50 has the end of paragraph 49 and the beginning of paragraph 50. The figure between
    // them has no mark and names no page, but belongs there because both neighbours come. It is
    // number 49. Figure 50 follows a paragraph that goes on to a page not copied yet, and has to
    // wait for it.
    EXPECT_EQ("(49)", TextAt(Catalog(target), "StructTreeRoot/K/0/K/1/Alt"));
    Insert(target, 0, source, 51, 2);
    EXPECT_EQ("Document(P(0:0 )Figure()P(0:1 1:0 )Figure()P(1:1 2:0 )Figure()P(2:1 ))", Tags(target));

    TestDocument const whole(empty);  // hardly larger than the source, which may have thousands of tags
    Insert(whole, -1, source, 0, kPages);
    auto const countObjects = [](CoreDoc doc) { return Document::Of(doc).Store().IndirectObjects().size(); };
    // Allows one more object for each page and five besides. Copying all pages at once may thus
    // not make new helper objects for each tag.
    EXPECT_LE(countObjects(whole), countObjects(source) + kPages + 5);
  }
}

TEST_F(TagCopies, TellOfNothingThatIsNotThere) {
  std::string const pages = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/StructTreeRoot/K[6 0 R 7 0 R]/IDTree<</Names[]>>>>",
      "<</S/P/P 5 0 R/Pg 3 0 R/ActualText(both)/Ref[7 0 R]/ID(n)/K[0<</Type/MCR/Pg 4 0 R/MCID 0>>]>>",
      "<</S/Note/P 5 0 R/Pg 4 0 R/K 1>>",
  });
  // The paragraph runs over both pages, and its replacement text speaks for both. With only the
  // first page, this text would tell of content that is not there, and the reference would name a
  // note that is missing.
  TestDocument const source(pages), target(empty);
  Insert(target, -1, source, 0, 1);
  QorObj const paragraph = At(Catalog(target), "StructTreeRoot/K/0");
  EXPECT_EQ("null", TextAt(paragraph, "ActualText"));
  EXPECT_EQ("null", TextAt(paragraph, "Ref"));
  Insert(target, 0, source, 1, 1);
  // The same element gets its text and reference back when the second page arrives. The variable
  // still refers to the paragraph from before, so it was completed in place and not replaced.
  EXPECT_EQ("(both)", TextAt(paragraph, "ActualText"));
  EXPECT_EQ("/Note", TextAt(paragraph, "Ref/0/S"));

  // IDs are taken, too, if the document does not list them.
  Insert(source, 1, target, 0, 2);
  // The list of IDs in the source is empty, but one of its tags has the ID n. The copy has to get
  // a free name from what the tags use, not from the list. The old tag keeps its ID.
  EXPECT_EQ("(n_2)", TextAt(Catalog(source), "StructTreeRoot/K/2/ID"));
  EXPECT_EQ("(n)", TextAt(Catalog(source), "StructTreeRoot/K/0/ID"));

  RARuziv::DeletePages(target, 1, 1, nullptr, nullptr);
  // Without the second page, the replacement text is wrong again and has to go, as if this page
  // had never come.
  EXPECT_EQ("null", TextAt(paragraph, "ActualText"));
}

// Whatever comes first, links, fields and bookmarks end up as if all pages had come at once.
TEST_F(PageCopies, ComeOneByOne) {
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/Outlines 12 0 R/AcroForm<</Fields[9 0 R]>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[6 0 R 10 0 R]>>",
      "<</Type/Page/Parent 2 0 R/Annots[7 0 R]/AA<</O<</S/GoTo/D[5 0 R/Fit]>>>>>>",
      "<</Type/Page/Parent 2 0 R/Annots[8 0 R 11 0 R]>>",
      "<</Subtype/Link/A<</S/GoTo/D[4 0 R/Fit]/Next<</S/GoTo/D[5 0 R/Fit]>>>>>>",
      "<</Subtype/Link/Dest[3 0 R/Fit]>>",
      "<</Subtype/Link/Dest[4 0 R/Fit]>>",
      "<</FT/Tx/T(total)/Kids[10 0 R 11 0 R]>>",
      "<</Subtype/Widget/Parent 9 0 R>>",
      "<</Subtype/Widget/Parent 9 0 R>>",
      "<</First 16 0 R/Last 17 0 R/Count 3>>",
      "<</Title(chapter)/Parent 12 0 R/Prev 16 0 R/Next 17 0 R/Dest[4 0 R/Fit]/First 14 0 R/Last 15 0 R/Count -2>>",
      "<</Title(a)/Parent 13 0 R/Dest[3 0 R/Fit]/Next 15 0 R>>",
      "<</Title(b)/Parent 13 0 R/Dest[5 0 R/Fit]/Prev 14 0 R>>",
      "<</Title(web)/Parent 12 0 R/A<</S/URI/URI(x)>>/Next 13 0 R>>",
      "<</Title(end)/Parent 12 0 R/Prev 13 0 R>>",
  }));
  // Each order brings the same three pages singly. The results are compared by the place of the
  // pages, so the order of arrival must leave no trace in links, fields or bookmarks.
  for (std::vector<int32_t> const& order : {std::vector<int32_t>{0, 1, 2}, {2, 1, 0}, {1, 2, 0}}) {
    TestDocument const target(empty);
    // The second copies keep to themselves.
    for (int32_t const start : {0, 3}) {
      std::vector<int32_t> places;
      for (int32_t const page : order) {
        // Counts the pages already there that stand before this one in the source. For the order
        // 1, 2, 0 the places are 0, 1 and 0, so the pages go behind start - 1, start and start -
        // 1, and end up as 0, 1, 2.
        int32_t const place = static_cast<int32_t>(
            std::count_if(places.begin(), places.end(), [&](int32_t other) { return other < page; }));
        places.push_back(page);
        Insert(target, start + place - 1, source, page, 1, InsertFlags::WithBookmarks);
      }
      SCOPED_TRACE(testing::PrintToString(order) + " from " + std::to_string(start));
      QorObj const first = Page(target, start), second = Page(target, start + 1), third = Page(target, start + 2);
      EXPECT_TRUE(Qor::AreEqual(second, At(first, "Annots/0/A/D/0")));
      EXPECT_TRUE(Qor::AreEqual(third, At(first, "Annots/0/A/Next/D/0")));
      EXPECT_TRUE(Qor::AreEqual(first, At(second, "Annots/0/Dest/0")));
      EXPECT_TRUE(Qor::AreEqual(third, At(second, "AA/O/D/0")));
      EXPECT_TRUE(Qor::AreEqual(second, At(third, "Annots/0/Dest/0")));

      QorObj const field = At(Form(target), start ? "Fields/1" : "Fields/0");
      EXPECT_EQ(start ? "(total_2)" : "(total)", TextAt(field, "T"));
      EXPECT_EQ(2, Qor::CountItems(At(field, "Kids")));
      EXPECT_TRUE(Qor::AreEqual(field, At(first, "Annots/1/Parent")));

      // A copy brings three bookmarks at the top: web, chapter and end. Those of the second round
      // therefore begin three steps after the first. "web" and "end" lead to no page and come
      // nevertheless, once for each round.
      QorObj const web = At(Catalog(target), start ? "Outlines/First/Next/Next/Next" : "Outlines/First");
      EXPECT_EQ("(x)", TextAt(web, "A/URI"));
      EXPECT_EQ("(end)", TextAt(web, "Next/Next/Title"));
      QorObj const chapter = At(web, "Next");
      EXPECT_EQ("(chapter)", TextAt(chapter, "Title"));
      EXPECT_EQ("-2", TextAt(chapter, "Count"));
      EXPECT_TRUE(Qor::AreEqual(second, At(chapter, "Dest/0")));
      // The bookmarks a and b may stand in either order below the chapter, depending on which page
      // came first. What counts is that each leads to its own page.
      QorObj const a = At(chapter, TextAt(chapter, "First/Title") == "(a)" ? "First" : "Last");
      EXPECT_TRUE(Qor::AreEqual(first, At(a, "Dest/0")));
    }
  }

  // A slide that was copied before the others came leads to them, too.
  TestDocument const deck(empty);
  Insert(deck, PagePosition::Last, source, 0, 1);
  // The pages are now a slide and its copy, both with a link to a page that is not there. When it
  // arrives as page 2, both links must find it, so the copy has to remember what the first one was
  // waiting for.
  Insert(deck, PagePosition::Last, deck, 0, 1);
  Insert(deck, PagePosition::Last, source, 1, 2);
  for (int32_t const page : {0, 1}) {
    EXPECT_TRUE(Qor::AreEqual(Page(deck, 2), At(Page(deck, page), "Annots/0/A/D/0"))) << page;
  }
}

// Viewers read their text with them where they draw it themselves.
// Viewers show all pages in the colors of the press that a document names.
TEST_F(PageCopies, BringTheirPressWhereNoPageIsYet) {
  TestDocument const brochure(
      MakePdf({"<</Type/Catalog/Pages 2 0 "
               "R/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/OutputConditionIdentifier(Press)>>]>>",
               "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>", "<</Type/Page/Parent 2 0 R>>"}));
  TestDocument const target(empty), office(form);
  Insert(target, -1, brochure, 0, 1);
  // This document has pages already, which were made for another press or none. Taking over the
  // entry would change how they look.
  Insert(office, -1, brochure, 0, 1);
  EXPECT_EQ("(Press)", TextAt(Catalog(target), "OutputIntents/0/OutputConditionIdentifier"));
  EXPECT_FALSE(Qor::HasKey(Catalog(office), "OutputIntents"));
}

TEST_F(PageCopies, NotesKeepTheirFonts) {
  // The font is defined in the form of the file, while the note on the page is no field and only
  // names it as F1. A copy that looked after fields alone would lose it.
  auto const withNote = [](std::string const& font) {
    return MakePdf(
        {"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[]/DR<</Font<</F1<</Type/Font/Subtype/Type1/BaseFont/" + font +
             ">>>>>>>>>>",
         "<</Type/Pages/Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[<</Subtype/FreeText/DA(/F1 9 Tf)>>]>>"});
  };
  TestDocument const source(withNote("Courier")), other(withNote("Times-Roman")),
      plain(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                     "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}));
  // F1 is another font in this document. The copied font gets the free name F1_2, and the text of
  // the note has to change with it. In the document without a form, the name can stay, but a form
  // must be made to hold the font.
  Insert(other, 0, source, 0, 1);
  EXPECT_EQ("(/F1_2 9 Tf)", TextAt(Page(other, 1), "Annots/0/DA"));
  EXPECT_EQ("/Courier", TextAt(Form(other), "DR/Font/F1_2/BaseFont"));
  Insert(plain, 0, source, 0, 1);
  EXPECT_EQ("(/F1 9 Tf)", TextAt(Page(plain, 1), "Annots/0/DA"));
  EXPECT_EQ("/Courier", TextAt(Form(plain), "DR/Font/F1/BaseFont"));
}

TEST_F(PageCopies, FieldsAndFontsGetFreeNames) {
  TestDocument const target(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]/DR<</Font<</F1 5 0 R>>>>>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[4 0 R]>>",
      "<</Subtype/Widget/FT/Tx/T(name)>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>",
  }));
  TestDocument const source(form);
  Insert(target, 0, source, 0, 1);
  Insert(target, -2, source, 0, 1);
  // The name is taken by the field of the target, and the second copy finds name_2 taken as well.
  // The font F1 is another one there, so it becomes F1_2. The second copy finds its own font under
  // this name and uses it again rather than adding a third.
  EXPECT_EQ("(name_2)", TextAt(Page(target, 1), "Annots/0/T"));
  EXPECT_EQ("(name_3)", TextAt(Page(target, 2), "Annots/0/T"));
  EXPECT_EQ("(/F1_2 9 Tf)", TextAt(Page(target, 1), "Annots/0/DA"));
  EXPECT_EQ("/Helvetica", TextAt(Form(target), "DR/Font/F1_2/BaseFont"));
  EXPECT_EQ("(/F1_2 9 Tf)", TextAt(Page(target, 2), "Annots/0/DA"));
  EXPECT_FALSE(Qor::HasKey(Form(target), "NeedAppearances"));  // which would change the other fields

  // What both copies need is there once.
  EXPECT_TRUE(Qor::AreEqual(At(Page(target, 1), "Contents"), At(Page(target, 2), "Contents")));

  TestDocument const older(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[4 0 R]>>",
      "<</Subtype/Widget/FT/Tx/T(old)/DA(/F1 9 Tf)/DR<</Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>>>>>",
  }));
  Insert(target, -2, older, 0, 1);
  // This font comes from the field itself and not from the form. It differs from those under F1
  // and F1_2, so the next free name is F1_3.
  EXPECT_EQ("(/F1_3 9 Tf)", TextAt(Page(target, 3), "Annots/0/DA"));
  EXPECT_EQ("/Courier", TextAt(Form(target), "DR/Font/F1_3/BaseFont"));

  // A name is free again when its field has another one.
  Qor::PutByKey(target.Object(4), "T", Qor::NewString({}, 0, "name_4", 6));
  // The field of the target has become name_4, so "name" is free for the next copy. For the one
  // after it, "name" and the numbers 2 to 4 are taken, and it gets name_5.
  for (char const* const name : {"(name)", "(name_5)"}) {
    Insert(target, -2, source, 0, 1);
    EXPECT_EQ(name, TextAt(Page(target, RARuziv::CountPages(target) - 1), "Annots/0/T"));
  }
}

// As viewers take them for one, such as radio buttons without a parent.
TEST_F(PageCopies, FieldsOfOneNameKeepOneName) {
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R]>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R]>>",
      "<</Type/Page/Parent 2 0 R/Annots[7 0 R]>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Btn/T(a)>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Btn/T(a)>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Btn/T(a)>>",
  })),
      target(empty);
  // Each round brings both pages singly. The two widgets on the first page and the one on the
  // second are three fields of one name, so the whole round has to get the same name: the plain
  // one first, then a_2.
  for (char const* const name : {"(a)", "(a_2)"}) {
    int32_t const first = RARuziv::CountPages(target);
    for (int32_t const page : {0, 1}) Insert(target, PagePosition::Last, source, page, 1);
    EXPECT_EQ(name, TextAt(Page(target, first), "Annots/0/T"));
    EXPECT_EQ(name, TextAt(Page(target, first), "Annots/1/T"));
    EXPECT_EQ(name, TextAt(Page(target, first + 1), "Annots/0/T"));
  }
  Insert(target, PagePosition::Last, target, 0, 1);
  // Four pages are there already, so the copy is page 4. Copied within the target, its fields may
  // not join those they were copied from.
  EXPECT_EQ("(a_3)", TextAt(Page(target, 4), "Annots/0/T"));
  EXPECT_EQ("(a_3)", TextAt(Page(target, 4), "Annots/1/T"));

  TestDocument const letters(empty);
  for (int32_t const page : {0, 1}) {
    // The values are set between the insertions: "Ada" in one field of the first page, and "Bob"
    // in the field of the second just before it comes. The same name with another value is another
    // field, hence a_2.
    Qor::PutByKey(At(Page(source, page), page ? "Annots/0" : "Annots/1"), "V",
                  Qor::NewString({}, 0, page ? "Bob" : "Ada", 3));
    Insert(letters, PagePosition::Last, source, page, 1);
  }
  EXPECT_EQ("(a_2)", TextAt(Page(letters, 1), "Annots/0/T")) << "filled in for somebody else";
}

// The second copy of a form works with its own fields, whichever of its pages comes first. The text "a" stands for more
// than the field.
TEST_F(PageCopies, ActionsNameTheNewFields) {
  // Only texts that are used as names of fields may change. 'a' becomes 'a_2' in the arguments of
  // getField, in lists of fields and in the calculation, but not where it is compared with a
  // value, is a key or stands in a comment. For "b.c" only the part b is a field of this form, so
  // it becomes "b_2.c". Names without such a field, such as "ab" and "x", stay.
  for (auto const& [action, expected] : std::vector<std::pair<std::string, std::string>>{
           {"/JS(AFSimple_Calculate\\('SUM', new Array \\('a', 'b.c', 'x'\\)\\);)",
            "(AFSimple_Calculate\\('SUM', new Array \\('a_2', 'b_2.c', 'x'\\)\\);)"},
           {"/JS(AFSimple_Calculate('SUM', 'b.c , a,x'))", "(AFSimple_Calculate\\('SUM', 'b_2.c , a_2,x'\\))"},
           {"/JS(this.getField( \"a\" ).value == 'a' ? o['a'] : f('a' + 1))",
            "(this.getField\\( \"a_2\" \\).value == 'a' ? o['a'] : f\\('a' + 1\\))"},
           {"/JS(/'/; resetForm(['b', 'a']); // getField('a'))",
            "(/'/; resetForm\\(['b_2', 'a_2']\\); // getField\\('a'\\))"},
           {"/JS(submitForm({cURL: 'a', aFields: ['a']}); submitForm('a', f('a')))",
            "(submitForm\\({cURL: 'a', aFields: ['a_2']}\\); submitForm\\('a', namesOfForm1\\(f\\('a'\\)\\)\\))"},
           {"/JS 8 0 R", "(getField\\('b_2.c'\\))"},
           {"/S/ResetForm/Fields[(a)(b.c)(ab)]", "[(a_2)(b_2.c)(ab)]"},
           {"/S/Hide/T(a)", "(a_2)"},
       }) {
    SCOPED_TRACE(action);
    TestDocument const source(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R]>>>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R]>>",
        "<</Type/Page/Parent 2 0 R/Annots[7 0 R]>>",
        "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(a)>>",
        "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(b)>>",
        "<</Subtype/Widget/Rect[0 0 1 1]/FT/Btn/T(button)/Lock<</Fields[(a)(b.c)(ab)]>>/A<<" + action + ">>>>",
        Stream("getField('b.c')"),
    })),
        target(empty);
    // Finds the entry to compare from the action itself: a script is under JS. Otherwise the
    // fourth character tells ResetForm, with its list under Fields, from Hide, with its name under
    // T.
    std::string const key = action.substr(0, 3) == "/JS" ? "JS" : action[3] == 'R' ? "Fields" : "T";
    Insert(target, -1, source, 0, 2);
    // Both go behind page 1, so the page with the button arrives first and ends up as page 3, with
    // the fields a and b before it on page 2. Its script must name the new fields although their
    // page came after it.
    for (int32_t const page : {1, 0}) Insert(target, 1, source, page, 1);
    EXPECT_EQ(expected, TextAt(Page(target, 3), "Annots/0/A/" + key));
    EXPECT_EQ("[(a_2)(b_2.c)(ab)]", TextAt(Page(target, 3), "Annots/0/Lock/Fields"));
    Insert(target, PagePosition::Last, target, 2, 2);
    // The originals on page 1 keep their names throughout. The copies of the copies, on pages 4
    // and 5, go on from the new names: a_2 becomes a_2_2.
    EXPECT_EQ(std::string::npos, TextAt(Page(target, 1), "Annots/0/A/" + key).find("_2"));
    EXPECT_NE(std::string::npos, TextAt(Page(target, 5), "Annots/0/A/" + key).find("_2_2"));
    RARuziv::DeletePages(target, 0, 5, nullptr, nullptr);  // and with them the new names
    Insert(target, -1, source, 0, 2);
    // After all six pages have gone, the names are free again. Without fields to avoid, the
    // scripts come as they were written.
    EXPECT_EQ(std::string::npos, TextAt(Page(target, 1), "Annots/0/A/" + key).find("_2"));
  }
}

// Names that scripts build are looked up in one list for all of them: in each, it would be as long as the form.
TEST_F(PageCopies, BuiltNamesAreLookedUp) {
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R]>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>",
      "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(a1)/A<</JS(getField\\('a' + i\\))>>>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(a2)/A<</JS(f = ['a1', 'a2']; resetForm\\(f\\))>>>>",
  })),
      target(empty);
  auto const expect = [&](int32_t page, char const* script) {
    EXPECT_EQ(script, Utf16ToUtf8(GetText(At(Page(target, page), "Annots/0/A"), MakeAtom("JS"))));
  };
  // The list of names alternates keys and values, so the script at place n is item 2n + 1. The
  // text is searched for the table of names only, since the script around it is not the subject
  // here.
  auto const expectNames = [&](int place, char const* names) {
    QorObj const action = At(Catalog(target), "Names/JavaScript/Names/" + std::to_string(2 * place + 1));
    std::string const script = Utf16ToUtf8(GetText(action, MakeAtom("JS")));
    EXPECT_NE(script.npos, script.find("var names={" + std::string(names) + "};")) << script;
  };
  Insert(target, PagePosition::Last, source, 0, 2);
  // At the first insertion no field is renamed, so the script stays as it is and needs no table.
  expect(0, "getField('a' + i)");
  for (int32_t const page : {0, 1}) Insert(target, PagePosition::Last, source, page, 1);
  // The name is put together at run time, so the script cannot be rewritten with the new one. It
  // asks a function for the new name instead. Both scripts of a copy ask the same one, and its
  // table has both fields though their pages came singly.
  expect(2, "getField(namesOfForm1('a' + i))");
  expect(3, "f = ['a1', 'a2']; resetForm(namesOfForm1(f))");
  expectNames(0, "\"a1\":\"a1_2\",\"a2\":\"a2_2\"");
  Insert(target, PagePosition::Last, target, 2, 2);
  // The copy of the copy asks twice, the inner call first: "a1" becomes "a1_2" through the first
  // table, and "a1_2" becomes "a1_2_2" through the second. The tables only know the names of one
  // step, so their order matters.
  expect(4, "getField(namesOfForm2(namesOfForm1('a' + i)))");
  expectNames(1, "\"a1_2\":\"a1_2_2\",\"a2_2\":\"a2_2_2\"");
}

// They get those that fields have now, and tell scripts those that these know.
TEST(FieldReferences, ScriptsAskForNamesThatTheyBuild) {
  // N(x) stands for the new name of a field that the script knows as x, and N(x,true) for the way
  // back, from the name that a field has now to the one that the script knows. Literal names are
  // replaced directly. "f.name" in a list needs both: read from the field, it is turned back first
  // and then forward again. Where name is assigned, called or stands alone, it is not the name of
  // a field and stays.
  for (auto const& [script, expected] : std::vector<std::pair<std::u16string, std::u16string>>{
           {u"function valueOf(n) { return getField(n).value; }",
            u"function valueOf(n) { return getField(N(n)).value; }"},
           {u"getField('a' /* first */)", u"getField('a_2' /* first */)"},
           {u"resetForm([n, 'a', f.name])", u"resetForm([N(n), 'a_2', N(N(f.name,true))])"},
           {u"getField(['a', 'b'][i])", u"getField(N(['a_2', 'b_2'][i]))"},
           {u"submitForm({cURL: u, aFields: all})", u"submitForm({cURL: u, aFields: N(all)})"},
           {u"event.target.name.substr(3)", u"N(event.target.name,true).substr(3)"},
           {u"if (!getField('a').name == 'a') x", u"if (!N(getField('a_2').name,true) == 'a') x"},
           {u"row.name = 'a'; row.name += b; row.name(); name", u"row.name = 'a'; row.name += b; row.name(); name"},
       }) {
    auto const rename = [](std::u16string_view name) { return std::u16string(name) + u"_2"; };
    std::u16string const renamed = RenameFields(script, rename, u"N");
    EXPECT_EQ(Utf16ToUtf8(expected), Utf16ToUtf8(renamed));
    // Runs the result through once more with names that do not change. Calls that are wrapped
    // already may not be wrapped again, or scripts would grow with each page that arrives.
    EXPECT_EQ(Utf16ToUtf8(expected), Utf16ToUtf8(RenameFields(
                                         renamed, [](auto name) { return std::u16string(name); }, u"N")));
  }
}

// Each copy of a form has its own where they name fields; all share those that do not.
TEST_F(PageCopies, BringTheFunctionsThatTheirScriptsCall) {
  // The first text is the script of the whole source document. The other two are what the target
  // has at its first two places after two copies of the page. An empty text means that nothing is
  // there: the functions were not called, could not be taken out of their script, or are shared
  // with the first copy because they name no field.
  struct {
    char const *functions, *first, *second;  // as they come along
  } const kCases[] = {
      {"app.alert('Hello'); var rate = 2, other = function() { return rate; }; function sum() { return getField('a'); "
       "}",
       "var functionsOfForm1=(function(){\nvar rate = 2, other = function() { return rate; };\n"
       "function sum() { return getField('a'); }\nreturn {rate:rate,other:other,sum:sum};\n}).call(this);",
       "var functionsOfForm2=(function(){\nvar rate = 2, other = function() { return rate; };\n"
       "function sum() { return getField('a_2'); }\nreturn {rate:rate,other:other,sum:sum};\n}).call(this);"},
      {"function sum() { return /[({]/; }",
       "var functionsOfForm1=(function(){\nfunction sum() { return /[({]/; }\nreturn {sum:sum};\n}).call(this);", ""},
      {"function sum() { resetForm(['a']); }",
       "var functionsOfForm1=(function(){\nfunction sum() { resetForm(['a']); }\nreturn {sum:sum};\n}).call(this);",
       "var functionsOfForm2=(function(){\nfunction sum() { resetForm(['a_2']); }\nreturn {sum:sum};\n}).call(this);"},
      {"function another() {}", "", ""},
      // What scripts change is one thing for all of a copy.
      {"var rate = 2; function sum() { return rate++; }",
       "var functionsOfForm1=(function(){\nvar rate = 2;\nfunction sum() { return rate++; }\n"
       "return {sum:sum,variablesOfForm:{get rate(){return rate},set rate(value){rate=value}}};\n}).call(this);",
       "var functionsOfForm2=(function(){\nvar rate = 2;\nfunction sum() { return rate++; }\n"
       "return {sum:sum,variablesOfForm:{get rate(){return rate},set rate(value){rate=value}}};\n}).call(this);"},
      {"const o = {}; o.a = 2; b = function() { getField(c); }; app.alert('Hello'); function sum() {}",
       "var functionsOfForm1=(function(){\nconst o = {};\no.a = 2;\nvar b;\nb = function() { getField(c); };\nfunction "
       "sum() {}\n"
       "return {o:o,b:b,sum:sum};\n}).call(this);",
       "var functionsOfForm2=(function(){\nconst o = {};\no.a = 2;\nvar b;\nb = function() { "
       "getField(namesOfForm3(c)); "
       "};\n"
       "function sum() {}\nreturn {o:o,b:b,sum:sum};\n}).call(this);"},
      {"function sum() { sum = 2; }", "", ""},
      {"var prices = []; for (var i = 0; i < 9; i++) { prices[i] = i; } function sum() { return prices[1]; }", "", ""},
      {"function sum() {", "", ""},
  };
  for (auto const& [functions, first, second] : kCases) {
    SCOPED_TRACE(functions);
    TestDocument const source(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>/Names<</JavaScript<</Names[(a)<</JS 5 0 R>>]>>>>>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
        "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(a)/AA<</C<</S/JavaScript/JS(event.value = sum\\(\\);)>>>>>>",
        Stream(functions),
    })),
        target(empty);
    for (int i = 0; i < 2; i++) Insert(target, PagePosition::Last, source, 0, 1);
    auto const functionsAt = [&](int place) {
      QorObj const action = At(Catalog(target), "Names/JavaScript/Names/" + std::to_string(2 * place + 1));
      return Utf16ToUtf8(GetText(action, MakeAtom("JS")));
    };
    EXPECT_EQ(first, functionsAt(0));
    EXPECT_EQ(second, functionsAt(1));
    // The script on the second page takes the functions of its own copy if this has any. If the
    // second copy shares those of the first, it takes them from there. Otherwise it stays as it
    // is.
    std::string const call = *second  ? "(function(sum){\nevent.value = sum();\n}).call(this,functionsOfForm2.sum);"
                             : *first ? "(function(sum){\nevent.value = sum();\n}).call(this,functionsOfForm1.sum);"
                                      : "event.value = sum();";
    EXPECT_EQ(call, Utf16ToUtf8(GetText(At(Page(target, 1), "Annots/0/AA/C"), MakeAtom("JS"))));
  }
}

// The object that has them comes as an argument: copies of copies have functions of the same name within.
TEST_F(PageCopies, ScriptsSetTheVariablesOfTheirForm) {
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>/Names<</JavaScript<</Names[(a)<</JS(var rate;)>>]>>>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(a)/A<</S/JavaScript/JS(rate = 1;)>>>>",
  })),
      target(empty);
  Insert(target, PagePosition::Last, source, 0, 1);
  // The script sets the variable and does not just read it. As an argument of the function, the
  // value would be a copy, and the assignment would be lost at its end. Through the object with
  // its setter, the assignment reaches the variable that the functions of the form see.
  EXPECT_EQ(
      "(function(variablesOfForm){\nwith(variablesOfForm){\nrate = 1;\n}\n})"
      ".call(this,functionsOfForm1.variablesOfForm);",
      Utf16ToUtf8(GetText(At(Page(target, 0), "Annots/0/A"), MakeAtom("JS"))));
}

// Each copy has its own functions alone, and a copy of a copy those of that one: with all others, they doubled each
// time.
TEST_F(PageCopies, WithinOneDocumentBringTheirOwnFunctions) {
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>/Names<</JavaScript<</Names[(a)<</JS 5 0 R>>]>>>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(a)/AA<</C<</S/JavaScript/JS(event.value = sum\\(\\);)>>>>>>",
      Stream("function sum() { return getField('a'); }"),
  }));
  // Page 0 is copied twice, and then page 2, which is the second copy. The pages 1 to 3 therefore
  // have the fields a_2, a_3 and a_3_2, and the third script has to start from that of page 2.
  for (int const copied : {0, 0, 2}) Insert(document, PagePosition::Last, document, copied, 1);
  char const* const names[] = {"a_2", "a_3", "a_3_2"};
  for (int i = 1; i <= 3; i++) {
    std::string const number = std::to_string(i), functions = "functionsOfForm" + number;
    // The script of the document itself stays at place 0, as item 1 of the list, so copy i has
    // item 2i + 1. Its text is compared in full: it may hold its own function once, and nothing of
    // the copies made before.
    EXPECT_EQ("var " + functions + "=(function(){\nfunction sum() { return getField('" + names[i - 1] +
                  "'); }\nreturn {sum:sum};\n}).call(this);",
              Utf16ToUtf8(GetText(At(Catalog(document), "Names/JavaScript/Names/" + std::to_string(2 * i + 1)),
                                  MakeAtom("JS"))));
    EXPECT_EQ("(function(sum){\nevent.value = sum();\n}).call(this," + functions + ".sum);",
              Utf16ToUtf8(GetText(At(Page(document, i), "Annots/0/AA/C"), MakeAtom("JS"))));
  }
}

TEST_F(PageCopies, WithinOneDocument) {
  TestDocument const document(form);
  Insert(document, -2, document, 0, 2);
  ASSERT_EQ(5, RARuziv::CountPages(document));
  QorObj const first = Page(document, 3), second = Page(document, 4);
  // What the pages only show is not copied within one document. The original and the copy share
  // their content, while fields and annotations have to be separate.
  EXPECT_TRUE(Qor::AreEqual(At(Page(document, 0), "Contents"), At(first, "Contents")));
  EXPECT_EQ("(name_2)", TextAt(first, "Annots/0/T"));
  EXPECT_EQ("(name)", TextAt(Page(document, 0), "Annots/0/T"));
  EXPECT_TRUE(Qor::AreEqual(second, At(first, "Annots/2/Dest/0")));
  EXPECT_TRUE(Qor::AreEqual(second, At(first, "Annots/3/A/D/0")));
  // The third page is not copied, but it is in the same document, so the link still has somewhere
  // to go. From another document it would lead nowhere.
  EXPECT_TRUE(Qor::AreEqual(Page(document, 2), At(first, "Annots/4/A/D/0")));
  EXPECT_TRUE(Qor::AreEqual(first, At(first, "Annots/0/P")));
  // The form had three fields. The copies of "name" and "address" make five, and "last", which is
  // only on the third page, is not copied again.
  EXPECT_EQ(5, Qor::CountItems(At(Form(document), "Fields")));

  // What names something of its own page names that of the copy.
  TestDocument const notes(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R]/Own[5 0 R]>>",
      "<</Type/Annot/Subtype/Text/Contents(question)>>",
      "<</Type/Annot/Subtype/Text/Contents(reply)/IRT 4 0 R/Own[4 0 R]>>",
  }));
  Insert(notes, 0, notes, 0, 1);
  QorObj const copy = Page(notes, 1);
  // The second note answers the first, and also names it under a key that no standard knows. Both
  // must lead to the copied note, as must the page's own list below. If they led to the original,
  // the copy would hang on the page it was made from.
  for (char const* const path : {"Annots/1/IRT", "Annots/1/Own/0"}) {
    EXPECT_TRUE(Qor::AreEqual(At(copy, "Annots/0"), At(copy, path))) << path;
  }
  EXPECT_TRUE(Qor::AreEqual(At(copy, "Annots/1"), At(copy, "Own/0")));
}

// A deck that is copied slide by slide is a deck of its own. A slide that is copied alone belongs to the old one.
TEST_F(PageCopies, WithinOneDocumentLeadToCopiesBesideThem) {
  // The numbers in contents and slide are places in the document after all copies. For the last
  // case, the first copy gives 0, 1, 1', 2 and the second 0, 0', 1, 1', 2. The copies at 1 and 3
  // each stand beside their own original, so their links go to the originals at 2 and 0. In the
  // other cases the copies stand next to each other at the end, and lead to one another.
  struct {
    char const* what;
    std::vector<std::pair<int32_t, int32_t>> copies;  // after which page, of which one
    int32_t contents, slide;                          // whose links are looked at
    int32_t toSlide, toContents, toOther;             // where they lead
  } const cases[] = {
      {"both, one by one", {{2, 0}, {3, 1}}, 3, 4, 4, 3, 2},
      {"the last one first", {{2, 1}, {2, 0}}, 3, 4, 4, 3, 2},
      {"twice", {{2, 0}, {3, 1}, {4, 0}, {5, 1}}, 3, 4, 4, 3, 2},
      {"each beside its own", {{1, 1}, {0, 0}}, 1, 3, 2, 0, 4},
  };
  for (auto const& test : cases) {
    TestDocument const deck(MakePdf({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/Dest[1/Fit]>> <</Subtype/Link/Dest[2/Fit]>>]>>",
        "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/A<</S/GoTo/D[3 0 R/Fit]>>>>]>>",
        "<</Type/Page/Parent 2 0 R>>",
    }));
    // Two links on the first page give the number of a page and not its object. Each insertion
    // changes these numbers, so later copies must find the page that was meant at first.
    for (auto const& [after, page] : test.copies) Insert(deck, after, deck, page, 1);
    SCOPED_TRACE(test.what);
    QorObj const contents = Page(deck, test.contents), slide = Page(deck, test.slide);
    EXPECT_TRUE(Qor::AreEqual(Page(deck, test.toSlide), At(contents, "Annots/0/Dest/0")));
    EXPECT_TRUE(Qor::AreEqual(Page(deck, test.toOther), At(contents, "Annots/1/Dest/0")));
    EXPECT_TRUE(Qor::AreEqual(Page(deck, test.toContents), At(slide, "Annots/0/A/D/0")));
  }
}

// Programs have a function that takes a slide out of a file.
TEST_F(PageCopies, ComeFromAFileThatIsOpenedForEach) {
  std::string const data = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/Outlines 7 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[5 0 R<</Subtype/Link/Dest[4 0 R/Fit]>>]>>",
      "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>",
      "<</Type/Annot/Subtype/Link/Dest[4 0 R/Fit]>>",
      "<</Type/Annot/Subtype/Link/Dest[3 0 R/Fit]>>",
      "<</First 8 0 R/Last 8 0 R/Count 3>>",
      "<</Title(all)/Parent 7 0 R/First 9 0 R/Last 10 0 R/Count 2>>",
      "<</Title(a)/Parent 8 0 R/Next 10 0 R/Dest[3 0 R/Fit]>>",
      "<</Title(b)/Parent 8 0 R/Prev 9 0 R/Dest[4 0 R/Fit]>>",
  });
  Folder const folder;
  WriteFile(folder / "deck.pdf", data);
  // The file is either opened anew for each page or stays open, and is read from the disk or from
  // memory. In each case the engine has to see that both pages come from the same document, though
  // these are different objects in memory.
  for (auto const& [staysOpen, isInMemory] : {std::pair{false, false}, {true, false}, {false, true}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << staysOpen << isInMemory);
    TestDocument const target(form);
    std::list<TestDocument> decks;
    for (int32_t const page : {0, 1}) {
      if (!staysOpen) decks.clear();
      TestDocument const& deck =
          isInMemory ? decks.emplace_back(data) : decks.emplace_back(OpenOnDisk(folder / "deck.pdf"));
      // Each opening also gets a bookmark that the file does not have. It leads to the page that
      // is copied next, since the link on the other page leads there. These two are not the same
      // bookmark and must both come, while "all", which is in the file, may come only once.
      QorObj const own = RARuziv::CreateChildBookmark(RARuziv::GetBookmarkRoot(deck), CallersText("own"));
      Qor::PutByKey(own, "Dest", At(Page(deck, 1 - page), "Annots/0/Dest"));
      Insert(target, PagePosition::Last, deck, page, 1, InsertFlags::WithBookmarks);
    }
    EXPECT_TRUE(Qor::AreEqual(Page(target, 4), At(Page(target, 3), "Annots/0/Dest/0")));
    EXPECT_TRUE(Qor::AreEqual(Page(target, 4), At(Page(target, 3), "Annots/1/Dest/0")));
    EXPECT_TRUE(Qor::AreEqual(Page(target, 3), At(Page(target, 4), "Annots/0/Dest/0")));
    EXPECT_EQ("(all)(own)(own)", TitlesIn(target));
    EXPECT_EQ("(b)", TextAt(Catalog(target), "Outlines/First/First/Next/Title"));
  }

  // Letters that are printed in stacks, to be cut: each has links to its own pages.
  TestDocument const stacks(empty);
  std::list<TestDocument> letters;
  constexpr int32_t kLetters = 3;
  for (int32_t i = 0; i < kLetters; i++) letters.emplace_back(OpenOnDisk(folder / "deck.pdf"));
  // First the first page of each letter comes, then the second page of each, so the order is a1,
  // b1, c1, a2, b2, c2. Three openings of one file look alike. The links of page i must lead to
  // page 3 + i, not to the first or last copy of the page they name.
  for (int32_t const page : {0, 1}) {
    for (TestDocument const& letter : letters) Insert(stacks, PagePosition::Last, letter, page, 1);
  }
  for (int32_t i = 0; i < kLetters; i++) {
    EXPECT_TRUE(Qor::AreEqual(Page(stacks, kLetters + i), At(Page(stacks, i), "Annots/0/Dest/0"))) << i;
    EXPECT_TRUE(Qor::AreEqual(Page(stacks, i), At(Page(stacks, kLetters + i), "Annots/0/Dest/0"))) << i;
  }
}

// Programs take a deletion back with the page of the file, and move pages by copying them and deleting the old ones.
TEST_F(PageCopies, AreWhereLinksToDeletedPagesLead) {
  Folder const folder;
  std::string const file = folder / "deck.pdf", copy = folder / "copy.pdf";
  // The second page is named in each way that a document knows: by a link with the page itself, by
  // a link with a name, by the list of names and by a bookmark. All of them have to find the page
  // that takes the place of the deleted one.
  std::string const data = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/Outlines 5 0 R/Names<</Dests<</Names[(b)[4 0 R/Fit]]>>>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/Dest[4 0 R/Fit]>> <</Subtype/Link/Dest(b)>>]>>",
      "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/A<</S/GoTo/D[3 0 R/Fit]>>>>]>>",
      "<</First 6 0 R/Last 6 0 R/Count 1>>",
      "<</Title(b)/Parent 5 0 R/Dest[4 0 R/Fit]>>",
  });
  WriteFile(file, data);
  auto const saveCopy = [&](CoreDoc document) { Save(document, Target(SaveFlags::Full | SaveFlags::Copy, copy)); };
  auto const remove = [](CoreDoc document, int32_t page) {
    RARuziv::DeletePages(document, page, page, nullptr, nullptr);
  };
  auto const takeBack = [&](CoreDoc document) {
    Insert(document, 0, TestDocument(OpenOnDisk(file)), 1, 1, InsertFlags::WithBookmarks);
  };
  // Whatever a case does, it must end with two pages that stand for the original ones, in their
  // order. In the case "both", page 0 is copied and deleted, too, so that each page is there only
  // as a copy when they meet.
  struct {
    char const* what;
    std::function<void(CoreDoc)> change;
    bool isInMemory = false;
  } const cases[] = {
      {"taken back", [&](CoreDoc document) { remove(document, 1), takeBack(document); }},
      {"twice",
       [&](CoreDoc document) { remove(document, 1), takeBack(document), remove(document, 1), takeBack(document); }},
      {"after a save", [&](CoreDoc document) { remove(document, 1), saveCopy(document), takeBack(document); }},
      {"after it was saved as another file",
       [&](CoreDoc document) {
         remove(document, 1), Save(document, Target(SaveFlags::Full, folder / "other.pdf")), takeBack(document);
       }},
      {"moved as a copy", [&](CoreDoc document) { Insert(document, 0, document, 1, 1), remove(document, 2); }},
      {"from its file", [&](CoreDoc document) { takeBack(document), remove(document, 2); }},
      {"both",
       [&](CoreDoc document) {
         remove(document, 1), Insert(document, 0, document, 0, 1), remove(document, 0), takeBack(document);
       }},
      {"in memory",
       [&](CoreDoc document) {
         remove(document, 1), Insert(document, 0, TestDocument(data), 1, 1, InsertFlags::WithBookmarks);
       },
       true},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    TestDocument const document = test.isInMemory ? TestDocument(data) : TestDocument(OpenOnDisk(file));
    test.change(document);
    saveCopy(document);
    // The result is checked in a saved copy that is opened again, because the links may still wait
    // in memory for a page to return. In the file, they must have found it.
    TestDocument const saved(OpenOnDisk(copy));
    ASSERT_EQ(2, RARuziv::CountPages(saved));
    QorObj const first = Page(saved, 0), second = Page(saved, 1);
    EXPECT_TRUE(Qor::AreEqual(second, At(first, "Annots/0/Dest/0")));
    QorObj const named = At(first, "Annots/1/Dest");
    // The engine may keep the name in the link or write the place into it. With the name, the
    // place is the second item of the list of names; without, it is in the link itself.
    bool const isName = Qor::TypeOf(named) == ObjectType::String;
    EXPECT_TRUE(Qor::AreEqual(second, isName ? At(Catalog(saved), "Names/Dests/Names/1/0") : At(named, "0")));
    EXPECT_TRUE(Qor::AreEqual(first, At(second, "Annots/0/A/D/0")));
    EXPECT_TRUE(Qor::AreEqual(second, At(Catalog(saved), "Outlines/First/Dest/0")));
  }
}

// Letters that are made of one template differ once they are filled in, and a corrected page keeps what led to it.
TEST_F(PageCopies, AreNoHeirsOfOthersThatShowSomethingElse) {
  std::string const letter = MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>",
      Stream("q Q"),
  });
  // An empty list in place of the content makes the page differ from the template and from other
  // copies. It is a new object for each page, so two pages that are filled in differ from each
  // other as well.
  auto const fillIn = [](CoreDoc document, int32_t page) {
    Qor::PutByKey(Page(document, page), "Contents", Qor::NewArray(RARuziv::GetObjectStore(document), true, 0));
  };
  auto const remove = [](CoreDoc document, int32_t page) {
    RARuziv::DeletePages(document, page, page, nullptr, nullptr);
  };
  // A page that goes may pass its links on to another one that shows the same. The number tells
  // which page the bookmark leads to at the end, counted in the saved document. When it is -1, no
  // page is left that may stand for the deleted one, and the bookmark must lead nowhere rather
  // than to the letter of somebody else.
  struct {
    char const* what;
    std::function<void(CoreDoc, CoreDoc)> change;  // of three copies, of which a bookmark leads to the second
    int32_t to;                                    // -1: nowhere
  } const cases[] = {
      {"as they came", [&](CoreDoc letters, CoreDoc) { remove(letters, 1); }, 1},
      {"filled in as they came",
       [&](CoreDoc letters, CoreDoc source) {
         // The comma keeps both steps in the loop: the page that arrives is filled in before the
         // next one comes. The bookmark is then set to page 3, whose neighbour differs from it
         // although both come from the same source page.
         for (int32_t const page : {3, 4}) Insert(letters, page - 1, source, 0, 1), fillIn(letters, page);
         Qor::PutItem(At(Catalog(letters), "Outlines/First/Dest"), 0, Page(letters, 3));
         remove(letters, 3);
       },
       -1},
      {"filled in",
       [&](CoreDoc letters, CoreDoc) {
         for (int32_t const page : {0, 1, 2}) fillIn(letters, page);
         remove(letters, 1);
       },
       -1},
      {"filled in, after others were deleted",
       [&](CoreDoc letters, CoreDoc) {
         for (int32_t const page : {1, 2}) fillIn(letters, page);
         Qor::PutItem(At(Catalog(letters), "Outlines/First/Dest"), 0, Page(letters, 2));
         remove(letters, 1), remove(letters, 1);
       },
       -1},
      {"replaced by the same, and destroyed after its twin",
       [&](CoreDoc letters, CoreDoc source) {
         RARuziv::ReplacePages(letters, 1, source, 0, 1, true, nullptr, nullptr, nullptr, nullptr);
         remove(letters, 2);
         Qor::Destroy(Page(letters, 1));
       },
       -1},
      {"the others filled in",
       [&](CoreDoc letters, CoreDoc) { fillIn(letters, 0), fillIn(letters, 2), remove(letters, 1); }, -1},
      {"taken back",
       [&](CoreDoc letters, CoreDoc source) {
         // The middle letter was filled in, so its twin at the end is no heir. The blank page that
         // comes from the source afterwards is, as this is how a program takes a change back. It
         // is page 2 once the old one has gone.
         fillIn(letters, 1), Insert(letters, 2, source, 0, 1), remove(letters, 1);
       },
       2},
      {"moved, then filled in",
       [&](CoreDoc letters, CoreDoc) {
         // Only the middle letter is left after two deletions. It is copied within the document,
         // the copy is filled in, and the original goes. A copy made here counts as the same page
         // that has moved, so it keeps the bookmark even with another content.
         remove(letters, 0), remove(letters, 1), Insert(letters, 0, letters, 0, 1), fillIn(letters, 1),
             remove(letters, 0);
       },
       0},
      {"moved, then replaced",
       [&](CoreDoc letters, CoreDoc) {
         // The order is first 0, 1, 2, 1' and then 0, 2, 1'. The heir at the end gets another
         // content, and a page with the same content comes in front of it. The bookmark has to
         // stay with the page that inherited it, now number 3, and may not jump to the newcomer.
         Insert(letters, 2, letters, 1, 1), remove(letters, 1);
         TestDocument const other(form);
         RARuziv::ReplacePages(letters, 2, other, 2, 1, true, nullptr, nullptr, nullptr, nullptr);
         Insert(letters, 0, other, 2, 1);
       },
       3},
      {"replaced together with a page that leads there",
       [&](CoreDoc letters, CoreDoc) {
         auto const book = [](std::string const& target) {
           return MakePdf({
               "<</Type/Catalog/Pages 2 0 R>>",
               "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R 6 0 R]/Count 4/MediaBox[0 0 9 9]>>",
               "<</Type/Page/Parent 2 0 R>>",
               "<</Type/Page/Parent 2 0 R>>",
               "<</Type/Page/Parent 2 0 R>>",
               "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/Dest[" + target + "/Fit]>>]>>",
           });
         };
         TestDocument const older(book("4 0 R")), newer(book("5 0 R"));
         // Three pages go in front of the letters; the link on the third leads to the first of
         // them in the older book, and to the second in the newer. After the replacement, the
         // bookmark is set to the second one, which then goes. The link beside it must not make
         // another page its heir.
         Insert(letters, PagePosition::BeforeFirst, older, 1, 3);
         RARuziv::ReplacePages(letters, 0, newer, 1, 3, true, nullptr, nullptr, nullptr, nullptr);
         Qor::PutItem(At(Catalog(letters), "Outlines/First/Dest"), 0, Page(letters, 1));
         remove(letters, 1);
       },
       -1},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    TestDocument const source(letter), letters(empty);
    for (int i = 0; i < 3; i++) Insert(letters, PagePosition::Last, source, 0, 1);
    QorObj const mark = RARuziv::CreateChildBookmark(RARuziv::GetBookmarkRoot(letters), CallersText("mark"));
    QorObj const place = Qor::NewArray(RARuziv::GetObjectStore(letters), false, 1);
    // The bookmark names the page object of the second letter and no number. All three letters
    // look the same at this point, so only the object tells which one is meant.
    Qor::InsertItem(place, 0, Page(letters, 1));
    Qor::PutByKey(mark, "Dest", place);
    test.change(letters, source);
    Folder const folder;
    Save(letters, Target(SaveFlags::Full | SaveFlags::Copy, folder / "saved.pdf"));
    TestDocument const saved(OpenOnDisk(folder / "saved.pdf"));
    QorObj const page = At(Catalog(saved), "Outlines/First/Dest/0");
    if (test.to < 0) {
      EXPECT_EQ(ObjectType::Null, Qor::TypeOf(page));
    } else {
      EXPECT_TRUE(Qor::AreEqual(Page(saved, test.to), page));
    }
  }
}

// One field in two places, unless it was filled in for somebody else before the second page came.
TEST_F(PageCopies, ShareFieldsThatHaveOneValue) {
  Folder const folder;
  WriteFile(folder / "form.pdf", form);
  for (bool const staysOpen : {false, true}) {
    for (auto const& [second, name] : {std::pair{"Ada", "(address)"}, {"Bob", "(address_2)"}}) {
      SCOPED_TRACE(testing::Message() << second << staysOpen);
      TestDocument const target(empty);
      std::list<TestDocument> sources;
      for (int32_t const page : {0, 1}) {
        if (!staysOpen) sources.clear();
        if (sources.empty()) sources.emplace_back(OpenOnDisk(folder / "form.pdf"));
        // The value is set just before each page comes, in the field "address" that has its street
        // on the first page and its city on the second. If the file stays open, the same field
        // changes from "Ada" to the second value; otherwise a newly opened file gets it. Both ways
        // have to end alike.
        Qor::PutByKey(At(Form(sources.back()), "Fields/1"), "V", Qor::NewString({}, 0, page ? second : "Ada", 3));
        Insert(target, PagePosition::Last, sources.back(), page, 1);
      }
      EXPECT_EQ("(address)", TextAt(Page(target, 0), "Annots/1/Parent/T"));
      // With the same value, the widgets on both pages belong to one field. With another value,
      // the second page is a form filled in for somebody else and gets a field of its own, with
      // that value.
      EXPECT_EQ(name, TextAt(Page(target, 1), "Annots/0/Parent/T"));
      EXPECT_EQ("(" + std::string(second) + ")", TextAt(Page(target, 1), "Annots/0/Parent/V"));
    }
  }
}

// Else their fonts, pictures and layers would come with each page.
TEST_F(PageCopies, ShareWhatTheyUseWhenTheirFileIsOpenedForEach) {
  Folder const folder;
  std::string const file = folder / "deck.pdf";
  WriteFile(file, MakePdf({
                      "<</Type/Catalog/Pages 2 0 R>>",
                      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
                      "<</Type/Page/Parent 2 0 R/Use 5 0 R/Stamps[]>>",
                      "<</Type/Page/Parent 2 0 R/Use 5 0 R>>",
                      "<</Fonts[6 0 R]>>",
                      "<</Name(old)>>",
                  }));
  // Changes the shared object, and adds 100,000 new ones besides. Their numbers run far beyond
  // those in the file, so a look-up by number in a file that is opened again meets numbers that it
  // does not have.
  auto const rename = [](CoreDoc document) {
    Qor::PutByKey(At(Page(document, 0), "Use/Fonts/0"), "Name", Qor::NewString({}, 0, "new", 3));
    QorObj const stamps = At(Page(document, 0), "Stamps");
    for (int32_t i = 0; i < 100'000; i++) {  // the file has no such numbers
      Qor::InsertItem(stamps, i, Qor::NewDictionary(RARuziv::GetObjectStore(document), true, 0));
    }
  };
  // The second page may share what the first has brought only while both still have it as the file
  // does. The name shows which state the second page must have: a change in the first opening or
  // in the target may not appear there, and a change in the second may not be lost.
  struct {
    char const* what;
    bool inFirst, isSaved, inTarget, inSecond;  // where it is changed
    char const* name;                           // on the second page
    bool staysOpen = false;                     // the first
  } const cases[] = {
      {"as it is", false, false, false, false, "(old)"},
      {"as it is, still open", false, false, false, false, "(old)", true},
      {"changed before", true, false, false, false, "(old)"},
      {"changed before, still open", true, false, false, false, "(old)", true},
      {"changed and saved elsewhere", true, true, false, false, "(old)"},
      {"changed in the target", false, false, true, false, "(old)"},
      {"changed now", false, false, false, true, "(new)"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    TestDocument const target(empty);
    std::list<TestDocument> sources;
    for (int32_t const page : {0, 1}) {
      if (!test.staysOpen) sources.clear();
      TestDocument const& source = sources.emplace_back(OpenOnDisk(file));
      // In this case the first page comes twice, before and after the change, and the document is
      // written to another file in between. The target then has one page more, which is why the
      // check below looks at page 1 + isSaved.
      if (test.isSaved && !page) Insert(target, PagePosition::Last, source, 0, 1);
      if (page ? test.inSecond : test.inFirst) rename(source);
      if (test.isSaved && !page) Save(source, Target(SaveFlags::Full, folder / "other.pdf"));
      Insert(target, PagePosition::Last, source, page, 1);
      if (!page && test.inTarget) rename(target);
    }
    bool const isSame = !test.inFirst && !test.inTarget && !test.inSecond;
    EXPECT_EQ(isSame, bool(Qor::AreEqual(At(Page(target, 0), "Use"), At(Page(target, 1), "Use"))));
    EXPECT_EQ(test.name, TextAt(Page(target, 1 + test.isSaved), "Use/Fonts/0/Name"));
  }

  // Each of two openings knows what it has brought, and what the other one has of the file.
  TestDocument const turns(empty), changed(OpenOnDisk(file)), unchanged(OpenOnDisk(file));
  rename(changed);
  // The sources take turns: changed, unchanged, changed, unchanged. Pages 0 and 2 must share one
  // object, and pages 1 and 3 another, so what one opening has brought is not mixed up with what
  // the other has.
  for (TestDocument const* const source : {&changed, &unchanged, &changed, &unchanged}) {
    Insert(turns, PagePosition::Last, *source, 1, 1);
  }
  for (int32_t const page : {0, 1}) {
    EXPECT_TRUE(Qor::AreEqual(At(Page(turns, page), "Use"), At(Page(turns, page + 2), "Use"))) << page;
    EXPECT_EQ(page ? "(old)" : "(new)", TextAt(Page(turns, page), "Use/Fonts/0/Name"));
  }

  // Letters that a program writes to the same file, one after the other, may have the same size and time.
  TestDocument const target(empty);
  std::string letter = ReadFile(file);
  auto const time = std::filesystem::last_write_time(file);
  for (char const* const name : {"(old)", "(new)"}) {
    // Both names have five characters, so the file keeps its size, and its time is set back to the
    // first one. The content alone tells that the second file is another one, and the new page has
    // to show "(new)".
    letter.replace(letter.find("(old)"), 5, name);
    WriteFile(file, letter);
    std::filesystem::last_write_time(file, time);
    Insert(target, PagePosition::BeforeFirst, TestDocument(OpenOnDisk(file)), 0, 1);
    EXPECT_EQ(name, TextAt(Page(target, 0), "Use/Fonts/0/Name"));
  }
}

// They would lead to pages of the other document.
TEST_F(PageCopies, OfOtherDocumentsHaveNoBookmarksOfThis) {
  TestDocument const target(empty), other(form),
      source(MakePdf({
          "<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>",
          "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
          "<</Type/Page/Parent 2 0 R>>",
          "<</First 5 0 R/Last 5 0 R/Count 1>>",
          "<</Title(a)/Parent 4 0 R/Dest[3 0 R/Fit]>>",
      }));
  Insert(target, -2, other, 0, 2);
  // The source of the bookmarks has given no page to this document; its pages came from a third
  // one. The destination must be dropped, though objects of the same number exist here.
  RARuziv::AddBookmarkSubtree(RARuziv::GetBookmarkRoot(target), RARuziv::GetBookmarkRoot(source), CallersText("copy"));
  EXPECT_EQ("(a)", TextAt(Catalog(target), "Outlines/First/First/Title"));
  EXPECT_EQ("null", TextAt(Catalog(target), "Outlines/First/First/Dest"));
}

TEST_F(PageCopies, WithoutAnnotationsHaveNoFields) {
  TestDocument const target(empty), source(form);
  // Asks for all pages but for none of their annotations. Fields are shown by annotations, so no
  // form may be made for them either.
  Insert(target, -1, source, 0, PagePosition::All, InsertFlags::WithoutAnnotations);
  EXPECT_EQ(3, RARuziv::CountPages(target));
  EXPECT_FALSE(Qor::HasKey(Page(target, 0), "Annots"));
  EXPECT_FALSE(Qor::HasKey(Catalog(target), "AcroForm"));
  // Bookmarks are not copied within one document. The call has to fail instead of leaving them out
  // silently.
  EXPECT_FAILS(Unsupported, Insert(target, -1, target, 0, 1, InsertFlags::WithBookmarks));
}

TEST_F(PageCopies, CancelledOnesLeaveNothing) {
  TestDocument const source(form);
  // The copy is given up at the first, second or third time it asks, so it is stopped at different
  // depths. Each time the target has to be as before.
  for (int steps = 0; steps < 3; steps++) {
    TestDocument const target(empty);
    std::string const before = TextOf(Catalog(target)) + TextOf(target.Object(2));
    int left = steps;
    // Counts down and asks to stop once nothing is left. With 0 it stops at the first question,
    // with 2 at the third.
    auto const cancel = [](void* data) { return Bool16((*static_cast<int*>(data))-- <= 0); };
    EXPECT_FAILS(Cancelled, Insert(target, -1, source, 0, 3, InsertFlags::None, cancel, &left));
    EXPECT_EQ(before, TextOf(Catalog(target)) + TextOf(target.Object(2)));
    EXPECT_EQ(DocumentFlags::None, RARuziv::GetDocumentFlags(target));
    int32_t objects = 0;
    Qor::EnumIndirect(
        RARuziv::GetObjectStore(target),
        [](QorObj, QorObj, void* data) { return Bool16(++*static_cast<int32_t*>(data)); }, &objects);
    EXPECT_EQ(2, objects);
    Insert(target, -1, source, 0, 1);
    EXPECT_EQ("(Ada)", TextAt(Page(target, 0), "Annots/0/V"));
    // After a cancelled copy, the document must still take pages in the normal way. Then a place
    // behind a page that is not there and a range that runs past the end of the source have to
    // fail, and both without adding a page.
    EXPECT_FAILS(BadPage, Insert(target, 1, source, 0, 1));
    EXPECT_FAILS(BadPage, Insert(target, 0, source, 2, 2));
    EXPECT_EQ(1, RARuziv::CountPages(target));
  }
}

TEST_F(PageCopies, MalformedLinksAndFieldsComeAlong) {
  std::string damaged = form;
  // Each replacement keeps its length, so the objects stay where the file says. They spoil a
  // destination, the widget "street" before object 9, and an appearance string whose bracket now
  // closes at once. The engine has to read on behind each of them and still copy the rest of the
  // object.
  damaged.replace(damaged.find("1 2 null"), 3, "1,2");
  damaged.replace(damaged.find("/P 3 0 R/AP<</N 15 0 R>>>>\nendobj\n9"), 2, ") ");
  damaged.replace(damaged.find("0 g/F2 12 Tf)"), 1, ")");
  TestDocument const target(empty), source(damaged);
  Insert(target, -1, source, 0, 2);
  QorObj const first = Page(target, 0);
  EXPECT_EQ(6, Qor::CountItems(At(first, "Annots")));
  EXPECT_TRUE(Qor::AreEqual(Page(target, 1), At(first, "Annots/2/Dest/0")));
  EXPECT_EQ("(address)", TextAt(first, "Annots/1/Parent/T"));
  EXPECT_EQ(2, Qor::CountItems(At(first, "Annots/1/Parent/Kids")));

  // The parent in the source no longer lists its kids, while the widgets still name it. The copy
  // has to build the list from the widgets, and must have both in it.
  Qor::RemoveByKey(source.Object(7), "Kids");
  Insert(target, -1, source, 0, 2);
  EXPECT_EQ(2, Qor::CountItems(At(Page(target, 0), "Annots/1/Parent/Kids")));
}

// They are met when the document has changed already.
TEST_F(PageCopies, DamagedFontsOfFormsDoNotStopThem) {
  std::string damaged = form;
  // The bracket opens a list that never ends, so the font cannot be read. Both documents have it,
  // and the target needs its own fonts when it looks for free names. The pages and fields must
  // come all the same.
  damaged[damaged.find("/Type1/BaseFont/Courier")] = '[';
  TestDocument const target(damaged), source(damaged);
  Insert(target, -2, source, 0, 2);
  EXPECT_EQ(5, RARuziv::CountPages(target));
  EXPECT_EQ(5, Qor::CountItems(At(Form(target), "Fields")));
  EXPECT_EQ("(name_2)", TextAt(Page(target, 3), "Annots/0/T"));
}

// As uploads lose their end.
TEST_F(PageCopies, MissWhatTheirFileHasLost) {
  // The first entry is the object of the page list that the catalog names, the second what the
  // page needs. Object 9 does not exist at all, and object 4 is the stream that the cut goes
  // through.
  for (auto const& [tree, page] : std::vector<std::pair<std::string, std::string>>{
           {"2", "/Contents 9 0 R"},
           {"2", "/Contents 4 0 R"},
           {"2", "/Annots 9 0 R"},
           {"2", "/Annots[9 0 R]"},
           {"2", "/Annots[<</Subtype/Link/A 9 0 R>>]"},
           {"2", "/Annots[<</Subtype/Link/Dest[9 0 R/Fit]>>]"},
           {"2", "/Annots[<</Subtype/Widget/T(a)/Parent 9 0 R>>]"},
           {"9", "/Parent 9 0 R"},
       }) {
    SCOPED_TRACE(page);
    std::string const file = MakePdf({"<</Type/Catalog/Pages " + tree + " 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                                      "<</Type/Page/MediaBox[0 0 9 9]" + page + ">>", Stream("0 0 m")});
    // The file ends within the data of its last stream, so the table of objects behind it is lost
    // as well. Something missing can then mean that it was cut off and not that it was never
    // there.
    TestDocument const source(file.substr(0, file.find(" m"))), target(empty);
    // The first attempt has to report the damage and leave the target without pages. After the
    // caller has chosen to go on in spite of errors, the same call brings the page with what is
    // left.
    EXPECT_FAILS(Damaged, Insert(target, -1, source, 0, 1));
    EXPECT_EQ(0, RARuziv::CountPages(target));
    RARuziv::SetDocumentFlags(source, DocumentFlags::SuppressErrors);
    Insert(target, -1, source, 0, 1);
    EXPECT_EQ(1, RARuziv::CountPages(target));
  }
}

TEST_F(PageCopies, AreEmptyWhereTheirFileHasLostThePage) {
  std::string const file = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[4 0 R 3 0 R]/Count 2>>",
                                    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>", "<</Type/Page/Parent 2 0 R>>"});
  TestDocument const source(file.substr(0, file.find("4 0 obj"))), target(empty);
  EXPECT_FAILS(Damaged, Insert(target, -1, source, 0, 2));
  RARuziv::SetDocumentFlags(source, DocumentFlags::SuppressErrors);
  Insert(target, -1, source, 0, 2);
  // The lost page is the first in the list, and the cut is just before its object. It comes as an
  // empty page in the size of 612 by 792, so that the second one keeps its place and number.
  EXPECT_EQ("[0 0 612 792]", TextAt(Page(target, 0), "MediaBox"));
  EXPECT_EQ("[0 0 9 9]", TextAt(Page(target, 1), "MediaBox"));
}

TEST_F(PageCopies, TellHowFarTheyAre) {
  CoreProgressRecord monitor;
  monitor.begin = [](void* log) { *static_cast<std::string*>(log) += "begin"; };
  monitor.setDuration = [](int32_t pages, void* log) {
    *static_cast<std::string*>(log) += " of " + std::to_string(pages);
  };
  monitor.setValue = [](int32_t page, void* log) { *static_cast<std::string*>(log) += " " + std::to_string(page); };
  monitor.end = [](void* log) { *static_cast<std::string*>(log) += " end"; };
  TestDocument const target(empty), source(form);
  auto const insert = [&](CoreCancelProc cancel) {
    std::string log;
    // A cancelled copy throws, which would end the test before the log is looked at. The log then
    // shows that the end is told even after a failure, so that callers can close their display.
    IgnoreFailure(
        [&] { RARuziv::InsertPages(target, -1, source, 0, 2, InsertFlags::None, &monitor, &log, cancel, nullptr); });
    return log;
  };
  EXPECT_EQ("begin of 2 1 2 end", insert(nullptr));
  // The first page is reported before the caller is asked whether to stop. The log therefore has
  // "1" but no "2".
  EXPECT_EQ("begin of 2 1 end", insert([](void*) { return Bool16(1); }));
  std::string log;
  RARuziv::DeletePages(target, 0, 1, &monitor, &log);
  EXPECT_EQ("begin of 2 1 2 end", log);
}

TEST_F(PageCopies, HostileChainsEnd) {
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                      "<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R]>>", "", ""};
  // Makes a chain of objects that each name the next one. The number is the size of the list plus
  // one for an object set in the front, and plus two for one about to be added, since it takes a
  // place itself. A null ends the chain. With 60,000 links, a copy that called itself for each of
  // them could run out of stack.
  auto const chain = [&](size_t first, int length, std::string const& start, std::string const& end) {
    objects[first - 1] = start + std::to_string(objects.size() + 1) + end;
    for (int i = 0; i < length; i++) objects.push_back(start + std::to_string(objects.size() + 2) + end);
    objects.push_back("null");
  };
  chain(4, 60000, "<</Subtype/Text/Popup ", " 0 R>>");
  // Each leads to the next one in two ways.
  objects[4] = "<</Subtype/Link/A " + std::to_string(objects.size() + 1) + " 0 R>>";
  // Each of the 90 actions names the next one twice, so there are 2 to the power of 90 ways to the
  // end. The copy can only finish if it remembers which actions it has already been through.
  for (int i = 0; i < 90; i++) {
    std::string const next = std::to_string(objects.size() + 2) + " 0 R ";
    objects.push_back("<</S/GoTo/D(nowhere)/Next[" + next + next + "]>>");
  }
  objects.push_back("<</S/JavaScript/JS(x)>>");
  TestDocument const target(empty), source(MakePdf(objects));
  Insert(target, -1, source, 0, 1);
  EXPECT_EQ(2, Qor::CountItems(At(Page(target, 0), "Annots")));
}

TEST_F(PageCopies, ReplacedPagesStayTheTargetsOfLinks) {
  TestDocument const source(
      MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 5 5]>>",
               "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Text>>]>>"}));
  for (bool const bringsAnnotations : {false, true}) {
    TestDocument const document(form);
    QorObj const second = Page(document, 1);
    RARuziv::ReplacePages(document, 1, source, 0, 1, bringsAnnotations, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(3, RARuziv::CountPages(document));
    // The page object itself remains and only gets new content, so everything that leads to it
    // stays right without being changed.
    EXPECT_TRUE(Qor::AreEqual(second, Page(document, 1)));
    EXPECT_TRUE(Qor::AreEqual(second, At(Page(document, 0), "Annots/2/Dest/0")));
    EXPECT_EQ("[0 0 5 5]", TextAt(second, "MediaBox"));
    // The new page has no angle in its own file, where this means 0. In this document the page
    // list says 90, so the 0 must be written out.
    EXPECT_EQ("0", TextAt(second, "Rotate")) << "not as the other pages here";
    EXPECT_EQ(bringsAnnotations ? "/Text" : "/Widget", TextAt(second, "Annots/0/Subtype"));
    // With the annotations replaced, the widget of the city goes and its field keeps one kid.
    // Without, it stays on the page and the field keeps both.
    EXPECT_EQ(bringsAnnotations ? 1 : 2, Qor::CountItems(At(document.Object(7), "Kids")));
    EXPECT_FAILS(BadPage, RARuziv::ReplacePages(document, 2, document, 0, 2, 1, nullptr, nullptr, nullptr, nullptr));
  }
}

// A cover stands before the others there.
TEST_F(PageCopies, CorrectedPagesLeadWhereTheirOldOnesDid) {
  TestDocument const corrected(form), book(MakePdf({
                                          "<</Type/Catalog/Pages 2 0 R>>",
                                          "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R 6 0 R]/Count 4/MediaBox[0 0 9 9]>>",
                                          "<</Type/Page/Parent 2 0 R>>",
                                          "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/Dest[5 0 R/Fit]>>]>>",
                                          "<</Type/Page/Parent 2 0 R>>",
                                          "<</Type/Page/Parent 2 0 R>>",
                                      }));
  QorObj const page = Page(book, 1);
  RARuziv::ReplacePages(book, 1, corrected, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
  // The old page had one link, to page 2 of the book. The first link of the new one leads to the
  // second page of its own file, which is not in the book. It gets the destination of the old link
  // in its place.
  EXPECT_TRUE(Qor::AreEqual(Page(book, 2), At(page, "Annots/2/Dest/0")));
  EXPECT_EQ(ObjectType::Null, Qor::TypeOf(At(page, "Annots/4/A"))) << "to a page that the old one did not lead to";
  RARuziv::ReplacePages(book, 3, corrected, 2, 1, 1, nullptr, nullptr, nullptr, nullptr);
  // The link to the third page of the corrected file had no counterpart and led nowhere. When that
  // page comes in as the replacement of another one, the link must find it, so its destination was
  // kept in mind.
  EXPECT_TRUE(Qor::AreEqual(Page(book, 3), At(page, "Annots/4/A/D/0")));

  Insert(book, PagePosition::Last, corrected, 1, 1);
  // Now the page that the link was made for arrives, and takes over from the one that had only
  // stood for it. When it is deleted again, the link goes back to page 2, which shows once the
  // book is saved.
  EXPECT_TRUE(Qor::AreEqual(Page(book, 4), At(page, "Annots/2/Dest/0")));
  RARuziv::DeletePages(book, 4, 4, nullptr, nullptr);
  Folder const folder;
  Save(book, Target(SaveFlags::Full | SaveFlags::Copy, folder / "saved.pdf"));
  EXPECT_TRUE(Qor::AreEqual(Page(book, 2), At(page, "Annots/2/Dest/0"))) << "as before the other one came";
}

TEST_F(PageCopies, CorrectedContentsLeadToTheSameChapters) {
  // Contents, and chapters with the numbers of pages that they lead to. Some files say what stands on each page.
  using Texts = std::vector<char const*>;
  // The numbers in chapters count pages from 0, so page 1 is object 4. All links are on page 0.
  // The contents, if there are any, follow behind the pages, from object 3 + pageCount on; without
  // texts no page has any content.
  auto const make = [](int pageCount, std::vector<int> const& chapters, Texts const& texts) {
    std::string kids, links;
    std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", ""};
    for (int i = 0; i < pageCount; i++) kids += std::to_string(3 + i) + " 0 R ";
    for (int const page : chapters) links += "<</Subtype/Link/Dest[" + std::to_string(3 + page) + " 0 R/Fit]>>";
    objects[1] = "<</Type/Pages/MediaBox[0 0 9 9]/Resources<</Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>>>/Kids[" +
                 kids + "]/Count " + std::to_string(pageCount) + ">>";
    for (int i = 0; i < pageCount; i++) {
      std::string const content = texts.empty() ? "" : "/Contents " + std::to_string(3 + pageCount + i) + " 0 R";
      objects.push_back("<</Type/Page/Parent 2 0 R" + content + (i ? "" : "/Annots[" + links + "]") + ">>");
    }
    for (char const* const text : texts) objects.push_back(Stream("BT/F 1 Tf(" + std::string(text) + ")Tj ET"));
    return MakePdf(objects);
  };
  // Page 0 of the book is replaced by that of the corrected file. The first list has the pages
  // that the old links led to, the next those of the new links in their own file, and the last
  // where they must lead in the book. With advertisements, links to 1, 2, 3, 4 in the corrected
  // file go to 1, 3, 4, 6, since each takes the place of an old one.
  struct {
    char const* what;
    std::vector<int> old;
    int pageCount;                    // of the corrected file; the book has 10
    std::vector<int> corrected, now;  // -1: nowhere
    // Texts help where the numbers do not. "On yew 4" of the new file matches "On yew 6" on page
    // 6, as numbers may differ, and "On ivy 3" matches nothing and leads nowhere. "A new text"
    // stands between the chapters for page 6 and page 8, so it goes to page 7.
    Texts texts = {}, correctedTexts = {};
  } const cases[] = {
      {"nothing else has changed", {1, 2, 3, 4}, 10, {1, 2, 3, 4}, {1, 2, 3, 4}},
      {"advertisements have come", {1, 3, 4, 6}, 8, {1, 2, 3, 4}, {1, 3, 4, 6}},
      {"pages have gone", {1, 2, 2, 3}, 12, {1, 3, 3, 5}, {1, 2, 2, 3}},
      {"pages have come and gone", {2, 3, 5}, 9, {1, 3, 4}, {2, 3, 5}},
      {"a link was wrong", {1, 1, 3, 4}, 10, {1, 2, 3, 4}, {1, 2, 3, 4}},
      {"the last link was wrong", {1, 2, 3, 3}, 10, {1, 2, 3, 4}, {1, 2, 3, 4}},
      {"the same, and others have come behind", {1, 2, 3, 3}, 8, {1, 2, 3, 4}, {1, 2, 3, -1}},
      {"the only link was wrong", {3}, 10, {4}, {-1}},
      {"links have changed places", {2, 1}, 10, {1, 2}, {1, 2}},
      {"a chapter more", {1, 2, 4}, 10, {1, 2, 3, 4}, {1, 2, 3, 4}},
      {"a chapter more, with its page", {1, 4, 6, 8}, 11, {1, 4, 6, 7, 9}, {1, 4, -1, -1, 8}},
      {"a link more behind an advertisement", {2, 4, 7, 9}, 9, {1, 3, 5, 6, 8}, {2, 4, 6, 7, 9}},
      {"a link less, from the last to the first", {9, 7, 6, 4, 2}, 9, {8, 6, 3, 1}, {9, 7, 4, 2}},
      {"chapters have gone, come and changed places",
       {1, 2, 3, 4, 5, 6, 7, 8, 9},
       7,
       {1, 2, 3, 4, 5, 6},
       {1, 9, -1, 6, 7, 8},
       {"", "On ash 1", "On elm 2", "On fir 3", "On fig 4", "On oak 5", "On yew 6", "On bay 7", "On box 8", "On tea 9"},
       {"", "On ash 1", "On tea 2", "On ivy 3", "On yew 4", "A new text", "On box 6"}},
      {"a new chapter stands before the one that followed",
       {1, 2},
       4,
       {1, 2},
       {1, -1},
       {"", "On ash 1", "On elm 2", "", "", "", "", "", "", ""},
       {"", "On ash 1", "A new text", "On elm 2"}},
      {"a corrected report of samples is more like the next one",
       {1, 2},
       3,
       {1, 2},
       {1, 2},
       {"", "Lead 1 Iron 2 Zinc 3 Salt", "Gold 1 Iron 2 Zinc 8 Tin", "", "", "", "", "", "", ""},
       {"", "Lead 1 Iron 2 Zinc 8 Tin", "Gold 1 Iron 2 Zinc 8 Tin"}},
      {"a page of another book",
       {1, 2},
       3,
       {1, 2},
       {-1, -1},
       {"the ash and elm)Tj 0 1 Td(are old trees)Tj 0 1 Td(that gave us wood", "", "", "", "", "", "", "", "", ""},
       {"tin zinc or lead)Tj 0 1 Td(in this list is)Tj 0 1 Td(sold by weight", "", ""}},
      {"a list that looks like others with dots between names and numbers",
       {},
       3,
       {1},
       {-1},
       {"", "Ash . . . . . . . . 7 Elm . . . . . . . . 8", "", "", "", "", "", "", "", ""},
       {"", "Tin . . . . . . . . 3 Zinc . . . . . . . . 4", "Lead"}},
      {"a page of another book stands where the chapter was",
       {1, 2},
       3,
       {1, 2},
       {-1, 2},
       {"", "the ash and elm)Tj 0 1 Td(are old trees)Tj 0 1 Td(that gave us wood", "", "", "", "", "", "", "", ""},
       {"", "tin zinc or lead)Tj 0 1 Td(in this list is)Tj 0 1 Td(sold by weight", ""}},
      {"a page in another language",
       {1, 2},
       10,
       {1, 2},
       {1, 2},
       {"the ash and elm)Tj 0 1 Td(are old trees)Tj 0 1 Td(that gave us wood", "", "", "", "", "", "", "", "", ""},
       {"Esche und Ulme)Tj 0 1 Td(sind alte)Tj 0 1 Td(Quellen vom Holz)Tj 0 1 Td(das wir hier", "", "", "", "", "", "",
        "", "", ""}},
      {"the numbers of another month",
       {1, 2},
       3,
       {1, 2},
       {1, 2},
       {"Al 1 Ca 2 Fe 3)Tj 0 1 Td(Na 4 Mg 5 Pb 6)Tj 0 1 Td(Ag 7 Au 8 Cu 9)Tj 0 1 Td(Sn 1 Zn 2 Ni 3", "", "", "", "", "",
        "", "", "", ""},
       {"Al 4 Ca 5 Fe 6)Tj 0 1 Td(Na 7 Mg 8 Pb 9)Tj 0 1 Td(Ag 1 Au 2 Cu 3)Tj 0 1 Td(Sn 4 Zn 5 Ni 6", "", ""}},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    TestDocument const book(make(10, test.old, test.texts)),
        corrected(make(test.pageCount, test.corrected, test.correctedTexts));
    RARuziv::ReplacePages(book, 0, corrected, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
    for (size_t i = 0; i < test.now.size(); i++) {
      QorObj const page = At(Page(book, 0), "Annots/" + std::to_string(i) + "/Dest/0");
      // A link that cannot be matched has to lead nowhere. A guess would send readers to the wrong
      // chapter without any sign that something is amiss.
      if (test.now[i] < 0) {
        EXPECT_EQ(ObjectType::Null, Qor::TypeOf(page)) << i;
      } else {
        EXPECT_TRUE(Qor::AreEqual(Page(book, test.now[i]), page)) << i;
      }
    }
  }
}

// Somebody takes a page out, turns or stamps it, and puts it back: its links know nothing of the other pages any more.
TEST_F(PageCopies, SavedAloneComeBackWithTheLinksOfTheOldOnes) {
  auto const make = [](std::string const& kids, std::string const& link, std::string const& text) {
    return MakePdf({"<</Type/Catalog/Pages 2 0 R>>",
                    "<</Type/Pages/Kids[" + kids + "]/Count " + (kids.size() > 5 ? "2" : "1") +
                        "/MediaBox[0 0 9 9]/Resources<</Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>>>>>",
                    "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Annots[<</Subtype/Link/Rect[1 1 2 2]>> " + link + "]>>",
                    "<</Type/Page/Parent 2 0 R>>", Stream("BT/F 1 Tf(" + text + ")Tj ET")});
  };
  // The link of the page that comes back has no destination left. It may take that of the old link
  // only if it is a link in nearly the same place, 5.004 against 5, on a page with nearly the same
  // text. A line or number added to the text is allowed. A changed word, another place or another
  // kind of annotation is not.
  struct {
    char const *link, *text;
    bool isKept;
  } const cases[] = {
      {"<</Subtype/Link/Rect[3 1 5.004 2]>>", "see the next page", true},
      {"<</Subtype/Link/Rect[3 1 5.004 2]>>", "see the next page)Tj 0 1 Td(received in May", true},
      {"<</Subtype/Link/Rect[3 1 5.004 2]>>", "see the 1 next page", true},
      {"<</Subtype/Link/Rect[3 1 5.004 2]>>", "see the last page", false},
      {"<</Subtype/Link/Rect[3 3 5.004 4]>>", "see the next page", false},
      {"<</Subtype/Square/Rect[3 1 5.004 2]>>", "see the next page", false},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(std::string(test.link) + test.text);
    TestDocument const book(
        make("3 0 R 4 0 R", "<</Subtype/Link/Rect[3 1 5 2]/A<</S/GoTo/D[4 0 R/Fit]>>>>", "see the next page")),
        alone(make("3 0 R", test.link, test.text));
    RARuziv::ReplacePages(book, 0, alone, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
    // The first link had no destination in the book before. It must not get that of its neighbour,
    // though both are links on the same page.
    EXPECT_FALSE(Qor::HasKey(At(Page(book, 0), "Annots/0"), "Dest")) << "which led nowhere before";
    EXPECT_EQ(test.isKept, Qor::AreEqual(Page(book, 1), At(Page(book, 0), "Annots/1/Dest/0")));
  }
}

// A program brings the contents page of the newer edition that it finds in the same place.
TEST_F(PageCopies, OfANewerEditionLeadToWhatHasStayed) {
  Folder const folder;
  TestDocument const binder(empty);
  for (char const* const last : {"(the old end)", "(the new end)"}) {
    WriteFile(folder / "book.pdf",
              MakePdf({"<</Type/Catalog/Pages 2 0 R>>",
                       "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]/Resources<</Font<</F<</Subtype"
                       "/Type1/BaseFont/Helvetica>>>>>>>>",
                       "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/Dest[4 0 R/Fit]>> "
                       "<</Subtype/Link/Dest[5 0 R/Fit]>>]>>",
                       "<</Type/Page/Parent 2 0 R/Contents 6 0 R>>", "<</Type/Page/Parent 2 0 R/Contents 7 0 R>>",
                       Stream("BT/F 1 Tf(as it was)Tj ET"), Stream("BT/F 1 Tf" + std::string(last) + "Tj ET")}));
    TestDocument const book(OpenOnDisk(folder / "book.pdf"));
    // In the first round the binder is empty and takes all three pages. In the second it has
    // three, and takes only the contents page of the new file under the same name.
    Insert(binder, PagePosition::Last, book, 0, RARuziv::CountPages(binder) ? 1 : 3);
  }
  EXPECT_TRUE(Qor::AreEqual(Page(binder, 1), At(Page(binder, 3), "Annots/0/Dest/0")));
  // The last chapter has another text in the newer edition. Its old version in the binder is
  // therefore not what the new link means, while the chapter "as it was" still is.
  EXPECT_FALSE(Qor::HasKey(At(Page(binder, 3), "Annots/1"), "Dest")) << "another text";
}

// Programs that read forms go by them.
TEST_F(PageCopies, FieldsOfReplacedPagesKeepTheirNames) {
  // The form has two levels: "form" above, with the field "name" shown on both pages, and one
  // further field on each page. A replaced page must find its way back into both levels.
  auto const form = [](std::string const& value) {
    return MakePdf(
        {"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>",
         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
         "<</Type/Page/Parent 2 0 R/Annots[7 0 R 8 0 R]>>", "<</Type/Page/Parent 2 0 R/Annots[9 0 R 10 0 R]>>",
         "<</T(form)/Kids[6 0 R 8 0 R 10 0 R]>>", "<</FT/Tx/T(name)/Parent 5 0 R/Kids[7 0 R 9 0 R]/V(" + value + ")>>",
         "<</Subtype/Widget/Parent 6 0 R>>", "<</Subtype/Widget/Parent 5 0 R/FT/Tx/T(first)/V(" + value + ")>>",
         "<</Subtype/Widget/Parent 6 0 R>>", "<</Subtype/Widget/Parent 5 0 R/FT/Tx/T(second)/V(" + value + ")>>"});
  };
  std::string const other = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                     "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"});
  enum class Old { Replaced, Deleted, ReplacedByOther };
  // The pairs say which page is replaced and which page of the source comes there. The forms may
  // join only if the values agree and the fields that come are not shown in the target any more.
  // With {1, 0}, the first page comes a second time while the old one is still there, so its form
  // becomes form_2.
  struct {
    char const* value;  // of the form that has the new pages
    std::vector<std::pair<int32_t, int32_t>> pages;
    char const *first, *second;  // the names of the forms there
    Old old = Old::Replaced;     // pages
  } const cases[] = {
      {"", {{1, 1}}, "(form)", "(form)"},
      {"", {{0, 0}, {1, 1}}, "(form)", "(form)"},
      {"", {{1, 0}}, "(form)", "(form_2)"},  // the first page goes on with that name
      {"Ada", {{1, 1}}, "(form)", "(form_2)"},
      {"", {{1, 1}}, "(form)", "(form)", Old::Deleted},
      {"", {{1, 1}}, "(form)", "(form)", Old::ReplacedByOther},
      {"", {{0, 0}, {1, 1}}, "(form)", "(form)", Old::Deleted},
      {"", {{1, 0}}, "(form)", "(form_2)", Old::Deleted},
  };
  for (auto const& test : cases) {
    TestDocument const target(form("")), source(form(test.value));
    TestDocument const blank(other);
    for (auto const& [to, from] : test.pages) {
      // Deleting a page and inserting the new one in its place must give the same names as
      // replacing it. For page 0 this means inserting behind -1, at the front.
      if (test.old == Old::Deleted) {
        RARuziv::DeletePages(target, to, to, nullptr, nullptr);
        Insert(target, to - 1, source, from, 1);
        continue;
      }
      if (test.old == Old::ReplacedByOther) {
        RARuziv::ReplacePages(target, to, blank, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
      }
      RARuziv::ReplacePages(target, to, source, from, 1, 1, nullptr, nullptr, nullptr, nullptr);
    }
    for (int32_t const page : {0, 1}) {
      char const* const name = page ? test.second : test.first;
      EXPECT_EQ(name, TextAt(Page(target, page), "Annots/0/Parent/Parent/T"));
      EXPECT_EQ(name, TextAt(Page(target, page), "Annots/1/Parent/T"));
    }
    bool const isOne = test.first == std::string(test.second);
    EXPECT_EQ(isOne ? 1 : 2, Qor::CountItems(At(Form(target), "Fields")));
    // In one form, "form" has three kids: the shared field and one for each page, and the shared
    // field has two widgets. With two forms, the first has only what its own page shows: two kids,
    // and one widget in "name".
    EXPECT_EQ(isOne ? 3 : 2, Qor::CountItems(At(Form(target), "Fields/0/Kids")));
    EXPECT_EQ(isOne ? 2 : 1, Qor::CountItems(At(Form(target), "Fields/0/Kids/0/Kids")));
  }
}

TEST_F(PageCopies, FieldsOfPagesSavedOneByOneJoinTheirFormAgain) {
  auto const page = [](std::string const& field) {
    return MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[5 0 R]>>", "<</T(form)/Kids[5 0 R]>>",
                    "<</Subtype/Widget/Parent 4 0 R/FT/Tx/T(" + field + ")>>"});
  };
  TestDocument const target(empty);
  // Each file has one field of a form that was split up. "b" is new to "form" and joins it. The
  // second "a" is there already, so it belongs to another copy, form_2. The field "c" would fit
  // into either, and gets a form of its own rather than a guess.
  std::pair<char const*, char const*> const pages[] = {
      {"a", "(form)"}, {"b", "(form)"}, {"a", "(form_2)"}, {"c", "(form_3)"}};  // whose it is, nobody knows
  for (auto const& [field, name] : pages) {
    TestDocument const source(page(field));
    Insert(target, PagePosition::Last, source, 0, 1);
    EXPECT_EQ(name, TextAt(Page(target, RARuziv::CountPages(target) - 1), "Annots/0/Parent/T")) << field;
  }
  EXPECT_EQ(2, Qor::CountItems(At(Form(target), "Fields/0/Kids")));
}

// They would be among the pages.
TEST_F(PageCopies, FieldsJoinNoListOfPages) {
  std::string const form = MakePdf({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>",
                                    "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
                                    "<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>", "<</Type/Page/Parent 2 0 R>>",
                                    "<</Subtype/Widget/Parent 2 0 R/FT/Tx/T(name)>>"});
  TestDocument const target(form), source(form);
  // The widget names the page list as its parent. Joining it to the fields of this parent would
  // put a widget among the pages, so the page list must still have two kids, and the field goes
  // straight into the form.
  RARuziv::ReplacePages(target, 0, source, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(2, Qor::CountItems(At(Catalog(target), "Pages/Kids")));
  EXPECT_EQ("(name)", TextAt(Form(target), "Fields/0/T"));
}

// Three pages have the same resources, which hold what each of them shows. So have some of the forms there.
TEST_F(PageCopies, TakeNothingOfOtherPagesAlong) {
  std::string const entries = "/Subtype/Form/BBox[0 0 9 9]/What", withResources = "/Resources 7 0 R";
  // The resources in object 7 list the forms of all pages, and are used again by some of these
  // forms, so they form a ring. Page 0 needs "Outer", which draws "Inner"; this has no resources
  // of its own and takes "Guest" from the page. The stamp needs "Look" and the button picture
  // needs "Icon". The form "Other" with the secret is drawn only on the other pages.
  std::string const pages = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[14 0 R 15 0 R]/D<<>>>>/AcroForm<</Fields[]/DR 7 0 R>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]/Resources 7 0 R>>",
      "<</Type/Page/Parent 2 0 R/Contents 16 0 R/Annots[<</Subtype/Stamp/AP<</N 6 0 R>>/MK<</I 18 0 R>>>>]>>",
      "<</Type/Page/Parent 2 0 R/Contents 17 0 R>>",
      "<</Type/Page/Parent 2 0 R/Contents 17 0 R/Resources 7 0 R>>",
      Stream("/Look Do", entries + "(stamp)" + withResources),
      "<</ColorSpace<</DefaultRGB 8 0 R/Other[/Pattern]>>/Properties<</Mine 14 0 R/Other 15 0 R>>"
      "/XObject<</Icon 19 0 R/Outer 9 0 R/Inner 10 0 R/Guest 11 0 R/Look 12 0 R/Other 13 0 R>>>>",
      "[/CalRGB<</WhitePoint[1 1 1]>>]",
      Stream("/Inner Do", entries + "(outer)" + withResources),
      Stream("/Guest Do", entries + "(inner)"),
      Stream("0 0 1 1 re f", entries + "(guest)"),
      Stream("0 0 2 2 re f", entries + "(look)"),
      Stream("0 0 3 3 re f", entries + "(secret)" + withResources),
      "<</Type/OCG/Name(mine)>>",
      "<</Type/OCG/Name(other)>>",
      Stream("/OC /Mine BDC /Outer Do EMC"),
      Stream("/OC /Other BDC /Other Do EMC"),
      Stream("/Icon Do", entries + "(button)" + withResources),
      Stream("0 0 4 4 re f", entries + "(icon)"),
  });
  // Saves the document and reads it again, so that only what is really written counts. The list
  // names what page 0 shows in one way or another and must be there. The secret has to be gone
  // entirely, though the same resources named it.
  auto const expectAlone = [&](CoreDoc doc) {
    Folder const folder;
    Save(doc, Target(SaveFlags::Full | SaveFlags::Copy, folder / "saved.pdf"));
    TestDocument const saved(OpenOnDisk(folder / "saved.pdf"));
    std::string const all = GraphOf(Document::Of(saved.doc).Store());
    for (char const* const what :
         {"(stamp)", "(outer)", "(inner)", "(guest)", "(look)", "(icon)", "(mine)", "/CalRGB"}) {
      EXPECT_NE(std::string::npos, all.find(what)) << what;
    }
    EXPECT_EQ(std::string::npos, all.find("(secret)"));
  };
  TestDocument const source(pages), inserted(empty), replaced(pages);
  Insert(inserted, -1, source, 0, 1);
  expectAlone(inserted);
  EXPECT_EQ(1, Qor::CountItems(At(Catalog(inserted), "OCProperties/OCGs")));
  QorObj const resources = At(Page(inserted, 0), "Resources");
  // The resources were reduced, but the ring in them must stay: the form uses the same object as
  // its page. A copy for each use would grow without end.
  EXPECT_TRUE(Qor::AreEqual(resources, At(resources, "XObject/Outer/Resources")));

  // The next one brings its own.
  Insert(inserted, 0, source, 1, 1);
  EXPECT_EQ("(secret)", TextAt(Page(inserted, 1), "Resources/XObject/Other/What"));
  EXPECT_EQ(2, Qor::CountItems(At(Catalog(inserted), "OCProperties/OCGs")));

  for (int32_t const page : {1, 2}) {
    // In the first document the other pages are replaced, and below they are deleted. Neither may
    // leave behind, in the shared resources, what only they have shown.
    RARuziv::ReplacePages(replaced, page, TestDocument(form), 2, 1, 1, nullptr, nullptr, nullptr, nullptr);
  }
  expectAlone(replaced);
  RARuziv::DeletePages(source, 1, 2, nullptr, nullptr);
  TestDocument const part(empty);
  Insert(part, -1, source, 0, 1);
  for (CoreDoc const doc : {source.doc, part.doc}) {
    expectAlone(doc);
    EXPECT_EQ("(mine)", TextAt(Catalog(doc), "OCProperties/OCGs/0/Name"));
    EXPECT_EQ(1, Qor::CountItems(At(Catalog(doc), "OCProperties/OCGs")));
  }
}

TEST_F(PageCopies, BookmarksOfSomePagesStandInTheirOrder) {
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/Outlines 6 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</First 7 0 R/Last 10 0 R/Count 4>>",
      "<</Title(a)/Parent 6 0 R/Next 8 0 R/Dest[3 0 R/Fit]>>",
      "<</Title(b)/Parent 6 0 R/Prev 7 0 R/Next 9 0 R/Dest[3 0 R/Fit]>>",
      "<</Title(c)/Parent 6 0 R/Prev 8 0 R/Next 10 0 R/Dest[4 0 R/Fit]>>",
      "<</Title(d)/Parent 6 0 R/Prev 9 0 R/Dest[5 0 R/Fit]>>",
  }));
  struct {
    int32_t after;  // where the first page goes once the second one is there
    char const* titles;
  } const cases[] = {{PagePosition::BeforeFirst, "(a)(b)(c)"}, {PagePosition::Last, "(c)(a)(b)"}};
  // The second page with c is there first, then the first page with a and b comes before or behind
  // it. The bookmarks follow the order of the pages in the target, not that of the source or of
  // their arrival.
  for (auto const& [after, titles] : cases) {
    TestDocument const target(empty);
    Insert(target, PagePosition::Last, source, 1, 1, InsertFlags::WithBookmarks);
    Insert(target, after, source, 0, 1, InsertFlags::WithBookmarks);
    EXPECT_EQ(titles, TitlesIn(target));

    // One that goes and comes again has the same bookmarks.
    RARuziv::DeletePages(target, 0, 0, nullptr, nullptr);
    // The page deleted is that at the front. This is page 0 of the source if it went before the
    // other, and page 1 if it went behind, and the comparison gives just this number. Its
    // bookmarks must come back to the old place and lead to the new page.
    Insert(target, PagePosition::BeforeFirst, source, after == PagePosition::Last, 1, InsertFlags::WithBookmarks);
    EXPECT_EQ(titles, TitlesIn(target));
    EXPECT_TRUE(Qor::AreEqual(Page(target, 0), At(Catalog(target), "Outlines/First/Dest/0")));
  }
}

// Where headings lead nowhere, or to pages that are still to come.
TEST_F(PageCopies, HeadingsStandInTheirOrder) {
  // The headings a, b and c each have one bookmark below. Where a heading has no page, it has to
  // stand where the bookmark below it leads. In the third case the pages end up as 2, 1, 0, so the
  // titles are read as c, b, a.
  struct {
    char const *first, *second, *third;   // where these lead
    char const* below[3];                 // and one below each
    std::vector<std::pair<int, int>> in;  // pages, and after which they go
    char const* titles;
  } const cases[] = {
      {"0", "1", "2", {"1", "2", "0"}, {{0, -2}, {1, -2}, {2, -2}}, "(a)(b)(c)"},
      {nullptr, nullptr, nullptr, {"0", "1", "2"}, {{2, -2}, {1, -1}, {0, -1}}, "(a)(b)(c)"},
      {nullptr, nullptr, nullptr, {"0", "1", "2"}, {{2, -2}, {1, -2}, {0, -2}}, "(c)(b)(a)"},
      {nullptr, "1", nullptr, {"0", "1", "2"}, {{1, -2}, {2, -2}, {0, -1}}, "(a)(b)(c)"},
  };
  for (auto const& [first, second, third, below, in, titles] : cases) {
    auto const item = [](char const* entries, char const* page) {
      // The page is given as one digit, counted from 0, and page 0 is object 3. So "1" gives
      // "/Dest[4 0 R/Fit]". Without a page, the heading gets no destination.
      return "<<" + std::string(entries) + (page ? "/Dest[" + std::to_string(3 + *page - '0') + " 0 R/Fit]" : "") +
             ">>";
    };
    TestDocument const source(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/Outlines 6 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</First 7 0 R/Last 9 0 R/Count 6>>",
        item("/Title(a)/Parent 6 0 R/Next 8 0 R/First 10 0 R/Last 10 0 R/Count 1", first),
        item("/Title(b)/Parent 6 0 R/Prev 7 0 R/Next 9 0 R/First 11 0 R/Last 11 0 R/Count 1", second),
        item("/Title(c)/Parent 6 0 R/Prev 8 0 R/First 12 0 R/Last 12 0 R/Count 1", third),
        item("/Title(x)/Parent 7 0 R", below[0]),
        item("/Title(y)/Parent 8 0 R", below[1]),
        item("/Title(z)/Parent 9 0 R", below[2]),
    }));
    TestDocument const target(empty);
    for (auto const& [page, after] : in) Insert(target, after, source, page, 1, InsertFlags::WithBookmarks);
    EXPECT_EQ(titles, TitlesIn(target));
  }
}

TEST_F(PageCopies, ManyBookmarksOfOnePageStayInTheirOrder) {
  constexpr int kMany = 200;
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R/Outlines 5 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
      "<</First 6 0 R/Last " + std::to_string(5 + kMany) + " 0 R/Count " + std::to_string(kMany) + ">>",
  };
  std::string wanted;
  // Bookmark i is object 6 + i, so the next one is 7 + i and the one before 5 + i. The ends have
  // no such entry. All but the last lead to the first page.
  for (int i = 0; i < kMany; i++) {
    std::string const next = i + 1 < kMany ? "/Next " + std::to_string(7 + i) + " 0 R" : "";
    std::string const previous = i ? "/Prev " + std::to_string(5 + i) + " 0 R" : "";
    std::string const title = "(" + std::to_string(i) + ")";
    objects.push_back("<</Title" + title + "/Parent 5 0 R" + next + previous + "/Dest[" + (i < kMany - 1 ? "3" : "4") +
                      " 0 R/Fit]>>");
    wanted += title;
  }
  TestDocument const source(MakePdf(objects)), target(empty);
  // The second page comes first and brings only the last bookmark. The other 199 then all have to
  // go before it, in their order, although they lead to the same page and cannot be told apart by
  // it.
  for (int32_t const page : {1, 0}) {
    Insert(target, PagePosition::BeforeFirst, source, page, 1, InsertFlags::WithBookmarks);
  }
  EXPECT_EQ(wanted, TitlesIn(target));
}

// All pages share their resources, and the lists in them are objects of their own.
TEST_F(PageCopies, ComeOneByOneWithAllThatTheyShow) {
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Contents 8 0 R/Resources 6 0 R>>",
      "<</Type/Page/Parent 2 0 R/Contents 9 0 R/Resources 6 0 R>>",
      "<</Type/Page/Parent 2 0 R/Contents 10 0 R/Resources 6 0 R>>",
      "<</XObject 7 0 R>>",
      "<</A 11 0 R/B 12 0 R>>",
      Stream("/A Do"),
      Stream("/B Do"),
      Stream("/A Do /B Do"),
      Stream("0 0 1 1 re f", "/Subtype/Form/BBox[0 0 9 9]/What(a)"),
      Stream("0 0 2 2 re f", "/Subtype/Form/BBox[0 0 9 9]/What(b)"),
  }));
  // Each page takes along only the forms it draws, from one list that all of them share. Reducing
  // this list for one page may not take anything from those that come later, so the pages come in
  // several orders, and each is checked as soon as it arrives.
  for (std::vector<int32_t> const& order : {std::vector<int32_t>{0, 1, 2}, {2, 1, 0}, {1, 2, 0}}) {
    TestDocument const target(empty);
    for (int32_t const page : order) {
      Insert(target, PagePosition::Last, source, page, 1);
      QorObj const forms = At(Page(target, RARuziv::CountPages(target) - 1), "Resources/XObject");
      EXPECT_EQ(page != 1 ? "(a)" : "null", TextAt(forms, "A/What"));
      EXPECT_EQ(page != 0 ? "(b)" : "null", TextAt(forms, "B/What"));
    }
  }
}

TEST_F(PageCopies, HiddenLayersStayHidden) {
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[4 0 R 5 0 R 6 0 R]/D<</OFF[5 0 R 6 0 R]"
      "/Order[[(Plan)4 0 R]]/AS[<</Event/Print/Category[/Print]/OCGs[5 0 R 6 0 R]>><</Event/View/OCGs[6 0 R]>>]>>>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</Properties<</A 4 0 R/B 5 0 R>>>>>>",
      "<</Type/OCG/Name(shown)>>",
      "<</Type/OCG/Name(hidden)>>",
      "<</Type/OCG/Name(unused)>>",
  }));
  TestDocument const target(empty);
  Insert(target, -1, source, 0, 1);
  // The same page comes twice, but its two layers may be listed only once. The third layer is used
  // by no page that comes, and stays behind.
  Insert(target, -1, source, 0, 1);
  QorObj const properties = At(Catalog(target), "OCProperties");
  EXPECT_EQ(2, Qor::CountItems(At(properties, "OCGs")));
  ASSERT_EQ(1, Qor::CountItems(At(properties, "D/OFF")));
  EXPECT_EQ("(hidden)", TextAt(properties, "D/OFF/0/Name"));
  // The layer that is switched off has to be the object that the page uses. An equal copy in the
  // list would leave the layer on the page visible.
  EXPECT_TRUE(Qor::AreEqual(At(Page(target, 0), "Resources/Properties/B"), At(properties, "D/OFF/0")));
  EXPECT_EQ(1, Qor::CountItems(At(properties, "D/Order")));  // where people do not see it either
  // But for print, as before.
  ASSERT_EQ(1, Qor::CountItems(At(properties, "D/AS")));
  EXPECT_EQ("[/Print]", TextAt(properties, "D/AS/0/Category"));
  // The first rule named the hidden layer and the unused one, and keeps just the hidden one. The
  // second named only the unused one and goes entirely.
  EXPECT_EQ(1, Qor::CountItems(At(properties, "D/AS/0/OCGs")));
  EXPECT_EQ("(hidden)", TextAt(properties, "D/AS/0/OCGs/0/Name"));
}

// Whether the state of a layer counts depends on what the document is for.
TEST_F(PageCopies, LayersForDesignersAreShownAsBefore) {
  // The first two entries are the layer settings of each document. In the third case the layer is
  // listed as off but is shown, since its purpose is Design and not that of the settings. The
  // target may count it or switch off all layers by default, so the copy must write the state that
  // was seen, not the settings.
  struct {
    char const *source, *target;
    bool isShown;
  } const cases[] = {
      {"/Intent/All/OFF[4 0 R]", "", false},
      {"/Intent[/Design]/BaseState/OFF", "/Intent/View", false},
      {"/OFF[4 0 R]", "/Intent/Design", true},
      {"/BaseState/OFF", "/Intent/All/BaseState/OFF", true},
  };
  for (auto const& [sourceDefaults, targetDefaults, isShown] : cases) {
    SCOPED_TRACE(sourceDefaults);
    TestDocument const source(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[4 0 R]/D<<" + std::string(sourceDefaults) + ">>>>>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</Properties<</A 4 0 R>>>>>>",
        "<</Type/OCG/Name(plan)/Intent/Design>>",
    }));
    TestDocument const target(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[]/D<<" + std::string(targetDefaults) + ">>>>>>",
        "<</Type/Pages/Kids[]/Count 0>>",
    }));
    // Makes sure that the source shows the layer as the table says. Without this, a mistake in the
    // table could pass as a right copy.
    ASSERT_EQ(isShown, IsShown(At(Page(source, 0), "Resources/Properties/A"), {}));
    Insert(target, -1, source, 0, 1);
    EXPECT_EQ(isShown, IsShown(At(Page(target, 0), "Resources/Properties/A"), {}));
  }
}

// Some are relative to an address that only their own document knows.
TEST_F(PageCopies, LinksLeadToTheSameAddresses) {
  struct {
    char const *base, *link, *address;
  } const cases[] = {
      {"http://a/b/c?d#e", "f.html", "http://a/b/f.html"},
      {"http://a/b/c", "./../f/./g?h=/../i#j", "http://a/f/g?h=/../i#j"},
      {"http://a/b/c/", "..", "http://a/b/"},
      {"http://a", "f", "http://a/f"},
      {"http://a/b/c?d#e", "/f", "http://a/f"},
      {"http://a/b/c?d#e", "//f/g", "http://f/g"},
      {"http://a/b/c?d#e", "?f", "http://a/b/c?f"},
      {"http://a/b/c?d#e", "#f", "http://a/b/c?d#f"},
      {"http://a/b/c", "mailto:f@g", "mailto:f@g"},
      {"b/c", "f.html", "f.html"},
      {"", "f.html", "f.html"},
  };
  for (auto const& [base, link, address] : cases) {
    TestDocument const source(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/URI<</Base(" + std::string(base) + ")>>>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[<</Type/Annot/Subtype/Link/Rect[0 0 9 9]"
        "/A<</S/URI/URI(" +
            std::string(link) + ")>>>>]>>",
    }));
    TestDocument const target(empty);
    Insert(target, -1, source, 0, 1);
    EXPECT_EQ("(" + std::string(address) + ")", TextAt(Page(target, 0), "Annots/0/A/URI")) << base << ' ' << link;
  }
}

// The names of layers, nested as they are.
std::string NamesIn(QorObj list) {
  // A layer prints as its name, a label or a missing list as its own text, and a list in square
  // brackets around its items. A heading with one layer below looks like "[(more)(d)]".
  if (Qor::TypeOf(list) == ObjectType::Dictionary) return TextOf(Qor::GetByKey(list, "Name"));
  if (Qor::TypeOf(list) != ObjectType::Array) return TextOf(list);
  std::string names = "[";
  for (int32_t i = 0; i < Qor::CountItems(list); i++) names += NamesIn(Qor::GetItem(list, i));
  return names + "]";
}

TEST_F(PageCopies, LayersAreListedAsBefore) {
  auto const page = [](std::string const& layers) {
    return "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</Properties<<" + layers + ">>>>>>";
  };
  TestDocument const source(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R]/D<</Locked[7 0 R]"
      "/Order[(all)6 0 R[7 0 R 8 0 R][(more)9 0 R]]/RBGroups[[7 0 R 8 0 R 9 0 R][6 0 R 7 0 R]]>>>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3>>",
      page("/A 6 0 R/B 8 0 R/C 10 0 R"),
      page("/A 7 0 R"),
      page("/A 9 0 R"),
      "<</Type/OCG/Name(a)>>",
      "<</Type/OCG/Name(b)>>",
      "<</Type/OCG/Name(c)>>",
      "<</Type/OCG/Name(d)>>",
      "<</Type/OCG/Name(not listed)>>",
  }));
  // The lists follow the order in which layers arrive, and keep their nesting. Page 0 brings a and
  // c: each of the two groups of choices would have a single member, so none is written. With page
  // 1 comes b, and the groups are [(b)(c)] and [(a)(b)]. The layer that the source does not list
  // must not appear here, though the page uses it.
  struct {
    std::vector<int32_t> pages;
    char const *order, *choices;
  } const cases[] = {
      {{0}, "[(a)[(c)]]", "null"},
      {{0, 1}, "[(a)[(c)(b)]]", "[[(b)(c)][(a)(b)]]"},
      {{0, 2, 1}, "[(a)[(c)(b)][(more)(d)]]", "[[(c)(d)(b)][(a)(b)]]"},
      {{1, 2}, "[[(b)][(more)(d)]]", "[[(b)(d)]]"},
      {{2, 0}, "[[(more)(d)](a)[(c)]]", "[[(c)(d)]]"},
  };
  for (auto const& [pages, order, choices] : cases) {
    SCOPED_TRACE(order);
    TestDocument const target(empty);
    for (int32_t const page : pages) Insert(target, -1, source, page, 1);
    QorObj const defaults = At(Catalog(target), "OCProperties/D");
    EXPECT_EQ(order, NamesIn(At(defaults, "Order")));
    EXPECT_EQ(choices, NamesIn(At(defaults, "RBGroups")));
    // Only the layer b is locked, and it comes with page 1. Without it there may be no list, not
    // even an empty one.
    bool const hasLocked = std::count(pages.begin(), pages.end(), 1);
    EXPECT_EQ(hasLocked ? "[(b)]" : "null", NamesIn(At(defaults, "Locked")));
  }
}

// Where the first page to go to stays behind, the actions after it still follow each other.
TEST_F(PageCopies, LinksKeepWhatElseTheyDo) {
  // The dictionary is left open here. Each case goes on with what follows the jump to the missing
  // page, and then closes it.
  std::string const gone = "<</S/GoTo/D[4 0 R/Fit]";
  struct {
    std::string action;
    char const* expected;
  } const cases[] = {
      {gone + "/Next[<</S/A>>" + gone + ">>]>>", "<</S/A>>"},
      {gone + "/Next[<</S/A/Next<</S/B>>>><</S/C>>]>>", "<</S/A/Next[<</S/B>><</S/C>>]>>"},
      {"<</S/A/Next[" + gone + "/Next[<</S/B>><</S/C>>]>><</S/D>>]>>",
       "<</S/A/Next[<</S/B/Next[<</S/C>>]>><</S/D>>]>>"},
      {gone + "/Next[" + gone + ">>]>>", "null"},
  };
  for (auto const& [action, expected] : cases) {
    TestDocument const source(MakePdf({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R/Annots[<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/A" + action + ">>]>>",
        "<</Type/Page/Parent 2 0 R>>",
    }));
    TestDocument const target(empty);
    Insert(target, -1, source, 0, 1);
    EXPECT_EQ(expected, TextAt(Page(target, 0), "Annots/0/A")) << action;
  }
}

// Viewers and callers need not know of names that nobody has.
TEST_F(PageCopies, LinksToDeletedPagesLeadNowhere) {
  // The link and the bookmark both lead to the page that goes, by a name in one list, by a name in
  // the other, or at the end of a chain of actions.
  for (char const* const link :
       {"/Dest(gone)", "/A<</S/GoTo/D/old>>", "/A<</S/URI/URI(x)/Next[<</S/GoTo/D(gone)>>]>>"}) {
    SCOPED_TRACE(link);
    TestDocument const document(MakePdf({
        "<</Type/Catalog/Pages 2 0 R/Outlines 5 0 R/Dests<</old[4 0 R/Fit]>>/Names<</Dests<</Names[(gone)[4 0 R/Fit]"
        "(here)[3 0 R/Fit]]>>/IDS<</Names[(web)<</O[8 0 R]>>]>>>>>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
        "<</Type/Page/Parent 2 0 R/Annots[7 0 R]>>",
        "<</Type/Page/Parent 2 0 R>>",
        "<</First 6 0 R/Last 6 0 R/Count 1>>",
        "<</Title(a)/Parent 5 0 R" + std::string(link) + ">>",
        "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]" + std::string(link) + ">>",
        "<</Subtype/Image/Length 4>> stream\nface\nendstream",
    }));
    RARuziv::DeletePages(document, 1, 1, nullptr, nullptr);
    Folder const folder;
    Save(document, Target(SaveFlags::Full | SaveFlags::Copy, folder / "saved.pdf"));
    // The name of the deleted page leaves the list and that of the other stays. Readers would
    // otherwise find a name that leads to nothing.
    EXPECT_EQ("[(here)[3 0 R/Fit]]", TextAt(Catalog(document), "Names/Dests/Names"));
    std::string const saved = ReadFile(folder / "saved.pdf");
    EXPECT_EQ(std::string::npos, saved.find("face")) << "a picture of the page";
    // One hit is the bookmark, the other the annotation. Both names were replaced by a place with
    // null for the page, so nobody has to look up a name that is gone.
    size_t const first = saved.find("[null/Fit]");
    EXPECT_NE(std::string::npos, first) << saved;
    EXPECT_NE(std::string::npos, saved.find("[null/Fit]", first + 1)) << saved;
  }
}

// Some programs write them so, which other programs only do for other files.
TEST_F(PageCopies, LinksToNumbersOfPagesLeadToTheSamePagesWhenThoseMove) {
  FixedRect const box = {};
  // Each of these changes shifts the numbers of pages: a new page in front, a move to the end, a
  // deletion, and a copy in the middle. A destination that gives a number would then mean another
  // page.
  std::function<void(CoreDoc)> const changes[] = {
      [&](CoreDoc document) { RARuziv::CreatePage(document, PagePosition::BeforeFirst, &box); },
      [](CoreDoc document) { RARuziv::MovePage(document, PagePosition::Last, 0); },
      [](CoreDoc document) { RARuziv::DeletePages(document, 0, 0, nullptr, nullptr); },
      [](CoreDoc document) { Insert(document, 0, document, 1, 1); },
  };
  for (auto const& change : changes) {
    SCOPED_TRACE(&change - changes);
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/OpenAction[2/Fit]/Dests<</old[1/Fit]>>/Names<</Dests<</Names[(new)"
                 "<</D[2/Fit]>>]>>>>/Outlines<</First 6 0 R/Last 6 0 R>>>>",
                 "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]>>", "<</Type/Page/Parent 2 0 R>>",
                 "<</Type/Page/Parent 2 0 R/Annots[7 0 R]>>", "<</Type/Page/Parent 2 0 R>>",
                 "<</Title(a)/A<</S/URI/URI(x)/Next<</S/GoTo/D[1/Fit]>>>>>>",
                 "<</Subtype/Link/Rect[0 0 9 9]/Dest[2/Fit]/A<</S/GoToR/F(x)/D[2/Fit]>>>>"}));
    change(document);
    // Page 2 is object 5 and page 1 is object 4 before the change. Each number has to be turned
    // into the object, wherever it stands: the action on opening, both lists of names, a bookmark
    // and a link.
    EXPECT_EQ("[5 0 R/Fit]", TextAt(Catalog(document), "OpenAction"));
    EXPECT_EQ("[4 0 R/Fit]", TextAt(Catalog(document), "Dests/old"));
    EXPECT_EQ("[5 0 R/Fit]", TextAt(Catalog(document), "Names/Dests/Names/1/D"));
    EXPECT_EQ("[4 0 R/Fit]", TextAt(document.Object(6), "A/Next/D"));
    EXPECT_EQ("[5 0 R/Fit]", TextAt(document.Object(7), "Dest"));
    EXPECT_EQ("[2/Fit]", TextAt(document.Object(7), "A/D"));  // a page of another file
  }
}

TEST_F(PageCopies, ArticlesGoOnWithoutDeletedPages) {
  // The three parts of the article form a ring through N and V, and the thread names the first of
  // them. The fourth page has none, so the document still has a page when all parts are gone.
  std::string const part = "<</Type/Bead/R[0 0 9 9]";
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/Threads[6 0 R]>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R 10 0 R]/Count 4/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/B[7 0 R]>>",
      "<</Type/Page/Parent 2 0 R/B[8 0 R]>>",
      "<</Type/Page/Parent 2 0 R/B[9 0 R]>>",
      "<</Type/Thread/F 7 0 R>>",
      part + "/T 6 0 R/P 3 0 R/V 9 0 R/N 8 0 R>>",
      part + "/P 4 0 R/V 7 0 R/N 9 0 R>>",
      part + "/P 5 0 R/V 8 0 R/N 7 0 R>>",
      "<</Type/Page/Parent 2 0 R>>",
  }));
  // The first page is deleted three times. The thread has to move on to the next part each time,
  // from object 7 to 8 and 9, and end when no part is left.
  for (char const* const article : {"<</Type/Thread/F 8 0 R>>", "<</Type/Thread/F 9 0 R>>", "null"}) {
    RARuziv::DeletePages(document, 0, 0, nullptr, nullptr);
    EXPECT_EQ(article, TextAt(Catalog(document), "Threads/0"));
  }
}

TEST_F(PageCopies, DeletedPagesTakeTheirFieldsAlong) {
  TestDocument const document(form);
  QorObj const second = Page(document, 1);
  RARuziv::DeletePages(document, 1, 1, nullptr, nullptr);
  EXPECT_EQ("null", TextOf(second));
  EXPECT_EQ("null", TextAt(Catalog(document), "Dests/second/0"));
  EXPECT_EQ(1, Qor::CountItems(At(document.Object(7), "Kids")));
  // The calculation order loses the widget 9 of the deleted page and keeps the others in their
  // order.
  EXPECT_EQ("[8 0 R 18 0 R]", TextAt(Form(document), "CO"));
  Folder const namesFolder;
  Save(document, Target(SaveFlags::Full | SaveFlags::Copy, namesFolder / "saved.pdf"));
  // Right after the deletion, the name still existed with null for its page. Saving takes it out
  // of the list, and the test looks at the document in memory, so it is cleaned up there as well.
  EXPECT_EQ("<</third[5 0 R/Fit]>>", TextAt(Catalog(document), "Dests"));
  RARuziv::DeletePages(document, 0, 0, nullptr, nullptr);
  EXPECT_EQ("[18 0 R]", TextAt(Form(document), "Fields"));

  // What is on another page stays, and so does the value of a field that is shown there, too.
  std::string const marked = MakePdf({
      "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[6 0 R 7 0 R]>>/Old[5 0 R 6 0 R 7 0 R 8 0 R 10 0 R]>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
      "<</Type/Page/Parent 2 0 R/Annots[10 0 R 8 0 R<</Subtype/Link/Rect[0 0 1 1]/A<</S/Hide/T[5 0 R]>>>>]>>",
      "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R 7 0 R 10 0 R]>>",
      "<</Subtype/Text/Rect[0 0 1 1]/Contents(secret)/Popup 9 0 R>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(a)/V(secret)>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/FT/Tx/T(b)/V(value)/Kids[8 0 R]>>",
      "<</Subtype/Widget/Rect[0 0 1 1]/Parent 7 0 R>>",
      "<</Subtype/Popup/Rect[0 0 1 1]/Contents(secret)>>",
      "<</Subtype/Text/Rect[0 0 1 1]/Contents(note)>>",
  });
  TestDocument const shown(marked), part(empty);
  // One document gets only the first page as a copy; in the other the second page is deleted
  // below. Both have to end up without the secret, which is in a note, its popup and a field of
  // the second page. The catalog and a link on the first page still name some of these objects.
  Insert(part, -1, shown, 0, 1);
  // Put in only now, after the copy was made. The deletion has to remove this second description
  // of the form, as it may hold what was on the page.
  Qor::PutByKey(Form(shown), "XFA", Qor::NewString({}, 0, "secret", 6));
  RARuziv::DeletePages(shown, 1, 1, nullptr, nullptr);
  for (CoreDoc const doc : {shown.doc, part.doc}) {
    Folder const folder;
    Save(doc, Target(SaveFlags::Full | SaveFlags::Copy, folder / "saved.pdf"));
    std::string const all = GraphOf(Document::Of(doc).Store());
    EXPECT_EQ(std::string::npos, all.find("(secret)"));
    // The field b is on the second page but has a widget on the first, so its value has to stay.
    // The note is listed by both pages and stays for the first one.
    for (char const* const what : {"(value)", "(note)"}) EXPECT_NE(std::string::npos, all.find(what)) << what;
  }

  // Later copies do not join fields that are gone.
  TestDocument const source(form), target(empty);
  for (int32_t const page : {0, 1}) {
    Insert(target, PagePosition::Last, source, page, 1);
    // The first page goes again before the second comes. The field "address" that came with it no
    // longer exists, so the second page brings its own under the plain name, and nothing may be
    // added to the destroyed one.
    if (!page) RARuziv::DeletePages(target, 0, 0, nullptr, nullptr);
  }
  EXPECT_EQ("(address)", TextAt(Form(target), "Fields/0/T"));

  // They do where they come in the place of the page that had the last of them.
  TestDocument const replaced(empty);
  Insert(replaced, -1, source, 0, 1);
  // The page with the street is replaced by the one with the city. The field goes on under its
  // name, not as address_2, and has only the new widget.
  RARuziv::ReplacePages(replaced, 0, source, 1, 1, 1, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ("(address)", TextAt(Page(replaced, 0), "Annots/0/Parent/T"));
  EXPECT_EQ(1, Qor::CountItems(At(Page(replaced, 0), "Annots/0/Parent/Kids")));
}

// Copied into an empty document, whose source has closed before it is written.
TEST_F(PageCopies, LookAsBeforeToOtherReaders) {
  std::string const copy = "copy.pdf";
  for (char const* const name : {"annotation-18-kinds-pikepdf", "encrypted-r3-qpdf", "form-fields-libreoffice",
                                 "form-fields-pdf-lib", "layers-membership-pikepdf", "many-pages-nested-tree-pikepdf",
                                 "rotate-odd-values-qpdf", "signed-twice-handwritten"}) {
    SCOPED_TRACE(name);
    std::string const path = std::string(CORPUS "/") + name + ".pdf";
    {
      TestDocument const target(RARuziv::CreateDocument());
      // The source is a temporary that closes at the end of this statement, before anything is
      // written. Streams that were still read from its file at that point would be missing in the
      // copy. The password opens the encrypted file and is passed for all.
      Insert(target, -1, TestDocument(OpenOnDisk(path, "view")), 0, PagePosition::All);
      std::unique_ptr<File> const file = File::OpenOnDisk(copy, FileOpenMode::Create);
      // The file is closed at the end of the block, so that the tools below find it complete.
      WriteWhole(Document::Of(target.doc).Store(), *file, {});
    }
    EXPECT_NE(std::string::npos, OutputOfTool("qpdf --check " + copy).find("No syntax or stream encoding errors"));
    for (std::string const draw : {"pdftoppm -r 30 -upw view ", "mutool draw -q -r 30 -F pnm -o - -p view "}) {
      // This one shows the first of the alternative layer settings, which are not copied.
      if (draw[0] == 'm' && path.find("layers") != std::string::npos) continue;
      std::string const drawn = OutputOfTool(draw + "'" + path + "'");
      // Two failures would give the same empty text and pass as equal, so the drawing of the
      // original must have produced something.
      EXPECT_FALSE(drawn.empty()) << draw;
      EXPECT_TRUE(drawn == OutputOfTool(draw + copy)) << draw;
    }
  }
}

}  // namespace
