#include "engine/structure/insertion.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"
#include "engine/structure/destinations.h"
#include "engine/structure/form_fields.h"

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

// Where the pages of other documents have gone.
class CopiedPages : public DocumentPart {
 public:
  explicit CopiedPages(Document& document) : document_(document) {}

  void Add(SourcePages const& source, std::vector<QorObj> const& copies) {
    if (&source.document == &document_) return;
    auto& copiesOfSource = copies_[source.document.Handle().value];
    for (int32_t i = 0; i < source.count; i++) {
      copiesOfSource[source.document.Part<Pages>().At(source.first + i).value] = copies[i];
    }
  }

  // What stands here for a page of another document, or null.
  QorObj Find(Document& source, QorObj page) {
    Pages& pages = document_.Part<Pages>();
    auto const copies = copies_.find(source.Handle().value);
    if (copies == copies_.end()) {
      int32_t const index = source.Part<Pages>().IndexOf(page);
      return index >= 0 && index < pages.Count() ? pages.At(index) : QorObj();
    }
    auto const copy = copies->second.find(page.value);
    return copy != copies->second.end() && pages.IndexOf(copy->second) >= 0 ? copy->second : QorObj();
  }

 private:
  Document& document_;
  std::unordered_map<uint64_t, std::unordered_map<uint64_t, QorObj>> copies_;  // the newest, by document and page
};

enum class OldCopies : bool { Ignore, Use };  // of pages that were copied before

class Copying {
 public:
  Copying(Document& source, Document& target, OldCopies oldCopies = OldCopies::Ignore)
      : source_(source), target_(target), store_(target.Store().Handle()), oldCopies_(oldCopies) {
    if (&source != &target) import_.emplace(source.Store(), target.Store());
  }

  // ---- First, all that is copied gets its new object, so that references among them are kept ------------------------

  // The page `from` becomes `to`, which stays as it is until Finish.
  void AddPage(QorObj from, QorObj to, WithAnnotations withAnnotations) {
    Map(from, to);
    pages_.push_back({from, to, NewDictionary(store_), {}});
    if (withAnnotations == WithAnnotations::No) return;
    QorObj const annotations = GetEntry(from, Names::Annots);
    for (int32_t i = 0; i < CountItems(annotations); i++) {
      if (QorObj const annotation = AddAnnotation(GetItem(annotations, i), to, Popup::Follow)) {
        pages_.back().annotations.push_back(annotation);
      }
    }
  }

  // ---- Then their entries follow ------------------------------------------------------------------------------------

  void CopyEntries(Progress& progress) {
    // Fields that stay behind would come along with what refers to them, and bring their whole form.
    if (import_ && !annotations_.empty()) {
      ForEachField(source_, [this](QorObj field) {
        if (!mapped_.count(field.value)) Map(field, {});
      });
    }
    int32_t done = 0;
    for (NewPage const& page : pages_) {
      CopyPage(page);
      progress.Reach(++done);
    }
    for (NewAnnotation const& annotation : annotations_) CopyAnnotation(annotation);
    for (CopiedField const& field : parents_) CopyParentField(field);
  }

  // ---- And the document learns of them ------------------------------------------------------------------------------

