// New image XObjects, from samples or from data that are encoded already.
//
//   QorObj const entries = NewDictionary({});
//   PutEntry(entries, Names::ColorSpace, space->Object());
//   QorObj const image = NewImage(store, entries, std::move(rows), {Names::FlateDecode});
#pragma once

#include <memory>

#include "engine/api/large_pages.h"
#include "engine/base/atom.h"
#include "engine/codecs/filters.h"
#include "engine/images/image.h"
#include "engine/objects/object.h"

struct JpegStyle;  // image_codecs.h

struct ImageEncoding {
  Atom filter = Atom::None;  // None stores the samples as they are
  QorObj parameters = {};    // "DecodeParms", or null
  QorObj how = {};           // of DCTDecode: "QFactor", 0.5 without it, where less is better; or null
  std::shared_ptr<JpegStyle const> style = nullptr;  // of DCTDecode: that of another picture, in place of `how`
  size_t size = 0;                                   // of JPXDecode: what to aim at, in place of `how`
};

// Takes over `entries`, all that is to be said besides what follows from the samples and their encoding. Raises
// BadArgument for samples that the filter cannot encode.
QorObj NewImage(QorDoc store, QorObj entries, std::unique_ptr<RowReader> rows, ImageEncoding const& encoding);

// Makes an image of samples that are all at hand, and are packed by Flate once they have to be (plain_data.h).
QorObj NewImage(QorDoc store, QorObj entries, PictureBytes samples, PictureShape const& shape);

// The same, but the data are as they shall be stored.
QorObj NewImage(QorDoc store, QorObj entries, Reader& data, PictureShape const& shape, ImageEncoding const& encoding);

// What an inline image shows, with its data as they are.
QorObj NewImage(QorDoc store, Image const& inlineImage);

// Makes the object for "DecodeParms".
QorObj NewParameters(FilterParameters const& parameters);

// Makes a mask of the opacity that JPEG 2000 data bring themselves; null when there is none.
QorObj NewSoftMask(QorDoc store, Image const& image);
