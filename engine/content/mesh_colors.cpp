/*
 * Decodes the corners or patches of a mesh shading from its packed bits, converts their colors,
 * and writes the mesh back with whole-byte fields and a new Decode array. MeshReader turns the
 * data into triangles or patches, and MeshWriter takes these and builds the new data. The writer
 * has one number of cuts for the whole mesh, so it has to look at colors first, then limit the
 * cuts, then add the parts, and finish last. Triangles and lattices both come out as type 4, both
 * kinds of patches as type 7. The shading itself is changed at the end, after everything has been
 * read from it.
 */
#include "engine/content/mesh_colors.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/geometry.h"
#include "engine/base/names.h"
#include "engine/color/function.h"
#include "engine/content/mesh_data.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"

namespace {

using Levels = std::vector<double>;  // of a color

Levels Between(Levels const& a, Levels const& b, double place) {
  Levels mixed(a.size());
  for (size_t i = 0; i < a.size(); i++) mixed[i] = a[i] + (b[i] - a[i]) * place;
  return mixed;
}
Point Between(Point a, Point b, double place) { return {a.x + (b.x - a.x) * place, a.y + (b.y - a.y) * place}; }

struct Corner {
  Point point;
  Levels color;
};
Corner Between(Corner const& a, Corner const& b, double place) {
  return {Between(a.point, b.point, place), Between(a.color, b.color, place)};
}

using Triangle = std::array<Corner, 3>;

// Points are in file order, around the edge and then the inner four. The colors belong to points
// 0, 3, 6 and 9, in that order.
struct Patch {
  Point points[16];
  std::array<Levels, 4> colors;
};

// ---- Reading --------------------------------------------------------------------------------------------------------

class MeshReader {
 public:
  MeshReader(QorObj shading, size_t components)
      : type_(GetInteger(GetEntry(shading, Names::ShadingType))),
        flagBits_(type_ == 5 ? 0 : BitsOf(shading, Names::BitsPerFlag)),
        pointBits_(BitsOf(shading, Names::BitsPerCoordinate)),
        colorBits_(BitsOf(shading, Names::BitsPerComponent)),
        decode_(LimitsOf(GetEntry(shading, Names::Decode))),
        components_(components) {
    constexpr size_t kMostData = size_t{1} << 28;
    // A width of zero bits would make Take divide by zero and would let Lattice read corners
    // without ever reaching the end. Decode needs a pair for x, one for y and one for each
    // component, so three components need five pairs.
    if (!pointBits_ || !colorBits_ || decode_.size() != 2 + components) Fail(EngineError::BadObject);
    bits_ = MeshBits(BytesOf(shading, kMostData));
  }

  // A nonzero flag makes a triangle from two corners of the last one and a new corner: flag 1
  // keeps corners 1 and 2, other values keep 0 and 2. Without a triangle before it, such a corner
  // begins a new one. Data that end within a triangle lose that triangle.
  std::vector<Triangle> Triangles() {
    std::vector<Triangle> triangles;
    while (bits_.Has(flagBits_)) {
      uint32_t const flag = bits_.Take(flagBits_) & 3;
      if (!HasRest(1, 1)) break;
      Corner const corner = TakeCorner();
      if (flag && !triangles.empty()) {
        Triangle const& last = triangles.back();
        // The braces copy the shared corners into a temporary before the vector grows, so it does
        // no harm that `last` points into that vector.
        triangles.push_back({last[flag == 1 ? 1 : 0], last[2], corner});
        continue;
      }
      Triangle triangle{corner};
      for (int i = 1; i < 3; i++) {
        // The second and third corners of a new triangle have flags as well. They are taken just
        // to get past them, and their values do not matter.
        if (bits_.Has(flagBits_)) bits_.Take(flagBits_);
        if (!HasRest(1, 1)) return triangles;
        triangle[i] = TakeCorner();
      }
      triangles.push_back(std::move(triangle));
    }
    return triangles;
  }

