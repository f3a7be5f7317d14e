#include "ocr/text_layer.h"

#include <algorithm>
#include <cmath>

#include "engine/api/kx_extras.h"
#include "framework/core_text.h"
#include "framework/exceptions.h"

namespace {

// The first that has a word counts: plain letters look like those of a book.
constexpr char16_t const* kFonts[] = {
    u"Liberation Serif",    u"Liberation Sans", u"Liberation Mono", u"Symbol",
    u"WenQuanYi Micro Hei",  // Japanese, Korean and Chinese
    u"DejaVu Sans",          // Arabic and Hebrew
    u"Noto Sans Thai",      u"ZapfDingbats",
};

CPoint operator-(CPoint const& a, CPoint const& b) { return {a.H - b.H, a.V - b.V}; }
CPoint operator*(CPoint const& a, double factor) { return {a.H * factor, a.V * factor}; }

// Where a word stands, from its first letter to behind its last one, and how high its letters are.
struct Place {
  CPoint start, right, up;

  // Programs look for words in letters that stand level, and take others apart. So what hardly leans is put straight.
  void Straighten() {
    double const most = std::min(0.35 * std::hypot(up.H, up.V), 0.2 * std::hypot(right.H, right.V));
    if (std::fabs(right.V) < most) {
      start.V += right.V / 2;
      right.V = up.H = 0;
    } else if (std::fabs(right.H) < most) {
      start.H += right.H / 2;
      right.H = up.V = 0;
    }
  }
};

// As text lies in documents.
WString FromLeftToRight(WString const& text) {
  CoreText const line(text);
  KXExtras::OrderText(line.Get());
  return line.ToWString();
}

}  // namespace

CFont const* TextLayerFonts::FontFor(WString const& text) {
  if (!areFound_) {
    for (char16_t const* name : kFonts) {
      try {
        fonts_.emplace_back(CFont(name, FontCreateFlags::EmbedOnSave));
      } catch (BadInput const&) {  // the machine does not have it
      }
    }
    areFound_ = true;
  }
  for (auto const& font : fonts_) {
    if (font->IsTextRepresentable(text)) return &*font;
  }
  return nullptr;
}

CText MakeTextLayer(OCRResult const& words, CMatrix const& toContent, VisibleArea const& area, TextLayerFonts& fonts) {
  constexpr double kLetters = 0.92, kBelowLine = 0.21;  // heights in proportion to the font size
  CTextState state;
  state.SetRenderMode(TextRenderMode::Invisible);
  auto const at = [&](OCRPoint const& point) { return CPoint(point.h, point.v).Transform(toContent); };

  CText layer;
  for (OCRWord const& word : words) {
    CPoint const topLeft = at(word.topLeft), bottomLeft = at(word.bottomLeft), bottomRight = at(word.bottomRight);
    if (!area.Has({(topLeft.H + bottomRight.H) / 2, (topLeft.V + bottomRight.V) / 2})) continue;

    WString const text = FromLeftToRight(StringToWString(word.text));
    CFont const* const font = fonts.FontFor(text);
    if (!font) continue;
    CPoint const letters = topLeft - bottomLeft, up = letters * (1 / kLetters);
    Place place = {bottomLeft - up * -kBelowLine, bottomRight - bottomLeft, up};
    if (word.baseline) {
      CPoint const start = at(word.baseline->start), below = start - bottomLeft;
      double const part = std::hypot(below.H, below.V) / std::hypot(letters.H, letters.V);
      // Whoever redacts the word must get all of its letters, above the line and below it.
      double const size = std::max((1 - part) / (kLetters - kBelowLine), part / kBelowLine);
      place = {start, at(word.baseline->end) - start, letters * size};
    }
    place.Straighten();

    // A blank behind it tells programs where it ends, however near the next one is.
    CTextRun const blank(u" ", *font, CGraphicState(), state, CMatrix());
    CTextRun run(text + u" ", *font, CGraphicState(), state, CMatrix());
    CPoint const right = place.right * (1 / (run.GetAdvance() - blank.GetAdvance()));
    CMatrix const matrix(right.H, right.V, place.up.H, place.up.V, place.start.H, place.start.V);
    double const extent = std::fabs(matrix.A * matrix.D - matrix.B * matrix.C);
    if (!std::isfinite(extent) || !extent) continue;
    run.SetMatrix(matrix);
    layer.AddRun(run);
  }
  return layer;
}
