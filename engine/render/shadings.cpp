#include "engine/render/shadings.h"

#include <cstring>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"

namespace {

using Pixel = std::array<uint8_t, PixelKind::kMostChannels>;

constexpr int kTableSize = 1024;            // colours of a shading with one parameter
constexpr size_t kMostTriangles = 1 << 22;  // of a mesh
constexpr size_t kMostPatches = kMostTriangles / 8;

uint8_t ToByte(double value) { return static_cast<uint8_t>(Limits().Clip(value) * 255 + 0.5); }

// What all kinds have.
struct Common {
  PixelColors const& colors;
  GraphicState const& state;
  QorObj object;
  Matrix matrix;
  Ref<ColorSpace> space;
  std::shared_ptr<Function const> function;  // null: none
  std::optional<Pixel> background;
  ColorTables& tables;

  // The colours for a parameter that goes from `low` to `high`.
  std::shared_ptr<std::vector<uint8_t> const> Table(Limits domain) const {
    std::shared_ptr<std::vector<uint8_t> const>& known = tables[{object.value, &colors}];
    if (!known) known = std::make_shared<std::vector<uint8_t> const>(MakeTable(domain));
    return known;
  }
  std::vector<uint8_t> MakeTable(Limits domain) const {
    if (function->Inputs() != 1 || function->Outputs() != space->Components()) Fail(EngineError::BadArgument);
    int const channels = colors.Kind().channels;
    std::vector<double> inputs(kTableSize), components(size_t(kTableSize) * space->Components());
    for (int i = 0; i < kTableSize; i++) {
      inputs[i] = domain.low + (domain.high - domain.low) * i / (kTableSize - 1);
    }
    function->Evaluate(inputs.data(), components.data(), kTableSize);
    std::vector<double> results(size_t(kTableSize) * channels);
    colors.From(*space, state)->Convert(components.data(), results.data(), kTableSize);
    std::vector<uint8_t> table(results.size());
    std::transform(results.begin(), results.end(), table.begin(), ToByte);
    return table;
  }
};

// ---- Along a line, and between circles ------------------------------------------------------------------------------

// Colours of one parameter, from 0 to 1.
class ByParameter : public Source {
 public:
  ByParameter(Common const& common, std::vector<double> const& coordinates)
      : channels_(common.colors.Kind().channels), background_(common.background) {
    std::vector<double> const domain = NumbersOf(GetEntry(common.object, Names::Domain));
    table_ = common.Table(domain.size() < 2 ? Limits() : Limits{domain[0], domain[1]});
    QorObj const extend = GetEntry(common.object, Names::Extend);
    extendsStart_ = GetBoolean(GetItem(extend, 0));
    extendsEnd_ = GetBoolean(GetItem(extend, 1));
    std::optional<Matrix> const inverse = common.matrix.Inverse();
    if (!inverse) Fail(EngineError::BadArgument);
    fromPixels_ = *inverse;
    for (double const value : coordinates) {
      if (!std::isfinite(value)) Fail(EngineError::BadArgument);
    }
  }

  bool HasAlpha() const override { return !background_; }

 protected:
  // `parameter` answers NaN where nothing is painted.
  template <class Parameter>
  void Fill(int x, int y, int count, uint8_t* colors, uint8_t* alpha, Parameter&& parameter) const {
    Point const start = fromPixels_({x + 0.5, y + 0.5}), step = fromPixels_.Direction({1, 0});
    for (int i = 0; i < count; i++, colors += channels_) {
      double const t = parameter(start + step * i);
      bool const isPainted = t >= 0 && t <= 1;
      uint8_t const* color = isPainted     ? table_->data() + size_t(t * (kTableSize - 1) + 0.5) * channels_
                             : background_ ? background_->data()
                                           : table_->data();
      CopyPixel(channels_, colors, color);
      alpha[i] = isPainted || background_ ? 255 : 0;
    }
  }

  // Where it goes on behind its ends, the colour stays the same.
  double Extended(double t) const {
    if (t < 0) return extendsStart_ ? 0 : -1;
    if (t > 1) return extendsEnd_ ? 1 : -1;
    return t;
  }

  bool extendsStart_, extendsEnd_;

 private:
  int const channels_;
  std::optional<Pixel> const background_;
  std::shared_ptr<std::vector<uint8_t> const> table_;
  Matrix fromPixels_;
};

class Axial : public ByParameter {
 public:
  Axial(Common const& common, std::vector<double> const& c) : ByParameter(common, c), start_{c[0], c[1]} {
    Point const way{c[2] - c[0], c[3] - c[1]};
    double const square = way.x * way.x + way.y * way.y;
    if (square > 0) {
      perLength_ = way * (1 / square);
    } else {  // it paints nothing
      perLength_.x = std::numeric_limits<double>::quiet_NaN();
    }
  }

  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    Fill(x, y, count, colors, alpha,
         [&](Point p) { return Extended((p.x - start_.x) * perLength_.x + (p.y - start_.y) * perLength_.y); });
  }

