#include "engine/structure/layers.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/api/raruziv_layers.h"
#include "engine/base/memory.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/handles.h"
#include "engine/objects/held_object.h"
#include "engine/objects/import.h"
#include "engine/objects/users.h"
#include "engine/objects/watch.h"

namespace {

// In the order of the codes.
Atom const kPolicies[] = {Names::AllOn, Names::AnyOn, Names::AnyOff, Names::AllOff};
Atom const kBaseStates[] = {Names::ON, Names::OFF, Names::Unchanged};

// The index of a name, or another one for a name that is missing or unknown.
template <class Code, size_t count>
Code CodeOf(Atom const (&names)[count], Atom name, Code otherwise) {
  auto const found = std::find(names, names + count, name);
  return found == names + count ? otherwise : static_cast<Code>(found - names);
}

// ---- Lists ----------------------------------------------------------------------------------------------------------

// The groups of an entry that is one of them or an array, each once.
std::vector<QorObj> GroupsIn(QorObj entry) {
  if (IsDictionary(entry)) return {entry};
  std::vector<QorObj> groups;
  std::unordered_set<uint64_t> seen;
  int32_t const count = CountItems(entry);
  for (int32_t i = 0; i < count; i++) {
    QorObj const item = GetItem(entry, i);
    if (IsGoodDictionary(item) && seen.insert(item.value).second) groups.push_back(item);
  }
  return groups;
}

// A block for the caller, ended by the last value.
template <class Value>
Value* HandOutList(std::vector<Value> values, Value last) {
  values.push_back(last);
  return reinterpret_cast<Value*>(
      CopyToBlock({reinterpret_cast<char const*>(values.data()), values.size() * sizeof(Value)}, 0));
}

CoreOCG* HandOutGroups(QorObj entry) {
  if (IsNull(entry)) return nullptr;
  std::vector<CoreOCG> handles;
  for (QorObj const group : GroupsIn(entry)) handles.push_back(HandleOf<CoreOCG>(group));
  return HandOutList(std::move(handles), CoreOCG());
}

// An array of the groups that a caller lists; null for no list.
QorObj NewGroupArray(Document& document, CoreOCG const* groups) {
  if (!groups) return {};
  QorObj const array = NewArray(document.Store().Handle());
  for (; *groups; groups++) {
    QorObj const group = DictionaryOf(*groups);
    if (&Document::Of(group) != &document) Fail(EngineError::BadArgument, "The layer belongs to another document.");
    Append(array, group);
  }
  return array;
}

// "Intent" is a name or an array of names.
Atom* HandOutIntents(QorObj owner) {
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
  PutEntry(owner, Names::Intent, count > 1 ? array : GetItem(array, 0));
}

// ---- The document's entries -----------------------------------------------------------------------------------------

QorObj Properties(Document& document) { return GetEntry(document.Store().Catalog(), Names::OCProperties); }

QorObj NeedProperties(Document& document) {
  QorDoc const store = document.Store().Handle();
  QorObj const properties = NeedDictionary(store, document.Store().Catalog(), Names::OCProperties);
  NeedArray(store, properties, Names::OCGs);
  NeedDictionary(store, properties, Names::D);
  return properties;
}

// The default one first.
std::vector<QorObj> Configurations(Document& document) {
  QorObj const properties = Properties(document);
  std::vector<QorObj> found = GroupsIn(GetEntry(properties, Names::Configs));
  if (QorObj const first = GetEntry(properties, Names::D); IsDictionary(first)) found.insert(found.begin(), first);
  return found;
}

// Arrays that say in which state groups are, and arrays that say how they are shown to people.
struct GroupLists {
  std::vector<QorObj> states, views;

