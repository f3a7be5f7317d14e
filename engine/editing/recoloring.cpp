#include "engine/editing/recoloring.h"

#include <cmath>

#include "engine/api/brio_color.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/color/profiles.h"
#include "engine/content/graphic_state.h"
#include "engine/content/shading_colors.h"
#include "engine/document/pages.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/live_content.h"
#include "engine/images/converted_rows.h"
#include "engine/images/remade_image.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"

namespace {

double SizeOf(ShownText const& text) { return std::abs(text.state.text.size) * text.matrix.MeanScale(); }

// In mode 1 colors of DeviceCMYK leave alone what lies below in inks that they lack. Process colors of other spaces
// replace it, and go on doing so as DeviceCMYK only in mode 0.
int OverprintModeFor(Color const& old, Color const& changed, int mode) {
  auto const familyOf = [](Color const& color) {
    Ref<ColorSpace> const& space = color.Space()->IsPattern() ? color.Space()->Base() : color.Space();
    return space ? space->Family() : Atom::None;
  };
  Atom const family = familyOf(old);
  bool const replaces = family != Names::DeviceCMYK && family != Names::Separation && family != Names::DeviceN;
  return replaces && familyOf(changed) == Names::DeviceCMYK ? 0 : mode;
}

}  // namespace

// ---- What is painted ------------------------------------------------------------------------------------------------

Color ColorFilter::Convert(Color const& color, ColorRules::Use const& use) {
  if (!color.Space()->IsPattern()) return rules_.Convert(color, use);
  QorObj old, changed;
  if (color.Pattern()) {
    old = color.Pattern()->Object();
    changed = color.Pattern()->IsShading() ? ConvertShadingPattern(old, use.state)
                                           : RewriteResource(ResourceKind::Pattern, old, TileOf(color)->state);
  }
  Ref<ColorSpace> const& base = color.Space()->Base();
  Color const plain = base ? rules_.Convert(Color(base, color.Components(), base->Components()), use) : Color();
  bool const hasNewBase = base && plain.Space() != base;
  if (changed == old && !hasNewBase) return color;
  Ref<ColorSpace> space = color.Space();
  if (hasNewBase) {
    QorObj const array = NewArray(document_.Store().Handle(), Indirect::Yes);
    InsertItem(array, 0, NewName({}, Names::Pattern));
    InsertItem(array, 1, plain.Space()->Object());
    space = ColorSpace::From(array);
  }
  return Color(space, plain.Components(), base ? plain.Space()->Components() : 0,
               changed == old ? color.Pattern() : MakeRef<Pattern>(changed));
}

void ColorFilter::Paint(ColorRules::Use const& use, bool fills, bool strokes, size_t place) {
  Content& content = contents_.back();
  if (!content.hasColors) return;
  Effects const& effects = *use.state.effects;
  int mode = effects.overprintMode;
  bool overprints = false;
  for (bool const isStroke : {false, true}) {
    if (!(isStroke ? strokes : fills)) continue;
    std::optional<Color>& now = isStroke ? content.now.stroke : content.now.fill;
    if (!now) continue;
    Color const& old = isStroke ? use.state.stroke : use.state.fill;
    Color const needed = Convert(old, use);
    if (isStroke ? effects.strokeOverprint : effects.fillOverprint) {
      mode = OverprintModeFor(old, needed, mode);
      overprints = true;
    }
    if (needed == *now) continue;
    Replace({place, place}, Spell(needed, isStroke));
    now = needed;
  }
  if (!overprints || mode == content.now.overprintMode) return;
  Replace({place, place}, NameOf(ResourceKind::ExtGState, WithOverprintMode(mode)) + " gs");
  content.now.overprintMode = mode;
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
}

