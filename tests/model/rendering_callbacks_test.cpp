// What callers hear of drawing and printing, of all that the engine reports.
#include <gtest/gtest.h>

#include "caller.h"
#include "page/callbacks.h"
#include "tests/corpus.h"

namespace {

std::string heard;

std::string Take() { return std::exchange(heard, {}); }

template <class Stage>
std::string Describe(float progress, std::string const& name, Stage stage) {
  return std::to_string(progress).substr(0, 5) + " '" + name + "' " + std::to_string(int32_t(stage));
}

TEST(RenderingCallbacks, StagesOfTheEngineReachCallers) {
  CSharp_new_RenderProgressProc();
  void* const render = TakeMade().object;
  CSharp_RenderProgressProc_director_connect(render, Delegate([](float progress, Bstr name, int32_t stage) {
                                               heard += Describe(progress, TakeText(name), stage);
                                             }));
  CSharp_new_PrintProgressProc();
  void* const print = TakeMade().object;
  CSharp_PrintProgressProc_director_connect(
      print, Delegate([](int32_t page, int32_t count, float progress, Bstr name, int32_t stage) {
        heard += Describe(progress, TakeText(name), stage);
        EXPECT_EQ(page, 2);
        EXPECT_EQ(count, 5);
      }));

  struct {
    char const* name;
    int32_t stage;
    float progress;
    char const* rendering;
    char const* printing;
  } const rows[] = {
      {"VXKL", 0, 0.7F, "0.000 '' 0", "0.700 'VXKL' 0"},
      {"VXKL", 9, 50, "0.500 '' 9", "0.500 'VXKL' 9"},
      {"VXKL", 10, 0, "", "0.000 'VXKL' 10"},
      {"PrintingProgressName", 0, 1, "1.000 'PrintingProgressName' 0", ""},
      {"PrintingProgressName", 21, 1, "1.000 'PrintingProgressName' 21", "1.000 '' 21"},
      {"PrintingProgressName", 22, 1, "1.000 'PrintingProgressName' 22", ""},
      {"Flattening", 3, 0.25F, "0.250 '' 103", "0.250 '' 103"},
      {"Flattening", 8, 0.25F, "", ""},
      {"Überdruck", 42, -3, "0.000 'Überdruck' 42", "0.000 'Überdruck' 42"},
      {"Any", 1, 1.5F, "0.015 'Any' 1", "0.015 'Any' 1"},
      {nullptr, 1, 1, "", ""},
  };
  for (auto const& row : rows) {
    EXPECT_EQ(RenderProgressTrampoline(row.progress, row.name, row.stage, render), 0);
    EXPECT_EQ(Take(), row.rendering);
    EXPECT_EQ(PrintProgressTrampoline(2, 5, row.progress, row.name, row.stage, print), 0);
    EXPECT_EQ(Take(), row.printing);
  }
  CSharp_RenderProgressProc_Call(render, 1, nullptr, 0);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: null string");
  EXPECT_EQ(Take(), "");
  CSharp_delete_RenderProgressProc(render);
  CSharp_delete_PrintProgressProc(print);
}

TEST(RenderingCallbacks, AnythingButZeroStops) {
  CSharp_new_CancelProc();
  void* const cancel = TakeMade().object;
  EXPECT_EQ(CancelTrampoline(cancel), 0);
  CSharp_CancelProc_director_connect(cancel, Delegate([] { return 2; }));
  EXPECT_EQ(CancelTrampoline(cancel), 1);
  EXPECT_EQ(CSharp_CancelProc_Call(cancel), 1u);
  EXPECT_EQ(CSharp_CancelProc_CallSwigExplicitCancelProc(cancel), 0u);
  CSharp_delete_CancelProc(cancel);

  CSharp_new_PrintCancelProc();
  void* const print = TakeMade().object;
  CSharp_PrintCancelProc_director_connect(print, Delegate([] { return 2; }));
  EXPECT_EQ(PrintCancelTrampoline(nullptr, print), 1);
  CSharp_delete_PrintCancelProc(print);
  EXPECT_EQ(TakeFailure(), "");
}

// What an outer call is making may look unused to the inner one.
TEST(RenderingCallbacks, PicturesAreMadeWhileAnotherDocumentIsPrinted) {
  Object const library = CSharp_new_Library__SWIG_0();
  std::string const path = CorpusFiles({"soft-mask-alpha-blend"}).at(0).path;
  Object const printed = CSharp_new_Document__SWIG_1(GivenText(StringToWString(path)));
  Object const other = CSharp_new_Document__SWIG_1(GivenText(StringToWString(path)));
  static void* shown;
  static int pictures;
  Object const page = CSharp_Document_GetPage(other, 0);
  shown = page;
  Object const cancel = CSharp_new_PrintCancelProc();
  CSharp_PrintCancelProc_director_connect(cancel, Delegate([] {
                                            Object const part = CSharp_new_Rect__SWIG_1(0, 0, 9, 9);
                                            Object const picture = CSharp_Page_GetImage__SWIG_1(shown, part);
                                            if (picture) pictures++;
                                            return 0;
                                          }));
  Object const params = CSharp_new_PrintUserParams();
  CSharp_Document_ExportAsPostScript__SWIG_2(printed, params, cancel, nullptr, GivenText(u"/dev/null"));
  EXPECT_EQ(TakeFailure(), "");
  EXPECT_GT(pictures, 0);
}

}  // namespace
