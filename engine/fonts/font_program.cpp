/*
 * Opens the bytes of a font with FreeType and answers for them: which glyph belongs to a name,
 * character, CID or code, how wide it is, what its outline looks like, and what the font says of
 * itself. FontProgram::Read builds one object, which tries the bytes as they are, then with a new
 * Type 1 header, and hands out nullptr if neither opens. Glyphs are numbered from 0 up to
 * glyphCount_, and 0 also means "not found". Measures come in ems, whatever units the font has.
 * The tables that lead from names to glyphs and from glyphs to characters, the syllables and the
 * facts are made when first asked for and then kept.
 */
#include "engine/fonts/font_program.h"

#include <ft2build.h>
// The library wants its own header first.
#include FT_FREETYPE_H
#include FT_ADVANCES_H
#include FT_CID_H
#include FT_FONT_FORMATS_H
#include FT_MODULE_H
#include FT_OUTLINE_H
#include FT_SFNT_NAMES_H
#include FT_TRUETYPE_IDS_H
#include FT_TRUETYPE_TABLES_H
#include FT_TYPE1_TABLES_H

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/api/library_memory.h"
#include "engine/api/utf.h"
#include "engine/base/error.h"
#include "engine/base/mapping.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/syllable_glyphs.h"

namespace {

// A library made by FT_New_Library ends with FT_Done_Library, which leaves the memory record
// alone. FT_Done_FreeType would free that record as well, and kMemory is static.
struct Deleter {
  void operator()(FT_Library library) const { FT_Done_Library(library); }
  void operator()(FT_Face face) const { FT_Done_Face(face); }
};
using Library = std::unique_ptr<FT_LibraryRec_, Deleter>;
using Face = std::unique_ptr<FT_FaceRec_, Deleter>;

// Every library uses this one record. It has no state of its own, as the null user pointer shows.
FT_MemoryRec_ kMemory{
    nullptr, [](FT_Memory, long size) { return MemoryWatch::Take(static_cast<size_t>(size)); },
    [](FT_Memory, void* block) { std::free(block); },
    [](FT_Memory, long, long size, void* block) { return MemoryWatch::Resize(block, static_cast<size_t>(size)); }};

// One for each program, so that nothing is shared between threads or lives longer than it is needed: 17 µs, 3 KB.
Library MakeLibrary() {
  MemoryWatch const memory;
  FT_Library library;
  if (FT_New_Library(&kMemory, &library)) throw std::bad_alloc();
  // Owned before the modules are added, so that the library is released if the check below throws.
  Library made(library);
  FT_Add_Default_Modules(library);
  // FT_New_Library gives a bare library. Adding the modules and setting the properties is what
  // FT_Init_FreeType would otherwise do.
  FT_Set_Default_Properties(library);
  memory.Check();
  // Formats that no PDF file carries, some of them packed.
  for (char const* unwanted : {"bdf", "pcf", "pfr", "winfonts", "type42"}) {
    // A build of the library may lack some of these modules. FT_Get_Module then gives null and
    // there is nothing to remove.
    if (FT_Module const module = FT_Get_Module(library, unwanted)) FT_Remove_Module(library, module);
  }
  return made;
}

// Bytes shorter than the start are no error: substr takes what there is, and the comparison fails.
bool StartsWith(std::string_view bytes, std::string_view start) { return bytes.substr(0, start.size()) == start; }

// Gives an empty face on failure. FreeType does not copy the bytes of a memory face, so they must
// stay where they are until the face is gone.
Face OpenFace(Library const& library, std::string_view bytes, int index) {
  FT_Face face;
  // Three letters cover both signatures, "wOFF" and "wOF2".
  if (StartsWith(bytes, "wOF")) return {};  // packed for the web, and never in PDF files
  FT_Error const error = FT_New_Memory_Face(library.get(), reinterpret_cast<FT_Byte const*>(bytes.data()),
                                            static_cast<FT_Long>(bytes.size()), index, &face);
  if (error) return {};
  Face result(face);
  // Faces that have bitmaps alone cannot give outlines.
  if (!FT_IS_SCALABLE(face)) result.reset();
  return result;
}

// Some Type 1 programs have lost their first line, or something stands before it.
std::string WithType1Header(std::string_view bytes) {
  constexpr std::string_view kHeader = "%!PS-AdobeFont-1.0\n";
  // Takes whichever mark comes first. If neither is there, start is npos, which the limit below
  // turns away too.
  size_t const start = std::min(bytes.find("%!"), bytes.find("/FontType"));
  if (start > 4096 || bytes.find("eexec") == std::string::npos) return {};
  // If "%!" comes first, it goes, with all that stands before it: of "xx%!abc", start is 2 and
  // "abc" follows the new header. If "/FontType" comes first, all the bytes are kept behind the
  // header.
  return std::string(kHeader).append(bytes.substr(bytes.compare(start, 2, "%!") ? 0 : start + 2));
}

// A bare CFF program whose glyphs have CIDs is addressed by these in the library, and counts up to the highest of them.
// The true number stands at the start of its glyphs.
uint32_t CountCffGlyphs(std::string_view bytes) {
  // Reads big-endian numbers: the bytes 01 02 give 258. Bytes past the end count as 0, so that
  // wrong offsets in a damaged program cannot lead outside it.
  auto const number = [&](size_t at, int size) {
    uint32_t value = 0;
    for (int i = 0; i < size; i++)
      value = value << 8 | (at + i < bytes.size() ? static_cast<uint8_t>(bytes[at + i]) : 0);
    return value;
  };
  struct Index {
    uint32_t count;
    size_t first, end;  // of the first item, of all of them
  };
  // An INDEX is a count in two bytes, the size of an offset, count + 1 offsets, then the items.
  // Offsets count from the byte before the first item. With at = 4, one item and offsets of one
  // byte, data is 8, the item starts at 9, and a last offset of 10 puts the end at 18. An empty
  // INDEX is its count alone; an impossible offset size is treated in the same way.
  auto const index = [&](size_t at) -> Index {
    uint32_t const count = number(at, 2);
    int const size = static_cast<int>(number(at + 2, 1));
    if (!count || size < 1 || size > 4) return {0, at + 2, at + 2};
    size_t const data = at + 2 + size_t{count + 1} * size;
    return {count, data + 1, data + number(at + 3 + size_t{count} * size, size)};
  };
  // The third byte of the header is its length, where the INDEX of names starts. The INDEX of top
  // dictionaries follows right after it.
  Index const top = index(index(number(2, 1)).end);
  constexpr uint32_t kCharStrings = 17;
  // In a dictionary the operands come before their operator, so the latest number is remembered
  // until the operator that is sought turns up.
  for (size_t at = top.first, operand = 0; at < std::min(top.end, bytes.size());) {
    uint32_t const byte = number(at, 1);
    if (byte == kCharStrings) return number(operand, 2);
    // Real numbers are passed over without touching the operand. In 1E E2 A2 5F, the low half of
    // 5F ends the number.
    if (byte == 30) {  // a real number, up to a half byte of ones
      while (++at < bytes.size() && (number(at, 1) & 15) != 15 && number(at, 1) >> 4 != 15) continue;
      at++;
    } else if (byte <= 21) {
      // Operators that start with 12 have a second byte. It has to be skipped along with the
      // first, or 12 17 would be taken for the operator 17.
      at += byte == 12 ? 2 : 1;
    } else {
      int const size = byte == 28 ? 3 : byte == 29 ? 5 : byte >= 247 && byte < 255 ? 2 : 1;
      // The first byte tells the form of the number: 139 is 0, the bytes 248 10 are 256 + 10 + 108
      // = 374, and 29 00 00 12 34 is 0x1234.
      operand = byte == 28   ? number(at + 1, 2)
                : byte == 29 ? number(at + 1, 4)
                : size == 2  ? (byte - 247) * 256 + number(at + 1, 1) + 108
                             : byte - 139;
      at += size;
    }
  }
  // Without an entry for its glyphs the program counts as having none.
  return 0;
}

// The const methods select character maps, load glyphs into the face's single slot and fill the
// mutable members, without locks. One object must therefore not be used by two threads at once.
class FreeTypeProgram : public FontProgram {
 public:
  FreeTypeProgram(KeptBytes bytes, int index) : bytes_(std::move(bytes)), index_(index), library_(MakeLibrary()) {
    MemoryWatch const memory;
    face_ = OpenFace(library_, bytes_.view, index);
    memory.Check();
    if (!face_) {
      // Kept in a member, since the face goes on reading from it.
      repaired_ = WithType1Header(bytes_.view);
      if (!repaired_.empty()) face_ = OpenFace(library_, repaired_, index);
      memory.Check();
    }
    // The other members keep their initial values here, and Read throws such an object away.
    if (!face_) return;
    std::string_view const format = FT_Get_Font_Format(face_.get());
    // What is neither TrueType nor CFF, such as CID-keyed Type 1 programs, counts as Type 1.
    format_ = format == "TrueType" ? Format::TrueType : format == "CFF" ? Format::Cff : Format::Type1;
    // At least 1, because widths and facts are divided by it.
    em_ = std::max<int>(face_->units_per_EM, 1);
    // Outlines come scaled, since programs may have fractions of units.
    int const size = std::max(em_, 1000);
    FT_Set_Pixel_Sizes(face_.get(), size, size);
    // The library gives points in 64ths of a pixel, and one em is size pixels. At size 1000, a
    // coordinate of 32000 is 0.5 em.
    outlineUnit_ = 1 / (64.0 * size);
    // Glyph numbers must fit into the 16 bits of glyphsByName_.
    glyphCount_ = static_cast<uint32_t>(std::clamp<FT_Long>(face_->num_glyphs, 0, 0x10000));
    // Needs glyphCount_, which it replaces for bare CFF programs, so it comes after the count and
    // before any glyph is asked for.
    if (IsCidKeyed() && format_ == Format::Cff) ReadCids();
    unicode_ = face_->charmap;  // the library chooses the best one, or makes one from the names of glyphs
  }

