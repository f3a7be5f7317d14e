// An image of page content: what its dictionary says, and its samples.
//
//   Image const image = Image::Of(stream);
//   std::unique_ptr<RowReader> const rows = image.Rows();
//
// The samples come as they are stored; what they mean is said by `space` and `decode`.
#pragma once

#include <string_view>
#include <vector>

#include "engine/codecs/filters.h"
#include "engine/color/color_space.h"
#include "engine/imagecodecs/rows.h"
#include "engine/objects/held_object.h"

struct Image {
  // Both raise BadObject for what can be no image. `resources` have the color spaces that it names; may be null.
  static Image Of(QorObj stream, QorObj resources = {});
  // Inline: the short keys and names count, too. The data are lent for as long as the rows are read.
  static Image Of(QorObj dictionary, std::string_view data, QorObj resources);
  // The same for who asks for no samples: also of one that is too wide for them to be read.
  static Image Describe(QorObj stream, QorObj resources);
  // A mask of another image, which has none itself, whatever it says.
  static Image OfMask(QorObj stream);

  PictureShape shape;           // of the samples as they arrive, also where the dictionary is wrong about them
  bool isStencil = false;       // "ImageMask": samples say where to paint, not what
  Ref<ColorSpace> space;        // null for a stencil
  std::vector<Limits> decode;   // what the lowest and the highest sample of each component mean
  bool HasPlainDecode() const;  // which images have that say nothing of it
  bool IsInverted() const;      // the highest sample of each component means the lowest value
  bool isInterpolated = false;
  Atom intent = Atom::None;

  // Color key: the samples, for each component, that are transparent. Empty: none.
  struct Key {
    uint32_t low, high;
  };
  std::vector<Key> key;
  HeldObject mask;         // a stencil that cuts it out; null: none
  HeldObject softMask;     // an image that is its opacity; null: none
  int softMaskInData = 0;  // "SMaskInData" of JPX; 2: its matte counts for the image itself
  bool HasMask() const { return softMask || softMaskInData || mask || !key.empty(); }  // of any of these kinds
  std::vector<double> matte;  // of a soft mask: the color with which the samples of its image are mixed already
  ImageFilter filter = ImageFilter::None;  // that its data need besides those of all streams
  uint8_t missing = 0;                     // what stands for bytes that data without a codec lack at their end

  // The samples from the first row on, each time anew. With `shrink` the picture may come out smaller by up to 2 to its
  // power, in either direction, whatever costs least: ask the rows for their shape. Averages then, never of indexes.
  std::unique_ptr<RowReader> Rows(int shrink = 0) const;
  std::unique_ptr<RowReader> AlphaRows(int shrink = 0) const;  // of the softMaskInData; null when there is none

  HeldObject dictionary;        // or stream
  std::string_view inlineData;  // of an inline image
  HeldObject resources;
};

// Finds an entry, else that under its short key: inline images have those, and some writers use them elsewhere.
QorObj EntryOf(QorObj dictionary, Atom key, Atom shortKey);

struct FaxParameters;                           // image_codecs.h
FaxParameters FaxParametersOf(QorObj entries);  // "DecodeParms"; may be null
