// Shadings without the colors that they have in an area of the page.
#pragma once

#include "engine/content/state.h"
#include "engine/redaction/redacted_area.h"

// The matrix leads from the shading's space to the page, where it is painted in a box. A new shading, or the same one
// when it holds nothing of the area that could not be told from what is beside it. Raises when it cannot be cut.
QorObj CutShading(QorDoc store, QorObj shading, Matrix const& matrix, RedactedArea const& area, Box const& painted);

// Whether a function has the colors, so that what the shading loses depends on where it is painted.
bool IsComputed(QorObj shading);
