// Stamps pages with the look of another page, or with text. One form serves all of them.
#include <algorithm>
#include <cmath>
#include <map>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/annotations/annotations.h"
#include "engine/api/raruziv_annotations.h"
#include "engine/base/number.h"
#include "engine/base/quarter_turns.h"
#include "engine/base/tables.h"
#include "engine/color/color.h"
#include "engine/color/device_color.h"
#include "engine/content/graphic_state.h"
#include "engine/content/new_resources.h"
#include "engine/content/spelling.h"
#include "engine/document/containers.h"
#include "engine/document/document.h"
#include "engine/document/pages.h"
#include "engine/document/visible_box.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/lettering.h"
#include "engine/editing/live_content.h"
#include "engine/editing/page_stamp.h"
#include "engine/objects/damage.h"
#include "engine/structure/layers.h"

namespace {

constexpr double kRadian = 3.14159265358979323846 / 180;

// A page as it is shown: its size in points, and the way from there, lower left corner first, to the page's own space.
struct ShownPage {
  double width, height;
  Matrix toPage;
};

ShownPage Show(Document& document, QorObj page) {
  Box const box = VisibleBox(document, page);
  double const unit = GetDouble(GetEntry(page, Names::UserUnit));
  double const scale = unit > 0 && std::isfinite(unit) ? unit : 1;
  int const rotation = document.Part<Pages>().Rotation(page);
  double width = box.Width(), height = box.Height();
  if (rotation % 180) std::swap(width, height);
  Matrix const turned = QuarterTurn(rotation, width, height);
  return {width * scale, height * scale,
          Matrix::Scale(1 / scale, 1 / scale) * turned * Matrix::Move(box.left, box.bottom)};
}

class Watermark {
 public:
  Watermark(Document& document, CoreWatermarkRecord const& placement);

  // The form shows itself in the box, whose unit has so many points.
  void Put(QorObj form, Box const& box, double unit);

 private:
  bool IsMeant(int32_t page) const;
  Matrix PlaceOn(ShownPage const& page) const;
  QorObj Dressed(QorObj form);
  void Annotate(QorObj page, QorObj form, ShownPage const& shown);

  Document& document_;
  Tolerance const tolerance_;  // what is lost must not hide the rest
  CoreWatermarkRecord const& placement_;
  int32_t const lastPage_;
  double const opacity_;
  Box box_;
  double unit_ = 1;
  std::map<std::string, QorObj> looks_;  // of annotations, by how they are turned
};

Watermark::Watermark(Document& document, CoreWatermarkRecord const& placement)
    : document_(document),
      tolerance_(document.Store(), Damage::Accept),
      placement_(placement),
      lastPage_(EndOfRange(document.Part<Pages>(), placement.pages.last)),
      opacity_(std::clamp(placement.opacity, 0.f, 1.f)) {
  bool isGood = placement.scale > 0 && !std::isnan(placement.opacity);
  for (float const number : {placement.horizValue, placement.vertValue, placement.scale, placement.rotation}) {
    isGood = isGood && std::isfinite(number);
  }
  if (!isGood) Fail(EngineError::BadArgument, "a watermark needs finite numbers and a scale above 0");
  int32_t const first = placement.pages.first;
  if (first < 0 || lastPage_ < first || lastPage_ >= document.Part<Pages>().Count()) Fail(EngineError::BadPage);
}

bool Watermark::IsMeant(int32_t page) const {
  CorePageRangeRecord const& range = placement_.pages;
  if (page < range.first || page > lastPage_) return false;
  return range.pages == PageSpec::OddPages ? page % 2 == 0 : range.pages != PageSpec::EvenPages || page % 2 == 1;
}

// From the form to the page as it is shown. What is aligned is the upright box around the turned form.
Matrix Watermark::PlaceOn(ShownPage const& page) const {
  double const scale = placement_.scale * unit_, angle = placement_.rotation * kRadian;
  Matrix const turned =
      Matrix::Scale(scale, scale) * Matrix{std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), 0, 0};
  Box const box = box_.Transformed(turned);
  double const h = placement_.horizValue * (placement_.percentageValues ? page.width / 100 : 1);
  double const v = placement_.vertValue * (placement_.percentageValues ? page.height / 100 : 1);
  double x = (page.width - box.Width()) / 2 + h, y = (page.height - box.Height()) / 2 + v;
  if (placement_.horizAlign == HorizAlign::Left) x = h;
  if (placement_.horizAlign == HorizAlign::Right) x = page.width - box.Width() - h;
  if (placement_.vertAlign == VertAlign::Bottom) y = v;
  if (placement_.vertAlign == VertAlign::Top) y = page.height - box.Height() - v;
  return turned * Matrix::Move(x - box.left, y - box.bottom);
}

