// Lines, curves and rectangles that are painted together.
//
//   CPath path;
//   path.AddRect({72, 72}, 100, 50);
//   path.SetPaintOp(PaintOp::Fill);
//   content.AddElement(path);
#pragma once

#include "content/element.h"
#include "content/graphic_state.h"
#include "content/segment.h"

class CPath : public ElementKind<CPath> {
 public:
  using ElementKind::ElementKind;
  CPath() : CPath(CGraphicState()) {}
  explicit CPath(CGraphicState const& state);

  // Each adds one segment at the end.
  void MoveTo(CPoint const& point) { Add(PathOperator::MoveTo, {point.H, point.V}); }
  void AddLine(CPoint const& point) { Add(PathOperator::LineTo, {point.H, point.V}); }
  void AddCurve(CPoint const& p1, CPoint const& p2, CPoint const& p3) {
    Add(PathOperator::CurveTo, {p1.H, p1.V, p2.H, p2.V, p3.H, p3.V});
  }
  void AddCurveV(CPoint const& p2, CPoint const& p3) { Add(PathOperator::CurveToV, {p2.H, p2.V, p3.H, p3.V}); }
  void AddCurveY(CPoint const& p1, CPoint const& p3) { Add(PathOperator::CurveToY, {p1.H, p1.V, p3.H, p3.V}); }
  void AddRect(CPoint const& lowerLeft, double width, double height) {
    Add(PathOperator::Rect, {lowerLeft.H, lowerLeft.V, width, height});
  }
  void ClosePath() { Add(PathOperator::ClosePath, {}); }

  SegmentVector GetSegments() const;  // copies
  void SetSegments(SegmentVector const& segments);

  PaintOp GetPaintOp() const { return ZURIdidRead::GetPaintOp(GetPDEElement()); }
  void SetPaintOp(PaintOp flags) { ZURIdidWrite::SetPaintOp(GetPDEElement(), flags); }

  std::unique_ptr<CGraphicState> GetGraphicState() const { return GraphicStateOf(GetPDEElement()); }
  void SetGraphicState(CGraphicState const* state) { SetGraphicStateOf(GetPDEElement(), state); }

 private:
  void Add(PathOperator op, std::initializer_list<double> coordinates);
};
