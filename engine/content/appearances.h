// The forms that show annotations on a page.
//
//   for (Appearance const& shown : AppearancesOf(page, false, {})) {
//     interpreter.RunForm(shown.form, Interpreter::InitialState(shown.place));
//   }
#pragma once

#include <vector>

#include "engine/base/geometry.h"
#include "engine/document/document.h"

struct Appearance {
  QorObj annotation;
  QorObj form;
  Matrix place;  // what its own matrix leads to, to the page's space
};

// Of those that are visible, in the order of drawing. What is damaged is left out.
std::vector<Appearance> AppearancesOf(QorObj page, bool isPrinting, CoreOCContext layers);
