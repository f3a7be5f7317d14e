/*
 * Reads ICC profiles with Little CMS, builds others from numbers or from existing profiles, and
 * converts colors between two of them. Equal bytes lead to one shared profile while somebody holds
 * it, and that is why the list of kept transforms can compare profiles by pointer. A transform
 * first settles whether both profiles mean the same colors and then merely copies; otherwise the
 * library's transforms are made at first use, one for each kind of sample, and some pairs also get
 * a grid for bytes and words. What the library makes belongs to one context whose memory goes
 * through MemoryWatch, so code around its calls can tell a lack of memory from a bad profile.
 * Destinations with the curve of sRGB take shortcuts around the library's slow work on curves and
 * black.
 */
#include "engine/color/icc.h"

#include <lcms2.h>
#include <lcms2_plugin.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

#include "engine/api/library_memory.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

namespace {

// The library's profiles are plain void pointers, so a unique_ptr to void with this deleter must
// hold a profile. Its transforms are void pointers too, but need cmsDeleteTransform and must not
// be put in here.
struct Deleter {
  void operator()(void* profile) const { cmsCloseProfile(profile); }
  void operator()(cmsToneCurve* curve) const { cmsFreeToneCurve(curve); }
  void operator()(cmsPipeline* pipeline) const { cmsPipelineFree(pipeline); }
  void operator()(cmsMLU* text) const { cmsMLUfree(text); }
};
using Pipeline = std::unique_ptr<cmsPipeline, Deleter>;
using Curve = std::unique_ptr<cmsToneCurve, Deleter>;

// For all that is made, so that the library takes its memory where MemoryWatch can see it.
cmsContext Context() {
  // Made by the first caller while other threads wait, and kept until the process ends. If the
  // lambda throws, the next call tries again.
  static cmsContext const context = [] {
    constexpr uint32_t kMost = uint32_t{1} << 29;  // that profiles may want at a time
    // The library's own end the process where there is no memory for them.
    cmsPluginMutex mutex = {};
    mutex.base = {cmsPluginMagicNumber, LCMS_VERSION, cmsPluginMutexSig, nullptr};
    mutex.CreateMutexPtr = [](cmsContext) -> void* {
      void* const place = MemoryWatch::Take(sizeof(std::mutex));
      // Null when there is no memory. Locking and unlocking therefore test the pointer, and do
      // nothing without a mutex.
      return place ? new (place) std::mutex : nullptr;
    };
    mutex.DestroyMutexPtr = [](cmsContext, void* made) { std::free(made); };
    mutex.LockMutexPtr = [](cmsContext, void* made) -> cmsBool {
      if (made) static_cast<std::mutex*>(made)->lock();
      return true;
    };
    mutex.UnlockMutexPtr = [](cmsContext, void* made) {
      if (made) static_cast<std::mutex*>(made)->unlock();
    };
    cmsPluginMemHandler memory = {};
    // The last field chains the mutex plugin behind this one, so that the single pointer given to
    // cmsCreateContext brings in both.
    memory.base = {cmsPluginMagicNumber, LCMS_VERSION, cmsPluginMemHandlerSig, &mutex.base};
    // A size above 2^29 bytes, as a damaged profile may ask for, is answered like a lack of memory
    // without trying.
    memory.MallocPtr = [](cmsContext, uint32_t size) { return size > kMost ? nullptr : MemoryWatch::Take(size); };
    memory.FreePtr = [](cmsContext, void* block) { std::free(block); };
    memory.ReallocPtr = [](cmsContext, void* block, uint32_t size) {
      // A size that is refused here leaves the old block as it was, as with realloc.
      return size > kMost ? nullptr : MemoryWatch::Resize(block, size);
    };
    cmsContext const made = cmsCreateContext(&memory, nullptr);
    if (!made) throw std::bad_alloc();
    return made;
  }();
  return context;
}

// Both lists go red, green, blue. Loops use one index for them and for the columns or rows of a
// matrix, so the order must stay the same.
constexpr cmsTagSignature kColorants[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag};
constexpr cmsTagSignature kCurves[] = {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};

// Makes 256 places from 0/255 to 255/255, the values that a byte can have.
constexpr int kCurveSteps = 255;
constexpr float kCurveRounding = 1e-4f;  // of tables

// Numbers from 0 to 1, both.
template <class One, class Other>
bool GiveSame(One one, Other other) {
  for (int i = 0; i <= kCurveSteps; i++) {
    float const at = static_cast<float>(i) / kCurveSteps;
    // Written as "not less" so that a NaN from either side counts as a difference.
    if (!(std::abs(one(at) - other(at)) < kCurveRounding)) return false;
  }
  return true;
}

// Holds only the pointer, so the curve must live as long as the lambda does.
auto Evaluated(cmsToneCurve const* curve) {
  return [curve](float at) { return cmsEvalToneCurveFloat(curve, at); };
}

bool AreAlike(cmsToneCurve const* one, cmsToneCurve const* other) {
  return one && other && GiveSame(Evaluated(one), Evaluated(other));
}

bool IsRgbByFormula(void* profile) {
  // A profile can have colorants and curves and a table besides. The library then prefers the
  // table, so the formula would not say what its colors are.
  return cmsGetColorSpace(profile) == cmsSigRgbData && cmsIsMatrixShaper(profile) && !cmsIsTag(profile, cmsSigAToB0Tag);
}

// Many files embed what differs from our own profile by little more than its texts. White counts for absolute colors.
bool AreAlike(void* one, void* other, bool withWhite) {
  if (!IsRgbByFormula(one) || !IsRgbByFormula(other)) return false;
  constexpr double kRounding = 5e-4;
  for (cmsTagSignature const tag : {cmsSigMediaWhitePointTag, kColorants[0], kColorants[1], kColorants[2]}) {
    // Other intents map white to white, so a different white point changes nothing for them.
    if (tag == cmsSigMediaWhitePointTag && !withWhite) continue;
    // What cmsReadTag returns belongs to the profile and must not be freed.
    auto const* const a = static_cast<cmsCIEXYZ const*>(cmsReadTag(one, tag));
    auto const* const b = static_cast<cmsCIEXYZ const*>(cmsReadTag(other, tag));
    // The three differences are added up: 0.0002 in each of X, Y and Z makes 0.0006 and is already
    // too much. A tag that cannot be read counts as different.
    if (!a || !b || std::abs(a->X - b->X) + std::abs(a->Y - b->Y) + std::abs(a->Z - b->Z) > kRounding) return false;
  }
  return std::all_of(std::begin(kCurves), std::end(kCurves), [&](cmsTagSignature tag) {
    return AreAlike(static_cast<cmsToneCurve const*>(cmsReadTag(one, tag)),
                    static_cast<cmsToneCurve const*>(cmsReadTag(other, tag)));
  });
}

// The curve of sRGB.
constexpr double kSrgb[] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};

