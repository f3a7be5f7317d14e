/*
 * Gives a font dictionary that has no program the glyphs of the installed font of the same name.
 * The constructor settles the rights and how much is embedded; Run then picks the codes and the
 * font that draws them, and takes the path for simple or for composite fonts. Both paths gather
 * texts and glyphs in members, then call Prepare, which makes new objects, and Finish, which ties
 * them to the dictionary. Whatever can fail for want of glyphs comes before Prepare, so that the
 * dictionary is still unchanged then.
 */
#include "engine/fonts/installed_font.h"

#include <algorithm>
#include <cmath>

#include "engine/api/utf.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/shaping.h"
#include "engine/fonts/system_font.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"

namespace {

class InstalledFontEmbedding {
 public:
  InstalledFontEmbedding(QorObj dictionary, EmbeddedPart part)
      : dictionary_(dictionary),
        store_(GetStore(dictionary)),
        font_(Font::Of(dictionary)),
        installed_(SystemFont::Find(font_->Name())),
        part_(part) {
    // This has to come first, since Program() goes through installed_.
    if (!installed_) Fail(EngineError::CannotEmbed, font_->Name() + " is not installed");
    if (!Program().GetFacts().mayBeEmbedded) {
      Fail(EngineError::CannotEmbed, font_->Name() + " has a licence that forbids it");
    }
    // A font that must stay whole overrules a caller who asks for a subset. Run then takes all
    // codes, and Finish leaves out the subset tag.
    if (!Program().GetFacts().mayBeSubset) part_ = EmbeddedPart::Whole;
    if (font_->IsVertical()) vertical_ = std::make_unique<Shaper>(Program());
  }

  void Run(std::vector<FontCode> const& codes) {
    std::vector<FontCode> const all = part_ == EmbeddedPart::Whole ? AllCodes() : codes;
    // The shaper was built for the program that the constructor found. With another one, its
    // vertical forms would be glyph numbers of the wrong program.
    if (!vertical_) UseLookAlike(all);
    font_->Type() == FontKind::Composite ? EmbedComposite(all) : EmbedSimple(all);
  }

 private:
  void EmbedSimple(std::vector<FontCode> const& codes);
  void EmbedComposite(std::vector<FontCode> const& codes);
  std::vector<FontCode> AllCodes() const;
  void UseLookAlike(std::vector<FontCode> const& codes);
  FontProgram const& Program() const { return installed_->Program(); }
  bool IsTrueType() const { return Program().OutlineFormat() == FontProgram::Format::TrueType; }
  uint32_t GlyphOfText(FontCode code) const;
  uint32_t GlyphOfByte(FontCode code, std::string const& name) const;
  // Finds glyphs the way EmbedSimple and EmbedComposite do, so that the counts in UseLookAlike
  // foretell what those will find.
  uint32_t GlyphOf(FontCode code) const {
    bool const isComposite = font_->Type() == FontKind::Composite;
    return isComposite ? GlyphOfText(code) : GlyphOfByte(code, font_->GlyphNameOf(static_cast<uint8_t>(code.value)));
  }

  // Makes what is new.
  void Prepare(QorObj holder, EmbeddedProgram const& program, FontFlags kind);
  // Changes what is there.
  void Finish(QorObj holder);

  // Members are set in this order: font_ needs the dictionary, and installed_ needs the name from
  // font_.
  QorObj const dictionary_;
  QorDoc const store_;
  Ref<Font> const font_;
  Ref<SystemFont> installed_;
  EmbeddedPart part_;
  std::unique_ptr<Shaper> vertical_;  // of a font for vertical writing