 private:
  Point const start_;
  Point perLength_;
};

class Radial : public ByParameter {
 public:
  Radial(Common const& common, std::vector<double> const& c)
      : ByParameter(common, c),
        start_{c[0], c[1]},
        way_{c[3] - c[0], c[4] - c[1]},
        radius_(c[2]),
        growth_(c[5] - c[2]),
        a_(way_.x * way_.x + way_.y * way_.y - growth_ * growth_) {}

  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    Fill(x, y, count, colors, alpha, [&](Point p) { return At(p - start_); });
  }

 private:
  // Of the circles through the point the last one counts.
  double At(Point p) const {
    double const b = p.x * way_.x + p.y * way_.y + radius_ * growth_;
    double const c = p.x * p.x + p.y * p.y - radius_ * radius_;
    if (std::abs(a_) < 1e-12) return b != 0 ? Checked(c / (2 * b)) : -1;
    double const root = b * b - a_ * c;
    if (!(root >= 0)) return -1;
    double const one = (b + std::sqrt(root)) / a_, other = (b - std::sqrt(root)) / a_;
    double const t = Checked(std::max(one, other));
    return t >= 0 ? t : Checked(std::min(one, other));
  }
  double Checked(double t) const { return radius_ + t * growth_ >= 0 ? Extended(t) : -1; }

  Point const start_, way_;
  double const radius_, growth_, a_;
};

// ---- By a function of the place -------------------------------------------------------------------------------------

class ByPlace : public Source {
 public:
  explicit ByPlace(Common const& common)
      : function_(common.function),
        conversion_(common.colors.From(*common.space, common.state)),
        background_(common.background) {
    std::vector<double> const domain = NumbersOf(GetEntry(common.object, Names::Domain));
    if (domain.size() >= 4) domain_ = {domain[0], domain[2], domain[1], domain[3]};
    std::optional<Matrix> const inverse =
        (ReadMatrix(GetEntry(common.object, Names::Matrix)) * common.matrix).Inverse();
    if (!inverse || !function_ || function_->Inputs() != 2 || function_->Outputs() != conversion_->Inputs()) {
      Fail(EngineError::BadArgument);
    }
    fromPixels_ = *inverse;
  }

  bool HasAlpha() const override { return !background_; }

  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    constexpr int kBlock = 32;
    int const channels = conversion_->Outputs();
    double places[2 * kBlock], components[kBlock * Function::kMostOutputs], results[kBlock * PixelKind::kMostChannels];
    for (int done = 0; done < count; done += kBlock) {
      EndIfCancelled();  // functions may take milliseconds
      int const part = std::min(kBlock, count - done);
      for (int i = 0; i < part; i++) {
        Point const p = fromPixels_({x + done + i + 0.5, y + 0.5});
        places[2 * i] = p.x, places[2 * i + 1] = p.y;
        alpha[done + i] = domain_.Contains(p) || background_ ? 255 : 0;
      }
      function_->Evaluate(places, components, part);
      conversion_->Convert(components, results, part);
      uint8_t* const out = colors + size_t(done) * channels;
      std::transform(results, results + part * channels, out, ToByte);
      if (!background_) continue;
      for (int i = 0; i < part; i++) {
        if (!domain_.Contains({places[2 * i], places[2 * i + 1]})) {
          memcpy(out + size_t(i) * channels, background_->data(), channels);
        }
      }
    }
  }

 private:
  std::shared_ptr<Function const> const function_;
  Conversion const conversion_;
  std::optional<Pixel> const background_;
  Box domain_{0, 0, 1, 1};
  Matrix fromPixels_;
};

// ---- Meshes ---------------------------------------------------------------------------------------------------------

// Numbers of any width up to 32 bits, one behind the other.
class BitReader {
 public:
  explicit BitReader(std::string bytes) : bytes_(std::move(bytes)) {}

  bool HasMore(size_t bits) const { return place_ + bits <= bytes_.size() * 8; }
  uint32_t Next(int bits) {
    uint64_t value = 0;
    for (int left = bits; left > 0;) {
      int const inByte = static_cast<int>(place_ % 8), count = std::min(left, 8 - inByte);
      uint8_t const byte = place_ / 8 < bytes_.size() ? static_cast<uint8_t>(bytes_[place_ / 8]) : 0;
      value = value << count | (byte >> (8 - inByte - count) & ((1 << count) - 1));
      place_ += count;
      left -= count;
    }
    return static_cast<uint32_t>(value);
  }
  void EndByte() { place_ = (place_ + 7) / 8 * 8; }

