// How the engine reports failures: it throws a CoreError where the cause is known. The frame around every slot
// (tables.h) hands it to the error handler that the caller has installed.
#pragma once

#include <exception>
#include <string>

#include "engine/api/codes.h"

class CoreError : public std::exception {
 public:
  explicit CoreError(EngineError code) : code_(code) {}
  EngineError Code() const { return code_; }
  char const* what() const noexcept override { return ErrorText(code_); }

 private:
  EngineError code_;
};

[[noreturn]] inline void Fail(EngineError code) { throw CoreError(code); }

// For what the engine cannot do faithfully. `what` completes "… is not supported" and reaches the caller as the
// error's text, as long as it is the thread's last refusal.
[[noreturn]] void Refuse(std::string what);

// The text that callers see for a code; null for an unknown one.
char const* TextForCaller(uint32_t code);
