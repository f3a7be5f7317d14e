// Objects and their files.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// How two objects are ordered.
enum class CompareResult : int32_t {
  Less = 0,     // the first comes before the second
  Equal = 1,    // neither comes first
  Greater = 2,  // the first comes after the second
};

// How much of the data of a stream is decoded.
enum class StreamMode : uint16_t {
  Stored = 0,        // none: the bytes as the file has them, but decrypted
  Decoded = 1,       // all but images, which stay JPEG, JPEG 2000, JBIG2 or fax data
  FullyDecoded = 2,  // images, too, which become samples
};

// ---- Engine only ----------------------------------------------------------------------------------------------------

enum class ObjectType : uint32_t {
  Null = 0,
  Integer = 1,
  Real = 2,
  Boolean = 3,
  Name = 4,
  String = 5,
  Dictionary = 6,
  Array = 7,
  Stream = 8,
};

enum class FileOpenMode : uint32_t {
  None = 0,  // as the file system allows
  Read = 0x1,
  Write = 0x2,
  Create = 0x4,  // the file, or empty it
};

enum class TextFormat : uint32_t {
  Utf16BigEndian = 0,
  Utf16Machine = 1,
  Utf8 = 2,
};

template <>
struct IsFlags<FileOpenMode> : std::true_type {};
