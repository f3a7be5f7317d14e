#include "engine/redaction/redaction_overlay.h"

#include <algorithm>
#include <cmath>

#include "engine/base/names.h"
#include "engine/color/device_color.h"
#include "engine/content/graphic_state.h"
#include "engine/document/metadata.h"
#include "engine/document/pages.h"
#include "engine/editing/element.h"
#include "engine/editing/lettering.h"
#include "engine/editing/live_content.h"
#include "engine/fonts/made_font.h"
#include "engine/redaction/redacted_area.h"

namespace {

using Quad = RedactionMark::Quad;

void AddFill(ElementList& content, Quad const& quad, RedactionMark::Color const& color) {
  ConvexPart const part({quad.begin(), quad.end()});  // whatever the order of the corners
  if (part.Corners().size() < 3) return;
  auto element = MakeRef<PathElement>();
  for (Point const corner : part.Corners()) {
    element->path.IsEmpty() ? element->path.MoveTo(corner) : element->path.LineTo(corner);
  }
  element->path.Close();
  element->paint = PaintOp::Fill;
  element->ChangeState().fill = DeviceColor(color).value_or(Color());
  content.elements.push_back(element);
}

// The form's lower left corner comes to that of the mark.
void AddForm(ElementList& content, QorObj form, Box const& place) {
  Matrix const own = ReadMatrix(GetEntry(form, Names::Matrix));
  Box const box = ReadBox(GetEntry(form, Names::BBox)).value_or(Box()).Transformed(own);
  auto element = MakeRef<FormElement>();
  element->stream = form;
  element->matrix = own;
  element->ChangeState().matrix = Matrix::Move(place.left - box.left, place.bottom - box.bottom);
  content.elements.push_back(element);
}

Ref<Font> FontOf(Document& document, RedactionMark const& mark) {
  if (mark.font) return mark.font;
  QorObj const form = GetEntry(document.Store().Catalog(), Names::AcroForm);
  return FontCalled(mark.fontName, {GetEntry(form, Names::DR)});
}

// As often as there is room: in lines, and side by side where it is one line.
std::u16string Repeated(std::u16string const& text, Ref<Font> const& font, double size, Box const& box) {
  constexpr double kMost = 1000;
  Point const once = Lettering(text, font).Extent(size, box.Width());
  double const step = Lettering(text + u' ' + text, font).Extent(size).x - once.x;
  bool const isLine = once.y < 1.5 * size * Lettering::kLineHeight && step > 0;
  double const columns = isLine ? std::clamp(1 + std::floor((box.Width() - once.x) / step), 1.0, kMost) : 1;
  double const rows = std::clamp(std::floor(box.Height() / once.y), 1.0, kMost / columns + 1);
  std::u16string all;
  for (int row = 0; row < rows; row++) {
    for (int column = 0; column < columns; column++) all += column ? u' ' + text : text;
    all += u'\n';
  }
  all.pop_back();
  return all;
}

// In the middle of the area, as its corners run.
void AddText(ElementList& content, Quad const& quad, RedactionMark const& mark, Ref<Font> const& font) {
  Point const across = quad[3] - quad[2], up = quad[0] - quad[2];
  double const width = std::hypot(across.x, across.y), height = std::hypot(up.x, up.y);
  if (!(width > 0 && height > 0)) return;
  bool const isMirrored = across.x * up.y - across.y * up.x < 0;
  Point const origin = isMirrored ? quad[0] : quad[2];
  Point const right = across * (1 / width), top = up * ((isMirrored ? -1 : 1) / height);
  Box box{0, 0, width, height};
  TextSetting setting;
  setting.matrix = {right.x, right.y, top.x, top.y, origin.x, origin.y};
  setting.align = mark.align;
  setting.state.fill = DeviceColor(mark.textColor).value_or(Color());

  // Text that is too large for its area becomes smaller, and loses its last lines where it would be too small to be
  // read: they would cover what is beside it. One line always fits.
  constexpr double kSmallest = 3, kLine = 1.001 * Lettering::kLineHeight;
  Lettering const once(mark.text, font);
  double const most = mark.isScaled ? height : mark.fontSize;
  setting.size = once.LargestSize(box, std::min({kSmallest, most, height / kLine}), most);
  std::u16string const text = mark.isRepeated ? Repeated(mark.text, font, setting.size, box) : mark.text;
  Lettering const lettering(text, font);
  double const free = height - lettering.Extent(setting.size, width).y;
  if (free > 0) box.top -= free / 2;
  setting.isCut = free < 0;
  Ref<TextElement> const element = lettering.Set(box, setting);
  if (!element->runs.empty()) content.elements.push_back(element);
}

// What gray and RGB mean in archives, which may know no device.
constexpr char kMeasured[] =
    "<</DefaultGray[/CalGray<</WhitePoint[0.9505 1 1.089]/Gamma 2.2>>]/DefaultRGB[/CalRGB<</WhitePoint[0.9505 1 1.089]"
    "/Gamma[2.2 2.2 2.2]/Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.7222 0.9505]>>]>>";

RedactionMark::Color WithoutInk(RedactionMark::Color const& color) {
  if (color.size() != 4) return color;
  RedactionMark::Color rgb;
  for (int i = 0; i < 3; i++) rgb.push_back((1 - color[i]) * (1 - color[3]));
  return rgb;
}

}  // namespace

QorObj NewRedactionOverlay(Document& document, std::vector<RedactionMark> marks) {
  bool const isArchive = ReadPacket(document.Store().Catalog()).find("pdfaid") != std::string::npos;
  for (RedactionMark& mark : marks) {
    if (!isArchive) break;
    mark.interior = WithoutInk(mark.interior);
    mark.textColor = WithoutInk(mark.textColor);
  }
  auto const content = MakeRef<ElementList>();
  Box box = Box::Empty();
  for (RedactionMark const& mark : marks) {
    if (mark.quads.empty()) continue;
    box.Add(Bounds(mark.quads));
    if (mark.form) {
      AddForm(*content, mark.form, Bounds(mark.quads));
      continue;
    }
    Ref<Font> const font = mark.text.empty() ? nullptr : FontForNewText(FontOf(document, mark), mark.text);
    for (Quad const& quad : mark.quads) {
      if (!mark.interior.empty()) AddFill(*content, quad, mark.interior);
      if (font) AddText(*content, quad, mark, font);
    }
  }
  if (content->elements.empty()) return {};
  QorObj const overlay = NewForm(document, *content, box, Matrix());
  if (isArchive) PutEntry(GetEntry(overlay, Names::Resources), Names::ColorSpace, NewFromText(kMeasured));
  return overlay;
}
