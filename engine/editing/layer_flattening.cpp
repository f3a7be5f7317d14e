/*
 * Makes permanent what a layer context shows: hidden content goes, and so do the layer marks of
 * what stays. For pages, LayerFilter goes through their content, replaces or drops ranges of
 * operators and collects what was lost, after which tags, annotations and old previews are cleared
 * to match. For element lists, ElementFlattening first works out all changed streams and only then
 * edits the lists. Both rewrite a second time, dropping unused resources, once the first time has
 * found something hidden.
 */
#include "engine/editing/layer_flattening.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/content/dropped_content.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/editing/operator_filter.h"
#include "engine/objects/object.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/layers.h"
#include "engine/structure/shared_annotations.h"
#include "engine/structure/tag_reader.h"
#include "engine/structure/tag_removal.h"

namespace {

// ---- The filter -----------------------------------------------------------------------------------------------------

class LayerFilter : public OperatorFilter {
 public:
  LayerFilter(Document& document, CoreOCContext context, bool dropsUnused)
      : OperatorFilter(document, context), context_(context), dropsUnused_(dropsUnused) {}

  bool HasHidden() const { return hasHidden_; }

  // What tags tell of and nobody sees any more.
  LostContent Lost() const {
    LostContent lost{lostMarks_, {}};
    // Starting from what was shown somewhere keeps an object that is hidden in one place and seen
    // in another from counting as lost.
    std::unordered_set<uint64_t> seen = shown_;
    auto const add = [&](QorObj object) {
      if (object && seen.insert(object.value).second) lost.objects.push_back(object);
    };
    for (QorObj const object : hiddenObjects_) {
      add(object);
      QorObj const resources = GetEntry(object, Names::Resources);
      // Hidden forms are not entered by the filter, so the forms nested in them have to be found
      // through their resources.
      ForEachForm(resources, resources, [&](QorObj form, QorObj) { add(form); });
    }
    return lost;
  }

  std::vector<QorObj> const& HiddenAnnotations() const { return hiddenAnnotations_; }

 private:
  // Marks in content without a way back of its own are those of what shows it.
  void BeginContent(ContentKind, GraphicState const&) override {
    bool const isOwner = owners_.empty() || HasEntry(ContentObject(), Names::StructParents);
    // One owner is pushed for each content, its own or the one around it, so EndContent can pop
    // without looking.
    owners_.push_back(isOwner ? ContentObject() : owners_.back());
  }
  void EndContent() override { owners_.pop_back(); }

  void BeginMarkedContent(MarkedContent const& marked) override {
    bool const isLayer = marked.tag == Names::OC;
    marks_.push_back({isLayer, owners_.back(), marked.Number()});
    // Whatever is marked inside a hidden stretch is lost from the start, as nothing in it can be
    // noted as rest.
    if (hidden_) marks_.back().hasLost = true;
    if (!isLayer || hidden_) return;
    // The opening operator of a layer goes even if the layer is shown. EndMarkedContent drops the
    // closing one.
    Drop(marked.range);
    if (marked.isShown) return;
    hasHidden_ = true;
    NoteLoss();
    hidden_.emplace(marked.range.begin, isInPath_);
    BeginGap();
    // Taken after the push, so the mark that brings the stack back to this size is the one that
    // ends the hidden stretch, however many are nested in it.
    hiddenMark_ = marks_.size();
  }

  void EndMarkedContent(Range range) override {
    // Has to be worked out before the pop, which changes the size it compares.
    bool const endsHidden = hidden_ && marks_.size() == hiddenMark_;
    Mark const mark = marks_.back();
    marks_.pop_back();
    if (!marks_.empty()) {
      // Losses and rests pass outward, so a tagged mark around several layers learns what became
      // of all of them.
      marks_.back().hasLost |= mark.hasLost;
      marks_.back().hasRest |= mark.hasRest;
    }
    // A number is lost only if nothing of it remains. A mark with one hidden picture and one
    // visible line stays in use.
    if (mark.number >= 0 && mark.hasLost && !mark.hasRest) lostMarks_.emplace_back(mark.owner, mark.number);
    if (endsHidden) {
      Replace({hidden_->Begin(), range.end}, hidden_->Rest());
      hidden_.reset();
      EndGap();
    } else if (mark.isLayer && !hidden_) {
      // Within a hidden stretch this is not needed, since the whole range is replaced at its end.
      Drop(range);
    }
  }

