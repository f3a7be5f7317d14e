/*
 * Turns a string into positioned glyph runs and measures it beforehand. The constructor of Body
 * does the costly work once: it cleans the text, finds the writing directions, picks a face for
 * the characters and notes a width for the units. Breaking, measuring and setting then only read
 * these arrays, which run parallel to the cleaned text, so one object can be asked for many sizes.
 * Widths stay in sizes of the font until a public method multiplies them. For setting, the lines
 * go through ForEachGlyph, which gives the glyphs from left to right, to RunMaker, which turns
 * them into runs.
 */
#include "engine/editing/lettering.h"

#include <algorithm>
#include <cstdio>

#include "engine/api/utf.h"
#include "engine/base/error.h"
#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/editing/text_direction.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/made_font.h"
#include "engine/fonts/shaping.h"
#include "engine/fonts/system_font.h"
#include "engine/objects/object.h"

// An installed font of exactly this name wins. Only when there is none does the table translate
// the short name, so that "HeBo" leads to Helvetica-Bold. The comparison minds upper and lower
// case, and a font that is found is embedded on saving.
Ref<Font> FontCalled(std::string_view name) {
  static constexpr struct {
    std::string_view name, font;
  } kFormFonts[] = {
      {"Helv", "Helvetica"},    {"HeBo", "Helvetica-Bold"}, {"HeOb", "Helvetica-Oblique"},
      {"TiRo", "Times-Roman"},  {"TiBo", "Times-Bold"},     {"TiIt", "Times-Italic"},
      {"Cour", "Courier"},      {"CoBo", "Courier-Bold"},   {"CoOb", "Courier-Oblique"},
      {"ZaDb", "ZapfDingbats"}, {"Symb", "Symbol"},
  };
  Ref<SystemFont> font = SystemFont::Find(name);
  for (auto const& known : kFormFonts) {
    if (!font && name == known.name) font = SystemFont::Find(known.font);
  }
  return font ? MakeFont(font, FontCreateFlags::EmbedOnSave) : nullptr;
}

// The holders are asked in their order, and the first usable font ends the search. Vertical and
// Type3 fonts are passed over as if they were missing, so a later holder or the machine may
// answer. The result is still null when the machine has no Helvetica either.
Ref<Font> FontCalled(std::string_view name, std::initializer_list<QorObj> resources) {
  for (QorObj const holder : resources) {
    QorObj const fonts = GetEntry(holder, Names::Font);
    QorObj const dictionary = IsDictionary(fonts) && !name.empty() ? GetEntry(fonts, KeyIn(fonts, name)) : QorObj();
    Ref<Font> const font = IsDictionary(dictionary) ? Font::Of(dictionary) : nullptr;
    if (font && !font->IsVertical() && font->Type() != FontKind::Type3) return font;
  }
  Ref<Font> const font = FontCalled(name);
  return font ? font : FontCalled("Helvetica");
}

