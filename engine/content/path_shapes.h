// What paths and clips are where they are drawn.
#pragma once

#include <optional>

#include "engine/content/state.h"

Path Transformed(Path const& path, Matrix const& matrix);

// The path, if it is one upright rectangle where the matrix brings it.
std::optional<Box> RectangleOf(Path const& path, Matrix const& matrix);

bool Leaves(Clip const& clip, Box const& box);  // all of it; only simple clips are known to