  void TakeCutPath(CutPath const&) override {}  // no path changes
  void TakePath(PaintedPath const&) override { NoteRest(); }
  void TakeShading(PaintedShading const&) override { NoteRest(); }

  void TakeText(ShownText const& text) override {
    if (hidden_) DropLetters(text, [](FontCode, Matrix const&, Point) { return true; });
    NoteRest();
  }

  void TakeImage(ShownImage const& image) override {
    QorObj const mark = GetEntry(image.stream, Names::OC);
    // Inside a hidden stretch the operator goes with the stretch, so only a picture hidden by its
    // own mark is dropped here.
    if (!Shows(image.stream)) return hidden_ ? void() : Drop(image.range);
    NoteRest();
    if (IsNull(mark)) return;
    // Kept by stream, so a picture shown many times gets one copy without OC. The original is left
    // for whatever else uses it.
    QorObj& unmarked = unmarkedImages_[image.stream.value];
    if (!unmarked) {
      unmarked = Copy(image.stream, document_.Store().Handle(), Indirect::Yes);
      RemoveEntry(unmarked, Names::OC);
      MoveTags(image.stream, unmarked);
    }
    Replace(image.range, NameOf(ResourceKind::XObject, unmarked) + " Do");
  }

  bool BeginForm(PlacedForm const& form) override {
    if (!Shows(form.stream)) {
      if (!hidden_) Drop(form.range);
      return false;
    }
    // The base class decides whether the form's content is walked. If not, the form still counts
    // as seen, and its marks must know that.
    bool const follows = OperatorFilter::BeginForm(form);
    if (!follows) NoteRest();  // it is known what it becomes
    if (follows && HasEntry(form.stream, Names::OC)) DropEntry(Names::OC);
    return follows;
  }

  void TakeOperator(Operator const& op) override {
    // What the operator uses is rewritten here and now, and is no part of what is hidden around it.
    std::optional<DroppedContent> hidden = std::exchange(hidden_, std::nullopt);
    if (hidden) {
      std::optional<std::string> const text = Rewritten(op);
      hidden->Take(op, text ? *text : Spell(op));
    } else {
      OperatorFilter::TakeOperator(op);
    }
    hidden_ = std::move(hidden);
    // Set after each operator, so a layer that begins next knows whether it starts in the middle
    // of a path.
    isInPath_ = op.info.Does(OperatorInfo::kBuildsPath | OperatorInfo::kClips);
  }

  void TakeAnnotation(QorObj annotation) override {
    QorObj const mark = GetEntry(annotation, Names::OC);
    if (!IsVisible(mark)) return hiddenAnnotations_.push_back(annotation);
    if (!IsNull(mark)) PutLater(annotation, Names::OC, {});
    OperatorFilter::TakeAnnotation(annotation);
  }

  bool DropsUnused() const override { return dropsUnused_; }

  // Of a form or picture, whether it is seen here.
  bool Shows(QorObj object) {
    // Inside a hidden stretch nothing shows, whatever its own mark says.
    if (!hidden_ && IsVisible(GetEntry(object, Names::OC))) {
      shown_.insert(object.value);
      return true;
    }
    hiddenObjects_.push_back(object);
    NoteLoss();
    return false;
  }

  void NoteLoss() {
    if (!marks_.empty()) marks_.back().hasLost = true;
  }
  void NoteRest() {
    if (!hidden_ && !marks_.empty()) marks_.back().hasRest = true;
  }

  bool IsVisible(QorObj mark) {
    bool const isVisible = IsNull(mark) || IsShown(mark, context_);
    hasHidden_ = hasHidden_ || !isVisible;
    return isVisible;
  }

  CoreOCContext const context_;
  bool const dropsUnused_;
  bool hasHidden_ = false;
  std::vector<QorObj> hiddenAnnotations_;
  std::unordered_map<uint64_t, QorObj> unmarkedImages_;