  explicit GroupLists(Document& document) {
    states.push_back(GetEntry(Properties(document), Names::OCGs));
    for (QorObj const configuration : Configurations(document)) {
      for (Atom const key : {Names::ON, Names::OFF, Names::Locked}) states.push_back(GetEntry(configuration, key));
      for (Atom const key : {Names::Order, Names::RBGroups}) views.push_back(GetEntry(configuration, key));
      QorObj const automatic = GetEntry(configuration, Names::AS);
      for (int32_t i = 0; i < CountItems(automatic); i++) {
        states.push_back(GetEntry(GetItem(automatic, i), Names::OCGs));
      }
    }
  }
};

// Calls the procedure with an array and every array in it, each once.
template <class Procedure>
void ForEachArray(QorObj top, Procedure procedure) {
  std::vector<QorObj> found = {top};
  std::unordered_set<uint64_t> seen = {top.value};
  for (size_t i = 0; i < found.size(); i++) {
    QorObj const array = found[i];
    for (int32_t j = 0; j < CountItems(array); j++) {
      QorObj const item = GetItem(array, j);
      if (IsArray(item) && seen.insert(item.value).second) found.push_back(item);
    }
    procedure(array);
  }
}

void RemoveFrom(QorObj array, QorObj group) {
  for (int32_t i = FindItem(array, group); i >= 0; i = FindItem(array, group)) RemoveItem(array, i);
}

// Where these lists name each group. Looking for it takes long, and callers remove one group after the other.
class ListsOfGroups : public DocumentPart {
 public:
  explicit ListsOfGroups(Document& document) : document_(document), watch_(document.Store()) {}

  std::unordered_set<uint64_t> const& Arrays() {
    Refresh();
    return arrays_;
  }

  void Remove(QorObj group) {
    Refresh();
    for (Place const& place : places_[group.value]) RemoveFrom(place.array, group);
    places_.erase(group.value);
    watch_.Accept();
  }

  // Each group keeps its own state, but people see only `by`, and see it once.
  void Replace(QorObj group, QorObj by) {
    Refresh();
    std::vector<Place> const places = std::move(places_[group.value]);
    std::vector<Place> states, &ofOther = places_[by.value];
    for (Place const& place : places) {
      if (!place.view) {
        states.push_back(place);
        continue;
      }
      auto const isSameView = [&place](Place const& other) { return other.view == place.view; };
      if (std::none_of(ofOther.begin(), ofOther.end(), isSameView)) {
        PutItem(place.array, FindItem(place.array, group), by);
        ofOther.push_back(place);
      }
      RemoveFrom(place.array, group);
    }
    places_[group.value] = std::move(states);
    watch_.Accept();
  }

 private:
  struct Place {
    QorObj array;
    QorObj view;  // the list that people see it in, if it says how groups are shown
  };

  void Refresh() {
    if (!arrays_.empty() && !watch_.HasChanged()) return;
    places_.clear();
    arrays_.clear();
    watch_ = ObjectWatch(document_.Store());
    QorObj const catalog = document_.Store().Catalog(), properties = Properties(document_);
    for (QorObj const object : {catalog, properties, GetEntry(properties, Names::Configs)}) watch_.Add(object);
    for (QorObj const configuration : Configurations(document_)) watch_.Add(configuration);
    GroupLists const lists(document_);
    for (QorObj const list : lists.states) AddList(list, {});
    for (QorObj const list : lists.views) AddList(list, list);
    watch_.Accept();
  }

  void AddList(QorObj list, QorObj view) {
    ForEachArray(list, [&](QorObj array) {
      if (!IsArray(array) || !arrays_.insert(array.value).second) return;
      watch_.Add(array);
      for (int32_t i = 0; i < CountItems(array); i++) {
        QorObj const item = GetItem(array, i);
        std::vector<Place>& places = places_[item.value];
        if (IsIndirect(item) && (places.empty() || places.back().array != array)) places.push_back({array, view});
      }
    });
  }

