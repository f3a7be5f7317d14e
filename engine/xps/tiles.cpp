#include "engine/xps/tiles.h"

#include "engine/base/names.h"
#include "engine/base/path_shapes.h"
#include "engine/content/spelling.h"
#include "engine/xps/geometry.h"

namespace {

Path PathAround(Box const& box) {
  Path path;
  path.Rectangle(box.left, box.bottom, box.Width(), box.Height());
  return path;
}

bool Holds(Box const& outer, Box const& inner) {
  double const tolerance = 1e-3 * std::max(outer.Width(), outer.Height());
  Box const grown = outer.Grown(tolerance);
  return inner.left >= grown.left && inner.right <= grown.right && inner.bottom >= grown.bottom &&
         inner.top <= grown.top;
}

}  // namespace

XpsTile::XpsTile(XpsConversion& conversion, XpsNode const& brush)
    : conversion_(conversion),
      brush_(brush),
      viewport_(XpsBox(brush.Attribute("Viewport"))),
      viewbox_(XpsBox(brush.Attribute("Viewbox"))),
      transformation_(brush.Transformation("Transform")),
      opacity_(std::clamp(XpsNumber(brush.Attribute("Opacity"), 1), 0.0, 1.0)) {
  std::string_view const mode = brush.Attribute("TileMode");
  isRepeated_ = !mode.empty() && mode != "None";
  isFlippedAcross_ = mode == "FlipX" || mode == "FlipXY";
  isFlippedDown_ = mode == "FlipY" || mode == "FlipXY";
  if (brush.Name() == "VisualBrush") {
    visual_ = brush.Property("Visual").node;
    if (!visual_) brush.Refuse("a visual brush has nothing to show");
  } else {
    picture_ = conversion.pictures.Get(brush.Attribute("ImageSource"), brush, conversion.document);
    // Rounded numbers would leave gaps between tiles.
    Box const whole{0, 0, picture_.width, picture_.height};
    if (Holds(viewbox_, whole) && Holds(whole, viewbox_)) viewbox_ = whole;
  }
}

bool XpsTile::CoversAtOnce(Box const& area) const {
  if (!isRepeated_) return true;
  std::optional<Matrix> const back = transformation_.Inverse();
  return !back || Holds(viewport_, area.Transformed(*back));
}

bool XpsTile::IsFramedBy(Path const& path) const {
  bool const isUpright =
      (transformation_.b == 0 && transformation_.c == 0) || (transformation_.a == 0 && transformation_.d == 0);
  std::optional<Box> const box = RectangleOf(path);
  return isUpright && box && Holds(*box, viewport_.Transformed(transformation_));
}

void XpsTile::Show(XpsContent& content, double opacity) const {
  content.Save();
  if (transformation_ != Matrix()) content.Transform(transformation_);
  ShowCell(content, opacity * opacity_);
  content.Restore();
}

void XpsTile::ShowCell(XpsContent& content, double opacity) const {
  if (!(viewbox_.Width() > 0) || !(viewbox_.Height() > 0)) return;
  Matrix const fit = Matrix::Move(-viewbox_.left, -viewbox_.bottom) *
                     Matrix::Scale(viewport_.Width() / viewbox_.Width(), viewport_.Height() / viewbox_.Height()) *
                     Matrix::Move(viewport_.left, viewport_.bottom);
  content.Save();
  if (visual_) {
    XpsConversion::Level const level(conversion_, brush_, XpsConversion::kBrush);
    XpsConversion::InBrush const inBrush(conversion_);
    content.Clip(PathAround(viewport_), false);
    content.Transform(fit);
    ShowXpsElement(conversion_, content, visual_, opacity);
  } else {
    Box const whole{0, 0, picture_.width, picture_.height};
    if (!Holds(viewbox_, whole)) content.Clip(PathAround(viewport_), false);
    content.SetOpacity(opacity);
    content.Transform(Matrix{whole.right, 0, 0, -whole.top, 0, whole.top} * fit);
    content.Write(content.NameOf(ResourceKind::XObject, picture_.image) + " Do\n");
  }
  content.Restore();
}

QorObj XpsTile::Pattern(XpsContent& content, Box const& area) const {
  Matrix const space = transformation_ * content.Space();
  // Where it is not repeated, the next ones lie beyond all that is painted.
  Box cell = viewport_, all = viewport_;
  if (std::optional<Matrix> const back = transformation_.Inverse(); back && !area.IsEmpty()) {
    all.Add(area.Transformed(*back));
  }
  double stepX = isRepeated_ ? cell.Width() : all.Width() * 2, stepY = isRepeated_ ? cell.Height() : all.Height() * 2;
  if (isFlippedAcross_) cell.right += cell.Width(), stepX *= 2;
  if (isFlippedDown_) cell.top += cell.Height(), stepY *= 2;
  std::string const entries = "/Type/Pattern/PatternType 1/PaintType 1/TilingType 1/XStep " + SpellNumber(stepX) +
                              "/YStep " + SpellNumber(stepY) + "/Matrix[" + SpellMatrix(space) + ']';
  QorObj& known = conversion_.patterns[{brush_.element.internal_object(), entries}];
  if (!IsNull(known)) return known;
  if (!(stepX > 0) || !(stepY > 0)) return {};

  XpsContent tile(conversion_.document, cell, space * content.Outer());
  for (int down = 0; down <= isFlippedDown_; down++) {
    for (int across = 0; across <= isFlippedAcross_; across++) {
      tile.Save();
      if (across || down) {
        tile.Transform({across ? -1.0 : 1.0, 0, 0, down ? -1.0 : 1.0, across ? 2 * viewport_.right : 0,
                        down ? 2 * viewport_.top : 0});
      }
      ShowCell(tile, 1);
      tile.Restore();
    }
  }
  QorObj const pattern = tile.MakeForm(entries);
  return conversion_.patterns[{brush_.element.internal_object(), entries}] = pattern;
}
