// What lies in a folder.
#pragma once

#include <string>
#include <vector>

// The paths of its files and folders, in the order of their names; none when it cannot be read. The C++ library ends
// the process where it has no memory for the next one.
std::vector<std::string> PathsIn(std::string const& folder);
