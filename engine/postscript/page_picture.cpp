/*
 * Draws pages into pixels and writes them as PostScript pictures. PageInPixels chooses the
 * channels and the size, and its Rows gives any rows of the page in the colors of the program,
 * with spot inks mixed into the process inks where overprint is to be shown. PagePicture places
 * all rows as one picture. OverprintPictures draws strips twice, with overprint and without, lets
 * Changes find the squares where they differ, and places only these.
 */
#include "engine/postscript/page_picture.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/color/profiles.h"
#include "engine/postscript/picture_program.h"
#include "engine/render/inks.h"
#include "engine/render/page_drawing.h"

namespace {

Atom const kProcess[] = {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};

// How much light of each process ink's color a spot ink leaves, for each of its tints.
using LeftBySpot = std::array<std::array<uint8_t, 4>, 256>;

// Begins with a straight line from no ink to ink.cmyk, which stays where the ink has no space. At
// the end all amounts are turned into light, 255 for none taken away, so that MixInks can
// multiply.
LeftBySpot LightLeftBy(Ink const& ink) {
  LeftBySpot left;
  std::array<uint8_t, 256> tints;
  for (int tint = 0; tint < 256; tint++) {
    tints[tint] = static_cast<uint8_t>(tint);
    for (int k = 0; k < 4; k++) left[tint][k] = static_cast<uint8_t>(std::lround(tint * ink.cmyk[k]));
  }
  // Writes all 256 colors in one call, from the first array on, which needs the arrays of four
  // bytes to lie back to back.
  if (ink.space) ink.space->To({WorkingProfile(WorkingSpace::Cmyk)})->Convert(tints.data(), left[0].data(), 256);
  for (auto& color : left) {
    for (uint8_t& amount : color) amount = 255 - amount;
  }
  return left;
}

// Holds references to the document and the options, which must outlive it. Its bitmap is a pattern
// without pixels: Rows copies it and gives the copy memory of its own.
class PageInPixels {
 public:
  PageInPixels(Document& document, QorObj page, Box const& visible, PageProgramOptions const& options)
      : document_(document), page_(page), options_(options) {
    ProgramColors const& colors = options.colors;
    if (options.overprint == Overprint::Shown) {
      bitmap_.format = PageBitmap::Inks;
      bitmap_.inks.assign(std::begin(kProcess), std::end(kProcess));
      for (Ink const& ink : InksOf(document, page)) {
        // The four process inks are there already. Each other ink gets a channel and a table at
        // the same time, so that channel 4 + n belongs to spots_[n].
        if (ink.isProcess) continue;
        bitmap_.inks.push_back(ink.name);
        spots_.push_back(LightLeftBy(ink));
      }
    } else if (colors.IsPlate()) {
      bitmap_.format = PageBitmap::Inks;
      bitmap_.inks = {colors.Ink(), Names::None};  // so that no other is mixed of the process inks, and printed there
    } else if (colors.HasInksOnly()) {
      bitmap_.format = PageBitmap::Cmyk;
    }
    constexpr double kMostBytes = 1 << 28;
    // The format must be settled by now, since the limit is one of bytes: with 8 channels it
    // leaves 1 << 25 pixels.
    double const scale = PixelScale(visible, options.pictureResolution, kMostBytes / bitmap_.Channels());
    width = std::max(1, static_cast<int>(std::ceil(visible.Width() * scale)));
    height = std::max(1, static_cast<int>(std::ceil(visible.Height() * scale)));
    // Scales by the rounded sizes and not by `scale`, so that the visible box fills the pixels
    // exactly. The negative height turns the page over, as rows count from the top.
    toPixels_ =
        Matrix::Move(-visible.left, -visible.top) * Matrix::Scale(width / visible.Width(), height / -visible.Height());
  }

  int width, height;
  int Channels() const { return bitmap_.Channels(); }

  // Some rows of the page, in the colors of a program: gray, RGB or CMYK.
  std::string Rows(int top, int count, bool overprints = true) const {
    std::string pixels(size_t(width) * count * Channels(), '\0');
    PageDrawing drawing;
    drawing.bitmap = bitmap_;
    drawing.bitmap.width = width;
    drawing.bitmap.height = count;
    drawing.bitmap.rowBytes = size_t(width) * Channels();
    drawing.bitmap.pixels = reinterpret_cast<uint8_t*>(pixels.data());
    // Moves row `top` of the page to row 0 of this bitmap, so that strips fit together without a
    // seam.
    drawing.matrix = toPixels_ * Matrix::Move(0, -top);
    drawing.isForPrint = true;
    drawing.overprints = overprints;
    drawing.appearances = &options_.appearances;
    if (!options_.hasContent) drawing.draws = [](PaintPlace const&) { return false; };
    drawing.layers = options_.layers;
    DrawPage(document_, page_, drawing);
    if (options_.overprint == Overprint::Shown) {
      MixInks(pixels);
    } else if (options_.colors.IsPlate()) {
      size_t const channels = Channels(), pixelCount = pixels.size() / channels;
      // Keeps the first channel, the plate's ink. Reading is never behind writing, so this works
      // in place.
      for (size_t i = 0; i < pixelCount; i++) pixels[i] = pixels[i * channels];
      pixels.resize(pixelCount);
    }
    return pixels;
  }

