// Threads that wait for work, shared by all who draw.
//
//   ShareWork(bands, [&](int band) { … }, [&](int done) { return !IsCancelled(); });
//
// The work sees nothing of the engine that belongs to a thread, such as objects, fonts and switches.
#pragma once

#include <functional>

// Does all pieces from 0 to `count`, on the calling thread, too. First and then now and then that one asks whether to
// go on, with the number of those that are done; false ends the work early, and is the answer then. What any of them
// throws ends it, too, and is thrown here, and so does a CancelScope around it. Pieces that take long end early where
// they call EndIfCancelled.
bool ShareWork(int count, std::function<void(int piece)> const& work, std::function<bool(int done)> const& goesOn = {});
