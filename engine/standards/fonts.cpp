#include <algorithm>
#include <deque>
#include <functional>
#include <iterator>
#include <unordered_set>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/content/all_content.h"
#include "engine/content/resource_walk.h"
#include "engine/content/shown_codes.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/alike_fonts.h"
#include "engine/editing/embed_fonts.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/document_fonts.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/font_program.h"
#include "engine/fonts/font_redrawing.h"
#include "engine/fonts/made_font.h"
#include "engine/standards/conforming.h"
#include "engine/standards/font_faults.h"

std::vector<QorObj> FontsOf(Document& document) {
  std::vector<QorObj> fonts;
  ResourceWalk search;
  search.take = [&](ResourceKind kind, QorObj object) {
    if (kind == ResourceKind::Font) fonts.push_back(object);
    return true;
  };
  search.Run(document, 0, document.Part<Pages>().Count() - 1);
  return fonts;
}

namespace {

QorObj DescendantOf(QorObj font) { return GetItem(GetEntry(font, Names::DescendantFonts), 0); }

// Whether two bytes are one CID each time.
bool HasPlainCodes(QorObj font, std::vector<FontCode> const& codes) {
  return IsOneOf(GetName(GetEntry(font, Names::Encoding)), {"Identity-H", "Identity-V"}) &&
         std::all_of(codes.begin(), codes.end(), [](FontCode code) { return code.size == 2; });
}

// Nobody looks for an embedded font by its name, which old programs wrote in encodings of their own, or as a string.
void PutPlainName(QorObj owner, Atom key) {
  QorObj const old = GetEntry(owner, key);
  bool const isString = TypeOf(old) == ObjectType::String;
  std::string name = isString ? Utf16ToUtf8(DecodeTextString(GetString(old))) : std::string(AtomText(GetName(old)));
  auto const isPlain = [](char c) { return static_cast<signed char>(c) > 0; };
  if (!isString && std::all_of(name.begin(), name.end(), isPlain)) return;
  name.erase(std::remove(name.begin(), name.end(), '\0'), name.end());
  std::replace_if(name.begin(), name.end(), std::not_fn(isPlain), '_');
  PutEntry(owner, key, NewName({}, name));
}

void PutPlainNames(QorObj font) {
  for (QorObj const one : {font, DescendantOf(font)}) {
    PutPlainName(one, Names::BaseFont);
    PutPlainName(GetEntry(one, Names::FontDescriptor), Names::FontName);
  }
}

// A map for these codes alone. What they meant by the name of the old one they mean by themselves then.
void PutOwnMap(QorObj font, QorObj descendant, std::vector<FontCode> const& codes) {
  Ref<Font> const before = Font::Of(font);
  std::vector<CodeText> texts;
  for (FontCode const code : codes) {
    if (std::u16string_view const text = before->TextOf(code); !text.empty()) texts.push_back({code, text});
  }
  PutEntry(font, Names::Encoding,
           NewCMap(GetStore(font), codes, GetEntry(descendant, Names::CIDSystemInfo), before->IsVertical()));
  Ref<Font> const after = Font::Of(font);
  bool const areSame =
      std::all_of(texts.begin(), texts.end(), [&](CodeText const& one) { return after->TextOf(one.code) == one.text; });
  if (!areSame) PutEntry(font, Names::ToUnicode, NewToUnicode(GetStore(font), texts));
}

// Some programs are said to lie in an OpenType file and do not.
void NameKind(QorObj program, bool isComposite) {
  if (!IsOneOf(GetName(GetEntry(program, Names::Subtype)), {"OpenType"})) return;
  constexpr char kBareVersion = 1;
  char first = 0;
  Attempt([&] { OpenStream(program, StreamMode::Decoded)->Read(&first, 1); });
  if (first == kBareVersion) PutEntry(program, Names::Subtype, NewName({}, isComposite ? "CIDFontType0C" : "Type1C"));
}

// Says in the dictionary which glyphs the program has for the codes, so that all readers find them.
void NameGlyphs(QorObj font, std::vector<FontCode> const& codes) {
  Ref<Font> const known = Font::Of(font);
  std::vector<CodeName> names;
  for (FontCode const code : codes) {
    std::string const name = known->GlyphNameOf(static_cast<uint8_t>(code.value));
    if (!name.empty()) names.push_back({code.value, NewName({}, name)});
  }
  QorObj const encoding = NewDictionary({});
  PutEntry(encoding, Names::Type, NewName({}, Names::Encoding));
  PutEntry(encoding, Names::Differences, NewDifferences(names));
  PutEntry(font, Names::Encoding, encoding);
}

// What readers need not guess then.
void Complete(QorObj font, std::vector<FontCode> const& codes, Standard standard) {
  QorObj const descendant = DescendantOf(font);
  for (QorObj const one : {font, descendant}) {
    if (IsDictionary(one)) PutEntry(one, Names::Type, NewName({}, Names::Font));
  }
  if (GetName(GetEntry(descendant, Names::Subtype)) == Names::CIDFontType2 &&
      !HasEntry(descendant, Names::CIDToGIDMap)) {
    PutEntry(descendant, Names::CIDToGIDMap, NewName({}, Names::Identity));
  }
  QorObj const collection = GetEntry(descendant, Names::CIDSystemInfo);
  if (IsDictionary(descendant) && !HasEntry(collection, Names::Ordering)) {
    PutEntry(descendant, Names::CIDSystemInfo, NewFromText("<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>"));
  } else if (IsDictionary(collection) && !HasEntry(collection, KeyIn(collection, "Registry"))) {
    PutEntry(collection, KeyIn(collection, "Registry"), NewString({}, "Adobe"));
  }
  // Others may need maps that not all readers have, or that are for fonts of another language.
  if (!IsNull(descendant) && !HasPlainCodes(font, codes)) PutOwnMap(font, descendant, codes);
  QorObj const encoding = GetEntry(font, Names::Encoding);
  bool const isOwn =
      IsNull(descendant) && (IsNull(encoding) || (IsDictionary(encoding) && !HasEntry(encoding, Names::BaseEncoding)));
  FontProgram const* const program = isOwn ? Font::Of(font)->Program() : nullptr;
  if (program && HasExtraCodes(program->Bytes())) NameGlyphs(font, codes);
  QorObj const descriptor = GetEntry(IsNull(descendant) ? font : descendant, Names::FontDescriptor);
  NameKind(GetEntry(descriptor, Names::FontFile3), !IsNull(descendant));
  if (!standard.IsOld()) DropGlyphLists(descriptor);
}

// Says of each code which character it means; of those that mean none by themselves, nothing that can be seen.
void TellCharacters(QorObj font, std::vector<FontCode> const& codes) {
  Ref<Font> const known = Font::Of(font);
  bool const tells = HasEntry(font, Names::ToUnicode);
  SearchedText const searched(font);
  constexpr char16_t kPrivate = 0xE000, kPrivateCount = 0x1900;
  std::deque<std::u16string> made;
  std::vector<CodeText> texts;
  for (FontCode const code : codes) {
    std::u16string_view text = searched.Of(code);
    bool const isGood = !text.empty() && text.find_first_of(kNoCharacters) == text.npos;
    if (!isGood) text = TextOfNothing(*known, code);
    if (text.empty() && !tells) {
      text = made.emplace_back(1, static_cast<char16_t>(kPrivate + code.value % kPrivateCount));
    }
    texts.push_back(isGood ? searched.ForMap(code, code) : CodeText{code, text});
  }
  if (!texts.empty()) PutEntry(font, Names::ToUnicode, NewToUnicode(GetStore(font), texts));
}

// Those that people and callers may go on writing with.
std::vector<QorObj> FontsOfFields(Document& document) {
  std::vector<QorObj> fonts;
  QorObj const form = GetEntry(document.Store().Catalog(), Names::AcroForm);
  EnumerateEntries(GetEntry(GetEntry(form, Names::DR), Names::Font), [&](QorObj, QorObj font) {
    fonts.push_back(font);
    return true;
  });
  return fonts;
}

// Also what nobody has written with them yet.
void TellAllCharacters(QorObj font) {
  Ref<Font> const known = Font::Of(font);
  if (known->Type() == FontKind::Type3 || known->Type() == FontKind::Composite) return;
  std::vector<FontCode> codes;
  for (uint32_t code = 0; code < 256; code++) {
    if (!known->TextOf({code, code}).empty()) codes.push_back({code, code});
  }
  TellCharacters(font, codes);
}

// As far as these codes need it.
void ConformFont(QorObj font, std::vector<FontCode> const& codes, Standard standard, bool needsOwnFonts) {
  if (Font::Of(font)->Type() == FontKind::Type3) {
    ConformGlyphs(font, codes);
  } else {
    Complete(font, codes, standard);
    std::string const fault = FaultOf(font, codes, standard);
    std::string const name = Font::Of(font)->Name();
    if (!fault.empty() && !Font::Of(font)->IsEmbedded() && needsOwnFonts) {
      throw CannotComply{"The font " + name + " cannot be embedded"};
    }
    if (!fault.empty()) {
      bool const wasSimple = IsNull(DescendantOf(font));
      EngineError const status = StatusOf([&] { RedrawFont(font, codes); });
      if (status == EngineError::CannotEmbed) throw CannotComply{"The font " + name + " must not be embedded"};
      if (IsPassing(status)) Fail(status);
      if (wasSimple && !IsNull(DescendantOf(font))) Complete(font, codes, standard);
    }
    PutPlainNames(font);
  }
  if (standard.needsCharacters) TellCharacters(font, codes);
}

// Fonts of which a letter has no place of its own, but stands where the one before has ended.
struct FollowedFonts : Sink {
  std::unordered_set<uint64_t> all;

