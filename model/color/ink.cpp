/*
 * Copies an ink between the engine's record and a plain struct that callers may edit: the
 * constructor reads a record, GetCoreInk builds a new one.
 */
#include "color/ink.h"

#include "framework/core_text.h"

// A type beyond OpaqueIgnore turns into Normal and a preview beyond Hidden into Shown, so the
// fields hold known codes at first.
CInk::CInk(CoreInkRecord const& ink)
    : ColorantName(AtomToWString(ink.name)),
      Alias(AtomToWString(ink.alias)),
      IsProcessColor(ink.isProcess),
      Frequency(ink.frequency),
      Angle(ink.angle),
      Density(ink.density),
      InkType(ink.type <= ::InkType::OpaqueIgnore ? ink.type : ::InkType::Normal),
      PreviewOption(ink.preview <= ::PreviewOption::Hidden ? ink.preview : ::PreviewOption::Shown),
      Red(ink.rgb[0]),
      Green(ink.rgb[1]),
      Blue(ink.rgb[2]),
      Cyan(ink.cmyk[0]),
      Magenta(ink.cmyk[1]),
      Yellow(ink.cmyk[2]),
      Black(ink.cmyk[3]) {}

CoreInkRecord CInk::GetCoreInk() const {
  CoreInkRecord ink;
  ink.name = MakeAtom(ColorantName);
  // Without an alias the record keeps its default, not the atom of an empty text.
  if (!Alias.empty()) ink.alias = MakeAtom(Alias);
  ink.isProcess = IsProcessColor;
  ink.frequency = float(Frequency);
  ink.angle = float(Angle);
  ink.density = float(Density);
  if (InkType <= ::InkType::OpaqueIgnore) ink.type = InkType;
  if (PreviewOption <= ::PreviewOption::Hidden) ink.preview = PreviewOption;
  int32_t const rgb[] = {Red, Green, Blue};
  double const cmyk[] = {Cyan, Magenta, Yellow, Black};
  for (int i = 0; i < 3; i++) ink.rgb[i] = uint8_t(rgb[i]);
  for (int i = 0; i < 4; i++) ink.cmyk[i] = float(cmyk[i]);
  return ink;
}
