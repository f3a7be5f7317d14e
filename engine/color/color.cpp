/*
 * Checks and holds what content paints with, and turns colors into the records that callers use
 * and back. A Color keeps up to 8 components in place and hands those of DeviceN, or longer ones,
 * to a shared DeviceNColors, so code in here has to ask many_ before it trusts the array. Patterns
 * and graphic states check the kind of their object when they are made. Blend modes are looked up
 * by the names in an entry.
 */
#include "engine/color/color.h"

#include <algorithm>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/objects/object.h"

// ---- Patterns and states --------------------------------------------------------------------------------------------

Pattern::Pattern(QorObj object, Matrix const& space)
    : Counted(kKind),
      object_(object),
      isShading_(GetInteger(GetEntry(object, Names::PatternType)) == 2),
      space_(space) {
  // A tiling has to be a stream, while a shading may be a plain dictionary.
  bool const isTiling = TypeOf(object) == ObjectType::Stream && !isShading_;
  if (!isTiling && !(isShading_ && IsDictionary(object))) Fail(EngineError::BadArgument);
}

ExtGState::ExtGState(QorObj dictionary) : Counted(kKind), dictionary_(dictionary) {
  if (!IsDictionary(dictionary)) Fail(EngineError::BadArgument);
}

Atom BlendModeName(QorObj entry) {
  if (TypeOf(entry) == ObjectType::Name) return GetName(entry);
  for (int32_t i = 0; i < CountItems(entry); i++) {
    // The first known name wins and unknown ones before it are passed over, whereas a lone name
    // above is returned even if unknown.
    Atom const name = GetName(GetItem(entry, i));
    if (BlendModeOf(AtomText(name)) != BlendMode::Other) return name;
  }
  return Names::Normal;
}

BlendMode BlendModeOf(QorObj entry) {
  BlendMode const mode = BlendModeOf(AtomText(BlendModeName(entry)));
  return mode == BlendMode::Other ? BlendMode::Normal : mode;
}

// ---- Colors --------------------------------------------------------------------------------------------------------

Color::Color() : space_(ColorSpace::Device(1)) {}

// The space is copied, not moved, because the other arguments read it too and their order is not
// fixed.
Color::Color(Ref<ColorSpace> space) : Color(space, space->InitialColor().data(), space->InitialColor().size()) {}

Color::Color(Ref<ColorSpace> space, double const* components, size_t count, Ref<::Pattern> pattern)
    : space_(std::move(space)), pattern_(std::move(pattern)) {
  // A Pattern space without a base takes no components, so they stay 0.
  ColorSpace const* const own = space_->IsPattern() ? space_->Base().Get() : space_.Get();
  if (!own) return;
  if (own->Family() == Names::DeviceN || own->Components() > static_cast<int>(std::size(components_))) {
    std::vector<double> values(components, components + count);
    // Cuts off surplus values and fills up with 0, as the minimum and the zeroed array do below.
    values.resize(own->Components());
    many_ = MakeRef<DeviceNColors>(std::move(values));
  } else {
    std::copy_n(components, std::min<size_t>(count, own->Components()), components_);
  }
}

bool operator==(Color const& a, Color const& b) {
  bool const areMany = a.many_ && b.many_;
  Pattern const *const one = a.pattern_.Get(), *const other = b.pattern_.Get();
  bool const haveSamePattern =
      one == other || (one && other && one->Object() == other->Object() && one->Space() == other->Space());
  // Unused places hold 0, so comparing all 8 is right for shorter colors too.
  return a.space_->Equals(*b.space_) && haveSamePattern &&
         (areMany ? a.many_->Values() == b.many_->Values()
                  : std::equal(a.components_, std::end(a.components_), b.components_));
}

Color Color::From(CoreColorSpecRecord const& record) {
  if (!record.space) return Color();
  Ref<ColorSpace> const space(&CountedOf<ColorSpace>(record.space));
  std::vector<double> components;
  // Every place of the record is passed on; the constructor keeps as many as the space has.
  for (Fixed const component : record.components) components.push_back(FromFixed(component));
  if (record.deviceNColors) components = CountedOf<DeviceNColors>(record.deviceNColors).Values();
  Ref<::Pattern> pattern;
  if (record.pattern) pattern = &CountedOf<::Pattern>(record.pattern);
  return Color(space, components.data(), components.size(), pattern);
}

CoreColorSpecRecord Color::ToRecord() const {
  // A Pattern space is let through, since its components may come from a DeviceN base.
  if (many_ && space_->Family() != Names::DeviceN && !space_->IsPattern()) {
    Refuse("A color of more than 8 components outside DeviceN");
  }
  CoreColorSpecRecord record;
  record.space = Borrow<CoreColorSpace>(space_);
  std::transform(components_, std::end(components_), record.components, [](double value) { return ToFixed(value); });
  record.deviceNColors = Borrow<CoreDeviceNColors>(many_);
  record.pattern = Borrow<CorePattern>(pattern_);
  return record;
}
