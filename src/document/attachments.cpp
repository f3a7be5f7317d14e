// What hangs off a document under names: name trees, attachments, and the portfolio that shows them.
#include <unordered_set>

#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "navigation/attachment.h"
#include "navigation/collection.h"
#include "pdfobjects/array.h"
#include "pdfobjects/trees.h"

// ---- Name trees -----------------------------------------------------------------------------------------------------

std::unique_ptr<CNameTree> CDocument::GetNameTree(WString const& name) const {
  // The engine's answer is tested for validity, and a document without such a tree gives null,
  // which callers have to check.
  CoreNameTree const tree = RARuziv::GetDocumentNameTree(GetCoreDocument(), MakeAtom(name));
  return RARuziv::IsNameTreeValid(tree) ? std::make_unique<CNameTree>(*this, tree) : nullptr;
}

CNameTree CDocument::CreateNameTree(WString const& name) const {
  return {*this, RARuziv::CreateDocumentNameTree(GetCoreDocument(), MakeAtom(name))};
}

void CDocument::RemoveNameTree(WString const& name) {
  RARuziv::RemoveDocumentNameTree(GetCoreDocument(), MakeAtom(name));
}

// ---- Attachments ----------------------------------------------------------------------------------------------------

CDocument::Attachments CDocument::GetAttachments() const {
  // A small tree holds its names in the root; otherwise they are in the nodes below it. Both a
  // missing tree and one that yields no attachment throw, so a caller never gets an empty list.
  std::unique_ptr<CNameTree> const tree = GetNameTree(u"EmbeddedFiles");
  if (!tree) throw std::runtime_error("The document doesn't contain 'EmbeddedFiles' dictionary.");
  CPDFDict const root = tree->GetPDFDict();
  QorObj const names = Qor::GetByKey(root.GetQorObj(), "Names");
  Attachments attachments;
  if (Qor::TypeOf(names) == ObjectType::Array) {
    CollectNamesOfTree(CPDFArray(*this, names), attachments);
  } else {
    LookForKidsInNameTree(root, attachments);
  }
  if (attachments.empty()) {
    throw std::runtime_error("The EmbeddedFiles dictionary doesn't contain 'Names' or 'Kids' array.");
  }
  return attachments;
}

void CDocument::CollectNamesOfTree(CPDFArray const& names, Attachments& attachments) const {
  for (int32_t i = 0; i < names.GetLength(); ++i) {
    QorObj const item = Qor::GetItem(names.GetQorObj(), i);
    // Keys and values alternate in the array. Taking the dictionaries alone passes over the keys:
    // of (a), its dictionary, (b), its dictionary, items 1 and 3 are used.
    if (Qor::TypeOf(item) != ObjectType::Dictionary) continue;
    CoreAttachment attachment;
    // An error of the engine is caught here and thrown again as a C++ exception. One broken entry
    // thus ends the whole listing, while one that is merely not valid is left out.
    EngineError const error = CatchCoreError([&] { attachment = RARuziv::GetAttachmentFromObject(item); });
    if (error != EngineError::None) throw std::runtime_error("The file specification dictionary is broken.");
    if (RARuziv::IsAttachmentValid(attachment)) attachments.emplace_back(new CFileAttachment(*this, attachment));
  }
}

void CDocument::LookForKidsInNameTree(CPDFDict const& node, Attachments& attachments) const {
  // Each node once, however they lead to each other.
  std::vector<QorObj> nodes;
  std::unordered_set<uint64_t> seen;
  auto const addKids = [&](QorObj parent) {
    QorObj const kids = Qor::GetByKey(parent, "Kids");
    // Pushed from last to first, because the nodes are taken from the end: kids A, B, C go in as
    // C, B, A and come out as A, B, C, the order of the tree.
    for (int32_t i = Qor::CountItems(kids); i-- > 0;) nodes.push_back(Qor::GetItem(kids, i));
  };
  // A list of open nodes takes the place of recursion, so a deep tree does not use up the call
  // stack.
  for (addKids(node.GetQorObj()); !nodes.empty();) {
    QorObj const next = nodes.back();
    nodes.pop_back();
    // Without this, nodes that lead back to each other would keep the loop running forever.
    if (!seen.insert(next.value).second) continue;
    QorObj const names = Qor::GetByKey(next, "Names");
    // A node with names is taken as a leaf, and its kids are not followed.
    if (Qor::TypeOf(names) == ObjectType::Array) {
      CollectNamesOfTree(CPDFArray(*this, names), attachments);
    } else {
      addKids(next);
    }
  }
}

// ---- The portfolio --------------------------------------------------------------------------------------------------

std::unique_ptr<CCollection> CDocument::GetCollection() const {
  // Null when the document is not a portfolio.
  CoreCollection const collection = RARuziv::GetCollection(GetCoreDocument());
  return RARuziv::IsCollectionValid(collection) ? std::make_unique<CCollection>(*this, collection) : nullptr;
}

void CDocument::CreateCollection() { RARuziv::CreateCollection(GetCoreDocument()); }

void CDocument::RemoveCollection() { RARuziv::RemoveCollection(GetCoreDocument()); }
