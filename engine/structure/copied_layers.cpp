// Layers that came into a document with what they mark: there, too, they are on or off, and listed as people know them.
#include <algorithm>
#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/objects/import.h"
#include "engine/structure/layer_parts.h"
#include "engine/structure/layers.h"

namespace {

using GroupCopies = std::vector<std::pair<QorObj, QorObj>>;  // originals with their copies

// What a list says of originals is said of their copies, too.
void CopyListed(GroupCopies const& copied, QorObj theirs, std::function<QorObj()> const& ours) {
  // ours() creates a list that is missing, so it is only called once a group is found in theirs.
  // Otherwise empty lists would stay behind.
  for (auto const& [group, copy] : copied) {
    if (Contains(theirs, group) && !Contains(ours(), copy)) Append(ours(), copy);
  }
}

// Order counts: [View Print] differs from [Print View]. The lengths come last and catch a longer b
// whose first names agree.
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
    // An entry for the same event and categories is extended, not doubled, so several groups of
    // one usage end up together.
    if (isSame) return NeedArray(store, one, Names::OCGs);
  }
  Append(all, NewDictionary(store));
  QorObj const added = GetItem(all, CountItems(all) - 1);
  PutEntry(added, Names::Event, NewName({}, GetName(event)));
  PutEntry(added, Names::Category, Copy(categories, store, Indirect::No));
  return NeedArray(store, added, Names::OCGs);
}

// Of each of these lists, one group at most is shown. Its members may come one by one, with different pages.
void CopyChoices(Import& copies, QorObj theirs, GroupCopies const& added, QorObj defaults) {
  QorDoc const store = GetStore(defaults);
  for (int32_t i = 0; i < CountItems(theirs); i++) {
    std::vector<QorObj> members;
    for (QorObj const group : GroupsIn(GetItem(theirs, i))) {
      // Find also yields copies that came with earlier pages. If A came before and B is new, both
      // are members, and the choice between them can be made now.
      if (QorObj const copy = copies.Find(group)) members.push_back(copy);
    }
    auto const isMember = [&](QorObj group) {
      return std::find(members.begin(), members.end(), group) != members.end();
    };
    if (members.size() < 2 ||
        std::none_of(added.begin(), added.end(), [&](auto const& one) { return isMember(one.second); })) {
      continue;
    }
    QorObj const all = NeedArray(store, defaults, Names::RBGroups);
    QorObj choice;
    for (int32_t j = 0; j < CountItems(all) && !choice; j++) {
      std::vector<QorObj> const known = GroupsIn(GetItem(all, j));
      // Only a list whose groups are all members is extended: [A B] becomes [A B C], while one
      // with any other group stays as it is. Empty lists are ruled out first, since all_of holds
      // for them, too.
      if (!known.empty() && std::all_of(known.begin(), known.end(), isMember)) choice = GetItem(all, j);
    }
    if (!choice) {
      Append(all, NewArray(store));
      choice = GetItem(all, CountItems(all) - 1);
    }
    for (QorObj const member : members) {
      if (!Contains(choice, member)) Append(choice, member);
    }
  }
}

// The lists that people see, nested and with titles. Copies get into ours as the originals lie in theirs. Others come
// later, with other pages, so a list is known by the copies that lie somewhere in it.
class CopiedOrder {
 public:
  // Notes in which list each group and list of ours lies. The vector grows during the walk, so
  // nested lists get their turn. What is met again keeps its first place and is not walked again,
  // which ends the walk even if lists contain each other.
  CopiedOrder(Import& copies, GroupCopies const& added, QorObj ours) : copies_(copies) {
    for (auto const& [group, copy] : added) added_.insert(copy.value);
    std::vector<QorObj> lists = {ours};
    parents_[ours.value] = {};
    for (size_t i = 0; i < lists.size(); i++) {
      for (int32_t j = 0; j < CountItems(lists[i]); j++) {
        QorObj const item = GetItem(lists[i], j);
        bool const isNew = (IsArray(item) || IsIndirect(item)) && parents_.try_emplace(item.value, lists[i]).second;
        if (isNew && IsArray(item)) lists.push_back(item);
      }
    }
  }

