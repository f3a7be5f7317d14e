#include "engine/images/remade_image.h"

#include <fstream>
#include <iterator>

#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/images/converted_rows.h"
#include "engine/objects/temporary_store.h"
#include "tests/engine/image_support.h"

namespace {

Atom const kDct = MakeAtom("DCTDecode"), kJpx = MakeAtom("JPXDecode");

// A bit of everything: slopes, edges and texture.
MadeRows Picture(int components, int bits = 8) {
  return {{63, 56, uint8_t(components), uint8_t(bits)}, [bits](uint32_t x, uint32_t y, int component) {
            uint32_t const value = x * 3 + y * (component + 1) / 2 + (x / 9 % 2) * 40 + (x * 7 + y * 13) % 11;
            return bits == 1 ? value / 50 % 2 : std::min(value, 255u);
          }};
}

std::string Packed(Atom filter, int components, int quality = 100) {
  std::string data;
  Collector target(data);
  MadeRows rows = Picture(components, filter == Names::CCITTFaxDecode ? 1 : 8);
  if (filter == kDct) WriteJpeg(rows, 60, target);
  if (filter == kJpx) return WriteJpeg2000(rows, quality);
  if (filter == Names::CCITTFaxDecode) {
    FaxParameters parameters;
    parameters.columns = rows.Shape().width;
    WriteFax(rows, parameters, target);
  }
  return data;
}

Image ImageOf(Atom filter, std::string const& data, std::string const& entries = "") {
  char const* const bits = filter == Names::CCITTFaxDecode ? "/BitsPerComponent 1/DecodeParms<</Columns 63>>" : "";
  QorObj const dictionary = NewFromText("<</Type/XObject/Subtype/Image/Width 63/Height 56" + entries + bits + ">>");
  PutEntry(dictionary, Names::Filter, NewName({}, filter));
  return Image::Of(NewStream(TemporaryStore().Handle(), *ReadCopy(data), Encoding::AsGiven, dictionary));
}

Image Remade(Image const& image, Remaking remaking = {}) {
  if (!remaking.rows) remaking.rows = image.Rows();
  return Image::Of(RemakeImage(TemporaryStore().Handle(), image, std::move(remaking)));
}

double MeanDifference(std::string const& one, std::string const& other) {
  double sum = one.size() == other.size() ? 0 : 1e9;
  for (size_t i = 0; i < std::min(one.size(), other.size()); i++) sum += std::abs(uint8_t(one[i]) - uint8_t(other[i]));
  return sum / double(one.size());
}

TEST(RemadeImage, StaysOfItsKind) {
  std::ifstream jbig2(TEST_DATA "/jbig2/pixels-0.jb2", std::ios::binary);
  struct {
    Atom filter;
    std::string data;
    char const* space;
    Atom expected;
    double difference = 0;
  } const cases[] = {
      {kDct, Packed(kDct, 1), "DeviceGray", kDct, 0.2},
      {kDct, Packed(kDct, 3), "DeviceRGB", kDct, 0.5},
      {kDct, Packed(kDct, 4), "DeviceCMYK", kDct, 0.5},
      {kJpx, Packed(kJpx, 3), "DeviceRGB", kJpx},
      {kJpx, Packed(kJpx, 3, 1), "DeviceRGB", kJpx, 5},
      {Names::CCITTFaxDecode, Packed(Names::CCITTFaxDecode, 1), "DeviceGray", Names::CCITTFaxDecode},
      {MakeAtom("JBIG2Decode"), {std::istreambuf_iterator<char>(jbig2), {}}, "DeviceGray", Names::CCITTFaxDecode},
      {MakeAtom("ASCIIHexDecode"), std::string(2 * 63 * 56, '7'), "DeviceGray", Names::FlateDecode},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(AtomText(test.filter));
    Image const image = ImageOf(test.filter, test.data, std::string("/ColorSpace/") + test.space),
                remade = Remade(image);
    EXPECT_EQ(GetName(GetEntry(remade.dictionary, Names::Filter)), test.expected);
    if (test.filter == kJpx) {
      EXPECT_LE(GetStreamLength(remade.dictionary), test.data.size() * 1.05 + 50);
    }
    EXPECT_LE(MeanDifference(ReadSamples(image.Rows()), ReadSamples(remade.Rows())), test.difference);
  }
}

// Readers differ in whether "Decode" counts where the samples are JPEG 2000.
TEST(RemadeImage, ShowsTheSameWithInvertedSamples) {
  std::string const raw = ReadSamples(std::make_unique<MadeRows>(Picture(1, 8)));
  struct {
    Atom filter;
    std::string data;
    char const* decode;
    bool isMask;
    Atom wanted, expected;
  } const cases[] = {
      {MakeAtom("FlateDecode"), Deflate(raw), "[1 0]", false, kJpx, kJpx},
      {MakeAtom("FlateDecode"), Deflate(raw), "[1 0]", true, kJpx, kJpx},
      {MakeAtom("FlateDecode"), Deflate(raw), "[1 .5]", false, kJpx, Names::FlateDecode},
      {kJpx, Packed(kJpx, 1), "[1 0]", true, kJpx, kJpx},
      {kJpx, Packed(kJpx, 1), "[1 0]", true, Names::FlateDecode, Names::FlateDecode},
  };
  auto const shown = [](Image const& image) {
    std::string samples = ReadSamples(image.Rows());
    if (image.decode[0].low == 1) {
      for (char& sample : samples) sample = static_cast<char>(~sample);
    }
    return samples;
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(AtomText(test.filter));
    Image image =
        ImageOf(test.filter, test.data, std::string("/ColorSpace/DeviceGray/BitsPerComponent 8/Decode") + test.decode);
    if (test.isMask) image = Image::OfMask(image.dictionary);
    EXPECT_EQ(image.decode[0].low, 1);
    Remaking remaking;
    remaking.encoding = ImageEncoding{test.wanted, {}, NewFromText("<</QFactor 0>>")};
    Image const remade = Remade(image, std::move(remaking));
    EXPECT_EQ(GetName(GetEntry(remade.dictionary, Names::Filter)), test.expected);
    EXPECT_EQ(IsNull(GetEntry(remade.dictionary, Names::Decode)), test.expected == kJpx);
    EXPECT_EQ(shown(image), shown(remade));
  }
}

TEST(RemadeImage, InOtherColorsIsStillAPhotograph) {
  Image const image = ImageOf(kDct, Packed(kDct, 3), "/ColorSpace/DeviceRGB");
  Remaking remaking;
  remaking.rows = ConvertRows(image, image.space->To({WorkingProfile(WorkingSpace::Cmyk)}));
  remaking.space = ColorSpace::Device(4);
  std::string const inks = ReadSamples(ConvertRows(image, image.space->To({WorkingProfile(WorkingSpace::Cmyk)})));
  Image const remade = Remade(image, std::move(remaking));
  EXPECT_EQ(GetName(GetEntry(remade.dictionary, Names::Filter)), kDct);
  EXPECT_EQ(remade.space->Family(), Names::DeviceCMYK);
  EXPECT_LE(MeanDifference(inks, ReadSamples(remade.Rows())), 5);
}

TEST(RemadeImage, KeepsWhatItsSamplesDoNotConcern) {
  std::string data = Packed(kDct, 3);
  data.insert(2, std::string("\xFF\xFE\0\x08secret", 10));
  std::string const entries = "/ColorSpace/DeviceRGB/StructParent 3/Interpolate true/Own 1/Metadata<</A 1>>";
  Image const image = ImageOf(kDct, data, entries);
  for (bool const removesContent : {false, true}) {
    Remaking remaking;
    remaking.removesContent = removesContent;
    Image const remade = Remade(image, std::move(remaking));
    std::string const stored = ReadAll(*OpenStream(remade.dictionary, StreamMode::Stored));
    EXPECT_EQ(stored.find("secret") == std::string::npos, removesContent);
    EXPECT_EQ(HasEntry(remade.dictionary, Names::Metadata), !removesContent);
    EXPECT_EQ(GetInteger(GetEntry(remade.dictionary, Names::StructParent)), 3);
    EXPECT_EQ(GetInteger(GetEntry(remade.dictionary, MakeAtom("Own"))), 1);
    EXPECT_TRUE(remade.isInterpolated);
  }
}

}  // namespace
