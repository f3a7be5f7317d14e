// What the engine keeps for each thread that has started it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/api/core.h"

// What the caller gave at start-up. UTF-8, without a slash at the end.
struct StartOptions {
  uint32_t flags = 0;
  std::vector<std::string> fontDirectories;
  std::string cmapDirectory;
  std::string unicodeDirectory;
  std::vector<std::string> profileDirectories;
};

// Whether the engine is started on the calling thread.
bool IsThreadStarted();
StartOptions const& ThreadOptions();

// State of a module on one thread, made when first asked for and destroyed when the engine ends on the thread, the
// newest first. Declare `struct FontCache : ThreadPart { … };` and reach it as Part<FontCache>().
class ThreadPart {
 public:
  virtual ~ThreadPart() = default;
};

// Numbers the kinds of parts; only Part uses it, and the slot for a number.
int NewPartNumber();
std::unique_ptr<ThreadPart>& PartOfThread(int number);  // throws std::runtime_error on a thread that is not started

template <class Kind>
Kind& Part() {
  static int const number = NewPartNumber();
  std::unique_ptr<ThreadPart>& part = PartOfThread(number);
  if (!part) part = std::make_unique<Kind>();
  return static_cast<Kind&>(*part);
}
