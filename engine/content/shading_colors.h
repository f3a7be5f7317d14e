// Shadings whose colours are converted.
#pragma once

#include "engine/colour/color_space.h"

// A copy with its colours in another space. Without a conversion the numbers stay. Colours between those that the
// shading names come as close as a table of 1,024 of them does.
QorObj WithColors(QorDoc store, QorObj shading, ColorSpace const& space, Conversion const& conversion);