void ColorFilter::TakeImage(ShownImage const& shown) {
  InlineImage const* const inside = shown.inlineImage;
  Image const image =
      inside ? Image::Of(inside->dictionary, inside->data, shown.resources) : Image::Of(shown.stream, shown.resources);
  if (image.isStencil) return Paint({ObjectAttrs::Image, shown.state}, true, false, shown.range.begin);
  QorObj const changed = ConvertImage(image, shown.state);
  if (changed) Replace(shown.range, NameOf(ResourceKind::XObject, changed) + " Do");
}

void ColorFilter::TakeShading(PaintedShading const& shading) {
  QorObj const changed = ConvertShading(shading.shading, shading.state);
  if (changed != shading.shading) Replace(shading.range, NameOf(ResourceKind::Shading, changed) + " sh");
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
  if (!content.hasColors) return;
  // As paths need it; what needs another one gets that before it is painted.
  Color const& color = isFill ? op.state.fill : op.state.stroke;
  Color const changed = Convert(color, {ObjectAttrs::LineArt, op.state});
  if (changed != color) Replace(op.range, Spell(changed, !isFill));
  (isFill ? contents_.back().now.fill : contents_.back().now.stroke) = changed;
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
  } else if (kind != ContentKind::Glyph) {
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

// ---- Resources ------------------------------------------------------------------------------------------------------

QorObj ColorFilter::RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state) {
  // The colors of masks are no colors but opacity.
  if (kind == ResourceKind::ExtGState) return object;
  constexpr int kUncolored = 2;
  if (kind == ResourceKind::Pattern && GetInteger(GetEntry(object, Names::PaintType)) == kUncolored) return object;
  return OperatorFilter::RewriteResource(kind, object, state);
}

QorObj& ColorFilter::Converted(QorObj object, QorObj space, GraphicState const& state) {
  return converted_[{object.value, space.value, rules_.UseOf(state)}];
}

QorObj ColorFilter::ConvertShading(QorObj shading, GraphicState const& state) {
  Ref<ColorSpace> const space = ColorSpace::From(GetEntry(shading, Names::ColorSpace));
  ColorRules::Change const change = rules_.ForSpace(space, {ObjectAttrs::Shading, state});
  if (change.space == space) return shading;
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

QorObj ConvertPhotograph(QorDoc store, Image const& image, ColorRules::Change const& change) {
  // More inks take more room: beyond half as much again, it is better to lose a little more.
  constexpr double kMostGrowth = 1.5;
  constexpr int kMostTries = 4;
  // Nobody keeps those that belong to no document.
  bool const isKept = store != TemporaryStore().Handle(),
             isJpeg = isKept && image.filter == ImageFilter::Dct && image.inlineData.empty();
  double const most = isJpeg ? kMostGrowth * static_cast<double>(GetStreamLength(image.dictionary)) : 0;
  double loss = 1;
  for (int tries = 1;; tries++) {
    Remaking remaking;
    remaking.rows = ConvertRows(image, change.conversion);
    remaking.space = change.space;
    remaking.jpegLoss = loss;
    if (!isKept) remaking.encoding = {Names::FlateDecode};
    QorObj const converted = RemakeImage(store, image, std::move(remaking));
    double const size = isJpeg ? static_cast<double>(GetStreamLength(converted)) : 0;
    if (size <= most || tries == kMostTries) return converted;
    loss *= 1.02 * std::pow(size / most, 1.5);
    Destroy(converted);
  }
}

}  // namespace

