// Pages that are about to leave their document, or to get other content.
#pragma once

#include <vector>

#include "engine/document/document.h"
#include "engine/structure/tag_removal.h"

// What tells of them goes, too: tags, fields, articles, resources that nobody else uses, and their annotations, unless
// these stay. Some of that waits for the next save.
void RemoveTracesOf(std::vector<QorObj> const& pages, Document& document, AnnotationTags annotations);
