// Lets long work end early, however deep it is in.
//
//   WorkLimit limit(kMost);                                    // or none
//   CancelScope const scope([&] { return cancel(data); }, &limit);  // on this thread, until the end of the block
//   …
//   EndIfCancelled();      // raises Cancelled, or MemoryLimit where all work since the start exceeds the limit
//   EndIfCancelled(work);  // the same after a large piece of work
//
// Only where nothing that outlives the work can be left half done, such as a cache.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>

// What a task may take on all of its threads. Work is counted in nanoseconds of a usual processor, about, and never
// measured: the same task ends in the same way wherever and whenever it runs.
class WorkLimit {
 public:
  explicit WorkLimit(int64_t most) : left_(most) {}
  void Take(int64_t work);

 private:
  std::atomic<int64_t> left_;
};

class CancelScope {
 public:
  // The procedure is not asked more than 100 times a second. Without it or a limit, those of the scope around count.
  // What it does itself belongs to that one, too.
  explicit CancelScope(std::function<bool()> isCancelled, WorkLimit* limit = LimitOfThread());
  ~CancelScope();
  CancelScope(CancelScope const&) = delete;
  CancelScope& operator=(CancelScope const&) = delete;

  static WorkLimit* LimitOfThread();  // for helpers on other threads

 private:
  friend void EndIfCancelled(int64_t work);
  friend void EndIfCancelledNow();
  void Ask();

  std::function<bool()> const isCancelled_;
  WorkLimit* const limit_;
  CancelScope* const around_;
  CancelScope* const asked_;  // the innermost one with a procedure; null: none
  std::chrono::steady_clock::time_point lastAsked_ = std::chrono::steady_clock::now();
  unsigned calls_ = 0;
  int64_t work_ = 0;           // that the limit does not know yet
  bool wasCancelled_ = false;  // and stays so, where somebody has caught it
};

// Limits work that nobody cancels, unless there is a limit around.
class WorkScope {
 public:
  WorkScope() : scope_(nullptr, CancelScope::LimitOfThread() ? CancelScope::LimitOfThread() : &own_) {}

  // Pages of real files take less than a fifth of it.
  static constexpr int64_t kMostForPage = 15'000'000'000;

 private:
  WorkLimit own_{kMostForPage};
  CancelScope scope_;
};

// Does nothing outside all scopes. It costs some nanoseconds: worth it between pieces of a microsecond.
void EndIfCancelled(int64_t work = 100);

// Asks at once, however short a time ago it was: between large pieces.
void EndIfCancelledNow();
