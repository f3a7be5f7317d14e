/*
 * Keeps, for each target document, one record per source of what was copied from it, looked up by
 * the handles of the originals. `Between` finds or makes that record; when a file is opened again,
 * it carries an earlier record over by way of object numbers, as handles belong to one opening.
 * Pages come in steps: `WaitingFor` tells which links can be made anew, `AddPages` announces the
 * copies, and `PageIsThere` confirms each one. `WaitingFor` has to be asked before `PageIsThere`,
 * which drops what waited for the page.
 */
#include "engine/structure/copies.h"

#include <algorithm>
#include <map>
#include <memory>
#include <unordered_set>
#include <utility>

#include "engine/objects/import.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/twin_pages.h"

namespace {

// What editions of a file have in common: where it is, and the part of its ID that stays.
std::vector<std::string> MarksOf(Document& document) {
  std::vector<std::string> marks;
  if (std::string const* const path = document.Source().place.DiskPath()) marks.push_back(*path);
  std::string_view const id = GetString(GetItem(GetEntry(document.Store().Trailer(), Names::ID), 0));
  if (!id.empty()) marks.emplace_back(id);
  return marks;
}

// Records in `closed` have all been through `KeepForReopening`: their pages can be found again by
// number, and their `waiting_` is empty. A record may move there while its document is still open.
struct Sources : DocumentPart {
  std::unordered_map<uint64_t, std::unique_ptr<Copies>> byDocument;
  std::map<KnownFile::Place, std::unique_ptr<Copies>> closed;
  bool hadOthers = false;                                  // that are closed, and had pages copied
  std::map<std::string, std::vector<FileStamp>> editions;  // by their marks; two tell that there are others

  explicit Sources(Document&) {}
};

}  // namespace

Copies& Copies::Between(Document& source, Document& target) {
  auto& [sources, closed, hadOthers, editions] = target.Part<Sources>();
  if (auto const known = sources.find(source.Handle().value); known != sources.end()) {
    known->second->TakeTurn(source);
    return *known->second;
  }
  Copies& made = *(sources[source.Handle().value] = std::make_unique<Copies>(target));
  made.isWithinOne_ = &source == &target;
  made.store_ = source.Store().Handle();
  *made.turn_ = made.store_;
  if (!made.isWithinOne_) made.file_ = KnownFile(source);
  for (std::string const& mark : MarksOf(source)) {
    std::vector<FileStamp>& known = editions[mark];
    bool const isNew = std::find(known.begin(), known.end(), source.Source().stamp) == known.end();
    // Two different stamps suffice: whatever stamp a source has, at least one of the two differs
    // from it, so a third would tell `HaveOtherEdition` nothing more.
    if (isNew && known.size() < 2) known.push_back(source.Source().stamp);
  }
  // Documents that are closed cannot be copied from again, but their files may be opened once more, also beside them:
  // copies go on with whichever of these documents is copied from.
  auto const isSameFile = [&](Copies const& other) {
    return &other != &made && other.file_.IsOpenAs(made.file_, source);
  };
  // Records of closed documents leave the list, and so do those of other openings of this file,
  // unless they are apart. If such an opening is copied from again, it gets a new record, which
  // goes on from the one that is kept then.
  for (auto i = sources.begin(); i != sources.end();) {
    bool const isOpen = Document::Find(CoreDoc{{i->first}});
    if (isOpen && (i->second->isApart_ || !isSameFile(*i->second))) {
      ++i;
      continue;
    }
    i->second->hasOpenOthers_ |= isOpen;
    hadOthers = hadOthers || i->second->HavePages();
    i->second->KeepForReopening();
    // Without a known file, a record could not be recognised later, so it goes with the erasure
    // below. Only `hadOthers` still tells of its pages.
    if (KnownFile const file = i->second->file_) closed[file.Where()] = std::move(i->second);
    i = sources.erase(i);
  }
  auto const old = closed.find(made.file_.Where());
  if (old == closed.end()) return made;
  // The kept record is used up either way: `GoOn` moves parts out of it, and if the file at this
  // place is no longer the same, nothing can go on from it.
  if (old->second->file_.IsOpenAs(made.file_, source)) made.GoOn(*old->second, source);
  closed.erase(old);
  return made;
}

// A closed document stays in `byDocument` until the next new record is made, and only then does
// `hadOthers` take over. So both have to be asked.
bool Copies::HaveComeTo(Document& target) {
  Sources const& sources = target.Part<Sources>();
  return sources.hadOthers || std::any_of(sources.byDocument.begin(), sources.byDocument.end(), [](auto const& source) {
           return !source.second->isWithinOne_ && source.second->HavePages();
         });
}

