/*
 * Removes from pages what lies in marked areas, and rewrites the operators around it so that the
 * rest looks as before. Redact starts the rewriting, whose callbacks work on contents_, a stack
 * with the page at the bottom and the content being read on top. A loss is noted there and passed
 * outward, from marked content to what encloses it and from a form to the content that places it.
 * Meanwhile leftovers_ hears what was still drawn and what has lost something, and structure_
 * which descriptions must go. Where a part cannot be taken out cleanly, the work is refused.
 */
#include "engine/services/redaction_filter.h"

#include <set>

#include "engine/base/names.h"
#include "engine/content/resources.h"
#include "engine/content/spelling.h"
#include "engine/content/tile_grid.h"
#include "engine/document/containers.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/element.h"
#include "engine/objects/object.h"
#include "engine/services/blanked_image.h"
#include "engine/services/path_cutting.h"
#include "engine/services/redaction_overlay.h"
#include "engine/writing/spelling.h"

namespace {

constexpr char kClipAll[] = "0 0 0 0 re W n\n";  // nothing is seen from there on

std::string Spell(Path const& path, char const* end) { return SpellPath(path) + end + '\n'; }

// The colors of all others follow from those beside the area.
void CheckShading(QorObj shading) {
  constexpr int kAxial = 2, kRadial = 3;
  int const type = GetInteger(GetEntry(shading, Names::ShadingType));
  if (type != kAxial && type != kRadial) Refuse("Removing a part of a shading that may show a picture");
}

}  // namespace

// ---- Pages ----------------------------------------------------------------------------------------------------------

void RedactionFilter::Redact(std::vector<MarkedPage> const& pages) {
  // Only a pointer is kept, so the caller's list has to live as long as the rewriting.
  // BeginContent counts through it, which needs the pages to come in this order.
  pages_ = &pages;
  std::vector<QorObj> objects;
  for (MarkedPage const& page : pages) objects.push_back(page.page);
  Rewrite(objects);
}

void RedactionFilter::BeginContent(ContentKind kind, GraphicState const&) {
  // Inner content belongs to the same owner of marks as what is around it, until BeginForm finds
  // that a form has marks of its own.
  if (kind != ContentKind::Page) return contents_.push_back({contents_.back().owner});
  MarkedPage const& page = (*pages_)[pageNumber_++];
  area_ = &page.area;
  contents_ = {{page.page}};
}

void RedactionFilter::EndContent() {
  // Outlives the entry that is popped below; EndForm reads it afterwards.
  hasLost_ = contents_.back().hasLost;
  if (contents_.size() == 1) {
    AddOverlay();
  } else if (hasLost_) {
    // These may still tell or hold what the form has lost.
    for (Atom const key : {Names::AF, Names::Metadata, Names::PieceInfo, Names::OPI}) DropEntry(key);
  }
  contents_.pop_back();
}

// Behind all that the page leaves open.
void RedactionFilter::AddOverlay() {
  Content const& content = contents_.back();
  QorObj const overlay = NewRedactionOverlay(document_, (*pages_)[pageNumber_ - 1].marks);
  if (!overlay) return;
  // Closes what the page left open, innermost kinds first, and then the q put at its start. A page
  // that ends within text, with one open mark and one q, gets ET, EMC, Q and one more Q before the
  // overlay.
  std::string text = content.isInText ? "\nET" : "";
  for (int i = 0; i < content.openMarks; i++) text += "\nEMC";
  for (int i = 0; i < content.saves; i++) text += "\nQ";
  text += "\nQ\n/Artifact BMC\n" + NameOf(ResourceKind::XObject, overlay) + " Do\nEMC\n";
  // Takes the place of everything after the last operator, so stray operands there cannot join the
  // new text.
  Replace({content.end, SIZE_MAX}, std::move(text));
  Replace({0, 0}, "q\n");
}

void RedactionFilter::NoteLoss() {
  Content& content = contents_.back();
  content.hasLost = true;
  // Only the innermost mark is told; EndMarkedContent passes the loss on to those around it.
  if (!content.marks.empty()) content.marks.back().hasLost = true;
}

std::string RedactionFilter::UseOf(GraphicState const& state) {
  // The area is given on the page, so the same form can lose something in one place and nothing in
  // another. Page and matrix together tell such uses apart.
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
  // The form is not read again here, but a loss found at an equal use still has to reach this
  // content and its marks.
  auto const known = uses_.find(std::to_string(form.stream.value) + ' ' + UseOf(form.state));
  if (known != uses_.end() && known->second) NoteLoss();
  return false;
}

