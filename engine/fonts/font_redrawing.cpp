/*
 * Cuts a PDF font dictionary down to the codes that a document shows, in place, and can give those
 * codes new values. Redrawing gathers codes, widths and texts first, then writes a new program,
 * descriptor, encoding, widths and text map; it either reorders the glyphs of a TrueType program
 * or draws outlines anew. ForgetOtherCodes and RecodeDictionary change entries of the dictionary
 * alone and leave the program out. Both ways look letters up by the old codes and file them under
 * the new ones, so old entries have to be read before they are replaced.
 */
#include "engine/fonts/font_redrawing.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/path_shapes.h"
#include "engine/base/stream.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/font_program.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"
#include "engine/writing/spelling.h"

namespace {

// The outline is stretched sideways here, so the new program needs no such correction later. The
// code is the old CID; callers that number anew overwrite it.
DrawnGlyph Draw(Font const& font, FontCode code) {
  DrawnGlyph glyph{code.cid, {}, font.WidthOf(code), {}};
  Path const* const outline = font.OutlineOf(font.GlyphOf(code));
  if (outline) glyph.outline = Transformed(*outline, Matrix::Scale(font.StretchOf(code), 1));
  return glyph;
}

// Whether a procedure draws something, or only says how wide it is.
bool Draws(QorObj procedure) {
  // Reading stops after 65536 bytes, which is plenty to find an operator behind the measures.
  constexpr size_t kMost = 1 << 16;
  if (TypeOf(procedure) != ObjectType::Stream) return false;
  std::string const text = ReadAll(*OpenStream(procedure, StreamMode::Decoded), kMost);
  size_t const measures = text.find('d');  // "d0" or "d1"
  // Anything but white space after the two characters of the operator counts as drawing: "500 0
  // d0" draws nothing, "500 0 d0 0 0 9 9 re f" does. A procedure without a "d" counts as drawing
  // nothing.
  return measures != text.npos && text.find_first_not_of(" \t\r\n", measures + 2) != text.npos;
}

// Glyph 0 counts as unseen even if the program has an outline for it, since it only stands for a
// missing one.
bool IsSeen(Font const& font, FontCode code) {
  if (font.Type() == FontKind::Type3) return Draws(font.ProcedureOf(code));
  uint32_t const glyph = font.GlyphOf(code);
  return glyph && font.OutlineOf(glyph);
}

// With the digits that files have, which fonts keep as floats: other readers order letters by where they begin, also
// when these places hardly differ.
std::string SpellWidth(double ems) {
  std::string const digits = FormatReal(static_cast<float>(ems));
  double width = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), width);
  // Ems become thousandths with at most seven decimals: 0.2783 is rounded as 2783000000 and comes
  // out as 278.3.
  return FormatReal(std::round(width * 1e10) / 1e7);
}

// "W" and "W2".
std::string SpellCidWidths(Font const& font, std::map<uint32_t, FontCode> const& codes) {
  // Every CID gets a list of its own, without ranges: CIDs 3 and 7 with 0.5 and 0.25 ems give
  // "[3[500]7[250]]". The keys may be new CIDs while the widths come from the old codes.
  std::string widths = "[";
  for (auto const& [cid, code] : codes) widths += std::to_string(cid) + '[' + SpellWidth(font.WidthOf(code)) + ']';
  return widths + ']';
}
std::string SpellCidHeights(Font const& font, std::map<uint32_t, FontCode> const& codes) {
  std::string heights = "[";
  for (auto const& [cid, code] : codes) {
    Font::Vertical const vertical = font.VerticalOf(code);
    // The order is fixed by the format: the advance first, then the two coordinates of the origin.
    heights += std::to_string(cid) + '[' + SpellWidth(vertical.advance) + ' ' + SpellWidth(vertical.origin.x) + ' ' +
               SpellWidth(vertical.origin.y) + ']';
  }
  return heights + ']';
}

// RedrawSimple writes these names straight after a slash, so characters that would need escaping
// in a PDF name must not pass.
bool IsPlainName(std::string_view name) {
  constexpr size_t kLongest = 63;
  return !name.empty() && name.size() <= kLongest && name != ".notdef" &&
         std::all_of(name.begin(), name.end(), [](char c) {
           return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '.' || c == '_';
         });
}

