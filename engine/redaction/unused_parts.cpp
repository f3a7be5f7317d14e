/*
 * Clears away what redaction has left without a place in the document. Remove first lets
 * RemoveStrays walk everything reachable from the trailer, destroy pages, annotations and fields
 * that are no longer part of the document, and mend the lists and tags that led to them. Then it
 * strikes files and looks from the catalog's lists if they were in use before and no longer are,
 * and finally cleans icons and hidden notes. An UnusedParts must therefore be made before the
 * content changes, and the parts passed to Remove gathered after that.
 */
#include "engine/redaction/unused_parts.h"

#include <map>
#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/dictionary_kinds.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/redaction/redacted_annotations.h"
#include "engine/redaction/tag_descriptions.h"
#include "engine/redaction/unseen_values.h"
#include "engine/structure/tag_children.h"

namespace {

// Annotations that pages have, with their pop-ups and the fields above them.
std::unordered_set<uint64_t> AnnotationsOn(std::vector<QorObj> const& pages) {
  // Climbing from an annotation stops at the first field already known, whose parents were added
  // with it, so fields with many places are cheap and cycles end.
  std::unordered_set<uint64_t> all;
  for (QorObj const page : pages) {
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
      all.insert(GetEntry(annotation, Names::Popup).value);
      for (QorObj field = annotation; IsDictionary(field) && all.insert(field.value).second;) {
        field = GetEntry(field, Names::Parent);
      }
      return true;
    });
  }
  return all;
}

// The last condition finds fields that only group others and have no type of their own. A string
// under T is not enough, since tags can have one as their title.
bool IsAnnotationOrField(QorObj object) {
  auto const has = [object](Atom key) { return HasEntry(object, key); };
  bool const isNamed = TypeOf(GetEntry(object, Names::T)) == ObjectType::String;
  return IsAnnotation(object) || IsField(object) || (isNamed && (has(Names::Kids) || has(Names::Parent)));
}

// Expects that the kids that went have been destroyed and now read as null: [A null B] becomes [A
// B]. A field that has lost all its kids keeps an empty array.
void RemoveNullKids(QorObj field) {
  QorObj const kids = GetEntry(field, Names::Kids);
  if (!IsArray(kids)) return;
  QorObj const left = NewArray({});
  for (int32_t i = 0; i < CountItems(kids); i++) {
    if (QorObj const kid = GetItem(kids, i); !IsNull(kid)) Append(left, kid);
  }
  PutEntry(field, Names::Kids, left);
}

// Of an annotation that has gone, a tag would keep a reference to nothing, with which some programs refuse the file.
void RemoveEmptyReferences(QorObj tag) {
  TagChildren children(tag);
  // Counts down, because a removal shifts the children behind it.
  for (int32_t i = children.Count(); i-- > 0;) {
    QorObj const child = children.At(i);
    bool const isReference = IsDictionary(child) && GetName(GetEntry(child, Names::Type)) == MakeAtom("OBJR");
    if (isReference && IsNull(GetEntry(child, Names::Obj))) children.Remove(i);
  }
}

