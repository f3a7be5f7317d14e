/*
 * Turns what an interpreter reads from a page into a PostScript program. ProgramSink gets paths,
 * text, images and shadings, each with its graphics state: Begin brings the program's clip in line
 * with it, SetColor or SetEffects the color and overprint, and then the painting is written. The
 * sink remembers what the program has set and writes changes only. Some things that cannot be
 * spelled are drawn as pixels within the clip; for others NeedsPicture leaves the sink, and
 * PageProgram returns the whole page as a picture. The prologue defines the short names used here
 * and must run first.
 */
#include "engine/postscript/page_program.h"

#include <algorithm>
#include <map>
#include <utility>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/color/profiles.h"
#include "engine/content/graphic_state.h"
#include "engine/content/interpreter.h"
#include "engine/content/shown_image.h"
#include "engine/content/tile_grid.h"
#include "engine/objects/damage.h"
#include "engine/postscript/device_state.h"
#include "engine/postscript/ink_space.h"
#include "engine/postscript/page_picture.h"
#include "engine/postscript/picture_program.h"
#include "engine/postscript/shading_program.h"

namespace {

constexpr size_t kLongestProcedure = 65535;  // and string

// Thrown where the language has no way to say something.
struct NeedsPicture {};

// The path of a program.
struct PathPen {
  ProgramText& text;
  void Move(Point p) { text.Place(p).Add("m "); }
  void Line(Point p) { text.Place(p).Add("l "); }
  void Curve(Point p, Point q, Point end) { text.Place(p).Place(q).Place(end).Add("c\n"); }
  void Close() { text.Add("h\n"); }
};

// Anything else would have to be mixed with what lies below, which fill, stroke and image of
// PostScript do not do.
bool IsOpaque(Effects const& effects, double opacity) {
  return opacity == 1 && effects.blendMode <= BlendMode::Normal && IsNull(effects.softMask);
}

// One NaN or infinity spoils the sum of the four, so that one test is enough for them. The
// comparisons are false for a NaN, too.
bool IsFinite(Matrix const& m) {
  constexpr double kFar = 1e6;
  return std::abs(m.e) < kFar && std::abs(m.f) < kFar && std::isfinite(m.a + m.b + m.c + m.d);
}

// As the program has it: what is flat there is not seen, and ends the run of some printers.
bool IsFlat(Matrix const& m) {
  constexpr double kPrecision = 1e7;
  auto const rounded = [](double x) { return std::round(x * kPrecision) / kPrecision; };
  // A scale of 1e-8 rounds to 0 here, so that its matrix counts as flat though it has an exact
  // inverse.
  return !Matrix{rounded(m.a), rounded(m.b), rounded(m.c), rounded(m.d), 0, 0}.Inverse();
}

// The interpreter calls the Take methods, and these run it again for Type 3 glyphs and for tiles.
// So they can be entered while one of them is still at work, and what holds for the inner content,
// such as isInGlyph_ and around_, must be put back afterwards.
class ProgramSink : public Sink {
 public:
  ProgramSink(Document& document, GlyphFonts& fonts, Box const& visible, PageProgramOptions const& options)
      : interpreter(document, *this), document_(document), options_(options), visible_(visible), fonts_(fonts) {
    interpreter.layers = options.layers;
  }

  Interpreter interpreter;

  // Leaving all clips writes the Q for each q that is still open, so that the text is balanced and
  // can stand before other text or in a tile's procedure.
  std::string Finish() {
    SetClip(nullptr);
    return text_.Take();
  }

  bool HasOverprint() const { return hasOverprint_; }  // that the program leaves out

  void TakePath(PaintedPath const& path) override {
    GraphicState const& state = path.state;
    if (!Begin(state)) return;
    bool const isEvenOdd = Has(path.paint, PaintOp::EvenOddFill);
    bool const fills = Fills(path.paint), strokes = Strokes(path.paint);
    // The path becomes one more clip in a copy of the state, through which the pattern is painted.
    // The second Begin leaves this clip again, so that a stroke is not cut by it.
    if (fills && state.fill.Space()->IsPattern()) {
      GraphicState clipped = state;
      AddToClip(clipped, path.path, isEvenOdd);
      PaintPattern(clipped);
      Begin(state);
      if (!strokes) return;
    }
    bool const fillsHere = fills && !state.fill.Space()->IsPattern() && SetColor(state, true);
    if (!fillsHere && !strokes) return;
    if (isInGlyph_ && !strokes && FillAsProcedure(path, isEvenOdd)) return;
    ForEachSegment(path.path, state.matrix, PathPen{text_});
    // Filling uses up the path. Where a stroke follows, q and Q around it bring the path back.
    if (fillsHere) text_.Add(strokes ? (isEvenOdd ? "q F Q " : "q f Q ") : (isEvenOdd ? "F\n" : "f\n"));
    if (strokes) Stroke(state);
  }

