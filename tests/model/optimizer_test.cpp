// Settings of the optimizer, and copies on streams.
#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "framework/geometry.h"
#include "framework/library.h"
#include "page/page.h"
#include "services/optimizer.h"
#include "tests/model/support.h"

namespace {

// Checks that the optimizer hands back its settings, refuses resolutions out of range and writes a
// document that opens again. The first half stays on one thread and reads the result back from
// memory. The second half uses another optimizer, with a library and document made on the thread
// that uses it.
TEST(Optimizer, KeepsItsSettingsAndWritesToStreams) {
  CLibrary const library;
  CPDFOptimizer optimizer;
  constexpr auto kMono = OptimizerImageKind::Mono;
  optimizer.SetMaxResolution(kMono, 32767);
  for (int32_t const wrong : {-1, 40000}) {
    EXPECT_EQ("A resolution must be in the range 0 to 32767",
              ErrorOf([&] { optimizer.SetMaxResolution(kMono, wrong); }));
  }
  optimizer.SetCompressionQuality(kMono, ImageQuality::Low);
  // Still the highest value allowed: neither the refused -1 and 40000 nor the quality set
  // afterwards has changed it.
  EXPECT_EQ(32767, optimizer.GetMaxResolution(kMono));
  EXPECT_EQ(300, optimizer.GetResampleToResolution(kMono));
  EXPECT_EQ(ImageCompression::CCITTG4, optimizer.GetRecompressionType(kMono));
  EXPECT_EQ(225, optimizer.GetMaxResolution(OptimizerImageKind::Color));
  EXPECT_FALSE(optimizer.GetOption(OptimizerOption::Linearize));
  EXPECT_FALSE(optimizer.GetOption(OptimizerOption(8)));

  CDocument document;
  document.CreatePage(PagePosition::Last, CRect(0, 0, 100, 200));
  Bytes target("");
  optimizer.Optimize(document, &target);
  EXPECT_EQ("%PDF-", target.bytes.substr(0, 5));
  EXPECT_EQ(1, CDocument(&target).GetNumPages());

  // Other threads may use it, and be the last to let it go.
  std::optional<CPDFOptimizer> shared(std::in_place);
  shared->SetOption(OptimizerOption::Linearize, true);
  std::thread([&] {
    {
      CLibrary const another;
      Bytes fast("");
      CDocument theirs;
      theirs.CreatePage(PagePosition::Last, CRect(0, 0, 100, 200));
      shared->Optimize(theirs, &fast);
      EXPECT_NE(std::string::npos, fast.bytes.find("/Linearized"));
    }
    // Destroys the optimizer on this thread, after the inner block has let go of the thread's
    // document, bytes and library.
    shared.reset();
  }).join();
}

}  // namespace
