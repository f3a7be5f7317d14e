// What callers have switched on or off for their thread: Part<Switches>().relaxedSyntax.
#pragma once

#include "engine/api/codes.h"
#include "engine/base/thread.h"

struct Switches : ThreadPart {
  // Reading.
  bool acceptXfa = false;
  bool relaxedSyntax = false;  // malformed objects are accepted with a best guess

  // Drawing.
  SmoothSwitches smoothing = SmoothSwitches::None;
  bool thinLineHeuristics = false;  // keep thin lines visible and of even width
  bool blackPointCompensation = false;
  bool printCalibration = false;
};
