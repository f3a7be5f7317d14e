#include "engine/redaction/redaction_filter.h"

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/content/resources.h"
#include "engine/content/shown_image.h"
#include "engine/content/spelling.h"
#include "engine/content/tile_grid.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/element.h"
#include "engine/objects/object.h"
#include "engine/redaction/blanked_image.h"
#include "engine/redaction/cut_shading.h"
#include "engine/redaction/path_cutting.h"
#include "engine/redaction/redaction_overlay.h"
#include "engine/writing/spelling.h"

namespace {

constexpr char kClipAll[] = "0 0 0 0 re W n\n";  // nothing is seen from there on

std::string Spell(Path const& path, char const* end) { return SpellPath(path) + end + '\n'; }

}  // namespace

// ---- Pages ----------------------------------------------------------------------------------------------------------

void RedactionFilter::Redact(std::vector<MarkedPage> const& pages) {
  pages_ = &pages;
  std::vector<QorObj> objects;
  for (MarkedPage const& page : pages) objects.push_back(page.page);
  WorkLimit limit(WorkScope::kMostForPage * int64_t(pages.size()));
  CancelScope const scope(nullptr, &limit);
  Rewrite(objects);
}

void RedactionFilter::BeginContent(ContentKind kind, GraphicState const&) {
  if (kind != ContentKind::Page) return contents_.push_back({contents_.back().owner});
  MarkedPage const& page = (*pages_)[pageNumber_++];
  area_ = &page.area;
  contents_ = {{page.page}};
}

void RedactionFilter::EndContent() {
  hasLost_ = contents_.back().hasLost;
  if (contents_.size() == 1) {
    AddOverlay();
  } else if (hasLost_) {
    for (Atom const key : {Names::AF, Names::Metadata, Names::PieceInfo, Names::OPI}) DropEntry(key);
  }
  contents_.pop_back();
}

// Behind all that the page leaves open.
void RedactionFilter::AddOverlay() {
  Content const& content = contents_.back();
  QorObj const overlay = NewRedactionOverlay(document_, (*pages_)[pageNumber_ - 1].marks);
  if (!overlay) return;
  std::string text = content.isInText ? "\nET" : "";
  for (int i = 0; i < content.openMarks; i++) text += "\nEMC";
  for (int i = 0; i < content.saves; i++) text += "\nQ";
  text += "\nQ\n/Artifact BMC\n" + NameOf(ResourceKind::XObject, overlay) + " Do\nEMC\n";
  Replace({content.end, SIZE_MAX}, std::move(text));
  Replace({0, 0}, "q\n");
}

void RedactionFilter::NoteLoss() {
  Content& content = contents_.back();
  content.hasLost = true;
  if (!content.marks.empty()) content.marks.back().hasLost = true;
}

std::string RedactionFilter::UseOf(GraphicState const& state) {
  return std::to_string(pageNumber_) + ' ' + SpellMatrix(state.matrix);
}

// ---- Forms ----------------------------------------------------------------------------------------------------------

bool RedactionFilter::BeginForm(PlacedForm const& form) {
  if (form.isPostScript) {  // nobody can tell what it draws on a printer
    Drop(form.range);
    return false;
  }
  if (OperatorFilter::BeginForm(form)) {
    if (HasEntry(form.stream, Names::StructParents)) contents_.back().owner = form.stream;
    return true;
  }
  auto const known = uses_.find(std::to_string(form.stream.value) + ' ' + UseOf(form.state));
  if (known != uses_.end() && known->second) NoteLoss();
  return false;
}

void RedactionFilter::EndForm(PlacedForm const& form) {
  OperatorFilter::EndForm(form);
  uses_[std::to_string(form.stream.value) + ' ' + UseOf(form.state)] = hasLost_;
  if (!hasLost_) return leftovers_.NoteDrawn(form.stream);
  leftovers_.NoteLoss(form.stream);
  structure_.AddObject(form.stream);
  moved_.push_back({form.stream, LastForm()});
  if (!contents_.empty()) NoteLoss();
}

