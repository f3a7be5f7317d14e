/*
 * Reads and writes the quads of highlights and underlines, finds the page text beneath them and
 * draws both kinds. GetQuads brings the points of a file into one corner order, on which the
 * measuring and drawing code relies. MarkedArea measures how much of a letter lies in a quad,
 * MarkedWord hands out letters by that measure, and GetAnnotatedText joins them. Take uses up the
 * letters of a word, so a list of words serves one call of GetAnnotatedText; underlines only ask
 * HasLetterIn and can share a list through PageWords.
 */
#include "annotations/text_markup.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "annotations/appearance.h"
#include "content/words.h"
#include "framework/exceptions.h"

namespace {

FeatureLevels const kTextMarkup{
    {}, 1.3, "Specialized annotations (e.g., circle, square, line, etc.) cannot be set to a version below 1.3"};

// Most programs write the upper corners first and then the lower ones, the standard asks for a way around.
CQuad Sorted(CPoint const* p) {
  // The dot product of the first side and the last. Written row by row, both run the same way and
  // it is positive; on a way around, the last side runs back. For (0,0), (10,0), (10,5), (0,5) it
  // is 10 * -10 = -100.
  double const along = (p[1].H - p[0].H) * (p[3].H - p[2].H) + (p[1].V - p[0].V) * (p[3].V - p[2].V);
  if (along >= 0) return {p[0], p[1], p[2], p[3]};
  // The cross product gives the sense of the way around. Positive is counterclockwise, taken to
  // start at the bottom left: the example gives 10 * 5 = 50, so (0,5) becomes the top left. A
  // clockwise way is taken to start at the top left.
  double const turn = (p[1].H - p[0].H) * (p[2].V - p[1].V) - (p[1].V - p[0].V) * (p[2].H - p[1].H);
  return turn > 0 ? CQuad(p[3], p[2], p[0], p[1]) : CQuad(p[0], p[1], p[3], p[2]);
}

// Returns its argument so that the constructor can refuse an empty list within its initializer,
// before the base class is built.
std::vector<CQuad> const& Checked(std::vector<CQuad> const& quads) {
  if (quads.empty()) throw BadInput("Cannot set the quad list to an empty list!");
  return quads;
}

CRect Around(std::vector<CQuad> const& quads) {
  if (quads.empty()) return {};
  CPoint low = quads[0].TopLeft, high = low;
  for (CQuad const& quad : quads) {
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
  // The lower and the left edge become the axes, and size_ is their cross product, the signed
  // area. Members are set in the order of declaration, so origin_ must stay ahead of right_ and
  // up_, and these ahead of size_.
  explicit MarkedArea(CQuad const& quad)
      : box_(Around({quad})),
        origin_(quad.BottomLeft),
        right_(quad.BottomRight.H - origin_.H, quad.BottomRight.V - origin_.V),
        up_(quad.TopLeft.H - origin_.H, quad.TopLeft.V - origin_.V),
        size_(right_.H * up_.V - right_.V * up_.H) {}

  CRect const& Box() const { return box_; }  // around it

  // How much of another quad lies in it, from 0 to 1.
  double CoverageOf(CQuad const& quad) const {
    // A quad without area marks nothing; leaving here also avoids a division by zero below.
    if (!size_) return 0;
    double low[2] = {kFar, kFar}, high[2] = {-kFar, -kFar};
    for (CPoint const& corner : {quad.TopLeft, quad.TopRight, quad.BottomLeft, quad.BottomRight}) {
      double const h = corner.H - origin_.H, v = corner.V - origin_.V;
      // Solves corner = origin + a * right + b * up for a and b. Both lie between 0 and 1 inside
      // the area, for slanted text too.
      double const place[2] = {(h * up_.V - v * up_.H) / size_, (v * right_.H - h * right_.V) / size_};
      for (int i = 0; i < 2; i++) low[i] = std::min(low[i], place[i]), high[i] = std::max(high[i], place[i]);
    }
    double coverage = 1;
    for (int i = 0; i < 2; i++) {
      // For each axis, the share of the other quad that falls between 0 and 1. One reaching from
      // 0.75 to 1.25 has 0.25 of 0.5 inside, so its share is 0.5. The shares of both axes are
      // multiplied.
      double const inside = std::min(high[i], 1.0) - std::max(low[i], 0.0), whole = high[i] - low[i];
      coverage *= inside < 0 ? 0 : whole > 0 ? inside / whole : 1;
    }
    return coverage;
  }

 private:
  static constexpr double kFar = 1e9;

  CRect const box_;
  CPoint const origin_, right_, up_;
  double const size_;
};

constexpr double kMarked = 0.9;   // of a letter: programs draw their marks in boxes of different heights
constexpr double kWhole = 0.999;  // but for rounding

}  // namespace

// A word of the page, and what no mark has taken of it yet.
class MarkedWord {
 public:
  explicit MarkedWord(CWord const& word) : word_(word), quads_(word.GetQuads()), box_(Around(quads_)) {}

