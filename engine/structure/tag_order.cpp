/*
 * Decides where the tags of new pages go into a document's tree, and moves what is left of
 * elements whose beginning has gone. The rule in TagTree sees the tree only through virtual calls,
 * which DocumentTags answers from PageTags and MovedTags. FindTagPlace collects the tags on the
 * pages around a gap, lets FindPlace go down from the root and turns the answer into an index;
 * PutRestInOrder climbs from an element instead. Tags are the raw values of objects, with 0 for
 * none.
 */
#include "engine/structure/tag_order.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/base/names.h"
#include "engine/objects/object.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_children.h"
#include "engine/structure/tag_types.h"

namespace {

constexpr size_t kMostLevels = 1000;

}  // namespace

bool IsTagContainer(Document& document, QorObj element) {
  QorObj const root = TagRoot(document);
  if (element == root) return true;
  auto const typeOf = [&](QorObj tag) {
    // The role map is applied first, so a type of the document's own counts as what it is mapped
    // to.
    return AtomText(MeaningOf(GetName(GetEntry(tag, Names::S)), GetEntry(root, Names::RoleMap)));
  };
  auto const isSection = [](std::string_view type) {
    for (char const* const one : {"Document", "DocumentFragment", "Part", "Art", "Sect", "Div", "Aside", "NonStruct"}) {
      if (type == one) return true;
    }
    return false;
  };
  std::string_view const type = typeOf(element);
  // Browsers make lists of sections that run over whole reports.
  return isSection(type) || (type == "L" && isSection(typeOf(TagChildren(element).At(0))));
}

// ---- The rule -------------------------------------------------------------------------------------------------------

TagTree::Place TagTree::FindPlace(Tag top, std::vector<Tag> const& before, std::vector<Tag> const& after,
                                  int32_t number) {
  struct Way {
    std::vector<Tag> tags;  // up from the page to the child of `top`
    bool isBefore;
  };
  std::vector<Way> ways;
  for (std::vector<Tag> const* const tags : {&before, &after}) {
    for (Tag const tag : *tags) {
      Way way{{}, tags == &before};
      Tag up = tag;
      // A climb that ends without meeting `top` is dropped, so tags elsewhere in the tree have no
      // say.
      for (; up && up != top && way.tags.size() < kMostLevels; up = TagAround(up)) way.tags.push_back(up);
      if (up == top) ways.push_back(std::move(way));
    }
  }

  // Nothing is read too late or too early if it is on the right side. Where that cannot be for all, most counts.
  struct Share {
    int before = 0, after = 0;            // tags that belong to one side
    int innerBefore = 0, innerAfter = 0;  // that lie deeper
  };
  // Each round settles on a place or goes one level down. This ends because the ways kept for the
  // next round each lose their last entry.
  while (true) {
    std::unordered_map<Tag, Share> shares;
    std::vector<Tag> children;
    for (Way const& way : ways) {
      if (way.tags.empty()) continue;  // `top` names the content itself
      auto const [share, isNew] = shares.try_emplace(way.tags.back());
      if (isNew) children.push_back(way.tags.back());
      (way.isBefore ? share->second.before : share->second.after)++;
      if (way.tags.size() > 1) (way.isBefore ? share->second.innerBefore : share->second.innerAfter)++;
    }
    PutInOrder(top, children);
    // Counts what would be read on the wrong side of the place. Where the first child has 3 tags
    // before and the second 2 after, it goes 3, 0, 2, so the place is between them.
    int wrong = 0;  // if the place is in front of the child that is looked at
    for (Tag const child : children) {
      Share& share = shares[child];
      // Only a container with deeper tags from both sides may be split. Another child goes to one
      // side whole: a paragraph with 2 tags before and 1 after counts as 2 before. One with tags
      // only after still counts as before if it began on a page ahead of `number`.
      if (!(share.innerBefore && share.innerAfter && IsContainer(child))) {
        int32_t const first = share.before ? -1 : FindPage(child, TagEnd::First);
        bool const isBefore = share.before || (first >= 0 && first < number);
        int const tags = share.before ? share.before : share.after;
        share = isBefore ? Share{tags} : Share{0, tags};
      }
      wrong += share.before;
    }
    int least = wrong;
    size_t place = 0;
    Tag around = 0;
    for (size_t i = 0; i < children.size(); i++) {
      Share const& share = shares[children[i]];
      wrong -= share.before;
      // Here `wrong` is the cost of a place inside this child, whose own tags are sorted out a
      // level deeper.
      if (share.innerBefore && wrong <= least) {  // of two, the text comes behind a running header
        least = wrong;
        around = children[i];
      }
      wrong += share.after;
      if (wrong < least) {
        least = wrong;
        around = 0;
        place = i + 1;
      }
    }
    if (!around) {
      if (place < children.size()) return {top, children[place]};
      // Others may have come behind what runs over these pages.
      Tag next = children.empty() ? 0 : TagBehind(children.back());
      std::unordered_set<Tag> seen;  // damaged files list elements twice
      while (next && seen.insert(next).second && FindPage(next, TagEnd::First) >= 0 &&
             FindPage(next, TagEnd::First) < number) {
        next = TagBehind(next);
      }
      return {top, next};
    }
    // Only ways through the chosen child matter below it. One that ended at the child becomes
    // empty and is passed over from then on.
    ways.erase(std::remove_if(ways.begin(), ways.end(),
                              [around](Way const& way) { return way.tags.empty() || way.tags.back() != around; }),
               ways.end());
    for (Way& way : ways) way.tags.pop_back();
    top = around;
  }
}