// Of letters alone: readers take the numbers in names for those of characters.
std::string NameOfCode(uint32_t code) {
  // Each digit becomes a letter from A to J, so 65 gives "signGF". Different codes thus have
  // different names.
  std::string name = std::to_string(code);
  for (char& digit : name) digit = static_cast<char>(digit - '0' + 'A');
  return "sign" + name;
}

// Whether the text keeps its codes or gets others, in which case the old encoding and character
// collection no longer fit.
enum class Codes : bool { Kept, New };
// Sound lets the glyphs, names and measures of the old program be used again; Unsure has the
// outlines drawn anew.
enum class Program : bool { Unsure, Sound };

// Serves for one run: the constructor reads what the old dictionary says about the codes, and Run
// then overwrites that dictionary and renumbers the codes held here.
class Redrawing {
 public:
  // The font must have a program, since its facts are read at once. Each pair holds the code as
  // the old font knows it and the code that the text will have.
  Redrawing(QorObj dictionary, std::vector<NewCode> const& codes, Codes kind, Program program)
      : kind_(kind), dictionary_(dictionary), store_(GetStore(dictionary)), font_(Font::Of(dictionary)) {
    facts_ = font_->Program()->GetFacts();
    // A program that is in the file already may stay there; the licence matters where redrawing
    // would put one in for the first time.
    if (!font_->IsEmbedded() && !facts_.mayBeEmbedded) {
      Fail(EngineError::CannotEmbed, font_->Name() + " has a licence that forbids it");
    }
    // The names and measures of a substitute are not those of the font that the dictionary
    // describes, so the word of the caller is not enough.
    isSound_ = program == Program::Sound && !font_->HasSubstitute();
    SearchedText const searched(dictionary);
    for (auto const& [code, now] : codes) {
      all_.push_back(now);
      // When two codes share a CID the first one stands for the glyph, while all_ keeps both,
      // because a character map has to list each.
      codes_.emplace(now.cid, code);
      shown_ += std::to_string(now.cid) + ' ';
      std::u16string_view const text = searched.Of(code);
      bool const isSeen = IsSeen(*font_, code), isOldCode = kind_ == Codes::New && font_->TakesCodeForText(code);
      // A visible letter keeps its text unless that was just its old code taken for text, which a
      // new code would make wrong. An unseen one keeps it only if it is no guess. What is left
      // gets a blank or nothing, except in a composite font that had no text map.
      if (!text.empty() && (isSeen ? !isOldCode : !font_->GuessesTextOf(code))) {
        texts_.push_back(searched.ForMap(code, now));
      } else if (font_->Type() != FontKind::Composite || HasEntry(dictionary, Names::ToUnicode)) {
        // Readers guess what codes mean unless they hear that it is nothing.
        texts_.push_back({now, TextOfNothing(*font_, code)});
      }
    }
  }

  void Run() { font_->Type() == FontKind::Composite ? RedrawComposite() : RedrawSimple(); }

 private:
  void RedrawSimple() {
    // This comes first, because whether the glyphs are kept decides the encoding, the subtype and
    // the program below.
    KeepGlyphs(IsComposite::No);
    std::set<std::string> names;
    std::vector<DrawnGlyph> glyphs;
    std::string encoding = "<</Type/Encoding/Differences[", widths = "[", all;
    for (auto const& [value, code] : codes_) {
      DrawnGlyph glyph = Draw(*font_, code);
      glyph.code = value;
      // The name is looked up by the old code, while the glyph is filed under the new one.
      glyph.name = font_->GlyphNameOf(static_cast<uint8_t>(code.value));
      // Others may have the order in which the letters were first used.
      bool const isGood = IsPlainName(glyph.name) && (!isSound_ || !TextOfGlyphName(glyph.name).empty());
      // Each code gets a glyph of its own, so a name may occur once. If 65 and 97 are both called
      // "A", the second becomes "signJH".
      if (!isGood || !names.insert(glyph.name).second) glyph.name = NameOfCode(value);
      encoding += std::to_string(value) + '/' + glyph.name + ' ';
      all += '/' + glyph.name;
      glyphs.push_back(std::move(glyph));
    }
    // Without codes both ends are 0, and the loop below still writes one width, of 0, to match
    // that range.
    uint32_t const first = codes_.empty() ? 0 : codes_.begin()->first,
                   last = codes_.empty() ? 0 : codes_.rbegin()->first;
    // Widths are found by their distance from the first code, so gaps need a 0: codes 65 and 68
    // take four places.
    for (uint32_t code = first; code <= last; code++) {
      auto const shown = codes_.find(code);
      widths += SpellWidth(shown == codes_.end() ? 0 : font_->WidthOf(shown->second)) + ' ';
    }

    // Describe still looks up the old descriptor through the dictionary, so the new one is put in
    // at the end.
    QorObj const descriptor = Describe(std::move(glyphs), IsComposite::No);
    if (!keepsGlyphs_) PutEntry(descriptor, Names::CharSet, NewString({}, all));
    // A kept TrueType program goes without an encoding: OrderTrueType was given the codes together
    // with the glyphs, and the descriptor calls the font symbolic.
    PutEntry(dictionary_, Names::Encoding, keepsGlyphs_ ? QorObj() : NewFromText(encoding + "]>>"));
    PutEntry(dictionary_, Names::Widths, NewFromText(widths + ']'));
    PutEntry(dictionary_, Names::FirstChar, NewInteger({}, static_cast<int32_t>(first)));
    PutEntry(dictionary_, Names::LastChar, NewInteger({}, static_cast<int32_t>(last)));
    PutEntry(dictionary_, Names::Subtype, NewName({}, keepsGlyphs_ ? Names::TrueType : Names::Type1));
    PutEntry(dictionary_, Names::FontDescriptor, descriptor);
  }

