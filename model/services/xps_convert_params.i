%{
#include "services/xps_convert_params.h"
%}

/// Settings for converting XPS files.
EXPORT(XPSConvertParams)
struct CXPSConvertParams {
  /// Creates settings with the values that came with the library.
  CXPSConvertParams();
  /// Creates settings with the values of a file.
  CXPSConvertParams(WString const& pathToSettingsFile);
  /// The path of a file with settings, ".joboptions".
  FIELD(WString, PathToSettingsFile)
};