float FromSrgb(float value) {
  return static_cast<float>(value < kSrgb[4] ? value * kSrgb[3] : std::pow(value * kSrgb[1] + kSrgb[2], kSrgb[0]));
}
// The inverse of FromSrgb: 0.214 gives 0.5 again. kLinear is 0.04045 / 12.92, where both parts
// meet. Negative light stays on the straight part and never reaches the power; nothing is clipped
// here.
float ToSrgb(float light) {
  constexpr double kLinear = 0.0031308;
  return static_cast<float>(light < kLinear ? light / kSrgb[3]
                                            : (std::pow(double{light}, 1 / kSrgb[0]) - kSrgb[2]) / kSrgb[1]);
}

// Most RGB profiles have this curve, and few more than one.
bool IsSrgbByFormula(void* profile) {
  if (!IsRgbByFormula(profile)) return false;
  cmsToneCurve const* last = nullptr;
  return std::all_of(std::begin(kCurves), std::end(kCurves), [&](cmsTagSignature tag) {
    auto const* const curve = static_cast<cmsToneCurve const*>(cmsReadTag(profile, tag));
    // Tags that are linked to each other give the same pointer. It equals `last` only if that
    // curve has already passed, since all_of stops at the first failure, so one shared curve is
    // compared once instead of three times.
    return curve && (curve == std::exchange(last, curve) || GiveSame(Evaluated(curve), FromSrgb));
  });
}

// The same colors as those of a profile with this curve, which nearly all have as a table: the library takes ten
// milliseconds to turn that around.
std::unique_ptr<void, Deleter> WithoutCurves(void* profile) {
  std::unique_ptr<void, Deleter> result(cmsCreateProfilePlaceholder(Context()));
  if (!result) return nullptr;
  // Set before any tag is written, because the library chooses how to store a tag by the version
  // of the profile.
  cmsSetEncodedICCversion(result.get(), cmsGetEncodedICCversion(profile));
  cmsSetDeviceClass(result.get(), cmsGetDeviceClass(profile));
  cmsSetColorSpace(result.get(), cmsSigRgbData);
  cmsSetPCS(result.get(), cmsGetPCS(profile));
  for (cmsTagSignature const tag :
       {cmsSigMediaWhitePointTag, cmsSigChromaticAdaptationTag, kColorants[0], kColorants[1], kColorants[2]}) {
    void const* const value = cmsIsTag(profile, tag) ? cmsReadTag(profile, tag) : nullptr;
    // The library copies the value, so the result does not depend on `profile` afterwards. A tag
    // that is absent is passed over, but one that cannot be written makes the whole result null.
    if (value && !cmsWriteTag(result.get(), tag, value)) return nullptr;
  }
  return result;
}

// For pictures, of whose curves the library makes tables: it knows this one as a formula.
void* WithFormulas(void* profile) {
  std::unique_ptr<void, Deleter> result = WithoutCurves(profile);
  Curve const formula(cmsBuildParametricToneCurve(Context(), 4, kSrgb));
  for (cmsTagSignature const tag : kCurves) {
    // Also catches a null from WithoutCurves, which is not tested before.
    if (!result || !cmsWriteTag(result.get(), tag, formula.get())) return nullptr;
  }
  // The caller owns the raw pointer and has to close it.
  return result.release();
}

// For few colors, which need no tables at all. What has no more than `black` of the white's light becomes black.
std::unique_ptr<void, Deleter> WithOwnStage(void* profile, double black) {
  // The result has no curve tags but a table for conversions to it, made of a matrix and a stage
  // that calls ToSrgb. The library uses such a table before it looks at colorants.
  std::unique_ptr<void, Deleter> result = WithoutCurves(profile);
  Pipeline const pipeline(cmsPipelineAlloc(Context(), 3, 3));
  // The matrix below starts from XYZ, so a profile that connects through Lab cannot be served.
  if (!result || !pipeline || cmsGetPCS(profile) != cmsSigXYZData) return nullptr;
  cmsMAT3 toLight, fromLight;
  for (int i = 0; i < 3; i++) {
    auto const* const colorant = static_cast<cmsCIEXYZ const*>(cmsReadTag(profile, kColorants[i]));
    if (!colorant) return nullptr;
    // Each colorant is a column, so toLight turns linear red, green and blue into XYZ, and its
    // inverse does the opposite.
    toLight.v[0].n[i] = colorant->X, toLight.v[1].n[i] = colorant->Y, toLight.v[2].n[i] = colorant->Z;
  }
  if (!_cmsMAT3inverse(&toLight, &fromLight)) return nullptr;
  constexpr double kHighest = 1 + 32767.0 / 32768;  // that stands for 1 between profiles
  double offsets[3];
  for (int i = 0; i < 3; i++) {
    double* const row = fromLight.v[i].n;
    // Light is moved so that `black` becomes 0 while white stays: (light - black) / (1 - black).
    // With black = 0.01, 0.01 gives 0 and 1 gives 0.99 / 0.99 = 1. The row times the D50 white is
    // what white has in this component. This needs the row as it is before the next loop scales
    // it. `black` must be below 1.
    offsets[i] = -(row[0] * cmsD50X + row[1] * cmsD50Y + row[2] * cmsD50Z) * black / (1 - black);
    // The library hands XYZ to the stage divided by kHighest, which is undone here. The offsets
    // are added after the matrix and so do not need it.
    for (int k = 0; k < 3; k++) row[k] *= kHighest / (1 - black);
  }
  // The stage has no data of its own, hence no functions to copy or free any.
  cmsStage* const curves = _cmsStageAllocPlaceholder(
      Context(), static_cast<cmsStageSignature>(FourCharacters("sRGB")), 3, 3,
      [](float const* light, float* colors, cmsStage const*) { std::transform(light, light + 3, colors, ToSrgb); },
      nullptr, nullptr, nullptr);
  // A pipeline owns the stages put into it and refuses a null one, so a stage that could not be
  // made ends here as false. Writing the tag copies the pipeline, and the local one goes at the
  // end.
  bool const isGood = cmsPipelineInsertStage(pipeline.get(), cmsAT_BEGIN,
                                             cmsStageAllocMatrix(Context(), 3, 3, &fromLight.v[0].n[0], offsets)) &&
                      cmsPipelineInsertStage(pipeline.get(), cmsAT_END, curves) &&
                      cmsWriteTag(result.get(), cmsSigBToA0Tag, pipeline.get());
  return isGood ? std::move(result) : nullptr;
}

