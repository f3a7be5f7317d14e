/*
 * Reads an annotation's border, colors, opacity and blending into one graphic state, then gathers
 * content painted with it. Appearance::Of comes first and yields nothing when the border cannot be
 * drawn. Each path added later takes the state as it is at that moment, so a change in between
 * counts just for what follows. FitRect measures what has been gathered, so it belongs after the
 * last Add. AddLines and AddEllipse extend a path without painting it.
 */
#include "annotations/appearance.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr size_t kMostDashes = 10;  // that a graphic state holds in pairs

// Of the newer "BS", or of "Border". False when it cannot be drawn.
bool ApplyBorder(QorObj annotation, CGraphicState& state) {
  // A "BS" dictionary wins; "Border" gives width and dashes only when "BS" is missing. With
  // neither, the line is solid and 1 wide.
  QorObj const style = Qor::GetByKey(annotation, "BS"), border = Qor::GetByKey(annotation, "Border");
  double width = 1;
  bool isDashed = false;
  QorObj dashes;
  if (Qor::TypeOf(style) == ObjectType::Dictionary) {
    QorObj const name = Qor::GetByKey(style, "S");
    isDashed = Qor::TypeOf(name) == ObjectType::Name && Qor::GetNameAtom(name) == Core::MakeAtom(BorderStyle::Dashed);
    if (isDashed) dashes = Qor::GetByKey(style, "D");
    QorObj const number = Qor::GetByKey(style, "W");
    ObjectType const type = Qor::TypeOf(number);
    if (type == ObjectType::Real || type == ObjectType::Integer) width = Qor::GetFloat(number);
  } else if (Qor::TypeOf(style) == ObjectType::Null && Qor::TypeOf(border) == ObjectType::Array) {
    // The third item is the width, and an array too short to have one means no line, not the
    // default of 1.
    width = Qor::CountItems(border) < 3 ? 0 : Qor::GetFloat(Qor::GetItem(border, 2));
    if (Qor::CountItems(border) == 4) dashes = Qor::GetItem(border, 3);
  }

  std::vector<double> lengths;
  if (Qor::TypeOf(dashes) == ObjectType::Array) {
    for (int32_t i = 0; i < Qor::CountItems(dashes) && lengths.size() < kMostDashes; i++) {
      lengths.push_back(std::max(Qor::GetFloat(Qor::GetItem(dashes, i)), 0.f));
    }
  } else if (Qor::TypeOf(dashes) != ObjectType::Null && Qor::TypeOf(border) != ObjectType::Null) {
    // Without a "Border" entry, a dashed "BS" whose "D" is no array gets the default pattern
    // instead of failing.
    return false;
  } else if (isDashed) {
    lengths = {3};  // as the standard says
  }
  if (lengths.size() == 1) lengths.push_back(lengths[0]);  // as long as the gap
  // A lone 3 has become {3, 3} and is set as {0, 3, 3}. Lengths that add up to 0 would never
  // advance along the line, so it stays solid.
  if (std::accumulate(lengths.begin(), lengths.end(), 0.0) > 0) {
    lengths.insert(lengths.begin(), 0);  // where the pattern starts
    state.SetDashPattern(lengths);
  }
  state.SetWidth(std::max(width, 0.0));
  return true;
}

// Whether it leaves the text beneath readable: some programs draw lines and areas with a highlighter. Its intent, such
// as "InkHighlight", or its present look says so.
bool IsHighlighter(QorObj annotation) {
  QorObj const intent = Qor::GetByKey(annotation, "IT");
  std::string_view const name =
      Qor::TypeOf(intent) == ObjectType::Name ? Core::GetAtomText(Qor::GetNameAtom(intent)) : "";
  constexpr std::string_view kEnd = "Highlight";
  if (name.size() >= kEnd.size() && name.substr(name.size() - kEnd.size()) == kEnd) return true;
  QorObj const look = Qor::GetByKey(Qor::GetByKey(annotation, "AP"), "N"),
               states = Qor::GetByKey(Qor::GetByKey(look, "Resources"), "ExtGState");
  // Returning false ends the enumeration, so the negated result below means that some state
  // multiplies. One such state is enough.
  auto const isOther = [](QorObj, QorObj state, void*) {
    QorObj const mode = Qor::GetByKey(state, "BM");
    return Bool16(Qor::TypeOf(mode) != ObjectType::Name || Qor::GetNameAtom(mode) != Core::MakeAtom("Multiply"));
  };
  return Qor::TypeOf(states) == ObjectType::Dictionary && !Qor::EnumEntries(states, isOther, nullptr);
}

}  // namespace