  void RedrawComposite() {
    // The first glyph is the sign for what is missing, so that what shows it needs another one.
    auto const sign = codes_.find(0);
    // One past the highest CID is free for certain: with 0, 5 and 9 in use, what had 0 moves to
    // 10. Later, finding this key in codes_ tells that a move took place.
    uint32_t const spare = codes_.empty() ? 1 : codes_.rbegin()->first + 1;
    if (sign != codes_.end()) {
      // The value still holds the old code, so width and outline are found as before; only the key
      // is new. Adding to a map leaves the iterator valid for the erasing.
      codes_.emplace(spare, sign->second);
      codes_.erase(sign);
      for (FontCode& code : all_) code.cid = code.cid ? code.cid : spare;
    }
    KeepGlyphs(IsComposite::Yes);
    std::vector<DrawnGlyph> glyphs;
    // One bit for each CID, the highest bit of a byte first; the start value marks CID 0. CID 10
    // sets 0x20 in the second byte.
    std::string set(1, '\x80');
    auto const add = [&set](uint32_t cid) {
      if (set.size() <= cid / 8) set.resize(cid / 8 + 1);
      set[cid / 8] = static_cast<char>(set[cid / 8] | 0x80 >> cid % 8);
    };
    for (auto const& [cid, code] : codes_) {
      if (!keepsGlyphs_) glyphs.push_back(Draw(*font_, code));
      if (!keepsGlyphs_) glyphs.back().code = cid;
      add(cid);
    }
    // With CIDs 3 and 7 the map is not plain, and bits 1 to 7 are all set. That case has at least
    // one code, so taking the last one is allowed.
    if (keepsGlyphs_) {
      // Glyphs that are parts of others have CIDs, too, unless a map tells them: then all that it has count.
      uint32_t const end = IsPlain() ? FontProgram::Read(kept_.bytes)->GlyphCount() : codes_.rbegin()->first + 1;
      for (uint32_t cid = 1; cid < end; cid++) add(cid);
    }
    // The descendant comes first in this declaration, so Describe finds the old descriptor in the
    // dictionary's own descendant.
    QorObj const descendant = OwnDescendant(dictionary_), descriptor = Describe(std::move(glyphs), IsComposite::Yes);
    // CIDs that were given anew no longer mean the characters of a known collection, so they must
    // not go on claiming one.
    if (kind_ == Codes::New || !HasEntry(GetEntry(descendant, Names::CIDSystemInfo), Names::Ordering)) {
      PutEntry(descendant, Names::CIDSystemInfo, NewFromText("<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>"));
    }
    // Read again after the change above, since a new character map has to name the same collection
    // as the descendant.
    QorObj const collection = GetEntry(descendant, Names::CIDSystemInfo);
    // A map of its own may know codes that nothing shows.
    bool const areShort = !all_.empty() && all_[0].size == 1;
    if (kind_ == Codes::New && !areShort) {
      // For codes that are kept, a named encoding stays unless CID 0 had to move, because then the
      // name would still lead there.
      PutEntry(dictionary_, Names::Encoding, NewName({}, font_->IsVertical() ? "Identity-V" : "Identity-H"));
    } else if (kind_ == Codes::New || codes_.count(spare) ||
               TypeOf(GetEntry(dictionary_, Names::Encoding)) == ObjectType::Stream) {
      PutEntry(dictionary_, Names::Encoding, NewCMap(store_, all_, collection, font_->IsVertical()));
    }
    PutEntry(descriptor, Names::CIDSet, NewFlateStream(store_, set));
    PutEntry(descendant, Names::Type, NewName({}, Names::Font));
    PutEntry(descendant, Names::Subtype, NewName({}, keepsGlyphs_ ? Names::CIDFontType2 : Names::CIDFontType0));
    if (!SaysNoWidths(dictionary_)) PutEntry(descendant, Names::W, NewFromText(SpellCidWidths(*font_, codes_)));
    RemoveEntry(descendant, Names::DW);  // often the width that most letters had
    if (HasEntry(descendant, Names::W2)) PutEntry(descendant, Names::W2, NewFromText(SpellCidHeights(*font_, codes_)));
    // Only TrueType glyphs need the map; for a drawn program an old one is taken away.
    PutEntry(descendant, Names::CIDToGIDMap, keepsGlyphs_ ? GlyphMap() : QorObj());
    // Taken from the descriptor, so that the name with its subset tag is the same in both places.
    PutEntry(descendant, Names::BaseFont, GetEntry(descriptor, Names::FontName));
    PutEntry(descendant, Names::FontDescriptor, descriptor);
  }

