%{
#include "optionalcontent/configuration.h"
#include "optionalcontent/context.h"
#include "optionalcontent/membership.h"
%}

/// A layer of a document: content that is shown or hidden together.
EXPORT(OptionalContentGroup)
class COptionalContentGroup {
 public:
  /// Creates a layer, which is shown at first. Viewers list it once it has a place in the order of the default
  /// configuration: `document.DefaultOptionalContentConfig.Order.Add(new OptionalContentOrderLeaf(group))`.
  COptionalContentGroup(CDocument const& document, WString const& name);
  ~COptionalContentGroup();
  /// The name that viewers list.
  PROPERTY(WString, Name)
  /// The purposes of the layer, such as "View" or "Design". The list is a copy: set a new one to change it.
  PROPERTY(std::vector<WString>, Intent)
  /// The dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(COptionalContentGroup, PDFDict.GetHashCode())
  WString ToString() const;
};
VECTOR(OptionalContentGroup, COptionalContentGroup)

/// The layers that are shown: now, or in a drawing. An `OptionalContentConfig` has those that the file shows at first.
EXPORT(OptionalContentContext)
class COptionalContentContext {
 public:
  /// Creates a context with the layers that the file shows at first. It counts only where it is passed on, as in
  /// `DrawParams`; `Document.OptionalContentContext` changes what is shown.
  COptionalContentContext(CDocument const& document);
  virtual ~COptionalContentContext();
  /// Creates a copy that can be changed on its own.
  COptionalContentContext Clone();
  /// Whether a layer is shown.
  bool GetStateOfOCG(COptionalContentGroup group);
  /// Shows or hides a layer for as long as the document is open. To change the file, set `OnArray` and `OffArray` of
  /// `Document.DefaultOptionalContentConfig`.
  void SetStateOfOCG(COptionalContentGroup group, bool on);
  /// Whether each of several layers is shown, in the same order.
  std::vector<bool> GetOCGStates(std::vector<COptionalContentGroup> const& groups);
  /// Shows or hides several layers. Throws for lists of different lengths.
  void SetOCGStates(std::vector<COptionalContentGroup> const& groups, std::vector<bool> const& states);
  /// Whether drawings follow the layers at all.
  PROPERTY(DrawOptionalContent, DrawOptionalContent)
  EQUALITY(COptionalContentContext, 0)
  WString ToString();
};

/// The condition for showing some content: several layers, and which of them must be shown or hidden.
EXPORT(OptionalContentMembershipDict)
class COptionalContentMembershipDict {
 public:
  /// Creates a condition for these layers of the document.
  COptionalContentMembershipDict(CDocument const& document, std::vector<COptionalContentGroup> const& groups,
                                 VisibilityPolicy policy);
  /// Creates a condition from an expression, such as an array of the name And, a layer, and an array of the name Not
  /// and another layer. The expression decides alone; older viewers use the policy.
  COptionalContentMembershipDict(CDocument const& document, std::vector<COptionalContentGroup> const& groups,
                                 VisibilityPolicy policy, CPDFArray const& expression);
  ~COptionalContentMembershipDict();
  /// The layers.
  READ_ONLY(std::vector<COptionalContentGroup>, OptionalContentGroups)
  /// Which of the layers must be shown or hidden.
  READ_ONLY(VisibilityPolicy, VisibilityPolicy)
  /// The expression that decides in place of the policy; null when there is none.
  READ_ONLY(std::unique_ptr<CPDFArray>, VisibilityExpression)
  EQUALITY(COptionalContentMembershipDict, 0)
  WString ToString() const;
};

// ---- Configurations -------------------------------------------------------------------------------------------------

/// A layer or a list of layers, in the order in which viewers show them.
EXPORT(OptionalContentOrderNode)
class COptionalContentOrderNode {
 public:
  virtual ~COptionalContentOrderNode();

 private:
  COptionalContentOrderNode();
};

/// A layer in the list that viewers show.
EXPORT(OptionalContentOrderLeaf)
class COptionalContentOrderLeaf : public COptionalContentOrderNode {
 public:
  /// Creates an entry for a layer.
  COptionalContentOrderLeaf(COptionalContentGroup group);
  ~COptionalContentOrderLeaf();
  /// The layer.
  READ_ONLY(COptionalContentGroup, OptionalContentGroup)
};

/// Layers and further lists, in the order in which viewers show them. Changes count at once; entries are counted from
/// 0.
EXPORT(OptionalContentOrderArray)
class COptionalContentOrderArray : public COptionalContentOrderNode {
 public:
  /// Creates an empty list that is part of nothing yet.
  COptionalContentOrderArray(CDocument& document);
  /// Creates an empty list with a title.
  COptionalContentOrderArray(CDocument& document, WString const& title);
  ~COptionalContentOrderArray();
  /// The number of entries.
  READ_ONLY(int32_t, Length)
  /// An entry of the list; null for what is neither layer nor list.
  std::unique_ptr<COptionalContentOrderNode> Get(int32_t index);
  /// Adds an entry at the end; null changes nothing. Throws for an entry of another document, and for a list that would
  /// come to lie in itself.
  void Add(COptionalContentOrderNode *node);
  /// Adds an entry before another one.
  void Insert(int32_t index, COptionalContentOrderNode *node);
  /// Replaces an entry.
  void Put(int32_t index, COptionalContentOrderNode *node);
  /// Removes an entry.
  void RemoveAt(int32_t index);
  /// The title that people read above the list; null for nothing.
  PROPERTY(std::optional<WString>, Title)
};

/// What a file says of its layers: which ones are shown when it is opened, and how viewers list them.
EXPORT(OptionalContentConfig)
class COptionalContentConfig {
 public:
  /// Adds a configuration to choose from, last among the others.
  COptionalContentConfig(CDocument const& document);
  ~COptionalContentConfig();
  /// Whether layers are shown that are in neither of the two lists.
  PROPERTY(BaseState, BaseState)
  /// The layers that are shown at first; null when the file does not say. The list is a copy: set a new one to change
  /// it.
  PROPERTY_OF(std::unique_ptr<std::vector<COptionalContentGroup>>, std::vector<COptionalContentGroup> *, OnArray)
  /// The layers that are hidden at first; null when the file does not say. The list is a copy: set a new one to change
  /// it.
  PROPERTY_OF(std::unique_ptr<std::vector<COptionalContentGroup>>, std::vector<COptionalContentGroup> *, OffArray)
  /// The list of layers that viewers show. Changes in it count at once.
  READ_ONLY(COptionalContentOrderArray, Order)
  /// The purposes of layers that the configuration counts for, such as "View". The list is a copy: set a new one to
  /// change it.
  PROPERTY(std::vector<WString>, Intent)
  /// The name that people read when they choose a configuration; null for nothing.
  PROPERTY(std::optional<WString>, Name)
  /// The dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
};
VECTOR(OptionalContentConfig, COptionalContentConfig)
