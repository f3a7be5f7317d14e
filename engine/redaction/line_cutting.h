// Straight lines without what they draw in an area.
#pragma once

#include <optional>

#include "engine/content/state.h"
#include "engine/redaction/redacted_area.h"

struct ShortenedLines {
  Path lines;
  Path cutAlong;  // where the area takes a part of their width
  bool isCut = false;
};

// A path of one piece. Thin lines, and others that the area crosses squarely, such as those of tables, only get
// shorter: viewers draw thin lines darker than shapes of the same size. Nothing where that would not do.
std::optional<ShortenedLines> ShortenLines(Path const& piece, Matrix const& matrix, LineStyle const& style,
                                           RedactedArea const& area);
