// Elements and pages that callers want in other colors.
#include "engine/api/brio_color.h"
#include "engine/base/tables.h"
#include "engine/color/profiles.h"
#include "engine/content/graphic_state.h"
#include "engine/document/pages.h"
#include "engine/editing/element.h"
#include "engine/editing/live_content.h"
#include "engine/editing/recoloring.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"

namespace {

// What was converted by some rules, for the next page or element with the same ones.
struct Work {
  // The filter is handed the member rules, not the parameter, which is empty once it has been
  // moved from.
  Work(Document& document, std::unique_ptr<ColorRules> given) : rules(std::move(given)), filter(document, *rules) {}

  // Has to stand before the filter, which keeps a reference to these rules: members are built in
  // this order and destroyed in the reverse one.
  std::unique_ptr<ColorRules> const rules;
  ColorFilter filter;
  // The keys are shared pointers and keep the old effects alive, so no other effects can turn up
  // at the same address while an entry stands.
  std::map<std::shared_ptr<Effects const>, std::shared_ptr<Effects const>> effects;  // in another overprint mode
  // Behind it. Whatever has changed since may be what it has converted, and whatever has gone what that became.
  uint64_t changeCount = 0, sweepCount = 0;
};

// Converts an element in place, going down through containers and texts to what they hold. Each
// kind hands its content to the filter where it has any, and its state goes through Paint.
class ElementConversion {
 public:
  ElementConversion(Document& document, Work& work) : document_(document), work_(work), filter_(work.filter) {}

  // The first kind that fits decides; an element that fits none is left as it is.
  void Convert(Element& element) {
    if (auto* const container = dynamic_cast<ContainerElement*>(&element)) {
      for (Ref<Element> const& inner : container->content->elements) Convert(*inner);
    } else if (auto* const text = dynamic_cast<TextElement*>(&element)) {
      for (Ref<TextRun> const& run : text->runs) Convert(*run);
    } else if (auto* const run = dynamic_cast<TextRun*>(&element)) {
      // A copy, because Paint writes the run's state: however often Show calls back, each call
      // starts from the old colors and not from converted ones.
      GraphicState const old = *run->state;
      run->Show([&](ShownText const& shown) {
        Paint(*run, {ObjectAttrs::Text, old, SizeOf(shown)}, Fills(old.text.mode), Strokes(old.text.mode));
      });
      if (Ref<Font> const& font = old.text.font; font && font->Type() == FontKind::Type3) {
        // Read after Paint, which may have given the run other effects; the glyphs need the mode
        // that holds by then, while their colors are still judged by the old state.
        int const mode = run->state->effects->overprintMode;
        run->ChangeState().text.font = Font::Of(filter_.ConvertGlyphs(Bring(font->Dictionary()), old, mode));
      }
    } else if (auto* const path = dynamic_cast<PathElement*>(&element)) {
      GraphicState const old = *path->state;
      Paint(*path, {ObjectAttrs::LineArt, old}, Fills(path->paint), Strokes(path->paint));
    } else if (auto* const image = dynamic_cast<ImageElement*>(&element)) {
      // Null means that the image stays as it is, so the stream is replaced only by a real result.
      // Paint comes later, so the conversion still sees the old state.
      if (QorObj const changed = filter_.ConvertImage(image->Read(), *image->state)) image->SetStream(changed);
      GraphicState const old = *image->state;
      Paint(*image, {ObjectAttrs::Image, old}, true, false);  // of a stencil
    } else if (auto* const shading = dynamic_cast<ShadingElement*>(&element)) {
      shading->shading = filter_.ConvertShading(Bring(shading->shading), *shading->state);
      shading->NoteEdit();
    } else if (auto* const form = dynamic_cast<FormElement*>(&element); form && form->Type() == ElementType::Form) {
      // The content is rewritten under the state that the form still has, before Paint converts
      // that state.
      form->stream = filter_.RewriteForm(Bring(form->stream), Bring(form->resources), *form->state);
      GraphicState const old = *form->state;
      // With both flags false, Paint still converts fill and stroke, each on its own.
      Paint(*form, {ObjectAttrs::LineArt, old}, false, false);
    } else if (form) {
      Refuse("Converting the colors of PostScript");
    }
  }

