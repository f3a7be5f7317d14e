// What paths are where they are drawn.
#pragma once

#include <optional>

#include "engine/base/geometry.h"

Path Transformed(Path const& path, Matrix const& matrix);

// The path, if it is one upright rectangle where the matrix brings it.
std::optional<Box> RectangleOf(Path const& path, Matrix const& matrix = {});