  std::vector<CodeText> texts_;
  // The codes as bytes for a simple font, the CIDs as decimal numbers with blanks between them for
  // a composite one.
  std::string shown_;  // tells subsets apart
  QorObj descriptor_, toUnicode_;
  NewProgram program_;
};

// A simple font has its 256 single bytes. For a composite one this walks through the codes of its
// encoding and keeps the first code that leads to each CID below 0x10000.
std::vector<FontCode> InstalledFontEmbedding::AllCodes() const {
  std::vector<FontCode> codes;
  if (font_->Type() != FontKind::Composite) {
    for (uint32_t code = 0; code < 256; code++) codes.push_back({code, code, 1});
    return codes;
  }
  std::vector<bool> isKnown(0x10000);  // by CID
  CMap::From(GetEntry(dictionary_, Names::Encoding))->ForEachCode([&](FontCode code) {
    if (code.cid >= isKnown.size() || isKnown[code.cid]) return;
    isKnown[code.cid] = true;
    codes.push_back(code);
  });
  return codes;
}

// What the text was drawn with so far, where that has all of it.
void InstalledFontEmbedding::UseLookAlike(std::vector<FontCode> const& codes) {
  // The lambda reads installed_ through GlyphOf, so the same count after the swap is that of the
  // other font. If the first finds 41 glyphs and the look-alike 40, the second swap puts the first
  // back; with 41 each, the look-alike stays.
  Ref<SystemFont> other = SystemFont::LookAlike(font_->Name());
  if (!other) return;
  auto const countGlyphs = [&] {
    return std::count_if(codes.begin(), codes.end(), [&](auto code) { return GlyphOf(code); });
  };
  auto const count = countGlyphs();
  std::swap(installed_, other);
  if (countGlyphs() < count) std::swap(installed_, other);
}

uint32_t InstalledFontEmbedding::GlyphOfText(FontCode code) const {
  std::u16string_view const text = font_->TextOf(code);
  char32_t const character = text.empty() ? 0 : CharacterAt(text, 0);
  // One glyph can stand for one character only. A text such as "fi" has two units and gives 0,
  // while a character from 0x10000 on takes two units by itself and passes.
  if (!character || text.size() > (character < 0x10000 ? 1 : 2)) return 0;
  uint32_t const glyph = FindGlyph(Program(), character);
  return glyph && vertical_ ? vertical_->VerticalForm(character, glyph) : glyph;
}

uint32_t InstalledFontEmbedding::GlyphOfByte(FontCode code, std::string const& name) const {
  // The name counts most, then the text. Only a code without a name goes on to the program's own
  // code tables, the last of them at 0xF000 plus the code, so 0x41 is looked up as 0xF041.
  uint32_t glyph = name.empty() ? 0 : Program().GlyphOfName(name);
  if (!glyph) glyph = GlyphOfText(code);
  if (!glyph && name.empty()) glyph = Program().GlyphOfBuiltInCode(static_cast<uint8_t>(code.value));
  if (!glyph && name.empty()) glyph = Program().GlyphOfTableCode(3, 0, 0xF000 + code.value);
  return glyph;
}

void InstalledFontEmbedding::EmbedSimple(std::vector<FontCode> const& codes) {
  SearchedText const searched(dictionary_);
  std::vector<::GlyphOfByte> glyphs;
  bool areAllNamed = true;
  for (FontCode const code : codes) {
    // Noted before the glyph is looked up, so that a code the installed font cannot draw still
    // keeps its text for searching and copying.
    if (std::u16string_view const text = searched.Of(code); !text.empty()) texts_.push_back({code, text});
    std::string name = font_->GlyphNameOf(static_cast<uint8_t>(code.value));
    uint32_t const glyph = GlyphOfByte(code, name);
    if (!glyph) continue;
    // One glyph without a name is enough to have all of them found by code, also in a program that
    // is not TrueType.
    areAllNamed = areAllNamed && !name.empty();
    glyphs.push_back({static_cast<uint8_t>(code.value), glyph, std::move(name), 0});
    shown_ += static_cast<char>(code.value);
  }
  if (glyphs.empty()) Fail(EngineError::CannotEmbed, font_->Name() + " as it is installed lacks all that is shown");

  // Only by their codes do all readers find the same glyphs of a TrueType program. Others keep the names of theirs.
  bool const findsByCode = IsTrueType() || !areAllNamed;
  Prepare(dictionary_, EmbedForBytes(Program(), glyphs, IsSymbolic(findsByCode)),
          findsByCode ? FontFlags::Symbolic : FontFlags::Nonsymbolic);
  std::string widths = "[";
  for (uint32_t code = 0; code < 256; code++) {
    // In thousandths of an em, as PDF has them: 0.5561 becomes 556. They come from the old font,
    // not from the new program, so that text stays where it was.
    widths += std::to_string(std::lround(font_->WidthOf({code, code, 1}) * 1000)) + ' ';
  }
  // Widths that the file gives are kept with their own FirstChar and LastChar. New ones need both,
  // since the array has an item for each of the 256 codes.
  if (!HasEntry(dictionary_, Names::Widths)) {
    PutEntry(dictionary_, Names::Widths, NewFromText(widths + ']'));
    PutEntry(dictionary_, Names::FirstChar, NewInteger({}, 0));
    PutEntry(dictionary_, Names::LastChar, NewInteger({}, 255));
  }
  // With an encoding, readers would look for glyphs by name again.
  if (findsByCode) RemoveEntry(dictionary_, Names::Encoding);
  PutEntry(dictionary_, Names::Subtype, NewName({}, IsTrueType() ? Names::TrueType : Names::Type1));
  Finish(dictionary_);
}

void InstalledFontEmbedding::EmbedComposite(std::vector<FontCode> const& codes) {
  SearchedText const searched(dictionary_);
  std::vector<GlyphOfCid> glyphs;
  for (FontCode const code : codes) {
    if (std::u16string_view const text = searched.Of(code); !text.empty()) texts_.push_back({code, text});
    // By text alone, since the CIDs of the file need not be glyph numbers in the installed font.
    uint32_t const glyph = GlyphOfText(code);
    if (!glyph) continue;
    glyphs.push_back({code.cid, glyph});
    shown_ += std::to_string(code.cid) + ' ';
  }
  if (glyphs.empty()) Fail(EngineError::CannotEmbed, font_->Name() + " as it is installed lacks all that is shown");
  // std::unique compares neighbours only, so equal CIDs have to be brought together first: 7, 3, 7
  // becomes 3, 7, 7 and then 3, 7.
  std::sort(glyphs.begin(), glyphs.end(), [](GlyphOfCid a, GlyphOfCid b) { return a.cid < b.cid; });
  // Several codes may lead to one of them.
  auto const isSame = [](GlyphOfCid a, GlyphOfCid b) { return a.cid == b.cid; };
  glyphs.erase(std::unique(glyphs.begin(), glyphs.end(), isSame), glyphs.end());
  QorObj const map = IsTrueType() ? NewGlyphMap(store_, glyphs) : QorObj();
  // Without a holder no MissingWidth is carried over. Composite fonts have DW in its place.
  Prepare({}, EmbedForCids(Program(), glyphs), FontFlags::Symbolic);
  // Often one for horizontal and one for vertical text share the old one.
  QorObj const descendant = OwnDescendant(dictionary_);
  // Null for a program that is not TrueType, which in PDF means the same as no entry.
  PutEntry(descendant, Names::CIDToGIDMap, map);
  PutEntry(descendant, Names::Subtype, NewName({}, IsTrueType() ? Names::CIDFontType2 : Names::CIDFontType0));
  Finish(descendant);
}

void InstalledFontEmbedding::Prepare(QorObj holder, EmbeddedProgram const& program, FontFlags kind) {
  program_ = NewProgramStream(store_, program);
  // The old one may leave codes to the encoding, which changes, or to the font's name.
  toUnicode_ = NewToUnicode(store_, texts_);
  // The old one may serve other fonts, too, and may describe another kind of program.
  descriptor_ = NewDescriptor(store_, font_->Name(), Program().GetFacts(), kind);
  // Codes outside the range of Widths get their width from this entry, so losing it would move the
  // text behind them.
  if (QorObj const old = GetEntry(holder, Names::FontDescriptor); HasEntry(old, Names::MissingWidth)) {
    PutEntry(descriptor_, Names::MissingWidth, GetEntry(old, Names::MissingWidth));
  }
}

void InstalledFontEmbedding::Finish(QorObj holder) {
  PutEntry(dictionary_, Names::ToUnicode, toUnicode_);
  // PDF marks a subset by a tag before the name. A whole program goes by its plain name.
  std::string const tag = part_ == EmbeddedPart::Subset ? SubsetTag(font_->Name() + shown_) : "";
  AttachProgram({dictionary_, holder, descriptor_}, program_, tag + font_->Name());
  PutEntry(holder, Names::FontDescriptor, descriptor_);
}

}  // namespace

void EmbedInstalledFont(QorObj dictionary, std::vector<FontCode> const& codes, EmbeddedPart part) {
  InstalledFontEmbedding(dictionary, part).Run(codes);
}