namespace {

// ---- Characters -----------------------------------------------------------------------------------------------------

size_t LengthOf(char32_t character) { return character < 0x10000 ? 1 : 2; }

bool IsLineEnd(char16_t unit) { return unit == '\n' || unit == '\r' || unit == 0x2028 || unit == 0x2029; }
bool IsBlank(char16_t unit) { return unit == ' ' || unit == 0x3000; }

// Signs that only tell the direction, which is known by then.
bool IsDirectionMark(char16_t unit) {
  return unit == 0x200E || unit == 0x200F || (unit >= 0x202A && unit <= 0x202E) || (unit >= 0x2066 && unit <= 0x2069);
}

// Whether its glyph does not depend on the characters around it.
bool StandsAlone(char32_t character) {
  // The first combining mark is U+0300, and what lies below has no joined forms that a shaper
  // would have to choose.
  if (character < 0x300) return true;
  struct Range {
    char32_t first, last;
  };
  // What is left out matters most here: Hebrew, Arabic and the Indian scripts lie between U+0589
  // and U+10A0, and the single parts of Korean syllables follow from U+1100. Those go to the
  // shaper.
  constexpr Range kRanges[] = {{0x370, 0x589},     {0x10A0, 0x10FF},  {0x1E00, 0x2BFF}, {0x2E80, 0xA4CF},
                               {0xAC00, 0xD7A3},   {0xF900, 0xFB06},  {0xFE30, 0xFE4F}, {0xFF00, 0xFFEF},
                               {0x1F000, 0x1FAFF}, {0x20000, 0x3FFFF}};
  return !IsMark(character) && std::any_of(std::begin(kRanges), std::end(kRanges), [character](Range const& range) {
    return character >= range.first && character <= range.last;
  });
}

// Chinese and Japanese lines may end behind nearly every character.
bool IsIdeographic(char16_t unit) {
  // This looks at single units of UTF-16. The last range is the first halves of the pairs for
  // U+20000 to U+2FFFF, where rarer Chinese characters are.
  return (unit >= 0x2E80 && unit < 0xA000) || (unit >= 0xF900 && unit < 0xFB00) || (unit >= 0xFF00 && unit < 0xFFF0) ||
         (unit >= 0xD840 && unit < 0xD880);
}

// "e" and an accent become "é", as fonts have it: they would draw the accent beside it, or lack it. So do the parts of
// Korean syllables, and those of words from websites, which say with soft hyphens where they may be parted.
void JoinParts(std::u16string& text) {
  constexpr char16_t kSoftHyphen = 0xAD;
  // Vowels and final consonants of Korean syllables count as parts, and so do marks that take no
  // room of their own. A leading consonant does not, since it begins a syllable.
  auto const isPart = [](char16_t unit) {
    bool const isOfSyllable = unit >= 0x1160 && unit < 0x1200;
    return unit >= 0x300 && (isOfSyllable || CategoryOf(unit) == UTF8PROC_CATEGORY_MN);
  };
  // The text is packed in place. At most one unit is written for each that is read, so writing
  // does not overtake reading. U+1112 U+1161 U+11AB becomes U+D558 after the second unit and
  // U+D55C after the third, because the result of one step is the base of the next.
  size_t kept = 0;
  for (char16_t const unit : text) {
    // A soft hyphen goes once a letter follows it. At the end of the text, or before other signs,
    // it stays.
    if (kept && text[kept - 1] == kSoftHyphen && IsLetter(unit)) kept--;
    char32_t const whole = kept && isPart(unit) ? Composed(text[kept - 1], unit) : 0;
    if (whole) {
      text[kept - 1] = static_cast<char16_t>(whole);
    } else {
      text[kept++] = unit;
    }
  }
  text.resize(kept);
}

// ---- Fonts ----------------------------------------------------------------------------------------------------------

class Face {
 public:
  // Shaping needs the program of a system font that may be embedded. The test for null comes
  // first, because Program() goes through system_.
  explicit Face(Ref<Font> const& font)
      : font_(font),
        system_(SystemFontOf(*font)),
        canShape_(system_ && Program().GetFacts().mayBeEmbedded && Shaper::CanShape(Program()) && !font->IsVertical()) {
  }
  explicit Face(Ref<SystemFont> const& font) : Face(MakeFont(font, FontCreateFlags::EmbedOnSave)) {}

  // Prepare may exchange this font for a composite one. Codes and fonts that go into runs
  // therefore have to be asked for after ChooseFaces is through.
  Ref<Font> const& GetFont() const { return font_; }
  // Glyph 0 is the one that fonts draw for missing characters, so it counts as not having it. A
  // face that cannot shape has just what its font has codes for.
  bool Has(char32_t character) const {
    return canShape_ ? FindPlainGlyph(Program(), character) != 0 : bool(CodeOf(character));
  }
  // The codes fit the font as it is at the moment. For a font of a file, a letter is also read
  // back from its codes and refused if another one comes out; FindFace then looks for a different
  // face.
  std::optional<std::string> CodeOf(char32_t character) const {
    std::u16string text;
    AppendUtf16(text, character);
    std::optional<std::string> codes = font_->Encode(text);
    if (!codes || system_ || !IsLetter(character)) return codes;
    // Some fonts have another letter that looks the same, by which nobody finds the word.
    std::u16string said;
    for (std::string_view rest = *codes; !rest.empty();) said += font_->TextOf(font_->Next(rest));
    return said == text ? codes : std::nullopt;
  }

