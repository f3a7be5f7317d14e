// Pictures as files have them that are no PDF. A table has all formats (file_picture.cpp).
//
//   ReadFilePictures(FileBytes(file), [&](FilePicture const& picture) { … return true; });
//   WriteFilePictures(ImageType::TIFF, [&](Picture& picture) { … return isThereOne; }, {}, file);
//
// They read hostile data, as the filters of images do (image_codecs.h).
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/api/codes_images.h"
#include "engine/api/large_pages.h"
#include "engine/api/picture.h"
#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/imagecodecs/rows.h"

// What a file holds, to be read from anywhere.
struct FileBytes {
  FileBytes(std::string bytes);          // keeps them
  explicit FileBytes(File const& file);  // which must stay open

  std::string Take(uint64_t place, uint64_t count) const;  // raises Damaged when the file ends before

  uint64_t size;
  std::function<size_t(uint64_t place, void* buffer, size_t count)> read;  // fewer than `count` only at the end
};

struct FilePicture {
  enum class Kind : uint8_t { Jpeg, Png, Tiff, HdPhoto, Bmp, Gif } kind = Kind::Jpeg;
  PictureShape shape = {};  // of its rows; opacity is the last component
  bool hasOpacity = false;
  bool isPremultiplied = false;       // the colors are mixed with black as far as they are transparent
  bool isInverted = false;            // the highest sample is black, or no ink
  bool isLab = false;                 // 3 bytes or words as profiles count them
  bool isLossy = false;               // it was packed with loss
  int orientation = 1;                // as in Exif: how it must be turned to stand upright
  double gamma = 0;                   // by which colors that have no profile become those of screens; 0: they are
  std::string palette = {};           // three bytes of sRGB for each sample; empty: samples are colors
  std::string paletteOpacity = {};    // a byte for each of the first ones; the others are opaque
  std::vector<uint32_t> key = {};     // the one color that is transparent; empty: none
  std::string profile = {};           // ICC; empty: none
  double dpiAcross = 0, dpiDown = 0;  // 0: not said
  double pointHeight = 1;             // in widths of a point; counts where that is all that is said

  // May get worse while rows are read. Copies share it.
  std::shared_ptr<PictureState> state = std::make_shared<PictureState>(PictureState::Sound);

  // Reads the rows from the first one, each time anew. Raises Damaged when some are missing. Null for JPEG.
  std::function<std::unique_ptr<RowReader>()> rows = {};

  // The data as a filter of PDF takes them; null when there is no such filter. The parameters are as PDF spells them.
  std::function<std::unique_ptr<Reader>()> packed = {};
  std::string_view filter = {};
  std::string parameters = {};

  std::unique_ptr<RowReader> ColorRows() const;    // without opacity
  std::unique_ptr<RowReader> OpacityRows() const;  // null when all is opaque, or a key tells what is not
};

// Reads what its first bytes say that it is. Raises CannotRead for what is no picture, and Damaged for a broken one.
FilePicture ReadFilePicture(FileBytes const& file);

// All that a file has. Each is good for the call; false stops. Only TIFF files have more than one.
using TakeFilePicture = std::function<bool(FilePicture const& picture)>;
void ReadFilePictures(FileBytes const& file, TakeFilePicture const& take);

// The samples of a picture all at once, as they look: colors in the place of a palette, 0 for black or no ink, for
// screens, and without what is mixed into them. Not for JPEG.
struct PlainPicture {
  PictureShape shape;
  PictureBytes colors;
  PictureBytes opacity;  // a byte for each point; empty: all are opaque
};
PlainPicture ReadPlain(FilePicture const& picture, int mostBits = 16);

// Tells the type by its first bytes. Unknown for HD Photo, and for what is no picture.
ImageType TypeOfPictures(FileBytes const& file);

// Writes the pictures that `next` makes until it answers false. Only TIFF files have more than one. Raises BadArgument
// for samples that the format cannot hold.
using NextPicture = std::function<bool(Picture& picture)>;
void WriteFilePictures(ImageType type, NextPicture const& next, PictureFileOptions const& options, File& file);

// ---- For the formats, each in a file of its own ---------------------------------------------------------------------

FilePicture ReadBmpFile(FileBytes const& file);
FilePicture ReadGifFile(FileBytes const& file);
FilePicture ReadJpegFile(FileBytes const& file);
FilePicture ReadPngFile(FileBytes const& file);
void ReadTiffFile(FileBytes const& file, TakeFilePicture const& take);
FilePicture ReadJpegXrFile(FileBytes const& file);  // HD Photo

void WriteBmpFile(Picture picture, PictureFileOptions const& options, Writer& target);
void WriteGifFile(Picture picture, PictureFileOptions const& options, Writer& target);
void WriteJpegFile(Picture picture, PictureFileOptions const& options, Writer& target);
void WritePngFile(Picture picture, PictureFileOptions const& options, Writer& target);
void WriteTiffFile(NextPicture const& next, PictureFileOptions const& options, File& file);

// Makes the opacity the last component, of 8 bits at least. Where it is mixed in, the colors are darker by it.
void JoinAlpha(Picture& picture, bool isMixedIn);

// Raises unless the file or the picture has what it must have.
inline void Require(bool isMet, char const* fault, EngineError error = EngineError::CannotRead) {
  if (!isMet) Fail(error, fault);
}

// Reads samples that are all unpacked.
std::function<std::unique_ptr<RowReader>()> RowsIn(PictureBytes samples, PictureShape const& shape);

// Raises unless that many bytes can hold the picture: a few may claim to be a huge one. Comes before memory is taken.
void CheckSize(PictureShape const& shape, uint64_t bytesInFile);

// How many come out of the data of a filter, or `most`: to look at them before they are handed on as they are.
uint64_t CountBytes(std::string_view filter, std::string_view data, uint64_t most);

// Some of the components, as bytes or words.
std::unique_ptr<RowReader> PickComponents(std::unique_ptr<RowReader> rows, std::vector<int> components);
