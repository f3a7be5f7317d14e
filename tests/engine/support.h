// What the engine's tests share. The engine is started on the main thread for all of them; slots can be called there
// as callers do: Qor::TypeOf(object).
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "engine/base/error.h"

// Starts the engine on the calling thread, as a caller does, and answers the status.
int32_t StartEngine(std::string const& resources = RESOURCES_DIR);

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
