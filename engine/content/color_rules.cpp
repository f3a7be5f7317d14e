/*
 * Decides for a color space and its use which space it becomes and what conversion takes its
 * numbers there. Find leads: rules for inks come first, then the first color rule that matches,
 * through To. A spot color that neither takes keeps its inks, but its alternate goes through Find
 * again. Convert applies the answer to one color, ForGroup compares the answers for several kinds
 * of objects, and UseOf puts what the rules look at in a graphic state into a text. Remade spaces
 * are cached by address, and each entry holds the objects behind its key, so that an address
 * cannot pass to another object.
 */
#include "engine/content/color_rules.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>
#include <utility>

#include "engine/base/names.h"
#include "engine/color/profile_space.h"
#include "engine/color/sampled_function.h"
#include "engine/document/containers.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"

namespace {

// Colors that are to stay in black ink alone, or in the one ink that they have, besides a conversion for all others.
constexpr int kKeepsBlack = 1, kKeepsGray = 2, kKeepsPrimaries = 4;

// Converts the whole run first and then overwrites the results of those colors that are to be
// kept. Colors that meet no exception keep what the wrapped conversion gave.
class KeepingInks : public ConversionBy<KeepingInks> {
 public:
  // The base is initialized before `then_` takes the pointer over, so `then` can still be asked
  // for its sizes there.
  KeepingInks(Conversion then, int kept, int placeOfBlack)
      : ConversionBy(then->Inputs(), then->Outputs()),
        then_(std::move(then)),
        placeOfBlack_(placeOfBlack),
        keepsBlack_(kept & kKeepsBlack),
        keepsGray_(kept & kKeepsGray),
        keepsPrimaries_(kept & kKeepsPrimaries) {}

  template <class Number>
  void Run(Number const* colors, Number* results, size_t count) const {
    then_->Convert(colors, results, count);
    int const inputs = Inputs(), outputs = Outputs();
    for (size_t i = 0; i < count; i++, colors += inputs, results += outputs) {
      int const used = static_cast<int>(inputs - std::count(colors, colors + inputs, Number{}));
      Number const black = placeOfBlack_ < 0 ? Number{} : colors[placeOfBlack_];
      // `black > 0` counts as 1 or 0, so no ink other than black may be in use. (0, 0, 0, 0.6)
      // passes with 1 == 1, and so does a color without ink with 0 == 0. (0.2, 0, 0, 0.6) fails
      // with 2 against 1, and (0.2, 0, 0, 0) with 1 against 0.
      bool const hasInks = placeOfBlack_ >= 0, isBlackInk = hasInks && keepsBlack_ && used == (black > 0);
      if (outputs != 4) {
        // Gray and RGB count light and not ink, so the amount is turned round: 0.6 of black gives
        // 0.4 in each component when full is 1.
        if (isBlackInk) std::fill_n(results, outputs, static_cast<Number>(kFull<Number> - black));
      } else if (isBlackInk) {
        std::fill_n(results, 3, Number{});
        // One ink at most, so (0, 0.7, 0, 0) stays as it is. Four values can be copied since Keep
        // clears this flag for Separation and DeviceN spaces, whose colors may have fewer.
        results[3] = black;
      } else if (hasInks && keepsPrimaries_ && used <= 1) {
        std::copy_n(colors, 4, results);
      } else if (!hasInks && ((keepsBlack_ && !used) || (inputs == 1 && keepsGray_))) {
        std::fill_n(results, 3, Number{});
        results[3] = static_cast<Number>(kFull<Number> - (inputs == 1 ? colors[0] : Number{}));
      }
    }
  }

