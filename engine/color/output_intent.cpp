/*
 * Searches the catalog's OutputIntents for a profile that passes the caller's test, and makes a
 * four-component one the thread's CMYK working space as long as a PressScope lives.
 */
#include "engine/color/output_intent.h"

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/objects/object.h"

Profile FindOutputProfile(QorObj catalog, std::function<bool(IccProfile const&)> const& isGood) {
  Profile found;
  EnumerateEntries(GetEntry(catalog, Names::OutputIntents), [&](QorObj, QorObj intent) {
    QorObj const stream = GetEntry(intent, Names::DestOutputProfile);
    if (TypeOf(stream) != ObjectType::Stream) return true;
    try {
      constexpr size_t kMostBytes = 1 << 26;
      Profile const profile = OpenProfile(KeptBytes::Of(ReadAll(*OpenStream(stream, StreamMode::Decoded), kMostBytes)));
      if (isGood(*profile)) found = profile;
    } catch (CoreError const&) {  // another may be better
    }
    // False ends the walk, so the first good profile wins; one that is unreadable or refused
    // leaves `found` null and the walk goes on.
    return !found;
  });
  return found;
}

PressScope::PressScope(QorObj catalog) {
  if (IsWorkingProfileSet(WorkingSpace::Cmyk)) return;
  Profile const press = FindOutputProfile(catalog, [](IccProfile const& profile) { return profile.Components() == 4; });
  if (!press || MeanSameColors(press, WorkingProfile(WorkingSpace::Cmyk))) return;
  isChanged_ = Attempt([&] { SetWorkingProfile(WorkingSpace::Cmyk, press); });
}

PressScope::~PressScope() {
  // Only what the constructor set is forgotten, so a profile chosen before the scope stays.
  if (isChanged_) ForgetWorkingProfile(WorkingSpace::Cmyk);
}
