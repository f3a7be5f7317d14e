// Memory in large pieces, which the system hands out page by page as each is first touched. That often takes longer
// than what is done with it.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

// Asks for all pages of a piece at once, which is then written to. What it holds stays.
void TouchAhead(void* memory, size_t size);

// The same for what the first document of a process needs of the heap.
void TouchHeapAhead();

// A file that nobody shortens while it is in use, such as a font of the machine or one of our resources. Its bytes are
// read as they are needed, and shared by all threads and processes.
class MappedFile {
 public:
  static std::shared_ptr<MappedFile const> Open(std::string const& path);  // null when it cannot be read

  MappedFile(void* memory, size_t size) : memory_(memory), size_(size) {}
  ~MappedFile();
  MappedFile(MappedFile const&) = delete;
  MappedFile& operator=(MappedFile const&) = delete;

  std::string_view Bytes() const { return {static_cast<char const*>(memory_), size_}; }

 private:
  void* const memory_;
  size_t const size_;
};