  Document& document_;
  ObjectWatch watch_;
  std::unordered_set<uint64_t> arrays_;                      // all of them
  std::unordered_map<uint64_t, std::vector<Place>> places_;  // by the group
};

// ---- One group in the place of another ------------------------------------------------------------------------------

// Calls the procedure with all that lies in one indirect object, but not in the containers to skip.
template <class Procedure>
void ForEachEntryIn(QorObj object, std::unordered_set<uint64_t> const& skipped, Procedure procedure) {
  std::vector<QorObj> found = {object};
  for (size_t i = 0; i < found.size(); i++) {
    QorObj const parent = found[i];
    EnumerateEntries(parent, [&](QorObj key, QorObj value) {
      if ((IsArray(value) || IsDictionary(value)) && !IsIndirect(value) && !skipped.count(value.value)) {
        found.push_back(value);
      }
      procedure(parent, key, value);
      return true;
    });
  }
}

void ReplaceGroup(QorObj group, QorObj by) {
  Document& document = Document::Of(group);
  if (&Document::Of(by) != &document) Fail(EngineError::BadArgument);
  if (group == by) return;
  ListsOfGroups& lists = document.Part<ListsOfGroups>();
  std::unordered_set<uint64_t> const& skipped = lists.Arrays();
  for (QorObj const object : UsersOf(group)) {
    if (skipped.count(object.value)) continue;
    ForEachEntryIn(object, skipped, [&](QorObj parent, QorObj key, QorObj value) {
      if (value != group) return;
      if (IsArray(parent)) {
        PutItem(parent, GetInteger(key), by);
      } else {
        PutEntry(parent, GetName(key), by);
      }
    });
  }
  lists.Replace(group, by);
}

void DestroyGroup(QorObj group) {
  Document::Of(group).Part<ListsOfGroups>().Remove(group);
  Destroy(group);
}

// ---- Contexts -------------------------------------------------------------------------------------------------------

struct Context {
  HeldObject anchor;                          // that callers know it by
  std::unordered_map<uint64_t, bool> states;  // of other groups, what the default configuration says
  DrawOptionalContent mode = DrawOptionalContent::AsContext;
};

class Layers : public DocumentPart {
 public:
  explicit Layers(Document& document) : document_(document), watch_(document.Store()) {}

  // The handle of a context is that of an array that lies nowhere, so that it goes stale with the document.
  CoreOCContext Add(Context context) {
    QorObj const handle = NewArray(document_.Store().Handle());
    context.anchor = handle;
    contexts_[handle.value] = std::move(context);
    return HandleOf<CoreOCContext>(handle);
  }

  CoreOCContext Own() {
    if (!own_) own_ = Add({});
    return own_;
  }

  Context& Find(CoreOCContext handle) {
    auto const found = contexts_.find(handle.value);
    if (found == contexts_.end()) Fail(EngineError::BadArgument);
    return found->second;
  }

  void Remove(CoreOCContext handle) {
    if (handle != own_ && contexts_.erase(handle.value)) Destroy({{handle.value}});
  }

  bool IsOn(Context const& context, QorObj group) {
    auto const found = context.states.find(group.value);
    if (found != context.states.end()) return found->second;
    Refresh();
    return isOnAtFirst_ != (exceptions_.count(group.value) != 0);
  }

  // Whether the group's state counts: it does when the configuration is made for one of the group's purposes.
  bool HasEffect(QorObj group) {
    std::vector<Atom> const own = IntentsOf(group);
    std::vector<Atom> const wanted = IntentsOf(GetEntry(Properties(document_), Names::D));
    return std::any_of(wanted.begin(), wanted.end(), [&](Atom intent) {
      return intent == Names::All || std::find(own.begin(), own.end(), intent) != own.end();
    });
  }

 private:
  static std::vector<Atom> IntentsOf(QorObj owner) {
    QorObj const entry = GetEntry(owner, Names::Intent);
    std::vector<Atom> intents;
    for (int32_t i = 0; i < CountItems(entry); i++) intents.push_back(GetName(GetItem(entry, i)));
    if (intents.empty()) intents.push_back(TypeOf(entry) == ObjectType::Name ? GetName(entry) : Names::View);
    return intents;
  }

  void Refresh() {
    if (!watch_.HasChanged()) return;
    watch_ = ObjectWatch(document_.Store());
    QorObj const properties = Properties(document_), configuration = GetEntry(properties, Names::D);
    for (QorObj const object : {document_.Store().Catalog(), properties, configuration}) watch_.Add(object);
    for (Atom const key : {Names::ON, Names::OFF}) watch_.Add(GetEntry(configuration, key));
    isOnAtFirst_ = GetName(GetEntry(configuration, Names::BaseState)) != Names::OFF;
    exceptions_.clear();
    for (QorObj const group : GroupsIn(GetEntry(configuration, isOnAtFirst_ ? Names::OFF : Names::ON))) {
      exceptions_.insert(group.value);
    }
    watch_.Accept();
  }

