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

/// How letters are set. Where you set nothing, text has the size 1, the scale 100, and 0 for everything else.
EXPORT(TextState)
class CTextState {
 public:
  /// Creates a state with nothing set, which reads as 0.
  CTextState();
  ~CTextState();
  /// The height of letters, roughly, in the run's own space.
  PROPERTY(double, FontSize)
  /// The gap added after each character, in the run's own space.
  PROPERTY(double, CharacterSpacing)
  /// The gap added after each space character, besides `CharacterSpacing`, in the run's own space.
  PROPERTY(double, WordSpacing)
  /// The width of letters, in percent.
  PROPERTY(double, HScale)
  /// The height of letters above the line, in the run's own space.
  PROPERTY(double, TextRise)
  /// Whether letters are filled, outlined, invisible or used as a clip.
  PROPERTY(TextRenderMode, RenderMode)
};

/// A piece of text in one font, size and color. Its characters are drawn from left to right in the order given, each by
/// itself: Arabic letters are not joined, and Hebrew must be given in the order in which it is seen.
EXPORT(TextRun)
class CTextRun : public CElement {
 public:
  /// Creates a text in one line, which begins where the matrix leads. Throws when the font lacks a character, with the
  /// code `CharacterMissing` and the character in the message.
  CTextRun(WString text, CFont& font, CGraphicState& graphicState, CTextState& textState, CMatrix matrix);
  ~CTextRun();
  /// The text. Where a gap parts words without a space character, as in many LaTeX documents, it has no space either.
  /// In a run whose font has codes of several bytes it cannot be changed: put a new run in its place. Throws when the
  /// font lacks a character, with the code `CharacterMissing`.
  PROPERTY(WString, Text)
  /// The codes of the characters in the font, without zeros.
  READ_ONLY(std::vector<uint8_t>, RawText)
  /// The font. Another one must not be embedded yet, and cannot be set in runs whose font has codes of several bytes.
  PROPERTY(CFont, Font)
  /// The colors and lines that the text is painted with.
  NEEDED(LIVE_PROPERTY_OF, std::unique_ptr<CGraphicState>, CGraphicState *, GraphicState)
  /// A copy of how the letters are set. It cannot be changed: make a new run.
  READ_ONLY(CTextState, TextState)
  /// The width of the text at its font size, without added spacing and scale.
  READ_ONLY(double, Advance)
};

/// Text in page content: one or more runs, each in one font, size and color. Runs and characters are counted from 0.
/// What a font draws as one counts as one character, such as "fi" in many fonts: `TextRun.Text` has two letters for it.
EXPORT(Text)
class CText : public CElement {
 public:
  /// Creates a text without runs.
  CText();
  ~CText();
  /// The number of runs.
  READ_ONLY(int32_t, NumberOfRuns)
  /// The number of characters in all runs.
  READ_ONLY(int32_t, NumberOfCharacters)
  /// A run of the text. Changes in it change the text.
  CTextRun GetRun(int32_t index);
  /// Adds a run at the end. A run that is already in a text is copied.
  void AddRun(CTextRun run);
  /// Adds a run before another one. A run that is already in a text is copied.
  void AddRun(CTextRun run, int32_t index);
  /// Removes several runs.
  void RemoveRuns(int32_t index, int32_t count);
  %csmethodmodifiers AddGlyphs "private";
  void AddGlyphs(uint8_t const *glyphIDs, int32_t idBytes, uint8_t const *uniText, int32_t textBytes, CFont& font,
                 CGraphicState const& graphicState, CTextState const& textState, CMatrix const& matrix, int32_t flags);
  void AddGlyphs(uint8_t const *glyphIDs, int32_t idBytes, uint8_t const *uniText, int32_t textBytes, CFont& font,
                 CGraphicState const& graphicState, CTextState const& textState, CMatrix const& matrix, int32_t flags,
                 int32_t index);
  /// Finds the run that holds a character. Returns its number.
  int32_t FindTextRunIndexForCharacter(int32_t index);
  /// Splits a run in two: the second one begins with the character.
  void SplitTextRunAtCharacter(int32_t index);
  /// The matrix from the run's own space to that of the content.
  CMatrix GetTextMatrixForTextRun(int32_t index) const;
  /// The matrix of the character's run, moved to where the character begins.
  CMatrix GetTextMatrixForCharacter(int32_t index) const;
  /// Replaces the matrix of a run. `text.ChangeMatrixForTextRun(Matrix.Multiply(text.GetTextMatrixForTextRun(0), new
  /// Matrix(1, 0, 0, 1, 40, 0)), 0)` moves the first run 40 points to the right.
  void ChangeMatrixForTextRun(CMatrix matrix, int32_t index);
  /// Replaces the matrix of a run, as `ChangeMatrixForTextRun` does.
  void ChangeTextMatrixForTextRun(CMatrix matrix, int32_t index);
  /// The distance from the start of the run to its end, in the space of the content.
  CPoint GetAdvanceForTextRun(int32_t index) const;
  /// The width of the character with its spacing, in the space of the content. Where a gap follows, or the next one
  /// stands closer, `GetTextMatrixForCharacter` tells where that begins.
  CPoint GetAdvanceForCharacter(int32_t index) const;
  /// The box around the character, as high as the font says: in many Chinese ones, over the lines above and below.
  CRect GetBoundingBoxForCharacter(int32_t index) const;
  /// Whether the run covers the point.
  bool PointIntersectsTextRun(CPoint point, int32_t index);
  /// Whether the character covers the point.
  bool PointIntersectsCharacter(CPoint point, int32_t index);
  /// Whether the run and the rectangle overlap.
  bool RectIntersectsTextRun(CRect rect, int32_t index);
  /// Whether the character and the rectangle overlap.
  bool RectIntersectsCharacter(CRect rect, int32_t index);
  CLONES(CText)
  COLOR_CONVERT(CText)
};
