#include "engine/fonts/font_redrawing.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/path_shapes.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/font_program.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"
#include "engine/writing/spelling.h"

namespace {

DrawnGlyph Draw(Font const& font, FontCode code) {
  DrawnGlyph glyph{code.cid, {}, font.WidthOf(code), {}};
  Path const* const outline = font.OutlineOf(font.GlyphOf(code));
  if (outline) glyph.outline = Transformed(*outline, Matrix::Scale(font.StretchOf(code), 1));
  return glyph;
}

std::string SpellWidth(double ems) { return FormatReal(std::round(ems * 1e6) / 1e3); }

bool IsPlainName(std::string_view name) {
  constexpr size_t kLongest = 63;
  return !name.empty() && name.size() <= kLongest && name != ".notdef" &&
         std::all_of(name.begin(), name.end(), [](char c) {
           return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '.' || c == '_';
         });
}

class Redrawing {
 public:
  Redrawing(QorObj dictionary, std::vector<FontCode> const& codes)
      : all_(codes), dictionary_(dictionary), store_(GetStore(dictionary)), font_(Font::Of(dictionary)) {
    FontProgram const* const program = font_->Program();
    facts_ = program->GetFacts();
    if (!font_->IsEmbedded() && !facts_.mayBeEmbedded) {
      Fail(EngineError::CannotEmbed, font_->Name() + " has a licence that forbids it");
    }
    for (FontCode const code : codes) {
      codes_.emplace(code.cid, code);
      shown_ += std::to_string(code.cid) + ' ';
      std::u16string_view const text = font_->TextOf(code);
      bool const isSeen = font_->GlyphOf(code) && font_->OutlineOf(font_->GlyphOf(code));
      // Readers guess what the codes of simple fonts mean unless they hear that it is nothing.
      constexpr std::u16string_view kNothing = u"\u200B";
      if (!text.empty() && (isSeen || !font_->GuessesTextOf(code))) {
        texts_.push_back({code, text});
      } else if (font_->Type() != FontKind::Composite) {
        texts_.push_back({code, kNothing});
      }
    }
  }

  void Run() { font_->Type() == FontKind::Composite ? RedrawComposite() : RedrawSimple(); }

 private:
  void RedrawSimple() {
    std::set<std::string> names;
    std::vector<DrawnGlyph> glyphs;
    std::string encoding = "<</Type/Encoding/Differences[", widths = "[", all;
    for (auto const& [value, code] : codes_) {
      DrawnGlyph glyph = Draw(*font_, code);
      glyph.name = font_->GlyphNameOf(static_cast<uint8_t>(value));
      if (!IsPlainName(glyph.name) || !names.insert(glyph.name).second) glyph.name = "c" + std::to_string(value);
      encoding += std::to_string(value) + '/' + glyph.name + ' ';
      all += '/' + glyph.name;
      glyphs.push_back(std::move(glyph));
    }
    uint32_t const first = codes_.empty() ? 0 : codes_.begin()->first,
                   last = codes_.empty() ? 0 : codes_.rbegin()->first;
    for (uint32_t code = first; code <= last; code++) {
      widths += SpellWidth(codes_.count(code) ? font_->WidthOf({code, code, 1}) : 0) + ' ';
    }

    QorObj const descriptor = Describe(std::move(glyphs), IsComposite::No);
    PutEntry(descriptor, Names::CharSet, NewString({}, all));
    PutEntry(dictionary_, Names::Encoding, NewFromText(encoding + "]>>"));
    PutEntry(dictionary_, Names::Widths, NewFromText(widths + ']'));
    PutEntry(dictionary_, Names::FirstChar, NewInteger({}, static_cast<int32_t>(first)));
    PutEntry(dictionary_, Names::LastChar, NewInteger({}, static_cast<int32_t>(last)));
    PutEntry(dictionary_, Names::Subtype, NewName({}, Names::Type1));
    PutEntry(dictionary_, Names::FontDescriptor, descriptor);
  }

