// From codes to text and back.

#include <utf8proc.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/fonts/font_body.h"
#include "engine/fonts/korean_order.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/syntax/lexer.h"

using std::string_literals::operator""s;

namespace {

constexpr bool IsRightToLeft(char16_t unit) { return unit >= 0x590 && unit < 0x900; }

constexpr bool IsControl(char16_t unit) { return unit < 0x20 || (unit >= 0x7F && unit < 0xA0); }

// Whether it is something to read. Many a map leads to nothing, to a control character, or to a place for private use.
bool IsTelling(std::u16string_view text) {
  auto const isEmpty = [](char16_t unit) { return IsControl(unit) || IsPrivate(unit) || unit >= 0xFFFD; };
  return !std::all_of(text.begin(), text.end(), isEmpty);
}

bool StartsWith(std::string_view text, std::string_view start) { return text.substr(0, start.size()) == start; }

// Of the fonts that everybody knows by their signs.
std::optional<GlyphEncoding> SignsOf(std::string name) {
  for (char& c : name) c = static_cast<char>(c >= 'A' && c <= 'Z' ? c + 32 : c);
  if (name.find("dingbats") != name.npos) return GlyphEncoding::ZapfDingbats;
  name.erase(std::remove(name.begin(), name.end(), ' '), name.end());
  std::string const family = name.substr(0, name.find_first_of(",-"));
  if (family == "symbol" || family == "symbolmt" || family == "symbolstd" || StartsWith(family, "standardsym")) {
    return GlyphEncoding::Symbol;
  }
  if (family == "wingdings2") return GlyphEncoding::Wingdings2;
  if (family == "wingdings3") return GlyphEncoding::Wingdings3;
  if (family == "webdings") return GlyphEncoding::Webdings;
  if (StartsWith(name, "wingdings") && name.find_first_of("23") == name.npos) return GlyphEncoding::Wingdings;
  return std::nullopt;
}

// Many files give the codes of signs as their text: from U+F000 on, behind the code itself as some do.
std::optional<uint8_t> CodeOfSign(std::u16string_view said) {
  if (said.empty() || (said.back() & 0xFF00) != 0xF000) return std::nullopt;
  uint8_t const code = said.back() & 0xFF;
  return said.size() == 1 || (said.size() == 2 && said[0] == code) ? std::optional(code) : std::nullopt;
}

// The code that a letter or sign has in Windows.
std::optional<uint8_t> CodeInWindows(char16_t letter) {
  static std::unordered_map<char16_t, uint8_t> const codes = [] {
    std::unordered_map<char16_t, uint8_t> found;
    GlyphNames const& names = EncodingOf(GlyphEncoding::WinAnsi);
    for (size_t i = 0; i < names.size(); i++) {
      if (std::u16string const text = TextOfGlyphName(names[i]); text.size() == 1) found.emplace(text[0], i);
    }
    return found;
  }();
  auto const found = codes.find(letter);
  return found != codes.end() ? std::optional(found->second) : std::nullopt;
}

// A free office has one font for the signs of many. Which of them has the one that people use by this code: bullets,
// boxes to tick and others.
GlyphEncoding SignsAt(uint8_t code) {
  if (code == 0xB7) return GlyphEncoding::Symbol;
  return (code >= 'O' && code <= 'V') || code == 0xA3 ? GlyphEncoding::Wingdings2 : GlyphEncoding::Wingdings;
}

// The lists of collections tell which variant of an ideograph a font has, though nobody searches for that.
std::u16string WithoutVariant(std::u16string text) {
  bool const isPair = text.size() > 2 && text[text.size() - 2] == 0xDB40 && text.back() >= 0xDD00;
  if (isPair) text.pop_back();
  if (isPair || (text.size() > 1 && text.back() >= 0xFE00 && text.back() <= 0xFE0F)) text.pop_back();
  return text;
}

// Windows has characters of its own for three signs of the Japanese code, and so have those who type them there.
std::u16string SignOfWindows(uint32_t code, std::u16string usual) {
  return code == 0x8160 ? u"～" : code == 0x8161 ? u"∥" : code == 0x817C ? u"－" : std::move(usual);
}

// Texts that went through several programs may still have its codes for dashes and curly quotes.
std::u16string CharacterOfWindows(std::u16string said) {
  bool const isCode = said.size() == 1 && said[0] >= 0x80 && said[0] < 0xA0;
  return isCode ? TextOfGlyphName(EncodingOf(GlyphEncoding::WinAnsi)[said[0]]) : std::move(said);
}

size_t LengthOfCharacter(std::u16string_view text) {
  return text.size() > 1 && IsHighSurrogate(text[0]) && IsLowSurrogate(text[1]) ? 2 : 1;
}

constexpr uint32_t kSpace = 3;  // its usual number

// Around the picture of a letter, as it says itself; nothing when it does not.
Box PictureBox(QorObj procedure) {
  constexpr size_t kMost = 200;
  if (TypeOf(procedure) != ObjectType::Stream) return {};
  std::string begin;
  Attempt([&] { begin = ReadAll(*OpenStream(procedure, StreamMode::Decoded), kMost); });
  syntax::Lexer lexer(begin);
  double numbers[6];  // the width, nothing, and the box
  for (double& number : numbers) {
    syntax::Token const token = lexer.Next();
    if (token.kind != syntax::TokenKind::Number) return {};
    number = token.Number();
  }
  if (lexer.Next().text != "d1") return {};
  double const up = numbers[3] > numbers[5] ? -1 : 1;  // converters leave some pictures upside down
  return {numbers[2], up * numbers[3], numbers[4], up * numbers[5]};
}

// Fonts for formulas have the signs of amounts in the places of others, which are higher. 0: it is none of them.
char16_t SignOfAmount(uint32_t letter, QorObj procedure) {
  if (letter && letter != ':' && letter != ';') return 0;
  Box const box = PictureBox(procedure);
  if (!letter) return box.Width() > 4 * box.Height() ? u'−' : 0;
  if (letter == ':') return box.Height() < 1.5 * box.Width() ? u'.' : 0;
  return box.top < -box.bottom ? u',' : 0;
}

// Whether it lies high above the line, as only accents do, whatever is up.
bool IsAccent(QorObj procedure) {
  Box const box = PictureBox(procedure);
  return std::min(std::abs(box.bottom), std::abs(box.top)) > box.Height();
}

}  // namespace

// ---- The encoding of a simple font ----------------------------------------------------------------------------------