// What somebody took out of the document may still be in the file: links, articles, comments, fields with several
// places and much else lead there. So all that can be reached is looked at, whatever leads to it.
void RemoveStrays(Document& document, DocumentParts const& now, RedactedWords const& redacted) {
  std::unordered_set<uint64_t> const shown = AnnotationsOn(now.Of(PartKind::Page));
  // These fields are still part of the document but on no page, so they stay and lose only what
  // they look like.
  for (QorObj const field : now.Of(PartKind::Annotation)) {
    if (shown.count(field.value)) continue;
    for (Atom const look : {Names::AP, MakeAtom("MK")}) RemoveEntry(field, look);
  }

  std::vector<QorObj> pages, annotations, open{document.Store().Trailer()};
  std::unordered_set<uint64_t> seen, old;
  while (!open.empty()) {
    QorObj const object = open.back();
    open.pop_back();
    // Only indirect objects can be reached by several ways or lead back to themselves, so only
    // they are remembered.
    if (IsIndirect(object) && !seen.insert(object.value).second) continue;
    // What is still part of the document passes unchecked, but its entries are walked all the
    // same, as strays may hang on them.
    if (IsDictionary(object) && !now.Has(object)) {
      if (IsPageOrNode(object)) {
        // A stray page is noted and not entered: what it holds is looked at only if something else
        // leads there, too.
        pages.push_back(object);
        old.insert(object.value);
        continue;
      }
      if (IsAnnotationOrField(object) && !shown.count(object.value)) {
        annotations.push_back(object);
        continue;
      }
      // A tag that has left the tree is not destroyed, but it must not keep redacted descriptions.
      // S is an entry that each tag has.
      if (HasEntry(object, Names::S) && redacted.AreIn(DescriptionsOf(object))) RemoveDescriptions(object);
    }
    EnumerateEntries(object, [&open](QorObj, QorObj value) {
      ObjectType const type = TypeOf(value);
      bool const isContainer =
          type == ObjectType::Array || type == ObjectType::Dictionary || type == ObjectType::Stream;
      if (isContainer) open.push_back(value);
      return true;
    });
  }

  // Must come before the pages are destroyed, while Pg still leads to them. These descriptions go
  // without a look at their words.
  for (QorObj const tag : now.Of(PartKind::Tag)) {
    if (old.count(GetEntry(tag, Names::Pg).value)) RemoveDescriptions(tag);
  }
  // Gathered while the annotations can still be asked for their parents. With the handle as key, a
  // parent that loses several kids is mended once.
  std::map<uint64_t, QorObj> fields;  // that lose some of their places
  for (QorObj const annotation : annotations) {
    QorObj const field = GetEntry(annotation, Names::Parent);
    fields[field.value] = field;
  }
  // Destroying waits until the walk is over, so that the walk does not depend on the order in
  // which strays are found.
  for (std::vector<QorObj> const* const strays : {&pages, &annotations}) {
    for (QorObj const stray : *strays) Destroy(stray);
  }
  for (auto const& [handle, field] : fields) RemoveNullKids(field);
  // If nothing was destroyed, no reference has become empty here, and the tags need no second
  // pass.
  if (annotations.empty() && pages.empty()) return;
  for (QorObj const tag : now.Of(PartKind::Tag)) RemoveEmptyReferences(tag);
}

}  // namespace

void UnusedParts::Remove(DocumentParts const& now, RedactedWords const& redacted) const {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  RemoveStrays(document_, now, redacted);

  // Both conditions are needed: a part that was not among the earlier ones is none of this
  // object's business and stays.
  auto const isUnused = [&](QorObj part) { return before_.Has(part) && !now.Has(part); };
  // A file specification also counts as lost when the embedded file that it leads to is.
  auto const isLost = [&](QorObj part) {
    return isUnused(part) || isUnused(GetEntry(GetEntry(part, Names::EF), Names::F));  // the same file
  };
  QorObj const catalog = document_.Store().Catalog(), files = GetEntry(catalog, Names::AF);
  for (Atom const key : {Names::AP, MakeAtom("Renditions"), Names::EmbeddedFiles}) {
    QorObj const root = GetEntry(GetEntry(catalog, Names::Names), key);
    if (!IsDictionary(root)) continue;
    NameTree names(root);
    for (NameTree::Entry const& entry : names.Entries()) {
      // The key is copied into a string of its own before its entry is removed.
      if (isLost(entry.value)) names.Remove(std::string(GetString(entry.key)));
    }
  }
  // Counts down, so that a removal does not make the loop skip the next file.
  for (int32_t i = CountItems(files); i-- > 0;) {
    if (isLost(GetItem(files, i))) RemoveItem(files, i);
  }
  for (QorObj const annotation : now.Of(PartKind::Annotation)) {
    QorObj const look = GetEntry(annotation, MakeAtom("MK"));
    // The icons of a button: the normal one, the one under the pointer and the one while pressed.
    for (Atom const icon : {Names::I, MakeAtom("RI"), MakeAtom("IX")}) {
      if (isUnused(GetEntry(look, icon))) RemoveEntry(look, icon);
    }
    bool const isNote = GetName(GetEntry(annotation, Names::Subtype)) != Names::Widget;
    // From here on only notes that nobody sees. Fields are left out, as RemoveUnseenValues deals
    // with their values.
    if (!isNote || !IsHidden(annotation)) continue;
    // The look is read for itself, since it may say something that none of the entries below does.
    if (redacted.AreIn(ShownTextOf(document_, GetEntry(annotation, Names::P), annotation))) {
      RemoveEntry(annotation, Names::AP);
    }
    for (Atom const key : {Names::Contents, MakeAtom("RC"), MakeAtom("Subj"), Names::T}) {
      if (!redacted.AreIn(GetText(annotation, key))) continue;
      RemoveEntry(annotation, key);
      // The look may have been made from this text, so it goes as well, even if its own letters
      // gave no match.
      RemoveEntry(annotation, Names::AP);
    }
  }
}
