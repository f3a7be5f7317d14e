// What form fields look like that a file gives a value but no appearance.
//
//   QorObj const form = MakeFieldLook(document, widget);  // in the temporary document: nothing is stored
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/base/geometry.h"
#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/fonts/system_font.h"

// What looks that go into a file have in common: the fonts of the machine that they show, each of them once.
struct FieldFonts {
  bool areEmbedded = false;  // all of them: also where the form's own font is not
  std::unordered_map<SystemFont*, Ref<Font>> made = {};
};

// A form XObject as high and wide as the widget's rectangle: background, border and value. Null for what is no field,
// and for one that shows nothing. A button can be shown in another state than its own.
QorObj MakeFieldLook(Document& document, QorObj widget, std::optional<Atom> state = {}, FieldFonts* fonts = nullptr);
// A text field with another text than its value.
QorObj MakeFieldLook(Document& document, QorObj widget, std::u16string text, FieldFonts* fonts = nullptr);
// The text alone of a note that is text on the page, set into a box of that size.
QorObj MakeFreeTextLook(Document& document, QorObj annotation, Box const& box);

// The values of a list or a combo box, for which callers may have given the texts that choices are shown with.
std::vector<std::u16string> ValuesOfChoices(QorObj field, std::vector<std::u16string> given);
