/*
 * Makes image elements from files, streams or amounts of ink, and reads and changes what such a
 * picture has: color space, intent, masks, place and resolution. The constructors lead to one that
 * pairs the engine's element with an ImageOrigin, which holds what was learned beside it, such as
 * the orientation and the inks of its components. Size, colors and masks are asked of the engine
 * at each call. The resolution follows from pixels and matrix, and ForSaving prefers the one in
 * the origin when it joins both for the code that writes files.
 */
#include "image/image.h"

#include <cmath>
#include <stdexcept>

#include "color/function.h"
#include "color/special_spaces.h"
#include "content/new_filter.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "image/export.h"
#include "image/picture_files.h"
#include "image/save_params.h"
#include "interop/streams.h"

// ---- Making ---------------------------------------------------------------------------------------------------------

namespace {

ImportedImage Import(CoreFileSystem const* system, CorePath path, WString const& title, CDocument const* document) {
  CoreFileHolder file;
  FileOpenMode const mode = system ? FileOpenMode::None : FileOpenMode::Read;
  EngineError const error = BrioSupport::OpenFile(system, path, mode, file.Receive());
  if (error != EngineError::None || !file) throw QuilleryError(error, title);
  QorDoc const store = document ? RARuziv::GetObjectStore(document->GetCoreDocument()) : QorDoc();
  ImportedImage first;
  FailWith(EngineError::CannotRead, title, [&] {
    // Answering false asks for no further pictures, so of a TIFF file with several pages the first
    // is kept.
    ImportPictures(file.Get(), store, [&](ImportedImage image) {
      first = std::move(image);
      return false;
    });
  });
  return first;
}

ImageOrigin OriginOf(ImportedImage const& imported) {
  ImageOrigin origin;
  origin.orientation = imported.orientation;
  origin.hadWarnings = imported.hadWarnings;
  return origin;
}

// What the full ink is in CMYK.
std::array<double, 4> ColorOf(CSeparationColorSpace const& ink) {
  // The function is asked for the full tint, 1. RGB becomes its complement without black: 1, 0.5,
  // 0 gives 0, 0.5, 1, 0. Other alternates, such as Lab, and results of another length fall back
  // on the CMYK values of the ink.
  std::unique_ptr<CColorSpace> const alternate = ink.GetAlternate();
  std::vector<double> const color = ink.GetFunction()->Apply({1});
  WString const family = alternate->GetName();
  if (family == u"DeviceCMYK" && color.size() == 4) return {color[0], color[1], color[2], color[3]};
  if (family == u"DeviceRGB" && color.size() == 3) return {1 - color[0], 1 - color[1], 1 - color[2], 0};
  if (family == u"DeviceGray" && color.size() == 1) return {0, 0, 0, 1 - color[0]};
  CInk const known = ink.GetInk();
  return {known.Cyan, known.Magenta, known.Yellow, known.Black};
}

// Inks that lie over each other, for devices that have none of them: their colors are added.
WString MixInks(std::vector<std::array<double, 4>> const& colors) {
  // The program finds a tint for each ink on the stack, the last on top, and leaves cyan, magenta,
  // yellow and black. One ink of pure magenta gives { 0 0 2 index 1.000000 mul add 0 0 5 4 roll
  // pop }. Sums above 1 are cut off by the range that MakeImageOfInks sets.
  WString code = u"{ ";
  // Takes the type as it is, since index and roll need integers. Amounts are written as decimals
  // without an exponent, which PDF does not allow in numbers.
  auto const put = [&](auto number) { code += StringToWString(std::to_string(number)) + u" "; };
  size_t const count = colors.size();
  for (size_t output = 0; output < 4; output++) {
    code += u"0 ";
    for (size_t i = 0; i < count; i++) {
      if (colors[i][output] == 0) continue;
      // Above ink i lie the inks after it, the finished outputs and the running sum. For the first
      // of two inks and the second output that makes 1 + 1 + 1 = 3.
      put(count - i + output);
      code += u"index ";
      put(colors[i][output]);
      code += u"mul add ";
    }
  }
  // Moves the four outputs below the tints, which are then on top and can be popped.
  put(count + 4);
  code += u"4 roll ";
  for (size_t i = 0; i < count; i++) code += u"pop ";
  return code + u"}";
}

CoreReference<CoreElement> MakeImageOfInks(std::vector<uint8_t> const& samples, uint32_t width, uint32_t height,
                                           std::vector<boost::shared_ptr<CSeparationColorSpace>> const& inks) {
  // Names, colors and domain are built in the order of the inks, which must also be the order of
  // the bytes in each pixel. The samples are width x height x inks bytes.
  std::vector<WString> names;
  std::vector<std::array<double, 4>> colors;
  std::vector<double> domain;
  for (auto const& ink : inks) {
    names.push_back(ink->GetSeparationName());
    colors.push_back(ColorOf(*ink));
    domain.insert(domain.end(), {0, 1});
  }
  CPostScriptCalculatorFunction const mix(domain, {0, 1, 0, 1, 0, 1, 0, 1}, MixInks(colors));
  CDeviceNColorSpace const space(names, CNamedColorSpace::MakeDeviceCMYK(), mix);
  CoreImageRecord info;
  info.attributes = ImageAttributes::XObject;
  info.width = int32_t(width);
  info.height = int32_t(height);
  info.bitsPerComponent = 8;
  NewFilter const flate("FlateDecode");
  // A pixel is one point wide and high, so the new image starts with 72 pixels per inch.
  DoubleMatrix const matrix{double(width), 0, 0, double(height), 0, 0};
  return CoreReference<CoreElement>(
      ZURIdidWrite::CreateImageDouble(&info, sizeof info, &matrix, 0, space.GetPDEColorSpace().Get(), nullptr,
                                      &flate.Record(), nullptr, samples.data(), samples.size()));
}

}  // namespace

