// Makes a TrueType font that can stand for one of the two standard symbol fonts:
//
//   make_symbols OUT.ttf "FAMILY" METRICS.afm SOURCE.ttf GLYPHNAMES…
//
// Names, codes, widths and extents of the glyphs are those of the metrics; their outlines come from the source font,
// each stretched into its extent. The codes are in a symbol character map, the characters they mean in a Unicode one.
#include <ft2build.h>
#include FT_BBOX_H
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <exception>
#include <fstream>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

constexpr int kScale = 2;  // the font's units in one of the metrics', which are thousandths
constexpr int kUnitsPerEm = 1000 * kScale;
constexpr char kCopyright[] = "Outlines from Symbola by George Douros. Free for any use.";

// Where the source font has no such character, or draws it as another.
std::map<std::string, uint32_t> const kDrawnAs = {
    {"phi", 0x3D5},
    {"phi1", 0x3C6},
    {"Upsilon", 0x3D2},
    {"Upsilon1", 0x3A5},
    {"registerserif", 0xAE},
    {"registersans", 0xAE},
    {"copyrightserif", 0xA9},
    {"copyrightsans", 0xA9},
    {"radicalex", '_'},
    {"trademarkserif", 0x2122},
    {"trademarksans", 0x2122},
};

struct Point {
  int x, y;
  bool onCurve;
};
struct Glyph {
  std::string name = ".notdef";
  int code = -1;
  uint32_t character = 0;  // 0: none
  int width = kUnitsPerEm / 2;
  int left = 0, bottom = 0, right = 0, top = 0;
  std::vector<Point> points;
  std::vector<int> contourEnds;
};

// The tables of a font file are big-endian.
struct Table {
  std::string bytes;
  Table& Add(int size, int64_t value) {
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += char(value >> shift);
    return *this;
  }
  template <typename... Values>
  Table& Shorts(Values... values) {
    (Add(2, values), ...);
    return *this;
  }
  void Pad() { bytes.resize((bytes.size() + 3) / 4 * 4); }
};

std::map<std::string, uint32_t> ReadGlyphNames(char** files) {
  std::map<std::string, uint32_t> characters;
  for (; *files; ++files) {
    std::ifstream file(*files);
    for (std::string line; std::getline(file, line);)
      if (size_t const end = line.find(';'); line[0] != '#' && end != std::string::npos)
        characters.emplace(line.substr(0, end), std::stoul(line.substr(end + 1), nullptr, 16));
  }
  return characters;
}

std::vector<Glyph> ReadMetrics(std::string const& path) {
  std::vector<Glyph> glyphs(1);
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    Glyph glyph;
    char name[64];
    if (std::sscanf(line.c_str(), "C %d ; WX %d ; N %63s ; B %d %d %d %d", &glyph.code, &glyph.width, name, &glyph.left,
                    &glyph.bottom, &glyph.right, &glyph.top) != 7 ||
        glyph.code < 0)
      continue;
    glyph.name = name;
    for (int* value : {&glyph.width, &glyph.left, &glyph.bottom, &glyph.right, &glyph.top}) *value *= kScale;
    glyphs.push_back(glyph);
  }
  if (glyphs.size() == 1) throw std::runtime_error(path + " has no glyphs");
  return glyphs;
}

void Draw(Glyph& glyph, FT_Face source) {
  if (glyph.right == glyph.left) return;
  auto const other = kDrawnAs.find(glyph.name);
  FT_UInt index = FT_Get_Char_Index(source, other == kDrawnAs.end() ? glyph.character : other->second);
  if (!index) index = FT_Get_Name_Index(source, glyph.name.c_str());  // parts of brackets have no agreed character
  if (!index || FT_Load_Glyph(source, index, FT_LOAD_NO_SCALE))
    throw std::runtime_error("the source font has no " + glyph.name);

  // Contours of one point are marks for hinting.
  FT_Outline const& outline = source->glyph->outline;
  std::vector<FT_Vector> points;
  std::vector<char> tags;
  std::vector<short> ends;
  for (int contour = 0, begin = 0; contour < outline.n_contours; begin = outline.contours[contour++] + 1) {
    int const end = outline.contours[contour] + 1;
    if (end - begin < 3) continue;
    points.insert(points.end(), outline.points + begin, outline.points + end);
    tags.insert(tags.end(), outline.tags + begin, outline.tags + end);
    ends.push_back(points.size() - 1);
  }
  FT_Outline shape{short(ends.size()), short(points.size()), points.data(), tags.data(), ends.data(), 0};
  FT_BBox box;
  if (FT_Outline_Get_BBox(&shape, &box) || box.xMin == box.xMax || box.yMin == box.yMax)
    throw std::runtime_error("the source font has no outline for " + glyph.name);

  auto stretch = [](FT_Pos at, FT_Pos from, FT_Pos to, int low, int high) {
    return int(std::lround(low + double(at - from) * (high - low) / (to - from)));
  };
  for (size_t i = 0; i < points.size(); ++i)
    glyph.points.push_back({stretch(points[i].x, box.xMin, box.xMax, glyph.left, glyph.right),
                            stretch(points[i].y, box.yMin, box.yMax, glyph.bottom, glyph.top),
                            FT_CURVE_TAG(tags[i]) == FT_CURVE_TAG_ON});
  glyph.contourEnds.assign(ends.begin(), ends.end());
}

