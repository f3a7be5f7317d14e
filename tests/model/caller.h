// Calls exports as .NET does: registers the procedures of the managed side and tells what reached them.
//
//   CSharp_Document_GetPage(document, 0);
//   EXPECT_EQ(TakeFailure(), "");
//   Made page = TakeMade();  // "Page", to be deleted with CSharp_delete_Page
#pragma once

#include <string>

#include "exports.h"

struct Made {
  std::string name;  // of the class, as callers know it; empty when nothing was handed over
  void* object = nullptr;
  bool owned = false;
};

// Since the last call of the same function. A failure is "ArgumentNullException: message", with "(parameter)" behind it
// where one is named; an engine error is "LibraryException 5: message (title, information)".
std::string TakeFailure();
Made TakeMade();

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
