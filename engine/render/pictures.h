// Images as lists have them: brought to about the size in which they are seen, and to the colors of the pixels.
#pragma once

#include <map>
#include <memory>
#include <tuple>
#include <utility>
#include <vector>

#include "engine/api/large_pages.h"
#include "engine/base/geometry.h"
#include "engine/imagecodecs/row_shrinker.h"
#include "engine/images/image.h"
#include "engine/render/pixel_colors.h"

struct Bitmap {
  int width = 0, height = 0, channels = 1;
  PictureBytes bytes;
  Box part{0, 0, 1, 1};  // that it shows of its image, whose upper left corner is 0,0

  uint8_t* Row(int y) { return bytes.data() + size_t(y) * width * channels; }
  uint8_t const* Row(int y) const { return bytes.data() + size_t(y) * width * channels; }
};

// The place of an image: its unit square, upright or turned. Upright ones fill whole pixels, so that neighbours leave
// no seam.
struct ImagePlace {
  Matrix matrix;
  bool isUpright;
  double width, height;  // of its sides, in pixels

  explicit ImagePlace(Matrix const& matrix);
};

// The bitmaps that have smooth transitions between their pixels where they are enlarged.
enum class Smoothed : uint8_t { None, IfLittleEnlarged, All };

// A bitmap as it is seen in its place.
class PlacedBitmap {
 public:
  PlacedBitmap() = default;
  PlacedBitmap(std::shared_ptr<Bitmap const> bitmap, ImagePlace const& place, Smoothed smoothed);

  explicit operator bool() const { return bitmap_ != nullptr; }
  void Read(int x, int y, int count, uint8_t* bytes) const;

 private:
  std::shared_ptr<Bitmap const> bitmap_;
  Matrix fromPixels_;
  void ReadLevel(int x, int y, int count, uint8_t* bytes) const;

  enum class Way : uint8_t { Exact, Nearest, SmoothLevel, Smooth } way_ = Way::Exact;
  // The column or row of an exact one, which may be turned or a mirror image, at a pixel.
  struct Line {
    int perX = 0, perY = 0, atOrigin = 0;
    int At(int x, int y) const { return perX * x + perY * y + atOrigin; }
  } column_, row_;
};

struct ReadImage {
  std::shared_ptr<Bitmap const> colors;  // of a stencil or a soft mask: how much it covers
  std::shared_ptr<Bitmap const> alpha;   // what its color key leaves; colors are multiplied by it. May be null
};

enum class ImagePart : bool { Samples, Alpha };  // of JPEG 2000 pictures, which may have both

// Unpacks images. Of one that comes again, such as a picture in many sizes, it keeps the samples.
class ImageUnpacker {
 public:
  std::unique_ptr<RowReader> Rows(Image const& image, ImagePart which, int shrink);  // as Image::Rows; may be null

 private:
  struct Known {
    int shrink = 0;
    PictureShape shape;
    std::shared_ptr<std::vector<uint8_t> const> samples;  // null: it came once
  };
  std::map<std::pair<uint64_t, ImagePart>, Known> known_;  // by object
  size_t held_ = 0;
};

// Whole images as several drawings of a page show them, so that each is read once. They take a lot of memory: end it
// with the page.
class SharedPictures {
 public:
  struct Key {
    uint64_t object;
    ImagePart which;
    PixelColors const* colors;  // the first of those that are equal; null as for ReadPixels
    Atom intent;
    double width, height;

    auto Parts() const { return std::tuple(object, which, colors, intent, width, height); }
    bool operator<(Key const& other) const { return Parts() < other.Parts(); }
  };
  Key KeyOf(QorObj image, ImagePart which, ImagePlace const& place, PixelColors const* colors, Atom intent);

  ReadImage const* Find(Key const& key) const;        // null: not there yet
  void Keep(Key const& key, ReadImage const& image);  // unless there are many already

 private:
  std::vector<std::unique_ptr<PixelColors const>> colors_;
  std::map<Key, ReadImage> images_;
  size_t held_ = 0;
};

// `colors` may be null for stencils, soft masks and alpha. Of what would have more than `mostPixels`, only the visible
// part, given in pixels, is read.
ReadImage ReadPixels(ImageUnpacker& unpacker, Image const& image, ImagePart which, ImagePlace const& place,
                     Box const& visible, double mostPixels, PixelColors const* colors, GraphicState const& state);
