#include "engine/colour/icc.h"

#include <lcms2.h>

#include <utility>

#include "engine/base/error.h"
#include "engine/base/text.h"

// ---- Profiles -------------------------------------------------------------------------------------------------------

IccProfile::IccProfile(std::string bytes)
    : bytes_(std::move(bytes)), profile_(cmsOpenProfileFromMem(bytes_.data(), static_cast<uint32_t>(bytes_.size()))) {
  if (!profile_) Fail(EngineError::BadArgument);
}

IccProfile::~IccProfile() { cmsCloseProfile(profile_); }

uint32_t IccProfile::ColorSpace() const { return cmsGetColorSpace(profile_); }

std::string IccProfile::Description() const {
  uint32_t const size = cmsGetProfileInfo(profile_, cmsInfoDescription, "en", "US", nullptr, 0);
  std::wstring wide(size / sizeof(wchar_t) + 1, 0);
  cmsGetProfileInfo(profile_, cmsInfoDescription, "en", "US", wide.data(), size);
  std::u16string text;
  for (size_t i = 0; wide[i]; i++) text += static_cast<char16_t>(wide[i]);  // the library has UTF-16 in there
  return Utf16ToUtf8(text);
}

// ---- Conversions ----------------------------------------------------------------------------------------------------

ColorFormat FormatOf(uint32_t signature) {
  constexpr struct {
    ColorFormat format;
    uint32_t signature;
  } kFamilies[] = {
      {ColorFormat::Gray, cmsSigGrayData},
      {ColorFormat::Rgb, cmsSigRgbData},
      {ColorFormat::Cmyk, cmsSigCmykData},
      {ColorFormat::Lab, cmsSigLabData},
  };
  for (auto const& family : kFamilies) {
    if (signature == family.signature || signature == static_cast<uint32_t>(family.format)) return family.format;
  }
  Fail(EngineError::BadArgument);
}

IccTransform::IccTransform(Profile source, Profile destination, RenderIntent intent)
    : source_(std::move(source)),
      destination_(std::move(destination)),
      intent_(intent == RenderIntent::UseProfileIntent
                  ? static_cast<RenderIntent>(cmsGetHeaderRenderingIntent(source_->profile_) & 3)
                  : intent) {
  SourceFormat();
  DestinationFormat();
  transform_ = Create(cmsFLAGS_NOOPTIMIZE);
  if (!transform_) Fail(EngineError::BadArgument);
}

IccTransform::~IccTransform() { cmsDeleteTransform(transform_); }

ColorFormat IccTransform::SourceFormat() const { return FormatOf(source_->ColorSpace()); }
ColorFormat IccTransform::DestinationFormat() const { return FormatOf(destination_->ColorSpace()); }

void* IccTransform::Create(uint32_t flags) const {
  auto const format = [](Profile const& profile) {
    return cmsFormatterForColorspaceOfProfile(profile->profile_, 1, 0);
  };
  return cmsCreateTransform(source_->profile_, format(source_), destination_->profile_, format(destination_),
                            static_cast<uint32_t>(intent_), flags);
}

void IccTransform::Convert(void const* source, void* destination, size_t count) {
  // Tables make a conversion ten times faster and take as long as this many colours without them.
  constexpr size_t kWorthTables = 50000;
  converted_ += count;
  if (!optimized_ && converted_ > kWorthTables) {
    optimized_ = true;
    if (void* const faster = Create(0)) cmsDeleteTransform(std::exchange(transform_, faster));
  }
  cmsDoTransform(transform_, source, destination, static_cast<uint32_t>(count));
}
