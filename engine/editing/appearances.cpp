/*
 * Works out which form stands for an annotation and which matrix takes it to the page.
 * AppearancesOf leads the way: it drops what is hidden, lets ShownForm choose the stream, scales
 * it into the annotation's rectangle with PlaceOf and then lets Upright turn it. PlaceOfForm
 * multiplies the same two matrices for a single form, so both must change together. Looks that are
 * made here rather than read go to a temporary document, not into the file. Link borders take a
 * path of their own, as strokes sent straight to a sink.
 */
#include "engine/editing/appearances.h"

#include <algorithm>
#include <string_view>

#include "engine/api/codes_annotations.h"
#include "engine/base/names.h"
#include "engine/base/quarter_turns.h"
#include "engine/color/device_color.h"
#include "engine/content/graphic_state.h"
#include "engine/content/interpreter.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/editing/field_looks.h"
#include "engine/editing/filled_fields.h"
#include "engine/editing/plain_looks.h"
#include "engine/objects/object.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/layers.h"
#include "engine/structure/looks.h"

namespace {

AnnotationFlags FlagsOf(QorObj annotation) {
  return static_cast<AnnotationFlags>(GetInteger(GetEntry(annotation, Names::F)));
}

// Screen and paper ask different flags: paper needs Print, the screen needs the absence of NoView,
// and Any is content with either. With both Print and NoView set, an annotation shows for Paper
// and Any but not for Screen; with neither, for Screen and Any but not for Paper.
bool IsVisible(QorObj annotation, ShownOn where, CoreOCContext layers) {
  AnnotationFlags const flags = FlagsOf(annotation);
  if (Has(flags, AnnotationFlags::Hidden) || IsLeftOutAsUnknown(annotation)) return false;
  bool const isPrinted = where != ShownOn::Screen && Has(flags, AnnotationFlags::Print);
  bool const isSeen = where != ShownOn::Paper && !Has(flags, AnnotationFlags::NoView);
  if (!isPrinted && !isSeen) return false;
  if (GetName(GetEntry(annotation, Names::Subtype)) == Names::Popup) return false;
  QorObj const layer = GetEntry(annotation, Names::OC);
  return IsNull(layer) || IsShown(layer, layers);
}

// The form's box, as its matrix turns it, fills the annotation's rectangle.
std::optional<Matrix> PlaceOf(QorObj annotation, QorObj form) {
  std::optional<Box> const rectangle = ReadBox(GetEntry(annotation, Names::Rect));
  std::optional<Box> const own = ReadBox(GetEntry(form, Names::BBox));
  if (!rectangle || !own) return {};
  Box const box = own->Transformed(ReadMatrix(GetEntry(form, Names::Matrix)));
  // A side without extent can't be stretched, so it keeps its size and is only moved.
  auto const scale = [](double wanted, double size) { return size > 0 ? wanted / size : 1; };
  double const x = scale(rectangle->Width(), box.Width()), y = scale(rectangle->Height(), box.Height());
  // The move makes up for what scaling does to the box's corner. A box from 10 to 60 in a
  // rectangle from 100 to 200 has scale 2 and move 100 - 10 * 2 = 80, so 10 goes to 100 and 60 to
  // 200.
  return Matrix{x, 0, 0, y, rectangle->left - box.left * x, rectangle->bottom - box.bottom * y};
}

// Those that don't turn with the page stay upright below their upper left corner.
Matrix Upright(QorObj annotation, int rotation) {
  std::optional<Box> const rectangle = ReadBox(GetEntry(annotation, Names::Rect));
  if (!rectangle || !Has(FlagsOf(annotation), AnnotationFlags::NoRotate)) return {};
  double const x = rectangle->left, y = rectangle->top;
  // Moves the upper left corner to the origin, turns there and moves back, so that this corner is
  // the one point that stays.
  return Matrix::Move(-x, -y) * QuarterTurn(rotation) * Matrix::Move(x, y);
}

}  // namespace

QorObj ShownLook(Document& document, QorObj annotation) {
  QorObj const look = GetEntry(GetEntry(annotation, Names::AP), Names::N);
  if (GetName(GetEntry(annotation, Names::Subtype)) != Names::Widget) return look;
  FilledFields const& filled = document.Part<FilledFields>();
  // Only fields get this far. Their own look counts as long as neither their value nor their
  // signature has outdated it.
  bool const isSeen = HasNormalLook(annotation) && !filled.HasOldLook(annotation) && !filled.HasOldSign(annotation);
  return isSeen ? look : filled.MakeLook(annotation);
}

QorObj ShownForm(Document& document, QorObj annotation) {
  QorObj form = ShownLook(document, annotation);
  // A look with several states is a dictionary of streams, from which the present state picks one.
  // A state without an entry ends up as null below.
  if (IsDictionary(form)) form = GetEntry(form, StateOf(annotation));
  return TypeOf(form) == ObjectType::Stream ? form : QorObj();
}

