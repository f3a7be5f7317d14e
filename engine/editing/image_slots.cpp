// Images of page content as callers read, make and change them.
#include <algorithm>
#include <functional>
#include <limits>

#include "engine/api/kx_extras_pictures.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/codecs/codec.h"
#include "engine/color/profiles.h"
#include "engine/editing/element_handles.h"
#include "engine/images/converted_rows.h"
#include "engine/images/file_image.h"
#include "engine/images/opacity.h"
#include "engine/images/remade_image.h"
#include "engine/objects/arrays.h"
#include "engine/objects/image_data.h"
#include "engine/objects/import.h"
#include "engine/objects/temporary_store.h"

namespace {

// The handle must stand for an image element, since what follows reads and changes ImageElement
// fields through this reference.
ImageElement& ImageOf(CoreElement handle) { return As<ImageElement>(handle); }

// Short keys are those of inline images.
QorObj EntryOf(ImageElement& image, Atom key, Atom shortKey) {
  // The full key wins whenever the dictionary has it, so an entry under the short key counts only
  // without one under the full key. With neither, the lookup under the short key finds nothing.
  QorObj const dictionary = image.Dictionary();
  return GetEntry(dictionary, HasEntry(dictionary, key) ? key : shortKey);
}

// The stream and the matrix are set before the element is given out, so the caller never holds a
// handle to a half-made image. The stream is kept as it is, not copied here.
CoreElement NewElement(QorObj stream, Matrix const& matrix) {
  auto image = MakeRef<ImageElement>();
  image->stream = stream;
  image->SetMatrix(matrix);
  return GiveOut<CoreElement>(image);
}

// A count of zero puts a null object instead of an empty array. In PDF a null value equals a
// missing entry, so this is how the setters below clear Decode and Matte.
void PutNumbers(QorObj owner, Atom key, Fixed const* values, uint32_t count) {
  PutEntry(owner, key, count ? NewNumbers({}, std::vector<Fixed>(values, values + count)) : QorObj());
}

// Writes at most `count`, answers how many there are.
uint32_t ReadNumbers(QorObj array, Fixed* values, uint32_t count) {
  // Because the answer is the full count, callers can pass null values to learn the size first.
  // With six items and a count of 4, four values are written and 6 is answered. With fewer items
  // than count, the places beyond them keep what they held.
  uint32_t const all = static_cast<uint32_t>(CountItems(array));
  for (uint32_t i = 0; values && i < std::min(all, count); i++) {
    values[i] = ToFixed(GetDouble(GetItem(array, static_cast<int32_t>(i))));
  }
  return all;
}

// ---- Reading --------------------------------------------------------------------------------------------------------

uint64_t ByteCountOf(PictureShape const& shape) { return shape.RowBytes() * shape.height; }

// Goes on working when the element has gone.
class InlineSamples : public Reader {
 public:
  // The bytes are copied into data_ first and the image is pointed at that copy before its rows
  // are opened, so that the rows read from memory this reader owns.
  explicit InlineSamples(Image image) : data_(image.inlineData) {
    image.inlineData = data_;
    samples_ = ReadRows(image.Rows());
  }
  size_t Read(char* buffer, size_t count) override { return samples_->Read(buffer, count); }

