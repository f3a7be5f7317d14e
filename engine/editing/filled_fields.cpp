#include "engine/editing/filled_fields.h"

#include <functional>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/editing/field_looks.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"
#include "engine/structure/form_fields.h"

namespace {

constexpr int kMostLevels = 100;

bool HasText(QorObj field) {
  Atom const type = GetName(InheritedEntry(field, Names::FT));
  return type == Names::Tx || type == Names::Ch;
}

bool IsWidget(QorObj annotation) { return GetName(GetEntry(annotation, Names::Subtype)) == Names::Widget; }

// Since the document was opened or saved.
bool HasNewValue(QorObj field) {
  for (int level = 0; level < kMostLevels && IsDictionary(field); level++) {
    if (HasChanged(field, Names::V)) return true;
    if (HasEntry(field, Names::V)) return false;
    field = GetEntry(field, Names::Parent);
  }
  return false;
}

void ForEachWidget(QorObj field, std::function<void(QorObj widget)> const& procedure, int level = 0) {
  if (!IsDictionary(field) || level == kMostLevels) return;
  if (IsWidget(field)) procedure(field);
  QorObj const kids = GetEntry(field, Names::Kids);
  for (int32_t i = 0; i < CountItems(kids); i++) {
    QorObj const kid = GetItem(kids, i);
    if (GetEntry(kid, Names::Parent) == field) ForEachWidget(kid, procedure, level + 1);
  }
}

}  // namespace

bool FilledFields::IsCallersOwn(QorObj look) const { return HasChanged(look) && !made_.count(look.value); }

bool FilledFields::HasOldLook(QorObj annotation) const {
  if (!IsWidget(annotation) || !HasText(annotation)) return false;
  QorObj const form = GetEntry(document_.Store().Catalog(), Names::AcroForm);
  if (GetBoolean(GetEntry(form, Names::NeedAppearances))) return true;
  return HasNewValue(annotation) && !IsCallersOwn(GetEntry(GetEntry(annotation, Names::AP), Names::N));
}

void FilledFields::GiveLooks() {
  ObjectStore& store = document_.Store();
  QorObj const form = GetEntry(store.Catalog(), Names::AcroForm);
  if (known_ == store.ChangeCount() || !IsDictionary(form)) return;
  Tolerance const tolerance(store, Damage::Accept);
  std::vector<std::pair<QorObj, QorObj>> looks;
  bool areAllMade = true;
  for (QorObj const field : store.ChangedObjects()) {
    if (!IsDictionary(field) || !HasText(field) || !HasChanged(field, Names::V)) continue;
    ForEachWidget(field, [&](QorObj widget) {
      if (!HasNewValue(widget) || IsCallersOwn(GetEntry(GetEntry(widget, Names::AP), Names::N))) return;
      QorObj look;
      // What cannot be made here, for want of a font or of a library, is left to viewers.
      areAllMade &= Attempt([&] { look = BringInto(store.Handle(), MakeFieldLook(document_, widget)); });
      looks.emplace_back(widget, look);
    });
  }
  for (auto const& [widget, look] : looks) {
    RemoveEntry(widget, Names::AP);  // with what it shows when it is pressed
    if (IsNull(look)) continue;
    PutEntry(NeedDictionary(store.Handle(), widget, Names::AP), Names::N, look);
    made_.insert(look.value);
  }
  if (!areAllMade) PutEntry(form, Names::NeedAppearances, NewBoolean({}, true));
  known_ = store.ChangeCount();
}
