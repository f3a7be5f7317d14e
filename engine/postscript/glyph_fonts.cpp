#include "engine/postscript/glyph_fonts.h"

#include <cmath>

#include "engine/base/error.h"
#include "engine/fonts/font_program.h"
#include "engine/postscript/cff_program.h"
#include "engine/postscript/true_type_program.h"
#include "engine/postscript/type1_program.h"

namespace {

// Bytes in the order in which glyphs get them: first those that strings have as they are.
std::vector<uint8_t> const& Codes() {
  static std::vector<uint8_t> const codes = [] {
    std::vector<uint8_t> order, others;
    for (int code = 1; code < 256; code++) {
      bool const isPlain = code > 32 && code < 127 && code != '(' && code != ')' && code != '\\';
      (isPlain ? order : others).push_back(static_cast<uint8_t>(code));
    }
    order.insert(order.end(), others.begin(), others.end());
    return order;
  }();
  return codes;
}

// Codes of fonts with CIDs have two bytes, none of which needs more than one in a string, but for three of them.
constexpr uint32_t kFirstByte = 33, kBytes = 94;
uint32_t WideCode(size_t glyph) {
  auto const number = static_cast<uint32_t>(glyph);
  return (kFirstByte + number / kBytes) << 8 | (kFirstByte + number % kBytes);
}

constexpr char kDigits[] = "0123456789ABCDEF";
void AddDigits(std::string& text, std::u16string_view units) {
  for (char16_t const unit : units) {
    for (int const shift : {12, 8, 4, 0}) text += kDigits[unit >> shift & 15];
  }
}

constexpr std::u16string_view kNothing = u"\u200B";  // a blank without width

// After its characters, so that text can be found.
std::string GlyphName(std::u16string_view text, std::set<std::string>& taken) {
  constexpr size_t kMostCharacters = 6;
  std::string name = "uni";
  AddDigits(name, text.empty() ? kNothing : text.substr(0, kMostCharacters));
  std::string unique = name;
  for (int i = 1; !taken.insert(unique).second; i++) unique = name + ".a" + std::to_string(i);
  return unique;
}

// The codes of two bytes, which are CIDs.
constexpr char kCodes[] =
    "/CIDInit/ProcSet findresource begin 12 dict begin begincmap/CMapName/GlyphCodes def/CMapType 1 def"
    "/CMapVersion 1 def/WMode 0 def"
    "/CIDSystemInfo 3 dict dup begin/Registry(Adobe)def/Ordering(Identity)def/Supplement 0 def end def\n"
    "1 begincodespacerange<2121><7E7E>endcodespacerange 94 begincidrange\n"
    "33 1 126{2 string dup 0 3 index put dup 1 33 put exch 2 string dup 0 3 index put dup 1 126 put exch 256 mul 33 "
    "add}for\n"
    "endcidrange endcmap CMapName currentdict/CMap defineresource pop end end\n";

// A font of the CIDFont that has its name.
std::string ComposedProgram(std::string const& name, std::vector<PrintedGlyph> const& glyphs) {
  ProgramText text;
  text.Add("/").Add(name).Add(" dup/GlyphCodes[/").Add(name).Add("/CIDFont findresource]composefont\n");
  text.Add("dup length 1 add dict begin{1 index/FID eq{pop pop}{def}ifelse}forall/FontInfo 1 dict dup");
  text.Add("/GlyphNames2Unicode ").Number(glyphs.size()).Add("dict dup begin\n");
  for (PrintedGlyph const& glyph : glyphs) {
    std::string digits;
    AddDigits(digits, glyph.text.empty() ? kNothing : glyph.text);
    text.Number(glyph.code).Add("<").Add(digits).Add(">def\n");
  }
  return text.Add("end put def currentdict end definefont pop\n").Take();
}

}  // namespace