void RedactionFilter::EndForm(PlacedForm const& form) {
  // Comes first, because LastForm is asked for its result below.
  OperatorFilter::EndForm(form);
  uses_[std::to_string(form.stream.value) + ' ' + UseOf(form.state)] = hasLost_;
  if (!hasLost_) return leftovers_.NoteDrawn(form.stream);
  leftovers_.NoteLoss(form.stream);
  structure_.AddObject(form.stream);
  // Remembers which new form took over from the old one at this loss.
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
  // The tag is kept as spelled, since DropDescriptions may have to write the whole operator again.
  SpellName(marked.tag, mark.tag);
  contents_.back().marks.push_back(std::move(mark));
}

void RedactionFilter::EndMarkedContent(Range range) {
  Content& content = contents_.back();
  // An empty range means that no operator closed the mark: the content ended before. AddOverlay
  // writes the missing EMC for a page.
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
  // A shared property list is changed only in a copy, as other content may still need its
  // descriptions. Inline entries become an object for the time being, destroyed at the end.
  QorObj const properties =
      isInline ? NewFromText(mark.inlineEntries) : Copy(mark.properties, document_.Store().Handle(), Indirect::Yes);
  QorObj const number = GetEntry(properties, Names::MCID);
  // Done even if the mark has no description itself, because its element in the structure tree may
  // have one.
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
    // A letter that shows nothing, such as a space, and is not lost sets neither flag: it is no
    // reason to keep the font as drawn, nor does it keep a clip alive.
    if (isLost || letters_.IsVisible(font, code)) (isLost ? hasLost : hasKept) = true;
    if (font.Type() != FontKind::Type3) return isLost;
    // Glyphs of a Type 3 font are contents themselves, so what they draw is followed one by one.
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
    TextRenderMode const mode = text.state.text.mode;
    Point const advance = text.Advance();
    // A rough box around the whole line, as high above the baseline as below it: for size 12 and
    // an advance of 80 it runs from 0 -12 to 80 12 before the matrix applies.
    Box const line = Box{0, -text.state.text.size, advance.x, text.state.text.size}.Transformed(text.matrix);
    if (Fills(mode)) CheckTiles(text.state.fill, line);
    if (Strokes(mode)) CheckTiles(text.state.stroke, line);
  }
  // From this mode on, letters also add to the clip. Type 3 glyphs do not obey the mode.
  if (text.state.text.mode >= TextRenderMode::FillClip && font.Type() != FontKind::Type3) {
    Content& content = contents_.back();
    content.hasClippingText = content.hasClippingText || hasKept;
    content.hasLostClippingText = content.hasLostClippingText || hasLost;
  }
}

// Without a letter, text would no longer clip.
void RedactionFilter::EndText(Operator const& op) {
  Content& content = contents_.back();
  // If one clipping letter remains, the clip still works by itself. If all are lost, an empty clip
  // after ET takes their place, for else what follows would show unclipped.
  bool const clips = content.hasLostClippingText && !content.hasClippingText;
  content.isInText = content.hasClippingText = content.hasLostClippingText = false;
  // Keeps what may have been written for this operator already.
  std::optional<std::string> text = Rewritten(op);
  if (clips) text = text.value_or("ET") + '\n' + kClipAll;
  if (text) Replace(op.range, std::move(*text));
}

// ---- Pictures and shadings ------------------------------------------------------------------------------------------

void RedactionFilter::TakeImage(ShownImage const& shown) {
  Touched const touched = TouchedOf(shown.state.matrix, *area_);
  // A picture fills the unit square under the matrix, so matrix and area are enough to decide.
  // Untouched pictures stay as they are, covered ones go without being decoded, and only the
  // others are made anew.
  if (touched == Touched::Nothing) {
    if (shown.stream) leftovers_.NoteDrawn(shown.stream);
    Box const square = Box{0, 0, 1, 1}.Transformed(shown.state.matrix);
    return CheckTiles(shown.state.fill, square);  // of a stencil
  }
  NoteLoss();
  if (shown.stream) {
    leftovers_.NoteLoss(shown.stream);
    structure_.AddObject(shown.stream);
  }
  if (touched == Touched::All) return Drop(shown.range);
  QorObj blanked;
  bool const isRead = Attempt([&] {
    InlineImage const* const inside = shown.inlineImage;
    Image const image = inside ? Image::Of(inside->dictionary, inside->data, shown.resources)
                               : Image::Of(shown.stream, shown.resources);
    blanked = BlankImage(document_.Store().Handle(), image, shown.state.matrix, *area_);
  });
  // A failure must not leave the old picture in place, with the marked part still in it.
  if (!isRead) Refuse("Removing a part of a picture that cannot be made anew");
  Replace(shown.range, NameOf(ResourceKind::XObject, blanked) + " Do");
}