  void RedrawComposite() {
    // The first glyph is the sign for what is missing, so that what shows it needs another one.
    auto const sign = codes_.find(0);
    uint32_t const spare = codes_.empty() ? 1 : codes_.rbegin()->first + 1;
    if (sign != codes_.end()) {
      codes_.emplace(spare, sign->second);
      codes_.erase(sign);
      for (FontCode& code : all_) code.cid = code.cid ? code.cid : spare;
    }
    std::vector<DrawnGlyph> glyphs;
    std::string widths = "[", set(1, '\x80');
    for (auto const& [cid, code] : codes_) {
      glyphs.push_back(Draw(*font_, code));
      glyphs.back().code = cid;
      widths += std::to_string(cid) + '[' + SpellWidth(font_->WidthOf(code)) + ']';
      if (set.size() <= cid / 8) set.resize(cid / 8 + 1);
      set[cid / 8] = static_cast<char>(set[cid / 8] | 0x80 >> cid % 8);
    }
    // The old one may serve other fonts, too.
    QorObj const fonts = GetEntry(dictionary_, Names::DescendantFonts);
    QorObj const descendant = Copy(IsArray(fonts) ? GetItem(fonts, 0) : fonts, store_, Indirect::Yes);
    if (!HasEntry(GetEntry(descendant, Names::CIDSystemInfo), Names::Ordering)) {
      PutEntry(descendant, Names::CIDSystemInfo, NewFromText("<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>"));
    }
    QorObj const collection = GetEntry(descendant, Names::CIDSystemInfo);
    // A map of its own may know codes that nothing shows.
    if (codes_.count(spare) || TypeOf(GetEntry(dictionary_, Names::Encoding)) == ObjectType::Stream) {
      PutEntry(dictionary_, Names::Encoding, NewCMap(store_, all_, collection, font_->IsVertical()));
    }
    QorObj const descriptor = Describe(std::move(glyphs), IsComposite::Yes);
    PutEntry(descriptor, Names::CIDSet, NewFlateStream(store_, set));
    PutEntry(descendant, Names::Type, NewName({}, Names::Font));
    PutEntry(descendant, Names::Subtype, NewName({}, Names::CIDFontType0));
    PutEntry(descendant, Names::W, NewFromText(widths + ']'));
    RemoveEntry(descendant, Names::CIDToGIDMap);
    PutEntry(descendant, Names::BaseFont, GetEntry(descriptor, Names::FontName));
    PutEntry(descendant, Names::FontDescriptor, descriptor);
    PutEntry(dictionary_, Names::DescendantFonts, NewArray({}, Indirect::No, {descendant}));
  }

  QorObj Describe(std::vector<DrawnGlyph> glyphs, IsComposite composite) {
    std::string const name = SubsetTag(font_->Name() + shown_) + font_->Name();
    QorObj const descriptor = NewDescriptor(store_, name, facts_, FontFlags::Symbolic);
    NewProgram const program = NewProgramStream(store_, EmbedDrawn(std::move(glyphs), composite));
    PutEntry(descriptor, program.key, program.stream);
    RemoveEntry(dictionary_, Names::ToUnicode);
    if (!texts_.empty()) PutEntry(dictionary_, Names::ToUnicode, NewToUnicode(store_, texts_));
    PutEntry(dictionary_, Names::BaseFont, NewName({}, name));
    return descriptor;
  }

  std::vector<FontCode> all_;
  QorObj const dictionary_;
  QorDoc const store_;
  Ref<Font> const font_;
  FontProgram::Facts facts_;
  std::map<uint32_t, FontCode> codes_;  // by CID
  std::vector<CodeText> texts_;
  std::string shown_;  // tells subsets apart
};

}  // namespace

void RedrawFont(QorObj dictionary, std::vector<FontCode> const& codes) { Redrawing(dictionary, codes).Run(); }
