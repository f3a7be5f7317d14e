#include "engine/structure/insertion.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/page_additions.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"
#include "engine/structure/actions.h"
#include "engine/structure/bookmarks.h"
#include "engine/structure/copied_press.h"
#include "engine/structure/copied_scripts.h"
#include "engine/structure/copies.h"
#include "engine/structure/corrected_page.h"
#include "engine/structure/destinations.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/layers.h"
#include "engine/structure/moved_tags.h"
#include "engine/structure/page_removal.h"
#include "engine/structure/page_resources.h"
#include "engine/structure/replaced_fields.h"
#include "engine/structure/same_pages.h"
#include "engine/structure/signatures.h"
#include "engine/structure/tag_copies.h"
#include "engine/structure/tag_order.h"
#include "engine/structure/tag_removal.h"
#include "engine/structure/twin_pages.h"

namespace {

constexpr int kMostLevels = 100;

std::vector<Atom> Keys(QorObj dictionary) {
  std::vector<Atom> keys;
  EnumerateEntries(dictionary, [&keys](QorObj key, QorObj) {
    keys.push_back(GetName(key));
    return true;
  });
  return keys;
}

class Copying {
 public:
  // Pages that do not come along may have the same number in the target for a copy, unless some were copied before.
  enum class Others : bool { HaveNoCopy, HaveSameNumber };

  Copying(Document& source, Document& target, Others others = Others::HaveNoCopy)
      : source_(source),
        target_(target),
        store_(target.Store().Handle()),
        others_(others),
        copies_(&source == &target ? nullptr : &Copies::Between(source, target)),
        linked_(copies_),
        references_(copies_ ? copies_->References() : own_),
        theirDamage_(source.Store(), Damage::Accept),
        ourDamage_(target.Store(), Damage::Accept) {
    if (!copies_) return;
    import_.emplace(source.Store(), target.Store());
    import_->LeaveOutAnnotations();
    noLosses_.emplace(source.Store());
    isInSet_ = true;
  }

  // ---- First, all that is copied gets its new object, so that references among them are kept ------------------------

  // Copies within one document. Those beside them that came before are copies of the same deck.
  void JoinCopiesBeside(QorObj before, QorObj after, std::vector<QorObj> const& pages) {
    if (copies_) return;
    linked_ = &Copies::Between(source_, target_);
    if (!linked_->IsBeside(before, after) || linked_->BeginsSet(pages)) linked_->BeginSet();
  }

  // Before their copies are added: fields of the target that go on with those of the pages.
  void JoinFieldsOf(std::vector<QorObj> const& replaced, std::vector<QorObj> const& pages) {
    joined_ = FindFieldsOfReplaced(source_, pages, target_, replaced);
    if (!copies_ || !joined_.empty()) return;
    joined_ = target_.Part<LostFormPages>().FindFieldsFor(source_, pages);
    bool const isWhole = replaced.empty() && static_cast<int32_t>(pages.size()) == source_.Part<Pages>().Count();
    if (isWhole && joined_.empty()) joined_ = FindFieldsOfSameForm(source_, pages, target_);
  }

  // The copies stay as they are until Finish.
  void AddPages(std::vector<QorObj> const& pages, std::vector<QorObj> const& copies, WithAnnotations withAnnotations) {
    if (import_) source_.Part<Pages>().MissLostTree();
    isInSet_ = copies_ && !copies_->BeginsSet(pages);
    if (copies_ && !isInSet_) {
      copies_->LeaveSet();
      references_ = {};
    }
    if (isInSet_ && withAnnotations == WithAnnotations::Yes && AreFilledInOtherwise(pages)) copies_->BeginFields();
    for (size_t i = 0; i < pages.size(); i++) {
      if (!IsDictionary(pages[i])) Fail(EngineError::Damaged);
      Map(pages[i], copies[i]);
      pages_.push_back({pages[i], copies[i], NewDictionary(store_), {}});
      if (withAnnotations == WithAnnotations::No) continue;
      QorObj const annotations = GetEntry(pages[i], Names::Annots);
      for (int32_t j = 0; j < CountItems(annotations); j++) {
        QorObj const original = GetItem(annotations, j);
        if (copies_ && !IsIndirect(original)) copies_->AddInList(original, pages[i], j);
        if (QorObj const annotation = AddAnnotation(original, copies[i], Popup::Follow)) {
          pages_.back().annotations.push_back(annotation);
        }
      }
    }
    if (!linked_) return;
    for (Copies::Owner const& owner : linked_->WaitingFor(pages)) mended_.push_back({owner, NewDictionary(store_)});
  }

