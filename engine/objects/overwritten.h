// Packed data that something has overwritten since they were made, such as a disk or a download that was resumed with
// another version. Their copy would lack the same, and nobody would know. Only for those who write.
#pragma once

#include <string_view>

#include "engine/objects/store.h"

namespace objects {

// Whether the same byte follows on itself for long, as where nothing was written. Pictures may have that, too.
bool HasHole(std::string_view data);

// Fails for a stream whose data in the file were overwritten, unless errors are suppressed. Unpacking takes longer than
// copying: so it looks at all data only where `hasHole` or other damage gives a reason, else at the first ones.
void MissOverwritten(ObjectStore::Body& body, EntryId stream, uint64_t size, bool hasHole);
void MissOverwritten(ObjectStore::Body& body, StreamNode const& stream);  // looks for holes itself

}  // namespace objects

// For whoever writes the content or resources of a page anew, which is what the entry leads to: fails when the file has
// lost something there, or has overwritten the data, unless errors are suppressed. Saving would not see that any more.
void MissLostIn(QorObj dictionary, Atom key);