  bool IsReadable() const { return face_ != nullptr; }

  Format OutlineFormat() const override { return format_; }
  bool IsCidKeyed() const override {
    FT_Bool isCidKeyed = false;  // also within an OpenType file, which the face's flags do not tell
    // The call fails for formats that know no CIDs, which means no here.
    return !FT_Get_CID_Is_Internally_CID_Keyed(face_.get(), &isCidKeyed) && isCidKeyed;
  }
  uint32_t GlyphCount() const override { return glyphCount_; }

  uint32_t GlyphOfName(std::string_view name) const override {
    if (glyphsByName_.empty()) IndexNames();
    NameBuffer buffer;
    // Looks from the slot of the hash onwards. The search ends because IndexNames leaves at least
    // half of the slots 0, and such a slot gives the answer for unknown names as well.
    for (size_t i = std::hash<std::string_view>()(name);; i++) {
      uint32_t const glyph = glyphsByName_[i & (glyphsByName_.size() - 1)];
      if (!glyph || ReadName(glyph, buffer) == name) return glyph;
    }
  }

  uint32_t GlyphOfCharacter(char32_t character) const override { return GlyphIn(unicode_, character); }

  uint32_t GlyphOfCid(uint32_t cid) const override {
    // Without a table of CIDs, the CID is the glyph number itself: of 100 glyphs, CID 99 gives 99
    // and CID 100 gives 0.
    if (glyphsByCid_.empty()) return cid < glyphCount_ ? cid : 0;
    auto const found = glyphsByCid_.find(cid);
    return found == glyphsByCid_.end() ? 0 : found->second;
  }

