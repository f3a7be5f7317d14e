// Values as PDF text. What was read keeps the file's digits and spelling.
#pragma once

#include <string>

#include "engine/crypto/encryption.h"
#include "engine/objects/value.h"

// How a writer wants references and strings.
struct SpellingRules {
  // Appends a reference to the entry, such as "12 0 R", or "null" when it has gone.
  virtual void SpellReference(EntryId entry, std::string& text) const = 0;

  Encryption const* encryption = nullptr;  // strings are encrypted with this object's number
  uint32_t number = 0;
  uint16_t generation = 0;
  bool printsEncryptedAsHex = false;  // which gives texts of the same size each time

 protected:
  ~SpellingRules() = default;
};

// Appends the value; of a stream its dictionary, whose "Length" then stands as it is.
void Spell(objects::Value value, SpellingRules const& rules, std::string& text);

// Appends a name with its "/", and a string with its brackets.
void SpellName(std::string_view name, std::string& text);
void SpellName(Atom name, std::string& text);
void SpellString(std::string_view bytes, bool hex, std::string& text);