  // A corrected page comes alone. It means the pages here that show the same, or else those that its old version led
  // to.
  void KeepNeighbours(std::vector<QorObj> const& replaced, int32_t distance) {
    if (!copies_) return;
    Pages &theirs = source_.Part<Pages>(), &ours = target_.Part<Pages>();
    SamePages const pages(source_, target_);
    CorrectedPage::Distances const distances{distance, ours.Count() - theirs.Count()};
    for (size_t i = 0; i < replaced.size(); i++) {
      std::vector<int32_t> const numbers = NumbersOfTargets(source_, pages_[i].from),
                                 old = NumbersOfTargets(target_, replaced[i]);
      CorrectedPage const page(theirs.IndexOf(pages_[i].from), theirs.Count(), distances, old, numbers);
      CorrectedPage::Pages const same = FindSame(numbers, replaced, distance);
      bool const isTranslated = numbers == old && theirs.Count() == ours.Count();
      bool const isCorrected =
          isTranslated || !pages.AreUnlike(theirs.IndexOf(pages_[i].from), ours.IndexOf(replaced[i]));
      for (auto const& [there, here] : isCorrected ? page.FindNeighbours(same) : same) {
        if (there < 0 || there >= theirs.Count() || Mapped(theirs.At(there))) continue;
        bool const hasOnlyItsPlace = !same.count(there);  // where a page of another document may stand
        if (hasOnlyItsPlace && pages.IsAnother(there, here)) continue;
        if (hasOnlyItsPlace && !isTranslated && pages.AreUnlike(there, here)) continue;
        neighbours_[theirs.At(there).value] = ours.At(here);
      }
    }
  }

  // Links of a page that was saved alone lead nowhere since. Where it comes back with most of its text, they lead
  // where those of the old one did. Stamps amid the lines and redactions part some of its words.
  void KeepLinksOf(std::vector<QorObj> const& replaced) {
    if (!copies_) return;
    SamePages const pages(source_, target_);
    for (size_t i = 0; i < replaced.size(); i++) {
      std::vector<std::pair<QorObj, Box>> lost;
      for (QorObj const link : pages_[i].annotations) {
        if (!IsLink(link) || HasEntry(link, Names::A) || HasEntry(link, Names::Dest)) continue;
        if (std::optional<Box> const box = ReadBox(GetEntry(link, Names::Rect))) lost.push_back({link, *box});
      }
      if (lost.empty()) continue;
      if (!pages.HasMostText(source_.Part<Pages>().IndexOf(pages_[i].from), target_.Part<Pages>().IndexOf(replaced[i])))
        continue;
      EnumerateItems(GetEntry(replaced[i], Names::Annots), [&](QorObj old) {
        std::optional<Box> const box = IsLink(old) ? ReadBox(GetEntry(old, Names::Rect)) : std::nullopt;
        QorObj const place = box ? DestinationOf(target_, old) : QorObj();
        if (IsNull(place)) return true;
        for (auto const& [link, itsBox] : lost) {
          if (HasEntry(link, Names::Dest) || !AreAlike(*box, itsBox)) continue;
          PutEntry(link, Names::Dest, ::Copy(place, store_, Indirect::No));
        }
        return true;
      });
    }
  }

  // What stayed the same since an older edition came is there already.
  void FindInOtherEdition() {
    if (!copies_ || !Copies::HaveOtherEdition(source_, target_)) return;
    Pages &theirs = source_.Part<Pages>(), &ours = target_.Part<Pages>();
    SamePages const same(source_, target_);
    for (NewPage const& page : pages_) {
      for (int32_t const number : NumbersOfTargets(source_, page.from)) {
        QorObj const other = number < 0 ? QorObj() : theirs.At(number);
        if (!other || Mapped(other) || copies_->FindPage(other) || neighbours_.count(other.value)) continue;
        int32_t const here = same.FindUnchanged(number);
        neighbours_[other.value] = here < 0 ? QorObj() : ours.At(here);
      }
    }
  }

  // ---- Then their entries follow ------------------------------------------------------------------------------------

  void CopyEntries(Progress& progress) {
    // Fields that stay behind would come along with what refers to them, and bring their whole form.
    if (import_ && !(annotations_.empty() && mended_.empty())) import_->LeaveOut(AllFields(source_));
    if (import_) PageResources::takeOnlyUsed(source_, Originals(), *import_);
    int32_t done = 0;
    for (NewPage const& page : pages_) {
      CopyPage(page);
      progress.Reach(++done);
    }
    for (NewAnnotation const& annotation : annotations_) CopyAnnotation(annotation);
    for (CopiedField const& field : parents_) CopyParentField(field);
    for (auto const& [owner, links] : mended_) CopyLinks(owner.original, links, owner.copy);
  }

  // Fields that came before them get kids, too, and so outlive replaced ones. So do those that damaged files leave out.
  void JoinFields() {
    for (CopiedField const& field : Fields()) {
      QorObj const parent = GetEntry(field.to, Names::Parent);
      if (above_.count(parent.value) && !listed_.count(field.to.value))
        Append(NeedArray(store_, parent, Names::Kids), field.to);
    }
  }

