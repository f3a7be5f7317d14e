#include "engine/redaction/redacted_area.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/cancel.h"

namespace {

constexpr double kThin = 0.01;      // points: what is thinner shows nothing
constexpr double kLeastWide = 0.1;  // of what is to be emptied

double Cross(Point a, Point b) { return a.x * b.y - a.y * b.x; }

double AreaOf(Polygon const& polygon) {
  double twice = 0;
  for (size_t i = 0; i < polygon.size(); i++) {
    twice += Cross(polygon[i] - polygon[0], polygon[(i + 1) % polygon.size()] - polygon[0]);
  }
  return std::abs(twice) / 2;
}

// What lies to the left of the way from `a` to `b`, or to its right.
Polygon HalfOf(Polygon const& polygon, Point a, Point b, bool isLeft) {
  double const length = std::hypot(b.x - a.x, b.y - a.y) * (isLeft ? 1 : -1);
  auto const distance = [&](Point p) { return Cross(b - a, p - a) / length; };
  Polygon half;
  double deepest = 0;
  for (size_t i = 0; i < polygon.size(); i++) {
    Point const p = polygon[i], next = polygon[(i + 1) % polygon.size()];
    double const here = distance(p), there = distance(next);
    deepest = std::max(deepest, here);
    if (here >= 0) half.push_back(p);
    if ((here >= 0) != (there >= 0)) half.push_back(p + (next - p) * (here / (here - there)));
  }
  if (deepest < kThin) half.clear();
  return half;
}

// Letters may be 0 wide, and so is what marks them.
ConvexPart PartAround(Polygon const& quad) {
  ConvexPart part(quad);
  double const length = std::hypot(part.Bounds().Width(), part.Bounds().Height());
  if (part.Corners().size() > 2 && AreaOf(part.Corners()) >= kLeastWide * length) return part;
  constexpr double kAround = kLeastWide / 2;
  Polygon points;
  for (Point const p : quad) {
    for (double const x : {-kAround, kAround}) {
      for (double const y : {-kAround, kAround}) points.push_back(p + Point{x, y});
    }
  }
  return ConvexPart(points);
}

}  // namespace

Box BoundsOf(Polygon const& polygon) {
  Box box = Box::Empty();
  for (Point const point : polygon) box.Add(point);
  return box;
}

Polygon PolygonAround(Box const& box, Matrix const& matrix) {
  return {matrix({box.left, box.bottom}), matrix({box.right, box.bottom}), matrix({box.right, box.top}),
          matrix({box.left, box.top})};
}

// ---- One part -------------------------------------------------------------------------------------------------------

ConvexPart::ConvexPart(Polygon const& points) : bounds_(BoundsOf(points)) {
  Polygon sorted = points;
  std::sort(sorted.begin(), sorted.end(), [](Point a, Point b) { return std::pair(a.x, a.y) < std::pair(b.x, b.y); });
  sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
  for (int side = 0; side < 2; side++) {  // the lower one, then the upper one back
    size_t const first = corners_.size();
    for (Point const point : sorted) {
      while (corners_.size() > first + 1 &&
             Cross(corners_.back() - corners_[corners_.size() - 2], point - corners_.back()) <= 0) {
        corners_.pop_back();
      }
      corners_.push_back(point);
    }
    if (!corners_.empty()) corners_.pop_back();
    std::reverse(sorted.begin(), sorted.end());
  }
}

Point ConvexPart::Middle() const {
  Point sum;
  for (Point const corner : corners_) sum = sum + corner;
  return sum * (1.0 / static_cast<double>(corners_.size()));
}

bool ConvexPart::Contains(Point point) const {
  for (size_t i = 0; i < corners_.size(); i++) {
    Point const a = corners_[i], b = corners_[(i + 1) % corners_.size()];
    if (Cross(b - a, point - a) <= 0) return false;
  }
  return corners_.size() > 2;
}

std::pair<double, double> ConvexPart::PartOf(Point a, Point b) const {
  double begin = 0, end = corners_.size() > 2 ? 1 : -1;
  for (size_t i = 0; i < corners_.size(); i++) {
    Point const corner = corners_[i], side = corners_[(i + 1) % corners_.size()] - corner;
    double const here = Cross(side, a - corner), there = Cross(side, b - corner);
    if (here <= 0 && there <= 0) return {1, 0};
    if (here < 0) begin = std::max(begin, here / (here - there));
    if (there < 0) end = std::min(end, here / (here - there));
  }
  return {begin, end};
}

double ConvexPart::Along(Point direction) const {
  double const square = direction.x * direction.x + direction.y * direction.y;
  if (!(square > 0)) return HUGE_VAL;
  double low = HUGE_VAL, high = -HUGE_VAL;
  for (Point const corner : corners_) {
    double const place = (corner.x * direction.x + corner.y * direction.y) / square;
    low = std::min(low, place);
    high = std::max(high, place);
  }
  return high - low;
}