  Document& document_;
  std::unordered_map<uint64_t, Context> contexts_;
  CoreOCContext own_;

  // The default configuration.
  ObjectWatch watch_;
  bool isOnAtFirst_ = true;
  std::unordered_set<uint64_t> exceptions_;
};

// A context as a caller means it.
struct ContextOf {
  Document& document;
  Layers& layers;
  Context& context;

  explicit ContextOf(CoreOCContext handle)
      : document(DocumentOf({{handle.value}})), layers(document.Part<Layers>()), context(layers.Find(handle)) {}

  // Raises BadArgument for one of another document, which has no state here.
  QorObj Group(CoreOCG handle) const {
    QorObj const group = DictionaryOf(handle);
    NeedSame(Document::Of(group));
    return group;
  }

  void NeedSame(Document const& other) const {
    if (&other == &document) return;
    Fail(EngineError::BadArgument, "The states of layers are those of another document.");
  }

  bool IsOn(CoreOCG group) { return layers.IsOn(context, Group(group)); }

 private:
  static Document& DocumentOf(QorObj anchor) {
    if (!IsArray(anchor)) Fail(EngineError::BadArgument);
    return Document::Of(anchor);
  }
};

// ---- Memberships ----------------------------------------------------------------------------------------------------

bool IsMembership(QorObj mark) { return GetName(GetEntry(mark, Names::Type)) == Names::OCMD; }

// A plain group counts as the membership of that one group.
QorObj GroupsOfMembership(QorObj mark) { return IsMembership(mark) ? GetEntry(mark, Names::OCGs) : mark; }

VisibilityPolicy PolicyOf(QorObj mark) {
  return CodeOf(kPolicies, IsMembership(mark) ? GetName(GetEntry(mark, Names::P)) : Atom::Empty,
                VisibilityPolicy::AnyOn);
}

class Visibility {
 public:
  explicit Visibility(ContextOf& context) : context_(context) {}

  bool Of(QorObj mark) {
    if (QorObj const expression = GetEntry(mark, Names::VE); IsMembership(mark) && IsArray(expression)) {
      return Evaluate(expression);
    }
    std::vector<QorObj> const groups = GroupsIn(GroupsOfMembership(mark));
    auto const isOn = [this](QorObj group) { return IsOn(group); };
    if (groups.empty()) return true;
    switch (PolicyOf(mark)) {
      case VisibilityPolicy::AllOn:
        return std::all_of(groups.begin(), groups.end(), isOn);
      case VisibilityPolicy::AnyOn:
        return std::any_of(groups.begin(), groups.end(), isOn);
      case VisibilityPolicy::AnyOff:
        return !std::all_of(groups.begin(), groups.end(), isOn);
      case VisibilityPolicy::AllOff:
        break;
    }
    return std::none_of(groups.begin(), groups.end(), isOn);
  }

 private:
  bool IsOn(QorObj group) {
    context_.NeedSame(Document::Of(group));
    return !context_.layers.HasEffect(group) || context_.layers.IsOn(context_.context, group);
  }

  // Of a group, or of an array of an operator and its operands. One that makes no sense hides nothing.
  bool Evaluate(QorObj expression) {
    if (IsDictionary(expression)) return IsOn(expression);
    int32_t const count = CountItems(expression);
    if (count < 2 || --left_ < 0 || level_ == kMostLevels) return true;
    Atom const operation = GetName(GetItem(expression, 0));
    if (operation != Names::And && operation != Names::Or && operation != Names::Not) return true;
    level_++;
    bool result = Evaluate(GetItem(expression, 1));
    if (operation == Names::Not) {
      result = !result;
    } else {
      // The first one that decides ends it.
      for (int32_t i = 2; i < count && result == (operation == Names::And); i++) {
        result = Evaluate(GetItem(expression, i));
      }
    }
    level_--;
    return result;
  }

