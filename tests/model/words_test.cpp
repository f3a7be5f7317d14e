// Words as .NET gets them: one by one or as a list, with their styles, for as long as they live.
#include <gtest/gtest.h>

#include <thread>

#include "caller.h"
#include "engine/api/codes_text.h"
#include "framework/geometry.h"

namespace {

// "styles" is made of two pieces in different fonts, sizes and colours, to be found as one word.
// The second font has a wrong /Type, and the tests still expect its letters and name.
constexpr char kFile[] = R"(%PDF-1.7
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 300 300] /Contents 4 0 R /Resources <</Font <</A 5 0 R /B 6 0 R>>>>>>
endobj
4 0 obj <</Length 71>> stream
BT /A 10 Tf 20 200 Td (two ) Tj (sty) Tj 1 0 0 rg /B 12 Tf (les) Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding>> endobj
6 0 obj <</Type /Wrong /Subtype /Type1 /BaseFont /Times-Roman /Encoding /WinAnsiEncoding>> endobj
trailer <</Root 1 0 R>>)";

using WordList = Returned<CSharp_delete_WordVector>;

class WordFinding : public testing::Test {
 protected:
  WordFinding() {
    CSharp_new_Library__SWIG_0();
    library_ = TakeMade().object;
    document_ = CSharp_new_Document__SWIG_4(&file_);
    finder_ = CSharp_new_WordFinder(document_, 0, nullptr);
  }
  // The finder works on the document and the document needs the library, so they go in that order.
  ~WordFinding() override {
    finder_.Delete();
    document_.Delete();
    CSharp_delete_Library(library_);
    EXPECT_EQ(TakeFailure(), "");
  }

  Bytes file_{kFile};
  Object document_, finder_;
  void* library_;
};

TEST_F(WordFinding, TellsTextPlaceAndStyle) {
  WordList const words(CSharp_WordFinder_GetWordList(finder_, 0));
  ASSERT_EQ(CSharp_WordVector_size(words), 2u);
  // The list hands out a copy that has to be deleted apart from the list, which Returned does.
  Returned<CSharp_delete_Word> const word(CSharp_WordVector_getitemcopy(words, 1));
  EXPECT_EQ(TakeText(CSharp_Word_Text_get(word)), "styles");
  EXPECT_EQ(CSharp_Word_Attributes_get(word), int(WordAttributes::Letters | WordAttributes::LastOnLine));
  EXPECT_EQ(CSharp_Word_IsLastWordInRegion_get(word), 1u);
  Returned<CSharp_delete_QuadVector> const quads(CSharp_Word_CharQuads_get(word));
  // One quad for each of the six letters.
  EXPECT_EQ(CSharp_QuadVector_size(quads), 6u);

  Returned<CSharp_delete_StyleTransitionVector> const styles(CSharp_Word_StyleTransitions_get(word));
  ASSERT_EQ(CSharp_StyleTransitionVector_size(styles), 2u);
  // The first style begins with the word, the second at letter 3, where "les" turns red and
  // changes font and size.
  Returned<CSharp_delete_StyleTransition> const red(CSharp_StyleTransitionVector_getitemcopy(styles, 1));
  EXPECT_EQ(TakeText(CSharp_StyleTransition_ToString(red)),
            "[charIndex=3, style=[color=[ space = DeviceRGB, Red=1, Green=0, Blue=0 ], fontsize=12, "
            "fontname=Times-Roman]]");
}

TEST_F(WordFinding, DisposesOfSingleWordsOfAList) {
  WordList const list(CSharp_WordFinder_GetWordList(finder_, 0));
  // Two handles to the same word and one to its neighbour: disposing through the first must end
  // the second too, but leave the neighbour readable.
  Returned<CSharp_delete_Word> const first(CSharp_WordVector_getitemcopy(list, 0));
  Returned<CSharp_delete_Word> const same(CSharp_WordVector_getitemcopy(list, 0));
  Returned<CSharp_delete_Word> const other(CSharp_WordVector_getitemcopy(list, 1));
  // .NET runs finalisers on a thread of their own, so disposal must work away from the thread that
  // made the word. The join makes sure it is done before the checks.
  std::thread([&] { CSharp_Word_DisposeChildren(first); }).join();  // as finalisers do
  // Called for its failure alone, which the next line takes.
  CSharp_Word_Text_get(same);
  EXPECT_NE(TakeFailure().find("Object is no longer valid"), std::string::npos);
  EXPECT_EQ(TakeText(CSharp_Word_Text_get(other)), "styles");
}

TEST_F(WordFinding, EndsItsWordsWhenItDeliversOthers) {
  WordList const list(CSharp_WordFinder_GetWordList(finder_, 0));
  Returned<CSharp_delete_Word> const listed(CSharp_WordVector_getitemcopy(list, 0));
  // Static, because the callback is passed as a plain function and cannot capture. Clearing the
  // text lets the test run repeatedly in one process.
  static std::string texts;
  static void* kept;
  texts.clear();
  Object const procedure = CSharp_new_WordProc();
  // The callback has to delete the finder and the words it is given. It holds on to the latest
  // word and deletes the one before, so that one handle is left to try after the enumeration.
  CSharp_WordProc_director_connect(procedure, Delegate([](void* finder, void* word, int32_t page) -> unsigned int {
                                     texts += TakeText(CSharp_Word_Text_get(word)) + std::to_string(page) + ' ';
                                     CSharp_delete_WordFinder(finder);
                                     if (kept) CSharp_delete_Word(kept);
                                     kept = word;
                                     // Would stop once 20 characters are reached, but the two
                                     // words give 13, so the enumeration runs to its end and
                                     // returns 1.
                                     return texts.size() < 20;
                                   }));
  EXPECT_EQ(CSharp_WordFinder_EnumWords(finder_, 0, procedure), 1u);
  EXPECT_EQ(texts, "two0 styles0 ");
  EXPECT_EQ(TakeFailure(), "");
  // Both the last word delivered and the one from the earlier list have ended with the
  // enumeration. Using them must give a failure, not a crash.
  for (void* const ended : {kept, static_cast<void*>(listed)}) {
    CSharp_Word_Text_get(ended);
    EXPECT_NE(TakeFailure().find("Object is no longer valid"), std::string::npos);
  }
  // An ended word's handle still has to be deleted. Resetting the pointer keeps a repeated run
  // from deleting it again.
  CSharp_delete_Word(std::exchange(kept, nullptr));

  // Pages count from 0, so 1 is past the only page.
  CSharp_WordFinder_GetWordList(finder_, 1);
  EXPECT_NE(TakeFailure().find("there is no such page"), std::string::npos);
  // A null handle must become a .NET exception naming the type instead of being followed.
  CSharp_WordFinderConfig_NoAnnots_get(nullptr);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: Attempt to dereference null _t_PDWordFinderConfig *");
}

}  // namespace
