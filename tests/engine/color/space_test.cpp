/*
 * Checks how color spaces are read from PDF objects and how their colors are converted to an
 * output profile, to inks or to bytes for images. SpaceFile puts the text of a space into a file
 * next to the functions and profiles it may refer to; ColorSpace::From reads it, To gives a
 * conversion for an output, and the results are compared with known colors or with each other.
 * Further tests cover refusal, equality, caching and a lack of memory. The last group goes through
 * the calls that outside callers use, where spaces, colors and graphics states pass as handles and
 * records. The working profiles are shared state, so the test that changes one has to put it back.
 */
#include "engine/color/color_space.h"

#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "engine/api/raruziv_drawing.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/atom.h"
#include "engine/base/number.h"
#include "engine/color/color.h"
#include "engine/color/profile_space.h"
#include "engine/color/profiles.h"
#include "engine/objects/temporary_store.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"
#include "tests/failing_memory.h"

namespace {

Profile Known(ColorProfile code) { return BuiltInProfile(ProfileCode(code)); }

// The length comes from the data, so the bytes of a profile pass whole even when there are zeros
// among them.
std::string Stream(std::string const& entries, std::string_view data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + std::string(data) + "\nendstream";
}

// A file with the space as object 2 and with what the spaces of these tests refer to.
struct SpaceFile {
  // The position in this list is the object number that the spaces in the tests refer to. The text
  // under test is object 2; a helper inserted before others would shift all references behind it,
  // so new ones belong at the end.
  explicit SpaceFile(std::string const& text)
      : store(OpenPdf(MakePdf({
            "<</Type/Catalog>>", text,
            "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 0.5 0]>>",  // 3: a tint of CMYK
            "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 0]>>",        // 4: of RGB
            "<</FunctionType 2/Domain[0 1]/N 1/C0[100 0 0]/C1[50 60 -40]>>",  // 5: of Lab
            Stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]", "{ 0 exch 0 exch }"),
            Stream("/N 3", Known(ColorProfile::sRGB)->Bytes()),  // 7
            Stream("/N 3", "no profile"),                        // 8
            Stream("/N 3/Alternate[/CalRGB<</WhitePoint[0.9505 1 1.089]/Gamma[2.2 2.2 2.2]/Matrix[0.4124 0.2126 0.0193 "
                   "0.3576 0.7152 0.1192 0.1805 0.0722 0.9505]>>]",
                   ""),                                                           // 9
            Stream("/N 4", Known(ColorProfile::sRGB)->Bytes()),                   // 10: for other colors than it says
            Stream("/N 4", Known(ColorProfile::zqv9)->Bytes()),                   // 11
            "[/ICCBased 13 0 R]", Stream("/N 3/Alternate 12 0 R", "no profile"),  // 13: within itself
            "[/Separation/Spot 14 0 R 3 0 R]",                                    // 14: the same
            Stream("/N 3/Range[0 100 -128 127 -128 127]", Known(ColorProfile::LD50)->Bytes()),  // 15
            Stream("/N 3", Known(ColorProfile::LD50)->Bytes()),                                 // 16
        }))) {}
  // The caller gets an object that belongs to the store below, so the SpaceFile has to outlive its
  // use.
  QorObj Object() const { return store->FindByNumber(2); }

  std::unique_ptr<ObjectStore> store;
};

// Converts one color given as numbers. The conversion says how many results there are; the caller
// has to pass as many components as the space has.
std::vector<double> Convert(ColorSpace const& space, ColorOutput const& output, std::vector<double> const& color) {
  Conversion const conversion = space.To(output);
  std::vector<double> result(conversion->Outputs());
  conversion->Convert(color.data(), result.data(), 1);
  return result;
}

