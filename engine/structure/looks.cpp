/*
 * Reads and copies the "AP" of annotations, where each kind has either one form or a dictionary
 * with a form for each state. ForEachLook turns both shapes into single looks, and CopyLooks uses
 * it to write changed forms into a copy.
 */
#include "engine/structure/looks.h"

#include "engine/base/names.h"

bool HasNormalLook(QorObj annotation) {
  // Without a box, nobody can tell where it goes.
  auto const isForm = [](QorObj form) { return TypeOf(form) == ObjectType::Stream && HasEntry(form, Names::BBox); };
  QorObj const look = GetEntry(GetEntry(annotation, Names::AP), Names::N);
  // One state with a form is enough: enumeration stops there and gives false. An empty dictionary
  // runs to its end and counts as no look.
  return isForm(look) ||
         (IsDictionary(look) && !EnumerateEntries(look, [&](QorObj, QorObj one) { return !isForm(one); }));
}

void ForEachLook(QorObj annotation, std::function<void(Look const&)> const& procedure) {
  EnumerateEntries(GetEntry(annotation, Names::AP), [&](QorObj kind, QorObj look) {
    if (TypeOf(look) == ObjectType::Stream) procedure({GetName(kind), Atom::None, look});
    if (!IsDictionary(look)) return true;
    return EnumerateEntries(look, [&](QorObj state, QorObj form) {
      if (TypeOf(form) == ObjectType::Stream) procedure({GetName(kind), GetName(state), form});
      return true;
    });
  });
}

QorObj CopyLooks(QorObj annotation, Indirect indirect, std::function<QorObj(QorObj form)> const& change) {
  QorDoc const store = GetStore(annotation);
  QorObj const old = GetEntry(annotation, Names::AP);
  QorObj copy;
  ForEachLook(annotation, [&](Look const& look) {
    QorObj const form = change(look.form);
    if (form == look.form) return;
    // Made at the first changed form, so that without any the result stays null.
    if (IsNull(copy)) copy = Copy(old, store, indirect);
    if (look.state == Atom::None) return PutEntry(copy, look.kind, form);
    QorObj const states = GetEntry(old, look.kind);
    // At first the copy shares its states with the original. The first change gives it its own
    // dictionary; later ones see the difference and write into that.
    if (GetEntry(copy, look.kind) == states) PutEntry(copy, look.kind, Copy(states, store, Indirect::No));
    PutEntry(GetEntry(copy, look.kind), look.state, form);
  });
  return copy;
}

QorObj NewEmptyLook(QorDoc store) {
  QorObj const dictionary = NewFromText("<</Type/XObject/Subtype/Form/BBox[0 0 1 1]/Resources<<>>>>");
  QorObj const form = NewFlateStream(store, {}, dictionary);
  Destroy(dictionary);
  return form;
}
