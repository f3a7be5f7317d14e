// Writes what content paints into a display list.
//
//   DisplayList list;
//   Recorder recorder(document, list, colors, {0, 0, width, height});
//   recorder.RunPage(ContentSource::OfPage(document, page), Interpreter::InitialState(toPixels));
//   recorder.Finish(isOnWhitePaper);
//
// The outermost space of the content is that of the pixels. Fonts, colors, clips and layers are resolved here, on the
// thread of the document; the list knows none of them.
#pragma once

#include <functional>
#include <map>
#include <tuple>
#include <unordered_map>

#include "engine/api/codes_drawing.h"
#include "engine/content/interpreter.h"
#include "engine/content/paint_place.h"
#include "engine/content/tile_grid.h"
#include "engine/objects/object.h"
#include "engine/render/display_list.h"
#include "engine/render/glyphs.h"
#include "engine/render/outlines.h"
#include "engine/render/pictures.h"
#include "engine/render/pixel_colors.h"
#include "engine/render/shadings.h"
#include "engine/render/transfer.h"

class StencilGlyph;
struct TileBlock;
struct TilePicture;

struct RecordingOptions {
  CoreOCContext layers = {};  // null: the document's own state
  SmoothFlags smoothing = SmoothFlags::Text | SmoothFlags::LineArt | SmoothFlags::Images;
  bool areLinesAdjusted = false;  // thin lines are one pixel wide at least, and all are even
  bool isForPrint = false;        // thin lines are one pixel wide, as printers draw them
  bool overprints = true;         // where the content says so
  PixelBox page = {};             // whose outermost pixels may reach beyond it; empty: none do

  std::function<bool(PaintPlace const&)> draws = {};       // null: everything
  std::function<bool(PaintPlace const&)> leavesClip = {};  // of these, but for forms; null: nothing

  SharedPictures* pictures = nullptr;

  // The colors of the pixels below, if the content mixes its colors in others.
  PixelColors const* surface = nullptr;
  // Content that mixes colors, or overprints, stops with MixesColors: it has to be recorded in the colors of its
  // page.
  bool stopsAtMixing = false;
  bool readsPictures = true;  // else they are left out, but for how they mix
};

struct MixesColors {};

class Recorder : public Sink {
 public:
  Recorder(Document& document, DisplayList& list, PixelColors const& colors, PixelBox const& box,
           RecordingOptions const& options = {});

  void RunPage(ContentSource const& source, GraphicState const& state);
  void RunForm(QorObj stream, GraphicState const& state);  // of an annotation

  // All that was recorded until now becomes a group, if it must be one: its blend modes would see more than they
  // should.
  void Finish(bool isOnWhitePaper);

  void TakePath(PaintedPath const& path) override;
  void TakeText(ShownText const& text) override;
  void TakeImage(ShownImage const& image) override;
  void TakeShading(PaintedShading const& shading) override;
  bool BeginForm(PlacedForm const& form) override;
  void EndForm(PlacedForm const& form) override;

 private:
  using Item = DisplayList::Item;
  using Kind = Item::Kind;

  // A clip as the list has it.
  struct Cut {
    int32_t mask = -1;
    PixelBox box;
  };
  // A group that is being recorded, or what stands for one.
  struct OpenLayer {
    size_t item;
    bool isNeeded;
    bool isKnockout = false;  // what is one thing in it must stay one
    uint32_t blendModes = 0;  // of what is in it, a bit for each; the last one: overprint
    PixelBox used = {};       // by what is in it
  };
  // What belongs to the page, forms and masks that are being run.
  struct Scope {
    PixelColors const* colors;
    bool isGroup = false;  // with a layer, whatever callers do to the group meanwhile
  };
  enum class Use : uint8_t { Fill, Stroke };

