%{
#include "interop/callbacks.h"
%}

%typemap(csdirectorout) void CProgressMonitor::EndOperation "Native.RunInAnyCase(() => $cscall)"
/// Follows a long operation: derive from it and override what you want to hear of. What these methods throw ends the
/// operation, and is thrown again by the method that started it.
CALLBACK(ProgressMonitor)
class CProgressMonitor {
 public:
  /// One that only remembers the numbers.
  CProgressMonitor();
  virtual ~CProgressMonitor();
  /// Called before the first step.
  virtual void BeginOperation();
  /// Called after the last step, also after a failure.
  virtual void EndOperation();
  /// Tells the value at which the operation will be complete.
  virtual void SetDuration(int32_t duration);
  /// Tells how far the operation has come, from 0 to the duration.
  virtual void SetCurrentValue(int32_t value);
  /// What was last given to SetDuration.
  virtual int32_t GetDuration() const;
  /// What was last given to SetCurrentValue.
  virtual int32_t GetCurrentValue() const;
  /// Tells what is being done.
  virtual void SetText(WString const& text);
};

/// Hears of warnings and errors in the course of an operation: derive from it and override Call.
CALLBACK(ReportProc)
class CReportProc {
 public:
  /// One that ignores all.
  CReportProc();
  virtual ~CReportProc();
  /// Called for each warning or error.
  virtual void Call(ReportKind kind, WString const& message, WString const& detail);
};
