/*
 * Turns image elements into Pictures, which hold samples with their palette, profile, inks and
 * opacity, for files and for bitmaps in memory. PictureOf does the central work: it converts
 * colors that the target cannot take, then reads the samples and what describes them. SaveImages
 * passes each image through PictureToSave, which derives the needs from the format and the options
 * and adjusts the result, and SavePictures fetches these pictures one by one. FillBitmap asks
 * PictureOf for a picture without profiles and copies its rows. ReadSamples stays apart from all
 * this and hands out the samples unconverted.
 */
#include "image/export.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "color/calibrated_spaces.h"
#include "color/color_profiles.h"
#include "color/special_spaces.h"
#include "engine/api/brio_support.h"
#include "engine/api/large_pages.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "framework/library.h"
#include "image/picture_files.h"
#include "pdfobjects/stream.h"

namespace {

using Image = CoreReference<CoreElement>;
using Stream = CoreHolder<BrioSupport::CloseStream>;

// ---- Colors --------------------------------------------------------------------------------------------------------

bool IsIn(WString const& name, std::initializer_list<char16_t const*> names) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

// Whether the samples can go into the picture as they are.
bool Takes(PictureNeeds const& needs, CColorSpace const& space) {
  WString const family = space.GetName();
  if (IsIn(family, {u"DeviceGray", u"DeviceRGB"})) return true;
  if (family == u"DeviceCMYK") return needs.takesCmyk;
  if (IsIn(family, {u"Separation", u"DeviceN"})) return needs.takesInks;
  if (!IsIn(family, {u"ICCBased", u"CalGray", u"CalRGB"})) return false;
  int32_t const components = space.GetNumComponents();
  // One component passes always, three need a target that takes profiles, and four need one that
  // takes CMYK as well. A CMYK profile thus passes for TIFF and JPEG but not for PNG. Indexed, Lab
  // and other names have already been turned away above.
  return components == 1 || (needs.takesProfiles && (components == 3 || needs.takesCmyk));
}

std::unique_ptr<CColorSpace> SpaceOf(Image const& image) {  // null for a stencil
  CoreColorSpace const space = ZURIdidRead::GetImageColorSpace(image.Get());
  return space ? MakeColorSpace(space) : nullptr;
}

// As it looks on a page that is drawn: black ink is black.
Image ToRgb(Image const& image) {
  CoreProfileHolder profile;
  EngineError const error = BrioColorHFT::ProfileFromCode(profile.Receive(), ProfileCode(ColorProfile::sRGB));
  if (error != EngineError::None) Core::Raise(error);
  return Image(BrioColorHFT::ConvertElement(GetLibraryTempDocument(), image.Get(), profile.Get(),
                                            RenderIntent::UseProfileIntent, false));
}

// The same image with colors that the picture takes.
Image Convert(Image image, PictureNeeds const& needs) {
  // Colors that the picture takes come back unchanged. The others become sRGB or, when the needs
  // carry a refusal, an exception with that text.
  std::unique_ptr<CColorSpace> space = SpaceOf(image);
  if (!space) return image;
  // An indexed image may keep its indexes if its base space passes the default needs. Otherwise it
  // is expanded into its base colors, and the base is then judged below like the space of any
  // other image.
  if (auto const* const indexed = dynamic_cast<CIndexedColorSpace const*>(space.get())) {
    std::unique_ptr<CColorSpace> base = indexed->GetBase();
    if (Takes(PictureNeeds(), *base)) return image;  // palettes are red, green and blue
    // Refuses before the expansion, whose work would be lost.
    if (needs.refusal && !Takes(needs, *base)) throw Coded<std::runtime_error>(EngineError::Unsupported, needs.refusal);
    image = Image(KXExtras::ExpandIndexedImage(image.Get()));
    space = std::move(base);
  }
  if (Takes(needs, *space)) return image;
  if (needs.refusal) throw Coded<std::runtime_error>(EngineError::Unsupported, needs.refusal);
  return ToRgb(image);
}

std::vector<uint8_t> PaletteOf(CoreColorSpace space) {
  // The highest index is itself a valid entry, so 15 means 16 entries, which become 48 bytes of
  // red, green and blue.
  size_t const count = size_t(ZURIdidRead::GetHighestIndex(space)) + 1;
  size_t const components = size_t(ZURIdidRead::GetBaseComponentCount(space));
  std::vector<uint8_t> levels(count * components), palette;
  ZURIdidRead::GetPalette(space, levels.data());
  for (size_t i = 0; i < count; i++) {
    // The index stops at the last component, so a gray base repeats its one level: 40 becomes 40,
    // 40, 40.
    for (size_t k = 0; k < 3; k++) palette.push_back(levels[i * components + std::min(k, components - 1)]);
  }
  return palette;
}

// Empty also for a profile of other colors than the space has.
std::vector<uint8_t> ProfileOf(CColorSpace const& space, uint32_t components) {
  auto const* const profiled = dynamic_cast<CICCBasedColorSpace const*>(&space);
  if (!profiled) return {};
  std::string const bytes = ReadStreamData(profiled->GetStream().GetQorObj(), StreamMode::Decoded);
  constexpr size_t kSpaceAt = 16;
  // An ICC header names its color space in the four bytes from offset 16, padded with a space for
  // RGB. A profile too short to hold them, or naming another space, is dropped, because readers
  // would apply it to samples that it does not describe.
  char const* const wanted = components == 1 ? "GRAY" : components == 3 ? "RGB " : "CMYK";
  if (bytes.size() < kSpaceAt + 4 || bytes.compare(kSpaceAt, 4, wanted) != 0) return {};
  return {bytes.begin(), bytes.end()};
}

// The description that the profile has for people, as far as PNG has letters for it.
std::string NameOf(std::vector<uint8_t> const& profile) {
  // An unreadable profile or an empty description is no error here: the name stays empty and the
  // fixed one below takes its place.
  std::string name;
  CoreHolder<BrioColorHFT::ReleaseProfile> opened;
  CoreHolder<BrioColorHFT::ReleaseDescription> description;
  if (RaisePassing(BrioColorHFT::ProfileFromBytes(opened.Receive(), profile.data(), uint32_t(profile.size()))) ==
          EngineError::None &&
      RaisePassing(BrioColorHFT::GetDescription(opened.Get(), description.Receive())) == EngineError::None) {
    char text[1023];
    uint32_t length = 0;
    BrioColorHFT::GetDescriptionText(description.Get(), text, &length, sizeof text);
    // PNG allows 79 bytes for the name of a profile.
    name.assign(text, std::min<size_t>(length, 79));
  }
  if (name.empty()) return "Embedded Profile Forwarded by KXE";
  for (char& letter : name) {
    // Works whether char is signed or not: bytes from 0x80 up are either negative, and so below
    // 0x20, or above 0x7E. A letter of several bytes becomes as many question marks.
    if (letter < 0x20 || letter > 0x7E) letter = '?';
  }
  return name;
}

PictureInk InkOf(CInk const& ink, WString const& name) {
  return {WStringToString(name), ink.IsProcessColor, ink.Cyan, ink.Magenta, ink.Yellow, ink.Black, ink.Density};
}

// A Separation space brings its ink along with its color values. DeviceN gives only names here, so
// its inks keep default values and count as process inks by name alone. Other spaces have none.
std::vector<PictureInk> InksOf(CColorSpace const& space) {
  if (auto const* const one = dynamic_cast<CSeparationColorSpace const*>(&space)) {
    return {InkOf(one->GetInk(), one->GetSeparationName())};
  }
  std::vector<PictureInk> inks;
  if (auto const* const several = dynamic_cast<CDeviceNColorSpace const*>(&space)) {
    for (WString const& name : several->GetNames()) {
      inks.push_back(InkOf({}, name));
      inks.back().isProcess = IsIn(name, {u"Cyan", u"Magenta", u"Yellow", u"Black"});
    }
  }
  return inks;
}

// ---- Samples --------------------------------------------------------------------------------------------------------

// `size` bytes. Takes memory as they arrive, since a few bytes may claim to be a huge image.
std::vector<uint8_t> ReadAll(CoreStream stream, uint64_t size) {
  std::vector<uint8_t> bytes;
  bytes.reserve(size);
  ExpectUse(bytes.data(), size);
  uint8_t piece[1 << 15];  // large memory is not filled with zeros first
  // A read may deliver less than was asked for, so the loop goes on until all bytes are there.
  // With full reads, 70,000 bytes arrive as 32,768, 32,768 and 4,464.
  while (bytes.size() < size) {
    auto const wanted = uint32_t(std::min<uint64_t>(sizeof piece, size - bytes.size()));
    int32_t const read = BrioSupport::ReadStream(piece, 1, wanted, stream);
    // A stream that ends early is an error, so callers never get fewer bytes than they asked for.
    if (read <= 0) throw InternalError("Cannot read image (stream)");
    bytes.insert(bytes.end(), piece, piece + read);
  }
  return bytes;
}

}  // namespace

