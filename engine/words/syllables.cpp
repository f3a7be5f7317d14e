/*
 * Turns Indian syllables from the order in which they are seen into the one in which they are
 * typed. PutInOrder first lets AreAsSeen decide for the whole page, then cuts the glyphs into
 * syllables with EndOf and has Order rewrite each that has several. The first glyph takes over
 * text and extent of the syllable, while the others are only noted in taken_. They are removed at
 * the very end, since all steps before go by index.
 */
#include "engine/words/syllables.h"

#include <algorithm>
#include <cmath>

#include "engine/fonts/syllable_glyphs.h"

namespace {

// The scripts have their letters in the same places, counted from the first one of each.
constexpr char16_t kR = 0x30, kNukta = 0x3C, kVirama = 0x4D;

// Gives 0 for units of other scripts, so whoever tests for low places must ask IsIndian as well.
char16_t PlaceOf(char16_t unit) { return IsIndian(unit) ? unit & 0x7F : 0; }
bool IsConsonant(char16_t unit) { return IsIndianConsonant(unit) || (PlaceOf(unit) >= 0x58 && PlaceOf(unit) < 0x60); }
bool IsModifier(char16_t unit) { return IsIndian(unit) && PlaceOf(unit) < 4; }
bool IsVowelSign(char16_t unit) {
  char16_t const place = PlaceOf(unit);
  return (place >= 0x3E && place < kVirama) || (place >= 0x55 && place < 0x58);
}

enum Script : char16_t {
  Devanagari = 0x900,
  Bengali = 0x980,
  Gurmukhi = 0xA00,
  Gujarati = 0xA80,
  Oriya = 0xB00,
  Tamil = 0xB80,
  Kannada = 0xC80,
  Malayalam = 0xD00
};
char16_t ScriptOf(char16_t unit) { return unit & ~0x7F; }

bool StandsBefore(char16_t vowel) {
  char16_t const place = PlaceOf(vowel);
  switch (ScriptOf(vowel)) {
    case Devanagari:
    case Gurmukhi:
    case Gujarati:
      return place == 0x3F;
    case Bengali:
      return place == 0x3F || place == 0x47 || place == 0x48;
    case Oriya:
      return place == 0x47;
    case Tamil:
    case Malayalam:
      return place >= 0x46 && place <= 0x48;
    default:
      return false;
  }
}

// Where a glyph that shows no other letter has an "r" without a vowel, which is spoken before the letter below it.
size_t PlaceOfR(std::u16string_view text) {
  char16_t const script = text.empty() ? u'\0' : ScriptOf(text[0]);
  bool const hasIt =
      script == Devanagari || script == Bengali || script == Gujarati || script == Oriya || script == Kannada;
  // Just one consonant means that it is the "r" itself; with a second one the glyph shows another
  // letter, too.
  if (!hasIt || std::count_if(text.begin(), text.end(), IsConsonant) != 1) return text.npos;
  char16_t const r[] = {static_cast<char16_t>(script | kR), static_cast<char16_t>(script | kVirama)};
  return text.find({r, 2});
}

class Syllables {
 public:
  explicit Syllables(PageGlyphs& page) : page_(page), glyphs_(page.glyphs) {}
  std::vector<uint32_t> PutInOrder();

 private:
  // Checks the bound and the length first, as callers ask for the glyph behind the last one and
  // then read the first unit of the text.
  bool IsPart(size_t i) const {
    return i < glyphs_.size() && glyphs_[i].length && IsIndian(*glyphs_[i].text) && !glyphs_[i].isReplaced &&
           !page_.LookOf(glyphs_[i]).isInvisible;
  }
  bool GoesOn(size_t i) const;  // from the glyph before
  bool IsR(size_t i) const { return PlaceOfR(glyphs_[i].Text()) != std::u16string_view::npos; }
  bool AreAsSeen() const;
  size_t EndOf(size_t first) const;
  void Order(size_t first, size_t end);

