// Lets memory run out.
//
//   for (int i = 0, isDone = false; !isDone; i++) {
//     FailingMemory const memory(i);  // the allocation after so many others fails, on this thread
//     isDone = StatusOf([&] { ApplyRedactions(document, nullptr); }) == EngineError::None;
//   }
#pragma once

class FailingMemory {
 public:
  explicit FailingMemory(long after);
  ~FailingMemory();
  FailingMemory(FailingMemory const&) = delete;

  bool HasFailed() const;
};
