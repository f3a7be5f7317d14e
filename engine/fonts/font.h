// A font as content uses it: from the bytes of a string to codes, and from codes to widths, text and shapes.
//
//   Ref<Font> font = Font::Of(GetEntry(fonts, name));
//   for (std::string_view rest = string; !rest.empty();) {
//     FontCode const code = font->Next(rest);
//     place = place + font->Advance(code);
//   }
//
// Everything is answered for every font that a file may bring, damaged and missing programs included. What is costly
// (the font program, its outlines, the way to Unicode) is read when first asked for. Lengths are in text space at size
// 1: what the file gives in thousandths is divided by 1000, Type 3 fonts go through their matrix.
#pragma once

#include <cmath>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/api/types.h"
#include "engine/base/counted.h"
#include "engine/base/geometry.h"
#include "engine/objects/held_object.h"

class Document;
class FontProgram;

struct FontCode {
  uint32_t value = 0;  // as it stands in the string, the first byte highest
  uint32_t cid = 0;    // of a composite font, else the value
  uint32_t size = 1;   // bytes
};

enum class FontKind : uint8_t { Type1, TrueType, Type3, Composite };

class Font : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::Font;

  // The font of a dictionary, the same one until the dictionary or anything behind it changes. Never null: what is no
  // font dictionary at all gives a font that shows its text in a substitute. Raises only for null. A dictionary that
  // was written for a made font gives that font.
  static Ref<Font> Of(QorObj dictionary);
  static Ref<Font> InPlaceOfMissing(Document& document);  // Helvetica, for names that the resources lack

  static void Forget(QorObj dictionary);                   // whoever asks for it next gets a new one
  static std::vector<QorObj> KnownIn(Document& document);  // the dictionaries that were asked for so far

  QorObj Dictionary() const { return dictionary_; }
  FontKind Type() const { return kind_; }
  bool IsVertical() const { return isVertical_; }  // only composite fonts

  // ---- Strings ------------------------------------------------------------------------------------------------------

  // The next code, which is taken from the string. A string that ends within a code gives what is there.
  FontCode Next(std::string_view& string) const {
    if (kind_ == FontKind::Composite) return NextOfMap(string);
    FontCode code;
    if (string.empty()) return code;
    code.value = code.cid = static_cast<uint8_t>(string[0]);
    string.remove_prefix(1);
    return code;
  }
  size_t CountCodes(std::string_view string) const;
  // Word spacing applies to the single byte 32 only.
  static bool IsBlank(FontCode code) { return code.size == 1 && code.value == 32; }

  // The way to the next character: to the right, or down in vertical writing, where the result's y is negative.
  Point Advance(FontCode code) const {
    return isVertical_ ? Point{0, VerticalOf(code).advance} : Point{WidthOf(code), 0};
  }
  double WidthOf(FontCode code) const {
    float const width = widths_ ? widths_[code.value & 0xFF] : kUnknownWidth;
    return std::isnan(width) ? FindWidthOf(code) : width;
  }
  struct Vertical {
    double advance;  // negative: down
    Point origin;    // from the horizontal origin to the vertical one
  };
  virtual Vertical VerticalOf(FontCode code) const;

  // ---- Text ---------------------------------------------------------------------------------------------------------

  // UTF-16; empty when nothing tells. Valid as long as the font.
  virtual std::u16string_view TextOf(FontCode code) const;

  // What other readers take it for, by what the file says: programs mix up the glyphs of Indian syllables, which
  // TextOf puts right. Valid as long as the font.
  std::u16string_view TextForOthers(FontCode code) const;

  // Whether that is only what most fonts mean by the code, since this one does not tell.
  bool GuessesTextOf(FontCode code) const;
  // Whether the guess is the code itself, and not what the number of its glyph means.
  bool TakesCodeForText(FontCode code) const;
  // Whether the file also gives it what the letters behind it say, which is left out here.
  bool HasTextOfOthers(FontCode code) const;

  // The name under which the encoding of a simple font has a code; empty when there is none.
  virtual std::string GlyphNameOf(uint8_t code) const;

  // Whether the file itself says what other readers need for a code: what it means, and how wide it is. Fonts often say
  // so of those codes only that the document shows.
  bool SaysTextOf(FontCode code) const;
  bool SaysWidthOf(FontCode code) const;

  // The codes that show a text. None when the font cannot show all of it; then `firstMissing` (if not null) gets the
  // place of the first character that it lacks, in UTF-16 units.
  virtual std::optional<std::string> Encode(std::u16string_view text, size_t* firstMissing = nullptr) const;
  std::vector<FontCode> CodesOfNewText() const;  // all that this can answer

  // ---- Shapes -------------------------------------------------------------------------------------------------------

  // The number of the glyph in the font program that draws the code; 0 is the sign for a missing one. Those above 65535
  // are glyphs of other fonts, which help a substitute out.
  virtual uint32_t GlyphOf(FontCode code) const;
  // Null for a glyph that draws nothing. Valid as long as the font. Not for Type 3.
  virtual Path const* OutlineOf(uint32_t glyph) const;
  // What stretches the outline when a substitute keeps the widths of the original; 1 for others.
  virtual double StretchOf(FontCode code) const;

  // Type 3: the content stream that draws the code (null for none), in a space that the matrix leads to text space.
  QorObj ProcedureOf(FontCode code) const;
  Matrix const& GlyphMatrix() const { return glyphMatrix_; }
  QorObj GlyphResources() const;  // null: those of the page
  // The page's, as text in this font was read there last: what new text needs that takes the font elsewhere.
  QorObj ResourcesAround() const { return resourcesAround_; }
  void ReadWith(QorObj resources) { resourcesAround_ = resources; }

  // What the font embeds, else its substitute; null for Type 3. Of a font that helps out for glyphs above 65535.
  virtual FontProgram const* Program() const;
  virtual FontProgram const* ProgramOf(uint32_t glyph) const;

  // ---- Measures -----------------------------------------------------------------------------------------------------

  // Measures from the descriptor where it makes sense, else from the program, else from the font's kind.
  struct Measures {
    double ascent = 0.75, descent = -0.25, capHeight = 0.7, xHeight = 0.5,
           italicAngle = 0;  // degrees, negative leans right
    Box box;                 // around all glyphs
    bool hang = false;       // all of them: the other measures are those of the font turned upright
  };
  Measures const& GetMeasures() const;
  // What puts letters upright that hang below their line, before the glyph's matrix is applied. Fonts made of bitmaps
  // may have such ones, for text that is mirrored.
  Matrix UprightBefore(Matrix const& glyph) const;
  std::string const& Name() const;  // without the prefix of a subset; UTF-8
  bool IsBold() const;
  bool IsItalic() const;
  virtual bool IsEmbedded() const;
  bool HasSubstitute() const;  // a font of the machine draws it, since the document has no program that can be read
  // Whether no font of the machine has the letter either.
  bool IsLost(FontCode code) const;

 protected:
  // Constructs made fonts (made_font.h), which know more than their dictionaries say: those follow with the save. The
  // virtual functions are theirs.
  explicit Font(QorObj dictionary);
  ~Font() override;
  void StandFor(QorObj dictionary);  // which gives this font from now on

  virtual double FindWidthOf(FontCode code) const;

 private:
  friend Ref<Font> MakeRef<Font>(QorObj&);
  struct Body;

  FontCode NextOfMap(std::string_view& string) const;

  static constexpr float kUnknownWidth = std::numeric_limits<float>::quiet_NaN();

  LastingObject const dictionary_;
  HeldObject resourcesAround_;
  FontKind const kind_;
  bool isVertical_ = false;
  Matrix glyphMatrix_{0.001, 0, 0, 0.001, 0, 0};
  mutable float const* widths_ = nullptr;  // of the codes of a simple font, once one was asked for
  std::unique_ptr<Body> const body_;
};
