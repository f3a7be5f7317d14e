// Lets long work end early, however deep it is in.
//
//   CancelScope const scope([&] { return cancel(data); });  // on this thread, until the end of the block
//   …
//   EndIfCancelled();  // raises Cancelled
//
// Only where nothing that outlives the work can be left half done, such as a cache.
#pragma once

#include <chrono>
#include <functional>

class CancelScope {
 public:
  explicit CancelScope(
      std::function<bool()> isCancelled);  // may be null, and is not asked more than 100 times a second
  ~CancelScope();
  CancelScope(CancelScope const&) = delete;
  CancelScope& operator=(CancelScope const&) = delete;

 private:
  friend void EndIfCancelled();

  std::function<bool()> const isCancelled_;
  CancelScope* const around_;
  std::chrono::steady_clock::time_point asked_ = std::chrono::steady_clock::now();
  unsigned calls_ = 0;
  bool wasCancelled_ = false;  // and stays so, where somebody has caught it
};

// Does nothing outside all scopes. It costs some nanoseconds: worth it between pieces of a microsecond.
void EndIfCancelled();
