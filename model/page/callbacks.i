%{
#include "page/callbacks.h"
%}

/// Can stop a long operation: derive from it and override Call.
CALLBACK(CancelProc)
class CCancelProc {
 public:
  /// One that never stops anything.
  CCancelProc();
  virtual ~CCancelProc();
  /// Asked again and again. True stops the operation, which then throws a LibraryException with the code Cancelled.
  virtual bool Call();
};

/// Follows the drawing of a page: derive from it and override Call.
CALLBACK(RenderProgressProc)
class CRenderProgressProc {
 public:
  /// One that ignores all.
  CRenderProgressProc();
  virtual ~CRenderProgressProc();
  /// Told how far the drawing has come, from 0 to 1. While the name is empty, the stage is a RenderStage or FlattenStage.
  virtual void Call(float progress, WString const& stageName, int32_t stage);
};

/// Can stop printing: derive from it and override Call.
CALLBACK(PrintCancelProc)
class CPrintCancelProc {
 public:
  /// One that never stops anything.
  CPrintCancelProc();
  virtual ~CPrintCancelProc();
  /// Asked again and again. True stops printing, which then throws a LibraryException with the code Cancelled.
  virtual bool Call();
};

/// Follows printing: derive from it and override Call.
CALLBACK(PrintProgressProc)
class CPrintProgressProc {
 public:
  /// One that ignores all.
  CPrintProgressProc();
  virtual ~CPrintProgressProc();
  /// Told how far the printing of a page has come, from 0 to 1. While the name is empty, the stage is a PrintStage or
  /// FlattenStage.
  virtual void Call(int32_t page, int32_t pageCount, float progress, WString const& stageName, int32_t stage);
};
