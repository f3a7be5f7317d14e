/*
 * Builds color spaces that rest on a white point or an ICC profile, and reads their entries back.
 * The constructors fill a core record and create the space in a lambda that runs before the base
 * class is built, so numbers that fail a check there create nothing. The getters read item 1 of
 * the space, a dictionary or the stream of the profile, and settle what an absent entry means.
 * SetAlternate and SetRange write to that stream, so other spaces that refer to the same stream
 * see the change.
 */
#include "color/calibrated_spaces.h"

#include <algorithm>
#include <stdexcept>
#include <string>

#include "color/color_profiles.h"
#include "pdfobjects/arrays.h"
#include "pdfobjects/stream.h"

namespace {

// The sizes are tested before any element is read, and that order must stay. The white Y has to be
// exactly 1, with no tolerance, so scaling a white point is left to the caller.
void CheckPoints(std::vector<double> const& white, std::vector<double> const& black) {
  Require(white.size() == 3, "whitePoint must have three elements");
  Require(white[0] > 0, "whitePoint X must be positive");
  Require(white[1] == 1, "whitePoint Y must be equal to 1.0");
  Require(white[2] > 0, "whitePoint Z must be positive");
  Require(black.size() == 3, "blackPoint must have three elements");
  Require(black[0] >= 0, "blackPoint X must be non-negative");
  Require(black[1] >= 0, "blackPoint Y must be non-negative");
  Require(black[2] >= 0, "blackPoint Z must be non-negative");
}

// Takes the count from the field and does not look at the length of the vector. Callers must have
// checked it first, as those here do with CheckPoints or Require.
template <size_t count>
void Fill(float (&fields)[count], std::vector<double> const& numbers) {
  std::copy_n(numbers.begin(), count, fields);
}

}  // namespace

std::vector<double> WhitePointColorSpace::Numbers(char const* key, std::vector<double> const& orElse) const {
  QorObj const numbers = Qor::GetByKey(Item(1), key);
  return Qor::TypeOf(numbers) == ObjectType::Null ? orElse : QorArrayToDoubleVector(numbers);
}

WString WhitePointColorSpace::ToString() const {
  WString text;
  // One list of keys serves the different families, and those a space lacks are skipped. The text
  // therefore shows what is stored and no defaults. Gamma is a single number for gray and an array
  // for RGB, hence the test for an array below.
  for (char const* key : {"WhitePoint", "BlackPoint", "Gamma", "Matrix", "Range"}) {
    QorObj const value = Qor::GetByKey(Item(1), key);
    if (Qor::TypeOf(value) == ObjectType::Null) continue;
    text += StringToWString(std::string(", ") + key + " = ");
    text +=
        Qor::TypeOf(value) == ObjectType::Array ? QorNumberArrayToString(value) : NumberToWString(Qor::GetFloat(value));
  }
  return Describe(text);
}

CCalGrayColorSpace::CCalGrayColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                                       double gamma)
    : WhitePointColorSpace([&] {
        CheckPoints(whitePoint, blackPoint);
        CoreCalGrayRecord record;
        Fill(record.whitePoint, whitePoint);
        Fill(record.blackPoint, blackPoint);
        record.gamma = float(gamma);
        return CreateColorSpace("CalGray", record);
      }()) {}

double CCalGrayColorSpace::GetGamma() const {
  QorObj const gamma = Qor::GetByKey(Item(1), "Gamma");
  return Qor::TypeOf(gamma) == ObjectType::Null ? 1 : Qor::GetFloat(gamma);
}

CCalRGBColorSpace::CCalRGBColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                                     std::vector<double> const& gamma, std::vector<double> const& matrix)
    : WhitePointColorSpace([&] {
        CheckPoints(whitePoint, blackPoint);
        Require(gamma.size() == 3, "gamma must have three elements");
        Require(matrix.size() == 9, "matrix must have nine elements");
        CoreCalRGBRecord record;
        Fill(record.whitePoint, whitePoint);
        Fill(record.blackPoint, blackPoint);
        Fill(record.gamma, gamma);
        Fill(record.matrix, matrix);
        return CreateColorSpace("CalRGB", record);
      }()) {}

CLabColorSpace::CLabColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                               std::vector<double> const& range)
    : WhitePointColorSpace([&] {
        CheckPoints(whitePoint, blackPoint);
        Require(range.size() == 4, "range must have four elements");
        // Equal bounds pass here, while CICCBasedColorSpace::SetRange refuses them.
        Require(range[0] <= range[1], "first two range elements must be in ascending order");
        Require(range[2] <= range[3], "last two range elements must be in ascending order");
        CoreLabRecord record;
        Fill(record.whitePoint, whitePoint);
        Fill(record.blackPoint, blackPoint);
        record.minA = float(range[0]);
        record.maxA = float(range[1]);
        record.minB = float(range[2]);
        record.maxB = float(range[3]);
        return CreateColorSpace("Lab", record);
      }()) {}

// ---- Profiles -------------------------------------------------------------------------------------------------------

