/*
 * Draws the looks of form fields and of free text notes from their dictionaries, as lists of
 * elements that become form objects in the temporary document. The constructor of FieldLook reads
 * size, turn, colour and alignment; Make then draws the frame, works out the room left inside it,
 * and adds a mark, a line, paragraphs, cells or a list. All coordinates are those of the upright
 * box, and one matrix turns the result at the end. A FieldLook serves for one look, since drawing
 * adds to its content and may change its font and letter size.
 */
#include "engine/editing/field_looks.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <unordered_map>
#include <unordered_set>

#include "engine/api/utf.h"
#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/base/quarter_turns.h"
#include "engine/base/text.h"
#include "engine/color/device_color.h"
#include "engine/color/values.h"
#include "engine/content/graphic_state.h"
#include "engine/document/pages.h"
#include "engine/editing/lettering.h"
#include "engine/editing/live_content.h"
#include "engine/editing/text_direction.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/made_font.h"
#include "engine/fonts/system_font.h"
#include "engine/objects/object.h"
#include "engine/structure/default_appearance.h"
#include "engine/structure/form_fields.h"

namespace {

// More characters than any box shows.
constexpr size_t kMostText = 1 << 16;

// Down to this size, a text that is too long for its field gets smaller letters than the form asks for. Longer ones
// keep theirs, and show their beginning.
constexpr double kLegible = 5;

// Cuts the text to 65536 units, which bounds the work of the layouts below, as they may measure it
// several times.
std::u16string ReadText(QorObj value) {
  std::u16string text = TextOfValue(value, 2 * kMostText);
  text.resize(std::min(text.size(), kMostText));
  return text;
}

// Programs give "123-45-6789" also where a form has cells for nine digits. Amounts keep their point and sign.
std::u16string ForCells(std::u16string const& text, size_t cells) {
  constexpr size_t kFewest = 4;  // those of a day and month: "1/2" is not "12"
  // Past the first two tests the text has more than four units, so front() and back() exist. A
  // leading minus or a closing parenthesis may mean a negative amount, which must not lose it.
  if (text.size() <= cells || cells < kFewest || text.front() == '-' || text.back() == ')') return text;
  // A single point or any comma makes it an amount, which loses only its blanks: "1 234.50"
  // becomes "1234.50" for seven cells. "12.05.2024" has two points and becomes "12052024" for
  // eight.
  bool const isAmount = std::count(text.begin(), text.end(), u'.') == 1 || text.find(u',') != text.npos;
  std::u16string_view const separators = isAmount ? u" " : u" -/().";
  std::u16string kept;
  std::copy_if(text.begin(), text.end(), std::back_inserter(kept),
               [separators](char16_t unit) { return separators.find(unit) == separators.npos; });
  auto const digits = static_cast<size_t>(std::count_if(kept.begin(), kept.end(), IsDigit));
  // Shortened only if it then fits and more than half of it is digits. "AB-12" for four cells
  // gives "AB12" with two digits of four, so it stays as it was.
  return kept.size() <= cells && 2 * digits > kept.size() ? kept : text;
}

// Of a box or button that is on: a code of ZapfDingbats. Most radio buttons have a circle, "l".
uint8_t SignOf(QorObj look, bool isRadio) {
  // Only the first byte of the caption counts. Without one, a box that is no radio button gets
  // "4", a check mark.
  std::string_view const caption = GetString(GetEntry(look, Names::CA));
  return static_cast<uint8_t>(!caption.empty() ? caption[0] : isRadio ? 'l' : '4');
}

struct Choice {
  std::u16string value, text;  // what the field has then, and what is shown
};

std::vector<Choice> ChoicesOf(QorObj field) {
  constexpr int32_t kMostChoices = 10000;
  std::vector<Choice> choices;
  QorObj const options = InheritedEntry(field, Names::Opt);
  for (int32_t i = 0; i < std::min(CountItems(options), kMostChoices); i++) {
    QorObj const option = GetItem(options, i);
    // An option is either a pair of value and shown text, or one string that serves as both.
    if (IsArray(option)) {
      choices.push_back({ReadText(GetItem(option, 0)), ReadText(GetItem(option, 1))});
    } else {
      std::u16string const text = ReadText(option);
      choices.push_back({text, text});
    }
  }
  return choices;
}

// For one that the form only names, and that the machine may not have either.
Ref<Font> InstalledFontLike(Font const& named) {
  // The font of the same name is preferred. Otherwise the substitute keeps at least the bold and
  // italic traits.
  if (Ref<Font> const same = FontCalled(named.Name())) return same;
  SystemFont::Wanted wanted;
  wanted.name = named.Name();
  wanted.isBold = named.IsBold();
  wanted.isItalic = named.IsItalic();
  return MakeFont(SystemFont::Substitute(wanted), FontCreateFlags::EmbedOnSave);
}

// The first made font for a SystemFont is kept in the map and given out for later ones, so fields
// drawn with the same FieldFonts share it. Other fonts, and calls without FieldFonts, get back
// what they gave.
Ref<Font> Shared(Ref<Font> const& font, FieldFonts* fonts) {
  SystemFont* const made = fonts ? SystemFontOf(*font) : nullptr;
  return made ? fonts->made.try_emplace(made, font).first->second : font;
}

class FieldLook {
 public:
  FieldLook(Document& document, QorObj widget);

