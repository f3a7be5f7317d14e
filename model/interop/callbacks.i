%{
#include "interop/callbacks.h"
%}

%typemap(csdirectorout) void CProgressMonitor::EndOperation "Native.RunInAnyCase(() => $cscall)"
/// Follows a long operation: derive from it and override what you want to hear of. An exception thrown by these methods
/// ends the operation, and is thrown again by the method that started it.
CALLBACK(ProgressMonitor)
class CProgressMonitor {
 public:
  /// Creates a monitor that only remembers the numbers.
  CProgressMonitor();
  virtual ~CProgressMonitor();
  /// Called before the first step.
  virtual void BeginOperation();
  /// Called after the last step, also after a failure.
  virtual void EndOperation();
  /// Called with the value at which the operation will be complete.
  virtual void SetDuration(int32_t duration);
  /// Called when the operation has come further.
  virtual void SetCurrentValue(int32_t value);
  /// The value last passed to `SetDuration`.
  virtual int32_t GetDuration() const;
  /// The value last passed to `SetCurrentValue`.
  virtual int32_t GetCurrentValue() const;
  /// Called with a description of what is being done.
  virtual void SetText(WString const& text);
};

/// Receives the warnings and errors of an operation: derive from it and override Call.
CALLBACK(ReportProc)
class CReportProc {
 public:
  /// Creates a procedure that ignores everything.
  CReportProc();
  virtual ~CReportProc();
  /// Called for each warning or error.
  virtual void Call(ReportKind kind, WString const& message, WString const& detail);
};
