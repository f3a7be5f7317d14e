#include <array>
#include <cmath>
#include <memory>
#include <thread>
#include <vector>

#include "engine/api/brio_color.h"
#include "engine/api/raruziv_drawing.h"
#include "engine/color/profiles.h"
#include "tests/engine/support.h"
#include "tests/failing_memory.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace {

using namespace BrioColorHFT;

std::string BytesOf(CoreProfile profile) {
  uint32_t size = 0;
  EXPECT_EQ(EngineError::None, GetSize(profile, &size));
  std::string bytes(size, 0);
  EXPECT_EQ(EngineError::None, GetBytes(profile, bytes.data()));
  return bytes;
}

struct Held {
  explicit Held(ColorProfile code) { EXPECT_EQ(EngineError::None, ProfileFromCode(&profile, ProfileCode(code))); }
  ~Held() { ReleaseProfile(profile); }
  CoreProfile profile = nullptr;
};

// As browsers write some.
Profile WithEmptyName(Profile const& profile) {
  std::string bytes(profile->Bytes());
  std::string const empty("mluc\0\0\0\0\0\0\0\1\0\0\0\14enUS\0\0\0\0\0\0\0\34", 28);
  bytes.replace(bytes.rfind("desc"), empty.size(), empty);
  return OpenProfile(KeptBytes::Of(std::move(bytes)));
}

TEST(Profiles, KeepTheirColorsForOldPrograms) {
  Profile const rgb = BuiltInProfile(ProfileCode(ColorProfile::sRGB));
  std::vector<Profile> profiles{WithEmptyName(rgb)};
  for (ColorProfile const code : {ColorProfile::zqv9, ColorProfile::AS98, ColorProfile::GG22}) {
    profiles.push_back(BuiltInProfile(ProfileCode(code)));
  }
  for (Profile const& profile : profiles) {
    Profile const old = OlderProfile(profile);
    ASSERT_TRUE(old);
    EXPECT_EQ(old->Bytes()[8], 2);
    for (double const amount : {0.0, 0.1, 0.5, 1.0}) {
      double const color[] = {amount, 0.3, 1 - amount, 0};
      double wanted[3], found[3];
      IccTransform::Between(profile, rgb, RenderIntent::RelativeColorimetric, false)->Convert(color, wanted, 1);
      IccTransform::Between(old, rgb, RenderIntent::RelativeColorimetric, false)->Convert(color, found, 1);
      for (int i = 0; i < 3; i++) EXPECT_NEAR(wanted[i], found[i], 0.02) << old->Description() << ' ' << amount;
    }
  }
}

TEST(Profiles, EveryCodeHasOneOfItsFamily) {
  std::string const families =
      "Lab XYZ XYZ RGB RGB RGB RGB GRAYGRAYGRAYGRAYGRAYGRAYGRAYRGB RGB CMYKGRAYRGB CMYKCMYKRGB CMYKGRAYCMYKCMYK";
  for (int code = 1; code <= 26; code++) {
    Held const held(static_cast<ColorProfile>(code));
    uint32_t signature = 0;
    EXPECT_EQ(EngineError::None, GetColorSpace(held.profile, &signature));
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(signature >> shift);
    EXPECT_EQ(families.substr(4 * (code - 1), 4), text) << code;
  }
  CoreProfile profile;
  EXPECT_EQ(EngineError::BadArgument, ProfileFromCode(&profile, 0));
  EXPECT_EQ(EngineError::BadArgument, ProfileFromCode(&profile, FourCharacters("none")));
  EXPECT_EQ(nullptr, profile);
}

