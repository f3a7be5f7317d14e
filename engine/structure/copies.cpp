#include "engine/structure/copies.h"

#include <algorithm>
#include <memory>
#include <unordered_set>

namespace {

struct Sources : DocumentPart {
  std::unordered_map<uint64_t, std::unique_ptr<Copies>> byDocument;

  explicit Sources(Document&) {}
};

}  // namespace

Copies& Copies::Between(Document& source, Document& target) {
  auto& sources = target.Part<Sources>().byDocument;
  std::unique_ptr<Copies>& copies = sources[source.Handle().value];
  if (copies) return *copies;
  copies = std::make_unique<Copies>();
  Copies& made = *copies;
  made.isWithinOne_ = &source == &target;
  // Documents that are closed cannot be copied from again.
  for (auto i = sources.begin(); i != sources.end();) {
    i = Document::Find(CoreDoc{{i->first}}) ? std::next(i) : sources.erase(i);
  }
  return made;
}

QorObj Copies::Find(Map const& map, QorObj object) {
  auto const found = map.find(object.value);
  return found != map.end() && IsDictionary(found->second) ? found->second : QorObj();
}

bool Copies::BeginsSet(std::vector<QorObj> const& pages) const {
  return std::any_of(pages.begin(), pages.end(), [this](QorObj page) { return bool(FindInSet(page)); });
}

void Copies::BeginSet() {
  set_.clear();
  pageCount_ = 0;
  ids_.clear();
  list_ = 0;
  BeginTags();
  number_++;
}

void Copies::AddPages(std::vector<QorObj> const& pages, std::vector<QorObj> const& copies) {
  if (BeginsSet(pages)) BeginSet();
  if (!copies.empty()) {
    first_ = copies.front();
    last_ = copies.back();
  }
  for (size_t i = 0; i < pages.size(); i++) {
    newest_.try_emplace(pages[i].value);
    set_[pages[i].value] = copies[i];
  }
}

void Copies::PageIsThere(QorObj page) noexcept {
  pageCount_++;
  newest_.find(page.value)->second = set_.find(page.value)->second;
  waiting_.erase(page.value);
}

bool Copies::DoTagsGoOn(QorObj before, int32_t first, int32_t last, QorObj after) const {
  auto const left = numbers_.find(before.value), right = numbers_.find(after.value);
  bool const followsLeft = left != numbers_.end(), leadsToRight = right != numbers_.end();
  if (followsLeft && left->second >= first) return false;
  return (followsLeft || leadsToRight) && !(leadsToRight && right->second <= last);
}

void Copies::BeginTags() {
  tags_.clear();
  referring_.clear();
  numbers_.clear();
}

// ---- Links to pages that have not come yet --------------------------------------------------------------------------

Copies::Links Copies::LinksOf(QorObj owner) {
  Links links;
  for (size_t i = 0; i < links.size(); i++) links[i] = GetEntry(owner, kLinks[i]);
  return links;
}

void Copies::Wait(Owner owner, std::vector<QorObj> const& pages) {
  Links const links = LinksOf(owner.copy);
  for (QorObj const page : pages) {
    waiting_[page.value].push_back({owner, links, number_, isWithinOne_ || FindPage(page)});
  }
}

std::vector<Copies::Owner> Copies::WaitingFor(std::vector<QorObj> const& pages) const {
  bool const beginsSet = BeginsSet(pages);
  std::vector<Owner> owners;
  std::unordered_set<uint64_t> seen;
  for (QorObj const page : pages) {
    auto const found = waiting_.find(page.value);
    if (found == waiting_.end()) continue;
    for (Waiting const& waiting : found->second) {
      auto const [original, copy] = waiting.owner;
      bool const isOfOtherSet = beginsSet || waiting.set != number_;
      bool const isUnchanged = IsDictionary(original) && IsDictionary(copy) && LinksOf(copy) == waiting.links;
      if (isUnchanged && !(waiting.hasOther && isOfOtherSet) && seen.insert(copy.value).second) {
        owners.push_back(waiting.owner);
      }
    }
  }
  return owners;
}
