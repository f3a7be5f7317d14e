%{
#include "framework/library.h"
%}

EXPORT(LogParams)
class CLogParams {
 public:
  CLogParams();
  PROPERTY(LogOutputFlags, LogOutputFlags)
  PROPERTY(WString, LogFileName)
  PROPERTY(WString, LogFormat)
};

EXPORT(Library)
class CLibrary {
 public:
  LIFECYCLE
  CLibrary();
  CLibrary(uint32_t flags);
  CLibrary(std::vector<WString> const& fontDirectories);
  CLibrary(std::vector<WString> const& fontDirectories, uint32_t flags);
  CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory, WString const& unicodeDirectory,
           uint32_t flags);
  CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory, WString const& unicodeDirectory,
           WString const& profileDirectory, uint32_t flags);
  ~CLibrary();
  void Terminate();
  static bool Initialized();
  void ChangeWorkingSpaceCMYK(WString const& path);
  void ChangeWorkingSpaceCMYK(ColorProfile profile);
  void ChangeWorkingSpaceGray(WString const& path);
  void ChangeWorkingSpaceGray(ColorProfile profile);
  void ChangeWorkingSpaceRGB(WString const& path);
  void ChangeWorkingSpaceRGB(ColorProfile profile);
  GUARDED

  PROPERTY(bool, AllowOpeningXFA)
  PROPERTY(bool, AllowRelaxedSyntax)
  PROPERTY(std::optional<WString>, DefaultTempPath)
  PROPERTY(TempStore, DefaultTempStore)
  PROPERTY(int32_t, DefaultTempStoreMemLimit)
  PROPERTY(CLogParams, LogParams)
  STATIC_READ_ONLY(std::string, QRVNTVersion)
  STATIC_READ_ONLY(WString, KXEVersion)
  STATIC_READ_ONLY(WString, InstallLocation)
  STATIC_READ_ONLY(WString, ResourceDirectory)
};
