// Who follows the elements that callers hold, once the content has been read again.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <string>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/editing/element.h"

namespace {

using Elements = TwoEndedVector<Ref<Element>>;

template <class Parts>
bool IsAnyInUse(Parts const& parts) {
  return std::any_of(parts.begin(), parts.end(), [](auto const& part) { return part->IsInUse(); });
}

// ---- What tells elements apart --------------------------------------------------------------------------------------

// Without the last digits, which writing may change. No program places things where the next number begins.
int64_t Rounded(double coordinate) {
  return static_cast<int64_t>(std::floor(std::clamp(coordinate * 16 + 0.3183, -1e15, 1e15)));
}

using Look = std::array<int64_t, 5>;  // kind and place

Look LookOf(Element const& element) {
  Box const box = element.Bounds();
  return {static_cast<int64_t>(element.Type()), Rounded(box.left), Rounded(box.bottom), Rounded(box.right),
          Rounded(box.top)};
}

// What a container says of its content.
std::tuple<Atom, std::string, uint64_t> MarkOf(Element const& element) {
  auto const& container = static_cast<ContainerElement const&>(element);
  return {container.tag, container.inlineEntries, QorObj(container.properties).value};
}

using Place = std::pair<int64_t, int64_t>;
std::vector<Place> PlacesOfLetters(Element const& run) {
  std::vector<Place> places;
  for (auto const& [code, glyph, advance] : static_cast<TextRun const&>(run).Characters()) {
    places.emplace_back(Rounded(glyph.e), Rounded(glyph.f));
  }
  return places;
}

bool AreAlike(Path const& a, Path const& b) {
  auto const isNear = [](double x, double y) { return std::abs(x - y) < 0.01; };
  return a.operators == b.operators &&
         std::equal(a.numbers.begin(), a.numbers.end(), b.numbers.begin(), b.numbers.end(), isNear);
}

// ---- Parts of content -----------------------------------------------------------------------------------------------

// With the runs of texts, which may have been written one by one, and what is in groups, which files do not have.
void AddParts(Ref<Element> const& element, std::vector<Element*>& parts) {
  if (element->Type() == ElementType::Group) {
    for (Ref<Element> const& inner : static_cast<ContainerElement const&>(*element).content->elements) {
      AddParts(inner, parts);
    }
    return;
  }
  parts.push_back(element.Get());
  if (element->Type() != ElementType::Text) return;
  for (Ref<TextRun> const& run : static_cast<TextElement const&>(*element).runs) parts.push_back(run.Get());
}

std::vector<Element*> PartsOf(Elements const& elements) {
  std::vector<Element*> parts;
  for (Ref<Element> const& element : elements) AddParts(element, parts);
  return parts;
}

// Puts what is in containers in place of these, and answers whether there were any.
bool Open(std::vector<Element*>& parts) {
  std::vector<Element*> opened;
  bool hadAny = false;
  for (Element* const part : parts) {
    auto* const container = dynamic_cast<ContainerElement*>(part);
    std::vector<Element*> const inner = container ? PartsOf(container->content->elements) : std::vector{part};
    opened.insert(opened.end(), inner.begin(), inner.end());
    hadAny = hadAny || container;
  }
  parts = std::move(opened);
  return hadAny;
}

std::unordered_map<Element const*, size_t> PlacesOf(Elements const& elements) {
  std::unordered_map<Element const*, size_t> places;
  for (size_t i = 0; i < elements.size(); i++) {
    std::vector<Element*> parts;
    AddParts(elements[i], parts);
    for (Element const* const part : parts) places[part] = i;
  }
  return places;
}

// ---- Heirs ----------------------------------------------------------------------------------------------------------

class Heirs {
 public:
  void Find(Elements const& old, Elements& now);

  FormPairs forms;

 private:
  struct Parts {
    std::vector<Element*> old, now;
  };

  template <class Kind>
  Parts Left(Parts const& parts) const;  // of that kind, without those that have been found
  template <class LookOf>
  void FindAlike(Parts const& parts, LookOf const& lookOf);
  void FindCutTexts(Parts const& runs);
  void FindTextsOfRuns(Parts const& texts);
  void Take(Element& old, Element& now);
  void KeepGroups(Elements const& old, Elements& now) const;

