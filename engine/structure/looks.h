// The forms that an annotation has for its looks.
//
//   ForEachLook(annotation, [&](Look const& look) { interpreter.RunForm(look.form); });
#pragma once

#include <functional>

#include "engine/objects/object.h"

struct Look {
  Atom kind;   // "N", the normal one, "R" or "D"
  Atom state;  // such as those of a check box, which has a form for each; None: there is but one
  QorObj form;
};

// Whether it has a normal one that viewers can show: a form, or one for each state. Some programs leave these empty.
bool HasNormalLook(QorObj annotation);

void ForEachLook(QorObj annotation, std::function<void(Look const&)> const& procedure);

// A copy of the annotation's "AP" with the forms that the procedure makes of those that are there. Null when it gives
// all of them back.
QorObj CopyLooks(QorObj annotation, Indirect indirect, std::function<QorObj(QorObj form)> const& change);

QorObj NewEmptyLook(QorDoc store);  // of what shows nothing, where there has to be one
