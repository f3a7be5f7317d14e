// Lifetimes. What stands behind a public object (CPage) is an implementation (CPageImpl), a Disposable. It belongs to
// the thread that made it and to an owner, whose end it shares:
//
//   - It is disposed, that is, gives up what it holds in the engine, when its last handle goes, when its owner is
//     disposed, or when somebody asks; its own children go before it. After that every use of it fails.
//   - All of this happens on its own thread. A managed finaliser that drops the last handle on another one leaves the
//     reference to the thread's DisposalManager, which gives it back there when the thread next makes an object.
#pragma once

#include <atomic>
#include <boost/intrusive/list.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

class Container;
class Disposable;

// Work for one thread, left there by others. Nobody waits for it.
class DisposalManager {
 public:
  static std::shared_ptr<DisposalManager> const& Global();  // of objects that belong to no thread

  DisposalManager();  // for the calling thread
  bool IsOwnerThread() const;

  // Runs the call on the owner thread when that next gets to it. False when the thread has ended.
  bool RequestCall(std::function<void()> call);

  // On the owner thread. Calls run in order and without a lock; one that fails is logged.
  void RunPendingDisposals() {
    if (pending_.load(std::memory_order_relaxed)) RunQueuedCalls();
  }
  void Close();  // runs what is left and takes no more

 private:
  struct ForAllThreads {};
  explicit DisposalManager(ForAllThreads) : thread_(0) {}
  void RunQueuedCalls();

  uint64_t const thread_;  // a number that is never used again; 0 is every thread
  std::atomic<bool> pending_{false};
  std::mutex mutex_;  // guards the rest
  std::deque<std::function<void()>> calls_;
  bool closed_ = false;
};

using ChildHook = boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>>;

// The objects created under one owner.
class ContainerImpl {
 public:
  void Add(Disposable& child) { children_.push_back(child); }

  // Every child, with its own children before it. One that fails is logged and does not stop the others.
  void DisposeAll();

 private:
  boost::intrusive::list<Disposable, boost::intrusive::constant_time_size<false>> children_;
};

class Disposable : public ChildHook {
 public:
  Disposable(Disposable const&) = delete;
  Disposable& operator=(Disposable const&) = delete;

  // Runs before every use through a handle. Throws std::runtime_error for an object that is disposed, whose thing in
  // the document has gone, or that belongs to another thread.
  void CheckObjectUsable();

  // Children first, then the object itself; once. A failure is reported, and the next call tries again.
  void Dispose();

  // What handles offer as DisposeChildren: disposes the object now, or later when it belongs to another thread.
  void DisposeOnOwnerThread();

  ContainerImpl& Children() { return children_; }
  std::shared_ptr<DisposalManager> const& Manager() const { return manager_; }

 protected:
  explicit Disposable(Container const& owner);
  virtual ~Disposable() = default;

  virtual void Release() = 0;                  // gives up what the object holds in the engine
  virtual bool Valid() const { return true; }  // whether its thing in the document still exists

 private:
  friend void intrusive_ptr_add_ref(Disposable* object) { object->references_.fetch_add(1, std::memory_order_relaxed); }
  friend void intrusive_ptr_release(Disposable* object) { object->DropReference(); }
  friend class ContainerImpl;

  void DropReference();
  void DisposeForGood() noexcept;
  void EndDisposal();

  enum class State : uint8_t { Live, Disposing, Disposed };

  std::atomic<int32_t> references_{0};
  State state_ = State::Live;
  std::shared_ptr<DisposalManager> const manager_;
  boost::intrusive_ptr<Disposable> owner_;  // kept alive until this object is disposed
  ContainerImpl children_;
};