// ---- Black ----------------------------------------------------------------------------------------------------------

uint32_t NumberAt(std::string_view bytes, size_t place, int size) {  // 0 behind the end
  // The first byte counts most: 03 04 gives 0x304. Offsets from a damaged profile need no check by
  // callers, since nothing outside `bytes` is read, but they must expect 0.
  uint32_t number = 0;
  for (size_t i = place; i < place + size; i++) number = number << 8 | (i < bytes.size() ? uint8_t(bytes[i]) : 0);
  return number;
}

// Returns a view into `profile`, valid as long as its bytes are, or an empty one if the tag is not
// there.
std::string_view TagIn(std::string_view profile, uint32_t tag) {
  // The count of tags stands at 128, and behind it entries of twelve bytes with signature, offset
  // and size. At most 100 are looked at, whatever the count says.
  constexpr size_t kFirst = 132, kSize = 12;
  size_t const end = kFirst + kSize * std::min(NumberAt(profile, kFirst - 4, 4), 100u);
  for (size_t place = kFirst; place < end; place += kSize) {
    size_t const begin = NumberAt(profile, place + 4, 4);
    if (NumberAt(profile, place, 4) == tag && begin < profile.size()) {
      // A size that leads past the end is cut by substr; an offset past the end has been passed
      // over above.
      return profile.substr(begin, NumberAt(profile, place + 8, 4));
    }
  }
  return {};
}

// The inks that the profile prints for black, as parts of 1: one entry of a table that the library takes milliseconds
// to read. False for a table of another kind.
bool FindBlackInks(void* profile, std::string_view bytes, double* inks) {
  // Both kinds begin with their type and have the numbers of components at 8 and 9 and the nodes
  // for each component at 10. Then come curves for the inputs, the table, and curves for the
  // outputs.
  std::string_view const table = TagIn(bytes, cmsSigBToA0Tag);
  bool const isWide = NumberAt(table, 0, 4) == cmsSigLut16Type;
  if (!isWide && NumberAt(table, 0, 4) != cmsSigLut8Type) return false;
  if (NumberAt(table, 8, 2) != 0x304 || cmsGetPCS(profile) != cmsSigLabData) return false;  // from 3 to 4 components
  int const size = isWide ? 2 : 1;
  // The narrow kind has 256 entries in each curve; the wide one says how many.
  uint32_t const inputs = isWide ? NumberAt(table, 48, 2) : 256, outputs = isWide ? NumberAt(table, 50, 2) : 256;
  uint32_t const nodes = NumberAt(table, 10, 1);
  // Interpolation needs two neighbours, and with fewer than two entries `count - 2` below would
  // wrap around.
  if (inputs < 2 || outputs < 2 || nodes < 2) return false;
  auto const at = [&](size_t place) { return NumberAt(table, place, size) / (isWide ? 65535.0 : 255.0); };
  auto const onCurve = [&](size_t begin, uint32_t count, double value) {
    double const place = value * (count - 1);
    // The limit keeps a value of 1 on the last pair: of 256 entries, place is 255, lower 254, and
    // the fraction 1 gives the last entry.
    size_t const lower = std::min(static_cast<size_t>(place), size_t{count} - 2);
    double const low = at(begin + lower * size), high = at(begin + (lower + 1) * size);
    return low + (high - low) * (place - static_cast<double>(lower));
  };
  // The curves begin behind the header, which is four bytes longer in the wide kind because of the
  // two counts.
  size_t place = isWide ? 52 : 48, node = 0;
  for (double const component : {0.0, 0.5, 0.5}) {  // of Lab
    // Takes the nearest node without interpolating in the table. The index is built like digits,
    // the first component counting most: with 33 nodes and straight curves, the places 0, 16 and
    // 16 give 16 * 33 + 16 = 544.
    node = node * nodes + std::lround(onCurve(place, inputs, component) * (nodes - 1));
    place += size_t{inputs} * size;
  }
  size_t const colors = place;
  // Skips the whole table, with four inks at each node, to reach the first output curve.
  place += size_t{nodes} * nodes * nodes * 4 * size;
  for (int i = 0; i < 4; i++, place += size_t{outputs} * size) {
    // Each ink has an output curve of its own, and the value from the table is the place on it.
    inks[i] = onCurve(place, outputs, at(colors + (node * 4 + i) * size));
  }
  return true;
}

// The library's own reader of memory copies all of it first, which is half a megabyte for most kinds of ink.
cmsIOHANDLER* NewReader(std::string_view bytes) {
  // The reader only points to the bytes, and the library reads tags when they are first asked for.
  // The bytes must therefore outlive the profile. The profile owns the reader and deletes it
  // through Close.
  auto* const reader = new cmsIOHANDLER{};
  reader->stream = const_cast<char*>(bytes.data());
  reader->ReportedSize = static_cast<uint32_t>(bytes.size());
  reader->Read = [](cmsIOHANDLER* from, void* buffer, uint32_t size, uint32_t count) -> uint32_t {
    uint64_t const wanted = uint64_t{size} * count;
    // Gives everything or nothing. UsedSpace never passes ReportedSize, as Read and Seek both see
    // to, so the subtraction cannot wrap, and the product has 64 bits so that it cannot either.
    if (wanted > from->ReportedSize - from->UsedSpace) return 0;
    char const* const place = static_cast<char const*>(from->stream) + from->UsedSpace;
    // Nearly always one number of a table.
    wanted == 2 ? std::memcpy(buffer, place, 2) : std::memcpy(buffer, place, wanted);
    from->UsedSpace += static_cast<uint32_t>(wanted);
    return count;
  };
  reader->Seek = [](cmsIOHANDLER* from, uint32_t place) -> cmsBool {
    // The place just behind the last byte is allowed; reading there gives nothing.
    if (place > from->ReportedSize) return false;
    from->UsedSpace = place;
    return true;
  };
  reader->Tell = [](cmsIOHANDLER* from) { return from->UsedSpace; };
  reader->Close = [](cmsIOHANDLER* from) -> cmsBool {
    delete from;
    return true;
  };
  return reader;
}

