// Settings of the conversions.
#include <gtest/gtest.h>

#include "framework/library.h"
#include "services/conversion_params.h"
#include "tests/model/caller.h"

namespace {

TEST(ConversionSettings, KeepTheirValuesWhenOthersAreRefused) {
  CFlattenTransparencyParams params;
  struct {
    std::function<void(int32_t)> set;
    std::function<int32_t()> get;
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
    for (int32_t const wrong : {test.least - 1, test.most + 1}) {
      EXPECT_EQ(0u, ErrorOf([&] { test.set(wrong); }).find(test.message));
      EXPECT_EQ(test.first, test.get());
    }
    for (int32_t const right : {test.least, test.most}) {
      test.set(right);
      EXPECT_EQ(right, test.get());
    }
  }
  EXPECT_EQ("ExternalDPI must be in the range 1 to 1200, inclusive.",
            ErrorOf([] { CFlattenTransparencyParams(true, true, true, 150, 5000, true, 200); }));
}

TEST(ConversionSettings, GiveRulesMoreBitsAndKeepCopiesOfThem) {
  CLibrary const library;
  Object const rule = CSharp_new_ColorConvertActions();
  for (uint32_t const bits : {1u, 4u, 0u}) CSharp_ColorConvertActions_MustMatchAllAttrs_set(rule, bits);
  EXPECT_EQ(5u, uint32_t(CSharp_ColorConvertActions_MustMatchAllAttrs_get(rule)));
  EXPECT_EQ(0u, uint32_t(CSharp_ColorConvertActions_MustMatchAnyAttrs_get(rule)));

  Returned<CSharp_delete_ColorConvertActionsVector> const rules(CSharp_new_ColorConvertActionsVector());
  CSharp_ColorConvertActionsVector_Add(rules, rule);
  Object const params = CSharp_new_ColorConvertParams(rules);
  CSharp_ColorConvertActionsVector_Clear(rules);
  Returned<CSharp_delete_ColorConvertActionsVector> const kept(CSharp_ColorConvertParams_ColorConvActions_get(params));
  EXPECT_EQ(1u, CSharp_ColorConvertActionsVector_size(kept));
}

}  // namespace
