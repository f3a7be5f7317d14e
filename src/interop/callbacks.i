%{
#include "interop/callbacks.h"
%}

CALLBACK(ProgressMonitor)
class CProgressMonitor {
 public:
  CProgressMonitor();
  virtual ~CProgressMonitor();
  virtual void BeginOperation();
  virtual void EndOperation();
  virtual void SetDuration(int32_t duration);
  virtual void SetCurrentValue(int32_t value);
  virtual int32_t GetDuration() const;
  virtual int32_t GetCurrentValue() const;
  virtual void SetText(WString const& text);
};

CALLBACK(ReportProc)
class CReportProc {
 public:
  CReportProc();
  virtual ~CReportProc();
  virtual void Call(ReportKind kind, WString const& message, WString const& detail);
};
