#include "engine/fonts/embedded_program.h"

#include <hb-subset.h>
#include <hb.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <set>
#include <utility>

#include "engine/api/late_library.h"
#include "engine/api/library_memory.h"
#include "engine/base/error.h"
#include "engine/fonts/cff_reader.h"
#include "engine/fonts/cff_writer.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/truetype_glyphs.h"
#include "engine/fonts/type1_subset.h"

namespace {

void PutNumber(std::string& bytes, uint32_t value, int size) {
  while (size--) bytes += static_cast<char>(value >> 8 * size);
}

// ---- With the library -----------------------------------------------------------------------------------------------

namespace lib {

constexpr LateLibrary kHarfBuzz{"libharfbuzz-subset.so.0", "libharfbuzz-subset0", "Embedding fonts", Refuse};
LATE_FUNCTION(kHarfBuzz, hb_blob_create)
LATE_FUNCTION(kHarfBuzz, hb_blob_destroy)
LATE_FUNCTION(kHarfBuzz, hb_blob_get_data)
LATE_FUNCTION(kHarfBuzz, hb_blob_get_length)
LATE_FUNCTION(kHarfBuzz, hb_face_builder_add_table)
LATE_FUNCTION(kHarfBuzz, hb_face_builder_create)
LATE_FUNCTION(kHarfBuzz, hb_face_create)
LATE_FUNCTION(kHarfBuzz, hb_face_destroy)
LATE_FUNCTION(kHarfBuzz, hb_face_reference_blob)
LATE_FUNCTION(kHarfBuzz, hb_face_reference_table)
LATE_FUNCTION(kHarfBuzz, hb_map_get)
LATE_FUNCTION(kHarfBuzz, hb_set_add)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_create_or_fail)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_destroy)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_glyph_set)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_set)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_set_flags)
LATE_FUNCTION(kHarfBuzz, hb_subset_plan_create_or_fail)
LATE_FUNCTION(kHarfBuzz, hb_subset_plan_destroy)
LATE_FUNCTION(kHarfBuzz, hb_subset_plan_execute_or_fail)
LATE_FUNCTION(kHarfBuzz, hb_subset_plan_old_to_new_glyph_mapping)
LATE_FUNCTION(kHarfBuzz, hb_tag_from_string)

}  // namespace lib

struct Deleter {
  void operator()(hb_blob_t* blob) const { lib::hb_blob_destroy(blob); }
  void operator()(hb_face_t* face) const {
    if (!MemoryWatch::HasRunOut()) lib::hb_face_destroy(face);  // the library falls over what it has half made
  }
  void operator()(hb_subset_input_t* input) const { lib::hb_subset_input_destroy(input); }
  void operator()(hb_subset_plan_t* plan) const { lib::hb_subset_plan_destroy(plan); }
};
template <class T>
using Held = std::unique_ptr<T, Deleter>;

Held<hb_blob_t> Lend(std::string_view bytes) {
  MemoryWatch const memory;
  Held<hb_blob_t> blob(lib::hb_blob_create(bytes.data(), static_cast<unsigned>(bytes.size()), HB_MEMORY_MODE_READONLY,
                                           nullptr, nullptr));
  memory.Check();
  return blob;
}

Held<hb_face_t> FaceOf(hb_blob_t* bytes, int index) {
  MemoryWatch const memory;
  Held<hb_face_t> face(lib::hb_face_create(bytes, static_cast<unsigned>(index)));
  memory.Check();
  return face;
}

Held<hb_face_t> FaceOf(FontProgram const& program) { return FaceOf(Lend(program.Bytes()).get(), program.Index()); }

std::string BytesOf(Held<hb_blob_t> const& blob) {
  unsigned size;
  char const* const data = lib::hb_blob_get_data(blob.get(), &size);
  return std::string(data, data ? size : 0);
}

std::string TableOf(hb_face_t* face, hb_tag_t tag) {
  MemoryWatch const memory;
  Held<hb_blob_t> const table(lib::hb_face_reference_table(face, tag));
  memory.Check();
  return BytesOf(table);
}

