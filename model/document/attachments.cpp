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
  std::unique_ptr<CNameTree> const tree = GetNameTree(u"EmbeddedFiles");
  if (!tree)
    throw Coded<std::runtime_error>(EngineError::BadObject, "The document doesn't contain 'EmbeddedFiles' dictionary.");
  CPDFDict const root = tree->GetPDFDict();
  QorObj const names = Qor::GetByKey(root.GetQorObj(), "Names");
  Attachments attachments;
  if (Qor::CountItems(names)) {
    CollectNamesOfTree(CPDFArray(*this, names), attachments);
  } else {
    LookForKidsInNameTree(root, attachments);
  }
  if (attachments.empty()) {
    throw Coded<std::runtime_error>(EngineError::BadObject,
                                    "The EmbeddedFiles dictionary doesn't contain 'Names' or 'Kids' array.");
  }
  return attachments;
}

namespace {

// Goes through a name tree. What is broken in it does not hide the rest: it counts only when there is nothing else.
class AttachmentSearch {
 public:
  AttachmentSearch(CDocument const& document, CDocument::Attachments& found)
      : document_(document), found_(found), countBefore_(found.size()) {}

  void AddNames(QorObj names) {
    for (int32_t i = 0; i < Qor::CountItems(names); ++i) {
      Try([&] {
        QorObj const item = Qor::GetItem(names, i);
        if (Qor::TypeOf(item) != ObjectType::Dictionary) return;
        CoreAttachment const attachment = RARuziv::GetAttachmentFromObject(item);
        if (RARuziv::IsAttachmentValid(attachment)) found_.emplace_back(new CFileAttachment(document_, attachment));
      });
    }
  }

  // Each node once, however they lead to each other.
  void AddKids(QorObj node) {
    std::vector<QorObj> nodes;
    std::unordered_set<uint64_t> seen;
    auto const addKids = [&](QorObj parent) {
      QorObj const kids = Qor::GetByKey(parent, "Kids");
      for (int32_t i = Qor::CountItems(kids); i-- > 0;) Try([&] { nodes.push_back(Qor::GetItem(kids, i)); });
    };
    for (addKids(node); !nodes.empty();) {
      QorObj const next = nodes.back();
      nodes.pop_back();
      if (!seen.insert(next.value).second) continue;
      Try([&] {
        QorObj const names = Qor::GetByKey(next, "Names");
        if (Qor::CountItems(names)) {
          AddNames(names);
        } else {
          addKids(next);
        }
      });
    }
  }

  void Finish() const {
    if (isBroken_ && found_.size() == countBefore_) {
      throw Coded<std::runtime_error>(EngineError::BadObject, "The file specification dictionary is broken.");
    }
  }

 private:
  template <class Step>
  void Try(Step step) {
    if (!Attempt(step)) isBroken_ = true;
  }

  CDocument const& document_;
  CDocument::Attachments& found_;
  size_t const countBefore_;
  bool isBroken_ = false;
};

}  // namespace

void CDocument::CollectNamesOfTree(CPDFArray const& names, Attachments& attachments) const {
  AttachmentSearch search(*this, attachments);
  search.AddNames(names.GetQorObj());
  search.Finish();
}

void CDocument::LookForKidsInNameTree(CPDFDict const& node, Attachments& attachments) const {
  AttachmentSearch search(*this, attachments);
  search.AddKids(node.GetQorObj());
  search.Finish();
}

// ---- The portfolio --------------------------------------------------------------------------------------------------

std::unique_ptr<CCollection> CDocument::GetCollection() const {
  CoreCollection const collection = RARuziv::GetCollection(GetCoreDocument());
  return RARuziv::IsCollectionValid(collection) ? std::make_unique<CCollection>(*this, collection) : nullptr;
}

void CDocument::CreateCollection() { RARuziv::CreateCollection(GetCoreDocument()); }

void CDocument::RemoveCollection() { RARuziv::RemoveCollection(GetCoreDocument()); }
