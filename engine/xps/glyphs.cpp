#include "engine/xps/glyphs.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "engine/api/utf.h"
#include "engine/base/text.h"
#include "engine/fonts/encodings.h"
#include "engine/xps/geometry.h"

namespace {

constexpr double kHundredth = 0.01;  // of an em, in which advances and offsets are counted
constexpr double kBold = 2;          // hundredths by which simulated bold widens a glyph

// "(2:1)45,60,0,5;": all of it may be missing.
struct Index {
  size_t codeUnits = 1, glyphs = 1;
  bool hasCluster = false;
  std::optional<uint32_t> glyph;
  std::optional<double> advance;
  Point offset;
};

template <class Number>
std::optional<Number> Take(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  Number number{};
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc()) return std::nullopt;
  text.remove_prefix(end - text.data());
  return number;
}

Index TakeIndex(std::string_view& indices) {
  size_t const end = std::min(indices.find(';'), indices.size());
  std::string_view text = indices.substr(0, end);
  indices.remove_prefix(std::min(end + 1, indices.size()));
  Index index;
  auto const takes = [&text](char sign) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    bool const does = !text.empty() && text[0] == sign;
    if (does) text.remove_prefix(1);
    return does;
  };
  if (takes('(')) {
    index.hasCluster = true;
    index.codeUnits = Take<uint32_t>(text).value_or(1);
    if (takes(':')) index.glyphs = Take<uint32_t>(text).value_or(1);
    takes(')');
  }
  index.glyph = Take<uint32_t>(text);
  if (takes(',')) index.advance = Take<double>(text);
  if (takes(',')) index.offset.x = Take<double>(text).value_or(0);
  if (takes(',')) index.offset.y = Take<double>(text).value_or(0);
  return index;
}

// What it stands for, as far as the font knows.
std::u16string TextOfGlyph(FontProgram const& program, uint32_t glyph) {
  std::u16string text;
  if (char32_t const character = program.CharacterOfGlyph(glyph)) {
    AppendUtf16(text, character);
    return text;
  }
  return TextOfGlyphName(program.NameOfGlyph(glyph));
}

}  // namespace

XpsGlyphRun::XpsGlyphRun(XpsNode const& element, FontProgram const& program, Numbers numbers)
    : size(XpsNumber(element.Attribute("FontRenderingEmSize"), 0)),
      isSideways(element.Attribute("IsSideways") == "true"),
      isBold(element.Attribute("StyleSimulations").find("Bold") != std::string_view::npos),
      isSlanted(element.Attribute("StyleSimulations").find("Italic") != std::string_view::npos),
      box(Box::Empty()) {
  std::u16string text = Utf8ToUtf16(element.Attribute("UnicodeString"));
  bool const hasText = !text.empty();
  if (text.compare(0, 2, u"{}") == 0) text.erase(0, 2);  // which lets texts begin with a bracket
  bool const isRightToLeft = int(XpsNumber(element.Attribute("BidiLevel"), 0)) & 1;
  FontProgram::Facts const& facts = program.GetFacts();
  Point pen{XpsNumber(element.Attribute("OriginX"), 0), XpsNumber(element.Attribute("OriginY"), 0)};
  std::string_view indices = element.Attribute("Indices");
  size_t place = 0, leftInCluster = 0;
  while (!indices.empty() || place < text.size()) {
    Index const index = TakeIndex(indices);
    std::u16string own;
    if (leftInCluster) {
      leftInCluster--;
    } else {
      size_t const units = index.hasCluster                                           ? index.codeUnits
                           : place < text.size() && CharacterAt(text, place) > 0xFFFF ? 2
                                                                                      : 1;
      own = text.substr(std::min(place, text.size()), units);
      place += own.size();
      leftInCluster = std::max<size_t>(index.glyphs, 1) - 1;
    }
    char32_t const character = own.empty() ? 0 : CharacterAt(own, 0);
    bool const isNumbered = index.glyph && numbers == Numbers::Count;
    uint32_t const glyph = isNumbered ? *index.glyph : program.GlyphOfCharacter(character);
    if (isNumbered && !hasText) own = TextOfGlyph(program, glyph);

    double const width = program.AdvanceOf(glyph) * 100 + (isBold ? kBold : 0);
    double const usual = isSideways ? program.VerticalAdvanceOf(glyph) * 100 : width;
    double const advance = index.advance.value_or(usual) * kHundredth * size;
    Point offset = index.offset;
    if (isBold) offset = offset + Point{kBold / 2, kBold / 2};
    if (isRightToLeft) offset.x = -width - offset.x;
    Point at = pen + Point{offset.x, -offset.y} * (kHundredth * size);
    if (isSideways) at = at + Point{facts.ascent, (width * kHundredth) / 2} * size;
    pen.x += isRightToLeft ? -advance : advance;
    if (!index.glyph && !character) continue;  // room between others
    glyphs.push_back({glyph, std::move(own), at});

    Box const cell{0, facts.descent, width * kHundredth, facts.ascent};
    box.Add(cell.Transformed(GlyphSpace(at)));
  }
  if (isRightToLeft) std::reverse(glyphs.begin(), glyphs.end());
}

Matrix XpsGlyphRun::GlyphSpace(Point place) const {
  constexpr double kSlant = 0.364;  // of 20 degrees
  Matrix const upright{size, 0, isSlanted ? size * kSlant : 0, -size, 0, 0};
  return upright * (isSideways ? Matrix{0, -1, 1, 0, place.x, place.y} : Matrix::Move(place.x, place.y));
}
