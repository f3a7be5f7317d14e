%{
#include "optionalcontent/configuration.h"
#include "optionalcontent/context.h"
#include "optionalcontent/membership.h"
%}

/// A layer of a document: content that is shown or hidden together.
EXPORT(OptionalContentGroup)
class COptionalContentGroup {
 public:
  /// A new one, which is shown at first. Viewers list it once it has a place in the order of the default configuration:
  /// `document.DefaultOptionalContentConfig.Order.Add(new OptionalContentOrderLeaf(group))`.
  COptionalContentGroup(CDocument const& document, WString const& name);
  ~COptionalContentGroup();
  /// Its name, as viewers list it.
  PROPERTY(WString, Name)
  /// What it is for, such as "View" or "Design". The list is a copy: set a new one to change it.
  PROPERTY(std::vector<WString>, Intent)
  /// Its dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(COptionalContentGroup, PDFDict.GetHashCode())
  WString ToString() const;
};
VECTOR(OptionalContentGroup, COptionalContentGroup)

/// Which layers are shown: now, or in a drawing. The file keeps what is shown at first in an OptionalContentConfig.
EXPORT(OptionalContentContext)
class COptionalContentContext {
 public:
  /// A new one that shows what the file shows at first. It counts only where it is handed over, as in `DrawParams`;
  /// `Document.OptionalContentContext` changes what is shown.
  COptionalContentContext(CDocument const& document);
  virtual ~COptionalContentContext();
  /// A copy that can be changed on its own.
  COptionalContentContext Clone();
  /// Whether a layer is shown.
  bool GetStateOfOCG(COptionalContentGroup group);
  /// Shows or hides a layer for as long as the document is open. For the file, change the `OnArray` and `OffArray` of
  /// `Document.DefaultOptionalContentConfig`.
  void SetStateOfOCG(COptionalContentGroup group, bool on);
  /// Whether each of these layers is shown, in their order.
  std::vector<bool> GetOCGStates(std::vector<COptionalContentGroup> const& groups);
  /// Shows or hides each of these layers. Throws for lists of different lengths.
  void SetOCGStates(std::vector<COptionalContentGroup> const& groups, std::vector<bool> const& states);
  /// Whether what is shown follows the layers at all.
  PROPERTY(DrawOptionalContent, DrawOptionalContent)
  EQUALITY(COptionalContentContext, 0)
  WString ToString();
};

/// What makes some content appear: several layers, and which of them must be shown or hidden.
EXPORT(OptionalContentMembershipDict)
class COptionalContentMembershipDict {
 public:
  /// A new one for these layers of the document.
  COptionalContentMembershipDict(CDocument const& document, std::vector<COptionalContentGroup> const& groups,
                                 VisibilityPolicy policy);
  /// Shows content by an expression, such as an array of the name And, a layer, and an array of the name Not and another
  /// layer. It decides alone; older viewers go by the policy.
  COptionalContentMembershipDict(CDocument const& document, std::vector<COptionalContentGroup> const& groups,
                                 VisibilityPolicy policy, CPDFArray const& expression);
  ~COptionalContentMembershipDict();
  /// The layers.
  READ_ONLY(std::vector<COptionalContentGroup>, OptionalContentGroups)
  /// Which of them must be shown or hidden.
  READ_ONLY(VisibilityPolicy, VisibilityPolicy)
  /// The expression that decides in place of the policy; null when there is none.
  READ_ONLY(std::unique_ptr<CPDFArray>, VisibilityExpression)
  EQUALITY(COptionalContentMembershipDict, 0)
  WString ToString() const;
};

// ---- Configurations -------------------------------------------------------------------------------------------------

/// A layer or a list of layers, as viewers list them.
EXPORT(OptionalContentOrderNode)
class COptionalContentOrderNode {
 public:
  virtual ~COptionalContentOrderNode();

 private:
  COptionalContentOrderNode();
};

/// A layer, as viewers list it.
EXPORT(OptionalContentOrderLeaf)
class COptionalContentOrderLeaf : public COptionalContentOrderNode {
 public:
  /// A new entry for a layer.
  COptionalContentOrderLeaf(COptionalContentGroup group);
  ~COptionalContentOrderLeaf();
  /// The layer.
  READ_ONLY(COptionalContentGroup, OptionalContentGroup)
};

/// Layers and further lists, as viewers list them. Live; entries count from 0.
EXPORT(OptionalContentOrderArray)
class COptionalContentOrderArray : public COptionalContentOrderNode {
 public:
  /// A new, empty one that is part of nothing yet.
  COptionalContentOrderArray(CDocument& document);
  /// An empty list with a title.
  COptionalContentOrderArray(CDocument& document, WString const& title);
  ~COptionalContentOrderArray();
  /// How many entries it has.
  READ_ONLY(int32_t, Length)
  /// The entry at an index; null for what is neither layer nor list.
  std::unique_ptr<COptionalContentOrderNode> Get(int32_t index);
  /// Puts an entry at the end; null changes nothing. Throws for one of another document, and for a list that would come
  /// to lie in itself.
  void Add(COptionalContentOrderNode *node);
  /// Puts an entry before the one at an index.
  void Insert(int32_t index, COptionalContentOrderNode *node);
  /// Puts an entry in the place of the one at an index.
  void Put(int32_t index, COptionalContentOrderNode *node);
  /// Removes the entry at an index.
  void RemoveAt(int32_t index);
  /// What people read above it; null for nothing.
  PROPERTY(std::optional<WString>, Title)
};

/// What a file says of its layers: which are shown when it is opened, and how viewers list them.
EXPORT(OptionalContentConfig)
class COptionalContentConfig {
 public:
  /// A new one to choose from, last among the others.
  COptionalContentConfig(CDocument const& document);
  ~COptionalContentConfig();
  /// Whether layers are shown that are in neither of the two lists.
  PROPERTY(BaseState, BaseState)
  /// Those that are shown at first; null when the file does not say. The list is a copy: set a new one to change it.
  PROPERTY_OF(std::unique_ptr<std::vector<COptionalContentGroup>>, std::vector<COptionalContentGroup> *, OnArray)
  /// Those that are hidden at first; null when the file does not say. The list is a copy: set a new one to change it.
  PROPERTY_OF(std::unique_ptr<std::vector<COptionalContentGroup>>, std::vector<COptionalContentGroup> *, OffArray)
  /// How viewers list the layers, live.
  READ_ONLY(COptionalContentOrderArray, Order)
  /// The purposes of layers that it counts for, such as "View". The list is a copy: set a new one to change it.
  PROPERTY(std::vector<WString>, Intent)
  /// What people read when they choose; null for nothing.
  PROPERTY(std::optional<WString>, Name)
  /// Its dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
};
VECTOR(OptionalContentConfig, COptionalContentConfig)
