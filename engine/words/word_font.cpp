#include "engine/words/word_font.h"

#include <utf8proc.h>

#include <algorithm>

#include "engine/api/utf.h"
#include "engine/base/error.h"
#include "engine/base/letters.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/made_font.h"

namespace {

// Accents that stand alone, and the marks that they are over a letter.
struct Accent {
  char16_t alone, mark;
};
constexpr Accent kAccents[] = {{'^', 0x302},   {'`', 0x300},   {'~', 0x303},   {0xA8, 0x308},  {0xAF, 0x304},
                               {0xB4, 0x301},  {0xB8, 0x327},  {0x2C6, 0x302}, {0x2C7, 0x30C}, {0x2D8, 0x306},
                               {0x2D9, 0x307}, {0x2DA, 0x30A}, {0x2DB, 0x328}, {0x2DC, 0x303}, {0x2DD, 0x30B}};

Accent const* FindAccent(char32_t character) {
  auto const found = std::find_if(std::begin(kAccents), std::end(kAccents),
                                  [&](Accent const& accent) { return accent.alone == character; });
  return found == std::end(kAccents) ? nullptr : found;
}

}  // namespace

char32_t Accented(char32_t letter, char32_t mark) {
  constexpr char32_t kDotlessI = 0x131, kDotlessJ = 0x237, kStroke = 0x335;
  if (letter == kDotlessI) letter = 'i';
  if (letter == kDotlessJ) letter = 'j';
  if (mark == kStroke && (letter == 'L' || letter == 'l')) return letter == 'L' ? U'Ł' : U'ł';
  Accent const* const accent = FindAccent(mark);
  return Composed(letter, accent ? accent->mark : mark);
}

CharacterKind KindOf(char32_t character) {
  if (character < 0x300) {
    if (character == ' ' || character == 0xA0) return CharacterKind::Blank;
    return FindAccent(character) ? CharacterKind::Accent : CharacterKind::Other;
  }
  utf8proc_property_t const& property = *utf8proc_get_property(static_cast<utf8proc_int32_t>(character));
  if (property.category == UTF8PROC_CATEGORY_ZS) return CharacterKind::Blank;
  if (property.category == UTF8PROC_CATEGORY_MN || IsJoiner(character)) return CharacterKind::Combining;
  bool const isRightToLeft =
      property.bidi_class == UTF8PROC_BIDI_CLASS_R || property.bidi_class == UTF8PROC_BIDI_CLASS_AL;
  return isRightToLeft ? CharacterKind::RightToLeft : CharacterKind::Other;
}

CharacterKind KindOf(std::u16string_view text) {
  // Marks may stand before a letter, as in "\u0E49\u0E33".
  while (text.size() > 1 && (text[0] == ' ' || KindOf(char32_t{text[0]}) == CharacterKind::Combining)) {
    text.remove_prefix(1);
  }
  CharacterKind const first = text.empty() ? CharacterKind::Other : KindOf(CharacterAt(text, 0));
  for (size_t i = 1; i < text.size() && first == CharacterKind::RightToLeft; i++) {
    // Of several directions: as most of them are.
    if (utf8proc_category(text[i]) <= UTF8PROC_CATEGORY_LO && KindOf(char32_t{text[i]}) == CharacterKind::Other) {
      return CharacterKind::Other;
    }
  }
  return first;
}

