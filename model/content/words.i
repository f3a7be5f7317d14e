%{
#include "content/words.h"
%}

// One of the engine's fields, which callers know by another spelling.
%define SWITCH(FIELD, NAME)
  %csmethodmodifiers NAME##_get "private";
  %csmethodmodifiers NAME##_set "private";
  %feature("except") NAME##_get "$action";
  %feature("except") NAME##_set "$action";
  %feature("action") NAME##_get "result = arg1->" #FIELD " != 0;";
  %feature("action") NAME##_set "arg1->" #FIELD " = arg2;";
  bool NAME##_get();
  void NAME##_set(bool value);
  %proxycode {
  public bool NAME { get { return NAME##_get(); } set { NAME##_set(value); } }
  }
%enddef

/// Settings for finding words. A finder takes a copy, so that later changes do not reach it.
EXPORT_AS(WordFinderConfig, WordFinderConfig)
struct WordFinderConfig {
  /// Creates settings with all switches off.
  WordFinderConfig();
  ~WordFinderConfig();
  /// Whether the order that tagged documents give their text is ignored.
  SWITCH(disableTaggedPdf, DisableTaggedPDF)
  /// Whether words come as the page draws them, not as they are read.
  SWITCH(noXYSort, NoXYSort)
  /// Whether words keep the space characters after them. Where a mere gap parts words, there is none to keep:
  /// `WordAttributes.SpaceAfter` tells of both.
  SWITCH(preserveSpaces, PreserveSpaces)
  /// Whether ligatures stay one character, such as U+FB01.
  SWITCH(noLigatureExp, NoLigatureExp)
  /// Whether text is left out whose font does not tell its characters. Otherwise they are guessed.
  SWITCH(noEncodingGuess, NoEncodingGuess)
  /// Whether text whose font does not tell its characters is read in the standard encoding.
  SWITCH(unknownToStdEnc, UnknownToStdEnc)
  /// Whether only spaces that are drawn end words, and gaps do not.
  SWITCH(ignoreCharGaps, IgnoreCharGaps)
  /// Whether a region goes on after a gap between lines.
  SWITCH(ignoreLineGaps, IgnoreLineGaps)
  /// Whether the text of annotations and form fields is left out.
  SWITCH(noAnnots, NoAnnots)
  /// Whether words that go on in the next line stay in two parts.
  SWITCH(noHyphenDetection, NoHyphenDetection)
  /// Whether a word goes on after a no-break space.
  SWITCH(trustNBSpace, TrustNBSpace)
  /// Has no effect.
  SWITCH(noExtCharOffset, NoExtCharOffset)
  /// Whether words come without styles.
  SWITCH(noStyleInfo, NoStyleInfo)
  /// Whether letters that are drawn twice to look bold are both kept.
  SWITCH(preserveRedundantChars, PreserveRedundantChars)
  /// Whether text from right to left comes as it is drawn.
  SWITCH(disableCharReordering, DisableCharReordering)
  /// Whether quads are upright rectangles, even around turned text.
  SWITCH(noSkewedQuads, NoSkewedQuads)
  /// Whether invisible text is left out, such as that of scanned pages.
  SWITCH(noTextRenderMode3, NoTextRenderMode3)
  /// Whether quads are as high and wide as the letters themselves.
  SWITCH(preciseQuad, PreciseQuad)
};

/// The look of letters.
EXPORT(Style)
class CStyle {
 public:
  ~CStyle();
  /// The color of the letters, as a device color.
  READ_ONLY(CColor, Color)
  /// The name of the font.
  READ_ONLY(WString, FontName)
  /// The size of the letters as seen on the page.
  READ_ONLY(double, FontSize)
  WString ToString();

 private:
  CStyle();
};

/// A place in a word where its style changes.
EXPORT(StyleTransition)
struct CStyleTransition {
  ~CStyleTransition();
  /// The style from this place on.
  PART(CStyle, Style)
  /// The number of the first character in that style, counted from 0.
  READ_ONLY_FIELD(int32_t, CharIndex)
  WString ToString();

 private:
  CStyleTransition();
};
VECTOR(StyleTransition, CStyleTransition)

/// A word on a page. It can be used until its finder is disposed of, or `WordFinder.EnumWords` delivers another one.
EXPORT(Word)
class CWord {
 public:
  ~CWord();
  /// The characters of the word, in the order of reading.
  READ_ONLY(WString, Text)
  /// The areas around the word, one for each line on which it stands, in the space of the page before its rotation.
  READ_ONLY(std::vector<CQuad>, Quads)
  /// The area around each character of the text.
  READ_ONLY(std::vector<CQuad>, CharQuads)
  /// What the word consists of, and what follows it.
  READ_ONLY(WordAttributes, Attributes)
  /// Whether the word is the last one of a column or block of text.
  READ_ONLY(bool, IsLastWordInRegion)
  /// The places where the style changes; the first one begins with the word.
  READ_ONLY(std::vector<CStyleTransition>, StyleTransitions)

 private:
  CWord();
};
VECTOR(Word, CWord)

class CWordFinder;

/// Receives words one by one: derive from it and override Call.
CALLBACK(WordProc)
class CWordProc {
 public:
  /// Creates a procedure that stops at once.
  CWordProc();
  virtual ~CWordProc();
  /// Called for each word. Returns whether to go on.
  virtual bool Call(CWordFinder const& finder, CWord const& word, int32_t page);
};

/// Finds the words on the pages of a document, in the order in which they are read.
EXPORT(WordFinder)
class CWordFinder {
 public:
  /// Creates a finder with settings of your own.
  CWordFinder(CDocument const& document, int32_t algorithmVersion, WordFinderConfig *config);
  virtual ~CWordFinder();
  /// Finds all words of a page.
  std::vector<CWord> GetWordList(int32_t page);
  /// Passes the words of a page to a procedure until that returns false. The words that the finder has found before
  /// end, and those that the procedure gets end with the call. Returns false when the procedure has ended it.
  bool EnumWords(int32_t page, CWordProc& procedure);
};
