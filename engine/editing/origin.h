// The origin of an element: the content that was read, and how the element's state came about there. Writing copies
// what nobody has touched, and says no more than needed of the rest.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/atom.h"
#include "engine/content/content_source.h"
#include "engine/content/sink.h"
#include "engine/objects/held_object.h"

// A change of the state in some content, with all that came before. Steps to the first one set up a state anywhere.
struct StateStep {
  enum class Kind : uint8_t {
    Start,
    Save,
    Operators,
    ClipPath,  // its text lacks the "n"
    ClipText,  // a text object that shows nothing, and the mode that comes after it
  };
  StateStep const* before = nullptr;  // null for Start
  Kind kind = Kind::Start;
  uint32_t depth = 0;  // steps before it
  std::string_view text;
  StateStep const* save = nullptr;  // the last one that is still open, maybe itself; null: none

  // Whether the other state comes from this one, without a "Q" that leads back before it.
  bool LeadsTo(StateStep const& other) const {
    StateStep const* step = &other;
    while (step->save != save) {
      if (!step->save) return false;
      step = step->save->before;
    }
    return step->depth >= depth;
  }

  // Whether it comes while that save is open.
  bool LiesIn(StateStep const& other) const {
    StateStep const* open = save;
    while (open && open->depth > other.depth) open = open->before->save;
    return open == &other;
  }
};

// Text that was read, for as long as elements come from it.
struct ReadContent {
  ContentSource source;
  GraphicState around;   // in which it begins: that of the page, or as a form was met first
  HeldObject resources;  // of the source, also when it has gone
  QorDoc store;          // of the document in which its names mean something

  std::string_view TextOf(Range range) const {
    return std::string_view(source.text).substr(range.begin, range.end - range.begin);
  }

  std::deque<StateStep> steps;
  AtomHolder names;                // tags, which may outlive the document
  std::deque<std::string> texts;   // of steps that the source spells otherwise
  std::vector<Range> superfluous;  // "Q" without "q", by position
};

struct Origin {
  std::shared_ptr<ReadContent const> content;      // null: a caller has made it, and nothing else here counts
  Range range;                                     // the element's own operators there
  StateStep const* setup = nullptr;                // before it
  std::shared_ptr<GraphicState const> state = {};  // that these steps set up; null where the element has none
  StateStep const* after = nullptr;

  QorObj Owner() const { return content ? content->source.owner : QorObj(); }  // the page or stream
  QorObj Resources() const { return content ? content->resources.Get() : QorObj(); }
  // Whether its names still mean something: that may have gone with its document. States have what paints in them.
  bool HasNames() const { return content && !(content->source.resources && IsNull(content->source.resources)); }

  // ---- What can be copied as it is, state included ------------------------------------------------------------------
  //
  // Elements that follow each other, with all that stands between them: from `copyBegin` of the first to `copyEnd` of
  // the last. Those within a text object may lack either.

  static constexpr size_t kNowhere = SIZE_MAX;
  size_t copyBegin = kNowhere, copyEnd = kNowhere;
  StateStep const* copySetup = nullptr;            // before copyBegin
  static constexpr uint32_t kNoList = UINT32_MAX;  // it follows nothing that can be copied, whatever its order
  uint32_t list = 0, order = 0;                    // in which it was read, 0 being the outermost, and its place there

  bool Follows(Origin const& other) const {
    return content == other.content && list == other.list && order == other.order + 1;
  }
  void NeverCopy() {
    copyBegin = copyEnd = kNowhere;
    list = kNoList;
  }
};
