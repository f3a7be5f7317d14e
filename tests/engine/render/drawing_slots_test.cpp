// Drawing as callers ask for it.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include "engine/api/core.h"
#include "engine/api/kx_extras.h"
#include "engine/api/quillery.h"
#include "engine/api/raruziv_drawing.h"
#include "tests/engine/document_support.h"
#include "tests/engine/support.h"

namespace {

// 90 by 60 points, green but for a red square at the lower left, in gold and cyan, and gray. A glyph is silver.
std::string Pdf() {
  std::string const content =
      "0 1 0 rg 0 0 90 60 re f 1 0 0 rg 0 0 30 30 re f /N cs 1 scn 80 0 5 5 re f /G cs 1 scn 80 0 5 5 re f /C cs 1 scn "
      "80 0 5 5 re f "
      "BT /F 1 Tf 85 0 Td (A) Tj ET";
  std::string const glyph = "5 0 d0 /S cs 1 scn 0 0 5 5 re f";
  return MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 90 60]/Contents 4 0 R/Resources<</ColorSpace<<"
       "/N[/DeviceN[/Gold]/DeviceCMYK 8 0 R]/G[/Separation/Gold/DeviceCMYK 5 0 R]/C[/Separation/Cyan/DeviceCMYK 5 0 R]"
       "/S[/Separation/Silver/DeviceCMYK 5 0 R]>>/Font<</F 6 0 R>>>>>>",
       "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream",
       "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 .5 1 0]/N 1>>",
       "<</Type/Font/Subtype/Type3/FontBBox[0 0 5 5]/FontMatrix[1 0 0 1 0 0]/CharProcs<</a 7 0 R>>"
       "/Encoding<</Differences[65/a]>>/FirstChar 65/LastChar 65/Widths[5]>>",
       "<</Length " + std::to_string(glyph.size()) + ">>stream\n" + glyph + "\nendstream",
       "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[1 1 1 1]/N 1>>"});  // of a space that knows gold less well
}

struct OpenPage {
  TestDocument document{Pdf()};
  CorePage page = RARuziv::AcquirePage(document, 0);
  ~OpenPage() { Close(); }
  void Close() {
    if (page.value) RARuziv::ReleasePage(page);
    page = {};
    if (document.doc.value) RARuziv::ReleaseDocument(document.doc);
    document.doc = {};
    document.file.reset();
  }
};

TEST(Drawing, FillsTheCallersBuffer) {
  ThrowErrors const errors;
  OpenPage const open;
  FloatRect const destination{0, 60, 90, 0};
  FloatMatrix const matrix{1, 0, 0, -1, 0, 60};
  CoreDrawRecord record;
  record.colorSpace = Name("DeviceRGB");
  record.flags = DrawFlags::ClearToPaper | DrawFlags::BlueGreenRed;
  record.destination = &destination;
  record.update = &destination;
  record.matrix = &matrix;
  std::vector<std::pair<float, int32_t>> reports;
  record.progress = [](float progress, char const* name, int32_t stage, void* data) {
    EXPECT_STREQ("VXKL", name);
    static_cast<decltype(reports)*>(data)->push_back({progress, stage});
    return Bool16();
  };
  record.progressData = &reports;
  uint64_t const size = KXExtras::DrawPage(open.page, &record);
  ASSERT_EQ(272u * 60, size);  // rows start on multiples of 4 bytes
  std::vector<uint8_t> pixels(size);
  record.buffer = pixels.data();
  record.bufferSize = size - 1;
  EXPECT_FAILS(BadArgument, KXExtras::DrawPage(open.page, &record));
  record.bufferSize = size;
  EXPECT_EQ(size, KXExtras::DrawPage(open.page, &record));
  auto const at = [&](int x, int y) {
    return std::vector<uint8_t>(&pixels[y * 272 + x * 3], &pixels[y * 272 + x * 3 + 3]);
  };
  EXPECT_EQ((std::vector<uint8_t>{0, 0, 255}), at(10, 50));
  EXPECT_EQ((std::vector<uint8_t>{0, 255, 0}), at(10, 10));
  ASSERT_FALSE(reports.empty());
  EXPECT_EQ((std::pair<float, int32_t>(1, 9)), reports.back());

  // The same from single arguments, of which only a part is drawn.
  auto const fixed = [](int number) { return Fixed{number * 65536}; };
  FixedRect const all{fixed(0), fixed(60), fixed(90), fixed(0)}, part{fixed(0), fixed(30), fixed(30), fixed(0)};
  FixedMatrix const fixedMatrix{fixed(1), fixed(0), fixed(0), fixed(-1), fixed(0), fixed(60)};
  std::fill(pixels.begin(), pixels.end(), 7);
  Quillery::DrawPage(open.page, DrawFlags::None, &fixedMatrix, &part, SmoothFlags::None, Name("DeviceRGB"), 8, &all,
                     pixels.data(), static_cast<uint32_t>(size), nullptr, nullptr);
  EXPECT_EQ((std::vector<uint8_t>{255, 0, 0}), at(10, 50));
  EXPECT_EQ((std::vector<uint8_t>{7, 7, 7}), at(10, 10));

  FloatRect const nothing{};
  record.destination = &nothing;
  EXPECT_EQ(0u, KXExtras::DrawPage(open.page, &record));
  record.destination = &destination;
  record.cancel = [](void*) { return Bool16(1); };
  EXPECT_FAILS(Cancelled, KXExtras::DrawPage(open.page, &record));
}