constexpr hb_tag_t kCff = HB_TAG('C', 'F', 'F', ' '), kCmap = HB_TAG('c', 'm', 'a', 'p'),
                   kPost = HB_TAG('p', 'o', 's', 't');

struct Subset {
  Held<hb_subset_plan_t> plan;
  Held<hb_face_t> face;

  uint32_t NewNumberOf(uint32_t glyph) const {
    uint32_t const number = lib::hb_map_get(lib::hb_subset_plan_old_to_new_glyph_mapping(plan.get()), glyph);
    return number == HB_MAP_VALUE_INVALID ? 0 : number;
  }
};

enum class Numbers : bool { New, Kept };
enum class Missing : bool { Blank, Kept };  // the sign for missing glyphs

Subset MakeSubset(FontProgram const& program, hb_face_t* face, std::vector<uint32_t> const& glyphs, Numbers numbers,
                  Missing missing) {
  MemoryWatch const memory;
  Held<hb_subset_input_t> const input(lib::hb_subset_input_create_or_fail());
  if (!input) throw std::bad_alloc();
  hb_set_t* const wanted = lib::hb_subset_input_glyph_set(input.get());
  for (uint32_t const glyph : glyphs) lib::hb_set_add(wanted, glyph);
  // Readers of PDF do not lay text out, and see variable fonts in their plainest form.
  hb_set_t* const dropped = lib::hb_subset_input_set(input.get(), HB_SUBSET_SETS_DROP_TABLE_TAG);
  for (char const* const table :
       {"GSUB", "GPOS", "GDEF", "kern", "cmap", "name", "OS/2", "post", "gasp", "hdmx", "VDMX",
        "LTSH", "DSIG", "gvar", "fvar", "avar", "cvar", "HVAR", "VVAR", "MVAR", "STAT", "vhea",
        "vmtx", "VORG", "COLR", "CPAL", "SVG ", "CBDT", "CBLC", "sbix", "EBDT", "EBLC"}) {
    lib::hb_set_add(dropped, lib::hb_tag_from_string(table, 4));
  }
  unsigned flags = numbers == Numbers::Kept ? HB_SUBSET_FLAGS_RETAIN_GIDS : HB_SUBSET_FLAGS_GLYPH_NAMES;
  if (missing == Missing::Kept) flags |= HB_SUBSET_FLAGS_NOTDEF_OUTLINE;
  lib::hb_subset_input_set_flags(input.get(), flags);

  Subset subset;
  subset.plan.reset(lib::hb_subset_plan_create_or_fail(face, input.get()));
  if (subset.plan) subset.face.reset(lib::hb_subset_plan_execute_or_fail(subset.plan.get()));
  memory.Check();
  if (!subset.face) Fail(EngineError::CannotEmbed, program.GetFacts().postScriptName + " is damaged");
  return subset;
}

Subset MakeSubset(FontProgram const& program, std::vector<uint32_t> const& glyphs, Numbers numbers) {
  return MakeSubset(program, FaceOf(program).get(), glyphs, numbers, Missing::Blank);
}

// Without the tables that are empty.
std::string WriteTrueType(hb_face_t* subset, std::string const& cmap, std::string const& post = {}) {
  MemoryWatch const memory;
  Held<hb_face_t> const builder(lib::hb_face_builder_create());
  for (char const* const name : {"cvt ", "fpgm", "glyf", "head", "hhea", "hmtx", "loca", "maxp", "prep"}) {
    hb_tag_t const tag = lib::hb_tag_from_string(name, 4);
    Held<hb_blob_t> const table(lib::hb_face_reference_table(subset, tag));
    if (lib::hb_blob_get_length(table.get())) lib::hb_face_builder_add_table(builder.get(), tag, table.get());
  }
  if (!cmap.empty()) lib::hb_face_builder_add_table(builder.get(), kCmap, Lend(cmap).get());
  if (!post.empty()) lib::hb_face_builder_add_table(builder.get(), kPost, Lend(post).get());
  Held<hb_blob_t> const written(lib::hb_face_reference_blob(builder.get()));
  memory.Check();
  return BytesOf(written);
}

