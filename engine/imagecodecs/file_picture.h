// Pictures as files have them that are no PDF: JPEG, PNG, TIFF and HD Photo.
//
//   FilePicture const picture = ReadFilePicture(bytes);
//   std::unique_ptr<RowReader> const rows = picture.ColorRows();
//
// They read hostile data, as the filters of images do (image_codecs.h).
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/atom.h"
#include "engine/imagecodecs/rows.h"

struct FilePicture {
  PictureShape shape;  // of its rows; opacity is the last component
  bool hasOpacity = false;
  bool isPremultiplied = false;       // the colors are mixed with black as far as they are transparent
  bool isInverted = false;            // the highest sample is black, or no ink
  bool isLossy = false;               // it was packed with loss
  std::string palette = {};           // three bytes of sRGB for each sample; empty: samples are colors
  std::string paletteOpacity = {};    // a byte for each of the first ones; the others are opaque
  std::vector<uint32_t> key = {};     // the one color that is transparent; empty: none
  std::string profile = {};           // ICC; empty: none
  double dpiAcross = 0, dpiDown = 0;  // 0: not said

  std::function<std::unique_ptr<RowReader>()> rows;  // from the first one, each time anew

  // The data as a filter of PDF takes them; None: there is no such filter. The parameters are as PDF spells them.
  Atom filter = Atom::None;
  std::string packed = {}, parameters = {};

  std::unique_ptr<RowReader> ColorRows() const;    // without opacity
  std::unique_ptr<RowReader> OpacityRows() const;  // null when all is opaque, or a key tells what is not
};

// By its first bytes. Raises CannotRead for what is no such picture, and Damaged for a broken one.
FilePicture ReadFilePicture(std::string data);

// One for each kind, in files of their own.
FilePicture ReadJpegFile(std::string data);
FilePicture ReadPngFile(std::string data);
FilePicture ReadTiffFile(std::string data);
FilePicture ReadJpegXrFile(std::string data);  // HD Photo
