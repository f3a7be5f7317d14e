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

// Takes out each pair of "q" and "Q" behind which the state around it is restored at once, and each "q" that no "Q"
// answers: what they save is never seen.
class FewerStates : public OperatorFilter {
 public:
  using OperatorFilter::OperatorFilter;

 private:
  struct Content {
    std::vector<Range> open = {};
    std::optional<std::pair<Range, Range>> last = {};  // if nothing has come since that shows
  };

  void BeginContent(ContentKind, GraphicState const&) override { contents_.emplace_back(); }
  void EndContent() override {
    for (Range const save : contents_.back().open) Drop(save);
    contents_.pop_back();
  }
  void TakeOperator(Operator const& op) override {
    OperatorFilter::TakeOperator(op);
    auto& [open, last] = contents_.back();
    if (op.info.Does(OperatorInfo::kRestores) && !open.empty()) {
      if (last) {
        Drop(last->first);
        Drop(last->second);
      }
      last = {open.back(), op.range};
      open.pop_back();
    } else if (op.name != "EMC") {
      last.reset();
      if (op.info.Does(OperatorInfo::kSaves)) open.push_back(op.range);
    }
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
