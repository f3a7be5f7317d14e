/*
 * Copies a shading into another document store and moves its colors to a new color space.
 * WithColors writes only to the copy and reads function and background from the original. A
 * function is replaced by a table of its converted results; without one, the colors in the mesh
 * data are converted.
 */
#include "engine/content/shading_colors.h"

#include "engine/base/names.h"
#include "engine/color/sampled_function.h"
#include "engine/content/mesh_colors.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"

namespace {

// A sampled function in place of one or of an array of them.
QorObj ConvertFunction(QorDoc store, QorObj object, ColorSpace const& space, Conversion const& conversion) {
  std::shared_ptr<Function const> const function = Function::From(object);
  std::vector<Limits> const domain = LimitsOf(GetEntry(IsArray(object) ? GetItem(object, 0) : object, Names::Domain));
  constexpr size_t kMostInputs = 2;
  // The conversion reads what the function gives, so the counts must agree, such as three for RGB.
  // The table needs limits for each input, so an empty domain fails, too.
  if (domain.empty() || domain.size() > kMostInputs || domain.size() != static_cast<size_t>(function->Inputs()) ||
      function->Outputs() != conversion->Inputs()) {
    Fail(EngineError::BadObject);
  }
  return NewSampledFunction(store, domain, space.ComponentLimits(),
                            [&](double const* places, double* colors, size_t count) {
                              // Colors lie one behind another: 10 places with three outputs take
                              // 30 numbers.
                              std::vector<double> old(count * function->Outputs());
                              function->Evaluate(places, old.data(), count);
                              conversion->Convert(old.data(), colors, count);
                            });
}

}  // namespace

QorObj WithColors(QorDoc store, QorObj shading, ColorSpace const& space, Conversion const& conversion) {
  QorObj const changed = Copy(shading, store, Indirect::Yes);
  PutEntry(changed, Names::ColorSpace, space.Object());
  if (!conversion) return changed;
  // With a function, mesh data hold its inputs instead of colors, so they can stay as they are.
  if (QorObj const function = GetEntry(shading, Names::Function); !IsNull(function)) {
    PutEntry(changed, Names::Function, ConvertFunction(store, function, space, conversion));
  } else {
    ConvertMeshColors(changed, conversion);
  }
  // The background is a color by itself, which does not pass through the function.
  if (std::vector<double> const background = NumbersOf(GetEntry(shading, Names::Background)); !background.empty()) {
    if (background.size() != static_cast<size_t>(conversion->Inputs())) Fail(EngineError::BadObject);
    std::vector<double> result(conversion->Outputs());
    conversion->Convert(background.data(), result.data(), 1);
    PutEntry(changed, Names::Background, NewNumbers({}, result));
  }
  return changed;
}
