// Complete files for callers' streams.
#pragma once

#include "engine/document/document.h"

// Puts a file into the stream, in the place of what it holds, which comes back when that fails. `document` is what was
// written: it may read from the very stream, and goes on with a copy then.
void FillStream(CoreFileSystem const* fileSystem, CorePath stream, File const& file, Document& document);
