/*
 * Wraps Little CMS: profiles opened from bytes or built from numbers, and the transforms between
 * them. The profiles built here pass through OpenProfile, which gives one object for equal bytes
 * while somebody holds it, so that IccTransform::Between can find a kept transform by comparing
 * pointers. A transform creates the library's handles by kind, when Get is first asked for one.
 * Doubles go straight to the library, bytes and words through a ColorGrid where the constructor
 * made one. The lists of profiles and transforms are shared by all threads, each under its own
 * mutex.
 */
#include "engine/colour/icc.h"

#include <lcms2.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/text.h"

// ---- Profiles -------------------------------------------------------------------------------------------------------

IccProfile::IccProfile(std::string bytes)
    : bytes_(std::move(bytes)), profile_(cmsOpenProfileFromMem(bytes_.data(), static_cast<uint32_t>(bytes_.size()))) {
  // There is nothing to close when this fails, which matters because the destructor does not run
  // when a constructor throws.
  if (!profile_) Fail(EngineError::BadArgument);
}

IccProfile::~IccProfile() { cmsCloseProfile(profile_); }

uint32_t IccProfile::ColorSpace() const { return cmsGetColorSpace(profile_); }
int IccProfile::Components() const { return static_cast<int>(cmsChannelsOf(cmsGetColorSpace(profile_))); }

// Asks twice, first for the size in bytes, then for the text. The one character more than that
// stays zero, so the loop finds an end even when the profile has no description.
std::string IccProfile::Description() const {
  uint32_t const size = cmsGetProfileInfo(profile_, cmsInfoDescription, "en", "US", nullptr, 0);
  std::wstring wide(size / sizeof(wchar_t) + 1, 0);
  cmsGetProfileInfo(profile_, cmsInfoDescription, "en", "US", wide.data(), size);
  std::u16string text;
  for (size_t i = 0; wide[i]; i++) text += static_cast<char16_t>(wide[i]);  // the library has UTF-16 in there
  return Utf16ToUtf8(text);
}

Profile OpenProfile(std::string bytes) {
  static std::mutex mutex;
  static auto& known = *new std::vector<std::weak_ptr<IccProfile const>>;  // threads may outlive statics
  std::lock_guard<std::mutex> const lock(mutex);
  known.erase(std::remove_if(known.begin(), known.end(), [](auto const& profile) { return profile.expired(); }),
              known.end());
  for (auto const& weak : known) {
    Profile profile = weak.lock();
    // The last holder may have let go since the erasing above, so lock() can still give null.
    if (profile && profile->Bytes() == bytes) return profile;
  }
  Profile profile(new IccProfile(std::move(bytes)));
  known.push_back(profile);
  return profile;
}

// ---- Profiles from numbers ------------------------------------------------------------------------------------------

namespace {

struct Deleter {
  void operator()(void* profile) const { cmsCloseProfile(profile); }
  void operator()(cmsToneCurve* curve) const { cmsFreeToneCurve(curve); }
};
using Curve = std::unique_ptr<cmsToneCurve, Deleter>;

Curve GammaCurve(double gamma) {
  // NaN fails both comparisons and is refused with the rest.
  Curve curve(gamma > 0 && gamma < 100 ? cmsBuildGamma(nullptr, gamma) : nullptr);
  if (!curve) Fail(EngineError::BadArgument);
  return curve;
}

// Writes the profile out and opens it again, so that equal numbers lead to one shared object. The
// first save has no buffer and only gives the size.
Profile Finish(std::unique_ptr<void, Deleter> profile) {
  uint32_t size = 0;
  if (!profile || !cmsSaveProfileToMem(profile.get(), nullptr, &size)) Fail(EngineError::BadArgument);
  std::string bytes(size, 0);
  if (!cmsSaveProfileToMem(profile.get(), bytes.data(), &size)) Fail(EngineError::BadArgument);
  std::fill_n(bytes.begin() + 24, 12, '\0');  // the time, which would make all of them differ
  return OpenProfile(std::move(bytes));
}

}  // namespace

