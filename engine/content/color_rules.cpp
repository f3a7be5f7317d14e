#include "engine/content/color_rules.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/colour/profiles.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"

namespace {

// Colours that are to stay in black ink alone, or in the one ink that they have, besides a conversion for all others.
class KeepingInks : public ColorConversion {
 public:
  KeepingInks(Conversion then, bool keepsBlack, bool keepsGray, bool keepsPrimaries)
      : ColorConversion(then->Inputs(), 4),
        then_(std::move(then)),
        keepsBlack_(keepsBlack),
        keepsGray_(keepsGray),
        keepsPrimaries_(keepsPrimaries) {}

  void Convert(double const* colors, double* results, size_t count) const override { Run(colors, results, count, 1.0); }
  void Convert(uint8_t const* colors, uint8_t* results, size_t count) const override {
    Run(colors, results, count, uint8_t{UINT8_MAX});
  }
  void Convert(uint16_t const* colors, uint16_t* results, size_t count) const override {
    Run(colors, results, count, uint16_t{UINT16_MAX});
  }

 private:
  template <class Number>
  void Run(Number const* colors, Number* results, size_t count, Number highest) const {
    then_->Convert(colors, results, count);
    int const inputs = Inputs();
    for (size_t i = 0; i < count; i++, colors += inputs, results += 4) {
      int const used = static_cast<int>(inputs - std::count(colors, colors + inputs, Number{}));
      bool const isBlackInk = inputs == 4 && keepsBlack_ && used == (colors[3] > 0);
      bool const isPrimary = inputs == 4 && keepsPrimaries_ && used <= 1;
      if (isBlackInk || isPrimary) {
        std::copy_n(colors, 4, results);
      } else if (inputs != 4 && ((keepsBlack_ && !used) || (inputs == 1 && keepsGray_))) {
        std::fill_n(results, 3, Number{});
        results[3] = static_cast<Number>(highest - (inputs == 1 ? colors[0] : Number{}));
      }
    }
  }

  Conversion const then_;
  bool const keepsBlack_, keepsGray_, keepsPrimaries_;
};

bool IsDevice(ColorSpace const& space) {
  return space.Family() == Names::DeviceGray || space.Family() == Names::DeviceRGB ||
         space.Family() == Names::DeviceCMYK;
}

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

RenderIntent IntentOf(Atom name) {
  static Atom const kNames[] = {Names::Perceptual, Names::RelativeColorimetric, Names::Saturation,
                                Names::AbsoluteColorimetric};
  auto const found = std::find(kNames, std::end(kNames), name);
  return found == std::end(kNames) ? RenderIntent::RelativeColorimetric : static_cast<RenderIntent>(found - kNames);
}

template <class Flags>
bool Matches(Flags all, Flags any, Flags has) {
  return (has & all) == all && (any == Flags::None || (has & any) != Flags::None);
}

bool Matches(CoreColorRuleRecord const& rule, ColorSpace const& space, ColorRules::Use const& use) {
  bool const anyIntent =
      rule.intentToMatch == RenderIntent::Perceptual || rule.intentToMatch == RenderIntent::UseProfileIntent;
  bool const hasSize = use.object != ObjectAttrs::Text || (use.fontSize >= rule.minFontSize &&
                                                           (rule.maxFontSize == 0 || use.fontSize <= rule.maxFontSize));
  return Matches(rule.allAttributes, rule.anyAttributes, use.object) &&
         Matches(rule.allSpaceAttributes, rule.anySpaceAttributes, AttributesOf(space)) &&
         (anyIntent || rule.intentToMatch == IntentOf(use.state.intent)) && hasSize;
}

Ref<ColorSpace> NewSpace(QorDoc store, IccProfile const& profile) {
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::N, NewInteger({}, profile.Components()));
  QorObj const array = NewArray(store, Indirect::Yes);
  InsertItem(array, 0, NewName({}, Names::ICCBased));
  InsertItem(array, 1, NewFlateStream(store, profile.Bytes(), entries));
  return ColorSpace::From(array);
}

// The array of a Separation or DeviceN space with another name for an ink.
QorObj WithInk(QorDoc store, QorObj space, Atom ink, Atom alias) {
  QorObj const renamed = Copy(space, store, Indirect::Yes);
  if (GetName(GetItem(renamed, 1)) == ink) {
    PutItem(renamed, 1, NewName({}, alias));
  } else {
    QorObj const inks = Copy(GetItem(renamed, 1), store, Indirect::No);
    for (int32_t i = 0; i < CountItems(inks); i++) {
      if (GetName(GetItem(inks, i)) == ink) PutItem(inks, i, NewName({}, alias));
    }
    PutItem(renamed, 1, inks);
  }
  return renamed;
}

}  // namespace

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
      if (records[i].size != sizeof records[i] || records[i].action > ConvertAction::Decalibrate) {
        Fail(EngineError::BadArgument);
      }
      rules.push_back({records[i], records[i].profile ? ProfileOf(records[i].profile) : nullptr});
    }
  };
  if (record.size != sizeof record) Fail(EngineError::BadArgument);
  read(inkRules_, record.inkRules, record.inkRuleCount);
  read(rules_, record.colorRules, record.colorRuleCount);
  QorDoc const store = TemporaryStore().Handle();
  if (record.grayProfile) gray_ = NewSpace(store, *ProfileOf(record.grayProfile));
  if (record.rgbProfile) rgb_ = NewSpace(store, *ProfileOf(record.rgbProfile));
  if (record.cmykProfile) cmyk_ = NewSpace(store, *ProfileOf(record.cmykProfile));
  intents_[0] = record.grayIntent;
  intents_[1] = record.rgbIntent;
  intents_[2] = record.cmykIntent;
}