TEST(ColorSpace, ColorsOfEveryFamilyReachTheScreen) {
  constexpr double kStep = 1 / 255.0;
  struct {
    char const* space;
    // Some inputs are chosen to meet at mid-gray: 0.2140 is the linear light of 0.5 in sRGB, and
    // 53.585 is the lightness of the byte 128, which is within one step of 0.5. A component
    // outside its limits is clipped, as the 1.5 of DeviceRGB is to 1, and the fourth component of
    // DeviceRGBA leaves the result alone.
    std::vector<double> color, rgb;
    double tolerance;
  } const cases[] = {
      {"/DeviceGray", {0.3}, {0.3, 0.3, 0.3}, 0},
      {"/DeviceRGB", {0.1, 0.2, 1.5}, {0.1, 0.2, 1}, 0},
      {"[/DeviceRGB]", {0.1, 0.2, 0.3}, {0.1, 0.2, 0.3}, 0},
      {"/DeviceRGBA", {0.1, 0.2, 0.3, 0.5}, {0.1, 0.2, 0.3}, 0},
      {"/DeviceCMYK", {0, 0, 0, 0}, {1, 1, 1}, kStep},
      {"/CalCMYK", {0, 0, 0, 0}, {1, 1, 1}, kStep},
      {"[/CalGray<</WhitePoint[0.9505 1 1.089]/Gamma 2.2>>]", {0.5}, {0.5, 0.5, 0.5}, 2 * kStep},
      {"[/CalGray<</WhitePoint[0.9505 1 1.089]>>]", {0.2140}, {0.5, 0.5, 0.5}, kStep},
      {"[/CalRGB<</WhitePoint[0.9505 1 1.089]/Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 "
       "0.9505]>>]",
       {0.2140, 0, 1},
       {0.5, 0, 1},
       kStep},
      {"[/Lab<</WhitePoint[0.9642 1 0.8249]>>]", {53.585, 0, 0}, {0.5, 0.5, 0.5}, kStep},
      {"[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-50 50 -50 50]>>]", {100, 70, 0}, {1, 0.848, 1}, kStep},  // clipped
      {"/Lab", {53.585, 0, 0}, {0.5, 0.5, 0.5}, kStep},
      {"[/ICCBased 15 0 R]", {53.585, 0, 0}, {0.5, 0.5, 0.5}, kStep},
      {"[/ICCBased 16 0 R]", {53.585, 0, 0}, {0.5, 0.5, 0.5}, kStep},
      {"[/ICCBased 7 0 R]", {0.1, 0.2, 0.3}, {0.1, 0.2, 0.3}, 0},
      {"[/ICCBased 8 0 R]", {0.1, 0.2, 0.3}, {0.1, 0.2, 0.3}, 0},      // as the device's
      {"[/ICCBased 9 0 R]", {0.5, 0.6, 1}, {0.5, 0.6, 1}, 2 * kStep},  // as the alternate's
      {"[/ICCBased 10 0 R]", {0, 0, 0, 0}, {1, 1, 1}, kStep},          // as the device's
      {"[/Indexed/DeviceRGB 1 <FF000033CC00>]", {1}, {0.2, 0.8, 0}, 1e-9},
      {"[/I/RGB 200 <FF000033CC00>]", {200}, {0, 0, 0}, 0},  // a short table
      {"[/Indexed/Lab 0 <80807F>]", {0}, {0.47, 0.47, 0.47}, 0.01},
      {"[/Separation/Spot/DeviceRGB 4 0 R]", {0.5}, {1, 0.5, 0.5}, 0},
      {"[/Separation/Spot[/Lab<</WhitePoint[0.9642 1 0.8249]>>]5 0 R]", {0}, {1, 1, 1}, kStep},
      {"[/DeviceN[/A/Spot]/DeviceCMYK 6 0 R]", {0, 0}, {1, 1, 1}, kStep},
  };
  ColorOutput const screen{Known(ColorProfile::sRGB)};
  for (auto const& c : cases) {
    SCOPED_TRACE(c.space);
    // Objects 8 and 10 hold no profile that fits their "N", so their colors are taken as those of
    // the device space with as many components; object 9 names an alternate, which then counts. An
    // index beyond the end of a short table gives zeros.
    SpaceFile const file(c.space);
    Ref<ColorSpace> const space = ColorSpace::From(file.Object());
    // Has to hold before Convert, which would otherwise read past the end of the color.
    ASSERT_EQ(c.color.size(), static_cast<size_t>(space->Components()));
    std::vector<double> const rgb = Convert(*space, screen, c.color);
    // The small addition leaves room for rounding in the cases whose tolerance is 0.
    for (int i = 0; i < 3; i++) EXPECT_NEAR(c.rgb[i], rgb[i], c.tolerance + 1e-12) << i;
  }
}