  // Each cell between two neighboring rows gives two triangles, so 3 rows of 4 corners give 2 * 3
  // * 2 = 12. The first row has nothing above it and makes none, and an unfinished last row is
  // dropped.
  std::vector<Triangle> Lattice(size_t width) {
    if (width < 2) Fail(EngineError::BadObject);
    std::vector<Triangle> triangles;
    std::vector<Corner> above, row;
    while (HasRest(1, 1)) {
      row.push_back(TakeCorner());
      if (row.size() < width) continue;
      for (size_t i = 1; i < width && !above.empty(); i++) {
        triangles.push_back({above[i - 1], above[i], row[i - 1]});
        triangles.push_back({above[i], row[i - 1], row[i]});
      }
      // Hands the full row on and leaves `row` empty for the next one.
      above = std::exchange(row, {});
    }
    return triangles;
  }

  // A patch that continues the last one takes four points and two colors from it and reads the
  // rest. Types other than 7 store 12 points, and their inner four are computed, so that the
  // writer can treat all patches alike.
  std::vector<Patch> Patches() {
    int const all = type_ == 7 ? 16 : 12;
    std::vector<Patch> patches;
    while (bits_.Has(flagBits_)) {
      uint32_t const flag = bits_.Take(flagBits_) & 3;
      bool const continues = flag && !patches.empty();
      int const points = continues ? 4 : 0, colors = continues ? 2 : 0;
      if (!HasRest(all - points, 4 - colors)) break;
      Patch patch;
      // The shared side starts at point 3 * flag. Flag 1 takes points 3, 4, 5, 6 and colors 1, 2;
      // flag 3 wraps around to points 9, 10, 11, 0 and colors 3, 0.
      for (int i = 0; i < points; i++) patch.points[i] = patches.back().points[(flag * 3 + i) % 12];
      for (int i = 0; i < colors; i++) patch.colors[i] = patches.back().colors[(flag + i) % 4];
      for (int i = points; i < all; i++) patch.points[i] = TakePoint();
      for (int i = colors; i < 4; i++) patch.colors[i] = TakeColor();
      if (all == 12) AddInnerPoints(patch.points);
      patches.push_back(std::move(patch));
    }
    return patches;
  }

 private:
  static int BitsOf(QorObj shading, Atom key) {
    int32_t const bits = GetInteger(GetEntry(shading, key));
    if (bits < 0 || bits > 32) Fail(EngineError::BadObject);
    return bits;
  }

  // Behind the flag.
  bool HasRest(size_t points, size_t colors) const {
    size_t const bits = points * 2 * pointBits_ + colors * components_ * colorBits_;
    // Readers do not agree on where the next one begins then.
    if ((flagBits_ + bits) % 8) Refuse("Converting the colors of a mesh whose parts do not fill whole bytes");
    return bits_.Has(bits);
  }
  double Take(int bits, Limits limits) {
    // The largest number that fits the bits maps to the upper limit. With 8 bits and limits -1 to
    // 1, 51 gives -1 + 51 / 255 * 2 = -0.6.
    return limits.low + bits_.Take(bits) / (std::pow(2.0, bits) - 1) * (limits.high - limits.low);
  }
  Point TakePoint() {
    double const x = Take(pointBits_, decode_[0]);
    return {x, Take(pointBits_, decode_[1])};
  }
  Levels TakeColor() {
    Levels color(components_);
    for (size_t i = 0; i < components_; i++) color[i] = Take(colorBits_, decode_[2 + i]);
    return color;
  }
  Corner TakeCorner() {
    Point const point = TakePoint();
    return {point, TakeColor()};
  }

  int const type_, flagBits_, pointBits_, colorBits_;
  std::vector<Limits> const decode_;
  size_t const components_;
  MeshBits bits_;
};

// ---- Writing --------------------------------------------------------------------------------------------------------

class MeshWriter {
 public:
  explicit MeshWriter(Conversion const& conversion) : conversion_(conversion) {}

  // How often each side has to be cut, so that nobody sees how colors mix between the corners.
  void Look(std::initializer_list<Levels const*> corners) {
    constexpr double kUnseen = 0.015;
    size_t const outputs = conversion_->Outputs();
    for (auto a = corners.begin(); a != corners.end(); a++) {
      for (auto b = a + 1; b != corners.end(); b++) {
        Levels const first = Converted(**a), second = Converted(**b), middle = Converted(Between(**a, **b, 0.5));
        for (size_t i = 0; i < outputs; i++) {
          double const error = std::abs(middle[i] - (first[i] + second[i]) / 2);
          cuts_ = std::max(cuts_, static_cast<int>(std::ceil(std::sqrt(error / kUnseen))));
        }
      }
    }
  }
  // A part becomes cuts * cuts smaller ones, so the root keeps the total near 2^18 at most. Up to
  // 4096 parts may have all 8 cuts, while 10000 get no more than 5. A mesh with more than 2^18
  // parts stays uncut.
  void Limit(size_t parts) {
    constexpr double kMostCuts = 8, kMostParts = 1 << 18;
    double const most = std::sqrt(kMostParts / static_cast<double>(std::max<size_t>(parts, 1)));
    cuts_ = static_cast<int>(std::clamp<double>(cuts_, 1, std::clamp(most, 1.0, kMostCuts)));
  }

