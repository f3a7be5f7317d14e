/*
 * Turns installed fonts into PDF fonts, encodes text in them and writes what documents show of
 * them. MakeFont and MakeCompositeFont describe a font by a Plan and get one shared MadeFont for
 * it. UseFont gives its dictionary in a document and notes the codes in a Use, from which
 * MadeFont::Write later makes program, widths and texts, mostly when ShownFonts settles the
 * document. Text for a document not known yet goes to the temporary one, and FindInPlaceOf
 * replaces its font on the way out. FontForNewText completes fonts of files that lack widths or
 * texts.
 */
#include "engine/fonts/made_font.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <map>
#include <memory>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/api/utf.h"
#include "engine/base/error.h"
#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"
#include "engine/document/document.h"
#include "engine/document/metadata.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/shaping.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "engine/objects/stand_in.h"
#include "engine/objects/temporary_store.h"
#include "engine/writing/spelling.h"

namespace {

std::u16string ToText(char32_t character) {
  std::u16string text;
  if (character) AppendUtf16(text, character);
  return text;
}

// Joiners, marks of direction and the like.
bool OnlySetsOthers(char32_t character) {
  return (character >= 0x200B && character <= 0x200F) || (character >= 0x202A && character <= 0x202E) ||
         (character >= 0x2060 && character <= 0x206F) || character == 0xFEFF;
}

// Many fonts draw signs for these, which no reader of the text is to see. 0 when the font has nothing that is empty.
uint32_t FindEmptyGlyph(FontProgram const& program, char32_t character) {
  constexpr char32_t kZeroWidthBlank = 0x200B, kZeroWidthNoBreakBlank = 0xFEFF;
  // The character's own glyph is tried first, then those of two blanks without width. Each counts
  // only if it neither draws nor moves anything.
  for (char32_t const one : {character, kZeroWidthBlank, kZeroWidthNoBreakBlank}) {
    uint32_t const glyph = program.GlyphOfCharacter(one);
    if (glyph && program.AdvanceOf(glyph) == 0 && program.OutlineOf(glyph).IsEmpty()) return glyph;
  }
  return 0;
}

// ---- Simple fonts ---------------------------------------------------------------------------------------------------

std::vector<GlyphOfByte> ReadOwnEncoding(FontProgram const& program) {
  std::vector<GlyphOfByte> bytes;
  for (int code = 0; code < 256; code++) {
    // Each table is asked only when those before it have nothing. Symbol fonts often have their
    // codes from 0xF000 on, so that 0x41 is found at 0xF041, but some have them as they are.
    uint32_t glyph = program.GlyphOfBuiltInCode(static_cast<uint8_t>(code));
    if (!glyph) glyph = program.GlyphOfTableCode(3, 0, 0xF000 + code);
    if (!glyph) glyph = program.GlyphOfTableCode(3, 0, code);
    if (!glyph) glyph = program.GlyphOfTableCode(1, 0, code);
    // Those without a character of their own are written with their codes.
    char32_t character = program.CharacterOfGlyph(glyph);
    // A character from 0xF000 to 0xF0FF is only a code in disguise: 0xF041 becomes 0x41.
    if (!character || (character & ~0xFF) == 0xF000) character = code;
    // Without a glyph the character is 0 as well, so that no text is written with this code.
    bytes.push_back({static_cast<uint8_t>(code), glyph, program.NameOfGlyph(glyph), glyph ? character : 0});
  }
  return bytes;
}

std::vector<GlyphOfByte> ReadWinAnsi(FontProgram const& program) {
  // Names and characters are the same for all fonts and are worked out once. The glyphs are filled
  // into a copy for each font.
  static std::vector<GlyphOfByte> const plain = [] {
    std::vector<GlyphOfByte> bytes;
    for (int code = 0; code < 256; code++) {
      std::string const name(EncodingOf(GlyphEncoding::WinAnsi)[code]);
      std::u16string const text = TextOfGlyphName(name);
      // The blank and the hyphen are there twice.
      char32_t const character = code == 0xA0 || code == 0xAD ? code : text.empty() ? 0 : text[0];
      bytes.push_back({static_cast<uint8_t>(code), 0, name, character});
    }
    return bytes;
  }();
  std::vector<GlyphOfByte> bytes = plain;
  for (GlyphOfByte& one : bytes) {
    one.glyph = one.character ? FindPlainGlyph(program, one.character) : 0;
    if (!one.glyph) one.character = 0;
  }
  return bytes;
}

// ---- The font -------------------------------------------------------------------------------------------------------

// What the text of the temporary document is for.
struct TextPurpose {
  uint64_t store = 0;  // 0: nobody knows yet
  // Set only while store is 0. It keeps forms apart that may end up in different documents.
  uint64_t batch = 0;  // of forms that callers make before one of them has come into a document
  bool operator==(TextPurpose const& other) const { return store == other.store && batch == other.batch; }
};

// What a document shows of a font.
struct Use {
  HeldObject dictionary;  // null: nothing yet
  std::vector<FontCode> codes;
  // Mirrors codes, so that Show can tell in one step whether a code is there already. Whoever
  // replaces one has to replace the other.
  std::vector<bool> isShown;  // by CID
  // While this is less than the number of codes, the font is pending. Setting it to 0 has
  // everything written again.
  size_t written = 0;         // codes that the dictionary knows of
  bool isWanted = false;      // embedded, since a caller has asked for it
  bool isWhole = false;       // with all characters, shown or not
  bool isEmbedded = false;
  TextPurpose purpose;  // in the temporary document
};

struct Plan {
  Ref<SystemFont> font;
  Ref<CMap> map;  // null for a simple font
  std::string name;
  FontCreateFlags flags;
  std::vector<GlyphOfByte> bytes;  // of a simple font, all 256

