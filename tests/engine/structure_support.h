// What tests of a document's structure share.
#pragma once

#include <string>
#include <vector>

#include "tests/engine/document_support.h"

// A text as callers hold it; UTF-8 here.
class CallersText {
 public:
  explicit CallersText(std::string const& text = {});
  explicit CallersText(CoreTextHandle handle) : handle_(handle) {}  // takes it over
  ~CallersText();
  CallersText(CallersText const&) = delete;
  CallersText& operator=(CallersText const&) = delete;

  operator CoreTextHandle() const { return handle_; }
  std::string Utf8() const;

 private:
  CoreTextHandle handle_;
};

// A list that the engine hands out, with its last value left off; the block is freed.
template <class Value>
std::vector<Value> TakeList(Value* list, Value last = {}) {
  std::vector<Value> values;
  for (Value* value = list; value && *value != last; value++) values.push_back(*value);
  BrioSupport::Free(list);
  return values;
}

// A new file in a folder of its own, with the document as it is now; both are gone at the end.
class SavedCopy {
 public:
  explicit SavedCopy(CoreDoc doc);
  ~SavedCopy();
  SavedCopy(SavedCopy const&) = delete;
  SavedCopy& operator=(SavedCopy const&) = delete;

  std::string folder, path;
};