// Patterns and glyphs are looked at where something is painted with them.
QorObj RedactionFilter::RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state) {
  return kind == ResourceKind::ExtGState ? OperatorFilter::RewriteResource(kind, object, state) : object;
}

// ---- Marked content -------------------------------------------------------------------------------------------------

void RedactionFilter::BeginMarkedContent(MarkedContent const& marked) {
  Mark mark{marked.range, {}, marked.properties, std::string(marked.inlineEntries)};
  SpellName(marked.tag, mark.tag);
  contents_.back().marks.push_back(std::move(mark));
}

void RedactionFilter::EndMarkedContent(Range range) {
  Content& content = contents_.back();
  if (range.begin == range.end) content.openMarks++;
  Mark const mark = std::move(content.marks.back());
  content.marks.pop_back();
  if (mark.hasLost) {
    if (!content.marks.empty()) content.marks.back().hasLost = true;
    DropDescriptions(mark);
  } else if (mark.properties) {
    leftovers_.NoteDrawn(mark.properties);
  }
}

void RedactionFilter::DropDescriptions(Mark const& mark) {
  bool const isInline = !mark.inlineEntries.empty();
  if (!isInline && !IsDictionary(mark.properties)) return;
  QorObj const properties =
      isInline ? NewFromText(mark.inlineEntries) : Copy(mark.properties, document_.Store().Handle(), Indirect::Yes);
  QorObj const number = GetEntry(properties, Names::MCID);
  if (!IsNull(number)) structure_.AddContent(contents_.back().owner, GetInteger(number));
  bool hasAny = false;
  for (Atom const key : kDescriptions) {
    hasAny = hasAny || HasEntry(properties, key);
    RemoveEntry(properties, key);
  }
  if (hasAny) {
    std::string const text = isInline ? SpellObject(properties).text : NameOf(ResourceKind::Properties, properties);
    Replace(mark.range, mark.tag + ' ' + text + " BDC");
    if (!isInline) leftovers_.NoteLoss(mark.properties);
  }
  if (isInline) Destroy(properties);
}

// ---- Text -----------------------------------------------------------------------------------------------------------

void RedactionFilter::TakeText(ShownText const& text) {
  Font const& font = *text.state.text.font;
  bool hasLost = false, hasKept = false;
  DropLetters(text, [&](FontCode code, Matrix const& glyph, Point advance) {
    bool const isLost = letters_.AreIn(*area_, font, code, glyph, advance);
    if (isLost || letters_.IsVisible(font, code)) (isLost ? hasLost : hasKept) = true;
    isLost ? leftovers_.NoteLostLetter(font, code) : leftovers_.NoteDrawnLetter(font, code);
    if (font.Type() != FontKind::Type3) return isLost;
    QorObj const procedure = font.ProcedureOf(code);
    if (TypeOf(procedure) != ObjectType::Stream) return isLost;
    if (isLost) {
      leftovers_.NoteLoss(procedure);
    } else {
      leftovers_.NoteDrawn({InnerContent::Glyph, procedure, font.GlyphResources(), Interpreter::InitialState()});
    }
    return isLost;
  });
  if (hasLost) {
    NoteLoss();
    leftovers_.NoteLoss(font.Dictionary());
  }
  if (hasKept) {
    leftovers_.NoteDrawn(font.Dictionary());
    Point const advance = text.Advance();
    Box const line = Box{0, -text.state.text.size, advance.x, text.state.text.size}.Transformed(text.matrix);
    TextRenderMode const mode = text.state.text.mode;
    TakeColors(text.range, text.state, Fills(mode) ? line : Box::Empty(), Strokes(mode) ? line : Box::Empty());
  }
  if (text.state.text.mode >= TextRenderMode::FillClip && font.Type() != FontKind::Type3) {
    Content& content = contents_.back();
    content.hasClippingText = content.hasClippingText || hasKept;
    content.hasLostClippingText = content.hasLostClippingText || hasLost;
  }
}

// Without a letter, text would no longer clip.
void RedactionFilter::EndText(Operator const& op) {
  Content& content = contents_.back();
  bool const clips = content.hasLostClippingText && !content.hasClippingText;
  content.isInText = content.hasClippingText = content.hasLostClippingText = false;
  std::optional<std::string> text = Rewritten(op);
  if (clips) text = text.value_or("ET") + '\n' + kClipAll;
  if (text) Replace(op.range, std::move(*text));
}

