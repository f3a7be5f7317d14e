// Parts of pages as opaque pictures, for those who cover what is transparent there.
//
//   AreaPainter painter(document, colors, settings);
//   for (AreaPicture const& picture : painter.Paint(page, area)) Show(picture.image, picture.place);
#pragma once

#include <map>
#include <string>

#include "engine/base/names.h"
#include "engine/flattening/mixing_colors.h"
#include "engine/flattening/picture_packing.h"
#include "engine/flattening/transparent_areas.h"
#include "engine/render/pictures.h"

struct PictureSettings {
  double fineDpi = 300, coarseDpi = 150;  // of text and lines, and of all else
  bool isCut = true;                      // to the pixels that something transparent has changed
  PicturePacking color, gray;
  ImageEncoding mono = {Names::FlateDecode};
};

struct AreaPicture {
  QorObj image;
  Matrix place;  // of the unit square in the page's space
};

// One, unless it would be very large; none when nothing transparent can be seen there.
using AreaPictures = std::vector<AreaPicture>;

class AreaPainter {
 public:
  AreaPainter(Document& document, PageColors& colors, PictureSettings settings)
      : document_(document), colors_(colors), settings_(std::move(settings)) {}

  // All that has been painted until the end of the area. Things that wait for their pictures, in the order of painting,
  // cannot be seen beneath this one.
  AreaPictures Paint(QorObj page, TransparentArea const& area, std::vector<PaintPlace> const& waiting);

  // The last one of them, with the page and the others below it.
  AreaPictures Paint(QorObj page, Box const& pageBox, SeenColors colors, std::vector<Appearance> const& appearances);

  // The page as it is, but for its annotations.
  AreaPictures PaintWhole(QorObj page, SeenColors colors, Box const& box);

 private:
  struct Cover;
  struct Part;
  struct Raster;
  static Raster RasterFor(Box const& box, double dpi);
  static std::optional<Raster> RasterOf(TransparentArea::Picture const& picture, double dpi);
  // What the page has painted until some place, so that those who lie upon it need not paint it again.
  struct Ground {
    MixingColors const* colors = nullptr;  // null: nothing yet
    PaintPlace end = {};
    PictureBytes pixels = {};
  };
  AreaPictures Paint(QorObj page, Raster const& raster, MixingColors const& colors, PageDrawing const& with,
                     PageDrawing const* without, PictureBytes* ground = nullptr);
  PictureBytes Draw(QorObj page, PageDrawing drawing, MixingColors const& colors, PictureShape const& shape,
                    PictureBytes const* ground);
  void TurnTo(QorObj page);
  PictureBytes PageBelow(QorObj page, Box const& pageBox, Raster const& raster, MixingColors const& colors);
  static Cover ChangeBetween(PictureShape const& shape, PictureBytes const& a, PictureBytes const& b);
  static Part PartOf(PictureShape const& shape, PictureBytes const& pixels, Cover const& cover,
                     MixingColors const& colors);
  QorObj ImageOf(Part part, MixingColors const& colors);

  Document& document_;
  PageColors& colors_;
  PictureSettings const settings_;
  std::map<std::string, QorObj> images_;  // that were made, by what they are

  // The page that is being painted.
  uint64_t page_ = 0;
  SharedPictures shared_;
  Ground ground_;
  int appearances_ = 0;  // that were painted
};