 private:
  std::string const bytes_;
  size_t place_ = 0;
};

struct Vertex {
  Point place;                                       // in pixels
  std::array<double, Function::kMostOutputs> color;  // components, or the parameter
};

class MeshReader {
 public:
  MeshReader(Common const& common, DisplayList& list)
      : common_(common),
        list_(list),
        bits_(BytesOf(common.object, kMostData)),
        decode_(LimitsOf(GetEntry(common.object, Names::Decode))),
        coordinateBits_(GetInteger(GetEntry(common.object, Names::BitsPerCoordinate))),
        componentBits_(GetInteger(GetEntry(common.object, Names::BitsPerComponent))),
        flagBits_(GetInteger(GetEntry(common.object, Names::BitsPerFlag))),
        components_(common.function ? 1 : common.space->Components()) {
    auto const isWidth = [](int bits) { return bits >= 1 && bits <= 32; };
    if (!isWidth(coordinateBits_) || !isWidth(componentBits_) || flagBits_ < 0 || flagBits_ > 32 ||
        decode_.size() < size_t(components_) + 2) {
      Fail(EngineError::BadArgument);
    }
    mesh_.first = static_cast<uint32_t>(list.triangles.size());
    if (common.function) mesh_.table = *common.Table(decode_[2]);
    width_ = common.function ? 1 : common.colors.Kind().channels;
  }

  uint32_t Read(int type) {
    if (type == 4) ReadFree();
    if (type == 5) ReadLattice();
    if (type >= 6) ReadPatches(type == 7);
    mesh_.count = static_cast<uint32_t>(list_.triangles.size()) - mesh_.first;
    for (uint32_t i = 0; i < mesh_.count; i++) {
      if (i % mesh_.kGroup == 0) mesh_.rows.emplace_back(Cells::kFarthest, -Cells::kFarthest);
      auto& [top, bottom] = mesh_.rows.back();
      for (PixelPoint const& corner : list_.triangles[mesh_.first + i].corners) {
        top = std::min(top, corner.y);
        bottom = std::max(bottom, corner.y);
      }
    }
    list_.meshes.push_back(std::move(mesh_));
    return static_cast<uint32_t>(list_.meshes.size()) - 1;
  }

 private:
  static constexpr size_t kMostData = size_t{1} << 27;

  double Number(int bits, Limits const& limits) {
    double const highest = bits == 32 ? 4294967295.0 : double((uint64_t{1} << bits) - 1);
    return limits.low + bits_.Next(bits) * (limits.high - limits.low) / highest;
  }
  Point ReadPoint() {
    double const x = Number(coordinateBits_, decode_[0]), y = Number(coordinateBits_, decode_[1]);
    return common_.matrix({x, y});
  }
  void ReadColor(Vertex& vertex) {
    for (int k = 0; k < components_; k++) vertex.color[k] = Number(componentBits_, decode_[2 + k]);
  }
  size_t VertexBits() const { return size_t(2) * coordinateBits_ + size_t(components_) * componentBits_; }

  // What the list keeps of a colour: its channels, or the place in the table.
  void PutColor(Vertex const& vertex) {
    if (common_.function) {
      double const part = (vertex.color[0] - decode_[2].low) / (decode_[2].high - decode_[2].low);
      list_.meshColors.push_back(static_cast<float>(Limits().Clip(part) * (kTableSize - 1)));
      return;
    }
    if (!conversion_) conversion_ = common_.colors.From(*common_.space, common_.state);
    double results[PixelKind::kMostChannels];
    conversion_->Convert(vertex.color.data(), results, 1);
    for (int k = 0; k < width_; k++) list_.meshColors.push_back(static_cast<float>(results[k] * 255));
  }

  // Three colours that were put one behind the other, or somewhere: `colors` are their numbers.
  void AddTriangle(Point const (&p)[3], uint32_t const (&colors)[3]) {
    DisplayList::Triangle triangle;
    for (int k = 0; k < 3; k++) {
      if (!(std::abs(p[k].x) < Cells::kFarthest && std::abs(p[k].y) < Cells::kFarthest)) return;
      triangle.corners[k] = {static_cast<float>(p[k].x), static_cast<float>(p[k].y)};
      triangle.colors[k] = colors[k];
    }
    list_.triangles.push_back(triangle);
    constexpr size_t kBetweenChecks = 1 << 12;
    if (list_.triangles.size() % kBetweenChecks == 0) list_.CheckSize();
  }
  uint32_t NextColor() const { return static_cast<uint32_t>(list_.meshColors.size()); }