  // They are read where the pages are in the target: from `index` to `end`, counted before those that come.
  void CopyTags(int32_t index, int32_t end) {
    if (pages_.empty() || !TagRoot(source_)) return;
    MovedTags& order = target_.Part<MovedTags>();
    MovedTags::Gap const gap = order.FindGap(index, end);
    if (copies_) {
      Pages& pages = source_.Part<Pages>();
      int32_t const first = pages.IndexOf(pages_.front().from), last = first + static_cast<int32_t>(pages_.size()) - 1;
      if (!copies_->DoTagsGoOn(gap.before, first, last, gap.after)) copies_->BeginTags();
    }
    if (import_) source_.Part<PageTags>().ReadNear(Originals());
    tags_.emplace(
        source_, target_, [this](QorObj object) { return Bring(object); }, isInSet_ ? copies_ : nullptr);
    for (NewPage const& page : pages_) tags_->AddPage(page.from, page.to, page.entries);
    for (NewAnnotation const& annotation : annotations_) {
      if (!annotation.isSignature) tags_->AddObject(annotation.from, annotation.to);
    }
    tags_->Copy(gap);
    order.AfterPlacing(NewPages(), gap);
    if (pages_.size() == 1) return;
    if (index != end) return tags_->PutInOrder();
    order.WithComing(NewPages(), index, [this] { tags_->PutInOrder(); });
  }

  // ---- And the document learns of them ------------------------------------------------------------------------------

  void Finish() {
    for (NewPage const& page : pages_) {
      for (Atom const key : Keys(page.entries)) MoveEntry(page.entries, page.to, key);
      Destroy(page.entries);
    }
    for (auto const& [owner, links] : mended_) {
      for (Atom const key : Copies::kLinks) MoveEntry(links, owner.copy, key);
      Destroy(links);
    }
    std::unordered_map<uint64_t, QorObj> locks;  // thousands of fields may share one
    for (CopiedField const& field : Fields()) {  // those that a signature locks are told by names, too
      static Atom const key = MakeAtom("Lock");
      QorObj const lock = GetEntry(field.to, key);
      if (!IsDictionary(lock)) continue;
      auto const [own, isFirst] = locks.emplace(lock.value, QorObj());
      if (isFirst) references_.Add(own->second = Copy(lock, store_, Indirect::Yes));
      PutEntry(field.to, key, own->second);
    }
    references_.Follow(
        AddFields(source_, target_, Fields(), references_, [this](QorObj object) { return Bring(object); }));
    std::vector<QorObj> notes;
    for (NewAnnotation const& annotation : annotations_) {
      if (!IsWidget(annotation.to) && HasEntry(annotation.to, Names::DA)) notes.push_back(annotation.to);
    }
    BringFontsOfNotes(source_, target_, std::move(notes), [this](QorObj object) { return Bring(object); });
    auto const shows = AsksForLooks(source_) ? CopiedFields::Shows::OlderValue : CopiedFields::Shows::Value;
    for (NewAnnotation const& annotation : annotations_) {
      if (IsWidget(annotation.to)) target_.Part<CopiedFields>().Add(annotation.to, shows);
    }
    if (!import_) return TellNewResources();
    target_.Part<LostFormPages>().Remove(source_, Originals());
    AddCopiedLayers(source_, target_);
    if (target_.Part<Pages>().Count()) return;  // a press gives all pages other colors
    BringPress(source_, target_);
    QorObj const catalog = target_.Store().Catalog();
    if (!HasEntry(catalog, Names::Lang)) {
      PutEntry(catalog, Names::Lang, Bring(GetEntry(source_.Store().Catalog(), Names::Lang)));
    }
  }

  // For the pages that come next.
  void Remember() {
    if (!linked_) return;
    linked_->AddPages(Originals(), NewPages());
    for (auto const& [owner, missing] : std::exchange(incomplete_, {})) linked_->Wait(owner, missing);
    if (!copies_) {
      std::vector<Copies::Owner> owners;
      for (NewAnnotation const& annotation : annotations_) owners.push_back({annotation.from, annotation.to});
      return Copies::WaitAlike(target_, owners);
    }
    for (auto const& [page, neighbour] : neighbours_) copies_->AddNeighbour({page}, neighbour);
    for (CopiedField const& field : parents_) copies_->AddField(field.from, field.to);
    if (tags_) tags_->Remember(*copies_);
  }

  void NotePages() {
    for (NewPage const& page : pages_) {
      target_.Part<CopiedPages>().originals[page.to.value] = import_ ? QorObj() : page.from;
      TwinPages& twins = target_.Part<TwinPages>();
      copies_ ? twins.Add(page.to, copies_->FindFormerPage(page.from)) : twins.AddCopy(page.to, page.from);
      if (copies_) twins.TakeLinks(page.to, copies_->FindNeighbour(page.from));
      PagesWithLosses& losses = source_.Part<PagesWithLosses>();
      if (losses.all.count(page.from.value)) target_.Part<PagesWithLosses>().Add(page.to, losses.own[page.from.value]);
    }
  }