 private:
  // Must stay declared before samples_: members are destroyed in reverse order, so the reader goes
  // before the bytes it reads.
  std::string const data_;
  std::unique_ptr<Reader> samples_;
};

// Only the local Image is changed here, not the element. An element without a stream is an inline
// image, whose bytes live with the element, hence the reader that carries its own copy.
std::unique_ptr<Reader> OpenSamples(ImageElement& element) {
  Image image = element.Read();
  image.missing = 0;
  if (!element.stream) return std::make_unique<InlineSamples>(std::move(image));
  return ReadRows(image.Rows());
}

// Builds rows of color and, if asked for, of opacity, turns both alike and hands each out as a
// stream. Without opacity the second stream of the record keeps its initial value.
CoreSeenImageRecord OpenSeen(ImageElement& element, bool takesOpacity, int orientation) {
  Image image = element.Read();
  if (!takesOpacity) image.softMask = {};  // which may tell of a matte
  SeenRows rows = takesOpacity ? RowsWithOpacity(image) : SeenRows{DecodedRows(image), nullptr};
  // Turning comes before the shape is read, so width and height in the record describe the rows as
  // handed out, even where the turn swaps them.
  rows.colors = TurnUpright(std::move(rows.colors), orientation);
  CoreSeenImageRecord seen;
  // This reference belongs to the rows, which are moved away below, so all fields must be copied
  // from it before that.
  PictureShape const& shape = rows.colors->Shape();
  seen.width = shape.width;
  seen.height = shape.height;
  seen.components = shape.components;
  seen.bits = shape.bits;
  seen.samples = HandOut(ReadRows(std::move(rows.colors)));
  // Opacity gets the same orientation as the colors, or the two streams would no longer match
  // sample for sample.
  if (rows.opacity) seen.opacity = HandOut(ReadRows(TurnUpright(std::move(rows.opacity), orientation)));
  return seen;
}

CoreImageRecord InfoOf(ImageElement& element) {
  Image const image = element.Describe();
  CoreImageRecord record;
  // XObject is set only for images with a stream. Mask is added independently, so an inline
  // stencil has Mask alone.
  record.attributes = element.stream ? ImageAttributes::XObject : ImageAttributes();
  if (image.isStencil) record.attributes = record.attributes | ImageAttributes::Mask;
  record.width = static_cast<int32_t>(image.shape.width);
  record.height = static_cast<int32_t>(image.shape.height);
  record.bitsPerComponent = image.shape.bits;
  // Decode comes straight from the dictionary, not from the described image. Without such an entry
  // the record keeps its initial values, and a longer array is cut to the size of the record.
  ReadNumbers(EntryOf(element, Names::Decode, Names::D), record.decode, std::size(record.decode));
  record.intent = image.intent;
  return record;
}

// The first one that does more than spell bytes in letters.
CoreFilterListRecord FilterOf(ImageElement& element) {
  // Filter may be one name or an array of names. The loop runs over the items of an array, once
  // for a lone name, and not at all for null, in which case the record comes back as constructed.
  QorObj const names = EntryOf(element, Names::Filter, Names::F);
  QorObj const parameters = EntryOf(element, Names::DecodeParms, Names::DP);
  bool const isList = IsArray(names);
  CoreFilterListRecord filters;
  for (int32_t i = 0; i < (isList ? CountItems(names) : !IsNull(names)); i++) {
    // Inline images may abbreviate filter names, such as A85 for ASCII85Decode, so the name is
    // expanded before it is compared and before it is given to the caller.
    std::string_view const name = FullNameOf(AtomText(GetName(isList ? GetItem(names, i) : names)));
    if (name == "ASCII85Decode" || name == "ASCIIHexDecode" || IsCryptFilter(name)) continue;
    filters.count = 1;
    filters.filter = MakeAtom(name);
    // Parameters in an array go by the position of the filter. For [ASCII85Decode DCTDecode] the
    // first is skipped and DCTDecode, at index 1, gets the parameters at index 1. Parameters that
    // are no array are passed on whole.
    filters.decodeParameters = IsArray(parameters) ? GetItem(parameters, i) : parameters;
    break;
  }
  return filters;
}

void FillReadSlots() {
  Fill(ZURIdidRead::GetImageInfo, [](CoreElement image, CoreImageRecord* info, uint32_t size) {
    Need(info);
    // The caller's record must have exactly the size known here, since the whole of it is
    // overwritten.
    if (size != sizeof *info) Fail(EngineError::BadArgument);
    *info = InfoOf(ImageOf(image));
  });
  Fill(ZURIdidRead::GetImageColorSpace, [](CoreElement handle) {
    ImageElement& image = ImageOf(handle);
    // Describe gives a temporary, so the space is stored in the element to outlive this call. The
    // next call replaces it, and a handle borrowed earlier must not be used after that.
    image.space = image.Describe().space;  // which the caller borrows, until it is asked for again
    return Borrow<CoreColorSpace>(image.space);
  });
  Fill(ZURIdidRead::IsImageXObject, [](CoreElement image) { return Bool16(bool(ImageOf(image).stream)); });
  Fill(ZURIdidRead::GetImageObject, [](CoreElement image, QorObj* stream) {
    Need(stream);
    *stream = ImageOf(image).stream;
  });

  Fill(ZURIdidWrite::GetSampleByteCount, [](CoreElement image) { return ByteCountOf(ImageOf(image).Read().shape); });
  // The buffer has to hold as many bytes as GetSampleByteCount answers, since both take the count
  // from the same shape.
  Fill(ZURIdidRead::ReadSamples, [](CoreElement image, uint32_t, void* buffer) {
    Need(buffer);
    uint64_t const count = ByteCountOf(ImageOf(image).Read().shape);
    size_t const read = ReadFully(*OpenSamples(ImageOf(image)), static_cast<char*>(buffer), count);
    // Data that end early leave no stale bytes in the buffer: if 900 of 1000 bytes could be read,
    // the last 100 become zero.
    std::fill_n(static_cast<char*>(buffer) + read, count - read, '\0');
  });
  // Opening runs inside Attempt, and samples stays null if no reader comes of it. The caller then
  // gets a null stream to test for.
  Fill(ZURIdidRead::OpenSamples, [](CoreElement image, uint32_t) {
    std::unique_ptr<Reader> samples;
    Attempt([&] { samples = OpenSamples(ImageOf(image)); });
    return samples ? HandOut(std::move(samples)) : CoreStream();
  });
  // Lends a pointer into samples that belong to the image, so the caller must not free it. Any
  // size other than the one the caller expects gives null, which keeps it from reading past the
  // end.
  Fill(KXExtras::LendSamples, [](CoreElement image, uint64_t size) -> void const* {
    std::string_view const samples = PlainSamplesOf(ImageOf(image).stream);
    return samples.size() == size ? samples.data() : nullptr;
  });
  Fill(KXExtras::OpenSeenImage,
       [](CoreElement image, Bool16 takesOpacity, int32_t orientation, CoreSeenImageRecord* seen) {
         Need(seen);
         *seen = OpenSeen(ImageOf(image), takesOpacity, orientation);
       });
  // Reads a single byte to see whether the data can be opened and decoded at all. Later bytes are
  // not looked at, and an image without any decoded data fails as well.
  Fill(KXExtras::CheckImageData, [](CoreElement handle) {
    Image const image = ImageOf(handle).Read();
    ImageData const data =
        image.inlineData.empty() ? OpenImageData(image.dictionary) : OpenImageData(image.dictionary, image.inlineData);
    char first;
    if (!data.reader->Read(&first, 1)) Fail(EngineError::CannotRead);
  });

  Fill(ZURIdidRead::GetImageFilter, [](CoreElement image, CoreFilterListRecord* filters) {
    Need(filters);
    *filters = FilterOf(ImageOf(image));
  });
  Fill(ZURIdidRead::GetDecode, [](CoreElement image, Fixed* values, uint32_t count) {
    return ReadNumbers(EntryOf(ImageOf(image), Names::Decode, Names::D), values, count);
  });
  Fill(ZURIdidRead::HasSoftMask, [](CoreElement image) {
    // An entry in the dictionary settles the matter without reading the image. Only without one is
    // the image read, to see whether its own data carry alpha.
    bool const hasOne = HasEntry(ImageOf(image).Dictionary(), Names::SMask);
    return Bool16(hasOne || ImageOf(image).Read().AlphaRows());
  });
  Fill(ZURIdidRead::GetSoftMask, [](CoreElement image) {
    HeldObject mask = GetEntry(ImageOf(image).Dictionary(), Names::SMask);
    // Without an SMask entry a mask is made from the image itself, in the temporary store, so the
    // image's own dictionary is not changed by asking.
    if (!mask) mask = NewSoftMask(TemporaryStore().Handle(), ImageOf(image).Read());
    // Catches both an SMask entry that is no stream and an image from which no mask could be made.
    // The caller gets a null element for either.
    if (TypeOf(mask) != ObjectType::Stream) return CoreElement();
    CoreElement const element = NewElement(mask, Matrix());
    // Remembers which image the mask came from. SetSoftMask compares this with the image it is
    // given, to decide whether a Matte still applies.
    ImageOf(element).maskOf = image.value;
    return element;
  });
  // Answers whether there is any matte at all, even when count is too small to take all of its
  // values.
  Fill(ZURIdidRead::GetMatte, [](CoreElement mask, Fixed* matte, uint32_t count) {
    return Bool16(ReadNumbers(GetEntry(ImageOf(mask).Dictionary(), Names::Matte), matte, count) > 0);
  });
}

// ---- Making ---------------------------------------------------------------------------------------------------------

struct GivenData {
  // Goes before bytes when both are given. The count belongs to bytes and is not consulted for a
  // stream.
  CoreStream stream;  // or null
  void const* bytes;
  uint64_t count;
  // Tells whether the data are already in the form the filters name, or are plain rows still to be
  // encoded.
  bool isEncoded;
};

// Lends what a caller's stream holds.
class LentReader : public Reader {
 public:
  // Only refers to the caller's reader, which must outlive this object. Destroying the wrapper
  // leaves that reader alone, so CreateImage can own its data by unique_ptr in both cases.
  explicit LentReader(Reader& reader) : reader_(reader) {}
  size_t Read(char* buffer, size_t count) override { return reader_.Read(buffer, count); }