  struct Part {
    WString text;
    size_t start = 0, end = 0;  // letters of the word
  };
  // Its letters in the area. Each goes to the first mark that has it, so that there is never more text than on the
  // page.
  Part Take(MarkedArea const& area) {
    if (!IsIn(area)) return {};
    Read();
    // The quad of a word ends where the page or a clip cuts the word. Its letters go on.
    bool const isWhole = quads_.size() == 1 && area.CoverageOf(quads_[0]) > kWhole;
    Part marked;
    std::vector<Letter> rest;
    for (Letter const& letter : letters_) {
      if (!isWhole && area.CoverageOf(letter.quad) < kMarked) {
        rest.push_back(letter);
        continue;
      }
      if (marked.text.empty()) marked.start = letter.place;
      marked.text += letter.character;
      marked.end = letter.place + 1;
    }
    letters_ = std::move(rest);
    return marked;
  }

  bool HasLetterIn(MarkedArea const& area) {
    if (!IsIn(area)) return false;
    Read();
    return std::any_of(letters_.begin(), letters_.end(),
                       [&](Letter const& letter) { return area.CoverageOf(letter.quad) >= kMarked; });
  }

  CWord const& Get() const { return word_; }

 private:
  struct Letter {
    WString::value_type character;
    size_t place;
    CQuad quad;
  };
  // Runs once, when the first mark touches the word, so other words are spared the reading of
  // their letters. A second run would bring back letters that Take has given away.
  void Read() {
    if (std::exchange(isRead_, true)) return;
    WString const text = word_.GetText();
    std::vector<CQuad> const quads = word_.GetCharQuads();
    for (size_t i = 0; i < std::min(text.size(), quads.size()); i++) letters_.push_back({text[i], i, quads[i]});
  }
  bool IsIn(MarkedArea const& area) const {
    return area.Box().Overlaps(box_) &&
           std::any_of(quads_.begin(), quads_.end(), [&](CQuad const& quad) { return area.CoverageOf(quad) > 0; });
  }