// ---- Pictures and shadings ------------------------------------------------------------------------------------------

void RedactionFilter::TakeImage(ShownImage const& shown) {
  Touched const touched = TouchedOf(shown.state.matrix, *area_);
  QorObj const entries = shown.stream ? shown.stream : shown.inlineImage->dictionary;
  bool const isStencil = GetBoolean(GetEntry(entries, Names::ImageMask)) || GetBoolean(GetEntry(entries, Names::IM));
  if (isStencil && touched != Touched::All) {
    TakeColors(shown.range, shown.state, Box{0, 0, 1, 1}.Transformed(shown.state.matrix), Box::Empty());
  }
  if (touched == Touched::Nothing) {
    if (shown.stream) leftovers_.NoteDrawn(shown.stream);
    return;
  }
  NoteLoss();
  if (shown.stream) {
    leftovers_.NoteLoss(shown.stream);
    structure_.AddObject(shown.stream);
  }
  if (touched == Touched::All) return Drop(shown.range);
  QorObj blanked;
  bool const isRead =
      Attempt([&] { blanked = BlankImage(document_.Store().Handle(), ImageOf(shown), shown.state.matrix, *area_); });
  if (!isRead) Refuse("Removing a part of a picture that cannot be made anew");
  Replace(shown.range, NameOf(ResourceKind::XObject, blanked) + " Do");
}

void RedactionFilter::TakeShading(PaintedShading const& shading) {
  constexpr double kFarthest = 15000;  // from the area, and farther than any page goes
  Matrix const& matrix = shading.state.matrix;
  Box painted = area_->Bounds().Grown(kFarthest);
  if (shading.state.clip) painted = painted.Intersection(shading.state.clip->box);
  std::optional<Path> rest;
  if (std::optional<Matrix> const fromPage = matrix.Inverse(); fromPage && !painted.IsEmpty()) {
    Path path;
    Polygon const corners = PolygonAround(painted, *fromPage);
    path.MoveTo(corners[0]);
    for (size_t i = 1; i < corners.size(); i++) path.LineTo(corners[i]);
    path.Close();
    rest = CutFill(path, matrix, false, *area_);
  }
  if (rest && rest->IsEmpty()) {
    NoteLoss();
    NoteLostShading(shading.shading);
    return Drop(shading.range);
  }
  QorObj const cut = WithoutArea(shading.shading, matrix, rest.has_value());
  if (!rest && cut == shading.shading) return;
  NoteLoss();
  std::string const text = NameOf(ResourceKind::Shading, cut) + " sh";
  Replace(shading.range, rest ? "q\n" + Spell(*rest, "W n") + text + "\nQ" : text);
}

void RedactionFilter::NoteLostShading(QorObj shading) {
  if (TypeOf(shading) == ObjectType::Stream) leftovers_.NoteLoss(shading);  // others show no picture
}

// One that is not painted there loses what it has there, too, if anybody can tell.
QorObj RedactionFilter::WithoutArea(QorObj shading, Matrix const& matrix, bool isPainted) {
  QorObj cut = shading;
  auto const find = [&] {
    QorObj& known = cutPatterns_[std::to_string(shading.value) + ' ' + UseOf(Interpreter::InitialState(matrix))];
    if (!known) known = CutShading(document_.Store().Handle(), shading, matrix, *area_);
    cut = known;
  };
  isPainted ? find() : void(Attempt(find));
  cut == shading ? leftovers_.NoteDrawn(shading) : leftovers_.NoteLoss(shading);
  return cut;
}

// ---- Paths ----------------------------------------------------------------------------------------------------------