Font::Body::CodeNames const& Font::Body::GlyphNamesByCode() {
  if (!names) {
    Tolerance const tolerance(font.dictionary_, Damage::Accept);
    names = std::make_unique<CodeNames>(ReadEncoding());
  }
  return *names;
}

Font::Body::CodeNames Font::Body::ReadEncoding() {
  CodeNames names;
  QorObj const encoding = GetEntry(font.dictionary_, Names::Encoding);
  QorObj const base = IsDictionary(encoding) ? GetEntry(encoding, Names::BaseEncoding) : encoding;
  std::optional<GlyphEncoding> known = FindEncoding(GetName(base));
  names.isGiven = bool(known);
  std::optional<GlyphEncoding> const signs = SignsByName();
  bool const isTrueType = font.kind_ == FontKind::TrueType;
  if (signs && (!font.IsEmbedded() || (isTrueType && !known))) {
    known = signs;  // whatever encoding files give them
  } else if (!font.IsEmbedded()) {
    if (!known) known = GlyphEncoding::Standard;
  } else if (!known && isTrueType && IsDictionary(encoding) && !HasFlag(FontFlags::Symbolic)) {
    known = GlyphEncoding::Standard;
  }
  if (known && (names.isGiven || font.kind_ != FontKind::Type3)) names.byCode = EncodingOf(*known);
  if (signs && *signs > GlyphEncoding::Wingdings && !font.IsEmbedded()) {
    GlyphNames const& letters = EncodingOf(GlyphEncoding::WinAnsi);  // what it has no characters for stays as it is
    for (size_t i = 0; i < letters.size(); i++) {
      if (names.byCode[i].empty()) names.byCode[i] = letters[i];
    }
  }
  if (known == GlyphEncoding::Standard && !names.isGiven && isTrueType && !font.IsEmbedded()) {
    // What has no meaning there tells that another one was meant.
    GlyphNames const& other = EncodingOf(GlyphEncoding::WinAnsi);
    for (size_t i = 0; i < other.size(); i++) {
      names.areUnsure[i] = i > 0x7F && names.byCode[i] != other[i];
      if (names.byCode[i].empty()) names.byCode[i] = other[i];
    }
  }
  if (known == GlyphEncoding::PdfDoc || known == GlyphEncoding::MacRoman) {
    // Many programs take the one for the standard encoding, and leave signs of formulas out of the other.
    GlyphNames const &standard = EncodingOf(GlyphEncoding::Standard), &letters = EncodingOf(GlyphEncoding::PdfDoc);
    for (size_t i = 0x80; i < names.byCode.size(); i++) {
      bool const isLetter = std::find(letters.begin(), letters.end(), names.byCode[i]) != letters.end();
      names.areUnsure[i] = known == GlyphEncoding::PdfDoc ? names.byCode[i] != standard[i] : !isLetter;
    }
  }
  names.isKnown = bool(known);

  QorObj const differences = GetEntry(encoding, Names::Differences);
  uint32_t code = 0;
  for (int32_t i = 0, count = std::min(CountItems(differences), 0x10000); i < count; i++) {
    QorObj const item = GetItem(differences, i);
    if (TypeOf(item) != ObjectType::Name) {
      code = static_cast<uint32_t>(GetInteger(item));
    } else if (code < 256) {
      names.isGiven = true;
      names.areUnsure[code] = false;
      names.byCode[code++] = names.own.emplace_back(AtomText(GetName(item)));
    }
  }
  return names;
}

std::string Font::GlyphNameOf(uint8_t code) const {
  if (kind_ == FontKind::Composite) return {};
  std::string_view const name = body_->GlyphNamesByCode().byCode[code];
  FontProgram const* const program = name.empty() ? body_->EmbeddedProgram() : nullptr;
  return program ? program->NameOfGlyph(program->GlyphOfBuiltInCode(code)) : std::string(name);
}

// ---- Text -----------------------------------------------------------------------------------------------------------

std::u16string_view Font::TextOf(FontCode code) const {
  if (!body_->text) body_->ReadText();
  std::u16string_view& text = body_->text->byCode[code.value];
  if (!text.data()) {
    Tolerance const tolerance(dictionary_, Damage::Accept);
    std::u16string_view const joined = body_->FindJoinedLetters(code);
    text = body_->text->texts.emplace_back(joined.empty() ? body_->FindText(code) : std::u16string(joined));
  }
  return text;
}

void Font::Body::ReadText() {
  Tolerance const tolerance(font.dictionary_, Damage::Accept);
  auto read = std::make_unique<Text>();
  QorObj const source = GetEntry(font.dictionary_, Names::ToUnicode);
  read->isToUnicodeIdentity = StartsWith(AtomText(GetName(source)), "Identity");
  if (!read->isToUnicodeIdentity) Attempt([&] { read->toUnicode = ReadCharacterMap(source); });
  if (read->toUnicode && !read->toUnicode->HasText()) read->toUnicode = nullptr;
  if (font.kind_ == FontKind::Composite) {
    std::string const& encoding = map->Name();  // such as "UniJIS-UTF16-H"
    read->codesAreUtf16 = StartsWith(encoding, "Uni") &&
                          (encoding.find("-UTF16-") != encoding.npos || encoding.find("-UCS2-") != encoding.npos);
    if (read->codesAreUtf16) read->toUnicode = nullptr;  // some say "T" of a "5"
    std::string const collection = Collection();
    if (!collection.empty()) read->ofCollection = CharacterMap::Named(collection + "-UCS2");
  }
  text = std::move(read);
  Attempt([&] { SortOutLines(); });
  if (text->toUnicode) Attempt([&] { text->ofProgram.merge(FindMiscountedSyllables(*text->toUnicode)); });
  bool const isIndian = font.kind_ == FontKind::Composite && text->toUnicode &&
                        text->toUnicode->HasTextWithin(kFirstIndian, kLastIndian) && EmbeddedProgram();
  if (isIndian) text->syllables = &EmbeddedProgram()->Syllables();
}

// Arabic letters as texts have them, whatever they are joined to.
std::u16string PlainForm(std::u16string const& letter) {
  bool const isJoined = letter.size() == 1 && letter[0] >= 0xFB50 && letter[0] <= 0xFEFC;
  if (!isJoined) return letter;
  utf8proc_int32_t plain[18];
  constexpr auto kPlain = static_cast<utf8proc_option_t>(UTF8PROC_DECOMPOSE | UTF8PROC_COMPAT);
  utf8proc_ssize_t const count = utf8proc_decompose_char(letter[0], plain, 18, kPlain, nullptr);
  return {plain, plain + std::clamp<utf8proc_ssize_t>(count, 0, 18)};
}