// ---- Character maps -------------------------------------------------------------------------------------------------

// Format 4, with a segment for each run of codes whose glyphs follow each other, too.
std::string WriteSubtable(std::map<uint32_t, uint32_t> const& glyphs) {
  struct Segment {
    uint32_t first, last, glyph;
  };
  std::vector<Segment> segments;
  for (auto const& [code, glyph] : glyphs) {
    bool const follows = !segments.empty() && segments.back().last + 1 == code &&
                         segments.back().glyph + code - segments.back().first == glyph;
    if (follows) {
      segments.back().last = code;
    } else {
      segments.push_back({code, code, glyph});
    }
  }
  segments.push_back({0xFFFF, 0xFFFF, 0});
  uint32_t const count = static_cast<uint32_t>(segments.size());
  uint32_t power = 1, exponent = 0;
  for (; power * 2 <= count; power *= 2) exponent++;
  std::string table;
  for (uint32_t const value : {4u, 16 + count * 8, 0u, count * 2, power * 2, exponent, (count - power) * 2}) {
    PutNumber(table, value, 2);
  }
  for (Segment const& segment : segments) PutNumber(table, segment.last, 2);
  PutNumber(table, 0, 2);
  for (Segment const& segment : segments) PutNumber(table, segment.first, 2);
  for (Segment const& segment : segments) PutNumber(table, segment.glyph - segment.first, 2);
  for (uint32_t i = 0; i < count; i++) PutNumber(table, 0, 2);
  return table;
}

// One table only: files for archives may not have more.
std::string WriteCmap(Subset const& subset, std::vector<GlyphOfByte> const& glyphs, IsSymbolic symbolic) {
  bool const isSymbolic = symbolic == IsSymbolic::Yes;
  std::map<uint32_t, uint32_t> numbers;
  for (GlyphOfByte const& one : glyphs) {
    numbers[isSymbolic ? 0xF000 + one.code : one.character] = subset.NewNumberOf(one.glyph);
  }
  std::string cmap;
  for (uint32_t const value : {0, 1, 3, isSymbolic ? 0 : 1, 0, 12}) PutNumber(cmap, value, 2);
  return cmap + WriteSubtable(numbers);
}

// ---- CFF programs by hand -------------------------------------------------------------------------------------------

// The first glyph is the sign for missing ones.
std::string WriteCff(std::vector<DrawnGlyph> const& glyphs, bool hasCids) {
  CffFont font;
  font.name = "Embedded";
  font.hasCids = hasCids;
  font.parts = {{std::string("\x8B\x14", 2)}};  // glyphs without a width are 0 wide
  for (DrawnGlyph const& one : glyphs) {
    font.glyphs.push_back({CffShape(one.width).Draw(one.outline), one.name, one.code});
  }
  return WriteCff(font);
}

DrawnGlyph Draw(FontProgram const& program, uint32_t glyph, uint32_t code, std::string name) {
  return {code, std::move(name), program.AdvanceOf(glyph), program.OutlineOf(glyph)};
}

// The library ends the process over programs that use all codes.
bool MayHaveTooManyCodes(FontProgram const& program) {
  constexpr uint32_t kMost = 255;
  uint32_t count = kMost + 1;
  Attempt([&] { count = program.IsCidKeyed() ? 0 : CountCffCodes(program); });
  return count > kMost;
}

// Whether the library can make a CFF program of it.
bool HasCffTable(FontProgram const& program) {
  return program.OutlineFormat() == FontProgram::Format::Cff && !MayHaveTooManyCodes(program) &&
         lib::hb_blob_get_length(Held<hb_blob_t>(lib::hb_face_reference_table(FaceOf(program).get(), kCff)).get());
}

}  // namespace

