// Numbers: 16.16 fixed-point numbers exist only at the slots; the engine keeps doubles.
#pragma once

#include <cmath>
#include <string>

#include "engine/api/types.h"

Fixed ToFixed(double value);  // to the nearest; saturates; NaN gives 0
double FromFixed(Fixed value);

// Old archives and print shops refuse reals beyond it, while whole numbers may be larger.
constexpr double kLargestOldReal = 32767;
inline double WholeWhereLarge(double value) { return std::abs(value) > kLargestOldReal ? std::round(value) : value; }

// The shortest text that reads back as the same value, as PDF writes reals: never an exponent.
std::string FormatReal(double value);
std::string FormatReal(float value);
std::string FormatReal(Fixed value);
