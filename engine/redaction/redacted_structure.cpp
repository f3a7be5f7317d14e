#include "engine/redaction/redacted_structure.h"

#include "engine/document/tree.h"
#include "engine/objects/object.h"

namespace {

// The procedure takes each child of an element.
template <class Procedure>
void ForEachChild(QorObj element, Procedure procedure) {
  QorObj const children = GetEntry(element, Names::K);
  if (!IsArray(children)) return procedure(children);
  for (int32_t i = CountItems(children); i-- > 0;) procedure(GetItem(children, i));
}

}  // namespace

StructureTexts::StructureTexts(Document& document)
    : root_(GetEntry(document.Store().Catalog(), Names::StructTreeRoot)),
      parents_(GetEntry(root_, Names::ParentTree)) {}

QorObj StructureTexts::ElementOf(QorObj object, int32_t mark) {
  if (IsNull(root_)) return {};
  QorObj const number = GetEntry(object, mark == kWhole ? Names::StructParent : Names::StructParents);
  if (IsDictionary(parents_)) {
    if (IsNull(number) && mark == kWhole) return {};  // like most objects, it is not in the tree
    QorObj const found = IsNull(number) ? QorObj() : NumberTree(parents_).Find(GetInteger(number));
    if (!IsNull(found)) return mark == kWhole ? found : GetItem(found, mark);
  }
  // Not all programs keep this shortcut in order.
  if (!isTreeRead_) ReadTree();
  auto const found = inTree_.find({object.value, mark});
  return found == inTree_.end() ? QorObj() : found->second;
}

void StructureTexts::ReadTree() {
  isTreeRead_ = true;
  std::unordered_set<uint64_t> seen;
  for (std::vector<QorObj> open{root_}; !open.empty();) {
    QorObj const element = open.back();
    open.pop_back();
    if (!seen.insert(element.value).second) continue;
    ForEachChild(element, [&](QorObj child) {
      QorObj page = GetEntry(element, Names::Pg);
      if (TypeOf(child) == ObjectType::Integer) inTree_[{page.value, GetInteger(child)}] = element;
      if (!IsDictionary(child)) return;
      if (QorObj const object = GetEntry(child, Names::Obj); !IsNull(object)) {
        inTree_[{object.value, kWhole}] = element;
      } else if (QorObj const mark = GetEntry(child, Names::MCID); !IsNull(mark)) {
        for (Atom const key : {Names::Pg, Names::Stm}) {
          if (HasEntry(child, key)) page = GetEntry(child, key);
        }
        inTree_[{page.value, GetInteger(mark)}] = element;
      } else {
        open.push_back(child);
      }
    });
  }
}

void StructureTexts::Add(QorObj element) {
  while (IsDictionary(element) && known_.insert(element.value).second) {
    elements_.push_back(element);
    element = GetEntry(element, Names::P);
  }
}

void StructureTexts::AddContent(QorObj owner, int32_t mark) { Add(ElementOf(owner, mark)); }

void StructureTexts::AddObject(QorObj object) { Add(ElementOf(object, kWhole)); }

void StructureTexts::Move(QorObj from, QorObj to) {
  auto const moveIn = [&](QorObj element) {
    ForEachChild(element, [&](QorObj child) {
      for (Atom const key : {Names::Stm, Names::Obj}) {
        if (IsDictionary(child) && GetEntry(child, key) == from) moves_.push_back({element, child, key, to});
      }
    });
  };
  QorObj const contents = GetEntry(from, Names::StructParents);
  if (!IsNull(contents) && IsDictionary(parents_)) {
    QorObj const elements = NumberTree(parents_).Find(GetInteger(contents));
    for (int32_t i = 0; i < CountItems(elements); i++) moveIn(GetItem(elements, i));
  }
  moveIn(ElementOf(from, kWhole));
}

void StructureTexts::Apply() {
  for (Moved const& moved : moves_) {
    if (!IsNull(moved.to)) {
      PutEntry(moved.child, moved.key, moved.to);
    } else if (QorObj const children = GetEntry(moved.element, Names::K); IsArray(children)) {
      if (int32_t const index = FindItem(children, moved.child); index >= 0) RemoveItem(children, index);
    } else {
      RemoveEntry(moved.element, Names::K);
    }
  }
  for (QorObj const element : elements_) {
    for (Atom const key : kDescriptions) RemoveEntry(element, key);
  }
}
