// Who refers to an object, be it to put another one in its place or to remove what nobody uses.
//
//   if (UsersOf(font).empty()) Destroy(font);
//
// The first question reads the whole document, unless it is about an object that was just made. Later ones read what
// has changed since.
#pragma once

#include <vector>

#include "engine/api/types.h"

class ObjectStore;

// The indirect objects, each once, that have a reference to it somewhere in them, be it the trailer or the object
// itself. Whether anybody needs those is another question. For a direct object, the one that it lies in.
std::vector<QorObj> UsersOf(QorObj object);

// What lasts beyond the store where anybody holds it: callers and other documents. Each once.
std::vector<QorObj> LastingIn(ObjectStore& store);