 private:
  Conversion const then_;
  int const placeOfBlack_;  // among the inks of a color; -1 when it has none
  bool const keepsBlack_, keepsGray_, keepsPrimaries_;
};

bool IsDevice(ColorSpace const& space) {
  return space.Family() == Names::DeviceGray || space.Family() == Names::DeviceRGB ||
         space.Family() == Names::DeviceCMYK;
}

// An indexed space has the attributes of its base besides its own, so a rule for RGB also finds a
// palette of RGB colors. Lab has to leave before components are counted, or its three would make
// it RGB.
ColorSpaceAttrs AttributesOf(ColorSpace const& space) {
  if (space.Family() == Names::Separation) return ColorSpaceAttrs::Separation;
  if (space.Family() == Names::DeviceN) return ColorSpaceAttrs::DeviceN;
  if (space.IsIndexed()) return ColorSpaceAttrs::Indexed | AttributesOf(*space.Base());
  ColorSpaceAttrs const kind = IsDevice(space) ? ColorSpaceAttrs::Device : ColorSpaceAttrs::Calibrated;
  if (space.Family() == Names::Lab) return kind | ColorSpaceAttrs::Lab;
  int const components = space.Components();
  return kind | (components == 1   ? ColorSpaceAttrs::Gray
                 : components == 3 ? ColorSpaceAttrs::Rgb
                                   : ColorSpaceAttrs::Cmyk);
}

// The index of black within a color, or -1. CMYK has it at 3; a DeviceN space of Cyan and Black
// has it at 1.
int PlaceOfBlack(ColorSpace const& space) {
  if (Has(AttributesOf(space), ColorSpaceAttrs::Cmyk)) return 3;
  std::vector<Atom> const inks = space.Inks();
  auto const found = std::find(inks.begin(), inks.end(), Names::Black);
  return found == inks.end() ? -1 : static_cast<int>(found - inks.begin());
}

// The position of a name is cast to the enumeration, so the array must stay in the order of its
// values. Names that are not in it count as RelativeColorimetric.
RenderIntent IntentOf(Atom name) {
  static Atom const kNames[] = {Names::Perceptual, Names::RelativeColorimetric, Names::Saturation,
                                Names::AbsoluteColorimetric};
  auto const found = std::find(kNames, std::end(kNames), name);
  return found == std::end(kNames) ? RenderIntent::RelativeColorimetric : static_cast<RenderIntent>(found - kNames);
}

// `all` needs each of its bits and `any` at least one, but None asks for nothing. With Device in
// `all` and Gray and Rgb in `any`, device RGB matches and device CMYK does not.
template <class Flags>
bool Matches(Flags all, Flags any, Flags has) {
  return (has & all) == all && (any == Flags::None || (has & any) != Flags::None);
}

// Whether gray stays what it is, as between the profiles of most cameras and screens, so that pictures can keep their
// data.
bool KeepsGrays(ColorConversion const& conversion) {
  if (conversion.Inputs() != 1 || conversion.Outputs() != 1) return false;
  // Tries 17 evenly spaced grays and gives up at the first that moves by more than one step of 8
  // bits. The middle one, 0.5, has to come back between about 0.496 and 0.504.
  constexpr int kSteps = 16;
  constexpr double kSame = 1 / 255.0;
  for (int i = 0; i <= kSteps; i++) {
    double const before[ColorSpace::kMostComponents] = {i / double{kSteps}};
    double after[ColorSpace::kMostComponents];
    conversion.Convert(before, after, 1);
    if (std::abs(after[0] - before[0]) > kSame) return false;
  }
  return true;
}

// Device colors are none where the page or form says what they look like.
bool HasDefault(ColorSpace const& space, GraphicState const& state) {
  if (!IsDevice(space) || !state.defaults) return false;
  return bool(state.defaults->Of(space.Components()));
}

bool Matches(CoreColorRuleRecord const& rule, ColorSpace const& space, ColorRules::Use const& use) {
  ColorSpaceAttrs attributes = AttributesOf(space);
  // Where the page has a default for RGB, a rule that asks for Device passes DeviceRGB by, and one
  // that asks for Calibrated finds it. For a palette, the default of its base counts.
  if (HasDefault(space.IsIndexed() ? *space.Base() : space, use.state)) {
    attributes = (attributes & ~ColorSpaceAttrs::Device) | ColorSpaceAttrs::Calibrated;
  }
  // Two values mean that the intent does not matter, so a rule cannot ask for perceptual colors
  // alone.
  bool const anyIntent =
      rule.intentToMatch == RenderIntent::Perceptual || rule.intentToMatch == RenderIntent::UseProfileIntent;
  // Sizes are compared for text only, and both limits are included. A maximum of 0 means no upper
  // limit: from 8 to 0 takes 12 but not 6.
  bool const hasSize = use.object != ObjectAttrs::Text || (use.fontSize >= rule.minFontSize &&
                                                           (rule.maxFontSize == 0 || use.fontSize <= rule.maxFontSize));
  return Matches(rule.allAttributes, rule.anyAttributes, use.object) &&
         Matches(rule.allSpaceAttributes, rule.anySpaceAttributes, attributes) &&
         (anyIntent || rule.intentToMatch == IntentOf(use.state.intent)) && hasSize;
}

// Puts others in place of the spaces in which a DeviceN space describes each of its inks alone. `change` gets the name
// and the space, and answers both.
template <class Procedure>
void ChangeColorants(QorDoc store, QorObj space, Procedure change) {
  // `space` itself is changed, so callers pass a copy. Item 4 holds the attributes of a DeviceN
  // array; where there are none, as in a Separation array, nothing happens.
  QorObj const attributes = GetItem(space, 4), colorants = GetEntry(attributes, Names::Colorants);
  if (!IsDictionary(colorants)) return;
  QorObj const newAttributes = Copy(attributes, store, Indirect::No), all = NewDictionary({});
  // The entries go into a new dictionary, since names may change and the old one is still being
  // enumerated.
  EnumerateEntries(colorants, [&](QorObj ink, QorObj object) {
    auto const [name, changed] = change(GetName(ink), object);
    PutEntry(all, name, changed);
    return true;
  });
  PutEntry(newAttributes, Names::Colorants, all);
  PutItem(space, 4, newAttributes);
}

using InkNames = std::map<Atom, Atom>;  // new ones by old ones

// The array of a Separation or DeviceN space with other names for its inks.
QorObj Renamed(QorDoc store, QorObj space, InkNames const& names) {
  auto const rename = [&](Atom ink) {
    auto const found = names.find(ink);
    return found == names.end() ? ink : found->second;
  };
  QorObj const renamed = Copy(space, store, Indirect::Yes), old = GetItem(renamed, 1);
  // A Separation array has one name here, while DeviceN has an array of names.
  if (!IsArray(old)) {
    PutItem(renamed, 1, NewName({}, rename(GetName(old))));
    return renamed;
  }
  QorObj const inks = NewArray({});
  std::set<Atom> seen;
  for (int32_t i = 0; i < CountItems(old); i++) {
    Atom const ink = rename(GetName(GetItem(old, i)));
    // Giving A the name of B in a mixture of A and B would leave two components for one plate.
    // None may be repeated, as it stands for no plate.
    if (ink != Names::None && !seen.insert(ink).second) Refuse("Giving the same name to inks that are mixed");
    Append(inks, NewName({}, ink));
  }
  PutItem(renamed, 1, inks);
  // The colorants are found by the names of the inks, so their keys and the spaces under them have
  // to change together with the list above.
  ChangeColorants(store, renamed, [&](Atom ink, QorObj alone) {
    bool const isOneInk = TypeOf(GetItem(alone, 1)) == ObjectType::Name;  // and not a mixture that leads back here
    return std::pair(rename(ink), isOneInk ? Renamed(store, alone, names) : alone);
  });
  return renamed;
}

}  // namespace