namespace {

// A signature is four characters and the terminator; shorter names are filled with blanks, which
// count in the comparison. The counts are 1, 3 or 4, and a profile whose signature is not listed
// is refused.
constexpr struct {
  char signature[5];
  int32_t componentCount;
} kIccFamilies[] = {{"GRAY", 1}, {"RGB ", 3}, {"CMYK", 4}, {"Lab ", 3}, {"Luv ", 3}, {"XYZ ", 3},
                    {"YCbr", 3}, {"HSV ", 3}, {"HLS ", 3}, {"CMY ", 3}, {"3CLR", 3}, {"4CLR", 4}};

int32_t CountComponents(CPDFStream const& profile) {
  std::string const bytes = ReadStreamData(profile.GetQorObj(), StreamMode::Decoded);
  CoreProfileHolder opened;
  uint32_t signature = 0;
  EngineError error = BrioColorHFT::ProfileFromBytes(opened.Receive(), bytes.data(), uint32_t(bytes.size()));
  // Asked only when the profile has opened; otherwise the first error is the one to raise.
  if (error == EngineError::None) error = BrioColorHFT::GetColorSpace(opened.Get(), &signature);
  if (error != EngineError::None) Core::Raise(error);

  for (auto const& family : kIccFamilies) {
    if (signature == FourCharacters(family.signature)) return family.componentCount;
  }
  throw Refusal("ICC profile has color space with unsupported components amount");
}

// What a space builds on: its base or its alternate. The null object when there is none.
QorObj FoundationOf(QorObj space) {
  WString const family = QorNameToWString(Qor::GetItem(space, 0));
  if (family == u"ICCBased") return Qor::GetByKey(Qor::GetItem(space, 1), "Alternate");
  // Separation and DeviceN have their colorant names at 1 and the alternate at 2, while Indexed
  // and Pattern have the base at 1. In a space with a white point, item 1 is a dictionary; being
  // no array, it ends the walk in SetAlternate.
  return Qor::GetItem(space, family == u"Separation" || family == u"DeviceN" ? 2 : 1);
}

}  // namespace

CICCBasedColorSpace::CICCBasedColorSpace(CPDFStream const& profile)
    : CICCBasedColorSpace(profile, CountComponents(profile)) {}

CICCBasedColorSpace::CICCBasedColorSpace(CPDFStream const& profile, int32_t componentCount)
    : CColorSpace([&] {
        // The record gets a bare handle, so this holder has to live until CreateColorSpace
        // returns.
        CoreStreamHolder const data = profile.OpenCoreStream(StreamMode::Decoded);
        CoreICCBasedRecord record;
        record.profile = data.Get();
        record.componentCount = componentCount;
        return CreateColorSpace("ICCBased", record);
      }()) {}

CPDFStream CICCBasedColorSpace::GetStream() const {
  QorObj const stream = Item(1);
  return {ContainerForQorObj(stream), stream};
}

std::unique_ptr<CColorSpace> CICCBasedColorSpace::GetAlternate() const {
  QorObj const alternate = Qor::GetByKey(Item(1), "Alternate");
  return Qor::TypeOf(alternate) == ObjectType::Null ? nullptr : MakeColorSpaceFromQorObj(alternate);
}

void CICCBasedColorSpace::SetAlternate(CColorSpace const* alternate) {
  QorObj const stream = Item(1);
  if (!alternate) return Qor::RemoveByKey(stream, "Alternate");
  Require(alternate->GetName() != u"Pattern", "Alternate color space may not be a pattern space");
  Require(alternate->GetNumComponents() == GetNumComponents(),
          "Alternate color space number of components must match this color space's number of components");
  int depth = 0;
  // Follows the chain down from the alternate. For a Separation space over an ICCBased space on
  // this same stream, the first step finds a name at item 1, the second finds the stream, and the
  // alternate is refused. Once stored, it would make ToString call itself without end. The limit
  // of 31 arrays stops chains that loop without passing this stream.
  for (QorObj part = alternate->GetQorObj(); Qor::TypeOf(part) == ObjectType::Array; part = FoundationOf(part)) {
    Require(++depth < 32 && !Qor::AreEqual(Qor::GetItem(part, 1), stream), "A color space may not contain itself");
  }
  Qor::PutByKey(stream, "Alternate", alternate->GetQorObj());
}

std::vector<double> CICCBasedColorSpace::GetRange() const {
  QorObj const range = Qor::GetByKey(Item(1), "Range");
  if (Qor::TypeOf(range) != ObjectType::Null) return QorArrayToDoubleVector(range);
  std::vector<double> numbers(size_t(2 * GetNumComponents()));
  // The odd places are the upper ends: three components give 0, 1, 0, 1, 0, 1.
  for (size_t i = 1; i < numbers.size(); i += 2) numbers[i] = 1;
  return numbers;
}

void CICCBasedColorSpace::SetRange(std::vector<double> const& range) {
  Require(range.size() == size_t(2 * GetNumComponents()),
          "Range must have twice as many elements as the space has components");
  for (size_t i = 0; i < range.size(); i += 2) {
    // All pairs are tested before the entry is written, so a refused range leaves the old one in
    // place.
    Require(range[i] < range[i + 1], "Range must be pairs of low, hi values, with low < hi");
  }
  SetQorDictDoubleArray(Item(1), "Range", range);
}

WString CICCBasedColorSpace::ToString() const {
  WString text = u", Components=" + StringToWString(std::to_string(GetNumComponents()));
  if (auto const alternate = GetAlternate()) text += u", Alternate=" + alternate->ToString();
  return Describe(text);
}
