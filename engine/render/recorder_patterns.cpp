// Patterns and shadings.
#include <cstring>

#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/content/tile_grid.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "engine/render/player.h"
#include "engine/render/recorder.h"

// Some tiles side by side. Small ones are put together, so that few of them have to be moved to whole pixels.
struct TileBlock {
  double stepX, stepY;   // to the next one, in the pattern's own space
  double width, height;  // of these steps, in pixels

  // Puts together as many tiles as it takes to reach 64 pixels each way, but at most 16, and fewer
  // if the content is long, as it runs once for each. Tiles 10 pixels wide get 7 columns, which
  // are 70 pixels. With 100000 bytes of content the limit is the root of 2^22 / 100001, rounded
  // down to 6, so the block is 60 pixels wide.
  static TileBlock Of(TileGrid const& grid, Matrix const& toPixels, size_t contentSize) {
    constexpr double kEnoughPixels = 64, kMostText = 1 << 22;
    Point const across = toPixels.Direction({grid.stepX, 0}), up = toPixels.Direction({0, grid.stepY});
    double const width = std::hypot(across.x, across.y), height = std::hypot(up.x, up.y);
    double const most = std::floor(std::clamp(std::sqrt(kMostText / (contentSize + 1.0)), 1.0, 16.0));
    double const columns = std::clamp(std::ceil(kEnoughPixels / width), 1.0, most);
    double const rows = std::clamp(std::ceil(kEnoughPixels / height), 1.0, most);
    return {grid.stepX * columns, grid.stepY * rows, width * columns, height * rows};
  }

  // Written as a negation so that a size that is no number counts as large, too, and no picture of
  // it is made.
  bool IsLarge() const { return !(width * height <= 1 << 22); }  // for a picture
};

// A picture of some tiles that is repeated.
struct TilePicture {
  PixelKind kind;
  int width, height;
  std::vector<uint8_t> pixels, alpha;  // multiplied

  // All bytes begin as 0, so a new picture is transparent. Alpha has exactly one byte for each
  // pixel, and its size serves as the number of pixels elsewhere; only the colors have a margin at
  // their end.
  TilePicture(PixelKind kind, int width, int height)
      : kind(kind),
        width(width),
        height(height),
        pixels(size_t(width) * height * kind.channels + kRowMargin),
        alpha(size_t(width) * height) {}

  // The mean works because the colors are multiplied, so that transparent pixels add nothing to
  // them. If half of 256 pixels are opaque with 200 and the others empty, the color becomes 100
  // and alpha 128, which divides back to about 200.
  TilePicture Average() const {
    TilePicture average(kind, 1, 1);
    auto const averageOf = [&](uint8_t const* bytes, int step) {
      uint64_t sum = 0;
      for (size_t i = 0; i < alpha.size(); i++) sum += bytes[i * step];
      return static_cast<uint8_t>((sum + alpha.size() / 2) / alpha.size());
    };
    for (int k = 0; k < kind.channels; k++) average.pixels[k] = averageOf(pixels.data() + k, kind.channels);
    average.alpha[0] = averageOf(alpha.data(), 1);
    return average;
  }
};

namespace {

// Upright tiles: each begins at a whole pixel, so that all look the same.
class UprightTiles : public Source {
 public:
  UprightTiles(TilePicture picture, Point origin, double stepX, double stepY)
      : picture_(std::move(picture)),
        origin_{std::fmod(origin.x, stepX), std::fmod(origin.y, stepY)},  // that of a tile near the page
        stepX_(stepX),
        stepY_(stepY) {
    // Division is done once for the whole picture, as if it were a single row, because Read only
    // copies pixels and never mixes them.
    DivideRow(picture_.kind.channels, picture_.pixels.data(), picture_.alpha.data(), picture_.alpha.size());
  }

  bool HasAlpha() const override { return true; }

  // The line of the picture is the same for the whole row. The row is then copied in stretches
  // that end where a tile does; each is at least one pixel long, so the loop comes to its end.
  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    int const channels = picture_.kind.channels;
    size_t const row = size_t(PlaceIn(y, origin_.y, stepY_, picture_.height).place) * picture_.width;
    while (count > 0) {
      auto const [place, rest] = PlaceIn(x, origin_.x, stepX_, picture_.width);
      int const part = std::min(count, rest);
      memcpy(colors, picture_.pixels.data() + (row + place) * channels, size_t(part) * channels);
      memcpy(alpha, picture_.alpha.data() + row + place, part);
      x += part, count -= part, colors += part * channels, alpha += part;
    }
  }

