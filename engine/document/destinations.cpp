/*
 * Follows a destination, given directly or by name, to its array. Names are looked up in the
 * catalog's dictionary, strings first in its name tree. Whatever does not end at an array gives a
 * null object.
 */
#include "engine/document/destinations.h"

#include "engine/document/names.h"
#include "engine/document/tree.h"

QorObj ResolveDestination(Document& document, QorObj destination) {
  QorObj const catalog = document.Store().Catalog();
  if (TypeOf(destination) == ObjectType::Name) {
    destination = GetEntry(GetEntry(catalog, Names::Dests), GetName(destination));
  } else if (TypeOf(destination) == ObjectType::String) {
    std::string_view const name = GetString(destination);
    QorObj const tree = GetEntry(GetEntry(catalog, Names::Names), Names::Dests);
    QorObj const found = IsDictionary(tree) ? NameTree(tree).Find(name) : QorObj();
    // Some producers name the older kind with strings.
    destination = IsNull(found) ? GetEntry(GetEntry(catalog, Names::Dests), MakeAtom(name)) : found;
  }
  // A named destination may be wrapped in a dictionary that keeps the array under D.
  if (IsDictionary(destination)) destination = GetEntry(destination, Names::D);
  return IsArray(destination) ? destination : QorObj();
}
