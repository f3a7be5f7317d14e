// Tags of what leaves a document. Their texts would stay in the file, or describe what takes its place.
#pragma once

#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/document/document.h"
#include "engine/structure/taken_tags.h"

// Removes the tags of pages with those of their annotations, unless these stay.
enum class AnnotationTags : bool { Stay, Go };
void RemoveTags(Document& document, std::vector<QorObj> const& pages, AnnotationTags annotations);

// What pages have lost: marked content by its numbers in a page or form, and forms and pictures as wholes. Elements
// that have nothing else go with their descriptions.
struct LostContent {
  std::vector<std::pair<QorObj, int32_t>> marks;
  std::vector<QorObj> objects;
};
void RemoveTags(Document& document, std::vector<QorObj> const& pages, LostContent const& lost,
                TakenTags* taken = nullptr);  // null: they never come back
// Only those of what callers have put elsewhere, which go there.
void MoveTags(Document& document, LostContent const& lost);

// Pages whose content callers have edited, and copies of these: they may have lost some.
struct PagesWithLosses : DocumentPart {
  explicit PagesWithLosses(Document&) {}
  void Add(QorObj page, std::set<int32_t> const& marks) {
    all.insert(page.value);
    fresh.insert(page.value);
    own[page.value].insert(marks.begin(), marks.end());
  }

  std::unordered_set<uint64_t> all, fresh;  // the latter since tags have moved last
  // Numbers that stood in the content of the pages themselves. In forms there, the same ones mean something else.
  std::unordered_map<uint64_t, std::set<int32_t>> own;
};

// Marked content that stays, but has another text now: what tags say in its place would still be the old one. By page
// or form.
using RetoldMarks = std::unordered_map<uint64_t, std::set<int32_t>>;
void RemoveOldTexts(Document& document, RetoldMarks const& marks);

// Removes the tags of annotations that are about to be destroyed.
void RemoveAnnotationTags(Document& document, std::vector<QorObj> const& annotations);