TEST(ColorSpace, ConversionsThatLackedMemoryWorkLater) {
  // Each round makes a new file, space and conversion, so nothing worked out in an earlier round
  // can hide a request for memory that ought to fail in this one.
  for (FailingMemory memory; memory.Next();) {
    SCOPED_TRACE(memory.Name());
    SpaceFile const file("[/Separation/Spot/DeviceRGB 4 0 R]");
    Conversion const conversion = ColorSpace::From(file.Object())->To({Known(ColorProfile::AS98)});
    uint8_t const tint = 255;
    std::array<uint8_t, 3> first, second;
    // Failures are confined to this first conversion; setting up the file and the space is outside
    // During. What is in first afterwards is not looked at, as a failed call may have left it
    // unwritten.
    EngineError const status = StatusOf([&] { memory.During([&] { conversion->Convert(&tint, first.data(), 1); }); });
    EXPECT_EQ(memory.HasFailed() ? EngineError::MemoryLimit : EngineError::None, status);
    // The same conversion again, now with memory: whatever the failed call left half done must not
    // spoil it. The byte 255 is the full tint, which function 4 turns into pure red, and red in
    // the output's profile is 219, 2, 0.
    conversion->Convert(&tint, second.data(), 1);
    EXPECT_EQ((std::array<uint8_t, 3>{219, 2, 0}), second);
  }
}

// Numbers, bytes and words are worked out in different ways.
TEST(ColorSpace, SamplesGiveWhatNumbersGive) {
  ColorOutput const outputs[] = {{Known(ColorProfile::sRGB)}, {Known(ColorProfile::zqv9)}, {Known(ColorProfile::GG22)}};
  for (char const* const text :
       {"/DeviceGray", "/DeviceRGB", "/DeviceCMYK", "/LabA", "/DeviceRGBA",
        "[/CalGray<</WhitePoint[0.9505 1 1.089]/Gamma 2.2>>]", "[/Lab<</WhitePoint[0.9642 1 0.8249]>>]",
        "[/ICCBased 7 0 R]", "[/ICCBased 11 0 R]", "[/ICCBased 15 0 R]", "[/ICCBased 16 0 R]",
        "[/Separation/Spot/DeviceCMYK 3 0 R]", "[/Separation/Spot[/Lab<</WhitePoint[0.9642 1 0.8249]>>]5 0 R]",
        "[/DeviceN[/A/Spot]/DeviceCMYK 6 0 R]"}) {
    SpaceFile const file(text);
    Ref<ColorSpace> const space = ColorSpace::From(file.Object());
    int const inputs = space->Components();
    constexpr int kCount = 1000;
    std::vector<uint8_t> bytes(kCount * inputs);
    std::vector<uint16_t> words;
    std::vector<double> numbers;
    uint32_t random = 1;
    for (size_t i = 0; i < bytes.size(); i++) {
      // Every third color repeats the one before it.
      bytes[i] =
          i / inputs % 3 == 2 ? bytes[i - inputs] : static_cast<uint8_t>((random = random * 1103515245 + 12345) >> 24);
      // 255 * 257 is 65535, so the word is exactly the same fraction of its range as the byte.
      words.push_back(static_cast<uint16_t>(bytes[i] * 257));
      Limits const& limits = space->ComponentLimits()[i % inputs];
      // Numbers lie within the limits of their component, not between 0 and 1: for limits of -100
      // and 100, the byte 51 is a fifth of the way and becomes -60.
      numbers.push_back(limits.low + bytes[i] / 255.0 * (limits.high - limits.low));
    }
    for (ColorOutput const& output : outputs) {
      Conversion const conversion = space->To(output);
      size_t const size = kCount * conversion->Outputs();
      std::vector<uint8_t> fromBytes(size);
      std::vector<uint16_t> fromWords(size);
      // The conversion of numbers is the yardstick; bytes and words are measured against it.
      std::vector<double> fromNumbers(size);
      conversion->Convert(bytes.data(), fromBytes.data(), kCount);
      conversion->Convert(words.data(), fromWords.data(), kCount);
      conversion->Convert(numbers.data(), fromNumbers.data(), kCount);
      // Where colors leave what the output can show, straight lines between known colors are off the most.
      double error = 0;
      int farOff = 0;
      for (size_t i = 0; i < size; i++) {
        // All three are brought to the scale of a byte, and the worse of the two samples counts.
        double const difference = std::max(std::abs(fromBytes[i] - fromNumbers[i] * 255),
                                           std::abs(fromWords[i] / 257.0 - fromNumbers[i] * 255));
        error += difference / static_cast<double>(size);
        // Counts results that are off by more than four steps of a byte.
        farOff += difference > 4;
      }
      // On average a result may be off by less than one step, and fewer than one in twenty by more
      // than four. A mean alone could hide a few colors that are quite wrong, and a count alone a
      // small shift in all of them.
      EXPECT_LT(error, 0.8) << text << " to " << output.profile->Components();
      EXPECT_LT(farOff, size / 20) << text << " to " << output.profile->Components();
    }
  }
}