// Makes a list of one rule, whose conditions stay as the record starts out. There are no rules for
// inks and no default profiles then.
ColorRules::ColorRules(Document& document, Profile profile, RenderIntent intent, bool blackPointCompensation)
    : document_(document) {
  Rule rule{{}, std::move(profile)};
  rule.record.action = ConvertAction::Convert;
  rule.record.intent = intent;
  rule.record.blackPointCompensation = blackPointCompensation;
  rules_.push_back(std::move(rule));
}

ColorRules::ColorRules(Document& document, CoreColorConvertRecord const& record) : document_(document) {
  auto const read = [](std::vector<Rule>& rules, CoreColorRuleRecord const* records, uint32_t count) {
    if (count && !records) Fail(EngineError::BadArgument);
    for (uint32_t i = 0; i < count; i++) {
      // The size in each record has to be that of this build's structure, or the array would be
      // read at wrong places.
      if (records[i].size != sizeof records[i] || records[i].action > ConvertAction::Decalibrate) {
        Fail(EngineError::BadArgument);
      }
      rules.push_back({records[i], records[i].profile ? ProfileOf(records[i].profile) : nullptr});
      // The rule now holds the profile itself. The handle is cleared because the comparison below
      // looks at the bytes of the record, and two handles may stand for one profile.
      rules.back().record.profile = {};
    }
  };
  if (record.size != sizeof record) Fail(EngineError::BadArgument);
  read(inkRules_, record.inkRules, record.inkRuleCount);
  read(rules_, record.colorRules, record.colorRuleCount);
  QorDoc const store = TemporaryStore().Handle();
  CoreProfile const profiles[] = {record.grayProfile, record.rgbProfile, record.cmykProfile};
  ColorFormat const formats[] = {ColorFormat::Gray, ColorFormat::Rgb, ColorFormat::Cmyk};
  Ref<ColorSpace>* const spaces[] = {&meanings_.gray, &meanings_.rgb, &meanings_.cmyk};
  // Gray, RGB and CMYK have the places 0, 1 and 2 here, in `profiles_` and in `intents_`.
  // IntentFor relies on the same order.
  for (int i = 0; i < 3; i++) {
    if (!profiles[i]) continue;
    profiles_[i] = ProfileOf(profiles[i]);
    if (FormatOf(profiles_[i]->ColorSpace()) != formats[i]) {
      Fail(EngineError::BadArgument, "A default profile is one for other colors.");
    }
    *spaces[i] = SpaceOfProfile(store, profiles_[i]);
  }
  intents_[0] = record.grayIntent;
  intents_[1] = record.rgbIntent;
  intents_[2] = record.cmykIntent;
}

