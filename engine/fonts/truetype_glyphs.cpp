/*
 * Rebuilds the tables of a TrueType font so that they hold the listed glyphs, numbered by their
 * place in the list, and behind them the parts of composite glyphs that were not listed.
 * OrderGlyphs leaves the work to Order, which reads the old tables through Glyphs, copies outlines
 * and metrics into new ones and has RenumberParts point composites at the new numbers. Extremes
 * gathers the limits then written to head, hhea and maxp. Reads outside a table throw
 * out_of_range, which becomes false.
 */
#include "engine/fonts/truetype_glyphs.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <stdexcept>
#include <string_view>

namespace {

// Places in the tables.
constexpr size_t kBox = 36, kPlacesAreLong = 50,                   // head
    kLargestAdvance = 10, kLeastBearings = 12, kMetricCount = 34,  // hhea
    kGlyphCount = 4, kMostPoints = 6, kMostContours = 8,           // maxp
    kMostPointsOfParts = 10, kMostContoursOfParts = 12, kMostParts = 28, kDepthOfParts = 30,
                 kPartsOfGlyph = 10;  // behind its number of contours and its box

uint32_t NumberAt(std::string_view bytes, size_t place, int size = 2) {
  uint32_t value = 0;
  for (int i = 0; i < size; i++) value = value << 8 | static_cast<uint8_t>(bytes.at(place + static_cast<size_t>(i)));
  return value;
}
int SignedAt(std::string_view bytes, size_t place) { return static_cast<int16_t>(NumberAt(bytes, place)); }

// Keeps just the low 16 bits, so negative values come out in two's complement and larger ones are
// cut: 65536 is stored as 0.
void SetNumber(std::string& bytes, size_t place, int64_t value) {
  bytes.at(place) = static_cast<char>(value >> 8);
  bytes.at(place + 1) = static_cast<char>(value);
}
void AddNumber(std::string& bytes, uint32_t value, int size = 2) {
  while (size--) bytes += static_cast<char>(value >> 8 * size);
}

class Glyphs {
 public:
  explicit Glyphs(GlyphTables const& tables)
      : tables_(tables),
        isLong_(NumberAt(tables.head, kPlacesAreLong)),
        metricCount_(std::max(NumberAt(tables.hhea, kMetricCount), 1u)) {}

  // loca has one entry more than there are glyphs. With an empty one this wraps to 4294967295, and
  // the first OutlineOf throws.
  uint32_t Count() const { return static_cast<uint32_t>(tables_.loca.size() / (isLong_ ? 4 : 2)) - 1; }
  std::string_view OutlineOf(uint32_t glyph) const {
    uint32_t const begin = PlaceOf(glyph), end = PlaceOf(glyph + 1);
    return std::string_view(tables_.glyf).substr(begin, std::max(begin, end) - begin);
  }
  uint32_t AdvanceOf(uint32_t glyph) const {
    return NumberAt(tables_.hmtx, size_t{std::min(glyph, metricCount_ - 1)} * 4);
  }
  int BearingOf(uint32_t glyph) const {
    // Glyphs past the last full metric have just a bearing, behind the pairs of four bytes: with 3
    // metrics, that of glyph 5 is at 3 * 4 + 2 * 2 = 16, which is (5 + 3) * 2.
    return SignedAt(tables_.hmtx, glyph < metricCount_ ? size_t{glyph} * 4 + 2 : (size_t{glyph} + metricCount_) * 2);
  }

 private:
  uint32_t PlaceOf(uint32_t glyph) const {
    return isLong_ ? NumberAt(tables_.loca, size_t{glyph} * 4, 4) : NumberAt(tables_.loca, size_t{glyph} * 2) * 2;
  }

  GlyphTables const& tables_;
  bool const isLong_;
  uint32_t const metricCount_;
};

// The glyphs that a glyph is made of get other numbers.
template <class Renumber>
void RenumberParts(std::string& outline, Renumber&& renumber) {
  constexpr uint32_t kWords = 1, kScale = 8, kMore = 32, kTwoScales = 64, kMatrix = 128;
  if (outline.empty() || SignedAt(outline, 0) >= 0) return;
  for (size_t place = kPartsOfGlyph, flags = kMore; flags & kMore;) {
    flags = NumberAt(outline, place);
    SetNumber(outline, place + 2, renumber(NumberAt(outline, place + 2)));
    // Behind flags and number come two arguments, of two bytes each with kWords, else of one, and
    // then the scale: with kWords and kMatrix the next part is 8 + 8 = 16 bytes on.
    place += flags & kWords ? 8 : 6;
    place += flags & kScale ? 2 : flags & kTwoScales ? 4 : flags & kMatrix ? 8 : 0;
  }
}

// The largest and smallest values of all glyphs, which would tell of those that are gone.
struct Extremes {
  int box[4] = {};  // with the origin, which many programs count as that of a blank
  int advance = 0, bearings[3] = {INT16_MAX, INT16_MAX, INT16_MIN};  // left, right; and the extent
  int points = 0, contours = 0;                                      // of plain outlines
  int parts = 0;                                                     // of others

