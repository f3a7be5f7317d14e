// Changes in direct dictionaries, such as a form that lies in the catalog.
#pragma once

#include <initializer_list>

#include "engine/objects/object.h"

// Whether an entry of a dictionary within that one has got another value since the document was opened or saved. The
// keys lead there, from the outer one's to the entry's.
bool HasChanged(QorObj dictionary, std::initializer_list<Atom> path);
