/*
 * Marks text with quads, as highlights or underlines, and finds the text that lies under them.
 * SetQuads writes the corners together with the rectangle around them, and GetQuads reads them
 * back and puts the corners of each quad in one order, which the other methods rely on. To find
 * text, MarkedArea measures how much of a word's or letter's quad lies in a marked one;
 * GetAnnotatedText picks letters this way, and the underline finds the word that sets its width.
 * The highlight needs the quads alone.
 */
#include "annotations/text_markup.h"

#include <algorithm>
#include <cmath>

#include "annotations/appearance.h"
#include "content/words.h"
#include "framework/exceptions.h"

namespace {

FeatureLevels const kTextMarkup{
    {}, 1.3, "Specialized annotations (e.g., circle, square, line, etc.) cannot be set to a version below 1.3"};

// Most programs write the upper corners first and then the lower ones, the standard asks for a way around.
CQuad Sorted(CPoint const* p) {
  // Compares the directions of the first and the second pair of corners. If they agree, the points
  // are upper left, upper right, lower left, lower right already. If they are opposed, the points
  // go around, and the turn at the second one tells which way. For (0,0), (10,0), (10,5), (0,5)
  // along is -100 and turn is 50, so they start at the lower left and the fourth point becomes the
  // upper left.
  double const along = (p[1].H - p[0].H) * (p[3].H - p[2].H) + (p[1].V - p[0].V) * (p[3].V - p[2].V);
  if (along >= 0) return {p[0], p[1], p[2], p[3]};
  double const turn = (p[1].H - p[0].H) * (p[2].V - p[1].V) - (p[1].V - p[0].V) * (p[2].H - p[1].H);
  return turn > 0 ? CQuad(p[3], p[2], p[0], p[1]) : CQuad(p[0], p[1], p[3], p[2]);
}

// Hands its argument back, so that it can stand inside an expression and stop an empty list before
// Around reads the first quad.
std::vector<CQuad> const& Checked(std::vector<CQuad> const& quads) {
  if (quads.empty()) throw BadInput("Cannot set the quad list to an empty list!");
  return quads;
}

CRect Around(std::vector<CQuad> const& quads) {
  CPoint low = quads[0].TopLeft, high = low;
  for (CQuad const& quad : quads) {
    // All four corners count, since in a turned quad any of them may be the outermost.
    for (CPoint const& p : {quad.TopLeft, quad.TopRight, quad.BottomLeft, quad.BottomRight}) {
      low = {std::min(low.H, p.H), std::min(low.V, p.V)};
      high = {std::max(high.H, p.H), std::max(high.V, p.V)};
    }
  }
  return {low.H, low.V, high.H, high.V};
}

// A quad as the unit square of a space of its own.
class MarkedArea {
 public:
  // The lower left corner is the origin, and the edges to the right and upwards are the axes; the
  // upper right corner is not used. The size is signed, which does no harm, as it cancels out in
  // the divisions of CoverageOf.
  explicit MarkedArea(CQuad const& quad)
      : origin_(quad.BottomLeft),
        right_(quad.BottomRight.H - origin_.H, quad.BottomRight.V - origin_.V),
        up_(quad.TopLeft.H - origin_.H, quad.TopLeft.V - origin_.V),
        size_(right_.H * up_.V - right_.V * up_.H) {}

  // How much of another quad lies in it, from 0 to 1.
  double CoverageOf(CQuad const& quad) const {
    // Without an area there is nothing to divide by.
    if (!size_) return 0;
    double low[2] = {kFar, kFar}, high[2] = {-kFar, -kFar};
    for (CPoint const& corner : {quad.TopLeft, quad.TopRight, quad.BottomLeft, quad.BottomRight}) {
      double const h = corner.H - origin_.H, v = corner.V - origin_.V;
      // Solves for the shares of both edges that lead to the corner. With edges (10,0) and (0,5)
      // the size is 50, and a corner at (5,2.5) from the origin gets 0.5 and 0.5.
      double const place[2] = {(h * up_.V - v * up_.H) / size_, (v * right_.H - h * right_.V) / size_};
      for (int i = 0; i < 2; i++) low[i] = std::min(low[i], place[i]), high[i] = std::max(high[i], place[i]);
    }
    double coverage = 1;
    for (int i = 0; i < 2; i++) {
      double const inside = std::min(high[i], 1.0) - std::max(low[i], 0.0), whole = high[i] - low[i];
      // The shares along both axes are multiplied: a quad from 0.5 to 1.5 across and 0.2 to 0.8
      // upwards gives 0.5 * 1. One that merely touches the area gives 0; one without extent along
      // an axis counts in full there if it is not outside.
      coverage *= inside < 0 ? 0 : whole > 0 ? inside / whole : 1;
    }
    return coverage;
  }

