// Lifetimes. What stands behind a public object (CPage) is an implementation (CPageImpl), a Disposable. It belongs to
// the thread that made it and to an owner, whose end it shares:
//
//   - It is disposed, that is, gives up what it holds in the engine, when its last handle goes, when its owner is
//     disposed, or when somebody asks; its own children go before it. After that every use of it fails.
//   - All of this happens on its own thread. A managed finaliser that drops the last handle on another one leaves the
//     object to the thread's DisposalManager, which disposes of it when the thread next makes an object.
//   - An owner that still has children is kept, also without a handle.
#pragma once

#include <atomic>
#include <boost/intrusive/list.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>

class Disposable;
template <class T>
class HasImplementation;

[[noreturn]] void ThrowDisposed();

// Objects of one thread that others have let go of. Nobody waits for it.
class DisposalManager {
 public:
  static std::shared_ptr<DisposalManager> const& Global();  // of objects that belong to no thread

  DisposalManager();  // for the calling thread
  bool IsOwnerThread() const;

  // Disposes of the objects, on the owner thread, in the order in which they came. Failures are logged.
  void RunPendingDisposals() noexcept {
    if (pending_.load(std::memory_order_relaxed)) DisposeAll();
  }
  void Close() noexcept;                           // the same, and takes no more
  bool IsDisposing() const { return disposing_; }  // of the owner thread

 private:
  friend class Disposable;
  struct ForAllThreads {};
  explicit DisposalManager(ForAllThreads) : thread_(0) {}

  bool Take(Disposable& object) noexcept;  // with one reference to it; false when the thread has ended
  void DisposeAll() noexcept;

  bool disposing_ = false;                                 // of the owner thread: what is disposed may make objects
  boost::intrusive_ptr<Disposable>* nextOwner_ = nullptr;  // the same: takes the owner of what ends now
  uint64_t const thread_;                                  // a number that is never used again; 0 is every thread
  std::atomic<bool> pending_{false};                       // whether there is a first
  std::mutex mutex_;  // guards the rest, and is never held while an object is disposed
  Disposable* first_ = nullptr;
  Disposable* last_ = nullptr;
  bool closed_ = false;
};

// The place of a new implementation: the first argument of every implementation's constructor. Every handle converts to
// the container of its own implementation.
class Container {
 public:
  template <class T>
  Container(HasImplementation<T> const& handle);
  Container(Disposable& owner);

 private:
  friend class Disposable;
  boost::intrusive_ptr<Disposable> owner_;
};

// The container of objects that belong to no thread and no owner.
struct CGlobal : Container {
  CGlobal();
};

// The calling thread's library, for objects that belong to no document. Throws when it is not initialised.
Container CurrentLibrary();

using ChildHook = boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>>;

class Disposable : public ChildHook {
 public:
  Disposable(Disposable const&) = delete;
  Disposable& operator=(Disposable const&) = delete;

  // The only way to make an implementation: T(owner, arguments…). Its owner knows it once it is complete.
  template <class T, class... Arguments>
  static boost::intrusive_ptr<T> New(Container const& owner, Arguments&&... arguments) {
    boost::intrusive_ptr<T> object(new T(owner, std::forward<Arguments>(arguments)...), false);
    object->JoinOwner();
    return object;
  }

  // Runs before every use through a handle. Throws std::runtime_error for an object that is disposed, whose thing in
  // the document has gone, or that belongs to another thread.
  void CheckObjectUsable();

  // Children first, then the object itself; once. A failure is reported, and the next call tries again. The caller
  // holds a reference.
  void Dispose();

  // What handles offer as DisposeChildren: disposes the object now, or later when it belongs to another thread.
  void DisposeOnOwnerThread();

  // The container for objects handed out that may outlive this one. Made under the object itself, they end with it.
  Container Owner() const;

  DisposalManager const& Manager() const { return *manager_; }

 protected:
  explicit Disposable(Container const& owner);
  explicit Disposable(std::shared_ptr<DisposalManager> manager);  // an owner without an owner
  virtual ~Disposable();  // on any thread: frees memory only, for what is in the engine has been released

  virtual void Release() = 0;                  // gives up what the object holds in the engine
  virtual bool Valid() const { return true; }  // whether its thing in the document still exists

 private:
  friend void intrusive_ptr_add_ref(Disposable* object) { object->references_.fetch_add(1, std::memory_order_relaxed); }
  friend void intrusive_ptr_release(Disposable* object) { object->DropReference(); }
  friend class DisposalManager;

  void JoinOwner();
  void DropReference() noexcept;
  void DisposeForGood() noexcept;
  void DisposeOwned() noexcept;
  void EndDisposal() noexcept;

  enum class State : uint8_t { Live, AfterChildren, Disposing, Disposed };

  std::atomic<int32_t> references_{1};  // the first is that of whoever makes the object
  std::atomic<State> state_{State::Live};
  std::atomic<bool> disposalRequested_{false};  // by another thread
  Disposable* next_ = nullptr;                  // among those left to the manager
  std::shared_ptr<DisposalManager> const manager_;
  boost::intrusive_ptr<Disposable> owner_;  // kept until this object is disposed
  boost::intrusive::list<Disposable, boost::intrusive::constant_time_size<false>> children_;
};

inline Container::Container(Disposable& owner) : owner_(&owner) {}
