/*
 * Remembers which pages are copies of one another, so that links to a deleted page can go to a
 * copy that is left. Add and AddCopy put pages into sets, each with a hash of its look at that
 * time. BeforeDeletion has to run while the pages still exist, since it compares their looks to
 * choose heirs. LeadToThem then rewrites destinations whose page has gone, following heirs_ from
 * one page to the next.
 */
#include "engine/structure/twin_pages.h"

#include <functional>
#include <string_view>
#include <utility>

#include "engine/base/names.h"
#include "engine/objects/damage.h"
#include "engine/structure/destinations.h"
#include "engine/structure/form_fields.h"

namespace {

// The same as long as nobody has changed the page's content, filled in its fields or written notes on it.
size_t LookOf(QorObj page) {
  // Content counts by the values of its objects and their order, without reading the streams.
  size_t look = 0;
  auto const add = [&look](size_t part) { look = look * 31 + part; };
  QorObj const contents = GetEntry(page, Names::Contents), annotations = GetEntry(page, Names::Annots);
  if (!IsArray(contents)) add(contents.value);
  for (int32_t i = 0; i < CountItems(contents); i++) add(GetItem(contents, i).value);
  add(CountItems(annotations));
  EnumerateItems(annotations, [&](QorObj annotation) {
    QorObj const value = IsDictionary(annotation) ? ValueOf(annotation) : QorObj();
    if (TypeOf(value) == ObjectType::String) add(std::hash<std::string_view>()(GetString(value)));
    if (TypeOf(value) == ObjectType::Name) add(static_cast<size_t>(GetName(value)));
    return true;
  });
  return look;
}

}  // namespace

size_t TwinPages::Begin(QorObj page) {
  sets_.emplace_back();
  if (IsDictionary(page)) Put(page, sets_.size() - 1);
  return sets_.size() - 1;
}

void TwinPages::Put(QorObj page, size_t set) {
  heirs_.erase(page.value);  // it was replaced, and is there
  // If memory ends later, a twin that no set names does no harm, while a number without its twin
  // would index past the end of twins_.
  size_t const number = twins_.size();
  twins_.push_back({page, LookOf(page), set});  // first, since memory may end at each of these
  sets_[set].asTheyCame.push_back(number);
  newest_[page.value] = number;
}

void TwinPages::AddCopy(QorObj page, QorObj original) {
  auto const known = newest_.find(original.value);
  // An original that has changed since its last entry starts a new set, so that its copy does not
  // join twins that show the old content.
  if (known != newest_.end() && LookOf(original) != twins_[known->second].look) Begin(original);
  Add(page, original);
}

void TwinPages::Add(QorObj page, QorObj twin) {
  haveChanged_ = true;
  if (!twin) {
    Begin(page);
    return;
  }
  auto const known = newest_.find(twin.value);
  Put(page, known == newest_.end() ? Begin(twin) : twins_[known->second].set);
  if (!IsDictionary(twin)) heirs_[twin.value] = page;
}

void TwinPages::TakeLinks(QorObj page, QorObj before) {
  if (before && before != page) before_[page.value] = before;
}

void TwinPages::BeforeDeletion(std::vector<QorObj> const& pages) {
  std::unordered_set<uint64_t> leaving;
  for (QorObj const page : pages) leaving.insert(page.value);
  for (QorObj const page : pages) {
    heirs_.erase(page.value);
    QorObj heir = FindHeir(page, leaving);
    if (auto const before = before_.find(page.value); !heir && before != before_.end()) {
      heir = IsDictionary(before->second) ? before->second : FindFor(before->second);
    }
    // By way of before_, the answer may be this very page, and a page that is its own heir would
    // make FindFor run in a circle.
    if (heir && !leaving.count(heir.value)) heirs_[page.value] = heir;
  }
}

QorObj TwinPages::FindHeir(QorObj page, std::unordered_set<uint64_t> const& leaving) {
  auto const known = newest_.find(page.value);
  if (known == newest_.end()) return {};
  auto const isGoing = [&leaving](QorObj twin) { return leaving.count(twin.value) || !IsDictionary(twin); };
  bool const hasChanged = LookOf(page) != twins_[known->second].look;
  auto& [asTheyCame, changed] = sets_[twins_[known->second].set];
  // Twins that are going leave the list for good, changed ones move over, and the one returned
  // stays for the next time. With numbers 3, 5 and 7, where 5 is the changed page itself, 7 is
  // tried but 3 is not.
  for (; !asTheyCame.empty(); asTheyCame.pop_back()) {
    if (hasChanged && asTheyCame.back() < known->second) break;  // older ones show something else
    Twin const& twin = twins_[asTheyCame.back()];
    if (isGoing(twin.page)) continue;
    if (LookOf(twin.page) == twin.look) return twin.page;
    changed.push_back(twin.page);
  }
  if (hasChanged) return {};
  QorObj only;
  // Backwards, so that erasing moves none that are still to come. Where two are left, neither is
  // the heir.
  for (size_t i = changed.size(); i-- > 0;) {
    if (isGoing(changed[i])) {
      changed.erase(changed.begin() + i);
    } else if (std::exchange(only, changed[i])) {
      return {};
    }
  }
  return only;
}

QorObj TwinPages::FindFor(QorObj gone) const {
  for (auto heir = heirs_.find(gone.value); heir != heirs_.end(); heir = heirs_.find(heir->second.value)) {
    if (IsDictionary(heir->second)) return heir->second;
  }
  return {};
}

void TwinPages::LeadToThem() {
  // The flag falls even without heirs, so Add or BeforePagesMove has to raise it before later ones
  // take effect.
  if (!std::exchange(haveChanged_, false) || heirs_.empty()) return;
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  ForEachLink(document_, [this](QorObj owner, Atom key) {
    Lead(GetEntry(owner, key));
    return true;
  });
  ForEachNamedDestination(document_, [this](QorObj destination) { Lead(destination); });
}

void TwinPages::Lead(QorObj destination) {
  if (IsDictionary(destination)) destination = GetEntry(destination, Names::D);
  if (!IsArray(destination)) return;
  QorObj const page = GetItem(destination, 0);
  if (!IsNull(page)) return;
  if (QorObj const twin = FindFor(page)) PutItem(destination, 0, twin);
}