  // What a plain font has no codes for, and what is to be joined, is told by glyphs. Then all of the face's text is.
  void Prepare(char32_t character, bool isRightToLeft) {
    if (shaper_ || !canShape_) return;
    // A character from left to right that stands alone and has a code leaves the face plain. One
    // Arabic letter is enough to switch the whole face, including text that was given to it
    // earlier, since glyphs are made only after the choice of faces.
    if (!isRightToLeft && StandsAlone(character) && CodeOf(character)) return;
    shaper_ = std::make_unique<Shaper>(Program());
    font_ = MakeCompositeFont(system_, CMap::Named("Identity-H"), Atom::None, FontCreateFlags::EmbedOnSave);
  }
  // Null as long as the face is plain. ForEachGlyph decides by this which of its two ways it
  // takes.
  Shaper* GetShaper() const { return shaper_.get(); }

 private:
  FontProgram const& Program() const { return system_->Program(); }

  Ref<Font> font_;
  Ref<SystemFont> const system_;  // null for a font of a file
  // Has to stay declared behind system_: members are initialized in the order of their
  // declaration, and this one reads the program through it.
  bool const canShape_;
  std::unique_ptr<Shaper> shaper_;
};

// One code, or more that stand for one character.
struct SetGlyph {
  // Only a reference, so a SetGlyph must not outlive the Body that owns the face.
  Face const& face;
  std::string codes;
  size_t begin;    // in the text; the glyphs of a cluster share it
  double advance;  // in sizes, as the next
  Point offset;
};

}  // namespace

// ---- Measuring ------------------------------------------------------------------------------------------------------

class Lettering::Body {
 public:
  Body(std::u16string_view text, Ref<Font> const& font, Missing missing);

  struct Line {
    // Places in the cleaned text of Body, which may be shorter than what the caller passed.
    size_t begin, end;  // without the blanks at its end
    double width;       // in sizes
  };
  std::vector<Line> Break(double width) const;
  double LongestWord() const { return longestWord_; }

  // Of a line, from left to right.
  template <class Procedure>
  void ForEachGlyph(Line const& line, Procedure&& procedure) const;

 private:
  static constexpr size_t kMostLines = 10000;  // more leave any page
  // Marks units at which no glyph begins: the second half of a surrogate pair, later characters of
  // a cluster, and what no font shows. No line may begin there, and sums count it as zero.
  static constexpr double kPartOfOther = -1;

  // Of one face and direction.
  struct Stretch {
    size_t begin, end;
    uint8_t level;
    // Odd levels run from right to left, as in the Unicode bidirectional algorithm.
    bool IsRightToLeft() const { return level % 2; }
  };

  void FindDirections();
  void ChooseFaces();
  Face* FindFace(char32_t character, Face* before, bool isRightToLeft);
  void Measure();
  bool MayBreakBefore(size_t place) const;
  void BreakParagraph(size_t begin, size_t end, double width, std::vector<Line>& lines) const;
  std::vector<Stretch> StretchesOf(size_t begin, size_t end) const;
  template <class Procedure>
  void ForEachGlyph(Stretch const& stretch, Procedure&& procedure) const;
  template <class Procedure>
  void ForEachParagraph(Procedure&& procedure) const;

  std::u16string text_;
  Missing const missing_;
  // Held by pointers, so that those in faceOf_ stay valid when FindFace adds another face.
  std::vector<std::unique_ptr<Face>> faces_;  // the first is that of the font asked for
  // By unit of the text.
  std::vector<uint8_t> levels_;
  std::vector<Face*> faceOf_;   // null: nothing shows it
  std::vector<double> widths_;  // in sizes
  double longestWord_ = 0;
};

