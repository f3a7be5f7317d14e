// What the structure tree says about content: texts in its place, descriptions, titles and files.
//
//   StructureTexts texts(document);
//   texts.AddContent(page, 7);  // what is marked with 7 there has lost something
//   texts.AddObject(annotation);
//   texts.Remove();
#pragma once

#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/document.h"

// The entries of an element, or of marked content, that tell what it shows.
inline constexpr Atom kDescriptions[] = {Names::ActualText, Names::Alt, Names::E, Names::T, Names::AF};

class StructureTexts {
 public:
  explicit StructureTexts(Document& document);

  void AddContent(QorObj owner, int32_t mark);  // in a page or form
  void AddObject(QorObj object);                // an annotation, form or picture

  // References from the tree to content that has got a new form lead there.
  void Move(QorObj oldForm, QorObj newForm);

  void Remove();  // of all elements that have these, and of those above them

 private:
  void Add(QorObj element);

  QorObj parents_;  // null: the document has no such tree
  std::vector<QorObj> elements_;
  std::unordered_set<uint64_t> known_;
};
