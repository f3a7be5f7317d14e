// From codes to glyphs, and what these look like.

#include <algorithm>
#include <cmath>
#include <iterator>
#include <unordered_set>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/path_shapes.h"
#include "engine/base/text.h"
#include "engine/document/document.h"
#include "engine/document/pages.h"
#include "engine/fonts/document_fonts.h"
#include "engine/fonts/font_body.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/objects/watch.h"
#include "engine/syntax/lexer.h"

namespace {

constexpr size_t kMostProgramBytes = 1 << 28;

// Fonts with different encodings often share a program.
struct FontPrograms : DocumentPart {
  explicit FontPrograms(Document&) {}
  struct Known {
    std::weak_ptr<FontProgram const> program;
    ObjectWatch source;
  };
  std::unordered_map<uint64_t, Known> byStream;
};

}  // namespace

std::shared_ptr<FontProgram const> ReadProgram(QorObj stream) {
  auto const read = [&] {
    return FontProgram::Read(ReadAll(*OpenStream(stream, StreamMode::Decoded), kMostProgramBytes));
  };
  Document* const document = Document::Find(stream);
  if (!document) return read();
  auto& [known, source] = document->Part<FontPrograms>().byStream[stream.value];
  if (!source.HasChanged()) {
    if (auto const program = known.lock()) return program;
  }
  source = ObjectWatch(stream);
  source.Add(stream);
  std::shared_ptr<FontProgram const> const program = read();
  known = program;
  source.Accept();
  return program;
}

namespace {

char32_t FirstCharacter(std::u16string_view text) {
  if (text.empty()) return 0;
  bool const isPair = text.size() > 1 && IsHighSurrogate(text[0]) && IsLowSurrogate(text[1]);
  return isPair ? 0x10000 + ((text[0] & 0x3FF) << 10) + (text[1] & 0x3FF) : text[0];
}

constexpr int kMac = 1, kMicrosoft = 3;
constexpr int kRoman = 0, kSymbol = 0, kUnicode = 1;

// A symbolic font has its codes at the start of a block, most often U+F000.
uint32_t GlyphOfSymbol(FontProgram const& program, uint32_t code) {
  for (uint32_t const block : {0xF000, 0x0000, 0xF100, 0xF200}) {
    if (uint32_t const glyph = program.GlyphOfTableCode(kMicrosoft, kSymbol, block + code)) return glyph;
  }
  return 0;
}

// The same widths as those of the standard fonts have all glyphs of the delivered ones but these.
double StandardWidth(std::string_view font, std::string_view glyph) {
  constexpr struct {
    std::string_view glyph;
    int helvetica, helveticaBold, timesRoman, timesBold, timesItalic, timesBoldItalic;
  } kWidths[] = {
      {"periodcentered", 278, 278, 250, 250, 250, 250},
      {"macron", 333, 333, 333, 333, 333, 333},
      {"mu", 556, 611, 500, 556, 500, 576},
      {"plusminus", 584, 584, 564, 570, 675, 570},
      {"divide", 584, 584, 564, 570, 675, 570},
  };
  bool const isBold = font.find("Bold") != font.npos, isItalic = font.find("Italic") != font.npos;
  bool const isTimes = font.substr(0, 6) == "Times-", isHelvetica = font.substr(0, 9) == "Helvetica";
  for (auto const& row : kWidths) {
    if (row.glyph != glyph) continue;
    if (isHelvetica) return isBold ? row.helveticaBold : row.helvetica;
    if (isTimes && isItalic) return isBold ? row.timesBoldItalic : row.timesItalic;
    if (isTimes) return isBold ? row.timesBold : row.timesRoman;
  }
  return 0;
}

}  // namespace

// ---- Programs -------------------------------------------------------------------------------------------------------

FontProgram const* Font::Program() const {
  if (kind_ == FontKind::Type3) return nullptr;
  if (FontProgram const* const embedded = body_->EmbeddedProgram()) return embedded;
  if (!body_->substitute) body_->FindSubstitute();
  return &body_->substitute->Program();
}

bool Font::HasSubstitute() const { return kind_ != FontKind::Type3 && !body_->EmbeddedProgram(); }