// The order of the steps is fixed. Joining changes the number of units and must come before the
// arrays are filled, FindFace needs the levels, and measuring needs the final font of every face.
Lettering::Body::Body(std::u16string_view text, Ref<Font> const& font, Missing missing)
    : text_(text), missing_(missing) {
  // Tabs and other control characters become blanks; line ends stay, since they part the
  // paragraphs.
  std::replace_if(
      text_.begin(), text_.end(), [](char16_t unit) { return unit < ' ' && !IsLineEnd(unit); }, u' ');
  JoinParts(text_);
  faces_.push_back(std::make_unique<Face>(font));
  FindDirections();
  ChooseFaces();
  Measure();
}

// Each line end begins another paragraph; CR LF is one.
template <class Procedure>
void Lettering::Body::ForEachParagraph(Procedure&& procedure) const {
  // The end of the text counts as a beginning, too. So an empty text has one empty paragraph, and
  // "a\n" has a second, empty one after the first. For "a\r\nb" the procedure gets 0 to 1 and then
  // 3 to 4.
  for (size_t begin = 0; begin <= text_.size();) {
    size_t const end = std::find_if(text_.begin() + begin, text_.end(), IsLineEnd) - text_.begin();
    procedure(begin, end);
    begin = end + (text_.compare(end, 2, u"\r\n") == 0 ? 2 : 1);
  }
}

// Levels are found for one paragraph at a time and gathered in one array. Direction marks are
// taken out only afterwards, because they have a say in the levels, and their levels go with them,
// so that both arrays keep the same length.
void Lettering::Body::FindDirections() {
  levels_.resize(text_.size());
  ForEachParagraph([this](size_t begin, size_t end) {
    std::vector<uint8_t> const levels = DirectionLevels(std::u16string_view(text_).substr(begin, end - begin));
    std::copy(levels.begin(), levels.end(), levels_.begin() + begin);
  });
  size_t kept = 0;
  for (size_t i = 0; i < text_.size(); i++) {
    if (IsDirectionMark(text_[i])) continue;
    text_[kept] = text_[i];
    levels_[kept++] = levels_[i];
  }
  text_.resize(kept);
  levels_.resize(kept);
}

// Blanks and marks stay with the letters before them, if they can, and so do the signs between letters from right to
// left.
Face* Lettering::Body::FindFace(char32_t character, Face* before, bool isRightToLeft) {
  bool const isMark = IsMark(character);
  // The face before is asked first for these characters, even if an earlier one in the list has
  // them, too. That keeps a stretch in one piece instead of cutting it at each blank.
  bool const follows = isMark || character == ' ' || (isRightToLeft && !IsLetter(character));
  // Format characters, such as the zero width joiner, stay even with a face that lacks them, so
  // that no other font is fetched for something invisible.
  if (before && follows && (before->Has(character) || CategoryOf(character) == UTF8PROC_CATEGORY_CF)) return before;
  // Faces are tried in the order in which they came, so the font asked for is preferred wherever
  // it has the character.
  for (auto const& face : faces_) {
    if (face->Has(character)) return face.get();
  }
  Font const& first = *faces_[0]->GetFont();
  // A substitute should resemble the font asked for, not the one used last.
  SystemFont::Wanted wanted{first.Name()};
  wanted.isBold = first.IsBold();
  wanted.isItalic = first.IsItalic();
  if (Ref<SystemFont> const font = SystemFont::WithCharacter(character, wanted)) {
    auto face = std::make_unique<Face>(font);
    // The font is made and asked again before it is kept. One that does not have the character
    // after all is dropped with its face.
    if (face->Has(character)) return faces_.emplace_back(std::move(face)).get();
  }
  // A mark that no font has is left out even when others would be refused.
  if (missing_ == Missing::LeaveOut || isMark) return nullptr;
  std::u16string text;
  AppendUtf16(text, character);
  char number[16];
  std::snprintf(number, sizeof number, "U+%04X", static_cast<unsigned>(character));
  Fail(EngineError::CharacterMissing, number + (" (" + Utf16ToUtf8(text) + ")"));
}

