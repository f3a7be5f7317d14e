// The areas that an annotation marks.
#pragma once

#include <array>
#include <vector>

#include "engine/api/types.h"
#include "engine/base/geometry.h"

// Upper left, upper right, lower left, lower right, as what is written there runs.
using MarkQuad = std::array<Point, 4>;

// Reads the areas of any mark on text; its rectangle when it has none. Raises Damaged when they are malformed.
std::vector<MarkQuad> ReadQuads(QorObj annotation);
Box Bounds(std::vector<MarkQuad> const& quads);
