// The inks of a page, each as a program sees it.
//
//   for (Plate const& plate : PlatesOf(document, page, profile)) Write(plate.name, plate.colors);
#pragma once

#include <vector>

#include "engine/postscript/program_colors.h"

struct Plate {
  Atom ink;
  ProgramColors colors;
  double angle = 45;  // of its screen, where nobody says otherwise
};

// Inks that are no process colors and not among these show in those.
std::vector<Plate> PlatesFor(std::vector<Atom> const& inks, Profile const& cmyk);
std::vector<Plate> PlatesOf(Document& document, QorObj page, Profile const& cmyk);  // all of its inks
