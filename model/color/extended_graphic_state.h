// What content may set besides colors and lines: transparency, overprint, transfer functions. A change shows wherever
// the state is used in its document.
//
//   CExtendedGraphicState state;
//   state.SetOpacityForOtherThanStroking(0.5);
//
// Properties that a state does not set read as their defaults.
#pragma once

#include <memory>

#include "color/function.h"
#include "engine/api/zuridid_write.h"
#include "framework/core_reference.h"

using CExtendedGraphicStateImpl = CoreReferenceImpl<CoreExtGState>;

class CExtendedGraphicState : public HasImplementation<CExtendedGraphicStateImpl> {
 public:
  CExtendedGraphicState();  // sets nothing, and belongs to no document
  explicit CExtendedGraphicState(CoreReference<CoreExtGState> state);

  // ---- Transparency -------------------------------------------------------------------------------------------------

  BlendMode GetBlendMode() const;
  void SetBlendMode(BlendMode mode);  // ignores what is none

  // The opacity of fills, images and shadings; from 0 to 1.
  double GetOpacityForOtherThanStroking() const;
  void SetOpacityForOtherThanStroking(double opacity);
  double GetOpacityForStroking() const;
  void SetOpacityForStroking(double opacity);

  // Whether soft masks and opacity count as shape.
  bool GetAlphaIsShape() const { return ZURIdidRead::GetAlphaIsShape(GetPDEExtGState()); }
  void SetAlphaIsShape(bool on) { ZURIdidWrite::SetAlphaIsShape(GetPDEExtGState(), on); }

  // Whether the glyphs of a text cover each other instead of adding up.
  bool GetTextKnockout() const { return ZURIdidRead::GetTextKnockout(GetPDEExtGState()); }
  void SetTextKnockout(bool on) { ZURIdidWrite::SetTextKnockout(GetPDEExtGState(), on); }

  // ---- Printing -----------------------------------------------------------------------------------------------------

  bool GetApplyOverprintForOtherThanStroking() const { return ZURIdidRead::GetFillOverprint(GetPDEExtGState()); }
  void SetApplyOverprintForOtherThanStroking(bool on) { ZURIdidWrite::SetFillOverprint(GetPDEExtGState(), on); }
  bool GetApplyOverprintForStroking() const { return ZURIdidRead::GetStrokeOverprint(GetPDEExtGState()); }
  void SetApplyOverprintForStroking(bool on) { ZURIdidWrite::SetStrokeOverprint(GetPDEExtGState(), on); }

  // 1: a CMYK component of 0 leaves what is beneath it.
  int32_t GetOverprintMode() const { return ZURIdidRead::GetOverprintMode(GetPDEExtGState()); }
  void SetOverprintMode(int32_t mode) { ZURIdidWrite::SetOverprintMode(GetPDEExtGState(), mode); }

  bool GetApplyAutoStroke() const { return ZURIdidRead::GetStrokeAdjust(GetPDEExtGState()); }
  void SetApplyAutoStroke(bool on) { ZURIdidWrite::SetStrokeAdjust(GetPDEExtGState(), on); }

  // How far colors of a shading may be off; from 0 to 1.
  double GetSmoothnessTolerance() const;
  void SetSmoothnessTolerance(double tolerance);

  // One function for all components, or one for each. Null when the state has none, and to remove it; so for the next
  // two.
  std::unique_ptr<FunctionVector> GetTransferFunction() const;
  void SetTransferFunction(FunctionVector const* functions);
  std::unique_ptr<CFunction> GetBlackGeneration() const { return GetFunction("BG2", "BG"); }
  void SetBlackGeneration(CFunction const* function) { SetFunction("BG2", "BG", function); }
  std::unique_ptr<CFunction> GetUndercolorRemoval() const { return GetFunction("UCR2", "UCR"); }
  void SetUndercolorRemoval(CFunction const* function) { SetFunction("UCR2", "UCR", function); }

  CPDFDict GetPDFDict() const;
  CoreExtGState GetPDEExtGState() const { return implementation_->Get(); }  // lives as long as this object

 private:
  QorObj Dictionary() const;

  // The first key takes names, too, and goes before the second.
  std::unique_ptr<CFunction> GetFunction(char const* key, char const* olderKey) const;
  void SetFunction(char const* key, char const* olderKey, CFunction const* function);
};
