// Takes whatever it gets for a font program, and takes glyphs out of it for a printer.
#include <cstdint>
#include <cstdlib>
#include <numeric>

#include "engine/base/error.h"
#include "engine/fonts/cff_reader.h"
#include "engine/fonts/embedded_program.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  std::shared_ptr<FontProgram const> const program = FontProgram::Read({reinterpret_cast<char const*>(data), size});
  if (!program) return 0;
  std::vector<uint32_t> glyphs(std::min(program->GlyphCount(), 20u));
  std::iota(glyphs.begin(), glyphs.end(), 0);
  IgnoreFailure([&] {
    if (program->OutlineFormat() == FontProgram::Format::TrueType) {
      TakeTrueTypeGlyphs(*program, glyphs);
      return;
    }
    CffFont font = TakeCffGlyphs(*program, glyphs);
    for (size_t i = 0; i <= glyphs.size(); i++)
      font.glyphs[i].name = "g" + std::to_string(font.glyphs[i].code = uint32_t(i));
    std::string const bytes = WriteCff(font);
    std::shared_ptr<FontProgram const> const made = FontProgram::Read(bytes);
    if (!made) std::abort();
    std::iota(glyphs.begin(), glyphs.end(), 1);
    if (StatusOf([&] { TakeCffGlyphs(*made, glyphs); }) != EngineError::None) std::abort();
  });
  return 0;
}
