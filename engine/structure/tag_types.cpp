/*
 * Knows the standard types by name and follows a document's own types to what they stand for.
 */
#include "engine/structure/tag_types.h"

#include <unordered_set>

#include "engine/base/atom.h"
#include "engine/objects/object.h"

bool IsStandardType(Atom type) {
  // Filled at the first call and kept, so that later ones only look up an atom.
  static std::unordered_set<Atom> const types = [] {
    std::unordered_set<Atom> atoms;
    for (char const* const name :
         {"Document",  "Part",    "Art",   "Sect",    "Div",       "BlockQuote", "Caption", "TOC",     "TOCI",  "Index",
          "NonStruct", "Private", "P",     "H",       "H1",        "H2",         "H3",      "H4",      "H5",    "H6",
          "L",         "LI",      "Lbl",   "LBody",   "Table",     "TR",         "TH",      "TD",      "THead", "TBody",
          "TFoot",     "Span",    "Quote", "Note",    "Reference", "BibEntry",   "Code",    "Link",    "Annot", "Ruby",
          "RB",        "RT",      "RP",    "Warichu", "WT",        "WP",         "Figure",  "Formula", "Form"}) {
      atoms.insert(MakeAtom(name));
    }
    return atoms;
  }();
  return types.count(type);
}

Atom MeaningOf(Atom type, QorObj types) {
  // The limit ends circles such as A to B to A. A type that the map doesn't name stands for
  // itself: if X leads to Note and Note to nothing, the answer is Note.
  for (int level = 0; level < 10; level++) {
    Atom const next = GetName(GetEntry(types, type));
    if (next == Atom::Empty) break;
    type = next;
  }
  return type;
}