  struct Placed {
    Point place;
    uint32_t color;
  };
  bool IsFull() const { return list_.triangles.size() - mesh_.first >= kMostTriangles; }
  Placed ReadVertex() {
    EndIfCancelled();
    Vertex vertex;
    vertex.place = ReadPoint();
    ReadColor(vertex);
    bits_.EndByte();
    Placed const placed{vertex.place, NextColor()};
    PutColor(vertex);
    return placed;
  }
  void AddTriangle(Placed const& a, Placed const& b, Placed const& c) {
    AddTriangle({a.place, b.place, c.place}, {a.color, b.color, c.color});
  }

  void ReadFree() {
    Placed corners[3];
    int have = 0;
    while (!IsFull() && bits_.HasMore(flagBits_ + VertexBits())) {
      uint32_t const flag = bits_.Next(flagBits_) & 3;
      Placed const vertex = ReadVertex();
      if (have < 3 || flag == 0) {
        if (have >= 3) have = 0;
        corners[have++] = vertex;
      } else {
        if (flag == 1) corners[0] = corners[1];
        corners[1] = corners[2];
        corners[2] = vertex;
      }
      if (have == 3) AddTriangle(corners[0], corners[1], corners[2]);
    }
  }

  void ReadLattice() {
    int const columns = GetInteger(GetEntry(common_.object, Names::VerticesPerRow));
    if (columns < 2 || columns > (1 << 20)) Fail(EngineError::BadArgument);
    std::vector<Placed> before, row;
    while (!IsFull() && bits_.HasMore(VertexBits() * columns)) {
      row.clear();
      for (int i = 0; i < columns; i++) row.push_back(ReadVertex());
      for (int i = 1; i < columns && !before.empty(); i++) {
        AddTriangle(before[i - 1], before[i], row[i - 1]);
        AddTriangle(before[i], row[i - 1], row[i]);
      }
      std::swap(before, row);
    }
  }

  // Control points as the file has them: around the edge, and for tensors those within.
  struct Patch {
    Point points[16];
    size_t corners[4];  // where the components of each begin among the colours
  };

  void ReadPatches(bool isTensor) {
    int const pointCount = isTensor ? 16 : 12;
    std::vector<Patch> patches;
    std::vector<double> colors;
    double longest = 0;
    while (bits_.HasMore(flagBits_ + 1)) {
      EndIfCancelled();
      uint32_t const flag = patches.empty() ? (bits_.Next(flagBits_), 0) : bits_.Next(flagBits_) & 3;
      int const oldPoints = flag ? 4 : 0, oldColors = flag ? 2 : 0;
      if (!bits_.HasMore(size_t(pointCount - oldPoints) * 2 * coordinateBits_ +
                         size_t(4 - oldColors) * components_ * componentBits_)) {
        break;
      }
      Patch patch;
      if (flag) {  // one edge is that of the patch before
        Patch const& before = patches.back();
        for (int i = 0; i < 4; i++) patch.points[i] = before.points[(3 * flag + i) % 12];
        for (int i = 0; i < 2; i++) patch.corners[i] = before.corners[(flag + i) % 4];
      }
      for (int i = oldPoints; i < pointCount; i++) patch.points[i] = ReadPoint();
      for (int i = oldColors; i < 4; i++) {
        patch.corners[i] = colors.size();
        for (int k = 0; k < components_; k++) colors.push_back(Number(componentBits_, decode_[2 + k]));
      }
      bits_.EndByte();
      if (!isTensor) AddInnerPoints(patch);
      for (int i = 0; i < 12; i++) {
        Point const way = patch.points[(i + 1) % 12] - patch.points[i];
        longest = std::max(longest, std::hypot(way.x, way.y) * 3);
      }
      patches.push_back(patch);
      if (patches.size() == kMostPatches) break;
    }
    if (patches.empty()) return;
    // The same for all, so that neighbours have the same edges.
    double const most = std::sqrt(kMostTriangles / 2.0 / patches.size());
    int const steps = static_cast<int>(std::clamp(longest / 8, 2.0, std::min(most, 64.0)));
    for (Patch const& patch : patches) {
      EndIfCancelled();
      AddPatch(patch, colors, steps);
    }
  }

