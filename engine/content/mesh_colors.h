// Shadings of types 4 to 7 that have a color at each corner.
#pragma once

#include "engine/color/color_conversion.h"

// Changes the colors, and what the shading's dictionary says of its data. Between the corners, the new colors would mix
// in another way than the old ones did: where that can be seen, there are more corners.
void ConvertMeshColors(QorObj shading, Conversion const& conversion);