// Goes by whole characters, so that both halves of a surrogate pair get the same face. A line end
// gets none, and the first character behind it does not lean on a face from the paragraph before.
void Lettering::Body::ChooseFaces() {
  faceOf_.resize(text_.size());
  Face* before = nullptr;
  for (size_t i = 0; i < text_.size();) {
    char32_t const character = CharacterAt(text_, i);
    size_t const end = i + LengthOf(character);
    if (IsLineEnd(text_[i])) {
      before = nullptr;
      i++;
      continue;
    }
    Face* const face = FindFace(character, before, levels_[i] % 2);
    // After a character that nothing shows, the earlier face stays the one that blanks and marks
    // follow.
    if (face) {
      face->Prepare(character, levels_[i] % 2);
      before = face;
    }
    for (; i < end; i++) faceOf_[i] = face;
  }
}

// Cuts a range where the level or the face changes. The unit before the range is not looked at, so
// a line may begin in the middle of a stretch. An empty range gives no stretches.
std::vector<Lettering::Body::Stretch> Lettering::Body::StretchesOf(size_t begin, size_t end) const {
  std::vector<Stretch> stretches;
  for (size_t i = begin; i < end; i++) {
    bool const continues = i > begin && levels_[i] == levels_[i - 1] && faceOf_[i] == faceOf_[i - 1];
    if (!continues) stretches.push_back({i, i, levels_[i]});
    stretches.back().end = i + 1;
  }
  return stretches;
}

// Gives the glyphs of one stretch from left to right, whichever way it is read. With a shaper they
// come in clusters; a plain face has codes for one character after another.
template <class Procedure>
void Lettering::Body::ForEachGlyph(Stretch const& stretch, Procedure&& procedure) const {
  Face const* const face = faceOf_[stretch.begin];
  if (!face) return;
  std::u16string_view const text = text_;
  if (Shaper* const shaper = face->GetShaper()) {
    std::vector<ShapedGlyph> const glyphs =
        shaper->Shape(text, stretch.begin, stretch.end,
                      stretch.IsRightToLeft() ? WritingDirection::RightToLeft : WritingDirection::LeftToRight);
    // Glyphs with the same begin form a cluster, which reaches from i to just before next.
    for (size_t i = 0, next; i < glyphs.size(); i = next) {
      for (next = i + 1; next < glyphs.size() && glyphs[next].begin == glyphs[i].begin;) next++;
      size_t end = stretch.end;
      // A cluster ends where the one after it in the text begins. From right to left, that one
      // stands before it in the list: with begins 2, 1, 0 in a stretch of three units, the middle
      // cluster goes from 1 to glyphs[0].begin, which is 2.
      if (stretch.IsRightToLeft() ? i > 0 : next < glyphs.size())
        end = glyphs[stretch.IsRightToLeft() ? i - 1 : next].begin;
      // Of glyphs that show a character together, the widest stands for it.
      auto const widest = std::max_element(glyphs.begin() + i, glyphs.begin() + next,
                                           [](auto const& a, auto const& b) { return a.advance < b.advance; });
      for (auto glyph = glyphs.begin() + i; glyph != glyphs.begin() + next; ++glyph) {
        // The other glyphs of the cluster get an empty meaning, so that its characters are told
        // once and not for every glyph.
        std::u16string_view const meaning =
            glyph == widest ? text.substr(glyph->begin, end - glyph->begin) : std::u16string_view();
        procedure(SetGlyph{*face, CodeOfGlyph(*face->GetFont(), glyph->glyph, meaning), glyph->begin, glyph->advance,
                           glyph->offset});
      }
    }
    return;
  }
  std::vector<size_t> places;
  for (size_t i = stretch.begin; i < stretch.end; i += LengthOf(CharacterAt(text, i))) places.push_back(i);
  // Without a shaper, nobody else puts the characters into the order in which they are seen.
  if (stretch.IsRightToLeft()) std::reverse(places.begin(), places.end());
  for (size_t const place : places) {
    char32_t const character = CharacterAt(text, place);
    std::optional<std::string> codes;
    // Brackets turn round from right to left: "(" is drawn with the code of ")". A font that lacks
    // the mirrored sign shows the plain one.
    if (stretch.IsRightToLeft()) codes = face->CodeOf(MirrorOf(character));
    if (!codes) codes = face->CodeOf(character);
    if (!codes) continue;
    Font const& font = *face->GetFont();
    double width = 0;
    for (std::string_view rest = *codes; !rest.empty();) width += FullWidthOf(font, font.Next(rest));
    procedure(SetGlyph{*face, *std::move(codes), place, width, {}});
  }
}