bool IsLeftOutAsUnknown(QorObj annotation) {
  static constexpr std::string_view kKnown[] = {
      "Text",        "Link",      "FreeText",       "Line",     "Square",    "Circle",     "Polygon",
      "PolyLine",    "Highlight", "Underline",      "Squiggly", "StrikeOut", "Caret",      "Stamp",
      "Ink",         "Popup",     "FileAttachment", "Sound",    "Movie",     "Screen",     "Widget",
      "PrinterMark", "TrapNet",   "Watermark",      "3D",       "Redact",    "Projection", "RichMedia"};
  // The flag matters for unknown kinds alone: a Stamp that has it is still shown.
  return Has(FlagsOf(annotation), AnnotationFlags::Invisible) &&
         std::find(std::begin(kKnown), std::end(kKnown), AtomText(GetName(GetEntry(annotation, Names::Subtype)))) ==
             std::end(kKnown);
}

std::vector<Appearance> AppearancesOf(Document& document, QorObj page, ShownOn where, CoreOCContext layers) {
  int const rotation = document.Part<Pages>().Rotation(page);
  std::vector<Appearance> appearances;
  QorObj const annotations = GetEntry(page, Names::Annots);
  for (int32_t i = 0; i < CountItems(annotations); i++) {
    // Wrapped one by one, so that a damaged annotation does not cost the page those after it.
    MeetsDamage([&] {
      QorObj const annotation = GetItem(annotations, i);
      if (!IsDictionary(annotation) || !IsVisible(annotation, where, layers)) return;
      QorObj form = ShownForm(document, annotation);
      std::optional<Matrix> place = PlaceOf(annotation, form);
      // A plain look only stands in where the annotation has none. One that has a look without a
      // usable box keeps its entry in the list, with a null form.
      if (!place && !HasNormalLook(annotation)) {
        form = MakePlainLook(Document::Temporary(), annotation);
        // The plain look is already in the page's space, so nothing is scaled.
        if (!IsNull(form)) place = Matrix{};
      }
      appearances.push_back(
          {annotation, place ? form : QorObj(), place.value_or(Matrix{}) * Upright(annotation, rotation)});
    });
  }
  return appearances;
}

bool ShowsTransparency(Document& document, QorObj page) {
  auto const isOpaque = [](QorObj annotation) { return !HasTransparentPlainLook(annotation); };
  // Annotations are gone through only if the page itself has no transparency. A single one that
  // isn't opaque is enough.
  return HasTransparency(document, page, true) || !EnumerateItems(GetEntry(page, Names::Annots), isOpaque);
}

Matrix PlaceOfForm(Document& document, QorObj page, QorObj annotation, QorObj form) {
  return PlaceOf(annotation, form).value_or(Matrix{}) * Upright(annotation, document.Part<Pages>().Rotation(page));
}

void DrawLinkBorder(QorObj annotation, Matrix const& place, Sink& sink) {
  if (GetName(GetEntry(annotation, Names::Subtype)) != Names::Link) return;
  std::optional<Box> const box = ReadBox(GetEntry(annotation, Names::Rect));
  QorObj const border = GetEntry(annotation, Names::Border), style = GetEntry(annotation, Names::BS);
  GraphicState state = Interpreter::InitialState(place);
  QorObj const width = IsDictionary(style) ? GetEntry(style, Names::W) : GetItem(border, 2);
  // The style dictionary wins over the older border array, whose third item is the width. A style
  // that names no width means 1.
  state.line.width = IsDictionary(style) && IsNull(width) ? 1 : GetDouble(width);
  // One that leaves no room is a mistake of the file.
  if (box && state.line.width * 2 > std::min(box->Width(), box->Height())) state.line.width = 1;
  if (!box || (!IsArray(border) && !IsDictionary(style)) || !(state.line.width > 0)) return;
  std::vector<double> dashes;
  if (IsArray(GetItem(border, 3))) dashes = NumbersOf(GetItem(border, 3));
  // A dashed style replaces the dashes of the border array, and has dashes of 3 if it lists none.
  if (GetName(GetEntry(style, Names::S)) == Names::D) {
    dashes = NumbersOf(GetEntry(style, Names::D));
    if (dashes.empty()) dashes = {3};
  }
  state.line.dashes = MakeDashes(std::move(dashes));
  // Without an array of colors the initial state's stroke color stays. An array that makes no
  // color, such as an empty one, means that no border is drawn.
  if (std::optional<Color> const color = DeviceColor(NumbersOf(GetEntry(annotation, Names::C)))) {
    state.stroke = *color;
  } else if (IsArray(GetEntry(annotation, Names::C))) {
    return;  // none
  }
  // The effects are held by pointer and other states may share them, so a copy is changed.
  auto effects = std::make_shared<Effects>(*state.effects);
  effects->strokeAdjust = true;  // all sides look the same
  state.effects = std::move(effects);
  // A stroke lies half on each side of its path. Moved inward by that half, it stays within the
  // rectangle: with width 2, a link from 0 to 100 has its path from 1 to 99 and paints from 0 to
  // 100.
  double const half = state.line.width / 2;
  Path path;
  if (GetName(GetEntry(style, Names::S)) == Names::U) {  // a line below
    path.MoveTo({box->left, box->bottom + half});
    path.LineTo({box->right, box->bottom + half});
  } else {
    path.Rectangle(box->left + half, box->bottom + half, box->Width() - 2 * half, box->Height() - 2 * half);
  }
  sink.TakePath({state, path, PaintOp::Stroke, {}});
}