void TagTree::PutRestInOrder(Tag tag) {
  int32_t const first = FindPage(tag, TagEnd::First);
  // Climbs while the element around begins on the same page, since its own place may then be wrong
  // too. A rest that begins on page 7, with siblings behind it that end on 5, 6 and 8, goes in
  // front of the third. Where the parent is no container nothing moves, but the climb goes on.
  for (size_t level = 0; level < kMostLevels && FindPage(tag, TagEnd::First) == first;
       level++) {  // also what begins with it
    Tag const around = TagAround(tag);
    if (!around) return;
    Tag const behind = IsContainer(around) ? TagBehind(tag) : 0;
    Tag next = behind;
    std::unordered_set<Tag> seen;  // damaged files list elements twice
    while (next && seen.insert(next).second && FindPage(next, TagEnd::Last) >= 0 &&
           FindPage(next, TagEnd::Last) < first)
      next = TagBehind(next);
    if (next != behind) PutBefore(tag, next);
    tag = around;
  }
}

// ---- For new tags ---------------------------------------------------------------------------------------------------

namespace {

class DocumentTags final : public TagTree {
 public:
  explicit DocumentTags(Document& document)
      : document_(document), order_(document.Part<MovedTags>()), tags_(document.Part<PageTags>()) {}

  std::vector<Tag> On(QorObj page) const {
    std::vector<Tag> tags;
    for (PageTags::Tag const& tag : tags_.Of(page)) tags.push_back(tag.element.value);
    return tags;
  }

 private:
  Tag TagAround(Tag tag) override {
    QorObj const parent = tags_.ParentOf(QorObj{tag});
    return IsDictionary(parent) ? parent.value : 0;
  }
  bool IsContainer(Tag tag) override { return IsTagContainer(document_, QorObj{tag}); }

  Tag TagBehind(Tag tag) override {
    TagChildren const siblings = SiblingsOf(tag);
    int32_t const place = siblings.Find(QorObj{tag});
    return place < 0 ? 0 : siblings.At(place + 1).value;
  }

  int32_t FindPage(Tag tag, TagEnd end) override {
    int32_t number = -1;
    int most = 1000;
    // The callback turns down pages without a number, so the answer is a known number or -1.
    tags_.FindPage(QorObj{tag}, {}, end, most, [&](QorObj page) { return (number = order_.NumberOf(page)) >= 0; });
    return number;
  }

  void PutBefore(Tag tag, Tag sibling) override {
    TagChildren siblings = SiblingsOf(tag);
    // Removal comes first because it shifts what lies behind: a tag at 1 that goes in front of the
    // one at 4 is inserted at 3.
    siblings.Remove(siblings.Find(QorObj{tag}));
    siblings.Insert(sibling ? siblings.Find(QorObj{sibling}) : siblings.Count(), QorObj{tag});
  }

  void PutInOrder(Tag parent, std::vector<Tag>& children) override {
    TagChildren const all(QorObj{parent});
    // Sorts by place. Children that the parent does not list drop out, and FindPlace then leaves
    // their tags out of its count.
    std::map<int32_t, Tag> found;  // by its place
    int32_t place = 0;
    for (Tag const child : children) {
      place = all.Find(QorObj{child}, place);
      if (place >= 0) found[place] = child;
    }
    children.clear();
    for (auto const& [_, child] : found) children.push_back(child);
  }

  TagChildren SiblingsOf(Tag tag) const { return TagChildren(tags_.ParentOf(QorObj{tag})); }

  Document& document_;
  MovedTags& order_;
  PageTags& tags_;
};

}  // namespace

TagPlace FindTagPlace(Document& document, MovedTags::Gap const& gap) {
  QorObj const root = TagRoot(document);
  if (!gap.before) return {root, 0};
  if (!gap.after) return {root, TagChildren(root).Count()};
  DocumentTags tags(document);
  TagTree::Place const place = tags.FindPlace(root.value, tags.On(gap.before), tags.On(gap.after), gap.number);
  TagChildren const children(QorObj{place.parent});
  int32_t const next = place.next ? children.Find(QorObj{place.next}) : -1;
  return {QorObj{place.parent}, next >= 0 ? next : children.Count()};
}

void PutRestsInOrder(Document& document, std::vector<QorObj> const& elements) {
  DocumentTags tags(document);
  for (QorObj const element : elements) tags.PutRestInOrder(element.value);
}
