// The annotations of pages. One is known by its dictionary.
//
//   QorObj const note = NewAnnotation(page, MakeAtom("Text"), box);
//   ListAnnotation(page, AnnotationPosition::Last, note);
#pragma once

#include "engine/base/geometry.h"
#include "engine/objects/object.h"

// Makes an annotation for the page that is not in its list yet. It prints.
QorObj NewAnnotation(QorObj page, Atom subtype, Box const& box);

// Puts one that no page lists yet into the page's list, where `index` is its place then; a negative one, or one past
// the end, is the last. Raises BadArgument when the page is of another document.
void ListAnnotation(QorObj page, int32_t index, QorObj annotation);
// Whether the page does, or the one that it names as its own.
bool IsListed(QorObj page, QorObj annotation);

// Removes an annotation for good, with its pop-up and form field, unless other pages list it, too. Does nothing when
// the page has none there.
void RemoveAnnotation(QorObj page, int32_t index);