FontCode Font::Body::CodeOf(uint32_t value) const {
  std::string const bytes{static_cast<char>(value >> 8), static_cast<char>(value)};
  std::string_view string = std::string_view(bytes).substr(font.kind_ == FontKind::Composite ? 0 : 1);
  return font.Next(string);
}

// Some programs give one letter the text of a whole line in which scripts meet, and the others none. The font program
// may tell all of them.
void Font::Body::SortOutLines() {
  constexpr size_t kLine = 4;
  if (!text->toUnicode) return;
  CharacterMap::SharedTexts shared = text->toUnicode->FindSharedTexts(kLine);
  if (shared.telling.empty()) return FindLostLetters();
  if (!EmbeddedProgram()) return;
  auto const ownText = [&](uint32_t value) { return FindTextOfGlyph(CodeOf(value), NamesOf::AllFonts); };
  std::unordered_map<uint32_t, std::u16string> own;
  for (std::vector<uint32_t> const* const codes : {&shared.silent, &shared.telling}) {
    for (uint32_t const code : *codes) {
      for (char16_t const unit : PlainForm(own[code] = ownText(code))) shared.letters.set(unit);
    }
  }
  bool isOwnInLine = false;
  bool const areTold = std::all_of(shared.telling.begin(), shared.telling.end(), [&](uint32_t code) {
    std::u16string const line = text->toUnicode->TextOf(code), plain = PlainForm(own[code]);
    if (plain.empty()) return false;
    bool const isFromRight = std::any_of(line.begin(), line.end(), IsRightToLeft), isLetter = plain.size() == 1;
    isOwnInLine = isOwnInLine || line.find(plain) != line.npos || (isFromRight && IsRightToLeft(plain[0]));
    bool const isOfOtherFonts = line.find(u' ') != line.npos && line.rfind(plain) == line.size() - plain.size();
    return (isFromRight && isLetter) || isOfOtherFonts ||
           std::all_of(line.begin(), line.end(), [&](char16_t unit) { return shared.letters.test(unit); });
  });
  if (!areTold || !isOwnInLine) return;
  constexpr size_t kBegin = 2;  // of a word, which is too short to tell by itself
  for (uint32_t const code : text->toUnicode->FindSharedTexts(kBegin).telling) {
    std::u16string letter = ownText(code);
    if (!letter.empty()) own[code] = std::move(letter);
  }
  text->ofProgram = std::move(own);
}

// Letters that get no text because another font had them first. No ligature has them, either. From Hindi on, letters
// without text are parts of others.
void Font::Body::FindLostLetters() {
  constexpr size_t kLigature = 2;
  CharacterMap::SharedTexts shared = text->toUnicode->FindSharedTexts(kLigature);
  if (shared.silent.empty() || !EmbeddedProgram()) return;
  for (uint32_t const code : shared.telling) {
    for (char16_t const unit : text->toUnicode->TextOf(code)) shared.letters.set(unit);
  }
  for (uint32_t const code : shared.silent) {
    std::u16string letter = FindTextOfGlyph(CodeOf(code), NamesOf::AllFonts);
    if (letter.size() == 1 && letter[0] < kFirstIndian && !shared.letters.test(letter[0]))
      text->ofProgram[code] = std::move(letter);
  }
}

std::string Font::Body::Collection() {
  std::string_view ordering = GetString(GetEntry(GetEntry(Descendant(), Names::CIDSystemInfo), Names::Ordering));
  if (ordering.empty() || ordering == "Identity") ordering = map->Ordering();
  for (std::string_view const known : {"Japan1", "GB1", "CNS1", "Korea1", "KR"}) {
    if (ordering == known) return "Adobe-" + std::string(known);
  }
  return {};
}

bool Font::HasTextOfOthers(FontCode code) const {
  if (!body_->text) body_->ReadText();
  CharacterMap::Shared const& map = body_->text->toUnicode;
  return map && body_->HasTextOfOthers(code, map->TextOf(code.value));
}

std::u16string_view Font::TextForOthers(FontCode code) const {
  std::u16string_view const own = TextOf(code);
  if (!body_->text) return own;  // a font that knows its texts itself
  auto const said = body_->text->ofSyllables.find(code.value);
  return said == body_->text->ofSyllables.end() ? own : said->second;
}

bool Font::GuessesTextOf(FontCode code) const {
  if (!body_->text) body_->ReadText();
  return !body_->FindKnownText(code) && body_->FindJoinedLetters(code).empty();
}

bool Font::TakesCodeForText(FontCode code) const {
  return kind_ != FontKind::Composite && GuessesTextOf(code) && !body_->UsualGlyphOf(code);
}

std::u16string Font::Body::FindText(FontCode code) {
  if (std::optional<std::u16string> known = FindKnownText(code)) return *std::move(known);
  return GuessText(code);
}

