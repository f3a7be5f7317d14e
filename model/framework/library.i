%{
#include "framework/library.h"
%}

/// Where the library logs its errors. The whole process has one log, which is silent until `Library.LogParams` is set, and
/// follows whoever sets it last.
EXPORT(LogParams)
class CLogParams {
 public:
  /// A log that goes to the console.
  CLogParams();
  /// Console, file, system log, or several of them.
  PROPERTY(LogOutputFlags, LogOutputFlags)
  /// The file, with `LogOutputFlags.File`.
  PROPERTY(WString, LogFileName)
  /// A line: %T time, %d date, %t time of day, %s source, %e level, %m message.
  PROPERTY(WString, LogFormat)
};

%typemap(csconstruct) CLibrary %{: this(Native.New(Loader.Load(), $imcall), true) {}
%}

/// Every thread that uses the library needs one while it does so: `using (new Library()) { ... }`. Its settings hold for
/// this thread. Documents and all that is obtained from them belong to the thread that opened them, and end with its
/// library.
EXPORT(Library)
class CLibrary {
 public:
  LIFECYCLE
  /// Starts the library on this thread. Further ones on the same thread only count.
  CLibrary();
  /// Starts the library on this thread; the flags are reserved.
  CLibrary(uint32_t flags);
  /// Also looks for fonts in these folders.
  CLibrary(std::vector<WString> const& fontDirectories);
  CLibrary(std::vector<WString> const& fontDirectories, uint32_t flags);
  /// With other folders than those that came with the library; an empty path stands for the one that did.
  CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory, WString const& unicodeDirectory,
           uint32_t flags);
  CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory, WString const& unicodeDirectory,
           WString const& profileDirectory, uint32_t flags);
  ~CLibrary();
  /// Ends it as Dispose does, but throws on a thread other than its own.
  void Terminate();
  /// Whether this thread has one.
  static bool Initialized();
  /// Chooses what CMYK without a profile means, by the path of a profile. Throws for a profile of another kind.
  void ChangeWorkingSpaceCMYK(WString const& path);
  /// Chooses what CMYK without a profile means, by a profile that came with the library.
  void ChangeWorkingSpaceCMYK(ColorProfile profile);
  /// Chooses what gray without a profile means, by the path of a profile. Throws for a profile of another kind.
  void ChangeWorkingSpaceGray(WString const& path);
  /// Chooses what gray without a profile means, by a profile that came with the library.
  void ChangeWorkingSpaceGray(ColorProfile profile);
  /// Chooses what RGB without a profile means, by the path of a profile. Throws for a profile of another kind.
  void ChangeWorkingSpaceRGB(WString const& path);
  /// Chooses what RGB without a profile means, by a profile that came with the library.
  void ChangeWorkingSpaceRGB(ColorProfile profile);
  GUARDED

  /// Whether documents with XFA forms are opened. These forms are left alone, but go with the first field that is
  /// removed, since they still have its value. Such documents are refused otherwise.
  PROPERTY(bool, AllowOpeningXFA)
  /// Whether malformed objects are read as well as can be. They are refused otherwise.
  PROPERTY(bool, AllowRelaxedSyntax)
  /// The folder for temporary files; null for the system's.
  PROPERTY(std::optional<WString>, DefaultTempPath)
  /// Whether temporary data go to the disk or stay in memory.
  PROPERTY(TempStore, DefaultTempStore)
  /// Bytes of temporary data that may stay in memory; 0 for any number. Throws unless they do stay there.
  PROPERTY(int32_t, DefaultTempStoreMemLimit)
  /// Where errors are logged. Changes of its settings take effect at once.
  LIVE_PROPERTY(CLogParams, LogParams)
  /// The version of the PDF engine.
  STATIC_READ_ONLY(std::string, QRVNTVersion)
  /// The version of the library.
  STATIC_READ_ONLY(WString, KXEVersion)
  /// The folder that the library was loaded from.
  STATIC_READ_ONLY(WString, InstallLocation)
  /// The folder of fonts, character maps and color profiles that came with the library.
  STATIC_READ_ONLY(WString, ResourceDirectory)
};
