// What marks look like that a file gives no appearance, and that the object model has no class to draw.
#pragma once

#include "engine/document/document.h"

// A form in the document, for lines through and below text, carets, notes and attached files. Null for others.
QorObj MakePlainLook(Document& document, QorObj annotation);