// Profiles are compared by address, so the same bytes read twice make different rules. The
// document and the caches do not take part, as they have no say in what the rules ask for.
bool ColorRules::operator==(ColorRules const& other) const {
  auto const isSame = [](Rule const& a, Rule const& b) {
    return a.profile == b.profile && std::memcmp(&a.record, &b.record, sizeof a.record) == 0;
  };
  auto const areSame = [&](std::vector<Rule> const& a, std::vector<Rule> const& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), isSame);
  };
  return workingSpaceChanges_ == other.workingSpaceChanges_ && areSame(inkRules_, other.inkRules_) &&
         areSame(rules_, other.rules_) && std::equal(profiles_, profiles_ + 3, other.profiles_) &&
         std::equal(intents_, intents_ + 3, other.intents_);
}

// ---- Spaces ---------------------------------------------------------------------------------------------------------

Ref<ColorSpace> ColorRules::SpaceOf(Profile const& profile) const {
  // One space serves all uses of a profile, so they share one object in the document. The bare
  // address is enough as a key because the profiles that To passes are held by `rules_`.
  Ref<ColorSpace>& space = profiled_[profile.get()];
  return space ? space : space = SpaceOfProfile(document_.Store().Handle(), profile);
}

// What the page says about device colors goes before the default profiles of the record. If it
// only has a default for RGB, gray and CMYK still get theirs from `meanings_`.
ColorOutput ColorRules::OutputFor(Profile const& profile, Use const& use) const {
  ColorOutput output{profile};
  if (use.state.defaults) output.defaults = *use.state.defaults;
  if (!output.defaults.gray) output.defaults.gray = meanings_.gray;
  if (!output.defaults.rgb) output.defaults.rgb = meanings_.rgb;
  if (!output.defaults.cmyk) output.defaults.cmyk = meanings_.cmyk;
  return output;
}

