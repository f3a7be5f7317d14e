#include "engine/redaction/pattern_cutter.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/content/resources.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "engine/redaction/cut_shading.h"
#include "engine/writing/spelling.h"

PatternCutter::PatternCutter(Document& document, Box const& seen, RedactedArea const& area, Leftovers& leftovers,
                             RewriteTile rewriteTile)
    : document_(document), seen_(seen), area_(area), leftovers_(leftovers), rewriteTile_(std::move(rewriteTile)) {}

std::optional<Color> PatternCutter::Cut(Color const& color, Box const& painted, Clip const& clip) {
  if (!color.Pattern() || painted.IsEmpty()) return {};
  Box const seen = painted.Intersection(seen_);
  QorObj const changed = CutPattern(color, painted, clip ? seen.Intersection(clip->box) : seen);
  if (changed == color.Pattern()->Object()) return {};
  Ref<ColorSpace> const& base = color.Space()->Base();
  return Color(color.Space(), color.Components(), base ? base->Components() : 0,
               MakeRef<Pattern>(changed, color.Pattern()->Space()));
}

void PatternCutter::NoteLoss(Color const& color) {
  if (!color.Pattern()) return;
  QorObj const pattern = color.Pattern()->Object();
  color.Pattern()->IsShading() ? NoteLostShading(GetEntry(pattern, Names::Shading)) : leftovers_.NoteLoss(pattern);
}

QorObj PatternCutter::CutPattern(Color const& color, Box const& painted, Box const& seen) {
  if (!color.Pattern()->IsShading()) return CutTiles(*TileOf(color), painted, seen);
  QorObj const pattern = color.Pattern()->Object(), shading = GetEntry(pattern, Names::Shading);
  QorObj const cut = CutShading(shading, PlaceOf(*color.Pattern()), painted);
  if (cut == shading) return pattern;
  QorObj& changed = done_[std::to_string(pattern.value) + ' ' + std::to_string(cut.value)];
  if (!changed) {
    changed = Copy(pattern, document_.Store().Handle(), Indirect::Yes);
    PutEntry(changed, Names::Shading, cut);
  }
  return changed;
}

// ---- Shadings -------------------------------------------------------------------------------------------------------

void PatternCutter::NoteLostShading(QorObj shading) {
  if (TypeOf(shading) == ObjectType::Stream) leftovers_.NoteLoss(shading);  // others show no picture
}

QorObj PatternCutter::CutShading(QorObj shading, Matrix const& matrix, Box const& painted) {
  QorObj cut = shading;
  auto const find = [&] {
    std::string key = std::to_string(shading.value) + ' ' + SpellMatrix(matrix);
    if (IsComputed(shading)) key += SpellMatrix({painted.left, painted.bottom, painted.right, painted.top, 0, 0});
    QorObj& known = done_[std::move(key)];
    if (!known) known = ::CutShading(document_.Store().Handle(), shading, matrix, area_, painted);
    cut = known;
  };
  painted.Intersection(area_.Bounds()).IsEmpty() ? void(Attempt(find)) : find();
  cut == shading ? leftovers_.NoteDrawn(shading) : leftovers_.NoteLoss(shading);
  return cut;
}

// ---- Tiles ----------------------------------------------------------------------------------------------------------

// What tiles have in the area, on the page as the first one lies, and none of them shows elsewhere.
std::vector<Polygon> PatternCutter::HiddenParts(InnerContent const& tile, Box const& cell,
                                                std::vector<PlacedTile> const& tiles, Box const& seen) const {
  ConvexPart const first(PolygonAround(cell, tile.state.matrix));
  auto const asFirst = [&](Polygon polygon, PlacedTile const& placed) {
    Point const way = tile.state.matrix.Direction(placed.move);
    for (Point& corner : polygon) corner = corner - way;
    return polygon;
  };
  std::vector<Polygon> hidden;
  std::vector<std::vector<ConvexPart>> marked(tiles.size());
  for (size_t i = 0; i < tiles.size(); i++) {
    for (ConvexPart const& part : area_.Parts()) {
      if (tiles[i].marked.Intersection(part.Bounds()).IsEmpty()) continue;
      Polygon common = first.Inside(asFirst(part.Corners(), tiles[i]));
      if (common.empty()) continue;
      marked[i].emplace_back(common);
      hidden.push_back(std::move(common));
    }
  }
  for (size_t i = 0; i < tiles.size() && !hidden.empty(); i++) {
    ConvexPart const window(asFirst(PolygonAround(seen), tiles[i]));
    hidden = UnseenOf(std::move(hidden), window, marked[i], area_.Inch72());
  }
  return hidden;
}

