// Stamps pages with the look of another page, or with text. One form serves all of them.
#pragma once

#include <string_view>

#include "engine/api/raruziv_annotations.h"
#include "engine/color/color.h"
#include "engine/document/document.h"

// In a font of the machine, which is embedded when the document is saved.
struct WatermarkText {
  std::u16string_view text;
  std::string_view font;
  double size;  // points
  TextAlign align;
  Color color;
};

// Both raise BadArgument for a place that makes no sense, and stamp no page when they raise.
void AddWatermark(Document& document, WatermarkText const& text, CoreWatermarkRecord const& placement);
void AddWatermark(Document& document, Document& source, QorObj page, CoreWatermarkRecord const& placement);
