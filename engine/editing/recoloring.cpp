#include "engine/editing/recoloring.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/color/device_color.h"
#include "engine/content/shading_colors.h"
#include "engine/content/shown_image.h"
#include "engine/editing/content_writer.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/images/converted_rows.h"
#include "engine/images/remade_image.h"
#include "engine/objects/arrays.h"
#include "engine/objects/image_data.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"
#include "engine/structure/default_appearance.h"

double SizeOf(ShownText const& text) { return std::abs(text.state.text.size) * text.matrix.MeanScale(); }

namespace {

Atom FamilyOf(Color const& color) {
  Ref<ColorSpace> const& space = color.Space()->IsPattern() ? color.Space()->Base() : color.Space();
  return space ? space->Family() : Atom::None;
}

// Process colors replace all that lies below them in process inks. Those of DeviceCMYK do not in overprint mode 1:
// where they lack an ink, what lies below keeps it.
bool ReplacesInks(Color const& color) {
  Atom const family = FamilyOf(color);
  return family != Names::DeviceCMYK && family != Names::Separation && family != Names::DeviceN;
}

// All but the space.
bool AreSpelledAlike(Color const& color, Color const& other) {
  auto const count = [](ColorSpace const& space) {
    return space.IsPattern() ? space.Base() ? space.Base()->Components() : 0 : space.Components();
  };
  int const numbers = count(*color.Space());
  return numbers == count(*other.Space()) &&
         Color(other.Space(), color.Components(), numbers, color.Pattern()) == other;
}

}  // namespace

// ---- What is painted ------------------------------------------------------------------------------------------------

// For uncolored patterns in its colors.
Ref<ColorSpace> ColorFilter::PatternsIn(ColorSpace const& space) {
  Ref<ColorSpace>& patterns = patternSpaces_[space.Object().value];
  if (patterns) return patterns;
  return patterns = ColorSpace::From(
             NewArray(document_.Store().Handle(), Indirect::Yes, {NewName({}, Names::Pattern), space.Object()}));
}

Color ColorFilter::Convert(Color const& color, ColorRules::Use const& use) {
  if (!color.Space()->IsPattern()) return rules_.Convert(color, use);
  QorObj old, changed;
  if (color.Pattern()) {
    old = color.Pattern()->Object();
    changed = color.Pattern()->IsShading() ? ConvertShadingPattern(old, use.state)
                                           : RewriteResource(ResourceKind::Pattern, old, TileOf(color)->state);
  }
  Ref<ColorSpace> const& base = color.Space()->Base();
  Color const own = base ? Color(base, color.Components(), base->Components()) : Color(),
              plain = base ? rules_.Convert(own, use) : own;
  if (changed == old && plain == own) return color;
  Ref<ColorSpace> space = color.Space();
  if (base && plain.Space() != base) space = PatternsIn(*plain.Space());
  return Color(space, plain.Components(), base ? plain.Space()->Components() : 0,
               changed == old ? color.Pattern() : MakeRef<Pattern>(changed, color.Pattern()->Space()));
}

ColorFilter::Paints ColorFilter::Convert(ColorRules::Use const& use, bool fills, bool strokes) {
  GraphicState const& state = use.state;
  Effects const& effects = *state.effects;
  Paints paints{state.fill, state.stroke, effects.overprintMode};
  struct {
    bool isPainted, overprints;
    Color& color;
    bool hasToReplace = false;
  } sides[] = {{fills, effects.fillOverprint, paints.fill}, {strokes, effects.strokeOverprint, paints.stroke}};
  bool someReplace = false, someDoNot = false;
  for (auto& side : sides) {
    if (!side.isPainted) continue;
    Color const old = side.color;
    side.color = Convert(old, use);
    if (!side.overprints || effects.overprintMode != 1 || FamilyOf(side.color) != Names::DeviceCMYK) continue;
    side.hasToReplace = ReplacesInks(old);
    (side.hasToReplace ? someReplace : someDoNot) = true;
  }
  if (someReplace && !someDoNot) paints.overprintMode = 0;
  for (auto& side : sides) {
    if (side.hasToReplace && someDoNot) side.color = NamingInks(side.color);
  }
  return paints;
}

