#include "engine/redaction/marked_letters.h"

#include <utf8proc.h>

#include <algorithm>
#include <cmath>

#include "engine/base/error.h"
#include "engine/base/letters.h"
#include "engine/editing/element.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"
#include "engine/redaction/redacted_words.h"

namespace {

constexpr double kEdge = 0.02;  // ems

// Whoever marks a word of usual size does not mean a stamp across the page: its letters are much larger, or turned, and
// most of them stays readable.
bool IsOfStamp(Polygon const& letter, double hidden, ConvexPart const& mark) {
  constexpr double kThinnest = 5;   // points: less is no line of text, but may be a single letter
  constexpr double kNarrowest = 6;  // times that such a letter is higher than wide, at the most
  constexpr double kTurned = 0.17;  // the sine times the cosine of 10 degrees
  Polygon const& corners = mark.Corners();
  Point const side = corners[1] - corners[0], next = corners[2] - corners[1], along = letter[1] - letter[0],
              up = letter[2] - letter[1];
  double const length = std::hypot(side.x, side.y), other = std::hypot(next.x, next.y),
               shorter = std::min(length, other), longer = std::max(length, other),
               height = shorter > kThinnest || longer > kNarrowest * shorter ? shorter : longer,
               size = length * std::hypot(along.x, along.y), sine = (side.x * along.y - side.y * along.x) / size,
               cosine = (side.x * along.x + side.y * along.y) / size;
  bool const isTurned = std::abs(sine * cosine) > kTurned;
  double const mostHidden = isTurned ? 0.5 : 0.15, times = isTurned ? 1.5 : 4;
  return hidden < mostHidden && height > kThinnest && std::hypot(up.x, up.y) > times * height;
}

// Vowels and the like of Indian scripts, which are drawn above or below the letters beside them.
bool IsSign(std::u16string_view text) {
  utf8proc_category_t const category = text.empty() ? UTF8PROC_CATEGORY_CN : utf8proc_category(text.back());
  return category == UTF8PROC_CATEGORY_MN || category == UTF8PROC_CATEGORY_MC;
}

// The same without its slant. Marks of words stand upright, around the places of letters on their base line.
Matrix WithoutSlant(Matrix const& glyph) {
  double const square = glyph.a * glyph.a + glyph.b * glyph.b;
  if (!(square > 0)) return glyph;
  double const slant = (glyph.a * glyph.c + glyph.b * glyph.d) / square;
  return {glyph.a, glyph.b, glyph.c - slant * glyph.a, glyph.d - slant * glyph.b, glyph.e, glyph.f};
}

}  // namespace

Box const& MarkedLetters::InkOf(Font const& font, FontCode code) {
  auto const [known, isNew] = inks_.try_emplace({&font, code.value}, Box::Empty());
  if (!isNew) return known->second;
  if (font.Type() != FontKind::Type3) {
    Path const* const outline = font.OutlineOf(font.GlyphOf(code));
    if (outline) known->second = Bounds(*outline, Matrix::Scale(font.StretchOf(code), 1));
  } else if (QorObj const glyph = font.ProcedureOf(code); TypeOf(glyph) == ObjectType::Stream) {
    ContentSource source = ContentSource::OfStream(glyph);
    if (QorObj const resources = font.GlyphResources(); !IsNull(resources)) source.resources = resources;
    Box const ink = ElementList::Read(document_, std::move(source))->Bounds();
    if (!ink.IsEmpty()) known->second = ink.Transformed(font.GlyphMatrix());
  }
  return known->second;
}

