// Annotations that are lines and areas.
//
//   CPolyLineAnnotation route(page, CRect(), {{72, 72}, {144, 90}, {200, 72}});
//   route.SetEndPointEndingStyle(LineEndingStyle::OpenArrow);
#pragma once

#include "annotations/annotation.h"

// A straight line between two points. The four point accessors share one private pair, GetPoint
// and SetPoint, with index 0 for the start and 1 for the end, so a change to how the points are
// kept need not touch them.
class CLineAnnotation : public BorderedAnnotation {
 public:
  using BorderedAnnotation::BorderedAnnotation;
  CLineAnnotation(CPage const& page, CRect const& rect, CPoint const& start, CPoint const& end,
                  int32_t index = AnnotationPosition::Last);

  CPoint GetStartPoint() const { return GetPoint(0); }
  void SetStartPoint(CPoint const& point) { SetPoint(0, point); }
  CPoint GetEndPoint() const { return GetPoint(1); }
  void SetEndPoint(CPoint const& point) { SetPoint(1, point); }
  LineEndingStyle GetStartPointEndingStyle() const;
  void SetStartPointEndingStyle(LineEndingStyle style);
  LineEndingStyle GetEndPointEndingStyle() const;
  void SetEndPointEndingStyle(LineEndingStyle style);

  // Draws the shape, and fits the rectangle to it; so for all that are no circles and squares.
  std::unique_ptr<CForm> GenerateAppearance() const override;

 private:
  CPoint GetPoint(size_t index) const;
  void SetPoint(size_t index, CPoint const& point);
  // Private here and in the other concrete shapes, so outside code cannot call it on the class
  // itself; a virtual call through a base class still reaches it.
  FeatureLevels const* OwnLevels() const override;
};

// An ellipse in its rectangle.
class CCircleAnnotation : public BorderedAnnotation {
 public:
  using BorderedAnnotation::BorderedAnnotation;
  CCircleAnnotation(CPage const& page, CRect const& rect, int32_t index = AnnotationPosition::Last);
  std::unique_ptr<CForm> GenerateAppearance() const override;

 private:
  FeatureLevels const* OwnLevels() const override;
};

// Like the circle it has no points. The rectangle is all the geometry its interface takes, so
// whoever changes the rectangle changes the shape.
class CSquareAnnotation : public BorderedAnnotation {
 public:
  using BorderedAnnotation::BorderedAnnotation;
  CSquareAnnotation(CPage const& page, CRect const& rect, int32_t index = AnnotationPosition::Last);
  std::unique_ptr<CForm> GenerateAppearance() const override;

 private:
  FeatureLevels const* OwnLevels() const override;
};

// What polygons and polylines have in common.
class VertexAnnotation : public BorderedAnnotation {
 public:
  // Returns a copy, so changes to it reach the annotation only through SetVertices.
  std::vector<CPoint> GetVertices() const;  // throws InternalError when it has none
  void SetVertices(std::vector<CPoint> const& vertices);

 protected:
  using BorderedAnnotation::BorderedAnnotation;
  // Lets a subclass pass its own subtype along with the vertices. The index has no default here;
  // the public constructors of the subclasses supply it.
  VertexAnnotation(CPage const& page, char const* subtype, CRect const& rect, std::vector<CPoint> const& vertices,
                   int32_t index);
};

// An open chain of vertices. It has two free ends, hence the ending styles that the polygon lacks.
class CPolyLineAnnotation : public VertexAnnotation {
 public:
  using VertexAnnotation::VertexAnnotation;
  CPolyLineAnnotation(CPage const& page, CRect const& rect, std::vector<CPoint> const& vertices,
                      int32_t index = AnnotationPosition::Last);

  LineEndingStyle GetStartPointEndingStyle() const;
  void SetStartPointEndingStyle(LineEndingStyle style);
  LineEndingStyle GetEndPointEndingStyle() const;
  void SetEndPointEndingStyle(LineEndingStyle style);

  std::unique_ptr<CForm> GenerateAppearance() const override;

 private:
  FeatureLevels const* OwnLevels() const override;
};

// Closed, so there are no ends to style; the access to its points comes from VertexAnnotation.
class CPolygonAnnotation : public VertexAnnotation {
 public:
  using VertexAnnotation::VertexAnnotation;
  CPolygonAnnotation(CPage const& page, CRect const& rect, std::vector<CPoint> const& vertices,
                     int32_t index = AnnotationPosition::Last);
  std::unique_ptr<CForm> GenerateAppearance() const override;

 private:
  FeatureLevels const* OwnLevels() const override;
};

// Lines drawn by hand.
class CInkAnnotation : public BorderedAnnotation {
 public:
  using BorderedAnnotation::BorderedAnnotation;
  // Takes no points, unlike the constructors with vertices: the strokes are added one by one with
  // AddScribble.
  CInkAnnotation(CPage const& page, CRect const& rect, int32_t index = AnnotationPosition::Last);

  int32_t GetNumScribbles() const;
  // The pointer tells a missing scribble from one without points, which an empty vector could not
  // do.
  std::unique_ptr<std::vector<CPoint>> GetScribble(int32_t index) const;  // null when there is none
  void AddScribble(std::vector<CPoint> const& points);
  void RemoveScribble(int32_t index);  // nothing when there is none

  std::unique_ptr<CForm> GenerateAppearance() const override;

 private:
  FeatureLevels const* OwnLevels() const override;
};