// Adds up the advances at the unit where their cluster begins. The longest word is found with the
// same rule for breaks that lines use, and blanks do not count in it.
void Lettering::Body::Measure() {
  widths_.resize(text_.size(), kPartOfOther);
  ForEachParagraph([this](size_t begin, size_t end) {
    for (Stretch const& stretch : StretchesOf(begin, end)) {
      ForEachGlyph(stretch, [this](SetGlyph const& glyph) {
        double& width = widths_[glyph.begin];
        // The first glyph has to lift the mark of -1 to zero before it adds: an advance of 0.5
        // gives 0.5, not -0.5.
        width = std::max(width, 0.0) + glyph.advance;
      });
    }
    double word = 0;
    for (size_t i = begin; i < end; i++) {
      if (i > begin && MayBreakBefore(i)) word = 0;
      if (!IsBlank(text_[i])) longestWord_ = std::max(longestWord_, word += std::max(widths_[i], 0.0));
    }
  });
}

// ---- Lines ----------------------------------------------------------------------------------------------------------

bool Lettering::Body::MayBreakBefore(size_t place) const {
  constexpr std::u16string_view kOpening = u"([{（［｛「『【〔〈《";
  constexpr std::u16string_view kClosing =
      u")]},.:;!?、。，．・：；？！）］｝」』】〕〉》ーぁぃぅぇぉっゃゅょァィゥェォッャュョ々";
  char16_t const before = text_[place - 1], after = text_[place];
  // Blanks stay at the end of the line before, where they are cut off, and clusters and surrogate
  // pairs are not torn. The place must be above zero, since the unit before it is read.
  if (IsBlank(after) || widths_[place] < 0) return false;
  if (IsBlank(before) || before == 0x200B) return true;
  // "well-known" may be parted behind its hyphen, but a hyphen that begins the text or follows a
  // blank stays with what comes after it.
  if (before == '-') return place > 1 && IsLetter(text_[place - 2]) && IsLetter(after);
  // Opening brackets must not end a line, and closing signs or small kana must not begin one.
  return (IsIdeographic(before) || IsIdeographic(after)) && kOpening.find(before) == kOpening.npos &&
         kClosing.find(after) == kClosing.npos;
}

std::vector<Lettering::Body::Line> Lettering::Body::Break(double width) const {
  std::vector<Line> lines;
  ForEachParagraph([&](size_t begin, size_t end) { BreakParagraph(begin, end, width, lines); });
  return lines;
}

