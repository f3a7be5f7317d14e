%{
#include "page/callbacks.h"
%}

/// Can stop a long operation: derive from it and override Call.
CALLBACK(CancelProc)
class CCancelProc {
 public:
  /// Creates a procedure that never stops anything.
  CCancelProc();
  virtual ~CCancelProc();
  /// Called again and again. Returns true to stop the operation, which then throws a LibraryException with the code
  /// `Cancelled`.
  virtual bool Call();
};

/// Follows the drawing of a page: derive from it and override Call.
CALLBACK(RenderProgressProc)
class CRenderProgressProc {
 public:
  /// Creates a procedure that ignores everything.
  CRenderProgressProc();
  virtual ~CRenderProgressProc();
  /// Called when the drawing has come further.
  virtual void Call(float progress, WString const& stageName, int32_t stage);
};

/// Can stop printing: derive from it and override Call.
CALLBACK(PrintCancelProc)
class CPrintCancelProc {
 public:
  /// Creates a procedure that never stops anything.
  CPrintCancelProc();
  virtual ~CPrintCancelProc();
  /// Called again and again. Returns true to stop printing, which then throws a LibraryException with the code
  /// `Cancelled`.
  virtual bool Call();
};

/// Follows printing: derive from it and override Call.
CALLBACK(PrintProgressProc)
class CPrintProgressProc {
 public:
  /// Creates a procedure that ignores everything.
  CPrintProgressProc();
  virtual ~CPrintProgressProc();
  /// Called when the printing of a page has come further.
  virtual void Call(int32_t page, int32_t pageCount, float progress, WString const& stageName, int32_t stage);
};
