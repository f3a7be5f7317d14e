// What callers read about failures, and what the log keeps of them.
#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "engine/api/core.h"
#include "framework/core_errors.h"
#include "framework/exceptions.h"
#include "framework/library.h"
#include "framework/scope_guard.h"
#include "tests/model/support.h"

namespace {

// The latest line that went to the system log, written by the function below.
std::string systemLog;

}  // namespace

// In place of the C library's.
extern "C" void syslog(int, char const* format, ...) {
  // Longer messages are cut at 199 characters. The tests compare short ones.
  char text[200];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  systemLog = text;
}

namespace {

// A log file with a name in the caller's own script, for the length of a test.
class LogFile {
 public:
  // Log settings are global, so one such object at a time should exist.
  explicit LogFile(char16_t const* format, LogOutputFlags outputs = LogOutputFlags::File) {
    CLogParams parameters;
    parameters.SetLogFileName(u"記録.log");
    parameters.SetLogFormat(format);
    parameters.SetLogOutputFlags(outputs);
    ApplyLogParams(parameters);
  }
  ~LogFile() {
    CLogParams nowhere;
    // Logging is turned off before the file is removed. Otherwise the next error of a later test
    // would create it again.
    nowhere.SetLogOutputFlags(LogOutputFlags(1));
    ApplyLogParams(nowhere);
    std::filesystem::remove("記録.log");
  }
  // Opens the file anew and reads it from the start. A missing or empty file gives an empty text.
  std::string Text() const {
    std::stringstream text;
    text << std::ifstream("記録.log").rdbuf();
    return text.str();
  }
};

}  // namespace

TEST(Errors, MessagesAreWhole) {
  struct {
    uint32_t code;
    WString title, information, fallback;
    char const* message;
  } const cases[] = {
      {5, u"", u"", u"abc", "Quillery Error: abc, Error number: 5"},
      {5, u"Quillery Error", u"", u"abc.", "Quillery Error: abc. Error number: 5"},
      {5, u"", u"", u"abc;", "Quillery Error: abc; Error number: 5"},
      {0x80000001, u"", u"", u"abc", "Quillery Error: abc, Error number: -2147483647"},
      {5, u"", u"x", u"",
       "Quillery Error: <Unable to retrieve error message string>, Error number: 5, Additional information: x"},
      {5, u"誤り", u"/tmp/報告.pdf", u"開けません",
       "誤り: 開けません, Error number: 5, Additional information: /tmp/報告.pdf"},
  };
  for (auto const& c : cases) {
    QuilleryError const error(EngineError(c.code), c.title, c.information, c.fallback);
    EXPECT_STREQ(error.what(), c.message);
    EXPECT_EQ(uint32_t(error.Code), c.code);
    // The field keeps the title as given, even when it is empty and the message shows the default
    // one.
    EXPECT_EQ(error.Title, c.title);
    EXPECT_EQ(error.AdditionalInfo, c.information);
  }
}

TEST(Errors, ThoseOfTheEngineBecomeExceptions) {
  CLibrary const library;
  struct {
    EngineError code;
    char const* message;
  } const cases[] = {
      {EngineError::NotPdf, "Quillery Error: the file is not a PDF document, Error number: 1073807364"},
      {EngineError(5), "Quillery Error: Unknown, Error number: 5"},
  };
  for (auto const& c : cases) {
    // Handlers nest: the error leaves the inner scope as an exception, and the second check shows
    // that the outer scope then works again.
    CoreErrorHandlerScope const outer;
    EXPECT_EQ(ErrorOf([&] {
                CoreErrorHandlerScope const inner;
                Core::Raise(c.code);
              }),
              c.message);
    EXPECT_EQ(ErrorOf([&] { Core::Raise(c.code); }), c.message) << "the outer handler is still there";
  }
  // Without a handler nothing of ours is thrown.
  EXPECT_EQ(ErrorOf([] { EXPECT_ANY_THROW(Core::Raise(EngineError::NotPdf)); }), "none");
}

