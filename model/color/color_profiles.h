// ICC profiles.
#pragma once

#include "engine/api/brio_color.h"
#include "framework/scope_guard.h"
#include "framework/strings.h"

using CoreProfileHolder = CoreHolder<BrioColorHFT::ReleaseProfile>;

// Empty when the file is no profile. Throws std::runtime_error when it cannot be opened.
CoreProfileHolder LoadColorProfileFromFile(WString const& path);
