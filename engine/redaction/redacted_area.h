// What is to be emptied of a page, in its space.
//
//   RedactedArea const area(mark.quads);
//   if (area.ShareOf(PolygonAround(letter)) > 0.5) …
#pragma once

#include <array>
#include <vector>

#include "engine/base/geometry.h"

using Polygon = std::vector<Point>;

Box BoundsOf(Polygon const& polygon);
Polygon PolygonAround(Box const& box, Matrix const& matrix = {});

// A part without dents. It lies to the left of its sides.
class ConvexPart {
 public:
  explicit ConvexPart(Polygon const& points);  // the smallest one that has them all

  Polygon const& Corners() const { return corners_; }
  Box const& Bounds() const { return bounds_; }
  Point Middle() const;                                      // a place in it
  bool Contains(Point point) const;                          // its edge does not count
  std::pair<double, double> PartOf(Point a, Point b) const;  // of a line, from 0 to 1; the first is larger for none
  double Along(Point direction) const;                       // how long it is, in lengths of the direction
  bool Touches(Polygon const& convex) const;                 // also one that is flat
  double ShareOf(Polygon const& convex) const;               // how much of it this covers

  // What remains of a polygon. The second one cuts it into pieces. Both run around each place as often as it did, so
  // that every fill rule shows the same, and nothing is left of the corners that they lack.
  Polygon Inside(Polygon polygon) const;
  void AddOutside(Polygon polygon, std::vector<Polygon>& pieces) const;

 private:
  Polygon corners_;
  Box bounds_;
};

// What nobody sees of polygons, since it lies outside a window, or in some parts. Without what is too thin to tell.
std::vector<Polygon> UnseenOf(std::vector<Polygon> polygons, ConvexPart const& window,
                              std::vector<ConvexPart> const& covers, double inch72);

class RedactedArea {
 public:
  // `inch72` is how long 1/72 inch is on the page, which may have larger units.
  explicit RedactedArea(std::vector<std::array<Point, 4>> const& quads, double inch72 = 1);
  RedactedArea(std::vector<Polygon> const& convex, double inch72);

  std::vector<ConvexPart> const& Parts() const { return parts_; }
  std::vector<ConvexPart const*> PartsIn(Box const& box) const;  // those whose bounds meet it, in their order
  Box const& Bounds() const { return bounds_; }
  double Inch72() const { return inch72_; }

  bool Touches(Polygon const& convex) const;    // also one that is flat
  double ShareOf(Polygon const& convex) const;  // how much of it one of the parts covers
  RedactedArea Within(Box const& box) const;    // what lies in it; without parts for nothing

 private:
  static constexpr size_t kGroup = 128;
  void Add(ConvexPart part);

  std::vector<ConvexPart> parts_;
  std::vector<Box> groups_;  // around so many parts each: those that follow each other mostly lie together
  Box bounds_ = Box::Empty();
  double inch72_;
};
