// Name trees and number trees: PDF's sorted tables of objects, by texts or by integers.
#pragma once

#include "engine/api/raruziv_trees.h"
#include "pdfobjects/dictionary.h"
#include "pdfobjects/values.h"

using CNameTreeImpl = CoreHandleImpl<CoreNameTree, RARuziv::IsNameTreeValid>;
using CNumberTreeImpl = CoreHandleImpl<CoreNumberTree, RARuziv::IsNumberTreeValid>;

class CNameTree : public HasImplementation<CNameTreeImpl> {
 public:
  explicit CNameTree(CDocument const& document);  // new, and attached nowhere yet
  CNameTree(Container const& owner, CoreNameTree tree) : HasImplementation(owner, tree) {}

  std::unique_ptr<CPDFObject> Get(CPDFString const& key) const;  // null for a missing key
  void Put(CPDFString const& key, CPDFObject const& value);
  void Remove(CPDFString const& key);

  // Passes the entries on in the order of the keys.
  void EnumEntries(CPDFObjectEnumProc& procedure) const;

  CPDFDict GetPDFDict() const;  // the root
  bool SameTypeEquals(CNameTree const& other) const;
  CoreNameTree GetCoreNameTree() const { return implementation_->Get(); }
};

class CNumberTree : public HasImplementation<CNumberTreeImpl> {
 public:
  explicit CNumberTree(CDocument const& document);  // new, and attached nowhere yet

  std::unique_ptr<CPDFObject> Get(int32_t key) const;  // null for a missing key
  void Put(int32_t key, CPDFObject const& value);
  void Remove(int32_t key);

  CPDFDict GetPDFDict() const;  // the root
  bool SameTypeEquals(CNumberTree const& other) const;
};