namespace {

constexpr char16_t kSoftHyphen = 0xAD;

// Control characters, marks of direction and the like. Tabs and line ends are blanks.
bool IsSilent(char32_t character) {
  return character < 0x20 || (character >= 0x7F && character < 0xA0) ||
         (character >= 0x200B && character <= 0x200F && !IsJoiner(character)) || character == 0x34F ||
         (character >= 0x202A && character <= 0x202E) || (character >= 0x2060 && character <= 0x206F) ||
         character == 0xFEFF || (character & 0xFFFE) == 0xFFFE;
}

// Forms that only fonts need: ligatures, the shapes that Arabic letters take, and Chinese ones as parts of others.
bool IsPresentationForm(char32_t character, bool keepsLigatures) {
  bool const isLigature = character >= 0xFB00 && character <= 0xFB06;
  return (isLigature && !keepsLigatures) || (character >= 0x2E80 && character <= 0x2FD5) ||
         (character >= 0xFB13 && character <= 0xFDFB) || (character >= 0xFE70 && character <= 0xFEFC);
}

// Some letters stand twice in Unicode: the Greek ones with an accent, signs such as that of ohms, and Chinese ones that
// Korean reads in two ways; and hyphens three times. Fonts may list either, and people write the first.
char32_t FirstOf(char32_t character) {
  constexpr char32_t kHyphen = 0x2010, kNoBreakHyphen = 0x2011;
  if (character == kHyphen || character == kNoBreakHyphen) return '-';
  if (character < 0x340 || (character > 0x3000 && (character < 0xF900 || character > 0xFA0B))) return character;
  utf8proc_int32_t letters[8];
  utf8proc_ssize_t count =
      utf8proc_decompose_char(static_cast<utf8proc_int32_t>(character), letters, 8, UTF8PROC_DECOMPOSE, nullptr);
  constexpr auto kAsWritten = static_cast<utf8proc_option_t>(UTF8PROC_STABLE | UTF8PROC_COMPOSE);
  if (count > 0 && count <= 8) count = utf8proc_normalize_utf32(letters, count, kAsWritten);
  return count == 1 ? static_cast<char32_t>(letters[0]) : character;
}

// Fonts may say a letter and its accent, or the parts of a Korean syllable, as several characters. People write one.
void AppendCharacter(std::u16string& text, char32_t character) {
  bool const isPart = (character >= 0x1160 && character < 0x1200) || KindOf(character) == CharacterKind::Combining;
  char32_t const whole = !text.empty() && isPart ? Accented(text.back(), character) : 0;
  if (whole && whole < 0x10000) {
    text.back() = static_cast<char16_t>(whole);
    return;
  }
  if (character >= 0x10000) {
    text += static_cast<char16_t>(0xD7C0 + (character >> 10));
    character = 0xDC00 + (character & 0x3FF);
  }
  text += static_cast<char16_t>(character);
}

}  // namespace

std::u16string CleanText(std::u16string_view text, bool keepsLigatures) {
  std::u16string cleaned;
  for (Ligature const& ligature : kLigatures) {
    if (keepsLigatures && text == ligature.letters) return {ligature.character};
  }
  char32_t last = 0;
  for (size_t i = 0; i < text.size(); i++) {
    char32_t const character = CharacterAt(text, i);
    if (character >= 0x10000) i++;
    if (character == kSoftHyphen && i + 1 < text.size()) continue;  // only the end of a line would show it
    bool const endsLine = character == '\n' || character == '\r' || character == 0x2028 || character == 0x2029;
    if (character == '\t' || endsLine) {
      cleaned += u' ';
    } else if (IsPresentationForm(character, keepsLigatures)) {
      utf8proc_int32_t letters[18];
      constexpr auto kToLetters = static_cast<utf8proc_option_t>(UTF8PROC_DECOMPOSE | UTF8PROC_COMPAT);
      utf8proc_ssize_t count =
          utf8proc_decompose_char(static_cast<utf8proc_int32_t>(character), letters, 18, kToLetters, nullptr);
      // People write a letter with its hamza as one.
      constexpr auto kAsWritten = static_cast<utf8proc_option_t>(UTF8PROC_STABLE | UTF8PROC_COMPOSE);
      count = utf8proc_normalize_utf32(letters, count, kAsWritten);
      // Marks that stand alone begin with a blank.
      for (utf8proc_ssize_t j = letters[0] == ' '; j < count; j++) AppendCharacter(cleaned, letters[j]);
    } else if (!IsSilent(character)) {
      char32_t const first = FirstOf(character);
      // Macs say all characters that a glyph stands for, such as both hyphens: it shows one.
      bool const isSaid = !cleaned.empty() && cleaned.back() == first && character != last;
      if (!isSaid) AppendCharacter(cleaned, first);
      last = character;
    }
  }
  return cleaned;
}

WordFont::WordFont(Ref<Font> font, WordOptions const& options)
    : font_(std::move(font)),
      keepsLigatures_(options.noLigatureExp),
      leavesGuessesOut_(options.noEncodingGuess),
      readsStandard_(options.unknownToStdEnc) {
  Attempt([&] { Measure(); });  // what cannot be read is taken as usual
}