bool MarkedLetters::AreIn(RedactedArea const& area, RedactedArea const& lines, Font const& font, FontCode code,
                          Matrix const& placed) {
  Font::Measures const& measures = font.GetMeasures();
  Matrix const upright = font.UprightBefore(placed), glyph = upright * placed, straight = WithoutSlant(glyph);
  Box const& own = InkOf(font, code);
  Box const ink = own.IsEmpty() ? own : own.Transformed(upright);  // which undoes itself
  double const width = SeenWidthOf(font, code);
  // Where every line has its letters, whatever this one draws.
  double const high = font.Type() == FontKind::Type3 ? measures.ascent : 0.7, low = high * 0.65;
  // What draws far beside its place is no letter, but may be a word or a picture.
  constexpr double kFar = 0.5, kOverOthers = 2;
  Box usual = Box{0, measures.descent, width, measures.ascent}.Grown(kFar);
  if (IsSign(font.TextOf(code))) usual.left -= kOverOthers, usual.right += kOverOthers;
  bool const isLetter = usual.Contains({ink.left, ink.bottom}) && usual.Contains({ink.right, ink.top});

  // Along the line. Closely set letters reach into the blanks beside each other, but an accent may stand at a word's
  // edge.
  double const most = width / 4, edge = width == 0 && !ink.IsEmpty() ? -kEdge : width * 0.08;
  Limits body{edge, width - edge};
  if (!ink.IsEmpty() && width > 0) {
    body.low += std::clamp(ink.left, 0.0, most);
    body.high -= std::clamp(width - ink.right, 0.0, most);
  }

  Polygon const drawn = ink.IsEmpty() ? Polygon() : PolygonAround(ink, glyph);
  Box around = BoundsOf(PolygonAround(Box{0, 0, width, high}.Grown(kEdge), straight));
  for (Point const corner : drawn) around.Add(corner);

  std::vector<ConvexPart const*> const parts = area.PartsIn(around);
  double hidden = 0;
  for (ConvexPart const* const part : parts) {
    hidden += drawn.empty() ? 1 : std::max(part->ShareOf(drawn), part->ShareOf(PolygonAround(ink, straight)));
  }
  return std::any_of(parts.begin(), parts.end(), [&](ConvexPart const* found) {
    ConvexPart const& part = *found;
    ConvexPart const& line = lines.Parts()[found - area.Parts().data()];
    if (isLetter && !drawn.empty() && IsOfStamp(drawn, hidden, part)) return false;
    auto const touchesBody = [&](double bottom, double top) {
      constexpr double kOfLetter = 0.25, kOfPart = 0.35;
      double const beyond = std::min((top - bottom) * kOfLetter, line.Along(straight.Direction({0, 1})) * kOfPart);
      return line.Touches(PolygonAround({body.low, bottom + beyond, body.high, top - beyond}, straight));
    };
    if (touchesBody(0, ink.IsEmpty() ? high : low)) return true;
    if (ink.IsEmpty()) return false;
    if (!isLetter) return part.Touches(drawn);
    // An apostrophe reaches into the line above no farther than an "l".
    return touchesBody(std::min(ink.bottom, 0.0), std::max(ink.top, low)) || part.ShareOf(drawn) > 0.5;
  });
}

namespace {

// Where every letter of a line has something, and those of the lines beside it have nothing.
Polygon MiddleOf(Polygon const& quad) {
  auto const inside = [&](int from, int to) { return quad[from] + (quad[to] - quad[from]) * 0.25; };
  return {inside(0, 3), inside(1, 2), inside(2, 1), inside(3, 0)};
}

// Without its ends, too: words that were recognised in a scan often reach a little over each other.
Polygon HeartOf(Polygon const& quad) {
  Polygon const middle = MiddleOf(quad);
  auto const inside = [&](int from, int to) { return middle[from] + (middle[to] - middle[from]) * 0.25; };
  return {inside(0, 1), inside(1, 0), inside(2, 3), inside(3, 2)};
}

Polygon CornersOf(Quad const& quad) { return {quad.topLeft, quad.topRight, quad.bottomRight, quad.bottomLeft}; }

}  // namespace

std::u16string TextIn(PageWords const& page, RedactedArea const& area) {
  std::u16string text;
  for (Word const& word : page.words) {
    for (uint32_t i = 0; i < word.end - word.begin; i++) {
      if (area.Touches(MiddleOf(CornersOf(page.QuadOf(word, i))))) text += page.TextOf(word)[i];
    }
    if (!text.empty() && text.back() != u' ') text += u' ';
  }
  return text;
}

std::u16string TextBeside(PageWords const& page, RedactedArea const& area) {
  std::u16string text;
  for (Word const& word : page.words) {
    bool isTouched = false;
    for (uint32_t i = 0; i < word.end - word.begin && !isTouched; i++) {
      isTouched = area.Touches(MiddleOf(CornersOf(page.QuadOf(word, i))));
    }
    if (!isTouched) text.append(page.TextOf(word)) += u' ';
  }
  return text;
}