 private:
  struct Place {
    int place, rest;  // in its tile, and to its end
  };
  // Finds the tile of a pixel by the rounded beginnings of the tiles. With origin 0.3 and step
  // 10.4 they begin at 0, 11, 21 and 32, so tiles are 11 or 10 pixels wide. Pixel 21 seems to lie
  // in tile 1 by division, but tile 2 begins there, which the loops put right. The step has to be
  // positive, as PictureOf makes it.
  static Place PlaceIn(int pixel, double origin, double step, int size) {
    double tile = std::floor((pixel - origin) / step);
    auto const begin = [&](double number) { return static_cast<int>(std::floor(origin + number * step + 0.5)); };
    while (begin(tile) > pixel) tile--;
    while (begin(tile + 1) <= pixel) tile++;
    // Should a tile be wider than the picture, its last column or line is repeated instead of
    // reading beyond the end.
    int const place = std::clamp(pixel - begin(tile), 0, size - 1);
    return {place, std::clamp(begin(tile + 1) - pixel, 1, size - place)};
  }

  TilePicture picture_;
  Point const origin_;
  double const stepX_, stepY_;
};

// Turned or skewed ones.
class TurnedTiles : public Source {
 public:
  // The matrix leads from pixels to the pattern, whose tiles are as far apart as the steps.
  TurnedTiles(TilePicture picture, Matrix const& fromPixels, double stepX, double stepY)
      : picture_(std::move(picture)),
        toPicture_(fromPixels * Matrix::Scale(picture_.width / stepX, picture_.height / stepY)) {}

  bool HasAlpha() const override { return true; }

  // Mixes the four pixels of the picture around the middle of each page pixel. Middles lie at
  // halves, hence the 0.5 taken off again: at 7.25 the columns 6 and 7 are mixed, with three
  // quarters of the latter.
  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    int const channels = picture_.kind.channels;
    for (int i = 0; i < count; i++) {
      Point const p = toPicture_({x + i + 0.5, y + 0.5});
      double const left = std::floor(p.x - 0.5), top = std::floor(p.y - 0.5);
      double const across = p.x - 0.5 - left, down = p.y - 0.5 - top;
      // Neighbors are taken from the other side at the edge, so that no seam shows between tiles:
      // at 0.2 in a picture 64 wide, columns 63 and 0 are mixed.
      size_t const columns[2] = {Wrapped(left, picture_.width), Wrapped(left + 1, picture_.width)};
      size_t const rows[2] = {Wrapped(top, picture_.height) * picture_.width,
                              Wrapped(top + 1, picture_.height) * picture_.width};
      auto const mix = [&](uint8_t const* from, int width) {
        auto const at = [&](int row, int column) { return from[(rows[row] + columns[column]) * width]; };
        double const upper = at(0, 0) + across * (at(0, 1) - at(0, 0)),
                     lower = at(1, 0) + across * (at(1, 1) - at(1, 0));
        return static_cast<uint8_t>(upper + down * (lower - upper) + 0.5);
      };
      alpha[i] = mix(picture_.alpha.data(), 1);
      for (int k = 0; k < channels; k++) colors[i * channels + k] = mix(picture_.pixels.data() + k, channels);
    }
    // Only now, after mixing: divided colors of transparent pixels would have bled into their
    // neighbors.
    DivideRow(channels, colors, alpha, count);
  }

 private:
  // Brings any place into the range from 0 to size - 1, negative ones too: -1 becomes 63 for a
  // size of 64.
  static size_t Wrapped(double place, int size) {
    double const wrapped = place - std::floor(place / size) * size;
    return wrapped > 0 ? static_cast<size_t>(std::min(wrapped, size - 1.0)) : 0;  // also for no number
  }

  TilePicture const picture_;
  Matrix const toPicture_;
};

}  // namespace

// Effects such as opacity are worked out once here and handed on with the paint. Only shadings
// follow the move; tiles lie where their own matrix puts them.
void Recorder::PaintPattern(Item const& item, Color const& color, GraphicState const& state, Use use, SmoothFlags what,
                            Matrix const& moved) {
  Pattern const& pattern = *color.Pattern();
  DisplayList::Paint paint = EffectsOf(state, use, what);
  if (pattern.IsShading()) {
    PaintShading(item, GetEntry(pattern.Object(), Names::Shading), PlaceOf(pattern) * moved, state, std::move(paint),
                 true);
  } else {
    PaintTiling(item, color, state, std::move(paint));
  }
}