RenderIntent ColorRules::IntentFor(CoreColorRuleRecord const& record, ColorSpace const& space) const {
  if (record.intent != RenderIntent::UseProfileIntent) return record.intent;
  // The choice goes by the components of the source: 1 is gray, 4 is CMYK, and all other counts
  // take the intent for RGB, a mixture of two inks among them.
  RenderIntent const own = intents_[space.Components() == 1 ? 0 : space.Components() == 4 ? 2 : 1];
  return own == RenderIntent::UseProfileIntent ? RenderIntent::Perceptual : own;
}

// `isAlone` is false when the space is the alternate of a spot color, and To then makes fewer
// exceptions for black and single inks.
ColorRules::Change ColorRules::Find(Ref<ColorSpace> const& space, Use const& use, bool isAlone) const {
  Atom const family = (space->IsIndexed() ? space->Base() : space)->Family();
  bool const hasInks = family == Names::Separation || family == Names::DeviceN;
  bool isSpecial = false;
  if (hasInks) {
    if (Change const change = ByInk(space, use); change.space) return change;
    // Marks on every plate stay there, and what leaves no marks must not leave any.
    std::vector<Atom> const inks = space->Inks();
    isSpecial = std::all_of(inks.begin(), inks.end(), [](Atom ink) { return ink == Names::All || ink == Names::None; });
  }
  // The first match ends the search, so narrow rules have to stand before broad ones.
  for (Rule const& rule : rules_) {
    if (!isSpecial && Matches(rule.record, *space, use)) return To(rule, space, use, isAlone);
  }
  return {hasInks ? WithAlternate(space, use) : space, nullptr};
}

ColorRules::Change ColorRules::To(Rule const& rule, Ref<ColorSpace> const& space, Use const& use, bool isAlone) const {
  CoreColorRuleRecord const& record = rule.record;
  // A change with a space but no conversion means that the numbers stay as they are and only the
  // space around them is replaced.
  if (record.action == ConvertAction::Decalibrate) return {WithoutProfile(space), nullptr};
  if (record.action == ConvertAction::Keep) return {space, nullptr};

  if (!rule.profile) Fail(EngineError::BadArgument);
  FormatOf(rule.profile->ColorSpace());  // of a family that content can have
  int const components = rule.profile->Components();
  if (rule.profile->ColorSpace() == FourCharacters("Lab ")) Refuse("Converting content to Lab");
  ColorOutput output = OutputFor(rule.profile, use);
  output.intent = IntentFor(record, *space);
  output.blackPointCompensation = record.blackPointCompensation;
  // Where the page gives the device space another meaning, colors have to say what they mean.
  Ref<ColorSpace> const& meaning = output.defaults.Of(components);
  bool const isDevice = !record.embedProfile && !(use.state.defaults && meaning);
  Ref<ColorSpace> const target = isDevice ? ColorSpace::Device(components) : SpaceOf(rule.profile);
  // A device space is known to have the profile of the rule only while nothing gives the target's
  // device space another meaning.
  Profile const own = IsDevice(*space) && !meaning ? space->OwnProfile() : nullptr;
  // Nothing to do when the space is the target already. For a device target the profile must agree
  // too, since DeviceCMYK for one press and for another are equal as spaces but not as colors.
  if (target->Equals(*space) && (!isDevice || own == rule.profile)) return {space, nullptr};

  // For the alternate of a spot color, only the exception for gray remains.
  int const kept = (record.preserveBlack && isAlone ? kKeepsBlack : 0) | (record.grayToCmyk ? kKeepsGray : 0) |
                   (record.keepCmykPrimaries && isAlone ? kKeepsPrimaries : 0);
  // Without inks, black ink alone becomes a gray as dark as it says: by its profile, it is never black.
  bool const keeps = components == 4 ? kept : (kept & kKeepsBlack) && PlaceOfBlack(*space) >= 0;
  Conversion conversion = keeps ? Keep(kept, space, output) : space->To(output);
  // Gray numbers that would hardly move are kept and just get the target space. The components of
  // an indexed space are places in a palette, so this test says nothing about them.
  if (!space->IsIndexed() && KeepsGrays(*conversion)) return {target, nullptr};
  return {target, std::move(conversion)};
}

