// The pictures of XPS packages as images of the new document. Data that PDF knows stay as they are.
#pragma once

#include <map>
#include <string>

#include "engine/xps/colors.h"

// The quality of pictures, as "QFactor" of PostScript has it. 0: those that are packed without loss stay so.
struct XpsPictureQuality {
  double color = 0, gray = 0;
};

struct XpsPicture {
  QorObj image;
  double width = 0, height = 0;  // in units of 1/96 inch, by its resolution
};

class XpsPictures {
 public:
  XpsPictures(XpsPackage& package, XpsColors& colors, XpsPictureQuality const& quality)
      : package_(package), colors_(colors), quality_(quality) {}

  // `source` as an ImageBrush names it: a part, or one with a color profile. Raises CannotRead for no picture.
  XpsPicture const& Get(std::string_view source, XpsNode const& brush, Document& document);

 private:
  XpsPackage& package_;
  XpsColors& colors_;
  XpsPictureQuality const quality_;
  std::map<std::string, XpsPicture> known_;
};
