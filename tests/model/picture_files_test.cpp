// Picture files as they are read and written, without a document.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "content/content.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "image/collection.h"
#include "image/export.h"
#include "image/picture_files.h"
#include "image/save_params.h"
#include "page/page.h"
#include "support.h"
#include "tests/corpus.h"
#include "tests/failing_memory.h"

namespace {

// Reads in binary and through raw buffer iterators, so blanks and line ends stay as they are. A
// file that cannot be opened gives an empty string and no error here, so a missing file first
// shows in whatever the caller does with it.
std::string BytesOf(std::string const& name) {
  std::ifstream file(CORPUS "/" + name, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Collects the pictures in the order in which ImportPictures hands them over; returning true asks
// for the next one. Callers take front() without looking at the size, so they rely on an import
// that finds nothing to throw instead of returning quietly.
std::vector<CImage> ReadAll(CoreFile file) {
  std::vector<CImage> images;
  ImportPictures(file, {}, [&](ImportedImage image) {
    images.emplace_back(std::move(image));
    return true;
  });
  return images;
}

// The stream and the open file end with this call, while the images go on to the caller. Whatever
// tests ask of them later, such as GetData, has to work without the file that they came from.
std::vector<CImage> ReadAll(std::string const& bytes) {
  Bytes stream(bytes);
  CoreFileHolder file;
  BrioSupport::OpenFile(GetStreamFileSys(), PathOf(&stream), FileOpenMode::None, file.Receive());
  return ReadAll(file.Get());
}

// Both needs are set so that four inks and a separate plane of opacity come through to Describe
// and to the comparisons of KeepPictures, which expect to find them.
Picture ShownBy(CImage const& image) {
  PictureNeeds needs;
  needs.takesCmyk = needs.takesAlpha = true;
  return PictureOf(image.GetPDEElement(), needs);
}

// As "64x32 3x8 DCT alpha icc 300dpi".
std::string Describe(CImage const& image) {
  // The words come in a fixed order, and each is left out where it does not apply, so the tables
  // of expected texts must keep that order. A palette counts three bytes a color: 768 bytes become
  // palette256.
  Picture const picture = ShownBy(image);
  std::string text = std::to_string(picture.width) + "x" + std::to_string(picture.height) + " " +
                     std::to_string(picture.components) + "x" + std::to_string(picture.bits);
  if (image.GetCompression() == ImageCompression::DCT) text += " DCT";
  if (!picture.palette.empty()) text += " palette" + std::to_string(picture.palette.size() / 3);
  if (!picture.alpha.empty()) text += " alpha";
  if (!picture.profile.empty()) text += " icc";
  // A and D are both positive for an upright picture. A half turn makes them negative, as -1800
  // and -1200 for the photo of orientation 3, and a quarter turn makes them zero, so the test has
  // to include zero.
  if (image.GetMatrix().A <= 0 || image.GetMatrix().D <= 0) text += " turned";
  if (image.GetDidWarningsOccurDuringImport()) text += " warnings";
  // Rounded, because a resolution kept in other units need not come back as a whole number. 72 dpi
  // goes without mention: "127x64 3x8" also says that the resolution is 72.
  long const resolution = std::lround(image.GetHorizontalResolution());
  if (resolution != 72) text += " " + std::to_string(resolution) + "dpi";
  return text;
}

// The library is declared first, so it starts before the error handlers are set up and ends after
// they are gone. Turning the two members around would turn that order around as well.
class PictureFiles : public testing::Test {
 protected:
  CLibrary const library_;
  CoreErrorHandlerScope const errors_;
};

// Each description is compared as a whole, so a lost profile, an unexpected warning or another
// resolution fails the case just as a wrong size does.
TEST_F(PictureFiles, AreReadAsOthersReadThem) {
  struct {
    char const* file;
    char const* description;
  } const cases[] = {
      {"bmp-1-bit.bmp", "127x64 3x8"},
      {"bmp-4-bit-rle.bmp", "127x64 3x8"},
      {"bmp-16-bit-565.bmp", "127x64 3x8"},
      {"bmp-32-bit-alpha.bmp", "127x64 3x8 alpha"},
      {"bmp-8-bit-top-down.bmp", "127x64 3x8"},
      {"gif-interlaced.gif", "64x64 1x8 palette256"},
      {"gif-animated-transparent.gif", "16x16 1x8 palette2 alpha"},
      {"jpeg-baseline.jpg", "128x128 3x8 DCT 96dpi"},
      {"jpeg-cmyk-libjpeg.jpg", "48x32 4x8 DCT 200dpi"},
      {"jpeg-icc-profile.jpg", "100x100 3x8 DCT icc 300dpi"},
      {"jpeg-photo-orientation-3.jpg", "1800x1200 3x8 DCT turned"},
      {"jpeg-progressive.jpg", "600x800 3x8 DCT"},
      {"jpeg-truncated.jpg", "100x100 3x8 DCT"},  // only the mark of its end is missing
      {"png-damaged-crc.png", "1x1 1x1"},
      {"png-grey-16-bit.png", "32x32 1x8"},
      {"png-icc-profile-handwritten.png", "20x12 3x8 icc"},
      {"png-rgb-8-bit.png", "32x32 3x8"},  // of another gamma
      {"png-rgba-16-bit.png", "32x32 3x8 alpha"},
      {"png-transparent-palette.png", "32x32 3x8 alpha"},
      {"tiff-16-bit.tif", "157x151 3x16 96dpi"},
      {"tiff-cmyk.tif", "157x151 4x8 96dpi"},
      {"tiff-g3.tif", "400x300 1x1 300dpi"},
      {"tiff-icc-profile.tif", "400x300 3x8 icc 300dpi"},
      {"tiff-jpeg.tif", "512x384 3x8 96dpi"},
      {"tiff-old-jpeg-tiles.tif", "234x213 3x8 75dpi"},
      {"tiff-orientation.tif", "300x400 3x8 300dpi"},
      {"tiff-palette-4-bit.tif", "157x151 3x8 96dpi"},
      {"tiff-tiles-deflate.tif", "400x300 3x8 300dpi"},
  };
  // Looks at the first picture of each file, which for the animated GIF is its first frame. That
  // every page of a file arrives is counted separately with the TIFF of five pages.
  for (auto const& test : cases)
    EXPECT_EQ(Describe(ReadAll(BytesOf(test.file)).front()), test.description) << test.file;
  EXPECT_EQ(ReadAll(BytesOf("tiff-5-pages.tif")).size(), 5u);

  // Without the palette in the place that it names for the samples.
  std::string const bitmap = BytesOf("bmp-8-bit-top-down.bmp");
  // Bytes 10 and 11 are the low half of the offset at which a bitmap's samples begin. 54 is 14
  // bytes of file header and 40 of information header, so the changed offset names the place where
  // a palette would start. Equal data shows that the reader steps over the palette nevertheless.
  std::string forgetful = bitmap;
  forgetful.replace(10, 2, {54, 0});
  EXPECT_EQ(ReadAll(bitmap).front().GetData(), ReadAll(forgetful).front().GetData());
}

// The bitmap is put together by hand: 14 bytes of file header, 108 of information header and 4 of
// samples make 126. The mask of opacity is 0x8000, so the pixel 0xFFFF has its bit set and becomes
// 255, and 0x7FFF lacks it and becomes 0.
TEST_F(PictureFiles, AreOpaqueWhereTheirOnlyBitOfOpacitySaysSo) {
  std::string bitmap(126, '\0');
  bitmap[0] = 'B';
  bitmap[1] = 'M';
  // Each number fills four bytes. The one at 26 holds two fields of 16 bits, one plane and 16 bits
  // a pixel, and the one at 122 holds both pixels, the first in its low half.
  for (auto const& [place, number] :
       std::initializer_list<std::pair<size_t, uint32_t>>{{10, 122},
                                                          {14, 108},
                                                          {18, 2},
                                                          {22, 1},
                                                          {26, 1 | 16 << 16},
                                                          {30, 3},  // 2 x 1 pixels of 16 bits, with masks
                                                          {54, 0x7C00},
                                                          {58, 0x03E0},
                                                          {62, 0x001F},
                                                          {66, 0x8000},
                                                          {122, 0xFFFF | 0x7FFF << 16}}) {
    // Copied as bytes, since places such as 10 and 14 are not aligned for a number of 32 bits. It
    // writes them in the order of the machine, which must be little-endian to suit a bitmap.
    std::memcpy(&bitmap[place], &number, sizeof number);
  }
  // The four masks lie at 54 to 69, and a header of 56 bytes ends at 70, so both sizes take in the
  // mask of opacity. The samples stay at 122 in either case, behind a gap if the header is the
  // shorter one.
  for (char const headerSize : {56, 108}) {
    bitmap[14] = headerSize;
    EXPECT_EQ((std::vector<uint8_t>{255, 0}), ReadAll(bitmap).front().GetSoftMask()->GetData());
  }
}

// White, a red and a blue: in the three ways in which files count Lab, and in one that does not say what it is.
TEST_F(PictureFiles, AreReadInTheirColors) {
  // The same three colors in each notation. With photometric 8 the second and third sample are
  // signed; with 9 they are moved up by 128, so 81 and 70 become 209 and 198, and -112 becomes 16.
  // With 16 bits the high byte comes first.
  struct {
    int photometric, bits;
    std::string samples;
  } const cases[] = {
      {8, 8, {char(255), 0, 0, char(138), 81, 70, 75, 68, char(-112)}},
      {8, 16, {char(255), char(255), 0, 0, 0, 0, char(138), 0, 81, 0, 70, 0, 75, 0, 68, 0, char(-112), 0}},
      {9, 8, {char(255), char(128), char(128), char(138), char(209), char(198), 75, char(196), 16}},
      {0, 8, {char(255), char(255), char(255), char(255), 0, 0, 0, 0, char(255)}},
  };
  for (auto const& test : cases) {
    // Ten bytes: the mark of a big-endian TIFF, the offset 8 of its directory, and the count of
    // nine entries. The length is given because the text has zeros in it. The entries below must
    // stay nine and in rising order of their tags.
    std::string file("MM\0*\0\0\0\x8\0\x9", 10);
    // Writes the highest of the wanted bytes first, as the header promised: put(258, 2) appends 1
    // and then 2.
    auto const put = [&](uint32_t number, int bytes) {
      while (bytes--) file += char(number >> 8 * bytes);
    };
    // The directory ends at 122: ten bytes before the entries, nine entries of twelve bytes, and
    // four for the offset of the next directory. The three bit depths follow there, and the
    // samples at 128.
    constexpr int kShort = 3, kLong = 4, kEnd = 10 + 9 * 12 + 4;
    // One entry of 12 bytes: tag, type, a count of one, and the value in place. It fits all tags
    // but 258, which has three values.
    auto const entry = [&](int tag, int value) { put(tag, 2), put(kLong, 2), put(1, 4), put(value, 4); };
    entry(256, 3), entry(257, 1);
    // Three depths of two bytes are six and do not fit the four bytes for a value, so the entry
    // holds the offset at which they stand.
    put(258, 2), put(kShort, 2), put(3, 4), put(kEnd, 4);
    // A photometric of 0 stands for a file that is silent about its colors. Tag 263 then takes the
    // place of 262, which keeps the count at nine and the tags in order.
    entry(259, 1), entry(test.photometric ? 262 : 263, test.photometric), entry(273, kEnd + 6), entry(277, 3),
        entry(278, 1);
    entry(279, int(test.samples.size()));
    put(0, 4);
    for (int i = 0; i < 3; i++) put(test.bits, 2);
    CImage const image = ReadAll(file + test.samples).front();
    // No entry gives a resolution, for which 96 dpi is expected, and samples of 16 bits are
    // expected to arrive with 8 here. The size is asserted because the loop below reads nine
    // samples.
    ASSERT_EQ("3x1 3x8 96dpi", Describe(image));
    Picture const picture = ShownBy(image);
    constexpr int kColors[] = {255, 255, 255, 255, 0, 0, 0, 0, 255};
    // The way from Lab to RGB rounds, so each sample may be off by 3.
    for (int i = 0; i < 9; i++) EXPECT_NEAR(kColors[i], picture.samples[i], 3) << test.photometric << ", " << i;
  }
}

TEST_F(PictureFiles, TellWhyTheyCannotBeRead) {
  struct {
    char const* file;
    char const* message;
  } const whole[] = {
      {"bmp-os2-v2.bmp", "BMP module: BMP header is not valid.; DEBUG INFO: readBMPHeader"},
      {"jpeg-12-bit.jpg", "JPEG files with other than 8 bits per component are not supported."},
      {"tiff-bigtiff.tif", "TIFF files with 64-bit offsets (BigTIFF) are not supported."},
      {"files.tsv", "This image file is not of the proper type to be imported or cannot be read properly."},
  };
  // These files are whole but of a kind that is not read; the last is no picture at all. Each
  // message is compared to the letter, since it is what callers get to see.
  for (auto const& test : whole) {
    EXPECT_EQ(ErrorOf([&] { ReadAll(BytesOf(test.file)); }), test.message) << test.file;
  }
  struct {
    char const* file;
    // The message that most cut files share. Rows that name one of their own replace it.
    char const* message = "The image file is truncated.";
  } const cut[] = {{"bmp-24-bit.bmp"},
                   {"bmp-4-bit-rle.bmp"},
                   {"gif-interlaced.gif"},
                   {"png-rgb-8-bit.png"},
                   {"tiff-lzw.tif", "Quillery Error: the image data cannot be read, Error number: 1073741825"},
                   {"tiff-5-pages.tif", "Error reading TIFF file"}};
  for (auto const& test : cut) {
    std::string const bytes = BytesOf(test.file);
    EXPECT_EQ(ErrorOf([&] { ReadAll(bytes.substr(0, bytes.size() * 2 / 3)); }), test.message) << test.file;
  }

  // Between two chunks, the first of which is whole.
  std::string png = BytesOf("png-rgb-8-bit.png");
  // The length of a PNG chunk stands in the four bytes before its name, highest first, so data - 1
  // is its lowest byte. It is taken as unsigned because a length of 128 or more would otherwise
  // count as negative.
  size_t const data = png.find("IDAT"), half = static_cast<uint8_t>(png[data - 1]) / 2;
  // Halving the lowest byte halves the length only if the three bytes above it are zero, so this
  // must hold before the change.
  ASSERT_EQ(png.substr(data - 4, 3), std::string(3, '\0'));
  png[data - 1] = static_cast<char>(half);
  // Keeps the name, half of the data and four bytes in the place of the checksum. With a length of
  // 100 the chunk would now have 50, and the file would end 58 bytes after the start of the name,
  // where the next chunk should begin.
  EXPECT_EQ(ErrorOf([&] { ReadAll(png.substr(0, data + 4 + half + 4)); }), "The image file is truncated.");

  // What is left of these is a picture, which is made whole.
  for (char const* const file : {"jpeg-baseline.jpg", "jpeg-progressive.jpg"}) {
    std::string const bytes = BytesOf(file);
    EXPECT_TRUE(ReadAll(bytes.substr(0, bytes.size() * 2 / 3)).front().GetDidWarningsOccurDuringImport()) << file;
    EXPECT_NE(ErrorOf([&] { ReadAll(bytes.substr(0, 300)); }), "") << file;
  }

  // A mark in the middle that no reader gets over.
  std::string photo = BytesOf("jpeg-baseline.jpg");
  // Two bytes replace two, so everything behind them keeps its place and the false mark is the one
  // change.
  photo.replace(photo.size() / 2, 2, "\xFF\x28");
  EXPECT_TRUE(ReadAll(photo).front().GetDidWarningsOccurDuringImport());

  // Half of what is there, by a false height.
  struct {
    char const* file;
    size_t height;  // where its low byte stands, of a height below 256
  } const halves[] = {{"jpeg-baseline.jpg", 0}, {"bmp-24-bit.bmp", 22}, {"gif-interlaced.gif", 0}};
  // More rows are stored than the header now admits, and the reader has to warn of it. The
  // baseline JPEG, 128 pixels high, says 64, and the GIF says 32 instead of 64.
  for (auto const& half : halves) {
    std::string bytes = BytesOf(half.file);
    // Both marks are looked for in every file, but each is used just for its own format. In a GIF
    // the low byte of the height is 7 bytes behind the comma: after left, top and width. In a JPEG
    // it is 6 behind the mark of the frame: after a length, a precision and the high byte.
    size_t const frame = bytes.find("\xFF\xC0"), picture = bytes.find(std::string(",\0\0\0\0", 5));
    size_t const place = half.height ? half.height : bytes[0] == 'G' ? picture + 7 : frame + 6;
    bytes[place] = char(uint8_t(bytes[place]) / 2);
    EXPECT_TRUE(ReadAll(bytes).front().GetDidWarningsOccurDuringImport()) << half.file;
  }
}

// The name is for the traces of failures; the type is what WritePictures takes.
struct Format {
  char const* name;
  ImageType type;
};
constexpr Format kPng{"PNG", ImageType::PNG}, kBmp{"BMP", ImageType::BMP}, kGif{"GIF", ImageType::GIF},
    kJpeg{"JPEG", ImageType::JPEG}, kTiff{"TIFF", ImageType::TIFF};

// WritePictures asks for pages until the callback returns false. The first call fills in the
// picture and returns true, and the second leaves the page alone and returns false, so the file
// has one page. The flag lives in the lambda, which therefore is mutable.
void Write(Picture const& picture, Format const& format, CoreFileHolder const& file) {
  PictureFileOptions options;
  options.compression = ImageCompression::NONE;  // others may be taken as they are
  options.byteOrder = TIFFByteOrder::LittleEndian;
  WritePictures(file.Get(), format.type, options, [&, isWritten = false](Picture& page) mutable {
    if (!isWritten) page = picture;
    return !std::exchange(isWritten, true);
  });
}

// Opened for reading too, since the tests read the picture back through the same file after they
// have written it.
void MakeMemoryFile(CoreFileHolder& file) {
  BrioSupport::OpenFile(BrioSupport::GetMemoryFileSystem(), nullptr,
                        FileOpenMode::Read | FileOpenMode::Write | FileOpenMode::Create, file.Receive());
}

// 400 by 400 pixels of three bytes are 480000, and they are noise, so packing them gains little
// and the limit of 70000 is passed. The middle bits of the generator are taken because its lowest
// ones repeat soon.
TEST_F(PictureFiles, SayWhenThereIsNoRoomForThem) {
  Picture picture;
  picture.width = picture.height = 400;
  picture.components = 3;
  uint32_t random = 1;
  while (picture.samples.size() < 400 * 400 * 3)
    picture.samples.push_back(uint8_t((random = random * 1103515245 + 12345) >> 16));
  for (Format const& format : {kPng, kBmp, kGif, kJpeg, kTiff}) {
    CoreFileHolder file;
    MakeMemoryFile(file);
    // Set after the file is open, so that it is the writing that runs out of room, and lifted
    // again before the next format opens its own file.
    BrioSupport::SetMemoryLimit(70000);
    EXPECT_NE("none", ErrorOf([&] { Write(picture, format, file); })) << format.name;
    BrioSupport::SetMemoryLimit(0);
  }
}

// Nothing is left out for want of memory, nor is anything else blamed, nor does the process end.
TEST_F(PictureFiles, AreWholeOrSayThatMemoryIsShort) {
  Picture picture;
  picture.width = picture.height = 400;
  picture.components = 1;
  // 251 does not divide 400, so each row begins at another value than the one above it and a lost
  // or shifted row is noticed. All values are below the 256 colors of the palette.
  for (size_t i = 0; i < 400 * 400; i++) picture.samples.push_back(uint8_t(i % 251));
  for (int i = 0; i < 3 * 256; i++) picture.palette.push_back(uint8_t(i * 7));
  Picture expected = picture;
  // Colors are compared instead of indexes, because a format may number or store its palette in
  // another way and still show the same picture.
  ExpandPalette(expected);
  // A picture that comes back incomplete throws an error of its own, whose text is neither of the
  // two outcomes that count as honest.
  auto const writeAndRead = [&](Format const& format, CoreFileHolder const& file) {
    Write(picture, format, file);
    Picture read = ShownBy(ReadAll(file.Get()).front());
    ExpandPalette(read);
    if (read.samples != expected.samples) throw std::runtime_error("something is missing");
  };
  auto const isHonest = [](std::string const& outcome) { return outcome == "done" || outcome == "no memory"; };
  int refusals = 0;
  for (Format const& format : {kTiff, kPng, kBmp, kGif}) {
    SCOPED_TRACE(format.name);
    // Goes up by one megabyte to 16 and then by 16 to 128, since small limits are where the
    // outcome changes. Under sanitizers the loop does not run at all.
    for (size_t megabytes = 0; megabytes <= 128 && !kIsSanitized; megabytes += megabytes < 16 ? 1 : 16) {
      CoreFileHolder file;
      MakeMemoryFile(file);
      std::string const outcome = OutcomeWithin(megabytes << 20, [&] { writeAndRead(format, file); });
      EXPECT_TRUE(isHonest(outcome)) << megabytes << " MB: " << outcome;
      refusals += outcome != "done";
    }
    // Compares addresses, not letters: the formats in the list are copies of the constants and
    // share their names.
    if (format.name == kTiff.name) continue;  // its library falls over each small thing that it does not get
    // Here single requests for memory fail in turn, instead of a limit on the whole. The file is
    // made outside During, so that the failures fall on writing and reading.
    for (FailingMemory memory; memory.Next();) {
      CoreFileHolder file;
      MakeMemoryFile(file);
      std::string const outcome = OutcomeOf([&] { memory.During([&] { writeAndRead(format, file); }); });
      EXPECT_TRUE(isHonest(outcome)) << memory.Name() << ": " << outcome;
    }
  }
  // Without a single refusal the limits would have had no effect and the test would have shown
  // nothing. Only the loop over megabytes counts them, so under sanitizers the number must be
  // zero.
  EXPECT_EQ(refusals > 0, !kIsSanitized);
}

// Every kind of picture into every format that holds it, and back.
TEST_F(PictureFiles, KeepPictures) {
  struct {
    uint32_t components, bits;
    size_t colors;
    bool hasAlpha;
    std::vector<Format> formats;
  } const cases[] = {
      {1, 1, 0, false, {kPng, kTiff}},
      {1, 2, 0, false, {kPng, kTiff}},
      {1, 4, 0, false, {kPng, kTiff}},
      {1, 8, 0, false, {kPng, kTiff}},
      {1, 16, 0, false, {kTiff}},
      {1, 8, 0, true, {kPng, kTiff}},
      {3, 8, 0, false, {kPng, kBmp, kTiff}},
      {3, 16, 0, false, {kTiff}},
      {3, 8, 0, true, {kPng, kTiff}},
      {1, 1, 2, false, {kPng, kBmp, kTiff}},
      {1, 4, 11, false, {kPng, kBmp, kTiff}},
      {1, 2, 4, false, {kPng, kTiff}},
      {1, 8, 200, false, {kPng, kBmp, kGif, kTiff}},
      {4, 8, 0, false, {kTiff}},
      {4, 8, 0, true, {kTiff}},
  };
  for (auto const& test : cases) {
    Picture picture;
    picture.width = 13;
    picture.height = 7;
    picture.components = test.components;
    picture.bits = test.bits;
    picture.horizontalResolution = picture.verticalResolution = 300;
    uint32_t random = 1;
    // The same generator as above with its upper half taken, and brought below the limit. It
    // starts anew for each case, so a failure can be repeated.
    auto const next = [&](size_t limit) { return uint8_t((random = random * 1103515245 + 12345) / 65536 % limit); };
    // Indexes must stay within the palette: with 11 colors of 4 bits they run from 0 to 10.
    // Without a palette all values of the depth occur, and 16-bit samples are filled byte by byte.
    size_t const rowCount = 13 * test.components,
                 levels = test.colors ? test.colors : size_t{1} << std::min(test.bits, 8u);
    picture.samples.resize(picture.RowBytes() * picture.height);
    for (size_t y = 0; y < picture.height; y++) {
      // One byte for each sample before packing, or two where samples have 16 bits: three
      // components give 39 bytes for 13 pixels, or 78. PackSamples then sees the wide ones as
      // twice as many samples of 8 bits.
      std::vector<uint8_t> row(rowCount * std::max(test.bits / 8, 1u));
      for (uint8_t& sample : row) sample = next(levels);
      PackSamples(row.data(), row.size(), std::min(test.bits, 8u), picture.Row(y));
    }
    for (size_t i = 0; i < test.colors * 3; i++) picture.palette.push_back(next(256));
    for (size_t i = 0; i < (test.hasAlpha ? 13 * 7 : 0); i++) picture.alpha.push_back(next(256));

    for (Format const& format : test.formats) {
      SCOPED_TRACE(std::string(format.name) + " " + std::to_string(test.components) + "x" + std::to_string(test.bits) +
                   " colors " + std::to_string(test.colors));
      CoreFileHolder file;
      MakeMemoryFile(file);
      Write(picture, format, file);
      Picture read = ShownBy(ReadAll(file.Get()).front()), expected = picture;
      ExpandPalette(expected);
      ExpandPalette(read);
      EXPECT_EQ(read.bits, expected.bits);
      // 13 samples of one bit leave three bits of their second byte unused, which the formats may
      // fill as they like. With at least 8 bits for each sample there are no such bits to compare.
      for (Picture* const one : {&read, &expected}) ChangeBits(*one, std::max(one->bits, 8u));  // rows end anyhow
      EXPECT_EQ(read.samples, expected.samples);
      EXPECT_EQ(read.alpha, expected.alpha);
    }
  }
}

// PDF has no arithmetic codes.
TEST_F(PictureFiles, GetHuffmanCodesWhereTheyHaveOthers) {
  // A grey picture of 8 by 8 pixels, whose frame begins with FF C9, the mark for arithmetic codes.
  // It has zeros in it, so its length comes from sizeof, less the zero at the end.
  constexpr char kArithmetic[] =
      "\xFF\xD8\xFF\xE0\x00\x10\x4A\x46\x49\x46\x00\x01\x01\x00\x00\x01\x00\x01\x00\x00\xFF\xDB\x00\x43\x00"
      "\x10\x0B\x0C\x0E\x0C\x0A\x10\x0E\x0D\x0E\x12\x11\x10\x13\x18\x28\x1A\x18\x16\x16\x18\x31\x23\x25\x1D"
      "\x28\x3A\x33\x3D\x3C\x39\x33\x38\x37\x40\x48\x5C\x4E\x40\x44\x57\x45\x37\x38\x50\x6D\x51\x57\x5F\x62"
      "\x67\x68\x67\x3E\x4D\x71\x79\x70\x64\x78\x5C\x65\x67\x63\xFF\xC9\x00\x0B\x08\x00\x08\x00\x08\x01\x01"
      "\x11\x00\xFF\xCC\x00\x06\x00\x10\x10\x05\xFF\xDA\x00\x08\x01\x01\x00\x00\x3F\x00\xFB\xC2\x8E\x7E\x03"
      "\x80\xFF\xD9";
  CImage const image = ReadAll(std::string(kArithmetic, sizeof kArithmetic - 1)).front();
  EXPECT_EQ(Describe(image), "8x8 1x8 DCT");
  // The stream is taken as stored, since decoding it would leave pixels and no marks. FF C0 is the
  // frame of baseline Huffman codes, so finding it and not FF C9 shows that the data was recoded.
  std::string const data = ReadStreamData(image.GetStream()->GetQorObj(), StreamMode::Stored);
  EXPECT_NE(data.find("\xFF\xC0"), std::string::npos);
  EXPECT_EQ(data.find("\xFF\xC9"), std::string::npos);
}

// ---- As images ------------------------------------------------------------------------------------------------------

TEST_F(PictureFiles, StandUprightInTheirSize) {
  // The matrix gives the size in points: 100 pixels at 300 dpi are 24. A half turn has negative
  // sizes and is moved back by the full size; a quarter turn has its numbers in B and C.
  struct {
    char const* file;
    CMatrix matrix;
  } const cases[] = {
      {"jpeg-photo-orientation-3.jpg", {-1800, 0, 0, -1200, 1800, 1200}},
      {"jpeg-exif-orientation-6.jpg", {0, -128, 128, 0, 0, 128}},
      {"jpeg-icc-profile.jpg", {24, 0, 0, 24, 0, 0}},
      {"tiff-orientation.tif", {72, 0, 0, 96, 0, 0}},
      {"bmp-24-bit.bmp", {127, 0, 0, 64, 0, 0}},
  };
  for (auto const& test : cases) {
    CImage const image(StringToWString(CORPUS "/" + std::string(test.file)));
    EXPECT_EQ(image.GetMatrix().ToString(), test.matrix.ToString()) << test.file;
    int const turned = image.ForSaving().orientation;
    // A change of resolution makes a new image, which must remember how it was turned when it is
    // saved in its turn.
    for (int const resolution : {72, 36}) EXPECT_EQ(image.ChangeResolution(resolution).ForSaving().orientation, turned);
  }

  std::string photo = BytesOf("png-rgb-8-bit.png");
  // A chunk with 26 bytes of Exif data that give the orientation 6, followed by four zeros as its
  // checksum. The text is split before the name because the e of eXIf would otherwise be read as
  // one more hexadecimal digit of \x1A.
  constexpr char kTurned[] =
      "\0\0\0\x1A"
      "eXIfMM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0\0\0\0\0";
  // 8 bytes of signature and 25 of the header chunk: length, name, 13 bytes of data and a
  // checksum. The header has to stay first.
  constexpr size_t kBehindHeader = 33;
  photo.insert(kBehindHeader, kTurned, sizeof kTurned - 1);
  EXPECT_EQ(ReadAll(photo).front().GetMatrix().ToString(), CMatrix(0, -32, 32, 0, 0, 32).ToString());
}

TEST_F(PictureFiles, ReachDocumentsWithPaletteAndMask) {
  for (char const* const name : {"gif-interlaced.gif", "png-rgba-16-bit.png"}) {
    CImage const image(StringToWString(CORPUS "/" + std::string(name)));  // in no document yet
    CDocument document;
    CPage page = document.CreatePage(PagePosition::BeforeFirst, image.GetBoundingBox());
    page.GetContent().AddElement(image);
    page.UpdateContent();
    // NX1 is the name under which the page's resources hold the picture after UpdateContent. The
    // image is made again from that object, so the comparison sees what the document has and not
    // what the first image remembers.
    QorObj const drawn =
        Qor::GetByKey(Qor::GetByKey(Qor::GetByKey(page.GetPDFDict().GetQorObj(), "Resources"), "XObject"), "NX1");
    DoubleMatrix const unit = DoubleMatrix::Identity();
    CImage const copy(CoreReference<CoreElement>(ZURIdidWrite::CreateImageFromObject(&drawn, &unit, {}, nullptr)));
    EXPECT_EQ(copy.GetColorSpace()->ToString(), image.GetColorSpace()->ToString()) << name;
    EXPECT_EQ(copy.HasSoftMask(), image.HasSoftMask()) << name;
  }
}

TEST_F(PictureFiles, ShareTheirProfileInADocument) {
  WString const photo = u"" CORPUS "/jpeg-icc-profile.jpg";
  std::string const path = testing::TempDir() + "profiles.pdf";
  // Each call adds the picture twice, once made for the document and once on its own, so both ways
  // have to find the profile that is there already.
  auto const add = [&](CDocument& document) {
    CPage page = document.CreatePage(PagePosition::BeforeFirst, CRect(0, 0, 99, 99));
    page.GetContent().AddElement(CImage(photo, &document));
    page.GetContent().AddElement(CImage(photo));  // lies nowhere at first
    page.UpdateContent();
    document.Save(SaveFlags::Full, StringToWString(path));
  };
  {
    CDocument document;
    add(document);
  }
  // Each round has a thread and a library of its own and opens the saved file, so it meets the
  // profile as the file holds it. The join inside the loop keeps the rounds apart, as all of them
  // write the same path.
  for (int i = 0; i < 2; i++) {
    std::thread([&] {
      CLibrary const library;
      CDocument document(StringToWString(path));
      add(document);
    }).join();
  }
  std::ifstream file(path, std::ios::binary);
  std::string const bytes{std::istreambuf_iterator<char>(file), {}};
  // Three rounds of two pictures each have been saved, and the key of the profile's stream must
  // still occur exactly once in the file.
  size_t const first = bytes.find("/Alternate");
  EXPECT_NE(std::string::npos, first);
  EXPECT_EQ(std::string::npos, bytes.find("/Alternate", first + 1));
  std::remove(path.c_str());
}

TEST_F(PictureFiles, HoldCollections) {
  // An array and not a pointer to a literal, because mkdtemp writes the name of the new folder
  // into it. The removal at the end uses that changed name.
  char folder[] = "/tmp/picture_files_test.XXXXXX";
  WString const target = StringToWString(mkdtemp(folder) + std::string("/é.tif"));
  CImageCollection images(u"" CORPUS "/tiff-5-pages.tif");
  images.Append(CImage(u"" CORPUS "/png-rgba-16-bit.png"));
  EXPECT_EQ(images.GetCount(), 6);
  EXPECT_EQ(images.GetImage(3).GetWidth(), 227);
  EXPECT_EQ(ErrorOf([&] { images.GetImage(6); }), "Index out of range");
  EXPECT_EQ(ErrorOf([&] { images.Save(target, ImageType::PNG); }),
            "A multiple set of images can only be saved to an image type of TIFF.");
  images.Save(target, ImageType::TIFF);
  CImageCollection const read(target);
  ASSERT_EQ(read.GetCount(), 6);
  EXPECT_EQ(read.GetImage(3).GetData(), images.GetImage(3).GetData());
  EXPECT_TRUE(read.GetImage(5).HasSoftMask());

  // What cannot be written leaves what was there.
  CImageCollection const palette(CImage(u"" CORPUS "/gif-interlaced.gif"));
  CImageSaveParams halftone;
  halftone.HalftoneGrayImages = true;
  // A copy, so the attempt to save it leaves the collection that was read untouched. The file of
  // six pictures must still be complete after the failure.
  CImageCollection mixed = read;
  EXPECT_EQ(ErrorOf([&] { mixed.Save(target, ImageType::TIFF, halftone); }), "Image is not gray.");
  EXPECT_EQ(CImageCollection(target).GetCount(), 6);
  EXPECT_EQ(ErrorOf([&] { palette.Save(u"/nowhere/a.tif", ImageType::TIFF); }),
            "/nowhere/a.tif: writing to the file failed, Error number: 1073807363");
  EXPECT_EQ(ErrorOf([] { CImageCollection().Save(u"a.tif", ImageType::TIFF); }),
            "No images are in this collection, therefore no saving can be performed.");
  EXPECT_EQ(ErrorOf([] { CImageCollection(u"" CORPUS "/files.tsv"); }), "Invalid Image file");
  std::filesystem::remove_all(folder);
}

}  // namespace