bool Copies::HaveOtherEdition(Document& source, Document& target) {
  auto const& editions = target.Part<Sources>().editions;
  auto const isOther = [&source](FileStamp const& stamp) { return stamp != source.Source().stamp; };
  std::vector<std::string> const own = MarksOf(target), marks = MarksOf(source);
  return std::any_of(marks.begin(), marks.end(), [&](std::string const& mark) {
    auto const known = editions.find(mark);
    if (known != editions.end() && std::any_of(known->second.begin(), known->second.end(), isOther)) return true;
    return isOther(target.Source().stamp) && std::find(own.begin(), own.end(), mark) != own.end();
  });
}

// Handles mean nothing in another opening, so links that wait are filed under the number of their
// page instead. Pages that were announced but never confirmed are left out. Bookmarks leave `set_`
// too, but `bookmarks_` still has them by number.
void Copies::KeepForReopening() {
  Map pages;
  for (auto const& [page, isThere] : counted_) {
    if (isThere) pages[page] = set_[page];
  }
  set_ = std::move(pages);
  for (auto& [page, owners] : waiting_) {
    std::vector<Waiting>& earlier = earlier_[pageNumbers_[page]];
    earlier.insert(earlier.end(), owners.begin(), owners.end());
  }
  waiting_.clear();
  ids_.clear();
  BeginTags();
}

void Copies::LeaveSet() {
  if (!hasOpenOthers_ || !file_) return;
  isApart_ = true;
  // The copy is made while `hasOpenOthers_` is still true, so the opening that goes on from it
  // knows of others. It also shares `turn_`, which lets objects that were imported by one opening
  // be known to the next.
  auto left = std::make_unique<Copies>(*this);
  hasOpenOthers_ = false;
  left->KeepForReopening();
  target_.Part<Sources>().closed[file_.Where()] = std::move(left);
}

// Openings of one file share `turn_`. If A was copied from last and B comes now, the import goes
// on from A's store to B's, and B has the turn; when A comes again, the same happens the other way
// round.
void Copies::TakeTurn(Document& source) {
  if (source.Source().stamp != file_.Stamp()) {  // it was saved: its objects are others now
    // The others must not go on from this store any more, so it gives the turn back and gets one
    // of its own. That already holds its store, so nothing is carried over below.
    if (*turn_ == store_) *turn_ = {};
    turn_ = std::make_shared<QorDoc>(store_);
  }
  if (*turn_ && *turn_ != store_) Import::GoOn(*turn_, source.Store(), target_.Store());
  *turn_ = store_;
}

// Expects a record that has been through `KeepForReopening`, and leaves it without its references
// and waiting links.
void Copies::GoOn(Copies& old, Document& source) {
  hasOpenOthers_ = old.hasOpenOthers_;
  turn_ = old.turn_;
  TakeTurn(source);
  // Leads from a handle in the old opening to the same page in this one. Zero stands for a page
  // whose number is unknown, which is no longer there, or whose number belongs to a new object
  // now.
  auto const pageNow = [&](uint64_t page) {
    auto const number = old.pageNumbers_.find(page);
    QorObj const now = number == old.pageNumbers_.end() ? QorObj() : source.Store().FindByNumber(number->second);
    if (!now || IsNew(now)) return uint64_t{};
    pageNumbers_[now.value] = number->second;
    return now.value;
  };
  // Waiting links remember the number of their set, so it has to go on as well, or they would seem
  // to be of another one.
  number_ = old.number_;
  for (auto const& [page, copy] : old.newest_) {
    // Set even if no page is found again, so that `HavePages` still tells of the earlier copies.
    isReopened_ = true;
    if (uint64_t const now = pageNow(page)) newest_[now] = copy;
  }
  for (auto const& [page, neighbour] : old.neighbours_) {
    if (uint64_t const now = pageNow(page)) neighbours_[now] = neighbour;
  }
  for (auto const& [page, copy] : old.set_) {
    uint64_t const now = pageNow(page);
    if (!now) continue;
    set_[now] = copy;
    counted_[now] = true;
    pageCount_++;
  }
  // One field is enough to keep all of them apart: if the copy says "Anna" and the file now says
  // "Ben", neither fields nor references are taken over. Copies that have gone do not count.
  bool const areFilledInOtherwise = std::any_of(old.fields_.begin(), old.fields_.end(), [&](auto const& entry) {
    Field const& field = entry.second;
    QorObj const now = source.Store().FindByNumber(field.number);
    return IsDictionary(field.copy) && !AreEqual(GetEntry(now, Names::V), GetEntry(field.copy, Names::V));
  });
  if (!areFilledInOtherwise) {
    references_ = std::move(old.references_);
    for (auto const& [original, field] : old.fields_) {
      QorObj const now = source.Store().FindByNumber(field.number);
      if (now && !IsNew(now)) AddField(now, field.copy);
    }
  }
  for (auto const& [number, copy] : old.bookmarks_) {
    QorObj const now = source.Store().FindByNumber(number);
    // A number whose title has changed may stand for another bookmark now, so it is not joined to
    // the old copy.
    if (now && !IsNew(now) && !HasChanged(now, Names::Title)) AddBookmark(now, copy);
  }
  earlier_ = std::move(old.earlier_);
}

