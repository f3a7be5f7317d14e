// Passwords: from UTF-8 to the bytes that each revision of the standard security handler takes.
#pragma once

#include <string_view>
#include <vector>

#include "engine/crypto/crypto.h"

// Encodes a password for new keys. Refuses one that the revision cannot encode.
Secret EncodePassword(std::string_view password, int revision);

// Lists what the file's writer may have made of a password, likeliest first, to open the file with.
std::vector<Secret> PossiblePasswords(std::string_view password, int revision);