  // In the order of the codes, if it is a TrueType program that is as good as it seems.
  void KeepGlyphs(IsComposite composite) {
    // In all other cases keepsGlyphs_ stays false, and the outlines are drawn into a new program.
    if (!isSound_ || font_->Program()->OutlineFormat() != FontProgram::Format::TrueType) return;
    std::vector<uint32_t> glyphs, codes;
    for (auto const& [value, code] : codes_) {
      glyphs.push_back(font_->GlyphOf(code));
      // Codes go along for simple fonts alone; in a composite one the CIDs lead to the glyphs.
      if (composite == IsComposite::No) codes.push_back(value);
    }
    // A program that cannot be put in order is no error here: the font is then drawn like the
    // others.
    keepsGlyphs_ = Attempt([&] { kept_.bytes = OrderTrueType(*font_->Program(), glyphs, codes); });
  }
  // Whether the CIDs are the numbers of the glyphs.
  bool IsPlain() const { return codes_.empty() || codes_.rbegin()->first == codes_.size(); }
  QorObj GlyphMap() const {
    std::vector<GlyphOfCid> glyphs;
    // Glyphs lie in the order of the codes, after glyph 0: CIDs 3 and 7 lead to glyphs 1 and 2.
    for (auto const& [cid, code] : codes_) glyphs.push_back({cid, static_cast<uint32_t>(glyphs.size() + 1)});
    return IsPlain() ? NewName({}, "Identity") : NewGlyphMap(store_, glyphs);
  }

  // A composite font has its descriptor in the descendant, a simple one in the dictionary itself.
  QorObj OldDescriptor() const {
    QorObj const descendant = GetItem(GetEntry(dictionary_, Names::DescendantFonts), 0);
    return GetEntry(IsDictionary(descendant) ? descendant : dictionary_, Names::FontDescriptor);
  }

  QorObj Describe(std::vector<DrawnGlyph> glyphs, IsComposite composite) {
    std::string const name = SubsetTag(font_->Name() + shown_) + font_->Name();
    QorObj const descriptor = NewDescriptor(store_, name, facts_, FontFlags::Symbolic), old = OldDescriptor();
    // The old measures go over those from the program, since readers may lay out lines by them;
    // ForgetExtents then corrects the ones that came from the text. The two widths would speak of
    // letters that are gone.
    if (isSound_) {
      for (Atom const key : {Names::Ascent, Names::Descent, Names::CapHeight, Names::XHeight, Names::FontBBox}) {
        PutEntry(descriptor, key, GetEntry(old, key));
      }
      ForgetExtents(descriptor);
      for (Atom const key : {Names::AvgWidth, Names::MaxWidth}) RemoveEntry(descriptor, key);
    }
    NewProgram const program =
        NewProgramStream(store_, keepsGlyphs_ ? kept_ : EmbedDrawn(std::move(glyphs), composite));
    PutEntry(descriptor, program.key, program.stream);
    // Removed first, so that no old map stays behind when there are no texts.
    RemoveEntry(dictionary_, Names::ToUnicode);
    if (!texts_.empty()) PutEntry(dictionary_, Names::ToUnicode, NewToUnicode(store_, texts_));
    PutEntry(dictionary_, Names::BaseFont, NewName({}, name));
    return descriptor;
  }

