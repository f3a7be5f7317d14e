// How the engine reports failures: it throws a CoreError where the cause is known. The frame around every slot
// (tables.h) hands it to the error handler that the caller has installed.
#pragma once

#include <exception>
#include <new>
#include <string>

#include "engine/api/codes.h"

class CoreError : public std::exception {
 public:
  explicit CoreError(EngineError code) : code_(code) {}
  EngineError Code() const { return code_; }
  char const* what() const noexcept override {
    char const* text = ErrorText(code_);
    return text ? text : "unknown error";
  }

 private:
  EngineError code_;
};

[[noreturn]] inline void Fail(EngineError code) { throw CoreError(code); }

// For what the engine cannot do faithfully, in place of Fail(EngineError::Unsupported). `what` completes "… is not
// supported" and reaches the caller as the error's text, as long as it is the thread's last refusal.
[[noreturn]] void Refuse(std::string what);

// The text that callers see for a code; null for an unknown one. Valid until the thread's next refusal.
char const* TextForCaller(EngineError code);

// What an action fails with, for functions that answer a status and never raise.
template <class Action>
EngineError StatusOf(Action action) {
  try {
    action();
    return EngineError::None;
  } catch (CoreError const& error) {
    return error.Code();
  } catch (std::bad_alloc const&) {
    return EngineError::MemoryLimit;
  }
}
