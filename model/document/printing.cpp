/*
 * Prints a document by having the engine write PostScript into a nozzle over a file. RunJob is the
 * common core: it fills the job record, hooks up the caller's cancel and progress procedures, and
 * turns engine errors into exceptions. Printing to a printer goes through a temporary file that is
 * sent when complete, while the two ways of writing to a named file go through WriteFile and a
 * NewFile that takes its place at the end. In both, the nozzle must be finished before the file is
 * used, since only then are all bytes known to be written.
 */
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cmath>
#include <cstdio>
#include <filesystem>

#include "document/document.h"
#include "engine/api/new_file.h"
#include "engine/api/quillery.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "framework/file_name.h"
#include "framework/scope_guard.h"
#include "interop/streams.h"
#include "optionalcontent/context.h"
#include "page/callbacks.h"
#include "services/print_user_params.h"

namespace {

// The default is evaluated at the place of the call, so a caller that relies on errno must call
// this directly after the function that failed.
[[noreturn]] void FailToWrite(WString const& name, int error = errno) {
  throw QuilleryError(error == ENOENT ? EngineError::FileNotFound : EngineError::WriteFailed, name,
                      StringToWString(std::generic_category().message(error)));
}

// `name` is how the caller knows the file at `path`.
struct FileNozzle : BaseOutputNozzle {
  FileNozzle(std::string const& path, WString name) : file(fopen(path.c_str(), "we")), name(std::move(name)) {
    // The member is meant here, because the parameter of the same name has already been moved
    // from.
    if (!file) FailToWrite(this->name);
  }
  ~FileNozzle() override {
    // This closes the file only if Finish was not reached, as after an exception. A failure to
    // close is not reported here.
    if (file) fclose(file);
  }
  void write(std::vector<uint8_t>& bytes) override {
    if (fwrite(bytes.data(), 1, bytes.size(), file) != bytes.size()) FailToWrite(name);
  }
  void Finish() {
    // Buffered bytes may be written only on closing, so a full disk may show up first here. The
    // pointer is cleared before the result is tested, or the destructor would close the file a
    // second time.
    if (fclose(std::exchange(file, nullptr))) FailToWrite(name);
  }

  FILE* file;
  WString const name;
};

WString TitleOf(CDocument const& document, CPrintUserParams const& params) {
  if (!params.InFileName.empty()) return params.InFileName;
  WString const path = document.GetFileName().value_or(WString());
  // For "/home/a/b.pdf" the last slash is at 7, so the title is "b.pdf". Without a slash rfind
  // gives npos, and npos + 1 is 0, which keeps the whole name.
  return path.substr(path.rfind(u'/') + 1);
}

// Readable by the user only, as what is printed may be secret, and gone with the process, whatever happens to it.
struct TemporaryFile {
  TemporaryFile() : name_(Folder() + "/print.XXXXXX") {
    // If an allocation threw after mkostemp, the destructor would not run and the file would stay.
    // "/proc/self/fd/" has 14 characters and a descriptor at most 10 digits, so 32 is enough.
    path.reserve(name_.size() + 32);  // once the file is there, nothing may need memory
    descriptor_ = mkostemp(name_.data(), O_CLOEXEC);
    if (descriptor_ < 0) throw WindowsError();
    path = "/proc/self/fd/";
    path += std::to_string(descriptor_);
    // Where the descriptor can be reached through /proc, the name is removed at once and the file
    // lives only as long as it is open. Otherwise the name stays in use and the destructor removes
    // it.
    if (!access(path.c_str(), F_OK)) {
      unlink(name_.c_str());
      name_.clear();
    } else {
      path = name_;
    }
  }
  ~TemporaryFile() {
    if (!name_.empty()) unlink(name_.c_str());
    // For a file without a name, closing the last descriptor also frees its contents, so this
    // object must outlive all use of path.
    close(descriptor_);
  }
  TemporaryFile(TemporaryFile const&) = delete;
  TemporaryFile& operator=(TemporaryFile const&) = delete;

  static std::string Folder() {
    CorePath const chosen = Quillery::GetTempPath(nullptr);
    if (!chosen) return std::filesystem::temp_directory_path();
    // The engine's answer is the path of a file, of which only the folder is wanted.
    return std::filesystem::path(WStringToString(CorePathToWString(chosen))).parent_path();
  }

  std::string path;

