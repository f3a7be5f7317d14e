/*
 * Reduces a run of operators to the text that still has to stand in its place. Take sorts each
 * operator into a part and keeps its text in order, but one that closes something begun within the
 * run cuts that back out of the list. Rest joins what is left, one piece to a line. Operators have
 * to come in the order of the content, since the closing ones look backwards for their partner.
 */
#include "engine/content/dropped_content.h"

#include <algorithm>

#include "engine/base/error.h"

DroppedContent::Part DroppedContent::PartOf(OperatorInfo const& info) {
  using Info = OperatorInfo;
  static constexpr struct {
    uint32_t does;
    Part part;
  } kParts[] = {{Info::kMovesText | Info::kShowsText | Info::kSetsState | Info::kDescribesGlyph, Part::State},
                {Info::kSaves, Part::Save},
                {Info::kRestores, Part::Restore},
                {Info::kBuildsPath, Part::Path},
                {Info::kClips, Part::Clip},
                {Info::kEndsPath, Part::EndPath},
                {Info::kBeginsText, Part::BeginText},
                {Info::kEndsText, Part::EndText}};
  // The first row that matches decides, so the order of the table counts. An operator that matches
  // none is Paint and leaves nothing behind.
  for (auto const& one : kParts) {
    if (info.Does(one.does)) return one.part;
  }
  return Part::Paint;
}

void DroppedContent::Take(Operator const& op, std::string text) {
  Part const part = PartOf(op.info);
  switch (part) {
    case Part::Paint:
      return;
    case Part::Restore:
      // With its q in the run, a Q takes along all that was kept since, text clips included.
      // Without one it ends a state from before the run and has to stay.
      if (!CutFrom(Part::Save, {})) Keep(part, std::move(text));
      return;
    case Part::EndText:
      // Font, position and clip of a text outlast its ET, so these stay when BT and ET go.
      if (!CutFrom(Part::BeginText, {Part::State, Part::TextClip})) Keep(part, std::move(text));
      return;
    case Part::EndPath:
      return EndPath();
    default:
      if (!text.empty()) Keep(part, std::move(text));
      // A mark without text, which makes Rest refuse unless a later Q cuts it away.
      bool const clips = op.info.Does(OperatorInfo::kShowsText) && op.state.text.mode >= TextRenderMode::FillClip;
      if (clips) Keep(Part::TextClip, {});
  }
}

// Drops what was kept since the last `first`, and it too, but not what other states depend on. False when there is
// none.
bool DroppedContent::CutFrom(Part first, std::initializer_list<Part> butNot) {
  size_t from = kept_.size();
  while (from && kept_[from - 1].part != first) from--;
  if (!from) return false;
  auto const isCut = [&](Kept const& kept) {
    return std::find(butNot.begin(), butNot.end(), kept.part) == butNot.end();
  };
  kept_.erase(std::remove_if(kept_.begin() + (from - 1), kept_.end(), isCut), kept_.end());
  return true;
}

void DroppedContent::EndPath() {
  // Of "0 0 9 9 re W n" all three stay, since the clip needs its path, while "0 0 9 9 re f" leaves
  // nothing.
  size_t begin = kept_.size();
  bool isNeeded = isInPath_;
  while (begin && (kept_[begin - 1].part == Part::Path || kept_[begin - 1].part == Part::Clip)) {
    begin--;
    isNeeded = isNeeded || kept_[begin].part == Part::Clip;
  }
  if (isNeeded) {
    // Whatever painted the path, n ends it unseen. Kept as State, it also stops the next EndPath
    // from walking back into this path.
    Keep(Part::State, "n");
  } else {
    kept_.resize(begin);
  }
  isInPath_ = false;
}

std::string DroppedContent::Rest() const {
  std::string rest;
  for (Kept const& kept : kept_) {
    if (kept.part == Part::TextClip) Refuse("Deleting hidden text that clips what follows");
    rest += (rest.empty() ? "" : "\n") + kept.text;
  }
  return rest;
}
