// What some content belongs to: several groups, and which of them must be on or off for it to be shown.
#pragma once

#include "optionalcontent/group.h"
#include "pdfobjects/array.h"

using COptionalContentMembershipDictImpl = CoreHandleImpl<CoreOCMD, kHasObject<CoreOCMD, RARuziv::GetMembershipObject>>;

class COptionalContentMembershipDict : public HasImplementation<COptionalContentMembershipDictImpl> {
 public:
  // All of the document. An expression is an array such as [ /And group [ /Not group ] ], and then decides alone; older
  // viewers go by the policy.
  COptionalContentMembershipDict(CDocument const& document, std::vector<COptionalContentGroup> const& groups,
                                 VisibilityPolicy policy);
  COptionalContentMembershipDict(CDocument const& document, std::vector<COptionalContentGroup> const& groups,
                                 VisibilityPolicy policy, CPDFArray const& expression);
  COptionalContentMembershipDict(Container const& owner, CoreOCMD membership) : HasImplementation(owner, membership) {}

  std::vector<COptionalContentGroup> GetOptionalContentGroups() const;
  VisibilityPolicy GetVisibilityPolicy() const { return RARuziv::GetMembershipPolicy(GetCoreOCMD()); }
  std::unique_ptr<CPDFArray> GetVisibilityExpression() const;  // null when there is none
  bool SameTypeEquals(COptionalContentMembershipDict const& other) const;
  WString ToString() const;

  CoreOCMD GetCoreOCMD() const { return implementation_->Get(); }
};