Profile GrayProfile(double gamma) {
  return Finish(std::unique_ptr<void, Deleter>(cmsCreateGrayProfile(cmsD50_xyY(), GammaCurve(gamma).get())));
}

Profile RgbProfile(std::array<double, 3> const& white, std::array<double, 3> const& gamma,
                   std::array<double, 9> const& matrix) {
  std::unique_ptr<void, Deleter> profile(cmsCreateProfilePlaceholder(nullptr));
  if (!profile) Fail(EngineError::BadArgument);
  cmsSetProfileVersion(profile.get(), 4.3);
  cmsSetDeviceClass(profile.get(), cmsSigDisplayClass);
  cmsSetColorSpace(profile.get(), cmsSigRgbData);
  cmsSetPCS(profile.get(), cmsSigXYZData);
  cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, cmsD50_XYZ());
  constexpr cmsTagSignature kColorants[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag};
  constexpr cmsTagSignature kCurves[] = {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};
  cmsCIEXYZ const from{white[0], white[1], white[2]};
  for (int i = 0; i < 3; i++) {
    // Three numbers to a colorant, X, Y and Z: 0 to 2 are red, 3 to 5 green, 6 to 8 blue. They are
    // given under `white` and have to be adapted to D50, the white through which ICC profiles
    // connect.
    cmsCIEXYZ const colorant{matrix[3 * i], matrix[3 * i + 1], matrix[3 * i + 2]};
    cmsCIEXYZ adapted;
    if (!cmsAdaptToIlluminant(&adapted, &from, cmsD50_XYZ(), &colorant)) Fail(EngineError::BadArgument);
    cmsWriteTag(profile.get(), kColorants[i], &adapted);
    cmsWriteTag(profile.get(), kCurves[i], GammaCurve(gamma[i]).get());
  }
  return Finish(std::move(profile));
}

Profile LabProfile() { return Finish(std::unique_ptr<void, Deleter>(cmsCreateLab4Profile(nullptr))); }

// ---- Conversions ----------------------------------------------------------------------------------------------------

std::shared_ptr<IccTransform const> IccTransform::Between(Profile const& source, Profile const& destination,
                                                          RenderIntent intent, bool blackPointCompensation) {
  constexpr size_t kKept = 16;
  static std::mutex mutex;
  static auto& kept = *new std::vector<std::shared_ptr<IccTransform const>>;  // the last one was used last
  // Resolved before the search, so that this and the same intent asked for by name share one
  // entry. The mask leaves the four ICC intents, 0 to 3.
  if (intent == RenderIntent::UseProfileIntent) {
    intent = static_cast<RenderIntent>(cmsGetHeaderRenderingIntent(source->profile_) & 3);
  }
  auto const find = [&] {
    return std::find_if(kept.begin(), kept.end(), [&](auto const& known) {
      return known->source_ == source && known->destination_ == destination && known->intent_ == intent &&
             known->blackPointCompensation_ == blackPointCompensation;
    });
  };
  {
    std::lock_guard<std::mutex> const lock(mutex);
    if (auto const known = find(); known != kept.end()) {
      // Moves the one found to the end and keeps the order of the others, so the front is the one
      // unused for longest.
      std::rotate(known, known + 1, kept.end());
      return kept.back();
    }
  }
  // Made without the lock, so that other threads can go on finding theirs meanwhile. Two may then
  // make the same one, hence the second search below.
  std::shared_ptr<IccTransform const> const made(new IccTransform(source, destination, intent, blackPointCompensation));
  // Has to be declared before the lock, as locals are destroyed in reverse order. Callers that
  // still hold the transform keep it alive.
  std::shared_ptr<IccTransform const> oldest;  // goes when others no longer wait
  std::lock_guard<std::mutex> const lock(mutex);
  if (auto const known = find(); known != kept.end()) return *known;  // another thread was faster
  if (kept.size() == kKept) {
    oldest = std::move(kept.front());
    kept.erase(kept.begin());
  }
  kept.push_back(made);
  return made;
}

