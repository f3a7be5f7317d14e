/*
 * Prepares pages for printing: which annotations go with them, where watermarks lie on the sheet,
 * and whether transparency must be flattened. PrintedPages::At returns the page of the document
 * itself where nothing needs a change. Otherwise it works on a copy of the document, made at the
 * first such page and kept in copy_ for those after it. Two functions beside it turn a caller's
 * settings and the document's permissions into options.
 */
#include "engine/services/printed_pages.h"

#include <algorithm>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/content/graphic_state.h"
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
  // The coarse resolution never exceeds the fine one. With 5000 and 0 the results are 2400 and
  // 150; with 72 and 0 both are 72.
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
  // Whoever may print, but not in high quality, gets pages as pictures of 150 dpi. This overrides
  // what the options said before.
  options.isPicture = true;
  options.pictureResolution = kLowResolution;
}

PrintedPages::PrintedPages(Document& document, PrintedPagesSettings settings)
    : document_(document), settings_(std::move(settings)) {
  // Reads the member, because the parameter has been moved from by now.
  if (settings_.appliesPrintStates) printing_.emplace(document, settings_.layers);
}

std::vector<Appearance> PrintedPages::AppearancesIn(Document& document, QorObj page, CoreOCContext layers) const {
  if (settings_.what == PrintWhat::WithoutAnnotations || settings_.annotations == PrintAnnots::None) return {};
  std::vector<Appearance> shown = AppearancesOf(document, page, true, layers);
  if (settings_.annotations == PrintAnnots::All) {  // those that are only seen on screens, too
    QorObj const annotations = GetEntry(page, Names::Annots);
    // Adds to the printed annotations those that only the screen shows, without taking any twice.
    // If the page lists A, B, C, and printing shows A and C while the screen shows A and B, the
    // result is A, C, B until it is sorted.
    for (Appearance& other : AppearancesOf(document, page, false, layers)) {
      auto const isSame = [&](Appearance const& one) { return one.annotation == other.annotation; };
      if (std::none_of(shown.begin(), shown.end(), isSame)) shown.push_back(std::move(other));
    }
    // Later annotations paint over earlier ones, so the order of the page has to come back.
    std::stable_sort(shown.begin(), shown.end(), [&](Appearance const& a, Appearance const& b) {
      return FindItem(annotations, a.annotation) < FindItem(annotations, b.annotation);
    });
  }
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

// Watermarks may have a place and a size on paper, whatever becomes of the page there.
void FixOnPaper(Appearance const& shown, Sheet const& sheet) {
  std::optional<Box> const box = ReadBox(GetEntry(shown.form, Names::BBox));
  std::optional<Matrix> const toPage = sheet.place.Inverse();
  // Without an inverse nothing could be led back from paper to the page. Where there is one, the
  // scale below is not zero.
  if (!box || !toPage) return;
  QorObj const fixed = GetEntry(shown.annotation, Names::FixedPrint);
  auto const part = [&](Atom key) { return GetDouble(GetEntry(fixed, key)); };
  double const scale = sheet.place.MeanScale();  // of the page: only how it is turned counts
  Matrix const turned = {sheet.place.a / scale, sheet.place.b / scale, sheet.place.c / scale, sheet.place.d / scale};
  Matrix const upright = ReadMatrix(GetEntry(shown.form, Names::Matrix)) * shown.place * turned;
  Box const own = box->Transformed(upright);
  // Reads from left to right: the turned look goes with its lower left corner to the origin, gets
  // the matrix of the watermark, moves by shares of the sheet, and returns to the space of the
  // page. A share H of 0.5 on a sheet 600 wide moves it by 300. Placing the page on the sheet
  // later undoes the last step.
  Matrix const matrix = upright * Matrix::Move(-own.left, -own.bottom) * ReadMatrix(GetEntry(fixed, Names::Matrix)) *
                        Matrix::Move(part(Names::H) * sheet.width, part(Names::V) * sheet.height) * *toPage;
  QorDoc const store = GetStore(shown.form);
  // Others may use the same form, so the new matrix goes into a copy.
  QorObj const form = Copy(shown.form, store, Indirect::Yes), looks = NewDictionary({}), numbers = NewArray({});
  for (double const number : {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f}) {
    InsertItem(numbers, CountItems(numbers), NewReal({}, FormatReal(number)));
  }
  PutEntry(form, Names::Matrix, numbers);
  PutEntry(looks, Names::N, form);
  PutEntry(shown.annotation, Names::AP, looks);
  // A viewer fits the transformed box of a look into the rectangle. As both are equal here, that
  // changes nothing more.
  PutEntry(shown.annotation, Names::Rect, NewBox(store, box->Transformed(matrix)));
}

}  // namespace

PrintedPage PrintedPages::At(int32_t index, Sheet const& sheet) {
  QorObj const page = document_.Part<Pages>().At(index);
  Tolerance const tolerance(page, Damage::Accept);  // what is lost must not hide the rest
  WorkLimit limit(WorkScope::kMostForPage);
  CancelScope const scope(nullptr, &limit);
  bool const hasContent = settings_.what != PrintWhat::FormFieldsOnly;
  std::vector<Appearance> shown = AppearancesIn(document_, page, Layers());
  // Content that is not printed does not count as transparent.
  bool const isTransparent = (hasContent && HasTransparency(document_, page, false)) ||
                             std::any_of(shown.begin(), shown.end(), [&](Appearance const& one) {
                               return !IsNull(one.form) && HasTransparency(document_, one.form);
                             });
  if (!isTransparent && std::none_of(shown.begin(), shown.end(), IsFixed)) {
    return {document_, page, Layers(), std::move(shown)};
  }
  if (isTransparent && settings_.refusesTransparency) {
    Refuse("Printing the transparency of page " + std::to_string(index + 1) + " as it is (DisableFlattening)");
  }

  if (!copy_) {
    copy_.emplace(document_);
    // The copy carries the states of the layers itself, which is why calls on it get no layers.
    TakeLayerStates(**copy_, document_, Layers());
  }
  Document& copy = **copy_;
  Tolerance const copyTolerance(copy.Store(), Damage::Accept);
  QorObj const own = copy.Part<Pages>().At(index);
  if (!hasContent) RemoveEntry(own, Names::Contents);
  // What is not printed must not shine through.
  QorObj const annotations = GetEntry(own, Names::Annots);
  std::vector<Appearance> const printed = AppearancesIn(copy, own, {});
  // Goes backwards, so that a removal does not shift the annotations still to come.
  for (int32_t i = CountItems(annotations); i-- > 0;) {
    QorObj const annotation = GetItem(annotations, i);
    if (std::none_of(printed.begin(), printed.end(),
                     [&](Appearance const& one) { return one.annotation == annotation; })) {
      RemoveItem(annotations, i);
    }
  }
  for (Appearance const& one : printed) {
    // Comes before flattening, which must see the watermarks where they will be printed.
    if (IsFixed(one)) FixOnPaper(one, sheet);
  }
  if (isTransparent) FlattenTransparency(copy, {own}, settings_.flattening);
  // Asked anew, because the steps above may have changed both looks and annotations.
  return {copy, own, {}, AppearancesIn(copy, own, {})};
}