// A word that is longer than a line is broken anywhere, and every line has a character at least.
void Lettering::Body::BreakParagraph(size_t begin, size_t end, double limit, std::vector<Line>& lines) const {
  // Blanks at the end are dropped before the width is summed. An empty range still makes a line,
  // which keeps empty paragraphs visible.
  auto const add = [&](size_t from, size_t to) {
    while (to > from && IsBlank(text_[to - 1])) to--;
    Line line{from, to, 0};
    for (size_t i = from; i < to; i++) line.width += std::max(widths_[i], 0.0);
    if (lines.size() < kMostLines) lines.push_back(line);
  };
  constexpr double kTolerance = 1e-6;  // a line is as wide as it was measured
  // `possible` is the last place in this line at which it may end, and counts only when it lies
  // behind `start`.
  size_t start = begin, possible = begin;
  double width = 0;
  for (size_t i = begin; i < end && lines.size() < kMostLines;) {
    if (i > start && MayBreakBefore(i)) possible = i;
    double const advance = std::max(widths_[i], 0.0);
    // With a limit of 3 and units 1 wide, "ab cd" overflows at the "c" and ends at place 3, giving
    // "ab" and "cd". "abcd" has no such place and is cut before the "d". Blanks do not overflow,
    // and since i must lie behind start, the loop goes forward.
    if (widths_[i] >= 0 && !IsBlank(text_[i]) && i > start && width + advance > limit + kTolerance) {
      size_t const place = possible > start ? possible : i;
      add(start, place);
      start = i = place;
      width = 0;
      continue;
    }
    width += advance;
    i++;
  }
  add(start, end);
}

template <class Procedure>
void Lettering::Body::ForEachGlyph(Line const& line, Procedure&& procedure) const {
  // Stretches are cut anew from the line and ordered within it, because the order from left to
  // right depends on where the line was broken.
  std::vector<Stretch> stretches = StretchesOf(line.begin, line.end);
  OrderFromLeft(stretches);
  for (Stretch const& stretch : stretches) ForEachGlyph(stretch, procedure);
}

// ---- Setting --------------------------------------------------------------------------------------------------------

namespace {

// Makes runs of glyphs: one for as long as font and height stay the same.
class RunMaker {
 public:
  RunMaker(TextElement& text, TextSetting const& setting) : text_(text), setting_(setting) {}

  // Forgetting the run makes the next glyph begin a new one, whose matrix carries the start of the
  // line.
  void BeginLine(Point start) {
    start_ = start;
    run_ = nullptr;
    pen_ = 0;
  }

  void Add(SetGlyph const& glyph) {
    Ref<Font> const& font = glyph.face.GetFont();
    Point const place{pen_ + glyph.offset.x, glyph.offset.y};
    if (!run_ || run_->state->text.font != font || rise_ != place.y) Begin(font, place);
    // Widths in files are whole thousandths.
    if (double const gap = std::round((place.x - reached_) * 1000); gap != 0) {
      // Adjustments in PDF move to the left when positive, hence the minus. Only what has been
      // written is added to `reached_`, so remainders are not lost: being off by 0.4 thousandths
      // twice gives one whole thousandth at the second glyph.
      run_->pieces.back().adjustment -= gap;
      reached_ += gap / 1000;
    }
    // An adjustment follows the string of its piece, so further codes need a new piece.
    if (run_->pieces.back().adjustment != 0) run_->pieces.push_back({});
    run_->pieces.back().string += glyph.codes;
    for (std::string_view rest = glyph.codes; !rest.empty();) reached_ += font->WidthOf(font->Next(rest));
    pen_ += glyph.advance;
  }

 private:
  // Runs with the same font share one state. Of the caller's text state only the mode is taken
  // over; font and size come from here, and spacing or scaling set there has no effect.
  void Begin(Ref<Font> const& font, Point place) {
    std::shared_ptr<GraphicState const>& state = states_[font.Get()];
    if (!state) {
      auto own = std::make_shared<GraphicState>(setting_.state);
      own->text = {};
      own->text.font = font;
      own->text.size = setting_.size;
      own->text.mode = setting_.state.text.mode;
      state = own;
    }
    auto run = MakeRef<TextRun>();
    run->state = state;
    run->pieces.push_back({});
    run->SetMatrix(Matrix::Move(start_.x + place.x * setting_.size, start_.y + place.y * setting_.size) *
                   setting_.matrix);
    text_.Append(run);
    run_ = run.Get();
    // The matrix already holds the offset of the first glyph, which therefore needs no adjustment.
    reached_ = place.x;
    rise_ = place.y;
  }

