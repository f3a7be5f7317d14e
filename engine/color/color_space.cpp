/*
 * Keeps the conversions that a color space has made, and supplies what the families share: first
 * colors, tables for image samples and comparison by value. To looks for a conversion that fits
 * the wanted output and has the family's MakeConversion build one if there is none. The list of
 * conversions changes even in const calls and has no lock, so a space must stay on its thread.
 * Equals compares the objects behind two spaces, not their conversions.
 */
#include "engine/color/color_space.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/objects/object.h"

std::shared_ptr<IccTransform const> ColorOutput::From(Profile const& source) const {
  // Every target that does not have four components counts as a screen. For those, a source with
  // the black of screens turns black point compensation on even if the caller did not ask for it.
  bool const isForScreen = profile->Components() != 4;
  bool const hasOwnBlack = isForScreen && HasBlackOfScreens(source);
  return IccTransform::Between(source, profile, intent, blackPointCompensation || hasOwnBlack);
}

// Compares everything that a conversion was made for, but not the conversion itself. A new setting
// in ColorOutput that affects colors has to be added to Made and here, or To hands out conversions
// made for another setting.
bool ColorSpace::Made::IsFor(Made const& other) const {
  return profile == other.profile && intent == other.intent && blackPointCompensation == other.blackPointCompensation &&
         defaults == other.defaults && keepsGray == other.keepsGray && workingSpaceChanges == other.workingSpaceChanges;
}

// Serial numbers start at 1, which leaves 0 to stand for a missing default space in To. The
// counter is atomic because spaces are made on several threads, and no number is given twice.
ColorSpace::ColorSpace(Facts facts)
    : Counted(kKind), facts_(std::move(facts)), serial_([] {
        static std::atomic<uint64_t> last{0};
        return ++last;
      }()) {}

bool ColorSpace::IsPattern() const { return Family() == Names::Pattern; }
bool ColorSpace::IsIndexed() const { return Family() == Names::Indexed; }

// With 2 bits and both limits and decode from 0 to 1, sample 1 means 1/3 and becomes byte 85.
// Samples above the highest, here 3, count as the highest, so all 256 entries are filled. A decode
// from 1 to 0 turns the bytes round.
std::array<uint8_t, 256> ColorSpace::SampleBytes(int component, int bits, Limits decode) const {
  // For Indexed the byte has to be the index itself, not its share of the highest index. With 2
  // bits and a decode from 0 to 3, sample 2 gives byte 2.
  Limits const limits = IsIndexed() ? Limits{0, 255} : ComponentLimits()[component];
  double const highest = (1 << bits) - 1;
  double const width = limits.high - limits.low;
  std::array<uint8_t, 256> bytes;
  for (int sample = 0; sample < 256; sample++) {
    double const value = decode.low + std::min(sample / highest, 1.0) * (decode.high - decode.low);
    bytes[sample] = static_cast<uint8_t>(Limits().Clip((value - limits.low) / width) * 255 + 0.5);
  }
  return bytes;
}

// Full tint for Separation and DeviceN; otherwise zero, or the nearest value that the limits
// allow, so that limits from 10 to 20 give 10. DeviceCMYK starts as black ink alone: 0, 0, 0, 1.
std::vector<double> ColorSpace::InitialColor() const {
  if (Family() == Names::Separation || Family() == Names::DeviceN) return std::vector<double>(Components(), 1);
  std::vector<double> color;
  for (Limits const& limits : ComponentLimits()) color.push_back(limits.Clip(0));
  if (Family() == Names::DeviceCMYK) color[3] = 1;
  return color;
}

Conversion ColorSpace::To(ColorOutput const& output) const {
  constexpr size_t kKept = 8;
  auto const serial = [](Ref<ColorSpace> const& space) { return space ? space->serial_ : 0; };
  Made wanted{output.profile,
              output.intent,
              output.blackPointCompensation,
              {serial(output.defaults.gray), serial(output.defaults.rgb), serial(output.defaults.cmyk)},
              output.keepsGray,
              WorkingSpaceChanges(),
              nullptr};
  auto const known = std::find_if(made_.begin(), made_.end(), [&](Made const& made) { return made.IsFor(wanted); });
  if (known != made_.end()) {
    // Moves the one found to the end and keeps the order of the rest: using A in A, B, C gives B,
    // C, A. So the front is the one unused for longest, which is what gets dropped when eight are
    // kept.
    std::rotate(known, known + 1, made_.end());
  } else {
    if (!output.profile || output.profile->Components() > 4) Fail(EngineError::BadArgument);
    // May throw, and does so before the list is touched, so a failure leaves the kept conversions
    // as they were.
    wanted.conversion = MakeConversion(output);
    if (made_.size() == kKept) made_.erase(made_.begin());
    made_.push_back(std::move(wanted));
  }
  return made_.back().conversion;
}

Ref<ColorSpace> ColorSpace::SpaceOfInk(Atom) { return {}; }

std::vector<uint8_t> const& ColorSpace::Palette() const {
  static std::vector<uint8_t> const none;
  return none;
}

// ---- Equal by value -------------------------------------------------------------------------------------------------

namespace {

// How the data of a stream are stored makes no difference.
bool IsAboutStorage(Atom key) {
  return key == Names::Length || key == Names::Filter || key == Names::DecodeParms || key == Names::DL ||
         key == Names::Metadata;
}

// `left` counts how many objects are still looked at: more is no color space that anybody wrote.
bool AreSame(QorObj a, QorObj b, int& left) {
  constexpr size_t kMostData = 1 << 26;
  if (AreEqual(a, b)) return true;
  ObjectType const type = TypeOf(a);
  // Numbers may be written differently: 1 and 1.0 are the same.
  if (type != TypeOf(b)) {
    auto const isNumber = [](ObjectType t) { return t == ObjectType::Integer || t == ObjectType::Real; };
    return isNumber(type) && isNumber(TypeOf(b)) && GetDouble(a) == GetDouble(b);
  }
  // The count is shared by the whole recursion, so objects that contain themselves come to an end,
  // too. Running out counts as different, which costs a caller no more than a missed match.
  if (left-- <= 0) return false;
  if (type == ObjectType::Array) {
    int32_t const count = CountItems(a);
    if (count != CountItems(b)) return false;
    for (int32_t i = 0; i < count; i++) {
      if (!AreSame(GetItem(a, i), GetItem(b, i), left)) return false;
    }
    return true;
  }
  if (type != ObjectType::Dictionary && type != ObjectType::Stream) return false;
  // Looks one way: whether each entry of the first has its equal in the second. It takes both ways
  // to find a key that just one of them has.
  auto const isIn = [&](QorObj dictionary, QorObj other) {
    return EnumerateEntries(dictionary, [&](QorObj key, QorObj value) {
      return IsAboutStorage(GetName(key)) || AreSame(value, GetEntry(other, GetName(key)), left);
    });
  };
  // Data are compared last, after both dictionaries agree, since reading them costs most. BytesOf
  // gets a limit of 64 MiB for each stream.
  return isIn(a, b) && isIn(b, a) && (type == ObjectType::Dictionary || BytesOf(a, kMostData) == BytesOf(b, kMostData));
}

}  // namespace

bool ColorSpace::Equals(ColorSpace const& other) const {
  int left = 1000;
  return this == &other || (Family() == other.Family() && AreSame(Object(), other.Object(), left));
}
