// PDF functions, as tints, shadings, transfer functions and soft masks have them.
//
//   std::shared_ptr<Function const> const tint = Function::From(object);
//   std::vector<double> colors(count * tint->Outputs());
//   tint->Evaluate(tints, colors.data(), count);
//
// All work is done when it is made. From then on it never changes and allocates nothing, and threads may share it.
// Many at a time are several times faster than one by one.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "engine/api/types.h"
#include "engine/color/values.h"

class Function {
 public:
  static constexpr int kMostInputs = 32, kMostOutputs = 32;

  // A function of type 0, 2, 3 or 4. Also an array of functions, as shadings have them: all take the same inputs, and
  // their outputs follow one another. Throws BadArgument for anything else, and for what contains itself.
  static std::shared_ptr<Function const> From(QorObj object);
  virtual ~Function() = default;

  int Inputs() const { return static_cast<int>(domain_.size()); }
  int Outputs() const { return static_cast<int>(range_.size()); }

  // How many functions of one input are put together, side by side along it.
  virtual size_t Pieces() const { return 1; }

  // Inputs() numbers give Outputs() numbers, `count` times. Clipped to "Domain" and "Range".
  void Evaluate(double const* inputs, double* outputs, size_t count = 1) const;

 protected:
  static constexpr size_t kBlock = 32;

  Function(std::vector<Limits> domain, std::vector<Limits> range)
      : domain_(std::move(domain)), range_(std::move(range)) {}

  // Computes at most kBlock at a time, with inputs in the domain.
  virtual void Run(double const* inputs, double* outputs, size_t count) const = 0;

 private:
  std::vector<Limits> const domain_, range_;
};