  uint32_t GlyphOfBuiltInCode(uint8_t code) const override {
    for (int i = 0; i < face_->num_charmaps; i++) {
      // For Type 1 and bare CFF programs the library offers their own encoding as a map of the
      // Adobe platform.
      if (face_->charmaps[i]->platform_id == TT_PLATFORM_ADOBE) return GlyphIn(face_->charmaps[i], code);
    }
    return 0;
  }

  bool HasTable(int platform, int encoding) const override { return FindTable(platform, encoding); }
  uint32_t GlyphOfTableCode(int platform, int encoding, uint32_t code) const override {
    return GlyphIn(FindTable(platform, encoding), code);
  }

  std::string NameOfGlyph(uint32_t glyph) const override {
    MemoryWatch const memory;
    NameBuffer buffer;
    std::string_view const name = ReadName(glyph, buffer);
    memory.Check();
    return std::string(name);
  }

  char32_t CharacterOfGlyph(uint32_t glyph) const override {
    if (characters_.empty()) {
      // One more than there are glyphs, so that the table is not empty even for a program without
      // glyphs and is not built again at each call.
      characters_.resize(glyphCount_ + 1);
      FT_UInt found = 0;
      // GlyphIn may have left another map selected, and the walk below follows the selected one.
      if (unicode_) FT_Set_Charmap(face_.get(), unicode_);
      FT_ULong character = unicode_ ? FT_Get_First_Char(face_.get(), &found) : 0;
      // Bounded by steps as well, so that a damaged map cannot keep the walk going for ever.
      for (int steps = 0; found && character <= 0x10FFFF && steps <= 0x10FFFF; steps++) {
        // Characters come in ascending order and the first one of a glyph stays, unless it is a
        // radical. Radicals come before the ordinary ideographs that often share their glyphs, so
        // a later character may replace them.
        bool const isBetter = found < characters_.size() && (!characters_[found] || IsRadical(characters_[found]));
        if (isBetter) characters_[found] = static_cast<char32_t>(character);
        character = FT_Get_Next_Char(face_.get(), character, &found);
      }
    }
    return glyph < characters_.size() ? characters_[glyph] : 0;
  }
  SyllableGlyphs& Syllables() const override {
    if (!syllables_) syllables_ = std::make_unique<SyllableGlyphs>(*this);
    return *syllables_;
  }

