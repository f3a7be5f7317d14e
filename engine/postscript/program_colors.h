// What colors of content are in a program: those of a device, or how much they have of one ink.
//
//   ProgramColors const colors;
//   colors.From(*space, state)->Convert(components, results, 1);  // 1: gray, 3: RGB, 4: CMYK
#pragma once

#include <memory>
#include <string>

#include "engine/render/pixel_colors.h"

class ProgramColors {
 public:
  // Device colors stay what they are; others become those of the device that is nearest to them.
  enum class Wanted : uint8_t { Nearest, InksOnly };  // gray or CMYK, which presses take apart
  explicit ProgramColors(Wanted wanted = Wanted::Nearest) : wanted_(wanted) {}

  // A plate: gray, where black is the whole ink. The colors are CMYK with more inks behind.
  ProgramColors(std::shared_ptr<PixelColors const> inks, int channel, Atom ink)
      : wanted_(Wanted::InksOnly), inks_(std::move(inks)), channel_(channel), ink_(ink) {}

  bool IsPlate() const { return inks_ != nullptr; }
  Atom Ink() const { return ink_; }  // of a plate
  bool HasInksOnly() const { return wanted_ == Wanted::InksOnly; }

  // Converts with the transfer functions of the state, unless the printer gets them.
  Conversion From(ColorSpace const& space, GraphicState const& state) const;
  bool appliesTransfer = true;

  // The same for pictures and shadings, with the space as the program writes it. `keepsInks`: those of single inks stay
  // what they are, for printers that have the inks.
  struct Target {
    Conversion conversion;
    std::string space;
  };
  Target TargetFor(ColorSpace const& space, GraphicState const& state) const;
  bool keepsInks = false;

  // False for a color that leaves this plate as it is. Null components: of an image or a shading.
  bool Marks(ColorSpace const& space, double const* components, Effects const& effects, bool overprints) const;

  // The pixels in which a thing of that space is drawn, and what leads from them to the program.
  PixelColors PixelsFor(ColorSpace const& space) const;
  Conversion FromPixels(PixelColors const& pixels) const;  // null: as they are

 private:
  Profile DeviceFor(ColorSpace const& space) const;

  Wanted wanted_;
  std::shared_ptr<PixelColors const> inks_;
  int channel_ = 0;
  Atom ink_ = Atom::None;
};
