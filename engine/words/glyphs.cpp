#include "engine/words/glyphs.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "engine/base/names.h"
#include "engine/content/inner_content.h"
#include "engine/content/interpreter.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/form_fields.h"
#include "engine/words/actual_text.h"
#include "engine/words/structure_order.h"
#include "engine/words/syllables.h"

namespace {

constexpr size_t kMostGlyphs = size_t{1} << 25;

Point Unit(Point p) {
  double const length = std::hypot(p.x, p.y);
  return {p.x / length, p.y / length};
}

// ---- Cells of fields ------------------------------------------------------------------------------------------------

double StepBetween(Glyph const& last, Glyph const& next) { return (next.start + next.end - last.start - last.end) / 2; }

// Fields may have a cell for each character, which is as wide as that; 0: they have none.
void JoinCells(PageGlyphs& page, size_t first, double cell) {
  for (size_t i = first + 1; i < page.glyphs.size(); i++) {
    Glyph &last = page.glyphs[i - 1], &next = page.glyphs[i];
    double const step = StepBetween(last, next);
    if (!(step > 0 && step < 1.5 * cell)) continue;
    last.next = next.start;
    last.goesOn = true;
  }
}

double CellOf(PageGlyphs const& page, size_t first, QorObj field) {
  int const cells = CountCells(field);
  if (!cells || first == page.glyphs.size()) return 0;
  Box const box = ReadBox(GetEntry(field, Names::Rect)).value_or(Box());
  Point const along = page.directions[page.looks[page.glyphs[first].look].direction].along;
  return (std::abs(along.x) * box.Width() + std::abs(along.y) * box.Height()) / cells;
}

// Of a field that has become content: its characters stand at equal distances, however wide they are.
double CellOf(PageGlyphs const& page, size_t first) {
  double cell = HUGE_VAL;
  for (size_t i = first + 1; i < page.glyphs.size(); i++) {
    cell = std::min(cell, StepBetween(page.glyphs[i - 1], page.glyphs[i]));
  }
  for (size_t i = first + 1; i < page.glyphs.size(); i++) {
    double const cells = StepBetween(page.glyphs[i - 1], page.glyphs[i]) / cell;
    if (!(cell > 0) || std::abs(cells - std::round(cells)) > 0.1) return 0;
  }
  return cell;
}

class GlyphCollector : public Sink {
 public:
  GlyphCollector(Document& document, WordOptions const& options, Box const& pageBox, PageGlyphs& page)
      : fonts_(document.Part<WordFonts>()), options_(options), pageBox_(pageBox), page_(page) {}

  unsigned Wishes() const override { return kPainted | kClips | kInner; }
  void TakeText(ShownText const& shown) override;
  bool BeginForm(PlacedForm const& form) override;
  void EndForm(PlacedForm const&) override { owners_.pop_back(); }
  // Some programs paint headings in several colors through a mask that has their letters.
  bool BeginInner(InnerContent const& inner) override {
    return inner.kind == InnerContent::Mask &&
           masks_.emplace(inner.stream.value, SpellMatrix(inner.state.matrix)).second;
  }
  void BeginMarkedContent(MarkedContent const& marked) override;
  void EndMarkedContent(Range) override;

  void BeginPage(QorObj page) { owners_.push_back(page); }
  void NumberTagged(StructureOrder& order);
  void FitRecognisedWords();
  void ReadSyllables();

 private:
  void NoteRecognised(size_t first);
  // False for text that cannot be seen, such as flat one.
  bool Prepare(ShownText const& shown);
  uint16_t DirectionFor(Point along, Point up);
  void DropWordsOffPage(size_t first);
  void SpreadOverBlanks(size_t first);
  void SpreadTo(float end, float factor, size_t first, size_t last);
  // The matrix leads from the glyph's space to its line.
  Box InkOf(Font const& font, FontCode code, Matrix const& matrix, Glyph const& glyph) const;

  WordFonts& fonts_;
  WordOptions const& options_;
  Box const pageBox_;
  PageGlyphs& page_;
  struct Visible {
    float left, bottom, right, top;
  };
  std::vector<Visible> visible_;  // for each direction, measured along and up: what lies outside is off the page

