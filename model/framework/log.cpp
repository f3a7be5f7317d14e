#include "framework/log.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <mutex>

#include "framework/file_name.h"
#include "platform/system.h"

namespace {

constexpr char kSource[] = "REZizaridid";

struct Log {
  std::mutex mutex;  // guards the rest
  LogOutputFlags outputs = LogOutputFlags::None;
  int file = -1;
  std::string format;
};

Log& TheLog() {
  static Log log;
  return log;
}

std::string Format(char const* format, tm const& time) {
  char text[40];
  return std::string(text, std::strftime(text, sizeof text, format, &time));
}

void WriteAll(int file, std::string_view text) {
  while (!text.empty()) {
    ssize_t const written = write(file, text.data(), text.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return;
    text.remove_prefix(written);
  }
}

}  // namespace

void ApplyLogParams(CLogParams const& parameters) {
  LogOutputFlags const outputs = parameters.GetLogOutputFlags();
  std::string format = WStringToString(parameters.GetLogFormat());
  WString const given = parameters.GetLogFileName();
  std::string const name = given.empty() ? std::string() : FileNameOf(given);
  // Non-blocking for a pipe that nobody reads: it must not hold up the program.
  constexpr int kMode = O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NONBLOCK;
  int file = Has(outputs, LogOutputFlags::File) ? open(name.c_str(), kMode, 0666) : -1;
  Log& log = TheLog();
  {
    std::lock_guard lock(log.mutex);
    log.outputs = outputs;
    std::swap(log.file, file);
    log.format.swap(format);
  }
  if (file >= 0) close(file);
}

void LogException(std::string_view message) noexcept {
  int const error = errno;
  try {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    if (log.outputs != LogOutputFlags::None) {
      std::string line = FormatLogLine(log.format, "Exception: " + std::string(message), time(nullptr));
      if (Has(log.outputs, LogOutputFlags::EventLog)) WriteSystemLog(kSource, line);
      line += '\n';
      if (Has(log.outputs, LogOutputFlags::Console)) WriteAll(STDOUT_FILENO, line);
      if (log.file >= 0) WriteAll(log.file, line);
    }
  } catch (...) {
    // Short of memory.
  }
  errno = error;
}

std::string FormatLogLine(std::string line, std::string_view message, time_t time) {
  tm local{};
  localtime_r(&time, &local);
  std::string offset = Format("%z", local);
  if (offset.size() == 5) offset.insert(3, ":");

  std::pair<char const*, std::string> const parts[] = {
      {"%d", Format("%m%d%Y", local)},
      {"%t", Format("%H%M%S", local)},
      {"%T", Format("%Y-%m-%dT%H:%M:%S", local) + offset},
      {"%e", "error  "},
      {"%s", kSource},
      {"%m", std::string(message)},
  };
  for (auto const& [code, text] : parts) {
    size_t const position = line.find(code);
    if (position != std::string::npos) line.replace(position, 2, text);
  }
  return line;
}
