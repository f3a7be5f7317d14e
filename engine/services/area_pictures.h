// Parts of pages as opaque pictures, for those who cover what is transparent there.
//
//   AreaPainter painter(document, settings);
//   for (AreaPicture const& picture : painter.Paint(page, area)) Show(picture.image, picture.place);
#pragma once

#include <functional>
#include <map>
#include <string>

#include "engine/base/names.h"
#include "engine/render/inks.h"
#include "engine/render/page_drawing.h"
#include "engine/services/picture_packing.h"
#include "engine/services/transparent_areas.h"

struct PictureSettings {
  double fineDpi = 300, coarseDpi = 150;  // of text and lines, and of all else
  bool isCut = true;                      // to the pixels that something transparent has changed
  Profile profile;                        // of their colors; null: the device colors that fit the page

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
  AreaPainter(Document& document, PictureSettings settings) : document_(document), settings_(std::move(settings)) {}

  std::function<bool()> isCancelled = {};

  // All that has been painted until the end of the area.
  AreaPictures Paint(QorObj page, TransparentArea const& area);

  // The last one of them, with the page and the others below it.
  AreaPictures Paint(QorObj page, SeenColors colors, std::vector<Appearance> const& appearances);

  // The page as it is, but for its annotations.
  AreaPictures PaintWhole(QorObj page, SeenColors colors, Box const& box);

 private:
  struct Colors;
  struct Cover;
  struct Part;
  Colors ColorsFor(QorObj page, SeenColors seen) const;
  AreaPictures Paint(QorObj page, Box const& box, double dpi, Colors const& colors, PageDrawing const& with,
                     PageDrawing const* without);
  PictureBytes Draw(QorObj page, PageDrawing drawing, Colors const& colors, PictureShape const& shape) const;
  static Cover ChangeBetween(PictureShape const& shape, PictureBytes const& a, PictureBytes const& b);
  static Part PartOf(PictureShape const& shape, PictureBytes const& pixels, Cover const& cover, Colors const& colors);
  QorObj ImageOf(Part part, Colors const& colors);
  QorObj SpaceOf(Colors const& colors, std::vector<Ink> const& inks);

  Document& document_;
  PictureSettings const settings_;
  std::map<std::string, QorObj> images_, spaces_;  // that were made, by what they are
};
