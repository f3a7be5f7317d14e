#include "engine/color/profile_space.h"

#include <deque>

#include "engine/base/names.h"
#include "engine/base/thread.h"
#include "engine/color/profiles.h"
#include "engine/objects/object.h"

namespace {

// Those made last. They may have gone since, or been changed.
struct KnownSpaces : ThreadPart {
  static constexpr size_t kMost = 16;
  std::deque<QorObj> spaces;
};

char const* EntriesOf(Profile const& profile) {
  switch (FormatOf(profile->ColorSpace())) {
    case ColorFormat::Gray:
      return "<</N 1/Alternate/DeviceGray>>";
    case ColorFormat::Rgb:
      return "<</N 3/Alternate/DeviceRGB>>";
    case ColorFormat::Cmyk:
      return "<</N 4/Alternate/DeviceCMYK>>";
    case ColorFormat::Lab:
      break;
  }
  return "<</N 3/Alternate[/Lab<</WhitePoint[0.9505 1 1.089]/Range[-128 127 -128 127]>>]>>";
}

}  // namespace

Ref<ColorSpace> SpaceOfProfile(QorDoc store, Profile const& profile) {
  std::deque<QorObj>& known = Part<KnownSpaces>().spaces;
  for (QorObj const object : known) {
    if (!IsArray(object) || GetStore(object) != store) continue;
    Ref<ColorSpace> space;
    if (Attempt([&] { space = ColorSpace::From(object); }) && space->OwnProfile() == profile) return space;
  }
  QorObj const entries = NewFromText(EntriesOf(profile));
  QorObj const array = NewArray(store, Indirect::Yes);
  InsertItem(array, 0, NewName({}, Names::ICCBased));
  InsertItem(array, 1, NewFlateStream(store, profile->Bytes(), entries));
  Destroy(entries);
  known.push_front(array);
  if (known.size() > KnownSpaces::kMost) known.pop_back();
  return ColorSpace::From(array);
}
