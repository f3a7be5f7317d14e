// What notes and marks look like that a file gives no appearance.
//
//   QorObj const form = MakePlainLook(Document::Temporary(), annotation);  // nothing is stored
#pragma once

#include "engine/document/document.h"

// A form in the document, drawn in the page's space: its box is where it goes, whatever the annotation's rectangle
// says. Null for fields, links and other kinds that show nothing then, and for those that don't say what to draw.
QorObj MakePlainLook(Document& document, QorObj annotation);
// Whether it has no other look than such a one, and that is transparent.
bool HasTransparentPlainLook(QorObj annotation);
