// What callers implement to follow long operations. They may throw, through the engine too: an exception in .NET ends
// the operation and reaches the caller afterwards.
#pragma once

#include <cstdint>

#include "engine/api/kx_extras.h"
#include "framework/strings.h"

class CWord;
class CWordFinder;

class CProgressMonitor {
 public:
  virtual ~CProgressMonitor() = default;
  virtual void BeginOperation() {}
  virtual void EndOperation() {}
  virtual void SetDuration(int32_t duration) { duration_ = duration; }
  virtual void SetCurrentValue(int32_t value) { value_ = value; }
  virtual int32_t GetDuration() const { return duration_; }
  virtual int32_t GetCurrentValue() const { return value_; }
  virtual void SetText(WString const&) {}

 private:
  int32_t duration_ = 0;
  int32_t value_ = 0;
};

// The monitor as the engine takes it: this record, and its address once more as the monitor's data.
struct CoreProgressMonitor : CoreProgressRecord {
  explicit CoreProgressMonitor(CProgressMonitor& monitor);

  CProgressMonitor& monitor;
};

// Hears of warnings and errors in the course of an operation.
class CReportProc {
 public:
  virtual ~CReportProc() = default;
  virtual void Call(ReportKind, WString const& /*message*/, WString const& /*detail*/) {}
};

// A CoreReportProc whose data is the CReportProc.
void ReportToCaller(ReportKind kind, EngineError code, CoreTextHandle message, CoreTextHandle detail, CoreMap object,
                    void* caller);

// Gets the words of a page one by one. Answers whether to go on.
class CWordProc {
 public:
  virtual ~CWordProc() = default;
  virtual bool Call(CWordFinder const&, CWord const&, int32_t) { return false; }
};