Table OutlineTable(Glyph const& glyph) {
  Table table;
  if (glyph.points.empty()) return table;
  table.Shorts(glyph.contourEnds.size(), glyph.left, glyph.bottom, glyph.right, glyph.top);
  for (int end : glyph.contourEnds) table.Shorts(end);
  table.Shorts(0);  // instructions
  for (Point const& point : glyph.points) table.Add(1, point.onCurve);
  for (int Point::*axis : {&Point::x, &Point::y}) {
    int last = 0;
    for (Point const& point : glyph.points) {
      table.Shorts(point.*axis - last);
      last = point.*axis;
    }
  }
  table.Pad();
  return table;
}

// One segment to a character: the maps are small.
Table CharacterMap(std::map<int, int> glyphOf) {
  glyphOf[0xFFFF] = 0;
  int const count = glyphOf.size();
  int exponent = 0;
  while (2 << exponent <= count) ++exponent;
  int const power = 1 << exponent;
  Table table;
  table.Shorts(4, 16 + 8 * count, 0, 2 * count, 2 * power, exponent, 2 * (count - power));
  for (auto const& [character, glyph] : glyphOf) table.Shorts(character);
  table.Shorts(0);
  for (auto const& [character, glyph] : glyphOf) table.Shorts(character);
  for (auto const& [character, glyph] : glyphOf) table.Shorts(glyph - character);
  for (int i = 0; i < count; ++i) table.Shorts(0);
  return table;
}

uint32_t Checksum(std::string const& bytes) {
  uint32_t sum = 0;
  for (size_t i = 0; i < bytes.size(); ++i) sum += uint32_t(uint8_t(bytes[i])) << (24 - 8 * (i % 4));
  return sum;
}

