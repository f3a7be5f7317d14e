/*
 * Draws a simple appearance for an annotation from its own entries, as a new form. Make looks up
 * the subtype in kKinds, writes line style and colors into text_, and calls the drawing method of
 * that kind. These methods append operators to text_ and widen or set box_, which becomes the box
 * of the form; a method that appends nothing means that there is no look. The flags for line and
 * area, set with the colors, decide what is stroked and filled. Coordinates are those of the page,
 * so nothing is moved to the rectangle's corner first.
 */
#include "engine/editing/plain_looks.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/api/line_endings.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/device_color.h"
#include "engine/color/values.h"
#include "engine/content/graphic_state.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/field_looks.h"
#include "engine/editing/live_content.h"
#include "engine/editing/mark_quads.h"
#include "engine/fonts/font.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "engine/structure/default_appearance.h"
#include "engine/structure/looks.h"

namespace {

constexpr char kStampFont[] = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold/Encoding/WinAnsiEncoding>>";

// Ends with a blank, so that pieces can be joined as they are: 0 and 2 with "m" give "0 2 m ".
std::string Spell(std::initializer_list<double> numbers, char const* name) {
  std::string text;
  for (double const number : numbers) text += SpellNumber(number, 3) + ' ';
  return text + name + ' ';
}

std::vector<Point> ReadPoints(QorObj array) {
  std::vector<double> const numbers = NumbersOf(array);
  std::vector<Point> points;
  // A last number without a partner is left out: five numbers give two points.
  for (size_t i = 0; i + 1 < numbers.size(); i += 2) points.push_back({numbers[i], numbers[i + 1]});
  return points;
}

// It is read where the note is that it answers.
bool IsReply(QorObj annotation) {
  // A missing RT counts as a reply, too; only "Group" makes it none.
  return !IsNull(GetEntry(annotation, KeyIn(annotation, "IRT"))) &&
         AtomText(GetName(GetEntry(annotation, KeyIn(annotation, "RT")))) != "Group";
}

// It leaves the text beneath readable. Some programs draw lines and areas so, and say "InkHighlight", for example.
bool IsHighlighter(QorObj annotation) {
  constexpr std::string_view kEnd = "Highlight";
  auto const saysSo = [&](Atom key) {
    std::string_view const name = AtomText(GetName(GetEntry(annotation, key)));
    // Compares the end alone, so the plain subtype "Highlight" fits as well as "InkHighlight".
    return name.size() >= kEnd.size() && name.substr(name.size() - kEnd.size()) == kEnd;
  };
  return saysSo(Names::Subtype) || saysSo(KeyIn(annotation, "IT"));
}

Path Rectangle(Box const& box) {
  Path path;
  path.Rectangle(box.left, box.bottom, box.Width(), box.Height());
  return path;
}

Path Ellipse(Box const& box) {
  // The handles of each quarter's curve are this share of the half axis long, which comes close to
  // a true ellipse. A box 100 wide has a half axis of 50 and handles of 27.6.
  constexpr double kBow = 0.5523;
  double const x = (box.left + box.right) / 2, y = (box.bottom + box.top) / 2;
  double const h = box.Width() / 2 * kBow, v = box.Height() / 2 * kBow;
  Path path;
  path.MoveTo({box.right, y});
  path.CurveTo({box.right, y + v}, {x + h, box.top}, {x, box.top});
  path.CurveTo({x - h, box.top}, {box.left, y + v}, {box.left, y});
  path.CurveTo({box.left, y - v}, {x - h, box.bottom}, {x, box.bottom});
  path.CurveTo({x + h, box.bottom}, {box.right, y - v}, {box.right, y});
  path.Close();
  return path;
}

// Serves for one annotation and one call of Make, since text_, box_ and the flags gather up and
// are not reset.
class PlainLook {
 public:
  PlainLook(Document& document, QorObj annotation, Box const& rectangle)
      : document_(document), annotation_(annotation), rectangle_(rectangle) {}

  QorObj Make();

 private:
  struct Kind;
  static Kind const kKinds[];

  QorObj Entry(Atom key) const { return GetEntry(annotation_, key); }
  void SetColors(std::optional<Color> const& line, std::optional<Color> const& area);
  void ReadBorder();

  // Draws for each marked line of text in a space where its lower edge runs from 0 to the right.
  template <class Draw>
  void OnEachLine(Draw&& draw);
  void Highlight();
  void Underline();
  void StrikeOut();
  void Squiggly();

