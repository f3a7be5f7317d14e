// Passwords: from UTF-8 to the bytes that each revision of the standard security handler takes.
#pragma once

#include <string_view>
#include <vector>

#include "engine/crypto/crypto.h"

// For new keys. Refuses a password that the revision cannot encode.
Secret EncodePassword(std::string_view password, int revision);

// For opening: what the file's writer may have made of the password, likeliest first.
std::vector<Secret> PossiblePasswords(std::string_view password, int revision);