Ref<ColorSpace> ColorRules::WithoutProfile(Ref<ColorSpace> const& space) const {
  ColorSpace const& plain = space->IsIndexed() ? *space->Base() : *space;
  // Other spaces come back unchanged. Lab is among them, as no device space takes its numbers.
  bool const hasProfile =
      plain.Family() == Names::ICCBased || plain.Family() == Names::CalRGB || plain.Family() == Names::CalGray;
  if (!hasProfile) return space;
  Ref<ColorSpace> const device = ColorSpace::Device(plain.Components());
  if (!space->IsIndexed()) return device;
  Remade& remade = remade_[{space.Get(), Atom::None, nullptr}];
  // Only the base is replaced, so the palette keeps its numbers and they are read as device colors
  // from now on.
  if (!remade.changed) remade = {space, {}, WithInks(space, device->Object())};
  return remade.changed;
}

Conversion ColorRules::Keep(int kept, Ref<ColorSpace> const& space, ColorOutput const& output) const {
  constexpr ColorSpaceAttrs kPlain =
      ColorSpaceAttrs::Gray | ColorSpaceAttrs::Rgb | ColorSpaceAttrs::Cmyk | ColorSpaceAttrs::Lab;
  int const placeOfBlack = PlaceOfBlack(*space);
  if (!Has(AttributesOf(*space), kPlain)) {  // of spot colors, black alone can be kept
    kept &= kKeepsBlack;
    if (!kept || placeOfBlack < 0) return space->To(output);
  }
  ColorSpace const& plain = space->IsIndexed() ? *space->Base() : *space;
  // For a palette the conversion starts from the base, because black and single inks can be told
  // from its colors but not from an index.
  Conversion const changing = plain.To(output);
  // The entry holds the space and the conversion whose addresses are in the key. It is found again
  // only if `To` answers the same conversion object.
  Keeping& keeping = keeping_[{space.Get(), changing.get(), kept}];
  if (!keeping.conversion) {
    keeping = {space, changing, std::make_shared<KeepingInks>(changing, kept, placeOfBlack)};
    if (space->IsIndexed()) {
      // Puts the palette in front, so that callers can pass indexes as they do for other
      // conversions of this space.
      keeping.conversion = ThroughPalette(space->Palette(), plain.ComponentLimits(), keeping.conversion);
    }
  }
  return keeping.conversion;
}

