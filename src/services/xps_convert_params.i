%{
#include "services/xps_convert_params.h"
%}

EXPORT(XPSConvertParams)
struct CXPSConvertParams {
  CXPSConvertParams();
  CXPSConvertParams(WString const& pathToSettingsFile);
  FIELD(WString, PathToSettingsFile)
};