  QorObj Make(std::optional<Atom> state, FieldFonts* fonts);
  QorObj MakeText(Box const& box);  // of a note

  std::u16string formatted;  // shown in place of its value, if there is any

 private:
  QorObj Entry(Atom key) const { return InheritedEntry(widget_, key); }
  QorObj EntryOfForm(Atom key) const {  // which may say it for all fields
    QorObj const own = Entry(key);
    return IsNull(own) ? GetEntry(form_, key) : own;
  }
  bool Is(FieldFlags flag) const { return flags_ & flag; }
  std::u16string TextOfChoice(std::u16string const& value) const;

  void AddPath(Path path, PaintOp paint, Color const& color, LineStyle const& line = {});
  void AddFrame();
  void AddEdges(bool isRaised);  // within the frame
  void AddText();
  void AddLine(std::u16string const& text, TextAlign align);
  bool AddParagraphs(std::u16string_view text, bool mustFit);
  void AddComb(std::u16string const& text, int cells);
  void AddList();
  void AddMark(FieldFonts* fonts);
  void MarkValue(size_t first);  // the elements from there on
  // In the field's font, with others for what it lacks.
  Lettering Letters(std::u16string_view text) {
    // The font found here stays in font_, so the next text of the same look starts from it.
    if (isForFile_) font_ = FontForNewText(font_, text);
    return Lettering(text, font_, Lettering::Missing::LeaveOut);
  }
  Ref<TextElement> Set(Lettering const& lettering, Box const& box, TextSetting const& setting) {
    Ref<TextElement> const text = lettering.Set(box, setting);
    // Texts without runs are left out, so that an empty content list still means that there is
    // nothing to show.
    if (!text->runs.empty()) content_->elements.push_back(text);
    return text;
  }
  // In sizes.
  static constexpr double kBaseline = 0.37;  // beneath the middle of a field
  static constexpr double kDepth = 0.22;     // of letters, beneath their line
  // Where a line stands in the middle of the box.
  static Box AroundMiddle(Box const& box, double size) {
    // Puts the first line's base 0.37 of the size beneath the middle: in a box from 0 to 20 at
    // size 10, at 6.3. Only the top is moved, as lines are set from there.
    double const top = (box.top + box.bottom) / 2 + (Lettering::kFirstLine - kBaseline) * size;
    return {box.left, box.bottom, box.right, top};
  }