WordFont::Character const& WordFont::Find(FontCode code) {
  Character* found;
  if (code.size > 2) {
    found = &longCodes_[code.value];
  } else {
    Row& row = rows_[code.size < 2 ? 0 : code.value >> 8 & 0xFF];
    if (!row) row = std::make_unique<Row::element_type>();
    found = &(*row)[code.value & 0xFF];
  }
  if (found->isKnown) return *found;
  std::u16string_view text;
  Attempt([&] { text = font_->TextOf(code); });
  if ((leavesGuessesOut_ || readsStandard_) && font_->GuessesTextOf(code)) {
    std::string_view const name = EncodingOf(GlyphEncoding::Standard)[code.value & 0xFF];
    text = readsStandard_ ? texts_.emplace_back(TextOfGlyphName(name)) : std::u16string_view();
  }
  bool const isPlain = text.size() == 1 && text[0] > 0x20 && text[0] < 0x7F;
  if (!isPlain) {
    std::u16string cleaned = CleanText(text, keepsLigatures_);
    if (cleaned != text) text = texts_.emplace_back(std::move(cleaned));
  }
  bool const mayBeBreak = text == std::u16string_view(&kSoftHyphen, 1);  // that a word did not need: nobody sees it
  bool drawsNothing = false;
  bool const mayBeBlank = text.size() == 1 && IsPrivate(text[0]);  // such as that of small capitals
  if (text.empty() || mayBeBreak || mayBeBlank) {
    Attempt([&] { drawsNothing = font_->Type() != FontKind::Type3 && !font_->OutlineOf(font_->GlyphOf(code)); });
    if (drawsNothing) text = {};
  }
  found->text = text.data();
  found->length = static_cast<uint16_t>(std::min<size_t>(text.size(), UINT16_MAX));
  found->kind = KindOf(text);
  if (text.empty()) {
    bool const isNarrow = font_->Type() == FontKind::Composite && font_->WidthOf(code) == 0;
    if (isNarrow || mayBeBreak) {
      found->kind = CharacterKind::Combining;  // a part of the letter beside it, which has the text
    } else if (drawsNothing) {
      found->kind = CharacterKind::Blank;
    }
  }
  Attempt([&] { found->room = static_cast<float>(font_->WidthOf(code) - SeenWidthOf(*font_, code)); });
  bool const isWide = text.size() > 1 ? found->kind != CharacterKind::Combining : found->kind == CharacterKind::Other;
  if (font_->WidthOf(code) == 0 && !text.empty() && isWide) {  // some converters leave out the widths of such
    Attempt([&] { found->room = static_cast<float>(-FullWidthOf(*font_, code)); });
  }
  found->isKnown = true;
  return *found;
}

void WordFont::Measure() {
  Font::Measures const& measures = font_->GetMeasures();
  isVertical = font_->IsVertical() && font_->VerticalOf({}).advance != 0;
  if (isVertical) {
    ascent = kHighestInColumn;
    descent = kLowestInColumn;
    return;
  }
  if (font_->Type() == FontKind::Type3) {
    em = measures.capHeight / 0.7;  // in a space of any size
    ascent = measures.ascent;
    descent = measures.descent;
    return;
  }
  ascent = std::clamp(measures.ascent, 0.6, 0.8);
  descent = std::clamp(measures.descent, -0.25, -0.15);
  auto const outlineOf = [&](char16_t letter) -> std::optional<Path const*> {
    std::optional<std::string> const code = font_->Encode({&letter, 1});
    if (!code || code->empty()) return {};
    std::string_view rest = *code;
    return font_->OutlineOf(font_->GlyphOf(font_->Next(rest)));
  };
  auto const haveOneShape = [&](std::u16string_view letters) {
    std::optional<Path const*> shape;
    int count = 0;
    for (char16_t const letter : letters) {
      std::optional<Path const*> const next = outlineOf(letter);
      if (!next) continue;
      if (count++ && next != shape) return false;
      shape = next;
    }
    return count > 1;
  };
  auto const find = [&](std::u16string_view letters) -> Path const* {
    for (char16_t const letter : letters) {
      if (Path const* const outline = outlineOf(letter).value_or(nullptr)) return outline;
    }
    return nullptr;
  };
  isShapeless = haveOneShape(u"dpebhlkfqgyacimnorstuvwxzADEGHMNPRSTW0123456789");  // a page may have few of them
  if (isShapeless) return;
  if (Path const* const high = find(u"dbhlkf")) ascent = std::clamp(Bounds(*high).top, 0.3, 1.5);
  if (Path const* const low = find(u"pqgy")) descent = std::clamp(Bounds(*low).bottom, -1.0, -0.05);
}

WordFont& WordFonts::Of(Ref<Font> const& font, WordOptions const& options) {
  int const kind =
      (options.noLigatureExp ? 1 : 0) + (options.noEncodingGuess ? 2 : 0) + (options.unknownToStdEnc ? 4 : 0);
  std::unique_ptr<WordFont>& found = fonts_[{font.Get(), kind}];
  if (!found) found = std::make_unique<WordFont>(font, options);
  return *found;
}
