// The forms that show annotations on a page.
//
//   for (Appearance const& shown : AppearancesOf(document, page, ShownOn::Screen, {})) {
//     if (!IsNull(shown.form)) interpreter.RunForm(shown.form, Interpreter::InitialState(shown.place));
//   }
#pragma once

#include <vector>

#include "engine/base/geometry.h"
#include "engine/document/document.h"

class Sink;

struct Appearance {
  QorObj annotation;
  QorObj form;   // as it is now; null for none
  Matrix place;  // what its own matrix leads to, to the page's space
};

// Its form, or a dictionary with one for each state. A field that lacks one, or whose form shows an older value, has
// what is seen in its place, in the temporary document.
QorObj ShownLook(Document& document, QorObj annotation);

// The one of its present state, also where the annotation is hidden; null for none.
QorObj ShownForm(Document& document, QorObj annotation);

// The place on the page of a form that shows the annotation, whatever its state: what the form's matrix leads to.
Matrix PlaceOfForm(Document& document, QorObj page, QorObj annotation, QorObj form);

// Lists the looks of visible annotations in the order of drawing. What is damaged is left out. Notes and marks that
// lack one have a plain one, in the temporary document.
enum class ShownOn { Screen, Paper, Any };
std::vector<Appearance> AppearancesOf(Document& document, QorObj page, ShownOn where, CoreOCContext layers);

// Whether the page or one of its annotations has transparency, also where a note has only such a plain look.
bool ShowsTransparency(Document& document, QorObj page);

// Flagged "Invisible", and of a kind that PDF does not know: no viewer shows it, whatever its form.
bool IsLeftOutAsUnknown(QorObj annotation);

// Links have a border at most, which no appearance has to draw. Does nothing for others. The place is that of the page.
void DrawLinkBorder(QorObj annotation, Matrix const& place, Sink& sink);