  // The order of these members matters, as they are initialised in it: flags_ is read through
  // widget_, and appearance_ through form_ as well.
  QorObj const widget_, form_, look_;  // "MK"
  uint32_t const flags_;
  DefaultAppearance const appearance_;
  Ref<Font> font_;
  bool isForFile_ = false;  // else the document is only looked at, and stays as it is
  TextSetting setting_;
  Box whole_;      // of the field, turned upright
  Matrix turned_;  // from there to how it stands on the page
  // Widths of the frame line and of the raised or sunken edge within it. AddFrame sets both, and
  // they stay 0 where nothing is drawn.
  double border_ = 0, edges_ = 0;
  Box inner_;  // for the text
  Ref<ElementList> const content_ = MakeRef<ElementList>();
};

FieldLook::FieldLook(Document& document, QorObj widget)
    : widget_(widget),
      form_(GetEntry(document.Store().Catalog(), Names::AcroForm)),
      look_(GetEntry(widget, Names::MK)),
      flags_(static_cast<uint32_t>(GetInteger(Entry(Names::Ff)))),
      appearance_(ReadDefaultAppearance(GetString(EntryOfForm(Names::DA)))) {
  // Without a rectangle the box is empty, and Make gives no look.
  Box const rectangle = ReadBox(GetEntry(widget, Names::Rect)).value_or(Box());
  whole_ = {0, 0, rectangle.Width(), rectangle.Height()};
  int const rotation = GetInteger(GetEntry(look_, Names::R));
  // At 90 or 270 degrees the cosine is 0, and the sides change places: a rectangle of 100 by 20
  // gives an upright box of 20 by 100. The matrix below needs the sides after this swap.
  if (QuarterTurn(rotation).a == 0) std::swap(whole_.right, whole_.top);
  turned_ = QuarterTurn(rotation, whole_.right, whole_.top);
  // A size of 0 asks for a fitting one, which each drawing method picks in its own way.
  setting_.size = appearance_.size;
  setting_.state.fill = DeviceColor(appearance_.color).value_or(Color());
  int const align = GetInteger(EntryOfForm(Names::Q));
  setting_.align = align == 1 ? TextAlign::Center : align == 2 ? TextAlign::Right : TextAlign::Left;
}

// ---- Frames ---------------------------------------------------------------------------------------------------------

void FieldLook::AddPath(Path path, PaintOp paint, Color const& color, LineStyle const& line) {
  auto element = MakeRef<PathElement>();
  element->path = std::move(path);
  element->paint = paint;
  GraphicState& state = element->ChangeState();
  // Both colours are set, so one argument serves for filling and for stroking.
  state.fill = state.stroke = color;
  state.line = line;
  content_->elements.push_back(element);
}

// Lit from the upper left.
void FieldLook::AddEdges(bool isRaised) {
  // Tells Make to keep the text clear of the edges. With a border of 1 in a box of 100 by 20, they
  // lie between the insets 1 and 2. Each of the two shapes covers two sides, meeting at the lower
  // left and upper right corners.
  edges_ = border_;
  Box const outer = whole_.Grown(-border_), inner = whole_.Grown(-2 * border_);
  auto const add = [&](Point corner, Point innerCorner, std::vector<double> const& color) {
    Path path;
    path.MoveTo({outer.left, outer.bottom});
    path.LineTo(corner);
    path.LineTo({outer.right, outer.top});
    path.LineTo({inner.right, inner.top});
    path.LineTo(innerCorner);
    path.LineTo({inner.left, inner.bottom});
    AddPath(std::move(path), PaintOp::Fill, *DeviceColor(color));
  };
  std::vector<double> shade = {0.75};
  // A raised field with an RGB background is shaded in a darker tone of it. Sunken fields, and
  // those with other backgrounds, get plain grey.
  if (std::vector<double> const ground = NumbersOf(GetEntry(look_, Names::BG)); isRaised && ground.size() == 3) {
    shade = {0.75 * ground[0], 0.75 * ground[1], 0.75 * ground[2]};
  }
  add({outer.left, outer.top}, {inner.left, inner.top}, {isRaised ? 1 : 0.5});
  add({outer.right, outer.bottom}, {inner.right, inner.bottom}, shade);
}

void FieldLook::AddFrame() {
  std::optional<Color> const background = DeviceColor(NumbersOf(GetEntry(look_, Names::BG)));
  std::optional<Color> const color = DeviceColor(NumbersOf(GetEntry(look_, Names::BC)));
  QorObj const style = GetEntry(widget_, Names::BS), border = GetEntry(widget_, Names::Border);
  // The style dictionary goes before the older border array, whose third item is the width.
  QorObj const width = IsDictionary(style) ? GetEntry(style, Names::W) : GetItem(border, 2);
  LineStyle line;
  // Make has checked that both sides are positive, so the bounds of the clamp are in order. Half
  // the shorter side is the most that a border can take.
  line.width = IsNull(width) ? 1 : std::clamp(GetDouble(width), 0.0, std::min(whole_.right, whole_.top) / 2);
  Atom const kind = GetName(GetEntry(style, Names::S));
  if (kind == Names::D) {
    std::vector<double> dashes = NumbersOf(GetEntry(style, Names::D));
    line.dashes = MakeDashes(dashes.empty() ? std::vector<double>{3} : std::move(dashes));
  }
  // A border without a colour is not drawn, and must not take room from the text either.
  border_ = color ? line.width : 0;
  bool const isRound = Is(kRadio) && GetName(Entry(Names::FT)) == Names::Btn && SignOf(look_, true) == 'l';
  auto const shape = [&](double inset) {
    Path path;
    Box const box = whole_.Grown(-inset);
    if (!isRound) {
      path.Rectangle(box.left, box.bottom, box.Width(), box.Height());
      return path;
    }
    // The usual factor for drawing a quarter of a circle as one Bézier curve: a radius of 10 gives
    // handles 5.523 long.
    double const radius = std::min(box.Width(), box.Height()) / 2, bow = radius * 0.5523;
    double const x = whole_.right / 2, y = whole_.top / 2;
    path.MoveTo({x + radius, y});
    path.CurveTo({x + radius, y + bow}, {x + bow, y + radius}, {x, y + radius});
    path.CurveTo({x - bow, y + radius}, {x - radius, y + bow}, {x - radius, y});
    path.CurveTo({x - radius, y - bow}, {x - bow, y - radius}, {x, y - radius});
    path.CurveTo({x + bow, y - radius}, {x + radius, y - bow}, {x + radius, y});
    path.Close();
    return path;
  };
  if (background) AddPath(shape(0), PaintOp::Fill, *background);
  // Beyond this line color has a value, since border_ is above 0 only with one.
  if (!(border_ > 0)) return;
  // The line runs half its width above the bottom, so that all of it lies within the box.
  if (kind == Names::U) {
    Path path;
    path.MoveTo({0, border_ / 2});
    path.LineTo({whole_.right, border_ / 2});
    return AddPath(std::move(path), PaintOp::Stroke, *color, line);
  }
  // Border and edge together take two widths on each side. Where four would fill the shorter side,
  // the edges are left out.
  bool const hasRoom = 4 * border_ < std::min(whole_.right, whole_.top);
  if ((kind == Names::B || kind == Names::I) && !isRound && hasRoom) AddEdges(kind == Names::B);
  Path path = shape(border_ / 2);
  // Lines between the cells of a comb field: four cells on a width of 100 give lines at 25, 50 and
  // 75. They join the frame's path and are stroked with it.
  for (int i = 1, cells = CountCells(widget_); i < cells; i++) {
    path.MoveTo({whole_.right * i / cells, 0});
    path.LineTo({whole_.right * i / cells, whole_.top});
  }
  AddPath(std::move(path), PaintOp::Stroke, *color, line);
}

// ---- Texts ----------------------------------------------------------------------------------------------------------

void FieldLook::AddLine(std::u16string const& text, TextAlign align) {
  Lettering const lettering = Letters(text);
  TextSetting setting = setting_;
  setting.align = align;
  setting.isWrapped = false;
  double const width = lettering.Extent(1).x;
  Box box = inner_;
  // The margin shrinks to the frame plus a sixteenth of the room inside it, if that is less. At a
  // width of 10 and a border of 1 it goes from 2 to 1.5, which leaves 7 for the text and not 6.
  if (width * setting.size > box.Width()) {  // fields for a cross have no room for margins
    double const frame = border_ + edges_, inset = std::min(box.left, frame + (whole_.right - 2 * frame) / 16);
    box.left = inset, box.right = whole_.right - inset;
  }
  // The largest size at which the line fits, as width was measured at size 1. Text without width
  // fits at any size.
  double const fitting = width > 0 ? box.Width() / width : HUGE_VAL;
  // An automatic size is 0.67 of the height, or less if the text needs it, but 4 is the least that
  // length alone leads to: height 20 gives 13.4, 9 if only 9 fits, and 4 if only 2 fits. A given
  // size of 12 becomes 8 if 8 fits, but stays 12 if only 3 does.
  if (!(setting.size > 0)) {
    constexpr double kOfHeight = 0.67, kLeast = 4;
    setting.size = std::min(kOfHeight * whole_.Height(), std::max(fitting, kLeast));
  } else if (fitting > kLegible) {
    setting.size = std::min(setting.size, fitting);
  }
  // True if letters hanging below the line would leave the box: at size 12 below a height of
  // 14.16.
  if (double const height = whole_.Height(); height < 2 * (kBaseline + kDepth) * setting.size && width > 0) {
    // Low fields would cut off accents, and what hangs below the line.
    double const highest = height / (Lettering::kFirstLine + lettering.Overshoot(1, HUGE_VAL) + kDepth);
    if (highest > kLegible) {
      setting.size = std::min(setting.size, highest);
      // How far the letters' depth would reach below the box. Moving the box up by this much lets
      // them end at its bottom: 0.08 for size 12 in a height of 14.
      double const lift = std::max((kBaseline + kDepth) * setting.size - height / 2, 0.0);
      box.bottom += lift, box.top += lift;
    }
  }
  // The text is still too long, so it is aligned to where reading begins. An odd lowest level
  // means that all of it runs from the right.
  if (setting.size > fitting) {
    std::vector<uint8_t> const levels = DirectionLevels(text);
    bool const isFromRight = !levels.empty() && *std::min_element(levels.begin(), levels.end()) % 2;
    setting.align = isFromRight ? TextAlign::Right : TextAlign::Left;
  }
  Set(lettering, AroundMiddle(box, setting.size), setting);
}

// Answers whether it has: what must fit is not cut off.
bool FieldLook::AddParagraphs(std::u16string_view text, bool mustFit) {
  while (!text.empty() && (text.back() == ' ' || text.back() == '\r' || text.back() == '\n')) text.remove_suffix(1);
  // The blanks and line ends at the end are gone by now, so they neither count as height nor make
  // the letters smaller.
  Lettering const lettering = Letters(text);
  TextSetting setting = setting_;
  Box box = inner_;
  box.top -= 2;  // as others have it
  constexpr double kLeast = 4, kMost = 12, kBeneathBase = Lettering::kLineHeight - Lettering::kFirstLine;
  bool const isFixed = setting.size > 0;
  // A given size may shrink to 5, but does not grow. An automatic one lies between 4 and 12.
  double const least = isFixed ? kLegible : kLeast, most = isFixed ? setting.size : kMost;
  if (!isFixed) setting.size = lettering.LargestSize(box, least, most);
  double const height = lettering.Extent(setting.size, box.Width()).y, line = Lettering::kLineHeight * setting.size;
  // The space beneath the last base line may hang out of the box. A single line is left alone
  // unless it must fit, as a smaller size is sought for the sake of more lines.
  if ((mustFit || height > 1.5 * line) && height - kBeneathBase * setting.size > box.Height()) {
    // The second try gives up the margins above and below, and uses all the height within the
    // frame.
    Box const all = {box.left, border_ + edges_, box.right, whole_.top - border_ - edges_};
    double const size = lettering.LargestSize(all, least, most);
    if (size > least) {
      setting.size = size;
      // The height down to the last base line, plus the depth of its letters. The top rises until
      // this much fits above the frame, but is not lowered.
      double const needed = lettering.Extent(size, box.Width()).y - (kBeneathBase - kDepth) * size;
      box.top = std::max(box.top, all.bottom + needed);
    } else if (mustFit) {
      // Nothing has been added yet, so AddText can still go another way.
      return false;
    }
  }
  Set(lettering, box, setting);
  return true;
}

// Each letter in a cell of its own, with its marks.
void FieldLook::AddComb(std::u16string const& text, int cells) {
  double const width = whole_.Width() / cells;
  // Limited by the cell as well as by the height: 20 high with cells 10 wide gives 12, not 13.4.
  if (!(setting_.size > 0)) setting_.size = std::min(0.67 * whole_.Height(), width * 1.2);
  struct Letter {
    std::u16string_view text;
    uint8_t level;
  };
  std::vector<uint8_t> const levels = DirectionLevels(text);
  std::vector<Letter> letters;
  // Splits the text into letters with the marks before and after them, so that "e" with a
  // combining accent takes one cell. What goes beyond the last cell is not shown.
  for (size_t begin = 0; begin < text.size() && letters.size() < static_cast<size_t>(cells);) {
    size_t end = begin;
    auto const skipMarks = [&] {
      while (end < text.size() && IsMark(text[end])) end++;
    };
    skipMarks();  // those of direction stand before a letter, too
    uint8_t const level = levels.empty() || end == text.size() ? 0 : levels[end];
    // Characters from 0x10000 on take two units, which must stay together.
    if (end < text.size()) end += CharacterAt(text, end) < 0x10000 ? 1 : 2;
    skipMarks();
    letters.push_back({std::u16string_view(text).substr(begin, end - begin), level});
    begin = end;
  }
  // From reading order into the order of the cells, so that text from the right comes out
  // properly.
  OrderFromLeft(letters);
  auto const count = static_cast<int>(letters.size());
  // The alignment picks the first cell: three letters in eight cells start at 2 when centred, at 5
  // from the right, else at 0. Within its cell each letter is centred.
  int const first = setting_.align == TextAlign::Center  ? (cells - count) / 2
                    : setting_.align == TextAlign::Right ? cells - count
                                                         : 0;
  TextSetting setting = setting_;
  setting.align = TextAlign::Center;
  setting.isWrapped = false;
  for (int i = 0; i < count; i++) {
    Box const cell{(first + i) * width, 0, (first + i + 1) * width, whole_.top};
    Set(Letters(letters[i].text), AroundMiddle(cell, setting.size), setting);
  }
}

void FieldLook::AddText() {
  std::u16string text = formatted.empty() ? ReadText(ValueOf(widget_)) : formatted;
  // The stars take the place of the text before anything is drawn, so only its length gets into
  // the look.
  if (Is(kPassword)) text.assign(text.size(), u'*');
  if (text.empty()) return;
  auto const isLineEnd = [](char16_t unit) {  // word processors have more of them than "\r" and "\n"
    return unit == '\v' || unit == '\f' || unit == 0x85 || unit == 0x2028 || unit == 0x2029;
  };
  std::replace_if(text.begin(), text.end(), isLineEnd, u'\n');
  // Paragraphs keep their line ends, while a single line or a comb gets blanks in place of control
  // characters.
  std::u16string line = text;
  std::replace_if(
      line.begin(), line.end(), [](char16_t unit) { return unit < ' '; }, u' ');
  if (Is(kMultiline)) {
    // What does not fit in one way may in the other.
    bool const isLow = inner_.Height() - 2 < Lettering::kLineHeight * (setting_.size > 0 ? setting_.size : 8);
    auto const fitsLine = [&] { return Letters(line).Extent(kLegible).x <= inner_.Width(); };
    // Paragraphs come first if all of the text fits, except in a low field where one line is
    // enough. Failing that, a high field whose text is too long for a line shows cut paragraphs.
    // The rest goes on to cells or a single line.
    if ((!isLow || !fitsLine()) && AddParagraphs(text, true)) return;
    if (!isLow && !fitsLine()) return static_cast<void>(AddParagraphs(text, false));
  }
  if (int const cells = CountCells(widget_)) return AddComb(ForCells(line, cells), cells);
  AddLine(line, setting_.align);
}

// ---- Choices --------------------------------------------------------------------------------------------------------

std::u16string FieldLook::TextOfChoice(std::u16string const& value) const {
  for (Choice const& choice : ChoicesOf(widget_)) {
    if (choice.value == value) return choice.text;
  }
  // A combo box may hold text that is none of its choices. It is shown as it is.
  return value;
}

void FieldLook::AddList() {
  if (!(setting_.size > 0)) setting_.size = 12;
  constexpr int32_t kMostChosen = 10000;
  std::vector<std::u16string> given;
  QorObj const value = ValueOf(widget_);
  // The value may be one string or an array of them, and both end up in the same list.
  if (!IsNull(value) && !IsArray(value)) given.push_back(ReadText(value));
  for (int32_t i = 0; i < std::min(CountItems(value), kMostChosen); i++) given.push_back(ReadText(GetItem(value, i)));
  // Turns shown texts into the values of their choices, since isChosen compares values alone.
  given = ValuesOfChoices(widget_, std::move(given));
  std::unordered_set<std::u16string> chosen(given.begin(), given.end());
  std::vector<Choice> const choices = ChoicesOf(widget_);
  // Some programs tell their places alone.
  QorObj const places = IsNull(value) ? Entry(MakeAtom("I")) : QorObj();
  for (int32_t i = 0; i < std::min(CountItems(places), kMostChosen); i++) {
    // A negative place becomes a huge number here, and fails the test below like others out of
    // range.
    auto const place = static_cast<size_t>(GetInteger(GetItem(places, i)));
    if (place < choices.size()) chosen.insert(choices[place].value);
  }
  auto const isChosen = [&chosen](Choice const& choice) { return chosen.count(choice.value) != 0; };
  double const height = Lettering::kLineHeight * setting_.size;
  // A line counts if at least half of it is in view, as in the loop below: 50 high with lines of
  // 14 gives 4.
  auto const seen = static_cast<int>(std::clamp(inner_.Height() / height + 0.5, 1.0, 1.0 * kMostChosen));
  auto first = std::max(GetInteger(Entry(Names::TI)), 0);
  if (auto const found = std::find_if(choices.begin(), choices.end(), isChosen); found != choices.end()) {
    auto const place = static_cast<int>(found - choices.begin());
    // Scrolls no further than needed to bring the first chosen line into view: with 4 lines seen,
    // a start at 0 and the choice at place 9, the list starts at 6.
    first = std::clamp(first, std::max(place - seen + 1, 0), place);
  }
  Box line = inner_;
  for (size_t i = first; i < choices.size(); i++) {
    if (line.top - height / 2 < inner_.bottom) break;
    if (isChosen(choices[i])) {
      constexpr double kChosen[] = {0.6, 0.757, 0.855};  // as most viewers show it
      Path path;
      double const inset = border_ + edges_;
      // The bar reaches to the frame on both sides, beyond the margins of the text. It is added
      // before the text, which would otherwise be covered.
      path.Rectangle(inset, line.top - height, whole_.right - 2 * inset, height);
      AddPath(std::move(path), PaintOp::Fill, Color(ColorSpace::Device(3), kChosen, 3));
    }
    TextSetting setting = setting_;
    setting.isWrapped = false;
    Set(Letters(choices[i].text), line, setting);
    line.top -= height;
  }
}

// ---- Buttons --------------------------------------------------------------------------------------------------------

// The sign of a box or button that is on.
void FieldLook::AddMark(FieldFonts* fonts) {
  // The code leads to a glyph name and this to a character, since Lettering takes text and not
  // codes.
  std::string_view const name = EncodingOf(GlyphEncoding::ZapfDingbats)[SignOf(look_, Is(kRadio))];
  Lettering const lettering(TextOfGlyphName(name, NamesOf::ZapfDingbats), Shared(FontCalled("ZapfDingbats"), fonts),
                            Lettering::Missing::LeaveOut);
  TextSetting setting = setting_;
  setting.isWrapped = false;
  double const room = std::min(whole_.right, whole_.top) - 2 * border_;
  if (!(setting.size > 0)) setting.size = room * (Is(kRadio) ? 0.7 : 0.9);
  // Signs differ in height, and stand in the middle all the same.
  Ref<TextElement> const text = lettering.Set({0, 0, 0, 0}, setting);
  if (text->runs.empty()) return;
  // The text was set at the origin just to be measured. The bounds of its outlines then give the
  // move to the middle: drawn from 2 to 10 in a width of 20, it moves by 4 and lies from 6 to 14.
  Box drawn = Box::Empty();
  text->runs[0]->Show([&](ShownText const& shown) {
    shown.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      Font const& font = *shown.state.text.font;
      if (Path const* const outline = font.OutlineOf(font.GlyphOf(code))) drawn.Add(Bounds(*outline, glyph));
    });
  });
  // Without outlines there are no bounds to centre, and the sign is left out.
  if (drawn.IsEmpty()) return;
  text->SetMatrix(text->GetMatrix() * Matrix::Move((whole_.right - drawn.left - drawn.right) / 2,
                                                   (whole_.top - drawn.top - drawn.bottom) / 2));
  content_->elements.push_back(text);
}

