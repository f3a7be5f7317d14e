/*
 * Cuts font programs down to the glyphs that are needed and writes them anew. HarfBuzz makes
 * subsets of TrueType programs and of the CFF programs it can take; other glyphs are drawn as
 * outlines into a new CFF program, and Type 1 programs that a file embeds already are cut by glyph
 * names. Where glyphs must stay exactly as they were, the result is read back and compared with
 * the source before it is returned. Memory of the library is held by owning handles, and results
 * are copied out of it before those go.
 */
#include "engine/fonts/embedded_program.h"

#include <hb-ot.h>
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

// Appends the lowest `size` bytes, the highest of them first: 0x1234 in two bytes gives 0x12,
// 0x34. Higher bits are dropped, which WriteSubtable relies on for its negative differences.
void PutNumber(std::string& bytes, uint32_t value, int size) {
  while (size--) bytes += static_cast<char>(value >> 8 * size);
}

// ---- With the library -----------------------------------------------------------------------------------------------

namespace lib {

// The code below reaches HarfBuzz through the names in this namespace, so a function that is newly
// used needs a line here, too.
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
LATE_FUNCTION(kHarfBuzz, hb_font_create)
LATE_FUNCTION(kHarfBuzz, hb_font_destroy)
LATE_FUNCTION(kHarfBuzz, hb_font_get_glyph_extents)
LATE_FUNCTION(kHarfBuzz, hb_map_get)
LATE_FUNCTION(kHarfBuzz, hb_ot_var_get_axis_infos)
LATE_FUNCTION(kHarfBuzz, hb_ot_var_named_instance_get_design_coords)
LATE_FUNCTION(kHarfBuzz, hb_set_add)
LATE_FUNCTION(kHarfBuzz, hb_set_clear)
LATE_FUNCTION(kHarfBuzz, hb_set_invert)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_create_or_fail)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_destroy)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_glyph_set)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_pin_axis_location)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_set)
LATE_FUNCTION(kHarfBuzz, hb_subset_input_set_flags)
LATE_FUNCTION(kHarfBuzz, hb_subset_plan_create_or_fail)
LATE_FUNCTION(kHarfBuzz, hb_subset_plan_destroy)
LATE_FUNCTION(kHarfBuzz, hb_subset_plan_execute_or_fail)
LATE_FUNCTION(kHarfBuzz, hb_subset_plan_old_to_new_glyph_mapping)
LATE_FUNCTION(kHarfBuzz, hb_tag_from_string)

}  // namespace lib

// One deleter for all handles: the type of the pointer picks the function. Destroying gives up one
// reference, so a blob that a face still uses lives on.
struct Deleter {
  void operator()(hb_blob_t* blob) const { lib::hb_blob_destroy(blob); }
  void operator()(hb_face_t* face) const { lib::hb_face_destroy(face); }
  void operator()(hb_font_t* font) const { lib::hb_font_destroy(font); }
  void operator()(hb_subset_input_t* input) const { lib::hb_subset_input_destroy(input); }
  void operator()(hb_subset_plan_t* plan) const { lib::hb_subset_plan_destroy(plan); }
};
template <class T>
using Held = std::unique_ptr<T, Deleter>;

// Copies nothing: the bytes must outlive the blob and every face that is made from it.
Held<hb_blob_t> Lend(std::string_view bytes) {
  return Held<hb_blob_t>(lib::hb_blob_create(bytes.data(), static_cast<unsigned>(bytes.size()), HB_MEMORY_MODE_READONLY,
                                             nullptr, nullptr));
}

// The face takes a reference of its own to the blob, so the temporary handle may go at once. The
// bytes themselves must stay.
Held<hb_face_t> FaceOf(std::string_view bytes, int index) {
  return Held<hb_face_t>(lib::hb_face_create(Lend(bytes).get(), static_cast<unsigned>(index)));
}

