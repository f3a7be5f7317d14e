// Makes content final: what a context hides is deleted, and nothing is marked as optional any more.
#pragma once

#include <vector>

#include "engine/document/document.h"
#include "engine/editing/element.h"

// Flattens pages with their forms, patterns, annotations and whatever else they use: all, or none when it raises.
void FlattenLayers(Document& document, std::vector<QorObj> const& pages, CoreOCContext context);

// Elements that callers hold. Forms and images with layers in them become copies, since others may draw them, too.
void FlattenLayers(ElementList& content, CoreOCContext context);
