// Moves and clips that content sets up for what it has lost. Those of single letters would tell how wide each was: they
// go where nothing else needs them, and else become one.
//
//   gap.NoteLoss();                                          // of a letter
//   for (auto const& [range, text] : gap.Take(op)) Replace(range, text);
#pragma once

#include <string>
#include <vector>

#include "engine/base/geometry.h"
#include "engine/content/sink.h"

class SetupGap {
 public:
  struct Edit {
    Range range;
    std::string text;
  };
  using Edits = std::vector<Edit>;

  void NoteLoss();
  Edits NoteRest();  // something is painted, or depends on the present state in another way
  Edits Take(Operator const& op);
  Edits TakeClip(Range range);
  Edits End();  // of the content

 private:
  struct Move {
    Range range;
    Matrix matrix;
  };
  // What was set since something was painted last, within a "q".
  struct Level {
    std::vector<Range> setups;
    std::vector<Move> moves;  // that may become one
    bool hasLost = false, hasLostBetween = false;
  };
  Level& Change();
  void Join(Level& level, Edits& edits);
  static void Drop(Level const& level, Edits& edits);

  std::vector<Level> levels_{1};
  size_t known_ = 0;   // so many of the outermost ones have nothing
  size_t beyond_ = 0;  // more, that are not looked at
};
