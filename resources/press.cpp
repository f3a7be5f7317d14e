#include "resources/press.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>

namespace {

constexpr double kInkLimit = 3.0;   // tone values added up
constexpr double kBlackStart = 78;  // lightness under which black begins to replace colors
constexpr double kBlackEnd = 8;     // and where it is at its most
constexpr double kMostBlack = 0.92;

struct Level {
  int k;
  std::vector<int> tones;  // of C, M and Y: every combination is measured
};
std::vector<Level> const kLevels = {
    {0, {0, 10, 20, 30, 40, 55, 70, 85, 100}},
    {20, {0, 10, 20, 40, 70, 100}},
    {40, {0, 20, 40, 70, 100}},
    {60, {0, 20, 40, 70, 100}},
    {80, {0, 40, 70, 100}},
    {100, {0, 40, 100}},
};

// Replaces one axis of a table, with `inner` values to each step of it, by kNodes even steps from 0 to 1.
std::vector<Triple> Resample(std::vector<Triple> const& table, std::vector<double> const& axis, size_t inner) {
  size_t const size = axis.size(), outer = table.size() / size / inner, nodes = Press::kNodes;
  std::vector<Triple> result(outer * nodes * inner);
  std::vector<double> line(size);
  for (size_t o = 0; o < outer; ++o)
    for (size_t i = 0; i < inner; ++i)
      for (int channel = 0; channel < 3; ++channel) {
        for (size_t s = 0; s < size; ++s) line[s] = table[(o * size + s) * inner + i][channel];
        Curve const curve(axis, line);
        for (size_t n = 0; n < nodes; ++n)
          result[(o * nodes + n) * inner + i][channel] = curve(double(n) / (nodes - 1));
      }
  return result;
}

using Patches = std::map<std::array<double, 4>, Triple>;

Patches ReadPatches(std::string const& path) {
  std::ifstream file(path);
  Patches patches;
  bool inData = false;
  for (std::string line; std::getline(file, line);) {
    if (line.rfind("BEGIN_DATA_FORMAT", 0) == 0) {
      std::getline(file, line);
      if (line.find("CMYK_C CMYK_M CMYK_Y CMYK_K XYZ_X XYZ_Y XYZ_Z") == std::string::npos)
        throw std::runtime_error(path + ": unexpected columns");
    } else if (line.rfind("BEGIN_DATA", 0) == 0) {
      inData = true;
    } else if (line.rfind("END_DATA", 0) == 0) {
      inData = false;
    } else if (inData) {
      std::istringstream fields(line);
      std::string name;
      std::array<double, 4> tones;
      Triple xyz;
      fields >> name;
      for (double& tone : tones) fields >> tone;
      for (double& value : xyz) fields >> value, value /= 100;
      if (fields) patches.emplace(tones, xyz);
    }
  }
  if (patches.empty()) throw std::runtime_error(path + ": no patches");
  return patches;
}

// A space in which colors of one hue lie on a straight line from gray, as they do not in Lab: there a blue that is
// brought into the range of a press turns violet. Scaled so that distances are about those of Lab.
Triple Uniform(Triple const& lab) {
  static constexpr double kCones[3][3] = {// from XYZ under D50
                                          {0.77073, 0.34924, -0.11204},
                                          {0.00567, 0.93705, 0.06968},
                                          {0.04638, 0.25290, 0.85156}};
  Triple const xyz = XyzFromLab(lab);
  Triple cones;
  for (int i = 0; i < 3; ++i)
    cones[i] = std::cbrt(kCones[i][0] * xyz[0] + kCones[i][1] * xyz[1] + kCones[i][2] * xyz[2]);
  auto const [l, m, s] = cones;
  return {100 * (0.2104542553 * l + 0.7936177850 * m - 0.0040720468 * s),
          250 * (1.9779984951 * l - 2.4285922050 * m + 0.4505937099 * s),
          250 * (0.0259040371 * l + 0.7827717662 * m - 0.8086757660 * s)};
}

}  // namespace

Curve::Curve(std::vector<double> x, std::vector<double> y) : x_(std::move(x)), y_(std::move(y)), slope_(x_.size()) {
  size_t const last = x_.size() - 1;
  auto step = [&](size_t i) { return x_[i + 1] - x_[i]; };
  auto secant = [&](size_t i) { return (y_[i + 1] - y_[i]) / step(i); };
  slope_[0] = secant(0);
  slope_[last] = secant(last - 1);
  for (size_t i = 1; i < last; ++i) {
    double const before = secant(i - 1), after = secant(i);
    double const w1 = 2 * step(i) + step(i - 1), w2 = step(i) + 2 * step(i - 1);
    slope_[i] = before * after > 0 ? (w1 + w2) / (w1 / before + w2 / after) : 0;
  }
}