// TeX makes pictures of the letters of some fonts, and names them by their codes: "a30", "x1E", or "30" where a
// converter has given them others. Those of ligatures, and of some letters, mean something else everywhere else.
std::u16string Font::Body::TextOfTeXLetter(FontCode code) {
  constexpr uint32_t kFirst = 11, kLast = 31, kDots = 127, kNone = 256;
  constexpr std::u16string_view kOld[] = {u"ff", u"fi", u"fl", u"ffi", u"ffl", u"ı", u"ȷ", u"`", u"´", u"ˇ", u"˘",
                                          u"¯",  u"˚",  u"",   u"ß",   u"æ",   u"œ", u"ø", u"Æ", u"Œ", u"Ø"};
  constexpr std::u16string_view kNew[] = {u"",  u"", u"‚", u"‹", u"›", u"“",  u"”",  u"„",  u"«",   u"»",  u"–",
                                          u"—", u"", u"",  u"ı", u"ȷ", u"ff", u"fi", u"fl", u"ffi", u"ffl"};
  static_assert(std::size(kOld) == kLast - kFirst + 1 && std::size(kNew) == std::size(kOld));
  // From 128 on: of Latin letters, and of fonts that have nothing but signs.
  constexpr std::u16string_view kLetters = u"ĂĄĆČĎĚĘĞĹĽŁŃŇŊŐŔŘŚŠŞŤŢŰŮŸŹŽŻĲİđ§ăąćčďěęğĺľłńňŋőŕřśšşťţűůÿźžżĳ¡¿£",
                                kSigns = u"˘ˇ˝˵†‡‖‰•℃$¢ƒ₡₩₦₲₱₤℞‽⸘₫™‱¶฿№⁒℮◦℠⁅⁆¢£¤¥¦§¨©ªↄ¬℗®¯°±²³´µ¶·※¹º√¼½¾€";
  constexpr uint32_t kUpper = 128, kUpperLetters = 192;
  static_assert(kLetters.size() == kUpperLetters - kUpper && kSigns.size() == kLetters.size());
  GlyphNames const& names = GlyphNamesByCode().byCode;
  auto const isSign = [](std::string_view name) {
    auto const is = [name](char first, char last) { return name[0] >= first && name[0] <= last; };
    return name.size() == 1 && name[0] > 0 && !is('0', '9') && !is('A', 'Z') && !is('a', 'z');
  };
  bool const areLetters = std::any_of(names.begin(), names.end(), isSign);  // the names, so that "1" is no number
  auto const numberOf = [&](uint32_t place) {
    std::string_view name = names[place];
    if (areLetters && name.size() == 1 && name[0] > 0) return uint32_t(name[0]);
    bool const isHex = StartsWith(name, "#") || StartsWith(name, "x");  // the first one: spelled twice
    bool const isOwnCode = StartsWith(name, "a") || StartsWith(name, "x");
    if (isOwnCode || isHex) name.remove_prefix(1);
    uint32_t number = kNone;
    auto const [end, error] = std::from_chars(name.data(), name.data() + name.size(), number, isHex ? 16 : 10);
    bool const isNumber = error == std::errc() && end == name.data() + name.size() && number < kNone;
    return isNumber && (!isOwnCode || number == place) ? number : kNone;
  };
  uint32_t const place = code.value & 0xFF, letter = numberOf(place);
  if (letter == kNone) return {};
  for (uint32_t i = 0; i + 2 < kNone && names[place][0] != 'a'; i++) {
    bool const areCounted = names[i] == "0" && names[i + 1] == "1" && names[i + 2] == "2";
    if (areCounted && i != '0') return {};
  }
  bool isOld = false;     // the new encoding has nothing there that anybody uses
  bool hasDots = false;   // for umlauts, unless there are no letters
  bool hasBlank = false;  // which TeX never draws: other programs name their pictures so, too
  int plain = 0, upper = 0;
  double narrowest = 1000, widest = 0;  // of the plain letters
  for (uint32_t i = 0; i < kNone; i++) {
    uint32_t const number = numberOf(i);
    if (number == kNone || IsNull(font.ProcedureOf({i, i, 1}))) continue;
    isOld = isOld || (number >= 11 && number <= 15);
    hasDots = hasDots || (number == kDots && IsAccent(font.ProcedureOf({i, i, 1})));
    hasBlank = hasBlank || number == ' ';
    upper += number >= kUpperLetters;
    bool const isPlain = (number | 0x20) >= 'a' && (number | 0x20) <= 'z';
    if (!isPlain) continue;
    plain++;
    narrowest = std::min(narrowest, font.WidthOf({i, i, 1}));
    widest = std::max(widest, font.WidthOf({i, i, 1}));
  }
  isOld = isOld || (hasDots && plain);
  constexpr uint32_t kFirstAccent = 18, kLastAccent = 23;  // in the old one, where formulas have Greek letters
  bool const isAccent = isOld && letter >= kFirstAccent && letter <= kLastAccent;
  if (isAccent && !IsAccent(font.ProcedureOf(code))) return {};
  if (letter >= kFirst && letter <= kLast) return std::u16string((isOld ? kOld : kNew)[letter - kFirst]);
  std::u16string const usual = TextOfGlyphName(EncodingOf(GlyphEncoding::WinAnsi)[letter]);
  if (letter < kUpper) {
    if (isOld && IsAccent(font.ProcedureOf(code))) {  // drawn over the next letter
      if (letter == kDots || letter == '}' || letter == '_')
        return letter == kDots ? u"¨" : letter == '}' ? u"˝" : u"˙";
    }
    if (char16_t const sign = SignOfAmount(letter, font.ProcedureOf(code))) return {sign};
    constexpr std::u16string_view kOldSigns = u"\"\\{|", kMeant = u"”“–—";
    size_t const sign = isOld && widest > narrowest && letter >= ' ' ? kOldSigns.find(letter) : kOldSigns.npos;
    return sign == kOldSigns.npos ? usual : std::u16string(1, kMeant[sign]);
  }
  if (hasBlank) return usual;
  if (upper > plain + 2) {  // as in no Latin text
    if (letter >= kUpperLetters) return {static_cast<char16_t>(u'А' + letter - kUpperLetters)};
    return letter == 156 ? u"Ё" : letter == 157 ? u"№" : letter == 188 ? u"ё" : usual;
  }
  if (letter < kUpperLetters) return {(plain + upper ? kLetters : kSigns)[letter - kUpper]};
  return letter == 0xD7 ? u"Œ" : letter == 0xDF ? u"ẞ" : letter == 0xF7 ? u"œ" : letter == 0xFF ? u"ß" : usual;
}

// Printer drivers that make PDF files name glyphs by their numbers in the font, such as "g36", and those that make
// PostScript "G36"; 0: this is none.
static uint32_t NumberInName(std::string_view name) {
  uint32_t number = 0;
  bool const isNumbered = name.size() > 1 && (name[0] == 'g' || name[0] == 'G');
  if (!isNumbered) return 0;
  auto const [end, error] = std::from_chars(name.data() + 1, name.data() + name.size(), number);
  return error == std::errc() && end == name.data() + name.size() ? number : 0;
}

uint32_t Font::Body::UsualGlyphOf(FontCode code) {
  uint32_t const glyph = NumberInName(font.GlyphNameOf(code.value & 0xFF));
  bool const isSimple = font.kind_ == FontKind::TrueType || font.kind_ == FontKind::Type1;
  return glyph && isSimple && EmbeddedProgram() && HasUsualOrder() ? glyph : 0;
}

// Whoever says nothing mostly means what everybody does.
std::u16string Font::Body::GuessText(FontCode code) {
  if (font.kind_ == FontKind::Type3) {
    if (std::u16string letters = TextOfTeXLetter(code); !letters.empty()) return letters;
  }
  if (font.kind_ != FontKind::Composite) {
    uint32_t const glyph = UsualGlyphOf(code);
    return glyph ? UsualTextOf(glyph) : TextOfGlyphName(EncodingOf(GlyphEncoding::WinAnsi)[code.value & 0xFF]);
  }
  constexpr std::u16string_view kNoCharacter(u"\0", 1);  // as browsers say of ligatures, which have any number
  if (text->toUnicode && text->toUnicode->TextOf(code.value) == kNoCharacter) return {};
  return map->IsIdentity() && !text->ofCollection && HasUsualOrder() ? UsualTextOf(code.cid) : std::u16string();
}

