// What the interpreter finds in content, as finished things with their whole state. A sink takes what it needs:
//
//   struct InkCounter : Sink {
//     void TakePath(PaintedPath const& path) override { Count(path.state.fill); }
//   };
//
// What a sink does not take costs next to nothing: it need not override anything. References are valid during the call;
// copy what is kept.
#pragma once

#include <string_view>

#include "engine/content/state.h"

// Where a thing stands in the content that is being interpreted, from its first operand to behind its last operator.
// Several streams of a page count as one, with a line end between them.
struct Range {
  size_t begin = 0, end = 0;
};

struct PaintedPath {
  GraphicState const& state;
  Path const& path;  // in the state's space
  PaintOp paint;     // none: it only clips, from the next thing on
  Range range;
};

// What one operator shows: a string, or an array of strings with the distances between them.
struct ShownText {
  GraphicState const& state;
  Matrix matrix;  // text space at size 1, with the size, scale and rise in it, to the outermost content's space
  struct Piece {
    std::string_view string;
    double adjustment;  // behind the string, in text space at size 1; to the right or up
  };
  std::vector<Piece> const& pieces;
  Range range;
};

// Each character with its code and the matrix of its glyph, in the order of the string. The procedure takes (FontCode,
// Matrix const& glyph, Point const& advance), the latter in text space at size 1 with all spacing. Answers the whole
// advance.
template <class Procedure>
Point ForEachCharacter(ShownText const& text, Procedure&& procedure);

struct InlineImage {
  QorObj dictionary;      // keys and names in their long forms; colour spaces by name still refer to the resources
  std::string_view data;  // encoded
};

struct ShownImage {
  GraphicState const& state;  // the image fills the unit square
  QorObj stream;              // null for an inline image
  InlineImage const* inlineImage;
  QorObj resources;
  Range range;
};

struct PaintedShading {
  GraphicState const& state;
  QorObj shading;
  QorObj resources;
  Range range;
};

struct PlacedForm {
  GraphicState const& state;  // with the form's own matrix, but not yet clipped to its box
  QorObj stream;
  QorObj group;  // the attributes of a transparency group; null: none
  Range range;
};

// "BMC" and "BDC"; also what a form or image has under "OC".
struct MarkedContent {
  Atom tag;
  QorObj properties;  // null: none
  bool isInline;      // the properties stand in the content
  bool isShown;       // as the interpreter's layers say, all around it included
  Range range;
};

class Sink {
 public:
  virtual ~Sink() = default;

  virtual void TakePath(PaintedPath const&) {}
  virtual void TakeText(ShownText const&) {}
  virtual void TakeImage(ShownImage const&) {}
  virtual void TakeShading(PaintedShading const&) {}

  // True: its content follows, and then the end. False: it is skipped.
  virtual bool BeginForm(PlacedForm const&) { return true; }
  virtual void EndForm(PlacedForm const&) {}

  virtual void BeginMarkedContent(MarkedContent const&) {}
  virtual void EndMarkedContent() {}

  // Which of the above it overrides, so that nobody prepares the others. Layers that are off are left out unless asked
  // for.
  enum Wish : unsigned { Paths = 1, Text = 2, Images = 4, Shadings = 8, HiddenToo = 16, All = 15 };
  virtual unsigned Wishes() const { return All; }
};