double Curve::operator()(double x) const {
  auto const above = std::upper_bound(x_.begin() + 1, x_.end() - 1, x);
  size_t const i = above - x_.begin() - 1;
  double const h = x_[i + 1] - x_[i], t = std::clamp((x - x_[i]) / h, 0.0, 1.0), u = 1 - t;
  return u * u * ((1 + 2 * t) * y_[i] + t * h * slope_[i]) + t * t * ((3 - 2 * t) * y_[i + 1] - u * h * slope_[i + 1]);
}

Triple LabFromXyz(Triple const& xyz) {
  Triple f;
  for (int i = 0; i < 3; ++i) {
    double const t = xyz[i] / kD50[i];
    f[i] = t > 216.0 / 24389 ? std::cbrt(t) : (24389.0 / 27 * t + 16) / 116;
  }
  return {116 * f[1] - 16, 500 * (f[0] - f[1]), 200 * (f[1] - f[2])};
}

Triple XyzFromLab(Triple const& lab) {
  double const y = (lab[0] + 16) / 116;
  Triple xyz{y + lab[1] / 500, y, y - lab[2] / 200};
  for (int i = 0; i < 3; ++i)
    xyz[i] = kD50[i] * (xyz[i] > 6.0 / 29 ? std::pow(xyz[i], 3) : (116 * xyz[i] - 16) * 27 / 24389);
  return xyz;
}

Press::Press(std::string const& characterisation) {
  Patches const patches = ReadPatches(characterisation);
  auto patch = [&](double c, double m, double y, double k) {
    auto const found = patches.find({c, m, y, k});
    if (found == patches.end()) throw std::runtime_error(characterisation + ": a patch is missing");
    return found->second;
  };
  paper_ = patch(0, 0, 0, 0);
  auto relative = [&](Triple xyz) {
    for (int i = 0; i < 3; ++i) xyz[i] *= kD50[i] / paper_[i];
    return LabFromXyz(xyz);
  };

  // Each ink shows most in the light that it absorbs: C in X, M and K in Y, Y in Z; taken as Lab takes them.
  for (int ink = 0; ink < 4; ++ink) {
    std::vector<double> ramp, coverages;
    auto absorbed = [&](Triple const& xyz) {
      Triple const lab = relative(xyz);
      double const y = (lab[0] + 16) / 116;
      return 1 - (ink == 0 ? y + lab[1] / 500 : ink == 2 ? y - lab[2] / 200 : y);
    };
    for (auto const& [tones, xyz] : patches) {
      if (tones[0] + tones[1] + tones[2] + tones[3] != tones[ink]) continue;
      ramp.push_back(tones[ink] / 100);
      coverages.push_back(absorbed(xyz));
    }
    if (ramp.size() < 3 || !std::is_sorted(coverages.begin(), coverages.end()))
      throw std::runtime_error(characterisation + ": a ramp is missing or not monotone");
    for (double& coverage : coverages) coverage /= coverages.back();
    coverage_[ink] = Curve(ramp, coverages);
    tone_[ink] = Curve(coverages, ramp);
  }

  std::vector<Triple> levels;
  std::vector<double> blacks;
  for (Level const& level : kLevels) {
    std::vector<Triple> table;
    for (int c : level.tones)
      for (int m : level.tones)
        for (int y : level.tones) table.push_back(relative(patch(c, m, y, level.k)));
    size_t inner = 1;
    for (int ink = 2; ink >= 0; --ink, inner *= kNodes) {
      std::vector<double> axis;
      for (int tone : level.tones) axis.push_back(Coverage(ink, tone / 100.0));
      table = Resample(table, axis, inner);
    }
    levels.insert(levels.end(), table.begin(), table.end());
    blacks.push_back(Coverage(3, level.k / 100.0));
  }
  size_t const colors = kNodes * kNodes * kNodes;
  std::vector<Triple> const byBlack = Resample(levels, blacks, colors);
  for (size_t color = 0; color < colors; ++color)
    for (size_t k = 0; k < kNodes; ++k) grid_.push_back(byBlack[k * colors + color]);
}