  void PagesAreThere() noexcept {
    for (size_t i = 0; linked_ && i < pages_.size(); i++) linked_->PageIsThere(pages_[i].from);
  }

 private:
  struct NewPage {
    QorObj from, to;
    QorObj entries;
    std::vector<QorObj> annotations;
  };
  struct NewAnnotation {
    QorObj from, to;
    QorObj page;
    bool isSignature;
  };

  // New values for the links of a copy that has waited for pages.
  struct MendedLinks {
    Copies::Owner owner;
    QorObj links;
  };
  struct IncompleteLinks {
    Copies::Owner owner;
    std::vector<QorObj> missing;  // pages
  };

  // Of the pages that the links of a page lead to; -1: nowhere.
  static std::vector<int32_t> NumbersOfTargets(Document& document, QorObj page) {
    Pages& pages = document.Part<Pages>();
    std::vector<int32_t> numbers;
    ForEachLinkOn(page, [&](QorObj owner, Atom key) {
      QorObj const destination = GetEntry(owner, key);
      if (IsNull(destination)) return true;
      QorObj const target = PageOf(pages, ResolveDestination(document, destination));
      numbers.push_back(target ? pages.IndexOf(target) : -1);
      return true;
    });
    return numbers;
  }

  static bool IsLink(QorObj annotation) { return GetName(GetEntry(annotation, Names::Subtype)) == Names::Link; }

  static bool AreAlike(Box const& a, Box const& b) {
    constexpr double kRounding = 0.5;  // by programs that wrote the page
    return std::max({std::abs(a.left - b.left), std::abs(a.bottom - b.bottom), std::abs(a.right - b.right),
                     std::abs(a.top - b.top)}) <= kRounding;
  }

  // Pages that do not come along, with those that say the same in the target. Some are about to be replaced there.
  CorrectedPage::Pages FindSame(std::vector<int32_t> const& numbers, std::vector<QorObj> const& replaced,
                                int32_t distance) {
    Pages &theirs = source_.Part<Pages>(), &ours = target_.Part<Pages>();
    SamePages const pages(source_, target_);
    CorrectedPage::Pages same;
    for (int32_t const number : std::set<int32_t>(numbers.begin(), numbers.end())) {
      QorObj const page = number < 0 ? QorObj() : theirs.At(number);
      if (!page || Mapped(page)) continue;
      QorObj const copy = copies_->FindPage(page);
      int32_t const here = copy ? ours.IndexOf(copy) : pages.Find(number, number + distance);
      if (here < 0 || std::find(replaced.begin(), replaced.end(), ours.At(here)) != replaced.end()) continue;
      same[number] = here;
      distance = here - number;
    }
    return same;
  }

  std::vector<CopiedField> Fields() const {
    std::vector<CopiedField> fields = parents_;
    for (NewAnnotation const& annotation : annotations_) {
      if (IsWidget(annotation.to)) fields.push_back({annotation.from, annotation.to});
    }
    return fields;
  }

  std::vector<QorObj> Originals() const {
    std::vector<QorObj> pages;
    for (NewPage const& page : pages_) pages.push_back(page.from);
    return pages;
  }

  std::vector<QorObj> NewPages() const {
    std::vector<QorObj> pages;
    for (NewPage const& page : pages_) pages.push_back(page.to);
    return pages;
  }

  void TellNewResources() {
    for (NewPage const& page : pages_) {
      QorObj const resources = GetEntry(page.to, Names::Resources);
      if (IsIndirect(resources) && resources != source_.Part<Pages>().Attribute(page.from, Names::Resources)) {
        PageResources::addCopy(target_, resources);
      }
    }
  }

  // The object itself moves, not a copy.
  static void MoveEntry(QorObj from, QorObj to, Atom key) {
    QorObj const value = GetEntry(from, key);
    RemoveEntry(from, key);
    PutEntry(to, key, value);
  }

  static bool IsWidget(QorObj annotation) { return GetName(GetEntry(annotation, Names::Subtype)) == Names::Widget; }

  void Map(QorObj from, QorObj to) {
    mapped_[from.value] = to;
    if (import_ && IsIndirect(from)) import_->Map(from, to);
  }

  // For somebody else than the field of the same name that came before. Both have no parent.
  bool IsFilledInOtherwise(QorObj field) const {
    RenamedField const* const twin = references_.Find(GetText(field, Names::T));
    QorObj const value = twin ? GetEntry(twin->field, Names::V) : QorObj();
    return !IsNull(value) && HasChanged(field, Names::V) && !AreEqual(value, GetEntry(field, Names::V));
  }

