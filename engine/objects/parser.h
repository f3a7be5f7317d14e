// Builds values from PDF text, in one pass and without recursion. Only for this folder.
#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "engine/base/atom.h"
#include "engine/crypto/encryption.h"
#include "engine/objects/entries.h"
#include "engine/objects/nodes.h"

namespace objects {

inline constexpr uint16_t kMostLevels = 500;  // of containers within one object

class Parser {
 public:
  Parser(Nodes& nodes, EntryTable& entries, AtomHolder& names) : nodes_(nodes), entries_(entries), names_(names) {}

  // How to read a text.
  struct Rules {
    bool isWhole = true;           // nothing comes after the text
    bool takesOddNumbers = false;  // such as "0.000-248", which some programs write for what is nearly 0
    bool isRelaxed = false;        // all that is malformed is read with a best guess
    // Strings are encrypted with this object's number.
    Encryption const* encryption = nullptr;
    uint32_t number = 0;
    uint16_t generation = 0;
  };

  enum class Outcome : uint8_t { Good, TooShort, Malformed };

  // Reads the value at text[position] and moves the position behind it, or to where it gave up. References get entries.
  Outcome Parse(std::string_view text, size_t& position, Rules const& rules, Value& value);

  // Gives back a value that nobody has seen.
  void Discard(Value value);

 private:
  struct Level {
    size_t start;  // on the stack
    bool isDictionary;
  };
  struct Run;  // one call of Parse

  // The atoms of short names, which are most of them, without a look at larger tables.
  struct ShortName {
    uint64_t text;
    Atom atom;
  };
  Atom AtomOf(std::string_view name);

  Nodes& nodes_;
  EntryTable& entries_;
  AtomHolder& names_;
  std::array<ShortName, 256> shortNames_{};  // the empty name is Atom::Empty
  std::vector<Value> stack_;
  std::vector<Level> levels_;
};

}  // namespace objects