// Copies, so that the result no longer depends on the blob. A blob without data gives an empty
// string.
std::string BytesOf(hb_blob_t* blob) {
  unsigned size;
  char const* const data = lib::hb_blob_get_data(blob, &size);
  return std::string(data, data ? size : 0);
}

// Empty when the face has no such table.
std::string TableOf(hb_face_t* face, hb_tag_t tag) {
  return BytesOf(Held<hb_blob_t>(lib::hb_face_reference_table(face, tag)).get());
}

std::string TableOf(FontProgram const& program, hb_tag_t tag) {
  return MakeWithMemory([&] { return TableOf(FaceOf(program.Bytes(), program.Index()).get(), tag); });
}

// Takes exactly four characters and the closing zero, so shorter names need their trailing space,
// as in "cvt ".
constexpr hb_tag_t Tag(char const (&name)[5]) { return HB_TAG(name[0], name[1], name[2], name[3]); }
constexpr hb_tag_t kCff = Tag("CFF "), kCmap = Tag("cmap"), kPost = Tag("post");
// What MakeSubset takes over from a TrueType result. "cmap" and "post" are not among them; callers
// add those where they are needed.
constexpr hb_tag_t kTrueType[] = {Tag("cvt "), Tag("fpgm"), Tag("glyf"), Tag("head"), Tag("hhea"),
                                  Tag("hmtx"), Tag("loca"), Tag("maxp"), Tag("prep")};

using Tables = std::map<hb_tag_t, std::string>;

// Without the tables that are empty.
std::string WriteFont(Tables const& tables) {
  return MakeWithMemory([&] {
    Held<hb_face_t> const builder(lib::hb_face_builder_create());
    for (auto const& [tag, bytes] : tables) {
      // The builder only borrows the bytes. That is enough, since `tables` is still there when the
      // finished font is copied out below.
      if (!bytes.empty()) lib::hb_face_builder_add_table(builder.get(), tag, Lend(bytes).get());
    }
    return BytesOf(Held<hb_blob_t>(lib::hb_face_reference_blob(builder.get())).get());
  });
}

struct Subset {
  Tables tables;                  // those of TrueType, or the one of CFF
  // One for each glyph asked for, so numbers[i] belongs to glyphs[i] even if a glyph is asked for
  // twice.
  std::vector<uint32_t> numbers;  // new ones, in the order of the glyphs

  friend bool operator==(Subset const& a, Subset const& b) { return a.tables == b.tables && a.numbers == b.numbers; }
};

// Of glyphs 0, 5 and 9, New makes 0, 1 and 2, while Kept leaves them where they are, with empty
// places between them.
enum class Numbers : bool { New, Kept };
enum class Missing : bool { Blank, Kept };  // the sign for missing glyphs

// The library for subsets is a second one, and marks what it cannot read for want of memory otherwise than the first,
// which falls over that when it destroys the face. So that one reads it all, to measure a glyph.
void PrepareTables(hb_face_t* face) {
  Held<hb_font_t> const font(lib::hb_font_create(face));
  hb_glyph_extents_t extents;
  // The extents are not used. What counts is that this runs before the face is given to a subset
  // plan.
  lib::hb_font_get_glyph_extents(font.get(), 0, &extents);
}

