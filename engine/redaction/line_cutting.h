// Lines without what they draw in an area.
#pragma once

#include <optional>
#include <vector>

#include "engine/content/state.h"
#include "engine/redaction/redacted_area.h"

struct ShortenedLines {
  Path lines;
  Path cutAlong;  // where the area takes a part of their width
  bool isCut = false;
};

// The dashes of a path of one piece, each a line of its own. None for curves and dots, or when there are too many.
std::vector<Path> DashesOf(Path const& piece, LineStyle const& style);

// A path of one piece. Thin lines, and others that the area crosses squarely, such as those of tables, only get
// shorter: viewers draw thin lines darker than shapes of the same size. Nothing where that would not do, such as where
// the area reaches a curve.
std::optional<ShortenedLines> ShortenLines(Path const& piece, Matrix const& matrix, LineStyle const& style,
                                           RedactedArea const& area);
