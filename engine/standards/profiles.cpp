#include <unordered_set>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/color_space.h"
#include "engine/color/profiles.h"
#include "engine/standards/conforming.h"

namespace {

int VersionOf(IccProfile const& profile) { return profile.Bytes()[8]; }

// Whole, and of colors that content can have.
bool IsOfColors(IccProfile const& profile) {
  std::string_view const bytes = profile.Bytes(), kind = bytes.substr(12, 4), colors = bytes.substr(16, 4);
  size_t size = 0;
  for (char const byte : bytes.substr(0, 4)) size = size << 8 | static_cast<uint8_t>(byte);
  return size <= bytes.size() && (kind == "scnr" || kind == "mntr" || kind == "prtr" || kind == "spac") &&
         (colors == "RGB " || colors == "CMYK" || colors == "GRAY" || colors == "Lab ");
}

Profile WorkingProfileOf(int components) {
  if (components == 1) return WorkingProfile(WorkingSpace::Gray);
  if (components == 3) return WorkingProfile(WorkingSpace::Rgb);
  if (components == 4) return WorkingProfile(WorkingSpace::Cmyk);
  throw CannotComply{"A color profile is for neither gray, RGB nor CMYK"};
}

// What readers take in the place of a bad one.
Profile AlternateOf(QorObj stream, int components) {
  Ref<ColorSpace> space;
  Attempt([&] { space = ColorSpace::From(GetEntry(stream, Names::Alternate)); });
  if (!space || space->Components() != components) return WorkingProfileOf(components);
  if (Profile const profile = space->OwnProfile()) return profile;
  throw CannotComply{"It has a damaged profile, and colors that no other one describes"};
}

void ConformProfile(QorObj stream, Standard standard) {
  Profile profile;
  constexpr size_t kMostBytes = 1 << 26;
  bool const isGood = Attempt(
      [&] { profile = OpenProfile(KeptBytes::Of(ReadAll(*OpenStream(stream, StreamMode::Decoded), kMostBytes))); });
  int components = GetInteger(GetEntry(stream, Names::N));
  if (!components && isGood) components = profile->Components();
  int const newest = standard.IsOld() ? 2 : 4;
  Profile fit = profile;
  if (!isGood || !IsOfColors(*profile) || profile->Components() != components || VersionOf(*profile) > 4) {
    fit = AlternateOf(stream, components);
  } else if (VersionOf(*profile) > newest) {
    fit = OlderProfile(profile);
    if (!fit) throw CannotComply{"A color profile is too new, and cannot be made older"};
  }
  // It is for readers that know no profiles, which take Lab for RGB without it.
  bool const isLab = GetName(GetItem(GetEntry(stream, Names::Alternate), 0)) == Names::Lab;
  if (!isLab || FormatOf(fit->ColorSpace()) != ColorFormat::Lab) RemoveEntry(stream, Names::Alternate);
  PutEntry(stream, Names::N, NewInteger({}, components));
  if (fit != profile) ReplaceWithFlate(stream, fit->Bytes());
}

// Whether anybody can paint with a space, or takes it for what device colors mean if it has such a name.
bool MeansColors(Atom name, QorObj object) {
  Ref<ColorSpace> space;
  if (!Attempt([&] { space = ColorSpace::From(object); })) return false;
  int const components = name == Names::DefaultGray   ? 1
                         : name == Names::DefaultRGB  ? 3
                         : name == Names::DefaultCMYK ? 4
                                                      : 0;
  bool const isDevice = IsOneOf(space->Family(), {"DeviceGray", "DeviceRGB", "DeviceCMYK"});
  return !components || (space->Components() == components && !isDevice);
}

}  // namespace

void ConformProfiles(Document& document, Standard standard) {
  ForEachResources(document, [](QorObj resources) {
    QorObj const spaces = GetEntry(resources, Names::ColorSpace);
    EnumerateEntries(IsDictionary(spaces) ? spaces : QorObj(), [&](QorObj name, QorObj space) {
      if (!MeansColors(GetName(name), space)) RemoveEntry(spaces, GetName(name));
      return true;
    });
  });
  std::unordered_set<uint64_t> known;
  ForEachSaved(document, [&](QorObj container) {
    if (!IsArray(container)) return;
    if (IsOneOf(GetName(GetItem(container, 0)), {"CalCMYK"})) {  // which means the same, and was given up
      PutItem(container, 0, NewName({}, Names::DeviceCMYK));
      RemoveItem(container, 1);
    }
    if (GetName(GetItem(container, 0)) != Names::ICCBased) return;
    QorObj const stream = GetItem(container, 1);
    if (TypeOf(stream) != ObjectType::Stream) throw CannotComply{"A color space lacks its profile"};
    if (known.insert(stream.value).second) ConformProfile(stream, standard);
  });
}

void CompleteProfiles(Document& document, Standard standard) {
  std::unordered_set<uint64_t> known;
  for (QorObj const changed : document.Store().ChangedObjects()) {
    ForEachContainer(changed, [&](QorObj container) {
      QorObj const stream = GetItem(container, 1);
      bool const isNew = GetName(GetItem(container, 0)) == Names::ICCBased && IsNew(stream);
      if (isNew && known.insert(stream.value).second) ConformProfile(stream, standard);
    });
  }
}
