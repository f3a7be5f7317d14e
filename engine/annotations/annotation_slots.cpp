// Annotations as the object model reaches them; everything that all kinds have.
#include "engine/annotations/annotation_copy.h"
#include "engine/annotations/annotations.h"
#include "engine/api/raruziv_annotations.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/color/color_space.h"
#include "engine/color/device_color.h"
#include "engine/color/values.h"
#include "engine/document/containers.h"
#include "engine/document/handles.h"
#include "engine/document/metadata.h"
#include "engine/document/pages.h"
#include "engine/document/security.h"
#include "engine/editing/appearances.h"
#include "engine/editing/element_handles.h"
#include "engine/editing/field_looks.h"
#include "engine/editing/filled_fields.h"
#include "engine/objects/arrays.h"
#include "engine/objects/users.h"
#include "engine/structure/actions.h"
#include "engine/structure/carried_marks.h"
#include "engine/structure/default_appearance.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/layers.h"

namespace {

// Callers may put the looks of filled-in fields on pages, one by one. A save embeds each of their fonts once.
struct FontsOfLentLooks : DocumentPart {
  explicit FontsOfLentLooks(Document&) {}

  // These stay with the document, so that one call of GetNormalAppearance after another uses the
  // same fonts.
  FieldFonts fonts;
};

Bool16 GetColor(QorObj annotation, CoreColorValueRecord* color) {
  if (!color) Fail(EngineError::BadArgument);
  // The record is filled whatever the list holds; the result tells whether the number of
  // components is that of a device color. Two components, for example, leave the default color of
  // ColorOf in the record.
  std::vector<double> const components = NumbersOf(GetEntry(annotation, Names::C));
  *color = ColorOf(components);
  return IsDeviceColor(components.size());
}

void SetColor(QorObj annotation, CoreColorValueRecord const* color) {
  if (!color) Fail(EngineError::BadArgument);
  // The family decides how many components are read from the record: one for gray, three for RGB,
  // four otherwise. The rest of the record's components are not stored.
  Fixed const* const components = color->components;
  PutEntry(annotation, Names::C,
           NewNumbers({}, std::vector<Fixed>(components, components + ComponentsOf(color->family))));
}

void SetNormalAppearance(QorObj annotation, FormElement& form) {
  if (form.Type() != ElementType::Form) Fail(EngineError::BadArgument);
  Document::Of(form.stream).Settle(Purpose::Reading);
  QorDoc const store = GetStore(annotation);
  QorObj const looks = GetEntry(annotation, Names::AP);
  // The form that is the look already needs nothing done. Going on could put a copy of it in its
  // place.
  if (GetEntry(looks, Names::N) == form.stream) return;
  // Only an unused form of the annotation's own store becomes the look itself. A form that
  // something uses is copied, so that changing the box below does not change it elsewhere, and one
  // of another store is copied because an entry cannot refer to it.
  bool const isUsed = !UsersOf(form.stream).empty(), isHere = GetStore(form.stream) == store;
  // A form drawn in page space gets the annotation's rectangle as its box. The flag is cleared
  // even when the form is in use and its box stays, so a second call does not take the rectangle
  // of another annotation.
  if (std::optional<Box> const rect = ReadBox(GetEntry(annotation, Names::Rect)); form.isInPageSpace && rect) {
    if (!isUsed) form.boxOfLook = rect;
    form.isInPageSpace = false;
  }
  if (isUsed || !isHere) form.BringResources({});
  QorObj const own = isUsed || !isHere ? Copy(form.stream, store, Indirect::Yes) : form.stream.Get();
  if (!isHere) AddCopiedLayers(Document::Of(form.stream), Document::Of(store));
  // The box goes to the form that is stored, which may be the copy; the caller's stream then keeps
  // its own.
  if (form.boxOfLook) PutEntry(own, Names::BBox, NewBox({}, *form.boxOfLook));
  // Others may share them.
  if (IsIndirect(looks) && IsDictionary(looks)) PutEntry(annotation, Names::AP, Copy(looks, store, Indirect::No));
  PutEntry(NeedDictionary(store, annotation, Names::AP), Names::N, own);
}

Box BoxOf(FixedRect const* rect) {
  if (!rect) Fail(EngineError::BadArgument);
  Box const box = FromFixed(*rect);
  return Box::Between({box.left, box.bottom}, {box.right, box.top});
}

// Callers give 16.16 numbers, which need few digits.
void PutRect(QorObj annotation, Box const& box) {
  std::vector<Fixed> const sides = {ToFixed(box.left), ToFixed(box.bottom), ToFixed(box.right), ToFixed(box.top)};
  PutEntry(annotation, Names::Rect, NewNumbers({}, sides));
}

// A mark for redaction takes along what it covers: something else than what is seen would be removed otherwise.
void MoveQuads(QorObj mark, Box const& to) {
  std::optional<Box> const from = ReadBox(GetEntry(mark, Names::Rect));
  std::vector<double> numbers = NumbersOf(GetEntry(mark, Names::QuadPoints));
  // Without an old rectangle there is nothing to measure from, and without quads nothing to move.
  if (!from || numbers.empty()) return;
  // A side without length gives no ratio, so along that axis the points are only shifted.
  auto const scale = [](double wanted, double size) { return size > 0 ? wanted / size : 1; };
  double const x = scale(to.Width(), from->Width()), y = scale(to.Height(), from->Height());
  // Numbers go in pairs of x and y; a last one without a partner stays as it is. When a rectangle
  // with left 100 and width 50 goes to left 200 and width 100, x is 2, and a point at 110 comes to
  // 200 + 10 * 2 = 220.
  for (size_t i = 0; i + 1 < numbers.size(); i += 2) {
    numbers[i] = to.left + (numbers[i] - from->left) * x;
    numbers[i + 1] = to.bottom + (numbers[i + 1] - from->bottom) * y;
  }
  PutEntry(mark, Names::QuadPoints, NewNumbers({}, numbers));
}

QorObj Create(QorObj page, Atom subtype, FixedRect const* rect) {
  // BoxOf raises BadArgument for a null rectangle before anything is made. NewAnnotation has
  // written a Rect already, which PutRect replaces with one made from 16.16 numbers. The page's
  // list is not touched here.
  QorObj const annotation = NewAnnotation(page, subtype, BoxOf(rect));
  PutRect(annotation, BoxOf(rect));
  return annotation;
}

bool MayDo(Document& document, PermOperation operation) {
  // The question is about the document as a whole, and each answer other than Granted counts as
  // no.
  return document.Part<Security>().Request(RARuziv::kDocumentObject, operation, nullptr) == PermStatus::Granted;
}

void FillListSlots() {
  Fill(RARuziv::CountAnnotations,
       [](CorePage page) { return CountItems(GetEntry(Page::Of(page).object, Names::Annots)); });
  Fill(RARuziv::GetAnnotation, [](CorePage page, int32_t index) {
    QorObj const list = GetEntry(Page::Of(page).object, Names::Annots);
    // A bad index is the caller's mistake and raises an error. A damaged item in the list is not,
    // so it gives a null handle below, and a caller who goes through the list by its count can
    // carry on.
    if (index < 0 || index >= CountItems(list)) Fail(EngineError::BadIndex);
    QorObj const annotation = GetItem(list, index);
    if (!IsGoodDictionary(annotation)) return CoreAnnotation();
    Attempt([&] { FollowValue(annotation); });
    return CoreAnnotation{annotation};
  });
  Fill(RARuziv::CreateAnnotation, [](CorePage page, Atom subtype, FixedRect const* rect) {
    // The annotation names the page but is not in its list until AddAnnotation puts it there.
    // AddNewAnnotation does both at once.
    return CoreAnnotation{Create(Page::Of(page).object, subtype, rect)};
  });
  Fill(RARuziv::AddNewAnnotation, [](CorePage handle, int32_t index, Atom subtype, FixedRect const* rect) {
    QorObj const page = Page::Of(handle).object, annotation = Create(page, subtype, rect);
    ListAnnotation(page, index, annotation);
    return CoreAnnotation{annotation};
  });
  Fill(RARuziv::AddAnnotation, [](CorePage handle, int32_t index, CoreAnnotation annotation) {
    QorObj const page = Page::Of(handle).object, dictionary = DictionaryOf(annotation);
    // RemoveAnnotation destroys an annotation that no other page lists, so listing one twice by
    // mistake is turned down here. IsListed also looks at the page that the annotation names as
    // its own.
    if (IsListed(page, dictionary)) Fail(EngineError::BadArgument, "The annotation is on a page already.");
    ListAnnotation(page, index, dictionary);
  });
  Fill(RARuziv::RemoveAnnotation, [](CorePage page, int32_t index) { RemoveAnnotation(Page::Of(page).object, index); });
  Fill(RARuziv::GetAnnotationIndex, [](CorePage page, CoreAnnotation annotation) {
    // The result is negative when the page does not list the annotation.
    return FindItem(GetEntry(Page::Of(page).object, Names::Annots), annotation);
  });
}

void FillCopySlots() {
  Fill(RARuziv::CanCopyAnnotation, [](CorePage page, CoreAnnotation annotation) {
    // The permission is asked for only when the handle leads to a dictionary.
    return Bool16(FindDictionary(annotation) && MayDo(Page::Of(page).document, PermOperation::Copy));
  });
  Fill(RARuziv::CopyAnnotation,
       [](CorePage, CoreAnnotation annotation) { return AnnotationCopy::HandOut(DictionaryOf(annotation)); });
  Fill(RARuziv::CanPasteAnnotation, [](CorePage page, FixedPoint const*, CoreAnnotationCopy) {
    // The permission of the document that would receive the annotation decides alone. The point
    // and the copy are not looked at; a null copy raises its error in PasteAnnotation.
    return Bool16(MayDo(Page::Of(page).document, PermOperation::Annotate));
  });
  Fill(RARuziv::PasteAnnotation, [](CorePage page, FixedPoint const* point, CoreAnnotationCopy copy) {
    std::optional<Point> place;
    // Without a point the place stays empty, and Paste leaves the coordinates as they were copied.
    if (point) place = FromFixed(*point);
    return CoreAnnotation{AnnotationCopy::Of(copy).Paste(Page::Of(page).object, place)};
  });
  Fill(RARuziv::FreeAnnotationCopy, [](CoreAnnotationCopy copy) { AnnotationCopy::Free(copy); });
}

}  // namespace