  // Some programs write how far the letters of the text go, in place of all that the font has: no farther than those
  // of the program.
  void ForgetExtents(QorObj descriptor) const {
    constexpr double kUnit = 1;
    constexpr uint32_t kMostOfSubset = 1000;
    Matrix const toUnits = Matrix::Scale(1000, 1000);
    Box letters, program = facts_.box;  // with the origin
    for (auto const& [value, code] : codes_) {
      if (Path const* const outline = font_->OutlineOf(font_->GlyphOf(code))) letters.Add(Bounds(*outline));
    }
    program.Add(Point{});
    letters = letters.Transformed(toUnits);
    program = program.Transformed(toUnits).Grown(kUnit);
    Box const box = ReadBox(GetEntry(descriptor, Names::FontBBox)).value_or(letters);
    // A box that reaches beyond the program's own, with a unit to spare, was not measured on its
    // letters, so all the figures stay.
    if (!program.Contains({box.left, box.bottom}) || !program.Contains({box.right, box.top})) return;
    // What no letter reaches was not measured on the text, and other readers order lines by it.
    Box all = program;
    // Small programs are measured glyph by glyph; for larger ones the box of the program has to
    // do, which spares tracing thousands of outlines.
    if (uint32_t const count = font_->Program()->GlyphCount(); count <= kMostOfSubset) {
      Box reached;
      for (uint32_t glyph = 0; glyph < count; glyph++) {
        if (Path const* const outline = font_->OutlineOf(glyph)) reached.Add(Bounds(*outline));
      }
      all = reached.Transformed(toUnits).Grown(kUnit);
    }
    // Lowers a figure that lies within reach of the glyphs, is not the font's own and goes farther
    // than the letters left. With an ascent of 0.9 ems in the font, 750 in the descriptor, a reach
    // of 800 and letters up to 700.4, it becomes 700; a 900 would stay.
    auto const limit = [&](Atom key, double ofFont, double most) {
      double const old = GetDouble(GetEntry(descriptor, key));
      bool const isReached = old >= all.bottom && old <= all.top;
      if (isReached && std::abs(old - ofFont * 1000) > kUnit && std::abs(old) > std::abs(most)) {
        PutEntry(descriptor, key, NewInteger({}, static_cast<int32_t>(most)));
      }
    };
    limit(Names::Ascent, facts_.ascent, letters.top);
    limit(Names::Descent, facts_.descent, letters.bottom);
    // Compared with 0 in place of a figure of the font, so that any height of more than one unit
    // may be lowered.
    limit(Names::CapHeight, 0, letters.top);
    // Rounded outwards, so that the whole numbers still enclose every letter.
    letters = {std::floor(letters.left), std::floor(letters.bottom), std::ceil(letters.right), std::ceil(letters.top)};
    PutEntry(descriptor, Names::FontBBox, NewBox({}, letters));
  }

  Codes const kind_;
  bool isSound_ = false, keepsGlyphs_ = false;
  // Holds bytes only once KeepGlyphs has succeeded.
  EmbeddedProgram kept_{EmbeddedProgram::Kind::TrueType, {}};
  std::vector<FontCode> all_;
  QorObj const dictionary_;
  QorDoc const store_;
  Ref<Font> const font_;
  FontProgram::Facts facts_;
  std::map<uint32_t, FontCode> codes_;  // as the font knows them, by their CIDs from now on
  std::vector<CodeText> texts_;
  std::string shown_;  // tells subsets apart
};

// ---- Dictionaries alone ---------------------------------------------------------------------------------------------

