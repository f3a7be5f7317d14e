// Reading the values that functions and colour spaces are made of.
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

// An object's store and how often it has changed. What was made of its objects is good as long as this stays the same.
struct StoreState {
  QorDoc store;  // null for an object of no store
  uint64_t changeCount = 0;

  friend bool operator==(StoreState a, StoreState b) { return a.store == b.store && a.changeCount == b.changeCount; }
  friend bool operator!=(StoreState a, StoreState b) { return !(a == b); }
};
StoreState StateOf(QorObj object);

// Of a string or of a decoded stream, but no more than `most`.
std::string BytesOf(QorObj object, size_t most);
