// What callers do with one image.
#include "image/image.h"

#include <gtest/gtest.h>

#include <boost/make_shared.hpp>
#include <cmath>
#include <fstream>
#include <map>
#include <sstream>
#include <tuple>

#include "color/color.h"
#include "color/special_spaces.h"
#include "content/clip.h"
#include "content/content.h"
#include "content/form.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "image/export.h"
#include "image/save_params.h"
#include "page/page.h"
#include "pdfobjects/dictionary.h"
#include "support.h"

namespace {

// The images X1, X2 and so on of a page, in objects from 5 on, and an inline one.
std::string PageWith(std::vector<std::string> const& images) {
  // The inline image has two pixels, "ab", and a palette. It is element 0 of the content, so that
  // image n is element n.
  std::string content = "q 60 0 0 30 0 0 cm BI /W 2 /H 1 /BPC 8 /CS [/I /G 1 <00ff>] ID ab EI Q", resources;
  std::string objects;
  for (size_t i = 0; i < images.size(); i++) {
    std::string const number = std::to_string(i + 1), id = std::to_string(i + 5);
    // Each image is drawn 60 by 30 within a clip of 50 by 50 and with red as fill color, which
    // later tests look for.
    content += " q 0 0 50 50 re W n 1 0 0 rg 60 0 0 30 0 0 cm /X" + number + " Do Q";
    resources += "/X" + number + " " + id + " 0 R ";
    // An image is given as "entries|data", split at the first bar: "/Width 2/Height 1|ab" has a
    // Length of 2. Soft masks and color profiles come the same way, so the second string is object
    // 6 and the third object 7.
    size_t const data = images[i].find('|');
    // The 8 bits come first and an entry in the image's own text replaces them, on which the tests
    // with 1, 4 and 16 bits rely.
    objects += id + " 0 obj <</Type/XObject/Subtype/Image/BitsPerComponent 8 " + images[i].substr(0, data) +
               "/Length " + std::to_string(images[i].size() - data - 1) + ">> stream\n" + images[i].substr(data + 1) +
               "\nendstream endobj\n";
  }
  // There is no cross-reference table: the reader has to find the objects by itself.
  return "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n"
         "2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>> endobj\n"
         "3 0 obj <</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<<" +
         resources + ">>>>>> endobj\n4 0 obj <</Length " + std::to_string(content.size()) + ">> stream\n" + content +
         "\nendstream endobj\n" + objects + "trailer <</Root 1 0 R>>";
}

// Keeps all that an opened image depends on. Members go in reverse order, the page first and the
// library last, so the bytes outlive the document that reads them.
struct Images : testing::Test {
  CLibrary const library;
  CoreErrorHandlerScope const errors;
  std::unique_ptr<Bytes> file;
  std::unique_ptr<CDocument> document;
  std::unique_ptr<CPage> page;