  bool IsSymbolic() const { return font->Program().GetFacts().isSymbolic; }
  bool IsTrueType() const { return font->Program().OutlineFormat() == FontProgram::Format::TrueType; }
  QorObj MakeDictionary(QorDoc store) const;
};

int WidthOf(FontProgram const& program, uint32_t glyph) {
  return static_cast<int>(std::lround(program.AdvanceOf(glyph) * 1000));
}

QorObj Plan::MakeDictionary(QorDoc store) const {
  FontProgram const& program = font->Program();
  std::string baseFont = "/BaseFont";
  SpellName(name, baseFont);
  // The codes of a composite font are never those of a standard Latin encoding, so its descriptor
  // says symbolic whatever the font is.
  FontFlags const kind = map || IsSymbolic() ? FontFlags::Symbolic : FontFlags::Nonsymbolic;
  QorObj const descriptor = NewDescriptor(store, name, program.GetFacts(), kind);
  if (map) {
    std::string text =
        IsTrueType() ? "<</Type/Font/Subtype/CIDFontType2/CIDToGIDMap/Identity" : "<</Type/Font/Subtype/CIDFontType0";
    // An Identity map says nothing about characters, so its CIDs belong to no known collection.
    // Other maps name the one whose CIDs they give.
    std::string const ordering = map->IsIdentity() ? "Identity" : map->Ordering();
    QorObj const descendant = NewObject(
        store, text + baseFont + "/CIDSystemInfo<</Registry(Adobe)/Ordering(" + ordering + ")/Supplement 0>>>>");
    PutEntry(descendant, Names::FontDescriptor, descriptor);
    text = "<</Type/Font/Subtype/Type0" + baseFont + "/Encoding";
    SpellName(map->Name(), text);
    // The array begins with null because the text cannot contain an object that exists already.
    // The next line puts the descendant there.
    QorObj const dictionary = NewObject(store, text + "/DescendantFonts[null]>>");
    PutItem(GetEntry(dictionary, Names::DescendantFonts), 0, descendant);
    return dictionary;
  }
  std::string text = "<</Type/Font/Subtype/" + std::string(IsTrueType() ? "TrueType" : "Type1") + baseFont;
  // A symbolic font has no encoding, so that readers take the codes straight to the program.
  if (!IsSymbolic()) text += "/Encoding/WinAnsiEncoding";
  text += "/FirstChar 0/LastChar 255/Widths[";
  // One width for each of the 256 codes, as FirstChar and LastChar say. A simple font thus has all
  // its widths from the start, while Write adds those of a composite font for the codes that are
  // shown.
  for (GlyphOfByte const& one : bytes) text += std::to_string(one.glyph ? WidthOf(program, one.glyph) : 0) + ' ';
  QorObj const dictionary = NewObject(store, text + "]>>");
  PutEntry(dictionary, Names::FontDescriptor, descriptor);
  return dictionary;
}

class MadeFont final : public Font {
 public:
  static Ref<MadeFont> Make(Plan plan);

  // ---- As a font ----------------------------------------------------------------------------------------------------

  double FindWidthOf(FontCode code) const override { return ::WidthOf(program_, GlyphOf(code)) / 1000.0; }
  Vertical VerticalOf(FontCode code) const override { return {-1, {WidthOf(code) / 2, 0.88}}; }  // PDF's own
  std::u16string_view TextOf(FontCode code) const override;
  std::optional<std::string> Encode(std::u16string_view text, size_t* firstMissing) const override;
  uint32_t GlyphOf(FontCode code) const override;
  FontProgram const* Program() const override { return &program_; }
  FontProgram const* ProgramOf(uint32_t) const override { return &program_; }
  Path const* OutlineOf(uint32_t glyph) const override;
  double StretchOf(FontCode) const override { return 1; }
  std::string GlyphNameOf(uint8_t code) const override { return plan_.map ? std::string() : plan_.bytes[code].name; }
  bool IsEmbedded() const override {
    return std::any_of(uses_.begin(), uses_.end(), [](auto const& use) { return use.second.isEmbedded; });
  }

  // ---- In documents -------------------------------------------------------------------------------------------------

  Use& UseIn(QorDoc store) { return uses_[store.value]; }
  void Leave(QorDoc store) { uses_.erase(store.value); }
  QorObj DictionaryIn(QorDoc store);  // a new one where there is none
  void Show(QorDoc store, std::string_view codes);
  void Show(QorDoc store, std::vector<FontCode> const& codes);

  bool IsIdentity() const { return plan_.map && plan_.map->IsIdentity(); }
  // Nobody else can read the codes of an Identity map, and every reader has the standard fonts.
  bool IsToBeEmbedded() const {
    return IsIdentity() || Has(plan_.flags, FontCreateFlags::EmbedOnSave) ||
           (!Has(plan_.flags, FontCreateFlags::DoNotEmbed) && !SystemFont::IsStandard(plan_.name));
  }
  bool IsToBeEmbedded(Use const& use) const { return use.isWanted || IsToBeEmbedded(); }
  // Codes that the dictionary does not know of yet make it pending, and so does a program that is
  // still to be embedded. A font of which nothing is shown has nothing to wait for.
  bool IsPending(Use const& use) const {
    return use.written < use.codes.size() || (IsToBeEmbedded(use) && !use.isEmbedded && !use.codes.empty());
  }
  void CheckRights() const {
    if (!program_.GetFacts().mayBeEmbedded) Fail(EngineError::CannotEmbed, plan_.name);
  }
  void Write(QorDoc store);

  Plan const& GetPlan() const { return plan_; }
  std::string CodeOfGlyph(uint32_t glyph, std::optional<std::u16string_view> text) const;
  // Past 32,767 meanings. MadeFont::Make then starts another font, and whoever holds this one goes
  // on with it.
  bool IsCrowded() const { return meanings_.size() > kCidCount / 2; }  // a new font has more codes for new text

 private:
  MadeFont(Plan plan, QorObj dictionary)
      : Font(dictionary),
        plan_(std::move(plan)),
        program_(plan_.font->Program()),
        vertical_(IsVertical() ? new Shaper(program_) : nullptr),
        lookAlike_(IsVertical() || IsToBeEmbedded() ? nullptr : SystemFont::LookAlike(plan_.name)) {}
  // The code that shows a character and, with an Identity map, stands for the text.
  std::optional<FontCode> CodeOf(char32_t character, std::u16string_view text) const;
  size_t SkipAccents(std::u16string_view text, size_t place, char32_t& letter) const;
  size_t SkipGlyphless(std::u16string_view text, size_t place) const;
  uint32_t GlyphOfCharacter(char32_t character) const;
  // What a code of an Identity map or a simple font shows and says. Documents that know nothing of each other share the
  // font, so that stays as it is once somebody has asked for it.
  struct Meaning {
    uint32_t glyph;
    std::u16string text;
  };
  // Asking is enough to settle a meaning: the code then keeps the glyph and text that the font
  // itself gives it.
  Meaning const& MeaningOf(FontCode code) const;
  Meaning const& Note(uint32_t cid, Meaning meaning) const;
  uint32_t CidOf(uint32_t glyph) const;                            // in the font itself
  uint32_t CidOf(uint32_t glyph, std::u16string_view text) const;  // that stands for the text; 0: there are no more
  uint32_t FreeCid() const;
  std::vector<FontCode> AllCodes() const;
  NewProgram WriteProgram(QorDoc store, Use const& use, QorObj& glyphMap) const;
  QorObj NewGlyphList(QorDoc store, Use const& use) const;

