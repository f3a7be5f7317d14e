// Bytes read or written once, from start to end. Filters are readers over readers, and writers over writers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/api/brio_support.h"

class Reader {
 public:
  virtual ~Reader() = default;
  // Reads at least one byte, unless the data has ended; then 0. Throws CoreError for bad data.
  virtual size_t Read(char* buffer, size_t count) = 0;
};

class Writer {
 public:
  virtual ~Writer() = default;  // without Finish, the data may be incomplete
  virtual void Write(std::string_view bytes) = 0;
  virtual void Finish() {}
};

size_t ReadFully(Reader& reader, char* buffer, size_t count);  // fewer than `count` only at the end
std::string ReadAll(Reader& reader, size_t most = SIZE_MAX);   // to the end, or so many bytes
std::unique_ptr<Reader> ReadCopy(std::string bytes);

// Streams as callers hold them.
CoreStream HandOut(std::unique_ptr<Reader> reader);
CoreStream HandOut(std::unique_ptr<Writer> writer);
Reader& ReaderOf(CoreStream stream);  // throws BadArgument for anything else
Writer& WriterOf(CoreStream stream);
void CloseStream(CoreStream stream);  // finishes a writer, which may throw; destroys either in any case
