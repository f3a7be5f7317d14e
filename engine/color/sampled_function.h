// Functions that are told by examples.
//
//   QorObj const function = NewSampledFunction(store, {{0, 1}}, space.ComponentLimits(), [&](auto... samples) {
//     tint->Convert(samples...);
//   });
#pragma once

#include <functional>
#include <vector>

#include "engine/color/function.h"

// What the function answers for `count` places. Its inputs are together at first, then come those of the next place.
using Evaluation = std::function<void(double const* inputs, double* outputs, size_t count)>;

// Takes as few samples as show no difference; with more than two inputs, as many as are reasonable. Throws BadObject
// for more inputs than that goes for.
QorObj NewSampledFunction(QorDoc store, std::vector<Limits> const& domain, std::vector<Limits> const& range,
                          Evaluation const& evaluate);