QorObj Copies::Find(Map const& map, QorObj object) {
  auto const found = map.find(object.value);
  return found != map.end() ? Alive(found->second) : QorObj();
}

// What the target has of the same file, also when it was saved as another one since.
QorObj Copies::FindOwn(QorObj object) const {
  FileStamp const& file = file_.Stamp();
  if (!file_ || !IsDictionary(object) || Document::Of(object).Source().stamp != file || IsNew(object)) return {};
  if (target_.Source().stamp == file) {
    bool const isSame = file.inode || file_.IsOpenAs(KnownFile(target_), target_);
    return isSame ? target_.Store().FindFormer(GetNumber(object)) : QorObj();
  }
  return file.inode && target_.FirstFile() == file ? target_.Store().FindFirst(GetNumber(object)) : QorObj();
}

// `AddPages` leaves an empty entry for a page that has not come yet, which counts as none here.
// The result may be a page that was removed since; `FindPage` looks for a twin in its place.
QorObj Copies::FindFormerPage(QorObj page) const {
  auto const found = newest_.find(page.value);
  return found != newest_.end() && found->second ? found->second : FindOwn(page);
}

QorObj Copies::FindPage(QorObj page) const {
  QorObj const copy = FindFormerPage(page);
  return IsDictionary(copy) ? copy : target_.Part<TwinPages>().FindFor(copy);
}

// The target's own objects count only as long as the number is 0. After that they belong to an
// earlier set, and would make each further page begin yet another one.
QorObj Copies::FindInSet(QorObj pageOrItem) const {
  QorObj const copy = Find(set_, pageOrItem);
  return copy || number_ ? copy : Alive(FindOwn(pageOrItem));
}

QorObj Copies::FindField(QorObj field) const {
  auto const found = fields_.find(field.value);
  return found != fields_.end() ? Alive(found->second.copy) : QorObj();
}

void Copies::AddField(QorObj field, QorObj copy) {
  fields_[field.value] = {copy, GetNumber(field), HashOfValue(GetEntry(field, Names::V))};
}

// Both have to differ. If "A" was copied and the source says "B" now, this is true while the copy
// still says "A", but false once the copy says "B" as well.
bool Copies::IsFilledInOtherwise(QorObj field) const {
  QorObj const copy = FindField(field), value = GetEntry(field, Names::V);
  if (!copy || HashOfValue(value) == fields_.at(field.value).value) return false;
  return HashOfValue(value) != HashOfValue(GetEntry(copy, Names::V));
}

void Copies::BeginFields() {
  fields_.clear();
  references_ = {};
}

bool Copies::BeginsSet(std::vector<QorObj> const& pages) const {
  return std::any_of(pages.begin(), pages.end(), [this](QorObj page) { return bool(FindInSet(page)); });
}

// `newest_`, `waiting_` and `earlier_` stay: links may still lead to pages of earlier sets, or
// wait for pages that those never got. The new number tells such links from later ones.
void Copies::BeginSet() {
  set_.clear();
  fields_.clear();
  bookmarks_.clear();
  pageCount_ = 0;
  counted_.clear();
  ids_.clear();
  list_ = 0;
  BeginTags();
  number_++;
}

// There must be a copy for each page, in the same order. `newest_` keeps an earlier copy until the
// new one is confirmed.
void Copies::AddPages(std::vector<QorObj> const& pages, std::vector<QorObj> const& copies) {
  if (BeginsSet(pages)) BeginSet();
  // Once it was saved, its objects are others than those of the file that it was opened from.
  if (!pages.empty() && Document::Of(pages.front()).Source().stamp != file_.Stamp()) file_ = {};
  if (!copies.empty()) {
    first_ = copies.front();
    last_ = copies.back();
  }
  for (size_t i = 0; i < pages.size(); i++) {
    // These entries are made here because `PageIsThere` must not throw: it looks them up without a
    // check and only fills them in.
    newest_.try_emplace(pages[i].value);
    counted_.try_emplace(pages[i].value);
    pageNumbers_[pages[i].value] = GetNumber(pages[i]);
    set_[pages[i].value] = copies[i];
  }
}