TEST(ColorSpace, ImagesMayDecodeTheirSamples) {
  SpaceFile const file("[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-100 100 -100 100]>>]");
  Ref<ColorSpace> const lab = ColorSpace::From(file.Object());
  struct {
    Ref<ColorSpace> space;
    int component, bits;
    Limits decode;
    // The byte for raw sample 0, 1 and so on, after decoding. With 2 bits and a decode from 0 to 1
    // the four samples are spread to 0, 85, 170 and 255. With 4 bits and a decode from 0 to 2,
    // sample 1 is 2/15, which is 34. In the Lab case, sample 1 decodes to 0, the middle of -100 to
    // 100, hence 128. For an indexed space the byte is the index itself and is not spread.
    std::vector<int> bytes;  // of the first samples
  } const cases[] = {
      {ColorSpace::Device(1), 0, 8, {0, 1}, {0, 1, 2}},
      {ColorSpace::Device(1), 0, 1, {1, 0}, {255, 0}},
      {ColorSpace::Device(4), 3, 2, {0, 1}, {0, 85, 170, 255}},
      {ColorSpace::Device(1), 0, 4, {0, 2}, {0, 34}},
      {lab, 1, 1, {-100, 0}, {0, 128}},
      {ColorSpace::From(SpaceFile("[/Indexed/DeviceRGB 3 (123)]").Object()), 0, 2, {0, 3}, {0, 1, 2, 3}},
      {ColorSpace::From(SpaceFile("[/Indexed/DeviceRGB 3 (123)]").Object()), 0, 1, {3, 0}, {3, 0}},
  };
  for (auto const& c : cases) {
    // The indexed spaces are used here after the temporary files they came from are gone. The
    // table has 256 entries whatever the number of bits; those beyond the listed ones are not
    // checked.
    std::array<uint8_t, 256> const table = c.space->SampleBytes(c.component, c.bits, c.decode);
    EXPECT_EQ(c.bytes, std::vector<int>(table.begin(), table.begin() + c.bytes.size())) << c.bits;
  }
}

TEST(ColorSpace, KnowsItsInks) {
  struct {
    char const* space;
    std::vector<char const*> inks;
    // An RGB space has no inks and its color comes back unchanged. The index 1 is looked up first:
    // its entry FF33 gives the amounts 1 and 0.2. A process component called K in the file is
    // reported as "Black", the name it has in DeviceCMYK, too.
    std::vector<double> color, amounts;
  } const cases[] = {
      {"/DeviceRGB", {}, {0, 1, 0}, {0, 1, 0}},
      {"/DeviceCMYK", {"Cyan", "Magenta", "Yellow", "Black"}, {0, 1, 0, 0.5}, {0, 1, 0, 0.5}},
      {"[/Separation/All/DeviceCMYK 3 0 R]", {"All"}, {0.5}, {0.5}},
      {"[/DeviceN[/A/Spot]/DeviceCMYK 6 0 R]", {"A", "Spot"}, {0.5, 1}, {0.5, 1}},
      {"[/DeviceN[/K/Spot]/DeviceCMYK 6 0 R<</Process<</ColorSpace/DeviceCMYK/Components[/C/M/Y/K]>>>>]",
       {"Black", "Spot"},
       {0.5, 1},
       {0.5, 1}},
      {"[/Indexed[/DeviceN[/A/Spot]/DeviceCMYK 6 0 R]1<0000FF33>]", {"A", "Spot"}, {1}, {1, 0.2}},
  };
  for (auto const& c : cases) {
    SpaceFile const file(c.space);
    Ref<ColorSpace> const space = ColorSpace::From(file.Object());
    std::vector<Atom> inks;
    // Names are compared as atoms and in order, since the amounts below follow the order of the
    // inks.
    for (char const* const ink : c.inks) inks.push_back(MakeAtom(ink));
    EXPECT_EQ(inks, space->Inks()) << c.space;
    std::vector<double> amounts(space->ToInks()->Outputs());
    space->ToInks()->Convert(c.color.data(), amounts.data(), 1);
    EXPECT_EQ(c.amounts, amounts) << c.space;
  }

  SpaceFile const file("[/DeviceN[/A/Spot]/DeviceCMYK 6 0 R<</Colorants<</Spot[/Separation/Spot/DeviceRGB 4 0 R]>>>>]");
  Ref<ColorSpace> const space = ColorSpace::From(file.Object());
  // "Colorants" describes Spot but not A, and an ink without a description has no space of its
  // own.
  EXPECT_FALSE(space->SpaceOfInk(MakeAtom("A")));
  // The full amount of Spot is worked out by its own tint, function 4 over DeviceRGB, and not by
  // the CMYK tint of the DeviceN space around it.
  EXPECT_EQ((std::vector<double>{1, 0, 0}),
            Convert(*space->SpaceOfInk(MakeAtom("Spot")), {Known(ColorProfile::sRGB)}, {1}));
}

