// What a server does: threads work at once, each with a library and documents of its own.
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "content/content.h"
#include "content/path.h"
#include "content/words.h"
#include "framework/library.h"
#include "image/image.h"
#include "page/draw_params.h"
#include "page/page.h"
#include "tests/model/support.h"

namespace {

// The green rectangle fills the upper left quarter of the page and the word stands to the right of
// it, so the lower left quarter is empty until Edit draws there.
constexpr char kFile[] = R"(%PDF-1.7
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>> endobj
4 0 obj <</Length 58>> stream
0 1 0 rg 0 50 50 50 re f BT /F 10 Tf 60 60 Td (read) Tj ET
endstream endobj
5 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>> endobj
trailer <</Root 1 0 R>>)";

// Adds squares in the lower half of a page, and copies of what it has.
void Edit(CPage& page) {
  // The copy of element 0 covers the green rectangle itself. The 20 squares go up the diagonal
  // from 0, 0 to 38, 38 without overlapping.
  CContent content = page.GetContent();
  content.AddElement(*content.GetElement(0)->Clone());
  for (int i = 0; i < 40; i += 2) {
    CPath path;
    path.SetPaintOp(PaintOp::Fill);
    path.AddRect({double(i), double(i)}, 2, 2);
    content.AddElement(path);
  }
  // Hands the edited content to the page, which Work needs before it looks for words and draws.
  page.UpdateContent();
}

std::string Work() {
  // The document reads from the file, so the file is declared first and destroyed last.
  Bytes file(kFile);
  CDocument const document(&file);
  CPage page(document, 0);
  Edit(page);
  std::string result;
  for (CWord const& word : CWordFinder(document, 0, nullptr).GetWordList(0)) result += WStringToString(word.GetText());
  CPageImageParams params;
  // 72 dots per inch make one pixel per point, so a square of 2 by 2 covers exactly four pixels.
  params.SetHorizontalResolution(72);
  params.SetVerticalResolution(72);
  for (uint8_t const sample : page.GetImage({0, 0, 50, 50}, params).GetData()) result += sample < 128 ? '#' : '.';
  return result;
}

TEST(Threads, EditReadAndDrawAtOnce) {
  std::string results[8];
  std::vector<std::thread> threads;
  for (std::string& result : results) {
    // Each thread writes to its own string, so no lock is needed, and the strings outlive the
    // threads because of the joins below.
    threads.emplace_back([&result] {
      CLibrary const library;
      for (int round = 0; round < 30; round++) result = Work();
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(results[0].substr(0, 4), "read");
  // 20 squares of 4 pixels with 3 dark samples each make 240; a different count means that
  // something is missing or drawn twice.
  EXPECT_EQ(std::count(results[0].begin(), results[0].end(), '#'), 20 * 4 * 3);
  for (std::string const& result : results) EXPECT_EQ(result, results[0]);
}

TEST(ThreadsDeathTest, MayWorkWhileTheProcessEnds) {
  auto const endAmidWork = [] {
    std::atomic<int> busy{0};
    for (int i = 0; i < 8; i++) {
      // Detached, because the threads never finish and could not be joined. They may use busy by
      // reference, since std::exit does not unwind the stack that holds it.
      std::thread([&busy] {
        CLibrary const library;
        for (bool isFirst = true;; isFirst = false) {
          Work();
          // Adds one only after the thread's first round, so busy reaches 8 when each thread has
          // worked once and is going on.
          busy += isFirst;
        }
      }).detach();
    }
    while (busy < 8) std::this_thread::yield();
    // Runs the destructors of static objects while the threads still work; a crash there would
    // change the exit code.
    std::exit(0);
  };
  testing::FLAGS_gtest_death_test_style = "threadsafe";  // in a process of its own, also behind other tests
  EXPECT_EXIT(endAmidWork(), testing::ExitedWithCode(0), "");
}

}  // namespace
