// Memberships, which show content by the states of several layers.
#include <algorithm>

#include "engine/base/names.h"
#include "engine/objects/import.h"
#include "engine/structure/layer_parts.h"
#include "engine/structure/layers.h"

namespace {

// In the order of the codes.
Atom const kPolicies[] = {Names::AllOn, Names::AnyOn, Names::AnyOff, Names::AllOff};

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
    if (&Document::Of(group) != &context_.document) group = OriginalLayer(group);
    context_.NeedSame(Document::Of(group));
    return !HasEffect(GetEntry(LayerProperties(context_.document), Names::D), group) ||
           context_.layers.IsOn(context_.context, group);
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

// Whether anything is left of an expression without the group. Its arrays may be shared in a hostile way.
bool IsLeftWithout(QorObj group, QorObj expression, std::unordered_set<uint64_t>& seen, int level = 0) {
  constexpr int kMostLevels = 100;
  if (expression == group) return false;
  if (!IsArray(expression) || level == kMostLevels) return true;
  if (seen.insert(expression.value).second) {
    for (int32_t i = CountItems(expression); --i > 0;) {
      if (!IsLeftWithout(group, GetItem(expression, i), seen, level + 1)) RemoveItem(expression, i);
    }
  }
  return CountItems(expression) > 1;
}

}  // namespace

bool IsMembership(QorObj mark) { return GetName(GetEntry(mark, Names::Type)) == Names::OCMD; }

void RemoveFromMembership(QorObj membership, QorObj group) {
  QorObj const groups = GetEntry(membership, Names::OCGs), expression = GetEntry(membership, Names::VE);
  RemoveFrom(groups, group);
  std::unordered_set<uint64_t> seen;
  bool const isExpressionLost = IsArray(expression) && !IsLeftWithout(group, expression, seen);
  if (isExpressionLost) RemoveEntry(membership, Names::VE);
  // Readers that don't know expressions go by the groups. An empty list hides the content in some of them, a policy
  // without a list in others.
  bool const isListLost = IsArray(groups) ? GroupsIn(groups).empty() : groups == group;
  if (!isExpressionLost && !isListLost) return;
  for (Atom const key : {Names::OCGs, Names::P}) RemoveEntry(membership, key);
}

QorObj GroupsOfMembership(QorObj mark) { return IsMembership(mark) ? GetEntry(mark, Names::OCGs) : mark; }

VisibilityPolicy PolicyOf(QorObj mark) {
  return CodeOf(kPolicies, IsMembership(mark) ? GetName(GetEntry(mark, Names::P)) : Atom::Empty,
                VisibilityPolicy::AnyOn);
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

bool IsShown(QorObj mark, CoreOCContext handle) {
  if (!IsDictionary(mark)) return true;
  ContextOf context(handle ? handle : Document::Of(mark).Part<LayerContexts>().Own());
  if (context.context.mode != DrawOptionalContent::AsContext) {
    return context.context.mode == DrawOptionalContent::ShowAll;
  }
  return Visibility(context).Of(mark);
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
        context.context.states[OriginalLayer(group).value] = isOn;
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