CImage::CImage(CoreReference<CoreElement> image, ImageOrigin origin)
    : ElementKind(Disposable::New<CImageImpl>(CurrentLibrary(), std::move(image), std::move(origin))) {}

// The element may already be moved out when OriginOf runs, so that function must not read
// imported.image.
CImage::CImage(ImportedImage imported) : CImage(std::move(imported.image), OriginOf(imported)) {}

// The temporary path name lives until Import has returned, as it belongs to the same full
// expression.
CImage::CImage(WString const& path, CDocument const* document)
    : CImage(Import(nullptr, CorePathName(path).Get(), path, document)) {}

CImage::CImage(CDotNetStreamFile* stream, CDocument const* document)
    : CImage(Import(GetStreamFileSys(), PathOf(stream), u"<Stream>", document)) {}

CImage::CImage(std::vector<uint8_t> const& samples, uint32_t width, uint32_t height,
               std::vector<boost::shared_ptr<CSeparationColorSpace>> const& inks)
    : CImage(MakeImageOfInks(samples, width, height, inks)) {
  // The other constructor has finished, so the implementation exists and can be completed. Names
  // are taken from the color spaces, so that they agree with the components of the DeviceN space.
  ImageOrigin& origin = Own().origin;
  for (auto const& ink : inks) {
    origin.separations.push_back(ink->GetInk());
    origin.separations.back().ColorantName = ink->GetSeparationName();
  }
}

// ---- What it is -----------------------------------------------------------------------------------------------------

CoreImageRecord CImage::Info() const {
  CoreImageRecord info;
  ZURIdidRead::GetImageInfo(GetPDEElement(), &info, sizeof info);
  return info;
}

bool CImage::GetIsImageMask() const { return (uint32_t(Info().attributes) & uint32_t(ImageAttributes::Mask)) != 0; }

int32_t CImage::GetNumberComponents() const {
  CoreColorSpace const space = Space();
  // A stencil has no color space and counts as one component, which fits the DeviceGray that
  // GetColorSpace answers for it.
  return space ? ZURIdidRead::GetComponentCount(space) : 1;
}

std::unique_ptr<CColorSpace> CImage::GetColorSpace() const {
  CoreColorSpace const space = Space();
  return space ? MakeColorSpace(space) : std::make_unique<CNamedColorSpace>(CNamedColorSpace::MakeDeviceGray());
}

