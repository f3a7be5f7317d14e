// References from the structure tree to forms and pictures. They follow when pages show others in their place, and go
// with what has gone. Else the old ones would stay in the file.
//
//   TagReferences references(document, pages);
//   references.Move(form, newForm);
//   references.Apply();  // until then nothing changes
#pragma once

#include <unordered_set>
#include <vector>

#include "engine/document/document.h"
#include "engine/structure/page_tags.h"

class TagReferences {
 public:
  TagReferences(Document& document, std::vector<QorObj> const& pages);

  void Move(QorObj from, QorObj to);  // null: nothing is in its place
  void Apply();

 private:
  struct Moved {
    QorObj element, child;
    Atom key;
    QorObj to;
  };
  PageTags& tags_;
  std::unordered_set<uint64_t> pages_;
  std::vector<Moved> moved_;
};
