/*
 * Cancel scopes of a thread form a stack, linked by around_ with innermost on top. EndIfCancelled
 * books work on the top scope, hands it to the shared limit in batches and now and then asks the
 * nearest procedure; either can end the work by an error. Scopes must therefore end in reverse
 * order, on their own thread.
 */
#include "engine/base/cancel.h"

#include <utility>

#include "engine/base/error.h"

static thread_local CancelScope* innermost = nullptr;

void WorkLimit::Take(int64_t work) {
  if ((left_ -= work) < 0) Fail(EngineError::MemoryLimit, "this takes more work than anything sound");
}

CancelScope::CancelScope(std::function<bool()> isCancelled, WorkLimit* limit)
    : isCancelled_(std::move(isCancelled)),
      limit_(limit),
      around_(std::exchange(innermost, this)),
      asked_(isCancelled_ ? this
             : around_    ? around_->asked_
                          : nullptr) {}

CancelScope::~CancelScope() {
  innermost = around_;
  // A rest too small for a batch moves outward, but only to a scope that counts against the same
  // limit.
  if (around_ && around_->limit_ == limit_) around_->work_ += work_;
}

WorkLimit* CancelScope::LimitOfThread() { return innermost ? innermost->limit_ : nullptr; }

void EndIfCancelled(int64_t work) {
  CancelScope* const scope = innermost;
  if (!scope) return;
  constexpr int64_t kWorkBetween = 1 << 16;  // since threads share the limit
  scope->work_ += work;
  // With 100 a call, the 656th hands on 65,600. The count is emptied before Take can raise, so
  // nothing is booked twice.
  if (scope->work_ >= kWorkBetween && scope->limit_) scope->limit_->Take(std::exchange(scope->work_, 0));
  CancelScope* const asked = scope->asked_;
  constexpr unsigned kCallsBetween = 16;  // since clocks take longer than most pieces
  if (!asked) return;
  if (asked->wasCancelled_) Fail(EngineError::Cancelled);
  if (++asked->calls_ % kCallsBetween) return;
  constexpr std::chrono::milliseconds kBetween(10);
  auto const now = std::chrono::steady_clock::now();
  if (now - asked->lastAsked_ >= kBetween) asked->Ask();
}

void EndIfCancelledNow() {
  if (innermost && innermost->asked_) innermost->asked_->Ask();
}

void CancelScope::Ask() {
  if (!wasCancelled_) {
    // Whoever is asked may do the same again before he answers.
    struct Restore {
      CancelScope* const old;
      ~Restore() { innermost = old; }
    } const restore{std::exchange(innermost, around_)};
    wasCancelled_ = isCancelled_();
    lastAsked_ = std::chrono::steady_clock::now();
  }
  if (wasCancelled_) Fail(EngineError::Cancelled);
}