// At every moment at which they are told something.
TEST(Drawing, EndsWhenCallersCloseTheDocument) {
  ThrowErrors const errors;
  struct Caller {
    OpenPage open;
    int left;
    std::vector<uint8_t> pixels = std::vector<uint8_t>(272 * 60);
    bool isClosed = false;
    CoreDrawRecord again = {};
  };
  FloatRect const destination{0, 60, 90, 0};
  FloatMatrix const matrix{1, 0, 0, -1, 0, 60};
  int moments = 0;
  for (bool isClosed = true; isClosed; moments++) {
    Caller caller{{}, moments};
    CoreDrawRecord record;
    record.colorSpace = Name("DeviceRGB");
    record.flags = DrawFlags::ClearToPaper | DrawFlags::ForPrinting;
    record.destination = &destination;
    record.matrix = &matrix;
    record.buffer = caller.pixels.data();
    record.bufferSize = caller.pixels.size();
    caller.again = record;
    record.progressData = &caller;
    record.progress = [](float, char const*, int32_t, void* data) {
      auto& caller = *static_cast<Caller*>(data);
      KXExtras::DrawPage(caller.open.page, &caller.again);  // as if it was not busy already
      if (caller.left-- == 0) {
        caller.isClosed = true;
        caller.open.Close();
      }
      return Bool16();
    };
    EngineError const status = StatusOf([&] { KXExtras::DrawPage(caller.open.page, &record); });
    EXPECT_EQ(caller.isClosed ? EngineError::Cancelled : EngineError::None, status);
    isClosed = caller.isClosed;
  }
  EXPECT_GT(moments, 3);
}

TEST(Drawing, ListsInks) {
  ThrowErrors const errors;
  OpenPage const open;
  std::string names;
  CoreInkProc const take = [](CoreInkRecord const* ink, void* data) {
    *static_cast<std::string*>(data) += std::string(Core::GetAtomText(ink->name)) + (ink->isProcess ? "* " : " ");
    EXPECT_EQ(ink->isProcess ? ink->name == Name("Magenta") : 0.5f, ink->cmyk[1]);
    return Bool16(1);
  };
  CoreCallback const callback = Core::MakeCallback(nullptr, reinterpret_cast<CoreProc>(take));
  RARuziv::EnumInks(open.page, callback, &names, 0);
  Core::FreeCallback(callback);
  EXPECT_EQ("Cyan* Magenta* Yellow* Black* Gold Silver ", names);
}

TEST(Drawing, GoesOntoSurfaces) {
  ThrowErrors const errors;
  OpenPage const open;
  FixedMatrix const matrix{{65536}, {0}, {0}, {-65536}, {0}, {60 * 65536}};
  EXPECT_FAILS(BadArgument,
               RARuziv::DrawPage(open.page, nullptr, nullptr, DrawFlags::None, &matrix, nullptr, nullptr, nullptr));
  void* const library = dlopen("libcairo.so.2", RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();
  auto const newSurface = reinterpret_cast<void* (*)(unsigned char*, int, int, int, int)>(
      dlsym(library, "cairo_image_surface_create_for_data"));
  auto const newContext = reinterpret_cast<void* (*)(void*)>(dlsym(library, "cairo_create"));
  auto const scale = reinterpret_cast<void (*)(void*, double, double)>(dlsym(library, "cairo_scale"));
  auto const destroyContext = reinterpret_cast<void (*)(void*)>(dlsym(library, "cairo_destroy"));
  auto const destroySurface = reinterpret_cast<void (*)(void*)>(dlsym(library, "cairo_surface_destroy"));
  std::vector<unsigned char> pixels(200 * 120 * 4);
  void* const surface = newSurface(pixels.data(), 0, 200, 120, 800);
  void* const context = newContext(surface);
  scale(context, 2, 2);
  RARuziv::DrawPage(open.page, nullptr, context, DrawFlags::None, &matrix, nullptr, nullptr, nullptr);
  destroyContext(context);
  destroySurface(surface);
  auto const at = [&](int x, int y) {
    return std::vector<unsigned char>(&pixels[y * 800 + x * 4], &pixels[y * 800 + x * 4 + 4]);
  };
  EXPECT_EQ((std::vector<unsigned char>{0, 0, 255, 255}), at(50, 100));
  EXPECT_EQ((std::vector<unsigned char>{0, 255, 0, 255}), at(100, 50));
  EXPECT_EQ((std::vector<unsigned char>{0, 0, 0, 0}), at(190, 50));  // beside the page
}

}  // namespace
