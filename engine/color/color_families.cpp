// The families of color spaces, and how they are read.
#include <algorithm>
#include <functional>
#include <unordered_map>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/thread.h"
#include "engine/color/color_space.h"
#include "engine/color/profiles.h"
#include "engine/objects/caches.h"
#include "engine/objects/object.h"
#include "engine/objects/watch.h"

namespace {

// Turns the color space objects of a document, names or arrays, into ColorSpace objects, and gives
// the spaces of each family their way to an output. ColorSpace::From looks in what the thread
// keeps and otherwise lets a SpaceReader walk the array, which reads a base or alternate space
// before the space that needs it. Tint functions, and profiles as a rule, are opened only when
// something first needs them. Spaces built on another one make their conversion by wrapping that
// of the base, so a call of To runs down the chain until a device space or a profile ends it.
void Check(bool isGood) {
  if (!isGood) Fail(EngineError::BadArgument);
}

Conversion Between(Profile const& source, std::vector<Limits> const& limits, ColorOutput const& output) {
  return ThroughProfiles(output.From(source), limits);
}

// Device colors that are taken as they are, whatever the page has for them.
ColorOutput WithoutDefaults(ColorOutput output) {
  // The output came by value, so the caller's own keeps its defaults.
  output.defaults = {};
  return output;
}

// ---- Device spaces --------------------------------------------------------------------------------------------------

class DeviceSpace : public ColorSpace {
 public:
  DeviceSpace(Atom family, int components)
      : ColorSpace({family, NewName({}, family), std::vector<Limits>(components)}) {}

  Profile OwnProfile() const override { return WorkingProfile(Meaning()); }
  std::vector<Atom> Inks() const override {
    // Gray and RGB have no inks, which callers see as an empty list.
    if (Components() != 4) return {};
    return {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};
  }

 private:
  WorkingSpace Meaning() const {
    return Components() == 1 ? WorkingSpace::Gray : Components() == 3 ? WorkingSpace::Rgb : WorkingSpace::Cmyk;
  }

  // The order decides: a default space of the page goes before everything else, then come the
  // shortcuts for gray, and only then the profiles. Gray for an output of four components
  // therefore never asks for the working gray profile.
  Conversion MakeConversion(ColorOutput const& output) const override {
    Ref<ColorSpace> const& instead = output.defaults.Of(Components());
    // The default space gets the output without defaults because it may itself end in a device
    // space. A DeviceN space of three inks based on DeviceRGB, set as the default for three
    // components, would otherwise come back here without end. One with another number of
    // components could not take these colors and is passed over.
    if (instead && instead->Components() == Components()) return instead->To(WithoutDefaults(output));
    // Gray text is black ink and nothing else, and gray on a screen has three equal parts.
    int const outputs = output.profile->Components();
    if (Components() == 1 && outputs == 4) return GrayToBlackInk();
    // Equal parts are right only as long as no gray profile is set. With one set, gray goes
    // through the profiles below.
    if (Components() == 1 && outputs == 3 && !IsWorkingProfileSet(WorkingSpace::Gray)) return GrayToRgb();
    Profile const own = OwnProfile();
    return MeanSameColors(own, output.profile) ? KeepColors(outputs) : Between(own, ComponentLimits(), output);
  }
};

// DeviceRGBA and LabA: as their base, with an alpha that colors do not show.
class AlphaSpace : public ColorSpace {
 public:
  AlphaSpace(Atom family, Ref<ColorSpace> base)
      : ColorSpace({family, NewName({}, family), WithAlpha(base->ComponentLimits()), base}) {}

 private:
  static std::vector<Limits> WithAlpha(std::vector<Limits> limits) {
    // The alpha is the last component, which is the one that WithoutAlpha drops before the base
    // converts the rest.
    limits.emplace_back();
    return limits;
  }
  Conversion MakeConversion(ColorOutput const& output) const override { return WithoutAlpha(Base()->To(output)); }
};

// ---- Spaces with a profile ------------------------------------------------------------------------------------------

class ProfiledSpace : public ColorSpace {
 public:
  // The number of components comes from the limits in `facts`, before the profile is seen. Open
  // compares the two later.
  ProfiledSpace(Facts facts, std::function<Profile()> open) : ColorSpace(std::move(facts)), open_(std::move(open)) {}

