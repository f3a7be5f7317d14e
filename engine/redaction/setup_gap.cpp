/*
 * Follows the operators of content and answers edits that remove or merge moves and clips around
 * lost letters. Each "q" opens a level that gathers what is set up in it; its "Q" drops those
 * setups if something was lost there and NoteRest has not emptied the level since. NoteRest joins
 * pending moves and empties the levels, because what is painted needs their sum.
 */
#include "engine/redaction/setup_gap.h"

#include <algorithm>
#include <utility>

#include "engine/content/spelling.h"

SetupGap::Level& SetupGap::Change() {
  // NoteRest passes by the levels below known_, so the one that is about to change must not stay
  // among them.
  known_ = std::min(known_, levels_.size() - 1);
  return levels_.back();
}

void SetupGap::NoteLoss() {
  Level& level = Change();
  level.hasLost = true;
  level.hasLostBetween = level.hasLostBetween || !level.moves.empty();
}

void SetupGap::Join(Level& level, Edits& edits) {
  if (level.hasLostBetween && level.moves.size() > 1) {
    Matrix all;
    for (Move const& move : level.moves) {
      // Each move applies before those already gathered: shifts by 5 and then by 3 leave one "cm"
      // that shifts by 8, in the place of the last.
      all = move.matrix * all;
      edits.push_back({move.range, {}});
    }
    edits.back().text = SpellMatrix(all) + " cm";
  }
  level.moves.clear();
  level.hasLostBetween = false;
}

void SetupGap::Drop(Level const& level, Edits& edits) {
  if (!level.hasLost) return;
  // These ranges may include some that Join has already answered, as joining leaves the setups
  // noted.
  for (Range const range : level.setups) edits.push_back({range, {}});
}

SetupGap::Edits SetupGap::NoteRest() {
  Edits edits;
  for (; known_ < levels_.size(); known_++) {
    Join(levels_[known_], edits);
    levels_[known_] = {};
  }
  return edits;
}

SetupGap::Edits SetupGap::Take(Operator const& op) {
  constexpr size_t kMostLevels = 5000;  // the state follows no more
  Edits edits;
  if (op.info.Does(OperatorInfo::kSaves)) {
    levels_.size() < kMostLevels ? void(levels_.emplace_back()) : void(beyond_++);
  } else if (beyond_) {
    // Beyond the limit, saves and restores are just counted, so that the "Q" of the last followed
    // level is recognized.
    if (op.info.Does(OperatorInfo::kRestores)) beyond_--;
  } else if (op.info.Does(OperatorInfo::kRestores) && levels_.size() > 1) {
    Level const last = std::move(levels_.back());
    levels_.pop_back();
    known_ = std::min(known_, levels_.size());
    Drop(last, edits);
    // The loss also counts for the level around, whose own moves may stand on both sides of it.
    if (last.hasLost) NoteLoss();
  } else if (op.name == "cm" && op.operands.size() >= 6) {
    double numbers[6];
    for (size_t i = 0; i < 6; i++) numbers[i] = op.operands[op.operands.size() - 6 + i].Number();
    Change().setups.push_back(op.range);
    levels_.back().moves.push_back(
        {op.range, {numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]}});
  } else if (op.name == "gs") {  // a soft mask lies where it is chosen
    Join(levels_.back(), edits);
  }
  return edits;
}

SetupGap::Edits SetupGap::TakeClip(Range range) {
  Edits edits;
  Join(levels_.back(), edits);
  Change().setups.push_back(range);
  return edits;
}

SetupGap::Edits SetupGap::End() {
  Edits edits;
  for (Level const& level : levels_) Drop(level, edits);
  return edits;
}