// Without tables when it fails.
Subset MakeSubset(hb_face_t* face, std::vector<uint32_t> const& glyphs, Numbers numbers, Missing missing) {
  Held<hb_subset_input_t> const input(lib::hb_subset_input_create_or_fail());
  if (!input) throw std::bad_alloc();
  hb_set_t* const wanted = lib::hb_subset_input_glyph_set(input.get());
  // The library adds glyph 0 by itself, and the parts of composite glyphs. Those are in the result
  // without an entry in `numbers`.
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
  // Without this flag the library empties the outline of glyph 0, and a comparison with the source
  // would fail for it.
  if (missing == Missing::Kept) flags |= HB_SUBSET_FLAGS_NOTDEF_OUTLINE;
  lib::hb_subset_input_set_flags(input.get(), flags);

  Held<hb_subset_plan_t> const plan(lib::hb_subset_plan_create_or_fail(face, input.get()));
  Held<hb_face_t> const made(plan ? lib::hb_subset_plan_execute_or_fail(plan.get()) : nullptr);
  if (!made) return {};
  Subset subset;
  // Every tag gets an entry here, even if its table is empty. So a map without entries means
  // failure and nothing else, which the caller below tests, and WriteFont leaves the empty tables
  // out.
  subset.tables[kCff] = TableOf(made.get(), kCff);
  for (hb_tag_t const tag : kTrueType) subset.tables[tag] = TableOf(made.get(), tag);
  hb_map_t const* const newNumbers = lib::hb_subset_plan_old_to_new_glyph_mapping(plan.get());
  for (uint32_t const glyph : glyphs) {
    uint32_t const number = lib::hb_map_get(newNumbers, glyph);
    // A glyph that did not get into the subset is shown as the sign for missing ones.
    subset.numbers.push_back(number == HB_MAP_VALUE_INVALID ? 0 : number);
  }
  return subset;
}

// `bytes` are those of the program, as the library takes them.
Subset MakeSubset(FontProgram const& program, std::string_view bytes, std::vector<uint32_t> const& glyphs,
                  Numbers numbers, Missing missing) {
  // The bytes come separately from the program because CutProgram passes a bare CFF program in a
  // wrapping. They are only borrowed, and must last until this returns.
  Subset subset = MakeWithMemory([&] {
    Held<hb_face_t> const face = FaceOf(bytes, program.Index());
    PrepareTables(face.get());
    return MakeSubset(face.get(), glyphs, numbers, missing);
  });
  if (subset.tables.empty()) Fail(EngineError::CannotEmbed, program.GetFacts().postScriptName + " is damaged");
  return subset;
}

Subset MakeSubset(FontProgram const& program, std::vector<uint32_t> const& glyphs, Numbers numbers,
                  Missing missing = Missing::Blank) {
  return MakeSubset(program, program.Bytes(), glyphs, numbers, missing);
}

// ---- Character maps -------------------------------------------------------------------------------------------------

// Format 4, with a segment for each run of codes whose glyphs follow each other, too.
std::string WriteSubtable(std::map<uint32_t, uint32_t> const& glyphs) {
  // Codes must be below 0xFFFF, which the closing segment takes. The map hands them over in rising
  // order, as the format demands of its segments.
  struct Segment {
    uint32_t first, last, glyph;
  };
  std::vector<Segment> segments;
  for (auto const& [code, glyph] : glyphs) {
    // Both code and glyph must go on by one. With 0x41 to 5, 0x42 to 6 and 0x43 to 9, the first
    // two share a segment; the third would have to be 5 + 0x43 - 0x41 = 7, and starts a new one.
    bool const follows = !segments.empty() && segments.back().last + 1 == code &&
                         segments.back().glyph + code - segments.back().first == glyph;
    if (follows) {
      segments.back().last = code;
    } else {
      segments.push_back({code, code, glyph});
    }
  }
  // The format wants a last segment that ends at 0xFFFF. Its difference is 0 - 0xFFFF, in 16 bits
  // 1, which leads that code to glyph 0. It also means that `count` is never 0 below.
  segments.push_back({0xFFFF, 0xFFFF, 0});
  uint32_t const count = static_cast<uint32_t>(segments.size());
  // The header holds values for a binary search, from the largest power of two that fits. Three
  // segments give power 2 and exponent 1, hence the values 6, 4, 1 and 2 after a length of 16 + 3
  // * 8 = 40 bytes.
  uint32_t power = 1, exponent = 0;
  for (; power * 2 <= count; power *= 2) exponent++;
  std::string table;
  for (uint32_t const value : {4u, 16 + count * 8, 0u, count * 2, power * 2, exponent, (count - power) * 2}) {
    PutNumber(table, value, 2);
  }
  for (Segment const& segment : segments) PutNumber(table, segment.last, 2);
  // Padding that the format has between the last and the first codes.
  PutNumber(table, 0, 2);
  for (Segment const& segment : segments) PutNumber(table, segment.first, 2);
  // The difference counts modulo 65536: for code 0x41 and glyph 5 it is 0xFFC4, and 0x41 + 0xFFC4
  // gives 5 again in 16 bits.
  for (Segment const& segment : segments) PutNumber(table, segment.glyph - segment.first, 2);
  // Offsets of 0 say that the difference alone gives the glyph, so no list of glyphs follows.
  for (uint32_t i = 0; i < count; i++) PutNumber(table, 0, 2);
  return table;
}

