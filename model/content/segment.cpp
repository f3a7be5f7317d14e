#include "content/segment.h"

void PathData::Append(PathOperator op, std::initializer_list<double> coordinates) {
  numbers_.push_back(double(op));
  numbers_.insert(numbers_.end(), coordinates);
}

void CCurveTo::AppendPathData(PathData& data) const {
  data.Append(PathOperator::CurveTo, {Point1.H, Point1.V, Point2.H, Point2.V, Point3.H, Point3.V});
}

WString CCurveTo::ToString() const {
  return u"[ CurveTo " + Point1.ToString() + u", " + Point2.ToString() + u", " + Point3.ToString() + u" ]";
}

void CCurveToV::AppendPathData(PathData& data) const {
  data.Append(PathOperator::CurveToV, {Point2.H, Point2.V, Point3.H, Point3.V});
}

void CCurveToY::AppendPathData(PathData& data) const {
  data.Append(PathOperator::CurveToY, {Point1.H, Point1.V, Point3.H, Point3.V});
}

void CRectSegment::AppendPathData(PathData& data) const {
  data.Append(PathOperator::Rect, {Point.H, Point.V, Width, Height});
}

WString CRectSegment::ToString() const {
  return u"[ RectSegment lowerLeft=" + Point.ToString() + u", width=" + NumberToWString(Width) + u", height=" +
         NumberToWString(Height) + u" ]";
}