  // Unscaled advances are in font units: 1024 in a font of 2048 units per em gives 0.5.
  double AdvanceOf(uint32_t glyph) const override { return Advance(glyph, FT_LOAD_NO_SCALE); }
  double VerticalAdvanceOf(uint32_t glyph) const override {
    // Fonts without vertical metrics advance by a full em.
    return FT_HAS_VERTICAL(face_.get()) ? Advance(glyph, FT_LOAD_NO_SCALE | FT_LOAD_VERTICAL_LAYOUT) : 1;
  }

  Path OutlineOf(uint32_t glyph) const override {
    // Address relies on this check, as it looks into its table without one.
    if (glyph >= glyphCount_) return {};
    MemoryWatch const memory;
    FT_Error const error = FT_Load_Glyph(face_.get(), Address(glyph), FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP);
    memory.Check();
    if (error || face_->glyph->format != FT_GLYPH_FORMAT_OUTLINE) return {};
    FT_Outline& outline = face_->glyph->outline;
    outline_.Clear();
    // The library calls what follows, through which nothing may be thrown. Each point takes a curve at most.
    size_t const most = size_t(outline.n_points) + 3 * size_t(outline.n_contours);
    // Each contour needs up to three more operators than points, to begin, to come back to its
    // start and to close. An operator has at most the six numbers of a curve. A contour of 4
    // points reserves 7 operators and 42 numbers.
    outline_.operators.reserve(most);
    outline_.numbers.reserve(6 * most);
    // Remembers where the last segment ended, which the callbacks are not told and conic_to needs.
    struct Pen {
      Path& path;
      double unit;
      Point current = {};
      Point operator()(FT_Vector const* p) const { return {p->x * unit, p->y * unit}; }
      void Close() {
        if (!path.IsEmpty()) path.Close();
      }
    } pen{outline_, outlineUnit_};
    // Shift and delta stay 0, so the callbacks get the coordinates unchanged.
    FT_Outline_Funcs functions = {};
    functions.move_to = [](FT_Vector const* to, void* data) {
      Pen& pen = *static_cast<Pen*>(data);
      // The library does not report the end of a contour. Each one is closed when the next begins,
      // and the last after the whole walk.
      pen.Close();
      pen.path.MoveTo(pen.current = pen(to));
      return 0;
    };
    functions.line_to = [](FT_Vector const* to, void* data) {
      Pen& pen = *static_cast<Pen*>(data);
      pen.path.LineTo(pen.current = pen(to));
      return 0;
    };
    functions.conic_to = [](FT_Vector const* control, FT_Vector const* to, void* data) {
      Pen& pen = *static_cast<Pen*>(data);
      // The start has to be read before current moves on to the end.
      Point const start = pen.current, middle = pen(control);
      pen.current = pen(to);
      // Turns a quadratic curve into the same cubic one, whose control points lie two thirds of
      // the way from each end to the single control point. From 0 over 3 to 6, they are 2 and 4.
      pen.path.CurveTo(start + (middle - start) * (2 / 3.0), pen.current + (middle - pen.current) * (2 / 3.0),
                       pen.current);
      return 0;
    };
    functions.cubic_to = [](FT_Vector const* first, FT_Vector const* second, FT_Vector const* to, void* data) {
      Pen& pen = *static_cast<Pen*>(data);
      // The arguments may be evaluated in any order, which does no harm: converting a point does
      // not use current.
      pen.path.CurveTo(pen(first), pen(second), pen.current = pen(to));
      return 0;
    };
    FT_Outline_Decompose(&outline, &functions, &pen);
    pen.Close();
    // Returns a copy, since the next call overwrites the member.
    return outline_;
  }

