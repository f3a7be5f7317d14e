// Errors of the engine become exceptions while a CoreErrorHandlerScope stands, as it does around exported calls.
#pragma once

#include <exception>
#include <string>
#include <string_view>

#include "engine/api/core.h"
#include "framework/exceptions.h"

class CLibraryImpl;

// Handles the engine's errors of a call. Does nothing without a started library on the thread. With one, it keeps the
// library: a callback that terminates it does so for the time after the call.
class CoreErrorHandlerScope {
 public:
  CoreErrorHandlerScope();
  ~CoreErrorHandlerScope();
  CoreErrorHandlerScope(CoreErrorHandlerScope const&) = delete;
  CoreErrorHandlerScope& operator=(CoreErrorHandlerScope const&) = delete;

 private:
  CLibraryImpl* const library_;
  uint64_t outerCall_ = 0;
};

// An error that a step expects and answers itself; it reaches neither the caller nor the log:
//
//   EngineError const error = CatchCoreError([&] { document = RARuziv::GetStoreDocument(store); });
//   if (error != EngineError::None && error != EngineError::NoDocument) RaiseAgain();
template <class Step>
EngineError CatchCoreError(Step&& step);

// The error that was caught last, for the next handler or as the exception that callers get. `title` begins its
// message.
[[noreturn]] inline void RaiseAgain() { Core::Raise(EngineError::None); }
QuilleryError LastCoreError(ErrorTitle title);

// Whether a step works, for what spoils no more than itself when it is wrong in a file. Passing errors are raised.
template <class Step>
bool Attempt(Step&& step) {
  EngineError const error = CatchCoreError(step);
  if (IsPassing(error)) RaiseAgain();
  return error == EngineError::None;
}

// The status of a function of the engine that answers it in place of raising errors. Passing ones are raised here.
inline EngineError RaisePassing(EngineError status) {
  if (IsPassing(status)) Core::Raise(status);
  return status;
}

namespace QRVNTException {

struct HXExceptionInfo : std::exception {
  char const* what() const noexcept override { return "QRVNTException"; }
};

}  // namespace QRVNTException

class HXExceptionFrame {
 public:
  HXExceptionFrame() {
    Core::PushErrorHandler(nullptr, [] { throw QRVNTException::HXExceptionInfo(); });
  }
  ~HXExceptionFrame() { Core::PopErrorHandler(); }
  HXExceptionFrame(HXExceptionFrame const&) = delete;
  HXExceptionFrame& operator=(HXExceptionFrame const&) = delete;
};

template <class Step>
EngineError CatchCoreError(Step&& step) {
  try {
    HXExceptionFrame const frame;
    step();
    return EngineError::None;
  } catch (QRVNTException::HXExceptionInfo const&) {
    return Core::GetError();
  }
}

// The engine's own text, whole; "Unknown" for a code without one, empty where the engine is not started.
std::string GetCoreErrorText(EngineError code);

// The same for messages: the fallback where it is empty.
std::string GetCoreErrorReason(EngineError code, std::u16string_view fallback);

// What callers of the exports read: "Quillery Error: the file is damaged, Error number: 5".
std::string BuildCoreErrorMessage(EngineError code, std::u16string_view title, std::string const& reason,
                                  std::u16string_view additionalInfo);
