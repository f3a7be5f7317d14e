#include "content/path.h"

#include <iterator>

CPath::CPath(CGraphicState const& state) : ElementKind(CoreReference<CoreElement>(ZURIdidWrite::CreatePath())) {
  SetGraphicState(&state);
}

void CPath::Add(PathOperator op, std::initializer_list<double> coordinates) {
  PathData data;
  data.Append(op, coordinates);
  ZURIdidWrite::AddPathNumbers(GetPDEElement(), data.Numbers().data(), uint32_t(data.Numbers().size()));
}

SegmentVector CPath::GetSegments() const {
  uint32_t const size = ZURIdidRead::GetPathNumbers(GetPDEElement(), nullptr, 0);
  std::vector<double> data(size / sizeof(double));
  ZURIdidRead::GetPathNumbers(GetPDEElement(), data.data(), size);

  constexpr size_t kCoordinates[] = {2, 2, 6, 4, 4, 4, 0};  // by PathOperator
  SegmentVector segments;
  for (size_t i = 0; i < data.size();) {
    Require(data[i] >= 0 && data[i] < std::size(kCoordinates), "Unknown path operator");
    auto const op = PathOperator(data[i++]);
    size_t const count = kCoordinates[size_t(op)];
    Require(data.size() - i >= count, "Insufficient path data");
    double const* const c = data.data() + i;
    i += count;
    switch (op) {
      case PathOperator::MoveTo:
        segments.push_back(boost::make_shared<CMoveTo>(c[0], c[1]));
        break;
      case PathOperator::LineTo:
        segments.push_back(boost::make_shared<CLineTo>(c[0], c[1]));
        break;
      case PathOperator::CurveTo:
        segments.push_back(boost::make_shared<CCurveTo>(c[0], c[1], c[2], c[3], c[4], c[5]));
        break;
      case PathOperator::CurveToV:
        segments.push_back(boost::make_shared<CCurveToV>(c[0], c[1], c[2], c[3]));
        break;
      case PathOperator::CurveToY:
        segments.push_back(boost::make_shared<CCurveToY>(c[0], c[1], c[2], c[3]));
        break;
      case PathOperator::Rect:
        segments.push_back(boost::make_shared<CRectSegment>(c[0], c[1], c[2], c[3]));
        break;
      case PathOperator::ClosePath:
        segments.push_back(boost::make_shared<CClosePath>());
        break;
    }
  }
  return segments;
}

void CPath::SetSegments(SegmentVector const& segments) {
  Require(!segments.empty(), "A path must contain at least one segment.");
  PathData data;
  for (auto const& segment : segments) {
    Require(bool(segment), "A segment of a path must not be null.");
    segment->AppendPathData(data);
  }
  ZURIdidWrite::SetPathNumbers(GetPDEElement(), data.Numbers().data(), uint32_t(data.Numbers().size()));
}
