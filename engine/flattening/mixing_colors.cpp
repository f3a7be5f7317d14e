#include "engine/flattening/mixing_colors.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "engine/base/names.h"
#include "engine/color/profile_space.h"
#include "engine/color/profiles.h"
#include "engine/content/color_rules.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"

namespace {

QorObj NamesOf(std::vector<Ink> const& inks) {
  QorObj const names = NewArray({});
  for (Ink const& ink : inks) InsertItem(names, CountItems(names), NewName({}, ink.name));
  return names;
}

std::vector<Ink> ProcessInks() {
  std::vector<Ink> inks;
  for (Atom const name : {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black}) {
    Ink ink{name, true};
    ink.cmyk[inks.size()] = 1;
    inks.push_back(ink);
  }
  return inks;
}

// How much CMYK there is in a tint: a t^3 + b t^2 + c t for each component.
struct TintCurve {
  double a = 0, b = 0, c = 0;
};
std::array<TintCurve, 4> CurvesOf(Ink const& ink, Profile const& cmyk) {
  std::array<TintCurve, 4> curves;
  for (int k = 0; k < 4; k++) curves[k].c = ink.cmyk[k];
  if (!ink.space) return curves;
  double const tints[] = {1.0 / 3, 2.0 / 3, 1};
  double colors[3][4];
  ink.space->To({cmyk})->Convert(tints, colors[0], 3);
  auto const round = [](double number) { return std::round(number * 1e6) / 1e6; };
  for (int k = 0; k < 4; k++) {  // through 0 and these three
    double const low = colors[0][k], high = colors[1][k], full = colors[2][k];
    curves[k] = {round((27 * (low - high) + 9 * full) / 2), round((-45 * low + 36 * high - 9 * full) / 2),
                 round(9 * low - 4.5 * high + full)};
  }
  return curves;
}

// What all inks together look like in CMYK, for where a press lacks some: each ink adds its own to the others.
QorObj TintOf(QorDoc store, std::vector<Ink> const& inks, Profile const& cmyk) {
  size_t const count = inks.size();
  std::vector<std::array<TintCurve, 4>> curves;
  for (Ink const& ink : inks) curves.push_back(CurvesOf(ink, cmyk));
  std::string program = "{";
  for (size_t k = 0; k < 4; k++) {
    program += "0 ";
    for (size_t i = 0; i < count; i++) {
      auto const [a, b, c] = curves[i][k];
      if (a == 0 && b == 0 && c == 0) continue;
      // A number of more than 16 characters ends the program for some readers, which lack the whole picture then.
      // The inks stand below the results that are there already.
      program += std::to_string(count - i + k) + " index ";
      if (a != 0 || b != 0) {
        program +=
            "dup " + SpellNumber(a) + " mul " + SpellNumber(b) + " add 1 index mul " + SpellNumber(c) + " add mul add ";
      } else {
        program += SpellNumber(c) + " mul add ";
      }
    }
  }
  program += std::to_string(count + 4) + " 4 roll";
  for (size_t i = 0; i < count; i++) program += " pop";
  program += "}";
  std::vector<double> domain;
  for (size_t i = 0; i < count; i++) domain.insert(domain.end(), {0, 1});
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::FunctionType, NewInteger({}, 4));
  PutEntry(entries, Names::Domain, NewNumbers({}, domain));
  PutEntry(entries, Names::Range, NewNumbers({}, {0, 1, 0, 1, 0, 1, 0, 1}));
  return NewFlateStream(store, program, entries);
}

bool IsBlackInk(ColorSpace const& space) {
  return space.Family() == Names::Separation && space.Inks() == std::vector<Atom>{Names::Black};
}

bool HasDefaultSpaces(Document& document, QorObj page) {
  QorObj const spaces = GetEntry(document.Part<Pages>().Attribute(page, Names::Resources), Names::ColorSpace);
  return HasEntry(spaces, Names::DefaultRGB) || HasEntry(spaces, Names::DefaultCMYK) ||
         HasEntry(spaces, Names::DefaultGray);
}

}  // namespace

Ink BlackInk() { return ProcessInks().back(); }

SeenColors ColorsOf(ColorSpace const& space, bool isShadow) {
  if (space.IsIndexed() || space.IsPattern())
    return space.Base() ? ColorsOf(*space.Base(), isShadow) : SeenColors::None;
  if (isShadow && IsBlackInk(space)) return SeenColors::Black;
  if (space.Family() == Names::Separation || space.Family() == Names::DeviceN) {
    return SeenColors::Cmyk | SeenColors::Spots;
  }
  return space.Components() == 4 ? SeenColors::Cmyk : space.Components() == 3 ? SeenColors::Rgb : SeenColors::None;
}

SeenColors ColorsOf(Color const& color, bool isShadow) {
  ColorSpace const& space = *color.Space();
  if (!color.Pattern()) {
    double const* const inks = color.Components();
    bool const isPaper =
        ColorsOf(space, false) == SeenColors::Cmyk && std::all_of(inks, inks + 4, std::logical_not<>());
    if (isPaper) return SeenColors::None;
    bool const isBlack = isShadow && space.Family() == Names::DeviceCMYK && !inks[0] && !inks[1] && !inks[2];
    return isBlack ? SeenColors::Black : ColorsOf(space, isShadow);
  }
  if (!color.Pattern()->IsShading()) return ColorsOf(space, isShadow) | SeenColors::Tiles;
  SeenColors seen = SeenColors::Tiles;
  Attempt([&] {
    QorObj const shading = GetEntry(color.Pattern()->Object(), Names::Shading);
    seen = ColorsOf(*ColorSpace::From(GetEntry(shading, Names::ColorSpace)), isShadow);
  });
  return seen;
}