  Facts const& GetFacts() const override {
    if (!facts_) facts_ = std::make_unique<Facts>(ReadFacts());
    return *facts_;
  }

  // What was handed in, even if the face reads repaired_ instead.
  std::string_view Bytes() const override { return bytes_.view; }
  int Index() const override { return index_; }

 private:
  using NameBuffer = char[256];
  // The result points into the caller's buffer and lasts until that is filled again. It is empty
  // if the program has no names or the library fails.
  std::string_view ReadName(uint32_t glyph, NameBuffer& buffer) const {
    if (!FT_HAS_GLYPH_NAMES(face_.get()) || FT_Get_Glyph_Name(face_.get(), glyph, buffer, sizeof buffer)) return {};
    return buffer;
  }

  void IndexNames() const {
    // A power of two, so that a mask can replace the division, and at least twice the glyphs: for
    // 100 glyphs it grows from 16 to 256.
    size_t size = 16;
    while (size < 2 * size_t{glyphCount_}) size *= 2;
    glyphsByName_.resize(size);
    MemoryWatch const memory;
    NameBuffer buffer;
    // Glyph 0 is left out because 0 marks a free slot. Searching for its name ends at such a slot
    // and gives 0 all the same.
    for (uint32_t glyph = 1; glyph < glyphCount_; glyph++) {
      std::string_view const name = ReadName(glyph, buffer);
      if (name.empty()) continue;
      size_t i = std::hash<std::string_view>()(name);
      while (glyphsByName_[i & (size - 1)]) i++;
      glyphsByName_[i & (size - 1)] = static_cast<uint16_t>(glyph);
    }
    // A table that lacks names must not stay, or later calls would take it for complete. Left
    // empty, it is built anew.
    if (memory.HasRunOut()) glyphsByName_.clear();
    memory.Check();
  }

  // What the library calls the glyph.
  FT_UInt Address(uint32_t glyph) const { return addresses_.empty() ? glyph : addresses_[glyph]; }

  void ReadCids() {
    bool const isBare = !FT_IS_SFNT(face_.get());
    if (isBare) glyphCount_ = std::min<uint32_t>(CountCffGlyphs(bytes_.view), 0xFFFF);
    if (isBare) addresses_.resize(glyphCount_);
    // Goes down, so that the lowest glyph is written last and wins if several have the same CID.
    for (uint32_t glyph = glyphCount_; glyph-- > 0;) {
      FT_UInt cid = 0;
      if (FT_Get_CID_From_Glyph_Index(face_.get(), glyph, &cid)) cid = 0;
      if (isBare) addresses_[glyph] = static_cast<uint16_t>(cid);
      // CID 0 also stands for a failed lookup, so glyph 0 alone may claim it.
      if (cid || !glyph) glyphsByCid_[cid] = glyph;
    }
  }

  uint32_t GlyphIn(FT_CharMap map, uint32_t code) const {
    if (!map) return 0;
    // The selection stays in the face after the call, which spares setting it again for a run of
    // codes in the same map.
    if (face_->charmap != map) FT_Set_Charmap(face_.get(), map);
    uint32_t const glyph = FT_Get_Char_Index(face_.get(), code);
    // Damaged maps can name glyphs that the program does not have.
    return glyph < glyphCount_ ? glyph : 0;
  }

  FT_CharMap FindTable(int platform, int encoding) const {
    // For other formats the library makes up maps of its own, which are not tables of the font.
    if (!FT_IS_SFNT(face_.get())) return nullptr;
    for (int i = 0; i < face_->num_charmaps; i++) {
      FT_CharMap const map = face_->charmaps[i];
      if (map->platform_id == platform && map->encoding_id == encoding) return map;
    }
    return nullptr;
  }