// With opacity, which counts for the whole, not for each overlap in it.
QorObj Watermark::Dressed(QorObj form) {
  QorDoc const store = document_.Store().Handle();
  QorObj outer = form;
  if (opacity_ < 1) {
    if (!IsDictionary(GetEntry(form, Names::Group))) {
      QorObj const group = NewDictionary({});
      PutEntry(group, Names::S, NewName({}, Names::Transparency));
      PutEntry(form, Names::Group, group);
    }
    QorObj const state = NewDictionary(store, Indirect::Yes);
    for (Atom const key : {Names::ca, Names::CA}) PutEntry(state, key, NewNumber({}, FormatReal(opacity_)));
    NewResources resources(document_, {});
    std::string const text = resources.NameOf(ResourceKind::ExtGState, state) + " gs " +
                             resources.NameOf(ResourceKind::XObject, form) + " Do";
    outer = NewForm(document_, text, resources.Dictionary(), box_);
  }
  return outer;
}

void Watermark::Put(QorObj form, Box const& box, double unit) {
  box_ = box;
  unit_ = unit;
  form = Dressed(form);
  Pages& pages = document_.Part<Pages>();
  document_.Settle(Purpose::Copying);  // so that tags follow what callers have moved
  NoLosses const noLosses(document_.Store());
  PageStamps stamps(document_);
  std::vector<std::pair<QorObj, ShownPage>> annotated;
  std::unordered_set<uint64_t> seen;  // some files list a page twice
  for (int32_t i = 0, count = pages.Count(); i < count; i++) {
    if (!IsMeant(i)) continue;
    QorObj const page = pages.At(i);
    bool const isLost = !IsDictionary(page);  // and errors are suppressed
    if (isLost || !seen.insert(page.value).second) continue;
    ShownPage const shown = Show(document_, page);
    if (placement_.fixedPrint) {
      annotated.emplace_back(page, shown);
    } else {
      stamps.Put(page, form, PlaceOn(shown) * shown.toPage,
                 placement_.onTop ? PageStamps::Side::Above : PageStamps::Side::Below);
    }
  }
  // All pages could be read.
  if (!placement_.showOnScreen || !placement_.showInPrint) {
    PutEntry(form, Names::OC, NewHiddenLayer(document_, u"Watermark", placement_.showOnScreen, placement_.showInPrint));
  }
  stamps.Apply();
  for (auto const& [page, shown] : annotated) Annotate(page, form, shown);
}

