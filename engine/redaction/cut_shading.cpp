#include "engine/redaction/cut_shading.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/color_space.h"
#include "engine/color/function.h"
#include "engine/color/values.h"
#include "engine/content/graphic_state.h"
#include "engine/content/mesh_data.h"
#include "engine/content/spelling.h"
#include "engine/document/containers.h"
#include "engine/objects/object.h"

namespace {

// Triangles and patches that reach into the area become smaller ones around it, with the colors that these places had.
class MeshCutter {
 public:
  MeshCutter(QorObj shading, int type, Matrix const& toPage, RedactedArea const& area)
      : type_(type),
        toPage_(toPage),
        fromPage_(toPage.Inverse()),
        area_(area),
        decode_(LimitsOf(GetEntry(shading, Names::Decode))),
        old_(BytesOf(shading, kMostData)),
        coordinateBits_(GetInteger(GetEntry(shading, Names::BitsPerCoordinate))),
        componentBits_(GetInteger(GetEntry(shading, Names::BitsPerComponent))),
        flagBits_(type == kLattice ? 0 : GetInteger(GetEntry(shading, Names::BitsPerFlag))),
        columns_(GetInteger(GetEntry(shading, Names::VerticesPerRow))),
        components_(HasEntry(shading, Names::Function)
                        ? 1
                        : ColorSpace::From(GetEntry(shading, Names::ColorSpace))->Components()) {
    auto const isWidth = [](int bits) { return bits >= 1 && bits <= 32; };
    if (!isWidth(coordinateBits_) || !isWidth(componentBits_) || flagBits_ < 0 || flagBits_ > 32 ||
        decode_.size() < size_t(components_) + 2 || (type == kLattice && columns_ < 2)) {
      Refuse("Removing a part of a malformed shading");
    }
  }

  // Whether anything had to go.
  bool Cut() {
    if (!fromPage_) return true;  // it is flat
    if (type_ >= kCoons) {
      ReadPatches();
    } else {
      type_ == kFree ? ReadTriangles() : ReadLattice();
    }
    return isCut_;
  }

  QorObj Write(QorDoc store, QorObj shading) const {
    QorObj const cut = Copy(shading, store, Indirect::Yes);
    ReplaceWithFlate(cut, new_.Data());
    auto const put = [cut](Atom key, int value) { PutEntry(cut, key, NewInteger({}, value)); };
    put(Names::ShadingType, type_ >= kCoons ? kTensor : kFree);
    put(Names::BitsPerFlag, kNewFlagBits);
    put(Names::BitsPerCoordinate, kNewCoordinateBits);
    put(Names::BitsPerComponent, kNewComponentBits);
    RemoveEntry(cut, Names::VerticesPerRow);
    return cut;
  }

  static constexpr int kFree = 4, kLattice = 5, kCoons = 6, kTensor = 7;

 private:
  static constexpr size_t kMostData = size_t{1} << 27;
  static constexpr int kNewFlagBits = 8, kNewCoordinateBits = 32, kNewComponentBits = 16;

  using Components = std::vector<double>;  // each as a part of its range
  struct Corner {
    Point place;  // on the page
    Components color;
  };
  struct Patch {
    Point points[4][4];
    std::array<Components, 4> colors;  // at the ends of the first column, then at those of the last one, backwards
  };

  // ---- Reading ------------------------------------------------------------------------------------------------------

  static double HighestOf(int bits) { return static_cast<double>((uint64_t{1} << bits) - 1); }

  Point ReadPoint() {
    double const x = old_.Take(coordinateBits_), y = old_.Take(coordinateBits_), highest = HighestOf(coordinateBits_);
    return toPage_({decode_[0].low + x / highest * (decode_[0].high - decode_[0].low),
                    decode_[1].low + y / highest * (decode_[1].high - decode_[1].low)});
  }
  Components ReadColor() {
    Components color;
    for (int i = 0; i < components_; i++) color.push_back(old_.Take(componentBits_) / HighestOf(componentBits_));
    return color;
  }
  Corner ReadCorner() {
    Corner corner{ReadPoint(), ReadColor()};
    old_.EndByte();
    return corner;
  }
  size_t BitsOf(int points, int colors) const {
    return size_t(points) * 2 * coordinateBits_ + size_t(colors) * components_ * componentBits_;
  }

  void ReadTriangles() {
    std::vector<Corner> corners;
    while (old_.Has(flagBits_ + BitsOf(1, 1))) {
      uint32_t const flag = old_.Take(flagBits_) & 3;
      if (corners.size() == 3) {
        if (flag == 0) corners.clear();
        if (flag == 1) corners.erase(corners.begin());
        if (flag > 1) corners.erase(corners.begin() + 1);
      }
      corners.push_back(ReadCorner());
      if (corners.size() == 3) AddTriangle(corners[0], corners[1], corners[2]);
    }
  }