EmbeddedProgram EmbedForCids(FontProgram const& program, std::vector<GlyphOfCid> const& glyphs) {
  std::vector<uint32_t> numbers;
  for (GlyphOfCid const& one : glyphs) numbers.push_back(one.glyph);
  if (program.OutlineFormat() == FontProgram::Format::TrueType) {
    return {EmbeddedProgram::Kind::TrueType, WriteTrueType(MakeSubset(program, numbers, Numbers::Kept).face.get(), {})};
  }
  bool const isAsItIs = std::all_of(glyphs.begin(), glyphs.end(),
                                    [&](GlyphOfCid const& one) { return program.GlyphOfCid(one.cid) == one.glyph; });
  if (isAsItIs && HasCffTable(program)) {
    // Glyphs with CIDs of their own may get new numbers, which saves a hundred kilobytes.
    Subset const subset = MakeSubset(program, numbers, program.IsCidKeyed() ? Numbers::New : Numbers::Kept);
    return {EmbeddedProgram::Kind::CidCff, TableOf(subset.face.get(), kCff)};
  }
  std::vector<DrawnGlyph> drawn{Draw(program, 0, 0, {})};
  for (GlyphOfCid const& one : glyphs) {
    if (one.cid) drawn.push_back(Draw(program, one.glyph, one.cid, {}));
  }
  return {EmbeddedProgram::Kind::CidCff, WriteCff(drawn, true)};
}

EmbeddedProgram EmbedForBytes(FontProgram const& program, std::vector<GlyphOfByte> const& glyphs, IsSymbolic symbolic) {
  std::vector<uint32_t> numbers;
  for (GlyphOfByte const& one : glyphs) numbers.push_back(one.glyph);
  if (program.OutlineFormat() == FontProgram::Format::TrueType) {
    Subset const subset = MakeSubset(program, numbers, Numbers::New);
    return {EmbeddedProgram::Kind::TrueType, WriteTrueType(subset.face.get(), WriteCmap(subset, glyphs, symbolic))};
  }
  bool const hasNames = symbolic == IsSymbolic::No && std::all_of(glyphs.begin(), glyphs.end(), [&](auto const& one) {
                          return program.GlyphOfName(one.name) == one.glyph;
                        });
  if (hasNames && !program.IsCidKeyed() && HasCffTable(program)) {
    return {EmbeddedProgram::Kind::Cff, TableOf(MakeSubset(program, numbers, Numbers::New).face.get(), kCff)};
  }
  std::vector<DrawnGlyph> drawn{Draw(program, 0, 0, {})};
  for (GlyphOfByte const& one : glyphs) {
    drawn.push_back(Draw(program, one.glyph, one.code, one.name.empty() ? "c" + std::to_string(one.code) : one.name));
  }
  return {EmbeddedProgram::Kind::Cff, WriteCff(drawn, false)};
}

EmbeddedProgram EmbedDrawn(std::vector<DrawnGlyph> glyphs, IsComposite composite) {
  bool const hasCids = composite == IsComposite::Yes;
  // The first one is the sign for what is missing.
  if (!hasCids || glyphs.empty() || glyphs[0].code) glyphs.insert(glyphs.begin(), DrawnGlyph{});
  return {hasCids ? EmbeddedProgram::Kind::CidCff : EmbeddedProgram::Kind::Cff, WriteCff(glyphs, hasCids)};
}