// Opacity 0.5 in normal mode gives a state with 0.5 for strokes and for everything else; opacity 1
// with Multiply sets the blend mode alone.
std::unique_ptr<CExtendedGraphicState> MakeEffects(CAnnotation const& annotation, BlendMode mode) {
  double const opacity = annotation.GetOpacity();
  if (opacity >= 1 && mode == BlendMode::Normal) return nullptr;
  auto effects = std::make_unique<CExtendedGraphicState>();
  if (mode != BlendMode::Normal) effects->SetBlendMode(mode);
  if (opacity < 1) {
    effects->SetAlphaIsShape(false);
    effects->SetOpacityForStroking(opacity);
    effects->SetOpacityForOtherThanStroking(opacity);
  }
  return effects;
}

// Only an empty array counts. An annotation without "C" is not transparent: its line is drawn
// black.
bool IsTransparent(CAnnotation const& annotation) {
  QorObj const color = Qor::GetByKey(annotation.Dictionary(), "C");
  return Qor::TypeOf(color) == ObjectType::Array && Qor::CountItems(color) == 0;
}

std::optional<Appearance> Appearance::Of(CAnnotation const& annotation) {
  Appearance appearance;
  if (!ApplyBorder(annotation.Dictionary(), appearance.state_)) return std::nullopt;
  appearance.SetLineColor(annotation.GetColor());
  // Must follow SetLineColor, which switches the line on even for an annotation that has no color.
  appearance.hasLineColor_ = !IsTransparent(annotation);
  // The Find variant gives null for a malformed color, so that the shape is left unfilled instead
  // of an exception ending the generation.
  if (std::unique_ptr<CColor> const interior = annotation.FindInteriorColor()) {
    appearance.state_.SetFillColor(*interior);
    appearance.hasFill_ = true;
  }
  BlendMode const mode = IsHighlighter(annotation.Dictionary()) ? BlendMode::Multiply : BlendMode::Normal;
  if (auto const effects = MakeEffects(annotation, mode)) appearance.state_.SetExtendedGraphicState(effects.get());
  return appearance;
}

// Also brings back the line of a transparent annotation, though a width of 0 still hides it.
void Appearance::SetLineColor(CColor const& color) {
  state_.SetStrokeColor(color);
  hasLineColor_ = true;
}

void Appearance::Add(CPath path, PaintOp paint) {
  // With an interior color and a border of width 0, a request for Fill and Stroke is cut down to
  // Fill.
  PaintOp const possible = (HasFill() ? PaintOp::Fill : PaintOp::None) | (HasLine() ? PaintOp::Stroke : PaintOp::None);
  if ((paint & possible) == PaintOp::None) return;
  path.SetGraphicState(&state_);
  path.SetPaintOp(paint & possible);
  content_.AddElement(path);
}

// Writes to the document at once. The old rectangle stays when nothing was added or the bounding
// box is inside out.
void Appearance::FitRect(CAnnotation const& annotation) const {
  if (!content_.GetNumElements()) return;
  CRect const box = content_.GetBoundingBox();
  if (box.LLx <= box.URx && box.LLy <= box.URy) annotation.SetRect(box);  // a dot without round ends draws nothing
}

CRect Appearance::Inset(CRect const& box) const {
  // Half the width keeps the outer edge of the stroke inside. For a width of 2 the inset is 1.5,
  // so a side from 0 to 10 becomes 1.5 to 8.5 and the ink starts at 0.5.
  double const inset = LineWidth() * 0.5 + 0.5;
  return {box.LLx + inset, box.LLy + inset, box.URx - inset, box.URy - inset};
}

void Appearance::AddBorder(CRect const& box, PaintOp paint) {
  CRect const middle = Inset(box);
  CPath path;
  path.AddRect({middle.LLx, middle.LLy}, middle.GetWidth(), middle.GetHeight());
  Add(path, paint);
}

void AddLines(CPath& path, std::vector<CPoint> const& points) {
  // The first point starts a new subpath, so lines can be added to a path that already has
  // content.
  for (size_t i = 0; i < points.size(); i++) i ? path.AddLine(points[i]) : path.MoveTo(points[i]);
}

void AddEllipse(CPath& path, CRect const& box, double bow) {
  // Four curves run clockwise from the top. In a box 20 wide and high, a bow of 0.552 puts control
  // points 5.52 from the middle of each side.
  double const rx = box.GetWidth() / 2, ry = box.GetHeight() / 2, kx = rx * bow, ky = ry * bow;
  double const x = box.LLx + rx, y = box.LLy + ry;
  path.MoveTo({x, box.URy});
  path.AddCurve({x + kx, box.URy}, {box.URx, y + ky}, {box.URx, y});
  path.AddCurve({box.URx, y - ky}, {x + kx, box.LLy}, {x, box.LLy});
  path.AddCurve({x - kx, box.LLy}, {box.LLx, y - ky}, {box.LLx, y});
  path.AddCurve({box.LLx, y + ky}, {x - kx, box.URy}, {x, box.URy});
  path.ClosePath();
}
