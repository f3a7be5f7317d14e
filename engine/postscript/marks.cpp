/*
 * Writes the lines, crosses, text and ink patches around a page, and makes the line of text
 * itself. MarksProgram sets one color and line style, then lets a MarksWriter draw corners and
 * middles. The writer notes which places along the page's width these take, and its widest free
 * stretch then holds the text below the page and the patches above it. So FreeStretch must come
 * after all lines.
 */
#include "engine/postscript/marks.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/content/interpreter.h"
#include "engine/document/date.h"
#include "engine/postscript/program_text.h"

namespace {

constexpr double kGap = 4, kLine = 24;  // from the page, and long

// Appends to `text` and keeps the x of what stands above and below the page. The page's own edges
// are in the list from the start, so that there are at least two to compare.
class MarksWriter {
 public:
  MarksWriter(Box const& page) : page_(page), taken_{page.left, page.right} {}

  ProgramText text;

  // The widest part of the page's width beside which there is no mark yet.
  Limits FreeStretch() {
    std::sort(taken_.begin(), taken_.end());
    // On a page from 0 to 612, corners at 20 and 592 and a cross at 294, 306 and 318 leave two
    // stretches of 274 points. The first of equals wins, 20 to 294, and gives up 4 points on each
    // side: 24 to 290. However little is free, the result is at least 4 points wide.
    Limits widest{page_.left, page_.left};
    for (size_t i = 1; i < taken_.size(); i++) {
      if (taken_[i] - taken_[i - 1] > widest.high - widest.low) widest = {taken_[i - 1], taken_[i]};
    }
    return {widest.low + kGap, std::max(widest.high - kGap, widest.low + 2 * kGap)};
  }

  // Lines outside the page that go on from the edges of the box.
  void Corners(Box const& box) {
    for (double const x : {box.left, box.right}) {
      // Only x is noted, since the lines at the sides of the page are not in the way of text and
      // patches.
      Take(x);
      Line({x, page_.bottom - kGap}, {x, page_.bottom - kGap - kLine});
      Line({x, page_.top + kGap}, {x, page_.top + kGap + kLine});
    }
    for (double const y : {box.bottom, box.top}) {
      Line({page_.left - kGap, y}, {page_.left - kGap - kLine, y});
      Line({page_.right + kGap, y}, {page_.right + kGap + kLine, y});
    }
  }

  // A cross in the middle of each side.
  template <class Mark>
  void Middles(Mark&& mark) {
    // The middle is 16 points from the page, so that arms of 12 reach from 4 to 28, as far as the
    // corner lines.
    double const x = (page_.left + page_.right) / 2, y = (page_.bottom + page_.top) / 2, away = kGap + kLine / 2;
    for (double const side : {-kLine / 2, 0.0, kLine / 2}) Take(x + side);
    for (Point const middle : {Point{x, page_.bottom - away}, Point{x, page_.top + away}, Point{page_.left - away, y},
                               Point{page_.right + away, y}}) {
      mark(middle);
    }
  }
  void Cross(Point middle) {
    constexpr double kArm = kLine / 2;
    Line({middle.x - kArm, middle.y}, {middle.x + kArm, middle.y});
    Line({middle.x, middle.y - kArm}, {middle.x, middle.y + kArm});
  }
  void Target(Point middle) {
    Cross(middle);
    // The strokes of the cross have emptied the path; else arc would begin with a line from its
    // last point.
    text.Place(middle).Number(kLine / 4).Add("0 360 arc s\n");
  }

 private:
  void Take(double x) { taken_.push_back(std::clamp(x, page_.left, page_.right)); }
  void Line(Point from, Point to) { text.Place(from).Add("m ").Place(to).Add("l s\n"); }

