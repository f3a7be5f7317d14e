// The layers of a document: named groups of content that are shown or hidden together.
//
//   COptionalContentGroup const grid(document, u"Grid");
//   document.GetOptionalContentContext().SetStateOfOCG(grid, false);
#pragma once

#include <vector>

#include "engine/api/raruziv_layers.h"
#include "pdfobjects/dictionary.h"

// Whether the engine still knows an object of the handle.
template <class Handle, auto const& getObject>
inline constexpr auto kHasObject = [](Handle handle) { return Qor::TypeOf(getObject(handle)) != ObjectType::Null; };

using COptionalContentGroupImpl = CoreHandleImpl<CoreOCG, kHasObject<CoreOCG, RARuziv::GetGroupObject>>;

class COptionalContentGroup : public HasImplementation<COptionalContentGroupImpl> {
 public:
  COptionalContentGroup(CDocument const& document, WString const& name);  // shown at first
  COptionalContentGroup(Container const& owner, CoreOCG group) : HasImplementation(owner, group) {}

  WString GetName() const;
  void SetName(WString const& name);
  std::vector<WString> GetIntent() const;  // "View", "Design"; none counts as "View"
  void SetIntent(std::vector<WString> const& intents);
  CPDFDict GetPDFDict() const;
  bool SameTypeEquals(COptionalContentGroup const& other) const;
  WString ToString() const;

  CoreOCG GetCoreOCG() const { return implementation_->Get(); }
};

// ---- Lists as the engine takes and gives them: what it gives goes, also after a failure -----------------------------

std::vector<CoreOCG> MakeCoreOCGArray(std::vector<COptionalContentGroup> const& groups);
std::vector<COptionalContentGroup> TakeGroups(Container const& owner, CoreOCG* list);  // none for null

std::vector<Atom> MakeIntents(std::vector<WString> const& intents);
std::vector<WString> TakeIntents(Atom* list);