  // What the looks were made of, since text mostly goes back to one of the last.
  struct Origin {
    Matrix matrix;
    WordFont* font;
  };
  std::vector<Origin> origins_;
  uint32_t look_ = 0;  // that of the text being taken

  struct Tag {
    uint32_t glyph;  // the first one that belongs to it
    QorObj owner;    // the page or form in whose content it stands
    int32_t number;  // by which the structure knows it; -1: none
  };
  struct Mark {
    size_t firstGlyph;
    std::optional<std::u16string> actualText;
    Tag around;
    bool isValue;  // of a field that has become content
  };
  std::vector<Mark> marks_;
  std::vector<QorObj> owners_;
  std::set<std::pair<uint64_t, std::string>> masks_;  // that were read, with their places
  Tag tag_{0, {}, -1};                                // that of the next glyph
  std::vector<Tag> tags_;                             // where they change
  int replacing_ = 0;                                 // marks with an "ActualText"
  struct String {
    size_t begin, end;  // glyphs
    bool isOne;         // and not several that go on from each other
  };
  std::vector<String> recognised_;  // text that nobody sees, as it was drawn
};

uint16_t GlyphCollector::DirectionFor(Point along, Point up) {
  constexpr double kSame = 0.003;  // radians: a line as wide as a page rises by less than a letter
  for (size_t i = 0; i < page_.directions.size(); i++) {
    Direction const& known = page_.directions[i];
    Point const turn = known.along - along;
    if (std::abs(turn.x) < kSame && std::abs(turn.y) < kSame && known.Up(up) > 0) return static_cast<uint16_t>(i);
  }
  constexpr size_t kMostDirections = 4096;
  if (page_.directions.size() == kMostDirections) return 0;
  Direction const direction{along, up};
  page_.directions.push_back(direction);
  Box visible = Box::Empty();
  for (Point const corner : {Point{pageBox_.left, pageBox_.bottom}, Point{pageBox_.left, pageBox_.top},
                             Point{pageBox_.right, pageBox_.bottom}, Point{pageBox_.right, pageBox_.top}}) {
    visible.Add(Point{direction.Along(corner), direction.Up(corner)});
  }
  visible_.push_back({static_cast<float>(visible.left), static_cast<float>(visible.bottom),
                      static_cast<float>(visible.right), static_cast<float>(visible.top)});
  return static_cast<uint16_t>(page_.directions.size() - 1);
}

bool GlyphCollector::Prepare(ShownText const& shown) {
  GraphicState const& state = shown.state;
  TextState const& text = state.text;
  Matrix matrix = Matrix{text.size * text.scale, 0, 0, text.size, 0, 0} * shown.matrix;
  matrix.e = matrix.f = 0;
  bool const isInvisible = text.mode == TextRenderMode::Invisible;
  constexpr size_t kLast = 8;
  for (size_t i = origins_.size(); i > 0 && i + kLast > origins_.size(); i--) {
    GlyphLook const& known = page_.looks[i - 1];
    if (known.font == text.font && matrix == origins_[i - 1].matrix && known.isInvisible == isInvisible &&
        known.fill == state.fill) {
      look_ = static_cast<uint32_t>(i - 1);
      return true;
    }
  }

  WordFont& font = fonts_.Of(text.font, options_);
  bool const isVertical = font.isVertical;
  Matrix const upright = text.font->UprightBefore(matrix) * matrix;
  Point const right{matrix.a, matrix.b}, up{upright.c, upright.d};
  Point const along = isVertical ? up * -1 : right, across = isVertical ? right : up;
  double const determinant = std::abs(matrix.Determinant());
  if (!(determinant > 1e-12) || !std::isfinite(determinant)) return false;
  Point const unit = Unit(along);
  Point side{-unit.y, unit.x};
  double size = side.x * across.x + side.y * across.y;
  if (size < 0) side = side * -1, size = -size;  // mirrored

  GlyphLook look;
  look.font = text.font;
  look.fill = state.fill;
  look.size = static_cast<float>(size * font.em);
  look.ascent = static_cast<float>(size * font.AscentIn(isInvisible));
  look.descent = static_cast<float>(size * font.descent);
  if (isInvisible && !isVertical) {
    constexpr float kLowest = -0.3F;
    look.descent = std::min(look.descent, kLowest * look.size);
  }
  look.direction = DirectionFor(unit, side);
  look.isInvisible = isInvisible;
  look_ = static_cast<uint32_t>(page_.looks.size());
  page_.looks.push_back(std::move(look));
  origins_.push_back({matrix, &font});
  return true;
}

// Blanks draw nothing, and take the place of a letter.
Box GlyphCollector::InkOf(Font const& font, FontCode code, Matrix const& matrix, Glyph const& glyph) const {
  GlyphLook const& look = page_.looks[glyph.look];
  Box ink{glyph.start, glyph.base + look.descent, glyph.end, glyph.base + look.ascent};
  Path const* const outline = font.Type() == FontKind::Type3 ? nullptr : font.OutlineOf(font.GlyphOf(code));
  if (!outline) return ink;
  return Bounds(*outline, Matrix::Scale(font.StretchOf(code), 1) * matrix);
}

void GlyphCollector::TakeText(ShownText const& shown) {
  TextState const& text = shown.state.text;
  if (options_.noTextRenderMode3 && text.mode == TextRenderMode::Invisible) return;
  if (page_.glyphs.size() > kMostGlyphs || !Prepare(shown)) return;
  GlyphLook const& look = page_.looks[look_];
  WordFont& font = *origins_[look_].font;
  Visible const visible = visible_[look.direction];
  float const lowest = visible.bottom - look.ascent, highest = visible.top - look.descent;  // places for its base
  Matrix const toLine = shown.matrix * page_.directions[look.direction].ToLine();
  Clip const& clip = shown.state.clip;
  Box const window = clip ? clip->box.Transformed(page_.directions[look.direction].ToLine()) : Box();
  if (page_.windows.empty() || page_.windows.back().box != window) {
    page_.windows.push_back({static_cast<uint32_t>(page_.glyphs.size()), window});
  }
  bool const isVertical = font.isVertical, staysThere = text.font->IsVertical() && !isVertical,
             isCell = window.Width() > 1.5 * look.size;  // not around one letter
  auto const spacing = [&](double space) {
    return toLine.Direction(isVertical ? Point{0, space} : Point{space * text.scale, 0}).x;
  };
  double const characterSpacing = spacing(text.characterSpacing), wordSpacing = spacing(text.wordSpacing);
  Matrix const size{text.size * text.scale, 0, 0, text.size, 0, 0};
  size_t const first = page_.glyphs.size();
  bool hasOutside = false;

  shown.ForEachPlace([&](FontCode code, Point origin, Point advance) {
    WordFont::Character const& character = font.CharacterOf(code);
    Point const place = toLine(isVertical ? origin + size(text.font->VerticalOf(code).origin) : origin);
    Point const step = staysThere ? size(Point{text.font->WidthOf(code), 0}) : advance;
    double const next = place.x + toLine.Direction(step).x;
    double const room = character.room && !isVertical ? toLine.Direction(size(Point{character.room, 0})).x : 0,
                 end = next - room - characterSpacing - (Font::IsBlank(code) ? wordSpacing : 0);
    auto const start = static_cast<float>(std::min(place.x, end)), right = static_cast<float>(std::max(place.x, end));
    auto const base = static_cast<float>(place.y) - (isVertical ? (look.ascent + look.descent) / 2 : 0);
    if (!(base >= lowest && base <= highest)) return;
    bool const isOutside = !(right >= visible.left && start <= visible.right);
    hasOutside = hasOutside || isOutside;
    Glyph& glyph = page_.glyphs.emplace_back();  // filled in its place, which takes half the time
    glyph.start = start;
    glyph.end = right;
    glyph.next = static_cast<float>(next);
    glyph.base = base;
    glyph.text = character.text;
    glyph.look = look_;
    glyph.length = character.length;
    glyph.kind = character.kind;
    if (glyph.kind == CharacterKind::Combining && glyph.length && IsJoiner(*glyph.text)) glyph.end = glyph.start;
    if (clip && !isVertical) {
      float const little = 0.05F * look.size;
      glyph.isCutOff = IsCutOff({start, base, right, base + look.ascent / 2}, window);
      glyph.isCutBefore = isCell && start < window.left - little;
      glyph.isCutBehind = isCell && right > window.right + little;
    }
    glyph.isCutOff = glyph.isCutOff || isOutside;
    page_.Note(glyph.kind);
    if (!options_.preciseQuad) return;
    page_.inks.push_back(InkOf(*text.font, code, size * Matrix::Move(origin.x, origin.y) * toLine, glyph));
  });
  if (hasOutside) DropWordsOffPage(first);
  if (font.isShapeless) SpreadOverBlanks(first);
  bool const isRecognised = look.isInvisible && !isVertical && !replacing_ && first < page_.glyphs.size();
  if (isRecognised) NoteRecognised(first);
}

void GlyphCollector::NoteRecognised(size_t first) {
  // A word may be drawn in parts, such as letters of another font, or those that are paler in the picture. Programs
  // that fit the spacing to the picture take it back for the last letter of a word.
  auto const goesOnFrom = [this](Glyph const& last, Glyph const& next) {
    float const size = page_.looks[look_].size, same = 0.02F * size, step = std::abs(next.start - last.next);
    bool const isWithin = std::abs(last.next - last.end) > same || last.kind == CharacterKind::Blank ||
                          next.kind == CharacterKind::Blank,
               isPaler = !(page_.LookOf(last).fill == page_.looks[look_].fill);
    float const most = isPaler ? 0.12F * size : isWithin ? same : 0.002F * size;
    return step < most && std::abs(next.base - last.base) < same;
  };
  bool const goesOn = !recognised_.empty() && recognised_.back().end == first &&
                      goesOnFrom(page_.glyphs[first - 1], page_.glyphs[first]);
  if (goesOn) {
    recognised_.back().end = page_.glyphs.size();
    recognised_.back().isOne = false;
  } else {
    recognised_.push_back({first, page_.glyphs.size(), true});
  }
}

// Some programs that recognise text draw each word at its place, but in a font that is too wide, and no blanks: words
// would reach over those behind them. Others give most of what they draw a width of its own, so that it has the right
// one: what reaches over the next one there is a part of a word.
void GlyphCollector::FitRecognisedWords() {
  constexpr float kBlank = 0.2F, kNoGap = 0.12F;  // ems
  struct Fit {
    String word;
    float width;  // that there is room for
  };
  std::vector<Fit> fits;
  size_t words = 0, joined = 0;                   // those of several letters, and those of them that meet the next one
  size_t letters = 0, blanks = 0, stretched = 0;  // the last ones otherwise than the next one
  auto const stretchOf = [this](Glyph const& glyph) {
    Matrix const& matrix = origins_[glyph.look].matrix;
    return std::hypot(matrix.a, matrix.b) / std::hypot(matrix.c, matrix.d);
  };
  auto const hasBlank = [this](String const& word) {
    return std::any_of(page_.glyphs.begin() + word.begin, page_.glyphs.begin() + word.end,
                       [](Glyph const& glyph) { return glyph.kind == CharacterKind::Blank; });
  };
  for (size_t i = 1; i < recognised_.size(); i++) {
    String const word = recognised_[i - 1];
    Glyph const &first = page_.glyphs[word.begin], &last = page_.glyphs[word.end - 1],
                &next = page_.glyphs[recognised_[i].begin];
    GlyphLook const& look = page_.looks[first.look];
    float const room = next.start - first.start, width = last.next - first.start;
    blanks += next.kind == CharacterKind::Blank || hasBlank(word);
    stretched += std::abs(stretchOf(next) / stretchOf(first) - 1) > 0.01;
    bool const isOnLine = look.direction == page_.looks[next.look].direction && room > 0 && width > 0 &&
                          std::abs(next.base - first.base) < look.size / 3;
    if (!isOnLine) continue;
    size_t const length = word.end - word.begin;
    (length > 1 ? words : letters)++;
    joined += length > 1 && width > room - kNoGap * look.size;
    float const fitting = room - std::min(kBlank * look.size, room / static_cast<float>(length + 1));
    if (width > fitting && word.isOne) fits.push_back({word, fitting});
  }
  // Handwriting is recognised in single letters, which are parts of words.
  if (joined == 0 || joined * 10 < words || letters * 2 > words || blanks * 10 > recognised_.size()) return;
  if (stretched * 3 > recognised_.size()) return;
  for (auto const& [word, width] : fits) {
    float const start = page_.glyphs[word.begin].start, factor = width / (page_.glyphs[word.end - 1].next - start);
    auto const fit = [&](auto& place) { place = start + (place - start) * factor; };
    Direction const& direction = page_.directions[page_.looks[page_.glyphs[word.begin].look].direction];
    page_.narrowed.push_back({direction.At(start, page_.glyphs[word.begin].base), direction.along, factor});
    for (size_t i = word.begin; i < word.end; i++) {
      Glyph& glyph = page_.glyphs[i];
      fit(glyph.start);
      fit(glyph.end);
      fit(glyph.next);
      if (!options_.preciseQuad) continue;
      fit(page_.inks[i].left);
      fit(page_.inks[i].right);
    }
  }
}

// Words that begin or end beside the page stay whole, as do long values of fields at its edge.
void GlyphCollector::DropWordsOffPage(size_t first) {
  constexpr float kGap = 0.13F;  // ems
  std::vector<Glyph>& glyphs = page_.glyphs;
  Visible const& visible = visible_[page_.looks[look_].direction];
  auto const isOfWord = [&](size_t i) {  // that the glyph before belongs to
    Glyph const &last = glyphs[i - 1], &next = glyphs[i];
    return last.kind != CharacterKind::Blank && next.kind != CharacterKind::Blank &&
           std::max(next.start - last.end, last.start - next.end) < kGap * page_.looks[look_].size;
  };
  size_t kept = first;
  for (size_t begin = first, end; begin < glyphs.size(); begin = end) {
    end = begin + 1;
    while (end < glyphs.size() && isOfWord(end)) end++;
    bool const isSeen = std::any_of(glyphs.begin() + begin, glyphs.begin() + end, [&](Glyph const& glyph) {
      return glyph.end >= visible.left && glyph.start <= visible.right;
    });
    for (size_t i = begin; i < end && isSeen; i++, kept++) {
      glyphs[kept] = glyphs[i];
      if (options_.preciseQuad) page_.inks[kept] = page_.inks[i];
    }
  }
  glyphs.resize(kept);
  if (options_.preciseQuad) page_.inks.resize(kept);
}

// A widespread program for recognising text gives each word, with a blank behind it, the width that the word has in the
// picture without one. The last letter would lie beside its place.
void GlyphCollector::SpreadOverBlanks(size_t first) {
  std::vector<Glyph>& glyphs = page_.glyphs;
  for (size_t blank = first; blank < glyphs.size(); blank++) {
    if (glyphs[blank].kind != CharacterKind::Blank) continue;
    float const start = glyphs[first].start, end = glyphs[blank].end, width = glyphs[blank].start - start;
    float const next = blank + 1 < glyphs.size() ? glyphs[blank + 1].start : HUGE_VALF;
    bool const isGap = next - end < (end - glyphs[blank].start) / 4;  // before the next word
    if (width > 0 && !isGap) SpreadTo(end, (end - start) / width, first, blank);
    first = blank + 1;
  }
}

void GlyphCollector::SpreadTo(float end, float factor, size_t first, size_t last) {
  float const start = page_.glyphs[first].start;
  auto const spread = [&](auto place) { return std::min<float>(start + (place - start) * factor, end); };
  for (size_t i = first; i <= last; i++) {
    Glyph& glyph = page_.glyphs[i];
    glyph.start = spread(glyph.start);
    glyph.end = spread(glyph.end);
    if (!options_.preciseQuad) continue;
    Box& ink = page_.inks[i];
    ink.left = spread(ink.left);
    ink.right = spread(ink.right);
  }
}

// ---- Marked content -------------------------------------------------------------------------------------------------

void GlyphCollector::BeginMarkedContent(MarkedContent const& marked) {
  auto const glyph = static_cast<uint32_t>(page_.glyphs.size());
  bool const isOwned = !page_.owned.empty() && page_.owned.back().owner;
  bool const isValue = marked.tag == Names::Tx && !isOwned && !replacing_;
  if (isValue) page_.BeginOwner();
  marks_.push_back({glyph, marked.isShown ? ActualTextOf(marked) : std::nullopt, tag_, isValue});
  replacing_ += marks_.back().actualText.has_value();
  int32_t const number = marked.Number();
  if (number >= 0) tags_.push_back(tag_ = {glyph, owners_.back(), number});
}

// A form may have a structure of its own; else it belongs to what it stands in.
bool GlyphCollector::BeginForm(PlacedForm const& form) {
  owners_.push_back(HasEntry(form.stream, Names::StructParents) ? form.stream : owners_.back());
  return true;
}

void GlyphCollector::EndMarkedContent(Range) {
  Mark const mark = std::move(marks_.back());
  marks_.pop_back();
  replacing_ -= mark.actualText.has_value();
  if (mark.actualText && !replacing_) {  // the outermost one counts
    ReplaceGlyphs(page_, mark.firstGlyph, CleanText(*mark.actualText, options_.noLigatureExp));
  }
  if (mark.isValue) {
    JoinCells(page_, mark.firstGlyph, CellOf(page_, mark.firstGlyph));
    page_.EndOwner();
  }
  auto const glyph = static_cast<uint32_t>(page_.glyphs.size());
  for (auto tag = tags_.rbegin(); tag != tags_.rend() && tag->glyph > glyph; ++tag) tag->glyph = glyph;
  bool const isTagged = tag_.owner != mark.around.owner || tag_.number != mark.around.number;
  tag_ = mark.around;
  tag_.glyph = glyph;
  if (isTagged) tags_.push_back(tag_);
}

void GlyphCollector::ReadSyllables() {
  std::vector<uint32_t> const gone = PutSyllablesInOrder(page_);
  if (gone.empty()) return;
  auto const move = [&](auto& items) {
    for (auto& item : items) {
      item.glyph -= static_cast<uint32_t>(std::lower_bound(gone.begin(), gone.end(), item.glyph) - gone.begin());
    }
  };
  move(page_.windows);
  move(page_.owned);
  move(tags_);
}

void GlyphCollector::NumberTagged(StructureOrder& order) {
  std::map<std::pair<uint64_t, int32_t>, size_t> known;
  std::vector<StructureOrder::Mark> marks;
  for (Tag const& tag : tags_) {
    if (known.try_emplace({tag.owner.value, tag.number}, marks.size()).second) marks.push_back({tag.owner, tag.number});
  }
  std::vector<uint32_t> const ranks = order.RanksOf(marks);
  for (Tag const& tag : tags_) page_.tagged.push_back({tag.glyph, ranks[known[{tag.owner.value, tag.number}]]});
}

}  // namespace

