// Blocks that callers free with BrioSupport::Free.
#pragma once

#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>

inline void* NewBlock(size_t size) {
  void* block = std::malloc(size ? size : 1);
  if (!block) throw std::bad_alloc();
  return block;
}

// The bytes with `zeros` NULs behind them.
inline char* CopyToBlock(std::string_view bytes, size_t zeros = 1) {
  char* block = static_cast<char*>(NewBlock(bytes.size() + zeros));
  std::memcpy(block, bytes.data(), bytes.size());
  std::memset(block + bytes.size(), 0, zeros);
  return block;
}
