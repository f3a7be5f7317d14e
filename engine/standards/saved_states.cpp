#include <algorithm>
#include <optional>
#include <utility>

#include "engine/content/all_content.h"
#include "engine/document/pages.h"
#include "engine/editing/operator_filter.h"
#include "engine/standards/conforming.h"

namespace {

struct DeepestStates : Sink {
  SavedStates states;

  unsigned Wishes() const override { return kHidden | kOperators; }
  bool BeginForm(PlacedForm const&) override { return false; }
  void TakeOperator(Operator const& op) override { states.Take(op); }
};

// Takes out each pair of "q" and "Q" behind which the state around it is restored before anything shows, and each "q"
// that no "Q" answers: what they save is never seen. Of several "q" in a row, each moves behind the "Q" of the next
// one, where the state is the same.
class FewerStates : public OperatorFilter {
 public:
  using OperatorFilter::OperatorFilter;

 private:
  struct Save {
    Range place;
    bool followsSave;                    // with nothing between them
    std::optional<size_t> movedTo = {};  // the end of a "Q"
  };
  struct Content {
    std::vector<Save> open = {};
    std::optional<std::pair<Save, Range>> last = {};  // if nothing has come since that shows
    bool hasChangedSince = false;                     // the state
    bool isBehindSave = false;
  };

  void BeginContent(ContentKind, GraphicState const&) override { contents_.emplace_back(); }
  void EndContent() override {
    KeepLast();
    for (Save const& save : contents_.back().open) Drop(save.place);
    contents_.pop_back();
  }
  void TakeOperator(Operator const& op) override {
    OperatorFilter::TakeOperator(op);
    Content& content = contents_.back();
    if (op.info.Does(OperatorInfo::kRestores) && !content.open.empty()) {
      if (content.last) {
        Drop(content.last->first.place);
        Drop(content.last->second);
      }
      content.last = {content.open.back(), op.range};
      content.hasChangedSince = false;
      content.open.pop_back();
    } else if (IsIdle(op)) {
      content.hasChangedSince |= op.info.Does(OperatorInfo::kSetsState);
    } else {
      KeepLast();
      if (op.info.Does(OperatorInfo::kSaves)) {
        content.open.push_back({op.range, content.isBehindSave});
        content.isBehindSave = true;
        return;
      }
    }
    content.isBehindSave = false;
  }

  // Whether it shows nothing, and means the same in any state: colors need the space that they are of.
  static bool IsIdle(Operator const& op) {
    bool const needsSpace =
        op.info.Does(OperatorInfo::kSetsFill | OperatorInfo::kSetsStroke) && !op.info.Does(OperatorInfo::kSetsSpace);
    bool const setsState = op.info.Does(OperatorInfo::kSetsState) && !op.info.Does(OperatorInfo::kShowsText);
    return (setsState && !needsSpace) || op.name == "EMC" || op.name == "n";
  }

  void KeepLast() {
    Content& content = contents_.back();
    if (!content.last) return;
    auto const [save, restore] = *content.last;
    content.last.reset();
    if (save.movedTo) Replace({*save.movedTo, *save.movedTo}, " q");
    if (!save.followsSave || content.open.empty()) return;
    Save& around = content.open.back();
    Drop(around.place);
    around.movedTo = restore.end;
    content.isBehindSave = !content.hasChangedSince;
  }

  std::vector<Content> contents_;
};

}  // namespace

void SavedStates::Take(Operator const& op) {
  if (op.range.begin < place_) now_ = 0;  // another content
  place_ = op.range.begin;
  if (op.info.Does(OperatorInfo::kSaves)) most = std::max(most, ++now_);
  if (op.info.Does(OperatorInfo::kRestores) && now_) now_--;
}

void ConformSavedStates(Document& document) {
  DeepestStates deepest;
  RunAllContent(document, deepest);
  if (deepest.states.most <= SavedStates::kMost) return;
  FewerStates filter(document);
  filter.Rewrite(document.Part<Pages>().All());
  filter.Apply();
}