  // program_ refers to the program of the font that this holds, and the members below are built
  // from both, so the order of these four matters.
  Plan const plan_;
  FontProgram const& program_;
  std::unique_ptr<Shaper> const vertical_;  // of a font for vertical writing
  Ref<SystemFont> const lookAlike_;         // that draws the text once the file is read again
  std::unordered_map<uint64_t, Use> uses_;  // by store

  static constexpr uint32_t kCidCount = 0xFFFF;                                // the most glyphs that a program has
  mutable std::unordered_map<uint32_t, uint32_t> ownCids_;                     // by glyph, of a font that has them
  mutable std::unordered_map<uint32_t, Meaning> meanings_;                     // by CID
  // The keys are views of the texts in meanings_. Entries there may be added, but one that is a
  // key must not be changed or removed.
  mutable std::map<std::pair<uint32_t, std::u16string_view>, uint32_t> cids_;  // by meaning
  mutable uint32_t triedCids_ = 0;                                             // that FreeCid need not look at again
  mutable std::unordered_map<uint32_t, std::unique_ptr<Path>> outlines_;
};

// Callers may make the same font for each piece of text. One serves them all, so that a document gets it once, until
// its codes run short.
struct KnownPlans : ThreadPart {
  using Key = std::tuple<SystemFont const*, std::string, std::string, FontCreateFlags>;
  // Entries outlive their fonts. FindCounted tells whether one is still there, and Make then puts
  // a new one in its place.
  std::map<Key, CoreFont> fonts;  // not held
  TextPurpose purpose;
  uint64_t lastBatch = 0;
  bool hasLeft = false;  // something of the present batch

  // By their dictionaries in the temporary document, for one batch each.
  struct Temporary {
    CoreFont font;  // not held
    // Filled once the font has moved on to another purpose; until then its Use has them.
    std::vector<FontCode> codes;
  };
  std::unordered_map<uint64_t, Temporary> temporaries;
  size_t mostTemporaries = 1 << 8;