bool ConvexPart::Touches(Polygon const& convex) const {
  Box const box = BoundsOf(convex);
  if (box.Intersection(bounds_).IsEmpty()) return false;
  bool const isFlat = AreaOf(convex) < kThin * kThin;
  return isFlat ? Contains({(box.left + box.right) / 2, (box.bottom + box.top) / 2}) : !Inside(convex).empty();
}

double ConvexPart::ShareOf(Polygon const& convex) const {
  double const whole = AreaOf(convex);
  if (!(whole > 0) || BoundsOf(convex).Intersection(bounds_).IsEmpty()) return 0;
  return AreaOf(Inside(convex)) / whole;
}

Polygon ConvexPart::Inside(Polygon polygon) const {
  if (corners_.size() < 3) return {};
  for (size_t i = 0; i < corners_.size() && !polygon.empty(); i++) {
    polygon = HalfOf(polygon, corners_[i], corners_[(i + 1) % corners_.size()], true);
  }
  return polygon;
}

void ConvexPart::AddOutside(Polygon polygon, std::vector<Polygon>& pieces) const {
  if (corners_.size() < 3) return pieces.push_back(std::move(polygon));
  for (size_t i = 0; i < corners_.size() && !polygon.empty(); i++) {
    Point const a = corners_[i], b = corners_[(i + 1) % corners_.size()];
    Polygon piece = HalfOf(polygon, a, b, false);
    if (!piece.empty()) pieces.push_back(std::move(piece));
    polygon = HalfOf(polygon, a, b, true);
  }
}

std::vector<Polygon> UnseenOf(std::vector<Polygon> polygons, ConvexPart const& window,
                              std::vector<ConvexPart> const& covers, double inch72) {
  EndIfCancelled(static_cast<int64_t>(polygons.size() * (covers.size() + 1)));
  std::vector<Polygon> hidden;
  for (Polygon& polygon : polygons) {
    std::vector<Polygon> shown{window.Inside(polygon)};
    if (shown[0].empty()) {
      hidden.push_back(std::move(polygon));
      continue;
    }
    window.AddOutside(std::move(polygon), hidden);
    for (ConvexPart const& part : covers) {
      std::vector<Polygon> beside;
      for (Polygon& piece : shown) {
        bool const isNear = !BoundsOf(piece).Intersection(part.Bounds()).IsEmpty();
        Polygon covered = isNear ? part.Inside(piece) : Polygon();
        if (covered.empty()) {
          beside.push_back(std::move(piece));
          continue;
        }
        hidden.push_back(std::move(covered));
        part.AddOutside(std::move(piece), beside);
      }
      shown = std::move(beside);
    }
  }
  auto const isThin = [inch72](Polygon const& polygon) {
    constexpr double kThin = 0.5;
    Box const box = BoundsOf(polygon);
    return std::min(box.Width(), box.Height()) < kThin * inch72;
  };
  hidden.erase(std::remove_if(hidden.begin(), hidden.end(), isThin), hidden.end());
  return hidden;
}

// ---- All of them ----------------------------------------------------------------------------------------------------

RedactedArea::RedactedArea(std::vector<std::array<Point, 4>> const& quads, double inch72) : inch72_(inch72) {
  for (auto const& quad : quads) Add(PartAround({quad.begin(), quad.end()}));
}

void RedactedArea::Add(ConvexPart part) {
  if (parts_.size() % kGroup == 0) groups_.push_back(Box::Empty());
  groups_.back().Add(part.Bounds());
  bounds_.Add(part.Bounds());
  parts_.push_back(std::move(part));
}

std::vector<ConvexPart const*> RedactedArea::PartsIn(Box const& box) const {
  std::vector<ConvexPart const*> found;
  if (box.Intersection(bounds_).IsEmpty()) return found;
  for (size_t group = 0; group < groups_.size(); group++) {
    if (box.Intersection(groups_[group]).IsEmpty()) continue;
    for (size_t i = group * kGroup; i < std::min((group + 1) * kGroup, parts_.size()); i++) {
      if (!box.Intersection(parts_[i].Bounds()).IsEmpty()) found.push_back(&parts_[i]);
    }
  }
  return found;
}

RedactedArea::RedactedArea(std::vector<Polygon> const& convex, double inch72) : inch72_(inch72) {
  for (Polygon const& polygon : convex) Add(ConvexPart(polygon));
}

bool RedactedArea::Touches(Polygon const& convex) const {
  std::vector<ConvexPart const*> const parts = PartsIn(BoundsOf(convex));
  return std::any_of(parts.begin(), parts.end(), [&](ConvexPart const* part) { return part->Touches(convex); });
}

double RedactedArea::ShareOf(Polygon const& convex) const {
  double share = 0;
  for (ConvexPart const* const part : PartsIn(BoundsOf(convex))) share = std::max(share, part->ShareOf(convex));
  return share;
}

RedactedArea RedactedArea::Within(Box const& box) const {
  RedactedArea inside(std::vector<Polygon>(), inch72_);
  for (ConvexPart const* const part : PartsIn(box)) {
    Polygon const corners = part->Inside(PolygonAround(box));
    if (!corners.empty()) inside.Add(ConvexPart(corners));
  }
  return inside;
}