 private:
  static constexpr double kFar = 1e9;

  // Declared before size_, whose initial value is computed from them.
  CPoint const origin_, right_, up_;
  double const size_;
};

constexpr double kMarked = 0.9;  // of a letter: programs draw their marks in boxes of different heights

// Searches the page anew at each call, so callers fetch the words once, before they go through the
// quads.
std::vector<CWord> WordsOf(CPage const& page) {
  WordFinderConfig config;
  config.noXYSort = config.preserveSpaces = 1;
  auto const document = FindDocument(RARuziv::GetPageDocument(page.GetCorePage()));
  return CWordFinder(*document, 0, &config).GetWordList(page.GetPageNumber());
}

// A word may have several quads, and any overlap with one of them is enough. It is a coarse
// choice; GetAnnotatedText still tests each letter.
bool Marks(MarkedArea const& area, CWord const& word) {
  std::vector<CQuad> const quads = word.GetQuads();
  return std::any_of(quads.begin(), quads.end(), [&](CQuad const& quad) { return area.CoverageOf(quad) > 0; });
}

}  // namespace

CTextMarkupAnnotation::CTextMarkupAnnotation(CPage const& page, char const* subtype, CColor const& color,
                                             std::vector<CQuad> const& quads, int32_t index)
    : CAnnotation(page, StringToWString(subtype), Around(Checked(quads)), index) {
  // Sets the rectangle a second time, to the same value; the base constructor needed one before
  // there was a dictionary to write quads to.
  SetQuads(quads);
  SetColor(color);
}

std::vector<CQuad> CTextMarkupAnnotation::GetQuads() const {
  std::vector<CPoint> points = ReadPoints(Qor::GetByKey(Dictionary(), "QuadPoints"));
  // Rounds up to whole quads, 5 points to 8, because Sorted reads four from each start.
  points.resize((points.size() + 3) / 4 * 4);
  std::vector<CQuad> quads;
  for (size_t i = 0; i < points.size(); i += 4) quads.push_back(Sorted(&points[i]));
  return quads;
}

void CTextMarkupAnnotation::SetQuads(std::vector<CQuad> const& quads) {
  std::vector<CPoint> points;
  for (CQuad const& quad : Checked(quads)) {
    // Upper corners first, an order that Sorted leaves as it is when the quads are read back.
    points.insert(points.end(), {quad.TopLeft, quad.TopRight, quad.BottomLeft, quad.BottomRight});
  }
  Qor::PutByKey(Dictionary(), "QuadPoints", NewPoints(Dictionary(), points));
  SetRect(Around(quads));
}

WString CTextMarkupAnnotation::GetAnnotatedText(bool separateLines) const {
  WString const lineEnd = separateLines ? u"\r\n" : u" ";
  std::vector<CWord> const words = WordsOf(GetPage());
  WString text, gap;  // the gap before what comes next
  for (CQuad const& quad : GetQuads()) {
    MarkedArea const area(quad);
    // A new quad starts a new line, whatever gap the last word left. Before the first text there
    // is no gap.
    if (!text.empty()) gap = lineEnd;
    for (CWord const& word : words) {
      if (!Marks(area, word)) continue;
      WString const letters = word.GetText();
      std::vector<CQuad> const places = word.GetCharQuads();
      WString marked;
      // The counts of letters and quads may differ; the smaller one keeps both indices valid.
      for (size_t i = 0; i < std::min(letters.size(), places.size()); i++) {
        if (area.CoverageOf(places[i]) >= kMarked) marked += letters[i];
      }
      // A word that is touched but has no letter marked well enough leaves the gap as it was.
      if (marked.empty()) continue;
      text += gap + marked;
      // Kept until another word follows, so the text does not end in a separator. No second blank
      // is added to a word that ends in one, and without an attribute the next word joins
      // directly.
      gap = Has(word.GetAttributes(), WordAttributes::LastOnLine)                            ? lineEnd
            : Has(word.GetAttributes(), WordAttributes::SpaceAfter) && marked.back() != u' ' ? u" "
                                                                                             : u"";
    }
  }
  return text;
}

