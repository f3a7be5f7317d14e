// What only the operating system can tell or do.
#pragma once

#include <string>

// The directory of this library's file, ending in '/'. It is that of the time when the library was loaded, whatever the
// working directory is by now.
std::string const& LibraryDirectory();

// Adds an error to the system's log, under the name of `source`.
void WriteSystemLog(char const* source, std::string const& line);
