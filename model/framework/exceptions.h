// Failures that reach callers, who see the message. Throw where the cause is known:
//
//   throw BadInput("A font name must be specified");
//
// Each writes its message to the log when it is made; that never fails and never replaces the error.
#pragma once

#include <cerrno>
#include <cstdint>
#include <stdexcept>
#include <string>

#include "engine/api/codes_errors.h"
#include "framework/log.h"
#include "framework/strings.h"

// Messages of std::runtime_error, which is not logged.
inline constexpr char kNotInitialized[] = "The Quillery is not initialized on the current thread.";
inline constexpr char kWrongThread[] = "Attempt to operate on an object in a thread other than where it was created";

// A failure with a code besides its message, by which managed callers tell it apart, and perhaps what it is about:
//
//   throw Coded<BadInput>(EngineError::FontMissing, "The specified font could not be found.", name);
struct HasCode {
  EngineError Code;
  WString Subject;     // a file or a font
  std::string Reason;  // what the message says besides the code and the subject
};
template <class Error>
struct Coded : Error, HasCode {
  Coded(EngineError code, std::string const& message, WString subject = {})
      : Error(message), HasCode{code, std::move(subject), message} {}
  Coded(HasCode parts, std::string const& message) : Error(message), HasCode(std::move(parts)) {}
};

// What the message of an engine's error begins with: its subject, or what has failed.
struct ErrorTitle {
  ErrorTitle() = default;
  ErrorTitle(WString text) : text(std::move(text)) {}
  ErrorTitle(char16_t const* text) : text(text) {}

  // Tells managed callers no more than they know, as they made the call, and is not shown to them.
  static ErrorTitle Known(char16_t const* text) {
    ErrorTitle title(text);
    title.isKnown = true;
    return title;
  }

  WString text;
  bool isKnown = false;
};

struct NotInitialized : Coded<std::runtime_error> {
  NotInitialized() : Coded(EngineError::NoLibrary, kNotInitialized) {}
};
struct WrongThread : Coded<std::runtime_error> {
  WrongThread() : Coded(EngineError::WrongThread, kWrongThread) {}
};

namespace KX::Framework {

// What all of them are.
struct Logged : std::runtime_error {
  explicit Logged(std::string const& message) : runtime_error(message) { LogException(message); }
};

// A failure inside the system, or something it does not support.
struct InternalError : Logged {
  using Logged::Logged;
};

// An argument that the caller got wrong.
struct BadInput : Logged {
  using Logged::Logged;
};

// The same, but never logged.
struct Refusal : std::runtime_error {
  using runtime_error::runtime_error;
};

// A failed call of the operating system, whose text it carries.
struct WindowsError : Logged {
  explicit WindowsError(int errorNumber = errno);

  uint32_t ErrorCode;
};

// An error of the engine, or one reported with an engine's code. Its reason is the engine's text for the code, or the
// fallback text where it has none. The message holds all parts.
struct QuilleryError : HasCode, Logged {
  explicit QuilleryError(EngineError code, ErrorTitle title = {}, WString additionalInfo = {},
                         WString const& fallback = {});

  WString Title;
  WString AdditionalInfo;
};

}  // namespace KX::Framework

using namespace KX::Framework;

// Checks an argument: throws a Refusal with the message unless the condition holds.
inline void Require(bool condition, char const* message) {
  if (!condition) throw Refusal(message);
}

// Runs something whose failures are all of a kind: those without a code of their own get this one.
template <class Function>
auto FailWith(EngineError code, WString const& subject, Function&& function) {
  try {
    return function();
  } catch (HasCode const&) {
    throw;
  } catch (std::runtime_error const& error) {
    throw Coded<std::runtime_error>(code, error.what(), subject);
  }
}

// Runs something whose failure nobody can be told, such as a release in a destructor, and logs it.
template <class Function>
void RunAndLog(Function&& function) noexcept {
  try {
    function();
  } catch (Logged const&) {
    // It is in the log already.
  } catch (std::exception const& error) {
    LogException(error.what());
  } catch (...) {
    LogException("Unknown exception");
  }
}
