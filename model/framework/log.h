// The log of the process. Every framework exception writes a line to it when it is made. It goes nowhere until a
// caller chooses outputs, on any thread and for all of them.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <utility>

#include "engine/api/codes_library.h"
#include "framework/strings.h"

class CLogParams {
 public:
  LogOutputFlags GetLogOutputFlags() const { return outputs_; }
  void SetLogOutputFlags(LogOutputFlags outputs) { outputs_ = outputs; }

  WString GetLogFileName() const { return fileName_; }
  void SetLogFileName(WString name) { fileName_ = std::move(name); }

  // A line: %T time, %d date, %t time of day, %s source, %e level, %m message; the first of each counts.
  WString GetLogFormat() const { return format_; }
  void SetLogFormat(WString format) { format_ = std::move(format); }

 private:
  LogOutputFlags outputs_ = LogOutputFlags::Console;
  WString fileName_;
  WString format_ = u"%T | %s | %e | %m";
};

// Replaces the outputs. A file that cannot be opened stays silent until it can be.
void ApplyLogParams(CLogParams const& parameters);

// Writes one whole line to every output. Never fails: the error itself matters more than its line.
void LogException(std::string_view message) noexcept;

std::string FormatLogLine(std::string format, std::string_view message, time_t time);
