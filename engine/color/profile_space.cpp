/*
 * Gives ICC profiles their color spaces in a store and lets equal profiles share one stream. Both
 * entry points search by content with FindProfile: one then reuses or makes a space, the other
 * tells an import which stream of the target stands for the source's. Streams and spaces found so
 * far are remembered per thread and store, so that a search need not start over.
 */
#include "engine/color/profile_space.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/names.h"
#include "engine/base/thread.h"
#include "engine/color/profiles.h"
#include "engine/color/values.h"
#include "engine/objects/arrays.h"
#include "engine/objects/find_streams.h"
#include "engine/objects/object.h"

namespace {

// The profiles of the thread's documents, as far as somebody has asked for one of them.
struct KnownProfiles : ThreadPart {
  struct Those {
    EntryId next = 1;             // that nobody has looked at
    std::vector<QorObj> streams;  // that may have gone or been changed since
    std::vector<QorObj> spaces;   // made here; the same
  };
  std::unordered_map<uint64_t, Those> stores;
};

KnownProfiles::Those& KnownIn(QorDoc store) {
  auto& stores = Part<KnownProfiles>().stores;
  if (auto const found = stores.find(store.value); found != stores.end()) return found->second;
  // A store asked for the first time is the occasion to drop those that have closed, so the map
  // does not grow with each document.
  for (auto i = stores.begin(); i != stores.end();) {
    QorDoc other;
    other.value = i->first;
    i = ObjectStore::Find(other) ? std::next(i) : stores.erase(i);
  }
  return stores[store.value];
}

// The stream of the store that has the profile; null when there is none.
QorObj FindProfile(QorDoc store, std::string_view profile, int components) {
  constexpr size_t kHeader = 128;  // which tells nearly all apart
  KnownProfiles::Those& known = KnownIn(store);
  auto const forgetGone = [](std::vector<QorObj>& objects) {
    objects.erase(std::remove_if(objects.begin(), objects.end(), &IsNull), objects.end());
  };
  forgetGone(known.streams);
  forgetGone(known.spaces);
  for (QorObj const stream : FindStreams(*ObjectStore::Find(store), Names::N, known.next)) {
    // Object streams have an N too, but also a Type. A stream with a Range limits its components,
    // so equal bytes alone would not make it interchangeable.
    if (!HasEntry(stream, Names::Type) && !HasEntry(stream, Names::Range)) known.streams.push_back(stream);
  }
  for (QorObj const stream : known.streams) {
    if (GetInteger(GetEntry(stream, Names::N)) != components) continue;
    if (BytesOf(stream, kHeader) != profile.substr(0, kHeader)) continue;
    // The cheap tests come first. Asking for one byte more than the profile has exposes a longer
    // stream: against 500 bytes, 501 come back and differ.
    if (BytesOf(stream, profile.size() + 1) == profile) return stream;
  }
  return {};
}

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
  // Lab spells out its Range because PDF otherwise takes -100 to 100 for a and b.
  return "<</N 3/Alternate[/Lab<</WhitePoint[0.9505 1 1.089]/Range[-128 127 -128 127]>>]>>";
}

}  // namespace

Ref<ColorSpace> SpaceOfProfile(QorDoc store, Profile const& profile) {
  QorObj stream;
  // A search that fails counts as no match; the price is a second stream, not an error.
  Attempt([&] { stream = FindProfile(store, profile->Bytes(), profile->Components()); });
  std::vector<QorObj>& spaces = KnownIn(store).spaces;
  for (QorObj const space : spaces) {
    // The array may have been changed since it was made here, so its second item must still be
    // this stream.
    if (stream && IsArray(space) && GetItem(space, 1) == stream) return ColorSpace::From(space);
  }
  if (!stream) {
    QorObj const entries = NewFromText(EntriesOf(profile));
    stream = NewFlateStream(store, profile->Bytes(), entries);
    Destroy(entries);
  }
  spaces.push_back(NewArray(store, Indirect::Yes, {NewName({}, Names::ICCBased), stream}));
  return ColorSpace::From(spaces.back());
}

void ShareProfile(Import& import, QorDoc target, QorObj object) {
  constexpr size_t kMostProfile = 1 << 24;
  QorObj space = TypeOf(object) == ObjectType::Stream ? GetEntry(object, Names::ColorSpace) : object;
  // An indexed space hides the profile one level deeper: [/Indexed [/ICCBased s] 255 t] leads to
  // s.
  if (IsArray(space) && GetName(GetItem(space, 0)) == Names::Indexed) space = GetItem(space, 1);
  if (!IsArray(space) || GetName(GetItem(space, 0)) != Names::ICCBased) return;
  QorObj const profile = GetItem(space, 1);
  if (TypeOf(profile) != ObjectType::Stream || import.Find(profile)) return;
  // Without a match, or after a failure, the import learns nothing and the profile is left to the
  // ordinary copy.
  Attempt([&] {
    int const components = GetInteger(GetEntry(profile, Names::N));
    QorObj const same = FindProfile(target, BytesOf(profile, kMostProfile), components);
    if (same) import.Know(profile, same);
  });
}
