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
  // The limits keep the cast to an integer defined for huge coordinates. The offset keeps whole
  // numbers off the edge of a step: 72 gives 1152.3183 and 71.999 gives 1152.3023, both 1152,
  // while without it the second would be 1151.
  return static_cast<int64_t>(std::floor(std::clamp(coordinate * 16 + 0.3183, -1e15, 1e15)));
}

using Look = std::array<int64_t, 5>;  // kind and place

// The kind comes first, so an image and a path with the same box still have different looks.
Look LookOf(Element const& element) {
  Box const box = element.Bounds();
  return {static_cast<int64_t>(element.Type()), Rounded(box.left), Rounded(box.bottom), Rounded(box.right),
          Rounded(box.top)};
}

// What a container says of its content.
std::tuple<Atom, std::string, uint64_t> MarkOf(Element const& element) {
  // The cast is unchecked: only containers may come here. Properties of the resources count by the
  // object's value, so two dictionaries that merely say the same are different marks.
  auto const& container = static_cast<ContainerElement const&>(element);
  return {container.tag, container.inlineEntries, QorObj(container.properties).value};
}

using Place = std::pair<int64_t, int64_t>;
// In the order of the run's characters and in the content's space, so that letters can be compared
// between runs that begin at different points. The element must be a run.
std::vector<Place> PlacesOfLetters(Element const& run) {
  std::vector<Place> places;
  for (auto const& [code, glyph, advance] : static_cast<TextRun const&>(run).Characters()) {
    places.emplace_back(Rounded(glyph.e), Rounded(glyph.f));
  }
  return places;
}

// Operators have to be equal, numbers only nearly so. Paths with different counts of numbers are
// not alike.
bool AreAlike(Path const& a, Path const& b) {
  auto const isNear = [](double x, double y) { return std::abs(x - y) < 0.01; };
  return a.operators == b.operators &&
         std::equal(a.numbers.begin(), a.numbers.end(), b.numbers.begin(), b.numbers.end(), isNear);
}

// ---- Parts of content -----------------------------------------------------------------------------------------------

// With the runs of texts, which may have been written one by one, and what is in groups, which files do not have.
void AddParts(Ref<Element> const& element, std::vector<Element*>& parts) {
  // A group leaves no part of its own, only what is in it, at any depth. Other containers stay
  // closed here, until Open takes them apart.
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
    // Runs are in the list already, beside their text. A part that is no container therefore goes
    // over as it is, without AddParts, which would add the runs again.
    std::vector<Element*> const inner = container ? PartsOf(container->content->elements) : std::vector{part};
    opened.insert(opened.end(), inner.begin(), inner.end());
    hadAny = hadAny || container;
  }
  parts = std::move(opened);
  return hadAny;
}

// What is inside a group or text gets the index of the outermost element, the one that can be
// replaced in this list. What is inside other containers is not found here.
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
  void KeepTogether(Elements const& old, Elements& now);
  Ref<TextElement> Join(Elements const& now, size_t first, size_t last, std::vector<Element*> const& oldRuns) const;

  // Plain pointers that own nothing. What they lead to has to live until the search is over, which
  // is why joined_ keeps the texts that leave the new list.
  std::unordered_map<Element const*, Element*> heirs_;  // by the old ones
  std::unordered_set<Element const*> taken_;            // the heirs
  std::vector<Ref<Element>> joined_;                    // heirs that others have replaced: old elements may come twice
};

// Each round compares what is left at one depth, then opens the containers that found no heir. The
// order within a round matters: cut runs are sought among those that no box has matched, and texts
// are found through the heirs of their runs. Take calls this again for the contents of containers
// that have been matched, with the same maps.
void Heirs::Find(Elements const& old, Elements& now) {
  if (!IsAnyInUse(old)) return;
  Parts parts{PartsOf(old), PartsOf(now)};
  while (IsAnyInUse(parts.old)) {
    FindAlike(parts, LookOf);
    FindCutTexts(Left<TextRun>(parts));
    FindTextsOfRuns(Left<TextElement>(parts));
    FindAlike(Left<ContainerElement>(parts), MarkOf);  // they take up less room without something that was in them
    parts = Left<Element>(parts);
    for (Element* const element : parts.old) {
      // One that has another owner besides is not marked, since it still stands somewhere. The
      // same goes for a container's list on its own.
      element->isGone.value = element->HasOneOwner();
      auto* const container = dynamic_cast<ContainerElement*>(element);
      if (container) container->content->isGone = element->isGone.value && container->content->HasOneOwner();
    }
    // What was in a container may have come out of it, or into one.
    bool const isOpened = Open(parts.old) | Open(parts.now);
    // With nothing opened on either side, the next round would compare the same parts again,
    // without end. Both sides are opened in any case, hence the single bar above.
    if (!isOpened) break;
  }
  // Only now are all heirs at this level known, from which the extent of a text or group is
  // measured.
  KeepTogether(old, now);
}

