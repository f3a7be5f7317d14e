// References to the objects of page content, which the engine counts: color spaces, patterns, fonts, elements.
//
//   CoreReference<CoreColorSpace> const made(ZURIdidWrite::CreateNamedColorSpace(family));  // the caller's own already
//   CoreReference<CoreColorSpace> const kept = AddCoreReference(record.space);              // of a borrowed one
#pragma once

#include "engine/api/zuridid_read.h"
#include "framework/handles.h"
#include "framework/scope_guard.h"

template <class Handle>
using CoreReference = CoreHolder<ZURIdidRead::Release, Handle>;

// Null gives an empty one.
template <class Handle>
CoreReference<Handle> AddCoreReference(Handle object) {
  ZURIdidRead::AddReference(object);
  return CoreReference<Handle>(object);
}

// An implementation that is no more than such a reference.
template <class Handle>
class CoreReferenceImpl : public Disposable {
 public:
  CoreReferenceImpl(Container const& owner, CoreReference<Handle> object)
      : Disposable(owner), object_(std::move(object)) {}

  Handle Get() const { return object_.Get(); }

 protected:
  void Replace(CoreReference<Handle> object) { object_ = std::move(object); }
  void Release() override { object_ = {}; }

 private:
  CoreReference<Handle> object_;
};
