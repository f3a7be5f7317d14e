// Text in page content: runs, each in one font, size and color. Runs and characters are counted from 0.
//
//   CText text;
//   text.AddRun(CTextRun(u"Hello", font, CGraphicState(), state, matrix));
//   content.AddElement(text);
#pragma once

#include "content/text_run.h"

class CText : public ElementKind<CText> {
 public:
  using ElementKind::ElementKind;
  CText();  // without runs

  int32_t GetNumberOfRuns() const { return ZURIdidRead::GetRunCount(GetPDEElement()); }
  CTextRun GetRun(int32_t index) const;  // the very run
  void AddRun(CTextRun const& run);      // at the end
  void AddRun(CTextRun const& run, int32_t index);
  void RemoveRuns(int32_t index, int32_t count);

  // A run of glyphs with the characters that they stand for, two bytes each, the high one first.
  void AddGlyphs(uint8_t const* glyphIDs, int32_t idBytes, uint8_t const* uniText, int32_t textBytes, CFont const& font,
                 CGraphicState const& state, CTextState const& textState, CMatrix const& matrix, int32_t flags,
                 int32_t index = 0);

  int32_t GetNumberOfCharacters() const { return ZURIdidRead::GetCharCount(GetPDEElement()); }
  int32_t FindTextRunIndexForCharacter(int32_t index) const {
    return ZURIdidRead::GetRunOfChar(GetPDEElement(), index);
  }
  void SplitTextRunAtCharacter(int32_t index) { ZURIdidWrite::SplitRun(GetPDEElement(), index); }

  CMatrix GetTextMatrixForTextRun(int32_t index) const { return GetTextMatrix(TextSelector::Run, index); }
  CMatrix GetTextMatrixForCharacter(int32_t index) const { return GetTextMatrix(TextSelector::Character, index); }
  void ChangeMatrixForTextRun(CMatrix const& matrix, int32_t index);
  void ChangeTextMatrixForTextRun(CMatrix const& matrix, int32_t index) { ChangeMatrixForTextRun(matrix, index); }

  // The width with its spacing, in the space of the content. Gaps between strings count for runs alone.
  CPoint GetAdvanceForTextRun(int32_t index) const { return GetAdvance(TextSelector::Run, index); }
  CPoint GetAdvanceForCharacter(int32_t index) const { return GetAdvance(TextSelector::Character, index); }

  // The box, as wide as letters that lean need it.
  CRect GetBoundingBoxForCharacter(int32_t index) const { return GetLeaningBox(TextSelector::Character, index); }
  CRect GetBoundingBoxForTextRun(int32_t index) const { return GetLeaningBox(TextSelector::Run, index); }
  bool PointIntersectsTextRun(CPoint const& point, int32_t index) const;
  bool PointIntersectsCharacter(CPoint const& point, int32_t index) const;
  bool RectIntersectsTextRun(CRect const& rect, int32_t index) const;
  bool RectIntersectsCharacter(CRect const& rect, int32_t index) const;

  // The matrix is that of the first run. Setting it moves all runs, and scales and turns each where it begins; the
  // others turn and scale the whole text around where the first run begins.
  void SetMatrix(CMatrix const& matrix) override;
  void Translate(double tx, double ty) override;
  void Rotate(double degrees) override;
  void Scale(double sx, double sy) override;

 private:
  CMatrix GetTextMatrix(TextSelector what, int32_t index) const;
  CRect GetLeaningBox(TextSelector what, int32_t index) const;
  CPoint GetAdvance(TextSelector what, int32_t index) const;
  template <class Change>
  void ChangeMatrices(Change change);
};
