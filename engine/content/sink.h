// What the interpreter finds in content, as finished things with their whole state. A sink takes what it needs:
//
//   struct Images : Sink {
//     unsigned Wishes() const override { return kImages; }
//     void TakeImage(ShownImage const& image) override { streams.push_back(image.stream); }
//     std::vector<QorObj> streams;
//   };
//
// References are valid during the call; copy what is kept. What a sink throws ends the whole run.
#pragma once

#include <string_view>
#include <vector>

#include "engine/content/operators.h"
#include "engine/content/state.h"

class Resources;
struct InnerContent;

// The place of a thing in the text that is being interpreted (ContentSource), from its first operand to behind its last
// operator.
struct Range {
  size_t begin = 0, end = 0;
};

struct PaintedPath {
  GraphicState const& state;
  Path const& path;  // in the state's space
  PaintOp paint;     // a path that only clips is not told
  Range range;       // of a cut path: the operator that paints it
};

// A path whose operators stand between others, such as some that show text, which no writer should do.
struct CutPath {
  std::vector<Range> parts;
  std::string text;  // of all parts
  Range end;         // the operator that paints it or ends it
  std::string_view endText;
};

// What one operator shows: a string, or an array of strings with distances between them.
class ShownText {
 public:
  struct Piece {
    std::string_view string;
    double adjustment;  // behind the string, in thousandths of the size, as the array has it
  };
  ShownText(GraphicState const& state, Matrix const& textMatrix, std::vector<Piece> const& pieces, Range range)
      : state(state), textMatrix(textMatrix), matrix(textMatrix * state.matrix), pieces(pieces), range(range) {}

  GraphicState const& state;  // with a font
  Matrix const textMatrix;    // text space, where the first character begins, to the state's
  Matrix const matrix;        // the same to the outermost content's space
  std::vector<Piece> const& pieces;
  Range const range;
  size_t textObject = 0;  // the same number for all between "BT" and "ET"

  // The procedure takes each character: (FontCode code, Matrix const& glyph, Point advance). The matrix leads from the
  // glyph's space at size 1 to the outermost content's, the advance to the next character is in that space, too.
  template <class Procedure>
  void ForEachCharacter(Procedure&& procedure) const;

  // The same for who asks for no matrix: (FontCode code, Point origin, Point advance), both in text space.
  template <class Procedure>
  void ForEachPlace(Procedure&& procedure) const;

  // The way to behind the last adjustment, in text space.
  Point Advance() const;

 private:
  mutable bool isMeasured_ = false;
  mutable Point advance_;
};

struct InlineImage {
  QorObj dictionary;         // its keys, filters and color spaces as they are spelled, short ones too
  std::string_view entries;  // the same as text, from "<<" to ">>"
  std::string_view data;     // encoded
};

struct ShownImage {
  GraphicState const& state;  // without the soft mask, where the image has a mask of its own; it fills the unit square
  QorObj stream;              // null for an inline image
  InlineImage const* inlineImage;  // null for others
  QorObj resources;                // for color spaces by name
  Range range;
  GraphicState const& given = state;  // as the content has set it
};

struct PaintedShading {
  GraphicState const& state;
  QorObj shading;
  Range range;
};

struct PlacedForm {
  GraphicState const& state;  // as "Do" finds it
  QorObj stream;
  QorObj resources;   // its own, or those around it
  Matrix matrix;      // its own
  QorObj group;       // the attributes of a transparency group; null: none
  bool isPostScript;  // which draws nothing: BeginForm is asked, but nothing follows
  Range range;
};

struct MarkedContent {
  Atom tag;
  QorObj properties;               // of the resources; null for others
  std::string_view inlineEntries;  // from "<<" to ">>", where the properties stand in the content
  bool isShown;                    // as the layers say, with all that is around it
  Range range;

  int32_t Number() const;  // "MCID", by which tags know it; -1: none
};

// Whether content that lies within other content is run.
enum class Nested : uint8_t { Runs, WithinItself, TooDeep };