 private:
  std::string name_;  // empty once the file has none
  int descriptor_ = -1;
};

using Target = CPrintUserParams::Target;

// Writes the job as PostScript. `title` begins the message of a failure.
void RunJob(CDocument const& document, CPrintUserParams const& params, Target target, CPrintCancelProc* cancel,
            CPrintProgressProc* progress, BaseOutputNozzle& nozzle, ErrorTitle const& title) {
  CPrintUserParams::Job described;
  params.Describe(target, described);
  // The record is part of `described`, and it also points to `name` and `stream` below, so all of
  // them must live until the job is over.
  CorePrintJobRecord& job = described.record;
  auto const context = params.PrintParams.GetOptionalContentContext();
  if (context) described.options.context = context->GetCoreOCContext();
  WString const name = TitleOf(document, params);
  CoreHolder<BrioSupport::CloseStream> stream(OpenNozzle(nozzle));

  job.stream = stream.Get();
  job.inFileName = name.c_str();
  if (cancel) job.cancel = PrintCancelTrampoline;
  job.cancelData = cancel;
  if (progress) job.progress = PrintProgressTrampoline;
  job.progressData = progress;

  auto const handlers = {
      std::pair(PrintNotification::BeforePage, reinterpret_cast<CoreProc>(PrintNotifyBeginTrampoline)),
      std::pair(PrintNotification::AfterPage, reinterpret_cast<CoreProc>(PrintNotifyEndTrampoline))};
  // The guard stands before the loop that adds the handlers, so they are removed even if adding
  // the second one fails. Both calls pass `progress`, which ties a handler to this job.
  ScopeGuard const end([&] {
    for (auto const& [notification, handler] : handlers) {
      if (progress) Quillery::RemoveNotification(notification, nullptr, handler, progress);
    }
  });
  for (auto const& [notification, handler] : handlers) {
    if (progress) Quillery::AddNotification(notification, nullptr, handler, progress);
  }
  EngineError const error = CatchCoreError([&] {
    Quillery::PrintDocument(document.GetCoreDocument(), &job);
    // Closing is part of the caught step, so an error in it fails the job too. The holder is
    // emptied first and does not close the stream again.
    BrioSupport::CloseStream(std::exchange(*stream.Receive(), {}));
  });
  if (error != EngineError::None) throw LastCoreError(title);
}

void WriteFile(CDocument const& document, CPrintUserParams const& params, Target target, CPrintCancelProc* cancel,
               CPrintProgressProc* progress, WString const& path, ErrorTitle const& title) {
  NewFile file(FileNameOf(path));
  if (!file.IsSafe()) FailToWrite(path, file.Error());
  // The nozzle writes to the new file's path but reports errors under the path that the caller
  // gave.
  FileNozzle nozzle(file.Path(), path);
  RunJob(document, params, target, cancel, progress, nozzle, title);
  nozzle.Finish();
  // This comes last, so a job that fails or a file that cannot be closed never takes the place of
  // the target.
  if (!file.TakePlace()) FailToWrite(path, file.Error());
}

}  // namespace

void CDocument::Print(CPrintUserParams& params, CPrintCancelProc* cancel, CPrintProgressProc* progress) {
  if (!params.OutFileName.empty()) return PrintToFile(params, cancel, progress, params.OutFileName);
  params.PrepareForPrinter();
  TemporaryFile const file;
  FileNozzle nozzle(file.path, StringToWString(file.path));
  RunJob(*this, params, Target::Printer, cancel, progress, nozzle, u"Document.Print failed.");
  // The file must be complete before its path is handed to the printer.
  nozzle.Finish();
  params.SendToPrinter(WStringToString(TitleOf(*this, params)), file.path);
}

void CDocument::PrintToFile(CPrintUserParams& params, CPrintCancelProc* cancel, CPrintProgressProc* progress,
                            WString const& path) {
  params.UpdateDevModeFromPrintUserParamsInternal();
  WriteFile(*this, params, Target::PrinterFile, cancel, progress, path, u"Document.PrintToFile failed.");
}

void CDocument::ExportAsPostScript(CPrintUserParams& params, CPrintCancelProc* cancel, CPrintProgressProc* progress,
                                   WString const& path) {
  WriteFile(*this, params, Target::PostScript, cancel, progress, path,
            ErrorTitle::Known(u"Document.ExportAsPostScript failed."));
}
