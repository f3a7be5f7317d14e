%{
#include "page/callbacks.h"
%}

CALLBACK(CancelProc)
class CCancelProc {
 public:
  CCancelProc();
  virtual ~CCancelProc();
  virtual bool Call();
};

CALLBACK(RenderProgressProc)
class CRenderProgressProc {
 public:
  CRenderProgressProc();
  virtual ~CRenderProgressProc();
  virtual void Call(float progress, WString const& stageName, int32_t stage);
};

CALLBACK(PrintCancelProc)
class CPrintCancelProc {
 public:
  CPrintCancelProc();
  virtual ~CPrintCancelProc();
  virtual bool Call();
};

CALLBACK(PrintProgressProc)
class CPrintProgressProc {
 public:
  CPrintProgressProc();
  virtual ~CPrintProgressProc();
  virtual void Call(int32_t page, int32_t pageCount, float progress, WString const& stageName, int32_t stage);
};