void RedactionFilter::TakeShading(PaintedShading const& shading) {
  constexpr double kFarthest = 15000;  // from the area, and farther than any page goes
  // The operator paints all that the clip leaves open, which may have no bounds. A large box
  // around the area stands for that, cut down to the clip if there is one.
  Box painted = area_->Bounds().Grown(kFarthest);
  if (shading.state.clip) painted = painted.Intersection(shading.state.clip->box);
  std::optional<Matrix> const fromPage = shading.state.matrix.Inverse();
  if (painted.Intersection(area_->Bounds()).IsEmpty() || !fromPage) return;
  Path path;
  // The corners go back through the matrix, because the new path is written where that matrix is
  // in force.
  Polygon const corners = PolygonAround(painted, *fromPage);
  path.MoveTo(corners[0]);
  for (size_t i = 1; i < corners.size(); i++) path.LineTo(corners[i]);
  path.Close();
  std::optional<Path> const rest = CutFill(path, shading.state.matrix, false, *area_);
  if (!rest) return;
  NoteLoss();
  if (rest->IsEmpty()) return Drop(shading.range);
  // Asked only now: a shading that goes as a whole can be of any type.
  CheckShading(shading.shading);
  // The rest becomes a clip, and q and Q keep it from touching what follows.
  Replace(shading.range, "q\n" + Spell(*rest, "W n") + NameOf(ResourceKind::Shading, shading.shading) + " sh\nQ");
}

// ---- Paths ----------------------------------------------------------------------------------------------------------

void RedactionFilter::TakePath(PaintedPath const& path) {
  std::optional<std::string> text = Cut(path);
  if (text) {
    NoteLoss();
    // Only kept for now. EndPath writes it, as the same path may also clip.
    contents_.back().paint = std::move(text);
  }
}

std::optional<std::string> RedactionFilter::Cut(PaintedPath const& path) {
  GraphicState const& state = path.state;
  bool const fills = Fills(path.paint), strokes = Strokes(path.paint),
             isEvenOdd = Has(path.paint, PaintOp::EvenOddFill);
  std::optional<Path> fill;
  std::optional<CutLines> lines;
  if (fills) fill = CutFill(path.path, state.matrix, isEvenOdd, *area_);
  if (strokes) lines = CutStroke(path.path, state.matrix, state.line, *area_);
  // Nothing returned means that the path can stay as it is, while an empty text means that nothing
  // of it is left. Patterns go on even without a cut, since their tiles may have to change.
  if (!fill && !lines && !state.fill.Pattern() && !state.stroke.Pattern()) return {};
  bool isCut = fill || lines;
  std::string text;
  // The call stands first so that it is made, and adds its text, even if something has been cut
  // already.
  if (fills) isCut = Fill({state, fill ? *fill : path.path, path.path, isEvenOdd, false}, text) || isCut;
  if (strokes) {
    Path const& rest = lines ? lines->lines : path.path;
    if (!rest.IsEmpty()) {
      text += Spell(rest, "S");
      CheckTiles(state.stroke, StrokeBounds(rest, state.line, state.matrix));
    }
    // Where the cut reaches into the width of a line, no stroke has the right shape; those parts
    // come as outlines and are filled with the color of the stroke.
    if (lines) Fill({state, lines->outlines, lines->outlines, false, true}, text);
  }
  if (!isCut) return {};
  return text;
}

// For what is painted with a pattern as it is.
void RedactionFilter::CheckTiles(Color const& color, Box const& painted) {
  std::optional<InnerContent> const tile = TileOf(color);
  if (!tile) return;
  constexpr int kMost = 100;
  std::optional<TileGrid> const grid = TileGrid::Of(tile->stream);
  std::optional<Matrix> const toTile = tile->state.matrix.Inverse();
  if (!grid || !toTile || painted.IsEmpty()) return;
  // Tries each tile in its place on the page. If one would change, the work is refused, because
  // text and lines are not split by tiles as Fill does with areas.
  grid->Under(painted.Transformed(*toTile)).ForEach(kMost, [&](Point move) {
    InnerContent moved = *tile;
    moved.state.matrix = Matrix::Move(move.x, move.y) * tile->state.matrix;
    if (RewriteInner(moved) != tile->stream) Refuse("Removing a part of a pattern that text or lines are painted with");
  });
  leftovers_.NoteDrawn(*tile);
}