  static constexpr int kMostLevels = 100;
  ContextOf& context_;
  int left_ = 100000;  // arrays to look at: they may be shared in a hostile way
  int level_ = 0;
};

// Of an expression, however deep.
void AddGroupsOf(QorObj expression, std::vector<QorObj>& groups, int level = 0) {
  constexpr int kMostLevels = 20;
  constexpr size_t kMostGroups = 1000;
  for (int32_t i = 1; i < CountItems(expression) && level < kMostLevels && groups.size() < kMostGroups; i++) {
    QorObj const item = GetItem(expression, i);
    if (IsDictionary(item)) groups.push_back(item);
    if (IsArray(item)) AddGroupsOf(item, groups, level + 1);
  }
}

QorObj CreateMembership(Document& document, CoreOCG const* groups, VisibilityPolicy policy, QorObj expression) {
  size_t const index = static_cast<size_t>(policy);
  if (index >= std::size(kPolicies) || (!IsNull(expression) && !IsArray(expression))) Fail(EngineError::BadArgument);
  QorObj const list = NewGroupArray(document, groups);
  QorObj const membership = NewDictionary(document.Store().Handle(), Indirect::Yes);
  PutEntry(membership, Names::Type, NewName({}, Names::OCMD));
  if (CountItems(list)) PutEntry(membership, Names::OCGs, list);
  PutEntry(membership, Names::P, NewName({}, kPolicies[index]));
  PutEntry(membership, Names::VE, expression);
  return membership;
}

void FillGroupSlots() {
  Fill(RARuziv::GetGroups,
       [](CoreDoc doc) { return HandOutGroups(GetEntry(Properties(Document::Of(doc)), Names::OCGs)); });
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
  Fill(RARuziv::GetMembershipGroups,
       [](CoreOCMD membership) { return HandOutGroups(GroupsOfMembership(DictionaryOf(membership))); });
  Fill(RARuziv::GetMembershipPolicy, [](CoreOCMD membership) { return PolicyOf(DictionaryOf(membership)); });
  Fill(RARuziv::GetMembershipExpression, [](CoreOCMD membership, QorObj* expression) {
    QorObj const found = GetEntry(DictionaryOf(membership), Names::VE);
    if (!expression) Fail(EngineError::BadArgument);
    if (!IsArray(found)) return Bool16(0);
    *expression = found;
    return Bool16(1);
  });
}

void FillContextSlots() {
  Fill(RARuziv::GetDocumentContext, [](CoreDoc doc) { return Document::Of(doc).Part<Layers>().Own(); });
  Fill(RARuziv::CreateContext, [](CoreDoc doc) {
    Document& document = Document::Of(doc);
    Layers& layers = document.Part<Layers>();
    Context context;
    for (QorObj const group : GroupsIn(GetEntry(Properties(document), Names::OCGs))) {
      context.states[group.value] = layers.IsOn({}, group);
    }
    return layers.Add(std::move(context));
  });
  Fill(RARuziv::CopyContext, [](CoreOCContext handle) {
    ContextOf const source(handle);
    return source.layers.Add(Context(source.context));
  });
  Fill(RARuziv::DestroyContext, [](CoreOCContext handle) {
    QorObj const anchor{{handle.value}};
    if (IsArray(anchor)) Document::Of(anchor).Part<Layers>().Remove(handle);
  });
  Fill(RARuziv::GetContextDocument, [](CoreOCContext handle) { return ContextOf(handle).document.Handle(); });
  Fill(RARuziv::GetGroupState,
       [](CoreOCG group, CoreOCContext handle) { return Bool16(ContextOf(handle).IsOn(group)); });
  Fill(RARuziv::SetGroupState, [](CoreOCG group, CoreOCContext handle, Bool16 on) {
    ContextOf const context(handle);
    context.context.states[context.Group(group).value] = on != 0;
  });
  Fill(RARuziv::GetGroupStates, [](CoreOCContext handle, CoreOCG const* groups, Bool16* states) {
    if (!groups || !states) Fail(EngineError::BadArgument);
    ContextOf context(handle);
    for (; *groups; groups++) *states++ = context.IsOn(*groups);
  });
  Fill(RARuziv::SetGroupStates, [](CoreOCContext handle, CoreOCG const* groups, Bool16 const* states) {
    if (!groups || !states) Fail(EngineError::BadArgument);
    ContextOf const context(handle);
    std::unordered_map<uint64_t, bool> changed = context.context.states;
    for (; *groups; groups++) changed[context.Group(*groups).value] = *states++ != 0;
    context.context.states = std::move(changed);
  });
  Fill(RARuziv::GetDrawMode, [](CoreOCContext handle) { return ContextOf(handle).context.mode; });
  Fill(RARuziv::SetDrawMode, [](CoreOCContext handle, DrawOptionalContent mode) {
    if (mode > DrawOptionalContent::ShowNone) Fail(EngineError::BadArgument);
    ContextOf(handle).context.mode = mode;
  });
}

void FillConfigurationSlots() {
  Fill(RARuziv::GetDefaultConfiguration, [](CoreDoc doc) {
    return HandleOf<CoreOCConfig>(FindDictionary(GetEntry(Properties(Document::Of(doc)), Names::D)));
  });
  Fill(RARuziv::EnumConfigurations, [](CoreDoc doc, CoreConfigProc procedure, void* data) {
    if (!procedure) Fail(EngineError::BadArgument);
    for (QorObj const configuration : Configurations(Document::Of(doc))) {
      if (!procedure(HandleOf<CoreOCConfig>(configuration), data)) return;
    }
  });
  Fill(RARuziv::CreateConfiguration, [](CoreDoc doc) {
    Document& document = Document::Of(doc);
    QorDoc const store = document.Store().Handle();
    QorObj const configuration = NewDictionary(store, Indirect::Yes);
    Append(NeedArray(store, NeedProperties(document), Names::Configs), configuration);
    return HandleOf<CoreOCConfig>(configuration);
  });
  Fill(RARuziv::GetConfigurationObject, [](CoreOCConfig configuration) { return FindDictionary(configuration); });
  Fill(RARuziv::GetConfigurationName, [](CoreOCConfig configuration) {
    QorObj const owner = DictionaryOf(configuration);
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
         if (baseState > BaseState::Unchanged) Fail(EngineError::BadArgument);
         Document& document = Document::Of(configuration);
         QorObj const newOn = NewGroupArray(document, on), newOff = NewGroupArray(document, off);
         PutEntry(configuration, Names::BaseState, NewName({}, kBaseStates[static_cast<size_t>(baseState)]));
         PutEntry(configuration, Names::ON, newOn);
         PutEntry(configuration, Names::OFF, newOff);
       });
  Fill(RARuziv::GetConfigurationOrder, [](CoreOCConfig handle, QorObj* order) {
    if (!order) Fail(EngineError::BadArgument);
    QorObj const configuration = DictionaryOf(handle);
    *order = NeedArray(GetStore(configuration), configuration, Names::Order);
  });
}

}  // namespace

