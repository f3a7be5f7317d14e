#include "image/import.h"

#include <algorithm>
#include <string_view>

#include "color/calibrated_spaces.h"
#include "color/color_profiles.h"
#include "framework/library.h"
#include "image/delivered_stream.h"

namespace {

using Space = CoreReference<CoreColorSpace>;

Space DeviceSpace(uint32_t components) {
  char const* const family = components == 1 ? "DeviceGray" : components == 3 ? "DeviceRGB" : "DeviceCMYK";
  return Space(ZURIdidWrite::CreateNamedColorSpace(Core::MakeAtom(family)));
}

// Of the device, unless the file has a profile for such samples.
Space SpaceOf(uint32_t components, std::vector<uint8_t> const& bytes) {
  CoreProfileHolder profile;
  uint32_t signature = 0;
  bool const isProfile =
      !bytes.empty() &&
      BrioColorHFT::ProfileFromBytes(profile.Receive(), bytes.data(), uint32_t(bytes.size())) == EngineError::None &&
      BrioColorHFT::GetColorSpace(profile.Get(), &signature) == EngineError::None;
  bool const isLab = signature == FourCharacters("Lab ") && components == 3;
  bool const fits = isLab || (signature == FourCharacters("GRAY") && components == 1) ||
                    (signature == FourCharacters("RGB ") && components == 3) ||
                    (signature == FourCharacters("CMYK") && components == 4);
  if (!isProfile || !fits) return DeviceSpace(components);

  CoreHolder<BrioSupport::CloseStream> const stream(
      BrioSupport::OpenMemoryStream(bytes.data(), uint32_t(bytes.size())));
  Space const alternate = isLab
                              ? CLabColorSpace({0.9505, 1, 1.089}, {0, 0, 0}, {-128, 127, -128, 127}).GetPDEColorSpace()
                              : DeviceSpace(components);
  CoreICCBasedRecord record;
  record.profile = stream.Get();
  record.componentCount = int32_t(components);
  record.alternate = alternate.Get();
  return CreateColorSpace("ICCBased", record);
}

Space PaletteSpace(std::vector<uint8_t> const& palette) {
  Space const rgb = DeviceSpace(3);
  CoreIndexedRecord record;
  record.base = rgb.Get();
  record.highestIndex = uint16_t(palette.size() / 3 - 1);
  record.table = palette.data();
  record.tableLength = uint32_t(palette.size());
  return CreateColorSpace("Indexed", record);
}

// The parameters of the filter; the null object for none.
QorObj FilterParameters(ReadPicture const& picture, QorDoc store) {
  std::string_view const filter = picture.filter;
  QorObj parameters;
  auto const put = [&](char const* key, QorObj value) {
    if (!parameters) parameters = Qor::NewDictionary(store, false, 5);
    Qor::PutByKey(parameters, key, value);
  };
  auto const putNumber = [&](char const* key, uint32_t value) {
    put(key, Qor::NewInteger(store, false, int32_t(value)));
  };
  if (filter == "DCTDecode") {
    if (picture.isPlainRgb) putNumber("ColorTransform", 0);
  } else if (filter == "CCITTFaxDecode") {
    put("K", Qor::NewInteger(store, false, -1));
    putNumber("Columns", picture.width);
    putNumber("Rows", picture.height);
    put("EncodedByteAlign", Qor::NewBoolean(store, false, true));
  } else if (picture.hasRowPredictors || (filter == "LZWDecode" && !picture.isEncoded)) {
    putNumber("Predictor", picture.hasRowPredictors ? 15 : 2);
    putNumber("Columns", picture.width);
    putNumber("Colors", picture.components);
    putNumber("BitsPerComponent", picture.bits);
  }
  return parameters;
}

struct FirstBytes {
  PictureFile const& file;
  uint64_t left, at = 0;

