// Objects as they are spelled in a file, for writing them back without parsing and printing them.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/objects/entry_id.h"

// What must be looked at, and perhaps replaced, when the text moves to another file.
struct RawMark {
  enum class Kind : uint8_t {
    Reference,  // "12 0 R"
    String,     // with its brackets
    Length,     // the value of a stream's "Length", a number or a reference; the true length is RawObject::dataSize
  };
  Kind kind;
  uint32_t position, size;  // in the text
  EntryId target;           // of a reference, also as a Length; kNoEntry when it leads nowhere and means null
  uint16_t generation;      // of a reference
};

struct RawObject {
  std::string_view text;  // one value without space around it; of a stream, its dictionary
  std::vector<RawMark> marks;
  bool stringsAreEncrypted = false;  // with the object's number; never true inside object streams
  bool isStream = false;
  uint64_t dataPosition = 0, dataSize = 0;  // of a stream's data in the file, encrypted as the file is
};

namespace objects {

// Finds the end of the value that `text` begins with, and adds its marks; the targets of references are still object
// numbers. 0 when the text holds anything that a careful writer would not write: then only the parser can tell.
inline constexpr size_t kTooShort = SIZE_MAX;  // the answer for a text that ends before the value
size_t ScanValue(std::string_view text, std::vector<RawMark>& marks);

}  // namespace objects
