%{
#include "content/font.h"
#include "document/document.h"
%}

/// The encoding of a font: which character codes stand for which glyphs.
EXPORT(EncodingInfo)
class CEncodingInfo {
 public:
  virtual ~CEncodingInfo();
  /// The name of the encoding; empty for a font that has its own.
  READ_ONLY_FIELD(WString, EncodingName)
  // The record's own list, which callers must not free.
  %typemap(csout) std::vector<WString> * {
    return new StringVector(Native.Result($imcall), false).Taken();
  }
  %feature("action") GetCharNames "result = arg1->CharNames.get();"
  /// The names of 256 glyphs, by character code. Codes without a glyph have an empty one.
  READ_ONLY(std::vector<WString> *, CharNames)

 private:
  CEncodingInfo();
};
%typemap(csout) std::vector<WString> * {
    return StringVector.Taken(Native.Result($imcall));
  }

LIST_OF(FontVector, CFont, global::System.Collections.Generic.IReadOnlyList<Font>)

/// The font of a text: an installed one, one of a document, or one of a piece of text. Measures are in thousandths of
/// the font size. Characters are drawn one by one in the order given: Arabic letters are not joined.
EXPORT(Font)
class CFont {
 public:
  /// Finds an installed font. The 14 standard fonts are always there. Files that use another one get the characters
  /// that they need of it. Throws when there is no such font.
  CFont(WString const& name);
  /// Finds an installed font, and chooses whether files get it embedded. Throws when there is no such font.
  CFont(WString const& name, FontCreateFlags flags);
  /// Finds an installed font, also for text that runs down the page. Throws when there is no such font.
  CFont(WString const& name, FontCreateFlags flags, WritingMode writingMode);
  virtual ~CFont();

  /// All installed fonts.
  STATIC_READ_ONLY(std::vector<CFont>, FontList)

  /// The PostScript name of the font.
  READ_ONLY(WString, Name)
  /// The kind of font in PDF files: "TrueType", "Type1", "Type0" and so on.
  READ_ONLY(WString, Type)
  /// The kind of glyphs in a composite font: "CIDFontType0" or "CIDFontType2". Empty for others.
  READ_ONLY(WString, CidFontType)
  /// The name of the encoding or character map; empty for a font that has its own.
  READ_ONLY(WString, Encoding)
  /// The encoding, with the names of the glyphs.
  READ_ONLY(std::unique_ptr<CEncodingInfo>, EncodingInfo)
  /// The general look of the font.
  READ_ONLY(FontFlags, Flags)
  /// Whether text runs to the right or down.
  READ_ONLY(WritingMode, WritingMode)

  /// The height of letters above the baseline.
  READ_ONLY(double, Ascent)
  /// The depth of letters below the baseline; negative.
  READ_ONLY(double, Descent)
  /// The height of capital letters.
  READ_ONLY(double, CapHeight)
  /// The height of an x.
  READ_ONLY(double, XHeight)
  /// Extra space between lines, often 0. Lines are `Ascent - Descent + Leading` apart.
  READ_ONLY(double, Leading)
  /// The average width of characters.
  READ_ONLY(double, AvgWidth)
  /// The width of the widest character.
  READ_ONLY(double, MaxWidth)
  /// The width of characters for which the font does not give one.
  READ_ONLY(double, MissingWidth)
  /// The thickness of horizontal strokes; 0 when unknown.
  READ_ONLY(double, StemH)
  /// The thickness of vertical strokes; 0 when unknown.
  READ_ONLY(double, StemV)
  /// The slant, in degrees; negative to the right.
  READ_ONLY(double, ItalicAngle)

  /// The dictionary in the file; null as long as the font has none.
  READ_ONLY(std::unique_ptr<CPDFDict>, PDFDict)
  /// Whether the font comes from a document; false for an installed one.
  bool IsFromDoc();
  /// Whether the file contains the font itself, and not only its name.
  READ_ONLY(bool, Embedded)
  /// Whether the font has all characters of a text. Throws for a document's font that lacks one and is not installed.
  bool IsTextRepresentable(WString const& text);
  /// Finds the first character that the font lacks. Returns its place in the text, or the length of the text when there
  /// is none. Throws for a document's font that lacks one and is not installed.
  int32_t FindIndexOfFirstUnrepresentableChar(WString const& text);
  /// Embeds the characters that a document shows so far; the next save adds those that come later. Throws when the
  /// licence of the font forbids it.
  void EmbedNow(CDocument const& document) const;

 private:
  CFont();
};
VECTOR(Font, CFont)
