#include "engine/postscript/page_program.h"

#include <algorithm>
#include <map>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/color/profiles.h"
#include "engine/content/graphic_state.h"
#include "engine/content/interpreter.h"
#include "engine/content/tile_grid.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/objects/damage.h"
#include "engine/postscript/glyph_fonts.h"
#include "engine/postscript/picture_program.h"
#include "engine/render/page_drawing.h"
#include "engine/structure/layers.h"

namespace {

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

bool IsOpaque(Effects const& effects, double opacity) {
  return opacity == 1 && effects.blendMode <= BlendMode::Normal && IsNull(effects.softMask) && IsNull(effects.transfer);
}

bool IsFinite(Matrix const& m) {
  constexpr double kFar = 1e6;
  return std::abs(m.e) < kFar && std::abs(m.f) < kFar && std::isfinite(m.a + m.b + m.c + m.d);
}

class ProgramSink : public Sink {
 public:
  ProgramSink(Document& document, Box const& visible, PageProgramOptions const& options)
      : interpreter(document, *this), visible_(visible), level_(options.level) {
    interpreter.layers = options.layers;
  }

  Interpreter interpreter;

  std::string Finish() {
    SetClip(nullptr);
    return fonts_.Program() + spaces_.Take() + text_.Take();
  }

  void TakePath(PaintedPath const& path) override {
    GraphicState const& state = path.state;
    if (!Begin(state)) return;
    bool const isEvenOdd = Has(path.paint, PaintOp::EvenOddFill);
    bool const fills = Fills(path.paint), strokes = Strokes(path.paint);
    if (fills && state.fill.Space()->IsPattern()) {
      Check(state, true);
      GraphicState clipped = state;
      AddToClip(clipped, path.path, isEvenOdd);
      PaintTiles(clipped);
      Begin(state);
      if (!strokes) return;
    }
    bool const fillsHere = fills && !state.fill.Space()->IsPattern() && SetColor(state, true);
    if (!fillsHere && !strokes) return;
    ForEachSegment(path.path, state.matrix, PathPen{text_});
    if (fillsHere) text_.Add(strokes ? (isEvenOdd ? "q F Q " : "q f Q ") : (isEvenOdd ? "F\n" : "f\n"));
    if (strokes) Stroke(state);
  }

