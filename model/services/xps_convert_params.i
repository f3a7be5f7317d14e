%{
#include "services/xps_convert_params.h"
%}

/// How XPS files are converted.
EXPORT(XPSConvertParams)
struct CXPSConvertParams {
  /// With the settings that came with the library.
  CXPSConvertParams();
  /// With the settings of a file.
  CXPSConvertParams(WString const& pathToSettingsFile);
  /// A file of settings, ".joboptions".
  FIELD(WString, PathToSettingsFile)
};