// One table only: files for archives may not have more.
std::string WriteCmap(Subset const& subset, std::vector<GlyphOfByte> const& glyphs, IsSymbolic symbolic) {
  bool const isSymbolic = symbolic == IsSymbolic::Yes;
  std::map<uint32_t, uint32_t> numbers;
  for (size_t i = 0; i < glyphs.size(); i++) {
    // Symbolic fonts have their codes at 0xF000, so 0x41 is found at 0xF041. If two entries share
    // a key, the later one wins.
    numbers[isSymbolic ? 0xF000 + glyphs[i].code : glyphs[i].character] = subset.numbers[i];
  }
  // Encodings name the soft hyphen "hyphen" and the no-break space "space": some readers look for those characters.
  for (auto const& [twin, plain] : {std::pair<uint32_t, uint32_t>{0xAD, '-'}, {0xA0, ' '}}) {
    // `emplace` changes nothing if the plain character has a glyph of its own.
    if (auto const found = numbers.find(twin); found != numbers.end()) numbers.emplace(plain, found->second);
  }
  std::string cmap;
  // Version 0 and one table, for platform 3 with encoding 0 (symbols) or 1 (Unicode). The last two
  // values are the halves of a 32-bit offset: 12 bytes, 4 of header and 8 of this one record.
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
  // Starts above the limit, so that a program whose codes cannot be counted is taken for one with
  // too many. CID-keyed programs have no codes and pass.
  uint32_t count = kMost + 1;
  Attempt([&] { count = program.IsCidKeyed() ? 0 : CountCffCodes(program); });
  return count > kMost;
}

// Whether the library can make a CFF program of it.
bool HasCffTable(FontProgram const& program) {
  // The order matters: the codes are checked before the library sees the program. A bare CFF
  // program has the right format but no table to find, so its length is 0 and the answer is no.
  return program.OutlineFormat() == FontProgram::Format::Cff && !MayHaveTooManyCodes(program) && MakeWithMemory([&] {
           Held<hb_face_t> const face = FaceOf(program.Bytes(), program.Index());
           return lib::hb_blob_get_length(Held<hb_blob_t>(lib::hb_face_reference_table(face.get(), kCff)).get());
         });
}

}  // namespace

// Tries the ways in order of what they preserve: a TrueType subset, a CFF subset by the library,
// and last the outlines drawn anew, which fits any assignment of CIDs to glyphs.
EmbeddedProgram EmbedForCids(FontProgram const& program, std::vector<GlyphOfCid> const& glyphs) {
  std::vector<uint32_t> numbers;
  for (GlyphOfCid const& one : glyphs) numbers.push_back(one.glyph);
  if (program.OutlineFormat() == FontProgram::Format::TrueType) {
    return {EmbeddedProgram::Kind::TrueType, WriteFont(MakeSubset(program, numbers, Numbers::Kept).tables)};
  }
  // A subset by the library keeps the program's own way from CIDs to glyphs, so it will do only if
  // that already gives each glyph asked for.
  bool const isAsItIs = std::all_of(glyphs.begin(), glyphs.end(),
                                    [&](GlyphOfCid const& one) { return program.GlyphOfCid(one.cid) == one.glyph; });
  if (isAsItIs && HasCffTable(program)) {
    // Glyphs with CIDs of their own may get new numbers, which saves a hundred kilobytes.
    Subset subset = MakeSubset(program, numbers, program.IsCidKeyed() ? Numbers::New : Numbers::Kept);
    return {EmbeddedProgram::Kind::CidCff, std::move(subset.tables[kCff])};
  }
  std::vector<DrawnGlyph> drawn{Draw(program, 0, 0, {})};
  for (GlyphOfCid const& one : glyphs) {
    // CID 0 is skipped because glyph 0 of the program already stands for it.
    if (one.cid) drawn.push_back(Draw(program, one.glyph, one.cid, {}));
  }
  return {EmbeddedProgram::Kind::CidCff, WriteCff(drawn, true)};
}

