/*
 * Turns errors of the engine into C++ exceptions and words their messages. CoreErrorHandlerScope
 * installs ThrowCoreError as the engine's handler, which throws what LastCoreError builds from the
 * engine's current error code and detail. The text helpers look up the engine's description,
 * replace it when it is empty, and assemble the final message.
 */
#include "framework/core_errors.h"

#include <cstring>
#include <utility>

#include "engine/api/brio_support.h"
#include "framework/core_tables.h"
#include "framework/exceptions.h"
#include "framework/library.h"
#include "framework/strings.h"

namespace {

constexpr char16_t kTitle[] = u"Quillery Error";

[[noreturn]] void ThrowCoreError() { throw LastCoreError(ErrorTitle::Known(kTitle)); }

}  // namespace

QuilleryError LastCoreError(ErrorTitle title) {
  return QuilleryError(Core::GetError(), std::move(title), StringToWString(Core::GetErrorDetail()));
}

std::string GetCoreErrorText(EngineError code) {
  if (!IsCoreStarted()) return {};
  // A text that fills the buffer may have been cut off, so it is fetched again with twice the
  // room: 255 characters in 256 bytes lead to a try with 512.
  for (std::string text(256, '\0');; text.resize(text.size() * 2)) {
    if (!BrioSupport::GetErrorText(code, text.data(), uint32_t(text.size()))) return "Unknown";
    size_t const length = std::strlen(text.c_str());
    if (length + 1 < text.size()) return text.substr(0, length);
  }
}

CoreErrorHandlerScope::CoreErrorHandlerScope() : library_(CLibraryImpl::Current()) {
  if (!library_) return;
  Core::PushErrorHandler(nullptr, ThrowCoreError);
  outerCall_ = library_->BeginCall();
}

CoreErrorHandlerScope::~CoreErrorHandlerScope() {
  if (!library_) return;
  // The handler goes while the library still runs, since EndCall may carry out a termination that
  // was put off.
  Core::PopErrorHandler();
  library_->EndCall(outerCall_);
}

std::string GetCoreErrorReason(EngineError code, std::u16string_view fallback) {
  std::string text = GetCoreErrorText(code);
  if (text.empty()) text = fallback.empty() ? "<Unable to retrieve error message string>" : WStringToString(fallback);
  return text;
}

std::string BuildCoreErrorMessage(EngineError code, std::u16string_view title, std::string const& reason,
                                  std::u16string_view additionalInfo) {
  std::string message = WStringToString(title.empty() ? kTitle : title) + ": " + reason;
  // A reason that ends in punctuation gets no second mark: "Damaged." gives "Damaged. Error
  // number: 5".
  if (!std::strchr(",.:;", reason.back())) message += ',';
  message += " Error number: " + std::to_string(int32_t(code));
  if (!additionalInfo.empty()) message += ", Additional information: " + WStringToString(additionalInfo);
  return message;
}
