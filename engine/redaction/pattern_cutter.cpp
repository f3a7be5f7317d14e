#include "engine/redaction/pattern_cutter.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/content/resources.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "engine/redaction/cut_shading.h"
#include "engine/writing/spelling.h"

std::optional<Color> PatternCutter::Cut(Color const& color, Box const& painted) {
  if (!color.Pattern() || painted.IsEmpty()) return {};
  QorObj const changed = CutPattern(color, painted);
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

QorObj PatternCutter::CutPattern(Color const& color, Box const& painted) {
  if (!color.Pattern()->IsShading()) return CutTiles(*TileOf(color), painted);
  QorObj const pattern = color.Pattern()->Object(), shading = GetEntry(pattern, Names::Shading);
  bool const isPainted = !painted.Intersection(area_.Bounds()).IsEmpty();
  QorObj const cut = CutShading(shading, PlaceOf(*color.Pattern()), isPainted);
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

QorObj PatternCutter::CutShading(QorObj shading, Matrix const& matrix, bool isPainted) {
  QorObj cut = shading;
  auto const find = [&] {
    QorObj& known = done_[std::to_string(shading.value) + ' ' + SpellMatrix(matrix)];
    if (!known) known = ::CutShading(document_.Store().Handle(), shading, matrix, area_);
    cut = known;
  };
  isPainted ? find() : void(Attempt(find));
  cut == shading ? leftovers_.NoteDrawn(shading) : leftovers_.NoteLoss(shading);
  return cut;
}

// ---- Tiles ----------------------------------------------------------------------------------------------------------

// One large tile takes the place of all that are to be seen, since only some of them lose something.
QorObj PatternCutter::CutTiles(InnerContent const& tile, Box const& painted) {
  constexpr int kMost = 100;  // more are so small that they are seen elsewhere
  std::optional<TileGrid> const grid = TileGrid::Of(tile.stream);
  std::optional<Matrix> const toTile = tile.state.matrix.Inverse();
  if (!grid || !toTile) return tile.stream;
  TileGrid::Part const part = grid->Under(painted.Transformed(*toTile));
  std::vector<PlacedTile> tiles;
  std::vector<std::pair<PlacedTile, Box>> changed;  // with what they had in the area
  auto const take = [&](Point move) {
    InnerContent moved = tile;
    moved.state.matrix = Matrix::Move(move.x, move.y) * tile.state.matrix;
    Box const cell = grid->cell.Transformed(moved.state.matrix);
    Box lost = Box::Empty();
    for (ConvexPart const& one : area_.Parts()) lost.Add(cell.Intersection(one.Bounds()));
    tiles.push_back({move, lost.IsEmpty() ? tile.stream : rewriteTile_(moved)});
    if (tiles.back().stream != tile.stream) changed.emplace_back(tiles.back(), lost);
  };
  if (part.Count() <= kMost) part.ForEach(kMost, take);
  if (changed.empty()) {
    if (part.Count()) leftovers_.NoteDrawn(tile);
    return tile.stream;
  }
  leftovers_.NoteLoss(tile.stream);
  HideLost(tile, painted, tiles, changed);
  auto const isOld = [&](PlacedTile const& placed) { return placed.stream == tile.stream; };
  if (std::any_of(tiles.begin(), tiles.end(), isOld)) leftovers_.NoteDrawn(tile);
  std::string key = std::to_string(tile.stream.value) + ' ' + SpellMatrix(tile.state.matrix);
  for (PlacedTile const& placed : tiles) {
    key += ' ' + SpellMatrix(Matrix::Move(placed.move.x, placed.move.y)) + std::to_string(placed.stream.value);
  }
  QorObj& known = done_[std::move(key)];
  if (!known) known = OneTileOf(tile.stream, *grid, tiles);
  return known;
}

// Others may go on showing what one has lost. Where none does, they must not hide it.
void PatternCutter::HideLost(InnerContent const& tile, Box const& painted, std::vector<PlacedTile>& tiles,
                             std::vector<std::pair<PlacedTile, Box>> const& changed) const {
  for (auto const& [one, lost] : changed) {
    Box const seen = lost.Intersection(painted), shown = seen.IsEmpty() ? lost : seen;
    auto const shows = [&, &one = one](PlacedTile const& other) {
      Point const way = tile.state.matrix.Direction(other.move - one.move);
      Box const there = shown.Transformed(Matrix::Move(way.x, way.y));
      return other.stream == tile.stream && painted.Grown(0.01).Intersection(there) == there;
    };
    if (std::any_of(tiles.begin(), tiles.end(), shows)) continue;
    for (PlacedTile& other : tiles) {
      if (other.stream == tile.stream) other.stream = one.stream;
    }
  }
}

QorObj PatternCutter::OneTileOf(QorObj pattern, TileGrid const& grid, std::vector<PlacedTile> const& tiles) {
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
  PutEntry(entries, Names::XStep, NewNumber({}, SpellNumber(box.Width() * 2)));
  PutEntry(entries, Names::YStep, NewNumber({}, SpellNumber(box.Height() * 2)));
  QorObj const resources = NewDictionary({});
  PutEntry(resources, Names::XObject, forms);
  PutEntry(entries, Names::Resources, resources);
  return NewFlateStream(store, text, entries);
}
