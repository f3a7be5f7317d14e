// Shadings as lists have them: colors that are worked out for each pixel, or triangles.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "engine/render/display_list.h"
#include "engine/render/pixel_colors.h"

struct Shading {
  std::shared_ptr<Source const> source;  // null for a mesh
  uint32_t mesh = 0;                     // in the list
  DisplayList::Contours outline;         // of the mesh
  Box bounds;                            // around it, in pixels
  double pixels = 0;                     // that its triangles paint at most
  std::optional<Box> box;                // paints nothing outside, in its own space
  // The color where the shading of a pattern itself paints nothing. Sources know it themselves.
  std::optional<std::array<uint8_t, PixelKind::kMostChannels>> background;
  Ref<ColorSpace> space;
  bool isPattern = false;
};

// The colors of shadings that have one parameter, by shading. They are the same wherever it is.
using ColorTables = std::map<std::pair<uint64_t, PixelColors const*>, std::shared_ptr<std::vector<uint8_t> const>>;

// The matrix leads from the shading's space to pixels. Raises for what is no shading.
Shading ReadShading(QorObj object, Matrix const& matrix, bool isPattern, PixelColors const& colors,
                    GraphicState const& state, DisplayList& list, PixelBox const& page, ColorTables& tables);