TEST(ColorSpace, DeviceColorsAreWhatThePageAndTheThreadSay) {
  SpaceFile const file("[/ICCBased 9 0 R]"), indexed("[/Indexed/DeviceRGB 0 <808080>]");
  ColorOutput output{Known(ColorProfile::AS98)};
  // The red component of pure green. It is above 0 because the output's green is stronger than the
  // one converted, so some red has to be mixed in.
  double const plain = Convert(*ColorSpace::Device(3), output, {0, 1, 0})[0];
  EXPECT_NEAR(0.565, plain, 0.01);  // sRGB's green in a wider space

  // Object 9 describes nearly the same RGB as sRGB does. As the page's default it decides what
  // DeviceRGB means, so the result stays where it was although the working profile changes next.
  output.defaults.rgb = ColorSpace::From(file.Object());
  // The working profile outlives this test and has to be put back. The checks in between are
  // EXPECT and not ASSERT, so a failing one does not skip the line that does so.
  Profile const before = WorkingProfile(WorkingSpace::Rgb);
  SetWorkingProfile(WorkingSpace::Rgb, output.profile);
  EXPECT_NEAR(plain, Convert(*ColorSpace::Device(3), output, {0, 1, 0})[0], 0.01);
  output.defaults.rgb = {};
  // Without a default the working profile counts. It is now the output's own, so the color passes
  // unchanged and its red is exactly 0.
  EXPECT_EQ(0, Convert(*ColorSpace::Device(3), output, {0, 1, 0})[0]);
  EXPECT_EQ(128 / 255.0, Convert(*ColorSpace::From(indexed.Object()), output, {0})[0]);
  SetWorkingProfile(WorkingSpace::Rgb, before);
  // The same object read under the earlier profile must not keep the palette worked out for the
  // changed one; its 128 is converted again.
  EXPECT_NE(128 / 255.0, Convert(*ColorSpace::From(indexed.Object()), output, {0})[0]);

  // Gray is black ink alone, and black ink remains so on its way through an archive, which has a smaller profile.
  Profile const press = Known(ColorProfile::zqv9);
  // Gray 0.25 becomes 1 - 0.25 = 0.75 of black and nothing of the other inks, compared exactly.
  EXPECT_EQ((std::vector<double>{0, 0, 0, 0.75}), Convert(*ColorSpace::Device(1), {press}, {0.25}));
  Ref<ColorSpace> const archived = SpaceOfProfile(TemporaryStore().Handle(), ProfileForViewing(press));
  EXPECT_EQ((std::vector<double>{0, 0, 0, 0.75}), Convert(*archived, {press}, {0, 0, 0, 0.75}));
}