// What a glyph's number means in most TrueType fonts that computers come with; empty for most numbers.
std::u16string Font::Body::UsualTextOf(uint32_t glyph) {
  constexpr uint32_t kDieresis = 98, kBlank = 172, kEuro = 189, kApple = 210, kEnd = 226;  // "Ä" follows on ASCII
  if (glyph >= kBlank && HasOrderOfWindows()) glyph += glyph + 1 < kApple ? 1 : 2;
  if (glyph == kEuro) return u"€";  // which took the place of another sign
  if (glyph < kSpace || glyph >= kEnd) return {};
  uint32_t const code = glyph < kDieresis ? glyph - kSpace + 0x20 : glyph - kDieresis + 0x80;
  return TextOfGlyphName(EncodingOf(GlyphEncoding::MacRoman)[code]);
}

int Font::Body::LinesOfUsual(uint32_t number) {
  if (!EmbeddedProgram()) return 0;
  FontCode code{number, number, 2};
  if (font.kind_ != FontKind::Composite) {
    if (!codesByNumber) {
      codesByNumber.emplace();
      for (uint32_t i = 0; i < 256; i++) codesByNumber->try_emplace(NumberInName(font.GlyphNameOf(i)), i);
    }
    auto const named = codesByNumber->find(number);
    if (named == codesByNumber->end()) return 0;
    code = {named->second, named->second, 1};
  }
  uint32_t const glyph = font.GlyphOf(code);
  Path const* const outline = glyph ? font.OutlineOf(glyph) : nullptr;
  if (!outline) return 0;
  return static_cast<int>(std::count(outline->operators.begin(), outline->operators.end(), PathOperator::MoveTo));
}

// Whether glyphs mean what they do in most fonts. Where a program is there, the shapes of its letters tell: an "A" has
// one hole, a "B" two.
bool Font::Body::HasUsualOrder() {
  if (hasUsualOrder) return *hasUsualOrder;
  constexpr std::string_view kByHoles[] = {"CEFGHIJKLMNSTUVWXYZcfhklmnrstuvwxyz12357", "ADOPRabdeijopq69", "B8"};
  constexpr int kFewest = 5;
  int alike[] = {0, 0, 0};
  bool differs = false;
  for (int holes = 0; holes < 3; holes++) {
    for (char const letter : kByHoles[holes]) {
      int const lines = LinesOfUsual(static_cast<uint32_t>(letter - ' ') + kSpace);
      if (lines) lines == holes + 1 ? void(alike[holes]++) : void(differs = true);
    }
  }
  int const holed = alike[1] + alike[2];
  hasUsualOrder = !EmbeddedProgram() || (!differs && alike[0] > 0 && holed > 0 && alike[0] + holed >= kFewest);
  return *hasUsualOrder;
}

// The order is that of Macs. Most fonts of Windows leave out two of their characters, a blank and the apple, so that
// dashes, quotes and accented capitals have smaller numbers.
bool Font::Body::HasOrderOfWindows() {
  if (hasOrderOfWindows) return *hasOrderOfWindows;
  struct Usual {
    uint32_t number;
    int lines, linesOnMacs;
  };
  constexpr Usual kTelling[] = {
      {177, 1, 3}, {179, 2, 1}, {181, 1, 2}, {183, 3, 1}, {196, 2, 1}};  // en dash or "oe", and so on
  hasOrderOfWindows = true;
  for (Usual const& usual : kTelling) {
    int const lines = LinesOfUsual(usual.number);
    if (lines != usual.lines && lines != usual.linesOnMacs) continue;
    hasOrderOfWindows = lines == usual.lines;
    break;
  }
  return *hasOrderOfWindows;
}

// Some versions of a widespread office give a letter of another font the text of all that follows it, too.
bool Font::Body::HasTextOfOthers(FontCode code, std::u16string_view said) {
  if (said.size() <= LengthOfCharacter(said) || text->toUnicode->HasSilentCodes() || CodeOfSign(said)) return false;
  if (IsControl(said[0]) || IsPrivate(said[0])) return true;  // which are parts of no ligature
  constexpr int kLine = 4;
  constexpr double kNarrowest = 0.11;  // ems
  auto const letters = std::count_if(said.begin(), said.end(), [](char16_t c) { return IsLetter(c) || IsDigit(c); });
  return letters >= kLine && font.WidthOf(code) < kNarrowest * static_cast<double>(letters);
}

// The Thai and Lao vowel "am" is drawn as a ring and the letter "aa". Some programs say that this letter, wherever it
// stands, is the vowel.
std::u16string Font::Body::FindPartOfAm(FontCode code, std::u16string said) {
  std::u16string found = FindTextOfGlyph(code, NamesOf::AllFonts);
  return found.size() == 1 && found[0] == said[0] - 1 ? found : said;
}

// TeX gives some Latin fonts the map of the Chinese one before them, in which each code is an ideograph. Those are all
// as wide as high.
std::u16string Font::Body::FindLatinLetter(FontCode code, std::u16string_view said) {
  constexpr char16_t kFirstIdeograph = 0x2E80, kFirstLigature = 0xFB00;
  bool const isOfMap = font.kind_ == FontKind::Type1 && said.size() == 1 && said[0] >= kFirstIdeograph &&
                       (said[0] & 0xFF) == code.value && std::abs(font.WidthOf(code) - 1) > 0.02;
  std::u16string named = isOfMap ? FindSimpleText(code) : std::u16string();
  bool const isLatin = !named.empty() && (named[0] < kFirstIdeograph || named[0] >= kFirstLigature);
  return isLatin ? named : std::u16string();
}

std::u16string Font::Body::SaidText(FontCode code) {
  std::u16string said = text->toUnicode ? text->toUnicode->TextOf(code.value) : std::u16string();
  if (std::u16string letter = FindLatinLetter(code, said); !letter.empty()) return letter;
  if (HasTextOfOthers(code, said)) said.resize(LengthOfCharacter(said));
  if (said.size() == 1 && (said[0] == 0xE33 || said[0] == 0xEB3)) said = FindPartOfAm(code, std::move(said));
  return said;
}

