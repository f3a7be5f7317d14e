// What is drawn where a line ends.
#pragma once

#include "engine/api/codes_annotations.h"

struct LineEnding {
  char const* name;
  char const* otherName;  // in files of some programs; null for none
  // Along the line, away from its end, and to the side; in line widths, times the width again where `isSquared`.
  int count;
  double points[4][2];
  bool isSquared, isClosed;
};

inline constexpr double kDiamondSide = 4.2426406872, kSlashHeight = 1.5 * 1.7320508076;

// By LineEndingStyle.
inline constexpr LineEnding kLineEndings[] = {
    {"Square", nullptr, 4, {{0, 3}, {0, -3}, {6, -3}, {6, 3}}, true, true},
    {"Circle", nullptr, 0, {}, false, true},  // of three line widths around the end
    {"Diamond",
     nullptr,
     4,
     {{kDiamondSide, kDiamondSide}, {0, 0}, {kDiamondSide, -kDiamondSide}, {2 * kDiamondSide, 0}},
     true,
     true},
    {"OpenArrow", nullptr, 3, {{7.79, 4.5}, {0, 0}, {7.79, -4.5}}, false, false},
    {"ClosedArrow", nullptr, 3, {{7.79, 4.5}, {0, 0}, {7.79, -4.5}}, false, true},
    {"Butt", nullptr, 2, {{0, 3}, {0, -3}}, true, false},
    {"ROpenArrow", "ReverseOpenArrow", 3, {{-7.79, 4.5}, {0, 0}, {-7.79, -4.5}}, false, false},
    {"RClosedArrow", "ReverseClosedArrow", 3, {{-7.79, 4.5}, {0, 0}, {-7.79, -4.5}}, false, true},
    {"Slash", nullptr, 2, {{1.5, kSlashHeight}, {-1.5, -kSlashHeight}}, true, false},
};