void ForgetOtherNames(QorObj dictionary, Font const& font, std::map<uint32_t, FontCode> const& codes) {
  QorObj const encoding = GetEntry(dictionary, Names::Encoding), old = GetEntry(encoding, Names::Differences);
  // Without a list of differences nothing is trimmed, the glyph procedures included.
  if (!IsArray(old)) return;
  // A copy, because other fonts may share the encoding and still need the names dropped here.
  QorObj const own = Copy(encoding, GetStore(dictionary), Indirect::Yes);
  std::vector<CodeName> names;
  uint32_t code = 0;
  for (int32_t i = 0; i < CountItems(old); i++) {
    QorObj const item = GetItem(old, i);
    // A number sets the code for the next name, and each name moves it on by one: in [65 /A /B 97
    // /a], B belongs to 66 and a to 97.
    if (TypeOf(item) == ObjectType::Integer) {
      code = static_cast<uint32_t>(GetInteger(item));
      continue;
    }
    if (codes.count(code)) names.push_back({code, item});
    code++;
  }
  PutEntry(own, Names::Differences, NewDifferences(names));
  PutEntry(dictionary, Names::Encoding, own);
  QorObj const glyphs = GetEntry(dictionary, Names::CharProcs);
  if (!IsDictionary(glyphs)) return;
  QorObj const rest = NewDictionary({});
  for (auto const& [value, known] : codes) {
    Atom const name = KeyIn(glyphs, font.GlyphNameOf(static_cast<uint8_t>(value)));
    // Two codes may share a procedure; it is then put in twice under the same key, which changes
    // nothing.
    if (HasEntry(glyphs, name)) PutEntry(rest, name, GetEntry(glyphs, name));
  }
  PutEntry(dictionary, Names::CharProcs, rest);
}

void ForgetOtherWidths(QorObj dictionary, std::map<uint32_t, FontCode> const& codes) {
  QorObj const old = GetEntry(dictionary, Names::Widths);
  if (!IsArray(old)) return;
  // In 64 bits, so that a damaged first code near the limit cannot overflow when the count is
  // added.
  int64_t const begin = GetInteger(GetEntry(dictionary, Names::FirstChar)), end = begin + CountItems(old);
  std::map<int32_t, QorObj> kept;
  for (auto const& [code, known] : codes) {
    // With a first code of 32, the width of 65 is item 33. Codes outside the old range had no
    // width there and get none.
    if (code >= begin && code < end) kept[int32_t(code)] = GetItem(old, static_cast<int32_t>(code - begin));
  }
  int32_t const first = kept.empty() ? 0 : kept.begin()->first, last = kept.empty() ? 0 : kept.rbegin()->first;
  QorObj const widths = NewArray({});
  // Gaps between the codes left are filled with 0 to keep the places right. Without any, one 0 for
  // code 0 remains.
  for (int32_t code = first; code <= last; code++) Append(widths, kept.count(code) ? kept[code] : NewInteger({}, 0));
  PutEntry(dictionary, Names::Widths, widths);
  PutEntry(dictionary, Names::FirstChar, NewInteger({}, first));
  PutEntry(dictionary, Names::LastChar, NewInteger({}, last));
}

// Other readers take the size of a font from its first letter, which may be gone: one of usual width serves.
std::optional<FontCode> NewMeasureOf(Font const& font, std::map<uint32_t, FontCode> const& codes) {
  if (font.Type() != FontKind::Type3) return {};
  // A measure that draws no letter stays the measure; a new one is sought where MeasureOf finds
  // none.
  if (std::optional<FontCode> const old = MeasureOf(font)) return old;
  std::vector<std::pair<double, FontCode>> letters;
  for (auto const& [value, code] : codes) {
    bool const isLetter = font.TextOf(code).find_first_not_of(u' ') != std::u16string_view::npos;
    if (isLetter && font.WidthOf(code) > 0) letters.emplace_back(font.WidthOf(code), code);
  }
  if (letters.empty()) return {};
  auto const middle = letters.begin() + static_cast<ptrdiff_t>(letters.size() / 2);
  // The middle one by width, without sorting the rest: the third narrowest of five. Widths alone
  // are compared.
  std::nth_element(letters.begin(), middle, letters.end(),
                   [](auto const& a, auto const& b) { return a.first < b.first; });
  return middle->second;
}