void FillAnnotationSlots() {
  Document::GiveEach<FilledFields>();
  FillListSlots();
  FillCopySlots();

  Fill(RARuziv::IsAnnotationValid, [](CoreAnnotation annotation) { return Bool16(IsDictionary(annotation)); });
  // Two null handles are not the same annotation, which is why the first is tested before they are
  // compared.
  Fill(RARuziv::IsSameAnnotation, [](CoreAnnotation a, CoreAnnotation b) { return Bool16(a && AreEqual(a, b)); });
  Fill(RARuziv::GetAnnotationObject, [](CoreAnnotation annotation) { return FindDictionary(annotation); });
  Fill(RARuziv::GetAnnotationSubtype,
       [](CoreAnnotation annotation) { return GetName(GetEntry(DictionaryOf(annotation), Names::Subtype)); });

  Fill(RARuziv::GetAnnotationRect, [](CoreAnnotation annotation, FixedRect* rect) {
    // An annotation whose Rect cannot be read gives the default box and no error; only a null
    // pointer raises one.
    if (!rect) Fail(EngineError::BadArgument);
    *rect = ToFixed(ReadBox(GetEntry(DictionaryOf(annotation), Names::Rect)).value_or(Box()));
  });
  Fill(RARuziv::SetAnnotationRect, [](CoreAnnotation annotation, FixedRect const* rect) {
    Box const box = BoxOf(rect);
    // MoveQuads measures from the old Rect, so it has to run before PutRect replaces it.
    if (GetName(GetEntry(DictionaryOf(annotation), Names::Subtype)) == Names::Redact) MoveQuads(annotation, box);
    PutRect(annotation, box);
  });
  Fill(RARuziv::GetAnnotationFlags, [](CoreAnnotation annotation) {
    return static_cast<AnnotationFlags>(GetInteger(GetEntry(DictionaryOf(annotation), Names::F)));
  });
  Fill(RARuziv::SetAnnotationFlags, [](CoreAnnotation annotation, AnnotationFlags flags) {
    PutEntry(DictionaryOf(annotation), Names::F, NewInteger({}, static_cast<int32_t>(flags)));
  });
  Fill(RARuziv::GetAnnotationColor, [](CoreAnnotation annotation, CoreColorValueRecord* color) {
    return GetColor(DictionaryOf(annotation), color);
  });
  Fill(RARuziv::SetAnnotationColor,
       [](CoreAnnotation annotation, CoreColorValueRecord const* color) { SetColor(DictionaryOf(annotation), color); });

  Fill(RARuziv::GetAnnotationTitle, [](CoreAnnotation annotation, CoreTextHandle title) {
    TextOf(title) = GetText(DictionaryOf(annotation), Names::T);
  });
  Fill(RARuziv::SetAnnotationTitle, [](CoreAnnotation annotation, CoreTextHandle title) {
    PutText(DictionaryOf(annotation), Names::T, TextOf(title));
  });
  Fill(RARuziv::GetAnnotationContents, [](CoreAnnotation annotation, CoreTextHandle contents) {
    TextOf(contents) = GetText(DictionaryOf(annotation), Names::Contents);
  });
  Fill(RARuziv::SetAnnotationContents, [](CoreAnnotation annotation, CoreTextHandle contents) {
    // The formatted text goes only when the plain text differs, so a caller who sets the same
    // contents again does not lose it. The comparison has to come before PutText.
    QorObj const dictionary = DictionaryOf(annotation);
    // Viewers prefer the text with its fonts, which would still be the old one.
    if (GetText(dictionary, Names::Contents) != TextOf(contents)) RemoveEntry(dictionary, MakeAtom("RC"));
    PutText(dictionary, Names::Contents, TextOf(contents));
  });

  Fill(RARuziv::SetNormalAppearance, [](CoreAnnotation annotation, CoreElement form) {
    SetNormalAppearance(DictionaryOf(annotation), As<FormElement>(form));
  });

  Fill(RARuziv::GetNormalAppearance, [](CoreAnnotation annotation) {
    QorObj const dictionary = DictionaryOf(annotation);
    Document& document = Document::Of(GetStore(dictionary));
    QorObj look = ShownLook(document, dictionary);
    // ShownLook may give another look than the annotation's own normal one. Such a look is made
    // anew below with the fonts that the document keeps for lent looks; the annotation's own is
    // handed out as it is.
    bool const isMade = look != GetEntry(GetEntry(dictionary, Names::AP), Names::N);
    if (isMade) {
      FieldFonts& fonts = document.Part<FontsOfLentLooks>().fonts;
      // This is asked on each call, as the fonts outlast the call and the answer may have changed
      // since.
      fonts.areEmbedded = NeedsEmbeddedFonts(document);
      look = document.Part<FilledFields>().MakeLook(dictionary, &fonts);
    }
    // The look is noted for the annotation after it was made anew, so that the note is about the
    // stream that the caller gets. RemoveAnnotation asks the same part for the annotation's looks
    // before it destroys the annotation.
    document.Part<CarriedMarks>().NoteLook(dictionary, look);
    return look;
  });

  Fill(RARuziv::GetDefaultAppearance, [](CoreAnnotation annotation, CoreDefaultAppearanceRecord* record) {
    if (!record) Fail(EngineError::BadArgument);
    QorObj const text = GetEntry(DictionaryOf(annotation), Names::DA);
    // Without a string there is no default appearance: the result is 0 and the record stays
    // untouched.
    if (TypeOf(text) != ObjectType::String) return Bool16(0);
    DefaultAppearance const look = ReadDefaultAppearance(GetString(text));
    // A look without a font gives Atom::None and not the atom of an empty name. Likewise a missing
    // color becomes the default color of ColorOf.
    record->font = look.font.empty() ? Atom::None : MakeAtom(look.font);
    record->fontSize = look.size;
    record->color = ColorOf(look.color);
    return Bool16(1);
  });

  Fill(RARuziv::SetLinkAction, [](CoreAnnotation annotation, CoreAction action) {
    // A link has either an action or a destination. Dest goes only after PutAction has succeeded,
    // so an error there leaves the link as it was.
    PutAction(DictionaryOf(annotation), action);
    RemoveEntry(annotation, Names::Dest);
  });
  Fill(RARuziv::RemoveLinkAction, [](CoreAnnotation annotation) {
    // This has to be asked before the entry goes. Only the action counts: a link with nothing but
    // a Dest keeps it, and the result is 0.
    bool const hadAction = HasEntry(DictionaryOf(annotation), Names::A);
    RemoveEntry(annotation, Names::A);
    return Bool16(hadAction);
  });

  Fill(RARuziv::GetAnnotationMembership,
       [](CoreAnnotation annotation) { return HandleOf<CoreOCMD>(GetEntry(DictionaryOf(annotation), Names::OC)); });
  Fill(RARuziv::SetAnnotationMembership, [](CoreAnnotation annotation, CoreOCMD membership) {
    QorObj const mark = DictionaryOf(membership);
    // An entry can refer only to objects of its own document, so a membership of another one
    // raises an error before the annotation is changed.
    if (GetStore(mark) != GetStore(DictionaryOf(annotation))) {
      Fail(EngineError::BadArgument, "The layers are those of another document.");
    }
    PutEntry(annotation, Names::OC, mark);
  });
  Fill(RARuziv::RemoveAnnotationMembership,
       [](CoreAnnotation annotation) { RemoveEntry(DictionaryOf(annotation), Names::OC); });
  Fill(RARuziv::IsAnnotationVisible, [](CoreAnnotation annotation, CoreOCContext context) {
    return Bool16(IsShown(GetEntry(DictionaryOf(annotation), Names::OC), context));
  });
}