  void ReadLattice() {
    std::vector<Corner> before;
    while (old_.Has(BitsOf(1, 1) * columns_)) {
      std::vector<Corner> row;
      for (int i = 0; i < columns_; i++) row.push_back(ReadCorner());
      for (int i = 1; i < columns_ && !before.empty(); i++) {
        AddTriangle(before[i - 1], before[i], row[i - 1]);
        AddTriangle(row[i], row[i - 1], before[i]);
      }
      before = std::move(row);
    }
  }

  void ReadPatches() {
    int const pointCount = type_ == kTensor ? 16 : 12;
    Point points[16];
    std::array<Components, 4> colors;
    for (bool isFirst = true; old_.Has(flagBits_ + 1); isFirst = false) {
      uint32_t const flag = old_.Take(flagBits_) & (isFirst ? 0 : 3);
      int const oldPoints = flag ? 4 : 0, oldColors = flag ? 2 : 0;
      if (!old_.Has(BitsOf(pointCount - oldPoints, 4 - oldColors))) break;
      if (flag) {  // one edge is that of the patch before
        Point edge[4];
        for (int i = 0; i < 4; i++) edge[i] = points[(3 * flag + i) % 12];
        std::copy(edge, edge + 4, points);
        colors = {colors[flag], colors[(flag + 1) % 4], {}, {}};
      }
      for (int i = oldPoints; i < pointCount; i++) points[i] = ReadPoint();
      for (int i = oldColors; i < 4; i++) colors[i] = ReadColor();
      old_.EndByte();
      if (type_ == kCoons) AddInnerPoints(points);
      Patch patch{{}, colors};
      for (int i = 0; i < 4; i++) {
        for (int j = 0; j < 4; j++) patch.points[i][j] = points[kPatchPoints[i][j]];
      }
      AddPatch(patch, {}, {});
    }
  }

  // ---- Cutting ------------------------------------------------------------------------------------------------------

  static Components Mix(Components const& a, Components const& b, double part) {
    Components mixed = a;
    for (size_t i = 0; i < a.size(); i++) mixed[i] += (b[i] - a[i]) * part;
    return mixed;
  }

  void AddTriangle(Corner const& a, Corner const& b, Corner const& c) {
    CountPart();
    Polygon const whole{a.place, b.place, c.place};
    if (!area_.Touches(whole)) return WriteTriangle(a, b, c);
    isCut_ = true;
    Point const ab = b.place - a.place, ac = c.place - a.place;
    double const twice = ab.x * ac.y - ab.y * ac.x;
    if (twice == 0) return;
    auto const at = [&](Point place) {
      Point const way = place - a.place;
      double const toC = (ab.x * way.y - ab.y * way.x) / twice, toB = (way.x * ac.y - way.y * ac.x) / twice;
      Components color = a.color;
      for (size_t i = 0; i < color.size(); i++) {
        color[i] += (b.color[i] - a.color[i]) * toB + (c.color[i] - a.color[i]) * toC;
      }
      return Corner{place, std::move(color)};
    };
    std::vector<Polygon> pieces{whole};
    for (ConvexPart const& part : area_.Parts()) {
      std::vector<Polygon> rest;
      for (Polygon& piece : pieces) part.AddOutside(std::move(piece), rest);
      pieces = std::move(rest);
    }
    for (Polygon const& piece : pieces) {
      for (size_t i = 2; i < piece.size(); i++) {
        CountPart();
        WriteTriangle(at(piece[0]), at(piece[i - 1]), at(piece[i]));
      }
    }
  }

  // A part of a patch, from one place to another in both directions. Places go from 0 to 1.
  struct Span {
    double from = 0, to = 1;
  };
  static Patch PartOf(Patch const& whole, Span across, Span up) {
    auto const cut = [](Point const& a, Point const& b, Point const& c, Point const& d, Span span, Point* results) {
      auto const mix = [](Point one, Point other, double part) { return one + (other - one) * part; };
      for (int i = 0; i < 4; i++) {
        double const first = i > 2 ? span.to : span.from, second = i > 1 ? span.to : span.from,
                     third = i > 0 ? span.to : span.from;
        Point const middle = mix(b, c, first);
        results[i] = mix(mix(mix(a, b, first), middle, second), mix(middle, mix(c, d, first), second), third);
      }
    };
    Point columns[4][4];
    for (int i = 0; i < 4; i++) {
      auto const& p = whole.points[i];
      cut(p[0], p[1], p[2], p[3], up, columns[i]);
    }
    Patch part;
    for (int j = 0; j < 4; j++) {
      Point row[4];
      cut(columns[0][j], columns[1][j], columns[2][j], columns[3][j], across, row);
      for (int i = 0; i < 4; i++) part.points[i][j] = row[i];
    }
    auto const& colors = whole.colors;
    auto const at = [&](double x, double y) {
      return Mix(Mix(colors[0], colors[1], y), Mix(colors[3], colors[2], y), x);
    };
    part.colors = {at(across.from, up.from), at(across.from, up.to), at(across.to, up.to), at(across.to, up.from)};
    return part;
  }