// Of a font that has no program.
void RecodeDictionary(QorObj dictionary, Font const& font, std::vector<NewCode> const& codes) {
  QorObj const glyphs = GetEntry(dictionary, Names::CharProcs), ownGlyphs = NewDictionary({}),
               oldWidths = GetEntry(dictionary, Names::Widths);
  uint32_t const oldFirst = static_cast<uint32_t>(GetInteger(GetEntry(dictionary, Names::FirstChar)));
  std::map<uint32_t, FontCode> byCode;
  for (auto const& [code, now] : codes) byCode.emplace(now.value, code);
  // The measure goes right before the first new code, so that readers meet it first: at 32 if the
  // letters start at 33. If they start at 0 there is no room, and it is left out.
  if (std::optional<FontCode> const measure = NewMeasureOf(font, byCode); measure && byCode.begin()->first > 0) {
    byCode.emplace(byCode.begin()->first - 1, *measure);
  }
  SearchedText const searched(dictionary);
  std::vector<CodeText> texts;
  std::string encoding = "<</Type/Encoding/Differences[";
  for (auto const& [value, code] : byCode) {
    std::string name = font.GlyphNameOf(static_cast<uint8_t>(code.value));
    std::u16string_view const text = searched.Of(code);
    if (font.Type() == FontKind::Type3) {
      QorObj const glyph = GetEntry(glyphs, KeyIn(glyphs, name));
      // Other readers prefer the width of the letter that is called "m" as a measure, as Matplotlib calls it.
      bool const isLetter = name.size() == 1 && (name[0] | 32) >= 'a' && (name[0] | 32) <= 'z';
      // A name of one letter stays only if the text is that very letter; other names give way to
      // neutral ones made from the new code.
      if (!isLetter || text != Utf8ToUtf16(name)) name = NameOfCode(value);
      // Copies, since the numbers of objects have an order, too.
      if (!IsNull(glyph))
        PutEntry(ownGlyphs, KeyIn(dictionary, name), Copy(glyph, GetStore(dictionary), Indirect::Yes));
    } else if (TextOfGlyphName(name).empty()) {
      // Without a program the name is all that tells which letter to draw. The entries of the
      // dictionary are written after this loop, so a refusal leaves them as they were.
      Refuse("Giving a new code to a letter without a name");
    }
    encoding += ' ' + std::to_string(value);
    SpellName(name, encoding);
    if (!text.empty() || font.Type() == FontKind::Type3) {
      texts.push_back({{value, value, 1}, text.empty() ? TextOfNothing(font, code) : text});
    }
  }
  uint32_t const first = byCode.begin()->first, last = byCode.rbegin()->first;
  QorObj const widths = NewArray({});
  for (uint32_t code = first; code <= last; code++) {
    auto const shown = byCode.find(code);
    // Old codes below the old first one have no width, and the unsigned difference would wrap
    // around. The items are moved as they are, so their units stay those of the font.
    QorObj const old = shown == byCode.end() || shown->second.value < oldFirst
                           ? QorObj()
                           : GetItem(oldWidths, static_cast<int32_t>(shown->second.value - oldFirst));
    Append(widths, IsNull(old) ? NewInteger({}, 0) : old);
  }
  PutEntry(dictionary, Names::Encoding, NewFromText(encoding + "]>>"));
  // A font that never listed its widths goes on without them.
  if (IsArray(oldWidths)) {
    PutEntry(dictionary, Names::Widths, widths);
    PutEntry(dictionary, Names::FirstChar, NewInteger({}, static_cast<int32_t>(first)));
    PutEntry(dictionary, Names::LastChar, NewInteger({}, static_cast<int32_t>(last)));
  }
  if (IsDictionary(glyphs)) PutEntry(dictionary, Names::CharProcs, ownGlyphs);
  PutEntry(dictionary, Names::ToUnicode, texts.empty() ? QorObj() : NewToUnicode(GetStore(dictionary), texts));
}

}  // namespace

