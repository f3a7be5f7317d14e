// Cross-reference data of new files: where the objects lie.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/writing/output.h"

namespace objects {

struct ReferenceRow {
  enum class Kind : uint8_t { Free, InFile, InObjectStream };

  uint32_t number;
  Kind kind;
  uint16_t generation;  // of a free number: for its next object
  uint32_t index;       // in an object stream
  uint64_t place;       // a position, the number of an object stream, or the next free number
};

// Rows by number, each once.
using ReferenceRows = std::vector<ReferenceRow>;

// Raises for a writer that finds two objects with one number, of which readers would see the last one only.
[[noreturn]] void FailForSecond(uint32_t number);

// Makes a list of the free ones, which goes on with the number `next`.
void LinkFreeNumbers(ReferenceRows& rows, uint32_t next = 0);

// Both write the trailer's entries as well.
void WriteReferenceTable(ReferenceRows const& rows, std::string const& trailer, Output& output);
// `number` is that of the stream itself, which has a row among the others.
enum class ReferencePacking : bool { Small, SameSize };  // for the same numbers, whatever the places
void WriteReferenceStream(ReferenceRows const& rows, uint32_t number, std::string const& trailer,
                          ReferencePacking packing, Output& output);

// Ends the file with the place of its newest cross-reference data.
void WriteFileEnd(uint64_t startXref, Output& output);

inline constexpr uint64_t kLargestInTable = 9999999999;  // position

}  // namespace objects