 private:
  Reader& reader_;
};

// A null space means a stencil, which has one component of one bit. Sizes of zero or less and bit
// depths other than 1, 2, 4, 8 and 16 fail before anything is cast to unsigned.
PictureShape ShapeOf(CoreImageRecord const& info, ColorSpace const* space) {
  int32_t const bits = info.bitsPerComponent;
  bool const isGood =
      info.width > 0 && info.height > 0 && (bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16);
  if (!isGood || (!space && bits != 1)) Fail(EngineError::BadArgument);
  PictureShape shape;
  shape.width = static_cast<uint32_t>(info.width);
  shape.height = static_cast<uint32_t>(info.height);
  shape.bits = static_cast<uint8_t>(bits);
  shape.components = static_cast<uint8_t>(space ? space->Components() : 1);
  return shape;
}

// Gives the entries that do not follow from the shape: the color space or the mark of a stencil,
// Decode and intent. The color space is brought into the store the image will live in, since its
// dictionary refers to it.
QorObj EntriesOf(CoreImageRecord const& info, ColorSpace const* space, PictureShape const& shape, QorDoc store) {
  QorObj const entries = NewDictionary({});
  PutEntry(entries, space ? Names::ColorSpace : Names::ImageMask,
           space ? BringInto(store, space->Object()) : NewBoolean({}, true));
  // Decode has a low and a high limit for each component, so RGB uses 6 values and a stencil 2.
  // The size of the record's array caps this for spaces with many components.
  uint32_t const limits = std::min<uint32_t>(2 * shape.components, std::size(info.decode));
  // A record with nothing but zeros counts as one without Decode. One value other than zero, as in
  // [1 0], is enough to write all limits.
  if (std::any_of(info.decode, info.decode + limits, [](Fixed value) { return value.raw != 0; })) {
    PutNumbers(entries, Names::Decode, info.decode, limits);
  }
  if (info.intent != Atom::None && info.intent != Atom::Empty) {
    PutEntry(entries, Names::Intent, NewName({}, info.intent));
  }
  return entries;
}

// The common path of the three creating slots below. It checks the arguments, settles the store,
// makes the shape and entries, and then wraps the data in a reader that NewImage takes them from.
CoreElement CreateImage(CoreImageRecord const* info, uint32_t size, Matrix const& matrix, CoreColorSpace spaceHandle,
                        CoreColorSpecRecord const* color, CoreFilterListRecord const* filters, GivenData const& given,
                        QorDoc store) {
  Need(info);
  if (size != sizeof *info || (!given.stream && !given.bytes)) Fail(EngineError::BadArgument);
  if (color) Refuse("An image mask with a color of its own");
  if (!store) store = TemporaryStore().Handle();
  bool const isMask = Has(info->attributes, ImageAttributes::Mask);
  // The space handle is looked at only for images that are not masks, so a mask may come with a
  // null one.
  ColorSpace const* const space = isMask ? nullptr : &CountedOf<ColorSpace>(spaceHandle);
  PictureShape const shape = ShapeOf(*info, space);
  QorObj const entries = EntriesOf(*info, space, shape, store);
  // Stays at its defaults unless the caller names a filter. For encoded data it tells what the
  // bytes are in, for plain rows what to encode them with.
  ImageEncoding encoding;
  if (filters && filters->count) {
    encoding = {filters->filter, filters->decodeParameters, filters->encodeParameters};
  }

  std::unique_ptr<Reader> data;
  if (given.stream) {
    data = std::make_unique<LentReader>(ReaderOf(given.stream));
  } else {
    // Plain bytes must cover the whole picture: 10 by 10 pixels of 8-bit RGB need 300. Encoded
    // bytes may have any length, and more than needed is accepted.
    if (!given.isEncoded && given.count < ByteCountOf(shape)) Fail(EngineError::BadArgument);
    data = std::make_unique<ViewReader>(std::string_view(static_cast<char const*>(given.bytes), given.count));
  }
  // Encoded data go in as they are, with the shape told separately. Plain data are cut into rows
  // of that shape first.
  return NewElement(given.isEncoded ? NewImage(store, entries, *data, shape, encoding)
                                    : NewImage(store, entries, RowsOf(std::move(data), shape), encoding),
                    matrix);
}

CoreElement CreateImageOfPixels(CoreImageRecord const* info, DoubleMatrix const* matrix, CoreColorSpace spaceHandle,
                                PictureBytes* pixels) {
  Need(info), Need(matrix), Need(pixels);
  ColorSpace const& space = CountedOf<ColorSpace>(spaceHandle);
  PictureShape const shape = ShapeOf(*info, &space);
  // Stricter than CreateImage: exactly eight bits a component, and exactly as many bytes as the
  // shape needs, neither fewer nor more.
  if (shape.bits != 8 || pixels->size() != ByteCountOf(shape)) Fail(EngineError::BadArgument);
  QorDoc const store = TemporaryStore().Handle();
  QorObj const entries = EntriesOf(*info, &space, shape, store);
  // The pixels are moved from only here, after all checks, so a call that fails on its arguments
  // leaves the caller's buffer alone.
  return NewElement(NewImage(store, entries, std::move(*pixels), shape), FromDoubles(*matrix));
}

// From the unit square, which the image fills, to the page.
Matrix PlaceUpright(double width, double height, int orientation) {
  // One row for each orientation from 1 to 8, as in Exif, so any other value would index outside
  // the table.
  static constexpr int8_t kTurns[8][6] = {{1, 0, 0, 1, 0, 0},  {-1, 0, 0, 1, 1, 0},  {-1, 0, 0, -1, 1, 1},
                                          {1, 0, 0, -1, 0, 1}, {0, -1, -1, 0, 1, 1}, {0, -1, 1, 0, 0, 1},
                                          {0, 1, 1, 0, 0, 0},  {0, 1, -1, 0, 1, 0}};
  auto const& turn = kTurns[orientation - 1];
  // Width and height are those on the page, after any swap. Orientation 6 with 200 by 100 gives
  // {0, -100, 200, 0, 0, 100}: the image's top left corner (0, 1) lands at (200, 100), the top
  // right of the page area, which is a quarter turn clockwise.
  return {turn[0] * width, turn[1] * height, turn[2] * width, turn[3] * height, turn[4] * width, turn[5] * height};
}

void ImportPictures(CoreFile file, QorDoc store, CoreFilePictureProc take, void* data) {
  Need(take);
  if (!store) store = TemporaryStore().Handle();
  ReadFilePictures(FileBytes(FileOf(file)), [&](FilePicture const& picture) {
    constexpr double kPointsPerInch = 72;
    // With a known resolution, 600 pixels at 300 dpi make 600 * 72 / 300 = 144 points. Without
    // one, a pixel counts as a point.
    auto const points = [](uint32_t pixels, double dpi) { return dpi > 0 ? pixels * kPointsPerInch / dpi : pixels; };
    CoreFilePictureRecord record;
    double width = points(picture.shape.width, picture.dpiAcross);
    // The pointHeight factor corrects pixels that are not square, and only where no vertical
    // resolution is known, since a resolution already accounts for it.
    double height = points(picture.shape.height, picture.dpiDown) * (picture.dpiDown > 0 ? 1 : picture.pointHeight);
    // Values outside 1 to 8 become 1, which keeps PlaceUpright within its table.
    record.orientation = picture.orientation >= 1 && picture.orientation <= 8 ? picture.orientation : 1;
    // Orientations from 5 on exchange the axes, so the upright picture is as wide as the stored
    // one is high.
    if (record.orientation >= 5) std::swap(width, height);
    record.image = NewElement(NewImage(store, picture), PlaceUpright(width, height, record.orientation));
    // The state is read through a pointer and after NewImage, so that whatever was noted there
    // while the picture was read is included.
    record.isDamaged = *picture.state != PictureState::Sound;
    // The record lives on the stack for one call, so the callback must not keep its address. Its
    // answer, zero or not, goes back to ReadFilePictures.
    return take(&record, data) != 0;
  });
}

// The colors of a palette, a byte for each component.
class PaletteRows : public RowReader {
 public:
  // Needs an indexed space and at most eight bits a sample, which ExpandIndexed checks. The rows
  // have the size of the source, but the components of the base space at eight bits.
  explicit PaletteRows(Image const& image)
      : RowReader({image.shape.width, image.shape.height, static_cast<uint8_t>(image.space->Base()->Components()), 8}),
        rows_(image.Rows()),
        row_(rows_->Shape().RowBytes()) {
    std::vector<uint8_t> const& palette = image.space->Palette();
    // Whole colors only, so spare bytes at the end of a palette are ignored. A palette without one
    // whole color fails, which also keeps colors - 1 below from wrapping around.
    size_t const colors = palette.size() / shape_.components;
    if (!colors) Fail(EngineError::BadObject);
    // By the sample, since "Decode" may turn it into another index.
    uint32_t const bits = image.shape.bits;
    double const highest = (1 << bits) - 1;
    Limits const decode = image.decode[0];
    for (uint32_t sample = 0; sample < 1u << bits; sample++) {
      double const index = decode.low + sample / highest * (decode.high - decode.low);
      // Clipping comes before rounding, so an index beyond the palette takes its last color. With
      // 4 bits, Decode [15 0] and 4 colors, sample 7 gives 15 + 7 / 15 * -15 = 8, clipped to 3.
      size_t const color = static_cast<size_t>(Limits{0, double(colors - 1)}.Clip(index) + 0.5);
      uint8_t const* const first = palette.data() + color * shape_.components;
      colors_.insert(colors_.end(), first, first + shape_.components);
    }
  }

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    uint32_t const bits = rows_->Shape().bits, mask = (1u << bits) - 1;
    for (uint32_t x = 0; x < shape_.width; x++) {
      size_t const bit = size_t{x} * bits;
      // Samples are packed from the high bit down, and as depths are powers of two up to 8, none
      // crosses a byte. With 2 bits and x = 5, bit is 10, so byte 1 is shifted right by 8 - 2 - 2
      // = 4 and masked with 3.
      uint32_t const sample = row_[bit / 8] >> (8 - bits - bit % 8) & mask;
      row = std::copy_n(colors_.data() + sample * shape_.components, shape_.components, row);
    }
    return true;
  }