void Heirs::Take(Element& old, Element& now) {
  if (auto* const container = dynamic_cast<ContainerElement*>(&old)) {
    ElementList &inner = *container->content, &newInner = *static_cast<ContainerElement&>(now).content;
    // The contents are paired while both containers are at hand; as they are matched, Open will
    // not take them apart later.
    Find(inner.elements, newInner.elements);
    inner.PassCallersTo(newInner);
  } else if (auto* const path = dynamic_cast<PathElement*>(&old)) {
    auto& heir = static_cast<PathElement&>(now);
    // A match by box says little about the outline: a filled rectangle and a filled triangle can
    // have the same one.
    if (!AreAlike(path->path, heir.path)) heir.madeAnew = NewEdit();
  } else if (old.Type() == ElementType::Form) {
    // The type is asked, not the class, because PostScript objects are FormElements too.
    forms.emplace_back(&static_cast<FormElement&>(old), &static_cast<FormElement&>(now));
  }
  // GetClip makes the clip when first asked, so it has to come before now.clip is read. Lists of
  // different lengths are not taken for the same clip.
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
  // The expression in decltype is not evaluated, so an empty list of old parts does no harm.
  std::map<decltype(lookOf(*parts.old[0])), Parts> looks;
  for (Element* const element : parts.old) looks[lookOf(*element)].old.push_back(element);
  for (Element* const element : parts.now) looks[lookOf(*element)].now.push_back(element);
  for (auto const& [look, same] : looks) {
    // Two old elements with one look and a single new one: neither gets an heir here. With equal
    // counts, the first goes to the first, the second to the second.
    if (same.old.size() != same.now.size()) continue;
    for (size_t i = 0; i < same.old.size(); i++) Take(*same.old[i], *same.now[i]);
  }
}

// Text that has lost letters has the others where they were.
void Heirs::FindCutTexts(Parts const& runs) {
  std::map<Place, std::vector<Element*>> there;  // the last one first
  for (size_t i = runs.old.size(); i-- > 0;) {
    // Every letter is entered, so a run cut at the front is still found: with letters at 10, 20
    // and 30 and the first one gone, the new run begins at 20 and meets the old one there.
    for (Place const& place : PlacesOfLetters(*runs.old[i])) there[place].push_back(runs.old[i]);
  }
  for (Element* const now : runs.now) {
    std::vector<Place> const places = PlacesOfLetters(*now);
    if (places.empty()) continue;
    // Filled from the last run to the first, so the back is the earliest. Those that have an heir
    // are dropped: when a run was cut in two, only the first piece inherits it.
    std::vector<Element*>& old = there[places[0]];
    while (!old.empty() && heirs_.count(old.back())) old.pop_back();
    if (!old.empty()) Take(*old.back(), *now);
  }
}

void Heirs::FindTextsOfRuns(Parts const& texts) {
  for (Element* const old : texts.old) {
    // The first run whose heir stands in a text that is still free decides. Where the runs have
    // become several texts, callers get one of them for now, and KeepTogether joins the rest to
    // it.
    for (Ref<TextRun> const& run : static_cast<TextElement&>(*old).runs) {
      auto const heir = heirs_.find(run.Get());
      TextElement* const now = heir == heirs_.end() ? nullptr : static_cast<TextRun&>(*heir->second).holder.text;
      if (!now || taken_.count(now)) continue;
      Take(*old, *now);
      break;
    }
  }
}