// ---- Spaces ---------------------------------------------------------------------------------------------------------

Ref<ColorSpace> ColorRules::SpaceOf(Profile const& profile) const {
  Ref<ColorSpace>& space = profiled_[profile.get()];
  return space ? space : space = NewSpace(document_.Store().Handle(), *profile);
}

ColorOutput ColorRules::OutputFor(Profile const& profile, Use const& use) const {
  ColorOutput output{profile};
  DefaultSpaces const defaults = use.state.defaults ? *use.state.defaults : DefaultSpaces();
  output.defaultGray = defaults.gray ? defaults.gray : gray_;
  output.defaultRgb = defaults.rgb ? defaults.rgb : rgb_;
  output.defaultCmyk = defaults.cmyk ? defaults.cmyk : cmyk_;
  return output;
}

ColorRules::Change ColorRules::ForSpace(Ref<ColorSpace> const& space, Use const& use) const {
  bool const hasInks = space->Family() == Names::Separation || space->Family() == Names::DeviceN;
  if (hasInks) {
    if (Change const change = ByInk(space, use); change.space) return change;
    // Marks on every plate stay there, and what leaves no marks must not leave any.
    std::vector<Atom> const inks = space->Inks();
    auto const isSpecial = [](Atom ink) { return ink == Names::All || ink == Names::None; };
    if (std::all_of(inks.begin(), inks.end(), isSpecial)) return {space, nullptr};
  }
  for (Rule const& rule : rules_) {
    if (Matches(rule.record, *space, use)) return To(rule, space, use);
  }
  return {space, nullptr};
}

ColorRules::Change ColorRules::To(Rule const& rule, Ref<ColorSpace> const& space, Use const& use) const {
  CoreColorRuleRecord const& record = rule.record;
  bool const isIcc =
      space->Family() == Names::ICCBased || space->Family() == Names::CalRGB || space->Family() == Names::CalGray;
  if (record.action == ConvertAction::Decalibrate)
    return {isIcc ? ColorSpace::Device(space->Components()) : space, nullptr};
  if (record.action == ConvertAction::Keep) return {space, nullptr};

  if (!rule.profile) Fail(EngineError::BadArgument);
  FormatOf(rule.profile->ColorSpace());  // of a family that content can have
  int const components = rule.profile->Components();
  if (rule.profile->ColorSpace() == FourCharacters("Lab ")) Refuse("Converting content to Lab");
  ColorOutput output = OutputFor(rule.profile, use);
  output.intent = record.intent;
  output.blackPointCompensation = record.blackPointCompensation;
  if (record.intent == RenderIntent::UseProfileIntent) {
    int const family = space->Components() == 1 ? 0 : space->Components() == 4 ? 2 : 1;
    output.intent = intents_[family] == RenderIntent::UseProfileIntent ? RenderIntent::Perceptual : intents_[family];
  }
  // Where the page gives the device space another meaning, colours have to say what they mean.
  Ref<ColorSpace> const& meaning = components == 1   ? output.defaultGray
                                   : components == 3 ? output.defaultRgb
                                                     : output.defaultCmyk;
  bool const isDevice = !record.embedProfile && !(use.state.defaults && meaning);
  Ref<ColorSpace> const target = isDevice ? ColorSpace::Device(components) : SpaceOf(rule.profile);
  Profile const own = IsDevice(*space) && !meaning ? space->OwnProfile() : nullptr;
  if (target->Equals(*space) && (!isDevice || own == rule.profile)) return {space, nullptr};

  Conversion conversion = space->To(output);
  constexpr ColorSpaceAttrs kPlain = ColorSpaceAttrs::Gray | ColorSpaceAttrs::Rgb | ColorSpaceAttrs::Cmyk;
  bool const keeps = record.preserveBlack || record.grayToCmyk || record.keepCmykPrimaries;
  if (components == 4 && keeps && Has(AttributesOf(*space), kPlain) && !space->IsIndexed()) {
    conversion =
        std::make_shared<KeepingInks>(conversion, record.preserveBlack, record.grayToCmyk, record.keepCmykPrimaries);
  }
  return {target, conversion};
}

// A null space when no rule is for one of its inks.
ColorRules::Change ColorRules::ByInk(Ref<ColorSpace> const& space, Use const& use) const {
  std::vector<Atom> const inks = space->Inks();
  for (Rule const& rule : inkRules_) {
    Atom const ink = rule.record.colorant, alias = rule.record.alias;
    if (std::find(inks.begin(), inks.end(), ink) == inks.end()) continue;
    if (rule.record.action == ConvertAction::Keep) return {space, nullptr};
    if (rule.record.action == ConvertAction::Convert) {
      return {ColorSpace::Device(4), space->To(OutputFor(WorkingProfile(WorkingSpace::Cmyk), use))};
    }
    if (alias == Atom::Empty || alias == Atom::None) Fail(EngineError::BadArgument);
    auto& [old, renamed] = renamed_[{space.Get(), ink}];
    if (!renamed) {
      old = space;  // which keeps its place in the map its own
      renamed = ColorSpace::From(WithInk(document_.Store().Handle(), space->Object(), ink, alias));
    }
    return {renamed, nullptr};
  }
  return {};
}

Color ColorRules::Convert(Color const& color, Use const& use) const {
  Change const change = ForSpace(color.Space(), use);
  if (change.space == color.Space()) return color;
  double converted[ColorSpace::kMostComponents];
  if (!change.conversion) return Color(change.space, color.Components(), change.space->Components());
  change.conversion->Convert(color.Components(), converted, 1);
  return Color(change.space, converted, change.space->Components());
}
