#include "engine/base/error.h"

#include <vector>

#include "engine/base/tables.h"
#include "engine/base/thread.h"

namespace {

struct Errors : ThreadPart {
  std::vector<CoreErrorHandler> handlers;
  EngineError last = EngineError::None;
  std::string refusal;
};

}  // namespace

void Refuse(std::string what) {
  if (IsThreadStarted()) Part<Errors>().refusal = std::move(what) + " is not supported";
  throw CoreError(EngineError::Unsupported);
}

char const* TextForCaller(EngineError code) {
  if (code == EngineError::Unsupported && IsThreadStarted()) {
    std::string const& refusal = Part<Errors>().refusal;
    if (!refusal.empty()) return refusal.c_str();
  }
  return ErrorText(code);
}

void ReportError(EngineError code) {
  if (!IsThreadStarted()) return;
  Errors& errors = Part<Errors>();
  errors.last = code;
  if (!errors.handlers.empty()) errors.handlers.back()();
}

EngineError LastError() { return IsThreadStarted() ? Part<Errors>().last : EngineError::None; }

void PushErrorHandler(CoreErrorHandler handler) {
  if (!handler) Fail(EngineError::BadArgument);
  Part<Errors>().handlers.push_back(handler);
}

void PopErrorHandler() {
  if (!IsThreadStarted()) return;
  std::vector<CoreErrorHandler>& handlers = Part<Errors>().handlers;
  if (!handlers.empty()) handlers.pop_back();
}