  TextElement& text_;
  TextSetting const& setting_;
  std::map<Font const*, std::shared_ptr<GraphicState const>> states_;
  Point start_;
  TextRun* run_ = nullptr;
  // In sizes, from the start of the line.
  double pen_ = 0;      // where the next glyph belongs
  double reached_ = 0;  // where the run would put it
  double rise_ = 0;
};

}  // namespace

Lettering::Lettering(std::u16string_view text, Ref<Font> const& font, Missing missing)
    : body_(new Body(text, font, missing)) {}
Lettering::~Lettering() = default;

Ref<TextElement> Lettering::Set(Box const& box, TextSetting const& setting) const {
  constexpr double kNoLimit = std::numeric_limits<double>::infinity();
  auto text = MakeRef<TextElement>();
  text->NoteEdit();
  // Written this way, the test also catches a size that is not a number. The element is then
  // empty.
  if (!(setting.size > 0)) return text;
  RunMaker runs(*text, setting);
  // With a top of 700 and size 10 the baselines are 691.5, 679.5 and so on.
  double baseline = box.top - kFirstLine * setting.size;
  for (Body::Line const& line : body_->Break(setting.isWrapped ? box.Width() / setting.size : kNoLimit)) {
    // A line takes 0.35 sizes below its baseline. The first one that does not fit ends the text,
    // and what follows is left out, too.
    if (setting.isCut && baseline - (kLineHeight - kFirstLine) * setting.size < box.bottom) break;
    // Negative when a line is wider than the box, as it may be without wrapping. Centered text
    // then sticks out on both sides, and text aligned to the right does so on the left.
    double const room = box.Width() - line.width * setting.size;
    double const indent = setting.align == TextAlign::Center ? room / 2 : setting.align == TextAlign::Right ? room : 0;
    runs.BeginLine({box.left + indent, baseline});
    body_->ForEachGlyph(line, [&runs](SetGlyph const& glyph) { runs.Add(glyph); });
    baseline -= kLineHeight * setting.size;
  }
  return text;
}

// The size must be above zero, as the width is divided by it. Empty lines count in the height:
// three lines at size 10 are 36 high.
Point Lettering::Extent(double size, double width) const {
  Point extent;
  for (Body::Line const& line : body_->Break(width / size)) {
    extent.x = std::max(extent.x, line.width * size);
    extent.y += kLineHeight * size;
  }
  return extent;
}

// Looks at the outlines themselves. There is a first line even for an empty text, because
// ForEachParagraph calls at least once. Starting from kFirstLine keeps the result from being
// negative: a top of 0.95 at size 20 gives 2.
double Lettering::Overshoot(double size, double width) const {
  double top = kFirstLine;
  body_->ForEachGlyph(body_->Break(width / size).front(), [&top](SetGlyph const& glyph) {
    Font const& font = *glyph.face.GetFont();
    for (std::string_view rest = glyph.codes; !rest.empty();) {
      Path const* const outline = font.OutlineOf(font.GlyphOf(font.Next(rest)));
      if (outline) top = std::max(top, Bounds(*outline, Matrix()).top + glyph.offset.y);
    }
  });
  return (top - kFirstLine) * size;
}

double Lettering::LargestSize(Box const& box, double least, double most) const {
  // A broken word could still satisfy the height, so the longest one is compared with the width
  // separately.
  auto const fits = [&](double size) {
    return body_->LongestWord() * size <= box.Width() && Extent(size, box.Width()).y <= box.Height();
  };
  if (fits(most)) return most;
  // Halves the range until it is at most 0.01 wide: from 4 to 72 that takes 13 rounds. `least`
  // moves up only to sizes that fit; if none does, it comes back as it was given, untested.
  for (int i = 0; i < 20 && most - least > 0.01; i++) {
    double const middle = (least + most) / 2;
    (fits(middle) ? least : most) = middle;
  }
  return least;
}