QorObj ColorFilter::ConvertImage(Image const& image, GraphicState const& state) {
  if (image.isStencil) return {};
  QorDoc const store = document_.Store().Handle();
  ColorRules::Change const change = rules_.ForSpace(image.space, {ObjectAttrs::Image, state});
  if (change.space == image.space) return {};
  bool const isInline = !image.inlineData.empty();
  QorObj other;
  QorObj& converted = isInline ? other : Converted(image.dictionary.Get(), change.space->Object(), state);
  if (converted) return converted;
  if (change.conversion && !image.space->IsIndexed()) {
    return converted = ConvertPhotograph(store, image, change);
  }
  // The samples stay. Where they are indexes, their palette changes.
  QorObj space = change.space->Object();
  if (change.conversion) {
    size_t const count = image.space->Palette().size() / std::max(1, image.space->Base()->Components());
    std::vector<uint8_t> samples(count), colors(count * change.space->Components());
    for (size_t i = 0; i < count; i++) samples[i] = static_cast<uint8_t>(i);
    change.conversion->Convert(samples.data(), colors.data(), count);
    space = NewArray(store, Indirect::Yes);
    InsertItem(space, 0, NewName({}, Names::Indexed));
    InsertItem(space, 1, change.space->Object());
    InsertItem(space, 2, NewInteger({}, static_cast<int32_t>(count) - 1));
    InsertItem(space, 3, NewString({}, std::string_view(reinterpret_cast<char*>(colors.data()), colors.size())));
  }
  converted = isInline ? NewImage(store, image) : Copy(image.dictionary, store, Indirect::Yes);
  PutEntry(converted, Names::ColorSpace, space);
  return converted;
}

// ---- Elements -------------------------------------------------------------------------------------------------------

namespace {

class ElementConversion {
 public:
  ElementConversion(Document& document, ColorRules const& rules) : document_(document), filter_(document, rules) {}

  void Convert(Element& element) {
    if (auto* const container = dynamic_cast<ContainerElement*>(&element)) {
      for (Ref<Element> const& inner : container->content->elements) Convert(*inner);
    } else if (auto* const text = dynamic_cast<TextElement*>(&element)) {
      for (Ref<TextRun> const& run : text->runs) Convert(*run);
    } else if (auto* const run = dynamic_cast<TextRun*>(&element)) {
      run->Show([&](ShownText const& shown) {
        TextRenderMode const mode = shown.state.text.mode;
        GraphicState const old = shown.state;
        ConvertState(*run, {ObjectAttrs::Text, old, SizeOf(shown)}, Fills(mode), Strokes(mode));
        KeepReplacing(*run, old, Fills(mode), Strokes(mode));
      });
      if (Ref<Font> const font = run->state->text.font; font && font->Type() == FontKind::Type3) {
        QorObj const changed = filter_.RewriteResource(ResourceKind::Font, Bring(font->Dictionary()), *run->state);
        run->ChangeState().text.font = Font::Of(changed);
      }
    } else if (auto* const path = dynamic_cast<PathElement*>(&element)) {
      GraphicState const old = *path->state;
      ConvertState(*path, {ObjectAttrs::LineArt, old}, true, true);
      KeepReplacing(*path, old, Fills(path->paint), Strokes(path->paint));
    } else if (auto* const image = dynamic_cast<ImageElement*>(&element)) {
      if (QorObj const changed = filter_.ConvertImage(image->Read(), *image->state)) image->SetStream(changed);
      GraphicState const old = *image->state;
      ConvertState(*image, {ObjectAttrs::Image, old}, true, false);  // of a stencil
      KeepReplacing(*image, old, true, false);
    } else if (auto* const shading = dynamic_cast<ShadingElement*>(&element)) {
      shading->shading = filter_.ConvertShading(Bring(shading->shading), *shading->state);
      shading->NoteEdit();
    } else if (auto* const form = dynamic_cast<FormElement*>(&element); form && form->Type() == ElementType::Form) {
      form->stream = filter_.RewriteForm(Bring(form->stream), Bring(form->resources), *form->state);
      ConvertState(*form, {ObjectAttrs::LineArt, *form->state}, true, true);
    } else if (form) {
      Refuse("Converting the colors of PostScript");
    }
  }

 private:
  void ConvertState(Element& element, ColorRules::Use const& use, bool fills, bool strokes) {
    Color const fill = fills ? filter_.Convert(use.state.fill, use) : use.state.fill;
    Color const stroke = strokes ? filter_.Convert(use.state.stroke, use) : use.state.stroke;
    GraphicState& changed = element.ChangeState();
    changed.fill = fill;
    changed.stroke = stroke;
  }