  double Advance(uint32_t glyph, FT_Int32 flags) const {
    if (glyph >= glyphCount_) return 0;
    MemoryWatch const memory;
    FT_Fixed advance = 0;
    bool const isKnown = !FT_Get_Advance(face_.get(), Address(glyph), flags, &advance);
    memory.Check();
    return isKnown ? static_cast<double>(advance) / em_ : 0;
  }

  // The English one, else any.
  std::string TableName(FT_UShort which) const {
    std::string best;
    int bestScore = 0;
    for (FT_UInt i = 0, count = std::min<FT_UInt>(FT_Get_Sfnt_Name_Count(face_.get()), 1000); i < count; i++) {
      FT_SfntName name;
      if (FT_Get_Sfnt_Name(face_.get(), i, &name) || name.name_id != which) continue;
      bool const isWide = name.platform_id == TT_PLATFORM_MICROSOFT || name.platform_id == TT_PLATFORM_APPLE_UNICODE;
      bool const isEnglish = name.language_id == (name.platform_id == TT_PLATFORM_MICROSOFT ? 0x409 : 0);
      // English counts more than the platform: 4 for an English name in UTF-16, 3 for another
      // English one, 2 for a foreign one in UTF-16, 1 for the rest. Among equals the first stays.
      int const score = 1 + isWide + 2 * isEnglish;
      if (score <= bestScore) continue;
      std::string_view const bytes(reinterpret_cast<char const*>(name.string), name.string_len);
      std::u16string text;
      // Big-endian UTF-16. An odd byte at the end is dropped.
      for (size_t j = 0; isWide && j + 1 < bytes.size(); j += 2) {
        text += static_cast<char16_t>(static_cast<uint8_t>(bytes[j]) << 8 | static_cast<uint8_t>(bytes[j + 1]));
      }
      for (size_t j = 0; !isWide && j < bytes.size(); j++) text += static_cast<char16_t>(bytes[j] & 0x7F);
      // An empty name must not raise the score, or it would shut out usable ones that follow.
      if (text.empty()) continue;
      best = Utf16ToUtf8(text);
      bestScore = score;
    }
    return best;
  }

  double TopOf(char32_t character) const {
    Box const box = Bounds(OutlineOf(GlyphOfCharacter(character)));
    return box.IsEmpty() ? 0 : box.top;
  }