// The same color in a space that paints each of its inks in either overprint mode.
Color ColorFilter::NamingInks(Color const& color) {
  QorDoc const store = document_.Store().Handle();
  if (!namedInks_) {
    QorObj const space = NewFromText("[/DeviceN[/Cyan/Magenta/Yellow/Black]/DeviceCMYK]"),
                 array = Copy(space, store, Indirect::Yes),
                 function = NewFromText("<</FunctionType 4/Domain[0 1 0 1 0 1 0 1]/Range[0 1 0 1 0 1 0 1]>>");
    InsertItem(array, 3, NewFlateStream(store, "{}", function));
    Destroy(space);
    Destroy(function);
    namedInks_ = ColorSpace::From(array);
  }
  Ref<ColorSpace> const space = color.Space()->IsPattern() ? PatternsIn(*namedInks_) : namedInks_;
  return Color(space, color.Components(), namedInks_->Components(), color.Pattern());
}

void ColorFilter::Paint(ColorRules::Use const& use, bool fills, bool strokes, size_t place) {
  Content& content = contents_.back();
  fills = fills && content.now.fill;
  strokes = strokes && content.now.stroke;
  if (!content.hasColors || (!fills && !strokes)) return;
  Paints const needed = Convert(use, fills, strokes);
  auto const set = [&](Color const& color, std::optional<Color>& now, bool isStroke) {
    if (color == *now) return;
    Replace({place, place}, Spell(color, isStroke));
    now = color;
  };
  if (fills) set(needed.fill, content.now.fill, false);
  if (strokes) set(needed.stroke, content.now.stroke, true);
  Effects const& effects = *use.state.effects;
  bool const overprints = (fills && effects.fillOverprint) || (strokes && effects.strokeOverprint);
  if (!overprints || needed.overprintMode == content.now.overprintMode) return;
  Replace({place, place}, NameOf(ResourceKind::ExtGState, WithOverprintMode(needed.overprintMode)) + " gs");
  content.now.overprintMode = needed.overprintMode;
}

QorObj ColorFilter::WithOverprintMode(int mode) {
  QorObj& state = overprintModes_[mode];
  if (state) return state;
  state = NewDictionary(document_.Store().Handle(), Indirect::Yes);
  PutEntry(state, Names::OPM, NewInteger({}, mode));
  return state;
}

void ColorFilter::TakePath(PaintedPath const& path) {
  Paint({ObjectAttrs::LineArt, path.state}, Fills(path.paint), Strokes(path.paint), path.range.begin);
}

void ColorFilter::TakeText(ShownText const& text) {
  TextRenderMode const mode = text.state.text.mode;
  Paint({ObjectAttrs::Text, text.state, SizeOf(text)}, Fills(mode), Strokes(mode), text.range.begin);
  if (text.state.text.font->Type() != FontKind::Type3) return;
  QorObj const font = text.state.text.font->Dictionary(), plain = RewriteResource(ResourceKind::Font, font, text.state),
               needed = ConvertGlyphs(font, text.state, contents_.back().now.overprintMode);
  if (needed == plain) return;
  auto const choose = [&](size_t place, QorObj chosen) {
    Replace({place, place}, NameOf(ResourceKind::Font, chosen) + ' ' + FormatReal(text.state.text.size) + " Tf");
  };
  choose(text.range.begin, needed);
  choose(text.range.end, plain);
}

// Glyphs with colors of their own overprint as their text does.
QorObj ColorFilter::ConvertGlyphs(QorObj font, GraphicState const& state, int overprintMode) {
  Effects const& effects = *state.effects;
  if (effects.overprintMode != 1 || (!effects.fillOverprint && !effects.strokeOverprint)) {
    return RewriteResource(ResourceKind::Font, font, state);
  }
  GraphicState glyph = Interpreter::InitialState();
  glyph.effects = state.effects;
  std::string use = "overprints";
  for (int const part : {overprintMode, int{effects.fillOverprint}, int{effects.strokeOverprint}}) {
    use += ' ' + std::to_string(part);
  }
  modeOfText_ = overprintMode;
  QorObj const changed = RewriteFont(font, use, glyph);
  modeOfText_ = {};
  return changed;
}

namespace {

// What is broken shows nothing, so that its colors do not matter. What is only unknown here may be seen elsewhere.
template <class Step>
bool IsSound(Step&& step) {
  try {
    step();
    return true;
  } catch (CoreError const& error) {
    if (IsPassing(error.Code()) || error.Code() == EngineError::Unsupported) throw;
    return false;
  }
}

}  // namespace

void ColorFilter::TakeImage(ShownImage const& shown) {
  bool isStencil = false;
  QorObj changed;
  bool const isSound = IsSound([&] {
    Image const image = ImageOf(shown);
    isStencil = image.isStencil;
    changed = ConvertImage(image, shown.state);
  });
  if (isSound && isStencil) return Paint({ObjectAttrs::Image, shown.state}, true, false, shown.range.begin);
  if (isSound && changed) Replace(shown.range, NameOf(ResourceKind::XObject, changed) + " Do");
}