EmbeddedProgram EmbedForBytes(FontProgram const& program, std::vector<GlyphOfByte> const& glyphs, IsSymbolic symbolic) {
  std::vector<uint32_t> numbers;
  for (GlyphOfByte const& one : glyphs) numbers.push_back(one.glyph);
  if (program.OutlineFormat() == FontProgram::Format::TrueType) {
    // New numbers do no harm here, as the cmap that is written next leads to them. It needs
    // `subset.numbers`, so the subset has to come first.
    Subset subset = MakeSubset(program, numbers, Numbers::New);
    subset.tables[kCmap] = WriteCmap(subset, glyphs, symbolic);
    return {EmbeddedProgram::Kind::TrueType, WriteFont(subset.tables)};
  }
  // Readers look by name, so the library's subset will do only if the program knows each glyph by
  // the very name in the encoding. Symbolic fonts go by codes, and are drawn anew with those.
  bool const hasNames = symbolic == IsSymbolic::No && std::all_of(glyphs.begin(), glyphs.end(), [&](auto const& one) {
                          return program.GlyphOfName(one.name) == one.glyph;
                        });
  if (hasNames && !program.IsCidKeyed() && HasCffTable(program)) {
    return {EmbeddedProgram::Kind::Cff, std::move(MakeSubset(program, numbers, Numbers::New).tables[kCff])};
  }
  std::vector<DrawnGlyph> drawn{Draw(program, 0, 0, {})};
  for (GlyphOfByte const& one : glyphs) {
    // Glyphs without a name get one from their code, such as "c65", which keeps them apart as long
    // as the codes differ.
    drawn.push_back(Draw(program, one.glyph, one.code, one.name.empty() ? "c" + std::to_string(one.code) : one.name));
  }
  return {EmbeddedProgram::Kind::Cff, WriteCff(drawn, false)};
}

// A composite font may bring its own sign for missing glyphs, as a first glyph with CID 0. Simple
// fonts get an empty one in any case, since their code 0 is a code like others.
EmbeddedProgram EmbedDrawn(std::vector<DrawnGlyph> glyphs, IsComposite composite) {
  bool const hasCids = composite == IsComposite::Yes;
  // The first one is the sign for what is missing.
  if (!hasCids || glyphs.empty() || glyphs[0].code) glyphs.insert(glyphs.begin(), DrawnGlyph{});
  return {hasCids ? EmbeddedProgram::Kind::CidCff : EmbeddedProgram::Kind::Cff, WriteCff(glyphs, hasCids)};
}

