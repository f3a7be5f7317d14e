// Settings of the conversions.
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "document/document.h"
#include "framework/library.h"
#include "services/conversion_params.h"
#include "services/xps_convert_params.h"
#include "tests/model/caller.h"

namespace {

// The rows share one params object, so a row that starts with the wrong value would also show that
// the setter of an earlier row had written to it.
TEST(ConversionSettings, KeepTheirValuesWhenOthersAreRefused) {
  CFlattenTransparencyParams params;
  struct {
    std::function<void(int32_t)> set;
    std::function<int32_t()> get;
    // Here first is the value before a call to the setter, and least and most are the ends of the
    // accepted range, both included.
    int32_t first, least, most;
    std::string message;  // its beginning
  } const cases[] = {
#define ROW(NAME, TYPE, FIRST, LEAST, MOST, MESSAGE)      \
  {[&](int32_t value) { params.Set##NAME(TYPE(value)); }, \
   [&] { return int32_t(params.Get##NAME()); },           \
   FIRST,                                                 \
   LEAST,                                                 \
   MOST,                                                  \
   MESSAGE}
      ROW(InternalDPI, int32_t, 150, 1, 9600, "InternalDPI must be in the range 1 to 9600"),
      ROW(ExternalDPI, int32_t, 300, 1, 1200, "ExternalDPI must be in the range 1 to 1200"),
      ROW(Quality, int32_t, 100, 0, 100, "Quality must be in the range 0 to 100"),
      ROW(ColorCompressionScheme, ColorCompressionScheme, 0, 0, 2, "Color Compression Scheme must be JPEGCompression,"),
      ROW(GrayCompressionScheme, ColorCompressionScheme, 0, 0, 2, "Gray Compression Scheme must be GrayJPEGCompre"),
      ROW(MonoCompressionScheme, MonoCompressionScheme, 1, 0, 3, "Mono Compression Scheme must be MonoCCITTGroup3"),
      ROW(ColorImageQuality, ImageQuality, 3, 0, 5, "ColorImageQuality must be Minimum, Low"),
      ROW(GrayImageQuality, ImageQuality, 3, 0, 5, "GrayImageQuality must be Minimum, Low"),
#undef ROW
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.message);
    EXPECT_EQ(test.first, test.get());
    // One step outside each end is tried. For Quality, with 0 to 100, these are -1 and 101.
    for (int32_t const wrong : {test.least - 1, test.most + 1}) {
      // A position of 0 means that the error begins with the message. Without an error ErrorOf
      // gives "none", which does not contain it, so the check fails then too.
      EXPECT_EQ(0u, ErrorOf([&] { test.set(wrong); }).find(test.message));
      EXPECT_EQ(test.first, test.get());
    }
    for (int32_t const right : {test.least, test.most}) {
      test.set(right);
      EXPECT_EQ(right, test.get());
    }
  }
  // The constructor checks its arguments as the setters do: 5000 is above the 1200 allowed for
  // ExternalDPI.
  EXPECT_EQ("ExternalDPI must be in the range 1 to 1200, inclusive.",
            ErrorOf([] { CFlattenTransparencyParams(true, true, true, 150, 5000, true, 200); }));
}

TEST(ConversionSettings, GiveRulesMoreBitsAndKeepCopiesOfThem) {
  CLibrary const library;
  Object const rule = CSharp_new_ColorConvertActions();
  // The setter adds bits to those already there: 1 and 4 make 5, and the final 0 clears nothing.
  for (uint32_t const bits : {1u, 4u, 0u}) CSharp_ColorConvertActions_MustMatchAllAttrs_set(rule, bits);
  EXPECT_EQ(5u, uint32_t(CSharp_ColorConvertActions_MustMatchAllAttrs_get(rule)));
  EXPECT_EQ(0u, uint32_t(CSharp_ColorConvertActions_MustMatchAnyAttrs_get(rule)));

  Returned<CSharp_delete_ColorConvertActionsVector> const rules(CSharp_new_ColorConvertActionsVector());
  CSharp_ColorConvertActionsVector_Add(rules, rule);
  Object const params = CSharp_new_ColorConvertParams(rules);
  // Emptying the caller's vector must not reach the params, which still report one rule below.
  CSharp_ColorConvertActionsVector_Clear(rules);
  Returned<CSharp_delete_ColorConvertActionsVector> const kept(CSharp_ColorConvertParams_ColorConvActions_get(params));
  EXPECT_EQ(1u, CSharp_ColorConvertActionsVector_size(kept));
}

// The empty u"" literal gives its char16_t type to the narrow literals joined to it.
constexpr char16_t kXps[] = u"" TEST_DATA "/xps-packages/square.xps";

TEST(XpsConversion, MakesDocumentsThatNeverReplaceTheirSource) {
  CLibrary const library;
  auto const convert = [](WString const& path, CXPSConvertParams const& settings) {
    return ErrorOf([&] { CDocument(path, settings); });
  };
  constexpr char kNoSettings[] = "The specified .joboptions file does not exist!";
  // The settings are constructed outside ErrorOf, so it is the opening of the document that
  // complains. The path is empty too, which shows that the settings are checked before it. A
  // folder counts as no file.
  EXPECT_EQ(kNoSettings, convert(u"", CXPSConvertParams(u"/tmp/no such file")));
  EXPECT_EQ(kNoSettings, convert(u"", CXPSConvertParams(u"/tmp")));
  EXPECT_EQ("empty file name", convert(u"", {}));
  EXPECT_NE("none", convert(u"/tmp/no such file", {}));

  CDocument document(kXps, {});
  EXPECT_EQ(1, document.GetNumPages());
  EXPECT_EQ(kXps, document.GetFileName());
  // The document reports the name of its source, yet that does not count as a place to save to.
  EXPECT_EQ("Document does not have a saved filename",
            ErrorOf([&] { document.Save(SaveFlags::Full, static_cast<CProgressMonitor*>(nullptr), nullptr); }));
  // Naming the source explicitly does not help either when the flags ask for no full save.
  EXPECT_NE("none", ErrorOf([&] { document.Save(SaveFlags::None, kXps, nullptr, nullptr); }));
  // The process id keeps test runs at the same time from sharing a file.
  std::string const copy = "/tmp/conversions_test." + std::to_string(getpid()) + ".pdf";
  document.Save(SaveFlags::Full, StringToWString(copy), nullptr, nullptr);
  EXPECT_EQ(1, CDocument(StringToWString(copy)).GetNumPages());
  std::filesystem::remove(copy);
  // On Linux each write to /dev/full fails for lack of space, and that failure must reach the
  // caller.
  EXPECT_NE("none", ErrorOf([&] { document.Save(SaveFlags::Full, u"/dev/full", nullptr, nullptr); }));
}

TEST(XpsConversion, ServesAllThreads) {
  std::atomic<int> pages{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; i++) {
    threads.emplace_back([&] {
      // Each thread holds a library of its own while it converts. Eight threads with five
      // conversions of a one-page file add up to 40 in the atomic counter.
      CLibrary const library;
      for (int n = 0; n < 5; n++) pages += CDocument(kXps, {}).GetNumPages();
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(40, pages);
}

}  // namespace