  Box const page_;
  std::vector<double> taken_;
};

// Solid inks and their halves, so that presses can be measured.
void AddColorBar(ProgramText& text, Point place, double right, ProgramColors const& colors) {
  constexpr double kSide = 8;
  constexpr double kPatches[][4] = {{1, 0, 0, 0},  {0, 1, 0, 0},  {0, 0, 1, 0}, {0, 0, 0, 1},
                                    {1, 1, 0, 0},  {0, 1, 1, 0},  {1, 0, 1, 0}, {.5, 0, 0, 0},
                                    {0, .5, 0, 0}, {0, 0, .5, 0}, {0, 0, 0, .5}};
  GraphicState const state = Interpreter::InitialState();
  Conversion const conversion = colors.From(*ColorSpace::Device(4), state);
  for (auto const& patch : kPatches) {
    // A patch that does not fit whole ends the bar. All eleven take 88 points.
    if (place.x + kSide > right) break;
    double color[4] = {};
    conversion->Convert(patch, color, 1);
    for (int k = 0; k < conversion->Outputs(); k++) text.Number(color[k], 1e5);
    text.Add(conversion->Outputs() == 1 ? "g " : "k ");
    text.Place({place.x, place.y - kSide / 2}).Number(kSide).Number(kSide).Add("rectfill\n");
    place.x += kSide;
  }
}

}  // namespace

std::string PageInformation(std::string file, int32_t page, std::string const& ink) {
  std::string time = PdfDateToXmp(FormatDate(std::time(nullptr))).substr(0, sizeof "2026-01-31T12:00" - 1);
  std::replace(time.begin(), time.end(), 'T', ' ');
  for (std::string const& part : {std::to_string(page), ink, time}) {
    // Empty parts add no comma: "a.pdf", page 3 and no ink give "a.pdf, 3, " and then the time up
    // to its minutes.
    if (!part.empty()) file += (file.empty() ? "" : ", ") + part;
  }
  return file;
}

std::string MarksProgram(PageMarksSettings const& settings, Box const& page, Box const& trim, Box const& bleed,
                         ProgramColors const& colors) {
  auto const has = [&](PageMarks mark) { return Has(settings.which, mark); };
  constexpr double kUsualLine = 0.25;
  MarksWriter marks(page);
  // In all inks at once, and the whole of each.
  marks.text.Add(colors.IsPlate() ? "0 g " : "1[/Separation/All/DeviceGray{1 exch sub}]i ");
  marks.text.Number(settings.lineWidth > 0 ? settings.lineWidth : kUsualLine).Add("0 0 10[]0 w\n");
  constexpr double kUsualBleed = 3 * 72 / 25.4;
  if (has(PageMarks::Trim)) marks.Corners(trim);
  if (has(PageMarks::Bleed)) marks.Corners(bleed);
  // Where the bleed is the trim itself, the second line goes 3 mm, about 8.5 points, outside it.
  if (has(PageMarks::Trim) && !settings.isWestern) marks.Corners(bleed == trim ? trim.Grown(kUsualBleed) : bleed);
  if (has(PageMarks::Registration)) {
    marks.Middles([&](Point middle) { marks.Target(middle); });
  } else if (has(PageMarks::Trim) && !settings.isWestern) {
    marks.Middles([&](Point middle) { marks.Cross(middle); });
  }
  Limits const free = marks.FreeStretch();
  constexpr double kMiddle = kGap + kLine / 2;
  if (has(PageMarks::PageInformation)) {
    std::string latin;
    // Characters that take two units in UTF-16 become two question marks.
    for (char16_t const unit : Utf8ToUtf16(settings.information)) latin += unit < 128 ? static_cast<char>(unit) : '?';
    constexpr double kSize = 6;
    marks.text.Add("/Helvetica ").Number(kSize).Add("selectfont ");
    marks.text.Place({free.low, page.bottom - kMiddle - kSize / 3}).Add("m").String(latin);
    // Smaller where it finds no room.
    marks.text.Add("dup stringwidth pop dup ").Number(free.high - free.low).Add("gt{").Number(free.high - free.low);
    // The printer measures the text in its own font: 500 points with room for 250 make 250 / 500 *
    // 6, which is size 3.
    marks.text.Add("exch div ").Number(kSize).Add("mul/Helvetica exch selectfont}{pop}ifelse show\n");
  }
  if (has(PageMarks::ColorBars)) AddColorBar(marks.text, {free.low, page.top + kMiddle}, free.high, colors);
  return marks.text.Take();
}