  // Shapes: items that have no paint yet.
  Cut CutOf(Clip const& clip);
  void ForgetCuts();
  Cut CutBy(ClipPart const& part, Cut const& before);
  Cut CutByGlyphs(std::vector<ClipGlyph> const& glyphs, Cut const& before);
  Cut CutBy(Item const& shape);
  Clip ClipTo(Cut const& cut);
  Item ShapeIn(GraphicState const& state);
  PixelBox UpToEdges(PixelBox pixels, Box const& exact) const;
  bool AddPath(Path const& path, Matrix const& matrix, bool isEvenOdd, Item& item);
  bool AddLine(Path const& path, Matrix const& matrix, GraphicState const& state, Item& item);
  bool AddContours(ContourWriter& writer, bool isEvenOdd, Item& item);

  bool TakeCharacters(ShownText const& text);
  bool FillText(ShownText const& text, Item& item);
  void PaintOverwriting(Item const& glyphs, ShownText const& text);
  void AddToTextObject(PixelBox const& box, bool isOverwriting);
  bool StrokeText(ShownText const& text, Item& item);
  void RunGlyphs(ShownText const& text, Item const& around);
  bool AddStencil(StencilGlyph& stencil, Matrix const& matrix, PixelBox const& visible, PixelBox& used);
  std::shared_ptr<GlyphSet> SetOf(Ref<Font> const& font, Matrix const& matrix);
  void AddGlyph(GlyphSet& set, FontCode code, Matrix const& glyph, PixelBox const& visible, PixelBox& used);

  // Painting them.
  // Gradients are `moved` with a shape that covers whole pixels instead of its own place.
  void Paint(Item item, GraphicState const& state, Use use, SmoothFlags what = SmoothFlags::LineArt,
             Matrix const& moved = {});
  void PaintPattern(Item const& item, Color const& color, GraphicState const& state, Use use, SmoothFlags what,
                    Matrix const& moved);
  void PaintShading(Item item, QorObj object, Matrix const& matrix, GraphicState const& state, DisplayList::Paint paint,
                    bool isPattern);
  void PaintMesh(Item item, Shading const& shading, Conversion transfer, DisplayList::Paint paint);
  void PaintTiling(Item item, Color const& color, GraphicState const& state, DisplayList::Paint paint);
  void PaintTiles(Item const& item, InnerContent& tile, TileGrid::Part const& tiles, DisplayList::Paint const& paint);
  void RunTiles(InnerContent& tile, TileGrid::Part const& tiles, int most);  // the first one where it lies
  std::shared_ptr<Source const> PictureOf(InnerContent const& tile, TileGrid const& grid, TileBlock const& block);
  TilePicture DrawTiles(InnerContent tile, TileGrid const& grid, Matrix const& toPicture, int width, int height);
  void PaintTogether(GraphicState const& state, Item const& around, std::function<void()> const& paint);
  void PaintStencil(Image const& image, ImagePlace const& place, Item item, GraphicState const& state);
  void PaintImage(Image const& image, ImagePlace const& place, Item item, GraphicState const& state);
  ReadImage PixelsIn(Image const& image, ImagePart which, ImagePlace const& place, PixelBox const& visible,
                     PixelColors const* colors, GraphicState const& state);
  Smoothed SmoothedIn(Image const& image) const;
  bool Overprints(GraphicState const& state, Use use) const {
    return options_.overprints && (use == Use::Fill ? state.effects->fillOverprint : state.effects->strokeOverprint);
  }
  DisplayList::Paint EffectsOf(GraphicState const& state, Use use, SmoothFlags what);
  std::shared_ptr<Transfer const> TransferOf(GraphicState const& state);  // null: none
  void ApplyTransfer(GraphicState const& state, DisplayList::Paint& paint);
  uint32_t AddPaint(DisplayList::Paint paint);
  void Add(Item const& item);

  void RunInner(InnerContent const& inner);
  bool IsLeftOut(Range range) {
    leavesClip_ = false;
    if (!options_.draws) return false;
    PaintPlace const place = place_.Of(range);
    leavesClip_ = options_.leavesClip && options_.leavesClip(place);
    return !options_.draws(place);
  }