namespace {

// A bare CFF program as the library takes it.
Held<hb_face_t> WrapCff(FontProgram const& program) {
  MemoryWatch const memory;
  std::string facts;
  PutNumber(facts, 0x5000, 4);
  PutNumber(facts, program.GlyphCount(), 2);
  Held<hb_face_t> const builder(lib::hb_face_builder_create());
  lib::hb_face_builder_add_table(builder.get(), kCff, Lend(program.Bytes()).get());
  lib::hb_face_builder_add_table(builder.get(), HB_TAG('m', 'a', 'x', 'p'), Lend(facts).get());
  Held<hb_blob_t> const bytes(lib::hb_face_reference_blob(builder.get()));
  memory.Check();
  return FaceOf(bytes.get(), 0);
}

bool IsSame(Path const& a, Path const& b) { return a.operators == b.operators && a.numbers == b.numbers; }

// Fonts of Type 1 know their glyphs by names alone.
std::string CutByNames(FontProgram const& program, std::vector<GlyphOfCid> const& glyphs) {
  std::set<std::string> names;
  for (GlyphOfCid const& one : glyphs) names.insert(program.NameOfGlyph(one.glyph));
  std::string bytes = CutType1(program.Bytes(), names);
  std::shared_ptr<FontProgram const> const cut = bytes.empty() ? nullptr : FontProgram::Read(bytes);
  if (!cut) return {};
  for (GlyphOfCid const& one : glyphs) {
    std::string const name = program.NameOfGlyph(one.glyph);
    uint32_t const now = cut->GlyphOfName(name);
    bool const isSame = cut->NameOfGlyph(now) == name && cut->AdvanceOf(now) == program.AdvanceOf(one.glyph) &&
                        IsSame(cut->OutlineOf(now), program.OutlineOf(one.glyph));
    if (!isSame) return {};
  }
  for (int code = 0; code < 256; code++) {
    auto const nameIn = [code](FontProgram const& font) {
      return font.NameOfGlyph(font.GlyphOfBuiltInCode(static_cast<uint8_t>(code)));
    };
    if (std::string const name = nameIn(program); names.count(name) && nameIn(*cut) != name) return {};
  }
  return bytes;
}

}  // namespace

std::string CutProgram(FontProgram const& program, std::vector<GlyphOfCid> const& glyphs, NeedsNames needsNames) {
  if (program.OutlineFormat() == FontProgram::Format::Type1) return CutByNames(program, glyphs);
  bool const isTrueType = program.OutlineFormat() == FontProgram::Format::TrueType, hasCids = program.IsCidKeyed();
  bool const isBareCff = program.OutlineFormat() == FontProgram::Format::Cff && program.Bytes()[0] == '\1';
  if ((!isTrueType && !isBareCff) || !program.GlyphCount() || (isBareCff && MayHaveTooManyCodes(program))) return {};
  std::vector<uint32_t> kept;
  for (GlyphOfCid const& one : glyphs) kept.push_back(one.glyph);
  if (!hasCids) kept.push_back(program.GlyphCount() - 1);  // so that there are as many as before
  Held<hb_face_t> const old = isTrueType ? FaceOf(program) : WrapCff(program);
  Subset const subset = MakeSubset(program, old.get(), kept, hasCids ? Numbers::New : Numbers::Kept, Missing::Kept);
  std::string bytes;
  if (isBareCff) {
    bytes = TableOf(subset.face.get(), kCff);
  } else {
    std::string const cmap = TableOf(old.get(), kCmap);
    bool const hasNames = cmap.empty() || needsNames == NeedsNames::Yes;
    bytes = WriteTrueType(subset.face.get(), cmap, hasNames ? TableOf(old.get(), kPost) : std::string());
  }

  std::shared_ptr<FontProgram const> const cut = FontProgram::Read(bytes);
  if (!cut || cut->IsCidKeyed() != hasCids || (!hasCids && cut->GlyphCount() != program.GlyphCount())) return {};
  for (auto const& [cid, glyph] : glyphs) {
    uint32_t const now = hasCids ? cut->GlyphOfCid(cid) : glyph;
    bool const isNamed = isTrueType || hasCids || cut->NameOfGlyph(now) == program.NameOfGlyph(glyph);
    if (!isNamed || !IsSame(cut->OutlineOf(now), program.OutlineOf(glyph))) return {};
  }
  for (int code = 0; code < 256 && isBareCff && !hasCids; code++) {
    uint32_t const glyph = program.GlyphOfBuiltInCode(static_cast<uint8_t>(code));
    bool const isKept = std::find(kept.begin(), kept.end(), glyph) != kept.end();
    if (isKept && cut->GlyphOfBuiltInCode(static_cast<uint8_t>(code)) != glyph) return {};
  }
  return bytes;
}