  Profile OwnProfile() const override {
    Profile const profile = Open();
    // Profiles whose colors are Lab are held back here, though MakeConversion still uses them by
    // way of Open. Callers must expect null for these as well as for damaged ones.
    return profile && profile->ColorSpace() != FourCharacters("Lab ") ? profile : nullptr;
  }

 private:
  // Null when it is damaged.
  Profile Open() const {
    // Runs the opening function once at most. It is dropped after a failure too, so a damaged
    // profile is not tried again for each conversion, and what the function holds is let go.
    if (open_) {
      Attempt([&] { profile_ = open_(); });
      // A profile with another number of channels counts as damaged: with N of 3 and a profile for
      // CMYK, colors would be read in the wrong steps. MakeConversion then falls back to the base
      // or a device space.
      if (profile_ && profile_->Components() != Components()) profile_ = nullptr;
      open_ = nullptr;
    }
    return profile_;
  }

  Conversion MakeConversion(ColorOutput const& output) const override {
    Profile const profile = Open();
    if (MeanSameColors(profile, output.profile)) return KeepColors(Components());
    // Gray that has to stay in black ink is first converted to the working gray and then put on
    // the black component alone. The inner call of To asks for an output of one component, so it
    // does not enter this branch again.
    if (profile && output.keepsGray && Components() == 1 && output.profile->Components() == 4) {
      ColorOutput gray = output;
      gray.profile = WorkingProfile(WorkingSpace::Gray);
      return GrayToBlackInk(To(gray));
    }
    Conversion conversion;
    // A transform that cannot be made leaves `conversion` null, and the fallback below takes over
    // instead of failing the whole color.
    if (profile) Attempt([&] { conversion = Between(profile, ComponentLimits(), output); });
    if (conversion) return conversion;
    ColorOutput const plain = WithoutDefaults(output);  // which may be this very space
    // The base stands in only if it has as many components, since the colors are handed to it
    // unchanged. Otherwise the count picks a device space, and Device fails for counts other than
    // 1, 3 and 4.
    return Base() && Base()->Components() == Components() ? Base()->To(plain) : Device(Components())->To(plain);
  }

  mutable std::function<Profile()> open_;  // none when it was opened
  mutable Profile profile_;
};

// ---- Spaces with a tint transform -----------------------------------------------------------------------------------

class TintSpace : public ColorSpace {
 public:
  TintSpace(Facts facts, std::vector<Atom> inks) : ColorSpace(std::move(facts)), inks_(std::move(inks)) {}

  std::vector<Atom> Inks() const override { return inks_; }
  // Finds the Separation space that shows one ink alone. A Separation answers for its own ink;
  // otherwise the ink is looked up among the Colorants in the attributes. Null means there is
  // none, or that the entry is of another family.
  Ref<ColorSpace> SpaceOfInk(Atom ink) override {
    if (Family() == Names::Separation && ink == inks_[0]) return this;
    QorObj const attributes = GetItem(Object(), 4);  // of DeviceN
    QorObj const space = GetEntry(GetEntry(attributes, Names::Colorants), ink);
    Ref<ColorSpace> const alone = IsNull(space) ? Ref<ColorSpace>() : From(space);
    return alone && alone->Family() == Names::Separation ? alone : Ref<ColorSpace>();
  }

 private:
  Conversion MakeConversion(ColorOutput const& output) const override {
    // The function is read at the first conversion, so a space with a bad one can still be read
    // and asked for its inks.
    if (!tint_) {
      std::shared_ptr<Function const> tint = Function::From(GetItem(Object(), 3));
      // The function must fit on both sides: for a Separation over DeviceCMYK it takes 1 number
      // and gives 4. It is kept only after this check, so one that does not fit fails again at
      // each attempt.
      Check(tint->Inputs() == Components() && tint->Outputs() == Base()->Components());
      tint_ = std::move(tint);
    }
    return ThroughTint(tint_, Base()->ComponentLimits(), Base()->To(output));
  }