QorObj CImage::Dictionary() const {
  QorObj stream;
  ZURIdidRead::GetImageObject(GetPDEElement(), &stream);
  // An inline image has no stream and ends here with an exception, on which GetIntent and
  // SetIntent rely.
  Require(Qor::TypeOf(stream) == ObjectType::Stream, "The image is not XObject.");
  return Qor::GetStreamDictionary(stream);
}

WString CImage::GetIntent() const {
  QorObj const intent = Qor::GetByKey(Dictionary(), "Intent");
  ObjectType const type = Qor::TypeOf(intent);
  if (type == ObjectType::Null) {
    // The image's own entry goes first, then the graphic state; where neither names an intent, the
    // default of PDF holds.
    Atom const inherited = GetGraphicState().GetPDEGraphicState().intent;
    return inherited == Atom::None ? u"RelativeColorimetric" : AtomToWString(inherited);
  }
  Require(type == ObjectType::Name, "Unexpected dictionary type. Expected type is a QorName.");
  return AtomToWString(Qor::GetNameAtom(intent));
}

void CImage::SetIntent(WString const& intent) {
  Dictionary();  // else there is no place for it
  KXExtras::SetImageIntent(GetPDEElement(), MakeAtom(intent));
}

std::unique_ptr<CPDFStream> CImage::GetStream() const {
  QorObj stream;
  ZURIdidRead::GetImageObject(GetPDEElement(), &stream);
  if (Qor::TypeOf(stream) != ObjectType::Stream) return nullptr;
  return std::make_unique<CPDFStream>(ContainerForQorObj(stream), stream);
}

// ---- Masks ----------------------------------------------------------------------------------------------------------

std::unique_ptr<CImage> CImage::GetSoftMask() const {
  CoreReference<CoreElement> mask(ZURIdidRead::GetSoftMask(GetPDEElement()));
  return mask ? std::make_unique<CImage>(std::move(mask)) : nullptr;
}

void CImage::SetSoftMask(CImage const* mask) {
  ZURIdidWrite::SetSoftMask(GetPDEElement(), mask ? mask->GetPDEElement() : CoreElement());
}

std::unique_ptr<CImage> CImage::GetExplicitMask() const {
  QorObj stream;
  ZURIdidRead::GetImageObject(GetPDEElement(), &stream);
  QorObj const mask = Qor::GetByKey(stream, "Mask");
  // Mask can also be an array of color ranges to leave out. That is no stencil, and gives null
  // like a missing entry.
  if (Qor::TypeOf(mask) != ObjectType::Stream || !Qor::GetBoolean(Qor::GetByKey(mask, "ImageMask"))) return nullptr;
  DoubleMatrix const unit = DoubleMatrix::Identity();
  return std::make_unique<CImage>(
      CoreReference<CoreElement>(ZURIdidWrite::CreateImageFromObject(&mask, &unit, {}, nullptr)));
}

// ---- Place and resolution -------------------------------------------------------------------------------------------

namespace {

// Turning leaves traces.
bool IsZero(double number) { return std::abs(number) < 1e-5; }
bool IsUpright(CMatrix const& matrix) { return IsZero(matrix.B) && IsZero(matrix.C); }
bool IsTurned(CMatrix const& matrix) { return IsZero(matrix.A) && IsZero(matrix.D); }

}  // namespace

void CImage::Translate(double horizontal, double vertical) {
  CMatrix matrix = GetMatrix();
  bool const isUpright = IsUpright(matrix);
  Require(isUpright || IsTurned(matrix), "Can't determine original image rotation");
  // The width of an upright image is in A, that of one turned by a quarter in B.
  Require(!IsZero(isUpright ? matrix.A : matrix.B), "Invalid element matrix");
  matrix.H += horizontal;
  matrix.V += vertical;
  SetMatrix(matrix);
}

