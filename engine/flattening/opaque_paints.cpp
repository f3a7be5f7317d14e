#include "engine/flattening/opaque_paints.h"

#include <algorithm>
#include <tuple>
#include <unordered_map>

#include "engine/base/names.h"
#include "engine/base/path_shapes.h"
#include "engine/content/graphic_state.h"
#include "engine/content/interpreter.h"
#include "engine/content/new_resources.h"
#include "engine/content/spelling.h"
#include "engine/editing/content_writer.h"
#include "engine/flattening/things_beneath.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"
#include "engine/render/pixel_colors.h"
#include "engine/writing/spelling.h"

namespace {

// A color, and what it means; none is paper.
struct Shade {
  std::optional<Color> color;
  GraphicState const* state = nullptr;  // null: that in which content begins
};

// ---- Mixing ---------------------------------------------------------------------------------------------------------

class Mixer {
 public:
  Mixer(QorObj page, PageColors& colors) : page_(page), colors_(colors) {}

  // What the thing's color becomes on that one.
  Color Mix(MixingThing const& thing, bool isStroke, Shade const& below) {
    Color const& own = isStroke ? thing.state.stroke : thing.state.fill;
    SeenColors const backdropColors = below.color ? ColorsOf(*below.color, false) : SeenColors::None;
    MixingColors const& colors = colors_.For(page_, ColorsOf(own, true) | backdropColors);
    PixelColors const& pixels = PixelsOf(colors);
    Effects const& effects = *thing.state.effects;
    Pixel above{}, backdrop{}, result{};
    if (pixels.Kind().family != PixelKind::Inks) backdrop.fill(255);
    auto const convert = [&](Color const& color, GraphicState const& state, Pixel& pixel) {
      pixels.Convert(*color.Space(), color.Components(), state, pixel.data());
    };
    convert(own, thing.state, above);
    if (below.color) {
      convert(*below.color, below.state ? *below.state : plain_, backdrop);
      result = backdrop;  // which blending spoils
      if (!HasNormalBlending(effects))
        BlendRow(effects.blendMode, pixels.Kind(), above.data(), result.data(), nullptr, 1);
    }
    double const opacity = isStroke ? effects.strokeOpacity : effects.fillOpacity;
    for (int i = 0; i < colors.Components(); i++) {
      result[i] = static_cast<uint8_t>(backdrop[i] + (above[i] - backdrop[i]) * opacity + 0.5);
    }
    return colors_.ColorOf(colors, result.data());
  }

 private:
  using Pixel = std::array<uint8_t, PixelKind::kMostChannels + kRowMargin>;

  PixelColors const& PixelsOf(MixingColors const& colors) {
    std::unique_ptr<PixelColors>& pixels = pixels_[&colors];
    if (pixels) return *pixels;
    std::vector<Atom> spots;
    for (size_t i = 4; i < colors.inks.size(); i++) spots.push_back(colors.inks[i].name);
    pixels = std::make_unique<PixelColors>(colors.Output(), std::move(spots));
    return *pixels;
  }

  QorObj const page_;
  PageColors& colors_;
  GraphicState const plain_ = Interpreter::InitialState();
  std::map<MixingColors const*, std::unique_ptr<PixelColors>> pixels_;
};

// ---- What shows through ---------------------------------------------------------------------------------------------

// The colors in which something is painted.
struct Look {
  std::optional<Color> fill, stroke;
};

// A pattern with the things beneath another one, in the space of the page.
class Tile {
 public:
  // The outer one is that in which the thing itself lies.
  Tile(Document& document, Mixer& mixer, MixingThing const& thing, bool isStroke, Tile* outer)
      : document_(document),
        mixer_(mixer),
        thing_(thing),
        isStroke_(isStroke),
        outer_(outer),
        resources_(document, {}) {}

  Color Through(Shade const& shade) {
    Shade const mixed{mixer_.Mix(thing_, isStroke_, shade), nullptr};
    return outer_ ? outer_->Through(mixed) : *mixed.color;
  }
  // The same for colors that many things have.
  Color ThroughAgain(Color const& color, GraphicState const& state) {
    if (!last_ || last_->first != color) last_.emplace(color, Through({color, &state}));
    return last_->second;
  }

  void Add(PaintedPath const& path, Look const& look) {
    Begin(path.state, look);
    text_ += SpellPath(path.path);
    bool const isEvenOdd = Has(path.paint, PaintOp::EvenOddFill);
    text_ += !Fills(path.paint)    ? "S\n"
             : Strokes(path.paint) ? (isEvenOdd ? "B*\n" : "B\n")
             : isEvenOdd           ? "f*\n"
                                   : "f\n";
  }

