// Which letters a glyph joins, such as "ff" or "ti", told by its shape beside those of the single letters.
//
//   JoinedLetters const letters([&](char letter) { return JoinedLetters::Shape{outline, width}; });
//   std::u16string_view const text = letters.In({outlineOfLigature, widthOfLigature});
#pragma once

#include <array>
#include <bitset>
#include <functional>
#include <memory>
#include <string_view>

#include "engine/base/geometry.h"

class JoinedLetters {
 public:
  struct Shape {
    Path const* outline = nullptr;  // null: the font lacks it
    double width = 0;               // both at size 1
  };

  explicit JoinedLetters(std::function<Shape(char)> const& shapeOf);

  // Empty when it looks like none that fonts join.
  std::u16string_view In(Shape const& glyph) const;

  static constexpr int kRows = 64, kColumns = 256;  // of the pictures that are compared

 private:
  struct Cells {
    explicit Cells(Shape const& shape);
    Cells MovedBy(int columns) const;
    int CommonWith(Cells const& other, int columns) const;  // once that is moved
    std::unique_ptr<Cells const> WithoutDot(int top) const;
    std::unique_ptr<Cells const> WithDot(int xHeight) const;
    std::unique_ptr<Cells const> HookedAtTop(Cells const& high, int xHeight) const;
    void Count();
    int Bottom() const;  // the lowest row with anything
    int Top() const;     // above the highest one

    std::array<std::bitset<kColumns>, kRows> rows;
    int count = 0;
    double width;  // in columns
  };
  struct Fit {
    double share = -1;  // of the letter that the glyph has, too; negative: not known
    int place = 0;
  };
  using Firsts = std::array<Fit, 128>;  // of letters that a glyph may begin with
  static Fit FitOf(Cells const& glyph, Cells const& letter, int place);
  double Likeness(Cells const& glyph, std::u16string_view letters, double least, Firsts& firsts) const;

  std::array<std::unique_ptr<Cells const>, 128> letters_;  // null for those that the font lacks
  double least_;                                           // likeness that tells
};
