// What bookmarks and links do. An action is its dictionary.
#pragma once

#include "engine/document/document.h"

// Attached to nothing, with "S" only.
QorObj NewAction(Document& document, Atom subtype);

// A go-to action for a bookmark or link that has only a destination. It is attached to nothing, but its destination is
// the live one: changes show where it stands.
QorObj ActionForDestination(QorObj owner, QorObj destination);

// Writes "A" of a bookmark or link. An action of another document, or of none, is copied in.
void PutAction(QorObj owner, CoreAction action);
