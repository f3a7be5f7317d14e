// Color spaces of ICC profiles.
#pragma once

#include "engine/color/color_space.h"
#include "engine/color/icc.h"

// Equal profiles of a store share one, with one stream. Throws BadArgument for a profile of other colors than gray,
// RGB, CMYK and Lab.
Ref<ColorSpace> SpaceOfProfile(QorDoc store, Profile const& profile);
