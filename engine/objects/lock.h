// Reads the encryption dictionary of a file for the security handler. Only for this folder.
#pragma once

#include <optional>

#include "engine/objects/store_body.h"

namespace objects {

// Nothing for a file that is not encrypted. Raises UnknownSecurity for handlers other than the standard one.
std::optional<EncryptionEntries> ReadLock(ObjectStore::Body& body);

}  // namespace objects