std::string MakeFont(std::string const& family, std::vector<Glyph> const& glyphs) {
  std::map<std::string, Table> tables;
  int const count = glyphs.size();
  int left = 0, bottom = 0, right = 0, top = 0, widest = 0, points = 0, contours = 0;
  int64_t widths = 0;
  std::map<int, int> byCode, byCharacter;
  Table outlines, places, metrics, names;
  for (int i = 0; i < count; ++i) {
    Glyph const& glyph = glyphs[i];
    places.Add(4, outlines.bytes.size());
    outlines.bytes += OutlineTable(glyph).bytes;
    metrics.Shorts(glyph.width, glyph.left);
    names.Add(1, glyph.name.size()).bytes += glyph.name;
    if (glyph.code >= 0) byCode[0xF000 + glyph.code] = i;
    if (glyph.character) byCharacter.emplace(glyph.character, i);
    left = std::min(left, glyph.left), bottom = std::min(bottom, glyph.bottom);
    right = std::max(right, glyph.right), top = std::max(top, glyph.top), widest = std::max(widest, glyph.width);
    points = std::max<int>(points, glyph.points.size()), contours = std::max<int>(contours, glyph.contourEnds.size());
    widths += glyph.width;
  }
  places.Add(4, outlines.bytes.size());

  tables["glyf"] = outlines;
  tables["loca"] = places;
  tables["hmtx"] = metrics;
  tables["head"].Add(4, 0x10000).Add(4, 0x10000).Add(4, 0).Add(4, 0x5F0F3CF5).Shorts(0, kUnitsPerEm);
  tables["head"].Add(8, 3786912000).Add(8, 3786912000);  // 1 January 2024, whenever it is built
  tables["head"].Shorts(left, bottom, right, top, 0, 8, 2, 1, 0);
  tables["hhea"].Add(4, 0x10000).Shorts(top, bottom, 0, widest, left, 0, right, 1, 0, 0, 0, 0, 0, 0, 0, count);
  tables["maxp"].Add(4, 0x10000).Shorts(count, points, contours, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0);
  tables["post"].Add(4, 0x20000).Add(4, 0).Shorts(-100 * kScale, 50 * kScale).Add(4, 0);
  tables["post"].Add(8, 0).Add(8, 0).Shorts(count);
  for (int i = 0; i < count; ++i) tables["post"].Shorts(258 + i);  // after the names that every reader knows
  tables["post"].bytes += names.bytes;

  Table const codes = CharacterMap(byCode), characters = CharacterMap(byCharacter);
  tables["cmap"].Shorts(0, 2, 3, 0).Add(4, 20).Shorts(3, 1).Add(4, 20 + codes.bytes.size());
  tables["cmap"].bytes += codes.bytes + characters.bytes;

  Table& os2 = tables["OS/2"];
  os2.Shorts(3, widths / count, 400, 5, 0);
  for (int i = 0; i < 10; ++i) os2.Shorts(0);  // sub- and superscripts, strike-out
  os2.Shorts(0).Add(8, 0).Add(2, 0).Add(8, 0).Add(8, 0).Add(4, 0);
  os2.Shorts(0x40, 0xF020, 0xF0FF, top, bottom, 0, top, -bottom).Add(4, 0x80000000).Add(4, 0);
  os2.Shorts(0, 0, 0, 0x20, 0);

  std::string postscriptName = family;
  postscriptName.erase(std::remove(postscriptName.begin(), postscriptName.end(), ' '), postscriptName.end());
  std::map<int, std::string> const texts = {{0, kCopyright},      {1, family}, {2, "Regular"},
                                            {3, family + " 1.0"}, {4, family}, {5, "Version 1.0"},
                                            {6, postscriptName}};
  Table strings;
  tables["name"].Shorts(0, texts.size(), 6 + 12 * texts.size());
  for (auto const& [id, text] : texts) {
    tables["name"].Shorts(3, 1, 0x409, id, 2 * text.size(), strings.bytes.size());
    for (char c : text) strings.Shorts(c);
  }
  tables["name"].bytes += strings.bytes;

  int const number = tables.size();
  Table file, body;
  file.Add(4, 0x10000).Shorts(number, 128, 3, 16 * (number - 8));  // 8: the power of two under the ten tables
  size_t head = 0;
  for (auto& [tag, table] : tables) {
    size_t const size = table.bytes.size(), place = 12 + 16 * number + body.bytes.size();
    if (tag == "head") head = place;
    table.Pad();
    file.bytes += tag;
    file.Add(4, Checksum(table.bytes)).Add(4, place).Add(4, size);
    body.bytes += table.bytes;
  }
  file.bytes += body.bytes;
  Table const adjustment = Table().Add(4, 0xB1B0AFBA - Checksum(file.bytes));
  return file.bytes.replace(head + 8, 4, adjustment.bytes);
}

}  // namespace

int main(int count, char** arguments) try {
  if (count < 6) throw std::runtime_error("too few arguments");
  auto const characters = ReadGlyphNames(arguments + 5);
  FT_Library library;
  FT_Face source;
  if (FT_Init_FreeType(&library) || FT_New_Face(library, arguments[4], 0, &source))
    throw std::runtime_error(std::string(arguments[4]) + " is no font");
  std::vector<Glyph> glyphs = ReadMetrics(arguments[3]);
  for (Glyph& glyph : glyphs) {
    if (auto const found = characters.find(glyph.name); found != characters.end()) glyph.character = found->second;
    Draw(glyph, source);
  }
  FT_Done_FreeType(library);
  std::ofstream file(arguments[1], std::ios::binary);
  std::string const font = MakeFont(arguments[2], glyphs);
  if (!file.write(font.data(), font.size()).flush()) throw std::runtime_error("the font cannot be written");
  return 0;
} catch (std::exception const& error) {
  std::fprintf(stderr, "make_symbols: %s\n", error.what());
  return 1;
}