  void AddTemporary(QorObj dictionary, MadeFont& font);
};

Ref<MadeFont> MadeFont::Make(Plan plan) {
  KnownPlans::Key const key{plan.font.Get(), plan.map ? plan.map->Name() : "", plan.name, plan.flags};
  // The reference stays good while other plans are added, since a map does not move its entries.
  // It is set at the end, once the font exists.
  CoreFont& known = Part<KnownPlans>().fonts[key];
  auto* const present = static_cast<MadeFont*>(FindCounted<Font>(known));
  if (present && !present->IsCrowded()) return present;
  // The key does without the table of bytes, which follows from the font, so it is read only when
  // a new font is really needed.
  if (!plan.map) {
    FontProgram const& program = plan.font->Program();
    plan.bytes = plan.IsSymbolic() ? ReadOwnEncoding(program) : ReadWinAnsi(program);
  }
  // A font needs a dictionary before any document shows it, so its first one is in the temporary
  // document.
  QorDoc const store = Document::Temporary().Store().Handle();
  QorObj const dictionary = plan.MakeDictionary(store);
  Ref<MadeFont> font = new MadeFont(std::move(plan), dictionary);
  // Noted as the dictionary of that document, so that DictionaryIn need not make a second one for
  // the same purpose.
  font->UseIn(store).dictionary = dictionary;
  font->StandFor(dictionary);
  known = Borrow<CoreFont>(font);
  return font;
}

uint32_t MadeFont::GlyphOf(FontCode code) const {
  // A simple font has its table, and an Identity map has what was noted for the code. With any
  // other map the code leads to its text, and the text to the glyph.
  if (!plan_.map) return plan_.bytes[code.value & 0xFF].glyph;
  if (IsIdentity()) return MeaningOf(code).glyph;
  std::u16string_view const text = Font::TextOf(code);
  return text.empty() ? 0 : GlyphOfCharacter(CharacterAt(text, 0));
}

uint32_t MadeFont::GlyphOfCharacter(char32_t character) const {
  if (OnlySetsOthers(character)) return FindEmptyGlyph(program_, character);
  uint32_t const glyph = FindPlainGlyph(program_, character);
  return glyph && vertical_ ? vertical_->VerticalForm(character, glyph) : glyph;
}

MadeFont::Meaning const& MadeFont::MeaningOf(FontCode code) const {
  if (auto const known = meanings_.find(code.cid); known != meanings_.end()) return known->second;
  Meaning meaning;
  if (plan_.map) {
    meaning.glyph = program_.GlyphOfCid(code.cid);
    meaning.text = ToText(program_.CharacterOfGlyph(meaning.glyph));
  } else {
    GlyphOfByte const& byte = plan_.bytes[code.value & 0xFF];
    meaning = {byte.glyph, ToText(byte.character)};
  }
  return Note(code.cid, std::move(meaning));
}

// The order matters: the text is first put where it stays, and the key is then a view of that. If
// another CID has the same meaning already, emplace leaves that one as the answer for new text.
MadeFont::Meaning const& MadeFont::Note(uint32_t cid, Meaning meaning) const {
  Meaning const& noted = meanings_[cid] = std::move(meaning);
  cids_.emplace(std::pair(noted.glyph, std::u16string_view(noted.text)), cid);
  return noted;
}

uint32_t MadeFont::CidOf(uint32_t glyph) const {
  // In a program without CIDs the glyph numbers serve as such.
  if (!program_.IsCidKeyed()) return glyph;
  if (ownCids_.empty()) {
    // Counted down, so that of several CIDs with the same glyph the lowest is written last and
    // remains.
    for (uint32_t cid = 0xFFFF; cid > 0; cid--) ownCids_[program_.GlyphOfCid(cid)] = cid;
  }
  auto const found = ownCids_.find(glyph);
  return found == ownCids_.end() ? 0 : found->second;
}

uint32_t MadeFont::CidOf(uint32_t glyph, std::u16string_view text) const {
  // The same glyph with the same text gets the same code again. If glyph 36 first stands for "A",
  // it usually takes CID 36; if it is then needed for a Greek letter of the same shape, it gets a
  // free CID, so that both can be told apart when the text is copied.
  if (auto const known = cids_.find({glyph, text}); known != cids_.end()) return known->second;
  uint32_t cid = CidOf(glyph);
  if (cid && meanings_.count(cid)) cid = FreeCid();
  if (cid) Note(cid, {glyph, std::u16string(text)});
  return cid;
}

// From the end: first those without a glyph of their own, then those whose glyphs nobody has needed so far.
uint32_t MadeFont::FreeCid() const {
  // Two rounds from 65534 down to 1: the first takes CIDs without a glyph, the second any without
  // a meaning. Meanings are never taken back, so the count goes on from where it was in the last
  // call, and 0 in the end means that all are used up.
  while (triedCids_ < 2 * kCidCount) {
    bool const mayHaveGlyph = triedCids_ >= kCidCount;
    uint32_t const cid = kCidCount - 1 - triedCids_++ % kCidCount;
    if (cid && !meanings_.count(cid) && (mayHaveGlyph || !program_.GlyphOfCid(cid))) return cid;
  }
  return 0;
}

std::optional<FontCode> MadeFont::CodeOf(char32_t character, std::u16string_view text) const {
  if (!plan_.map) {
    // Where several bytes have the same character, the lowest one is used.
    auto const found = std::find_if(plan_.bytes.begin(), plan_.bytes.end(), [character](GlyphOfByte const& one) {
      return one.glyph && one.character == character;
    });
    if (found == plan_.bytes.end()) return std::nullopt;
    return FontCode{found->code, found->code, 1};
  }
  if (!IsIdentity()) {
    // The map may have a code for a character that the font cannot draw, so the glyph is looked up
    // as well before the code is accepted.
    std::optional<std::string> const bytes = Font::Encode(ToText(character), nullptr);
    if (!bytes) return std::nullopt;
    std::string_view rest = *bytes;
    FontCode const code = Next(rest);
    if (!GlyphOf(code)) return std::nullopt;
    return code;
  }
  // Codes of an Identity map mean nothing without the program, so a font that may not be embedded
  // can write no text this way.
  if (!program_.GetFacts().mayBeEmbedded) return std::nullopt;
  uint32_t const glyph = GlyphOfCharacter(character), cid = glyph ? CidOf(glyph, text) : 0;
  if (!cid) return std::nullopt;
  return FontCode{cid, cid, 2};
}

// Accents that are written behind their letter become part of it, since most fonts would draw them beside it. Not so in
// text from right to left: it comes as it is seen, where they stand before their letter.
size_t MadeFont::SkipAccents(std::u16string_view text, size_t place, char32_t& letter) const {
  auto const isAccent = [](char16_t unit) {
    bool const isRightToLeft = unit >= 0x590 && unit < 0x900;
    return !isRightToLeft && CategoryOf(unit) == UTF8PROC_CATEGORY_MN;
  };
  char32_t whole = letter;
  for (size_t i = place; IsIdentity() && i < text.size() && isAccent(text[i]);) {
    whole = Composed(whole, text[i++]);
    if (!whole) break;
    // A step without a glyph may still lead to one that has it: "a" with a circumflex and then an
    // acute is tried as "â" and as "ấ". If the font has only the second, both accents are taken at
    // once. If it has neither, place stays and the accents are encoded by themselves.
    if (!GlyphOfCharacter(whole)) continue;
    letter = whole;
    place = i;
  }
  return place;
}

// What sets others goes with a letter beside it where the font has no empty glyph.
size_t MadeFont::SkipGlyphless(std::u16string_view text, size_t place) const {
  while (IsIdentity() && place < text.size() && OnlySetsOthers(text[place]) && !GlyphOfCharacter(text[place])) place++;
  return place;
}

std::optional<std::string> MadeFont::Encode(std::u16string_view text, size_t* firstMissing) const {
  std::string codes;
  for (size_t place = 0; place < text.size();) {
    size_t const letter = SkipGlyphless(text, place);
    if (letter == text.size()) break;  // there is nothing to be seen
    char32_t character = CharacterAt(text, letter);
    size_t const end = SkipAccents(text, letter + (character < 0x10000 ? 1 : 2), character);
    size_t const next = SkipGlyphless(text, end);
    // The whole stretch goes along, with accents and joiners, so that the code of an Identity map
    // says all of it although it shows one glyph.
    std::optional<FontCode> const code = CodeOf(character, text.substr(place, next - place));
    if (!code) {
      // The place of the letter itself, behind any joiners that were skipped. Codes found before
      // it are dropped, so a caller gets the whole text or nothing.
      if (firstMissing) *firstMissing = letter;
      return std::nullopt;
    }
    // The high byte comes first: 0x0124 with a size of 2 becomes the bytes 01 and 24.
    for (int i = code->size; i-- > 0;) codes += static_cast<char>(code->value >> 8 * i);
    place = next;
  }
  return codes;
}

std::string MadeFont::CodeOfGlyph(uint32_t glyph, std::optional<std::u16string_view> text) const {
  if (!IsIdentity()) Refuse("Writing glyphs by their numbers in a font without an Identity map");
  uint32_t cid = 0;
  // Without a text from the caller, the glyph stands for the character that the font gives it.
  // Numbers past the last glyph leave the CID at 0 and fail below.
  if (glyph < program_.GlyphCount()) cid = CidOf(glyph, text ? *text : ToText(program_.CharacterOfGlyph(glyph)));
  if (!cid) Fail(EngineError::CharacterMissing, "glyph " + std::to_string(glyph));
  CheckRights();
  return {static_cast<char>(cid >> 8), static_cast<char>(cid)};
}

std::u16string_view MadeFont::TextOf(FontCode code) const {
  if (plan_.map && !IsIdentity()) return Font::TextOf(code);
  // The view stays good as long as the font, since noted meanings are kept.
  return MeaningOf(code).text;
}

Path const* MadeFont::OutlineOf(uint32_t glyph) const {
  std::unique_ptr<Path>& outline = outlines_[glyph];
  if (!outline) {
    // A font that is not embedded is drawn with its look-alike once the file is read again, so the
    // same outlines are used here. Where that lacks the character, the font's own outline serves.
    FontProgram const* const look = lookAlike_ ? &lookAlike_->Program() : nullptr;
    uint32_t const similar = look ? look->GlyphOfCharacter(program_.CharacterOfGlyph(glyph)) : 0;
    outline = std::make_unique<Path>(similar ? look->OutlineOf(similar) : program_.OutlineOf(glyph));
  }
  // Empty outlines are kept, too, so that blanks are not looked up each time, but callers get null
  // for them.
  return outline->IsEmpty() ? nullptr : outline.get();
}

// ---- In documents ---------------------------------------------------------------------------------------------------

void KnownPlans::AddTemporary(QorObj dictionary, MadeFont& font) {
  // Entries whose dictionary or font has gone are only cleared out when the limit is reached. The
  // limit then becomes twice what remains, if that is more: 200 left make it 400, while 100 left
  // keep it at 256. So the cost of clearing stays small for each new entry.
  if (temporaries.size() >= mostTemporaries) {
    for (auto i = temporaries.begin(); i != temporaries.end();) {
      bool const isGone = IsNull({{i->first}}) || !FindCounted<Font>(i->second.font);
      i = isGone ? temporaries.erase(i) : std::next(i);
    }
    mostTemporaries = std::max(mostTemporaries, 2 * temporaries.size());
  }
  temporaries[dictionary.value].font = Borrow<CoreFont>(Ref<Font>(&font));
}

QorObj MadeFont::DictionaryIn(QorDoc store) {
  Use& use = UseIn(store);
  KnownPlans& plans = Part<KnownPlans>();
  // Only the temporary document changes its purpose. In others both sides are the empty purpose,
  // so a Use there is never given up here.
  TextPurpose const purpose = store == TemporaryStore().Handle() ? plans.purpose : TextPurpose();
  if (!(use.purpose == purpose)) {
    auto const old = plans.temporaries.find(use.dictionary.Get().value);
    // The old dictionary may still be in content that has not reached its document. FindInPlaceOf
    // gets the codes from here when that happens.
    if (old != plans.temporaries.end()) old->second.codes = std::move(use.codes);
    use = {};
  }
  use.purpose = purpose;
  if (IsNull(use.dictionary)) {  // also when new content was taken back, and the font with it
    use.dictionary = plan_.MakeDictionary(store);
    // The codes are kept but count as unwritten, so that Write gives the new dictionary all of
    // them.
    use.written = 0;
    use.isEmbedded = false;
    StandFor(use.dictionary);
    if (purpose.batch) plans.AddTemporary(use.dictionary, *this);
  }
  return use.dictionary;
}

void MadeFont::Show(QorDoc store, std::string_view codes) {
  std::vector<FontCode> shown;
  while (!codes.empty()) shown.push_back(Next(codes));
  Show(store, shown);
}

void MadeFont::Show(QorDoc store, std::vector<FontCode> const& codes) {
  Use& use = UseIn(store);
  for (FontCode const code : codes) {
    // Grows to twice the CID, so that rising CIDs do not enlarge it each time: 300 makes 600. The
    // least of 256 also covers CID 0.
    if (use.isShown.size() <= code.cid) use.isShown.resize(std::max<size_t>(256, size_t{code.cid} * 2));
    if (use.isShown[code.cid]) continue;
    use.isShown[code.cid] = true;
    use.codes.push_back(code);
  }
}

// Of a simple font, or one with an Identity map.
std::vector<FontCode> MadeFont::AllCodes() const {
  std::vector<FontCode> codes;
  // The table is empty for a composite font, and the second loop runs only for an Identity map, so
  // one of the two fills the list.
  for (GlyphOfByte const& one : plan_.bytes) {
    if (one.glyph) codes.push_back({one.code, one.code, 1});
  }
  for (uint32_t cid = 1; IsIdentity() && cid < kCidCount; cid++) {
    if (program_.GlyphOfCid(cid)) codes.push_back({cid, cid, 2});
  }
  return codes;
}

NewProgram MadeFont::WriteProgram(QorDoc store, Use const& use, QorObj& glyphMap) const {
  // This asks for the rights alone. A whole font that a caller wants is covered by the codes that
  // Write has added to the Use.
  bool const isWhole = !program_.GetFacts().mayBeSubset;
  if (!plan_.map) {
    std::vector<GlyphOfByte> glyphs;
    for (GlyphOfByte const& one : plan_.bytes) {
      if (one.glyph && (isWhole || (one.code < use.isShown.size() && use.isShown[one.code]))) glyphs.push_back(one);
    }
    return NewProgramStream(store, EmbedForBytes(program_, glyphs, IsSymbolic(plan_.IsSymbolic())));
  }
  std::vector<GlyphOfCid> glyphs;
  for (FontCode const code : use.codes) glyphs.push_back({code.cid, GlyphOf(code)});
  for (uint32_t cid = 1; isWhole && IsIdentity() && cid < kCidCount; cid++) {
    uint32_t const glyph = program_.GlyphOfCid(cid);
    // CIDs that are shown are left out, as they may have been given another glyph than the program
    // has for them.
    if (glyph && (cid >= use.isShown.size() || !use.isShown[cid])) glyphs.push_back({cid, glyph});
  }
  bool const areNumbers =
      std::all_of(glyphs.begin(), glyphs.end(), [](GlyphOfCid one) { return one.cid == one.glyph; });
  // Without this map the dictionary keeps the Identity that MakeDictionary wrote, which is right
  // as long as each CID is the number of its glyph.
  if (plan_.IsTrueType() && !areNumbers) glyphMap = NewGlyphMap(store, glyphs);
  return NewProgramStream(store, EmbedForCids(program_, glyphs));
}

// Null where nobody asks for it.
QorObj MadeFont::NewGlyphList(QorDoc store, Use const& use) const {
  // Content in the temporary document is judged by the document it is meant for, if that is known.
  Document* const reader = use.purpose.store ? Document::Find(CoreDoc{{use.purpose.store}}) : nullptr;
  if (!plan_.map || use.codes.empty() || !NeedsGlyphLists(reader ? *reader : Document::Of(store))) return {};
  // Needs the codes sorted by CID, which Write does, since the last one sets the length. There is
  // a bit for each CID, the highest bit first: CID 10 is bit 0x20 of the second byte, so 2 bytes
  // are enough for it.
  std::string bits(use.codes.back().cid / 8 + 1, '\0');
  bits[0] = static_cast<char>(0x80);  // the glyph for what is missing
  for (FontCode const code : use.codes)
    bits[code.cid / 8] = static_cast<char>(bits[code.cid / 8] | 0x80 >> code.cid % 8);
  return NewFlateStream(store, bits);
}

// First all that is new, then the changes.
void MadeFont::Write(QorDoc store) {
  Use& use = UseIn(store);
  if (IsNull(use.dictionary) || !IsPending(use)) return;
  bool const embeds = IsToBeEmbedded(use);
  // Before anything is made or changed, so that a refusal leaves the document as it was.
  if (embeds) CheckRights();
  // Has to come before the sorting and the lists below, which go by the codes of the Use. Codes
  // that are there already are not added twice.
  if (use.isWhole) Show(store, AllCodes());
  // The glyph list relies on this order, and it makes the text for the tag depend on which codes
  // are shown and not on which came first.
  std::sort(use.codes.begin(), use.codes.end(), [](FontCode a, FontCode b) { return a.cid < b.cid; });
  std::vector<CodeText> texts;
  std::vector<CodeWidth> widths;
  std::string tag = AtomText(GetName(GetEntry(use.dictionary, Names::Encoding))).data() + plan_.name;
  for (FontCode const code : use.codes) {
    if (std::u16string_view const text = TextOf(code); !text.empty()) texts.push_back({code, text});
    widths.push_back({code.cid, ::WidthOf(program_, GlyphOf(code))});
    tag += ' ' + std::to_string(code.cid);
  }
  QorObj glyphMap;
  NewProgram const program = embeds ? WriteProgram(store, use, glyphMap) : NewProgram();
  QorObj const toUnicode = NewToUnicode(store, texts), glyphList = embeds ? NewGlyphList(store, use) : QorObj();

  QorObj const dictionary = use.dictionary;
  // In a composite font the descendant has the descriptor and the widths; a simple font has them
  // itself.
  QorObj const holder = plan_.map ? GetItem(GetEntry(dictionary, Names::DescendantFonts), 0) : dictionary;
  QorObj const descriptor = GetEntry(holder, Names::FontDescriptor);
  // A font is written again whenever more of it is shown. What the last time left is destroyed
  // once the entry no longer leads to it, or the file would keep it for nothing.
  auto const replace = [](QorObj object, Atom key, QorObj value) {
    QorObj const old = GetEntry(object, key);
    PutEntry(object, key, value);
    Destroy(old);
  };
  replace(dictionary, Names::ToUnicode, toUnicode);
  // A simple font got its widths with the dictionary.
  if (plan_.map) PutEntry(holder, Names::W, NewFromText(SpellCidWidths(widths)));
  if (!IsNull(glyphMap)) replace(holder, Names::CIDToGIDMap, glyphMap);
  if (embeds) {
    // To be read before AttachProgram, which puts the new program in the same entry.
    QorObj const old = GetEntry(descriptor, program.key);
    AttachProgram({dictionary, holder, descriptor}, program,
                  (program_.GetFacts().mayBeSubset ? SubsetTag(tag) : "") + plan_.name);
    Destroy(old);
    if (!IsNull(glyphList)) replace(descriptor, Names::CIDSet, glyphList);
  }
  use.isEmbedded = embeds;
  use.written = use.codes.size();
}

// The made fonts that a document shows.
class ShownFonts : public DocumentPart {
 public:
  explicit ShownFonts(Document& document)
      : store_(document.Store().Handle()), isTemporary_(store_.value == TemporaryStore().Handle().value) {}
  ~ShownFonts() override {
    // A font may live longer than the document, and its Use would stay behind under a store that
    // has gone.
    for (auto const& [font, reference] : fonts_) font->Leave(store_);
  }

