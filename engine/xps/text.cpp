// The letters of pages as live text.
#include <cmath>
#include <optional>

#include "engine/base/error.h"
#include "engine/base/text.h"
#include "engine/content/spelling.h"
#include "engine/writing/spelling.h"
#include "engine/xps/brushes.h"
#include "engine/xps/geometry.h"
#include "engine/xps/glyphs.h"

namespace {

constexpr char kHidden[] = "3 Tr\n", kBold[] = "2 Tr\n";

// Writes the glyphs of one font one after the other, as many as possible in one go.
class TextWriter {
 public:
  TextWriter(XpsContent& content, XpsGlyphRun const& run, Font const& font)
      : content_(content), run_(run), font_(font), em_(run.GlyphSpace({}).Direction({1, 0})) {}

  void Show(uint32_t glyph, std::u16string_view text, Point place) {
    std::string const code = CodeOfGlyph(font_, glyph, text);
    std::optional<double> const gap = codes_.empty() ? std::nullopt : GapTo(place);
    if (!gap) {
      StartLine(place);
    } else if (double const thousandths = std::round(*gap * 1000); thousandths != 0) {
      EndString();
      shown_ += SpellNumber(-thousandths);
      pen_ = pen_ + em_ * (thousandths / 1000);
    }
    codes_ += code;
    allCodes_ += code;
    pen_ = pen_ + em_ * (std::round(font_.Program()->AdvanceOf(glyph) * 1000) / 1000);  // as the file will have it
  }

  void Finish() {
    if (allCodes_.empty()) return;
    EndLine();
    QorObj const font = UseFont(content_.GetDocument().Store().Handle(), font_, allCodes_);
    content_.SetFont(content_.NameOf(ResourceKind::Font, font) + ' ' + SpellNumber(run_.size) + " Tf\n");
    content_.Write("BT\n" + text_ + "ET\n");
  }

 private:
  // From the pen, in ems along the line; none for what lies beside the line.
  std::optional<double> GapTo(Point place) const {
    constexpr double kLeast = 2e-3;
    Point const way = place - pen_;
    double const square = em_.x * em_.x + em_.y * em_.y;
    if (!(square > 0) || std::abs(way.x * em_.y - way.y * em_.x) > kLeast * square) return std::nullopt;
    return (way.x * em_.x + way.y * em_.y) / square;
  }

  void StartLine(Point place) {
    EndLine();
    Matrix const space = run_.GlyphSpace({});
    for (double const part : {space.a, space.b, space.c, space.d}) text_ += SpellNumber(part / run_.size) + ' ';
    text_ += content_.Spell(place) + " Tm\n";
    pen_ = place;
  }
  void EndString() {
    if (!codes_.empty()) SpellString(codes_, false, shown_);
    codes_.clear();
  }
  void EndLine() {
    EndString();
    if (!shown_.empty()) text_ += '[' + shown_ + "]TJ\n";
    shown_.clear();
  }

  XpsContent& content_;
  XpsGlyphRun const& run_;
  Font const& font_;
  Point const em_;
  std::string codes_, shown_, text_, allCodes_;
  Point pen_;
};

// In fonts of the machine. False when they lack a character.
bool ShowSubstitutes(XpsConversion& conversion, XpsContent& content, XpsGlyphRun const& run,
                     std::vector<XpsGlyph> const& glyphs) {
  bool hasAll = true;
  XpsFont const* present = nullptr;
  std::optional<TextWriter> writer;
  for (XpsGlyph const& glyph : glyphs) {
    if (glyph.text.empty()) continue;
    char32_t const character = CharacterAt(glyph.text, 0);
    XpsFont const& substitute = conversion.fonts.Substitute(character);
    uint32_t const number = substitute.font ? substitute.program->Program().GlyphOfCharacter(character) : 0;
    hasAll = hasAll && number;
    if (!number) continue;
    if (&substitute != present) {
      if (writer) writer->Finish();
      conversion.CountElement();
      present = &substitute;
      writer.emplace(content, run, *substitute.font);
    }
    writer->Show(number, glyph.text, glyph.place);
  }
  if (writer) writer->Finish();
  return hasAll;
}

// Glyphs that a document cannot have as text: their shapes, and the characters beneath.
void ShowShapes(XpsConversion& conversion, XpsContent& content, XpsGlyphRun const& run, FontProgram const& program,
                std::vector<XpsGlyph> const& glyphs) {
  for (XpsGlyph const& glyph : glyphs) {
    Path shape;
    struct Pen {
      Path& path;
      void Move(Point p) { path.MoveTo(p); }
      void Line(Point p) { path.LineTo(p); }
      void Curve(Point p, Point q, Point end) { path.CurveTo(p, q, end); }
      void Close() { path.Close(); }
    };
    ForEachSegment(program.OutlineOf(glyph.glyph), run.GlyphSpace(glyph.place), Pen{shape});
    if (!shape.IsEmpty()) content.Write(content.Spell(shape) + (run.isBold ? "B\n" : "f\n"));
  }
  content.SetRendering(kHidden);
  ShowSubstitutes(conversion, content, run, glyphs);
}

}  // namespace

Box ShowXpsGlyphs(XpsConversion& conversion, XpsContent& content, XpsNode const& element, double opacity) {
  XpsFont const& font = conversion.fonts.Get(element.Attribute("FontUri"), element);
  FontProgram const* const program = font.program ? &font.program->Program() : nullptr;
  XpsGlyphRun const run(element, program ? *program : conversion.fonts.Substitute(U'x').program->Program(),
                        program ? XpsGlyphRun::Numbers::Count : XpsGlyphRun::Numbers::MeanNothing);
  conversion.CountParts(run.glyphs.size());
  if (!(run.size > 0) || run.glyphs.empty()) return Box::Empty();

  XpsValue const fill = element.Property("Fill");
  XpsInk const ink = fill.IsGiven() ? XpsBrush(conversion, fill).InkFor(content, run.box) : XpsInk();
  XpsInkInUse const use(content, ink, opacity);
  if (fill.IsGiven()) content.SetFill(ink.fill);
  if (run.isBold && fill.IsGiven()) {
    constexpr double kWider = 0.02;  // ems
    content.SetStroke(ink.stroke);
    content.SetLines(SpellNumber(run.size * kWider) + " w 0 J 1 j 10 M [] 0 d\n");
  }
  content.SetRendering(!fill.IsGiven() ? kHidden : run.isBold ? kBold : XpsContent::kPlainText);

  std::vector<XpsGlyph> others;
  if (font.font) {
    TextWriter writer(content, run, *font.font);
    for (XpsGlyph const& glyph : run.glyphs) {
      if (glyph.glyph && glyph.glyph < program->GlyphCount()) {
        writer.Show(glyph.glyph, glyph.text, glyph.place);
      } else {
        others.push_back(glyph);
      }
    }
    writer.Finish();
  } else {
    others = run.glyphs;
  }
  if (others.empty()) return run.box;
  if (program && fill.IsGiven()) {
    ShowShapes(conversion, content, run, *program, others);
  } else if (!ShowSubstitutes(conversion, content, run, others)) {
    Fail(EngineError::CharacterMissing, "in the font " + element.PartNamed(element.Attribute("FontUri")) +
                                            " of the XPS package, which is missing or damaged, and in all others");
  }
  return run.box;
}