  PageGlyphs& page_;
  std::vector<Glyph>& glyphs_;
  std::vector<uint32_t> taken_;  // whose text the first ones of their syllables have
};

// At a size of 20 the bases must be less than 10 apart and the gap less than 3 on either side.
// Glyphs may overlap, as signs do that stand above or around a letter.
bool Syllables::GoesOn(size_t i) const {
  constexpr float kGap = 0.15F;  // ems
  if (!i || !IsPart(i) || !IsPart(i - 1)) return false;
  Glyph const &last = glyphs_[i - 1], &next = glyphs_[i];
  float const size = page_.LookOf(next).size;
  return page_.LookOf(last).direction == page_.LookOf(next).direction && std::abs(next.base - last.base) < size / 2 &&
         next.start - last.end < kGap * size && last.start - next.end < kGap * size;
}

// Programs that do not know the scripts draw letters as they are typed, and the text of scans is so, too. Then no vowel
// stands before its letter.
bool Syllables::AreAsSeen() const {
  int asSeen = 0;
  bool hasAny = false;
  for (size_t i = 0; i < glyphs_.size(); i++) {
    if (!IsPart(i)) continue;
    bool const isR = IsR(i);
    if (!isR && !StandsBefore(*glyphs_[i].text)) continue;
    hasAny = true;
    char16_t const last = GoesOn(i) ? glyphs_[i - 1].Text().back() : u'\0';
    bool const followsLetter = IsConsonant(last) || PlaceOf(last) == kNukta || (isR && last);
    bool const isBeforeLetter = GoesOn(i + 1) && IsConsonant(*glyphs_[i + 1].text);
    // Only a sign with a letter on just one side tells something. A vowel before its letter, or an
    // "r" behind it, speaks for the order as seen; the reverse for the typed one. A tie counts as
    // seen.
    if (followsLetter != isBeforeLetter) asSeen += followsLetter == isR ? 1 : -1;
  }
  return hasAny && asSeen >= 0;
}

// Returns the index behind the syllable, at least first + 1, so that PutInOrder moves on. Vowels
// that stand before come first; a later one begins the next syllable and ends this one.
size_t Syllables::EndOf(size_t first) const {
  constexpr size_t kMost = 16;  // glyphs
  size_t i = first;
  while (StandsBefore(*glyphs_[i].text)) {
    if (!GoesOn(++i) || i == first + kMost) return i;
  }
  while (true) {
    // A letter without its vowel goes on with the next one.
    bool const isOpen = PlaceOf(glyphs_[i].Text().back()) == kVirama && !(i > first && IsR(i));
    if (!GoesOn(++i) || i >= first + kMost) return i;
    char16_t const next = *glyphs_[i].text;
    bool const belongs = PlaceOf(next) == kVirama || PlaceOf(next) == kNukta || IsModifier(next) ||
                         (IsVowelSign(next) && !StandsBefore(next)) || IsR(i);
    if (!belongs && !(isOpen && IsConsonant(next))) return i;
  }
}

void Syllables::Order(size_t first, size_t end) {
  std::u16string drawn, letters, vowels, modifiers;
  for (size_t i = first; i < end; i++) {
    std::u16string text(glyphs_[i].Text());
    drawn += text;
    size_t const r = end - first > 1 ? PlaceOfR(text) : text.npos;
    if (r != text.npos) {
      // The "r" is spoken first: U+093F, U+0915 and then U+0930 U+094D become U+0930 U+094D U+0915
      // U+093F.
      letters.insert(0, text, r, 2);
      text.erase(r, 2);
    }
    for (char16_t const unit : text) (IsVowelSign(unit) ? vowels : IsModifier(unit) ? modifiers : letters) += unit;
  }
  for (size_t i = 1; i < vowels.size(); i++) {  // those around a letter may be one vowel
    char32_t const whole = Accented(vowels[i - 1], vowels[i]);
    // Stepping back lets the joined vowel be tried with the one behind it, too.
    if (whole) vowels.replace(--i, 2, 1, static_cast<char16_t>(whole));
  }
  std::u16string const text = letters + vowels + modifiers;
  // A syllable that is already in order keeps its separate glyphs, and so does one whose text is
  // too long for the 16 bits of length.
  if (text == drawn || text.size() > UINT16_MAX) return;
  Glyph& whole = glyphs_[first];
  for (size_t i = first + 1; i < end; i++) {
    Glyph const& part = glyphs_[i];
    whole.start = std::min(whole.start, part.start);
    whole.end = std::max(whole.end, part.end);
    whole.next = std::max(whole.next, part.next);
    if (!page_.inks.empty()) page_.inks[first].Add(page_.inks[i]);
    // Grows in ascending order, as syllables are visited from front to back; drop depends on it.
    taken_.push_back(static_cast<uint32_t>(i));
  }
  // The glyph only points to its text, so page_.texts must hold the string, unmoved, as long as
  // the glyph is used.
  std::u16string const& kept = page_.texts.emplace_back(text);
  whole.text = kept.data();
  whole.length = static_cast<uint16_t>(kept.size());
  whole.kind = CharacterKind::Other;
  // From now on IsPart refuses it, so that another run does not take its text apart.
  whole.isReplaced = true;
}

std::vector<uint32_t> Syllables::PutInOrder() {
  if (!AreAsSeen()) return {};
  for (size_t i = 0, end; i < glyphs_.size(); i = end) {
    end = IsPart(i) ? EndOf(i) : i + 1;
    if (end - i > 1) Order(i, end);
  }
  // Closes the gaps in one pass: with 1 and 4 taken out of six, the items 0, 2, 3 and 5 move to 0
  // to 3. The inks go the same way to stay parallel to the glyphs; an empty list stays empty.
  auto const drop = [this](auto& items) {
    size_t kept = 0;
    auto next = taken_.begin();
    for (size_t i = 0; i < items.size(); i++) {
      if (next != taken_.end() && *next == i) {
        ++next;
      } else {
        items[kept++] = items[i];
      }
    }
    items.resize(kept);
  };
  drop(glyphs_);
  drop(page_.inks);
  return std::move(taken_);
}

}  // namespace

std::vector<uint32_t> PutSyllablesInOrder(PageGlyphs& page) { return Syllables(page).PutInOrder(); }