void Recorder::TakeShading(PaintedShading const& shading) {
  if (IsLeftOut(shading.range)) return;
  Item const item = ShapeIn(shading.state);
  if (item.box.IsEmpty()) return;
  // Painted directly, a shading lies in the current space of the content, where one in a pattern
  // has the matrix of that pattern.
  PaintShading(item, shading.shading, shading.state.matrix, shading.state,
               EffectsOf(shading.state, Use::Fill, SmoothFlags::LineArt), false);
}

void Recorder::PaintShading(Item item, QorObj object, Matrix const& matrix, GraphicState const& state,
                            DisplayList::Paint paint, bool isPattern) {
  PlacedKey const key = KeyOf(object, matrix, &Colors());
  auto known = shadings_.find(key);
  // The key does not tell patterns from shadings that are painted directly, so an entry of the
  // other sort is read again and replaced. One that cannot be read paints nothing and is not
  // remembered.
  if (known == shadings_.end() || known->second.isPattern != isPattern) {
    Shading shading;
    if (!Attempt([&] { shading = ReadShading(object, matrix, isPattern, Colors(), state, list_, box_, colorTables_); }))
      return;
    known = shadings_.insert_or_assign(key, std::move(shading)).first;
  }
  Shading const& shading = known->second;
  if (shading.box) {
    // The box of a shading is given in its own space and may be turned on the page. So it is added
    // as a path to a clip that begins with what the item has already, and the result becomes the
    // new clip and box of the item.
    GraphicState around;
    around.matrix = matrix;
    around.clip = ClipTo({item.clip, item.box});
    Path path;
    path.Rectangle(shading.box->left, shading.box->bottom, shading.box->Width(), shading.box->Height());
    AddToClip(around, std::move(path), false);
    Cut const cut = CutOf(around.clip);
    item.clip = cut.mask;
    item.box = cut.box;
    if (item.box.IsEmpty()) return;
  }
  if (Overprints(state, Use::Fill)) {
    paint.channels = Colors().Overprinted(*shading.space, nullptr, state.effects->overprintMode);
  }
  // Shadings with a source are painted like any other color; the others are meshes, which need
  // layers.
  if (shading.source) {
    paint.source = shading.source;
    paint.hasGaps = true;
    ApplyTransfer(state, paint);
    item.paint = AddPaint(std::move(paint));
    Add(item);
    return;
  }
  PaintMesh(item, shading, TransferOf(state), std::move(paint));
}

void Recorder::PaintMesh(Item item, Shading const& shading, Conversion transfer, DisplayList::Paint paint) {
  DisplayList::Layer layer{Colors().Kind(), std::move(transfer), true, false};
  // Has to be read now, as the paint is emptied below if there is a background.
  bool const isSharp = paint.isSharp;
  if (shading.background) {
    BeginLayer(layer, paint, item, true);
    // With a background, the outer layer takes the transfer, the effects and the shape for both
    // the background and the mesh. The inner one must not apply them a second time.
    layer.toLayerBelow = nullptr;
    paint = {};
    DisplayList::Paint background;
    background.color = *shading.background;
    item = {Kind::Rectangle, item.box, AddPaint(background)};
    Add(item);
  }
  // The shape of the item becomes a clip, because the mesh brings an outline of its own.
  Cut const cut = CutBy(item);
  Item shape{isSharp ? Kind::Rectangle : Kind::Path, cut.box.Intersection(PixelsOf(shading.bounds.Grown(1.0 / 32)))};
  shape.clip = cut.mask;
  shape.first = shading.outline.first;
  shape.count = shading.outline.count;
  // A page that paints meshes again and again gets no more of them than it takes some seconds to draw.
  constexpr double kMostPixels = 1ull << 34, kLeastShare = 1.0 / 32;
  double const share = double(shape.box.Width()) * shape.box.Height() / (double(box_.Width()) * box_.Height());
  // Meshes count by the share of the page they may cover, but never by less than 1/32: one of 2^26
  // pixels in 1/64 of the page adds 2^21. The sum only grows, so once it has reached the limit no
  // later mesh is drawn. Empty shapes add nothing.
  if (!shape.box.IsEmpty() && (meshPixels_ += shading.pixels * std::max(share, kLeastShare)) < kMostPixels) {
    // In a layer the pieces of the mesh are put together first, so that opacity acts on them as a
    // whole and not where they overlap.
    BeginLayer(layer, paint, shape, true);
    Item part{Kind::Mesh, shape.box};
    part.first = shading.mesh;
    paint = {};
    paint.isSharp = isSharp;
    part.paint = AddPaint(std::move(paint));
    Add(part);
    EndLayer();
  }
  if (shading.background) EndLayer();
}