  // The one that the content draws at that place; 0 is the inline one.
  std::unique_ptr<CImage> Open(std::vector<std::string> const& images, int32_t index = 1) {
    // The same order matters when a test opens a second file: page and document have to go before
    // the bytes under them are replaced.
    page.reset();
    document.reset();
    file = std::make_unique<Bytes>(PageWith(images));
    document = std::make_unique<CDocument>(file.get());
    page = std::make_unique<CPage>(document->GetPage(0));
    return As<CImage>(page->GetContent().GetElement(index));
  }
};

// Gives width, height, components and bits, then the raw data: two gray pixels read "2x1x1x8 ab".
std::string TextOf(CImage const& image) {
  std::vector<uint8_t> const data = image.GetData();
  std::ostringstream text;
  text << image.GetWidth() << 'x' << image.GetHeight() << 'x' << image.GetNumberComponents() << 'x'
       << image.GetBitsPerComponent() << ' ' << std::string(data.begin(), data.end());
  return text.str();
}

std::string PlaceOf(CImage const& image) {
  CMatrix const matrix = image.GetMatrix();
  std::ostringstream text;
  for (double const number : {matrix.A, matrix.B, matrix.C, matrix.D, matrix.H, matrix.V}) {
    // Rounded to hundredths. Adding 0 turns the -0 that a rotation can leave into 0, which would
    // otherwise print as "-0".
    text << std::round(number * 100) / 100 + 0. << ' ';
  }
  return text.str();
}

TEST_F(Images, MoveAndTurnWithoutChangingTheirSize) {
  // 1800 bytes are 60 by 30 samples, so the natural size is that of the first matrix.
  std::string const gray = "/Width 60/Height 30/ColorSpace/DeviceGray|" + std::string(1800, 'x');
  struct {
    CMatrix before;
    double turn, right, up;
    char const* after;
  } const cases[] = {
      {{60, 0, 0, 30, 5, 5}, 0, 10, 1, "60 0 0 30 15 6 "},
      {{120, 0, 0, 60, 5, 5}, 0, 10, 1, "120 0 0 60 15 6 "},      // twice its natural size
      {{200, 0, 0, 200, 5, 5}, 90, 10, 1, "0 200 -200 0 15 6 "},  // distorted
      {{-60, 0, 0, 30, 65, 5}, 0, 10, 1, "-60 0 0 30 75 6 "},
      {{60, 0, 0, 30, 5, 5}, 90, 10, 1, "0 60 -30 0 15 6 "},
      {{60, 0, 0, 30, 5, 5}, 180, 10, 1, "-60 0 0 -30 15 6 "},
  };
  for (auto const& test : cases) {
    auto const image = Open({gray});
    image->SetMatrix(test.before);
    // Called through the base class, so that the Rotate of CElement is looked up. It turns the
    // image about its origin: 5 5 stays, and only the move afterwards makes it 15 6.
    if (test.turn) static_cast<CElement&>(*image).Rotate(test.turn);
    // The move is in units of the page: also at twice the natural size, 10 means 10.
    image->Translate(test.right, test.up);
    EXPECT_EQ(test.after, PlaceOf(*image));
  }
  auto const wide = Open({"/Width 2000000000/Height 1/ColorSpace/DeviceGray|x"});  // nobody can read it
  // Moving needs no samples, so it works even here; only GetData fails.
  wide->Translate(3, 0);
  EXPECT_EQ("60 0 0 30 3 0 ", PlaceOf(*wide));
  EXPECT_NE(ErrorOf([&] { wide->GetData(); }).find("too wide"), std::string::npos);

  auto const image = Open({gray});
  // The sides (1, 1) and (1, 2) are not at right angles, so no turn explains this matrix and the
  // move is refused.
  image->SetMatrix({1, 1, 1, 2, 0, 0});
  EXPECT_EQ("Can't determine original image rotation", ErrorOf([&] { image->Translate(1, 1); }));
}

TEST_F(Images, ChangeTheirResolutionByTakingTheNearestPixels) {
  // Half the resolution takes every other pixel and rounds the size down: 5x3 becomes 2x1 with "a"
  // and "c" of the first row. Results have 8 bits. Indices keep their value, 3 stays 3, while
  // shades are scaled, so 3 of 15 becomes 0x33. At 10 the 4 pixels would shrink to 4 * 10 / 72,
  // less than one.
  struct {
    std::string image;
    int32_t resolution;  // from 72
    char const* result;
  } const cases[] = {
      {"/Width 5/Height 3/ColorSpace/DeviceGray|abcdefghijklmno", 36, "2x1x1x8 ac"},
      {"/Width 2/Height 1/ColorSpace/DeviceRGB|abcdef", 144, "4x2x3x8 abcabcdefdefabcabcdefdef"},
      {"/Width 4/Height 2/ColorSpace[/Indexed/DeviceRGB 1<000000ffffff>]/BitsPerComponent 4|1234", 36, "2x1x1x8 \3\3"},
      {"/Width 2/Height 2/ColorSpace/DeviceRGB/BitsPerComponent 4|123456", 36,
       "1x1x3x8 3\x11"
       "3"},
      {"/Width 4/Height 2/ColorSpace/DeviceGray/BitsPerComponent 4|1234", 36,
       "Resampling of this image not supported."},
      {"/Width 4/Height 2/ColorSpace[/Lab<</WhitePoint[1 1 1]>>]|012345678901234567890123", 36,
       "Unknown color space: Lab"},
      {"/Width 4/Height 2/ColorSpace/DeviceGray|12345678", 10,
       "Conversion of this image to this new resolution will fail."},
      {"/Width 4/Height 2/ColorSpace/DeviceGray|12345678", 10000000,
       "Conversion of this image to this new resolution will fail."},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.image);
    auto const image = Open({test.image});
    // One point for each pixel makes the present resolution 72 in both directions.
    image->SetMatrix({double(image->GetWidth()), 0, 0, double(image->GetHeight()), 0, 0});
    std::string result;
    std::string const error = ErrorOf([&] { result = TextOf(image->ChangeResolution(test.resolution)); });
    // ErrorOf gives "none" when nothing was thrown; otherwise the message itself is what the case
    // expects.
    EXPECT_EQ(test.result, error == "none" ? result : error);
  }
}

