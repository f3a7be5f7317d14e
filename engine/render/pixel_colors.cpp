#include "engine/render/pixel_colors.h"

#include <algorithm>
#include <tuple>

#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/render/followed_conversion.h"

namespace {

// Inks, or CMYK, go where their channels are.
Conversion Scatter(Conversion first, std::vector<int> channels, int outputs) {
  return Follow(std::move(first), outputs,
                [channels = std::move(channels), outputs](auto const* ink, auto* results, size_t count) {
                  for (size_t i = 0; i < count; i++, results += outputs) {
                    std::fill_n(results, outputs, 0);
                    for (int const channel : channels) {
                      if (channel >= 0) results[channel] = std::max(results[channel], *ink);
                      if (channel < -1) std::fill_n(results, outputs, *ink);
                      ink++;
                    }
                  }
                });
}

}  // namespace

PixelColors::PixelColors(ColorOutput output, std::vector<Atom> spots) : output_(std::move(output)) {
  int const components = output_.profile->Components();
  kind_ = {components == 1   ? PixelKind::Gray
           : components == 3 ? PixelKind::Rgb
                             : PixelKind::Inks,
           static_cast<uint8_t>(components)};
  if (kind_.family != PixelKind::Inks) return;
  inks_ = {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};
  inks_.insert(inks_.end(), spots.begin(), spots.end());
  inks_.resize(std::min<size_t>(inks_.size(), PixelKind::kMostChannels));
  kind_.channels = static_cast<uint8_t>(inks_.size());
}

PixelColors PixelColors::InGroup(Profile const& profile) const {
  ColorOutput output = output_;
  output.profile = profile;
  output.blackPointCompensation = output_.blackPointCompensation || HasBlackOfScreens(profile);
  return PixelColors(std::move(output));
}

bool operator==(PixelColors const& a, PixelColors const& b) {
  auto const parts = [](PixelColors const& colors) {
    ColorOutput const& output = colors.output_;
    return std::tuple(output.profile.get(), output.intent, output.blackPointCompensation, output.defaults.gray.Get(),
                      output.defaults.rgb.Get(), output.defaults.cmyk.Get(), output.keepsGray);
  };
  return parts(a) == parts(b) && a.kind_ == b.kind_ && a.inks_ == b.inks_;
}

bool PixelColors::PaintsNothing(ColorSpace const& space) {
  std::vector<Atom> const inks = space.Inks();
  return !inks.empty() && std::all_of(inks.begin(), inks.end(), [](Atom ink) { return ink == Names::None; });
}

std::vector<int> PixelColors::ChannelsOf(ColorSpace const& space) const {
  std::vector<int> channels;
  if (kind_.family != PixelKind::Inks) return channels;
  ColorSpace const& colors = space.IsIndexed() ? *space.Base() : space;
  if (colors.Family() != Names::Separation && colors.Family() != Names::DeviceN) return channels;
  for (Atom const ink : space.Inks()) {
    auto place = std::find(inks_.begin(), inks_.end(), ink);
    if (place == inks_.end()) place = std::find(inks_.begin(), inks_.end(), Names::None);
    if (place == inks_.end() && ink != Names::All && ink != Names::None) return {};
    channels.push_back(ink == Names::All    ? kAll
                       : ink == Names::None ? kNoMark
                                            : static_cast<int>(place - inks_.begin()));
  }
  return channels;
}

ColorOutput PixelColors::OutputFor(GraphicState const& state) const {
  ColorOutput output = output_;
  output.intent = IntentOf(state.intent, output_.intent);
  if (state.defaults) output.defaults = *state.defaults;
  return output;
}

Conversion PixelColors::From(ColorSpace const& space, GraphicState const& state) const {
  std::vector<int> channels = ChannelsOf(space);
  if (!channels.empty()) return Scatter(space.ToInks(), std::move(channels), kind_.channels);
  Conversion conversion = space.To(OutputFor(state));
  if (conversion->Outputs() == kind_.channels) return conversion;
  return Scatter(std::move(conversion), std::vector<int>{0, 1, 2, 3}, kind_.channels);
}

void PixelColors::Convert(ColorSpace const& space, double const* components, GraphicState const& state,
                          uint8_t* pixel) const {
  double results[PixelKind::kMostChannels];
  From(space, state)->Convert(components, results, 1);
  for (int k = 0; k < kind_.channels; k++) pixel[k] = static_cast<uint8_t>(Limits().Clip(results[k]) * 255 + 0.5);
}

Conversion PixelColors::To(PixelColors const& other) const {
  return ThroughProfiles(other.output_.From(output_.profile), std::vector<Limits>(kind_.channels));
}

uint64_t PixelColors::Overprinted(ColorSpace const& space, double const* components, int mode) const {
  constexpr uint64_t kProcess = 15;
  if (kind_.family != PixelKind::Inks) return ~uint64_t{0};
  std::vector<int> const channels = ChannelsOf(space);
  if (channels.empty()) {
    if (space.Family() != Names::DeviceCMYK || !components || mode != 1) return kProcess;
    uint64_t painted = 0;
    for (int k = 0; k < 4; k++) painted |= uint64_t{components[k] > 0} << k;
    return painted;
  }
  uint64_t painted = 0;
  for (int const channel : channels) {
    if (channel == kAll) return ~uint64_t{0};
    if (channel != kNoMark) painted |= uint64_t{1} << channel;
  }
  return painted;
}

RenderIntent IntentOf(Atom name, RenderIntent otherwise) {
  constexpr std::string_view kNames[] = {"Perceptual", "RelativeColorimetric", "Saturation", "AbsoluteColorimetric"};
  if (name == Atom::None) return otherwise;
  auto const place = std::find(kNames, std::end(kNames), AtomText(name));
  return place == std::end(kNames) ? otherwise : static_cast<RenderIntent>(place - kNames);
}
