/*
 * Shrinks embedded font programs to the glyphs that the pages show, and makes the font
 * dictionaries agree with them. Construction groups the fonts by program stream and marks programs
 * that form fonts use. Run gathers the shown codes of all page fonts before anything is changed,
 * so that it can still refuse the whole job. Then it cuts program by program: names and lists
 * first, then the stream and its length, and last the text meanings that were lost.
 */
#include "engine/editing/cut_fonts.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/codecs/filters.h"
#include "engine/content/resource_walk.h"
#include "engine/content/shown_codes.h"
#include "engine/document/pages.h"
#include "engine/fonts/document_fonts.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/objects/object.h"

namespace {

// A composite font has its descriptor in its one descendant, the first item of the array. Other
// fonts answer themselves, and Describe tells the two kinds apart by that.
QorObj HolderOf(QorObj font) {  // of the descriptor
  QorObj const descendants = GetEntry(font, Names::DescendantFonts);
  return IsArray(descendants) ? GetItem(descendants, 0) : font;
}

// Several fonts may share a program.
struct Program {
  QorObj stream;
  std::vector<QorObj> fonts;
  bool isKept = false;
};

class Cutting {
 public:
  Cutting(Document& document, GlyphLists lists) : document_(document), lists_(lists) { Find(); }

  bool Run(std::function<void(int32_t page)> const& progress);

 private:
  void Find();
  void Add(QorObj font, bool isKept);
  void Cut(Program const& program, ShownCodes const& shown);
  void Describe(QorObj font, std::string const& tag, FontProgram const& cut, std::set<uint32_t> const& cids);

  Document& document_;
  GlyphLists const lists_;
  // By the handle of the stream, so that fonts with a common program are cut together, for the
  // codes of all.
  std::map<uint64_t, Program> programs_;
  std::vector<QorObj> fonts_;
};

void Cutting::Find() {
  ResourceWalk walk;
  walk.take = [this](ResourceKind kind, QorObj object) {
    if (kind == ResourceKind::Font) Add(object, false);
    return true;
  };
  walk.Run(document_, 0, document_.Part<Pages>().Count() - 1);
  QorObj const form = GetEntry(document_.Store().Catalog(), Names::AcroForm);
  EnumerateEntries(GetEntry(GetEntry(form, Names::DR), Names::Font), [this](QorObj, QorObj font) {
    Add(font, true);
    return true;
  });
}

// The flag is only raised, never cleared, so it does not matter whether a font is met first on a
// page or in the form. One form font keeps the program whole for all that share it.
void Cutting::Add(QorObj font, bool isKept) {
  QorObj const stream = EmbeddedProgramOf(font);
  if (IsNull(stream)) return;
  Program& program = programs_[stream.value];
  program.stream = stream;
  program.isKept |= isKept;
  if (isKept) return;
  program.fonts.push_back(font);
  fonts_.push_back(font);
}

bool Cutting::Run(std::function<void(int32_t page)> const& progress) {
  if (fonts_.empty()) return true;
  // Pages that no walk finds.
  if (HasEntry(GetEntry(document_.Store().Catalog(), Names::Names), MakeAtom("Templates"))) return false;
  ShownCodes const shown(document_, fonts_, progress);
  if (!shown.IsComplete()) return false;
  for (auto const& [handle, program] : programs_) {
    if (!program.isKept) Attempt([&, &program = program] { Cut(program, shown); });
  }
  return true;
}

// Readers differ in the order in which they try the tables of a TrueType program.
void AddOthers(Font const& font, FontCode code, std::set<std::pair<uint32_t, uint32_t>>& glyphs) {
  FontProgram const& program = *font.Program();
  std::u16string_view const text = font.TextOf(code);
  std::string const name = font.GlyphNameOf(static_cast<uint8_t>(code.value));
  // Glyphs found this way go in under their own number, beside the pair that Cut has added; 0
  // means that nothing was found. Symbol fonts often place their codes from 0xF000 on, so code
  // 0x41 is also tried as 0xF041.
  for (uint32_t const glyph :
       {program.GlyphOfTableCode(1, 0, code.value), program.GlyphOfTableCode(3, 0, code.value),
        program.GlyphOfTableCode(3, 0, 0xF000 + code.value), text.empty() ? 0 : program.GlyphOfCharacter(text[0]),
        name.empty() ? 0 : program.GlyphOfName(name), program.GlyphOfBuiltInCode(static_cast<uint8_t>(code.value))}) {
    if (glyph) glyphs.emplace(glyph, glyph);
  }
  constexpr int kNoPlatform = 0, kEncodings = 5;
  for (int encoding = 0; encoding < kEncodings; encoding++) {
    uint32_t const glyph = program.GlyphOfTableCode(kNoPlatform, encoding, code.value);
    if (glyph) glyphs.emplace(glyph, glyph);
  }
}

// What the codes of a font mean, which some fonts leave to the names and characters of their program.
class Meanings {
 public:
  // Has to run before the stream is replaced, since texts may come from glyph names or characters
  // that the cut program lacks. Codes without a text are left out.
  Meanings(QorObj dictionary, std::vector<FontCode> const& codes) : dictionary_(dictionary) {
    SearchedText const searched(dictionary);
    for (FontCode const code : codes) {
      if (!searched.Of(code).empty()) texts_.push_back(searched.ForMap(code, code));
    }
  }