// Copies the samples straight from the engine's memory if it lends them, and otherwise reads them
// through a stream. Both ways return exactly `size` bytes that belong to the caller.
std::vector<uint8_t> ReadSamples(CoreElement image, uint64_t size) {
  if (auto const* const samples = static_cast<uint8_t const*>(KXExtras::LendSamples(image, size))) {
    std::vector<uint8_t> bytes;
    bytes.reserve(size);
    ExpectWriting(bytes.data(), size);
    bytes.insert(bytes.end(), samples, samples + size);
    return bytes;
  }
  Stream const stream(ZURIdidRead::OpenSamples(image, 0));
  if (!stream) throw InternalError("Cannot acquire image data");
  return ReadAll(stream.Get(), size);
}

// Brings one image into the form that `needs` describes. The size, bits and components are those
// of the converted and turned image, not those of the element passed in.
Picture PictureOf(CoreElement element, PictureNeeds const& needs, int orientation) {
  KXExtras::CheckImageData(element);
  Image const image = Convert(AddCoreReference(element), needs);
  CoreSeenImageRecord seen;
  KXExtras::OpenSeenImage(image.Get(), needs.takesAlpha, orientation, &seen);
  // The holders take both streams at once, so that they are closed even if a later step throws.
  // The opacity stream may be null.
  Stream const samples(seen.samples), opacity(seen.opacity);
  std::unique_ptr<CColorSpace> const space = SpaceOf(image);
  Picture picture;
  picture.width = seen.width;
  picture.height = seen.height;
  picture.components = seen.components;
  picture.bits = seen.bits;
  uint64_t const size = uint64_t{picture.RowBytes()} * picture.height;
  picture.isAlphaMixedIn = needs.takesAlpha && ZURIdidRead::HasSoftMask(image.Get());
  // Opacity has one byte for each pixel, whatever the bits of the samples.
  if (opacity) picture.alpha = ReadAll(opacity.Get(), uint64_t{picture.width} * picture.height);
  // This is 67,108,864 bytes. An RGB image of 5000 x 5000 pixels with 8 bits has 75,000,000 and
  // may be lent; one of 4000 x 4000 has 48,000,000 and is read.
  constexpr uint64_t kLarge = 1 << 26;
  // Lent memory holds the stored samples, so it can only stand in for the stream if nothing
  // changes on the way: no conversion, no turning, no Decode array and no opacity.
  bool const isPlain = image.Get() == element && orientation < 2 && picture.bits == 8 && picture.components != 4 &&
                       picture.alpha.empty() && !ZURIdidRead::GetDecode(element, nullptr, 0) &&
                       space->GetName() != u"Indexed";  // writers expand those
  if (needs.readsRows && size > kLarge && isPlain) {
    picture.lent = static_cast<uint8_t const*>(KXExtras::LendSamples(element, size));
  }
  // Lending may be refused, and then the samples are read as usual. After a successful loan
  // picture.samples stays empty, so code that changes samples must not ask for readsRows.
  if (!picture.lent) {
    picture.samples = ReadAll(samples.Get(), size);
  }
  if (space && space->GetName() == u"Indexed") {
    picture.palette = PaletteOf(space->GetPDEColorSpace().Get());
    // Indexes of 4 bits reach 16 entries, so at most 3 << 4 = 48 bytes of the palette are kept.
    picture.palette.resize(std::min(picture.palette.size(), size_t{3} << picture.bits));  // others have no index
  } else if (space) {
    picture.profile = ProfileOf(*space, picture.components);
  }
  if (space) picture.inks = InksOf(*space);
  return picture;
}