  struct Mark {
    bool isLayer;
    QorObj owner;  // the page or form
    int32_t number;
    bool hasLost = false, hasRest = false;
  };
  std::vector<QorObj> owners_;  // of marks, from the page on
  std::vector<Mark> marks_;
  std::vector<std::pair<QorObj, int32_t>> lostMarks_;
  std::vector<QorObj> hiddenObjects_;
  std::unordered_set<uint64_t> shown_;  // somewhere, as hidden ones may be
  std::optional<DroppedContent> hidden_;
  size_t hiddenMark_ = 0;  // how many marks there were with its own
  bool isInPath_ = false;
};

void RemoveAnnotations(Document& document, std::vector<QorObj> const& pages, std::vector<QorObj> const& annotations) {
  if (annotations.empty()) return;
  SharedAnnotations& shared = document.Part<SharedAnnotations>();
  std::unordered_set<uint64_t> hidden;
  std::vector<QorObj> gone, widgets;
  auto const take = [&](QorObj one) {
    // The insert both skips repeats and records the annotation as hidden. One that a page outside
    // the given ones also has is taken off these pages below, but is neither untagged nor
    // destroyed.
    if (!IsDictionary(one) || !hidden.insert(one.value).second || shared.OtherPage(one, pages)) return;
    gone.push_back(one);
    if (GetName(GetEntry(one, Names::Subtype)) == Names::Widget) widgets.push_back(one);
  };
  for (QorObj const annotation : annotations) {
    take(annotation);
    take(GetEntry(annotation, Names::Popup));
  }
  for (QorObj const page : pages) {  // popups may be the only ones that say whose they are
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj one) {
      bool const isPopup = GetName(GetEntry(one, Names::Subtype)) == Names::Popup;
      if (isPopup && hidden.count(GetEntry(one, Names::Parent).value)) take(one);
      return true;
    });
  }
  RemoveWidgets(document, widgets);
  for (QorObj const page : pages) {
    // Pages without annotations are passed over before OwnAnnotations is asked for a list.
    if (!CountItems(GetEntry(page, Names::Annots))) continue;
    QorObj const list = OwnAnnotations(page);
    // Backward, so that removing an item does not shift those still to be looked at.
    for (int32_t i = CountItems(list); i-- > 0;) {
      if (hidden.count(GetItem(list, i).value)) RemoveItem(list, i);
    }
  }
  RemoveAnnotationTags(document, gone);
  // Last, since form fields, page lists and tags may refer to the annotations until the steps
  // above are done.
  for (QorObj const annotation : gone) Destroy(annotation);
}

// Small pictures of the pages, and what programs keep of them for themselves.
void RemoveOldLooks(std::vector<QorObj> const& pages) {
  for (QorObj const page : pages) {
    for (Atom const key : {Names::Thumb, Names::PieceInfo}) RemoveEntry(page, key);
  }
}

// All pages have resources of their own now. What they inherited may still have what was hidden.
void RemoveInheritedResources(std::vector<QorObj> const& pages) {
  std::unordered_set<uint64_t> seen;
  for (QorObj const page : pages) {
    // Stops at a node already seen, as its ancestors have been dealt with. This also ends the walk
    // if parents form a circle.
    for (QorObj node = GetEntry(page, Names::Parent); IsDictionary(node) && seen.insert(node.value).second;
         node = GetEntry(node, Names::Parent)) {
      RemoveEntry(node, Names::Resources);
    }
  }
}

// ---- Elements -------------------------------------------------------------------------------------------------------

class ElementFlattening {
 public:
  explicit ElementFlattening(CoreOCContext context) : context_(context) {}

  // All that can fail, before anything changes.
  void Prepare(ElementList const& list) {
    for (Ref<Element> const& element : list.elements) {
      // Apply removes hidden elements whole, so no stream is worked out for them.
      if (!IsVisible(*element)) continue;
      if (auto const* const container = dynamic_cast<ContainerElement const*>(element.Get())) {
        Prepare(*container->content);
      } else if (auto const* const form = dynamic_cast<FormElement const*>(element.Get())) {
        if (form->Type() == ElementType::Form) Rewrite(form->stream, form->resources);
      } else if (auto const* const image = dynamic_cast<ImageElement const*>(element.Get())) {
        if (!IsNull(image->Membership())) Rewrite(image->stream, {});
      }
    }
  }

