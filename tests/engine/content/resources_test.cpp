/*
 * Checks the color profiles, fonts and character maps that lie under RESOURCES_DIR. Little CMS
 * opens the profiles, and known colors are sent through them, with doubles on both sides. One test
 * compares each profile with expected XYZ values, another sends grays to ink and back, and the
 * last looks only at the sizes of the other files.
 */
#include <gtest/gtest.h>
#include <lcms2.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <memory>
#include <string>

namespace {

using Profile = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
using Transform = std::unique_ptr<void, decltype(&cmsDeleteTransform)>;

// A profile that can't be opened comes back as null, for which the deleter is not called.
Profile Open(std::string const& code) {
  return {cmsOpenProfileFromFile((RESOURCES_DIR "/Color/Profiles/" + code + ".icc").c_str(), "r"), cmsCloseProfile};
}

Transform Convert(Profile const& from, Profile const& to, cmsUInt32Number flags = 0) {
  // A size of 0 together with the float flag means doubles in Little CMS, so the colors can be
  // plain arrays of double.
  auto format = [](Profile const& profile) { return cmsFormatterForColorspaceOfProfile(profile.get(), 0, true); };
  // The relative intent maps white to white, so bare paper comes out as the D50 white 0.9642, 1,
  // 0.8249. Without optimization the library computes through the profile itself instead of a
  // faster approximation.
  return {cmsCreateTransform(from.get(), format(from), to.get(), format(to), INTENT_RELATIVE_COLORIMETRIC,
                             flags | cmsFLAGS_NOOPTIMIZE),
          cmsDeleteTransform};
}

// The expected colors are the published ones of each space, as seen under D50.
TEST(Resources, ProfilesMeanTheColorsOfTheirSpaces) {
  // The color has room for four channels, and the transform reads as many as the profile has. RGB
  // and gray go from 0 to 1, inks from 0 to 100. For GG18 a gray of 0.5 gives Y = 0.5^1.8 = 0.2872
  // and X = 0.2872*0.9642 = 0.2769; for DG20 half a tone gives Y = 1-(0.5+0.2) = 0.30.
  struct Row {
    char const* code;
    cmsColorSpaceSignature family;
    std::array<double, 4> color;
    std::array<double, 3> xyz;
  } const rows[] = {
      {"sRGB", cmsSigRgbData, {1, 0, 0}, {0.4361, 0.2225, 0.0139}},
      {"sRGB", cmsSigRgbData, {0, 1, 0}, {0.3851, 0.7169, 0.0971}},
      {"sRGB", cmsSigRgbData, {0.5, 0.5, 0.5}, {0.2064, 0.2140, 0.1766}},
      {"sRGB", cmsSigRgbData, {0.03, 0.03, 0.03}, {0.00224, 0.00232, 0.00192}},
      {"aRGB", cmsSigRgbData, {0, 1, 0}, {0.3397, 0.6726, 0.1134}},
      {"aRGB", cmsSigRgbData, {0.5, 0.5, 0.5}, {0.2769, 0.2872, 0.2369}},
      {"AS98", cmsSigRgbData, {0, 1, 0}, {0.2052, 0.6257, 0.0609}},
      {"AS98", cmsSigRgbData, {0.5, 0.5, 0.5}, {0.2099, 0.2177, 0.1796}},
      {"cmat", cmsSigRgbData, {0, 1, 0}, {0.3209, 0.6581, 0.1088}},
      {"cmat", cmsSigRgbData, {0.5, 0.5, 0.5}, {0.2769, 0.2872, 0.2369}},
      {"GG18", cmsSigGrayData, {0.5}, {0.2769, 0.2872, 0.2369}},
      {"GG22", cmsSigGrayData, {0.5}, {0.2099, 0.2177, 0.1796}},
      // Half a tone plus its gain covers that much of the paper.
      {"DG10", cmsSigGrayData, {0.5}, {0.3857, 0.40, 0.3300}},
      {"DG15", cmsSigGrayData, {0.5}, {0.3375, 0.35, 0.2887}},
      {"DG20", cmsSigGrayData, {0.5}, {0.2893, 0.30, 0.2475}},
      {"DG25", cmsSigGrayData, {0.5}, {0.2411, 0.25, 0.2062}},
      {"DG30", cmsSigGrayData, {0.5}, {0.1928, 0.20, 0.1650}},
      {"LD50", cmsSigLabData, {50, 0, 0}, {0.1776, 0.1842, 0.1519}},
      {"pXYZ", cmsSigXYZData, {0.3, 0.4, 0.2}, {0.3, 0.4, 0.2}},
      // The paper, and measured patches relative to it.
      {"zqv9", cmsSigCmykData, {0, 0, 0, 0}, {0.9642, 1.0, 0.8249}},
      {"zqv9", cmsSigCmykData, {100, 0, 0, 0}, {0.2095, 0.3203, 0.6616}},
      {"zqv9", cmsSigCmykData, {60, 45, 45, 40}, {0.1104, 0.1186, 0.1072}},
  };
  Profile const xyz{cmsCreateXYZProfile(), cmsCloseProfile};
  for (Row const& row : rows) {
    SCOPED_TRACE(row.code);
    Profile const profile = Open(row.code);
    ASSERT_TRUE(profile);
    // The family also decides the format in Convert, so a profile of the wrong kind would read the
    // color with other channels.
    EXPECT_EQ(cmsGetColorSpace(profile.get()), row.family);
    Transform const transform = Convert(profile, xyz);
    ASSERT_TRUE(transform);
    std::array<double, 3> result;
    cmsDoTransform(transform.get(), row.color.data(), result.data(), 1);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(result[i], row.xyz[i], 0.0008) << i;
  }
}

TEST(Resources, GraysSurviveTheWayToInkAndBackWithinTheInkLimit) {
  Profile const rgb = Open("sRGB"), cmyk = Open("zqv9");
  // Black point compensation is used both ways, so that the darkest ink stands for black; without
  // it the dark grays would run together on the way to ink.
  Transform const toInk = Convert(rgb, cmyk, cmsFLAGS_BLACKPOINTCOMPENSATION);
  Transform const back = Convert(cmyk, rgb, cmsFLAGS_BLACKPOINTCOMPENSATION);
  ASSERT_TRUE(toInk && back);
  // Starts at the most there can be, as black ink may only get less or stay equal while the gray
  // gets lighter.
  double lastBlack = 100;
  // A sixteenth is exact in binary, so the sum reaches 1 without rounding and the check for white
  // below does run.
  for (double gray = 0; gray <= 1; gray += 1.0 / 16) {
    std::array<double, 3> const color{gray, gray, gray};
    std::array<double, 3> result;
    std::array<double, 4> ink;
    cmsDoTransform(toInk.get(), color.data(), ink.data(), 1);
    cmsDoTransform(back.get(), ink.data(), result.data(), 1);
    for (double value : result) EXPECT_NEAR(value, gray, 0.025);
    // Inks are in percent, so four of them could add up to 400.
    EXPECT_LE(ink[0] + ink[1] + ink[2] + ink[3], 301);
    EXPECT_LE(ink[3], lastBlack);
    lastBlack = ink[3];
    if (gray == 1) {
      // White must leave the paper bare, apart from rounding.
      EXPECT_LT(*std::max_element(ink.begin(), ink.end()), 0.1);
    }
  }
}

TEST(Resources, FontsAndCMapsAreDelivered) {
  // A missing file makes file_size throw, which fails the test; the size catches files that are
  // empty or mere stubs.
  for (char const* name :
       {"Font/LiberationSans-Regular.ttf", "Font/LiberationSans-BoldItalic.ttf", "Font/LiberationSerif-Regular.ttf",
        "Font/LiberationMono-Regular.ttf", "Font/PlainSymbols.ttf", "Font/PlainDingbats.ttf", "Font/wqy-microhei.ttc",
        "CMap/UniJIS-UTF16-H", "CMap/Adobe-Japan1-UCS2", "Unicode/glyphlist.txt", "Unicode/zapfdingbats.txt"})
    EXPECT_GT(std::filesystem::file_size(std::string(RESOURCES_DIR "/") + name), 1000u) << name;
}

}  // namespace