  // What lies below, as with the old colors.
  void KeepReplacing(Element& element, GraphicState const& old, bool fills, bool strokes) {
    int const before = old.effects->overprintMode;
    int mode = before;
    if (fills && old.effects->fillOverprint) mode = OverprintModeFor(old.fill, element.state->fill, mode);
    if (strokes && old.effects->strokeOverprint) mode = OverprintModeFor(old.stroke, element.state->stroke, mode);
    if (mode == before) return;
    std::shared_ptr<Effects const>& replacing = replacing_[old.effects];
    if (!replacing) {
      GraphicState state = old;
      ApplyExtGState(filter_.WithOverprintMode(mode), state);
      replacing = state.effects;
    }
    element.ChangeState().effects = replacing;
  }

  QorObj Bring(QorObj object) { return BringInto(document_.Store().Handle(), object); }

  Document& document_;
  ColorFilter filter_;
  std::map<std::shared_ptr<Effects const>, std::shared_ptr<Effects const>> replacing_;  // by the old ones
};

}  // namespace

Ref<Element> ConvertColors(Document& document, Element const& element, ColorRules const& rules) {
  document.WritePendingChanges();
  Ref<Element> const copy = element.Clone();
  ElementConversion(document, rules).Convert(*copy);
  return copy;
}

// ---- Pages ----------------------------------------------------------------------------------------------------------

namespace {

class ConvertedPages : public DocumentPart {
 public:
  explicit ConvertedPages(Document& document) : document_(document) {}

  void Convert(QorObj page, CoreColorConvertRecord const& record) {
    document_.Part<LiveContent>().WritePage(page);
    document_.WritePendingChanges();
    std::unique_ptr<Work> work = std::move(last_);
    auto rules = std::make_unique<ColorRules>(document_, record);
    if (!work || !(*work->rules == *rules) || work->changeCount != document_.ChangeCount()) {
      work = std::make_unique<Work>(document_, std::move(rules));
    }
    work->filter.Rewrite({page});
    work->filter.Apply();
    work->changeCount = document_.ChangeCount();
    last_ = std::move(work);
  }

  void PrepareSave(SaveFlags) override { last_ = {}; }

 private:
  struct Work {
    Work(Document& document, std::unique_ptr<ColorRules> given) : rules(std::move(given)), filter(document, *rules) {}
    std::unique_ptr<ColorRules> const rules;
    ColorFilter filter;
    uint64_t changeCount = 0;  // behind it; whatever has changed since may be what it has converted
  };

  Document& document_;
  std::unique_ptr<Work> last_;
};

}  // namespace

void ConvertColors(Document& document, int32_t page, CoreColorConvertRecord const& record) {
  document.Part<ConvertedPages>().Convert(document.Part<Pages>().At(page), record);
}

void FillRecoloringSlots() {
  Fill(BrioColorHFT::ConvertElement,
       [](CoreDoc doc, CoreElement element, CoreProfile profile, RenderIntent intent, Bool16 blackPoint) {
         if (intent < RenderIntent::Perceptual || intent > RenderIntent::UseProfileIntent) {
           Fail(EngineError::BadArgument);
         }
         Document& document = Document::Of(doc);
         ColorRules const rules(document, ProfileOf(profile), intent, blackPoint);
         Undo undo{document.Store()};
         Ref<Element> const converted = ConvertColors(document, CountedOf<Element>(element), rules);
         undo.isDone = true;
         return GiveOut<CoreElement>(converted);
       });
  Fill(BrioColorHFT::ConvertPage,
       [](CoreDoc doc, CoreColorConvertRecord const* record, int32_t page, void*, void*, void*, void*, uint64_t*) {
         if (!record) Fail(EngineError::BadArgument);
         ConvertColors(Document::Of(doc), page, *record);
       });
}
