/*
 * Reads the corners of the areas that an annotation marks, brings them into one order whatever
 * order they were written in, and gathers them into a box.
 */
#include "engine/editing/mark_quads.h"

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"

namespace {

// Most programs write the upper corners first and then the lower ones, the standard asks for a way around.
MarkQuad Sorted(MarkQuad const& p) {
  // When the two edges run the same way, the corners come row by row and stay. Otherwise they go
  // around: (0,0), (10,0), (10,5), (0,5) gives -100 for the edges and a left turn of 50, so the
  // result is (0,5), (10,5), (0,0), (10,0).
  Point const first = p[1] - p[0], second = p[3] - p[2], next = p[2] - p[1];
  if (first.x * second.x + first.y * second.y >= 0) return p;
  bool const turnsLeft = first.x * next.y - first.y * next.x > 0;
  return turnsLeft ? MarkQuad{p[3], p[2], p[0], p[1]} : MarkQuad{p[0], p[1], p[3], p[2]};
}

}  // namespace

std::vector<MarkQuad> ReadQuads(QorObj annotation) {
  QorObj const entry = GetEntry(annotation, Names::QuadPoints);
  std::optional<Box> const box = ReadBox(GetEntry(annotation, Names::Rect));
  // An empty array counts as a missing one only if the rectangle has an area; else the answer is
  // an empty list.
  bool const saysNone = IsArray(entry) && !CountItems(entry) && box && box->Width() > 0 && box->Height() > 0;
  if (IsNull(entry) || saysNone) {
    if (!box) Fail(EngineError::Damaged, "A mark does not say where it is");
    return {{{{box->left, box->top}, {box->right, box->top}, {box->left, box->bottom}, {box->right, box->bottom}}}};
  }
  std::vector<double> numbers;
  for (int32_t i = 0; i < CountItems(entry); i++) {
    QorObj const number = GetItem(entry, i);
    ObjectType const type = TypeOf(number);
    if (type != ObjectType::Integer && type != ObjectType::Real) break;
    numbers.push_back(GetDouble(number));
  }
  // A loop that stopped early shows here as a count that differs. Twelve numbers fail as well,
  // since 12 % 8 is 4.
  if (!IsArray(entry) || numbers.size() != static_cast<size_t>(CountItems(entry)) || numbers.size() % 8) {
    Fail(EngineError::Damaged, "The corners of a mark are malformed");
  }
  std::vector<MarkQuad> quads;
  for (size_t i = 0; i < numbers.size(); i += 8) {
    double const* const n = &numbers[i];
    quads.push_back(Sorted({{{n[0], n[1]}, {n[2], n[3]}, {n[4], n[5]}, {n[6], n[7]}}}));
  }
  return quads;
}

Box Bounds(std::vector<MarkQuad> const& quads) {
  if (quads.empty()) return {};
  Box box = Box::Empty();
  for (MarkQuad const& quad : quads) {
    for (Point const corner : quad) box.Add(corner);
  }
  return box;
}
