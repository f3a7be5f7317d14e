// Writes copies of documents that are smaller and look the same.
//
//   CPDFOptimizer optimizer;
//   optimizer.SetOption(OptimizerOption::Linearize, true);
//   optimizer.Optimize(document, u"small.pdf");
#pragma once

#include "document/document.h"
#include "framework/handles.h"

class CPDFOptimizerImpl : public Disposable {
 public:
  explicit CPDFOptimizerImpl(Container const& owner);

  CoreOptimizer Settings() const { return settings_.get(); }

 private:
  void Release() override { settings_.reset(); }

  // Their end does not need the library, which may not run on the thread that has the last handle.
  std::unique_ptr<CoreOptimizerBody, void (*)(CoreOptimizer)> settings_;
};

class CPDFOptimizer : public HasImplementation<CPDFOptimizerImpl> {
 public:
  CPDFOptimizer() : HasImplementation(CGlobal()) {}  // for all threads

  // How pictures of each kind are kept. Resolutions are 0 to 32767 pixels per inch.
  ImageQuality GetCompressionQuality(OptimizerImageKind kind) const { return Read(kind).quality; }
  void SetCompressionQuality(OptimizerImageKind kind, ImageQuality quality);
  ImageCompression GetRecompressionType(OptimizerImageKind kind) const { return Read(kind).recompression; }
  void SetRecompressionType(OptimizerImageKind kind, ImageCompression type);
  int32_t GetMaxResolution(OptimizerImageKind kind) const { return Read(kind).maxResolution; }
  void SetMaxResolution(OptimizerImageKind kind, int32_t resolution);
  int32_t GetResampleToResolution(OptimizerImageKind kind) const { return Read(kind).resampleTo; }
  void SetResampleToResolution(OptimizerImageKind kind, int32_t resolution);

  bool GetOption(OptimizerOption option) const;
  void SetOption(OptimizerOption option, bool on);

  void Optimize(CDocument const& document, WString const& path, CProgressMonitor* monitor = nullptr,
                CCancelProc* cancel = nullptr) const;
  void Optimize(CDocument const& document, CDotNetStreamFile* target, CProgressMonitor* monitor = nullptr,
                CCancelProc* cancel = nullptr) const;

 private:
  struct Pictures {
    int16_t maxResolution, resampleTo;
    ImageCompression recompression;
    ImageQuality quality;
  };
  Pictures Read(OptimizerImageKind kind) const;
  template <class Value>
  void Change(OptimizerImageKind kind, Value Pictures::*field, Value value);
  void Optimize(CDocument const& document, CorePath path, CoreFileSystem const* fileSystem, CProgressMonitor* monitor,
                CCancelProc* cancel) const;
};