void ColorFilter::TakeShading(PaintedShading const& shading) {
  QorObj changed = shading.shading;
  bool const isSound = IsSound([&] { changed = ConvertShading(shading.shading, shading.state); });
  if (isSound && changed != shading.shading) Replace(shading.range, NameOf(ResourceKind::Shading, changed) + " sh");
}

// ---- Operators ------------------------------------------------------------------------------------------------------

std::string ColorFilter::Spell(Color const& color, bool isStroke) {
  return SpellColor(color, isStroke, [this](ResourceKind kind, QorObj object) { return NameOf(kind, object); });
}

void ColorFilter::TakeOperator(Operator const& op) {
  Content& content = contents_.back();
  if (op.info.Does(OperatorInfo::kSaves)) content.saved.push_back(content.now);
  if (op.info.Does(OperatorInfo::kRestores) && !content.saved.empty()) {
    content.now = std::move(content.saved.back());
    content.saved.pop_back();
  }
  if (op.name == "d1") content.hasColors = false;
  if (op.info.resource == ResourceKind::ExtGState) {
    syntax::Token const* const name = op.info.ResourceAmong(op.operands);
    bool const setsMode = name && HasEntry(op.resources.Find(ResourceKind::ExtGState, name->text), Names::OPM);
    if (setsMode) content.now.overprintMode = op.state.effects->overprintMode;
  }
  bool const isFill = op.info.Does(OperatorInfo::kSetsFill);
  if (!isFill && !op.info.Does(OperatorInfo::kSetsStroke)) return OperatorFilter::TakeOperator(op);
  if (!content.hasColors) {
    if (DropsUnused()) Drop(op.range);  // nobody sees it
    return;
  }
  // As paths need it; what needs another one gets that before it is painted.
  Color const& color = isFill ? op.state.fill : op.state.stroke;
  Color const changed = Convert(color, {ObjectAttrs::LineArt, op.state});
  std::optional<Color>& now = isFill ? contents_.back().now.fill : contents_.back().now.stroke;
  bool const choosesSpace = op.name == "cs" || op.name == "CS", hasNumbersOnly = op.name[0] == 's' || op.name[0] == 'S';
  Ref<ColorSpace> const& space = hasNumbersOnly && now ? now->Space() : color.Space();
  bool const areAlike = AreSpelledAlike(color, changed);
  if (!areAlike || !space->Equals(*changed.Space())) {
    if (choosesSpace) NeedOwnNames();                       // without the old one, which may be in use no more
    bool const hasInks = !changed.Space()->Inks().empty();  // whose first color is always the same
    Replace(op.range, choosesSpace && areAlike && hasInks
                          ? NameOf(ResourceKind::ColorSpace, changed.Space()->Object()) + ' ' + std::string(op.name)
                          : Spell(changed, !isFill));
  }
  now = changed;
}

void ColorFilter::BeginContent(ContentKind kind, GraphicState const& state) {
  QorObj const group = GetEntry(ContentObject(), Names::Group), mixed = GetEntry(group, Names::CS);
  Ref<ColorSpace> space;
  if (!IsNull(mixed) && Attempt([&] { space = ColorSpace::From(mixed); })) {
    Ref<ColorSpace> const changed = rules_.ForGroup(space, state);
    if (changed != space) {
      QorObj const newGroup = Copy(group, document_.Store().Handle(), Indirect::Yes);
      PutEntry(newGroup, Names::CS, changed->Object());
      ChangeEntry(Names::Group, newGroup);
    }
  }
  Content content;
  if (kind == ContentKind::Form && !contents_.empty()) {
    content.now = contents_.back().now;
  } else if (kind == ContentKind::Glyph) {
    content.now.overprintMode = modeOfText_.value_or(state.effects->overprintMode);
  } else {
    content.now = {state.fill, state.stroke, state.effects->overprintMode};
  }
  contents_.push_back(std::move(content));
}

std::string ColorFilter::UseOf(GraphicState const& state) {
  std::string use = rules_.UseOf(state);
  auto const add = [&use](Color const& color) {
    use += std::to_string(color.Space()->Object().value);
    int const count = color.Space()->IsPattern() ? 0 : color.Space()->Components();
    for (int i = 0; i < count; i++) use += ' ' + std::to_string(color.Components()[i]);
    if (color.Pattern()) use += 'P' + std::to_string(color.Pattern()->Object().value);
    use += '/';
  };
  add(state.fill);
  add(state.stroke);
  if (Effects const& effects = *state.effects; effects.overprintMode != 0) {
    int const now = contents_.empty() ? effects.overprintMode : contents_.back().now.overprintMode;
    for (int const part : {effects.overprintMode, now, int{effects.fillOverprint}, int{effects.strokeOverprint}}) {
      use += std::to_string(part) + ' ';
    }
  }
  if (!contents_.empty()) {
    for (std::optional<Color> const& color : {contents_.back().now.fill, contents_.back().now.stroke}) {
      if (color) add(*color);
    }
  }
  return use;
}