std::u16string Font::Body::TextOfIndianGlyph(FontCode code, std::u16string said) {
  CharacterMap const& map = *text->toUnicode;
  std::u16string own =
      map.HasGlyphTexts() ? map.GlyphTextOf(code.value) : text->syllables->TextOf(font.GlyphOf(code), said);
  if (own.empty() || own == said) return said;
  bool const isReadable = std::all_of(said.begin(), said.end(), [](char16_t unit) { return IsTelling({&unit, 1}); });
  if (isReadable) text->ofSyllables.try_emplace(code.value, std::move(said));  // callers hold views of the first one
  return own;
}

std::optional<std::u16string> Font::Body::FindKnownText(FontCode code) {
  if (auto const known = text->ofProgram.find(code.value); known != text->ofProgram.end()) return known->second;
  std::u16string said = SaidText(code);
  if (text->syllables && !said.empty()) said = TextOfIndianGlyph(code, std::move(said));
  if (std::u16string letters = LettersCutTo(said, code); !letters.empty()) return letters;
  if (std::u16string sign = FindSign(code, said); !sign.empty()) return sign;
  if (IsTelling(said) || (said.empty() && text->toUnicode && text->toUnicode->IsSilent(code.value))) return said;
  if (HasNoGlyph(code)) return u"";
  std::u16string found = font.kind_ == FontKind::Composite ? FindCompositeText(code) : FindSimpleText(code);
  if (!found.empty()) return found;
  // Browsers say so of pieces of letters, and fonts of which something was redacted of letters that never had a text.
  bool const isNothing = said.empty() ? text->toUnicode && text->toUnicode->GivesNothing(code.value)
                                      : font.kind_ == FontKind::Type3 && said.size() < 2 && !said[0];
  if (font.kind_ != FontKind::Composite && isNothing) return u"";
  if (said.empty() && text->isToUnicodeIdentity) AppendUtf16(said, code.value);
  if (!said.empty() && said[0] && said[0] < 0xFFFD) {
    bool const hasLetters = text->toUnicode && text->toUnicode->HasTextWithin('a', 'z');  // and is no font of signs
    if (said.size() == 1 && hasLetters) said[0] = UsualCharacter(said[0]);
    return CharacterOfWindows(std::move(said));
  }
  if (font.kind_ == FontKind::Composite) return GuessText(code).empty() ? std::optional(u""s) : std::nullopt;
  CodeNames const& given = GlyphNamesByCode();
  if (given.byCode[code.value & 0xFF].empty() && (given.isKnown || CodesAreNumbers())) return u"";
  return {};
}

// Whether letters are numbered by their first use, as what the map says of others tells: then the rest, such as the
// strokes that stretch Arabic words, has no text.
bool Font::Body::CodesAreNumbers() {
  if (!text->toUnicode || font.kind_ != FontKind::TrueType) return false;
  if (text->codesAreNumbers) return *text->codesAreNumbers;
  GlyphNames const& usual = EncodingOf(GlyphEncoding::WinAnsi);
  int alike = 0, different = 0;
  for (uint32_t code = 0; code < usual.size(); code++) {
    std::u16string const said = text->toUnicode->TextOf(code);
    if (IsTelling(said)) (said == TextOfGlyphName(usual[code]) ? alike : different)++;
  }
  text->codesAreNumbers = different > alike;
  return *text->codesAreNumbers;
}

// A widespread converter used to keep only the last letter of ligatures, while their names still tell all of them.
std::u16string Font::Body::LettersCutTo(std::u16string_view said, FontCode code) {
  if (said.size() != 1 || said[0] < 'a' || said[0] > 'z' || font.kind_ == FontKind::Composite) return {};
  std::string_view const name = GlyphNamesByCode().byCode[code.value & 0xFF];
  if (name.size() < 2) return {};
  std::u16string const named = TextOfGlyphName(name);
  std::u16string_view const letters = LettersOf(named);
  return letters.size() > 1 && letters.back() == said[0] ? std::u16string(letters) : std::u16string();
}

std::optional<GlyphEncoding> Font::Body::SignsByName() {
  if (!signsByName) signsByName = SignsOf(font.Name());
  return *signsByName;
}

std::u16string Font::Body::FindSign(FontCode code, std::u16string_view said) {
  std::optional<uint8_t> place = CodeOfSign(said);
  std::optional<GlyphEncoding> signs = SignsByName();
  // macOS gives the letters that have the codes of such signs in other fonts.
  bool const isLetter = said.size() == 1 && (IsLetter(said[0]) || said[0] == u'\u00A7');
  // Other programs give the number of the glyph, which tells nothing.
  bool const isNumber = isLetter && font.kind_ == FontKind::Composite && said[0] == code.cid;
  if (isLetter && !isNumber && signs && *signs >= GlyphEncoding::Wingdings) place = CodeInWindows(said[0]);
  if (!said.empty() && !place) return {};
  if (!signs && place) {
    // Printers call all fonts "F1" and so on, others leave the names of their programs away.
    std::string family = EmbeddedProgram() ? EmbeddedProgram()->GetFacts().family : "";
    if (family.empty()) family = font.Name();
    signs = family == "OpenSymbol" ? SignsAt(*place) : SignsOf(family);
  }
  if (!signs) return {};
  if (said.empty() && font.kind_ == FontKind::TrueType && GlyphNamesByCode().isGiven && EmbeddedProgram()) {
    // Some say that it has the usual letters, which are none, as its program tells.
    constexpr int kMicrosoft = 3, kSymbol = 0;
    bool const isLetter = GlyphNamesByCode().byCode[code.value] == EncodingOf(GlyphEncoding::WinAnsi)[code.value];
    bool const isSign = isLetter && embedded->GlyphOfTableCode(kMicrosoft, kSymbol, 0xF000 + code.value);
    if (isSign) place = static_cast<uint8_t>(code.value);
  }
  if (!place) return {};
  NamesOf const list = *signs == GlyphEncoding::ZapfDingbats ? NamesOf::ZapfDingbats : NamesOf::AllFonts;
  std::u16string const sign = TextOfGlyphName(EncodingOf(*signs)[*place], list);
  return sign.empty() ? std::u16string(said.substr(said.empty() ? 0 : said.size() - 1)) : sign;  // no letter
}

bool Font::Body::HasNoGlyph(FontCode code) {
  return font.kind_ != FontKind::Composite && GlyphNamesByCode().byCode[code.value & 0xFF] == ".notdef";
}

std::u16string Font::Body::FindSimpleText(FontCode code) {
  bool const isDingbats = font.kind_ != FontKind::Type3 && font.Name().find("Dingbats") != std::string::npos;
  NamesOf const list = isDingbats ? NamesOf::ZapfDingbats : NamesOf::AllFonts;
  std::u16string found = TextOfGlyphName(GlyphNamesByCode().byCode[code.value & 0xFF], list);
  return found.empty() ? FindTextOfGlyph(code, list) : found;
}