// Writing makes a text of each run. Those that have come from one are one again; null when there are others among them.
Ref<TextElement> Heirs::Join(Elements const& now, size_t first, size_t last,
                             std::vector<Element*> const& oldRuns) const {
  std::unordered_set<Element const*> own;
  for (Element const* const run : oldRuns) {
    if (auto const heir = heirs_.find(run); heir != heirs_.end()) own.insert(heir->second);
  }
  // Runs that nobody has inherited may be among them and are taken in; only the heir of a run from
  // elsewhere prevents the joining.
  auto const isOther = [&](Ref<TextRun> const& run) { return taken_.count(run.Get()) && !own.count(run.Get()); };
  for (size_t i = first; i <= last; i++) {
    auto const* const text = dynamic_cast<TextElement const*>(now[i].Get());
    if (!text || std::any_of(text->runs.begin(), text->runs.end(), isOther)) return {};
  }
  auto joined = MakeRef<TextElement>();
  joined->origin = now[first]->origin;
  joined->origin.range.end = now[last]->origin.range.end;
  joined->origin.NeverCopy();
  for (size_t i = first; i <= last; i++) {
    for (Ref<TextRun> const& run : static_cast<TextElement const&>(*now[i]).runs) joined->Append(run);
  }
  return joined;
}

// Puts what has come from a group or text that callers hold into one again.
void Heirs::KeepTogether(Elements const& old, Elements& now) {
  struct Whole {
    size_t first, last;  // of what it takes the place of
    Ref<Element> element;
  };
  std::vector<Whole> wholes;  // the last one first
  std::unordered_map<Element const*, size_t> places;
  // The start of the whole found last. As the search goes backward, each further one has to end
  // before it, so that no two overlap.
  size_t end = now.size();
  for (size_t i = old.size(); i-- > 0;) {
    bool const isGroup = old[i]->Type() == ElementType::Group, isText = old[i]->Type() == ElementType::Text;
    auto const textHeir = isText ? heirs_.find(old[i].Get()) : heirs_.end();
    // Take has already handed the callers on, so it is the heir that is asked. A group is in no
    // list of parts and has no heir, so there the old one is asked.
    bool const isHeldText = textHeir != heirs_.end() && textHeir->second->IsHeldByCallers();
    if (!isHeldText && !(isGroup && old[i]->IsInUse())) continue;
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
    // Nothing found leaves first at end. With end at 9 and heirs at 4 and 6, the whole takes 4 to
    // 6 and end becomes 4; an earlier one that reaches 4 is left apart. A text in one place is
    // whole already.
    if (first == end || last >= end || (isText && first == last)) continue;
    Ref<Element> whole;
    if (isText) {
      whole = Join(now, first, last, parts);
      if (!whole) continue;
      textHeir->second->PassCallersTo(*whole);
      joined_.insert(joined_.end(), now.begin() + first, now.begin() + last + 1);
    } else {
      auto const group = MakeRef<ContainerElement>(ElementType::Group);
      // Whatever stands between the first and last heir comes along, new elements too, so that the
      // order of drawing stays.
      for (size_t j = first; j <= last; j++) group->content->elements.push_back(now[j]);
      auto& before = static_cast<ContainerElement&>(*old[i]);
      // Groups and texts inside the group are put together in turn, within the new group's list.
      KeepTogether(before.content->elements, group->content->elements);
      before.content->PassCallersTo(*group->content);
      before.PassCallersTo(*group);
      whole = group;
    }
    wholes.push_back({first, last, whole});
    end = first;
  }
  if (wholes.empty()) return;
  Elements all;
  for (size_t i = 0; i < now.size(); i++) {
    // The back is the whole with the lowest index. For one from 4 to 6, it is added at 4 and i is
    // set to 6, so that the loop goes on with 7.
    if (!wholes.empty() && wholes.back().first == i) {
      all.push_back(wholes.back().element);
      i = wholes.back().last;
      wholes.pop_back();
    } else {
      all.push_back(now[i]);
    }
  }
  now = std::move(all);
}

}  // namespace

// The new list is changed in place. The pairs hold plain pointers, which are good for as long as
// the elements of both lists live.
FormPairs PassOnCallers(ElementList& old, ElementList& now) {
  Heirs heirs;
  heirs.Find(old.elements, now.elements);
  return std::move(heirs.forms);
}
