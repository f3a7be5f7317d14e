/*
 * Turns stretches of UTF-16 text into placed glyphs by way of HarfBuzz. Shape puts look-alike
 * characters in the place of those that the font lacks, cuts the stretch where the script changes,
 * and has Body shape one piece after another into a common list. VerticalForm shapes a single
 * character from top to bottom. Both borrow the same Body through WithBody, with its one buffer,
 * so two threads must not use a Shaper at the same time.
 */
#include "engine/fonts/shaping.h"

#include <hb.h>

#include "engine/api/late_library.h"
#include "engine/api/library_memory.h"
#include "engine/api/utf.h"
#include "engine/base/error.h"
#include "engine/fonts/encodings.h"

namespace {

namespace lib {

constexpr LateLibrary kHarfBuzz{"libharfbuzz.so.0", "libharfbuzz0b", "Joining letters", Refuse};
// Calls below go through lib::, so a further function of the library needs its own line here
// first.
LATE_FUNCTION(kHarfBuzz, hb_blob_create)
LATE_FUNCTION(kHarfBuzz, hb_blob_destroy)
LATE_FUNCTION(kHarfBuzz, hb_buffer_add_codepoints)
LATE_FUNCTION(kHarfBuzz, hb_buffer_add_utf16)
LATE_FUNCTION(kHarfBuzz, hb_buffer_clear_contents)
LATE_FUNCTION(kHarfBuzz, hb_buffer_create)
LATE_FUNCTION(kHarfBuzz, hb_buffer_destroy)
LATE_FUNCTION(kHarfBuzz, hb_buffer_get_glyph_infos)
LATE_FUNCTION(kHarfBuzz, hb_buffer_get_glyph_positions)
LATE_FUNCTION(kHarfBuzz, hb_buffer_guess_segment_properties)
LATE_FUNCTION(kHarfBuzz, hb_buffer_set_cluster_level)
LATE_FUNCTION(kHarfBuzz, hb_buffer_set_direction)
LATE_FUNCTION(kHarfBuzz, hb_buffer_set_flags)
LATE_FUNCTION(kHarfBuzz, hb_buffer_set_language)
LATE_FUNCTION(kHarfBuzz, hb_face_create)
LATE_FUNCTION(kHarfBuzz, hb_face_destroy)
LATE_FUNCTION(kHarfBuzz, hb_face_get_upem)
LATE_FUNCTION(kHarfBuzz, hb_font_create)
LATE_FUNCTION(kHarfBuzz, hb_font_destroy)
LATE_FUNCTION(kHarfBuzz, hb_language_from_string)
LATE_FUNCTION(kHarfBuzz, hb_shape)
LATE_FUNCTION(kHarfBuzz, hb_unicode_funcs_get_default)
LATE_FUNCTION(kHarfBuzz, hb_unicode_script)

}  // namespace lib

struct Deleter {
  void operator()(hb_blob_t* blob) const { lib::hb_blob_destroy(blob); }
  void operator()(hb_buffer_t* buffer) const { lib::hb_buffer_destroy(buffer); }
  void operator()(hb_face_t* face) const { lib::hb_face_destroy(face); }
  void operator()(hb_font_t* font) const { lib::hb_font_destroy(font); }
};
template <class T>
using Held = std::unique_ptr<T, Deleter>;

// What has no script of its own goes with what stands before it, or else with what follows.
size_t EndOfScript(std::u16string_view text, size_t begin, size_t end) {
  // For "ab", a space and Arabic letters this gives 3: the space stays with the Latin letters. The
  // first character cannot end a piece, as the script is still common then, so a stretch that is
  // not empty moves on by at least one.
  hb_unicode_funcs_t* const unicode = lib::hb_unicode_funcs_get_default();
  hb_script_t script = HB_SCRIPT_COMMON;
  for (size_t i = begin; i < end; i++) {
    hb_script_t const own = lib::hb_unicode_script(unicode, CharacterAt(text, i));
    if (own == script || own == HB_SCRIPT_COMMON || own == HB_SCRIPT_INHERITED || own == HB_SCRIPT_UNKNOWN) continue;
    if (script != HB_SCRIPT_COMMON) return i;
    script = own;
  }
  return end;
}

}  // namespace

struct Shaper::Body {
  explicit Body(FontProgram const& program) {
    // The blob refers to the bytes of the program and copies nothing, hence the program has to
    // outlive the body. The face holds a reference of its own, so the blob may be let go here.
    Held<hb_blob_t> const bytes(lib::hb_blob_create(program.Bytes().data(),
                                                    static_cast<unsigned>(program.Bytes().size()),
                                                    HB_MEMORY_MODE_READONLY, nullptr, nullptr));
    face.reset(lib::hb_face_create(bytes.get(), static_cast<unsigned>(program.Index())));
    font.reset(lib::hb_font_create(face.get()));
    buffer.reset(lib::hb_buffer_create());
  }

  void ShapeScript(std::u16string_view text, size_t begin, size_t end, WritingDirection direction,
                   std::vector<ShapedGlyph>& glyphs);

  Held<hb_face_t> face;
  Held<hb_font_t> font;
  Held<hb_buffer_t> buffer;
};

Shaper::Shaper(FontProgram const& program) : program_(program) {}
// Stands here and not in the header, since the pointer to Body can be destroyed only where Body is
// complete.
Shaper::~Shaper() = default;