  std::vector<Atom> const inks_;
  mutable std::shared_ptr<Function const> tint_;
};

// ---- Indexed and Pattern --------------------------------------------------------------------------------------------

class IndexedSpace : public ColorSpace {
 public:
  IndexedSpace(Facts facts, std::vector<uint8_t> palette)
      : ColorSpace(std::move(facts)), palette_(std::move(palette)) {}

  std::vector<uint8_t> const& Palette() const override { return palette_; }
  // An index is not an amount of ink, so the inks are those of the base, and ToInks goes through
  // the palette to reach them.
  std::vector<Atom> Inks() const override { return Base()->Inks(); }
  Conversion ToInks() const override { return ThroughPalette(palette_, Base()->ComponentLimits(), Base()->ToInks()); }
  Ref<ColorSpace> SpaceOfInk(Atom ink) override { return Base()->SpaceOfInk(ink); }

 private:
  Conversion MakeConversion(ColorOutput const& output) const override {
    return ThroughPalette(palette_, Base()->ComponentLimits(), Base()->To(output));
  }

  // Holds (highest index + 1) times the components of the base, one entry behind the other.
  // ReadIndexed sees to that size.
  std::vector<uint8_t> const palette_;
};

class PatternSpace : public ColorSpace {
 public:
  explicit PatternSpace(Facts facts) : ColorSpace(std::move(facts)) {}

 private:
  // A pattern has no color that could be converted. A base, where there is one, has to be asked
  // instead.
  Conversion MakeConversion(ColorOutput const&) const override { Fail(EngineError::BadArgument); }
};

// ---- Reading --------------------------------------------------------------------------------------------------------

template <size_t count>
std::array<double, count> Numbers(QorObj dictionary, Atom key, std::array<double, count> otherwise) {
  std::vector<double> const numbers = NumbersOf(GetEntry(dictionary, key));
  // Takes all numbers or none: a Matrix of 8 numbers leaves the whole default in place, and of one
  // with 10 the last is ignored.
  if (numbers.size() >= count) std::copy_n(numbers.begin(), count, otherwise.begin());
  return otherwise;
}

// Reads one outermost object and whatever it contains. The methods for the families call Read
// again for their base, and `open_` holds the path down to the current array, by which loops are
// found.
class SpaceReader {
 public:
  Ref<ColorSpace> Read(QorObj object) {
    if (TypeOf(object) == ObjectType::Name) return ColorSpace::Named(InFull(GetName(object)));
    // Up to nine arrays may be open within one another; a tenth is refused in the same way as a
    // loop.
    if (std::find(open_.begin(), open_.end(), object) != open_.end() || open_.size() > kMostDepth) {
      // The failure alone is not enough, because ReadIccBased catches it when it reads an
      // alternate. The mark outlives that, and ReadSpace refuses the space because of it.
      isCircular_ = true;
      Fail(EngineError::BadArgument);
    }
    open_.push_back(object);
    Ref<ColorSpace> space = ReadArray(object);
    open_.pop_back();
    return space;
  }
  bool IsCircular() const { return isCircular_; }  // it contains itself somewhere, even where that does not matter

 private:
  static constexpr size_t kMostDepth = 8;

  // Applied to every name and family that is read, so the short forms work outside inline images
  // too.
  static Atom InFull(Atom name) {  // names of inline images
    static Atom const kShort[][2] = {{Names::G, Names::DeviceGray},
                                     {Names::RGB, Names::DeviceRGB},
                                     {Names::CMYK, Names::DeviceCMYK},
                                     {Names::I, Names::Indexed}};
    for (auto const& [shortName, fullName] : kShort) {
      if (name == shortName) return fullName;
    }
    return name;
  }