RedactedArea LinesIn(PageWords const& page, RedactedArea const& area) {
  constexpr double kSame = 0.05;  // points
  std::vector<Polygon> lines;
  for (ConvexPart const& part : area.Parts()) lines.push_back(part.Corners());
  for (Word const& word : page.words) {
    for (Quad const& quad : page.QuadsOf(word)) {
      Polygon const corners = CornersOf(quad);
      Box const bounds = BoundsOf(corners);
      for (ConvexPart const* const part : area.PartsIn(bounds)) {
        auto const isCorner = [&](Point corner) {
          return std::any_of(corners.begin(), corners.end(), [corner](Point other) {
            return std::hypot(corner.x - other.x, corner.y - other.y) < kSame;
          });
        };
        if (!std::all_of(part->Corners().begin(), part->Corners().end(), isCorner)) continue;
        Point const up = quad.topLeft - quad.bottomLeft;
        double const height = std::hypot(up.x, up.y);
        double below = height;  // the lowest base line
        for (uint32_t i = word.begin; i < word.end; i++) {
          Glyph const& glyph = page.page.glyphs[page.places[i].glyph];
          Direction const& direction = page.page.directions[page.page.looks[glyph.look].direction];
          double const base = glyph.base - direction.Up(quad.bottomLeft);
          if (base > 0) below = std::min(below, base);
        }
        if (!(below < height / 2)) continue;
        Point const rise = up * (below / height);
        lines[part - area.Parts().data()] = {quad.topLeft, quad.topRight, quad.bottomRight + rise,
                                             quad.bottomLeft + rise};
      }
    }
  }
  return RedactedArea(lines, area.Inch72());
}

PageWords AllWordsOf(Document& document, QorObj page) {
  constexpr double kFar = 1e6;
  WordOptions options;
  options.noAnnots = true;
  return FindWords(document, page, options, {-kFar, -kFar, kFar, kFar});
}

namespace {

// What nobody sees of texts that an edge cuts off, where the area has what is seen of their words, or most of what is
// seen of their lines, or through the same window. The procedures say whether a letter is seen and what through:
// (uint32_t unit, Polygon const& quad) and (uint32_t unit), the unit in the page's text.
template <class IsSeen, class WindowOf>
RedactedArea HiddenTexts(PageWords const& page, RedactedArea const& area, IsSeen isSeen, WindowOf windowOf) {
  struct Letter {
    Polygon quad;
    bool isSeen;
  };
  std::vector<Polygon> hidden;
  auto const addEnds = [&](auto letter, auto end) {
    bool goesOn = false;
    for (; letter != end; ++letter) {
      if (letter->isSeen) {
        goesOn = area.Touches(MiddleOf(letter->quad));
      } else if (goesOn) {
        hidden.push_back(letter->quad);
      }
    }
  };
  using Text = std::pair<PageGlyphs::Window const*, int>;  // a line of it; 0: all
  std::map<Text, int> lost;                                // of its letters that are seen, without as many that stay
  struct HiddenLetter {
    Text text;
    uint32_t unit;
    Polygon quad;
  };
  std::vector<HiddenLetter> others;
  int line = 1;
  for (Word const& word : page.words) {
    std::vector<Letter> letters;
    for (uint32_t i = 0; i < word.end - word.begin; i++) {
      Polygon quad = CornersOf(page.QuadOf(word, i));
      bool const isLetterSeen = isSeen(word.begin + i, quad);
      Text const text{windowOf(word.begin + i), line};
      if (isLetterSeen) {
        int const change = area.Touches(MiddleOf(quad)) ? 1 : -1;
        lost[text] += change;
        lost[{text.first, 0}] += change;
      } else {
        others.push_back({text, word.begin + i, quad});
      }
      letters.push_back({std::move(quad), isLetterSeen});
    }
    line += word.isLastOnLine;
    if (std::all_of(letters.begin(), letters.end(), [](Letter const& letter) { return letter.isSeen; })) continue;
    addEnds(letters.begin(), letters.end());
    addEnds(letters.rbegin(), letters.rend());
  }
  HiddenLetter const* last = nullptr;
  for (HiddenLetter const& letter : others) {
    auto const& [text, unit, quad] = letter;
    if (lost[text] <= 0 && lost[{text.first, 0}] <= 0) continue;
    hidden.push_back(quad);
    bool const goesOn = last && last->text == text && last->unit + 1 == unit;  // blanks would tell how long words were
    if (goesOn) hidden.push_back({last->quad[1], quad[0], quad[3], last->quad[2]});
    last = &letter;
  }
  return RedactedArea(hidden, area.Inch72());
}

}  // namespace