  static void AddInnerPoints(Patch& patch) {
    Point const* const p = patch.points;
    auto const inner = [&](Point corner, Point next, Point other, Point far, Point farOther, Point a, Point b,
                           Point opposite) {
      return (corner * -4 + (next + other) * 6 - (far + farOther) * 2 + (a + b) * 3 - opposite) * (1.0 / 9);
    };
    patch.points[12] = inner(p[0], p[1], p[11], p[3], p[9], p[8], p[4], p[6]);
    patch.points[13] = inner(p[3], p[4], p[2], p[6], p[0], p[11], p[7], p[9]);
    patch.points[14] = inner(p[6], p[7], p[5], p[9], p[3], p[2], p[10], p[0]);
    patch.points[15] = inner(p[9], p[10], p[8], p[0], p[6], p[5], p[1], p[3]);
  }

  void AddPatch(Patch const& patch, std::vector<double> const& colors, int steps) {
    // The place of each control point in the file, by column and row.
    constexpr int kPlaces[4][4] = {{0, 1, 2, 3}, {11, 12, 13, 4}, {10, 15, 14, 5}, {9, 8, 7, 6}};
    std::vector<std::array<double, 4>> weights(steps + 1);
    for (int i = 0; i <= steps; i++) {
      double const t = double(i) / steps, u = 1 - t;
      weights[i] = {u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t};
    }
    std::vector<Point> places;
    places.reserve(size_t(steps + 1) * (steps + 1));
    uint32_t const first = NextColor();
    for (int i = 0; i <= steps; i++) {
      for (int j = 0; j <= steps; j++) {
        Vertex vertex;
        for (int column = 0; column < 4; column++) {
          for (int row = 0; row < 4; row++) {
            vertex.place = vertex.place + patch.points[kPlaces[column][row]] * (weights[i][column] * weights[j][row]);
          }
        }
        double const u = double(i) / steps, v = double(j) / steps;
        for (int k = 0; k < components_; k++) {
          auto const at = [&](int corner) { return colors[patch.corners[corner] + k]; };
          vertex.color[k] = (1 - u) * ((1 - v) * at(0) + v * at(1)) + u * ((1 - v) * at(3) + v * at(2));
        }
        places.push_back(vertex.place);
        PutColor(vertex);
      }
    }
    auto const at = [&](int i, int j) {
      int const place = i * (steps + 1) + j;
      return Placed{places[place], first + static_cast<uint32_t>(place * width_)};
    };
    for (int i = 0; i < steps; i++) {
      for (int j = 0; j < steps; j++) {
        AddTriangle(at(i, j), at(i + 1, j), at(i, j + 1));
        AddTriangle(at(i + 1, j), at(i, j + 1), at(i + 1, j + 1));
      }
    }
  }

  Common const& common_;
  DisplayList& list_;
  BitReader bits_;
  std::vector<Limits> const decode_;
  int const coordinateBits_, componentBits_, flagBits_, components_;
  int width_;  // numbers that the list keeps of each colour
  DisplayList::Mesh mesh_;
  Conversion conversion_;
};

}  // namespace

Shading ReadShading(QorObj object, Matrix const& matrix, bool isPattern, PixelColors const& colors,
                    GraphicState const& state, DisplayList& list, ColorTables& tables) {
  Shading shading;
  shading.isPattern = isPattern;
  shading.space = ColorSpace::From(GetEntry(object, Names::ColorSpace));
  shading.box = ReadBox(GetEntry(object, Names::BBox));
  if (shading.space->IsPattern()) Fail(EngineError::BadArgument);
  if (std::vector<double> background = NumbersOf(GetEntry(object, Names::Background));
      isPattern && !background.empty()) {
    background.resize(shading.space->Components());
    colors.Convert(*shading.space, background.data(), state, shading.background.emplace().data());
  }
  std::shared_ptr<Function const> function;
  if (QorObj const entry = GetEntry(object, Names::Function); !IsNull(entry)) function = Function::From(entry);
  Common const common{colors, state, object, matrix, shading.space, function, shading.background, tables};

  int const type = GetInteger(GetEntry(object, Names::ShadingType));
  std::vector<double> const coordinates = NumbersOf(GetEntry(object, Names::Coords));
  if (type == 1) {
    shading.source = std::make_shared<ByPlace>(common);
  } else if (type == 2 && coordinates.size() >= 4 && function) {
    shading.source = std::make_shared<Axial>(common, coordinates);
  } else if (type == 3 && coordinates.size() >= 6 && function) {
    shading.source = std::make_shared<Radial>(common, coordinates);
  } else if (type >= 4 && type <= 7 && TypeOf(object) == ObjectType::Stream) {
    shading.mesh = MeshReader(common, list).Read(type);
  } else {
    Fail(EngineError::BadArgument);
  }
  return shading;
}
