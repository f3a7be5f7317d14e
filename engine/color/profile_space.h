// Color spaces of ICC profiles.
#pragma once

#include "engine/color/color_space.h"
#include "engine/color/icc.h"
#include "engine/objects/import.h"

// Equal profiles of a store share one, with one stream. Throws BadArgument for a profile of other colors than gray,
// RGB, CMYK and Lab.
Ref<ColorSpace> SpaceOfProfile(QorDoc store, Profile const& profile);

// Prepares the copy of a picture or a color space into a store that has its profile already.
void ShareProfile(Import& import, QorDoc target, QorObj object);
