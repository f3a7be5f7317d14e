// What becomes of colors when content is converted. The first rule that matches decides, those for inks before others.
//
//   ColorRules const rules(document, profile, RenderIntent::Perceptual, false);
//   Color const converted = rules.Convert(state.fill, {ObjectAttrs::Text, state, 12});
#pragma once

#include <map>
#include <string>
#include <tuple>
#include <vector>

#include "engine/api/brio_color.h"
#include "engine/color/profiles.h"
#include "engine/content/state.h"
#include "engine/document/document.h"

class ColorRules {
 public:
  // Everything goes to the device space of the profile's family.
  ColorRules(Document& document, Profile profile, RenderIntent intent, bool blackPointCompensation);
  ColorRules(Document& document, CoreColorConvertRecord const& record);

  // Whether they make the same of everything. Rules go out of date when the thread changes its working spaces.
  bool operator==(ColorRules const& other) const;

  // What is painted with a color, and in which state.
  struct Use {
    ObjectAttrs object;
    GraphicState const& state;
    double fontSize = 0;  // points, of text
  };

  // The space of the new colors, and how they come from the old ones. Without a conversion the numbers stay. Numbers
  // for another device can stand in the space of the old ones.
  struct Change {
    Ref<ColorSpace> space;
    Conversion conversion;

    bool Keeps(Ref<ColorSpace> const& old) const { return space == old && !conversion; }
  };
  Change ForSpace(Ref<ColorSpace> const& space, Use const& use) const { return Find(space, use, false); }
  Change ForLineArt(Ref<ColorSpace> const& space, Use const& use) const { return Find(space, use, true); }

  Color Convert(Color const& color, Use const& use) const;  // not of a pattern

  // The space in which a group is mixed follows all that may be in it, once that ends up in one space.
  Ref<ColorSpace> ForGroup(Ref<ColorSpace> const& space, GraphicState const& state) const;

  // What the answers depend on besides colors and objects: in states with the same text they are the same.
  std::string UseOf(GraphicState const& state) const;

 private:
  struct Rule {
    CoreColorRuleRecord record;
    Profile profile;
  };

  // Black and pure inks are kept in colors that stand alone: among others, as in pictures, they would stand out.
  Change Find(Ref<ColorSpace> const& space, Use const& use, bool isAlone) const;
  Change ByInk(Ref<ColorSpace> const& space, Use const& use) const;
  Change To(Rule const& rule, Ref<ColorSpace> const& space, Use const& use, bool isAlone) const;
  Ref<ColorSpace> WithAlternate(Ref<ColorSpace> const& space, Use const& use) const;
  Ref<ColorSpace> WithInks(Ref<ColorSpace> const& space, QorObj inks) const;
  ColorOutput OutputFor(Profile const& profile, Use const& use) const;
  RenderIntent IntentFor(CoreColorRuleRecord const& record, ColorSpace const& space) const;
  Ref<ColorSpace> WithoutProfile(Ref<ColorSpace> const& space) const;
  // Keeps what `kept` names (kKeepsBlack and others), and converts the rest.
  Conversion Keep(int kept, Ref<ColorSpace> const& space, ColorOutput const& output) const;
  Ref<ColorSpace> SpaceOf(Profile const& profile) const;  // in the document
  QorObj KnownAs(Ref<ColorSpace> const& space) const;

  Document& document_;
  std::vector<Rule> inkRules_, rules_;
  Profile profiles_[3];           // what device gray, RGB and CMYK mean; null: as the thread has it
  DefaultSpaces meanings_;        // the same as spaces
  RenderIntent intents_[3] = {};  // of gray, RGB and CMYK, where the profile is to decide
  uint32_t const workingSpaceChanges_ = WorkingSpaceChanges();
  mutable std::map<IccProfile const*, Ref<ColorSpace>> profiled_;

  // What became of a space, by the space and what changes it. Both are held, which keeps their places in the maps.
  struct Remade {
    Ref<ColorSpace> old;
    Conversion conversion;
    Ref<ColorSpace> changed;
  };
  mutable std::map<std::tuple<ColorSpace const*, Atom, ColorConversion const*>, Remade> remade_;
  struct Keeping {
    Ref<ColorSpace> space;
    Conversion changing, conversion;
  };
  mutable std::map<std::tuple<ColorSpace const*, ColorConversion const*, int>, Keeping> keeping_;
  mutable std::vector<Ref<ColorSpace>> defaults_;  // that UseOf has met last
};
