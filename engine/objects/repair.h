// Finds the objects of a damaged file by looking through all of it. Only for this folder.
#pragma once

#include "engine/objects/store_body.h"

namespace objects {

// Rebuilds the entries and, if need be, the trailer. False when that was done before, is not allowed, or there is no
// file. Values that were read already stay as they are.
bool Repair(ObjectStore::Body& body);

// When a file is opened: finds the encryption dictionary where no trailer leads to it, since the end of the file is
// missing or damaged. Else what is encrypted would pass for content.
void TakeLostLock(ObjectStore::Body& body);
[[noreturn]] void FailForLostKey();

// What Repair could not do while the file was locked: reads the lists of the encrypted object streams.
void FinishRepair(ObjectStore::Body& body);

// Both, for a file that is open. When it cannot be read just now, nothing counts as lost: whoever asks for an object
// next tries again.
bool RepairAll(ObjectStore::Body& body);

// Whether the file has an object of that number that its cross-reference data leave out, although nobody has deleted
// it. The first time somebody asks, this looks through the whole file.
bool IsLost(ObjectStore::Body& body, EntryId id);

// Gives up what was read from a file that proves to be damaged, as long as nobody has seen it: references may be
// missing.
void ForgetObjects(ObjectStore::Body& body);

// Whether the trailer leads to a catalog.
bool HasCatalog(ObjectStore::Body& body);

}  // namespace objects
