// Scripts in their pieces, for those who look for names or texts in them.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

struct ScriptPiece {
  enum class Kind : uint8_t { Code, Text, Remark, Expression };  // a regular one

  Kind kind;
  std::u16string_view text;  // as it is spelled; of a text without its quotes
};
std::vector<ScriptPiece> PiecesOf(std::u16string_view script);
