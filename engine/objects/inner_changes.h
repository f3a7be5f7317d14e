// More about what is new in dictionaries since the document was opened or saved.
#pragma once

#include <initializer_list>

#include "engine/objects/object.h"

// Whether an entry of a dictionary within that one has got another value, such as of a form that lies in the catalog.
// The keys lead there, from the outer one's to the entry's.
bool HasChanged(QorObj dictionary, std::initializer_list<Atom> path);

// Whether the "V" of an indirect one has been set, be it to what it was.
bool HasSetValue(QorObj dictionary);

// Whether a stream has other data than in the file.
bool HasNewData(QorObj stream);