TEST_F(Images, KeepTheirMasksInAnotherResolution) {
  auto const image = Open({"/Width 4/Height 2/ColorSpace/DeviceGray/Mask[49 50]/SMask 6 0 R|12345678",
                           "/Width 8/Height 4/ColorSpace/DeviceGray/Matte[1]/Decode[1 0]|"
                           "abcdefghijklmnopqrstuvwxyzABCDEF"});
  image->SetMatrix({4, 0, 0, 2, 0, 0});
  CImage const small = image->ChangeResolution(36);
  EXPECT_EQ("2x1x1x8 13", TextOf(small));
  // The mask is twice as fine as its image and stays so: it is halved from 8x4 to 4x2, with every
  // other sample of rows 0 and 2.
  EXPECT_EQ("4x2x1x8 acegqsuw", TextOf(*small.GetSoftMask()));
  auto const mask = small.GetSoftMask()->GetStream()->GetDict();
  EXPECT_TRUE(Qor::HasKey(mask.GetQorObj(), "Matte"));
  EXPECT_TRUE(Qor::HasKey(mask.GetQorObj(), "Decode"));
  // The color key of two numbers is carried over, since the samples keep their values.
  EXPECT_EQ(2, Qor::CountItems(Qor::GetByKey(small.GetStream()->GetDict().GetQorObj(), "Mask")));

  // Halving this mask would give 1x1 under an image of 2x1. It keeps its width of 2 instead and
  // gives only its first row.
  auto const coarse = Open(
      {"/Width 4/Height 2/ColorSpace/DeviceGray/SMask 6 0 R|12345678", "/Width 2/Height 2/ColorSpace/DeviceGray|abcd"});
  coarse->SetMatrix({4, 0, 0, 2, 0, 0});
  EXPECT_EQ("2x1x1x8 ab", TextOf(*coarse->ChangeResolution(36).GetSoftMask()));  // no coarser than its image
}

// Each of the forms is written as soon as the other one looks for changes in what it has copied.
TEST_F(Images, ChangeInFormsThatHaveCopiesOfEachOther) {
  auto const image = Open({"/Width 1/Height 1/ColorSpace/DeviceGray|a"});
  CDocument other;
  CContent first;
  first.AddElement(*image);
  // One form lives in the document, the other belongs to none. Below, each gets content of the
  // other, so that both have copies to look after.
  CForm const kept(first, &other), loose(first);
  auto const keptContent = kept.GetContent(), looseContent = loose.GetContent();
  auto const own = As<CImage>(keptContent->GetElement(0));
  keptContent->AddElement(loose);
  keptContent->AddElement(*image);
  looseContent->AddElement(*own);
  other.Save(SaveFlags::Full, StringToWString(testing::TempDir() + "forms.pdf"));
  // Changed once more after saving: the document has to notice this through the form it holds, and
  // ask to be saved again.
  looseContent->AddElement(*own);
  EXPECT_TRUE(other.Is(DocumentFlags::NeedsSave));
  EXPECT_NE("none", ErrorOf([&] { looseContent->AddElement(kept); })) << "it would hold itself";
}

TEST_F(Images, LoseAllOpacityThatTheirDataBring) {
  auto const image = Open({"/Width 1/Height 1/ColorSpace/DeviceGray/SMaskInData 1|a"});
  // The soft mask is not the only source of opacity: SMaskInData says that it comes with the image
  // data, so this entry has to go too.
  image->SetSoftMask(nullptr);
  EXPECT_FALSE(Qor::HasKey(image->GetStream()->GetDict().GetQorObj(), "SMaskInData"));
}

// A file may say that they have some.
TEST_F(Images, AreReadWhereMasksHaveMasks) {
  std::string const gray = "/Width 2/Height 2/ColorSpace/DeviceGray/Matte[0]";
  PictureNeeds needs;
  needs.takesAlpha = true;
  // Object 5 is the image itself, so its mask leads back to it; object 6 is the mask, which then
  // masks itself. Neither may send the reader round in circles, and the alpha still has one value
  // for each of the 4 pixels.
  for (char const* const maskOfMask : {"5", "6"}) {
    auto const image = Open({gray + "/SMask 6 0 R|abcd", gray + "/SMask " + maskOfMask + " 0 R|efgh"});
    image->SetMatrix({2, 0, 0, 2, 0, 0});
    EXPECT_EQ("1x1x1x8 a", TextOf(image->ChangeResolution(36)));
    EXPECT_EQ(4u, PictureOf(image->GetPDEElement(), needs).alpha.size());
  }
}

