// A walk for those who only ask what pages paint. They hear all of it, also what lies in tiles, Type 3 glyphs and soft
// masks, but each piece of content once for each way in which it is used, however often it is painted.
//
//   class Widths : public PaintedWalk {
//    public:
//     using PaintedWalk::PaintedWalk;
//     std::string UseOf(GraphicState const& state) const override { return std::to_string(state.line.width); }
//     void TakePath(PaintedPath const& path) override { all.insert(path.state.line.width); }
//     std::set<double> all;
//   };
//   Widths widths(document);
//   widths.RunPage(page);
//
// What resources hold without being painted is found by ResourceWalk (resource_walk.h), which reads no content.
#pragma once

#include <set>
#include <string>
#include <tuple>

#include "engine/content/interpreter.h"

class PaintedWalk : public Sink {
 public:
  explicit PaintedWalk(Document& document) : interpreter_(document, *this) {}
  // Walks through what lies within the content that `around` is running.
  explicit PaintedWalk(Interpreter const& around) : interpreter_(around, *this) {}

  void RunPage(QorObj page) { interpreter_.RunPage(page); }
  void RunForm(QorObj form, Matrix const& place = {}) { interpreter_.RunForm(form, Interpreter::InitialState(place)); }

  void RunInner(InnerContent const& inner) { interpreter_.Run(inner); }

  // What the answer depends on, of the state in which content begins: ways of use with the same text are one.
  virtual std::string UseOf(GraphicState const&) const { return {}; }

  // Overrides of these call them, too. Who wants only images, say, still needs the paths that tiles are painted with.
  unsigned Wishes() const override { return kPainted | kInner; }
  bool BeginForm(PlacedForm const& form) override {
    return !form.isPostScript && IsNew(form.stream, form.resources, form.state);
  }
  bool BeginInner(InnerContent const& inner) override {
    return inner.kind == InnerContent::Mask ||
           IsNew(inner.stream, interpreter_.ResourcesOf(inner), inner.state);  // a mask's form follows
  }

 private:
  bool IsNew(QorObj stream, QorObj resources, GraphicState const& state) {
    return seen_.emplace(stream.value, resources.value, UseOf(state)).second;
  }

  Interpreter interpreter_;
  std::set<std::tuple<uint64_t, uint64_t, std::string>> seen_;
};