void CImage::Rotate(double degrees) {
  CMatrix const matrix = GetMatrix();
  double const width = std::hypot(matrix.A, matrix.B), height = std::hypot(matrix.C, matrix.D);
  Require(!IsZero(width) && !IsZero(height), "Invalid element matrix");
  // The lengths of both edges are taken out before turning and put back after it, since turning
  // unequal scales directly would skew the picture. They are divisors here, hence the check for
  // zero.
  SetMatrix(matrix.Scale(1 / width, 1 / height).Rotate(degrees).Scale(width, height));
}

double CImage::Resolution(bool isHorizontal) const {
  constexpr double kPointsPerInch = 72;
  CMatrix const matrix = GetMatrix();
  if (!IsUpright(matrix) && !IsTurned(matrix)) return kPointsPerInch;
  // One term of each sum is nearly 0, so the sum is the length of the edge, for mirrored images
  // too. 600 pixels over 144 points are 600 / (144 / 72) = 300 per inch.
  double const width = std::abs(matrix.A) + std::abs(matrix.B), height = std::abs(matrix.C) + std::abs(matrix.D);
  CoreImageRecord const info = Info();
  return isHorizontal ? info.width / (width / kPointsPerInch) : info.height / (height / kPointsPerInch);
}

void CImage::SetResolution(double horizontal, double vertical) {
  // Neither pixels nor place change. ForSaving reads these values, while Resolution goes on
  // answering from the matrix.
  Own().origin.horizontalResolution = horizontal;
  Own().origin.verticalResolution = vertical;
}

CImage CImage::ChangeResolution(int32_t resolution) const {
  CMatrix const matrix = GetMatrix();
  Require(IsUpright(matrix) || IsTurned(matrix), "Resampling of images not aligned to axes not supported.");
  double const horizontal = GetHorizontalResolution(), vertical = GetVerticalResolution();
  constexpr double kSame = 0.1;
  ImageOrigin origin = Own().origin;
  // What was set for files would not fit the new pixels, so ForSaving has to derive it from the
  // place again.
  origin.horizontalResolution = origin.verticalResolution = 0;
  if (std::abs(horizontal - resolution) < kSame || std::abs(vertical - resolution) < kSame) {
    return CImage(AddCoreReference(GetPDEElement()), origin);
  }
  WString const family = GetDeviceFamily(*GetColorSpace()).ToString();
  int32_t const bits = GetBitsPerComponent();
  Require((bits == 8 && family != u"DeviceRGBA") || (bits == 4 && family == u"DeviceRGB"),
          "Resampling of this image not supported.");
  constexpr double kMostEnlarged = size_t{1} << 30;  // samples, which would fill memory or a disk
  // Old pixels for each new one: from 300 to 150 per inch the step is 2, and 600 pixels become
  // 300. A resolution of 0 gives an infinite step and thus a width of 0, which is refused below.
  double const stepX = horizontal / resolution, stepY = vertical / resolution;
  double const width = std::floor(GetWidth() / stepX), height = std::floor(GetHeight() / stepY);
  // Holds for enlarging only. The product is computed in doubles and cannot wrap around: 1000 x
  // 1000 RGB pixels with steps of 0.01 would be 3e10 samples, and are refused.
  bool const isTooLarge = (stepX < 1 || stepY < 1) && width * height * GetNumberComponents() > kMostEnlarged;
  Require(width >= 1 && height >= 1 && !isTooLarge, "Conversion of this image to this new resolution will fail.");
  return CImage(CoreReference<CoreElement>(KXExtras::RemakeImage(GetPDEElement(), stepX, stepY, nullptr)), origin);
}

ImageToSave CImage::ForSaving() const {
  ImageOrigin const& origin = Own().origin;
  ImageToSave image;
  // Passed on without a reference of its own, so this image must live as long as the result is
  // used.
  image.image = GetPDEElement();
  // Each direction falls back by itself, so one can be set and the other derived from the place.
  image.horizontalResolution = origin.horizontalResolution ? origin.horizontalResolution : GetHorizontalResolution();
  image.verticalResolution = origin.verticalResolution ? origin.verticalResolution : GetVerticalResolution();
  image.orientation = origin.orientation;
  image.separations = origin.separations;
  return image;
}
