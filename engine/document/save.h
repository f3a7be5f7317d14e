// Writes a document to a file: anew, or its changes behind what the file holds.
#pragma once

#include "engine/api/raruziv_documents.h"
#include "engine/document/document.h"

// What the slot of the same name does. A failure raises, and leaves the target and the document as they were.
void SaveDocument(Document& document, CoreSaveRecord const& record);

// Documents name a standard for archives or print shops only as long as they follow it. That is known above this
// folder: engine/standards fills this in. For whoever writes a document that may have changed. Answers whether the file
// has to be one that old programs read.
struct StandardCheck {
  static inline bool (*beforeSaving)(Document& document) = nullptr;
};
