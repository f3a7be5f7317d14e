// What stands in the place of redacted content: the color of each area, and a text.
#pragma once

#include <vector>

#include "engine/annotations/redaction_mark.h"
#include "engine/document/document.h"

// A form in the page's space; null when the marks want nothing there.
QorObj NewRedactionOverlay(Document& document, std::vector<RedactionMark> marks);