  // In strips, each of which shares its lower side with the next one.
  void Add(Triangle const& triangle) {
    // A point of the grid laid over the triangle: row 0 is corner 0 alone, and row r has r + 1
    // points from side 0-1 to side 0-2. Row 0 is handled apart because its column would be divided
    // by zero.
    auto const at = [&](int row, int column) {
      double const down = static_cast<double>(row) / cuts_;
      Corner const left = Between(triangle[0], triangle[1], down), right = Between(triangle[0], triangle[2], down);
      return row ? Between(left, right, static_cast<double>(column) / row) : left;
    };
    for (int row = 0; row < cuts_; row++) {
      // The strip zigzags between its lower and upper side. For row 1 it visits (2,0), (1,0),
      // (2,1), (1,1), (2,2) as row and column, which makes three triangles. The first three
      // corners start a triangle, and each later one continues from the two before it.
      for (int i = 0; i < 2 * row + 3; i++) {
        constexpr uint8_t kNew = 0, kContinued = 1;
        data_ += static_cast<char>(i < 3 ? kNew : kContinued);
        Corner const corner = at(row + (i % 2 == 0), i / 2);
        Put(corner.point);
        Put(corner.color);
      }
    }
  }

  // Cuts the patch into cuts * cuts pieces that each carry all their points and colors, with flag
  // 0, so none depends on the piece before it.
  void Add(Patch const& patch) {
    for (int row = 0; row < cuts_; row++) {
      for (int column = 0; column < cuts_; column++) {
        double const left = static_cast<double>(column) / cuts_, right = static_cast<double>(column + 1) / cuts_,
                     low = static_cast<double>(row) / cuts_, high = static_cast<double>(row + 1) / cuts_;
        data_ += '\0';
        std::array<Point, 4> curves[4];
        for (int i = 0; i < 4; i++) {
          for (int j = 0; j < 4; j++) curves[i][j] = patch.points[kPatchPoints[i][j]];
          // First narrows the four curves along the columns, then the curves across them along the
          // rows. Together this gives the control points of the piece, whose surface is exactly
          // that part of the old one.
          curves[i] = Part(curves[i], left, right);
        }
        Point points[16];
        for (int j = 0; j < 4; j++) {
          std::array<Point, 4> const across = Part({curves[0][j], curves[1][j], curves[2][j], curves[3][j]}, low, high);
          for (int i = 0; i < 4; i++) points[kPatchPoints[i][j]] = across[i];
        }
        for (Point const point : points) Put(point);
        auto const color = [&](double x, double y) {
          // x runs from point 0 to point 3 and y from point 0 to point 9, so colors 0 and 1 lie on
          // the low side, 3 and 2 on the high side. The four calls below follow the order of the
          // corners around the edge.
          return Between(Between(patch.colors[0], patch.colors[1], x), Between(patch.colors[3], patch.colors[2], x), y);
        };
        Put(color(left, low));
        Put(color(right, low));
        Put(color(right, high));
        Put(color(left, high));
      }
    }
  }