void RedactionFilter::TakePath(PaintedPath const& path) {
  GraphicState const& state = path.state;
  bool const fills = Fills(path.paint), strokes = Strokes(path.paint),
             isEvenOdd = Has(path.paint, PaintOp::EvenOddFill);
  std::optional<Path> fill;
  std::optional<CutLines> lines;
  if (fills) fill = CutFill(path.path, state.matrix, isEvenOdd, *area_);
  if (strokes) lines = CutStroke(path.path, state.matrix, state.line, *area_);
  bool const isFilled = fills && !(fill && fill->IsEmpty()),
             isStroked = strokes && !(lines && lines->lines.IsEmpty() && lines->outlines.IsEmpty());
  Color const stroke = TakeColors(path.range, state, isFilled ? Bounds(path.path, state.matrix) : Box::Empty(),
                                  isStroked ? StrokeBounds(path.path, state.line, state.matrix) : Box::Empty());
  if (!fill && !lines) return;

  NoteLoss();
  if (fills && !isFilled) NoteLostPattern(state.fill);
  if (strokes && !isStroked) NoteLostPattern(state.stroke);
  std::string& text = contents_.back().paint.emplace();
  if (isFilled) text = Spell(fill ? *fill : path.path, isEvenOdd ? "f*" : "f");
  if (!isStroked) return;
  if (!lines) {
    text += Spell(path.path, "S");
    return;
  }
  if (!lines->lines.IsEmpty()) text += Spell(lines->lines, "S");
  if (!lines->outlines.IsEmpty()) text += Outlines(lines->outlines, state, stroke);
}

// Lines that have become shapes.
std::string RedactionFilter::Outlines(Path const& path, GraphicState const& state, Color const& color) {
  std::string setup;
  if (Effects const& effects = *state.effects; effects.strokeOpacity != effects.fillOpacity) {
    QorObj const opacity = NewDictionary(document_.Store().Handle(), Indirect::Yes);
    PutEntry(opacity, Names::ca, NewNumber({}, SpellNumber(effects.strokeOpacity)));
    setup = NameOf(ResourceKind::ExtGState, opacity) + " gs\n";
  }
  return "q\n" + setup + Spelled(color, false) + Spell(path, "f") + "Q\n";
}

// ---- Patterns -------------------------------------------------------------------------------------------------------

std::string RedactionFilter::Spelled(Color const& color, bool isStroke) {
  return SpellColor(color, isStroke, [this](ResourceKind kind, QorObj object) { return NameOf(kind, object); }) + '\n';
}

// Patterns that lie in the area give way to others that do not, for what the operators in the range paint. Answers the
// color of lines. An empty box: nothing is painted with it.
Color RedactionFilter::TakeColors(Range range, GraphicState const& state, Box const& filled, Box const& stroked) {
  Color stroke = state.stroke;
  for (bool const isStroke : {false, true}) {
    Color const& old = isStroke ? state.stroke : state.fill;
    Box const& painted = isStroke ? stroked : filled;
    if (!old.Pattern() || painted.IsEmpty()) continue;
    QorObj const pattern = old.Pattern()->Object(), changed = WithoutArea(old, painted);
    if (changed == pattern) continue;
    NoteLoss();
    Ref<ColorSpace> const& base = old.Space()->Base();
    Color const color(old.Space(), old.Components(), base ? base->Components() : 0,
                      MakeRef<Pattern>(changed, old.Pattern()->Space()));
    Replace({range.begin, range.begin}, Spelled(color, isStroke));
    Replace({range.end, range.end}, '\n' + Spelled(old, isStroke));
    if (isStroke) stroke = color;
  }
  return stroke;
}

void RedactionFilter::NoteLostPattern(Color const& color) {
  if (!color.Pattern()) return;
  QorObj const pattern = color.Pattern()->Object();
  color.Pattern()->IsShading() ? NoteLostShading(GetEntry(pattern, Names::Shading)) : leftovers_.NoteLoss(pattern);
}

QorObj RedactionFilter::WithoutArea(Color const& color, Box const& painted) {
  if (!color.Pattern()->IsShading()) return WithoutArea(*TileOf(color), painted);
  QorObj const pattern = color.Pattern()->Object(), shading = GetEntry(pattern, Names::Shading);
  bool const isPainted = !painted.Intersection(area_->Bounds()).IsEmpty();
  QorObj const cut = WithoutArea(shading, PlaceOf(*color.Pattern()), isPainted);
  if (cut == shading) return pattern;
  QorObj& changed = cutPatterns_[std::to_string(pattern.value) + ' ' + std::to_string(cut.value)];
  if (!changed) {
    changed = Copy(pattern, document_.Store().Handle(), Indirect::Yes);
    PutEntry(changed, Names::Shading, cut);
  }
  return changed;
}

