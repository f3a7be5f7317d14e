/*
 * Edits the groups of a document's optional content: makes new ones, puts one in the place of
 * another, destroys them, and reads or writes the states that configurations give them. Replacing
 * and destroying share the document's ListsOfGroups, an index of the arrays that name groups. Both
 * first change whatever else uses the group and skip those arrays, then let the index edit its
 * arrays by its own rules. The index is built from GroupLists and built again when a watched
 * object has changed.
 */
#include "engine/structure/layers.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/handles.h"
#include "engine/objects/users.h"
#include "engine/objects/watch.h"
#include "engine/structure/layer_parts.h"

// ---- The document's lists -------------------------------------------------------------------------------------------

std::vector<QorObj> GroupsIn(QorObj entry) {
  // A lone group may stand where an array could be, and counts as a list of one. From an array
  // each group comes once, in the order of its first place: [A B A] gives A, B.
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

void RemoveFrom(QorObj array, QorObj group) {
  // Each removal shifts what follows, so the search starts anew: [A B A] without A becomes [B A],
  // then [B], and then nothing is found.
  for (int32_t i = FindItem(array, group); i >= 0; i = FindItem(array, group)) RemoveItem(array, i);
}

QorObj NewGroupArray(Document& document, CoreOCG const* groups) {
  // No list at all gives a null object, while a list that ends at once gives an empty array.
  if (!groups) return {};
  QorObj const array = NewArray(document.Store().Handle());
  for (; *groups; groups++) {
    QorObj const group = DictionaryOf(*groups);
    if (&Document::Of(group) != &document) Fail(EngineError::BadArgument, "The layer belongs to another document.");
    Append(array, group);
  }
  return array;
}

QorObj LayerProperties(Document& document) { return GetEntry(document.Store().Catalog(), Names::OCProperties); }

QorObj NeedLayerProperties(Document& document) {
  QorDoc const store = document.Store().Handle();
  QorObj const properties = NeedDictionary(store, document.Store().Catalog(), Names::OCProperties);
  NeedArray(store, properties, Names::OCGs);
  NeedDictionary(store, properties, Names::D);
  return properties;
}

std::vector<QorObj> LayerConfigurations(Document& document) {
  QorObj const properties = LayerProperties(document);
  std::vector<QorObj> found = GroupsIn(GetEntry(properties, Names::Configs));
  // The default configuration comes first. It is there twice if "Configs" names it too, so callers
  // have to bear repeats.
  if (QorObj const first = GetEntry(properties, Names::D); IsDictionary(first)) found.insert(found.begin(), first);
  return found;
}

namespace {

// Arrays that say in which state groups are, and arrays that say how they are shown to people.
struct GroupLists {
  std::vector<QorObj> states, views;

  explicit GroupLists(Document& document) {
    states.push_back(GetEntry(LayerProperties(document), Names::OCGs));
    for (QorObj const configuration : LayerConfigurations(document)) {
      for (Atom const key : {Names::ON, Names::OFF, Names::Locked}) states.push_back(GetEntry(configuration, key));
      for (Atom const key : {Names::Order, Names::RBGroups}) views.push_back(GetEntry(configuration, key));
      QorObj const automatic = GetEntry(configuration, Names::AS);
      // Each usage in "AS" has its own array of groups, apart from those of the configuration.
      for (int32_t i = 0; i < CountItems(automatic); i++) {
        states.push_back(GetEntry(GetItem(automatic, i), Names::OCGs));
      }
    }
  }
};

// Calls the procedure with an array and every array in it, each once.
template <class Procedure>
void ForEachArray(QorObj top, Procedure procedure) {
  // The row grows while it is read, hence the index and the copy of each element rather than
  // iterators or references. Outer arrays come before those in them, and `seen` ends the walk
  // where arrays contain each other. The top is passed on even if it is no array.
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

// Where these lists name each group. Looking for it takes long, and callers remove one group after the other.
class ListsOfGroups : public DocumentPart {
 public:
  explicit ListsOfGroups(Document& document) : document_(document), watch_(document.Store()) {}

  // The set is cleared by the next refresh, which Remove and Replace may start, so callers must be
  // done with it before they call those.
  std::unordered_set<uint64_t> const& Arrays() {
    Refresh();
    return arrays_;
  }

  void Remove(QorObj group) {
    Refresh();
    for (Place const& place : places_[group.value]) {
      RemoveFrom(place.array, group);
      // Only lists for people are tidied. Arrays of states may stay behind empty.
      if (place.view) RemoveEmpty(place.array);
    }
    places_.erase(group.value);
    // The edits made here are already in the index. Taking them as known spares the next removal a
    // new search through the lists.
    watch_.Accept();
  }

  // Each group keeps its own state, but people see only `by`, and see it once.
  void Replace(QorObj group, QorObj by) {
    Refresh();
    // The old places are taken out whole, and only those in arrays of states are put back below,
    // so that a later Remove still finds the group there.
    std::vector<Place> const places = std::move(places_[group.value]);
    std::vector<Place> states, &ofOther = places_[by.value];
    for (Place const& place : places) {
      if (!place.view) {
        states.push_back(place);
        continue;
      }
      // Compares whole lists, not the arrays in them. With "Order" as [A [A]] and B not in it yet,
      // the outer A becomes B, the inner one just goes, and its empty array goes too: [B]. Places
      // in arrays of states have a null view and so never match.
      auto const isSameView = [&place](Place const& other) { return other.view == place.view; };
      if (std::none_of(ofOther.begin(), ofOther.end(), isSameView)) {
        // This changes the first place only. RemoveFrom below takes any further ones out of the
        // same array: [A A] becomes [B A], then [B].
        PutItem(place.array, FindItem(place.array, group), by);
        ofOther.push_back(place);
      }
      RemoveFrom(place.array, group);
      RemoveEmpty(place.array);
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
    // An empty set means that nothing was indexed yet, or that there was nothing to index; then it
    // is built at each call.
    if (!arrays_.empty() && !watch_.HasChanged()) return;
    places_.clear();
    arrays_.clear();
    outer_.clear();
    watch_ = ObjectWatch(document_.Store());
    QorObj const catalog = document_.Store().Catalog(), properties = LayerProperties(document_);
    // The objects that hold the lists are watched as well, since putting another array into an
    // entry changes the holder and not the old array.
    for (QorObj const object : {catalog, properties, GetEntry(properties, Names::Configs)}) watch_.Add(object);
    for (QorObj const configuration : LayerConfigurations(document_)) watch_.Add(configuration);
    GroupLists const lists(document_);
    // States go first because AddList takes each array once: one that serves both purposes is kept
    // as an array of states.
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
        if (IsArray(item)) outer_.try_emplace(item.value, array);
        std::vector<Place>& places = places_[item.value];
        // Groups are indirect, so titles and direct arrays get no place. An array is read in one
        // go, so a look at the last place is enough to enter it once for a group that it names
        // twice.
        if (IsIndirect(item) && (places.empty() || places.back().array != array)) places.push_back({array, view});
      }
    });
  }

  // Nobody needs the title of a list without anything else.
  void RemoveEmpty(QorObj array) {
    // Goes outward as long as arrays become empty. When A leaves [["Title" A] B], one item is left
    // and it is a string, so 1 > 1 fails and the inner array goes: [B]. The outermost list has no
    // entry in `outer_` and stays, even when empty.
    for (auto outer = outer_.find(array.value); outer != outer_.end(); outer = outer_.find(array.value)) {
      if (CountItems(array) > (TypeOf(GetItem(array, 0)) == ObjectType::String)) return;
      RemoveFrom(outer->second, array);
      array = outer->second;
    }
  }

  Document& document_;
  ObjectWatch watch_;
  std::unordered_set<uint64_t> arrays_;                      // all of them
  std::unordered_map<uint64_t, QorObj> outer_;               // those that others lie in
  std::unordered_map<uint64_t, std::vector<Place>> places_;  // by the group
};

}  // namespace

