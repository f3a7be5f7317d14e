/*
 * Writes TrueType fonts as PostScript: Type42Program for glyphs that are chosen by name through an
 * encoding of 256 codes, CidTrueTypeProgram for codes that a map leads to glyphs. Both first take
 * the printed glyphs out of the font, which gives them new numbers, and then have AddStrings cut
 * the bytes into strings that the language can hold. EndsIn tells where such cuts may be.
 */
#include "engine/postscript/true_type_program.h"

#include <algorithm>

#include "engine/fonts/embedded_program.h"
#include "engine/fonts/font_bytes.h"
#include "engine/postscript/program_text.h"

namespace {

// The tag points into the bytes of the font, which must outlive the table.
struct Table {
  std::string_view tag;
  size_t offset, length;
};

std::vector<Table> TablesOf(std::string_view program) {
  constexpr size_t kHead = 12, kEntry = 16;
  std::vector<Table> tables(NumberAt(program, 4, 2));
  for (size_t i = 0; i < tables.size(); i++) {
    size_t const entry = kHead + i * kEntry;
    tables[i] = {program.substr(entry, 4), NumberAt(program, entry + 8, 4), NumberAt(program, entry + 12, 4)};
    // The length is compared with what is left behind the offset, so that no sum can overflow: of
    // 1000 bytes, a table at 900 may have 100.
    if (tables[i].offset > program.size() || tables[i].length > program.size() - tables[i].offset) {
      Fail(EngineError::BadObject);
    }
  }
  std::sort(tables.begin(), tables.end(), [](Table const& a, Table const& b) { return a.offset < b.offset; });
  return tables;
}

// Where strings may end: between tables, and between glyphs.
std::vector<size_t> EndsIn(std::string_view program) {
  std::vector<Table> const tables = TablesOf(program);
  auto const find = [&](std::string_view tag) -> Table const& {
    auto const found = std::find_if(tables.begin(), tables.end(), [&](Table const& table) { return table.tag == tag; });
    if (found == tables.end()) Fail(EngineError::BadObject);
    return *found;
  };
  std::vector<size_t> ends;
  for (Table const& table : tables) ends.push_back(table.offset);
  Table const &glyphs = find("glyf"), &places = find("loca");
  bool const isLong = NumberAt(program, find("head").offset + 50, 2) != 0;
  int const size = isLong ? 4 : 2;
  for (size_t i = 0; i + size <= places.length; i += size) {
    // Short places are stored as halves: 150 means byte 300 of the glyphs.
    size_t const place = size_t{NumberAt(program, places.offset + i, size)} * (isLong ? 1 : 2);
    // Places outside the table, or at odd bytes, are no ends; the glyph then stays in one piece
    // with its neighbor.
    if (place <= glyphs.length && place % 2 == 0) ends.push_back(glyphs.offset + place);
  }
  // The last end is that of the font, so that the loop in AddStrings sees all bytes.
  ends.push_back(program.size());
  std::sort(ends.begin(), ends.end());
  return ends;
}

void AddStrings(ProgramText& text, std::string_view program) {
  text.Add("/sfnts[");
  constexpr size_t kLongest = 65000;  // bytes of a string, of which one more is added
  size_t begin = 0, end = 0;
  for (size_t const next : EndsIn(program)) {
    // Each string takes as many whole pieces as fit. With ends at 40000, 60000 and 90000, the
    // third would make it too long, so it stops at 60000 and the next one begins there.
    if (next - begin > kLongest && end > begin) {
      text.Hex(std::string(program.substr(begin, end - begin)) + '\0');
      begin = end;
    }
    end = next;
    // From 60000 to 200000 there are cuts at 125000 and 190000, and 10000 bytes remain for the
    // next string. Afterwards no more than kLongest bytes are ever left over.
    while (end - begin > kLongest) {  // a single table or glyph
      text.Hex(std::string(program.substr(begin, kLongest)) + '\0');
      begin += kLongest;
    }
  }
  text.Hex(std::string(program.substr(begin)) + '\0').Add("]def ");
}

// Keeps the order of the glyphs, on which both programs rely when they pair them with the new
// numbers by index.
std::vector<uint32_t> NumbersOf(std::vector<PrintedGlyph> const& glyphs) {
  std::vector<uint32_t> numbers;
  for (PrintedGlyph const& glyph : glyphs) numbers.push_back(glyph.number);
  return numbers;
}

}  // namespace

std::string Type42Program(std::string_view fontName, FontProgram const& font, std::vector<PrintedGlyph> const& glyphs) {
  NumberedProgram const program = TakeTrueTypeGlyphs(font, NumbersOf(glyphs));
  ProgramText text;
  text.Add("11 dict begin/FontType 42 def/PaintType 0 def/FontName/").Add(fontName);
  text.Add(" def/FontBBox{0 0 0 0}def/FontMatrix[1 0 0 1 0 0]def\n");
  // The array stays on the stack while the glyphs are put into it, until the "def" before
  // CharStrings. Codes must be below 256, or the "put" fails in the printer.
  text.Add("/Encoding 256 array 0 1 255{1 index exch/.notdef put}for\n");
  for (PrintedGlyph const& glyph : glyphs) text.Add("dup ").Number(glyph.code).Add("/").Add(glyph.name).Add(" put\n");
  // One more than the glyphs, for .notdef.
  text.Add("def/CharStrings ").Number(glyphs.size() + 1).Add("dict dup begin/.notdef 0 def\n");
  for (size_t i = 0; i < glyphs.size(); i++) {
    text.Add("/").Add(glyphs[i].name).Add(" ").Number(program.numbers[i]).Add("def\n");
  }
  text.Add("end def");
  AddStrings(text, program.bytes);
  return text.Add("currentdict end dup/FontName get exch definefont pop\n").Take();
}

std::string CidTrueTypeProgram(std::string_view fontName, FontProgram const& font,
                               std::vector<PrintedGlyph> const& glyphs) {
  NumberedProgram const program = TakeTrueTypeGlyphs(font, NumbersOf(glyphs));
  uint32_t last = 0;
  for (PrintedGlyph const& glyph : glyphs) last = std::max(last, glyph.code);
  // Two bytes for each code up to the last. Codes without a glyph keep 0, which is glyph 0, and
  // without any glyphs the map still has one entry.
  std::string map((size_t{last} + 1) * 2, '\0');
  for (size_t i = 0; i < glyphs.size(); i++) {
    // The upper byte comes first: number 258 for code 3 puts 1 at byte 6 and 2 at byte 7.
    map[size_t{glyphs[i].code} * 2] = static_cast<char>(program.numbers[i] >> 8);
    map[size_t{glyphs[i].code} * 2 + 1] = static_cast<char>(program.numbers[i]);
  }
  ProgramText text;
  text.Add("16 dict begin/FontType 11 def/CIDFontType 2 def/PaintType 0 def/CIDFontName/").Add(fontName);
  text.Add(" def/CIDSystemInfo 3 dict dup begin/Registry(Adobe)def/Ordering(Identity)def/Supplement 0 def end def\n");
  text.Add("/FontBBox[0 0 0 0]def/FontMatrix[1 0 0 1 0 0]def/Encoding 256 array 0 1 255{1 index exch/.notdef put}for ");
  text.Add("def/CharStrings 1 dict dup/.notdef 0 put def/GDBytes 2 def/CIDCount ").Number(last + 1).Add("def/CIDMap");
  text.Hex(map).Add("def");
  AddStrings(text, program.bytes);
  return text.Add("CIDFontName currentdict end/CIDFont defineresource pop\n").Take();
}
