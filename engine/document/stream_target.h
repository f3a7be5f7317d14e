// Complete files in callers' streams.
#pragma once

#include "engine/document/document.h"

// Puts a file into the stream, in the place of what it holds, which comes back when that fails. `document` is what was
// written: it may read from the very stream, and goes on with a copy then.
void FillStream(CoreFileSystem const* fileSystem, CorePath stream, File const& file, Document& document);

// Raises FileChanged when the stream that a document comes from holds something else by now: its objects are not there
// any more. One that has closed may be fine, since the objects may all be known.
void CheckStream(DocumentFile const& source);
