// What bookmarks and links do. An action is its dictionary.
#pragma once

#include <string>
#include <string_view>

#include "engine/document/document.h"

// Attached to nothing, with "S" only.
QorObj NewAction(Document& document, Atom subtype);

// A go-to action for a bookmark or link that has only a destination. It is attached to nothing, but its destination is
// the live one: changes show where it stands.
QorObj ActionForDestination(QorObj owner, QorObj destination);

// Writes "A" of a bookmark or link. An action of another document, or of none, is copied in.
void PutAction(QorObj owner, CoreAction action);

// The address to which a link leads that is relative to a base, as browsers follow it. Others stay as they are.
std::string AbsoluteAddress(std::string_view base, std::string_view link);

// A copy of an action in another document leads to the address that the original has. So do those that follow it.
void KeepAddresses(QorObj copy, Document& source);
