// Display lists, and how players draw them.
#include <gtest/gtest.h>

#include <cmath>
#include <deque>
#include <random>

#include "engine/base/cancel.h"
#include "engine/base/workers.h"
#include "engine/render/outlines.h"
#include "engine/render/player.h"

namespace {

using Item = DisplayList::Item;

struct Picture {
  PixelKind kind;
  PixelBox box;
  std::vector<uint8_t> pixels, alpha;

  Picture(PixelKind kind, int width, int height, bool hasAlpha)
      : kind(kind), box{0, 0, width, height}, pixels(size_t(width) * height * kind.channels, hasAlpha ? 0 : 255) {
    if (hasAlpha) alpha.resize(size_t(width) * height);
  }
  Surface OnIt() {
    size_t const width = box.Width();
    return {kind, box, pixels.data(), width * kind.channels, alpha.empty() ? nullptr : alpha.data(), width};
  }
};

// One pixel of groups within groups, against the formulas of the imaging model for what is painted there.
class GroupFormulas {
 public:
  explicit GroupFormulas(unsigned seed) : random_(seed) {}

  void Compare() {
    list_ = {};
    shapes_.clear();
    Group const page = MakeGroup(0);
    Result const expected = Paint(page, 0, 0);
    Picture picture({PixelKind::Gray, 1}, 1, 1, true);
    Player().Play(list_, picture.OnIt(), picture.box);
    EXPECT_NEAR(expected.alpha, picture.alpha[0] / 255.0, 0.02);
    EXPECT_NEAR(expected.alpha * expected.color, picture.pixels[0] / 255.0, 0.02);
  }

 private:
  struct Group;
  struct Element {
    double shape = 1, opacity = 1, color = 0;
    BlendMode mode;
    std::vector<Group> group;  // one or none
  };
  struct Group {
    bool isIsolated = true, isKnockout = false;
    std::vector<Element> elements;
  };
  struct Result {
    double shape = 0, alpha = 0, color = 0;
  };

  int Next(int count) { return static_cast<int>(random_() % count); }

  Group MakeGroup(int depth) {
    Group group;
    if (depth) group.isIsolated = Next(2), group.isKnockout = Next(2);
    for (int i = 0; i < 3; i++) {
      Element element;
      element.mode = Next(2) ? BlendMode::Normal : Next(2) ? BlendMode::Multiply : BlendMode::Screen;
      DisplayList::Paint paint;
      paint.blendMode = element.mode;
      paint.opacity = static_cast<uint8_t>(Next(256));
      element.opacity = paint.opacity / 255.0;
      paint.color[0] = static_cast<uint8_t>(Next(256));
      element.color = paint.color[0] / 255.0;
      Item item{Item::Glyphs, {0, 0, 1, 1}};
      item.paint = static_cast<uint32_t>(list_.paints.size());
      list_.paints.push_back(paint);
      size_t const place = list_.items.size();
      if (depth < 3 && Next(3) == 0) {
        list_.items.push_back({});
        element.group.push_back(MakeGroup(depth + 1));
        item.kind = Item::Layer;
        item.first = static_cast<uint32_t>(list_.layers.size());
        item.count = static_cast<uint32_t>(list_.items.size() - place - 1);
        list_.layers.push_back(
            {{PixelKind::Gray, 1}, nullptr, element.group[0].isIsolated, element.group[0].isKnockout});
        list_.items[place] = item;
      } else {
        uint8_t const shape = Next(2) ? 255 : static_cast<uint8_t>(Next(256));
        element.shape = shape / 255.0;
        shapes_.push_back({0, 0, 1, 1, {shape}});
        item.first = static_cast<uint32_t>(list_.glyphs.size());
        item.count = 1;
        list_.glyphs.push_back({&shapes_.back(), 0, 0});
        list_.items.push_back(item);
      }
      group.elements.push_back(std::move(element));
    }
    return group;
  }

  static Result Paint(Group const& group, double backdropAlpha, double backdropColor) {
    double const a0 = group.isIsolated ? 0 : backdropAlpha, c0 = group.isIsolated ? 0 : backdropColor;
    double a = a0, c = c0;
    Result result;
    for (Element const& element : group.elements) {
      double const ab = group.isKnockout ? a0 : a, cb = group.isKnockout ? c0 : c;
      Result source{element.shape, element.shape, element.color};
      if (!element.group.empty()) source = Paint(element.group[0], ab, cb);
      double const f = source.shape, as = source.alpha * element.opacity, s = source.color;
      double const blended = element.mode == BlendMode::Normal     ? s
                             : element.mode == BlendMode::Multiply ? cb * s
                                                                   : cb + s - cb * s;
      result.shape += f - result.shape * f;
      result.alpha = (1 - f) * result.alpha + (f - as) * (group.isKnockout ? 0 : result.alpha) + as;
      double const next = a0 + result.alpha - a0 * result.alpha;
      if (next > 0) c = ((1 - f) * a * c + (f - as) * ab * cb + as * ((1 - ab) * s + ab * blended)) / next;
      a = next;
    }
    result.color = result.alpha > 0 ? c + (c - c0) * (a0 / result.alpha - a0) : 0;
    return result;
  }

