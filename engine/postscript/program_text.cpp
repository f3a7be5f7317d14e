/*
 * Spells bytes as PostScript strings, readable ones in parentheses and others in hexadecimal
 * digits.
 */
#include "engine/postscript/program_text.h"

ProgramText& ProgramText::String(std::string_view bytes, bool isInComment) {
  constexpr size_t kLong = 100;
  size_t line = text_.size();
  text_ += '(';
  for (char const byte : bytes) {
    // A backslash before a line break adds nothing to the string.
    if (text_.size() >= line + kLong && !isInComment) {
      text_ += "\\\n";
      line = text_.size();
    }
    auto const value = static_cast<uint8_t>(byte);
    if (byte == '(' || byte == ')' || byte == '\\') {
      text_ += '\\';
      text_ += byte;
    } else if (value >= 32 && value < 127) {
      text_ += byte;
    } else {
      text_ += '\\';
      // It takes three digits each time, so that a digit behind them stays apart: byte 10 and then
      // "1" give \0121.
      for (int const shift : {6, 3, 0}) text_ += static_cast<char>('0' + (value >> shift & 7));
    }
  }
  text_ += ')';
  return *this;
}

ProgramText& ProgramText::Hex(std::string_view bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  constexpr size_t kBytesInLine = 32;
  text_ += '<';
  for (size_t i = 0; i < bytes.size(); i++) {
    auto const byte = static_cast<uint8_t>(bytes[i]);
    text_ += kDigits[byte >> 4];
    text_ += kDigits[byte & 15];
    if (i % kBytesInLine == kBytesInLine - 1) text_ += '\n';
  }
  text_ += '>';
  return *this;
}
