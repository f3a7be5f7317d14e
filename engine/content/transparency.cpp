#include "engine/content/transparency.h"

#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/content/interpreter.h"
#include "engine/objects/object.h"

namespace {

class TransparencyFinder : public Sink {
 public:
  TransparencyFinder(Document& document) : interpreter_(document, *this) {}

  bool IsFound() const { return isFound_; }
  void LookAtPage(QorObj page) {
    interpreter_.RunPage(page);
    LookAtWaiting();
  }
  void LookAtForm(QorObj stream, QorObj resources) {
    if (!isFound_) interpreter_.RunForm(stream, Interpreter::InitialState(), resources);
    LookAtWaiting();
  }

  unsigned Wishes() const override { return kPainted | kHidden; }

  void TakePath(PaintedPath const& path) override {
    bool const fills = Has(path.paint, PaintOp::Fill) || Has(path.paint, PaintOp::EvenOddFill);
    Look(path.state, fills, Has(path.paint, PaintOp::Stroke));
  }
  void TakeText(ShownText const& text) override {
    int const mode = static_cast<int>(text.state.text.mode) % 4;  // the others clip, too
    Look(text.state, mode == 0 || mode == 2, mode == 1 || mode == 2);
    QorObj const font = text.state.text.font->Dictionary();
    if (text.state.text.font->Type() != FontKind::Type3 || !seen_.insert(font.value).second) return;
    EnumerateEntries(GetEntry(font, Names::CharProcs), [&](QorObj, QorObj glyph) {
      Wait(glyph, GetEntry(font, Names::Resources));
      return true;
    });
  }
  void TakeImage(ShownImage const& image) override {
    bool const hasMask = TypeOf(GetEntry(image.stream, Names::SMask)) == ObjectType::Stream ||
                         GetInteger(GetEntry(image.stream, Names::SMaskInData));
    isFound_ = isFound_ || hasMask;
    Look(image.state, true, false);
  }
  void TakeShading(PaintedShading const& shading) override { Look(shading.state, true, false); }
  bool BeginForm(PlacedForm const& form) override {
    if (!IsNull(form.group)) Look(form.state, true, false);
    return !isFound_;
  }

 private:
  struct Waiting {
    QorObj stream, resources;
  };

  void Look(GraphicState const& state, bool fills, bool strokes) {
    Effects const& effects = *state.effects;
    bool const isOpaque = (!fills || effects.fillOpacity == 1) && (!strokes || effects.strokeOpacity == 1);
    bool const isPlain = effects.blendMode == BlendMode::Normal || effects.blendMode == BlendMode::Compatible;
    isFound_ = isFound_ || ((fills || strokes) && !(isOpaque && isPlain && IsNull(effects.softMask)));
    if (fills) LookAtPattern(state.fill);
    if (strokes) LookAtPattern(state.stroke);
  }
  void LookAtPattern(Color const& color) {
    Ref<Pattern> const& pattern = color.Pattern();
    if (pattern && !pattern->IsShading()) Wait(pattern->Object(), {});
  }

  // Patterns and glyphs are looked at one after the other, since they may lie deep within each other.
  void Wait(QorObj stream, QorObj resources) {
    if (!isFound_ && seen_.insert(stream.value).second) waiting_.push_back({stream, resources});
  }
  void LookAtWaiting() {
    while (!waiting_.empty() && !isFound_) {
      Waiting const next = waiting_.back();
      waiting_.pop_back();
      ContentSource source = ContentSource::OfStream(next.stream);
      if (IsNull(source.resources)) source.resources = next.resources;
      interpreter_.Run(source, Interpreter::InitialState());
    }
  }

  Interpreter interpreter_;
  bool isFound_ = false;
  std::unordered_set<uint64_t> seen_;
  std::vector<Waiting> waiting_;
};

}  // namespace

bool HasTransparency(Document& document, QorObj page, bool withAnnotations) {
  TransparencyFinder finder(document);
  finder.LookAtPage(page);
  QorObj const annotations = withAnnotations ? GetEntry(page, Names::Annots) : QorObj();
  for (int32_t i = 0; i < CountItems(annotations); i++) {
    QorObj const annotation = GetItem(annotations, i);
    QorObj appearance = GetEntry(GetEntry(annotation, Names::AP), Names::N);
    if (IsDictionary(appearance)) appearance = GetEntry(appearance, GetName(GetEntry(annotation, Names::AS)));
    if (TypeOf(appearance) == ObjectType::Stream) finder.LookAtForm(appearance, {});
  }
  return finder.IsFound();
}