// One operator as it is spelled, after it took effect and all that it paints was told.
struct Operator {
  std::string_view name;
  OperatorInfo const& info;
  std::vector<syntax::Token> const& operands;  // arrays and dictionaries with their brackets
  GraphicState const& state;
  Resources& resources;  // what names in it mean
  Range range;
  char next;        // what stands right behind it; 0 at the end
  bool didNothing;  // to the state, since a number is missing, or what it names
};

class Sink {
 public:
  virtual ~Sink() = default;

  enum : unsigned {
    kPaths = 1,
    kText = 2,
    kImages = 4,
    kShadings = 8,
    kPainted = 15,
    kClips = 16,      // states know their clip
    kHidden = 32,     // also what layers hide
    kOperators = 64,  // TakeOperator
    kInner = 128,     // BeginInner, and all that lies within
    kWhole = 256,     // raises where some content cannot be unpacked, which other readers may show
  };
  // What it wants to be told. The rest costs next to nothing.
  virtual unsigned Wishes() const { return kPainted | kClips; }

  virtual void TakePath(PaintedPath const&) {}
  virtual void TakeCutPath(CutPath const&) {}  // before it is painted
  virtual void TakeText(ShownText const&) {}
  virtual void TakeImage(ShownImage const&) {}
  virtual void TakeShading(PaintedShading const&) {}

  // True: its content follows, and then the end. False: it is skipped.
  virtual bool BeginForm(PlacedForm const&) { return true; }
  virtual void EndForm(PlacedForm const&) {}
  virtual void SkipForm(PlacedForm const&, Nested) {}  // it draws nothing

  // A tile, glyph or mask (inner_content.h), each time that something is painted with it.
  virtual bool BeginInner(InnerContent const&) { return true; }
  virtual void EndInner(InnerContent const&) {}

  virtual void BeginMarkedContent(MarkedContent const&) {}
  virtual void EndMarkedContent(Range) {}  // of "EMC"; empty where that is missing

  virtual void TakeOperator(Operator const&) {}
  virtual void TakeRest(Range) {}  // with the operators: what a content ends with, and that belongs to none
};

// ---------------------------------------------------------------------------------------------------------------------

template <class Procedure>
void ShownText::ForEachCharacter(Procedure&& procedure) const {
  Matrix glyph = Matrix{state.text.size * state.text.scale, 0, 0, state.text.size, 0, 0} * matrix;
  ForEachPlace([&](FontCode code, Point origin, Point advance) {
    Point const start = matrix(origin);
    glyph.e = start.x;
    glyph.f = start.y;
    procedure(code, static_cast<Matrix const&>(glyph), matrix.Direction(advance));
  });
}

template <class Procedure>
void ShownText::ForEachPlace(Procedure&& procedure) const {
  TextState const& text = state.text;
  Font const& font = *text.font;
  bool const isVertical = font.IsVertical();
  Point place;  // in text space
  for (Piece const& piece : pieces) {
    for (std::string_view rest = piece.string; !rest.empty();) {
      FontCode const code = font.Next(rest);
      double const spacing = text.characterSpacing + (Font::IsBlank(code) ? text.wordSpacing : 0);
      Point origin{place.x, place.y + text.rise}, advance;
      if (isVertical) {
        Font::Vertical const vertical = font.VerticalOf(code);
        origin = origin - Point{vertical.origin.x * text.size * text.scale, vertical.origin.y * text.size};
        advance.y = vertical.advance * text.size + spacing;
      } else {
        advance.x = (font.WidthOf(code) * text.size + spacing) * text.scale;
      }
      procedure(code, origin, advance);
      place = place + advance;
    }
    double const distance = piece.adjustment / -1000 * text.size;
    (isVertical ? place.y : place.x) += isVertical ? distance : distance * text.scale;
  }
  advance_ = place;
  isMeasured_ = true;
}

inline Point ShownText::Advance() const {
  if (!isMeasured_) ForEachPlace([](FontCode, Point, Point) {});
  return advance_;
}