  // Groups and masks.
  void BeginLayer(DisplayList::Layer const& layer, DisplayList::Paint const& paint, Item const& shape, bool isNeeded);
  void EndLayer();
  PixelColors const* ColorsOfGroup(QorObj group);
  PixelColors const* ColorsOfMask(QorObj group);
  PixelColors const* ColorsWith(Profile const& profile);
  int32_t SoftMaskOf(GraphicState const& state);
  int32_t RecordSoftMask(InnerContent const& content, GraphicState const& state);

  bool IsSmooth(SmoothFlags what) const { return Has(options_.smoothing, what); }
  GlyphEdges EdgesOfText() const { return IsSmooth(SmoothFlags::Text) ? GlyphEdges::Smooth : GlyphEdges::Sharp; }
  PixelColors const& Colors() const { return *scopes_.back().colors; }

  // Records a picture of tiles.
  Recorder(Recorder const& around, DisplayList& list, PixelBox const& box);

  Document& document_;
  Interpreter interpreter_;
  DisplayList& list_;
  PixelBox const box_;
  RecordingOptions options_;
  std::vector<Scope> scopes_;
  std::vector<OpenLayer> layers_;
  int depth_ = 0;  // with those around a soft mask
  PaintPlaces place_;
  std::vector<std::unique_ptr<PixelColors>> groupColors_;
  QorObj resources_;         // of the page
  bool leavesClip_ = false;  // what is being painted
  bool isInMask_ = false;    // of a soft mask
  bool isInLetter_ = false;  // that a font draws with content, whose dots and bars are no bolder than other letters

  struct KnownCut {
    Clip clip;  // held, so that no other one takes its place
    Cut cut;
  };
  std::unordered_map<ClipPart const*, KnownCut> cuts_;
  size_t mostCuts_ = 1 << 12;

  struct KnownPaint {
    PixelColors const* colors = nullptr;
    Color color;
    std::shared_ptr<Effects const> effects;
    std::shared_ptr<DefaultSpaces const> defaults;
    Atom intent;
    SmoothFlags what;
    bool paintsNothing;
    uint32_t paint;
  } known_[2];  // the last one for each use

  // Text whose glyphs do not show through each other, while it is the last item: more of it may follow.
  struct OverwritingText {
    size_t item = 0, textObject = 0;
    int32_t clip = -1;
  } overwriting_;

  // The items of the last text, from "BT" on.
  struct TextObject {
    size_t number = 0, first = 0, end = 0;
    size_t masks = 0;                   // that were there before it
    PixelBox newest = {}, before = {};  // around its last item, and all others
    bool isGroup = false;
  } textObject_;

  // Things of the document as they were last brought here, by object and matrix.
  using PlacedKey = std::tuple<uint64_t, PixelColors const*, std::array<double, 6>>;
  static PlacedKey KeyOf(QorObj object, Matrix const& m, PixelColors const* colors) {
    return {object.value, colors, {m.a, m.b, m.c, m.d, m.e, m.f}};
  }
  std::map<PlacedKey, int32_t> softMasks_;
  std::map<PlacedKey, Shading> shadings_;
  ColorTables colorTables_;  // of shadings
  double meshPixels_ = 0;    // that all meshes paint
  struct Tiling {
    int uses = 0;
    std::array<uint8_t, PixelKind::kMostChannels> color{};  // of an uncolored one
    std::shared_ptr<Source const> source;
  };
  std::map<PlacedKey, Tiling> tilings_;
  std::map<PlacedKey, ReadImage> images_;
  ImageUnpacker unpacker_;
};

// Whether what is painted covers what lies below, but for its opacity.
inline bool IsPlain(Effects const& effects) {
  return effects.blendMode <= BlendMode::Normal && IsNull(effects.softMask);
}

// All pixels that the box touches, but for a hair's breadth.
PixelBox PixelsOf(Box const& box);
inline Box BoxOf(PixelBox const& box) {
  return {double(box.left), double(box.top), double(box.right), double(box.bottom)};
}