  void TakeText(ShownText const& text) override {
    GraphicState const& state = text.state;
    TextRenderMode const mode = state.text.mode;
    bool const hasProcedures = state.text.font->Type() == FontKind::Type3;
    if (mode == TextRenderMode::Invisible || (mode == TextRenderMode::Clip && !hasProcedures) || !Begin(state)) return;
    if (hasProcedures) {
      return ForEachGlyph(text, [this](InnerContent const& glyph) {
        if (IsFinite(glyph.state.matrix)) interpreter.Run(glyph);
      });
    }
    if (Fills(mode)) {
      if (state.fill.Space()->IsPattern()) {
        Check(state, true);
        std::vector<ClipGlyph> glyphs;
        text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
          if (IsFinite(glyph)) glyphs.push_back({state.text.font, code, glyph});
        });
        GraphicState clipped = state;
        AddToClip(clipped, std::move(glyphs));
        PaintTiles(clipped);
        Begin(state);
      } else if (SetColor(state, true)) {
        Show(text);
      }
    }
    if (!Strokes(mode)) return;
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) { AddGlyph(*state.text.font, code, glyph); });
    Stroke(state);
  }

  void TakeImage(ShownImage const& shown) override {
    GraphicState const& state = shown.state;
    if (!Begin(state)) return;
    Attempt([&] {
      Image const image = shown.inlineImage
                              ? Image::Of(shown.inlineImage->dictionary, shown.inlineImage->data, shown.resources)
                              : Image::Of(shown.stream, shown.resources);
      if (!IsNull(image.softMask) || image.softMaskInData || !IsNull(image.mask) || !image.key.empty()) {
        throw NeedsPicture();
      }
      if (image.isStencil) {
        if (state.fill.Space()->IsPattern()) throw NeedsPicture();
        if (!SetColor(state, true)) return;
      } else {
        Check(state, true);
      }
      ProgramText picture;  // of its own, since its data may turn out to be damaged
      picture.Add("q ").Array(state.matrix).Add("concat\n");
      AddPicture(picture, image, image.isStencil ? ColorOutput() : OutputFor(*image.space, state), level_);
      text_.Add(picture.Text()).Add("Q\n");
    });
  }

  void TakeShading(PaintedShading const&) override { throw NeedsPicture(); }

  bool BeginForm(PlacedForm const& form) override {
    if (form.isPostScript) return false;  // a foreign program
    if (!IsNull(form.group)) Check(form.state, true);
    return true;
  }

 private:
  // ---- The state ----------------------------------------------------------------------------------------------------

  struct Level {
    Clip clip;
    bool isSaved;        // whether the state before it comes back; printers keep only so many
    std::string before;  // the color and the line that were set then
    std::string lineBefore, fontBefore;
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
    if (state.clip && (state.clip->box.IsEmpty() || state.clip->box.Intersection(visible_).IsEmpty())) return false;
    SetClip(state.clip);
    return true;
  }

  void SetClip(Clip const& clip) {
    Clip const now = levels_.empty() ? nullptr : levels_.back().clip;
    if (clip == now) return;
    if (clip && clip->before == now) return AddClip(clip);
    std::vector<Clip> chain;
    for (Clip part = clip; part; part = part->before) chain.push_back(part);
    std::reverse(chain.begin(), chain.end());
    constexpr int64_t kWorkForClip = 100;
    EndIfCancelled(kWorkForClip * static_cast<int64_t>(chain.size()));
    size_t common = 0;
    while (common < chain.size() && common < levels_.size() && chain[common] == levels_[common].clip) common++;
    while (common < levels_.size() && !levels_[common].isSaved) common--;
    while (levels_.size() > common) {
      if (levels_.back().isSaved) {
        text_.Add("Q\n");
        color_ = levels_.back().before;
        line_ = levels_.back().lineBefore;
        font_ = levels_.back().fontBefore;
      }
      levels_.pop_back();
    }
    for (size_t i = common; i < chain.size(); i++) AddClip(chain[i]);
  }

  void AddClip(Clip const& clip) {
    constexpr size_t kMostSaved = 12;
    levels_.push_back({clip, levels_.size() < kMostSaved, color_, line_, font_});
    if (levels_.back().isSaved) text_.Add("q ");
    ForEachSegment(clip->path, clip->matrix, PathPen{text_});
    for (ClipGlyph const& glyph : clip->glyphs) AddGlyph(*glyph.font, glyph.code, glyph.matrix);
    text_.Add(clip->isEvenOdd ? "E\n" : "W\n");
  }

  // ---- Colors ------------------------------------------------------------------------------------------------------

  // Device colors stay what they are; others become those of the device that is nearest to them.
  static ColorOutput OutputFor(ColorSpace const& space, GraphicState const& state) {
    ColorSpace const* plain = &space;
    while (plain->Base() &&
           (plain->IsIndexed() || plain->Family() == Names::Separation || plain->Family() == Names::DeviceN)) {
      plain = plain->Base().Get();
    }
    int const components = plain->Components();
    ColorOutput output;
    output.profile = WorkingProfile(components == 1   ? WorkingSpace::Gray
                                    : components == 4 ? WorkingSpace::Cmyk
                                                      : WorkingSpace::Rgb);
    if (state.defaults) {
      output.defaultGray = state.defaults->gray;
      output.defaultRgb = state.defaults->rgb;
      output.defaultCmyk = state.defaults->cmyk;
    }
    return output;
  }

  // False for one that leaves no mark.
  bool SetColor(GraphicState const& state, bool isFilled) {
    Check(state, isFilled);
    Color const& color = isFilled ? state.fill : state.stroke;
    ColorSpace const& space = *color.Space();
    ProgramText set;
    bool const isKnown = Attempt([&] {
      if (space.Family() == Names::Separation) {
        std::vector<Atom> const inks = space.Inks();
        if (inks.size() == 1 && inks[0] == Names::None) return;
        set.Number(color.Components()[0], 1e5).Add(SpaceOfInk(color.Space(), state)).Add(" i\n");
        return;
      }
      Conversion const conversion = space.To(OutputFor(space, state));
      double result[4] = {};
      conversion->Convert(color.Components(), result, 1);
      for (int k = 0; k < conversion->Outputs(); k++) set.Number(result[k], 1e5);
      set.Add(conversion->Outputs() == 1 ? "g\n" : conversion->Outputs() == 3 ? "r\n" : "k\n");
    });
    if (!isKnown) return true;  // in the color that is set
    if (set.Text().empty()) return false;
    if (set.Text() != color_) text_.Add(color_ = set.Text());
    return true;
  }

  // A space by its name in the program. Its colors elsewhere are a table: functions of a file do not become program.
  std::string const& SpaceOfInk(Ref<ColorSpace> const& known, GraphicState const& state) {
    InkSpace& ink = inks_[{known.Get(), state.defaults.get()}];
    if (!ink.name.empty()) return ink.name;
    ColorSpace const& space = *known;
    Conversion const conversion = space.To(OutputFor(space, state));
    int const outputs = conversion->Outputs();
    std::string table;
    constexpr char kDigits[] = "0123456789abcdef";
    for (int i = 0; i < 256; i++) {
      auto const tint = static_cast<uint8_t>(i);
      uint8_t color[4] = {};
      conversion->Convert(&tint, color, 1);
      for (int k = 0; k < outputs; k++) table += kDigits[color[k] >> 4], table += kDigits[color[k] & 15];
      if (i % 32 == 31) table += '\n';
    }
    std::vector<Atom> const inks = space.Inks();
    ProgramText definition;
    definition.Add("[/Separation ").String(inks.empty() ? "" : AtomText(inks[0])).Add("cvn");
    definition.Add(outputs == 1 ? "/DeviceGray" : outputs == 3 ? "/DeviceRGB" : "/DeviceCMYK");
    definition.Add("{255 mul round cvi ").Number(outputs).Add("mul <").Add(table).Add(">exch ").Number(outputs);
    definition.Add("getinterval{255 div}forall}]def\n");
    ink = {known, state.defaults, "I" + std::to_string(inks_.size())};
    spaces_.Add("/").Add(ink.name).Add(definition.Text());
    return ink.name;
  }

  // ---- Painting -----------------------------------------------------------------------------------------------------

  // The path that the program has by now.
  void Stroke(GraphicState const& state) {
    if (state.stroke.Space()->IsPattern()) throw NeedsPicture();
    if (!SetColor(state, false)) {
      text_.Add("n\n");
      return;
    }
    Matrix const& m = state.matrix;
    double const scale = m.MeanScale();
    auto const isNear = [&](double x, double y) { return std::abs(x - y) < 1e-3 * scale; };
    bool const keepsCircles = (isNear(m.a, m.d) && isNear(m.b, -m.c)) || (isNear(m.a, -m.d) && isNear(m.b, m.c));
    bool const isFlat = !m.Inverse();
    double const unit = keepsCircles ? scale : 1;
    LineStyle const& style = state.line;
    ProgramText line;
    line.Number(isFlat ? 0 : std::max(style.width, 0.0) * unit, 1e4).Number(static_cast<int>(style.cap));
    line.Number(static_cast<int>(style.join)).Number(std::max(style.miterLimit, 1.0)).Add("[");
    for (size_t i = 0; style.dashes && !isFlat && i < style.dashes->size(); i++) {
      line.Number(std::max((*style.dashes)[i], 0.0) * unit, 1e4);
    }
    line.Add("]").Number(style.dashPhase * unit, 1e4).Add("w\n");
    if (keepsCircles || isFlat) {
      if (line.Text() != line_) text_.Add(line_ = line.Text());
      text_.Add("s\n");
    } else {
      text_.Add("q ").Array({m.a, m.b, m.c, m.d, 0, 0}).Add("concat ").Add(line.Text()).Add("s Q n\n");
    }
  }

  void AddGlyph(Font const& font, FontCode code, Matrix const& place) {
    if (!IsFinite(place)) return;
    Path const* const outline = font.OutlineOf(font.GlyphOf(code));
    if (outline) ForEachSegment(*outline, Matrix::Scale(font.StretchOf(code), 1) * place, PathPen{text_});
  }

  void Show(ShownText const& text) {
    std::string string;
    std::vector<Point> steps;
    Matrix size;
    Point start, last;
    int font = 0;
    auto const flush = [&] {
      if (string.empty()) return;
      ProgramText choice;
      choice.Add("/F").Add(std::to_string(font)).Array({size.a, size.b, size.c, size.d, 0, 0}).Add("selectfont\n");
      if (choice.Text() != font_) text_.Add(font_ = choice.Text());
      text_.Place(start).Add("m").String(string);
      steps.emplace_back();
      text_.Add("[");
      Point written = start, place = start;  // what is rounded does not add up
      for (Point const step : steps) {
        place = place + step;
        auto const rounded = [](double x) { return std::round(x * 1000) / 1000; };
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
      if (!IsFinite(glyph)) return;
      GlyphFonts::Place const* const place = fonts_.PlaceOf(text.state.text.font, code);
      if (!place) return;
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

  // Tiles are run where they are to be seen, within the clip.
  void PaintTiles(GraphicState const& clipped) {
    std::optional<InnerContent> tile = TileOf(clipped.fill);
    if (!tile) {
      if (clipped.fill.Pattern()) throw NeedsPicture();  // a shading
      return;
    }
    Matrix const matrix = tile->state.matrix;
    std::optional<Matrix> const toTile = matrix.Inverse();
    std::optional<TileGrid> const grid = TileGrid::Of(tile->stream);
    Box const visible = clipped.clip ? clipped.clip->box.Intersection(visible_) : visible_;
    if (!toTile || !grid || visible.IsEmpty()) return;
    TileGrid::Part const tiles = grid->Under(visible.Transformed(*toTile));
    constexpr double kMostTiles = 1000, kMostText = 1 << 20;
    tile->source = interpreter.Read(tile->stream);
    if (tiles.Count() > kMostTiles || tiles.Count() * double(tile->source->text.size()) > kMostText) {
      throw NeedsPicture();
    }
    tile->state.clip = clipped.clip;
    tiles.ForEach(int(kMostTiles), [&](Point move) {
      tile->state.matrix = Matrix::Move(move.x, move.y) * matrix;
      interpreter.Run(*tile);
    });
  }

  Box const visible_;
  int const level_;
  GlyphFonts fonts_;
  ProgramText spaces_, text_;
  struct InkSpace {
    Ref<ColorSpace> space;
    std::shared_ptr<DefaultSpaces const> defaults;
    std::string name;
  };
  std::map<std::pair<ColorSpace const*, DefaultSpaces const*>, InkSpace> inks_;
  std::vector<Level> levels_;
  std::string color_, line_, font_;  // as the program has set them last
};

std::string PictureOf(Document& document, QorObj page, Box const& visible, PageProgramOptions const& options) {
  constexpr double kMostPixels = 1 << 26;
  double const scale =
      std::min(options.pictureResolution / 72, std::sqrt(kMostPixels / (visible.Width() * visible.Height())));
  PictureShape shape;
  shape.width = std::max(1, static_cast<int>(std::ceil(visible.Width() * scale)));
  shape.height = std::max(1, static_cast<int>(std::ceil(visible.Height() * scale)));
  shape.components = 3;
  std::string pixels(shape.RowBytes() * shape.height, '\0');
  PageDrawing drawing;
  drawing.bitmap = {PageBitmap::Rgb, static_cast<int>(shape.width), static_cast<int>(shape.height), shape.RowBytes(),
                    reinterpret_cast<uint8_t*>(pixels.data())};
  drawing.matrix = Matrix::Move(-visible.left, -visible.top) *
                   Matrix::Scale(shape.width / visible.Width(), shape.height / -visible.Height());
  drawing.flags = DrawFlags::ClearToPaper | DrawFlags::ForPrinting;
  if (!options.hasAnnotations) drawing.flags = drawing.flags | DrawFlags::HideAnnotations;
  drawing.layers = options.layers;
  drawing.isCancelled = options.isCancelled;
  drawing.report = [](RenderStage, double) {};
  DrawPage(document, page, drawing);

  bool isGray = true;
  for (size_t i = 0; i < pixels.size() && isGray; i += 3) {
    isGray = pixels[i] == pixels[i + 1] && pixels[i] == pixels[i + 2];
  }
  if (isGray) {
    shape.components = 1;
    for (size_t i = 0; i < pixels.size() / 3; i++) pixels[i] = pixels[i * 3];
    pixels.resize(pixels.size() / 3);
  }
  ProgramText text;
  text.Add("q ").Array({visible.Width(), 0, 0, visible.Height(), visible.left, visible.bottom}).Add("concat\n");
  AddPicture(text, RowsOf(std::make_unique<ViewReader>(pixels), shape), options.level);
  return text.Add("Q\n").Take();
}

}  // namespace

std::string PageProgram(Document& document, QorObj page, Box const& visible, PageProgramOptions const& options) {
  Tolerance const tolerance(page, Damage::Accept);  // what is lost must not hide the rest
  if (options.isPicture) return PictureOf(document, page, visible, options);
  WorkLimit limit(WorkScope::kMostForPage);
  CancelScope const scope(options.isCancelled, &limit);
  PrintingContext const printing(document, options.layers);
  PageProgramOptions own = options;
  own.layers = printing.Get();
  try {
    ProgramSink sink(document, visible, own);
    sink.interpreter.RunPage(page);
    if (options.hasAnnotations) {
      for (Appearance const& shown : AppearancesOf(document, page, true, own.layers)) {
        Attempt([&] {
          if (IsNull(shown.form)) return DrawLinkBorder(shown.annotation, {}, sink);
          sink.interpreter.RunForm(shown.form, Interpreter::InitialState(shown.place));
        });
      }
    }
    return sink.Finish();
  } catch (NeedsPicture const&) {
    return PictureOf(document, page, visible, options);
  }
}

std::string ProgramPrologue(int level) {
  std::string const unpack = level < 3 ? "/LZWDecode" : "/FlateDecode";
  return "/b{bind def}bind def\n"
         "/m{moveto}b/l{lineto}b/c{curveto}b/h{closepath}b/n{newpath}b\n"
         "/f{fill}b/F{eofill}b/s{stroke}b/W{clip newpath}b/E{eoclip newpath}b/q{gsave}b/Q{grestore}b\n"
         "/g{setgray}b/r{setrgbcolor}b/k{setcmykcolor}b/i{setcolorspace setcolor}b\n"
         "/w{setdash setmiterlimit setlinejoin setlinecap setlinewidth}b\n"
         "/t{xyshow}b\n"
         // Data are read to their end, also when the picture needs less.
         "/D{/A currentfile/ASCII85Decode filter def}b\n"
         "/I{D dup/DataSource A" +
         unpack +
         " filter put image A flushfile}b\n"
         "/M{D dup/DataSource A" +
         unpack +
         " filter put imagemask A flushfile}b\n"
         "/J{D dup/DataSource A/DCTDecode filter put image A flushfile}b\n";
}