  void Apply(ElementList& list) {
    TwoEndedVector<Ref<Element>> kept;
    for (Ref<Element> const& element : list.elements) {
      if (!IsVisible(*element)) continue;
      auto* const container = dynamic_cast<ContainerElement*>(element.Get());
      if (container) {
        Apply(*container->content);
        // A layer without a clip is dissolved and its elements move up in its place. One with a
        // clip must stay, as the clip still shapes its content, and only loses its membership.
        if (container->IsLayer() && !container->clip) {
          for (Ref<Element> const& inner : container->content->elements) kept.push_back(inner);
          continue;
        }
        if (!IsNull(container->Membership())) container->SetMembership({});
      } else if (auto* const form = dynamic_cast<FormElement*>(element.Get())) {
        Replace(*form, form->stream, form->resources);
      } else if (auto* const image = dynamic_cast<ImageElement*>(element.Get())) {
        Replace(*image, image->stream, {});
      }
      kept.push_back(element);
    }
    // An unchanged list keeps its lastEdit, so it does not look edited.
    if (kept == list.elements) return;
    list.elements = std::move(kept);
    list.lastEdit = NewEdit();
  }

 private:
  bool IsVisible(Element const& element) const {
    QorObj const mark = element.Membership();
    return IsNull(mark) || IsShown(mark, context_);
  }

  void Rewrite(QorObj stream, QorObj resources) {
    if (IsNull(stream)) return;  // gone with its document
    // The resources are part of the key because a form may use names from those around it and so
    // come out differently in another place.
    QorObj& changed = streams_[{stream.value, resources.value}];
    if (!changed) changed = Rewritten(Document::Of(stream), stream, resources);
  }

  QorObj Rewritten(Document& document, QorObj stream, QorObj resources) const {
    document.Settle(Purpose::Reading);
    Undo undo{document.Store()};
    QorObj changed;
    if (GetName(GetEntry(stream, Names::Subtype)) == Names::Image) {
      changed = Copy(stream, document.Store().Handle(), Indirect::Yes);
      RemoveEntry(changed, Names::OC);
    } else {
      LayerFilter filter(document, context_, false);
      changed = filter.RewriteForm(stream, resources);
      // Starts again from the original stream, this time leaving out unused resources, which may
      // be the hidden ones.
      if (filter.HasHidden()) changed = LayerFilter(document, context_, true).RewriteForm(stream, resources);
    }
    // Reached only if all went well. An error before this line leaves the undoing in force.
    undo.IsDone();
    return changed;
  }

  void Replace(Element& element, LastingObject& stream, QorObj resources) {
    auto const found = streams_.find({stream.Get().value, resources.value});
    if (found == streams_.end() || found->second == stream.Get()) return;
    stream = found->second;
    element.NoteEdit();
  }

  CoreOCContext const context_;
  std::map<std::pair<uint64_t, uint64_t>, QorObj> streams_;  // what they become, by themselves and resources around
};

}  // namespace

void FlattenLayers(ElementList& content, CoreOCContext context) {
  ElementFlattening flattening(context);
  // Prepare must come first, since Apply only looks up the streams it has stored.
  flattening.Prepare(content);
  flattening.Apply(content);
}

void FlattenLayers(Document& document, std::vector<QorObj> const& pages, CoreOCContext context) {
  CheckContext(document, context);
  for (bool const dropsUnused : {false, true}) {
    LayerFilter filter(document, context, dropsUnused);
    filter.Rewrite(pages);
    // Resources that no page names may be what is hidden on another one.
    if (filter.HasHidden() && !dropsUnused) continue;
    RemoveTags(document, pages, filter.Lost());
    filter.Apply();
    RemoveAnnotations(document, pages, filter.HiddenAnnotations());
    if (filter.HasHidden()) RemoveOldLooks(pages);
    bool const areAll = pages.size() == static_cast<size_t>(document.Part<Pages>().Count());
    // Only when all pages were rewritten, as any other page may still inherit these resources.
    if (dropsUnused && areAll) RemoveInheritedResources(pages);
    return;
  }
}