// Reduces a space to the device space behind it by following bases and alternates until a device
// or calibrated name turns up. Indexed over a Separation whose alternate is DeviceCMYK gives
// DeviceCMYK. Spaces that lead nowhere, such as Lab, throw.
CNamedColorSpace GetDeviceFamily(CColorSpace const& space) {
  WString const family = space.GetName();
  if (IsIn(family, {u"DeviceGray", u"CalGray"})) return CNamedColorSpace::MakeDeviceGray();
  if (IsIn(family, {u"DeviceRGB", u"CalRGB"})) return CNamedColorSpace::MakeDeviceRGB();
  if (IsIn(family, {u"DeviceCMYK", u"CalCMYK"})) return CNamedColorSpace::MakeDeviceCMYK();
  if (family == u"DeviceRGBA") return CNamedColorSpace::MakeDeviceRGBA();
  if (auto const* const indexed = dynamic_cast<CIndexedColorSpace const*>(&space)) {
    return GetDeviceFamily(*indexed->GetBase());
  }
  if (auto const* const tint = dynamic_cast<TintColorSpace const*>(&space))
    return GetDeviceFamily(*tint->GetAlternate());
  if (auto const* const profiled = dynamic_cast<CICCBasedColorSpace const*>(&space)) {
    if (auto const alternate = profiled->GetAlternate()) return GetDeviceFamily(*alternate);
    // Without an alternate the number of components decides. Any other number leaves the switch
    // and ends in the exception below.
    switch (space.GetNumComponents()) {
      case 1:
        return CNamedColorSpace::MakeDeviceGray();
      case 3:
        return CNamedColorSpace::MakeDeviceRGB();
      case 4:
        return CNamedColorSpace::MakeDeviceCMYK();
    }
  }
  throw Coded<std::runtime_error>(EngineError::Unsupported, "Unknown color space: " + WStringToString(family));
}

