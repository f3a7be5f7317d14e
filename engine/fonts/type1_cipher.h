// The encryption of fonts of Type 1, byte by byte. Both the program and each glyph within it begin with some bytes that
// do not matter.
//
//   Type1Cipher cipher(Type1Cipher::kProgram);
//   for (char& byte : text) byte = cipher.Encrypt(byte);
#pragma once

#include <cstdint>

class Type1Cipher {
 public:
  enum Key : uint16_t { kProgram = 55665, kGlyph = 4330 };
  explicit Type1Cipher(Key key) : key_(key) {}

  char Encrypt(char plain) {
    char const cipher = Mix(plain);
    Follow(cipher);
    return cipher;
  }
  char Decrypt(char cipher) {
    char const plain = Mix(cipher);
    Follow(cipher);
    return plain;
  }

 private:
  char Mix(char byte) const { return static_cast<char>(byte ^ key_ >> 8); }
  void Follow(char cipher) { key_ = static_cast<uint16_t>((static_cast<uint8_t>(cipher) + key_) * 52845u + 22719u); }

  uint16_t key_;
};
