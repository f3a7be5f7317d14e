// What stands around the call in every exported function. The functions themselves are generated (README.md).
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <typeinfo>
#include <utility>
#include <vector>

#include "framework/exceptions.h"
#include "interop/text.h"

// ---- Arguments ------------------------------------------------------------------------------------------------------

// A missing one is refused by throwing. `type` is the parameter's type as it is declared.

[[noreturn]] void RefuseNull(char const* type);           // "Attempt to dereference null CPage *"
[[noreturn]] void RefuseNullReference(char const* type);  // "CPage const & type is null"
[[noreturn]] void RefuseNullText();

// Ends the operation that called a procedure of the caller, since that answered null where an object is needed.
[[noreturn]] void RefuseNullResult(char const* message);

template <class T>
T* Required(void* object, char const* type) {
  if (!object) RefuseNull(type);
  return static_cast<T*>(object);
}

template <class T>
T* Referred(void* object, char const* type) {
  if (!object) RefuseNullReference(type);
  return static_cast<T*>(object);
}

inline WString RequiredText(char16_t const* text) {
  if (!text) RefuseNullText();
  return BstrToWString(text);
}

// ---- Failures -------------------------------------------------------------------------------------------------------

// A position or count that a vector refuses; what() names the argument.
struct BadPosition : std::out_of_range {
  using out_of_range::out_of_range;
};

// A range that does not lie in a vector.
struct BadRange : std::invalid_argument {
  using invalid_argument::invalid_argument;
};

// A procedure of the caller has failed. The managed side keeps the exception and throws it when the export has
// returned; this one ends the operation until then.
struct CallbackFailure {};

// Around what starts or ends the library: there, an error of the engine is one like any other, whose code is only told
// besides.
template <class Function>
void ReportWithoutCode(Function&& function) {
  try {
    function();
  } catch (QuilleryError const& error) {
    throw Coded<std::runtime_error>(error, error.what());
  }
}

// Tells the caller, from a catch block, what has been thrown.
void ReportFailure() noexcept;

template <class Result>
Result Failed() noexcept {
  ReportFailure();
  return Result();
}

// Around every call of a procedure of the caller: they throw CallbackFailure when it cannot be called, since the
// runtime has left a thread that exits, and when it has failed.
void BeginCallback();
void EndCallback();

// ---- Results --------------------------------------------------------------------------------------------------------

// An object reaches the caller through a procedure, and the export itself returns null. The procedure is the one that
// is registered for the object's class, or the one for all others, which gets the number of the class.

using Factory = void (*)(void* object, uint8_t owns);

struct ExportedClass {
  char const* name = nullptr;  // as callers know it; null when it is not exported
  int32_t number = 0;
  std::atomic<Factory> factory{nullptr};
  size_t size = 0;
  void* (*copy)(void const* object) = nullptr;  // null when objects of the class cannot be copied
};

template <class T>
void* CopyObject(void const* object) {
  return new T(*static_cast<T const*>(object));
}

template <class T>
inline ExportedClass exportedClass;

// Makes a class known, so that its objects are recognised behind a pointer to their base.
bool AddClass(std::type_info const& type, ExportedClass& exported);
ExportedClass* FindClass(std::type_info const& type);

template <class T>
bool AddClass(char const* name, int32_t number) {
  exportedClass<T>.name = name;
  exportedClass<T>.number = number;
  exportedClass<T>.size = sizeof(T);
  if constexpr (std::is_copy_constructible_v<T> && !std::is_abstract_v<T>) exportedClass<T>.copy = CopyObject<T>;
  return AddClass(typeid(T), exportedClass<T>);
}

// The object's own class; where that is not exported, the one it is seen as.
template <class T>
ExportedClass& ClassOf(T const& object) {
  if constexpr (std::is_polymorphic_v<T>) {
    if (typeid(object) != typeid(T)) {
      if (ExportedClass* exported = FindClass(typeid(object))) return *exported;
    }
  }
  return exportedClass<T>;
}

enum class Users : uint8_t { AllThreads, ItsThread };
template <class T>
auto UsersOf(T const& handle, int) -> decltype(handle.BelongsToThread(), Users()) {
  return handle.BelongsToThread() ? Users::ItsThread : Users::AllThreads;
}
template <class T>
Users UsersOf(T const&, ...) {
  return Users::AllThreads;
}

// False when nobody takes objects of the class.
bool Give(void* object, bool owns, Users users, ExportedClass const& exported);

// `owns`: the caller deletes the object; otherwise it is part of another one.
template <class T>
void* HandOver(T* object, bool owns) {
  if (!object) return nullptr;
  bool const isTaken = Give(const_cast<std::remove_const_t<T>*>(object), owns, UsersOf(*object, 0), ClassOf(*object));
  if (!isTaken && owns) delete object;
  return nullptr;
}

template <class T>
void* HandOver(std::unique_ptr<T> object) {
  return HandOver(object.release(), true);
}

// What the managed side makes of a narrow text is what the export returns.
char* HandOver(std::string const& text);
Bstr HandOver(WString const& text);  // never null, which the caller would take for no text

// Vectors are returned themselves.
template <class T>
void* HandOver(std::vector<T>* vector, bool) {
  return vector;
}

// A new object of the same class; handles share what they stand for. Null when its class cannot be copied.
template <class T>
std::unique_ptr<T> Copy(T const& object) {
  auto* copy = ClassOf(object).copy;
  return std::unique_ptr<T>(copy ? static_cast<T*>(copy(&object)) : nullptr);
}

// Handles dispose what was created under their object; values have nothing to dispose.
template <class T>
auto DisposeChildren(T const& handle, int) -> decltype(handle.DisposeChildren()) {
  handle.DisposeChildren();
}
template <class T>
void DisposeChildren(T const&, ...) {}
