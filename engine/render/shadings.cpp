/*
 * Turns a shading object into something that can be painted. ReadShading gathers what all types
 * share in a Common; types 1 to 3 then become a Source, and types 4 to 7 are read at once into
 * triangles, colors and a mesh of the display list. A Source is asked for runs of pixels later, so
 * it copies or shares what it needs from the Common, which lives only as long as the call. It maps
 * the middle of each pixel back through an inverse matrix and finds the color there, through a
 * table for types 2 and 3 and by calling the function for type 1. Mesh colors are converted after
 * the last triangle, since dividing triangles adds new ones.
 */
#include "engine/render/shadings.h"

#include <cstring>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/content/mesh_data.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "engine/render/outlines.h"

namespace {

using Pixel = std::array<uint8_t, PixelKind::kMostChannels>;

// Mesh parameters are stored as places from 0 to kTableSize - 1, so the table of a mesh must have
// just this size.
constexpr int kTableSize = 1024;            // colors of a shading with one parameter
constexpr size_t kMostTriangles = 1 << 22;  // of a mesh

// Rounds to the nearest step: 0.5 becomes 128, and 1 becomes 255 without running over.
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

  // The colors for a parameter that goes from `low` to `high`.
  std::shared_ptr<std::vector<uint8_t> const> Table(Limits domain, int size = kTableSize) const {
    // Neither the domain nor the size is part of the key: the first call for an object settles
    // both. Callers therefore have to derive them from the object alone, as they do here.
    std::shared_ptr<std::vector<uint8_t> const>& known = tables[{object.value, &colors}];
    if (!known) known = std::make_shared<std::vector<uint8_t> const>(MakeTable(domain, size));
    return known;
  }
  std::vector<uint8_t> MakeTable(Limits domain, int size) const {
    if (function->Inputs() != 1 || function->Outputs() != space->Components()) Fail(EngineError::BadArgument);
    int const channels = colors.Kind().channels;
    std::vector<double> inputs(size), components(size_t(size) * space->Components());
    for (int i = 0; i < size; i++) {
      // Both ends are hit exactly: with 1024 inputs, 0 gives `low` and 1023 gives `high`. A size
      // of 1 would divide by zero.
      inputs[i] = domain.low + (domain.high - domain.low) * i / (size - 1);
    }
    function->Evaluate(inputs.data(), components.data(), size);
    std::vector<double> results(size_t(size) * channels);
    colors.From(*space, state)->Convert(components.data(), results.data(), size);
    std::vector<uint8_t> table(results.size());
    std::transform(results.begin(), results.end(), table.begin(), ToByte);
    return table;
  }
};

// ---- Along a line, and between circles ------------------------------------------------------------------------------

// Colors of one parameter, from 0 to 1.
class ByParameter : public Source {
 public:
  ByParameter(Common const& common, std::vector<double> const& coordinates)
      : channels_(common.colors.Kind().channels), background_(common.background) {
    std::vector<double> const domain = NumbersOf(GetEntry(common.object, Names::Domain));
    // Gradients that repeat have many pieces, of which a page may show but a few.
    constexpr size_t kPerPiece = 8, kMostPieces = 1 << 17;
    // A function of 300 pieces gets 300 * 8 = 2400 colors, and `last_` is 2399. The cap on pieces
    // keeps a table at 1 << 20 colors at most.
    last_ =
        static_cast<int>(std::max<size_t>(kTableSize, std::min(common.function->Pieces(), kMostPieces) * kPerPiece)) -
        1;
    table_ = common.Table(domain.size() < 2 ? Limits() : Limits{domain[0], domain[1]}, last_ + 1);
    QorObj const extend = GetEntry(common.object, Names::Extend);
    extendsStart_ = GetBoolean(GetItem(extend, 0));
    extendsEnd_ = GetBoolean(GetItem(extend, 1));
    std::optional<Matrix> const inverse = common.matrix.Inverse();
    if (!inverse) Fail(EngineError::BadArgument);
    fromPixels_ = *inverse;
    // Derived classes compute with these numbers without testing them again.
    for (double const value : coordinates) {
      if (!std::isfinite(value)) Fail(EngineError::BadArgument);
    }
  }

  bool HasAlpha() const override { return !background_; }

 protected:
  // `parameter` answers NaN where nothing is painted.
  template <class Parameter>
  void Fill(int x, int y, int count, uint8_t* colors, uint8_t* alpha, Parameter&& parameter) const {
    // Pixels are sampled in their middle. Going one pixel to the right is the same step
    // everywhere, so only the start needs the whole matrix.
    Point const start = fromPixels_({x + 0.5, y + 0.5}), step = fromPixels_.Direction({1, 0});
    for (int i = 0; i < count; i++, colors += channels_) {
      double const t = parameter(start + step * i);
      // False for NaN as well as for the -1 of Extended. Such pixels take the background, or
      // without one the first color of the table with an alpha of 0.
      bool const isPainted = t >= 0 && t <= 1;
      uint8_t const* color = isPainted     ? table_->data() + size_t(t * last_ + 0.5) * channels_
                             : background_ ? background_->data()
                                           : table_->data();
      CopyPixel(channels_, colors, color);
      alpha[i] = isPainted || background_ ? 255 : 0;
    }
  }