  void Add(std::string_view outline, int width, int bearing) {
    advance = std::max(advance, width);
    if (outline.empty()) return;
    int sides[4];
    for (size_t i = 0; i < 4; i++) {
      sides[i] = SignedAt(outline, 2 + i * 2);
      box[i] = i < 2 ? std::min(box[i], sides[i]) : std::max(box[i], sides[i]);
    }
    // With bearing 50, a box from 20 to 520 and width 600, the extent is 550 and the right bearing
    // 50.
    int const extent = bearing + sides[2] - sides[0], count = SignedAt(outline, 0);
    bearings[0] = std::min(bearings[0], bearing);
    bearings[1] = std::min(bearings[1], width - extent);
    bearings[2] = std::max(bearings[2], extent);
    contours = std::max(contours, count);
    if (count > 0) points = std::max(points, int(NumberAt(outline, kPartsOfGlyph + size_t(count - 1) * 2)) + 1);
  }

  bool HasBoxOf(std::string const& head) const {
    for (size_t i = 0; i < 4; i++) {
      int const side = SignedAt(head, kBox + i * 2);
      if (box[i] != (i < 2 ? std::min(side, 0) : std::max(side, 0))) return false;
    }
    return true;
  }
};

void Order(GlyphTables& tables, std::vector<uint32_t>& order) {
  Glyphs const old(tables);
  Extremes before, now;
  // Only the box of `before` is used, to compare with that of head below, so the metrics are
  // passed as 0.
  for (uint32_t glyph = 0; glyph < old.Count(); glyph++) before.Add(old.OutlineOf(glyph), 0, 0);
  constexpr size_t kMostCopies = 8;  // since several codes may show the same glyph
  GlyphTables made{tables.head, tables.hhea, tables.maxp, {}, {}, {}};
  std::map<uint32_t, uint32_t> numbers;
  // A glyph listed twice gets two copies, but emplace keeps its first place, to which composites
  // then refer.
  for (size_t i = 0; i < order.size(); i++) numbers.emplace(order[i], static_cast<uint32_t>(i));
  // Parts pushed by the lambda below are reached later in this loop, so parts of parts are
  // followed too. An index stays valid when push_back moves the elements.
  for (size_t i = 0; i < order.size(); i++) {  // which grows
    uint32_t const glyph = order[i], advance = old.AdvanceOf(glyph);
    int const bearing = old.BearingOf(glyph);
    std::string outline(old.OutlineOf(glyph));
    int parts = 0;
    RenumberParts(outline, [&](uint32_t part) {
      now.parts = std::max(now.parts, ++parts);
      auto const [number, isNew] = numbers.emplace(part, static_cast<uint32_t>(order.size()));
      if (isNew) order.push_back(part);
      return number->second;
    });
    AddNumber(made.loca, static_cast<uint32_t>(made.glyf.size()), 4);
    if (made.glyf.size() > kMostCopies * tables.glyf.size()) throw std::out_of_range("glyphs that share their data");
    made.glyf += outline;
    // Pads to four bytes, 13 becoming 16. A blank glyph adds nothing, so its beginning and end in
    // loca are equal.
    made.glyf.resize((made.glyf.size() + 3) / 4 * 4);
    AddNumber(made.hmtx, advance);
    AddNumber(made.hmtx, static_cast<uint32_t>(bearing));
    now.Add(outline, static_cast<int>(advance), bearing);
  }
  AddNumber(made.loca, static_cast<uint32_t>(made.glyf.size()), 4);

  SetNumber(made.head, kPlacesAreLong, 1);
  SetNumber(made.hhea, kMetricCount, static_cast<uint32_t>(order.size()));
  SetNumber(made.maxp, kGlyphCount, static_cast<uint32_t>(order.size()));
  SetNumber(made.hhea, kLargestAdvance, now.advance);
  SetNumber(made.maxp, kMostPoints, now.points);
  SetNumber(made.maxp, kMostContours, now.contours);
  SetNumber(made.maxp, kMostParts, now.parts);
  // These may be more than there are.
  int const depth = now.parts ? std::clamp(static_cast<int>(NumberAt(tables.maxp, kDepthOfParts)), 1, 4) : 0;
  double const all = now.parts ? std::pow(now.parts, depth) : 0;
  SetNumber(made.maxp, kDepthOfParts, depth);
  // With 3 parts, depth 2 and 40 points this gives 9 * 40 = 360; the cap keeps it within two
  // bytes.
  SetNumber(made.maxp, kMostPointsOfParts, std::lround(std::min(all * now.points, 65535.0)));
  SetNumber(made.maxp, kMostContoursOfParts, std::lround(std::min(all * now.contours, 65535.0)));
  // Without outlines the bearings still hold their starting values, such as INT16_MAX.
  bool const isEmpty = made.glyf.empty();
  for (size_t i = 0; i < 3; i++) SetNumber(made.hhea, kLeastBearings + i * 2, isEmpty ? 0 : now.bearings[i]);
  // That of a whole font tells nothing. Some readers place large letters by it.
  for (size_t i = 0; i < 4 && before.HasBoxOf(tables.head); i++) {
    SetNumber(made.head, kBox + i * 2, now.box[i]);
  }
  // `old` refers to `tables`, so they are replaced last, and a throw before this leaves them as
  // they were.
  tables = std::move(made);
}

}  // namespace

bool OrderGlyphs(GlyphTables& tables, std::vector<uint32_t> glyphs) {
  constexpr size_t kMost = 0xFFFF;
  try {
    Order(tables, glyphs);
  } catch (std::out_of_range const&) {  // one end of a table, which all of them have
    return false;
  }
  // Glyph numbers are stored in 16 bits, so a longer list, parts included, is refused; `tables`
  // has been replaced by then.
  return glyphs.size() <= kMost;
}
