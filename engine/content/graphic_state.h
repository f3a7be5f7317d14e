// How the graphic state changes.
#pragma once

#include "engine/content/state.h"

Matrix ReadMatrix(QorObj array);  // the identity for anything but six numbers
QorObj NewMatrix(Matrix const& matrix);

// The clip becomes the intersection with what is filled.
void AddToClip(GraphicState& state, Path path, bool isEvenOdd);
void AddToClip(GraphicState& state, std::vector<ClipGlyph> glyphs);
bool Leaves(Clip const& clip, Box const& box);  // all of it; only simple clips are known to

std::shared_ptr<std::vector<double> const> MakeDashes(std::vector<double> lengths);  // null for a solid line

// What "gs" sets; entries that are missing leave the state as it is.
void ApplyExtGState(QorObj dictionary, GraphicState& state);

// A dictionary that sets these effects: the one that did, or a new one.
QorObj ExtGStateOf(Effects const& effects);

bool HasNormalBlending(Effects const& effects);

std::shared_ptr<Effects> WithoutSoftMask(Effects const& around);

// A transparency group begins opaque, with plain blending and without a mask: these apply to it as a whole.
std::shared_ptr<Effects const> EffectsInGroup(Effects const& around);
