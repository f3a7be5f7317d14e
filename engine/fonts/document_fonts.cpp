/*
 * Turns fonts into CoreFontRecords, whose measures are 16-bit thousandths of an em. A font of the
 * document is described from its dictionary, descriptor and measures; an installed one has no
 * dictionary, so its type, encoding and flags are chosen from the facts of its program. Both ways
 * start from an empty record and send their lengths through the same clamping and rounding. Two
 * further functions recognise font dictionaries and lead from a document's font to an installed
 * one.
 */
#include "engine/fonts/document_fonts.h"

#include <cmath>

#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"

namespace {

// Decodes the byte 'A' as a probe, and wants the text "A" back. Composite and Type 3 fonts are
// ruled out before anything is decoded.
bool HasLatinLetters(Font const& font) {
  return font.Type() != FontKind::Composite && font.Type() != FontKind::Type3 && font.TextOf({'A', 'A', 1}) == u"A";
}

// Clamps before it rounds, so that the cast always fits: 0.7184 gives 718, and 40 ems give 32767
// instead of a wrapped number.
int16_t Thousandths(double ems) {
  return static_cast<int16_t>(std::lround(std::clamp(ems * 1000, double{INT16_MIN}, double{INT16_MAX})));
}

}  // namespace

// A dictionary without a Type still counts if it has a BaseFont.
bool IsFontDictionary(QorObj object) {
  if (!IsDictionary(object)) return false;
  return GetName(GetEntry(object, Names::Type)) == Names::Font || HasEntry(object, Names::BaseFont);
}

CoreFontRecord Describe(Font const& font) {
  QorObj const dictionary = font.Dictionary();
  bool const isComposite = font.Type() == FontKind::Composite;
  // A composite font keeps its descriptor in its descendant, not in its own dictionary. Only the
  // first descendant is read.
  QorObj const descendant = isComposite ? GetItem(GetEntry(dictionary, Names::DescendantFonts), 0) : QorObj();
  QorObj const descriptor = GetEntry(isComposite ? descendant : dictionary, Names::FontDescriptor);
  CoreFontRecord record = {};
  record.name = KeepAtom(MakeAtom(font.Name()));
  record.type = KeepAtom(GetName(GetEntry(dictionary, Names::Subtype)));
  record.charSet = HasLatinLetters(font) ? Names::Roman : Atom::None;
  // The encoding is either a name or a dictionary that changes a base encoding; of the latter,
  // only the name of the base is recorded.
  QorObj encoding = GetEntry(dictionary, Names::Encoding);
  if (IsDictionary(encoding)) encoding = GetEntry(encoding, Names::BaseEncoding);
  record.encoding = GetName(encoding) == Atom::Empty ? Atom::None : KeepAtom(GetName(encoding));
  record.cidType = KeepAtom(GetName(GetEntry(descendant, Names::Subtype)));
  record.writingMode = font.IsVertical() ? WritingMode::Vertical : WritingMode::Horizontal;
  record.flags = FontFlags(GetInteger(GetEntry(descriptor, Names::Flags)));

  Font::Measures const& measures = font.GetMeasures();
  record.bounds = ToFixed(measures.box.Transformed(Matrix::Scale(1000, 1000)));
  record.ascent = Thousandths(measures.ascent);
  record.descent = Thousandths(measures.descent);
  record.capHeight = Thousandths(measures.capHeight);
  record.xHeight = Thousandths(measures.xHeight);
  // The angle is no length in ems: dividing it by 1000 cancels the factor in Thousandths, so -12
  // stays -12.
  record.italicAngle = Thousandths(measures.italicAngle / 1000);
  // These entries of the descriptor are in thousandths already. A StemV of 88 becomes 0.088 and
  // then 88 again, but rounded and clamped on the way.
  struct {
    Atom key;
    int16_t* value;
  } const kOthers[] = {{Names::MissingWidth, &record.missingWidth},
                       {Names::StemV, &record.stemV},
                       {Names::StemH, &record.stemH},
                       {Names::Leading, &record.leading},
                       {Names::MaxWidth, &record.maxWidth},
                       {Names::AvgWidth, &record.averageWidth}};
  for (auto const& one : kOthers) *one.value = Thousandths(GetDouble(GetEntry(descriptor, one.key)) / 1000);
  return record;
}

CoreFontRecord Describe(SystemFont const& font) {
  SystemFont::Info const& info = font.GetInfo();
  FontProgram::Facts const& facts = info.facts;
  // Vertical text needs a composite font, whatever the program is. So a vertical TrueType font
  // becomes Type0 with Identity-V and CIDFontType2.
  bool const isTrueType = info.format == FontProgram::Format::TrueType,
             isComposite = info.isCidKeyed || font.IsVertical();
  CoreFontRecord record = {};
  record.name = KeepAtom(MakeAtom(font.Name()));
  record.type = isComposite ? Names::Type0 : isTrueType ? Names::TrueType : Names::Type1;
  record.charSet = facts.isSymbolic ? Atom::None : Names::Roman;
  record.encoding = isComposite        ? MakeAtom(font.IsVertical() ? "Identity-V" : "Identity-H")
                    : facts.isSymbolic ? Atom::None
                                       : Names::WinAnsiEncoding;
  record.flags = facts.isSymbolic ? FontFlags::Symbolic : FontFlags::Nonsymbolic;
  if (facts.isFixedPitch) record.flags |= FontFlags::FixedPitch;
  if (facts.isSerif) record.flags |= FontFlags::Serif;
  if (facts.isItalic) record.flags |= FontFlags::Italic;
  if (isComposite) record.cidType = isTrueType ? Names::CIDFontType2 : Names::CIDFontType0;
  record.writingMode = font.IsVertical() ? WritingMode::Vertical : WritingMode::Horizontal;
  record.bounds = ToFixed(facts.box.Transformed(Matrix::Scale(1000, 1000)));
  // The facts are in ems, except for the angle. `missingWidth` is not among them and keeps its
  // initial value.
  struct {
    int16_t* to;
    double from;
  } const kMeasures[] = {{&record.stemV, facts.stemV},
                         {&record.stemH, facts.stemH},
                         {&record.capHeight, facts.capHeight},
                         {&record.xHeight, facts.xHeight},
                         {&record.ascent, facts.ascent},
                         {&record.descent, facts.descent},
                         {&record.leading, facts.leading},
                         {&record.maxWidth, facts.maxWidth},
                         {&record.averageWidth, facts.averageWidth},
                         {&record.italicAngle, facts.italicAngle / 1000}};
  for (auto const& one : kMeasures) *one.to = Thousandths(one.from);
  return record;
}

Ref<SystemFont> FindInstalled(Font const& font) {
  if (SystemFont* const made = SystemFontOf(font)) return made;
  return SystemFont::Find(font.Name(), font.IsVertical());
}
