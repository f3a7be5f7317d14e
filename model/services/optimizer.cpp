#include "services/optimizer.h"

#include <optional>

#include "framework/core_text.h"
#include "interop/callbacks.h"
#include "interop/streams.h"
#include "page/callbacks.h"

namespace {

int16_t CheckResolution(int32_t resolution) {
  if (resolution < 0 || resolution > INT16_MAX) throw BadInput("A resolution must be in the range 0 to 32767");
  return static_cast<int16_t>(resolution);
}

auto FunctionThatDestroys() {
  using Destroy = std::decay_t<decltype(KXExtras::DestroyOptimizer)>;
  return static_cast<Destroy::Function const*>(CoreTable(Destroy::kTable))[Destroy::kNumber];
}

}  // namespace

CPDFOptimizerImpl::CPDFOptimizerImpl(Container const& owner)
    : Disposable(owner), settings_(KXExtras::CreateOptimizer(), FunctionThatDestroys()) {}

CPDFOptimizer::Pictures CPDFOptimizer::Read(OptimizerImageKind kind) const {
  Pictures read{};
  KXExtras::GetImageSettings(implementation_->Settings(), kind, &read.maxResolution, &read.resampleTo,
                             &read.recompression, &read.quality);
  return read;
}

template <class Value>
void CPDFOptimizer::Change(OptimizerImageKind kind, Value Pictures::*field, Value value) {
  Pictures changed = Read(kind);
  changed.*field = value;
  KXExtras::SetImageSettings(implementation_->Settings(), kind, changed.maxResolution, changed.resampleTo,
                             changed.recompression, changed.quality);
}

void CPDFOptimizer::SetCompressionQuality(OptimizerImageKind kind, ImageQuality quality) {
  Change(kind, &Pictures::quality, quality);
}

void CPDFOptimizer::SetRecompressionType(OptimizerImageKind kind, ImageCompression type) {
  Change(kind, &Pictures::recompression, type);
}

void CPDFOptimizer::SetMaxResolution(OptimizerImageKind kind, int32_t resolution) {
  Change(kind, &Pictures::maxResolution, CheckResolution(resolution));
}

void CPDFOptimizer::SetResampleToResolution(OptimizerImageKind kind, int32_t resolution) {
  Change(kind, &Pictures::resampleTo, CheckResolution(resolution));
}

bool CPDFOptimizer::GetOption(OptimizerOption option) const {
  return KXExtras::GetOptimizerOption(implementation_->Settings(), option);
}

void CPDFOptimizer::SetOption(OptimizerOption option, bool on) {
  KXExtras::SetOptimizerOption(implementation_->Settings(), option, on);
}

void CPDFOptimizer::Optimize(CDocument const& document, WString const& path, CProgressMonitor* monitor,
                             CCancelProc* cancel) const {
  CorePathName const target(path);
  Optimize(document, target.Get(), nullptr, monitor, cancel);
}

void CPDFOptimizer::Optimize(CDocument const& document, CDotNetStreamFile* target, CProgressMonitor* monitor,
                             CCancelProc* cancel) const {
  if (!target) throw BadInput("There is no stream to write to");
  Optimize(document, PathOf(target), GetStreamFileSys(), monitor, cancel);
}

void CPDFOptimizer::Optimize(CDocument const& document, CorePath path, CoreFileSystem const* fileSystem,
                             CProgressMonitor* monitor, CCancelProc* cancel) const {
  std::optional<CoreProgressMonitor> progress;
  if (monitor) progress.emplace(*monitor);
  KXExtras::Optimize(document.GetCoreDocument(), path, fileSystem, implementation_->Settings(),
                     progress ? &*progress : nullptr, progress ? &*progress : nullptr,
                     cancel ? CancelTrampoline : nullptr, cancel);
  LogLostStandard(document.GetCoreDocument());
}
