// What the structure tree says about content: texts in its place, descriptions, titles and files.
//
//   StructureTexts texts(document);
//   texts.AddContent(page, 7);  // what is marked with 7 there has lost something
//   texts.AddObject(annotation);
//   texts.Apply();  // until then nothing changes
#pragma once

#include <map>
#include <unordered_set>
#include <utility>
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

  // References from the tree to what has got another in its place lead there. Those to what goes (null) go, too.
  void Move(QorObj from, QorObj to);

  void Apply();  // to all elements that have these, and to those above them

 private:
  // Null: none. Content has a number, objects have kWhole.
  static constexpr int32_t kWhole = -1;
  QorObj ElementOf(QorObj object, int32_t mark);
  void ReadTree();
  void Add(QorObj element);

  QorObj root_, parents_;                                  // null: the document has no such tree
  std::map<std::pair<uint64_t, int32_t>, QorObj> inTree_;  // once the tree was read
  bool isTreeRead_ = false;
  std::vector<QorObj> elements_;
  struct Moved {
    QorObj element, child;
    Atom key;
    QorObj to;
  };
  std::vector<Moved> moves_;
  std::unordered_set<uint64_t> known_;
};