  void Add(MadeFont& font) {
    // The reference keeps the font alive until its codes are written, even if callers have let go
    // of it. That also keeps the pointer that serves as the key good.
    fonts_[&font] = &font;
    isPending_ = true;
    // The temporary document lives on and on, and would keep them all.
    constexpr size_t kMost = 64;
    if (isTemporary_ && fonts_.size() > kMost) Write(SaveFlags::None);
  }

  bool HasPendingChanges() override { return isPending_; }
  void Settle(Purpose purpose, SaveFlags flags) override {
    // Reading can do without the programs, so the fonts go on gathering codes and are not written
    // each time.
    if (purpose != Purpose::Reading) Write(flags);
  }

 private:
  void Write(SaveFlags flags) {
    if (!isPending_) return;
    for (auto const& [font, reference] : fonts_) {
      // Text in an Identity font cannot be read without its program and map, and a font that a
      // caller wants embedded was promised, so neither is put off by the flag.
      bool const canWait = !font->IsIdentity() && !font->UseIn(store_).isWanted;
      if (!canWait || !Has(flags, SaveFlags::SkipFontPreparation)) font->Write(store_);
    }
    isPending_ = false;
    // Lets go of the fonts, so that those nobody else holds can end.
    if (isTemporary_) fonts_.clear();
  }

