// Annotations whose looks become a part of the page.
#include "engine/annotations/annotations.h"
#include "engine/api/raruziv_annotations.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/content/graphic_state.h"
#include "engine/content/new_resources.h"
#include "engine/content/spelling.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/editing/field_looks.h"
#include "engine/editing/live_content.h"
#include "engine/editing/page_stamp.h"
#include "engine/objects/import.h"

namespace {

// The look itself fills a box at the origin. Others expect to find it where it is shown.
QorObj FieldOnPage(QorObj widget) {
  QorObj const look = MakeFieldLook(Document::Of(widget), widget);
  std::optional<Box> const box = ReadBox(GetEntry(look, Names::BBox)), place = ReadBox(GetEntry(widget, Names::Rect));
  if (!box || !place) return {};
  Box const turned = box->Transformed(ReadMatrix(GetEntry(look, Names::Matrix)));
  NewResources resources(Document::Temporary(), {});
  std::string const text = SpellMatrix(Matrix::Move(place->left - turned.left, place->bottom - turned.bottom)) +
                           " cm " + resources.NameOf(ResourceKind::XObject, look) + " Do";
  return NewForm(Document::Temporary(), text, resources.Dictionary(), *place);
}

void FlattenAnnotations(Document& document, QorObj page, Atom subtype) {
  auto const isMeant = [&](QorObj annotation) {
    auto const flags = static_cast<AnnotationFlags>(GetInteger(GetEntry(annotation, Names::F)));
    if (Has(flags, AnnotationFlags::NoView) && !Has(flags, AnnotationFlags::Hidden)) return false;  // for printers
    Atom const kind = GetName(GetEntry(annotation, Names::Subtype));
    // A mark for a redaction would cover what can still be read. Pop-ups go with what they belong to.
    if (subtype != Atom::None) return kind == subtype;
    return kind != Names::Link && kind != Names::Redact && kind != Names::Popup;
  };
  PageStamps stamps(document);
  for (Appearance const& shown : AppearancesOf(document, page, false, {})) {
    if (IsNull(shown.form) || !isMeant(shown.annotation)) continue;
    stamps.Put(page, BringInto(document.Store().Handle(), shown.form), shown.place, PageStamps::Side::Above);
  }
  stamps.Apply();
  // Readers that know XFA would show its form in place of the pages.
  if (subtype == Atom::None || subtype == Names::Widget) {
    RemoveEntry(GetEntry(document.Store().Catalog(), Names::AcroForm), Names::XFA);
  }
  QorObj const annotations = GetEntry(page, Names::Annots);
  for (int32_t i = CountItems(annotations) - 1; i >= 0; i--) {
    if (isMeant(GetItem(annotations, i))) RemoveAnnotation(page, i);
  }
}

}  // namespace

void FillFlatAnnotationSlots() {
  Fill(RARuziv::MakeFieldLook, [](CoreAnnotation annotation) { return FieldOnPage(annotation); });
  Fill(RARuziv::FlattenAnnotations, [](CorePage handle, Atom subtype) {
    Page& page = Page::Of(handle);
    FlattenAnnotations(page.document, page.object, subtype);
  });
}