// ---- Files ----------------------------------------------------------------------------------------------------------

namespace {

// What each file type can hold. SaveImages refuses a type that has no row here.
struct Format {
  ImageType type;
  char const* refusal;  // of colors
  bool takesCmyk, takesProfileNames;
} constexpr kFormats[] = {
    {ImageType::TIFF, "Cannot write a TIFF file with this ColorSpace", true, false},
    {ImageType::JPEG, "Cannot write a JPEG file with this ColorSpace", true, false},
    {ImageType::BMP, "Cannot write a BMP file with this ColorSpace", false, false},
    {ImageType::PNG, "Cannot write a PNG file with this ColorSpace", false, true},
    {ImageType::GIF, "Cannot write a GIF file with this ColorSpace", false, false},
};

// Indexes into nothing but grays become these.
void TakeGrayPalette(Picture& picture) {
  std::vector<uint8_t> const& palette = picture.palette;
  for (size_t i = 0; i < palette.size(); i += 3) {
    // A single colored entry is enough to leave the picture as it is.
    if (palette[i] != palette[i + 1] || palette[i] != palette[i + 2]) return;
  }
  if (palette.empty()) return;
  ExpandPalette(picture);
  std::vector<uint8_t>& samples = picture.samples;
  // The expanded picture has three equal samples for each pixel, of which one stays. An index to
  // 40, 40, 40 ends as a single 40. Going forward in place is possible because 3 * i is never
  // behind i.
  for (size_t i = 0; i < samples.size() / 3; i++) samples[i] = samples[3 * i];
  samples.resize(samples.size() / 3);
  picture.components = 1;
}

// Whether the file says how opaque the picture is.
bool HoldsOpacity(ImageType type, Picture const& picture, CImageSaveParams const& options) {
  // Of the other types only PNG does. In TIFF files RGB and indexed pictures do, CMYK only with
  // TIFFCMYKAlpha, and gray not at all.
  if (type != ImageType::TIFF) return type == ImageType::PNG;
  return picture.components == 4 ? options.TIFFCMYKAlpha : picture.components == 3 || !picture.palette.empty();
}

// What TIFF files say of the opacity depends on the colors.
void FitOpacity(Picture& picture, CImageSaveParams const& options) {
  bool const isCmyk = picture.components == 4;
  // PictureToSave also fetches the opacity for TIFFCMYKAlpha while generation is disabled, before
  // the colors are known. Here it is dropped again unless the picture did turn out to be CMYK.
  if (options.DisableAlphaChannelGeneration && !(isCmyk && options.TIFFCMYKAlpha)) picture.alpha.clear();
  // Opacity that the file cannot hold goes into the samples. At least 8 bits are asked for, since
  // a 1-bit picture has no shades between ink and paper; 16 bits stay 16.
  if (!HoldsOpacity(ImageType::TIFF, picture, options)) PutOnPaper(picture, std::max(picture.bits, 8u));
  if (!picture.alpha.empty()) ExpandPalette(picture);
  picture.isAlphaMixedIn &= !isCmyk;
}

// Derives the needs from the format and the options, fetches the picture and then fits it to them.
// The later steps build on each other, so their order matters.
Picture PictureToSave(ImageToSave const& image, Format const& format, CImageSaveParams const& options) {
  bool const isTiff = format.type == ImageType::TIFF;
  PictureNeeds needs;
  needs.takesCmyk = format.takesCmyk;
  needs.takesInks = isTiff && (options.WriteSeparationColorsToTIFF || !image.separations.empty());
  needs.takesAlpha = !options.DisableAlphaChannelGeneration || (isTiff && options.TIFFCMYKAlpha);
  // InvertSamples changes the samples in place, so ReverseGray needs a copy of its own instead of
  // lent memory.
  needs.readsRows = (format.type == ImageType::JPEG || format.type == ImageType::PNG) && !options.ReverseGray;
  // Without a refusal, unsuitable colors are converted to RGB in silence.
  if (options.RaiseExceptionIfNotUsableColor) needs.refusal = format.refusal;
  Picture picture = PictureOf(image.image, needs, image.orientation);
  picture.horizontalResolution = image.horizontalResolution;
  picture.verticalResolution = image.verticalResolution;
  // Orientations from 5 to 8 exchange rows and columns, so 300 by 150 dots per inch become 150 by
  // 300.
  if (image.orientation >= 5) std::swap(picture.horizontalResolution, picture.verticalResolution);
  if (options.ReverseGray) {
    // Paper turns dark, too.
    if (!HoldsOpacity(format.type, picture, options)) PutOnPaper(picture, std::max(picture.bits, 8u));
    // In an indexed picture the palette holds the colors. Inverting the samples would only point
    // to other entries.
    InvertSamples(picture.palette.empty() ? picture.samples : picture.palette);
  }
  if (format.takesProfileNames && !picture.profile.empty()) picture.profileName = NameOf(picture.profile);
  // Separations given with the image replace the inks that its color space names.
  if (!image.separations.empty()) picture.inks.clear();
  for (CInk const& ink : image.separations) picture.inks.push_back(InkOf(ink, ink.ColorantName));
  bool const isFax =
      options.Compression == ImageCompression::CCITTG3 || options.Compression == ImageCompression::CCITTG4;
  // Must come before FitOpacity: a palette of grays turns into one gray component here, and a gray
  // TIFF cannot hold opacity.
  if (isTiff && (isFax || options.HalftoneGrayImages || options.TIFFBlackIsOne)) TakeGrayPalette(picture);
  if (isTiff) FitOpacity(picture, options);
  return picture;
}

}  // namespace