  unsigned Wishes() const override { return kOperators; }
  bool BeginForm(PlacedForm const& form) override { return !form.isPostScript; }
  void TakeOperator(Operator const& op) override {
    if (op.info.Does(OperatorInfo::kBeginsText | OperatorInfo::kMovesText)) before_ = {};
    Font const* const font = op.state.text.font.Get();
    if (!font || !op.info.Does(OperatorInfo::kShowsText)) return;
    for (syntax::Token const& operand : op.operands) {
      bool const isString =
          operand.kind == syntax::TokenKind::HexString || operand.kind == syntax::TokenKind::LiteralString;
      std::string const text = isString ? operand.Bytes() : std::string();
      for (std::string_view rest = text; !rest.empty(); font->Next(rest)) {
        if (before_) all.insert(before_.value);
        before_ = font->Dictionary();
      }
    }
  }

 private:
  QorObj before_;
};

// Archives have to say how wide letters are. Readers find the words by it. Answers whether any font says more than it
// did.
bool SayMissingWidths(Document& document, std::vector<QorObj> const& fonts, ShownCodes const& shown) {
  std::vector<QorObj> silent;
  std::copy_if(fonts.begin(), fonts.end(), std::back_inserter(silent),
               [&](QorObj font) { return LacksWidths(font, shown.Of(font)); });
  if (silent.empty()) return false;
  FollowedFonts followed;
  if (!RunAllContent(document, followed)) return false;
  bool hasSaid = false;
  for (QorObj const font : silent) {
    if (followed.all.count(font.value)) continue;
    SayWidths(font, shown.Of(font));
    hasSaid = true;
  }
  return hasSaid;
}

// Text that is seen where the font that the document wants is installed, and that nothing can draw here.
struct LostText : Sink {
  std::string font;

