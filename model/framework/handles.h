// What public objects are made of: small handles that are copied like values and share one implementation.
//
//   class CPage : public HasImplementation<CPageImpl> {
//    public:
//     CPage(CDocument const& document, CorePage page) : HasImplementation(document, page) {}
//     double GetRotation() const { return implementation_->GetRotation(); }
//   };
#pragma once

#include <utility>

#include "engine/api/kx_extras.h"
#include "framework/disposal.h"
#include "framework/scope_guard.h"

// A shared implementation that is checked before every use, and kept alive until the use has ended.
template <class T>
class WrappedSharedPtr {
 public:
  WrappedSharedPtr() = default;
  explicit WrappedSharedPtr(boost::intrusive_ptr<T> implementation) : implementation_(std::move(implementation)) {}

  // A view of the same implementation as what it really is; empty when it is something else.
  template <class Base>
  explicit WrappedSharedPtr(WrappedSharedPtr<Base> const& base) : implementation_(dynamic_cast<T*>(base.Unchecked())) {}

  boost::intrusive_ptr<T> operator->() const {
    boost::intrusive_ptr<T> used = implementation_;
    used->CheckObjectUsable();
    return used;
  }
  T* Unchecked() const { return implementation_.get(); }
  explicit operator bool() const { return bool(implementation_); }

 private:
  boost::intrusive_ptr<T> implementation_;
};

template <class T>
class HasImplementation {
 public:
  // Disposes the object with all that was created under it; every later use of any handle of it fails.
  void DisposeChildren() const { implementation_.Unchecked()->DisposeOnOwnerThread(); }

  // Whether this thread may use it; a few objects are for all.
  bool BelongsToThread() const { return &implementation_.Unchecked()->Manager() != DisposalManager::Global().get(); }

 protected:
  // Makes a handle with a new implementation T(owner, arguments…).
  template <class... Arguments>
  explicit HasImplementation(Container const& owner, Arguments&&... arguments)
      : implementation_(Disposable::New<T>(owner, std::forward<Arguments>(arguments)...)) {}

  // Takes an implementation that exists, or that Disposable::New has made of a class derived from T.
  explicit HasImplementation(boost::intrusive_ptr<T> implementation) : implementation_(std::move(implementation)) {}
  explicit HasImplementation(T*) = delete;

  ~HasImplementation() = default;
  HasImplementation(HasImplementation const&) = default;
  HasImplementation(HasImplementation&&) = default;  // what is left may only be destroyed or assigned to
  HasImplementation& operator=(HasImplementation const&) = default;
  HasImplementation& operator=(HasImplementation&&) = default;

  WrappedSharedPtr<T> implementation_;

  friend class Container;
};

template <class T>
Container::Container(HasImplementation<T> const& handle) : Container(*handle.implementation_.Unchecked()) {}

// The engine's handle of an object, which is kept until Release.
template <class Handle>
class HeldHandle {
 public:
  HeldHandle() = default;
  explicit HeldHandle(Handle handle) : handle_(handle) {
    QorObj const object{{handle.value}};
    if (KXExtras::HoldObject(object)) hold_ = CoreHolder<KXExtras::LetGoOfObject>(object);
  }

  Handle Get() const { return handle_; }
  void Release() {
    handle_ = {};
    hold_ = {};
  }

 private:
  Handle handle_{};
  CoreHolder<KXExtras::LetGoOfObject> hold_;
};

// An implementation that is no more than the engine's handle of something in a document, and ends with that:
//
//   using CBookmarkImpl = CoreHandleImpl<CoreBookmark, RARuziv::IsBookmarkValid>;
template <class Handle, auto const& isValid>
class CoreHandleImpl : public Disposable {
 public:
  CoreHandleImpl(Container const& owner, Handle handle) : Disposable(owner), handle_(handle) {}

  Handle Get() const { return handle_.Get(); }

 protected:
  void Release() override { handle_.Release(); }

 private:
  bool Valid() const override { return isValid(handle_.Get()); }

  HeldHandle<Handle> handle_;
};
