/*
 * Keeps a thread's last error, its stack of error handlers and the texts that callers read.
 * ReportError() stores the error before it calls the handler pushed last, so that the handler can
 * already ask for code, text and detail. Before the thread is started nothing is stored, and the
 * queries answer with None or general texts.
 */
#include "engine/base/error.h"

#include <cerrno>
#include <system_error>
#include <vector>

#include "engine/base/tables.h"
#include "engine/base/thread.h"

namespace {

struct Errors : ThreadPart {
  std::vector<CoreErrorHandler> handlers;
  CoreError last{EngineError::None};
  // Errors of other codes leave it alone, so a pointer from TextForCaller() holds until the next
  // Unsupported one.
  std::string refusal;  // the text of the last one
};

}  // namespace

std::string SystemReason() { return std::generic_category().message(errno); }

// Needs errno as the failed call left it. ENOENT, for example, is not among the passing reasons,
// so the function returns.
void RequireAbsence(std::string const& path) {
  if (errno == ENOMEM) throw std::bad_alloc();
  for (int const passing : {EMFILE, ENFILE, EIO, EAGAIN}) {
    if (errno == passing) Fail(EngineError::FileNotReadable, path + ": " + SystemReason());
  }
}

void ReportError(CoreError const& error) {
  if (!IsThreadStarted()) return;
  Errors& errors = Part<Errors>();
  errors.last = error;
  if (error.Code() == EngineError::Unsupported) {
    errors.refusal = error.Detail().empty() ? "" : error.Detail() + " is not supported";
  }
  if (!errors.handlers.empty()) errors.handlers.back()();
}

CoreError LastError() { return IsThreadStarted() ? Part<Errors>().last : CoreError(EngineError::None); }

char const* TextForCaller(EngineError code) {
  if (code == EngineError::Unsupported && IsThreadStarted()) {
    std::string const& refusal = Part<Errors>().refusal;
    if (!refusal.empty()) return refusal.c_str();
  }
  return ErrorText(code);
}

char const* DetailForCaller() {
  if (!IsThreadStarted()) return "";
  CoreError const& last = Part<Errors>().last;
  // The detail of a refusal is already part of its text.
  return last.Code() == EngineError::Unsupported ? "" : last.Detail().c_str();
}

void PushErrorHandler(CoreErrorHandler handler) {
  if (!handler) Fail(EngineError::BadArgument);
  Part<Errors>().handlers.push_back(handler);
}

void PopErrorHandler() {
  if (!IsThreadStarted()) return;
  std::vector<CoreErrorHandler>& handlers = Part<Errors>().handlers;
  if (!handlers.empty()) handlers.pop_back();
}
