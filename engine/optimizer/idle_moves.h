// Moves in content that come to nothing. TeX goes to the place of the text to set a color, and back again:
//
//   1 0 0 1 72 720 cm 0 0 1 rg 0 0 1 RG 1 0 0 1 -72 -720 cm
#pragma once

#include <string>

void DropIdleMoves(std::string& content);
