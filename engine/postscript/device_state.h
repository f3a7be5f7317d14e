// What graphic states say to the device itself: how it makes dots, and what becomes of colors there.
//
//   text.Add(DeviceState(state, settings));  // in programs that begin with DeviceDefaults()
#pragma once

#include <string>

#include "engine/content/state.h"

struct DeviceSettings {  // which of them the device gets
  bool halftones = false, transfer = false, blackGeneration = false, undercolorRemoval = false, flatness = false;
  bool Any() const { return halftones || transfer || blackGeneration || undercolorRemoval || flatness; }
};

// Brings the device to what the state says; where it says nothing, to what the device does by itself. Empty without any
// settings. Raises for what the language cannot say.
std::string DeviceState(GraphicState const& state, DeviceSettings const& settings);

// Notes what the device does by itself.
std::string DeviceDefaults(DeviceSettings const& settings);

// A round dot for a screen of so many lines per inch.
std::string ScreenProgram(double frequency, double angle);
