// The annotations that go with what is redacted.
#pragma once

#include <vector>

#include "engine/redaction/redacted_area.h"

// Those of a page that reach into the area, but no marks for redaction; with replies to them.
std::vector<QorObj> AnnotationsIn(QorObj page, RedactedArea const& area);

// Reads what removing one will read, which may fail.
void ReadSurroundings(QorObj annotation);

// With their pop-ups and form fields.
void RemoveAnnotations(QorObj page, std::vector<QorObj> const& annotations);
