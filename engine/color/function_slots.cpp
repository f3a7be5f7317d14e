// Functions as callers evaluate them.
#include <algorithm>

#include "engine/api/raruziv_drawing.h"
#include "engine/base/tables.h"
#include "engine/base/thread.h"
#include "engine/color/function.h"
#include "engine/objects/watch.h"

namespace {

// Callers evaluate the same one again and again.
struct LastFunction : ThreadPart {
  QorObj object;
  ObjectWatch watch;
  std::shared_ptr<Function const> function;
};

// A hit needs the same handle and an object that has not changed since it was read; otherwise the
// function is made anew. The reference points into this thread's LastFunction, so it holds until
// the next call on this thread that replaces it.
Function const& FunctionOf(QorObj object) {
  LastFunction& last = Part<LastFunction>();
  if (last.object != object || last.watch.HasChanged()) {
    // This comes first because it may throw: the old object, watch and function then still belong
    // together.
    last.function = Function::From(object);
    last.object = object;
    last.watch = ObjectWatch(object);
    last.watch.AddAll();
    last.watch.Accept();
  }
  return *last.function;
}

int32_t Evaluate(Function const& function, float const* inputs, float* outputs) {
  if (!inputs || !outputs) Fail(EngineError::BadArgument);
  // Functions compute in doubles and callers have floats, so both directions pass through arrays
  // on the stack.
  double wideInputs[Function::kMostInputs], wideOutputs[Function::kMostOutputs];
  std::copy_n(inputs, function.Inputs(), wideInputs);
  function.Evaluate(wideInputs, wideOutputs);
  std::copy_n(wideOutputs, function.Outputs(), outputs);
  return function.Outputs();
}

}  // namespace

void FillFunctionSlots() {
  Fill(RARuziv::EvaluateFunction, [](QorObj function, float const* inputs, float* outputs) {
    return Evaluate(FunctionOf(function), inputs, outputs);
  });
  Fill(RARuziv::EvaluateFunctionWithCount, [](QorObj object, float const* inputs, int32_t inputCount, float* outputs) {
    Function const& function = FunctionOf(object);
    // Compared before anything is read from `inputs`.
    if (inputCount != function.Inputs()) Fail(EngineError::BadArgument);
    return Evaluate(function, inputs, outputs);
  });
}
