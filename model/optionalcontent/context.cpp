/*
 * Creates and copies contexts, and reads or sets the states of many groups in one call. A context
 * made here travels in a CoreContextHolder, which picks the private constructor that takes
 * ownership; one passed in bare is only referred to.
 */
#include "optionalcontent/context.h"

#include "document/document.h"

COptionalContentContext::COptionalContentContext(CDocument const& document)
    : COptionalContentContext(document, CoreContextHolder(RARuziv::CreateContext(document.GetCoreDocument()))) {}

COptionalContentContext COptionalContentContext::Clone() const {
  return {*this, CoreContextHolder(RARuziv::CopyContext(GetCoreOCContext()))};
}

std::vector<bool> COptionalContentContext::GetOCGStates(std::vector<COptionalContentGroup> const& groups) const {
  if (groups.empty()) return {};
  // Not vector<bool>, which packs its bits and has no array for the engine to fill.
  std::vector<Bool16> states(groups.size());
  RARuziv::GetGroupStates(GetCoreOCContext(), MakeCoreOCGArray(groups).data(), states.data());
  return {states.begin(), states.end()};
}

void COptionalContentContext::SetOCGStates(std::vector<COptionalContentGroup> const& groups,
                                           std::vector<bool> const& states) {
  // The engine gets two pointers and no count of states, so the lengths have to be compared here.
  if (groups.size() != states.size()) {
    throw Refusal("Number of new states must match number of OptionalContentGroups");
  }
  if (groups.empty()) return;
  std::vector<Bool16> const list(states.begin(), states.end());
  RARuziv::SetGroupStates(GetCoreOCContext(), MakeCoreOCGArray(groups).data(), list.data());
}

// Compares identity, not states: a clone is unequal even while all its groups agree.
bool COptionalContentContext::SameTypeEquals(COptionalContentContext const& other) const {
  return this == &other || GetCoreOCContext() == other.GetCoreOCContext();
}

WString COptionalContentContext::ToString() const {
  CoreDoc const document = RARuziv::GetContextDocument(GetCoreOCContext());
  WString text;
  // Lists the groups of the whole document, each with its state in this context.
  for (COptionalContentGroup const& group : TakeGroups(implementation_->Owner(), RARuziv::GetGroups(document))) {
    text += group.ToString() + u"[ state=" + (GetStateOfOCG(group) ? u"ON ] " : u"OFF ] ");
  }
  return text;
}
