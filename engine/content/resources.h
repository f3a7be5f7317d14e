// What the names in a piece of content mean. Names are given as the content spells them, with their slash.
#pragma once

#include <memory>
#include <string_view>
#include <unordered_map>

#include "engine/content/state.h"
#include "engine/document/document.h"

enum class ResourceKind : uint8_t { Font, ColorSpace, Pattern, ExtGState, XObject, Shading, Properties };

Atom CategoryOf(ResourceKind kind);  // the key in a resource dictionary

class Resources {
 public:
  // Where the dictionary is null, the resources around it serve, which must live as long as this.
  Resources(Document& document, QorObj dictionary, Resources const* around);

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
  QorObj dictionary_;
  // By the kind and the name's text, which lies in the content.
  std::unordered_map<std::string_view, Meaning> meanings_[7];
};
