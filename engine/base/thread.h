// What the engine keeps for each thread that has started it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/api/core.h"

// What the caller gave at start-up. UTF-8, without a slash at the end.
struct StartOptions {
  std::vector<std::string> fontDirectories;
  std::string cmapDirectory;
  std::string unicodeDirectory;
  std::vector<std::string> profileDirectories;
};

// Whether the engine is started on the calling thread.
bool IsThreadStarted();
StartOptions const& ThreadOptions();  // throws std::runtime_error on a thread that is not started

// State of a module on one thread, made when first asked for and destroyed when the engine ends on the thread, the
// newest first. Declare `struct FontCache : ThreadPart { … };` and reach it as Part<FontCache>(), which throws
// std::runtime_error on a thread that is not started.
class ThreadPart {
 public:
  virtual ~ThreadPart() = default;
};

// Functions that only Part uses.
int NewPartNumber();
ThreadPart* FindPart(int number);  // null when there is none yet
ThreadPart* AddPart(int number, std::unique_ptr<ThreadPart> part);

template <class Kind>
Kind& Part() {
  static int const number = NewPartNumber();
  ThreadPart* part = FindPart(number);
  if (!part) part = AddPart(number, std::make_unique<Kind>());
  return static_cast<Kind&>(*part);
}

// ---- For the start-up exports ---------------------------------------------------------------------------------------

// Ends what the thread has started before.
void StartThread(StartOptions options);

// Does nothing on a thread that is not started. A thread that exits ends by itself.
void EndThread();

// The key under which each thread finds its own block; clears the calling thread's. The block lives until the thread
// exits.
pthread_key_t ResetCallersBlock();
