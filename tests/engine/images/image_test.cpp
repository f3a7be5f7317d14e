// What image dictionaries say, and their samples.
#include "engine/images/image.h"

#include <sstream>

#include "engine/api/kx_extras.h"
#include "engine/api/page_pde_content.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/atom.h"
#include "engine/content/interpreter.h"
#include "engine/objects/object.h"
#include "tests/engine/document_support.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

std::string Stream(std::string const& entries, std::string const& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

// "2x1x3x8 DeviceRGB", then what else is unusual, then the rows in hexadecimal digits.
std::string Told(Image const& image) {
  std::ostringstream text;
  PictureShape const& shape = image.shape;
  text << shape.width << 'x' << shape.height << 'x' << int(shape.components) << 'x' << int(shape.bits);
  text << ' ' << (image.space ? AtomText(image.space->Family()) : "stencil");
  for (Limits const& limits : image.decode) {
    if (limits.low != 0 || limits.high != 1) text << " [" << limits.low << ' ' << limits.high << ']';
  }
  for (Image::Key const& key : image.key) text << " key " << key.low << '-' << key.high;
  if (image.mask) text << " mask";
  if (image.softMask) text << " soft";
  std::unique_ptr<RowReader> const rows = image.Rows();
  std::vector<uint8_t> row(rows->Shape().RowBytes());
  while (rows->Next(row.data())) {
    text << ' ';
    for (uint8_t const byte : row) text << "0123456789abcdef"[byte >> 4] << "0123456789abcdef"[byte & 15];
  }
  return text.str();
}

TEST(Image, DictionariesSayWhatTheirSamplesMean) {
  struct {
    std::string entries, data, expected;
  } const cases[] = {
      {"/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB", "abcdef", "2x1x3x8 DeviceRGB 616263646566"},
      {"/Width 3/Height 2/BitsPerComponent 4/ColorSpace/DeviceGray/Decode[1 0]", "abcd",
       "3x2x1x4 DeviceGray [1 0] 6162 6364"},
      {"/Width 1/Height 1/ColorSpace/DeviceGray", "a", "1x1x1x8 DeviceGray 61"},  // no depth
      {"/Width 9/Height 1/ImageMask true/BitsPerComponent 8", "ab", "9x1x1x1 stencil 6162"},
      {"/Width 1/Height 3/BitsPerComponent 8/ColorSpace/DeviceGray", "a", "1x3x1x8 DeviceGray 61 ff ff"},  // cut short
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceCMYK", "a", "1x1x4x8 DeviceCMYK 61000000"},
      {"/Width 4/Height 1/BitsPerComponent 2/ColorSpace[/Indexed/DeviceRGB 1<000000ffffff>]/Mask[1 1]", "a",
       "4x1x1x2 Indexed [0 3] key 1-1 61"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Mask[1 1]", "abc", "1x1x3x8 DeviceRGB 616263"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 3 0 R", "a", "1x1x1x8 DeviceGray mask 61"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 3 0 R/SMask 3 0 R", "a",
       "1x1x1x8 DeviceGray soft 61"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/Own", "ab", "1x1x1x8 CalGray 61"},
      {"/W 2/H 1/BPC 8/CS/G/F/AHx", "6162>", "2x1x1x8 DeviceGray 6162"},
      {"/Width 0/Height 1/ColorSpace/DeviceGray", "a", ""},
      {"/Width 1/Height 1/BitsPerComponent 3/ColorSpace/DeviceGray", "a", ""},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/Pattern", "a", ""},
      {"/Width 2147483647/Height 1/BitsPerComponent 16/ColorSpace/DeviceCMYK", "a", ""},
  };
  for (auto const& [entries, data, expected] : cases) {
    SCOPED_TRACE(entries);
    auto const store = OpenPdf(MakePdf({"<</Type/Catalog/Image 2 0 R/Resources 4 0 R>>", Stream(entries, data),
                                        Stream("/Width 1/Height 1/ImageMask true", "a"),
                                        "<</ColorSpace<</Own[/CalGray<</WhitePoint[1 1 1]>>]>>>>"}));
    QorObj const image = store->FindByNumber(2), resources = store->FindByNumber(4);
    if (expected.empty()) {
      EXPECT_FAILS(BadObject, Image::Of(image, resources));
      continue;
    }
    EXPECT_EQ(expected, Told(Image::Of(image, resources)));
    EXPECT_EQ(expected, Told(Image::Of(GetStreamDictionary(image), data, resources)));
  }
}

TEST(Image, FewBytesCannotClaimMuchWork) {
  for (std::string const entries :
       {"/Width 60000/Height 60000/ColorSpace/DeviceGray", "/Width 60000/Height 200000/ImageMask true",
        "/Width 60000/Height 200000/ImageMask true/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 60000>>"}) {
    auto const store = OpenPdf(MakePdf({"<</Type/Catalog>>", Stream(entries, "abc")}));
    std::vector<uint8_t> row(60000);
    auto const rows = Image::Of(store->FindByNumber(2)).Rows();
    EXPECT_FAILS(Damaged, while (rows->Next(row.data())) continue);
  }
}

// ---- Slots ----------------------------------------------------------------------------------------------------------

using namespace ZURIdidRead;
using namespace ZURIdidWrite;

struct Space {
  explicit Space(char const* family) : handle(CreateNamedColorSpace(MakeAtom(family))) {}
  ~Space() { Release(handle); }
  CoreColorSpace const handle;
};

CoreElement NewImage(char const* family, int32_t width, int32_t height, int32_t bits, std::string const& samples,
                     char const* filter = nullptr) {
  CoreImageRecord info;
  info.width = width;
  info.height = height;
  info.bitsPerComponent = bits;
  CoreFilterListRecord filters;
  filters.count = filter != nullptr;
  if (filter) filters.filter = MakeAtom(filter);
  FixedMatrix const unit = FixedMatrix::Identity();
  return CreateImage(&info, sizeof info, &unit, 0, Space(family).handle, nullptr, &filters, nullptr, samples.data(),
                     samples.size());
}

std::string SamplesOf(CoreElement image) {
  std::string samples(GetSampleByteCount(image), '?');
  ReadSamples(image, 0, samples.data());
  CoreStream const stream = OpenSamples(image, 0);
  EXPECT_EQ(samples, ReadAll(ReaderOf(stream)));
  CloseStream(stream);
  return samples;
}

std::string EntriesOf(CoreElement image) {
  QorObj stream;
  GetImageObject(image, &stream);
  return TextOf(GetStreamDictionary(stream));
}

TEST(ImageSlots, StoreSamplesWithEveryFilter) {
  ThrowErrors const throws;
  for (char const* const filter : {(char const*)nullptr, "FlateDecode", "LZWDecode", "RunLengthDecode"}) {
    CoreElement const image = NewImage("DeviceRGB", 3, 2, 4, "abcdefghij", filter);
    EXPECT_EQ("abcdefghij", SamplesOf(image));
    CoreFilterListRecord filters;
    GetImageFilter(image, &filters);
    EXPECT_EQ(filter ? filter : "", filters.count ? AtomText(filters.filter) : "");
    Release(image);
  }
  CoreElement const photo = NewImage("DeviceGray", 16, 16, 8, std::string(256, 'x'), "DCTDecode");
  EXPECT_EQ(std::string(256, 'x'), SamplesOf(photo));
  Release(photo);
  EXPECT_FAILS(BadArgument, NewImage("DeviceRGB", 3, 2, 4, "too short"));
  EXPECT_FAILS(BadArgument, NewImage("DeviceRGB", 3, 2, 5, std::string(99, 'x')));
}

TEST(ImageSlots, KeepMasksOfOtherSizes) {
  ThrowErrors const throws;
  CoreElement const image = NewImage("DeviceGray", 2, 1, 8, "ab"), mask = NewImage("DeviceGray", 1, 3, 8, "xyz");
  Fixed const matte = Fixed::Whole(1);
  SetMatte(mask, &matte, 1);
  SetSoftMask(image, mask);
  Release(mask);
  CoreElement const found = GetSoftMask(image);
  EXPECT_EQ("xyz", SamplesOf(found));
  Fixed read[2];
  EXPECT_TRUE(GetMatte(found, read, 2));
  EXPECT_EQ(matte, read[0]);

  // The matte is in the samples of its own image, which may get the mask back, and in no others.
  CoreElement const other = NewImage("DeviceGray", 2, 1, 8, "cd");
  SetSoftMask(image, {});
  for (CoreElement const owner : {other, image}) {
    SetSoftMask(owner, found);
    CoreElement const now = GetSoftMask(owner);
    EXPECT_EQ("xyz", SamplesOf(now));
    EXPECT_EQ(owner == image, GetMatte(now, read, 1));
    Release(now);
  }
  Release(other);
  Release(found);

  // Others than gray ones would be refused by readers.
  CoreElement const colored = NewImage("DeviceRGB", 1, 1, 8, std::string(3, '\xFF'));
  SetSoftMask(image, colored);
  Release(colored);
  QorObj object;
  GetImageObject(image, &object);
  EXPECT_EQ("1x1x1x8 DeviceGray ff", Told(Image::Of(GetEntry(object, MakeAtom("SMask")))));

  SetSoftMask(image, {});
  EXPECT_FALSE(HasSoftMask(image));
  EXPECT_EQ(CoreElement(), GetSoftMask(image));
  Release(image);
}

TEST(ImageSlots, ExpandPalettesAndTheirColorKeys) {
  ThrowErrors const throws;
  auto const store = OpenPdf(MakePdf(
      {"<</Type/Catalog/Image 2 0 R>>", Stream("/Width 3/Height 1/BitsPerComponent 2/Decode[3 0]/Mask[1 1]/ColorSpace"
                                               "[/Indexed/DeviceRGB 3(AAABBBCCCDDD)]",
                                               "\x18")}));
  QorObj const stream = store->FindByNumber(2);
  CoreElement const image = CreateImageFromObject(&stream, nullptr, {}, nullptr);
  CoreElement const expanded = KXExtras::ExpandIndexedImage(image);
  EXPECT_EQ("DDDCCCBBB", SamplesOf(expanded));  // samples 0, 1 and 2
  QorObj object;
  GetImageObject(expanded, &object);
  EXPECT_EQ("3x1x1x1 stencil 40", Told(Image::Of(GetEntry(object, MakeAtom("Mask")))));
  Release(expanded);
  Release(image);
}

TEST(ImageSlots, MakeObjectsOfInlineImagesThatChange) {
  std::string const content = "9 0 0 9 0 0 cm BI /W 2 /H 1 /BPC 8 /CS /G /F /AHx ID 6162> EI";
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>",
      Stream("", content),
  }));
  ThrowErrors const throws;
  CorePage const page = RARuziv::AcquirePage(document, 0);
  CoreContent const elements = PagePDEContent::AcquireContent(page, 0);
  CoreElement const image = GetElement(elements, 0);
  EXPECT_FALSE(IsImageXObject(image));
  EXPECT_EQ("ab", SamplesOf(image));
  EXPECT_EQ(uint32_t{0}, GetDecode(image, nullptr, 0));

  Fixed const inverted[] = {Fixed::Whole(1), Fixed()};
  SetDecode(image, inverted, 2);
  EXPECT_TRUE(IsImageXObject(image));
  EXPECT_EQ("ab", SamplesOf(image));
  EXPECT_EQ(
      "<</BitsPerComponent 8/ColorSpace/DeviceGray/Filter/ASCIIHexDecode/Height 1/Subtype/Image/Type/XObject/Width 2"
      "/Length 5/Decode[1 0]>>",
      EntriesOf(image));
  PagePDEContent::WriteContent(page, 0);
  PagePDEContent::ReleaseContent(page, elements);
  std::string const text = ContentSource::OfPage(Document::Of(document.doc), RARuziv::GetPageObject(page)).text;
  EXPECT_NE(std::string::npos, text.find("/NX1 Do")) << text;
  RARuziv::ReleasePage(page);
}

}  // namespace