namespace {

// A bare CFF program as the library takes it.
std::string WrapCff(FontProgram const& program) {
  std::string facts;
  PutNumber(facts, 0x5000, 4);
  PutNumber(facts, program.GlyphCount(), 2);
  return WriteFont({{kCff, std::string(program.Bytes())}, {Tag("maxp"), facts}});
}

// Exact, without tolerance: a coordinate that was merely rounded makes a difference.
bool IsSame(Path const& a, Path const& b) { return a.operators == b.operators && a.numbers == b.numbers; }

// Fonts of Type 1 know their glyphs by names alone.
std::string CutByNames(FontProgram const& program, std::vector<GlyphOfCid> const& glyphs) {
  std::set<std::string> names;
  for (GlyphOfCid const& one : glyphs) names.insert(program.NameOfGlyph(one.glyph));
  // Gives no bytes when it cannot cut the program; then nothing is read, and the answer is empty.
  std::string bytes = CutType1(program.Bytes(), names);
  std::shared_ptr<FontProgram const> const cut = bytes.empty() ? nullptr : FontProgram::Read(bytes);
  if (!cut) return {};
  for (GlyphOfCid const& one : glyphs) {
    std::string const name = program.NameOfGlyph(one.glyph);
    uint32_t const now = cut->GlyphOfName(name);
    // The name is asked back from the glyph that was found, so that a lookup that ends at some
    // other glyph does not pass for a hit.
    bool const isSame = cut->NameOfGlyph(now) == name && cut->AdvanceOf(now) == program.AdvanceOf(one.glyph) &&
                        IsSame(cut->OutlineOf(now), program.OutlineOf(one.glyph));
    if (!isSame) return {};
  }
  // The built-in codes must lead to the same names as before, too. Codes of glyphs that were cut
  // away do not count.
  for (int code = 0; code < 256; code++) {
    auto const nameIn = [code](FontProgram const& font) {
      return font.NameOfGlyph(font.GlyphOfBuiltInCode(static_cast<uint8_t>(code)));
    };
    if (std::string const name = nameIn(program); names.count(name) && nameIn(*cut) != name) return {};
  }
  return bytes;
}

}  // namespace

// Cuts first and checks afterwards: each glyph must be found as before and have the same outline,
// or the result is empty and the caller keeps what it has. Advances are compared for Type 1 only.
std::string CutProgram(FontProgram const& program, std::vector<GlyphOfCid> const& glyphs, NeedsNames needsNames) {
  if (program.OutlineFormat() == FontProgram::Format::Type1) return CutByNames(program, glyphs);
  bool const isTrueType = program.OutlineFormat() == FontProgram::Format::TrueType, hasCids = program.IsCidKeyed();
  bool const isBareCff = program.OutlineFormat() == FontProgram::Format::Cff && program.Bytes()[0] == '\1';
  // CFF inside an OpenType file is turned away here, as are programs that use too many codes. The
  // test for glyphs also keeps the subtraction below from wrapping around.
  if ((!isTrueType && !isBareCff) || !program.GlyphCount() || (isBareCff && MayHaveTooManyCodes(program))) return {};
  std::vector<uint32_t> kept;
  for (GlyphOfCid const& one : glyphs) kept.push_back(one.glyph);
  // With numbers kept, the highest glyph sets the count: of 500 glyphs, keeping 499 leaves 500
  // places.
  if (!hasCids) kept.push_back(program.GlyphCount() - 1);  // so that there are as many as before
  // Has a name of its own because the subset reads from it without a copy.
  std::string const wrapped = isBareCff ? WrapCff(program) : std::string();
  Subset subset = MakeSubset(program, isBareCff ? wrapped : program.Bytes(), kept,
                             hasCids ? Numbers::New : Numbers::Kept, Missing::Kept);
  std::string bytes;
  if (isBareCff) {
    bytes = std::move(subset.tables[kCff]);
  } else {
    // The subset has dropped this table. The old one can go back unchanged, since the glyphs have
    // kept their numbers.
    std::string const& cmap = subset.tables[kCmap] = TableOf(program, kCmap);
    // Without a cmap, names are the only other way to the glyphs, so they are kept even if nobody
    // asked for them.
    if (cmap.empty() || needsNames == NeedsNames::Yes) subset.tables[kPost] = TableOf(program, kPost);
    bytes = WriteFont(subset.tables);
  }

  std::shared_ptr<FontProgram const> const cut = FontProgram::Read(bytes);
  // CID-keyed programs may have fewer glyphs than before, as their CIDs find them; all others must
  // have the same count.
  if (!cut || cut->IsCidKeyed() != hasCids || (!hasCids && cut->GlyphCount() != program.GlyphCount())) return {};
  for (auto const& [cid, glyph] : glyphs) {
    uint32_t const now = hasCids ? cut->GlyphOfCid(cid) : glyph;
    // Names matter only for bare CFF programs without CIDs.
    bool const isNamed = isTrueType || hasCids || cut->NameOfGlyph(now) == program.NameOfGlyph(glyph);
    if (!isNamed || !IsSame(cut->OutlineOf(now), program.OutlineOf(glyph))) return {};
  }
  // Those programs have built-in codes as well. Each code whose glyph was kept must still give the
  // same number.
  for (int code = 0; code < 256 && isBareCff && !hasCids; code++) {
    uint32_t const glyph = program.GlyphOfBuiltInCode(static_cast<uint8_t>(code));
    bool const isKept = std::find(kept.begin(), kept.end(), glyph) != kept.end();
    if (isKept && cut->GlyphOfBuiltInCode(static_cast<uint8_t>(code)) != glyph) return {};
  }
  return bytes;
}

