// Scripts in their pieces, for those who look for names or texts in them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/objects/object.h"

std::u16string ScriptOf(QorObj value);  // a text or a stream

struct ScriptPiece {
  enum class Kind : uint8_t { Code, Text, Remark, Expression };  // a regular one

  Kind kind;
  std::u16string_view text;  // as it is spelled; of a text without its quotes
};
std::vector<ScriptPiece> PiecesOf(std::u16string_view script);

inline bool IsOfWord(char16_t unit) {
  return (unit >= 'a' && unit <= 'z') || (unit >= 'A' && unit <= 'Z') || (unit >= '0' && unit <= '9') || unit == '_' ||
         unit == '$' || unit > 127;
}
inline bool IsBlank(char16_t unit) { return unit == ' ' || (unit >= '\t' && unit <= '\r'); }
