// What a font has read of its file so far. For the font_*.cpp files alone.
#pragma once

#include <array>
#include <bitset>
#include <deque>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/api/codes_text.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/code_table.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/font.h"
#include "engine/fonts/font_program.h"
#include "engine/fonts/joined_letters.h"
#include "engine/fonts/shaping.h"
#include "engine/fonts/syllable_glyphs.h"
#include "engine/fonts/system_font.h"

struct Font::Body {
  explicit Body(Font& font) : font(font) {}

  Font& font;

  // ---- Codes and widths (font.cpp) ----------------------------------------------------------------------------------

  Ref<CMap> map;  // of a composite font

  std::array<float, 256> widths;  // of a simple font; those that it leaves out are measured when they are needed
  struct Width {
    float value = kUnknownWidth;
  };
  CodeTable<Width> widthsByCid;
  double defaultWidth = 1;
  std::unordered_map<uint32_t, Vertical> verticalByCid;
  double verticalOriginY = 0.88, verticalAdvance = -1;

  std::unique_ptr<Measures> measures;
  std::optional<std::string> name;

  QorObj Descendant();  // of a composite font
  QorObj Descriptor();
  bool HasFlag(FontFlags flag);
  void ReadSimpleWidths();
  void ReadCompositeWidths();
  void ReadWidthsOfLetters();
  Measures ReadMeasures();
  Measures ReadType3Measures();

  // ---- The encoding of a simple font (font_text.cpp) ----------------------------------------------------------------

  struct CodeNames {
    GlyphNames byCode;            // of glyphs; empty where neither the file nor the kind of font says one
    bool isGiven = false;         // the file says which encoding it is, at least for some codes
    bool isKnown = false;         // or the kind of font does
    std::bitset<256> areUnsure;   // codes that programs understand differently, as nothing says what they mean
    std::deque<std::string> own;  // those that the file spells itself
  };
  std::unique_ptr<CodeNames> names;

  CodeNames const& GlyphNamesByCode();
  CodeNames ReadEncoding();

  // ---- Text (font_text.cpp) -----------------------------------------------------------------------------------------

  struct Text {
    CharacterMap::Shared toUnicode;     // null when it is of no use
    bool isToUnicodeIdentity = false;   // it is a name that says no more than that codes are characters
    CharacterMap::Shared ofCollection;  // from CIDs
    bool codesAreUtf16 = false;
    std::optional<bool> codesAreNumbers;                       // once somebody has asked
    CodeTable<std::u16string_view> byCode;                     // without data: nobody has asked
    std::deque<std::u16string> texts;                          // that they refer to
    std::unordered_map<uint32_t, std::u16string> ofProgram;    // by code, where the map mixes up or miscounts letters
    SyllableGlyphs* syllables = nullptr;                       // of fonts with Indian letters
    std::unordered_map<uint32_t, std::u16string> ofSyllables;  // by code, where the map says more or less than glyphs
    std::unique_ptr<JoinedLetters const> letters;              // once a glyph may join some
    std::unordered_map<uint32_t, std::u16string_view> joined;  // by code
  };
  std::unique_ptr<Text> text;

