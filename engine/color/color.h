// What content paints with: colors, patterns, extended graphic states.
#pragma once

#include <optional>
#include <vector>

#include "engine/api/content_records.h"
#include "engine/base/counted.h"
#include "engine/base/geometry.h"
#include "engine/color/color_space.h"

// A tiling or a shading, as its dictionary or stream describes it.
class Pattern : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::Pattern;

  // Throws BadArgument for what is no pattern. The space is that of the content that chooses it, to the outermost
  // one's.
  explicit Pattern(QorObj object, Matrix const& space = {});
  QorObj Object() const { return object_; }
  bool IsShading() const { return isShading_; }
  Matrix const& Space() const { return space_; }

 private:
  LastingObject const object_;
  bool const isShading_;
  Matrix const space_;
};

// The components of a DeviceN color, which never change.
class DeviceNColors : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::DeviceNColors;

  explicit DeviceNColors(std::vector<double> values) : Counted(kKind), values_(std::move(values)) {}
  std::vector<double> const& Values() const { return values_; }

 private:
  std::vector<double> const values_;
};

// A color in its space, cheap to copy.
class Color {
 public:
  Color();                                // DeviceGray black
  explicit Color(Ref<ColorSpace> space);  // its initial color

  // Makes a color with as many components as the space has; missing ones are 0. A pattern that is painted in a color
  // has those of the space's base.
  Color(Ref<ColorSpace> space, double const* components, size_t count, Ref<::Pattern> pattern = {});

  Ref<ColorSpace> const& Space() const { return space_; }
  double const* Components() const { return many_ ? many_->Values().data() : components_; }
  Ref<::Pattern> const& Pattern() const { return pattern_; }  // null unless the space is a Pattern space

  friend bool operator==(Color const& a, Color const& b);
  friend bool operator!=(Color const& a, Color const& b) { return !(a == b); }

  // Records as callers have them. They have no room for more than 8 components outside DeviceN. A null space stands for
  // the default color; the handles in the answer are borrowed.
  static Color From(CoreColorSpecRecord const& record);
  CoreColorSpecRecord ToRecord() const;

 private:
  Ref<ColorSpace> space_;
  double components_[8] = {};
  Ref<DeviceNColors> many_;  // in place of those, for DeviceN and for more than 8
  Ref<::Pattern> pattern_;
};

// What content selects with "gs". Its dictionary says it all.
class ExtGState : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::ExtGState;

  explicit ExtGState(QorObj dictionary);  // throws BadArgument for anything else
  QorObj Object() const { return dictionary_; }

  // The space in which content chose it, to the outermost content's: a soft mask lies there. None: only callers did.
  std::optional<Matrix> space;

 private:
  LastingObject const dictionary_;
};

// What an entry "BM" asks for: a name, or the first known one of an array. Normal for anything else.
BlendMode BlendModeOf(QorObj entry);
Atom BlendModeName(QorObj entry);  // an unknown name too
