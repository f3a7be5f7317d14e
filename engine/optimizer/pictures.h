// Brings pictures to the resolution in which they are seen, and photographs to JPEG.
#pragma once

#include <functional>

#include "engine/optimizer/optimizer.h"

// Shrinks pictures to their largest use on any page. Drawings and screenshots stay without loss, and so do masks. What
// does not get smaller, or is seen nowhere, stays as it is.
void ShrinkPictures(Document& document, OptimizerSettings const& settings,
                    std::function<void(double share)> const& progress);
