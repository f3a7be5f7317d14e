// What the names in a piece of content mean. Names are given as the content spells them, with their slash.
#pragma once

#include <memory>
#include <string_view>
#include <unordered_map>

#include "engine/content/operators.h"
#include "engine/content/state.h"
#include "engine/document/document.h"

inline constexpr ResourceKind kResourceKinds[] = {
    ResourceKind::XObject, ResourceKind::Pattern,    ResourceKind::ExtGState, ResourceKind::Font,
    ResourceKind::Shading, ResourceKind::ColorSpace, ResourceKind::Properties};

Atom CategoryOf(ResourceKind kind);  // the key in a resource dictionary

class Resources {
 public:
  // The space of the content, to that of the outermost one: patterns hang on it.
  Resources(Document& document, QorObj dictionary, Matrix const& space);

  QorObj Dictionary() const { return dictionary_; }

  // All of them are null for a name without a meaning, but fonts, for which Helvetica stands in.
  QorObj Find(ResourceKind kind, std::string_view name);
  Ref<Font> FontOf(std::string_view name);
  Ref<ColorSpace> ColorSpaceOf(std::string_view name);
  Ref<Pattern> PatternOf(std::string_view name);

  void ApplyExtGState(std::string_view name, GraphicState& state);
  void SetDefaults(GraphicState& state);  // "DefaultGray", "DefaultRGB" and "DefaultCMYK"

  Atom AtomOf(std::string_view name) const;  // lives as long as the document

 private:
  struct Meaning {
    QorObj object;
    Ref<Font> font;
    Ref<ColorSpace> space;
    Ref<Pattern> pattern;
  };
  Meaning& Look(ResourceKind kind, std::string_view name);

  Document& document_;
  QorObj const dictionary_;
  Matrix const space_;
  // What names mean, by the kind and the name's text, which lies in the content.
  std::unordered_map<std::string_view, Meaning> meanings_[7];
};
