// The filters that only images have, each as rows of samples. Every one has a file of its own, the only one that knows
// the library behind it.
//
// They read hostile data: a small file that claims to be huge costs neither memory nor time before rows are read, and
// bounded memory then. Damaged data give what the well-known readers make of them.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "engine/api/types.h"
#include "engine/imagecodecs/rows.h"

// What codecs write, in memory.
class TextWriter : public Writer {
 public:
  void Write(std::string_view bytes) override { text.append(bytes); }
  std::string text;
};

// ---- DCT (jpeg.cpp) -------------------------------------------------------------------------------------------------

struct JpegOptions {
  int colorTransform = -1;  // "ColorTransform": 0, 1, or -1 when it is not given
  int shrink = 0;           // the picture may come out smaller, by 2 to the power of up to this
};
std::unique_ptr<RowReader> ReadJpeg(std::unique_ptr<Reader> data, JpegOptions const& options = {});
// Gray, RGB or CMYK, 8 bits; quality from 1 to 100.
void WriteJpeg(RowReader& rows, int quality, Writer& target);

// What files say besides the picture.
struct JpegLabels {
  double dpiAcross = 0, dpiDown = 0;  // 0: unknown
  std::string exif, profile;          // a segment, and ICC; or empty
};
void WriteJpeg(RowReader& rows, int quality, JpegLabels const& labels, Writer& target);

// How a JPEG picture is packed, for one that takes its place: what both show alike is the same to the last bit or two.
struct JpegStyle {
  struct Component {
    std::array<uint16_t, 64> table;  // of quantisation
    int across, down;                // samples of it where the finest ones have their most
  };
  std::vector<Component> components;
  bool isPlain = false;  // colors as they are, not turned into brightness and the rest
  bool isProgressive = false;
  struct Segment {
    int marker;
    std::string bytes;
  };
  std::vector<Segment> segments;  // comments, Exif and the like
};
JpegStyle ReadJpegStyle(std::unique_ptr<Reader> data, int colorTransform = -1);
void WriteJpeg(RowReader& rows, JpegStyle const& style, Writer& target);

// The very same picture in fewer bytes. Raises for damaged data, and for very large pictures. On any thread.
std::string RepackJpeg(std::string_view data);

// Without comments, Exif and the like, which say who took it, where and when. All else stays as it is.
std::string DropJpegNotes(std::string_view data);

// Whether all of it is there.
PictureState CheckJpeg(std::string_view data);            // jpeg_check.cpp
PictureState CheckJpegByDecoding(std::string_view data);  // of any kind; raises for what makes no picture at all
// Cameras leave some bytes behind the picture. Rows that nobody sees take more.
inline constexpr int kJpegPadding = 16;

// The very same picture as all readers of PDF take it: with Huffman codes, its height in front, and whole. What is
// missing becomes gray. `state` gets worse when there is more amiss than it says.
std::string MendJpeg(std::string_view data, PictureState& state);

// How long a picture is that anything may follow on; 0 when nothing marks its end.
size_t SizeOfJpeg(std::string_view data);

// ---- JPX (jpeg2000.cpp) ---------------------------------------------------------------------------------------------

struct Jpeg2000 {
  std::unique_ptr<RowReader> rows;   // of the color channels, palettes applied
  std::unique_ptr<RowReader> alpha;  // null when it has none
  bool isAlphaPremultiplied = false;
  enum class Space : uint8_t { Unknown, Gray, Rgb, Cmyk, Lab } space = Space::Unknown;  // of the samples as they arrive
  std::string profile;                                                                  // ICC, when the file has one
};
struct Jpeg2000Options {
  int shrink = 0;           // as for JPEG
  int components = 0;       // that the colors of the image have, which counts where the data do not tell; 0: unknown
  bool areIndexes = false;  // into a palette of the image, whatever one the data have
};
inline constexpr std::string_view kJpeg2000Code = "\xFF\x4F\xFF\x51";  // begins the samples, behind all else
Jpeg2000 ReadJpeg2000(std::string data, Jpeg2000Options const& options = {});
// Gray, RGB or CMYK, 8 or 16 bits. Without loss for quality 100. The quality follows from the size where one is given,
// in bytes.
std::string WriteJpeg2000(RowReader& rows, int quality, size_t size = 0);

// ---- CCITT fax (fax.cpp) --------------------------------------------------------------------------------------------

// The parameters of the filter.
struct FaxParameters {
  int k = 0;  // below 0: Group 4; 0: one-dimensional; above: mixed
  bool hasLineEnds = false, isByteAligned = false, hasBlockEnd = true, isBlack1 = false;
  uint32_t columns = 1728, rows = 0;  // 0: as many as there are
};
std::unique_ptr<RowReader> ReadFax(std::unique_ptr<Reader> data, FaxParameters const& parameters);
void WriteFax(RowReader& rows, FaxParameters const& parameters, Writer& target);

// How long a picture is that anything may follow on; 0 when it is damaged. The parameters say how many rows it has.
size_t SizeOfFax(std::string_view data, FaxParameters const& parameters);

// Group 4 in the middle of other data, as JBIG2 has it. Sets the bits of black samples in `rows`, which are 0 before,
// and answers how many bytes of the data were the picture's.
size_t ReadMmr(std::string_view data, uint32_t width, uint32_t height, uint8_t* rows, size_t rowBytes);

// ---- JBIG2 (jbig2.cpp) ----------------------------------------------------------------------------------------------

// 1 is black in the data, and arrives as 0, as in all images. `globals` may be empty.
std::unique_ptr<RowReader> ReadJbig2(std::string data, std::string_view globals);
