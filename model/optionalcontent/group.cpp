#include "optionalcontent/group.h"

#include "document/document.h"
#include "framework/core_text.h"

COptionalContentGroup::COptionalContentGroup(CDocument const& document, WString const& name)
    : COptionalContentGroup(document, RARuziv::CreateGroup(document.GetCoreDocument(), CoreText(name).Get())) {}

WString COptionalContentGroup::GetName() const { return CoreText(RARuziv::GetGroupName(GetCoreOCG())).ToWString(); }

void COptionalContentGroup::SetName(WString const& name) { RARuziv::SetGroupName(GetCoreOCG(), CoreText(name).Get()); }

std::vector<WString> COptionalContentGroup::GetIntent() const {
  return TakeIntents(RARuziv::GetGroupIntents(GetCoreOCG()));
}

void COptionalContentGroup::SetIntent(std::vector<WString> const& intents) {
  RARuziv::SetGroupIntents(GetCoreOCG(), MakeIntents(intents).data());
}

CPDFDict COptionalContentGroup::GetPDFDict() const {
  return {implementation_->Owner(), RARuziv::GetGroupObject(GetCoreOCG())};
}

bool COptionalContentGroup::SameTypeEquals(COptionalContentGroup const& other) const {
  return this == &other || GetCoreOCG() == other.GetCoreOCG();
}

WString COptionalContentGroup::ToString() const {
  WString intents, separator;
  for (WString const& intent : GetIntent()) {
    intents += separator + intent;
    separator = u", ";
  }
  return u"[ name=" + GetName() + u", intent=[ " + intents + u" ] ]";
}

// ---- Lists ----------------------------------------------------------------------------------------------------------

std::vector<CoreOCG> MakeCoreOCGArray(std::vector<COptionalContentGroup> const& groups) {
  std::vector<CoreOCG> list;
  for (COptionalContentGroup const& group : groups) list.push_back(group.GetCoreOCG());
  list.emplace_back();
  return list;
}

std::vector<COptionalContentGroup> TakeGroups(Container const& owner, CoreOCG* list) {
  CoreHolder<BrioSupport::Free> const taken(list);
  std::vector<COptionalContentGroup> groups;
  for (; list && *list; ++list) groups.emplace_back(owner, *list);
  return groups;
}

std::vector<Atom> MakeIntents(std::vector<WString> const& intents) {
  std::vector<Atom> list;
  for (WString const& intent : intents) list.push_back(MakeAtom(intent));
  list.push_back(Atom::None);
  return list;
}

std::vector<WString> TakeIntents(Atom* list) {
  CoreHolder<BrioSupport::Free> const taken(list);
  std::vector<WString> intents;
  for (; *list != Atom::None; ++list) intents.push_back(AtomToWString(*list));
  return intents;
}
