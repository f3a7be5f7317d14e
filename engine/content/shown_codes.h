// The codes that fonts show in the text of a document, hidden layers included.
//
//   ShownCodes const shown(document, fonts);
//   for (FontCode const code : shown.Of(font)) width = std::max(width, Font::Of(font)->WidthOf(code));
#pragma once

#include <functional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/content/sink.h"
#include "engine/document/document.h"

class ShownCodes : private Sink {
 public:
  // The fonts are dictionaries. `reach` hears which page comes next, and may raise.
  ShownCodes(Document& document, std::vector<QorObj> const& fonts, std::function<void(int32_t page)> const& reach = {});

  bool IsComplete() const { return isComplete_; }  // else some content could not be read

  std::vector<FontCode> const& Of(QorObj font) const;  // each once; of one of those given
  bool IsSeen(QorObj font) const;                      // not only in invisible text, as scans have it

 private:
  unsigned Wishes() const override { return kText | kHidden; }
  // Each runs once by itself, and where it may show text in the font that is set around it.
  bool BeginForm(PlacedForm const& form) override {
    Font const* const font = form.state.text.font.Get();
    return !form.isPostScript && byFont_.count(font) && heirs_.emplace(form.stream.value, font).second;
  }
  void TakeText(ShownText const& text) override;

  struct Codes {
    std::vector<FontCode> codes;
    std::unordered_set<uint64_t> known;
    bool areSeen = false;
  };
  std::unordered_map<uint64_t, Ref<Font>> fonts_;  // by dictionary, as they are before anything changes
  std::unordered_map<Font const*, Codes> byFont_;
  std::set<std::pair<uint64_t, Font const*>> heirs_;  // forms, with such fonts
  bool isComplete_ = false;
};