// One large tile takes the place of all that are to be seen, since only some of them lose something.
QorObj RedactionFilter::WithoutArea(InnerContent const& tile, Box const& painted) {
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
    for (ConvexPart const& one : area_->Parts()) lost.Add(cell.Intersection(one.Bounds()));
    tiles.push_back({move, lost.IsEmpty() ? tile.stream : RewriteInner(moved)});
    if (tiles.back().stream != tile.stream) changed.emplace_back(tiles.back(), lost);
  };
  if (part.Count() <= kMost) part.ForEach(kMost, take);
  if (changed.empty()) {
    leftovers_.NoteDrawn(tile);
    return tile.stream;
  }
  leftovers_.NoteLoss(tile.stream);
  // Others may go on showing what one has lost. Where none does, they must not hide it.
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
  auto const isOld = [&](PlacedTile const& placed) { return placed.stream == tile.stream; };
  if (std::any_of(tiles.begin(), tiles.end(), isOld)) leftovers_.NoteDrawn(tile);
  std::string key = std::to_string(tile.stream.value) + ' ' + UseOf(tile.state);
  for (PlacedTile const& placed : tiles) {
    key += ' ' + SpellMatrix(Matrix::Move(placed.move.x, placed.move.y)) + std::to_string(placed.stream.value);
  }
  QorObj& known = cutPatterns_[std::move(key)];
  if (!known) known = OneTileOf(tile.stream, *grid, tiles);
  return known;
}

QorObj RedactionFilter::OneTileOf(QorObj pattern, TileGrid const& grid, std::vector<PlacedTile> const& tiles) {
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

// ---- Clips ----------------------------------------------------------------------------------------------------------

void RedactionFilter::EndPath(Operator const& op) {
  Content& content = contents_.back();
  size_t const begin = std::exchange(content.pathBegin, kNoPath);
  bool const clips = std::exchange(content.clips, false);
  Clip const before = std::exchange(content.clipBefore, nullptr);
  std::optional<std::string> paint = std::exchange(content.paint, std::nullopt);
  if (begin == kNoPath) return;
  Clip const clip = clips && op.state.clip != before ? op.state.clip : nullptr;
  std::optional<Path> rest;
  if (clip) rest = CutClip(clip->path, clip->matrix, clip->isEvenOdd, *area_);
  if (!paint && !rest) return;
  if (rest) NoteLoss();
  if (!paint) paint = op.name == "n" ? "" : Spell(clip->path, std::string(op.name).c_str());
  if (clip) {
    Path const& shape = rest ? *rest : clip->path;
    *paint += shape.IsEmpty() ? kClipAll : Spell(shape, clip->isEvenOdd ? "W* n" : "W n");
  }
  Replace({begin, op.range.end}, std::move(*paint));
}

// ---- Operators ------------------------------------------------------------------------------------------------------

void RedactionFilter::TakeOperator(Operator const& op) {
  using Info = OperatorInfo;
  Content& content = contents_.back();
  content.end = op.range.end;
  if (op.info.Does(Info::kEndsPath)) return EndPath(op);
  if (op.info.Does(Info::kEndsText)) return EndText(op);
  if (op.info.Does(Info::kBeginsText)) content.isInText = true;
  if (op.info.Does(Info::kBuildsPath) && content.pathBegin == kNoPath) {
    content.pathBegin = op.range.begin;
    content.clipBefore = op.state.clip;
  }
  if (op.info.Does(Info::kClips)) content.clips = true;
  if (op.info.Does(Info::kSaves)) content.saves++;
  if (op.info.Does(Info::kRestores) && content.saves-- == 0) {
    content.saves = 0;
    return Drop(op.range);  // it would end what is around the page
  }
  OperatorFilter::TakeOperator(op);
}
