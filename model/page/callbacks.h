// What callers implement to follow and stop drawing, saving, embedding of fonts and printing. They may throw, as those
// of interop/callbacks.h may.
#pragma once

#include <cstdint>

#include "engine/api/quillery.h"
#include "framework/strings.h"

class CCancelProc {
 public:
  virtual ~CCancelProc() = default;
  virtual bool Call() { return false; }  // whether to stop
};

// `progress` is between 0 and 1. `stage` is a RenderStage or FlattenStage while the name is empty.
class CRenderProgressProc {
 public:
  virtual ~CRenderProgressProc() = default;
  virtual void Call(float /*progress*/, WString const& /*stageName*/, int32_t /*stage*/) {}
};

class CPrintCancelProc {
 public:
  virtual ~CPrintCancelProc() = default;
  virtual bool Call() { return false; }  // whether to stop
};

// `stage` is a PrintStage or FlattenStage while the name is empty.
class CPrintProgressProc {
 public:
  virtual ~CPrintProgressProc() = default;
  virtual void Call(int32_t /*page*/, int32_t /*pageCount*/, float /*progress*/, WString const& /*stageName*/,
                    int32_t /*stage*/) {}
};

// ---- For the engine -------------------------------------------------------------------------------------------------
// Each takes the caller's procedure as its data.

Bool16 CancelTrampoline(void* cancelProc);
Bool16 RenderProgressTrampoline(float progress, char const* stageName, int32_t stage, void* renderProgressProc);

Bool16 PrintCancelTrampoline(void*, void* printCancelProc);
Bool16 PrintProgressTrampoline(int32_t page, int32_t pageCount, float progress, char const* phase, int32_t stage,
                               void* printProgressProc);

// Handlers of PrintNotification::BeforePage and AfterPage.
void PrintNotifyBeginTrampoline(CoreDoc document, int32_t page, void*, void* printProgressProc);
void PrintNotifyEndTrampoline(CoreDoc document, int32_t page, void*, void*, void* printProgressProc);
