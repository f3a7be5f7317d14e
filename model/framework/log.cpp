/*
 * Writes exception messages to the system log, standard output and a file, as the last applied
 * parameters say. ApplyLogParams replaces the settings of the one process-wide Log, and
 * LogException formats a line and sends it to the chosen outputs. Both hold its mutex while they
 * touch it, which FollowFileName relies on.
 */
#include "framework/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <filesystem>
#include <mutex>

#include "framework/file_name.h"
#include "platform/system.h"

namespace {

constexpr char kSource[] = "REZizaridid";

struct Log {
  std::mutex mutex;  // guards the rest
  LogOutputFlags outputs = LogOutputFlags::None;
  std::string fileName;  // the whole path: the program may change its folder
  int file = -1;
  std::string format;

  void FollowFileName();
};

Log& TheLog() {
  static Log log;
  return log;
}

// A text that does not fit in 40 bytes comes out empty, since strftime then returns 0.
std::string Format(char const* format, tm const& time) {
  char text[40];
  return std::string(text, std::strftime(text, sizeof text, format, &time));
}

// Goes on after partial writes and interruptions. Any other failure, such as a full non-blocking
// pipe, drops the rest of the text.
void WriteAll(int file, std::string_view text) {
  while (!text.empty()) {
    ssize_t const written = write(file, text.data(), text.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return;
    text.remove_prefix(written);
  }
}

// Compares device and inode; a name that no longer exists counts as different, so the file is made
// anew.
bool IsSameFile(int file, std::string const& name) {
  struct stat ours, named;
  return !fstat(file, &ours) && !stat(name.c_str(), &named) && ours.st_dev == named.st_dev &&
         ours.st_ino == named.st_ino;
}

// Logs are moved away when they grow old. Until another file can be opened, the old one serves.
void Log::FollowFileName() {
  if (file >= 0 && IsSameFile(file, fileName)) return;
  // Non-blocking for a pipe that nobody reads: it must not hold up the program.
  constexpr int kMode = O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NONBLOCK;
  // Opened before the old one is closed, so a failure leaves `file` usable.
  int const next = open(fileName.c_str(), kMode, 0666);
  if (next < 0) return;
  if (file >= 0) close(file);
  file = next;
}

}  // namespace

void ApplyLogParams(CLogParams const& parameters) {
  LogOutputFlags const outputs = parameters.GetLogOutputFlags();
  std::string format = WStringToString(parameters.GetLogFormat());
  WString const given = parameters.GetLogFileName();
  std::string fileName = given.empty() ? std::string() : FileNameOf(given);
  std::error_code error;
  if (auto const path = std::filesystem::absolute(fileName, error); !error) fileName = path;
  Log& log = TheLog();
  // The conversions that may throw are done by now, so the settings change together or not at all.
  std::lock_guard lock(log.mutex);
  log.outputs = outputs;
  log.format.swap(format);
  log.fileName.swap(fileName);
  // Closed even if the name is unchanged; -1 keeps LogException from writing to it when File is
  // not chosen.
  if (log.file >= 0) close(std::exchange(log.file, -1));
  if (Has(outputs, LogOutputFlags::File)) log.FollowFileName();
}

void LogException(std::string_view message) noexcept {
  // Kept and restored, so that logging does not disturb the error the caller may still want to
  // read.
  int const error = errno;
  try {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    if (log.outputs != LogOutputFlags::None) {
      std::string line = FormatLogLine(log.format, "Exception: " + std::string(message), time(nullptr));
      if (Has(log.outputs, LogOutputFlags::EventLog)) WriteSystemLog(kSource, line);
      // Added after the system log has had its entry, for the streams only.
      line += '\n';
      if (Has(log.outputs, LogOutputFlags::Console)) WriteAll(STDOUT_FILENO, line);
      if (Has(log.outputs, LogOutputFlags::File)) log.FollowFileName();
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
  // Turns "+0130" into "+01:30".
  if (offset.size() == 5) offset.insert(3, ":");

  std::pair<char const*, std::string> const parts[] = {
      {"%d", Format("%m%d%Y", local)},
      {"%t", Format("%H%M%S", local)},
      {"%T", Format("%Y-%m-%dT%H:%M:%S", local) + offset},
      {"%e", "error  "},
      {"%s", kSource},
      {"%m", std::string(message)},
  };
  // Replaces the first occurrence of each code. The message comes last, so a "%d" inside it stays
  // as it is.
  for (auto const& [code, text] : parts) {
    size_t const position = line.find(code);
    if (position != std::string::npos) line.replace(position, 2, text);
  }
  return line;
}
