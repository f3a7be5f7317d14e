/*
 * Keeps the tags of a document in step with page content that has been edited. A page is run
 * through the interpreter, and marks and streams that its tags name but the run does not meet
 * count as lost. RemoveLost takes their tags out and remembers both the losses and the tags;
 * PutTagsBack restores them when lost content has returned. Settle drives this, and restores
 * before it removes, so that losses are judged against complete tags.
 */
#include "engine/editing/edited_pages.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/api/flags.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/interpreter.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/carried_marks.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_children.h"
#include "engine/structure/tag_reader.h"

namespace {

// What tags can name on a page, layers that are hidden included.
struct MarkedThings : Sink {
  unsigned Wishes() const override { return kImages | kHidden | kInner | kWhole; }

  MarkedThings(Document& document, QorObj page)
      : tags_(document.Part<PageTags>()), own_(document.Part<PagesWithLosses>().own[page.value]) {
    // In the body, since all members must be ready before the interpreter calls back into this
    // object.
    Interpreter(document, *this).RunPage(page);
  }

  bool Has(int32_t mark) const { return marks_.count(mark) != 0; }

  void BeginMarkedContent(MarkedContent const& marked) override {
    int32_t const number = marked.Number();
    // A form without tags of its own shares the numbers of the page, unless the page claims the
    // number in own_. If 3 is there, a 3 inside a form does not hide that the page has lost its
    // own. Inside a form with own marks nothing counts, however deep.
    if (formsWithOwnMarks_ == 0 && (forms_ == 0 || !own_.count(number))) marks_.insert(number);
  }
  void TakeImage(ShownImage const& image) override { objects.insert(image.stream.value); }
  bool BeginForm(PlacedForm const& form) override {
    objects.insert(form.stream.value);
    formsWithOwnMarks_ += HasOwnMarks(form);
    forms_++;
    return true;
  }
  void EndForm(PlacedForm const& form) override {
    formsWithOwnMarks_ -= HasOwnMarks(form);
    forms_--;
  }
  // What lies in a form that was not entered may still be there, so LostOn then reports no losses
  // at all.
  void SkipForm(PlacedForm const&, Nested nested) override { isWhole = isWhole && nested != Nested::TooDeep; }

  std::unordered_set<uint64_t> objects;
  bool isWhole = true;

 private:
  bool HasOwnMarks(PlacedForm const& form) const {
    return !form.isPostScript && HasEntry(form.stream, Names::StructParents) && !tags_.Of(form.stream).empty();
  }

  PageTags& tags_;
  std::set<int32_t> const& own_;
  std::unordered_set<int32_t> marks_;  // of the page
  int forms_ = 0;                      // that are open
  int formsWithOwnMarks_ = 0;          // that are open: the same numbers mean others there
};

LostContent LostOn(Document& document, QorObj page) {
  LostContent lost;
  PageTags& tags = document.Part<PageTags>();
  std::vector<PageTags::Tag> const all = tags.Of(page);
  if (all.empty()) return lost;
  MarkedThings const there(document, page);
  if (!there.isWhole) return lost;
  for (auto const& [element, mark] : all) {
    if (mark >= 0 && !there.Has(mark)) lost.marks.emplace_back(page, mark);
    if (mark != PageTags::kElsewhere) continue;
    ForEachInTag(element, [&, element = element](QorObj child) {
      for (Atom const key : {Names::Stm, Names::Obj}) {
        QorObj const object = IsDictionary(child) ? GetEntry(child, key) : QorObj();
        // Annotations are dictionaries and not streams, so references to them are never taken for
        // lost content.
        bool const isContent = TypeOf(object) == ObjectType::Stream && tags.PageOf(child, element) == page;
        if (isContent && !there.objects.count(object.value)) lost.objects.push_back(object);
      }
    });
  }
  return lost;
}

}  // namespace

void EditedPages::RemoveLost(QorObj page) {
  LostContent const lost = LostOn(document_, page);
  if (lost.marks.empty() && lost.objects.empty()) return;
  auto& [marks, objects] = lost_[page.value];  // some may have gone before
  marks.insert(marks.end(), lost.marks.begin(), lost.marks.end());
  objects.insert(objects.end(), lost.objects.begin(), lost.objects.end());
  RemoveTags(document_, {page}, lost, &taken_);
}

bool EditedPages::IsAnyBack(QorObj page) {
  auto const found = lost_.find(page.value);
  if (found == lost_.end() || !IsDictionary(page)) return false;
  MarkedThings const there(document_, page);
  auto const& [marks, objects] = found->second;
  return std::any_of(marks.begin(), marks.end(), [&](auto const& mark) { return there.Has(mark.second); }) ||
         std::any_of(objects.begin(), objects.end(), [&](QorObj one) { return there.objects.count(one.value); });
}

void EditedPages::PutTagsBack() {
  std::unordered_set<uint64_t> const written = std::exchange(written_, {});
  bool isAnyBack = false;
  // After the first page with something back, no other is run, since one is enough to restore
  // everything.
  for (uint64_t const page : written) Attempt([&] { isAnyBack = isAnyBack || IsAnyBack({{page}}); });
  if (!isAnyBack) return;
  // The tags return for all pages at once, not just for the page that regained content. If pages 5
  // and 8 had losses and only 5 has regained its own, the loop below takes those of 8 out again.
  std::exchange(taken_, {}).PutBack(document_);
  // RemoveLost fills lost_ anew during the loop, which therefore runs over the old map, moved out
  // of the member.
  for (auto const& [page, lost] : std::exchange(lost_, {})) RemoveLost({{page}});  // what is still missing
}

void EditedPages::TakeNewContent(QorObj owner) {
  // A record left behind would let an equal mark number in the new content pass for the return of
  // the old, and IsAnyBack would restore tags for it.
  bool const isOthers = lost_.count(owner.value) && IsNull(FindOnWayBack(document_, owner, Names::StructParents));
  if (isOthers) lost_.erase(owner.value);
}

void EditedPages::Settle(Purpose purpose, SaveFlags flags) {
  if (purpose == Purpose::Reading && written_.empty()) return;
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  if (!written_.empty()) Attempt([this] { PutTagsBack(); });
  if (purpose == Purpose::Reading) return;
  if (!retold_.empty()) RemoveOldTexts(document_, std::exchange(retold_, {}));
  bool const isSaved = purpose == Purpose::Saving;
  // Only a full save goes on regardless; all else goes on only if there are carried marks.
  if (!(isSaved && Has(flags, SaveFlags::Full)) && document_.Part<CarriedMarks>().IsEmpty()) return;
  PagesWithLosses& edited = document_.Part<PagesWithLosses>();
  std::unordered_set<uint64_t> pages = std::exchange(edited.fresh, {});
  // Both sets are emptied on saving, but the pages come from the larger record, all, and not from
  // fresh.
  if (isSaved) pages = std::exchange(edited.all, {});
  for (uint64_t const handle : pages) {
    QorObj const page{{handle}};
    Attempt([&] {  // where something cannot be read, all tags stay
      if (!IsDictionary(page)) return;
      isSaved ? RemoveLost(page) : MoveTags(document_, LostOn(document_, page));
    });
  }
}