NumberedProgram TakeTrueTypeGlyphs(FontProgram const& program, std::vector<uint32_t> const& glyphs) {
  Subset const subset = MakeSubset(program, FaceOf(program).get(), glyphs, Numbers::New, Missing::Kept);
  NumberedProgram taken{WriteTrueType(subset.face.get(), {}), {}};
  std::shared_ptr<FontProgram const> const made = FontProgram::Read(taken.bytes);
  for (uint32_t const glyph : glyphs) {
    taken.numbers.push_back(subset.NewNumberOf(glyph));
    if (!made || !IsSame(made->OutlineOf(taken.numbers.back()), program.OutlineOf(glyph))) {
      Fail(EngineError::CannotEmbed, program.GetFacts().postScriptName + " is damaged");
    }
  }
  return taken;
}

std::string OrderTrueType(FontProgram const& program, std::vector<uint32_t> const& glyphs,
                          std::vector<uint32_t> const& codes) {
  Held<hb_face_t> const old = FaceOf(program);
  auto const table = [&](char const* name) { return TableOf(old.get(), lib::hb_tag_from_string(name, 4)); };
  GlyphTables tables{table("head"), table("hhea"), table("maxp"), table("hmtx"), table("loca"), table("glyf")};
  std::vector<uint32_t> order{0};
  order.insert(order.end(), glyphs.begin(), glyphs.end());
  bool isSame = OrderGlyphs(tables, order);
  std::string cmap;
  if (!codes.empty()) {
    std::map<uint32_t, uint32_t> glyphOfCode;
    for (size_t i = 0; i < codes.size(); i++) glyphOfCode[0xF000 + codes[i]] = static_cast<uint32_t>(i + 1);
    for (uint32_t const value : {0, 1, 3, 0, 0, 12}) PutNumber(cmap, value, 2);
    cmap += WriteSubtable(glyphOfCode);
  }
  std::string const control = table("cvt "), functions = table("fpgm"), setup = table("prep");
  MemoryWatch const memory;
  Held<hb_face_t> const builder(lib::hb_face_builder_create());
  for (auto const& [name, bytes] : {std::pair<char const*, std::string const&>{"cvt ", control},
                                    {"fpgm", functions},
                                    {"glyf", tables.glyf},
                                    {"head", tables.head},
                                    {"hhea", tables.hhea},
                                    {"hmtx", tables.hmtx},
                                    {"loca", tables.loca},
                                    {"maxp", tables.maxp},
                                    {"prep", setup}}) {
    lib::hb_face_builder_add_table(builder.get(), lib::hb_tag_from_string(name, 4), Lend(bytes).get());
  }
  std::string bytes = WriteTrueType(builder.get(), cmap);
  memory.Check();
  std::shared_ptr<FontProgram const> const made = isSame ? FontProgram::Read(bytes) : nullptr;
  for (size_t i = 0; i < glyphs.size() && isSame; i++) {
    isSame = made && IsSame(made->OutlineOf(static_cast<uint32_t>(i + 1)), program.OutlineOf(glyphs[i]));
  }
  if (!isSame) Fail(EngineError::CannotEmbed, program.GetFacts().postScriptName + " is damaged");
  return bytes;
}

uint32_t FindGlyph(FontProgram const& program, char32_t character) {
  if (uint32_t const glyph = program.GlyphOfCharacter(character)) return glyph;
  static constexpr std::pair<char32_t, char32_t> kOthers[] = {
      {0xA0, ' '}, {0xAD, '-'}, {0x2010, '-'}, {0x2011, '-'}, {0x3000, ' '}};
  for (auto const& [one, other] : kOthers) {
    if (one == character) return program.GlyphOfCharacter(other);
  }
  char32_t const twin = TwinOf(character);
  return twin ? program.GlyphOfCharacter(twin) : 0;
}