// Writes all images into one file. There must be at least one, since the first is read before the
// loop; both kinds of Save see to that.
void SaveImages(std::vector<ImageToSave> const& images, WString const& path, ImageType type,
                CImageSaveParams const& options) {
  PictureFileOptions file;
  file.compression = options.Compression;
  file.byteOrder = options.TIFFByteOrder;
  // If black is one, white is zero and so the lowest value.
  file.isWhiteLowest = options.TIFFBlackIsOne;
  file.isHalftone = options.HalftoneGrayImages;
  file.threshold = options.MonochromeThreshold;
  file.jpegQuality = options.GetJPEGQuality();
  auto const* const format =
      std::find_if(std::begin(kFormats), std::end(kFormats), [&](Format const& format) { return format.type == type; });
  Require(format != std::end(kFormats), "This is not an acceptable image type for saving to a file.");
  auto image = images.begin();
  // The first picture is made ahead, so that colors refused in it throw before SavePictures is
  // called at all.
  Picture first = PictureToSave(*image, *format, options);
  SavePictures(path, type, file, [&](Picture& picture) {
    if (image == images.end()) return false;
    // Later pictures are made only when they are asked for, so the pages of a long file need not
    // be in memory together.
    picture = image == images.begin() ? std::move(first) : PictureToSave(*image, *format, options);
    image++;
    return true;
  });
}