// The library remembers what it has found in a font, and so also what it has left out for want of memory.
template <class Use>
auto Shaper::WithBody(Use use) {
  return MakeWithMemory([&] {
    // The body is taken out while it is used. When the use raises, or memory may have been short,
    // it is not put back, and the next call makes a new one.
    std::unique_ptr<Body> body = body_ ? std::move(body_) : std::make_unique<Body>(program_);
    auto made = use(*body);
    if (!MayLackMemory()) body_ = std::move(body);
    return made;
  });
}

bool Shaper::CanShape(FontProgram const& program) { return program.OutlineFormat() != FontProgram::Format::Type1; }

// Letters are joined by the rules of one script at a time.
std::vector<ShapedGlyph> Shaper::Shape(std::u16string_view text, size_t begin, size_t end, WritingDirection direction) {
  // Some fonts have one of two characters that look the same.
  std::u16string withTwins;
  // One unit takes the place of one, so the indexes in the glyphs still fit the caller's text. The
  // text is copied at the first exchange, and as a whole, because what surrounds the part matters
  // too.
  for (size_t i = begin; i < end; i++) {
    char32_t const twin = TwinOf(text[i]);
    if (!twin || program_.GlyphOfCharacter(text[i]) || !program_.GlyphOfCharacter(twin)) continue;
    if (withTwins.empty()) withTwins = text;
    withTwins[i] = static_cast<char16_t>(twin);
  }
  if (!withTwins.empty()) text = withTwins;

  // The borders of the pieces: a part from 0 to 5 with another script from 3 on gives 0, 3, 5. An
  // empty part has one border and no pieces.
  std::vector<size_t> ends{begin};
  while (ends.back() < end) ends.push_back(EndOfScript(text, ends.back(), end));
  return WithBody([&](Body& body) {
    std::vector<ShapedGlyph> glyphs;
    for (size_t i = 1; i < ends.size(); i++) {
      // Glyphs come from left to right, so with right-to-left text the last piece goes first: of
      // 0, 3, 5 that is 3 to 5, then 0 to 3.
      size_t const next = direction == WritingDirection::RightToLeft ? ends.size() - i : i;
      body.ShapeScript(text, ends[next - 1], ends[next], direction, glyphs);
    }
    return glyphs;
  });
}

void Shaper::Body::ShapeScript(std::u16string_view text, size_t begin, size_t end, WritingDirection direction,
                               std::vector<ShapedGlyph>& glyphs) {
  hb_buffer_t* const buffer = this->buffer.get();
  lib::hb_buffer_clear_contents(buffer);
  // The library gets the whole text and the range in it: it sees the neighbours, and its clusters
  // are indexes into the whole text.
  lib::hb_buffer_add_utf16(buffer, reinterpret_cast<uint16_t const*>(text.data()), static_cast<int>(text.size()),
                           static_cast<unsigned>(begin), static_cast<int>(end - begin));
  lib::hb_buffer_set_direction(buffer,
                               direction == WritingDirection::RightToLeft ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
  // Guesses just what is not set yet, so the direction has to come before and the script is found
  // from the letters.
  lib::hb_buffer_guess_segment_properties(buffer);
  lib::hb_buffer_set_language(buffer, lib::hb_language_from_string("und", -1));  // not that of the process
  // Marks keep an index of their own instead of sharing that of their letter.
  lib::hb_buffer_set_cluster_level(buffer, HB_BUFFER_CLUSTER_LEVEL_MONOTONE_CHARACTERS);
  lib::hb_buffer_set_flags(buffer, HB_BUFFER_FLAG_REMOVE_DEFAULT_IGNORABLES);
  lib::hb_shape(font.get(), buffer, nullptr, 0);
  unsigned count;
  hb_glyph_info_t const* const shaped = lib::hb_buffer_get_glyph_infos(buffer, &count);
  hb_glyph_position_t const* const places = lib::hb_buffer_get_glyph_positions(buffer, &count);
  // The font keeps its first scale, which is the units of its em: an advance of 1024 with 2048
  // units is 0.5.
  double const em = lib::hb_face_get_upem(face.get());
  for (unsigned i = 0; i < count; i++) {
    size_t first = shaped[i].cluster;
    // Joiners have no glyph any more, and go with the letter before them.
    while (first > begin && first + 1 < end && text[first] >= 0x200B && text[first] <= 0x200D) first++;
    glyphs.push_back(
        {shaped[i].codepoint, first, places[i].x_advance / em, {places[i].x_offset / em, places[i].y_offset / em}});
  }
}

uint32_t Shaper::VerticalForm(char32_t character, uint32_t glyph) {
  return WithBody([&](Body& body) {
    hb_buffer_t* const buffer = body.buffer.get();
    hb_codepoint_t const text = character;
    lib::hb_buffer_clear_contents(buffer);
    lib::hb_buffer_add_codepoints(buffer, &text, 1, 0, 1);
    // With this direction the library applies the font's rules for vertical forms. More than one
    // glyph, or glyph 0, is no usable form, and the caller's glyph stays.
    lib::hb_buffer_set_direction(buffer, HB_DIRECTION_TTB);
    lib::hb_buffer_guess_segment_properties(buffer);
    lib::hb_shape(body.font.get(), buffer, nullptr, 0);
    unsigned count;
    hb_glyph_info_t const* const shaped = lib::hb_buffer_get_glyph_infos(buffer, &count);
    return count == 1 && shaped->codepoint ? shaped->codepoint : glyph;
  });
}
