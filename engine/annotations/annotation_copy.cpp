/*
 * Keeps an annotation in two forms, made when it is copied, and pastes whichever suits the target.
 * One stays in the annotation's own store with its links to pages; the other goes to a temporary
 * document without them. Both lose the entries that tie them to a page or to other annotations.
 * Paste takes the first when the target page is in the same store and the second otherwise, then
 * separates the looks, moves the result and lists it on the page. A handle is the object's
 * address, so it is valid until Free.
 */
#include "engine/annotations/annotation_copy.h"

#include "engine/annotations/annotations.h"
#include "engine/api/codes_annotations.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/objects/temporary_store.h"
#include "engine/structure/actions.h"
#include "engine/structure/layers.h"
#include "engine/structure/looks.h"

namespace {

// What ties an annotation to its page, to others, or to a place in the document's structure.
Atom const kTies[] = {Names::P, Names::Popup, Names::Parent, Names::IRT, Names::StructParent, Names::NM};

// Places on the page, as pairs of numbers. "InkList" has arrays of them.
Atom const kPlaces[] = {Names::Rect, Names::QuadPoints, Names::L, Names::Vertices, Names::CL, Names::InkList};

// A new array of the same kind: nobody else's numbers change.
QorObj Moved(QorObj places, Point by, bool isNested = false) {
  // Numbers alternate between x and y: [10 20 30 40] moved by (5, -3) becomes [15 17 35 37]. Each
  // inner array counts from 0 again, and only one level of nesting is followed.
  QorObj const moved = NewArray({}, Indirect::No, CountItems(places));
  for (int32_t i = 0; i < CountItems(places); i++) {
    QorObj const item = GetItem(places, i);
    if (IsArray(item) && !isNested) {
      Append(moved, Moved(item, by, true));
    } else {
      Append(moved, NewNumber({}, FormatReal(GetDouble(item) + (i % 2 ? by.y : by.x))));
    }
  }
  return moved;
}

// A link to a page of another document, be it by name, leads nowhere.
void RemoveLinksToPages(QorObj annotation) {
  RemoveEntry(annotation, Names::Dest);
  if (GetName(GetEntry(GetEntry(annotation, Names::A), Names::S)) == Names::GoTo) RemoveEntry(annotation, Names::A);
}

}  // namespace

AnnotationCopy::AnnotationCopy(QorObj annotation) : near_(Copy(annotation, GetStore(annotation), Indirect::No)) {
  for (Atom const key : kTies) RemoveEntry(near_, key);
  // Removing the links changes the dictionary, so it is done to a second copy; near_ keeps them
  // for pasting within the document.
  QorObj const unlinked = Copy(near_, GetStore(annotation), Indirect::No);
  RemoveLinksToPages(unlinked);
  far_ = Copy(unlinked, TemporaryStore().Handle(), Indirect::Yes);
  KeepAddresses(GetEntry(far_, Names::A), Document::Of(annotation));
  AddCopiedLayers(Document::Of(annotation), Document::Temporary());
}

CoreAnnotationCopy AnnotationCopy::HandOut(QorObj annotation) {
  CoreAnnotationCopy handle;
  handle.value = reinterpret_cast<uintptr_t>(new AnnotationCopy(annotation));
  return handle;
}

AnnotationCopy& AnnotationCopy::Of(CoreAnnotationCopy handle) {
  if (!handle) Fail(EngineError::BadArgument);
  return *reinterpret_cast<AnnotationCopy*>(handle.value);
}

// Deleting a null pointer does nothing, so a null handle needs no check here, unlike in Of.
void AnnotationCopy::Free(CoreAnnotationCopy handle) { delete reinterpret_cast<AnnotationCopy*>(handle.value); }

QorObj AnnotationCopy::Paste(QorObj page, std::optional<Point> place) const {
  QorDoc const store = GetStore(page);
  // near_ is tested before its store is asked for, since this object may outlive the document of
  // near_.
  bool const isNear = IsDictionary(near_) && GetStore(near_) == store;
  QorObj const annotation = Copy(isNear ? near_ : far_, store, Indirect::Yes);
  if (!isNear) AddCopiedLayers(Document::Of(far_), Document::Of(store));
  // Whoever changes the appearance of one changes no other.
  if (QorObj const looks = GetEntry(annotation, Names::AP); IsDictionary(looks)) {
    QorObj const own =
        CopyLooks(annotation, Indirect::No, [&](QorObj form) { return Copy(form, store, Indirect::Yes); });
    PutEntry(annotation, Names::AP, IsNull(own) ? Copy(looks, store, Indirect::No) : own);
  }
  // The box is read before Rect is replaced, so all keys move by the same offset. With the lower
  // left corner at (100, 200) and the place (10, 20), that is (-90, -180).
  if (std::optional<Box> const box = ReadBox(GetEntry(annotation, Names::Rect)); place && box) {
    for (Atom const key : kPlaces) {
      QorObj const places = GetEntry(annotation, key);
      if (IsArray(places)) PutEntry(annotation, key, Moved(places, *place - Point{box->left, box->bottom}));
    }
  }
  ListAnnotation(page, AnnotationPosition::Last, annotation);
  return annotation;
}