 private:
  // Must stay declared before row_, whose size the constructor takes from these rows.
  std::unique_ptr<RowReader> const rows_;
  std::vector<uint8_t> row_, colors_;
};

CoreElement ExpandIndexed(ImageElement& element) {
  Image const image = element.Read();
  if (!image.space || !image.space->IsIndexed() || image.shape.bits > 8) Fail(EngineError::BadArgument);
  // The new image goes into the store of the old one. Inline images have no stream to tell a
  // store, so theirs goes into the temporary one.
  QorDoc const store = element.stream ? GetStore(element.stream) : TemporaryStore().Handle();
  Remaking remaking;
  remaking.rows = std::make_unique<PaletteRows>(image);
  remaking.space = image.space->Base();
  remaking.encoding = {Names::FlateDecode};
  return NewElement(RemakeImage(store, image, std::move(remaking)), element.GetMatrix());
}

// The same in the same place.
CoreElement Remake(ImageElement& element, PixelStep step, CoreFilterListRecord const* filters) {
  Image const image = element.Read();
  QorDoc const store = element.stream ? GetStore(element.stream) : TemporaryStore().Handle();
  // Three cases: no filters leaves this empty, a list with a count of zero gives an encoding with
  // nothing named, and otherwise the caller's filter is used.
  std::optional<ImageEncoding> encoding;
  if (filters) encoding.emplace();
  if (filters && filters->count) *encoding = {filters->filter, filters->decodeParameters, filters->encodeParameters};
  HeldObject remade;
  if (step.x != 1 || step.y != 1) {
    remade = ResizeImage(store, image, step, encoding);
  } else {
    Remaking remaking;
    // DCT works on eight-bit samples, so rows bound for it are widened first. Other encodings take
    // the rows as they are.
    remaking.rows = encoding && AtomText(encoding->filter) == "DCTDecode" ? WidenRows(image) : image.Rows();
    remaking.encoding = encoding;
    remade = RemakeImage(store, image, std::move(remaking));
  }
  // The new stream goes into a clone, so the given element keeps its own and the copy keeps the
  // rest, such as its place.
  Ref<Element> const copy = element.Clone();
  static_cast<ImageElement&>(*copy).SetStream(remade);
  return GiveOut<CoreElement>(copy);
}

