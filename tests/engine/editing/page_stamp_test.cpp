// Forms put on pages, and whole documents as copies.
#include "engine/editing/page_stamp.h"

#include <algorithm>
#include <set>

#include "engine/api/raruziv_documents.h"
#include "engine/base/atom.h"
#include "engine/content/content_source.h"
#include "engine/document/document_copy.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "tests/engine/structure_support.h"

namespace {

// A page of 10 by 10 points with that content, and a black form, object 5, of 4 by 4.
std::string PageWith(std::string const& content) {
  return MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 10 10]/Contents 4 0 R/Resources<</XObject<</Stamp 5 0 R>>>>>>",
       Stream(content), Stream("0 0 4 4 re f", "/Subtype/Form/BBox[0 0 4 4]")});
}

TEST(PageStamps, StandWhereTheyShouldWhateverThePageLeavesOpen) {
  constexpr char const* kContents[] = {
      "",
      "q 0 0 1 1 re W n",
      "Q Q 5 0 0 5 3 3 cm Q",
      "1 1 1 rg Q 0 0 5 5 re f",
      "5 0 0 5 0 0 cm 1 1 1 rg /A BMC /B <</MCID 0>> BDC BT 3 Tr",
      "1 g 2 0 0 2 0 0 cm 0 0 1 1 re",
      "q 9 0 0 9 0 0 cm BT (an open string \\(",
      "q 9 0 0 9 0 0 cm BT [(a) <41",
      "9 0 0 9 0 0 cm % an open comment",
      "2 0 0 2 4 4 cm BI /W 1 /H 1 /BPC 8 /CS /G ID \xFF",  // an open picture, in white
  };
  for (char const* const content : kContents) {
    SCOPED_TRACE(content);
    TestDocument const opened(PageWith(content));
    Document& document = Document::Of(opened.doc);
    PageStamps stamps(document);
    QorObj const page = document.Part<Pages>().At(0);
    stamps.Put(page, opened.Object(5), Matrix::Move(6, 0), PageStamps::Side::Above);
    stamps.Put(page, opened.Object(5), Matrix::Move(0, 6), PageStamps::Side::Below);
    stamps.Apply();
    SavedCopy const copy(opened);
    std::string expected = "P5\n10 10\n255\n";
    for (int y = 0; y < 10; y++) {
      for (int x = 0; x < 10; x++) expected += y < 4 ? (x < 4 ? '\0' : '\xFF') : y >= 6 && x >= 6 ? '\0' : '\xFF';
    }
    EXPECT_EQ(expected, OutputOfTool("pdftoppm -gray -r 72 -aaVector no '" + copy.path + "' 2>/dev/null"));
    EXPECT_EQ(expected.substr(expected.size() - 100), OutputOfTool("mutool draw -q -A 0 -r 72 -c gray -F pgm -o - '" +
                                                                   copy.path + "' 2>/dev/null | tail -c 100"));
  }
}

// Nothing of it would be left to miss when the document is saved.
TEST(PageStamps, DoNotReplaceContentThatTheFileHasLost) {
  std::string file = PageWith("0 0 5 5 re f");
  std::fill(file.begin() + file.find("4 0 obj"), file.begin() + file.find("5 0 obj"), '\0');
  TestDocument const opened(file);
  Document& document = Document::Of(opened.doc);
  PageStamps stamps(document);
  QorObj const page = document.Part<Pages>().At(0);
  EXPECT_FAILS(Damaged, stamps.Put(page, opened.Object(5), Matrix(), PageStamps::Side::Above));
  document.Store().SuppressErrors(true);
  stamps.Put(page, opened.Object(5), Matrix(), PageStamps::Side::Above);
}

// Also where each page has resources of its own, and one has something else by the name.
TEST(PageStamps, OfManyPagesShareWhatDrawsThem) {
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "", Stream("0 0 4 4 re f", "/Subtype/Form")};
  std::string pages;
  constexpr int kPages = 50;
  for (int i = 0; i < kPages; i++) {
    objects.push_back("<</Type/Page/Parent 2 0 R/Resources<</XObject<<" + std::string(i == 9 ? "/Stamp1 1 0 R" : "") +
                      ">>>>>>");
    pages += std::to_string(objects.size()) + " 0 R ";
  }
  objects[1] = "<</Type/Pages/MediaBox[0 0 9 9]/Count 50/Kids[" + pages + "]>>";
  TestDocument const opened(MakePdf(objects));
  Document& document = Document::Of(opened.doc);
  PageStamps stamps(document);
  for (int i = 0; i < kPages; i++) {
    stamps.Put(document.Part<Pages>().At(i), opened.Object(3), Matrix(), PageStamps::Side::Above);
  }
  stamps.Apply();
  std::set<uint64_t> streams;
  for (int i = 0; i < kPages; i++) {
    QorObj const page = document.Part<Pages>().At(i), contents = GetEntry(page, Names::Contents);
    for (int32_t j = 0; j < CountItems(contents); j++) streams.insert(GetItem(contents, j).value);
    int forms = 0;
    EnumerateEntries(GetEntry(GetEntry(page, Names::Resources), Names::XObject), [&](QorObj, QorObj form) {
      forms += form == opened.Object(3);
      return true;
    });
    EXPECT_EQ(1, forms);
  }
  EXPECT_EQ(2u, streams.size());  // by either name
}

TEST(PageStamps, DoNotLieWithinEachOther) {
  TestDocument const opened(PageWith("5 0 0 5 0 0 cm 0 0 1 1 re f"));
  Document& document = Document::Of(opened.doc);
  QorObj const page = document.Part<Pages>().At(0);
  for (int i = 0; i < 40; i++) {
    PageStamps stamps(document);
    stamps.Put(page, opened.Object(5), Matrix::Move(i, 0), PageStamps::Side::Above);
    stamps.Apply();
  }
  std::string const text = ContentSource::OfPage(document, page).text;
  EXPECT_EQ(text.rfind('q', text.find("5 0 0 5")), 0u);
  EXPECT_EQ(std::count(text.begin(), text.end(), 'q'), 41);
}

TEST(DocumentCopies, AreDocumentsOfTheirOwn) {
  TestDocument const opened(PageWith("0 0 1 1 re f"));
  Document& document = Document::Of(opened.doc);
  PutEntry(document.Store().Catalog(), MakeAtom("Lang"), NewString({}, "de"));
  CoreDoc given;
  {
    DocumentCopy copy(document);
    PutEntry(copy->Store().Catalog(), MakeAtom("Lang"), NewString({}, "en"));
    given = copy.GiveOut();
  }
  TestDocument const copy(given);
  EXPECT_EQ("de", GetString(GetEntry(document.Store().Catalog(), MakeAtom("Lang"))));
  EXPECT_EQ("en", GetString(GetEntry(Document::Of(given).Store().Catalog(), MakeAtom("Lang"))));
  ThrowErrors const errors;
  CoreSaveRecord record;
  record.SetFlags(SaveFlags::None);
  EXPECT_FAILS(FullSaveNeeded, RARuziv::SaveDocument(copy, &record));
  SavedCopy const saved(copy);
  EXPECT_EQ("1\n", OutputOfTool("qpdf --show-npages '" + saved.path + "'"));
}

}  // namespace
