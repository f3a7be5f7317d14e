// How the engine reports failures: it throws a CoreError where the cause is known. The frame around every slot
// (tables.h) hands it to the error handler that the caller has installed.
#pragma once

#include <exception>
#include <new>
#include <string>
#include <utility>

#include "engine/api/codes_errors.h"

// What callers read after "Quillery Error: "; null for an unknown code.
char const* ErrorText(EngineError code);

class CoreError : public std::exception {
 public:
  explicit CoreError(EngineError code, std::string detail = {}) : code_(code), detail_(std::move(detail)) {}
  EngineError Code() const { return code_; }
  std::string const& Detail() const { return detail_; }
  char const* what() const noexcept override {
    char const* text = ErrorText(code_);
    return text ? text : "unknown error";
  }

 private:
  EngineError code_;
  std::string detail_;
};

// `detail` says what the code cannot, such as the name of a font or the system's reason. Callers get it in UTF-8 beside
// the text of the code.
[[noreturn]] inline void Fail(EngineError code) { throw CoreError(code); }
[[noreturn]] inline void Fail(EngineError code, std::string detail) { throw CoreError(code, std::move(detail)); }

// Why the system has refused the last call, such as "No space left on device".
std::string SystemReason();

// Raises what may be gone the next moment, after a file or folder could not be opened: too many open files, no memory.
// Returns when there is none for this process.
void RequireAbsence(std::string const& path);

// Raises for what the engine cannot do faithfully, in place of Fail(EngineError::Unsupported). `what` completes "… is
// not supported", which callers get as the error's text.
[[noreturn]] inline void Refuse(std::string what) { Fail(EngineError::Unsupported, std::move(what)); }

// What an action fails with, for functions that answer a status and never raise.
template <class Action>
[[nodiscard]] EngineError StatusOf(Action action) {
  try {
    action();
    return EngineError::None;
  } catch (CoreError const& error) {
    return error.Code();
  } catch (std::bad_alloc const&) {
    return EngineError::MemoryLimit;
  }
}

// Runs an action that may fail with anything and does no harm when it does.
template <class Action>
void IgnoreFailure(Action action) {
  static_cast<void>(StatusOf(action));
}

// Whether an action works, for what spoils no more than itself when it is wrong in a file. Passing errors are raised,
// and so is std::bad_alloc.
template <class Action>
bool Attempt(Action&& action) {
  try {
    action();
    return true;
  } catch (CoreError const& error) {
    if (IsPassing(error.Code())) throw;
    return false;
  }
}

// Whether an action meets damage. What else it fails with is raised.
template <class Action>
bool MeetsDamage(Action&& action) {
  try {
    action();
    return false;
  } catch (CoreError const& error) {
    if (error.Code() != EngineError::Damaged) throw;
    return true;
  }
}