void* Read(std::string_view bytes) {
  RequireMemory();
  MemoryWatch const memory;
  std::unique_ptr<void, Deleter> profile(cmsOpenProfileFromIOhandlerTHR(Context(), NewReader(bytes)));
  // Checked before the profile is tested, so that a lack of memory is not reported as a bad
  // argument.
  memory.Check();
  if (!profile) Fail(EngineError::BadArgument);
  return profile.release();
}

}  // namespace

// ---- Profiles -------------------------------------------------------------------------------------------------------

IccProfile::IccProfile(KeptBytes bytes) : bytes_(std::move(bytes)), profile_(Read(bytes_.view)) {}

IccProfile::~IccProfile() {
  // Null unless AsDestination has made it.
  if (withFormulas_) cmsCloseProfile(withFormulas_);
  cmsCloseProfile(profile_);
}

bool IccProfile::IsSrgb() const {
  // Reading and comparing the curves takes time, so the answer is kept in isSrgb_ for all later
  // calls.
  looked_.Do([this] { isSrgb_ = Watched([this] { return IsSrgbByFormula(profile_); }); });
  return isSrgb_;
}

// The profile to give the library as a destination. It stays owned by this object. If the variant
// with formulas cannot be made, the original serves, which is slower but means the same.
void* IccProfile::AsDestination() const {
  if (!IsSrgb()) return profile_;
  madeFormulas_.Do([this] {
    // Inside Watched the new profile is held by a unique_ptr, so it is closed if an exception
    // comes before it is released into the field.
    withFormulas_ = Watched([this] { return std::unique_ptr<void, Deleter>(WithFormulas(profile_)); }).release();
  });
  return withFormulas_ ? withFormulas_ : profile_;
}

// The light of the darkest color as a part of the white's: 0 where that is certain, and nothing
// where it is not known. IccTransform::Get leaves black to the library in the latter case.
std::optional<double> IccProfile::LightOfBlack() const {
  if (ColorSpace() == cmsSigLabData) return 0;
  auto const isFromZero = [this](cmsTagSignature tag) {
    auto const* const curve = static_cast<cmsToneCurve const*>(cmsReadTag(profile_, tag));
    return curve && cmsEvalToneCurveFloat(curve, 0) == 0;
  };
  // With a formula, black is zero light exactly if the curve starts at zero. A table could say
  // something else, so it rules this out.
  if (ColorSpace() == cmsSigGrayData && !cmsIsTag(profile_, cmsSigAToB0Tag) && isFromZero(cmsSigGrayTRCTag)) return 0;
  if (IsRgbByFormula(profile_) && std::all_of(std::begin(kCurves), std::end(kCurves), isFromZero)) return 0;
  double inks[4];
  bool const isPrint = ColorSpace() == cmsSigCmykData && cmsGetDeviceClass(profile_) == cmsSigOutputClass;
  // What remains is printing with four inks, whose black is never quite dark. All else has no
  // answer here.
  if (!isPrint || !FindBlackInks(profile_, bytes_.view, inks)) return {};
  std::unique_ptr<void, Deleter> const lab(cmsCreateLab4ProfileTHR(Context(), nullptr));
  // Finds what the inks for black look like on paper by converting them to Lab, relative to the
  // white of the paper.
  cmsHTRANSFORM const toLab = cmsCreateTransform(profile_, TYPE_CMYK_DBL, lab.get(), TYPE_Lab_DBL,
                                                 INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE);
  if (!toLab) return {};
  // The library counts inks from 0 to 100 in this format.
  for (double& ink : inks) ink *= 100;
  cmsCIELab black;
  cmsDoTransform(toLab, inks, &black, 1);
  cmsDeleteTransform(toLab);
  constexpr double kLightest = 50;
  // Only the lightness counts, and at most 50, for which Y is (66 / 116) ^ 3 = 0.184. So 1 - black
  // in WithOwnStage stays far from zero.
  black = {std::clamp(black.L, 0.0, kLightest), 0, 0};
  cmsCIEXYZ light;
  // Without a white point the library takes D50, whose Y is 1, so Y is already the part of the
  // white's light.
  cmsLab2XYZ(nullptr, &light, &black);
  return light.Y;
}

uint32_t IccProfile::ColorSpace() const { return cmsGetColorSpace(profile_); }
int IccProfile::Components() const { return static_cast<int>(cmsChannelsOf(cmsGetColorSpace(profile_))); }

std::string IccProfile::Description() const {
  std::wstring const wide = Watched([this] {
    // The first call only asks for the size, in bytes.
    uint32_t const size = cmsGetProfileInfo(profile_, cmsInfoDescription, "en", "US", nullptr, 0);
    // The one character more stays zero, so the loop below ends even if there is no description
    // and the size is 0.
    std::wstring text(size / sizeof(wchar_t) + 1, 0);
    cmsGetProfileInfo(profile_, cmsInfoDescription, "en", "US", text.data(), size);
    return text;
  });
  std::u16string text;
  for (size_t i = 0; wide[i]; i++) text += static_cast<char16_t>(wide[i]);  // the library has UTF-16 in there
  return Utf16ToUtf8(text);
}

// Returns the profile already open for the same bytes, if somebody still holds it. The list has
// weak pointers and keeps none alive.
Profile OpenProfile(KeptBytes bytes) {
  static std::mutex mutex;
  static std::vector<std::weak_ptr<IccProfile const>> known;
  // Held while a new profile is read as well, so that two threads with the same bytes cannot end
  // up with two profiles.
  std::lock_guard<std::mutex> const lock(mutex);
  known.erase(std::remove_if(known.begin(), known.end(), [](auto const& profile) { return profile.expired(); }),
              known.end());
  for (auto const& weak : known) {
    Profile profile = weak.lock();
    // `weak` may have expired since the list was tidied, hence the test for null.
    if (profile && profile->Bytes() == bytes.view) return profile;
  }
  Profile profile(new IccProfile(std::move(bytes)));
  known.push_back(profile);
  return profile;
}

