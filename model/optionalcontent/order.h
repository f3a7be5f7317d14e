// How viewers list the groups of a document: an array of groups and of further arrays, which may have a title.
//
//   COptionalContentOrderArray floors(document, u"Floors");
//   floors.Add(&ground);
//   document.GetDefaultOptionalContentConfig()->GetOrder().Add(&floors);
#pragma once

#include <optional>

#include "optionalcontent/group.h"

class COptionalContentOrderNode {
 public:
  virtual ~COptionalContentOrderNode() = default;
};

class COptionalContentOrderLeaf : public COptionalContentOrderNode {
 public:
  explicit COptionalContentOrderLeaf(COptionalContentGroup group) : group_(std::move(group)) {}

  COptionalContentGroup GetOptionalContentGroup() const { return group_; }

 private:
  COptionalContentGroup group_;
};

// A live view. Items count from 0; the title is none of them.
class COptionalContentOrderArray : public COptionalContentOrderNode, public HasImplementation<CPDFObjectImpl> {
 public:
  explicit COptionalContentOrderArray(CDocument const& document);  // empty, and part of nothing yet
  COptionalContentOrderArray(CDocument const& document, WString const& title);
  COptionalContentOrderArray(Container const& owner, QorObj array);

  int32_t GetLength() const;
  std::unique_ptr<COptionalContentOrderNode> Get(int32_t index) const;  // null for what is neither group nor array

  // A null node changes nothing. An array itself is put in, so that both handles stay live; into a second place, a copy
  // of it. Nodes of other documents are refused, and arrays that would come to lie in themselves.
  void Add(COptionalContentOrderNode const* node) { Insert(GetLength(), node); }
  void Insert(int32_t index, COptionalContentOrderNode const* node);  // before the item at the index
  void Put(int32_t index, COptionalContentOrderNode const* node);     // in its place
  void RemoveAt(int32_t index);

  std::optional<WString> GetTitle() const;
  void SetTitle(std::optional<WString> const& title);

  QorObj GetQorObj() const { return implementation_->Object(); }

 private:
  int32_t ArrayIndex(int32_t index) const;  // behind the title
  QorObj ObjectOf(COptionalContentOrderNode const& node) const;

  struct Walk;
  std::shared_ptr<Walk> walk_;  // by which this one is reached
  int level_ = 0;               // in it
};
