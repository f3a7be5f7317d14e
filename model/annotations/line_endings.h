// What lines of annotations end in.
#pragma once

#include "annotations/appearance.h"

// Reads the ending of the first end (0) or the last (1), as "LE" of an annotation has it.
LineEndingStyle ReadLineEnding(QorObj annotation, int32_t end);
void WriteLineEnding(QorObj annotation, int32_t end, LineEndingStyle style);

// Draws one at a point, for a line that comes from another one.
void AddLineEnding(Appearance& appearance, LineEndingStyle style, CPoint const& from, CPoint const& at);