std::string RedactionFilter::Spelled(Rest const& rest, Path const& path, Color const& color) {
  if (path.IsEmpty()) return {};
  std::string const text = Spell(path, rest.isEvenOdd ? "f*" : "f");
  // The color is in force already, so nothing needs to be set or restored.
  if (!rest.isStroke && color == rest.state.fill) return text;
  auto const nameOf = [this](ResourceKind kind, QorObj object) { return NameOf(kind, object); };
  std::string setup;
  // Outlines of a stroke are filled, so they would get the opacity of fills. With 0.5 for strokes
  // and 1 for fills, a new state sets that of fills to 0.5, until the Q.
  if (Effects const& effects = *rest.state.effects; rest.isStroke && effects.strokeOpacity != effects.fillOpacity) {
    QorObj const opacity = NewDictionary(document_.Store().Handle(), Indirect::Yes);
    PutEntry(opacity, Names::ca, NewNumber({}, SpellNumber(effects.strokeOpacity)));
    setup = NameOf(ResourceKind::ExtGState, opacity) + " gs\n";
  }
  return "q\n" + setup + SpellColor(color, false, nameOf) + '\n' + text + "Q\n";
}

// Of a tiling pattern only those tiles change of which something lies in the area. Answers whether any does.
bool RedactionFilter::Fill(Rest const& rest, std::string& text) {
  Color const& color = rest.GetColor();
  auto const plain = [&] {
    text += Spelled(rest, rest.path, color);
    return false;
  };
  if (!color.Pattern()) return plain();
  if (color.Pattern()->IsShading()) {
    // Compares addresses: Cut passes the same path twice if nothing was cut off. For a stroke both
    // are always the same, but its outlines exist only after a cut.
    bool const isCut = &rest.path != &rest.whole || rest.isStroke;
    if (isCut && !rest.path.IsEmpty()) CheckShading(GetEntry(color.Pattern()->Object(), Names::Shading));
    return plain();
  }
  InnerContent const tile = *TileOf(color);
  std::optional<TileGrid> const grid = TileGrid::Of(tile.stream);
  std::optional<Matrix> const toTile = tile.state.matrix.Inverse();
  if (!grid || !toTile) return plain();

  constexpr int kMost = 100;
  struct Changed {
    Box cell;
    QorObj stream;  // null: there are so many that they are small, and go as a whole
  };
  std::vector<Changed> changed;
  // Two parts of the area can touch the same tile, which must be taken only once.
  std::set<std::pair<double, double>> known;
  Box const reach = Bounds(rest.whole, rest.state.matrix);
  auto const cellAt = [&](double x, double y) {
    return Box{grid->cell.left + x, grid->cell.bottom + y, grid->cell.right + x, grid->cell.top + y};
  };
  auto const add = [&](TileGrid::Part const& tiles) {
    tiles.ForEach(kMost, [&](Point move) {
      if (!known.emplace(move.x, move.y).second) return;
      InnerContent moved = tile;
      moved.state.matrix = Matrix::Move(move.x, move.y) * tile.state.matrix;
      QorObj const stream = RewriteInner(moved);
      if (stream != tile.stream) changed.push_back({cellAt(move.x, move.y), stream});
    });
  };
  // Up to 100 tiles under the path are all tried. If there are more, only those near the parts of
  // the area are.
  TileGrid::Part const all = grid->Under(reach.Transformed(*toTile));
  if (all.Count() <= kMost) {
    add(all);
  } else {
    for (ConvexPart const& part : area_->Parts()) {
      Box const touched = part.Bounds().Intersection(reach);
      if (touched.IsEmpty()) continue;
      TileGrid::Part const tiles = grid->Under(touched.Transformed(*toTile));
      if (tiles.Count() <= kMost) {
        add(tiles);
        continue;
      }
      // Still too many, so they go as one box. With a cell of 0 0 10 10, steps of 10, columns 2 to
      // 14 and rows 0 to 9, that is 130 tiles and a box from 20 0 to 150 100.
      Box many = cellAt(tiles.columns.first * tiles.step.x, tiles.rows.first * tiles.step.y);
      many.Add(cellAt(tiles.columns.last * tiles.step.x, tiles.rows.last * tiles.step.y));
      changed.push_back({many, {}});
    }
  }
  if (changed.empty()) {
    leftovers_.NoteDrawn(tile);
    return plain();
  }

  leftovers_.NoteLoss(tile.stream);
  Path others = rest.path;
  auto const withPattern = [&](QorObj stream) {
    Ref<ColorSpace> const& base = color.Space()->Base();
    // A pattern without colors of its own takes them from the base space, whose components are
    // passed along.
    return Color(color.Space(), color.Components(), base ? base->Components() : 0,
                 MakeRef<Pattern>(stream, color.Pattern()->Space()));
  };
  for (Changed const& one : changed) {
    Polygon const corners = PolygonAround(one.cell, tile.state.matrix);
    RedactedArea const cell({{corners[0], corners[1], corners[2], corners[3]}});
    if (cell.Parts().empty()) continue;
    if (one.stream) {
      // Paints the changed tile within its cell. This has to come before the cell is cut out of
      // the others below, or nothing would be left to paint there.
      text += Spelled(rest, FillWithin(cell.Parts()[0], others, rest.state.matrix), withPattern(one.stream));
    }
    if (std::optional<Path> without = CutFill(others, rest.state.matrix, rest.isEvenOdd, cell)) {
      others = std::move(*without);
    }
  }
  if (others.IsEmpty()) return true;
  // Where no other tile is seen as a whole, what the others have may be seen nowhere.
  bool isSeen = all.Count() > kMost;
  if (!isSeen) {
    all.ForEach(kMost, [&](Point move) {
      Box const cell = cellAt(move.x, move.y);
      bool const isChanged =
          std::any_of(changed.begin(), changed.end(), [&](Changed const& one) { return one.cell == cell; });
      Box const seen = cell.Transformed(tile.state.matrix);
      // The small margin allows for rounding at the edges. A tile that is cut off by the path does
      // not count as seen.
      isSeen = isSeen || (!isChanged && reach.Grown(0.01).Intersection(seen) == seen);
    });
  }
  if (isSeen) {
    leftovers_.NoteDrawn(tile);
    text += Spelled(rest, others, color);
  } else if (changed[0].stream) {
    // Paints the remainder with a tile that has lost its part already. If the first change has no
    // stream, the remainder is left out.
    text += Spelled(rest, others, withPattern(changed[0].stream));
  }
  return true;
}