  QorDoc const store_;
  bool const isTemporary_;
  bool isPending_ = false;
  std::unordered_map<MadeFont*, Ref<MadeFont>> fonts_;
};

// Null for a font that comes from a file, which the functions below treat in another way.
MadeFont* AsMade(Font const& font) { return dynamic_cast<MadeFont*>(const_cast<Font*>(&font)); }

// Readers know fonts by names without blanks.
std::string PdfNameOf(std::string_view name) {
  std::string result(name);
  result.erase(std::remove(result.begin(), result.end(), ' '), result.end());
  return result;
}

}  // namespace

Ref<Font> MakeFont(Ref<SystemFont> const& font, FontCreateFlags flags) {
  FontProgram const& program = font->Program();
  // Neither vertical writing nor a program with CIDs fits a simple font with its single bytes, so
  // these get an Identity map with codes of two bytes.
  if (font->IsVertical() || program.IsCidKeyed()) {
    return MakeCompositeFont(font, CMap::Named(font->IsVertical() ? "Identity-V" : "Identity-H"), Atom::None, flags);
  }
  return MadeFont::Make({font, nullptr, PdfNameOf(font->Name()), flags, {}});
}

Ref<Font> MakeCompositeFont(Ref<SystemFont> const& font, Ref<CMap> const& map, Atom name, FontCreateFlags flags) {
  bool const isNamed = name != Atom::None && name != Atom::Empty;
  return MadeFont::Make({font, map, PdfNameOf(isNamed ? AtomText(name) : font->Name()), flags, {}});
}

std::string CodeOfGlyph(Font const& font, uint32_t glyph, std::optional<std::u16string_view> text) {
  MadeFont const* const made = AsMade(font);
  if (!made) Refuse("Writing glyphs by their numbers in a file's font");
  return made->CodeOfGlyph(glyph, text);
}

void CheckRights(Font const& font) {
  // Other fonts can do without being embedded, so only an Identity font is checked this early.
  if (MadeFont const* const made = AsMade(font); made && made->IsIdentity()) made->CheckRights();
}

namespace {

template <class Codes>
QorObj UseMade(MadeFont& font, QorDoc store, Codes const& codes) {
  if (font.IsToBeEmbedded(font.UseIn(store))) font.CheckRights();
  QorObj const dictionary = font.DictionaryIn(store);
  // After DictionaryIn, which may start a new Use and would drop codes that were noted before.
  font.Show(store, codes);
  if (font.IsPending(font.UseIn(store))) Document::Of(store).Part<ShownFonts>().Add(font);
  return dictionary;
}

// Text that comes from the temporary document shows the font that others of its kind have here already.
QorObj FindInPlaceOf(QorObj temporary, QorDoc target) {
  KnownPlans& plans = Part<KnownPlans>();
  auto const found = plans.temporaries.find(temporary.value);
  // Dictionaries that are not from a made font, and targets that are no open document, are left to
  // the caller.
  if (found == plans.temporaries.end() || !Document::Find(CoreDoc{{target.value}})) return {};
  auto* const font = static_cast<MadeFont*>(FindCounted<Font>(found->second.font));
  if (!font || target == TemporaryStore().Handle()) return {};
  Use const& present = font->UseIn(GetStore(temporary));
  bool const isPresent = present.dictionary.Get() == temporary;
  // Something of this batch now belongs to a document, so ShowTemporarilyFor must not add to the
  // same batch any more.
  if (isPresent && present.purpose == plans.purpose) plans.hasLeft = true;
  // If the font has moved on to another purpose, its Use tells of other text, and the codes that
  // DictionaryIn put aside are taken.
  return UseMade(*font, target, std::vector<FontCode>(isPresent ? present.codes : found->second.codes));
}

// Sets the function while the program starts. The variable is there only to have that done.
[[maybe_unused]] bool const isStandInSet = !SetStandIn(FindInPlaceOf);

}  // namespace