  // Says them in the dictionary if the program has lost any.
  void Keep() const {
    // Otherwise the font read earlier could answer again, with the texts of the old program, and
    // no loss would show.
    Font::Forget(dictionary_);
    SearchedText const now(dictionary_);
    auto const isLost = [&now](CodeText const& one) {
      return now.Of(one.code) != (one.ofGlyph.empty() ? one.text : one.ofGlyph);
    };
    if (std::none_of(texts_.begin(), texts_.end(), isLost)) return;
    PutEntry(dictionary_, Names::ToUnicode, NewToUnicode(GetStore(dictionary_), texts_));
  }

 private:
  QorObj const dictionary_;
  Ref<Font> const font_ = Font::Of(dictionary_);  // has the texts
  std::vector<CodeText> texts_;
};

void Cutting::Cut(Program const& program, ShownCodes const& shown) {
  // Pairs, since one number can need two glyphs: cid 65 may show glyph 36, while another lookup
  // finds glyph 65, which gives {65, 36} and {65, 65}. Glyph 0 is wanted in any case.
  std::set<std::pair<uint32_t, uint32_t>> glyphs{{0, 0}};
  std::set<uint32_t> cids{0};
  FontProgram const* old = nullptr;
  bool hasDifferences = false;
  for (QorObj const dictionary : program.fonts) {
    Ref<Font> const font = Font::Of(dictionary);
    bool const isComposite = font->Type() == FontKind::Composite;
    if (!ReadProgram(program.stream)) return;  // readers that can make something of it go on doing so
    old = font->Program();
    if (!isComposite && old->IsCidKeyed()) return;  // each reader has its own idea of what its codes mean
    hasDifferences |= HasEntry(GetEntry(dictionary, Names::Encoding), Names::Differences);
    for (FontCode const code : shown.Of(dictionary)) {
      uint32_t const glyph = font->GlyphOf(code);
      if (glyph >= old->GlyphCount()) continue;
      glyphs.emplace(code.cid, glyph);
      cids.insert(code.cid);
      if (!isComposite) AddOthers(*font, code, glyphs);
    }
  }
  // Cid 0 is there from the start, so fewer than two means that no other is shown; the program
  // then stays whole.
  if (!old || cids.size() < 2) return;
  std::vector<GlyphOfCid> wanted;
  for (auto const& [cid, glyph] : glyphs) wanted.push_back({cid, glyph});
  // Differences refer to glyphs by name, so a single font that has them makes names necessary for
  // all that share the program.
  std::string const bytes = CutProgram(*old, wanted, NeedsNames(hasDifferences));
  // Both sizes are taken compressed. If the old program needs 100000 bytes, a cut one of 95000 or
  // more is given up, while nothing has been changed yet.
  if (bytes.empty() || Deflate(bytes).size() >= Deflate(old->Bytes()).size() * 0.95) return;

  std::string spelled;
  for (uint32_t const cid : cids) spelled += std::to_string(cid) + ' ';
  std::vector<Meanings> meanings;
  for (QorObj const font : program.fonts) meanings.emplace_back(font, shown.Of(font));
  std::shared_ptr<FontProgram const> const cut = FontProgram::Read(bytes);
  for (QorObj const font : program.fonts) Describe(font, SubsetTag(spelled), *cut, cids);
  ReplaceWithFlate(program.stream, bytes);
  // The glyphs of Type 1 are in the second part of their program, others have one part.
  Atom const length = MakeAtom(old->OutlineFormat() == FontProgram::Format::Type1 ? "Length2" : "Length1");
  if (HasEntry(program.stream, length)) {
    // If 50000 bytes shrink to 20000, 30000 are saved: a Length1 of 50000 becomes 20000, or in
    // Type 1 a Length2 of 45000 becomes 15000.
    auto const saved = static_cast<int32_t>(old->Bytes().size() - bytes.size());
    PutEntry(program.stream, length, NewInteger({}, GetInteger(GetEntry(program.stream, length)) - saved));
  }
  for (Meanings const& one : meanings) one.Keep();
}

// What the dictionaries say of the program.
void Cutting::Describe(QorObj font, std::string const& tag, FontProgram const& cut, std::set<uint32_t> const& cids) {
  QorObj const holder = HolderOf(font), descriptor = GetEntry(holder, Names::FontDescriptor);
  auto const mark = [&tag](QorObj dictionary, Atom key) {
    std::string_view const name = AtomText(GetName(GetEntry(dictionary, key)));
    // A name that already has a tag keeps it, so cutting again piles up no prefixes, nor does
    // marking a simple font twice, as font and as holder.
    if (!name.empty() && !HasSubsetTag(name)) PutEntry(dictionary, key, NewName({}, tag + std::string(name)));
  };
  mark(font, Names::BaseFont);
  mark(holder, Names::BaseFont);
  mark(descriptor, Names::FontName);
  bool const isComposite = holder != font,
             isType1 = !isComposite && cut.OutlineFormat() != FontProgram::Format::TrueType;
  // The old lists would still name glyphs that are gone, so they go even when no new ones are
  // wanted.
  for (Atom const key : {Names::CharSet, Names::CIDSet}) RemoveEntry(descriptor, key);
  if (lists_ == GlyphLists::Dropped) return;
  if (isType1) {
    std::string all;
    for (uint32_t glyph = 1; glyph < cut.GlyphCount(); glyph++) all += '/' + cut.NameOfGlyph(glyph);
    PutEntry(descriptor, Names::CharSet, NewString({}, all));
  } else if (isComposite) {
    // One bit for each cid, the highest bit first. Cids 0, 3 and 10 need 10 / 8 + 1 = 2 bytes,
    // 0x90 and 0x20. The set holds at least 0, so it has a last item.
    std::string bits(*cids.rbegin() / 8 + 1, '\0');
    for (uint32_t const cid : cids) bits[cid / 8] = static_cast<char>(bits[cid / 8] | 0x80 >> cid % 8);
    PutEntry(descriptor, Names::CIDSet, NewFlateStream(GetStore(descriptor), bits));
  }
}

}  // namespace

bool CutFonts(Document& document, GlyphLists lists, std::function<void(int32_t page)> const& progress) {
  return Cutting(document, lists).Run(progress);
}

QorObj EmbeddedProgramOf(QorObj font) {
  QorObj const descriptor = GetEntry(HolderOf(font), Names::FontDescriptor);
  for (Atom const key : {Names::FontFile, Names::FontFile2, Names::FontFile3}) {
    QorObj const stream = GetEntry(descriptor, key);
    if (TypeOf(stream) == ObjectType::Stream) return stream;
  }
  return {};
}
