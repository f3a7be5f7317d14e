%{
#include "services/optimizer.h"
%}

/// Writes copies of documents that are smaller, look the same, and have lost nothing that anybody can see, search, click
/// or fill in. Its settings are good for reading on a screen and for office printers.
EXPORT(PDFOptimizer)
class CPDFOptimizer {
 public:
  /// With settings that serve most documents.
  CPDFOptimizer();
  ~CPDFOptimizer();
  /// How well pictures of that kind are kept when they are compressed anew.
  ImageQuality GetCompressionQuality(OptimizerImageKind imageKind);
  /// Sets how well pictures of that kind are kept when they are compressed anew.
  void SetCompressionQuality(OptimizerImageKind imageKind, ImageQuality quality);
  /// How pictures of that kind are compressed, as far as that makes them smaller.
  ImageCompression GetRecompressionType(OptimizerImageKind imageKind);
  /// Sets how pictures of that kind are compressed, as far as that makes them smaller. `Default` leaves each what it is.
  void SetRecompressionType(OptimizerImageKind imageKind, ImageCompression type);
  /// The pixels per inch above which pictures of that kind get fewer; 0 for no limit.
  int32_t GetMaxResolution(OptimizerImageKind imageKind);
  /// Sets the pixels per inch above which pictures of that kind get fewer, up to 32767; 0 for no limit. Those in black
  /// and white keep theirs where thin lines, or grays made of dots, would suffer.
  void SetMaxResolution(OptimizerImageKind imageKind, int32_t resolution);
  /// The pixels per inch that they get then.
  int32_t GetResampleToResolution(OptimizerImageKind imageKind);
  /// Sets the pixels per inch that they get then, up to 32767.
  void SetResampleToResolution(OptimizerImageKind imageKind, int32_t resolution);
  /// Whether an option is on.
  bool GetOption(OptimizerOption option);
  /// Switches an option on or off.
  void SetOption(OptimizerOption option, bool on);
  /// Writes a smaller copy to a file; the document stays as it was. The monitor hears how far it is, the cancel
  /// procedure can stop it; both may be null. A file that is there is replaced only when the copy is complete. A signed
  /// document without changes is copied as it is, so that its signatures stay valid.
  void Optimize(CDocument const& document, WString const& path, CProgressMonitor *monitor, CCancelProc *cancel);
  /// Writes a smaller copy to a file; the document stays as it was.
  void Optimize(CDocument const& document, WString const& path);
  /// Writes a smaller copy to a stream, from the position of the stream on. The monitor hears how far it is, the cancel
  /// procedure can stop it; both may be null.
  void Optimize(CDocument const& document, CDotNetStreamFile *target, CProgressMonitor *monitor, CCancelProc *cancel);
  /// Writes a smaller copy to a stream, from the position of the stream on.
  void Optimize(CDocument const& document, CDotNetStreamFile *target);
};