  // Where it goes on behind its ends, the color stays the same.
  double Extended(double t) const {
    if (t < 0 && !extendsStart_) return -1;
    if (t > 1 && !extendsEnd_) return -1;
    return std::clamp((t + margin_) / (1 + 2 * margin_), 0.0, 1.0);
  }

  // Lets each color be the average under a pixel, across which the parameter changes at a steady pace. Programs draw
  // the borders of tables as gradients that are shorter than two pixels: between the middles of these, lines vanish.
  void Soften(Point perLength) {
    constexpr double kLongest = 32;  // in pixels
    constexpr int kColors = 512;     // are enough for that, and pages may have thousands of such gradients
    auto const change = [&](Point way) { return std::abs(way.x * perLength.x + way.y * perLength.y); };
    // The parameter's change across one pixel, along the direction in which it is larger. A
    // gradient 2 pixels long gives 0.5, and so a margin of 0.25 on both sides.
    double const width = std::max(change(fromPixels_.Direction({1, 0})), change(fromPixels_.Direction({0, 1})));
    // Goes on only for gradients shorter than 32 pixels whose table has the ordinary size. The
    // negated test also stops at NaN.
    if (!(width * kLongest > 1 && std::isfinite(width)) || last_ >= kTableSize) return;
    margin_ = width / 2;
    std::vector<uint8_t> const& sharp = *table_;
    std::vector<uint8_t> soft(size_t(kColors) * channels_);
    // One entry more than there are colors, so that the difference of two entries is the sum of
    // the colors between them.
    std::vector<double> sums(last_ + 2);  // of the colors before each
    for (int k = 0; k < channels_; k++) {
      for (int i = 0; i <= last_; i++) sums[i + 1] = sums[i] + sharp[size_t(i) * channels_ + k];
      // From the start to a parameter, also behind the ends.
      auto const sumTo = [&](double t) {
        // Here each color covers a stretch of equal length, not a point, so the whole range is
        // last_ + 1 stretches. Places outside are clamped, and what lies beyond is added with the
        // color of that end, negative before the start.
        double const place = t * (last_ + 1), inside = std::clamp(place, 0.0, last_ + 1.0);
        int const i = std::min(static_cast<int>(inside), last_);
        double const beyond = (place - inside) * sharp[(place < 0 ? 0 : size_t(last_)) * channels_ + k];
        return sums[i] + (inside - i) * (sums[i + 1] - sums[i]) + beyond;
      };
      for (int i = 0; i < kColors; i++) {
        // With a width of 0.5, the entries run from -0.25 to 1.25, the same range that Extended
        // maps to 0 and 1.
        double const t = double(i) / (kColors - 1) * (1 + width) - margin_;
        double const average = (sumTo(t + margin_) - sumTo(t - margin_)) / (width * (last_ + 1));
        soft[size_t(i) * channels_ + k] = static_cast<uint8_t>(average + 0.5);
      }
    }
    // A new table takes the place of the old one, which the color tables may still hand out to
    // other shadings.
    table_ = std::make_shared<std::vector<uint8_t> const>(std::move(soft));
    last_ = kColors - 1;
  }

  bool extendsStart_, extendsEnd_;

 private:
  int const channels_;
  std::optional<Pixel> const background_;
  std::shared_ptr<std::vector<uint8_t> const> table_;
  int last_;           // of its colors
  double margin_ = 0;  // that the table has before the start and behind the end
  Matrix fromPixels_;
};