  // Follows the order of theirs, with place as the spot for the next insertion. For theirs [A B C]
  // and ours [A C] with B new, A is found at 0, B goes in at 1, and C is then found at 2. A copy
  // that lies in another list already is not inserted again. The level and seen_ stop lists that
  // are nested too deeply or contain themselves.
  void Copy(QorObj theirs, QorObj ours, int level = 0) {
    constexpr int kMostLevels = 100;
    if (level == kMostLevels || !seen_.insert(theirs.value).second) return;
    int32_t place = CountItems(ours);  // behind what stands for the last item
    QorObj last;                       // group
    for (int32_t i = 0; i < CountItems(theirs); i++) {
      QorObj const item = GetItem(theirs, i);
      if (IsDictionary(item)) {
        last = item;
        QorObj const copy = copies_.Find(item);
        if (int32_t const known = FindItem(ours, copy); copy && known >= 0) {
          place = known + 1;
        } else if (added_.count(copy.value) && parents_.try_emplace(copy.value, ours).second) {
          InsertItem(ours, place++, copy);
        }
      } else if (IsArray(item)) {
        if (QorObj const known = FindList(item, ours)) {
          place = FindItem(ours, known) + 1;
          Copy(item, known, level + 1);
        } else {
          CopyList(item, ours, place, last, level);
        }
        last = {};
      }
    }
  }

 private:
  // What stands for a list among the items of ours, or null.
  QorObj FindList(QorObj theirs, QorObj ours) {
    // Takes the groups at any depth of theirs and climbs from their copies through parents_ to
    // what lies directly in ours. If a copy is in L2, L2 in L1 and L1 in ours, the answer is L1. A
    // copy directly in ours is no list, so the search goes on.
    std::vector<QorObj> lists = {theirs};
    std::unordered_set<uint64_t> seen = {theirs.value};
    for (size_t i = 0; i < lists.size(); i++) {
      for (int32_t j = 0; j < CountItems(lists[i]); j++) {
        QorObj const item = GetItem(lists[i], j);
        if (IsArray(item) && seen.insert(item.value).second) lists.push_back(item);
        if (!IsDictionary(item)) continue;
        auto above = parents_.find(copies_.Find(item).value);
        while (above != parents_.end() && above->second != ours) {
          QorObj const list = above->second;
          above = parents_.find(list.value);
        }
        if (above != parents_.end() && IsArray({above->first})) return {above->first};
      }
    }
    return {};
  }

  void CopyList(QorObj theirs, QorObj ours, int32_t& place, QorObj before, int level) {
    // Without a title, a list belongs to the group before it.
    QorObj const title = GetItem(theirs, 0), neighbour = place ? GetItem(ours, place - 1) : QorObj();
    bool const isTitled = TypeOf(title) == ObjectType::String;
    // For theirs [A B [C]] where B did not come, A would stand before the new list, and C would
    // seem to belong to A. So C goes into ours itself: [A C].
    bool const isSameBefore = before ? copies_.Find(before) == neighbour : !IsDictionary(neighbour);
    if (!isTitled && !isSameBefore) {
      Copy(theirs, ours, level + 1);
      place = CountItems(ours);
      return;
    }
    InsertItem(ours, place, NewArray(GetStore(ours)));
    QorObj const list = GetItem(ours, place);
    parents_[list.value] = ours;
    if (isTitled) Append(list, ::Copy(title, GetStore(ours), Indirect::No));
    Copy(theirs, list, level + 1);
    // As a number, isTitled is 1 or 0. A list that got nothing but its title, or nothing at all,
    // is taken out again, and place stays where it was.
    if (CountItems(list) > isTitled) {
      place++;
    } else {
      parents_.erase(list.value);
      RemoveItem(ours, place);
    }
  }