// ---- Tilings --------------------------------------------------------------------------------------------------------

void Recorder::PaintTiling(Item item, Color const& color, GraphicState const& state, DisplayList::Paint paint) {
  constexpr double kMostRuns = 64;       // of the content, for one shape; more are repeated as a picture
  constexpr size_t kMostText = 1 << 17;  // of all these runs
  constexpr int kMostUses = 16;          // by other shapes, before there is a picture

  // A copy, as its matrix, source and clip are changed on the way.
  InnerContent tile = *TileOf(color);
  Matrix const& toPixels = tile.state.matrix;
  std::optional<Matrix> const fromPixels = toPixels.Inverse();
  std::optional<TileGrid> const grid = TileGrid::Of(tile.stream);
  // A matrix without an inverse leaves no way from the shape back to the grid, and PictureOf
  // relies on the inverse being there.
  if (!fromPixels || !grid) return;

  Tiling& tiling = tilings_[KeyOf(tile.stream, toPixels, &Colors())];
  if (!tile.isColored) {
    std::array<uint8_t, PixelKind::kMostChannels> pixel{};
    Attempt([&] { Colors().Convert(*tile.state.fill.Space(), tile.state.fill.Components(), state, pixel.data()); });
    // The color of an uncolored tile is not part of the key. A picture in another color is dropped
    // here, while the count of uses goes on.
    if (pixel != tiling.color) tiling.source = nullptr;
    tiling.color = pixel;
  }

  TileGrid::Part const tiles = grid->Under(BoxOf(item.box).Transformed(*fromPixels));
  double const count = tiles.Count();
  // Also leaves if the count is no number.
  if (!(count > 0)) return;
  if (!tiling.source) {
    tile.source = interpreter_.Read(tile.stream);
    size_t const length = tile.source->text.size();
    TileBlock const block = TileBlock::Of(*grid, toPixels, length);
    // One tile is run whatever its length. 20 tiles with 5000 bytes make 100000 and are cheap; 30
    // make 150000, more than 2^17, and call for a picture.
    bool const isCheap = count <= 1 || (count <= kMostRuns && count * length <= kMostText);
    // The first 16 cheap uses run the content itself, the next one makes the picture. Blocks too
    // large for a picture are run directly however many tiles there are, and are not counted.
    if (block.IsLarge() || (isCheap && tiling.uses++ < kMostUses)) return PaintTiles(item, tile, tiles, paint);
    tiling.source = PictureOf(tile, *grid, block);
  }
  paint.source = tiling.source;
  paint.hasGaps = true;
  item.paint = AddPaint(std::move(paint));
  Add(item);
}

void Recorder::PaintTiles(Item const& item, InnerContent& tile, TileGrid::Part const& tiles,
                          DisplayList::Paint const& paint) {
  constexpr int kMostRuns = 1 << 12;  // more would lie upon each other
  // What lies beneath others in the only tile must not show at the soft edges of the shape.
  bool const isOneThing = !paint.IsPlain() || layers_.back().isKnockout ||
                          (tiles.Count() <= 1 && (item.kind != Kind::Rectangle || item.clip >= 0));
  if (isOneThing) BeginLayer({Colors().Kind(), nullptr, false, false}, paint, item, true);
  // The layer is cut by the shape already, so its tiles are held by the box only. Cut twice, a
  // pixel at the edge that is half covered would keep just a quarter.
  tile.state.clip = ClipTo(isOneThing ? Cut{-1, item.box} : CutBy(item));
  RunTiles(tile, tiles, kMostRuns);
  if (isOneThing) EndLayer();
}

// Moves are in the space of the pattern and come before its matrix: at a scale of 2, a move by 20
// shifts the tile by 40 pixels. The matrix of the tile is left at the last place, so callers must
// not count on it afterwards.
void Recorder::RunTiles(InnerContent& tile, TileGrid::Part const& tiles, int most) {
  Matrix const first = tile.state.matrix;
  tiles.ForEach(most, [&](Point move) {
    tile.state.matrix = Matrix::Move(move.x, move.y) * first;
    RunInner(tile);
  });
}

