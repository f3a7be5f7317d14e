#include "engine/editing/mark_numbers.h"

#include "engine/content/sink.h"

namespace {

int32_t NumberOf(ContainerElement const& container) {
  return MarkedContent{container.tag, container.properties, container.InlineEntries(), true, {}}.Number();
}

}  // namespace

void MarkNumbers::AddOriginals(ElementList const& list) const {
  for (Ref<Element> const& element : list.elements) {
    auto const* const container = dynamic_cast<ContainerElement const*>(element.Get());
    if (!container) continue;
    if (!container->isCopy && (!container->origin.content || container->origin.Owner() == owner_)) {
      originals_->insert(NumberOf(*container));
    }
    AddOriginals(*container->content);
  }
}

bool MarkNumbers::MayKeep(ContainerElement const& container) const {
  if (!container.origin.content || container.HasNewProperties()) return true;  // a caller has chosen it
  if (container.origin.Owner() != owner_ || written_.count(&container)) return false;
  if (!container.isCopy) return true;
  if (!originals_) AddOriginals((originals_.emplace(), content_));
  int32_t const number = NumberOf(container);
  return !originals_->count(number) && !copies_.count(number);
}

bool MarkNumbers::Keeps(ContainerElement const& container) {
  if (!MayKeep(container)) return false;
  written_.insert(&container);
  if (container.isCopy) copies_.insert(NumberOf(container));
  return true;
}

bool MarkNumbers::MayCopy(Element const& element) const {
  auto const* const container = dynamic_cast<ContainerElement const*>(&element);
  if (!container) return true;
  // What is in an original is original.
  return MayKeep(*container) && !container->isCopy;
}

void MarkNumbers::NoteCopied(Element const& element) {
  auto const* const container = dynamic_cast<ContainerElement const*>(&element);
  if (!container) return;
  written_.insert(container);
  for (Ref<Element> const& inner : container->content->elements) NoteCopied(*inner);
}
