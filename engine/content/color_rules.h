// What becomes of colours when content is converted. The first rule that matches decides, those for inks before others.
//
//   ColorRules const rules(document, profile, RenderIntent::Perceptual, false);
//   Color const converted = rules.Convert(state.fill, {ObjectAttrs::Text, state, 12});
#pragma once

#include <map>
#include <vector>

#include "engine/api/brio_color.h"
#include "engine/content/state.h"
#include "engine/document/document.h"

class ColorRules {
 public:
  // Everything goes to the device space of the profile's family.
  ColorRules(Document& document, Profile profile, RenderIntent intent, bool blackPointCompensation);
  ColorRules(Document& document, CoreColorConvertRecord const& record);

  // What is painted with a colour, and in which state.
  struct Use {
    ObjectAttrs object;
    GraphicState const& state;
    double fontSize = 0;  // points, of text
  };

  // The space of the new colours, and how they come from the old ones. Without a conversion the numbers stay, and where
  // all stays, the space is the old one.
  struct Change {
    Ref<ColorSpace> space;
    Conversion conversion;
  };
  Change ForSpace(Ref<ColorSpace> const& space, Use const& use) const;

  Color Convert(Color const& color, Use const& use) const;  // not of a pattern

 private:
  struct Rule {
    CoreColorRuleRecord record;
    Profile profile;
  };

  Change ByInk(Ref<ColorSpace> const& space, Use const& use) const;
  Change To(Rule const& rule, Ref<ColorSpace> const& space, Use const& use) const;
  ColorOutput OutputFor(Profile const& profile, Use const& use) const;
  Ref<ColorSpace> SpaceOf(Profile const& profile) const;  // in the document

  Document& document_;
  std::vector<Rule> inkRules_, rules_;
  Ref<ColorSpace> gray_, rgb_, cmyk_;  // what device colours mean; null: as the thread has it
  RenderIntent intents_[3] = {};       // of gray, RGB and CMYK, where the profile is to decide
  mutable std::map<IccProfile const*, Ref<ColorSpace>> profiled_;
  mutable std::map<std::pair<ColorSpace const*, Atom>, std::pair<Ref<ColorSpace>, Ref<ColorSpace>>> renamed_;
};
