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
#include "engine/fonts/font.h"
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

// A small sheet of paper with lines, which hides little of the page.
std::string Note(Box const& place) {
  constexpr double kSide = 20;
  double const side = std::min({place.Width(), place.Height(), kSide});
  Box const box{place.left, place.top - side, place.left + side, place.top};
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

constexpr char kStampFont[] = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold/Encoding/WinAnsiEncoding>>";

// Its name in capitals, "NOT APPROVED", in a frame.
std::string Stamp(Box const& box, std::string_view name) {
  std::string text;
  for (char const c : name.empty() ? "Draft" : name) {
    bool const isCapital = c >= 'A' && c <= 'Z', isSmall = c >= 'a' && c <= 'z';
    if (!isCapital && !isSmall) return {};  // which only the program knows that made it
    if (isCapital && !text.empty()) text += ' ';
    text += static_cast<char>(isSmall ? c - 'a' + 'A' : c);
  }
  QorObj const dictionary = NewFromText(kStampFont);
  double width = 0;
  for (char const c : text) width += Font::Of(dictionary)->WidthOf({static_cast<uint8_t>(c), static_cast<uint8_t>(c)});
  Destroy(dictionary);
  constexpr double kHeight = 0.7;  // of capitals
  double const unit = std::min(box.Width(), box.Height()) / 10,
               size = std::min((box.Height() - unit * 4) / kHeight, (box.Width() - unit * 4) / width);
  return Spell({unit}, "w") +
         Spell({box.left + unit, box.bottom + unit, box.Width() - unit * 2, box.Height() - unit * 2}, "re") +
         "S BT /F " + Spell({size}, "Tf") +
         Spell({(box.left + box.right - width * size) / 2, (box.bottom + box.top - kHeight * size) / 2}, "Td") + '(' +
         text + ") Tj ET ";
}

// Sets the annotation's color for lines and areas; empty when it is none.
std::string SetColor(QorObj annotation, double usualGray) {
  QorObj const entry = GetEntry(annotation, Names::C);
  std::optional<Color> const color = DeviceColor(IsNull(entry) ? std::vector<double>{usualGray} : NumbersOf(entry));
  if (!color) return "";
  auto const noName = [](ResourceKind, QorObj) { return std::string(); };
  return SpellColor(*color, false, noName) + ' ' + SpellColor(*color, true, noName) + ' ';
}

}  // namespace

QorObj MakePlainLook(Document& document, QorObj annotation) {
  std::optional<Box> box = ReadBox(GetEntry(annotation, Names::Rect));
  Atom const kind = GetName(GetEntry(annotation, Names::Subtype));
  if (IsOneOf(kind, {"StrikeOut", "Squiggly"})) {
    MeetsDamage([&] {
      Box const lines = Bounds(ReadQuads(annotation));
      if (box && box->Intersection(lines) == lines) return;
      box = lines;  // else the rectangle, which may be anywhere, would cut them off
      PutEntry(annotation, Names::Rect, NewBox({}, lines));
    });
  }
  bool const isNote = IsOneOf(kind, {"Text", "FileAttachment"});
  std::string const color = SetColor(annotation, isNote);
  if (!box || color.empty()) return {};
  std::string content;
  MeetsDamage([&] {
    if (IsOneOf(kind, {"StrikeOut"})) content = OnEachLine(annotation, StrikeOut);
    if (IsOneOf(kind, {"Squiggly"})) content = OnEachLine(annotation, Squiggly);
    if (IsOneOf(kind, {"Caret"})) content = Caret(*box);
    if (isNote) content = Note(*box);
    if (IsOneOf(kind, {"Stamp"})) content = Stamp(*box, AtomText(GetName(GetEntry(annotation, Names::Name))));
  });
  if (content.empty()) return {};
  QorObj const given = GetEntry(annotation, Names::CA);
  std::string const fonts = IsOneOf(kind, {"Stamp"}) ? "/Font<</F" + std::string(kStampFont) + ">>" : "";
  std::string const opacity = IsNull(given) ? "1" : SpellNumber(GetDouble(given), 3);
  QorObj const dictionary = NewFromText("<</Type/XObject/Subtype/Form/Resources<</ExtGState<</A<</CA " + opacity +
                                        "/ca " + opacity + ">>>>" + fonts + ">>>>");
  PutEntry(dictionary, Names::BBox, NewBox({}, *box));
  QorObj const form = NewFlateStream(document.Store().Handle(), "/A gs " + color + content, dictionary);
  Destroy(dictionary);
  return form;
}
