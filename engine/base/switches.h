// What callers have switched on or off for their thread: Part<Switches>().relaxedSyntax.
#pragma once

#include "engine/base/thread.h"

enum class SmoothSwitches : uint32_t;

// What is done about damage in files, from strict to lenient. Each allows what those before it do.
enum class Damage : uint8_t {
  Refuse,  // it raises, whether or not it could be mended
  Repair,  // what surely can be mended is, such as damaged cross-reference data or an odd number; other malformed
           // objects raise
  Guess,   // a malformed object reads as what other programs take it for; where nothing can be guessed, it raises
  Accept,  // nothing raises: what is lost reads as null
};

struct Switches : ThreadPart {
  // Reading.
  bool acceptXfa = false;
  Damage damage = Damage::Repair;  // the least for all documents but those that refuse any

  // Drawing.
  SmoothSwitches smoothing{};
  bool thinLineHeuristics = false;  // keep thin lines visible and of even width
  bool blackPointCompensation = false;
  bool printCalibration = false;
};
