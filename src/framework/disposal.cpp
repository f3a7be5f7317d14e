/*
 * Ends the lives of implementations on the thread that made them. Disposal takes an object's
 * children first, then calls its Release, then marks it so that later use throws. A last reference
 * dropped on another thread becomes a call in the queue of the owner's DisposalManager, which runs
 * it when that thread makes its next object or closes the manager. State and child lists have no
 * lock, so the work must reach the owner thread.
 */
#include "framework/disposal.h"

#include <stdexcept>
#include <utility>

#include "framework/exceptions.h"
#include "framework/handles.h"

namespace {

uint64_t ThreadNumber() {
  // Counted up before use, so the first thread gets 1 and 0 stays free for the manager of all
  // threads.
  static std::atomic<uint64_t> last{0};
  static thread_local uint64_t const number = ++last;
  return number;
}

}  // namespace

DisposalManager::DisposalManager() : thread_(ThreadNumber()) {}

std::shared_ptr<DisposalManager> const& DisposalManager::Global() {
  static auto const& manager = *new std::shared_ptr<DisposalManager>(new DisposalManager(ForAllThreads()));
  return manager;  // never destroyed: static objects may outlive any other
}

bool DisposalManager::IsOwnerThread() const { return !thread_ || thread_ == ThreadNumber(); }

bool DisposalManager::RequestCall(std::function<void()> call) {
  std::lock_guard lock(mutex_);
  if (closed_) return false;
  calls_.push_back(std::move(call));
  pending_ = true;
  return true;
}

void DisposalManager::RunQueuedCalls() {
  for (;;) {
    std::function<void()> call;
    {
      std::lock_guard lock(mutex_);
      if (calls_.empty()) {
        pending_ = false;
        return;
      }
      // Taken out under the lock but run without it: a call may queue another one, which needs the
      // same mutex.
      call = std::move(calls_.front());
      calls_.pop_front();
    }
    RunAndLog(call);
  }
}

void DisposalManager::Close() {
  for (;;) {
    RunQueuedCalls();
    std::lock_guard lock(mutex_);
    // The check and the closing share one lock. A call that arrives after the run above is seen
    // here and gets another round instead of being lost.
    closed_ = calls_.empty();
    if (closed_) return;
  }
}

void ContainerImpl::DisposeAll() {
  while (!children_.empty()) {
    boost::intrusive_ptr<Disposable> child(&children_.front());
    children_.pop_front();
    child->DisposeForGood();
  }
}

Disposable::Disposable(Container const& owner) : manager_(owner.manager_), owner_(owner.owner_) {
  if (!manager_->IsOwnerThread()) throw std::runtime_error(kWrongThread);
  manager_->RunPendingDisposals();
  if (owner_) owner_->CheckObjectUsable();
  if (owner.children_) owner.children_->Add(*this);
}

void Disposable::CheckObjectUsable() {
  if (!manager_->IsOwnerThread()) throw std::runtime_error(kWrongThread);
  if (state_ == State::Live && !Valid()) Dispose();
  if (state_ == State::Disposed) {
    throw std::runtime_error("Object is no longer valid (perhaps a parent object was already destroyed)");
  }
}

void Disposable::Dispose() {
  if (state_ != State::Live) return;
  state_ = State::Disposing;
  children_.DisposeAll();
  try {
    Release();
  } catch (...) {
    // Live again, so that a later call retries Release; the children are disposed already.
    state_ = State::Live;
    throw;
  }
  EndDisposal();
}

void Disposable::EndDisposal() {
  state_ = State::Disposed;
  unlink();
  owner_.reset();
}

void Disposable::DisposeForGood() noexcept {
  RunAndLog([this] { Dispose(); });
  if (state_ == State::Live) EndDisposal();  // releasing failed, and nobody will try again
}

void Disposable::DisposeOnOwnerThread() {
  if (manager_->IsOwnerThread()) return Dispose();
  manager_->RequestCall([self = boost::intrusive_ptr<Disposable>(this)] { self->Dispose(); });
}

void Disposable::DropReference() {
  bool const here = manager_->IsOwnerThread();
  int32_t references = references_.load(std::memory_order_relaxed);
  do {
    // The last reference is given back on the object's own thread. Once that has ended, the engine has let go of
    // everything there, and only memory is left.
    if (references == 1 && !here) {
      if (!manager_->RequestCall([this] { DropReference(); })) delete this;
      return;
    }
  } while (!references_.compare_exchange_weak(references, references - 1, std::memory_order_acq_rel));
  if (references > 1) return;

  // Releasing may hand out references for a while; the object must not go twice.
  references_ = 1;
  DisposeForGood();
  // If a handle made during the release still exists, the count does not reach 0 here, and
  // dropping that handle deletes the object.
  if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}
