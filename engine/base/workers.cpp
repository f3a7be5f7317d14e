#include "engine/base/workers.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <vector>

#include "engine/base/cancel.h"

namespace {

struct Job {
  std::function<void(int)> const& work;
  int const count;
  WorkLimit* const limit = CancelScope::LimitOfThread();
  std::atomic<int> next{0};
  std::atomic<int> done{0};
  std::atomic<bool> isStopped{false};
  bool isCancelled = false;       // by the caller, and on its thread
  int helpers = 0;                // that are at it; under the crew's mutex
  std::exception_ptr error = {};  // the first one, also

  bool IsOpen() const { return next < count && !isStopped; }
};

class Crew {
 public:
  // The crew of this process; a child process has none of its parent's threads. It is never destroyed, since its
  // threads wait until the process ends.
  static Crew& Get() {
    static std::mutex mutex;
    static Crew* crew = nullptr;
    static pid_t process = 0;
    std::lock_guard<std::mutex> const lock(mutex);
    if (!crew || process != getpid()) {
      crew = new Crew;
      process = getpid();
    }
    return *crew;
  }

  bool Do(Job& job, std::function<bool(int)> const& goesOn) {
    if (goesOn && !goesOn(0)) return false;
    EndIfCancelledNow();
    auto const start = std::chrono::steady_clock::now();
    int const most = Most();
    bool isShared = false;
    auto const isCancelled = [&] {
      if (goesOn && !goesOn(job.done)) job.isCancelled = job.isStopped = true;
      if (!job.isStopped) EndIfCancelledNow();
      return job.isStopped.load();
    };
    try {
      CancelScope const scope(isCancelled);
      while (TakeOne(job)) {
        EndIfCancelledNow();
        if (isShared || most < 2) continue;
        std::chrono::duration<double> const spent = std::chrono::steady_clock::now() - start;
        isShared = Share(job, most - 1, spent.count() / job.done * (job.count - job.done));
      }
    } catch (...) {
      Stop(job);
    }
    if (isShared) {
      std::unique_lock<std::mutex> lock(mutex_);
      jobs_.erase(std::find(jobs_.begin(), jobs_.end(), &job));
      constexpr std::chrono::milliseconds kBetweenQuestions(20);
      while (!finished_.wait_for(lock, kBetweenQuestions, [&] { return !job.helpers; })) {
        if (job.isStopped) continue;
        lock.unlock();
        try {
          isCancelled();
        } catch (...) {
          Stop(job);
        }
        lock.lock();
      }
    }
    if (job.isCancelled) return false;
    if (job.error) std::rethrow_exception(job.error);
    return true;
  }

 private:
  static int Most() {
    cpu_set_t processors;  // that this process may use, which are not always all
    return sched_getaffinity(0, sizeof processors, &processors) ? 1 : std::clamp(CPU_COUNT(&processors), 1, 16);
  }

  // Calls for help where it saves more than it costs: waking threads takes little, new ones some tenths of a
  // millisecond.
  bool Share(Job& job, int others, double secondsLeft) {
    constexpr double kWorthWaking = 1e-4, kWorthStarting = 5e-4;
    if (secondsLeft < kWorthWaking) return false;
    int const most = std::min(job.count - job.done, others);
    int const wanted = std::min(most, static_cast<int>(std::min(secondsLeft / kWorthStarting, 1e3)));
    {
      std::lock_guard<std::mutex> const lock(mutex_);
      while (threads_ < wanted && Add()) {
      }
      if (!threads_ || most < 1) return false;
      jobs_.push_back(&job);
    }
    wake_.notify_all();
    return true;
  }

  static bool TakeOne(Job& job) {
    if (job.isStopped) return false;
    int const piece = job.next++;
    if (piece >= job.count) return false;
    job.work(piece);
    job.done++;
    return true;
  }

  void Stop(Job& job) {
    std::lock_guard<std::mutex> const lock(mutex_);
    if (!job.error) job.error = std::current_exception();
    job.isStopped = true;
  }

  // Signals are for the caller's threads. This one must hear them meanwhile: a runtime that stops all threads waits for
  // it, while it may wait for memory that a stopped thread has locked.
  bool Add() {
    sigset_t all;
    sigfillset(&all);
    pthread_attr_t attributes;
    pthread_t thread;
    if (pthread_attr_init(&attributes)) return false;
    bool const isAdded = !pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED) &&
                         !pthread_attr_setsigmask_np(&attributes, &all) &&
                         !pthread_create(&thread, &attributes, Run, this);
    pthread_attr_destroy(&attributes);
    threads_ += isAdded;
    return isAdded;  // else the others do it
  }
  static void* Run(void* crew) {
    static_cast<Crew*>(crew)->Wait();
    return nullptr;
  }

  void Wait() {
    std::unique_lock<std::mutex> lock(mutex_);
    for (;;) {
      auto const open = std::find_if(jobs_.begin(), jobs_.end(), [](Job* job) { return job->IsOpen(); });
      if (open == jobs_.end()) {
        wake_.wait(lock);
        continue;
      }
      Job& job = **open;
      job.helpers++;
      lock.unlock();
      try {
        CancelScope const scope([&] { return job.isStopped.load(); }, job.limit);
        while (TakeOne(job)) {
        }
      } catch (...) {
        Stop(job);
      }
      lock.lock();
      if (!--job.helpers) finished_.notify_all();
    }
  }

  std::mutex mutex_;
  std::condition_variable wake_, finished_;
  std::vector<Job*> jobs_;
  int threads_ = 0;
};

}  // namespace

bool ShareWork(int count, std::function<void(int)> const& work, std::function<bool(int)> const& goesOn) {
  if (count <= 0) return true;
  Job job{work, count};
  return Crew::Get().Do(job, goesOn);
}
