#include "optionalcontent/membership.h"

#include "document/document.h"
#include "engine/api/core.h"

namespace {

CoreOCMD Create(CDocument const& document, std::vector<COptionalContentGroup> const& groups, VisibilityPolicy policy,
                QorObj expression) {
  return RARuziv::CreateMembership(document.GetCoreDocument(), MakeCoreOCGArray(groups).data(), policy, expression);
}

// A copy of an expression would speak of groups that the document does not have.
QorObj ExpressionFor(CDocument const& document, CPDFArray const& expression) {
  QorObj const array = expression.GetQorObj();
  if (CoreDocumentOf(array) != document.GetCoreDocument()) Core::Raise(EngineError::BadArgument);
  return array;
}

// In the order of the codes.
constexpr char16_t const* kPolicies[] = {u"AllOn", u"AnyOn", u"AnyOff", u"AllOff"};

}  // namespace

COptionalContentMembershipDict::COptionalContentMembershipDict(CDocument const& document,
                                                               std::vector<COptionalContentGroup> const& groups,
                                                               VisibilityPolicy policy)
    : COptionalContentMembershipDict(document, Create(document, groups, policy, {})) {}

COptionalContentMembershipDict::COptionalContentMembershipDict(CDocument const& document,
                                                               std::vector<COptionalContentGroup> const& groups,
                                                               VisibilityPolicy policy, CPDFArray const& expression)
    : COptionalContentMembershipDict(document, Create(document, groups, policy, ExpressionFor(document, expression))) {}

std::vector<COptionalContentGroup> COptionalContentMembershipDict::GetOptionalContentGroups() const {
  return TakeGroups(implementation_->Owner(), RARuziv::GetMembershipGroups(GetCoreOCMD()));
}

std::unique_ptr<CPDFArray> COptionalContentMembershipDict::GetVisibilityExpression() const {
  QorObj expression;
  if (!RARuziv::GetMembershipExpression(GetCoreOCMD(), &expression)) return nullptr;
  return std::make_unique<CPDFArray>(implementation_->Owner(), expression);
}

bool COptionalContentMembershipDict::SameTypeEquals(COptionalContentMembershipDict const& other) const {
  return this == &other || GetCoreOCMD() == other.GetCoreOCMD();
}

WString COptionalContentMembershipDict::ToString() const {
  WString names, separator;
  for (COptionalContentGroup const& group : GetOptionalContentGroups()) {
    names += separator + group.GetName();
    separator = u", ";
  }
  return u"[ OCGs=[" + names + u"], VisibilityPolicy=" + kPolicies[size_t(GetVisibilityPolicy())] + u" ]";
}