// ---- Profiles from numbers ------------------------------------------------------------------------------------------

namespace {

Curve GammaCurve(double gamma) {
  MemoryWatch const memory;
  // Both limits are excluded, and a NaN fails the comparison too. All of these leave the curve
  // null and end as a bad argument.
  Curve curve(gamma > 0 && gamma < 100 ? cmsBuildGamma(Context(), gamma) : nullptr);
  memory.Check();
  if (!curve) Fail(EngineError::BadArgument);
  return curve;
}

// `memory` has been watched since it was begun.
Profile Finish(std::unique_ptr<void, Deleter> profile, MemoryWatch const& memory) {
  uint32_t size = 0;
  // Without a place to write to, the library only reports the size.
  bool const hasSize = profile && cmsSaveProfileToMem(profile.get(), nullptr, &size);
  std::string bytes(size, 0);
  bool const isSaved = hasSize && cmsSaveProfileToMem(profile.get(), bytes.data(), &size);
  memory.Check();
  if (!isSaved) Fail(EngineError::BadArgument);
  std::fill_n(bytes.begin() + 24, 12, '\0');  // the time, which would make all of them differ
  // The same numbers now give the same bytes, so this can return a profile made earlier that is
  // still in use.
  return OpenProfile(KeptBytes::Of(std::move(bytes)));
}

// The curves of a stage with fewer steps.
cmsStage* WithCoarserCurves(cmsStage const* stage) {
  constexpr uint32_t kSteps = 65;
  auto const* const data = static_cast<_cmsStageToneCurvesData const*>(cmsStageData(stage));
  std::vector<Curve> curves;
  std::vector<cmsToneCurve*> pointers;
  for (uint32_t i = 0; i < data->nCurves; i++) {
    uint16_t steps[kSteps];
    for (uint32_t k = 0; k < kSteps; k++) {
      // Spreads the steps over all 16 bits: step 0 is at 0, step 32 at 32767 and step 64 at 65535.
      steps[k] = cmsEvalToneCurve16(data->TheCurves[i], static_cast<uint16_t>(k * 0xFFFF / (kSteps - 1)));
    }
    curves.emplace_back(cmsBuildTabulatedToneCurve16(Context(), kSteps, steps));
    pointers.push_back(curves.back().get());
  }
  // The library copies the curves, so those in `curves` can go when this returns.
  return cmsStageAllocToneCurves(Context(), data->nCurves, pointers.data());
}

// The same stages with fewer nodes in the table, between which readers interpolate. Null for what has no table.
Pipeline WithCoarserTable(cmsPipeline const* fine) {
  // For three components this makes 11 ^ 3 = 1331 nodes, where 33 for each would make 35937.
  constexpr uint32_t kNodes = 11;
  Pipeline result(cmsPipelineAlloc(Context(), cmsPipelineInputChannels(fine), cmsPipelineOutputChannels(fine)));
  bool hasTable = false;
  for (cmsStage const* stage = cmsPipelineGetPtrToFirstStage(fine); stage && result; stage = cmsStageNext(stage)) {
    bool const hasCurves = cmsStageType(stage) == cmsSigCurveSetElemType;
    cmsStage* copy = hasCurves ? WithCoarserCurves(stage) : cmsStageDup(const_cast<cmsStage*>(stage));
    if (cmsStageType(stage) == cmsSigCLutElemType) {
      // A stage cannot be evaluated alone, so the copy of the fine table goes into a pipeline of
      // its own. That pipeline owns it from then on and must live until the sampling is done.
      Pipeline const old(cmsPipelineAlloc(Context(), cmsStageInputChannels(stage), cmsStageOutputChannels(stage)));
      cmsStage* const coarse = cmsStageAllocCLut16bit(Context(), kNodes, cmsStageInputChannels(stage),
                                                      cmsStageOutputChannels(stage), nullptr);
      if (!old || !copy || !coarse || !cmsPipelineInsertStage(old.get(), cmsAT_END, copy)) return nullptr;
      auto const evaluate = [](uint16_t const* in, uint16_t* out, void* pipeline) {
        cmsPipelineEval16(in, out, static_cast<cmsPipeline const*>(pipeline));
        return 1;
      };
      // Calls `evaluate` for each node of the coarse table and stores what the fine one gives
      // there.
      hasTable = cmsStageSampleCLut16bit(coarse, evaluate, old.get(), 0);
      // The coarse table takes the place of the copy, which goes with `old` at the end of this
      // block.
      copy = coarse;
    }
    if (!copy || !cmsPipelineInsertStage(result.get(), cmsAT_END, copy)) return nullptr;
  }
  return hasTable ? std::move(result) : nullptr;
}

// Old programs know no tables of the new kinds. This one leads straight to Lab, as they count it. Null for a profile
// that nothing can be converted from.
Pipeline OldTable(cmsHPROFILE profile) {
  cmsColorSpaceSignature const space = cmsGetColorSpace(profile);
  uint32_t const channels = cmsChannelsOf(space);
  // The nodes for each component fall as components grow, because the table has their power: 33 ^
  // 3 = 35937 colors for RGB, 17 ^ 4 = 83521 for CMYK. Other kinds of color get no table.
  uint32_t const nodes = space == cmsSigGrayData ? 255 : space == cmsSigRgbData ? 33 : space == cmsSigCmykData ? 17 : 0;
  if (!nodes) return nullptr;
  std::unique_ptr<void, Deleter> const lab(cmsCreateLab2ProfileTHR(Context(), nullptr));
  auto const release = [](void* transform) { cmsDeleteTransform(transform); };
  // Words in, words out, as the table stores them. Without optimization each node comes from the
  // profile itself and not from another table in between.
  std::unique_ptr<void, decltype(release)> const toLab(
      cmsCreateTransformTHR(Context(), profile, CHANNELS_SH(channels) | BYTES_SH(2), lab.get(), TYPE_LabV2_16,
                            INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE),
      release);
  Pipeline result(cmsPipelineAlloc(Context(), channels, 3));
  if (!lab || !toLab || !result) return nullptr;
  cmsStage* const table = cmsStageAllocCLut16bit(Context(), nodes, channels, 3, nullptr);
  // The pipeline owns the table from here on; the pointer is still good for filling it.
  if (!table || !cmsPipelineInsertStage(result.get(), cmsAT_END, table)) return nullptr;
  auto const convert = [](uint16_t const* in, uint16_t* out, void* transform) {
    cmsDoTransform(transform, in, out, 1);
    return 1;
  };
  return cmsStageSampleCLut16bit(table, convert, toLab.get(), 0) ? std::move(result) : nullptr;
}

}  // namespace