QorObj UseFont(QorDoc store, Font const& font, std::string_view codes) {
  if (MadeFont* const made = AsMade(font)) return UseMade(*made, store, codes);
  QorObj dictionary = font.Dictionary();
  // An object can only be referred to within its own store, so a font of another document is
  // brought over first.
  if (IsIndirect(dictionary) && GetStore(dictionary) != store) {
    dictionary = Import(*ObjectStore::Find(GetStore(dictionary)), *ObjectStore::Find(store)).Bring(dictionary);
  }
  if (IsNull(dictionary)) Refuse("Writing text in a font that has gone with its document");
  return dictionary;
}

namespace {

// The copies that new text has brought, which stand for themselves, too.
struct CompleteFonts : DocumentPart {
  explicit CompleteFonts(Document&) {}
  struct Copy {
    Ref<Font> source, font;
  };
  // By the dictionary that was completed, and by that of the copy.
  std::map<uint64_t, Copy> bySource;
};

bool LacksWidth(Font const& font, FontCode code) {
  constexpr double kSame = 0.002;  // files round
  // 0.500 and 0.501 count as the same, 0.500 and 0.503 do not.
  return std::abs(FullWidthOf(font, code) - font.WidthOf(code)) > kSame;
}

// Many fonts have one glyph for both hyphens, and say that it is the soft one, which nobody types.
constexpr std::u16string_view kSoftHyphen = u"\u00AD";

bool LacksText(Font const& font, FontCode code) {
  std::u16string_view const text = font.TextOf(code);
  // Simple fonts are never said to lack text. In composite ones it is lacking where the font knows
  // the text by other means than saying it, or says the soft hyphen.
  return font.Type() == FontKind::Composite && !text.empty() && (!font.SaysTextOf(code) || text == kSoftHyphen);
}

// Those that draw something, and blanks: many subsets keep all glyphs, but only the shapes of those they need.
std::vector<FontCode> CodesThatCanBeSeen(Font const& font) {
  std::vector<FontCode> codes = font.CodesOfNewText();
  auto const isEmpty = [&font](FontCode code) {
    std::u16string_view const text = font.TextOf(code);
    // Also true for an empty text, so that codes about which nothing is known stay in the list.
    if (std::all_of(text.begin(), text.end(), IsInvisible)) return false;
    uint32_t const glyph = font.GlyphOf(code);
    // ProgramOf gets the whole number, the program itself only the lower 16 bits, which are the
    // glyph's number there.
    return font.ProgramOf(glyph)->OutlineOf(glyph & 0xFFFF).IsEmpty();
  };
  codes.erase(std::remove_if(codes.begin(), codes.end(), isEmpty), codes.end());
  return codes;
}

void AddWidths(Font const& font, std::vector<FontCode> const& codes, QorObj dictionary) {
  if (font.Type() != FontKind::Composite) {
    std::string widths = "[";
    // All 256 are written anew, so that the array fits the FirstChar and LastChar set below
    // whatever range there was.
    for (uint32_t code = 0; code < 256; code++) widths += FormatReal(FullWidthOf(font, {code, code, 1}) * 1000) + ' ';
    PutEntry(dictionary, Names::FirstChar, NewInteger({}, 0));
    PutEntry(dictionary, Names::LastChar, NewInteger({}, 255));
    PutEntry(dictionary, Names::Widths, NewFromText(widths + ']'));
    return;
  }
  // Sorts by CID and leaves one width where several codes lead to the same CID.
  std::map<uint32_t, int> byCid;
  for (FontCode const code : codes) {
    if (LacksWidth(font, code)) byCid[code.cid] = static_cast<int>(std::lround(FullWidthOf(font, code) * 1000));
  }
  std::vector<CodeWidth> widths;
  for (auto const& [cid, width] : byCid) widths.push_back({cid, width});
  // The descendant may be shared with another font, which is not to change.
  QorObj const descendant = OwnDescendant(dictionary), old = GetEntry(descendant, Names::W),
               all = NewFromText(SpellCidWidths(widths));
  // The old items are copied behind the new ones, so that no width the file gives is lost.
  for (int32_t i = 0; i < CountItems(old); i++) PutItem(all, CountItems(all), GetItem(old, i));
  PutEntry(descendant, Names::W, all);
}

// Else other readers would find nothing there, or other letters.
void AddTexts(Font const& font, std::vector<FontCode> const& codes, QorObj dictionary) {
  QorObj const source = GetEntry(dictionary, Names::ToUnicode);
  std::map<uint32_t, CodeText> texts;
  for (FontCode const code : codes) {
    std::u16string_view const text = font.TextOf(code);
    // These are set first, and try_emplace below does not replace them, so a hyphen wins over the
    // soft one in the old map.
    if (LacksText(font, code)) texts[code.value] = {code, text == kSoftHyphen ? u"-" : text};
  }
  if (texts.empty() || TypeOf(source) == ObjectType::Name) return;
  // A deque does not move its strings as it grows, so that views of them stay good until the new
  // map is written.
  std::deque<std::u16string> said, ofGlyphs;
  if (CharacterMap::Shared const old = ReadCharacterMap(source)) {
    CMap::From(GetEntry(dictionary, Names::Encoding))->ForEachCode([&](FontCode code) {
      std::u16string text = old->TextOf(code.value);
      // A code without text is passed over, unless the old map says on purpose that it has none.
      if (text.empty() && !old->IsSilent(code.value)) return;
      std::u16string_view const ofGlyph = ofGlyphs.emplace_back(old->GlyphTextOf(code.value));
      texts.try_emplace(code.value, CodeText{code, said.emplace_back(std::move(text)), ofGlyph});
    });
  }
  std::vector<CodeText> all;
  for (auto const& [value, text] : texts) all.push_back(text);
  PutEntry(dictionary, Names::ToUnicode, NewToUnicode(GetStore(dictionary), all));
}

}  // namespace

double FullWidthOf(Font const& font, FontCode code) {
  double const width = font.WidthOf(code);
  // What the file says comes first. The program is asked only where nothing is said, and not where
  // a composite font is drawn with a substitute, whose widths are not those of the font.
  if (font.SaysWidthOf(code) || font.Type() == FontKind::Type3) return width;
  if (font.Type() == FontKind::Composite && font.HasSubstitute()) return width;
  uint32_t const glyph = font.GlyphOf(code);
  FontProgram const* const program = glyph ? font.ProgramOf(glyph) : nullptr;
  return program ? program->AdvanceOf(glyph & 0xFFFF) : width;
}