TEST(Errors, AreLogged) {
  {
    LogFile const log(u"%s|%e|%m");
    // Nothing is thrown here: making the object is what writes the line.
    InternalError("");
    BadInput("字 \xFF\n");
    // An error made without arguments takes its code and text from errno, so this must come
    // directly before it.
    errno = ENOENT;
    WindowsError const error;
    EXPECT_EQ(error.ErrorCode, uint32_t(ENOENT));
    // This one was logged when it was made, so RunAndLog must not log it again. The two after it
    // are not of the library's types and get their line from RunAndLog.
    RunAndLog([] { throw InternalError("once"); });
    RunAndLog([] { throw std::out_of_range("plain"); });
    RunAndLog([] { throw 1; });
    {
      // The guard runs at the end of the block. What it throws is logged and goes no further,
      // since leaving a destructor by an exception would end the program.
      ScopeGuard const guard([] { throw std::runtime_error("cleaning up"); });
      ScopeGuard dismissed([] { throw std::runtime_error("never"); });
      dismissed.Dismiss();
    }
    std::string expected;
    for (char const* message :
         {"", "字 \xFF\n", "No such file or directory", "once", "plain", "Unknown exception", "cleaning up"}) {
      // The level is filled up with blanks to seven characters.
      expected += std::string("REZizaridid|error  |Exception: ") + message + "\n";
    }
    EXPECT_EQ(log.Text(), expected);
  }
  {
    LogFile const log(u"%m", LogOutputFlags::Console | LogOutputFlags::EventLog);
    testing::internal::CaptureStdout();
    InternalError("中");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Exception: 中\n");
    EXPECT_EQ(systemLog, "REZizaridid: Exception: 中");
  }
  // The log above has ended with its block, so nothing may be printed any more.
  testing::internal::CaptureStdout();
  InternalError("nowhere");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

TEST(Errors, LinesOfManyThreadsStayWhole) {
  LogFile const log(u"%m");
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      // All 200 lines are equal, so the order of the threads does not matter, but a torn or lost
      // line does.
      for (int j = 0; j < 50; ++j) InternalError("abc");
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::string expected;
  for (int i = 0; i < 200; ++i) expected += "Exception: abc\n";
  EXPECT_EQ(log.Text(), expected);
}

// As programs do that keep logs small.
TEST(Errors, AreLoggedToTheFileThatHasTheNameNow) {
  LogFile const log(u"%m");
  InternalError("first");
  std::filesystem::rename("記録.log", "old.log");
  // The file must be opened by its name for each line. A handle kept open would follow the renamed
  // file.
  InternalError("second");
  EXPECT_EQ(log.Text(), "Exception: second\n");
  std::filesystem::remove("記録.log");
  std::filesystem::create_directory("記録.log");  // nobody can write there
  // The line is lost, but failing to write it must not throw, nor keep the next one from being
  // written.
  InternalError("third");
  std::filesystem::remove("記録.log");
  InternalError("fourth");
  EXPECT_EQ(log.Text(), "Exception: fourth\n");
}

TEST(Errors, FormatOfALogLine) {
  struct {
    char const *zone, *format, *line;
  } const cases[] = {
      {"UTC0", "%m %m", "abc %m"},
      {"UTC0", "%d %t", "03032026 070509"},
      {"UTC0", "%T", "2026-03-03T07:05:09+00:00"},
      {"EST5", "%T", "2026-03-03T02:05:09-05:00"},
      {"IST-5:30", "%T", "2026-03-03T12:35:09+05:30"},
      {"CET-1CEST,M1.1.0,M12.5.0", "%T", "2026-03-03T09:05:09+02:00"},
      {"UTC0", "%T | %s | %e | %m", "2026-03-03T07:05:09+00:00 | REZizaridid | error   | abc"},
  };
  for (auto const& c : cases) {
    // The zone belongs to the whole process, so it is taken back after the loop.
    setenv("TZ", c.zone, true);
    tzset();
    EXPECT_EQ(FormatLogLine(c.format, "abc", 1772521509), c.line);
  }
  unsetenv("TZ");
  tzset();
}