  std::unordered_map<Element const*, Element*> heirs_;  // by the old ones
  std::unordered_set<Element const*> taken_;            // the heirs
};

void Heirs::Find(Elements const& old, Elements& now) {
  if (!IsAnyInUse(old)) return;
  Parts parts{PartsOf(old), PartsOf(now)};
  while (IsAnyInUse(parts.old)) {
    FindAlike(parts, LookOf);
    FindCutTexts(Left<TextRun>(parts));
    FindTextsOfRuns(Left<TextElement>(parts));
    FindAlike(Left<ContainerElement>(parts), MarkOf);  // they take up less room without something that was in them
    parts = Left<Element>(parts);
    for (Element* const element : parts.old) element->isGone.value = element->HasOneOwner();
    // What was in a container may have come out of it, or into one.
    bool const isOpened = Open(parts.old) | Open(parts.now);
    if (!isOpened) break;
  }
  KeepGroups(old, now);
}

void Heirs::Take(Element& old, Element& now) {
  if (auto* const container = dynamic_cast<ContainerElement*>(&old)) {
    ElementList &inner = *container->content, &newInner = *static_cast<ContainerElement&>(now).content;
    Find(inner.elements, newInner.elements);
    inner.PassCallersTo(newInner);
  } else if (auto* const path = dynamic_cast<PathElement*>(&old)) {
    auto& heir = static_cast<PathElement&>(now);
    if (!AreAlike(path->path, heir.path)) heir.madeAnew = NewEdit();
  } else if (old.Type() == ElementType::Form) {
    forms.emplace_back(&static_cast<FormElement&>(old), &static_cast<FormElement&>(now));
  }
  if (old.clip && old.clip->IsInUse() && now.GetClip() && now.clip->elements.size() == old.clip->elements.size()) {
    old.clip->PassCallersTo(*now.clip);
  }
  old.PassCallersTo(now);
  heirs_[&old] = &now;
  taken_.insert(&now);
}

template <class Kind>
Heirs::Parts Heirs::Left(Parts const& parts) const {
  Parts left;
  for (Element* const element : parts.old) {
    if (dynamic_cast<Kind*>(element) && !heirs_.count(element)) left.old.push_back(element);
  }
  for (Element* const element : parts.now) {
    if (dynamic_cast<Kind*>(element) && !taken_.count(element)) left.now.push_back(element);
  }
  return left;
}

// Where some of several have gone, nobody knows which.
template <class LookOf>
void Heirs::FindAlike(Parts const& parts, LookOf const& lookOf) {
  std::map<decltype(lookOf(*parts.old[0])), Parts> looks;
  for (Element* const element : parts.old) looks[lookOf(*element)].old.push_back(element);
  for (Element* const element : parts.now) looks[lookOf(*element)].now.push_back(element);
  for (auto const& [look, same] : looks) {
    if (same.old.size() != same.now.size()) continue;
    for (size_t i = 0; i < same.old.size(); i++) Take(*same.old[i], *same.now[i]);
  }
}

// Text that has lost letters has the others where they were.
void Heirs::FindCutTexts(Parts const& runs) {
  std::map<Place, std::vector<Element*>> there;  // the last one first
  for (size_t i = runs.old.size(); i-- > 0;) {
    for (Place const& place : PlacesOfLetters(*runs.old[i])) there[place].push_back(runs.old[i]);
  }
  for (Element* const now : runs.now) {
    std::vector<Place> const places = PlacesOfLetters(*now);
    if (places.empty()) continue;
    std::vector<Element*>& old = there[places[0]];
    while (!old.empty() && heirs_.count(old.back())) old.pop_back();
    if (!old.empty()) Take(*old.back(), *now);
  }
}

void Heirs::FindTextsOfRuns(Parts const& texts) {
  for (Element* const old : texts.old) {
    for (Ref<TextRun> const& run : static_cast<TextElement&>(*old).runs) {
      auto const heir = heirs_.find(run.Get());
      TextElement* const now = heir == heirs_.end() ? nullptr : static_cast<TextRun&>(*heir->second).holder.text;
      if (!now || taken_.count(now)) continue;
      Take(*old, *now);
      break;
    }
  }
}

// Puts what has come from a group that callers hold into one again.
void Heirs::KeepGroups(Elements const& old, Elements& now) const {
  std::unordered_map<Element const*, size_t> places;  // as long as groups come only behind them
  size_t end = now.size();
  for (size_t i = old.size(); i-- > 0;) {
    if (old[i]->Type() != ElementType::Group || !old[i]->IsInUse()) continue;
    if (places.empty()) places = PlacesOf(now);
    std::vector<Element*> parts;
    AddParts(old[i], parts);
    size_t first = end, last = 0;
    for (Element const* const part : parts) {
      auto const heir = heirs_.find(part);
      auto const place = heir == heirs_.end() ? places.end() : places.find(heir->second);
      if (place == places.end()) continue;
      first = std::min(first, place->second);
      last = std::max(last, place->second);
    }
    if (first == end || last >= end) continue;
    auto const group = MakeRef<ContainerElement>(ElementType::Group);
    Elements& inner = group->content->elements;
    for (size_t j = first; j <= last; j++) inner.push_back(now[j]);
    now.erase(now.begin() + first, now.begin() + last + 1);
    now.insert(now.begin() + first, group);
    end = first;
    auto& before = static_cast<ContainerElement&>(*old[i]);
    KeepGroups(before.content->elements, inner);
    before.content->PassCallersTo(*group->content);
    before.PassCallersTo(*group);
  }
}

}  // namespace

FormPairs PassOnCallers(ElementList& old, ElementList& now) {
  Heirs heirs;
  heirs.Find(old.elements, now.elements);
  return std::move(heirs.forms);
}
