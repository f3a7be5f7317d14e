// What the engine's tests share. The engine is started on the main thread for all of them; slots can be called there
// as callers do: Qor::TypeOf(object).
#pragma once

#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <functional>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/base/stream.h"

// Starts the engine on the calling thread, as a caller does, and answers the status.
int32_t StartEngine(std::string const& resources = RESOURCES_DIR);

// A thread with the engine and a small stack, as some callers have. It ends before this does.
class SmallThread {
 public:
  explicit SmallThread(std::function<void()> action);
  ~SmallThread();
  SmallThread(SmallThread const&) = delete;

 private:
  std::function<void()> const action_;
  pthread_t thread_;
};

// What another program prints.
std::string OutputOfTool(std::string const& command);

// What an action fails with.
#define EXPECT_FAILS(code, action) EXPECT_EQ(EngineError::code, StatusOf([&] { action; }))

// While it lives, errors of the engine's slots are thrown as CoreErrors. Without one, slots answer 0, null or nothing.
class ThrowErrors {
 public:
  ThrowErrors();
  ~ThrowErrors();
};

// ---- Streams --------------------------------------------------------------------------------------------------------

// Delivers at most `step` bytes at a time.
class SlowReader : public Reader {
 public:
  SlowReader(std::string_view data, size_t step) : data_(data), step_(step) {}
  size_t Read(char* buffer, size_t count) override {
    count = data_.copy(buffer, std::min(count, step_));
    data_.remove_prefix(count);
    return count;
  }

 private:
  std::string_view data_;
  size_t step_;
};

struct Collector : Writer {
  explicit Collector(std::string& all) : all(all) {}
  void Write(std::string_view bytes) override { all.append(bytes); }
  std::string& all;
};

void WriteBySteps(Writer& writer, std::string_view data, size_t step);  // and finishes it
std::string ReadBySteps(Reader& reader, size_t step);
