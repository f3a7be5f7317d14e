// Shadings whose colors are converted.
#pragma once

#include "engine/color/color_space.h"

// A copy with its colors in another space. Without a conversion the numbers stay. Colors between those that the
// shading names come as close as a table of 1,024 of them does.
QorObj WithColors(QorDoc store, QorObj shading, ColorSpace const& space, Conversion const& conversion);