Profile GrayProfile(double gamma) {
  // Begun before the curve is made, so that Finish sees every failure since.
  MemoryWatch const memory;
  return Finish(
      std::unique_ptr<void, Deleter>(cmsCreateGrayProfileTHR(Context(), cmsD50_xyY(), GammaCurve(gamma).get())),
      memory);
}

// `white` and the colorants are XYZ, and `matrix` has three numbers for red, then green, then
// blue. A profile counts relative to D50, so the colorants are adapted from `white` to it, and D50
// is written as the white point.
Profile RgbProfile(std::array<double, 3> const& white, std::array<double, 3> const& gamma,
                   std::array<double, 9> const& matrix) {
  MemoryWatch const memory;
  std::unique_ptr<void, Deleter> profile(cmsCreateProfilePlaceholder(Context()));
  if (!profile) throw std::bad_alloc();
  cmsSetProfileVersion(profile.get(), 4.3);
  cmsSetDeviceClass(profile.get(), cmsSigDisplayClass);
  cmsSetColorSpace(profile.get(), cmsSigRgbData);
  cmsSetPCS(profile.get(), cmsSigXYZData);
  cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, cmsD50_XYZ());
  cmsCIEXYZ const from{white[0], white[1], white[2]};
  for (int i = 0; i < 3; i++) {
    cmsCIEXYZ const colorant{matrix[3 * i], matrix[3 * i + 1], matrix[3 * i + 2]};
    cmsCIEXYZ adapted;
    // False for a white that cannot be adapted from.
    if (!cmsAdaptToIlluminant(&adapted, &from, cmsD50_XYZ(), &colorant)) Fail(EngineError::BadArgument);
    cmsWriteTag(profile.get(), kColorants[i], &adapted);
    // Compared with red alone: equal curves for green and blue that differ from red are written
    // twice.
    if (i && gamma[i] == gamma[0]) {
      cmsLinkTag(profile.get(), kCurves[i], kCurves[0]);  // curves take the library long
    } else {
      cmsWriteTag(profile.get(), kCurves[i], GammaCurve(gamma[i]).get());
    }
  }
  return Finish(std::move(profile), memory);
}

Profile LabProfile() {
  MemoryWatch const memory;
  return Finish(std::unique_ptr<void, Deleter>(cmsCreateLab4ProfileTHR(Context(), nullptr)), memory);
}

// A version 2 profile with the same colors, or null if one cannot be made, which callers must
// expect. Profiles with a formula keep their colorants and curves; all others get a table made by
// OldTable.
Profile OlderProfile(Profile const& profile) {
  MemoryWatch const memory;
  std::string const bytes(profile->Bytes());
  std::unique_ptr<void, Deleter> const old(
      cmsOpenProfileFromMemTHR(Context(), bytes.data(), static_cast<uint32_t>(bytes.size())));
  std::unique_ptr<void, Deleter> made(cmsCreateProfilePlaceholder(Context()));
  memory.Check();
  if (!old) return nullptr;
  bool const hasTable = !cmsIsMatrixShaper(old.get());
  // Comes before the tags, which the library stores in the forms of this version.
  cmsSetProfileVersion(made.get(), 2.1);
  cmsSetDeviceClass(made.get(), cmsGetDeviceClass(old.get()));
  cmsSetColorSpace(made.get(), cmsGetColorSpace(old.get()));
  // OldTable always leads to Lab, whatever the old profile connected through.
  cmsSetPCS(made.get(), hasTable ? cmsSigLabData : cmsGetPCS(old.get()));
  Pipeline const table = hasTable ? OldTable(old.get()) : nullptr;
  bool const isMade = !hasTable || (table && cmsWriteTag(made.get(), cmsSigAToB0Tag, table.get()));
  memory.Check();
  if (!isMade) return nullptr;
  for (cmsTagSignature const tag :
       {cmsSigProfileDescriptionTag, cmsSigCopyrightTag, cmsSigMediaWhitePointTag, cmsSigGrayTRCTag, kColorants[0],
        kColorants[1], kColorants[2], kCurves[0], kCurves[1], kCurves[2]}) {
    // The list covers gray and RGB alike, so most profiles lack some of these tags, and these are
    // passed over.
    void const* const value = cmsIsTag(old.get(), tag) ? cmsReadTag(old.get(), tag) : nullptr;
    if (!value || cmsWriteTag(made.get(), tag, value)) continue;
    // Browsers leave texts empty, which the library does not write.
    bool const isText = tag == cmsSigProfileDescriptionTag || tag == cmsSigCopyrightTag;
    // Only texts can be replaced. Any other tag that cannot be written leaves `text` null and ends
    // in a null result, since colors would be missing.
    std::unique_ptr<cmsMLU, Deleter> const text(isText ? cmsMLUalloc(Context(), 1) : nullptr);
    bool const isReplaced =
        text && cmsMLUsetASCII(text.get(), "en", "US", "None") && cmsWriteTag(made.get(), tag, text.get());
    memory.Check();
    if (!isReplaced) return nullptr;
  }
  return Finish(std::move(made), memory);
}

