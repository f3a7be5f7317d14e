#include "engine/postscript/cff_program.h"

#include "engine/base/error.h"
#include "engine/fonts/cff_reader.h"
#include "engine/postscript/program_text.h"

namespace {

std::string Define(std::string_view fontName, CffFont& font) {
  font.name = fontName;
  std::string const bytes = WriteCff(font);
  ProgramText text;
  text.Add("/FontSetInit/ProcSet findresource begin/").Add(fontName).Add(" ").Number(bytes.size());
  return text.Add("StartData ").Add(bytes).Add("\n").Take();  // which ends what has begun
}

bool IsSame(Path const& a, Path const& b) { return a.operators == b.operators && a.numbers == b.numbers; }

}  // namespace

std::string CffProgram(std::string_view fontName, FontProgram const& font, std::vector<PrintedGlyph> const& glyphs) {
  std::vector<uint32_t> numbers;
  for (PrintedGlyph const& glyph : glyphs) numbers.push_back(glyph.number);
  CffFont taken = TakeCffGlyphs(font, numbers);
  for (size_t i = 0; i < glyphs.size(); i++) {
    taken.glyphs[i + 1].name = glyphs[i].name;
    taken.glyphs[i + 1].code = glyphs[i].code;
  }
  std::shared_ptr<FontProgram const> const made = FontProgram::Read(WriteCff(taken));
  for (uint32_t i = 0; i < glyphs.size(); i++) {
    if (!made || !IsSame(made->OutlineOf(i + 1), font.OutlineOf(glyphs[i].number))) Fail(EngineError::BadObject);
  }
  return Define(fontName, taken);
}

std::string DrawnCffProgram(std::string_view fontName, std::vector<PrintedGlyph> const& glyphs, HasCids hasCids) {
  constexpr CffShape::Precision kPrecision = CffShape::Precision::Rounded;
  CffFont font;
  font.hasCids = hasCids == HasCids::Yes;
  font.matrix = CffShape::MatrixOfRounded();
  font.parts.emplace_back();
  font.glyphs.push_back({CffShape(0, kPrecision).Draw({})});
  for (PrintedGlyph const& glyph : glyphs) {
    CffShape shape(glyph.advance, kPrecision);
    font.glyphs.push_back(
        {shape.Draw(glyph.outline ? *glyph.outline : Path(), Matrix::Scale(glyph.stretch, 1)), glyph.name, glyph.code});
  }
  return Define(fontName, font);
}