FontProgram const* Font::Body::EmbeddedProgram() {
  if (!hasReadProgram) {
    Tolerance const tolerance(font.dictionary_, Damage::Accept);
    ReadEmbedded();
    hasReadProgram = true;
  }
  return embedded.get();
}

void Font::Body::ReadEmbedded() {
  QorObj const descriptor = Descriptor();
  for (Atom const key : {Names::FontFile, Names::FontFile2, Names::FontFile3}) {
    QorObj const stream = GetEntry(descriptor, key);
    if (TypeOf(stream) != ObjectType::Stream) continue;
    Attempt([&] { embedded = ReadProgram(stream); });
    if (embedded) break;
    MeetDamage(stream, Damage::Repair, "is no font program");
  }
  if (!embedded || font.kind_ != FontKind::Composite) return;
  QorObj const glyphs = GetEntry(Descendant(), Names::CIDToGIDMap);
  if (TypeOf(glyphs) != ObjectType::Stream) return;
  constexpr size_t kMostBytes = 0x20000;
  Attempt([&] { glyphsByCid = ReadAll(*OpenStream(glyphs, StreamMode::Decoded), kMostBytes); });
}

SystemFont::Wanted Font::Body::WantedFont() {
  SystemFont::Wanted wanted;
  wanted.name = font.Name();
  wanted.isFixedPitch = HasFlag(FontFlags::FixedPitch);
  wanted.isSerif = HasFlag(FontFlags::Serif);
  wanted.isSymbolic = HasFlag(FontFlags::Symbolic);
  wanted.isItalic = font.IsItalic();
  wanted.isBold = font.IsBold();
  return wanted;
}

void Font::Body::FindSubstitute() {
  Tolerance const tolerance(font.dictionary_, Damage::Accept);
  Ref<SystemFont> found = SystemFont::Find(font.Name());
  isInstalled = bool(found);
  if (found) {
    lookAlike = font.IsVertical() ? nullptr : SystemFont::LookAlike(font.Name());
    if (lookAlike) helpers = {lookAlike};
  } else {
    SystemFont::Wanted wanted = WantedFont();
    if (font.kind_ == FontKind::Composite) wanted.collection = Collection();
    found = SystemFont::Substitute(wanted);
    RecordError(font.dictionary_, EngineError::FontSubstituted);
  }
  substitute = std::move(found);  // last, so that a search that fails is made again
}

// ---- Glyphs ---------------------------------------------------------------------------------------------------------

uint32_t Font::GlyphOf(FontCode code) const {
  uint32_t& glyph = body_->glyphs[code.value].number;
  if (glyph == Body::Glyph::kNotAsked) {
    Tolerance const tolerance(dictionary_, Damage::Accept);
    glyph = body_->FindGlyph(code);
  }
  return glyph;
}

uint32_t Font::Body::FindGlyph(FontCode code) {
  if (!font.Program()) return 0;
  if (HasNoGlyph(code)) return Glyph::kNone;
  if (!embedded) return FindSubstituteGlyph(code);
  if (font.kind_ == FontKind::Composite) return FindCompositeGlyph(code);
  bool const isTrueType = embedded->OutlineFormat() == FontProgram::Format::TrueType;
  return isTrueType ? FindTrueTypeGlyph(code.value) : FindNamedGlyph(code.value);
}

uint32_t Font::Body::FindCompositeGlyph(FontCode code) {
  std::string const& map = glyphsByCid;
  if (map.empty()) return embedded->GlyphOfCid(code.cid);
  size_t const place = 2 * size_t{code.cid};
  if (place + 1 >= map.size()) return embedded->GlyphOfCid(code.cid);  // as others do
  return static_cast<uint8_t>(map[place]) << 8 | static_cast<uint8_t>(map[place + 1]);
}

uint32_t Font::Body::FindNamedGlyph(uint32_t code) {
  FontProgram const& program = *embedded;
  if (program.IsCidKeyed()) return program.GlyphOfCid(code);
  std::string_view const name = GlyphNamesByCode().byCode[code & 0xFF];
  if (name.empty()) return program.GlyphOfBuiltInCode(static_cast<uint8_t>(code));
  if (uint32_t const glyph = program.GlyphOfName(name)) return glyph;
  return ::FindGlyph(program, FirstCharacter(TextOfGlyphName(name)));
}

