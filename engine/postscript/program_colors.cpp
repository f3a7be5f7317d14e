/*
 * Decides in which colors a program gets its colors and pictures, and how they are converted. With
 * inks_ set, a color is converted to all of their channels, and channel_ is then taken out as
 * gray. Without it, the target is a working profile that suits the color space. TargetFor adds the
 * name under which a program selects the result, and can keep a space's own inks instead.
 */
#include "engine/postscript/program_colors.h"

#include <type_traits>

#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/postscript/ink_space.h"
#include "engine/render/followed_conversion.h"
#include "engine/render/transfer.h"

namespace {

// Of the pixels that a conversion gives, as light.
Conversion PlateOf(Conversion pixels, int channel) {
  // Read before the move below empties pixels. With 255 as the full value, ink of 200 becomes
  // light of 55.
  int const channels = pixels->Outputs();
  return Follow(std::move(pixels), 1, [channels, channel](auto const* from, auto* to, size_t count) {
    for (size_t i = 0; i < count; i++) to[i] = kFull<std::decay_t<decltype(*to)>> - from[i * channels + channel];
  });
}

}  // namespace

Profile ProgramColors::DeviceFor(ColorSpace const& space) const {
  ColorSpace const* plain = &space;
  // Goes down to the space that the components are really given in: an indexed space over a
  // Separation based on four components ends at CMYK.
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
  // Null stands for colors that stay as they are.
  return inks_ ? PlateOf(KeepColors(pixels.Kind().channels), channel_) : nullptr;
}

Conversion ProgramColors::From(ColorSpace const& space, GraphicState const& state) const {
  PixelColors const pixels = PixelsFor(space);
  Conversion conversion = pixels.From(space, state);
  std::shared_ptr<Transfer const> const transfer = appliesTransfer && !IsNull(state.effects->transfer)
                                                       ? Transfer::From(state.effects->transfer, pixels.Kind())
                                                       : nullptr;
  // The transfer works on all channels of the pixel, so it must come before PlateOf leaves just
  // one.
  if (transfer) {
    conversion = Follow(std::move(conversion), transfer->Outputs(),
                        [transfer](auto const* from, auto* to, size_t count) { transfer->Convert(from, to, count); });
  }
  return inks_ ? PlateOf(std::move(conversion), channel_) : conversion;
}

ProgramColors::Target ProgramColors::TargetFor(ColorSpace const& space, GraphicState const& state) const {
  // The spelled space is that of the palette's entries, while the conversion still starts from the
  // index.
  ColorSpace const& colors = space.IsIndexed() ? *space.Base() : space;
  if (keepsInks && HasInksForPrinters(colors)) {
    return {space.ToInks(), SpellInkSpace(colors, *colors.To({WorkingProfile(WorkingSpace::Cmyk)}))};
  }
  Conversion conversion = From(space, state);
  std::string name = "/" + std::string(AtomText(ColorSpace::Device(conversion->Outputs())->Family()));
  return {std::move(conversion), std::move(name)};
}

bool ProgramColors::Marks(ColorSpace const& space, double const* components, Effects const& effects,
                          bool overprints) const {
  // Bit n of the mask stands for channel n. With a mask of 5, channels 0 and 2 are marked and
  // channel 1 keeps what lies below.
  return !inks_ || !overprints || inks_->Overprinted(space, components, effects.overprintMode) >> channel_ & 1;
}
