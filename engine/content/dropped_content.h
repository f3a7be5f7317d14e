// What remains of a stretch of content that a filter drops as a whole, so that all that follows is drawn as before: the
// state that it leaves behind. What it undoes itself leaves nothing.
//
//   DroppedContent dropped(from, isInPath);
//   dropped.Take(op, text);                                     // for each operator in it
//   Replace({dropped.Begin(), to}, dropped.Rest());
//
// Its text is dropped like single letters (text_gap.h).
#pragma once

#include <string>
#include <vector>

#include "engine/content/sink.h"

class DroppedContent {
 public:
  // A path may have been begun before.
  DroppedContent(size_t begin, bool isInPath) : begin_(begin), isInPath_(isInPath) {}

  size_t Begin() const { return begin_; }
  void Take(Operator const& op, std::string text);  // as it is spelled now
  std::string Rest() const;

 private:
  enum class Part : uint8_t { Paint, State, Save, Restore, BeginText, EndText, Path, Clip, EndPath, TextClip };
  struct Kept {
    Part part;
    std::string text;
  };
  static Part PartOf(OperatorInfo const& info);

  void Keep(Part part, std::string text) { kept_.push_back({part, std::move(text)}); }
  bool CutFrom(Part first, std::initializer_list<Part> butNot);
  void EndPath();

  size_t begin_;
  bool isInPath_;
  std::vector<Kept> kept_;
};
