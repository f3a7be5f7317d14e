// What public objects are made of: small handles that are copied like values and share one implementation.
//
//   class CPage : public HasImplementation<CPageImpl> {
//    public:
//     double GetRotation() const { return implementation_->GetRotation(); }
//   };
#pragma once

#include <type_traits>
#include <utility>

#include "framework/disposal.h"

// A shared implementation that is checked before every use, and kept alive until the use has ended.
template <class T>
class WrappedSharedPtr {
 public:
  WrappedSharedPtr() = default;
  explicit WrappedSharedPtr(T* implementation) : implementation_(implementation) {}

  // A view of the same implementation as what it really is; empty when it is something else.
  template <class Base>
  explicit WrappedSharedPtr(WrappedSharedPtr<Base> const& base) : implementation_(dynamic_cast<T*>(base.Unchecked())) {}

  boost::intrusive_ptr<T> operator->() const {
    implementation_->CheckObjectUsable();
    return implementation_;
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

 protected:
  explicit HasImplementation(T* implementation) : implementation_(implementation) {}
  ~HasImplementation() = default;
  HasImplementation(HasImplementation const&) = default;
  HasImplementation& operator=(HasImplementation const&) = default;

  WrappedSharedPtr<T> implementation_;

  friend class Container;
};

// Where a new implementation belongs: the first argument of every implementation's constructor. Every handle converts
// to the container of its own implementation.
class Container {
 public:
  template <class T>
  Container(HasImplementation<T> const& handle) : Container(*handle.implementation_.Unchecked()) {}
  Container(Disposable& owner) : owner_(&owner), children_(&owner.Children()), manager_(owner.Manager()) {}

 protected:
  Container(ContainerImpl* children, std::shared_ptr<DisposalManager> manager)
      : children_(children), manager_(std::move(manager)) {}

 private:
  friend class Disposable;
  friend Container CurrentLibrary();

  boost::intrusive_ptr<Disposable> owner_;  // null: the library, or nobody
  ContainerImpl* children_;                 // null: nobody
  std::shared_ptr<DisposalManager> manager_;
};

// For objects that belong to no thread and no owner.
class CGlobal : public Container {
 public:
  CGlobal() : Container(nullptr, DisposalManager::Global()) {}
};

// The calling thread's library, for objects that belong to no document. Throws when it is not initialised.
Container CurrentLibrary();