  void AddPatch(Patch const& whole, Span across, Span up) {
    constexpr double kSmall = 4;  // points: as good as flat
    CountPart();
    Patch const patch = PartOf(whole, across, up);
    auto const& p = patch.points;
    double width = 0, height = 0;
    for (int i = 0; i < 4; i++) {
      for (int j = 0; j < 3; j++) {
        Point const one = p[j + 1][i] - p[j][i], other = p[i][j + 1] - p[i][j];
        width = std::max(width, 3 * std::hypot(one.x, one.y));
        height = std::max(height, 3 * std::hypot(other.x, other.y));
      }
    }
    if (!Touches(patch)) {
      if (across.to - across.from == 1 && up.to - up.from == 1) return WritePatch(patch);
      // Readers leave gaps between patches of different sizes, unless they overlap. Beside the whole patch there may be
      // others, or nothing.
      constexpr double kOverlap = 2, kBeyond = 0.2;  // points
      auto const grown = [](Span span, double length) {
        double const size = span.to - span.from, more = size * std::min(0.25, kOverlap / length),
                     beyond = size * std::min(0.25, kBeyond / length);
        return Span{std::max(-beyond, span.from - more), std::min(1 + beyond, span.to + more)};
      };
      Patch const larger = PartOf(whole, grown(across, width), grown(up, height));
      return WritePatch(Touches(larger) ? patch : larger);
    }
    isCut_ = true;
    for (ConvexPart const& part : area_.Parts()) {
      if (std::all_of(&p[0][0], &p[0][0] + 16, [&](Point point) { return part.Contains(point); })) return;
    }
    if (!(std::max(width, height) > kSmall)) {
      AddTriangle({p[0][0], patch.colors[0]}, {p[3][0], patch.colors[3]}, {p[0][3], patch.colors[1]});
      AddTriangle({p[3][3], patch.colors[2]}, {p[0][3], patch.colors[1]}, {p[3][0], patch.colors[3]});
      return;
    }
    Span& longer = width > height ? across : up;
    Span const before = longer;
    double const middle = (before.from + before.to) / 2;
    longer = {before.from, middle};
    AddPatch(whole, across, up);
    longer = {middle, before.to};
    AddPatch(whole, across, up);
  }

  bool Touches(Patch const& patch) const {
    Point const* const points = &patch.points[0][0];
    return area_.Touches(ConvexPart(Polygon(points, points + 16)).Corners());  // it lies within
  }

  void CountPart() {
    constexpr int kMostParts = 1 << 21, kWork = 1000;
    EndIfCancelled(kWork);
    if (++parts_ > kMostParts) Refuse("Removing a part of a shading that has so many");
  }

  // ---- Writing ------------------------------------------------------------------------------------------------------

  void WritePart(double part, int bits) {
    new_.Put(static_cast<uint32_t>(std::llround(Limits().Clip(part) * HighestOf(bits))), bits);
  }
  void WritePoint(Point place) {
    Point const own = (*fromPage_)(place);
    WritePart((own.x - decode_[0].low) / (decode_[0].high - decode_[0].low), kNewCoordinateBits);
    WritePart((own.y - decode_[1].low) / (decode_[1].high - decode_[1].low), kNewCoordinateBits);
  }
  void WriteColor(Components const& color) {
    for (double const component : color) WritePart(component, kNewComponentBits);
  }

  void WritePatch(Patch const& patch) {
    Point points[16];
    for (int i = 0; i < 4; i++) {
      for (int j = 0; j < 4; j++) points[kPatchPoints[i][j]] = patch.points[i][j];
    }
    new_.Put(0, kNewFlagBits);
    for (Point const point : points) WritePoint(point);
    for (Components const& color : patch.colors) WriteColor(color);
  }

