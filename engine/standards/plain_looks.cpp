#include "engine/standards/plain_looks.h"

#include <algorithm>
#include <cmath>

#include "engine/annotations/redaction_mark.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/device_color.h"
#include "engine/color/values.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/editing/content_writer.h"
#include "engine/objects/object.h"
#include "engine/standards/conforming.h"

namespace {

std::string Spell(std::initializer_list<double> numbers, char const* name) {
  std::string text;
  for (double const number : numbers) text += SpellNumber(number, 3) + ' ';
  return text + name + ' ';
}

// Draws for each marked line of text in a space where its lower edge runs from 0 to the right.
template <class Draw>
std::string OnEachLine(QorObj annotation, Draw&& draw) {
  std::string content;
  for (auto const& [upperLeft, upperRight, lowerLeft, lowerRight] : ReadQuads(annotation)) {
    Point const edge = lowerRight - lowerLeft, side = upperLeft - lowerLeft;
    double const length = std::hypot(edge.x, edge.y), height = std::hypot(side.x, side.y);
    if (!(length > 0)) continue;
    double const x = edge.x / length, y = edge.y / length;
    content += "q " + Spell({x, y, -y, x, lowerLeft.x, lowerLeft.y}, "cm") + draw(length, height) + "S Q ";
  }
  return content;
}

std::string StrikeOut(double length, double height) {
  double const middle = height * .45;  // of small letters
  return Spell({std::max(height / 16, .5)}, "w") + Spell({0, middle}, "m") + Spell({length, middle}, "l");
}

std::string Squiggly(double length, double height) {
  constexpr double kMostTurns = 1000;
  double const step = std::max({height / 10, length / kMostTurns, .5});
  std::string content = Spell({std::max(height / 24, .5)}, "w") + Spell({0, step / 2}, "m");
  for (int i = 1; i * step < length; i++) content += Spell({i * step, step / 2 + i % 2 * step}, "l");
  return content;
}

std::string Caret(Box const& box) {
  return Spell({box.left, box.bottom}, "m") + Spell({(box.left + box.right) / 2, box.top}, "l") +
         Spell({box.right, box.bottom}, "l") + "f ";
}

// A sheet of paper with lines.
std::string Note(Box const& box) {
  double const unit = std::min(box.Width(), box.Height()) / 10;
  std::string content =
      Spell({unit / 2}, "w") +
      Spell({box.left + unit, box.bottom + unit, box.Width() - unit * 2, box.Height() - unit * 2}, "re") + "0 G B ";
  for (double const part : {.3, .5, .7}) {
    double const y = box.bottom + box.Height() * part;
    content += Spell({box.left + unit * 3, y}, "m") + Spell({box.right - unit * 3, y}, "l") + "S ";
  }
  return content;
}

// Sets the annotation's color for lines and areas; empty when it is none.
std::string SetColor(QorObj annotation) {
  QorObj const entry = GetEntry(annotation, Names::C);
  std::optional<Color> const color = DeviceColor(IsNull(entry) ? std::vector<double>{0} : NumbersOf(entry));
  if (!color) return "";
  auto const noName = [](ResourceKind, QorObj) { return std::string(); };
  return SpellColor(*color, false, noName) + ' ' + SpellColor(*color, true, noName) + ' ';
}

}  // namespace

QorObj MakePlainLook(Document& document, QorObj annotation) {
  std::optional<Box> const box = ReadBox(GetEntry(annotation, Names::Rect));
  std::string const color = SetColor(annotation);
  if (!box || color.empty()) return {};
  Atom const kind = GetName(GetEntry(annotation, Names::Subtype));
  std::string content;
  MeetsDamage([&] {
    if (IsOneOf(kind, {"StrikeOut"})) content = OnEachLine(annotation, StrikeOut);
    if (IsOneOf(kind, {"Squiggly"})) content = OnEachLine(annotation, Squiggly);
    if (IsOneOf(kind, {"Caret"})) content = Caret(*box);
    if (IsOneOf(kind, {"Text", "FileAttachment"})) content = Note(*box);
  });
  if (content.empty()) return {};
  QorObj const given = GetEntry(annotation, Names::CA);
  std::string const opacity = IsNull(given) ? "1" : SpellNumber(GetDouble(given), 3);
  QorObj const dictionary = NewFromText("<</Type/XObject/Subtype/Form/Resources<</ExtGState<</A<</CA " + opacity +
                                        "/ca " + opacity + ">>>>>>>>");
  PutEntry(dictionary, Names::BBox, NewBox({}, *box));
  QorObj const form = NewFlateStream(document.Store().Handle(), "/A gs " + color + content, dictionary);
  Destroy(dictionary);
  return form;
}
