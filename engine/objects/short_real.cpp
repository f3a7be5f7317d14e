/*
 * Takes a code apart: the lowest bit is the minus sign, the next the leading zero, then come
 * places modulo 10 and the digits.
 */
#include "engine/objects/short_real.h"

namespace objects {

double ShortReal::Number() const {
  syntax::Token token;
  token.kind = syntax::TokenKind::Number;
  token.digits = code_ / 4 / kMostPlaces;
  token.places = code_ / 4 % kMostPlaces;
  token.isNegative = code_ % 2;
  return token.Number();
}

// Code 2011 has digits 50 and places 2: ".50", "0.50", "-0.50".
std::string ShortReal::Spelling() const {
  uint32_t const digits = code_ / 4 / kMostPlaces, places = code_ / 4 % kMostPlaces;
  std::string text = digits ? std::to_string(digits) : "";
  if (text.size() < places) text.insert(0, places - text.size(), '0');
  text.insert(text.size() - places, 1, '.');
  if (code_ / 2 % 2) text.insert(0, 1, '0');
  if (code_ % 2) text.insert(0, 1, '-');
  return text;
}

}  // namespace objects
