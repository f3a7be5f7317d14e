// Lines of XPS shapes. What content has no operators for, such as ends of two kinds, becomes shapes of its own.
#pragma once

#include <string>
#include <vector>

#include "engine/xps/content.h"
#include "engine/xps/node.h"

class XpsStroke {
 public:
  explicit XpsStroke(XpsNode const& path);

  double Thickness() const { return thickness_; }                      // 0 is the thinnest line there is
  bool NeedsFill(Path const& path) const { return !HasOneCap(path); }  // its color has to be that of shapes, too
  // Writes what paints the lines of the path when the color is set, and answers how many points that took.
  size_t Paint(XpsContent& content, Path const& path) const;

 private:
  enum class Cap : uint8_t { Flat, Square, Round, Triangle };
  static Cap CapOf(std::string_view name);

  std::string Spell(Cap cap, bool isDashed) const;
  bool HasOneCap(Path const& path) const;

  double thickness_, miterLimit_, dashOffset_;
  std::string_view join_;
  Cap start_, end_, dash_;
  std::vector<double> dashes_;  // in units of the thickness
};
