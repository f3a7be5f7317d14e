#include "engine/redaction/redacted_structure.h"

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "engine/redaction/tag_descriptions.h"
#include "engine/redaction/unseen_values.h"

namespace {

std::optional<Box> FindBox(QorObj element) {
  QorObj const attributes = GetEntry(element, Names::A);
  std::optional<Box> box = ReadBox(GetEntry(attributes, Names::BBox));
  for (int32_t i = 0; i < CountItems(attributes) && !box; i++) {
    box = ReadBox(GetEntry(GetItem(attributes, i), Names::BBox));
  }
  return box;
}

}  // namespace

StructureTexts::StructureTexts(Document& document) : document_(document), tags_(document.Part<PageTags>()) {
  known_.insert(TagRoot(document).value);  // which is no element
}

StructureTexts::ElementsByMark const& StructureTexts::ElementsOf(QorObj owner) {
  auto const [found, isNew] = elementsOf_.try_emplace(owner.value);
  if (isNew) {
    for (PageTags::Tag const& tag : tags_.Of(owner)) found->second[tag.mark].push_back(tag.element);
  }
  return found->second;
}

void StructureTexts::Add(QorObj element) {
  while (IsDictionary(element) && known_.insert(element.value).second) {
    elements_.push_back(element);
    element = tags_.ParentOf(element);
  }
}

std::u16string StructureTexts::DescriptionsOfContent(QorObj owner, int32_t mark) {
  std::u16string texts;
  ElementsByMark const& elements = ElementsOf(owner);
  if (auto const found = elements.find(mark); found != elements.end()) {
    for (QorObj const element : found->second) texts += DescriptionsOf(element);
  }
  return texts;
}

void StructureTexts::AddContent(QorObj owner, int32_t mark) {
  ElementsByMark const& elements = ElementsOf(owner);
  if (auto const found = elements.find(mark); found != elements.end()) {
    for (QorObj const element : found->second) Add(element);
  }
  // The way back may lead to elements that have lost their place in the tree, but not their texts.
  Add(GetItem(FindOnWayBack(document_, owner, Names::StructParents), mark));
}

void StructureTexts::AddObject(QorObj object) {
  for (PageTags::Tag const& tag : tags_.Of(object)) {
    if (tag.mark == PageTags::kWhole) Add(tag.element);
  }
  Add(FindOnWayBack(document_, object, Names::StructParent));
}

void StructureTexts::AddUnmarked(QorObj page, RedactedArea const& area, RedactedWords const& words) {
  for (PageTags::Tag const& tag : tags_.Of(page)) {
    if (tag.mark != PageTags::kEmpty) continue;
    std::optional<Box> const box = FindBox(tag.element);
    if (box ? area.Touches(PolygonAround(*box)) : words.AreIn(DescriptionsOf(tag.element))) Add(tag.element);
  }
}

void StructureTexts::Apply() {
  for (QorObj const element : elements_) RemoveDescriptions(element);
}