// ---- Annotations ----------------------------------------------------------------------------------------------------

// Nothing for numbers that stay, and for colors that a device space cannot tell.
std::optional<Color> ColorFilter::ConvertNumbers(std::vector<double> const& numbers, ColorRules::Use const& use) const {
  std::optional<Color> const color = DeviceColor(numbers);
  if (!color) return {};
  Color const changed = rules_.Convert(*color, use);
  if (changed == *color || changed.Space() != ColorSpace::Device(changed.Space()->Components())) return {};
  return changed;
}

// Besides its forms: programs draw the frames of links and new values of fields themselves.
void ColorFilter::TakeAnnotation(QorObj annotation) {
  OperatorFilter::TakeAnnotation(annotation);
  QorDoc const store = document_.Store().Handle();
  GraphicState const state = Interpreter::InitialState();
  auto const convert = [&](QorObj dictionary, Atom key) {
    std::optional<Color> const color =
        ConvertNumbers(NumbersOf(GetEntry(dictionary, key)), {ObjectAttrs::LineArt, state});
    if (!color) return QorObj();
    double const* const components = color->Components();
    return NewNumbers(store, std::vector<double>(components, components + color->Space()->Components()));
  };
  for (Atom const key : {Names::C, Names::IC}) {
    if (QorObj const changed = convert(annotation, key)) PutLater(annotation, key, changed);
  }
  QorObj const look = GetEntry(annotation, Names::MK);
  QorObj newLook;
  for (Atom const key : {Names::BC, Names::BG}) {
    QorObj const changed = convert(look, key);
    if (!changed) continue;
    if (!newLook) newLook = Copy(look, store, Indirect::No);
    PutEntry(newLook, key, changed);
  }
  if (newLook) PutLater(annotation, Names::MK, newLook);

  std::string text(GetString(GetEntry(annotation, Names::DA)));
  DefaultAppearance const letters = ReadDefaultAppearance(text);
  if (auto const color = ConvertNumbers(letters.color, {ObjectAttrs::Text, state, letters.size})) {
    text.replace(letters.colorStart, letters.colorEnd - letters.colorStart, Spell(*color, false));
    PutLater(annotation, Names::DA, NewString(store, text));
  }
}

// ---- Resources ------------------------------------------------------------------------------------------------------

QorObj ColorFilter::RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state) {
  // The colors of masks are no colors but opacity.
  if (kind == ResourceKind::ExtGState) return object;
  constexpr int kUncolored = 2;
  if (kind == ResourceKind::Pattern && GetInteger(GetEntry(object, Names::PaintType)) == kUncolored) return object;
  contents_.emplace_back();  // neither tiles nor glyphs care for the colors around them
  QorObj const changed = OperatorFilter::RewriteResource(kind, object, state);
  contents_.pop_back();
  return changed;
}

QorObj& ColorFilter::Converted(QorObj object, QorObj space, GraphicState const& state) {
  return converted_[{object.value, space.value, rules_.UseOf(state)}];
}

QorObj ColorFilter::ConvertShading(QorObj shading, GraphicState const& state) {
  Ref<ColorSpace> const space = ColorSpace::From(GetEntry(shading, Names::ColorSpace));
  ColorRules::Change const change = rules_.ForSpace(space, {ObjectAttrs::Shading, state});
  if (change.Keeps(space)) return shading;
  QorObj& converted = Converted(shading, change.space->Object(), state);
  if (!converted) converted = WithColors(document_.Store().Handle(), shading, *change.space, change.conversion);
  return converted;
}

QorObj ColorFilter::ConvertShadingPattern(QorObj pattern, GraphicState const& state) {
  QorObj const shading = GetEntry(pattern, Names::Shading), changed = ConvertShading(shading, state);
  if (changed == shading) return pattern;
  QorObj& converted = Converted(pattern, changed, state);
  if (!converted) {
    converted = Copy(pattern, document_.Store().Handle(), Indirect::Yes);
    PutEntry(converted, Names::Shading, changed);
  }
  return converted;
}

