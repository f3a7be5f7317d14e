// The thread's own store, for indirect objects that are made before anybody knows which document will use them:
// functions, colour spaces, fonts, pictures. Documents take copies (import.h).
#pragma once

#include "engine/objects/store.h"

ObjectStore& TemporaryStore();