RedactedArea TextsOffPage(PageWords const& page, Box const& seen, RedactedArea const& area) {
  RedactedArea const visible({PolygonAround(seen)}, area.Inch72());
  return HiddenTexts(
      page, area, [&](uint32_t, Polygon const& quad) { return visible.Touches(quad); },
      [](uint32_t) { return nullptr; });
}

RedactedArea CutOffTexts(PageWords const& page, RedactedArea const& area) {
  return HiddenTexts(
      page, area, [&](uint32_t unit, Polygon const&) { return !page.page.glyphs[page.places[unit].glyph].isCutOff; },
      [&](uint32_t unit) { return &page.page.WindowOf(page.places[unit].glyph); });
}

RedactedArea WordsAround(PageWords const& page, RedactedArea const& area, RedactedArea const& lines) {
  constexpr uint32_t kSyllables = 2;  // on either side, where no blanks tell how far a word goes
  auto const hasLetter = [&](Polygon const& letter) {
    std::vector<ConvexPart const*> const parts = area.PartsIn(BoundsOf(letter));
    return std::any_of(parts.begin(), parts.end(), [&](ConvexPart const* part) {
      bool const isOfWord = lines.Parts()[part - area.Parts().data()].Bounds() != part->Bounds();
      // Lines of scans often lie closer than the places of their words are high. Of a flat letter, it is 0.
      double const share = isOfWord ? part->ShareOf(letter) : 0;
      return share > 0 ? share > 0.3 : part->Touches(letter);
    });
  };
  std::vector<Polygon> found;
  for (Word const& word : page.words) {
    std::u16string_view const text = page.TextOf(word);
    std::vector<Polygon> letters;
    for (uint32_t i = 0; i < text.size(); i++) letters.push_back(MiddleOf(CornersOf(page.QuadOf(word, i))));
    size_t end = 0;  // of those that are found
    for (size_t i = 0; i < text.size(); i++) {
      if (!hasLetter(HeartOf(CornersOf(page.QuadOf(word, i))))) continue;
      size_t const reach = IsSyllable(text[i]) ? kSyllables : text.size();
      size_t const begin = std::max(end, i - std::min(i, reach));
      end = std::max(end, std::min(i + reach + 1, text.size()));
      found.insert(found.end(), letters.begin() + begin, letters.begin() + end);
    }
  }
  return RedactedArea(found, area.Inch72());
}

RedactedArea OutlinesOfLetters(PageWords const& page, RedactedArea const& area) {
  constexpr double kBeyond = 0.25;  // of its height: accents, swashes and shadows
  std::vector<Polygon> found;
  for (Word const& word : page.words) {
    for (uint32_t i = 0; i < word.end - word.begin; i++) {
      Quad const quad = page.QuadOf(word, i);
      if (!area.Touches(MiddleOf(CornersOf(quad)))) continue;
      Point const up = (quad.topLeft - quad.bottomLeft) * kBeyond, along{up.y, -up.x};
      found.push_back({quad.topLeft + up - along, quad.topRight + up + along, quad.bottomRight - up + along,
                       quad.bottomLeft - up - along});
    }
  }
  return RedactedArea(found, area.Inch72());
}