// A smaller profile for showing colors: the tables that lead to its inks become coarser, and the
// rest is kept. Whatever cannot be made leads back to the profile that was given.
Profile ProfileForViewing(Profile const& profile) {
  MemoryWatch const memory;
  std::string const bytes(profile->Bytes());
  std::unique_ptr<void, Deleter> const old(
      cmsOpenProfileFromMemTHR(Context(), bytes.data(), static_cast<uint32_t>(bytes.size())));
  std::unique_ptr<void, Deleter> made(cmsCreateProfilePlaceholder(Context()));
  memory.Check();
  if (!old || !cmsIsTag(old.get(), cmsSigBToA0Tag)) return profile;
  cmsSetProfileVersion(made.get(), cmsGetProfileVersion(old.get()));
  cmsSetDeviceClass(made.get(), cmsGetDeviceClass(old.get()));
  cmsSetColorSpace(made.get(), cmsGetColorSpace(old.get()));
  cmsSetPCS(made.get(), cmsGetPCS(old.get()));
  cmsSetHeaderRenderingIntent(made.get(), cmsGetHeaderRenderingIntent(old.get()));
  for (int i = 0; i < cmsGetTagCount(old.get()); i++) {
    cmsTagSignature const tag = cmsGetTagSignature(old.get(), static_cast<uint32_t>(i));
    bool isWritten = false;
    // Tags that share their data go on sharing it, if the other one has been written already.
    // Otherwise the tag is treated as if it stood alone.
    if (cmsTagSignature const same = cmsTagLinkedTo(old.get(), tag); same && cmsIsTag(made.get(), same)) {
      isWritten = cmsLinkTag(made.get(), tag, same);
    } else if (tag == cmsSigBToA0Tag || tag == cmsSigBToA1Tag || tag == cmsSigBToA2Tag || tag == cmsSigGamutTag) {
      auto const* const fine = static_cast<cmsPipeline const*>(cmsReadTag(old.get(), tag));
      Pipeline const coarse = fine ? WithCoarserTable(fine) : nullptr;
      // Null for a pipeline without a table, which gives up the whole attempt.
      isWritten = coarse && cmsWriteTag(made.get(), tag, coarse.get());
    } else {
      std::string_view const data = TagIn(bytes, tag);
      // Copied byte for byte, so tags that the library cannot interpret stay as they were.
      isWritten = cmsWriteRawTag(made.get(), tag, data.data(), static_cast<uint32_t>(data.size()));
    }
    memory.Check();
    if (!isWritten) return profile;
  }
  return Finish(std::move(made), memory);
}

// Compares only the tables that lead from the profile's colors, so texts or tables in the other
// direction may differ.
bool MeanSameColors(Profile const& a, Profile const& b) {
  if (a == b) return true;
  // Profiles without the first table never count as the same here, unless they are one object: two
  // missing tables would compare as equal and prove nothing.
  if (!a || !b || a->ColorSpace() != b->ColorSpace() || TagIn(a->Bytes(), cmsSigAToB0Tag).empty()) return false;
  constexpr uint32_t kTables[] = {cmsSigAToB0Tag, cmsSigAToB1Tag, cmsSigAToB2Tag};
  return std::all_of(std::begin(kTables), std::end(kTables),
                     [&](uint32_t table) { return TagIn(a->Bytes(), table) == TagIn(b->Bytes(), table); });
}

// ---- Conversions ----------------------------------------------------------------------------------------------------

std::shared_ptr<IccTransform const> IccTransform::Between(Profile const& source, Profile const& destination,
                                                          RenderIntent intent, bool blackPointCompensation) {
  constexpr size_t kKept = 16;
  static std::mutex mutex;
  static std::vector<std::shared_ptr<IccTransform const>> kept;  // the last one was used last
  if (intent == RenderIntent::UseProfileIntent) {
    // Settled before the search, so that the profile's own intent and the same intent named
    // outright share one entry. The two lowest bits hold the four intents.
    intent = static_cast<RenderIntent>(cmsGetHeaderRenderingIntent(source->profile_) & 3);
  }
  auto const find = [&] {
    return std::find_if(kept.begin(), kept.end(), [&](auto const& known) {
      return known->source_ == source && known->destination_ == destination && known->intent_ == intent &&
             known->blackPointCompensation_ == blackPointCompensation;
    });
  };
  {
    // This lock ends with the block. Making a transform takes long, and other threads can go on
    // meanwhile.
    std::lock_guard<std::mutex> const lock(mutex);
    if (auto const known = find(); known != kept.end()) {
      // Moves the one found to the end and the later ones forward by one, so the front is always
      // what has gone unused the longest.
      std::rotate(known, known + 1, kept.end());
      return kept.back();
    }
  }
  std::shared_ptr<IccTransform const> const made(new IccTransform(source, destination, intent, blackPointCompensation));
  // Locals go in reverse order, so this has to be declared before the lock to be destroyed after
  // it is released.
  std::shared_ptr<IccTransform const> oldest;  // goes when others no longer wait
  std::lock_guard<std::mutex> const lock(mutex);
  // The search is repeated because the list was unlocked in between. The one just made is then
  // dropped, so that all callers share one.
  if (auto const known = find(); known != kept.end()) return *known;  // another thread was faster
  if (kept.size() == kKept) {
    oldest = std::move(kept.front());
    kept.erase(kept.begin());
  }
  kept.push_back(made);
  return made;
}

namespace {

struct Range {
  double lowest, size;
};
// Lightness goes from 0 to 100, the other two components of Lab from -128 to 127. The word 32896
// thus means -128 + 255 * 32896 / 65535 = 0. All other colors go from 0 to 1.
Range RangeOf(IccProfile const& profile, int component) {  // that words stand for
  if (profile.ColorSpace() != cmsSigLabData) return {0, 1};
  return component ? Range{-128, 255} : Range{0, 100};
}

}  // namespace

IccTransform::IccTransform(Profile source, Profile destination, RenderIntent intent, bool blackPointCompensation)
    : source_(std::move(source)),
      destination_(std::move(destination)),
      intent_(intent),
      blackPointCompensation_(blackPointCompensation),
      isIdentity_(Watched([this] {
        // White is compared only for the absolute intent, the one in which it shows.
        return AreAlike(source_->profile_, destination_->profile_, intent_ == RenderIntent::AbsoluteColorimetric);
      })) {
  // Nothing is needed from the library for copying, so no transform is ever made.
  if (isIdentity_) return;
  // Made at once although others wait for their first use: a pair that cannot be converted throws
  // here and never reaches the kept list.
  Get(Doubles);
  int const inputs = source_->Components(), outputs = destination_->Components();
  // Between two formulas the library is left to work by itself; the grid is for pairs where a
  // table is involved.
  bool const isSimple = cmsIsMatrixShaper(source_->profile_) && cmsIsMatrixShaper(destination_->profile_);
  // These limits also make the arrays of four below large enough.
  if (!isSimple && (inputs == 3 || inputs == 4) && outputs <= 4) {
    grid_ = std::make_unique<ColorGrid>(inputs, outputs, [this](uint16_t const* color, uint16_t* result) {
      double from[4], to[4];
      for (int i = 0; i < source_->Components(); i++) {
        Range const range = RangeOf(*source_, i);
        from[i] = range.lowest + range.size * color[i] / 65535;
      }
      // Goes through the doubles, where inks are parts of 1 and fit RangeOf.
      Convert(from, to, 1);
      for (int i = 0; i < destination_->Components(); i++) {
        Range const range = RangeOf(*destination_, i);
        // Clipped first, as results can lie outside, then rounded: 0.5 gives 32767.5 + 0.5 =
        // 32768.
        result[i] = static_cast<uint16_t>(std::clamp((to[i] - range.lowest) / range.size, 0.0, 1.0) * 65535 + 0.5);
      }
    });
  }
}

