#include "engine/structure/signatures.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "engine/base/file.h"
#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/document/usage_rights.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/looks.h"
#include "engine/structure/tag_reader.h"
#include "engine/structure/tag_types.h"

namespace {

constexpr char kPermissions[] = "Perms";

bool IsForSignature(QorObj field) { return GetName(InheritedEntry(field, Names::FT)) == Names::Sig; }

// Also those that only a page lists, and no form.
template <class Procedure>
void ForEachSignatureField(Document& document, Procedure procedure) {
  std::unordered_set<uint64_t> known;
  auto const take = [&](QorObj field) {
    bool const isNew = known.insert(field.value).second;
    if (isNew && IsForSignature(field)) procedure(field);
    return isNew;
  };
  ForEachField(document, take);
  for (QorObj const page : document.Part<Pages>().All()) {
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj field) {
      while (IsDictionary(field) && take(field)) field = GetEntry(field, Names::Parent);
      return true;
    });
  }
}

// Whether a signature leaves out its own place in the file, as it must, and nothing else.
bool FitsFile(QorObj signature, File const& file) {
  QorObj const ranges = GetEntry(signature, Names::ByteRange);
  if (CountItems(ranges) < 4) return true;          // nobody knows what it signs
  auto const has = [&](int32_t place, char sign) {  // some leave the brackets in
    char near[2] = {};
    double const position = GetDouble(GetItem(ranges, place));
    return position >= 1 && file.Read(static_cast<uint64_t>(position) - 1, near, 2) &&
           (near[0] == sign || near[1] == sign);
  };
  return has(1, '<') && has(2, '>');
}

// Readers invite to sign where a field is empty, and some draw that in place of its look.
void TurnIntoStamps(Document& document, std::vector<QorObj> const& widgets) {
  // The field may lie above, and go with its last widget.
  for (QorObj const widget : widgets) PutEntry(widget, Names::Contents, InheritedEntry(widget, MakeAtom("TU")));
  RemoveWidgets(document, widgets);
  for (QorObj const widget : widgets) {
    if (GetName(GetEntry(widget, Names::Subtype)) == Names::Stamp) continue;  // another page lists it, too
    std::vector<Atom> ofField;
    EnumerateEntries(widget, [&ofField](QorObj entry, QorObj) {
      constexpr Atom kOfAll[] = {Names::Type, Names::Subtype, Names::Rect,         Names::P,       Names::AP, Names::AS,
                                 Names::F,    Names::OC,      Names::StructParent, Names::Contents};
      Atom const key = GetName(entry);
      if (std::find(std::begin(kOfAll), std::end(kOfAll), key) == std::end(kOfAll)) ofField.push_back(key);
      return true;
    });
    for (Atom const key : ofField) RemoveEntry(widget, key);
    PutEntry(widget, Names::Subtype, NewName({}, Names::Stamp));
    QorObj const tag = FindOnWayBack(document, widget, Names::StructParent);
    Atom const type = MeaningOf(GetName(GetEntry(tag, Names::S)), GetEntry(TagRoot(document), Names::RoleMap));
    if (type == Names::Form) PutEntry(tag, Names::S, NewName({}, Names::Annot));
  }
}

// With no signature left, others may change the file again as they like.
void LetFileBeRewritten(QorObj form) {
  constexpr int32_t kAppendOnly = 2;
  Atom const key = MakeAtom("SigFlags");
  int32_t const flags = GetInteger(GetEntry(form, key));
  if (flags & kAppendOnly) PutEntry(form, key, NewInteger({}, flags & ~kAppendOnly));
}

}  // namespace

bool IsSigned(QorObj field) { return IsDictionary(InheritedEntry(field, Names::V)) && IsForSignature(field); }

bool HasSignature(Document& document) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  QorObj const permissions = GetEntry(document.Store().Catalog(), MakeAtom(kPermissions));
  bool has = !EnumerateEntries(permissions, [](QorObj, QorObj signature) { return !IsDictionary(signature); });
  if (!has) ForEachSignatureField(document, [&has](QorObj field) { has = has || IsSigned(field); });
  return has;
}

bool SignsFile(Document& document) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  File const* const file = document.Source().file;
  if (!file) return false;
  QorObj const permissions = GetEntry(document.Store().Catalog(), MakeAtom(kPermissions));
  bool does = !EnumerateEntries(
      permissions, [&](QorObj, QorObj signature) { return !IsDictionary(signature) || !FitsFile(signature, *file); });
  ForEachSignatureField(document, [&](QorObj field) {
    does = does || (IsSigned(field) && FitsFile(InheritedEntry(field, Names::V), *file));
  });
  return does;
}

void RemoveSignatures(Document& document) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  std::vector<QorObj> shown;
  for (QorObj const page : document.Part<Pages>().All()) {
    EnumerateItems(GetEntry(page, Names::Annots), [&shown](QorObj widget) {
      if (!IsSigned(widget)) return true;
      if (HasNormalLook(widget)) {
        shown.push_back(widget);
      } else {
        PutEntry(widget, Names::Rect, NewBox({}, {}));  // nobody saw it
      }
      return true;
    });
  }
  TurnIntoStamps(document, shown);
  ForEachSignatureField(document, [](QorObj field) {
    for (Atom const key : {Names::V, MakeAtom("DV")}) RemoveEntry(field, key);
  });
  RemoveEntry(document.Store().Catalog(), MakeAtom(kPermissions));
  ForgetLostSignatures(document);
}

void ForgetLostSignatures(Document& document) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  QorObj const catalog = document.Store().Catalog(), permissions = GetEntry(catalog, MakeAtom(kPermissions));
  std::unordered_set<uint64_t> held;
  ForEachField(document, [&held](QorObj field) {  // pages may still list the one that goes
    if (IsSigned(field)) held.insert(InheritedEntry(field, Names::V).value);
  });
  std::vector<Atom> lost;
  bool isAnyLeft = !held.empty();
  EnumerateEntries(permissions, [&](QorObj entry, QorObj signature) {
    Atom const key = GetName(entry);
    if (AreUsageRights(key) || held.count(signature.value)) {
      isAnyLeft = true;
    } else {
      lost.push_back(key);
    }
    return true;
  });
  for (Atom const key : lost) RemoveEntry(permissions, key);
  if (EnumerateEntries(permissions, [](QorObj, QorObj) { return false; })) {
    RemoveEntry(catalog, MakeAtom(kPermissions));
  }
  if (isAnyLeft) return;
  // With them goes what proves them, and what their author has stated.
  for (char const* const key : {"DSS", "Legal"}) RemoveEntry(catalog, MakeAtom(key));
  LetFileBeRewritten(GetEntry(catalog, Names::AcroForm));
}