ColorOutput MixingColors::Output() const {
  ColorOutput output;
  output.profile = profile;
  output.blackPointCompensation = HasBlackOfScreens(profile);  // as what is written will be shown
  return output;
}

MixingColors const& PageColors::For(QorObj page, SeenColors seen) {
  auto const [known, isNew] = known_.try_emplace({page.value, seen});
  if (isNew) known->second = Make(page, seen);
  return known->second;
}

MixingColors PageColors::Make(QorObj page, SeenColors seen) const {
  MixingColors colors;
  int mixed = 0;
  QorObj const space = GetEntry(GetEntry(page, Names::Group), Names::CS);
  if (!IsNull(space)) Attempt([&] { mixed = ColorSpace::From(space)->Components(); });
  bool const hasRgb = Has(seen, SeenColors::Rgb),
             hasCmyk = Has(seen, SeenColors::Cmyk) || (mixed == 4 && Has(seen, SeenColors::BlackEdges)),
             isCmyk = hasCmyk || (Has(seen, SeenColors::Black) && !hasRgb);
  colors.isRgbAlone = hasRgb && !hasCmyk && !Has(seen, SeenColors::Tiles);
  if (mixed == 4 ? !colors.isRgbAlone : isCmyk && mixed == 0) colors.format = PageBitmap::Cmyk;
  if (profile_) {
    colors.format = profile_->Components() == 4 ? PageBitmap::Cmyk : PageBitmap::Rgb;
    colors.profile = profile_;
  }
  if (keepsSpots_ && Has(seen, SeenColors::Spots)) {
    colors.inks = ProcessInks();
    for (Ink const& ink : InksOf(document_, page)) {
      if (!ink.isProcess) colors.inks.push_back(ink);
    }
    if (colors.inks.size() > ColorSpace::kMostComponents) Refuse("Flattening what is printed with so many inks");
    if (colors.inks.size() == 4) colors.inks.clear();
  }
  if (!colors.inks.empty()) {
    colors.format = PageBitmap::Inks;
    if (colors.profile && colors.profile->Components() != 4) colors.profile = nullptr;
  }
  colors.hasInks = isCmyk && colors.format != PageBitmap::Rgb;
  colors.isNamed = colors.profile || HasDefaultSpaces(document_, page);
  if (!colors.profile) {
    colors.profile = WorkingProfile(colors.format == PageBitmap::Rgb ? WorkingSpace::Rgb : WorkingSpace::Cmyk);
  }
  return colors;
}

QorObj PageColors::SpaceOf(MixingColors const& colors, std::vector<Ink> const& inks) {
  if (!colors.isNamed && inks.empty()) return ColorSpace::Device(colors.profile->Components())->Object();
  if (inks.size() == 1 && inks[0].space) return inks[0].space->Object();
  std::string key = std::to_string(colors.isNamed ? reinterpret_cast<uintptr_t>(colors.profile.get()) : 0);
  for (Ink const& ink : inks) key += '/' + std::string(AtomText(ink.name));
  QorObj& space = spaces_[key];
  if (space) return space;
  QorDoc const store = document_.Store().Handle();
  if (inks.empty()) return space = SpaceOfProfile(store, colors.profile)->Object();
  QorObj const process = SpaceOf(colors, {});
  QorObj const tint = TintOf(store, inks, colors.profile);
  if (inks.size() == 1) {
    return space = NewArray(store, Indirect::Yes,
                            {NewName({}, Names::Separation), NewName({}, inks[0].name), process, tint});
  }
  return space = NewArray(store, Indirect::Yes, {NewName({}, Names::DeviceN), NamesOf(inks), process, tint});
}

Color PageColors::ColorOf(MixingColors const& colors, uint8_t const* pixel) {
  std::vector<double> amounts(pixel, pixel + colors.Components());
  for (double& amount : amounts) amount /= 255;
  auto const make = [](Ref<ColorSpace> const& space, std::vector<double> const& values) {
    return Color(space, values.data(), values.size());
  };
  bool const isGray = !colors.isNamed && amounts.size() == 3 && amounts[0] == amounts[1] && amounts[1] == amounts[2];
  if (isGray) return make(ColorSpace::Device(1), {amounts[0]});
  bool const hasSpots =
      std::any_of(pixel + std::min<size_t>(4, amounts.size()), pixel + amounts.size(), [](uint8_t ink) { return ink; });
  if (!hasSpots) {
    amounts.resize(std::min<size_t>(4, amounts.size()));
    return make(ColorSpace::From(SpaceOf(colors, {})), amounts);
  }
  std::vector<Ink> inks;
  std::vector<double> used;
  for (size_t i = 0; i < amounts.size(); i++) {
    if (pixel[i]) inks.push_back(colors.inks[i]), used.push_back(amounts[i]);
  }
  return make(ColorSpace::From(SpaceOf(colors, inks)), used);
}
