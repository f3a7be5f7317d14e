// Objects that callers count references of: elements, contents, clips, fonts, color spaces, patterns, states.
//
//   class ColorSpace : public Counted {
//    public:
//     static constexpr CountedKind kKind = CountedKind::ColorSpace;
//   };
//   Ref<ColorSpace> space = MakeRef<ColorSpace>(…);          // held by the engine
//   return GiveOut<CoreColorSpace>(space);                   // a new reference, the caller's to give back
//   return Borrow<CoreColorSpace>(space);                    // none: the handle lives as long as its holder
//   ColorSpace& space = CountedOf<ColorSpace>(handle);       // raises BadArgument for null, stale and other ones
//
// An object goes with its last reference, whoever held it. Callers can only give back what they were given. Objects
// belong to their thread, where all that callers have left goes when the engine ends.
#pragma once

#include <cstdint>
#include <utility>

#include "engine/api/types.h"
#include "engine/base/error.h"

enum class CountedKind : uint8_t {
  Element = 1,
  Content,
  Clip,
  Font,
  SystemFont,
  CMap,
  ColorSpace,
  Pattern,
  ExtGState,
  DeviceNColors,
};

class Counted {
 public:
  Counted& operator=(Counted const&) = delete;

  void Retain() { references_++; }
  void Release() {
    if (--references_ == 0) delete this;
  }
  uint32_t References() const { return references_; }

  CountedKind Kind() const { return kind_; }
  uint64_t Handle();                                      // one for as long as the object lives
  static Counted* Find(uint64_t handle);                  // null for a null or stale one
  static void AddCallersReference(uint64_t handle);       // both ignore null and stale ones, and references that
  static void GiveBackCallersReference(uint64_t handle);  // nobody has been given
  bool IsHeldByCallers() const;
  bool HasOneOwner() const;  // besides callers
  // Callers who hold the object hold the other one from now on, which nobody has been given yet. Not while anybody
  // else but its one owner has it.
  void PassCallersTo(Counted& other);

 protected:
  explicit Counted(CountedKind kind) : kind_(kind) {}
  Counted(Counted const& other) : kind_(other.kind_) {}  // a copy has references and a handle of its own
  virtual ~Counted();

 private:
  uint32_t references_ = 0;
  uint32_t place_ = 0;  // in the thread's table of handles; 0: nobody has one
  CountedKind const kind_;
};

// A reference that the engine holds.
template <class T>
class Ref {
 public:
  Ref() = default;
  Ref(T* object) : object_(object) {  // NOLINT: as plain as a pointer
    if (object_) object_->Retain();
  }
  Ref(Ref const& other) : Ref(other.object_) {}
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class Other>
  Ref(Ref<Other> const& other) : Ref(other.Get()) {}
  ~Ref() {
    if (object_) object_->Release();
  }
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  T* Get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_; }
  friend bool operator==(Ref const& a, Ref const& b) { return a.object_ == b.object_; }
  friend bool operator!=(Ref const& a, Ref const& b) { return a.object_ != b.object_; }

 private:
  T* object_ = nullptr;
};

template <class T, class... Arguments>
Ref<T> MakeRef(Arguments&&... arguments) {
  return Ref<T>(new T(std::forward<Arguments>(arguments)...));
}

// Null for a handle that is null, stale or of another kind.
template <class T, class Handle>
T* FindCounted(Handle handle) {
  Counted* const object = Counted::Find(handle.value);
  return object && object->Kind() == T::kKind ? static_cast<T*>(object) : nullptr;
}

template <class T, class Handle>
T& CountedOf(Handle handle) {
  T* const object = FindCounted<T>(handle);
  if (!object) Fail(EngineError::BadArgument);
  return *object;
}

template <class Handle, class T>
Handle Borrow(Ref<T> const& object) {
  Handle handle;
  handle.value = object ? object->Handle() : 0;
  return handle;
}

template <class Handle, class T>
Handle GiveOut(Ref<T> const& object) {
  Handle const handle = Borrow<Handle>(object);
  Counted::AddCallersReference(handle.value);
  return handle;
}
