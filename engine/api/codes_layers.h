// Layers (optional content).
#pragma once

#include <cstdint>

// Whether layers are shown at first that are in no list of a configuration.
enum class BaseState : uint8_t {
  On = 0,         // they are shown; the default
  Off = 1,        // they are hidden
  Unchanged = 2,  // they stay as they are
};

// Which of its layers must be shown for some content to appear.
enum class VisibilityPolicy : uint8_t {
  AllOn = 0,   // all of them
  AnyOn = 1,   // one or more
  AnyOff = 2,  // one or more must be hidden
  AllOff = 3,  // all must be hidden
};

// Whether what is shown follows the layers.
enum class DrawOptionalContent : uint8_t {
  AsContext = 0,  // each layer is shown or hidden by its own state; the default
  ShowAll = 1,    // all layers are shown
  ShowNone = 2,   // all layers are hidden
};