TEST_F(Images, AreStoredWithAnyCompression) {
  std::string const gray = "/Width 4/Height 2/ColorSpace/DeviceGray|12345678";
  std::string const bits = "/Width 8/Height 2/ColorSpace/DeviceGray/BitsPerComponent 1|xy";
  std::string const stencil = "/Width 8/Height 2/ImageMask true/BitsPerComponent 1|xy";
  std::string const indexed = "/Width 4/Height 2/ColorSpace[/Indexed/DeviceRGB 1<000000ffffff>]|12345678";
  constexpr char kNoFax[] = "Image colorspace must be DeviceGray and 1 Bit Per Component to apply G3/G4 Compression.";
  constexpr char kRefused[] = "Re-Compression of this image not supported.";
  // Fax compression wants gray of 1 bit or a stencil. JPEG is refused for palettes and stencils,
  // whose samples are not shades that may change a little.
  struct {
    std::string image;
    ImageCompression compression;
    char const* error;
  } const cases[] = {
      {gray, ImageCompression::FLATE, "none"},    {gray, ImageCompression::LZW, "none"},
      {gray, ImageCompression::NONE, "none"},     {gray, ImageCompression::DCT, "none"},
      {gray, ImageCompression::CCITTG4, kNoFax},  {bits, ImageCompression::CCITTG3, "none"},
      {bits, ImageCompression::CCITTG4, "none"},  {bits, ImageCompression::LZW, "none"},
      {indexed, ImageCompression::FLATE, "none"}, {indexed, ImageCompression::DCT, kRefused},
      {stencil, ImageCompression::DCT, kRefused}, {stencil, ImageCompression::CCITTG4, "none"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.image + " " + std::to_string(int(test.compression)));
    auto const image = Open({test.image});
    std::string const before = TextOf(*image);
    EXPECT_EQ(test.error, ErrorOf([&] { image->SetCompression(test.compression); }));
    // Compared as std::string, since two char pointers would be compared by address.
    bool const isDone = test.error == std::string("none");
    // A refused compression leaves the image as it was, unfiltered.
    EXPECT_EQ(isDone ? test.compression : ImageCompression::NONE, image->GetCompression());
    // JPEG changes the samples, so they cannot be compared with those before.
    if (test.compression == ImageCompression::DCT) continue;
    EXPECT_EQ(before, TextOf(*image));
    // The data are stored anew, but the clip and the red fill color from PageWith have to stay
    // with the image.
    EXPECT_NE(nullptr, image->GetClip());
    EXPECT_EQ(u"DeviceRGB", image->GetGraphicState().GetFillColor().GetSpace()->GetName());
  }
}

TEST_F(Images, ShowNothingMoreWhenTheyLoseDetails) {
  auto const image = Open({"/Width 4/Height 2/ColorSpace/DeviceGray/Mask[49 50]|12345678"});
  // JPEG would shift samples in and out of the range 49 to 50, so the color key has to become a
  // mask of its own.
  image->SetCompression(ImageCompression::DCT);
  std::unique_ptr<CImage> const mask = image->GetExplicitMask();
  ASSERT_TRUE(mask);
  // The first two pixels, "1" and "2", lie in the range and are masked: bits 1100 0000. The second
  // row is a zero byte, at which c_str() ends the text.
  EXPECT_EQ("4x2x1x1 \xC0", std::string(TextOf(*mask).c_str()));
}

TEST_F(Images, InTheContentBecomeObjectsWhenTheyAreStoredAnew) {
  auto const image = Open({}, 0);
  // An inline image has no stream object, so whatever needs one, such as the intent, is refused,
  // while its samples can still be read.
  EXPECT_EQ(nullptr, image->GetStream());
  EXPECT_EQ("The image is not XObject.", ErrorOf([&] { image->GetIntent(); }));
  EXPECT_EQ("2x1x1x8 ab", TextOf(*image));
  // 60 points at 24 pixels to the inch are 60 * 24 / 72 = 20 pixels.
  EXPECT_EQ(20, image->ChangeResolution(24).GetWidth());
  // Storing the data anew gives the image a stream; samples and place remain.
  image->SetCompression(ImageCompression::LZW);
  EXPECT_EQ("2x1x1x8 ab", TextOf(*image));
  EXPECT_NE(nullptr, image->GetStream());
  EXPECT_EQ("60 0 0 30 0 0 ", PlaceOf(*image));
  EXPECT_EQ(nullptr, As<CImage>(page->GetContent().GetElement(0))->GetStream());  // until it is added
}

