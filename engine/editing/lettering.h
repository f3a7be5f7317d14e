// New text, set as its scripts want it: lines broken and aligned, Arabic and Hebrew in order, letters joined, and other
// fonts where the first one lacks characters. Words are found in it as they were typed.
//
//   Lettering const lettering(u"Not to be passed on", FontCalled("Helvetica"));
//   TextSetting setting;
//   setting.size = lettering.LargestSize(box, 4, 72);
//   setting.align = TextAlign::Center;
//   content->elements.push_back(lettering.Set(box, setting));  // for NewForm or ComposeContent, in any document
#pragma once

#include <initializer_list>
#include <limits>
#include <memory>
#include <string_view>

#include "engine/api/codes_annotations.h"
#include "engine/editing/element.h"

// A font of the machine, by its name or by what forms call it, such as "Helv"; null when it is not there.
Ref<Font> FontCalled(std::string_view name);
// What a default appearance means: the font that the first of these resources has by that name, if text can be set in
// it. Helvetica where there is none.
Ref<Font> FontCalled(std::string_view name, std::initializer_list<QorObj> resources);

struct TextSetting {
  double size = 12;
  TextAlign align = TextAlign::Left;
  bool isWrapped = true;                             // else only line ends in the text end lines
  bool isCut = false;                                // lines that would leave the box at its lower end are left out
  Matrix matrix;                                     // from the space of the box to the content's
  GraphicState state = Interpreter::InitialState();  // colors, effects, and how the letters are painted, if at all
};

class Lettering {
 public:
  // Places of lines, in sizes of the font.
  static constexpr double kFirstLine = 0.85;  // from the top of the box to the first baseline
  static constexpr double kLineHeight = 1.2;  // from each baseline to the next

  // What becomes of characters that no font has. The first raises CharacterMissing.
  enum class Missing : bool { Refuse, LeaveOut };

  // A font of a file shows what it has codes for; others help it out, too.
  Lettering(std::u16string_view text, Ref<Font> const& font, Missing missing = Missing::Refuse);
  ~Lettering();

  // Sets the text from the top of the box down.
  Ref<TextElement> Set(Box const& box, TextSetting const& setting) const;

  // The width of the longest line and the height of all of them, when no line may be wider than that.
  Point Extent(double size, double width = std::numeric_limits<double>::infinity()) const;

  // How far the letters of the first line reach above the box, when none may be wider than that: accents do, and the
  // upper signs of some scripts.
  double Overshoot(double size, double width) const;

  // The largest size from `least` to `most` at which the box holds the text without breaking its words. `least` where
  // there is none.
  double LargestSize(Box const& box, double least, double most) const;

 private:
  class Body;
  std::unique_ptr<Body> const body_;
};