  Ref<ColorSpace> ReadArray(QorObj object) {
    static struct {
      Atom family;
      Ref<ColorSpace> (SpaceReader::*read)(QorObj object);
    } const kFamilies[] = {
        {Names::CalGray, &SpaceReader::ReadCalGray},
        {Names::CalRGB, &SpaceReader::ReadCalRgb},
        {Names::Lab, &SpaceReader::ReadLab},
        {Names::ICCBased, &SpaceReader::ReadIccBased},
        {Names::Indexed, &SpaceReader::ReadIndexed},
        {Names::Pattern, &SpaceReader::ReadPattern},
        {Names::Separation, &SpaceReader::ReadSeparation},
        {Names::DeviceN, &SpaceReader::ReadDeviceN},
    };
    Atom const family = InFull(GetName(GetItem(object, 0)));
    for (auto const& known : kFamilies) {
      // An array with the family alone, such as [/Pattern] or [/Lab], is taken like the bare name.
      // So are families that are not in the table, such as DeviceRGB. Named fails if it has no
      // such space.
      if (known.family == family && CountItems(object) > 1) return (this->*known.read)(object);
    }
    return ColorSpace::Named(family);
  }

  Ref<ColorSpace> ReadCalGray(QorObj object) {
    QorObj const gamma = GetEntry(GetItem(object, 1), Names::Gamma);
    double const value = IsNull(gamma) ? 1 : GetDouble(gamma);
    // Only the number is captured, so the profile can be made later without the object.
    return MakeRef<ProfiledSpace>(ColorSpace::Facts{Names::CalGray, object, std::vector<Limits>(1)},
                                  [value] { return GrayProfile(value); });
  }

  Ref<ColorSpace> ReadCalRgb(QorObj object) {
    QorObj const dictionary = GetItem(object, 1);
    auto const white = Numbers<3>(dictionary, Names::WhitePoint, {0.9505, 1, 1.089});
    auto const gamma = Numbers<3>(dictionary, Names::Gamma, {1, 1, 1});
    auto const matrix = Numbers<9>(dictionary, Names::Matrix, {1, 0, 0, 0, 1, 0, 0, 0, 1});
    return MakeRef<ProfiledSpace>(ColorSpace::Facts{Names::CalRGB, object, std::vector<Limits>(3)},
                                  [=] { return RgbProfile(white, gamma, matrix); });
  }

  Ref<ColorSpace> ReadLab(QorObj object) {
    auto const range = Numbers<4>(GetItem(object, 1), Names::Range, {-100, 100, -100, 100});
    std::vector<Limits> limits = {{0, 100}, {range[0], range[1]}, {range[2], range[3]}};
    return MakeRef<ProfiledSpace>(ColorSpace::Facts{Names::Lab, object, std::move(limits)}, &LabProfile);
  }

  Ref<ColorSpace> ReadIccBased(QorObj object) {
    constexpr size_t kMostProfile = 1 << 24;
    QorObj const stream = GetItem(object, 1);
    Check(TypeOf(stream) == ObjectType::Stream);
    // May run twice: below when the number of components is unknown, and later when the space
    // opens its profile.
    auto const open = [stream] { return OpenProfile(KeptBytes::Of(BytesOf(stream, kMostProfile))); };

    // An alternate that is none does not matter as long as nobody needs it.
    Ref<ColorSpace> alternate;
    size_t const depth = open_.size();
    QorObj const alternateObject = GetEntry(stream, Names::Alternate);
    if (!IsNull(alternateObject)) Attempt([&] { alternate = Read(alternateObject); });
    // A Read that fails leaves by exception and skips its pop_back. Without this, the arrays left
    // over would count as open, and later reads could be taken for loops or for nested too deeply.
    open_.resize(depth);
    // A pattern has no colors to stand in for those of the profile.
    if (alternate && alternate->IsPattern()) alternate = {};

    int32_t count = GetInteger(GetEntry(stream, Names::N));
    // Without a usable N the alternate gives the count, and without an alternate the profile is
    // opened at once. Here a damaged profile does make the reading fail.
    if (count <= 0) count = alternate ? alternate->Components() : open()->Components();
    Check(count <= kMostChannels);
    std::vector<Limits> limits = LimitsOf(GetEntry(stream, Names::Range));
    // One bad pair, even a surplus one, discards the whole Range. Good ones are cut to `count`
    // below: of four pairs for three components the last is dropped. Missing ones are filled with
    // default limits.
    bool const isGood = limits.size() >= static_cast<size_t>(count) &&
                        std::all_of(limits.begin(), limits.end(), [](Limits l) { return l.low < l.high; });
    if (!isGood) limits.clear();
    if (!isGood && count == 3 && IsLab(stream)) limits.assign(std::begin(kLabLimits), std::end(kLabLimits));
    limits.resize(count);
    return MakeRef<ProfiledSpace>(ColorSpace::Facts{Names::ICCBased, object, std::move(limits), alternate}, open);
  }
  static constexpr int32_t kMostChannels = 15;  // of a profile