namespace {

bool HasFewColors(Image const& jpeg) {
  std::vector<JpegStyle::Component> const parts = ReadJpegStyle(OpenImageData(jpeg.dictionary).reader).components;
  return std::any_of(parts.begin(), parts.end(), [&](JpegStyle::Component const& part) {
    return part.across * part.down < parts[0].across * parts[0].down;
  });
}

QorObj ConvertPhotograph(QorDoc store, Image const& image, ColorRules::Change const& change) {
  // Nobody keeps those that belong to no document.
  bool const isKept = store != TemporaryStore().Handle();
  auto const convert = [&](double jpegLoss, bool hasFullColors) {
    Remaking remaking;
    remaking.rows = ConvertRows(image, change.conversion);
    remaking.space = change.space;
    remaking.jpegLoss = jpegLoss;
    remaking.hasFullColors = hasFullColors;
    if (!isKept) remaking.encoding = {Names::FlateDecode};
    return RemakeImage(store, image, std::move(remaking));
  };
  QorObj converted = convert(1, false);
  if (!isKept || image.filter != ImageFilter::Dct || !image.inlineData.empty()) return converted;

  // More inks take more room: beyond half as much again, it is better to lose a little more.
  constexpr double kMostGrowth = 1.5;
  constexpr int kMostTries = 4;
  double const most = kMostGrowth * static_cast<double>(GetStreamLength(image.dictionary));
  auto const size = [&] { return static_cast<double>(GetStreamLength(converted)); };
  double loss = 1;
  for (int tries = 1; size() > most && tries < kMostTries; tries++) {
    loss *= 1.02 * std::pow(size() / most, 1.5);
    Destroy(converted);
    converted = convert(loss, false);
  }
  // Where colors have fewer samples than brightness, edges between them smear in inks. With room left they need not.
  constexpr double kMuchRoom = 0.7;
  if (size() > kMuchRoom * most || !HasFewColors(image)) return converted;
  QorObj const better = convert(1, true);
  bool const fits = static_cast<double>(GetStreamLength(better)) <= most;
  Destroy(fits ? converted : better);
  return fits ? better : converted;
}

// Of two colors, such as scans of text, whose black is to stay as sharp as that of text: in black ink alone.
bool IsLineArt(Image const& image) {
  return image.shape.bits == 1 && image.shape.components == 1 && image.filter != ImageFilter::Jpx &&
         image.matte.empty();
}

}  // namespace

QorObj ColorFilter::ConvertImage(Image const& image, GraphicState const& state) {
  if (image.isStencil) return {};
  QorDoc const store = document_.Store().Handle();
  bool const isIndexed = image.space->IsIndexed(), isLineArt = IsLineArt(image);
  ColorRules::Use const use{ObjectAttrs::Image, state};
  ColorRules::Change const change = isLineArt ? rules_.ForLineArt(image.space, use) : rules_.ForSpace(image.space, use);
  if (change.Keeps(image.space)) return {};
  bool const isInline = !image.inlineData.empty();
  QorObj other;
  QorObj& converted = isInline ? other : Converted(image.dictionary.Get(), change.space->Object(), state);
  if (converted) return converted;
  if (change.conversion && !isIndexed && !isLineArt) return converted = ConvertPhotograph(store, image, change);
  // The samples stay. What they stand for changes in their palette, which line art gets.
  QorObj space = change.space->Object();
  if (change.conversion) {
    std::vector<uint8_t> samples;
    if (isIndexed) {
      samples.resize(image.space->Palette().size() / std::max(1, image.space->Base()->Components()));
      std::iota(samples.begin(), samples.end(), uint8_t{});
    } else {
      for (double const end : {image.decode[0].low, image.decode[0].high}) {
        samples.push_back(static_cast<uint8_t>(std::lround(std::clamp(end, 0.0, 1.0) * 255)));
      }
    }
    size_t const count = samples.size();
    std::vector<uint8_t> colors(count * change.space->Components());
    change.conversion->Convert(samples.data(), colors.data(), count);
    std::string_view const palette(reinterpret_cast<char*>(colors.data()), colors.size());
    space = NewArray(store, Indirect::Yes,
                     {NewName({}, Names::Indexed), change.space->Object(),
                      NewInteger({}, static_cast<int32_t>(count) - 1), NewString({}, palette)});
  }
  converted = isInline ? NewImage(store, image) : Copy(image.dictionary, store, Indirect::Yes);
  PutEntry(converted, Names::ColorSpace, space);
  if (change.conversion && !isIndexed) RemoveEntry(converted, Names::Decode);
  return converted;
}