// Drops what the dictionary says about codes that are not in the list. The codes keep their
// values, so the text that uses them need not change.
void ForgetOtherCodes(QorObj dictionary, std::vector<FontCode> const& codes) {
  Ref<Font> const font = Font::Of(dictionary);
  SearchedText const searched(dictionary);
  std::map<uint32_t, FontCode> byCid;
  std::vector<CodeText> texts;
  for (FontCode const code : codes) {
    byCid.emplace(code.cid, code);
    if (!searched.Of(code).empty()) texts.push_back(searched.ForMap(code, code));
  }
  // Kept even if the text does not show it, because readers may take the size of a Type 3 font
  // from it.
  if (std::optional<FontCode> const measure = MeasureOf(*font)) byCid.emplace(measure->cid, *measure);
  // Only narrows a map that exists; adding one could change what readers make of the text.
  if (HasEntry(dictionary, Names::ToUnicode)) {
    PutEntry(dictionary, Names::ToUnicode, texts.empty() ? QorObj() : NewToUnicode(GetStore(dictionary), texts));
  }
  if (font->Type() != FontKind::Composite) {
    ForgetOtherNames(dictionary, *font, byCid);
    return ForgetOtherWidths(dictionary, byCid);
  }
  if (!MapOfSimpleFont(dictionary).empty()) {  // others read its text byte by byte, and should find the same as before
    std::map<uint32_t, FontCode> bytes;
    for (FontCode const code : codes) {
      // A code of 0x0141 keeps the widths of 0x41 and 0x01. Only the keys matter to
      // ForgetOtherWidths.
      for (uint32_t value = code.value; value; value >>= 8) bytes.emplace(value & 0xFF, code);
    }
    return ForgetOtherWidths(dictionary, bytes);
  }
  QorObj const descendant = OwnDescendant(dictionary);
  // Each CID left gets its width spelled out, so the default has nothing more to cover.
  if (HasEntry(descendant, Names::W)) {
    PutEntry(descendant, Names::W, NewFromText(SpellCidWidths(*font, byCid)));
    RemoveEntry(descendant, Names::DW);
  }
  if (HasEntry(descendant, Names::W2)) PutEntry(descendant, Names::W2, NewFromText(SpellCidHeights(*font, byCid)));
  if (TypeOf(GetEntry(dictionary, Names::Encoding)) == ObjectType::Stream) {
    PutEntry(dictionary, Names::Encoding,
             NewCMap(GetStore(dictionary), codes, GetEntry(descendant, Names::CIDSystemInfo), font->IsVertical()));
  }
}

// The first code with a positive width, if its text is empty or blank. If that code is a letter,
// the font has no separate measure and nothing comes back.
std::optional<FontCode> MeasureOf(Font const& font) {
  if (font.Type() != FontKind::Type3) return {};
  for (uint32_t value = 0; value < 256; value++) {
    FontCode const code{value, value, 1};
    if (font.WidthOf(code) <= 0) continue;
    bool const isLetter = font.TextOf(code).find_first_not_of(u' ') != std::u16string_view::npos;
    return isLetter ? std::nullopt : std::optional(code);
  }
  return {};
}

std::u16string_view TextOfNothing(Font const& font, FontCode code) {
  constexpr double kBlank = 0.1;  // ems
  // An unseen sign 0.25 ems wide reads as a space, one of 0.05 as nothing. Both views point to
  // literals, so they stay valid.
  return !IsSeen(font, code) && font.WidthOf(code) > kBlank ? u" " : u"";
}

namespace {

// Pairs each code with itself, so that Redrawing can treat kept and new codes alike.
std::vector<NewCode> Kept(std::vector<FontCode> const& codes) {
  std::vector<NewCode> kept;
  for (FontCode const code : codes) kept.push_back({code, code});
  return kept;
}

}  // namespace

// Draws the outlines into a new program whatever the old one is, for programs that are not to be
// relied on.
void RedrawFont(QorObj dictionary, std::vector<FontCode> const& codes) {
  Redrawing(dictionary, Kept(codes), Codes::Kept, Program::Unsure).Run();
}

// Like RedrawFont, but keeps the glyphs of a TrueType program where they can be put in order, and
// the old names and measures.
void ReduceFont(QorObj dictionary, std::vector<FontCode> const& codes) {
  Redrawing(dictionary, Kept(codes), Codes::Kept, Program::Sound).Run();
}

void RecodeFont(QorObj dictionary, std::vector<NewCode> const& codes) {
  Ref<Font> const font = Font::Of(dictionary);
  bool const isType3 = font->Type() == FontKind::Type3;
  // With a program of its own the font is rebuilt. Type 3 fonts and simple ones that are not
  // embedded go on to RecodeDictionary, as they have only names or procedures to recode.
  if (!isType3 && !font->HasSubstitute()) return Redrawing(dictionary, codes, Codes::New, Program::Sound).Run();
  if (!isType3 && (font->IsEmbedded() || font->Type() == FontKind::Composite)) {
    Refuse("Giving new codes to a font whose glyphs nobody knows");
  }
  RecodeDictionary(dictionary, *font, codes);
}
