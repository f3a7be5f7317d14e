// PostScript as it is written, piece by piece.
//
//   text.Number(x).Number(y).Add("m\n");
#pragma once

#include <cmath>
#include <string>
#include <string_view>
#include <type_traits>

#include "engine/base/geometry.h"
#include "engine/base/number.h"

class ProgramText {
 public:
  ProgramText& Add(std::string_view text) {
    text_ += text;
    return *this;
  }

  // Writes a number with a blank behind it. A thousandth of a point is finer than any printer. Whole numbers count
  // something, such as the bytes that follow, and stay what they are.
  ProgramText& Number(double value, double precision = 1000) {
    constexpr double kFar = 1e7;
    if (!std::isfinite(value)) value = 0;
    value = std::round(std::min(std::max(value, -kFar), kFar) * precision) / precision;
    text_ += FormatReal(value == 0 ? 0 : value);
    return EndWord();
  }
  template <class Count, class = std::enable_if_t<std::is_integral_v<Count>>>
  ProgramText& Number(Count count) {
    text_ += std::to_string(count);
    return EndWord();
  }
  ProgramText& Place(Point p) { return Number(p.x).Number(p.y); }

  ProgramText& Array(Matrix const& m) {
    Add("[");
    for (double const number : {m.a, m.b, m.c, m.d}) Number(number, 1e7);
    Place({m.e, m.f});
    text_.back() = ']';
    return *this;
  }

  // Bytes as a string, whatever they are: none of them can end it. It goes on in new lines unless it is for a comment.
  ProgramText& String(std::string_view bytes, bool isInComment = false);
  ProgramText& Hex(std::string_view bytes);  // the same, for those that are no text

  std::string const& Text() const { return text_; }
  std::string Take() { return std::move(text_); }

 private:
  // Readers of lines take 255 bytes, and between two numbers there is a little more.
  ProgramText& EndWord() {
    bool isLong = text_.size() >= longLine_;
    if (isLong) {
      constexpr size_t kLong = 120;
      size_t const line = text_.rfind('\n') + 1;
      isLong = text_.size() >= line + kLong;
      longLine_ = (isLong ? text_.size() : line) + kLong;
    }
    text_ += isLong ? '\n' : ' ';
    return *this;
  }

  std::string text_;
  size_t longLine_ = 0;  // from this size on, the last line may be long
};