// As other programs do, so that it can be told from the text around it, also once the look has become content.
void FieldLook::MarkValue(size_t first) {
  // The frame stays outside the container. If nothing was added after it, the container is empty,
  // but still marks where the value belongs.
  auto const value = MakeRef<ContainerElement>(ElementType::Container);
  value->tag = Names::Tx;
  auto& elements = content_->elements;
  for (size_t i = first; i < elements.size(); i++) value->content->elements.push_back(elements[i]);
  elements.erase(elements.begin() + static_cast<ptrdiff_t>(first), elements.end());
  elements.push_back(value);
}

QorObj FieldLook::Make(std::optional<Atom> state, FieldFonts* fonts) {
  // Without FieldFonts the look is only for viewing, and Letters leaves the font alone.
  isForFile_ = fonts;
  Atom const type = GetName(Entry(Names::FT));
  bool const isButton = type == Names::Btn;
  // Other kinds of fields, and boxes without an area, get no look. AddFrame relies on both sides
  // being positive.
  if ((type != Names::Tx && type != Names::Ch && !isButton) || !(whole_.right > 0) || !(whole_.top > 0)) return {};
  AddFrame();
  // The number of elements in the frame, from where MarkValue takes over. AddFrame must run first,
  // also because the margins below depend on what it sets.
  size_t const frame = content_->elements.size();
  // At least 2 on each side, or twice the border. Raised or sunken edges add to this at the left
  // and right only: with a border of 1 the text starts at 4.
  inner_ = whole_.Grown(-std::max(2 * border_, 2.0));
  inner_.left += 2 * edges_;
  inner_.right -= 2 * edges_;
  if (isButton && !Is(kPushButton)) {
    // A state that is passed in goes before the widget's own. When off, a box or radio button
    // shows just its frame.
    if (state.value_or(StateOf(widget_)) != Names::Off) AddMark(fonts);
  } else {
    // Programs leave old fonts at fields, which lack accents.
    font_ = FontCalled(appearance_.font, {GetEntry(form_, Names::DR), Entry(Names::DR)});
    // Must come before the call of Shared, so that it is the replacement that the fields have in
    // common.
    if (fonts && fonts->areEmbedded && !font_->IsEmbedded()) font_ = InstalledFontLike(*font_);
    font_ = Shared(font_, fonts);
    if (isButton) {
      AddLine(ReadText(GetEntry(look_, Names::CA)), TextAlign::Center);
    } else if (type == Names::Tx) {
      AddText();
    } else if (Is(kCombo)) {
      AddLine(TextOfChoice(ReadText(ValueOf(widget_))), setting_.align);
    } else {
      AddList();
    }
  }
  if (content_->elements.empty()) return {};
  if (!isButton) MarkValue(frame);
  return NewForm(Document::Temporary(), *content_, whole_, turned_);
}

