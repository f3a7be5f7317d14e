// What form fields look like that a file gives a value but no appearance.
//
//   QorObj const form = MakeFieldLook(document, widget);  // in the temporary document: nothing is stored
#pragma once

#include <optional>

#include "engine/base/geometry.h"
#include "engine/document/document.h"

// A form XObject as high and wide as the widget's rectangle: background, border and value. Null for what is no field,
// and for one that shows nothing. A button can be shown in another state than its own.
enum class FieldFont : bool { AsNamed, Embedded };  // the second also where the form's own font is not
QorObj MakeFieldLook(Document& document, QorObj widget, std::optional<Atom> state = {},
                     FieldFont fonts = FieldFont::AsNamed);
// The text alone of a note that is text on the page, set into a box of that size.
QorObj MakeFreeTextLook(Document& document, QorObj annotation, Box const& box);
