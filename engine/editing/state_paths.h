// How one state of content that was read is reached from another one, without what comes to nothing on the way. Only
// for this folder.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/editing/origin.h"

// What a state consists of, but for its matrix and its clip, which build up. The first ones are as callers mark them.
enum class Settings : uint64_t {
  None = 0,
  FillSpace = 0x1,
  FillColor = 0x3,
  StrokeSpace = 0x4,
  StrokeColor = 0xC,
  Dash = 0x10,
  Width = 0x20,
  MiterLimit = 0x40,
  Flatness = 0x80,
  LineCap = 0x100,
  LineJoin = 0x200,
  Intent = 0x400,
  Lines = Dash | Width | MiterLimit | LineCap | LineJoin,

  Font = 0x1000,
  CharacterSpacing = 0x2000,
  WordSpacing = 0x4000,
  Scale = 0x8000,
  Leading = 0x10000,
  Rise = 0x20000,
  TextMode = 0x40000,
  Text = 0x7F000,

  FirstEffect = uint64_t{1} << 32,  // the others follow
};
template <>
struct IsFlags<Settings> : std::true_type {};

std::string_view NameOfOperator(StateStep const& step);  // empty for other kinds
std::optional<Matrix> MatrixIn(StateStep const& step);   // that of a "cm"; nothing for other steps

class StatePaths {
 public:
  explicit StatePaths(ReadContent const& source) : source_(source) {}

  // What leads from a state to one that comes from it, in this order. What others override later, up to the next save,
  // is left out, and many matrices that build up are one. Nothing when such a one began before the first state: then
  // the way leads from the save.
  std::optional<std::vector<StateStep const*>> Between(StateStep const& from, StateStep const& to);

  // All that the content has set before.
  Settings SetBefore(StateStep const& state);

 private:
  using Steps = std::vector<StateStep const*>;
  Steps SinceSave(StateStep const& from, StateStep const& to);
  void DropOverridden(Steps& steps);
  void JoinMatrices(Steps& steps);
  Settings SetBy(StateStep const& step);

  ReadContent const& source_;
  std::unordered_map<StateStep const*, Steps> known_;  // since the last save, for states here and there on long ways
  std::map<std::string_view, Settings> states_;        // extended ones, by the text that chooses them
  struct Joined {  // several "cm" in one; the step before it is that before the first
    StateStep step;
    Matrix matrix;
    std::string text;
  };
  std::deque<Joined> joined_;
  std::unordered_map<StateStep const*, Joined const*> joinedSteps_;
};