IccTransform::IccTransform(Profile source, Profile destination, RenderIntent intent, bool blackPointCompensation)
    : source_(std::move(source)),
      destination_(std::move(destination)),
      intent_(intent),
      blackPointCompensation_(blackPointCompensation) {
  // Made at once, so that profiles that do not fit together fail here and not in a later Convert.
  Get(Doubles);
  int const inputs = source_->Components(), outputs = destination_->Components();
  bool const isSimple = cmsIsMatrixShaper(source_->profile_) && cmsIsMatrixShaper(destination_->profile_);
  if (!isSimple && (inputs == 3 || inputs == 4) && outputs <= 4) {
    // The function captures `this`, so the transform has to stay where it was made.
    grid_ = std::make_unique<ColorGrid>(inputs, outputs, [this](uint16_t const* color, uint16_t* result) {
      cmsDoTransform(Get(ExactWords), color, result, 1);
    });
  }
}

IccTransform::~IccTransform() {
  for (void* const transform : transforms_) {
    if (transform) cmsDeleteTransform(transform);
  }
}

// Each kind is made once. The acquire load pairs with the release store below, so a thread that
// sees the pointer sees a finished transform without taking the lock; the second look, under the
// lock, catches one that another thread made meanwhile. A failure stores nothing, so the next call
// tries again.
void* IccTransform::Get(Kind kind) const {
  if (void* const made = transforms_[kind].load(std::memory_order_acquire)) return made;
  std::lock_guard<std::mutex> const lock(mutex_);
  if (void* const made = transforms_[kind]) return made;
  // The library writes the 8 bytes of a double as 0, since its field for the size has only three
  // bits.
  int const bytes = kind == Doubles ? 0 : kind == Bytes || kind == ExactBytes ? 1 : 2;
  auto const format = [&](Profile const& profile) {
    return cmsFormatterForColorspaceOfProfile(profile->profile_, bytes, kind == Doubles);
  };
  uint32_t flags = blackPointCompensation_ ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0;
  // The tables that it would make of more components are huge.
  if ((kind != Bytes && kind != Words) || source_->Components() > 4) flags |= cmsFLAGS_NOOPTIMIZE;
  void* const made = cmsCreateTransform(source_->profile_, format(source_), destination_->profile_,
                                        format(destination_), static_cast<uint32_t>(intent_), flags);
  if (!made) Fail(EngineError::BadArgument);
  transforms_[kind].store(made, std::memory_order_release);
  return made;
}

void IccTransform::Convert(double const* colors, double* results, size_t count) const {
  // The library counts inks in percent.
  auto const isPercent = [](Profile const& profile) {
    uint32_t const space = profile->ColorSpace();
    return space == cmsSigCmykData || space == cmsSigCmyData || profile->Components() > 4;
  };
  int const inputs = source_->Components(), outputs = destination_->Components();
  // An ink of 0.25 goes in as 25, and one that comes out as 25 is given back as 0.25. Other
  // colours, Lab among them, pass as they are.
  double const inputScale = isPercent(source_) ? 100 : 1, outputScale = isPercent(destination_) ? 0.01 : 1;
  void* const transform = Get(Doubles);
  double color[cmsMAXCHANNELS];
  for (; count; count--, colors += inputs, results += outputs) {
    for (int i = 0; i < inputs; i++) color[i] = colors[i] * inputScale;
    cmsDoTransform(transform, color, results, 1);
    for (int i = 0; i < outputs; i++) results[i] *= outputScale;
  }
}

template <class Sample>
void IccTransform::ConvertSamples(Kind kind, Sample const* colors, Sample* results, size_t count) const {
  if (grid_) return grid_->Convert(colors, results, count);
  void* const transform = Get(kind);
  for (; count;) {
    // The library counts in 32 bits: 2^31 + 5 colours go in three calls, of 2^30, 2^30 and 5. The
    // size_t below keeps 2^30 * 4 from wrapping to 0.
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
// Passes the grid by, and the library's own tables too, as ExactBytes is made with
// cmsFLAGS_NOOPTIMIZE.
void IccTransform::ConvertExactly(uint8_t const* colors, uint8_t* results, size_t count) const {
  cmsDoTransform(Get(ExactBytes), colors, results, static_cast<uint32_t>(count));
}
