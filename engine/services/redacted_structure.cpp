/*
 * Finds the structure elements that describe lost content and removes their descriptions. The Add
 * methods lead from a page, form or object through the parent tree to its element, and gather that
 * with its ancestors, because their texts may repeat the lost words; Remove then clears them.
 * Without a parent tree, calls do nothing.
 */
#include "engine/services/redacted_structure.h"

#include "engine/document/tree.h"
#include "engine/objects/object.h"

namespace {

QorObj ParentsOf(Document& document) {
  return GetEntry(GetEntry(document.Store().Catalog(), Names::StructTreeRoot), Names::ParentTree);
}

}  // namespace

StructureTexts::StructureTexts(Document& document) : parents_(ParentsOf(document)) {}

void StructureTexts::Add(QorObj element) {
  // An element that is known has had its ancestors added, so the climb can stop there. This also
  // ends a circle of parents.
  while (IsDictionary(element) && known_.insert(element.value).second) {
    elements_.push_back(element);
    element = GetEntry(element, Names::P);
  }
}

void StructureTexts::AddContent(QorObj owner, int32_t mark) {
  QorObj const number = GetEntry(owner, Names::StructParents);
  if (IsNull(number) || IsNull(parents_)) return;
  // For content the tree holds an array with the mark as index; for a whole object, below, it
  // holds the element itself.
  Add(GetItem(NumberTree(parents_).Find(GetInteger(number)), mark));
}

void StructureTexts::AddObject(QorObj object) {
  QorObj const number = GetEntry(object, Names::StructParent);
  if (!IsNull(number) && !IsNull(parents_)) Add(NumberTree(parents_).Find(GetInteger(number)));
}

void StructureTexts::Move(QorObj oldForm, QorObj newForm) {
  if (IsNull(parents_)) return;
  auto const moveIn = [&](QorObj element) {
    QorObj const children = GetEntry(element, Names::K);
    int32_t const count = IsArray(children) ? CountItems(children) : 1;
    for (int32_t i = 0; i < count; i++) {
      QorObj const child = IsArray(children) ? GetItem(children, i) : children;
      // References to marked content name their form under Stm, those to whole objects under Obj.
      for (Atom const key : {Names::Stm, Names::Obj}) {
        if (IsDictionary(child) && GetEntry(child, key) == oldForm) PutEntry(child, key, newForm);
      }
    }
  };
  QorObj const contents = GetEntry(oldForm, Names::StructParents), whole = GetEntry(oldForm, Names::StructParent);
  if (!IsNull(contents)) {
    QorObj const elements = NumberTree(parents_).Find(GetInteger(contents));
    for (int32_t i = 0; i < CountItems(elements); i++) moveIn(GetItem(elements, i));
  }
  if (!IsNull(whole)) moveIn(NumberTree(parents_).Find(GetInteger(whole)));
}

void StructureTexts::Remove() {
  for (QorObj const element : elements_) {
    for (Atom const key : kDescriptions) RemoveEntry(element, key);
  }
}
