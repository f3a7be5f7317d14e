// What paths, images and texts are painted with: colors, line style, rendering intent, transparency. It belongs to no
// element: one takes a copy of it, and answers a copy of its own.
//
//   CGraphicState state;
//   state.SetFillColor(CColor(1, 0, 0));
//   path.SetGraphicState(&state);
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "color/color.h"
#include "color/extended_graphic_state.h"

class CGraphicStateImpl : public Disposable {
 public:
  CGraphicStateImpl(Container const& library, CoreGraphicStateRecord const& state);

  CoreGraphicStateRecord record;  // its handles are those that the rest keeps
  std::optional<CColor> fill, stroke;
  CoreReference<CoreExtGState> extended;

 private:
  void Release() override;
};

class CGraphicState : public HasImplementation<CGraphicStateImpl> {
 public:
  CGraphicState();  // black, lines 1 wide
  explicit CGraphicState(CoreGraphicStateRecord const& state) : HasImplementation(CurrentLibrary(), state) {}

  CColor GetFillColor() const;
  void SetFillColor(CColor const& color);
  CColor GetStrokeColor() const;
  void SetStrokeColor(CColor const& color);

  // Lengths are in the space of the element.
  double GetWidth() const;
  void SetWidth(double width);
  double GetMiterLimit() const;
  void SetMiterLimit(double limit);
  double GetLineFlatness() const;
  void SetLineFlatness(double flatness);
  LineCap GetLineCap() const { return implementation_->record.lineCap; }
  void SetLineCap(LineCap cap);
  LineJoin GetLineJoin() const { return implementation_->record.lineJoin; }
  void SetLineJoin(LineJoin join);

  // The start of the pattern, then the lengths of up to 11 dashes and gaps. None for a solid line, which reads as a
  // start of 0.
  std::vector<double> GetDashPattern() const;
  void SetDashPattern(std::vector<double> const& pattern);

  RenderIntent GetRenderIntent() const;
  void SetRenderIntent(RenderIntent intent);

  // Null for none.
  std::unique_ptr<CExtendedGraphicState> GetExtendedGraphicState() const;
  void SetExtendedGraphicState(CExtendedGraphicState const* state);

  // The handles in it are borrowed, and live as long as the state keeps them.
  CoreGraphicStateRecord GetPDEGraphicState() const { return implementation_->record; }

 private:
  void Set(Fixed CoreGraphicStateRecord::*field, double value, GraphicStateMarks mark);
};

// The state of an element; null for kinds that have none.
std::unique_ptr<CGraphicState> GraphicStateOf(CoreElement element);
void SetGraphicStateOf(CoreElement element, CGraphicState const* state);
