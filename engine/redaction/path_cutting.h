// Paths without what they draw in an area. The corners that they had there are gone, not hidden.
//
//   if (std::optional<Path> const rest = CutFill(path, state.matrix, false, area)) …  // it reaches into the area
#pragma once

#include <optional>
#include <vector>

#include "engine/content/state.h"
#include "engine/redaction/redacted_area.h"

// All of these take and give paths in a space that the matrix leads to the page. Curves stay curves where the area does
// not touch their part of the path. Nothing when the path draws nothing in the area.

std::optional<Path> CutFill(Path const& path, Matrix const& matrix, bool isEvenOdd, RedactedArea const& area);

// Readers put the edges of a rectangle on whole pixels, but not those of its rest. One with a single corner in the
// area, or none, says nothing there that the rest does not, and can stay behind these clips, by the even-odd rule. So
// can any path whose outline lies elsewhere. None for others. `painted` is what it paints, on the page.
std::vector<Path> ClipsAround(Path const& path, Matrix const& matrix, bool isEvenOdd, Box const& painted,
                              RedactedArea const& area);

// Lines that the area touches get shorter, each dash by itself, or become their outlines, which are to be filled, not
// by the even-odd rule.
struct CutLines {
  Path lines, dashes, outlines;  // the second ones are to be drawn as solid lines
};
std::optional<CutLines> CutStroke(Path const& path, Matrix const& matrix, LineStyle const& line,
                                  RedactedArea const& area);

// Without the outlines of letters that go, if there are some: the light rim around a name on a map, which is wider than
// the name, would show its shape beside the area. All that is drawn of the words goes.
std::optional<Path> WithoutLetters(Path const& path, Matrix const& matrix, RedactedArea const& area,
                                   RedactedArea const& letters, RedactedArea const& words);

// Cuts what clips: nothing, too, when no part of its outline lies in the area, or its corners elsewhere tell all of it.
std::optional<Path> CutClip(Path const& path, Matrix const& matrix, bool isEvenOdd, RedactedArea const& area);