double SeenWidthOf(Font const& font, FontCode code) {
  double const width = font.WidthOf(code), full = FullWidthOf(font, code);
  // Without any widths PDF has 1000 for each CID. A glyph that is only 0.55 wide then seems to
  // have a wide gap behind it, so the program's width is taken, but only where it is the smaller
  // one.
  return full > 0 && full < width && SaysNoWidths(font.Dictionary()) ? full : width;
}

bool SaysNoWidths(QorObj dictionary) {
  QorObj const descendant = GetItem(GetEntry(dictionary, Names::DescendantFonts), 0);
  // False for a simple font, which has no descendant.
  return IsDictionary(descendant) && !HasEntry(descendant, Names::DW) && !HasEntry(descendant, Names::W);
}

bool LacksWidths(QorObj dictionary, std::vector<FontCode> const& codes) {
  Ref<Font> const font = Font::Of(dictionary);
  return std::any_of(codes.begin(), codes.end(), [&](FontCode code) { return LacksWidth(*font, code); });
}

void SayWidths(QorObj dictionary, std::vector<FontCode> const& codes) {
  AddWidths(*Font::Of(dictionary), codes, dictionary);
}

Ref<Font> FontForNewText(Ref<Font> const& font, std::string_view codes) {
  QorObj const dictionary = font->Dictionary();
  Document* const document = Document::Find(dictionary);
  // Returned as they are: a font without an open document, a made font, which gets its widths and
  // texts from Write, and a simple font that has a map of its own.
  if (!document || AsMade(*font) || !MapOfSimpleFont(dictionary).empty()) return font;
  bool isComplete = true;
  // One code that lacks something is enough, so the rest need not be looked at.
  while (isComplete && !codes.empty()) {
    FontCode const code = font->Next(codes);
    isComplete = !LacksWidth(*font, code) && !LacksText(*font, code);
  }
  if (isComplete) return font;
  auto& copies = document->Part<CompleteFonts>().bySource;
  CompleteFonts::Copy& copy = copies[dictionary.value];
  // Also true when the dictionary has been read anew as another font since the copy was made; a
  // new copy then takes its place.
  if (copy.source != font) {
    QorObj const complete = Copy(dictionary, GetStore(dictionary), Indirect::Yes);
    bool const isComposite = font->Type() == FontKind::Composite;
    // A simple font needs no list: its widths are written for all codes, and it is never said to
    // lack text.
    std::vector<FontCode> const seen = isComposite ? CodesThatCanBeSeen(*font) : std::vector<FontCode>();
    AddWidths(*font, seen, complete);
    AddTexts(*font, seen, complete);
    copy = {font, Font::Of(complete)};
    // The copy stands for itself, so that asking for it again does not lead to a copy of the copy.
    // The reference above stays good, since a map does not move its entries.
    copies[complete.value] = {copy.font, copy.font};
  }
  return copy.font;
}

Ref<Font> FontForNewText(Ref<Font> const& font, std::u16string_view text) {
  std::string all;
  for (size_t i = 0, size; i < text.size(); i += size) {
    size = CharacterAt(text, i) < 0x10000 ? 1 : 2;
    // Character by character, so that one the font cannot write is left out and the others still
    // count.
    if (std::optional<std::string> const codes = font->Encode(text.substr(i, size))) all += *codes;
  }
  return FontForNewText(font, std::string_view(all));
}

void ShowTemporarilyFor(QorDoc store) {
  KnownPlans& plans = Part<KnownPlans>();
  // Without a store the present batch goes on until something of it has come into a document. With
  // one, the same document is enough.
  bool const isSame = store ? plans.purpose.store == store.value : plans.purpose.batch && !plans.hasLeft;
  if (isSame) return;
  // Before the purpose changes: a Use is given up when its font is next shown for another purpose,
  // and what is still unwritten of it would be lost.
  Document::Temporary().Part<ShownFonts>().Settle(Purpose::Copying, SaveFlags::None);
  plans.purpose = store ? TextPurpose{store.value} : TextPurpose{0, ++plans.lastBatch};
  plans.hasLeft = false;
}

bool ShowOnly(QorDoc store, Font const& font, std::vector<FontCode> const& codes) {
  MadeFont* const made = AsMade(font);
  if (!made) return false;
  if (codes.empty()) {
    // Nothing shown means no Use at all, so the font's next text in this document gets a new
    // dictionary.
    made->Leave(store);
    return false;
  }
  Use& use = made->UseIn(store);
  use.codes = codes;
  // Replaced together with the codes. Otherwise Show would take dropped codes for present ones and
  // not add them again.
  use.isShown.clear();
  for (FontCode const code : codes) {
    if (use.isShown.size() <= code.cid) use.isShown.resize(size_t{code.cid} + 1);
    use.isShown[code.cid] = true;
  }
  // The dictionary may be written already with other codes. These two have Write make its program,
  // widths and texts anew.
  use.written = 0;
  use.isEmbedded = false;
  Document::Of(store).Part<ShownFonts>().Add(*made);
  return true;
}

SystemFont* SystemFontOf(Font const& font) {
  MadeFont const* const made = AsMade(font);
  // The plan holds this font, so the pointer is good as long as the made font is.
  return made ? made->GetPlan().font.Get() : nullptr;
}

bool EmbedMadeFont(Font const& font, QorDoc store, EmbeddedPart part) {
  MadeFont* const made = AsMade(font);
  if (!made) Refuse("Embedding a file's font");
  made->CheckRights();
  // The flag cannot hold for an Identity font, which is always embedded.
  if (!made->IsIdentity() && Has(made->GetPlan().flags, FontCreateFlags::DoNotEmbed)) {
    Fail(EngineError::CannotEmbed, made->GetPlan().name + " was made not to be embedded");
  }
  Use& use = made->UseIn(store);
  // Set before Write, which then embeds the program also where the font by itself would not be
  // embedded.
  use.isWanted = true;
  if (part == EmbeddedPart::Whole && !use.isWhole) {
    use.isWhole = true;
    // Otherwise a font that is embedded as a subset and has no new codes would not count as
    // pending, and Write would leave it so.
    use.isEmbedded = false;
  }
  made->Write(store);
  // False when the document shows nothing of the font, in which case nothing was written.
  return !use.codes.empty();
}

void WritePendingFont(Font const& font, QorDoc store) {
  if (MadeFont* const made = AsMade(font)) made->Write(store);
}