bool IsShown(QorObj mark, CoreOCContext handle) {
  if (!IsDictionary(mark)) return true;
  ContextOf context(handle ? handle : Document::Of(mark).Part<Layers>().Own());
  if (context.context.mode != DrawOptionalContent::AsContext) {
    return context.context.mode == DrawOptionalContent::ShowAll;
  }
  return Visibility(context).Of(mark);
}

void CheckContext(Document const& document, CoreOCContext context) {
  if (context) ContextOf(context).NeedSame(document);
}

QorObj NewLayer(Document& document, std::u16string_view name) {
  QorObj const properties = NeedProperties(document), defaults = GetEntry(properties, Names::D);
  QorDoc const store = document.Store().Handle();
  QorObj const group = NewDictionary(store, Indirect::Yes);
  PutEntry(group, Names::Type, NewName({}, Names::OCG));
  PutText(group, Names::Name, name);
  Append(GetEntry(properties, Names::OCGs), group);
  if (GetName(GetEntry(defaults, Names::BaseState)) == Names::OFF) Append(NeedArray(store, defaults, Names::ON), group);
  return group;
}

QorObj NewHiddenLayer(Document& document, std::u16string_view name, bool isOnScreen, bool isInPrint) {
  QorObj const group = NewLayer(document, name);
  QorDoc const store = document.Store().Handle();
  QorObj const defaults = GetEntry(Properties(document), Names::D);
  if (!isOnScreen) {
    RemoveFrom(GetEntry(defaults, Names::ON), group);
    Append(NeedArray(store, defaults, Names::OFF), group);
  }
  struct {
    Atom event, state;
    bool isOn;
  } const uses[] = {{Names::View, Names::ViewState, isOnScreen}, {Names::Print, Names::PrintState, isInPrint}};
  for (auto const& use : uses) {
    QorObj const usage = NeedDictionary(store, group, Names::Usage);
    PutEntry(NeedDictionary(store, usage, use.event), use.state, NewName({}, use.isOn ? Names::ON : Names::OFF));
    QorObj const automatic = NewDictionary({});
    PutEntry(automatic, Names::Event, NewName({}, use.event));
    Append(NeedArray(store, automatic, Names::Category), NewName({}, use.event));
    Append(NeedArray(store, automatic, Names::OCGs), group);
    Append(NeedArray(store, defaults, Names::AS), automatic);
  }
  return group;
}

