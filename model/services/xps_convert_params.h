#pragma once

#include "framework/resources_folder.h"
#include "framework/strings.h"

struct CXPSConvertParams {
  CXPSConvertParams() : CXPSConvertParams(FindResourcesFolder() + u"joboptions/Standard.joboptions") {}
  explicit CXPSConvertParams(WString const& pathToSettingsFile) : PathToSettingsFile(pathToSettingsFile) {}

  WString PathToSettingsFile;
};