  void TakeText(ShownText const& text) override {
    GraphicState const& state = text.state;
    TextRenderMode const mode = state.text.mode;
    bool const hasProcedures = state.text.font->Type() == FontKind::Type3;
    // Type 3 glyphs are drawn by content of their own, also in the mode that only clips.
    bool const isSeen = mode != TextRenderMode::Invisible && (mode != TextRenderMode::Clip || hasProcedures);
    if (!Begin(state)) return;
    bool const isString = isSeen && !hasProcedures && Fills(mode) && !state.fill.Space()->IsPattern();
    if (!isString && !options_.colors.IsPlate()) Show(text, GlyphFonts::Look::Blank);  // so that it can be found
    if (!isSeen) return;
    if (hasProcedures) {
      // The old value comes back afterwards, since a glyph may itself show text in a Type 3 font.
      bool const before = std::exchange(isInGlyph_, true);
      ForEachGlyph(text, [this](InnerContent const& glyph) {
        if (IsFinite(glyph.state.matrix)) interpreter.Run(glyph);
      });
      isInGlyph_ = before;
      return;
    }
    if (Fills(mode)) {
      if (state.fill.Space()->IsPattern()) {
        std::vector<ClipGlyph> glyphs;
        text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
          Ref<Font> const& font = state.text.font;
          // Only glyphs with outlines go into the clip. If there are none, such as for spaces,
          // there is nothing to fill or stroke.
          if (IsFinite(glyph) && font->OutlineOf(font->GlyphOf(code))) glyphs.push_back({font, code, glyph});
        });
        if (glyphs.empty()) return;
        GraphicState clipped = state;
        AddToClip(clipped, std::move(glyphs));
        PaintPattern(clipped);
        Begin(state);
      } else if (SetColor(state, true)) {
        Show(text, GlyphFonts::Look::Drawn);
      }
    }
    if (!Strokes(mode)) return;
    // All outlines make one path, which is stroked once.
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) { AddGlyph(*state.text.font, code, glyph); });
    Stroke(state);
  }

  void TakeImage(ShownImage const& shown) override {
    GraphicState const& state = shown.state;
    if (IsFlat(state.matrix) || !Begin(state)) return;
    Attempt([&] {
      Image const image = ImageOf(shown);
      if (!IsNull(image.softMask) || image.softMaskInData) throw NeedsPicture();
      if (image.isStencil) {
        if (state.fill.Space()->IsPattern()) {
          GraphicState clipped = state;
          AddToClip(clipped, PathOfStencil(image), false);
          PaintPattern(clipped);
          return;
        }
        // A stencil is painted in the fill color. Other images bring their own colors and need the
        // rest of the state only.
        if (!SetColor(state, true)) return;
      } else if (!SetEffects(state, *image.space)) {
        return;
      }
      ProgramText picture;  // of its own, since its data may turn out to be damaged
      picture.Add("q ").Array(state.matrix).Add("concat\n");
      // Below level 3, an image that is cut must go through CutPicture. Where that fails, what
      // `picture` has is dropped, and the image is drawn as pixels instead.
      if (dialect_.level < 3 && IsCut(image) && !CutPicture(picture, image)) {
        Box const box = Box{0, 0, 1, 1}.Transformed(state.matrix);
        Thing const thing = image.filter == ImageFilter::Dct ? Thing::Photograph : Thing::Image;
        return Draw(state, *image.space, box, thing, [&](Recorder& recorder, GraphicState const& own) {
          recorder.TakeImage({own, shown.stream, shown.inlineImage, shown.resources, shown.range});
        });
      }
      // Within a Type 3 glyph the same stencil is likely to come again, so it gets a name if it
      // can be a procedure. An empty text means that it cannot, and it goes the way of other
      // images.
      if (std::string const stencil = image.isStencil && isInGlyph_ ? StencilProcedure(image) : ""; !stencil.empty()) {
        text_.Add(picture.Text()).Add(NameOfProcedure(stencil)).Add(" Q\n");
        return;
      }
      AddPicture(picture, image,
                 image.isStencil ? ProgramColors::Target() : options_.colors.TargetFor(*image.space, state), dialect_);
      text_.Add(picture.Text()).Add("Q\n");
    });
  }

  void TakeShading(PaintedShading const& shading) override {
    if (!IsFlat(shading.state.matrix) && Begin(shading.state)) PaintShading(shading.state, shading.shading);
  }

  bool BeginForm(PlacedForm const& form) override {
    if (form.isPostScript) return false;  // a foreign program
    // A group in an opaque state runs on like plain content. With opacity, blending or a soft mask
    // it would have to be put together first, so that the page becomes a picture.
    if (!IsNull(form.group)) Check(form.state, true);
    return true;
  }

 private:
  // ---- The state ----------------------------------------------------------------------------------------------------

  // What the program has set last.
  struct Settings {
    std::string color, line, font, device;
    std::shared_ptr<Effects const> effects = {};  // of which the device knows
    double flatness = 0;
    bool overprints = false, leavesOthers = false;
  };
  // One clip that the program is in; levels_ has the outermost first. `before` is what was set at
  // its q, and therefore what holds again after its Q.
  struct Level {
    Clip clip;
    bool isSaved;  // whether the state before it comes back; printers keep only so many
    Settings before;
  };

  static void Check(GraphicState const& state, bool isFilled) {
    Effects const& effects = *state.effects;
    if (!IsOpaque(effects, isFilled ? effects.fillOpacity : effects.strokeOpacity)) throw NeedsPicture();
  }

  // False when nothing can be seen.
  bool Begin(GraphicState const& state) {
    EndIfCancelled();
    constexpr size_t kLongest = 1 << 28;
    if (text_.Text().size() > kLongest) throw NeedsPicture();
    if (!IsFinite(state.matrix)) return false;
    // What lies outside the visible box is dropped before its clip is written.
    if (state.clip && (state.clip->box.IsEmpty() || state.clip->box.Intersection(visible_).IsEmpty())) return false;
    SetClip(state.clip);
    return true;
  }

  void SetClip(Clip const& clip) {
    Clip const now = levels_.empty() ? nullptr : levels_.back().clip;
    if (clip == now) return;
    // One clip further in, the usual case, needs no comparison of the chains.
    if (clip && clip->before == now) return AddClip(clip);
    std::vector<Clip> chain;
    for (Clip part = clip; part; part = part->before) chain.push_back(part);
    std::reverse(chain.begin(), chain.end());
    constexpr int64_t kWorkForClip = 100;
    EndIfCancelled(kWorkForClip * static_cast<int64_t>(chain.size()));
    // Counts the clips, from the outermost, that the program has and still needs. The first level
    // to be left must be a saved one, so the count goes back to such a level. With 15 levels, of
    // which 0 to 11 are saved, and 13 in common, it goes from 13 to 11: one Q leaves levels 11 to
    // 14, and the loop at the end adds clip 11 and those after it again. Level 0 is always saved,
    // which ends the search.
    size_t common = 0;
    while (common < chain.size() && common < levels_.size() && chain[common] == levels_[common].clip) common++;
    while (common < levels_.size() && !levels_[common].isSaved) common--;
    while (levels_.size() > common) {
      if (levels_.back().isSaved) {
        text_.Add("Q\n");
        // Q has brought back the printer's color, line and font, so what is known of them must go
        // back as well.
        set_ = std::move(levels_.back().before);
      }
      levels_.pop_back();
    }
    for (size_t i = common; i < chain.size(); i++) AddClip(chain[i]);
  }

  void AddClip(Clip const& clip) {
    constexpr size_t kMostSaved = 12;
    // The size is taken before the new level is in: levels 0 to 11 are saved, and later ones just
    // narrow the clip that is there. The settings are copied before q, so that they match what its
    // Q restores.
    levels_.push_back({clip, levels_.size() < kMostSaved, set_});
    if (levels_.back().isSaved) text_.Add("q ");
    ForEachSegment(clip->path, clip->matrix, PathPen{text_});
    bool isBlank = !clip->glyphs.empty();  // and clips nothing
    // With &= each glyph is added, also after one has been found to have an outline. For glyphs
    // without any, no clip is written, as an empty path would hide all that follows.
    for (ClipGlyph const& glyph : clip->glyphs) isBlank &= !AddGlyph(*glyph.font, glyph.code, glyph.matrix);
    if (!isBlank) text_.Add(clip->isEvenOdd ? "E\n" : "W\n");
  }

  void Set(std::string& known, std::string text) {
    // What is known begins as empty, so that the first real setting is written whatever the
    // printer has by then.
    if (text == known) return;
    text_.Add(text);
    known = std::move(text);
  }

  // All but the color. False where that leaves no mark.
  bool SetEffects(GraphicState const& state, ColorSpace const& space, bool isFilled = true,
                  double const* components = nullptr) {
    Check(state, isFilled);
    Effects const& effects = *state.effects;
    bool const isOver = isFilled ? effects.fillOverprint : effects.strokeOverprint;
    bool const overprints = isOver && options_.overprint == Overprint::Printed;
    // Noted for all ways to treat overprint, and before it is known whether anything is marked.
    // PageProgram asks for it later, to decide on pictures of the overprint.
    hasOverprint_ = hasOverprint_ || isOver;
    if (PixelColors::PaintsNothing(space) || !options_.colors.Marks(space, components, effects, overprints)) {
      return false;
    }
    if (overprints != set_.overprints && !options_.colors.IsPlate()) {
      text_.Add((set_.overprints = overprints) ? "true O " : "false O ");
    }
    bool const leavesOthers = effects.overprintMode == 1;
    // The mode has no effect while nothing overprints, so a change waits until then. set_ keeps
    // what the program was told last, and the two stay in step.
    if (overprints && leavesOthers != set_.leavesOthers && !options_.colors.IsPlate()) {
      text_.Add((set_.leavesOthers = leavesOthers) ? "true OM " : "false OM ");
    }
    SetDevice(state);
    return true;
  }

  void SetDevice(GraphicState const& state) {
    if (around_ || !options_.device.Any()) return;  // tiles of patterns are drawn on the device of their pattern
    // Comparing the pointer and the flatness saves making the text for each object. Set compares
    // again, since other effects may come out as the same text.
    if (set_.effects == state.effects && set_.flatness == state.flatness) return;
    set_.effects = state.effects;
    set_.flatness = state.flatness;
    Set(set_.device, DeviceState(state, options_.device));
  }

  // False for one that leaves no mark.
  bool SetColor(GraphicState const& state, bool isFilled) {
    Color const& color = isFilled ? state.fill : state.stroke;
    ColorSpace const& space = *color.Space();
    if (!SetEffects(state, space, isFilled, color.Components())) return false;
    ProgramText set;
    Attempt([&] {  // else in the color that is set
      Conversion const conversion = options_.colors.From(space, state);
      double result[4] = {};
      conversion->Convert(color.Components(), result, 1);
      int const count = conversion->Outputs();
      bool const overprints = isFilled ? state.effects->fillOverprint : state.effects->strokeOverprint;
      bool const leavesOthers =
          overprints && state.effects->overprintMode == 1 && options_.overprint == Overprint::Printed;
      // AddInks leaves `set` as it was when it returns false, so that the plain color can be
      // written in its place. A plate has no need of names for its inks.
      if (options_.colors.IsPlate() || !AddInks(set, color, {result, result + count}, leavesOthers, dialect_.level)) {
        for (int k = 0; k < count; k++) set.Number(result[k], 1e5);
        set.Add(count == 1 ? "g\n" : count == 3 ? "r\n" : "k\n");
      }
    });
    // Empty only where the conversion has failed.
    if (!set.Text().empty()) Set(set_.color, set.Take());
    return true;
  }

  // ---- Painting -----------------------------------------------------------------------------------------------------

  // What glyphs repeat has a name in the program.
  std::string NameOfProcedure(std::string const& procedure) {
    // The size is taken before the insertion: the first procedure is G0, the next one that differs
    // G1. A text that is known keeps its name and is not defined again.
    auto const [known, isNew] = procedures_.emplace(procedure, procedures_.size());
    std::string name = "G" + std::to_string(known->second);
    if (isNew) Definitions().Add("/").Add(name).Add(procedure).Add("def\n");
    return name;
  }

  // False for a path that is too long for one.
  bool FillAsProcedure(PaintedPath const& path, bool isEvenOdd) {
    Matrix const& m = path.state.matrix;
    ProgramText shape;
    shape.Add("{");
    // Without e and f in the matrix, a letter gives the same text wherever it stands, so that all
    // its uses share one procedure. The translation below puts it in place, and Q takes it back.
    ForEachSegment(path.path, {m.a, m.b, m.c, m.d, 0, 0}, PathPen{shape});
    shape.Add(isEvenOdd ? "F}" : "f}");
    if (shape.Text().size() > kLongestProcedure) return false;
    std::string const name = NameOfProcedure(shape.Take());
    text_.Add("q ").Place({m.e, m.f}).Add("translate ").Add(name).Add(" Q\n");
    return true;
  }

  // The path that the program has by now.
  void Stroke(GraphicState const& state) {
    if (state.stroke.Space()->IsPattern()) throw NeedsPicture();
    if (!SetColor(state, false)) {
      // The path is written by now and must be dropped, or it would become part of the next one.
      text_.Add("n\n");
      return;
    }
    Matrix const& m = state.matrix;
    double const scale = m.MeanScale();
    auto const isNear = [&](double x, double y) { return std::abs(x - y) < 1e-3 * scale; };
    // True for turned, mirrored and evenly scaled matrices, under which a round pen stays round.
    // For these it is enough to scale the width: 1.5 under a scale of 2 becomes 3.
    bool const keepsCircles = (isNear(m.a, m.d) && isNear(m.b, -m.c)) || (isNear(m.a, -m.d) && isNear(m.b, m.c));
    bool const isFlat = !m.Inverse();
    double const unit = keepsCircles ? scale : 1;
    LineStyle const& style = state.line;
    ProgramText line;
    // A flat matrix gets width 0, the thinnest line of the device, and no dashes. Miter limits
    // below 1 are an error in PostScript, and so are negative dashes.
    line.Number(isFlat ? 0 : std::max(style.width, 0.0) * unit, 1e4).Number(static_cast<int>(style.cap));
    line.Number(static_cast<int>(style.join)).Number(std::max(style.miterLimit, 1.0)).Add("[");
    for (size_t i = 0; style.dashes && !isFlat && i < style.dashes->size(); i++) {
      line.Number(std::max((*style.dashes)[i], 0.0) * unit, 1e4);
    }
    line.Add("]").Number(style.dashPhase * unit, 1e4).Add("w\n");
    if (keepsCircles || isFlat) {
      Set(set_.line, line.Take());
      text_.Add("s\n");
    } else {
      // An uneven matrix must shape the pen itself. The path stays where it is, as concat does not
      // move points that are set already. Q takes back the matrix and the line style, so that
      // set_.line remains true, but it also brings back the path, which n then drops.
      text_.Add("q ").Array({m.a, m.b, m.c, m.d, 0, 0}).Add("concat ").Add(line.Text()).Add("s Q n\n");
    }
  }

  // False for one that draws nothing.
  bool AddGlyph(Font const& font, FontCode code, Matrix const& place) {
    Path const* const outline = IsFinite(place) ? font.OutlineOf(font.GlyphOf(code)) : nullptr;
    // The stretch works along the glyph's own width, before the glyph is turned and placed.
    if (outline) ForEachSegment(*outline, Matrix::Scale(font.StretchOf(code), 1) * place, PathPen{text_});
    return outline;
  }

  // Gathers glyphs into runs of one font and writes each with a step for every glyph, so that the
  // printer's own widths do not matter. The size is that of the run's first glyph.
  void Show(ShownText const& text, GlyphFonts::Look look) {
    std::string string;
    std::vector<Point> steps;
    Matrix size;
    Point start, last;
    int font = 0;
    auto const flush = [&] {
      if (string.empty()) return;
      ProgramText choice;
      choice.Add("/").Add(fonts_.NameOf(font)).Array({size.a, size.b, size.c, size.d, 0, 0}).Add("selectfont\n");
      Set(set_.font, choice.Take());
      text_.Place(start).Add("m").String(string);
      // The printer's xyshow wants a step after the last glyph too: three glyphs have two steps
      // between them and get an empty third.
      steps.emplace_back();
      text_.Add("[");
      Point written = start, place = start;  // what is rounded does not add up
      for (Point const step : steps) {
        place = place + step;
        auto const rounded = [](double x) { return std::round(x * 1000) / 1000; };
        // Rounds the places and writes the differences between them. From 0, three steps of .3333
        // become .333, .334 and .333 and end at 1, where steps rounded one by one would end at
        // .999.
        Point const next{rounded(place.x), rounded(place.y)};
        text_.Place(next - written);
        written = next;
      }
      text_.Add("]t\n");
      string.clear();
      steps.clear();
    };
    constexpr size_t kLongest = 200;
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      constexpr double kLeast = 1e-3;  // points: smaller letters of TrueType fonts end the run of some printers
      if (!IsFinite(glyph) || IsFlat(glyph) || glyph.MeanScale() < kLeast) return;
      GlyphFonts::Place const* const place = fonts_.PlaceOf(text.state.text.font, code, look);
      // A glyph without a place is left out; the step to the next one is then measured from the
      // last glyph that was added.
      if (!place) return;
      // The length is tested for equality, which runs of codes with one byte or with two both meet
      // at 200.
      if (place->font != font || string.size() == kLongest) flush();
      Point const origin{glyph.e, glyph.f};
      if (string.empty()) {
        start = origin;
        font = place->font;
        size = glyph;
      } else {
        steps.push_back(origin - last);
      }
      last = origin;
      string += place->code;
    });
    flush();
  }

  // Fills the clip.
  void PaintPattern(GraphicState const& clipped) {
    Ref<Pattern> const& pattern = clipped.fill.Pattern();
    if (!pattern) return;
    if (!pattern->IsShading()) return PaintTiles(clipped);
    if (!Begin(clipped)) return;
    GraphicState state = clipped;
    // A pattern has a place of its own, which does not follow the matrix of the object that it
    // fills. The clip stays that of the object.
    state.matrix = PlaceOf(*pattern);
    if (IsFlat(state.matrix)) return;
    QorObj const shading = GetEntry(pattern->Object(), Names::Shading);
    Attempt([&] {
      Ref<ColorSpace> const space = ColorSpace::From(GetEntry(shading, Names::ColorSpace));
      std::vector<double> background = NumbersOf(GetEntry(shading, Names::Background));
      if (background.empty()) return;
      background.resize(space->Components());
      state.fill = Color(space, background.data(), background.size());
      // The background goes first and fills the whole clip, as the shading may not reach
      // everywhere. A damaged background is skipped, and the shading is still painted.
      if (SetColor(state, true)) text_.Add("clippath f\n");
    });
    PaintShading(state, shading);
  }

  void PaintShading(GraphicState const& state, QorObj shading) {
    Attempt([&] {
      Ref<ColorSpace> const space = ColorSpace::From(GetEntry(shading, Names::ColorSpace));
      if (!SetEffects(state, *space)) return;
      // From level 3 on, the shading is spelled as such. If that fails, or on lower levels, it is
      // drawn as pixels at the resolution for gradients.
      if (dialect_.level >= 3 && Attempt([&] { Spell(state, shading, *space); })) return;
      Draw(state, *space, visible_, Thing::Shading, [&](Recorder& recorder, GraphicState const& own) {
        recorder.TakeShading({own, shading, {}});
      });
    });
  }

  void Spell(GraphicState const& state, QorObj shading, ColorSpace const& space) {
    // Comes before any text is written, so that a shading that cannot be spelled leaves the
    // program as it was.
    ShadingProgram const program = SpellShading(shading, options_.colors.TargetFor(space, state));
    text_.Add("q ").Array(state.matrix).Add("concat\n");
    if (!program.data.empty()) {
      AddData(text_, program.dictionary, "H", Pack(program.data, dialect_), dialect_);
    } else {
      // Shadings without data are defined once for each dictionary, as S0, S1 and so on, and used
      // by name after that. Those with data are written out each time.
      auto const [known, isNew] = shadings_.emplace(program.dictionary, shadings_.size());
      std::string const name = "S" + std::to_string(known->second);
      if (isNew) Definitions().Add("/").Add(name).Add(program.dictionary).Add("def\n");
      text_.Add(name).Add(" X ");
    }
    text_.Add("Q\n");
  }

  enum class Thing : uint8_t { Image, Photograph, Shading };
  // As pixels, within the clip, which the program has already.
  template <class Paint>
  void Draw(GraphicState const& state, ColorSpace const& space, Box box, Thing thing, Paint&& paint) {
    double const dpi = thing == Thing::Shading ? options_.gradientResolution : options_.pictureResolution;
    box = box.Intersection(visible_);
    // The box is cut down to what can be seen, so that no pixels are made for the rest.
    if (state.clip) box = box.Intersection(state.clip->box);
    if (box.IsEmpty()) return;
    PixelColors const pixels = options_.colors.PixelsFor(space);
    DrawnThing drawn =
        DrawThing(document_, pixels, box, dpi, options_.layers, [&](Recorder& recorder, Matrix const& toPixels) {
          // The recorder gets a state of its own: in pixels, without the clip, which the program
          // applies, and without overprint. Transfer functions are dropped as well, unless the
          // colors are to apply them.
          GraphicState own = state;
          own.matrix = state.matrix * toPixels;
          own.clip = nullptr;
          auto effects = std::make_shared<Effects>(*state.effects);
          effects->fillOverprint = false;
          if (!options_.colors.appliesTransfer) effects->transfer = {};
          own.effects = std::move(effects);
          paint(recorder, own);
        });
    if (drawn.pixels.empty()) return;
    // Photographs and shadings count as smooth, other images do not.
    drawn.isSmooth = thing != Thing::Image;
    text_.Add("q ").Array(drawn.place).Add("concat\n");
    AddPicture(text_, drawn, options_.colors.FromPixels(pixels), dialect_);
    text_.Add("Q\n");
  }

  // Tiles are run where they are to be seen, within the clip.
  void PaintTiles(GraphicState const& clipped) {
    std::optional<InnerContent> tile = TileOf(clipped.fill);
    if (!tile) return;
    Matrix const matrix = tile->state.matrix;
    // Finding the tiles needs the visible box in the space of the tile, and therefore a matrix
    // with an inverse.
    std::optional<Matrix> const toTile = matrix.Inverse();
    std::optional<TileGrid> const grid = TileGrid::Of(tile->stream);
    Box const visible = clipped.clip ? clipped.clip->box.Intersection(visible_) : visible_;
    if (!toTile || !grid || visible.IsEmpty()) return;
    TileGrid::Part const tiles = grid->Under(visible.Transformed(*toTile));
    constexpr double kMostTiles = 1000, kMostText = 1 << 20;
    tile->source = interpreter.Read(tile->stream);
    // The text of the content stands for the size of what would be written: 200 tiles of 10,000
    // bytes make 2,000,000, more than 1 << 20, and go to the printer as a pattern, though they are
    // fewer than 1000.
    if (tiles.Count() > kMostTiles || tiles.Count() * double(tile->source->text.size()) > kMostText) {
      if (Begin(clipped)) PaintPrintersPattern(std::move(*tile), *grid, visible);
      return;
    }
    tile->state.clip = clipped.clip;
    tiles.ForEach(int(kMostTiles), [&](Point move) {
      // The tile moves in its own space first and then goes to the page. The content has been read
      // once and is run again for each place.
      tile->state.matrix = Matrix::Move(move.x, move.y) * matrix;
      interpreter.Run(*tile);
    });
  }

  // Many tiles are a pattern for the printer, too, which draws one of them, whenever it likes.
  void PaintPrintersPattern(InnerContent tile, TileGrid const& grid, Box const& box) {
    // Must come before the tile's program, in which SetDevice writes nothing.
    SetDevice(tile.state);
    // Its space has steps as large as those of the page, so that rounded numbers are as good.
    Matrix const matrix = tile.state.matrix;
    // A matrix of 3 4 0 5 has axes of length 5 and 5. The tile is drawn at that scale, and the
    // rest, .6 .8 0 1, goes to makepattern. PaintTiles has made sure of an inverse, so neither
    // length is 0.
    Matrix const size = Matrix::Scale(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));
    tile.state.matrix = size;
    Box const cell = grid.cell.Transformed(size);
    Point const step{grid.stepX * size.a, grid.stepY * size.d};
    constexpr double kLeast = .01, kMostLayers = 100;  // points; tiles that lie over each other
    bool const isTiny = std::min({cell.Width(), cell.Height(), step.x, step.y}) < kLeast;
    // Where the tile is 50 by 50 and the steps are 4 by 5, about 125 tiles lie over each point,
    // and the page becomes a picture.
    if (isTiny || cell.Width() * cell.Height() > kMostLayers * step.x * step.y) throw NeedsPicture();
    std::string procedure;
    {
      // While this lives, the sink writes into an empty text. The block must end before the lines
      // below add to the page's program, and it also puts all back when NeedsPicture is thrown
      // from within.
      TileProgram const inner(*this, cell);
      interpreter.Run(tile);
      procedure = Finish();
    }
    if (procedure.size() > kLongestProcedure) throw NeedsPicture();
    // The printer hands the dictionary to PaintProc, which pops it. All of this is between q and
    // Q, so that the color of the page holds again afterwards and set_ stays true.
    text_.Add("q<</PatternType 1/PaintType 1/TilingType 1/BBox[");
    text_.Place({cell.left, cell.bottom}).Place({cell.right, cell.top}).Add("]/XStep ").Number(step.x);
    text_.Add("/YStep ").Number(step.y).Add("/PaintProc{pop\n").Add(procedure).Add("}>>{");
    text_.Array(*size.Inverse() * matrix).Add("makepattern setpattern\n");
    text_.Place({box.left, box.bottom}).Number(box.Width()).Number(box.Height()).Add("rectfill}T Q\n");
  }

  // While it lives, the program is that of a tile.
  class TileProgram {
   public:
    TileProgram(ProgramSink& sink, Box const& cell) : sink_(sink), visible_(cell), dialect_(sink.dialect_) {
      // Color, line and font begin as unknown, so that the tile sets its own and does not rely on
      // what the page has set. The overprint settings are taken over from the page.
      set_.overprints = sink.set_.overprints;
      set_.leavesOthers = sink.set_.leavesOthers;
      dialect_.isProcedure = true;
      Exchange();
      // After the exchange, text_ here is the text that was interrupted. For a tile within a tile,
      // the sink points to the text of the page already, and that stays.
      if (!around_) sink.around_ = &text_;
    }
    ~TileProgram() {
      // The exchange undoes itself when it is done a second time.
      Exchange();
      sink_.around_ = around_;
    }

   private:
    void Exchange() {
      std::swap(text_, sink_.text_);
      std::swap(levels_, sink_.levels_);
      std::swap(set_, sink_.set_);
      std::swap(visible_, sink_.visible_);
      std::swap(dialect_, sink_.dialect_);
    }

    ProgramSink& sink_;
    // Read from the sink before the constructor changes it, which needs sink_ to be declared
    // first.
    ProgramText* const around_ = sink_.around_;
    ProgramText text_;
    std::vector<Level> levels_;
    Settings set_;
    Box visible_;
    Dialect dialect_;
  };

  // What has a name is defined outside of tiles, which may never be drawn.
  ProgramText& Definitions() { return around_ ? *around_ : text_; }

  Document& document_;
  PageProgramOptions const& options_;
  Dialect dialect_ = options_.dialect;
  Box visible_;
  GlyphFonts& fonts_;
  ProgramText text_;
  ProgramText* around_ = nullptr;  // the page's program, while the text is that of a tile
  std::vector<Level> levels_;
  Settings set_;
  bool hasOverprint_ = false;
  // That have a name in the program.
  std::map<std::string, size_t> shadings_, procedures_;
  bool isInGlyph_ = false;  // of a Type 3 font
};

}  // namespace

