// Calls exports as .NET does: registers the procedures of the managed side and tells what reached them.
//
//   Object const page = CSharp_Document_GetPage(document, 0);
//   EXPECT_EQ(TakeFailure(), "");
//   CSharp_Page_Rotation_get(page);
#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "exports.h"
#include "interop/streams.h"
#include "tests/model/support.h"

struct Made {
  std::string name;  // of the class, as callers know it; empty when nothing was handed over
  void* object = nullptr;
  bool owned = false;
  void (*destroy)(void*) = nullptr;  // the export that deletes it
};

// Since the last call of the same function. A failure is "ArgumentNullException: message", with "(parameter)" behind it
// where one is named; an engine error is "LibraryException 5: message (title, information)".
std::string TakeFailure();
Made TakeMade();

// What an export has just handed over. It lives as long as this scope, as in a C# `using`.
class Object {
 public:
  Object() : made_(TakeMade()) {}
  Object(void*) : Object() {}  // the export's own result, which is null
  Object(Object&& other) noexcept : made_(std::exchange(other.made_, {})) {}
  Object& operator=(Object&& other) noexcept {
    std::swap(made_, other.made_);
    return *this;
  }
  ~Object() { Delete(); }

  void Delete() {
    if (made_.owned) made_.destroy(made_.object);
    made_ = {};
  }

  std::string Kind() const { return made_.name; }
  operator void*() const { return made_.object; }

 private:
  Made made_;
};

// What an export has returned itself: a vector, or an item of one. Ends with the scope.
template <void (*destroy)(void*)>
class Returned {
 public:
  explicit Returned(void* object) : object_(object) {}
  Returned(Returned&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~Returned() {
    if (object_) destroy(object_);
  }
  operator void*() const { return object_; }

 private:
  void* object_;
};

// A text that an export has returned, as UTF-8; "null" for none.
std::string TakeText(Bstr text);

// An argument.
class GivenText {
 public:
  explicit GivenText(WString const& text) : text_(WStringToBstr(text)) {}
  ~GivenText() { FreeBstr(text_); }
  GivenText(GivenText const&) = delete;
  GivenText& operator=(GivenText const&) = delete;
  operator Bstr() const { return text_; }

 private:
  Bstr text_;
};

// What director_connect takes: Delegate([](int32_t count) -> void* { … }).
template <class Function>
void* Delegate(Function function) {
  return reinterpret_cast<void*>(+function);
}
