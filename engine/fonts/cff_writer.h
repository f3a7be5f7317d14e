// Writes CFF programs.
//
//   CffFont font;
//   font.name = "Embedded";
//   font.parts.emplace_back();
//   font.glyphs = {{CffShape(0).Draw({})}, {CffShape(0.5).Draw(path), "A", 65}};
//   std::string const bytes = WriteCff(font);
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/geometry.h"

struct CffFont {
  struct Glyph {
    std::string shape;          // what draws it, in the language of these programs
    std::string name = {};      // where the font has no CIDs; no two have the same
    uint32_t code = 0;          // or CID
    uint16_t standardName = 0;  // a number among the names that all programs know; such glyphs come last, without code
    uint8_t part = 0;
  };
  // Glyphs with hints and subroutines of their own. Fonts without CIDs have one part.
  struct Part {
    std::string entries = {};  // of its dictionary, as they are written
    std::vector<std::string_view> subroutines = {};
  };

  std::string name;
  bool hasCids = false;
  std::string matrix = {};    // six numbers, as they are written; empty for the usual thousand units in an em
  std::vector<Glyph> glyphs;  // the first one is the sign for what is missing
  std::vector<Part> parts;
  std::vector<std::string_view> subroutines = {};  // of all parts
};

std::string WriteCff(CffFont const& font);

// An outline without hints.
class CffShape {
 public:
  // Lengths as they are, in thousandths of an em, or rounded, which takes less room.
  enum class Precision : bool { Exact, Rounded };
  static std::string const& MatrixOfRounded();  // for their font

  explicit CffShape(double width, Precision precision = Precision::Exact)  // in ems
      : isExact_(precision == Precision::Exact), units_(isExact_ ? 1000 : 2000) {
    Put(width * units_);
  }

  std::string Draw(Path const& path, Matrix const& matrix = {}) {
    ForEachSegment(path, matrix * Matrix::Scale(units_, units_), *this);
    Begin(kNone, 0);
    return bytes_ + static_cast<char>(kEnd);
  }

  void Move(Point to);
  void Line(Point to);
  void Curve(Point first, Point second, Point end);
  void Close() {}  // goes without saying

 private:
  enum Operator { kNone = 0, kLine = 5, kCurve = 8, kEnd = 14, kMove = 21 };

  double Round(double value) const;
  void Begin(Operator next, int numbers);
  void PutStep(Point to);
  void Put(double value);

  bool const isExact_;
  double const units_;
  std::string bytes_;
  Point at_;
  Operator now_ = kNone;
  int count_ = 0;
};
