// Names of files as callers give them.
#pragma once

#include <stdexcept>
#include <string>

#include "framework/exceptions.h"

// Gives the name in UTF-8. Throws for one that no file can have: the system would take what stands before a null
// character for another file.
inline std::string FileNameOf(WString const& path) {
  if (path.empty()) throw Refusal("empty file name");
  if (path.find(u'\0') != path.npos) throw BadInput("A file name cannot have a null character");
  return WStringToString(path);
}