 private:
  // The state in the use must be a copy and not the element's own, since this writes the one while
  // it goes on reading the other. Colors that paint nothing here are converted singly, without
  // regard to overprinting.
  void Paint(Element& element, ColorRules::Use const& use, bool fills, bool strokes) {
    ColorFilter::Paints const paints = filter_.Convert(use, fills, strokes);
    GraphicState const& old = use.state;
    GraphicState& changed = element.ChangeState();
    changed.fill = fills ? paints.fill : filter_.Convert(old.fill, use);
    changed.stroke = strokes ? paints.stroke : filter_.Convert(old.stroke, use);
    // With the mode unchanged, the element goes on sharing its old effects.
    if (paints.overprintMode == old.effects->overprintMode) return;
    std::shared_ptr<Effects const>& effects = work_.effects[old.effects];
    if (!effects) {
      // Applying a dictionary that sets only the mode to a copy of the old state leaves the other
      // effects as they were. The result is kept for further elements with the same old effects.
      GraphicState state = old;
      ApplyExtGState(filter_.WithOverprintMode(paints.overprintMode), state);
      effects = state.effects;
    }
    changed.effects = effects;
  }

  QorObj Bring(QorObj object) { return BringInto(document_.Store().Handle(), object); }

  Document& document_;
  Work& work_;
  ColorFilter& filter_;
};

// Keeps the last work for pages and for elements apart, so that converting one kind does not push
// out what the other could use again.
class Recoloring : public DocumentPart {
 public:
  explicit Recoloring(Document& document) : document_(document) {}

  void Convert(QorObj page, std::unique_ptr<ColorRules> rules) {
    // Stands before Run, so that whatever this changes in the document is already counted when Run
    // compares the counts.
    document_.Part<LiveContent>().WritePage(page);
    Run(forPages_, std::move(rules), [&](Work& work) {
      work.filter.Rewrite({page});
      work.filter.Apply();
    });
  }

  // A copy in the document; the element stays as it is.
  Ref<Element> Convert(Element const& element, std::unique_ptr<ColorRules> rules) {
    Ref<Element> copy;
    Undo undo{document_.Store()};
    Run(forElements_, std::move(rules), [&](Work& work) {
      copy = element.Clone();
      ElementConversion(document_, work).Convert(*copy);
    });
    // Reached only when Run returns normally; an exception skips this call.
    undo.IsDone();
    return copy;
  }

  // Only saving drops the kept work. Settling for reading, which Run asks for itself, leaves it.
  void Settle(Purpose purpose, SaveFlags) override {
    if (purpose != Purpose::Saving) return;
    forPages_.reset();
    forElements_.reset();
  }

 private:
  template <class Procedure>
  void Run(std::unique_ptr<Work>& last, std::unique_ptr<ColorRules> rules, Procedure&& procedure) {
    Tolerance const tolerance(document_.Store(), Damage::Accept);  // what is lost must not hide the rest
    document_.Settle(Purpose::Reading);
    // Taken out of its slot while in use: if the procedure raises, the slot stays empty and the
    // next call starts afresh.
    std::unique_ptr<Work> work = std::move(last);
    bool const isCurrent = work && work->changeCount == document_.ChangeCount() &&
                           work->sweepCount == document_.Store().SweepCount() && *work->rules == *rules;
    if (!isCurrent) {
      // The new rules are moved only here; when the old work is current, its own equal rules serve
      // and these are dropped.
      work = std::make_unique<Work>(document_, std::move(rules));
    }
    procedure(*work);
    // Counted after the procedure, so that its own changes do not make the work stale. If it
    // starts at 40 and makes 5 changes, 45 is noted, and the next call may reuse the work only
    // while the count is still 45.
    work->changeCount = document_.ChangeCount();
    work->sweepCount = document_.Store().SweepCount();
    last = std::move(work);
  }

  Document& document_;
  std::unique_ptr<Work> forPages_, forElements_;
};

}  // namespace

void FillRecoloringSlots() {
  Fill(BrioColorHFT::ConvertElement, [](CoreDoc doc, CoreElement element, CoreProfile profile, RenderIntent intent,
                                        Bool16 blackPoint) {
    // The intent comes from a caller and may be any number, so it is held to the range of the
    // enumeration, both ends included.
    if (intent < RenderIntent::Perceptual || intent > RenderIntent::UseProfileIntent) {
      Fail(EngineError::BadArgument);
    }
    Document& document = Document::Of(doc);
    auto rules = std::make_unique<ColorRules>(document, ProfileOf(profile), intent, blackPoint);
    return GiveOut<CoreElement>(document.Part<Recoloring>().Convert(CountedOf<Element>(element), std::move(rules)));
  });
  Fill(BrioColorHFT::ConvertPage,
       [](CoreDoc doc, CoreColorConvertRecord const* record, int32_t page, void*, void*, void*, void*, uint64_t*) {
         if (!record) Fail(EngineError::BadArgument);
         Document& document = Document::Of(doc);
         QorObj const converted = document.Part<Pages>().At(page);
         document.Part<Recoloring>().Convert(converted, std::make_unique<ColorRules>(document, *record));
       });
}