 private:
  // The process inks with all others printed over them, or what a plate has of that.
  void MixInks(std::string& pixels) const {
    size_t const channels = Channels(), count = pixels.size() / channels;
    // This is 4 for an ink that is no process ink. Its plate stays empty here, since spot inks are
    // mixed into the four others.
    size_t const plate = std::find(kProcess, std::end(kProcess), options_.colors.Ink()) - kProcess;
    auto* to = reinterpret_cast<uint8_t*>(pixels.data());
    for (size_t i = 0; i < count; i++) {
      auto const* const from = reinterpret_cast<uint8_t const*>(&pixels[i * channels]);
      uint8_t mixed[4];
      for (size_t k = 0; k < 4; k++) {
        int light = 255 - from[k];
        // Each spot ink lets through a share of the light. Cyan 128 leaves 127; a tint that lets
        // through 128 of 255 makes (127 * 128 + 127) / 255 = 64, so that 191 is written.
        for (size_t spot = 0; spot < spots_.size(); spot++)
          light = (light * spots_[spot][from[4 + spot]][k] + 127) / 255;
        mixed[k] = static_cast<uint8_t>(255 - light);
      }
      if (options_.colors.IsPlate()) {
        *to++ = plate < 4 ? mixed[plate] : 0;
      } else {
        to = std::copy_n(mixed, 4, to);
      }
    }
    // At most four bytes were written for each pixel of four channels or more, so the results lie
    // at the front and the rest is cut off.
    pixels.resize(to - reinterpret_cast<uint8_t*>(pixels.data()));
  }

  Document& document_;
  QorObj const page_;
  PageProgramOptions const& options_;
  PageBitmap bitmap_;
  std::vector<LeftBySpot> spots_;
  Matrix toPixels_;
};

// Turns amounts of ink into gray: full ink, 255, becomes 0, which is black.
void InvertPlate(std::string& pixels) {
  for (char& pixel : pixels) pixel = static_cast<char>(~pixel);
}

// Needs whole pixels of three bytes.
bool IsGray(std::string const& rgb) {
  for (size_t i = 0; i < rgb.size(); i += 3) {
    if (rgb[i] != rgb[i + 1] || rgb[i + 1] != rgb[i + 2]) return false;
  }
  return true;
}

// Where two drawings of some rows differ, in squares of so many pixels.
class Changes {
 public:
  // Both drawings must have the same size, with `rows` rows of `width` pixels. The squares at the
  // right and bottom edges may be cut off, so their counts are rounded up.
  Changes(std::string const& drawing, std::string const& other, int width, int rows, int side)
      : width_(width),
        rows_(rows),
        side_(side),
        columns_((width + side - 1) / side),
        pixelBytes_(drawing.size() / rows / width),
        squares_(size_t(columns_) * ((rows + side - 1) / side)) {
    auto const isChanged = [&](int x, int y, int count) {
      return std::memcmp(&drawing[PlaceOf(x, y)], &other[PlaceOf(x, y)], count * pixelBytes_) != 0;
    };
    for (int y = 0; y < rows; y++) {
      // One comparison passes over a row without changes, before any pixel is looked at.
      if (!isChanged(0, y, width)) continue;
      int noted = 0;  // up to this column, squares near the row's last change are known
      for (int x = 0; x < width; x++) {
        if (!isChanged(x, y, 1)) continue;
        int const end = std::min(x + kNear + 1, width);
        // In a row of 100, a change at 10 notes columns 6 to 14, and one at 11 then adds just
        // column 15. At the right edge, 98 notes up to 99, and for 99 `noted` is 100 already: end
        // - 1 keeps the range from being empty.
        Note(std::min(std::max(x - kNear, noted), end - 1), end, y);
        noted = end;
      }
    }
  }

  // Empty where nothing has changed, which OverprintPictures takes as a sign to write nothing.
  PixelBox Around() const {
    return {used_.left * side_, used_.top * side_, std::min(used_.right * side_, width_),
            std::min(used_.bottom * side_, rows_)};
  }

