/*
 * Finds color profiles by code or description in the folders that the thread's options name, and
 * keeps a working profile for each WorkingSpace on each thread. BuiltInProfile and WorkingProfile
 * call each other: the code of a working space leads to the thread's own profile, and a space that
 * has none yet is filled from the file of its first code. Load is shared by all threads, the
 * working profiles are not. HandOut, ProfileOf and Release wrap a profile in a handle for callers.
 */
#include "engine/color/profiles.h"

#include <map>
#include <mutex>

#include "engine/base/error.h"
#include "engine/base/folder.h"
#include "engine/base/mapping.h"
#include "engine/base/thread.h"

// What a CoreProfile points to: one share of the profile, held from HandOut until Release, which
// has to come once for each handle.
struct CoreProfileBody {
  Profile profile;
};

namespace {

struct WorkingProfiles : ThreadPart {
  Profile profiles[3];
  // Stays false for a profile that WorkingProfile filled in by itself, so a profile that is there
  // does not mean that the thread has set one.
  bool isSet[3] = {};
  uint32_t changes = 0;
};

// Most of them take one profile for all threads, which is large when it is for CMYK.
// Null when there is no such file.
Profile Load(std::string const& path) {
  static std::mutex mutex;
  static std::map<std::string, std::weak_ptr<IccProfile const>> loaded;
  std::lock_guard<std::mutex> const lock(mutex);
  // Only a weak reference stays here: a profile goes with its last user and is read again when
  // next asked for. A missing file leaves an empty entry, so later calls look again.
  std::weak_ptr<IccProfile const>& known = loaded[path];
  Profile profile = known.lock();
  if (profile) return profile;
  KeptBytes bytes = KeptBytes::OfFile(path);
  if (bytes.owner) known = profile = OpenProfile(std::move(bytes));
  return profile;
}

using Code = ColorProfile;

// The file behind a code, without its ending.
constexpr struct {
  Code code;
  char const* file;
} kFiles[] = {
    {Code::LD50, "LD50"}, {Code::pXYZ, "pXYZ"}, {Code::fXYZ, "pXYZ"}, {Code::sRGB, "sRGB"}, {Code::aRGB, "aRGB"},
    {Code::AS98, "AS98"}, {Code::cmat, "cmat"}, {Code::GG18, "GG18"}, {Code::GG22, "GG22"}, {Code::DG10, "DG10"},
    {Code::DG15, "DG15"}, {Code::DG20, "DG20"}, {Code::DG25, "DG25"}, {Code::DG30, "DG30"}, {Code::mRGB, "sRGB"},
    {Code::sysR, "sRGB"}, {Code::sysC, "zqv9"}, {Code::sysG, "GG22"}, {Code::sysI, "sRGB"}, {Code::sysO, "zqv9"},
    {Code::sysP, "zqv9"}, {Code::zqv5, "zqv9"}, {Code::zqv9, "zqv9"},
};

// By WorkingSpace.
constexpr struct {
  Code code;
  // Has to be a code from kFiles. The code of the space itself would send WorkingProfile and
  // BuiltInProfile round in circles.
  Code atFirst;
  ColorFormat family;
} kWorkingSpaces[] = {
    {Code::wRGB, Code::sRGB, ColorFormat::Rgb},
    {Code::wCMY, Code::zqv9, ColorFormat::Cmyk},
    {Code::wGry, Code::GG22, ColorFormat::Gray},
};

}  // namespace

Profile BuiltInProfile(uint32_t code) {
  for (int space = 0; space < 3; space++) {
    if (code == ProfileCode(kWorkingSpaces[space].code)) return WorkingProfile(static_cast<WorkingSpace>(space));
  }
  for (auto const& known : kFiles) {
    if (code != ProfileCode(known.code)) continue;
    for (std::string const& folder : ThreadOptions().profileDirectories) {
      if (Profile profile = Load(folder + '/' + known.file + ".icc")) return profile;
    }
    Fail(EngineError::ResourcesMissing);
  }
  Fail(EngineError::BadArgument);
}

std::vector<Profile> DeliveredProfiles() {
  std::vector<Profile> profiles;
  for (std::string const& folder : ThreadOptions().profileDirectories) {
    for (std::string const& path : PathsIn(folder)) {
      Profile profile;
      // A file that fails to open as a profile is left out instead of ending the whole list.
      if (Attempt([&] { profile = Load(path); }) && profile) profiles.push_back(std::move(profile));
    }
  }
  return profiles;
}

Profile FindProfile(std::string_view description) {
  for (Profile const& profile : DeliveredProfiles()) {
    if (profile->Description() == description) return profile;
  }
  return nullptr;
}

Profile WorkingProfile(WorkingSpace space) {
  int const index = static_cast<int>(space);
  Profile& profile = Part<WorkingProfiles>().profiles[index];
  if (!profile) profile = BuiltInProfile(ProfileCode(kWorkingSpaces[index].atFirst));
  return profile;
}

void SetWorkingProfile(WorkingSpace space, Profile profile) {
  int const index = static_cast<int>(space);
  if (FormatOf(profile->ColorSpace()) != kWorkingSpaces[index].family) Fail(EngineError::BadArgument);
  // Refuses one that has a head and no colors.
  IccTransform::Between(profile, BuiltInProfile(ProfileCode(Code::sRGB)), RenderIntent::RelativeColorimetric, false);
  // Nothing is stored before this point, so a refused profile leaves the old one and the counter
  // as they were.
  WorkingProfiles& working = Part<WorkingProfiles>();
  working.profiles[index] = std::move(profile);
  working.isSet[index] = true;
  working.changes++;
}

void ForgetWorkingProfile(WorkingSpace space) {
  int const index = static_cast<int>(space);
  WorkingProfiles& working = Part<WorkingProfiles>();
  working.profiles[index] = nullptr;
  working.isSet[index] = false;
  // Counts even when nothing was set, while the first load in WorkingProfile does not count.
  working.changes++;
}

bool IsWorkingProfileSet(WorkingSpace space) { return Part<WorkingProfiles>().isSet[static_cast<int>(space)]; }
bool HasBlackOfScreens(Profile const& profile) {
  // Once the thread has set a CMYK profile the answer is false, even for inks that equal the first
  // ones.
  return !IsWorkingProfileSet(WorkingSpace::Cmyk) && MeanSameColors(profile, WorkingProfile(WorkingSpace::Cmyk));
}
uint32_t WorkingSpaceChanges() { return Part<WorkingProfiles>().changes; }

ColorFormat FormatOf(uint32_t signature) {
  constexpr struct {
    ColorFormat format;
    uint32_t signature;
  } kFamilies[] = {
      {ColorFormat::Gray, FourCharacters("GRAY")},
      {ColorFormat::Rgb, FourCharacters("RGB ")},
      {ColorFormat::Cmyk, FourCharacters("CMYK")},
      {ColorFormat::Lab, FourCharacters("Lab ")},
  };
  for (auto const& family : kFamilies) {
    // Either code will do: "GRAY" from a profile and the number of ColorFormat::Gray both give
    // Gray.
    if (signature == family.signature || signature == static_cast<uint32_t>(family.format)) return family.format;
  }
  Fail(EngineError::BadArgument);
}

CoreProfile HandOut(Profile profile) { return new CoreProfileBody{std::move(profile)}; }

Profile const& ProfileOf(CoreProfile handle) {
  if (!handle) Fail(EngineError::BadArgument);
  return handle->profile;
}

void Release(CoreProfile handle) { delete handle; }