  Import& copies_;
  std::unordered_set<uint64_t> added_;            // copies that are in no list yet
  std::unordered_map<uint64_t, QorObj> parents_;  // the lists that our items lie in
  std::unordered_set<uint64_t> seen_;
};

}  // namespace

// Find only looks up copies that exist, so this has to run after the content was imported. It can
// run again when more has come: groups that the target knows already are dropped from copied and
// keep their states.
void AddCopiedLayers(Document& source, Document& target) {
  QorObj const theirs = LayerProperties(source);
  QorObj const groups = GetEntry(theirs, Names::OCGs), defaults = GetEntry(theirs, Names::D);
  Import copies(source.Store(), target.Store());
  GroupCopies copied;
  for (int32_t i = 0; i < CountItems(groups); i++) {
    if (QorObj const copy = copies.Find(GetItem(groups, i))) copied.emplace_back(GetItem(groups, i), copy);
  }
  if (copied.empty()) return;

  QorDoc const store = target.Store().Handle();
  // This has to be asked before NeedLayerProperties creates them. Properties that were there
  // without an order stay without one.
  bool const isNew = !IsDictionary(LayerProperties(target));
  QorObj const properties = NeedLayerProperties(target);
  QorObj const newGroups = GetEntry(properties, Names::OCGs), newDefaults = GetEntry(properties, Names::D);
  if (isNew) PutEntry(newDefaults, Names::Order, NewArray(store));
  std::unordered_set<uint64_t> known;
  for (QorObj const group : GroupsIn(newGroups)) known.insert(group.value);
  copied.erase(
      std::remove_if(copied.begin(), copied.end(), [&](auto const& one) { return known.count(one.second.value); }),
      copied.end());
  if (copied.empty()) return;

  // Only a state that differs from this one gets listed: where groups start on, a copy that is off
  // goes to OFF, and one that is on needs no entry.
  bool const isOnAtFirst = GetName(GetEntry(newDefaults, Names::BaseState)) != Names::OFF;
  QorObj const order = GetEntry(defaults, Names::Order), newOrder = GetEntry(newDefaults, Names::Order);
  ListedStates const listed(defaults);
  GroupCopies switched;
  for (auto const& [group, copy] : copied) {
    Append(newGroups, copy);
    // Without an order in the source, there is no nesting to follow, so the copies go one by one
    // to the end of the top list.
    if (IsArray(newOrder) && !IsArray(order)) Append(newOrder, copy);
    bool const isAlwaysShown = !HasEffect(defaults, group);
    if (!isAlwaysShown) GiveEffect(newDefaults, copy);
    // What has no effect in the source hides nothing there, even if listed as off. Where its copy
    // has an effect, it must be on to look the same.
    bool const isOn = listed.IsOn(group) || (isAlwaysShown && HasEffect(newDefaults, copy));
    if (isOn != isOnAtFirst) Append(NeedArray(store, newDefaults, isOn ? Names::ON : Names::OFF), copy);
    if (!isAlwaysShown) switched.emplace_back(group, copy);
  }
  if (IsArray(newOrder)) CopiedOrder(copies, copied, newOrder).Copy(order, newOrder);
  CopyListed(copied, GetEntry(defaults, Names::Locked), [&] { return NeedArray(store, newDefaults, Names::Locked); });
  CopyChoices(copies, GetEntry(defaults, Names::RBGroups), copied, newDefaults);
  QorObj const automatic = GetEntry(defaults, Names::AS);
  for (int32_t i = 0; i < CountItems(automatic); i++) {
    QorObj const usage = GetItem(automatic, i);
    // Only switched ones are passed, or an event could hide what the source shows regardless of
    // its groups' states.
    CopyListed(switched, GetEntry(usage, Names::OCGs), [&] { return NeedAutomaticGroups(newDefaults, usage); });
  }
}
