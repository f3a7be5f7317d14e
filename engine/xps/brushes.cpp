#include "engine/xps/brushes.h"

#include "engine/base/names.h"
#include "engine/content/spelling.h"
#include "engine/xps/geometry.h"
#include "engine/xps/gradients.h"
#include "engine/xps/tiles.h"

namespace {

double OpacityOf(XpsNode const& brush) { return std::clamp(XpsNumber(brush.Attribute("Opacity"), 1), 0.0, 1.0); }

QorObj MaskOf(XpsContent& content, XpsGradient const& gradient, Box const& area) {
  XpsContent mask(content.GetDocument(), area, content.ToPage());
  // Under circles that do not reach everywhere.
  XpsColor last;
  last.rgb.fill(gradient.lastOpacity);
  mask.SetFill(SpellColor(last, mask, false));
  Path all;
  all.Rectangle(area.left, area.bottom, area.Width(), area.Height());
  mask.Write(mask.Spell(all) + "f\n");
  mask.Transform(gradient.matrix);
  QorObj const shading = SharedXpsObject(content.GetDocument(), gradient.opacities);
  mask.Write(mask.NameOf(ResourceKind::Shading, shading) + " sh\n");
  QorObj const form = mask.MakeForm("/Type/XObject/Subtype/Form/Group<</S/Transparency/CS/DeviceGray>>");
  return NewXpsMask(content.GetDocument(), form, true);
}

}  // namespace

QorObj NewXpsMask(Document& document, QorObj form, bool isByLight) {
  std::string const text = "<</Type/Mask/S/" + std::string(isByLight ? "Luminosity" : "Alpha") + ">>";
  QorObj& state = KnownXpsObject(document, text + std::to_string(form.value));
  if (!IsNull(state)) return state;
  QorObj const mask = NewFromText(text);
  PutEntry(mask, Names::G, form);
  state = NewDictionary(document.Store().Handle(), Indirect::Yes);
  PutEntry(state, Names::Type, NewName({}, "ExtGState"));
  PutEntry(state, Names::SMask, mask);
  return state;
}

XpsInkInUse::XpsInkInUse(XpsContent& content, XpsInk const& ink, double opacity)
    : content_(content), isSaved_(bool(ink.mask)) {
  if (isSaved_) {
    content.Save();
    content.Write(content.NameOf(ResourceKind::ExtGState, ink.mask) + " gs\n");
  }
  content.SetOpacity(ink.opacity * opacity);
}

XpsColor XpsBrush::PlainColor() const {
  if (!value_.node) return conversion_.colors.Read(value_.text, value_.owner);
  XpsColor color = conversion_.colors.Read(value_.node.Attribute("Color"), value_.node);
  color.opacity *= OpacityOf(value_.node);
  return color;
}

XpsInk XpsBrush::InkFor(XpsContent& content, Box const& area) const {
  XpsInk ink;
  if (!value_.node || value_.node.Name() == "SolidColorBrush") {
    XpsColor const color = PlainColor();
    return {SpellColor(color, content, false), SpellColor(color, content, true), color.opacity};
  }
  QorObj pattern;
  if (IsTile()) {
    XpsTile const tile(conversion_, value_.node);
    ink.opacity = tile.Opacity();
    pattern = tile.Pattern(content, area);
  } else {
    XpsGradient const gradient(conversion_, value_.node, area);
    ink.opacity = gradient.opacity * OpacityOf(value_.node);
    if (!gradient.opacities.empty()) ink.mask = MaskOf(content, gradient, area);
    pattern = SharedXpsObject(content.GetDocument(), "<</Type/Pattern/PatternType 2/Matrix[" +
                                                         SpellMatrix(gradient.matrix * content.Space()) + "]/Shading" +
                                                         gradient.colors + ">>");
  }
  if (IsNull(pattern)) return {"0 g\n", "0 G\n", 0};  // it shows nothing
  std::string const name = content.NameOf(ResourceKind::Pattern, pattern);
  ink.fill = "/Pattern cs " + name + " scn\n";
  ink.stroke = "/Pattern CS " + name + " SCN\n";
  return ink;
}

void XpsBrush::Fill(XpsContent& content, Path const& path, bool isEvenOdd, double opacity) const {
  Box const area = Bounds(path).Intersection(content.Area());
  if (path.IsEmpty() || area.IsEmpty()) return;
  if (IsTile()) {
    XpsTile const tile(conversion_, value_.node);
    if (tile.CoversAtOnce(area)) {
      bool const isClipped = !tile.IsFramedBy(path);
      if (isClipped) {
        content.Save();
        content.Clip(path, isEvenOdd);
      }
      tile.Show(content, opacity);
      if (isClipped) content.Restore();
      return;
    }
  }
  XpsInk const ink = InkFor(content, area);
  XpsInkInUse const use(content, ink, opacity);
  content.SetFill(ink.fill);
  content.Write(content.Spell(path) + (isEvenOdd ? "f*\n" : "f\n"));
}

QorObj XpsBrush::Mask(XpsContent& content, Box const& area) const {
  if (value_.node && !IsTile() && value_.node.Name() != "SolidColorBrush") {
    XpsGradient const gradient(conversion_, value_.node, area);
    if (!gradient.opacities.empty() && OpacityOf(value_.node) == 1) return MaskOf(content, gradient, area);
  }
  XpsConversion::Level const level(conversion_, value_.owner, XpsConversion::kBrush);
  XpsContent painted(content.GetDocument(), area, content.ToPage());
  Path all;
  all.Rectangle(area.left, area.bottom, area.Width(), area.Height());
  Fill(painted, all, false, 1);
  return NewXpsMask(content.GetDocument(),
                    painted.MakeForm("/Type/XObject/Subtype/Form/Group<</S/Transparency/CS/DeviceRGB>>"), false);
}