  uint32_t Read(uint8_t* buffer, uint32_t count) {
    size_t const read = file.Read(at, buffer, std::min<uint64_t>(count, left));
    at += read;
    left -= read;
    return uint32_t(read);
  }
};

CoreReference<CoreElement> CreateImage(ReadPicture const& picture, CoreColorSpace space, QorDoc store) {
  CoreImageRecord record;
  record.attributes = ImageAttributes::XObject;
  record.width = int32_t(picture.width);
  record.height = int32_t(picture.height);
  record.bitsPerComponent = int32_t(picture.bits);
  for (uint32_t i = 0; picture.isInverted && i < picture.components; i++) record.decode[2 * i] = Fixed::Whole(1);

  CoreFilterListRecord filters;
  filters.count = 1;
  filters.filter = Core::MakeAtom(picture.filter);
  filters.decodeParameters = filters.encodeParameters =
      FilterParameters(picture, store ? store : GetLibraryTempStore());
  FixedMatrix const unit = FixedMatrix::Identity();
  auto const create = [&](CoreStream stream) {
    return CoreReference<CoreElement>(
        ZURIdidWrite::CreateImageInStore(&record, sizeof record, &unit, picture.isEncoded, space, nullptr, &filters,
                                         stream, picture.samples.data(), picture.samples.size(), store));
  };
  if (!picture.source) return create(nullptr);
  FirstBytes data{*picture.source, picture.sourceSize};
  return create(OpenDeliveredStream(data).Get());
}

// From the unit square, which the image fills, to the page.
DoubleMatrix PlaceUpright(double width, double height, int orientation) {
  static constexpr int8_t kTurns[8][6] = {{1, 0, 0, 1, 0, 0},  {-1, 0, 0, 1, 1, 0},  {-1, 0, 0, -1, 1, 1},
                                          {1, 0, 0, -1, 0, 1}, {0, -1, -1, 0, 1, 1}, {0, -1, 1, 0, 0, 1},
                                          {0, 1, 1, 0, 0, 0},  {0, 1, -1, 0, 1, 0}};
  auto const& turn = kTurns[orientation >= 1 && orientation <= 8 ? orientation - 1 : 0];
  return {turn[0] * width, turn[1] * height, turn[2] * width, turn[3] * height, turn[4] * width, turn[5] * height};
}

}  // namespace

ImportedImage ImportPicture(ReadPicture const& picture, QorDoc store) {
  constexpr double kPointsPerInch = 72;
  auto const points = [](uint32_t pixels, double resolution) {
    return resolution > 0 ? pixels * kPointsPerInch / resolution : pixels;
  };
  ImportedImage imported;
  imported.width = points(picture.width, picture.horizontalResolution);
  imported.height = points(picture.height, picture.verticalResolution);
  if (picture.orientation >= 5 && picture.orientation <= 8) std::swap(imported.width, imported.height);
  imported.hadWarnings = picture.hadWarnings;

  Space const space =
      picture.palette.empty() ? SpaceOf(picture.components, picture.profile) : PaletteSpace(picture.palette);
  imported.image = CreateImage(picture, space.Get(), store);
  DoubleMatrix const matrix = PlaceUpright(imported.width, imported.height, picture.orientation);
  ZURIdidWrite::SetMatrixDouble(imported.image.Get(), &matrix);

  if (!picture.alpha.empty()) {
    ReadPicture mask;
    mask.width = picture.width;
    mask.height = picture.height;
    mask.filter = std::string_view(picture.filter) == "CCITTFaxDecode" ? "FlateDecode" : picture.filter;
    mask.samples = picture.alpha;
    CoreReference<CoreElement> const element = CreateImage(mask, DeviceSpace(1).Get(), store);
    ZURIdidWrite::SetSoftMask(imported.image.Get(), element.Get());
  }
  return imported;
}

ImportedImage ImportFirstPicture(CoreFile file, QorDoc store) {
  ImportedImage imported;
  ReadPictures(PictureFile(file), PicturesWanted::First,
               [&](ReadPicture const& picture) { imported = ImportPicture(picture, store); });
  return imported;
}
