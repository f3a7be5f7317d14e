// Where scans show the words that were recognised in them. Recognised text lies a little beside the printed one, or up
// to half a line above or below it, and reads on from one picture to the next where a scan is cut into strips.
#pragma once

#include <vector>

#include "engine/document/document.h"
#include "engine/redaction/marked_letters.h"
#include "engine/redaction/redacted_area.h"

// For each part of the area, in its order: the part with all of the printed words that it has, as the pictures of the
// page show them together. An empty one where it has no recognised text, or no picture shows any letters there.
std::vector<Polygon> PrintedWords(Document& document, QorObj page, PageWords const& words, RedactedArea const& area,
                                  std::vector<TextInPart> const& texts);
