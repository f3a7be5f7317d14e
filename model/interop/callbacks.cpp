/*
 * Lets an engine that knows only plain procedures and a data pointer call the caller's virtual
 * methods: each procedure casts the pointer back to its object and forwards to it, with texts
 * turned into WString.
 */
#include "interop/callbacks.h"

#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "interop/boundary.h"

namespace {

CProgressMonitor& MonitorOf(void* data) { return static_cast<CoreProgressMonitor*>(data)->monitor; }

}  // namespace

// The lambdas capture nothing, so that they convert to plain function pointers; the monitor is
// held by reference and must outlive this record.
CoreProgressMonitor::CoreProgressMonitor(CProgressMonitor& monitor) : monitor(monitor) {
  begin = [](void* data) { MonitorOf(data).BeginOperation(); };
  end = [](void* data) {
    try {
      MonitorOf(data).EndOperation();
    } catch (CallbackFailure const&) {
      // The operation has ended already, perhaps by another exception.
    }
  };
  setDuration = [](int32_t duration, void* data) { MonitorOf(data).SetDuration(duration); };
  setValue = [](int32_t value, void* data) { MonitorOf(data).SetCurrentValue(value); };
  getDuration = [](void* data) { return MonitorOf(data).GetDuration(); };
  getValue = [](void* data) { return MonitorOf(data).GetCurrentValue(); };
  setText = [](CoreTextHandle text, void* data) { MonitorOf(data).SetText(CoreText::Copy(text).ToWString()); };
}

void ReportToCaller(ReportKind kind, EngineError code, CoreTextHandle message, CoreTextHandle detail, CoreMap object,
                    void* caller) {
  // Comes first, since Call may throw and the map would then never be destroyed.
  HXExtra::DestroyMap(object);
  // Without a message the engine's text for the code stands in; a missing detail becomes an empty
  // text.
  static_cast<CReportProc*>(caller)->Call(
      kind, message ? CoreText::Copy(message).ToWString() : StringToWString(GetCoreErrorText(code)),
      detail ? CoreText::Copy(detail).ToWString() : WString());
}
