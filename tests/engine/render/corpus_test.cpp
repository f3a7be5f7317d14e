// Pages of many programs: what must hold for all of them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/render/page_drawing.h"
#include "tests/engine/corpus.h"
#include "tests/engine/document_support.h"
#include "tests/engine/support.h"

namespace {

// The first page at 36 dpi. Empty when nobody can open the file.
std::vector<uint8_t> Draw(CorpusFile const& file, PageBitmap::Format format, DrawFlags flags) {
  std::vector<uint8_t> pixels;
  std::string const failure = FailureWith(file, [&] {
    TestDocument const opened(OpenOnDisk(file.path, file.password.c_str()));
    Document& document = Document::Of(opened.doc);
    Pages& pages = document.Part<Pages>();
    QorObj const page = pages.At(0);
    Box const box = ReadBox(pages.Attribute(page, Names::MediaBox)).value_or(Box{0, 0, 612, 792});
    PageDrawing drawing;
    drawing.flags = flags;
    drawing.bitmap.format = format;
    drawing.bitmap.width = static_cast<int>(std::ceil(std::clamp(box.Width() / 2, 1.0, 1000.0)));
    drawing.bitmap.height = static_cast<int>(std::ceil(std::clamp(box.Height() / 2, 1.0, 1000.0)));
    drawing.bitmap.rowBytes = size_t(drawing.bitmap.width) * drawing.bitmap.Channels();
    drawing.matrix = {.5, 0, 0, -.5, -box.left / 2, box.top / 2};
    std::vector<uint8_t> drawn(drawing.bitmap.rowBytes * drawing.bitmap.height);
    drawing.bitmap.pixels = drawn.data();
    DrawPage(document, page, drawing);
    pixels = std::move(drawn);
  });
  EXPECT_EQ(failure, "") << file.Name();
  return pixels;
}

// How many bytes differ when what has no paper below it is laid on white.
size_t DifferencesOnWhite(std::vector<uint8_t> const& clear, std::vector<uint8_t> const& opaque) {
  constexpr int kVisible = 8;
  size_t count = 0;
  for (size_t i = 0; i < opaque.size(); i++) {
    uint8_t const* const pixel = &clear[i / 3 * 4];
    int const onWhite = (pixel[i % 3] * pixel[3] + 255 * (255 - pixel[3]) + 127) / 255;
    count += std::abs(onWhite - opaque[i]) > kVisible;
  }
  return count;
}

TEST(RenderedPages, LookTheSameOnAnyThreadWithAndWithoutPaper) {
  std::vector<CorpusFile> const files = CorpusFiles();
  std::vector<std::vector<uint8_t>> expected;
  for (CorpusFile const& file : files) expected.push_back(Draw(file, PageBitmap::Rgb, DrawFlags::ClearToPaper));
  ForEachFile(files, [&](size_t index, std::string const&) {
    CorpusFile const& file = files[index];
    std::vector<uint8_t> const& opaque = expected[index];
    EXPECT_TRUE(opaque == Draw(file, PageBitmap::Rgb, DrawFlags::ClearToPaper)) << file.Name();
    std::vector<uint8_t> const clear = Draw(file, PageBitmap::Rgba, DrawFlags::None);
    ASSERT_EQ(opaque.size() / 3, clear.size() / 4) << file.Name();
    EXPECT_LE(DifferencesOnWhite(clear, opaque), opaque.size() / 1000) << file.Name();
  });
}

}  // namespace
