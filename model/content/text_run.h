// A piece of text in one font, size and color. A text element has one or more of them.
//
//   CTextState state;
//   state.SetFontSize(12);
//   CTextRun run(u"Hello", font, CGraphicState(), state, CMatrix(1, 0, 0, 1, 72, 700));
#pragma once

#include "content/element.h"
#include "content/font.h"
#include "content/graphic_state.h"

// How letters are set. What nobody has set reads as 0; new text then has the size 1, the scale 100, and 0 of the rest.
class CTextState {
 public:
  CTextState() = default;
  explicit CTextState(CoreTextStateRecord const& record) : record_(record) {}

  double GetFontSize() const;
  void SetFontSize(double size);
  double GetCharacterSpacing() const;
  void SetCharacterSpacing(double spacing);
  double GetWordSpacing() const;
  void SetWordSpacing(double spacing);
  double GetHScale() const;  // of widths, in percent
  void SetHScale(double scale);
  double GetTextRise() const;
  void SetTextRise(double rise);
  TextRenderMode GetRenderMode() const { return record_.renderMode; }
  void SetRenderMode(TextRenderMode mode);

  CoreTextStateRecord const& GetCoreTextState() const { return record_; }

 private:
  void Set(Fixed CoreTextStateRecord::*field, double value, TextStateMarks mark);

  CoreTextStateRecord record_;
};

class CTextRun : public CElement {
 public:
  using CElement::CElement;
  // Makes a run, in the composite form of the font where the simple one lacks a character.
  CTextRun(WString const& text, CFont const& font, CGraphicState const& state, CTextState const& textState,
           CMatrix const& matrix);

  // The text. It can be set only in runs in simple fonts: others may lack letters and codes for them.
  WString GetText() const;
  void SetText(WString const& text);

  std::vector<uint8_t> GetRawText() const;  // its codes in the font, but for zero bytes

  CFont GetFont() const;
  void SetFont(CFont const& font);

  std::unique_ptr<CGraphicState> GetGraphicState() const;
  void SetGraphicState(CGraphicState const* state);

  CTextState GetTextState() const;

  // Its width at its font size; spacing, scaling and matrix do not count.
  double GetAdvance() const;

 private:
  CoreFont GetSimpleFont(char const* refusal) const;  // throws that for a composite one
};
