// The place where content paints something: the places of the operators that show the forms around it, the outermost
// first, and then that of its own. What is painted later has a greater one, and a form comes before all that is in it.
//
//   bool BeginForm(PlacedForm const& form) override { return place_.Enter(form.range), true; }
//   void EndForm(PlacedForm const&) override { place_.Leave(); }
//   void TakePath(PaintedPath const& path) override { Note(place_.Of(path.range)); }
#pragma once

#include <vector>

#include "engine/content/sink.h"

using PaintPlace = std::vector<size_t>;

class PaintPlaces {
 public:
  void Enter(Range form) { around_.push_back(form.begin); }
  void Leave() { around_.pop_back(); }

  PaintPlace Of(Range thing) const { return At(thing.begin); }
  PaintPlace Behind(Range thing) const { return At(thing.end); }  // after it, and before the next one
  PaintPlace const& Around() const { return around_; }

 private:
  PaintPlace At(size_t place) const {
    PaintPlace all = around_;
    all.push_back(place);
    return all;
  }
  PaintPlace around_;
};