FeatureLevels const* CTextMarkupAnnotation::OwnLevels() const { return &kTextMarkup; }

CHighlightAnnotation::CHighlightAnnotation(CPage const& page, int32_t index, std::vector<CQuad> const& quads)
    : CTextMarkupAnnotation(page, AnnotationSubtype::Highlight, CColor(1, 1, 0), quads, index) {}

std::unique_ptr<CForm> CHighlightAnnotation::GenerateAppearance() const {
  CGraphicState state;
  state.SetFillColor(GetColor());
  // Multiplied with the page, black letters stay black and white paper takes the color, so the
  // text remains readable.
  state.SetExtendedGraphicState(MakeEffects(*this, BlendMode::Multiply).get());
  CPath path(state);
  path.SetPaintOp(PaintOp::Fill);
  for (CQuad const& quad : GetQuads()) {
    path.MoveTo(quad.BottomLeft);
    // Goes around the quad; the stored order, upper corners and then lower ones, would cross
    // itself. All quads share one path and are filled at once, so overlapping ones do not darken
    // each other.
    for (CPoint const& corner : {quad.BottomRight, quad.TopRight, quad.TopLeft}) path.AddLine(corner);
    path.ClosePath();
  }
  return std::make_unique<CForm>(CContent(path));
}

CUnderlineAnnotation::CUnderlineAnnotation(CPage const& page, int32_t index, std::vector<CQuad> const& quads)
    : CTextMarkupAnnotation(page, AnnotationSubtype::Underline, CColor(0, 1, 0), quads, index) {}

std::unique_ptr<CForm> CUnderlineAnnotation::GenerateAppearance() const {
  std::vector<CWord> const words = WordsOf(GetPage());
  auto const effects = MakeEffects(*this);
  CContent content;
  for (CQuad const& quad : GetQuads()) {
    CGraphicState state;
    state.SetStrokeColor(GetColor());
    if (effects) state.SetExtendedGraphicState(effects.get());
    MarkedArea const area(quad);
    // The first word that the quad touches decides the width for the whole line.
    auto const word = std::find_if(words.begin(), words.end(), [&](CWord const& one) { return Marks(area, one); });
    if (word != words.end()) {
      std::vector<CStyleTransition> const styles = word->GetStyleTransitions();
      // A tenth of the font size, but at least 0.5: 12 points give 1.2, and 4 points give 0.5.
      // Without a word or a style the state keeps its own width.
      if (!styles.empty()) state.SetWidth(std::max(styles[0].Style.GetFontSize() / 10, 0.5));
    }
    // It rises by its own width, at right angles to the lower edge.
    CPoint const from = quad.BottomLeft, to = quad.BottomRight;
    double const length = std::hypot(to.H - from.H, to.V - from.V);
    double const rise = length > 0 ? state.GetWidth() / length : 0;
    // The edge turned left by a right angle and scaled to the line width. From (0,0) to (100,0)
    // with a width of 2, rise is 0.02, h is 0 and v is 2. An edge without length is not moved.
    double const h = (from.V - to.V) * rise, v = (to.H - from.H) * rise;
    CPath line(state);
    line.SetPaintOp(PaintOp::Stroke);
    line.MoveTo({from.H + h, from.V + v});
    line.AddLine({to.H + h, to.V + v});
    content.AddElement(line);
  }
  return std::make_unique<CForm>(content);
}
