// What layers consist of: groups in lists, contexts and memberships. Only the files about layers look here; layers.h is
// for all others.
#pragma once

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/api/codes_layers.h"
#include "engine/document/document.h"
#include "engine/document/handles.h"
#include "engine/objects/held_object.h"
#include "engine/objects/watch.h"

// The index of a name, or another one for a name that is missing or unknown.
template <class Code, size_t count>
Code CodeOf(Atom const (&names)[count], Atom name, Code otherwise) {
  auto const found = std::find(names, names + count, name);
  return found == names + count ? otherwise : static_cast<Code>(found - names);
}

// ---- Groups, and the document's lists of them -----------------------------------------------------------------------

QorObj LayerProperties(Document& document);                     // null for a document without layers
QorObj NeedLayerProperties(Document& document);                 // with all that must be in them
std::vector<QorObj> LayerConfigurations(Document& document);    // the default one first
std::vector<QorObj> GroupsIn(QorObj entry);                     // one of them or an array, each once
QorObj NewGroupArray(Document& document, CoreOCG const* list);  // as callers give it; null for no list

void RemoveFrom(QorObj array, QorObj group);  // each time that it is there

// Which groups are on by what the lists of a configuration say.
class ListedStates {
 public:
  explicit ListedStates(QorObj configuration);
  bool IsOn(QorObj group) const { return isOnAtFirst_ != (exceptions_.count(group.value) != 0); }

 private:
  bool isOnAtFirst_;
  std::unordered_set<uint64_t> exceptions_;
};

// Whether a configuration counts for a group: it does when it is made for one of the group's purposes.
bool HasEffect(QorObj configuration, QorObj group);
void GiveEffect(QorObj configuration, QorObj group);  // adds one of these purposes, where it needs one

// The groups that a configuration switches on or off by itself for "View" (when the file is opened) or "Print". `watch`
// gets the lists, unless it is null.
std::vector<QorObj> AutomaticGroups(QorObj configuration, Atom event, ObjectWatch* watch = nullptr);
std::optional<bool> AutomaticState(QorObj group, Atom event);  // whether such a group is on then, if it says so
// What a group says itself of screens and paper follows when it is switched on or off in a configuration.
void FollowSwitch(QorObj group, bool isOn);

void DestroyGroup(QorObj group);             // what it marked is always shown
void ReplaceGroup(QorObj group, QorObj by);  // wherever the document names it

// ---- Contexts -------------------------------------------------------------------------------------------------------

struct LayerContext {
  HeldObject anchor;                          // that callers know it by
  std::unordered_map<uint64_t, bool> states;  // of other groups, what the default configuration says
  DrawOptionalContent mode = DrawOptionalContent::AsContext;
};

// The contexts of a document.
class LayerContexts : public DocumentPart {
 public:
  explicit LayerContexts(Document& document) : document_(document), watch_(document.Store()) {}

  CoreOCContext Own();
  CoreOCContext Add(LayerContext context);
  LayerContext& Find(CoreOCContext handle);
  void Remove(CoreOCContext handle);

  bool IsOn(LayerContext const& context, QorObj group);

 private:
  void Refresh();

  Document& document_;
  std::unordered_map<uint64_t, LayerContext> contexts_;
  CoreOCContext own_;

  // The default configuration.
  ObjectWatch watch_;
  ListedStates listed_{{}};
  std::unordered_set<uint64_t> automatic_;  // that may say themselves whether they are on
};

// A context as a caller means it.
struct ContextOf {
  Document& document;
  LayerContexts& layers;
  LayerContext& context;

  explicit ContextOf(CoreOCContext handle);
  QorObj Group(CoreOCG handle) const;          // raises BadArgument for one of another document,
  void NeedSame(Document const& other) const;  // which has no state here
  bool IsOn(CoreOCG group) { return layers.IsOn(context, Group(group)); }
};

// ---- Memberships ----------------------------------------------------------------------------------------------------

QorObj CreateMembership(Document& document, CoreOCG const* groups, VisibilityPolicy policy, QorObj expression);
bool IsMembership(QorObj mark);
// Removes a group from conditions, which hide nothing then that they have shown. Where one needed no more than the
// group or its absence, it hides nothing at all.
void RemoveFromMemberships(std::vector<QorObj> const& memberships, QorObj group);
// A plain group counts as the membership of that one group.
QorObj GroupsOfMembership(QorObj mark);
VisibilityPolicy PolicyOf(QorObj mark);
