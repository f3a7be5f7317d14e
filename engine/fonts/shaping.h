// Finds the glyphs of a font that show a piece of text, and where: letters joined, in the order of their script, with
// their marks in place.
//
//   Shaper shaper(font->Program());
//   for (ShapedGlyph const& one : shaper.Shape(text, 0, text.size(), WritingDirection::RightToLeft)) …
//
// Only shaping.cpp knows the library that does it.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "engine/fonts/font_program.h"

enum class WritingDirection : bool { LeftToRight, RightToLeft };

struct ShapedGlyph {
  uint32_t glyph;  // 0: the font lacks the character
  size_t begin;    // of the characters that it stands for; glyphs that share them follow each other
  double advance;  // in ems, as the next two
  Point offset;    // from where the pen is

  friend bool operator==(ShapedGlyph const& a, ShapedGlyph const& b) {
    return a.glyph == b.glyph && a.begin == b.begin && a.advance == b.advance && a.offset == b.offset;
  }
};

class Shaper {
 public:
  explicit Shaper(FontProgram const& program);  // which must live as long
  ~Shaper();

  static bool CanShape(FontProgram const& program);  // not those that are Type 1 fonts

  // Shapes a part of the text from left to right. What lies around the part tells how its ends join.
  std::vector<ShapedGlyph> Shape(std::u16string_view text, size_t begin, size_t end, WritingDirection direction);

  // The glyph that stands for the character in vertical writing; `glyph` where there is no special one.
  uint32_t VerticalForm(char32_t character, uint32_t glyph);

 private:
  struct Body;
  template <class Use>
  auto WithBody(Use use);

  FontProgram const& program_;
  std::unique_ptr<Body> body_;  // made when it is needed
};