  // Fields that would go on with those of pages that came before their values.
  bool AreFilledInOtherwise(std::vector<QorObj> const& pages) const {
    std::unordered_set<uint64_t> seen;
    for (QorObj const widget : WidgetsOn(source_, pages)) {
      QorObj field = FieldAbove(widget);
      if (!field && IsFilledInOtherwise(widget)) return true;
      while (IsDictionary(field) && seen.insert(field.value).second) {
        if (copies_->IsFilledInOtherwise(field)) return true;
        field = FieldAbove(field);
      }
    }
    return false;
  }

  // Null for what is not copied.
  QorObj Mapped(QorObj from) const {
    auto const found = mapped_.find(from.value);
    return found == mapped_.end() ? QorObj() : found->second;
  }

  enum class Popup : bool { Leave, Follow };
  QorObj AddAnnotation(QorObj from, QorObj page, Popup popup) {
    if (!IsDictionary(from)) return {};
    if (QorObj const known = Mapped(from)) return known;
    // A signature says nothing about another file. What remains is its picture.
    bool const isSignature = IsWidget(from) && IsSigned(from);
    if (isSignature && !HasEntry(from, Names::AP)) return {};
    QorObj const to = NewDictionary(store_, Indirect::Yes);
    Map(from, to);
    annotations_.push_back({from, to, page, isSignature});
    if (popup == Popup::Follow) AddAnnotation(GetEntry(from, Names::Popup), page, Popup::Leave);
    if (IsWidget(from) && !isSignature) {
      QorObj parent = FieldAbove(from);
      for (int level = 0; level < kMostLevels && IsDictionary(parent) && !Mapped(parent); level++) {
        auto const joined = joined_.find(parent.value);
        QorObj const known = joined != joined_.end() ? joined->second : QorObj();
        if (QorObj const copy = !known && isInSet_ ? copies_->FindField(parent) : known) {
          Map(parent, copy);
          above_.insert(copy.value);
          break;
        }
        parents_.push_back({parent, NewDictionary(store_, Indirect::Yes)});
        above_.insert(parents_.back().to.value);
        Map(parent, parents_.back().to);
        parent = FieldAbove(parent);
      }
    }
    return to;
  }

  // ---- Values -------------------------------------------------------------------------------------------------------

  // What stands for an object in the target. Within one document, objects are shared.
  QorObj Bring(QorObj object) {
    if (import_) return import_->Bring(object);
    if (auto const found = mapped_.find(object.value); found != mapped_.end()) return found->second;
    if (IsIndirect(object) || !(IsArray(object) || IsDictionary(object))) return object;
    QorObj const copy = IsArray(object) ? NewArray(store_) : NewDictionary(store_);
    EnumerateEntries(object, [&](QorObj key, QorObj value) {
      if (IsArray(object)) {
        Append(copy, Bring(value));
      } else {
        PutEntry(copy, GetName(key), Bring(value));
      }
      return true;
    });
    return copy;
  }

  void CopyOthers(QorObj from, QorObj to, std::vector<Atom> const& except) {
    EnumerateEntries(from, [&](QorObj name, QorObj value) {
      Atom const key = GetName(name);
      if (std::find(except.begin(), except.end(), key) == except.end()) PutEntry(to, key, Bring(value));
      return true;
    });
  }

  // ---- Links --------------------------------------------------------------------------------------------------------

 public:
  // Null when the page that it leads to has no copy.
  QorObj BringDestination(QorObj destination) {
    QorObj const place = ResolveDestination(source_, destination);
    QorObj const page = PageOf(source_.Part<Pages>(), place);
    QorObj newPage = Mapped(page);
    if (!newPage) newPage = FindOlderCopy(page);
    // The numbers of pages change when the copies come.
    if (!newPage && !import_ && TypeOf(GetItem(destination, 0)) == ObjectType::Integer) newPage = page;
    if (!newPage && import_) return {};
    // A page that has gone may come again.
    if (!newPage) return IsIndirect(destination) ? destination : ::Copy(destination, store_, Indirect::No);
    QorObj const copy = NewArray(store_);
    InsertItem(copy, 0, newPage);
    for (int32_t i = 1; i < CountItems(place); i++) InsertItem(copy, i, Bring(GetItem(place, i)));
    return copy;
  }

  // An action, or an array of them. Null for one that would lead nowhere.
  QorObj BringAction(QorObj action, int level = 0) {
    if (level > kMostLevels) return {};
    if (IsArray(action)) {
      QorObj const copy = NewArray(store_);
      for (int32_t i = 0; i < CountItems(action); i++) {
        QorObj const item = GetItem(action, i);
        QorObj const newItem = IsDictionary(item) ? BringAction(item, level + 1) : QorObj();
        if (!IsNull(newItem)) Append(copy, newItem);
      }
      return CountItems(copy) ? copy : QorObj();
    }
    if (!IsDictionary(action)) return {};
    // Actions may lead back to themselves, or to others in many ways.
    auto const [known, isNew] = actions_.try_emplace(action.value);
    if (!isNew) {
      for (QorObj const page : known->second.missing) Miss(page);
      return known->second.copy;
    }
    std::vector<QorObj> const missingBefore = std::exchange(missing_, {});
    QorObj const copy = CopyAction(action, level);
    actions_[action.value] = {copy, missing_};
    for (QorObj const page : missingBefore) Miss(page);
    return copy;
  }

