%{
#include "content/font.h"
#include "document/document.h"
%}

/// How a font encodes characters.
EXPORT(EncodingInfo)
class CEncodingInfo {
 public:
  virtual ~CEncodingInfo();
  /// The encoding's name; empty for a font that has its own.
  READ_ONLY_FIELD(WString, EncodingName)
  // The record's own list, which callers must not free.
  %typemap(csout) std::vector<WString> * {
    return new StringVector(Native.Result($imcall), false).Taken();
  }
  %feature("action") GetCharNames "result = arg1->CharNames.get();"
  /// 256 names of glyphs, by character code. Codes without a glyph have an empty one.
  READ_ONLY(std::vector<WString> *, CharNames)

 private:
  CEncodingInfo();
};
%typemap(csout) std::vector<WString> * {
    return StringVector.Taken(Native.Result($imcall));
  }

LIST_OF(FontVector, CFont, global::System.Collections.Generic.IReadOnlyList<Font>)

/// The font that text is set in: one of the machine, of a document, or of a piece of text. Measures are in thousandths
/// of the font size. Characters are drawn one by one in the order given: Arabic letters are not joined.
EXPORT(Font)
class CFont {
 public:
  /// A font of the machine, by its PostScript, full or family name. Throws when there is none. The 14 standard fonts
  /// are always there. Files that show it get the characters that they need of it, except of the standard fonts.
  CFont(WString const& name);
  /// A font of the machine. The flags say whether files get it embedded.
  CFont(WString const& name, FontCreateFlags flags);
  /// A font of the machine for text that may run down the page.
  CFont(WString const& name, FontCreateFlags flags, WritingMode writingMode);
  virtual ~CFont();

  /// All fonts of the machine.
  STATIC_READ_ONLY(std::vector<CFont>, FontList)

  /// Its PostScript name.
  READ_ONLY(WString, Name)
  /// What PDF files call its kind: "TrueType", "Type1", "Type0" and so on.
  READ_ONLY(WString, Type)
  /// The kind of glyphs in a composite font: "CIDFontType0" or "CIDFontType2". Empty for others.
  READ_ONLY(WString, CidFontType)
  /// The name of its encoding or character map; empty for a font that has its own.
  READ_ONLY(WString, Encoding)
  /// Its encoding with the names of the glyphs.
  READ_ONLY(std::unique_ptr<CEncodingInfo>, EncodingInfo)
  /// How it looks in general.
  READ_ONLY(FontFlags, Flags)
  /// Whether its text runs to the right or down.
  READ_ONLY(WritingMode, WritingMode)

  /// How far letters reach above the baseline.
  READ_ONLY(double, Ascent)
  /// How far letters reach below the baseline; negative.
  READ_ONLY(double, Descent)
  /// The height of capital letters.
  READ_ONLY(double, CapHeight)
  /// The height of an x.
  READ_ONLY(double, XHeight)
  /// Extra space between lines, often 0. Lines are `Ascent - Descent + Leading` apart.
  READ_ONLY(double, Leading)
  /// The average width of its characters.
  READ_ONLY(double, AvgWidth)
  /// The width of its widest character.
  READ_ONLY(double, MaxWidth)
  /// The width of characters that it says nothing of.
  READ_ONLY(double, MissingWidth)
  /// The thickness of its horizontal strokes; 0 when unknown.
  READ_ONLY(double, StemH)
  /// The thickness of its vertical strokes; 0 when unknown.
  READ_ONLY(double, StemV)
  /// How it leans, in degrees; negative to the right.
  READ_ONLY(double, ItalicAngle)

  /// Its dictionary; null as long as it has none.
  READ_ONLY(std::unique_ptr<CPDFDict>, PDFDict)
  /// Whether it comes from a document, and not from the machine.
  bool IsFromDoc();
  /// Whether the file has the font itself, and not only its name.
  READ_ONLY(bool, Embedded)
  /// Whether it has all characters of a text. Throws for a document's font that lacks one and is not installed.
  bool IsTextRepresentable(WString const& text);
  /// The place of the first character that it lacks; the length of the text when there is none. Throws as
  /// IsTextRepresentable does.
  int32_t FindIndexOfFirstUnrepresentableChar(WString const& text);
  /// Embeds what a document shows of it so far; the next save adds what comes later. Throws when its licence forbids
  /// it.
  void EmbedNow(CDocument const& document) const;

 private:
  CFont();
};
VECTOR(Font, CFont)
