/*
 * Decides whether a point shows through a clip. The constructor turns the clip's elements into
 * polygons, with curves cut into short lines and anything but a path replaced by its box. For each
 * element, Has adds up how often its polygons run around the point, and one element that does not
 * contain it is enough to hide it.
 */
#include "ocr/visible_area.h"

#include "content/path.h"

namespace {

std::vector<CPoint> OutlineOf(CRect const& box) {
  return {{box.LLx, box.LLy}, {box.URx, box.LLy}, {box.URx, box.URy}, {box.LLx, box.URy}};
}

void AddCurve(std::vector<CPoint>& outline, CPoint const& p1, CPoint const& p2, CPoint const& p3) {
  constexpr int kSteps = 16;
  // A copy, since emplace_back may move the points and leave a reference dangling. The outline
  // must already have a point.
  CPoint const p0 = outline.back();
  for (int i = 1; i <= kSteps; i++) {
    double const t = double(i) / kSteps, u = 1 - t;
    // Weights of a cubic Bézier curve: half way they are 1/8, 3/8, 3/8 and 1/8. In the last step u
    // is 0, so the curve ends exactly on p3.
    double const a = u * u * u, b = 3 * u * u * t, c = 3 * u * t * t, d = t * t * t;
    outline.emplace_back(a * p0.H + b * p1.H + c * p2.H + d * p3.H, a * p0.V + b * p1.V + c * p2.V + d * p3.V);
  }
}

// The numbers come as one flat row, each operator followed by its coordinates. A case must take
// exactly as many as belong to its operator, or the loop reads a coordinate as the next operator.
std::vector<std::vector<CPoint>> OutlinesOf(CPath const& path) {
  PathData data;
  for (auto const& segment : path.GetSegments()) segment->AppendPathData(data);
  std::vector<std::vector<CPoint>> outlines;
  auto number = data.Numbers().begin();
  auto const next = [&] {
    double const h = *number++, v = *number++;
    return CPoint(h, v);
  };
  while (number != data.Numbers().end()) {
    auto const op = PathOperator(*number++);
    if (op == PathOperator::MoveTo || outlines.empty()) {
      outlines.emplace_back();
      // Without a MoveTo at the start, the outline still needs a point for back() and front()
      // below.
      if (op != PathOperator::MoveTo && op != PathOperator::Rect) outlines.back().emplace_back();
    }
    std::vector<CPoint>& outline = outlines.back();
    switch (op) {
      case PathOperator::MoveTo:
      case PathOperator::LineTo:
        outline.push_back(next());
        break;
      case PathOperator::CurveTo: {
        CPoint const p1 = next(), p2 = next();
        AddCurve(outline, p1, p2, next());
        break;
      }
      case PathOperator::CurveToV: {
        CPoint const p1 = outline.back(), p2 = next();
        AddCurve(outline, p1, p2, next());
        break;
      }
      case PathOperator::CurveToY: {
        CPoint const p1 = next(), p3 = next();
        AddCurve(outline, p1, p3, p3);
        break;
      }
      case PathOperator::Rect: {
        CPoint const corner = next(), size = next();
        // Growing the list may leave `outline` dangling, so it must not be used from here on.
        outlines.push_back(OutlineOf({corner.H, corner.V, corner.H + size.H, corner.V + size.V}));
        outlines.push_back({corner});  // from which a line may go on
        break;
      }
      case PathOperator::ClosePath:
        // What follows goes on from the start of the closed outline. If nothing does, the lone
        // point adds no turns.
        outlines.push_back({outline.front()});
        break;
    }
  }
  return outlines;
}

// How often the outline runs around the point counterclockwise.
int TurnsAround(CPoint const& point, std::vector<CPoint> const& outline) {
  int turns = 0;
  for (size_t i = 0; i < outline.size(); i++) {
    CPoint const& a = outline[i];
    CPoint const& b = outline[i + 1 < outline.size() ? i + 1 : 0];
    // An end level with the point counts as below it. So a corner between two rising edges counts
    // once, and a level edge not at all.
    if ((a.V <= point.V) == (b.V <= point.V)) continue;
    // Positive when the point lies left of the line from a to b. For (5, 5) and the edge from (10,
    // 0) up to (10, 10) it is 50, which makes one turn.
    double const side = (b.H - a.H) * (point.V - a.V) - (point.H - a.H) * (b.V - a.V);
    if (b.V > a.V && side > 0) turns++;
    if (b.V < a.V && side < 0) turns--;
  }
  return turns;
}

}  // namespace

VisibleArea::VisibleArea(CClip const* clip) {
  // No clip means no parts, and then Has is true everywhere.
  int32_t const count = clip ? clip->NumElements() : 0;
  for (int32_t i = 0; i < count; i++) {
    std::unique_ptr<CElement> const element = clip->GetElement(i);
    if (auto const path = dynamic_cast<CPath const*>(element.get())) {
      bool const isEvenOdd = uint32_t(path->GetPaintOp()) & uint32_t(PaintOp::EvenOddFill);
      parts_.push_back({OutlinesOf(*path), isEvenOdd});
    } else {
      parts_.push_back({{OutlineOf(element->GetBoundingBox())}, false});
    }
  }
}

bool VisibleArea::Has(CPoint const& point) const {
  for (Part const& part : parts_) {
    int turns = 0;
    for (Outline const& outline : part.outlines) turns += TurnsAround(point, outline);
    // Inside two nested squares drawn in the same direction there are 2 turns: visible by the
    // nonzero rule, a hole by the even-odd one.
    if (!(part.isEvenOdd ? turns & 1 : turns)) return false;
  }
  return true;
}