// What spot colors look like where there is no such ink follows the rules for that space.
Ref<ColorSpace> ColorRules::WithAlternate(Ref<ColorSpace> const& space, Use const& use) const {
  Ref<ColorSpace> const& inks = space->IsIndexed() ? space->Base() : space;
  Ref<ColorSpace> const& alternate = inks->Base();
  Change const change = Find(alternate, use, false);
  Remade& remade = remade_[{space.Get(), Atom::None, change.conversion.get()}];
  if (remade.changed) return remade.changed;
  // The unchanged space goes in as the answer first, so the returns below leave it cached, also
  // after a failure. `remade` is used again after `changeAlone` may have added entries, so the
  // container must keep references valid.
  remade = {space, change.conversion, space};
  auto const changeAlone = [&](Atom ink, QorObj object) {
    Ref<ColorSpace> alone;
    // A colorant that cannot be read, or that is no Separation, stays as it is and does not spoil
    // the others.
    bool const isInk = Attempt([&] { alone = ColorSpace::From(object); }) && alone->Family() == Names::Separation;
    return std::pair(ink, isInk ? WithAlternate(alone, use)->Object() : object);
  };
  QorObj const colorants = GetEntry(GetItem(inks->Object(), 4), Names::Colorants);
  // Looks for a change before anything is copied, so an untouched space keeps its object. The
  // colorants are asked again later, but their answers are cached by then.
  bool const keepsAll =
      change.Keeps(alternate) &&
      EnumerateEntries(IsDictionary(colorants) ? colorants : QorObj(),
                       [&](QorObj ink, QorObj object) { return changeAlone(GetName(ink), object).second == object; });
  if (keepsAll) return space;
  QorDoc const store = document_.Store().Handle();
  QorObj tint;
  bool const isGood = Attempt([&] {  // else nobody sees the alternate anyway
    // Without a conversion the old function still gives the right numbers, and only the alternate
    // space is replaced.
    if (!change.conversion) return;
    std::shared_ptr<Function const> const old = Function::From(GetItem(inks->Object(), 3));
    // The buffers below are sized by these counts. When they do not fit, the failure ends the
    // attempt and the space stays unchanged.
    if (old->Inputs() != inks->Components() || old->Outputs() != alternate->Components()) Fail(EngineError::BadObject);
    // Goes from amounts of ink to the old alternate and from there through the conversion. Two
    // samples with an old alternate of three components need six numbers in between.
    auto const evaluate = [&](double const* amounts, double* colors, size_t count) {
      std::vector<double> between(count * old->Outputs());
      old->Evaluate(amounts, between.data(), count);
      change.conversion->Convert(between.data(), colors, count);
    };
    tint = NewSampledFunction(store, inks->ComponentLimits(), change.space->ComponentLimits(), evaluate);
  });
  if (!isGood) return space;
  QorObj const changed = Copy(inks->Object(), store, Indirect::Yes);
  // In these arrays, item 2 is the alternate space and item 3 the function that leads to it. They
  // have to change together, as the new function gives numbers for the new space.
  PutItem(changed, 2, change.space->Object());
  if (tint) PutItem(changed, 3, tint);
  ChangeColorants(store, changed, changeAlone);
  return remade.changed = WithInks(space, changed);
}

// With another object for its inks, which may lie behind indexes.
Ref<ColorSpace> ColorRules::WithInks(Ref<ColorSpace> const& space, QorObj inks) const {
  if (!space->IsIndexed()) return ColorSpace::From(inks);
  QorObj const indexed = Copy(space->Object(), document_.Store().Handle(), Indirect::Yes);
  // Item 1 of an indexed array is its base. The palette stays, so the new base must have as many
  // components as the old one.
  PutItem(indexed, 1, inks);
  return ColorSpace::From(indexed);
}

// A null space when no rule is for one of its inks. The first one for an ink decides, but what is mixed with an ink
// that becomes process colors does so, too.
ColorRules::Change ColorRules::ByInk(Ref<ColorSpace> const& space, Use const& use) const {
  std::vector<Atom> const inks = space->Inks();
  InkNames names;
  bool isKept = false, isRenamed = false;
  for (Rule const& rule : inkRules_) {
    Atom const ink = rule.record.colorant, alias = rule.record.alias;
    // An ink in `names` has been decided by an earlier rule.
    if (std::find(inks.begin(), inks.end(), ink) == inks.end() || names.count(ink)) continue;
    // Converting ends the search and takes the whole space to CMYK, even if another ink has been
    // given an alias before. Once an ink is kept this no longer applies, and the ink of this rule
    // is noted as kept too.
    if (rule.record.action == ConvertAction::Convert && !isKept) {
      return {ColorSpace::Device(4), space->To(OutputFor(WorkingProfile(WorkingSpace::Cmyk), use))};
    }
    if (rule.record.action != ConvertAction::Decalibrate) {
      names[ink] = ink;
      isKept = true;
      continue;
    }
    // The last two would print on all plates or on none.
    for (Atom const none : {Atom::Empty, Atom::None, Names::All, Names::None}) {
      if (alias == none) Fail(EngineError::BadArgument, "An ink needs a name of its own.");
    }
    names[ink] = alias;
    isRenamed = true;
  }
  // Kept inks answer the space itself and not null, which stops Find from trying the color rules
  // or changing the alternate.
  if (!isRenamed) return {names.empty() ? Ref<ColorSpace>() : space, nullptr};
  // The names follow from the space and the rules for inks alone, so the space is enough as a key.
  // Atom::Empty keeps these entries apart from those of WithAlternate, which have Atom::None.
  Remade& remade = remade_[{space.Get(), Atom::Empty, nullptr}];
  if (!remade.changed) {
    Ref<ColorSpace> const& old = space->IsIndexed() ? space->Base() : space;
    remade = {space, {}, WithInks(space, Renamed(document_.Store().Handle(), old->Object(), names))};
  }
  return {remade.changed, nullptr};
}

