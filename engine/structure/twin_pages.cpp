#include "engine/structure/twin_pages.h"

#include <algorithm>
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
  size_t look = 0;
  auto const add = [&look](size_t part) { look = look * 31 + part; };
  QorObj const contents = GetEntry(page, Names::Contents), annotations = GetEntry(page, Names::Annots);
  if (!IsArray(contents)) add(contents.value);
  for (int32_t i = 0; i < CountItems(contents); i++) add(GetItem(contents, i).value);
  add(CountItems(annotations));
  EnumerateEntries(annotations, [&](QorObj, QorObj annotation) {
    QorObj const value = IsDictionary(annotation) ? ValueOf(annotation) : QorObj();
    if (TypeOf(value) == ObjectType::String) add(std::hash<std::string_view>()(GetString(value)));
    if (TypeOf(value) == ObjectType::Name) add(static_cast<size_t>(GetName(value)));
    return true;
  });
  return look;
}

}  // namespace

size_t TwinPages::Begin(QorObj page) {
  twins_.emplace_back();
  if (IsDictionary(page)) twins_.back().push_back({page, LookOf(page)});
  return sets_[page.value] = twins_.size() - 1;
}

void TwinPages::AddCopy(QorObj page, QorObj original) {
  if (auto const known = sets_.find(original.value); known != sets_.end()) {
    std::vector<Twin> const& twins = twins_[known->second];
    bool const isAsItCame = std::any_of(twins.rbegin(), twins.rend(), [look = LookOf(original), original](Twin twin) {
      return twin.page == original && twin.look == look;
    });
    if (!isAsItCame) Begin(original);
  }
  Add(page, original);
}

void TwinPages::Add(QorObj page, QorObj twin) {
  haveChanged_ = true;
  if (!twin) {
    Begin(page);
    return;
  }
  auto const known = sets_.find(twin.value);
  size_t const set = known == sets_.end() ? Begin(twin) : known->second;
  twins_[set].push_back({page, LookOf(page)});
  sets_[page.value] = set;
  if (!IsDictionary(twin)) heirs_[twin.value] = page;
}

void TwinPages::BeforeDeletion(std::vector<QorObj> const& pages) {
  std::unordered_set<uint64_t> leaving;
  for (QorObj const page : pages) leaving.insert(page.value);
  for (QorObj const page : pages) {
    heirs_.erase(page.value);
    if (QorObj const heir = FindHeir(page, leaving)) heirs_[page.value] = heir;
  }
}

QorObj TwinPages::FindHeir(QorObj page, std::unordered_set<uint64_t> const& leaving) {
  auto const known = sets_.find(page.value);
  if (known == sets_.end()) return {};
  std::vector<Twin>& twins = twins_[known->second];
  std::vector<QorObj> changed;
  for (size_t i = twins.size(); i-- > 0;) {
    Twin const twin = twins[i];
    if (twin.page != page && leaving.count(twin.page.value)) continue;
    bool const isThere = IsDictionary(twin.page), isAsItCame = isThere && LookOf(twin.page) == twin.look;
    if (twin.page == page) {
      if (!isAsItCame) return {};  // older ones show something else
      continue;
    }
    if (isAsItCame) return twin.page;
    if (isThere) changed.push_back(twin.page);
    twins.erase(twins.begin() + i);
  }
  return changed.size() == 1 ? changed[0] : QorObj();
}

QorObj TwinPages::FindFor(QorObj gone) const {
  for (auto heir = heirs_.find(gone.value); heir != heirs_.end(); heir = heirs_.find(heir->second.value)) {
    if (IsDictionary(heir->second)) return heir->second;
  }
  return {};
}

void TwinPages::LeadToThem() {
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