// ---- Bitmaps --------------------------------------------------------------------------------------------------------

void FillBitmap(CoreElement image, uint8_t* bitmap, uint64_t size, int32_t stride) {
  if (!bitmap) throw BadInput("Buffer must not be null");
  PictureNeeds needs;
  // A bitmap cannot carry a profile, so RGB with a profile is converted to sRGB. Gray with a
  // profile passes as it is.
  needs.takesProfiles = false;
  Picture picture = PictureOf(image, needs);
  // Colors always leave with 8 bits per sample. In other pictures 2 and 16 bits become 8, while 1,
  // 4 and 8 bits stay.
  if (picture.components == 3 || picture.bits == 2 || picture.bits == 16) ChangeBits(picture, 8);
  size_t const rowBytes = picture.RowBytes();
  // The sign is tested first, as the cast would make a negative stride look large enough.
  if (stride < 0 || size_t(stride) < rowBytes) {
    throw Refusal("Unsupported image (stride (" + std::to_string(stride) + ") cannot be less than row bytes (" +
                  std::to_string(rowBytes) + "))");
  }
  // Dividing avoids a product that could overflow. Each row needs its full stride, the last one
  // too: 1000 bytes with a stride of 304 hold 3 rows, so a height of 4 is refused.
  if (size / size_t(stride) < picture.height) throw BadInput("Attempt to write beyond reception buffer");
  for (size_t y = 0; y < picture.height; y++, bitmap += stride) {
    std::copy_n(picture.Row(y), rowBytes, bitmap);
    // Clears the padding, so no old bytes of the buffer remain between rows. An RGB row of 101
    // pixels has 303 bytes, and a stride of 304 leaves one to clear.
    std::fill(bitmap + rowBytes, bitmap + stride, uint8_t{0});
    // Bitmaps want blue first, so red and blue change places in each pixel. One byte per sample is
    // certain by now, because three components were brought to 8 bits above.
    for (size_t i = 0; picture.components == 3 && i < rowBytes; i += 3) std::swap(bitmap[i], bitmap[i + 2]);
  }
}