  void Add(ShownText const& text, Look const& look) {
    Begin(text.state, look);
    TextState state = text.state.text;
    constexpr int kModes = 4;  // the others clip, too
    state.mode = static_cast<TextRenderMode>(static_cast<int>(state.mode) % kModes);
    std::string codes;
    for (ShownText::Piece const& piece : text.pieces) codes += piece.string;
    QorObj const font = UseFont(document_.Store().Handle(), *state.font, codes);
    std::string const choice = resources_.NameOf(ResourceKind::Font, font) + ' ' + SpellNumber(state.size) + " Tf\n";
    text_ += "BT\n" + (choice == font_ ? "" : choice) + SpellChange(textState_, state);
    font_ = choice;
    hasText_ = true;
    textState_ = state;
    text_ += SpellMatrix(text.textMatrix) + " Tm\n[";
    for (ShownText::Piece const& piece : text.pieces) {
      SpellString(piece.string, state.font->Type() == FontKind::Composite, text_);
      if (piece.adjustment != 0) text_ += SpellNumber(piece.adjustment);
    }
    text_ += "] TJ\nET\n";
  }

  void Add(ShownImage const& stencil, Look const& look) {
    Begin(stencil.state, look);
    text_ += resources_.NameOf(ResourceKind::XObject, stencil.stream) + " Do\n";
  }

  // The space is that of the content which has it.
  Color Finish(Shade const& base, Matrix const& space) {
    if (isOpen_) text_ += "Q\n";
    constexpr double kAround = 2;
    Box const& seen = thing_.box;
    Box const box{std::floor(seen.left - kAround), std::floor(seen.bottom - kAround), std::ceil(seen.right + kAround),
                  std::ceil(seen.top + kAround)};
    std::string const corner = SpellNumber(box.left) + ' ' + SpellNumber(box.bottom) + ' ';
    auto const name = [this](ResourceKind kind, QorObj object) { return resources_.NameOf(kind, object); };
    std::string text = SpellColor(Through(base), false, name) + '\n' + corner + SpellNumber(box.Width()) + ' ' +
                       SpellNumber(box.Height()) + " re f\n" + text_;
    // Readers that look for text in patterns, too, would find it twice.
    if (hasText_) text = "/Span<</ActualText()>>BDC\n" + text + "EMC";
    // The next tiles lie beyond all that is painted. That is plain to all readers when they do not touch each other.
    std::string entries = "<</Type/Pattern/PatternType 1/PaintType 1/TilingType 1/BBox[" + corner +
                          SpellNumber(box.right) + ' ' + SpellNumber(box.top) + "]/XStep " +
                          SpellNumber(box.Width() * 2) + "/YStep " + SpellNumber(box.Height() * 2);
    if (space != Matrix()) entries += "/Matrix[" + SpellMatrix(space.Inverse().value_or(Matrix())) + ']';
    QorObj const dictionary = NewFromText(entries + ">>");
    PutEntry(dictionary, Names::Resources, resources_.Dictionary());
    QorObj const stream = NewFlateStream(document_.Store().Handle(), text, dictionary);
    return {ColorSpace::Named(Names::Pattern), nullptr, 0, MakeRef<Pattern>(stream, Matrix())};
  }

 private:
  // The state in which something is painted.
  void Begin(GraphicState const& state, Look const& look) {
    Clip const clip = Leaves(state.clip, thing_.box) ? nullptr : state.clip;
    if (!isOpen_ || clip != clip_ || state.matrix != matrix_) {
      if (isOpen_) text_ += "Q\n";
      text_ += "q\n";
      for (ClipPart const* part = clip.get(); part; part = part->before.get()) {
        text_ += SpellPath(Transformed(part->path, part->matrix)) + (part->isEvenOdd ? "W* n\n" : "W n\n");
      }
      if (state.matrix != Matrix()) text_ += SpellMatrix(state.matrix) + " cm\n";
      isOpen_ = true;
      clip_ = clip;
      matrix_ = state.matrix;
      look_ = {};
      line_ = {};
      textState_ = {};
      font_.clear();
    }
    auto const name = [this](ResourceKind kind, QorObj object) { return resources_.NameOf(kind, object); };
    if (look.fill && look.fill != look_.fill)
      text_ += SpellColor(*look.fill, false, name) + '\n', look_.fill = look.fill;
    if (!look.stroke) return;
    if (look.stroke != look_.stroke) text_ += SpellColor(*look.stroke, true, name) + '\n', look_.stroke = look.stroke;
    text_ += SpellChange(line_, state.line);
    line_ = state.line;
  }

  Document& document_;
  Mixer& mixer_;
  MixingThing const& thing_;
  bool const isStroke_;
  Tile* const outer_;
  NewResources resources_;
  std::optional<std::pair<Color, Color>> last_;
  std::string text_;
  bool hasText_ = false;

