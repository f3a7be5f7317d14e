// The parts of font dictionaries, as new objects of a document.
//
//   QorObj const descriptor = NewDescriptor(store, "Arial", program.GetFacts(), FontFlags::Nonsymbolic);
//   NewProgram const program = NewProgramStream(store, EmbedForBytes(font.Program(), glyphs, IsSymbolic::No));
//   AttachProgram({font, font, descriptor}, program, "ABCDEF+Arial");
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/api/codes_text.h"
#include "engine/fonts/character_map.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/font.h"
#include "engine/objects/object.h"

// An indirect object, as PDF spells it.
QorObj NewObject(QorDoc store, std::string_view text);

QorObj NewDescriptor(QorDoc store, std::string_view name, FontProgram::Facts const& facts, FontFlags kind);

struct NewProgram {
  Atom key;  // of the descriptor's entry
  QorObj stream;
};
NewProgram NewProgramStream(QorDoc store, EmbeddedProgram const& program);

// The objects of a font. The holder is the descendant of a composite font, otherwise the font itself.
struct FontObjects {
  QorObj font, holder, descriptor;
};
void AttachProgram(FontObjects const& objects, NewProgram const& program, std::string const& name);

struct CodeWidth {
  uint32_t cid;
  int width;  // in thousandths
};
std::string SpellCidWidths(std::vector<CodeWidth> const& widths);  // "W", for widths by CID

struct CodeText {
  FontCode code;
  std::u16string_view text;
  std::u16string_view ofGlyph = {};  // if it is something else: see NewToUnicode
};

struct CodeName {
  uint32_t code;
  QorObj name;
};
// "Differences" of a simple font. Names in a row have one number: some readers take letters called "65" and "66" for
// themselves only then.
QorObj NewDifferences(std::vector<CodeName> const& names);

// Old programs write the names of East Asian fonts in the encodings of their countries.
std::string FontNameToUtf8(std::string_view name);

// They write text as that of a simple font, too, which they don't embed, and whose name is in the same encoding. The
// name of its map from codes to CIDs, such as "GBK-EUC-H"; empty for other fonts.
std::string_view MapOfSimpleFont(QorObj dictionary);

// The descendant of a composite font, from now on one that no other font uses. A simple font that has such a map
// becomes the composite one that it stands for.
QorObj OwnDescendant(QorObj dictionary);

// What people look for: the characters of codes, but the letters of ligatures, unless the file says them itself.
class SearchedText {
 public:
  explicit SearchedText(QorObj font);
  std::u16string_view Of(FontCode code) const;  // valid as long as the font
  // For a new map, in which the code may be another one. Others go on reading there what they have read before.
  CodeText ForMap(FontCode code, FontCode now) const;

 private:
  Ref<Font> const font_;
  CharacterMap::Shared const said_;
};

// Many programs give the glyphs of Indian syllables texts that are right only together, and by chance: what this
// toolkit has found out of each glyph stands beside them, where no other reader looks. Letters that no glyph has any
// more, as after a redaction, are in neither.
QorObj NewToUnicode(QorDoc store, std::vector<CodeText> const& texts);

// Maps the codes of a composite font to CIDs of the collection, which is the "CIDSystemInfo" of its descendant.
QorObj NewCMap(QorDoc store, std::vector<FontCode> const& codes, QorObj collection, bool isVertical);

// Makes the map that tells which glyph shows each CID.
QorObj NewGlyphMap(QorDoc store, std::vector<GlyphOfCid> const& glyphs);

// "ABCDEF+", the same for the same content.
std::string SubsetTag(std::string_view content);
bool HasSubsetTag(std::string_view name);
