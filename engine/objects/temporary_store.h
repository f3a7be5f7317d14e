// The thread's own store, for indirect objects that are made before anybody knows which document will use them:
// functions, color spaces, fonts, pictures. Documents take copies (import.h).
//
//   QorObj const dictionary = NewDictionary(TemporaryStore().Handle(), Indirect::Yes);
//   return MakeRef<Function>(dictionary);  // which keeps a HeldObject of it
//
// What no HeldObject leads to goes between the calls of callers (held_object.h).
#pragma once

#include "engine/objects/store.h"

// Good for the caller's call. Later ones may find another store, but no object is lost that anybody holds.
ObjectStore& TemporaryStore();

// Called between the calls of callers (SweepObjects does that).
void RenewTemporaryStore();