  CWord word_;
  std::vector<CQuad> quads_;
  CRect box_;
  bool isRead_ = false;
  std::vector<Letter> letters_;
};

namespace {

WordFinderConfig MakeConfig() {
  WordFinderConfig config;
  config.preserveSpaces = 1;
  return config;
}

std::vector<MarkedWord> WordsOf(CPage const& page, WordFinderConfig config = MakeConfig()) {
  auto const document = FindDocument(RARuziv::GetPageDocument(page.GetCorePage()));
  std::vector<CWord> const words = CWordFinder(*document, 0, &config).GetWordList(page.GetPageNumber());
  return {words.begin(), words.end()};
}

}  // namespace

CTextMarkupAnnotation::CTextMarkupAnnotation(CPage const& page, char const* subtype, CColor const& color,
                                             std::vector<CQuad> const& quads, int32_t index)
    : CAnnotation(page, StringToWString(subtype), Around(Checked(quads)), index) {
  SetQuads(quads);
  SetColor(color);
}

std::vector<CQuad> CTextMarkupAnnotation::GetQuads() const {
  std::vector<CPoint> points = ReadPoints(Qor::GetByKey(Dictionary(), "QuadPoints"));
  // Rounds up to whole groups, because Sorted reads four points from each start: 6 points become
  // 8, the last two being default ones.
  points.resize((points.size() + 3) / 4 * 4);
  std::vector<CQuad> quads;
  for (size_t i = 0; i < points.size(); i += 4) quads.push_back(Sorted(&points[i]));
  return quads;
}

void CTextMarkupAnnotation::SetQuads(std::vector<CQuad> const& quads) {
  std::vector<CPoint> points;
  for (CQuad const& quad : Checked(quads)) {
    points.insert(points.end(), {quad.TopLeft, quad.TopRight, quad.BottomLeft, quad.BottomRight});
  }
  Qor::PutByKey(Dictionary(), "QuadPoints", NewPoints(Dictionary(), points));
  SetRect(Around(quads));
}

WString CTextMarkupAnnotation::GetAnnotatedText(bool separateLines) const {
  WString const lineEnd = separateLines ? u"\r\n" : u" ";
  // Read afresh for each call, because Take uses the list up. It does not grow afterwards, so the
  // pointer in last stays valid.
  std::vector<MarkedWord> words = WordsOf(GetPage());
  WString text, gap;  // the gap before what comes next
  struct {
    MarkedWord const* word = nullptr;
    size_t start = 0, end = 0;  // letters of the word
    size_t place = 0;           // in the text
  } last;
  for (CQuad const& quad : GetQuads()) {
    MarkedArea const area(quad);
    if (!text.empty()) gap = lineEnd;
    for (MarkedWord& word : words) {
      auto const [marked, start, end] = word.Take(area);
      if (marked.empty()) continue;
      // When "example" is broken after "exam", the first quad gives start 0 and end 4, and the
      // next one starts at 4. The parts join, and the line end set for the new quad is passed
      // over.
      if (last.word == &word && last.end == start) {
        // A word that is broken has a quad in each line, and those of some programs one for each letter.
        text += marked;
        last.end = end;
      } else if (last.word == &word && end == last.start) {
        // The bracket before an English word stands behind it in an Arabic line.
        text.insert(last.place, marked);
        last.start = start;
      } else {
        text += gap;
        // The place is noted after the gap and before the word, so a part inserted later lands
        // right before the word's text.
        last = {&word, start, end, text.size()};
        text += marked;
      }
      WordAttributes const attributes = word.Get().GetAttributes();
      // Only noted here and written when another part follows, so the text does not end in a gap.
      gap = Has(attributes, WordAttributes::LastOnLine)                          ? lineEnd
            : Has(attributes, WordAttributes::SpaceAfter) && text.back() != u' ' ? u" "
                                                                                 : u"";
    }
  }
  return text;
}

void CTextMarkupAnnotation::EncloseQuads() const {
  std::vector<CQuad> const quads = GetQuads();
  if (quads.empty()) return;
  CRect const rect = GetRect(), area = Around(quads);
  constexpr double kRounding = 0.5;
  // Half a unit passes on each side. If the quads begin at 100, a rectangle from 100.4 stays,
  // while one from 100.6 is replaced by the box around the quads.
  if (rect.LLx > area.LLx + kRounding || rect.LLy > area.LLy + kRounding || rect.URx < area.URx - kRounding ||
      rect.URy < area.URy - kRounding) {
    SetRect(area);
  }
}

FeatureLevels const* CTextMarkupAnnotation::OwnLevels() const { return &kTextMarkup; }

CHighlightAnnotation::CHighlightAnnotation(CPage const& page, int32_t index, std::vector<CQuad> const& quads)
    : CTextMarkupAnnotation(page, AnnotationSubtype::Highlight, CColor(1, 1, 0), quads, index) {}

std::unique_ptr<CForm> CHighlightAnnotation::GenerateAppearance() const {
  EncloseQuads();
  CGraphicState state;
  bool const hasColor = Qor::HasKey(Dictionary(), "C");
  state.SetFillColor(hasColor ? GetColor() : CColor(1, 1, 0));  // black would hide the text
  state.SetExtendedGraphicState(MakeEffects(*this, BlendMode::Multiply).get());
  CPath path(state);
  path.SetPaintOp(IsTransparent(*this) ? PaintOp::None : PaintOp::Fill);
  for (CQuad const& quad : GetQuads()) {
    path.MoveTo(quad.BottomLeft);
    // Goes around the edge; in the row order of SetQuads the outline would cross itself.
    for (CPoint const& corner : {quad.BottomRight, quad.TopRight, quad.TopLeft}) path.AddLine(corner);
    path.ClosePath();
  }
  return std::make_unique<CForm>(CContent(path));
}

CUnderlineAnnotation::CUnderlineAnnotation(CPage const& page, int32_t index, std::vector<CQuad> const& quads)
    : CTextMarkupAnnotation(page, AnnotationSubtype::Underline, CColor(0, 1, 0), quads, index) {}

// The first call reads the page, and later ones return the same list. The header only declares
// MarkedWord, which is enough for a shared_ptr, as its deleter is made here where the type is
// complete.
std::vector<MarkedWord>& PageWords::Get() {
  if (!words_) {
    WordFinderConfig config = MakeConfig();
    config.noAnnots = config.disableTaggedPdf = 1;  // such words are still known after a new mark
    words_ = std::make_shared<std::vector<MarkedWord>>(WordsOf(page_, config));
  }
  return *words_;
}

std::unique_ptr<CForm> CUnderlineAnnotation::GenerateAppearance() const {
  PageWords words(GetPage());
  return GenerateAppearance(words);
}

std::unique_ptr<CForm> CUnderlineAnnotation::GenerateAppearance(PageWords& pageWords) const {
  EncloseQuads();
  std::vector<MarkedWord>& words = pageWords.Get();
  auto const effects = MakeEffects(*this);
  CContent content;
  for (CQuad const& quad : GetQuads()) {
    CGraphicState state;
    state.SetStrokeColor(GetColor());
    if (effects) state.SetExtendedGraphicState(effects.get());
    MarkedArea const area(quad);
    auto const word = std::find_if(words.begin(), words.end(), [&](MarkedWord& one) { return one.HasLetterIn(area); });
    if (word != words.end()) {
      std::vector<CStyleTransition> const styles = word->Get().GetStyleTransitions();
      // A tenth of the font size, but at least 0.5: size 12 gives 1.2, size 4 gives 0.5. Without a
      // word or a style the width of the new state stays.
      if (!styles.empty()) state.SetWidth(std::max(styles[0].Style.GetFontSize() / 10, 0.5));
    }
    // It rises by its own width, at right angles to the lower edge.
    CPoint const from = quad.BottomLeft, to = quad.BottomRight;
    double const length = std::hypot(to.H - from.H, to.V - from.V);
    // The lower edge, turned by a right angle and scaled to the line width. From (72,100) to
    // (172,100) with width 1.2, rise is 0.012, h is 0 and v is 1.2, so the line runs at 101.2. An
    // edge without length gets no rise, which avoids a division by zero.
    double const rise = length > 0 ? state.GetWidth() / length : 0;
    double const h = (from.V - to.V) * rise, v = (to.H - from.H) * rise;
    CPath line(state);
    line.SetPaintOp(IsTransparent(*this) ? PaintOp::None : PaintOp::Stroke);
    line.MoveTo({from.H + h, from.V + v});
    line.AddLine({to.H + h, to.V + v});
    content.AddElement(line);
  }
  return std::make_unique<CForm>(content);
}