void RedactionFilter::EndPath(Operator const& op) {
  Content& content = contents_.back();
  // The notes on the path are taken and reset together, so that no return below leaves them to the
  // next path.
  size_t const begin = std::exchange(content.pathBegin, kNoPath);
  bool const clips = std::exchange(content.clips, false);
  Clip const before = std::exchange(content.clipBefore, nullptr);
  std::optional<std::string> paint = std::exchange(content.paint, std::nullopt);
  if (begin == kNoPath) return;
  // The clip counts only if it differs from the one in force when the path began.
  Clip const clip = clips && op.state.clip != before ? op.state.clip : nullptr;
  std::optional<Path> rest;
  if (clip) rest = CutClip(clip->path, clip->matrix, clip->isEvenOdd, *area_);
  if (!paint && !rest) return;
  if (rest) NoteLoss();
  // The clip was cut but the painting was not, and the path below is replaced as a whole, so its
  // painting is spelled again. For a path with W and f that gives the old shape with f, then the
  // cut one with W n.
  if (!paint) paint = op.name == "n" ? "" : Spell(clip->path, std::string(op.name).c_str());
  if (clip) {
    Path const& shape = rest ? *rest : clip->path;
    *paint += shape.IsEmpty() ? kClipAll : Spell(shape, clip->isEvenOdd ? "W* n" : "W n");
  }
  // Reaches from the first operator that built the path to the one that ended it, so the old
  // points do not stay in the text.
  Replace({begin, op.range.end}, std::move(*paint));
}

// ---- Operators ------------------------------------------------------------------------------------------------------

void RedactionFilter::TakeOperator(Operator const& op) {
  using Info = OperatorInfo;
  Content& content = contents_.back();
  // Moves on with each operator; AddOverlay appends after the last one.
  content.end = op.range.end;
  if (op.info.Does(Info::kEndsPath)) return EndPath(op);
  if (op.info.Does(Info::kEndsText)) return EndText(op);
  if (op.info.Does(Info::kBeginsText)) content.isInText = true;
  if (op.info.Does(Info::kBuildsPath) && content.pathBegin == kNoPath) {
    content.pathBegin = op.range.begin;
    // Kept for EndPath, which tells by it whether the path has changed the clip.
    content.clipBefore = op.state.clip;
  }
  if (op.info.Does(Info::kClips)) content.clips = true;
  if (op.info.Does(Info::kSaves)) content.saves++;
  // With one open q, the count falls to 0 and the Q stays. With none it would become -1, so it is
  // set back to 0 and the Q is dropped.
  if (op.info.Does(Info::kRestores) && content.saves-- == 0) {
    content.saves = 0;
    return Drop(op.range);  // it would end what is around the page
  }
  OperatorFilter::TakeOperator(op);
}