// Two lower-case digits for each byte, the high half first.
std::string Hex(std::vector<uint8_t> const& bytes) {
  std::string text;
  for (uint8_t const byte : bytes) {
    for (int const digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
  }
  return text;
}

TEST_F(Images, LeaveDocumentsAsTheyAreSeen) {
  // Entries added behind these replace the earlier ones, so a case names just what differs.
  std::string const gray = "/Filter/ASCIIHexDecode/Width 2/Height 1/ColorSpace/DeviceGray";
  struct {
    std::vector<std::string> images;
    // What the reader gives after Decode, color space and masks. An index of 15 above the highest,
    // 1, is read as 1. Ink turns into RGB, so full red is ff0000. Data that end early are filled
    // up with ff.
    char const* samples;
    // Always in RGB, also for a gray base, and no longer than the bits can reach: 1 bit leaves two
    // of three colors.
    char const* palette = "";
    // One byte for each pixel, 0 for hidden. Image and mask of different sizes are both brought to
    // the larger width and height: 2x1 with a mask of 1x2 gives 2x2. A Matte is taken out of the
    // color again: 0x40 at an opacity of 0x80 becomes 0x80.
    char const* alpha = "";
  } const cases[] = {
      {{gray + "/Decode[1 0]|00f0"}, "ff0f"},
      {{gray + "/BitsPerComponent 1/Decode[1 0]|40"}, "80"},
      {{gray + "/BitsPerComponent 16/Decode[1 0]|0001fff0"}, "fffe000f"},
      {{gray + "/ColorSpace[/Indexed/DeviceRGB 1<102030ffffff>]/BitsPerComponent 4|f0"}, "10", "102030ffffff"},
      {{gray + "/ColorSpace[/Indexed/DeviceGray 1<10ff>]/Decode[1 0]/BitsPerComponent 1|40"}, "80", "101010ffffff"},
      {{gray + "/ColorSpace[/Separation/Red/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 0]>>]|ff00"},
       "ff0000ffffff"},
      {{gray + "/Mask[16 32]|1050"}, "1050", "", "00ff"},
      {{gray + "/BitsPerComponent 16/Mask[4096 5000]|10000fff"}, "10000fff", "", "00ff"},
      {{gray + "/ColorSpace[/Separation/Red/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 0]>>]"
               "/Mask[0 16]|ff00"},
       "ff0000ffffff",
       "",
       "ff00"},
      {{gray + "/Mask 6 0 R|1050", gray + "/ImageMask true/BitsPerComponent 1|40"}, "1050", "", "ff00"},
      {{gray + "/SMask 6 0 R|1050", gray + "/BitsPerComponent 4|f3"}, "1050", "", "ff33"},
      {{gray + "/SMask 6 0 R|4050", gray + "/Matte[0]|80ff"}, "8050", "", "80ff"},
      {{gray + "/ColorSpace[/Indexed/DeviceRGB 2<102030405060ffffff>]/BitsPerComponent 1|40"}, "40", "102030405060"},
      {{gray + "/SMask 6 0 R|1050", "/Filter/ASCIIHexDecode/Height 2/ColorSpace/DeviceGray/Width 1|80ff"},
       "10501050",
       "",
       "8080ffff"},
      {{"/Filter/ASCIIHexDecode/Height 1/ColorSpace/DeviceGray/BitsPerComponent 4/Width 1/Mask 6 0 R|10",
        gray + "/ImageMask true/BitsPerComponent 1|40"},
       "11",
       "",
       "ff00"},
      {{gray + "/Height 3|1050ff"}, "1050ffffffff"},  // cut short
  };
  PictureNeeds needs;
  needs.takesAlpha = true;
  for (auto const& test : cases) {
    SCOPED_TRACE(test.images[0]);
    // The image itself lives only to the end of this statement, which is enough, as the Picture
    // holds its own samples.
    Picture const picture = PictureOf(Open(test.images)->GetPDEElement(), needs);
    EXPECT_EQ(Hex(picture.samples), test.samples);
    EXPECT_EQ(Hex(picture.palette), test.palette);
    EXPECT_EQ(Hex(picture.alpha), test.alpha);
  }
}

TEST_F(Images, AreSavedOnWhiteWhereFilesHaveNoAlpha) {
  std::string const gray = "/Width 2/Height 2/ColorSpace/DeviceGray";
  // The image is black throughout. The mask runs from clear over half to opaque; its length is
  // given because the text starts with a zero byte.
  auto const image =
      Open({gray + "/SMask 6 0 R|" + std::string(4, '\0'), gray + "|" + std::string("\0\x80\xFF\xFF", 4)});
  WString const path = StringToWString(testing::TempDir() + "on_white.bmp");
  CImageSaveParams params;
  image->Save(path, ImageType::BMP, params);
  // A clear pixel shows the white paper, a half opaque one 255 - 128 = 0x7f, and the opaque ones
  // stay black. BMP gives three bytes for each pixel.
  EXPECT_EQ("ffffff7f7f7f000000000000", Hex(CImage(path).GetData()));
  params.ReverseGray = true;  // with the paper
  image->Save(path, ImageType::BMP, params);
  EXPECT_EQ("000000808080ffffffffffff", Hex(CImage(path).GetData()));
  params.ReverseGray = false;
  // The mask is now ignored instead of mixed in, so all 4 pixels are black.
  params.DisableAlphaChannelGeneration = true;
  image->Save(path, ImageType::BMP, params);
  EXPECT_EQ(std::string(24, '0'), Hex(CImage(path).GetData()));
  std::remove(WStringToString(path).c_str());
}

TEST_F(Images, AreConvertedAgainAfterOthers) {
  // No ink at all, which is white. Each image takes 9 million bytes.
  std::string const large = "/Width 1500/Height 1500/ColorSpace/DeviceCMYK|" + std::string(4 * 1500 * 1500, '\0');
  // The second image is fetched after Open has run, since only then the page is the new one.
  auto const one = Open({large, large}), other = As<CImage>(page->GetContent().GetElement(2));
  // The first image comes round again after the other, when its converted samples may be gone. The
  // last sample shows that the conversion got to the end.
  for (auto const* const image : {&one, &other, &one}) {
    EXPECT_EQ(255, PictureOf((*image)->GetPDEElement(), {}).samples.back());
    KXExtras::EndCall();  // what nobody holds may go
  }
}

// What is to be seen on white, as bytes of RGB or CMYK.
std::vector<uint8_t> LookOf(CImage const& image, bool takesCmyk) {
  PictureNeeds needs;
  needs.takesCmyk = takesCmyk;
  needs.takesAlpha = true;
  Picture picture = PictureOf(image.GetPDEElement(), needs);
  // The opacity has to be mixed in first; the steps after it only bring the samples to 8 bits
  // without a palette.
  PutOnPaper(picture);
  ExpandPalette(picture);
  ChangeBits(picture, 8);
  // Gray is written three times, so that a file that stores gray as RGB can be compared with it.
  if (picture.components > 1) return picture.samples;
  std::vector<uint8_t> colors;
  for (uint8_t const gray : picture.samples) colors.insert(colors.end(), 3, gray);
  return colors;
}

std::string FileBytes(std::string const& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST_F(Images, LookTheSameInFilesOfEveryType) {
  // A space without a profile is skipped in the rounds with profiles.
  struct Space {
    char const* object;
    uint32_t components;
    char const* profile;
  } const spaces[] = {{"/DeviceGray", 1, "GG22.icc"},
                      {"/DeviceRGB", 3, "sRGB.icc"},
                      {"/DeviceCMYK", 4, "zqv9.icc"},
                      {"[/Indexed/DeviceRGB 1<303840 C0C8D0>]", 1, nullptr},
                      {"[/Indexed[/Lab<</WhitePoint[0.96 1 0.82]>>]1<30A080 C08090>]", 1, nullptr}};
  struct Type {
    ImageType type;
    // What survives saving, and so what the checks at the end expect from the file read back.
    bool holdsAlpha, holdsProfiles, holdsResolution, holdsCmyk;
    // The largest difference allowed for a single byte. JPEG loses details, and GIF has at most
    // 256 colors.
    int tolerance;
  } const types[] = {{ImageType::TIFF, true, true, true, true, 1},
                     {ImageType::JPEG, false, true, true, true, 20},
                     {ImageType::BMP, false, false, false, false, 1},
                     {ImageType::PNG, true, true, true, false, 1},
                     {ImageType::GIF, false, false, false, false, 40}};
  constexpr uint32_t kWidth = 16, kHeight = 8;
  std::string opacity;
  // Runs from 255 down to 128 over the 128 pixels, so none is less than half opaque.
  for (uint32_t i = 0; i < kWidth * kHeight; i++) opacity += char(255 - i);
  for (Space const& space : spaces) {
    bool const isIndexed = space.object[0] == '[';
    for (uint32_t const bits : {1, 8, 16}) {
      // PDF allows indices of 8 bits at most.
      if (isIndexed && bits == 16) continue;
      std::string samples;
      for (uint32_t y = 0; y < kHeight; y++) {
        // Rows start on whole bytes: 16 RGB pixels of 1 bit are 48 bits, or 6 bytes.
        std::vector<uint8_t> row, packed((kWidth * space.components * bits + 7) / 8);
        for (uint32_t i = 0; i < kWidth * space.components; i++) {
          // Reaches at most 40 + 90 + 35 + 30 = 195, so it fits into a byte.
          uint32_t const level = 40 + i / space.components * 6 + y * 5 + i % space.components * 10;
          // With a palette or a single bit the left 8 pixels are 0 and the right 8 are 1.
          row.push_back(uint8_t(isIndexed || bits == 1 ? i / space.components / 8 : level));
          // The low byte of a sample of 16 bits. It goes through PackSamples as another sample of
          // 8 bits, hence the limit of 8 there.
          if (bits == 16) row.push_back(77);
        }
        PackSamples(row.data(), row.size(), std::min(bits, 8u), packed.data());
        samples.append(packed.begin(), packed.end());
      }
      // The round without alpha comes first and leaves its errors here. The round with alpha has
      // to end the same way for the same bits, profile and type: opacity may not decide whether a
      // type can be saved.
      std::map<std::tuple<uint32_t, bool, ImageType>, std::string> opaqueErrors;
      for (bool const hasAlpha : {false, true}) {
        for (bool const hasProfile : {false, true}) {
          if (hasProfile && isIndexed) continue;
          std::string const size = "/Width 16/Height 8/BitsPerComponent ";
          // Object 7 is the third string given to Open, the profile.
          std::string const object = hasProfile ? "[/ICCBased 7 0 R]" : space.object;
          std::string const profile =
              hasProfile ? FileBytes(RESOURCES_DIR "/Color/Profiles/" + std::string(space.profile)) : "";
          auto const image = Open(
              {size + std::to_string(bits) + "/ColorSpace" + object + (hasAlpha ? "/SMask 6 0 R|" : "|") + samples,
               size + "8/ColorSpace/DeviceGray|" + opacity, "/N " + std::to_string(space.components) + "|" + profile});
          // Different in both directions, so that a swap would show.
          image->SetResolution(200, 100);
          for (Type const& type : types) {
            SCOPED_TRACE("type " + std::to_string(int(type.type)) + ", " + std::to_string(bits) + " bits of " + object +
                         space.object + (hasAlpha ? " with alpha" : ""));
            WString const path = StringToWString(testing::TempDir() + "image_of_every_type");
            std::string const error = ErrorOf([&] { image->Save(path, type.type); });
            std::string& opaqueError = opaqueErrors[{bits, hasProfile, type.type}];
            if (!hasAlpha) opaqueError = error;
            EXPECT_EQ(opaqueError, error);
            if (error != "none") {  // for samples that the type does not have
              EXPECT_NE(error.find("bits per component"), std::string::npos) << error;
              // Every type has to take 8 bits; only other depths may be refused.
              EXPECT_NE(bits, 8u);
              continue;
            }
            CImage const saved(path);
            // Both sides are seen in CMYK where the file can hold it, otherwise in RGB, so a
            // conversion while saving is not taken for a difference.
            std::vector<uint8_t> const expected = LookOf(*image, type.holdsCmyk), look = LookOf(saved, type.holdsCmyk);
            ASSERT_EQ(expected.size(), look.size());
            int difference = 0;
            for (size_t i = 0; i < look.size(); i++) difference = std::max(difference, std::abs(look[i] - expected[i]));
            EXPECT_LE(difference, type.tolerance);
            bool const isColored = space.components == 3 || isIndexed;
            if (type.holdsAlpha && isColored) {
              EXPECT_EQ(saved.HasSoftMask(), hasAlpha);
            }
            if (type.holdsProfiles && space.components < 4) {
              // A profile has to arrive, and none may appear where the image had none.
              EXPECT_EQ(saved.GetColorSpace()->GetName() == u"ICCBased", hasProfile);
            }
            // 16 pixels at 200 to the inch are 5.76 points wide, and 8 pixels at 100 are as high.
            // Files without a resolution come back with one point for each pixel.
            EXPECT_NEAR(saved.GetMatrix().A, type.holdsResolution ? 16 * 72 / 200. : 16, 0.01);
            EXPECT_NEAR(saved.GetMatrix().D, type.holdsResolution ? 8 * 72 / 100. : 8, 0.01);
            std::remove(WStringToString(path).c_str());
          }
        }
      }
    }
  }
}

TEST_F(Images, AreOnlySavedWithFittingParameters) {
  auto const gray = Open({"/Width 4/Height 2/ColorSpace/DeviceGray|12345678"});
  // The folder does not exist, so nothing is written; the parameters have to be judged before the
  // file is opened, or another message would come.
  auto const save = [&](ImageType type, auto change) {
    CImageSaveParams params;
    change(params);
    return ErrorOf([&] { gray->Save(u"/tmp/no such folder/file", type, params); });
  };
  EXPECT_EQ("This is not an acceptable image type for saving to a file.", save(ImageType::Unknown, [](auto&) {}));
  // The expected text is obtained by raising the same engine error, not spelled out.
  EXPECT_EQ(ErrorOf([] { Core::Raise(EngineError::BadArgument); }), save(ImageType{6}, [](auto&) {}));
  EXPECT_EQ("JPEGQuality can only be set to a non-zero value when saving a JPEG image.",
            save(ImageType::PNG, [](auto& params) { params.SetJPEGQuality(80); }));
  EXPECT_EQ("This Compression type can only be set with saving a TIFF image with a DeviceGray Colorspace.",
            save(ImageType::PNG, [](auto& params) { params.Compression = ImageCompression::CCITTG4; }));
  EXPECT_EQ("Compression type can only be set to this value when saving a TIFF image.",
            save(ImageType::JPEG, [](auto& params) { params.Compression = ImageCompression::LZW; }));
}

TEST_F(Images, WithPalettesOfGrayBecomeBlackAndWhite) {
  // The four indices stand for the grays FF, 90, 40 and 00.
  auto const image =
      Open({"/Filter/ASCIIHexDecode/Width 4/Height 1/ColorSpace[/Indexed/DeviceGray 3<FF9040 00>]|00010203"});
  WString const path = StringToWString(testing::TempDir() + "black_and_white.tif");
  CImageSaveParams params;
  params.Compression = ImageCompression::CCITTG4;
  image->Save(path, ImageType::TIFF, params);
  // The two light grays become 1 and the two dark ones 0, which is 1100 or "c". The other four
  // bits only fill up the byte and are not compared.
  EXPECT_EQ("c", Hex(CImage(path).GetData()).substr(0, 1));
  std::remove(WStringToString(path).c_str());
}

TEST_F(Images, AreNotSavedWithoutTheirData) {
  for (char const* const space : {"/DeviceGray", "/DeviceCMYK", "[/Indexed/DeviceCMYK 0<12345678>]"}) {
    // The text after the bar is no Flate stream, so decoding fails.
    auto const broken = Open({"/Width 4/Height 2/ColorSpace" + std::string(space) + "/Filter/FlateDecode|no data"});
    WString const path = u"/tmp/image_test_broken.png";
    EXPECT_NE("none", ErrorOf([&] { broken->Save(path, ImageType::PNG); })) << space;
    // The failure may not leave a file behind.
    EXPECT_FALSE(std::ifstream(WStringToString(path)));
  }
}

TEST_F(Images, AreSavedWithoutProfilesOfOtherColors) {
  std::ifstream profile(RESOURCES_DIR "/Color/Profiles/sRGB.icc", std::ios::binary);
  std::string const bytes{std::istreambuf_iterator<char>(profile), {}};
  // With an empty profile the test would pass without showing anything.
  ASSERT_FALSE(bytes.empty());
  // The profile is for three components but the space has one, so it does not fit. Saving has to
  // succeed without it and keep the samples.
  auto const gray = Open({"/Width 4/Height 2/ColorSpace[/ICCBased 6 0 R]|12345678", "/N 1|" + bytes});
  WString const path = u"/tmp/image_test.png";
  gray->Save(path, ImageType::PNG);
  EXPECT_EQ(Hex(CImage(path).GetData()), Hex(gray->GetData()));
  std::remove(WStringToString(path).c_str());
}

TEST_F(Images, OfInksMixThemWhereTheyAreMissing) {
  // Gold goes from no ink to {0, 0.25, 1, 0} in CMYK, red from white to {1, 0, 0} in RGB, both in
  // a straight line.
  CExponentialFunction const gold({0, 1}, 4, {0, 0, 0, 0}, {0, 0.25, 1, 0}, 1), red({0, 1}, 3, {1, 1, 1}, {1, 0, 0}, 1);
  std::vector<boost::shared_ptr<CSeparationColorSpace>> const inks = {
      boost::make_shared<CSeparationColorSpace>(u"Gold", CNamedColorSpace::MakeDeviceCMYK(), gold),
      boost::make_shared<CSeparationColorSpace>(u"Red", CNamedColorSpace::MakeDeviceRGB(), red)};
  // Two components for each pixel: the first is all gold, the second all red.
  CImage const image({255, 0, 0, 255}, 2, 1, inks);
  EXPECT_EQ(2, image.GetNumberComponents());
  auto const space = image.GetColorSpace();
  // A cast to a reference throws if the space is of another kind.
  auto const& mixed = dynamic_cast<CDeviceNColorSpace const&>(*space);
  EXPECT_EQ((std::vector<double>{0, 0.25, 1, 0}), mixed.GetFunction()->Apply({1, 0}));
  // Half of gold is {0, 0.125, 0.5, 0}. Half of red is {1, 0.5, 0.5} in RGB, or {0, 0.5, 0.5, 0}
  // in CMYK, and the inks add up to {0, 0.625, 1, 0}.
  EXPECT_EQ((std::vector<double>{0, 0.625, 1, 0}), mixed.GetFunction()->Apply({0.5, 0.5}));
}

}  // namespace
