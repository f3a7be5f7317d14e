// Profiles, conversions of values, and the thread's working spaces.
#include "engine/api/brio_color.h"
#include "engine/api/raruziv_drawing.h"
#include "engine/base/switches.h"
#include "engine/base/tables.h"
#include "engine/color/profiles.h"

// Holds its own copy of the text, so it does not depend on the profile's handle; it lives until
// ReleaseDescription.
struct CoreProfileTextBody {
  std::string text;
};

// One handle's share of a conversion that other handles may use too, since IccTransform::Between
// keeps the last ones. Deleting this gives up the share only.
struct CoreTransformBody {
  std::shared_ptr<IccTransform const> transform;
};

namespace {

// Writes what `make` answers to `*result`, or null when it fails.
template <class Handle, class Make>
EngineError Answer(Handle* result, Make make) {
  if (!result) return EngineError::BadArgument;
  *result = {};
  // `make` runs inside StatusOf, so what it throws becomes the returned code, and the assignment
  // happens only after it has succeeded.
  return StatusOf([&] { *result = make(); });
}

Profile Read(void const* bytes, uint32_t size) {
  if (!bytes) Fail(EngineError::BadArgument);
  return OpenProfile(KeptBytes::Of({static_cast<char const*>(bytes), size}));
}

// The space is a template argument because the slot passes nothing but bytes and a size.
template <WorkingSpace space>
void SetWorkingSpace(void const* profile, uint32_t size) {
  SetWorkingProfile(space, Read(profile, size));
}

// The :: is needed, as this overload hides the one that takes a signature.
ColorFormat FormatOf(Profile const& profile) { return ::FormatOf(profile->ColorSpace()); }

CoreTransform NewTransform(Profile const& source, Profile const& destination, RenderIntent intent) {
  // The results are dropped: the calls are there to fail for colors without a ColorFormat, before
  // a handle exists that Convert could never match. The `false` below leaves black point
  // compensation off, whatever the thread's switch says.
  FormatOf(source), FormatOf(destination);  // of a family that has one
  return new CoreTransformBody{IccTransform::Between(source, destination, intent, false)};
}

void Convert(CoreTransform handle, void const* source, void* destination, uint32_t count, ColorFormat sourceFormat,
             ColorFormat destinationFormat) {
  constexpr uint32_t kMostValues = 50000;  // more are a picture
  // With a count of zero both buffers may be null, but the handle may not.
  if (!handle || (count && (!source || !destination))) Fail(EngineError::BadArgument);
  IccTransform const& transform = *handle->transform;
  // The transform reads and writes as many bytes per color as its profiles have components. A
  // caller with RGB buffers and a CMYK source would supply 3 bytes where 4 are read, so formats
  // that differ are refused before any buffer is touched.
  if (::FormatOf(static_cast<uint32_t>(sourceFormat)) != FormatOf(transform.Source()) ||
      ::FormatOf(static_cast<uint32_t>(destinationFormat)) != FormatOf(transform.Destination())) {
    Fail(EngineError::BadArgument);
  }
  uint8_t const* const colors = static_cast<uint8_t const*>(source);
  uint8_t* const results = static_cast<uint8_t*>(destination);
  // The count is of colors, not bytes: 50000 CMYK colors, 200000 bytes, are still converted
  // exactly, and 50001 go the faster way that may be off by a step or two.
  count > kMostValues ? transform.Convert(colors, results, count) : transform.ConvertExactly(colors, results, count);
}

}  // namespace

void FillProfileSlots() {
  using namespace BrioColorHFT;
  Fill(ProfileFromCode, [](CoreProfile* profile, uint32_t code) {
    return Answer(profile, [&] { return HandOut(BuiltInProfile(code)); });
  });
  Fill(ProfileFromBytes, [](CoreProfile* profile, void const* bytes, uint32_t size) {
    return Answer(profile, [&] { return HandOut(Read(bytes, size)); });
  });
  Fill(ReleaseProfile, [](CoreProfile profile) { Release(profile); });
  Fill(GetColorSpace, [](CoreProfile profile, uint32_t* signature) {
    return Answer(signature, [&] { return ProfileOf(profile)->ColorSpace(); });
  });
  Fill(GetSize, [](CoreProfile profile, uint32_t* size) {
    return Answer(size, [&] { return static_cast<uint32_t>(ProfileOf(profile)->Bytes().size()); });
  });
  Fill(GetBytes, [](CoreProfile profile, void* bytes) {
    return StatusOf([&] {
      std::string_view const all = ProfileOf(profile)->Bytes();
      if (!bytes) Fail(EngineError::BadArgument);
      // No capacity is passed, so the buffer must have room for as many bytes as GetSize answers;
      // no closing zero is added.
      all.copy(static_cast<char*>(bytes), all.size());
    });
  });

  Fill(GetDescription, [](CoreProfile profile, CoreProfileText* description) {
    return Answer(description, [&] { return new CoreProfileTextBody{ProfileOf(profile)->Description()}; });
  });
  Fill(GetDescriptionText, [](CoreProfileText description, char* buffer, uint32_t* length, uint32_t capacity) {
    return Answer(length, [&] {
      if (!description || !buffer) Fail(EngineError::BadArgument);
      // Copies at most `capacity` bytes, without a closing zero, and answers how many: a text of 5
      // bytes gives 3 when the capacity is 3.
      return static_cast<uint32_t>(description->text.copy(buffer, capacity));
    });
  });
  Fill(ReleaseDescription, [](CoreProfileText description) { delete description; });

  Fill(CreateTransform, [](CoreTransform* transform, CoreProfile source, CoreProfile destination, RenderIntent intent) {
    return Answer(transform, [&] { return NewTransform(ProfileOf(source), ProfileOf(destination), intent); });
  });
  // Both names are qualified because the using directive makes the slot visible beside the
  // function above, and a bare Convert would be ambiguous.
  Fill(BrioColorHFT::Convert, [](CoreTransform transform, void const* source, void* destination, uint32_t count,
                                 ColorFormat sourceFormat, ColorFormat destinationFormat) {
    return StatusOf([&] { ::Convert(transform, source, destination, count, sourceFormat, destinationFormat); });
  });
  Fill(ReleaseTransform, [](CoreTransform transform) { delete transform; });

  Fill(RARuziv::SetRgbWorkingSpace, &SetWorkingSpace<WorkingSpace::Rgb>);
  Fill(RARuziv::SetCmykWorkingSpace, &SetWorkingSpace<WorkingSpace::Cmyk>);
  Fill(RARuziv::SetGrayWorkingSpace, &SetWorkingSpace<WorkingSpace::Gray>);
  Fill(RARuziv::SetBlackPointCompensation, [](Bool16 on) { Part<Switches>().blackPointCompensation = on; });
  Fill(RARuziv::GetBlackPointCompensation, [] { return Bool16{Part<Switches>().blackPointCompensation}; });
}
