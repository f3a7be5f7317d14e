#include "engine/printing/printed_pages.h"

#include <algorithm>

#include "engine/api/codes_annotations.h"
#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/content/spelling.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/document/security.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

FlatteningSettings PrintedFlattening(int quality, int fineDpi, double coarseDpi) {
  constexpr double kLowest = 36, kHighest = 2400, kUsual = 150;
  FlatteningSettings settings;
  settings.isWhole = quality <= 0;
  settings.pictures.fineDpi = std::clamp<double>(fineDpi, kLowest, kHighest);
  settings.pictures.coarseDpi = std::min(settings.pictures.fineDpi, coarseDpi >= kLowest ? coarseDpi : kUsual);
  return settings;
}

void RespectPermissions(Document& document, PageProgramOptions& options) {
  auto const isPermitted = [&](PermOperation operation) {
    return document.Part<Security>().Request(1, operation, nullptr) == PermStatus::Granted;
  };
  if (!isPermitted(PermOperation::Print)) Fail(EngineError::NotPermitted, "It must not be printed.");
  if (isPermitted(PermOperation::PrintHighQuality)) return;
  constexpr double kLowResolution = 150;
  options.isPicture = true;
  options.pictureResolution = kLowResolution;
}

PrintedPages::PrintedPages(Document& document, PrintedPagesSettings settings)
    : document_(document), settings_(std::move(settings)) {
  CheckContext(document, settings_.layers);
  printing_.emplace(document, settings_.layers, settings_.appliesPrintStates);
}

std::vector<Appearance> PrintedPages::AppearancesIn(Document& document, QorObj page, CoreOCContext layers) const {
  if (settings_.what == PrintWhat::WithoutAnnotations || settings_.annotations == PrintAnnots::None) return {};
  bool const areAllPrinted = settings_.annotations == PrintAnnots::All;  // those that are only seen on screens, too
  std::vector<Appearance> shown = AppearancesOf(document, page, areAllPrinted ? ShownOn::Any : ShownOn::Paper, layers);
  if (settings_.what == PrintWhat::FormFieldsOnly) {
    auto const isNone = [](Appearance const& one) {
      return GetName(GetEntry(one.annotation, Names::Subtype)) != Names::Widget;
    };
    shown.erase(std::remove_if(shown.begin(), shown.end(), isNone), shown.end());
  }
  return shown;
}

namespace {

bool IsFixed(Appearance const& shown) {
  return !IsNull(shown.form) && IsDictionary(GetEntry(shown.annotation, Names::FixedPrint));
}

void SetFlags(QorObj annotation, AnnotationFlags flags) {
  PutEntry(annotation, Names::F, NewInteger({}, static_cast<int32_t>(flags)));
}

// Shows the form in the annotation's place, where its own matrix leads it. Nothing beyond the box is seen.
void SetLook(QorObj annotation, QorObj form, Box const& box) {
  QorObj const looks = NewDictionary({});
  PutEntry(looks, Names::N, form);
  PutEntry(annotation, Names::AP, looks);
  PutEntry(annotation, Names::Rect, NewBox({}, box));
  SetFlags(annotation, AnnotationFlags::Print);
}

// Watermarks may have a place and a size on paper, whatever becomes of the page there.
void FixOnPaper(Appearance const& shown, Sheet const& sheet, Matrix const& toPage) {
  std::optional<Box> const box = ReadBox(GetEntry(shown.form, Names::BBox));
  if (!box) return;
  QorObj const fixed = GetEntry(shown.annotation, Names::FixedPrint);
  auto const part = [&](Atom key) { return GetDouble(GetEntry(fixed, key)); };
  double const scale = sheet.place.MeanScale() / sheet.unit;  // of the page: only how it is turned counts
  Matrix const turned = {sheet.place.a / scale, sheet.place.b / scale, sheet.place.c / scale, sheet.place.d / scale};
  Matrix const upright = ReadMatrix(GetEntry(shown.form, Names::Matrix)) * shown.place * turned;
  Box const own = box->Transformed(upright);
  Matrix const matrix = upright * Matrix::Move(-own.left, -own.bottom) * ReadMatrix(GetEntry(fixed, Names::Matrix)) *
                        Matrix::Move(part(Names::H) * sheet.width, part(Names::V) * sheet.height) * toPage;
  QorObj const form = Copy(shown.form, GetStore(shown.form), Indirect::Yes);
  PutEntry(form, Names::Matrix, NewMatrix(matrix));
  SetLook(shown.annotation, form, box->Transformed(matrix));
}

// Nothing of it is seen beyond the box.
void CutTo(Box const& visible, Appearance const& shown) {
  std::optional<Box> const own = ReadBox(GetEntry(shown.form, Names::BBox));
  if (!own) return;
  Box const box = own->Transformed(ReadMatrix(GetEntry(shown.form, Names::Matrix)) * shown.place);
  if (box.Intersection(visible) == box) return;
  QorDoc const store = GetStore(shown.form);
  QorObj const entries = NewDictionary({}), resources = NewDictionary({}), forms = NewDictionary({});
  PutEntry(forms, Names::Form, shown.form);
  PutEntry(resources, Names::XObject, forms);
  PutEntry(entries, Names::Resources, resources);
  PutEntry(entries, Names::Subtype, NewName({}, Names::Form));
  PutEntry(entries, Names::BBox, NewBox({}, visible));
  SetLook(shown.annotation, NewFlateStream(store, SpellMatrix(shown.place) + " cm /Form Do", entries), visible);
}

void CutContentTo(Box const& visible, QorObj page) {
  Path box;
  box.Rectangle(visible.left, visible.bottom, visible.Width(), visible.Height());
  QorObj const old = GetEntry(page, Names::Contents), contents = NewArray({});
  InsertItem(contents, 0, NewFlateStream(GetStore(page), SpellPath(box) + "W n\n"));
  if (!IsArray(old) && !IsNull(old)) InsertItem(contents, 1, old);
  for (int32_t i = 0; i < CountItems(old); i++) InsertItem(contents, i + 1, GetItem(old, i));
  PutEntry(page, Names::Contents, contents);
}

}  // namespace

