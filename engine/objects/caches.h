// Caches of a thread that hold objects of the document that was used last. They let go of them when it closes, before
// LastingObject looks for what shall outlive it.
#pragma once

// has code
bool AddCache(void (*letGo)());
