// The engine on the calling thread: its start, its function tables, its end. Everybody else calls the typed functions
// of engine/api.
#pragma once

#include "engine/api/core.h"

// 0 when the engine runs and all its tables are there, else the code of what failed; then nothing runs.
int32_t InitializeCore(CoreStartRecord const& record);
void TerminateCore();

bool IsCoreStarted();

// Throws std::runtime_error where the engine is not started.
CoreThreadBlock& GetThreadCoreTables();
