/*
 * Replaces forms and pictures in the structure tree in two stages. Move only looks up and records
 * the children of elements that name the old object under Stm or Obj; Apply then writes them all
 * within one Change of the shared PageTags. Until then, every Move sees the tree as it was.
 */
#include "engine/structure/tag_references.h"

#include "engine/base/names.h"
#include "engine/objects/object.h"
#include "engine/structure/tag_children.h"

TagReferences::TagReferences(Document& document, std::vector<QorObj> const& pages) : tags_(document.Part<PageTags>()) {
  for (QorObj const page : pages) pages_.insert(page.value);
}

void TagReferences::Move(QorObj from, QorObj to) {
  std::unordered_set<uint64_t> seen;
  for (PageTags::Tag const& tag : tags_.Of(from)) {
    // An element may have several tags for one owner. Going through it again would record the same
    // children twice.
    if (!seen.insert(tag.element.value).second) continue;
    ForEachInTag(tag.element, [&](QorObj child) {
      for (Atom const key : {Names::Stm, Names::Obj}) {
        if (!IsDictionary(child) || GetEntry(child, key) != from) continue;
        QorObj const page = tags_.PageOf(child, tag.element);  // others may still show the old one
        if (IsNull(page) || pages_.count(page.value)) moved_.push_back({tag.element, child, key, to});
      }
    });
  }
}

void TagReferences::Apply() {
  if (moved_.empty()) return;
  tags_.Change([this] {
    for (Moved const& moved : moved_) {
      if (!IsNull(moved.to)) {
        PutEntry(moved.child, moved.key, moved.to);
        int32_t const number = GetInteger(GetEntry(moved.child, Names::MCID));
        tags_.Add(moved.to, {moved.element, moved.key == Names::Obj ? PageTags::kWhole : number});
      } else {
        // With nothing to take its place, the child itself goes from its element, not just the
        // key.
        TagChildren children(moved.element);
        if (int32_t const place = children.Find(moved.child); place >= 0) children.Remove(place);
      }
    }
  });
}
