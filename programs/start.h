// Starts the engine for programs that measure it, with the fonts, character maps and profiles of the build folder.
#pragma once

#include <string>

#include "engine/base/thread.h"

inline void StartWithResources() {
  std::string const resources = std::string(PROGRAMS_DIR) + "/Resources";
  StartOptions options;
  options.fontDirectories = {resources + "/Font"};
  options.cmapDirectory = resources + "/CMap";
  options.unicodeDirectory = resources + "/Unicode";
  options.profileDirectories = {resources + "/Color/Profiles"};
  StartThread(options);
}
