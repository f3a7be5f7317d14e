// A real in 32 bits, digit for digit as it is spelled: "0.50" is another one than ".5". Nearly all reals fit.
#pragma once

#include <cstdint>
#include <string>

#include "engine/syntax/lexer.h"

namespace objects {

class ShortReal {
 public:
  static constexpr uint32_t kCodes = 4'000'000'000;  // all codes are smaller

  // Fits numbers of up to 8 digits besides leading zeros, and 9 places.
  static bool Fits(syntax::Token const& real) {
    return real.isReal && real.isPlain && real.digits < kMostDigits && real.places < kMostPlaces;
  }
  explicit ShortReal(syntax::Token const& real) {
    bool const hasZero = real.text[real.isNegative] == '0';
    code_ = ((static_cast<uint32_t>(real.digits) * kMostPlaces + real.places) * 2 + hasZero) * 2 + real.isNegative;
  }

  explicit ShortReal(uint32_t code) : code_(code) {}
  uint32_t Code() const { return code_; }

  double Number() const;
  std::string Spelling() const;

 private:
  static constexpr uint32_t kMostDigits = 100'000'000, kMostPlaces = 10;

  uint32_t code_;
};

}  // namespace objects
