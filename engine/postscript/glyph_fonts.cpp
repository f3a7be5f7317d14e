#include "engine/postscript/glyph_fonts.h"

#include "engine/base/error.h"
#include "engine/fonts/embedded_program.h"
#include "engine/postscript/type42_program.h"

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

// After its characters, so that text can be found.
std::string GlyphName(std::u16string_view text, std::set<std::string>& taken) {
  constexpr size_t kMostCharacters = 6;
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string name = "uni";
  for (char16_t const unit : text.substr(0, kMostCharacters)) {
    for (int const shift : {12, 8, 4, 0}) name += kDigits[unit >> shift & 15];
  }
  if (text.empty()) name += "200B";  // a blank without width
  std::string unique = name;
  for (int i = 1; !taken.insert(unique).second; i++) unique = name + ".a" + std::to_string(i);
  return unique;
}

}  // namespace

GlyphFonts::Place const* GlyphFonts::PlaceOf(Ref<Font> const& font, FontCode code, Look look) {
  Known& known = known_[static_cast<int>(look)][font.Get()];
  known.font = font;
  auto const [found, isNew] = known.places.try_emplace(uint64_t{code.size} << 32 | code.value);
  std::optional<Place>& place = found->second;
  if (!isNew) return place ? &*place : nullptr;
  Path const* const outline = look == Look::Drawn ? font->OutlineOf(font->GlyphOf(code)) : nullptr;
  std::u16string_view const text = font->TextOf(code);
  if (!outline && text.empty()) return nullptr;

  FontProgram const* const trueType = outline ? TrueTypeOf(*font, code) : nullptr;
  auto const [last, isFirst] = known.last.try_emplace(trueType, -1);
  if (isFirst || made_[last->second].glyphs.size() == Codes().size()) {
    last->second = static_cast<int>(made_.size());
    made_.push_back({trueType, {}, {}, {}});
  }
  Made& made = made_[last->second];
  if (trueType) made.numbers.push_back(font->GlyphOf(code));
  uint8_t const byte = Codes()[made.glyphs.size()];
  double const advance = font->IsVertical() ? 0 : std::round(font->WidthOf(code) * kType1Units) / kType1Units;
  size_++;
  made.glyphs.push_back({GlyphName(text, made.names), byte, advance, outline, font->StretchOf(code)});
  return &place.emplace(Place{last->second, static_cast<char>(byte), advance});
}

FontProgram const* GlyphFonts::TrueTypeOf(Font const& font, FontCode code) const {
  constexpr uint32_t kMostGlyphs = 65536;  // those above are of other fonts
  FontProgram const* const program = trueType_ == TrueType::Kept ? font.Program() : nullptr;
  bool const isKept = program && program->OutlineFormat() == FontProgram::Format::TrueType &&
                      font.GlyphOf(code) < kMostGlyphs && font.StretchOf(code) == 1 &&
                      program->GetFacts().mayBeEmbedded;
  return isKept ? program : nullptr;
}

std::string GlyphFonts::Program() const {
  std::string program;
  for (size_t i = 0; i < made_.size(); i++) {
    Made const& made = made_[i];
    std::string const name = NameOf(static_cast<int>(i));
    bool const isKept = made.trueType && Attempt([&] {
                          std::vector<GlyphOfCid> numbers;
                          std::vector<Type42Glyph> glyphs;
                          for (size_t k = 0; k < made.glyphs.size(); k++) {
                            numbers.push_back({made.numbers[k], made.numbers[k]});
                            glyphs.push_back({made.glyphs[k].name, made.glyphs[k].code, made.numbers[k]});
                          }
                          program += Type42Program(name, EmbedForCids(*made.trueType, numbers).bytes, glyphs);
                        });
    if (!isKept) program += Type1Program(name, made.glyphs);
  }
  return program;
}
