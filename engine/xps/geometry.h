// Numbers, matrices and shapes as XPS spells them.
//
//   XpsNumbers numbers("0,0,816,1056");
//   while (std::optional<double> const number = numbers.Next()) Take(*number);
//
// Texts that are no such thing raise Damaged.
#pragma once

#include <optional>
#include <string_view>

#include "engine/base/geometry.h"
#include "engine/xps/xml.h"

class XpsNumbers {
 public:
  explicit XpsNumbers(std::string_view text) : rest_(text) {}

  std::optional<double> Next();  // none at the end, and before anything but a number
  double Need();
  Point NeedPoint() {
    double const x = Need();
    return {x, Need()};
  }
  char NextLetter();  // of a path; 0 before anything else
  bool AtEnd();

 private:
  void SkipBlanks();
  std::string_view rest_;
};

double XpsNumber(std::string_view text, double otherwise);  // which an empty text means
Point XpsPoint(std::string_view text);
Matrix XpsMatrix(std::string_view text);  // an empty one changes nothing
Box XpsBox(std::string_view text);        // from "x,y,width,height"; its top is the lower side

struct XpsGeometry {
  Path fill, stroke;  // equal but for segments that are for one of them only
  bool isEvenOdd = true;
};
XpsGeometry ReadXpsGeometry(std::string_view data);  // "M 0,0 L 10,0"
// A PathGeometry, but for the transformation that it may have.
XpsGeometry ReadXpsGeometry(XpsElement geometry);