// The standard's way to have the same place and size on every paper.
void Watermark::Annotate(QorObj page, QorObj form, ShownPage const& shown) {
  QorDoc const store = document_.Store().Handle();
  Matrix const place = PlaceOn(shown), turned = place * shown.toPage;
  Box const onPaper = box_.Transformed(place);
  QorObj const annotation = NewAnnotation(page, Names::Watermark, box_.Transformed(turned));

  // Readers lay its box into the rectangle, so that the matrix has to turn it only.
  std::string const turning = SpellMatrix({turned.a, turned.b, turned.c, turned.d, 0, 0});
  QorObj& look = looks_[turning];
  if (IsNull(look)) {
    NewResources resources(document_, {});
    std::string const text = resources.NameOf(ResourceKind::XObject, form) + " Do";
    look = NewForm(document_, text, resources.Dictionary(), box_, {turned.a, turned.b, turned.c, turned.d, 0, 0});
  }
  PutEntry(NeedDictionary(store, annotation, Names::AP), Names::N, look);

  double const h = placement_.horizAlign == HorizAlign::Left ? 0 : placement_.horizAlign == HorizAlign::Right ? 1 : .5;
  double const v = placement_.vertAlign == VertAlign::Bottom ? 0 : placement_.vertAlign == VertAlign::Top ? 1 : .5;
  Matrix const moved = Matrix::Move(onPaper.left - h * shown.width, onPaper.bottom - v * shown.height);
  QorObj const fixed = NeedDictionary(store, annotation, Names::FixedPrint);
  PutEntry(fixed, Names::Type, NewName({}, Names::FixedPrint));
  PutEntry(fixed, Names::Matrix, NewFromText("[" + SpellMatrix(moved) + "]"));
  PutEntry(fixed, Names::H, NewNumber({}, FormatReal(h)));
  PutEntry(fixed, Names::V, NewNumber({}, FormatReal(v)));
  ListAnnotation(page, AnnotationPosition::Last, annotation);
}

// In a font of the machine, which is embedded when the document is saved.
struct WatermarkText {
  std::u16string_view text;
  std::string_view font;
  double size;  // points
  TextAlign align;
  Color color;
};

// Both raise BadArgument for a place that makes no sense, and stamp no page when they raise.

void AddWatermark(Document& document, WatermarkText const& text, CoreWatermarkRecord const& placement) {
  Watermark watermark(document, placement);
  if (!(text.size > 0) || !std::isfinite(text.size)) Fail(EngineError::BadArgument, "the text needs a size above 0");
  Ref<Font> const font = FontCalled(text.font);
  if (!font) Fail(EngineError::FontMissing, "there is no font named " + std::string(text.font));
  Lettering const lettering(text.text, font);
  Point const extent = lettering.Extent(text.size);
  Box box{0, 0, extent.x, extent.y};
  TextSetting setting;
  setting.size = text.size;
  setting.align = text.align;
  setting.isWrapped = false;
  setting.state.fill = text.color;
  ElementList content;
  Ref<TextElement> const letters = lettering.Set(box, setting);
  content.elements.push_back(letters);
  GlyphBoxes glyphs;
  for (Ref<TextRun> const& run : letters->runs) box.Add(run->Ink(glyphs));
  watermark.Put(NewForm(document, content, box, {}), box, 1);
}

void AddWatermark(Document& document, Document& source, QorObj page, CoreWatermarkRecord const& placement) {
  Watermark watermark(document, placement);
  Tolerance const tolerance(source.Store(), Damage::Accept);
  QorObj const form = NewFormOfPage(document, source, page, {});
  // The page may get the stamp itself, but must not draw it within itself.
  if (&document == &source) {
    PutEntry(form, Names::Resources, NewResources(document, GetEntry(form, Names::Resources)).Dictionary());
  }
  ShownPage const shown = Show(source, page);
  Box const box =
      ReadBox(GetEntry(form, Names::BBox)).value_or(Box()).Transformed(ReadMatrix(GetEntry(form, Names::Matrix)));
  watermark.Put(form, box, box.Width() > 0 ? shown.width / box.Width() : 1);
}

}  // namespace

void FillWatermarkSlots() {
  Fill(RARuziv::AddPageWatermark, [](CoreDoc doc, CorePage source, CoreWatermarkRecord const* placement) {
    if (!placement) Fail(EngineError::BadArgument);
    Page& page = Page::Of(source);
    AddWatermark(Document::Of(doc), page.document, page.object, *placement);
  });
  Fill(RARuziv::AddTextWatermark,
       [](CoreDoc doc, CoreWatermarkTextRecord const* text, CoreWatermarkRecord const* placement) {
         if (!text || !placement) Fail(EngineError::BadArgument);
         std::vector<double> const components = ComponentsOf(text->color);
         Color const color(ColorSpace::Device(int(components.size())), components.data(), components.size());
         AddWatermark(Document::Of(doc),
                      {TextOf(text->text), AtomText(text->fontName), text->fontSize, text->align, color}, *placement);
       });
}
