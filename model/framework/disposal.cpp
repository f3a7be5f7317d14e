#include "framework/disposal.h"

#include <stdexcept>

#include "framework/exceptions.h"

namespace {

uint64_t ThreadNumber() {
  static std::atomic<uint64_t> last{0};
  static thread_local uint64_t number = 0;
  if (!number) number = ++last;
  return number;
}

}  // namespace

void ThrowDisposed() {
  throw Coded<std::runtime_error>(EngineError::BadObject,
                                  "Object is no longer valid (perhaps a parent object was already destroyed)");
}

DisposalManager::DisposalManager() : thread_(ThreadNumber()) {}

std::shared_ptr<DisposalManager> const& DisposalManager::Global() {
  static std::shared_ptr<DisposalManager> const manager(new DisposalManager(ForAllThreads()));
  return manager;
}

bool DisposalManager::IsOwnerThread() const { return !thread_ || thread_ == ThreadNumber(); }

bool DisposalManager::Take(Disposable& object) noexcept {
  std::lock_guard lock(mutex_);
  if (closed_) return false;
  object.next_ = nullptr;
  (first_ ? last_->next_ : first_) = &object;
  last_ = &object;
  pending_ = true;
  return true;
}

void DisposalManager::DisposeAll() noexcept {
  if (disposing_) return;
  disposing_ = true;
  while (pending_) {
    Disposable* object;
    {
      std::lock_guard lock(mutex_);
      object = first_;
      first_ = object->next_;
      pending_ = first_ != nullptr;
    }
    if (object->disposalRequested_.exchange(false)) RunAndLog([object] { object->Dispose(); });
    object->DropReference();
  }
  disposing_ = false;
}

void DisposalManager::Close() noexcept {
  for (;;) {
    RunPendingDisposals();
    std::lock_guard lock(mutex_);
    closed_ = !first_;
    if (closed_) return;
  }
}

CGlobal::CGlobal()
    : Container([]() -> Disposable& {
        struct Root : Disposable {
          Root() : Disposable(DisposalManager::Global()) {}
          void Release() override {}
        };
        static Root& root = *new Root;
        return root;
      }()) {}

Disposable::Disposable(std::shared_ptr<DisposalManager> manager) : manager_(std::move(manager)) {}

Disposable::Disposable(Container const& owner) : manager_(owner.owner_->manager_), owner_(owner.owner_) {
  if (!manager_->IsOwnerThread()) throw WrongThread();
  manager_->RunPendingDisposals();
  owner_->CheckObjectUsable();
}

// Only an object whose constructor has thrown still has children.
Disposable::~Disposable() { DisposeOwned(); }

void Disposable::JoinOwner() {
  if (owner_->state_ != State::Live) ThrowDisposed();
  // Objects of no thread end by themselves: their owner could not keep a list for all threads.
  if (manager_ != DisposalManager::Global()) owner_->children_.push_back(*this);
}

Container Disposable::Owner() const {
  if (!owner_) ThrowDisposed();  // by a procedure of the caller, in the midst of a call
  return *owner_;
}

void Disposable::CheckObjectUsable() {
  if (!manager_->IsOwnerThread()) throw WrongThread();
  if (state_ == State::Live && !Valid()) Dispose();
  if (state_ == State::Disposed) ThrowDisposed();
}

void Disposable::Dispose() {
  State live = State::Live;
  if (!state_.compare_exchange_strong(live, State::Disposing)) return;
  DisposeOwned();
  try {
    Release();
  } catch (...) {
    state_ = State::Live;
    throw;
  }
  EndDisposal();
}

// One after the other, not one within the other: each may be the child of the one before, for a hundred thousand of
// them.
void Disposable::DisposeOwned() noexcept {
  while (!children_.empty()) {
    Disposable& first = children_.front();
    if (first.state_ == State::Live && !first.children_.empty()) {
      first.state_ = State::AfterChildren;
      children_.splice(children_.begin(), first.children_);
      continue;
    }
    boost::intrusive_ptr<Disposable> const child(&first);
    children_.pop_front();
    child->DisposeForGood();
  }
}

void Disposable::DisposeForGood() noexcept {
  State after = State::AfterChildren;
  state_.compare_exchange_strong(after, State::Live);
  RunAndLog([this] { Dispose(); });
  if (state_ == State::Live) EndDisposal();  // releasing failed, and nobody will try again
}

void Disposable::EndDisposal() noexcept {
  state_ = State::Disposed;
  unlink();
  // An owner may go with its last child, and its own owner with it.
  boost::intrusive_ptr<Disposable> owner = std::move(owner_);
  if (manager_ == DisposalManager::Global()) return;
  DisposalManager& manager = *manager_;
  if (manager.nextOwner_ && !*manager.nextOwner_) return manager.nextOwner_->swap(owner);
  boost::intrusive_ptr<Disposable> next;
  auto* const before = std::exchange(manager.nextOwner_, &next);
  for (; owner; owner.swap(next)) owner.reset();
  manager.nextOwner_ = before;
}

void Disposable::DisposeOnOwnerThread() {
  boost::intrusive_ptr<Disposable> self(this);
  if (manager_->IsOwnerThread()) return Dispose();
  if (disposalRequested_.exchange(true)) return;
  if (manager_->Take(*this)) self.detach();
}

void Disposable::DropReference() noexcept {
  int32_t references = references_.load(std::memory_order_acquire);
  while (references > 1) {
    if (references_.compare_exchange_weak(references, references - 1, std::memory_order_acq_rel)) return;
  }
  // The last reference is given back on the object's own thread. Once that has ended, everything in the engine has been
  // released, and only memory is left.
  if (!manager_->IsOwnerThread()) {
    if (!manager_->Take(*this)) delete this;
    return;
  }
  DisposeForGood();
  // Releasing may have handed out references.
  if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}
