// Writes a document to a file: anew, or its changes behind what the file holds.
#pragma once

#include "engine/api/raruziv_documents.h"
#include "engine/document/document.h"

// What the slot of the same name does. A failure raises, and leaves the target and the document as they were.
void SaveDocument(Document& document, CoreSaveRecord const& record);

// Copies that were made to follow a standard go on naming it only as long as they do. That is known above this folder:
// engine/standards fills this in. Answers whether the file has to be one that old programs read.
struct StandardCheck {
  static inline bool (*beforeSaving)(Document& document) = nullptr;
};