  void Finish(QorObj shading, int type) {
    Box box = Box::Empty();
    for (Point const point : points_) box.Add(point);
    if (box.IsEmpty()) box = {0, 0, 1, 1};
    // Width and height are divisors below, and points that all lie on one line would leave one of
    // them zero.
    box = box.Grown(1e-6 * std::max({1.0, box.Width(), box.Height()}));
    // The points come last to where they belong, since only now it is known how far they reach.
    auto point = points_.begin();
    for (size_t const place : places_) {
      PutNumber(place, (point->x - box.left) / box.Width(), kPointBytes);
      PutNumber(place + kPointBytes, (point++->y - box.bottom) / box.Height(), kPointBytes);
    }
    ReplaceWithFlate(shading, data_);
    std::vector<double> decode{box.left, box.right, box.bottom, box.top};
    for (int i = 0; i < conversion_->Outputs(); i++) decode.insert(decode.end(), {0, 1});
    PutEntry(shading, Names::Decode, NewNumbers({}, decode));
    auto const put = [&](Atom key, int value) { PutEntry(shading, key, NewInteger({}, value)); };
    put(Names::ShadingType, type);
    put(Names::BitsPerFlag, 8);
    put(Names::BitsPerCoordinate, 8 * kPointBytes);
    put(Names::BitsPerComponent, 8 * kColorBytes);
    RemoveEntry(shading, Names::VerticesPerRow);
  }

 private:
  static constexpr int kPointBytes = 4, kColorBytes = 2;
  // Of a Bézier curve.
  static std::array<Point, 4> Part(std::array<Point, 4> const& curve, double begin, double end) {
    auto const at = [&](double a, double b, double c) {
      std::array<Point, 4> p = curve;
      int left = 3;
      for (double const place : {a, b, c}) {
        for (int i = 0; i < left; i++) p[i] = Between(p[i], p[i + 1], place);
        left--;
      }
      return p[0];
    };
    return {at(begin, begin, begin), at(begin, begin, end), at(begin, end, end), at(end, end, end)};
  }

  Levels Converted(Levels const& color) const {
    Levels result(conversion_->Outputs());
    conversion_->Convert(color.data(), result.data(), 1);
    return result;
  }

  // Leaves zero bytes for the point and remembers where they are. points_ and places_ grow
  // together, which Finish relies on when it walks through both.
  void Put(Point point) {
    points_.push_back(point);
    places_.push_back(data_.size());
    data_.append(2 * kPointBytes, '\0');
  }
  void Put(Levels const& color) {
    for (double const level : Converted(color)) {
      data_.append(kColorBytes, '\0');
      PutNumber(data_.size() - kColorBytes, level, kColorBytes);
    }
  }
  void PutNumber(size_t place, double value, int bytes) {
    // Writes the highest byte first. With two bytes, 0.5 becomes round(32767.5) = 32768, stored as
    // 80 00 in hexadecimal.
    auto number = static_cast<uint64_t>(std::llround(Limits().Clip(value) * (std::pow(2.0, 8 * bytes) - 1)));
    for (int i = bytes; i-- > 0; number >>= 8) data_[place + i] = static_cast<char>(number);
  }

  Conversion const& conversion_;
  int cuts_ = 1;
  std::string data_;
  std::vector<Point> points_;
  std::vector<size_t> places_;
};

}  // namespace

void ConvertMeshColors(QorObj shading, Conversion const& conversion) {
  constexpr int kTriangles = 4, kLattice = 5, kTensorPatches = 7;
  constexpr size_t kMostLooks = 1 << 12;
  int const type = GetInteger(GetEntry(shading, Names::ShadingType));
  MeshReader reader(shading, conversion->Inputs());
  MeshWriter writer(conversion);
  if (type > kLattice) {
    std::vector<Patch> const patches = reader.Patches();
    // The step keeps the patches looked at to 4096 or fewer: 10000 patches give a step of 3, so
    // 3334 are looked at.
    for (size_t i = 0; i < patches.size(); i += patches.size() / kMostLooks + 1) {
      auto const& colors = patches[i].colors;
      writer.Look({&colors[0], &colors[1], &colors[2], &colors[3]});
    }
    writer.Limit(patches.size());
    for (Patch const& patch : patches) writer.Add(patch);
    return writer.Finish(shading, kTensorPatches);
  }
  std::vector<Triangle> const triangles =
      type == kLattice ? reader.Lattice(GetInteger(GetEntry(shading, Names::VerticesPerRow))) : reader.Triangles();
  for (size_t i = 0; i < triangles.size(); i += triangles.size() / kMostLooks + 1) {
    writer.Look({&triangles[i][0].color, &triangles[i][1].color, &triangles[i][2].color});
  }
  writer.Limit(triangles.size());
  for (Triangle const& triangle : triangles) writer.Add(triangle);
  writer.Finish(shading, kTriangles);
}
