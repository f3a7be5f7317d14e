// The annotations that go with what is redacted.
#pragma once

#include <vector>

#include "engine/document/document.h"
#include "engine/redaction/annotation_traces.h"
#include "engine/redaction/redacted_area.h"

// Those of a page that lie in the area, or show anything there, wherever they say that they lie; with replies to them
// and to these marks, but no marks for redaction.
std::vector<QorObj> AnnotationsIn(Document& document, QorObj page, RedactedArea const& area,
                                  std::vector<QorObj> const& marks);

// Reads what removing one will read, which may fail.
void ReadSurroundings(QorObj annotation);

// With their pop-ups and form fields.
void RemoveAnnotations(QorObj page, std::vector<QorObj> const& annotations, AnnotationTraces& traces);
