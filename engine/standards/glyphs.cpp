#include <algorithm>
#include <cmath>

#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/font_redrawing.h"
#include "engine/objects/arrays.h"
#include "engine/standards/conforming.h"
#include "engine/syntax/lexer.h"

namespace {

double Rounded(double number) {
  constexpr double kFine = 1e4;
  return std::round(WholeWhereLarge(number) * kFine) / kFine;
}

// A glyph's procedure, which begins by saying how wide it is, and how large if it has no colors of its own.
struct Procedure {
  double width = 0;
  std::optional<Box> box;
  std::string content;

  static Procedure Read(std::string const& text) {
    Procedure procedure;
    std::vector<double> numbers;
    syntax::Lexer lexer(text);
    syntax::Token token = lexer.Next();
    for (; token.kind == syntax::TokenKind::Number; token = lexer.Next()) numbers.push_back(token.Number());
    bool const hasBox = token.text == "d1" && numbers.size() == 6;
    if (!hasBox && (token.text != "d0" || numbers.size() != 2)) {
      procedure.content = text;
      return procedure;
    }
    procedure.width = numbers[0];
    if (hasBox) procedure.box = Box::Between({numbers[2], numbers[3]}, {numbers[4], numbers[5]});
    procedure.content = text.substr(static_cast<size_t>(token.text.data() + token.text.size() - text.data()));
    return procedure;
  }

  std::string Spell(Matrix const& matrix) const {
    auto const spell = [](std::initializer_list<double> numbers) {
      std::string text;
      for (double const number : numbers) text += FormatReal(Rounded(number)) + ' ';
      return text;
    };
    std::string text = spell({width, 0});
    if (box) {
      Box const placed = box->Transformed(matrix);
      text += spell({placed.left, placed.bottom, placed.right, placed.top});
    }
    text += box ? "d1\n" : "d0\n";
    std::string const change = spell({matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f});
    return text + (change == spell({1, 0, 0, 1, 0, 0}) ? "" : change + "cm\n") + content;
  }
};

bool IsRight(Font const& font, FontCode code) {
  constexpr double kUnit = 0.001, kSame = 1e-6;
  Matrix const& matrix = font.GlyphMatrix();
  if (std::abs(matrix.a - kUnit) > kSame) return false;
  std::string const name = font.GlyphNameOf(static_cast<uint8_t>(code.value));
  QorObj const stream = font.ProcedureOf(code);
  return !IsNull(stream) && name != ".notdef" &&
         std::abs(Procedure::Read(ReadAll(*OpenStream(stream, StreamMode::Decoded))).width * kUnit -
                  font.WidthOf(code)) < kUnit / 2;
}

}  // namespace

void ConformGlyphs(QorObj dictionary, std::vector<FontCode> const& codes) {
  Ref<Font> const font = Font::Of(dictionary);
  if (std::all_of(codes.begin(), codes.end(), [&](FontCode code) { return IsRight(*font, code); })) return;

  // All that is shown is made anew, in thousandths: some readers know no other glyph space. Letters that stand on their
  // heads in it, as old TeX programs draw them, go on doing so: it tells readers where their tops are.
  QorDoc const store = GetStore(dictionary);
  bool const isMirrored = font->GlyphMatrix().d < 0;
  Matrix const matrix = font->GlyphMatrix() * Matrix::Scale(1000, isMirrored ? -1000 : 1000);
  QorObj const procedures = NewDictionary(store, Indirect::Yes);
  std::vector<CodeName> names;
  std::vector<FontCode> all = codes;
  std::optional<FontCode> const measure = MeasureOf(*font);
  auto const isMeasure = [&](FontCode code) { return code.value == measure->value; };
  if (measure && std::none_of(codes.begin(), codes.end(), isMeasure)) all.push_back(*measure);
  for (FontCode const code : all) {
    QorObj const old = font->ProcedureOf(code);
    Procedure procedure;
    if (!IsNull(old)) procedure = Procedure::Read(ReadAll(*OpenStream(old, StreamMode::Decoded)));
    procedure.width = font->WidthOf(code) * 1000;
    QorObj const entries = NewDictionary({});
    if (!IsNull(old)) PutEntry(entries, Names::Resources, GetEntry(old, Names::Resources));
    std::string name = font->GlyphNameOf(static_cast<uint8_t>(code.value));
    if (name.empty() || name == ".notdef" || HasEntry(procedures, KeyIn(procedures, name))) {
      name = "code" + std::to_string(code.value);
    }
    PutEntry(procedures, KeyIn(procedures, name), NewFlateStream(store, procedure.Spell(matrix), entries));
    names.push_back({code.value, NewName({}, name)});
  }
  std::vector<double> widths;
  for (uint32_t code = 0; code < 256; code++) {
    widths.push_back(Rounded(font->WidthOf({code, code, 1}) * 1000));
  }
  Box const box = ReadBox(GetEntry(dictionary, Names::FontBBox)).value_or(Box{0, 0, 0, 0}).Transformed(matrix);
  QorObj const encoding = NewDictionary({});
  PutEntry(encoding, Names::Type, NewName({}, Names::Encoding));
  PutEntry(encoding, Names::Differences, NewDifferences(names));
  PutEntry(dictionary, Names::Encoding, encoding);
  PutEntry(dictionary, Names::CharProcs, procedures);
  PutEntry(dictionary, Names::FontMatrix, NewFromText(isMirrored ? "[.001 0 0 -.001 0 0]" : "[.001 0 0 .001 0 0]"));
  PutEntry(dictionary, Names::FontBBox,
           NewBox({}, {Rounded(box.left), Rounded(box.bottom), Rounded(box.right), Rounded(box.top)}));
  PutEntry(dictionary, Names::FirstChar, NewInteger({}, 0));
  PutEntry(dictionary, Names::LastChar, NewInteger({}, 255));
  PutEntry(dictionary, Names::Widths, NewNumbers({}, widths));
}