  // Of an annotation, a field, a page or a bookmark. They may stand elsewhere at first.
  void CopyLinks(QorObj from, QorObj links, QorObj to) {
    missing_.clear();
    for (Atom const key : {Names::A, Names::PA}) PutEntry(links, key, BringAction(GetEntry(from, key)));
    PutEntry(links, Names::Dest, BringDestination(GetEntry(from, Names::Dest)));
    if (QorObj const triggers = GetEntry(from, Names::AA); IsDictionary(triggers)) {
      QorObj const copy = NewDictionary(store_);
      EnumerateEntries(triggers, [&](QorObj name, QorObj action) {
        PutEntry(copy, GetName(name), BringAction(action));
        return true;
      });
      PutEntry(links, Names::AA, copy);
    }
    // Scripts of fields know the new names of these only now.
    if (!missing_.empty() && (copies_ || !IsWidget(from))) incomplete_.push_back({{from, to}, missing_});
  }

 private:
  QorObj CopyAction(QorObj action, int level) {
    QorObj const next = GetEntry(action, Names::Next);
    QorObj destination;
    if (GetName(GetEntry(action, Names::S)) == Names::GoTo) {
      destination = BringDestination(GetEntry(action, Names::D));
      if (IsNull(destination)) return InOne(BringAction(next, level + 1));
    }
    QorObj const copy = NewDictionary(store_, IsIndirect(action) ? Indirect::Yes : Indirect::No);
    actions_[action.value].copy = copy;
    // The structure of a document stays behind.
    CopyOthers(action, copy, {Names::Next, import_ ? Names::SD : Names::Next});
    if (import_) KeepAddresses(copy, source_);
    PutEntry(copy, Names::Next, BringAction(next, level + 1));
    if (destination) PutEntry(copy, Names::D, destination);
    if (static Atom const script = MakeAtom("JS"); HasEntry(copy, script)) {
      if (!scripts_) scripts_.emplace(source_, target_, references_);
      scripts_->Complete(copy);
    }
    references_.Add(copy);
    return copy;
  }

  // One action in place of several: the first of them, which the others follow.
  QorObj InOne(QorObj actions) {
    if (!IsArray(actions)) return actions;
    QorObj const first = Copy(GetItem(actions, 0), store_, Indirect::No), next = GetEntry(first, Names::Next);
    QorObj const others = NewArray(store_);
    if (IsDictionary(next)) Append(others, next);
    for (int32_t i = 0; i < CountItems(next); i++) Append(others, GetItem(next, i));
    for (int32_t i = 1; i < CountItems(actions); i++) Append(others, GetItem(actions, i));
    PutEntry(first, Names::Next, CountItems(others) ? others : QorObj());
    references_.Add(first);
    return first;
  }

  // What stands in the target for a page of the source that does not come along.
  QorObj FindOlderCopy(QorObj page) {
    if (!linked_ || !page) return {};
    if (!copies_) {
      QorObj const copy = linked_->FindInSet(page);
      if (!copy) Miss(page);
      return copy;
    }
    QorObj const copy = copies_->FindPage(page);
    if (!copy || !isInSet_ || !copies_->FindInSet(page)) Miss(page);
    if (auto const found = neighbours_.find(page.value); !copy && found != neighbours_.end()) return found->second;
    if (QorObj const neighbour = copies_->FindNeighbour(page); !copy && neighbour) return neighbour;
    if (copy || others_ == Others::HaveNoCopy || Copies::HaveComeTo(target_)) return copy;
    Pages& pages = target_.Part<Pages>();
    int32_t const index = source_.Part<Pages>().IndexOf(page);
    return index >= 0 && index < pages.Count() ? pages.At(index) : QorObj();
  }

  void Miss(QorObj page) {
    constexpr size_t kMost = 10;  // nobody needs more in one chain of actions
    if (missing_.size() < kMost && std::find(missing_.begin(), missing_.end(), page) == missing_.end()) {
      missing_.push_back(page);
    }
  }

  void CopyWithLinks(QorObj from, QorObj entries, QorObj to, std::vector<Atom> except) {
    except.insert(except.end(), std::begin(Copies::kLinks), std::end(Copies::kLinks));
    CopyOthers(from, entries, except);
    CopyLinks(from, entries, to);
  }

  // ---- Pages, annotations, fields -----------------------------------------------------------------------------------