PrintedPage PrintedPages::At(int32_t index, Box const& visible, Sheet const& sheet) {
  QorObj const page = document_.Part<Pages>().At(index);
  Tolerance const tolerance(page, Damage::Accept);  // what is lost must not hide the rest
  WorkLimit limit(WorkScope::kMostForPage);
  CancelScope const scope(nullptr, &limit);
  bool const hasContent = settings_.what != PrintWhat::FormFieldsOnly;
  std::vector<Appearance> shown = AppearancesIn(document_, page, Layers());
  bool const isTransparent = (hasContent && HasTransparency(document_, page, false)) ||
                             std::any_of(shown.begin(), shown.end(), [&](Appearance const& one) {
                               return !IsNull(one.form) && HasTransparency(document_, one.form);
                             });
  // White letters of placed artwork that say that they overprint would vanish.
  bool const needsGroups = hasContent && !isTransparent && HasOverprintInGroups(document_, page);
  std::optional<Matrix> const toPage = sheet.place.Inverse();
  bool const hasFixed = toPage && std::any_of(shown.begin(), shown.end(), IsFixed);
  if (!isTransparent && !needsGroups && !hasFixed) return {document_, page, Layers(), std::move(shown), visible};
  if (isTransparent && settings_.refusesTransparency) {
    Refuse("Printing the transparency of page " + std::to_string(index + 1) + " as it is (DisableFlattening)");
  }

  if (!copy_) {
    copy_.emplace(document_);
    TakeLayerStates(**copy_, document_, Layers());
  }
  Document& copy = **copy_;
  Tolerance const copyTolerance(copy.Store(), Damage::Accept);
  QorObj const own = copy.Part<Pages>().At(index);
  Box const all = hasFixed ? Box{0, 0, sheet.width, sheet.height}.Transformed(*toPage) : visible;
  if (ready_.insert(index).second) {
    if (!hasContent) RemoveEntry(own, Names::Contents);
    // What is not printed must not shine through. Other pages may have the same annotations.
    QorObj const annotations = NewArray({});
    for (Appearance& one : AppearancesIn(copy, own, {})) {
      one.annotation = Copy(one.annotation, copy.Store().Handle(), Indirect::Yes);
      InsertItem(annotations, CountItems(annotations), one.annotation);
      auto const flags = static_cast<AnnotationFlags>(GetInteger(GetEntry(one.annotation, Names::F)));
      SetFlags(one.annotation, AnnotationFlags::Print | (flags & AnnotationFlags::NoRotate));  // seen wherever printed
      if (IsFixed(one)) {
        FixOnPaper(one, sheet, *toPage);
      } else if (hasFixed) {
        CutTo(visible, one);
      }
    }
    PutEntry(own, Names::Annots, annotations);
    if (hasFixed && hasContent) CutContentTo(visible, own);
    FlatteningSettings flattening = settings_.flattening;
    flattening.dropsGroups = needsGroups;
    if (isTransparent || needsGroups) FlattenTransparency(copy, {own}, flattening);
  }
  return {copy, own, {}, AppearancesIn(copy, own, {}), all};
}