RedactedArea PlacesOfDrawnWords(PageWords const& page, RedactedArea const& area) {
  constexpr double kWider = 0.35, kHigher = 0.25;
  std::vector<Polygon> found;
  for (Word const& word : page.words) {
    if (!Has(page.AttributesOf(word), WordAttributes::Invisible)) continue;
    bool isWhole = true;
    for (uint32_t i = 0; i < word.end - word.begin && isWhole; i++) {
      isWhole = area.Touches(MiddleOf(CornersOf(page.QuadOf(word, i))));
    }
    if (!isWhole) continue;
    Quad const quad = page.QuadsOf(word)[0];
    Point const along = quad.bottomRight - quad.bottomLeft, up = quad.topLeft - quad.bottomLeft;
    std::optional<Matrix> const toWord =
        Matrix{along.x, along.y, up.x, up.y, quad.bottomLeft.x, quad.bottomLeft.y}.Inverse();
    if (!toWord) continue;
    double end = 1 + kWider;
    if (&word != &page.words.back()) {  // the next one in the line
      Quad const next = page.QuadOf((&word)[1], 0);
      Point const start = (*toWord)((next.bottomLeft + next.topLeft) * 0.5);
      if (start.x > 0.5 && start.y > 0 && start.y < 1) end = std::min(end, start.x);
    }
    Point const below = up * -kHigher, above = up * (1 + kHigher), last = along * end, first = along * -0.02;
    Point const corner = quad.bottomLeft;
    found.push_back({corner + above + first, corner + above + last, corner + below + last, corner + below + first});
  }
  return RedactedArea(found, area.Inch72());
}

namespace {

// How far a word reaches in a direction from a place in its line. Nothing for those of other lines.
std::optional<Limits> ReachOf(PageWords const& page, Word const& word, Point from, Point along, double height) {
  Limits reach{HUGE_VAL, -HUGE_VAL};
  for (Quad const& quad : page.QuadsOf(word)) {
    Point const middle = (quad.topLeft + quad.topRight + quad.bottomLeft + quad.bottomRight) * 0.25 - from;
    if (std::abs(along.x * middle.y - along.y * middle.x) > height / 2) continue;
    for (Point const corner : CornersOf(quad)) {
      double const place = along.x * (corner.x - from.x) + along.y * (corner.y - from.y);
      reach = {std::min(reach.low, place), std::max(reach.high, place)};
    }
  }
  if (reach.low > reach.high) return {};
  return reach;
}

// Adds the ends of a word to the parts that have letters there, unless the next word has some there, too.
void AddEnds(PageWords const& page, Word const& word, RedactedArea const& area, std::vector<TextInPart>& texts) {
  constexpr double kFar = 1.5, kFarthest = 6, kLetters = 2, kOneLine = 2;  // in heights, but for the letters
  std::vector<Quad> const quads = page.QuadsOf(word);
  std::u16string_view const text = page.TextOf(word);
  double const digits = double(std::count_if(text.begin(), text.end(), IsDigit)) / quads.size();
  for (Quad const& quad : quads) {
    Point const left = (quad.topLeft + quad.bottomLeft) * 0.5, right = (quad.topRight + quad.bottomRight) * 0.5,
                up = quad.topLeft - quad.bottomLeft;
    double const length = std::hypot(right.x - left.x, right.y - left.y), height = std::hypot(up.x, up.y),
                 letter = length * double(quads.size()) / (word.end - word.begin);
    std::vector<ConvexPart const*> const parts = area.PartsIn(BoundsOf(CornersOf(quad)));
    if (parts.empty() || !(length > 0) || !(height > 0)) continue;
    for (bool const isRight : {false, true}) {
      Point const at = isRight ? right : left, out = (right - left) * ((isRight ? 1 : -1) / length);
      double next = kFar * height, beyond = next;  // where the neighbour begins, and what of it is looked at
      double farthest = kFarthest * height;
      for (int const step : {-1, 1}) {
        if (&word == (step > 0 ? &page.words.back() : &page.words.front())) continue;
        std::optional<Limits> const reach = ReachOf(page, (&word)[step], at, out, height);
        if (!reach || reach->low + reach->high <= 0) continue;
        farthest = std::min(farthest, std::max(reach->low, 0.0));
        if (reach->low >= next) continue;
        next = std::max(reach->low, 0.0);
        beyond = std::min(next + kLetters * letter, (next + reach->high) / 2);
      }
      bool const isAlone = next == beyond;
      for (ConvexPart const* const part : parts) {
        bool const isEnd = part->Contains(at - out * (letter / 2)) && part->Along(up) < kOneLine &&
                           (isAlone || !part->Contains(at + out * (next + letter / 2)));
        if (!isEnd) continue;
        texts[part - area.Parts().data()].ends.push_back({at - out * std::min(kLetters * letter, length / 2), at,
                                                          isAlone ? at : at + out * next, at + out * beyond,
                                                          at + out * farthest, digits});
      }
    }
  }
}

// Programs that recognise text often leave a gap between letters, into which the printed ones reach.
void AddGaps(PageWords const& page, RedactedArea const& area, std::vector<TextInPart>& texts) {
  constexpr double kWidest = 0.5;  // of the height
  struct Marked {
    ConvexPart const* part = nullptr;
    Polygon quad;
  } last;
  for (Word const& word : page.words) {
    bool const isRecognised = Has(page.AttributesOf(word), WordAttributes::Invisible);
    for (uint32_t i = 0; i < word.end - word.begin; i++) {
      Marked letter{nullptr, CornersOf(page.QuadOf(word, i))};
      Polygon const heart = HeartOf(letter.quad);
      for (ConvexPart const* const part : area.PartsIn(BoundsOf(heart))) {
        if (isRecognised && part->Touches(heart)) letter.part = part;
      }
      if (letter.part && last.part && letter.part != last.part) {
        auto const middle = [](Polygon const& quad, int a, int b) { return (quad[a] + quad[b]) * 0.5; };
        Point const up = letter.quad[0] - letter.quad[3], gap = middle(letter.quad, 0, 3) - middle(last.quad, 1, 2);
        if (std::hypot(gap.x, gap.y) < kWidest * std::hypot(up.x, up.y)) {
          texts[letter.part - area.Parts().data()].between.push_back(
              {last.quad[1], letter.quad[0], letter.quad[3], last.quad[2]});
        }
      }
      last = std::move(letter);
    }
  }
}

}  // namespace

