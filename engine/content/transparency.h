// Whether pages use transparency.
#pragma once

#include "engine/document/document.h"

// Opacity, blending and soft masks of anything that is painted, in whatever the page uses and in layers that are hidden
// now, too. Transparency groups that do none of this do not count.
bool HasTransparency(Document& document, QorObj page, bool withAnnotations);
