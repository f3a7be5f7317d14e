// What documents say where no reader shows it: scripts, notes about layers, articles, measures and parts of a print
// job.
#pragma once

#include <vector>

#include "engine/redaction/document_parts.h"
#include "engine/redaction/redaction_filter.h"

// Words of the redacted text go from there, unless they are still seen somewhere. All else in these texts stays, so
// that forms go on calculating.
void RemoveUnseenWords(Document& document, DocumentParts const& parts,
                       std::vector<RedactionFilter::MarkedPage> const& pages, RedactedWords const& redacted);
