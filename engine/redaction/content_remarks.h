// Text of content that no reader shows.
#pragma once

#include <string>

// Content without comments, without operators and operands that mean nothing, and without all that surrounds nothing
// any more, which would tell how much was there.
std::string WithoutRemarks(std::string text);
