/*
 * Hands a document to the engine's print call, with the caller's settings and callback objects
 * packed into one job record; the public methods end in the same helper.
 */
#include "document/document.h"
#include "engine/api/quillery.h"
#include "page/callbacks.h"
#include "services/print_user_params.h"

namespace {

void RunJob(CDocument const& document, CPrintUserParams const& params, CPrintCancelProc* cancel,
            CPrintProgressProc* progress) {
  // A copy, so that the callbacks of this call do not stay behind in the caller's parameters.
  CorePrintJobRecord job = params.record;
  // Set only when there is an object for the trampoline to be called with.
  if (cancel) job.cancel = PrintCancelTrampoline;
  job.cancelData = cancel;
  if (progress) job.progress = PrintProgressTrampoline;
  job.progressData = progress;
  Quillery::PrintDocument(document.GetCoreDocument(), &job);
}

}  // namespace

void CDocument::Print(CPrintUserParams& params, CPrintCancelProc* cancel, CPrintProgressProc* progress) {
  RunJob(*this, params, cancel, progress);
}

void CDocument::PrintToFile(CPrintUserParams& params, CPrintCancelProc* cancel, CPrintProgressProc* progress,
                            WString const&) {
  RunJob(*this, params, cancel, progress);
}

void CDocument::ExportAsPostScript(CPrintUserParams& params, CPrintCancelProc* cancel, CPrintProgressProc* progress,
                                   WString const&) {
  RunJob(*this, params, cancel, progress);
}
