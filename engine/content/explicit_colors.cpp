/*
 * Works out what device colors mean under given defaults and writes that into copies of the
 * objects that use them. For a space, Of looks up the meaning, also in the base of an indexed or
 * pattern space. For an object, it goes from a pattern to its shading, and from a shading or image
 * to its color space. Spaces and copies are remembered, so that asking again gives the same
 * object.
 */
#include "engine/content/explicit_colors.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/color/profile_space.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"

// Each page may have an array of its own for the same space.
Ref<ColorSpace> ExplicitColors::Here(Ref<ColorSpace> const& space) {
  for (auto const& [known, here] : spaces_) {
    // Equal spaces share one object in this store. An entry whose object is null is passed over,
    // and the space is made anew.
    if ((known == space || known->Equals(*space)) && !IsNull(here->Object())) return here;
  }
  QorObj const object = space->Object();
  Ref<ColorSpace> here = space;
  if (TypeOf(object) != ObjectType::Name) {
    QorObj own;
    if (GetStore(object) == store_.Handle()) {
      // An array within another object gets an indirect copy, to which many objects can refer.
      own = IsIndirect(object) ? object : Copy(object, store_.Handle(), Indirect::Yes);
    } else {
      Import import(*ObjectStore::Find(GetStore(object)), store_);
      ShareProfile(import, store_.Handle(), object);
      own = import.Copy(object, Indirect::Yes);
    }
    here = ColorSpace::From(own);
  }
  spaces_.emplace_back(space, here);
  return here;
}

// A copy that differs in one entry or item.
QorObj ExplicitColors::WithEntry(QorObj object, Atom key, QorObj value) {
  // The new value belongs to the key, since the same picture can be asked for under different
  // defaults.
  Known& copy = copies_[{object.value, value.value}];
  // A copy serves until its original changes; then a new one takes its place.
  if (!IsNull(copy.object) && !copy.original.HasChanged()) return copy.object;
  copy = {Copy(object, store_.Handle(), Indirect::Yes), ObjectWatch(object)};
  copy.original.Add(object);
  copy.original.Accept();
  // In the array of an indexed or pattern space the base is item 1, behind the name of the family,
  // so `key` matters for dictionaries alone.
  IsArray(copy.object) ? PutItem(copy.object, 1, value) : PutEntry(copy.object, key, value);
  return copy.object;
}

Ref<ColorSpace> ExplicitColors::Of(Ref<ColorSpace> const& space, DefaultSpaces const& defaults) {
  Atom const family = space->Family();
  if (family == Names::DeviceGray || family == Names::DeviceRGB || family == Names::DeviceCMYK) {
    Ref<ColorSpace> const& meaning = defaults.Of(space->Components());
    return meaning ? Here(meaning) : space;
  }
  bool const showsBase = (space->IsIndexed() || space->IsPattern()) && space->Base();
  if (!showsBase) return space;
  Ref<ColorSpace> const base = Of(space->Base(), defaults);
  // The same Ref comes back when the base stays, by which callers see that no copy is needed.
  return base == space->Base() ? space : ColorSpace::From(WithEntry(Here(space)->Object(), Atom::None, base->Object()));
}

QorObj ExplicitColors::Of(QorObj object, DefaultSpaces const& defaults) {
  // A new shading needs a new pattern around it, as the old pattern still refers to the old
  // shading.
  if (QorObj const shading = GetEntry(object, Names::Shading); !IsNull(shading)) {
    QorObj const changed = Of(shading, defaults);
    return changed == shading ? object : WithEntry(object, Names::Shading, changed);
  }
  bool const isPicture = GetName(GetEntry(object, Names::Subtype)) == Names::Image;
  if (!isPicture && !HasEntry(object, Names::ShadingType)) return object;
  QorObj changed = object;
  Attempt([&] {  // what has no color space that is one shows nothing
    Ref<ColorSpace> const space = ColorSpace::From(GetEntry(object, Names::ColorSpace)), meaning = Of(space, defaults);
    if (meaning != space) changed = WithEntry(object, Names::ColorSpace, meaning->Object());
  });
  return changed;
}