TEST(ColorSpace, RefusesWhatIsNone) {
  // Among these, object 12 has a profile whose alternate is object 12 again, and object 14 is its
  // own alternate; reading must end with an error and not go round forever. An indexed space may
  // rest neither on a pattern nor on another indexed one, and a separation not on a pattern.
  for (char const* const text :
       {"null", "(text)", "/Gray", "[]", "[/Nothing 1]", "[2 0 R]", "[/ICCBased<</N 3>>]", "[/ICCBased 12 0 R]",
        "12 0 R", "14 0 R", "[/Pattern[/Indexed 14 0 R 1 (abc)]]", "[/Indexed/Pattern 1 ()]",
        "[/Indexed[/Indexed/DeviceRGB 1 ()]1 ()]", "[/Separation/Spot/Pattern 3 0 R]", "[/DeviceN[]/DeviceCMYK 3 0 R]",
        "[/Separation/Spot]"}) {
    SpaceFile const file(text);
    EXPECT_FAILS(BadArgument, ColorSpace::From(file.Object())) << text;
  }
  // These are spaces, but nobody knows what their colors are.
  for (char const* const text : {"/Pattern", "[/Separation/Spot/DeviceCMYK 4 0 R]", "[/Separation/Spot/DeviceRGB null]",
                                 "[/DeviceN[/A/B/C]/DeviceCMYK 6 0 R]"}) {
    SpaceFile const file(text);
    // Reading succeeds and the failure comes with To. Function 4 gives three numbers where
    // DeviceCMYK needs four, and function 6 takes two inputs where there are three inks. Such a
    // space can still be asked for its components or its inks.
    Ref<ColorSpace> const space = ColorSpace::From(file.Object());
    EXPECT_FAILS(BadArgument, space->To({Known(ColorProfile::sRGB)})) << text;
  }
}

TEST(ColorSpace, IsReadAgainWhenItHasChanged) {
  SpaceFile const file("[/Separation/Spot/DeviceRGB 4 0 R]");
  ColorOutput const screen{Known(ColorProfile::sRGB)};
  Ref<ColorSpace> const space = ColorSpace::From(file.Object());
  // As long as nothing has changed, reading the same object again gives the very same space and
  // not a copy.
  EXPECT_EQ(space, ColorSpace::From(file.Object()));
  EXPECT_EQ((std::vector<double>{1, 0, 0}), Convert(*space, screen, {1}));
  // The change is two references away from the space's own object, in the function's "C1", and
  // must be noticed all the same. The full tint becomes 0 0 0 instead of 1 0 0.
  PutItem(GetEntry(file.store->FindByNumber(4), MakeAtom("C1")), 0, NewInteger({}, 0));
  EXPECT_EQ((std::vector<double>{0, 0, 0}), Convert(*ColorSpace::From(file.Object()), screen, {1}));
  // A space already handed out keeps the colors it was read with, so work in progress does not
  // change halfway.
  EXPECT_EQ((std::vector<double>{1, 0, 0}), Convert(*space, screen, {1}));
}

TEST(ColorSpace, EqualsOneWithTheSameColors) {
  char const* const texts[] = {"/DeviceRGB",
                               "[/DeviceRGB]",
                               "/DeviceCMYK",
                               "[/ICCBased 7 0 R]",
                               "[/ICCBased 8 0 R]",
                               "[/Indexed/DeviceRGB 1 (123456)]",
                               "[/Indexed/DeviceRGB 1 (123457)]",
                               "[/Separation/Spot/DeviceRGB 4 0 R]",
                               "[/Separation/Dot/DeviceRGB 4 0 R]"};
  // Two separate files for each text, so that equality has to come from the contents and not from
  // being the same object.
  std::vector<std::unique_ptr<SpaceFile>> files, others;
  for (char const* const text : texts) {
    files.push_back(std::make_unique<SpaceFile>(text));
    others.push_back(std::make_unique<SpaceFile>(text));
  }
  for (size_t i = 0; i < files.size(); i++) {
    for (size_t j = 0; j < others.size(); j++) {
      Ref<ColorSpace> const a = ColorSpace::From(files[i]->Object()), b = ColorSpace::From(others[j]->Object());
      // The first two texts are two ways to write one space; otherwise a text equals just itself.
      // One byte of a palette or the name of an ink makes a difference. So does the useless
      // profile of object 8, although its colors convert as those of DeviceRGB do. Each pair is
      // tried in both directions.
      EXPECT_EQ(i == j || (i < 2 && j < 2), a->Equals(*b)) << texts[i] << texts[j];
    }
  }
}

// ---- As callers have them -------------------------------------------------------------------------------------------