  // In the colors that are set. Lines reach so many of their widths beyond the path.
  static constexpr double kRound = .5, kSharpest = 5;
  // The reach only widens box_. Half a width is enough for round joins and right angles; a sharp
  // miter goes further, up to 5 widths at PDF's usual miter limit of 10.
  void Add(Path const& path, bool isClosed, double reach = kSharpest);
  void AddLines(std::vector<Point> const& points, bool isClosed = false);
  void AddEnding(int32_t end, Point from, Point at);
  void Line() { AddLines(ReadPoints(Entry(Names::L))); }
  void PolyLine() { AddLines(ReadPoints(Entry(Names::Vertices))); }
  void Polygon() { AddLines(ReadPoints(Entry(Names::Vertices)), true); }
  void Square() { Add(Rectangle(WithinBorder()), true, kRound); }
  void Circle() { Add(Ellipse(WithinBorder()), true, kRound); }
  // Keeps the stroke half a unit inside the rectangle: with a width of 1 the path runs 1 inside,
  // and its outer edge .5. So box_ stays within the rectangle, and Make can use the latter.
  Box WithinBorder() const { return rectangle_.Grown(-width_ / 2 - .5); }
  void Ink();

  void FreeText();
  void Caret();
  void Note();
  void Stamp();

  Document& document_;
  QorObj const annotation_;
  Box const rectangle_;
  Box box_ = Box::Empty();  // around what is drawn
  double width_ = 1;        // of lines
  bool hasLine_ = true, hasArea_ = true;
  std::string text_, fonts_;
  QorObj form_;  // "Form" in the resources
};

// The usual color holds only where the annotation has no C. Without an interior color, the area
// gets the same color as the line.
struct PlainLook::Kind {
  std::string_view name;
  void (PlainLook::*draw)();
  std::array<double, 3> usualColor;
  bool hasInterior = false;  // which has a color of its own
};

PlainLook::Kind const PlainLook::kKinds[] = {
    {"Highlight", &PlainLook::Highlight, {1, 1, 0}},
    {"Underline", &PlainLook::Underline, {0, 0, 0}},
    {"StrikeOut", &PlainLook::StrikeOut, {0, 0, 0}},
    {"Squiggly", &PlainLook::Squiggly, {0, 0, 0}},
    {"Line", &PlainLook::Line, {0, 0, 0}, true},
    {"PolyLine", &PlainLook::PolyLine, {0, 0, 0}, true},
    {"Polygon", &PlainLook::Polygon, {0, 0, 0}, true},
    {"Square", &PlainLook::Square, {0, 0, 0}, true},
    {"Circle", &PlainLook::Circle, {0, 0, 0}, true},
    {"Ink", &PlainLook::Ink, {0, 0, 0}},
    {"FreeText", &PlainLook::FreeText, {1, 1, 1}},
    {"Caret", &PlainLook::Caret, {0, 0, 0}},
    {"Text", &PlainLook::Note, {1, 1, 1}},
    {"FileAttachment", &PlainLook::Note, {1, 1, 1}},
    {"Stamp", &PlainLook::Stamp, {0, 0, 0}},
};

QorObj PlainLook::Make() {
  std::string_view const name = AtomText(GetName(Entry(Names::Subtype)));
  auto const kind =
      std::find_if(std::begin(kKinds), std::end(kKinds), [&](Kind const& one) { return one.name == name; });
  // Subtypes that the table lacks get no look, and the caller gets null.
  if (kind == std::end(kKinds)) return {};
  QorObj const given = Entry(Names::C);
  std::optional<Color> const color = DeviceColor(
      IsNull(given) ? std::vector<double>(kind->usualColor.begin(), kind->usualColor.end()) : NumbersOf(given));
  MeetsDamage([&] {
    ReadBorder();
    SetColors(color, kind->hasInterior ? DeviceColor(NumbersOf(Entry(Names::IC))) : color);
    // Style and colors alone paint nothing. If the text is no longer than this after drawing, it
    // is cleared, and no form is made.
    size_t const colors = text_.size();
    (this->*kind->draw)();
    if (text_.size() == colors) text_.clear();
  });
  if (text_.empty()) return {};
  // One opacity for strokes and fills. It stands in the graphics state A, which the content
  // chooses before all else.
  std::string const opacity = IsNull(Entry(Names::CA)) ? "1" : SpellNumber(GetDouble(Entry(Names::CA)), 3);
  std::string const mode = IsHighlighter(annotation_) ? "/BM/Multiply" : "";
  QorObj const resources =
      NewFromText("<</ExtGState<</A<</CA " + opacity + "/ca " + opacity + mode + ">>>>" + fonts_ + ">>");
  if (!IsNull(form_)) {
    QorObj const forms = NewDictionary({});
    PutEntry(forms, Names::Form, form_);
    PutEntry(resources, Names::XObject, forms);
  }
  // Viewers fit the box of a form into the annotation's rectangle. A drawing that lies within gets
  // the whole rectangle as its box, so that it is not stretched; one that reaches beyond keeps its
  // own box.
  if (rectangle_.Intersection(box_) == box_) box_ = rectangle_;
  return NewForm(document_, "/A gs " + text_, resources, box_);
}

void PlainLook::SetColors(std::optional<Color> const& line, std::optional<Color> const& area) {
  auto const noName = [](ResourceKind, QorObj) { return std::string(); };
  // A color that is missing switches off what would be painted with it. A second call replaces
  // both flags, which FreeText relies on.
  hasLine_ = line.has_value();
  hasArea_ = area.has_value();
  if (line) text_ += SpellColor(*line, true, noName) + ' ';
  if (area) text_ += SpellColor(*area, false, noName) + ' ';
}

void PlainLook::ReadBorder() {
  QorObj const style = Entry(Names::BS), border = Entry(Names::Border);
  // BS goes before Border, whose third item is the width and whose fourth has the dashes. With
  // neither, the width stays 1.
  QorObj const width = IsDictionary(style) ? GetEntry(style, Names::W) : GetItem(border, 2);
  if (!IsNull(width)) width_ = std::max(GetDouble(width), 0.0);
  // A frame that leaves no room in the rectangle is a mistake of the file.
  bool const isFrame = IsNull(Entry(Names::L)) && IsNull(Entry(Names::Vertices)) && IsNull(Entry(Names::InkList));
  // A width of 12 in a rectangle 20 high would need 24 for both sides, so it becomes 1. Lines,
  // polygons and ink are left out of this, as their width does not have to fit in twice.
  if (isFrame && width_ * 2 > std::min(rectangle_.Width(), rectangle_.Height())) width_ = std::min(width_, 1.0);
  LineStyle line;
  line.width = width_;
  std::vector<double> dashes = NumbersOf(IsDictionary(style) ? GetEntry(style, Names::D) : GetItem(border, 3));
  // With a BS, dashes count only if its style is D, and a missing pattern then means 3 on, 3 off.
  // The dashes of Border are taken without such a condition.
  if (IsDictionary(style) && GetName(GetEntry(style, Names::S)) != Names::D) {
    dashes.clear();
  } else if (IsDictionary(style) && dashes.empty()) {
    dashes = {3};
  }
  line.dashes = MakeDashes(std::move(dashes));
  text_ += SpellChange({}, line);
}

// ---- Marks on text --------------------------------------------------------------------------------------------------

template <class Draw>
void PlainLook::OnEachLine(Draw&& draw) {
  // The procedure gets the length of the lower edge and that of the left side, and returns a width
  // and a path without painting it; the stroke is added here.
  if (!hasLine_) return;
  std::vector<MarkQuad> const quads = ReadQuads(annotation_);
  for (auto const& [upperLeft, upperRight, lowerLeft, lowerRight] : quads) {
    Point const edge = lowerRight - lowerLeft, side = upperLeft - lowerLeft;
    double const length = std::hypot(edge.x, edge.y), height = std::hypot(side.x, side.y);
    // Without a length there is no direction to divide by. The form also turns away a length that
    // is not a number.
    if (!(length > 0)) continue;
    double const x = edge.x / length, y = edge.y / length;
    // The matrix turns the x axis along the lower edge and puts the origin at its left end. An
    // edge from (100, 200) to (100, 250) gives 0 1 -1 0 100 200. Dashes of the border are switched
    // off within the "q", as they would break up the mark.
    text_ += "q [] 0 d " + Spell({x, y, -y, x, lowerLeft.x, lowerLeft.y}, "cm") + draw(length, height) + "S Q ";
  }
  box_.Add(Bounds(quads));
}

void PlainLook::Highlight() {
  if (!hasArea_) return;
  std::vector<MarkQuad> const quads = ReadQuads(annotation_);
  if (quads.empty()) return;
  // All quads go into one path with a single fill at the end, so that overlapping ones do not
  // darken each other. The corners are taken around the edge; in the order in which the quad lists
  // them, the outline would cross itself.
  for (auto const& [upperLeft, upperRight, lowerLeft, lowerRight] : quads) {
    text_ += Spell({lowerLeft.x, lowerLeft.y}, "m") + Spell({lowerRight.x, lowerRight.y}, "l") +
             Spell({upperRight.x, upperRight.y}, "l") + Spell({upperLeft.x, upperLeft.y}, "l") + "h ";
  }
  text_ += "f ";
  box_.Add(Bounds(quads));
}

void PlainLook::Underline() {
  OnEachLine([](double length, double height) {
    // For a height of 12 the line is 1 wide and has its middle at 1, so it covers .5 to 1.5 and
    // stays within the quad.
    double const width = std::max(height / 12, .5);
    return Spell({width}, "w") + Spell({0, width}, "m") + Spell({length, width}, "l");
  });
}

void PlainLook::StrikeOut() {
  OnEachLine([](double length, double height) {
    double const middle = height * .45;  // of small letters
    return Spell({std::max(height / 16, .5)}, "w") + Spell({0, middle}, "m") + Spell({length, middle}, "l");
  });
}

void PlainLook::Squiggly() {
  OnEachLine([](double length, double height) {
    constexpr double kMostTurns = 1000;
    // The second value limits the number of turns to 1000, however long the line is; the last one
    // keeps the step above zero for flat quads.
    double const step = std::max({height / 10, length / kMostTurns, .5});
    std::string content = Spell({std::max(height / 24, .5)}, "w") + Spell({0, step / 2}, "m");
    // Odd points lie one step higher than even ones. A height of 12 gives a step of 1.2, and y
    // goes .6, 1.8, .6 and so on.
    for (int i = 1; i * step < length; i++) content += Spell({i * step, step / 2 + i % 2 * step}, "l");
    return content;
  });
}

// ---- Shapes ---------------------------------------------------------------------------------------------------------

void PlainLook::Add(Path const& path, bool isClosed, double reach) {
  // Only closed paths are filled. A width of 0 means no line here, although PDF would draw the
  // thinnest one.
  bool const fills = isClosed && hasArea_, strokes = hasLine_ && width_ > 0;
  if (!fills && !strokes) return;
  text_ += SpellPath(path) + (fills ? strokes ? "B " : "f " : "S ");
  box_.Add(Bounds(path).Grown(width_ * reach));
}

void PlainLook::AddLines(std::vector<Point> const& points, bool isClosed) {
  if (points.size() < 2) return;
  Path path;
  for (size_t i = 0; i < points.size(); i++) i ? path.LineTo(points[i]) : path.MoveTo(points[i]);
  if (isClosed) path.Close();
  Add(path, isClosed);
  if (isClosed) return;
  // Each ending gets the neighboring point, too, which tells its direction. Closed shapes have
  // returned before, as they have no ends.
  AddEnding(0, points[1], points[0]);
  AddEnding(1, points[points.size() - 2], points.back());
}

void PlainLook::AddEnding(int32_t end, Point from, Point at) {
  QorObj const names = Entry(KeyIn(annotation_, "LE"));
  // A single name instead of an array counts for the first point only; the other end asks for item
  // 1, which a name does not have.
  std::string_view const name = AtomText(GetName(IsArray(names) || end ? GetItem(names, end) : names));
  for (LineEnding const& ending : kLineEndings) {
    if (name != ending.name && (!ending.otherName || name != ending.otherName)) continue;
    // An entry without points stands for the circle, 3 widths in radius. It needs no direction, so
    // it comes before the check of the length.
    if (!ending.count) return Add(Ellipse(Box{at.x, at.y, at.x, at.y}.Grown(3 * width_)), true);
    Point const way = from - at;
    double const length = std::hypot(way.x, way.y);
    if (!(length > 0)) return;
    // Points of the table are in line widths, seen from the end back along the line. With a width
    // of 2, the end at (0, 0) and the line from (10, 0), the point (3, 1) lands at (6, 2).
    Point const along = way * (width_ / length), aside = {-along.y, along.x};
    Path path;
    for (int i = 0; i < ending.count; i++) {
      Point const point = at + along * ending.points[i][0] + aside * ending.points[i][1];
      i ? path.LineTo(point) : path.MoveTo(point);
    }
    if (ending.isClosed) path.Close();
    return Add(path, ending.isClosed);
  }
}

void PlainLook::Ink() {
  QorObj const list = Entry(Names::InkList);
  Path path;
  for (int32_t i = 0; i < CountItems(list); i++) {
    std::vector<Point> points = ReadPoints(GetItem(list, i));
    // A line to the same point has no length, but the round caps set below make it visible.
    if (points.size() == 1) points.push_back(points[0]);  // a dot
    for (size_t j = 0; j < points.size(); j++) j ? path.LineTo(points[j]) : path.MoveTo(points[j]);
  }
  // Must come before the caps are written, or an empty list would leave text behind and count as
  // drawn.
  if (path.operators.empty()) return;
  text_ += "1 J 1 j ";
  Add(path, false, kRound);
}

// ---- Notes ----------------------------------------------------------------------------------------------------------

// Its color is that of the paper; lines have that of the text.
void PlainLook::FreeText() {
  bool const saysBorder = !IsNull(Entry(Names::BS)) || !IsNull(Entry(Names::Border));
  std::string_view const intent = AtomText(GetName(Entry(KeyIn(annotation_, "IT"))));
  // What is typed right onto the page has none unless it says so.
  if (!saysBorder && (intent == "FreeTextTypewriter" || intent == "FreeTextTypeWriter")) width_ = 0;
  Box inner = rectangle_;
  std::vector<double> const margins = NumbersOf(Entry(KeyIn(annotation_, "RD")));
  if (margins.size() == 4) {
    // RD lists left, top, right and bottom. For a rectangle of 0 0 100 50, the margins 10 5 20 5
    // leave 10 5 80 45. Margins that reach outside or leave nothing are ignored.
    Box const within{inner.left + margins[0], inner.bottom + margins[3], inner.right - margins[2],
                     inner.top - margins[1]};
    if (inner.Intersection(within) == within && !within.IsEmpty()) inner = within;
  }
  // Some programs say the color of the text here, but do not fill the box with it.
  std::vector<double> const color = ReadDefaultAppearance(GetString(Entry(Names::DA))).color;
  // Filled while the color from C is still set; the next step replaces it by that of the text.
  // From there on no area is filled, so even closed endings of the callout line are mere outlines.
  if (hasArea_ && !IsNull(Entry(Names::C)) && NumbersOf(Entry(Names::C)) != color)
    text_ += SpellPath(Rectangle(inner)) + "f ";
  SetColors(DeviceColor(color).value_or(Color()), {});
  AddLines(ReadPoints(Entry(Names::CL)));
  if (width_ > 0) Add(Rectangle(inner.Grown(-width_ / 2 - .5)), false);
  // Puts the text just inside the frame: with a width of 1, the stroke covers .5 to 1.5 from the
  // edge, and the text begins at 1.5.
  if (width_ > 0) inner = inner.Grown(-width_ - .5);
  box_.Add(rectangle_);
  // The look of the text is made in the annotation's own document and then brought into the one
  // that gets the form, which may be another, as in HasTransparentPlainLook.
  QorObj const text = MakeFreeTextLook(Document::Of(annotation_), annotation_, inner);
  if (IsNull(text)) return;
  form_ = BringInto(document_.Store().Handle(), text);
  text_ += Spell({1, 0, 0, 1, inner.left, inner.bottom}, "cm") + "/Form Do ";
}

void PlainLook::Caret() {
  if (!hasArea_) return;
  box_ = rectangle_;
  text_ += Spell({box_.left, box_.bottom}, "m") + Spell({(box_.left + box_.right) / 2, box_.top}, "l") +
           Spell({box_.right, box_.bottom}, "l") + "f ";
}

// Whether black lines are hard to see on it.
static bool IsDark(std::vector<double> const& color) {
  if (color.size() == 1) return color[0] < .4;
  bool const isInk = color.size() == 4;
  // Ink darkens, so each of the first three parts is added to black and turned round: 1 1 0 0 has
  // lights 0, 0 and 1, which weigh .11 and count as dark. Other lengths than 1, 3 and 4 give false
  // for none, so a missing color needs black lines.
  auto const light = [&](size_t part) { return isInk ? 1 - std::min(1., color[part] + color[3]) : color[part]; };
  return color.size() >= 3 && .3 * light(0) + .59 * light(1) + .11 * light(2) < .4;
}

// A small sheet of paper with lines, which hides little of the page.
void PlainLook::Note() {
  if (!hasArea_ || IsReply(annotation_)) return;
  constexpr double kSide = 20, kLeast = 5;  // what is smaller only tells a place, as for comments of LibreOffice
  double const room = std::min(rectangle_.Width(), rectangle_.Height());
  // A rectangle of 2 by 2 gets a sheet of 20, one of 12 by 30 a sheet of 12, and one of 50 by 50
  // again 20. The sheet hangs from the upper left corner.
  double const side = room < kLeast ? kSide : std::min(room, kSide), unit = side / 10;
  Box const sheet{rectangle_.left, rectangle_.top - side, rectangle_.left + side, rectangle_.top};
  // The outline is black whatever the color of the annotation, which only fills the sheet. For a
  // dark one, white then replaces black for the lines of writing.
  text_ += "[] 0 d " + Spell({unit / 2}, "w") + SpellPath(Rectangle(sheet.Grown(-unit))) + "0 G B ";
  if (IsDark(NumbersOf(Entry(Names::C)))) text_ += "1 G ";
  for (double const part : {.3, .5, .7}) {
    double const y = sheet.bottom + side * part;
    text_ += Spell({sheet.left + unit * 3, y}, "m") + Spell({sheet.right - unit * 3, y}, "l") + "S ";
  }
  box_ = sheet;
}

// Its name in capitals, "NOT APPROVED", in a frame.
void PlainLook::Stamp() {
  std::string_view const name = AtomText(GetName(Entry(Names::Name)));
  std::string text;
  for (char const c : name.empty() ? "Draft" : name) {
    bool const isCapital = c >= 'A' && c <= 'Z', isSmall = c >= 'a' && c <= 'z';
    // Since only letters and blanks get through, the text can stand between parentheses without
    // escapes.
    if (!isCapital && !isSmall) return;  // which only the program knows that made it
    if (isCapital && !text.empty()) text += ' ';
    text += static_cast<char>(isSmall ? c - 'a' + 'A' : c);
  }
  if (!hasArea_) return;
  QorObj const font = NewFromText(kStampFont);
  double width = 0;
  // Letters and blanks have the same codes in WinAnsiEncoding as in ASCII, so the character serves
  // as its code. The sum is the width at size 1. The font object is needed for measuring alone;
  // the resources spell it anew.
  for (char const c : text) width += Font::Of(font)->WidthOf({static_cast<uint8_t>(c), static_cast<uint8_t>(c)});
  Destroy(font);
  fonts_ = "/Font<</F" + std::string(kStampFont) + ">>";
  box_ = rectangle_;
  constexpr double kHeight = 0.7;  // of capitals
  // The smaller of two sizes fits both ways, with 2 units free on each side. A box of 200 by 50
  // has a unit of 5: the height allows 30 / .7 = 42.9, and a text 3.4 wide at size 1 would allow
  // 180 / 3.4 = 52.9, so 42.9 is taken.
  double const unit = std::min(box_.Width(), box_.Height()) / 10,
               size = std::min((box_.Height() - unit * 4) / kHeight, (box_.Width() - unit * 4) / width);
  text_ += "[] 0 d " + Spell({unit}, "w") + SpellPath(Rectangle(box_.Grown(-unit))) + "S BT /F " + Spell({size}, "Tf") +
           Spell({(box_.left + box_.right - width * size) / 2, (box_.bottom + box_.top - kHeight * size) / 2}, "Td") +
           '(' + text + ") Tj ET ";
}

}  // namespace

QorObj MakePlainLook(Document& document, QorObj annotation) {
  // Without a readable rectangle there is no place to draw in, and the result is null.
  std::optional<Box> const rectangle = ReadBox(GetEntry(annotation, Names::Rect));
  return rectangle ? PlainLook(document, annotation, *rectangle).Make() : QorObj();
}

bool HasTransparentPlainLook(QorObj annotation) {
  QorObj const opacity = GetEntry(annotation, Names::CA);
  bool const isOpaque = IsNull(opacity) || !(GetDouble(opacity) < 1);
  if (isOpaque && !IsHighlighter(annotation)) return false;
  // Only whether there is a look counts here, so it is made in a temporary document, and only
  // after the cheaper checks. An annotation with a normal look of its own gives false.
  return !HasNormalLook(annotation) && !IsNull(MakePlainLook(Document::Temporary(), annotation));
}
