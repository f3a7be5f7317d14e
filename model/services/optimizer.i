%{
#include "services/optimizer.h"
%}

/// Writes copies of documents that are smaller, look the same, and have lost nothing that anybody can see, search,
/// click or fill in. The settings suit reading on a screen and office printers. One optimizer can serve all threads.
EXPORT(PDFOptimizer)
class CPDFOptimizer {
 public:
  /// Creates an optimizer with settings that suit most documents.
  CPDFOptimizer();
  ~CPDFOptimizer();
  /// The quality of images of a kind when they are compressed again.
  ImageQuality GetCompressionQuality(OptimizerImageKind imageKind);
  /// Sets the quality of images of a kind when they are compressed again.
  void SetCompressionQuality(OptimizerImageKind imageKind, ImageQuality quality);
  /// The compression of images of a kind, as far as it makes them smaller.
  ImageCompression GetRecompressionType(OptimizerImageKind imageKind);
  /// Sets the compression of images of a kind, as far as it makes them smaller.
  void SetRecompressionType(OptimizerImageKind imageKind, ImageCompression type);
  /// The highest resolution of images of a kind, in pixels per inch; 0 for no limit.
  int32_t GetMaxResolution(OptimizerImageKind imageKind);
  /// Sets the highest resolution of images of a kind. Those above it get the one of `SetResampleToResolution`. Images
  /// in black and white keep theirs where thin lines, or grays made of dots, would suffer.
  void SetMaxResolution(OptimizerImageKind imageKind, int32_t resolution);
  /// The resolution that images of a kind get when theirs is too high, in pixels per inch.
  int32_t GetResampleToResolution(OptimizerImageKind imageKind);
  /// Sets the resolution that images of a kind get when theirs is too high.
  void SetResampleToResolution(OptimizerImageKind imageKind, int32_t resolution);
  /// Whether an option is on.
  bool GetOption(OptimizerOption option);
  /// Switches an option on or off.
  void SetOption(OptimizerOption option, bool on);
  /// Writes a smaller copy to a file; the document stays as it was. An existing file is replaced only when the copy is
  /// complete. A signed document without changes is copied as it is, so that its signatures stay valid. The operation
  /// can be followed and stopped.
  void Optimize(CDocument const& document, WString const& path, CProgressMonitor *monitor, CCancelProc *cancel);
  /// Writes a smaller copy to a file; the document stays as it was. An existing file is replaced only when the copy is
  /// complete. A signed document without changes is copied as it is, so that its signatures stay valid.
  void Optimize(CDocument const& document, WString const& path);
  /// Writes a smaller copy to a stream; the document stays as it was. The operation can be followed and stopped.
  void Optimize(CDocument const& document, CDotNetStreamFile *target, CProgressMonitor *monitor, CCancelProc *cancel);
  /// Writes a smaller copy to a stream; the document stays as it was.
  void Optimize(CDocument const& document, CDotNetStreamFile *target);
};
