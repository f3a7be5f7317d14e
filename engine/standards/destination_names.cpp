#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/standards/conforming.h"
#include "engine/structure/destinations.h"

namespace {

bool IsLong(Atom name) { return AtomText(name).size() > kLongestName; }

QorObj NeedNameTree(Document& document) {
  QorObj const names = NeedDictionary(document.Store().Handle(), document.Store().Catalog(), Names::Names);
  if (!IsDictionary(GetEntry(names, Names::Dests))) PutEntry(names, Names::Dests, NewNameTree(document));
  return GetEntry(names, Names::Dests);
}

}  // namespace

void ConformDestinationNames(Document& document) {
  QorObj const older = GetEntry(document.Store().Catalog(), Names::Dests);
  EnumerateEntries(older, [&](QorObj key, QorObj place) {
    Atom const name = GetName(key);
    if (!IsLong(name)) return true;
    NameTree(NeedNameTree(document)).Put(NewString({}, AtomText(name)), place);
    RemoveEntry(older, name);
    return true;
  });
  ForEachLink(document, [](QorObj owner, Atom key) {
    Atom const name = GetName(GetEntry(owner, key));
    if (IsLong(name)) PutEntry(owner, key, NewString({}, AtomText(name)));
    return true;
  });
}