std::u16string Font::Body::FindCompositeText(FontCode code) {
  std::u16string found;
  if (text->codesAreUtf16) {
    if (text->ofCollection && IsRadical(code.value)) found = text->ofCollection->TextOf(code.cid);
    if (found.size() == 1) return found;
    found.clear();
    if (code.size == 4) found += static_cast<char16_t>(code.value >> 16);
    return found += static_cast<char16_t>(code.value);
  }
  if (text->ofCollection) found = WithoutVariant(text->ofCollection->TextOf(code.cid));
  if (StartsWith(map->Name(), "90ms")) found = SignOfWindows(code.value, std::move(found));
  if (found == u"\u2002") found[0] = u' ';  // a blank of half the width is what others call a blank
  return IsTelling(found) ? found : FindTextOfGlyph(code, NamesOf::AllFonts);
}

// What the program in the file says.
std::u16string Font::Body::FindTextOfGlyph(FontCode code, NamesOf list) {
  FontProgram const* const program = EmbeddedProgram();
  uint32_t const glyph = program ? font.GlyphOf(code) : 0;
  if (!glyph) return {};
  std::u16string found = TextOfGlyphName(program->NameOfGlyph(glyph), list);
  if (!found.empty()) return found;
  if (char32_t const character = program->CharacterOfGlyph(glyph)) AppendUtf16(found, character);
  return IsTelling(found) ? found : std::u16string();
}

// Browsers, macOS and others say what single letters mean, but nothing of ligatures. Only for codes that text uses:
// looking at all shapes of a font would take long.
std::u16string_view Font::Body::FindJoinedLetters(FontCode code) {
  bool const hasUsualCodes = font.kind_ != FontKind::Composite || code.size == 2;
  bool const isLeftOut = hasUsualCodes && text->toUnicode && !text->ofCollection && !text->codesAreUtf16 &&
                         !IsTelling(text->toUnicode->TextOf(code.value)) && !text->toUnicode->IsSilent(code.value) &&
                         !text->ofProgram.count(code.value);
  if (!isLeftOut || (font.kind_ != FontKind::Type3 && !EmbeddedProgram())) return {};
  auto const [known, isNew] = text->joined.try_emplace(code.value);
  if (!isNew) return known->second;
  bool const isNamed =
      !(font.kind_ == FontKind::Composite ? FindTextOfGlyph(code, NamesOf::AllFonts) : FindSimpleText(code)).empty();
  JoinedLetters::Shape const shape = isNamed ? JoinedLetters::Shape() : ShapeOf(code);
  if (!shape.outline) return {};
  if (!text->letters) {
    std::optional<std::vector<Ref<Font>>> others;
    text->letters = std::make_unique<JoinedLetters const>([&](char letter) {
      JoinedLetters::Shape found = ShapeOf(letter);
      if (found.outline || font.kind_ != FontKind::Type3) return found;
      if (!others) others = OtherPartsOfFont();
      for (size_t i = 0; i < others->size() && !found.outline; i++) found = (*others)[i]->body_->ShapeOf(letter);
      return found;
    });
  }
  return known->second = text->letters->In(shape);
}

JoinedLetters::Shape Font::Body::ShapeOf(FontCode code) {
  if (font.kind_ == FontKind::Type3) return {FilledOutlineOf(code), font.WidthOf(code)};
  uint32_t const glyph = font.GlyphOf(code);
  return {glyph ? font.OutlineOf(glyph) : nullptr, font.WidthOf(code)};
}

JoinedLetters::Shape Font::Body::ShapeOf(char letter) {
  if (!text) ReadText();
  if (!text->toUnicode) return {};
  for (uint32_t const value : text->toUnicode->CodesOfText(letter)) {
    if (JoinedLetters::Shape const found = ShapeOf(CodeOf(value)); found.outline) return found;
  }
  return {};
}

// ---- New text -------------------------------------------------------------------------------------------------------

// Whether one look at the map to text tells the code of a character, without reading all codes.
bool Font::Body::SaysAllCodes() { return font.kind_ == FontKind::Composite && map->IsIdentity() && text->toUnicode; }

void Font::Body::ReadCodes() {
  auto read = std::make_unique<Codes>();
  FontProgram const* const program = EmbeddedProgram();
  // Nothing else tells what the codes of such a font mean, or which glyphs other readers take where it is not embedded.
  bool const isSilent = (!program || program->IsCidKeyed()) && SaysAllCodes() && !text->ofCollection;
  auto const add = [&](FontCode code) {
    std::u16string meaning = FindText(code);
    if (meaning.empty() || ((program || font.kind_ == FontKind::Type3) && !HasGlyph(code))) return;
    read->longest = std::max(read->longest, meaning.size());
    auto const [place, isNew] = read->byText.emplace(std::move(meaning), code);
    if (!isNew && ClaimOf(code, place->first) > ClaimOf(place->second, place->first)) place->second = code;
  };
  if (font.kind_ != FontKind::Composite) {
    CodeNames const& names = GlyphNamesByCode();
    constexpr int kMicrosoft = 3, kUnicode = 1;
    bool const goesByCodes = program && !program->HasTable(kMicrosoft, kUnicode);  // which leave no doubt
    for (uint32_t i = 0; i < 256; i++) {
      if (goesByCodes || !names.areUnsure[i]) add({i, i, 1});
    }
  } else {
    bool const countsGlyphs = program && !program->IsCidKeyed() && glyphsByCid.empty();
    // Such as "e.sups", a raised letter: those that the text has are said to be an "e".
    auto const isVariant = [&](FontCode code) {
      return program && !IsSaid(code) && program->NameOfGlyph(font.GlyphOf(code)).find('.') != std::string::npos;
    };
    map->ForEachCode([&](FontCode code) {
      if (isSilent && text->toUnicode->TextOf(code.value).empty()) return;
      if ((!countsGlyphs || code.cid < program->GlyphCount()) && !isVariant(code)) add(code);
    });
  }
  codes = std::move(read);
}

// Many subsets have no glyph for blanks; most draw nothing then, some a box.
bool Font::Body::HasGlyph(FontCode code) {
  if (font.kind_ == FontKind::Type3) return bool(font.ProcedureOf(code));
  if (font.GlyphOf(code)) return true;
  std::u16string_view const meaning = font.TextOf(code);
  return (meaning == u" " || meaning == u"\u00A0" || meaning == u"\u3000") && font.WidthOf(code) > 0 &&
         !font.OutlineOf(0);
}

