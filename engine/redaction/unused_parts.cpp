#include "engine/redaction/unused_parts.h"

#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/redaction/redacted_annotations.h"
#include "engine/redaction/tag_descriptions.h"
#include "engine/redaction/unseen_values.h"

namespace {

void RemoveOldPages(DocumentParts const& now, std::vector<QorObj> const& pages) {
  std::unordered_set<uint64_t> old;
  for (QorObj const page : pages) old.insert(page.value);
  if (old.empty()) return;
  for (QorObj const tag : now.Of(PartKind::Tag)) {
    if (old.count(GetEntry(tag, Names::Pg).value)) RemoveDescriptions(tag);
  }
  for (QorObj const page : pages) {
    EnumerateEntries(GetEntry(page, Names::Annots), [&](QorObj, QorObj annotation) {
      if (!now.Has(annotation)) Destroy(annotation);  // else it is a field
      return true;
    });
    Destroy(page);
  }
}

}  // namespace

void UnusedParts::Remove(DocumentParts const& now, RedactedWords const& redacted) const {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  std::vector<QorObj> oldPages;
  for (QorObj const stray : now.Strays()) {
    Atom const type = GetName(GetEntry(stray, Names::Type));
    bool const isNode = HasEntry(stray, Names::Kids);  // from which pages may inherit
    bool const isPage = type == Names::Page || type == MakeAtom("Template") || HasEntry(stray, Names::MediaBox);
    if (isPage && !isNode) {
      oldPages.push_back(stray);
    } else if (HasEntry(stray, Names::S) && redacted.AreIn(DescriptionsOf(stray))) {
      RemoveDescriptions(stray);
    }
  }
  RemoveOldPages(now, oldPages);

  auto const isUnused = [&](QorObj part) { return before_.Has(part) && !now.Has(part); };
  auto const isLost = [&](QorObj part) {
    return isUnused(part) || isUnused(GetEntry(GetEntry(part, Names::EF), Names::F));  // the same file
  };
  QorObj const catalog = document_.Store().Catalog(), files = GetEntry(catalog, Names::AF);
  for (Atom const key : {Names::AP, MakeAtom("Renditions"), Names::EmbeddedFiles}) {
    QorObj const root = GetEntry(GetEntry(catalog, Names::Names), key);
    if (!IsDictionary(root)) continue;
    NameTree names(root);
    for (NameTree::Entry const& entry : names.Entries()) {
      if (isLost(entry.value)) names.Remove(std::string(GetString(entry.key)));
    }
  }
  for (int32_t i = CountItems(files); i-- > 0;) {
    if (isLost(GetItem(files, i))) RemoveItem(files, i);
  }
  for (QorObj const annotation : now.Of(PartKind::Annotation)) {
    QorObj const look = GetEntry(annotation, MakeAtom("MK"));
    for (Atom const icon : {Names::I, MakeAtom("RI"), MakeAtom("IX")}) {
      if (isUnused(GetEntry(look, icon))) RemoveEntry(look, icon);
    }
    bool const isNote = GetName(GetEntry(annotation, Names::Subtype)) != Names::Widget;
    if (!isNote || !IsHidden(annotation)) continue;
    if (redacted.AreIn(ShownTextOf(document_, GetEntry(annotation, Names::P), annotation))) {
      RemoveEntry(annotation, Names::AP);
    }
    for (Atom const key : {Names::Contents, MakeAtom("RC"), MakeAtom("Subj"), Names::T}) {
      if (!redacted.AreIn(GetText(annotation, key))) continue;
      RemoveEntry(annotation, key);
      RemoveEntry(annotation, Names::AP);
    }
  }
}
