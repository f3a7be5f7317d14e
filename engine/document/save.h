// Writes a document to a file: anew, or its changes behind what the file holds.
#pragma once

#include "engine/api/raruziv_documents.h"
#include "engine/document/document.h"

// What the slot of the same name does. A failure raises, and leaves the target and the document as they were.
void SaveDocument(Document& document, CoreSaveRecord const& record);
