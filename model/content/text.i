%{
#include "content/text.h"
%}

// Bytes of the caller, whose number comes behind them.
%typemap(ctype) uint8_t const *uniText "uint8_t *"
%typemap(imtype) uint8_t const *uniText "byte[]"
%typemap(cstype) uint8_t const *uniText "byte[]"
%typemap(csin) uint8_t const *uniText "$csinput"
%typemap(in) uint8_t const *uniText "$1 = $input;"
%apply uint8_t const *uniText { uint8_t const *glyphIDs };

/// How letters are set. What you do not set has the size 1, the scale 100 and 0 of everything else.
EXPORT(TextState)
class CTextState {
 public:
  /// With nothing set, which reads as 0.
  CTextState();
  ~CTextState();
  /// The height of letters, roughly, in the run's own space.
  PROPERTY(double, FontSize)
  /// What is added behind each character, in the run's own space, as `FontSize`.
  PROPERTY(double, CharacterSpacing)
  /// What is added behind each blank besides, in the run's own space.
  PROPERTY(double, WordSpacing)
  /// How wide letters are, in percent.
  PROPERTY(double, HScale)
  /// How far letters stand above the line, in the run's own space.
  PROPERTY(double, TextRise)
  /// Whether letters are filled, outlined, invisible or used as a clip.
  PROPERTY(TextRenderMode, RenderMode)
};

/// A piece of text in one font, size and color. Its characters are drawn from left to right in the order given, each by
/// itself: Arabic letters are not joined, and Hebrew has to be given in the order in which it is seen.
EXPORT(TextRun)
class CTextRun : public CElement {
 public:
  /// New text in one line, which begins where the matrix leads. Fails with `CharacterMissing`, which names the character,
  /// when the font lacks one, or without a code for a document's font that lacks one and is not installed.
  CTextRun(WString text, CFont& font, CGraphicState& graphicState, CTextState& textState, CMatrix matrix);
  ~CTextRun();
  /// Its text. In a run whose font has codes of several bytes it cannot be changed: put a new run in its place. Fails
  /// with `CharacterMissing`, which names the character, when the font lacks one.
  PROPERTY(WString, Text)
  /// The codes of its characters in the font, without zeros.
  READ_ONLY(std::vector<uint8_t>, RawText)
  /// Shows the same text in another font, which must not be embedded yet. Not for runs whose font has codes of several
  /// bytes.
  PROPERTY(CFont, Font)
  /// What it is painted with.
  LIVE_PROPERTY_OF(std::unique_ptr<CGraphicState>, CGraphicState *, GraphicState)
  /// A copy of how its letters are set. Other settings need a new run.
  READ_ONLY(CTextState, TextState)
  /// Its width at its font size, without added spacing and scale.
  READ_ONLY(double, Advance)
};

/// Text in page content: one run or more, each in one font, size and color. Runs and characters are counted from 0.
EXPORT(Text)
class CText : public CElement {
 public:
  /// Without runs.
  CText();
  ~CText();
  /// How many runs it has.
  READ_ONLY(int32_t, NumberOfRuns)
  /// How many characters all runs have.
  READ_ONLY(int32_t, NumberOfCharacters)
  /// The run with that number. Changes in it change the text.
  CTextRun GetRun(int32_t index);
  /// Adds a run at the end, or before the one with the number `index`. A run that is in a text already is copied.
  void AddRun(CTextRun run);
  void AddRun(CTextRun run, int32_t index);
  /// Removes `count` runs from that one on.
  void RemoveRuns(int32_t index, int32_t count);
  %csmethodmodifiers AddGlyphs "private";
  void AddGlyphs(uint8_t const *glyphIDs, int32_t idBytes, uint8_t const *uniText, int32_t textBytes, CFont& font,
                 CGraphicState const& graphicState, CTextState const& textState, CMatrix const& matrix, int32_t flags);
  void AddGlyphs(uint8_t const *glyphIDs, int32_t idBytes, uint8_t const *uniText, int32_t textBytes, CFont& font,
                 CGraphicState const& graphicState, CTextState const& textState, CMatrix const& matrix, int32_t flags,
                 int32_t index);
  /// The number of the run that holds the character.
  int32_t FindTextRunIndexForCharacter(int32_t index);
  /// Makes two runs of one: the second begins with the character.
  void SplitTextRunAtCharacter(int32_t index);
  /// From the run's own space to that of the content.
  CMatrix GetTextMatrixForTextRun(int32_t index) const;
  /// That of its run, moved to where the character begins.
  CMatrix GetTextMatrixForCharacter(int32_t index) const;
  /// Sets the run's matrix in place of the old one. To move a run, change what `GetTextMatrixForTextRun` answers.
  void ChangeMatrixForTextRun(CMatrix matrix, int32_t index);
  /// The same as `ChangeMatrixForTextRun`.
  void ChangeTextMatrixForTextRun(CMatrix matrix, int32_t index);
  /// From where the run begins to where the next one would, in the space of the content.
  CPoint GetAdvanceForTextRun(int32_t index) const;
  /// From where the character begins to where the next one does, in the space of the content.
  CPoint GetAdvanceForCharacter(int32_t index) const;
  /// Around the character, as high as the letters of its font.
  CRect GetBoundingBoxForCharacter(int32_t index) const;
  /// Whether the run covers the point.
  bool PointIntersectsTextRun(CPoint point, int32_t index);
  /// Whether the character covers the point.
  bool PointIntersectsCharacter(CPoint point, int32_t index);
  /// Whether the run reaches into the rectangle.
  bool RectIntersectsTextRun(CRect rect, int32_t index);
  /// Whether the character reaches into the rectangle.
  bool RectIntersectsCharacter(CRect rect, int32_t index);
  CLONES(CText)
  COLOR_CONVERT(CText)
};
