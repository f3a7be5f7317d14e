/*
 * Connects the layer functions that callers use to the code that works on groups, memberships,
 * contexts and configurations. FillLayerSlots puts a lambda into each slot; these turn handles
 * into dictionaries or a ContextOf, check the arguments and pass the work on. Lists go both ways
 * as blocks ended by a null handle or Atom::None, without a count. States of a context live only
 * in LayerContexts, whereas changes to groups and configurations are written into the document's
 * objects. LayersToInherit brings layers along when a document passes its parts on to an heir.
 */
#include "engine/api/raruziv_layers.h"
#include "engine/base/memory.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/handles.h"
#include "engine/objects/import.h"
#include "engine/structure/layer_parts.h"
#include "engine/structure/layers.h"

namespace {

// In the order of the codes.
Atom const kBaseStates[] = {Names::ON, Names::OFF, Names::Unchanged};

// A block for the caller, ended by the last value.
template <class Value>
Value* HandOutList(std::vector<Value> values, Value last) {
  // The end mark is part of the block: three handles take up four values, and an empty list still
  // gives a block with the mark alone.
  values.push_back(last);
  // Copies the raw bytes, so Value must be a type that can be copied that way, as handles and
  // atoms are.
  return reinterpret_cast<Value*>(
      CopyToBlock({reinterpret_cast<char const*>(values.data()), values.size() * sizeof(Value)}, 0));
}

// Null means that there is no entry at all; an empty array gives a list with only its end mark, so
// callers can tell the two apart.
CoreOCG* HandOutGroups(QorObj entry) {
  if (IsNull(entry)) return nullptr;
  std::vector<CoreOCG> handles;
  // GroupsIn names each group once, so the list may be shorter than the array in the file.
  for (QorObj const group : GroupsIn(entry)) handles.push_back(HandleOf<CoreOCG>(OriginalLayer(group)));
  return HandOutList(std::move(handles), CoreOCG());
}

// "Intent" is a name or an array of names.
Atom* HandOutIntents(QorObj owner) {
  // Reports only what is written: a missing entry gives an empty list here, although HasEffect
  // takes it as View.
  QorObj const entry = GetEntry(owner, Names::Intent);
  std::vector<Atom> intents;
  if (TypeOf(entry) == ObjectType::Name) intents.push_back(KeepAtom(GetName(entry)));
  for (int32_t i = 0; i < CountItems(entry); i++) intents.push_back(KeepAtom(GetName(GetItem(entry, i))));
  return HandOutList(std::move(intents), Atom::None);
}

void SetIntents(QorObj owner, Atom const* intents) {
  if (!intents) Fail(EngineError::BadArgument);
  QorObj const array = NewArray({});
  for (; *intents != Atom::None; intents++) Append(array, NewName({}, *intents));
  int32_t const count = CountItems(array);
  // Two or more names are stored as an array, a single one as a plain name. Both forms are read
  // back by HandOutIntents.
  PutEntry(owner, Names::Intent, count > 1 ? array : GetItem(array, 0));
}

void FillGroupSlots() {
  Fill(RARuziv::GetGroups,
       [](CoreDoc doc) { return HandOutGroups(GetEntry(LayerProperties(Document::Of(doc)), Names::OCGs)); });
  Fill(RARuziv::CreateGroup,
       [](CoreDoc doc, CoreTextHandle name) { return HandleOf<CoreOCG>(NewLayer(Document::Of(doc), TextOf(name))); });
  Fill(RARuziv::DestroyGroup, [](CoreOCG group) { DestroyGroup(DictionaryOf(group)); });
  Fill(RARuziv::ReplaceGroup, [](CoreOCG group, CoreOCG by) { ReplaceGroup(DictionaryOf(group), DictionaryOf(by)); });
  Fill(RARuziv::GetGroupObject, [](CoreOCG group) { return FindDictionary(group); });
  Fill(RARuziv::GetGroupFromObject, [](QorObj object) { return HandleOf<CoreOCG>(DictionaryOf(object)); });
  Fill(RARuziv::GetGroupName, [](CoreOCG group) { return HandOut(GetText(DictionaryOf(group), Names::Name)); });
  Fill(RARuziv::SetGroupName,
       [](CoreOCG group, CoreTextHandle name) { PutText(DictionaryOf(group), Names::Name, TextOf(name)); });
  Fill(RARuziv::GetGroupIntents, [](CoreOCG group) { return HandOutIntents(DictionaryOf(group)); });
  Fill(RARuziv::SetGroupIntents, [](CoreOCG group, Atom const* intents) { SetIntents(DictionaryOf(group), intents); });

  Fill(RARuziv::CreateMembership, [](CoreDoc doc, CoreOCG const* groups, VisibilityPolicy policy, QorObj expression) {
    return HandleOf<CoreOCMD>(CreateMembership(Document::Of(doc), groups, policy, expression));
  });
  Fill(RARuziv::GetMembershipObject, [](CoreOCMD membership) { return FindDictionary(membership); });
  // A plain group passed as a membership gives a list of just itself, because GroupsOfMembership
  // returns the mark then.
  Fill(RARuziv::GetMembershipGroups,
       [](CoreOCMD membership) { return HandOutGroups(GroupsOfMembership(DictionaryOf(membership))); });
  Fill(RARuziv::GetMembershipPolicy, [](CoreOCMD membership) { return PolicyOf(DictionaryOf(membership)); });
  Fill(RARuziv::GetMembershipExpression, [](CoreOCMD membership, QorObj* expression) {
    QorObj const found = GetEntry(DictionaryOf(membership), Names::VE);
    if (!expression) Fail(EngineError::BadArgument);
    // Whatever is not an array counts as no expression, just as it does for drawing. The caller's
    // variable keeps its value then.
    if (!IsArray(found)) return Bool16(0);
    *expression = found;
    return Bool16(1);
  });
}

void FillContextSlots() {
  Fill(RARuziv::GetDocumentContext, [](CoreDoc doc) { return Document::Of(doc).Part<LayerContexts>().Own(); });
  Fill(RARuziv::CreateContext, [](CoreDoc doc) {
    Document& document = Document::Of(doc);
    LayerContexts& layers = document.Part<LayerContexts>();
    LayerContext context;
    for (QorObj const group : GroupsIn(GetEntry(LayerProperties(document), Names::OCGs))) {
      // An empty context has no states of its own, so this asks what the default configuration
      // says now. The new context stores the answers and no longer follows later changes of the
      // configuration for these groups.
      context.states[group.value] = layers.IsOn({}, group);
    }
    return layers.Add(std::move(context));
  });
  Fill(RARuziv::CopyContext, [](CoreOCContext handle) {
    ContextOf const source(handle);
    // Takes over states and draw mode. The anchor is copied too, but Add replaces it by a new one,
    // so that the copy gets a handle of its own.
    return source.layers.Add(LayerContext(source.context));
  });
  Fill(RARuziv::DestroyContext, [](CoreOCContext handle) {
    QorObj const anchor{{handle.value}};
    // A handle that no longer leads to an array, such as one whose document is closed, is ignored
    // here, where ContextOf would raise BadArgument.
    if (IsArray(anchor)) Document::Of(anchor).Part<LayerContexts>().Remove(handle);
  });
  Fill(RARuziv::GetContextDocument, [](CoreOCContext handle) { return ContextOf(handle).document.Handle(); });
  Fill(RARuziv::GetGroupState,
       [](CoreOCG group, CoreOCContext handle) { return Bool16(ContextOf(handle).IsOn(group)); });
  Fill(RARuziv::SetGroupState, [](CoreOCG group, CoreOCContext handle, Bool16 on) {
    ContextOf const context(handle);
    // Although the ContextOf is const, its context is a reference to the stored one, so this
    // changes what later calls see. Group raises BadArgument for a group of another document
    // before anything is stored.
    context.context.states[context.Group(group).value] = on != 0;
  });
  Fill(RARuziv::GetGroupStates, [](CoreOCContext handle, CoreOCG const* groups, Bool16* states) {
    if (!groups || !states) Fail(EngineError::BadArgument);
    ContextOf context(handle);
    // The null handle at the end of the groups stops the loop; the caller's array needs room for
    // one state per group before it.
    for (; *groups; groups++) *states++ = context.IsOn(*groups);
  });
  Fill(RARuziv::SetGroupStates, [](CoreOCContext handle, CoreOCG const* groups, Bool16 const* states) {
    if (!groups || !states) Fail(EngineError::BadArgument);
    ContextOf const context(handle);
    // Collects the changes in a copy: if a later group turns out to belong to another document,
    // Group raises and the context keeps all its old states. Where a group is named twice, its
    // last state wins.
    std::unordered_map<uint64_t, bool> changed = context.context.states;
    for (; *groups; groups++) changed[context.Group(*groups).value] = *states++ != 0;
    context.context.states = std::move(changed);
  });
  Fill(RARuziv::GetDrawMode, [](CoreOCContext handle) { return ContextOf(handle).context.mode; });
  Fill(RARuziv::SetDrawMode, [](CoreOCContext handle, DrawOptionalContent mode) {
    // Compares by the order of the enumeration, in which ShowNone must stay the last valid mode.
    if (mode > DrawOptionalContent::ShowNone) Fail(EngineError::BadArgument);
    ContextOf(handle).context.mode = mode;
  });
}

void FillConfigurationSlots() {
  Fill(RARuziv::GetDefaultConfiguration, [](CoreDoc doc) {
    Document& document = Document::Of(doc);
    QorObj const found = LayerProperties(document);
    // Only a document that has groups gets its layer properties completed. Otherwise, merely
    // asking for the configuration would add them to a document without layers.
    bool const hasLayers = !GroupsIn(GetEntry(found, Names::OCGs)).empty();
    QorObj const properties = hasLayers ? NeedLayerProperties(document) : found;
    return HandleOf<CoreOCConfig>(FindDictionary(GetEntry(properties, Names::D)));
  });
  Fill(RARuziv::EnumConfigurations, [](CoreDoc doc, CoreConfigProc procedure, void* data) {
    if (!procedure) Fail(EngineError::BadArgument);
    // The list is made before the first call and starts with the default configuration. A
    // procedure that returns zero ends the enumeration.
    for (QorObj const configuration : LayerConfigurations(Document::Of(doc))) {
      if (!procedure(HandleOf<CoreOCConfig>(configuration), data)) return;
    }
  });
  Fill(RARuziv::CreateConfiguration, [](CoreDoc doc) {
    Document& document = Document::Of(doc);
    QorDoc const store = document.Store().Handle();
    QorObj const configuration = NewDictionary(store, Indirect::Yes);
    // The configuration is an indirect object of its own, and the array Configs lists it. It
    // starts out as an empty dictionary and does not replace the default one.
    Append(NeedArray(store, NeedLayerProperties(document), Names::Configs), configuration);
    return HandleOf<CoreOCConfig>(configuration);
  });
  Fill(RARuziv::GetConfigurationObject, [](CoreOCConfig configuration) { return FindDictionary(configuration); });
  Fill(RARuziv::GetConfigurationName, [](CoreOCConfig configuration) {
    QorObj const owner = DictionaryOf(configuration);
    // Null tells a configuration without a name from one whose name is empty.
    return HasEntry(owner, Names::Name) ? HandOut(GetText(owner, Names::Name)) : nullptr;
  });
  Fill(RARuziv::SetConfigurationName, [](CoreOCConfig configuration, CoreTextHandle name) {
    PutText(DictionaryOf(configuration), Names::Name, TextOf(name));
  });
  Fill(RARuziv::GetConfigurationIntents,
       [](CoreOCConfig configuration) { return HandOutIntents(DictionaryOf(configuration)); });
  Fill(RARuziv::SetConfigurationIntents,
       [](CoreOCConfig configuration, Atom const* intents) { SetIntents(DictionaryOf(configuration), intents); });
  Fill(RARuziv::GetConfigurationState, [](CoreOCConfig handle, BaseState* baseState, CoreOCG** on, CoreOCG** off) {
    if (!baseState || !on || !off) Fail(EngineError::BadArgument);
    QorObj const configuration = DictionaryOf(handle);
    *baseState = CodeOf(kBaseStates, GetName(GetEntry(configuration, Names::BaseState)), BaseState::On);
    *on = HandOutGroups(GetEntry(configuration, Names::ON));
    *off = HandOutGroups(GetEntry(configuration, Names::OFF));
  });
  Fill(RARuziv::SetConfigurationState,
       [](CoreOCConfig handle, BaseState baseState, CoreOCG const* on, CoreOCG const* off) {
         QorObj const configuration = DictionaryOf(handle);
         // Must come before the value is used as an index into kBaseStates, whose order is that of
         // the codes.
         if (baseState > BaseState::Unchanged) Fail(EngineError::BadArgument);
         Document& document = Document::Of(configuration);
         // Both arrays are built before the first entry is written, so a list that is refused
         // leaves the configuration as it was.
         QorObj const newOn = NewGroupArray(document, on), newOff = NewGroupArray(document, off);
         // Has to be read before the entries are replaced, as the comparison at the end needs the
         // old state of each group.
         ListedStates const before(configuration);
         PutEntry(configuration, Names::BaseState, NewName({}, kBaseStates[static_cast<size_t>(baseState)]));
         PutEntry(configuration, Names::ON, newOn);
         PutEntry(configuration, Names::OFF, newOff);
         // Otherwise viewers go by what many groups say themselves, and by no list.
         if (configuration != GetEntry(LayerProperties(document), Names::D)) return;
         ListedStates const now(configuration);
         for (QorObj const group : GroupsIn(GetEntry(LayerProperties(document), Names::OCGs))) {
           // Works on differences only: a group that was off and is on now gets FollowSwitch with
           // true, while one that ends up as it was keeps what it says itself, even if it has
           // moved between the lists.
           if (now.IsOn(group) != before.IsOn(group)) FollowSwitch(group, now.IsOn(group));
         }
       });
  Fill(RARuziv::GetConfigurationOrder, [](CoreOCConfig handle, QorObj* order) {
    if (!order) Fail(EngineError::BadArgument);
    // The array is part of the configuration and not a copy, so what the caller changes in it
    // changes the order in the document.
    QorObj const configuration = DictionaryOf(handle);
    *order = NeedArray(GetStore(configuration), configuration, Names::Order);
  });
}

struct LayersToInherit : DocumentPart {
  explicit LayersToInherit(Document& document) : document_(document) {}
  Bequest Bequeath() override {
    // Captures the document itself and not this part, so the function can outlive the part but
    // must run while the document still exists.
    return [&document = document_](Document& heir) { AddCopiedLayers(document, heir); };
  }

 private:
  Document& document_;
};

}  // namespace

void FillLayerSlots() {
  // Comes with the slots, so that documents carry the part by the time one of them has layers to
  // pass on.
  Document::GiveEach<LayersToInherit>();
  FillGroupSlots();
  FillContextSlots();
  FillConfigurationSlots();
}
