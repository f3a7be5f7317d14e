// What documents say where no reader shows it: scripts, notes about layers, articles, measures and parts of a print
// job.
#pragma once

#include <string_view>
#include <vector>

#include "engine/redaction/redaction_filter.h"

// Words of the redacted text go from there, unless they are still seen somewhere. All else in these texts stays, so
// that forms go on calculating.
void RemoveUnseenWords(Document& document, std::vector<RedactionFilter::MarkedPage> const& pages,
                       std::u16string_view redacted);
