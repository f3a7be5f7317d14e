#include "engine/structure/twin_pages.h"

#include <utility>

#include "engine/base/names.h"
#include "engine/objects/damage.h"
#include "engine/structure/destinations.h"

void TwinPages::Add(QorObj page, QorObj twin) {
  auto const known = sets_.find(twin.value);
  size_t const set = known == sets_.end() ? twins_.size() : known->second;
  if (set == twins_.size()) twins_.push_back({twin});
  twins_[set].push_back(page);
  sets_[twin.value] = sets_[page.value] = set;
  haveChanged_ = true;
}

QorObj TwinPages::FindFor(QorObj gone) {
  auto const found = sets_.find(gone.value);
  if (found == sets_.end()) return {};
  std::vector<QorObj>& twins = twins_[found->second];
  while (!twins.empty() && !IsDictionary(twins.back())) twins.pop_back();
  return twins.empty() ? QorObj() : twins.back();
}

void TwinPages::LeadToThem() {
  if (!std::exchange(haveChanged_, false) || sets_.empty()) return;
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
