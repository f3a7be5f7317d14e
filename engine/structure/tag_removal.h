// Tags of what leaves a document. Their texts would stay in the file, or describe what takes its place.
#pragma once

#include <utility>
#include <vector>

#include "engine/document/document.h"

// Removes the tags of pages with those of their annotations, unless these stay.
enum class AnnotationTags : bool { Stay, Go };
void RemoveTags(Document& document, std::vector<QorObj> const& pages, AnnotationTags annotations);

// What pages have lost: marked content by its numbers in a page or form, and forms and pictures as wholes. Elements
// that have nothing else go with their descriptions.
struct LostContent {
  std::vector<std::pair<QorObj, int32_t>> marks;
  std::vector<QorObj> objects;
};
void RemoveTags(Document& document, std::vector<QorObj> const& pages, LostContent const& lost);

// Removes the tags of annotations that are about to be destroyed.
void RemoveAnnotationTags(Document& document, std::vector<QorObj> const& annotations);