bool Font::IsLost(FontCode code) const {
  if (!HasSubstitute() || GlyphOf(code)) return false;
  std::u16string_view const meaning = TextOf(code);
  if (!meaning.empty()) return !std::all_of(meaning.begin(), meaning.end(), IsInvisible);
  constexpr uint32_t kFirstLetter = 3;  // behind the signs for what is missing, nothing and the end of a line
  if (kind_ == FontKind::Composite) return code.cid >= kFirstLetter;
  std::string_view const name = body_->GlyphNamesByCode().byCode[code.value & 0xFF];
  return !name.empty() && name[0] != '.' && name != "NULL" && name != "CR" && name != "nonmarkingreturn";
}

// Whether the file itself tells what the code means, so that other readers understand it, too.
bool Font::Body::IsSaid(FontCode code) {
  if (text->toUnicode && IsTelling(text->toUnicode->TextOf(code.value))) return true;
  if (font.kind_ == FontKind::Composite) return text->codesAreUtf16 || text->ofCollection;
  return !TextOfGlyphName(GlyphNamesByCode().byCode[code.value & 0xFF]).empty();
}

// Among the codes that mean the same, new text gets the one that the document is most likely to use itself, and "one"
// rather than "oneoldstyle".
int Font::Body::ClaimOf(FontCode code, std::u16string_view meaning) {
  constexpr size_t kLongest = 100;  // names
  size_t const name = std::min(font.GlyphNameOf(static_cast<uint8_t>(code.value)).size(), kLongest - 1);
  int const claim = 4 * CanShow(code, meaning) + 2 * IsSaid(code) + (font.WidthOf(code) != 0);
  return claim * static_cast<int>(kLongest) - static_cast<int>(name);
}

// Whether the code draws a text. Some subsets keep all glyphs, but only the shapes of those they need, and Type 3 fonts
// have an empty one for all other codes.
bool Font::Body::CanShow(FontCode code, std::u16string_view meaning) {
  if (!HasGlyph(code)) return false;
  if (meaning == u" ") return FullWidthOf(font, code) > 0;  // many subsets have emptied it
  if (std::all_of(meaning.begin(), meaning.end(), IsInvisible)) return true;
  if (font.kind_ == FontKind::Type3) return font.WidthOf(code) != 0;
  if (font.OutlineOf(font.GlyphOf(code))) return true;
  return IsSaid(code) && font.WidthOf(code) != 0 && !DrawsAnything();
}

// Fonts for the invisible text on scanned pages don't, nor do those that were needed for blanks only.
bool Font::Body::DrawsAnything() {
  if (!drawsAnything) {
    bool draws = false;
    for (uint32_t glyph = 1, count = font.Program()->GlyphCount(); glyph < count && !draws; glyph++) {
      draws = font.OutlineOf(glyph) != nullptr;
    }
    drawsAnything = draws;
  }
  return *drawsAnything;
}

bool Font::SaysTextOf(FontCode code) const {
  if (!body_->text) body_->ReadText();
  return body_->IsSaid(code);
}

std::vector<FontCode> Font::CodesOfNewText() const {
  if (!body_->text) body_->ReadText();
  if (!body_->codes) body_->ReadCodes();
  std::vector<FontCode> all;
  for (auto const& [text, code] : body_->codes->byText) all.push_back(code);
  return all;
}

// Many programs write a sign as the letter of its code, such as "ü" for a check mark in Wingdings, or as the code from
// U+F000 on.
std::optional<FontCode> Font::Body::FindSignBy(char16_t letter) {
  std::optional<GlyphEncoding> const signs = SignsByName();
  std::optional<uint8_t> place = signs ? CodeOfSign({&letter, 1}) : std::nullopt;
  if (signs && *signs >= GlyphEncoding::Wingdings && !place) place = CodeInWindows(letter);
  if (!place) return {};
  std::vector<FontCode> found;
  char16_t const listed = 0xF000 + *place;
  if (text->toUnicode) {
    for (uint32_t const code : text->toUnicode->CodesOfText(listed)) found.push_back(CodeOf(code));
  }
  std::u16string const sign = TextOfGlyphName(EncodingOf(*signs)[*place]);
  if (auto const same = codes->byText.find(sign); same != codes->byText.end()) {
    FontCode const usual{*place, *place, 1};  // others may mean the same, but look different
    bool const isUsual = font.kind_ != FontKind::Composite && font.TextOf(usual) == sign;
    found.push_back(isUsual ? usual : same->second);
  }
  for (FontCode const code : found) {
    if (CanShow(code, sign)) return code;
  }
  return {};
}

std::optional<std::string> Font::Encode(std::u16string_view text, size_t* firstMissing) const {
  if (!body_->text) body_->ReadText();
  if (!body_->codes && text.size() == 1 && body_->SaysAllCodes()) {
    for (uint32_t const code : body_->text->toUnicode->CodesOfText(text[0])) {
      if (!body_->CanShow({code, code, 2}, text)) continue;
      return std::string{static_cast<char>(code >> 8), static_cast<char>(code)};
    }
  }
  if (!body_->codes) body_->ReadCodes();
  Body::Codes const& codes = *body_->codes;
  std::string result;
  for (size_t at = 0; at < text.size();) {
    std::u16string_view const rest = text.substr(at);
    size_t size = LengthOfCharacter(rest);
    auto const find = [&](std::u16string_view meaning) {
      auto const found = codes.byText.find(std::u16string(meaning));
      bool const isRight = found != codes.byText.end() && body_->CanShow(found->second, rest.substr(0, size));
      return isRight ? &found->second : nullptr;
    };
    FontCode const* code = find(rest.substr(0, size));
    if (char16_t const twin = code ? 0 : static_cast<char16_t>(TwinOf(rest[0]))) code = find({&twin, 1});
    std::optional<FontCode> const sign = code ? std::nullopt : body_->FindSignBy(rest[0]);
    if (sign) code = &*sign;
    // Ligatures only where the font has nothing else.
    while (!code && size < std::min(codes.longest, rest.size())) code = find(rest.substr(0, ++size));
    for (Ligature const& ligature : kLigatures) {
      if (code || rest.substr(0, ligature.letters.size()) != ligature.letters) continue;
      code = find({&ligature.character, 1});
      size = ligature.letters.size();
    }
    if (!code) {
      if (firstMissing) *firstMissing = at;
      return std::nullopt;
    }
    for (int shift = 8 * (code->size - 1); shift >= 0; shift -= 8) result += static_cast<char>(code->value >> shift);
    at += size;
  }
  return result;
}
