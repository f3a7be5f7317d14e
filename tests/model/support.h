// What several tests need.
#pragma once

#include <algorithm>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "interop/streams.h"

// The message of what the function throws, or "none".
template <class Function>
std::string ErrorOf(Function function) {
  // Only runtime_error and what derives from it is caught; another exception passes through to the
  // test.
  try {
    function();
  } catch (std::runtime_error const& error) {
    return error.what();
  }
  return "none";
}

// A file in memory.
struct Bytes : CDotNetStreamFile {
  explicit Bytes(std::string bytes) : bytes(std::move(bytes)) {}
  std::vector<uint8_t> read(int32_t count) override {
    // Clamping the start keeps substr from throwing after a seek past the end. Such a read returns
    // nothing, and one near the end returns what is left.
    std::string const part = bytes.substr(std::min<size_t>(at, bytes.size()), size_t(count));
    at += uint32_t(part.size());
    return {part.begin(), part.end()};
  }
  void write(std::vector<uint8_t> written) override {
    // Writing past the end fills the gap with zeros: 2 bytes written at 5 into a 3-byte file make
    // 7 bytes, of which 3 and 4 are zero.
    bytes.resize(std::max(bytes.size(), at + written.size()));
    std::copy(written.begin(), written.end(), bytes.begin() + at);
    at += uint32_t(written.size());
  }
  uint32_t endOfFile() override { return uint32_t(bytes.size()); }
  void seek(uint32_t offset) override { at = offset; }
  uint32_t position() override { return at; }

  std::string bytes;
  uint32_t at = 0;
};
