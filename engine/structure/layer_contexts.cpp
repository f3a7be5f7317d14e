// Contexts, which say what layers are on.
#include <algorithm>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/structure/layer_parts.h"
#include "engine/structure/layers.h"

namespace {

// Gives at least one name: an array gives its items, a plain name itself, and an empty array or a
// missing entry counts as View.
std::vector<Atom> IntentsOf(QorObj owner) {
  QorObj const entry = GetEntry(owner, Names::Intent);
  std::vector<Atom> intents;
  for (int32_t i = 0; i < CountItems(entry); i++) intents.push_back(GetName(GetItem(entry, i)));
  if (intents.empty()) intents.push_back(TypeOf(entry) == ObjectType::Name ? GetName(entry) : Names::View);
  return intents;
}

// The handle of a context is that of its anchor array, so anything else is refused before its
// document is looked up.
Document& DocumentOf(QorObj anchor) {
  if (!IsArray(anchor)) Fail(EngineError::BadArgument);
  return Document::Of(anchor);
}

}  // namespace

// One common intent is enough. All counts only on the side of the configuration: a group that
// lists All gets no special treatment.
bool HasEffect(QorObj configuration, QorObj group) {
  std::vector<Atom> const own = IntentsOf(group), wanted = IntentsOf(configuration);
  return std::any_of(wanted.begin(), wanted.end(), [&](Atom intent) {
    return intent == Names::All || std::find(own.begin(), own.end(), intent) != own.end();
  });
}

void GiveEffect(QorObj configuration, QorObj group) {
  if (HasEffect(configuration, group)) return;
  std::vector<Atom> intents = IntentsOf(group);
  // The old intents are written out too, as View would no longer be implied once there is an
  // entry: a group without one becomes [View, Design] for a configuration whose first intent is
  // Design.
  intents.push_back(IntentsOf(configuration).front());
  QorObj const entry = NewArray(GetStore(group));
  for (Atom const intent : intents) Append(entry, NewName({}, intent));
  PutEntry(group, Names::Intent, entry);
}

CoreOCContext LayerContexts::Own() {
  // Made at the first request and without states, so that IsOn goes by the default configuration
  // until someone sets a group here.
  if (!own_) own_ = Add({});
  return own_;
}

// The handle of a context is that of an array that lies nowhere, so that it goes stale with the document.
CoreOCContext LayerContexts::Add(LayerContext context) {
  QorObj const handle = NewArray(document_.Store().Handle());
  context.anchor = handle;
  contexts_[handle.value] = std::move(context);
  return HandleOf<CoreOCContext>(handle);
}

LayerContext& LayerContexts::Find(CoreOCContext handle) {
  auto const found = contexts_.find(handle.value);
  if (found == contexts_.end()) Fail(EngineError::BadArgument);
  return found->second;
}

void LayerContexts::Remove(CoreOCContext handle) {
  // The document's own context stays for as long as these contexts do. Destroy runs only for a
  // handle that was registered here, and so once for each.
  if (handle != own_ && contexts_.erase(handle.value)) Destroy({{handle.value}});
}

// The first that knows decides: a state set in the context, then what an automatic group says for
// View, then the lists of the default configuration. Refresh is needed only for the last two.
bool LayerContexts::IsOn(LayerContext const& context, QorObj group) {
  auto const found = context.states.find(group.value);
  if (found != context.states.end()) return found->second;
  Refresh();
  if (automatic_.count(group.value)) {
    if (std::optional<bool> const isOn = AutomaticState(group, Names::View)) return *isOn;
  }
  return listed_.IsOn(group);
}

void LayerContexts::Refresh() {
  if (!watch_.HasChanged()) return;
  // Starts afresh, so that lists of an earlier configuration are no longer watched. The catalog
  // and the properties are watched as well, because replacing an entry there can bring in another
  // configuration without any change to the old one.
  watch_ = ObjectWatch(document_.Store());
  QorObj const properties = LayerProperties(document_), configuration = GetEntry(properties, Names::D);
  for (QorObj const object : {document_.Store().Catalog(), properties, configuration}) watch_.Add(object);
  for (Atom const key : {Names::ON, Names::OFF}) watch_.Add(GetEntry(configuration, key));
  listed_ = ListedStates(configuration);
  automatic_.clear();
  for (QorObj const group : AutomaticGroups(configuration, Names::View, &watch_)) automatic_.insert(group.value);
  // Comes last, when AutomaticGroups has added its lists to the watch too.
  watch_.Accept();
}

// The members are set in the order of their declaration, and each initialiser uses the one before
// it. The context is a reference into the map: adding other contexts leaves it valid, removing
// this one does not.
ContextOf::ContextOf(CoreOCContext handle)
    : document(DocumentOf({{handle.value}})), layers(document.Part<LayerContexts>()), context(layers.Find(handle)) {}

QorObj ContextOf::Group(CoreOCG handle) const {
  QorObj const group = DictionaryOf(handle);
  NeedSame(Document::Of(group));
  return group;
}

void ContextOf::NeedSame(Document const& other) const {
  if (&other == &document) return;
  Fail(EngineError::BadArgument, "The states of layers are those of another document.");
}

void CheckContext(Document const& document, CoreOCContext context) {
  if (context) ContextOf(context).NeedSame(document);
}

PrintingContext::PrintingContext(Document& document, CoreOCContext context, bool appliesPrintStates)
    : document_(document.Handle()) {
  LayerContexts& layers = document.Part<LayerContexts>();
  if (!context) context = layers.Own();
  // Works on a copy, so that the changes below never reach the context that the caller goes on
  // using.
  LayerContext copy(layers.Find(context));
  QorObj const configuration = GetEntry(LayerProperties(document), Names::D);
  if (appliesPrintStates) {
    for (QorObj const group : AutomaticGroups(configuration, Names::Print)) {
      // Overwrites even a state that was set in the context; groups that say nothing of printing
      // keep theirs.
      if (auto const isOn = AutomaticState(group, Names::Print)) copy.states[group.value] = *isOn;
    }
  } else if (context == layers.Own()) {
    ListedStates const listed(configuration);
    for (QorObj const group : AutomaticGroups(configuration, Names::View)) {
      // Without this, IsOn would let these groups follow what they say for View. The lists decide
      // instead, but emplace keeps a state that was set explicitly.
      copy.states.emplace(group.value, listed.IsOn(group));
    }
  }
  context_ = layers.Add(std::move(copy));
}

PrintingContext::~PrintingContext() {
  // The document may have been closed in the meantime, and its contexts with it; hence the handle
  // instead of a reference.
  if (Document* const document = Document::Find(document_)) document->Part<LayerContexts>().Remove(context_);
}

// Stores the resulting state of each group, not just those set explicitly, so that the copy shows
// the same even if its own configuration says otherwise. A null context stands for the original's
// own.
void TakeLayerStates(Document& copy, Document& original, CoreOCContext context) {
  LayerContexts &from = original.Part<LayerContexts>(), &to = copy.Part<LayerContexts>();
  LayerContext const& shown = from.Find(context ? context : from.Own());
  LayerContext& own = to.Find(to.Own());
  own.mode = shown.mode;
  QorObj const groups = GetEntry(LayerProperties(original), Names::OCGs);
  QorObj const copies = GetEntry(LayerProperties(copy), Names::OCGs);
  for (int32_t i = 0; i < CountItems(groups); i++) {
    // Groups are paired by their index, which needs both lists in the same order.
    own.states[GetItem(copies, i).value] = from.IsOn(shown, GetItem(groups, i));
  }
}
