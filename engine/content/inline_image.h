// An inline image as it stands in the content: where its data end is all but clear.
#pragma once

#include <string>
#include <string_view>

#include "engine/syntax/lexer.h"

struct InlineImageText {
  std::string entries;  // from "<<" to ">>"
  std::string_view data;
};

// The lexer is behind "BI", and then behind "EI".
InlineImageText ReadInlineImage(std::string_view text, syntax::Lexer& lexer);