// Other readers take the Unicode table where the file says which characters the codes mean, or that they are letters as
// usual, and otherwise look for the codes themselves.
uint32_t Font::Body::FindTrueTypeGlyph(uint32_t code) {
  FontProgram const& program = *embedded;
  CodeNames const& names = GlyphNamesByCode();
  std::string_view const name = names.byCode[code & 0xFF];
  bool const hasSymbols = program.HasTable(kMicrosoft, kSymbol);
  bool const isSymbolic = HasFlag(FontFlags::Symbolic);
  auto const byCode = [&] {
    uint32_t const glyph = GlyphOfSymbol(program, code);
    return glyph || (names.isGiven && !isSymbolic) ? glyph : program.GlyphOfTableCode(kMac, kRoman, code);
  };
  auto const byName = [&]() -> uint32_t {
    if (name.empty()) return 0;
    if (uint32_t const glyph = ::FindGlyph(program, FirstCharacter(TextOfGlyphName(name)))) return glyph;
    GlyphNames const& mac = EncodingOf(GlyphEncoding::MacRoman);
    constexpr std::string_view kLatest = "Euro", kFormer = "currency";  // the same code
    auto const found = std::find(mac.begin(), mac.end(), name == kLatest ? kFormer : name);
    if (found != mac.end()) {
      uint32_t const glyph = program.GlyphOfTableCode(kMac, kRoman, static_cast<uint32_t>(found - mac.begin()));
      if (glyph) return glyph;
    }
    return program.GlyphOfName(name);
  };
  bool const namesFirst = names.isGiven && (!isSymbolic || (!hasSymbols && program.HasTable(kMicrosoft, kUnicode)));
  bool const isUsual = !names.isGiven && !isSymbolic && HasFlag(FontFlags::Nonsymbolic) && code < 0x80;
  uint32_t glyph = isUsual ? program.GlyphOfTableCode(kMicrosoft, kUnicode, code) : 0;
  if (!glyph) glyph = namesFirst ? byName() : byCode();
  if (!glyph) glyph = namesFirst ? byCode() : byName();
  if (!glyph && name.empty()) {
    glyph = ::FindGlyph(program, FirstCharacter(TextOfGlyphName(EncodingOf(GlyphEncoding::WinAnsi)[code & 0xFF])));
  }
  return glyph ? glyph : program.GlyphOfCharacter(code);
}

// Several codes may share a glyph, such as those of an ideograph and of the sign for a part of ideographs that looks
// the same. Few programs have all of their characters, but most have the usual one.
char32_t Font::Body::CharacterToShow(FontCode code) {
  char32_t const character = FirstCharacter(font.TextOf(code));
  if (font.kind_ != FontKind::Composite || ::FindGlyph(substitute->Program(), character)) return character;
  char32_t const usual = text->ofCollection ? FirstCharacter(text->ofCollection->TextOf(code.cid)) : 0;
  if (usual && ::FindGlyph(substitute->Program(), usual)) return usual;
  return character || !map->IsIdentity() ? character : FirstCharacter(UsualTextOf(code.cid));
}