  // What a drawing has in them, without a place.
  DrawnThing PartOf(std::string const& drawing) const {
    PixelBox const box = Around();
    DrawnThing part;
    part.shape = {static_cast<uint32_t>(box.Width()), static_cast<uint32_t>(box.Height()),
                  static_cast<uint8_t>(pixelBytes_), 8};
    for (int y = box.top; y < box.bottom; y++) {
      for (int x = box.left; x < box.right; x++) {
        bool const isSeen = Has(x, y);
        // Away from the edges, noted areas are at least nine pixels wide and high, so these four
        // points find one that is up to four pixels away. Such pixels keep their color though they
        // are not to be seen.
        bool const isNear = isSeen || Has(x - kNear, y - kNear) || Has(x + kNear, y - kNear) ||
                            Has(x - kNear, y + kNear) || Has(x + kNear, y + kNear);
        part.opacity.push_back(isSeen ? 255 : 0);
        isNear ? part.pixels.append(drawing, PlaceOf(x, y), pixelBytes_) : part.pixels.append(pixelBytes_, '\0');
      }
    }
    return part;
  }

 private:
  // Coarse printers fill more than the pixels of a thing, and may show a little of what lies beside pictures.
  static constexpr int kNear = 4;

  size_t PlaceOf(int x, int y) const { return (size_t(y) * width_ + x) * pixelBytes_; }

  // The squares of these columns that are near the row.
  void Note(int begin, int end, int y) {
    PixelBox const around{begin / side_, std::max(y - kNear, 0) / side_, (end - 1) / side_ + 1,
                          std::min(y + kNear, rows_ - 1) / side_ + 1};
    used_.Add(around);
    for (int j = around.top; j < around.bottom; j++) {
      for (int i = around.left; i < around.right; i++) squares_[size_t(j) * columns_ + i] = true;
    }
  }

  bool Has(int x, int y) const {  // beyond the edges as at them
    x = std::clamp(x, 0, width_ - 1), y = std::clamp(y, 0, rows_ - 1);
    return squares_[size_t(y / side_) * columns_ + x / side_];
  }

  int const width_, rows_, side_, columns_;
  size_t const pixelBytes_;
  std::vector<bool> squares_;
  PixelBox used_;  // of the squares
};

}  // namespace

std::string PagePicture(Document& document, QorObj page, Box const& visible, PageProgramOptions const& options) {
  PageInPixels const drawn(document, page, visible, options);
  std::string pixels = drawn.Rows(0, drawn.height);
  PictureShape shape{static_cast<uint32_t>(drawn.width), static_cast<uint32_t>(drawn.height)};
  size_t const count = size_t{shape.width} * shape.height;
  if (options.colors.IsPlate()) InvertPlate(pixels);
  // Gray pixels in RGB shrink to a third. The number of components below follows from the size
  // that is left.
  if (pixels.size() == count * 3 && IsGray(pixels)) {
    for (size_t i = 0; i < count; i++) pixels[i] = pixels[i * 3];
    pixels.resize(count);
  }
  shape.components = static_cast<uint8_t>(pixels.size() / count);
  shape.bits = 8;
  ProgramText text;
  text.Add("q ").Array({visible.Width(), 0, 0, visible.Height(), visible.left, visible.bottom}).Add("concat\n");
  AddPicture(text, RowsOf(std::make_unique<ViewReader>(pixels), shape), options.dialect);
  return text.Add("Q\n").Take();
}

std::string OverprintPictures(Document& document, QorObj page, Box const& visible, PageProgramOptions const& options) {
  PageInPixels const drawn(document, page, visible, options);
  // Where clips cut out the pictures, they must be simple.
  int const side = options.dialect.level < 3 ? 16 : 1;
  constexpr int64_t kMostBytes = 1 << 26;
  // For 5000 pixels of 4 channels this makes strips of 3355 rows, and at least one row for the
  // widest page.
  int const mostRows = std::max(1, static_cast<int>(kMostBytes / (int64_t{drawn.width} * drawn.Channels())));
  ProgramText text;
  for (int top = 0; top < drawn.height; top += mostRows) {
    int const rows = std::min(mostRows, drawn.height - top);
    std::string const over = drawn.Rows(top, rows), covering = drawn.Rows(top, rows, false);
    Changes const changes(over, covering, drawn.width, rows, side);
    PixelBox const box = changes.Around();
    if (box.IsEmpty()) continue;
    DrawnThing part = changes.PartOf(over);
    if (options.colors.IsPlate()) InvertPlate(part.pixels);
    // Counts from the bottom of the page: with a height of 1000, a strip from 600 and a box that
    // ends at its row 50, the picture begins at 350. The factors that follow take pixels to
    // points.
    Matrix const toRows{
        double(box.Width()), 0, 0, double(box.Height()), double(box.left), double(drawn.height - top - box.bottom)};
    part.place = toRows * Matrix::Scale(visible.Width() / drawn.width, visible.Height() / drawn.height) *
                 Matrix::Move(visible.left, visible.bottom);
    text.Add("q ").Array(part.place).Add("concat\n");
    // Without a conversion, as Rows has given the colors of the program already.
    AddPicture(text, part, nullptr, options.dialect);
    text.Add("Q\n");
  }
  return text.Take();
}