IccTransform::~IccTransform() {
  for (void* const transform : transforms_) {
    if (transform) cmsDeleteTransform(transform);
  }
}

void* IccTransform::Get(Kind kind) const {
  // Most calls end here without a lock. The acquire goes with the release below, so a thread that
  // sees the pointer also sees the finished transform.
  if (void* const made = transforms_[kind].load(std::memory_order_acquire)) return made;
  std::lock_guard<std::mutex> const lock(mutex_);
  // Another thread may have made it while this one waited for the lock.
  if (void* const made = transforms_[kind]) return made;
  // The library takes a size of 0 to mean doubles.
  int const bytes = kind == Doubles ? 0 : kind == Bytes || kind == ExactBytes ? 1 : 2;
  auto const format = [&](Profile const& profile) {
    return cmsFormatterForColorspaceOfProfile(profile->profile_, bytes, kind == Doubles);
  };
  // These two may use tables that the library precomputes; the other kinds go through each stage
  // exactly.
  bool const isForPictures = kind == Bytes || kind == Words;
  RequireMemory();  // the library falls over small things that it does not get
  MemoryWatch const memory;
  // What the library does about black, and with curves, takes it milliseconds.
  std::optional<double> black;
  if (intent_ == RenderIntent::AbsoluteColorimetric) black = 0;
  // Without compensation nothing is to be moved, which is the same as a black of 0. The perceptual
  // and saturation intents leave `black` empty, and so does a source whose black is not known.
  if (intent_ == RenderIntent::RelativeColorimetric) black = blackPointCompensation_ ? source_->LightOfBlack() : 0;
  std::unique_ptr<void, Deleter> own;
  if (black && !isForPictures && destination_->IsSrgb()) own = WithOwnStage(destination_->profile_, *black);
  // Either the own stage has moved black already, or both blacks are zero and there is nothing to
  // move. Only otherwise does the library have to find the blacks itself.
  bool const isBlackDone = own || (black == 0.0 && destination_->IsSrgb());
  uint32_t flags = blackPointCompensation_ && !isBlackDone ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0;
  // The tables that it would make of more components are huge.
  if (!isForPictures || source_->Components() > 4) flags |= cmsFLAGS_NOOPTIMIZE;
  // The transform keeps what it needs from the profiles, so `own` can be closed when this returns.
  void* const made =
      cmsCreateTransform(source_->profile_, format(source_), own ? own.get() : destination_->AsDestination(),
                         format(destination_), static_cast<uint32_t>(intent_), flags);
  memory.Check();  // one that lacks something would end the process
  if (!made) Fail(EngineError::BadArgument);
  // Stored only once all checks have passed. After an exception the place is still empty, and the
  // next call tries again.
  transforms_[kind].store(made, std::memory_order_release);
  return made;
}

void IccTransform::Convert(double const* colors, double* results, size_t count) const {
  // Only RGB profiles can be alike, hence three components.
  if (isIdentity_) return static_cast<void>(std::copy_n(colors, 3 * count, results));
  // The library counts inks in percent.
  auto const isPercent = [](Profile const& profile) {
    uint32_t const space = profile->ColorSpace();
    return space == cmsSigCmykData || space == cmsSigCmyData || profile->Components() > 4;
  };
  int const inputs = source_->Components(), outputs = destination_->Components();
  double const inputScale = isPercent(source_) ? 100 : 1, outputScale = isPercent(destination_) ? 0.01 : 1;
  void* const transform = Get(Doubles);
  double color[cmsMAXCHANNELS];
  for (; count; count--, colors += inputs, results += outputs) {
    // Scaled in a copy, as the caller's colors are const. An ink of 0.25 goes in as 25, and one
    // that comes out as 40 is returned as 0.4.
    for (int i = 0; i < inputs; i++) color[i] = colors[i] * inputScale;
    cmsDoTransform(transform, color, results, 1);
    for (int i = 0; i < outputs; i++) results[i] *= outputScale;
  }
}

// Tries the cheapest way first: copying, then the grid, then the library. With a grid `kind` does
// not matter, and no transform for bytes or words is made.
template <class Sample>
void IccTransform::ConvertSamples(Kind kind, Sample const* colors, Sample* results, size_t count) const {
  if (isIdentity_) return static_cast<void>(std::copy_n(colors, 3 * count, results));
  if (grid_) return grid_->Convert(colors, results, count);
  void* const transform = Get(kind);
  for (; count;) {
    // The library counts in 32 bits, so more colors than 2^30 go in several parts.
    uint32_t const now = static_cast<uint32_t>(std::min<size_t>(count, 1 << 30));
    cmsDoTransform(transform, colors, results, now);
    colors += size_t{now} * source_->Components(), results += size_t{now} * destination_->Components(), count -= now;
  }
}

void IccTransform::Convert(uint8_t const* colors, uint8_t* results, size_t count) const {
  ConvertSamples(Bytes, colors, results, count);
}
void IccTransform::Convert(uint16_t const* colors, uint16_t* results, size_t count) const {
  ConvertSamples(Words, colors, results, count);
}
// Passes by the grid and the library's precomputed tables, so each color is computed in full. It
// suits few colors, and `count` has to fit in 32 bits.
void IccTransform::ConvertExactly(uint8_t const* colors, uint8_t* results, size_t count) const {
  if (isIdentity_) return static_cast<void>(std::copy_n(colors, 3 * count, results));
  cmsDoTransform(Get(ExactBytes), colors, results, static_cast<uint32_t>(count));
}