// What the program is asked for is a text, since its numbers are not those of the original. Glyphs of fonts that help
// out have the number of that font above their own.
uint32_t Font::Body::FindSubstituteGlyph(FontCode code) {
  FontProgram const& program = substitute->Program();
  std::string_view const name =
      font.kind_ == FontKind::Composite ? std::string_view() : GlyphNamesByCode().byCode[code.value & 0xFF];
  auto const named = [name](FontProgram const& program) -> uint32_t {
    if (name.empty()) return 0;
    // Most often the glyph of the character has that name, which spares the program a table of all names.
    uint32_t const likely = program.GlyphOfCharacter(FirstCharacter(TextOfGlyphName(name)));
    return likely && program.NameOfGlyph(likely) == name ? likely : program.GlyphOfName(name);
  };
  constexpr uint32_t kOfFirstHelper = 1 << 16;
  if (uint32_t const glyph = lookAlike ? named(lookAlike->Program()) : 0) return kOfFirstHelper | glyph;
  if (uint32_t const glyph = named(program)) return glyph;
  char32_t const character = CharacterToShow(code);
  if (uint32_t const glyph = lookAlike ? ::FindGlyph(lookAlike->Program(), character) : 0) {
    return kOfFirstHelper | glyph;
  }
  if (uint32_t const glyph = ::FindGlyph(program, character)) {
    if (!font.IsVertical()) return glyph;
    if (!verticalForms) verticalForms = std::make_unique<Shaper>(program);
    return verticalForms->VerticalForm(character, glyph);
  }
  if (isInstalled && font.kind_ != FontKind::Composite) {
    if (uint32_t const glyph = GlyphOfSymbol(program, code.value)) return glyph;
  }
  if (character <= 0x20 || character == 0xFFFD) return 0;
  auto const has = [&](Ref<SystemFont> const& font) { return font->Program().GlyphOfCharacter(character) != 0; };
  auto helper = std::find_if(helpers.begin(), helpers.end(), has);
  if (helper == helpers.end()) {
    constexpr int kMostSearches = 200;  // they take time
    Ref<SystemFont> const found =
        searches++ < kMostSearches ? SystemFont::WithCharacter(character, WantedFont()) : Ref<SystemFont>();
    if (!found) return 0;
    helper = helpers.insert(helpers.end(), found);
  }
  auto const number = static_cast<uint32_t>(helper - helpers.begin()) + 1;
  return number << 16 | ((*helper)->Program().GlyphOfCharacter(character) & 0xFFFF);
}

FontProgram const* Font::ProgramOf(uint32_t glyph) const {
  FontProgram const* const program = Program();
  size_t const helper = glyph >> 16;
  return helper && helper <= body_->helpers.size() ? &body_->helpers[helper - 1]->Program() : program;
}

Path const* Font::OutlineOf(uint32_t glyph) const {
  if (glyph == Body::Glyph::kNone) return nullptr;
  Body::Outline& outline = body_->outlines[glyph];
  if (!outline.isRead) {
    FontProgram const* const program = ProgramOf(glyph);
    // A substitute's sign for a missing glyph would say something about the substitute.
    if (program && (glyph || body_->embedded)) {
      Path path = program->OutlineOf(glyph & 0xFFFF);
      if (!path.IsEmpty()) outline.path = std::make_unique<Path const>(std::move(path));
    }
    outline.isRead = true;
  }
  return outline.path.get();
}

// The font that the file names is drawn as it is: where its widths are others, the file is wrong about them.
bool Font::Body::IsOfNamedFont(uint32_t glyph) const {
  size_t const helper = glyph >> 16;
  return isInstalled && (!helper || (lookAlike && helper == 1));
}

double Font::StretchOf(FontCode code) const {
  if (kind_ == FontKind::Type3) return 1;
  uint32_t const glyph = GlyphOf(code);
  if (body_->embedded || !glyph || body_->IsOfNamedFont(glyph)) return 1;
  float& stretch = body_->glyphs[code.value].stretch;
  if (!stretch) {
    double const width = WidthOf(code), own = ProgramOf(glyph)->AdvanceOf(glyph & 0xFFFF);
    double const ratio = width > 0 && own > 0 ? width / own : 1;
    constexpr double kRounding = 0.005;  // of widths in thousandths
    constexpr double kWidest = 1.25;     // a letter has more room around it rather than getting too fat
    stretch = std::abs(ratio - 1) < kRounding ? 1 : static_cast<float>(std::clamp(ratio, 0.2, kWidest));
  }
  return stretch;
}

// For a simple font without "Widths".
double Font::Body::MeasuredWidthOf(FontCode code) {
  FontProgram const* const program = font.Program();
  if (!program) return 0;
  if (!embedded) {
    double const width = StandardWidth(font.Name(), GlyphNamesByCode().byCode[code.value & 0xFF]);
    if (width) return width / 1000;
  }
  uint32_t glyph = font.GlyphOf(code);
  // The standard fonts have a blank where nothing is said.
  if (!embedded && (!glyph || glyph == Glyph::kNone)) glyph = program->GlyphOfCharacter(' ');
  return std::round(font.ProgramOf(glyph)->AdvanceOf(glyph & 0xFFFF) * 1000) / 1000;
}

// ---- Type 3 ---------------------------------------------------------------------------------------------------------