void Copies::PageIsThere(QorObj page) noexcept {
  // A page that was removed and comes again within the set is counted once.
  if (!std::exchange(counted_.find(page.value)->second, true)) pageCount_++;
  newest_.find(page.value)->second = set_.find(page.value)->second;
  waiting_.erase(page.value);
  earlier_.erase(pageNumbers_.find(page.value)->second);
}

// `before` and `after` are pages of the target. Between copies of pages 3 and 7, pages 4 to 5 go
// on, but 2 to 5 do not, as 3 is not before 2. One tagged neighbour is enough; without any, tags
// begin anew.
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

QorObj Copies::FindAt(Place place, Document& source) {
  QorObj const object = source.Store().FindByNumber(place.number);
  if (place.index < 0) return object;
  // Once the list has changed, the index may mean another annotation, so none is found.
  return HasChanged(object, Names::Annots) ? QorObj() : GetItem(GetEntry(object, Names::Annots), place.index);
}

// The links are noted as they are now, so the copy's entries must be complete before this. Any
// later difference counts as a change by somebody else.
void Copies::Wait(Owner owner, std::vector<QorObj> const& pages) {
  Links const links = LinksOf(owner.copy);
  auto const inList = inLists_.find(owner.original.value);
  Place const place = inList != inLists_.end() ? inList->second : Place{GetNumber(owner.original)};
  for (QorObj const page : pages) {
    pageNumbers_[page.value] = GetNumber(page);
    waiting_[page.value].push_back({owner, links, number_, isWithinOne_ || FindPage(page), place});
  }
}

void Copies::WaitAlike(Document& target, std::vector<Owner> const& copies) {
  std::unordered_map<uint64_t, QorObj> copyOf;
  for (Owner const& owner : copies) copyOf[owner.original.value] = owner.copy;
  auto const addTo = [&copyOf](auto& lists) {
    for (auto& [page, owners] : lists) {
      // Going backwards by index visits just those that were there before, while new ones are
      // added at the end. The entry is copied first because adding may move the list.
      for (size_t i = owners.size(); i-- > 0;) {
        Waiting waiting = owners[i];
        auto const copy = copyOf.find(waiting.owner.copy.value);
        if (copy == copyOf.end() || LinksOf(waiting.owner.copy) != waiting.links) continue;
        waiting.owner.copy = copy->second;
        waiting.links = LinksOf(copy->second);
        owners.push_back(std::move(waiting));
      }
    }
  };
  Sources& sources = target.Part<Sources>();
  for (auto const& [document, source] : sources.byDocument) {
    if (!source->isWithinOne_) addTo(source->waiting_), addTo(source->earlier_);
  }
  for (auto const& [place, source] : sources.closed) addTo(source->earlier_);
}

// An owner whose links already lead somewhere is not drawn into another set, but one that lacks
// its page takes it from any set. `BeginsSet` is asked here because `AddPages` has not raised the
// number yet.
std::vector<Copies::Owner> Copies::WaitingFor(std::vector<QorObj> const& pages) const {
  bool const beginsSet = BeginsSet(pages);
  std::vector<Owner> owners;
  std::unordered_set<uint64_t> seen;
  auto const add = [&](Waiting const& waiting, QorObj original) {
    QorObj const copy = waiting.owner.copy;
    bool const isOfOtherSet = beginsSet || waiting.set != number_;
    bool const isUnchanged = IsDictionary(original) && IsDictionary(copy) && LinksOf(copy) == waiting.links;
    // `seen` comes last, so that only accepted owners are noted. One that waits for two of these
    // pages is given once.
    if (isUnchanged && !(waiting.hasOther && isOfOtherSet) && seen.insert(copy.value).second) {
      owners.push_back({original, copy});
    }
  };
  for (QorObj const page : pages) {
    if (auto const found = waiting_.find(page.value); found != waiting_.end()) {
      for (Waiting const& waiting : found->second) add(waiting, waiting.owner.original);
    }
    if (auto const found = earlier_.find(GetNumber(page)); found != earlier_.end()) {
      Document& source = Document::Of(page);
      // The noted original belongs to an earlier opening, so it is looked up again by its place in
      // this one.
      for (Waiting const& waiting : found->second) add(waiting, FindAt(waiting.place, source));
    }
  }
  return owners;
}
