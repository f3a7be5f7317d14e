#include "annotations/text_markup.h"

#include <algorithm>

#include "annotations/appearance.h"
#include "framework/exceptions.h"

namespace {

FeatureLevels const kTextMarkup{
    {}, 1.3, "Specialized annotations (e.g., circle, square, line, etc.) cannot be set to a version below 1.3"};

// Most programs write the upper corners first and then the lower ones, the standard asks for a way around.
CQuad Sorted(CPoint const* p) {
  double const along = (p[1].H - p[0].H) * (p[3].H - p[2].H) + (p[1].V - p[0].V) * (p[3].V - p[2].V);
  if (along >= 0) return {p[0], p[1], p[2], p[3]};
  double const turn = (p[1].H - p[0].H) * (p[2].V - p[1].V) - (p[1].V - p[0].V) * (p[2].H - p[1].H);
  return turn > 0 ? CQuad(p[3], p[2], p[0], p[1]) : CQuad(p[0], p[1], p[3], p[2]);
}

std::vector<CQuad> const& Checked(std::vector<CQuad> const& quads) {
  if (quads.empty()) throw BadInput("Cannot set the quad list to an empty list!");
  return quads;
}

CRect Around(std::vector<CQuad> const& quads) {
  CPoint low = quads[0].TopLeft, high = low;
  for (CQuad const& quad : quads) {
    for (CPoint const& p : {quad.TopLeft, quad.TopRight, quad.BottomLeft, quad.BottomRight}) {
      low = {std::min(low.H, p.H), std::min(low.V, p.V)};
      high = {std::max(high.H, p.H), std::max(high.V, p.V)};
    }
  }
  return {low.H, low.V, high.H, high.V};
}

}  // namespace

CTextMarkupAnnotation::CTextMarkupAnnotation(CPage const& page, char const* subtype, CColor const& color,
                                             std::vector<CQuad> const& quads, int32_t index)
    : CAnnotation(page, StringToWString(subtype), Around(Checked(quads)), index) {
  SetQuads(quads);
  SetColor(color);
}

std::vector<CQuad> CTextMarkupAnnotation::GetQuads() const {
  std::vector<CPoint> points = ReadPoints(Qor::GetByKey(Dictionary(), "QuadPoints"));
  points.resize((points.size() + 3) / 4 * 4);
  std::vector<CQuad> quads;
  for (size_t i = 0; i < points.size(); i += 4) quads.push_back(Sorted(&points[i]));
  return quads;
}

void CTextMarkupAnnotation::SetQuads(std::vector<CQuad> const& quads) {
  std::vector<CPoint> points;
  for (CQuad const& quad : Checked(quads)) {
    points.insert(points.end(), {quad.TopLeft, quad.TopRight, quad.BottomLeft, quad.BottomRight});
  }
  Qor::PutByKey(Dictionary(), "QuadPoints", NewPoints(Dictionary(), points));
  SetRect(Around(quads));
}

FeatureLevels const* CTextMarkupAnnotation::OwnLevels() const { return &kTextMarkup; }

CHighlightAnnotation::CHighlightAnnotation(CPage const& page, int32_t index, std::vector<CQuad> const& quads)
    : CTextMarkupAnnotation(page, AnnotationSubtype::Highlight, CColor(1, 1, 0), quads, index) {}

std::unique_ptr<CForm> CHighlightAnnotation::GenerateAppearance() const {
  CGraphicState state;
  state.SetFillColor(GetColor());
  state.SetExtendedGraphicState(MakeEffects(*this, BlendMode::Multiply).get());
  CPath path(state);
  path.SetPaintOp(PaintOp::Fill);
  for (CQuad const& quad : GetQuads()) {
    path.MoveTo(quad.BottomLeft);
    for (CPoint const& corner : {quad.BottomRight, quad.TopRight, quad.TopLeft}) path.AddLine(corner);
    path.ClosePath();
  }
  return std::make_unique<CForm>(CContent(path));
}
