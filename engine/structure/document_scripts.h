// Scripts that a document runs when it is opened, in which those of its fields find functions.
#pragma once

#include <string>

#include "engine/document/document.h"

struct DocumentScript {
  std::u16string name;  // which no other has, for what it declares
  QorObj action;
};

// One without a text yet. Its name is the stem with a number.
DocumentScript AddDocumentScript(Document& document, std::u16string const& stem);