NumberedProgram TakeTrueTypeGlyphs(FontProgram const& program, std::vector<uint32_t> const& glyphs) {
  // Glyph 0 keeps its outline, or the comparison below would fail when it is among those asked
  // for.
  Subset subset = MakeSubset(program, glyphs, Numbers::New, Missing::Kept);
  NumberedProgram taken{WriteFont(subset.tables), std::move(subset.numbers)};
  std::shared_ptr<FontProgram const> const made = FontProgram::Read(taken.bytes);
  for (size_t i = 0; i < glyphs.size(); i++) {
    if (!made || !IsSame(made->OutlineOf(taken.numbers[i]), program.OutlineOf(glyphs[i]))) {
      Fail(EngineError::CannotEmbed, program.GetFacts().postScriptName + " is damaged");
    }
  }
  return taken;
}

std::string OrderTrueType(FontProgram const& program, std::vector<uint32_t> const& glyphs,
                          std::vector<uint32_t> const& codes) {
  auto const table = [&](char const(&name)[5]) { return TableOf(program, Tag(name)); };
  GlyphTables tables{table("head"), table("hhea"), table("maxp"), table("hmtx"), table("loca"), table("glyf")};
  // The sign for missing glyphs comes first, so glyphs[i] gets the number i + 1, on which both the
  // codes and the comparison below rest.
  std::vector<uint32_t> order{0};
  order.insert(order.end(), glyphs.begin(), glyphs.end());
  bool isSame = OrderGlyphs(tables, order);
  std::string cmap;
  if (!codes.empty()) {
    std::map<uint32_t, uint32_t> glyphOfCode;
    // codes[i] belongs to glyphs[i]: with 0x41 as the first code, 0xF041 leads to glyph 1.
    for (size_t i = 0; i < codes.size(); i++) glyphOfCode[0xF000 + codes[i]] = static_cast<uint32_t>(i + 1);
    for (uint32_t const value : {0, 1, 3, 0, 0, 12}) PutNumber(cmap, value, 2);
    cmap += WriteSubtable(glyphOfCode);
  }
  // Without codes `cmap` is empty, and WriteFont leaves it out. Hint programs and their values are
  // taken over as they are, since the glyphs keep their instructions.
  std::string bytes = WriteFont({{kCmap, cmap},
                                 {Tag("cvt "), table("cvt ")},
                                 {Tag("fpgm"), table("fpgm")},
                                 {Tag("glyf"), tables.glyf},
                                 {Tag("head"), tables.head},
                                 {Tag("hhea"), tables.hhea},
                                 {Tag("hmtx"), tables.hmtx},
                                 {Tag("loca"), tables.loca},
                                 {Tag("maxp"), tables.maxp},
                                 {Tag("prep"), table("prep")}});
  std::shared_ptr<FontProgram const> const made = isSame ? FontProgram::Read(bytes) : nullptr;
  for (size_t i = 0; i < glyphs.size() && isSame; i++) {
    isSame = made && IsSame(made->OutlineOf(static_cast<uint32_t>(i + 1)), program.OutlineOf(glyphs[i]));
  }
  if (!isSame) Fail(EngineError::CannotEmbed, program.GetFacts().postScriptName + " is damaged");
  return bytes;
}