  void WriteTriangle(Corner const& a, Corner const& b, Corner const& c) {
    if (type_ < kCoons) {
      for (Corner const* const corner : {&a, &b, &c}) {
        new_.Put(0, kNewFlagBits);
        WritePoint(corner->place);
        WriteColor(corner->color);
      }
      return;
    }
    // A patch whose last column is a point.
    Patch patch{{}, {a.color, b.color, c.color, c.color}};
    for (int i = 0; i < 4; i++) {
      for (int j = 0; j < 4; j++) {
        Point const start = a.place + (b.place - a.place) * (j / 3.0);
        patch.points[i][j] = start + (c.place - start) * (i / 3.0);
      }
    }
    WritePatch(patch);
  }

  int const type_;
  Matrix const toPage_;
  std::optional<Matrix> const fromPage_;
  RedactedArea const& area_;
  std::vector<Limits> const decode_;
  MeshBits old_, new_;
  int const coordinateBits_, componentBits_, flagBits_, columns_, components_;
  int parts_ = 0;
  bool isCut_ = false;
};

// ---- Gradients ------------------------------------------------------------------------------------------------------

double Dot(Point a, Point b) { return a.x * b.x + a.y * b.y; }

// How far along its way, from 0 to 1, a gradient has got at each place.
class GradientWay {
 public:
  // Nothing for circles that do not lie within each other: colors hide others there.
  static std::optional<GradientWay> Of(QorObj gradient) {
    std::vector<double> ends = NumbersOf(GetEntry(gradient, Names::Coords));
    bool const isAxial = ends.size() == 4;
    if (!isAxial && ends.size() != 6) return {};
    if (isAxial) ends = {ends[0], ends[1], 0, ends[2], ends[3], 0};
    bool const isBackward = ends[2] > ends[5];
    if (isBackward) std::rotate(ends.begin(), ends.begin() + 3, ends.end());
    GradientWay const way{
        {ends[0], ends[1]}, Point{ends[3], ends[4]} - Point{ends[0], ends[1]}, ends[2], ends[5] - ends[2], isBackward};
    if (!isAxial && !(Dot(way.way_, way.way_) < way.growth_ * way.growth_)) return {};
    return way;
  }

  Limits PartIn(Polygon const& convex) const {
    Limits part{HUGE_VAL, -HUGE_VAL};
    for (size_t i = 0; i < convex.size(); i++) {
      part.high = std::max(part.high, At(convex[i]));
      part.low = std::min(part.low, LeastOn(convex[i], convex[(i + 1) % convex.size()]));
    }
    // Its circles begin as a point.
    if (growth_ > 0 && ConvexPart(convex).Contains(start_ - way_ * (radius_ / growth_))) part.low = -HUGE_VAL;
    return isBackward_ ? Limits{1 - part.high, 1 - part.low} : part;
  }

 private:
  GradientWay(Point start, Point way, double radius, double growth, bool isBackward)
      : start_(start), way_(way), radius_(radius), growth_(growth), isBackward_(isBackward) {}

  double At(Point place) const {
    Point const from = place - start_;
    if (growth_ == 0) return Dot(from, way_) / Dot(way_, way_);
    double const a = Dot(way_, way_) - growth_ * growth_, b = Dot(from, way_) + radius_ * growth_,
                 c = Dot(from, from) - radius_ * radius_;
    return (b - std::sqrt(std::max(b * b - a * c, 0.0))) / a;
  }

  // It falls and then rises along any line.
  double LeastOn(Point a, Point b) const {
    for (int i = 0; i < 50 && growth_ > 0; i++) {
      Point const near = a + (b - a) * (1 / 3.0), far = a + (b - a) * (2 / 3.0);
      At(near) < At(far) ? b = far : a = near;
    }
    return std::min(At(a), At(b));
  }

