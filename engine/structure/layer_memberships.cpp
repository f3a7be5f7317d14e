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

// What an expression asks of a group counts as met once that has gone: nothing that it shows shall be hidden then.
class WithoutGroup {
 public:
  explicit WithoutGroup(QorObj group) : group_(group) {}

  // Whether that alone makes the expression come out as wanted.
  bool IsMet(QorObj expression, bool wanted = true, int level = 0) {
    constexpr int kMostLevels = 100;
    if (expression == group_) return true;
    if (!IsArray(expression) || level == kMostLevels) return false;
    auto const [known, isNew] = known_[wanted].try_emplace(expression.value, false);
    if (!isNew) return known->second;  // arrays may be shared in a hostile way
    bool const isNot = IsNot(expression), needsOne = (GetName(GetItem(expression, 0)) == Names::Or) == wanted;
    int32_t const count = CountItems(expression);
    int32_t met = 0;
    for (int32_t i = 1; i < count; i++) met += IsMet(GetItem(expression, i), wanted != isNot, level + 1);
    bool const isMet = met > 0 && (needsOne || met == count - 1);
    return known_[wanted][expression.value] = isMet;
  }

  // Leaves the rest of one that is not met by that.
  void RemoveFrom(QorObj expression, bool wanted = true) {
    if (!IsArray(expression) || !left_.insert(expression.value).second) return;
    bool const isWanted = wanted != IsNot(expression);
    for (int32_t i = CountItems(expression); --i > 0;) {
      QorObj const part = GetItem(expression, i);
      IsMet(part, isWanted) ? RemoveItem(expression, i) : RemoveFrom(part, isWanted);
    }
  }

 private:
  static bool IsNot(QorObj expression) { return GetName(GetItem(expression, 0)) == Names::Not; }

  QorObj const group_;
  std::unordered_map<uint64_t, bool> known_[2];  // by what is wanted
  std::unordered_set<uint64_t> left_;
};

}  // namespace

bool IsMembership(QorObj mark) { return GetName(GetEntry(mark, Names::Type)) == Names::OCMD; }

void RemoveFromMemberships(std::vector<QorObj> const& memberships, QorObj group) {
  WithoutGroup expressions(group);
  struct Met {
    bool expression, list;
  };
  std::vector<Met> met;  // before anything changes: they may share their lists
  for (QorObj const membership : memberships) {
    std::vector<QorObj> const groups = GroupsIn(GetEntry(membership, Names::OCGs));
    VisibilityPolicy const policy = PolicyOf(membership);
    bool const needsOne = policy == VisibilityPolicy::AnyOn || policy == VisibilityPolicy::AnyOff,
               isIn = std::find(groups.begin(), groups.end(), group) != groups.end();
    met.push_back({expressions.IsMet(GetEntry(membership, Names::VE)), isIn && (needsOne || groups.size() == 1)});
  }
  for (size_t i = 0; i < memberships.size(); i++) {
    QorObj const membership = memberships[i];
    if (met[i].expression) RemoveEntry(membership, Names::VE);
    expressions.RemoveFrom(GetEntry(membership, Names::VE));
    // Readers that don't know expressions go by the groups. An empty list hides the content in some of them, a policy
    // without a list in others.
    if (met[i].expression || met[i].list) {
      for (Atom const key : {Names::OCGs, Names::P}) RemoveEntry(membership, key);
    } else {
      RemoveFrom(GetEntry(membership, Names::OCGs), group);
    }
  }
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
