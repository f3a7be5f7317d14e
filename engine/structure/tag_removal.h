// Tags of what leaves a document. Their texts would stay in the file, or describe what takes its place.
#pragma once

#include <vector>

#include "engine/document/document.h"

// Removes the tags of pages with those of their annotations, unless these stay.
enum class AnnotationTags : bool { Stay, Go };
void RemoveTags(Document& document, std::vector<QorObj> const& pages, AnnotationTags annotations);

// Removes the tags of annotations that are about to be destroyed.
void RemoveAnnotationTags(Document& document, std::vector<QorObj> const& annotations);
