#include "engine/structure/tag_order.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/objects/object.h"
#include "engine/structure/page_tags.h"

namespace {

constexpr int kMostLevels = 1000;

// With all that it lies in, up to the root.
std::vector<QorObj> WayUp(PageTags& tags, QorObj element) {
  std::vector<QorObj> way;
  for (int level = 0; level < kMostLevels && IsDictionary(element); level++) {
    way.push_back(element);
    element = tags.ParentOf(element);
  }
  return way;
}

}  // namespace

bool IsTagContainer(Document& document, QorObj element) {
  QorObj const root = GetEntry(document.Store().Catalog(), Names::StructTreeRoot);
  if (element == root) return true;
  QorObj const roles = GetEntry(root, Names::RoleMap);
  Atom type = GetName(GetEntry(element, Names::S));
  for (int level = 0; level < 10 && HasEntry(roles, type); level++) type = GetName(GetEntry(roles, type));
  for (char const* const one : {"Document", "DocumentFragment", "Part", "Art", "Sect", "Div", "Aside", "NonStruct"}) {
    if (AtomText(type) == one) return true;
  }
  return false;
}

TagPlace FindTagPlace(Document& document, QorObj before, QorObj after) {
  QorObj const root = GetEntry(document.Store().Catalog(), Names::StructTreeRoot), all = GetEntry(root, Names::K);
  if (!before) return {root, 0};
  if (!after) return {root, IsArray(all) ? CountItems(all) : !IsNull(all)};
  PageTags& tags = document.Part<PageTags>();
  std::vector<PageTags::Tag> const &left = tags.Of(before), &right = tags.Of(after);
  // What both lie in.
  std::vector<QorObj> const first = WayUp(tags, left.back().element), second = WayUp(tags, right.front().element);
  if (first.empty() || second.empty()) return FindTagPlace(document, before, {});  // damaged files list elements twice
  size_t up = first.size(), down = second.size();
  while (up > 1 && down > 1 && first[up - 2] == second[down - 2]) up--, down--;
  size_t common = up - 1;
  while (common + 1 < first.size() && !IsTagContainer(document, first[common])) common++;
  QorObj const parent = first[common], children = GetEntry(parent, Names::K);
  if (!IsArray(children)) return {parent, 1};

  auto const childTo = [&](QorObj element) {
    std::vector<QorObj> const way = WayUp(tags, element);
    auto const found = std::find(way.begin(), way.end(), parent);
    return found == way.begin() || found == way.end() ? QorObj() : found[-1];
  };
  std::unordered_set<uint64_t> ofFirst;
  for (PageTags::Tag const& tag : left) ofFirst.insert(childTo(tag.element).value);
  QorObj shared;
  for (PageTags::Tag const& tag : right) {
    QorObj const child = childTo(tag.element);
    if (!child) continue;
    if (!ofFirst.count(child.value)) return {parent, std::max(FindItem(children, child), 0)};
    shared = child;
  }
  return {parent, FindItem(children, shared) + 1};
}