  void CopyPage(NewPage const& page) {
    CopyWithLinks(page.from, page.entries, page.to,
                  {Names::Type, Names::Parent, Names::Annots, Names::B, Names::DPart, Names::StructParents});
    Pages& pages = source_.Part<Pages>();
    for (Atom const key : Pages::kInheritable) {
      if (HasEntry(page.from, key)) continue;
      QorObj const value = pages.Attribute(page.from, key);
      if (IsDictionary(value) && !IsIndirect(value)) {
        QorObj& copy = inherited_[value.value];
        if (!copy) copy = import_ ? import_->Copy(value, Indirect::Yes) : Copy(value, store_, Indirect::Yes);
        PutEntry(page.entries, key, copy);
      } else {
        PutEntry(page.entries, key, Bring(value));
      }
    }
    if (page.annotations.empty()) return;
    QorObj const annotations = NewArray(store_);
    for (QorObj const annotation : page.annotations) Append(annotations, annotation);
    PutEntry(page.entries, Names::Annots, annotations);
  }

  void CopyAnnotation(NewAnnotation const& annotation) {
    auto const& [from, to, page, isSignature] = annotation;
    PutEntry(to, Names::P, page);
    if (isSignature) {
      PutEntry(to, Names::Type, NewName(store_, Names::Annot));
      PutEntry(to, Names::Subtype, NewName(store_, Names::Stamp));
      for (Atom const key : {Names::Rect, Names::AP, Names::F, Names::OC}) {
        PutEntry(to, key, Bring(GetEntry(from, key)));
      }
      return;
    }
    CopyWithLinks(from, to, to, {Names::P, Names::Parent, Names::Popup, Names::IRT, Names::StructParent});
    PutEntry(to, Names::Parent, Mapped(FieldAbove(from)));
    for (Atom const key : {Names::Popup, Names::IRT}) PutEntry(to, key, Mapped(GetEntry(from, key)));
  }

  void CopyParentField(CopiedField const& field) {
    auto const& [from, to] = field;
    CopyWithLinks(from, to, to, {Names::Kids, Names::Parent});
    PutEntry(to, Names::Parent, Mapped(FieldAbove(from)));
    QorObj const kids = GetEntry(from, Names::Kids), newKids = NewArray(store_);
    for (int32_t i = 0; i < CountItems(kids); i++) {
      QorObj const kid = Mapped(GetItem(kids, i));
      if (kid && listed_.insert(kid.value).second) Append(newKids, kid);
    }
    PutEntry(to, Names::Kids, newKids);
  }

  Document& source_;
  Document& target_;
  QorDoc const store_;
  Others const others_;
  Copies* const copies_;  // null within one document
  Copies* linked_;        // those that links lead to; null: none but what comes now
  FieldReferences own_;
  FieldReferences& references_;
  Tolerance const theirDamage_, ourDamage_;

  std::optional<Import> import_;  // none within one document
  std::optional<NoLosses> noLosses_;
  bool isInSet_ = false;  // the pages go on with the present set of copies

  std::unordered_map<uint64_t, QorObj> mapped_;
  struct Action {
    QorObj copy;
    std::vector<QorObj> missing;  // pages that it, or one behind it, leads to
  };
  std::unordered_map<uint64_t, Action> actions_;
  std::optional<CopiedScripts> scripts_;
  std::vector<QorObj> missing_;                     // the same of what is being copied
  std::unordered_map<uint64_t, QorObj> inherited_;  // shared by pages that inherit the same

  // Pages of another edition: those beside replaced ones, or the same ones, by those of the source.
  std::unordered_map<uint64_t, QorObj> neighbours_;
  std::vector<NewPage> pages_;
  std::vector<NewAnnotation> annotations_;
  std::vector<CopiedField> parents_;             // fields above widgets
  std::unordered_map<uint64_t, QorObj> joined_;  // fields in the target, by those of the source that they stand for
  std::unordered_set<uint64_t> above_;           // the same, and those that were copied before
  std::unordered_set<uint64_t> listed_;          // fields that they have among their kids
  std::optional<TagCopies> tags_;
  std::vector<IncompleteLinks> incomplete_;
  std::vector<MendedLinks> mended_;
};

std::vector<QorObj> PagesOf(SourcePages const& source) {
  std::vector<QorObj> pages;
  for (int32_t i = 0; i < source.count; i++) pages.push_back(source.document.Part<Pages>().At(source.first + i));
  return pages;
}

// Now, since what parts write later would be undone when the copying fails.
void Settle(SourcePages const& source, Document& target) {
  source.document.Settle(Purpose::Copying);
  target.Settle(Purpose::Reading);
  std::vector<QorObj> const pages = PagesOf(source);
  // Where errors are suppressed, an empty page takes the place of one that the file has lost.
  if (!std::all_of(pages.begin(), pages.end(), IsDictionary)) source.document.Part<Pages>().PutInOrder();
}

}  // namespace