QorObj Font::ProcedureOf(FontCode code) const {
  if (kind_ != FontKind::Type3) return {};
  std::string_view const name = body_->GlyphNamesByCode().byCode[code.value & 0xFF];
  QorObj const procedures = GetEntry(dictionary_, Names::CharProcs);
  QorObj const procedure = name.empty() ? QorObj{} : GetEntry(procedures, KeyIn(procedures, name));
  return TypeOf(procedure) == ObjectType::Stream ? procedure : QorObj{};
}

QorObj Font::GlyphResources() const { return GetEntry(dictionary_, Names::Resources); }

namespace {

// Some programs put them around all that there is, and behind it.
bool SavesOrRestores(syntax::Token const& token) { return token.text == "q" || token.text == "Q"; }

// Of a procedure that fills one path, and does nothing else but to enlarge it; empty for others.
Path ReadFilledPath(std::string_view procedure) {
  constexpr std::pair<std::string_view, PathOperator> kOperators[] = {
      {"m", PathOperator::MoveTo},   {"l", PathOperator::LineTo},   {"c", PathOperator::CurveTo},
      {"v", PathOperator::CurveToV}, {"y", PathOperator::CurveToY}, {"h", PathOperator::ClosePath},
      {"re", PathOperator::Rect},
  };
  Path path;
  Matrix change;
  std::vector<double> numbers;
  syntax::Lexer lexer(procedure);
  while (syntax::Token const token = lexer.Next()) {
    if (token.kind == syntax::TokenKind::Number) {
      numbers.push_back(token.Number());
      continue;
    }
    auto const* const found = std::find_if(std::begin(kOperators), std::end(kOperators),
                                           [&](auto const& known) { return known.first == token.text; });
    if (found != std::end(kOperators) && static_cast<int>(numbers.size()) == NumbersOf(found->second)) {
      path.operators.push_back(found->second);
      path.numbers.insert(path.numbers.end(), numbers.begin(), numbers.end());
    } else if (token.text == "f") {
      while (syntax::Token const next = lexer.Next()) {
        if (!SavesOrRestores(next)) return {};
      }
      return Transformed(path, change);
    } else if (token.text == "cm" && numbers.size() == 6 && path.IsEmpty()) {
      change = Matrix{numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]} * change;
    } else if ((token.text != "d1" && token.text != "q") || !path.IsEmpty()) {
      return {};
    }
    numbers.clear();
  }
  return {};
}

}  // namespace

Path const* Font::Body::FilledOutlineOf(FontCode code) {
  Outline& outline = outlines[code.value];
  if (!outline.isRead) {
    constexpr size_t kMostBytes = 1 << 16;
    Path path;
    QorObj const procedure = font.ProcedureOf(code);
    if (!IsNull(procedure)) {
      Attempt([&] { path = ReadFilledPath(ReadAll(*OpenStream(procedure, StreamMode::Decoded), kMostBytes)); });
    }
    if (!path.IsEmpty()) outline.path = std::make_unique<Path const>(Transformed(path, font.glyphMatrix_));
    outline.isRead = true;
  }
  return outline.path.get();
}

std::vector<Ref<Font>> Font::Body::OtherPartsOfFont() const {
  Document* const document = Document::Find(font.dictionary_);
  if (!document || font.Name().empty()) return {};
  constexpr int32_t kMostPages = 1000;
  std::vector<Ref<Font>> parts;
  std::unordered_set<uint64_t> seen{font.dictionary_.Get().value};
  auto const look = [&](QorObj, QorObj other) {
    bool const isNew = IsDictionary(other) && seen.insert(other.value).second;
    if (!isNew || GetName(GetEntry(other, Names::Subtype)) != Names::Type3) return true;
    if (Ref<Font> part = Font::Of(other); part->Name() == font.Name()) parts.push_back(std::move(part));
    return true;
  };
  Attempt([&] {
    Pages& pages = document->Part<Pages>();
    for (int32_t i = 0, count = std::min(pages.Count(), kMostPages); i < count && pages.Has(i); i++) {
      EnumerateEntries(GetEntry(pages.Attribute(pages.At(i), Names::Resources), Names::Font), look);
    }
  });
  return parts;
}