std::vector<TextInPart> TextsInParts(PageWords const& page, RedactedArea const& area) {
  auto const hasCell = [](char16_t unit) {
    constexpr char16_t kHangul = 0xAC00;
    return IsSyllable(unit) && (unit < kHangul || unit > 0xD7FF);
  };
  auto const hasSignAbove = [](char16_t unit) {
    bool const isThai = unit >= 0x0E00 && unit < 0x0F00;  // or Lao
    utf8proc_category_t const category = utf8proc_category(unit);
    utf8proc_int32_t parts[4];
    return isThai || unit == u'i' || unit == u'j' ||
           ((category == UTF8PROC_CATEGORY_LU || category == UTF8PROC_CATEGORY_LL) &&
            utf8proc_decompose_char(unit, parts, 4, UTF8PROC_DECOMPOSE, nullptr) > 1);
  };
  std::vector<TextInPart> texts(area.Parts().size());
  for (Word const& word : page.words) {
    for (Quad const& quad : page.QuadsOf(word)) {
      Polygon const middle = MiddleOf(CornersOf(quad));
      Point const along = quad.bottomRight - quad.bottomLeft;
      double const length = std::hypot(along.x, along.y);
      for (ConvexPart const* const part : area.PartsIn(BoundsOf(middle))) {
        if (!part->Touches(middle)) continue;
        TextInPart& text = texts[part - area.Parts().data()];
        Point const up = quad.topLeft - quad.bottomLeft;
        if (text.height == 0 && length > 0) text.along = along * (1 / length);
        text.height = std::max(text.height, std::hypot(up.x, up.y));
        text.isRecognised = text.isRecognised || Has(page.AttributesOf(word), WordAttributes::Invisible);
        std::u16string_view const letters = page.TextOf(word);
        text.hasCells = text.hasCells || std::any_of(letters.begin(), letters.end(), hasCell);
        text.hasSignsAbove = text.hasSignsAbove || std::any_of(letters.begin(), letters.end(), hasSignAbove);
      }
    }
    AddEnds(page, word, area, texts);
  }
  AddGaps(page, area, texts);
  return texts;
}

void LetterText::Add(Font const& font, FontCode code, Matrix const& glyph, Point advance) {
  constexpr double kGap = 0.15;  // between words, in ems
  Point const start{glyph.e, glyph.f}, gap = start - end_;
  if (std::hypot(gap.x, gap.y) > kGap * std::hypot(glyph.c, glyph.d)) text_ += u' ';
  end_ = start + advance;
  Attempt([&] { text_ += font.TextOf(code); });
}
