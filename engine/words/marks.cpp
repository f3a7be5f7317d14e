#include "engine/words/marks.h"

#include <cmath>
#include <numeric>

#include "engine/base/letters.h"

namespace {

class LetterFinder {
 public:
  explicit LetterFinder(PageGlyphs const& page) : page_(page), glyphs_(page.glyphs) {}
  std::vector<uint32_t> Find();

 private:
  bool IsKind(size_t i, CharacterKind kind) const { return i < glyphs_.size() && glyphs_[i].kind == kind; }
  bool IsMirrored(size_t i) const { return page_.directions[page_.looks[glyphs_[i].look].direction].IsMirrored(); }
  // Whether it only makes the letter behind it longer, as between the margins of Arabic text. It has no text.
  bool IsLengthening(size_t i) const { return IsKind(i, CharacterKind::Other) && !glyphs_[i].length; }
  // Whether a mark stands over or under a glyph, or so many ems beside it.
  bool IsAt(Glyph const& mark, size_t i, float beside) const;

  PageGlyphs const& page_;
  std::vector<Glyph> const& glyphs_;
};

bool LetterFinder::IsAt(Glyph const& mark, size_t i, float beside) const {
  if (i >= glyphs_.size() || IsKind(i, CharacterKind::Blank)) return false;
  Glyph const& letter = glyphs_[i];
  GlyphLook const& look = page_.looks[letter.look];
  float const middle = (mark.start + mark.end) / 2;
  return look.direction == page_.looks[mark.look].direction && std::abs(letter.base - mark.base) < look.size &&
         middle >= letter.start - beside * look.size && middle <= letter.end + beside * look.size;
}

// Fonts place marks as they like, often between two letters. So the order of drawing tells to which one they belong:
// that before them, or behind them where text from right to left is drawn as it is seen.
std::vector<uint32_t> LetterFinder::Find() {
  auto const count = static_cast<uint32_t>(glyphs_.size());
  std::vector<uint32_t> letters(count);
  std::iota(letters.begin(), letters.end(), 0);
  for (uint32_t begin = 0, end; begin < count; begin = end) {
    end = begin + 1;
    if (!IsKind(begin, CharacterKind::Combining)) continue;
    while (IsKind(end, CharacterKind::Combining)) end++;
    uint32_t const before = begin - 1;  // there may be none
    uint32_t after = end;
    while (IsLengthening(after)) after++;
    if (!IsKind(after, CharacterKind::RightToLeft)) after = end;
    bool const isAsSeen = IsKind(after, CharacterKind::RightToLeft) && !IsMirrored(after) &&
                          (!IsKind(before, CharacterKind::RightToLeft) || glyphs_[after].start > glyphs_[before].start);
    for (uint32_t i = begin; i < end; i++) {
      Glyph const& mark = glyphs_[i];
      constexpr float kNear = 0.4F;
      bool const isBefore = IsAt(mark, before, kNear), isAfter = IsAt(mark, after, kNear);
      bool const isOverNext = mark.end > mark.start && IsAt(mark, after, 0) && !IsAt(mark, before, 0);
      if (isAfter && (isAsSeen || isOverNext || !isBefore)) {
        letters[i] = after;
      } else if (isBefore) {
        letters[i] = before;
      }
    }
  }
  return letters;
}

// Whether it is an accent that says nothing, as fonts of publishers have them: it lies on the letter drawn next.
bool IsUnknownAccent(PageGlyphs const& page, Glyph const& mark, Glyph const& letter) {
  constexpr char16_t kHebrew = 0x590;
  if (mark.length || mark.isReplaced || mark.kind != CharacterKind::Other || mark.look == letter.look) return false;
  if (letter.length != 1 || !IsLetter(*letter.text) || *letter.text >= kHebrew) return false;
  GlyphLook const &look = page.looks[mark.look], &lookOfLetter = page.looks[letter.look];
  float const middle = (mark.start + mark.end) / 2;
  return look.direction == lookOfLetter.direction && std::abs(mark.base - letter.base) < 0.5F * look.size &&
         middle > letter.start && middle < letter.end;
}

}  // namespace

std::vector<uint32_t> FindLetters(PageGlyphs& page) {
  for (size_t i = 0; i + 1 < page.glyphs.size(); i++) {
    if (!IsUnknownAccent(page, page.glyphs[i], page.glyphs[i + 1])) continue;
    page.glyphs[i].kind = CharacterKind::Combining;
    page.Note(CharacterKind::Combining);
  }
  if (page.Has(CharacterKind::RightToLeft)) {
    for (Glyph& glyph : page.glyphs) {
      bool const isWide = glyph.end - glyph.start > 0.01F * page.looks[glyph.look].size;
      bool const isDot = glyph.kind == CharacterKind::Other && !glyph.length;  // of a letter that Urdu fonts build
      if ((glyph.kind != CharacterKind::RightToLeft && !isDot) || isWide) continue;
      glyph.kind = CharacterKind::Combining;
      page.Note(glyph.kind);
    }
  }
  return page.Has(CharacterKind::Combining) ? LetterFinder(page).Find() : std::vector<uint32_t>();
}

namespace {

// Latin, Greek and Cyrillic letters never do, nor do signs; little pictures may.
bool MayJoin(char16_t unit) { return unit >= 0x590 && (unit < 0x2000 || unit >= 0x2600); }

}  // namespace

void JoinAccents(PageGlyphs& page, std::vector<uint32_t> const& letters, uint32_t const* line, size_t count) {
  for (size_t i = 0; i < count; i++) {
    Glyph& mark = page.glyphs[line[i]];
    bool const isMark = mark.kind == CharacterKind::Combining;
    if ((!isMark && mark.kind != CharacterKind::Accent) || mark.length != 1) continue;
    float const middle = (mark.start + mark.end) / 2;
    size_t before = i - 1;
    while (before < count && !page.glyphs[line[before]].length) before--;  // marks that the letter has taken
    if (IsJoiner(*mark.text) && (before >= count || !MayJoin(page.glyphs[line[before]].Text().back()))) {
      mark.length = 0;
      continue;
    }
    for (size_t const beside : {before, i + 1}) {
      if (beside >= count) continue;
      Glyph& letter = page.glyphs[line[beside]];
      bool const isUnder = isMark ? letters[line[i]] == line[beside] : letter.start <= middle && middle <= letter.end;
      if (!letter.length || letter.kind != CharacterKind::Other || !isUnder) continue;
      std::u16string_view const text = letter.Text();
      char32_t const whole = Accented(text.back(), *mark.text);
      if (!whole || whole >= 0x10000) break;
      std::u16string& accented = page.texts.emplace_back(text);
      accented.back() = static_cast<char16_t>(whole);
      letter.text = accented.data();
      mark.length = 0;
      break;
    }
  }
}