  unsigned Wishes() const override { return kText | kHidden; }
  bool BeginForm(PlacedForm const&) override { return false; }
  void TakeText(ShownText const& text) override {
    if (!font.empty() || text.state.text.mode == TextRenderMode::Invisible) return;
    text.ForEachPlace([&](FontCode code, Point, Point) {
      if (text.state.text.font->IsLost(code)) font = text.state.text.font->Name();
    });
  }
};

}  // namespace

void DropGlyphLists(QorObj descriptor) {
  for (Atom const key : {Names::CharSet, Names::CIDSet}) RemoveEntry(descriptor, key);
}

bool TellsCharacters(QorObj font, std::vector<FontCode> const& codes) {
  CharacterMap::Shared const map = ReadCharacterMap(GetEntry(font, Names::ToUnicode));
  std::string_view const ordering =
      GetString(GetEntry(GetEntry(DescendantOf(font), Names::CIDSystemInfo), Names::Ordering));
  bool const isKnown = !ordering.empty() && ordering != "Identity";
  Ref<Font> const known = Font::Of(font);
  return std::all_of(codes.begin(), codes.end(), [&](FontCode code) {
    std::u16string const text = map ? map->TextOf(code.value) : std::u16string();
    if (!text.empty()) return text.find_first_of(kNoCharacters) == text.npos;
    return isKnown || (map && map->GivesNothing(code.value)) ||
           (!known->TextOf(code).empty() && !known->GuessesTextOf(code));
  });
}

std::vector<QorObj> NewFonts(Document& document) {
  std::vector<QorObj> fonts;
  for (QorObj const changed : document.Store().ChangedObjects()) {
    if (!IsNew(changed)) continue;
    ForEachContainer(changed, [&](QorObj font) {
      bool const isFont = GetName(GetEntry(font, Names::Type)) == Names::Font &&
                          !IsOneOf(GetName(GetEntry(font, Names::Subtype)), {"CIDFontType0", "CIDFontType2"});
      if (isFont) fonts.push_back(font);
    });
  }
  return fonts;
}