  Point start_, way_;
  double radius_, growth_;
  bool isBackward_;
};

// What the area leaves of a box. Where it is far, the pixels at the edges may show some of what is beside them.
std::vector<Polygon> SeenOf(Box const& painted, RedactedArea const& area) {
  constexpr double kPixel = 1;
  bool const isFar = painted.Intersection(area.Bounds().Grown(2 * kPixel)).IsEmpty();
  std::vector<Polygon> seen{PolygonAround(isFar ? painted.Grown(kPixel) : painted)};
  for (ConvexPart const& part : area.Parts()) {
    std::vector<Polygon> rest;
    for (Polygon& piece : seen) part.AddOutside(std::move(piece), rest);
    seen = std::move(rest);
  }
  return seen;
}

// The parts of a way whose circles do not lie within each other. All that reach into the polygon count, although others
// may hide them there.
void AddCirclesIn(Polygon const& convex, std::vector<double> const& ends, std::vector<Limits>& parts) {
  constexpr int kSteps = 1000;
  Point const start{ends[0], ends[1]}, way = Point{ends[3], ends[4]} - start;
  double const growth = ends[5] - ends[2], step = (std::hypot(way.x, way.y) + std::abs(growth)) / kSteps;
  ConvexPart const part(convex);
  for (int i = 0; i <= kSteps; i++) {
    double const place = double(i) / kSteps, radius = ends[2] + growth * place;
    Point const middle = start + way * place;
    double nearest = HUGE_VAL, farthest = 0;
    for (size_t k = 0; k < convex.size(); k++) {
      Point const a = convex[k], side = convex[(k + 1) % convex.size()] - a, from = middle - a;
      double const length = Dot(side, side), along = length > 0 ? Limits().Clip(Dot(from, side) / length) : 0;
      Point const to = from - side * along;
      nearest = std::min(nearest, std::hypot(to.x, to.y));
      farthest = std::max(farthest, std::hypot(from.x, from.y));
    }
    if (part.Contains(middle)) nearest = 0;
    if (nearest > radius + step || farthest < radius - step) continue;
    parts.push_back({place - 1.0 / kSteps, place + 1.0 / kSteps});
  }
}

// Parts of a gradient's way that are only seen in the area.
std::vector<Limits> HiddenParts(QorObj gradient, Matrix const& matrix, RedactedArea const& area, Box const& painted) {
  std::optional<GradientWay> const way = GradientWay::Of(gradient);
  std::vector<double> const ends = NumbersOf(GetEntry(gradient, Names::Coords));
  std::optional<Matrix> const back = matrix.Inverse();
  if ((!way && ends.size() != 6) || !back) return {};
  std::vector<Limits> shown;
  for (Polygon& piece : SeenOf(painted, area)) {
    for (Point& corner : piece) corner = (*back)(corner);
    way ? shown.push_back(way->PartIn(piece)) : AddCirclesIn(piece, ends, shown);
  }
  QorObj const goesOn = GetEntry(gradient, Names::Extend);
  for (int32_t end = 0; end < 2 && !way; end++) {
    if (GetBoolean(GetItem(goesOn, end))) shown.push_back({double(end), double(end)});
  }
  // What lies before or behind the way has the color of its end.
  constexpr double kEnd = 0.001;
  for (Limits& part : shown) part = {std::min(part.low, 1 - kEnd), std::max(part.high, kEnd)};
  std::sort(shown.begin(), shown.end(), [](Limits const& a, Limits const& b) { return a.low < b.low; });
  shown.push_back({1, 1});
  std::vector<Limits> hidden;
  double end = 0;
  for (Limits const& part : shown) {
    if (part.low > end) hidden.push_back({end, std::min(part.low, 1.0)});
    end = std::max(end, part.high);
  }
  return hidden;
}

bool IsWithin(std::vector<Limits> const& parts, double low, double high) {
  return std::any_of(parts.begin(), parts.end(),
                     [&](Limits const& part) { return part.low <= low && high <= part.high; });
}

// Coarse readers show what is gone a little beside its place, too: it becomes like the nearest thing that stays. Which
// one that is for each; empty when nothing is gone.
std::vector<size_t> LookalikesOf(std::vector<bool> const& isGone) {
  if (std::find(isGone.begin(), isGone.end(), true) == isGone.end()) return {};
  size_t nearest = std::find(isGone.begin(), isGone.end(), false) - isGone.begin();
  std::vector<size_t> all;
  for (size_t i = 0; i < isGone.size(); i++) {
    if (!isGone[i]) nearest = i;
    all.push_back(nearest);
  }
  return all;
}

QorObj CutSamples(QorDoc store, QorObj function, Limits const& domain, std::vector<Limits> const& hidden) {
  int const bits = GetInteger(GetEntry(function, Names::BitsPerSample)),
            count = GetInteger(GetItem(GetEntry(function, Names::Size), 0));
  std::vector<Limits> const encode = LimitsOf(GetEntry(function, Names::Encode));
  Limits const indexes = encode.empty() ? Limits{0, count - 1.0} : encode[0];
  size_t const colors = LimitsOf(GetEntry(function, Names::Range)).size();
  if (bits < 1 || bits > 32 || !(indexes.high > indexes.low) || !colors) return function;
  auto const place = [&](double index) {
    return domain.low + (index - indexes.low) / (indexes.high - indexes.low) * (domain.high - domain.low);
  };
  MeshBits old(BytesOf(function, size_t{1} << 24)), rest;
  std::vector<uint32_t> samples;
  std::vector<bool> isGone;
  for (int i = 0; i < count && old.Has(colors * bits); i++) {
    for (size_t color = 0; color < colors; color++) samples.push_back(old.Take(bits));
    // Its neighbours show what lies between them.
    isGone.push_back(IsWithin(hidden, place(std::max(i - 1, 0)), place(std::min(i + 1, count - 1))));
  }
  samples.resize(samples.size() + colors);  // black, where all are gone
  std::vector<size_t> const lookalikes = LookalikesOf(isGone);
  if (lookalikes.empty()) return function;
  for (size_t const i : lookalikes) {
    for (size_t color = 0; color < colors; color++) rest.Put(samples[i * colors + color], bits);
  }
  QorObj const cut = Copy(function, store, Indirect::Yes);
  ReplaceWithFlate(cut, rest.Data());
  return cut;
}

// What a program computes, in fine steps.
QorObj SamplesOf(QorDoc store, QorObj program, Limits const& domain) {
  constexpr int kCount = 2049, kBits = 16;
  std::shared_ptr<Function const> const function = Function::From(program);
  std::vector<Limits> const range = LimitsOf(GetEntry(program, Names::Range));
  std::vector<double> values(range.size());
  MeshBits samples;
  for (int i = 0; i < kCount; i++) {
    double const input = domain.low + (domain.high - domain.low) * i / (kCount - 1);
    function->Evaluate(&input, values.data());
    for (size_t k = 0; k < range.size(); k++) {
      double const share = (values[k] - range[k].low) / (range[k].high - range[k].low);
      samples.Put(static_cast<uint32_t>(Limits().Clip(share) * ((1 << kBits) - 1) + 0.5), kBits);
    }
  }
  QorObj const entries = NewFromText("<</FunctionType 0/Size[" + std::to_string(kCount) + "]/BitsPerSample " +
                                     std::to_string(kBits) + ">>");
  for (Atom const key : {Names::Domain, Names::Range}) PutEntry(entries, key, GetEntry(program, key));
  return NewFlateStream(store, samples.Data(), entries);
}

QorObj CutFunction(QorDoc store, QorObj function, std::vector<Limits> const& hidden);

QorObj CutSteps(QorDoc store, QorObj function, Limits const& domain, std::vector<Limits> const& hidden) {
  QorObj const functions = GetEntry(function, Names::Functions), encode = GetEntry(function, Names::Encode);
  std::vector<double> bounds = NumbersOf(GetEntry(function, Names::Bounds));
  if (CountItems(functions) != int32_t(bounds.size() + 1)) return function;
  bounds.insert(bounds.begin(), domain.low);
  bounds.push_back(domain.high);
  QorObj const newFunctions = NewArray({}), newBounds = NewArray({}), newEncode = NewArray({});
  // The same parts, in what one of the functions gets.
  auto const hiddenIn = [&](int32_t i) {
    double const from = GetDouble(GetItem(encode, 2 * i)), to = GetDouble(GetItem(encode, 2 * i + 1));
    std::vector<Limits> parts;
    for (Limits const& part : hidden) {
      Limits const here{std::max(part.low, bounds[i]), std::min(part.high, bounds[i + 1])};
      if (!(here.low < here.high)) continue;
      double const scale = (to - from) / (bounds[i + 1] - bounds[i]), low = from + (here.low - bounds[i]) * scale,
                   high = from + (here.high - bounds[i]) * scale;
      parts.push_back({std::min(low, high), std::max(low, high)});
    }
    return parts;
  };
  bool isCut = false;
  std::vector<bool> isGone;
  std::vector<QorObj> rests;
  for (int32_t i = 0; i < CountItems(functions); i++) {
    QorObj const old = GetItem(functions, i);
    isGone.push_back(IsWithin(hidden, bounds[i], bounds[i + 1]));
    rests.push_back(isGone[i] ? old : CutFunction(store, old, hiddenIn(i)));
    isCut = isCut || isGone[i] || rests[i] != old;
  }
  if (!isCut) return function;
  std::vector<size_t> const lookalikes = LookalikesOf(isGone);
  int const colors = Function::From(function)->Outputs();
  auto const plain = [&](size_t i) {  // of the color that the nearest one has on this side
    std::vector<double> color(colors);
    if (size_t const nearest = lookalikes[i]; nearest < rests.size()) {
      double const end = GetDouble(GetItem(encode, static_cast<int32_t>(2 * nearest + (nearest < i))));
      Function::From(rests[nearest])->Evaluate(&end, color.data());
    }
    std::string numbers;
    for (double const component : color) numbers += SpellNumber(component) + ' ';
    return NewFromText("<</FunctionType 2/Domain[0 1]/N 1/C0[" + numbers + "]/C1[" + numbers + "]>>");
  };
  for (int32_t i = 0; i < CountItems(functions); i++) {
    if (i && isGone[i] && isGone[i - 1]) continue;
    if (i) Append(newBounds, GetItem(GetEntry(function, Names::Bounds), i - 1));
    Append(newFunctions, isGone[i] ? plain(i) : rests[i]);
    for (int32_t side = 0; side < 2; side++) {
      Append(newEncode, isGone[i] ? NewInteger({}, side) : GetItem(encode, 2 * i + side));
    }
  }
  QorObj const cut = Copy(function, GetStore(function), Indirect::No);
  PutEntry(cut, Names::Functions, newFunctions);
  PutEntry(cut, Names::Bounds, newBounds);
  PutEntry(cut, Names::Encode, newEncode);
  return cut;
}

// A function of one number without what it says in these parts. Bars are samples or steps of it. What has neither is as
// smooth there as beside them.
QorObj CutFunction(QorDoc store, QorObj function, std::vector<Limits> const& hidden) {
  constexpr int kSampled = 0, kStitched = 3, kCalculator = 4;
  if (IsArray(function)) {
    QorObj const all = NewArray({});
    bool isCut = false;
    for (int32_t i = 0; i < CountItems(function); i++) {
      Append(all, CutFunction(store, GetItem(function, i), hidden));
      isCut = isCut || GetItem(all, i) != GetItem(function, i);
    }
    return isCut ? all : function;
  }
  int const type = GetInteger(GetEntry(function, Names::FunctionType));
  std::vector<Limits> const domain = LimitsOf(GetEntry(function, Names::Domain));
  if (domain.empty() || hidden.empty()) return function;
  if (type == kSampled) return CutSamples(store, function, domain[0], hidden);
  if (type == kCalculator) {
    QorObj const samples = SamplesOf(store, function, domain[0]), rest = CutSamples(store, samples, domain[0], hidden);
    return rest == samples ? function : rest;
  }
  return type == kStitched ? CutSteps(store, function, domain[0], hidden) : function;
}

QorObj CutGradient(QorDoc store, QorObj shading, Matrix const& matrix, RedactedArea const& area, Box const& painted) {
  std::vector<Limits> hidden = HiddenParts(shading, matrix, area, painted);
  if (hidden.empty()) return shading;
  std::vector<Limits> const domain = LimitsOf(GetEntry(shading, Names::Domain));
  if (!domain.empty()) {
    auto const place = [&](double part) { return domain[0].low + part * (domain[0].high - domain[0].low); };
    for (Limits& part : hidden) part = {place(part.low), place(part.high)};
  }
  QorObj const old = GetEntry(shading, Names::Function), function = CutFunction(store, old, hidden);
  if (function == old) return shading;
  QorObj const cut = Copy(shading, store, Indirect::Yes);
  PutEntry(cut, Names::Function, function);
  return cut;
}

// ---- Colors by place ------------------------------------------------------------------------------------------------

// Without a decision, colors are as smooth in the area as beside it.
bool IsSmooth(QorObj function) {
  constexpr int kCalculator = 4;
  if (IsArray(function)) {
    for (int32_t i = 0; i < CountItems(function); i++) {
      if (!IsSmooth(GetItem(function, i))) return false;
    }
    return true;
  }
  if (GetInteger(GetEntry(function, Names::FunctionType)) != kCalculator) return false;
  std::string const program = BytesOf(function, size_t{1} << 20);
  constexpr std::string_view kDecisions[] = {"if", "cvi", "floor", "ceiling", "round", "truncate"};
  return std::none_of(std::begin(kDecisions), std::end(kDecisions),
                      [&program](std::string_view name) { return program.find(name) != program.npos; });
}

// Becomes a picture of the colors, as fine as anybody sees them, without those that only the area shows.
QorObj CutPlaces(QorDoc store, QorObj shading, Matrix const& matrix, RedactedArea const& area, Box const& painted) {
  constexpr int kBits = 16;
  constexpr double kFineness = 4, kMost = 1000;  // samples: for each point, and on each side
  QorObj const old = GetEntry(shading, Names::Function), first = IsArray(old) ? GetItem(old, 0) : old;
  if (IsSmooth(old)) return shading;
  std::shared_ptr<Function const> const function = Function::From(old);
  std::vector<Limits> const domain = LimitsOf(GetEntry(first, Names::Domain));
  if (function->Inputs() != 2 || domain.size() != 2) Refuse("Removing a part of a malformed shading");
  Matrix const toPage = ReadMatrix(GetEntry(shading, Names::Matrix)) * matrix;
  Box const box{domain[0].low, domain[1].low, domain[0].high, domain[1].high};
  if (!area.Touches(PolygonAround(box, toPage))) return shading;
  std::vector<ConvexPart> seen;
  for (Polygon const& piece : SeenOf(painted, area)) seen.emplace_back(piece);

  std::vector<double> const own = NumbersOf(GetEntry(first, Names::Size));  // of a function that is a picture
  auto const countOn = [&](size_t side, Point direction) {
    if (own.size() == 2 && !IsArray(old)) return static_cast<int>(std::clamp(own[side], 2.0, kMost));
    Point const way = toPage.Direction(direction);
    return static_cast<int>(std::clamp(std::hypot(way.x, way.y) * kFineness, 2.0, kMost));
  };
  int const columns = countOn(0, {box.Width(), 0}), rows = countOn(1, {0, box.Height()});
  Point const step{box.Width() / (columns - 1), box.Height() / (rows - 1)};
  std::vector<Limits> range;
  for (int32_t i = 0; i < (IsArray(old) ? CountItems(old) : 1); i++) {
    std::vector<Limits> const some = LimitsOf(GetEntry(IsArray(old) ? GetItem(old, i) : old, Names::Range));
    range.insert(range.end(), some.begin(), some.end());
  }
  if (range.size() != size_t(function->Outputs())) Refuse("Removing a part of a malformed shading");
  std::vector<double> inputs(size_t(columns) * 2), values(size_t(columns) * range.size()), sums(range.size());
  std::vector<uint16_t> shown;  // samples that stay
  std::vector<bool> isGone;     // by place
  for (int row = 0; row < rows; row++) {
    EndIfCancelled(int64_t{columns} * (seen.size() + 1));
    for (int column = 0; column < columns; column++) {
      inputs[2 * column] = box.left + column * step.x;
      inputs[2 * column + 1] = box.bottom + row * step.y;
    }
    function->Evaluate(inputs.data(), values.data(), columns);
    for (int column = 0; column < columns; column++) {
      double const x = inputs[2 * column], y = inputs[2 * column + 1];
      // Its neighbours show what lies between them.
      Polygon const around = PolygonAround({x - step.x, y - step.y, x + step.x, y + step.y}, toPage);
      isGone.push_back(
          std::none_of(seen.begin(), seen.end(), [&](ConvexPart const& part) { return part.Touches(around); }));
      for (size_t k = 0; k < range.size() && !isGone.back(); k++) {
        double const value = values[column * range.size() + k],
                     share = (value - range[k].low) / (range[k].high - range[k].low);
        shown.push_back(static_cast<uint16_t>(Limits().Clip(share) * ((1 << kBits) - 1) + 0.5));
        sums[k] += shown.back();
      }
    }
  }
  // Some readers mix the colors of places that lie far from each other: black would darken all of them.
  MeshBits samples;
  auto next = shown.begin();
  for (bool const isMean : isGone) {
    for (double const sum : sums) {
      samples.Put(isMean ? static_cast<uint32_t>(sum * range.size() / std::max<size_t>(shown.size(), 1)) : *next++,
                  kBits);
    }
  }
  std::string ranges;
  for (Limits const& one : range) ranges += SpellNumber(one.low) + ' ' + SpellNumber(one.high) + ' ';
  QorObj const entries = NewFromText("<</FunctionType 0/Size[" + std::to_string(columns) + ' ' + std::to_string(rows) +
                                     "]/BitsPerSample " + std::to_string(kBits) + "/Range[" + ranges + "]>>");
  PutEntry(entries, Names::Domain, GetEntry(first, Names::Domain));
  QorObj const cut = Copy(shading, store, Indirect::Yes);
  PutEntry(cut, Names::Function, NewFlateStream(store, samples.Data(), entries));
  return cut;
}

constexpr int kByPlace = 1, kAxial = 2, kRadial = 3;

}  // namespace

bool IsComputed(QorObj shading) {
  int const type = GetInteger(GetEntry(shading, Names::ShadingType));
  return type == kByPlace || type == kAxial || type == kRadial;
}

QorObj CutShading(QorDoc store, QorObj shading, Matrix const& matrix, RedactedArea const& area, Box const& painted) {
  if (area.Parts().empty()) return shading;  // as on pages that only share content with marked ones
  int const type = GetInteger(GetEntry(shading, Names::ShadingType));
  if (type == kByPlace) return CutPlaces(store, shading, matrix, area, painted);
  if (IsComputed(shading)) return CutGradient(store, shading, matrix, area, painted);
  if (type < MeshCutter::kFree || type > MeshCutter::kTensor || TypeOf(shading) != ObjectType::Stream) {
    Refuse("Removing a part of a malformed shading");
  }
  MeshCutter cutter(shading, type, matrix, area);
  return cutter.Cut() ? cutter.Write(store, shading) : shading;
}