std::string ObjectText(CoreColorSpace space) {
  QorObj object;
  ZURIdidRead::GetColorSpaceObject(space, &object);
  return TextOf(object);
}

TEST(ColorSlots, MakeSpacesFromRecords) {
  ThrowErrors const handler;
  // The call takes the address of the pointer to the record, not the pointer itself.
  auto const make = [](char const* family, void const* record) {
    return ZURIdidWrite::CreateColorSpace(MakeAtom(family), &record);
  };
  SpaceFile const file("/DeviceRGB");
  CoreColorSpace const rgb = ZURIdidWrite::CreateNamedColorSpace(MakeAtom("DeviceRGB"));

  CoreCalGrayRecord gray{{0.95f, 1, 1.09f}, {0, 0, 0}, 2.2f};
  CoreColorSpace const calGray = make("CalGray", &gray);
  EXPECT_EQ("[/CalGray<</WhitePoint[0.95 1 1.09]/BlackPoint[0 0 0]/Gamma 2.2>>]", ObjectText(calGray));

  uint8_t const table[] = {1, 2, 3, 255, 254, 253};
  CoreIndexedRecord indexed;
  // A highest index of 1 means two entries of three components each, which are the six bytes of
  // the table.
  indexed.base = rgb, indexed.highestIndex = 1, indexed.table = table, indexed.tableLength = sizeof table;
  CoreColorSpace const space = make("Indexed", &indexed);
  EXPECT_EQ(1, ZURIdidRead::GetComponentCount(space));
  EXPECT_EQ(1, ZURIdidRead::GetHighestIndex(space));
  EXPECT_EQ(3, ZURIdidRead::GetBaseComponentCount(space));
  // GetPalette is not told the room there is; the caller works it out from the highest index and
  // the components of the base, here 2 * 3.
  uint8_t palette[6] = {};
  ZURIdidRead::GetPalette(space, palette);
  EXPECT_TRUE(std::equal(table, table + 6, palette));
  // One more than the 255 that an index of one byte can reach.
  indexed.highestIndex = 256;
  EXPECT_FAILS(BadArgument, make("Indexed", &indexed));

  CoreSeparationRecord separation;
  separation.colorant = MakeAtom("Spot"), separation.alternate = rgb,
  separation.tintFunction = file.store->FindByNumber(4);
  CoreColorSpace const spot = make("Separation", &separation);
  EXPECT_EQ(MakeAtom("Separation"), ZURIdidRead::GetFamily(spot));
  EXPECT_EQ((std::vector<double>{1, 0, 0}), Convert(CountedOf<ColorSpace>(spot), {Known(ColorProfile::sRGB)}, {1}));

  Atom const names[] = {MakeAtom("A"), MakeAtom("B")};
  CoreDeviceNRecord deviceN;
  deviceN.colorants = names, deviceN.colorantCount = 2, deviceN.alternate = rgb;
  // Function 6 gives four numbers while the alternate has three components. Making the space
  // succeeds nevertheless, as the two are not held against each other before a conversion is asked
  // for.
  deviceN.tintFunction = file.store->FindByNumber(6);
  EXPECT_EQ(2, ZURIdidRead::GetComponentCount(make("DeviceN", &deviceN)));

  CoreICCBasedRecord icc;
  icc.profile = HandOut(ReadCopy(std::string(Known(ColorProfile::sRGB)->Bytes()))), icc.componentCount = 3;
  // Takes a reference of its own, so that the space can be used after the record's stream is
  // closed.
  Ref<ColorSpace> const profiled(&CountedOf<ColorSpace>(make("ICCBased", &icc)));
  CloseStream(icc.profile);
  // The stream is closed by now, so the profile must have been read from it while the space was
  // made. It also has to be recognized as the built-in one with the same bytes.
  EXPECT_EQ(Known(ColorProfile::sRGB), profiled->OwnProfile());

  // For a pattern there is no record: the handle of the base space itself goes where the pointer
  // to a record would be.
  CoreColorSpace const pattern = make("Pattern", reinterpret_cast<void const*>(rgb.value));
  EXPECT_EQ("[/Pattern/DeviceRGB]", ObjectText(pattern));
  // A device space has no record and is made by its name instead; a family that needs a record is
  // refused without one, and so is an empty handle.
  EXPECT_FAILS(BadArgument, make("DeviceRGB", nullptr));
  EXPECT_FAILS(BadArgument, make("Lab", nullptr));
  EXPECT_FAILS(BadArgument, ZURIdidRead::GetFamily({}));
}