// Every reader has the standard ones, which new text and pages from elsewhere may therefore only name.
bool EmbedMissingFonts(Document& document, std::vector<QorObj> fonts) {
  auto const isThere = [](QorObj font) {
    Ref<Font> const known = Font::Of(font);
    return !SystemFontOf(*known) && known->IsEmbedded();
  };
  fonts.erase(std::remove_if(fonts.begin(), fonts.end(), isThere), fonts.end());
  if (!fonts.empty()) EmbedFonts(document, &fonts, EmbedFlags::None, nullptr);
  return !fonts.empty();
}

// Only the last byte of codes may differ in a range of a map. Scans with recognized text come with one range for all
// codes, which judges do not read. Callers may go on writing with fonts of the machine, whose maps are good.
static bool HasWideRanges(QorObj font) {
  CharacterMap::Shared const map = ReadCharacterMap(GetEntry(font, Names::ToUnicode));
  if (!map || SystemFontOf(*Font::Of(font))) return false;
  std::vector<CharacterMap::Run> const runs = map->RunsOfText(0, 0xFFFF);
  return std::any_of(runs.begin(), runs.end(),
                     [](CharacterMap::Run const& run) { return run.code >> 8 != (run.code + run.count - 1) >> 8; });
}

void CompleteFonts(Document& document, Standard standard) {
  std::vector<QorObj> fonts;  // of which the codes matter
  auto const isForeign = [](QorObj font) { return !IsNull(DescendantOf(font)) && !HasPlainCodes(font, {}); };
  auto const isDrawn = [](QorObj font) { return HasEntry(font, Names::CharProcs); };
  for (QorObj const font : NewFonts(document)) {
    PutPlainNames(font);
    if (standard.needsCharacters || isForeign(font) || isDrawn(font)) fonts.push_back(font);
  }
  if (fonts.empty()) return;
  ShownCodes const shown(document, fonts);
  for (QorObj const font : fonts) {
    std::vector<FontCode> const& codes = shown.Of(font);
    if (isDrawn(font)) ConformGlyphs(font, codes);
    if (isForeign(font)) Complete(font, codes, standard);
    bool const tells = HasEntry(font, Names::ToUnicode) && !HasWideRanges(font) && TellsCharacters(font, codes);
    if (standard.needsCharacters && !tells) TellCharacters(font, codes);
  }
}

bool RenewFonts(Document& document, std::vector<QorObj> const& all, Standard standard) {
  std::vector<QorObj> fonts;
  std::vector<QorObj> const ofFields = FontsOfFields(document);
  for (QorObj const font : all) {
    Ref<Font> const known = Font::Of(font);
    bool const isOpen = SystemFontOf(*known) || std::find(ofFields.begin(), ofFields.end(), font) != ofFields.end();
    if (known->Type() != FontKind::Type3 && known->IsEmbedded() && !isOpen) fonts.push_back(font);
  }
  if (fonts.empty()) return false;
  ShownCodes const shown(document, fonts);
  bool hasSome = SayMissingWidths(document, fonts, shown);
  for (AlikeFonts const& alike : FindAlikeFonts(fonts, shown)) {
    if (alike.codes.empty() || FaultOf(alike.fonts[0], alike.codes, standard).empty()) continue;
    ConformFont(alike.fonts[0], alike.codes, standard, true);
    UseFirst(alike);
    hasSome = true;
  }
  return hasSome;
}

void ConformFonts(Document& document, Standard standard, ConversionOptions const& options) {
  std::vector<QorObj> const given = FontsOf(document);
  if (std::any_of(given.begin(), given.end(), [](QorObj font) { return Font::Of(font)->HasSubstitute(); })) {
    LostText lost;
    RunAllContent(document, lost);
    if (!lost.font.empty()) {
      throw CannotComply{"The font " + lost.font + " is missing, and no other one has all of its letters"};
    }
  }
  EmbedFonts(document, nullptr, EmbedFlags::None, nullptr);
  std::vector<QorObj> const fonts = FontsOf(document);
  ShownCodes const shown(document, fonts);
  SayMissingWidths(document, fonts, shown);
  for (AlikeFonts const& alike : FindAlikeFonts(fonts, shown)) {
    ConformFont(alike.fonts[0], alike.codes, standard, options.needsOwnFonts);
    UseFirst(alike);
  }
  if (!standard.needsCharacters) return;
  for (QorObj const font : FontsOfFields(document)) TellAllCharacters(font);
}
