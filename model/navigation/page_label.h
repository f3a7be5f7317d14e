// How the pages of one range are numbered: "iv", "A-3". Documents give and take lists of these records.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "engine/api/codes_navigation.h"
#include "framework/strings.h"

struct CPageLabel {
  int32_t StartPageIndex;
  int32_t EndPageIndex = -1;  // included; only in labels that a document gives
  int32_t FirstNumberInRange;
  WString Prefix;
  PageLabelStyle NumberStyle;

  CPageLabel(int32_t start, PageLabelStyle style, WString prefix = {}, int32_t firstNumber = 1)
      : StartPageIndex(start), FirstNumberInRange(firstNumber), Prefix(std::move(prefix)), NumberStyle(style) {}

  WString ToString() const;
};

// Names of the styles in the engine: "D", "r", "None". Both throw InternalError for what is none.
char const* PageLabelStyleName(PageLabelStyle style);
PageLabelStyle PageLabelStyleFromName(std::string const& name);