// ---- Groups that go, and one in the place of another ----------------------------------------------------------------

namespace {

// Calls the procedure with all that lies in one indirect object, but not in the containers to skip.
template <class Procedure>
void ForEachEntryIn(QorObj object, std::unordered_set<uint64_t> const& skipped, Procedure procedure) {
  std::vector<QorObj> found = {object};
  for (size_t i = 0; i < found.size(); i++) {
    QorObj const parent = found[i];
    EnumerateEntries(parent, [&](QorObj key, QorObj value) {
      // Direct containers are part of this object, so the walk enters them. Indirect and skipped
      // ones are still passed to the procedure, but what lies in them is not.
      if ((IsArray(value) || IsDictionary(value)) && !IsIndirect(value) && !skipped.count(value.value)) {
        found.push_back(value);
      }
      procedure(parent, key, value);
      return true;
    });
  }
}

}  // namespace

void ReplaceGroup(QorObj group, QorObj by) {
  Document& document = Document::Of(group);
  if (&Document::Of(by) != &document) Fail(EngineError::BadArgument);
  // Without this, Replace would put the group into each view and then remove it again as the old
  // one.
  if (group == by) return;
  ListsOfGroups& lists = document.Part<ListsOfGroups>();
  std::unordered_set<uint64_t> const& skipped = lists.Arrays();
  for (QorObj const object : UsersOf(group)) {
    // Replace has its own rules for these arrays. Changed here, the arrays of states would lose
    // the old group, which is to keep its state.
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
  ListsOfGroups& lists = Document::Of(group).Part<ListsOfGroups>();
  std::unordered_set<uint64_t> const& skipped = lists.Arrays();
  // The row of users grows below, so it is read by index and each element is copied out.
  std::vector<QorObj> users = UsersOf(group), memberships;
  std::unordered_set<uint64_t> seen;
  for (size_t i = 0; i < users.size(); i++) {
    QorObj const user = users[i];
    if (skipped.count(user.value) || !seen.insert(user.value).second) continue;
    if (IsMembership(user)) memberships.push_back(user);
    ForEachEntryIn(user, skipped, [&](QorObj, QorObj, QorObj value) {
      if (!IsIndirect(value) && IsMembership(value)) memberships.push_back(value);
    });
    // A membership may name its groups through an indirect array. Then the array is the user of
    // the group, and only the users of the array lead to the membership.
    if (!IsArray(user)) continue;  // it may be a part of one
    for (QorObj const outer : UsersOf(user)) users.push_back(outer);
  }
  // Memberships and lists let go of the group while it still exists. Destroyed sooner, it would
  // leave them naming an object that is gone.
  RemoveFromMemberships(memberships, group);
  lists.Remove(group);
  Destroy(group);
}

namespace {

// The lists themselves, and what they lie in.
std::unordered_set<uint64_t> AllListsOfGroups(Document& document) {
  std::vector<QorObj> found = {LayerProperties(document)};
  std::unordered_set<uint64_t> lists;
  for (size_t i = 0; i < found.size(); i++) {
    if (!lists.insert(found[i].value).second) continue;
    EnumerateEntries(found[i], [&](QorObj, QorObj value) {
      // Groups end the walk. Otherwise what lies in them would count as lists, too, and IsNeeded
      // would pass over it.
      bool const isGroup = GetName(GetEntry(value, Names::Type)) == Names::OCG;
      if (IsArray(value) || (IsDictionary(value) && !isGroup)) found.push_back(value);
      return true;
    });
  }
  return lists;
}

// Goes from the group to its users, their users and so on, until it meets a page or the catalog. A
// group in a form that a page uses is needed; one named only by lists, or by objects that just
// name each other, is not.
bool IsNeeded(QorObj group, QorObj catalog, std::unordered_set<uint64_t> const& lists) {
  std::vector<QorObj> open = {group};
  std::unordered_set<uint64_t> seen = {group.value};
  while (!open.empty()) {
    QorObj const object = open.back();
    open.pop_back();
    for (QorObj const user : UsersOf(object)) {
      // With direct layer properties, the catalog itself is the user of the group, which proves no
      // need. Reached through any other object, it does.
      if (user == catalog && object == group) continue;  // the lists may lie in it
      if (user == catalog || GetName(GetEntry(user, Names::Type)) == Names::Page) return true;
      if (!lists.count(user.value) && seen.insert(user.value).second) open.push_back(user);
    }
  }
  return false;
}

}  // namespace

void DestroyUnusedGroups(Document& document, std::vector<QorObj> const& groups) {
  // Lists and needs are settled for all groups before the first is destroyed, as DestroyGroup
  // changes the very lists and users that the answers rest on.
  std::unordered_set<uint64_t> const lists = AllListsOfGroups(document);
  std::vector<QorObj> unused;
  for (QorObj const group : groups) {
    if (IsIndirect(group) && !IsNeeded(group, document.Store().Catalog(), lists)) unused.push_back(group);
  }
  for (QorObj const group : unused) DestroyGroup(group);
}

// ---- New groups -----------------------------------------------------------------------------------------------------

QorObj NewLayer(Document& document, std::u16string_view name) {
  QorObj const properties = NeedLayerProperties(document), defaults = GetEntry(properties, Names::D);
  QorDoc const store = document.Store().Handle();
  QorObj const group = NewDictionary(store, Indirect::Yes);
  PutEntry(group, Names::Type, NewName({}, Names::OCG));
  PutText(group, Names::Name, name);
  Append(GetEntry(properties, Names::OCGs), group);
  // Where the base state is OFF, a group that no list names is hidden, so a new one has to be
  // named in "ON" to be shown.
  if (GetName(GetEntry(defaults, Names::BaseState)) == Names::OFF) Append(NeedArray(store, defaults, Names::ON), group);
  return group;
}

namespace {

void SetStateAtFirst(Document& document, QorObj configuration, QorObj group, bool isOn) {
  // The flag serves as index: for true, the group leaves keys[0], "OFF", and enters keys[1], "ON".
  // So it is never left in both lists with contrary states.
  Atom const keys[] = {Names::OFF, Names::ON};
  RemoveFrom(GetEntry(configuration, keys[!isOn]), group);
  QorObj const list = NeedArray(document.Store().Handle(), configuration, keys[isOn]);
  if (!Contains(list, group)) Append(list, group);
}

}  // namespace

ListedStates::ListedStates(QorObj configuration)
    : isOnAtFirst_(GetName(GetEntry(configuration, Names::BaseState)) != Names::OFF) {
  // Only the list that departs from the base state matters. If that is ON, or missing, "OFF" is
  // read and "ON" ignored; a group in both is then off.
  for (QorObj const group : GroupsIn(GetEntry(configuration, isOnAtFirst_ ? Names::OFF : Names::ON))) {
    exceptions_.insert(group.value);
  }
}

std::vector<QorObj> AutomaticGroups(QorObj configuration, Atom event, ObjectWatch* watch) {
  // Objects are watched even if their usage is passed over below, because a change in them could
  // make it count.
  auto const look = [watch](QorObj object) {
    if (watch && object) watch->Add(object);
    return object;
  };
  constexpr int32_t kMostCategories = 8;  // as there are
  std::vector<QorObj> found;
  std::unordered_set<uint64_t> seen;  // lists may be shared in a hostile way
  QorObj const automatic = look(GetEntry(configuration, Names::AS));
  for (int32_t i = 0; i < CountItems(automatic); i++) {
    QorObj const usage = look(GetItem(automatic, i)), categories = look(GetEntry(usage, Names::Category));
    int32_t const count = std::min(CountItems(categories), kMostCategories);
    // A usage without categories is meant for every event. Otherwise one of the first eight must
    // name this one.
    bool isMeant = !count;
    for (int32_t j = 0; j < count; j++) isMeant |= GetName(GetItem(categories, j)) == event;
    QorObj const list = look(GetEntry(usage, Names::OCGs));
    // The list is marked as seen only after the event and the category fit, so a shared list that
    // comes first under another event still counts under this one.
    if (GetName(GetEntry(usage, Names::Event)) != event || !isMeant || !seen.insert(list.value).second) continue;
    std::vector<QorObj> const groups = GroupsIn(list);
    found.insert(found.end(), groups.begin(), groups.end());
  }
  return found;
}

std::optional<bool> AutomaticState(QorObj group, Atom event) {
  QorObj const wanted = GetEntry(GetEntry(group, Names::Usage), event);
  Atom const state = GetName(GetEntry(wanted, event == Names::Print ? Names::PrintState : Names::ViewState));
  // Anything but ON or OFF, a missing entry included, means that the group says nothing about this
  // event.
  if (state != Names::ON && state != Names::OFF) return std::nullopt;
  return state == Names::ON;
}

void FollowSwitch(QorObj group, bool isOn) {
  QorDoc const store = GetStore(group);
  for (Atom const event : {Names::View, Names::Print}) {
    // A group that says nothing counts as agreeing and is left alone. Switched on with View at OFF
    // and no Print, only View is rewritten.
    if (AutomaticState(group, event).value_or(isOn) == isOn) continue;
    // Groups may share what they say.
    PutEntry(group, Names::Usage, Copy(GetEntry(group, Names::Usage), store, Indirect::No));
    QorObj const usage = GetEntry(group, Names::Usage);
    PutEntry(usage, event, Copy(GetEntry(usage, event), store, Indirect::No));
    PutEntry(GetEntry(usage, event), event == Names::View ? Names::ViewState : Names::PrintState,
             NewName({}, isOn ? Names::ON : Names::OFF));
  }
}

void StopAutomaticStates(Document& document, QorObj configuration) {
  // Has to come before "AS" is removed, since AutomaticGroups reads it. Groups without a state for
  // View stay in the lists as they are.
  for (QorObj const group : AutomaticGroups(configuration, Names::View)) {
    if (auto const isOn = AutomaticState(group, Names::View)) SetStateAtFirst(document, configuration, group, *isOn);
  }
  RemoveEntry(configuration, Names::AS);
}

QorObj NewHiddenLayer(Document& document, std::u16string_view name, bool isOnScreen, bool isInPrint) {
  QorObj const group = NewLayer(document, name);
  QorDoc const store = document.Store().Handle();
  QorObj const defaults = GetEntry(LayerProperties(document), Names::D);
  // The lists hold the state for the screen alone; printing differs only through the usages below.
  // For a layer just in print, that is a place in "OFF", ViewState OFF, PrintState ON and two
  // entries in "AS".
  if (!isOnScreen) SetStateAtFirst(document, defaults, group, false);
  struct {
    Atom event, state;
    bool isOn;
  } const uses[] = {{Names::View, Names::ViewState, isOnScreen}, {Names::Print, Names::PrintState, isInPrint}};
  for (auto const& use : uses) {
    QorObj const usage = NeedDictionary(store, group, Names::Usage);
    PutEntry(NeedDictionary(store, usage, use.event), use.state, NewName({}, use.isOn ? Names::ON : Names::OFF));
    QorObj const automatic = NewDictionary({});
    // Event and category both name the use, as AutomaticGroups passes over a usage whose event
    // differs or whose categories lack it.
    PutEntry(automatic, Names::Event, NewName({}, use.event));
    Append(NeedArray(store, automatic, Names::Category), NewName({}, use.event));
    Append(NeedArray(store, automatic, Names::OCGs), group);
    Append(NeedArray(store, defaults, Names::AS), automatic);
  }
  return group;
}
