// The log of the process. Every framework exception writes a line to it when it is made. It goes nowhere until a
// caller chooses outputs, on any thread and for all of them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "framework/strings.h"

enum class LogLevel : int32_t;

class CLogParams {
 public:
  // Bits of LogOutputFlags.
  uint32_t GetLogOutputFlags() const { return outputFlags_; }
  void SetLogOutputFlags(uint32_t flags) { outputFlags_ = flags; }

  WString GetLogFileName() const { return fileName_; }
  void SetLogFileName(WString name) { fileName_ = std::move(name); }

  // A line: %T time, %d date, %t time of day, %s source, %e level, %m message; the first of each counts.
  WString GetLogFormat() const { return format_; }
  void SetLogFormat(WString format) { format_ = std::move(format); }

 private:
  uint32_t outputFlags_ = 2;
  WString fileName_;
  WString format_ = u"%T | %s | %e | %m";
};

// Replaces the outputs. They take errors only. A file that cannot be opened stays silent.
void ApplyLogParams(CLogParams const& parameters);

// Writes one whole line to every output. The message is UTF-8.
void WriteLog(LogLevel level, std::string_view message) noexcept;