  // Asks several sources, as each format fills different ones: first what the library knows of
  // every face, then the tables of TrueType and OpenType, then the dictionaries of Type 1. Heights
  // that are still missing are measured at the end.
  Facts ReadFacts() const {
    MemoryWatch const memory;
    FT_Face const face = face_.get();
    double const unit = 1.0 / em_;
    Facts facts;
    auto const text = [](char const* name) { return std::string(name ? name : ""); };
    facts.postScriptName = text(FT_Get_Postscript_Name(face));
    facts.family = FT_IS_SFNT(face) ? TableName(TT_NAME_ID_FONT_FAMILY) : "";
    if (facts.family.empty()) facts.family = text(face->family_name);
    facts.fullName = FT_IS_SFNT(face) ? TableName(TT_NAME_ID_FULL_NAME) : "";
    facts.box = {face->bbox.xMin * unit, face->bbox.yMin * unit, face->bbox.xMax * unit, face->bbox.yMax * unit};
    facts.ascent = face->ascender * unit;
    facts.descent = face->descender * unit;
    // The descent is negative, so adding it takes the depth away: with height 1.2, ascent 0.8 and
    // descent -0.2, 0.2 is left.
    facts.leading = std::max(0.0, face->height * unit - facts.ascent + facts.descent);
    facts.maxWidth = face->max_advance_width * unit;
    facts.isItalic = face->style_flags & FT_STYLE_FLAG_ITALIC;
    facts.isBold = face->style_flags & FT_STYLE_FLAG_BOLD;
    facts.isFixedPitch = FT_IS_FIXED_WIDTH(face);
    facts.weight = facts.isBold ? 700 : 400;

    if (auto const* post = static_cast<TT_Postscript*>(FT_Get_Sfnt_Table(face, FT_SFNT_POST))) {
      // The table holds the angle as a 16.16 fixed-point number.
      facts.italicAngle = post->italicAngle / 65536.0;
    }
    PS_FontInfoRec information;
    if (!FT_Get_PS_Font_Info(face, &information)) {
      // The angle of the table goes first, unless it is 0.
      if (!facts.italicAngle) facts.italicAngle = static_cast<double>(information.italic_angle);
      if (facts.fullName.empty()) facts.fullName = text(information.full_name);
    }
    PS_PrivateRec hints;
    if (!FT_Get_PS_Font_Private(face, &hints)) {
      facts.stemV = hints.standard_width[0] * unit;
      facts.stemH = hints.standard_height[0] * unit;
    }
    // The library marks a missing OS/2 table with version 0xFFFF.
    if (auto const* os2 = static_cast<TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2)); os2 && os2->version != 0xFFFF) {
      // A weight outside this range leaves the one guessed from the bold flag.
      if (os2->usWeightClass >= 100 && os2->usWeightClass <= 1000) facts.weight = os2->usWeightClass;
      facts.averageWidth = os2->xAvgCharWidth * unit;
      // Older versions of the table end before these two heights.
      if (os2->version >= 2) {
        facts.capHeight = os2->sCapHeight * unit;
        facts.xHeight = os2->sxHeight * unit;
      }
      int const family = os2->sFamilyClass >> 8;
      // The high byte is the family class, of which 1 to 7 have serifs. If it is 0, PANOSE
      // decides: a Latin text face with a serif style from 2 to 10. A class of 0x0801 gives 8,
      // which has none.
      facts.isSerif = (family >= 1 && family <= 7) ||
                      (!family && os2->panose[0] == 2 && os2->panose[1] >= 2 && os2->panose[1] <= 10);
      FT_UShort const rights = FT_Get_FSType_Flags(face);
      constexpr FT_UShort kLesserRights = FT_FSTYPE_PREVIEW_AND_PRINT_EMBEDDING | FT_FSTYPE_EDITABLE_EMBEDDING;
      // The restriction counts if it stands alone: 2 forbids embedding, but 6, which also allows
      // preview and print, does not.
      facts.mayBeEmbedded = !(rights & FT_FSTYPE_BITMAP_EMBEDDING_ONLY) &&
                            (!(rights & FT_FSTYPE_RESTRICTED_LICENSE_EMBEDDING) || rights & kLesserRights);
      facts.mayBeSubset = !(rights & FT_FSTYPE_NO_SUBSETTING);
    }
    memory.Check();
    if (facts.capHeight <= 0) facts.capHeight = TopOf('H');
    if (facts.xHeight <= 0) facts.xHeight = TopOf('x');
    facts.hasColours = FT_HAS_COLOR(face_.get()) || FT_HAS_SVG(face_.get());
    // Either a map of Microsoft's symbol encoding or the lack of an "A" makes the font symbolic.
    facts.isSymbolic = FindTable(TT_PLATFORM_MICROSOFT, TT_MS_ID_SYMBOL_CS) || !GlyphOfCharacter('A');
    return facts;
  }

  // Stands before the library and the face, so that it is destroyed after them: the face reads
  // these bytes to its end.
  KeptBytes const bytes_;
  std::string repaired_;  // what the library reads, where the bytes are not good enough for it
  int const index_;
  Library library_;
  Face face_;  // after the library, which must outlive it
  Format format_ = Format::Type1;
  int em_ = 1000;
  double outlineUnit_ = 0;
  uint32_t glyphCount_ = 0;
  // Belongs to the face and is not released here. It is null if the program has no map for
  // Unicode.
  FT_CharMap unicode_ = nullptr;
  std::unordered_map<uint32_t, uint32_t> glyphsByCid_;  // of a CID-keyed CFF program
  std::vector<uint16_t> addresses_;                     // by glyph; empty where its number is its address

  mutable std::vector<uint16_t> glyphsByName_;  // from the hash of the name on, up to a 0; the first of a name first
  mutable std::vector<char32_t> characters_;    // by glyph
  mutable std::unique_ptr<SyllableGlyphs> syllables_;
  mutable Path outline_;  // the latest one: its copies, many of which are kept, have no more memory than they need
  mutable std::unique_ptr<Facts> facts_;
};

}  // namespace

// Callers need to test for nullptr alone, since an object that they get has an open face. Running
// out of memory is an exception instead.
std::shared_ptr<FontProgram const> FontProgram::Read(KeptBytes bytes, int index) {
  auto program = std::make_shared<FreeTypeProgram>(std::move(bytes), index);
  return program->IsReadable() ? program : nullptr;
}