Color ColorRules::Convert(Color const& color, Use const& use) const {
  Change const change = Find(color.Space(), use, true);
  if (change.Keeps(color.Space())) return color;
  double converted[ColorSpace::kMostComponents];
  // The numbers are passed on untouched under the new space.
  if (!change.conversion) return Color(change.space, color.Components(), change.space->Components());
  change.conversion->Convert(color.Components(), converted, 1);
  // Profiles leave traces of ink in what is white. No device tells colors as fine as this.
  constexpr double kSteps = 1000;
  int const count = change.space->Components();
  // Rounds to thousandths: 0.0004 becomes 0 and leaves no ink, 0.4567 becomes 0.457.
  std::for_each_n(converted, count, [](double& component) { component = std::round(component * kSteps) / kSteps; });
  return Color(change.space, converted, count);
}

// A group may hold all kinds of objects, so its space changes only if the rules agree for all four
// tried here. When pictures go to CMYK and text stays RGB, the group keeps its space.
Ref<ColorSpace> ColorRules::ForGroup(Ref<ColorSpace> const& space, GraphicState const& state) const {
  // A group has no font size, but rules with limits need one to be compared with.
  constexpr double kUsualSize = 12;
  Ref<ColorSpace> common;
  for (ObjectAttrs const object : {ObjectAttrs::Image, ObjectAttrs::Text, ObjectAttrs::LineArt, ObjectAttrs::Shading}) {
    Ref<ColorSpace> const changed = ForSpace(space, {object, state, kUsualSize}).space;
    if (common && !changed->Equals(*common)) return space;
    common = changed;
  }
  return common;
}

std::string ColorRules::UseOf(GraphicState const& state) const {
  std::string use;
  if (state.defaults) {
    for (Ref<ColorSpace> const& space : {state.defaults->gray, state.defaults->rgb, state.defaults->cmyk}) {
      // A dash holds the place of a missing default, so that one for gray cannot be taken for one
      // for RGB. With an object of value 12 for gray alone, this gives "12 - - ".
      use += space ? std::to_string(KnownAs(space).value) + ' ' : "- ";
    }
  }
  auto const any = [this](auto&& asks) { return std::any_of(rules_.begin(), rules_.end(), asks); };
  // Intent and scale are added only if a rule may look at them. Otherwise states that differ in
  // nothing else would get different texts for the same answers.
  if (any([](Rule const& rule) { return rule.record.intentToMatch != RenderIntent::Perceptual; })) {
    use += AtomText(state.intent);
  }
  if (any([](Rule const& rule) { return rule.record.minFontSize > 0 || rule.record.maxFontSize > 0; })) {
    // The scale is part of it because the size of text depends on the matrix as well as on the
    // font size.
    use += ' ' + std::to_string(state.matrix.MeanScale());
  }
  return use;
}

// Each page may have an array of its own for the same space.
QorObj ColorRules::KnownAs(Ref<ColorSpace> const& space) const {
  constexpr size_t kMostKnown = 16;
  // The address is compared first, which spares the comparison of contents for a space that is
  // already known.
  auto const isSame = [&](Ref<ColorSpace> const& known) { return known == space || known->Equals(*space); };
  auto const found = std::find_if(defaults_.begin(), defaults_.end(), isSame);
  if (found != defaults_.end()) return (*found)->Object();
  // With 16 spaces known, the oldest makes room. If it comes again, it is added anew with the
  // object it has then.
  if (defaults_.size() == kMostKnown) defaults_.erase(defaults_.begin());
  defaults_.push_back(space);
  return space->Object();
}
