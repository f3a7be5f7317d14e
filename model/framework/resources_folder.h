// The folders of the library and its resources. All of them end in '/'.
#pragma once

#include "framework/strings.h"

// The directory of the library's own file.
WString ModuleDirectory();

// "Resources" beside the library; two levels above it where there was none when a library last started.
WString FindResourcesFolder();

// Looks again, as every start of a library does.
void DecideResourcesLayout();
