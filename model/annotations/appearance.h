// What the generated appearances of annotations have in common: colors, opacity and border.
//
//   std::optional<Appearance> appearance = Appearance::Of(*this);
//   if (!appearance) return nullptr;  // its border cannot be drawn
//   appearance->Add(path, PaintOp::Fill | PaintOp::Stroke);
//   return appearance->MakeForm();
//
// Everything is drawn in the page's space.
#pragma once

#include <memory>
#include <optional>

#include "annotations/annotation.h"
#include "content/form.h"
#include "content/path.h"

class Appearance {
 public:
  static std::optional<Appearance> Of(CAnnotation const& annotation);

  double LineWidth() const { return state_.GetWidth(); }  // 0: no line
  bool HasLine() const { return hasLineColor_ && !FuzzyEqual(LineWidth(), 0); }
  bool HasFill() const { return hasFill_; }
  CGraphicState& State() { return state_; }  // of what is added from now on
  void SetLineColor(CColor const& color);    // instead of the annotation's

  // Filled and stroked as far as both the caller and the annotation want it. Nothing when that is not at all.
  void Add(CPath path, PaintOp paint);
  void Add(CElement const& element) { content_.AddElement(element); }

  // The middle of a line that stays inside the box, with half a point to spare; and such a rectangle.
  CRect Inset(CRect const& box) const;
  void AddBorder(CRect const& box, PaintOp paint);

  // The annotation's rectangle becomes the box around all that was added, if anything was.
  void FitRect(CAnnotation const& annotation) const;

  std::unique_ptr<CForm> MakeForm(CDocument const* document = nullptr) const {
    return std::make_unique<CForm>(content_, document);
  }

 private:
  Appearance() = default;

  CGraphicState state_;
  CContent content_;
  bool hasFill_ = false, hasLineColor_ = true;
};

bool IsTransparent(CAnnotation const& annotation);  // it says that it has no color

void AddLines(CPath& path, std::vector<CPoint> const& points);  // from the first to the last

// `bow` is how far the control points of its curves are, in radiuses.
void AddEllipse(CPath& path, CRect const& box, double bow = 0.552);

// A state with the annotation's opacity that multiplies with what is beneath; null when that would change nothing.
std::unique_ptr<CExtendedGraphicState> MakeEffects(CAnnotation const& annotation, BlendMode mode = BlendMode::Normal);
