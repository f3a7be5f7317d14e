// What the structure tree says about content: texts in its place, descriptions, titles and files.
//
//   StructureTexts texts(document);
//   texts.AddContent(page, 7);  // what is marked with 7 there has lost something
//   texts.AddObject(annotation);
//   texts.Apply();  // until then nothing changes
#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"
#include "engine/redaction/redacted_area.h"
#include "engine/redaction/redacted_words.h"
#include "engine/structure/page_tags.h"

class StructureTexts {
 public:
  explicit StructureTexts(Document& document);

  void AddContent(QorObj owner, int32_t mark);  // in a page or form
  std::u16string DescriptionsOfContent(QorObj owner, int32_t mark);
  void AddObject(QorObj object);  // an annotation, form or picture
  // What nothing is marked as: pictures that say where they lie, and others that say what was there.
  void AddUnmarked(QorObj page, RedactedArea const& area, RedactedWords const& words);

  void Apply();  // to all elements that have these, and to those above them

  std::vector<QorObj> const& Elements() const { return elements_; }

 private:
  using ElementsByMark = std::unordered_map<int32_t, std::vector<QorObj>>;
  ElementsByMark const& ElementsOf(QorObj owner);
  void Add(QorObj element);

  Document& document_;
  PageTags& tags_;
  std::unordered_map<uint64_t, ElementsByMark> elementsOf_;
  std::vector<QorObj> elements_;
  std::unordered_set<uint64_t> known_;
};