// Takes its size from the given box, not from the annotation's rectangle. There is no frame, so
// the text gets the whole box, and what does not fit is cut off.
QorObj FieldLook::MakeText(Box const& box) {
  inner_ = whole_ = {0, 0, box.Width(), box.Height()};
  if (!(whole_.right > 0) || !(whole_.top > 0)) return {};
  font_ = FontCalled(appearance_.font, {GetEntry(form_, Names::DR)});
  AddParagraphs(ReadText(GetEntry(widget_, Names::Contents)), false);
  return content_->elements.empty() ? QorObj() : NewForm(Document::Temporary(), *content_, whole_, turned_);
}

}  // namespace

std::vector<std::u16string> ValuesOfChoices(QorObj field, std::vector<std::u16string> given) {
  std::unordered_map<std::u16string, std::u16string> values;
  std::vector<Choice> const choices = ChoicesOf(field);
  // Values are entered before texts, and emplace keeps the first entry. With the choices 1 shown
  // as "2" and 2 shown as "3", a given "2" therefore means the value 2.
  for (Choice const& choice : choices) values.emplace(choice.value, choice.value);
  for (Choice const& choice : choices) values.emplace(choice.text, choice.value);
  for (std::u16string& one : given) {
    auto known = values.find(one);
    // Databases fill up their columns with blanks.
    if (known == values.end()) known = values.find(one.substr(0, one.find_last_not_of(u' ') + 1));
    // A text of blanks alone is cut to nothing above, and must not pick a choice with an empty
    // name. What matches no choice is returned unchanged.
    if (known != values.end() && !known->first.empty()) one = known->second;
  }
  return given;
}

QorObj MakeFreeTextLook(Document& document, QorObj annotation, Box const& box) {
  ShowTemporarilyFor(document.Store().Handle());
  return FieldLook(document, annotation).MakeText(box);
}

QorObj MakeFieldLook(Document& document, QorObj widget, std::optional<Atom> state, FieldFonts* fonts) {
  if (GetName(GetEntry(widget, Names::Subtype)) != Names::Widget) return {};
  ShowTemporarilyFor(document.Store().Handle());
  return FieldLook(document, widget).Make(state, fonts);
}

// Only text fields show the given text. An empty one counts as none, and the field's value is
// drawn.
QorObj MakeFieldLook(Document& document, QorObj widget, std::u16string text, FieldFonts* fonts) {
  ShowTemporarilyFor(document.Store().Handle());
  FieldLook look(document, widget);
  look.formatted = std::move(text);
  return look.Make({}, fonts);
}
