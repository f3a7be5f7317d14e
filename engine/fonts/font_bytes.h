// What font files are made of. All of it raises for what lies outside of the file.
#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/error.h"

inline void Require(bool isSound) {
  if (!isSound) Fail(EngineError::BadObject);
}

inline std::string_view PartOf(std::string_view bytes, size_t at, size_t size) {
  Require(at <= bytes.size() && size <= bytes.size() - at);
  return bytes.substr(at, size);
}

// Reads a number with the highest byte first.
inline uint32_t NumberAt(std::string_view bytes, size_t at, int size) {
  uint32_t number = 0;
  for (char const byte : PartOf(bytes, at, static_cast<size_t>(size))) {
    number = number << 8 | static_cast<uint8_t>(byte);
  }
  return number;
}