  void ReadText();
  void SortOutLines();
  void FindLostLetters();
  std::string Collection();  // of the CIDs, such as "Adobe-Japan1"; empty for others
  std::u16string FindText(FontCode code);
  std::u16string GuessText(FontCode code);
  uint32_t UsualGlyphOf(FontCode code);  // by the number that names it in a simple font; 0: nothing tells
  bool HasUsualOrder();
  std::optional<std::unordered_map<uint32_t, uint32_t>> codesByNumber;  // in the names of their glyphs
  std::optional<bool> hasUsualOrder;
  bool HasOrderOfWindows();
  std::optional<bool> hasOrderOfWindows;
  std::u16string UsualTextOf(uint32_t glyph);
  int LinesOfUsual(uint32_t glyph);  // of its outline; 0 without one, as for letters that the document does not need
  std::u16string TextOfTeXLetter(FontCode code);
  std::optional<std::u16string> FindKnownText(FontCode code);
  std::u16string FindPartOfAm(FontCode code, std::u16string said);
  std::u16string FindLatinLetter(FontCode code, std::u16string_view said);
  std::u16string SaidText(FontCode code);  // by the map to text
  std::u16string TextOfIndianGlyph(FontCode code, std::u16string said);
  bool HasTextOfOthers(FontCode code, std::u16string_view said);
  bool CodesAreNumbers();
  std::u16string LettersCutTo(std::u16string_view said, FontCode code);
  std::u16string FindSign(FontCode code, std::u16string_view said);
  std::optional<GlyphEncoding> SignsByName();  // that the font has, as it is called
  std::optional<std::optional<GlyphEncoding>> signsByName;
  bool HasNoGlyph(FontCode code);  // since the encoding calls it ".notdef"
  std::u16string FindSimpleText(FontCode code);
  std::u16string FindCompositeText(FontCode code);
  std::u16string FindTextOfGlyph(FontCode code, NamesOf list);
  std::u16string_view FindJoinedLetters(FontCode code);
  JoinedLetters::Shape ShapeOf(FontCode code);
  JoinedLetters::Shape ShapeOf(char letter);  // as the map to text says
  FontCode CodeOf(uint32_t value) const;      // of one or two bytes, as the map to text has it

  struct Codes {
    std::unordered_map<std::u16string, FontCode> byText;
    size_t longest = 1;  // of the texts
  };
  std::unique_ptr<Codes> codes;  // for new text
  std::optional<bool> drawsAnything;

  bool SaysAllCodes();
  void ReadCodes();
  bool HasGlyph(FontCode code);
  bool IsSaid(FontCode code);
  int ClaimOf(FontCode code, std::u16string_view meaning);
  bool CanShow(FontCode code, std::u16string_view meaning);
  std::optional<FontCode> FindSignBy(char16_t letter);
  bool DrawsAnything();

  // ---- Shapes (font_shapes.cpp) -------------------------------------------------------------------------------------

  bool hasReadProgram = false;
  std::shared_ptr<FontProgram const> embedded;
  Ref<SystemFont> substitute;             // when there is no embedded one
  bool isInstalled = false;               // it is the very font, as far as names tell
  Ref<SystemFont> lookAlike;              // first of the helpers where there is one
  std::vector<Ref<SystemFont>> helpers;   // for characters that the substitute lacks
  std::unique_ptr<Shaper> verticalForms;  // of the substitute
  int searches = 0;                       // for these

  std::string glyphsByCid;  // two bytes each: "CIDToGIDMap"
  struct Glyph {
    static constexpr uint32_t kNotAsked = 0xFFFFFFFF, kNone = 0xFFFFFFFE;
    uint32_t number = kNotAsked;
    float stretch = 0;  // 0: not asked
  };
  CodeTable<Glyph> glyphs;  // by code
  struct Outline {
    bool isRead = false;
    std::unique_ptr<Path const> path;
  };
  CodeTable<Outline> outlines;  // by glyph, of Type 3 by code

  void ReadEmbedded();
  FontProgram const* EmbeddedProgram();  // null when there is none, or none that can be read
  SystemFont::Wanted WantedFont();
  void FindSubstitute();
  uint32_t FindGlyph(FontCode code);
  uint32_t FindCompositeGlyph(FontCode code);
  uint32_t FindNamedGlyph(uint32_t code);
  uint32_t FindTrueTypeGlyph(uint32_t code);
  char32_t CharacterToShow(FontCode code);
  uint32_t FindSubstituteGlyph(FontCode code);
  bool IsOfNamedFont(uint32_t glyph) const;
  double MeasuredWidthOf(FontCode code);
  Path const* FilledOutlineOf(FontCode code);       // of Type 3; null for a letter that is drawn in any other way
  std::vector<Ref<Font>> OtherPartsOfFont() const;  // of Type 3, which browsers make of every 256 glyphs
};