class Axial : public ByParameter {
 public:
  Axial(Common const& common, std::vector<double> const& c) : ByParameter(common, c), start_{c[0], c[1]} {
    Point const way{c[2] - c[0], c[3] - c[1]};
    double const square = way.x * way.x + way.y * way.y;
    if (square > 0) {
      // The parameter per unit of way. For an axis 200 long in x this is 200 / 40000 = 0.005, so a
      // point 100 along it gets 0.5.
      perLength_ = way * (1 / square);
      Soften(perLength_);
    } else {  // it paints nothing
      // The NaN reaches Fill through Extended, so at most the background is seen.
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

// The circle for t has its center at start + t * way and the radius radius_ + t * growth_. Members
// are initialized in the order of their declaration, and `a_` and `touch_` rely on those before
// them.
class Radial : public ByParameter {
 public:
  Radial(Common const& common, std::vector<double> const& c)
      : ByParameter(common, c),
        start_{c[0], c[1]},
        way_{c[3] - c[0], c[4] - c[1]},
        radius_(c[2]),
        growth_(c[5] - c[2]),
        a_(way_.x * way_.x + way_.y * way_.y - growth_ * growth_),
        // Files round their numbers: circles that all but touch on one side do.
        touch_(std::abs(a_) <= 1e-6 * growth_ * growth_) {}

  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    Fill(x, y, count, colors, alpha, [&](Point p) { return At(p - start_); });
  }

 private:
  // Of the circles through the point the last one counts.
  double At(Point p) const {
    double const b = p.x * way_.x + p.y * way_.y + radius_ * growth_;
    double const c = p.x * p.x + p.y * p.y - radius_ * radius_;
    // Without the square term one solution is left, c / (2 * b). If `b` is 0 too, as for two equal
    // circles, nothing is painted.
    if (touch_) return b != 0 ? Checked(c / (2 * b)) : -1;
    double const square = b * b - a_ * c;
    if (!(square >= 0)) return -1;
    // Giving the root the sign of `a_` makes this the larger t in both cases. With a = -1, b = 1
    // and c = 3 the root is -2: t is (1 - 2) / -1 = 1, and the other one (1 + 2) / -1 = -3.
    double const root = std::copysign(std::sqrt(square), a_), t = Checked((b + root) / a_);
    // The smaller t counts only where the larger one has a negative radius or lies behind an end
    // that is not extended.
    return t >= 0 ? t : Checked((b - root) / a_);
  }
  // A negative radius solves the equation as well, but is no circle.
  double Checked(double t) const { return radius_ + t * growth_ >= 0 ? Extended(t) : -1; }

  Point const start_, way_;
  double const radius_, growth_, a_;
  bool const touch_;
};

// ---- By a function of the place -------------------------------------------------------------------------------------

class ByPlace : public Source {
 public:
  explicit ByPlace(Common const& common)
      : function_(common.function),
        conversion_(common.colors.From(*common.space, common.state)),
        limits_(common.space->ComponentLimits()),
        background_(common.background) {
    std::vector<double> const domain = NumbersOf(GetEntry(common.object, Names::Domain));
    // The file gives both limits of x and then both of y, while the box takes the lower corner
    // before the upper one.
    if (domain.size() >= 4) domain_ = {domain[0], domain[2], domain[1], domain[3]};
    std::optional<Matrix> const inverse =
        (ReadMatrix(GetEntry(common.object, Names::Matrix)) * common.matrix).Inverse();
    // One output for each input of the conversion is what keeps Read in step as it walks through
    // the components.
    if (!inverse || !function_ || function_->Inputs() != 2 || function_->Outputs() != conversion_->Inputs()) {
      Fail(EngineError::BadArgument);
    }
    fromPixels_ = *inverse;
  }

  bool HasAlpha() const override { return !background_; }

  // Works in blocks of 32 pixels, so that the buffers fit on the stack. The function is also
  // called for points outside the domain; their alpha, or the background written last, hides the
  // result.
  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    constexpr int kBlock = 32;
    int const channels = conversion_->Outputs();
    double places[2 * kBlock], components[kBlock * Function::kMostOutputs];
    // Samples become other colors many times as fast as single colors do.
    uint16_t samples[kBlock * Function::kMostOutputs], results[kBlock * PixelKind::kMostChannels];
    for (int done = 0; done < count; done += kBlock) {
      EndIfCancelled();  // functions may take milliseconds
      int const part = std::min(kBlock, count - done);
      for (int i = 0; i < part; i++) {
        Point const p = fromPixels_({x + done + i + 0.5, y + 0.5});
        places[2 * i] = p.x, places[2 * i + 1] = p.y;
        alpha[done + i] = domain_.Contains(p) || background_ ? 255 : 0;
      }
      function_->Evaluate(places, components, part);
      double const* component = components;
      uint16_t* sample = samples;
      for (int i = 0; i < part; i++) {
        for (Limits const& limits : limits_) {
          // Samples count from 0 to 65535 over the range of their component, whatever its limits
          // are.
          double const place = (*component++ - limits.low) / (limits.high - limits.low);
          *sample++ = static_cast<uint16_t>(Limits().Clip(place) * UINT16_MAX + 0.5);
        }
      }
      conversion_->Convert(samples, results, part);
      uint8_t* const out = colors + size_t(done) * channels;
      // 257 * 255 is 65535, so this rounds to the nearest byte: 65535 gives 255, and 32768 gives
      // 128.
      std::transform(results, results + part * channels, out,
                     [](uint16_t result) { return static_cast<uint8_t>((result + 128) / 257); });
      // Must follow the conversion, which has just written all pixels of the block.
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
  std::vector<Limits> const limits_;  // of the components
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
  // Takes the highest bits first, in parts that end with a byte: 12 bits from the start of a byte
  // come as 8 and then 4. Behind the end it reads zeros, and for a width of 0 it answers 0.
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
  size_t Left() const { return bytes_.size() * 8 - std::min(place_, bytes_.size() * 8); }
  // Moves up to the next whole byte: 13 becomes 16, and 16 stays.
  void EndByte() { place_ = (place_ + 7) / 8 * 8; }

 private:
  std::string const bytes_;
  size_t place_ = 0;
};

// Reads the vertices of a mesh from its stream and adds triangles to the list as it goes. Vertices
// name their color by its future place in the list, and PutColors fills these places at the end.
// One object serves for one call of Read, which moves the mesh away.
class MeshReader {
 public:
  MeshReader(Common const& common, DisplayList& list, PixelBox const& page)
      : common_(common),
        list_(list),
        page_{double(page.left), double(page.top), double(page.right), double(page.bottom)},
        outline_(list),
        bits_(BytesOf(common.object, kMostData)),
        decode_(LimitsOf(GetEntry(common.object, Names::Decode))),
        coordinateBits_(GetInteger(GetEntry(common.object, Names::BitsPerCoordinate))),
        componentBits_(GetInteger(GetEntry(common.object, Names::BitsPerComponent))),
        flagBits_(GetInteger(GetEntry(common.object, Names::BitsPerFlag))),
        components_(common.function ? 1 : common.space->Components()),
        mixesEvenly_(common.function ||
                     (common.colors.Kind().family != PixelKind::Inks && MixesEvenly(*common.space))) {
    auto const isWidth = [](int bits) { return bits >= 1 && bits <= 32; };
    // Flags may have a width of 0, since lattices have none. The ranges needed are those of x, y
    // and each component.
    if (!isWidth(coordinateBits_) || !isWidth(componentBits_) || flagBits_ < 0 || flagBits_ > 32 ||
        decode_.size() < size_t(components_) + 2) {
      Fail(EngineError::BadArgument);
    }
    mesh_.first = static_cast<uint32_t>(list.triangles.size());
    if (common.function) mesh_.table = *common.Table(decode_[2]);
    width_ = common.function ? 1 : common.colors.Kind().channels;
    firstColor_ = static_cast<uint32_t>(list.meshColors.size());
  }

  void Read(int type, Shading& shading) {
    if (type == 4) ReadFree();
    if (type == 5) ReadLattice();
    if (type >= 6) ReadPatches(type == 7);
    // Only now are all colors known. It has to come before the padding, as the places of the
    // vertices count from `firstColor_` without gaps.
    PutColors();
    list_.meshColors.resize(list_.meshColors.size() + 3);  // since players read four at a time
    shading.outline = outline_.Finish();
    shading.bounds = outline_.Bounds();
    shading.pixels = pixels_;
    mesh_.count = static_cast<uint32_t>(list_.triangles.size()) - mesh_.first;
    for (uint32_t i = 0; i < mesh_.count; i++) {
      // Each group of triangles gets its own top and bottom. They start the wrong way round, so
      // that the first corner replaces both.
      if (i % mesh_.kGroup == 0) mesh_.rows.emplace_back(Cells::kFarthest, -Cells::kFarthest);
      auto& [top, bottom] = mesh_.rows.back();
      for (PixelPoint const& corner : list_.triangles[mesh_.first + i].corners) {
        top = std::min(top, corner.y);
        bottom = std::max(bottom, corner.y);
      }
    }
    shading.mesh = static_cast<uint32_t>(list_.meshes.size());
    list_.meshes.push_back(std::move(mesh_));
  }

 private:
  static constexpr size_t kMostData = size_t{1} << 27;
  // Whether mixing the components of two colors gives about the same as mixing the converted
  // colors. Where not, AddTriangle divides.
  static bool MixesEvenly(ColorSpace const& space) {
    Atom const family = space.Family();
    return space.Components() < 4 && family != Names::Lab && family != Names::Separation && family != Names::DeviceN;
  }

  // All bits set stand for the upper limit: of 8 bits over -100 to 100, 255 gives 100 and 0 gives
  // -100.
  double Number(int bits, Limits const& limits) {
    double const highest = bits == 32 ? 4294967295.0 : double((uint64_t{1} << bits) - 1);
    return limits.low + bits_.Next(bits) * (limits.high - limits.low) / highest;
  }
  Point ReadPoint() {
    // The declarations run one after the other, so x is read first. As two arguments of one call,
    // the order would be left open.
    double const x = Number(coordinateBits_, decode_[0]), y = Number(coordinateBits_, decode_[1]);
    return common_.matrix({x, y});
  }

  struct Vertex {
    Point place;     // in pixels
    uint32_t color;  // where it begins in the list
  };
  using Components = std::array<double, Function::kMostOutputs>;  // or the parameter of the function

  // Sets the first `components_` entries alone; nothing may read those behind them.
  Components ReadColor() {
    Components color;
    for (int k = 0; k < components_; k++) color[k] = Number(componentBits_, decode_[2 + k]);
    return color;
  }
  size_t VertexBits() const { return size_t(2) * coordinateBits_ + size_t(components_) * componentBits_; }

  // Vertex n begins at n * components_ in `colors_` and at firstColor_ + n * width_ in the list.
  // Both have to grow in step, since ColorOf computes one from the other.
  Vertex Add(Point place, Components const& color) {
    colors_.insert(colors_.end(), color.begin(), color.begin() + components_);
    return {place, firstColor_ + colorCount_++ * width_};
  }

  // With 3 components and 4 channels, the color at firstColor_ + 20 is vertex 5, which begins at
  // 15. The pointer holds until the next Add, which may move the vector.
  double const* ColorOf(Vertex const& vertex) const {
    return &colors_[size_t(vertex.color - firstColor_) / width_ * components_];
  }

  // What the list keeps of all colors: their channels, or their places in the table.
  void PutColors() {
    if (common_.function) {
      for (double const parameter : colors_) {
        double const part = (parameter - decode_[2].low) / (decode_[2].high - decode_[2].low);
        // Stored as a float from 0 to 1023, so that players can mix between the corners before
        // they look up the color.
        list_.meshColors.push_back(static_cast<float>(Limits().Clip(part) * (kTableSize - 1)));
      }
      return;
    }
    constexpr uint32_t kBlock = 64;
    Conversion const conversion = common_.colors.From(*common_.space, common_.state);
    double results[kBlock * PixelKind::kMostChannels];
    for (uint32_t done = 0; done < colorCount_; done += kBlock) {
      uint32_t const part = std::min(kBlock, colorCount_ - done);
      conversion->Convert(colors_.data() + size_t(done) * components_, results, part);
      for (uint32_t i = 0; i < part * width_; i++) {
        list_.meshColors.push_back(static_cast<float>(Limits().Clip(results[i]) * 255));
      }
    }
  }

  // Few enough triangles lie upon each other in any mesh that is to be seen.
  bool IsFull() const {
    constexpr double kMostPages = 64, kMostPixels = 1 << 28;
    return list_.triangles.size() - mesh_.first >= kMostTriangles ||
           pixels_ > kMostPages * page_.Width() * page_.Height() + kMostPixels;
  }

  void AddPlain(Vertex const& a, Vertex const& b, Vertex const& c, bool isAtEdge) {
    DisplayList::Triangle triangle{{}, {a.color, b.color, c.color}, isAtEdge};
    Box box = Box::Empty();
    for (int k = 0; k < 3; k++) {
      Point const p = (k == 0 ? a : k == 1 ? b : c).place;
      // Written so that NaN is left out as well.
      if (!(std::abs(p.x) < Cells::kFarthest && std::abs(p.y) < Cells::kFarthest)) {
        turns_ = kBothWays;  // since it is missing
        return;
      }
      triangle.corners[k] = {static_cast<float>(p.x), static_cast<float>(p.y)};
      box.Add(p);
    }
    // Gathers the directions as bits, so that AddGrid sees whether all its triangles turn the same
    // way.
    turns_ |= TurnOf(triangle);
    box = box.Intersection(page_);
    if (!box.IsEmpty()) pixels_ += (box.Width() + 1) * (box.Height() + 1);
    list_.triangles.push_back(triangle);
    constexpr size_t kBetweenChecks = 1 << 12;
    if (list_.triangles.size() % kBetweenChecks == 0) {
      constexpr int64_t kWorkForTriangle = 100;
      EndIfCancelled(kBetweenChecks * kWorkForTriangle);
      list_.CheckSize();
    }
  }

  // As many as it takes for colors that are more than mixtures of those of the corners. Whether an edge is divided
  // depends on nothing else, so that neighbours agree on it.
  void AddTriangle(Vertex const& a, Vertex const& b, Vertex const& c, bool isAtEdge) {
    if (mixesEvenly_) return AddPlain(a, b, c, isAtEdge);
    constexpr double kMostDifference = 1.0 / 8, kShortest = 8;  // of the components, and pixels
    auto const difference = [&](Vertex const& from, Vertex const& to) {
      Point const way = to.place - from.place;
      if (std::hypot(way.x, way.y) < kShortest) return 0.0;
      double farthest = 0;
      for (int k = 0; k < components_; k++) {
        double const step = std::abs(ColorOf(from)[k] - ColorOf(to)[k]);
        farthest = std::max(farthest, step / std::abs(decode_[2 + k].high - decode_[2 + k].low));
      }
      return farthest;
    };
    double const first = difference(a, b), second = difference(b, c), third = difference(c, a);
    double const most = std::max({first, second, third});
    if (!(most > kMostDifference) || IsFull()) return AddPlain(a, b, c, isAtEdge);
    // Turns the corners round until the edge to divide is the first. This keeps their direction,
    // on which TurnOf depends.
    if (most > first) return most > second ? AddTriangle(c, a, b, isAtEdge) : AddTriangle(b, c, a, isAtEdge);
    Components color;
    for (int k = 0; k < components_; k++) color[k] = (ColorOf(a)[k] + ColorOf(b)[k]) / 2;
    Vertex const middle = Add((a.place + b.place) * 0.5, color);
    AddTriangle(a, middle, c, isAtEdge);
    AddTriangle(middle, b, c, isAtEdge);
  }

  // ---- Outlines: what neighbours have in common counts in both directions, and so not at all.

  static constexpr int kClockwise = 1, kCounterclockwise = 2, kBothWays = 3;
  // The sign of twice the area. Since y grows downwards, a positive one is clockwise on the page.
  // Triangles without area answer 0 and take no part in outlines.
  static int TurnOf(DisplayList::Triangle const& triangle) {
    PixelPoint const* const p = triangle.corners;
    double const area =
        (double{p[1].x} - p[0].x) * (double{p[2].y} - p[0].y) - (double{p[2].x} - p[0].x) * (double{p[1].y} - p[0].y);
    return area > 0 ? kClockwise : area < 0 ? kCounterclockwise : 0;
  }

  // The outline of each triangle by itself, all made clockwise. Neighbours then run along their
  // common edge in opposite directions, while triangles that lie upon each other do not cancel
  // out.
  void AddOutlinesFrom(size_t first) {
    for (size_t i = first; i < list_.triangles.size(); i++) {
      DisplayList::Triangle& triangle = list_.triangles[i];
      triangle.isAtEdge = true;
      int const turn = TurnOf(triangle);
      if (!turn) continue;
      auto const corner = [&](int k) { return Point{triangle.corners[k].x, triangle.corners[k].y}; };
      outline_.Move(corner(0));
      outline_.Line(corner(turn == kClockwise ? 1 : 2));
      outline_.Line(corner(turn == kClockwise ? 2 : 1));
    }
  }

  // Row by row: what comes later lies on top. The points lead around it, along the first row first.
  void AddGrid(std::vector<Vertex> const& vertices, int columns, std::vector<Point> around) {
    int const rows = static_cast<int>(vertices.size() / columns);
    auto const at = [&](int column, int row) -> Vertex const& { return vertices[size_t(row) * columns + column]; };
    size_t const first = list_.triangles.size();
    turns_ = 0;
    for (int row = 1; row < rows; row++) {
      for (int column = 1; column < columns; column++) {
        // Both triangles of a cell share a diagonal and turn the same way as long as the cell is
        // not folded.
        AddTriangle(at(column - 1, row - 1), at(column, row - 1), at(column - 1, row), row == 1 || column == 1);
        AddTriangle(at(column, row), at(column - 1, row), at(column, row - 1),
                    row == rows - 1 || column == columns - 1);
      }
    }
    // In a folded grid, or one with a triangle missing, the line around it no longer bounds what
    // is painted. If all triangles turn one way, that line is enough, and it is much shorter.
    if (turns_ == kBothWays) return AddOutlinesFrom(first);
    if (!turns_) return;
    if (turns_ == kCounterclockwise) std::reverse(around.begin(), around.end());
    outline_.Move(around[0]);
    for (size_t i = 1; i < around.size(); i++) outline_.Line(around[i]);
  }

  // ---- Triangles

  Vertex ReadVertex() {
    Point const place = ReadPoint();
    Components const color = ReadColor();
    bits_.EndByte();
    return Add(place, color);
  }

  void ReadFree() {
    Vertex corners[3];
    int have = 0;
    while (!IsFull() && bits_.HasMore(flagBits_ + VertexBits())) {
      EndIfCancelled();
      uint32_t const flag = bits_.Next(flagBits_) & 3;
      Vertex const vertex = ReadVertex();
      // The flags of the second and third vertex of a new triangle are ignored. A flag of 0 after
      // a complete one starts afresh.
      if (have < 3 || flag == 0) {
        if (have >= 3) have = 0;
        corners[have++] = vertex;
      } else {
        // From the corners A, B, C and a new D, flag 1 makes B, C, D; the others make A, C, D.
        if (flag == 1) corners[0] = corners[1];
        corners[1] = corners[2];
        corners[2] = vertex;
      }
      if (have == 3) AddTriangle(corners[0], corners[1], corners[2], true);
    }
    AddOutlinesFrom(mesh_.first);
  }

  void ReadLattice() {
    int const columns = GetInteger(GetEntry(common_.object, Names::VerticesPerRow));
    if (columns < 2 || columns > (1 << 20)) Fail(EngineError::BadArgument);
    std::vector<Vertex> vertices;
    // Takes whole rows only, so that an incomplete last one is dropped. Each vertex brings about
    // two triangles, hence half their limit.
    while (vertices.size() < kMostTriangles / 2 && bits_.HasMore(VertexBits() * columns)) {
      EndIfCancelled();
      for (int i = 0; i < columns; i++) vertices.push_back(ReadVertex());
    }
    if (vertices.empty()) return;
    std::vector<Point> around;
    size_t const last = vertices.size() - columns;
    // Leads along the first row, down the right side, back along the last row and up the left
    // side. With 3 columns and 2 rows these are the vertices 0, 1, 2, 5, 4, 3 and 3 once more; the
    // doubled point adds no length.
    for (int i = 0; i < columns; i++) around.push_back(vertices[i].place);
    for (size_t i = 2 * columns - 1; i < vertices.size(); i += columns) around.push_back(vertices[i].place);
    for (int i = columns - 2; i >= 0; i--) around.push_back(vertices[last + i].place);
    for (size_t i = last; i > 0; i -= columns) around.push_back(vertices[i].place);
    AddGrid(vertices, columns, std::move(around));
  }

  // ---- Patches

  struct Patch {
    Point points[16];  // as the file has them: around the edge, and for tensors those within
    Components colors[4];
  };

  void ReadPatches(bool isTensor) {
    int const pointCount = isTensor ? 16 : 12;
    auto const bitsOf = [&](int points, int colors) {
      return size_t(points) * 2 * coordinateBits_ + size_t(colors) * components_ * componentBits_;
    };
    Patch patch;
    for (bool isFirst = true; !IsFull() && bits_.HasMore(flagBits_ + 1); isFirst = false) {
      EndIfCancelled();
      // The first patch has none before it to share an edge with, so its flag counts as 0.
      uint32_t const flag = bits_.Next(flagBits_) & (isFirst ? 0 : 3);
      int const oldPoints = flag ? 4 : 0, oldColors = flag ? 2 : 0;
      if (!bits_.HasMore(bitsOf(pointCount - oldPoints, 4 - oldColors))) break;
      if (flag) {  // one edge is that of the patch before
        Patch const before = patch;
        // Every third point is a corner: flag 1 takes the points 3 to 6, flag 3 the points 9, 10,
        // 11 and 0. The colors go the same way, 1 and 2 or 3 and 0.
        for (int i = 0; i < 4; i++) patch.points[i] = before.points[(3 * flag + i) % 12];
        for (int i = 0; i < 2; i++) patch.colors[i] = before.colors[(flag + i) % 4];
      }
      for (int i = oldPoints; i < pointCount; i++) patch.points[i] = ReadPoint();
      for (int i = oldColors; i < 4; i++) patch.colors[i] = ReadColor();
      bits_.EndByte();
      // Has to come before the box, which takes in all 16 points.
      if (!isTensor) AddInnerPoints(patch.points);
      Box around = Box::Empty();  // the patch lies within its points
      for (Point const p : patch.points) around.Add(p);
      // Patches off the page cost no triangles. They are left out only after reading, since the
      // next one may share their edge.
      if (around.Grown(1).Intersection(page_).IsEmpty()) continue;
      // The most patches that can still follow, each at its smallest size, and this one. With
      // 4194304 triangles free and 2048 patches, each gets sqrt(4194304 / 2 / 2048) = 32 steps,
      // and 32 * 32 * 2 * 2048 is the whole again.
      size_t const left = 1 + bits_.Left() / (flagBits_ + bitsOf(pointCount - 4, 2));
      AddPatch(patch, std::sqrt((kMostTriangles - (list_.triangles.size() - mesh_.first)) / 2.0 / left));
    }
  }

  // Of a patch. The sums are the same for both directions, so that neighbours agree on their common edge to the last
  // bit.
  struct Curve {
    Point p[4];

    Point At(double t) const {
      double const u = 1 - t;
      return (p[0] * (u * u * u) + p[3] * (t * t * t)) + (p[1] * (3 * u * u * t) + p[2] * (3 * u * t * t));
    }
    // How many lines are nowhere farther from it, as a power of two.
    int Lines(double farthest) const {
      Point const one = (p[0] + p[2]) - p[1] * 2, other = (p[1] + p[3]) - p[2] * 2;
      // The bound for lines along a cubic curve, from its largest second difference. A difference
      // of 10 and a distance of 0.1 give the root of 75, about 8.7, and so 16 lines.
      return PowerFor(std::sqrt(0.75 / farthest * std::max(std::hypot(one.x, one.y), std::hypot(other.x, other.y))));
    }
    // The same where there are only so many lines, and more steps.
    Point On(int lines, int step, int steps) const {
      int const each = std::max(1, steps / lines), rest = step % each;
      Point const before = At(double(step - rest) / steps);
      if (!rest) return before;
      double const part = double(rest) / each;
      return before * (1 - part) + At(double(step - rest + each) / steps) * part;
    }
  };
  static int PowerFor(double steps) {
    constexpr int kMostSteps = 64;
    int power = 1;
    while (power < steps && power < kMostSteps) power *= 2;
    return power;
  }

  // How many steps the colors need in both directions, since those of a triangle lie in a plane.
  int ColorSteps(Patch const& patch) const {
    constexpr double kSteps = 5.5;  // for the whole range
    double most = 0;
    for (int k = 0; k < components_; k++) {
      auto const at = [&](int corner) { return patch.colors[corner][k]; };
      double const twist = std::abs((at(0) + at(2)) - (at(1) + at(3)));
      most = std::max(most, twist / std::abs(decode_[2 + k].high - decode_[2 + k].low));
    }
    return PowerFor(kSteps * std::sqrt(most));
  }

  void AddPatch(Patch const& patch, double mostSteps) {
    constexpr double kReach = DisplayList::Triangle::kReach;
    Curve columns[4], rows[4];
    // Begins with what the colors need; the curves may raise each direction by itself, and the
    // limit for this patch then halves them again.
    int across = ColorSteps(patch), up = across;
    for (int i = 0; i < 4; i++) {
      // Fills both sets from the same points, so that rows and columns are two views of one net.
      for (int j = 0; j < 4; j++) columns[i].p[j] = rows[j].p[i] = patch.points[kPatchPoints[i][j]];
    }
    for (int i = 0; i < 4; i++) {
      across = std::max(across, rows[i].Lines(kReach));
      up = std::max(up, columns[i].Lines(kReach));
    }
    while (across > 1 && across > mostSteps) across /= 2;
    while (up > 1 && up > mostSteps) up /= 2;

    std::vector<Vertex> vertices;
    vertices.reserve(size_t(across + 1) * (up + 1));
    for (int j = 0; j <= up; j++) {
      double const v = double(j) / up;
      // The curve across the patch at this v. It serves for points within, while those on the
      // border come from the edges themselves, to agree with the neighbours.
      Curve const row{{columns[0].At(v), columns[1].At(v), columns[2].At(v), columns[3].At(v)}};
      for (int i = 0; i <= across; i++) {
        double const u = double(i) / across;
        Point place;
        if (j == 0 || j == up) {
          Curve const& edge = rows[j ? 3 : 0];
          place = edge.On(edge.Lines(kReach), i, across);
        } else if (i == 0 || i == across) {
          Curve const& edge = columns[i ? 3 : 0];
          place = edge.On(edge.Lines(kReach), j, up);
        } else {
          place = row.At(u);
        }
        Components color;
        for (int k = 0; k < components_; k++) {
          auto const at = [&](int corner) { return patch.colors[corner][k]; };
          // The corners go around: 0 at the start, 1 at the end of v, 2 opposite, and 3 at the end
          // of u.
          color[k] = (1 - u) * ((1 - v) * at(0) + v * at(1)) + u * ((1 - v) * at(3) + v * at(2));
        }
        vertices.push_back(Add(place, color));
      }
    }
    std::vector<Point> around;
    auto const follow = [&](Curve const& edge, bool isForward) {
      constexpr double kFlatness = 0.1;
      int const lines = edge.Lines(kFlatness);
      // Leaves out the end of the edge, since the next one begins with it. A backward edge starts
      // from its end for the same reason.
      for (int i = 0; i < lines; i++) around.push_back(edge.At(double(isForward ? i : lines - i) / lines));
    };
    follow(rows[0], true);
    follow(columns[3], true);
    follow(rows[3], false);
    follow(columns[0], false);
    AddGrid(vertices, across + 1, std::move(around));
  }

  Common const& common_;
  DisplayList& list_;
  Box const page_;
  ContourWriter outline_;
  BitReader bits_;
  std::vector<Limits> const decode_;
  int const coordinateBits_, componentBits_, flagBits_, components_;
  bool const mixesEvenly_;
  uint32_t width_;  // numbers that the list keeps of each color
  // The count is in colors, while `firstColor_` counts single numbers of the list.
  uint32_t firstColor_, colorCount_ = 0;
  std::vector<double> colors_;  // of all vertices
  double pixels_ = 0;           // of the page that the triangles may paint
  int turns_ = 0;               // of the last triangles
  DisplayList::Mesh mesh_;
};

}  // namespace

// Fails for types it does not know, for missing coordinates or functions, and for meshes that are
// not streams. Meshes leave `source` empty and are found through `mesh` instead.
Shading ReadShading(QorObj object, Matrix const& matrix, bool isPattern, PixelColors const& colors,
                    GraphicState const& state, DisplayList& list, PixelBox const& page, ColorTables& tables) {
  Shading shading;
  shading.isPattern = isPattern;
  shading.space = ColorSpace::From(GetEntry(object, Names::ColorSpace));
  shading.box = ReadBox(GetEntry(object, Names::BBox));
  if (shading.space->IsPattern()) Fail(EngineError::BadArgument);
  if (std::vector<double> background = NumbersOf(GetEntry(object, Names::Background));
      isPattern && !background.empty()) {
    // Missing components become 0 and extra ones are dropped, so that the conversion reads just as
    // many as the space has.
    background.resize(shading.space->Components());
    colors.Convert(*shading.space, background.data(), state, shading.background.emplace().data());
  }
  std::shared_ptr<Function const> function;
  if (QorObj const entry = GetEntry(object, Names::Function); !IsNull(entry)) function = Function::From(entry);
  // Made after the background, of which it takes a copy.
  Common const common{colors, state, object, matrix, shading.space, function, shading.background, tables};

  int const type = GetInteger(GetEntry(object, Names::ShadingType));
  std::vector<double> const coordinates = NumbersOf(GetEntry(object, Names::Coords));
  // ByPlace checks its function itself. The other two sources index the coordinates and use the
  // function right away, so both are tested here before they are built.
  if (type == 1) {
    shading.source = std::make_shared<ByPlace>(common);
  } else if (type == 2 && coordinates.size() >= 4 && function) {
    shading.source = std::make_shared<Axial>(common, coordinates);
  } else if (type == 3 && coordinates.size() >= 6 && function) {
    shading.source = std::make_shared<Radial>(common, coordinates);
  } else if (type >= 4 && type <= 7 && TypeOf(object) == ObjectType::Stream) {
    MeshReader(common, list, page).Read(type, shading);
  } else {
    Fail(EngineError::BadArgument);
  }
  return shading;
}
