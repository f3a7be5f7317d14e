/*
 * Turns the names that content uses into objects, fonts, color spaces and patterns. Lookups go
 * through Look, which keeps one Meaning for each kind and name, and what is built from its object
 * is stored there for later uses. Objects are looked up, and spaces and patterns built, within
 * Attempt, so a broken one gives a null result and does not end the work of the caller.
 */
#include "engine/content/resources.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/syntax/characters.h"

namespace {

// Names come as written, with their slash, which is cut off before decoding. The empty one is
// handled apart, since substr(1) would throw on it.
std::string BytesOf(std::string_view name) { return name.empty() ? std::string() : syntax::DecodeName(name.substr(1)); }

}  // namespace

Atom CategoryOf(ResourceKind kind) {
  // In the order of ResourceKind, whose value is the index: Font is at 0 and Properties at 6. A
  // change there needs the same one here.
  static constexpr Atom const* kCategories[] = {&Names::Font,      &Names::ColorSpace, &Names::Pattern,
                                                &Names::ExtGState, &Names::XObject,    &Names::Shading,
                                                &Names::Properties};
  return *kCategories[static_cast<int>(kind)];
}

Resources::Resources(Document& document, QorObj dictionary, Matrix const& space)
    : document_(document), dictionary_(dictionary), space_(space) {}

Atom Resources::AtomOf(std::string_view name) const { return KeyIn(document_.Store().Trailer(), BytesOf(name)); }

Resources::Meaning& Resources::Look(ResourceKind kind, std::string_view name) {
  auto& meanings = meanings_[static_cast<int>(kind)];
  auto const known = meanings.find(name);
  if (known != meanings.end()) return known->second;
  Meaning meaning;
  if (!name.empty()) {
    Attempt([&] {
      QorObj const category = GetEntry(dictionary_, CategoryOf(kind));
      meaning.object = GetEntry(category, KeyIn(category, BytesOf(name)));
    });
  }
  // Kept even if nothing was found, so a missing name is not searched for again.
  return meanings.emplace(name, std::move(meaning)).first->second;
}

QorObj Resources::Find(ResourceKind kind, std::string_view name) { return Look(kind, name).object; }

Ref<Font> Resources::FontOf(std::string_view name) {
  Meaning& meaning = Look(ResourceKind::Font, name);
  // Only an empty name skips the search for a font: one without a dictionary behind it gets a
  // replacement.
  if (meaning.font || name.empty()) return meaning.font;
  meaning.font = IsDictionary(meaning.object) ? Font::Of(meaning.object) : Font::InPlaceOfMissing(document_);
  return meaning.font;
}

Ref<ColorSpace> Resources::ColorSpaceOf(std::string_view name) {
  Meaning& meaning = Look(ResourceKind::ColorSpace, name);
  if (meaning.space) return meaning.space;
  Attempt([&] {
    // Device spaces and Pattern are names that need no resource, and that none can take.
    bool const isOwn = name == "/DeviceGray" || name == "/DeviceRGB" || name == "/DeviceCMYK" || name == "/Pattern";
    // A name without a resource is tried as that of a space itself. If this fails, the space stays
    // null and the next call tries again.
    meaning.space = isOwn || IsNull(meaning.object) ? ColorSpace::From(NewName({}, AtomOf(name)))
                                                    : ColorSpace::From(meaning.object);
  });
  return meaning.space;
}

Ref<Pattern> Resources::PatternOf(std::string_view name) {
  Meaning& meaning = Look(ResourceKind::Pattern, name);
  if (!meaning.pattern && !IsNull(meaning.object)) {
    // Built with space_ and then kept, so it holds only for the matrix that these resources were
    // made with.
    Attempt([&] { meaning.pattern = MakeRef<Pattern>(meaning.object, space_); });
  }
  return meaning.pattern;
}

void Resources::ApplyExtGState(std::string_view name, GraphicState& state) {
  Attempt([&] { ::ApplyExtGState(Look(ResourceKind::ExtGState, name).object, state); });
}

void Resources::SetDefaults(GraphicState& state) {
  QorObj const spaces = GetEntry(dictionary_, Names::ColorSpace);
  if (!IsDictionary(spaces)) return;
  DefaultSpaces defaults;
  auto const take = [&](Atom key, int components, Ref<ColorSpace>& place) {
    // Each default has its own Attempt, so one that cannot be read does not cost the others.
    Attempt([&] {
      QorObj const object = GetEntry(spaces, key);
      if (IsNull(object)) return;
      Ref<ColorSpace> const space = ColorSpace::From(object);
      // Colors bring as many numbers as their device space has, so a DefaultRGB of 4 components is
      // passed over.
      if (space->Components() == components) place = space;
    });
  };
  take(Names::DefaultGray, 1, defaults.gray);
  take(Names::DefaultRGB, 3, defaults.rgb);
  take(Names::DefaultCMYK, 4, defaults.cmyk);
  // With no usable default, the state keeps those it came with.
  if (defaults.gray || defaults.rgb || defaults.cmyk) state.defaults = std::make_shared<DefaultSpaces>(defaults);
}
