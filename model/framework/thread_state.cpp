/*
 * Gives each thread its own ThreadState on first request, and has pthread delete it when the
 * thread exits.
 */
#include "framework/thread_state.h"

#include <pthread.h>

#include <system_error>

#include "framework/library.h"

namespace {

// What is destroyed here can still reach threadState, which turns null only after the delete.
void LeaveThread(void* state) {
  threadState->isExiting = true;
  delete static_cast<ThreadState*>(state);
  threadState = nullptr;
}

pthread_key_t MakeKey() {
  pthread_key_t key;
  int const error = pthread_key_create(&key, LeaveThread);
  if (error) throw std::system_error(error, std::generic_category());
  return key;
}

}  // namespace

__thread ThreadState* threadState = nullptr;

ThreadState& ThreadState::Make() {
  if (!threadState) {
    static pthread_key_t const key = MakeKey();
    auto state = std::make_unique<ThreadState>();
    // Until pthread holds the pointer, the unique_ptr frees the state on failure.
    int const error = pthread_setspecific(key, state.get());
    if (error) throw std::system_error(error, std::generic_category());
    threadState = state.release();
  }
  return *threadState;
}

ThreadState::~ThreadState() {
  if (library) library->Shutdown();
  manager->Close();
}
