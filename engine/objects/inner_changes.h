// More about what is new in dictionaries since the document was opened or saved.
#pragma once

#include <initializer_list>
#include <string>

#include "engine/objects/object.h"

// Whether an entry of a dictionary within that one has got another value, such as of a form that lies in the catalog.
// The keys lead there, from the outer one's to the entry's.
bool HasChanged(QorObj dictionary, std::initializer_list<Atom> path);

// What an entry was when the document was opened or saved; 0 and nothing for one of another kind.
int32_t SavedInteger(QorObj dictionary, Atom key);
std::string SavedString(QorObj dictionary, Atom key);

// Whether the "V" has been set, be it to what it was.
bool HasSetValue(QorObj dictionary);

// Of a button, callers may set the state and the value, and say different things: what came last counts. `key` is one
// of the two, which is about to be set; a later time is a higher number, and 0 stands for never.
void NoteCallersEntry(QorObj dictionary, Atom key);
uint32_t TimeOfCallersEntry(QorObj dictionary, Atom key);

// Whether a stream has other data than in the file.
bool HasNewData(QorObj stream);
