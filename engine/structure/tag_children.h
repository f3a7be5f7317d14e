// What an element of the structure tree has, in the order of reading: other elements, marked content and whole objects.
#pragma once

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/objects/object.h"

class TagChildren {
 public:
  explicit TagChildren(QorObj element) : element_(element), all_(GetEntry(element, Names::K)), isList_(IsArray(all_)) {}

  int32_t Count() const { return isList_ ? CountItems(all_) : !IsNull(all_); }
  QorObj At(int32_t place) const { return isList_ ? GetItem(all_, place) : place == 0 ? all_ : QorObj(); }

  // -1: none. Found soonest near that place: long documents may have one for each of their lines.
  int32_t Find(QorObj child, int32_t place = 0) const {
    constexpr int32_t kNear = 50;
    for (int32_t i = 0; i < kNear && child; i++) {
      if (At(place + i) == child) return place + i;
      if (At(place - i) == child) return place - i;
    }
    return isList_ ? FindItem(all_, child) : -1;
  }

  void Insert(int32_t place, QorObj child) {
    if (!isList_) {  // which one child alone does without
      QorObj const list = NewArray(GetStore(element_), Indirect::Yes);
      if (!IsNull(all_)) Append(list, all_);
      PutEntry(element_, Names::K, list);
      all_ = list;
      isList_ = true;
    }
    InsertItem(all_, place, child);
  }

  void Remove(int32_t place) {
    if (isList_) return RemoveItem(all_, place);
    if (place != 0) return;
    RemoveEntry(element_, Names::K);
    all_ = {};
  }

 private:
  QorObj element_, all_;
  bool isList_;
};

template <class Procedure>
void ForEachInTag(QorObj element, Procedure procedure) {
  TagChildren const children(element);
  for (int32_t i = 0, count = children.Count(); i < count; i++) procedure(children.At(i));
}
