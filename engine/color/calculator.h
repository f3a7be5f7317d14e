// The programs of calculator functions, such as "{ dup 0.5 mul exch 1 sub }".
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

class Calculator {
 public:
  explicit Calculator(std::string_view program);  // throws BadArgument for what is none

  // Runs the program as Function::Evaluate does, but does not clip. One that fails, such as one that leaves too few
  // numbers, gives 0 for all of them.
  void Run(double const* inputs, int inputCount, double* outputs, int outputCount, size_t count) const;

 private:
  struct Operator;
  struct Lanes;

  enum class Code : uint8_t;
  struct Step {
    Code code;
    uint32_t target = 0;  // of jumps
    double number = 0;    // that is pushed
  };
  void Add(std::string_view name);
  bool RunTogether(Lanes& lanes) const;

  std::vector<Step> steps_;
};