// Readers take no image whose soft mask is anything but DeviceGray.
QorObj ToSoftMask(QorDoc store, ImageElement& element) {
  Image const image = element.Read();
  // A gray image with a stream can serve as it is. Anything else, inline gray images included, is
  // written anew below.
  if (element.stream && image.space && image.space->Family() == Names::DeviceGray) {
    return BringInto(store, element.stream);
  }
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::ColorSpace, NewName({}, Names::DeviceGray));
  std::unique_ptr<RowReader> rows;
  if (image.space) {
    rows = ConvertRows(image, image.space->To({WorkingProfile(WorkingSpace::Gray)}));
  } else {  // a stencil lets pass what it would paint
    // A stencil with Decode [0 1] paints where the sample is 0, while a soft mask is opaque where
    // its value is 1. Swapping the limits to [1 0] turns sample 0 into 1 and leaves the rows
    // untouched.
    Fixed const limits[] = {ToFixed(image.decode[0].high), ToFixed(image.decode[0].low)};
    PutEntry(entries, Names::Decode, NewNumbers({}, limits));
    rows = image.Rows();
  }
  return NewImage(store, entries, std::move(rows), {Names::FlateDecode});
}

void FillWriteSlots() {
  Fill(ZURIdidWrite::CreateImage,
       [](CoreImageRecord const* info, uint32_t size, FixedMatrix const* matrix, uint32_t flags, CoreColorSpace space,
          CoreColorSpecRecord const* color, CoreFilterListRecord const* filters, CoreStream stream, void const* data,
          uint64_t length) {
         // Only a flags value of exactly 1 marks the data as encoded. The empty store at the end
         // makes CreateImage use the temporary one, and a null matrix becomes a default one.
         return CreateImage(info, size, matrix ? FromFixed(*matrix) : Matrix(), space, color, filters,
                            {stream, data, length, flags == 1}, {});
       });
  Fill(ZURIdidWrite::CreateImageDouble,
       [](CoreImageRecord const* info, uint32_t size, DoubleMatrix const* matrix, uint32_t flags, CoreColorSpace space,
          CoreColorSpecRecord const* color, CoreFilterListRecord const* filters, CoreStream stream, void const* data,
          uint64_t length) {
         return CreateImage(info, size, matrix ? FromDoubles(*matrix) : Matrix(), space, color, filters,
                            {stream, data, length, flags == 1}, {});
       });
  Fill(ZURIdidWrite::CreateImageInStore,
       [](CoreImageRecord const* info, uint32_t size, FixedMatrix const* matrix, uint32_t flags, CoreColorSpace space,
          CoreColorSpecRecord const* color, CoreFilterListRecord const* filters, CoreStream stream, void const* data,
          uint64_t length, QorDoc store) {
         return CreateImage(info, size, matrix ? FromFixed(*matrix) : Matrix(), space, color, filters,
                            {stream, data, length, flags == 1}, store);
       });
  Fill(KXExtras::CreateImageOfPixels, CreateImageOfPixels);
  Fill(KXExtras::GetPictureFileType, [](CoreFile file) { return TypeOfPictures(FileBytes(FileOf(file))); });
  Fill(KXExtras::ImportPictures, ImportPictures);
  Fill(KXExtras::WritePictures,
       [](CoreFile file, ImageType type, PictureFileOptions const* options, CorePictureProc next, void* data) {
         Need(options), Need(next);
         WriteFilePictures(
             type, [=](Picture& picture) { return next(&picture, data) != 0; }, *options, FileOf(file));
       });
  Fill(ZURIdidWrite::CreateImageFromObject,
       [](QorObj const* stream, DoubleMatrix const* matrix, CoreColorSpace, CoreColorSpecRecord const*) {
         Need(stream);
         // Checked before an element is made, as every later reading of the image relies on a
         // stream being there.
         if (TypeOf(*stream) != ObjectType::Stream) Fail(EngineError::BadArgument);
         return NewElement(*stream, matrix ? FromDoubles(*matrix) : Matrix());
       });
  Fill(KXExtras::RemakeImage, [](CoreElement image, double stepX, double stepY, CoreFilterListRecord const* filters) {
    return Remake(ImageOf(image), {stepX, stepY}, filters);
  });
  Fill(KXExtras::ExpandIndexedImage, [](CoreElement image) { return ExpandIndexed(ImageOf(image)); });

  Fill(ZURIdidWrite::SetDecode, [](CoreElement image, Fixed const* values, uint32_t count) {
    // Values may be null only with a count of zero, which clears the entry through PutNumbers.
    if (count) Need(values);
    if (count > 2 * ColorSpace::kMostComponents) Fail(EngineError::BadArgument);
    PutNumbers(ImageOf(image).StreamToChange(), Names::Decode, values, count);
  });
  Fill(ZURIdidWrite::SetImageColorSpace, [](CoreElement image, CoreColorSpace space) {
    QorObj const object = CountedOf<ColorSpace>(space).Object();
    // The stream to change is fetched first, because the color space has to be brought into the
    // store of that very stream.
    QorObj const stream = ImageOf(image).StreamToChange();
    PutEntry(stream, Names::ColorSpace, BringInto(GetStore(stream), object));
  });
  Fill(ZURIdidWrite::SetSoftMask, [](CoreElement image, CoreElement mask) {
    QorObj const stream = ImageOf(image).StreamToChange();
    // An image must not become its own soft mask, which would make the stream refer to itself.
    if (mask && ImageOf(mask).stream == stream) Fail(EngineError::BadArgument);
    HeldObject given = mask ? ToSoftMask(GetStore(stream), ImageOf(mask)) : QorObj();
    uint64_t const owner = mask ? ImageOf(mask).maskOf : 0;
    // True for a mask that GetSoftMask handed out for a different image, unless it is already the
    // SMask of this one.
    bool const isAnothers = owner && owner != image.value && given != GetEntry(stream, Names::SMask);
    if (isAnothers && HasEntry(given, Names::Matte)) {
      // Matte tells with which color the samples of the mask's own image were blended beforehand,
      // and this does not hold for another image. It is removed from a copy, so the first image's
      // mask keeps it.
      given = Copy(given, GetStore(stream), Indirect::Yes);
      RemoveEntry(given, Names::Matte);
    }
    PutEntry(stream, Names::SMask, given);
    // SMaskInData tells to use opacity within the image data and must not stand beside SMask. It
    // goes even when the mask is cleared, so such opacity does not come back in its place.
    RemoveEntry(stream, Names::SMaskInData);
  });
  Fill(KXExtras::SetImageIntent, [](CoreElement image, Atom intent) {
    PutEntry(ImageOf(image).StreamToChange(), Names::Intent, NewName({}, intent));
  });
  Fill(ZURIdidWrite::SetMatte, [](CoreElement mask, Fixed const* matte, uint32_t count) {
    if (count) Need(matte);
    // Matte has one value for each component, so the cap is half that of Decode.
    if (count > ColorSpace::kMostComponents) Fail(EngineError::BadArgument);
    PutNumbers(ImageOf(mask).StreamToChange(), Names::Matte, matte, count);
  });
}

}  // namespace

void FillImageSlots() {
  FillReadSlots();
  FillWriteSlots();
}
