// The parts of a path. Plain values: a path gives copies and takes them back as a whole list.
//
//   SegmentVector const triangle = {boost::make_shared<CMoveTo>(0, 0), boost::make_shared<CLineTo>(50, 80),
//                                   boost::make_shared<CLineTo>(100, 0), boost::make_shared<CClosePath>()};
#pragma once

#include <boost/make_shared.hpp>
#include <initializer_list>
#include <vector>

#include "engine/api/codes_content.h"
#include "framework/geometry.h"

// Path data as the engine takes them: each operator is followed by its coordinates.
class PathData {
 public:
  void Append(PathOperator op, std::initializer_list<double> coordinates);

  std::vector<double> const& Numbers() const { return numbers_; }

 private:
  std::vector<double> numbers_;
};

class CSegment {
 public:
  virtual ~CSegment() = default;
  virtual void AppendPathData(PathData& data) const = 0;
  virtual WString ToString() const = 0;
};

using SegmentVector = std::vector<boost::shared_ptr<CSegment>>;

struct CMoveTo : CSegment {
  explicit CMoveTo(CPoint const& point) : Point(point) {}
  CMoveTo(double x, double y) : Point(x, y) {}
  void AppendPathData(PathData& data) const override { data.Append(PathOperator::MoveTo, {Point.H, Point.V}); }
  WString ToString() const override { return u"[ MoveTo " + Point.ToString() + u" ]"; }

  CPoint Point;
};

struct CLineTo : CSegment {
  explicit CLineTo(CPoint const& point) : Point(point) {}
  CLineTo(double x, double y) : Point(x, y) {}
  void AppendPathData(PathData& data) const override { data.Append(PathOperator::LineTo, {Point.H, Point.V}); }
  WString ToString() const override { return u"[ LineTo " + Point.ToString() + u" ]"; }

  CPoint Point;
};

// Two control points and the end.
struct CCurveTo : CSegment {
  CCurveTo(CPoint const& p1, CPoint const& p2, CPoint const& p3) : Point1(p1), Point2(p2), Point3(p3) {}
  CCurveTo(double x1, double y1, double x2, double y2, double x3, double y3)
      : Point1(x1, y1), Point2(x2, y2), Point3(x3, y3) {}
  void AppendPathData(PathData& data) const override;
  WString ToString() const override;

  CPoint Point1, Point2, Point3;
};

// The first control point is the current point.
struct CCurveToV : CSegment {
  CCurveToV(CPoint const& p2, CPoint const& p3) : Point2(p2), Point3(p3) {}
  CCurveToV(double x2, double y2, double x3, double y3) : Point2(x2, y2), Point3(x3, y3) {}
  void AppendPathData(PathData& data) const override;
  WString ToString() const override { return u"[ CurveToV " + Point2.ToString() + u", " + Point3.ToString() + u" ]"; }

  CPoint Point2, Point3;
};

// The second control point is the end.
struct CCurveToY : CSegment {
  CCurveToY(CPoint const& p1, CPoint const& p3) : Point1(p1), Point3(p3) {}
  CCurveToY(double x1, double y1, double x3, double y3) : Point1(x1, y1), Point3(x3, y3) {}
  void AppendPathData(PathData& data) const override;
  WString ToString() const override { return u"[ CurveToY " + Point1.ToString() + u", " + Point3.ToString() + u" ]"; }

  CPoint Point1, Point3;
};

struct CRectSegment : CSegment {
  CRectSegment(CPoint const& lowerLeft, double width, double height) : Point(lowerLeft), Width(width), Height(height) {}
  CRectSegment(double x, double y, double width, double height) : Point(x, y), Width(width), Height(height) {}
  void AppendPathData(PathData& data) const override;
  WString ToString() const override;

  CPoint Point;
  double Width, Height;
};

struct CClosePath : CSegment {
  void AppendPathData(PathData& data) const override { data.Append(PathOperator::ClosePath, {}); }
  WString ToString() const override { return u"[ ClosePath ]"; }
};
