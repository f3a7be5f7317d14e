#include "engine/postscript/program_colors.h"

#include <limits>

#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/postscript/ink_space.h"
#include "engine/render/transfer.h"

namespace {

// What `then` makes of the results, a number for each.
template <class Then>
class Followed : public ConversionBy<Followed<Then>> {
 public:
  Followed(Conversion first, int outputs, Then then)
      : ConversionBy<Followed>(first->Inputs(), outputs), first_(std::move(first)), then_(std::move(then)) {}

  template <class Number>
  void Run(Number const* colors, Number* results, size_t count) const {
    constexpr size_t kBlock = 64;
    Number between[kBlock * PixelKind::kMostChannels];
    for (size_t done = 0; done < count; done += kBlock) {
      size_t const part = std::min(kBlock, count - done);
      first_->Convert(colors + done * this->Inputs(), between, part);
      then_(between, results + done * this->Outputs(), part, kFull<Number>);
    }
  }

 private:
  Conversion const first_;
  Then const then_;
};

template <class Then>
Conversion Follow(Conversion first, int outputs, Then then) {
  return std::make_shared<Followed<Then>>(std::move(first), outputs, std::move(then));
}

}  // namespace

Profile ProgramColors::DeviceFor(ColorSpace const& space) const {
  ColorSpace const* plain = &space;
  while (plain->Base() &&
         (plain->IsIndexed() || plain->Family() == Names::Separation || plain->Family() == Names::DeviceN)) {
    plain = plain->Base().Get();
  }
  int const components = plain->Components();
  return WorkingProfile(components == 1                                  ? WorkingSpace::Gray
                        : components == 4 || wanted_ == Wanted::InksOnly ? WorkingSpace::Cmyk
                                                                         : WorkingSpace::Rgb);
}

PixelColors ProgramColors::PixelsFor(ColorSpace const& space) const {
  return inks_ ? *inks_ : PixelColors({DeviceFor(space)});
}

Conversion ProgramColors::FromPixels(PixelColors const& pixels) const {
  if (!inks_) return nullptr;
  int const channels = pixels.Kind().channels;
  return Follow(KeepColors(channels), 1,
                [channels, channel = channel_](auto const* from, auto* to, size_t count, auto highest) {
                  for (size_t i = 0; i < count; i++) to[i] = highest - from[i * channels + channel];
                });
}

Conversion ProgramColors::From(ColorSpace const& space, GraphicState const& state) const {
  PixelColors const pixels = PixelsFor(space);
  Conversion conversion = pixels.From(space, state);
  std::shared_ptr<Transfer const> const transfer = appliesTransfer && !IsNull(state.effects->transfer)
                                                       ? Transfer::From(state.effects->transfer, pixels.Kind())
                                                       : nullptr;
  if (transfer) {
    conversion =
        Follow(std::move(conversion), transfer->Outputs(),
               [transfer](auto const* from, auto* to, size_t count, auto) { transfer->Convert(from, to, count); });
  }
  if (!inks_) return conversion;
  int const channels = pixels.Kind().channels;
  return Follow(std::move(conversion), 1,
                [channels, channel = channel_](auto const* from, auto* to, size_t count, auto highest) {
                  for (size_t i = 0; i < count; i++) to[i] = highest - from[i * channels + channel];
                });
}

ProgramColors::Target ProgramColors::TargetFor(ColorSpace const& space, GraphicState const& state) const {
  ColorSpace const& colors = space.IsIndexed() ? *space.Base() : space;
  if (keepsInks && (colors.Family() == Names::Separation || colors.Family() == Names::DeviceN)) {
    return {space.ToInks(), SpellInkSpace(colors, *colors.To({WorkingProfile(WorkingSpace::Cmyk)}))};
  }
  Conversion conversion = From(space, state);
  std::string name = "/" + std::string(AtomText(ColorSpace::Device(conversion->Outputs())->Family()));
  return {std::move(conversion), std::move(name)};
}

bool ProgramColors::Marks(ColorSpace const& space, double const* components, Effects const& effects,
                          bool overprints) const {
  return !inks_ || !overprints || inks_->Overprinted(space, components, effects.overprintMode) >> channel_ & 1;
}
