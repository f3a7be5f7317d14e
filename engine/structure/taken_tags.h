// Tags of content that callers have taken out of pages, once a save has left them out. The content may come back, and
// they with it.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/document/document.h"
#include "engine/objects/held_object.h"

class TakenTags {
 public:
  // Of an element, right before it goes.
  void NoteText(QorObj element, Atom key);
  void NoteChild(QorObj element, int32_t place);

  void PutBack(Document& document) const;

 private:
  struct Step {
    QorObj element;
    Atom key;                         // of a text; "K" for a child
    HeldObject value;                 // a copy of an element
    QorObj was = {};                  // that element, which is gone by now
    QorObj before = {}, behind = {};  // its siblings
    int32_t place = 0;
  };
  std::vector<Step> steps_;
};