  static bool IsLab(QorObj profile) {
    // The header of an ICC profile names the space of its colors in bytes 16 to 19, so there is no
    // need to open the profile.
    std::string const head = BytesOf(profile, 20);
    return head.size() == 20 && head.substr(16) == "Lab ";
  }

  Ref<ColorSpace> ReadIndexed(QorObj object) {
    Ref<ColorSpace> const base = Read(GetItem(object, 1));
    // The palette holds colors of the base, so the base must have components that are colors
    // themselves and not indexes.
    Check(!base->IsPattern() && !base->IsIndexed());
    // A highest index of 300 becomes 255 and a negative one 0, so there is at least one entry.
    // With 15 and a CMYK base the table has 16 * 4 = 64 bytes.
    int32_t const highest = std::clamp(GetInteger(GetItem(object, 2)), 0, 255);
    size_t const size = static_cast<size_t>(highest + 1) * base->Components();
    std::string const bytes = BytesOf(GetItem(object, 3), size);
    std::vector<uint8_t> palette(bytes.begin(), bytes.end());
    palette.resize(size);  // a short table goes on with zeros
    std::vector<Limits> limits{{0, static_cast<double>(highest)}};
    return MakeRef<IndexedSpace>(ColorSpace::Facts{Names::Indexed, object, std::move(limits), base},
                                 std::move(palette));
  }

  Ref<ColorSpace> ReadPattern(QorObj object) {
    Ref<ColorSpace> const base = Read(GetItem(object, 1));
    // The base gives the colors for patterns that have none of their own. Indexed is allowed here,
    // unlike for tints and palettes.
    Check(!base->IsPattern());
    return MakeRef<PatternSpace>(ColorSpace::Facts{Names::Pattern, object, {}, base});
  }

  Ref<ColorSpace> ReadSeparation(QorObj object) {
    return ReadTint(object, Names::Separation, {KeepAtom(GetName(GetItem(object, 1)))});
  }

  Ref<ColorSpace> ReadDeviceN(QorObj object) {
    QorObj const names = GetItem(object, 1);
    int32_t const count = CountItems(names);
    Check(count >= 1 && count <= ColorSpace::kMostComponents);
    // The inks of the process may have other names here.
    QorObj const process = GetEntry(GetItem(object, 4), Names::Process);
    QorObj const processNames = GetEntry(process, Names::Components);
    std::vector<Atom> processInks;
    // The place in the list decides, not the name: the second of four stands for magenta, whatever
    // it is called. Processes with other counts leave the inks as they are named.
    if (CountItems(processNames) == 4) processInks = {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};
    std::vector<Atom> inks;
    for (int32_t i = 0; i < count; i++) {
      Atom ink = GetName(GetItem(names, i));
      for (size_t j = 0; j < processInks.size(); j++) {
        if (GetName(GetItem(processNames, static_cast<int32_t>(j))) == ink) ink = processInks[j];
      }
      inks.push_back(KeepAtom(ink));
    }
    return ReadTint(object, Names::DeviceN, std::move(inks));
  }

  // Shared by Separation and DeviceN, whose arrays have the alternate space and the function at
  // the same places. There is one component for each ink. The function stays unread until
  // TintSpace converts.
  Ref<ColorSpace> ReadTint(QorObj object, Atom family, std::vector<Atom> inks) {
    Ref<ColorSpace> const alternate = Read(GetItem(object, 2));
    Check(!alternate->IsPattern() && !alternate->IsIndexed());
    std::vector<Limits> limits(inks.size());
    return MakeRef<TintSpace>(ColorSpace::Facts{family, object, std::move(limits), alternate}, std::move(inks));
  }

