// Profiles, conversions of values, and the thread's working spaces.
#include "engine/api/brio_color.h"
#include "engine/api/raruziv_drawing.h"
#include "engine/base/switches.h"
#include "engine/base/tables.h"
#include "engine/colour/profiles.h"

struct CoreProfileTextBody {
  std::string text;
};

struct CoreTransformBody {
  IccTransform transform;
};

namespace {

// Writes what `make` answers to `*result`, or null when it fails.
template <class Handle, class Make>
EngineError Answer(Handle* result, Make make) {
  // A null `result` is turned away before `make` runs, so nothing is created that the caller could
  // not receive or release.
  if (!result) return EngineError::BadArgument;
  *result = {};
  return StatusOf([&] { *result = make(); });
}

// The bytes are copied into a string of the profile's own, so the caller may free them afterwards.
// Null is refused even when `size` is 0.
Profile Read(void const* bytes, uint32_t size) {
  if (!bytes) Fail(EngineError::BadArgument);
  return std::make_shared<IccProfile>(std::string(static_cast<char const*>(bytes), size));
}

// The space is a template argument because a slot passes on only bytes and size. Each of the three
// slots below gets an instance of its own.
template <WorkingSpace space>
void SetWorkingSpace(void const* profile, uint32_t size) {
  SetWorkingProfile(space, Read(profile, size));
}

void Convert(CoreTransform handle, void const* source, void* destination, uint32_t count, ColorFormat sourceFormat,
             ColorFormat destinationFormat) {
  // Null buffers are accepted as long as `count` is 0.
  if (!handle || (count && (!source || !destination))) Fail(EngineError::BadArgument);
  IccTransform& transform = handle->transform;
  // The formats choose nothing, they are only compared with those that the transform was made for.
  // A different format would mean other sizes of a color, and so other lengths of both buffers.
  if (FormatOf(static_cast<uint32_t>(sourceFormat)) != transform.SourceFormat() ||
      FormatOf(static_cast<uint32_t>(destinationFormat)) != transform.DestinationFormat()) {
    Fail(EngineError::BadArgument);
  }
  transform.Convert(source, destination, count);
}

}  // namespace

// Ownership differs by kind: profiles go out through HandOut and come back through Release, while
// descriptions and transforms are made with `new` and end with `delete`.
void FillColorSlots() {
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
  // Copies the whole profile without asking for a capacity, so the buffer must hold as many bytes
  // as GetSize answers.
  Fill(GetBytes, [](CoreProfile profile, void* bytes) {
    return StatusOf([&] {
      std::string const& all = ProfileOf(profile)->Bytes();
      if (!bytes) Fail(EngineError::BadArgument);
      all.copy(static_cast<char*>(bytes), all.size());
    });
  });

  Fill(GetDescription, [](CoreProfile profile, CoreProfileText* description) {
    return Answer(description, [&] { return new CoreProfileTextBody{ProfileOf(profile)->Description()}; });
  });
  Fill(GetDescriptionText, [](CoreProfileText description, char* buffer, uint32_t* length, uint32_t capacity) {
    return Answer(length, [&] {
      if (!description || !buffer) Fail(EngineError::BadArgument);
      // Cuts the text at `capacity` and writes no zero at the end, so callers need the length. A
      // text of 20 bytes with a capacity of 8 gives 8 bytes and the length 8.
      return static_cast<uint32_t>(description->text.copy(buffer, capacity));
    });
  });
  // Deleting null does nothing, so a null description may be released. The same goes for
  // transforms below.
  Fill(ReleaseDescription, [](CoreProfileText description) { delete description; });

  Fill(CreateTransform, [](CoreTransform* transform, CoreProfile source, CoreProfile destination, RenderIntent intent) {
    return Answer(transform, [&] {
      return new CoreTransformBody{{ProfileOf(source), ProfileOf(destination), intent}};
    });
  });
  Fill(BrioColorHFT::Convert, [](CoreTransform transform, void const* source, void* destination, uint32_t count,
                                 ColorFormat sourceFormat, ColorFormat destinationFormat) {
    // The leading colons are needed: the using directive above makes the slot of the same name
    // visible too, and the bare name would be ambiguous.
    return StatusOf([&] { ::Convert(transform, source, destination, count, sourceFormat, destinationFormat); });
  });
  Fill(ReleaseTransform, [](CoreTransform transform) { delete transform; });

  Fill(RARuziv::SetRgbWorkingSpace, &SetWorkingSpace<WorkingSpace::Rgb>);
  Fill(RARuziv::SetCmykWorkingSpace, &SetWorkingSpace<WorkingSpace::Cmyk>);
  Fill(RARuziv::SetGrayWorkingSpace, &SetWorkingSpace<WorkingSpace::Gray>);
  Fill(RARuziv::SetBlackPointCompensation, [](Bool16 on) { Part<Switches>().blackPointCompensation = on; });
  Fill(RARuziv::GetBlackPointCompensation, [] { return Bool16{Part<Switches>().blackPointCompensation}; });
}