// One large tile takes the place of all that are to be seen, since only some of them lose something. What one has in
// the area may be seen in others, too, as of a hatching: then these go on showing it. Else nobody would miss it there,
// and they must not hide it.
QorObj PatternCutter::CutTiles(InnerContent const& tile, Box const& painted, Box const& seen) {
  constexpr int kMost = 100;  // more are so small that they are seen elsewhere
  std::optional<TileGrid> const grid = TileGrid::Of(tile.stream);
  std::optional<Matrix> const toTile = tile.state.matrix.Inverse();
  if (!grid || !toTile) return tile.stream;
  Box wanted = Box::Empty();
  for (Box const& box : {seen, area_.Bounds().Intersection(painted)}) {
    if (!box.IsEmpty()) wanted.Add(box);
  }
  if (wanted.IsEmpty()) wanted = painted;
  TileGrid::Part const part = grid->Under(wanted.Transformed(*toTile));
  std::vector<PlacedTile> tiles;
  auto const matrixOf = [&](PlacedTile const& placed) {
    return Matrix::Move(placed.move.x, placed.move.y) * tile.state.matrix;
  };
  auto const take = [&](Point move) {
    PlacedTile placed{move, tile.stream, Box::Empty()};
    Box const cell = grid->cell.Transformed(matrixOf(placed));
    for (ConvexPart const& one : area_.Parts()) {
      if (Box const common = cell.Intersection(one.Bounds()); !common.IsEmpty()) placed.marked.Add(common);
    }
    tiles.push_back(placed);
  };
  if (part.Count() <= kMost) part.ForEach(kMost, take);

  auto const isVisible = [](Box const& box) {
    constexpr double kThin = 0.5;  // points
    return box.Width() > kThin && box.Height() > kThin;
  };
  // Whether others go on showing some of what this one has in the area.
  auto const isSeenElsewhere = [&](PlacedTile const& one) {
    return std::any_of(tiles.begin(), tiles.end(), [&](PlacedTile const& other) {
      Point const way = tile.state.matrix.Direction(other.move - one.move);
      Box const there = one.marked.Transformed(Matrix::Move(way.x, way.y)).Intersection(seen);
      return isVisible(there) && there.Intersection(other.marked) != there;
    });
  };
  Box anySeen = Box::Empty();  // what any of them shows, as the first one lies
  for (PlacedTile const& one : tiles) {
    Box const shown = grid->cell.Transformed(matrixOf(one)).Intersection(seen);
    Point const way = tile.state.matrix.Direction(one.move);
    if (isVisible(shown)) anySeen.Add(shown.Transformed(Matrix::Move(-way.x, -way.y)));
  }
  InnerContent common = tile;  // without what none of them shows
  if (std::vector<Polygon> const hidden = HiddenParts(tile, grid->cell, tiles, seen); !hidden.empty()) {
    common.stream = rewriteTile_(tile, RedactedArea(hidden, area_.Inch72()), anySeen);
  }
  bool isChanged = common.stream != tile.stream;
  for (PlacedTile& one : tiles) {
    one.stream = common.stream;
    if (one.marked.IsEmpty() || !isSeenElsewhere(one) || !isVisible(one.marked.Intersection(seen))) continue;
    InnerContent moved = common;
    moved.state.matrix = matrixOf(one);
    one.stream = rewriteTile_(moved, area_, seen_);
    isChanged = isChanged || one.stream != common.stream;
  }
  if (!isChanged) {
    if (part.Count()) leftovers_.NoteDrawn(tile);
    return tile.stream;
  }
  leftovers_.NoteLoss(tile.stream);
  bool isLeft = false;
  std::string key = std::to_string(tile.stream.value) + ' ' + SpellMatrix(tile.state.matrix);
  for (PlacedTile& placed : tiles) {
    isLeft = isLeft || placed.stream == common.stream;
    key += ' ' + SpellMatrix(Matrix::Move(placed.move.x, placed.move.y)) + std::to_string(placed.stream.value);
  }
  if (isLeft) leftovers_.NoteDrawn(common);
  QorObj& known = done_[std::move(key)];
  if (!known) known = OneTileOf(tile.stream, *grid, part, tiles);
  return known;
}

QorObj PatternCutter::OneTileOf(QorObj pattern, TileGrid const& grid, TileGrid::Part const& part,
                                std::vector<PlacedTile> const& tiles) {
  Atom const tilingType = MakeAtom("TilingType");
  Box box = Box::Empty();
  std::string text;
  std::map<uint64_t, std::string> names;
  QorDoc const store = document_.Store().Handle();
  QorObj const forms = NewDictionary({});
  for (PlacedTile const& placed : tiles) {
    std::string& name = names[placed.stream.value];
    if (name.empty()) {
      name = "T" + std::to_string(names.size());
      QorObj const form = Copy(placed.stream, store, Indirect::Yes);
      for (Atom const key :
           {Names::PatternType, Names::PaintType, tilingType, Names::XStep, Names::YStep, Names::Matrix}) {
        RemoveEntry(form, key);
      }
      PutEntry(form, Names::Type, NewName({}, Names::XObject));
      PutEntry(form, Names::Subtype, NewName({}, Names::Form));
      PutEntry(forms, KeyIn(forms, name), form);
    }
    text += "q " + SpellMatrix(Matrix::Move(placed.move.x, placed.move.y)) + " cm /" + name + " Do Q\n";
    box.Add(grid.cell.Transformed(Matrix::Move(placed.move.x, placed.move.y)));
  }
  QorObj const entries = NewDictionary({});
  for (Atom const key : {Names::PatternType, Names::PaintType, tilingType, Names::Matrix}) {
    PutEntry(entries, key, GetEntry(pattern, key));
  }
  PutEntry(entries, Names::BBox, NewBox({}, box));
  // The next ones lie where the old tiles were not to be seen, however far these were apart.
  PutEntry(entries, Names::XStep, NewNumber({}, SpellNumber(2 * part.columns.Count() * part.step.x)));
  PutEntry(entries, Names::YStep, NewNumber({}, SpellNumber(2 * part.rows.Count() * part.step.y)));
  QorObj const resources = NewDictionary({});
  PutEntry(resources, Names::XObject, forms);
  PutEntry(entries, Names::Resources, resources);
  return NewFlateStream(store, text, entries);
}
