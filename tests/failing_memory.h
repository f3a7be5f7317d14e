// Memory that runs out at each call for some, one after the other.
//
//   for (FailingMemory memory; memory.Next();) {
//     TestDocument document(bytes);
//     EngineError const status = StatusOf([&] { memory.During([&] { Flatten(document); }); });
//     …
//   }
//
// The last time none fails. With the environment variable EVERY_CALL, none is left out.
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <utility>

class FailingMemory {
 public:
  // All of the first calls fail, then fewer and fewer of the others.
  static constexpr int kEachCall = 1 << 30;  // for what is quick
  explicit FailingMemory(int first = 25) : first_(first) {}

  bool Next();

  // All calls of this thread fail from one on, and the next time that one alone: what the first failure of a process
  // has to load gets no memory either.
  template <class Action>
  auto During(Action&& action) {
    struct Scope {
      explicit Scope(FailingMemory& memory) : memory(memory) { memory.Begin(); }
      ~Scope() { memory.End(); }
      FailingMemory& memory;
    } const scope(*this);
    return std::forward<Action>(action)();
  }

  bool HasFailed() const { return hasFailed_; }
  bool IsLasting() const { return isLasting_; }  // this time
  std::string Name() const;                      // of this time, such as "call 12"

 private:
  void Begin() const;
  void End();

  int const first_;
  int call_ = 0;
  bool isLasting_ = false, hasFailed_ = true;
};

// What an action comes to: "done", "no memory", or the message of another failure.
std::string OutcomeOf(std::function<void()> const& action);
// In a copy of this process that gets no more than so much memory besides. It may also have "died".
std::string OutcomeWithin(size_t bytes, std::function<void()> const& action);

// Whether this thread takes memory during the action while it hears no signals. A runtime stops threads by them: it
// would wait for ever for one that waits for memory that a stopped one has locked.
bool TakesMemoryUnheard(std::function<void()> const& action);