std::string MakeInstance(std::string_view file, int index) {
  constexpr unsigned kMostAxes = 64;
  std::string const made = MakeWithMemory([&]() -> std::string {
    // The lower 16 bits are the face in the file, the upper ones the style, counted from 1:
    // 0x00030001 is face 1 and the style with index 2. If the upper half is 0, the subtraction
    // below wraps to an index that no font has, and no places come back.
    Held<hb_face_t> const face = FaceOf(file, index & 0xFFFF);
    PrepareTables(face.get());
    hb_ot_var_axis_info_t axes[kMostAxes];
    float places[kMostAxes];
    // Both go in as the room there is and come back as the number that was written.
    unsigned axisCount = kMostAxes, placeCount = kMostAxes;
    lib::hb_ot_var_get_axis_infos(face.get(), 0, &axisCount, axes);
    lib::hb_ot_var_named_instance_get_design_coords(face.get(), static_cast<unsigned>(index >> 16) - 1, &placeCount,
                                                    places);
    // Each axis needs its place. An empty result ends in the refusal below.
    if (!axisCount || axisCount != placeCount) return {};
    Held<hb_subset_input_t> const input(lib::hb_subset_input_create_or_fail());
    if (!input) throw std::bad_alloc();
    for (unsigned i = 0; i < axisCount; i++) {
      if (!lib::hb_subset_input_pin_axis_location(input.get(), face.get(), axes[i].tag, places[i])) return {};
    }
    for (hb_subset_sets_t const all :
         {HB_SUBSET_SETS_GLYPH_INDEX, HB_SUBSET_SETS_UNICODE, HB_SUBSET_SETS_NAME_ID, HB_SUBSET_SETS_NAME_LANG_ID,
          HB_SUBSET_SETS_LAYOUT_FEATURE_TAG, HB_SUBSET_SETS_LAYOUT_SCRIPT_TAG}) {
      // An empty set turned round contains everything. Clearing comes first because some of these
      // sets start with defaults, which turning round would exclude.
      hb_set_t* const set = lib::hb_subset_input_set(input.get(), all);
      lib::hb_set_clear(set);
      lib::hb_set_invert(set);
    }
    // Glyph numbers stay, so those found in the variable font hold for the instance as well.
    lib::hb_subset_input_set_flags(input.get(), HB_SUBSET_FLAGS_RETAIN_GIDS | HB_SUBSET_FLAGS_GLYPH_NAMES |
                                                    HB_SUBSET_FLAGS_NOTDEF_OUTLINE | HB_SUBSET_FLAGS_NAME_LEGACY);
    Held<hb_subset_plan_t> const plan(lib::hb_subset_plan_create_or_fail(face.get(), input.get()));
    Held<hb_face_t> const result(plan ? lib::hb_subset_plan_execute_or_fail(plan.get()) : nullptr);
    return result ? BytesOf(Held<hb_blob_t>(lib::hb_face_reference_blob(result.get())).get()) : std::string();
  });
  if (made.empty()) Refuse("This style of a variable font");
  return made;
}

// The character itself comes first, then the fixed substitutes, then its twin. A character in the
// list ends the search there: U+2011 in a font without '-' gives 0, and no twin is tried.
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

uint32_t FindPlainGlyph(FontProgram const& program, char32_t character) {
  uint32_t const glyph = FindGlyph(program, character);
  // Outlines are looked at only in fonts with colours. Invisible characters pass without one, as a
  // space has nothing to draw; any other glyph with an empty outline counts as drawn in colours
  // alone.
  bool const isPlain = !glyph || !program.GetFacts().hasColours || IsInvisible(character);
  return isPlain || !program.OutlineOf(glyph).IsEmpty() ? glyph : 0;
}