  // The state that the text has reached.
  bool isOpen_ = false;
  Clip clip_;
  Matrix matrix_;
  Look look_;
  LineStyle line_;
  TextState textState_;
  std::string font_;
};

class PaintFinder : public Sink {
 public:
  PaintFinder(Document& document, QorObj page, PageColors& colors, ThingsBeneath const& beneath)
      : document_(document), mixer_(page, colors) {
    for (MixingThing const& thing : beneath.mixing) mixing_[thing.number] = &thing;
    for (MixingThing const& thing : beneath.mixing) {
      if (thing.base != MixingThing::kPaper) bases_[thing.base];
      AddTiles(thing, nullptr);
    }
    for (PaintPlace const& group : beneath.groups) paints_[group];
  }

  OpaquePaints Run(QorObj page) {
    Interpreter(document_, *this).RunPage(page);
    return std::move(paints_);
  }

 private:
  struct Base {
    Color color;
    GraphicState state;
  };

  void AddTiles(MixingThing const& thing, Tile* outer) {
    if (thing.below.empty()) return;
    for (bool const isStroke : {false, true}) {
      if (!(isStroke ? Strokes(thing.paint) : Fills(thing.paint))) continue;
      Tile& tile =
          tiles_.try_emplace({&thing, isStroke, outer}, document_, mixer_, thing, isStroke, outer).first->second;
      for (size_t const below : thing.below) {
        shownIn_[below].push_back(&tile);
        if (auto const mixing = mixing_.find(below); mixing != mixing_.end()) AddTiles(*mixing->second, &tile);
      }
    }
  }

  Shade BaseOf(MixingThing const& thing) const {
    if (thing.base == MixingThing::kPaper) return {};
    Base const& base = bases_.at(thing.base);
    return {base.color, &base.state};
  }

  // The colors of something that mixes, on the page or in a tile.
  Look LookOf(MixingThing const& thing, Tile* around, Matrix const& space) {
    Look look;
    for (bool const isStroke : {false, true}) {
      if (!(isStroke ? Strokes(thing.paint) : Fills(thing.paint))) continue;
      std::optional<Color>& color = isStroke ? look.stroke : look.fill;
      if (thing.below.empty()) {
        color = mixer_.Mix(thing, isStroke, BaseOf(thing));
        if (around) color = around->Through({color, nullptr});
        continue;
      }
      color = tiles_.at({&thing, isStroke, around}).Finish(BaseOf(thing), space);
    }
    return look;
  }

  template <class Painted>
  void Take(Painted const& painted, bool fills, bool strokes) {
    size_t const number = count_++;
    GraphicState const& state = painted.state;
    auto const found = mixing_.find(number);
    MixingThing const* const mixing = found == mixing_.end() ? nullptr : found->second;
    Look own;
    if (mixing) {
      own = LookOf(*mixing, nullptr, spaces_.empty() ? Matrix() : spaces_.back());
      bool const isOnPaper = mixing->base == MixingThing::kPaper && mixing->below.empty(),
                 overprints = state.effects->fillOverprint || state.effects->strokeOverprint;
      paints_[mixing->place] = {own.fill, own.stroke, overprints && !isOnPaper};
    }
    if (auto const base = bases_.find(number); base != bases_.end()) {
      base->second = {own.fill.value_or(state.fill), mixing ? Interpreter::InitialState() : state};
    }
    auto const shown = shownIn_.find(number);
    if (shown == shownIn_.end()) return;
    for (Tile* const tile : shown->second) {
      Look look;
      if (mixing) {
        look = LookOf(*mixing, tile, {});
      } else {
        if (fills) look.fill = tile->ThroughAgain(state.fill, state);
        if (strokes) look.stroke = tile->ThroughAgain(state.stroke, state);
      }
      tile->Add(painted, look);
    }
  }

  void TakePath(PaintedPath const& path) override { Take(path, Fills(path.paint), Strokes(path.paint)); }
  void TakeText(ShownText const& text) override {
    Take(text, Fills(text.state.text.mode), Strokes(text.state.text.mode));
  }
  void TakeImage(ShownImage const& image) override { Take(image, true, false); }
  void TakeShading(PaintedShading const&) override { count_++; }

  bool BeginForm(PlacedForm const& form) override {
    if (form.isPostScript) return false;
    spaces_.push_back(form.matrix * form.state.matrix);
    return true;
  }
  void EndForm(PlacedForm const&) override { spaces_.pop_back(); }

  Document& document_;
  Mixer mixer_;
  std::unordered_map<size_t, MixingThing const*> mixing_;  // by number
  std::unordered_map<size_t, Base> bases_;
  std::map<std::tuple<MixingThing const*, bool, Tile const*>, Tile> tiles_;  // with the one around
  std::unordered_map<size_t, std::vector<Tile*>> shownIn_;
  std::vector<Matrix> spaces_;  // of the forms around
  size_t count_ = 0;
  OpaquePaints paints_;
};

}  // namespace

OpaquePaints FindOpaquePaints(Document& document, QorObj page, Box const& pageBox, PageColors& colors) {
  ThingsBeneath const beneath = FindThingsBeneath(document, page, pageBox);
  if (beneath.mixing.empty()) return {};
  return PaintFinder(document, page, colors, beneath).Run(page);
}
