// Memory in large pieces, which the system hands out page by page as each is first touched. That often takes longer
// than what is done with it.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "engine/api/large_pages.h"

// Asks at once for what the first document of a process needs of the heap.
void TouchHeapAhead();

// Make room in a vector or string that is about to be written throughout.
template <class Sequence>
void ReserveAhead(Sequence& sequence, size_t size) {
  if (size <= sequence.capacity()) return;
  sequence.reserve(size);
  TouchAhead(sequence.data(), size * sizeof(*sequence.data()));
}
template <class Sequence>
void ResizeAhead(Sequence& sequence, size_t size) {
  ReserveAhead(sequence, size);
  sequence.resize(size);
}

// Bytes that stay where they are for as long as somebody has them.
struct KeptBytes {
  std::string_view view = {};
  std::shared_ptr<void const> owner = nullptr;

  static KeptBytes Of(std::string bytes);
  // Maps a file that nobody shortens while it is in use, such as a font of the machine or one of our resources. They
  // are read as needed, and shared by all threads and processes. Without an owner when there is no such file.
  static KeptBytes OfFile(std::string const& path);
};