TEST(ColorSlots, ColorsGoThereAndBackAsRecords) {
  ThrowErrors const handler;
  // Fixed numbers have 16 bits behind the point: 0x8000 is 0.5, 0x4000 is 0.25 and 0x10000 is 1.
  Fixed const values[] = {{0x8000}, {0x4000}};
  CoreDeviceNColors const colors = ZURIdidWrite::CreateDeviceNColors(values, 2);
  EXPECT_EQ(0x4000, ZURIdidRead::GetDeviceNValue(colors, 1).raw);
  EXPECT_FAILS(BadIndex, ZURIdidRead::GetDeviceNValue(colors, 2));

  SpaceFile const file("[/DeviceN[/A/Spot]/DeviceCMYK 6 0 R]");
  CoreColorSpecRecord record;
  record.space = GiveOut<CoreColorSpace>(ColorSpace::From(file.Object()));
  // With a DeviceN space the components come from this separate object and not from the fixed
  // fields of the record, which the CMYK color further down uses.
  record.deviceNColors = colors;
  Color const color = Color::From(record);
  EXPECT_EQ(0.25, color.Components()[1]);
  EXPECT_EQ(record.space, color.ToRecord().space);
  EXPECT_EQ(0x8000, ZURIdidRead::GetDeviceNValue(color.ToRecord().deviceNColors, 0).raw);
  // The way through a record and back must lose nothing, including which space the color is in.
  EXPECT_EQ(color, Color::From(color.ToRecord()));
  EXPECT_NE(color, Color());

  record = {ZURIdidWrite::CreateNamedColorSpace(MakeAtom("DeviceCMYK")), {{0}, {0x10000}}};
  EXPECT_EQ(1, Color::From(record).Components()[1]);
  EXPECT_EQ(0x10000, Color::From(record).ToRecord().components[1].raw);
  // An empty record is no error; it gives a color whose first component is 0.
  EXPECT_EQ(0, Color::From(CoreColorSpecRecord()).Components()[0]);
}

TEST(ColorSlots, StatesReadTheirDictionary) {
  using namespace ZURIdidRead;
  using namespace ZURIdidWrite;
  ThrowErrors const handler;
  CoreExtGState const state = CreateExtGState(TemporaryStore().Handle());
  QorObj dictionary;
  // The state and the dictionary are the same data: the calls below write into it, and changes
  // made to it directly show up in what the state returns.
  GetExtGStateObject(state, &dictionary);
  // Nothing is set yet, so these are the values that hold without an entry: full opacity, knockout
  // on, and the blend mode "Normal".
  EXPECT_EQ(0x10000, GetFillOpacity(state).raw);
  EXPECT_EQ(1, GetTextKnockout(state));
  EXPECT_EQ(MakeAtom("Normal"), GetBlendMode(state));

  SetFillOpacity(state, {0x8000});
  SetBlendMode(state, MakeAtom("Multiply"));
  SetTextKnockout(state, 0);
  SetOverprintMode(state, 1);
  SetStrokeOverprint(state, 1);
  // Without "op", the fill follows the "OP" of strokes. Setting "OP" alone would switch the fill
  // on as well, so the call also writes "op false" to keep what held before.
  EXPECT_EQ(0, GetFillOverprint(state));  // still
  EXPECT_EQ("<</ca 0.5/BM/Multiply/TK false/OPM 1/op false/OP true>>", TextOf(dictionary));
  // With its own entry gone, the fill falls back to the "OP true" of strokes.
  RemoveEntry(dictionary, MakeAtom("op"));
  EXPECT_EQ(1, GetFillOverprint(state));
  // "BM" may be a list in order of preference; the first name that is a known mode counts, so
  // "Unknown" is passed over.
  QorObj const modes = NewArray({});
  PutItem(modes, 0, NewName({}, "Unknown"));
  PutItem(modes, 1, NewName({}, "Screen"));
  PutEntry(dictionary, MakeAtom("BM"), modes);
  EXPECT_EQ(MakeAtom("Screen"), GetBlendMode(state));
}

}  // namespace
