/*
 * Tells kinds of dictionaries apart by the entries they hold. Each test first makes sure that it
 * has a dictionary, then looks at the types or values of entries, not just at their presence,
 * except for a tag's parent.
 */
#include "engine/document/dictionary_kinds.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"

namespace {

bool IsName(QorObj value) { return TypeOf(value) == ObjectType::Name; }

template <size_t count>
bool IsAmong(Atom name, Atom const (&names)[count]) {
  return std::find(names, names + count, name) != names + count;
}

}  // namespace

bool IsAnnotation(QorObj object) {
  // Type may be left out of an annotation, so a Subtype that is a name together with a Rect that
  // reads as a box will do.
  return IsDictionary(object) && (GetName(GetEntry(object, Names::Type)) == Names::Annot ||
                                  (IsName(GetEntry(object, Names::Subtype)) && ReadBox(GetEntry(object, Names::Rect))));
}

bool IsField(QorObj object) {
  Atom const kinds[] = {Names::Btn, Names::Tx, Names::Ch, Names::Sig};
  return IsDictionary(object) && IsAmong(GetName(GetEntry(object, Names::FT)), kinds);
}

bool IsPageOrNode(QorObj object) {
  Atom const kinds[] = {Names::Page, Names::Pages, MakeAtom("Template")};
  // A page without a usable Type is still known by its MediaBox.
  return IsDictionary(object) &&
         (IsAmong(GetName(GetEntry(object, Names::Type)), kinds) || ReadBox(GetEntry(object, Names::MediaBox)));
}

bool IsTag(QorObj object) {
  return IsDictionary(object) && IsName(GetEntry(object, Names::S)) && HasEntry(object, Names::P);
}

bool HasFiles(QorObj object) {
  Atom const places[] = {Names::F, Names::UF, MakeAtom("DOS"), MakeAtom("Mac"), MakeAtom("Unix")};
  QorObj const files = IsDictionary(object) ? GetEntry(object, Names::EF) : QorObj();
  return IsDictionary(files) &&
         EnumerateEntries(files, [&](QorObj key, QorObj) { return IsAmong(GetName(key), places); });
}