std::shared_ptr<Source const> Recorder::PictureOf(InnerContent const& tile, TileGrid const& grid,
                                                  TileBlock const& block) {
  if (block.width < 1 || block.height < 1) {  // too fine to see more than one color
    constexpr int kSide = 16;
    Matrix const toPicture = Matrix::Scale(kSide / grid.stepX, kSide / grid.stepY);
    // One step each way is drawn with 16 by 16 pixels and averaged. The single pixel that remains
    // repeats at steps of 1, so where it begins makes no difference.
    return std::make_shared<UprightTiles>(DrawTiles(tile, grid, toPicture, kSide, kSide).Average(), Point(), 1, 1);
  }

  Matrix const& toPixels = tile.state.matrix;
  auto const isNothing = [](double part, double beside) { return std::abs(part) < 1e-3 * std::abs(beside); };
  // A slight slant is taken for none: 0.001 beside 2 is less than a thousandth. Such tiles can be
  // copied pixel by pixel and stay crisp.
  bool const isUpright = isNothing(toPixels.b, toPixels.a) && isNothing(toPixels.c, toPixels.d);
  bool const isOnItsSide = isNothing(toPixels.a, toPixels.b) && isNothing(toPixels.d, toPixels.c);
  if (isUpright || isOnItsSide) {
    // On its side, a step across the pattern leads down the page, so the sides of the block change
    // places.
    double const width = isOnItsSide ? block.height : block.width, height = isOnItsSide ? block.width : block.height;
    Point const origin = toPixels({0, 0});
    // The origin is rounded just as UprightTiles rounds where tiles begin, so the first pixel of
    // the picture falls on the first one of a tile.
    Matrix const toPicture = toPixels * Matrix::Move(-std::floor(origin.x + 0.5), -std::floor(origin.y + 0.5));
    // The picture reaches a bit farther than a step, whose end is somewhere in a pixel.
    int const columns = static_cast<int>(std::ceil(width)) + 2, rows = static_cast<int>(std::ceil(height)) + 2;
    return std::make_shared<UprightTiles>(DrawTiles(tile, grid, toPicture, columns, rows), origin, width, height);
  }

  // Here the picture holds exactly one block, stretched to whole pixels so that its edges meet
  // when it wraps: 70.3 pixels become 71 columns. TurnedTiles finds the same scale from the size
  // of the picture and the steps, so both have to be given the same block.
  int const columns = static_cast<int>(std::ceil(block.width)), rows = static_cast<int>(std::ceil(block.height));
  Matrix const toPicture = Matrix::Scale(columns / block.stepX, rows / block.stepY);
  return std::make_shared<TurnedTiles>(DrawTiles(tile, grid, toPicture, columns, rows), *toPixels.Inverse(),
                                       block.stepX, block.stepY);
}

// Records the tiles into a list of their own and plays it at once. The tile is taken by value
// because RunTiles changes its matrix.
TilePicture Recorder::DrawTiles(InnerContent tile, TileGrid const& grid, Matrix const& toPicture, int width,
                                int height) {
  constexpr int kMostRuns = 1 << 10;  // more would lie upon each other
  TilePicture picture(Colors().Kind(), width, height);
  std::optional<Matrix> const fromPicture = toPicture.Inverse();
  if (!fromPicture) return picture;  // which shows nothing
  PixelBox const box{0, 0, width, height};
  DisplayList list;
  Recorder recorder(*this, list, box);
  tile.state.matrix = toPicture;
  // Takes all tiles under the picture, not just those of the block, so that neighbors reaching
  // into it are drawn as well.
  recorder.RunTiles(tile, grid.Under(BoxOf(box).Transformed(*fromPicture)), kMostRuns);
  recorder.Finish(false);
  // The picture will live on in a source of the outer list, so its bytes count there.
  list_.Hold(picture.pixels.size() + picture.alpha.size());
  // The list has to be finished before it is played. What no tile paints stays transparent, as the
  // picture began.
  Player().Play(list,
                {picture.kind, box, picture.pixels.data(), size_t(width) * picture.kind.channels, picture.alpha.data(),
                 size_t(width)},
                box);
  return picture;
}
