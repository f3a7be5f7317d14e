// A printing ink as pages list it. Callers may change what it says and hand it back.
#pragma once

#include <cstdint>

#include "engine/api/codes_printing.h"
#include "engine/api/records.h"
#include "framework/strings.h"

struct CInk {
  WString ColorantName;
  WString Alias;  // empty when there is none
  bool IsProcessColor = false;
  double Frequency = 0;  // of the halftone screen; so is the angle
  double Angle = 0;
  double Density = 0;
  ::InkType InkType = ::InkType::Normal;
  ::PreviewOption PreviewOption = ::PreviewOption::Shown;

  // What the full ink looks like: 0 to 255, and 0 to 1.
  int32_t Red = 0, Green = 0, Blue = 0;
  double Cyan = 0, Magenta = 0, Yellow = 0, Black = 0;

  CInk() = default;
  explicit CInk(CoreInkRecord const& ink);

  CoreInkRecord GetCoreInk() const;
};