GlyphFonts::Place const* GlyphFonts::PlaceOf(Ref<Font> const& font, FontCode code, Look look) {
  Known& known = known_[static_cast<int>(look)][font.Get()];
  known.font = font;
  auto const [found, isNew] = known.places.try_emplace(uint64_t{code.size} << 32 | code.value);
  std::optional<Place>& place = found->second;
  if (!isNew) return place ? &*place : nullptr;
  uint32_t const glyph = font->GlyphOf(code);
  Path const* const outline = look == Look::Drawn ? font->OutlineOf(glyph) : nullptr;
  std::u16string_view const text = font->TextOf(code);
  if (!outline && text.empty()) return nullptr;

  FontProgram const* const program = font->ProgramOf(glyph);
  // Blanks stay with the letters around them.
  bool const isKept = outline ? font->StretchOf(code) == 1
                              : look == Look::Drawn && program && glyph && (glyph & 0xFFFF) < program->GlyphCount();
  Kind const kind = isKept ? KindOf(*program) : Kind::Drawn;
  auto const [last, isFirst] = known.last.try_emplace({kind, kind == Kind::Drawn ? nullptr : program}, -1);
  size_t const room = HasCids(kind) ? kBytes * kBytes : Codes().size();
  if (isFirst || made_[last->second].glyphs.size() == room) {
    last->second = static_cast<int>(made_.size());
    made_.push_back({kind, program, {}, {}});
  }
  Made& made = made_[last->second];
  size_t const index = made.glyphs.size();
  uint32_t const number = HasCids(kind) ? WideCode(index) : Codes()[index];
  std::string bytes(1, static_cast<char>(number));
  if (HasCids(kind)) bytes.insert(0, 1, static_cast<char>(number >> 8));
  double const advance = font->IsVertical() ? 0 : std::round(font->WidthOf(code) * kType1Units) / kType1Units;
  size_++;
  made.glyphs.push_back(
      {GlyphName(text, made.names), number, glyph & 0xFFFF, advance, outline, font->StretchOf(code), text});
  return &place.emplace(Place{last->second, std::move(bytes), advance});
}

GlyphFonts::Kind GlyphFonts::KindOf(FontProgram const& program) const {
  if (!program.GetFacts().mayBeEmbedded) return Kind::Drawn;
  if (program.OutlineFormat() == FontProgram::Format::Cff && settings_.dialect.level >= 3) {
    return program.IsCidKeyed() ? Kind::CidCff : Kind::Cff;
  }
  if (program.OutlineFormat() != FontProgram::Format::TrueType) return Kind::Drawn;
  if (settings_.trueType == TrueType::CidType2 && settings_.dialect.level >= 3) return Kind::CidTrueType;
  return settings_.trueType == TrueType::Drawn ? Kind::Drawn : Kind::Type42;
}

std::string GlyphFonts::ProgramOf(std::string const& name, Made const& made) const {
  std::string program;
  bool const isKept = made.kind != Kind::Drawn && Attempt([&] {
                        program = made.kind == Kind::Type42 ? Type42Program(name, *made.program, made.glyphs)
                                  : made.kind == Kind::CidTrueType
                                      ? CidTrueTypeProgram(name, *made.program, made.glyphs)
                                      : CffProgram(name, *made.program, made.glyphs);
                      });
  if (isKept) return program;
  if (settings_.dialect.level < 3) return Type1Program(name, made.glyphs);
  return DrawnCffProgram(name, made.glyphs, HasCids(made.kind) ? ::HasCids::Yes : ::HasCids::No);
}

std::string GlyphFonts::Program() const {
  std::string first, program;
  bool hasCids = false;
  for (size_t i = 0; i < made_.size(); i++) {
    Made const& made = made_[i];
    std::string const name = NameOf(static_cast<int>(i));
    bool const isTrueType = made.kind == Kind::Type42 || made.kind == Kind::CidTrueType;
    std::string& target = isTrueType && settings_.trueTypeFirst ? first : program;
    target += ProgramOf(name, made);
    if (HasCids(made.kind)) target += ComposedProgram(name, made.glyphs);
    hasCids |= HasCids(made.kind);
  }
  program.insert(0, first);
  if (hasCids) program.insert(0, kCodes);
  if (program.empty()) return program;
  ProgramText text;
  AddData(text, {}, "C", Pack(program, settings_.dialect), settings_.dialect);
  return text.Take();
}
