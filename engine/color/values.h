// Reading the values that functions and color spaces are made of.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/api/types.h"

// What a component, an input or an output may be.
struct Limits {
  double low = 0, high = 1;

  double Clip(double value) const { return !(value > low) ? low : value < high ? value : high; }  // NaN gives `low`
};

std::vector<double> NumbersOf(QorObj array);  // empty for anything else
std::vector<Limits> LimitsOf(QorObj array);   // pairs of numbers; an odd one at the end does not count

// The bytes of a string or of a decoded stream, but no more than `most`.
std::string BytesOf(QorObj object, size_t most);
// The text of a string or of a decoded stream, or what stands there in its place: a number, a name.
std::u16string TextOfValue(QorObj object, size_t most);
