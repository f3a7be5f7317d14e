// Does something when it is first needed, whichever thread comes first; again after it has failed.
//
//   made_.Do([this] { table_ = MakeTable(); });
//
// For members; statics do the same. (std::call_once ends the process where memory is short: what it has to load to let
// an exception through needs some.)
#pragma once

#include <atomic>
#include <mutex>

class Once {
 public:
  template <class Action>
  void Do(Action&& action) {
    if (isDone_.load(std::memory_order_acquire)) return;
    std::lock_guard<std::mutex> const lock(mutex_);
    if (isDone_) return;
    action();
    isDone_.store(true, std::memory_order_release);
  }

 private:
  std::atomic<bool> isDone_{false};
  std::mutex mutex_;
};
