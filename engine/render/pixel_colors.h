// What colors of content are in the pixels of a layer.
//
//   PixelColors const colors({WorkingProfile(WorkingSpace::Rgb)});
//   colors.From(*image.space, state)->Convert(samples, pixels, width);
#pragma once

#include <vector>

#include "engine/color/color_space.h"
#include "engine/content/state.h"
#include "engine/render/pixels.h"

class PixelColors {
 public:
  // Gray, RGB or CMYK, as the profile of the output is. For CMYK, inks may follow that have planes of their own.
  explicit PixelColors(ColorOutput output, std::vector<Atom> spots = {});

  // Those of a group with that profile: colors that only pass through it come back as they were.
  PixelColors InGroup(Profile const& profile) const;

  // Whether both make the same pixels of a color.
  friend bool operator==(PixelColors const& a, PixelColors const& b);

  PixelKind Kind() const { return kind_; }
  ColorOutput const& Output() const { return output_; }

  // Converts samples and colors; the state tells the intent, and what device colors are.
  Conversion From(ColorSpace const& space, GraphicState const& state) const;

  // One color that is no pattern, as bytes.
  void Convert(ColorSpace const& space, double const* components, GraphicState const& state, uint8_t* pixel) const;

  // Converts these pixels to others.
  Conversion To(PixelColors const& other) const;

  // Whether the space leaves no mark at all.
  static bool PaintsNothing(ColorSpace const& space);

  // The channels that a color paints when it overprints, the first in the lowest bit. Null components: of an image or
  // a shading.
  uint64_t Overprinted(ColorSpace const& space, double const* components, int mode) const;

 private:
  // The channel of each ink of the space, or kNoMark; empty when one of them has none here, or it has no inks.
  static constexpr int kNoMark = -1, kAll = -2;
  std::vector<int> ChannelsOf(ColorSpace const& space) const;
  ColorOutput OutputFor(GraphicState const& state) const;

  PixelKind kind_;
  ColorOutput const output_;
  std::vector<Atom> inks_;  // of all channels
};

// Gives the intent that content names; what it does not name is `otherwise`.
RenderIntent IntentOf(Atom name, RenderIntent otherwise);