PrintingContext::PrintingContext(Document& document, CoreOCContext context) : document_(document.Handle()) {
  Layers& layers = document.Part<Layers>();
  Context copy(layers.Find(context ? context : layers.Own()));
  // "AS" names the groups whose usage counts when something happens.
  QorObj const automatic = GetEntry(GetEntry(Properties(document), Names::D), Names::AS);
  for (int32_t i = 0; i < CountItems(automatic); i++) {
    QorObj const usage = GetItem(automatic, i);
    if (GetName(GetEntry(usage, Names::Event)) != Names::Print) continue;
    for (QorObj const group : GroupsIn(GetEntry(usage, Names::OCGs))) {
      QorObj const wanted = GetEntry(GetEntry(group, Names::Usage), Names::Print);
      Atom const state = GetName(GetEntry(wanted, Names::PrintState));
      if (state == Names::ON || state == Names::OFF) copy.states[group.value] = state == Names::ON;
    }
  }
  context_ = layers.Add(std::move(copy));
}

PrintingContext::~PrintingContext() {
  if (Document* const document = Document::Find(document_)) document->Part<Layers>().Remove(context_);
}

void TakeLayerStates(Document& copy, Document& original, CoreOCContext context) {
  Layers &from = original.Part<Layers>(), &to = copy.Part<Layers>();
  Context const& shown = from.Find(context ? context : from.Own());
  Context& own = to.Find(to.Own());
  own.mode = shown.mode;
  QorObj const groups = GetEntry(Properties(original), Names::OCGs), copies = GetEntry(Properties(copy), Names::OCGs);
  for (int32_t i = 0; i < CountItems(groups); i++) {
    own.states[GetItem(copies, i).value] = from.IsOn(shown, GetItem(groups, i));
  }
}

bool MakeShown(std::vector<QorObj> const& marks, CoreOCContext handle) {
  ContextOf context(handle);
  auto const old = context.context.states;
  auto const show = [&](QorObj mark) {
    if (IsShown(mark, handle)) return true;
    std::vector<QorObj> groups = GroupsIn(GroupsOfMembership(mark));
    if (IsMembership(mark)) AddGroupsOf(GetEntry(mark, Names::VE), groups);
    for (bool const isOn : {true, false}) {
      for (QorObj const group : groups) {
        context.context.states[group.value] = isOn;
        if (IsShown(mark, handle)) return true;
      }
    }
    return false;
  };
  // What one mark asks for may hide another.
  auto const isShown = [&](QorObj mark) { return IsShown(mark, handle); };
  if (std::all_of(marks.begin(), marks.end(), show) && std::all_of(marks.begin(), marks.end(), isShown)) return true;
  context.context.states = old;
  return false;
}

