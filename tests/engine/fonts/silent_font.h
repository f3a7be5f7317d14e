// A page whose font leaves out widths, so that its letters have places of their own, and there are no blanks. Offices
// on phones leave out all, which makes each letter an em wide, converters of printed files those of some letters. The
// page may have more entries.
//
//   TestDocument const document(PdfWithoutWidths("ill at ease", LeftOut::AllWidths));
#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "engine/base/file.h"
#include "engine/fonts/font_program.h"
#include "tests/engine/pdf.h"

enum class LeftOut : bool { AllWidths, SomeWidths };

inline std::string PdfWithoutWidths(std::string const& text, LeftOut widths, std::string const& entries = {}) {
  std::string const program = BytesOnDisk(RESOURCES_DIR "/Font/DejaVuSans.ttf");
  std::shared_ptr<FontProgram const> const font = FontProgram::Read(program);
  bool const isSimple = widths == LeftOut::SomeWidths;
  std::string content = "BT /F 10 Tf 20 200 Td ";
  for (char const letter : text) {
    uint32_t const glyph = font->GlyphOfCharacter(static_cast<char32_t>(letter));
    char code[8];
    std::snprintf(code, sizeof code, isSimple ? "<%02X>" : "<%04X>", isSimple ? static_cast<unsigned>(letter) : glyph);
    if (letter != ' ') content += code + std::string(" Tj ");
    content += std::to_string(10 * font->AdvanceOf(glyph)) + " 0 Td ";
  }
  std::string const composite =
      "<</Type/Font/Subtype/Type0/BaseFont/B/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2"
      "/BaseFont/B/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor 6 0 R>>]>>";
  std::string const simple =
      "<</Type/Font/Subtype/TrueType/BaseFont/B/Encoding/WinAnsiEncoding/FirstChar 97/Widths[613 0 0 0 615]"
      "/FontDescriptor 6 0 R>>";
  return MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>" + entries + ">>",
       Stream(content + "ET"), isSimple ? simple : composite,
       "<</Type/FontDescriptor/FontName/B/Flags 4/FontFile2 7 0 R>>", Stream(program)});
}