TEST(Profiles, GoThereAndBackAsBytes) {
  std::string bytes = BytesOf(Held(ColorProfile::zqv9).profile);
  CoreProfile profile;
  ASSERT_EQ(EngineError::None, ProfileFromBytes(&profile, bytes.data(), bytes.size()));
  EXPECT_EQ(bytes, BytesOf(profile));
  CoreProfileText description;
  ASSERT_EQ(EngineError::None, GetDescription(profile, &description));
  char buffer[6] = "?????";
  uint32_t length = 0;
  EXPECT_EQ(EngineError::None, GetDescriptionText(description, buffer, &length, 4));
  EXPECT_EQ(4u, length);
  EXPECT_STREQ("Coat?", buffer);
  ReleaseDescription(description);
  ReleaseProfile(profile);

  EXPECT_EQ(EngineError::BadArgument, ProfileFromBytes(&profile, bytes.data(), 100));
  EXPECT_EQ(EngineError::BadArgument, ProfileFromBytes(&profile, "no profile", 10));
  EXPECT_EQ(nullptr, profile);
}

TEST(Profiles, AreSmallForThoseWhoOnlyLook) {
  Profile const full = WorkingProfile(WorkingSpace::Cmyk), small = ProfileForViewing(full),
                rgb = WorkingProfile(WorkingSpace::Rgb);
  EXPECT_LT(small->Bytes().size(), full->Bytes().size() / 4);
  EXPECT_EQ(rgb, ProfileForViewing(rgb));
  auto const convert = [](Profile const& from, Profile const& to, std::array<double, 4> color) {
    std::array<double, 4> result{};
    IccTransform::Between(from, to, RenderIntent::RelativeColorimetric, false)->Convert(color.data(), result.data(), 1);
    return result;
  };
  constexpr std::array<double, 4> kInks[] = {{0, 0, 0, 0}, {1, 0, 0, 0}, {.3, .9, .1, 0}, {.2, .4, .6, .5}};
  for (auto const& inks : kInks) {
    std::array<double, 4> const seen = convert(full, rgb, inks), back = convert(rgb, full, seen);
    EXPECT_EQ(seen, convert(small, rgb, inks));
    std::array<double, 4> const nearly = convert(rgb, small, seen);
    for (size_t i = 0; i < 4; i++) EXPECT_NEAR(back[i], nearly[i], 0.06);
  }
}

// Little CMS forgets parts of what it has half made when memory runs out: these count as no leaks.
struct [[maybe_unused]] LostByLibraries {
#ifdef __SANITIZE_ADDRESS__
  __lsan::ScopedDisabler const disabler;
#endif
};

TEST(Profiles, ThatLackMemorySayNothingWrong) {
  std::string const bytes(WorkingProfile(WorkingSpace::Cmyk)->Bytes());
  auto const openNew = [&] { return OpenProfile(KeptBytes::Of(bytes + ' ')); };
  struct {
    char const* what;
    std::string (*ask)(Profile const& profile);
  } const kCases[] = {
      {"description", [](Profile const& profile) { return profile->Description(); }},
      {"for viewing", [](Profile const& profile) { return std::string(ProfileForViewing(profile)->Bytes()); }},
  };
  for (auto const& row : kCases) {
    std::string const expected = row.ask(openNew());
    for (FailingMemory memory; memory.Next();) {
      SCOPED_TRACE(std::string(row.what) + ", " + memory.Name());
      Profile const profile = openNew();
      std::string answer;
      EngineError const status = StatusOf([&] {
        LostByLibraries const lost;
        answer = memory.During([&] { return row.ask(profile); });
      });
      EXPECT_TRUE(status == EngineError::MemoryLimit || answer == expected);
    }
  }
}