std::string PageProgram(Document& document, QorObj page, Box const& visible, GlyphFonts& fonts,
                        PageProgramOptions const& options) {
  Tolerance const tolerance(page, Damage::Accept);  // what is lost must not hide the rest
  if (options.isPicture) return PagePicture(document, page, visible, options);
  WorkLimit limit(WorkScope::kMostForPage);
  CancelScope const scope(nullptr, &limit);
  try {
    ProgramSink sink(document, fonts, visible, options);
    if (options.hasContent) sink.interpreter.RunPage(page);
    for (Appearance const& shown : options.appearances) {
      // Each on its own, so that a damaged appearance does not take the next ones with it.
      Attempt([&] {
        if (IsNull(shown.form)) return DrawLinkBorder(shown.annotation, {}, sink);
        sink.interpreter.RunForm(shown.form, Interpreter::InitialState(shown.place));
      });
    }
    std::string const program = sink.Finish();
    bool const isMissing = sink.HasOverprint() && options.overprint == Overprint::Shown;
    // The pictures come later in the text and so paint over the program, where overprint makes a
    // difference.
    return isMissing ? program + OverprintPictures(document, page, visible, options) : program;
  } catch (NeedsPicture const&) {
    // What the sink has written by then is dropped, so that no half of a page gets into the
    // result.
    return PagePicture(document, page, visible, options);
  }
}