namespace {

using GroupCopies = std::vector<std::pair<QorObj, QorObj>>;  // originals with their copies

// What a list says of originals is said of their copies, too.
void CopyListed(GroupCopies const& copied, QorObj theirs, std::function<QorObj()> const& ours) {
  for (auto const& [group, copy] : copied) {
    if (Contains(theirs, group) && !Contains(ours(), copy)) Append(ours(), copy);
  }
}

bool HaveSameNames(QorObj a, QorObj b) {
  int32_t const count = CountItems(a);
  for (int32_t i = 0; i < count; i++) {
    if (GetName(GetItem(a, i)) != GetName(GetItem(b, i))) return false;
  }
  return CountItems(b) == count;
}

// The groups that go on or off for an event, as those do that are only printed.
QorObj NeedAutomaticGroups(QorObj defaults, QorObj usage) {
  QorDoc const store = GetStore(defaults);
  QorObj const all = NeedArray(store, defaults, Names::AS);
  QorObj const event = GetEntry(usage, Names::Event), categories = GetEntry(usage, Names::Category);
  for (int32_t i = 0; i < CountItems(all); i++) {
    QorObj const one = GetItem(all, i);
    bool const isSame = GetName(GetEntry(one, Names::Event)) == GetName(event) &&
                        HaveSameNames(GetEntry(one, Names::Category), categories);
    if (isSame) return NeedArray(store, one, Names::OCGs);
  }
  Append(all, NewDictionary(store));
  QorObj const added = GetItem(all, CountItems(all) - 1);
  PutEntry(added, Names::Event, NewName({}, GetName(event)));
  PutEntry(added, Names::Category, Copy(categories, store, Indirect::No));
  return NeedArray(store, added, Names::OCGs);
}

}  // namespace

void AddCopiedLayers(Document& source, Document& target) {
  QorObj const groups = GetEntry(Properties(source), Names::OCGs), defaults = GetEntry(Properties(source), Names::D);
  Import copies(source.Store(), target.Store());
  GroupCopies copied;
  for (int32_t i = 0; i < CountItems(groups); i++) {
    if (QorObj const copy = copies.Find(GetItem(groups, i))) copied.emplace_back(GetItem(groups, i), copy);
  }
  if (copied.empty()) return;

  QorDoc const store = target.Store().Handle();
  bool const isNew = !IsDictionary(Properties(target));
  QorObj const properties = NeedProperties(target);
  QorObj const newGroups = GetEntry(properties, Names::OCGs), newDefaults = GetEntry(properties, Names::D);
  if (isNew) PutEntry(newDefaults, Names::Order, NewArray(store));
  copied.erase(
      std::remove_if(copied.begin(), copied.end(), [&](auto const& one) { return Contains(newGroups, one.second); }),
      copied.end());
  bool const isOnAtFirst = GetName(GetEntry(newDefaults, Names::BaseState)) != Names::OFF;
  for (auto const& [group, copy] : copied) {
    Append(newGroups, copy);
    if (QorObj const order = GetEntry(newDefaults, Names::Order); IsArray(order)) Append(order, copy);
    bool const isOn = GetName(GetEntry(defaults, Names::BaseState)) == Names::OFF
                          ? Contains(GetEntry(defaults, Names::ON), group)
                          : !Contains(GetEntry(defaults, Names::OFF), group);
    if (isOn != isOnAtFirst) Append(NeedArray(store, newDefaults, isOn ? Names::ON : Names::OFF), copy);
  }
  QorObj const automatic = GetEntry(defaults, Names::AS);
  for (int32_t i = 0; i < CountItems(automatic); i++) {
    QorObj const usage = GetItem(automatic, i);
    CopyListed(copied, GetEntry(usage, Names::OCGs), [&] { return NeedAutomaticGroups(newDefaults, usage); });
  }
}

namespace {

struct LayersToInherit : DocumentPart {
  explicit LayersToInherit(Document& document) : document_(document) {}
  Bequest Bequeath() override {
    return [&document = document_](Document& heir) { AddCopiedLayers(document, heir); };
  }

 private:
  Document& document_;
};

}  // namespace

void FillLayerSlots() {
  Document::GiveEach<LayersToInherit>();
  FillGroupSlots();
  FillContextSlots();
  FillConfigurationSlots();
}
