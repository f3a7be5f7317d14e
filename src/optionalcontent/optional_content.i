%{
#include "optionalcontent/configuration.h"
#include "optionalcontent/context.h"
#include "optionalcontent/membership.h"
%}

EXPORT(OptionalContentGroup)
class COptionalContentGroup {
 public:
  COptionalContentGroup(CDocument const& document, WString const& name);
  ~COptionalContentGroup();
  PROPERTY(WString, Name)
  PROPERTY(std::vector<WString>, Intent)
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(COptionalContentGroup, PDFDict.GetHashCode())
  WString ToString() const;
};
VECTOR(OptionalContentGroup, COptionalContentGroup)

EXPORT(OptionalContentContext)
class COptionalContentContext {
 public:
  COptionalContentContext(CDocument const& document);
  virtual ~COptionalContentContext();
  COptionalContentContext Clone();
  bool GetStateOfOCG(COptionalContentGroup group);
  void SetStateOfOCG(COptionalContentGroup group, bool on);
  std::vector<bool> GetOCGStates(std::vector<COptionalContentGroup> const& groups);
  void SetOCGStates(std::vector<COptionalContentGroup> const& groups, std::vector<bool> const& states);
  PROPERTY(DrawOptionalContent, DrawOptionalContent)
  EQUALITY(COptionalContentContext, 0)
  WString ToString();
};

EXPORT(OptionalContentMembershipDict)
class COptionalContentMembershipDict {
 public:
  COptionalContentMembershipDict(CDocument const& document, std::vector<COptionalContentGroup> const& groups,
                                 VisibilityPolicy policy);
  COptionalContentMembershipDict(CDocument const& document, std::vector<COptionalContentGroup> const& groups,
                                 VisibilityPolicy policy, CPDFArray const& expression);
  ~COptionalContentMembershipDict();
  READ_ONLY(std::vector<COptionalContentGroup>, OptionalContentGroups)
  READ_ONLY(VisibilityPolicy, VisibilityPolicy)
  READ_ONLY(std::unique_ptr<CPDFArray>, VisibilityExpression)
  EQUALITY(COptionalContentMembershipDict, 0)
  WString ToString() const;
};

// ---- Configurations -------------------------------------------------------------------------------------------------

EXPORT(OptionalContentOrderNode)
class COptionalContentOrderNode {
 public:
  virtual ~COptionalContentOrderNode();

 private:
  COptionalContentOrderNode();
};

EXPORT(OptionalContentOrderLeaf)
class COptionalContentOrderLeaf : public COptionalContentOrderNode {
 public:
  COptionalContentOrderLeaf(COptionalContentGroup group);
  ~COptionalContentOrderLeaf();
  READ_ONLY(COptionalContentGroup, OptionalContentGroup)
};

EXPORT(OptionalContentOrderArray)
class COptionalContentOrderArray : public COptionalContentOrderNode {
 public:
  COptionalContentOrderArray(CDocument& document);
  COptionalContentOrderArray(CDocument& document, WString const& title);
  ~COptionalContentOrderArray();
  READ_ONLY(int32_t, Length)
  std::unique_ptr<COptionalContentOrderNode> Get(int32_t index);
  void Add(COptionalContentOrderNode *node);
  void Insert(int32_t index, COptionalContentOrderNode *node);
  void Put(int32_t index, COptionalContentOrderNode *node);
  void RemoveAt(int32_t index);
  PROPERTY(std::optional<WString>, Title)
};

EXPORT(OptionalContentConfig)
class COptionalContentConfig {
 public:
  COptionalContentConfig(CDocument const& document);
  ~COptionalContentConfig();
  PROPERTY(BaseState, BaseState)
  PROPERTY_OF(std::unique_ptr<std::vector<COptionalContentGroup>>, std::vector<COptionalContentGroup> *, OnArray)
  PROPERTY_OF(std::unique_ptr<std::vector<COptionalContentGroup>>, std::vector<COptionalContentGroup> *, OffArray)
  READ_ONLY(COptionalContentOrderArray, Order)
  PROPERTY(std::vector<WString>, Intent)
  PROPERTY(std::optional<WString>, Name)
  READ_ONLY(CPDFDict, PDFDict)
};
VECTOR(OptionalContentConfig, COptionalContentConfig)
