// The library: temporary data, the log, how its start went.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// Where temporary data go.
enum class TempStore : int32_t {
  Disk = 1,    // in files, in the folder for temporary files; the default
  Memory = 2,  // in memory: nothing goes to the disk
};

// Where errors are logged.
enum class LogOutputFlags : uint32_t {
  None = 0,        // nowhere
  Console = 0x2,   // to the standard output
  File = 0x4,      // to the log file
  EventLog = 0x8,  // to the log of the system (syslog)
};

enum class LogLevel : int32_t {  // How grave a message is.
  Debug = 100,
  Info = 200,  // default threshold
  Warning = 300,
  Error = 400,
  Fatal = 500,
};

// ---- Engine only ----------------------------------------------------------------------------------------------------

// The engine's start also answers any EngineError.
enum class StartupStatus : int32_t {
  Started = 0,
  Failed = 1,
};

template <>
struct IsFlags<LogOutputFlags> : std::true_type {};