TEST(WorkingSpaces, TakeOnlyProfilesOfTheirFamily) {
  ThrowErrors const handler;
  std::string const wide = BytesOf(Held(ColorProfile::AS98).profile), gray = BytesOf(Held(ColorProfile::DG10).profile);
  std::string const before = BytesOf(Held(ColorProfile::wRGB).profile);
  EXPECT_EQ(BytesOf(Held(ColorProfile::sRGB).profile), before);
  EXPECT_FAILS(BadArgument, RARuziv::SetRgbWorkingSpace(gray.data(), gray.size()));
  EXPECT_FAILS(BadArgument, RARuziv::SetCmykWorkingSpace(wide.data(), wide.size()));
  EXPECT_FAILS(BadArgument, RARuziv::SetGrayWorkingSpace(nullptr, 0));
  std::string head = wide.substr(0, 128) + std::string(4, 0);  // and no colors
  EXPECT_FAILS(BadArgument, RARuziv::SetRgbWorkingSpace(head.data(), head.size()));
  EXPECT_EQ(before, BytesOf(Held(ColorProfile::wRGB).profile));

  std::thread([&] {
    ASSERT_EQ(0, StartEngine());
    RARuziv::SetRgbWorkingSpace(wide.data(), wide.size());
    EXPECT_EQ(wide, BytesOf(Held(ColorProfile::wRGB).profile));
  }).join();
  EXPECT_EQ(before, BytesOf(Held(ColorProfile::wRGB).profile));
}

TEST(Conversions, AgreeWithTheInks) {
  Held const rgb(ColorProfile::sRGB), cmyk(ColorProfile::zqv9), gray(ColorProfile::GG22), xyz(ColorProfile::pXYZ);
  struct {
    CoreProfile from, to;
    ColorFormat fromFormat, toFormat;
    uint8_t color[4], result[4];
    int tolerance;
  } const cases[] = {
      {cmyk.profile, rgb.profile, ColorFormat::Cmyk, ColorFormat::Rgb, {}, {255, 255, 255}, 0},
      {rgb.profile, cmyk.profile, ColorFormat::Rgb, ColorFormat{FourCharacters("CMYK")}, {255, 255, 255}, {}, 2},
      {gray.profile, rgb.profile, ColorFormat::Gray, ColorFormat::Rgb, {128}, {128, 128, 128}, 2},
      {rgb.profile, gray.profile, ColorFormat::Rgb, ColorFormat::Gray, {255, 255, 255}, {255}, 0},
  };
  for (auto const& [from, to, fromFormat, toFormat, color, result, tolerance] : cases) {
    CoreTransform transform;
    ASSERT_EQ(EngineError::None, CreateTransform(&transform, from, to, RenderIntent::RelativeColorimetric));
    uint8_t few[4] = {};
    EXPECT_EQ(EngineError::None, Convert(transform, color, few, 1, fromFormat, toFormat));
    for (int i = 0; i < 4; i++) EXPECT_NEAR(result[i], few[i], tolerance);

    // Many colors take another way to nearly the same result.
    constexpr int kMany = 100000;
    std::string source(4 * kMany, 0), all(4 * kMany, 0);
    for (size_t i = 0; i < source.size(); i++) source[i] = static_cast<char>(i * 2654435761u >> 24);
    EXPECT_EQ(EngineError::None, Convert(transform, source.data(), all.data(), kMany, fromFormat, toFormat));
    std::string one(4, 0);
    CoreTransform exact;
    ASSERT_EQ(EngineError::None, CreateTransform(&exact, from, to, RenderIntent::RelativeColorimetric));
    Convert(exact, source.data(), one.data(), 1, fromFormat, toFormat);
    EXPECT_NEAR(static_cast<uint8_t>(one[0]), static_cast<uint8_t>(all[0]), 3);
    ReleaseTransform(exact);

    EXPECT_EQ(EngineError::BadArgument, Convert(transform, color, few, 1, ColorFormat::Lab, toFormat));
    ReleaseTransform(transform);
  }
  CoreTransform transform;
  EXPECT_EQ(EngineError::BadArgument, CreateTransform(&transform, xyz.profile, rgb.profile, RenderIntent::Perceptual));
  EXPECT_EQ(EngineError::BadArgument, CreateTransform(&transform, nullptr, rgb.profile, RenderIntent::Perceptual));
  EXPECT_EQ(nullptr, transform);
}

}  // namespace
