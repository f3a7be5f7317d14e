#include "engine/redaction/annotation_traces.h"

#include <algorithm>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/objects/users.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/looks.h"

namespace {

bool HasState(QorObj widget, Atom state) {
  bool has = false;
  ForEachLook(widget, [&](Look const& look) { has = has || look.state == state; });
  return has;
}

// Of several buttons, the one that goes may be the one that was chosen.
void RemoveState(QorObj widget) {
  QorObj const group = GetEntry(widget, Names::Parent), buttons = GetEntry(group, Names::Kids);
  if (GetName(InheritedEntry(widget, Names::FT)) != Names::Btn) return;
  for (Atom const key : {Names::V, MakeAtom("DV")}) {
    Atom const state = GetName(GetEntry(group, key));
    bool isShown = !HasState(widget, state);
    for (int32_t i = 0; i < CountItems(buttons) && !isShown; i++) {
      isShown = GetItem(buttons, i) != widget && HasState(GetItem(buttons, i), state);
    }
    if (!isShown) RemoveEntry(group, key);
  }
  // States may be numbers of these texts.
  QorObj const texts = GetEntry(group, Names::Opt);
  int32_t const index = FindItem(buttons, widget);
  if (index >= 0 && index < CountItems(texts)) PutItem(texts, index, NewString({}, ""));
}

}  // namespace

void AnnotationTraces::Remove(QorObj annotation) {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  RemoveState(annotation);
  AddParts(annotation);
}

void AnnotationTraces::AddParts(QorObj annotation) {
  parts_.insert(annotation.value);
  std::vector<QorObj> open;
  for (Atom const key : {Names::AP, Names::A, Names::AA, MakeAtom("FS")}) open.push_back(GetEntry(annotation, key));
  while (!open.empty()) {
    QorObj const object = open.back();
    open.pop_back();
    bool const isOther = HasEntry(object, Names::Rect) || HasEntry(object, Names::Contents);  // a page, for example
    if (isOther || !parts_.insert(object.value).second || !(IsDictionary(object) || IsArray(object))) continue;
    EnumerateEntries(object, [&](QorObj, QorObj value) {
      open.push_back(value);
      return true;
    });
  }
}

bool AnnotationTraces::IsLeft(QorObj part) const {
  if (!IsIndirect(part) || !parts_.count(part.value)) return false;
  std::vector<QorObj> const users = UsersOf(part);
  return std::none_of(users.begin(), users.end(), [this](QorObj user) {
    return !parts_.count(user.value) && (HasEntry(user, Names::Subtype) || HasEntry(user, Names::S));
  });
}

void AnnotationTraces::RemoveNames() {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  QorObj const catalog = document_.Store().Catalog(), files = GetEntry(catalog, Names::AF);
  for (Atom const key : {Names::AP, MakeAtom("Renditions"), Names::EmbeddedFiles}) {
    QorObj const root = GetEntry(GetEntry(catalog, Names::Names), key);
    if (!IsDictionary(root)) continue;
    NameTree names(root);
    for (NameTree::Entry const& entry : names.Entries()) {
      if (IsLeft(entry.value)) names.Remove(std::string(GetString(entry.key)));
    }
  }
  for (int32_t i = CountItems(files); i-- > 0;) {
    if (IsLeft(GetItem(files, i))) RemoveItem(files, i);
  }
}
