#include "engine/base/thread.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <new>
#include <stdexcept>

#include "engine/base/mapping.h"

namespace {

// The callers' block comes first: the thread's value under the key points to it.
struct ThreadState : CoreThreadBlock {
  bool started = false;
  int exitRounds = 0;
  StartOptions options;
  std::vector<std::unique_ptr<ThreadPart>> parts;  // the oldest first
  std::vector<ThreadPart*> partsByNumber;
};

// Without a destructor, so that it is valid as long as the thread runs any code. The key owns what it points to.
thread_local ThreadState* state = nullptr;

void LeaveThread(void* block);

pthread_key_t Key() {
  static pthread_key_t const key = [] {
    pthread_key_t made;
    if (pthread_key_create(&made, LeaveThread)) throw std::bad_alloc();
    return made;
  }();
  return key;
}

void SetValue(CoreThreadBlock* block) {
  if (pthread_setspecific(Key(), block)) throw std::bad_alloc();
}

// Runs when the thread exits. Our callers clean up in the same way, some of them after us, and call the engine as they
// do. The system asks again as long as values are set, four times at most: so the engine ends in the third round.
void LeaveThread(void* block) {
  if (++state->exitRounds < 3) {
    pthread_setspecific(Key(), block);
    return;
  }
  EndThread();
  delete state;
  state = nullptr;
}

ThreadState& Started() {
  ThreadState* const own = state;  // looked up once, since it takes a call
  if (!own || !own->started) throw std::runtime_error("The Quillery is not initialized on the current thread.");
  return *own;
}

}  // namespace

bool IsThreadStarted() { return state && state->started; }

StartOptions const& ThreadOptions() { return Started().options; }

int NewPartNumber() {
  static std::atomic<int> count{0};
  return count++;
}

ThreadPart* FindPart(int number) {
  std::vector<ThreadPart*> const& parts = Started().partsByNumber;
  return static_cast<size_t>(number) < parts.size() ? parts[number] : nullptr;
}

ThreadPart* AddPart(int number, std::unique_ptr<ThreadPart> part) {
  if (state->partsByNumber.size() <= static_cast<size_t>(number)) state->partsByNumber.resize(number + 1);
  state->parts.push_back(std::move(part));
  return state->partsByNumber[number] = state->parts.back().get();
}

void StartThread(StartOptions options) {
  static bool const isWarm = (TouchHeapAhead(), true);
  static_cast<void>(isWarm);
  // A thread's first exception takes memory, without which the system would end the process.
  int const volatile exceptions = std::uncaught_exceptions();
  static_cast<void>(exceptions);
  EndThread();
  if (!state) {
    auto made = std::make_unique<ThreadState>();
    SetValue(made.get());
    state = made.release();
  }
  state->options = std::move(options);
  state->started = true;
}

void EndThread() {
  if (!IsThreadStarted()) return;
  // As it goes, a part may use older ones and itself, or even make one anew.
  while (!state->parts.empty()) {
    std::unique_ptr<ThreadPart> last = std::move(state->parts.back());
    state->parts.pop_back();
    ThreadPart* const gone = last.get();
    last.reset();
    std::replace(state->partsByNumber.begin(), state->partsByNumber.end(), gone, static_cast<ThreadPart*>(nullptr));
  }
  state->options = {};
  state->started = false;
}

pthread_key_t ResetCallersBlock() {
  static_cast<CoreThreadBlock&>(Started()) = {};
  return Key();
}