Triple Press::Color(Inks const& coverages) const {
  std::array<int, 4> cell;
  Inks part;
  for (int ink = 0; ink < 4; ++ink) {
    double const at = coverages[ink] * (kNodes - 1);
    cell[ink] = std::clamp(int(at), 0, kNodes - 2);
    part[ink] = at - cell[ink];
  }
  Triple sum{};
  for (int corner = 0; corner < 16; ++corner) {
    double weight = 1;
    size_t index = 0;
    for (int ink = 0; ink < 4; ++ink) {
      int const up = corner >> ink & 1;
      weight *= up ? part[ink] : 1 - part[ink];
      index = index * kNodes + cell[ink] + up;
    }
    for (int i = 0; i < 3; ++i) sum[i] += weight * grid_[index][i];
  }
  return sum;
}

Press::Print Press::Match(Triple const& lab) const {
  double const dark = std::clamp((kBlackStart - lab[0]) / (kBlackStart - kBlackEnd), 0.0, 1.0);
  double const black = Coverage(3, kMostBlack * std::pow(dark, 1.8));

  // What is to be small: the differences in lightness, chroma and hue, with hue the last to be given up where the
  // color cannot be printed; the distance to the wanted black, which settles what the color leaves open; ink over the
  // limit.
  constexpr int kTerms = 5;
  using Terms = std::array<double, kTerms>;
  Triple const wanted = Uniform(lab);
  double const strength = std::hypot(wanted[1], wanted[2]) + 1e-9;
  double const cosine = wanted[1] / strength, sine = wanted[2] / strength;
  double const saturation = std::min(strength / 60, 1.0), hueWeight = 1 + saturation,
               chromaWeight = 1 - 0.3 * saturation;
  auto terms = [&](Inks const& inks) -> Terms {
    Triple const color = Uniform(Color(inks));
    double const a = color[1] - wanted[1], b = color[2] - wanted[2];
    double total = 0;
    for (int ink = 0; ink < 4; ++ink) total += Tone(ink, inks[ink]);
    return {color[0] - wanted[0], chromaWeight * (a * cosine + b * sine), hueWeight * (b * cosine - a * sine),
            2 * (inks[3] - black), 100 * std::max(0.0, total - kInkLimit)};
  };
  auto squares = [](Terms const& t) {
    double sum = 0;
    for (double term : t) sum += term * term;
    return sum;
  };

  // Levenberg-Marquardt within 0 to 1: an ink that would leave the range stands still for the step.
  Inks inks{0.5, 0.5, 0.5, 0.5};
  Terms now = terms(inks);
  double cost = squares(now), damping = 1;
  for (int round = 0; round < 60 && damping < 1e9; ++round) {
    std::array<Terms, 4> slope;
    for (int ink = 0; ink < 4; ++ink) {
      double const step = inks[ink] > 0.5 ? -1e-4 : 1e-4;
      Inks moved = inks;
      moved[ink] += step;
      Terms const there = terms(moved);
      for (int t = 0; t < kTerms; ++t) slope[ink][t] = (there[t] - now[t]) / step;
    }
    auto dot = [](Terms const& x, Terms const& y) {
      double sum = 0;
      for (int t = 0; t < kTerms; ++t) sum += x[t] * y[t];
      return sum;
    };
    std::array<std::array<double, 5>, 4> rows;  // of the normal equations, with the right side last
    for (int i = 0; i < 4; ++i) {
      for (int j = 0; j < 4; ++j) rows[i][j] = dot(slope[i], slope[j]) + (i == j ? damping : 0);
      rows[i][4] = -dot(slope[i], now);
    }
    for (int i = 0; i < 4; ++i) {
      if (!(inks[i] <= 0 && rows[i][4] < 0) && !(inks[i] >= 1 && rows[i][4] > 0)) continue;
      for (int j = 0; j < 4; ++j) rows[i][j] = rows[j][i] = i == j;
      rows[i][4] = 0;
    }
    for (int i = 0; i < 4; ++i)  // positive definite: no pivots needed
      for (int j = 0; j < 4; ++j) {
        if (j == i) continue;
        double const factor = rows[j][i] / rows[i][i];
        for (int k = i; k < 5; ++k) rows[j][k] -= factor * rows[i][k];
      }
    Inks next;
    for (int i = 0; i < 4; ++i) next[i] = std::clamp(inks[i] + rows[i][4] / rows[i][i], 0.0, 1.0);
    Terms const there = terms(next);
    double const less = cost - squares(there);
    if (less <= 0) {
      damping *= 8;
      continue;
    }
    inks = next, now = there, cost -= less;
    damping = std::max(damping / 6, 1e-3);
    if (less < 1e-7) break;
  }
  Triple const color = Color(inks);
  return {inks, std::hypot(color[0] - lab[0], color[1] - lab[1], color[2] - lab[2])};
}