PageGlyphs CollectGlyphs(Document& document, QorObj page, WordOptions const& options, Box const& within) {
  Tolerance const tolerance(page, Damage::Accept);  // what is lost must not hide the rest
  PageGlyphs glyphs;
  size_t& usualGlyphs = document.Part<WordFonts>().usualGlyphs;
  glyphs.glyphs.reserve(usualGlyphs);
  glyphs.looks.reserve(16);
  GlyphCollector collector(document, options, within, glyphs);
  Interpreter interpreter(document, collector);
  collector.BeginPage(page);
  interpreter.RunPage(page);
  collector.FitRecognisedWords();
  if (!options.disableCharReordering) collector.ReadSyllables();
  if (!options.disableTaggedPdf && document.Part<StructureOrder>().IsTagged()) {
    collector.NumberTagged(document.Part<StructureOrder>());
  }
  if (!options.noAnnots) {
    for (Appearance const& shown : AppearancesOf(document, page, ShownOn::Screen, {})) {
      if (IsNull(shown.form)) continue;
      size_t const first = glyphs.glyphs.size();
      glyphs.BeginOwner();
      interpreter.RunForm(shown.form, Interpreter::InitialState(shown.place));
      JoinCells(glyphs, first, CellOf(glyphs, first, shown.annotation));
    }
  }
  // Room that is not used costs less than moving glyphs.
  usualGlyphs = std::clamp<size_t>(glyphs.glyphs.size() * 5 / 4, usualGlyphs - usualGlyphs / 8, 1 << 16);
  return glyphs;
}