std::string ProgramPrologue(Dialect const& dialect) {
  // These names let programs say things briefly, with operands in the order in which the sink
  // writes them. For "i" the amounts come first and the space last, as setcolorspace takes the top
  // of the stack. "w" gets width, cap, join, miter limit, dashes and phase, and sets them from the
  // last to the first. "W" and "E" end with newpath, since clip leaves the path in place and it
  // would be painted with the next one. In "t", the mark below the string and the steps lets
  // cleartomark remove whatever a failed xyshow leaves.
  return "/b{bind def}bind def\n"
         "/m{moveto}b/l{lineto}b/c{curveto}b/h{closepath}b/n{newpath}b\n"
         "/f{fill}b/F{eofill}b/s{stroke}b/W{clip newpath}b/E{eoclip newpath}b/q{gsave}b/Q{grestore}b\n"
         // "Z" and then "R" for each rectangle of a clip. Clips take in all of the printer's pixels that they touch, so
         // that rectangles must be half a pixel smaller on each side, or at an angle, as much as leaves no gaps between
         // them. What is narrower than a pixel gets one. Programs that make PDF files of it, which know "pdfmark", draw
         // no pixels: gaps would let the paper through.
         "/ZL{dup mul exch dup mul add sqrt}b\n"
         "/Z{1 0 dtransform abs exch abs exch 2 copy ZL/ZX exch def 0 1 dtransform abs exch abs exch 2 copy ZL/ZY exch "
         "def ZY div 3 -1 roll ZX div add 3 1 roll ZY div exch ZX div add 2 copy lt{exch}if pop .98 exch div "
         "dup ZX div/ZX exch def ZY div/ZY exch def\nsystemdict/pdfmark known{/ZX 0 def/ZY 0 def}if}b\n"
         "/ZS{1 index exch sub 1 index 50 div 2 copy lt{exch}if pop dup 4 1 roll sub 2 div add exch}b\n"
         "/R{exch 4 -1 roll exch ZX ZS 4 2 roll ZY ZS 4 1 roll exch 3 1 roll m dup 0 rlineto exch 0 exch rlineto neg 0 "
         "rlineto h}b\n"
         "/g{setgray}b/r{setrgbcolor}b/k{setcmykcolor}b/i{setcolorspace setcolor}b/O{setoverprint}b\n"
         // Whether inks that a color does not have stay as they are. Where printers do not know that, colors tell it.
         "/OM systemdict/setoverprintmode known{{setoverprintmode}}{{pop}}ifelse b\n"
         "/w{setdash setmiterlimit setlinejoin setlinecap setlinewidth}b\n"
         // What a printer cannot draw, such as letters whose hints are damaged, is left out: the rest of the page
         // follows.
         "/t{mark 3 1 roll{xyshow}stopped cleartomark}b\n" +
         DataPrologue(dialect);
}
