#include "engine/base/cancel.h"

#include <utility>

#include "engine/base/error.h"

static thread_local CancelScope* innermost = nullptr;

CancelScope::CancelScope(std::function<bool()> isCancelled)
    : isCancelled_(std::move(isCancelled)), around_(std::exchange(innermost, this)) {}

CancelScope::~CancelScope() { innermost = around_; }

void EndIfCancelled() {
  CancelScope* const scope = innermost;
  constexpr unsigned kCallsBetween = 16;  // since clocks take longer than most pieces
  if (!scope || !scope->isCancelled_) return;
  if (scope->wasCancelled_) Fail(EngineError::Cancelled);
  if (++scope->calls_ % kCallsBetween) return;
  constexpr std::chrono::milliseconds kBetween(10);
  auto const now = std::chrono::steady_clock::now();
  if (now - scope->asked_ < kBetween) return;
  scope->wasCancelled_ = scope->isCancelled_();
  scope->asked_ = std::chrono::steady_clock::now();
  if (scope->wasCancelled_) Fail(EngineError::Cancelled);
}