  std::mt19937 random_;
  DisplayList list_;
  std::deque<GlyphMask> shapes_;
};

TEST(Render, GroupsFollowTheImagingModel) {
  for (unsigned seed = 0; seed < 2000 && !HasFailure(); seed++) {
    SCOPED_TRACE(seed);
    GroupFormulas(seed).Compare();
  }
}

// All that lists can hold, at random.
DisplayList MakeList(int width, int height, PixelKind kind) {
  std::mt19937 random(1);
  auto const next = [&](int count) { return static_cast<int>(random() % count); };
  PixelBox const all{0, 0, width, height};
  DisplayList list;
  auto const path = [&] {
    ContourWriter writer(list);
    auto const point = [&] {
      return Point{next(width * 16) / 8.0 - width / 2.0, next(height * 16) / 8.0 - height / 2.0};
    };
    writer.Move(point());
    for (int i = 0; i < 3; i++) writer.Line(point()), writer.Curve(point(), point(), point());
    return writer.Finish();
  };
  for (int i = 0; i < 60; i++) {
    DisplayList::Paint paint;
    for (uint8_t& value : paint.color) value = static_cast<uint8_t>(next(256));
    if (next(3) == 0) paint.opacity = static_cast<uint8_t>(next(256));
    if (next(4) == 0) paint.blendMode = static_cast<BlendMode>(1 + next(16));
    if (next(4) == 0) paint.channels = next(8);
    if (next(4) == 0 && !list.masks.empty()) paint.softMask = next(static_cast<int>(list.masks.size()));
    list.paints.push_back(paint);
    DisplayList::Contours const contours = path();
    if (next(4) == 0) {
      list.masks.push_back({next(2) ? DisplayList::Mask::Path : DisplayList::Mask::EvenOddPath,
                            next(static_cast<int>(list.masks.size()) + 1) - 1,
                            all,
                            0,
                            contours.first,
                            contours.count,
                            kind,
                            {},
                            nullptr});
    }
    Item item{next(2) ? Item::Path : Item::EvenOddPath,
              all,
              static_cast<uint32_t>(i),
              next(static_cast<int>(list.masks.size()) + 1) - 1,
              contours.first,
              contours.count};
    if (next(5) == 0) {  // all since the last few become a group
      size_t const count = std::min<size_t>(list.items.size(), next(6));
      item = {Item::Layer,
              all,
              static_cast<uint32_t>(i),
              item.clip,
              static_cast<uint32_t>(list.layers.size()),
              static_cast<uint32_t>(count)};
      list.layers.push_back({kind, nullptr, next(2) == 0, next(2) == 0});
      bool isWhole = true;
      for (size_t k = list.items.size() - count; k < list.items.size(); k++)
        isWhole &= list.items[k].kind != Item::Layer;
      if (!isWhole) continue;
      list.items.insert(list.items.end() - count, item);
      continue;
    }
    list.items.push_back(item);
  }
  return list;
}

TEST(Render, BandsGiveTheBytesOfTheWhole) {
  constexpr int kWidth = 150, kHeight = 130, kBand = 16;
  for (PixelKind const kind : {PixelKind{PixelKind::Gray, 1}, {PixelKind::Rgb, 3}, {PixelKind::Inks, 6}}) {
    DisplayList const list = MakeList(kWidth, kHeight, kind);
    Picture whole(kind, kWidth, kHeight, false), inBands = whole;
    Player().Play(list, whole.OnIt(), whole.box);
    ShareWork((kHeight + kBand - 1) / kBand, [&](int band) {
      Player().Play(list, inBands.OnIt(), {0, band * kBand, kWidth, (band + 1) * kBand});
    });
    EXPECT_EQ(whole.pixels, inBands.pixels);
    EXPECT_NE(whole.pixels, Picture(kind, kWidth, kHeight, false).pixels);
  }
}

// Letters are mixed in all of their rows at once where processors can do that.
TEST(Render, ColorsMixTheSameInBlocksAndInRows) {
  constexpr int kWidth = 40, kHeight = 3, kMost = 4;
  uint8_t const color[PixelKind::kMostChannels] = {10, 200, 77, 255};
  std::vector<uint8_t> coverage(kWidth * kHeight + kMixMargin), blank((kWidth + kMixMargin) * kHeight * kMost);
  std::minstd_rand random;
  for (auto* const bytes : {&coverage, &blank}) {
    for (uint8_t& byte : *bytes) byte = static_cast<uint8_t>(random() >> 8);
  }
  for (int const channels : {1, 3, 4}) {
    size_t const rowBytes = size_t{kWidth + kMixMargin} * channels;
    for (int width = 1; width <= kWidth; width++) {
      std::vector<uint8_t> block = blank, rows = blank;
      MixColor(channels, block.data(), rowBytes, color, {coverage.data(), kWidth, width, kHeight});
      for (int y = 0; y < kHeight; y++) {
        MixColor(channels, &rows[y * rowBytes], color, &coverage[size_t(y) * kWidth], width);
      }
      EXPECT_EQ(rows, block) << channels << " channels, " << width << " pixels";
    }
  }
}

// How many pixels a path covers in all.
double AreaOf(Path const& path, Matrix const& matrix, LineStyle const* line) {
  DisplayList list;
  ContourWriter writer(list);
  if (line) {
    AddStroke(writer, path, matrix, *line, {}, {0, 0, 100, 100});
  } else {
    ForEachSegment(path, matrix, writer);
  }
  DisplayList::Contours const contours = writer.Finish();
  list.paints.resize(1);
  list.items.push_back({Item::Path, {0, 0, 100, 100}, 0, -1, contours.first, contours.count});
  Picture picture({PixelKind::Gray, 1}, 100, 100, false);
  Player().Play(list, picture.OnIt(), picture.box);
  double area = 0;
  for (uint8_t const value : picture.pixels) area += (255 - value) / 255.0;
  return area;
}

TEST(Render, PathsCoverTheirArea) {
  constexpr double kPi = 3.14159265358979;
  Path circle, line, dots, far, lone, slivers;
  circle.MoveTo({70, 50});
  for (int i = 0; i < 4; i++) {
    auto const at = [&](double x, double y) {
      double const c = std::cos(i * kPi / 2), s = std::sin(i * kPi / 2);
      return Point{50 + 20 * (x * c - y * s), 50 + 20 * (x * s + y * c)};
    };
    circle.CurveTo(at(1, 0.5523), at(0.5523, 1), at(0, 1));
  }
  circle.Close();
  line.MoveTo({20, 50});
  line.LineTo({80, 50});
  far.MoveTo({50, -1e9});
  far.LineTo({1e12, 50});
  far.LineTo({50, 1e9});
  lone.MoveTo({50, 50});
  for (double y = 10.5; y < 90; y += 10) {
    slivers.MoveTo({20.5, y});
    slivers.LineTo({50.5, y});
    slivers.LineTo({20.5, y + 8});
    slivers.Close();
  }
  auto const style = [](double width, LineCap cap, std::vector<double> dashes = {}, double phase = 0) {
    LineStyle line;
    line.width = width, line.cap = cap, line.dashPhase = phase;
    if (!dashes.empty()) line.dashes = std::make_shared<std::vector<double> const>(dashes);
    return line;
  };
  struct {
    char const* name;
    Path const& path;
    std::optional<LineStyle> line;
    Matrix matrix;
    double area;
  } const kCases[] = {
      {"circle", circle, {}, {}, 400 * kPi},
      {"circle in part", circle, {}, Matrix::Move(-50, 0), 200 * kPi},
      {"ring", circle, style(4, LineCap::Butt), {}, 160 * kPi},
      {"butt", line, style(4, LineCap::Butt), {}, 240},
      {"round", line, style(4, LineCap::Round), {}, 240 + 4 * kPi},
      {"square", line, style(4, LineCap::Square), {}, 256},
      {"a flat pen", line, style(4, LineCap::Square), {1, 0, 0, 3, 0, -100}, 64 * 12},
      {"hairline", line, style(0, LineCap::Butt), {}, 60},
      {"hairlines without points", slivers, style(0, LineCap::Butt), {}, 8 * 66.95},
      {"dashes", line, style(4, LineCap::Butt, {10, 5}), {}, 160},
      {"dashes, moved", line, style(4, LineCap::Butt, {10, 5}, 5), {}, 160},
      {"odd dashes", line, style(4, LineCap::Butt, {30, 10, 10}), {}, 4 * 40},
      {"dots", line, style(4, LineCap::Round, {0, 10}, 5), {}, 6 * 4 * kPi},
      {"lone point", lone, style(4, LineCap::Round), {}, 0},
      {"beyond all", far, {}, {}, 50 * 100},
  };
  for (auto const& test : kCases) {
    double const area = AreaOf(test.path, test.matrix, test.line ? &*test.line : nullptr);
    EXPECT_NEAR(test.area, area, 1 + test.area * 0.005) << test.name;
  }
}

TEST(Render, WorkEndsWhenAskedTo) {
  std::atomic<int> done{0};
  EXPECT_FALSE(ShareWork(
      100000, [&](int) { done++; }, [](int) { return false; }));
  EXPECT_EQ(0, done);
  EXPECT_FALSE(ShareWork(
      1 << 20, [&](int) { done++; }, [](int pieces) { return pieces == 0; }));
  EXPECT_LT(done, 1 << 20);
  EXPECT_THROW(ShareWork(100,
                         [](int piece) {
                           if (piece == 50) throw std::bad_alloc();
                         }),
               std::bad_alloc);
  // One piece that would never end, on the caller's thread, and then on others.
  for (int const pieces : {1, 3}) {
    auto const work = [&](int piece) {
      while (piece || pieces == 1) EndIfCancelled();
    };
    int asked = 0;
    EXPECT_FALSE(ShareWork(pieces, work, [&](int) { return ++asked < 4; }));
  }
  EXPECT_TRUE(ShareWork(3, [&](int) { done = 0; }));
  EXPECT_EQ(0, done);
}

}  // namespace