void InsertPages(Document& target, int32_t index, SourcePages const& source, WithAnnotations withAnnotations,
                 WithBookmarks withBookmarks, Progress& progress) {
  Settle(source, target);
  PageAdditions const additions(source.document, PagesOf(source));
  Undo undo{target.Store()};
  Copying copying(source.document, target);
  std::vector<QorObj> copies;
  for (int32_t i = 0; i < source.count; i++) {
    copies.push_back(NewDictionary(target.Store().Handle(), Indirect::Yes));
  }
  Pages& pages = target.Part<Pages>();
  copying.JoinCopiesBeside(index ? pages.At(index - 1) : QorObj(), index < pages.Count() ? pages.At(index) : QorObj(),
                           PagesOf(source));
  if (withAnnotations == WithAnnotations::Yes) copying.JoinFieldsOf({}, PagesOf(source));
  copying.AddPages(PagesOf(source), copies, withAnnotations);
  if (withAnnotations == WithAnnotations::Yes) copying.FindInOtherEdition();
  copying.CopyEntries(progress);
  undo.IncludeChanges();
  copying.JoinFields();
  copying.CopyTags(index, index);
  copying.Finish();
  copying.Remember();
  copying.NotePages();
  pages.Insert(index, copies);
  copying.PagesAreThere();
  if (withBookmarks == WithBookmarks::Yes) CopyBookmarks(source, target);
  undo.IsDone();
}

namespace {

// Pages that are both copied and replaced.
void ReplaceOverlapping(Document& document, int32_t start, SourcePages const& source, WithAnnotations withAnnotations,
                        Progress& progress) {
  int32_t const end = document.Part<Pages>().Count();
  Copies::Between(document, document).BeginSet();  // they stay apart from copies that were added there
  InsertPages(document, end, source, withAnnotations, WithBookmarks::No, progress);
  struct Guests {
    Document& document;
    SourcePages const pages;
    ~Guests() {
      Attempt([this] {
        RemoveTracesOf(PagesOf(pages), document, AnnotationTags::Go);
        document.Part<Pages>().Delete(pages.first, pages.count);
      });
    }
  } const guests{document, {document, end, source.count}};
  Progress silent({}, {}, {}, {}, source.count);
  ReplacePages(document, start, guests.pages, withAnnotations, silent);
}

}  // namespace

void ReplacePages(Document& target, int32_t start, SourcePages const& source, WithAnnotations withAnnotations,
                  Progress& progress) {
  if (&source.document == &target && std::abs(start - source.first) < source.count) {
    return ReplaceOverlapping(target, start, source, withAnnotations, progress);
  }
  Settle(source, target);
  target.Part<Pages>().PutInOrder();
  PageAdditions const additions(source.document, PagesOf(source));
  std::vector<QorObj> const pages = PagesOf({target, start, source.count});
  for (QorObj const page : pages) {
    if (!IsDictionary(page)) Fail(EngineError::BadPage);
  }
  Undo undo{target.Store()};
  Copying copying(source.document, target);
  if (withAnnotations == WithAnnotations::Yes) copying.JoinFieldsOf(pages, PagesOf(source));
  copying.AddPages(PagesOf(source), pages, withAnnotations);
  copying.KeepNeighbours(pages, start - source.first);
  copying.CopyEntries(progress);
  copying.KeepLinksOf(pages);
  undo.IncludeChanges();
  copying.JoinFields();

  RemoveTracesOf(pages, target, withAnnotations == WithAnnotations::Yes ? AnnotationTags::Go : AnnotationTags::Stay);
  for (QorObj const page : pages) {
    for (Atom const key : Keys(page)) {
      bool const stays = key == Names::Type || key == Names::Parent ||
                         (key == Names::Annots && withAnnotations == WithAnnotations::No);
      if (!stays) RemoveEntry(page, key);
    }
  }
  copying.CopyTags(start, start + source.count);
  copying.Finish();
  for (QorObj const page : pages) target.Part<Pages>().StopInheriting(page);
  copying.Remember();
  copying.NotePages();
  undo.IsDone();
  copying.PagesAreThere();
  for (QorObj const page : pages) target.TellNewContent(page);
}

struct LinkCopies::State {
  Copying copying;
};

LinkCopies::LinkCopies(Document& source, Document& target)
    : state_(new State{{source, target, Copying::Others::HaveSameNumber}}) {}
LinkCopies::~LinkCopies() = default;

QorObj LinkCopies::Destination(QorObj destination) { return state_->copying.BringDestination(destination); }
QorObj LinkCopies::Action(QorObj action) { return state_->copying.BringAction(action); }

void LinkCopies::Give(QorObj original, QorObj copy) {
  state_->copying.CopyLinks(original, copy, copy);
  state_->copying.Remember();
}
