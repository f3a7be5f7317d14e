// A four-color press, known from the measured patches of a characterisation file: the color that inks give, and the
// inks that give a color.
//
// Between the patches the model is a cellular Neugebauer one: full grids of C, M and Y at several levels of K, joined
// by monotone curves. It works in effective coverages, 0 to 1, in which a single ink's ramp is straight; tone values
// are what a file holds.
#pragma once

#include <array>
#include <string>
#include <vector>

using Triple = std::array<double, 3>;
using Inks = std::array<double, 4>;  // C, M, Y, K

// D50 of the profile connection space, and CIE Lab relative to it.
inline constexpr Triple kD50{0.9642, 1.0, 0.8249};
Triple LabFromXyz(Triple const& xyz);
Triple XyzFromLab(Triple const& lab);

// The monotone cubic curve through some points; it never overshoots them.
class Curve {
 public:
  Curve() = default;
  Curve(std::vector<double> x, std::vector<double> y);  // x rises
  double operator()(double x) const;

 private:
  std::vector<double> x_, y_, slope_;
};

class Press {
 public:
  static constexpr int kNodes = 9;  // of the grid, along each ink

  // Throws std::runtime_error when the file lacks a patch that the model needs.
  explicit Press(std::string const& characterisation);

  Triple Paper() const { return paper_; }  // XYZ, absolute
  double Coverage(int ink, double tone) const { return coverage_[ink](tone); }
  double Tone(int ink, double coverage) const { return tone_[ink](coverage); }

  // Lab relative to the paper; K changes fastest, then Y.
  std::vector<Triple> const& Grid() const { return grid_; }
  Triple Color(Inks const& coverages) const;

  struct Print {
    Inks coverages;
    double error;  // distance to the wanted color
  };
  // The inks for a color, or for the nearest one that can be printed: black replaces the others in dark colors, and
  // the ink total stays under the limit. Neighbouring colors get neighbouring inks.
  Print Match(Triple const& lab) const;

 private:
  Triple paper_{};
  std::array<Curve, 4> coverage_, tone_;
  std::vector<Triple> grid_;
};