  // From the outermost array to the innermost.
  std::vector<QorObj> open_;  // that are being read
  bool isCircular_ = false;
};

// ---- What the thread has --------------------------------------------------------------------------------------------

struct KnownSpaces : ThreadPart {
  KnownSpaces() {
    Ref<ColorSpace> const rgb = MakeRef<DeviceSpace>(Names::DeviceRGB, 3);
    QorObj const lab = NewName({}, Names::Lab);
    Ref<ColorSpace> const plainLab =
        MakeRef<ProfiledSpace>(ColorSpace::Facts{Names::Lab, lab, {{0, 100}, {-100, 100}, {-100, 100}}}, &LabProfile);
    // Device relies on gray, RGB and CMYK being the first three, in this order.
    named = {MakeRef<DeviceSpace>(Names::DeviceGray, 1),
             rgb,
             MakeRef<DeviceSpace>(Names::DeviceCMYK, 4),
             MakeRef<AlphaSpace>(Names::DeviceRGBA, rgb),
             plainLab,
             MakeRef<AlphaSpace>(Names::LabA, plainLab),
             MakeRef<PatternSpace>(ColorSpace::Facts{Names::Pattern, NewName({}, Names::Pattern), {}})};
  }

  std::vector<Ref<ColorSpace>> named;

  // Those of the document that was asked for last, as long as it does not change.
  ObjectWatch watch;
  std::unordered_map<uint64_t, Ref<ColorSpace>> spaces;  // by object
};
// The variable exists only so that its initializer registers the cache at the start. Clearing
// drops the spaces read from documents and leaves the named ones.
[[maybe_unused]] bool const isCacheKnown = AddCache([] { Part<KnownSpaces>().spaces.clear(); });

Ref<ColorSpace> ReadSpace(QorObj object) {
  SpaceReader reader;
  Ref<ColorSpace> space = reader.Read(object);
  // Comes after the reading because a loop within an alternate does not stop it. The failure also
  // keeps such a space out of the cache of From.
  Check(!reader.IsCircular());
  return space;
}

}  // namespace

Ref<ColorSpace> ColorSpace::From(QorObj object) {
  constexpr size_t kMostKept = 200;
  // Names have no need of the cache, as the thread already holds their spaces.
  if (!IsArray(object)) return ReadSpace(object);
  KnownSpaces& known = Part<KnownSpaces>();
  // Everything is dropped when the object belongs to another document, when the document changed,
  // or when there are too many spaces. The size is tested before one is added, so up to 201 can be
  // held until the next call.
  if (!known.watch.IsFor(object) || known.watch.HasChanged() || known.spaces.size() > kMostKept) {
    known.spaces.clear();
    known.watch = ObjectWatch(object);
    known.watch.AddAll();
    known.watch.Accept();
  }
  auto const found = known.spaces.find(object.value);
  if (found != known.spaces.end()) return found->second;
  // If this fails, nothing is kept, and the next call reads the object again.
  Ref<ColorSpace> const space = ReadSpace(object);
  known.spaces.emplace(object.value, space);
  return space;
}

Ref<ColorSpace> ColorSpace::Named(Atom family) {
  // CalCMYK has no space of its own and is treated as DeviceCMYK.
  if (family == Names::CalCMYK) family = Names::DeviceCMYK;
  for (Ref<ColorSpace> const& space : Part<KnownSpaces>().named) {
    if (space->Family() == family) return space;
  }
  // Families that need an array to describe them, such as ICCBased, end here too when only their
  // name is given.
  Fail(EngineError::BadArgument);
}

Ref<ColorSpace> ColorSpace::Device(int components) {
  Check(components == 1 || components == 3 || components == 4);
  return Part<KnownSpaces>().named[components == 1 ? 0 : components == 3 ? 1 : 2];
}
