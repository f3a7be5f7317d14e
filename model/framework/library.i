%{
#include "framework/library.h"
%}

/// Where the library logs its errors. The whole process has one log, which is silent until `Library.LogParams` is set, and
/// follows whoever sets it last.
EXPORT(LogParams)
class CLogParams {
 public:
  /// Creates settings for a log that goes to the console.
  CLogParams();
  /// Where the log goes: the console, a file, the system log, or several of them.
  PROPERTY(LogOutputFlags, LogOutputFlags)
  /// The path of the log file, with `LogOutputFlags.File`.
  PROPERTY(WString, LogFileName)
  /// The format of a line: %T time, %d date, %t time of day, %s source, %e level, %m message.
  PROPERTY(WString, LogFormat)
};

%typemap(csconstruct) CLibrary %{: this(Native.New(Loader.Load(), $imcall), true) {}
%}

/// The library itself. Every thread that uses it needs one of these while it does so: `using (new Library()) { ... }`.
/// Its settings hold for this thread. Documents and everything obtained from them belong to the thread that opened
/// them, and end with its library.
EXPORT(Library)
class CLibrary {
 public:
  LIFECYCLE
  /// Starts the library on this thread. If the thread has one already, the library stays until both are disposed of.
  CLibrary();
  /// Starts the library on this thread.
  CLibrary(uint32_t flags);
  /// Starts the library on this thread, with more folders of fonts.
  CLibrary(std::vector<WString> const& fontDirectories);
  CLibrary(std::vector<WString> const& fontDirectories, uint32_t flags);
  /// Starts the library on this thread, with other folders than those that came with it.
  CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory, WString const& unicodeDirectory,
           uint32_t flags);
  CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory, WString const& unicodeDirectory,
           WString const& profileDirectory, uint32_t flags);
  ~CLibrary();
  /// Ends the library, as Dispose does. Throws on another thread than its own.
  void Terminate();
  /// Whether this thread has a library.
  static bool Initialized();
  /// Chooses the colors that CMYK without a profile stands for. Throws for a profile of another kind.
  void ChangeWorkingSpaceCMYK(WString const& path);
  void ChangeWorkingSpaceCMYK(ColorProfile profile);
  /// Chooses the colors that gray without a profile stands for. Throws for a profile of another kind.
  void ChangeWorkingSpaceGray(WString const& path);
  void ChangeWorkingSpaceGray(ColorProfile profile);
  /// Chooses the colors that RGB without a profile stands for. Throws for a profile of another kind.
  void ChangeWorkingSpaceRGB(WString const& path);
  void ChangeWorkingSpaceRGB(ColorProfile profile);
  GUARDED

  /// Whether documents with XFA forms are opened; they are refused otherwise. Such a form is left alone, but goes with
  /// the first field that is filled in or removed, since it still has the old value, and when pages come or go.
  PROPERTY(bool, AllowOpeningXFA)
  /// Whether malformed objects are read as well as possible; they are refused otherwise.
  PROPERTY(bool, AllowRelaxedSyntax)
  /// The folder for temporary files; null for the system's.
  PROPERTY(std::optional<WString>, DefaultTempPath)
  /// Whether temporary data go to the disk or stay in memory.
  PROPERTY(TempStore, DefaultTempStore)
  /// The number of bytes of temporary data that may stay in memory; 0 for no limit. Throws unless `DefaultTempStore`
  /// keeps them there.
  PROPERTY(int32_t, DefaultTempStoreMemLimit)
  /// The settings of the log. Changes in them take effect at once.
  LIVE_PROPERTY(CLogParams, LogParams)
  /// The version of the PDF engine.
  STATIC_READ_ONLY(std::string, QRVNTVersion)
  /// The version of the library.
  STATIC_READ_ONLY(WString, KXEVersion)
  /// The folder that the library was loaded from.
  STATIC_READ_ONLY(WString, InstallLocation)
  /// The folder with the fonts, character maps and color profiles that came with the library.
  STATIC_READ_ONLY(WString, ResourceDirectory)
};
