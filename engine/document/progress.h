// Tells a caller how far a long operation is, and asks whether to go on. The caller may be interested in neither.
//
//   Progress progress(monitor, monitorData, cancel, cancelData, pageCount);
//   for (…) progress.Reach(page);  // raises Cancelled when the caller says so
#pragma once

#include "engine/api/records.h"
#include "engine/base/error.h"

class Progress {
 public:
  Progress(CoreProgressRecord const* monitor, void* monitorData, CoreCancelProc cancel, void* cancelData,
           int32_t duration)
      : Progress(monitor, monitorData, cancel, cancelData) {
    if (monitor_ && monitor_->setDuration) monitor_->setDuration(duration, monitorData_);
  }

  // The operation ends, also after a failure.
  ~Progress() {
    try {
      if (monitor_ && monitor_->end) monitor_->end(monitorData_);
    } catch (...) {  // a caller's procedure
    }
  }
  Progress(Progress const&) = delete;
  Progress& operator=(Progress const&) = delete;

  void Reach(int32_t value) {
    if (monitor_ && monitor_->setValue) monitor_->setValue(value, monitorData_);
    if (IsCancelled()) Fail(EngineError::Cancelled);
  }
  bool IsCancelled() const { return cancel_ && cancel_(cancelData_); }  // for a CancelScope

 private:
  Progress(CoreProgressRecord const* monitor, void* monitorData, CoreCancelProc cancel, void* cancelData)
      : monitor_(monitor), monitorData_(monitorData), cancel_(cancel), cancelData_(cancelData) {
    if (monitor_ && monitor_->begin) monitor_->begin(monitorData_);
  }

  CoreProgressRecord const* monitor_;
  void* monitorData_;
  CoreCancelProc cancel_;
  void* cancelData_;
};