  void Finish() {
    // A damaged font or field must not end this half-way.
    Tolerance const ours(target_.Store(), Damage::Accept), theirs(source_.Store(), Damage::Accept);
    for (NewPage const& page : pages_) {
      for (Atom const key : Keys(page.entries)) {
        QorObj const value = GetEntry(page.entries, key);
        RemoveEntry(page.entries, key);  // so that the object itself moves, not a copy
        PutEntry(page.to, key, value);
      }
      Destroy(page.entries);
    }
    std::vector<CopiedField> fields = parents_;
    for (NewAnnotation const& annotation : annotations_) {
      if (IsWidget(annotation.to)) fields.push_back({annotation.from, annotation.to});
    }
    AddFields(source_, target_, fields, [this](QorObj object) { return Bring(object); });
    if (import_) AddLayers();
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

  static bool IsWidget(QorObj annotation) { return GetName(GetEntry(annotation, Names::Subtype)) == Names::Widget; }

  void Map(QorObj from, QorObj to) {
    mapped_[from.value] = to;
    if (import_ && IsIndirect(from)) import_->Map(from, to);
  }

  // Null for what is not copied.
  QorObj Mapped(QorObj from) const {
    auto const found = mapped_.find(from.value);
    return found == mapped_.end() ? QorObj() : found->second;
  }

  enum class Popup : bool { Leave, Follow };
  QorObj AddAnnotation(QorObj from, QorObj page, Popup popup) {
    if (!IsGoodDictionary(from)) return {};
    if (QorObj const known = Mapped(from)) return known;
    // A signature says nothing about another file. What remains is its picture.
    bool const isSignature = IsWidget(from) && IsSigned(from);
    if (isSignature && !HasEntry(from, Names::AP)) return {};
    QorObj const to = NewDictionary(store_, Indirect::Yes);
    Map(from, to);
    annotations_.push_back({from, to, page, isSignature});
    if (popup == Popup::Follow) AddAnnotation(GetEntry(from, Names::Popup), page, Popup::Leave);
    if (IsWidget(from) && !isSignature) {
      QorObj parent = GetEntry(from, Names::Parent);
      for (int level = 0; level < kMostLevels && IsDictionary(parent) && !Mapped(parent); level++) {
        parents_.push_back({parent, NewDictionary(store_, Indirect::Yes)});
        Map(parent, parents_.back().to);
        parent = GetEntry(parent, Names::Parent);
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

 public:
  // Null when the page that it leads to is not copied.
  QorObj BringDestination(QorObj destination) {
    QorObj const place = ResolveDestination(source_, destination);
    QorObj const page = PageOf(source_.Part<Pages>(), place);
    QorObj newPage = Mapped(page);
    if (!newPage && import_ && oldCopies_ == OldCopies::Use) newPage = target_.Part<CopiedPages>().Find(source_, page);
    if (!newPage) return import_ ? QorObj() : Bring(destination);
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
    if (!isNew) return known->second;
    QorObj const next = GetEntry(action, Names::Next);
    QorObj destination;
    if (GetName(GetEntry(action, Names::S)) == Names::GoTo) {
      destination = BringDestination(GetEntry(action, Names::D));
      if (IsNull(destination)) {
        QorObj const other = BringAction(next, level + 1);
        return actions_[action.value] = other;
      }
    }
    QorObj const copy = NewDictionary(store_, IsIndirect(action) ? Indirect::Yes : Indirect::No);
    actions_[action.value] = copy;
    CopyOthers(action, copy, {Names::Next});
    PutEntry(copy, Names::Next, BringAction(next, level + 1));
    if (destination) PutEntry(copy, Names::D, destination);
    return copy;
  }

 private:
  void CopyOthers(QorObj from, QorObj to, std::initializer_list<Atom> except) {
    EnumerateEntries(from, [&](QorObj name, QorObj value) {
      Atom const key = GetName(name);
      if (std::find(except.begin(), except.end(), key) == except.end()) PutEntry(to, key, Bring(value));
      return true;
    });
  }

  void CopyActions(QorObj from, QorObj to) {
    QorObj const triggers = GetEntry(from, Names::AA);
    if (!IsDictionary(triggers)) return;
    QorObj const copy = NewDictionary(store_);
    EnumerateEntries(triggers, [&](QorObj name, QorObj action) {
      PutEntry(copy, GetName(name), BringAction(action));
      return true;
    });
    PutEntry(to, Names::AA, copy);
  }

  // ---- Pages, annotations, fields -----------------------------------------------------------------------------------

  void CopyPage(NewPage const& page) {
    CopyOthers(page.from, page.entries,
               {Names::Type, Names::Parent, Names::Annots, Names::AA, Names::B, Names::DPart, Names::StructParents});
    CopyActions(page.from, page.entries);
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
    CopyOthers(from, to,
               {Names::P, Names::Parent, Names::Popup, Names::IRT, Names::StructParent, Names::A, Names::PA, Names::AA,
                Names::Dest});
    for (Atom const key : {Names::Parent, Names::Popup, Names::IRT}) PutEntry(to, key, Mapped(GetEntry(from, key)));
    for (Atom const key : {Names::A, Names::PA}) PutEntry(to, key, BringAction(GetEntry(from, key)));
    CopyActions(from, to);
    PutEntry(to, Names::Dest, BringDestination(GetEntry(from, Names::Dest)));
  }

  void CopyParentField(CopiedField const& field) {
    auto const& [from, to] = field;
    CopyOthers(from, to, {Names::Kids, Names::Parent, Names::AA});
    CopyActions(from, to);
    PutEntry(to, Names::Parent, Mapped(GetEntry(from, Names::Parent)));
    QorObj const kids = GetEntry(from, Names::Kids), newKids = NewArray(store_);
    for (int32_t i = 0; i < CountItems(kids); i++) {
      if (QorObj const kid = Mapped(GetItem(kids, i))) Append(newKids, kid);
    }
    PutEntry(to, Names::Kids, newKids);
  }

  // ---- Layers -------------------------------------------------------------------------------------------------------

  // Optional content that came along keeps the state in which the source shows it.
  void AddLayers() {
    QorObj const properties = GetEntry(source_.Store().Catalog(), Names::OCProperties);
    QorObj const groups = GetEntry(properties, Names::OCGs), defaults = GetEntry(properties, Names::D);
    std::vector<std::pair<QorObj, bool>> copied;
    for (int32_t i = 0; i < CountItems(groups); i++) {
      QorObj const group = GetItem(groups, i);
      if (QorObj const copy = import_->Find(group)) {
        bool const isOn = GetName(GetEntry(defaults, Names::BaseState)) == Names::OFF
                              ? Contains(GetEntry(defaults, Names::ON), group)
                              : !Contains(GetEntry(defaults, Names::OFF), group);
        copied.emplace_back(copy, isOn);
      }
    }
    if (copied.empty()) return;

    QorObj const catalog = target_.Store().Catalog();
    bool const isNew = !IsDictionary(GetEntry(catalog, Names::OCProperties));
    QorObj const newProperties = NeedDictionary(store_, catalog, Names::OCProperties);
    QorObj const newGroups = NeedArray(store_, newProperties, Names::OCGs);
    QorObj const newDefaults = NeedDictionary(store_, newProperties, Names::D);
    if (isNew) PutEntry(newDefaults, Names::Order, NewArray(store_));
    bool const isOnAtFirst = GetName(GetEntry(newDefaults, Names::BaseState)) != Names::OFF;
    for (auto const& [group, isOn] : copied) {
      if (Contains(newGroups, group)) continue;
      Append(newGroups, group);
      if (QorObj const order = GetEntry(newDefaults, Names::Order); IsArray(order)) Append(order, group);
      if (isOn != isOnAtFirst) Append(NeedArray(store_, newDefaults, isOn ? Names::ON : Names::OFF), group);
    }
  }

  Document& source_;
  Document& target_;
  QorDoc const store_;
  OldCopies const oldCopies_;
  std::optional<Import> import_;  // none within one document
  std::unordered_map<uint64_t, QorObj> mapped_;
  std::unordered_map<uint64_t, QorObj> actions_;
  std::unordered_map<uint64_t, QorObj> inherited_;  // shared by pages that inherit the same

  std::vector<NewPage> pages_;
  std::vector<NewAnnotation> annotations_;
  std::vector<CopiedField> parents_;  // fields above widgets
};

// Now, since what parts write later would be undone when the copying fails.
void WritePendingChanges(SourcePages const& source, Document& target) {
  source.document.WritePendingChanges();
  target.WritePendingChanges();
}

}  // namespace

void InsertPages(Document& target, int32_t index, SourcePages const& source, WithAnnotations withAnnotations,
                 Progress& progress) {
  WritePendingChanges(source, target);
  Undo undo{target.Store()};
  Copying copying(source.document, target);
  std::vector<QorObj> pages;
  for (int32_t i = 0; i < source.count; i++) {
    pages.push_back(NewDictionary(target.Store().Handle(), Indirect::Yes));
    copying.AddPage(source.document.Part<Pages>().At(source.first + i), pages.back(), withAnnotations);
  }
  copying.CopyEntries(progress);
  copying.Finish();
  target.Part<Pages>().Insert(index, pages);
  undo.isDone = true;
  target.Part<CopiedPages>().Add(source, pages);
}

void ReplacePages(Document& target, int32_t start, SourcePages const& source, WithAnnotations withAnnotations,
                  Progress& progress) {
  WritePendingChanges(source, target);
  target.Part<Pages>().PutInOrder();
  Undo undo{target.Store()};
  Copying copying(source.document, target);
  std::vector<QorObj> pages;
  for (int32_t i = 0; i < source.count; i++) {
    pages.push_back(target.Part<Pages>().At(start + i));
    if (!IsDictionary(pages.back())) Fail(EngineError::BadPage);
    copying.AddPage(source.document.Part<Pages>().At(source.first + i), pages.back(), withAnnotations);
  }
  copying.CopyEntries(progress);

  if (withAnnotations == WithAnnotations::Yes) RemoveFields(target, pages);
  for (QorObj const page : pages) {
    for (Atom const key : Keys(page)) {
      bool const stays = key == Names::Type || key == Names::Parent ||
                         (key == Names::Annots && withAnnotations == WithAnnotations::No);
      if (!stays) RemoveEntry(page, key);
    }
  }
  copying.Finish();
  undo.isDone = true;
  target.Part<CopiedPages>().Add(source, pages);
}

struct LinkCopies::State {
  Copying copying;
};

LinkCopies::LinkCopies(Document& source, Document& target) : state_(new State{{source, target, OldCopies::Use}}) {}
LinkCopies::~LinkCopies() = default;

QorObj LinkCopies::Destination(QorObj destination) { return state_->copying.BringDestination(destination); }
QorObj LinkCopies::Action(QorObj action) { return state_->copying.BringAction(action); }
